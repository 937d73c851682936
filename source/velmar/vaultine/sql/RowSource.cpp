#include "vaultine/sql/RowSource.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBIndexTree.h"
#include "DBMetaTree.h"
#include "DBTableProxy.h"
#include "vaultine/index/DBIndexEntries.h"

namespace VQL {

namespace {

constexpr std::size_t kMostHeldRows = 256;

bool HasControls(std::u16string_view text) noexcept {
  return std::any_of(text.begin(), text.end(), [](char16_t c) { return c < u' '; });
}

DBIndexTree GetIndex(TableInfo const& table, TableInfo::Column const& column) {
  return DBIndexTree(table.GetProxy().GetFileUser().GetMainFile(), table.GetProxy().GetTableKey(),
                     column.key);
}

}  // namespace

double RowSource::Estimate(TableInfo const& table, Criterion const& criterion, double rows) {
  TableInfo::Column const& column = *criterion.column;
  auto const values = static_cast<double>(criterion.values.size());
  if (column.kind == TableInfo::Column::kRowId) return values > 0 ? values : -1;
  if (!column.field) return -1;
  bool const isRange = criterion.values.empty();
  // Texts come in the order of their language there, and not in that of their characters.
  if (isRange && column.type == kDataText && column.field->GetIndexLanguage() != Locale::kExact) return -1;
  if (isRange && !criterion.convertsValues) return -1;
  DBError const missing = column.field->CanBuildIndexIfMissing(DBField::kIndexed);
  if (missing != 0 && missing != 107) return -1;
  if (isRange) return rows / (criterion.low && criterion.high ? 10 : 3);
  std::int64_t total = 0;
  std::int64_t unique = 0;
  if (missing == 0) GetIndex(table, column).GetCounts(DBIndexTree::kByValue, total, unique);
  double const each = unique > 0 ? static_cast<double>(total) / static_cast<double>(unique) : 10;
  return values * std::min(each, rows);
}

std::size_t RowSource::GetRowCount() {
  return mTable.IsSystemTable() ? mTable.GetSystemTable().rows.size()
                                : static_cast<std::size_t>(mTable.GetProxy().GetRowCount());
}

// --- Walking -----------------------------------------------------------------------------------------------

void RowSource::BeginAll() {
  mTakesAll = true;
  if (mTable.IsSystemTable()) return;
  if (!std::exchange(mHasAll, true)) mAll.Associate(mTable.GetProxy().GetMasterRecList());
  mAll.GetBegin();
}

int RowSource::Begin(std::uint64_t run) {
  mAt = 0;
  mRows.clear();
  mTakesAll = false;
  if (mRun != run) {
    mRun = run;
    mRowsByValue.clear();
    mHasIndex = false;
    mHasAll = false;  // while its user has new records, he sees a list of his own
  }
  if (!mCriterion.column) {
    BeginAll();
    return 0;
  }
  int const error = mGathersValues                                         ? SearchValues()
                    : mCriterion.column->kind == TableInfo::Column::kRowId ? SearchRowIds()
                                                                           : Search();
  if (mTakesAll || mRows.size() < 2) return error;
  std::sort(mRows.begin(), mRows.end());
  mRows.erase(std::unique(mRows.begin(), mRows.end()), mRows.end());
  return error;
}

bool RowSource::Next(std::uint64_t& row) {
  if (mTakesAll && mTable.IsSystemTable()) {
    row = ++mAt;
    return mAt <= mTable.GetSystemTable().rows.size();
  }
  if (mTakesAll) {
    HBSerialKey<9> key;
    if (!mAll.NextRid(key)) return false;
    row = key.GetValue();
    return true;
  }
  if (mAt == mRows.size()) return false;
  row = mRows[mAt++];
  return true;
}

// --- Searching ---------------------------------------------------------------------------------------------

int RowSource::SearchRowIds() {
  DBRidList& all = mTable.GetProxy().GetMasterRecList();
  for (Expression* const expression : mCriterion.values) {
    Value value;
    if (int const error = expression->Solve(value); error != 0) return error;
    value.ConvertTo(kDataNumber);
    if (value.IsNull() || !value.GetNumber().IsWholeNumber()) continue;
    std::int64_t const row = value.GetNumber().AsLongLong();
    if (row > 0 && all.IsSet(HBSerialKey<9>(static_cast<std::uint64_t>(row))))
      mRows.push_back(static_cast<std::uint64_t>(row));
  }
  return 0;
}

int RowSource::SearchValues() {
  if (mRowsByValue.empty()) {
    BeginAll();
    Value value;
    for (std::uint64_t row = 0; Next(row);) {
      if (!mTable.SetRow(row)) continue;
      int const error = mTable.Read(*mCriterion.column, 1, value);
      if (error == 0 && !value.IsNull()) mRowsByValue[value].push_back(row);
    }
    mTakesAll = false;
    mAt = 0;
  }
  Value value;
  if (int const error = mCriterion.values[0]->Solve(value); error != 0) return error;
  DBDataType const type = mCriterion.column->type;
  bool const isSameKind = value.GetType() == type || (IsNumberType(value.GetType()) && IsNumberType(type));
  if (!isSameKind && !mCriterion.convertsValues) {
    BeginAll();
    return 0;
  }
  value.ConvertTo(type);
  if (auto const found = mRowsByValue.find(value); found != mRowsByValue.end()) mRows = found->second;
  return 0;
}

// Rows that the user is changing are not in the index as they are now.
bool RowSource::OpenIndex() {
  if (mHasIndex) return true;
  DBField& field = *mCriterion.column->field;
  if (field.BuildIndexIfMissing(DBField::kIndexed) != 0) return false;
  if (!GetIndex(mTable, *mCriterion.column).GetIndexPosition(mIndex, DBIndexTree::kByValue)) return false;
  mHeldRows.clear();
  DBTempRidList held(mTable.GetFileUser());
  if (mTable.GetProxy().GetHeldRows(held)) {
    if (held.GetCount() > static_cast<std::int64_t>(kMostHeldRows)) return false;
    DBRidListIter rows(held);
    for (HBSerialKey<9> row; rows.NextRid(row);) mHeldRows.push_back(row.GetValue());
  }
  return mHasIndex = true;
}

int RowSource::Search() {
  if (!OpenIndex()) {
    BeginAll();
    return 0;
  }
  mRows = mHeldRows;
  bool const isRange = mCriterion.values.empty();
  HBKey<255> low = DBMetaTree::KNullEntry;
  HBKey<255> high = DBMetaTree::KInvalidEntry;
  std::vector<Expression*> const ends = {mCriterion.low, mCriterion.high};
  for (Expression* const expression : isRange ? ends : mCriterion.values) {
    if (!expression) continue;
    Value value;
    if (int const error = expression->Solve(value); error != 0) return error;
    if (value.IsNull()) {
      if (isRange) return 0;  // nothing compares with it
      continue;
    }
    HBKey<255>& key = expression == mCriterion.high && isRange ? high : low;
    if (!MakeKey(std::move(value), key, isRange)) {
      mRows.clear();
      BeginAll();
      return 0;
    }
    if (!isRange) AddRows(key);
  }
  if (isRange) AddRange(low, high);
  return 0;
}

// The key under which an index has a value. False when it may have it elsewhere.
bool RowSource::MakeKey(Value value, HBAbstractKey& key, bool isRange) {
  TableInfo::Column const& column = *mCriterion.column;
  bool const isSameKind =
      value.GetType() == column.type || (IsNumberType(value.GetType()) && IsNumberType(column.type));
  if (!isSameKind && !mCriterion.convertsValues) return false;
  value.ConvertTo(column.type);
  if (value.IsNull()) {  // which no value of the field can be
    key = DBMetaTree::KTooLongEntry;
    return !isRange;
  }
  if (IsNumberType(column.type)) {
    key = DBFixPtKey(value.GetNumber(), false);
    return true;
  }
  if (column.type == kDataText) {
    std::u16string_view const text = value.GetText();
    if (isRange ? HasControls(text) : text[0] < u' ') return false;
    DBMetaTree::MakeIndexKey(key, TextBuffer(text), *column.field);
    return true;
  }
  DBData data;
  value.Get(data);
  DBMetaTree::MakeIndexKey(key, data, *column.field);
  return true;
}

void RowSource::AddRows(HBAbstractKey const& key) {
  DBIndexEntries entry(mIndex);
  if (entry.Find(key)) entry.AppendRowsTo(mRows);
}

void RowSource::AddRange(HBAbstractKey const& low, HBAbstractKey const& high) {
  DBIndexEntries entries(mIndex);
  entries.SetRange({low}, {high});
  while (entries.Next()) entries.AppendRowsTo(mRows);
}

}  // namespace VQL
