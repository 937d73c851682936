#include "DBSession.h"

#include <algorithm>
#include <future>
#include <mutex>
#include <unordered_map>

#include "DBNotifications.h"
#include "DBPlugIn.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "DeferredJob.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"
#include "support/Digits.h"
#include "support/ForkLock.h"
#include "support/MemoryReserve.h"
#include "support/StackObjects.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/files/HandedEnds.h"
#include "vaultine/files/OpenFlags.h"
#include "vaultine/files/UnsettledFile.h"
#include "vaultine/files/UsedForGuests.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/sessions/DBSideThread.h"
#include "vaultine/sessions/Hibernation.h"
#include "vaultine/sessions/Opening.h"
#include "vaultine/sessions/PassPhraseQuestions.h"
#include "vaultine/sessions/SessionFolders.h"
#include "vaultine/sessions/UsageRecords.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

// Threads still look for sessions while an exit() ends the process.
LockableList<DBSession*>& DBSession::sSessionList = *new LockableList<DBSession*>;
std::atomic<std::uint32_t> DBSession::sLastUniqueDBSessionID{0};

namespace {

constexpr char16_t kSecondPart = 0xE000;

// All sessions by their number: messages and commits look for them all the time.
auto& sNumbersMutex = *new ReentrantMutex;
ForkLock const sNumbersAtFork{sNumbersMutex};
auto& sSessionsByNumber = *new std::unordered_map<std::uint32_t, DBSession*>;

std::mutex sResultsMutex;  // of what is being closed, perhaps by several threads

// The numbers come round again while old sessions still live.
std::uint32_t TakeId(std::atomic<std::uint32_t>& last) {
  LockMutex const lock(sNumbersMutex);
  std::uint32_t id = 0;
  while (id == 0 || !sSessionsByNumber.emplace(id, nullptr).second) id = ++last;
  return id;
}

}  // namespace

// --- Life --------------------------------------------------------------------------------------------------

DBSession::DBSession(DBAuthenticationInfo const& info)
    : mCredentials(info),
      mName(info.GetUserNameW()),
      mSessionId(TakeId(sLastUniqueDBSessionID)),
      mStart(Tick::CurrentTick()),
      mLastActivity(MillisecondsAwakeOrAsleep()),
      mNotifications(std::make_unique<DBNotifications>(*this)) {
  DBSessionInfo::Get().sessionId = mSessionId;
  StackObjects::Note(this);
  sSessionList.AtomicAddItem(this);
  LockMutex const lock(sNumbersMutex);
  sSessionsByNumber[mSessionId] = this;
}

DBSession::~DBSession() {
  StackObjects::Forget(this);
  if (HBEngine::IsLeftAsItIs()) return;
  {
    LockMutex const lock(sNumbersMutex);
    sSessionsByNumber.erase(mSessionId);  // from now on nobody sends it anything
  }
  EndDeferredJobs();  // a thread that finds no session for a job deletes it
  sSessionList.AtomicRemoveItem(this);
  HandedEnds::RunAll(*this);
  if (DBError const error = DBSession::CloseAllFileUsers(); error != 0 && error != kErrorInUse) {
    // One that has guests can't be closed. The others get what their user leaves there all the same.
    std::vector<std::shared_ptr<DBFileUser>> open = mFileUsers.GetCopy();
    for (std::shared_ptr<DBFileUser>& fileUser : open) static_cast<void>(CloseFileUser(fileUser));
  }
  std::vector<std::shared_ptr<DBFileUser>> left = GetAllFileUsers();
  // Cursors on tables that couldn't be reached have it.
  if (mNullFileUser) left.push_back(std::move(mNullFileUser));
  for (std::shared_ptr<DBFileUser> const& fileUser : left) {
    fileUser->EndUse();
    fileUser->SetIsValid(false);
    fileUser->mHasSession = false;
  }
  HandedEnds::RunAll(*this);  // for files that other threads have let go of meanwhile
  left.clear();
  DBPlugIn::SendSessionShutdown(mSessionId);
  // The application has not finished it.
  if (WritingHibernationFile() && !mHibernation->isOfLast) DeleteHibernationState(true);
  bool const goesOn = mHibernation && mHibernation->isSaved && HasHibernationState();  // in another process
  if (!goesOn) DeleteTempSessionDirectory();
  SessionFolders::LetGo(mSessionId);
}

unistring DBSession::GetShortSessionName() const { return mName.substr(0, mName.find(kSecondPart)); }
std::uint64_t DBSession::GetMinDiskSpaceForWrites() noexcept { return DBLockMgr::sMinDiskSpaceForWrites; }
void DBSession::SetMinDiskSpaceForWrites(std::uint64_t bytes) noexcept {
  DBLockMgr::sMinDiskSpaceForWrites = bytes;
}

// --- Lookups -----------------------------------------------------------------------------------------------

std::vector<std::shared_ptr<DBFileUser>> DBSession::GetAllFileUsers() const {
  std::vector<std::shared_ptr<DBFileUser>> all = mFileUsers.GetCopy();
  sPutOut.ForEach([&](DBFileUser const& fileUser, std::weak_ptr<DBFileUser> const& pointer) {
    if (std::shared_ptr<DBFileUser> own = &fileUser.mSession == this ? pointer.lock() : nullptr)
      all.push_back(std::move(own));
    return true;
  });
  return all;
}

bool DBSession::IsFileOpen(DBFile const* file) {
  bool found = false;
  sDBFileList.ForEach([&](DBFile* open) { return !(found = open == file); });
  return found;
}

DBSession* DBSession::GetSessionFromID(std::uint32_t id) {
  LockMutex const lock(sNumbersMutex);
  auto const found = sSessionsByNumber.find(id);
  return found != sSessionsByNumber.end() ? found->second : nullptr;
}

bool DBSession::VisitSession(std::uint32_t id, std::function<void(DBSession&)> const& visit) {
  LockMutex const lock(sNumbersMutex);
  DBSession* const session = GetSessionFromID(id);
  if (session) visit(*session);
  return session != nullptr;
}

bool DBSession::VisitFileUser(std::int32_t fileSerial,
                              std::function<void(DBFileUser const&)> const& visit) const {
  bool found = false;
  mFileUsers.ForEach([&](DBFileUser const& fileUser, auto const&) {
    if (fileUser.GetSerialNumber() != fileSerial) return true;
    visit(fileUser);
    return !(found = true);
  });
  return found;
}

std::shared_ptr<DBFileUser> DBSession::GetFileUserRefFromID(std::int32_t fileSerial) const {
  std::shared_ptr<DBFileUser> found;
  mFileUsers.ForEach([&](DBFileUser const& fileUser, std::weak_ptr<DBFileUser> const& pointer) {
    if (fileUser.GetSerialNumber() == fileSerial) found = pointer.lock();
    return !found;
  });
  return found;
}

std::shared_ptr<DBFileUser> DBSession::GetFileUserRefFromHostID(std::int32_t hostId,
                                                                RCConnection const* host) const {
  std::int32_t const serial = GetSerialFromHostID(hostId, host);
  return serial != 0 ? GetFileUserRefFromID(serial) : nullptr;
}

std::int32_t DBSession::GetSerialFromHostID(std::int32_t hostId, RCConnection const* host) const {
  std::int32_t serial = 0;
  mFileUsers.ForEach([&](DBFileUser const& fileUser, std::weak_ptr<DBFileUser> const& pointer) {
    DBFile const* const file = fileUser.GetMainFile();
    if (file && file->GetConnection() == host && file->GetRemoteSerialNumber() == hostId &&
        !pointer.expired())
      serial = fileUser.GetSerialNumber();
    return serial == 0;
  });
  return serial;
}

bool DBSession::HasRemoteFiles() const {
  bool found = false;
  mFileUsers.ForEach([&](DBFileUser const& fileUser, auto const&) { return !(found = fileUser.IsRemote()); });
  return found;
}

// Others ask for it while its session may be closing the file, so they must not hold the file user.
bool DBSession::GetUserNames(std::uint32_t sessionId, std::int32_t fileSerial, unistring& name,
                             unistring& account) {
  bool found = false;
  VisitSession(sessionId, [&](DBSession const& session) {
    found = session.VisitFileUser(fileSerial, [&](DBFileUser const& fileUser) {
      name = session.GetShortSessionName();
      account = fileUser.GetAuthenticationInfo().GetUserNameW();
    });
  });
  return found;
}

std::shared_ptr<DBFileUser> DBSession::GetFileUserRefFromIDs(std::uint32_t sessionId,
                                                             std::int32_t fileSerial) {
  std::shared_ptr<DBFileUser> found;
  VisitSession(sessionId,
               [&](DBSession const& session) { found = session.GetFileUserRefFromID(fileSerial); });
  return found;
}

std::uint32_t DBSession::CountAllNotifications() {
  std::uint32_t count = 0;
  sSessionList.ForEach([&](DBSession* session) {
    if (session->mIsValid) count += session->mNotifications->CountMessages();
    return true;
  });
  return count;
}

std::uint32_t DBSession::CountValidSessions() {
  std::uint32_t count = 0;
  sSessionList.ForEach([&](DBSession* session) {
    count += session->mIsValid && !session->mIsOfEngine;
    return true;
  });
  return count;
}

// --- Closing -----------------------------------------------------------------------------------------------

DBError DBSession::CloseFileUser(std::shared_ptr<DBFileUser>& fileUser) {
  // A session that has ended has closed it.
  if (fileUser && (!fileUser->HasSession() || fileUser->IsOfParent())) fileUser.reset();
  if (!fileUser) return 0;
  if (Opening::Making::Is(*fileUser)) {  // by whoever opens it just now, and gets it after this
    fileUser.reset();
    return kErrorInUse;
  }
  MemoryReserve const reserve;  // the file would stay open, and nobody could close it
  if (mHibernation) std::erase(mHibernation->restored, fileUser);
  auto const result = std::make_shared<DBError>();
  if (!fileUser->mIsDestroyed.exchange(true)) {
    {
      std::lock_guard const lock(sResultsMutex);
      fileUser->mCloseResult = result;
    }
    if (DBError const error = DestroyFileUser(*fileUser); error != 0) {
      fileUser->mIsDestroyed = false;
      return error;
    }
  }
  std::vector<std::shared_ptr<DBFileUser>> released;
  for (std::shared_ptr<DBFileUser> const& other : mFileUsers.GetCopy()) {
    if (other != fileUser) other->TakeReferences(released, fileUser.get());
  }
  released.clear();
  fileUser->TakeReferences(released, nullptr);
  bool const isLast = fileUser.use_count() == 1;
  if (isLast) {
    std::lock_guard const lock(sResultsMutex);
    fileUser->mCloseResult = result;
  } else {
    fileUser->mIsDestroyed = false;  // the work is done again when the last one lets it go
  }
  fileUser.reset();
  if (!released.empty()) CloseUnused(std::move(released));
  return isLast ? *result : DBError(kErrorInUse);
}

namespace {

// Who has the file alone leaves its global values for the next one. Who may not edit records has them for himself.
DBError LeaveGlobals(DBFileUser const& fileUser) {
  DBError result;
  if (!fileUser.IsExclusive()) return result;
  for (DBTableProxy* const table : fileUser.GetTableProxyList()) {
    DBError const error = table->UploadGlobalRecord();
    if (error != kErrorNoRecordAccess) result.Set(error);
  }
  return result;
}

}  // namespace

// Files that were open only because others refer to them, be it in a circle. Those that somebody still has, such as a window, stay until he
// lets go, but whoever refers to them next may be somebody else.
void DBSession::CloseUnused(std::vector<std::shared_ptr<DBFileUser>> candidates) {
  std::map<DBFileUser const*, long> holders;  // besides references
  using FileUsers = std::vector<DBFileUser const*>;
  FileUsers used;
  FileUsers opened;  // by the application
  FileUsers reached;
  auto const has = [](FileUsers const& files, DBFileUser const* wanted) {
    return std::find(files.begin(), files.end(), wanted) != files.end();
  };
  std::vector<std::shared_ptr<DBFileUser>> left;
  {
    std::vector<std::shared_ptr<DBFileUser>> const open = mFileUsers.GetCopy();
    for (auto const& fileUser : open) holders[fileUser.get()] = fileUser.use_count() - 1;
    for (auto const& candidate : candidates) --holders[candidate.get()];
    for (auto const& fileUser : open) {
      for (DBFileUser const* const other : fileUser->GetReferences()) --holders[other];
    }
    for (auto const& [fileUser, count] : holders) {
      if (count > 0) used.push_back(fileUser);
    }
    for (auto const& fileUser : open) {
      if (fileUser->IsValid() && !(fileUser->mOpeningFlags & kOpenForReference))
        opened.push_back(fileUser.get());
    }
    for (auto const& candidate : candidates) reached.push_back(candidate.get());
    for (FileUsers* const files : {&used, &opened, &reached}) {
      for (std::size_t i = 0; i < files->size(); ++i) {
        for (DBFileUser const* const other : (*files)[i]->GetReferences()) {
          if (!has(*files, other)) files->push_back(other);
        }
      }
    }
    for (auto const& fileUser : open) {
      if (has(reached, fileUser.get()) && has(used, fileUser.get()) && !has(opened, fileUser.get()))
        left.push_back(fileUser);
    }
  }
  for (auto const& fileUser : std::exchange(left, {})) {
    static_cast<void>(LeaveGlobals(*fileUser));  // and once more when it is closed
    LockMutex const lock(mOpeningMutex);
    fileUser->mOpeningFlags |= kIsLeft;
  }
  std::sort(candidates.begin(), candidates.end());
  candidates.erase(std::unique(candidates.begin(), candidates.end()), candidates.end());
  for (std::shared_ptr<DBFileUser>& candidate : candidates) {
    if (!has(used, candidate.get())) static_cast<void>(CloseFileUser(candidate));
  }
}

namespace {

// Besides the host's own file user, and those that guests have at it.
bool IsOtherHere(DBFileUser const& fileUser, DBFileUser const& other) {
  return &other != &fileUser && other.IsValid() && !IsUsedForGuests(other);
}

// A guest who takes long to go may still have it, or somebody who asks the host about it. Their sessions are the engine's.
bool IsKeptForGuests(DBFileUser const& fileUser) {
  DBFile const& file = *fileUser.GetMainFile();
  return file.CountFileUsers() > 1 && !file.HasFileUser([&](DBFileUser const& other) {
    return &other != &fileUser && !IsUsedForGuests(other);
  });
}

// Whoever has begun to share a file may have gone while guests were there: then it is the next one's who has it here.
bool EndsSharing(DBFileUser const& fileUser) {
  if (fileUser.InitiatedSharing()) return true;
  if (IsUsedForGuests(fileUser) || !fileUser.IsLocal()) return false;
  DBFile const& file = *fileUser.GetMainFile();
  return DBSharing::Get().HasBegun(file) &&
         !file.HasFileUser([](DBFileUser const& other) { return other.InitiatedSharing(); });
}

}  // namespace

DBError DBSession::DestroyFileUser(DBFileUser& fileUser) {
  if (fileUser.mPauseLock) static_cast<void>(fileUser.Resume());  // others may keep it, and nobody would
  DrainDeferredJobs(fileUser);
  DBSideThread::EndAll(fileUser);
  {
    LockMutex const lock(mOpeningMutex);  // an opening finds the file user before this, or not at all
    fileUser.SetIsValid(false);
  }
  // Where other sessions keep the file it stays shared as long as they have it.
  auto const handsOver = [&](DBFileUser& other) {
    return IsOtherHere(fileUser, other) && (other.mInitiatedSharing = true);
  };
  if (EndsSharing(fileUser) && !fileUser.GetMainFile()->HasFileUser(handsOver)) {
    DBError const error = fileUser.SetShareable(false);
    if (error != 0 && error != kErrorInUse && fileUser.InitiatedSharing()) {
      fileUser.SetIsValid(true);  // it stays open
      return error;
    }
    bool const isKept = IsKeptForGuests(fileUser);
    std::lock_guard const lock(sResultsMutex);
    if (fileUser.mCloseResult && isKept) fileUser.mCloseResult->Set(kErrorInUse);
  }
  if (fileUser.IsExclusive()) {
    DBError const error = LeaveGlobals(fileUser);
    {
      std::lock_guard const lock(sResultsMutex);
      if (fileUser.mCloseResult) fileUser.mCloseResult->Set(error);
    }
    fileUser.ClearThumbnailCaches();
  }
  // Another thread may still read by it, and make fields as it goes: these keep what they know until it lets go.
  if (fileUser.weak_from_this().use_count() > 1) return 0;
  fileUser.FlushCachedMembers();
  if (!fileUser.HasFile() || !fileUser.IsLocal() || fileUser.GetMainFile()->CountFileUsers() >= 2) return 0;
  DBContainerStore::Get().SweepLast(fileUser);  // the job that would do it has been dropped
  if (!(fileUser.GetOpeningFlags() & kOpenWithoutNotingUsage) && fileUser.GetMainFile()->IsDirty())
    NoteUsage(fileUser);
  return 0;
}

// Those that others still hold are tried again after the rest: one file can keep another open.
DBError DBSession::CloseAllFileUsers() {
  DBError lost;  // the others are closed all the same
  for (std::size_t held = 0, before = 0;; before = std::exchange(held, 0)) {
    std::vector<std::shared_ptr<DBFileUser>> open = mFileUsers.GetCopy();
    std::sort(open.begin(), open.end(),
              [](auto const& a, auto const& b) { return a->GetCreateStamp() < b->GetCreateStamp(); });
    for (std::shared_ptr<DBFileUser>& fileUser : open) {
      std::weak_ptr<DBFileUser> const known = fileUser;
      DBFile const* const file = fileUser->GetMainFile();
      DBError const error = CloseFileUser(fileUser);
      bool const isKeptForGuests = known.expired() && IsFileOpen(file);  // nothing is left to be tried again
      if (error == kErrorInUse && !isKeptForGuests) {
        ++held;
      } else if (error != 0 && fileUser) {
        return error;
      } else {
        lost.Set(error);
      }
    }
    if (held == before) break;
  }
  return HasFileUsers() ? DBError(kErrorInUse) : lost;
}

void DBSession::CloseFiles() {
  UnsettledFile::AwaitAll();  // one that is just being opened comes to the list
  {
    LockMutex const questions(gPassPhraseQuestions);
    LockMutex const list(sDBFileListChangeMutex);
    sDBFileList.ForEach([](DBFile* file) {
      if (!file->IsOfParent()) static_cast<void>(file->Close());  // nobody waits for an answer
      return true;
    });
  }
  UnsettledFile::AwaitAll();
}

void DBSession::DisconnectAllFileUsers(bool includeLocal) {
  for (std::shared_ptr<DBFileUser> const& fileUser : mFileUsers.GetCopy()) {
    if (includeLocal || fileUser->IsRemote()) fileUser->Disconnect({}, false);
  }
}

void DBSession::DisconnectFrom(RCConnection& host) {
  for (std::shared_ptr<DBFileUser> const& fileUser : mFileUsers.GetCopy()) {
    if (fileUser->GetMainFile()->GetConnection() == &host) fileUser->DisconnectFromNotify();
  }
  int const application = ApplicationInfo::GetApplicationType();
  if (application < ApplicationInfo::kServer || application == 5) RCConnectionAccess::Get().Disconnect(host);
}

// Two of them on one file would write over each other. So the former is written and let go; its users hear that
// it is closed.
void DBSession::RemoveZombieDatabase(unistring const& baseName) {
  MutexHolder list(sDBFileListChangeMutex);
  std::vector<DBFile*> files;
  sDBFileList.ForEach([&](DBFile* file) {
    if (file->GetPath().GetBasename() == baseName) files.push_back(file);
    return true;
  });
  for (DBFile* const file : files) {
    sDBFileList.AtomicRemoveItem(file);
    static_cast<void>(file->Close());  // who closes it next gets no other answer
  }
  list.Release();
  UnsettledFile::AwaitAll();  // it may be among them
}

void DBSession::DumpDBFiles() {
  if (!gDebugger.IsPrintable(45)) return;
  sDBFileList.ForEach([](DBFile* file) {
    DebugStreamMsg() << "DumpDBFileInfo path:" << file->GetPath().GetUserEntryFormat()
                     << " name:" << file->GetPath().GetName();
    for (auto const& fileUser : file->GetFileUsers())
      DebugStreamMsg() << "   session ID:" << fileUser->GetSessionID();
    DebugStreamMsg() << "************* DumpDBFileInfo ***************";
    return true;
  });
}

// --- Functions for the thread that shows something ---------------------------------------------------------

void DBSession::PerformFunction(std::function<void()> function, bool asynchronous,
                                std::function<bool()> const& condition) {
  TaskHandler::Condition mayRun =
      TaskHandler::GetExecuteFunction(asynchronous ? TaskHandler::kAsynchronous : TaskHandler::kSynchronous);
  if (condition) {
    mayRun = [condition, mayRun](TaskHandler::FunctionType type) { return condition() && mayRun(type); };
  }
  TaskHandler::FunctionList one;
  if (asynchronous) {
    one.emplace_back(std::move(mayRun), std::move(function));
    AddFunctions(std::move(one));
    return;
  }
  auto const task = std::make_shared<std::packaged_task<void()>>(std::move(function));
  std::future<void> const done = task->get_future();
  one.emplace_back(std::move(mayRun), [task] { (*task)(); });
  AddFunctions(std::move(one));
  done.wait();
}

void DBSession::AddFunctions(TaskHandler::FunctionList functions) {
  std::lock_guard const lock(mFunctionsMutex);
  mFunctions.splice(mFunctions.end(), functions);
}

void DBSession::ProcessFunctions(TaskHandler::FunctionType type) {
  if (mProcessingFunctions == 0 && Thread::CurrentThread()->CanPresentUI()) RunFunctions(type);
}

// The others stay in the queue meanwhile: whoever waits for a job within one of them may have to run them first.
void DBSession::RunFunctions(TaskHandler::FunctionType type) {
  struct Processing {
    explicit Processing(std::atomic<std::uint32_t>& depth) : count(depth) { ++count; }
    ~Processing() { --count; }
    std::atomic<std::uint32_t>& count;
  } const processing(mProcessingFunctions);
  std::size_t kept = 0;  // at the front
  std::unique_lock lock(mFunctionsMutex);
  auto const getEndOfKept = [&] {
    return std::next(mFunctions.begin(), static_cast<std::ptrdiff_t>(std::min(kept, mFunctions.size())));
  };
  for (std::size_t left = mFunctions.size(); left > 0 && kept < mFunctions.size(); --left) {
    TaskHandler::FunctionList next;
    next.splice(next.end(), mFunctions, getEndOfKept());
    lock.unlock();
    if (next.front().first(type)) {
      next.front().second();
      next.clear();  // what it holds may queue another one as it goes
    }
    lock.lock();
    if (next.empty()) continue;
    mFunctions.splice(getEndOfKept(), next);
    ++kept;
  }
  mFunctions.splice(mFunctions.end(), mFunctions, mFunctions.begin(), getEndOfKept());
}

// The job at work may have handed functions to the session's thread, which may be this one, and wait for them. In the midst of
// another function only those run for which somebody waits.
void DBSession::DoWhatJobsAskFor() {
  if (mProcessingFunctions == 0) {
    ProcessFunctions(TaskHandler::kBoth);
  } else if (Thread::CurrentThread()->CanPresentUI()) {
    RunFunctions(TaskHandler::kSynchronous);
  }
}

// --- Notifications -----------------------------------------------------------------------------------------

void DBSession::TakeNews() {
  for (std::shared_ptr<DBFileUser> const& fileUser : mFileUsers.GetCopy()) {
    if (DBHost* const host = fileUser->GetHost()) host->TakeNews();
  }
}

// A host works for its guests once a second and with each of their calls, and follows other hosts as they tell.
void DBSession::ProcessNotifications() {
  if (!mIsOfEngine || DBHost::sIsAskedForNews) TakeNews();
  mNotifications->ProcessNotifications(DBNotifications::kSchema | DBNotifications::kCatalogs, false);
  ProcessRecordNotifications();
  // A value may have outlived the transaction after which its host would have heard that nobody here has its container.
  for (std::shared_ptr<DBFileUser> const& fileUser : mFileUsers.GetCopy()) {
    if (fileUser->GetHost()) DBContainerStore::Get().Sweep(*fileUser);
  }
  PurgeTempFile(false);
}

// Table by table. Where one thread does all the work, it gets on with the rest after a second.
bool DBSession::ProcessRecordNotifications() {
  constexpr std::uint64_t kMostMicroseconds = 1000000;
  if (!mRecordNotificationsMutex.TryGrab()) return false;
  struct Release {
    ~Release() { mutex.Release(); }
    ReentrantMutex& mutex;
  } const release{mRecordNotificationsMutex};
  MicroTick const start = MicroTick::CurrentTick();
  bool const isLimited = HBEngine::sEngine && !HBEngine::sEngine->MultithreadedAccess();
  for (std::shared_ptr<DBFileUser> const& fileUser : mFileUsers.GetCopy()) {
    std::vector<std::pair<HBSerialKey<5>, DBTableProxy*>> changed;
    for (DBTableProxy* const table : fileUser->GetTableProxyList()) {
      if (table->HasNotifications()) changed.emplace_back(table->GetTableKey(), table);
    }
    for (auto const& [key, table] : changed) {
      if (fileUser->FindTableProxy(key) != table) continue;  // who heard of another one has destroyed it
      table->ProcessNotifications();
      if (isLimited && start.DiffCurrentMicroSecs() >= kMostMicroseconds) return false;
    }
  }
  return true;
}

void DBSession::ProcessMessages() {
  if (DBHost::sIsAskedForNews) TakeNews();
  mNotifications->ProcessNotifications(DBNotifications::kMessages, false);
  while (std::unique_ptr<Msg> const message{mSubjects.TryGetMsg()})
    static_cast<SubjectMsg&>(*message).GetSubject().Notify();
}

// --- The session's folder ----------------------------------------------------------------------------------

namespace {

unistring FolderName(std::uint32_t sessionId) {
  std::uint64_t const number =
      std::uint64_t{sessionId} * 10 + static_cast<std::uint64_t>(ApplicationInfo::GetApplicationType());
  return u"S" + ToDigits(number);
}

}  // namespace

unistring DBSession::GetServerURLHostHint(DBFileUser const& fileUser) const {
  return fileUser.GetMainFile() ? fileUser.GetMainFile()->GetPath().GetPathElement(1) : unistring();
}

Directory const& DBSession::GetTempSessionDirectory() const {
  auto const make = [this] {
    return mTempFolder.Create() == 0 && SessionFolders::Hold(mSessionId, mTempFolder);
  };
  if (mTempFolder.IsSet() && (mTempFolder.Exists() || make())) return mTempFolder;
  unistring const name = FolderName(mSessionId);
  for (int suffix = 0; suffix <= 999; ++suffix) {
    mTempFolder = Directory::GetTemporaryDirectory();
    mTempFolder.SetToChild(suffix == 0 ? name : unistring(name + u"." + ToDigits(suffix)));
    if (make()) break;
  }
  return mTempFolder;
}

void DBSession::DeleteTempSessionDirectory() const {
  if (!mTempFolder.IsSet()) return;
  static_cast<void>(mTempFolder.DeleteAll());
  mTempFolder = Directory();
  SessionFolders::LetGo(mSessionId);
}

// Its own, and those that sessions of its number have left in other processes.
void DBSession::DeleteAllTempSessionDirectories() const {
  unistring const name = FolderName(mSessionId);
  Directory const parent = Directory::GetTemporaryDirectory();
  for (Directory::Entry const& entry :
       parent.EnumerateContents([](Directory::Entry const& entry) { return entry.isFolder; })) {
    if (entry.name != name && !entry.name.starts_with(name + u".")) continue;
    Directory folder = parent;
    folder.SetToChild(entry.name);
    if (mTempFolder.IsSet() && folder.GetPath() == mTempFolder.GetPath()) {
      DeleteTempSessionDirectory();
    } else {
      SessionFolders::DeleteIfLeft(folder);
    }
  }
}

}  // namespace Velmar
