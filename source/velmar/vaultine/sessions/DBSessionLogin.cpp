#include <algorithm>
#include <optional>
#include <utility>

#include "CloudFactory.h"
#include "DBHost.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "ZORO.h"
#include "support/ApplicationInfo.h"
#include "support/Thread.h"
#include "support/Unicode.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/files/DBEventSender.h"
#include "vaultine/files/OpenFlags.h"
#include "vaultine/sessions/LoginAttempts.h"
#include "vaultine/sessions/Opening.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kDelay = 667;  // milliseconds
constexpr int kVerifiedHost = 3;

bool IsWrongGuess(DBError const& error) {
  return error == kErrorWrongAccount || error == kErrorWrongPassword || error == kErrorAccessDenied ||
         error == kErrorAccountInactive;
}

// With the rights of the account alone, for who has shown that he knows its password.
DBError ChangePassword(DBFileUser& fileUser, HBAbstractKey const& accountKey, unistring const& known,
                       unistring const& password) {
  HBKey<15> const former(fileUser.GetUserAccountKey());
  unistringSecure const formerPassword(fileUser.GetUpdatedPassword());
  bool const hadAll = fileUser.IsGivenFullAccess();
  fileUser.SetPrivileges(accountKey, false);
  fileUser.SetUpdatedPassword(known);
  DBUserAccount account(fileUser.GetUserAccountCatalog(), accountKey);
  DBError error = account.Open();
  if (error == 0) {
    error = account.SetPassword(password, true);
    if (error == 0) {
      error = account.Commit(true, nullptr);
    } else {
      account.Abort();
    }
  }
  fileUser.SetPrivileges(former, hadAll);  // it still has to log in
  fileUser.SetUpdatedPassword(formerPassword.Get());
  return error;
}

// A sign-in with an identity service, as it stands now: tokens don't live long. Those of guests are theirs, and stay as they came.
DBError RenewOAuth(DBFileUser const& fileUser, DBAuthenticationInfo& credentials) {
  if (fileUser.GetGuest() || fileUser.GetSession().IsOfHost()) return 0;
  DBAuthenticationInfo::OAuthCredentials before;
  DBAuthenticationInfo::OAuthCredentials after;
  static_cast<void>(credentials.GetOAuthInfo(before));
  credentials.ResetOAuth();
  static_cast<void>(credentials.GetOAuthInfo(after));
  bool const isLost =
      !before.token.empty() ? after.token.empty() : !before.second.empty() && after.second.empty();
  if (!isLost) return 0;
  return DBError(
      DBFileError(kErrorSignedOut, Error(kErrorCannotOpenFile), fileUser.GetUniversalPath(), unistring()));
}

// What kind of client somebody is stays when he logs in again. That he was the host does not: then anybody would be.
unistring GetKind(DBAuthenticationInfo const& former) {
  unistring const& keyword = former.GetPrivilegeExtension();
  return keyword == DBAuthenticationInfo::kPredefined ? unistring() : keyword;
}

bool IsSameUser(DBAuthenticationInfo const& a, DBAuthenticationInfo const& b) {
  return a.GetType() == b.GetType() && a.GetUserNameW().CaseInsensitiveEqual(b.GetUserNameW());
}

// Before anybody is asked. No account has longer names and passwords, but some clients send a token in the place of a name.
DBError CheckForm(DBFileUser const& fileUser, DBAuthenticationInfo const& credentials) {
  auto const isTooLong = [](unistring const& text) {
    return Unicode::CountGraphemes(text) > DBCatalogMember::kMaxNameLength;
  };
  bool const isToken = credentials.GetType() == DBAuthenticationInfo::kNameAndPassword &&
                       credentials.GetAccountType() == 0 && isTooLong(credentials.GetUserNameW());
  if (!isToken) return isTooLong(credentials.GetPassword()) ? DBError(kErrorWrongAccount) : DBError();
  std::uint64_t expiry = 0;
  if (ZORO::GetInstance().GetTokenExpiration(credentials.GetUserNameW().ToUTF8(), expiry) != 0)
    return kErrorInvalidName;
  if (fileUser.GetHost() && !fileUser.GetHost()->GetIdentity().takesToken) return kErrorWrongAccount;
  return 0;
}

// A guest goes on under the name by which he came. His account may have another one since, and somebody else his.
bool FindNewName(DBFileUser const& fileUser, DBAuthenticationInfo const& credentials, unistring& name) {
  if (!fileUser.GetGuest() || !IsSameUser(credentials, fileUser.GetAuthenticationInfo())) return false;
  DBUserAccount const own(fileUser, fileUser.GetUserAccountKey());
  if (own.GetName().CaseInsensitiveEqual(credentials.GetUserNameW())) return false;
  name = own.GetName();
  DBError const known = own.TestQNPassword(credentials.GetPassword(), false);
  return known == 0 || known == kErrorPasswordExpired;
}

// The application's own.
DBError AskAuthenticator(DBUserAccountCatalog::ExternalAuthenticator authenticator, DBFileUser& fileUser,
                         DBAuthenticationInfo& credentials, HBAbstractKey& account,
                         unistring const* newPassword) {
  // It hears the password that counts by now. Other files may still have the former one, by which this one's user comes there.
  unistringSecure const former(credentials.GetPassword());
  if (newPassword) credentials.SetNewPassword(*newPassword);
  DBError const error = authenticator(&fileUser, credentials, account, 0, fileUser.GetGuest());
  if (newPassword) credentials.SetNewPassword(former.Get());
  // It may know nothing of what the file says about the account.
  return error == 0 && !DBUserAccount(fileUser.GetUserAccountCatalog(), account).IsEnabled()
             ? DBError(kErrorAccountInactive)
             : error;
}

// Whether the account may come from there, or by such a client.
DBError CheckExtension(DBFileUser const& fileUser, unistring const& keyword, HBAbstractKey const& account) {
  if (keyword.empty()) return 0;
  HBSerialKey<7> const set = DBUserAccount(fileUser.GetUserAccountCatalog(), account).GetPrivilegesKey();
  HBSerialKey<7> extension;
  DBPrivilegeExtensionsCatalog& extensions = fileUser.GetPrivilegeExtensionsCatalog();
  if (!extensions.GetKeyByName(keyword, extension)) return kErrorAccessDenied;
  DBPrivilegeExtensions const found(extensions, extension);  // the list of names has no digest
  return found.GetName().CaseInsensitiveEqual(keyword) && found.IsPrivilegeSetInList(set)
             ? 0
             : kErrorAccessDenied;
}

// Every login ends here: 0 and the account, or why not. A host takes whoever logs in for the one who is there from then on, unless this only
// checks him.
DBError LoginFileUser(DBFileUser& fileUser, DBAuthenticationInfo& credentials, HBAbstractKey& account,
                      unistring const* newPassword, bool onlyChecks = false) {
  if (!fileUser.HasSession()) return kErrorFileClosed;
  DBAuthenticationInfo::AuthTypes const type = credentials.GetType();
  if (type == DBAuthenticationInfo::kNone) return kErrorWrongAccount;
  if (type == DBAuthenticationInfo::kOAuth) {
    if (DBError const error = RenewOAuth(fileUser, credentials); error != 0) return error;
  }
  if (DBError const error = CheckForm(fileUser, credentials); error != 0) return error;
  if (DBHost* const host = fileUser.GetHost()) {
    if (type == DBAuthenticationInfo::kDefaultAdministrator) return kErrorWrongAccount;
    return onlyChecks ? host->CheckLogin(fileUser, credentials, account)
                      : host->Login(fileUser, credentials, newPassword, account);
  }
  // A host's own. Anybody can make such credentials, so elsewhere they open nothing.
  if (type == DBAuthenticationInfo::kDefaultAdministrator) {
    if (ApplicationInfo::GetApplicationType() != ApplicationInfo::kServer &&
        !fileUser.GetSession().IsOfHost())
      return kErrorWrongAccount;
    account = KIndex;
    return 0;
  }
  if (unistring name; newPassword && FindNewName(fileUser, credentials, name)) {
    DBAuthenticationInfo renamed(credentials);
    renamed.SetToUserNamePassword(name, credentials.GetPassword(), false);
    return LoginFileUser(fileUser, renamed, account, newPassword);
  }
  DBError error;
  auto const external = DBUserAccountCatalog::GetExternalAuthenticator();
  if (!external || type == DBAuthenticationInfo::kGuest || newPassword) {
    error = DBUserAccountCatalog::InternalAuthenticator(&fileUser, credentials, account);
    if (newPassword) {
      if (error != 0 && error != kErrorPasswordExpired) return error;
      error = CheckExtension(fileUser, credentials.GetPrivilegeExtension(), account);
      if (error == 0) error = ChangePassword(fileUser, account, credentials.GetPassword(), *newPassword);
      if (error != 0) return error;
    }
  }
  if (external && type != DBAuthenticationInfo::kGuest)
    error = AskAuthenticator(external, fileUser, credentials, account, newPassword);
  if (error == kErrorNextLoginStep) error.Set(DBNextLoginStep(credentials));
  return error != 0 ? error : CheckExtension(fileUser, credentials.GetPrivilegeExtension(), account);
}

}  // namespace

DBError DBUserAccountCatalog::LoginValid(DBAuthenticationInfo& credentials, HBAbstractKey& account) {
  return LoginFileUser(GetFileUser(), credentials, account, nullptr, true);
}

void DBSession::LoginDelay() {
  Task task(0, Task::kNotCancellable, 0, 0);
  task.Begin();
  Tick const start = Tick::CurrentTick();
  while (start.DiffCurrentmSecs() < kDelay) {
    Thread::Sleep(20);
    task.Continue();
  }
}

// Files may refer to any host. None gets a password that was meant for another one. A file of this machine may name hosts for its
// user's, but whoever answers nearby where it names none was chosen by nobody.
static bool MayHearPasswords(DBFileUser const& fileUser, DBFileUser const* parent) {
  DBHost const* const host = fileUser.GetHost();
  if (!host || !parent) return true;
  DBHost const* const former = parent->GetHost();
  return former ? host->GetConnection() == former->GetConnection()
                : (fileUser.GetMainFile()->GetOpeningFlag() & kIsAnybodys) == 0;
}

// Whoever has come by the login that a file keeps for everybody may know no password at all.
static bool HasUsualLogin(DBFileUser const& user) {
  DBUserAccountCatalog const& accounts = user.GetUserAccountCatalog();
  DBAuthenticationInfo const& login = user.GetAuthenticationInfo();
  return !login.GetPassword().empty() && DBSharing::Get().AllowsAutoLogin(user.GetMainFile()) &&
         login.GetUserNameW().CaseInsensitiveEqual(accounts.GetDocumentDefaultUserName()) &&
         login.GetPassword() == accounts.GetDocumentDefaultPassword();
}

// Without asking anybody: with the credentials that were given, or the session's; else with the parent's, and
// with those that the file itself names. The session's are nothing to whoever has taken its user's place in the parent.
DBError DBSession::Login(DBFileUser& fileUser, DBFileUser const* parent,
                         DBAuthenticationInfo const& credentials, HBAbstractKey& account,
                         MutexHolder<LongWaitMutex>& opening) {
  // A guest's own file may refer to one that he asks for in vain: the program that keeps him out there does so here, too.
  bool const asksProgram = mIsForGuest && !fileUser.GetHost();
  auto const attempt = [&](DBAuthenticationInfo with, bool isGiven) {
    if (!isGiven && with.GetType() == DBAuthenticationInfo::kDefaultAdministrator)
      return DBError(kErrorWrongAccount);  // no file and no parent speaks for the host
    if (!isGiven && asksProgram && with.GetType() == DBAuthenticationInfo::kGuest &&
        !DBSharing::Get().AllowsGuestAccount(fileUser.GetMainFile()))
      return DBError(kErrorAccountInactive);
    DBError const error = LoginFileUser(fileUser, with, account, nullptr);
    if (error == 0) {
      fileUser.mCredentials = with;
      fileUser.SetUpdatedPassword(with.GetPassword());
    }
    return error;
  };
  std::uint32_t const hasOtherUser = parent ? parent->mOpeningFlags & kHasOtherUser : 0;
  fileUser.mOpeningFlags = (fileUser.mOpeningFlags & ~kHasOtherUser) | hasOtherUser;
  bool const isSilent = !credentials.GetPromptForAuth() && !credentials.GetForceAuthenticate();
  bool const overrides = credentials.GetOverrideDefault();
  bool const mayHear = MayHearPasswords(fileUser, parent);
  DBError error = kErrorWrongAccount;
  if (isSilent && credentials.GetType() != DBAuthenticationInfo::kNone) {
    error = attempt(credentials, true);
  } else if (isSilent && !hasOtherUser && mCredentials.GetType() != DBAuthenticationInfo::kNone) {
    if (mayHear)
      error = attempt(mCredentials,
                      true);  // who has a login is asked for another one, and becomes nobody else unasked
  } else if (isSilent && !overrides && !OverrideDefaultAuthentication()) {
    auto const isForAll = [&] {
      DBFile const& file = *fileUser.GetMainFile();
      return asksProgram ? DBSharing::Get().AllowsAutoLogin(&file)
                         : !file.HasHostOptions(DBFile::kForbidsAutoLogin);
    };
    if (parent && mayHear && (!asksProgram || isForAll() || !HasUsualLogin(*parent))) {
      DBAuthenticationInfo parents = parent->GetAuthenticationInfo();
      error = attempt(parents, false);
      // He may have changed it in both files since he came.
      if (error == kErrorWrongAccount && parent->GetUpdatedPassword() != parents.GetPassword()) {
        parents.SetNewPassword(parent->GetUpdatedPassword());
        error = attempt(parents, false);
      }
    }
    if (error != 0) {
      DBUserAccountCatalog& accounts = fileUser.GetUserAccountCatalog();
      DBAuthenticationInfo usual(accounts.GetDocumentDefaultUserName(),
                                 accounts.GetDocumentDefaultPassword());
      usual.SetPrivilegeExtension(mCredentials.GetPrivilegeExtension());
      if (usual.GetType() != DBAuthenticationInfo::kNone && isForAll()) error = attempt(usual, false);
    }
  }
  if (error == 0 || error == kErrorTooManyGuests) return error;
  if (!fileUser.HasFile()) return fileUser.WhyClosed();  // then nobody's password is wrong
  LoginFlags flags;
  if (overrides) flags.bits |= LoginFlags::kOverrideDefault;
  // Whoever comes back sees the name that he had.
  DBAuthenticationInfo former = IsRestoringFromHibernation() ? credentials : DBAuthenticationInfo();
  former.SetPromptForAuth(false);
  // He may be away for hours, and the session's jobs look for other files meanwhile.
  opening.Release();
  // Within another opening the mutex is still held, and whoever is asked meanwhile may need it for his answer.
  std::optional<LockMutex<LongWaitMutex>> question;
  if (!mOpeningMutex.IsMine()) question.emplace(mLoginQuestions);
  error = UILogin(fileUser, std::move(former), flags, error, account, kMostAttempts);
  opening.Grab();              // before those go on who wait for this file
  ++DBFileUser::sCreateCount;  // those who have looked for this one in vain try it again
  return error;
}

// Asks the application, which may ask its user.
DBError DBSession::UILogin(DBFileUser& fileUser, DBAuthenticationInfo credentials, LoginFlags flags,
                           DBError error, HBAbstractKey& account, int attempts) {
  attempts = std::clamp(attempts, 1, kMostAttempts);
  DBUserAccountCatalog& accounts = fileUser.GetUserAccountCatalog();
  DBFile const& file = *fileUser.GetMainFile();
  bool const allowsGuests = file.GetHost() ? file.HasHostOptions(DBFile::kAllowsGuests)
                                           : DBUserAccount(accounts, KIndex).IsEnabled();
  if (!allowsGuests) flags.bits |= LoginFlags::kNoGuest;
  auto const document = static_cast<std::uint32_t>(accounts.GetDocumentFlags());
  if (!(document & 1)) flags.bits |= LoginFlags::kNoKeychain;
  if (document & 2) flags.bits |= LoginFlags::kSignInOnly;
  UniversalPath const path = fileUser.GetUniversalPath();
  DBHostIdentity const host = fileUser.GetHost() ? fileUser.GetHost()->GetIdentity() : DBHostIdentity();
  bool usesToken = host.takesToken && ZORO::GetInstance().HaveSecurityToken();
  if (usesToken) flags.bits |= LoginFlags::kMayUseToken;
  unistring const extension = GetKind(fileUser.mCredentials);
  SetAuthenticateFileUser(&fileUser);
  for (;;) {
    std::unique_ptr<unistringSecure> newPassword;
    if (usesToken) {
      credentials.SetOAuthInfo({{}, {}, unistringSecure(ZORO::GetInstance().GetToken(true))});
    } else {
      DBNextLoginStep::TakeOver(error, credentials);
      error = Authenticate(error, flags, path, credentials, newPassword, host);
      // An application that restores its files may look at an answer itself, and ask again.
      bool const asksAgain = error == kErrorWrongAccount && IsRestoringFromHibernation();
      if (asksAgain && --attempts > 0) {
        flags.bits |= LoginFlags::kRepeated;
        continue;
      }
      if (error != 0) break;
      DBAuthenticationInfo::OAuthCredentials given;
      usesToken =
          host.takesToken && credentials.GetOAuthInfo(given) && ZORO::GetInstance().HaveSecurityToken();
    }
    if (!extension.empty()) credentials.SetPrivilegeExtension(extension);
    error = LoginFileUser(fileUser, credentials, account, newPassword ? &newPassword->Get() : nullptr);
    if (error == 0) {
      fileUser.SetUpdatedPassword(newPassword ? newPassword->Get() : credentials.GetPassword());
      fileUser.mCredentials = credentials;
      break;
    }
    if (!fileUser.HasFile()) error = fileUser.WhyClosed();
    if (error != kErrorPasswordTooShort && error != kErrorNextLoginStep)
      error = DBError(DBFileError(error.GetCode(), path, unistring()));
    if (usesToken || --attempts == 0) break;  // an application may give the same answer for ever
    if (IsWrongGuess(error) || error == kErrorAccountLocked) LoginDelay();
    if (error == kErrorAccountLocked || error == kErrorFileClosed || error == kErrorHostLost) break;
    flags.bits |= LoginFlags::kRepeated;
  }
  SetAuthenticateFileUser(nullptr);
  return error;
}

// Hosts of the cloud open nothing for strangers, and tell them nothing.
DBError DBSession::SignIn(unistring const& host, int attempts) {
  unistring const name(host.substr(0, host.find(u':')));  // without its port
  DBError error;
  if (!CloudFactory::IsCloud2HostName(name)) return error;
  for (; attempts > 0; --attempts) {
    error = ZoroLogInOrRefresh(name);
    if (error == 0 || error == kErrorCancelled || error == kErrorAccountLocked) break;
  }
  return error;
}

DBError DBSession::ZoroLogInOrRefresh(unistring const& hostName) {
  if (ZORO::GetInstance().HaveSecurityToken() && !ZORO::GetInstance().GetToken(false).empty()) return 0;
  LoginFlags flags;
  flags.bits = LoginFlags::kMayUseToken;
  DBAuthenticationInfo credentials;
  std::unique_ptr<unistringSecure> newPassword;
  return Authenticate(0, flags, UniversalPath(), credentials, newPassword,
                      {{}, hostName, kVerifiedHost, true});
}

DBError DBFileUser::Relogin(DBAuthenticationInfo const& given, bool prompt, int attempts) {
  if (!mHasSession || !HasFile()) return kErrorFileClosed;
  DBAuthenticationInfo const former = mCredentials;
  bool const wasSessions = IsSameUser(former, mSession.mCredentials);
  HBKey<255> account(KNull);
  DBAuthenticationInfo credentials(given);
  DBError error;
  if (prompt) {
    credentials.SetPromptForAuth(true);
    DBSession::LoginFlags flags;
    flags.bits = DBSession::LoginFlags::kRelogin;
    error = mSession.UILogin(*this, credentials, flags, 0, account, attempts);
  } else {
    if (credentials.GetType() != DBAuthenticationInfo::kDefaultAdministrator)
      credentials.SetPrivilegeExtension(GetKind(mCredentials));
    error = LoginFileUser(*this, credentials, account, nullptr);
    if (error == 0) {
      mCredentials = credentials;
      SetUpdatedPassword(credentials.GetPassword());
    }
  }
  if (error != 0 && DBSession::Opening::IsAnnounced(*this))
    DBEventSender::SendRefusal(DBEventSender::kLoginFailed, given, *this, error);
  if (IsWrongGuess(error)) DBSession::LoginDelay();
  if (error != 0) return error;
  if (IsSameUser(mCredentials, mSession.mCredentials)) {
    mOpeningFlags &= ~kHasOtherUser;
  } else if (wasSessions) {
    mOpeningFlags |= kHasOtherUser;
  }
  DBSession::Opening::TakeOver(*this, account, former, nullptr);
  return 0;
}

DBError DBSession::Opening::LoginAgain(DBFileUser& fileUser, DBFileUser const* parent,
                                       DBAuthenticationInfo const& credentials,
                                       MutexHolder<LongWaitMutex>& session, FileUsers* reached) {
  fileUser.mSession.mIsExplicitOpen = !parent;
  fileUser.SetIsValid(false);
  DBAuthenticationInfo const former = fileUser.mCredentials;
  HBKey<255> account(KNull);
  DBError error;
  {
    struct Status {
      explicit Status(DBFileUser& fileUser) : fileUser(fileUser) { fileUser.mAuthStatus = kLogsInAgain; }
      ~Status() { fileUser.mAuthStatus = 0; }  // also when the application throws
      DBFileUser& fileUser;
    } const status(fileUser);
    error = fileUser.mSession.Login(fileUser, parent, credentials, account, session);
  }
  if (error != 0) return error;
  fileUser.mOpeningFlags &= ~kIsLeft;
  TakeOver(fileUser, account, former, &session, reached);
  return 0;
}

void DBSession::Opening::TakeOver(DBFileUser& fileUser, HBAbstractKey const& account,
                                  DBAuthenticationInfo const& former, MutexHolder<LongWaitMutex>* session,
                                  FileUsers* reached) {
  fileUser.mTimeLastAuthenticated = DateTime::Now();
  unistring const formerName = std::exchange(fileUser.mLoginName, fileUser.GetUserNameW());
  // An identity service may let many people in with the same account.
  bool const isOther =
      !(account == fileUser.GetUserAccountKey()) || !fileUser.GetUserNameW().CaseInsensitiveEqual(formerName);
  bool const isOfHost = fileUser.mCredentials.GetType() == DBAuthenticationInfo::kDefaultAdministrator;
  fileUser.SetPrivileges(account, fileUser.IsLocal() && isOfHost);
  if (IsAnnounced(fileUser)) {
    DBEventSender::Send(DBEventSender::kLogout, former, fileUser);
    DBEventSender::Send(DBEventSender::kLoginSucceeded, fileUser.mCredentials, fileUser);
  }
  if (session) {
    fileUser.SetIsValid(true);
    session->Release();
  }
  fileUser.ForgetCatalogs(KNull);
  if (isOther) {
    // Records that the former user has made are nothing to this one. A guest may only have lent his login.
    HBPosition own(fileUser.mTempFile.get(), KNull);
    HBPosition aside;
    if (fileUser.GetGuest() && !session && !own.NodeExists(kCreatedBefore))
      aside.PutAnchor(own, kCreatedBefore);
    for (DBTableProxy const* const table : fileUser.GetTableProxyList()) {
      HBKey<15> made(table->GetTableKey());
      made.Append(KAccess);
      if (aside.IsAssociated() && own.NodeExists(made)) aside.CopyFrom(own, made, 0, nullptr);
      own.Delete(made);
    }
    // An external database may know the two by other names.
    std::vector<RefCountedObjPtr<DBDataSource>> sources;
    {
      std::lock_guard const lock(fileUser.mReferencesMutex);
      for (auto const& [key, source] : fileUser.mDataSources) sources.push_back(source);
    }
    for (auto const& source : sources) {
      source->ClearConnectionFailure();        // whom it has refused was the former user
      static_cast<void>(source->Reconnect());  // the next reading tells
    }
    for (DBTableProxy* const table : fileUser.GetTableProxyList()) table->DropLoadedRecords();
    FileUsers first{{&fileUser}, session != nullptr};
    FileUsers& all = reached ? *reached : first;
    if (all.areOpened) {  // rules may ask for them
      fileUser.mGlobalVars.ClearVariables();
      fileUser.mScopedVars.ClearVariables();
      for (DBTableProxy* const table : fileUser.GetTableProxyList()) table->GiveUpGlobals();
    }
    bool const hadLogin = former.GetType() != DBAuthenticationInfo::kNone;
    TakeOverReferences(fileUser, hadLogin ? formerName : unistring(), all, fileUser);
  }
  fileUser.NotifyCatalogChange(KNull, false);  // whoever is told reads at once
}

void DBSession::Opening::GiveBack(DBFileUser& fileUser, HBAbstractKey const& account,
                                  DBAuthenticationInfo const& credentials, unistring const& password) {
  DBAuthenticationInfo const former = fileUser.mCredentials;
  fileUser.mCredentials = credentials;
  fileUser.SetUpdatedPassword(password);
  TakeOver(fileUser, account, former, nullptr);
}

// An account may have got another name meanwhile. One that a service gives to several people tells of none of them, nor does that of
// guests, whose key the host has, too.
bool DBSession::Opening::IsSamePerson(DBFileUser const& fileUser, unistring const& formerName,
                                      HBAbstractKey const& formerAccount) {
  unistring const& name = fileUser.GetUserNameW();
  if (name.CaseInsensitiveEqual(formerName)) return true;
  if (!(formerAccount == fileUser.GetUserAccountKey()) || formerAccount == DBUserAccount::KGuestAccount())
    return false;
  DBUserAccount const account(fileUser, formerAccount);
  return account.GetUserType() == DBUserAccount::kInternal && account.GetName().CaseInsensitiveEqual(name);
}

// Files that this one has opened have its former login, and the application may not even know of them. They get the login that they would
// get if they were opened now. Those with a login of their own keep it. Behind a file that had refused the former user nobody knows them
// apart, and there is no name.
void DBSession::Opening::TakeOverReferences(DBFileUser& fileUser, unistring const& formerName,
                                            FileUsers& reached, DBFileUser const& first) {
  std::vector<std::shared_ptr<DBFileUser>> others;
  {
    std::lock_guard const lock(fileUser.mReferencesMutex);
    others = fileUser.mFormerReferences;
    for (auto const& [key, known] : fileUser.mReferences) {
      if (known.fileUser) others.push_back(known.fileUser);
    }
    // What the former user was refused, this one may have.
    std::erase_if(fileUser.mReferences, [](auto const& entry) { return !entry.second.fileUser; });
  }
  std::erase_if(others, [&](std::shared_ptr<DBFileUser> const& other) {
    if (!(other->GetOpeningFlags() & kOpenForReference)) return true;
    // Where the former user had no account he is whoever has none.
    auto const is = [&](unistring const& name) { return other->GetUserNameW().CaseInsensitiveEqual(name); };
    bool const isFormers = formerName.empty() || is(formerName) ||
                           is(other->GetUserAccountCatalog().GetDocumentDefaultUserName());
    return (other->IsValid() && !isFormers) || !reached.insert(other.get()).second;
  });
  auto const logsIn = [&](DBFileUser& other) {
    try {
      MutexHolder<LongWaitMutex> opening(fileUser.mSession.mOpeningMutex);
      DBFileUser const& parent = MayHearPasswords(other, &fileUser) ? first : fileUser;
      return LoginAgain(other, &parent, DBAuthenticationInfo::EmptyInfo(), opening, &reached) == 0;
    } catch (
        ...) {  // by the application, which may be asked who he is: the others have the former user's login, too
      return false;
    }
  };
  for (std::shared_ptr<DBFileUser> const& other : others) {
    unistring const name = other->GetUserNameW();
    if (logsIn(*other)) continue;
    other->mCredentials.Clear();
    other->SetUpdatedPassword({});
    other->SetPrivileges(KUnknown, false);  // until somebody else logs in
    TakeOverReferences(*other, name, reached, first);
  }
}

}  // namespace Velmar
