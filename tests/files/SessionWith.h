#pragma once

#include <memory>

#include "DBFileUser.h"
#include "DBSession.h"

namespace Velmar {

// Whose file users are of a kind of their own, as an application's may be.
template <class User>
class SessionWith : public DBSession {
protected:
  DBError CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                               std::shared_ptr<DBFileUser>& fileUser) override {
    fileUser = DBFileUser::Initialize(std::make_unique<User>(*this, file, std::move(tempFile)));
    return 0;
  }
};

}  // namespace Velmar
