#include "support/Streams.h"

#include <algorithm>
#include <vector>

#include "support/Digits.h"
#include "support/File.h"
#include "support/Scsu.h"
#include "support/Text.h"
#include "support/Unicode.h"
#include "support/WholeFile.h"
#include "support/WindowBuffer.h"

namespace Velmar {

// --- Writing -----------------------------------------------------------------------------------------------

SwapOStream& SwapOStream::PutLength(std::size_t length) {
  if (length <= 253) return Put(static_cast<std::uint8_t>(length));
  if (length <= 0xFFFF) return Put(std::uint8_t{254}).Put(static_cast<std::uint16_t>(length));
  return Put(std::uint8_t{255}).Put(static_cast<std::uint32_t>(length));
}

SwapOStream& SwapOStream::InternalSCSUCompress(std::u16string_view text) {
  std::string const bytes = SCSUCompressFromUnistring(text);
  return PutString(bytes.data(), bytes.size());
}

SwapOStream& SwapOStream::Put(TextBuffer const& text) { return InternalSCSUCompress(text.View()); }

// --- Reading -----------------------------------------------------------------------------------------------

std::uint32_t SwapIStream::GetLength() {
  std::uint8_t const first = GetByte();
  if (first == 254) return Get<std::uint16_t>();
  if (first == 255) return Get<std::uint32_t>();
  return first;
}

bool SwapIStream::GetKey(unsigned char* key, std::size_t room) {
  std::uint8_t const length = GetByte();
  key[0] = 0;
  if (HasFailed()) return false;
  if (length + 1u > room) {
    Skip(length);
    return false;
  }
  if (!GetBytes(key + 1, length)) return false;
  key[0] = length;
  return true;
}

// A length may lie: bytes are taken in pieces, so that nothing is reserved that the stream does not hold.
bool SwapIStream::GetString(std::string& bytes) {
  constexpr std::size_t kPiece = 65536;
  std::size_t left = GetLength();
  bytes.clear();
  while (left > 0 && !HasFailed()) {
    std::size_t const piece = std::min(left, kPiece);
    std::size_t const before = bytes.size();
    bytes.resize(before + piece);
    std::streamsize const got = mBuffer->sgetn(bytes.data() + before, static_cast<std::streamsize>(piece));
    bytes.resize(before + static_cast<std::size_t>(std::max<std::streamsize>(got, 0)));
    if (got != static_cast<std::streamsize>(piece)) SetFailed();
    left -= piece;
  }
  return !HasFailed();
}

template <class Take>
bool SwapIStream::ExpandText(Take&& take) {
  char bytes[512];
  char16_t units[2 * sizeof bytes];  // a byte gives at most a pair
  SCSUExpand expand;
  bool isLatin = true;  // until a first tag: each byte is then its character
  auto const isTag = [](unsigned char byte) {
    return byte < 0x20 && byte != 0 && byte != '\t' && byte != '\n' && byte != '\r';
  };
  for (std::size_t left = GetLength(); left > 0 && !HasFailed();) {
    std::size_t const piece = std::min(left, sizeof bytes);
    if (!GetBytes(bytes, piece)) break;
    std::size_t i = 0;
    while (isLatin && i < piece) {
      unsigned char const byte = static_cast<unsigned char>(bytes[i]);
      isLatin = !isTag(byte);
      if (isLatin) units[i++] = byte;
    }
    std::size_t count = i;
    for (; i < piece && !HasFailed(); ++i) {
      if (!expand.NextByte(static_cast<unsigned char>(bytes[i]))) SetFailed();
      while (expand.GetUnichar(units[count])) ++count;
    }
    take(std::u16string_view(units, count));
    left -= piece;
  }
  return !HasFailed();
}

bool SwapIStream::InternalSCSUExpand(unistring& text) {
  text.clear();
  return ExpandText([&](std::u16string_view units) { text += units; });
}

bool SwapIStream::Get(TextBuffer& text) {
  text.Reset();
  return ExpandText([&](std::u16string_view units) {
    if (text.Append(units) != 0) SetFailed();
  });
}

bool SwapIStream::Skip(std::size_t count) {
  char ignored[512];
  while (count > 0 && !HasFailed()) {
    std::size_t const piece = std::min(count, sizeof ignored);
    GetBytes(ignored, piece);
    count -= piece;
  }
  return !HasFailed();
}

void SwapIStream::PutBack() {
  if (mBuffer->sungetc() >= 0) return;
  // The byte before a buffer's present piece: formulas step back wherever they stand.
  std::int64_t const here = Tell();
  if (here <= 0 || !Seek(here - 1)) SetFailed();
}

bool SwapIStream::Seek(std::int64_t position) {
  if (mBuffer->pubseekpos(position, std::ios_base::in) == std::streampos(std::streamoff(-1))) SetFailed();
  return !HasFailed();
}

std::streambuf::pos_type BufferSwapIStream::Memory::seekoff(off_type offset, std::ios_base::seekdir from,
                                                            std::ios_base::openmode) {
  char* const start = from == std::ios_base::beg ? eback() : from == std::ios_base::cur ? gptr() : egptr();
  if (offset < eback() - start || offset > egptr() - start) return pos_type(off_type(-1));
  setg(eback(), start + offset, egptr());
  return gptr() - eback();
}

// --- Files -------------------------------------------------------------------------------------------------

class FileBackedIStream::Buffer : public WindowBuffer {
public:
  Buffer(File const& file, std::uint32_t window) : mFile(file), mWindow(std::max<std::uint32_t>(window, 1)) {}
  std::uint64_t SizeOf() const override {
    std::int64_t size = 0;
    return mFile.GetFileSize(size) == 0 ? static_cast<std::uint64_t>(size) : 0;
  }

protected:
  int_type underflow() override {
    std::uint64_t const next = GetNext();
    mBytes.resize(mWindow);  // many are opened and never read
    std::uint32_t count = 0;
    Error const error = mFile.Read(mBytes.data(), static_cast<std::uint32_t>(mBytes.size()),
                                   static_cast<std::int64_t>(next), count);
    if ((error != 0 && error != kErrorEndOfFile) || count == 0) {
      ShowNothing(next);
      return traits_type::eof();
    }
    Show(next, mBytes.data(), count, next);
    return traits_type::to_int_type(*gptr());
  }

private:
  File const& mFile;
  std::uint32_t const mWindow;
  std::vector<char> mBytes;
};

FileBackedIStream::FileBackedIStream(std::shared_ptr<File> file, std::uint32_t window)
    : SwapIStream(nullptr), mFile(std::move(file)), mWindow(std::make_unique<Buffer>(*mFile, window)) {
  SetBuffer(mWindow.get());
}
FileBackedIStream::~FileBackedIStream() = default;
std::uint64_t FileBackedIStream::SizeOf() const { return mWindow->SizeOf(); }

unifileostream::unifileostream(std::string const& path, Unicode::Encoding encoding)
    : mFile(path, std::ios::binary | std::ios::trunc), mEncoding(encoding) {
  *this << unistring(u"\uFEFF");
}

unifileostream& unifileostream::operator<<(unistring const& text) {
  std::string bytes;
  if (!text.ConvertToStdString(bytes, mEncoding)) mFile.setstate(std::ios::failbit);
  mFile << bytes;
  return *this;
}

unifileostream& unifileostream::operator<<(std::int64_t value) { return *this << ToDigits(value); }

unifileostream& unifileostream::Hex(std::uint64_t value) { return *this << ToHexDigits(value); }

bool unifileostream::Close() {
  mFile.close();
  return !mFile.fail();
}

unifileistream::unifileistream(std::string const& path, Unicode::Encoding encoding) {
  std::string bytes;
  mGood = ReadWholeFile(UniversalPath(unistring::FromUTF8(path)), bytes) == 0 &&
          mText.ConvertFromStdString(bytes, encoding);
  if (!mText.empty() && mText[0] == 0xFEFF) mAt = 1;
}

bool unifileistream::GetLine(unistring& line) {
  if (mAt >= mText.size()) return false;
  std::size_t const end = std::min(mText.find(u'\n', mAt), mText.size());
  line = mText.substr(mAt, end - mAt);
  mAt = end + 1;
  return true;
}

bool unifileistream::GetField(std::u16string_view& line, unistring& field) {
  if (line.data() == nullptr) return false;
  std::size_t const end = line.find(u' ');
  field = line.substr(0, end);
  line = end == line.npos ? std::u16string_view() : line.substr(end + 1);
  return true;
}

bool unifileistream::GetField(std::u16string_view& line, std::int64_t& value) {
  unistring field;
  if (!GetField(line, field) || !field.IsAnInteger()) return false;
  value = field.StringToNum();
  return true;
}

bool unifileistream::GetHexField(std::u16string_view& line, std::uint64_t& value) {
  unistring field;
  if (!GetField(line, field) || !field.IsAnInteger(16) || field.size() > 16) return false;
  value = 0;
  for (char16_t c : field) value = value << 4 | static_cast<std::uint64_t>(Unicode::DecodeHexNybble(c));
  return true;
}

}  // namespace Velmar
