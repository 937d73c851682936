#pragma once

#include "support/Unistring.h"

namespace Velmar {

// How a Japanese text is read, by the kinds that Furigana takes: 1 hiragana, 2 katakana, 3 Latin letters, 4
// katakana of half width, 5 Latin letters of half width; any other number hiragana, with all else as it is.
// Empty on a system without MeCab and its dictionary, which are loaded when a reading is first asked for.
unistring GetJapaneseReading(std::u16string_view text, int kind);

// With one sign of katakana in half width, which may take two units; others stay.
void AppendHalfWidth(unistring& out, char16_t c);

// Of katakana of half width.
unistring Romanise(std::u16string_view kana);

}  // namespace Velmar
