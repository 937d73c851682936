/*
 * Announces this host on the local network and finds the others there, both through the Ondrel
 * service. PlatformRegistration holds the process's one RRegistration, whose loop brings the
 * replies and which tries a numbered name after a conflict. The TXT record made here goes out with
 * the announcement, and the same format is read when a browser resolves a host. An RBrowser goes
 * from browsing to resolving and, where needed, to address queries, each begun in the callback
 * before, and posts its finds to a message queue. GetLocalHostList collects from that queue for a
 * few seconds.
 */
#include <arpa/inet.h>

#include <list>
#include <map>
#include <mutex>

#include "HostInfo.h"
#include "IPAddress.h"
#include "RCNetworkStack.h"
#include "network/orb/DebugLevels.h"
#include "network/orb/Ondrel.h"
#include "network/orb/RemoteRunLoop.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"
#include "support/Digits.h"
#include "support/Locale.h"
#include "support/MemoryReserve.h"

namespace Velmar {

namespace {

constexpr char const* kServiceType = "_jkdora-rcjkd12._tcp";
constexpr std::uint16_t kUsualPort = 5003;

// Why there is no service, or null.
char const* WhyUnusable() {
  if (Ondrel::IsUsable()) return nullptr;
  return Ondrel::GetStatus() == Ondrel::kNotRunning ? "Ondrel service is not running."
                                                    : "Ondrel service is not installed.";
}

}  // namespace

// --- This host -----------------------------------------------------------------------------------------------------------

// Announces the host while it lives, again when the service comes late or begins anew. When another one has its name, it takes another:
// "Name [2]", "Name [3]".
class RRegistration {
public:
  // Each time the loop calls this, the count starts from zero, so the plain name is tried first
  // again even if an earlier round ended at "Name [3]".
  explicit RRegistration(RCNetworkStack& stack)
      : mStack(stack), mLoop(u"OndrelRegistration", [this] {
          MemoryReserve const reserve;  // this thread has nobody to tell
          mAttempts = 0;
          Start(false);
        }) {}
  // The replies get this object as their context, so the loop has to be finished before the
  // members go.
  ~RRegistration() { mLoop.Finish(); }
  bool Start(bool rename);
  bool Follow() { return mLoop.Start(); }

private:
  static void MyHandleRegistrationReply(Ondrel::ServiceRef reference, std::uint32_t, std::int32_t error,
                                        char const*, char const*, char const*, void* context);
  std::string MakeName(bool rename);

  RCNetworkStack& mStack;
  int mAttempts = 0;
  RemoteRunLoop mLoop;
};

// Builds the name from the host name and, for a rename, the number of the attempt. Only the base
// is shortened, one unit at a time, and measured anew in UTF-8, since a character may take several
// bytes. With 70 ASCII letters and " [2]" the base shrinks to 59, which with the 4 bytes of the
// suffix makes 63.
std::string RRegistration::MakeName(bool rename) {
  constexpr std::size_t kMost = 63;  // bytes
  unistring base = mStack.GetHostName();
  unistring const suffix =
      rename ? unistring::FromASCII(" [" + std::to_string(mAttempts) + "]") : unistring();
  std::string name = unistring(base + suffix).ToUTF8();
  while (name.size() > kMost && !base.empty()) {
    base.TruncateTo(base.size() - 1);
    name = unistring(base + suffix).ToUTF8();
  }
  return name;
}

// True means only that the service took the request; whether the name is free comes later, in
// MyHandleRegistrationReply.
bool RRegistration::Start(bool rename) {
  if (char const* const reason = WhyUnusable()) {
    DebugPrint(kShowsDiscovery) << "RRegistration::PrivateStart() " << reason;
    return false;
  }
  // Counted before the name is made: the first try is 1 and shows no number, the first conflict
  // makes it 2, hence "Name [2]".
  ++mAttempts;
  std::string const name = MakeName(rename);
  std::string const text = HostInfo::CreateTXTRecord();
  Ondrel::ServiceRef reference = nullptr;
  auto const announce = [&](std::uint32_t flags) {
    return Ondrel::DNSServiceRegister(&reference, flags, 0, name.c_str(), kServiceType, nullptr, nullptr,
                                      htons(RCNetworkStack::GetListeningPort()),
                                      static_cast<std::uint16_t>(text.size()), text.data(),
                                      &MyHandleRegistrationReply, this);
  };
  // Without automatic renaming a taken name comes back as kNameConflict, and the number is chosen
  // here.
  std::int32_t error = announce(Ondrel::kNoAutoRename);
  if (error == Ondrel::kUnsupported) error = announce(0);  // then the service finds another name by itself
  if (error != Ondrel::kNoError) {
    DebugPrint(2) << "RRegistration::PrivateStart() service registration for '" << name
                  << "' failed, error = " << error;
    return false;
  }
  mStack.SetRegisteredHostName(unistring::FromUTF8(name));
  mLoop.Add(reference);
  return true;
}

void RRegistration::MyHandleRegistrationReply(Ondrel::ServiceRef reference, std::uint32_t, std::int32_t error,
                                              char const* name, char const*, char const*, void* context) {
  auto* const self = static_cast<RRegistration*>(context);
  if (error == Ondrel::kNameConflict) {
    DebugPrint(kShowsDiscovery) << "MyHandleRegistrationReply() name conflict, re-do service registration.";
    self->mLoop.Remove(reference);
    self->Start(true);
  } else if (error != Ondrel::kNoError) {
    DebugPrint(kShowsDiscovery) << "Ondrel service registration failed, error code = " << error;
    self->mLoop.Remove(reference);
  } else if (name) {
    self->mStack.SetRegisteredHostName(unistring::FromUTF8(name));
  }
}

// Announces or withdraws this host, one call at a time. Off tells whether there was anything to
// withdraw. On does nothing while a registration exists, so a changed name takes effect only after
// off and on.
bool RCNetworkStack::PlatformRegistration(bool on) {
  static std::mutex mutex;
  static std::unique_ptr<RRegistration> registration;
  std::lock_guard const lock(mutex);
  if (!on) {
    bool const wasOn = registration != nullptr;
    registration.reset();
    return wasOn;
  }
  if (registration) return true;
  registration = std::make_unique<RRegistration>(*this);
  bool const isAnnounced = registration->Start(false);
  // A service that is installed but not running makes Start fail, yet the registration is kept and
  // its loop started, so that it can announce later. In that case the result is still false.
  if (Ondrel::GetStatus() == Ondrel::kNotInstalled || !registration->Follow()) registration.reset();
  return isAnnounced && registration;
}

// --- What a host says of itself --------------------------------------------------------------------------------------------
//
// Texts as key=value, each with its length in front.

std::string HostInfo::CreateTXTRecord() {
  constexpr std::size_t kMost = 255;
  std::string record;
  auto const add = [&](std::string entry) {
    if (entry.size() > kMost) entry.resize(kMost);
    record += static_cast<char>(entry.size());
    record += entry;
  };
  add("ver=" + ApplicationInfo::GetVersionString().ToUTF8());
  bool const hasIPv4 = IPAddress::IsIPv4Available();
  bool const hasIPv6 = IPAddress::IsIPv6Available();
  // A machine that has just begun may get its addresses later.
  if (!hasIPv4 && hasIPv6) add("noIPv4");
  if (!hasIPv6 && hasIPv4) add("noIPv6");
  add("app=" + std::to_string(ApplicationInfo::GetApplicationType()));
  add("exe=" + std::to_string(ApplicationInfo::GetExecutableType()));
  unistring const address = RCNetworkStack::GetHostCustomAddress();
  if (!address.empty() && address.find(u'*') == address.npos) add("n=" + address.ToUTF8());
  return record;
}

void HostInfo::DecodeTXTRecord(unsigned char const* data, unsigned int length) {
  std::map<std::string, unistring> entries;  // the first of equal keys counts
  // Goes from length byte to length byte and stops at an entry that reaches beyond the end,
  // keeping those before it. With the four bytes 3, 'a', '=', '1' the entry fits, as 0 + 3 < 4,
  // and the next position 4 ends the loop.
  for (unsigned int at = 0; at < length && at + data[at] < length; at += 1 + data[at]) {
    std::string const entry(reinterpret_cast<char const*>(data) + at + 1, data[at]);
    // Without '=' find gives npos and the whole entry is the key, as for "noIPv4".
    std::string key = entry.substr(0, entry.find('='));
    if (key.empty()) continue;
    for (char& c : key) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
    // An entry that is only a key has nothing after it; min keeps substr from starting beyond the
    // end, which would throw, and the value is empty.
    entries.emplace(key, unistring::FromUTF8(entry.substr(std::min(entry.size(), key.size() + 1))));
  }
  auto const number = [&](char const* key, std::uint32_t otherwise) {
    auto const found = entries.find(key);
    return found != entries.end() ? static_cast<std::uint32_t>(found->second.StringToNum()) : otherwise;
  };
  version = entries["ver"];
  customName = entries["n"];
  hasIPv4 = !entries.contains("noipv4");
  hasIPv6 = !entries.contains("noipv6");
  applicationType = number("app", 100);
  executableType = number("exe", 15);
}

// --- Other hosts -----------------------------------------------------------------------------------------------------------

// All its callbacks run on the thread of its loop, one after the other.
class RBrowser final : public OndrelBrowser {
public:
  ~RBrowser() override { StopBrowser(); }
  bool StartBrowser(std::weak_ptr<OndrelBrowser> self) override;
  void StopBrowser() override {
    if (mLoop) mLoop->Finish();  // its callbacks ask for it until then
    mLoop.reset();
  }

private:
  // One host that is being asked for its address.
  struct Resolved {
    RBrowser& browser;
    std::string name;
    HostInfo info{HostInfo::kFound};
    Ondrel::ServiceRef resolving = nullptr;
    std::uint16_t port = kUsualPort;
    bool wantsIPv4 = false;
    bool wantsIPv6 = false;
  };
  static void Browsed(Ondrel::ServiceRef, std::uint32_t flags, std::uint32_t interface, std::int32_t error,
                      char const* name, char const* type, char const* domain, void* context);
  static void HasResolved(Ondrel::ServiceRef reference, std::uint32_t, std::uint32_t interface,
                          std::int32_t error, char const* fullName, char const* host, std::uint16_t port,
                          std::uint16_t textLength, unsigned char const* text, void* context);
  static void HasRecord(Ondrel::ServiceRef reference, std::uint32_t flags, std::uint32_t, std::int32_t error,
                        char const*, std::uint16_t type, std::uint16_t, std::uint16_t length,
                        void const* data, std::uint32_t, void* context);
  void Post(Resolved const& host, unistring const& address, std::uint32_t family);

  // Growing a list leaves its elements where they are, and none is taken out while the browser
  // lives, so the pointers given to the service stay valid.
  std::list<Resolved> mHosts;  // their callbacks have their places
  std::unique_ptr<RemoteRunLoop> mLoop;
};

bool RBrowser::StartBrowser(std::weak_ptr<OndrelBrowser>) {
  if (char const* const reason = WhyUnusable()) {
    DebugPrint(kShowsDiscovery) << "RBrowser::StartBrowser() " << reason;
    return false;
  }
  Ondrel::ServiceRef reference = nullptr;
  if (Ondrel::DNSServiceBrowse(&reference, 0, 0, kServiceType, nullptr, &Browsed, this) != Ondrel::kNoError)
    return false;
  // The loop has to exist before the first reply is delivered, as Browsed adds the resolving of
  // each host to it.
  mLoop = std::make_unique<RemoteRunLoop>(u"OndrelBrowser");
  mLoop->Add(reference);
  return mLoop->Start();
}

void RBrowser::Browsed(Ondrel::ServiceRef, std::uint32_t flags, std::uint32_t interface, std::int32_t error,
                       char const* name, char const* type, char const* domain, void* context) {
  auto& self = *static_cast<RBrowser*>(context);
  if (error != Ondrel::kNoError) return;
  if (!(flags & Ondrel::kAdd)) {
    auto* const gone = new HostInfo(HostInfo::kGone);
    gone->serviceName = unistring::FromUTF8(name);
    self.mQueue->PostMsg(gone);
    return;
  }
  Resolved& host = self.mHosts.emplace_back(Resolved{self, name});
  host.info.serviceName = unistring::FromUTF8(name);
  host.info.interface = ToDigits(interface);
  host.info.isPresent = true;
  if (Ondrel::DNSServiceResolve(&host.resolving, 0, interface, name, type, domain, &HasResolved, &host) ==
      Ondrel::kNoError)
    self.mLoop->Add(host.resolving);
}

void RBrowser::Post(Resolved const& host, unistring const& address, std::uint32_t family) {
  auto* const found = new HostInfo(host.info);
  found->customName.clear();
  found->address.SetAddress(address);
  found->address.SetPort(host.port);
  found->family = family;
  mQueue->PostMsg(found);
}

// Settles how the host is to be reached. A custom name comes first, then the target name that the
// service gives, and either makes a single message at most. Only when both are empty are address
// records asked for, and then HasRecord posts.
void RBrowser::HasResolved(Ondrel::ServiceRef reference, std::uint32_t, std::uint32_t interface,
                           std::int32_t error, char const* fullName, char const* target, std::uint16_t port,
                           std::uint16_t textLength, unsigned char const* text, void* context) {
  auto& host = *static_cast<Resolved*>(context);
  RBrowser& self = host.browser;
  if (error == Ondrel::kNoError && text) {
    host.port = ntohs(port);
    host.info.DecodeTXTRecord(text, textLength);
    host.wantsIPv4 = host.info.hasIPv4 && IPAddress::IsIPv4Available();
    host.wantsIPv6 = host.info.hasIPv6 && IPAddress::IsIPv6Available();
    // The custom name is used only when it equals the service name, case aside.
    if (!host.info.customName.CaseInsensitiveEqual(host.info.serviceName)) host.info.customName.clear();
    unistring const name =
        !host.info.customName.empty() ? host.info.customName : unistring::FromUTF8(target ? target : "");
    if (!name.empty()) {
      if (host.wantsIPv4 || host.wantsIPv6) self.Post(host, name, host.wantsIPv4 ? 4 : 6);
    } else {
      constexpr std::uint16_t kInternet = 1;
      constexpr std::uint16_t kA = 1;
      constexpr std::uint16_t kAAAA = 28;
      for (auto const& [isWanted, type] : {std::pair{host.wantsIPv6, kAAAA}, {host.wantsIPv4, kA}}) {
        Ondrel::ServiceRef query = nullptr;
        if (isWanted && Ondrel::DNSServiceQueryRecord(&query, 0, interface, fullName, type, kInternet,
                                                      &HasRecord, &host) == Ondrel::kNoError)
          self.mLoop->Add(query);
      }
    }
  }
  // One answer is enough, also when it is an error. The queries added above go on with the same
  // entry.
  self.mLoop->Remove(reference);
}

void RBrowser::HasRecord(Ondrel::ServiceRef reference, std::uint32_t flags, std::uint32_t, std::int32_t error,
                         char const*, std::uint16_t, std::uint16_t, std::uint16_t length, void const* data,
                         std::uint32_t, void* context) {
  constexpr std::uint16_t kIPv4Length = 4;
  constexpr std::uint16_t kIPv6Length = 16;
  auto& host = *static_cast<Resolved*>(context);
  auto const* const bytes = static_cast<unsigned char const*>(data);
  if (error != Ondrel::kNoError || !(flags & Ondrel::kAdd)) return;
  // Link-local IPv6 addresses have FE80 to FEBF in their first two bytes: 0x80 >> 6 and 0xBF >> 6
  // are both 2, 0xC0 >> 6 is 3. They are passed over, as such an address means nothing without its
  // interface.
  bool const isLinkLocal = length >= kIPv6Length && bytes[0] == 0xFE && bytes[1] >> 6 == 2;
  if (length >= kIPv6Length && !isLinkLocal) {
    host.browser.Post(host, IPv6Address(bytes).GetAddress(), 6);
  } else if (length >= kIPv4Length && length < kIPv6Length) {
    host.browser.Post(host, IPv4Address(bytes).GetAddress(), 4);
  }
  // The query stays while the service has more for it, then ends, so later changes of the address
  // aren't followed.
  if (!(flags & Ondrel::kMoreComing)) host.browser.mLoop->Remove(reference);
}

std::shared_ptr<OndrelBrowser> RCNetworkStack::NewLocalHostListBrowser() {
  auto browser = std::make_shared<RBrowser>();
  if (!browser->StartBrowser(browser)) return nullptr;
  return browser;
}

void RCNetworkStack::GetLocalHostList(std::vector<HostInfo>& hosts) {
  constexpr std::uint32_t kSeconds = 3;
  constexpr std::int32_t kTimeIsUp = 100;
  hosts.clear();
  std::shared_ptr<OndrelBrowser> const browser = NewLocalHostListBrowser();
  if (!browser) return;
  // The timer's message comes by the same queue as the hosts, so waiting for the next message
  // needs no time limit of its own.
  Timer const timer(kSeconds, kTimeIsUp, browser->GetMsgQ());
  bool const canReach[] = {IPAddress::IsIPv4Available(), IPAddress::IsIPv6Available()};
  // In the order of their names; the same name by IPv6 comes first.
  std::map<std::string, HostInfo> found;
  // The digit at the end keeps both families of a host apart and next to each other: "Mill+1" for
  // IPv6 sorts before "Mill+2" for IPv4. length goes in as the room in key and comes back as what
  // was used.
  auto const makeKey = [](HostInfo const& host, std::uint32_t family) {
    unsigned char key[128];
    unsigned char length = sizeof key;
    Locale(Locale::kGeneral)
        ->MakeKey(host.DisplayName() + (family == 4 ? u"+2" : u"+1"), key, length, false, 0);
    return std::string(reinterpret_cast<char*>(key), length);
  };
  bool isDone = false;
  while (!isDone || browser->GetMsgQ()->Count() > 0) {
    std::unique_ptr<Msg> const message(browser->GetMsgQ()->GetMsg());
    if (message->GetCode() == kTimeIsUp) {
      // Stopped first, so that nothing new joins the queue; what already lies there is still taken
      // before the loop ends.
      browser->StopBrowser();
      isDone = true;
      continue;
    }
    auto const& host = static_cast<HostInfo const&>(*message);
    if (message->GetCode() == HostInfo::kFound) {
      // emplace keeps the first find for a key, so a host seen twice by one family is listed once.
      if (canReach[host.family == 4 ? 0 : 1]) found.emplace(makeKey(host, host.family), host);
    } else {
      // The message of a host that has gone doesn't say by which family, so both of its keys go.
      std::size_t const erased = found.erase(makeKey(host, 4)) + found.erase(makeKey(host, 6));
      DebugPrint(kShowsDiscovery) << "GetLocalHostList nErased " << erased << " for host "
                                  << host.DisplayName();
    }
  }
  for (auto& [key, host] : found) hosts.push_back(host);
}

}  // namespace Velmar
