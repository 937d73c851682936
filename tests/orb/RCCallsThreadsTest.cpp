/*
 * Checks how remote calls end: with their reply, with a refusal that leaves the reply empty, or
 * with kErrorHostLost when host, line or connection goes away. Calls run from a TestNetwork
 * against a host in another process, in many tests through a BadNetwork that can slow, stop or cut
 * the bytes. Calls that have to wait get threads of their own, which report through atomics that
 * the test polls with WaitFor before it joins them. The patience of the stack is shared by
 * reference, so a test that shortens it has to put it back at its end.
 */
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>
#include <fstream>
#include <sstream>

#include "../peers/BadNetwork.h"
#include "TestPeers.h"
#include "network/orb/ORBInternals.h"
#include "network/orb/RCTimeLimit.h"
#include "network/orb/RCTransport.h"

namespace Velmar {

namespace {

TEST(RCCallsThreadsTest, GoToAnotherProcessAndBack) {
  TestHost const host;
  TestNetwork network(true);
  RCConnectionPtr const connection = network.Bind(host.port);
  ASSERT_TRUE(connection) << network.error.GetCode();
  for (std::uint32_t const size : {0u, 1u, 100u, 70000u, 1000000u}) {
    std::string bytes(size, 'x');
    // Marks the middle, as index 50 of 100, so that a long answer put together in the wrong order
    // differs from what was sent, though its length is right.
    if (size > 1) bytes[size / 2] = 'y';
    std::string const sent = bytes;
    ASSERT_EQ(Echo(connection, bytes), 0) << size;
    EXPECT_EQ(bytes, sent) << size;
  }
}

TEST(RCCallsThreadsTest, RefusedAndFailedOnesHaveNoReply) {
  TestHost const host;
  TestNetwork network(true);
  RCConnectionPtr const connection = network.Bind(host.port);
  ASSERT_TRUE(connection);
  // Send gives 0 for refused and failed calls as well, so the length of the reply is what tells
  // them apart: 4 for the one std::uint32_t that comes back, 0 for no reply.
  auto const length = [&](signed char opcode, std::uint32_t session) {
    RCTransaction call(connection, opcode, 100, session, 0);
    call.Push(std::uint32_t{5});
    EXPECT_EQ(call.Send(), 0);
    return call.GetTransactionLength();
  };
  EXPECT_EQ(length(TestCalls::kEcho, 0), 4u);
  EXPECT_EQ(length(TestCalls::kFails, 0), 0u);
  EXPECT_EQ(length(TestCalls::kOverrun, 0), 0u);
  EXPECT_EQ(length(TestCalls::kSession, 0), 0u);
  // The same opcode as the line before: with session 0 it is refused, with 7 it is answered.
  EXPECT_EQ(length(TestCalls::kSession, 7), 4u);
  EXPECT_EQ(length(99, 7), 0u);  // no such call
  EXPECT_FALSE(connection->TransactionFactory(99, 100));
  std::unique_ptr<RCTransaction> const made = connection->TransactionFactory(TestCalls::kEcho, 100);
  made->Push(std::uint32_t{77});
  EXPECT_EQ(made->Send(), 0);
  EXPECT_EQ(made->Pop<std::uint32_t>(), 77u);
  // Refusals belong to their call alone; the connection has to go on serving after all of them.
  EXPECT_EQ(Ping(connection), 0);
}

// Whoever waits comes back at once, on both roads.
TEST(RCCallsThreadsTest, EndWithTheirConnection) {
  TestHost host;
  BadNetwork between(host.port);
  TestNetwork network(true);
  // hasHandler chooses the road by which the caller waits, with a task handler on his thread or
  // without one; end is run by the test's thread while he waits.
  struct Case {
    char const* name;
    bool hasHandler;
    std::function<void(RCConnection&)> end;
  };
  // The order matters: each round binds anew to the same host, so the case that kills him has to
  // be the last.
  for (Case const& c : std::vector<Case>{
           {"given up", false, [](RCConnection& connection) { connection.GiveUp(); }},
           {"given up by who waits", true, [](RCConnection& connection) { connection.GiveUp(); }},
           {"disconnected", false, [](RCConnection& connection) { connection.Disconnect(); }},
           {"cut", false, [&](RCConnection&) { between.Cut(); }},
           {"cut on another thread", true, [&](RCConnection&) { between.Cut(); }},
           {"killed", false, [&](RCConnection&) { host.Kill(); }},
       }) {
    SCOPED_TRACE(c.name);
    RCConnectionPtr const connection = network.Bind(between.GetPort());
    ASSERT_TRUE(connection);
    // Shows that the line works, so that the kErrorHostLost further down comes from c.end and not
    // from a Bind that was bad already.
    ASSERT_EQ(Ping(connection), 0);
    std::atomic<bool> hasEnded = false;
    std::thread caller([&] {
      TaskHandler handler;
      if (c.hasHandler) Thread::CurrentThread()->SetTaskHandler(&handler);
      RCTransaction call(connection, TestCalls::kWaits, 100, 0, 0);
      EXPECT_EQ(call.Send(), kErrorHostLost);
      EXPECT_EQ(call.GetTransactionLength(), 0u);
      // The handler lives on this thread's stack, so the thread must let go of the pointer before
      // the lambda returns.
      Thread::CurrentThread()->SetTaskHandler(nullptr);
      hasEnded = true;
    });
    std::this_thread::sleep_for(
        std::chrono::milliseconds(20));  // mostly it waits by now; else it fails at once
    c.end(*connection);
    // Asked before the join, so that a caller who stays is reported before join blocks on him.
    EXPECT_TRUE(WaitFor([&] { return hasEnded.load(); }, 20));
    caller.join();
    EXPECT_FALSE(connection->IsConnected());
    EXPECT_EQ(Ping(connection), kErrorHostLost);
  }
}

// Whatever their thread has done before: a file that another process has open is answered with EAGAIN, too.
TEST(RCCallsThreadsTest, EndWhenTheirEncryptedLineIsCut) {
  TestHost const host(RCNetworkStack::kListensEncrypted);
  TestNetwork network(true);
  RCLines lines;
  lines.Encrypt(u"127.0.0.1");
  RCTransport const transport(lines);
  std::string const place =
      "corbaloc:ssliop:1.2@127.0.0.1:" + std::to_string(host.port) + "/%ffomniINSPOA%ffQNPOA%00QNRPO";
  CORBA::Object_var const object = network.stack.GetORB()->string_to_object(place.c_str());
  RCJKD12_var const peer = RCJKD12::_narrow(object);
  // Has to succeed: it shows that the encrypted line is in use before it is cut, and that the
  // exception below comes from the cut.
  peer->Disconnect(0, "");
  EXPECT_TRUE(transport.IsEncrypted());
  lines.Cut();
  ::alarm(60);  // rather than wait for ever
  // errno belongs to the thread, so the old value has to be set on the thread that calls, and
  // right before the call; anything put between them could overwrite it.
  errno = EAGAIN;
  // If the call hung, SIGALRM would by default end the process after the 60 seconds; the alarm is
  // taken back once the call has thrown.
  EXPECT_THROW(peer->Disconnect(0, ""), CORBA::SystemException);
  ::alarm(0);
}

// The host is asked whether he lives: one who is only slow stays, and who doesn't answer ends all calls that wait for him.
TEST(RCCallsThreadsTest, EndWhenTheirHostStandsStill) {
  TestHost const host;
  BadNetwork between(host.port);
  TestNetwork network(true);
  RCNetworkStack::Patience& patience = RCNetworkStack::GetPatience();
  RCConnectionPtr const connection = network.Bind(between.GetPort());
  ASSERT_TRUE(connection);
  patience.silence = 300;
  // Slow, but far below the patience of 300. The patience for answers is shortened in the second
  // half, so the slow host isn't measured by it.
  between.delay = 20;
  std::uint32_t const heard = connection->GetLastHeardFrom();
  EXPECT_TRUE(WaitFor([&] { return network.stack.GetConnectionList().TickleAConnection(); }));
  // A new value proves that an answer has come through the slow line, as no call has been made
  // since heard was read.
  EXPECT_TRUE(WaitFor([&] { return connection->GetLastHeardFrom() != heard; }));
  EXPECT_EQ(Ping(connection), 0);

  // The line stays open but carries nothing, so the caller can't learn of the loss from a closed
  // socket; it has to come from the tickling below.
  between.standsStill = true;
  patience.answer = 300;
  std::atomic<bool> hasEnded = false;
  std::thread caller([&] {
    EXPECT_EQ(Ping(connection), kErrorHostLost);
    hasEnded = true;
  });
  // The test drives the tickling itself, once for each look at the condition, until the caller has
  // been let go.
  EXPECT_TRUE(WaitFor([&] {
    network.stack.GetConnectionList().TickleAConnection();
    return hasEnded.load();
  }));
  caller.join();
  // One host counts as lost once, however often he was tickled. It is waited for, since the count
  // may come later than the end of the call.
  EXPECT_TRUE(WaitFor([&] { return network.house.lostHosts == 1; }));
  patience.silence = 60000;
  patience.answer = 30000;
}

// A large answer takes minutes by a slow line, and whatever else is said waits behind it.
TEST(RCCallsThreadsTest, AreSignsOfLifeWhileTheyAreOnTheirWay) {
  TestHost const host;
  BadNetwork between(host.port);
  TestNetwork network(true);
  RCConnectionPtr const connection = network.Bind(between.GetPort());
  ASSERT_TRUE(connection);
  ASSERT_EQ(Ping(connection), 0);
  network.stack.GetConnectionList().TickleAConnection();
  std::uint32_t const heard = connection->GetLastHeardFrom();
  bool isHeard = false;
  between.then = [&] { isHeard = WaitFor([&] { return connection->GetLastHeardFrom() != heard; }, 20); };
  // The echo sends 1,000,000 characters there and as many back, so 1,500,000 bytes from now about
  // half of the answer has passed. There the line is held by then until the connection counts as
  // heard from, which must not need the whole answer.
  between.thenAt = between.bytes + 1'500'000;  // amid the answer
  std::atomic<bool> hasEnded = false;
  std::thread caller([&] {
    std::string bytes(1'000'000, 'x');
    EXPECT_EQ(Echo(connection, bytes), 0);
    hasEnded = true;
  });
  EXPECT_TRUE(WaitFor([&] {
    network.stack.GetConnectionList().TickleAConnection();
    return hasEnded.load();
  }));
  caller.join();
  EXPECT_TRUE(isHeard);

  int signs = 3;
  Semaphore isOver;
  // The last function tells how long it has been quiet. With signs at 3 it answers 0, 0 and then
  // 1, which reaches the limit of 1 and lets isOver go. Later questions find signs at 0 and leave
  // it there, so 0 at the end means that both signs of life put the end off.
  RCTimeLimit const limit(
      1, [&] { isOver.V(); }, [&] { return signs > 0 && --signs > 0 ? 0u : 1u; });
  isOver.P();
  EXPECT_EQ(signs, 0);
}

// The ORB closes lines that nobody has used for long, and must have them alone by then.
TEST(RCCallsThreadsTest, LeaveTheirLineToWhoeverClosesIt) {
  TestHost const host;
  TestNetwork network(true);
  // The ORB's active lines form a ring whose head is a bare StrandList, so the walk stops at the
  // head and casts just the others. visit runs under omniTransportLock and must not take it again.
  auto const forEachLine = [](auto const& visit) {
    omni_tracedmutex_lock const lock(*omni::omniTransportLock);
    omni::StrandList& lines = omni::giopStrand::active;
    for (omni::StrandList* line = lines.next; line != &lines; line = line->next)
      visit(*static_cast<omni::giopStrand*>(line));
  };
  for (bool const isInUse : {true, false}) {
    RCConnectionPtr connection = network.Bind(host.port);
    ASSERT_TRUE(connection);
    ASSERT_EQ(Ping(connection), 0);
    // Lets go of the test's own hold on the connection, so the second round looks at a line that
    // nobody here uses.
    if (!isInUse) connection = {};
    forEachLine([](omni::giopStrand& line) { line.idlebeats = 3; });
    network.stack.GetConnectionList().TickleAConnection();
    int lines = 0;
    forEachLine([&](omni::giopStrand& line) {
      ++lines;
      line.connection->incrRefCount();
      // Raising and lowering the count reads it without changing it: 1 goes to 2 and back to 1 if
      // there is one holder. Had the tickling kept a reference, 2 would come back.
      EXPECT_EQ(line.connection->decrRefCount(), 1) << isInUse;
    });
    // Without a line in the ring the check above would not have run at all.
    EXPECT_GT(lines, 0);
  }
}

// The system asks on their lines, and the host's system answers however long he works. Who waits for an answer has nothing to send.
TEST(RCCallsThreadsTest, EndWhenTheNetworkHasForgottenTheirLine) {
  TestHost const host;
  BadNetwork const between(host.port);
  TestNetwork network(true);
  RCConnectionPtr const connection = network.Bind(between.GetPort());
  ASSERT_TRUE(connection);
  // The file is opened anew for each look, as the timer changes: while sent bytes are unconfirmed
  // it is another one than the keepalive timer, which Linux shows as 02.
  EXPECT_TRUE(WaitFor([&] {
    std::ifstream lines("/proc/net/tcp");
    std::string number, from, to, state, queues, timer;
    for (std::string line; std::getline(lines, line);) {
      std::istringstream(line) >> number >> from >> to >> state >> queues >> timer;
      // An IPv4 peer is 8 hex digits, a colon and 4 digits of port, 13 in all, so the port begins
      // at 9: 0100007F:138B gives 5003. The length is tested first, which keeps the heading of the
      // table away from stoi.
      bool const isTheirs = to.size() == 13 && std::stoi(to.substr(9), nullptr, 16) == between.GetPort();
      if (isTheirs && timer.starts_with("02:")) return true;
    }
    return false;
  }));
}

// While other lines go on nobody asks whether the host is there, and the system would send it again for a quarter of an hour.
TEST(RCCallsThreadsTest, EndWhenTheNetworkSwallowsWhatTheySend) {
  TestHost const host;
  TestNetwork network(true);
  RCConnectionPtr const connection = network.Bind(host.port);
  ASSERT_TRUE(connection);
  int lines = 0;
  // Goes through the descriptors after the three standard ones and keeps the sockets whose peer is
  // the host; getpeername fails for files and for sockets that aren't connected.
  for (int line = 3; line < 1024; ++line) {
    sockaddr_in peer{};
    socklen_t size = sizeof peer;
    if (::getpeername(line, reinterpret_cast<sockaddr*>(&peer), &size) != 0 || peer.sin_family != AF_INET ||
        ntohs(peer.sin_port) != host.port)
      continue;
    unsigned limit = 0;
    // getpeername has written its own length into size, so it must be set again for getsockopt.
    size = sizeof limit;
    EXPECT_EQ(::getsockopt(line, IPPROTO_TCP, TCP_USER_TIMEOUT, &limit, &size), 0);
    // 0 would leave the time to the system's default.
    EXPECT_GT(limit, 0u);
    ++lines;
  }
  EXPECT_GT(lines, 0);
}

// Whoever finds out that he does may not have to wait for them.
TEST(RCCallsThreadsTest, EndWhenTheirHostStandsStillHoweverManyWait) {
  constexpr int kCalls = 60;
  TestHost const host;
  BadNetwork between(host.port);
  TestNetwork network(true);
  RCNetworkStack::Patience& patience = RCNetworkStack::GetPatience();
  RCConnectionPtr const connection = network.Bind(between.GetPort());
  ASSERT_TRUE(connection);
  between.standsStill = true;
  std::atomic<int> begun = 0;
  std::atomic<int> ended = 0;
  std::vector<std::thread> callers;
  for (int i = 0; i < kCalls; ++i) {
    callers.emplace_back([&] {
      TaskHandler handler;
      Thread::CurrentThread()->SetTaskHandler(&handler);
      ++begun;
      EXPECT_EQ(Ping(connection), kErrorHostLost);
      Thread::CurrentThread()->SetTaskHandler(nullptr);
      ++ended;
    });
  }
  // Patience is shortened after all 60 threads have started, so that none of them begins his call
  // on a host already given up.
  EXPECT_TRUE(WaitFor([&] { return begun == kCalls; }));
  patience.silence = 300;
  patience.answer = 300;
  EXPECT_TRUE(WaitFor([&] {
    network.stack.GetConnectionList().TickleAConnection();
    return ended == kCalls;
  }));
  // Frees whoever still waits if the check above has failed; otherwise the joins would block.
  connection->GiveUp();
  for (std::thread& caller : callers) caller.join();
  patience.silence = 60000;
  patience.answer = 30000;
}

// Stays until it may go, whoever has asked for it.
struct Stays : RCTransaction {
  static constexpr signed char kOpcode = 110;
  using RCTransaction::RCTransaction;
  bool ValidTransaction() const override { return true; }
  bool Perform() override {
    ++staying;
    while (!mayGo) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ResetPerformPush();
    return true;
  }
  static void Register(RCNetworkStack& stack) { stack.Register<Stays>(kOpcode, "Stays"); }
  static inline std::atomic<int> staying = 0;
  static inline std::atomic<bool> mayGo = false;
};

// As when a host comes back after a kill: he doesn't know the former connections, and by the same lines others reach him already.
TEST(RCCallsThreadsTest, GoOnWhenTheirHostDoesNotKnowAnotherConnection) {
  static constexpr int kLines = 10;  // that the ORB has to one host
  // The host tells his port, then 1 when ten calls stay, 1 when the eleventh has arrived as well,
  // and 0 when he has given up the first connection. The first Read waits for leave to let the
  // calls go, the second keeps his network alive meanwhile.
  TestProcess const host([](TestProcess::Numbers const& test) {
    TestNetwork network(false, RCNetworkStack::kListensPlainly, Stays::Register);
    test.Tell(RCNetworkStack::GetListeningPort());
    test.Tell(WaitFor([] { return Stays::staying == kLines; }));
    RCConnectionPtr const first = network.house.GetGuest();
    test.Tell(WaitFor([] { return Stays::staying == kLines + 1; }));
    first->GiveUp();
    test.Tell(0);
    test.Read();
    Stays::mayGo = true;
    test.Read();
  });
  TestNetwork network(true);
  // The two connections have to be distinct though they lead to the same port; afterwards the
  // setting is put back.
  network.stack.SetNewConnectionPerBind(true);
  int const port = host.Read();
  RCConnectionPtr const first = network.Bind(port);
  RCConnectionPtr const other = network.Bind(port);
  network.stack.SetNewConnectionPerBind(false);
  ASSERT_TRUE(first && other);
  // Joined by their destructors, which run before that of network. The host must have been told to
  // let the calls go by then, or the joins would wait for ever.
  std::vector<std::jthread> callers;
  for (int i = 0; i < kLines; ++i)
    callers.emplace_back([&] { static_cast<void>(RCTransaction(first, Stays::kOpcode, 100, 0, 0).Send()); });
  // The ten have to occupy their lines before the other connection calls; the eleventh then shows
  // that its call still gets through.
  EXPECT_EQ(host.Read(), 1);
  callers.emplace_back([&] { EXPECT_EQ(RCTransaction(other, Stays::kOpcode, 100, 0, 0).Send(), 0); });
  EXPECT_EQ(host.Read(), 1);
  EXPECT_EQ(host.Read(), 0);
  EXPECT_EQ(Ping(first), kErrorHostLost);
  EXPECT_TRUE(other->IsConnected());
  host.Tell(0);
}

// The users of a process have one connection, and some of them ask for what takes minutes.
TEST(RCCallsThreadsTest, LongOnesKeepNoOtherWaiting) {
  static constexpr int kCalls = 50;
  TestProcess const host([](TestProcess::Numbers const& test) {
    // Must be set before the ORB starts, which reads it then. It is five seconds: if each of the
    // 100 pings had to wait for the next look at the connections, they would take about 500.
    setenv("ORBconnectionWatchPeriod", "5000000", 1);  // microseconds
    TestNetwork network(false);
    test.Tell(RCNetworkStack::GetListeningPort());
    test.Tell(WaitFor([] { return TestCalls::Waits::waiting == kCalls; }));
    test.Read();
    TestCalls::Waits::go = true;
    test.Read();
  });
  TestNetwork network(true);
  RCConnectionPtr const connection = network.Bind(host.Read());
  ASSERT_TRUE(connection);
  std::vector<std::thread> callers;
  for (int i = 0; i < kCalls; ++i) {
    callers.emplace_back([&] {
      TaskHandler handler;
      Thread::CurrentThread()->SetTaskHandler(&handler);
      EXPECT_EQ(RCTransaction(connection, TestCalls::kWaits, 100, 0, 0).Send(), 0);
      Thread::CurrentThread()->SetTaskHandler(nullptr);
    });
  }
  EXPECT_EQ(host.Read(), 1);
  std::atomic<int> answered = 0;
  callers.emplace_back([&] {
    for (; answered < 100; ++answered) EXPECT_EQ(Ping(connection), 0);
  });
  // Looked at before the host is told to go on, so the 100 answers have come while all 50 long
  // calls were still held.
  EXPECT_TRUE(WaitFor([&] { return answered == 100; }));
  host.Tell(0);
  for (std::thread& caller : callers) caller.join();
}

}  // namespace

}  // namespace Velmar
