#pragma once

#include <string>

#include "DBFileUser.h"
#include "DBSession.h"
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
class HearingSession : public DBSession {
protected:
  DBError CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                               std::shared_ptr<DBFileUser>& fileUser) override {
    fileUser = DBFileUser::Initialize(std::make_unique<HearingFileUser>(*this, file, std::move(tempFile)));
    return 0;
  }
};

}  // namespace Velmar
