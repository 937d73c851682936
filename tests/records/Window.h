#pragma once

#include <functional>

#include "DBFileUser.h"
#include "DBSession.h"
#include "DBTransaction.h"

namespace Velmar {

// An application that has a transaction goes on with it when its process has been given up.
class SleepingSession : public DBSession {
public:
  using DBSession::DBSession;
  ~SleepingSession() override { EndDeferredJobs(); }
  DBTransaction* changes = nullptr;
  DBTransaction* second = nullptr;  // of another of its windows
  DBError restored = -1;
  DBAuthenticationInfo typed;           // what its user answers when he is asked
  unistring chosen;                     // his next password, once that one has expired
  std::function<void(HBFile&)> change;  // by somebody who can write what is saved of a file user

protected:
  DBError Authenticate(DBError const& previous, LoginFlags, UniversalPath const&,
                       DBAuthenticationInfo& credentials, std::unique_ptr<unistringSecure>& newPassword,
                       DBHostIdentity const&) override {
    if (typed.GetType() == DBAuthenticationInfo::kNone) return previous;
    credentials = typed;
    if (previous == 211 && !chosen.empty()) newPassword = std::make_unique<unistringSecure>(chosen);
    return 0;
  }
  class User : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    void SaveForHibernation(SwapOStream& out) override {
      DBFileUser::SaveForHibernation(out);
      SleepingSession& session = static_cast<SleepingSession&>(GetSession());
      session.changes->SaveForHibernation(*this, out);
      if (session.second) session.second->SaveForHibernation(*this, out);
      if (session.change) session.change(*GetTempFile());
    }
    DBError RestoreFromHibernation(SwapIStream& in) override {
      DBError const error = DBFileUser::RestoreFromHibernation(in);
      SleepingSession& session = static_cast<SleepingSession&>(GetSession());
      session.restored = session.changes->RestoreFromHibernation(*this, in);
      if (session.second) session.restored.Set(session.second->RestoreFromHibernation(*this, in));
      return error;
    }
  };
  DBError CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                               std::shared_ptr<DBFileUser>& fileUser) override {
    fileUser = DBFileUser::Initialize(std::make_unique<User>(*this, file, std::move(tempFile)));
    return 0;
  }
};

class Window : public SleepingSession {
public:
  explicit Window(DBAuthenticationInfo const& credentials = {}) : SleepingSession(credentials) {
    changes = &work;
  }
  DBTransaction work;
};

}  // namespace Velmar
