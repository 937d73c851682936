#pragma once

#include <cstdint>
#include <vector>

#include "support/Error.h"
#include "support/Unistring.h"

namespace Velmar {

// The credentials of a login. Their texts are wiped from memory when they go.
class VELMAR_EXPORT DBAuthenticationInfo {
public:
  enum AuthTypes : std::uint32_t {
    kNone = 0,
    kGuest = 1,
    kDefaultAdministrator = 2,
    kNameAndPassword = 3,
    kOAuth = 4,
  };
  static unistring const kPredefined;  // marks the guest, and the login that needs no password

  // What an identity service has given: the two parts of a sign-in, or a token.
  struct OAuthCredentials {
    unistringSecure first;
    unistringSecure second;
    unistringSecure token;
  };

  DBAuthenticationInfo() = default;
  DBAuthenticationInfo(unistring const& name, unistring const& password) : mName(name), mPassword(password) {}
  // For a client of a kind that has an extended privilege, by DBPrivilegeExtensions::BuiltInExtensions.
  DBAuthenticationInfo(unistring const& name, unistring const& password, int keywordIndex);
  DBAuthenticationInfo(DBAuthenticationInfo const&) = default;
  DBAuthenticationInfo& operator=(DBAuthenticationInfo const& other);
  ~DBAuthenticationInfo() { WipeNTAuthentication(); }
  explicit DBAuthenticationInfo(AuthTypes type) {
    if (type != kOAuth) SetToPredefined(type);  // there is nothing yet to sign in with
  }
  static DBAuthenticationInfo const& EmptyInfo();

  AuthTypes GetType() const noexcept;
  void SetToPredefined(AuthTypes type);  // kOAuth: whoever is signed in with the identity service
  void SetToUserNamePassword(unistring const& name, unistring const& password, bool reset);
  void Clear() noexcept;

  unistring const& GetUserNameW() const noexcept { return mName; }
  unistring const& GetPassword() const noexcept { return mPassword; }
  void SetNewPassword(unistring const& password) { mPassword = password; }
  unistring const& GetPrivilegeExtension() const noexcept { return mPrivilegeExtension; }
  void SetPrivilegeExtension(unistring const& keyword) { mPrivilegeExtension = keyword; }
  unistring const& GetOAuthGroupName() const noexcept { return mOAuthGroupName; }
  void SetOAuthGroup(unistring const& name) { mOAuthGroupName = name; }
  void GetSingleSignonSPN(unistring& name) const { name = mSingleSignonSPN; }
  void SetSingleSignonSPN(unistring const& name) { mSingleSignonSPN = name; }
  std::vector<char> const& GetNTAuthentication() const noexcept { return mNTAuthentication; }
  void SetNTAuthentication(void const* data, std::size_t size);
  // A name that only repeats the password goes: older clients send it so.
  void ClearBackwardCompatibilityUserName();

  // What an identity service has given travels packed, as NT authentication.
  bool GetIsOAuth() const noexcept { return mIsOAuth; }
  void SetOAuthInfo(OAuthCredentials const& credentials);
  bool CarriesToken() const noexcept;                      // it travels with them
  bool GetOAuthInfo(OAuthCredentials& credentials) const;  // false: there is nothing to sign in with
  void ClearOAuthInfo();
  void ResetOAuth();  // packs them, with the token of who is signed in here
  void ExtractOAuth();

  std::uint32_t GetAccountType() const noexcept { return mAccountType; }
  void SetAccountType(std::uint32_t type) noexcept { mAccountType = type; }

  // What a login is to do with them; one at a time, so that each setter takes back the others.
  bool GetPromptForAuth() const noexcept { return mFlags & kPromptForAuth; }
  void SetPromptForAuth(bool on) noexcept { SetFlag(kPromptForAuth, on); }
  bool GetSingleSignon() const noexcept { return mFlags & kSingleSignon; }
  void SetSingleSignon(bool on) noexcept { SetFlag(kSingleSignon, on); }
  bool GetOverrideDefault() const noexcept { return mFlags & kOverrideDefault; }
  void SetOverrideDefault(bool on) noexcept { SetFlag(kOverrideDefault, on); }
  bool HasFullAccessPrivilege() const noexcept { return mFlags & kFullAccessPrivilege; }
  void SetFullAccessPrivilege(bool on) noexcept { SetFlag(kFullAccessPrivilege, on); }
  bool GetForceAuthenticate() const noexcept { return mFlags & kForceAuthenticate; }
  void SetForceAuthenticate(bool on) noexcept { SetFlag(kForceAuthenticate, on); }
  bool GetUseSessionMgrID() const noexcept { return mFlags & kUseSessionMgrID; }
  void SetUseSessionMgrID(bool on) noexcept { SetFlag(kUseSessionMgrID, on); }

  friend bool operator==(DBAuthenticationInfo const& a, DBAuthenticationInfo const& b) noexcept;

private:
  enum Flags : std::uint32_t {
    kPromptForAuth = 0x01,
    kSingleSignon = 0x02,
    kOverrideDefault = 0x04,
    kFullAccessPrivilege = 0x08,
    kForceAuthenticate = 0x10,
    kUseSessionMgrID = 0x20,
  };
  void SetFlag(Flags flag, bool on) noexcept { mFlags = on ? static_cast<std::uint32_t>(flag) : 0; }
  void WipeNTAuthentication() noexcept;

  unistringSecure mName;
  unistringSecure mPassword;
  unistringSecure mOAuthGroupName;
  unistringSecure mSingleSignonSPN;
  std::vector<char> mNTAuthentication;
  OAuthCredentials mOAuth;
  unistring mPrivilegeExtension;  // what kind of client this is
  std::uint32_t mFlags = 0;
  std::uint32_t mAccountType = 0;
  bool mIsOAuth = false;
};

// 8400: an identity service has more to ask. Who answers sends it back as NT authentication.
class VELMAR_EXPORT DBNextLoginStep : public ExtendedError {
public:
  explicit DBNextLoginStep(DBAuthenticationInfo const& credentials)
      : ExtendedError(kErrorNextLoginStep), mQuestion(credentials.GetNTAuthentication()) {}
  ExtendedError* MakePtr() const override { return new DBNextLoginStep(*this); }
  // Does nothing for other errors.
  static void TakeOver(Error const& error, DBAuthenticationInfo& credentials);

private:
  std::vector<char> mQuestion;
};

}  // namespace Velmar
