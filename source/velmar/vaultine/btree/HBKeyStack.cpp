#include "HBKeyStack.h"

#include <algorithm>

namespace Velmar {

// --- Keys with a cache -------------------------------------------------------------------------------------

HBKeyStack::HBKeyStack(HBPosition const& position, HBAbstractKey const& rootKey)
    : mPosition(position), mRootKey(rootKey) {
  mPosition.PutNode(mRootKey);
}

void HBKeyStack::Clear() {
  mCount = 0;
  mCached = mCacheIndex = 0;
  mNextKey = 1;
  mPosition.PutNode(mRootKey);
}

void HBKeyStack::Push(HBAbstractKey const& key) {
  if (mCached == kMostCached) Flush(kBatch);
  mCache[mCacheIndex] = key;
  mCacheIndex = (mCacheIndex + 1) % kMostCached;
  ++mCached;
  ++mCount;
}

// Stores the oldest entries of the cache.
void HBKeyStack::Flush(std::uint16_t count) {
  HBPosition root;
  root.SetAnchor(mPosition, mRootKey);
  for (count = std::min(count, mCached); count > 0; --count, --mCached) {
    root.Put(mNextKey, mCache[(mCacheIndex + kMostCached - mCached) % kMostCached]);
    mNextKey.IncrementSerialKey(1);
  }
}

void HBKeyStack::LoadCache() {
  HBPosition root;
  root.SetAnchor(mPosition, mRootKey);
  std::uint16_t const count = static_cast<std::uint16_t>(std::min<std::uint32_t>(mCount, kBatch));
  mCacheIndex = count;
  for (std::uint16_t i = count; i-- > 0; ++mCached) {
    mNextKey.DecrementSerialKey(1);
    root.Get(mNextKey, mCache[i], 255);
    root.Delete(mNextKey);
  }
}

bool HBKeyStack::Top(HBAbstractKey& key) {
  if (mCount == 0) return false;
  if (mCached == 0) LoadCache();
  key = mCache[(mCacheIndex + kMostCached - 1) % kMostCached];
  return true;
}

bool HBKeyStack::Pop(HBAbstractKey& key) {
  if (!Top(key)) return false;
  mCacheIndex = (mCacheIndex + kMostCached - 1) % kMostCached;
  --mCached;
  --mCount;
  return true;
}

void HBKeyQueue::Clear() {
  HBKeyStack::Clear();
  mFrontKey = 1;
}

bool HBKeyQueue::Front(HBAbstractKey& key) {
  if (mCount == 0) return false;
  if (mCount == mCached) {
    key = mCache[(mCacheIndex + kMostCached - mCached) % kMostCached];
    return true;
  }
  HBKey<40> entry(mRootKey);
  entry.Append(mFrontKey);
  mPosition.Get(entry, key);
  return true;
}

bool HBKeyQueue::DeQ(HBAbstractKey& key) {
  if (!Front(key)) return false;
  if (mCount == mCached) {
    --mCached;
  } else {
    HBKey<40> entry(mRootKey);
    entry.Append(mFrontKey);
    mPosition.Delete(entry);
    mFrontKey.IncrementSerialKey(1);
  }
  --mCount;
  return true;
}

// --- Keys and bytes without one ----------------------------------------------------------------------------

HBStack::HBStack(HBPosition const& position, HBAbstractKey const& rootKey)
    : mPosition(position), mRootKey(rootKey) {
  mPosition.PutNode(mRootKey);
}

void HBStack::Clear() {
  mCount = 0;
  mNextKey = 1;
  mPosition.PutNode(mRootKey);
}

HBKey<255> HBStack::Entry(HBAbstractKey const& number) const {
  HBKey<255> key(mRootKey);
  key.Append(number);
  return key;
}

void HBStack::Push(unsigned char const* data, int length) {
  mPosition.Put(Entry(mNextKey), data, static_cast<std::uint32_t>(length));
  mNextKey.IncrementSerialKey(1);
  ++mCount;
}

bool HBStack::Top(HBAbstractKey& key) {
  if (mCount == 0) return false;
  mPosition.Get(Entry(HBSerialKey<7>(mNextKey.GetValue() - 1)), key, 255);
  return true;
}

bool HBStack::Top(unsigned char* buffer, std::uint32_t& size, std::uint32_t maxLen) {
  if (mCount == 0) return false;
  mPosition.Get(Entry(HBSerialKey<7>(mNextKey.GetValue() - 1)), buffer, size, maxLen);
  return true;
}

bool HBStack::Pop(HBAbstractKey& key) {
  if (!Top(key)) return false;
  mNextKey.DecrementSerialKey(1);
  mPosition.Delete(Entry(mNextKey));
  --mCount;
  return true;
}

bool HBStack::Pop(unsigned char* buffer, std::uint32_t& size, std::uint32_t maxLen) {
  if (!Top(buffer, size, maxLen)) return false;
  mNextKey.DecrementSerialKey(1);
  mPosition.Delete(Entry(mNextKey));
  --mCount;
  return true;
}

void HBQueue::Clear() {
  HBStack::Clear();
  mFrontKey = 1;
}

void HBQueue::DropFront() {
  mPosition.Delete(Entry(mFrontKey));
  mFrontKey.IncrementSerialKey(1);
  --mCount;
}

bool HBQueue::Front(HBAbstractKey& key) {
  if (mCount == 0) return false;
  mPosition.Get(Entry(mFrontKey), key);
  return true;
}

bool HBQueue::Front(unsigned char* buffer, std::uint32_t& size, std::uint32_t maxLen) {
  if (mCount == 0) return false;
  mPosition.Get(Entry(mFrontKey), buffer, size, maxLen);
  return true;
}

bool HBQueue::DeQ(HBAbstractKey& key) {
  if (!Front(key)) return false;
  DropFront();
  return true;
}

bool HBQueue::DeQ(unsigned char* buffer, std::uint32_t& size, std::uint32_t maxLen) {
  if (!Front(buffer, size, maxLen)) return false;
  DropFront();
  return true;
}

}  // namespace Velmar
