#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "DBError.h"

namespace Velmar {

class DBLockMgr;
class DBMesg;
class DeferredJob;
class HBEncryptionInfo;
class QNSSLContext;
class RCNetworkStack;
class unistringSecure;
class unistring;

// The engine as a whole. An application makes one controller, starts the engine with it before anything else,
// and stops it when its last session has gone; it may start it again. One thread does all that; the rest may
// be called by any.
class VELMAR_EXPORT VaultineController {
public:
  VaultineController();
  virtual ~VaultineController();  // stops the engine
  VaultineController(VaultineController const&) = delete;
  VaultineController& operator=(VaultineController const&) = delete;

  // With `pageLevelLocking` and `transactSupport` a commit that has answered survives kills and power cuts; it waits for the disk, once
  // for all who commit at a time (see HBTranLogManagerMain). Without them the last second or so may be lost.
  // `multithreadedAccess` is for sessions that work on several threads: those in different files don't wait for each other. All files
  // share the cache. `encryption` is for temporary files of the engine; null: they get a key that ends with the process.
  // False when the system has no memory or thread for it: then nothing of it runs. An engine that runs already goes on as it is.
  // A process may fork meanwhile. A file that it had open can be changed in the new one when it has ended, as the parent of a daemon does,
  // or has closed the file. Before that, and when it has changed the file since, commits answer 803 there, and close the file. So they
  // end in one that has closed its parent's descriptors, which is to open its files itself. When the parent was killed, nobody else can
  // open his files until the new process ends too, or runs another program. Files of hosts answer 20603 there from the beginning, also in a
  // daemon whose parent has ended: it reconnects them, or opens them anew. No thread may be at work in a file at that moment which the new
  // process is to go on with: what the thread has locked stays so there, and whoever needs it waits for ever.
  // A service that gives up root does so before it opens files. Where it can make none beside them, only the account that wrote to them can
  // open them after a kill, and root when they belong to that account.
  // Each open file takes up to four of the system's descriptors: who opens hundreds raises the limit of his process before.
  virtual bool Start(bool multithreadedAccess, std::uint32_t cacheSizeKB, HBEncryptionInfo const* encryption,
                     bool pageLevelLocking, bool transactSupport);
  virtual void Shutdown();

  // Ahead of Shutdown: long work may end early, and nobody gets a lock any more (8002). The next start takes
  // it back.
  void SetQuitting() noexcept;
  bool IsQuitting() const noexcept { return mQuitting; }

  RCNetworkStack& Network() const noexcept { return *mNetwork; }
  // Prepares how the network encrypts, with the certificates in a folder; what the folder lacks is made. Once is enough.
  static bool SetSSLContext(unistring const& folder, unistringSecure const& keyPassphrase,
                            QNSSLContext const** context);
  DBLockMgr* GetLockMgr() const noexcept { return mLockMgr.get(); }  // null while the engine does not run
  static std::uint32_t GetEngineBuildNumber() noexcept { return 378649; }

  // Sessions queue their jobs here; the background thread sees to them. False once the engine stops: the job
  // is then gone.
  bool QueueDeferredJob(std::unique_ptr<DeferredJob> job);
  bool IsDeferredJobThread() const;  // whether the caller is on the background thread

  // Notifications that the notify thread delivers to the sessions of this process, in their order.
  void ForwardMesg(std::unique_ptr<DBMesg> message);
  std::uint32_t GetSendMesgCount() const;
  DBError WaitForNotificationFowarding();  // of all that came before; 16: it takes more than a second

  static VaultineController* sEngineController;  // the only one; null when there is none

private:
  class DBBackgroundThread;
  class DBNotifyThread;

  bool StartServices();
  void StopServices();

  std::unique_ptr<DBBackgroundThread> mBackgroundThread;
  std::unique_ptr<DBNotifyThread> mNotifyThread;
  std::unique_ptr<RCNetworkStack> mNetwork;
  std::unique_ptr<DBLockMgr> mLockMgr;
  bool mStarted = false;
  std::atomic<bool> mQuitting{false};
};

}  // namespace Velmar
