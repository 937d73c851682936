#include "../peers/BadNetwork.h"
#include "HostInfo.h"
#include "TestPeers.h"

namespace Velmar {

namespace {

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

// Both say that they run on this machine, at this port.
TEST(RCBindingThreadsTest, DoesNotTakeOneHostForAnother) {
  TestHost const host, other;
  BadNetwork const first(host.port), second(other.port, "127.0.0.2", first.GetPort());
  TestNetwork network(true);
  RCConnectionPtr const toHost = network.Bind(first.GetPort(), "127.0.0.1");
  RCConnectionPtr const toOther = network.Bind(first.GetPort(), "127.0.0.2");
  ASSERT_TRUE(toHost && toOther);
  EXPECT_NE(toHost, toOther);
  EXPECT_GT(second.connections, 0);
  EXPECT_EQ(Ping(toOther), 0);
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
    EXPECT_EQ(
        connection->GetConnectionAttributes().ToUTF8(),
        "[ Peer Certificate ]\rCommon Name: localhost 127.0.0.1 127.0.0.2\rIssuer Common Name: authority");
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

}  // namespace

}  // namespace Velmar
