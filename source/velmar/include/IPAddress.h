#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "support/Unistring.h"

namespace Velmar {

// An address of the internet in its one form, IPv6 without brackets. Families are those of the wire's other ends: 2 for IPv4,
// 23 for IPv6.
class VELMAR_EXPORT IPAddress {
public:
  enum Type : std::int32_t { kInvalid = -1, kNotSet = 0, kIPv4 = 4, kMappedIPv4 = 5, kIPv6 = 6 };
  enum Family : std::uint16_t { kFamilyIPv4 = 2, kFamilyIPv6 = 23 };

  IPAddress() = default;
  explicit IPAddress(unistring const& text) : mText(text) {}
  virtual ~IPAddress() = default;
  IPAddress(IPAddress const&) = default;
  IPAddress& operator=(IPAddress const&) = default;

  // With or without brackets. Whatever has no colon counts as IPv4, names too.
  static IPAddress ParseAddress(unistring const& text);
  Type GetAddressType() const noexcept { return mType; }
  unistring GetAddress() const { return GetAddress(mType == kIPv6); }
  unistring GetAddress(bool brackets) const { return brackets ? unistring(u"[" + mText + u"]") : mText; }
  bool IsValidIPAddress() const;
  // All addresses of a name: the IPv4 ones, and the others for who asks for them.
  std::vector<unistring> NSLookup(std::vector<unistring>* ipv6Results) const;

  // --- Of this machine -----------------------------------------------------------------------------------------------------
  static std::vector<unistring> GetAddressList(std::uint16_t family, bool withLoopback, bool publicOnly);
  static unistring GetIPAddresses(unistring const& port, bool publicOnly);  // parted by blanks
  static bool IsAddressFamilyAvailable(std::uint16_t family) {
    return !GetAddressList(family, false, false).empty();
  }
  static bool IsIPv4Available();
  static bool IsIPv6Available();
  static bool IsAddressOneOfMine(unistring const& text);
  static bool IsOnlyLoopBackOrNoInterfaceAvailable();
  static bool IsPortAlreadyInUse(unsigned int port, std::uint16_t family);
  static bool IsPublicNetworkAddress(std::uint16_t family,
                                     unistring const& text);  // others reach it from outside

protected:
  virtual void SetAddress(unistring const& text) { mText = text; }
  virtual void SetAddress(unsigned char const* text);
  void Set(Type type, unistring const& text) {
    mType = type;
    mText = text;
  }

private:
  Type mType = kNotSet;
  unistring mText;
};

class VELMAR_EXPORT IPv4Address : public IPAddress {
public:
  IPv4Address() = default;
  explicit IPv4Address(unistring const& text) { IPv4Address::SetAddress(text); }
  explicit IPv4Address(unsigned char const* bytes) { IPv4Address::SetAddress(bytes); }  // 4

protected:
  void SetAddress(unistring const& text) override { Set(text.empty() ? kInvalid : kIPv4, text); }
  void SetAddress(unsigned char const* bytes) override;
};

class VELMAR_EXPORT IPv6Address : public IPAddress {
public:
  static constexpr int sMaxV6Blocks = 8;
  static constexpr int sIpv4MarkerBlock = 5;  // with sIpv4Marker in it an IPv4 address follows
  static constexpr std::uint32_t sIpv4Marker = 65535;

  IPv6Address() = default;
  explicit IPv6Address(unistring const& text) { IPv6Address::SetAddress(text); }
  explicit IPv6Address(unsigned char const* bytes) { IPv6Address::SetAddress(bytes); }  // 16
  // The first run of at least two empty groups becomes "::".
  static unistring CompressAddress(unistring const* groups);

protected:
  void SetAddress(unistring const& text) override;
  void SetAddress(unsigned char const* bytes) override;

private:
  bool Parse(unistring const& text);
};

}  // namespace Velmar
