#include "support/Unicode.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"
#include "vaultine/calcfunctions/JapaneseReading.h"

namespace Velmar {

namespace {

// --- Characters --------------------------------------------------------------------------------------------

// `step(c, next, out)` writes what a character becomes, and tells whether it took the next one with it.
// Styles stay with their characters.
template <class Step>
DBError Convert(DBArguments const& a, Step&& step) {
  Text& text = a.EditText();
  if (text.GetStyleEntryCount() == 0) {
    std::u16string_view const units = text.View();
    unistring result;
    for (std::size_t i = 0; i < units.size(); ++i)
      i += step(units[i], i + 1 < units.size() ? units[i + 1] : u'\0', result);
    return a.SetText(result);
  }
  Text result;
  for (std::uint32_t at = 0; at < text.GetLength();) {
    unistring out;
    bool const both = step(text[at], text[at + 1], out);
    AppendWhole(result, text, at, 1u);  // with its style
    if (result.Replace(result.GetLength() - 1, 1, std::u16string_view(out)) != 0) return kErrorOutOfMemory;
    at += both ? 2 : 1;
  }
  return text.Replace(0, text.GetLength(), result);  // which leaves what lies behind the last character
}

template <bool (*convert)(char16_t&) noexcept>
DBError ConvertEach(DBArguments const& a) {
  return Convert(a, [](char16_t c, char16_t, unistring& out) {
    convert(c);
    out += c;
    return false;
  });
}

template <bool (*convert)(char16_t&, char16_t, bool&) noexcept>
DBError ConvertPairs(DBArguments const& a) {
  return Convert(a, [](char16_t c, char16_t next, unistring& out) {
    bool used = false;
    bool const isChanged = convert(c, next, used);
    out += c;
    return isChanged && used;
  });
}

DBError KanaHankaku(DBArguments const& a) {
  return Convert(a, [](char16_t c, char16_t, unistring& out) {
    AppendHalfWidth(out, c);
    return false;
  });
}

// --- Numbers -----------------------------------------------------------------------------------------------

struct Units {
  char16_t small[4];
  char16_t large[13];
};
constexpr Units kUnits = {
    {0, u'十', u'百', u'千'},
    {0, u'万', u'億', u'兆', u'京', u'垓', u'し', u'穰', u'溝', u'澗', u'正', u'載', u'極'}};
constexpr Units kOldUnits = {
    {0, u'拾', u'陌', u'阡'},
    {0, u'萬', u'億', u'兆', u'京', u'垓', u'し', u'穣', u'溝', u'澗', u'正', u'載', u'極'}};

// Digits by fours, each group with its unit: 1万2345. What is beyond the last unit stands before it.
unistring WriteByFours(std::u16string_view digits, bool hasSmallUnits, bool isFormal) {
  constexpr std::size_t kGroup = 4;
  constexpr std::size_t kLastGroup = 12;
  Units const& units = hasSmallUnits && isFormal ? kOldUnits : kUnits;
  unistring out;
  for (std::size_t at = 0; at < digits.size();) {
    std::size_t const left = digits.size() - at;
    std::size_t const group = std::min((left - 1) / kGroup, kLastGroup);
    std::u16string_view part = digits.substr(at, left - group * kGroup);
    at += part.size();
    part.remove_prefix(std::min(part.find_first_not_of(u'0'), part.size()));
    if (part.empty()) continue;
    if (!hasSmallUnits || part.size() > kGroup) {
      out += part;
    } else {
      for (std::size_t i = 0; i < part.size(); ++i) {
        std::size_t const place = part.size() - 1 - i;
        if (part[i] == u'0') continue;
        if (part[i] != u'1' || place == 0 || isFormal) out += part[i];
        if (place > 0) out += units.small[place];
      }
    }
    if (group > 0) out += units.large[group];
  }
  return out.empty() ? unistring(u"0") : out;
}

void GroupByThrees(unistring& text, char16_t decimalSeparator) {
  std::size_t at = std::min(text.find(decimalSeparator), text.size());
  while (at > 3) {
    at -= 3;
    if (text[at - 1] != u'-' && text[at - 1] != u'+') text.insert(at, 1, u',');
  }
}

DBError NumToJText(DBArguments const& a) {
  enum { kThrees = 1, kFours, kFoursWithUnits };
  if (a[0].IsEmpty()) return 0;
  FixPt const number = a.GetNumber(0);
  if (number.LastParsingResults() == FixPt::kNoNumber || number.IsNaN()) return kErrorBadLiteral;
  constexpr unsigned kPlainDigits = 32;
  Locale const locale = a.GetLocale(0);
  char16_t const separator = locale.international().GetDecimalSeparator();
  std::int64_t const grouping = a.GetInteger(1);
  std::int64_t const characters = a.GetInteger(2);
  unistring text = number.GetFormattedText(kPlainDigits, number.GetDecimalPlaces(), locale);
  if (grouping == kThrees) GroupByThrees(text, separator);
  if (grouping == kFours || grouping == kFoursWithUnits) {
    bool const isNegative = !text.empty() && text[0] == u'-';
    std::size_t const point = std::min(text.find(separator), text.size());
    unistring const whole = WriteByFours(std::u16string_view(text).substr(isNegative, point - isNegative),
                                         grouping == kFoursWithUnits, characters == 3);
    text = (isNegative ? u"-" : u"") + whole + text.substr(point);
  }
  a.SetText(text);
  constexpr DBBuiltin kConversions[] = {ConvertEach<Unicode::GetAsRomanZenkaku>,
                                        ConvertEach<Unicode::GetAsKanjiNumeral>,
                                        ConvertEach<Unicode::GetAsOldKanjiNumeral>};
  return characters >= 1 && characters <= 3 ? kConversions[characters - 1](a) : DBError();
}

// --- Dates and readings ------------------------------------------------------------------------------------

DBError YearName(DBArguments const& a) {
  if (a[0].IsEmpty() || a[0].GetType() == kDataTime) return a.SetText(u"");
  unistring name;
  DateTime::GetEmperorYear(a[0].GetData(a.GetFileUser()).GetAsDate(), name,
                           static_cast<int>(a.GetInteger(1)));
  return a.SetText(name);
}

DBError NoOtherCalendar(DBArguments const&) { return kErrorFunctionUnavailable; }

DBError Furigana(DBArguments const& a) {
  int const kind = a.count > 1 ? static_cast<int>(a.GetInteger(1)) : 0;
  return a.SetText(GetJapaneseReading(a.GetText(0), kind));
}

constexpr DBFunctionInfo kJapaneseFunctions[] = {
    {232, "YearName", kTwoArgs, YearName},
    {233, "LunarDate", kOneArg, NoOtherCalendar},
    {234, "SolarDate", kTwoArgs, NoOtherCalendar},
    {235, "KanjiNumeral", kOneArg, ConvertEach<Unicode::GetAsKanjiNumeral>},
    {236, "NumToJText", kThreeArgs, NumToJText},
    {237, "Katakana", kOneArg, ConvertEach<Unicode::GetAsKatakana>},
    {238, "Hiragana", kOneArg, ConvertPairs<Unicode::GetAsHiragana>},
    {239, "KanaHankaku", kOneArg, KanaHankaku},
    {240, "KanaZenkaku", kOneArg, ConvertPairs<Unicode::GetAsKanaZenkaku>},
    {241, "RomanHankaku", kOneArg, ConvertEach<Unicode::GetAsRomanHankaku>},
    {242, "RomanZenkaku", kOneArg, ConvertEach<Unicode::GetAsRomanZenkaku>},
    {2304, "Furigana", kVarArgs, Furigana, {1, 2}},
};

}  // namespace

std::span<DBFunctionInfo const> const gJapaneseFunctions = kJapaneseFunctions;

}  // namespace Velmar
