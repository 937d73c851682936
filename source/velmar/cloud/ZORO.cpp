#include "ZORO.h"

#include "cloud/CloudService.h"
#include "support/DateTime.h"
#include "support/Debug.h"

namespace Velmar {

namespace {

constexpr char kAuthentication[] = "/portal/mgmt-account/authentication/";

unistring Wide(std::string const& text) { return unistring::FromUTF8(text); }

}  // namespace

ZORO& ZORO::GetInstance() {
  static ZORO identity;
  return identity;
}

unistring ZORO::GetToken(bool forceRenewal) {
  std::string refreshToken;
  {
    std::uint32_t const failures = mFailures;
    std::lock_guard const renewal(mRenewal);
    {
      std::lock_guard const lock(mMutex);
      if (!forceRenewal && !mToken.empty() && !mClientSourceIP.empty() && CheckTokenExpiration(mToken) == 0)
        return Wide(mToken);
      // All who have waited for a service that doesn't answer would wait for it again, one after the other.
      if (mRefreshToken.empty() || mFailures != failures) return {};
      refreshToken = mRefreshToken;
    }
    unistring token;
    bool isRefused = false;
    if (Renew(refreshToken, token, isRefused) == 0) return token;
    ++mFailures;
    if (!isRefused) return {};  // the network may be there again for the next one
    std::lock_guard const lock(mMutex);
    if (mRefreshToken != refreshToken) return {};  // somebody else has signed in meanwhile
    SecureClear(mToken);
    SecureClear(mRefreshToken);
  }
  Notify();  // observers may ask for a token
  return {};
}

bool ZORO::HaveSecurityToken() const { return !GetTokenAsItIs().empty(); }

std::string ZORO::GetTokenAsItIs() const {
  std::lock_guard const lock(mMutex);
  return mToken;
}

void ZORO::SetToken(unistring const& token) {
  std::lock_guard const lock(mMutex);
  mToken = token.ToUTF8();
}

void ZORO::SetRefreshToken(unistring const& token) {
  std::lock_guard const lock(mMutex);
  mRefreshToken = token.ToUTF8();
}

unistring ZORO::GetRefreshToken() const {
  std::lock_guard const lock(mMutex);
  return Wide(mRefreshToken);
}

unistring ZORO::GetClientSourceIP() const {
  std::lock_guard const lock(mMutex);
  return Wide(mClientSourceIP);
}

void ZORO::ClearToken(bool notify) {
  {
    std::lock_guard const lock(mMutex);
    SecureClear(mToken);
    SecureClear(mRefreshToken);
  }
  if (notify) Notify();
}

void ZORO::SetClientCredentials(std::string const& id, std::string const& secret) {
  std::lock_guard const lock(mMutex);
  mClientID = id;
  mClientSecret = secret;
}

void ZORO::InitClientCredentials() {
  std::lock_guard const lock(mMutex);
  SecureClear(mClientID);
  SecureClear(mClientSecret);
}

bool ZORO::HaveClientCredentials() const {
  std::lock_guard const lock(mMutex);
  return !mClientID.empty() && !mClientSecret.empty();
}

unistring ZORO::GetClientID() const {
  std::lock_guard const lock(mMutex);
  return Wide(mClientID);
}

unistring ZORO::GetClientSecret() const {
  std::lock_guard const lock(mMutex);
  return Wide(mClientSecret);
}

// By the wall clock, which may have been set right since the program began.
Error ZORO::CheckTokenExpiration(std::string const& token) const {
  constexpr std::uint64_t kMicrosPerSecond = 1000000;
  std::uint64_t expiry = 0;
  Error const error = GetTokenExpiration(token, expiry);
  return error == 0 && DateTime::NowAsMicroSecSinceEpoch() / kMicrosPerSecond <= expiry
             ? Error()
             : Error(kErrorWrongAccount);
}

Error ZORO::GetTokenExpiration(std::string const& token, std::uint64_t& seconds) const {
  std::vector<std::string> const parts = SplitToken(token);
  if (parts.size() != 3 || parts[0].empty() || parts[2].empty()) {
    DebugPrint(57) << "Not a valid JWT token.";
    return kErrorWrongAccount;
  }
  Json::Value const expiry = MemberOf(ReadClaims(parts), "exp");
  if (!expiry.isUInt64()) return kErrorWrongAccount;
  seconds = expiry.asUInt64();
  return 0;
}

Error ZORO::GetNewTokenFromRefreshToken(unistring const& refreshToken, unistring& token) {
  bool isRefused = false;
  return Renew(refreshToken.ToUTF8(), token, isRefused);
}

// Whether a web server has understood what it was asked for, and doesn't want to.
static bool IsRefusal(Error const& error) {
  ExtendedError const* const detail = ExtendedError::GetPtr(error);
  return error == kErrorLoginRefused || (error == kErrorTransferFailed && detail &&
                                         (detail->GetValue() == 400 || detail->GetValue() == 403));
}

Error ZORO::Renew(std::string const& refreshToken, unistring& token, bool& isRefused) {
  token.SecureClear();
  if (refreshToken.empty()) return kErrorWrongAccount;
  unistring const before = GetRefreshToken();
  Json::Value body;
  body["refreshToken"] = refreshToken;
  CloudAnswer const answer =
      AskCloudService({WebServiceRequestor::kPost, std::string(kAuthentication) + "refreshtoken", body});
  isRefused = answer.error == 0 || IsRefusal(answer.error);
  if (answer.error != 0) return answer.error;
  std::string const renewed = TextOf(answer.data, "jwt"), address = TextOf(answer.data, "Source_IP");
  if (!answer.IsGood() || renewed.empty()) {
    DebugPrint(65) << "ZORO::GetNewTokenFromRefreshToken get error response.";
    return kErrorBadReply;
  }
  token = Wide(renewed);
  std::lock_guard const lock(mMutex);
  if (Wide(mRefreshToken) != before) return 0;  // somebody else has signed in meanwhile
  mToken = renewed;
  if (!address.empty()) mClientSourceIP = address;
  return 0;
}

Error ZORO::GetTokenAndRrefreshFromCode(std::string const& code, std::string const&, std::string& token,
                                        std::string& refreshToken, std::string& sourceIP) const {
  for (std::string* const text : {&token, &refreshToken, &sourceIP}) SecureClear(*text);
  if (!HaveClientCredentials()) {
    DebugPrint(65) << "ZORO::GetTokenFromCode, early return. No valid credentials.";
    return kErrorBadReply;
  }
  if (code.empty()) return kErrorMissing;
  Json::Value body;
  body["code"] = code;
  body["clientsecret"] = GetClientSecret().ToUTF8();
  CloudAnswer const answer =
      AskCloudService({WebServiceRequestor::kPost, std::string(kAuthentication) + "codetoken", body});
  if (answer.error != 0) return answer.error;
  if (!answer.IsGood() || TextOf(answer.data, "jwt").empty() || TextOf(answer.data, "refreshToken").empty()) {
    DebugPrint(65) << "ZORO::GetTokenFromCode get error response.";
    return kErrorBadReply;
  }
  token = TextOf(answer.data, "jwt");
  refreshToken = TextOf(answer.data, "refreshToken");
  sourceIP = TextOf(answer.data, "Source_IP");
  return 0;
}

Error ZORO::GetTokenFromCode(std::string const& code, std::string const&, std::string& token) {
  std::string refreshToken, address;
  {
    std::lock_guard const lock(mMutex);
    token = !code.empty() && code == mCode ? mToken : std::string();
  }
  Error error;
  if (token.empty()) {
    error = GetTokenAndRrefreshFromCode(code, {}, token, refreshToken, address);
    std::lock_guard const lock(mMutex);
    if (error == 0) {
      mCode = code;
      mToken = token;
      mRefreshToken = refreshToken;
      mClientSourceIP = address;
    }
  }
  Notify();
  return error;
}

std::string ZORO::SerializeTokenInfo() const {
  std::lock_guard const lock(mMutex);
  return mToken + '\n' + mRefreshToken + '\n' + mClientSourceIP;
}

void ZORO::DeserializeTokenInfo(std::string const& text) {
  std::lock_guard const lock(mMutex);
  std::size_t at = 0;
  for (std::string* const line : {&mToken, &mRefreshToken, &mClientSourceIP}) {
    std::size_t const end = std::min(text.size(), text.find('\n', at));
    *line = text.substr(at, end - at);
    at = std::min(text.size(), end + 1);
  }
}

}  // namespace Velmar
