#include "DBQueryProgramRunner.h"

#include <vector>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/RelatedMoment.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/RoomToDelete.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

DBQueryProgramRunner::DBQueryProgramRunner(DBFileUser& fileUser)
    : mFileUser(fileUser), mPosition(fileUser.GetTempFile()) {}

void DBQueryProgramRunner::Clear() {
  if (mProgram) mPosition.DeleteBelow();
  mProgram.reset();
}

void DBQueryProgramRunner::SetRemoteConnection(DBFileUser const* fileUser) {
  Clear();
  mRemote = fileUser && fileUser->IsRemote() ? fileUser : nullptr;
  mProgram = std::make_unique<DBProgramPosition>();
  mProgram->SetRootPosition(mPosition, KIndex);
}

DBError DBQueryProgramRunner::Execute(DBSession* session) {
  if (mProgram && mRemote) return mRemote->GetHost()->Run(*mRemote, mProgram->GetRoot());
  return mProgram ? DBQueryProgram(mProgram->GetRoot()).Execute(session) : DBError(-1);
}

// --- Catalogs ----------------------------------------------------------------------------------------------

bool DBQueryProgramRunner::MemberExists(HBAbstractKey const& memberKey, HBSerialKey<9>& serial,
                                        HBAbstractKey const& nodeKey) {
  return Get(memberKey, serial, 10) != HBPosition::kNoNode || NodeExists(nodeKey);
}

bool DBQueryProgramRunner::NodeExists(HBAbstractKey const& key) {
  return HBPosition(mFileUser.GetMainFile(), KNull).NodeExists(key);
}

HBPosition::NodeState DBQueryProgramRunner::Get(HBAbstractKey const& key, HBAbstractKey& value,
                                                std::uint16_t maxLength) {
  HBKey<255> read(KNull);
  HBPosition::NodeState const state = HBPosition(mFileUser.GetMainFile(), KNull).Get(key, read, maxLength);
  if (state != HBPosition::kNoNode) value = read.IsValid() ? read : HBKey<255>(KNull);
  return state;
}

bool DBQueryProgramRunner::UploadMultiple(HBAbstractKey const& catalogKey, HBPosition& keyList,
                                          HBPosition& source) {
  HBFile* const file = mFileUser.GetMainFile();
  if (!file || mFileUser.IsReadOnly() || !mFileUser.HasGlobalAccess()) return false;
  HBKey<255> items(catalogKey);
  items.Append(KItems);
  if (mFileUser.IsRemote()) return UploadToHost(items, keyList, source);
  {
    HBWholeChange const change(file);
    HBPosition members(file, items);
    std::vector<HBKey<255>> gone;
    keyList.GetBegin();
    for (HBKey<255> key; keyList.GetNext(key) != HBPosition::kNoNode;) {
      if (!source.NodeExists(key)) {
        gone.push_back(key);
      } else if (!members.CopyFrom(source, key, 0, nullptr)) {
        return false;
      }
    }
    for (HBKey<255> const& key : gone) members.Delete(key);
  }
  mFileUser.NotifyCatalogChange(catalogKey, false);
  return true;
}

bool DBQueryProgramRunner::UploadToHost(HBAbstractKey const& items, HBPosition& keyList, HBPosition& source) {
  DBProgramPosition& program = BeginForHost();
  HBKey<15> sent;
  HBKey<15> gone;
  HBPosition members;
  HBPosition deleted;
  program.GetNextUploadDataKey(sent);
  program.GetNextUploadDataKey(gone);
  program.GetDataPosition(members, sent);
  program.GetDataPosition(deleted, gone);
  program.AddInstruction(DBQueryProgram::kUploadMultipleOp, mFileUser, KNull, sent, items)
      .Put(KDelList, gone);
  keyList.GetBegin();
  for (HBKey<255> key; keyList.GetNext(key) != HBPosition::kNoNode;) {
    if (!source.NodeExists(key)) {
      deleted.Put(key, nullptr, 0);
    } else if (!members.CopyFrom(source, key, 0, nullptr)) {
      return false;
    }
  }
  return Execute(nullptr) == 0;
}

DBError DBQueryProgramRunner::AskHostForKey(HBAbstractKey const& catalogKey, HBAbstractKey& memberKey,
                                            HBSerialKey<9>& modCount, bool& done) {
  DBProgramPosition& program = BeginForHost();
  HBKey<15> member;
  HBKey<15> count;
  program.GetNextDownloadDataKey(member);
  program.GetNextDownloadDataKey(count);
  HBPosition instruction =
      program.AddInstruction(DBQueryProgram::kGenerateMemberKeyOp, mFileUser, KNull, KNull, KNull);
  instruction.Put(KOperand1, catalogKey);
  instruction.Put(KOperand2, memberKey);
  instruction.Put(KResult1, member);
  instruction.Put(KResult2, count);
  DBError const error = Execute(nullptr);
  HBPosition& answers = program.GetRoot();
  member.Append(KBegin);
  count.Append(KBegin);
  if (error == kErrorLockConflict) {
    unistring names;
    answers.Get(member, names);
    DBLockError detail(error.GetCode());
    detail.SetUserNameList(names);
    return DBError(detail);
  }
  if (error != 0) return error;
  done = answers.Get(member, memberKey) != HBPosition::kNoNode &&
         answers.Get(count, modCount) != HBPosition::kNoNode;
  return 0;
}

// The lock on the catalog's counts keeps two who ask at once from getting the same key.
DBError DBQueryProgramRunner::GenerateMemberKey(HBAbstractKey const& catalogKey, HBAbstractKey& memberKey,
                                                HBSerialKey<9>& modCount, bool& done) {
  done = false;
  HBFile* const file = mFileUser.GetMainFile();
  if (!file || mFileUser.IsReadOnly() || !mFileUser.HasGlobalAccess()) return -1;
  if (mFileUser.IsRemote()) return AskHostForKey(catalogKey, memberKey, modCount, done);
  HBKey<255> counts(catalogKey);
  counts.Append(KIndex);
  DBLockMgr& locks = DBLockMgr::Get();
  DBLockUser const user(mFileUser, 0);
  DBLockPathPtr const place = DBLock::MakePath(mFileUser, counts);
  DBError error = locks.Lock(kDBLockX, user, place, kNoTimeLimit, nullptr);
  if (error != 0) return error;
  HBPosition stored(file, counts);
  HBSerialKey<9> last;
  stored.Get(KSerNum, last);
  auto const exists = [&] {
    HBKey<255> member(catalogKey);
    member.Append(KItems, memberKey);
    return NodeExists(member);
  };
  if (memberKey.IsEmpty()) {
    std::uint64_t next = last.IsEmpty() ? 1 : last.GetValue() + 1;
    // Its counter may be older than the last members; see DBCatalog::GenerateMemberKey.
    for (memberKey = HBSerialKey<9>(next); exists(); memberKey = HBSerialKey<9>(next)) ++next;
    stored.Put(KSerNum, memberKey);
  } else if (exists()) {
    error = -1;
  } else if (last.IsEmpty() || last < memberKey) {
    stored.Put(KSerNum, memberKey);
  }
  if (error == 0) {
    HBSerialKey<9> count;
    stored.Get(KModCount, count);
    modCount = HBSerialKey<9>(count.IsEmpty() ? 1 : count.GetValue() + 1);
    stored.Put(KModCount, modCount);
    done = true;
  }
  static_cast<void>(locks.Unlock(user, place, kDBLockX, 0, DBMesgAddr::sNoAddress));
  return error;
}

// --- Tables ------------------------------------------------------------------------------------------------

DBError DBQueryProgramRunner::DeleteTable(HBSerialKey<5> const& table, bool truncate,
                                          std::uint32_t transactionId) {
  if (!mFileUser.HasFile()) return -1;
  DBError error;
  if (!mFileUser.GetTableCatalog().ValidateMemberKey(table) || table == KUnknown) {
    error = kErrorNotAvailable;
  } else if (!mFileUser.HasGlobalAccess()) {
    error = kErrorAccessDenied;
  } else if (Error reason; mFileUser.GetMainFile()->IsReadOnly(reason)) {
    error = reason != 0 ? DBError(reason) : DBError(kErrorAccessDenied);
  } else if (mFileUser.GetTableCatalog().TableExists(table) != truncate) {
    error = kErrorNotAvailable;
  }
  if (!truncate) {
    if (error != 0) return error;
    DBFile::SchemaChange change(mFileUser.IsRemote() ? mFileUser.GetMainFile()
                                                     : nullptr);  // of which the host hears
    DBTableCatalog::DeleteData(mFileUser, table);
    return change.End();
  }

  Silence::EndOwn();
  DBLockMgr& locks = DBLockMgr::Get();
  DBLockUser const user(mFileUser, transactionId);
  DBLockPathPtr const place = DBLock::MakePath(mFileUser, table);
  if (error == 0 && mFileUser.IsRemote()) {
    BeginForHost()
        .AddInstruction(DBQueryProgram::kTruncateTableOp, mFileUser, KNull, table, KNull)
        .PutSwapped(KOperand1, transactionId);
    error = Execute(nullptr);
    if (error == 0) return error;  // the host has given back the lock
  } else if (error == 0) {
    error = locks.Upgrade(kDBLockW, kDBLockX, user, place, kNoTimeLimit);
    if (error == 0) error = CheckRoomToDelete(*mFileUser.GetMainFile(), {table});
  }
  if (error != 0) {  // a host that has broken off may have upgraded it
    static_cast<void>(locks.Unlock(user, place, kDBLockAny, 0, DBMesgAddr::sNoAddress));
    return error;
  }
  DBTableProxy& emptied = mFileUser.GetTableProxy(table);
  emptied.DeleteAllRows();
  error = locks.Unlock(user, place, kDBLockX, kRecordsDeleted, DBMesgAddr(mFileUser.GetSessionID(), nullptr));
  DBError const kept = HardenChanges(*mFileUser.GetMainFile());
  emptied.NotifyDataChange(kRecordsDeleted, nullptr,
                           nullptr);  // a session's news tell of others' changes alone
  return error != 0 ? error : kept;
}

}  // namespace Velmar
