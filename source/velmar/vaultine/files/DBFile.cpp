#include "DBFile.h"

#include <algorithm>
#include <utility>

#include "DBKeys.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "support/ApplicationInfo.h"
#include "support/MemoryReserve.h"
#include "support/Random.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/FileOpenings.h"
#include "vaultine/schema/RowKey.h"
#include "vaultine/valuelists/DBValueListCache.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

// Guests still ask for files while an exit() ends their host.
LockableList<DBFile*>& DBSession::sDBFileList = *new LockableList<DBFile*>;

DBFile::DBFile(UniversalPath const& path, DBSession* session)
    : HBFile(path),
      mSessionId(session ? session->GetSessionID() : 0),
      mValueLists(std::make_unique<DBValueListCache>()),
      mContainerUses(std::make_shared<DBContainerUses>()) {
  mContainerUses->file = this;
}
DBFile::~DBFile() {
  MemoryReserve const reserve;  // who can't open the file for want of it ends it, too
  mMasterLists.clear();
  if (mIdentifier != 0 && gSharedCacheManager)
    gSharedCacheManager->ClearCacheForPath(GetClientThumbNailPath(), true);
}

std::map<std::uint16_t, unistring> const& DBFile::GetAllFileFormatToProductVersions() {
  static auto const& versions = *new std::map<std::uint16_t, unistring>{
      {kCurrentVersion, u"12.0"},     {kRelease13Version, u"13.0"}, {kRelease14Version, u"14.0"},
      {kRelease15Version, u"15.0"},   {kRelease16Version, u"16.0"}, {kRelease17Version, u"17.0"},
      {kMaxSupportedVersion, u"18.0"}};
  return versions;
}

// Later than all openings that the file knows of, also where the machine's clock has been set back. Copies of it have others then, too.
static std::uint64_t NameOpening(DBFile const& file) {
  auto const now = static_cast<std::uint64_t>(DateTime::NowAsMicroSecSinceEpoch());
  FileOpenings::Names const former = FileOpenings::GetNames(HBPosition(&file, KNull));
  if (former.empty() || *former.rbegin() < now) return now;
  std::uint32_t chance = 0;
  Random::Bytes(&chance, sizeof chance);
  return *former.rbegin() + 1 + chance;
}

Error DBFile::Open(Permission permission) {
  if (GetPath().IsHosted()) return kErrorNotPossible;  // there is no network
  Error const error = HBFile::Open(permission);
  mIncarnationId = error == 0 ? NameOpening(*this) : 0;
  if (error == 0) mIdentifier = GetFileIdentifier();
  return error;
}

bool DBFile::DoesSupportCacheTempFile() const {
  int const application = ApplicationInfo::GetApplicationType();
  bool const isForOnePerson =
      application == 0 || application == 1 || application == ApplicationInfo::kLightClient;
  return isForOnePerson && mHost && mIncarnationId != 0;
}

Error DBFile::CreateOpen(std::uint32_t const* createAttributes, HBEncryptionInfo const* info) {
  Error const error = HBFile::CreateOpen(createAttributes, info);
  if (error == 0) {
    mIncarnationId = DateTime::NowAsMicroSecSinceEpoch();
    mIdentifier = GetFileIdentifier();
  }
  return error;
}

// Users from whom the file is taken keep pointers to what it knows of its tables: that stays until it goes itself.
Error DBFile::Close() {
  std::vector<DBRidList*> lists;
  std::vector<std::pair<HBSerialKey<5>, DBTableFacts*>> facts;
  {
    LockMutex const lock(mMasterListsMutex);
    for (auto const& [table, list] : mMasterLists) lists.push_back(list.get());
    for (auto const& [table, known] : mTableFacts) facts.emplace_back(table, known.get());
  }
  // Not under the mutex, for which commits wait while they have the file.
  if (IsOpen() && !IsReadOnly()) {
    for (DBRidList* const list : lists) list->Flush(false);
    for (auto const& [table, known] : facts) known->StoreLastRowId(this, table);
  }
  if (CountFileUsers() == 0) {
    LockMutex const lock(mMasterListsMutex);
    mMasterLists.clear();
    mTableFacts.clear();
  }
  mValueLists->Clear();
  // Values outlive the file, and whoever reads it for one has to be waited for.
  std::lock_guard const lock(mContainerUses->closing);
  if (CountFileUsers() == 0) mContainerUses->file = nullptr;
  Error const error = HBFile::Close();
  if (error == 0 && mContainerUses->companion) mContainerUses->companion->OnClosed();
  return error;
}

void DBFile::SetRemoteStorageEventQ(std::weak_ptr<MsgQ> queue) {
  std::lock_guard const lock(mRemoteStorageMutex);
  mRemoteStorageEventQ = std::move(queue);
}

std::shared_ptr<MsgQ> DBFile::GetRemoteStorageEventQ() const {
  std::lock_guard const lock(mRemoteStorageMutex);
  return mRemoteStorageEventQ.lock();
}

void DBFile::PostRemoteStorageEvent(RemoteStorageEventMsg::Event event, UniversalPath const& path) const {
  if (std::shared_ptr<MsgQ> const queue = GetRemoteStorageEventQ())
    queue->PostMsg(new RemoteStorageEventMsg(event, path));
}

// A new list reads the file, and commits ask for lists while they have the file locked: so none is made under
// the mutex. Of two that are made at once the second goes again; it has nothing to write.
DBRidList& DBFile::GetMasterRecList(HBSerialKey<5> const& table) {
  {
    LockMutex const lock(mMasterListsMutex);
    if (auto const found = mMasterLists.find(table); found != mMasterLists.end()) return *found->second;
  }
  GetTableFacts(table).ShowRecords(*this, table);
  HBKey<15> path(table);
  path.Append(KMasterList);
  auto made = std::make_unique<DBRidList>(this, path);
  LockMutex const lock(mMasterListsMutex);
  return *mMasterLists.try_emplace(table, std::move(made)).first->second;
}

std::vector<HBSerialKey<5>> DBFile::GetTablesWithList() const {
  LockMutex const lock(mMasterListsMutex);
  std::vector<HBSerialKey<5>> tables;
  for (auto const& [table, list] : mMasterLists) tables.push_back(table);
  return tables;
}

// What a file has once for a table. It is made whole before it is known: others go through all that there are.
template <class All, class Make>
static auto& FindOrMake(All& all, HBSerialKey<5> const& table, Make const& make) {
  auto const known = all.find(table);
  return *(known != all.end() ? known : all.emplace(table, make()).first)->second;
}

DBRowLocks& DBFile::GetRowLocks(HBSerialKey<5> const& table) {
  LockMutex const lock(mMasterListsMutex);
  return FindOrMake(mRowLocks, table, [&] {
    HBKey<15> records;
    records.Concat(table, KItems);
    return std::make_unique<DBRowLocks>(DBLock::MakePath(GetSerialNumber(), records, GetSerialNumber()));
  });
}

DBTableChanges& DBFile::GetTableChanges(HBSerialKey<5> const& table) {
  LockMutex const lock(mMasterListsMutex);
  return FindOrMake(mTableChanges, table, [] { return std::make_unique<DBTableChanges>(); });
}

DBTableFacts& DBFile::GetTableFacts(HBSerialKey<5> const& table) {
  LockMutex const lock(mMasterListsMutex);
  return FindOrMake(mTableFacts, table, [] { return std::make_unique<DBTableFacts>(); });
}

void DBFile::ShowRecordLocks(HBAbstractKey const* record) {
  MemoryReserve const reserve;  // a lock that is moved by half would outlast its transaction
  HBKey<255> wanted;
  HBKey<255> row;
  if (record) {
    record->Extract(wanted, 1);
    record->Extract(row, 3);
  }
  std::vector<std::pair<HBSerialKey<5>, DBRowLocks*>> tables;
  {
    LockMutex const lock(mMasterListsMutex);
    for (auto const& [table, locks] : mRowLocks) {
      if (!record || table == wanted) tables.emplace_back(table, locks.get());
    }
  }
  for (auto const& entry : tables) {
    HBSerialKey<5> const& table = entry.first;
    auto const move = [&](DBLockUser const& user, std::uint64_t number, DBLockType type) {
      DBLockMgr::Get().Adopt(type, user,
                             DBLock::MakePath(GetSerialNumber(), RowKey(table, number), GetSerialNumber()));
    };
    if (record) {
      entry.second->Show(row.GetSerialKeyValue(), move);
    } else {
      entry.second->ShowAll(move);
    }
  }
}

void DBFile::AddFileUser(DBFileUser& fileUser) {
  LockMutex const lock(mFileUsersMutex);
  mFileUsers.emplace_back(&fileUser, fileUser.weak_from_this());
}

void DBFile::RemoveFileUser(DBFileUser& fileUser) {
  LockMutex const lock(mFileUsersMutex);
  std::erase_if(mFileUsers, [&](auto const& entry) { return entry.first == &fileUser; });
}

std::vector<std::shared_ptr<DBFileUser>> DBFile::GetFileUsers() const {
  std::vector<std::shared_ptr<DBFileUser>> living;
  LockMutex const lock(mFileUsersMutex);
  for (auto const& [address, fileUser] : mFileUsers) {
    if (auto shared = fileUser.lock()) living.push_back(std::move(shared));
  }
  return living;
}

// One who is going has his place until he takes this mutex himself.
bool DBFile::HasFileUser(std::function<bool(DBFileUser& fileUser)> const& test) const {
  LockMutex const lock(mFileUsersMutex);
  return std::any_of(mFileUsers.begin(), mFileUsers.end(),
                     [&](auto const& entry) { return !entry.second.expired() && test(*entry.first); });
}

std::shared_ptr<DBFileUser> DBFile::FindFileUser(std::uint32_t createStamp) const {
  LockMutex const lock(mFileUsersMutex);
  for (auto const& [address, fileUser] : mFileUsers) {
    if (address->GetCreateStamp() == createStamp) return address->HasSession() ? fileUser.lock() : nullptr;
  }
  return nullptr;
}

std::shared_ptr<DBFileUser> DBFile::GetFileUserBySession(DBSession const* session) const {
  if (!session) return nullptr;
  for (std::shared_ptr<DBFileUser>& fileUser : session->GetFileUserListCopy()) {
    if (fileUser->GetMainFile() == this) return std::move(fileUser);
  }
  return nullptr;
}

}  // namespace Velmar
