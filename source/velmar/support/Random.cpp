#include "support/Random.h"

#include <openssl/rand.h>

namespace Velmar {

bool Random_Bytes(void* bytes, std::size_t count) noexcept {
  return RAND_bytes(static_cast<unsigned char*>(bytes), static_cast<int>(count)) == 1;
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
