#include "vaultine/remote/RCCommitRecords.h"

#include <algorithm>
#include <list>
#include <map>
#include <utility>

#include "DBData.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFieldSpec.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "support/Debug.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/locks/DBGuestLockCount.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/CommitParts.h"
#include "vaultine/records/DBDependents.h"
#include "vaultine/records/EnteredValues.h"
#include "vaultine/remote/DBRemoteLocks.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/HostEdits.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/values/DBContainerStore.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

// --- New records -------------------------------------------------------------------------------------------

DBError RCCreateRecord::Call(std::uint32_t transaction, HBSerialKey<5> const& table, std::uint32_t count,
                             HBSerialKey<9>& first, std::uint32_t& edits) {
  ResetCallPush();
  Push(table);
  Push(count);
  Push(transaction);
  if (Error const error = Send(); error != 0) return DBError(error);
  HBKey<10> row(KNull);
  Pop(row);
  auto const error = Pop<std::int32_t>();
  if (HasFailed()) return kErrorHostLost;
  if (error == kErrorTableInUse) {
    DBLockError detail(error);
    detail.SetUserNameList(Pop<unistring>());
    return DBError(detail);
  }
  first = HBSerialKey<9>(row);
  edits = PopEdits(*this);
  return error;
}

bool RCCreateRecord::Perform() {
  auto const transaction = Pop<std::uint32_t>();
  auto const count = Pop<std::uint32_t>();
  HBKey<10> table(KNull);
  Pop(table);
  HBKey<10> first(KNull);
  DBError const error = Reserve(transaction, table, count, first);
  ResetPerformPush();
  std::shared_ptr<NetHostInternalFileUser> const file = FindSharedFile(*this);
  PushEdits(*this, file ? file->GetMainFile() : nullptr);
  if (error == kErrorTableInUse) {
    DBLockError detail(error.GetCode());
    detail.Retrieve(error);
    Push(std::uint8_t{detail.IsSelfConflict()});
    Push(detail.GetUserNameList(), kMostNames);
  }
  Push(static_cast<std::int32_t>(error.GetCode()));
  Push(first);
  return true;
}

DBError RCCreateRecord::Reserve(std::uint32_t transaction, HBAbstractKey const& table, std::uint32_t count,
                                HBAbstractKey& first) const {
  constexpr std::uint32_t kMostAtOnce = 1 << 24;
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  if (!guest || !guest->GetFileUser().HasFile()) return kErrorTooManyGuests;
  DBFileUser& fileUser = guest->GetFileUser();
  bool const exists =
      table.IsValidSerialKey() && IsBaseTableKey(table) && fileUser.GetTableCatalog().TableExists(table);
  if (!exists || count > kMostAtOnce) return kErrorNoTable;
  OwnRights const own(*guest);
  bool const mayCreate =
      !fileUser.IsReadOnly() && own &&
      DBAccess(*own, HBSerialKey<5>(table)).GetRowAccessLevel(DBAccess::kCreate) == DBAccess::kAllRows;
  if (!mayCreate) return kErrorNoRecordAccess;
  if (std::uint64_t const free = DBLockMgr::Get().GetFreeSpace(fileUser.GetMainFile()->GetSerialNumber());
      free < DBSession::GetMinDiskSpaceForWrites()) {
    DBLockMgr::SendLowDiskEvent(*fileUser.GetMainFile(), free);
    return kErrorDiskFull;
  }
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  DBLockUser const user(fileUser, transaction);
  if (!DBGuestLockCount::HasRoom(user)) return kErrorOutOfMemory;
  if (DBError const error = LockRecords(proxy, user); error != 0) return error;
  HBSerialKey<5> const key(table);
  std::uint64_t const number = proxy.GetFacts().TakeRowIds(fileUser.GetMainFile(), key, count);
  guest->GetGivenRows().Add(transaction, key, number, count);  // before the disk, or others would lock them
  proxy.GetFacts().KeepRowIds(fileUser.GetMainFile(), key);
  DropLockIfGone(user, RecordsPath(proxy), kDBLockIW);
  first = HBSerialKey<9>(number);
  return 0;
}

// --- The records of a transaction --------------------------------------------------------------------------

// As for a single node: the value that it has, what it is, and where it goes. This is the root of a temporary place.
void RCUploadListToHostTempLocation::PushRequest() {
  constexpr std::uint8_t kToTemporary = 0x80;
  Push(std::uint16_t{0});
  Push(static_cast<std::uint8_t>(kToTemporary | HBPosition::kBranchNode));
  Push(KNull);
}

void RCUploadListToHostTempLocation::PopRequest() {
  HBKey<255> key(KNull);
  Pop(key);
  Pop<std::uint8_t>();
  Pop<std::uint16_t>();
}

void RCUploadListToHostTempLocation::PerformOperation() {
  if (RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this)) {
    NetGuestFile::Turn const turn(*guest);
    guest->records = mTransfer;
  }
  mTransfer = nullptr;
}

// --- The commit --------------------------------------------------------------------------------------------

Error RCCommitRecords::Call(std::uint32_t transaction, HBPosition const& held, bool checksAll) {
  mTransaction = transaction;
  mFlags = checksAll ? kCompleteBeforeReturning : kCompleteBeforeReturning | kLetsPass;
  mFlags |= kAsksWhy;
  if (!mRecords.empty()) mFlags |= kBringsRecords;
  Error const error = Exchange(&held, nullptr);
  return error != 0 ? error : Error(mRefused.code);
}

bool RCCommitRecords::Bring(HBPosition const& records) {
  std::uint32_t size = 0;
  std::int16_t depth = 0;
  HBPosition walk(records);
  walk.GetBegin();
  mRecords.resize(kMostBrought);
  bool const areAll =
      SerializeSubTree(reinterpret_cast<unsigned char*>(mRecords.data()), size, kMostBrought, depth, walk);
  mRecords.resize(areAll && records.IsAssociated() && records.GetFilePtr()->IsOpen() ? size : 0);
  return !mRecords.empty();
}

void RCCommitRecords::PushRequest() {
  if (!mRecords.empty()) {
    Push(mRecords.data(), static_cast<std::uint32_t>(mRecords.size()));
    Push(static_cast<std::uint32_t>(mRecords.size()));
  }
  Push(mFlags);
  Push(mTransaction);
}

void RCCommitRecords::PopRequest() {
  Pop(mTransaction);
  Pop(mFlags);
  if ((mFlags & kBringsRecords) == 0) return;
  mRecords.resize(std::min(Pop<std::uint32_t>(), kMostBrought));
  Pop(mRecords.data(), static_cast<std::uint32_t>(mRecords.size()));
}

void RCCommitRecords::PushAddition() {
  if (mRefused.code == 0) return;
  Push(mRefused.row);
  Push(mRefused.table);
  Push(std::int32_t{mRefused.code});
}

void RCCommitRecords::PopAddition() {
  mRefused.code = Pop<std::int32_t>();
  Pop(mRefused.table);
  Pop(mRefused.row);
  if (mRefused.code == 0) SetFailed();
}

// They come from outside. Null: that are no records.
std::shared_ptr<HBPosition> RCCommitRecords::TakeBrought() {
  auto records = std::make_shared<HBTempPosition>();
  HBKey<255> list(KNull);
  bool failed = false;
  auto const size = static_cast<std::uint32_t>(mRecords.size());
  mRecords.append(8, '\0');  // keys are compared so many bytes at a time
  bool const isWhole = DeserializeSubTree(reinterpret_cast<unsigned char const*>(mRecords.data()), 0, size,
                                          list, *records, failed);
  return isWhole && !failed && records->IsAssociated() ? records : nullptr;
}

namespace {

// Under a number that he has been given. Who has come back has those of his former login, and has locked them. But anybody may lock what
// he likes: nobody else has been given it, neither a guest nor somebody here.
bool MayCreate(NetGuestFile& guest, DBRecordCursor const& cursor, std::uint32_t transaction) {
  HBSerialKey<5> const& table = cursor.GetBaseTableKey();
  std::uint64_t const row = cursor.GetRowKey().GetValue();
  if (guest.GetGivenRows().Have(table, row)) return true;
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host || host->GetIndex().IsGivenToOther(guest.GetId(), table, row) ||
      host->GetIndex().WasGivenToLost(guest, table, row) ||
      cursor.GetTableProxy().GetRowLocks().IsReserved(row))
    return false;
  DBFileUser const& fileUser = guest.GetFileUser();
  HBKey<30> path;
  path.Concat(table, KItems, cursor.GetRowKey());
  return DBLockMgr::Get().FindLock(DBLockUser(fileUser, transaction), DBLock::MakePath(fileUser, path),
                                   kDBLockW) == kDBLockW;
}

// The record of which a new one was made; 0: none.
std::uint64_t GetOriginal(unsigned char const* state, std::uint32_t size) {
  return size == 9 && state[0] == DBTransaction::kNew ? GetBig64(state + 1) : 0;
}

using AllowedRows = std::map<HBSerialKey<5>, DBTempRidList>;

struct Refusals {
  std::size_t count;  // by rules, which may allow more behind the next change
  RCCommitRecords::Refused& last;
};

// Rules may ask for records that the same commit changes or deletes, such as the order of an item. What they allow before the first of
// these is allowed; for the others they are asked again when their turn comes. Of a new record, whether its original may be read.
AllowedRows FindAllowed(DBFileUser& fileUser, HBPosition tables) {
  AllowedRows allowed;
  if (fileUser.HasGlobalAccess()) return allowed;
  HBKey<255> table;
  for (tables.GetBegin(); tables.GetNext(table) != HBPosition::kNoNode;) {
    HBKey<255> items(table);
    items.Append(KItems);
    HBPosition held;
    if (!table.IsValidSerialKey() || !IsBaseTableKey(table) ||
        !fileUser.GetTableCatalog().TableExists(table) || !held.GetAnchor(tables, items))
      continue;
    HBSerialKey<5> const key(table);
    DBAccess const access(fileUser, key);
    if (!access.GetAccessFilter(DBAccess::kView) && !access.GetAccessFilter(DBAccess::kEdit) &&
        !access.GetAccessFilter(DBAccess::kDelete))
      continue;
    DBTempRidList& rows = allowed.try_emplace(key, fileUser).first->second;
    DBRecordCursor cursor(fileUser, key);
    HBKey<255> row;
    unsigned char state[10] = {};
    std::uint32_t size = 0;
    for (;;) {
      HBPosition::NodeState const node = held.GetNext(row, state, size, sizeof state);
      if (node == HBPosition::kNoNode) break;
      bool const isModified = node == HBPosition::kBranchNode;
      bool const isDeleted = !isModified && state[0] == DBTransaction::kDeleted;
      std::uint64_t const original = isModified ? 0 : GetOriginal(state, size);
      if (!row.IsValidSerialKey() || (!isDeleted && !isModified && original == 0)) continue;
      cursor.Set(original != 0 ? HBSerialKey<9>(original) : HBSerialKey<9>(row));
      if (isDeleted ? cursor.IsDeleteable() : isModified ? cursor.IsWriteable() : cursor.IsReadable())
        rows.Add(HBSerialKey<9>(row));
    }
  }
  return allowed;
}

// Whether a copy has the value from its original, and not from the guest: he may not change it there, or not even see it.
bool IsOfOriginal(DBTableProxy& table, HBAbstractKey const& value, bool isSent) {
  HBSerialKey<5> owner;
  DBFieldSpec::StripRepetition(value, owner);
  DBField const field(table.GetFieldCatalog(), owner);
  auto const level = table.GetFileUser().GetFieldAccess(table.GetTableKey(), owner);
  if (level == DBField::kReadWrite || !field.Exists() || field.HasOptions(DBField::kUnmodifiable))
    return false;
  bool const isKnown = isSent || level != DBField::kNoAccess;
  bool const isEnteredAnew =
      field.GetFieldType() != DBField::kCalculation && !field.HasOptions(DBField::kLookup);
  return !IsEnteredByEngine(field, true) || !(isKnown || isEnteredAnew);
}

// Whether the copy would lack something without its original, or has what nobody can compare any more.
bool NeedsOriginal(DBTableProxy& table, DBRowValues const& sent) {
  DBMemberTypedIterator<DBField> fields(table.GetFieldCatalog(), DBCatalog::kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField const* const field = fields.GetNext()) {
    HBSerialKey<5> const key(field->GetKey());
    bool const isSent = static_cast<bool>(sent.Find(key));
    bool const isHidden =
        table.GetFileUser().GetFieldAccess(table.GetTableKey(), key) == DBField::kNoAccess &&
        field->GetFieldType() != DBField::kSummary &&
        !field->HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored);
    if ((isSent || isHidden) && IsOfOriginal(table, key, isSent)) return true;
  }
  return false;
}

// A copy of a record has also what its maker may not change there, or not even see. Tells where that lies, and which fields somebody has
// changed since the copy was made: what follows from them follows from their former values.
DBError AddToCopy(DBRecordCursor const& copy, std::uint64_t original, HBPosition const& values,
                  bool isReadable, std::vector<HBKey<10>>& added, std::vector<HBSerialKey<5>>& changed,
                  GuestContainers::Holds& holds) {
  constexpr std::size_t kMostCompared = 64 << 10;  // of one value
  DBTableProxy& table = copy.GetTableProxy();
  DBFileUser& fileUser = table.GetFileUser();
  DBRecordCursor const source(fileUser, table.GetTableKey(), HBSerialKey<9>(original));
  HBKey<30> path;
  path.Concat(table.GetTableKey(), KItems);
  HBPosition records;
  HBPosition stored;
  HBPosition record;
  std::string now;
  std::string before;
  if (fileUser.HasGlobalAccess() || !record.GetAnchor(values, copy.GetRowKey()) ||
      !HBPosition(values).ReadTree(copy.GetRowKey(), before, kMostCompared))
    return 0;
  DBRowValues theirs;
  DBRowValues sent;
  sent.LookAt(before);
  bool const isThere = source.RowExists() && records.GetAnchor(fileUser.GetMainFile(), path) &&
                       stored.GetAnchor(records, source.GetRowKey()) &&
                       records.ReadTree(source.GetRowKey(), now, kMostCompared);
  if (!isThere || !(isReadable || source.IsReadable()))
    return !NeedsOriginal(table, sent) ? 0 : isThere ? kErrorNoRecordAccess : kErrorNoRecord;
  theirs.LookAt(now);
  auto const noteChange = [&](HBAbstractKey const& value) {
    DBFieldSpec::StripRepetition(value, changed.emplace_back());
  };
  for (DBRowValues::Value const former : sent) {
    HBKey<10> const key = former.GetKey();
    if (!(key < KModCount) || theirs.Find(key) || !IsOfOriginal(table, key, true)) continue;
    record.Delete(key);
    noteChange(key);
  }
  for (HBKey<255> key; stored.GetNext(key) != HBPosition::kNoNode && key < KModCount;) {
    DBRowValues::Value const former = sent.Find(key);
    if (!IsOfOriginal(table, key, static_cast<bool>(former))) continue;
    HBSerialKey<5> owner;
    DBFieldSpec::StripRepetition(key, owner);
    bool const isKnown = former || fileUser.GetFieldAccess(table.GetTableKey(), owner) != DBField::kNoAccess;
    DBRowValues::Value const value = theirs.Find(key);
    if (isKnown && value && !(former && former.GetTree() == value.GetTree())) noteChange(key);
    record.Delete(key);
    if (!record.CopyFrom(stored, key, 0, nullptr)) continue;
    added.emplace_back(key);
    DBTempDataPtr picture;
    HBSerialKey<5> entry;
    if (DBField(table.GetFieldCatalog(), owner).GetDataType() == kDataContainer &&
        picture->Load(fileUser, HBPosition(stored), key, kDataText, DBData::kAllParts, table.GetTableKey()) ==
            0 &&
        DBData::ReadContainerKey(picture->GetAsText(), entry))
      holds.push_back(DBContainerStore::Get().Hold(fileUser, table.GetTableKey(), entry));
  }
  return 0;
}

// The records of one table, each with its state or with the fields that have changed. Counts those that a rule doesn't let him have yet.
DBError AdoptRows(NetGuestFile& guest, DBTransaction& transaction, DBRecordCursor& cursor, HBPosition& rows,
                  HBPosition const& values, DBAbstractRidList* allowed, bool deletes, Refusals& refused,
                  GuestContainers::Holds& holds) {
  HBKey<255> row;
  HBKey<255> field;
  unsigned char state[10];
  std::uint32_t size = 0;
  DBError error;
  while (error == 0) {
    HBPosition::NodeState const node = rows.GetNext(row, state, size, sizeof state);
    if (node == HBPosition::kNoNode) break;
    if (!row.IsValidSerialKey()) return kErrorNoRecord;
    bool const isModified = node == HBPosition::kBranchNode;
    auto const what = isModified ? DBTransaction::kModified : DBTransaction::RowState(state[0]);
    cursor.Set(HBSerialKey<9>(row));
    if ((what == DBTransaction::kDeleted) != deletes || transaction.IsHeld(cursor)) continue;
    std::vector<HBKey<10>> fields;
    if (HBPosition below; isModified && below.GetAnchor(rows, row)) {
      while (below.GetNext(field) != HBPosition::kNoNode) fields.emplace_back(field);
    }
    if (what == DBTransaction::kNew && !MayCreate(guest, cursor, transaction.GetLockId()))
      return kErrorRecordInUse;
    if (what != DBTransaction::kDeleted)
      error = guest.GetContainers().TakeReferences(cursor, values, isModified ? &fields : nullptr, holds);
    bool const isAllowed = allowed && allowed->IsSet(cursor.GetRowKey());
    std::uint64_t const original = isModified ? 0 : GetOriginal(state, size);
    std::vector<HBSerialKey<5>> changed;
    if (error == 0 && original != 0)
      error = AddToCopy(cursor, original, values, isAllowed, fields, changed, holds);
    if (error == 0) error = transaction.AdoptRow(cursor, what, values, std::move(fields), isAllowed);
    if (error == 0 && !changed.empty())
      error = DBTempDependents(cursor, changed).Eval(transaction, DBDependents::kKeepsLookups);
    if (error != 0) refused.last = {error.GetCode(), cursor.GetBaseTableKey(), cursor.GetRowKey()};
    if (error == kErrorNoRecordAccess) {
      ++refused.count;
      error = 0;
    }
  }
  return error;
}

DBError AdoptTables(NetGuestFile& guest, DBTransaction& transaction, HBPosition& tables,
                    HBPosition const* records, AllowedRows& allowed, Refusals& refused,
                    GuestContainers::Holds& holds) {
  DBFileUser& fileUser = guest.GetFileUser();
  HBKey<255> table;
  for (tables.GetBegin(); tables.GetNext(table) != HBPosition::kNoNode;) {
    HBKey<255> items(table);
    items.Append(KItems);
    HBPosition rows;
    HBPosition values;
    if (!rows.GetAnchor(tables, items)) continue;
    if (!table.IsValidSerialKey() || !IsBaseTableKey(table) || !fileUser.GetTableCatalog().TableExists(table))
      return kErrorNoTable;
    if (records) values.GetAnchor(*records, items);
    DBRecordCursor cursor(fileUser, HBSerialKey<5>(table));
    auto const known = allowed.find(cursor.GetBaseTableKey());
    for (bool const deletes : {false, true}) {  // at last: a copy may take the place of its original
      rows.GetBegin();
      if (DBError const error =
              AdoptRows(guest, transaction, cursor, rows, values,
                        known != allowed.end() ? &known->second : nullptr, deletes, refused, holds);
          error != 0)
        return error;
    }
  }
  return 0;
}

// What he may change only since he has changed something else waits for that.
DBError AdoptAll(NetGuestFile& guest, DBTransaction& transaction, HBPosition& tables,
                 HBPosition const* records, GuestContainers::Holds& holds, RCCommitRecords::Refused& last) {
  constexpr int kMostRounds = 10;
  AllowedRows allowed = FindAllowed(guest.GetFileUser(), tables);
  std::size_t before = 0;
  for (int round = 1; round <= kMostRounds; ++round) {
    last = {};  // he may have it by now
    Refusals refused{0, last};
    DBError const error = AdoptTables(guest, transaction, tables, records, allowed, refused, holds);
    if (error != 0 || refused.count == 0) return error;
    if (refused.count == std::exchange(before, refused.count)) break;
  }
  return kErrorNoRecordAccess;
}

// Values for which the guest lacks functions that may be here, and what he has calculated with them. What else was entered stays: he may
// have typed it since.
DBError CalculateRest(DBFileUser& fileUser, DBTransaction& transaction, HBPosition& tables) {
  HBKey<255> table;
  HBKey<255> row;
  HBKey<255> field;
  DBError error;
  for (tables.GetBegin(); error == 0 && tables.GetNext(table) != HBPosition::kNoNode;) {
    HBKey<255> place(table);
    place.Append(KDeferred);
    HBPosition rows;
    if (!table.IsValidSerialKey() || !transaction.IsHeld(fileUser, HBSerialKey<5>(table)) ||
        !rows.GetAnchor(tables, place))
      continue;
    DBRecordCursor cursor(fileUser, HBSerialKey<5>(table));
    while (error == 0 && rows.GetNext(row) != HBPosition::kNoNode) {
      HBPosition fields;
      if (!row.IsValidSerialKey() || !fields.GetAnchor(rows, row)) continue;
      cursor.Set(HBSerialKey<9>(row));
      DBTransaction::RowState const state = transaction.GetRowState(cursor);
      if (state == DBTransaction::kNotHeld || state == DBTransaction::kDeleted) continue;
      std::vector<HBSerialKey<5>> missing;
      std::vector<HBSerialKey<5>> entered;
      while (fields.GetNext(field) != HBPosition::kNoNode) {
        if (!field.IsValidSerialKey()) continue;
        DBField const known(cursor.GetTableProxy().GetFieldCatalog(), HBSerialKey<5>(field));
        bool const isEntered = known.HasAnyOfOptions(DBField::kEnterCalculation | DBField::kLookup);
        if (known.HasOptions(DBField::kGlobal) ||
            (known.GetFieldType() != DBField::kCalculation && !isEntered))
          continue;
        missing.emplace_back(field);
        if (isEntered) entered.emplace_back(field);
      }
      if (missing.empty()) continue;
      missing.emplace_back(KModification);  // with what finds them by their names
      cursor.SetAutoEntryEnabled(true, &entered);
      error = DBTempDependents(cursor, missing, true).Eval(transaction, DBDependents::kOnModify);
    }
  }
  return error;
}

// What a commit brings to one file.
struct Part {
  GuestIndex::Guest guest;   // his login to it
  HBPosition held;           // see DBHost::Commit
  std::uint64_t commit = 0;  // its number there; older guests have none for it
  DBFileUser& GetFileUser() const { return guest->GetFileUser(); }
  DBFile& GetFile() const { return *GetFileUser().GetMainFile(); }
};

// To the file for which the call came first. Empty: he has lost one of his logins.
std::vector<Part> FindParts(RCTransaction const& call, HBPosition const& held) {
  std::vector<Part> parts;
  GuestIndex::Guest const guest = FindGuest(call);
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!guest || !host) return parts;
  parts.push_back({guest, held});
  NetGuestId id = guest->GetId();
  HBPosition others;
  HBKey<255> file;
  for (bool more = others.GetAnchor(held, GetPathOfParts());
       more && others.GetNext(file) != HBPosition::kNoNode;) {
    id.file = static_cast<std::int32_t>(file.GetSerialKeyValue());
    Part other{host->GetIndex().Find(id), {}};
    bool const isAnother = other.guest && other.held.GetAnchor(others, file) &&
                           std::none_of(parts.begin(), parts.end(),
                                        [&](Part const& known) { return known.guest == other.guest; });
    if (!isAnother) return {};
    parts.push_back(other);
  }
  for (Part& part : parts) part.held.GetSwapped(KEnd, part.commit);
  return parts;
}

// While his commit brings something to them, nothing else of his begins there.
class Turns {
public:
  Turns(std::vector<Part> const& parts, std::uint32_t transaction) {
    // By their files: two commits that had one turn each would wait for each other.
    std::map<std::int32_t, NetGuestFile*> guests;
    for (Part const& part : parts) guests[part.guest->GetId().file] = part.guest.get();
    for (auto const& [file, guest] : guests) mTurns.emplace_back(*guest);
    for (auto const& [file, guest] : guests) mCommits.emplace_back(*guest, transaction);
  }
  explicit operator bool() const {
    return std::all_of(mTurns.begin(), mTurns.end(), [](auto const& turn) { return bool{turn}; });
  }

private:
  std::list<NetGuestFile::Turn> mTurns;
  std::list<NetGuestFile::Commit> mCommits;
};

// What the guest's user has let pass. Anybody could say so: what holds for programs, too, holds nevertheless.
class LetPass final : public InteractiveErrorHandler {
public:
  explicit LetPass(std::vector<Part> const& parts) {
    for (Part const& part : parts) {
      HBPosition fields;
      if (fields.GetAnchor(part.held, KRequired)) mFields.emplace_back(&part.GetFileUser(), fields);
    }
  }
  bool IsAny() const noexcept { return !mFields.empty(); }
  void Process(Error& error) override {
    DBFieldError const* const failure = DBFieldError::Retrieve(error);
    if (!failure) return;
    DBFieldSpec const& spec = failure->GetFieldSpec();
    HBKey<30> path;
    path.Concat(spec.GetTableKey(), spec.GetFieldKey(),
                HBSerialKey<5>(static_cast<std::uint64_t>(error.GetCode())));
    for (auto& [fileUser, fields] : mFields) {
      if (failure->GetFileUser() == fileUser && fields.NodeExists(path) &&
          !DBField(*fileUser, spec).HasValidationOptions(DBField::kStrictType)) {
        error = 0;
        return;
      }
    }
  }

private:
  std::vector<std::pair<DBFileUser const*, HBPosition>> mFields;
};

// Each file has a session of its own here. A rule or a formula of one that asks for records of another one finds them as they are stored, and
// may refuse what needs the rest of the commit. From then on it finds them as the guest has them. False: what was refused stays so.
bool LetSeeEachOther(std::vector<Part> const& parts, DBError const& refused,
                     NetGuestFile::SharedReferences& shared) {
  bool const isByRule =
      refused == kErrorNoRecordAccess || refused == kErrorNotInValueList || refused == kErrorNotValid;
  if (!isByRule || shared.AreAny()) return false;
  for (Part const& one : parts) {
    for (Part const& other : parts) {
      if (&one != &other && other.GetFileUser().HasFile())
        shared.Share(other.GetFileUser().shared_from_this(), one.guest->GetSession());
    }
  }
  return shared.AreAny();
}

// Rules of one may let him have a record only since he has changed another one elsewhere.
DBError AdoptParts(std::vector<Part> const& parts, DBTransaction& transaction, HBPosition const* records,
                   GuestContainers::Holds& holds, RCCommitRecords::Refused& refused) {
  DBError error;
  std::int64_t before = -1;
  do {
    before = transaction.GetRowCount();
    error = 0;
    refused = {};
    for (Part const& part : parts) {
      HBPosition tables(part.held);
      HBPosition values;
      if (&part != &parts.front() && records)
        values.GetAnchor(*records, GetPathOfPart(part.guest->GetId().file));
      RCCommitRecords::Refused last;
      DBError const failure = AdoptAll(*part.guest, transaction, tables,
                                       &part == &parts.front() ? records : &values, holds, last);
      if (failure == 0) continue;
      error = failure;
      refused = last;
      if (error != kErrorNoRecordAccess) return error;
    }
  } while (error != 0 && parts.size() > 1 && transaction.GetRowCount() != before);
  for (Part const& part : parts) {
    HBPosition tables(part.held);
    if (error == 0) error = CalculateRest(part.GetFileUser(), transaction, tables);
  }
  return error;
}

// When several files get their parts one after the other: his login to this one, and to those that get theirs next.
std::vector<GuestIndex::Guest> FindNext(GuestIndex::Guest const& guest, HBPosition const& held) {
  std::vector<GuestIndex::Guest> parts;
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  HBPosition files;
  if (!host || !files.GetAnchor(held, KFileReferences)) return parts;
  parts.push_back(guest);
  NetGuestId id = guest->GetId();
  for (HBKey<255> file; files.GetNext(file) != HBPosition::kNoNode;) {
    id.file = static_cast<std::int32_t>(file.GetSerialKeyValue());
    if (GuestIndex::Guest const next = host->GetIndex().Find(id); next && next != guest)
      parts.push_back(next);
  }
  return parts;
}

// Whoever pauses several files to copy them is to have all parts there, or none. While one file is waited for no other is locked: who
// has that one may be about to copy the others.
DBError LockOutCopies(std::vector<GuestIndex::Guest>& parts) {
  for (std::size_t locked = 0; locked < parts.size();) {
    DBError const error = parts[locked]->LockOutCopies(locked == 0 ? kNoTimeLimit : 0);
    if (error == 0) {
      ++locked;
      continue;
    }
    for (std::size_t i = 0; i < locked; ++i) parts[i]->AllowCopies();
    if (locked == 0 || error != kErrorLockConflict) return error;
    std::swap(parts.front(), parts[locked]);
    locked = 0;
  }
  return 0;
}

// What the transaction has adopted. In doubt is whether all files have it, and safely.
DBError Store(std::vector<Part> const& parts, HBPosition const& held, DBTransaction& transaction,
              NetGuestFile::SharedReferences& shared, bool checksAll, bool& isInDoubt) {
  bool const hasRecords = !transaction.IsEmpty();
  bool isAnyWritten = false;
  LetPass letPass(parts);
  transaction.SetAddition([&](DBFile& file) {
    isAnyWritten = true;
    for (Part const& part : parts) {
      if (part.commit != 0 && &file == &part.GetFile()) part.guest->GetCommitNumbers().Add(file, part.commit);
    }
  });
  std::vector<GuestIndex::Guest> next;
  if (parts.size() == 1) next = FindNext(parts.front().guest, held);
  DBError error = LockOutCopies(next);
  if (error == 0) {
    auto const commit = [&] {
      return transaction.Commit(letPass.IsAny() ? &letPass : nullptr, letPass.IsAny() || checksAll);
    };
    error = hasRecords ? commit() : DBError(HardenChanges(parts.front().GetFile()));  // of former commits
    if (hasRecords && !isAnyWritten && LetSeeEachOther(parts, error, shared)) error = commit();
  }
  if (error == 0) {
    for (Part const& part : parts) part.guest->AllowCopies();  // those that come next wait for theirs
  } else {
    for (GuestIndex::Guest const& each : next) each->AllowCopies();
  }
  // Of files on several disks one may have failed. Each knows by the number of the commit whether it has its part.
  isInDoubt = error != 0 && hasRecords && (transaction.IsEmpty() || (isAnyWritten && parts.size() > 1));
  return error;
}

// Under a login that he has lost since.
bool WasStoredForLost(std::vector<Part> const& parts) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  return std::any_of(parts.begin(), parts.end(), [&](Part const& part) {
    return part.commit != 0 && host->GetIndex().WasStoredForLost(part.guest->GetId(), part.commit);
  });
}

// Who has not looked at new definitions yet does that first, and comes back.
DBError Begin(std::vector<Part> const& parts, bool onlyAsks) {
  DBError error;
  for (Part const& part : parts) {
    part.guest->GetGivenRows().NoteBegun(part.commit);
    if (!onlyAsks && part.guest->GetNews().HasDefinitions()) error = kErrorTableInUse;
  }
  return error;
}

// With its records go the tables, of which only the guest has known until when he needs them.
void EndLocks(std::vector<Part> const& parts, std::uint32_t transaction) {
  for (Part const& part : parts) {
    NetGuestId const& id = part.guest->GetId();
    DBLockMgr::Get().LocalKillAllLocks({id.session, transaction, id.connection, true}, id.file, false);
  }
}

}  // namespace

void RCCommitRecords::PerformOperation() {
  std::shared_ptr<HBPosition> const held = std::exchange(mTransfer, nullptr);
  std::vector<Part> const parts = FindParts(*this, *held);
  GuestIndex::Guest const guest = parts.empty() ? nullptr : parts.front().guest;
  DBError error = kErrorFileClosed;
  Refused refused;
  bool hasRecords = false;  // else he asks about an earlier one
  bool isInDoubt = false;
  bool const onlyAsks = HBPosition(*held).NodeExists(KStatus);  // whether that one was stored
  if (WasStoredForLost(parts)) {
    mRefused.code = kErrorNotUnique;
    return;
  }
  if (guest) {
    Turns const turns(parts, mTransaction);
    std::shared_ptr<HBPosition> records = std::exchange(guest->records, nullptr);
    if (mFlags & kBringsRecords) records = TakeBrought();
    GuestContainers::Holds holds;  // until all is written
    NetGuestFile::SharedReferences shared;
    DBTransaction transaction(false, mTransaction);
    if (turns && onlyAsks && CommitNumbers::Have(parts.front().GetFile(), parts.front().commit)) {
      mRefused.code = kErrorNotUnique;
      return;
    }
    if (turns) error = Begin(parts, onlyAsks);
    if ((mFlags & kBringsRecords) && !records) error = kErrorFileClosed;
    if (error == 0) {
      auto const adopt = [&] { return AdoptParts(parts, transaction, records.get(), holds, refused); };
      error = adopt();
      if (LetSeeEachOther(parts, error, shared)) error = adopt();
    }
    // What he has sent lies in a temporary file, whose folder may be full.
    if (error == 0 && (IsBroken(held.get()) || IsBroken(records.get()))) error = kErrorReadWrite;
    if (error == 0) {
      hasRecords = !transaction.IsEmpty();
      error = Store(parts, *held, transaction, shared, (mFlags & kLetsPass) == 0, isInDoubt);
    }
    if (error != 0) transaction.LeaveLocks();
    // Before his login can end: others may have deleted them when he comes back.
    if (error == 0 || (isInDoubt && transaction.IsEmpty())) {
      for (Part const& part : parts)
        part.guest->GetGivenRows().NoteStored(mTransaction, hasRecords ? part.commit : 0);
    }
  }
  // They are stored, but a full disk keeps them from being safe. The reply can't tell that, and who took it for a refusal would
  // store them again: so he loses his host, and looks what is there when he is back.
  // Nor will this login ever take long values when a full disk has closed its temporary file. The next one has another.
  bool const hasLostItsFile = error != 0 && std::any_of(parts.begin(), parts.end(), [](Part const& part) {
                                return part.GetFileUser().HasFile() && !part.GetFileUser().IsOpen();
                              });
  if (isInDoubt || hasLostItsFile) guest->GetConnection().Disconnect();
  if (error == 0) {
    if (onlyAsks) mRefused.code = kErrorMissing;  // nor does the file know of it
    EndLocks(parts, mTransaction);
    return;
  }
  DebugPrint(43) << "RCCommitRecords refused with " << error.GetCode();
  bool const isOfFile = (error == kErrorDiskFull || error == kErrorLockConflict) && !isInDoubt;
  if (isOfFile) refused = {error.GetCode(), {}, {}};
  bool const isOfRecord =
      error == kErrorNoRecordAccess || error == kErrorNoWriteAccess || error == kErrorNoRecord;
  if ((mFlags & kAsksWhy) && (isOfFile || isOfRecord) && refused.code == error.GetCode()) {
    mRefused = refused;
  } else {
    SetFailed();
  }
}

}  // namespace Velmar
