#include "vaultine/remote/HostLogin.h"

#include <algorithm>
#include <utility>

#include "CloudFactory.h"
#include "DBPassword.h"
#include "DBPrivilegeExtensions.h"
#include "DBUserAccount.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "support/Unicode.h"
#include "vaultine/files/DBEventSender.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/sessions/DBFileView.h"

namespace Velmar {

bool MayHaveToken(RCConnection const& host) {
  constexpr unsigned kFirstWithTokens = 2;
  return host.GetConnectionType() == RCConnection::kVerified && host.GetCloudVersion() >= kFirstWithTokens &&
         CloudFactory::IsInCloudDomain(host.GetRequestedAddress().GetAddressString().ToUTF8());
}

void PushCredentials(RCTransaction& call, DBAuthenticationInfo const& credentials) {
  PasswordHash const& hash = DBPassword::GetCallDigest();
  // No account has so long a name: it is a token.
  bool const hasToken = credentials.CarriesToken() ||
                        Unicode::CountGraphemes(credentials.GetUserNameW()) > DBCatalogMember::kMaxNameLength;
  DBAuthenticationInfo const sent =
      hasToken && !MayHaveToken(call.GetConnection()) ? DBAuthenticationInfo() : credentials;
  std::vector<char> const& more = sent.GetNTAuthentication();
  call.PushEncrypt(hash, more.data(), static_cast<std::uint16_t>(more.size()));
  call.PushEncrypt(hash, credentials.GetPrivilegeExtension());
  call.PushEncrypt(hash, sent.GetPassword());
  call.PushEncrypt(hash, sent.GetUserNameW());
}

DBAuthenticationInfo PopCredentials(RCTransaction& call) {
  PasswordHash const& hash = DBPassword::GetCallDigest();
  unistring name, password, extension;
  call.PopEncrypt(hash, name);
  call.PopEncrypt(hash, password);
  call.PopEncrypt(hash, extension);
  void* more = nullptr;
  std::uint16_t size = 0;
  call.PopEncrypt(hash, more, size);
  DBAuthenticationInfo credentials(name, password);
  password.SecureClear();
  credentials.SetPrivilegeExtension(extension);
  if (size > 0) credentials.SetNTAuthentication(more, size);
  credentials.ExtractOAuth();
  return credentials;
}

void PushNextStep(RCTransaction& call, PasswordHash const& hash, DBError const& error) {
  if (error != kErrorNextLoginStep) return;
  DBAuthenticationInfo credentials;
  DBNextLoginStep::TakeOver(error, credentials);
  std::vector<char> const& question = credentials.GetNTAuthentication();
  call.PushEncrypt(hash, question.data(), static_cast<std::uint16_t>(question.size()));
}
void PopNextStep(RCTransaction& call, PasswordHash const& hash, DBError& error) {
  if (error != kErrorNextLoginStep) return;
  void* question = nullptr;
  std::uint16_t size = 0;
  call.PopEncrypt(hash, question, size);
  if (call.HasFailed()) return;
  DBAuthenticationInfo credentials;
  credentials.SetNTAuthentication(question, size);
  error.Set(DBNextLoginStep(credentials));
}

DBError AskAuthenticator(DBAuthenticationInfo& credentials, RCConnection& guest) {
  DBUserAccountCatalog::ExternalAuthenticator const external =
      DBUserAccountCatalog::GetExternalAuthenticator();
  if (!external || credentials.GetType() < DBAuthenticationInfo::kNameAndPassword) return 0;
  HBKey<255> account(KNull);
  DBError const error = external(nullptr, credentials, account, 0, &guest);
  if (error == kErrorNextLoginStep) return DBNextLoginStep(credentials);
  return error == kErrorPasswordExpired ? error : DBError();
}

// Files that refer to others open them with the login of whoever works in them, and he may have another one there.
static bool IsLoginOfOtherFile(RCConnection const& guest, DBAuthenticationInfo const& credentials) {
  std::vector<GuestIndex::Guest> const logins =
      DBSession::GetNetHostSession(true)->GetIndex().GetGuests(guest);
  return std::any_of(logins.begin(), logins.end(),
                     [&](GuestIndex::Guest const& login) { return login->IsLogin(credentials); });
}

// Credentials that an application of the host checks itself are its own matter. But it may leave a password to the file, which also checks
// the former one of whoever has a new one.
DBError HostLoginFileUser(NetHostInternalFileUser& file, DBAuthenticationInfo const& credentials,
                          RCTransaction const& call, bool hasNewPassword,
                          std::function<DBError()> const& login) {
  bool const isExternal = !hasNewPassword && credentials.GetPassword().empty() &&
                          !credentials.GetNTAuthentication().empty() &&
                          DBUserAccountCatalog::GetExternalAuthenticator();
  if (isExternal || credentials.GetType() != DBAuthenticationInfo::kNameAndPassword) return login();
  unistring const from = call.GetConnection().GetRemoteAddress().GetAddressNoBrackets();
  NetHostInternalFileUser::Attempt const attempt(file, credentials, from);
  if (!attempt) return kErrorAccountLocked;
  DBError const error = login();
  bool const isGuess = error == kErrorWrongAccount || error == kErrorWrongPassword ||
                       error == kErrorAccessDenied || error == kErrorAccountInactive;
  bool const isLast = isGuess && file.IncrementBadAttemptCount(credentials, from);
  if (isGuess && IsLoginOfOtherFile(call.GetConnection(), credentials)) {
    file.ForgiveBadAttempt(credentials, from);
  } else if (isLast) {
    DBEventSender::SendRefusal(DBEventSender::kAccountLocked, credentials, file, error);
  }
  return error;
}

DBError CheckLogin(NetHostInternalFileUser& file, DBAuthenticationInfo const& credentials,
                   RCTransaction const& call, HBAbstractKey& account) {
  return HostLoginFileUser(file, credentials, call, false, [&] {
    DBAuthenticationInfo tried = credentials;
    // Whoever is asked elsewhere who somebody is may take long, and others have questions about the file, too.
    if (DBUserAccountCatalog::GetExternalAuthenticator()) {
      DBFileView const view(*file.GetMainFile());
      if (DBFileUser* const own = view.GetFileUser()) {
        own->ActForGuest(call.GetSessionId(), &call.GetConnection());
        return own->GetUserAccountCatalog().LoginValid(tried, account);
      }
    }
    NetHostInternalFileUser::Question const question(file);
    return file.GetUserAccountCatalog().LoginValid(tried, account);
  });
}

bool FileListFilter::Accepts(NetHostInternalFileUser& file) {
  constexpr std::uint32_t kHiddenFromApplications = 0x07;
  constexpr std::uint32_t kHiddenFromPages = 0x08;
  if (!file.HasFile() || file.IsMarkedExclusive()) return false;
  std::uint32_t const flags = file.GetMainFile()->GetFlags();
  if (!mKeyword.empty()) {
    NetHostInternalFileUser::Question const question(file);
    if (!file.GetPrivilegeExtensionsCatalog().IsEnabled(mKeyword)) return false;
  }
  if (!mShowsHidden && ((mKeyword == u"qnapp" && (flags & kHiddenFromApplications)) ||
                        (mKeyword == u"qnpagelane" && (flags & kHiddenFromPages))))
    return false;
  DBAuthenticationInfo::AuthTypes const type = mCredentials.GetType();
  if (!mNeedsLogin || type == DBAuthenticationInfo::kNone || mCredentials.CarriesToken()) return true;
  HBKey<255> account(KNull);
  DBError const error = CheckLogin(file, mCredentials, mCall, account);
  bool const isRight = error == 0 || error == kErrorPasswordExpired;
  if (isRight) {
    mIsKnown = true;
  } else {
    ++mFailedLogins;
    mRefusing.push_back(&file);
  }
  if (mIsKnown) {
    unistring const from = mCall.GetConnection().GetRemoteAddress().GetAddressNoBrackets();
    for (NetHostInternalFileUser* const refusing : std::exchange(mRefusing, {}))
      refusing->ForgiveBadAttempt(mCredentials, from);
  }
  return isRight;
}

}  // namespace Velmar
