#pragma once

#include "DBFileUser.h"
#include "DBSession.h"
#include "DBTransaction.h"

namespace Velmar {

// An application whose window has a transaction, which goes along when the process is given up.
class Window : public DBSession {
public:
  using DBSession::DBSession;
  DBTransaction work;
  DBError restored = -1;

protected:
  class User : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    void SaveForHibernation(SwapOStream& out) override {
      DBFileUser::SaveForHibernation(out);
      static_cast<Window&>(GetSession()).work.SaveForHibernation(*this, out);
    }
    DBError RestoreFromHibernation(SwapIStream& in) override {
      DBError const error = DBFileUser::RestoreFromHibernation(in);
      Window& window = static_cast<Window&>(GetSession());
      window.restored = window.work.RestoreFromHibernation(*this, in);
      return error;
    }
  };
  DBError CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                               std::shared_ptr<DBFileUser>& fileUser) override {
    fileUser = DBFileUser::Initialize(std::make_unique<User>(*this, file, std::move(tempFile)));
    return 0;
  }
};

}  // namespace Velmar
