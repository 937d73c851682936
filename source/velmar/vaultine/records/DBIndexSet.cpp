#include "DBIndexSet.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBIndexCursor.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "vaultine/index/DBIndexEntries.h"
#include "vaultine/index/DBIndexKeys.h"
#include "vaultine/index/KeyBytes.h"
#include "vaultine/index/NeedsIndex.h"
#include "vaultine/records/MissedValues.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/values/DBRecordValues.h"

namespace Velmar {

namespace {

HBKey<30> IndexSetKey(DBTableProxy const& proxy) {
  HBKey<30> path;
  path.Concat(proxy.GetTableKey(), KList);
  return path;
}

// A host gives nothing of a table's indexes to who sees none of its records: they are empty for him, and not missing.
bool IsKeptBack(DBField const& field) {
  DBFileUser& owner = field.GetFileUser();
  HBSerialKey<5> const table(field.GetBaseTableKey());
  return owner.IsRemote() && field.HasAnyOfOptions(DBField::kIndexMask) &&
         DBAccess(owner, table).GetRowAccessLevel(DBAccess::kView) == DBAccess::kNoRows;
}

bool SetBeyond(DBRow& row, bool forward) {
  row.Set(forward ? KEnd : KBegin, 0);
  return false;
}

}  // namespace

// The rows of one entry, as long as nobody has changed the table or the rights of its user.
class DBIndexSet::Entry {
public:
  bool IsCurrent(HBAbstractKey const& key, char kind, std::uint64_t version) const {
    return mKind == kind && mVersion == version && mKey == key;
  }
  void Read(std::unique_ptr<DBAbstractRidList> rows, HBAbstractKey const& key, char kind,
            std::uint64_t version) {
    mRows = std::move(rows);
    mKey = key;
    mKind = kind;
    mVersion = version;
  }

  // Moves a row by so many places. When there are fewer, `count` becomes what is left to go.
  bool Move(DBRow& row, std::int64_t& count) {
    DBRow there(row.GetKey());
    if (mRows->GetRidRelative(count, there)) {
      row.SetKey(there.GetKey());
      return true;
    }
    bool const forward = count > 0;
    std::int64_t const before = GetPlace(row, forward);
    count += forward ? before - mRows->GetCount() : before - 1;
    return false;
  }
  // The same for one that comes from a neighbour.
  bool Enter(DBRow& row, std::int64_t& count) {
    std::int64_t const all = mRows->GetCount();
    DBRow there;
    if (std::abs(count) <= all && mRows->GetRidAbsolute(count > 0 ? count : all + 1 + count, there)) {
      row.SetKey(there.GetKey());
      return true;
    }
    count += count > 0 ? -all : all;
    return false;
  }

private:
  // A row that has left the entry was between two others.
  std::int64_t GetPlace(DBRow const& row, bool forward) {
    DBRow there(row.GetKey());
    if (mRows->GetRowOffset(there)) return there.GetOffset();
    if (!mRows->GetRidRelative(1, there) || !mRows->GetRowOffset(there))
      return mRows->GetCount() + (forward ? 0 : 1);
    return there.GetOffset() - (forward ? 1 : 0);
  }

  std::unique_ptr<DBAbstractRidList> mRows;
  HBKey<255> mKey = KNull;
  char mKind = 0;
  std::uint64_t mVersion = 0;
};

DBIndexSet::DBIndexSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy,
                       HBSerialKey<5> const& field)
    : DBRecordSet(fileUser, table, proxy, IndexSetKey(proxy), kUniqueKey),
      mField(field),
      mEntry(std::make_unique<Entry>()) {}

DBIndexSet::~DBIndexSet() {
  if (GetFileUser().GetTempFile()) HBPosition(GetFileUser().GetTempFile(), KNull).Delete(GetKeyPath());
}

std::shared_ptr<DBIndexSet> DBIndexSet::Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                               HBSerialKey<5> const& field, DBError* error) {
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  std::shared_ptr<DBIndexSet> set;
  std::vector<std::shared_ptr<DBRowSet>> sets;
  proxy.GetRowSetPtrList(sets);
  for (auto const& known : sets) {
    auto const index = std::dynamic_pointer_cast<DBIndexSet>(known);
    if (index && index->mField == field && index->GetTableKey() == table &&
        &index->GetFileUser() == &fileUser)
      set = index;
  }
  if (!set) {
    set.reset(new DBIndexSet(fileUser, table, proxy, field));
    proxy.AddRowSet(set);
  }
  NeedsIndex const waits;
  DBIndexContext& indexes = DBIndexContext::Get();
  if (set->GetStatus() == 0 && indexes.IsOutdated(set->GetField()))
    static_cast<void>(indexes.Build(set->GetField(), DBField::kIndexed));  // else it is walked as it is
  if (error) *error = set->GetStatus();
  if (error && *error == 0 && !set->HasAnyIndex() && !IsKeptBack(set->GetField())) *error = kErrorNoIndex;
  return set;
}

DBField DBIndexSet::GetField() const { return DBField(GetTableProxy().GetFieldCatalog(), mField); }

DBIndexTree DBIndexSet::GetIndexTree() const {
  DBTableProxy& proxy = GetTableProxy();
  DBFileUser& owner = proxy.GetFileUser();
  HBFile* const file = IsTempTableKey(proxy.GetTableKey()) ? owner.GetTempFile() : owner.GetMainFile();
  return DBIndexTree(file, proxy.GetTableKey(), mField);
}

// --- Building ----------------------------------------------------------------------------------------------

// A kind that the field's definition does not ask for is from now on part of that: so it follows when the field changes.
DBError DBIndexSet::IndexAll(std::uint32_t options) { return IndexAll(options, nullptr); }

// The position is there for callers that have one: where a table has its records is no question here.
DBError DBIndexSet::IndexAll(std::uint32_t options, DBIndexDispatchQueueGroup* group,
                             HBPosition* /*records*/) {
  if (GetStatus() != 0) return GetStatus();
  if (!GetTableProxy().GetFileUser().HasGlobalAccess()) return kErrorAccessDenied;
  if (GetTableProxy().GetFileUser().IsRemote())  // whose host builds what is missing, and nothing else
    return (options & DBField::kIndexMask) != 0 ? AddFlavor(options & DBField::kIndexMask)
                                                : DBError(kErrorNotPossible);
  DBField const field = GetField();
  options &= DBField::kIndexMask;
  if (DBError const error = field.CanBuildIndexIfMissing(options); error != 0 && error != kErrorNoIndex)
    return error;
  if (group) return DBIndexContext::Get().BuildAnew(field, options, *group);
  DBError const error = DBIndexContext::Get().BuildAnew(field, options & field.GetOptions());
  return error != 0 || options == 0 ? error : AddFlavor(options);
}

DBError DBIndexSet::AddFlavor(std::uint32_t option) {
  if (DBError const error = GetReadError(); error != 0) return error;
  DBField const field = GetField();
  std::uint8_t const wanted = DBIndexTree::GetKinds(option);
  if (field.HasOptions(option) && (GetIndexTree().GetKinds() & wanted) == wanted) return 0;
  DBError const error = field.CanBuildIndexIfMissing(option);
  return error != 0 && error != kErrorNoIndex ? error : DBIndexContext::Get().Build(field, option);
}

DBError DBIndexSet::DeleteIndex() { return IndexAll(0); }

DBError DBIndexSet::RecomputeStatistics() {
  if (GetStatus() != 0) return GetStatus();
  if (!GetTableProxy().GetFileUser().HasGlobalAccess()) return kErrorAccessDenied;
  if (GetTableProxy().GetFileUser().IsRemote()) return kErrorNotPossible;
  return HasAnyIndex() ? GetIndexTree().RecomputeStatistics(GetField()) : DBError(kErrorNoIndex);
}

// --- What its user may see ---------------------------------------------------------------------------------

DBError DBIndexSet::GetReadError() const {
  if (GetStatus() != 0) return GetStatus();
  if (MissedValues::Has(GetTableProxy(), mField)) return kErrorNoReadAccess;
  if (GetTableProxy().GetFileUser().HasGlobalAccess()) return 0;
  return GetField().GetAccessLevel() < DBField::kReadOnly ? DBError(kErrorAccessDenied) : DBError();
}

bool DBIndexSet::SeesAllRecords() const {
  DBTableProxy& proxy = GetTableProxy();
  return DBAccess(proxy.GetFileUser(), proxy.GetTableKey()).GetRowAccessLevel(DBAccess::kView) ==
         DBAccess::kAllRows;
}

void DBIndexSet::KeepVisible(DBAbstractRidList& rows) const {
  DBTableProxy& proxy = GetTableProxy();
  DBAccess const access(proxy.GetFileUser(), proxy.GetTableKey());
  if (access.GetRowAccessLevel(DBAccess::kView) == DBAccess::kNoRows) return rows.Clear();
  rows.FilterByAccess(proxy.GetFileUser(), proxy.GetTableKey());
}

std::unique_ptr<DBAbstractRidList> DBIndexSet::GetEntryRows(HBPosition const& entries,
                                                            HBAbstractKey const& key) const {
  auto stored = std::make_unique<DBRidList>(false);
  stored->Initialize(entries, key, false);
  if (SeesAllRecords()) return stored;
  auto visible = std::make_unique<DBTempRidList>(GetFileUser());
  visible->Copy(*stored);
  KeepVisible(*visible);
  return visible;
}

// What the index counts itself are everybody's records.
void DBIndexSet::CountVisible(DBIndexTree::IndexKind kind, std::int64_t& total, std::int64_t& unique) const {
  total = unique = 0;
  HBPosition list;
  NeedsIndex const waits;
  if (!GetIndexTree().GetIndexPosition(list, kind)) return;
  DBTempRidList visible(GetFileUser());
  visible.Copy(GetTableProxy().GetMasterRecList());
  KeepVisible(visible);
  DBIndexEntries entries(list);
  entries.SetRange({DBMetaTree::KNullEntry}, {DBMetaTree::KTooLongEntry, false});
  while (entries.Next()) {
    DBTempRidList rows(GetFileUser());
    entries.AddRowsTo(rows);
    rows.AndRids(visible);
    std::int64_t const count = rows.GetCount();
    total += count;
    unique += count > 0;
  }
}

// --- Walking -----------------------------------------------------------------------------------------------

DBError DBIndexSet::GetEntryKeyOffset(DBIndexTree::IndexKind kind, HBAbstractKey const& entry,
                                      long long& offset) const {
  offset = 0;
  HBPosition entries;
  NeedsIndex const waits;
  if (DBError const error = GetReadError(); error != 0) return error;
  if (!GetIndexTree().GetIndexPosition(entries, kind)) return kErrorNoIndex;
  bool const seesAll = SeesAllRecords();
  HBPosition const list(entries);
  for (HBKey<255> key; entries.GetNext(key) != HBPosition::kNoNode;) {
    if (!seesAll && GetEntryRows(list, key)->IsClear()) continue;
    ++offset;
    if (key >= entry) return key == entry ? 0 : kErrorNoRecord;
  }
  return kErrorNoRecord;
}

std::unique_ptr<DBCursor> DBIndexSet::MakeCursor() {
  return std::make_unique<DBIndexCursor>(std::static_pointer_cast<DBIndexSet>(shared_from_this()));
}

DBIndexSet::Entry& DBIndexSet::Open(HBPosition const& entries, HBAbstractKey const& key, char kind) {
  std::uint64_t const version =
      GetTableProxy().GetDataVersion() + GetTableProxy().GetFileUser().GetAccessVersion();
  if (!mEntry->IsCurrent(key, kind, version)) mEntry->Read(GetEntryRows(entries, key), key, kind, version);
  return *mEntry;
}

// A row that came there by walking knows its entry. Of others it is the first one that their values give.
HBKey<255> DBIndexSet::GetEntryKey(DBRow const& row) const {
  HBKey<2> const kind(row.GetFlavor());
  HBKey<255> key(KNull);
  if (!row.IsKnownKey()) return key;
  if (!row.GetPath().IsClear()) {
    HBKey<255> walked;
    row.GetPath().GetBinPath().Extract(walked, 1);
    if (walked == kind) {
      row.GetPath().GetBinPath().ExtractLast(key);
      return key;
    }
  }
  HBPosition entries;
  NeedsIndex const waits;
  auto const tree = static_cast<DBIndexTree::IndexKind>(row.GetFlavor());
  if (!GetIndexTree().GetIndexPosition(entries, tree)) return key;
  DBRecordCursor record(GetFileUser(), GetTableKey(), row.GetKey());
  record.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors | DBCursor::kInFile);
  std::shared_ptr<DBRecordValues const> values;
  if (record.GetValues(values) != 0) return key;
  DBIndexKeys keys(GetField(), static_cast<std::uint8_t>(1 << tree),
                   GetTableProxy().GetFileUser().GetLocale());
  keys.Read(*values);
  keys.Any([&](std::string_view bytes) {
    HBKey<225> const entry = KeyOf<225>(bytes);
    bool const isThere = DBAbstractRidList::IsSet(entries, entry, row.GetKey());
    if (isThere) key = entry;
    return isThere;
  });
  return key;
}

// Behind all values stands an entry of those whose keys were cut. They have their own ones, too, and nobody meets them twice. It is
// there for who asks for it.
bool DBIndexSet::MoveRow(DBRow& row, std::int64_t count) {
  bool const forward = count > 0;
  char const kind = row.GetFlavor();
  HBPosition entries;
  NeedsIndex const waits;
  HBKey<255> key = GetEntryKey(row);
  if (count == 0) return !key.IsEmpty();
  bool const isBeyond = row.GetKey() == (forward ? KEnd : KBegin);
  if (isBeyond || (row.IsKnownKey() && key.IsEmpty()) || GetReadError() != 0 ||
      !GetIndexTree().GetIndexPosition(entries, static_cast<DBIndexTree::IndexKind>(kind)))
    return SetBeyond(row, forward);
  std::int64_t const offset = row.GetOffset();
  std::int64_t const place = row.GetKey() == KBegin || offset != 0 ? offset + count : 0;
  std::int64_t rest = count;
  auto const arrive = [&] {
    DBMetaTree::Path path;
    path.SetBinPath(HBKey<2>(kind), key);
    row.Set(HBSerialKey<9>(row.GetKey()), place, path);
    return true;
  };
  if (row.IsKnownKey()) {
    if (Open(entries, key, kind).Move(row, rest)) return arrive();
    entries.Get(key);
  } else if (!forward) {
    entries.GetEnd();
  }
  while ((forward ? entries.GetNext(key) : entries.GetPrev(key)) != HBPosition::kNoNode) {
    if (!(key == DBMetaTree::KTooLongEntry) && Open(entries, key, kind).Enter(row, rest)) return arrive();
  }
  return SetBeyond(row, forward);
}

}  // namespace Velmar
