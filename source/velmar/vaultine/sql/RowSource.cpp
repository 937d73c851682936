#include "vaultine/sql/RowSource.h"

#include <algorithm>
#include <random>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBIndexTree.h"
#include "DBMetaTree.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/Task.h"
#include "vaultine/find/DBFinderByIndex.h"
#include "vaultine/find/DBHostFinder.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/sql/RowQuery.h"

namespace VQL {

namespace {

constexpr std::size_t kMostHeldRows = 256;

bool HasControls(std::u16string_view text) noexcept {
  return std::any_of(text.begin(), text.end(), [](char16_t c) { return c < u' '; });
}

// Of a key with one part, as those of an index are.
std::string_view GetBytes(HBAbstractKey const& key) noexcept {
  return {reinterpret_cast<char const*>(key.GetKeyString()) + 2, key.Length() - 1};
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
  if (table.GetProxy().IsForeignTable()) {
    bool const canCompare =
        column.type != kDataText && criterion.convertsValues;  // the source has an order of its own for texts
    if (isRange) return canCompare ? rows / 3 : -1;
    return values * std::min(10.0, rows);
  }
  // Texts come in the order of their language there, and not in that of their characters.
  // And a text that begins with an empty line has only its other lines there, while it comes before all that begin with a character.
  if (isRange && column.type == kDataText &&
      (column.field->GetIndexLanguage() != Locale::kExact || !criterion.low))
    return -1;
  if (isRange && !criterion.convertsValues) return -1;
  DBError const missing = column.field->CanBuildIndexIfMissing(DBField::kIndexed);
  if (missing != 0 && missing != kErrorNoIndex) return -1;
  if (isRange) return rows / (criterion.low && criterion.high ? 10 : 3);
  std::int64_t total = 0;
  std::int64_t unique = 0;
  // A guest would need the whole index to know its counts.
  bool const isAtHost =
      Velmar::HostWork::MayAsk(table.GetProxy()) && Velmar::HostWork::ShouldAsk(table.GetProxy(), column.key);
  if (missing == 0 && !isAtHost) GetIndex(table, column).GetCounts(DBIndexTree::kByValue, total, unique);
  double const each = unique > 0 ? static_cast<double>(total) / static_cast<double>(unique) : 10;
  return values * std::min(each, rows);
}

double RowSource::CountAlike(TableInfo& table, TableInfo::Column const& column, double rows) {
  constexpr int kLookedAt = 50;
  if (!column.field || !DBRowReader::IsStored(*column.field)) return rows;
  DBRidListIter all(table.GetProxy().GetMasterRecList());
  HBSerialKey<9> row;
  if (!all.GetLastRid(row)) return 0;
  std::uint64_t const last = row.GetValue();
  std::minstd_rand choose;  // values may come again and again in the same distance
  std::unordered_map<Value, int, Hash> known;
  int pairs = 0;
  int values = 0;
  for (int i = 0; i < kLookedAt; ++i) {
    Value value;
    all.GotoRid(HBSerialKey<9>(choose() % last));
    if (!all.NextRid(row) || !table.SetRow(row.GetValue()) || table.Read(column, 1, value) != 0 ||
        value.IsNull())
      continue;
    pairs += known[value]++;
    ++values;
  }
  return values < 2 ? 0 : rows * 2 * pairs / (values * (values - 1));
}

std::size_t RowSource::GetRowCount() {
  return mTable.IsSystemTable() ? mTable.GetSystemTable().rows.size()
                                : static_cast<std::size_t>(mTable.GetProxy().GetRowCount());
}

// --- Walking -----------------------------------------------------------------------------------------------

void RowSource::BeginRun(std::uint64_t run) {
  if (mRun == run) return;
  mRun = run;
  mValuesInOrder.clear();
  mRowsByValue.clear();
  mHasValues = false;
  mHasFound = false;
  mExtraRows = 0;
  mIndexState = kUnknown;
  mLosses = 0;
  mHasAll = false;  // while its user has new records, he sees a list of his own
  if (mTable.IsSystemTable()) return;
  DBTableProxy& proxy = mTable.GetProxy();
  // Who has stopped a former statement has not stopped this one.
  if (DBDataSource* const source = proxy.GetForeignDataSource())
    source->EnableDataFetch(proxy.GetTableKey(), true);
}

void RowSource::BeginAll() {
  mWalk = kAll;
  mAt = 0;
  mNext = 0;
  mMayFind = true;
  bool const isFirst = !std::exchange(mHasAll, true);
  mTable.TakeNews(true);
  if (isFirst) mCount = GetRowCount();
  if (mTable.IsSystemTable()) return;
  if (isFirst) {
    mAll.Associate(mTable.GetAllRows());
    HBSerialKey<9> last;
    bool const hasRows = mAll.GetLastRid(last);
    // Rows of an external database get their numbers while they are read, also those that have been there all the time.
    mLast = mTable.GetProxy().IsForeignTable() ? DBFormerRows::kNoRow - 1 : hasRows ? last.GetValue() : 0;
  }
  mAll.GetBegin();
  mAhead = 0;
  mTable.ExpectAllRows();
}

void RowSource::SortRows() {
  std::sort(mRows.begin(), mRows.end());
  mRows.erase(std::unique(mRows.begin(), mRows.end()), mRows.end());
}

void RowSource::BeginList() {
  if (mRows.size() > 1 && !mHasFound) SortRows();
  mWalk = kList;
  mAt = 0;
  mNext = 0;
  mEnd = mRows.size();
  mTable.ExpectRows(mRows);
}

int RowSource::Begin(std::uint64_t run) {
  BeginRun(run);
  if (!mCriterion.column) {
    BeginAll();
    return 0;
  }
  if (mSearches) {
    Searches::Search const& search = mSearches->searches[mSearches->chosen];
    if (search.first != Searches::kNone) {
      mWalk = kSaved;
      mNext = 0;
      mAt = search.first;
      mEnd = search.first + search.count;
      return 0;
    }
  }
  if (mHasFound) {
    BeginList();
    return 0;
  }
  mRows.clear();
  mWalk = kList;
  int const error = GathersValues() || PrefersValues()                     ? SearchValues()
                    : mCriterion.column->kind == TableInfo::Column::kRowId ? SearchRowIds()
                                                                           : Search();
  if (error != 0 && error != kErrorNoRecord) {  // conditions before this one may save the statement from it
    BeginAll();
    return 0;
  }
  if (error == 0 && mWalk == kList) BeginList();
  mHasFound = error == 0 && mWalk == kList && AsksForTheSame();
  return error;
}

// Whether an external database would be asked the same question for each row outside.
bool RowSource::AsksForTheSame() const {
  if (GathersValues() || !mTable.GetProxy().IsForeignTable()) return false;
  std::vector<Expression*> asked = mCriterion.values;
  for (Expression* const end : {mCriterion.low, mCriterion.high}) {
    if (end) asked.push_back(end);
  }
  bool isSame = true;
  for (Expression* const value : asked) {
    value->ForEach([&isSame](Expression& part) {
      RowQuery const* const query = part.GetSubQuery();
      bool const isOfRow = dynamic_cast<FieldRef*>(&part) || dynamic_cast<Solved*>(&part);
      isSame = isSame && !isOfRow && !(query && query->IsCorrelated());
    });
  }
  return isSame;
}

bool RowSource::Next() {
  if (mWalk != kAll) return mAt++ < mEnd || (mNext != 0 && FindMore());
  if (mTable.IsSystemTable()) return ++mAt <= mTable.GetSystemTable().rows.size();
  if (mMayFind && mTable.SkipsRows()) {
    mNext = mAt + 1;
    return FindMore();
  }
  return GoToNext();
}

// Of all that were there when the statement began: others may have deleted some since.
bool RowSource::GoToNext() {
  if (mAhead == 0) {
    HBSerialKey<9> row;
    mAhead = mAll.NextRid(row) && row.GetValue() <= mLast ? row.GetValue() : DBFormerRows::kNoRow;
  }
  std::uint64_t const gone = HasFormerRows() ? mTable.GetFormerRows()->FindNext(mAt) : DBFormerRows::kNoRow;
  mAt = gone < mAhead ? gone : mAhead;
  if (mAt == mAhead) mAhead = 0;
  return mAt != DBFormerRows::kNoRow;
}

// Goes on through a long table of which a few rows are kept: only those that may be among them are read.
bool RowSource::FindMore() {
  mRows.clear();
  std::uint64_t const first = mNext;
  if (mNext > mLast) mNext = 0;
  constexpr std::size_t kMany = 12'000;  // then it is shorter to read them all
  if (mNext != 0 && (!mTable.FindRows(mNext, mRows) || mRows.size() > kMany)) {
    mRows.clear();
    mMayFind = false;
    mWalk = kAll;
    mNext = 0;
    mAt = first - 1;
    mAhead = 0;
    mAll.GotoRid(HBSerialKey<9>(first - 1));
    mTable.ExpectAllRows();
    return Next();
  }
  // The caller looks from row to row whether he is to go on, so there has to be one.
  if (mRows.empty() && mNext != 0) mRows.push_back(mNext - 1);
  while (!mRows.empty() && mRows.back() > mLast) mRows.pop_back();
  if (IsKeptByHost()) mTable.GetFormerRows()->Follow(true);
  if (HasFormerRows()) {
    mTable.GetFormerRows()->AddTo(mRows, first, mNext != 0 ? mNext - 1 : DBFormerRows::kNoRow);
    SortRows();
  }
  mWalk = kList;
  mEnd = mRows.size();
  mAt = 1;
  mTable.ExpectRows(mRows);
  return mEnd != 0;
}

bool RowSource::Enter() {
  if (mWalk != kSaved) return mTable.SetRow(mWalk == kAll ? mAt : mRows[mAt - 1]);
  std::uint32_t const place = mSearches->places[mAt - 1];
  if (place == Searches::kNotSaved) return mTable.SetRow(mSearches->found[mAt - 1]);
  return place != Searches::kNone && mSearches->saved.Enter(place);
}

// --- Searching ---------------------------------------------------------------------------------------------

int RowSource::SearchRowIds() {
  mTable.TakeNews(false);
  DBAbstractRidList& all = mTable.GetAllRows();
  for (Expression* const expression : mCriterion.values) {
    Value value;
    if (int const error = expression->Solve(value); error != 0) return error;
    value.ConvertTo(kDataNumber);
    if (value.IsNull() || !value.GetNumber().IsWholeNumber()) continue;
    std::int64_t const row = value.GetNumber().AsLongLong();
    auto const number = static_cast<std::uint64_t>(row);
    if (row > 0 &&
        (all.IsSet(HBSerialKey<9>(number)) || (HasFormerRows() && mTable.GetFormerRows()->Find(number))))
      mRows.push_back(number);
  }
  return 0;
}

// A database that has gone would be waited for once for each row.
void RowSource::GatherValues() {
  if (std::exchange(mHasValues, true)) return;
  Value value;
  for (BeginAll(); !mTable.HasLoss() && Next();) {
    if (Enter() && mTable.Read(*mCriterion.column, 1, value) == 0 && !value.IsNull())
      mRowsByValue[value].push_back(mTable.GetRow());
  }
  mWalk = kList;
}

// An index has what others have changed since as it is now: so all that was changed is looked at in each search. Of many searches
// that may take longer than to gather all values once, and so may many questions to an external database.
bool RowSource::PrefersValues() {
  constexpr std::size_t kQuestion = 500;  // to a host takes as long as so many rows
  if (mCriterion.column->field && mTable.GetProxy().IsForeignTable())
    return !AsksForTheSame() && std::exchange(mExtraRows, mExtraRows + kQuestion) > GetRowCount();
  if (!IsKeptByHost() && !HasFormerRows()) return false;
  if (mCriterion.values.size() != 1 || !mCriterion.column->field) return false;
  mExtraRows += mTable.GetFormerRows()->GetCount() + (IsKeptByHost() ? kQuestion : 0);
  return mExtraRows > GetRowCount();
}

bool RowSource::IsSameKind(Value const& value) const noexcept {
  DBDataType const type = mCriterion.column->type;
  return value.GetType() == type || (IsNumberType(value.GetType()) && IsNumberType(type));
}

int RowSource::SearchValues() {
  GatherValues();
  if (mCriterion.values.empty()) return SearchRangeOfValues();
  Value value;
  for (Expression* const expression : mCriterion.values) {
    if (int const error = expression->Solve(value); error != 0) return error;
    if (!IsSameKind(value) && !mCriterion.convertsValues) {
      BeginAll();
      return 0;
    }
    value.ConvertTo(mCriterion.column->type);
    if (auto const found = mRowsByValue.find(value); found != mRowsByValue.end())
      mRows.insert(mRows.end(), found->second.begin(), found->second.end());
  }
  return 0;
}

int RowSource::SearchRangeOfValues() {
  Value ends[2];
  bool hasEnds = false;
  if (int const error = SolveEnds(ends, hasEnds); error != 0 || !hasEnds) return error;
  if (mValuesInOrder.empty()) {
    for (auto const& each : mRowsByValue) mValuesInOrder.push_back(&each);
    std::sort(mValuesInOrder.begin(), mValuesInOrder.end(),
              [](auto const* a, auto const* b) { return Value::Compare(a->first, b->first) < 0; });
  }
  auto next = mValuesInOrder.begin();
  if (mCriterion.low) {
    next = std::lower_bound(next, mValuesInOrder.end(), ends[0], [](auto const* each, Value const& low) {
      return Value::Compare(each->first, low) < 0;
    });
  }
  for (; next != mValuesInOrder.end(); ++next) {
    auto const& [value, rows] = **next;
    if (mCriterion.high && Value::Compare(value, ends[1]) > 0) break;
    mRows.insert(mRows.end(), rows.begin(), rows.end());
  }
  return 0;
}

// Rows that the user is changing are not in the index as they are now.
bool RowSource::OpenIndex() {
  if (mIndexState != kUnknown) return mIndexState == kOpen;
  mIndexState = kUseless;
  mDropCount = DBIndexTree::GetDropCount();
  HBPosition index;
  if (!DBFinderByIndex::Open(index, *mCriterion.column->field, DBIndexTree::kByValue)) return false;
  mHeldRows.clear();
  if (mTable.GetProxy().HasHeldRows()) {
    DBTempRidList held(mTable.GetFileUser());
    mTable.GetProxy().GetHeldRows(held);
    if (held.GetCount() > static_cast<std::int64_t>(kMostHeldRows)) return false;
    DBRidListIter rows(held);
    for (HBSerialKey<9> row; rows.NextRid(row);) mHeldRows.push_back(row.GetValue());
  }
  mIndex.emplace(index);
  mIndexState = kOpen;
  return true;
}

// Whether an index went while it was read. It is opened anew then, unless that happens again and again: a guest's goes with each
// commit of others.
bool RowSource::HasLostIndex() {
  if (mDropCount == DBIndexTree::GetDropCount()) return false;
  mIndexState = ++mLosses > DBIndexTree::kMostReadings ? kUseless : kUnknown;
  return true;
}

int RowSource::SearchInSource() {
  DBTableProxy& proxy = mTable.GetProxy();
  DBFileUser& fileUser = proxy.GetFileUser();
  DBTempRidList found(fileUser);
  if (int const error = mCriterion.values.empty() ? SearchRangeInSource(found) : SearchValuesInSource(found);
      error != 0 || mWalk == kAll)
    return error;
  proxy.GetHeldRows(found);
  DBRidListIter rows(found);
  for (HBSerialKey<9> row; rows.NextRid(row);) mRows.push_back(row.GetValue());
  return 0;
}

// Of a range, as values of the column. Without them nothing compares, or all has to be looked at.
int RowSource::SolveEnds(Value (&ends)[2], bool& hasEnds) {
  for (auto const& [expression, end] : {std::pair{mCriterion.low, &ends[0]}, {mCriterion.high, &ends[1]}}) {
    if (!expression) continue;
    if (int const error = expression->Solve(*end); error != 0) return error;
    if (end->IsNull()) return 0;
    end->ConvertTo(mCriterion.column->type);
    if (end->IsNull()) {
      BeginAll();
      return 0;
    }
  }
  hasEnds = true;
  return 0;
}

int RowSource::SearchRangeInSource(DBTempRidList& found) {
  DBTableProxy& proxy = mTable.GetProxy();
  Value ends[2];
  bool hasEnds = false;
  if (int const error = SolveEnds(ends, hasEnds); error != 0 || !hasEnds) return error;
  DBTempDataPtr low;
  DBTempDataPtr high;
  if (mCriterion.low) ends[0].Get(*low);
  if (mCriterion.high) ends[1].Get(*high);
  if (proxy.GetForeignDataSource()->FindBetween(proxy.GetTableKey(), mCriterion.column->key,
                                                mCriterion.low ? &*low : nullptr,
                                                mCriterion.high ? &*high : nullptr, found) != 0)
    BeginAll();  // who reads hears of it
  return 0;
}

int RowSource::SearchValuesInSource(DBTempRidList& found) {
  DBTableProxy& proxy = mTable.GetProxy();
  DBFileUser& fileUser = proxy.GetFileUser();
  std::vector<Velmar::unistring> texts;
  Value value;
  DBTempDataPtr data;
  for (Expression* const expression : mCriterion.values) {
    if (int const error = expression->Solve(value); error != 0) return error;
    if (value.IsNull()) continue;
    if (!IsSameKind(value) && !mCriterion.convertsValues) {
      BeginAll();
      return 0;
    }
    value.ConvertTo(mCriterion.column->type);
    if (value.IsNull()) continue;
    value.Get(*data);
    data->Translate(&fileUser, mCriterion.column->type, fileUser.GetLocale());
    texts.push_back(data->GetAsText().AsUnistring());
  }
  if (proxy.GetForeignDataSource()->FindValues(proxy.GetTableKey(), mCriterion.column->key, texts, found) !=
      0)
    BeginAll();  // who reads hears of it
  return 0;
}

int RowSource::Search() {
  if (mTable.GetProxy().IsForeignTable()) return SearchInSource();
  std::optional<int> const found = SearchAtHost();
  int const error = found ? *found : SearchOnce();
  if (error != 0 || mWalk != kList) return error;
  if (!found && HasLostIndex()) return Search();
  // Those that others have changed since are not in the index as they were.
  if (DBFormerRows const* const former = mTable.GetFormerRows(); former && (found || former->IsAtHost()))
    former->Follow(true);
  if (HasFormerRows()) mTable.GetFormerRows()->AddTo(mRows);
  return 0;
}

// What a guest would need a whole index for. Nothing: it is to be found here.
std::optional<int> RowSource::SearchAtHost() {
  constexpr std::size_t kMostValues = 20;
  DBTableProxy& proxy = mTable.GetProxy();
  if (!Velmar::HostWork::MayAsk(proxy) || mCriterion.values.size() > kMostValues) return std::nullopt;
  bool const isRange = mCriterion.values.empty();
  Velmar::Task task(Velmar::kFinding, Velmar::Task::kCancellable, 0, 0);
  DBTempRidList rows(proxy.GetFileUser());
  auto const ask = [&](HBAbstractKey const& low, HBAbstractKey const& high) {
    Velmar::DBFinder finder(DBFieldSpec(proxy.GetTableKey(), mCriterion.column->key), low, high);
    finder.SetScope(Velmar::kFindValue);
    finder.SetOptions(Velmar::DBFinder::kIncludeBegin | Velmar::DBFinder::kIncludeEnd);
    std::vector<Velmar::DBFinder*> finders{&finder};
    Velmar::DBHostFinder host(proxy.GetFileUser(), proxy.GetTableKey());
    DBTempRidList found(proxy.GetFileUser());
    if (!host.Take(finders) || host.Find(found, proxy.GetMasterRecList(), task) != 0) return false;
    rows.OrRids(found);
    return true;
  };
  HBKey<255> low = DBMetaTree::KNullEntry;
  HBKey<255> high = DBMetaTree::KInvalidEntry;
  Value value;
  for (Expression* const expression : mCriterion.values) {
    if (int const error = expression->Solve(value); error != 0) return error;
    if (value.IsNull()) continue;
    if (!MakeKey(value, low, false) || !ask(low, low)) return std::nullopt;
  }
  for (auto const& [end, key] : {std::pair{mCriterion.low, &low}, std::pair{mCriterion.high, &high}}) {
    if (!isRange || !end) continue;
    if (int const error = end->Solve(value); error != 0) return error;
    if (value.IsNull()) return 0;  // nothing compares with it
    if (!MakeKey(value, *key, true)) return std::nullopt;
  }
  if (isRange && !ask(low, high)) return std::nullopt;
  proxy.GetHeldRows(rows);
  DBRidListIter next(rows);
  for (HBSerialKey<9> row; next.NextRid(row);) mRows.push_back(row.GetValue());
  return 0;
}

int RowSource::SearchOnce() {
  if (!OpenIndex()) {  // each search would go through all rows
    if (mCriterion.values.size() == 1 && std::exchange(mExtraRows, GetRowCount()) != 0) return SearchValues();
    BeginAll();
    return 0;
  }
  mRows = mHeldRows;
  bool const isRange = mCriterion.values.empty();
  HBKey<255> low = DBMetaTree::KNullEntry;
  HBKey<255> high = DBMetaTree::KInvalidEntry;
  Value value;
  auto const search = [&](Expression* expression, HBAbstractKey& key) {
    int const error = expression->Solve(value);
    if (error == 0 && !value.IsNull() && !MakeKey(value, key, isRange)) BeginAll();
    return error;
  };
  for (Expression* const expression : mCriterion.values) {
    if (int const error = search(expression, low); error != 0 || mWalk == kAll) return error;
    if (!value.IsNull() && mIndex->Find(low)) mIndex->AppendRowsTo(mRows);
  }
  if (!isRange) return 0;
  for (auto const& [end, key] : {std::pair{mCriterion.low, &low}, std::pair{mCriterion.high, &high}}) {
    if (!end) continue;
    if (int const error = search(end, *key); error != 0 || mWalk == kAll) return error;
    if (value.IsNull()) return 0;  // nothing compares with it
  }
  mIndex->SetRange({low}, {high});
  while (mIndex->Next()) mIndex->AppendRowsTo(mRows);
  return 0;
}

// The key under which an index has a value. False when it may have it elsewhere.
bool RowSource::MakeKey(Value value, HBAbstractKey& key, bool isRange) {
  TableInfo::Column const& column = *mCriterion.column;
  if (!IsSameKind(value) && !mCriterion.convertsValues) return false;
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

// --- Many searches -----------------------------------------------------------------------------------------

bool RowSource::SearchesBy(TableInfo const& outside) const noexcept {
  if (mCriterion.values.size() != 1 || !mCriterion.column->field) return false;
  auto const* const value = dynamic_cast<FieldRef const*>(mCriterion.values[0]);
  return value && &value->GetTable() == &outside && !value->HasDynamicRepetition();
}

bool RowSource::BeginSearches(std::uint64_t run) {
  BeginRun(run);
  mSearches.reset();
  if (GathersValues()) {
    GatherValues();
  } else if (!OpenIndex() || !mHeldRows.empty() || HasFormerRows() || IsKeptByHost()) {
    return false;
  }
  mSearches = std::make_unique<Searches>(mTable);
  return true;
}

int RowSource::AddSearch() {
  Value value;
  if (int const error = mCriterion.values[0]->Solve(value); error != 0) return error;
  Searches& all = *mSearches;
  Searches::Search& search = all.searches.emplace_back();
  if (value.IsNull()) return 0;
  if (GathersValues()) {
    auto const found = mRowsByValue.find(value);
    if (!IsSameKind(value)) {
      search.first = Searches::kNone;
    } else if (found != mRowsByValue.end()) {
      std::vector<std::uint64_t> const& rows = found->second;
      bool const isFull = all.found.size() > Searches::kMostFound;
      auto const next = isFull ? Searches::kNone : static_cast<std::uint32_t>(all.found.size());
      auto const [known, isNew] = all.known.try_emplace(&rows, next);
      if (isNew && !isFull) all.found.insert(all.found.end(), rows.begin(), rows.end());
      search.first = known->second;
      search.count = static_cast<std::uint32_t>(rows.size());
    }
    return 0;
  }
  HBKey<255> key;
  if (MakeKey(std::move(value), key, false)) {
    search.key = GetBytes(key);
  } else {
    search.first = Searches::kNone;
  }
  return 0;
}

void RowSource::RunSearches() {
  if (!GathersValues()) {
    SearchIndex(*mSearches);
    if (HasLostIndex() || HasFormerRows()) {
      for (Searches::Search& search : mSearches->searches) search.first = Searches::kNone;
      mSearches->found.clear();
    }
  }
  SaveRows(*mSearches);
}

void RowSource::SearchIndex(Searches& all) {
  struct Place {
    std::uint64_t start;  // of the key, which mostly decides
    std::uint32_t search;
  };
  std::vector<Place> order;
  for (std::uint32_t i = 0; i < all.searches.size(); ++i) {
    std::string const& key = all.searches[i].key;
    if (key.empty()) continue;
    std::uint64_t start = 0;
    for (std::size_t byte = 0; byte < sizeof start; ++byte)
      start = start << 8 | (byte < key.size() ? static_cast<unsigned char>(key[byte]) : 0u);
    order.push_back({start, i});
  }
  std::sort(order.begin(), order.end(), [&](Place const& a, Place const& b) {
    return a.start != b.start ? a.start < b.start : all.searches[a.search].key < all.searches[b.search].key;
  });
  constexpr std::size_t kAtOnce = 4096;
  std::vector<std::string> keys;
  for (std::size_t begin = 0, end = 0; begin < order.size(); begin = end) {
    keys.clear();
    for (; end < order.size() && keys.size() < kAtOnce; ++end) {
      std::string const& key = all.searches[order[end].search].key;
      if (keys.empty() || keys.back() != key) keys.push_back(key);
    }
    bool const isFull = all.found.size() > Searches::kMostFound;
    if (!isFull) mIndex->FindEach(keys);
    bool hasEntry = !isFull && mIndex->Next();
    Searches::Search const* former = nullptr;
    for (std::size_t i = begin; i < end; ++i) {
      Searches::Search& search = all.searches[order[i].search];
      if (isFull) {
        search.first = Searches::kNone;
      } else if (former && former->key == search.key) {
        search.first = former->first;
        search.count = former->count;
      } else {
        search.first = static_cast<std::uint32_t>(all.found.size());
        if (hasEntry && GetBytes(mIndex->GetKey()) == search.key) {
          mIndex->AppendRowsTo(all.found);
          hasEntry = mIndex->Next();
        }
        search.count = static_cast<std::uint32_t>(all.found.size()) - search.first;
      }
      former = &search;
    }
  }
}

void RowSource::SaveRows(Searches& all) {
  struct Found {
    std::uint64_t row;
    std::uint32_t number;
  };
  std::vector<Found> order;
  order.reserve(all.found.size());
  for (std::uint64_t const row : all.found) order.push_back({row, static_cast<std::uint32_t>(order.size())});
  std::sort(order.begin(), order.end(), [](Found const& a, Found const& b) { return a.row < b.row; });
  std::vector<std::uint64_t> rows;
  for (Found const& found : order) {
    if (rows.empty() || rows.back() != found.row) rows.push_back(found.row);
  }
  mTable.ExpectRows(rows);
  all.saved.Clear();
  all.places.resize(all.found.size());
  std::uint64_t former = 0;
  std::uint32_t place = Searches::kNone;
  for (Found const& found : order) {
    if (found.row != former) {
      place = all.saved.IsFull() ? Searches::kNotSaved : Searches::kNone;
      if (place == Searches::kNone && mTable.SetRow(found.row)) {
        place = static_cast<std::uint32_t>(all.saved.GetCount());
        all.saved.Add();
      }
      former = found.row;
    }
    all.places[found.number] = place;
  }
  mTable.ExpectRows({});
}

}  // namespace VQL
