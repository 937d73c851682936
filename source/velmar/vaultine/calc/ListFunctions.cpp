#include <algorithm>
#include <set>

#include "DBFileUser.h"
#include "DBMetaTree.h"
#include "support/ApplicationInfo.h"
#include "support/TextIterator.h"
#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

// A list is a text of values with a return behind each. Results that are lists have one behind the last value
// too.

namespace {

DBError KeepValues(DBArguments const& a, std::uint32_t begin, std::uint32_t end) {
  Text& text = a.EditText();
  text.Delete(end, TextBuffer::kPastEnd);
  text.Delete(0, begin);
  return text.Append(u'\r');
}

DBError ValueCount(DBArguments const& a) {
  TextIterator values(a.GetText(0), a.GetLocale(0));
  int count = 0;
  while (values.GetNextValue()) ++count;
  a.Result().SetNumber(FixPt(count));
  return 0;
}

DBError GetValue(DBArguments const& a) {
  std::int64_t number = a.GetInteger(1);
  TextIterator values(a.GetText(0), a.GetLocale(0));
  if (number < 1) return a.SetText(u"");
  while (number > 0 && values.GetNextValue()) --number;
  if (number > 0) return a.SetText(u"");
  std::uint32_t const begin = values.GetValueBegin();
  std::uint32_t const end = values.GetValueEnd();
  Text& text = a.EditText();
  text.Delete(end, TextBuffer::kPastEnd);
  return text.Delete(0, begin);
}

DBError MiddleValues(DBArguments const& a, std::int64_t start, std::int64_t count) {
  TextIterator values(a.GetText(0), a.GetLocale(0));
  std::int64_t number = 0;
  std::uint32_t begin = 0;
  std::uint32_t end = 0;
  while (count > 0 && values.GetNextValue()) {
    if (++number < start) continue;
    if (number == start) begin = values.GetValueBegin();
    end = values.GetValueEnd();
    --count;
  }
  return number < start || count < 0 || (end == 0 && begin == 0 && number == 0) ? a.SetText(u"")
                                                                                : KeepValues(a, begin, end);
}

std::int64_t CountOf(std::int64_t count) { return count < 0 ? TextBuffer::kPastEnd : count; }

DBError LeftValues(DBArguments const& a) {
  std::int64_t const count = CountOf(a.GetInteger(1));
  return count == 0 ? a.SetText(u"") : MiddleValues(a, 1, count);
}

DBError MiddleValues(DBArguments const& a) {
  std::int64_t const start = std::max<std::int64_t>(a.GetInteger(1), 1);
  std::int64_t const count = CountOf(a.GetInteger(2));
  return count == 0 ? a.SetText(u"") : MiddleValues(a, start, count);
}

DBError RightValues(DBArguments const& a) {
  std::int64_t count = CountOf(a.GetInteger(1));
  TextIterator values(a.GetText(0), a.GetLocale(0));
  values.GetEnd();
  if (count == 0 || !values.GetPrevValue()) return a.SetText(u"");
  std::uint32_t const end = values.GetValueEnd();
  std::uint32_t begin = values.GetValueBegin();
  while (--count > 0 && values.GetPrevValue()) begin = values.GetValueBegin();
  return KeepValues(a, begin, end);
}

DBError FilterValues(DBArguments const& a) {
  Locale const locale = a.GetLocale(0);
  auto const isLess = [](unistring const& one, unistring const& other) {
    return one.CaseInsensitiveCompare(other) < 0;
  };
  std::set<unistring, decltype(isLess)> allowed(isLess);
  for (TextIterator values(a.GetText(1), locale); values.GetNextValue();) allowed.insert(values.GetValue());
  Text const source(a.GetText(0));
  Text& text = a.EditText();
  text.Reset();
  for (TextIterator values(source, locale); values.GetNextValue();) {
    if (!allowed.contains(values.GetValue())) continue;
    AppendWhole(text, source, values.GetValueBegin(), values.GetValueEnd() - values.GetValueBegin());
    AppendWhole(text, u'\r');
  }
  return 0;
}

// The kind as a number, below 0 for descending; and the name of a language.
DBError SortOrUniqueValues(DBArguments const& a, bool unique) {
  constexpr int kClientWithoutTexts = 2;
  if (a.count > 3 || ApplicationInfo::GetApplicationType() == kClientWithoutTexts) {
    a.Result().SetToNaN();
    return 0;
  }
  std::int64_t const kind = a.count > 1 ? a.GetInteger(1) : 1;
  std::int64_t const magnitude = kind < 0 ? -kind : kind;
  bool const isKnown = magnitude >= 1 && magnitude <= 5;  // all others are texts, upwards
  bool const descending = kind < 0 && isKnown && !unique;
  DBDataType const type = isKnown ? static_cast<DBDataType>(magnitude) : kDataText;
  Locale locale = a.GetFileUser() ? a.GetFileUser()->GetLocale() : Locale();
  if (a.count > 2 && !a.GetText(2).IsEmpty()) {
    Locale::Type const language = Locale::GetTypeFromNonLocalizedName(a.GetText(2).View());
    if (language == Locale::kNone) {
      a.Result().SetToNaN();
      return 0;
    }
    locale = Locale(Locale::FixedInternationals(language));
  }
  Text const source(a.GetText(0));
  struct Value {
    HBKey<255> key;
    std::u16string_view text;
  };
  // Long texts that begin alike may have one key.
  auto const isBefore = [&](Value const& one, Value const& other) {
    int order = one.key.Compare(other.key);
    if (order == 0 && type == kDataText)
      order = descending ? locale->Compare(other.text, one.text) : locale->Compare(one.text, other.text);
    return order < 0;
  };
  std::multiset<Value, decltype(isBefore)> values(isBefore);
  std::vector<std::u16string_view> firsts;
  for (TextIterator iterator(source, a.GetLocale(0)); iterator.GetNextValue();) {
    Value value{{}, iterator.GetValueView()};
    DBMetaTree::MakeSortIndexKey(value.key, iterator, type, &locale.international(),
                                 unique ? DBMetaTree::kIndexValue : DBMetaTree::kSortValue, descending, 0);
    if (unique && values.contains(value)) continue;
    if (unique) firsts.push_back(value.text);
    values.insert(value);
  }
  Text& text = a.EditText();
  text.Reset();
  auto const append = [&](std::u16string_view value) {
    AppendWhole(text, source, static_cast<std::uint32_t>(value.data() - source.View().data()),
                static_cast<std::uint32_t>(value.size()));
    AppendWhole(text, u'\r');
  };
  if (unique) {
    std::for_each(firsts.begin(), firsts.end(), append);
  } else {
    for (Value const& value : values) append(value.text);
  }
  return 0;
}

DBError SortValues(DBArguments const& a) { return SortOrUniqueValues(a, false); }
DBError UniqueValues(DBArguments const& a) { return SortOrUniqueValues(a, true); }

constexpr DBFunctionInfo kListFunctions[] = {
    {63, "GetValue", kTwoArgs, GetValue},
    {93, "LeftValues", kTwoArgs, LeftValues},
    {94, "MiddleValues", kThreeArgs, [](DBArguments const& a) { return MiddleValues(a); }},
    {95, "RightValues", kTwoArgs, RightValues},
    {102, "FilterValues", kTwoArgs, FilterValues},
    {110, "ValueCount", kOneArg, ValueCount},
    {2305, "SortValues", kVarArgs, SortValues, {1, 3}},
    {2306, "UniqueValues", kVarArgs, UniqueValues, {1, 3}},
};

}  // namespace

std::span<DBFunctionInfo const> const gListFunctions = kListFunctions;

}  // namespace Velmar
