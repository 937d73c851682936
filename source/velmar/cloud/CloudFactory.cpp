#include "CloudFactory.h"

#include <arpa/inet.h>
#include <arpa/nameser.h>
#include <netdb.h>
#include <resolv.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "cloud/CloudService.h"
#include "cloud/Hosts.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"
#include "support/Digest.h"
#include "support/Directory.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

using Version = std::array<int, 4>;

std::map<std::string, CloudFactory::ServiceURI> sServices;  // complete once sIsLoaded is set
std::string sChecksum;
std::atomic<bool> sIsLoaded = false;
std::mutex sMutex;                    // of both, until then; taken before sConfigMutex
std::atomic<unsigned> sFailures = 0;  // to load them
Error sFailure;                       // the last one; guarded by sMutex

std::string sEnvironment;
bool sHasLooked = false;  // for the file with its name
std::mutex sConfigMutex;

std::map<unistring, bool> sDomains;
std::mutex sDomainMutex;  // held while the name server is asked, so that others don't ask it the same
std::atomic<unsigned> sSilences = 0;  // of name servers, the last one when they were asked for this domain
unistring sSilentDomain;
std::uint16_t sNameServerPort = 0;

std::atomic<bool> sIsCloud20 = false;

std::optional<Version> ReadVersion(std::string const& text) {
  std::vector<std::string> const numbers = SplitAtRuns(text, '.');
  Version version{};
  if (numbers.size() != version.size()) return {};
  std::transform(numbers.begin(), numbers.end(), version.begin(),
                 [](std::string const& number) { return std::atoi(number.c_str()); });
  return version;
}

// The list is an array of objects, each with the range of versions that it is for and its services:
//   {"version": "18.0.0.0-18.0.9.0", "zoro": {"host": "id.example.com", "suburl": "", "login": "login.example.com"}}
// What stands later counts. The pages of "dvt" are an object where others have their suburl.
Error ReadServices(Json::Value const& list) {
  Version const running{ApplicationInfo::GetVelmarMajorNumber(), ApplicationInfo::GetVelmarMniorNumber(),
                        ApplicationInfo::GetVelmarRevisionNumber(), ApplicationInfo::GetVelmarBuildNumber()};
  if (!list.isArray()) return kErrorBadReply;
  for (Json::Value const& element : list) {
    if (!MemberOf(element, "version").isString()) return kErrorBadReply;
    std::vector<std::string> const range = SplitAtRuns(TextOf(element, "version"), '-');
    std::optional<Version> const first = ReadVersion(range[0]), last = ReadVersion(range.back());
    if (range.size() != 2 || !first || !last) return kErrorMissing;
    if (running < *first || *last < running) continue;
    for (std::string const& name :
         {CloudFactory::sZOROName, CloudFactory::sCisternName, CloudFactory::sBackOfficeName,
          CloudFactory::sCertBOName, CloudFactory::sKLoomName, CloudFactory::sDVTName}) {
      Json::Value const service = MemberOf(element, name);
      if (service.isObject())
        sServices[name] = {TextOf(service, "host"), TextOf(service, "suburl"), TextOf(service, "login")};
    }
    Json::Value const console = MemberOf(element, CloudFactory::sDVTName),
                      pages = MemberOf(console, "suburl");
    for (auto const& [page, name] : {std::pair{"groups", &CloudFactory::sServiceDVTGroups},
                                     {"notifications", &CloudFactory::sServiceDVTNotifications},
                                     {"profile", &CloudFactory::sServiceDVTProfile}}) {
      if (MemberOf(console, "host").isString() && MemberOf(pages, page).isString())
        sServices[*name] = {TextOf(console, "host"), TextOf(pages, page), {}};
    }
  }
  return 0;
}

Error FetchServices() {
  sChecksum.clear();
  std::string const environment = CloudFactory::GetEnvironmentName();
  WebServiceRequestor requestor;
  requestor.SetHost(CloudFactory::GetCloudDomainName("www"), 443);
  requestor.SetSSL(true, true, false);
  std::string path = "/endpoint/" + CloudFactory::GetAppName() + '_' +
                     std::to_string(ApplicationInfo::GetVelmarMajorNumber()) + '_' +
                     std::to_string(ApplicationInfo::GetVelmarMniorNumber()) + '_' +
                     std::to_string(ApplicationInfo::GetVelmarRevisionNumber());
  std::string const end = (environment.empty() ? "" : '_' + environment) + ".json";
  std::string reply;
  auto const get = [&](std::string const& name) {
    WebServiceRequestor::Headers headers;
    std::uint32_t const patience =
        ApplicationInfo::GetApplicationType() == ApplicationInfo::kServer ? 30 : 10;
    reply.clear();
    return requestor.SendRequest(WebServiceRequestor::kGet, name, headers, reply, patience, {},
                                 kCloudPatience);
  };
  // That of this build, or else the one for all builds of the version.
  Error error = get(path + '_' + std::to_string(ApplicationInfo::GetVelmarBuildNumber()) + end);
  if (error != 0) error = get(path + end);
  if (error == 0) error = ReadServices(ReadJson(reply));
  if (error != 0) return error;
  SHA256Context digest;
  digest.Update(reply.data(), reply.size());
  unistring checksum = CRC::ConvertDataToBase16String(digest.Get().GetBytes(), SHA256::kSize);
  checksum.Lowercase();
  sChecksum = checksum.ToUTF8();
  sIsLoaded = true;
  return 0;
}

// Whoever has waited for others takes what they got, also when it is an error: they may have waited long for it.
Error LoadServices() {
  if (sIsLoaded) return 0;
  unsigned const failures = sFailures;
  std::lock_guard const lock(sMutex);
  if (sIsLoaded) return 0;
  if (sFailures != failures) return sFailure;
  Error const error = FetchServices();
  if (error != 0) sFailure = error, ++sFailures;
  return error;
}

Error GetPage(std::string const& service, std::string& url) {
  CloudFactory::ServiceURI uri;
  Error const error = CloudFactory::GetURL(service, uri);
  if (error == 0) url = "https://" + uri.host + '/' + uri.suburl;
  return error;
}

// Nothing where the name server doesn't answer.
std::optional<bool> AskForMarker(std::string const& domain) {
  constexpr std::string_view kMarker = "ISQNCC20";
  struct __res_state resolver {};
  if (res_ninit(&resolver) != 0) return {};
  resolver.retrans = 2;  // seconds; a silent server holds up whoever opens a file
  resolver.retry = 1;
  if (sNameServerPort != 0) {
    resolver.nscount = 1;
    resolver.nsaddr_list[0] = {AF_INET, htons(sNameServerPort), {htonl(INADDR_LOOPBACK)}, {}};
  }
  std::vector<unsigned char> answer(NS_MAXMSG);
  int const size = res_nquery(&resolver, domain.c_str(), ns_c_in, ns_t_txt, answer.data(), NS_MAXMSG);
  int const failure = resolver.res_h_errno;
  res_nclose(&resolver);
  if (size < 0) {
    DebugPrint(57) << "Failed to query the host record, Error code : " << failure;
    return failure == HOST_NOT_FOUND || failure == NO_DATA ? std::optional(false) : std::nullopt;
  }
  ns_msg message;
  if (ns_initparse(answer.data(), std::min(size, NS_MAXMSG), &message) != 0) return {};
  for (int i = 0; i < ns_msg_count(message, ns_s_an); ++i) {
    ns_rr record;
    if (ns_parserr(&message, ns_s_an, i, &record) != 0 || ns_rr_type(record) != ns_t_txt) continue;
    // Each of its strings stands behind its length.
    std::string_view texts(reinterpret_cast<char const*>(ns_rr_rdata(record)), ns_rr_rdlen(record));
    while (!texts.empty()) {
      auto const length = static_cast<unsigned char>(texts[0]);
      if (texts.substr(1, length) == kMarker) return true;
      texts.remove_prefix(std::min<std::size_t>(texts.size(), length + 1u));
    }
  }
  return false;
}

bool IsAddress(std::string const& host) {
  unsigned char address[16];
  return inet_pton(AF_INET, host.c_str(), address) == 1 || inet_pton(AF_INET6, host.c_str(), address) == 1;
}

}  // namespace

CloudFactory& CloudFactory::GetInstanceAndIniAWSLib() {
  static CloudFactory factory;
  return factory;
}

Error CloudFactory::GetURL(std::string const& service, ServiceURI& uri) {
  if (Error const error = LoadServices(); error != 0) return error;
  auto const found = sServices.find(service);
  if (found == sServices.end()) return kErrorNoService;
  uri = found->second;
  return 0;
}

Error CloudFactory::GetDVTGroupURL(std::string const& group, std::string& url) {
  Error const error = GetPage(sServiceDVTGroups, url);
  if (error == 0) url += "?tid=" + group;
  return error;
}
Error CloudFactory::GetDVTNotificationsURL(std::string& url) {
  return GetPage(sServiceDVTNotifications, url);
}
Error CloudFactory::GetDVTProfileURL(std::string& url) { return GetPage(sServiceDVTProfile, url); }

std::string CloudFactory::GetEndpointChecksum() { return LoadServices() == 0 ? sChecksum : std::string(); }

void CloudFactory::SetLocalEndpointConfig(std::string const& environment) {
  std::lock_guard const lock(sConfigMutex);
  sEnvironment = environment;
}

Error CloudFactory::GetLocalEndpointConfig() {
  constexpr std::size_t kLongest = 99;
  std::lock_guard const lock(sConfigMutex);
  if (sHasLooked || !sEnvironment.empty()) return 0;
  sHasLooked = true;
  for (int const folder : {0, 1}) {
    UniversalPath const file = Directory::GetDirectory(folder).MakeUniversalPath(u"endpoint.config");
    DebugPrint(57) << "file path is " << file.GetUserEntryFormat();
    std::string content;
    if (!file.Exists() || ReadWholeFile(file, content) != 0 || content.size() > kLongest) continue;
    sEnvironment = content.substr(0, content.find_first_of(std::string_view("\r\n\f\t\v \0", 7)));
    break;
  }
  return 0;
}

std::string CloudFactory::GetEnvironmentName() {
  static_cast<void>(GetLocalEndpointConfig());  // without a file there is none
  std::lock_guard const lock(sConfigMutex);
  return sEnvironment;
}

std::string CloudFactory::GetAppName() {
  switch (ApplicationInfo::GetApplicationType()) {
    case 0:
    case 1:
    case 2:
      return "pro";
    case ApplicationInfo::kLightClient:
      return "go";
    case ApplicationInfo::kTool:
    case ApplicationInfo::kOtherTool:
      return "unknown";
    default:
      return "server";
  }
}

std::string CloudFactory::GetCloudDomainName(std::string const& prefix) {
  return prefix.empty() ? kCloudDomain : prefix + '.' + kCloudDomain;
}

bool CloudFactory::IsCloud2HostName(unistring const& host) {
  std::size_t const dot = host.find(u'.');
  return dot != host.npos && !IsAddress(host.ToUTF8()) && IsDomainForCloud20(unistring(host.substr(dot + 1)));
}

bool CloudFactory::IsInCloudDomain(std::string const& host) {
  if (LoadServices() != 0) return false;
  return std::any_of(sServices.begin(), sServices.end(), [&host](auto const& service) {
    std::string const& other = service.second.host;
    std::size_t const dot = other.find('.');
    // The whole of ".com" is nobody's.
    if (dot == other.npos || other.find('.', dot + 1) == other.npos) return false;
    std::string_view const domain = std::string_view(other).substr(dot);
    return host.size() > domain.size() &&
           std::equal(domain.rbegin(), domain.rend(), host.rbegin(),
                      [](unsigned char a, unsigned char b) { return std::tolower(a) == std::tolower(b); });
  });
}

bool CloudFactory::IsDomainForCloud20(unistring const& domain) {
  unsigned const silences = sSilences;
  std::lock_guard const lock(sDomainMutex);
  if (auto const known = sDomains.find(domain); known != sDomains.end()) return known->second;
  if (sSilences != silences && domain == sSilentDomain) return false;  // others have just waited in vain
  std::optional<bool> const answer = AskForMarker(domain.ToUTF8());
  if (answer)
    sDomains[domain] = *answer;
  else
    sSilentDomain = domain, ++sSilences;
  return answer.value_or(false);
}

bool CloudFactory::IsCloud20() noexcept { return sIsCloud20; }
void CloudFactory::SetCloud20Flag() noexcept { sIsCloud20 = true; }

void CloudFactory::TestWith(std::uint16_t nameServerPort) {
  {
    std::lock_guard const lock(sDomainMutex);
    sNameServerPort = nameServerPort;
    sDomains.clear();
  }
  std::scoped_lock const lock(sMutex, sConfigMutex);
  sIsLoaded = sHasLooked = sIsCloud20 = false;
  sServices.clear();
  sEnvironment.clear();
}

}  // namespace Velmar
