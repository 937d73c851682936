#include <algorithm>

#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "support/Debug.h"
#include "vaultine/sessions/LoginAttempts.h"
#include "vaultine/sessions/Opening.h"

namespace Velmar {

namespace {

constexpr char16_t const* kReauthenticate = u"qnreauthenticate";  // with the minutes behind it
constexpr std::uint64_t kMostMinutes = 7 * 24 * 60;
constexpr double kTenSeconds = 1.0 / 6;

// Another machine may still answer.
bool IsReconnectable(DBError const& error) {
  auto const* const detail = dynamic_cast<DBFileError const*>(ExtendedError::GetPtr(error));
  int const reason = detail ? detail->GetFileError().GetCode() : error.GetCode();
  return reason == kErrorUnverifiedReply || reason == kErrorHostLost || reason == 20606 ||
         gDebugger.HasExtraFlag("allowReconnect");
}

// Its user may have a better answer.
bool IsAboutPassword(DBError const& error) {
  return error == kErrorWrongAccount || error == kErrorWrongPassword || error == kErrorPasswordExpired ||
         error == kErrorPasswordTooShort || error == kErrorSamePassword;
}

}  // namespace

DBError DBSession::ReconnectFile(DBFileUser& fileUser) {
  DBHost* const host = fileUser.GetHost();
  // An application may have a window on it for longer than its session lasts, and that one would be asked for all that follows.
  if (!host || !fileUser.HasSession() || &fileUser.GetSession() != this) return kErrorFileClosed;
  // The session's login may be somebody else's by now, who has opened the file since. That one lets nobody in again.
  if (std::shared_ptr<DBFileUser> const now = fileUser.GetMainFile()->GetFileUserBySession(this);
      now && now.get() != &fileUser &&
      !Opening::IsSamePerson(*now, fileUser.mLoginName, fileUser.GetUserAccountKey()))
    return kErrorWrongAccount;
  // The application is asked while this waits for hosts. A file that it closes meanwhile stays closed, and ends when this lets go of it.
  std::shared_ptr<DBFileUser> const kept = fileUser.shared_from_this();
  auto const isClosed = [&] { return !fileUser.mIsOpen && !fileUser.mIsShutOut; };
  bool const wasClosed = isClosed();
  std::vector<unistring> standby;
  DBFileUser::ParseStandbySettings(fileUser.GetStandbySettings(), standby);
  auto const reconnect = [&] {
    DBError error = host->Reconnect(*this);
    for (unistring const& address : standby) {
      if (error == 0 || !IsReconnectable(error)) break;
      if (!address.empty()) error = host->Reconnect(*this, address);
    }
    if (error != 0 || Opening::IsSamePerson(fileUser, fileUser.mLoginName, fileUser.GetUserAccountKey()))
      return error;
    host->Logout(fileUser);  // what was entered is another's, though they have the same account
    fileUser.SetShutOut(true);
    return DBError(kErrorWrongAccount);
  };
  DBError error = reconnect();
  // Whoever has got another password meanwhile is asked for it, and still has what he has entered.
  DBAuthenticationInfo const former = fileUser.mCredentials;
  unistringSecure const formerPassword(fileUser.GetUpdatedPassword());
  for (int attempts = 0; attempts < kMostAttempts; ++attempts) {
    if (!IsAboutPassword(error)) break;
    LoginFlags flags;
    flags.bits = LoginFlags::kRelogin | (attempts > 0 ? std::uint32_t{LoginFlags::kRepeated} : 0);
    DBAuthenticationInfo credentials;
    std::unique_ptr<unistringSecure> newPassword;
    if (Authenticate(error, flags, fileUser.GetUniversalPath(), credentials, newPassword,
                     host->GetIdentity()) != 0)
      break;
    credentials.SetPrivilegeExtension(former.GetPrivilegeExtension());
    if (newPassword) {
      // Hosts take it with a login. That one ends at once, since more belongs to a reconnection.
      HBKey<255> account(KNull);
      error = host->Login(fileUser, credentials, &newPassword->Get(), account);
      host->Logout(fileUser);
      if (error != 0) continue;
    }
    fileUser.mCredentials = credentials;
    fileUser.SetUpdatedPassword(newPassword ? newPassword->Get() : credentials.GetPassword());
    error = reconnect();
  }
  if (error == 0 && (kept.use_count() == 1 || (!wasClosed && isClosed()))) {
    fileUser.Disconnect({}, true);
    error = kErrorFileClosed;
  }
  if (error == 0) {
    fileUser.mLoginName = fileUser.GetUserNameW();
    fileUser.mIsShutOut = false;
    fileUser.mIsOpen = true;
    fileUser.SetIsValid(true);
    sPutOut.Remove(&fileUser);  // where his host may have left him
    mFileUsers.Add(fileUser.shared_from_this());
    ++DBFileUser::sCreateCount;  // those who have looked for it in vain try it again
    for (DBTableProxy* const table : fileUser.GetTableProxyList()) table->FollowReplacedRows();
  } else {
    fileUser.mCredentials = former;
    fileUser.SetUpdatedPassword(formerPassword.Get());
  }
  // No host brings back what a full disk has closed here.
  return error == 0 && !fileUser.IsOpen() ? fileUser.WhyClosed() : error;
}

bool DBSession::CheckReauthenticateSetting(DBFileUser const& fileUser, double& minutes) {
  DBPrivileges const* const privileges = fileUser.GetPrivileges();
  if (!privileges) return false;
  std::size_t const length = std::char_traits<char16_t>::length(kReauthenticate);
  std::uint64_t least = kMostMinutes + 1;
  DBMemberTypedIterator<DBPrivilegeExtensions> each(fileUser.GetPrivilegeExtensionsCatalog(),
                                                    DBCatalog::kByKey);
  each.SetIgnorePrivileges(true);
  while (DBPrivilegeExtensions const* const extension = each.GetNext()) {
    unistring const keyword = extension->GetName();
    std::size_t begin = 0;
    if (!unistring(keyword.substr(0, length)).CaseInsensitiveEqual(kReauthenticate) ||
        !extension->IsPrivilegeSetInList(privileges->GetKey()))
      continue;
    least = std::min({least, keyword.ExtractTrailingNumber(length, begin), kMostMinutes});
  }
  if (least > kMostMinutes) return false;
  minutes = least == 0 ? kTenSeconds : static_cast<double>(least);
  return true;
}

bool DBSession::SecurityTimeoutsAreInUse() {
  std::vector<std::shared_ptr<DBFileUser>> const open = mFileUsers.GetCopy();
  double minutes = 0;
  return std::any_of(open.begin(), open.end(),
                     [&](auto const& fileUser) { return CheckReauthenticateSetting(*fileUser, minutes); });
}

}  // namespace Velmar
