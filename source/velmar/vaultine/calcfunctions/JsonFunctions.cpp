#include <json/json.h>

#include <algorithm>
#include <new>

#include "DBFileUser.h"
#include "DBResource.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"
#include "vaultine/calcfunctions/JsonDocument.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {

namespace {

constexpr int kWrongArguments = 65535;

[[noreturn]] void Refuse(std::uint64_t message) {
  throw Json::RuntimeError(GetMessageText(message).ToUTF8());
}
constexpr std::uint64_t kBadIndex = 1330;
constexpr std::uint64_t kTooDeep = 1331;

// --- Paths -------------------------------------------------------------------------------------------------

JsonStep MakeIndex(std::int64_t index) {
  if (index < 0 || index >= Json::Value::maxUInt) Refuse(kBadIndex);
  return {{}, static_cast<Json::ArrayIndex>(index), true};
}

// Names end at the next "." or "[".
JsonPath ParsePath(std::string const& key) {
  constexpr std::size_t kMostDigits = 10;
  JsonPath path;
  for (std::size_t at = 0; at < key.size();) {
    if (key[at] == '[') {
      std::size_t const end = std::min(key.find_first_not_of("0123456789", at + 1), key.size());
      if (end == at + 1 || end > at + 1 + kMostDigits || key[end] != ']') Refuse(kBadIndex);
      path.push_back(MakeIndex(std::stoll(key.substr(at + 1, end - at - 1))));
      at = end + 1;
    } else if (key[at] == '.') {
      ++at;
    } else {
      std::size_t const end = std::min(key.find_first_of(".[", at), key.size());
      path.push_back({key.substr(at, end - at)});
      at = end;
    }
    if (path.size() > kMostJsonLevels) Refuse(kTooDeep);
  }
  return path;
}

// A whole number is an index where the document is an array, and else a name.
JsonPath GetPath(DBArguments const& a, std::uint32_t index, Json::Value const& root) {
  if (root.isArray()) {
    FixPt const& number = a.GetNumber(index);
    if (number.LastParsingResults() == FixPt::kNumber && number.IsWholeNumber())
      return {MakeIndex(a.GetInteger(index))};
  }
  return ParsePath(a.GetText(index).AsUnistring().ToUTF8());
}

bool Has(Json::Value const& value, JsonStep const& step) {
  return step.isIndex ? value.isArray() && value.isValidIndex(step.index)
                      : value.isObject() && value.isMember(step.name);
}

// Null when it isn't there.
Json::Value* Find(Json::Value& root, JsonPath const& path, std::size_t count) {
  Json::Value* value = &root;
  for (std::size_t i = 0; i < count; ++i) {
    if (!Has(*value, path[i])) return nullptr;
    value = path[i].isIndex ? &(*value)[path[i].index] : &(*value)[path[i].name];
  }
  return value;
}

// --- Running -----------------------------------------------------------------------------------------------

DBError SetResult(DBArguments const& a, std::string const& result) {
  unistring text = unistring::FromUTF8(result);
  text.ReplaceAllNewLines(u'\r');
  return a.SetText(text);
}

// Calls `use` with the document of the first argument. What can't be read or done shows as "?" and the
// reason.
template <class Use>
DBError WithDocument(DBArguments const& a, Use&& use) {
  JsonDocument& document = JsonDocument::Get();
  std::string message;
  try {
    if (document.Load(a.GetText(0), message)) return use(document);
  } catch (Json::Exception const& exception) {
    message = exception.what();
    if (message.find("Failed to allocate") != message.npos) {  // so it says that there is no memory
      document.Clear();
      throw std::bad_alloc();
    }
  } catch (...) {
    document.Clear();
    throw;
  }
  document.Clear();  // it may be changed in part
  if (!message.empty() && message.back() == '\n') message.pop_back();
  return SetResult(a, "? " + message);
}

std::string Format(Json::Value const& value) {
  if (value.isNull()) return {};
  return value.isString() ? value.asString() : WriteJson(value, false);
}

// Numbers have the file's decimal separator.
std::string FormatElement(DBArguments const& a, Json::Value const& value) {
  if (value.isBool()) return value.asBool() ? "1" : "0";
  if (!value.isNumeric()) return Format(value);
  std::string number = WriteJsonNumber(value);
  char16_t const separator =
      a.GetFileUser() ? a.GetFileUser()->GetLocale().international().GetDecimalSeparator() : u'.';
  std::size_t const point = number.find('.');
  if (separator != u'.' && point != number.npos) number.replace(point, 1, unistring(1, separator).ToUTF8());
  return number;
}

DBError SetLines(DBArguments const& a, std::vector<std::string> const& lines) {
  std::string text;
  for (std::string const& line : lines) {
    if (&line != &lines.front()) text += '\n';
    text += line;
  }
  return SetResult(a, text);
}

// --- Reading functions -------------------------------------------------------------------------------------

DBError JsonGetElement(DBArguments const& a) {
  return WithDocument(a, [&](JsonDocument& document) -> DBError {
    JsonPath const path = GetPath(a, 1, document.GetRoot());
    Json::Value const* const value = Find(document.GetRoot(), path, path.size());
    std::string const text = value ? FormatElement(a, *value) : std::string();
    if (!value || !(value->isNumeric() || value->isBool())) return SetResult(a, text);
    Locale const locale = a.GetFileUser() ? a.GetFileUser()->GetLocale() : Locale(Locale::kEnglish);
    a.Result().SetEmpty();
    DBError const error =
        a.Result().EditData(a.GetFileUser()).SetAsText(unistring::FromUTF8(text), locale, kDataNumber);
    a.Result().Update();
    return error;
  });
}

DBError JsonListKeys(DBArguments const& a) {
  return WithDocument(a, [&](JsonDocument& document) {
    JsonPath const path = GetPath(a, 1, document.GetRoot());
    Json::Value const* const value = Find(document.GetRoot(), path, path.size());
    std::vector<std::string> keys;
    if (value && value->isObject()) keys = value->getMemberNames();
    for (Json::ArrayIndex i = 0; value && value->isArray() && i < value->size(); ++i)
      keys.push_back(std::to_string(i));
    return SetLines(a, keys);
  });
}

DBError JsonListValues(DBArguments const& a) {
  return WithDocument(a, [&](JsonDocument& document) {
    JsonPath const path = GetPath(a, 1, document.GetRoot());
    Json::Value const* const value = Find(document.GetRoot(), path, path.size());
    std::vector<std::string> values;
    if (value && (value->isObject() || value->isArray())) {
      for (Json::Value const& item : *value) {
        if (!item.isNull()) values.push_back(FormatElement(a, item));
      }
    }
    return SetLines(a, values);
  });
}

DBError JsonFormatElements(DBArguments const& a) {
  return WithDocument(
      a, [&](JsonDocument& document) { return SetResult(a, WriteJson(document.GetRoot(), true)); });
}

// --- Changing functions ------------------------------------------------------------------------------------

// The next function will mostly ask for the text that this one gives.
DBError SetChanged(DBArguments const& a, JsonDocument& document) {
  DBError const error = SetResult(a, Format(document.GetRoot()));
  document.EndChange(a.GetText(0));
  return error;
}

DBError JsonDeleteElement(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  return WithDocument(a, [&](JsonDocument& document) {
    JsonPath const path = GetPath(a, 1, document.GetRoot());
    document.BeginChange();
    Json::Value* const parent = path.empty() ? nullptr : Find(document.GetRoot(), path, path.size() - 1);
    if (parent && Has(*parent, path.back())) {
      Json::Value removed;
      if (path.back().isIndex) {
        parent->removeIndex(path.back().index, &removed);
      } else {
        parent->removeMember(path.back().name);
      }
    }
    return SetChanged(a, document);
  });
}

enum JsonType : std::int64_t { kString = 1, kNumber, kObject, kArray, kBoolean, kNull };

Json::Value MakeNumber(FixPt const& number) {
  constexpr double kInteger64 = 9223372036854775807.0;  // 2^63
  if (number.IsNaN()) return {};
  double const value = number.AsFloat();
  if (number.IsWholeNumber() && std::abs(value) < kInteger64) return Json::Int64{number.AsLongLong()};
  std::string spelling = number.AsUnistring(Locale(Locale::kExact)).ToUTF8();
  std::size_t const point = spelling.find('.');
  if (point == 0 || (point == 1 && spelling[0] == '-')) spelling.insert(point, 1, '0');
  return MakeJsonNumber(value, spelling);
}

// The reader stops after the first value: "2024-05-07" would be 2024, and "1,5" would be 1.
bool IsAllOf(Json::Value const& value, std::string const& text) {
  return value.isObject() || value.isArray() ||
         text.find_first_not_of(" \t\r\n", static_cast<std::size_t>(value.getOffsetLimit())) == text.npos;
}

Json::Value MakeElement(DBArguments const& a, std::uint32_t index, std::int64_t type) {
  if (type == kNull) return {};
  if (type == kNumber) return MakeNumber(a.GetNumber(index));
  std::string const text = a.GetText(index).AsUnistring().ToUTF8();
  if (type == kString) return text;
  if (type == kBoolean) return text == "true" || a[index].AsBool();
  Json::Value value;
  std::string unused;
  bool const isRead = ReadJson(text, false, value, unused);
  if (type == kObject) return isRead && value.isObject() ? value : Json::Value(Json::objectValue);
  if (type == kArray) return isRead && value.isArray() ? value : Json::Value(Json::arrayValue);
  return isRead && IsAllOf(value, text) ? value : Json::Value(text);
}

std::size_t CountLevels(Json::Value const& value) {
  std::size_t levels = 0;
  if (value.isObject() || value.isArray()) {
    for (Json::Value const& item : value) levels = std::max(levels, CountLevels(item));
    ++levels;
  }
  return levels;
}

// Makes what is missing on the way.
void SetElement(Json::Value& root, JsonPath const& path, Json::Value element, std::uint64_t& gaps) {
  constexpr std::uint64_t kNullSize = 5;
  if (path.size() + CountLevels(element) >= static_cast<std::size_t>(CountPossibleJsonLevels()))
    Refuse(kTooDeep);
  Json::Value* value = &root;
  for (JsonStep const& step : path) {
    if (step.isIndex && value->isArray() && step.index > value->size()) gaps += step.index - value->size();
    if (step.isIndex && !value->isArray()) gaps += step.index;
    if (gaps > DBArguments::kLongestText / kNullSize) throw std::bad_alloc();
    value = step.isIndex ? &(*value)[step.index] : &(*value)[step.name];
  }
  *value = std::move(element);
}

DBError JsonSetElement(DBArguments const& a) {
  constexpr std::uint32_t kItems = 3;  // key, value and type, again and again
  if (a.count < 1 + kItems || (a.count - 1) % kItems != 0) return kWrongArguments;
  if (a[0].IsEmpty()) {
    Text const& key = a.GetText(1);
    a.SetText(key[0] == u'[' ? u"[]" : u"{}");
  }
  return WithDocument(a, [&](JsonDocument& document) {
    document.BeginChange();
    std::uint64_t gaps = 0;
    for (std::uint32_t i = 1; i < a.count; i += kItems) {
      JsonPath const path = GetPath(a, i, document.GetRoot());
      SetElement(document.GetRoot(), path, MakeElement(a, i + 1, a.GetInteger(i + 2)), gaps);
    }
    return SetChanged(a, document);
  });
}

constexpr DBFunctionInfo kJsonFunctions[] = {
    {2307, "JsonSetElement", kVarArgs, Guarded<JsonSetElement>, {2, 0}},
    {3209, "JsonFormatElements", kOneArg, Guarded<JsonFormatElements>},
    {3501, "JsonGetElement", kTwoArgs, Guarded<JsonGetElement>},
    {3502, "JsonDeleteElement", kTwoArgs, Guarded<JsonDeleteElement>},
    {3503, "JsonListKeys", kTwoArgs, Guarded<JsonListKeys>},
    {3504, "JsonListValues", kTwoArgs, Guarded<JsonListValues>},
};

}  // namespace

std::span<DBFunctionInfo const> const gJsonFunctions = kJsonFunctions;

}  // namespace Velmar
