#include "vaultine/calcfunctions/JsonDocument.h"

#include <json/reader.h>
#include <json/writer.h>

#include <algorithm>
#include <cfloat>
#include <charconv>
#include <cmath>
#include <memory>
#include <utility>

#include "support/Encodings.h"

namespace Velmar {

namespace {

constexpr auto kSpelling = Json::commentAfterOnSameLine;
constexpr unsigned kPrecision = 15;
constexpr std::string_view kNumberLetters = "+-.0123456789eE";

// The library also takes "-", "007" and "1." for numbers.
bool IsNumber(std::string_view text) {
  auto const takeDigits = [&text] {
    std::size_t const count = std::min(text.find_first_not_of("0123456789"), text.size());
    text.remove_prefix(count);
    return count;
  };
  auto const take = [&text](std::string_view letters) {
    bool const isThere = !text.empty() && letters.find(text[0]) != letters.npos;
    text.remove_prefix(isThere);
    return isThere;
  };
  take("-");
  if (!take("0") && takeDigits() == 0) return false;
  if (take(".") && takeDigits() == 0) return false;
  if (take("eE")) {
    take("+-");
    if (takeDigits() == 0) return false;
  }
  return text.empty();
}

bool IsInRangeOfDouble(std::string_view number) {
  double value = 0;
  auto const result = std::from_chars(number.data(), number.data() + number.size(), value);
  return result.ec == std::errc() && (value == 0 || std::abs(value) >= DBL_MIN);
}

// A double keeps any 15 digits. Zeros at both ends don't count.
bool NeedsSpelling(std::string_view number) {
  if (!IsInRangeOfDouble(number)) return true;
  unsigned digits = 0;
  unsigned zeros = 0;
  for (char const c : number) {
    if (c == 'e' || c == 'E') break;
    if (c == '0') {
      zeros += digits > 0;
    } else if (c > '0' && c <= '9') {
      digits += 1 + std::exchange(zeros, 0);
    }
  }
  return digits > kPrecision;
}

// The remark of a value is the place that the library leaves for it. It must begin with "/".
void SetSpelling(Json::Value& number, std::string_view spelling) {
  if (NeedsSpelling(spelling)) number.setComment("/" + std::string(spelling), kSpelling);
}

// False, with a message, when one of the numbers is none.
bool KeepSpellings(Json::Value& value, std::string_view text, std::string& message) {
  if (value.isNumeric()) {
    auto const begin = static_cast<std::size_t>(value.getOffsetStart());
    std::string_view const number =
        text.substr(begin, static_cast<std::size_t>(value.getOffsetLimit()) - begin);
    if (!IsNumber(number)) {
      message = "'" + std::string(number) + "' is not a number.";
      return false;
    }
    if (value.type() == Json::realValue) {
      double real = 0;  // stays for what is too large
      std::from_chars(number.data(), number.data() + number.size(), real);
      Json::Value(real).swapPayload(value);  // which keeps its place in the text
      SetSpelling(value, number);
    }
  } else if (value.isObject() || value.isArray()) {
    for (Json::Value& item : value) {
      if (!KeepSpellings(item, text, message)) return false;
    }
  }
  return true;
}

// The library reads them by the locale of the program, where a point may stand between thousands, and refuses what no double holds, like
// 1e350. It gets zeros of the same length instead. False when there is no such number.
bool HideRealNumbers(std::string& text) {
  bool isChanged = false;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '"') {
      while (++at < text.size() && text[at] != '"') at += text[at] == '\\';
    } else if (text[at] == '-' || (text[at] >= '0' && text[at] <= '9')) {
      std::size_t const end = std::min(text.find_first_not_of(kNumberLetters, at), text.size());
      std::string_view const number = std::string_view(text).substr(at, end - at);
      bool const isReal = number.find_first_of(".eE") != number.npos || !IsInRangeOfDouble(number);
      if (isReal && IsNumber(number)) {
        text.replace(at, end - at, "0e" + std::string(end - at - 2, '0'));
        isChanged = true;
      }
      at = end - 1;
    }
  }
  return isChanged;
}

// The unit that "\ud83d" stands for; 0 for all else.
char16_t ReadEscape(std::string_view text, std::size_t at) {
  std::string_view const escape = text.substr(std::min(at, text.size()), 6);
  if (escape.size() < 6 || !escape.starts_with("\\u")) return 0;
  std::uint16_t unit = 0;
  char const* const end = escape.data() + escape.size();
  return std::from_chars(escape.data() + 2, end, unit, 16).ptr == end ? unit : u'\0';
}

// Where one half of a pair stands without the other.
std::size_t FindHalf(std::string_view text, std::size_t at) {
  while ((at = text.find('\\', at)) != text.npos) {
    char16_t const unit = ReadEscape(text, at);
    bool const isFirst = Unicode::IsHighSurrogate(unit);
    bool const isPair = isFirst && Unicode::IsLowSurrogate(ReadEscape(text, at + 6));
    if (!isPair && (isFirst || Unicode::IsLowSurrogate(unit))) break;
    at += isPair ? 12 : 2;
  }
  return at;
}

// Numbers with their spellings, and the places of these among all numbers, in the order in which they are
// written.
struct Spellings {
  void Add(Json::Value const& value) {
    if (value.isObject() || value.isArray()) {
      for (Json::Value const& item : value) Add(item);
    } else if (value.isNumeric()) {
      if (value.hasComment(kSpelling)) found.emplace_back(count, value.getComment(kSpelling).substr(1));
      ++count;
    }
  }
  std::size_t count = 0;
  std::vector<std::pair<std::size_t, std::string>> found;
};

std::string PutSpellings(std::string const& text, Spellings const& spellings) {
  std::string result;
  result.reserve(text.size() + 16 * spellings.found.size());
  auto next = spellings.found.begin();
  std::size_t count = 0;
  std::size_t done = 0;
  for (std::size_t at = 0; at < text.size() && next != spellings.found.end(); ++at) {
    if (text[at] == '"') {
      while (text[++at] != '"') at += text[at] == '\\';
    } else if (text[at] == '-' || (text[at] >= '0' && text[at] <= '9')) {
      std::size_t const end = std::min(text.find_first_not_of(kNumberLetters, at), text.size());
      if (count++ == next->first) {
        result.append(text, done, at - done).append(next++->second);
        done = end;
      }
      at = end - 1;
    }
  }
  return result.append(text, done);
}

}  // namespace

int CountPossibleJsonLevels() noexcept {
  constexpr std::size_t kBytes = 1024;  // the library takes half of it for a level
  constexpr std::size_t kFewest = 50;   // for which there is always room
  return static_cast<int>(std::clamp(Thread::GetStackLeft() / kBytes, kFewest, std::size_t{kMostJsonLevels}));
}

bool ReadJson(std::string_view text, bool isStrict, Json::Value& value, std::string& message) {
  // Files often begin with it. Spaces instead leave the numbers at their places.
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (text.starts_with(kByteOrderMark))
    return ReadJson("   " + std::string(text.substr(kByteOrderMark.size())), isStrict, value, message);
  // Servers that count units cut texts amid an emoji. The library refuses that, or makes another letter of it and the next one.
  if (std::size_t half = FindHalf(text, 0); half != text.npos) {
    std::string whole(text);
    for (; half != whole.npos; half = FindHalf(whole, half)) whole.replace(half, 6, "\\ufffd");
    return ReadJson(whole, isStrict, value, message);
  }
  Json::CharReaderBuilder builder;
  if (isStrict) Json::CharReaderBuilder::strictMode(&builder.settings_);
  builder["collectComments"] = false;
  builder["stackLimit"] = CountPossibleJsonLevels();
  std::unique_ptr<Json::CharReader> const reader(builder.newCharReader());
  auto const parse = [&](std::string_view bytes) {
    return reader->parse(bytes.data(), bytes.data() + bytes.size(), &value, &message);
  };
  if (!parse(text)) {
    std::string hidden(text);
    if (!HideRealNumbers(hidden) || !parse(hidden)) return false;
  }
  return KeepSpellings(value, text, message);
}

Json::Value MakeJsonNumber(double value, std::string const& spelling) {
  Json::Value number(value);
  SetSpelling(number, spelling);
  return number;
}

std::string WriteJsonNumber(Json::Value const& value) {
  if (value.hasComment(kSpelling)) return value.getComment(kSpelling).substr(1);
  if (value.type() == Json::realValue) return Json::valueToString(value.asDouble(), kPrecision);
  return value.type() == Json::uintValue ? Json::valueToString(value.asLargestUInt())
                                         : Json::valueToString(value.asLargestInt());
}

std::string WriteJson(Json::Value const& value, bool isIndented) {
  Json::StreamWriterBuilder builder;
  builder["commentStyle"] = "None";
  builder["precision"] = kPrecision;
  if (!isIndented) builder["indentation"] = "";
  std::string text = Json::writeString(builder, value);
  Spellings spellings;
  spellings.Add(value);
  return spellings.found.empty() ? text : PutSpellings(text, spellings);
}

// --- The thread's document ---------------------------------------------------------------------------------

void JsonDocument::Clear() {
  mText = {};
  mRoot = Json::Value();
}

bool JsonDocument::Load(std::u16string_view text, std::string& message) {
  int const mostLevels = CountPossibleJsonLevels();
  if (!mText.empty() && mText == text && mMostLevels <= mostLevels) return true;
  Clear();
  mMostLevels = mostLevels;
  std::string bytes;
  EncodeUTF8(text, bytes, true);
  if (!ReadJson(bytes, true, mRoot, message)) return false;
  mText = text;
  return true;
}

// Only objects and arrays are read again as what they were: a text is written without its quotes.
void JsonDocument::EndChange(std::u16string_view text) {
  if (mRoot.isObject() || mRoot.isArray()) {
    mText = text;
  } else {
    Clear();
  }
}

}  // namespace Velmar
