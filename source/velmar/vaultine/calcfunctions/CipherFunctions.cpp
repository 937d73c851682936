#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>

#include "support/Cipher.h"
#include "support/Random.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"
#include "vaultine/calcfunctions/ValueBytes.h"

namespace Velmar {

// Encrypted data, which are kept in files and sent to others. Numbers are big-endian:
//
//     0      4   salt, of random bytes
//     all that follows is encrypted, with AES-128 in GCM mode and without a tag:
//     4     16   random bytes
//     20     1   random, with the length P of the end in its low 4 bits
//     21     1   1: the data are a text in UTF-8, 0: those of a file
//     22     2   length N of the file's name
//     24     4   "JD12"
//     28     8   length L of the data
//     36     L   data
//            N   name, in UTF-8
//            1   32
//           32   SHA-256 of all since the random bytes, and of these
//            P   random bytes
//
// 64 bytes are derived from key and salt, by PBKDF2 with HMAC-SHA1 in 15 rounds. The first 16 are the key,
// and 12 from the 48th on the vector.

namespace {

constexpr int kNoKey = 2;
constexpr int kCipherFailed = 65535;
constexpr std::size_t kSalt = 4;
constexpr std::size_t kHeader = 32;
constexpr std::size_t kLongestName = 65535;
constexpr std::string_view kMark = "JD12";

template <class Number>
void PutNumber(std::string& bytes, std::size_t at, Number value) {
  for (std::size_t i = sizeof(Number); i-- > 0; value = static_cast<Number>(value >> 4 >> 4))
    bytes[at + i] = static_cast<char>(value);
}
std::uint64_t GetNumber(std::string_view bytes) {
  std::uint64_t value = 0;
  for (char const c : bytes) value = value << 8 | static_cast<unsigned char>(c);
  return value;
}

class Cipher {
public:
  DBError Begin(std::string const& key, std::string_view salt, bool encrypts) {
    constexpr int kRounds = 15;
    constexpr int kVectorAt = 48;
    if (key.empty()) return kNoKey;
    unsigned char derived[64];
    bool const isDerived =
        PKCS5_PBKDF2_HMAC_SHA1(key.data(), static_cast<int>(key.size()),
                               reinterpret_cast<unsigned char const*>(salt.data()),
                               static_cast<int>(salt.size()), kRounds, sizeof derived, derived) == 1;
    bool const isReady = isDerived && EVP_CipherInit_ex(mContext, EVP_aes_128_gcm(), nullptr, derived,
                                                        derived + kVectorAt, encrypts) == 1;
    OPENSSL_cleanse(derived, sizeof derived);
    return isReady ? 0 : isDerived ? kCipherFailed : kNoKey;
  }
  // In place: input and output have one length.
  bool Run(std::string& bytes) {
    int length = 0;
    auto* const data = reinterpret_cast<unsigned char*>(bytes.data());
    return bytes.empty() ||
           EVP_CipherUpdate(mContext, data, &length, data, static_cast<int>(bytes.size())) == 1;
  }

private:
  QN_EVP_CIPHER_CTX mContext;
};

DBError Encrypt(std::string const& key, ByteBuffer const& data, std::string const& name, bool isText,
                ByteBuffer& result) {
  std::string random(kSalt + 17, '\0');
  std::string end(15, '\0');
  if (!Random::Bytes(random.data(), random.size()) || !Random::Bytes(end.data(), end.size()))
    return kCipherFailed;
  std::string const salt = random.substr(0, kSalt);
  Cipher cipher;
  if (DBError const error = cipher.Begin(key, salt, true); error != 0) return error;
  DBError error = result.Set(salt.data(), salt.size());
  SHA256Context digest;
  auto const put = [&](std::string bytes, bool counts = true) {
    if (counts) digest.Update(bytes.data(), bytes.size());
    if (error == 0 && !cipher.Run(bytes)) error = kCipherFailed;
    if (error == 0) error = result.Append(bytes.data(), bytes.size());
  };
  std::string header = random.substr(kSalt);
  end.resize(header[16] & 15);
  header.resize(kHeader);
  header[17] = isText;
  PutNumber(header, 18, static_cast<std::uint16_t>(name.size()));
  std::copy(kMark.begin(), kMark.end(), header.begin() + 20);
  PutNumber(header, 24, data.GetSize());
  put(header);
  DBError const unread = ForEachPiece(data, kPiece, [&](std::string_view piece) { put(std::string(piece)); });
  if (unread != 0) return unread;
  put(name);
  SHA256 const sum = digest.Get();
  put(std::string(1, static_cast<char>(SHA256::kSize)), false);
  put(std::string(reinterpret_cast<char const*>(sum.GetBytes()), SHA256::kSize), false);
  put(end, false);
  return error;
}

// Each length is compared with what is there before it counts.
DBError Decrypt(std::string const& key, ByteBuffer const& input, ByteBuffer& data, std::string& name,
                bool& isText) {
  std::uint64_t at = 0;
  Cipher cipher;
  SHA256Context digest;
  std::string bytes;
  auto const take = [&](std::uint64_t length, bool counts = true) {
    if (length > input.GetSize() - at) return false;
    bytes.resize(length);
    if (length != 0 && input.Get(at, length, bytes.data()) != 0) return false;
    at += length;
    if (at <= kSalt) return true;
    if (!cipher.Run(bytes)) return false;
    if (counts) digest.Update(bytes.data(), bytes.size());
    return true;
  };
  if (!take(kSalt)) return kErrorWrongAccount;
  if (DBError const error = cipher.Begin(key, bytes, false); error != 0) return error;
  if (!take(kHeader) || bytes.compare(20, kMark.size(), kMark) != 0) return kErrorWrongAccount;
  isText = bytes[17] == 1;
  std::uint64_t const nameLength = GetNumber(std::string_view(bytes).substr(18, 2));
  std::uint64_t const length = GetNumber(std::string_view(bytes).substr(24, 8));
  if (length > input.GetSize()) return kErrorWrongAccount;
  for (std::uint64_t done = 0; done < length; done += bytes.size()) {
    if (!take(std::min<std::uint64_t>(length - done, kPiece))) return kErrorWrongAccount;
    if (DBError const error = data.Append(bytes.data(), bytes.size()); error != 0) return error;
  }
  if (!take(nameLength)) return kErrorWrongAccount;
  name = bytes;
  SHA256 const sum = digest.Get();
  if (!take(1, false) || static_cast<unsigned char>(bytes[0]) != SHA256::kSize ||
      !take(SHA256::kSize, false) || CRYPTO_memcmp(bytes.data(), sum.GetBytes(), SHA256::kSize) != 0)
    return kErrorWrongAccount;
  return 0;
}

DBError EncryptArgument(DBArguments const& a, ByteBuffer& result) {
  bool const isText = a[0].GetType() != kDataContainer;
  std::string key;
  std::string name;
  ByteBuffer data;
  DBError error = GetBytes(a, 1, key);
  if (error == 0) error = GetBytes(a, 0, data);
  if (error != 0) return error;
  if (!isText) name = GetFileName(a[0].GetData(a.GetFileUser()).GetBinaryData()).ToUTF8();
  if (name.size() > kLongestName) name.erase(0, name.size() - kLongestName);
  return Encrypt(key, data, name, isText, result);
}

DBError DecryptInto(DBArguments const& a, ByteBuffer const& input) {
  std::string key;
  std::string name;
  ByteBuffer data;
  bool isText = false;
  DBError error = GetBytes(a, 1, key);
  if (error == 0) error = Decrypt(key, input, data, name, isText);
  if (error != 0) return error;
  if (!isText) return SetFile(a, unistring::FromUTF8(name), data);
  return SetDecodedText(a, data, Unicode::kUTF8, DecodedLines::kAsTheyAre);
}

DBError CryptEncrypt(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  ByteBuffer result;
  DBError const error = EncryptArgument(a, result);
  return error == 0 ? SetFile(a, u"encrypted.data", result) : error;
}

DBError CryptDecrypt(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  ByteBuffer input;
  DBError const error = GetBytes(a, 0, input);
  return error == 0 ? DecryptInto(a, input) : error;
}

DBError CryptEncryptBase64(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  ByteBuffer result;
  DBError error = EncryptArgument(a, result);
  if (error == 0) AppendBase64(result, error, BeginText(a, result.GetSize() * 4 / 3 + 4));
  return error;
}

DBError CryptDecryptBase64(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  ByteBuffer input;
  DBError const error = DecodeBase64(a.GetText(0), input);
  return error == 0 ? DecryptInto(a, input) : error;
}

constexpr DBFunctionInfo kCipherFunctions[] = {
    {3508, "CryptEncrypt", kTwoArgs, Guarded<CryptEncrypt>},
    {3509, "CryptDecrypt", kTwoArgs, Guarded<CryptDecrypt>},
    {3510, "CryptEncryptBase64", kTwoArgs, Guarded<CryptEncryptBase64>},
    {3511, "CryptDecryptBase64", kTwoArgs, Guarded<CryptDecryptBase64>},
};

}  // namespace

std::span<DBFunctionInfo const> const gCipherFunctions = kCipherFunctions;

}  // namespace Velmar
