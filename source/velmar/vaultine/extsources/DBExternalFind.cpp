#include <algorithm>

#include "DBFileUser.h"
#include "DBMetaTree.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/Task.h"
#include "vaultine/extsources/DBExternalTable.h"
#include "vaultine/extsources/DBOdbcSource.h"

// Searches that the source does by itself.

namespace Velmar {

using QNODBC::ODBCQuery;

namespace {

// What a finder wants, as far as the source can tell. Others may pass, unless it is exact, but none is kept back.
struct Condition {
  unistring text;
  bool isExact = false;
  bool isNever = false;  // no row can satisfy it
};

unistring Compare(DBSQLDialect const& dialect, DBSQLColumn const& column, DBSQLDialect::Comparison comparison,
                  unistring const& constant, char16_t const* added = u"") {
  constexpr char16_t const* kOperators[] = {u"=", u"<>", u">", u">=", u"<", u"<="};
  return dialect.QuoteColumn(column) + added + kOperators[comparison] + constant;
}

// Oracle stores an empty text as none.
Condition GetEmptyCondition(DBSQLDialect const& dialect, DBSQLColumn const& column, bool isEmpty) {
  unistring text = dialect.QuoteName(column.name) + (isEmpty ? u" IS NULL" : u" IS NOT NULL");
  bool const isText =
      column.type == kDataText && !column.Has(DBSQLColumn::kGUID | DBSQLColumn::kDatetimeOffset);
  unistring const asEmpty = isText && !dialect.IsOracle() ? unistring(u"''") : dialect.GetZeroDate(column);
  if (!asEmpty.empty())
    text = u"(" + text + (isEmpty ? u" OR " : u" AND ") +
           Compare(dialect, column, isEmpty ? DBSQLDialect::kEqual : DBSQLDialect::kNotEqual, asEmpty) + u")";
  return {text, true};
}

// Whether a date lies on a day that begins with this constant, or not behind it, whatever its time.
unistring CompareDay(DBSQLDialect const& dialect, DBSQLColumn const& column,
                     DBSQLDialect::Comparison comparison, unistring const& constant) {
  unistring const begin = Compare(dialect, column, DBSQLDialect::kGreaterOrEqual, constant);
  unistring const end = Compare(dialect, column, DBSQLDialect::kLess, constant + u"+1");
  return comparison == DBSQLDialect::kGreaterOrEqual ? begin
         : comparison == DBSQLDialect::kLessOrEqual  ? end
                                                     : unistring(begin + u" AND " + end);
}

// A comparison with a typed number; empty when it is none. Where a column shows fewer digits than it has, those nearby pass, too.
Condition CompareNumber(DBSQLDialect const& dialect, DBSQLColumn const& column,
                        DBSQLDialect::Comparison comparison, unistring const& typed, Locale const& locale) {
  FixPt number(typed, locale);
  if (number.LastParsingResults() != FixPt::kNumber) return {};
  auto const write = [&](DBSQLDialect::Comparison with) {
    unistring const constant =
        dialect.GetConstant(number.AsUnistring(FixPt::Separators()), kDataNumber, column.flags);
    if (constant.empty()) return constant;
    // Beside a year 7 would be 2007.
    bool const isShort = dialect.IsYear(column) && number < FixPt(100);
    return Compare(dialect, column, with, constant, isShort ? u"+0" : u"");
  };
  if (!dialect.ShowsFewerDigits(column)) return {write(comparison), true};
  FixPt margin;  // it shows six digits
  number.Multiply(FixPt(number < FixPt(0) ? -0.00001 : 0.00001), margin);
  Condition range;
  if (comparison != DBSQLDialect::kLess && comparison != DBSQLDialect::kLessOrEqual) {
    number.Subtract(margin, number);
    range.text = write(DBSQLDialect::kGreaterOrEqual);
    number.Add(margin, number);
  }
  if (comparison != DBSQLDialect::kGreater && comparison != DBSQLDialect::kGreaterOrEqual) {
    number.Add(margin, number);
    range.text += (range.text.empty() ? u"" : u" AND ") + write(DBSQLDialect::kLessOrEqual);
  }
  return range;
}

Condition GetNumberCondition(DBSQLDialect const& dialect, DBSQLColumn const& column, DBFinder const& finder,
                             Locale const& locale) {
  if (finder.GetKind() == DBFinder::kIndexMatch) {
    if (finder.GetRegexTypes() != std::vector{kRegexLiteral}) return {};
    return CompareNumber(dialect, column, DBSQLDialect::kEqual,
                         finder.GetRegexLiterals()[0].GetText().AsUnistring(), locale);
  }
  Condition range;
  auto const add = [&](unistring const& typed, DBSQLDialect::Comparison comparison) {
    Condition const bound = CompareNumber(dialect, column, comparison, typed, locale);
    if (!range.text.empty() && !bound.text.empty()) range.text += u" AND ";
    range.text += bound.text;
    range.isExact = range.isExact && bound.isExact;
  };
  bool const hasBegin = !(finder.GetBeginKey() == DBMetaTree::KNullEntry);
  bool const hasEnd = !(finder.GetEndKey() == DBMetaTree::KInvalidEntry);
  range.isExact = hasBegin || hasEnd;
  if (hasBegin)
    add(finder.GetTypedBegin(),
        finder.HasOptions(DBFinder::kIncludeBegin) ? DBSQLDialect::kGreaterOrEqual : DBSQLDialect::kGreater);
  if (hasEnd)
    add(finder.GetTypedEnd(),
        finder.HasOptions(DBFinder::kIncludeEnd) ? DBSQLDialect::kLessOrEqual : DBSQLDialect::kLess);
  return range;
}

Condition GetDateCondition(DBSQLDialect const& dialect, DBSQLColumn const& column, DBFinder const& finder) {
  // A time of day lies on all days of a column that has them.
  if (column.type != column.naturalType && !column.Has(DBSQLColumn::kTimeStampAsDate)) return {};
  DBFinder range(finder.GetFieldSpec(), finder.GetBeginKey(),
                 finder.GetKind() == DBFinder::kIndexMatch ? finder.GetBeginKey() : finder.GetEndKey());
  range.SetOptions(finder.GetKind() == DBFinder::kIndexMatch
                       ? static_cast<std::uint8_t>(DBFinder::kIncludeBegin | DBFinder::kIncludeEnd)
                       : finder.GetOptions());
  DBSQLDialect::Bound bounds[2];
  if (!dialect.GetLowerBound(range, column, bounds[0]) || !dialect.GetUpperBound(range, column, bounds[1]))
    return {{}, false, true};
  // Before any date lie those that count as none.
  Condition condition = bounds[0].isOpen ? GetEmptyCondition(dialect, column, false) : Condition{{}, true};
  for (DBSQLDialect::Bound const& bound : bounds) {
    if (bound.isOpen) continue;
    unistring const constant =
        dialect.GetConstant(bound.value.AsUnistring(Locale::kExact), column.type, column.flags);
    if (constant.empty()) return {};
    condition.text +=
        (condition.text.empty() ? u"" : u" AND ") + Compare(dialect, column, bound.comparison, constant);
  }
  return condition;
}

// Words and lines may stand anywhere in a text, and the engine knows where they begin.
Condition GetTextCondition(DBSQLDialect const& dialect, DBSQLColumn const& column, DBFinder const& finder) {
  bool const hasLines = std::any_of(
      finder.GetRegexLiterals().begin(), finder.GetRegexLiterals().end(),
      [](DBFindOperand const& literal) { return literal.GetText().View().find(u'\r') != unistring::npos; });
  if (finder.GetRegexLiterals().empty() || hasLines) return {};
  unistring pattern = dialect.GetLikePattern(finder);
  if (finder.GetScope() != kFindRepetition && !pattern.starts_with(u"%")) pattern = u"%" + pattern;
  return {dialect.GetTextCondition(column, pattern)};
}

// Names of the table where it is compared with itself.
constexpr char16_t kSearched[] = u"qn0001";
constexpr char16_t kOther[] = u"qn0002";

// That another row has the value, too.
Condition GetDuplicateCondition(DBSQLDialect const& dialect, DBSQLColumn const& column,
                                std::vector<DBSQLColumn> const& key, unistring const& table) {
  auto const isSame = [&](DBSQLColumn const& each) {
    return dialect.QuoteColumn(each, kSearched) + u"=" + dialect.QuoteColumn(each, kOther);
  };
  unistring sameRow;
  for (DBSQLColumn const& each : key) sameRow += (sameRow.empty() ? u"" : u" AND ") + isSame(each);
  return {GetEmptyCondition(dialect, column, false).text + u" AND EXISTS (SELECT * FROM " + table + u" " +
              kOther + u" WHERE " + isSame(column) + u" AND NOT(" + sameRow + u"))",
          true};
}

Condition GetCondition(DBSQLDialect const& dialect, DBSQLColumn const& column, DBFinder const& finder,
                       Locale const& locale) {
  if (finder.HasOptions(DBFinder::kIsOptional)) return {{}, true};  // another one says it better
  if (finder.HasOptions(DBFinder::kRelaxedMatch)) return {};
  bool const isText = column.type == kDataText;
  bool const isEmpty = finder.GetBeginKey() == DBMetaTree::KNullEntry;
  switch (finder.GetKind()) {
    case DBFinder::kNotIndexMatch:
      return isEmpty ? GetEmptyCondition(dialect, column, false) : Condition();
    case DBFinder::kIndexMatch:
      if (isEmpty) return GetEmptyCondition(dialect, column, true);
      if (finder.GetBeginKey() == DBMetaTree::KInvalidEntry) return {{}, false, !isText};
      [[fallthrough]];
    case DBFinder::kIndexRange:
      return isText                        ? GetTextCondition(dialect, column, finder)
             : IsDateTimeType(column.type) ? GetDateCondition(dialect, column, finder)
                                           : GetNumberCondition(dialect, column, finder, locale);
    case DBFinder::kMatch:
      return isText ? GetTextCondition(dialect, column, finder) : Condition();
    case DBFinder::kDateTimeMatch: {
      Condition condition;
      condition.text = dialect.GetDateTimeCondition(finder, column, condition.isExact);
      return condition;
    }
    default:
      return {};
  }
}

}  // namespace

DBSQLColumn const* DBExternalTable::FindColumn(HBSerialKey<5> const& field) const {
  auto const column = std::find_if(mColumns.begin(), mColumns.end(),
                                   [&](DBSQLColumn const& each) { return each.field == field; });
  return column != mColumns.end() ? &*column : nullptr;
}

DBError DBExternalTable::Find(std::vector<DBFinder*>& finders, DBAbstractRidList& found) {
  DBFileUser& fileUser = mSource.GetFileUser();
  DBFieldCatalog& fields = fileUser.GetTableProxy(mTable).GetFieldCatalog();
  unistring where;
  std::vector<DBFinder*> left;
  for (DBFinder* const finder : finders) {
    DBSQLColumn const* const column = FindColumn(finder->GetFieldSpec().GetFieldKey());
    // The column of this field has gone, and what it had nobody knows. Who looks for rows by their numbers names no field. The occurrence
    // may be that of another file.
    DBField const field(fields, finder->GetFieldSpec().GetFieldKey());
    if (!column && field.Exists() && field.IsShadow()) return kErrorNoField;
    Condition condition;
    DBRowKeyValues key;
    bool const isRow =
        finder->GetKind() == DBFinder::kRowIdMatch || finder->GetKind() == DBFinder::kNotRowIdMatch;
    if (isRow && GetKeyOf(HBSerialKey<9>(finder->GetBeginKey()), key)) {
      condition = {
          mSource.GetDialect().GetRowCondition(mKey, key, finder->GetKind() == DBFinder::kNotRowIdMatch),
          true};
    } else if (column && finder->GetKind() == DBFinder::kFindDuplicates) {
      // Which texts are the same only the engine knows, and of a date with its time the field may show one part.
      if (column->type != kDataText && column->type == column->naturalType &&
          !column->Has(DBSQLColumn::kDateWithTime))
        condition = GetDuplicateCondition(mSource.GetDialect(), *column, mKey, mName);
    } else if (column) {
      condition = GetCondition(mSource.GetDialect(), *column, *finder, fileUser.GetLocale());
    }
    if (condition.isNever) {
      finders.clear();
      found.Clear();
      return 0;
    }
    if (!condition.text.empty()) where += (where.empty() ? u"" : u" AND ") + condition.text;
    if (!condition.isExact) left.push_back(finder);
  }
  finders = std::move(left);
  return where.empty() ? TakeAll(found) : FindRows(where, found);
}

// For whoever looks at all rows himself. They get their numbers while they are read, also those that have been there all the time:
// others may have put new ones before them since the count. Where they go on with that, the rest stays to be read.
DBError DBExternalTable::TakeAll(DBAbstractRidList& found) {
  constexpr int kMostTimes = 10;
  DBFileUser& fileUser = mSource.GetFileUser();
  DBError error = NumberTheRest();
  if (error == 0 && mIsOnlyCounted) error = CompareKeys();
  if (error != 0) return error;
  DBTempRidList unread(fileUser);
  Task task(kFinding, Task::kCancellable, 0, mUnbound.GetCount());
  task.Begin();
  for (int i = 0; i < kMostTimes && unread.IsClear() && !mUnbound.IsClear(); ++i) {
    unread.Copy(mUnbound);
    if (error = BindRows(unread, task); error != 0) return error;
  }
  found.Copy(fileUser.GetTableProxy(mTable).GetMasterRecList());
  return 0;
}

// Where others have deleted as many rows as they have added, the count says nothing. The keys of all tell which, and are asked for once.
DBError DBExternalTable::CompareKeys() {
  DBFileUser& fileUser = mSource.GetFileUser();
  DBTempRidList unseen(fileUser);
  unseen.Copy(fileUser.GetTableProxy(mTable).GetMasterRecList());
  Task task(kFinding, Task::kCancellable, 0, unseen.GetCount());
  task.Begin();
  DBError error = BindRows(unseen, task);
  if (error == 0 && !unseen.IsClear()) error = LoadRows(unseen, true);
  mIsOnlyCounted = error != 0;
  return error;
}

// A few records come at once. Of many only the keys are read until somebody looks at them.
DBError DBExternalTable::FindRows(unistring const& condition, DBAbstractRidList& found) {
  std::vector<std::uint64_t> rows;
  DBError error;
  if (mIsShort) error = FindRows(condition, kPage, rows);
  if (!mIsShort || rows.size() == kPage) error = FindRows(condition, -1, rows);
  std::sort(rows.begin(), rows.end());
  DBTempRidList all(mSource.GetFileUser());
  all.Add(rows);
  found.OrRids(all);
  return error;
}

// What was read of them before may be another value by now.
DBError DBExternalTable::FindRows(unistring const& condition, long long most,
                                  std::vector<std::uint64_t>& rows) {
  DBTableProxy& proxy = mSource.GetFileUser().GetTableProxy(mTable);
  bool const isWhole = most > 0;
  unistring const select = mKeyKind == kDesignatedKey ? u"SELECT DISTINCT " : u"SELECT ";
  ODBCQuery query(mSource.GetConnection());
  if (DBError const error =
          query.ExecuteDirect(select + mSource.GetDialect().GetReadable(isWhole ? mColumns : mKey) +
                                  u" FROM " + mName + u" " + kSearched + u" WHERE " + condition,
                              most);
      error != 0)
    return error;
  Task task(kFinding, Task::kCancellable, 0, 0);
  task.Begin();
  HBPosition records = GetRecords();
  bool const isChanging = proxy.HasHeldRows();
  Numbering numbering(*this);
  DBError error;
  rows.clear();
  while (error == 0 && query.NextRow()) {
    unistring const packed = PackKey(ReadKey(query));
    HBSerialKey<9> row(FindRow(packed));
    if (row.GetValue() == 0) row = numbering.Next(packed);
    rows.push_back(row.GetValue());
    if (!isChanging || !proxy.IsHeld(row.GetValue())) {
      if (isWhole) {
        error = StoreRecord(records, row, query);
      } else {
        records.Delete(row);
      }
    }
    if (!task.ContinueIncrement(1)) error = task.GetError();
  }
  if (error == 0) error = query.GetFetchError();
  DBError const numbered = numbering.Finish(nullptr);
  return error != 0 ? error : numbered;
}

// Plain texts are looked for as the column compares them, by its index; others as most languages do, by reading the column.
DBError DBExternalTable::GetTextForm(DBSQLColumn const& column, TextForm& form) {
  if (auto const known = mTextForms.find(column.field); known != mTextForms.end()) {
    form = known->second;
    return 0;
  }
  form = {};
  if (unistring const survey = mSource.GetDialect().GetTextSurvey(column); !survey.empty()) {
    ODBCQuery query(mSource.GetConnection());
    if (DBError const error = query.ExecuteDirect(u"SELECT " + survey + u" FROM " + mName); error != 0)
      return error;
    if (!query.NextRow()) return query.GetFetchError();
    unistring const collation = query.GetColumnUnistringData(2);
    bool const ignoresCase = collation.empty() || collation.find(u"_ci") != unistring::npos;
    bool const knowsLanguages = collation.find(u"_unicode_") != unistring::npos;
    form.isPlain = ignoresCase && (knowsLanguages || query.GetColumnUnistringData(0) != u"1");
    form.hasLines = query.GetColumnUnistringData(1) == u"1";
  }
  mTextForms[column.field] = form;
  return 0;
}

DBError DBExternalTable::FindValues(HBSerialKey<5> const& field, std::vector<unistring> const& values,
                                    DBAbstractRidList& found) {
  DBFileUser& fileUser = mSource.GetFileUser();
  DBSQLDialect const& dialect = mSource.GetDialect();
  DBSQLColumn const* const known = FindColumn(field);
  if (!known || known->type != known->naturalType) return TakeAll(found);
  DBSQLColumn column = *known;
  std::vector<DBRowKeyValues> wanted;
  DBTempDataPtr value;
  for (unistring const& text : values) {
    static_cast<void>(value->SetAsText(text, fileUser.GetLocale(), column.type));
    unistring exact = text;
    if (IsNumberType(column.type)) exact = value->GetAsNumber().AsUnistring(FixPt::Separators());
    if (IsDateTimeType(column.type)) exact = value->GetAsDateType(column.type).AsUnistring(Locale::kExact);
    if (!dialect.GetConstant(exact, column.type, column.flags).empty()) wanted.push_back({exact});
  }
  if (column.type == kDataText && !wanted.empty()) {
    TextForm form;
    if (DBError const error = GetTextForm(column, form); error != 0) return error;
    bool const isPlain =
        form.isPlain && std::all_of(wanted.begin(), wanted.end(), [](DBRowKeyValues const& each) {
          return DBSQLDialect::IsPlainText(*each[0]);
        });
    if (!isPlain && dialect.IsMySQL()) column.flags |= DBSQLColumn::kAnyLanguage;
    // Else a text that is no such time would be an error.
    if (column.Has(DBSQLColumn::kDatetimeOffset)) column.flags |= DBSQLColumn::kLongText;
    if (form.hasLines) {
      if (DBError const error = FindRows(dialect.GetLinesCondition(column), found); error != 0) return error;
    }
  }
  for (std::size_t next = 0, taken; next < wanted.size(); next += taken) {
    unistring condition;
    if (dialect.ShowsFewerDigits(column)) {
      taken = 1;
      condition =
          CompareNumber(dialect, column, DBSQLDialect::kEqual, *wanted[next][0], Locale(Locale::kExact)).text;
    } else if (column.Has(DBSQLColumn::kDateWithTime)) {
      constexpr std::size_t kMostDays = 20;  // whose conditions any statement has room for
      taken = std::min(kMostDays, wanted.size() - next);
      for (std::size_t i = next; i < next + taken; ++i) {
        unistring const day = dialect.GetConstant(*wanted[i][0], column.type, column.flags);
        condition +=
            (i == next ? u"(" : u" OR (") + CompareDay(dialect, column, DBSQLDialect::kEqual, day) + u")";
      }
    } else {
      taken = dialect.AppendRowsCondition({column}, wanted, next, condition);
    }
    if (taken == 0) return kErrorKeyTooLong;
    if (DBError const error = FindRows(condition, found); error != 0) return error;
  }
  return 0;
}

// Texts lie between others by the order of their language, which the engine knows.
DBError DBExternalTable::FindBetween(HBSerialKey<5> const& field, DBData const* low, DBData const* high,
                                     DBAbstractRidList& found) {
  DBSQLColumn const* const column = FindColumn(field);
  DBSQLDialect const& dialect = mSource.GetDialect();
  unistring condition;
  bool canCompare = column && column->type == column->naturalType && column->type != kDataText;
  for (auto const& [end, comparison] :
       {std::pair{low, DBSQLDialect::kGreaterOrEqual}, std::pair{high, DBSQLDialect::kLessOrEqual}}) {
    if (!end || !canCompare) continue;
    unistring part;
    if (IsNumberType(column->type)) {
      part = CompareNumber(dialect, *column, comparison, end->GetAsNumber().AsUnistring(FixPt::Separators()),
                           Locale(Locale::kExact))
                 .text;
    } else if (unistring const constant = dialect.GetConstant(*end, *column); !constant.empty()) {
      part = column->Has(DBSQLColumn::kDateWithTime) ? CompareDay(dialect, *column, comparison, constant)
                                                     : Compare(dialect, *column, comparison, constant);
    }
    canCompare = !part.empty();
    condition += (condition.empty() ? u"" : u" AND ") + part;
  }
  return canCompare && !condition.empty() ? FindRows(condition, found) : TakeAll(found);
}

DBError DBExternalTable::VisitValues(HBSerialKey<5> const& field, HBSerialKey<5> const& second,
                                     std::function<bool(DBData&, DBData&)> const& visit) {
  DBSQLColumn const* const column = FindColumn(field);
  DBSQLColumn const* const beside = second == KNull ? nullptr : FindColumn(second);
  if (!column || (!beside && !(second == KNull))) return kErrorNoField;
  DBSQLDialect const& dialect = mSource.GetDialect();
  unistring columns = dialect.GetExactColumn(*column);
  if (beside) columns += u"," + dialect.GetExactColumn(*beside);
  ODBCQuery query(mSource.GetConnection());
  if (DBError const error = query.ExecuteDirect(u"SELECT DISTINCT " + columns + u" FROM " + mName +
                                                u" WHERE " + dialect.QuoteName(column->name) +
                                                u" IS NOT NULL ORDER BY 1" + (beside ? u",2" : u""));
      error != 0)
    return error;
  DBTempDataPtr value;
  DBTempDataPtr other;
  while (query.NextRow()) {
    ReadValue(query, 0, *column, *value);
    if (beside) ReadValue(query, 1, *beside, *other);
    if (!visit(*value, *other)) return 0;
  }
  return query.GetFetchError();
}

}  // namespace Velmar
