#include "support/PropertyList.h"

#include <algorithm>
#include <string>

namespace Velmar {

bool ForEachProperty(ByteBuffer const& list,
                     std::function<void(std::string_view, unistring const&, bool)> const& use) {
  constexpr std::uint64_t kLongest = 1 << 20;
  std::string bytes(static_cast<std::size_t>(std::min(list.GetSize(), kLongest)), '\0');
  if (list.Get(0, bytes.size(), bytes.data()) != 0 || bytes.find("<dict>") == std::string::npos) return false;
  std::size_t at = 0;
  // The next element's name and text; an empty one has no text.
  auto const next = [&](std::string_view& name, std::string_view& text) {
    std::size_t const begin = bytes.find('<', at);
    std::size_t const end = bytes.find('>', begin);
    if (end == std::string::npos) return false;
    name = std::string_view(bytes).substr(begin + 1, end - begin - 1);
    text = std::string_view(bytes).substr(end + 1, bytes.find('<', end) - end - 1);
    at = end + 1;
    return true;
  };
  std::string_view name;
  std::string_view key;
  std::string_view value;
  while (next(name, key)) {
    if (name != "key" || !next(name, value) || !next(name, value)) continue;  // past the key's end
    unistring text = unistring::FromUTF8(value);
    text.ConvertFromXMLEntities();
    use(key, text, name == "true/");
  }
  return true;
}

}  // namespace Velmar
