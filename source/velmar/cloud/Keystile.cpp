#include "Keystile.h"

#include <algorithm>
#include <sstream>

#include "cloud/CloudService.h"
#include "cloud/Hosts.h"

namespace Velmar {

namespace {

constexpr char kPath[] = "/KSTLWebAuth";

// Empty pieces count.
std::vector<std::string> Split(std::string const& text, char separator) {
  std::vector<std::string> pieces;
  std::istringstream rest(text + separator);
  for (std::string piece; std::getline(rest, piece, separator);) pieces.push_back(piece);
  return pieces;
}

std::string FindCookie(std::string const& cookies, std::string const& name) {
  constexpr char const* kBlanks = " \t\n\v\f\r";
  for (std::string const& cookie : Split(cookies, ';')) {
    std::vector<std::string> const parts = Split(cookie, '=');
    std::size_t const begin = parts[0].find_first_not_of(kBlanks);
    if (parts.size() == 2 && begin != cookie.npos &&
        parts[0].substr(begin, parts[0].find_last_not_of(kBlanks) + 1 - begin) == name)
      return parts[1];
  }
  return {};
}

}  // namespace

Keystile& Keystile::GetInstance() {
  static Keystile instance;
  return instance;
}

bool Keystile::Init(std::string const& applicationID, std::string const& applicationKey,
                    std::string const& administratorPassword, bool useTrialService, bool isInside) {
  if (applicationID.empty() || applicationKey.empty() || administratorPassword.empty()) return mInitialized;
  mAppID = applicationID;
  mAppIDKey = applicationKey;
  mAppAdminPassword = administratorPassword;
  mUseUAT = useTrialService;
  mInternalFacing = isInside;
  return mInitialized = true;
}

std::string Keystile::GetLoginURL(std::string const& path, std::int32_t rv) const {
  if (!mInitialized) return {};
  std::string url = std::string("https://") + GetHost(mInternalFacing) + kPath +
                    (mInternalFacing ? "/login" : "/signin") + "?appIdKey=" + mAppIDKey;
  if (!path.empty()) url += "&path=" + path;
  if (rv != 1) url += "&rv=" + std::to_string(rv);
  return url;
}

char const* Keystile::GetHost(bool isInside) const {
  return mUseUAT ? kSignOnTrial : isInside ? kSignOnInside : kSignOnOutside;
}

Error Keystile::GetProfileFromCookie(std::string const& cookies, std::string const& address,
                                     ProfileResults& profile) const {
  profile = {};  // never that of the user before
  if (!mInitialized) return kErrorBadReply;
  if (cookies.empty() || address.empty()) return kErrorNotPossible;
  std::string const cookie = FindCookie(cookies, mUseUAT ? "kscok-uat" : "kscok");
  if (cookie.empty()) return kErrorNoSession;

  WebServiceRequestor requestor;
  requestor.SetHost(std::string(GetHost(true)), 0);
  requestor.SetSSL(true, true, false);
  // Cookie and address come from the user: encoded, they add no parameters.
  std::string const path = std::string(kPath) + "/validate?cookie=" + requestor.URLEncode(cookie) +
                           "&ip=" + requestor.URLEncode(address) + "&appId=" + mAppID +
                           "&appAdminPassword=" + mAppAdminPassword +
                           "&format=json&func=employeeId;emailAddress;departmentNum;divisionNum;allGroups";
  WebServiceRequestor::Headers replyHeaders;
  std::string text;
  Error const error = requestor.SendRequest(
      WebServiceRequestor::kPost, path, {HTTPHeader(HTTPHeader::kContentType, HTTPHeader::kApplicationJson)},
      nullptr, 0, replyHeaders, text, 30, {}, kCloudPatience);
  if (error != 0) return error;

  Json::Value const reply = ReadJson(text);
  if (!reply.isObject()) return kErrorBadReply;
  unistring const status = unistring::FromUTF8(TextOf(reply, "status"));
  std::int64_t const number = status.IsAnInteger() ? status.StringToNum() : -1;
  profile.Status = static_cast<std::int32_t>(std::clamp<std::int64_t>(number, INT32_MIN, INT32_MAX));
  profile.Reason = TextOf(reply, "reason");
  profile.EmployeeID = TextOf(reply, "employeeId");
  profile.EmailAddress = TextOf(reply, "emailAddress");
  profile.DivisionNum = TextOf(reply, "divisionNum");
  profile.DepartmentNum = TextOf(reply, "departmentNum");
  profile.Groups = Split(TextOf(reply, "allGroups"), ';');
  for (std::string const* const group : {&profile.DivisionNum, &profile.DepartmentNum}) {
    if (!group->empty()) profile.Groups.push_back(*group);
  }
  return profile.Status == 0 ? Error() : Error(kErrorBadReply);
}

}  // namespace Velmar
