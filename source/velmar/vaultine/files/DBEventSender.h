#pragma once

#include <cstdint>

#include "DBFileUser.h"

namespace Velmar {

// Tells the application who logs in and out. Never waits and never fails.
class DBEventSender {
public:
  enum Event : std::int32_t {
    kFirstLogin = 1,
    kLastLogout = 2,
    kLoginSucceeded = 30,
    kLoginFailed = 31,
    kLogout = 32
  };
  static void Send(Event event, DBAuthenticationInfo const& login, DBFileUser const& fileUser);
};

}  // namespace Velmar
