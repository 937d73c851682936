/*
 * Checks what the network stack counts about its connections and calls, and how the settings of
 * web services are read and written. In the first two tests a guest process calls a host in this
 * process, and GatherConnectionStats then hands over one item per set of counts together with the
 * slowest calls. Gathering also begins the counts anew, so each expectation covers the time since
 * the gathering before. The other tests need no peer and use a stack that is never initialized, or
 * static functions alone.
 */
#include "RCStatistics.h"

#include "TestPeers.h"

namespace Velmar {

namespace {

using Items = std::vector<RCStatsItem>;

TEST(RCStatisticsThreadsTest, CountEachCallOnce) {
  TestGuest const guest;
  TestNetwork network(false);
  network.stack.SetConnectionStatsGathering(true, true);
  ASSERT_TRUE(guest.Connect(RCNetworkStack::GetListeningPort()));
  // Connect has already made one call, so these four bring the number to five.
  for (int i = 0; i < 4; ++i) ASSERT_TRUE(guest.CallAgain());
  Items items;
  RCNetworkStack::TopCalls const* slowest = nullptr;
  // The guest can have his answer before the host has finished with the call, so the counts are
  // read once no transaction is left.
  EXPECT_TRUE(WaitFor([&] { return !network.house.GetGuest()->HasTransactions(); }));
  slowest = network.stack.GatherConnectionStats(items);
  std::uint64_t completed = 0, received = 0, sent = 0;
  for (RCStatsItem const& item : items) {
    EXPECT_EQ(item.connectionId, network.house.GetGuest()->GetConnectionId());
    completed += item.counts[RCStatsItem::kCompleted];
    received += item.counts[RCStatsItem::kReceived];
    sent += item.counts[RCStatsItem::kSent];
  }
  EXPECT_EQ(completed, 5u);
  // Each call sends the 20 bytes of the header and the 4 of "ping", so five bring at least 120.
  // These are lower bounds, as a connection may carry more than its calls.
  EXPECT_GE(received, 5u * 24);
  EXPECT_GE(sent, 5u * (4 + 2));
  ASSERT_TRUE(slowest);
  ASSERT_EQ(slowest->size(), 5u);
  EXPECT_EQ(slowest->begin()->second->opcode, TestCalls::kEcho);
  EXPECT_EQ(slowest->begin()->second->inputLength, 24u);
  EXPECT_EQ(slowest->begin()->second->outputLength, 4u);
  // The first gathering took the five calls with it, so nothing is left for a second one.
  EXPECT_TRUE(network.stack.GatherConnectionStats(items)->empty());
  EXPECT_TRUE(items.empty());
}

TEST(RCStatisticsThreadsTest, ShowCallsUnderWay) {
  TestProcess const guest([](TestProcess::Numbers const& test) {
    TestNetwork network(true);
    RCConnectionPtr const connection = network.Bind(test.Read());
    RCTransaction call(connection, TestCalls::kWaits, 100, 5, 0);
    test.Tell(call.Send().GetCode());
    test.Read();
  });
  TestNetwork network(false);
  network.stack.SetConnectionStatsGathering(true, true);
  guest.Tell(RCNetworkStack::GetListeningPort());
  // The call runs in this process, so its counter can be read here; the guest has a copy of his
  // own that stays at 0.
  ASSERT_TRUE(WaitFor([&] { return TestCalls::Waits::waiting == 1; }));
  RCConnectionPtr const connection = network.house.GetGuest();
  EXPECT_EQ(connection->GetTransactionCount(5), 1u);
  EXPECT_EQ(connection->GetTransactionCount(6), 0u);
  EXPECT_TRUE(connection->HasTransactions());
  Items items;
  network.stack.GatherConnectionStats(items);
  // Looks through items anew at each use, so it also serves for the second gathering. If no item
  // has session 5 it returns a fresh one.
  auto const ofSession = [&] {
    for (RCStatsItem const& item : items) {
      if (item.sessionId == 5) return item;
    }
    return RCStatsItem();
  };
  EXPECT_EQ(ofSession().counts[RCStatsItem::kInProgress], 1u);
  EXPECT_EQ(ofSession().counts[RCStatsItem::kCompleted], 0u);
  EXPECT_GT(ofSession().counts[RCStatsItem::kElapsed], 0u);
  // Lets Waits::Perform leave its loop; the guest then tells the code of his Send, which is 0.
  TestCalls::Waits::go = true;
  EXPECT_EQ(guest.Read(), 0);
  EXPECT_TRUE(WaitFor([&] { return !connection->HasTransactions(); }));
  RCNetworkStack::TopCalls const* const slowest = network.stack.GatherConnectionStats(items);
  EXPECT_EQ(ofSession().counts[RCStatsItem::kCompleted], 1u);
  EXPECT_EQ(ofSession().counts[RCStatsItem::kInProgress], 0u);
  ASSERT_EQ(slowest->size(), 1u);
  // Waits reports 250 to a task numbered 7 whose total is 1000, and the finished call keeps both.
  EXPECT_EQ(slowest->begin()->second->percentDone, 250);  // of a thousand
  EXPECT_EQ(slowest->begin()->second->lastTaskId, 7u);
  // The flag is static, so the next waiting call in this process would end at once if it stayed
  // set.
  TestCalls::Waits::go = false;
}

TEST(RCStatisticsTest, KeepTheSlowestCalls) {
  RCNetworkStack stack{{}};
  stack.SetCallRules(nullptr);
  // The second argument alone is enough to get a list of slowest calls; with both off, the result
  // is null.
  stack.SetConnectionStatsGathering(false, true);
  EXPECT_EQ(RCNetworkStack::GetTopCallsMaximum(), 25u);
  Items items;
  RCNetworkStack::TopCalls const* const first = stack.GatherConnectionStats(items);
  EXPECT_TRUE(first && first->empty());
  EXPECT_NE(stack.GatherConnectionStats(items), first);  // that one can still be read
  stack.SetConnectionStatsGathering(false, false);
  EXPECT_FALSE(stack.GatherConnectionStats(items));
}

TEST(RCWebServicesTest, AreReadAsTheyAreWritten) {
  auto const parse = [](char16_t const* text) {
    // Starts at -1 so that a parser that fails without writing the port is noticed: found would be
    // false while port is not 0.
    int port = -1;
    bool ssl = false;
    bool const found = RCConnection::ParseWebServicesSettings(text, port, ssl, u"port", u"ssl");
    EXPECT_EQ(found, port != 0);
    return std::pair(port, ssl);
  };
  EXPECT_EQ(parse(u""), std::pair(0, false));
  // Names and values are matched in any case, and names that weren't asked for are passed over.
  EXPECT_EQ(parse(u"PORT=8080;ssl=TRUE;clientPort=1"), std::pair(8080, true));
  EXPECT_EQ(parse(u"port=80; ssl=False"), std::pair(80, false));
  EXPECT_EQ(parse(u"port=80;ssl=0"), std::pair(80, false));
  // Just "false" and "0" turn ssl off here; another word such as "no" counts as true.
  EXPECT_EQ(parse(u"port=80;ssl=no"), std::pair(80, true));
  // A port without a value or with a second equals sign gives 0, yet the ssl after it is still
  // read.
  EXPECT_EQ(parse(u"port;port=1=2;ssl=true"), std::pair(0, true));
  // 99999 is above 65535, the highest port, and gives 0.
  EXPECT_EQ(parse(u"port=99999"), std::pair(0, false));
  EXPECT_EQ(RCConnection::GetWebServicesSettings(), u"");
  RCConnection::SetWebServicesSettingsCallback(
      [](int& port, bool& ssl, int& clientPort, bool& clientSSL, unistring& providers) {
        port = 80;
        clientPort = 443;
        // ssl arrives as false and is left so, hence clientSSL=true in the text below.
        clientSSL = !ssl;
        providers = u"1-4-7";
      });
  EXPECT_EQ(RCConnection::GetWebServicesSettings(),
            u"port=80;ssl=false;clientPort=443;clientSSL=true;authID=1-4-7");
  // The callback is static and would otherwise answer in later tests too.
  RCConnection::SetWebServicesSettingsCallback(nullptr);
}

}  // namespace

}  // namespace Velmar
