#include <arpa/inet.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <thread>

#include "TestPeers.h"
#include "network/orb/ORBExceptions.h"
#include "network/orb/ORBInternals.h"
#include "network/orb/RCInformation.h"
#include "network/orb/RCTransport.h"
#include "orb/RCJKD12.hh"

namespace Velmar {

namespace {

// A host that is called by the bare interface, over the network, with whatever one likes.
class RawCaller {
public:
  RawCaller() {
    std::string const place = "corbaloc::127.0.0.2:" + std::to_string(RCNetworkStack::GetListeningPort()) +
                              "/%ffomniINSPOA%ffQNPOA%00QNRPO";
    CORBA::Object_var const object = network.stack.GetORB()->string_to_object(place.c_str());
    host = RCJKD12::_narrow(object);
    RCInformation::Write(information, 0, false);
  }
  std::uint32_t Connect(OctetSeq data, RCJKD12_var const& self = RCJKD12::_nil()) {
    CORBA::String_var reserved;
    std::uint32_t const id = host->Connect(self, "", "", data, reserved);
    answer = data;
    return id;
  }
  OctetSeq Perform(std::uint32_t id, OctetSeq data, std::uint32_t capacity) {
    OctetSeq_var news;
    host->Perform(id, "", capacity, data, news);
    EXPECT_GE(news->length(), 2u);
    return data;
  }
  static OctetSeq Bytes(std::string const& text) {
    OctetSeq bytes;
    bytes.length(static_cast<CORBA::ULong>(text.size()));
    if (!text.empty()) std::memcpy(bytes.get_buffer(), text.data(), text.size());
    return bytes;
  }

  TestNetwork network{false};
  RCJKD12_var host;
  OctetSeq information;  // good for Connect
  OctetSeq answer;
};

TEST(RCRawCallsThreadsTest, ConnectOnlyWithWholeInformation) {
  RawCaller caller;
  std::uint32_t const first = caller.Connect(caller.information);
  std::string const key(reinterpret_cast<char*>(caller.answer.get_buffer()), 16);
  EXPECT_EQ(RCInformation::Read(caller.answer, 16).protocol, 15);
  EXPECT_EQ(caller.Connect(caller.information), first + 3);
  EXPECT_NE(std::string(reinterpret_cast<char*>(caller.answer.get_buffer()), 16), key);
  for (CORBA::ULong length = 0; length < caller.information.length(); ++length) {
    OctetSeq cut = caller.information;
    cut.length(length);
    EXPECT_THROW(caller.Connect(cut), CORBA::BAD_PARAM) << length;
  }
  // The protocol stands behind two bytes, four texts and the language.
  CORBA::ULong at = 2;
  for (int i = 0; i < 4; ++i) at += 1 + caller.information[at];
  OctetSeq old = caller.information;
  ASSERT_EQ(old[++at], 15);
  old[at] = 9;
  EXPECT_EQ(caller.Connect(old), first + 6);
  EXPECT_EQ(RCInformation::Read(caller.answer, 16).protocol, 0);
  old[at] = 5;
  EXPECT_THROW(caller.Connect(old), CORBA::BAD_PARAM);
}

// It stays as long as the connection, and a thousand of these may be there for nothing.
TEST(RCRawCallsThreadsTest, ConnectOnlyWithAReferenceOfUsualLength) {
  RawCaller caller;
  auto const connect = [&](int addresses, std::size_t key) {
    std::string place = "corbaloc::192.0.2.1:1";
    for (int i = 2; i <= addresses; ++i) place += ",:192.0.2.1:" + std::to_string(i);
    place += "/" + std::string(key, 'k');
    CORBA::Object_var const object = caller.network.stack.GetORB()->string_to_object(place.c_str());
    std::uint32_t const id = caller.Connect(caller.information, RCJKD12::_unchecked_narrow(object));
    caller.host->Disconnect(id, "");  // before anybody is called there
  };
  EXPECT_NO_THROW(connect(300, 20));
  EXPECT_THROW(connect(3000, 20), CORBA::BAD_PARAM);
  EXPECT_THROW(connect(1, 100'000), CORBA::BAD_PARAM);
}

TEST(RCRawCallsThreadsTest, WorkForThoseWhoAreConnected) {
  RawCaller caller;
  std::uint32_t const id = caller.Connect(caller.information);
  OctetSeq_var back;
  OctetSeq data = RawCaller::Bytes("1234");
  EXPECT_THROW(caller.Perform(id + 1, data, 100), CORBA::BAD_PARAM);
  EXPECT_THROW(caller.host->Tickle(id + 1, "", data), CORBA::BAD_PARAM);
  EXPECT_THROW(caller.host->Notify(id + 1, "", data, back), CORBA::BAD_PARAM);
  EXPECT_NO_THROW(caller.host->Disconnect(id + 1, ""));
  EXPECT_FALSE(caller.host->Reconnect(id, RCJKD12::_nil(), ""));
  EXPECT_NO_THROW(caller.host->Tickle(id, "", data));
  EXPECT_EQ(data[0u], 254);
  EXPECT_LE(data[1u], 100);
  EXPECT_EQ(caller.Perform(id, RawCaller::Bytes(""), 100).length(), 0u);
  EXPECT_EQ(caller.Perform(id, RawCaller::Bytes("d1234567"), 100).length(), 0u);  // no whole header
  std::string const echo = "d" + std::string(19, '\0') + "hello";
  EXPECT_EQ(caller.Perform(id, RawCaller::Bytes(echo), 100).length(), 5u);
  EXPECT_EQ(caller.Perform(id, RawCaller::Bytes(echo), 0).length(), 5u);           // has room for what came
  EXPECT_EQ(caller.Perform(id, RawCaller::Bytes(echo), 0xFFFFFFFF).length(), 5u);  // and does not take 4 GB
  // What only hosts may say is not heard from guests.
  RCConnection::SetBackChannelCallback(
      [](RCConnection&, std::int32_t, unsigned char const*, std::uint16_t) { ADD_FAILURE(); });
  EXPECT_NO_THROW(caller.host->Notify(id, "", RawCaller::Bytes(std::string("\xFF\0\0\0\3 \0\1x", 9)), back));
  RCConnection::SetBackChannelCallback(nullptr);
  caller.network.house.mayPerform = false;
  EXPECT_EQ(caller.Perform(id, RawCaller::Bytes(echo), 100).length(), 0u);
  caller.host->Disconnect(id, "");
  EXPECT_THROW(caller.Perform(id, RawCaller::Bytes(echo), 100), CORBA::BAD_PARAM);
  EXPECT_EQ(caller.network.house.lostGuests, 1);
}

// Who comes from the same address, as all do who come through one router, can guess a guest's number.
TEST(RCRawCallsThreadsTest, MakeNobodyElsesCalls) {
  TestGuest const guest;
  RawCaller caller;
  ASSERT_TRUE(guest.Connect(RCNetworkStack::GetListeningPort()));
  std::uint32_t const id = caller.network.house.GetGuest()->GetConnectionId();
  OctetSeq_var back;
  OctetSeq data = RawCaller::Bytes("d" + std::string(19, '\0') + "hello");
  for (char const* const mark : {"", "host", "marks", "0123456789ABCDEF0123456789ABCDEF"}) {
    EXPECT_THROW(caller.host->Perform(id, mark, 100, data, back), CORBA::BAD_PARAM) << mark;
    EXPECT_THROW(caller.host->Tickle(id, mark, data), CORBA::BAD_PARAM) << mark;
    EXPECT_THROW(caller.host->Notify(id, mark, data, back), CORBA::BAD_PARAM) << mark;
    caller.host->Disconnect(id, mark);
  }
  EXPECT_EQ(caller.network.house.lostGuests, 0);
  EXPECT_TRUE(guest.CallAgain());
}

// And who is at the address of a guest's host can't pass for that host.
TEST(RCRawCallsThreadsTest, SayNothingInTheNameOfAHost) {
  TestHost const host;
  RawCaller caller;
  RCConnectionPtr const connection = caller.network.Bind(host.port);
  ASSERT_TRUE(connection);
  RCConnection::SetBackChannelCallback(
      [](RCConnection&, std::int32_t, unsigned char const*, std::uint16_t) { ADD_FAILURE(); });
  std::uint32_t const id = connection->GetConnectionId();
  OctetSeq_var back;
  OctetSeq data = RawCaller::Bytes(std::string("\xFF\0\0\0\3 \0\1x", 9));
  for (char const* const mark : {"", "host", "marks", "0123456789ABCDEF0123456789ABCDEF"}) {
    EXPECT_THROW(caller.host->Notify(id, mark, data, back), CORBA::BAD_PARAM) << mark;
    EXPECT_THROW(caller.host->Perform(id, mark, 100, data, back), CORBA::BAD_PARAM) << mark;
    caller.host->Disconnect(id, mark);
  }
  RCConnection::SetBackChannelCallback(nullptr);
  EXPECT_EQ(caller.network.house.lostHosts, 0);
  EXPECT_EQ(Ping(connection), 0);
}

// A process that stands still amid sending a call may do so for ever.
TEST(RCRawCallsThreadsTest, KeepNobodyFromEnding) {
  auto network = std::make_unique<TestNetwork>(false);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(static_cast<std::uint16_t>(RCNetworkStack::GetListeningPort()));
  int const line = socket(AF_INET, SOCK_STREAM, 0);
  ASSERT_EQ(connect(line, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  int host = -1;
  ASSERT_TRUE(WaitFor([&] {
    omni_tracedmutex_lock const lock(*omni::omniTransportLock);
    omni::StrandList const& lines = omni::giopStrand::passive;
    if (lines.next != &lines) host = RCTransport::GetSocket(static_cast<omni::giopStrand*>(lines.next));
    return host >= 0;
  }));
  // The first piece of a call has all of its values, but says that there is more. Once the host reads on behind it, he waits for that.
  using namespace std::string_literals;
  std::string const place = "\xFFomniINSPOA\xFFQNPOA\0QNRPO"s;
  std::string call = "\1\0\0\0\3\0\0\0\0\0\0\0"s + static_cast<char>(place.size()) + "\0\0\0"s + place;
  call.resize((call.size() + 3) / 4 * 4);
  call += "\7\0\0\0Tickle\0\0\0\0\0\0"s;
  call.resize((call.size() + 7) / 8 * 8 + 4);  // with the twelve bytes before it a multiple of eight
  call += "\1\0\0\0\1\0\0\0\0\0\0\0\0\0\0\0"s;
  call = "GIOP\1\2\3\0"s + static_cast<char>(call.size()) + "\0\0\0"s + call;
  for (std::string const& part : {call, "GIOP"s}) {
    ASSERT_EQ(send(line, part.data(), part.size(), 0), static_cast<ssize_t>(part.size()));
    EXPECT_TRUE(WaitFor([&] {
      int left = 0;
      return ioctl(host, FIONREAD, &left) == 0 && left == 0;
    }));
  }
  std::atomic<bool> hasEnded = false;
  std::jthread const end([&] {
    network.reset();
    hasEnded = true;
  });
  EXPECT_TRUE(WaitFor([&] { return hasEnded.load(); }));
  close(line);
}

// Pops whatever its request says, in any order, and answers as it is told.
class PopsAnything final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool ValidTransaction() const override { return true; }
  bool Perform() override {
    PasswordHash const hash("secret digest of 20b", 20);
    unistring text;
    HBKey<9> key;
    void* bytes = nullptr;
    std::uint16_t count = 0;
    for (int i = 0; i < 40 && GetTransactionLength() > 0; ++i) {
      switch (Pop<std::uint8_t>() % 8) {
        case 0:
          Pop(text);
          break;
        case 1:
          Pop(key);
          break;
        case 2:
          PopEncrypt(hash, text);
          break;
        case 3:
          PopEncrypt(hash, bytes, count);
          break;
        case 4:
          static_cast<void>(GetConnection().GetStoredPosition(Pop<std::uint64_t>()));
          break;
        case 5:
          GetConnection().FreePositionAllocation(Pop<std::uint64_t>());
          break;
        case 6:
          PopPtr(Pop<std::uint32_t>());
          break;
        default:
          Pop<std::int16_t>();
      }
    }
    auto const reply = Pop<std::uint32_t>();
    ResetPerformPush();
    for (std::uint32_t i = 0; i < reply % 70; ++i) Push(text);
    return true;
  }
};

// VELMAR_RAW_CALLS makes it longer.
TEST(RCRawCallsThreadsTest, HarmNobody) {
  char const* const wish = std::getenv("VELMAR_RAW_CALLS");
  int const calls = wish ? std::atoi(wish) : 4000;
  RawCaller caller;
  caller.network.stack.Register<PopsAnything>(110, "Pops anything");
  TestCalls::Waits::go = true;
  std::mt19937 random(static_cast<unsigned>(calls));
  auto const below = [&](std::uint32_t most) { return static_cast<std::uint32_t>(random()) % most; };
  std::uint32_t id = caller.Connect(caller.information);
  for (int i = 0; i < calls; ++i) {
    std::string bytes(below(4) == 0 ? below(3000) : below(60), '\0');
    // Small numbers are lengths that may be true.
    for (char& byte : bytes) byte = static_cast<char>(below(3) == 0 ? below(256) : below(9));
    if (!bytes.empty() && below(10) != 0) bytes[0] = 110;
    OctetSeq data = RawCaller::Bytes(bytes);
    OctetSeq_var back;
    try {
      switch (below(12)) {
        case 0:
          caller.host->Notify(id, below(2) ? "" : "host", data, back);
          break;
        case 1:
          caller.host->Tickle(id, "", data);
          break;
        case 2: {
          OctetSeq information = caller.information;
          for (std::uint32_t flips = below(4); flips > 0; --flips)
            information[below(information.length())] = static_cast<CORBA::Octet>(below(256));
          information.length(below(5) == 0 ? below(information.length() + 1) : information.length());
          id = caller.Connect(information);
          break;
        }
        case 3:
          if (below(20) == 0) caller.host->Disconnect(id, "");
          break;
        default:
          caller.Perform(id, data, below(5) == 0 ? static_cast<std::uint32_t>(random()) : below(4000));
      }
    } catch (CORBA::BAD_PARAM const&) {
      id = caller.Connect(caller.information);
    }
  }
  TestCalls::Waits::go = false;
  id = caller.Connect(caller.information);
  EXPECT_EQ(caller.Perform(id, RawCaller::Bytes("d" + std::string(19, '\0') + "hello"), 100).length(), 5u);
}

}  // namespace

}  // namespace Velmar
