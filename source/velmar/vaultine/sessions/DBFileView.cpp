#include "vaultine/sessions/DBFileView.h"

#include "DBBaseDirectory.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBPad.h"

namespace Velmar {

namespace {

// Formulas ask him for his name.
class SameUser final : public DBFileUser {
public:
  SameUser(DBSession& session, DBFile* file, std::unique_ptr<HBFile> tempFile,
           DBAuthenticationInfo const& login)
      : DBFileUser(session, file, std::move(tempFile)), mLogin(login) {}
  DBAuthenticationInfo const& GetAuthenticationInfo() const override { return mLogin; }

private:
  DBAuthenticationInfo const mLogin;
};

}  // namespace

DBFileView::DBFileView(DBFile& file) {
  mSession.SetSessionValid(false);  // it is none of the application's
  DBError error;
  std::unique_ptr<HBFile> tempFile = MakeTempFile(file, error);
  if (!tempFile) return;
  mFileUser = std::make_shared<DBFileUser>(mSession, &file, std::move(tempFile));
  mFileUser->SetPrivileges(KNull, true);
}

DBFileView::DBFileView(DBFileUser const& user, HBAbstractKey const& account,
                       DBAuthenticationInfo const& login) {
  mSession.SetSessionValid(false);  // as above
  DBAuthenticationInfo elsewhere;   // other files admit him as they admit the user
  elsewhere.SetPrivilegeExtension(user.GetSession().GetUserAuthenticationInfo().GetPrivilegeExtension());
  mSession.SetUserAuthenticationInfo(elsewhere);
  mSession.mIsForGuest = user.GetSession().mIsForGuest;
  DBError error;
  std::unique_ptr<HBFile> tempFile = MakeTempFile(*user.GetMainFile(), error);
  if (!tempFile) return;
  mFileUser = std::make_shared<SameUser>(mSession, user.GetMainFile(), std::move(tempFile), login);
  mFileUser->GetBaseDirectoryCatalog().InitPathPrefix(user.GetBaseDirectoryCatalog().GetPathPrefix());
  mFileUser->SetPrivileges(account, false);
}

// Applications hear of users who log out, and this one is none.
DBFileView::~DBFileView() {
  if (mFileUser) mFileUser->SetPrivileges(KNull, false);
}

std::unique_ptr<HBFile> DBFileView::MakeTempFile(DBFile const& file, DBError& error) {
  auto tempFile = std::make_unique<HBFile>();
  if (!file.IsEncrypted()) tempFile->SetCryptPad(std::make_unique<HBPad>(Tick::CurrentmSec()));
  // What an encrypted file holds stands nowhere in the clear.
  HBEncryptionInfo const* const encryption =
      file.IsEncrypted() ? &HBEngine::sEngine->GetDefaultEncryptionInfo() : nullptr;
  if (Error const failure = tempFile->CreateOpen(nullptr, encryption); failure != 0) {
    error = DBError(DBFileError(kErrorNoTempFile, failure, tempFile->GetPath(), unistring()));
    return nullptr;
  }
  return tempFile;
}

}  // namespace Velmar
