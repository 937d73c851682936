#include "DBAuthenticationInfo.h"

#include "DBPrivilegeExtensions.h"
#include "ZORO.h"
#include "vaultine/accounts/AccountTexts.h"

namespace Velmar {

unistring const DBAuthenticationInfo::kPredefined = u"[\uE002]";

DBAuthenticationInfo const& DBAuthenticationInfo::EmptyInfo() {
  static auto const& empty = *new DBAuthenticationInfo;
  return empty;
}

DBAuthenticationInfo::AuthTypes DBAuthenticationInfo::GetType() const noexcept {
  if (mIsOAuth) return kOAuth;
  if (mName.empty()) return kNone;
  if (mPrivilegeExtension == kPredefined) return kDefaultAdministrator;
  return mName.Get() == kPredefined ? kGuest : kNameAndPassword;
}

DBAuthenticationInfo::DBAuthenticationInfo(unistring const& name, unistring const& password, int keywordIndex)
    : DBAuthenticationInfo(name, password) {
  if (keywordIndex >= 0 &&
      keywordIndex < static_cast<int>(std::size(DBPrivilegeExtensions::kBuiltInExtensions)))
    mPrivilegeExtension = DBPrivilegeExtensions::kBuiltInExtensions[keywordIndex];
}

DBAuthenticationInfo& DBAuthenticationInfo::operator=(DBAuthenticationInfo const& other) {
  if (this == &other) return *this;
  mName = other.mName;
  mPassword = other.mPassword;
  mOAuthGroupName = other.mOAuthGroupName;
  mSingleSignonSPN = other.mSingleSignonSPN;
  SetNTAuthentication(other.mNTAuthentication.data(), other.mNTAuthentication.size());
  mOAuth = other.mOAuth;
  mPrivilegeExtension = other.mPrivilegeExtension;
  mFlags = other.mFlags;
  mAccountType = other.mAccountType;
  mIsOAuth = other.mIsOAuth;
  return *this;
}

void DBAuthenticationInfo::Clear() noexcept {
  mName.Clear();
  mPassword.Clear();
  mOAuthGroupName.Clear();
  mPrivilegeExtension.clear();
  mFlags = 0;
  ClearOAuthInfo();
}

void DBAuthenticationInfo::WipeNTAuthentication() noexcept {
  if (!mNTAuthentication.empty()) ::explicit_bzero(mNTAuthentication.data(), mNTAuthentication.size());
  mNTAuthentication.clear();
}

void DBAuthenticationInfo::SetNTAuthentication(void const* data, std::size_t size) {
  std::vector<char> next(static_cast<char const*>(data), static_cast<char const*>(data) + size);
  WipeNTAuthentication();
  mNTAuthentication = std::move(next);  // a vector that grew would leave a copy behind
}

void DBAuthenticationInfo::ClearBackwardCompatibilityUserName() {
  if (mName == mPassword && !(mName.Get() == kPredefined)) mName.Clear();
}

// --- Identity services -------------------------------------------------------------------------------------

// Packed it is "OAUTH;first;second", or "OAUTH;QNIDTOKEN;token".

namespace {

constexpr std::string_view kMark = "OAUTH";
constexpr std::string_view kTokenMark = "QNIDTOKEN";
constexpr std::uint32_t kIdentityAccount = 42;

}  // namespace

void DBAuthenticationInfo::SetOAuthInfo(OAuthCredentials const& credentials) {
  mOAuth = credentials;
  mIsOAuth = true;
  ResetOAuth();
}

bool DBAuthenticationInfo::GetOAuthInfo(OAuthCredentials& credentials) const {
  if ((mOAuth.first.empty() || mOAuth.second.empty()) && mOAuth.token.empty()) return false;
  credentials = mOAuth;
  return true;
}

void DBAuthenticationInfo::ClearOAuthInfo() {
  mIsOAuth = false;
  mOAuth.first.Clear();
  mOAuth.second.Clear();
  mOAuth.token.Clear();
  WipeNTAuthentication();
  mAccountType = 0;
}

bool DBAuthenticationInfo::CarriesToken() const noexcept {
  return mIsOAuth && (mOAuth.first.empty() || mOAuth.second.empty()) && !mOAuth.token.empty();
}

void DBAuthenticationInfo::ResetOAuth() {
  mName.Clear();
  mPassword.Clear();
  unistring token = ZORO::GetInstance().GetToken(false);
  if (!token.empty()) mOAuth.token = token;
  token.SecureClear();
  std::string first;
  std::string second;
  if (!mOAuth.first.empty() && !mOAuth.second.empty()) {
    first = mOAuth.first.Get().ToUTF8();
    second = mOAuth.second.Get().ToUTF8();
  } else if (!mOAuth.token.empty()) {
    first = kTokenMark;
    second = mOAuth.token.Get().ToUTF8();
    mAccountType = kIdentityAccount;
  }
  std::string packed;
  packed.reserve(kMark.size() + first.size() + second.size() + 2);
  packed.append(kMark).append(1, ';').append(first).append(1, ';').append(second);
  SetNTAuthentication(packed.data(), packed.size());
  for (std::string* const text : {&first, &second, &packed}) ::explicit_bzero(text->data(), text->size());
}

void DBAuthenticationInfo::ExtractOAuth() {
  std::string_view const packed(mNTAuthentication.data(), mNTAuthentication.size());
  std::size_t const one = packed.find(';');
  std::size_t const two = one == packed.npos ? packed.npos : packed.find(';', one + 1);
  if (two == packed.npos || packed.find(';', two + 1) != packed.npos) return;
  std::string_view const first = packed.substr(one + 1, two - one - 1);
  std::string_view const second = packed.substr(two + 1);
  mIsOAuth = packed.substr(0, one) == kMark;
  if (mIsOAuth) {  // it has neither; whoever sends them along would guess without a limit
    mName.Clear();
    mPassword.Clear();
  }
  if (first == kTokenMark) {
    mOAuth.token = unistring::FromUTF8(second);
  } else {
    mOAuth.first = unistring::FromUTF8(first);
    mOAuth.second = unistring::FromUTF8(second);
  }
}

void DBNextLoginStep::TakeOver(Error const& error, DBAuthenticationInfo& credentials) {
  if (auto const* const step = dynamic_cast<DBNextLoginStep const*>(ExtendedError::GetPtr(error)))
    credentials.SetNTAuthentication(step->mQuestion.data(), step->mQuestion.size());
}

void DBAuthenticationInfo::SetToPredefined(AuthTypes type) {
  Clear();
  if (type == kGuest) {
    mName = mPassword = kPredefined;
  } else if (type == kDefaultAdministrator) {
    mPrivilegeExtension = kPredefined;
    mName = GetAccountText(121, u"[Full Access]");
  } else if (type == kOAuth) {
    SetOAuthInfo({});
  }
}

void DBAuthenticationInfo::SetToUserNamePassword(unistring const& name, unistring const& password,
                                                 bool reset) {
  if (reset) Clear();
  mName = name;
  mPassword = password;
}

// Only logins by name differ among each other.
VELMAR_EXPORT bool operator==(DBAuthenticationInfo const& a, DBAuthenticationInfo const& b) noexcept {
  DBAuthenticationInfo::AuthTypes const type = a.GetType();
  if (type != b.GetType()) return false;
  return type != DBAuthenticationInfo::kNameAndPassword ||
         (a.mName.Get().CaseInsensitiveEqual(b.mName) && a.mPassword == b.mPassword &&
          a.mPrivilegeExtension == b.mPrivilegeExtension && a.mNTAuthentication == b.mNTAuthentication);
}

}  // namespace Velmar
