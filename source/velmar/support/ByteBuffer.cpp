#include "support/ByteBuffer.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "support/Streams.h"

namespace Velmar {

void ByteBuffer::NoteChange() noexcept {
  static std::atomic<std::uint64_t> last = 0;
  mContent = last.fetch_add(1, std::memory_order_relaxed) + 1;
}

Error ByteBuffer::Set(void const* bytes, std::size_t length) {
  auto copy = std::make_shared<std::string>(static_cast<char const*>(bytes), length);  // they may be our own
  *this = ByteBuffer();
  mBytes = std::move(copy);
  mSize = length;
  NoteChange();
  return 0;
}

Error ByteBuffer::Set(ByteBuffer const& other) {
  *this = other;
  return 0;
}

Error ByteBuffer::Append(void const* bytes, std::size_t length) {
  if (Error const error = LoadFromStream(); error != 0) return error;
  if (!mBytes) {
    mBytes = std::make_shared<std::string>();
  } else if (mBytes.use_count() > 1) {
    mBytes = std::make_shared<std::string>(*mBytes);
  }
  mBytes->append(static_cast<char const*>(bytes), length);
  mSize = mBytes->size();
  NoteChange();
  return 0;
}

Error ByteBuffer::Reset(RefCountedObjPtr<SwapIStream> stream) {
  std::uint32_t const window = mWindowSize;
  *this = ByteBuffer();
  mWindowSize = window;
  if (!stream || !stream->Seek(0)) return kErrorOutOfMemory;
  mSize = stream->SizeOf();
  mStream = std::move(stream);
  NoteChange();
  return 0;
}

Error ByteBuffer::LoadFromStream() {
  if (!mStream) return 0;
  auto bytes = std::make_shared<std::string>();
  bytes->reserve(std::min<std::uint64_t>(mSize, 16 << 20));
  Error const error = ForEachPart([&](unsigned char const* part, std::uint32_t size) -> Error {
    bytes->append(reinterpret_cast<char const*>(part), size);
    return 0;
  });
  if (error != 0) return error;
  mBytes = std::move(bytes);
  mStream.reset();
  mWindow = std::string();
  return 0;
}

Error ByteBuffer::GetWhole(std::string_view& bytes) {
  bytes = {};
  Error const error = LoadFromStream();
  if (error == 0 && mBytes) bytes = *mBytes;
  return error;
}

Error ByteBuffer::Get(std::uint64_t offset, std::size_t length, void* to) const {
  if (offset > mSize || length > mSize - offset) return kErrorEndOfFile;
  constexpr std::size_t kLong = 4096;  // needs no window
  if (mStream && length >= kLong && (offset < mWindowOffset || offset >= mWindowOffset + mWindow.size())) {
    if (mStream->Seek(static_cast<std::int64_t>(offset)) && mStream->GetBytes(to, length)) return 0;
    mStream->ClearFailed();
    return kErrorReadWrite;
  }
  for (char* at = static_cast<char*>(to); length > 0;) {
    unsigned char const* part = nullptr;
    std::uint32_t available = 0;
    if (Error const error = GetUnitPointer(offset, part, available); error != 0) return error;
    std::size_t const count = std::min<std::size_t>(length, available);
    std::memcpy(at, part, count);
    at += count;
    offset += count;
    length -= count;
  }
  return 0;
}

Error ByteBuffer::GetUnitPointer(std::uint64_t offset, unsigned char const*& bytes,
                                 std::uint32_t& available) const {
  bytes = nullptr;
  available = 0;
  if (offset >= mSize) return 0;
  if (!mStream) {
    bytes = reinterpret_cast<unsigned char const*>(mBytes->data()) + offset;
    available = static_cast<std::uint32_t>(std::min<std::uint64_t>(mSize - offset, mWindowSize));
    return 0;
  }
  if (offset < mWindowOffset || offset >= mWindowOffset + mWindow.size()) {
    mWindow.resize(static_cast<std::size_t>(std::min<std::uint64_t>(mSize - offset, mWindowSize)));
    mWindowOffset = offset;
    if (!mStream->Seek(static_cast<std::int64_t>(offset)) ||
        !mStream->GetBytes(mWindow.data(), mWindow.size())) {
      mStream->ClearFailed();
      mWindow.clear();
      return kErrorReadWrite;
    }
  }
  bytes = reinterpret_cast<unsigned char const*>(mWindow.data()) + (offset - mWindowOffset);
  available = static_cast<std::uint32_t>(mWindowOffset + mWindow.size() - offset);
  return 0;
}

Error ByteBuffer::SetWindowSize(std::uint32_t size) {
  if (size == 0) return kErrorOutOfRange;
  mWindowSize = size;
  mWindow.clear();
  return 0;
}

VELMAR_EXPORT bool operator==(ByteBuffer const& a, ByteBuffer const& b) {
  if (a.mSize != b.mSize) return false;
  for (std::uint64_t offset = 0; offset < a.mSize;) {
    unsigned char const* partA = nullptr;
    unsigned char const* partB = nullptr;
    std::uint32_t availableA = 0;
    std::uint32_t availableB = 0;
    if (a.GetUnitPointer(offset, partA, availableA) != 0 || b.GetUnitPointer(offset, partB, availableB) != 0)
      return false;
    std::uint32_t const count = std::min(availableA, availableB);
    if (std::memcmp(partA, partB, count) != 0) return false;
    offset += count;
  }
  return true;
}

}  // namespace Velmar
