#include "NetHostSession.h"

#include "DBSessionInfo.h"
#include "NetHostInternalFileUser.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "support/Debug.h"
#include "support/ForkLock.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// --- The one session of the process ------------------------------------------------------------------------

namespace {

std::mutex sHostMutex;
ForkLock const sHostAtFork{sHostMutex};
auto& sHost =
    *new std::shared_ptr<NetHostSession>;  // its files ask for it until they are closed, also after an exit()

}  // namespace

std::shared_ptr<NetHostSession> DBSession::GetNetHostSession(bool create) {
  std::lock_guard const lock(sHostMutex);
  if (create && !sHost) sHost = std::make_shared<NetHostSession>();
  return sHost;
}

void DBSession::SetNetHostSession(std::shared_ptr<NetHostSession> session) {
  static_cast<void>(DeleteNetHostSession());
  std::lock_guard const lock(sHostMutex);
  sHost.swap(session);
}

bool DBSession::DeleteNetHostSession() {
  std::shared_ptr<NetHostSession> last;
  std::lock_guard const lock(sHostMutex);
  if (!sHost || sHost->HasFileUsers()) return false;
  last.swap(sHost);
  return true;
}

// --- Life --------------------------------------------------------------------------------------------------

NetHostSession::NetHostSession()
    : DBSession(DBAuthenticationInfo(DBAuthenticationInfo::kDefaultAdministrator)),
      mIndex(std::make_unique<GuestIndex>(*this)) {
  mIsOfHost = true;
  SetOfEngine();
  SetSessionName(RCNetworkStack::Get().GetHostName());
}

NetHostSession::~NetHostSession() = default;

DBError NetHostSession::CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                                             std::shared_ptr<DBFileUser>& fileUser) {
  fileUser =
      DBFileUser::Initialize(std::make_unique<NetHostInternalFileUser>(*this, file, std::move(tempFile)));
  return 0;
}

bool NetHostSession::HasConnections() const { return mIndex->HasConnections(); }

// --- Once a second -----------------------------------------------------------------------------------------

void NetHostSession::ProcessNotifications() {
  constexpr std::uint32_t kFlushSeconds = 60;
  if (!mProcessing.WriterTryGrab()) return;
  struct Release {
    ~Release() { lock.WriterRelease(); }
    SharingLock& lock;
  } const release{mProcessing};
  DBSession::ProcessNotifications();
  ProcessMessages();
  if (mLastFlush.DiffCurrentSecs() >= kFlushSeconds) {
    mLastFlush = Tick::CurrentTick();
    for (auto const& file : mIndex->GetFiles()) file->FlushBadAttempts(false);
  }
  mIndex->RemoveLost();
}

void NetHostSession::StopNotificationProcessing::Grab() {
  if (mGrabbed) return;
  mGrabbed = GetNetHostSession(false);
  if (mGrabbed) mGrabbed->mProcessing.ReaderGrab();
}

void NetHostSession::StopNotificationProcessing::Release() {
  if (!mGrabbed) return;
  mGrabbed->mProcessing.ReaderRelease();
  mGrabbed.reset();
}

// --- Files that could not be opened ------------------------------------------------------------------------

// Guests have numbers of their own for what is wrong with a file of their host.
void NetHostSession::SetFileLastError(unistring const& name, int error) {
  static auto const& kForGuests =
      *new std::map<int, int>{{kErrorOutOfMemory, kErrorHostHasNoRoom},
                              {kErrorNoTempFile, kErrorHostHasNoRoom},
                              {kErrorCannotOpenReadOnly, kErrorHostCannotOpenReadOnly},
                              {kErrorNeedsRecovery, kErrorHostNeedsRecovery},
                              {kErrorOtherVersion, kErrorHostHasOtherVersion},
                              {kErrorCannotConvert, kErrorHostHasOtherVersion},
                              {2017, kErrorHostHasOtherVersion},
                              {kErrorNotADatabase, kErrorHostHasNoDatabase},
                              {kErrorTooManyGuests, kErrorHostHasTooManyGuests},
                              {kErrorBadLanguageOptions, kErrorHostHasBadLanguage},
                              {kErrorPermission, kErrorHostHasNoPermission},
                              {kErrorKeyMissing, kErrorHostHasNoKey}};
  std::lock_guard const lock(mErrorsMutex);
  if (error == 0 || error == kErrorDoesNotExist) {
    mFileErrors.erase(name);
    return;
  }
  auto const found = kForGuests.find(error);
  mFileErrors[name] = found != kForGuests.end() ? found->second : error;
}

// Guests leave the extension out. The first one that there is counts, the engine's own before others.
int NetHostSession::GetFileLastError(unistring const& name) const {
  std::lock_guard const lock(mErrorsMutex);
  if (auto const found = mFileErrors.find(name); found != mFileErrors.end()) return found->second;
  unistring const extension = HBEngine::sEngine->GetDefaultExtension();
  if (name.ends_with(extension)) return 0;
  if (auto const found = mFileErrors.find(name + extension); found != mFileErrors.end()) return found->second;
  unistring const begin = name + u".";
  auto const found = mFileErrors.lower_bound(begin);
  return found != mFileErrors.end() && found->first.starts_with(begin) ? found->second : 0;
}

// --- Closing files that have guests ------------------------------------------------------------------------

DBError NetHostSession::PolitelyCloseFileUser(std::shared_ptr<DBFileUser>& fileUser, unistring const& message,
                                              std::uint16_t value, bool flag, bool abort) {
  if (!fileUser) return kErrorNotPossible;
  if (abort) fileUser->SetAboutToClose();
  std::int32_t const file = fileUser->GetSerialNumber();
  DBError const error = fileUser->GetSession().CloseFileUser(fileUser);
  if (fileUser && (error == kErrorHasGuests || (abort && error != 0))) {
    for (auto const& guest : mIndex->GetGuests(file))
      guest->Tell(flag ? 80 : 64, GetShortSessionName(), message, value);
  } else {
    DebugPrint(58) << "PolitelyCloseFileUser: guest not notified, abortInProg " << (abort ? "T" : "F")
                   << ", error " << error.GetCode();
  }
  return error;
}

DBError NetHostSession::SendDisconnect(DBFileUser& fileUser, unistring const& message, bool quick) {
  if (!fileUser.IsShared()) return 0;
  std::int32_t const file = fileUser.GetSerialNumber();
  GuestIndex::Closing const closing(*mIndex, file);
  for (auto const& guest : mIndex->GetGuests(file))
    guest->Tell(quick ? 112 : 96, GetShortSessionName(), message, 0);
  // Also for those who are going already and can't be told any more.
  if (!mIndex->WaitUntilLeft(file, quick ? 2500 : 5000)) {
    for (auto const& guest : mIndex->GetGuests(file)) {
      mIndex->Remove(guest->GetId(), quick);
      if (quick && !mIndex->IsKnown(guest->GetConnection())) guest->GetConnection().Disconnect();
    }
    static_cast<void>(mIndex->WaitUntilLeft(file, 1000));  // who goes by himself at this moment
  }
  ProcessNotifications();
  return fileUser.SetShareable(false);
}

DBError NetHostSession::ForceCloseFileUser(std::shared_ptr<DBFileUser>& fileUser, unistring const& message,
                                           bool quick) {
  if (!fileUser) return kErrorNotPossible;
  fileUser->Disconnect(message, quick);
  return fileUser->GetSession().CloseFileUser(fileUser);
}

// --- Summaries ---------------------------------------------------------------------------------------------

bool NetHostSession::GetAllowSummaryDisable() const { return DBSessionInfo::Get().allowSummaryDisable; }
void NetHostSession::SetAllowSummaryDisable(bool allow) { DBSessionInfo::Get().allowSummaryDisable = allow; }
bool NetHostSession::GetSummariesEnabled() const { return DBSessionInfo::Get().summariesEnabled; }
void NetHostSession::SetSummariesEnabled(bool enabled) { DBSessionInfo::Get().summariesEnabled = enabled; }
std::uint8_t NetHostSession::GetSummaryOpDefault() const { return DBSessionInfo::Get().summaryOpDefault; }
void NetHostSession::SetSummaryOpDefault(std::uint8_t op) { DBSessionInfo::Get().summaryOpDefault = op; }
bool NetHostSession::GetCacheNaNSummaries() const { return DBSessionInfo::Get().cacheNaNSummaries; }
void NetHostSession::SetCacheNaNSummaries(bool cache) { DBSessionInfo::Get().cacheNaNSummaries = cache; }

}  // namespace Velmar
