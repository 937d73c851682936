#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <type_traits>
#include <vector>

#include "HBKey.h"
#include "HSlotPos.h"
#include "support/BlobProxy.h"
#include "support/Unistring.h"

namespace Velmar {

class ByteBuffer;
class HBFile;
class HFrame;
class Task;
class TextBuffer;

// One place in the tree of one file: the anchor, whose children it walks, and the child where it stands.
// Pages change between two uses of it; the keys find the place again then.
struct HBAMSlot {
  // Where a position stands with respect to the node at its index.
  enum State : std::uint32_t { kOnNode = 0, kAfterNode = 1, kBeforeNode = 2 };

  HBFile* file = nullptr;
  HFrame* frameHint = nullptr;             // where the page was last seen; not a pin
  std::uint32_t currentPage = 0xFFFFFFFF;  // none yet
  HSlotPos current;                        // no level: to be found again by its key
  State state = kOnNode;
  bool nearby = false;         // the last search ended in the page where it had begun: so may the next
  bool anchorNearby = false;   // the same of the search for the anchor
  std::uint64_t modCount = 0;  // of the page when it was last looked at: unchanged, the place still holds
  std::uint16_t anchorLevel = HSlotPos::kNone;  // 0 is the root; no level: the whole place is invalid
  HBKey<255> anchorKey = KNull;                 // from the root
  HBKey<255> currentKey = KNull;                // from the anchor
};

// An in-place change of one stored value: reads it, changes it and writes it back under one lock.
class VELMAR_EXPORT HBTransformer {
public:
  HBTransformer(void* buffer, std::uint32_t capacity) : mBlob(buffer, capacity) {}
  virtual ~HBTransformer() = default;
  // Called with the value, if there is one, in the blob; says whether the blob is to be stored.
  virtual bool operator()(bool exists) { return exists; }
  virtual BlobProxy& Blob() { return mBlob; }

private:
  BlobProxy mBlob;
};

// How everything in a database file is read and written. A file is a tree of nodes under keys; a position is
// anchored at one node and works with keys relative to it. Values longer than 1000 bytes are stored in pieces
// below their node, which the value operations hide.
//
// A position belongs to one thread at a time, and copies are cheap. It holds no page and no lock between two
// calls. Storage operations on one that is not anchored in an open file do nothing and answer kNoNode or
// false.
class VELMAR_EXPORT HBPosition {
public:
  enum NodeState : std::uint32_t {
    kNoNode = 0,
    kLeafNode = 1,    // a value, perhaps of 0 bytes
    kBranchNode = 2,  // has children; long values too
  };

  HBPosition() noexcept = default;
  HBPosition(HBFile const* file, HBAbstractKey const& key);
  HBPosition(HBPosition const& from, HBAbstractKey const& key) { SetAnchor(from, key); }
  HBPosition(HBPosition const& from);
  HBPosition& operator=(HBPosition const& from);
  virtual ~HBPosition() = default;
  virtual void Disassociate();
  friend bool operator==(HBPosition const& a, HBPosition const& b) noexcept { return &a == &b; }

  void SetAnchorToRoot(HBFile const* file);
  void Invalidate();
  bool IsAssociated() const noexcept { return mHBType > 0; }
  bool IsLocalFile() const noexcept { return mHBType >= 5; }
  bool IsRemoteFile() const noexcept { return mHBType == 3; }
  std::int32_t GetHBType() const noexcept { return mHBType; }
  HBFile* GetFilePtr() const noexcept { return mHBType > 0 ? mSlot.file : nullptr; }
  bool IsValid(bool quick);
  bool SameAnchor(HBPosition const& other) const noexcept;
  HBKey<255> GetAnchorPath() const { return mHBType == 5 ? mSlot.anchorKey : HBKey<255>(KNull); }
  void GetAnchorPath(HBAbstractKey& path) const;
  HBKey<255> const& GetCurrentPath() const noexcept { return mSlot.currentKey; }
  HBAMSlot& GetSlot() noexcept { return mSlot; }
  HBAMSlot const& GetSlot() const noexcept { return mSlot; }

  // GetAnchor enters an existing node that can have children. SetAnchor does too, but makes the node when it
  // is missing and replaces one that holds a plain value, and only then answers true. PutAnchor always leaves
  // an empty node.
  bool GetAnchor(HBPosition const& from, HBAbstractKey const& key);
  bool GetAnchor(HBFile const* file, HBAbstractKey const& key);
  bool SetAnchor(HBPosition const& from, HBAbstractKey const& key);
  bool SetAnchor(HBFile const* file, HBAbstractKey const& key);
  void SetAnchor(HBPosition const& from);  // at the child where `from` stands
  struct KeyValue {
    HBAbstractKey const* key;
    std::string_view value;
  };
  void PutAnchor(HBPosition const& from, HBAbstractKey const& key);
  // With values below it, in the order of their keys: much faster than one by one.
  void PutAnchor(HBPosition const& from, HBAbstractKey const& key, std::vector<KeyValue> const& values);
  void PutAnchor(HBFile const* file, HBAbstractKey const& key);
  bool HoistAnchor();  // to the parent node

  bool NodeExists(HBAbstractKey const& key) { return Get(key) != kNoNode; }
  NodeState Get(HBAbstractKey const& key);
  // Appends the value to the blob. With nodeOnly a long value is left alone.
  NodeState Get(HBAbstractKey const& key, BlobProxy& value, bool nodeOnly = false);
  // A key that was stored as a value, cut to the room of `valueKey`, and to `maxLen` with the byte for its length if that
  // isn't 0. A damaged file may have anything in its place.
  NodeState Get(HBAbstractKey const& key, HBAbstractKey& valueKey, std::uint16_t maxLen = 0);
  NodeState Get(HBAbstractKey const& key, void* buffer, std::uint32_t& size, std::uint32_t maxLen);
  NodeState Get(HBAbstractKey const& key, unistring& text);
  NodeState Get(HBAbstractKey const& key, TextBuffer& text);

  void Put(HBAbstractKey const& key, BlobProxy& value, bool asLongValue = false,
           std::uint32_t maxLen = 0xFFFFFFFF);
  void Put(HBAbstractKey const& key, HBAbstractKey const& valueKey);
  void Put(HBAbstractKey const& key, void const* data, std::uint32_t length);
  void Put(HBAbstractKey const& key, unistring const& text);
  void Put(HBAbstractKey const& key, ByteBuffer const& bytes);
  // Several values as one change of the file, each short enough for one node.
  void Put(std::vector<KeyValue> const& values);
  void PutNode(HBAbstractKey const& key);  // an empty node without a value
  void PutNodeIfMissing(HBAbstractKey const& key);
  bool Delete(HBAbstractKey const& key);  // with everything below
  bool DeleteBelow();
  void Transform(HBAbstractKey const& key, HBTransformer& transformer);

  // Numbers are stored big-endian and read back only at their exact width.
  template <class T>
  void PutSwapped(HBAbstractKey const& key, T value);
  template <class T>
  bool GetSwapped(HBAbstractKey const& key, T& value);
  template <class T>
  bool GetNextSwapped(HBAbstractKey& key, T& value);
  template <class T>
  bool GetPrevSwapped(HBAbstractKey& key, T& value);

  // The children in key order. Each step gives the child's own sub-key.
  void GetBegin();
  void GetEnd();
  NodeState GetNext(HBAbstractKey& key, BlobProxy& value) { return Step(key, value, true); }
  NodeState GetPrev(HBAbstractKey& key, BlobProxy& value) { return Step(key, value, false); }
  NodeState GetNext(HBAbstractKey& key);
  NodeState GetPrev(HBAbstractKey& key);
  NodeState GetNext(HBAbstractKey& key, HBAbstractKey& valueKey, std::uint16_t maxLen = 0) {
    return Step(key, valueKey, maxLen, true);
  }
  NodeState GetPrev(HBAbstractKey& key, HBAbstractKey& valueKey, std::uint16_t maxLen = 0) {
    return Step(key, valueKey, maxLen, false);
  }
  NodeState GetNext(HBAbstractKey& key, void* buffer, std::uint32_t& size, std::uint32_t maxLen) {
    return Step(key, buffer, size, maxLen, true);
  }
  NodeState GetPrev(HBAbstractKey& key, void* buffer, std::uint32_t& size, std::uint32_t maxLen) {
    return Step(key, buffer, size, maxLen, false);
  }

  // Calls a function with each child's key and state, and its value where it lies. The function uses no
  // position of the file.
  template <class Visit>
  void VisitChildren(Visit&& visit) const {
    VisitChildren(&visit,
                  [](void* context, HBAbstractKey const& key, NodeState state, std::string_view value) {
                    (*static_cast<std::remove_reference_t<Visit>*>(context))(key, state, value);
                  });
  }

  // Appends all that lies below a child, as it is at this moment, in the form in which pages have it on the disk; see
  // HNode. Branches of more than `most` bytes are only noted. False when there is no such child.
  bool ReadTree(HBAbstractKey const& key, std::string& nodes, std::size_t most);
  // The reverse below this anchor: a node for each, with all that lies below it. Notes are passed over.
  void PutTrees(std::string_view nodes);

  // As SerializeSubTree, for what lies below this anchor.
  bool SerializeNode(unsigned char* buffer, std::uint32_t* used, std::uint32_t capacity, std::int16_t& depth);

  std::int64_t SizeOfBelow();  // the bytes of all values below
  bool ContentsIdentical(HBPosition const& other);
  // Makes the node `toKey` here equal to the node `fromKey` there, with everything below. When the source is
  // missing the destination is deleted, or with bit 0 of the mode left as an empty value.
  bool CopyFrom(HBPosition const& from, HBAbstractKey const& fromKey, HBAbstractKey const& toKey, int mode,
                Task* task);
  bool CopyFrom(HBPosition const& from, HBAbstractKey const& key, int mode, Task* task) {
    return CopyFrom(from, key, key, mode, task);
  }
  bool CopyFrom(HBPosition const& from, int mode, Task* task) {
    return CopyFrom(from, KNull, KNull, mode, task);
  }
  bool CopyFromAnchor(HBPosition const& from, int mode);
  bool ShallowCopyFrom(HBPosition const& from, HBAbstractKey const& key, int depth);

protected:
  bool IsLive() const noexcept;

private:
  using Visitor = void (*)(void* context, HBAbstractKey const& key, NodeState state, std::string_view value);
  void VisitChildren(void* context, Visitor visit) const;
  void TracePuts(std::vector<KeyValue> const& values) const;
  HBAMSlot SearchFromHere(HBAMSlot const& from) const noexcept;
  bool TakeAnchor(HBAMSlot& slot);
  bool Associate(HBFile* file);
  NodeState Step(HBAbstractKey& key, BlobProxy& value, bool forward);
  NodeState Step(HBAbstractKey& key, HBAbstractKey& valueKey, std::uint16_t maxLen, bool forward);
  NodeState Step(HBAbstractKey& key, void* buffer, std::uint32_t& size, std::uint32_t maxLen, bool forward);
  void PutLongValue(HBAbstractKey const& key, BlobProxy& value, std::uint32_t length);
  static bool IdenticalBelow(HBPosition& a, HBPosition& b, int depth);
  static void ShallowCopy(HBPosition& to, HBPosition const& from, HBAbstractKey const& key, int depth);

  HBAMSlot mSlot;
  std::int32_t mHBType = 0;  // of the file, 0 while there is none
};

// A position on a node of its own below the temporary root of a file, deleted with the position. Without a
// file it lies in the engine's temporary file.
class VELMAR_EXPORT HBTempPosition : public HBPosition {
public:
  HBTempPosition() : HBTempPosition(nullptr) {}
  explicit HBTempPosition(HBFile* file);
  HBTempPosition(HBTempPosition const& other)
      : HBTempPosition(other.GetFilePtr()) {}  // nodes are never shared
  HBTempPosition& operator=(HBTempPosition const&) = delete;
  ~HBTempPosition() override { RemoveNode(); }
  void Disassociate() override;

private:
  void CreateNode(HBFile* file);
  void RemoveNode();

  HBKey<15> mTempKey = KNull;
};

// --- Swapped numbers ---------------------------------------------------------------------------------------

namespace Internal {

template <std::size_t size>
using Bits =
    std::conditional_t<size == 1, std::uint8_t,
                       std::conditional_t<size == 2, std::uint16_t,
                                          std::conditional_t<size == 4, std::uint32_t, std::uint64_t>>>;

// Between a number and its big-endian bytes; the exchange is its own inverse.
template <class T>
T SwapBytes(T value) noexcept {
  auto bits = std::bit_cast<Bits<sizeof(T)>>(value);
  if constexpr (sizeof(T) == 2) bits = __builtin_bswap16(bits);
  if constexpr (sizeof(T) == 4) bits = __builtin_bswap32(bits);
  if constexpr (sizeof(T) == 8) bits = __builtin_bswap64(bits);
  return std::bit_cast<T>(bits);
}

// The bytes that a read found for a number, with room for one more than it has: longer values show
// themselves.
template <class T>
struct SwappedBytes {
  bool TakeTo(T& value, bool found) const noexcept {
    if (found) std::memcpy(&value, bytes, sizeof value);
    if (!found || size != sizeof value) return false;
    value = SwapBytes(value);
    return true;
  }
  unsigned char bytes[sizeof(T) + 1] = {};
  std::uint32_t size = 0;
};

}  // namespace Internal

template <class T>
void HBPosition::PutSwapped(HBAbstractKey const& key, T value) {
  static_assert(std::is_arithmetic_v<T> && sizeof(T) <= 8);
  value = Internal::SwapBytes(value);
  Put(key, &value, sizeof value);
}

template <class T>
bool HBPosition::GetSwapped(HBAbstractKey const& key, T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    std::uint8_t byte = 0;
    bool const found = GetSwapped(key, byte);
    value = byte != 0;
    return found;
  } else {
    Internal::SwappedBytes<T> read;
    return read.TakeTo(value, Get(key, read.bytes, read.size, sizeof read.bytes) != kNoNode);
  }
}

template <class T>
bool HBPosition::GetNextSwapped(HBAbstractKey& key, T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    std::uint8_t byte = 0;
    bool const found = GetNextSwapped(key, byte);
    value = byte != 0;
    return found;
  } else {
    Internal::SwappedBytes<T> read;
    return read.TakeTo(value, GetNext(key, read.bytes, read.size, sizeof read.bytes) == kLeafNode);
  }
}

template <class T>
bool HBPosition::GetPrevSwapped(HBAbstractKey& key, T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    std::uint8_t byte = 0;
    bool const found = GetPrevSwapped(key, byte);
    value = byte != 0;
    return found;
  } else {
    Internal::SwappedBytes<T> read;
    return read.TakeTo(value, GetPrev(key, read.bytes, read.size, sizeof read.bytes) == kLeafNode);
  }
}

}  // namespace Velmar
