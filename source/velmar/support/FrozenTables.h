#pragma once

#include <cstddef>
#include <cstdint>

namespace Velmar {

// The character data that keys in files depend on. They are unpacked before any other global object is built,
// so everything that runs while the library loads can use them.
struct CharacterTables {
  std::uint8_t category[256][256];
  std::uint8_t digit[65536];  // 255: no decimal digit
  char16_t fold[65536];
  char16_t foldAll[65536];
  char16_t lower[65536];
  char16_t upper[65536];
};
extern CharacterTables const& gCharacterTables;

unsigned char const* GetPackedCollation() noexcept;
std::size_t Unpack(unsigned char const* packed, std::size_t size, void* to, std::size_t room);
// Values stored as all low bytes and then all high ones.
inline char16_t JoinHalves(unsigned char const* halves, std::size_t count, std::size_t i) noexcept {
  return static_cast<char16_t>(halves[i] | halves[count + i] << 8);
}

}  // namespace Velmar
