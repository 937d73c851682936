#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "DBSession.h"
#include "support/Locks.h"

namespace Velmar {

class GuestIndex;

// The host's own session: it has every file open that guests may use. Each of their logins has a session of its own beside it,
// with his rights, locks and transactions. There is one while files are shared (DBSession::GetNetHostSession). A program that
// hosts files may derive its own, and set it before it shares the first one. That goes when the engine stops, and with it what it refuses:
// after the next start the program sets another one. Any thread may call it.
class VELMAR_EXPORT NetHostSession : public DBSession {
public:
  NetHostSession();
  ~NetHostSession() override;

  // What the program allows with a file: logins without a name; the login that the file keeps for everybody; full access for
  // those whose password everybody can guess. It is asked about the first two also where a guest's own file refers to that one.
  virtual bool IsGuestAccountAllowed(DBFile const*) const { return true; }
  virtual bool IsAutoLoginAllowed(DBFile const*) const { return true; }
  virtual bool IsInsecureFullAccessAllowed(DBFile const*) const { return true; }
  virtual bool IsOAuthLoginRequired(DBFile const*) const { return false; }

  // Closes a file unless it has guests (823), who are told then that they are to leave. With `abort` nobody gets in any more,
  // and they are told whatever kept the file open; who has it still saves what he has begun. The value and the flag are for the
  // application that tells its user.
  DBError PolitelyCloseFileUser(std::shared_ptr<DBFileUser>& fileUser, unistring const& message,
                                std::uint16_t value, bool flag, bool abort);
  // Ends the sharing of a file. Its guests have five seconds to leave, or half of that when it has to be quick.
  DBError SendDisconnect(DBFileUser& fileUser, unistring const& message, bool quick);
  DBError ForceCloseFileUser(std::shared_ptr<DBFileUser>& fileUser, unistring const& message, bool quick);

  // Why a file could not be opened here, for guests who ask for it. 0 and kErrorDoesNotExist take that back.
  void SetFileLastError(unistring const& name, int error);
  int GetFileLastError(unistring const& name) const;

  bool HasConnections() const;           // some guest has said who he is
  void ProcessNotifications() override;  // the engine does it once a second
  // Keeps it from that while it lives.
  class VELMAR_EXPORT StopNotificationProcessing {
  public:
    StopNotificationProcessing() = default;
    StopNotificationProcessing(StopNotificationProcessing const&) = delete;
    StopNotificationProcessing& operator=(StopNotificationProcessing const&) = delete;
    ~StopNotificationProcessing() { Release(); }
    void Grab();
    void Release();

  private:
    std::shared_ptr<NetHostSession> mGrabbed;
  };

  // How summaries behave is a matter of each thread here.
  bool GetAllowSummaryDisable() const override;
  void SetAllowSummaryDisable(bool allow) override;
  bool GetSummariesEnabled() const override;
  void SetSummariesEnabled(bool enabled) override;
  std::uint8_t GetSummaryOpDefault() const override;
  void SetSummaryOpDefault(std::uint8_t op) override;
  bool GetCacheNaNSummaries() const override;
  void SetCacheNaNSummaries(bool cache) override;

  GuestIndex& GetIndex() const noexcept { return *mIndex; }  // for the calls of guests

protected:
  DBError CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                               std::shared_ptr<DBFileUser>& fileUser) override;

private:
  std::unique_ptr<GuestIndex> const mIndex;
  SharingLock mProcessing;
  Tick mLastFlush = Tick::CurrentTick();  // of failed logins
  mutable std::mutex mErrorsMutex;
  std::map<unistring, int> mFileErrors;
};

}  // namespace Velmar
