#pragma once

#include <cstdint>
#include <memory>

#include "DBFileUser.h"

namespace Velmar {

class EngineEventMsg;

// Tells the application who logs in and out, and what happens to whose files. Never waits and never fails.
// The three numbers mean what the event says.
class VELMAR_EXPORT DBEventSender {
public:
  enum Event : std::int32_t {
    kFirstLogin = 1,
    kLastLogout = 2,
    kLost = 3,  // a guest, by whatever has cut him off
    kLoginSucceeded = 30,
    kLoginFailed = 31,
    kLogout = 32,
    kConnectedAgain = 34,
    kAccountLocked = 35
  };
  static void Send(std::int32_t event, DBAuthenticationInfo const& login, DBFileUser const& fileUser);
  static void Send(std::int32_t event, DBAuthenticationInfo const& login, DBFileUser const& fileUser,
                   unistring const& privilegeSetName);
  static void Send(std::int32_t event, DBFileUser const& fileUser);
  // Of whoever was refused. The three numbers: 1 when he has signed on elsewhere; 1 when the application checks logins itself; the error.
  static void SendRefusal(std::int32_t event, DBAuthenticationInfo const& login, DBFileUser const& fileUser,
                          DBError const& error);
  // For later, when the file user may be gone. Null when nobody listens.
  static std::unique_ptr<EngineEventMsg> Make(std::int32_t event, DBAuthenticationInfo const& login,
                                              DBFileUser const& fileUser);
  static void Post(std::unique_ptr<EngineEventMsg> message);
  // Of files that are not open.
  static void Send(std::int32_t event, DBAuthenticationInfo const& login, unistring const& sessionName,
                   UniversalPath const& path, std::uint32_t one, std::uint32_t two, std::uint32_t three);
  static void Send(std::int32_t event, unistring const& privilegeExtension, unistring const& sessionName,
                   UniversalPath const& path, std::uint32_t one, std::uint32_t two, std::uint32_t three);
  // Of a guest who connects, before he opens a file.
  static void Send(std::int32_t event, DBAuthenticationInfo const& login, unistring const& sessionName,
                   std::uint32_t sessionId, RCConnection const& connection);

private:
  static std::unique_ptr<EngineEventMsg> NewEngineEventMsg(std::int32_t event,
                                                           DBAuthenticationInfo const& login);
};

}  // namespace Velmar
