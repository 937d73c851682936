#include "HTTPHeader.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

#include "support/Encoding.h"
#include "support/Unicode.h"

namespace Velmar {

namespace {

constexpr std::string_view kMediaTypes =
#include "network/MediaTypes.txt"
    ;

using TypesByExtension = std::unordered_map<std::string_view, std::string_view>;

TypesByExtension ReadMediaTypes() {
  TypesByExtension types;
  for (std::string_view rest = kMediaTypes; !rest.empty();) {
    std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(line.size() + 1);
    if (line.starts_with('#')) continue;
    std::string_view const type = line.substr(0, line.find(' '));
    for (line.remove_prefix(type.size()); !line.empty();) {
      std::string_view const extension = line.substr(1, line.find(' ', 1) - 1);
      types.emplace(extension, type);
      line.remove_prefix(extension.size() + 1);
    }
  }
  return types;
}

bool HaveSameName(std::string const& a, std::string const& b) noexcept {
  constexpr auto fold = [](char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; };
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [=](char one, char other) { return fold(one) == fold(other); });
}

}  // namespace

bool HTTPHeader::SetFromString(std::string const& line) {
  std::size_t const end = line.find(": ");
  if (end == line.npos) return false;
  mName = line.substr(0, end);
  mValue = line.substr(end + 2);
  return true;
}

void HTTPHeader::SetBase64Value(std::string const& bytes) {
  static_cast<void>(ConversionUtils::ConvertToBase64(bytes, mValue));
}

std::string HTTPHeader::GetBase64Value() const {
  std::string bytes;
  static_cast<void>(ConversionUtils::ConvertFromBase64(mValue, bytes));
  return bytes;
}

bool HTTPHeader::HasValidBase64Value() const {
  std::string bytes;
  unistring text;
  bool const valid = ConversionUtils::ConvertFromBase64(mValue, bytes) == 0 &&
                     text.ConvertFromStdString(bytes, Unicode::kUTF8);
  SecureClear(bytes);
  text.SecureClear();
  return valid;
}

std::string HTTPHeader::extension_to_type(std::string const& extension) {
  static auto const& types = *new TypesByExtension const(ReadMediaTypes());
  auto const found = types.find(extension);
  return std::string(found == types.end() ? "text/plain" : found->second);
}

bool GetHTTPHeader(std::string const& name, std::vector<HTTPHeader> const& headers, HTTPHeader& header) {
  for (HTTPHeader const& one : headers) {
    if (!HaveSameName(one.GetName(), name)) continue;
    header = one;
    return true;
  }
  return false;
}

void SetHTTPHeader(HTTPHeader const& header, std::vector<HTTPHeader>& headers, bool append) {
  auto const same = std::find_if(headers.begin(), headers.end(), [&](HTTPHeader const& one) {
    return !append && HaveSameName(one.GetName(), header.GetName());
  });
  if (same == headers.end())
    headers.push_back(header);
  else
    same->SetValue(header.GetValue());
}

}  // namespace Velmar
