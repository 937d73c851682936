#include "vaultine/remote/HostBinding.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "DBPermittedListManager.h"
#include "DBSession.h"
#include "DBTaskKind.h"
#include "HostInfo.h"
#include "RCFileList.h"
#include "RCNetworkStack.h"
#include "support/Task.h"

namespace Velmar {

namespace {

bool IsAboutCertificate(int code) noexcept {
  constexpr int kLast = 20647;
  return code == kErrorWrongHost || (code >= kErrorCertificateExpired && code <= kLast);
}

// While it is shown that the network is at work.
class ConnectingTask : public Task {
public:
  ConnectingTask(int kind, unistring const& title) : Task(kind, kCancellable, 0, 0) {
    Begin(title);
    SetNetworkingActive(true);
  }
  ~ConnectingTask() { SetNetworkingActive(false); }
};

// Those whose last connection was encrypted. Whoever has taken the place of one can't show his certificate, and would get the password of
// everybody who opens a file there.
class EncryptedHosts {
public:
  static bool Has(RCNetAddress const& host) {
    std::lock_guard const lock(sMutex);
    return std::find(sHosts.begin(), sHosts.end(), host) != sHosts.end();
  }
  static void Note(RCNetAddress const& host, bool isEncrypted) {
    std::lock_guard const lock(sMutex);
    std::erase(sHosts, host);
    if (isEncrypted) sHosts.push_back(host);
  }

private:
  static inline std::mutex sMutex;
  static inline std::vector<RCNetAddress> sHosts;
};

}  // namespace

void ExpectEncryption(RCNetAddress const& host) { EncryptedHosts::Note(host, true); }

DBError BindForLogin(RCNetAddress const& address, RCConnectionPtr& connection, Task& task,
                     QNCertVerifyCallBackInfo* certificateCheck, bool mayBePlain) {
  bool const isAccepted =
      DBSession::CheckPermittedListForHost(DBPermittedListManager::GetKey(address), kErrorNotEncrypted);
  DBError const error =
      RCNetworkStack::Get().BindRemoteConnection(address, connection, task, certificateCheck,
                                                 isAccepted || (mayBePlain && !EncryptedHosts::Has(address)));
  if (connection && connection->IsEncrypted()) ExpectEncryption(address);
  return error;
}

DBError BindToHost(DBSession& session, RCNetAddress const& address,
                   QNCertVerifyCallBackInfo* certificateCheck, bool wasEncrypted,
                   RCConnectionPtr& connection) {
  ConnectingTask task(kBindingToHost, {});
  bool const mayBePlain = !wasEncrypted && !session.ShouldCheckPermittedList();
  // Only here somebody was asked for more than one login: a host that he accepts without encryption is a plain one from then on.
  auto const bind = [&] {
    DBError const error = BindForLogin(address, connection, task, certificateCheck, mayBePlain);
    if (connection) EncryptedHosts::Note(address, connection->IsEncrypted());
    return error;
  };
  DBError const error = bind();
  if (!IsAboutCertificate(error.GetCode())) return error;
  auto const* const detail = dynamic_cast<ErrorCertificate const*>(ExtendedError::GetPtr(error));
  Certificate const shown = detail ? detail->GetCertificate() : Certificate();
  bool remembers = false;
  if (session.IsHostPermitted(error, DBPermittedListManager::GetKey(address), shown, remembers) !=
      DBSession::kPermitHost)
    return error;
  auto const permission =
      std::make_shared<DBPermittedListManager::Permission>(address, error.GetCode(), shown);
  if (remembers) permission->Keep();
  // Whoever accepts a certificate hasn't accepted that there is none.
  DBError const second = bind();
  if (connection) connection->KeepWhileConnected(permission);
  return second;
}

bool IsAnyHost(UniversalPath const& path) { return path.GetPathElement(1) == u"*"; }

DBError FindHostNearby(DBSession& session, unistring const& keyword, UniversalPath& path) {
  constexpr std::uint32_t kSeconds = 3;
  constexpr std::int32_t kTimeIsUp = 100;
  std::shared_ptr<OndrelBrowser> const browser = RCNetworkStack::NewLocalHostListBrowser();
  if (!browser) return kErrorFileClosed;
  ConnectingTask task(kLookingForHosts, path.GetBasename());
  Timer const timer(kSeconds, kTimeIsUp, browser->GetMsgQ());
  while (task.Continue()) {
    std::unique_ptr<Msg> const message(browser->GetMsgQ()->GetMsg());
    if (message->GetCode() == kTimeIsUp) return kErrorFileClosed;
    if (message->GetCode() != HostInfo::kFound) continue;
    RCFileListResults list;
    list.address = static_cast<HostInfo const&>(*message).address;
    list.keyword = keyword;
    list.showsHidden = true;
    DBError const error = session.GetRemoteFileList(list);
    if (error == kErrorCancelled) return error;
    std::vector<UniversalPath> const shared = list.files.GetPaths();
    if (error != 0 || std::none_of(shared.begin(), shared.end(), [&](UniversalPath const& each) {
          return each.GetName().CaseInsensitiveEqual(path.GetBasename());
        }))
      continue;
    unistring const name = path.GetName();
    MakePathFromNetAddress(path, list.address, name);
    return 0;
  }
  return kErrorCancelled;
}

}  // namespace Velmar
