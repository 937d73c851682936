#include "DBPlugIn.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <mutex>

#include "support/ApplicationInfo.h"
#include "support/Clock.h"
#include "support/Debug.h"
#include "support/Directory.h"
#include "support/Thread.h"
#include "vaultine/plugins/DBPlugIns.h"
#include "vaultine/plugins/FaultGuard.h"
#include "vaultine/plugins/PlugInExchange.h"
#include "vaultine/plugins/PlugInSignature.h"

namespace Velmar {

namespace {

// Those that were added, in the order of their names. Never freed: threads that end late may still ask.
struct Registry {
  std::mutex mutex;
  std::vector<std::shared_ptr<DBPlugIn>> list;
};
Registry& GetRegistry() {
  static auto* const registry = new Registry;
  return *registry;
}

std::filesystem::path GetNativePath(UniversalPath const& path) {
  std::string text = path.StdioPath();
  while (text.size() > 1 && text.back() == '/') text.pop_back();
  return text;
}
UniversalPath GetUniversal(std::filesystem::path const& path) {
  return UniversalPath(unistring::FromUTF8(path.string()));
}
std::filesystem::path SignatureOf(std::filesystem::path const& plugIn) {
  return PlugInSignature::GetPath(plugIn.string());
}
// Where one that was replaced is kept.
std::filesystem::path GetSaved(std::filesystem::path const& plugIn) {
  return plugIn.parent_path() / "Saved" / plugIn.filename();
}
bool IsSaved(std::filesystem::path const& added, std::filesystem::path const& plugIn) {
  std::error_code isMissing;
  return std::filesystem::equivalent(added, GetSaved(plugIn), isMissing);
}
// Each takes the other's place; one of them may be missing.
void SwapPlaces(std::filesystem::path const& a, std::filesystem::path const& b, std::error_code& error) {
  bool const isThere = std::filesystem::exists(a, error);
  if (!std::filesystem::exists(b, error)) {
    if (isThere) std::filesystem::rename(a, b, error);
  } else if (!isThere) {
    std::filesystem::rename(b, a, error);
  } else if (::renameat2(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str(), RENAME_EXCHANGE) != 0) {
    error.assign(errno, std::generic_category());
  }
}
// That of a bundle lies within.
void CopySignature(std::filesystem::path const& from, std::filesystem::path const& to,
                   std::error_code& error) {
  std::filesystem::remove(SignatureOf(to), error);
  if (!error && std::filesystem::exists(SignatureOf(from), error))
    std::filesystem::copy_file(SignatureOf(from), SignatureOf(to), error);
}
DBError AsError(std::error_code const& code) {
  if (!code) return 0;
  return code == std::errc::no_such_file_or_directory ? kErrorDoesNotExist
         : code == std::errc::permission_denied       ? kErrorPermission
                                                      : kErrorReadWrite;
}
std::string GetName(QuadChar const& id) {
  std::string name;
  for (int i = 0; i < 4; ++i) name += static_cast<char>(id.GetValue() >> 8 * i);
  return name;
}

}  // namespace

SharingLock DBPlugIn::sPluginCallLock;
std::atomic<bool> DBPlugIn::sPlugInNeedIdle{false};
std::atomic<bool> DBPlugIn::sPlugInNeedNotify{false};

// --- The registry ------------------------------------------------------------------------------------------

// No call is made while the registry is locked: walkers have a copy.
DBPlugIn::List DBPlugIn::GetList() {
  Registry& registry = GetRegistry();
  std::lock_guard const lock(registry.mutex);
  return registry.list;
}

std::size_t DBPlugIn::Count() { return GetList().size(); }
DBPlugIn* DBPlugIn::Get(std::size_t index) {
  List const list = GetList();
  return index < list.size() ? list[index].get() : nullptr;
}

DBPlugIn* DBPlugIn::FindPlugIn(QuadChar const& id) {
  for (auto const& plugIn : GetList()) {
    if (plugIn->mId == id) return plugIn.get();
  }
  return nullptr;
}

DBPlugIn* DBPlugIn::FindPlugIn(UniversalPath const& path) {
  for (auto const& plugIn : GetList()) {
    if (plugIn->mPath == path) return plugIn.get();
  }
  return nullptr;
}

DBPlugIn::State DBPlugIn::GetPlugInStatus(QuadChar const& id) {
  for (auto const& plugIn : GetList()) {
    if (plugIn->mId == id) return plugIn->GetStatus();
  }
  return kNoPlugIn;
}

bool DBPlugIn::GetPlugInDetails(QuadChar const& id, sDetails& details) {
  for (auto const& plugIn : GetList()) {
    if (!(plugIn->mId == id)) continue;
    plugIn->GetDetails(details);
    return true;
  }
  return false;
}

void DBPlugIn::GetDetails(sDetails& details) const {
  details = {mId, GetStatus(), mPath, GetString(kNameString), GetString(kNameString + 1)};
}

DBPlugIn* DBPlugIn::AddPlugIn(UniversalPath const& path, int flags, DBError* error) {
  DBError ignored;
  DBError& result = error ? *error : ignored;
  std::shared_ptr<DBPlugIn> const added(new DBPlugIn(path));
  result = added->Load(flags);
  if (result != 0) return nullptr;
  List const list = GetList();
  auto const same =
      std::find_if(list.begin(), list.end(), [&](auto const& plugIn) { return plugIn->mId == added->mId; });
  if (same != list.end()) {
    // The same file stays where it is, and so does one that would be moved over the added.
    bool const movesFile =
        !((*same)->mPath == path) && !IsSaved(GetNativePath(path), GetNativePath((*same)->mPath));
    if ((flags & kReplace) && (*same)->GetStatus() == kEnabled) PlugInExchange::Begin(added->mId);
    if (!(flags & kReplace) || !RemovePlugIn(*same, movesFile)) {
      DebugPrint(kShowsPlugIns) << "AddPlugin found duplicate, id " << GetName(added->mId) << " for "
                                << path.GetCommandLineFormat();
      result = DBError(DBFileError(kErrorCannotLoadPlugIn, Error(kErrorCannotLoadPlugIn), path,
                                   unistring(u"Plug-in with duplicate id already loaded")));
      return nullptr;
    }
  }
  Registry& registry = GetRegistry();
  std::lock_guard const lock(registry.mutex);
  auto const place = std::find_if(registry.list.begin(), registry.list.end(), [&](auto const& plugIn) {
    return plugIn->GetString(kNameString).CaseInsensitiveCompare(added->GetString(kNameString)) > 0;
  });
  registry.list.insert(place, added);
  return added.get();
}

bool DBPlugIn::RemovePlugIn(std::shared_ptr<DBPlugIn> const& plugIn, bool backup) {
  State const former = plugIn->GetStatus();
  if (plugIn->SetStatus(kDisabled) != 0) return false;
  UniversalPath moved;
  if (backup && BackupOldPlugIn(plugIn->mPath, moved) != 0) {
    static_cast<void>(plugIn->SetStatus(former, plugIn->mLoadFlags & kSkipSignature));  // it is where it was
    return false;
  }
  Registry& registry = GetRegistry();
  std::lock_guard const lock(registry.mutex);
  std::erase(registry.list, plugIn);
  return true;
}

bool DBPlugIn::RemovePlugIn(UniversalPath const& path) {
  bool isRemoved = false;
  for (auto const& plugIn : GetList()) {
    if (!isRemoved && plugIn->mPath == path) isRemoved = RemovePlugIn(plugIn, false);
  }
  DebugPrint(kShowsPlugIns) << "RemovePlugin result " << int{isRemoved} << " for "
                            << path.GetCommandLineFormat();
  return isRemoved;
}

// A plug-in that can't be disabled keeps its record until the call into it returns.
void DBPlugIn::ShutdownAll() {
  for (auto const& plugIn : GetList()) {
    if (plugIn->SetStatus(kDisabled) == 0) continue;
    DebugPrint(kShowsPlugIns)
        << "Can't disable plugin during shutdown, probably we are executing code inside the plugin";
    static auto* const kept = new List;
    kept->push_back(plugIn);
  }
  {
    Registry& registry = GetRegistry();
    std::lock_guard const lock(registry.mutex);
    registry.list.clear();
  }
  FindWants();
}

// --- Files -------------------------------------------------------------------------------------------------

DBError DBPlugIn::BackupOldPlugIn(UniversalPath const& path, UniversalPath& backup) {
  std::filesystem::path const file = GetNativePath(path);
  std::error_code error;
  if (!std::filesystem::exists(file, error)) return 0;
  std::filesystem::path const kept = GetSaved(file);
  backup = GetUniversal(kept);
  std::filesystem::remove_all(kept, error);
  if (!error) std::filesystem::create_directories(kept.parent_path(), error);
  if (!error) CopySignature(file, kept, error);
  if (!error) std::filesystem::rename(file, kept, error);
  return AsError(error);
}

DBError DBPlugIn::UpdatePlugIn(UniversalPath const& path, unistring const& newName, int flags) {
  std::filesystem::path const old = GetNativePath(path);
  std::filesystem::path const added = old.parent_path() / newName.ToUTF8();
  State status = kEnabled;
  DBPlugIn const* const present = FindPlugIn(path);
  int formerFlags = 0;
  if (present) {
    status = present->GetStatus();
    formerFlags = present->mLoadFlags & kSkipSignature;
  }
  std::error_code failure;
  if (newName.empty() || !std::filesystem::exists(added, failure)) return kErrorDoesNotExist;
  // A call may never return, or be the one within which this happens. Nobody else is kept from his functions meanwhile.
  constexpr std::uint32_t kLongest = 3000;
  auto const remove = [&] {
    if (!sPluginCallLock.IsFree()) return false;
    if (!present) return true;
    if (status == kEnabled) PlugInExchange::Begin(present->mId);
    return RemovePlugIn(path);
  };
  for (Tick const begin = Tick::CurrentTick(); !remove(); Thread::Sleep(1)) {
    if (begin.DiffCurrentmSecs() >= kLongest) return kErrorNotAvailable;
  }
  auto const add = [&](int addFlags) {
    DBError error;
    DBPlugIn* const plugIn = AddPlugIn(path, addFlags, &error);
    // Somebody had wanted to enable one that refused it.
    return plugIn ? plugIn->SetStatus(status == kRefused ? kEnabled : status, addFlags) : error;
  };
  UniversalPath backup;
  bool const isSaved = IsSaved(added, old);  // somebody goes back to the former one
  auto const exchange = [&] {
    SwapPlaces(old, added, failure);
    if (!failure) SwapPlaces(SignatureOf(old), SignatureOf(added), failure);
  };
  if (isSaved) {
    backup = GetUniversal(added);
    exchange();
  } else if (DBError const error = BackupOldPlugIn(path, backup); error != 0) {
    if (present) static_cast<void>(add(formerFlags));  // it is where it was
    return error;
  } else {
    std::filesystem::rename(added, old, failure);
    // Where it has none beside it, its own may lie there already.
    if (!failure && std::filesystem::exists(SignatureOf(added), failure))
      std::filesystem::rename(SignatureOf(added), SignatureOf(old), failure);
  }
  DBError error = AsError(failure);
  if (error == 0) error = add(flags | kReplace);
  if (error == 0 || backup.GetName().empty()) return error;
  // The old one comes back, and with it what it was.
  RemovePlugIn(path);
  if (isSaved) {
    exchange();
  } else {
    std::filesystem::remove_all(old, failure);
    CopySignature(GetNativePath(backup), old, failure);
    std::filesystem::rename(GetNativePath(backup), old, failure);
  }
  static_cast<void>(add(formerFlags));  // the first error counts
  return error;
}

// --- Enabling ----------------------------------------------------------------------------------------------

DBError DBPlugIn::SetStatus(State wanted, int flags) {
  DBError error;
  if (GetStatus() != wanted) {
    if (wanted == kEnabled) error = Enable(flags);
    if (wanted == kDisabled) error = Disable();
  }
  if (GetStatus() == kEnabled) PlugInExchange::End(mId);  // also when it could not be disabled
  FindWants();
  return error == 0 && GetStatus() != wanted ? DBError(kErrorNotAvailable) : error;
}

DBError DBPlugIn::Enable(int flags) {
  constexpr std::int64_t kLeastAccepted = 4;
  constexpr std::int64_t kMostAccepted = 255;
  State const former = GetStatus();
  DBError const error = Load(flags);
  mWasEnabled = error == 0;
  if (error == 0 && mWantsInit) {
    unistring const version = ApplicationInfo::GetVersionString();
    std::int64_t const result =
        MakeCall(kInit, 0, static_cast<std::uint8_t>(ApplicationInfo::GetApplicationType()),
                 reinterpret_cast<std::intptr_t>(version.c_str()));
    mStatus = result >= kLeastAccepted && result <= kMostAccepted ? kEnabled : kRefused;
    DebugPrint(kShowsPlugIns) << "PlugInSetEnabled mStatus " << GetStatus() << ", results " << result
                              << ", initializing plugin " << mPath.GetCommandLineFormat();
  } else if (error == 0) {
    mStatus = kEnabled;
    DebugPrint(kShowsPlugIns) << "PlugInSetEnabled enabled " << mPath.GetCommandLineFormat();
  }
  if (GetStatus() != kEnabled && !Unload()) mStatus = former;
  return error;
}

// Once it was told to shut down it is disabled, even if its code must stay for a call that began meanwhile.
DBError DBPlugIn::Disable() {
  if (!sPluginCallLock.IsFree()) return kErrorNotAvailable;
  mStatus = kDisabled;
  DebugPrint(kShowsPlugIns) << (mWantsInit ? "PlugInSetEnabled shut down plugin "
                                           : "PlugInSetEnabled disabled ")
                            << mPath.GetCommandLineFormat();
  if (mWantsInit) MakeCall(kShutdown);
  Unload();
  return 0;
}

void DBPlugIn::FindWants() {
  bool idle = false;
  bool notifications = false;
  for (auto const& plugIn : GetList()) {
    bool const isEnabled = plugIn->GetStatus() == kEnabled;
    idle = idle || (isEnabled && plugIn->mWantsIdle);
    notifications = notifications || (isEnabled && plugIn->mWantsNotifications);
  }
  sPlugInNeedIdle = idle;
  sPlugInNeedNotify = notifications;
}

// --- Calls -------------------------------------------------------------------------------------------------

class DBPlugIn::Turn {
public:
  Turn(DBPlugIn& plugIn, std::int32_t milliseconds)
      : isWithin(plugIn.mCaller == std::this_thread::get_id()),
        hasCome(isWithin || plugIn.mTurns.P(milliseconds)),
        mPlugIn(plugIn) {
    if (hasCome) mPlugIn.mCaller = std::this_thread::get_id();
  }
  ~Turn() {
    if (isWithin || !hasCome) return;
    mPlugIn.mCaller = std::thread::id();
    mPlugIn.mTurns.V();
  }
  bool const isWithin;  // a call of the same thread
  bool const hasCome;

private:
  DBPlugIn& mPlugIn;
};

// A call that never returns keeps only its own plug-in's block: others give up on that after a while, and the
// background thread at once.
std::int64_t DBPlugIn::MakeCall(CallCode code, std::uint8_t a, std::uint8_t b, std::int64_t parameter1,
                                std::int64_t parameter2, std::int64_t before) {
  constexpr std::int32_t kPatience = 2000;
  if (!PrepareExecutePlugin()) return kErrorNoFunction;
  if (mIsLeaving) {
    FinishExecutePlugin();
    return kErrorNoFunction;
  }
  std::int64_t result = kErrorNoFunction;
  if (Turn const turn(*this, code == kIdle ? 0 : kPatience); turn.hasCome) {
    DBPlugInCallBlock const outer = mCall;
    mCall.result = kErrorNoFunction;
    if (mCall.library) {
      mCall.code = code;
      mCall.a = a;
      mCall.b = b;
      mCall.parameter1 = parameter1;
      mCall.parameter2 = parameter2;
      mCall.result = before;
      if (mCall.entry && !RunGuarded([this] { mCall.entry(&mCall); })) mCall.result = kErrorPlugInFailed;
    }
    result = mCall.result;
    if (turn.isWithin) mCall = outer;
  }
  FinishExecutePlugin();
  return result;
}

void DBPlugIn::DoApplicationPreferences() {
  if (GetStatus() == kEnabled) MakeCall(kPreferences);
}

void DBPlugIn::IdleAll(std::uint8_t level, std::uint32_t session) {
  constexpr std::uint8_t kWhenNothingHappens = 4;
  if (!sPlugInNeedIdle) return;
  for (auto const& plugIn : GetList()) {
    if (Thread::CurrentThread()->IsTerminated()) return;  // the engine may have ended during a call
    if (plugIn->GetStatus() == kEnabled && plugIn->mWantsIdle)
      plugIn->MakeCall(kIdle, level == kWhenNothingHappens, level, session);
  }
}

void DBPlugIn::SendNotifications(CallCode code, std::uint32_t session, std::int32_t file) {
  if (!sPlugInNeedNotify) return;
  for (auto const& plugIn : GetList()) {
    if (plugIn->GetStatus() == kEnabled && plugIn->mWantsNotifications)
      plugIn->MakeCall(code, 1, 0, session, file);
  }
}
void DBPlugIn::SendSessionShutdown(std::uint32_t session) { SendNotifications(kSessionShutdown, session, 0); }
void DBPlugIn::SendFileShutdown(std::uint32_t session, std::int32_t file) {
  SendNotifications(kFileShutdown, session, file);
}

}  // namespace Velmar
