#include "support/FrozenTables.h"

#include <zlib.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "support/TakeMemory.h"
#include "support/Unicode.h"

// The packed tables, as their maker left them.
#define EMBED(name, file)                               \
  asm(".section .rodata\n.balign 16\n.hidden " #name    \
      "\n"                                              \
      ".hidden " #name "End\n.global " #name "\n" #name \
      ":\n"                                             \
      ".incbin \"" VELMAR_TABLES "/" file               \
      "\"\n"                                            \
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
  uLongf unpacked = 0;
  int result = Z_OK;
  TakeMemory([&] {
    unpacked = room;
    result = uncompress(static_cast<Bytef*>(to), &unpacked, packed, size);
    return result != Z_MEM_ERROR;
  });
  if (result != Z_OK) {
    std::fputs("The character tables of this library are damaged.\n", stderr);
    std::abort();
  }
  return unpacked;
}

unsigned char const* GetPackedCollation() noexcept { return velmarCollationTables; }

namespace {

CharacterTables sCharacterTables;

struct UnpackTables {
  UnpackTables() {
    constexpr std::size_t kCount = 65536;
    auto const data = std::make_unique<unsigned char[]>(kCount * 10);
    auto const size = static_cast<std::size_t>(velmarCharacterTablesEnd - velmarCharacterTables);
    Unpack(velmarCharacterTables, size, data.get(), kCount * 10);
    std::memcpy(sCharacterTables.category, data.get(), kCount);
    std::memcpy(sCharacterTables.digit, data.get() + kCount, kCount);
    unsigned char const* halves = data.get() + 2 * kCount;
    for (char16_t* const values :
         {sCharacterTables.fold, sCharacterTables.foldAll, sCharacterTables.lower, sCharacterTables.upper}) {
      for (std::size_t c = 0; c < kCount; ++c) {
        values[c] = static_cast<char16_t>(c + JoinHalves(halves, kCount, c));
      }
      halves += 2 * kCount;
    }
  }
};
// Global objects elsewhere compare texts while they are built.
[[gnu::init_priority(101)]] UnpackTables const sUnpackTables;

}  // namespace

constinit CharacterTables const& gCharacterTables = sCharacterTables;

namespace Unicode {
constinit std::uint8_t const (*const gCategoryTable)[256] = sCharacterTables.category;
constinit char16_t const* const gFoldTable = sCharacterTables.fold;
}  // namespace Unicode

}  // namespace Velmar
