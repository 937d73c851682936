#include "support/CipherStreams.h"

#include <gtest/gtest.h>

#include "Bytes.h"
#include "support/Digest.h"

namespace Velmar {

namespace {

constexpr char kKey[] = "0123456789abcdef0123456789abcdef";

std::string ReadAll(SwapIStream* stream) {
  ByteBuffer buffer;
  EXPECT_EQ(buffer.Reset(stream), 0);
  std::string bytes(buffer.GetSize(), '\0');
  EXPECT_EQ(buffer.Get(0, bytes.size(), bytes.data()), 0);
  return bytes;
}

}  // namespace

// Files are written with it. The openssl program gives the same.
TEST(CipherStreams, PinnedResults) {
  struct {
    int type;
    char const* plain;
    std::size_t keyLength;
    char const* encrypted;
  } const cases[] = {
      {1, "", 16, "377222E061A924C591CD9C27EA163ED4"},
      {2, "0123456789abcdef", 32, "F83C9A60DC0CDB98219F79D6D5DB16351856725CF4114AB4CC113D01A31DB94B"},
      {7, "A picture", 5, "BA8808BFAC30D82615C1967C652B31A7"},
  };
  for (auto const& c : cases) {
    std::string bytes = c.plain;
    ASSERT_EQ(EncryptBufferAES(c.type, bytes, kKey, c.keyLength), 0);
    EXPECT_EQ(CRC::ConvertDataToBase16String(bytes.data(), bytes.size()).ToUTF8(), c.encrypted);
  }
}

TEST(CipherStreams, GiveBackWhatWentIn) {
  for (std::size_t size : {0u, 1u, 15u, 16u, 17u, 256u << 10, (600u << 10) + 5}) {
    SCOPED_TRACE(size);
    std::string const plain = Counting(size);
    std::string whole = plain;
    ASSERT_EQ(EncryptBufferAES(2, whole, kKey, 32), 0);
    ByteBuffer const source(plain.data(), plain.size());
    EXPECT_EQ(ReadAll(new EncryptSwapIStream(source, 2, kKey, 32)), whole);
    EXPECT_EQ(whole.size(), PadSizeForEncryption(size));

    ByteBuffer const encrypted(whole.data(), whole.size());
    EXPECT_EQ(ReadAll(new DecryptSwapIStream(encrypted, 2, kKey, 32, size)), plain);
    ByteBuffer const unpadded(whole.data(), size / 16 * 16);
    if (size % 16 == 0) {
      EXPECT_EQ(ReadAll(new DecryptSwapIStream(unpadded, 2, kKey, 32, size)), plain);
    }
    ASSERT_EQ(DecryptBufferAES(2, whole, kKey, 32), 0);
    EXPECT_EQ(whole, plain);
  }
}

TEST(CipherStreams, AreReadFromAnyPlace) {
  std::string const plain = Counting(700 << 10);
  RefCountedObjPtr<SwapIStream> const encrypt =
      new EncryptSwapIStream(ByteBuffer(plain.data(), plain.size()), 1, kKey, 16);
  std::string const whole = ReadAll(encrypt.get());
  DecryptSwapIStream decrypt(ByteBuffer(whole.data(), whole.size()), 1, kKey, 16, plain.size());
  for (std::size_t place : {600001u, 3u, 262143u, 699999u, 16u}) {
    char bytes[40] = {};
    std::size_t const count = std::min(sizeof bytes, plain.size() - place);
    ASSERT_TRUE(decrypt.Seek(static_cast<std::int64_t>(place)) && decrypt.GetBytes(bytes, count));
    EXPECT_EQ(std::string(bytes, count), plain.substr(place, count));
    ASSERT_TRUE(encrypt->Seek(static_cast<std::int64_t>(place)) && encrypt->GetBytes(bytes, count));
    EXPECT_EQ(std::string(bytes, count), whole.substr(place, count));
  }
}

TEST(CipherStreams, PiecesAreChained) {
  std::string const plain = Counting(1000);
  std::string whole = plain;
  ASSERT_EQ(EncryptBufferAES(2, whole, kKey, 7), 0);
  std::string pieces;
  std::string back;
  ChunkBufferInfo encrypt;
  ChunkBufferInfo decrypt;
  for (std::size_t at = 0; at < plain.size(); at += 320) {
    encrypt.isLast = decrypt.isLast = at + 320 >= plain.size();
    std::string piece = plain.substr(at, 320);
    ASSERT_EQ(EncryptBufferAES(2, piece, kKey, 7, &encrypt), 0);
    pieces += piece;
    ASSERT_EQ(DecryptBufferAES(2, piece, kKey, 7, &decrypt), 0);
    back += piece;
  }
  EXPECT_EQ(pieces, whole);
  EXPECT_EQ(back, plain);
}

TEST(CipherStreams, RefuseWhatDoesNotFit) {
  std::string bytes = "A picture";
  ASSERT_EQ(EncryptBufferAES(2, bytes, kKey, 32), 0);
  std::string damaged = bytes;
  EXPECT_EQ(DecryptBufferAES(2, damaged, kKey, 31), kErrorWrongKey);
  damaged = bytes.substr(1);
  EXPECT_NE(DecryptBufferAES(2, damaged, kKey, 32), 0);
  damaged.clear();
  EXPECT_EQ(DecryptBufferAES(2, damaged, kKey, 32), kErrorWrongKey);
  EXPECT_NE(EncryptBufferAES(8, bytes, kKey, 32), 0);

  // Cut off: it fails where the bytes end.
  ByteBuffer buffer;
  ASSERT_EQ(buffer.Reset(new DecryptSwapIStream(ByteBuffer(bytes.data(), 8), 2, kKey, 32, 9)), 0);
  char byte;
  EXPECT_NE(buffer.Get(0, 1, &byte), 0);
}

}  // namespace Velmar
