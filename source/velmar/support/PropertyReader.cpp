#include "support/PropertyReader.h"

#include <sstream>

#include "support/WholeFile.h"

namespace Velmar {

Error PropertyReader::ReadPropertyFile(UniversalPath const& file, Properties& properties) {
  std::string text;
  if (Error const error = ReadWholeFile(file, text); error != 0) return error;
  Read(text, properties);
  return 0;
}

void PropertyReader::Read(std::string const& text, Properties& properties) {
  constexpr char const* kWhite = " \t\r\v\f";
  auto const trim = [&](std::string const& part) {
    std::size_t const begin = part.find_first_not_of(kWhite);
    return begin == part.npos ? std::string() : part.substr(begin, part.find_last_not_of(kWhite) + 1 - begin);
  };
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    bool isQuoted = false;
    std::size_t end = 0;
    while (end < line.size() && (isQuoted || line[end] != '#')) isQuoted ^= line[end++] == '"';
    line.resize(end);
    std::size_t const equals = line.find('=');
    std::string const name = equals != line.npos ? trim(line.substr(0, equals)) : std::string();
    if (name.empty()) continue;
    std::string value = trim(line.substr(equals + 1));
    if (value.size() > 1 && value.front() == '"' && value.back() == '"')
      value = value.substr(1, value.size() - 2);
    properties[name] = value;
  }
}

}  // namespace Velmar
