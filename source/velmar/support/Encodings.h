#pragma once

#include <string>
#include <string_view>

#include "support/Unicode.h"

namespace Velmar {

// Between texts and bytes. False for characters that the encoding lacks and for bytes that are invalid in it.
bool Encode(std::u16string_view text, Unicode::Encoding encoding, std::string& out);
bool Decode(std::string_view bytes, Unicode::Encoding encoding, std::u16string& out);
// Told to go on, they put U+FFFD in the place of each half pair and each invalid byte.
bool EncodeUTF8(std::u16string_view text, std::string& out, bool goOn);
bool DecodeUTF8(std::string_view bytes, std::u16string& out, bool goOn);
// The same into room for as many units as there are bytes. Returns their end, or null.
char16_t* DecodeUTF8(std::string_view bytes, char16_t* room, bool goOn);
void AppendCodePoint(std::u16string& text, std::uint32_t codePoint);

}  // namespace Velmar
