#include "support/FrozenTables.h"

#include <zlib.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

// The packed tables, as their maker left them.
#define EMBED(name, file)                                    \
  asm(".section .rodata\n.balign 16\n.hidden " #name "\n"    \
      ".hidden " #name "End\n.global " #name "\n" #name ":\n" \
      ".incbin \"" VELMAR_TABLES "/" file "\"\n"             \
      ".global " #name "End\n" #name "End:\n.byte 0\n.previous\n")

EMBED(velmarCharacterTables, "CharacterTables.bin");
EMBED(velmarCollationTables, "CollationTables.bin");

extern "C" {
__attribute__((visibility("hidden"))) extern unsigned char const velmarCharacterTables[];
__attribute__((visibility("hidden"))) extern unsigned char const velmarCharacterTablesEnd[];
__attribute__((visibility("hidden"))) extern unsigned char const velmarCollationTables[];
}

namespace Velmar {

std::size_t Unpack(unsigned char const* packed, std::size_t size, void* to, std::size_t room) {
  uLongf unpacked = room;
  if (uncompress(static_cast<Bytef*>(to), &unpacked, packed, size) != Z_OK) {
    std::fputs("The character tables of this library are damaged.\n", stderr);
    std::abort();
  }
  return unpacked;
}

void JoinHalves(unsigned char const* halves, char16_t* values, std::size_t count, char16_t const* base) noexcept {
  for (std::size_t i = 0; i < count; ++i) {
    values[i] = static_cast<char16_t>((halves[i] | halves[count + i] << 8) + (base ? base[i] : 0));
  }
}

CharacterTables const& GetCharacterTables() noexcept {
  static CharacterTables const* const tables = [] {
    constexpr std::size_t kCount = 65536;
    auto* const made = new CharacterTables;
    auto* const data = new unsigned char[kCount * 10];
    Unpack(velmarCharacterTables, static_cast<std::size_t>(velmarCharacterTablesEnd - velmarCharacterTables), data, kCount * 10);
    std::memcpy(made->category, data, kCount);
    std::memcpy(made->digit, data + kCount, kCount);
    char16_t* const values[] = {made->fold, made->foldAll, made->lower, made->upper};
    auto* const self = new char16_t[kCount];
    for (std::size_t c = 0; c < kCount; ++c) self[c] = static_cast<char16_t>(c);
    for (int i = 0; i < 4; ++i) JoinHalves(data + kCount * (2 + 2 * i), values[i], kCount, self);
    delete[] self;
    delete[] data;
    return made;
  }();
  return *tables;
}

unsigned char const* GetPackedCollation() noexcept { return velmarCollationTables; }

}  // namespace Velmar
