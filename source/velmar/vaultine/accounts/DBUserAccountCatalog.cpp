#include "DBAuthFile.h"
#include "DBFileUser.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBUserAccount.h"
#include "vaultine/accounts/AccountTexts.h"
#include "vaultine/accounts/Tampering.h"

namespace Velmar {

// Beside what all catalogs have there are below the catalog's data:
//   06  password of the file's usual login, 10 its name: the application must be able to use them
//   18  flags of that login, as decimal text

namespace {

constexpr int kAccessDenied = 9;
constexpr int kInsufficientAccess = 207;
constexpr int kPasswordExpired = 211;
constexpr int kInvalidAccount = 212;

using Accounts = DBMemberTypedIterator<DBUserAccount>;

DBError CreateIfMissing(DBCatalog& catalog) {
  if (catalog.Exists()) return 0;
  DBError const error = catalog.Create();
  return error == 0 ? catalog.Commit(true) : error;
}

bool IsRightPassword(DBError const& error) noexcept { return error == 0 || error == kPasswordExpired; }

}  // namespace

DBUserAccountCatalog::ExternalAuthenticator DBUserAccountCatalog::sExternalAuthenticator = nullptr;

DBUserAccountCatalog::DBUserAccountCatalog(DBFileUser& fileUser)
    : DBCatalog(fileUser, KUserAccounts, KUserAccounts, kNeedMemberNameUnique),
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)) {}

// --- A new file --------------------------------------------------------------------------------------------

DBError DBUserAccountCatalog::Create() {
  if (DBError const error = DBCatalog::Create(); error != 0) return error;
  unistring const administrator = GetAccountText(120, u"Admin");
  SetDocumentDefaultUserName(administrator);
  SetDocumentDefaultPassword({});
  SetDocumentFlags(kMayUseKeychain);

  // The accounts refer to privilege sets, and the extended privileges list them.
  DBFileUser& fileUser = GetFileUser();
  DBError error = CreateIfMissing(fileUser.GetPrivilegesCatalog());
  if (error == 0) error = CreateIfMissing(fileUser.GetPrivilegeExtensionsCatalog());
  if (error == 0) error = CreateIfMissing(fileUser.GetAuthFileCatalog());
  if (error == 0) error = DBAuthFileCatalog::AddAuthorization(fileUser, fileUser);  // it may refer to itself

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
  if (error == 0) error = add(nullptr, administrator, DBPrivileges::KFullAccess(), false);
  if (error != 0) Abort();
  return error;
}

DBError DBUserAccountCatalog::Open(bool force) {
  DBFileUser const& fileUser = GetFileUser();
  bool const mayOpen =
      fileUser.HasGlobalAccess() || fileUser.GetPrivileges()->HasFileOptions(DBPrivileges::kManageAccounts);
  return mayOpen ? DBCatalog::Open(force) : kInsufficientAccess;
}

DBError DBUserAccountCatalog::Validate(InteractiveErrorHandler*) {
  Accounts accounts(*this, kByKey);
  while (DBUserAccount const* const account = accounts.GetNext()) {
    if (account->IsEnabled()) return 0;
  }
  return kAccessDenied;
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
  SetMemberData(KDefaults, unistring::FromASCII(std::to_string(static_cast<std::uint32_t>(flags))));
}

// --- Logins ------------------------------------------------------------------------------------------------

// NOT BUILT YET: hosts that refuse full access to those who have no real password
DBError DBUserAccountCatalog::InternalAuthenticator(DBFileUser const* fileUser,
                                                    DBAuthenticationInfo const& credentials,
                                                    HBAbstractKey& account) {
  if (!fileUser) return kAccessDenied;
  Accounts accounts(fileUser->GetUserAccountCatalog(), kByCustomOrder);
  while (DBUserAccount const* const candidate = accounts.GetNext()) {
    if (candidate->GetUserType() != DBUserAccount::kInternal ||
        !candidate->GetName().CaseInsensitiveEqual(credentials.GetUserNameW()))
      continue;
    account = candidate->GetKey();
    return candidate->TestQNPassword(credentials.GetPassword(), false);
  }
  return kInvalidAccount;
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
bool DBUserAccountCatalog::HasBeenTampered() { return HasChangedMember<DBUserAccount>(*this, true); }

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
