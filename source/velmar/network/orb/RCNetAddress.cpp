/*
 * Keeps the text and port of a network address, finds the IP addresses behind a name, and turns
 * hosted paths into addresses and back. SetAddress takes texts apart; ResolveAddress puts the
 * first address found in the place of the name and keeps all of them in mResolved, which the
 * comparisons use. Looked-up names and this machine's own addresses are remembered for the whole
 * process in Known. Its mutex guards them, and they are dropped or fetched anew when the network
 * configuration changes.
 */
#include "RCNetAddress.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "CloudFactory.h"
#include "IPAddress.h"
#include "RCNetworkStack.h"
#include "support/Debug.h"
#include "support/Digits.h"
#include "support/Machine.h"

namespace Velmar {

RCNetAddress::RCNetAddress()
    : mText(u"*"), mPort(static_cast<std::uint16_t>(RCNetworkStack::GetRemoteServerPort())) {}

// --- Texts ---------------------------------------------------------------------------------------------------------------

void RCNetAddress::SetAddress(unistring const& text) {
  // Tells names, IPv4 and IPv6 apart by colons and brackets. "mill:5010" has one colon and gives
  // "mill" and port 5010; "[::1]:5010" has its last colon behind the bracket and gives "[::1]" and
  // 5010; "::1" has several and no brackets, so it becomes "[::1]" and the port stays.
  std::size_t const first = text.find(u':');
  std::size_t const last = text.rfind(u':');
  std::size_t const open = text.find(u'[');
  std::size_t const close = text.find(u']');
  bool const isOne = first == last;
  bool const hasBrackets = open != text.npos && close != text.npos && open < close;
  unistring address = text;
  if (first == text.npos) {
    // Just a name.
  } else if (isOne ? open == text.npos && close == text.npos : hasBrackets && last > close) {
    address = text.substr(0, last);
    mPort = static_cast<std::uint16_t>(unistring(text.substr(last + 1)).StringToNum());
  } else if (isOne) {
    DebugPrint(2) << "RCNetAddress::SetAddress(), invalid v4 address string " << text;
  } else if (open == text.npos && close == text.npos) {
    address = u"[" + text + u"]";
  } else if (!hasBrackets) {
    DebugPrint(2) << "RCNetAddress::SetAddress(), invalid v6 address string " << text;
  }
  if (address.ends_with(u".local.")) address.pop_back();
  mText = address;
}

unistring RCNetAddress::GetAddressNoBrackets() const {
  if (!mText.starts_with(u'[')) return mText;
  if (mText.size() > 1 && mText.ends_with(u']')) return mText.substr(1, mText.size() - 2);
  DebugPrint(2) << "RCNetAddress::GetAddressNoBrackets(), invalid v6 address string " << mText;
  return mText;
}

unistring RCNetAddress::GetAddressPortString(bool always) const {
  constexpr std::uint16_t kUsualPort = 5003;
  if (mText.empty() || (!always && mPort == kUsualPort)) return mText;
  return mText + u":" + ToDigits(mPort);
}

bool RCNetAddress::EqualAnyResolved(unistring const& address) const {
  auto const isSame = [&](unistring const& one) { return one.CaseInsensitiveEqual(address); };
  // Before a lookup there is only the text to compare with.
  return mResolved.empty() ? isSame(mText) : std::any_of(mResolved.begin(), mResolved.end(), isSame);
}

// Gives the address that both have in common, as the other one writes it, or an empty text.
unistring RCNetAddress::EqualAnyResolved(RCNetAddress const& other) const {
  if (other.mResolved.empty()) return EqualAnyResolved(other.mText) ? other.mText : unistring();
  auto const found = std::find_if(other.mResolved.begin(), other.mResolved.end(),
                                  [&](unistring const& one) { return EqualAnyResolved(one); });
  return found != other.mResolved.end() ? *found : unistring();
}

// --- What the process knows of the network -------------------------------------------------------------------------------

struct RCNetAddress::ResolvedIPEntry {
  std::vector<unistring> addresses;
  bool flag = false;  // the first of them has taken the place of the name
  Tick stored;
};

struct RCNetAddress::Known {
  static constexpr std::uint32_t kLongest = 45000;  // milliseconds that a name's addresses count

  static Known& Get() {
    static auto* const known = new Known;
    return *known;
  }

  std::mutex mutex;  // guards all of it
  std::map<unistring, ResolvedIPEntry> names;
  Tick lastPurge;
  // Each cache notes the change it has seen, so one check of the network can make both start anew,
  // each at its next use.
  Tick namesSeen;  // the change of the network that they know of
  std::vector<unistring> ipv4;
  std::vector<unistring> ipv6;
  Tick listsSeen;
  Tick lastCheck;
  Tick lastChange;
  int interfaces = -99;
  unistring configuration;
};

// Expects the caller to hold the mutex of Known. The machine is asked at most once a second; in
// between the last result counts. The answer is for the cache that seen belongs to: it is true
// once after a change, as seen then takes over the time of that change.
bool RCNetAddress::NetConfigChanged(Tick now, Tick& seen) {
  constexpr std::uint32_t kBetweenChecks = 1000;
  Known& known = Known::Get();
  if (known.lastCheck.IsNever() || now.DiffmSecs(known.lastCheck) >= kBetweenChecks) {
    unistring configuration;
    int const interfaces = Machine::GetNetInterfaceCount(configuration);
    if (interfaces != known.interfaces || configuration != known.configuration) {
      known.interfaces = interfaces;
      known.configuration = configuration;
      known.lastChange = now;
      DebugPrint(16) << "NetConfigChanged() network configuration change, " << interfaces << " configs "
                     << configuration;
    }
    known.lastCheck = now;
  }
  if (seen == known.lastChange) return false;
  seen = known.lastChange;
  return true;
}

std::vector<unistring> RCNetAddress::GetLocalAddressList(std::uint16_t family) {
  Known& known = Known::Get();
  std::lock_guard const lock(known.mutex);
  if (NetConfigChanged(Tick::CurrentTick(), known.listsSeen)) {
    known.ipv4 = IPAddress::GetAddressList(IPAddress::kFamilyIPv4, false, false);
    known.ipv6 = IPAddress::GetAddressList(IPAddress::kFamilyIPv6, false, false);
  }
  return family == IPAddress::kFamilyIPv4 ? known.ipv4 : known.ipv6;
}

bool RCNetAddress::FindResolvedIP(bool& flag) {
  Known& known = Known::Get();
  Tick const now = Tick::CurrentTick();
  std::lock_guard const lock(known.mutex);
  // What a name led to in the former network may be wrong in this one.
  if (NetConfigChanged(now, known.namesSeen)) known.names.clear();
  auto const isOld = [&](auto const& entry) { return now.DiffmSecs(entry.second.stored) >= Known::kLongest; };
  if (now.DiffmSecs(known.lastPurge) >= Known::kLongest) {
    std::size_t const deleted = std::erase_if(known.names, isOld);
    known.lastPurge = now;
    if (deleted > 0) DebugPrint(16) << "FindResolvedIP deletedCount " << deleted;
  }
  auto const found = known.names.find(mText);
  // The purge runs only every 45 seconds, so an old entry can still be there: stored 10 seconds
  // after one purge, it survives the next at the age of 35 and is too old 10 seconds later.
  if (found == known.names.end() || isOld(*found)) return false;
  mResolved = found->second.addresses;
  mText = mResolved.empty() ? unistring() : mResolved[0];
  flag = found->second.flag;
  return true;
}

void RCNetAddress::StoreResolvedIP(unistring const& name, bool flag) const {
  Known& known = Known::Get();
  std::lock_guard const lock(known.mutex);
  known.names[name] = {mResolved, flag, Tick::CurrentTick()};
}

// --- Names ---------------------------------------------------------------------------------------------------------------

bool RCNetAddress::PlatformResolveAddress() {
  std::vector<unistring> ipv6;
  mResolved = IPAddress(mText).NSLookup(&ipv6);
  for (unistring const& address : ipv6) mResolved.push_back(u"[" + address + u"]");
  for (unistring const& address : mResolved)
    DebugPrint(16) << "RCNetAddress::PlatformResolveAddress() got " << address;
  // mResolved is filled even when the result is false; ResolveAddress stores it all the same.
  if (mResolved.empty() || mResolved[0] == mText) return false;
  mText = mResolved[0];
  return true;
}

bool RCNetAddress::ResolveAddress() {
  if (IsLoopbackAddress() || IsDontCareAddress() || CloudFactory::IsCloud2HostName(mText)) return false;
  bool isChanged = false;
  bool const isBracketed = mText.starts_with(u'[') && mText.ends_with(u']');
  // Only a text with something besides digits, colons and dots, and no brackets around it, may
  // need a lookup.
  if (std::size_t const end = mText.find_first_not_of(u"0123456789:."); !isBracketed && end != mText.npos) {
    if (mText[end] == u'\r') {  // a list of addresses: the first one counts
      mText.resize(end);
      isChanged = true;
    } else if (unistring const name = mText; !FindResolvedIP(isChanged)) {
      isChanged = PlatformResolveAddress();
      // The name was copied before the lookup, which overwrites mText.
      if (!mResolved.empty()) StoreResolvedIP(name, isChanged);  // else its server may be back in a moment
    }
  }
  // This machine is reached without its network.
  auto const replaceOwn = [&](std::vector<unistring> const& own, bool brackets, unistring const& loopback) {
    // The IPv6 addresses of this machine come bare, while those kept here have brackets, so they
    // get them for the comparison.
    if (std::none_of(own.begin(), own.end(), [&](unistring const& one) {
          return EqualAnyResolved(brackets ? unistring(u"[" + one + u"]") : one);
        }))
      return;
    // Neither loopback text has a port, so SetAddress leaves mPort as it was.
    SetAddress(loopback);
    mResolved.insert(mResolved.begin(), loopback);
    isChanged = true;
  };
  replaceOwn(GetLocalAddressList(IPAddress::kFamilyIPv6), true, u"[::1]");
  replaceOwn(GetLocalAddressList(IPAddress::kFamilyIPv4), false, u"127.0.0.1");
  return isChanged;
}

// --- Hosted paths --------------------------------------------------------------------------------------------------------

void MakePathFromNetAddress(UniversalPath& path, RCNetAddress const& address, unistring const& name) {
  // The port is written only when it differs from the one that a new RCNetAddress begins with, so
  // MakeNetAddressFromPath gets it back either way. The true below matters, as
  // GetAddressPortString would otherwise leave out 5003.
  bool const hasPort = address.GetPort() != RCNetworkStack::GetRemoteServerPort();
  unistring const separator(1, kCharPathSeparator);
  path.SetType(kType_QNNet);
  path.SetPath(separator + (hasPort ? address.GetAddressPortString(true) : address.GetAddressString()) +
               separator);
  path.SetName(name);
}

RCNetAddress MakeNetAddressFromPath(UniversalPath const& path) {
  RCNetAddress address;
  if (!path.IsHosted()) {
    address.SetAddress(unistring());
    return address;
  }
  unistring const host = path.GetPathElement(1);
  IPAddress const parsed = IPAddress::ParseAddress(host);
  // A text in which ParseAddress finds no address goes to SetAddress whole, which can take a port
  // from it too: "mill:5010" then gives port 5010.
  bool const isWhole = parsed.GetAddressType() == IPAddress::kInvalid || host.find(u'%') != host.npos;
  address.SetAddress(isWhole ? host
                             : parsed.GetAddress());  // the cable that an address names is part of the way
  return address;
}

}  // namespace Velmar
