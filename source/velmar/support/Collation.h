#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "support/Locale.h"

struct USet;

namespace Velmar {

// Writes the sort key of a text in a language; see Collation.cpp for its bytes. `length` holds the room (at
// most 253) and then the bytes written. False when the key was cut short. Level 1 leaves out the accents.
bool MakeCollationKey(Locale::Type type, char16_t const* text, std::size_t count, unsigned char* out,
                      unsigned char& length, int level) noexcept;

// The sign of the order of the uncut keys.
int CompareCollation(Locale::Type type, std::u16string_view a, std::u16string_view b) noexcept;

// The same character by character and without accents, as formulas compare texts: "resume" is "résumé", but "ß" is
// not "ss".
int CompareCharacters(Locale::Type type, std::u16string_view a, std::u16string_view b) noexcept;

// The text with one character for each letter and its accents, where there is one.
std::u16string ComposeLetters(std::u16string_view text);
std::u16string DecomposeLetters(std::u16string_view text);  // each accent by itself

// Begins the library behind it all while there is memory: a part that begins without never works again.
void PrepareCharacterLibrary() noexcept;

// The characters that the frozen tables know. What a newer library knows beyond them must not change any stored key.
USet const* GetKnownCharacters() noexcept;

// The unit of the first level for each ASCII character that stands for itself alone, whatever surrounds it; 0 for others.
// Among such characters, texts are equal but for accents when their units are.
void GetPlainUnits(Locale::Type type, char16_t (&units)[128]) noexcept;

// Finds a text by the first level of its weights, and with whole characters at both ends: just what a search
// in an index finds.
class CollationPattern {
public:
  CollationPattern(Locale::Type type, std::u16string_view pattern);
  // How many units match from a place on; 0 for none.
  std::size_t Match(std::u16string_view text, std::size_t from) const noexcept;
  // The same for all texts that are equal in the language.
  std::size_t GetHash() const noexcept { return std::hash<std::u16string>()(mUnits); }

private:
  Locale::Type mType;
  std::u16string mUnits;
};

}  // namespace Velmar
