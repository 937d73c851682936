/*
 * Checks how a transaction lays out its bytes, without any network. Values are pushed at the end
 * of a buffer and popped from there, so they come back in the reverse order, and a length stands
 * behind the bytes it counts. The last test feeds in contents that contradict themselves or don't
 * fit, where a transaction must note the failure, give back a harmless value and stay within its
 * buffer.
 */
#include "RCTransaction.h"

#include <gtest/gtest.h>

#include <cstring>

#include "../storage/Hex.h"
#include "RCConnection.h"
#include "support/Text.h"

namespace Velmar {

namespace {

// Keeps the bytes and the connection that Open passes on as plain pointers, so it has to outlive
// the transactions it opens.
struct Buffer {
  explicit Buffer(std::uint32_t size = 1000) : bytes(size) {}
  RCTransaction Open(std::uint32_t length = RCTransaction::kHeaderSize) {
    return RCTransaction(connection.get(), static_cast<std::uint32_t>(bytes.size()), bytes.data(), length);
  }
  std::vector<unsigned char> bytes;
  RCConnectionPtr const connection{new RCConnection(9, CRC())};
};

TEST(RCTransactionTest, BeginsWithWhoCallsWhat) {
  RCConnectionPtr const connection(new RCConnection(9, CRC()));
  RCTransaction call(connection, -67, 100, 0x01020304, 0x05060708);
  // The most significant byte comes first. BD is -67 as a byte, the 1 in the second group of four
  // is the number of the call, then come session and file.
  EXPECT_EQ(Hex(call.GetBuffer(), call.GetTransactionLength()),
            "BD 00 00 00 00 00 00 01 01 02 03 04 05 06 07 08 00 00 00 00");
  // It is the second call made on this connection, so it gets the next number.
  EXPECT_EQ(RCTransaction(nullptr, connection.get(), 78, 100).GetHeader().number, 2u);
  RCTransaction const received(connection.get(), 100, call.GetBuffer(), 20);
  EXPECT_EQ(received.GetOpCode(), -67);
  EXPECT_EQ(received.GetSessionId(), 0x01020304u);
  EXPECT_EQ(received.GetFileId(), 0x05060708u);
  EXPECT_TRUE(received.ValidTransaction());
}

TEST(RCTransactionTest, TakesValuesFromItsEnd) {
  Buffer buffer;
  RCTransaction call = buffer.Open();
  PasswordHash const hash("secret digest of 20b", 20);
  // Drops the header from the length: the values below begin at the buffer's first byte, and 1 + 1
  // + 2 + 4 + 8 make the 16 bytes expected.
  call.ResetPerformPush();
  call.Push(std::uint8_t{1});
  call.Push(true);
  call.Push(std::int16_t{-2});
  call.Push(0x01020304);
  call.Push(std::int64_t{-5});
  EXPECT_EQ(Hex(call.GetBuffer(), call.GetTransactionLength()),
            "01 01 FF FE 01 02 03 04 FF FF FF FF FF FF FF FB");
  call.Push(HBKey<10>(KNull));
  call.Push(HBKey<10>(3, 2, 3, 4));
  call.Push(unistring(u"Gr\u00FC\u00DFe"));
  call.Push(Text(u"plain"));
  call.PushEncrypt(hash, u"password");
  EXPECT_EQ(std::string(call.GetBuffer(), call.PushPtr()).find("password"), std::string::npos);
  call.PushEncrypt(hash, "bytes", 5);
  call.PushEncrypt(hash, unistring());

  // Popped as plain text although it was pushed as a secret: an empty one has the same form either
  // way.
  EXPECT_EQ(call.Pop<unistring>(), u"");
  void* bytes = nullptr;
  std::uint16_t count = 0;
  call.PopEncrypt(hash, bytes, count);
  EXPECT_EQ(std::string(static_cast<char*>(bytes), count), "bytes");
  unistring text;
  call.PopEncrypt(hash, text);
  EXPECT_EQ(text, u"password");
  EXPECT_EQ(call.Pop<Text>().View(), u"plain");
  EXPECT_EQ(call.Pop<unistring>(), u"Gr\u00FC\u00DFe");
  HBKey<10> key;
  call.Pop(key);
  EXPECT_EQ(key, HBKey<10>(3, 2, 3, 4));
  // The null key was pushed before the other one, so it comes after it, with length 0.
  call.Pop(key);
  EXPECT_EQ(key.Length(), 0);
  EXPECT_EQ(call.Pop<std::int64_t>(), -5);
  EXPECT_EQ(call.Pop<int>(), 0x01020304);
  EXPECT_EQ(call.Pop<std::int16_t>(), -2);
  EXPECT_TRUE(call.Pop<bool>());
  EXPECT_EQ(call.Pop<std::uint8_t>(), 1);
  EXPECT_EQ(call.GetTransactionLength(), 0u);
  EXPECT_FALSE(call.HasFailed());
}

TEST(RCTransactionTest, CutsLongTextsBetweenTwoPieces) {
  Buffer buffer;
  // A limit of 0 means none. 699 is one short of the whole text and keeps 512 characters, since
  // the cut falls between pieces; 255 is too little for even the first piece.
  for (auto const& [most, expected] : {std::pair{0u, 700u}, {700u, 700u}, {699u, 512u}, {255u, 0u}}) {
    RCTransaction call = buffer.Open();
    call.ResetPerformPush();
    call.Push(unistring(700, u'x'), most);
    EXPECT_EQ(call.Pop<unistring>().size(), expected) << most;
  }
}

// What a peer claims may be anything.
TEST(RCTransactionTest, FailsWhereSomethingIsMissingOrHasNoRoom) {
  PasswordHash const hash("secret digest of 20b", 20);
  // Pushes the content as raw bytes, without a length, so that it looks like what a peer has sent.
  // That much must still succeed, so the failure found afterwards comes from use.
  auto const fails = [&](char const* name, std::string const& content, std::uint32_t size, auto const& use) {
    Buffer buffer(size);
    RCTransaction call = buffer.Open();
    call.ResetPerformPush();
    call.Push(content.data(), static_cast<std::uint32_t>(content.size()));
    ASSERT_FALSE(call.HasFailed());
    use(call);
    EXPECT_TRUE(call.HasFailed()) << name;
    EXPECT_LE(call.GetTransactionLength(), size) << name;
  };
  // Three bytes where four are needed: those present keep their places and the missing last one
  // counts as 0.
  fails("number", "\1\2\3", 20,
        [](RCTransaction& call) { EXPECT_EQ(call.Pop<std::uint32_t>(), 0x01020300u); });
  // The last four bytes claim a length of 4, but just three bytes stand before them. The size is
  // given because the zeros would end a C string.
  fails("text", std::string("abc\0\0\0\4", 7), 20,
        [](RCTransaction& call) { EXPECT_EQ(call.Pop<unistring>(), u""); });
  // A length of 0xFFFFFFFF would wrap around in a 32-bit sum, so this also tries the check itself.
  fails("long text", "abc\xFF\xFF\xFF\xFF", 20,
        [](RCTransaction& call) { EXPECT_EQ(call.Pop<unistring>(), u""); });
  fails("secret", "abc\xFF\xFF\xFF\xFF", 20, [&](RCTransaction& call) {
    unistring text;
    call.PopEncrypt(hash, text);
    EXPECT_EQ(text, u"");
  });
  fails("secret bytes", std::string("abc\0\4", 5), 20, [&](RCTransaction& call) {
    void* bytes = nullptr;
    // Starts at 1, so that the 0 expected below must have been written by PopEncrypt.
    std::uint16_t count = 1;
    call.PopEncrypt(hash, bytes, count);
    EXPECT_EQ(count, 0);
  });
  fails("key", "abc\4", 20, [](RCTransaction& call) {
    HBKey<10> key;
    call.Pop(key);
    EXPECT_EQ(key.Length(), 0);
  });
  // The last byte says 3, and three bytes are there, but they begin with a 5.
  fails("key with another length inside", "\5ab\3", 20, [](RCTransaction& call) {
    HBKey<10> key;
    call.Pop(key);
    EXPECT_EQ(key.Length(), 0);
  });
  // Octal 14 is 12, and twelve bytes are there, but that is more than an HBKey<10> takes.
  fails("key without room", "123456789012\14", 20, [](RCTransaction& call) {
    HBKey<10> key;
    call.Pop(key);
    EXPECT_EQ(key.Length(), 0);
  });
  // 18 bytes are in use, so a number of 4 would need 22 of the 20.
  fails("full", std::string(18, 'x'), 20, [](RCTransaction& call) { call.Push(std::uint32_t{1}); });
  fails("text without room", {}, 20, [](RCTransaction& call) { call.Push(unistring(30, u'x')); });
  fails("secret without room", {}, 20,
        [&](RCTransaction& call) { call.PushEncrypt(hash, unistring(17, u'x')); });
  Buffer buffer;
  // 19 is one byte less than a header, and 1001 one more than the buffer holds.
  EXPECT_TRUE(buffer.Open(19).HasFailed());
  EXPECT_TRUE(buffer.Open(1001).HasFailed());
}

}  // namespace

}  // namespace Velmar
