#pragma once

#include <map>
#include <memory>
#include <string>

#include "OAuthProviderInfo.h"
#include "WebServiceRequestor.h"
#include "support/Unistring.h"

namespace Velmar {

struct OAuthLoginURL {
  std::string RequestID;  // by which the server knows this sign-in
  std::string LoginURL;
};

// Asks a database server how people may sign in, and for the session that came of it. Whoever makes one sets host and TLS
// first. Outputs keep their content after an error, unless said otherwise; the errors are those of the base and these.
class VELMAR_EXPORT OAuthServiceRequestor : public WebServiceRequestor {
public:
  using Providers = std::map<std::string, std::shared_ptr<OAuthProviderInfo>>;  // by their names

  static inline std::string const sQNWebServiceName = "qnws";
  static inline std::string const sOAuthParameterName_ClientID = "client_id",
                                  sOAuthParameterName_RedirectURI = "redirect_uri",
                                  sOAuthParameterName_State = "state", sOAuthParameterName_Scope = "scope",
                                  sOAuthParameterName_ResponseType = "response_type";
  static inline unistring const sAuthTypeScheme = u"authtype", sjkdIdentifierScheme = u"oauth_identifier",
                                sErrorCodeScheme = u"error", sjkdTrackingIDScheme = u"tracking_id";
  static std::string GetQNOAuthServiceName() { return "oauth"; }
  static std::string OAuthURLAndRequestIDProcessorName() { return "getoauthurl"; }
  static std::string GetOAuthQNSessionProcessorName() { return "getqnsession"; }
  static std::string ZOROLoginURLProcessorName() { return "qnidurl"; }

  Error GetOAuthProviders(Providers& providers);  // adds them; 20680 for an answer that isn't one
  static void AddOAuthProviderInfo(std::shared_ptr<OAuthProviderInfo> const& provider, Providers& providers);

  // Where somebody signs in with a provider. -1 and an empty result without a request's id.
  Error GetOAuthLoginURLAndRequestID(unistring const& address, int applicationType,
                                     unistring const& applicationVersion, unistring const& trackingID,
                                     unistring const& provider, OAuthProviderInfo::AuthType type,
                                     OAuthLoginURL& result);
  Error GetOAuthLoginURLAndRequestID(unistring const& address, unistring const& provider,
                                     OAuthProviderInfo::AuthType type, OAuthLoginURL& result);
  // What the provider's page hands over when somebody has signed in: "scheme://tracking_id=...&oauth_identifier=...&error=0".
  // 1627 when it tells an error, -1 for anything else.
  static Error GetIdentifierAndTrackingID(unistring const& url, unistring& identifier, unistring& trackingID,
                                          OAuthProviderInfo::AuthType& type);
  Error GetQNSession(unistring const& requestID, unistring const& identifier,
                     unistring& session);  // -1 without one

  // For a token of the cloud. 10 without one, 9 for an answer without a key; the key is empty then.
  Error ZOROTokenForSession(std::string const& token, std::string& sessionKey);

private:
  Error Get(std::string const& path, Headers const& headers, Headers& replyHeaders, std::string& reply);
};

}  // namespace Velmar
