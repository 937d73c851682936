#include <fcntl.h>
#include <netinet/in.h>
#include <sys/resource.h>

#include "../peers/BadNetwork.h"
#include "../support/TestFolder.h"
#include "../support/WaitFor.h"
#include "TestPeers.h"
#include "network/orb/ORBConfig.h"
#include "network/orb/ORBInternals.h"
#include "support/Directory.h"

namespace Velmar {

namespace {

TEST(RCNetworkStackThreadsTest, IsAGuestWhereSomebodyElseListens) {
  int const other = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  socklen_t size = sizeof address;
  address.sin_family = AF_INET;
  bind(other, reinterpret_cast<sockaddr*>(&address), size);
  listen(other, 1);
  getsockname(other, reinterpret_cast<sockaddr*>(&address), &size);
  TestCertificates::Get().Use();
  RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
  RCNetworkStack::SetListeningPort(ntohs(address.sin_port));
  EXPECT_TRUE(RCNetworkStack::PlatformIsPortAlreadyInUse());
  RCNetworkStack stack{{}};
  EXPECT_EQ(stack.GetORB(), nullptr);
  EXPECT_EQ(stack.Uninitialize(), 0);
  stack.SetNetworkAvailable(false);
  EXPECT_EQ(stack.Initialize(true), kErrorNoHost);
  stack.SetNetworkAvailable(true);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(stack.Initialize(false), kErrorPortInUse);
  CORBA::ORB* const orb = stack.GetORB();
  EXPECT_NE(orb, nullptr);
  EXPECT_EQ(stack.Initialize(true), 0);
  EXPECT_EQ(stack.GetORB(), orb);
  EXPECT_EQ(stack.Uninitialize(), 0);
  close(other);
  EXPECT_EQ(stack.Initialize(false), 0);  // begins anew
  EXPECT_EQ(RCNetworkStack::GetListeningPort(), ntohs(address.sin_port));
  EXPECT_EQ(stack.Uninitialize(), 0);
  EXPECT_EQ(stack.Initialize(nullptr, true), kErrorNoORB);
  EXPECT_EQ(stack.Initialize(true), kErrorNoORB);  // for good
}

TEST(RCNetworkStackThreadsTest, TakesAnotherPortWhereAnyWillDo) {
  int former = 0;
  {
    TestNetwork const network(false);
    former = RCNetworkStack::GetListeningPort();
  }
  BadNetwork const other(1, "127.0.0.1", former);
  RCNetworkStack stack{{}};
  EXPECT_EQ(stack.Initialize(false), 0);
  EXPECT_NE(RCNetworkStack::GetListeningPort(), former);
}

// The ORB waits 5 seconds for each of its threads unless it is told to be patient.
TEST(RCNetworkStackThreadsTest, ListensAgainWhereAThreadWasSlowToEnd) {
  static std::atomic<bool> isThere{false};
  auto const beSlow = [](omni::omniInterceptors::serverAcceptConnection_T::info_T&) -> CORBA::Boolean {
    if (!isThere.exchange(true)) Thread::Sleep(6000);
    return true;
  };
  TestNetwork host(false);
  auto& greetings = omniORB::getInterceptors()->serverAcceptConnection;
  greetings.add(+beSlow);
  int const guest = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(RCNetworkStack::GetListeningPort());
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  EXPECT_EQ(connect(guest, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  EXPECT_TRUE(WaitFor([&] { return isThere.load(); }));
  EXPECT_EQ(host.stack.Uninitialize(), 0);
  EXPECT_EQ(host.stack.Initialize(false), 0);
  greetings.remove(+beSlow);
  close(guest);
}

// Both ends of the connection are here, and have one number.
TEST(RCNetworkStackThreadsTest, MayBeItsOwnGuest) {
  TestNetwork network(false);
  RCConnectionPtr const host = network.Bind(RCNetworkStack::GetListeningPort(), "127.0.0.2");
  ASSERT_TRUE(host);
  EXPECT_EQ(Ping(host), 0);
  RCConnectionPtr const guest = network.house.GetGuest();
  ASSERT_TRUE(guest);
  EXPECT_NE(guest, host);
  EXPECT_EQ(guest->GetConnectionId(), host->GetConnectionId());
  EXPECT_EQ(guest->GetConnectionKey(), host->GetConnectionKey());
  EXPECT_EQ(Ping(guest), 0);  // hosts may call, too
  host->Disconnect();
  EXPECT_TRUE(WaitFor([&] { return network.house.lostGuests == 1; }));
  EXPECT_FALSE(guest->IsConnected());
  EXPECT_EQ(network.house.lostHosts, 1);
}

// All by one line, on which the host asks them, too, whether they still have their former connections.
TEST(RCNetworkStackThreadsTest, MayConnectToItselfManyTimesAtOnce) {
  TestNetwork network(false);
  network.stack.SetNewConnectionPerBind(true);
  std::vector<std::jthread> guests;
  for (int i = 0; i < 16; ++i) {
    guests.emplace_back([&] {
      for (int j = 0; j < 5; ++j) {
        RCNetAddress address(u"127.0.0.2");
        address.SetPort(RCNetworkStack::GetListeningPort());
        RCConnectionPtr connection;
        Task task(3, Task::kCancellable, 0, 0);
        EXPECT_EQ(network.stack.BindRemoteConnection(address, connection, task, nullptr, true), 0);
        ASSERT_TRUE(connection);
        EXPECT_EQ(Ping(connection), 0);
      }
    });
  }
}

TEST(RCNetworkStackThreadsTest, LetsGoOfConnectionsThatNobodyWants) {
  TestHost const host;
  TestNetwork network(true);
  RCConnection* const first = network.Bind(host.port).get();
  ASSERT_TRUE(first);
  RCConnectionList& list = network.stack.GetConnectionList();
  EXPECT_EQ(list.GetConnectionId(first), first->GetConnectionId());
  EXPECT_EQ(list.GetAndIncrementIfConnected(first->GetConnectionId(), RCConnectionList::kHosts).get(), first);
  EXPECT_FALSE(list.GetAndIncrementIfConnected(first->GetConnectionId(), RCConnectionList::kGuests));
  EXPECT_EQ(list.GrabAndHold(first->GetConnectionId(), RCConnectionList::kHosts), first);
  list.ReleaseHold();
  RCConnectionPtr const kept = network.Bind(host.port);
  EXPECT_EQ(kept.get(), first);
  EXPECT_EQ(kept->GetReferenceCount(), 1);
  network.stack.DisconnectAllConnections();
  EXPECT_FALSE(kept->IsConnected());
  EXPECT_EQ(list.GetConnectionId(first), 0u);
  list.RemoveAll();
  EXPECT_EQ(kept->GetRemoteAddress().GetPort(), host.port);  // it goes with the last who counts on it
}

// An application may start the engine again.
TEST(RCNetworkStackThreadsTest, LeavesTheNextOneAllTime) {
  TestProcess const host([](TestProcess::Numbers const& test) {
    TestNetwork network(false);
    test.Tell(RCNetworkStack::GetListeningPort());
    test.Read();
    TestCalls::Waits::go = true;
    test.Read();
  });
  RCNetworkStack::Patience& patience = RCNetworkStack::GetPatience();
  patience.answer = 200;
  { TestNetwork const former(true); }
  patience.answer = 30000;
  TestNetwork network(true);
  RCConnectionPtr const connection = network.Bind(host.Read());
  ASSERT_TRUE(connection);
  std::thread caller([&] { EXPECT_EQ(RCTransaction(connection, TestCalls::kWaits, 100, 0, 0).Send(), 0); });
  std::this_thread::sleep_for(std::chrono::milliseconds(600));
  host.Tell(0);
  caller.join();
}

TEST(ORBConfigTest, HasOptionsOverWhichAFileGoes) {
  TestFolder const folder;
  Directory const former = Directory::GetDirectory(1);
  Directory::SetDirectory(1, Directory(UniversalPath(unistring::FromUTF8(folder.GetPath() + "/"))));
  auto const show = [](ORBConfig& config) {
    std::vector<std::string> arguments;
    config.MergeORBConfig(arguments);
    std::string text;
    for (std::string const& argument : arguments) text += argument + "|";
    return text;
  };
  ORBConfig plain;
  plain.SetDefaultConfig();
  plain.InsertKeyValuePair("maxServerThreadPoolSize", 10);
  EXPECT_EQ(show(plain),
            "-ORBacceptBiDirectionalGIOP|1|-ORBclientTransportRule|* ssl,tcp,bidir|-ORBendPointPublish|"
            "all(ipv4),all(ipv6)|-ORBmaxGIOPConnectionPerServer|10|-ORBmaxServerThreadPoolSize|10|"
            "-ORBofferBiDirectionalGIOP|1|-ORBoneCallPerConnection|0|");
  std::ofstream(folder.GetPath() + "/options.txt")
      << "# a comment\n maxServerThreadPoolSize = 20 # another\ntraceFile=\"/tmp/a # b\"\nnonsense\n=1\n";
  ORBConfig read(u"options.txt");
  read.InsertKeyValuePair("maxServerThreadPoolSize", 10);
  EXPECT_EQ(show(read), "-ORBmaxServerThreadPoolSize|20|-ORBtraceFile|/tmp/a # b|");
  read.ClearORBConfig();
  ORBConfig missing(u"no-such-file.txt");
  EXPECT_EQ(show(missing), "");
  Directory::SetDirectory(1, former);
}

// Lines that nobody says anything on cost a stranger nothing.
TEST(RCNetworkStackThreadsTest, StrangersLeaveRoomForFilesAndOthers) {
  TestProcess const host([](TestProcess::Numbers const& test) {
    rlimit const few{100, 100};
    setrlimit(RLIMIT_NOFILE, &few);
    TestNetwork network(false);
    test.Tell(RCNetworkStack::GetListeningPort());
    test.Read();
    int files = 0;
    // Lines that were refused are closed a moment later.
    static_cast<void>(WaitFor([&] {
      while (open("/dev/null", O_RDONLY) >= 0) ++files;
      return files > 10;
    }));
    test.Tell(files);
  });
  int const port = host.Read();
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  sockaddr_in elsewhere = address;
  elsewhere.sin_addr.s_addr = htonl(INADDR_LOOPBACK + 2);
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  std::vector<int> lines;
  for (int i = 0; i < 200; ++i) {
    lines.push_back(socket(AF_INET, SOCK_STREAM, 0));
    ASSERT_EQ(bind(lines.back(), reinterpret_cast<sockaddr*>(&elsewhere), sizeof elsewhere), 0);
    ASSERT_EQ(connect(lines.back(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  }
  timeval const patience{20, 0};
  char byte;
  setsockopt(lines.back(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  EXPECT_EQ(recv(lines.back(), &byte, 1, 0), 0) << "the last one is refused";
  TestNetwork network(true);
  EXPECT_EQ(Ping(network.Bind(port)), 0);
  host.Tell(0);
  EXPECT_GT(host.Read(), 10);
  for (int const line : lines) close(line);
}

// A call may open files of other hosts, just when its own host ends.
class ReachesOthers : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool ValidTransaction() const override { return true; }
  bool Perform() override {
    hasBegun = true;
    while (GetConnection().IsConnected()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    result = RCNetworkStack::Get().Initialize(true).GetCode();
    ResetPerformPush();
    return true;
  }
  static inline std::atomic<bool> hasBegun = false;
  static inline std::atomic<int> result = -1;
};

// Threads that call on their own have something of the ORB until then.
TEST(RCNetworkStackThreadsTest, EndsWhenTheLastCallHasComeBack) {
  struct SlowHouse : OpenHouse {
    void Disconnected(RCConnection&) override {
      hasFailed = true;
      Thread::Sleep(200);  // longer than the end would take
      isOver = true;
    }
    std::atomic<bool> hasFailed{false}, isOver{false};
  } house;
  TestHost host;
  TestNetwork network(true);
  network.stack.SetCallRules(&house);
  RCConnectionPtr const connection = network.Bind(host.port);
  ASSERT_TRUE(connection);
  host.Kill();
  std::jthread const caller([&] { EXPECT_NE(Ping(connection), 0); });
  EXPECT_TRUE(WaitFor([&] { return house.hasFailed.load(); }));
  EXPECT_EQ(network.stack.Uninitialize(), 0);
  EXPECT_TRUE(house.isOver);
}

TEST(RCNetworkStackThreadsTest, EndsWhileACallIsAboutToReachSomebody) {
  constexpr signed char kReachesOthers = 105;
  TestProcess const guest([](TestProcess::Numbers const& test) {
    int const port = test.Read();
    TestNetwork network(true);
    RCTransaction call(network.Bind(port), kReachesOthers, 100, 0, 0);
    static_cast<void>(call.Send());
    test.Read();
  });
  {
    TestNetwork network(false, RCNetworkStack::kListensPlainly, [](RCNetworkStack& stack) {
      stack.Register<ReachesOthers>(kReachesOthers, "Reaches others");
    });
    guest.Tell(RCNetworkStack::GetListeningPort());
    EXPECT_TRUE(WaitFor([] { return ReachesOthers::hasBegun.load(); }));
  }
  EXPECT_EQ(ReachesOthers::result, kErrorNoHost);
}

}  // namespace

}  // namespace Velmar
