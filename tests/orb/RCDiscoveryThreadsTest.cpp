/*
 * Checks how a host announces himself to his neighbours and how he finds them, with FakeNetwork in
 * the place of the system's discovery service. In one direction a TestNetwork registers its name
 * and the test asks the fake whether it is there and with which text record; in the other the test
 * adds entries to the fake and reads them through a browser or the list of hosts. Library name,
 * service socket, patience and remote port are static and outlast a test, so their order and their
 * restoring matter.
 */
#include <sched.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <thread>

#include "FakeNetwork.h"
#include "HostInfo.h"
#include "IPAddress.h"
#include "TestPeers.h"
#include "network/orb/RemoteRunLoop.h"
#include "support/ApplicationInfo.h"

namespace Velmar {

namespace {

// Makes one comparable line of a host, as "By name name.local:5004 4": name, address and family. A
// port of 5003 is left out of the address.
unistring Text(HostInfo const& host) {
  return host.serviceName + u" " + host.address.GetAddressPortString(false) +
         unistring::FromASCII(" " + std::to_string(host.family));
}

TEST(RCDiscoveryThreadsTest, DoesWithoutTheService) {
  // The library's name has an effect only as long as the library hasn't been loaded into this
  // process.
  if (FakeNetwork::sWasThere) GTEST_SKIP() << "another test has loaded it";
  Ondrel::sLibraryName = "no-such-library.so";
  TestNetwork network(false);
  // Begins with an entry, so that an empty list at the end proves that it was cleared and not just
  // left alone.
  std::vector<HostInfo> hosts{HostInfo(u"forgotten")};
  EXPECT_FALSE(Ondrel::IsUsable());
  EXPECT_EQ(Ondrel::GetStatus(), Ondrel::kNotInstalled);
  EXPECT_EQ(Ondrel::DNSServiceProcessResult(nullptr), Ondrel::kServiceNotRunning);
  EXPECT_FALSE(network.stack.DoNetworkRegistration(true));
  EXPECT_FALSE(RCNetworkStack::NewLocalHostListBrowser());
  RCNetworkStack::GetLocalHostList(hosts);
  EXPECT_TRUE(hosts.empty());
  FakeNetwork const installed;
  // The earlier failure isn't kept: once the service is there, the same process can use it.
  EXPECT_TRUE(Ondrel::IsUsable());
}

TEST(RCDiscoveryThreadsTest, AnnouncesTheHostUnderANameOfItsOwn) {
  FakeNetwork const nearby;
  TestNetwork network(false);
  std::string text;
  nearby.Add("Office", "other.local.");
  EXPECT_TRUE(network.stack.SetHostName(u"Office"));
  EXPECT_TRUE(network.stack.DoNetworkRegistration(true));
  // The name is taken by the entry added above, so the host gets a number. Has also fills text
  // with the record that is decoded below.
  EXPECT_TRUE(WaitFor([&] { return nearby.Has("Office [2]", text); }));
  HostInfo told(HostInfo::kFound);
  told.DecodeTXTRecord(reinterpret_cast<unsigned char const*>(text.data()),
                       static_cast<unsigned>(text.size()));
  EXPECT_EQ(told.version, ApplicationInfo::GetVersionString());
  // Without any address both families are told, so IPv6 is missing just where there is IPv4 and no
  // IPv6.
  EXPECT_EQ(told.hasIPv6, IPAddress::IsIPv6Available() || !IPAddress::IsIPv4Available());
  EXPECT_TRUE(WaitFor([&] { return network.stack.GetRegisteredHostName() == u"Office [2]"; }));
  // The letter takes two bytes in UTF-8, and a DNS label holds 63: 31 letters make 62 bytes, and
  // one more would make 64. The cut falls between letters.
  EXPECT_TRUE(network.stack.SetHostName(unistring(80, u'\u00E4')));  // longer than names may be
  EXPECT_FALSE(nearby.Has("Office [2]", text));
  EXPECT_TRUE(nearby.Has(unistring(31, u'\u00E4').ToUTF8().c_str(), text));
  EXPECT_TRUE(network.stack.DoNetworkRegistration(false));
  EXPECT_FALSE(nearby.Has(unistring(31, u'\u00E4').ToUTF8().c_str(), text));
  nearby.Remove("Office");
}

// It may begin after the host, and is renewed at night.
TEST(RCDiscoveryThreadsTest, AnnouncesTheHostWheneverTheServiceBegins) {
  FakeNetwork const nearby;
  TestFolder const folder;
  std::string const path = folder.Get("service").StdioPath();
  // Keeps a bare pointer into path, so path has to outlive its use, and the pointer is cleared
  // before path goes.
  Ondrel::sServiceSocket = path.c_str();
  int const patience = RemoteRunLoop::sPatience.exchange(10);
  std::string text;
  {
    TestNetwork network(false);
    EXPECT_TRUE(network.stack.SetHostName(u"Office"));
    // Fails for now, as nobody listens at the socket, but the wish is kept: the name appears later
    // without a second call.
    EXPECT_FALSE(network.stack.DoNetworkRegistration(true));
    EXPECT_FALSE(nearby.Has("Office", text));
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // Leaves the last byte of the zeroed field alone, so the path stays terminated.
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    int const service = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(::bind(service, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // Nobody accepts, and nobody needs to: connecting succeeds as long as the queue has room.
    ASSERT_EQ(::listen(service, 100), 0);
    EXPECT_TRUE(WaitFor([&] { return nearby.Has("Office", text); }));
    // After a restart the host has to register again by himself, as the test asks for nothing.
    nearby.Restart();
    EXPECT_TRUE(WaitFor([&] { return nearby.Has("Office", text); }));
    EXPECT_TRUE(network.stack.DoNetworkRegistration(false));
    EXPECT_FALSE(nearby.Has("Office", text));
    ::close(service);
  }
  RemoteRunLoop::sPatience = patience;
  Ondrel::sServiceSocket = nullptr;
}

// A machine gets its addresses after it has begun.
TEST(RCDiscoveryThreadsTest, AHostWithoutAddressesMayGetThem) {
  // Asked before the change, so that an answer remembered from here would show up as wrong below.
  static_cast<void>(IPAddress::IsIPv4Available());
  // unshare moves the calling thread alone, so the empty network, whose loopback is still down,
  // ends with this thread and the other tests keep theirs.
  std::thread([] {
    if (::unshare(CLONE_NEWNET) != 0) return;  // not permitted
    EXPECT_FALSE(IPAddress::IsIPv4Available());
    HostInfo told(HostInfo::kFound);
    std::string const text = HostInfo::CreateTXTRecord();
    told.DecodeTXTRecord(reinterpret_cast<unsigned char const*>(text.data()),
                         static_cast<unsigned>(text.size()));
    EXPECT_TRUE(told.hasIPv4);
    EXPECT_TRUE(told.hasIPv6);
  }).join();
}

TEST(RCDiscoveryThreadsTest, ShowsWhoIsNearby) {
  FakeNetwork const nearby;
  bool const hasIPv4 = IPAddress::IsIPv4Available();
  bool const hasIPv6 = IPAddress::IsIPv6Available();
  nearby.Add("By name", "name.local.", 5004);
  nearby.Add("by address", "", 5003, "\6noIPv6", std::string("\300\0\2\7", 4));
  nearby.Add("Far", "", 5003, "\6noIPv4", {},
             std::string("\xFE\x80") + std::string(14, '\1'));  // only on its own wire
  nearby.Add("Gone", "gone.local.");
  std::shared_ptr<OndrelBrowser> const browser = RCNetworkStack::NewLocalHostListBrowser();
  ASSERT_TRUE(browser);
  nearby.Remove("Gone");
  std::unique_ptr<Msg> message;
  // News of the other entries may come first and is passed over; GetMsg waits until there is some.
  do {
    message.reset(browser->GetMsgQ()->GetMsg());
  } while (message->GetCode() != HostInfo::kGone);
  EXPECT_EQ(static_cast<HostInfo&>(*message).DisplayName(), u"Gone");

  std::vector<HostInfo> hosts;
  // All entries here tell their own port, so 6003 must not turn up in the result.
  RCNetworkStack::SetRemoteServerPort(6003);  // of those who don't say theirs
  RCNetworkStack::GetLocalHostList(hosts);
  RCNetworkStack::SetRemoteServerPort(5003);
  std::vector<unistring> texts;
  for (HostInfo const& host : hosts) texts.push_back(Text(host));
  // Sorted without regard to case: by bytes "By name" would come first. Where both families exist
  // IPv4 is taken, and an entry without IPv6 is left out when there is no IPv4.
  std::vector<unistring> expected;
  if (hasIPv4) expected.push_back(u"by address 192.0.2.7 4");
  if (hasIPv4 || hasIPv6)
    expected.push_back(hasIPv4 ? u"By name name.local:5004 4" : u"By name name.local:5004 6");
  EXPECT_EQ(texts, expected);
  for (char const* const name : {"By name", "by address", "Far"}) nearby.Remove(name);
}

}  // namespace

}  // namespace Velmar
