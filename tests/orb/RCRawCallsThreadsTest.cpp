#include <cstring>
#include <random>

#include "TestPeers.h"
#include "network/orb/ORBExceptions.h"
#include "network/orb/RCInformation.h"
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
  std::uint32_t Connect(OctetSeq data) {
    CORBA::String_var reserved;
    std::uint32_t const id = host->Connect(RCJKD12::_nil(), "", "", data, reserved);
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

}  // namespace

}  // namespace Velmar
