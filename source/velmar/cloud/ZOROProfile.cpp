#include <charconv>

#include "ZORO.h"
#include "cloud/CloudService.h"
#include "support/Debug.h"
#include "support/Digest.h"
#include "support/Encoding.h"

namespace Velmar {

namespace {

// A number, also one that is written as a text.
std::int32_t ReadGroupType(Json::Value const& value) {
  constexpr std::int32_t kOther = 4;
  if (value.isInt()) return value.asInt();
  std::string text = value.isString() ? value.asString() : std::string();
  if (text.starts_with('+')) text.erase(0, 1);
  std::int32_t type = 0;
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), type);
  return error == std::errc() && end == text.data() + text.size() && !text.empty() ? type : kOther;
}

std::vector<ZORO::ZOROGroup> ReadGroups(Json::Value const& groups) {
  std::vector<ZORO::ZOROGroup> read;
  for (Json::Value const& group : groups.isArray() ? groups : Json::Value()) {
    if (!MemberOf(group, "groupname").isString() || !MemberOf(group, "groupid").isString() ||
        MemberOf(group, "grouptype").isNull())
      continue;
    read.push_back({TextOf(group, "groupname"), TextOf(group, "groupid"), ReadGroupType(group["grouptype"])});
  }
  return read;
}

}  // namespace

Error ZORO::GetUserInfoFromToken(std::string const& token, ZOROProfile& profile) const {
  Json::Value const claims = ReadClaims(SplitToken(token));
  profile.userID = TextOf(claims, "sub");
  profile.email = TextOf(claims, "email");
  profile.givenName = TextOf(claims, "given_name");
  profile.familyName = TextOf(claims, "family_name");
  return claims.isObject() ? Error() : Error(kErrorBadReply);
}

Error ZORO::GetUserInfoFromToken(ZOROProfile& profile) const {
  return GetUserInfoFromToken(GetTokenAsItIs(), profile);
}

Error ZORO::GetProfileFromToken(std::string const& token, ZOROProfile& profile) const {
  constexpr Error kNoProfile = 9;
  if (token.empty()) {
    DebugPrint(65) << "ZORO::GetProfileFromToken, early return. No valid token.";
    return kErrorBadReply;
  }
  CloudAnswer const answer = AskCloudService(
      {WebServiceRequestor::kGet, "/portal/mgmt-account/authentication/token", {}, token, true});
  if (answer.error != 0) return answer.error;
  if (!answer.IsGood() || GetUserInfoFromToken(token, profile) != 0 || !answer.data.isArray()) {
    DebugPrint(65) << "ZORO::GetTokenFromCode cannot parse data from response.";
    return kNoProfile;
  }
  DebugPrint(57) << "ZORO::GetProfileFromToken get the organization size is " << answer.data.size();
  profile.organizations.clear();
  for (Json::Value const& organization : answer.data) {
    if (MemberOf(organization, "organizationid").isString())
      profile.organizations[TextOf(organization, "organizationid")] =
          ReadGroups(MemberOf(organization, "groups"));
  }
  return 0;
}

Error ZORO::GetProfileFromToken(ZOROProfile& profile) const {
  return GetProfileFromToken(GetTokenAsItIs(), profile);
}

// What proves that this installation asks.
std::string ZORO::Sign(std::string const& text) const {
  std::string secret = GetClientSecret().ToUTF8(), signature;
  SHA256Context digest(secret.data(), secret.size());
  SecureClear(secret);
  digest.Update(text.data(), text.size());
  SHA256 const made = digest.Get();
  static_cast<void>(ConversionUtils::ConvertToBase64(
      {reinterpret_cast<char const*>(made.GetBytes()), SHA256::kSize}, signature));
  return signature;
}

Error ZORO::UpdateRedirectURL(std::string const& persistentID, std::string const& redirectURL) const {
  if (!HaveClientCredentials() || redirectURL.empty()) {
    DebugPrint(65)
        << "ZORO::UpdateRedirectURL, early return, no valid credentials or passin parameter is not valid.";
    return kErrorBadReply;
  }
  Json::Value body;
  body["persistentid"] = persistentID;
  body["url"] = redirectURL;
  body["clientID"] = GetClientID().ToUTF8();
  body["clientSecretSign"] = Sign(redirectURL);
  CloudAnswer const answer =
      AskCloudService({WebServiceRequestor::kPut, "/portal/mgmt-account/authentication/register", body});
  if (answer.error != 0 || answer.IsGood()) return answer.error;
  DebugPrint(57) << "ZORO::UpdateRedirectURL, failed to update the new redirect URL.";
  return kErrorBadReply;
}

Error ZORO::UpdateSelectedOrganization(std::string const& organization, std::string const& server,
                                       std::string const& token) const {
  // "." and ".." would lead to another resource.
  if (!HaveClientCredentials() || organization.empty() || server.empty() || server == "." || server == "..") {
    DebugPrint(65)
        << "ZORO::UpdateSelectedOrganization, early return, no valid credentials or passin parameter is "
           "not valid.";
    return kErrorBadReply;
  }
  Json::Value body;
  body["Organization_ID"] = organization;
  body["clientID"] = GetClientID().ToUTF8();
  body["signature"] = Sign(organization);
  CloudAnswer const answer = AskCloudService(
      {WebServiceRequestor::kPut,
       "/portal/mgmt-server/server/onpremise/" + unistring::FromUTF8(server).ConvertToUTF8URL(), body, token,
       true});
  if (answer.error != 0 || answer.IsGood()) return answer.error;
  DebugPrint(57) << "ZORO::UpdateSelectedOrganization, failed to update the selected organization ID.";
  return kErrorBadReply;
}

Error ZORO::UpdateWhiteListIP(std::string const& token) const {
  CloudAnswer const answer =
      AskCloudService({WebServiceRequestor::kPut, "/portal/mgmt-server/whitelist/ip", {}, token, true});
  bool const isRefused = answer.error == 0 && !answer.errorCode.empty() && !answer.IsGood();
  return isRefused ? Error(kErrorBadReply) : answer.error;
}

Error ZORO::UpdateWhiteListIP() {
  std::string const token = GetToken(false).ToUTF8();
  return token.empty() ? Error(kErrorEmpty) : UpdateWhiteListIP(token);
}

}  // namespace Velmar
