#include "DBAuthenticationInfo.h"

#include "vaultine/accounts/AccountTexts.h"

namespace Velmar {

unistring const DBAuthenticationInfo::kPredefined = u"[\uE002]";

DBAuthenticationInfo const& DBAuthenticationInfo::EmptyInfo() {
  static DBAuthenticationInfo const empty;
  return empty;
}

DBAuthenticationInfo::AuthTypes DBAuthenticationInfo::GetType() const noexcept {
  if (mIsOAuth) return kOAuth;
  if (mName.empty()) return kNone;
  if (mPrivilegeExtension == kPredefined) return kDefaultAdministrator;
  return mName.Get() == kPredefined ? kGuest : kNameAndPassword;
}

void DBAuthenticationInfo::Clear() noexcept {
  mName.Clear();
  mPassword.Clear();
  mPrivilegeExtension.clear();
  mFlags = 0;
  mAccountType = 0;
  mIsOAuth = false;
}

void DBAuthenticationInfo::SetToPredefined(AuthTypes type) {
  Clear();
  if (type == kGuest) {
    mName = mPassword = kPredefined;
  } else if (type == kDefaultAdministrator) {
    mPrivilegeExtension = kPredefined;
    mName = GetAccountText(121, u"[Full Access]");
  } else if (type == kOAuth) {
    mIsOAuth = true;  // NOT BUILT YET: what identity services say
  }
}

void DBAuthenticationInfo::SetToUserNamePassword(unistring const& name, unistring const& password,
                                                 bool reset) {
  if (reset) Clear();
  mName = name;
  mPassword = password;
}

// Only logins by name differ among each other.
bool operator==(DBAuthenticationInfo const& a, DBAuthenticationInfo const& b) noexcept {
  DBAuthenticationInfo::AuthTypes const type = a.GetType();
  if (type != b.GetType()) return false;
  return type != DBAuthenticationInfo::kNameAndPassword ||
         (a.mName.Get().CaseInsensitiveEqual(b.mName) && a.mPassword == b.mPassword &&
          a.mPrivilegeExtension == b.mPrivilegeExtension);
}

}  // namespace Velmar
