#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

#include "support/Export.h"

namespace Velmar {

// The source or the target of a stored value: a caller's bytes, how many of them count, and a position where
// reading or writing goes on. Storage appends at the position; what does not fit is cut off.
class VELMAR_EXPORT BlobProxy {
public:
  BlobProxy(void* buffer, std::uint32_t capacity) noexcept
      : mPointer(static_cast<unsigned char*>(buffer)), mCapacity(capacity) {}
  // Over a value to be read.
  static BlobProxy Of(void const* data, std::uint32_t size) noexcept {
    BlobProxy proxy(const_cast<void*>(data), size);
    proxy.mSize = size;
    return proxy;
  }
  virtual ~BlobProxy() = default;
  virtual bool SetSize(std::uint32_t size) {  // false when it does not fit
    if (size > mCapacity) return false;
    mSize = size;
    return true;
  }

  std::uint32_t GetSize() const noexcept { return mSize; }
  std::uint32_t GetPosition() const noexcept { return mPosition; }
  void SetPosition(std::uint32_t position) noexcept { mPosition = std::min(position, mSize); }
  void Rewind() noexcept { mPosition = 0; }
  std::uint32_t GetRest() const noexcept { return mSize - mPosition; }

  void Append(void const* data, std::uint32_t count) {
    count = std::min(count, UINT32_MAX - mPosition);
    if (GetRest() < count && !SetSize(mPosition + count)) SetSize(mCapacity);
    count = std::min(count, mSize - mPosition);
    if (count) std::memcpy(mPointer + mPosition, data, count);
    mPosition += count;
  }
  // The next bytes, which are then used up.
  unsigned char const* Take(std::uint32_t count) noexcept {
    unsigned char const* const bytes = mPointer + mPosition;
    mPosition += std::min(count, GetRest());
    return bytes;
  }

protected:
  unsigned char* mPointer;
  std::uint32_t mSize = 0;
  std::uint32_t mCapacity;
  std::uint32_t mPosition = 0;
};

// Takes and gives nothing, for those who want the keys alone.
class VELMAR_EXPORT NullBlobProxy : public BlobProxy {
public:
  NullBlobProxy() noexcept : BlobProxy(nullptr, 0) {}
};

// A string with its length in the first byte, which follows the size.
class VELMAR_EXPORT PStringProxy : public BlobProxy {
public:
  // `room` counts the length byte too.
  PStringProxy(unsigned char* string, std::uint32_t size, std::uint32_t room) noexcept
      : BlobProxy(string + 1, std::min<std::uint32_t>(room ? room - 1 : 0, 255)) {
    if (room) SetSize(std::min(size, mCapacity));
  }
  bool SetSize(std::uint32_t size) override {
    if (!BlobProxy::SetSize(size)) return false;
    mPointer[-1] = static_cast<unsigned char>(size);
    return true;
  }
};

// Over a vector that grows with the value; its entries may be wider than a byte.
template <class T>
class VectorBlobProxy : public BlobProxy {
public:
  explicit VectorBlobProxy(std::vector<T>& vector) noexcept
      : BlobProxy(vector.data(), static_cast<std::uint32_t>(vector.size() * sizeof(T))), mVector(vector) {}
  bool SetSize(std::uint32_t size) override {
    mVector.resize((size + sizeof(T) - 1) / sizeof(T));
    mPointer = reinterpret_cast<unsigned char*>(mVector.data());
    mCapacity = static_cast<std::uint32_t>(mVector.size() * sizeof(T));
    mSize = size;
    return true;
  }

private:
  std::vector<T>& mVector;
};

}  // namespace Velmar
