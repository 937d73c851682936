#include <dlfcn.h>
#include <ifaddrs.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <net/if.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstddef>
#include <functional>
#include <latch>
#include <list>
#include <string>

#include "../peers/BadNetwork.h"
#include "../support/NoMemory.h"
#include "../support/Sanitized.h"
#include "HostInfo.h"
#include "IPAddress.h"
#include "OpenSSL.h"
#include "TestPeers.h"
#include "network/orb/ORBExceptions.h"
#include "network/orb/RCSenders.h"
#include "orb/RCJKD12.hh"
#include "support/MemoryReserve.h"

// A signal that comes while somebody waits for a connection, as those of an application's interval timer do.
static std::atomic<bool> gSignalComes{false};
extern "C" int poll(pollfd* lines, nfds_t count, int milliseconds) {
  if (count == 1 && lines->events == POLLOUT && gSignalComes.exchange(false)) {
    errno = EINTR;
    return -1;
  }
  timespec const time{milliseconds / 1000, milliseconds % 1000 * 1'000'000};
  return ::ppoll(lines, count, milliseconds < 0 ? nullptr : &time, nullptr);
}

// A machine where IPv6 is switched off has no addresses of that kind.
static std::atomic<bool> gHasNoIPv6Addresses{false};
// What comes from its address in a network comes from another machine then.
static std::atomic<bool> gIsInNoNetwork{false};
extern "C" [[gnu::visibility("default")]] int getifaddrs(ifaddrs** list) noexcept {
  static auto const real = reinterpret_cast<decltype(&getifaddrs)>(::dlsym(RTLD_NEXT, "getifaddrs"));
  int const result = real(list);
  if ((!gHasNoIPv6Addresses && !gIsInNoNetwork) || result != 0) return result;
  for (ifaddrs* entry = *list; entry; entry = entry->ifa_next) {
    bool const isHidden =
        (gHasNoIPv6Addresses && entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET6) ||
        (gIsInNoNetwork && (entry->ifa_flags & IFF_LOOPBACK) == 0);
    if (isHidden) entry->ifa_addr = nullptr;
  }
  return result;
}

namespace Velmar {

namespace {

// From now on this process is on a machine whose system doesn't know IPv6.
void ForgetIPv6() {
  sock_filter program[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 3),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_INET6, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EAFNOSUPPORT),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  sock_fprog const filter{std::size(program), program};
  ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
  ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
}

// As "[fe80::1%eth0]"; empty where this machine has none.
std::string GetLinkLocalAddress() {
  std::ifstream all("/proc/net/if_inet6");  // "fe80...01 04 40 20 80 eth0"
  for (std::string digits, skipped, interface;
       all >> digits >> skipped >> skipped >> skipped >> skipped >> interface;) {
    if (!digits.starts_with("fe80")) continue;
    for (std::size_t i = 28; i > 0; i -= 4) digits.insert(i, ":");
    return "[" + digits + "%" + interface + "]";
  }
  return {};
}

TEST(RCBindingThreadsTest, ReachesHostsAcrossTheirOwnCable) {
  std::string const address = GetLinkLocalAddress();
  if (address.empty()) GTEST_SKIP() << "this machine has no such address";
  TestHost const host;
  TestNetwork network(true);
  EXPECT_EQ(Ping(network.Bind(host.port, address)), 0) << address;
}

TEST(RCBindingThreadsTest, ReachesHostsAmidSignals) {
  TestHost const host;
  TestNetwork network(true);
  gSignalComes = true;
  EXPECT_EQ(Ping(network.Bind(host.port)), 0);
  EXPECT_FALSE(gSignalComes);
}

// It hears of its own pipes alone.
TEST(RCBindingThreadsTest, LeavesBrokenPipesToTheApplicationsHandler) {
  static std::atomic<int> sBroken{0};
  auto* const former = std::signal(SIGPIPE, [](int) { ++sBroken; });
  TestHost const host;
  TestNetwork network(true);
  EXPECT_EQ(Ping(network.Bind(host.port)), 0);
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  ::close(ends[0]);
  auto const write = [&] { EXPECT_EQ(::write(ends[1], "x", 1), -1); };
  EXPECT_EQ(CallORB("a test", "write", write), ORBFailure::kNone);
  EXPECT_EQ(sBroken, 0);
  write();
  EXPECT_EQ(sBroken, 1);
  ::close(ends[1]);
  std::signal(SIGPIPE, former);
}

#ifndef VELMAR_SANITIZED
// The threads that do so have nobody to tell, and would end the program.
TEST(RCBindingThreadsTest, LooksAfterItsPeersWithoutMemory) {
  TestHost const host;
  TestNetwork network(true);
  RCConnectionPtr const connection = network.Bind(host.port);
  RCConnectionList& connections = network.stack.GetConnectionList();
  std::function<void()> const acts[] = {[&] { connections.CheckGuests(); }, [&] { connections.PushNews(); }};
  MemoryReserve::Install();
  for (std::function<void()> const& act : acts) {
    NoMemoryBeyondReserve const none;
    EXPECT_NO_THROW(act());
    EXPECT_TRUE(none.WasAsked());
  }
  Semaphore hasSent;
  RCSenders::Get().Run([&] {
    {
      NoMemoryBeyondReserve const none;
      EXPECT_NO_THROW(std::string(1000, 'x'));
    }
    hasSent.V();
  });
  hasSent.P();
  MemoryReserve::Remove();
}
#endif

TEST(RCBindingThreadsTest, MachinesWithoutIPv6CanBeHosts) {
  std::list<TestProcess> hosts;  // forked before there are threads here
  for (RCNetworkStack::Listening const listening :
       {RCNetworkStack::kListensPlainly, RCNetworkStack::kListensEncrypted}) {
    for (bool const isSwitchedOff : {true, false}) {  // the ORB keeps the addresses that it has once found
      hosts.emplace_back([=](TestProcess::Numbers const& test) {
        if (isSwitchedOff) {
          gHasNoIPv6Addresses = true;
        } else {
          ForgetIPv6();
        }
        TestNetwork network(false, listening);
        test.Tell(RCNetworkStack::GetListeningPort());
        test.Read();
      });
    }
  }
  TestNetwork network(true);
  for (TestProcess const& host : hosts) EXPECT_EQ(Ping(network.Bind(host.Read())), 0);
}

TEST(RCBindingThreadsTest, GivesTheConnectionThatThereIs) {
  TestHost const host, other;
  TestNetwork network(true);
  RCConnectionPtr const first = network.Bind(host.port);
  ASSERT_TRUE(first);
  EXPECT_TRUE(first->GotFromBindCall());
  EXPECT_EQ(first->GetConnectionType(), RCConnection::kPlain);
  EXPECT_EQ(network.Bind(host.port), first);
  EXPECT_EQ(network.Bind(host.port, "localhost"), first);  // by what the host says of itself
  EXPECT_EQ(network.Bind(host.port, "127.0.0.3"), first);
  RCConnectionPtr const second = network.Bind(other.port);
  EXPECT_NE(second, first);
  EXPECT_EQ(Ping(second), 0);
  network.stack.SetNewConnectionPerBind(true);
  RCConnectionPtr const third = network.Bind(host.port);
  EXPECT_NE(third, first);
  EXPECT_EQ(Ping(third), 0);
  EXPECT_EQ(Ping(first), 0);
  network.stack.SetNewConnectionPerBind(false);
  first->Disconnect();
  third->Disconnect();
  RCConnectionPtr const anew = network.Bind(host.port);
  EXPECT_NE(anew, first);
  EXPECT_EQ(Ping(anew), 0);
}

// As when their host is back, and each has another of his files. What is committed to several is one step by one connection alone.
TEST(RCBindingThreadsTest, GivesOneConnectionToAllWhoComeAtOnce) {
  TestHost const host, other;
  TestNetwork network(true);
  RCConnectionPtr const another = network.Bind(other.port);  // each asks first whether that is the same one
  for (int round = 0; round < 20; ++round) {
    std::array<RCConnectionPtr, 8> connections;
    {
      std::latch together(connections.size());
      std::vector<std::jthread> guests;
      for (RCConnectionPtr& connection : connections) {
        guests.emplace_back([&] {
          RCNetAddress address(&connection == &connections.front() ? u"127.0.0.3" : u"127.0.0.1");
          address.SetPort(static_cast<std::uint16_t>(host.port));
          Task task(3, Task::kCancellable, 0, 0);
          together.arrive_and_wait();
          EXPECT_EQ(network.stack.BindRemoteConnection(address, connection, task, nullptr, true), 0);
        });
      }
    }
    ASSERT_TRUE(connections.front());
    for (RCConnectionPtr const& connection : connections) ASSERT_EQ(connection, connections.front());
    EXPECT_EQ(Ping(connections.front()), 0);
    connections.front()->Disconnect();
  }
}

// Both say that they run on this machine, at this port.
TEST(RCBindingThreadsTest, DoesNotTakeOneHostForAnother) {
  TestHost const host, other;
  BadNetwork const first(host.port);
  BadNetwork second(other.port, "127.0.0.2", first.GetPort());
  second.listens = true;
  TestNetwork network(true);
  RCConnectionPtr const toHost = network.Bind(first.GetPort(), "127.0.0.1");
  RCConnectionPtr const toOther = network.Bind(first.GetPort(), "127.0.0.2");
  ASSERT_TRUE(toHost && toOther);
  EXPECT_NE(toHost, toOther);
  EXPECT_GT(second.connections, 0);
  // Nor could the other one make the guest's calls there.
  auto const hears = [&](RCConnectionPtr const& connection) {
    CRCContext mark;
    mark.Update(connection->GetConnectionKey().GetBytes(), CRC::kSize);
    return second.GetHeard().find(mark.Get().ConvertToBase16String().ToUTF8()) != std::string::npos;
  };
  EXPECT_FALSE(hears(toHost));
  EXPECT_EQ(Ping(toOther), 0);
  EXPECT_TRUE(hears(toOther));
}

// Says that it is the other host, and knows whatever that one knows.
class Impostor final : public POA_RCJKD12 {
public:
  explicit Impostor(RCJKD12_ptr other) : mOther(other) {}
  CORBA::ULong Connect(RCJKD12_ptr caller, char const* marks, char const* text, OctetSeq& information,
                       CORBA::String_out reserved) override {
    return mOther->Connect(caller, marks, text, information, reserved);
  }
  void Tickle(CORBA::ULong, char const*, OctetSeq&) override {}
  void Disconnect(CORBA::ULong, char const*) override {}
  void Perform(CORBA::ULong id, char const* mark, CORBA::ULong capacity, OctetSeq& call,
               OctetSeq_out news) override {
    mOther->Perform(id, mark, capacity, call, news);
  }
  void Notify(CORBA::ULong id, char const* mark, OctetSeq const& data, OctetSeq_out news) override {
    mOther->Notify(id, mark, data, news);
  }
  CORBA::Boolean Reconnect(CORBA::ULong, RCJKD12_ptr, char const*) override { return false; }

private:
  RCJKD12_var const mOther;
};

// As "192.0.2.1"; empty where this machine has none.
std::string GetNetworkAddress() {
  for (unistring const& address : IPAddress::GetAddressList(IPAddress::kFamilyIPv4, false, false)) {
    if (!address.starts_with(u"127.")) return address.ToUTF8();
  }
  return {};
}

// Until the end of it.
class OutsideOfNetwork {
public:
  OutsideOfNetwork() {
    gIsInNoNetwork = true;
    EXPECT_TRUE(WaitFor([] { return RCNetAddress::GetLocalAddressList(IPAddress::kFamilyIPv4).empty(); }));
  }
  ~OutsideOfNetwork() { gIsInNoNetwork = false; }
};

// By way of a network that gives the guest another address. A second connection would put its first logins out.
TEST(RCBindingThreadsTest, KnowsAHostByItsCertificateWhereverItComesFrom) {
  static std::string const address = GetNetworkAddress();
  if (address.empty()) GTEST_SKIP() << "this machine is in no network";
  TestCertificates const& certificates = TestCertificates::Get();
  static std::string const shown = [&] {
    TestCertificate const own({.name = "127.0.0.1 " + address, .issuer = &certificates.authority});
    return certificates.Write("network", own.certificate + own.key);
  }();
  TestProcess const host([](TestProcess::Numbers const& test) {
    OutsideOfNetwork const outside;
    TestNetwork network(false, RCNetworkStack::kListensEncrypted, [](RCNetworkStack&) {
      QNSSLContext::SetKeyFile(shown.c_str());
      QNSSLContext::GetInstance(true);
    });
    test.Tell(RCNetworkStack::GetListeningPort());
    test.Read();
  });
  int const port = host.Read();
  OutsideOfNetwork const outside;
  for (bool const isFirst : {false, true}) {
    TestNetwork network(true);
    RCConnectionPtr const first = network.Bind(port, isFirst ? address : "127.0.0.1");
    RCConnectionPtr const second = network.Bind(port, isFirst ? "127.0.0.1" : address);
    ASSERT_TRUE(first && first->IsEncrypted()) << network.error.GetCode();
    EXPECT_EQ(first, second) << isFirst;
    EXPECT_EQ(Ping(second), 0);
  }
}

// It would get the logins that are meant for the other one, or that one the work that is meant for it.
TEST(RCBindingThreadsTest, DoesNotTakeAnImpostorForAHost) {
  std::string const address = GetNetworkAddress();
  if (address.empty()) GTEST_SKIP() << "this machine is in no network";
  TestProcess const host([](TestProcess::Numbers const& test) {
    OutsideOfNetwork const outside;
    TestNetwork network(false);
    test.Tell(RCNetworkStack::GetListeningPort());
    test.Read();
  });
  int const port = host.Read();
  TestProcess const impostor([=](TestProcess::Numbers const& test) {
    TestNetwork network(false);
    CORBA::ORB_ptr const orb = network.stack.GetORB();
    CORBA::Object_var object = orb->string_to_object(
        ("corbaloc::" + address + ":" + std::to_string(port) + "/%ffomniINSPOA%ffQNPOA%00QNRPO").c_str());
    auto* const servant = new Impostor(RCJKD12::_narrow(object));
    object = orb->resolve_initial_references("omniINSPOA");
    PortableServer::POA_var const root = PortableServer::POA::_narrow(object);
    PortableServer::POA_var const adapter = root->find_POA("QNPOA", false);
    PortableServer::ObjectId_var const id = PortableServer::string_to_ObjectId("QNRPO");
    adapter->deactivate_object(id);
    adapter->activate_object_with_id(id, servant);
    test.Tell(RCNetworkStack::GetListeningPort());
    test.Read();
  });
  BadNetwork const toHost(port);
  BadNetwork const toImpostor(impostor.Read(), "127.0.0.2", toHost.GetPort());
  OutsideOfNetwork const outside;
  for (bool const isFirst : {false, true}) {
    SCOPED_TRACE(isFirst);
    TestNetwork network(true);
    RCConnectionPtr const first = network.Bind(toHost.GetPort(), isFirst ? "127.0.0.2" : "127.0.0.1");
    RCConnectionPtr const second = network.Bind(toHost.GetPort(), isFirst ? "127.0.0.1" : "127.0.0.2");
    ASSERT_TRUE(first && second);
    EXPECT_NE(first, second);
    EXPECT_NE(first->GetHostNumber(), second->GetHostNumber());
    EXPECT_EQ(Ping(isFirst ? second : first), 0);
  }
}

TEST(RCBindingThreadsTest, TriesAgainWhereOldLinesHaveEnded) {
  TestHost const host;
  BadNetwork between(host.port);
  TestNetwork network(true);
  RCConnectionPtr const connection = network.Bind(between.GetPort());
  ASSERT_TRUE(connection);
  between.delay = 20;
  int const before = between.connections;
  EXPECT_TRUE(WaitFor([&] {
    std::vector<std::jthread> callers;
    for (int i = 0; i < 3; ++i) callers.emplace_back([&] { EXPECT_EQ(Ping(connection), 0); });
    callers.clear();
    return between.connections >= before + 2;
  }));
  between.delay = 0;
  connection->GiveUp();
  between.Cut();
  EXPECT_EQ(Ping(network.Bind(between.GetPort())), 0);
}

TEST(RCBindingThreadsTest, EndsWhenNobodyAnswersOrWhenItsUserIsTired) {
  TestHost const host;
  BadNetwork between(host.port);
  TestNetwork network(true);
  int const nobody = [] { return BadNetwork(1).GetPort(); }();  // closed again
  EXPECT_FALSE(network.Bind(nobody));
  EXPECT_EQ(network.error, kErrorNoHost);
  EXPECT_FALSE(network.Bind(host.port, "no.such.name.invalid"));
  EXPECT_EQ(network.error, kErrorNoHost);
  between.standsStill = true;
  struct Tired final : TaskHandler {
    bool Continue(Task&) override { return ++asked < 3; }
    int asked = 0;
  } tired;
  Task task(3, Task::kCancellable, 0, 0, &tired);
  RCNetAddress address(u"127.0.0.1");
  address.SetPort(static_cast<std::uint16_t>(between.GetPort()));
  RCConnectionPtr connection;
  EXPECT_EQ(network.stack.BindRemoteConnection(address, connection, task, nullptr, true), kErrorCancelled);
  EXPECT_FALSE(connection);
  between.standsStill = false;
  EXPECT_EQ(Ping(network.Bind(between.GetPort())), 0);
}

TEST(RCBindingThreadsTest, TakesTheFirstHostThatAnswers) {
  TestHost const host;
  BadNetwork silent(host.port);
  silent.standsStill = true;
  TestNetwork network(true);
  omniORB::setClientConnectTimeout(300);  // the end of the network waits for those who still try
  std::vector<HostInfo> hosts;
  RCConnectionPtr connection;
  EXPECT_EQ(network.stack.BindAnyRemoteConnection(hosts, connection, 60), kErrorNoHost);
  for (int const port : {1, silent.GetPort(), host.port})
    hosts.emplace_back(unistring::FromASCII("127.0.0.1:" + std::to_string(port)));
  EXPECT_EQ(network.stack.BindAnyRemoteConnection(hosts, connection, 60), 0);
  ASSERT_TRUE(connection);
  EXPECT_EQ(connection->GetResolvedAddress().GetPort(), host.port);
  hosts.pop_back();
  EXPECT_EQ(network.stack.BindAnyRemoteConnection(hosts, connection, 1), kErrorNoHost);
  EXPECT_FALSE(connection);
  silent.Cut();
}

TEST(RCBindingThreadsTest, ChecksWhoTheHostIs) {
  TestHost const encrypted(RCNetworkStack::kListensEncrypted), plain;
  TestNetwork network(true);
  for (bool const plainAllowed : {false, true}) {
    RCConnectionPtr const connection = network.Bind(encrypted.port, "127.0.0.1", plainAllowed);
    ASSERT_TRUE(connection) << network.error.GetCode();
    EXPECT_TRUE(connection->IsEncrypted());
    EXPECT_EQ(connection->GetConnectionType(), RCConnection::kVerified);
    EXPECT_EQ(connection->GetConnectionAttributes().ToUTF8(),
              "[ Peer Certificate ]\rCommon Name: localhost 127.0.0.1 127.0.0.2 *.cloud.test\rIssuer Common "
              "Name: authority");
    std::string bytes(300000, 'x');
    EXPECT_EQ(Echo(connection, bytes), 0);
    EXPECT_EQ(bytes, std::string(300000, 'x'));
    std::vector<std::jthread> callers;  // each on a line of its own
    for (int i = 0; i < 5; ++i) {
      callers.emplace_back([&] {
        for (int j = 0; j < 20; ++j) EXPECT_EQ(Ping(connection), 0);
      });
    }
    callers.clear();
    connection->Disconnect();
  }
  EXPECT_FALSE(network.Bind(encrypted.port, "127.0.0.3"));  // not among the certificate's names
  EXPECT_NE(network.error, 0);
  auto const* const detail = dynamic_cast<ErrorCertificate*>(ExtendedError::GetPtr(network.error));
  ASSERT_TRUE(detail) << network.error.GetCode();
  EXPECT_TRUE(detail->GetCertificate().IsValid());

  EXPECT_FALSE(network.Bind(plain.port, "127.0.0.1", false));
  EXPECT_EQ(network.error, kErrorNotEncrypted);
  RCConnectionPtr const connection = network.Bind(plain.port);
  ASSERT_TRUE(connection);
  EXPECT_EQ(connection->GetConnectionType(), RCConnection::kPlain);
  EXPECT_FALSE(network.Bind(plain.port, "127.0.0.1", false));  // nor is that one given out
}

// The ORB has its line left, and uses it again. With the next one, behind a moment without a network, the host would be lost.
TEST(RCBindingThreadsTest, AsksAnewAboutACertificateThatWasAcceptedForAFormerConnection) {
  TestHost const host(RCNetworkStack::kListensEncrypted);
  TestNetwork network(true);
  std::atomic<bool> accepts;
  OpenSSL::RegCertVerificationCallback(
      [&](Certificate const&, int error, QNCertVerifyCallBackInfo*) { return error == 0 || accepts; });
  for (bool const isAccepted : {true, false, true}) {
    accepts = isAccepted;
    RCConnectionPtr const connection = network.Bind(host.port, "127.0.0.3");  // not among its names
    EXPECT_EQ(static_cast<bool>(connection), isAccepted);
    EXPECT_EQ(network.error, isAccepted ? 0 : int{kErrorWrongHost});
    EXPECT_EQ(dynamic_cast<ErrorCertificate*>(ExtendedError::GetPtr(network.error)) != nullptr, !isAccepted);
    if (connection) connection->Disconnect();
  }
  OpenSSL::RegCertVerificationCallback({});
}

}  // namespace

}  // namespace Velmar
