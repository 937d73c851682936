#pragma once

#include <memory>

#include "DBSession.h"

namespace Velmar {

// A file that is open already, for a thread which the engine has beside the application's: a session of its own, which reads
// all that is committed. Nobody counts it among the file's users, so one of them must stay as long.
class DBFileView {
public:
  explicit DBFileView(DBFile& file);
  explicit DBFileView(DBFileUser const& user)  // with his account and its rights
      : DBFileView(user, user.GetUserAccountKey(), user.GetAuthenticationInfo()) {}
  DBFileView(DBFileUser const& user, HBAbstractKey const& account, DBAuthenticationInfo const& login);
  ~DBFileView();
  DBFileUser* GetFileUser() const noexcept {
    return mFileUser.get();
  }  // null: there is no room for a temporary file

  // What it writes beside the file is encrypted when that is.
  static std::unique_ptr<HBFile> MakeTempFile(DBFile const& file, DBError& error);

private:
  DBSession mSession;
  std::shared_ptr<DBFileUser> mFileUser;
};

}  // namespace Velmar
