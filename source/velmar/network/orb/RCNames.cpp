/*
 * Holds the names and addresses by which others know this machine, and switches its announcement
 * on the local network. The names kept per stack are guarded by mMutex, the static ones by
 * sNamesMutex. SetHostName and DoNetworkRegistration leave mMutex before they call
 * PlatformRegistration: the registration asks for the host name and stores the registered one,
 * both under that mutex, and does so from the thread of its loop too.
 */
#include <mutex>
#include <utility>

#include "IPAddress.h"
#include "OpenSSL.h"
#include "RCNetworkStack.h"
#include "network/orb/QNSSLContext.h"
#include "support/Certificate.h"
#include "support/Machine.h"

namespace Velmar {

// --- How others see this machine -----------------------------------------------------------------------------------------

unistring RCNetworkStack::GetHostName() const {
  std::lock_guard const lock(mMutex);
  return mHostName.empty() ? Machine::GetComputerName() : mHostName;
}

bool RCNetworkStack::SetHostName(unistring const& name) {
  {
    std::lock_guard const lock(mMutex);
    if (mHostName == name) return true;
    mHostName = name;
    if (!mIsRegistered) return true;
  }
  // Withdrawn first, because a registration that still exists would make the second call return at
  // once with the old name.
  PlatformRegistration(false);
  return PlatformRegistration(true);
}

unistring RCNetworkStack::GetRegisteredHostName() const {
  std::lock_guard const lock(mMutex);
  return mRegisteredHostName;
}
void RCNetworkStack::SetRegisteredHostName(unistring const& name) {
  std::lock_guard const lock(mMutex);
  mRegisteredHostName = name;
}

unistring RCNetworkStack::GetStandbyAddress() const {
  std::lock_guard const lock(mMutex);
  return mStandbyAddress;
}
void RCNetworkStack::SetStandbyAddress(unistring const& address) {
  std::lock_guard const lock(mMutex);
  mStandbyAddress = address;
}

static std::mutex sNamesMutex;  // guards the two static names below

void RCNetworkStack::SetHostCustomAddress(unistring const& address) {
  std::lock_guard const lock(sNamesMutex);
  sHostCustomAddress = address;
}
unistring RCNetworkStack::GetHostCustomAddress() {
  std::lock_guard const lock(sNamesMutex);
  return sHostCustomAddress;
}

unistring RCNetworkStack::GetHostNameFromCertificate() {
  static bool isRead = false;
  static unistring name;
  std::lock_guard const lock(sNamesMutex);
  char const* const file = QNSSLContext::GetKeyFile();
  // Without a key file isRead stays false and a later call tries again. Once there is one, it is
  // read a single time, and the result is kept even if it is empty.
  if (!file || std::exchange(isRead, true)) return name;  // without a network there is none yet
  Certificate own;
  if (own.Init(OpenSSL::LoadCertFromPEMFile(UniversalPath(unistring::FromUTF8(file))).get()) &&
      !own.isQNDefaultCertificate())
    own.GetSubjectValue(Certificate::kCommonName, name);
  return name;
}

// --- Its addresses -------------------------------------------------------------------------------------------------------

void RCNetworkStack::GetMACAddresses(unistring& addresses) {
  constexpr std::uint32_t kLongest = 30000;
  std::lock_guard const lock(mMutex);
  // Read again after 30 seconds, or at once while the list is still empty.
  if (mMACAddresses.empty() || mMACAddressesRead.DiffCurrentmSecs() >= kLongest) {
    PlatformMACAddresses(mMACAddresses);
    mMACAddressesRead = Tick::CurrentTick();
  }
  addresses = mMACAddresses;
}

void RCNetworkStack::PlatformMACAddresses(unistring& addresses) {
  addresses.clear();
  for (std::string const& address : Machine::GetMACAddresses())
    addresses += (addresses.empty() ? u"" : u"\r") + unistring::FromASCII(address);
}

void RCNetworkStack::PlatformHostName(unistring& name) { name = Machine::GetComputerName(); }

void RCNetworkStack::PlatformInterfaceAddresses(std::vector<std::string>& addresses, bool asEndpoints) {
  std::vector<unistring> const all = IPAddress::GetAddressList(IPAddress::kFamilyIPv4, false, false);
  for (auto address = all.rbegin(); address != all.rend(); ++address) {
    if (asEndpoints) {
      // As endpoints each address takes two places in the list, the option and then its value with
      // the listening port.
      addresses.push_back("-ORBendPoint");
      addresses.push_back("giop:tcp:" + address->ToUTF8() + ":" + std::to_string(GetListeningPort()));
    } else {
      addresses.push_back(address->ToUTF8());
    }
  }
}

void RCNetworkStack::GetTCPIPAddresses(unistring& addresses, bool asEndpoints) {
  std::vector<std::string> all;
  PlatformInterfaceAddresses(all, asEndpoints);
  addresses.clear();
  for (std::string const& address : all)
    addresses += (addresses.empty() ? u"" : u"\r") + unistring::FromASCII(address);
}

bool RCNetworkStack::PlatformIsPortAlreadyInUse() {
  // Port 0 counts as free; otherwise one family that has it in use is enough.
  return GetListeningPort() != 0 &&
         (IPAddress::IsPortAlreadyInUse(GetListeningPort(), IPAddress::kFamilyIPv4) ||
          IPAddress::IsPortAlreadyInUse(GetListeningPort(), IPAddress::kFamilyIPv6));
}

// --- The local network ---------------------------------------------------------------------------------------------------

bool RCNetworkStack::DoNetworkRegistration(bool on) {
  {
    std::lock_guard const lock(mMutex);
    // A stack that isn't a server has nothing to announce, which counts as success.
    if (mIsRegistered == on || mMode != kServer) return true;
    // Set under the lock, so of two equal calls at the same time just one goes on.
    mIsRegistered = on;
  }
  return PlatformRegistration(on);
}

}  // namespace Velmar
