#include <algorithm>

#include "RCConnection.h"
#include "network/orb/RCInformation.h"

namespace Velmar {

namespace {

// What a process says of its web services: "port=80;ssl=false;clientPort=443;clientSSL=true;authID=1-4".
unistring const kPort = u"port";
unistring const kSSL = u"ssl";
unistring const kClientPort = u"clientPort";
unistring const kClientSSL = u"clientSSL";
unistring const kProviders = u"authID";

constexpr std::int64_t kMostPort = 65535;

// Visits all that stands as key=value.
template <class Visit>
void ForEachSetting(unistring const& text, Visit&& visit) {
  for (unistring const& item : text.Tokenize(u"; ")) {
    std::vector<unistring> const parts = item.Tokenize(u"=");
    if (parts.size() == 2) visit(parts[0], parts[1]);
  }
}

}  // namespace

unistring RCConnection::GetWebServicesSettings() {
  WebServicesSettings const callback = sWebServicesSettings;
  if (!callback) return {};
  int port = 0;
  int clientPort = 0;
  bool ssl = false;
  bool clientSSL = false;
  unistring providers;
  callback(port, ssl, clientPort, clientSSL, providers);
  unistring text;
  auto const add = [&](unistring const& key, std::string const& value) {
    text += key + u"=" + unistring::FromASCII(value) + u";";
  };
  add(kPort, std::to_string(port));
  add(kSSL, ssl ? "true" : "false");
  add(kClientPort, std::to_string(clientPort));
  add(kClientSSL, clientSSL ? "true" : "false");
  return text + kProviders + u"=" + providers;
}

bool RCConnection::ParseWebServicesSettings(unistring const& text, int& port, bool& ssl,
                                            unistring const& portKey, unistring const& sslKey) {
  port = 0;
  ssl = false;
  ForEachSetting(text, [&](unistring const& key, unistring const& value) {
    if (key.CaseInsensitiveEqual(portKey)) {
      std::int64_t const number = value.StringToNum();
      port = number > 0 && number <= kMostPort ? static_cast<int>(number) : 0;
    } else if (key.CaseInsensitiveEqual(sslKey)) {
      ssl = !value.CaseInsensitiveEqual(u"false") && value != u"0";
    }
  });
  return port != 0;
}

bool RCConnection::GetRemoteWebServiceSettings(int& port, bool& ssl) const {
  return ParseWebServicesSettings(mPeer.webServices, port, ssl, kPort, kSSL);
}
bool RCConnection::GetRemoteClientWebServiceSettings(int& port, bool& ssl) const {
  return ParseWebServicesSettings(mPeer.webServices, port, ssl, kClientPort, kClientSSL);
}

bool RCConnection::GetRemoteWebAuthProviderList(std::vector<int>& providers) const {
  bool found = false;
  ForEachSetting(mPeer.webServices, [&](unistring const& key, unistring const& value) {
    if (!key.CaseInsensitiveEqual(kProviders)) return;
    found = true;
    providers.clear();
    for (unistring const& id : value.Tokenize(u"-")) providers.push_back(static_cast<int>(id.StringToNum()));
  });
  return found;
}

unsigned RCConnection::GetCloudVersion() const {
  unistring const& text = mPeer.version;
  std::size_t const begin = RCInformation::kCloudEdition.size();
  std::size_t const dot = text.find(u'.');
  if (dot == text.npos || dot < begin ||
      !unistring(text.substr(0, begin)).CaseInsensitiveEqual(unistring(RCInformation::kCloudEdition)))
    return 0;
  return static_cast<unsigned>(
      std::max<std::int64_t>(0, unistring(text.substr(begin, dot - begin)).StringToNum()));
}

}  // namespace Velmar
