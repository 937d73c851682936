#pragma once

#include <array>

#include "HBPosition.h"

namespace Velmar {

// Containers that keep any number of entries in a file, usually below a temporary node, under the serial keys
// 1, 2, 3 and so on. Each owns the node of its root key. Copies share it, and
// must not be used any more when one of them has gone, which deletes it.

// Keys, the newest eight of them in memory.
class VELMAR_EXPORT HBKeyStack {
public:
  HBKeyStack(HBPosition const& position, HBAbstractKey const& rootKey);
  HBKeyStack(HBKeyStack const&) = default;
  HBKeyStack& operator=(HBKeyStack const&) = default;
  virtual ~HBKeyStack() { mPosition.Delete(mRootKey); }
  virtual void Clear();

  void Push(HBAbstractKey const& key);
  bool Pop(HBAbstractKey& key);
  bool Top(HBAbstractKey& key);
  std::uint32_t Count() const noexcept { return mCount; }
  bool IsEmpty() const noexcept { return mCount == 0; }
  void Flush() { Flush(kMostCached); }

protected:
  static constexpr std::uint16_t kMostCached = 8;
  static constexpr std::uint16_t kBatch = 4;
  void Flush(std::uint16_t count);
  void LoadCache();

  HBPosition mPosition;
  HBKey<31> mRootKey;
  std::uint32_t mCount = 0;
  HBSerialKey<7> mNextKey{1};
  std::uint16_t mCached = 0;
  std::uint16_t mCacheIndex = 0;  // of the next free place in the ring
  std::array<HBKey<255>, kMostCached> mCache;
};

// The same keys, the oldest first.
class VELMAR_EXPORT HBKeyQueue : public HBKeyStack {
public:
  HBKeyQueue(HBPosition const& position, HBAbstractKey const& rootKey) : HBKeyStack(position, rootKey) {}
  void Clear() override;
  void EnQ(HBAbstractKey const& key) { Push(key); }
  bool DeQ(HBAbstractKey& key);
  bool Front(HBAbstractKey& key);

private:
  HBSerialKey<7> mFrontKey{1};
};

// Keys or bytes, each stored at once.
class VELMAR_EXPORT HBStack {
public:
  HBStack(HBPosition const& position, HBAbstractKey const& rootKey);
  HBStack(HBStack const&) = default;
  HBStack& operator=(HBStack const&) = default;
  virtual ~HBStack() { mPosition.Delete(mRootKey); }
  virtual void Clear();

  void Push(HBAbstractKey const& key) { Push(key.GetKeyString() + 1, static_cast<int>(key.Length())); }
  void Push(unsigned char const* data, int length);
  bool Pop(HBAbstractKey& key);
  bool Pop(unsigned char* buffer, std::uint32_t& size, std::uint32_t maxLen);
  bool Top(HBAbstractKey& key);
  bool Top(unsigned char* buffer, std::uint32_t& size, std::uint32_t maxLen);
  std::uint32_t Count() const noexcept { return mCount; }
  bool IsEmpty() const noexcept { return mCount == 0; }

protected:
  HBKey<255> Entry(HBAbstractKey const& number) const;

  HBPosition mPosition;
  HBKey<220> mRootKey;
  std::uint32_t mCount = 0;
  HBSerialKey<7> mNextKey{1};
};

// The same, the oldest first.
class VELMAR_EXPORT HBQueue : public HBStack {
public:
  HBQueue(HBPosition const& position, HBAbstractKey const& rootKey) : HBStack(position, rootKey) {}
  void Clear() override;
  void EnQ(HBAbstractKey const& key) { Push(key); }
  void EnQ(unsigned char const* data, int length) { Push(data, length); }
  bool DeQ(HBAbstractKey& key);
  bool DeQ(unsigned char* buffer, std::uint32_t& size, std::uint32_t maxLen);
  bool Front(HBAbstractKey& key);
  bool Front(unsigned char* buffer, std::uint32_t& size, std::uint32_t maxLen);

private:
  void DropFront();
  HBSerialKey<7> mFrontKey{1};
};

}  // namespace Velmar
