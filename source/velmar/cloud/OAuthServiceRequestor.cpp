#include "OAuthServiceRequestor.h"

#include "cloud/CloudService.h"
#include "cloud/Replies.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"

namespace Velmar {

namespace {

int NumberOf(Json::Value const& value, int otherwise) { return value.isInt() ? value.asInt() : otherwise; }

}  // namespace

Error OAuthServiceRequestor::Get(std::string const& path, Headers const& headers, Headers& replyHeaders,
                                 std::string& reply) {
  return SendRequest(kGet, path, headers, nullptr, 0, replyHeaders, reply, kNoTimeout, {}, kCloudPatience);
}

Error OAuthServiceRequestor::GetOAuthProviders(Providers& providers) {
  Headers replyHeaders;
  std::string text;
  Error const error = Get(
      '/' + sQNWebServiceName + "/oauthproviderinfo",
      {HTTPHeader(HTTPHeader::kAccept, HTTPHeader::kApplicationJson),
       HTTPHeader(QNWS_HTTPHeader::kApplicationType, std::to_string(ApplicationInfo::GetApplicationType())),
       HTTPHeader(QNWS_HTTPHeader::kApplicationVersion, ApplicationInfo::GetVersionString().ToUTF8())},
      replyHeaders, text);
  if (error != 0) return error;
  Json::Value const reply = ReadJson(text);
  if (reply.isNull()) {
    DebugPrint(56) << "Failed to query OAuth provider information";
    return kErrorNoProviders;
  }
  Json::Value const list = MemberOf(MemberOf(reply, "data"), "Provider");
  for (Json::Value const& one : list.isArray() ? list : Json::Value()) {
    auto const provider = std::make_shared<OAuthProviderInfo>();
    provider->Name = TextOf(one, "Name");
    provider->ClientID = TextOf(one, "ClientID");
    provider->AuthCodeEndpoint = TextOf(one, "AuthCodeEndpoint");
    provider->ResponseType = TextOf(one, "Response Type");
    provider->Scope = TextOf(one, "Scope");
    provider->Icon = TextOf(one, "Icon");
    provider->Type =
        static_cast<OAuthProviderInfo::AuthType>(NumberOf(MemberOf(one, "AuthType"), provider->Type));
    provider->ProviderID = NumberOf(MemberOf(one, "ProviderID"), provider->ProviderID);
    AddOAuthProviderInfo(provider, providers);
  }
  return 0;
}

void OAuthServiceRequestor::AddOAuthProviderInfo(std::shared_ptr<OAuthProviderInfo> const& provider,
                                                 Providers& providers) {
  if (provider) providers[provider->Name] = provider;
}

Error OAuthServiceRequestor::GetOAuthLoginURLAndRequestID(unistring const& address, int applicationType,
                                                          unistring const& applicationVersion,
                                                          unistring const& trackingID,
                                                          unistring const& provider,
                                                          OAuthProviderInfo::AuthType type,
                                                          OAuthLoginURL& result) {
  result = {};
  std::string const query = "trackingID=" + trackingID.ToUTF8() + "&provider=" + provider.ConvertToUTF8URL() +
                            "&address=" + address.ToUTF8() + '&' + QNWS_HTTPHeader::kOAuthAuthType + '=' +
                            std::to_string(type);
  Headers replyHeaders;
  std::string reply;
  Error const error =
      Get('/' + GetQNOAuthServiceName() + '/' + OAuthURLAndRequestIDProcessorName() + '?' + query,
          {HTTPHeader(QNWS_HTTPHeader::kApplicationType, std::to_string(applicationType)),
           HTTPHeader(QNWS_HTTPHeader::kApplicationVersion, applicationVersion.ToUTF8())},
          replyHeaders, reply);
  HTTPHeader id;
  if (error != 0) return error;
  if (!GetHTTPHeader(QNWS_HTTPHeader::kRequestID, replyHeaders, id)) return kErrorBadReply;
  result = {id.GetValue(), reply};
  return 0;
}

Error OAuthServiceRequestor::GetOAuthLoginURLAndRequestID(unistring const& address, unistring const& provider,
                                                          OAuthProviderInfo::AuthType type,
                                                          OAuthLoginURL& result) {
  return GetOAuthLoginURLAndRequestID(address, ApplicationInfo::GetApplicationType(),
                                      ApplicationInfo::GetVersionString(), {}, provider, type, result);
}

Error OAuthServiceRequestor::GetIdentifierAndTrackingID(unistring const& url, unistring& identifier,
                                                        unistring& trackingID,
                                                        OAuthProviderInfo::AuthType& type) {
  type = OAuthProviderInfo::kOAuth;
  identifier.clear();
  trackingID.clear();
  Error failure = kErrorBadReply;
  bool isGood = false;  // only "error=0" says so
  std::vector<unistring> const parts = url.Tokenize(u"/");
  if (parts.size() != 2) return failure;
  std::vector<unistring> const parameters = parts[1].Tokenize(u"&");
  if (parameters.size() != 3 && parameters.size() != 4) return failure;
  for (unistring const& parameter : parameters) {
    std::vector<unistring> const pair = parameter.Tokenize(u"=");
    if (pair.size() != 2) return failure;
    if (pair[0] == sjkdTrackingIDScheme) {
      trackingID = pair[1];
    } else if (pair[0] == sjkdIdentifierScheme) {
      identifier = pair[1];
    } else if (pair[0] == sAuthTypeScheme) {
      type = static_cast<OAuthProviderInfo::AuthType>(pair[1].StringToNum());
    } else if (pair[0] == sErrorCodeScheme) {
      isGood = pair[1].StringToNum() == 0;
      if (!isGood) failure = kErrorLoginRefused;
    } else {
      identifier.clear();
      trackingID.clear();
      return failure;
    }
  }
  return isGood && !identifier.empty() && !trackingID.empty() ? Error() : failure;
}

Error OAuthServiceRequestor::GetQNSession(unistring const& requestID, unistring const& identifier,
                                          unistring& session) {
  Headers replyHeaders;
  std::string reply;
  Error const error = Get('/' + GetQNOAuthServiceName() + '/' + GetOAuthQNSessionProcessorName(),
                          {HTTPHeader(QNWS_HTTPHeader::kRequestID, requestID.ToUTF8()),
                           HTTPHeader(QNWS_HTTPHeader::kOAuthIdentifier, identifier.ToUTF8())},
                          replyHeaders, reply);
  HTTPHeader key;
  if (error != 0) return error;
  if (!GetHTTPHeader(QNWS_HTTPHeader::kSessionKey, replyHeaders, key)) return kErrorBadReply;
  session = unistring::FromUTF8(key.GetValue());
  return 0;
}

Error OAuthServiceRequestor::ZOROTokenForSession(std::string const& token, std::string& sessionKey) {
  constexpr Error kNoKey = 9;
  SecureClear(sessionKey);
  if (token.empty()) return kErrorMissing;
  Headers replyHeaders;
  std::string reply;
  Error const error = Get(
      '/' + sQNWebServiceName,
      {HTTPHeader(QNWS_HTTPHeader::kCommand, "authentication"),
       HTTPHeader(QNWS_HTTPHeader::kAuthenticationType, "1"), HTTPHeader(QNWS_HTTPHeader::kJWTHeader, token),
       HTTPHeader(QNWS_HTTPHeader::kApplicationVersion, "18"),
       HTTPHeader(QNWS_HTTPHeader::kApplicationType, "10")},
      replyHeaders, reply);
  if (error != 0) return error;
  sessionKey = TextOf(MemberOf(ReadJson(reply), "data"), "sessionKey");
  if (!sessionKey.empty()) return 0;
  DebugPrint(56) << "OAuthServiceRequestor::ZOROTokenForSession cannot get validate session key.";
  return kNoKey;
}

}  // namespace Velmar
