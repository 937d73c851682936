#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "DBExternalFunctions.h"
#include "support/Locks.h"
#include "support/Path.h"

namespace Velmar {

// What the engine hands to a plug-in's QNExternCallProc, and the only thing that it does. Plug-ins read and
// write it in place.
struct [[gnu::packed]] DBPlugInCallBlock {
  std::uint8_t version = 60;
  std::uint8_t reserved = 0;
  std::int16_t loadedMark = -1;  // 0 while its library is loaded
  void (*entry)(DBPlugInCallBlock*) = nullptr;
  std::uint8_t reserved2 = 0;
  std::uint8_t code = 0;
  std::uint8_t a = 0;
  std::uint8_t b = 0;
  std::int64_t parameter1 = 0;
  std::int64_t parameter2 = 0;
  void* library = nullptr;
  std::int64_t result = 0;
  std::int64_t reserved3 = 0;
  std::int16_t (*startScript)(Text const*, Text const*, std::uint8_t, DBData*) = nullptr;
  std::int16_t (*currentEnvironment)(DBExpressionEnv*) = nullptr;
};
static_assert(sizeof(DBPlugInCallBlock) == 72);

// A library outside the engine that adds functions to formulas, and steps to scripts. The application adds,
// enables and removes them, on one thread at a time; any thread may call them. Functions wait only while another copy takes the place of an
// enabled one, until that is enabled, for some seconds at most. Whoever calls holds no lock but that which keeps its code in memory.
class VELMAR_EXPORT DBPlugIn {
public:
  enum State : std::int32_t { kNoPlugIn = -1, kDisabled = 0, kEnabled = 1, kRefused = 2 };
  enum Flags : int { kReplace = 1, kSkipSignature = 2 };
  using DocPrefType = std::uint32_t;
  using Function = DBExternalFunctions::Callback;
  using StartScript = decltype(DBPlugInCallBlock::startScript);
  using CurrentEnvironment = decltype(DBPlugInCallBlock::currentEnvironment);
  struct sDetails {
    QuadChar id;
    State status = kNoPlugIn;
    UniversalPath path;
    unistring name;
    unistring description;
  };

  ~DBPlugIn();
  DBPlugIn(DBPlugIn const&) = delete;
  DBPlugIn& operator=(DBPlugIn const&) = delete;

  // Loads a plug-in, which then is disabled. Errors: 1550, with a DBFileError that tells why.
  static DBPlugIn* AddPlugIn(UniversalPath const& path, int flags, DBError* error = nullptr);
  static bool RemovePlugIn(UniversalPath const& path);
  // Puts a new copy, which lies beside it with its signature, in the place of an installed one. On a failure the old one is back.
  static DBError UpdatePlugIn(UniversalPath const& path, unistring const& newName, int flags);
  static DBError BackupOldPlugIn(UniversalPath const& path, UniversalPath& backup);
  static bool IsPluginFile(UniversalPath const& path);
  // These stay until the plug-in is removed.
  static std::size_t Count();
  static DBPlugIn* Get(std::size_t index);
  static DBPlugIn* FindPlugIn(QuadChar const& id);
  static DBPlugIn* FindPlugIn(UniversalPath const& path);
  static State GetPlugInStatus(QuadChar const& id);
  static bool GetPlugInDetails(QuadChar const& id, sDetails& details);

  // 3: it can't be brought there now; a call into some plug-in may be running.
  DBError SetStatus(State wanted, int flags = 0);
  State GetStatus() const noexcept { return mStatus.load(std::memory_order_acquire); }
  QuadChar GetID() const noexcept { return mId; }
  unistring const& GetString(int id) const { return mStrings.at(static_cast<std::size_t>(id - kNameString)); }
  UniversalPath const& GetUniversalPath() const noexcept { return mPath; }
  UniversalPath const& GetResolvedUniversalPath() const noexcept { return mLibraryPath; }
  DocPrefType WhichDocPrefType() const noexcept { return mPreferencesType; }
  bool HasAppConfigButton() const noexcept { return mHasPreferences; }
  void DoApplicationPreferences();
  void GetDetails(sDetails& details) const;

  static bool HasIdlers() noexcept { return sPlugInNeedIdle; }
  static void IdleAll(std::uint8_t level, std::uint32_t session);
  static void SendSessionShutdown(std::uint32_t session);
  static void SendFileShutdown(std::uint32_t session, std::int32_t file);
  static void ShutdownAll();

  // For an application's own work with a plug-in. They never wait.
  static bool PrepareExecutePlugin() noexcept { return sPluginCallLock.ReaderTryGrab(); }
  static void FinishExecutePlugin() noexcept { sPluginCallLock.ReaderRelease(); }
  static bool PrepareUnloadPlugin() noexcept { return sPluginCallLock.WriterTryGrab(); }
  static void FinishUnloadPlugin() noexcept { sPluginCallLock.WriterRelease(); }

  // For plug-ins, while they are enabled. Errors: 1210 it is there already, 14 impossible bounds, 1208 there
  // is none, 4 it can't be called now, 4101 it crashed. Where it crashes amid the allocation of memory the process ends: everybody would wait
  // for what it has left locked there. So it does where it crashes while it has a cursor, transaction, session or definition of its own
  // on the stack: the engine would go on writing there.
  static void SetCallbacks(StartScript startScript, CurrentEnvironment currentEnvironment);
  static int SafePlugInCall(Function function, std::int16_t id, DBExpressionEnv const& env,
                            DBDataVect const& arguments, DBData& result);
  static int RegisterFunction(QuadChar const& plugIn, std::int16_t id, Text const& name,
                              Text const& prototype, Text const& description, std::int16_t minArgs,
                              std::int16_t maxArgs, std::uint32_t flags, Function function);
  static int UnRegisterFunction(QuadChar const& plugIn, std::int16_t id);
  static int RegisterScriptStep(QuadChar const& plugIn, std::int16_t id, Text const& name,
                                Text const& definition, Text const& description, std::uint32_t flags,
                                Function function);
  static int UnRegisterScriptStep(QuadChar const& plugIn, std::int16_t id);
  static int GetRegisterScriptStep(QuadChar const& plugIn, std::int16_t id, unistring& name,
                                   unistring& definition, unistring& description, std::uint32_t& flags);
  static std::vector<std::pair<QuadChar, std::int16_t>> GetRegisterredScriptSteps();
  static int CallRegisterScriptStep(QuadChar const& plugIn, std::int16_t id, DBExpressionEnv const& env,
                                    DBDataVect const& arguments, DBData& result);

private:
  enum StringId : int { kNameString = 128, kOptionsString = 131, kLastString = 132 };
  enum CallCode : std::uint8_t {
    kInit = 0,
    kIdle = 1,
    kShutdown = 4,
    kPreferences = 5,
    kGetString = 7,
    kSessionShutdown = 8,
    kFileShutdown = 9,
  };
  using List = std::vector<std::shared_ptr<DBPlugIn>>;

  explicit DBPlugIn(UniversalPath const& path);
  static List GetList();  // of those that are there now; they live as long as it
  static bool RemovePlugIn(std::shared_ptr<DBPlugIn> const& plugIn, bool backup);
  static bool ResolvePluginPath(UniversalPath const& path, UniversalPath& library);
  static void SendNotifications(CallCode code, std::uint32_t session, std::int32_t file);
  static void FindWants();
  static void ForgetFunctions(QuadChar const& plugIn, bool all);

  DBError Load(int flags);
  DBError LoadCode(int flags);
  DBError ReadStrings();
  DBError MakeError(int inner, std::string const& text) const;
  bool LoadStringW(int id, unistring& text);
  bool Unload();
  DBError Enable(int flags);
  DBError Disable();
  std::int64_t MakeCall(CallCode code, std::uint8_t a = 0, std::uint8_t b = 0, std::int64_t parameter1 = 0,
                        std::int64_t parameter2 = 0, std::int64_t before = 0);

  static SharingLock sPluginCallLock;
  static std::atomic<bool> sPlugInNeedIdle;
  static std::atomic<bool> sPlugInNeedNotify;

  QuadChar mId;
  std::atomic<State> mStatus{kNoPlugIn};
  int mLoadFlags = 0;
  bool mWantsInit = false;
  bool mWasEnabled = false;             // since its code was loaded: then its functions are those with its id
  std::atomic<bool> mIsLeaving{false};  // its code is; the block changes with it
  std::atomic<bool> mWantsIdle{false};
  std::atomic<bool> mWantsNotifications{false};
  DocPrefType mPreferencesType = 0;
  bool mHasPreferences = false;
  UniversalPath mPath;
  UniversalPath mLibraryPath;
  std::vector<unistring> mStrings{kLastString - kNameString + 1};
  class Turn;
  Semaphore mTurns{1};                   // the block carries one call at a time,
  std::atomic<std::thread::id> mCaller;  // and those that this thread makes meanwhile
  DBPlugInCallBlock mCall;
};

}  // namespace Velmar
