#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "support/Error.h"
#include "support/RefCounted.h"
#include "support/Streams.h"

namespace Velmar {

// Bytes in memory, or read through a window from a stream, which may be a file. Copies share what is large;
// those of a streamed one belong to the same thread, since they read from one stream. A read that passes the
// end fails.
class VELMAR_EXPORT ByteBuffer {
public:
  static constexpr std::uint32_t kUsualWindow = 1 << 20;

  ByteBuffer() = default;
  ByteBuffer(void const* bytes, std::size_t length) { static_cast<void>(Set(bytes, length)); }
  ByteBuffer(ByteBuffer const& other)
      : mBytes(other.mBytes),
        mStream(other.mStream),
        mSize(other.mSize),
        mContent(other.mContent),
        mWindowSize(other.mWindowSize) {}
  ByteBuffer(ByteBuffer&& other) noexcept { Swap(other); }
  ByteBuffer& operator=(ByteBuffer other) noexcept {
    Swap(other);
    return *this;
  }

  Error Set(void const* bytes, std::size_t length);
  Error Set(ByteBuffer const& other);
  Error Append(void const* bytes, std::size_t length);
  Error Get(std::uint64_t offset, std::size_t length, void* to) const;
  Error Reset(RefCountedObjPtr<SwapIStream> stream);  // takes it over, rewound
  // The whole of it into memory, which grows as it is read: a size may be a damaged one.
  Error LoadFromStream();
  Error GetWhole(std::string_view& bytes);  // the same; they stay as long as it does
  bool IsStreamed() const noexcept { return static_cast<bool>(mStream); }
  RefCountedObjPtr<SwapIStream> const& GetStream() const noexcept { return mStream; }
  std::uint64_t GetSize() const noexcept { return mSize; }
  // Copies have it, too, and each change gives a new one; 0 for an empty one.
  std::uint64_t GetContentNumber() const noexcept { return mContent; }

  // The bytes from an offset on: as many as the window holds, the rest at the end, null beyond it. They stay
  // until the next read.
  Error GetUnitPointer(std::uint64_t offset, unsigned char const*& bytes, std::uint32_t& available) const;
  // All bytes from an offset on, as many at a time as the window holds, for `Error visit(bytes, size)`, whose error ends it.
  template <class Visit>
  Error ForEachPart(Visit&& visit, std::uint64_t from = 0) const {
    for (std::uint64_t at = from; at < mSize;) {
      unsigned char const* bytes = nullptr;
      std::uint32_t available = 0;
      if (Error const error = GetUnitPointer(at, bytes, available); error != 0) return error;
      if (Error const error = visit(bytes, available); error != 0) return error;
      at += available;
    }
    return 0;
  }
  Error SetWindowSize(std::uint32_t size);
  friend bool operator==(ByteBuffer const& a, ByteBuffer const& b);

private:
  void NoteChange() noexcept;
  void Swap(ByteBuffer& other) noexcept {
    std::swap(mBytes, other.mBytes);
    std::swap(mStream, other.mStream);
    std::swap(mSize, other.mSize);
    std::swap(mContent, other.mContent);
    std::swap(mWindowSize, other.mWindowSize);
    std::swap(mWindow, other.mWindow);
    std::swap(mWindowOffset, other.mWindowOffset);
  }

  std::shared_ptr<std::string> mBytes;
  RefCountedObjPtr<SwapIStream> mStream;
  std::uint64_t mSize = 0;
  std::uint64_t mContent = 0;
  std::uint32_t mWindowSize = kUsualWindow;
  mutable std::string mWindow;
  mutable std::uint64_t mWindowOffset = 0;
};

}  // namespace Velmar
