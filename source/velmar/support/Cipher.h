#pragma once

#include <cstddef>
#include <cstdint>

#include "support/Error.h"
#include "support/PasswordHash.h"

struct evp_cipher_ctx_st;

namespace Velmar {

// AES in CBC mode without padding: type 1 has keys of 16 bytes, type 2 of 32, and a key of another length is
// an error. The length is a multiple of 16; input and output may be the same. Files are written with it, so
// it never changes.
VELMAR_EXPORT Error Encrypt_With_AES(int type, void const* in, void* out, std::size_t length, void const* key,
                                     std::size_t keyLength, unsigned char const (&vector)[16]);
VELMAR_EXPORT Error Decrypt_With_AES(int type, void const* in, void* out, std::size_t length, void const* key,
                                     std::size_t keyLength, unsigned char const (&vector)[16]);

// Makes bytes unreadable and, called again, readable. The same input gives the same output, on every machine:
// what it covers is sent between them. Not for files.
VELMAR_EXPORT Error Encrypt_ObscureBytes(void* bytes, std::size_t count, void const* salt,
                                         std::size_t saltLength, PasswordHash const& hash);

// Owns a cipher context of OpenSSL.
class VELMAR_EXPORT QN_EVP_CIPHER_CTX {
public:
  QN_EVP_CIPHER_CTX();
  ~QN_EVP_CIPHER_CTX();
  QN_EVP_CIPHER_CTX(QN_EVP_CIPHER_CTX const&) = delete;
  QN_EVP_CIPHER_CTX& operator=(QN_EVP_CIPHER_CTX const&) = delete;
  operator evp_cipher_ctx_st*() const noexcept { return mContext; }

private:
  evp_cipher_ctx_st* mContext;
};

}  // namespace Velmar
