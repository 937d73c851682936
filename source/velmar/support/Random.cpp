#include "support/Random.h"

#include <openssl/crypto.h>
#include <openssl/rand.h>
#include <sys/random.h>

#include <algorithm>

namespace Velmar {

namespace {

// By default OpenSSL ends with the process, before older static objects and other threads have written their encrypted files. Only whoever
// needs it first can prevent that.
struct KeepOpenSSL {
  KeepOpenSSL() { OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr); }
};
[[gnu::init_priority(101)]] KeepOpenSSL const sKeepOpenSSL;

}  // namespace

bool Random_Bytes(void* bytes, std::size_t count) noexcept {
  auto* to = static_cast<unsigned char*>(bytes);
  for (std::size_t done = 0; done < count;) {
    std::size_t const part = std::min<std::size_t>(count - done, 1 << 30);
    if (RAND_bytes(to + done, static_cast<int>(part)) != 1) return false;
    done += part;
  }
  return true;
}

bool Random::BytesOfSystem(void* bytes, std::size_t count) noexcept {
  return ::getrandom(bytes, count, 0) == static_cast<ssize_t>(count);
}

std::string UUniqueID::ConvertToHex(bool dashes) const {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string text;
  for (std::size_t i = 0; i < mBytes.size(); ++i) {
    if (dashes && (i == 4 || i == 6 || i == 8 || i == 10)) text += '-';
    text += kDigits[mBytes[i] >> 4];
    text += kDigits[mBytes[i] & 15];
  }
  return text;
}

}  // namespace Velmar
