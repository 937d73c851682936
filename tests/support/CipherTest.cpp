#include "support/Cipher.h"

#include <gtest/gtest.h>

#include <cstring>
#include <new>
#include <optional>

#include "NoMemory.h"
#include "Sanitized.h"
#include "support/Digest.h"
#include "support/Encoding.h"
#include "support/Random.h"

namespace Velmar {

namespace {

std::string Hex(void const* bytes, std::size_t size) {
  return CRC::ConvertDataToBase16String(bytes, size).ToUTF8();
}
std::string Hex(std::string const& bytes) { return Hex(bytes.data(), bytes.size()); }

std::string FromHex(std::string const& text) {
  std::string bytes(text.size() / 2, 0);
  EXPECT_TRUE(CRC::ConvertBase16StringToData(unistring::FromASCII(text), bytes.data(), bytes.size()));
  return bytes;
}

}  // namespace

// What these give stands in files and is sent between machines.

TEST(Digest, PinnedResults) {
  struct {
    char16_t const* text;
    char const* crc;
    char const* sha256;
  } const cases[] = {
      {u"", "D41D8CD98F00B204E9800998ECF8427E",
       "E3B0C44298FC1C149AFBF4C8996FB92427AE41E4649B934CA495991B7852B855"},
      {u"é", "ED71E8FFD3D8C47C1A2E22C53CD384AA",
       "63E3C807F93F669A2625F37EE673726C36EF3E99B6B7DB02C910BE25087E0F9C"},
  };
  CRCContext crc;
  SHA256Context sha;
  for (auto const& c : cases) {
    for (int twice = 0; twice < 2; ++twice) {
      crc.Update(std::u16string_view(c.text));
      sha.Update(std::u16string_view(c.text));
      EXPECT_EQ(crc.Get().ConvertToBase16String().ToUTF8(), c.crc);
      EXPECT_EQ(Hex(sha.Get().GetBytes(), 32), c.sha256);
    }
  }
  crc.Update(Locale::kGerman);
  EXPECT_EQ(crc.Get().ConvertToBase16String().ToUTF8(), "7DEBB56A86892BABF3CA06F0A8A0A15A");
}

// Cases 1, 2 and 6 of RFC 4231.
TEST(Digest, KeyedResults) {
  struct {
    std::string key;
    char const* data;
    char const* result;
  } const cases[] = {
      {std::string(20, '\x0B'), "Hi There",
       "B0344C61D8DB38535CA8AFCEAF0BF12B881DC200C9833DA726E9376C2E32CFF7"},
      {"Jefe", "what do ya want for nothing?",
       "5BDCC146BF60754E6A042426089575C75A003F089D2739839DEC58B964EC3843"},
      {std::string(131, '\xAA'), "Test Using Larger Than Block-Size Key - Hash Key First",
       "60E431591EE0B67F0D8A26AACBF5B77F8E0BC6213728C5140546040F0EE37F54"},
  };
  for (auto const& c : cases) {
    SHA256Context context(c.key.data(), c.key.size());
    for (int twice = 0; twice < 2; ++twice) {
      context.Update(c.data, std::strlen(c.data));
      EXPECT_EQ(Hex(context.Get().GetBytes(), 32), c.result);
    }
  }
}

TEST(Digest, Base16RefusesOtherCharacters) {
  CRC crc;
  EXPECT_TRUE(crc.SetFromBase16String(u"ed71E8FFD3D8C47C1A2E22C53CD384AA"));
  EXPECT_EQ(crc.ConvertToBase16String(), u"ED71E8FFD3D8C47C1A2E22C53CD384AA");
  EXPECT_FALSE(crc.SetFromBase16String(u"ED71E8FFD3D8C47C1A2E22C53CD384AG"));
  EXPECT_FALSE(crc.SetFromBase16String(u"ED71E8FFD3D8C47C1A2E22C53CD384A"));
}

// The vectors of NIST SP 800-38A, F.2.1 and F.2.5.
TEST(Cipher, AESPinnedAndInPlace) {
  struct {
    int type;
    char const* key;
    char const* result;
  } const cases[] = {
      {1, "2B7E151628AED2A6ABF7158809CF4F3C",
       "7649ABAC8119B246CEE98E9B12E9197D5086CB9B507219EE95DB113A917678B2"},
      {2, "603DEB1015CA71BE2B73AEF0857D77811F352C073B6108D72D9810A30914DFF4",
       "F58C4C04D6E5F1BA779EABFB5F7BFBD69CFC4E967EDB808D679F777BC6702C7D"},
  };
  std::string const plain = FromHex("6BC1BEE22E409F96E93D7E117393172AAE2D8A571E03AC9C9EB76FAC45AF8E51");
  unsigned char vector[16];
  for (int i = 0; i < 16; ++i) vector[i] = static_cast<unsigned char>(i);
  for (auto const& c : cases) {
    std::string const key = FromHex(c.key);
    std::string bytes = plain;
    ASSERT_EQ(
        Encrypt_With_AES(c.type, bytes.data(), bytes.data(), bytes.size(), key.data(), key.size(), vector),
        0);
    EXPECT_EQ(Hex(bytes), c.result);
    ASSERT_EQ(
        Decrypt_With_AES(c.type, bytes.data(), bytes.data(), bytes.size(), key.data(), key.size(), vector),
        0);
    EXPECT_EQ(bytes, plain);
    EXPECT_EQ(Encrypt_With_AES(c.type, bytes.data(), bytes.data(), 15, key.data(), key.size(), vector), 14);
    EXPECT_EQ(Encrypt_With_AES(3 - c.type, bytes.data(), bytes.data(), 16, key.data(), key.size(), vector),
              20408);
    EXPECT_EQ(Encrypt_With_AES(0, bytes.data(), bytes.data(), 16, key.data(), 0, vector), 20408);
    EXPECT_EQ(bytes, plain);
  }
}

#ifndef VELMAR_SANITIZED
// Some of what the program has is given back when somebody asks for more, as by the reserve of the engine.
TEST(Cipher, WaitsForMemory) {
  static std::optional<NoMemory> none;
  std::string key(32, 'k');
  std::string const plain(64, 'p');
  unsigned char const vector[16] = {};
  std::string bytes = plain;
  auto const run = [&](auto const& call) {
    return call(2, bytes.data(), bytes.data(), bytes.size(), key.data(), key.size(), vector);
  };
  ASSERT_TRUE(Random::Bytes(key.data(), key.size()));  // as the engine does when it starts
  std::new_handler const handler = std::set_new_handler([] { none.reset(); });
  none.emplace();
  Error const encrypted = run(Encrypt_With_AES);
  bool const wasAsked = !none;
  none.reset();
  std::set_new_handler(handler);
  EXPECT_EQ(encrypted, 0);
  EXPECT_TRUE(wasAsked);
  EXPECT_EQ(run(Decrypt_With_AES), 0);
  EXPECT_EQ(bytes, plain);
}
#endif

TEST(Cipher, PasswordHashAndObscuringPinned) {
  PasswordHash hash(20);
  ASSERT_EQ(PasswordHash::ComputePasswordHash(u"secret", "0123456789", 10, {}, 1, hash), 0);
  EXPECT_EQ(Hex(hash.GetBytes(), hash.GetSize()), "E9DD7308D9F3B0BF628CABBFA9FF59DAA35A3406");
  PasswordHash peppered(20);
  ASSERT_EQ(PasswordHash::ComputePasswordHash(u"secret", "01234", 5, "56789", 10000, peppered), 0);
  EXPECT_EQ(peppered, hash);
  ASSERT_EQ(PasswordHash::ComputePasswordHash(u"secret", "0123456789", 10, {}, 10001, peppered), 0);
  EXPECT_FALSE(peppered == hash);
  EXPECT_EQ(PasswordHash::ComputePasswordHash(u"secret", "0123456789", 10, {}, 1, peppered, 2), 5);
  EXPECT_EQ(peppered.GetSize(), 0u);

  std::string secret = "secret";
  std::string const salt = FromHex("000102030405060708090A0B0C0D0E0F");
  ASSERT_EQ(Encrypt_ObscureBytes(secret.data(), secret.size(), salt.data(), salt.size(), hash), 0);
  EXPECT_EQ(Hex(secret), "124C03400326");
  ASSERT_EQ(Encrypt_ObscureBytes(secret.data(), secret.size(), salt.data(), salt.size(), hash), 0);
  EXPECT_EQ(secret, "secret");
}

TEST(Encoding, Base64) {
  struct {
    std::string text;
    char const* bytes;  // null for what is no such text
    bool writes;
  } const cases[] = {
      {"", "", true},
      {"Zg==", "f", true},
      {"Zm8=", "fo", true},
      {"Zm9v", "foo", true},
      {"Zm9vYg", "foob", false},
      {"-_-_", "\xFB\xFF\xBF", false},
      {"+/+/", "\xFB\xFF\xBF", true},
      {"Zg=", nullptr, false},
      {"Z", nullptr, false},
      {"Zg===", nullptr, false},
      {"Zm 9v", nullptr, false},
      {"Z===", nullptr, false},
      {"=", nullptr, false},
      {"Zm9v\xE9", nullptr, false},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.text);
    std::string bytes = "before";
    EXPECT_EQ(ConversionUtils::ConvertFromBase64(c.text, bytes), c.bytes ? 0 : 17);
    EXPECT_EQ(bytes, c.bytes ? c.bytes : "");
    std::string text;
    if (c.writes && ConversionUtils::ConvertToBase64(bytes, text) == 0) {
      EXPECT_EQ(text, c.text);
    }
  }
}

TEST(Random, UniqueIdentifiers) {
  UUniqueID const a(true);
  EXPECT_TRUE(UUniqueID().IsNull());
  EXPECT_FALSE(a.IsNull() || a == UUniqueID(true));
  EXPECT_EQ(a.ConvertToHex(), Hex(a.GetBytes(), 16));
  EXPECT_EQ(UUniqueID().ConvertToHex(true), "00000000-0000-0000-0000-000000000000");
}

}  // namespace Velmar
