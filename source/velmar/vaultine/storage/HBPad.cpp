#include "vaultine/storage/HBPad.h"

#include <openssl/crypto.h>

#include <cstddef>

namespace Velmar {

HBPad::HBPad(std::uint32_t seed) noexcept : mSeed(seed * 2654435761u), mInitialSeed(seed) {
  std::uint32_t state = seed;
  for (unsigned char& byte : mTable) {
    state = state * 1664525u + 1013904223u;
    byte = static_cast<unsigned char>(state >> 24);
  }
}

HBPad::~HBPad() {
  OPENSSL_cleanse(mTable, sizeof mTable);
  mSeed = 0;
}

void HBPad::Toggle(unsigned char* block, std::uint32_t page) const noexcept {
  unsigned char const* const pad = GetPad(page);
  for (std::size_t i = 0; i < kBlock; ++i) block[i] = static_cast<unsigned char>(block[i] ^ pad[i]);
}

}  // namespace Velmar
