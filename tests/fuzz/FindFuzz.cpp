// Reads what people might look for, and matches patterns with texts. Build with clang:
//   cmake -B build-fuzz -DCMAKE_CXX_COMPILER=clang++ -DVELMAR_FUZZ=ON -DVELMAR_SANITIZER=address,undefined
//   ninja -C build-fuzz FindFuzz
#include <algorithm>
#include <string_view>

#include "Check.h"
#include "DBData.h"
#include "DBMaskRegex.h"
#include "DBMetaTree.h"
#include "vaultine/find/DBFindPattern.h"
#include "vaultine/find/DBRequestValidator.h"
#include "vaultine/find/DBTimeCriteriaParser.h"

using namespace Velmar;

namespace {

// The entry point picks one by its second byte modulo 4, so the count there must follow this list.
Locale::Type const kLanguages[] = {Locale::kEnglish, Locale::kGerman, Locale::kJapanese, Locale::kExact};

// What a criterion becomes is the same criterion.
void Validate(unistring const& text, DBDataType type, Locale const& locale) {
  DBData value;
  // A text that is no value of this type goes on to the validator all the same, which has to cope
  // with it.
  static_cast<void>(value.SetAsText(text, locale, type));
  if (DBRequestValidator(value, type, false, true).Validate() != 0) return;
  // This copy is taken before the second validation, which works on the same value: a criterion
  // once accepted must be accepted again and keep its text.
  unistring const once = value.GetAsText().AsUnistring();
  Check(DBRequestValidator(value, type, false, true).Validate() == 0);
  Check(value.GetAsText() == once);
  DBRequestTranslator(value, type, Locale(Locale::kGerman)).Translate();
}

// Dates and times of all kinds, in the order of their keys.
std::vector<DateTime> MakeValues(DBDataType type) {
  std::vector<DateTime> values;
  // The loops give 3 * 4 * 3 * 6 * 3 = 648 values for every type. Dates ignore hour and minute, so
  // each date comes 18 times; times take the day as their seconds, so each comes 12 times.
  for (int year : {1999, 2019, 2020}) {
    for (int month : {1, 2, 5, 12}) {
      for (int day : {1, 15, 29}) {
        for (int hour : {0, 3, 11, 12, 15, 23}) {
          for (int minute : {0, 5, 30}) {
            DateTime value;
            if (type != kDataTime) value.SetDate(month, day, year, true);
            if (type != kDataDate) value.SetTime(hour, minute, type == kDataTime ? day : 0, 0);
            values.push_back(value);
          }
        }
      }
    }
  }
  // A time may lie outside one day or below zero, so such values are walked over as well.
  if (type == kDataTime) {
    for (int hour : {24, 30, 100}) values.emplace_back().SetTime(hour, 15, 0, 0);
    for (int hour : {-1, -30}) values.emplace_back().SetTime(hour, -15, -2, 0);
  }
  // WalkTimes compares by the same keys, and its early end of the inner loop holds only in this
  // order.
  auto const isBefore = [](DateTime const& a, DateTime const& b) {
    return DBDateTimeKey(a, false).Compare(DBDateTimeKey(b, false)) < 0;
  };
  std::sort(values.begin(), values.end(), isBefore);
  return values;
}

// No value that matches is stepped over.
void WalkTimes(unistring const& text, DBDataType type, Locale const& locale) {
  // Made once, at the first call, and indexed by the type less kDataDate, so the order here must
  // be that of the types.
  static std::vector<DateTime> const kValues[] = {MakeValues(kDataDate), MakeValues(kDataTime),
                                                  MakeValues(kDataTimeStamp)};
  TextBuffer criterion(text);
  criterion.NumberDateTimeCleaner(true);
  DBTimeCriteriaParser parser(locale, false);
  if (parser.Parse(criterion, type, false) != 0) return;
  std::vector<DateTime> const& values = kValues[type - kDataDate];
  for (DBTimeRegex const& pattern : parser.GetPatterns()) {
    // Other patterns are not walked unless they use a weekday.
    if (pattern.opcode != DBFindParser::kEqual && !pattern.usesWeekday) continue;
    for (std::size_t i = 0; i < values.size(); i += 7) {
      int part = 0;
      // Zero means that the value matches. Otherwise the step and the part tell NextCandidate from
      // where to go on.
      int const step = pattern.Test(values[i], type, part);
      if (step == 0) continue;
      DateTime next(values[i]);
      bool const hasNext = pattern.NextCandidate(next, type, step, part);
      DBDateTimeKey const place(next, false);
      // Everything between the value and the candidate must fail the test. If 29 January leads to
      // 1 May, no value of February may match; without a candidate, no later value at all may.
      for (std::size_t j = i + 1; j < values.size(); ++j) {
        if (hasNext && DBDateTimeKey(values[j], false).Compare(place) >= 0) break;
        if (hasNext && place.Compare(DBDateTimeKey(values[i], false)) <= 0) break;
        Check(pattern.Test(values[j], type, part) != 0);
      }
    }
  }
}

void MatchPattern(unistring const& text) {
  DBFinder finder(DBFieldSpec(), DBFinder::kMatch);
  // The pattern ends before the bar, and the text to search begins with the bar itself. Without a
  // bar the whole input is pattern and the text is empty.
  std::size_t const end = std::min(text.find(u'|'), text.size());
  for (std::size_t i = 0; i < end; ++i) {
    // The place in this string is the number of the type: @ is 1, # is 2, ^ is 6. Place 0 is only
    // a filler, and its character is taken literally like any unlisted one.
    std::size_t const type = std::u16string_view(u"\1@#*?_^").find(text[i]);
    if (type != std::u16string_view::npos && type > 0) {
      finder.GetRegexTypes().push_back(static_cast<DBRegexType>(type));
    } else {
      // Each literal type needs its own entry among the literals, in the same order. So "a*|abc"
      // gives the types literal and 3, the one literal "a", and the text "|abc".
      finder.GetRegexTypes().push_back(kRegexLiteral);
      finder.GetRegexLiterals().emplace_back(std::u16string_view(text).substr(i, 1), text[i] == u'q');
    }
  }
  Task task(0, Task::kCancellable, 0, 0);
  DBFindPattern(finder, Locale(Locale::kEnglish), task).Matches(TextBuffer(text.substr(end)));
}

void MatchMask(unistring const& text) {
  // The mask ends before the semicolon, and what is typed begins with it.
  std::size_t const end = std::min(text.find(u';'), text.size());
  DBMaskRegex mask;
  if (mask.SetRegex(Text(text.substr(0, end))) != 0) return;
  Text const typed(text.substr(end));
  Text out;
  mask.Match(typed);
  mask.ApplyMask(typed, out);
  mask.ExtractDataOnly(typed, out);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(char const* data, std::size_t size) {
  if (size < 2) return 0;
  // A first byte of 14 gives 14 % 8 = 6, a pattern. Dates and times are both validated and walked.
  unsigned const kind = static_cast<unsigned char>(data[0]) % 8;
  Locale const locale(kLanguages[static_cast<unsigned char>(data[1]) % 4]);
  unistring const text = unistring::FromUTF8({data + 2, size - 2});
  if (kind >= kDataText && kind <= kDataTimeStamp) Validate(text, static_cast<DBDataType>(kind), locale);
  if (kind >= kDataDate && kind <= kDataTimeStamp) WalkTimes(text, static_cast<DBDataType>(kind), locale);
  if (kind == 6) MatchPattern(text);
  if (kind == 7) MatchMask(text);
  return 0;
}
