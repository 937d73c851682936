#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <ios>
#include <istream>
#include <locale>
#include <memory>
#include <ostream>
#include <sstream>
#include <streambuf>
#include <string>
#include <type_traits>

#include "support/RefCounted.h"
#include "support/Unicode.h"

namespace Velmar {

class File;
class HBAbstractKey;
class Text;
class TextBuffer;

// Streams of stored values. Numbers stand big-endian, coordinates as the bits of a double, and what has a
// length begins with it: one byte up to 253, else 254 and 16 bits, or 255 and 32 bits. A text is its
// compressed bytes, a key the byte of its length and its bytes. All of it is in files, and never changes.

// The unsigned number with the bits of a value.
template <class T>
using StreamBits =
    std::conditional_t<sizeof(T) == 1, std::uint8_t,
                       std::conditional_t<sizeof(T) == 2, std::uint16_t,
                                          std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>>>;

class VELMAR_EXPORT SwapOStream {
public:
  virtual ~SwapOStream() = default;

  template <class T>
  requires std::is_arithmetic_v<T> SwapOStream& Put(T value) {
    auto const bits = std::bit_cast<StreamBits<T>>(value);
    unsigned char bytes[sizeof(T)];
    for (std::size_t i = 0; i < sizeof(T); ++i) {
      bytes[i] = static_cast<unsigned char>(bits >> (8 * (sizeof(T) - 1 - i)));
    }
    return PutBytes(bytes, sizeof(T));
  }
  SwapOStream& PutBytes(void const* bytes, std::size_t count) {
    if (mBuffer->sputn(static_cast<char const*>(bytes), static_cast<std::streamsize>(count)) !=
        static_cast<std::streamsize>(count))
      mFailed = true;
    return *this;
  }
  SwapOStream& PutLength(std::size_t length);
  SwapOStream& PutString(void const* bytes, std::size_t count) {
    return PutLength(count).PutBytes(bytes, count);
  }
  SwapOStream& PutKey(unsigned char const* key) { return PutBytes(key, key[0] + 1u); }
  SwapOStream& InternalSCSUCompress(std::u16string_view text);
  SwapOStream& Put(unistring const& text) { return InternalSCSUCompress(text); }
  SwapOStream& Put(TextBuffer const& text);

  bool HasFailed() const noexcept { return mFailed; }
  void SetFailed() noexcept { mFailed = true; }
  void ClearFailed() noexcept { mFailed = false; }

protected:
  explicit SwapOStream(std::streambuf* buffer) noexcept : mBuffer(buffer) {}
  void SetBuffer(std::streambuf* buffer) noexcept { mBuffer = buffer; }

private:
  std::streambuf* mBuffer;
  bool mFailed = false;
};

// A read past the end sets a failure that stays until somebody looks; reading just the last byte does not.
class VELMAR_EXPORT SwapIStream : public RefCountedObj {
public:
  virtual std::uint64_t SizeOf() const = 0;  // of the whole value

  template <class T>
  requires std::is_arithmetic_v<T> SwapIStream& Get(T& value) {
    std::uint64_t bits = 0;
    for (std::size_t i = 0; i < sizeof(T); ++i) bits = bits << 8 | GetByte();
    if constexpr (std::is_same_v<T, bool>) {
      value = bits != 0;
    } else {
      value = std::bit_cast<T>(static_cast<StreamBits<T>>(bits));
    }
    return *this;
  }
  template <class T>
  T Get() {
    T value{};
    Get(value);
    return value;
  }
  unsigned char GetByte() {
    int const c = mBuffer->sbumpc();
    if (c < 0) mFailed = true;
    return c < 0 ? 0 : static_cast<unsigned char>(c);
  }
  bool GetBytes(void* to, std::size_t count) {
    if (mBuffer->sgetn(static_cast<char*>(to), static_cast<std::streamsize>(count)) !=
        static_cast<std::streamsize>(count))
      mFailed = true;
    return !mFailed;
  }
  int Peek() { return mBuffer->sgetc(); }  // below 0 at the end
  void PutBack();
  std::uint32_t GetLength();
  // False for a key longer than its room, which counts the length byte: it is stepped over, and the buffer
  // gets the empty key.
  bool GetKey(unsigned char* key, std::size_t room);
  bool GetString(std::string& bytes);
  bool InternalSCSUExpand(unistring& text);
  bool Get(unistring& text) { return InternalSCSUExpand(text); }
  bool Get(TextBuffer& text);
  bool SkipText() { return Skip(GetLength()); }
  bool Skip(std::size_t count);

  std::int64_t Tell() { return mBuffer->pubseekoff(0, std::ios_base::cur, std::ios_base::in); }
  bool Seek(std::int64_t position);

  bool HasFailed() const noexcept { return mFailed; }
  void SetFailed() noexcept { mFailed = true; }
  void ClearFailed() noexcept { mFailed = false; }

protected:
  explicit SwapIStream(std::streambuf* buffer) noexcept : mBuffer(buffer) {}
  void SetBuffer(std::streambuf* buffer) noexcept { mBuffer = buffer; }

private:
  // Hands the units of a compressed text to `take` in pieces, so that a damaged length reserves nothing.
  template <class Take>
  bool ExpandText(Take&& take);

  std::streambuf* mBuffer;
  bool mFailed = false;
};

// Base of the engine's stream buffers.
template <class Char>
class BasicStreamBufShim {
public:
  virtual ~BasicStreamBufShim() = default;
};

// Over bytes in memory, which must outlive it.
class VELMAR_EXPORT BufferSwapIStream : public SwapIStream {
public:
  BufferSwapIStream(void const* bytes, std::size_t size) noexcept
      : SwapIStream(&mMemory), mMemory(static_cast<char*>(const_cast<void*>(bytes)), size) {}
  std::uint64_t SizeOf() const override { return mMemory.Size(); }
  void Reset() noexcept {  // back to the start, as if new
    mMemory.Rewind();
    ClearFailed();
  }
  void Reset(void const* bytes, std::size_t size) noexcept {  // the same over other bytes
    mMemory = Memory(static_cast<char*>(const_cast<void*>(bytes)), size);
    ClearFailed();
  }

private:
  class Memory : public std::streambuf {
  public:
    Memory(char* bytes, std::size_t size) noexcept { setg(bytes, bytes, bytes + size); }
    std::size_t Size() const noexcept { return static_cast<std::size_t>(egptr() - eback()); }
    void Rewind() noexcept { setg(eback(), eback(), egptr()); }

  protected:
    pos_type seekoff(off_type offset, std::ios_base::seekdir from, std::ios_base::openmode) override;
    pos_type seekpos(pos_type position, std::ios_base::openmode mode) override {
      return seekoff(position, std::ios_base::beg, mode);
    }
  };
  Memory mMemory;
};

// Into a string that grows.
class VELMAR_EXPORT BufferSwapOStream : public SwapOStream {
public:
  BufferSwapOStream() noexcept : SwapOStream(&mMemory) {}
  std::string const& GetBytes() const noexcept { return mMemory.bytes; }
  std::string TakeBytes() noexcept { return std::move(mMemory.bytes); }

private:
  class Memory : public std::streambuf {
  public:
    std::string bytes;

  protected:
    int_type overflow(int_type c) override {
      bytes += static_cast<char>(c);
      return c;
    }
    std::streamsize xsputn(char const* from, std::streamsize count) override {
      bytes.append(from, static_cast<std::size_t>(count));
      return count;
    }
  };
  Memory mMemory;
};

// Reads a file on demand, a window at a time, and keeps it open.
class VELMAR_EXPORT FileBackedIStream : public SwapIStream {
public:
  FileBackedIStream(std::shared_ptr<File> file, std::uint32_t window);
  ~FileBackedIStream() override;
  std::uint64_t SizeOf() const override;
  std::shared_ptr<File> const& GetFile() const noexcept { return mFile; }

private:
  class Buffer;
  std::shared_ptr<File> const mFile;
  std::unique_ptr<Buffer> mWindow;
};
using FileSwapIStreamPersistent = FileBackedIStream;

// Words and numbers with blanks between them, whatever these mean in the numbers of the program's locale.
class WordReader : public std::istringstream {
public:
  explicit WordReader(std::string const& text) : std::istringstream(text) { imbue(std::locale::classic()); }
};

// Text files in a given encoding, with a mark character first: lines, and fields with one blank between them.
class VELMAR_EXPORT unifileostream {
public:
  unifileostream(std::string const& path, Unicode::Encoding encoding);
  unifileostream& operator<<(unistring const& text);
  unifileostream& operator<<(std::int64_t value);
  unifileostream& Hex(std::uint64_t value);
  unifileostream& EndLine() { return *this << unistring(u"\n"); }
  bool Close();  // false when something could not be written

private:
  std::ofstream mFile;
  Unicode::Encoding mEncoding;
};

class VELMAR_EXPORT unifileistream {
public:
  unifileistream(std::string const& path, Unicode::Encoding encoding);
  bool IsGood() const noexcept { return mGood; }
  bool GetLine(unistring& line);
  // The next field of a line that GetLine gave.
  static bool GetField(std::u16string_view& line, unistring& field);
  static bool GetField(std::u16string_view& line, std::int64_t& value);
  static bool GetHexField(std::u16string_view& line, std::uint64_t& value);

private:
  unistring mText;
  std::size_t mAt = 0;
  bool mGood = false;
};

}  // namespace Velmar
