#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "OAuthProviderInfo.h"
#include "support/Clock.h"
#include "support/Error.h"
#include "support/NotificationSubject.h"
#include "support/Unistring.h"

namespace Velmar {

// Who is signed in to the cloud. It has an access token, which it renews by itself, and tells its observers when the
// identity changes or is lost. Any thread may use it; what asks the identity service waits for the reply.
//
// Errors: 10 something is missing that the call needs, 212 no token or none that is valid, -1 no credentials or an answer
// that isn't one, and those of CloudFactory::GetURL and WebServiceRequestor.
class VELMAR_EXPORT ZORO : public NotificationSubject {
public:
  static ZORO& GetInstance();  // the user of this process; ZOROMgr has those of a server

  // The access token, renewed when it has expired or when told to. Empty when there is none, or none any more: when the
  // service refuses to renew it, the identity is lost. Empty also while the service can't be reached; then the identity stays.
  // Callers at the same time wait for one renewal.
  unistring GetToken(bool forceRenewal);
  bool HaveSecurityToken() const;
  void SetToken(unistring const& token);
  void SetRefreshToken(unistring const& token);
  unistring GetRefreshToken() const;
  unistring GetClientSourceIP() const;  // as the service sees this machine
  void ClearToken(bool notify);

  // What this installation has from the service.
  void SetClientCredentials(std::string const& id, std::string const& secret);
  void SetClientCredentials(unistring const& id, unistring const& secret) {
    SetClientCredentials(id.ToUTF8(), secret.ToUTF8());
  }
  void InitClientCredentials();  // forgets them
  bool HaveClientCredentials() const;
  unistring GetClientID() const;
  unistring GetClientSecret() const;

  Error CheckTokenExpiration(std::string const& token) const;
  Error GetTokenExpiration(std::string const& token, std::uint64_t& seconds) const;  // since 1970
  Error GetNewTokenFromRefreshToken(unistring const& refreshToken, unistring& token);
  // For the code that the service's page hands over. The first form changes nothing here; the other signs in.
  Error GetTokenAndRrefreshFromCode(std::string const& code, std::string const&, std::string& token,
                                    std::string& refreshToken, std::string& sourceIP) const;
  Error GetTokenFromCode(std::string const& code, std::string const&, std::string& token);

  // Three lines: access token, refresh token, source address.
  std::string SerializeTokenInfo() const;
  void DeserializeTokenInfo(std::string const& text);

  // --- The service's pages, and the URLs by which they come back ---
  static inline std::string const sDAPIRedirectURL = "/jky/data/vLatest/tableau/qn_connector.html",
                                  sTXMRedirectURL = ":16000/jky/admin/api/extauth/oauth-landing",
                                  sPglnRedirectURL = "/jky/pgln/oauth-landing-nocw.html", sZOROName = "zoro",
                                  sZOROCodeName = "code", sZOROAuthTypeName = "authtype";
  using Parameters = std::map<std::string, std::string>;

  Error GetZOROLoginURL(std::string const& redirectURL, std::string const& audience,
                        OAuthProviderInfo::AuthType type, std::string& url, bool relogin) const;
  Error GetZOROLogoutURL(std::string const& redirectURL, std::string& url) const;
  static std::string GetDAPIRedirectURL(std::string const& host) {
    return "https://" + host + sDAPIRedirectURL;
  }
  static std::string GetTXMRedirectURL(std::string const& host) {
    return "https://" + host + sTXMRedirectURL;
  }
  static std::string GetPglnRedirectURL(std::string const& host) {
    return "https://" + host + sPglnRedirectURL;
  }
  static std::string GetJKDOAuthProtocal(int applicationType);
  static std::string GetJKDOAuthURL();  // what URLs that are for this application begin with
  static bool IsJKDOAuthURL(std::string const& url);
  static bool IsJKDOAuthURL(unistring const& url) { return IsJKDOAuthURL(url.ToUTF8()); }
  // What stands behind the last "?", as it is; of equal names the first. False without one.
  static bool GetParametersReturnURL(std::string const& url, Parameters& parameters);
  static std::string GetParameter(Parameters const& parameters, std::string const& name);
  // 21 for the URL of another application, 1627 without parameters, 10 without code or type.
  static Error GetCodeFromURL(unistring const& url, unistring& code, unistring& type);
  Error GetTokenFromURL(unistring const& url, unistring& token, unistring& type);

  // --- The user ---
  struct ZOROGroup {
    std::string groupName, groupID;
    std::int32_t groupType = 4;
  };
  struct ZOROProfile {
    std::string email, userID, givenName, familyName;
    std::map<std::string, std::vector<ZOROGroup>> organizations;  // by their ids
  };
  Error GetUserInfoFromToken(std::string const& token,
                             ZOROProfile& profile) const;  // all but the organizations
  Error GetUserInfoFromToken(ZOROProfile& profile) const;
  Error GetProfileFromToken(std::string const& token,
                            ZOROProfile& profile) const;  // 9: an answer that isn't one
  Error GetProfileFromToken(ZOROProfile& profile) const;

  // --- This installation, as the service knows it ---
  Error UpdateRedirectURL(std::string const& persistentID, std::string const& redirectURL) const;
  Error UpdateSelectedOrganization(std::string const& organization, std::string const& server,
                                   std::string const& token) const;
  Error UpdateWhiteListIP(std::string const& token) const;
  Error UpdateWhiteListIP();  // 8 when nobody is signed in

private:
  friend class ZOROMgr;
  ZORO() = default;
  std::string GetTokenAsItIs() const;
  Error Renew(std::string const& refreshToken, unistring& token, bool& isRefused);
  std::string Sign(std::string const& text) const;

  mutable std::mutex mMutex;  // of all members; nothing is waited for under it
  std::string mClientID, mClientSecret;
  std::string mCode;  // the last one that was exchanged
  std::string mToken, mRefreshToken, mClientSourceIP;
  std::recursive_mutex mRenewal;             // held while a token is renewed; taken before the other
  std::atomic<std::uint32_t> mFailures = 0;  // of renewals
  Tick mLastUsed;                            // guarded by ZOROMgr
};

}  // namespace Velmar
