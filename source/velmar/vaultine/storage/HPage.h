#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "HBKey.h"
#include "HSlotPos.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/HSlotMemory.h"

namespace Velmar {

// One sub-key of a search, with its first bytes as a number: most comparisons end there.
struct HSubKey {
  HSubKey() = default;
  explicit HSubKey(unsigned char const* raw) noexcept
      : bytes(raw + 1),
        length(raw[0]),
        rank(length           ? 1
             : raw[1] == 0xFF ? 2
                              : 0) {
    prefix = FirstBytes(bytes, length);
  }

  HSubKey(unsigned char const* key, std::uint32_t count) noexcept
      : bytes(key), prefix(FirstBytes(key, count)), length(static_cast<std::uint8_t>(count)), rank(1) {}

  // The first bytes alone, as slots keep them.
  std::uint32_t Start() const noexcept {
    return rank == 1 ? static_cast<std::uint32_t>(prefix >> 32) : rank == 0 ? 0 : 0xFFFFFFFF;
  }

  unsigned char const* bytes;  // for an empty sub-key its marker
  std::uint64_t prefix;
  std::uint8_t length;
  std::uint8_t rank;  // 0 the begin of a list, 1 any sub-key with bytes, 2 the end

private:
  // Most are short. Copied to memory and read from there as a number, their bytes would have to be waited for.
  static std::uint64_t FirstBytes(unsigned char const* from, std::uint32_t count) noexcept {
    if (count >= 8) return GetBig64(from);
    std::uint64_t number = 0;
    for (std::uint32_t i = 0; i < count; ++i) number |= std::uint64_t{from[i]} << (56 - 8 * i);
    return number;
  }
};

// The sub-keys of a key, ready for searching. Points into the key.
struct HSubKeys {
  static constexpr int kMost = 16;
  static constexpr std::uint32_t kLongest = 219;
  static constexpr std::uint32_t kLongestWithList = 253;  // of whole paths, which have 255 bytes at most
  explicit HSubKeys(HBAbstractKey const& key) noexcept { Add(key); }
  HSubKeys(HBAbstractKey const& anchor, HBAbstractKey const& key) noexcept {
    Add(anchor);
    Add(key);
    if (anchor.Length() + key.Length() > 255) possible = false;
  }

  // Whether nodes can stand under these: the begin and the end of a list are only to be looked for, and a
  // page takes no longer sub-keys.
  bool CanBeMade() const noexcept {
    for (int i = 0; i < count; ++i) {
      if (keys[i].length == 0 || keys[i].length > kLongest) return false;
    }
    return true;
  }
  // The same for a node with a list of its own, whose markers are keys below it.
  bool CanHaveList() const noexcept {
    std::uint32_t length = 0;
    for (int i = 0; i < count; ++i) length += keys[i].length + 1u;
    return count < kMost && length <= kLongestWithList && CanBeMade();
  }

  HSubKey keys[kMost];
  int count = 0;
  bool possible = true;  // neither too long nor too deep for the tree, nor nowhere, nor damaged

private:
  void Add(HBAbstractKey const& key) noexcept {
    unsigned char const* at = key.GetKeyString() + 1;
    for (unsigned char const* const end = at + key.Length(); at < end; at += at[0] ? at[0] + 1 : 2) {
      if (count == kMost || (at[0] | at[1]) == 0 || at[0] >= end - at) {
        possible = false;
        return;
      }
      keys[count++] = HSubKey(at);
    }
  }
};

// One node where it lies in a page.
class HNode {
public:
  static constexpr unsigned char kBegin =
      0x80;                                    // the first node of a list, when the list begins in this page
  static constexpr unsigned char kEnd = 0x40;  // the last one, when it ends here
  static constexpr unsigned char kChildren = 0x20;  // nodes at the next level belong to this one

  HNode() noexcept = default;
  explicit HNode(unsigned char const* at) noexcept : mAt(at) {}
  unsigned char const* Bytes() const noexcept { return mAt; }

  bool IsMarker() const noexcept { return mAt[0] >= 64; }
  bool IsBegin() const noexcept { return mAt[0] == kBegin; }
  bool IsEnd() const noexcept { return mAt[0] == kEnd; }
  bool HasChildren() const noexcept { return (mAt[0] & 0xE0) == kChildren; }

  // The sub-key's length and bytes; a marker node answers as the empty sub-key that it stands for.
  std::uint32_t KeyLength() const noexcept {
    if (IsMarker()) return 0;
    std::uint32_t const kind = mAt[0] >> 3 & 3;
    return kind == 3 ? mAt[1] : kind + 1;
  }
  unsigned char const* KeyBytes() const noexcept { return mAt + ((mAt[0] & 0x18) == 0x18 ? 2 : 1); }
  unsigned char EmptyKeyMarker() const noexcept { return IsMarker() ? (IsBegin() ? 0x01 : 0xFF) : mAt[2]; }
  void AppendKeyTo(HBAbstractKey& key) const noexcept;
  void GetKey(HBKey<255>& key) const noexcept {
    std::uint32_t const length = KeyLength();
    if (length != 0 && length < 255) {
      key.Set(KeyBytes(), static_cast<std::int32_t>(length));
    } else {
      key.Clear();
      AppendKeyTo(key);
    }
  }
  int Compare(HSubKey const& key) const noexcept;  // this node's sub-key with another
  std::uint32_t KeyStart() const noexcept;         // see HSubKey::Start

  std::uint32_t DataLength() const noexcept;
  unsigned char const* Data() const noexcept;
  std::uint32_t Size() const noexcept {
    if (IsMarker()) return 1;
    std::uint32_t const head = 1 + KeyPartLength();
    std::uint32_t const code = mAt[0] & 7;
    if (code < 6) return head + kLengths[code];
    return code == 6 ? head + 1 + mAt[head] : head + 2 + GetBig16(mAt + head);
  }
  // The size, or 0 when the node does not end within `room` bytes. Reads nothing beyond them.
  std::uint32_t CheckedSize(std::uint32_t room) const noexcept;

  static std::uint32_t SizeFor(std::uint32_t keyLength, std::uint32_t dataLength) noexcept;
  // Writes a node without children; returns its end. Beside its sub-key and its data it takes at most kMostHead bytes.
  static constexpr std::uint32_t kMostHead = 5;
  static unsigned char* Write(unsigned char* to, unsigned char const* key, std::uint32_t keyLength,
                              void const* data, std::uint32_t dataLength) noexcept;
  static unsigned char* Write(unsigned char* to, HSubKey const& key, void const* data,
                              std::uint32_t dataLength) noexcept {
    return Write(to, key.bytes, key.length, data, dataLength);
  }
  static void AppendTo(std::string& nodes, HSubKey const& key, std::string_view data) {
    std::size_t const begin = nodes.size();
    nodes.resize(begin + SizeFor(key.length, static_cast<std::uint32_t>(data.size())));
    Write(reinterpret_cast<unsigned char*>(nodes.data()) + begin, key, data.data(),
          static_cast<std::uint32_t>(data.size()));
  }

  // A node with a list below it: what is appended from here on belongs to that, until it is closed.
  static void OpenList(std::string& nodes, HSubKey const& key) {
    std::size_t const begin = nodes.size();
    AppendTo(nodes, key, {});
    nodes[begin] = static_cast<char>(nodes[begin] | kChildren);
    nodes.push_back(static_cast<char>(kBegin));
  }
  static void CloseList(std::string& nodes) { nodes.push_back(static_cast<char>(kEnd)); }

  // Nodes outside of pages stand one behind the other, each before what lies below it. A note stands there for a node that is
  // not at hand, or is to go: it says that it has children, and none follow.
  std::string_view GetBytes(std::size_t size) const noexcept {
    return {reinterpret_cast<char const*>(mAt), size};
  }
  static bool IsNote(unsigned char const* at, std::size_t room) noexcept {
    if (!HNode(at).HasChildren()) return false;
    std::uint32_t const size = HNode(at).Size();
    return size == room || at[size] != kBegin;
  }
  static std::uint32_t SizeOfTree(unsigned char const* at, std::size_t room) noexcept {
    std::uint32_t size = HNode(at).Size();
    if (!HNode(at).HasChildren() || IsNote(at, room)) return size;
    for (int depth = 0;;) {
      HNode const node(at + size);
      size += node.Size();
      if (node.IsBegin()) ++depth;
      if (node.IsEnd() && --depth == 0) return size;
    }
  }

  // The same for bytes that end anywhere, even amid a tree: 0 then.
  static std::uint32_t SizeOfWholeTree(unsigned char const* at, std::uint32_t room) noexcept {
    std::uint32_t size = 0;
    for (int depth = 0; size < room;) {
      HNode const node(at + size);
      bool const isOpen = node.HasChildren();
      size += node.Size() + isOpen;  // the list begins behind it
      depth += isOpen ? 1 : node.IsEnd() ? -1 : 0;
      if (depth == 0) return size;
    }
    return 0;
  }

private:
  static constexpr std::uint8_t kLengths[8] = {0, 1, 2, 4, 6, 8, 0, 0};
  std::uint32_t KeyPartLength() const noexcept {
    std::uint32_t const kind = mAt[0] >> 3 & 3;
    return kind != 3 ? kind + 1 : mAt[1] ? mAt[1] + 1u : 2;
  }
  unsigned char const* mAt = nullptr;
};

inline std::uint32_t HNode::DataLength() const noexcept {
  if (IsMarker()) return 0;
  std::uint32_t const code = mAt[0] & 7;
  if (code < 6) return kLengths[code];
  unsigned char const* const length = mAt + 1 + KeyPartLength();
  return code == 6 ? length[0] : GetBig16(length);
}

inline unsigned char const* HNode::Data() const noexcept {
  if (IsMarker()) return mAt + 1;
  std::uint32_t const code = mAt[0] & 7;
  return mAt + 1 + KeyPartLength() + (code < 6 ? 0 : code - 5);
}

inline int HNode::Compare(HSubKey const& key) const noexcept {
  std::uint32_t const length = KeyLength();
  if (length == 0 || key.length == 0) return (length ? 1 : EmptyKeyMarker() == 0xFF ? 2 : 0) - key.rank;
  unsigned char const* const bytes = KeyBytes();
  // Page images end with room for such a read.
  std::uint64_t prefix = GetBig64(bytes);
  if (length < 8) prefix &= ~std::uint64_t{0} << (64 - 8 * length);
  if (prefix != key.prefix) return prefix < key.prefix ? -1 : 1;
  if (length > 8 && key.length > 8) {
    int const order = std::memcmp(bytes + 8, key.bytes + 8, std::min<std::uint32_t>(length, key.length) - 8);
    if (order) return order;
  }
  return static_cast<int>(length) - key.length;
}

// A node to be written that has a value and no children.
struct HLeaf {
  std::uint32_t Size() const noexcept { return HNode::SizeFor(key.length, length); }
  HSubKey key;
  void const* data;
  std::uint32_t length;
};

inline std::uint32_t HNode::KeyStart() const noexcept {
  std::uint32_t const length = KeyLength();
  if (length == 0) return EmptyKeyMarker() == 0xFF ? 0xFFFFFFFF : 0;
  std::uint32_t const start = GetBig32(KeyBytes());
  return length < 4 ? start & ~std::uint32_t{0} << (32 - 8 * length) : start;
}

// One page of a file's tree in memory. A data page (level 0) holds a run of the file's nodes in key order,
// with the ancestors of its first node in front; an index page holds the first key of each page below it,
// with that page's number. The slot matrix tells the order of the nodes, level by level; their bytes lie as
// they came.
//
// No lock of its own: whoever changes a page has its file's storage lock or the frame's lock.
class HPage {
public:
  static constexpr std::uint32_t kBlockSize = 4096;
  static constexpr std::uint32_t kHeaderSize = 20;
  static constexpr int kMostLevels = 16;
  static constexpr std::uint16_t kFreeLevel = 0xFFFF;

  // `spare` gives room for a page that has outgrown its block and waits to be split.
  explicit HPage(std::uint32_t spare = 0);
  ~HPage() { ReleaseSlots(); }
  HPage(HPage const&) = delete;
  HPage& operator=(HPage const&) = delete;

  // A page with all that belongs to it in one piece of memory of kRoom bytes, which the caller provides and
  // which must be aligned to 64.
  static constexpr std::uint32_t kRoom = 6144;
  static constexpr std::uint32_t kRoomToOutgrow = 512;
  static HPage* PlaceIn(unsigned char* room) noexcept;
  // The slots of many small nodes find no room there, and take memory of their own. How much all such pages have.
  static std::size_t GetSlotMemory() noexcept { return sSlotMemory.load(std::memory_order_relaxed); }
  bool HasOwnSlots() const noexcept { return mOwnSlots != nullptr; }
  // Brings in what a search reads first. The page may be in use by others.
  void Prefetch() const noexcept {
    char const* const begin = reinterpret_cast<char const*>(this);
    for (int i = 0; i < 8; ++i) __builtin_prefetch(begin + 64 * i);
  }
  // A search among all nodes of a level, for who goes through many pages side by side. Each call goes on until it would have
  // to wait for the memory, which it has asked by then. It finds nothing, since others may change the page between two calls:
  // it only makes the search that follows a short one.
  struct Ahead {
    enum State : std::uint8_t { kNew, kHasSlots, kHasNode, kDone } state = kNew;
    std::uint32_t low = 0;
    std::uint32_t high = 0;
  };
  void SearchAhead(HSubKey const& key, int level, Ahead& search) const noexcept;

  // What a new node will be written to.
  void PrefetchEnd() const noexcept {
    __builtin_prefetch(Area() + mEnd, 1);
    __builtin_prefetch(Area() + mEnd + 64, 1);
  }
  void PrefetchNode(int level, std::uint32_t index) const noexcept {
    if (index >= CountOf(level)) return;
    unsigned char const* const node = Area() + mSlots[mStart[level] + index].offset;
    __builtin_prefetch(node);
    __builtin_prefetch(node + 64);
  }

  unsigned char* GetImage() noexcept { return mImage; }
  unsigned char const* GetImage() const noexcept { return mImage; }

  // A flush takes a page as it is at one moment, and converts it later. Until then the page is marked, and
  // whoever changes it copies it first: each member that changes something begins with BeforeChange.
  void AwaitFlush() const noexcept { mFlushMark.store(kAwaitsFlush, std::memory_order_release); }
  bool AwaitsFlush() const noexcept { return mFlushMark.load(std::memory_order_relaxed) == kAwaitsFlush; }
  void BeforeChange() const noexcept {
    if (mFlushMark.load(std::memory_order_acquire) != kNotMarked) [[unlikely]]
      CopyForFlush();
  }
  // True for the one thread that is to convert the page, and then tells when it has.
  bool BeginCopy() const noexcept {
    std::uint8_t awaits = kAwaitsFlush;
    return mFlushMark.compare_exchange_strong(awaits, kBeingCopied, std::memory_order_acquire);
  }
  bool IsBeingCopied() const noexcept { return mFlushMark.load(std::memory_order_acquire) == kBeingCopied; }
  void EndCopy() const noexcept { mFlushMark.store(kNotMarked, std::memory_order_release); }

  std::uint64_t GetModificationCount() const noexcept { return mModCount; }
  void SetModificationCount(std::uint64_t count) noexcept {
    BeforeChange();
    mModCount = count;
  }
  // The same of a page in its form for the disk.
  static std::uint64_t GetModificationCount(unsigned char const* block) noexcept {
    return std::uint64_t{GetBig32(block)} << 32 | GetBig32(block + 16);
  }
  std::uint32_t GetPreviousPage() const noexcept { return mPrevious; }
  void SetPreviousPage(std::uint32_t page) noexcept {
    BeforeChange();
    mPrevious = page;
  }
  std::uint32_t GetNextPage() const noexcept { return mNext; }
  void SetNextPage(std::uint32_t page) noexcept {
    BeforeChange();
    mNext = page;
  }
  std::uint16_t GetLevel() const noexcept { return mLevel; }
  void SetLevel(std::uint16_t level) noexcept {
    BeforeChange();
    mLevel = level;
  }
  bool IsIndex() const noexcept { return mLevel != 0; }
  bool IsFree() const noexcept { return mLevel == kFreeLevel; }
  void MarkFree() noexcept { SetLevel(kFreeLevel); }
  std::int32_t GetFreeSpace() const noexcept { return mFreeSpace; }  // below 0 while it waits to be split
  void SetFreeSpace(std::int32_t bytes) noexcept {
    BeforeChange();
    mFreeSpace = bytes;
  }
  std::uint32_t GetNodeAreaSize() const noexcept { return mNodeAreaSize; }
  void SetNodeAreaSize(std::uint16_t size) noexcept { mNodeAreaSize = size; }
  std::int32_t UsedBytes() const noexcept { return mNodeAreaSize - mFreeSpace; }

  void FormatEmpty() noexcept;  // an empty data page without neighbours

  // Between the block of a file and this form. FromDiskFmt fails on damaged nodes; told to repair, it keeps
  // those before them. The header alone makes no whole page.
  void HeaderFromDisk() noexcept;
  bool FromDiskFmt(bool repair);
  bool IsWhole() const noexcept { return mIsWhole; }  // no nodes were left out
  void ToDiskFmt(unsigned char* block) const noexcept;

  [[nodiscard]] bool CopyNodes(HPage const& source);  // false for a damaged page
  // Shares out the nodes of another page: those up to and with a leaf here, the others into `right`, behind
  // copies of their ancestors. False for a damaged page.
  [[nodiscard]] bool TakeParts(HPage const& source, HSlotPos lastLeft, HPage& right);
  // Whether nothing follows a gap but the ends of the lists around it; `index` is that of the first of these.
  bool OnlyEndsFollow(HSlotPos parent, std::uint32_t index) const noexcept;
  // Moves these ends to an empty page, behind copies of the gap's ancestors, so that the gap is there.
  void MoveEndsTo(HPage& next, HSlotPos parent);
  // Appends the nodes of the next page; ancestors that both hold become one node again.
  void AppendPage(HPage const& next);

  // Finding the way. Positions that lead out of the page have no level.
  int MaxLevel() const noexcept;
  std::uint32_t CountOf(int level) const noexcept { return mStart[level + 1] - mStart[level]; }
  std::uint32_t GetOffset(HSlotPos pos) const noexcept { return Slot(pos).offset; }  // in the node area
  HNode GetNode(HSlotPos pos) const noexcept { return HNode(Area() + Slot(pos).offset); }
  // The children of a node: from the first index up to, but not with, the end.
  struct Range {
    std::uint32_t first;
    std::uint32_t end;
    bool IsEmpty() const noexcept { return first == end; }
  };
  Range GetChildRange(HSlotPos pos) const noexcept {
    if (pos.level == 0) return {0, CountOf(1)};
    return {FirstChildOf(pos.level, pos.index), FirstChildOf(pos.level, pos.index + 1u)};
  }
  std::int32_t BytesOf(int level, Range range) const noexcept;  // without the nodes below
  HSlotPos GetParent(HSlotPos pos) const noexcept;
  HSlotPos FirstLeafBelow(HSlotPos pos) const noexcept;
  HSlotPos LastLeafBelow(HSlotPos pos) const noexcept;
  HSlotPos NextLeaf(HSlotPos pos) const noexcept;
  HSlotPos PrevLeaf(HSlotPos pos) const noexcept;
  bool HasSingleLeaf() const noexcept { return !NextLeaf(FirstLeafBelow({0, 0})); }
  // Whether a node's list of children began in an earlier page, or goes on in the next.
  bool ContinuedFromPrevious(HSlotPos pos) const noexcept;
  bool ContinuesToNext(HSlotPos pos) const noexcept;

  // From the root, or without the sub-keys of the levels above.
  void GetKeyOfSlot(HSlotPos pos, HBAbstractKey& key, int above = 0) const noexcept;
  void GetFirstKey(HBAbstractKey& key) const noexcept { GetKeyOfSlot(FirstLeafBelow({0, 0}), key); }
  void GetLastKey(HBAbstractKey& key) const noexcept { GetKeyOfSlot(LastLeafBelow({0, 0}), key); }

  // The place of a sub-key among nodes of one level; not found, where it would stand.
  bool SearchLevel(HSubKey const& key, int level, Range range, std::uint32_t& index) const noexcept;
  // The same among few nodes, for a sub-key of up to four bytes; the end of the range when it is missing.
  std::uint32_t FindShortKey(HSubKey const& key, int level, Range range) const noexcept {
    HSlot const* const slots = &mSlots[mStart[level]];
    std::uint32_t const start = key.Start();
    std::uint32_t index = range.first;
    while (index < range.end && !(slots[index].keyStart == start && slots[index].keyLength == key.length))
      ++index;
    return index;
  }
  // In an index page: the last entry whose key does not lie behind the given one.
  HSlotPos FindEntry(HSubKeys const& key) const noexcept;
  std::uint32_t GetEntryPage(HSlotPos entry) const noexcept { return GetBig32(GetNode(entry).Data()); }
  void SetEntryPage(HSlotPos entry, std::uint32_t page) noexcept;
  // An entry for a node itself becomes one for the begin of its list, so that others can stand below the
  // node.
  void MakePathNode(HSlotPos entry);

  // Changing nodes. Room is the caller's care: what does not fit is not to be asked for.
  bool HasRoom(std::int32_t bytes) const noexcept { return bytes <= mFreeSpace; }
  bool MayOutgrow(std::int32_t bytes) const noexcept {
    return bytes <= mFreeSpace + static_cast<std::int32_t>(mCapacity) - mNodeAreaSize;
  }
  void InsertNode(HSlotPos parent, std::uint32_t index, HSubKey const& key, void const* data,
                  std::uint32_t dataLength);
  // Nodes with all that lies below them, in the order of the disk: those between the markers of a node's list, and such as
  // new children in front of another one.
  void AppendListTo(std::string& nodes, HSlotPos parent) const;
  // What that appends, where it lies, when it lies in this order and the list is surely whole; else nothing.
  std::string_view GetListInPlace(HSlotPos parent) const noexcept;
  // The same for nodes of one list, from a position on, with all that lies below them: as many as follow each other and take no
  // more than so many bytes. The position moves behind them.
  std::string_view GetTreesInPlace(HSlotPos& pos, std::size_t most) const noexcept;
  void InsertTree(HSlotPos parent, std::uint32_t index, std::string_view nodes) {
    InsertTrees(parent, index, nodes, nodes.size());
  }
  // The first of them, as many as take no more than so many bytes. Answers how many bytes these are.
  std::size_t InsertTrees(HSlotPos parent, std::uint32_t index, std::string_view nodes, std::size_t most);
  // A list of children: its two markers, and between them the leaves, in their order.
  void AddHierarchy(HSlotPos parent, std::span<HLeaf const> leaves = {});
  void ReplaceData(HSlotPos pos, void const* data, std::uint32_t dataLength);
  // One marker of a list, for a page that is made up of what is left of others: OpenLevel puts the begin before all nodes
  // of a level, CloseLevel the end behind them. A level without anything to stand below stays as it is. False without
  // room.
  bool InsertHierarchyNode(HSlotPos parent, std::uint32_t index, unsigned char marker);
  bool OpenLevel(int level);
  bool CloseLevel(int level);
  void RemoveNodes(int level, Range range);  // with everything below them
  void RemoveChildren(HSlotPos pos);
  // Some of a node's children, each with everything below it, in one go.
  void RemoveLists(int level, std::span<std::uint32_t const> indices);

private:
  // Searches compare the keys' first bytes here, and so seldom touch a node before the one they look for.
  struct HSlot {
    HSlot() = default;
    HSlot(std::uint32_t children, std::uint32_t at, HNode node) noexcept
        : HSlot(children, at, node.KeyLength(), node.KeyStart()) {}
    HSlot(std::uint32_t children, std::uint32_t at, std::uint32_t length, std::uint32_t start) noexcept
        : firstChild(children & kMostBytes),
          offset(at & kMostBytes),
          keyLength(length <= 4 ? length & 7 : 0),
          keyStart(start) {}
    int Compare(HSubKey const& key, std::uint32_t start, unsigned char const* area) const noexcept {
      if (keyStart != start) return keyStart < start ? -1 : 1;
      if (keyLength != 0 && key.length != 0) return static_cast<int>(keyLength) - key.length;
      return HNode(area + offset).Compare(key);
    }

    static constexpr std::uint32_t kMostBytes = 0x1FFF;
    std::uint32_t firstChild : 13;  // how many nodes of the next level belong to the nodes before this one
    std::uint32_t offset : 13;      // of the node in the node area
    std::uint32_t keyLength : 3;    // 1 to 4; 0 when the order can depend on more than the start
    std::uint32_t keyStart;
  };

  enum FlushMark : std::uint8_t { kNotMarked, kAwaitsFlush, kBeingCopied };

  HPage(unsigned char* image, std::uint32_t spare, HSlot* slots, std::uint16_t slotCapacity) noexcept;

  void CopyForFlush() const noexcept;  // by the cache, which alone marks pages

  unsigned char* Area() const noexcept { return mImage + kHeaderSize; }
  HSlot& Slot(HSlotPos pos) const noexcept { return mSlots[mStart[pos.level] + pos.index]; }
  std::uint32_t FirstChildOf(int level, std::uint32_t index) const noexcept {
    return index < CountOf(level) ? mSlots[mStart[level] + index].firstChild : CountOf(level + 1);
  }
  bool ParseNodes(std::uint32_t used, bool repair);
  bool LoadNodes(unsigned char const* first, std::size_t firstSize, unsigned char const* second,
                 std::size_t secondSize);
  class Copy;
  std::uint32_t EndOfTree(int level, std::uint32_t index) const noexcept;
  void WriteNodes(Copy& copy, int level, Range range, HSlotPos mark, unsigned char** marked) const noexcept;
  unsigned char* WriteNodes(unsigned char* to, int level, Range range, HSlotPos mark,
                            unsigned char** marked) const noexcept;
  void ClearNodes() noexcept;
  void ReserveSlots(std::uint32_t count);
  void ReleaseSlots() noexcept;  // of a page without nodes
  HSlot* InsertSlots(HSlotPos parent, std::uint32_t index, std::uint32_t count);
  void EnterNode(HSlotPos parent, std::uint32_t index, HSlot slot);
  std::uint32_t TakeRoom(std::uint32_t size);
  void CloseGaps(HSlot const* except = nullptr) noexcept;
  std::uint32_t CopyInOrder(unsigned char* to, std::uint32_t end, int level, Range range,
                            HSlot const* except) noexcept;
  // From this level on all that lies below a node still follows it, in the order of the disk.
  void KeepOrderFrom(int level) noexcept {
    mOrderedFrom = std::max(mOrderedFrom, static_cast<std::uint8_t>(level));
  }
  void AppendBelow(HPage const& source, HSlotPos from, HSlotPos to, bool join);

  struct FreeImage {
    void operator()(unsigned char* image) const noexcept { std::free(image); }
  };
  static std::atomic<std::size_t> sSlotMemory;

  unsigned char* mImage;
  HSlot* mSlots = nullptr;
  std::uint64_t mModCount = 0;
  std::uint32_t mPrevious = 0;
  std::uint32_t mNext = 0;
  std::uint32_t const mCapacity;  // of the node area; more than its size in a page that may outgrow its block
  std::int32_t mFreeSpace = 0;
  std::uint32_t mEnd = 0;  // of the bytes written; removed nodes leave gaps before it
  std::uint16_t mNodeAreaSize = 0;
  std::uint16_t mLevel = 0;
  std::uint16_t mSlotCapacity = 0;
  mutable std::atomic<std::uint8_t> mFlushMark{kNotMarked};
  bool mIsWhole = true;
  std::uint8_t mOrderedFrom = 1;  // see KeepOrderFrom
  std::uint16_t mStart[kMostLevels + 3] =
      {};  // of each level's slots; they stand level by level, in key order
  std::unique_ptr<unsigned char[], FreeImage> mOwnImage;  // of a page outside the cache
  struct FreeSlots {
    FreeSlots() noexcept : size(0) {}
    explicit FreeSlots(std::size_t bytes) noexcept : size(bytes) {}
    void operator()(HSlot* slots) const noexcept { HSlotMemory::Give(slots, size); }
    std::size_t size;
  };
  std::unique_ptr<HSlot[], FreeSlots> mOwnSlots;  // when they are too many for the room, or there is none
};

}  // namespace Velmar
