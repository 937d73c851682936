#include "HostInfo.h"

namespace Velmar {

HostInfo::HostInfo(unistring const& text) : Msg(0), address(text), serviceName(text), isPresent(true) {}

unistring const& HostInfo::DisplayName() const {
  if (!customName.empty()) return customName;
  return !serviceName.empty() ? serviceName : address.GetAddressString();
}

}  // namespace Velmar
