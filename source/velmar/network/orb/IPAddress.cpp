#include "IPAddress.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <string>
#include <string_view>

namespace Velmar {

namespace {

constexpr std::u16string_view kHexaDecimal = u"0123456789ABCDEFabcdef";

unistring ToHex(std::uint32_t value) {  // nothing for 0
  char text[16] = "";
  if (value != 0) std::snprintf(text, sizeof text, "%x", value);
  return unistring::FromASCII(text);
}

unistring ToDotted(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
  char text[64];
  std::snprintf(text, sizeof text, "%u.%u.%u.%u", a, b, c, d);
  return unistring::FromASCII(text);
}

std::uint32_t FromHex(unistring const& text) {
  return static_cast<std::uint32_t>(std::stoul("0" + text.ToUTF8(), nullptr, 16));
}

unistring Trim(unistring const& text) {
  constexpr std::u16string_view kWhite = u" \t\n\v\f\r\u00A0\u3000";
  std::size_t const begin = text.find_first_not_of(kWhite);
  return begin == text.npos ? unistring() : text.substr(begin, text.find_last_not_of(kWhite) + 1 - begin);
}

int SystemFamily(std::uint16_t family) { return family == IPAddress::kFamilyIPv4 ? AF_INET : AF_INET6; }

unistring ToText(sockaddr const* address) {
  char text[NI_MAXHOST] = "";
  socklen_t const size = address->sa_family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
  getnameinfo(address, size, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
  return unistring::FromASCII(text);
}

unistring WithoutZone(unistring const& text) { return text.substr(0, text.find(u'%')); }

}  // namespace

void IPAddress::SetAddress(unsigned char const* text) {
  SetAddress(unistring::FromUTF8(text ? reinterpret_cast<char const*>(text) : ""));
}

void IPv4Address::SetAddress(unsigned char const* bytes) {
  if (bytes) {
    Set(kIPv4, ToDotted(bytes[0], bytes[1], bytes[2], bytes[3]));
  } else {
    Set(kInvalid, {});
  }
}

void IPv6Address::SetAddress(unsigned char const* bytes) {
  if (!bytes) return Set(kInvalid, {});
  std::array<unistring, sMaxV6Blocks> groups;
  for (int i = 0; i < sMaxV6Blocks; ++i) groups[i] = ToHex(bytes[2 * i] << 8 | bytes[2 * i + 1]);
  Set(kIPv6, CompressAddress(groups.data()));
}

// --- Texts ---------------------------------------------------------------------------------------------------------------

IPAddress IPAddress::ParseAddress(unistring const& text) {
  IPAddress result(text);
  result.mType = kInvalid;
  unistring inner = Trim(text);
  if (inner.empty() || inner.starts_with(u'[') != inner.ends_with(u']')) return result;
  if (inner.starts_with(u'['))
    inner = inner.size() < 2 ? unistring() : Trim(inner.substr(1, inner.size() - 2));
  if (inner.empty()) return result;
  if (inner.find(u':') == inner.npos) {
    result.Set(kIPv4, inner);
  } else if (IPv6Address const parsed(inner); parsed.GetAddressType() != kInvalid) {
    result.Set(parsed.GetAddressType(), parsed.GetAddress(false));
  }
  return result;
}

unistring IPv6Address::CompressAddress(unistring const* groups) {
  if (!groups) return {};
  int begin = sMaxV6Blocks;
  int end = sMaxV6Blocks;
  for (int i = 0; i < sMaxV6Blocks; ++i) {
    if (!groups[i].empty()) continue;
    int next = i;
    while (next < sMaxV6Blocks && groups[next].empty()) ++next;
    if (next == sMaxV6Blocks || next - i > 1) {
      begin = i;
      end = next;
      break;
    }
    i = next;
  }
  unistring text;
  for (int i = 0; i < sMaxV6Blocks; ++i) {
    if (i == begin) {
      text += u"::";
      i = end - 1;
      continue;
    }
    if (!text.empty() && !text.ends_with(u':')) text += u':';
    text += groups[i].empty() ? unistring(u"0") : groups[i];
  }
  return text;
}

void IPv6Address::SetAddress(unistring const& text) {
  Set(kInvalid, text);
  static_cast<void>(Parse(text));
}

// The groups on both sides of "::" are counted from their own ends. An IPv4 address may stand for the last two.
bool IPv6Address::Parse(unistring const& text) {
  unistring whole = WithoutZone(text);
  if (whole.size() != text.size() && text.find(u':', whole.size()) != text.npos) return false;
  if (whole.ends_with(u':')) return false;
  std::array<unistring, sMaxV6Blocks> groups;
  unistring dotted;
  std::size_t const gap = whole.find(u"::");
  if (gap != whole.npos && whole.find(u"::", gap + 1) != whole.npos) return false;

  // Fills `parts` from a run of groups parted by single colons.
  auto const split = [&](unistring const& run, bool isLast, std::vector<unistring>& parts) {
    if (run.empty()) return true;
    for (std::size_t begin = 0; begin <= run.size();) {
      std::size_t const end = std::min(run.find(u':', begin), run.size());
      unistring const part = run.substr(begin, end - begin);
      begin = end + 1;
      if (part.find(u'.') != part.npos) {
        if (!isLast || end != run.size()) return false;
        dotted = part;
        parts.insert(parts.end(), 2, unistring());
      } else {
        if (part.empty() || part.size() > 4 || part.find_first_not_of(kHexaDecimal) != part.npos)
          return false;
        parts.push_back(ToHex(FromHex(part)));
      }
    }
    return true;
  };
  std::vector<unistring> left;
  std::vector<unistring> right;
  if (gap == whole.npos) {
    if (!split(whole, true, right) || right.size() != sMaxV6Blocks) return false;
  } else {
    if (!split(whole.substr(0, gap), false, left) || !split(whole.substr(gap + 2), true, right)) return false;
    if (left.size() + right.size() > sMaxV6Blocks) return false;
  }
  std::copy(left.begin(), left.end(), groups.begin());
  std::copy(right.begin(), right.end(), groups.end() - static_cast<std::ptrdiff_t>(right.size()));

  bool const beginsEmpty = std::all_of(groups.begin(), groups.begin() + sIpv4MarkerBlock,
                                       [](unistring const& g) { return g.empty(); });
  if (!dotted.empty() && !beginsEmpty) return false;
  if (beginsEmpty && FromHex(groups[sIpv4MarkerBlock]) == sIpv4Marker) {
    std::uint32_t const high = FromHex(groups[6]);
    std::uint32_t const low = FromHex(groups[7]);
    Set(kMappedIPv4, !dotted.empty() ? dotted : ToDotted(high >> 8, high & 255, low >> 8, low & 255));
    return true;
  }
  if (!dotted.empty()) groups[7] = dotted;
  Set(kIPv6, CompressAddress(groups.data()));
  return true;
}

bool IPAddress::IsValidIPAddress() const {
  std::string const text = mText.ToUTF8();
  unsigned char bytes[16];
  return inet_pton(AF_INET, text.c_str(), bytes) == 1 || inet_pton(AF_INET6, text.c_str(), bytes) == 1;
}

std::vector<unistring> IPAddress::NSLookup(std::vector<unistring>* ipv6Results) const {
  std::vector<unistring> results;
  addrinfo hints{};
  hints.ai_family = ipv6Results ? AF_UNSPEC : AF_INET;
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* list = nullptr;
  if (getaddrinfo(mText.ToUTF8().c_str(), nullptr, &hints, &list) != 0) return results;
  for (addrinfo const* info = list; info; info = info->ai_next) {
    if (info->ai_family != AF_INET6) {
      results.push_back(ToText(info->ai_addr));
    } else if (ipv6Results) {
      ipv6Results->push_back(ToText(info->ai_addr));
    }
  }
  freeaddrinfo(list);
  return results;
}

// --- This machine --------------------------------------------------------------------------------------------------------

std::vector<unistring> IPAddress::GetAddressList(std::uint16_t family, bool withLoopback, bool publicOnly) {
  std::vector<unistring> result;
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return result;
  for (ifaddrs const* entry = list; entry; entry = entry->ifa_next) {
    sockaddr const* const address = entry->ifa_addr;
    if (!address || address->sa_family != SystemFamily(family)) continue;
    if (address->sa_family == AF_INET6) {
      in6_addr const& bytes = reinterpret_cast<sockaddr_in6 const*>(address)->sin6_addr;
      if (IN6_IS_ADDR_LINKLOCAL(&bytes) || (!withLoopback && IN6_IS_ADDR_LOOPBACK(&bytes))) continue;
    } else if (!withLoopback &&
               ntohl(reinterpret_cast<sockaddr_in const*>(address)->sin_addr.s_addr) >> 24 == 127) {
      continue;
    }
    unistring const text = ToText(address);
    if (!text.empty() && (!publicOnly || IsPublicNetworkAddress(family, text))) result.push_back(text);
  }
  freeifaddrs(list);
  return result;
}

unistring IPAddress::GetIPAddresses(unistring const& port, bool publicOnly) {
  unistring text;
  auto const add = [&](unistring const& address) {
    if (!text.empty()) text += u' ';
    text += address;
    if (!port.empty()) text += u":" + port;
  };
  for (unistring const& address : GetAddressList(kFamilyIPv4, false, publicOnly)) add(address);
  for (unistring const& address : GetAddressList(kFamilyIPv6, false, publicOnly)) {
    unistring const plain = WithoutZone(address);
    add(port.empty() ? plain : unistring(u"[" + plain + u"]"));
  }
  return text;
}

bool IPAddress::IsIPv4Available() { return IsAddressFamilyAvailable(kFamilyIPv4); }
bool IPAddress::IsIPv6Available() { return IsAddressFamilyAvailable(kFamilyIPv6); }

bool IPAddress::IsAddressOneOfMine(unistring const& text) {
  if (text == u"127.0.0.1" || text == u"::1" || text == u"[::1]" || text == u"localhost") return true;
  IPAddress const address = ParseAddress(text);
  if (address.GetAddressType() == kInvalid) return false;
  bool const isIPv6 = address.GetAddressType() == kIPv6;
  std::vector<unistring> const mine = GetAddressList(isIPv6 ? kFamilyIPv6 : kFamilyIPv4, isIPv6, false);
  return std::any_of(mine.begin(), mine.end(), [&](unistring const& one) {
    return WithoutZone(one) == WithoutZone(address.GetAddress(false));
  });
}

bool IPAddress::IsOnlyLoopBackOrNoInterfaceAvailable() {
  return !IsAddressFamilyAvailable(kFamilyIPv4) && !IsAddressFamilyAvailable(kFamilyIPv6);
}

bool IPAddress::IsPortAlreadyInUse(unsigned int port, std::uint16_t family) {
  int const s = socket(SystemFamily(family), SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (s < 0) return false;
  int const on = 1;
  setsockopt(s, SOL_SOCKET, SO_REUSEADDR, &on,
             sizeof on);  // the last user's connections may linger, and take nobody's place
  int failed = 0;
  if (family == kFamilyIPv4) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    failed = bind(s, reinterpret_cast<sockaddr*>(&address), sizeof address);
  } else {
    setsockopt(s, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(static_cast<std::uint16_t>(port));
    failed = bind(s, reinterpret_cast<sockaddr*>(&address), sizeof address);
  }
  close(s);
  return failed != 0;
}

// Private are 10.x, 172.16 to 172.31 and 192.168.x, and for IPv6 what begins with fc or fd.
bool IPAddress::IsPublicNetworkAddress(std::uint16_t family, unistring const& text) {
  if (family == kFamilyIPv4) {
    std::vector<unistring> const parts = text.Tokenize(u".");
    if (parts.size() != 4) return true;
    std::int64_t const first = parts[0].StringToNum();
    std::int64_t const second = parts[1].StringToNum();
    return first != 10 && !(first == 172 && second >= 16 && second <= 31) && !(first == 192 && second == 168);
  }
  if (family != kFamilyIPv6) return true;
  unistring const begin = text.substr(0, 2);
  return !begin.CaseInsensitiveEqual(u"fc") && !begin.CaseInsensitiveEqual(u"fd");
}

}  // namespace Velmar
