#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "support/Error.h"
#include "support/Path.h"
#include "support/Unistring.h"

namespace Velmar {

class Cistern;

// Where the services of the cloud are. The first question fetches the list that the cloud publishes for this version, and
// every answer after that is known already. Any thread may ask.
class VELMAR_EXPORT CloudFactory {
public:
  struct ServiceURI {
    std::string host, suburl;
    std::string login;  // the host of the service's pages for people
  };
  static inline std::string const sZOROName = "zoro", sCisternName = "cistern",
                                  sBackOfficeName = "backoffice", sCertBOName = "qncloudbo",
                                  sKLoomName = "kLoom", sDVTName = "dvt", sServiceDVTGroups = "dvt-groups",
                                  sServiceDVTNotifications = "dvt-notifications",
                                  sServiceDVTProfile = "dvt-profile";
  static constexpr std::uint32_t sAccessTokenTimeoutSecs = 3480;
  static constexpr std::uint32_t sGraceTimeSecs = 300;
  static constexpr std::uint32_t sWebServiceTimeoutSecs = 30;

  // 22 for a service that the list doesn't have. Outputs change with success alone.
  static Error GetURL(std::string const& service, ServiceURI& uri);
  static Error GetDVTGroupURL(std::string const& group, std::string& url);
  static Error GetDVTNotificationsURL(std::string& url);
  static Error GetDVTProfileURL(std::string& url);
  static std::string GetEndpointChecksum();  // SHA-256 of the list in base 16; empty without one

  // The list of another environment, for trials. Its name is set before the first question, or stands in a file
  // "endpoint.config" beside the application.
  static void SetLocalEndpointConfig(std::string const& environment);
  static Error GetLocalEndpointConfig();
  static std::string GetEnvironmentName();
  static std::string GetAppName();
  static std::string GetCloudDomainName(std::string const& prefix);

  // Whether a host belongs to the cloud: its domain says so, in a TXT record. Waits for the name server, at most some
  // seconds, and remembers each answer.
  static bool IsCloud2HostName(unistring const& host);
  static bool IsDomainForCloud20(unistring const& domain);
  static bool IsDomainForCloud20(std::string const& domain) {
    return IsDomainForCloud20(unistring::FromUTF8(domain));
  }
  // Whether a host stands beside the services of the list. Without a list none does.
  static bool IsInCloudDomain(std::string const& host);
  // Whether the application said that it is one of the cloud's. Guests then sign in at its files with their tokens, where its
  // certificate is for a name beside the services of the list.
  static bool IsCloud20() noexcept;
  static void SetCloud20Flag() noexcept;

  static CloudFactory& GetInstanceAndIniAWSLib();  // nothing needs to be started
  // A new one each time. The key, which signs for this machine, is a private one in PEM; the root is the folder from which
  // the paths of containers count.
  std::shared_ptr<Cistern> GetCistern(std::string const& driveID, std::string const& second,
                                      std::string const& third, std::string const& signingKey,
                                      UniversalPath const& rootPath, bool useHTTPS, bool verify);

  // For tests: asks the name server at this port of the machine, and forgets all answers. 0: the system's.
  static void TestWith(std::uint16_t nameServerPort);

private:
  CloudFactory() = default;
};

}  // namespace Velmar
