#pragma once

#include <cstddef>
#include <cstdint>

namespace Velmar {

// The character data that keys in files depend on, unpacked at first use and never freed.
struct CharacterTables {
  std::uint8_t category[256][256];
  std::uint8_t digit[65536];  // 255: no decimal digit
  char16_t fold[65536];
  char16_t foldAll[65536];
  char16_t lower[65536];
  char16_t upper[65536];
};
CharacterTables const& GetCharacterTables() noexcept;

unsigned char const* GetPackedCollation() noexcept;
std::size_t Unpack(unsigned char const* packed, std::size_t size, void* to, std::size_t room);
// Values stored as all low bytes and then all high ones, perhaps as differences to others.
void JoinHalves(unsigned char const* halves, char16_t* values, std::size_t count, char16_t const* base) noexcept;

}  // namespace Velmar
