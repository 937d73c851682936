#include <strings.h>

#include <algorithm>
#include <cctype>

#include "CloudFactory.h"
#include "ZORO.h"
#include "cloud/Replies.h"
#include "support/ApplicationInfo.h"

namespace Velmar {

Error ZORO::GetZOROLoginURL(std::string const& redirectURL, std::string const& audience,
                            OAuthProviderInfo::AuthType type, std::string& url, bool relogin) const {
  url.clear();
  std::string const id = GetClientID().ToUTF8();
  CloudFactory::ServiceURI service;
  if (id.empty() || redirectURL.empty() || audience.empty()) return kErrorMissing;
  if (Error const error = CloudFactory::GetURL(sZOROName, service); error != 0) return error;
  url = "https://" + service.login + "/#login?clientId=" + id + "&audience=" + audience +
        "&redirectUrl=" + redirectURL + '&' + sZOROAuthTypeName + '=' + std::to_string(type) +
        "&embedded=true";
  if (relogin) url += "&relogin=true";
  return 0;
}

Error ZORO::GetZOROLogoutURL(std::string const& redirectURL, std::string& url) const {
  url.clear();
  CloudFactory::ServiceURI service;
  if (redirectURL.empty()) return kErrorMissing;
  if (Error const error = CloudFactory::GetURL(sZOROName, service); error != 0) return error;
  if (!HaveClientCredentials()) return kErrorMissing;
  url = "https://" + service.login + "/#logout?redirectUrl=" + redirectURL +
        "&audience=txm&clientId=" + GetClientID().ToUTF8();
  return 0;
}

std::string ZORO::GetJKDOAuthProtocal(int applicationType) {
  return applicationType == 0   ? "jkdoauthA"
         : applicationType == 1 ? "jkdoauth"
         : applicationType == 5 ? "jkdoauthG"
                                : "";
}

std::string ZORO::GetJKDOAuthURL() {
  return GetJKDOAuthProtocal(ApplicationInfo::GetOAuthApplicationType()) +
         std::to_string(ApplicationInfo::GetVelmarMajorNumber()) + "://" + sZOROName;
}

bool ZORO::IsJKDOAuthURL(std::string const& url) {
  std::string const own = GetJKDOAuthURL();
  return strncasecmp(url.c_str(), own.c_str(), own.size()) == 0;
}

bool ZORO::GetParametersReturnURL(std::string const& url, Parameters& parameters) {
  std::size_t const query = url.rfind('?');
  if (query == url.npos) return false;
  for (std::string const& piece : SplitAtRuns(url.substr(query + 1), '&')) {
    std::size_t const equals = std::min(piece.size(), piece.find('='));
    auto const isSpace = [](unsigned char c) { return std::isspace(c) != 0; };
    auto const end = piece.begin() + static_cast<std::ptrdiff_t>(equals);
    auto const first = std::find_if_not(piece.begin(), end, isSpace);
    auto const last =
        std::find_if_not(std::make_reverse_iterator(end), std::make_reverse_iterator(first), isSpace);
    parameters.emplace(std::string(first, last.base()), piece.substr(std::min(piece.size(), equals + 1)));
  }
  return true;
}

std::string ZORO::GetParameter(Parameters const& parameters, std::string const& name) {
  auto const found = parameters.find(name);
  return found == parameters.end() ? std::string() : found->second;
}

Error ZORO::GetCodeFromURL(unistring const& url, unistring& code, unistring& type) {
  Parameters parameters;
  if (!IsJKDOAuthURL(url)) return kErrorWrongURL;
  if (!GetParametersReturnURL(url.ToUTF8(), parameters)) return kErrorLoginRefused;
  code = unistring::FromUTF8(GetParameter(parameters, sZOROCodeName));
  type = unistring::FromUTF8(GetParameter(parameters, sZOROAuthTypeName));
  return code.empty() || type.empty() ? Error(kErrorMissing) : Error();
}

Error ZORO::GetTokenFromURL(unistring const& url, unistring& token, unistring& type) {
  token.clear();
  type.clear();
  unistring code;
  if (Error const error = GetCodeFromURL(url, code, type); error != 0) return error;
  std::string access;
  Error const error = GetTokenFromCode(code.ToUTF8(), CloudFactory::GetAppName(), access);
  token = unistring::FromUTF8(access);
  return error;
}

}  // namespace Velmar
