#pragma once

#include <string>

#include "../files/SessionWith.h"
#include "vaultine/locks/DBLockSessions.h"

namespace Velmar {

// Somebody who notes what others ask of him, and does nothing about it.
class HearingFileUser : public DBFileUser {
public:
  using DBFileUser::DBFileUser;
  void OnCloseRequest(std::uint32_t code, DBNotifyPkg const& package, DBMesgAddr const&) override {
    heard += std::to_string(code) + " " + package.text2.ToUTF8() + "\n";
  }
  void OnDisconnect(std::uint32_t code, DBNotifyPkg const& package) override {
    heard += std::to_string(code) + " " + package.text2.ToUTF8() + "\n";
  }
  std::string heard;
};
using HearingSession = SessionWith<HearingFileUser>;

}  // namespace Velmar
