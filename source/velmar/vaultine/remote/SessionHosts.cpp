#include "DBPermittedListManager.h"
#include "DBSession.h"
#include "DBTaskKind.h"
#include "RCConnection.h"
#include "RCFileList.h"
#include "RCNetworkStack.h"
#include "SSLThreadStorage.h"
#include "support/Application.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/remote/HostBinding.h"
#include "vaultine/remote/RCConnectToServer.h"
#include "vaultine/remote/RCGetFileList.h"

namespace Velmar {

namespace {

Error StartNetwork() {
  Error const error = RCNetworkStack::Get().Initialize(true);
  return error == kErrorPortInUse ? Error() : error;  // nobody can reach this machine, but it others
}

Certificate GetRefused(DBError const& error) {
  auto const* const detail = dynamic_cast<ErrorCertificate const*>(ExtendedError::GetPtr(error));
  return detail ? detail->GetCertificate() : Certificate();
}

// Once more, when somebody accepts what was refused. Whoever then opens a file has the same connection, whose other lines show the
// certificate anew. That there is none is accepted for this time alone.
template <class Bind>
DBError BindAccepted(RCNetAddress const& address, DBError const& refused, RCConnectionPtr& connection,
                     Bind const& bind) {
  auto const permission =
      std::make_shared<DBPermittedListManager::Permission>(address, refused.GetCode(), GetRefused(refused));
  DBError const error = bind();
  if (connection && refused != kErrorNotEncrypted) connection->KeepWhileConnected(permission);
  return error;
}

// Another machine may have taken the host's place since somebody was asked about him, and would get his password.
void NoteCertificate(RCFileListResults& results, Certificate const& shown) {
  bool const isAnother = results.certificate.IsValid() && !(results.certificate == shown);
  if (isAnother && results.permittedError != kErrorNotEncrypted) results.permittedError = 0;
  results.certificate = shown;
}

DBError AskForFileList(RCFileListResults& results) {
  if (Error const error = StartNetwork(); error != 0) return error;
  Task task(kListingFiles, Task::kCancellable, 0, 0);
  task.Begin();
  RCConnectionPtr connection;
  auto const bind = [&] {
    bool const isLogin = results.credentials.GetType() >= DBAuthenticationInfo::kNameAndPassword;
    return isLogin ? BindForLogin(results.address, connection, task, nullptr, results.plainAllowed)
                   : RCNetworkStack::Get().BindRemoteConnection(results.address, connection, task, nullptr,
                                                                results.plainAllowed);
  };
  DBError error = bind();
  if (Certificate const shown = GetRefused(error); shown.IsValid()) NoteCertificate(results, shown);
  if (error != 0 && error == results.permittedError)
    error = BindAccepted(results.address, error, connection, bind);
  if (error != 0) return error;
  results.connectionType = connection->GetConnectionType();
  NoteCertificate(results, connection->GetRemoteIdentity());
  results.cloudVersion = connection->GetCloudVersion();
  return RCGetFileList(connection).Call(results);
}

}  // namespace

DBError DBSession::GetRemoteFileList(RCFileListResults& results) {
  DBError const error = SignIn(results.address.GetAddressString());
  return error == 0 ? AskForFileList(results) : error;
}

// The session may be gone when the answer comes.
void DBSession::AsyncGetRemoteFileList(std::shared_ptr<RCFileListResults> const& results,
                                       std::function<void()> completion) {
  class FileListThread : public Thread, public TaskHandler {
  public:
    FileListThread(std::uint32_t session, std::shared_ptr<RCFileListResults> results,
                   std::function<void()> completion)
        : mSession(session), mResults(std::move(results)), mCompletion(std::move(completion)) {
      SetName(u"GetRemoteFileList");
      SetTaskHandler(this);
    }

  private:
    void Main() override {
      MemoryReserve const reserve;  // somebody waits for the end
      DBError error;
      try {
        MemoryReserve::Pause const untilThen;  // a host may have any number of files
        error = Ask();
      } catch (std::bad_alloc const&) {
        error = kErrorOutOfMemory;
      }
      mResults->error = error;
      mResults->state = error == kErrorCancelled ? int{kErrorCancelled} : int{RCFileListResults::kFinished};
      if (error == kErrorCancelled) return;
      VisitSession(mSession,
                   [&](DBSession& session) { session.PerformFunction(std::move(mCompletion), true); });
    }
    DBError Ask() {
      DBError error = AskForFileList(*mResults);
      for (bool isNextStep = false;
           mResults->authenticator && (error == kErrorNoSession || error == kErrorNextLoginStep);
           isNextStep = true) {
        if (!AskApplication(
                [&] { return mResults->authenticator->GetCredentials(mResults->credentials, isNextStep); }))
          break;
        error = AskForFileList(*mResults);
      }
      return error;
    }
    std::uint32_t const mSession;
    std::shared_ptr<RCFileListResults> const mResults;
    std::function<void()> mCompletion;
  };
  if (DBError const error = SignIn(results->address.GetAddressString()); error != 0) {
    results->error = error;
    return;
  }
  results->error = -1;
  results->state = RCFileListResults::kRunning;
  results->start = Tick::CurrentTick();
  auto* const thread = new FileListThread(mSessionId, results, std::move(completion));
  if (thread->Start(true)) return;
  delete thread;
  results->error = kErrorOutOfMemory;
  results->state = RCFileListResults::kFinished;
}

DBError DBSession::ConnectToServer(RCNetAddress const& address, DBAuthenticationInfo const& credentials,
                                   RCConnectionPtr& connection, bool permitsAnyCertificate) {
  if (Error const error = StartNetwork(); error != 0) return error;
  Task task(kConnectingToHost, Task::kCancellable, 0, 0);
  task.Begin();
  RCConnectionPtr bound;
  auto const bind = [&] { return BindForLogin(address, bound, task, nullptr, !ShouldCheckPermittedList()); };
  DBError error = bind();
  if (permitsAnyCertificate && GetRefused(error).IsValid() && error != kErrorNotEncrypted)
    error = BindAccepted(address, error, bound, bind);
  if (error == 0) error = RCConnectToServer(*this, bound.get()).Call(credentials, mName, u"qnapp");
  if (error == 0) connection = bound;
  return error;
}

// --- Certificates ------------------------------------------------------------------------------------------

bool DBSession::CheckPermittedListForHost(unistring const& host, int error) {
  return DBPermittedListManager::TheManager().IsPermitted(host, error);
}

bool DBSession::CheckPermittedList(int error) {
  SSLThreadStorage const& connection = *GetSSLThreadStorage(Thread::CurrentThread());
  return DBPermittedListManager::TheManager().IsPermitted(connection.GetHostAddress(false), error,
                                                          connection.GetCertificate());
}

// Whose certificate is right again is asked about anew when something is wrong with the next one.
bool DBSession::CertificateVerificationCallback(Certificate const& /*certificate*/, int error,
                                                QNCertVerifyCallBackInfo* /*info*/) {
  constexpr int kDecided = 8550;
  SSLThreadStorage& connection = *GetSSLThreadStorage(Thread::CurrentThread());
  if (error == 0) {
    DBPermittedListManager::TheManager().DeleteKey(connection.GetHostAddress(false));
    return true;
  }
  if (CheckPermittedList(error)) return true;
  if (connection.GetLastErrorCode() != kDecided) connection.SetLastErrorCode(error);
  return false;
}

}  // namespace Velmar
