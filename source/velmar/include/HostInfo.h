#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "RCNetAddress.h"
#include "support/MsgQ.h"

namespace Velmar {

// A host on the local network, as it announces itself; sent when it comes (591) and when it goes (592).
class VELMAR_EXPORT HostInfo : public Msg {
public:
  enum Code : std::int32_t { kFound = 591, kGone = 592 };
  explicit HostInfo(std::int32_t code) : Msg(code) {}
  explicit HostInfo(unistring const& address);  // as a person gives it

  unistring const& DisplayName() const;
  static std::string CreateTXTRecord();  // what this host says of itself
  void DecodeTXTRecord(unsigned char const* data, unsigned int length);

  RCNetAddress address;
  std::uint32_t family = 4;  // 4 or 6, of the address
  unistring serviceName;
  unistring customName;
  unistring version;
  unistring interface;  // the number of the network's
  std::uint32_t applicationType = 100;
  std::uint32_t executableType = 15;
  bool hasIPv4 = true;
  bool hasIPv6 = true;
  bool isPresent = false;
};

// Looks for hosts until it goes.
class VELMAR_EXPORT OndrelBrowser {
public:
  virtual ~OndrelBrowser() = default;
  virtual bool StartBrowser(std::weak_ptr<OndrelBrowser> self) = 0;
  virtual void StopBrowser() = 0;
  std::shared_ptr<MsgQ> const& GetMsgQ() const noexcept { return mQueue; }

protected:
  std::shared_ptr<MsgQ> const mQueue = std::make_shared<MsgQ>();
};

}  // namespace Velmar
