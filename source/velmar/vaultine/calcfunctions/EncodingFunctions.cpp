#include "support/Digest.h"
#include "support/Encoding.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"
#include "vaultine/calcfunctions/ValueBytes.h"

namespace Velmar {

namespace {

constexpr int kNoData = 2;
constexpr int kUnknownEncoding = 4;

// Layouts of Base64, by the number of the RFC that asks for them. All other numbers give one line.
enum Layout : std::int64_t { kMail = 1421, kMime = 2045, kOpenPGP = 4880 };

// CRC-24 as OpenPGP has it.
std::uint32_t AddToChecksum(std::uint32_t checksum, std::string_view bytes) {
  constexpr std::uint32_t kGenerator = 0x1864CFB;
  for (char const c : bytes) {
    checksum ^= std::uint32_t{static_cast<unsigned char>(c)} << 16;
    for (int i = 0; i < 8; ++i) checksum = checksum << 1 ^ (checksum & 0x800000 ? kGenerator : 0);
  }
  return checksum & 0xFFFFFF;
}

DBError EncodeBase64(DBArguments const& a, ByteBuffer const& bytes, std::int64_t layout) {
  Text& text = BeginText(a, bytes.GetSize() * 4 / 3 * 78 / 76 + 8);
  DBError error;
  if (layout != kMail && layout != kMime && layout != kOpenPGP) {
    AppendBase64(bytes, error, text);
    return error;
  }
  std::size_t const bytesInLine = layout == kMail ? 48 : 57;
  std::uint32_t checksum = 0xB704CE;
  std::string letters;
  auto const addLine = [&](std::string_view line) {
    static_cast<void>(ConversionUtils::ConvertToBase64(line, letters));  // never fails
    AppendWhole(text, unistring::FromASCII(letters + "\r\n"));
  };
  error = ForEachPiece(bytes, bytesInLine, [&](std::string_view line) {
    if (layout == kOpenPGP) checksum = AddToChecksum(checksum, line);
    addLine(line);
  });
  if (layout == kOpenPGP && bytes.GetSize() != 0) {
    char const value[] = {static_cast<char>(checksum >> 16), static_cast<char>(checksum >> 8),
                          static_cast<char>(checksum)};
    AppendWhole(text, u'=');
    addLine({value, sizeof value});
  }
  return error;
}

DBError Base64Encode(DBArguments const& a) {
  constexpr char16_t kReturnAndLineFeed = 0;
  ByteBuffer bytes;
  DBError const error = GetBytes(a, 0, bytes, kReturnAndLineFeed);
  return error == 0 ? EncodeBase64(a, bytes, kMime) : error;
}

DBError Base64EncodeRFC(DBArguments const& a) {
  std::int64_t const layout = std::abs(a.GetInteger(0));
  ByteBuffer bytes;
  DBError const error = GetBytes(a, 1, bytes);
  return error == 0 ? EncodeBase64(a, bytes, layout) : error;
}

DBError HexEncode(DBArguments const& a) {
  ByteBuffer bytes;
  if (DBError const error = GetBytes(a, 0, bytes); error != 0) return error;
  Text& text = BeginText(a, bytes.GetSize() * 2);
  return ForEachPiece(bytes, kPiece, [&](std::string_view piece) {
    AppendWhole(text, CRC::ConvertDataToBase16String(piece.data(), piece.size()));
  });
}

// To a file where a name is given, else to the text that the bytes are in UTF-8.
DBError UseDecoded(DBArguments const& a, DBError const& error, ByteBuffer const& bytes) {
  if (error != 0) return error;
  unistring const name = a.count > 1 ? a.GetText(1).AsUnistring() : unistring();
  return name.empty() ? SetDecodedText(a, bytes, Unicode::kUTF8, DecodedLines::kPairsAsReturns)
                      : SetFile(a, name, bytes);
}

DBError Base64Decode(DBArguments const& a) {
  ByteBuffer bytes;
  DBError const error = DecodeBase64(a.GetText(0), bytes);
  return UseDecoded(a, error, bytes);
}

DBError HexDecode(DBArguments const& a) {
  ByteBuffer bytes;
  DBError const error = DecodeHex(a.GetText(0), bytes);
  return UseDecoded(a, error, bytes);
}

DBError TextEncode(DBArguments const& a) {
  Unicode::Encoding const encoding = Unicode::GetEncodingFromIANAName(a.GetText(1).View());
  if (encoding == Unicode::kUnknown) return kUnknownEncoding;
  constexpr char16_t kLineEndings[] = {kLinesAsTheyAre, kLinesAsTheyAre, u'\r', u'\n', 0};
  std::int64_t const choice = a.GetInteger(2);
  unistring text = a.GetText(0).AsUnistring();
  text.ReplaceAllNewLines(choice > 0 && choice <= 4 ? kLineEndings[choice] : kLinesAsTheyAre);
  std::string bytes;
  if (!text.ConvertToStdString(bytes, encoding)) return kErrorEncoding;
  return SetFile(a, unistring(Unicode::GetEncodingIANAName(encoding) + u".txt"),
                 ByteBuffer(bytes.data(), bytes.size()));
}

// UTF-16 of a machine with the other order of bytes says so by its first character.
bool IsSwapped(ByteBuffer const& bytes) {
  unsigned char first[2] = {};
  return bytes.GetSize() >= sizeof first && bytes.Get(0, sizeof first, first) == 0 && first[0] == 0xFE &&
         first[1] == 0xFF;
}

DBError TextDecode(DBArguments const& a) {
  Unicode::Encoding encoding = Unicode::GetEncodingFromIANAName(a.GetText(1).View());
  if (encoding == Unicode::kUnknown) return kUnknownEncoding;
  if (a[0].IsEmpty()) return 0;
  ByteBuffer bytes;
  if (DBError const error = GetBytes(a, 0, bytes, u'\r'); error != 0) return error;
  if (encoding == Unicode::kUTF16 && IsSwapped(bytes)) encoding = Unicode::kUTF16BigEndian;
  return bytes.GetSize() == 0 ? DBError(kNoData)
                              : SetDecodedText(a, bytes, encoding, DecodedLines::kAsReturns);
}

constexpr DBFunctionInfo kEncodingFunctions[] = {
    {2303, "Base64Decode", kVarArgs, Base64Decode, {1, 2}},
    {2308, "HexDecode", kVarArgs, Guarded<HexDecode>, {1, 2}},
    {3207, "Base64Encode", kOneArg, Base64Encode},
    {3210, "HexEncode", kOneArg, Guarded<HexEncode>},
    {3506, "Base64EncodeRFC", kTwoArgs, Guarded<Base64EncodeRFC>},
    {3507, "TextDecode", kTwoArgs, Guarded<TextDecode>},
    {3802, "TextEncode", kThreeArgs, Guarded<TextEncode>},
};

}  // namespace

std::span<DBFunctionInfo const> const gEncodingFunctions = kEncodingFunctions;

}  // namespace Velmar
