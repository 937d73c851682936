#include "support/PasswordHash.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>
#include <string>

namespace Velmar {

void PasswordHash::Clear() noexcept {
  if (!mBytes.empty()) OPENSSL_cleanse(mBytes.data(), mBytes.size());
  mBytes.clear();
}

void PasswordHash::Set(void const* bytes, std::size_t size) {
  auto const* const from = static_cast<unsigned char const*>(bytes);
  std::vector<unsigned char> copy(from, from + size);
  mBytes.swap(copy);
  if (!copy.empty()) OPENSSL_cleanse(copy.data(), copy.size());
}

PasswordHash& PasswordHash::operator=(PasswordHash const& other) {
  if (this != &other) Set(other.GetBytes(), other.GetSize());
  return *this;
}

PasswordHash& PasswordHash::operator=(PasswordHash&& other) noexcept {
  mBytes.swap(other.mBytes);
  return *this;
}

bool PasswordHash::Equals(PasswordHash const& other) const noexcept {
  return GetSize() == other.GetSize() && CRYPTO_memcmp(GetBytes(), other.GetBytes(), GetSize()) == 0;
}

Error PasswordHash::ComputePasswordHash(unistring const& text, void const* salt, std::size_t saltLength,
                                        std::string_view pepper, std::uint32_t iterations, PasswordHash& out,
                                        int algorithm) {
  constexpr std::uint32_t kFewestRounds = 10000;
  std::string seasoning(static_cast<char const*>(salt), saltLength);
  seasoning += pepper;
  std::string password = text.ToUTF8();
  bool const done =
      algorithm == 1 && PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                                          reinterpret_cast<unsigned char const*>(seasoning.data()),
                                          static_cast<int>(seasoning.size()),
                                          static_cast<int>(std::max(iterations, kFewestRounds)), EVP_sha512(),
                                          static_cast<int>(out.mBytes.size()), out.mBytes.data()) == 1;
  SecureClear(password);
  SecureClear(seasoning);
  if (done) return 0;
  out.Clear();
  return kErrorNotPossible;
}

}  // namespace Velmar
