#include <sys/time.h>

#include "../peers/BadNetwork.h"
#include "TestPeers.h"

// The ORB asks for the time here. Somebody may set the clock an hour ahead whenever it does.
static std::atomic<bool> sClockIsSet = false;
extern "C" [[gnu::visibility("default")]] int gettimeofday(timeval* time, void*) noexcept {
  static std::atomic<long> ahead = 0;
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  *time = {now.tv_sec + (sClockIsSet ? ahead += 3600 : 0), now.tv_nsec / 1000};
  return 0;
}

namespace Velmar {

namespace {

TEST(RCGuestsThreadsTest, LoseTheirPlaceWhenTheyAreKilled) {
  TestGuest guest;
  TestNetwork network(false);
  ASSERT_TRUE(guest.Connect(RCNetworkStack::GetListeningPort()));
  RCConnectionPtr const connection = network.house.GetGuest();
  EXPECT_TRUE(connection->IsConnected());
  guest.Kill();
  EXPECT_TRUE(WaitFor([&] { return network.house.lostGuests == 1; }));
  EXPECT_FALSE(connection->IsConnected());
}

// The thread that serves him has no end before the call has.
TEST(RCGuestsThreadsTest, LoseItWhenTheyAreKilledDuringACall) {
  TestProcess guest([](TestProcess::Numbers const& test) {
    int const port = test.Read();
    TestNetwork network(true);
    static_cast<void>(RCTransaction(network.Bind(port), TestCalls::kWaits, 100, 0, 0).Send());
  });
  TestNetwork network(false);
  guest.Tell(RCNetworkStack::GetListeningPort());
  ASSERT_TRUE(WaitFor([] { return TestCalls::Waits::waiting == 1; }));
  guest.Kill();
  EXPECT_TRUE(WaitFor([&] { return network.house.lostGuests == 1; }));
  EXPECT_TRUE(WaitFor([] { return TestCalls::Waits::waiting == 0; }));
}

// His line is cut, and he leaves by `leave` without having noticed that. The host has asked him meanwhile by its own way to him.
struct CutOffGuest {
  explicit CutOffGuest(void (*leave)(RCConnection&))
      : process([leave](TestProcess::Numbers const& test) {
          int const port = test.Read();
          TestNetwork network(true);
          RCConnectionPtr const connection = network.Bind(port);
          test.Tell(Ping(connection).GetCode());
          test.Read();
          leave(*connection);
          test.Tell(0);
          test.Read();
        }) {}
  void Leave() {
    process.Tell(between.GetPort());
    ASSERT_EQ(process.Read(), 0);
    connection = network.house.GetGuest();
    std::uint32_t const heard = connection->GetLastHeardFrom();
    between.Cut();
    EXPECT_TRUE(WaitFor([&] { return connection->GetLastHeardFrom() != heard; }));
    EXPECT_TRUE(connection->IsConnected());
    process.Tell(0);
    ASSERT_EQ(process.Read(), 0);
  }

  TestProcess const process;  // begins before this one has threads
  TestNetwork network{false};
  BadNetwork between{RCNetworkStack::GetListeningPort()};
  RCConnectionPtr connection;
};

TEST(RCGuestsThreadsTest, LoseItWhenTheyLeaveAfterTheirLineWasCut) {
  CutOffGuest guest([](RCConnection& connection) { connection.Disconnect(); });
  guest.Leave();
  EXPECT_TRUE(WaitFor([&] { return guest.network.house.lostGuests == 1; }));
}

TEST(RCGuestsThreadsTest, LoseItWhenTheyLeaveWithoutAWayToSaySo) {
  CutOffGuest guest([](RCConnection& connection) { connection.GiveUp(); });
  guest.Leave();
  auto const isLost = [&] {
    guest.network.stack.GetConnectionList().TickleAConnection();  // as each second
    return !guest.connection->IsConnected();
  };
  EXPECT_TRUE(WaitFor(isLost, 60));  // before the host's way ends by itself, which nobody uses
}

TEST(RCGuestsThreadsTest, KeepItWhileTheyAnswer) {
  TestGuest const guests[2];
  for (int const i : {0, 1}) {
    TestNetwork network(false, i == 0 ? RCNetworkStack::kListensPlainly : RCNetworkStack::kListensEncrypted);
    ASSERT_TRUE(guests[i].Connect(RCNetworkStack::GetListeningPort()));
    RCConnectionPtr const connection = network.house.GetGuest();
    std::uint32_t const heard = connection->GetLastHeardFrom();
    EXPECT_TRUE(WaitFor([&] {
      static_cast<void>(connection->PushBackChannelMsgs(true));
      return connection->GetLastHeardFrom() != heard || !connection->IsConnected();
    }));
    EXPECT_TRUE(connection->IsConnected()) << i;
    EXPECT_TRUE(guests[i].CallAgain());
  }
}

TEST(RCGuestsThreadsTest, KeepItWhenSomebodySetsTheClock) {
  TestGuest const guest;
  TestNetwork network(false);
  ASSERT_TRUE(guest.Connect(RCNetworkStack::GetListeningPort()));
  RCConnectionPtr const connection = network.house.GetGuest();
  for (bool const isSet : {false, true}) {
    std::uint32_t const heard = connection->GetLastHeardFrom();
    EXPECT_TRUE(WaitFor([&] { return Tick::CurrentmSec() != heard; }));
    sClockIsSet = isSet;  // in the second round, when there is a line
    EXPECT_TRUE(WaitFor([&] { return connection->PushBackChannelMsgs(true) == 0; }));
    EXPECT_TRUE(WaitFor([&] {
      return connection->GetLastHeardFrom() != heard || !connection->IsConnected();
    })) << isSet;
    sClockIsSet = false;
    EXPECT_TRUE(connection->IsConnected()) << isSet;
  }
}

// The host asks him by another line. He comes back by one when he misses his.
TEST(RCGuestsThreadsTest, KeepItWhileTheirLineIsCut) {
  TestGuest const guest;
  TestNetwork network(false);
  BadNetwork between(RCNetworkStack::GetListeningPort());
  ASSERT_TRUE(guest.Connect(between.GetPort()));
  RCConnectionPtr const connection = network.house.GetGuest();
  std::uint32_t const heard = connection->GetLastHeardFrom();
  between.Cut();
  EXPECT_TRUE(WaitFor([&] { return connection->GetLastHeardFrom() != heard; }));
  EXPECT_EQ(network.house.lostGuests, 0);
  EXPECT_TRUE(connection->IsConnected());
  EXPECT_FALSE(guest.CallAgain());
  EXPECT_TRUE(guest.CallAgain());
  RCConnectionPtr const next = network.house.GetGuest();
  EXPECT_NE(connection, next);
  EXPECT_EQ(connection->GetPeerObject(), next->GetPeerObject());
  EXPECT_FALSE(connection->IsConnected());  // he was asked whether he still has the first
}

// Whoever is taken for another one puts him out of his files. Machines of different networks may have one address, so that is left out.
TEST(RCGuestsThreadsTest, AreToldApartByMoreThanTheirAddresses) {
  TestGuest const guests[2];
  TestNetwork network(false);
  std::string names[2];
  for (int const i : {0, 1}) {
    ASSERT_TRUE(guests[i].Connect(RCNetworkStack::GetListeningPort()));
    std::string const object = network.house.GetGuest()->GetPeerObject();
    std::size_t const name = object.find("\xFFomniINSPOA");
    ASSERT_NE(name, object.npos);
    std::uint32_t length = 0;
    std::memcpy(&length, object.data() + name - sizeof length, sizeof length);
    names[i] = object.substr(name, length);
  }
  EXPECT_NE(names[0], names[1]);
}

// Nobody tells the host that the former process has ended. The next one must not find its locks.
TEST(RCGuestsThreadsTest, LoseItWhenTheirMachineComesBackWithAnotherProcess) {
  static int port = 0;
  auto const call = [](TestProcess::Numbers const& test) {
    int const host = test.Read();
    port = test.Read();
    TestNetwork network(false, RCNetworkStack::kListensPlainly, [](RCNetworkStack&) {
      RCNetworkStack::SetListeningPort(static_cast<std::uint16_t>(port));
    });
    test.Tell(Ping(network.Bind(host)).GetCode());
    test.Tell(RCNetworkStack::GetListeningPort());
    test.Read();
  };
  TestProcess guests[]{TestProcess(call), TestProcess(call)};
  TestNetwork network(false);
  BadNetwork between(RCNetworkStack::GetListeningPort());
  guests[0].Tell(between.GetPort());
  guests[0].Tell(0);
  ASSERT_EQ(guests[0].Read(), 0);
  RCConnectionPtr const former = network.house.GetGuest();
  between.standsStill = true;
  int const itsPort = guests[0].Read();
  guests[0].Kill();
  guests[1].Tell(RCNetworkStack::GetListeningPort());
  guests[1].Tell(itsPort);
  if (guests[1].Read() != 0) return;  // another program has the port by now
  EXPECT_FALSE(former->IsConnected());
}

TEST(RCGuestsThreadsTest, LoseItWhenNothingIsHeardOfThemForTooLong) {
  RCNetworkStack::Patience& patience = RCNetworkStack::GetPatience();
  TestGuest const guest;
  TestNetwork network(false);
  ASSERT_TRUE(guest.Connect(RCNetworkStack::GetListeningPort()));
  guest.Stop();
  RCConnectionPtr const connection = network.house.GetGuest();
  patience.silence = 400;
  patience.guests = 100000;
  std::this_thread::sleep_for(std::chrono::milliseconds(600));
  EXPECT_FALSE(network.stack.GetConnectionList().TickleAConnection());
  patience.guests = 100;
  EXPECT_TRUE(network.stack.GetConnectionList().TickleAConnection());
  EXPECT_TRUE(WaitFor([&] { return network.house.lostGuests == 1; }));
  EXPECT_FALSE(connection->IsConnected());
  patience.silence = 60000;
  patience.guests = 65000;
}

// They can't be told of it, however long others have for their answers.
TEST(RCGuestsThreadsTest, KeepNoHostFromItsEndWhenTheyStandStill) {
  std::atomic<std::uint32_t>& patience = RCNetworkStack::GetPatience().answer;
  std::uint32_t const usual = patience.exchange(600000);
  TestGuest asleep;
  std::atomic<bool> hasEnded = false;
  std::thread watching;
  {
    TestNetwork network(false);
    ASSERT_TRUE(asleep.Connect(RCNetworkStack::GetListeningPort()));
    asleep.Stop();
    watching = std::thread([&] {
      EXPECT_TRUE(WaitFor([&] { return hasEnded.load(); }));
      asleep.Kill();
    });
  }
  hasEnded = true;
  watching.join();
  patience = usual;
}

// Nothing of them is left when he has ended, though he had let all others go before.
TEST(RCGuestsThreadsTest, LoseItWhenTheyComeWhileTheirHostEnds) {
  struct LateGuest : OpenHouse {
    bool MayPerform(RCTransaction const&) override { return true; }
    void Disconnected(RCConnection& peer) override {
      OpenHouse::Disconnected(peer);
      if (lostGuests == 1) {
        EXPECT_TRUE(guest.Connect(port));
      }
    }
    TestGuest const guest;
    int port = 0;
  } late;
  TestGuest const guest;
  {
    TestNetwork network(false);
    network.stack.SetCallRules(&late);
    late.port = RCNetworkStack::GetListeningPort();
    ASSERT_TRUE(guest.Connect(late.port));
  }
  EXPECT_EQ(late.lostGuests, 2);
}

TEST(RCGuestsThreadsTest, HearWhatTheirHostHasToSay) {
  static std::atomic<int> sum = 0;
  TestProcess const guest([](TestProcess::Numbers const& test) {
    int const port = test.Read();
    TestNetwork network(true);
    RCConnection::SetBackChannelCallback(
        [](RCConnection& connection, std::int32_t code, unsigned char const* data, std::uint16_t length) {
          EXPECT_TRUE(connection.GotFromBindCall());
          sum += code + length + (length > 0 ? data[length - 1] : 0);
        });
    RCConnectionPtr const connection = network.Bind(port);
    test.Tell(Ping(connection).GetCode());
    while (test.Read() == 1) {  // with an answer
      static_cast<void>(Ping(connection));
      test.Tell(sum);
    }
    WaitFor([] { return sum == 2 * 3 * (800 + 40000 + 9); });  // without being asked
    test.Tell(sum);
    test.Read();
  });
  TestNetwork network(false);
  guest.Tell(RCNetworkStack::GetListeningPort());
  ASSERT_EQ(guest.Read(), 0);
  RCConnectionPtr const connection = network.house.GetGuest();
  auto const say = [&] {  // more than one block has room for
    for (int i = 0; i < 3; ++i) {
      std::unique_ptr<unsigned char[]> data(new unsigned char[40000]{});
      data[39999] = 9;
      connection->AddBackChannelMsg(new RCConnection::BackChannelMsg(800, std::move(data), 40000));
    }
  };
  say();
  int heard = 0;
  for (int i = 0; i < 3; ++i) {
    guest.Tell(1);
    int const now = guest.Read();
    EXPECT_GT(now, heard);
    heard = now;
  }
  EXPECT_EQ(heard, 3 * (800 + 40000 + 9));
  guest.Tell(2);
  say();
  EXPECT_TRUE(WaitFor([&] { return connection->PushBackChannelMsgs(false) == 0; }));
  EXPECT_EQ(guest.Read(), 2 * heard);
  EXPECT_TRUE(WaitFor([&] { return connection->PushBackChannelMsgs(false) == 8; }));  // nothing to say
}

}  // namespace

}  // namespace Velmar
