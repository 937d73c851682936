#pragma once

#include <json/json.h>

#include <memory>
#include <string>
#include <vector>

#include "support/Encoding.h"

namespace Velmar {

// Replies come from others: whatever has another type than expected counts as missing, and nothing throws.

// Null for what is no JSON.
inline Json::Value ReadJson(std::string const& text) {
  Json::Value value;
  std::unique_ptr<Json::CharReader> const reader(Json::CharReaderBuilder().newCharReader());
  try {
    if (!reader->parse(text.data(), text.data() + text.size(), &value, nullptr)) return {};
  } catch (Json::Exception const&) {  // nested too deep
    return {};
  }
  return value;
}

inline Json::Value MemberOf(Json::Value const& value, std::string const& name) {
  return value.isObject() && value.isMember(name) ? value[name] : Json::Value();
}

inline std::string TextOf(Json::Value const& value, std::string const& name) {
  Json::Value const member = MemberOf(value, name);
  return member.isString() ? member.asString() : std::string();
}

// A text's pieces between runs of a separator.
inline std::vector<std::string> SplitAtRuns(std::string const& text, char separator) {
  std::vector<std::string> pieces(1);
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] != separator)
      pieces.back() += text[i];
    else if (i == 0 || text[i - 1] != separator)
      pieces.emplace_back();
  }
  return pieces;
}

// A token is three pieces of base64 with dots between them: head, claims and signature.
inline std::vector<std::string> SplitToken(std::string const& token) { return SplitAtRuns(token, '.'); }

inline Json::Value ReadClaims(std::vector<std::string> const& parts) {
  std::string claims;
  if (parts.size() < 2 || ConversionUtils::ConvertFromBase64(parts[1], claims) != 0) return {};
  return ReadJson(claims);
}

}  // namespace Velmar
