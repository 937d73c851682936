#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "support/Export.h"

namespace Velmar {

// The host of a URL, without user, port and brackets.
VELMAR_EXPORT std::string GetHostOfURL(std::string_view url);

// The proxies that the system wants for a URL, the best first: none for a direct connection. They stand in http_proxy,
// https_proxy and all_proxy as "http://user:password@proxy:3128", and in no_proxy the hosts that go without.
struct VELMAR_EXPORT URLProxyResolver {
  struct Proxy {
    std::string host;  // with its protocol, unless that is HTTP
    std::string user, password;
    std::uint32_t port = 0;  // 0: the usual one
  };
  static std::vector<Proxy> ResolveToList(std::string_view url);
};

}  // namespace Velmar
