#include "support/Cipher.h"

#include <openssl/evp.h>

#include <algorithm>

#include "support/Digest.h"
#include "support/TakeMemory.h"

namespace Velmar {

namespace {

constexpr std::size_t kMostAtOnce = 1 << 30;  // OpenSSL counts in int

// Looked up once, like the digests: pages are encrypted one by one.
EVP_CIPHER const* FetchCipher(char const* name) {
  return TakeMemory([&] { return EVP_CIPHER_fetch(nullptr, name, nullptr); });
}
EVP_CIPHER const* GetCipher(int type) {
  static EVP_CIPHER const* const ciphers[] = {FetchCipher("AES-128-CBC"), FetchCipher("AES-256-CBC")};
  return type == 1 || type == 2 ? ciphers[type - 1] : nullptr;
}

// With a key of the right length only memory can be missing. Else a file would be closed, or taken for damaged, for want of it.
void BeginCipher(evp_cipher_ctx_st* context, EVP_CIPHER const* cipher, void const* key,
                 unsigned char const* vector, bool encrypts) {
  TakeMemory([&] {
    return EVP_CipherInit_ex2(context, cipher, static_cast<unsigned char const*>(key), vector, encrypts,
                              nullptr) == 1;
  });
}

// What was chained stays so between the pieces.
bool RunCipher(evp_cipher_ctx_st* context, void const* in, void* out, std::size_t length) {
  for (std::size_t done = 0; done < length;) {
    int written = 0;
    std::size_t const part = std::min(length - done, kMostAtOnce);
    if (EVP_CipherUpdate(context, static_cast<unsigned char*>(out) + done, &written,
                         static_cast<unsigned char const*>(in) + done, static_cast<int>(part)) != 1 ||
        written != static_cast<int>(part)) {
      return false;
    }
    done += part;
  }
  return true;
}

Error RunAES(bool encrypts, int type, void const* in, void* out, std::size_t length, void const* key,
             std::size_t keyLength, unsigned char const (&vector)[16]) {
  EVP_CIPHER const* const cipher = GetCipher(type);
  if (!cipher || keyLength != static_cast<std::size_t>(EVP_CIPHER_get_key_length(cipher)))
    return kErrorWrongKey;
  if (length % 16 != 0) return kErrorOutOfRange;
  QN_EVP_CIPHER_CTX const context;
  BeginCipher(context, cipher, key, vector, encrypts);
  bool const done = EVP_CIPHER_CTX_set_padding(context, 0) == 1 && RunCipher(context, in, out, length);
  return done ? 0 : kErrorNotPossible;
}

}  // namespace

QN_EVP_CIPHER_CTX::QN_EVP_CIPHER_CTX() : mContext(TakeMemory(&EVP_CIPHER_CTX_new)) {}
QN_EVP_CIPHER_CTX::~QN_EVP_CIPHER_CTX() { EVP_CIPHER_CTX_free(mContext); }

Error Encrypt_With_AES(int type, void const* in, void* out, std::size_t length, void const* key,
                       std::size_t keyLength, unsigned char const (&vector)[16]) {
  return RunAES(true, type, in, out, length, key, keyLength, vector);
}

Error Decrypt_With_AES(int type, void const* in, void* out, std::size_t length, void const* key,
                       std::size_t keyLength, unsigned char const (&vector)[16]) {
  return RunAES(false, type, in, out, length, key, keyLength, vector);
}

// The bytes are joined by exclusive or with the stream of AES-256 in counter mode, counted from 0, whose key
// is the HMAC-SHA-256 of the salt under the hash.
Error Encrypt_ObscureBytes(void* bytes, std::size_t count, void const* salt, std::size_t saltLength,
                           PasswordHash const& hash) {
  static EVP_CIPHER const* const cipher = FetchCipher("AES-256-CTR");
  unsigned char const start[16] = {};
  SHA256Context keyed(hash.GetSize() ? static_cast<void const*>(hash.GetBytes()) : "", hash.GetSize());
  keyed.Update(salt, saltLength);
  SHA256 key = keyed.Get();
  QN_EVP_CIPHER_CTX const context;
  BeginCipher(context, cipher, key.GetBytes(), start, true);
  bool const done = RunCipher(context, bytes, bytes, count);
  key.Clear();
  return done ? 0 : kErrorNotPossible;
}

}  // namespace Velmar
