#include "vaultine/calcfunctions/ValueBytes.h"

#include <array>

#include "support/Encoding.h"
#include "support/Encodings.h"
#include "support/Path.h"

namespace Velmar {

namespace {

// Keeps what a value gives to encoders.
class KeepBytes : public DBData::Encoder {
public:
  KeepBytes(ByteBuffer& bytes, char16_t lineEnding) noexcept : Encoder(lineEnding), mBytes(bytes) {}
  void operator()(DBError&, ByteBuffer const& bytes, DBData&) const override { mBytes = bytes; }

private:
  ByteBuffer& mBytes;
};

constexpr std::array<std::int8_t, 128> kBase64Values = [] {
  std::array<std::int8_t, 128> values{};
  values.fill(-1);
  constexpr std::string_view kLetters = ConversionUtils::kBase64Letters;
  for (std::size_t i = 0; i < kLetters.size(); ++i)
    values[static_cast<unsigned char>(kLetters[i])] = static_cast<std::int8_t>(i);
  return values;
}();

bool IsWhiteSpace(char16_t c) {
  Unicode::Category const category = Unicode::GetCategory(c);
  return (c >= 9 && c <= 13) || (category >= Unicode::kSpace && category <= Unicode::kParagraphSeparator);
}

}  // namespace

DBError GetBytes(DBArguments const& a, std::uint32_t index, ByteBuffer& bytes, char16_t lineEnding) {
  DBTempDataPtr unused;
  return unused->RunEncoder(a.GetFileUser(), a[index].GetData(a.GetFileUser()), KeepBytes(bytes, lineEnding),
                            DBBinaryData::kFormula);
}

DBError GetBytes(DBArguments const& a, std::uint32_t index, std::string& bytes, char16_t lineEnding) {
  ByteBuffer buffer;
  if (DBError const error = GetBytes(a, index, buffer, lineEnding); error != 0) return error;
  bytes.resize(buffer.GetSize());
  return bytes.empty() ? Error() : buffer.Get(0, bytes.size(), bytes.data());
}

DBError SetFile(DBArguments const& a, unistring const& name, ByteBuffer const& bytes) {
  a.Result().SetEmpty(kDataContainer);
  DBData& data = a.Result().EditData(a.GetFileUser());
  data.Clear(kDataContainer);
  DBError const error = data.GetBinaryData(true).LoadFromByteBuffer(bytes, name);
  a.Result().Update();
  return error;
}

unistring GetFileName(DBBinaryData& container) {
  ByteBuffer* name = nullptr;
  std::vector<UniversalPath> paths;
  if (container.GetData(QuadChar::kType_FNAM, name) != 0 || !ByteBufferToUniversalPathList(*name, paths) ||
      paths.empty())
    return {};
  return paths.front().GetName();
}

Text& BeginText(DBArguments const& a, std::uint64_t room) {
  a.Result().SetEmpty();
  a.Result().SetText(u"", a.GetFileUser());
  Text& text = a.EditText();
  text.Reserve(static_cast<std::uint32_t>(std::min<std::uint64_t>(room, DBArguments::kLongestText)));
  return text;
}

DBError SetDecodedText(DBArguments const& a, ByteBuffer const& bytes, Unicode::Encoding encoding,
                       DecodedLines lines) {
  std::string content(bytes.GetSize(), '\0');
  if (DBError const error = bytes.Get(0, content.size(), content.data()); !content.empty() && error != 0)
    return error;
  unistring text;
  if (!Decode(content, encoding, text)) return kErrorEncoding;
  // With which other programs begin their files. It is no letter of the first value.
  if (lines != DecodedLines::kAsTheyAre && text.starts_with(u'\uFEFF')) text.erase(0, 1);
  if (lines == DecodedLines::kPairsAsReturns) text.ReduceCRLFtoCR();
  if (lines == DecodedLines::kAsReturns) text.ReplaceAllNewLines(u'\r');
  BeginText(a, text.size()).Set(text);
  return 0;
}

// "=" ends the data. All other signs are passed over.
DBError DecodeBase64(std::u16string_view text, ByteBuffer& bytes) {
  std::string decoded;
  decoded.reserve(text.size() / 4 * 3 + 3);
  std::uint32_t bits = 0;
  int held = 0;
  for (char16_t const c : text) {
    if (c == u'=') {
      if (held == 1) return kErrorEncoding;
      if (held > 1) decoded += static_cast<char>(bits >> (held * 6 - 8));
      if (held > 2) decoded += static_cast<char>(bits >> 2);
      held = 0;
      break;
    }
    int const value = c < kBase64Values.size() ? kBase64Values[c] : -1;
    if (value < 0) continue;
    bits = bits << 6 | static_cast<std::uint32_t>(value);
    if (++held < 4) continue;
    for (int shift : {16, 8, 0}) decoded += static_cast<char>(bits >> shift);
    held = 0;
  }
  return held != 0 ? DBError(kErrorEncoding) : DBError(bytes.Set(decoded.data(), decoded.size()));
}

DBError DecodeHex(std::u16string_view text, ByteBuffer& bytes) {
  std::string decoded;
  decoded.reserve(text.size() / 2);
  int first = -1;
  for (char16_t const c : text) {
    int const value = Unicode::DecodeHexNybble(c);
    if (value < 0) {
      if (IsWhiteSpace(c)) continue;
      return kErrorEncoding;
    }
    if (first >= 0) decoded += static_cast<char>(first << 4 | value);
    first = first >= 0 ? -1 : value;
  }
  return first >= 0 ? DBError(kErrorEncoding) : DBError(bytes.Set(decoded.data(), decoded.size()));
}

void AppendBase64(ByteBuffer const& bytes, DBError& error, Text& text) {
  constexpr std::size_t kGroups = 3 * 16384;  // whole groups of letters
  std::string letters;
  error = ForEachPiece(bytes, kGroups, [&](std::string_view piece) {
    static_cast<void>(ConversionUtils::ConvertToBase64(piece, letters));  // never fails
    AppendWhole(text, unistring::FromASCII(letters));
  });
}

}  // namespace Velmar
