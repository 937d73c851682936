#include <algorithm>
#include <cstring>

#include "DBFileUser.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/Digest.h"
#include "support/Task.h"
#include "vaultine/btree/HBRowWriter.h"
#include "vaultine/extsources/DBExternalTable.h"
#include "vaultine/extsources/DBOdbcSource.h"
#include "vaultine/values/DBRowValues.h"

// Which row of the source has which number, and the records of those that were asked for.

namespace Velmar {

using QNODBC::ODBCQuery;

namespace {

// --- Keys as they are kept: behind each value a mark and what it was, so that no text can pass for two -----------------

enum : char16_t { kMark = 1, kText = 2, kNull = 3 };  // a mark stands twice where it belongs to a text

DBRowKeyValues UnpackKey(unistring const& packed) {
  DBRowKeyValues values;
  unistring text;
  for (std::size_t i = 0; i < packed.size(); ++i) {
    if (packed[i] == kMark && packed[++i] != kMark) {
      values.emplace_back(packed[i] == kNull ? std::nullopt : std::optional(std::exchange(text, {})));
    } else {
      text += packed[i];
    }
  }
  return values;
}

// --- Unique ids: * for NULL, $ for an empty text, ! before any other, in which these three stand twice ---------------------

bool IsMark(char16_t c) { return c == u'!' || c == u'$' || c == u'*'; }

unistring MakeId(DBRowKeyValues const& values) {
  unistring id;
  for (auto const& value : values) {
    id += !value ? u'*' : value->empty() ? u'$' : u'!';
    if (!value) continue;
    for (char16_t const c : *value) id.append(IsMark(c) ? 2 : 1, c);
  }
  return id;
}

// Two marks may also be the end of a text and a value behind it. So there can be several ways to read as many values as there are
// columns. Those with longer texts come first, until `isRight` answers true.
template <typename Test>
bool ReadId(std::u16string_view id, std::size_t columns, DBRowKeyValues& values, int& attempts,
            Test const& isRight) {
  if (values.size() == columns) return id.empty() && isRight(values);
  if (id.empty() || !IsMark(id[0]) || attempts-- <= 0) return false;
  std::size_t const place = values.size();
  auto const readRest = [&](std::size_t begin, std::optional<unistring> const& value) {
    values.resize(place);
    values.push_back(value);
    return ReadId(id.substr(begin), columns, values, attempts, isRight);
  };
  if (id[0] != u'!') return readRest(1, id[0] == u'$' ? std::optional(unistring()) : std::nullopt);
  std::vector<std::pair<std::size_t, std::size_t>> ends;  // in the id, and in the text
  unistring text;
  for (std::size_t i = 1;; ++i) {
    bool const isMark = i == id.size() || IsMark(id[i]);
    if (isMark && !text.empty()) ends.emplace_back(i, text.size());
    if (isMark && (i + 1 >= id.size() || id[i + 1] != id[i])) break;
    i += isMark;
    text += id[i];
  }
  return std::any_of(ends.rbegin(), ends.rend(), [&](auto const& end) {
    return readRest(end.first, unistring(text.substr(0, end.second)));
  });
}

// Short plain ones stand for themselves: rows that lie together then do so here, too.
HBKey<50> GetIndexKey(unistring const& packed) {
  constexpr std::size_t kLongest = 48;
  unsigned char bytes[kLongest];
  std::size_t length = 0;
  while (length < packed.size() && length < kLongest && packed[length] < 0x80) {
    bytes[length] = static_cast<unsigned char>(packed[length]);
    ++length;
  }
  if (length == packed.size()) return HBKey<50>(bytes, static_cast<std::int32_t>(length));
  CRCContext context;
  context.Update(packed);
  bytes[0] = 0xFF;
  std::memcpy(bytes + 1, context.Get().GetBytes(), CRC::kSize);
  return HBKey<50>(bytes, 1 + CRC::kSize);
}

}  // namespace

// --- Numbers and keys --------------------------------------------------------------------------------------

unistring DBExternalTable::PackKey(DBRowKeyValues const& values) {
  unistring packed;
  for (auto const& value : values) {
    if (value) {
      for (char16_t const c : *value) packed.append(c == kMark ? 2 : 1, c);
    }
    packed += kMark;
    packed += value ? kText : kNull;
  }
  return packed;
}

void DBExternalTable::ResetRows() {
  mStore.DeleteBelow();
  mKeys.PutAnchor(mStore, KItems);
  mRows.PutAnchor(mStore, KIndex);
  mUnbound.Clear();
  mLastKey.clear();
  mIsReset = true;
  isFetching = true;
}

bool DBExternalTable::GetKeyOf(HBSerialKey<9> const& row, DBRowKeyValues& values) {
  unistring packed;
  if (mKeys.Get(row, packed) == HBPosition::kNoNode) return false;
  values = UnpackKey(packed);
  return values.size() == mKey.size();
}

std::uint64_t DBExternalTable::FindRow(unistring const& packed) {
  std::uint64_t row = 0;
  return mRows.GetSwapped(GetIndexKey(packed), row) ? row : 0;
}

void DBExternalTable::Bind(HBSerialKey<9> const& row, unistring const& packed) {
  mKeys.Put(row, packed);
  mRows.PutSwapped(GetIndexKey(packed), row.GetValue());
}

void DBExternalTable::Forget(HBSerialKey<9> const& row) {
  unistring packed;
  if (mKeys.Get(row, packed) == HBPosition::kNoNode) return;
  mKeys.Delete(row);
  if (FindRow(packed) == row.GetValue()) mRows.Delete(GetIndexKey(packed));
}

// Statements name the columns of the key first.
DBRowKeyValues DBExternalTable::ReadKey(ODBCQuery& query) const {
  DBRowKeyValues values(mKey.size());
  for (std::size_t i = 0; i < values.size(); ++i) {
    bool isNull = false;
    unistring const text = query.GetColumnUnistringData(static_cast<int>(i), &isNull);
    if (!isNull) values[i] = text;
  }
  return values;
}

// --- The list of all rows ----------------------------------------------------------------------------------

// How many of them the source counts, too: it lacks the new ones of transactions, and still has those that they delete. Others may have
// deleted what transactions hold, which nobody reads anew before their end: so it is asked for.
DBError DBExternalTable::CountKnown(DBRidList& all, std::int64_t& known) {
  constexpr std::size_t kAtOnce = 1000;
  DBTableProxy& proxy = mSource.GetFileUser().GetTableProxy(mTable);
  DBTempRidList made(mSource.GetFileUser());
  DBTempRidList held(mSource.GetFileUser());
  proxy.GetPendingRows(made, held);
  all.OrRids(made);
  known = all.GetCount() - made.GetCount();
  HBSerialKey<9> row;
  for (DBRidListIter deleted(held); deleted.NextRid(row);)
    known += mKeys.NodeExists(row) || mUnbound.IsSet(row);
  proxy.GetHeldRows(held);
  DBRidListIter each(held);
  for (bool hasMore = true; hasMore;) {
    std::vector<std::uint64_t> rows;
    while (rows.size() < kAtOnce && (hasMore = each.NextRid(row)))
      if (mKeys.NodeExists(row)) rows.push_back(row.GetValue());
    if (DBError const error = FindVanished(rows); error != 0) return error;
    known -= static_cast<std::int64_t>(rows.size());
  }
  return 0;
}

// Rows that others have added since the count take numbers that were meant for rows nobody has read yet. So who gives the last
// one away counts again.
DBError DBExternalTable::CountTheRest() {
  std::int64_t count = 0;
  if (DBError const error = CountRows(count); error != 0) return error;
  DBFileUser& fileUser = mSource.GetFileUser();
  DBTableProxy& proxy = fileUser.GetTableProxy(mTable);
  std::int64_t known = 0;
  DBError const error = CountKnown(proxy.GetMasterRecList(), known);
  if (error != 0 || known >= count) return error;
  HBSerialKey<9> const first(proxy.TakeRowNumbers(static_cast<std::uint64_t>(count - known)));
  mUnbound.AddRange(first, count - known);
  DBTempRidList rest(fileUser);
  rest.AddRange(first, count - known);
  proxy.ExtendRecordSets(rest);
  return 0;
}

DBError DBExternalTable::SyncMasterList(DBRidList& all) {
  std::int64_t count = 0;
  if (DBError const error = CountRows(count); error != 0) return error;  // the list says more than that
  DBFileUser& fileUser = mSource.GetFileUser();
  DBTableProxy& proxy = fileUser.GetTableProxy(mTable);
  if (std::exchange(mIsReset, false)) {
    all.Clear();
    // Somebody may have saved or found a few before the list was asked for.
    HBKey<15> known;
    for (mKeys.GetBegin(); mKeys.GetNext(known) != HBPosition::kNoNode;) all.Add(HBSerialKey<9>(known));
  }
  mTextForms.clear();
  mIsOnlyCounted = mMayLackKnown = true;
  std::int64_t known = 0;
  if (DBError const error = CountKnown(all, known); error != 0) return error;

  // Which rows have gone is only to be found out of those that somebody has seen.
  DBTempRidList unseen(fileUser);
  HBSerialKey<9> row;
  DBRidListIter last(mUnbound);
  for (last.GetEnd(); known > count && last.PrevRid(row);) {
    if (proxy.IsHeld(row.GetValue())) continue;
    unseen.Add(row);
    --known;
  }
  last.Disassociate();
  mUnbound.PruneRids(unseen);
  all.PruneRids(unseen);
  if (DBError const error = TrimMasterList(all, known, count); error != 0) return error;
  if (known < count) {
    HBSerialKey<9> const first(proxy.TakeRowNumbers(static_cast<std::uint64_t>(count - known)));
    all.AddRange(first, count - known);
    mUnbound.AddRange(first, count - known);
  }
  DBRidListIter newest(all);
  newest.GetEnd();
  mLastCounted = newest.PrevRid(row) ? row.GetValue() : 0;
  return 0;
}

// Asks for rows that have been read, the newest first, until no more are known than there are.
DBError DBExternalTable::TrimMasterList(DBRidList& all, std::int64_t& known, std::int64_t count) {
  constexpr std::size_t kAtOnce = 250;
  if (known <= count) return 0;
  DBTableProxy& proxy = mSource.GetFileUser().GetTableProxy(mTable);
  Task task(kFinding, Task::kCancellable, 0, 0);
  task.Begin();
  DBRidListIter newest(all);
  newest.GetEnd();
  while (known > count) {
    std::vector<std::uint64_t> rows;
    for (HBSerialKey<9> row; rows.size() < kAtOnce && newest.PrevRid(row);) {
      if (!proxy.FindWorkingValues(row)) rows.push_back(row.GetValue());  // of others the commit tells
    }
    if (rows.empty()) break;
    if (DBError const error = FindVanished(rows); error != 0) return error;
    for (std::uint64_t const gone : rows) {
      Forget(HBSerialKey<9>(gone));
      known -= all.Remove(HBSerialKey<9>(gone));
    }
    if (!task.Continue()) return task.GetError();
  }
  return 0;
}

DBError DBExternalTable::DropVanished() {
  constexpr std::size_t kAtOnce = 1000;
  if (!mIsOnlyCounted || !mMayLackKnown) return 0;
  DBFileUser& fileUser = mSource.GetFileUser();
  DBTableProxy& proxy = fileUser.GetTableProxy(mTable);
  DBTempRidList gone(fileUser);
  Task task(kFinding, Task::kCancellable, 0, 0);
  task.Begin();
  HBPosition keys(mKeys);
  HBKey<15> row;
  keys.GetBegin();
  for (bool hasMore = true; hasMore;) {
    std::vector<std::uint64_t> rows;
    while (rows.size() < kAtOnce && (hasMore = keys.GetNext(row) != HBPosition::kNoNode)) {
      HBSerialKey<9> const known(row);
      if (!proxy.FindWorkingValues(known)) rows.push_back(known.GetValue());
    }
    if (DBError const error = FindVanished(rows); error != 0) return error;
    gone.Add(rows);
    if (!task.Continue()) return task.GetError();
  }
  DBError error = gone.IsClear() ? DBError() : LoadRows(gone, true);
  // While they still counted, as many of those that nobody has read yet had no number.
  if (error == 0 && !gone.IsClear()) error = CountTheRest();
  mMayLackKnown = error != 0;
  return error;
}

// Leaves those that the source has no more. A row without a key may have come back with a transaction that was given up.
DBError DBExternalTable::FindVanished(std::vector<std::uint64_t>& rows) {
  std::vector<DBRowKeyValues> keys;
  for (std::uint64_t const row : rows) {
    DBRowKeyValues values;
    if (GetKeyOf(HBSerialKey<9>(row), values)) keys.push_back(std::move(values));
  }
  for (std::size_t next = 0; next < keys.size();) {
    DBSQLDialect const& dialect = mSource.GetDialect();
    unistring statement = u"SELECT " + dialect.GetReadable(mKey) + u" FROM " + mName + u" WHERE ";
    std::size_t const taken = dialect.AppendRowsCondition(mKey, keys, next, statement);
    if (taken == 0) return kErrorKeyTooLong;
    ODBCQuery query(mSource.GetConnection());
    if (DBError const error = query.ExecuteDirect(statement); error != 0) return error;
    while (query.NextRow()) std::erase(rows, FindRow(PackKey(ReadKey(query))));
    if (query.GetFetchError() != 0) return query.GetFetchError();
    next += taken;
  }
  return 0;
}

// --- Numbers get keys --------------------------------------------------------------------------------------

// A row that nobody has read yet gets one of the counted numbers, or a new one when others have added more since the count. The number is
// taken at once: who watches over the search may read records of this table meanwhile, which get numbers, too.
HBSerialKey<9> DBExternalTable::Numbering::Next(unistring const& packed) {
  HBSerialKey<9> row;
  bool const isCounted = DBRidListIter(mTable.mUnbound).GetFirstRid(row);
  if (isCounted) {
    mTable.mUnbound.Remove(row);
  } else {
    row = mTable.TakeRows(1);
  }
  (isCounted ? mUsed : mMade).push_back(row.GetValue());
  mTable.Bind(row, packed);
  return row;
}

DBError DBExternalTable::Numbering::Finish(DBAbstractRidList* wanted) {
  DBFileUser& fileUser = mTable.mSource.GetFileUser();
  if (!mMade.empty()) {
    DBTempRidList made(fileUser);
    made.Add(mMade);
    fileUser.GetTableProxy(mTable.mTable).ExtendRecordSets(made);
  }
  if (mUsed.empty()) return 0;
  if (wanted) {
    DBTempRidList used(fileUser);
    used.Add(mUsed);
    wanted->PruneRids(used);
  }
  return mTable.NumberTheRest();
}

// Reads keys behind the last one until all that is wanted has met its key, once around the table. What then is left has none: the table
// has become shorter, or others have put other rows in place of these.
DBError DBExternalTable::BindRows(DBAbstractRidList& wanted, Task& task) {
  bool mayBeginAnew = !mLastKey.empty();
  std::size_t depth = mLastKey.size();  // 0: from the beginning
  while (!wanted.IsClear()) {
    std::int64_t count = 0;
    if (DBError const error = ReadKeyPage(depth, wanted, count); error != 0) return error;
    if (!task.ContinueIncrement(count)) return task.GetError();
    if (count > 0) {
      depth = mKey.size();
    } else if (depth > 1) {
      --depth;
    } else if (std::exchange(mayBeginAnew, false)) {
      depth = 0;
    } else {
      break;
    }
  }
  return 0;
}

// Whether the next page has the first of these rows that have no key: then their records may come with it.
bool DBExternalTable::IsNextToBind(DBAbstractRidList& wanted) {
  HBSerialKey<9> first;
  HBSerialKey<9> next;
  if (!DBRidListIter(mUnbound).GetFirstRid(next)) return false;
  DBRidListIter rest(wanted);
  rest.GotoRid(HBSerialKey<9>(next.GetValue() - 1));
  return rest.NextRid(first) && first.GetValue() < next.GetValue() + kPage;
}

// The next keys behind the last one (a, b, c) are those with a and b and a third above c, then those with a and a second above b,
// then those with a first above a: each way is one that an index knows. Sorted texts compare as the source sorts them.
DBError DBExternalTable::ReadKeyPage(std::size_t depth, DBAbstractRidList& wanted, std::int64_t& count) {
  DBSQLDialect const& dialect = mSource.GetDialect();
  bool const isWhole = mIsShort && IsNextToBind(wanted);
  unistring statement(mKeyKind == kDesignatedKey ? u"SELECT DISTINCT " : u"SELECT ");
  statement += dialect.GetReadable(isWhole ? mColumns : mKey) + u" FROM " + mName;
  if (depth > 0) {
    std::vector<DBSQLColumn> const same(mKey.begin(), mKey.begin() + static_cast<std::ptrdiff_t>(depth) - 1);
    DBSQLColumn const& next = mKey[depth - 1];
    statement += u" WHERE ";
    if (!same.empty()) statement += dialect.GetRowCondition(same, mLastKey) + u" AND ";
    statement += dialect.GetFollowingCondition(next, mLastKey[depth - 1], mName);
  }
  statement += u" ORDER BY ";
  for (DBSQLColumn const& column : mKey) {
    if (&column != &mKey[0]) statement += u",";
    // What differs must be what is sorted.
    statement += (mKeyKind == kDesignatedKey ? dialect.GetReadable(column) : dialect.QuoteName(column.name)) +
                 (dialect.IsOracle() ? u" NULLS FIRST" : u"");
  }
  ODBCQuery query(mSource.GetConnection());
  if (DBError const error = query.ExecuteDirect(statement, kPage); error != 0) return error;
  HBPosition records = GetRecords();
  Numbering numbering(*this);
  DBError error;
  while (error == 0 && query.NextRow()) {
    ++count;
    mLastKey = ReadKey(query);
    unistring const packed = PackKey(mLastKey);
    if (std::uint64_t const known = FindRow(packed); known != 0) {
      wanted.Remove(HBSerialKey<9>(known));
      continue;
    }
    HBSerialKey<9> const row = numbering.Next(packed);
    if (isWhole) error = StoreRecord(records, row, query);
  }
  if (error == 0) error = query.GetFetchError();
  DBError const numbered = numbering.Finish(&wanted);
  return error != 0 ? error : numbered;
}

// --- Records -----------------------------------------------------------------------------------------------

DBError DBExternalTable::LoadRows(DBAbstractRidList& rows, bool force) {
  DBFileUser& fileUser = mSource.GetFileUser();
  DBTableProxy& proxy = fileUser.GetTableProxy(mTable);
  HBPosition records = GetRecords();
  DBTempRidList wanted(fileUser);
  HBSerialKey<9> row;
  // New ones are not there yet, and of the others the commit wants to know what they were.
  bool const isChanging = proxy.HasHeldRows();
  for (DBRidListIter all(rows); all.NextRid(row);) {
    if ((force || !records.NodeExists(row)) && !(isChanging && proxy.FindWorkingValues(row))) wanted.Add(row);
  }
  if (wanted.IsClear()) return 0;
  if (!isFetching && !force) return kErrorCancelled;

  Task task(kFinding, Task::kCancellable, 0, wanted.GetCount());
  task.Begin();
  DBTempRidList missing(fileUser);
  missing.AndRids(wanted, mUnbound);
  DBError error = missing.IsClear() ? DBError() : BindRows(missing, task);
  wanted.PruneRids(missing);
  for (DBRidListIter all(wanted); error == 0;) {
    std::vector<std::uint64_t> numbers;
    std::vector<DBRowKeyValues> keys;
    while (numbers.size() < kPage && all.NextRid(row)) {
      if (!force && records.NodeExists(row)) continue;  // it has come with its key
      DBRowKeyValues values;
      if (!GetKeyOf(row, values)) {
        missing.Add(row);
        continue;
      }
      numbers.push_back(row.GetValue());
      keys.push_back(std::move(values));
    }
    if (numbers.empty()) break;
    for (std::size_t next = 0, taken; next < numbers.size() && error == 0; next += taken)
      error = LoadBatch(numbers, keys, next, taken, missing);
    if (error == 0 && !task.ContinueIncrement(static_cast<std::int64_t>(numbers.size())))
      error = task.GetError();
  }
  if (error == kErrorCancelled) isFetching = false;
  // Only a query that has come to its end says that a row is not there.
  if (error != 0 || missing.IsClear()) return error;
  bool hasCounted = false;  // any that others may have put another one in place of
  for (DBRidListIter all(missing); all.NextRid(row);) {
    hasCounted = hasCounted || (row.GetValue() <= mLastCounted && mKeys.NodeExists(row));
    Forget(row);
    records.Delete(row);
  }
  mUnbound.PruneRids(missing);
  proxy.ForgetRows(missing);
  return hasCounted ? NumberTheRest() : DBError();
}

DBError DBExternalTable::LoadBatch(std::vector<std::uint64_t> const& rows,
                                   std::vector<DBRowKeyValues> const& keys, std::size_t begin,
                                   std::size_t& taken, DBTempRidList& missing) {
  DBSQLDialect const& dialect = mSource.GetDialect();
  unistring statement = u"SELECT " + dialect.GetReadable(mColumns) + u" FROM " + mName + u" WHERE ";
  taken = dialect.AppendRowsCondition(mKey, keys, begin, statement);
  if (taken == 0) return kErrorKeyTooLong;
  ODBCQuery query(mSource.GetConnection());
  if (DBError const error = query.ExecuteDirect(statement); error != 0) return error;
  std::vector<std::uint64_t> asked(rows.begin() + static_cast<std::ptrdiff_t>(begin),
                                   rows.begin() + static_cast<std::ptrdiff_t>(begin + taken));
  std::vector<bool> came(taken);
  HBPosition records = GetRecords();
  std::size_t next = begin;  // they mostly come in the order of their numbers
  while (query.NextRow()) {
    DBRowKeyValues const key = ReadKey(query);
    bool const isNext = next < begin + taken && keys[next] == key;
    std::uint64_t const row = isNext ? rows[next] : FindRow(PackKey(key));
    auto const place = std::lower_bound(asked.begin(), asked.end(), row);
    if (place == asked.end() || *place != row) continue;  // equal for the source, but another one here
    auto const at = static_cast<std::size_t>(place - asked.begin());
    next = begin + at + 1;
    if (came[at] && mKeyKind == kDesignatedKey) NoteRepeatedKey();
    came[at] = true;
    if (DBError const error = StoreRecord(records, HBSerialKey<9>(row), query); error != 0) return error;
  }
  if (query.GetFetchError() != 0) return query.GetFetchError();
  for (std::size_t i = 0; i < taken; ++i) {
    if (!came[i]) missing.Add(HBSerialKey<9>(asked[i]));
  }
  return 0;
}

HBPosition DBExternalTable::GetRecords() const {
  HBKey<15> path;
  path.Concat(mTable, KItems);
  HBPosition records;
  records.SetAnchor(mSource.GetFileUser().GetTempFile(), path);
  return records;
}

// One column of a time stamp may stand for its day or its time alone.
void DBExternalTable::ReadValue(ODBCQuery& query, int index, DBSQLColumn const& column, DBData& value) {
  DBDataType const sent = column.Has(DBSQLColumn::kDateWithTime) ? kDataTimeStamp : column.naturalType;
  query.GetColumnData(index, value);
  if (value.IsEmpty() || column.type == sent) return;
  if (sent != kDataTimeStamp || !IsDateTimeType(column.type)) {
    static_cast<void>(
        value.SetAsText(query.GetColumnUnistringData(index), Locale(Locale::kExact), column.type));
    return;
  }
  DateTime part = value.GetAsTimeStamp();
  if (column.type == kDataTime) {
    part.SetDate(0, 0, 0);
    value.SetAsTime(part);
  } else {
    part.SetTime(0, 0, 0, 0);
    part.SetTimeStyle(DateTime::kNoTime);
    value.SetAsDate(part);
  }
}

DBError DBExternalTable::StoreRecord(HBPosition& records, HBSerialKey<9> const& row, ODBCQuery& query) {
  DBFileUser& fileUser = mSource.GetFileUser();
  DBRowMemory memory;
  DBRowValues values(memory);
  std::vector<std::size_t> longValues;
  DBTempDataPtr value;
  char bytes[DBData::kMostInNode];
  for (std::size_t i = 0; i < mColumns.size(); ++i) {
    DBSQLColumn const& column = mColumns[i];
    if (column.field == KNull) continue;
    ReadValue(query, static_cast<int>(i), mColumns[i], *value);
    if (value->IsEmpty()) continue;
    if (std::optional<std::size_t> const size = value->SaveBytes(fileUser, column.type, bytes)) {
      if (*size != 0) values.Set(column.field, DBRowValues::kBytes, {bytes, *size});
    } else {
      longValues.push_back(i);
    }
  }
  if (!HBRowWriter(records).Put(row, values.GetNodes())) {
    records.PutNode(row);
    HBPosition record;
    record.SetAnchor(records, row);
    record.PutTrees(values.GetNodes());
  }
  for (std::size_t const i : longValues) {
    HBPosition record;
    record.SetAnchor(records, row);
    ReadValue(query, static_cast<int>(i), mColumns[i], *value);
    DBError const error = value->Save(fileUser, record, mColumns[i].field, mColumns[i].type, mTable, nullptr);
    if (error != 0) return error;
  }
  return 0;
}

// --- Changes of transactions -------------------------------------------------------------------------------

HBSerialKey<9> DBExternalTable::TakeRows(std::uint32_t count) {
  return HBSerialKey<9>(mSource.GetFileUser().GetTableProxy(mTable).TakeRowNumbers(count));
}

void DBExternalTable::NoteSaved(HBSerialKey<9> const& row, DBRowKeyValues const& key) {
  unistring const packed = PackKey(key);
  std::uint64_t const known = FindRow(packed);
  GetRecords().Delete(row);
  Forget(row);
  if (known == 0 || known == row.GetValue()) {
    Bind(row, packed);
    return;
  }
  // Somebody had deleted a row with this key, and nobody here has noticed: it is there again.
  GetRecords().Delete(HBSerialKey<9>(known));
  DBTempRidList twice(mSource.GetFileUser());
  twice.Add(row);
  mSource.GetFileUser().GetTableProxy(mTable).ForgetRows(twice);
}

void DBExternalTable::NoteDeleted(HBSerialKey<9> const& row) {
  GetRecords().Delete(row);
  Forget(row);
  DBTempRidList gone(mSource.GetFileUser());
  gone.Add(row);
  mSource.GetFileUser().GetTableProxy(mTable).ForgetRows(gone);
}

void DBExternalTable::NoteUnseen() {
  HBSerialKey<9> const row = TakeRows(1);
  mUnbound.Add(row);
  DBTempRidList made(mSource.GetFileUser());
  made.Add(row);
  mSource.GetFileUser().GetTableProxy(mTable).ExtendRecordSets(made);
}

// --- Unique ids --------------------------------------------------------------------------------------------

DBError DBExternalTable::RowExists(HBSerialKey<9> const& row, bool& exists) {
  exists = false;
  DBRowKeyValues values;
  DBRowKeyValues written;
  DBError const error = GetKeyOf(row, values) ? FindKeyOf(values, written) : DBError(kErrorNoRecord);
  exists = error == 0 && !written.empty();
  return error;
}

// As the source writes it, which may take another one for the same. Empty: it has none.
DBError DBExternalTable::FindKeyOf(DBRowKeyValues const& values, DBRowKeyValues& written) {
  DBSQLDialect const& dialect = mSource.GetDialect();
  unistring const condition = dialect.GetRowCondition(mKey, values);
  if (condition.empty()) return 0;
  ODBCQuery query(mSource.GetConnection());
  if (DBError const error = query.ExecuteDirect(u"SELECT " + dialect.GetReadable(mKey) + u" FROM " + mName +
                                                u" WHERE " + condition);
      error != 0)
    return error;
  if (query.NextRow()) written = ReadKey(query);
  return query.GetFetchError();
}

DBError DBExternalTable::GetUniqueId(HBSerialKey<9> const& row, unistring& id) {
  DBTempRidList one(mSource.GetFileUser());
  one.Add(row);
  if (DBError const error = LoadRows(one, false); error != 0) return error;
  DBRowKeyValues values;
  if (!GetKeyOf(row, values)) return kErrorNoRecord;
  id = MakeId(values);
  return 0;
}

// The texts come from anywhere: each must be a value of its column.
DBError DBExternalTable::FindUniqueId(unistring const& id, HBSerialKey<9>& row) {
  DBError error;
  DBRowKeyValues written;
  auto const isRight = [&](DBRowKeyValues const& values) {
    if (FindRow(PackKey(values)) != 0) {
      written = values;
    } else {
      error = FindKeyOf(values, written);
    }
    return error != 0 || !written.empty();
  };
  int attempts = 100;
  DBRowKeyValues values;
  if (!ReadId(id, mKey.size(), values, attempts, isRight)) return kErrorNoRecord;
  if (error != 0) return error;
  unistring const packed = PackKey(written);
  row = HBSerialKey<9>(FindRow(packed));
  if (row.GetValue() != 0) return 0;
  Numbering numbering(*this);
  row = numbering.Next(packed);
  return numbering.Finish(nullptr);
}

}  // namespace Velmar
