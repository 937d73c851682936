#include "support/URLProxyResolver.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

#include "support/LowerCase.h"
#include "support/Unistring.h"

namespace Velmar {

namespace {

std::string GetProxySetting(std::string name) {
  char const* value = std::getenv(name.c_str());
  // HTTP_PROXY is a header of the client's where a web server runs this program.
  if (!value && name != "http_proxy") {
    std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return std::toupper(c); });
    value = std::getenv(name.c_str());
  }
  return value ? value : "";
}

// "example.com" stands for its subdomains too, and "*" for all hosts.
bool GoesWithout(std::string const& host, std::string const& exceptions) {
  constexpr char const* kBetween = ", \t";
  for (std::size_t at = 0; (at = exceptions.find_first_not_of(kBetween, at)) != exceptions.npos;) {
    std::size_t const end = std::min(exceptions.size(), exceptions.find_first_of(kBetween, at));
    std::string name = LowerCase(exceptions.substr(at, end - at));
    at = end;
    if (name.starts_with('.')) name.erase(0, 1);
    if (name == "*" || host == name || host.ends_with('.' + name)) return true;
  }
  return false;
}

std::string Decode(std::string_view text) {
  unistring decoded;
  decoded.ConvertFromUTF8URL(text);
  return decoded.ToUTF8();
}

}  // namespace

std::string GetHostOfURL(std::string_view url) {
  if (std::size_t const protocol = url.find("://"); protocol != url.npos) url.remove_prefix(protocol + 3);
  url = url.substr(0, url.find_first_of("/?#"));
  url.remove_prefix(url.rfind('@') + 1);
  return std::string(url.starts_with('[') ? url.substr(1, url.find(']') - 1) : url.substr(0, url.find(':')));
}

std::vector<URLProxyResolver::Proxy> URLProxyResolver::ResolveToList(std::string_view url) {
  std::string const protocol = LowerCase(url.substr(0, url.find(':')));
  std::string setting = GetProxySetting(protocol + "_proxy");
  if (setting.empty()) setting = GetProxySetting("all_proxy");
  if (setting.empty() || protocol == "file" ||
      GoesWithout(LowerCase(GetHostOfURL(url)), GetProxySetting("no_proxy")))
    return {};

  Proxy proxy;
  std::string_view rest = setting;
  std::size_t const host = rest.find("://");
  if (host != rest.npos) {
    if (LowerCase(rest.substr(0, host)) != "http") proxy.host = rest.substr(0, host + 3);
    rest.remove_prefix(host + 3);
  }
  rest = rest.substr(0, rest.find('/'));
  if (std::size_t const at = rest.rfind('@'); at != rest.npos) {
    std::string_view const user = rest.substr(0, at);
    std::size_t const colon = std::min(user.size(), user.find(':'));
    proxy.user = Decode(user.substr(0, colon));
    proxy.password = Decode(user.substr(std::min(user.size(), colon + 1)));
    rest.remove_prefix(at + 1);
  }
  std::size_t const bracket = rest.find(']');  // an address has colons of its own
  std::size_t const colon = rest.find(':', bracket == rest.npos ? 0 : bracket);
  if (colon != rest.npos) {
    std::string const port(rest.substr(colon + 1));
    proxy.port = static_cast<std::uint32_t>(std::strtoul(port.c_str(), nullptr, 10));
  }
  proxy.host += rest.substr(0, colon);
  return {proxy};
}

}  // namespace Velmar
