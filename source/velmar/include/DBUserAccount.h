#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "DBAuthenticationInfo.h"
#include "DBMemberOrdering.h"
#include "DBPassword.h"
#include "DBSecurityCatalog.h"
#include "support/DateTime.h"
#include "support/LockableList.h"

namespace Velmar {

class DBDateTimeKey;
class DBFile;
class DBUserAccountCatalog;
class RCConnection;

// One login of a file: a name, its proof and its privilege set. That binds an application's users, not the application.
class VELMAR_EXPORT DBUserAccount : public DBCatalogMember {
public:
  // Accounts of other types than the first are checked by the application. Two bits of the type say how.
  enum UserType : std::uint8_t {
    kInternal = 0,  // the file keeps its password
    kGroupBit = 0x01,
    kOAuthBit = 0x02,
    kZOROUser = 42,
    kZOROGroup = 43,
  };
  static inline unistring const& sGuestAccountName = DBAuthenticationInfo::kPredefined;
  static HBSerialKey<7> const& KGuestAccount() noexcept;

  DBUserAccount(DBUserAccountCatalog& catalog, HBAbstractKey const& key);
  DBUserAccount(DBUserAccountCatalog& catalog, unistring const& name);  // KUnknown when nobody has it
  DBUserAccount(DBFileUser const& fileUser, HBAbstractKey const& key);
  DBUserAccount(DBFileUser const& fileUser, unistring const& name);

  UserType GetUserType() const;
  void SetUserType(UserType type);
  static bool IsOAuthUserType(UserType type) noexcept { return type & kOAuthBit; }
  static bool IsGroupNameType(UserType type) noexcept { return type & kGroupBit; }
  bool IsOAuthAccount() const { return IsOAuthUserType(GetUserType()); }
  bool IsGroupName() const { return IsGroupNameType(GetUserType()); }
  unistring GetDescription() const { return GetMemberData(KDescription); }
  void SetDescription(unistring const& text);
  unistring GetUserAccountName() const;  // as people see it

  bool IsEnabled() const;
  void SetEnabled(bool enabled);
  bool IsForceExpire() const;  // the password must be changed at the next login
  void SetForceExpire(bool expire);
  bool GetExpiresDate(unistring& text, Locale const& locale) const;  // false: the password stays valid

  HBSerialKey<7> GetPrivilegesKey() const;  // KUnknown when it has none
  void SetPrivilegesKey(HBSerialKey<7> const& key);

  // 212: not the password, or the file keeps none; 210: disabled; 211: the right one, but it has expired.
  DBError TestQNPassword(unistring const& password, bool ignoreDisabled) const;
  // 206: the user may not; 208: too short, with a DBMinPassLengthError; 209: it is the same; 11: too long.
  // `ownChange` is what users do with their own passwords, unless somebody else has changed them since their login.
  DBError SetPassword(unistring const& password, bool ownChange);
  DBError Commit(bool abortOnError = true, InteractiveErrorHandler* handler = nullptr) override;
  bool GetDBPassword(DBPassword& password) const;
  void SetDBPassword(DBPassword const& password);
  DBError UpdatePasswordMethod();  // to the form that is written now

  // The names of accounts that an identity service knows have four parts.
  unistring GetZOROTeamID() const { return GetZOROPart(0); }
  unistring GetZOROEntityID() const { return GetZOROPart(1); }
  unistring GetZOROTeamName() const { return GetZOROPart(2); }
  unistring GetZOROEntityName() const { return GetZOROPart(3); }
  static std::vector<unistring> ParseZOROName(unistring const& name, int lastPart);
  static unistring CombineZOROName(unistring const& teamID, unistring const& teamName,
                                   unistring const& entityID, unistring const& entityName);
  DBError SetZOROName(unistring const& teamID, unistring const& teamName, unistring const& entityID,
                      unistring const& entityName) {
    return SetName(CombineZOROName(teamID, teamName, entityID, entityName));
  }

  // Only users with full access may change accounts that give it, or give it to others.
  bool HasSufficientAccess() const;
  bool HasSufficientAccessToSetPrivilegesKey(HBSerialKey<7> const& key) const;
  // 207: not this user. Who may open no account but his own keeps nobody from changing it: then his commit may be refused (8003).
  DBError Open(bool ignoreCheckOut = false) override;
  DBError Create(HBAbstractKey const* key = nullptr) override;
  // 216: there is only one guest account. A guest sets the copy's password before its commit, since his host tells him none.
  DBError Duplicate(DBCatalogMember const& source) override;
  DBError ValidateName(unistring const& name) const override;
  // 109: it has no privilege set, as a copy in another file; 208: nobody has given it a password, be it an empty one.
  DBError Validate(InteractiveErrorHandler* handler) override;
  void ClearCachedData() override;

  // The digest that guards it. The catalog compares it with the stored one.
  CRC ComputeCRC() const override;
  DBError UpdateCRCMethod();
  bool DoRecover(Task& task, RecoverInfo& info) override;

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;

private:
  unistring GetZOROPart(int part) const;
  DateTime GetStatusInfo() const;
  void SetStatusInfo(DateTime const& status);
  void SetStatusFlag(std::int32_t flag, bool on);
  bool WasOtherType() const noexcept { return mFormerType > kInternal; }
  bool MatchPasswordData(unistring const& password) const;
  DBError SetPasswordData(unistring const& password);
  void UpdateCRC();

  int mFormerType = -1;                           // before this edit changed it
  std::unique_ptr<unistringSecure> mOwnPassword;  // that the user of the file has given himself in this edit
};

// The accounts of a file, and the login that it uses by itself.
class VELMAR_EXPORT DBUserAccountCatalog : public DBSecurityCatalog,
                                           public M_DBNameList,
                                           public M_DBCustomList {
public:
  // Lets an application check logins itself. 0 accepts one, and `account` names the account that it gets;
  // other errors refuse it. There is no file user when a host checks who connects, and no connection for
  // logins on this machine.
  using ExternalAuthenticator = DBError (*)(DBFileUser const* fileUser, DBAuthenticationInfo& credentials,
                                            HBAbstractKey& account, unsigned flags,
                                            RCConnection const* connection);
  enum DocumentFlags : std::uint32_t { kMayUseKeychain = 0x01, kSignInOnly = 0x02 };

  explicit DBUserAccountCatalog(DBFileUser& fileUser);

  // With all that guards a new file: its privilege sets, its extended privileges, the guest and "Admin".
  DBError Create() override;
  // Of a damaged file: what of all that is missing. Its only account is then the guest, who is disabled, so that nobody
  // gets in by what was damaged.
  DBError CreateLost();
  // 207: not this user. 9: nor a guest without full access, at hosts of former releases. For moments alone: until it is closed nobody can
  // change his password, and who has to can't log in (8003).
  DBError Open(bool force = false) override;
  // 9: nobody could log in with full access any more.
  DBError Validate(InteractiveErrorHandler* handler) override;
  DBError MayStore(DBCatalogMember const* member, bool deleting) override;
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBUserAccount>(*this, key);
  }

  // The login of those who open the file without one.
  unistring GetDocumentDefaultUserName() const { return GetMemberData(KName); }
  void SetDocumentDefaultUserName(unistring const& name) { SetMemberData(KName, name); }
  unistringSecure GetDocumentDefaultPassword() const;
  void SetDocumentDefaultPassword(unistring const& password);
  DocumentFlags GetDocumentFlags() const;
  void SetDocumentFlags(DocumentFlags flags);

  bool HasEnabledAccountType(DBUserAccount::UserType type);
  // Both are for files of this machine. A host tells nobody the passwords, and without them a guest's answers say nothing.
  bool HasBeenTampered();
  bool IsInsecure();  // somebody gets full access without a real password
  void UpdatePasswordMethod();
  DBError UpdateCRCMethod();

  // Checks credentials as a login does. Defined with the logins, above the accounts.
  DBError LoginValid(DBAuthenticationInfo& credentials, HBAbstractKey& account);
  // Against the accounts of the file alone. `account` is set when the name is right.
  static DBError InternalAuthenticator(DBFileUser const* fileUser, DBAuthenticationInfo const& credentials,
                                       HBAbstractKey& account);

  // Set by the application before it opens files.
  static ExternalAuthenticator GetExternalAuthenticator() noexcept { return sExternalAuthenticator; }
  static void SetExternalAuthenticator(ExternalAuthenticator authenticator) noexcept {
    sExternalAuthenticator = authenticator;
  }

  // Whether a host shows its files only to those who can log in to one of them.
  static bool RequiresLoginForFileList() noexcept { return sRequiresLoginForFileList; }
  static void SetRequiresLoginForFileList(bool required) noexcept { sRequiresLoginForFileList = required; }
  // Checks who connects to a host, for credentials that ask for it: account, password and address.
  using SessionMgrVerify = DBError (*)(std::string const& account, std::string const& password,
                                       std::string const& address);
  static SessionMgrVerify GetSessionMgrVerify() noexcept { return sSessionMgrVerify; }
  static void SetSessionMgrVerify(SessionMgrVerify verify) noexcept { sSessionMgrVerify = verify; }
  // Chooses the files that somebody may see whom an identity service has signed in. They come as an empty list.
  using FileFilter = DBError (*)(DBAuthenticationInfo& credentials, LockableList<DBFile*>& files);
  static FileFilter GetDBFilteringUsingZOROCall() noexcept { return sFileFilter; }
  static void SetDBFilteringUsingZOROCall(FileFilter filter) noexcept { sFileFilter = filter; }

  // Says where the folders for a file's containers begin; an error leaves them where the file is.
  using PathPrefixSetter = DBError (*)(UniversalPath const& file, unistring& prefix);
  static PathPrefixSetter GetDBRCPathPrefixSetter() noexcept { return sDBRCPathPrefixSetter; }
  static void SetDBRCPathPrefixSetter(PathPrefixSetter setter) noexcept { sDBRCPathPrefixSetter = setter; }

  // What the application keeps with the accounts belongs to the file, not to its copies, nor to what is recovered of it.
  static void DoPostClone(HBPosition const& root);
  static void DoRecoverClientUserData(HBPosition const& root) { DoPostClone(root); }

protected:
  DBError ValidateChange(DBCatalogMember const& member, bool deleting) override;

private:
  bool IsPasswordOfAll(DBUserAccount const& account, unistring const& password) const;
  DBError CreateAccounts(bool withAdministrator);
  DBError CreateMissingGuards();
  bool HasAdministrator(HBAbstractKey const& butThis);
  static inline std::atomic<bool> sRequiresLoginForFileList{false};
  static inline std::atomic<SessionMgrVerify> sSessionMgrVerify{nullptr};
  static inline std::atomic<FileFilter> sFileFilter{nullptr};
  static ExternalAuthenticator sExternalAuthenticator;
  static PathPrefixSetter sDBRCPathPrefixSetter;
};

}  // namespace Velmar
