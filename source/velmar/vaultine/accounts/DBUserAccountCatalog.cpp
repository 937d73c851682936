#include "DBAuthFile.h"
#include "DBFileUser.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBUserAccount.h"
#include "support/Collation.h"
#include "support/Digits.h"
#include "vaultine/accounts/AccountTexts.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/accounts/NewPassword.h"
#include "vaultine/accounts/Tampering.h"
#include "vaultine/catalog/MemberChange.h"

namespace Velmar {

// Beside what all catalogs have there are below the catalog's data:
//   06  password of the file's usual login, 10 its name: the application must be able to use them
//   18  flags of that login, as decimal text

namespace {

using Accounts = DBMemberTypedIterator<DBUserAccount>;

DBError CreateIfMissing(DBCatalog& catalog) {
  if (catalog.Exists()) return 0;
  DBError const error = catalog.Create();
  return error == 0 ? catalog.Commit(true) : error;
}

bool IsRightPassword(DBError const& error) noexcept { return error == 0 || error == kErrorPasswordExpired; }

}  // namespace

DBUserAccountCatalog::ExternalAuthenticator DBUserAccountCatalog::sExternalAuthenticator = nullptr;
DBUserAccountCatalog::PathPrefixSetter DBUserAccountCatalog::sDBRCPathPrefixSetter = nullptr;

DBUserAccountCatalog::DBUserAccountCatalog(DBFileUser& fileUser)
    : DBSecurityCatalog(fileUser, KUserAccounts, kNeedMemberNameUnique),
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)) {}

// --- A new file --------------------------------------------------------------------------------------------

// The accounts refer to privilege sets, and the extended privileges list them.
DBError DBUserAccountCatalog::CreateMissingGuards() {
  DBFileUser& fileUser = GetFileUser();
  bool const isProtected = fileUser.GetAuthFileCatalog().Exists();
  DBError error = CreateIfMissing(fileUser.GetPrivilegesCatalog());
  if (error == 0) error = CreateIfMissing(fileUser.GetPrivilegeExtensionsCatalog());
  if (error == 0) error = CreateIfMissing(fileUser.GetAuthFileCatalog());
  if (error == 0 && !isProtected)
    error = DBAuthFileCatalog::AddAuthorization(fileUser, fileUser);  // it may refer to itself
  return error;
}

DBError DBUserAccountCatalog::CreateAccounts(bool withAdministrator) {
  if (DBError const error = DBCatalog::Create(); error != 0 || !IsNew() || GetMemberCount() != 0)
    return error;
  DBError error = CreateMissingGuards();
  auto const add = [&](HBAbstractKey const* key, unistring const& name, HBSerialKey<7> const& privileges,
                       bool isGuest) {
    DBUserAccount account(*this, KUnknown);
    if (DBError const failure = account.Create(key); failure != 0) return failure;
    DBError failure = account.SetName(name);
    if (failure == 0) {
      account.SetPrivilegesKey(privileges);
      if (isGuest) {
        account.SetEnabled(false);
      } else {
        failure = account.SetPassword({}, false);
      }
    }
    if (failure == 0) return account.Commit(true);
    account.Abort();
    return failure;
  };
  if (error == 0)
    error = add(&DBUserAccount::KGuestAccount(), DBUserAccount::sGuestAccountName, DBPrivileges::KReadOnly(),
                true);
  if (error == 0 && withAdministrator) {
    unistring const administrator = GetAccountText(120, u"Admin");
    SetDocumentDefaultUserName(administrator);
    SetDocumentDefaultPassword({});
    SetDocumentFlags(kMayUseKeychain);
    error = add(nullptr, administrator, DBPrivileges::KFullAccess(), false);
  }
  if (error != 0) Abort();
  return error;
}

DBError DBUserAccountCatalog::Create() { return CreateAccounts(true); }

DBError DBUserAccountCatalog::CreateLost() {
  if (Exists()) return CreateMissingGuards();
  DBError const error = CreateAccounts(false);
  return error == 0 ? Commit(true, nullptr) : error;
}

DBError DBUserAccountCatalog::Open(bool force) {
  DBError const error = MayStore(nullptr, false);
  return error == 0 ? DBCatalog::Open(force) : error;
}

// --- Changes -----------------------------------------------------------------------------------------------

// The password, its date with what else is noted there, and the digest of the account.
bool HasOnlyNewPassword(DBUserAccount const& former, DBUserAccount const& account) {
  return ChangesOnly(former, account, {HBKey<2>(KRequests), HBKey<2>(0x0A), HBKey<2>(KCount)}) &&
         former.IsEnabled() == account.IsEnabled();
}

namespace {

bool IsAdministrator(DBUserAccount const& account) {
  return account.IsEnabled() && account.GetPrivilegesKey() == DBPrivileges::KFullAccess() &&
         (account.GetUserType() == DBUserAccount::kInternal ||
          DBUserAccountCatalog::GetExternalAuthenticator());
}

}  // namespace

// Accounts with full access are for those who have it, and the others for those who manage accounts.
// Everybody else may have the right to change the own password.
DBError DBUserAccountCatalog::MayStore(DBCatalogMember const* member, bool deleting) {
  DBFileUser& fileUser = GetFileUser();
  if (fileUser.HasGlobalAccess()) return 0;
  bool const manages = fileUser.HasAccess(DBPrivileges::kManageAccounts);
  if (!member) return manages ? 0 : kErrorNeedsFullAccess;
  auto const& account = static_cast<DBUserAccount const&>(*member);
  // Everybody may open his own: what he can change there he learns from it.
  if (!account.IsOpen() && account.GetKey() == fileUser.GetUserAccountKey()) return 0;
  DBUserAccountCatalog stored(fileUser);  // as it is for everybody
  DBUserAccount const former(stored, account.GetKey());
  bool const givesAll = former.GetPrivilegesKey() == DBPrivileges::KFullAccess() ||
                        account.GetPrivilegesKey() == DBPrivileges::KFullAccess();
  if (manages && !givesAll) return 0;
  bool const isOwn = !deleting && account.GetKey() == fileUser.GetUserAccountKey() &&
                     !(account.GetKey() == DBUserAccount::KGuestAccount()) &&
                     fileUser.HasAccess(DBPrivileges::kChangeOwnPassword);
  return isOwn && HasOnlyNewPassword(former, account) ? 0 : kErrorNeedsFullAccess;
}

bool DBUserAccountCatalog::HasAdministrator(HBAbstractKey const& butThis) {
  Accounts accounts(*this, kByKey);
  while (DBUserAccount const* const account = accounts.GetNext()) {
    if (!(account->GetKey() == butThis) && IsAdministrator(*account)) return true;
  }
  return false;
}

// A damaged file can have lost them all. Who recovers it has full access, and makes new ones.
DBError DBUserAccountCatalog::Validate(InteractiveErrorHandler*) {
  bool const isRecovered =
      GetFileUser().HasGlobalAccess() && (GetFileUser().GetOpeningFlags() & HBFile::kOpenForRecover);
  return isRecovered || HasAdministrator(KUnknown) ? 0 : kErrorAccessDenied;
}

DBError DBUserAccountCatalog::ValidateChange(DBCatalogMember const& member, bool deleting) {
  if (!deleting && IsAdministrator(static_cast<DBUserAccount const&>(member))) return 0;
  DBUserAccountCatalog stored(GetFileUser());
  bool const isLast =
      IsAdministrator(DBUserAccount(stored, member.GetKey())) && !stored.HasAdministrator(member.GetKey());
  return isLast ? kErrorAccessDenied : 0;
}

// --- The usual login ---------------------------------------------------------------------------------------

unistringSecure DBUserAccountCatalog::GetDocumentDefaultPassword() const {
  unistring text = GetMemberData(KRequests);
  unistringSecure password(text);
  text.SecureClear();
  return password;
}

void DBUserAccountCatalog::SetDocumentDefaultPassword(unistring const& password) {
  SetMemberData(KRequests, password);
}

DBUserAccountCatalog::DocumentFlags DBUserAccountCatalog::GetDocumentFlags() const {
  std::uint32_t flags = 0;
  for (char16_t const c : GetMemberData(KDefaults)) {
    if (c < u'0' || c > u'9') break;
    flags = flags * 10 + (c - u'0');
  }
  return static_cast<DocumentFlags>(flags);
}

void DBUserAccountCatalog::SetDocumentFlags(DocumentFlags flags) {
  SetMemberData(KDefaults, ToDigits(static_cast<std::uint32_t>(flags)));
}

// --- Logins ------------------------------------------------------------------------------------------------

DBError DBUserAccountCatalog::InternalAuthenticator(DBFileUser const* fileUser,
                                                    DBAuthenticationInfo const& credentials,
                                                    HBAbstractKey& account) {
  if (!fileUser) return kErrorAccessDenied;
  Accounts accounts(fileUser->GetUserAccountCatalog(), kByCustomOrder);
  unistring const name = ComposeLetters(credentials.GetUserNameW());
  while (DBUserAccount const* const candidate = accounts.GetNext()) {
    if (candidate->GetUserType() != DBUserAccount::kInternal ||
        !unistring(ComposeLetters(candidate->GetName())).CaseInsensitiveEqual(name))
      continue;
    account = candidate->GetKey();
    DBError const error = candidate->TestQNPassword(credentials.GetPassword(), false);
    bool const isRefused =
        IsRightPassword(error) && candidate->GetPrivilegesKey() == DBPrivileges::KFullAccess() &&
        !DBSharing::Get().AllowsInsecureFullAccess(fileUser->GetMainFile()) &&
        fileUser->GetUserAccountCatalog().IsPasswordOfAll(*candidate, credentials.GetPassword());
    return isRefused ? DBError(kErrorAccessDenied) : error;
  }
  return kErrorWrongAccount;
}

// None at all, or the one that the file keeps for everybody.
bool DBUserAccountCatalog::IsPasswordOfAll(DBUserAccount const& account, unistring const& password) const {
  return account.GetKey() == DBUserAccount::KGuestAccount() || password.empty() ||
         (account.GetName().CaseInsensitiveEqual(GetDocumentDefaultUserName()) &&
          IsRightPassword(account.TestQNPassword(GetDocumentDefaultPassword(), false)));
}

bool DBUserAccountCatalog::IsInsecure() {
  unistring const usualName = GetDocumentDefaultUserName();
  Accounts accounts(*this, kByCustomOrder);
  while (DBUserAccount const* const account = accounts.GetNext()) {
    if (!account->IsEnabled() || !(account->GetPrivilegesKey() == DBPrivileges::KFullAccess())) continue;
    if (account->GetKey() == DBUserAccount::KGuestAccount() ||
        IsRightPassword(account->TestQNPassword({}, false)))
      return true;
    if (account->GetName().CaseInsensitiveEqual(usualName) &&
        IsRightPassword(account->TestQNPassword(GetDocumentDefaultPassword(), false)))
      return true;
  }
  return false;
}

bool DBUserAccountCatalog::HasEnabledAccountType(DBUserAccount::UserType type) {
  Accounts accounts(*this, kByKey);
  while (DBUserAccount const* const account = accounts.GetNext()) {
    if (account->IsEnabled() && account->GetUserType() == type) return true;
  }
  return false;
}

// --- Digests and older files -------------------------------------------------------------------------------

// A file always has accounts: without any, somebody has taken them out.
bool DBUserAccountCatalog::HasBeenTampered() {
  std::vector<HBSerialKey<7>> keys;
  return !GetSealedMembers(keys) || keys.empty() || HasChangedMember<DBUserAccount>(*this, keys);
}

void DBUserAccountCatalog::UpdatePasswordMethod() {
  Accounts accounts(*this, kByKey);
  while (DBUserAccount* const account = accounts.GetNext())
    static_cast<void>(account->UpdatePasswordMethod());  // others may still be read
}

DBError DBUserAccountCatalog::UpdateCRCMethod() {
  DBError result;
  Accounts accounts(*this, kByKey);
  while (DBUserAccount* const account = accounts.GetNext()) {
    if (DBError const error = account->UpdateCRCMethod(); error != 0) result = error;
  }
  return result;
}

void DBUserAccountCatalog::DoPostClone(HBPosition const& root) {
  HBPosition members;
  HBKey<255> path;
  path.Concat(KUserAccounts, KItems);
  std::vector<HBKey<255>> data;
  if (members.GetAnchor(root, path)) {
    for (HBKey<255> member; members.GetNext(member) != HBPosition::kNoNode;) {
      data.push_back(member);
      data.back().Append(KClientUserData);
    }
    for (HBKey<255> const& key : data) members.Delete(key);
  }
  path.Concat(KStatus, KClientUserData);
  HBPosition(root).Delete(path);
}

}  // namespace Velmar
