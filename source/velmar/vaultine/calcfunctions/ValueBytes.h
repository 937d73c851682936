#pragma once

#include <string>
#include <string_view>

#include "support/ByteBuffer.h"
#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

// What functions that work on bytes begin and end with.

constexpr char16_t kLinesAsTheyAre = 0xFFFF;

// The content of a container, or a text in UTF-8; none of an empty value. Errors: 17 for half characters.
DBError GetBytes(DBArguments const& a, std::uint32_t index, ByteBuffer& bytes,
                 char16_t lineEnding = kLinesAsTheyAre);
DBError GetBytes(DBArguments const& a, std::uint32_t index, std::string& bytes,
                 char16_t lineEnding = kLinesAsTheyAre);

constexpr std::size_t kPiece = 65536;  // that is read at once, where no other size is needed

// Calls `use` with all bytes, one piece after the other. 65535: they can't be read.
template <class Use>
DBError ForEachPiece(ByteBuffer const& bytes, std::size_t most, Use&& use) {
  constexpr int kUnreadable = 65535;
  std::string piece;
  for (std::uint64_t at = 0; at < bytes.GetSize(); at += piece.size()) {
    piece.resize(static_cast<std::size_t>(std::min<std::uint64_t>(most, bytes.GetSize() - at)));
    if (bytes.Get(at, piece.size(), piece.data()) != 0) return kUnreadable;
    use(std::string_view(piece));
  }
  return 0;
}

// Make the first argument a file of this name, as a path list has it ("file:digest.data").
DBError SetFile(DBArguments const& a, unistring const& name, ByteBuffer const& bytes);
unistring GetFileName(DBBinaryData& container);

// The first argument's new text, empty and with room, to be written in place: it may be large.
Text& BeginText(DBArguments const& a, std::uint64_t room);
// Makes it the text that these bytes are. 17: they are none.
enum class DecodedLines { kAsTheyAre, kPairsAsReturns, kAsReturns };
DBError SetDecodedText(DBArguments const& a, ByteBuffer const& bytes, Unicode::Encoding encoding,
                       DecodedLines lines);

// The bytes that Base64 or hexadecimal digits stand for. Errors: 17.
DBError DecodeBase64(std::u16string_view text, ByteBuffer& bytes);
DBError DecodeHex(std::u16string_view text, ByteBuffer& bytes);
// As one line.
void AppendBase64(ByteBuffer const& bytes, DBError& error, Text& text);

}  // namespace Velmar
