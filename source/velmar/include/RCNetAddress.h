#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "support/Clock.h"
#include "support/Path.h"
#include "support/Unistring.h"

namespace Velmar {

// Where a host is: an IPv4 address, an IPv6 address in brackets or a name, with a port. "*" is any host on the local network.
class VELMAR_EXPORT RCNetAddress {
public:
  RCNetAddress();  // "*", with the port of RCNetworkStack::GetRemoteServerPort
  explicit RCNetAddress(unistring const& text) : RCNetAddress() { SetAddress(text); }

  // "host", "host:port", "[::1]:port" or a bare IPv6 address. Without a port that of before stays.
  void SetAddress(char const* text) { SetAddress(std::string(text)); }
  void SetAddress(std::string const& text) { SetAddress(unistring::FromUTF8(text)); }
  void SetAddress(unistring const& text);
  void SetDontCareAddress() { mText = u"*"; }
  bool IsDontCareAddress() const { return mText == u"*"; }
  void SetPort(std::uint16_t port) noexcept { mPort = port; }
  std::uint16_t GetPort() const noexcept { return mPort; }

  unistring const& GetAddressString() const noexcept { return mText; }
  void GetAddressString(unistring& text) const { text = mText; }
  void GetAddressString(std::string& text) const { text = mText.ToUTF8(); }
  unistring GetAddressNoBrackets() const;
  void GetAddressNoBrackets(std::string& text) const { text = GetAddressNoBrackets().ToUTF8(); }
  unistring GetAddressPortString(bool always) const;  // else without the usual port
  bool IsLoopbackAddress() const { return mText == u"127.0.0.1" || mText == u"[::1]"; }
  friend bool operator==(RCNetAddress const& a, RCNetAddress const& b) {
    return a.mPort == b.mPort && a.mText.CaseInsensitiveEqual(b.mText);
  }

  // Looks a name up, which takes as long as the system takes; what it finds counts for 45 seconds. This machine becomes
  // "127.0.0.1" or "[::1]". True when the address is another now.
  bool ResolveAddress();
  std::size_t GetResolvedCount() const noexcept { return mResolved.size(); }
  unistring GetResolvedAddress(std::size_t i) const {
    return i < mResolved.size() ? mResolved[i] : unistring();
  }
  bool EqualAnyResolved(unistring const& address) const;
  unistring EqualAnyResolved(RCNetAddress const& other) const;  // what both have; empty: nothing
  static std::vector<unistring> GetLocalAddressList(
      std::uint16_t family);  // of this machine; 2: IPv4, else IPv6

private:
  struct ResolvedIPEntry;
  struct Known;
  static bool NetConfigChanged(Tick now, Tick& seen);
  bool FindResolvedIP(bool& flag);
  void StoreResolvedIP(unistring const& name, bool flag) const;
  bool PlatformResolveAddress();

  unistring mText;
  std::vector<unistring> mResolved;
  std::uint16_t mPort;
};

// A hosted file's path has its host's address for its one folder.
VELMAR_EXPORT RCNetAddress MakeNetAddressFromPath(UniversalPath const& path);
VELMAR_EXPORT void MakePathFromNetAddress(UniversalPath& path, RCNetAddress const& address,
                                          unistring const& name);

}  // namespace Velmar
