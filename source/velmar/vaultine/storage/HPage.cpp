#include "vaultine/storage/HPage.h"

#include <algorithm>

#include "support/TakeMemory.h"

namespace Velmar {

// A page on disk, numbers big-endian:
//
//    0  change number, high half     12  level: 0 data, 1 and up index, FFFF free
//    4  previous page of the level   14  free bytes of the node area
//    8  next page                    16  change number, low half
//   20  the nodes, each before those below it and these before its next sibling
//
// A list of children ends with its end marker, or with the page when it goes on in the next. Index pages have
// no markers: there the last node of each list carries both high bits (C0) in its slot byte.
//
// An empty data page of a new file holds 80 40. One with the node 41, below it 01 with "hi":
//   80  20 41  80  02 01 68 69  40  40

HPage::HPage(std::uint32_t spare) : mCapacity(kBlockSize - kHeaderSize + spare) {
  // Sub-keys are read eight bytes at a time.
  std::size_t const size = (kBlockSize + spare + 8 + 63) / 64 * 64;
  mOwnImage.reset(static_cast<unsigned char*>(TakeMemory([&] { return std::aligned_alloc(64, size); })));
  mImage = mOwnImage.get();
  std::memset(mImage, 0, size);
}

HPage::HPage(unsigned char* image, std::uint32_t spare, HSlot* slots, std::uint16_t slotCapacity) noexcept
    : mImage(image),
      mSlots(slots),
      mCapacity(kBlockSize - kHeaderSize + spare),
      mSlotCapacity(slotCapacity) {}

// The page itself, its slots, its image: a search goes through them in this order.
HPage* HPage::PlaceIn(unsigned char* room) noexcept {
  HPage* const page =
      new (room) HPage(room + kRoom - kBlockSize - kRoomToOutgrow - 64, kRoomToOutgrow, nullptr, 0);
  page->ReleaseSlots();
  return page;
}

std::atomic<std::size_t> HPage::sSlotMemory{0};

void HPage::ReleaseSlots() noexcept {
  if (mOwnImage) return;  // outside the cache
  if (mOwnSlots) sSlotMemory.fetch_sub(mSlotCapacity * sizeof(HSlot), std::memory_order_relaxed);
  mOwnSlots.reset();
  constexpr std::size_t kSlots = (sizeof(HPage) + 63) / 64 * 64;
  unsigned char* const slots = reinterpret_cast<unsigned char*>(this) + kSlots;
  mSlots = reinterpret_cast<HSlot*>(slots);
  mSlotCapacity = static_cast<std::uint16_t>((mImage - slots) / sizeof(HSlot));
}

void HPage::FormatEmpty() noexcept {
  BeforeChange();
  mPrevious = mNext = 0;
  mLevel = 0;
  mIsWhole = true;  // whatever stood in this memory before
  ClearNodes();
  if (mOwnSlots) ReleaseSlots();
}

void HPage::ClearNodes() noexcept {
  std::fill(std::begin(mStart), std::end(mStart), 0);
  mFreeSpace = mNodeAreaSize;
  mEnd = 0;
  mOrderedFrom = 1;
}

// --- From and to the disk ----------------------------------------------------------------------------------

void HPage::HeaderFromDisk() noexcept {
  unsigned char const* const header = mImage;
  mModCount = std::uint64_t{GetBig32(header)} << 32 | GetBig32(header + 16);
  mPrevious = GetBig32(header + 4);
  mNext = GetBig32(header + 8);
  mLevel = GetBig16(header + 12);
  mFreeSpace = GetBig16(header + 14);
  mIsWhole = false;
}

bool HPage::FromDiskFmt(bool repair) {
  std::int32_t const used = mNodeAreaSize - mFreeSpace;
  ClearNodes();
  if (mOwnSlots) ReleaseSlots();
  mIsWhole = true;
  if (IsFree() || used == 0) return true;
  // A block of zeros was never written.
  if (used < 0 || (mPrevious == 0 && Area()[0] == 0)) {
    mIsWhole = false;
    return repair;
  }
  mFreeSpace -= used;
  mEnd = static_cast<std::uint32_t>(used);
  // What comes behind a list that ends twice counts as neighbours of the node above.
  auto const isInOrder = [this] {
    return std::is_sorted(mSlots, mSlots + CountOf(1),
                          [](HSlot const& a, HSlot const& b) { return a.keyStart < b.keyStart; });
  };
  if (ParseNodes(mEnd, repair) && (repair || isInOrder())) return true;
  ClearNodes();
  return false;
}

// Builds the slots over `used` bytes of nodes in disk order.
bool HPage::ParseNodes(std::uint32_t used, bool repair) {
  struct Found {
    std::uint16_t offset;
    std::uint16_t level;
  };
  Found found[2 * kBlockSize];
  std::uint32_t count = 0;
  std::uint32_t perLevel[kMostLevels + 2] = {};
  std::uint32_t lastOfList = 0;  // a bit for each level whose list ends with the node met last
  int level = 1;
  bool sound = true;
  unsigned char* const area = Area();
  for (std::uint32_t offset = 0; offset < used;) {
    while (level > 0 && lastOfList >> level & 1) lastOfList &= ~(1u << level--);
    if (level == 0 || level > kMostLevels) {
      sound = false;
      break;
    }
    unsigned char& slotByte = area[offset];
    if (IsIndex() && (slotByte & 0xC0) == 0xC0) {
      slotByte &= 0x3F;
      lastOfList |= 1u << level;
    }
    std::uint32_t const size = HNode(&slotByte).CheckedSize(used - offset);
    // Zeros that a disk gives for a lost sector read as nodes without a value, all with the same key.
    bool const isLost = used - offset >= 4 && GetBig32(&slotByte) == 0;
    if (size == 0 || isLost) {
      sound = false;
      break;
    }
    found[count++] = {static_cast<std::uint16_t>(offset), static_cast<std::uint16_t>(level)};
    ++perLevel[level];
    if (slotByte == HNode::kEnd) {
      --level;
    } else if (HNode(&slotByte).HasChildren()) {
      ++level;
    }
    offset += size;
  }
  mIsWhole = sound;
  // A damaged page may have lost the children that its last node announced.
  if (!sound || (count != 0 && HNode(area + found[count - 1].offset).HasChildren()))
    KeepOrderFrom(kMostLevels + 1);
  if (!sound && !repair) return false;

  ReserveSlots(count);
  for (int i = 1; i <= kMostLevels + 1; ++i)
    mStart[i + 1] = static_cast<std::uint16_t>(mStart[i] + perLevel[i]);
  std::uint32_t filled[kMostLevels + 2] = {};
  for (std::uint32_t i = 0; i < count; ++i) {
    int const at = found[i].level;
    mSlots[mStart[at] + filled[at]++] = HSlot(filled[at + 1], found[i].offset, HNode(area + found[i].offset));
  }
  return true;
}

// Nodes on their way to the order of the disk. Mostly they lie in it as they came, and go together.
class HPage::Copy {
public:
  explicit Copy(unsigned char* to) noexcept : mTo(to) {}
  void Add(unsigned char const* node, std::uint32_t size) noexcept {
    if (node != mEnd) {
      Settle();
      mBegin = node;
    }
    mEnd = node + size;
  }
  unsigned char* GetEnd() const noexcept { return mTo + (mEnd - mBegin); }
  unsigned char* Settle() noexcept {  // all that was added is there
    mTo = std::copy(mBegin, mEnd, mTo);
    mBegin = mEnd;
    return mTo;
  }

private:
  unsigned char* mTo;
  unsigned char const* mBegin = nullptr;
  unsigned char const* mEnd = nullptr;
};

// Of a node with all that lies below it, where that follows it.
std::uint32_t HPage::EndOfTree(int level, std::uint32_t index) const noexcept {
  for (;;) {
    std::uint32_t const end = FirstChildOf(level, index + 1);
    if (FirstChildOf(level, index) == end) break;
    ++level;
    index = end - 1;
  }
  std::uint32_t const offset = mSlots[mStart[level] + index].offset;
  return offset + HNode(Area() + offset).Size();
}

void HPage::WriteNodes(Copy& copy, int level, Range range, HSlotPos mark,
                       unsigned char** marked) const noexcept {
  HSlot const* const slots = &mSlots[mStart[level]];
  if (level >= mOrderedFrom && !marked && !IsIndex()) {
    for (std::uint32_t i = range.first; i < range.end; ++i)
      copy.Add(Area() + slots[i].offset, EndOfTree(level, i) - slots[i].offset);
    return;
  }
  std::uint32_t children = FirstChildOf(level, range.first);
  for (std::uint32_t i = range.first; i < range.end; ++i) {
    HNode const node(Area() + slots[i].offset);
    std::uint32_t const size = node.Size();
    copy.Add(node.Bytes(), size);
    std::uint32_t const end = FirstChildOf(level, i + 1);
    if (node.HasChildren() && children == end)  // which have been lost
      *(copy.Settle() - size) &= static_cast<unsigned char>(~HNode::kChildren);
    if (IsIndex() && i + 1 == range.end && !node.IsMarker()) *(copy.Settle() - size) |= 0xC0;
    if (children != end) WriteNodes(copy, level + 1, {children, end}, mark, marked);
    children = end;
    if (mark.level == level && mark.index == i) *marked = copy.GetEnd();
  }
}

unsigned char* HPage::WriteNodes(unsigned char* to, int level, Range range, HSlotPos mark,
                                 unsigned char** marked) const noexcept {
  Copy copy(to);
  WriteNodes(copy, level, range, mark, marked);
  return copy.Settle();
}

void HPage::ToDiskFmt(unsigned char* block) const noexcept {
  // Mostly it has lain there for a while, and all of it is read.
  for (std::uint32_t at = 0; at < mEnd; at += 64) __builtin_prefetch(Area() + at);
  for (std::uint32_t at = 0; at < mStart[kMostLevels + 1]; at += 64 / sizeof(HSlot))
    __builtin_prefetch(mSlots + at);
  PutBig32(block, static_cast<std::uint32_t>(mModCount >> 32));
  PutBig32(block + 4, mPrevious);
  PutBig32(block + 8, mNext);
  PutBig16(block + 12, mLevel);
  PutBig16(block + 14, static_cast<std::uint16_t>(mFreeSpace));
  PutBig32(block + 16, static_cast<std::uint32_t>(mModCount));
  unsigned char* end = block + kHeaderSize;
  if (!IsFree()) end = WriteNodes(end, 1, GetChildRange({0, 0}), {}, nullptr);
  std::memset(end, 0, block + kBlockSize - end);
}

// Takes nodes in disk order, in up to two pieces.
bool HPage::LoadNodes(unsigned char const* first, std::size_t firstSize, unsigned char const* second,
                      std::size_t secondSize) {
  ClearNodes();
  std::copy_n(second, secondSize, std::copy_n(first, firstSize, Area()));
  mEnd = static_cast<std::uint32_t>(firstSize + secondSize);
  mFreeSpace = mNodeAreaSize - static_cast<std::int32_t>(mEnd);
  if (ParseNodes(mEnd, false)) return true;
  ClearNodes();
  return false;
}

bool HPage::CopyNodes(HPage const& source) {
  BeforeChange();
  unsigned char nodes[2 * kBlockSize];
  mLevel = source.mLevel;
  unsigned char* const end = source.WriteNodes(nodes, 1, source.GetChildRange({0, 0}), {}, nullptr);
  // After a change, the nodes of a damaged page can stand in an order that reads as another tree.
  return LoadNodes(nodes, end - nodes, nullptr, 0) &&
         std::equal(std::begin(mStart), std::end(mStart), source.mStart);
}

bool HPage::TakeParts(HPage const& source, HSlotPos lastLeft, HPage& right) {
  if (!lastLeft) return false;
  BeforeChange();
  right.BeforeChange();
  unsigned char nodes[2 * kBlockSize];
  unsigned char* split = nodes;
  unsigned char* const end = source.WriteNodes(nodes, 1, source.GetChildRange({0, 0}), lastLeft, &split);

  // The first node on the right is the next sibling of the lowest ancestor that has one.
  HSlotPos next = lastLeft;
  while (next.level > 0) {
    HSlotPos const parent = source.GetParent(next);
    if (next.index + 1u < source.GetChildRange(parent).end) break;
    next = parent;
  }
  HSlotPos path[kMostLevels + 1];
  for (HSlotPos at = source.GetParent(next); at.level > 0; at = source.GetParent(at)) path[at.level] = at;
  unsigned char ancestors[2 * kBlockSize];
  unsigned char* ancestorsEnd = ancestors;
  for (int level = 1; level < next.level; ++level) {
    HNode const node = source.GetNode(path[level]);
    std::uint32_t const size = node.Size();
    std::memcpy(ancestorsEnd, source.Area() + source.Slot(path[level]).offset, size);
    if (source.IsIndex() &&
        path[level].index + 1u == source.GetChildRange(source.GetParent(path[level])).end) {
      *ancestorsEnd |= 0xC0;
    }
    ancestorsEnd += size;
  }

  // Sound nodes always fit; those of a damaged page may be larger than any that we write.
  std::size_t const leftSize = split - nodes;
  std::size_t const rightSize = (ancestorsEnd - ancestors) + (end - split);
  if (leftSize > mNodeAreaSize || rightSize > right.mNodeAreaSize) return false;
  mLevel = right.mLevel = source.mLevel;
  bool const sound = right.LoadNodes(ancestors, ancestorsEnd - ancestors, split, end - split);
  return LoadNodes(nodes, leftSize, nullptr, 0) && sound;
}

// --- Finding the way ---------------------------------------------------------------------------------------

int HPage::MaxLevel() const noexcept {
  int level = 0;
  while (level < kMostLevels && CountOf(level + 1) != 0) ++level;
  return level;
}

HSlotPos HPage::GetParent(HSlotPos pos) const noexcept {
  if (pos.level <= 1) return {0, 0};
  std::uint16_t const level = static_cast<std::uint16_t>(pos.level - 1);
  HSlot const* const first = &mSlots[mStart[level]];
  // The last node whose children begin at or before the place; nodes without children before it begin there
  // too.
  HSlot const* const after =
      std::upper_bound(first, first + CountOf(level), pos.index,
                       [](std::uint32_t index, HSlot const& slot) { return index < slot.firstChild; });
  return {level, static_cast<std::uint16_t>(after - first - 1)};
}

HSlotPos HPage::FirstLeafBelow(HSlotPos pos) const noexcept {
  for (Range children = GetChildRange(pos); !children.IsEmpty(); children = GetChildRange(pos)) {
    pos = {static_cast<std::uint16_t>(pos.level + 1), static_cast<std::uint16_t>(children.first)};
  }
  return pos;
}

HSlotPos HPage::LastLeafBelow(HSlotPos pos) const noexcept {
  for (Range children = GetChildRange(pos); !children.IsEmpty(); children = GetChildRange(pos)) {
    pos = {static_cast<std::uint16_t>(pos.level + 1), static_cast<std::uint16_t>(children.end - 1)};
  }
  return pos;
}

HSlotPos HPage::NextLeaf(HSlotPos pos) const noexcept {
  while (pos.level > 0) {
    HSlotPos const parent = GetParent(pos);
    if (pos.index + 1u < GetChildRange(parent).end) {
      return FirstLeafBelow({pos.level, static_cast<std::uint16_t>(pos.index + 1)});
    }
    pos = parent;
  }
  return {};
}

HSlotPos HPage::PrevLeaf(HSlotPos pos) const noexcept {
  while (pos.level > 0) {
    HSlotPos const parent = GetParent(pos);
    if (pos.index > GetChildRange(parent).first) {
      return LastLeafBelow({pos.level, static_cast<std::uint16_t>(pos.index - 1)});
    }
    pos = parent;
  }
  return {};
}

std::int32_t HPage::BytesOf(int level, Range range) const noexcept {
  std::uint32_t bytes = 0;
  for (std::uint32_t i = range.first; i < range.end; ++i)
    bytes += HNode(Area() + mSlots[mStart[level] + i].offset).Size();
  return static_cast<std::int32_t>(bytes);
}

bool HPage::ContinuedFromPrevious(HSlotPos pos) const noexcept {
  Range const children = GetChildRange(pos);
  return !children.IsEmpty() &&
         !GetNode({static_cast<std::uint16_t>(pos.level + 1), static_cast<std::uint16_t>(children.first)})
              .IsBegin();
}

bool HPage::ContinuesToNext(HSlotPos pos) const noexcept {
  Range const children = GetChildRange(pos);
  return children.IsEmpty() ||
         !GetNode({static_cast<std::uint16_t>(pos.level + 1), static_cast<std::uint16_t>(children.end - 1)})
              .IsEnd();
}

void HPage::GetKeyOfSlot(HSlotPos pos, HBAbstractKey& key, int above) const noexcept {
  HSlotPos path[kMostLevels + 1];
  for (HSlotPos at = pos; at.level > above; at = GetParent(at)) path[at.level] = at;
  key.Clear();
  for (int level = above + 1; level <= pos.level; ++level) GetNode(path[level]).AppendKeyTo(key);
}

bool HPage::SearchLevel(HSubKey const& key, int level, Range range, std::uint32_t& index) const noexcept {
  HSlot const* const slots = &mSlots[mStart[level]];
  unsigned char const* const area = Area();
  std::uint32_t const start = key.Start();
  std::uint32_t low = range.first;
  std::uint32_t high = range.end;
  while (low < high) {
    std::uint32_t const middle = (low + high) / 2;
    int const order = slots[middle].Compare(key, start, area);
    if (order == 0) {
      index = middle;
      return true;
    }
    if (order < 0) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  index = low;
  return false;
}

void HPage::SearchAhead(HSubKey const& key, int level, Ahead& search) const noexcept {
  HSlot const* const slots = &mSlots[mStart[level]];
  std::uint32_t const count = CountOf(level);
  std::uint32_t const start = key.Start();
  if (search.state == Ahead::kNew) {
    for (std::uint32_t i = 0; i < count; i += 64 / sizeof(HSlot)) __builtin_prefetch(slots + i);
    search = {Ahead::kHasSlots, 0, count};
    return;
  }
  search.high = std::min(search.high, count);
  while (search.low < search.high) {
    std::uint32_t const middle = (search.low + search.high) / 2;
    HSlot const& slot = slots[middle];
    bool const isInSlot = slot.keyStart != start || (slot.keyLength != 0 && key.length != 0);
    if (!isInSlot && search.state != Ahead::kHasNode) {
      __builtin_prefetch(Area() + slot.offset);
      search.state = Ahead::kHasNode;
      return;
    }
    search.state = Ahead::kHasSlots;
    int const order = slot.Compare(key, start, Area());
    if (order < 0) {
      search.low = middle + 1;
    } else {
      search.high = middle;
    }
    if (order != 0) continue;
    // Mostly the nodes below follow in the order in which they came.
    __builtin_prefetch(&mSlots[mStart[level + 1] + slot.firstChild]);
    __builtin_prefetch(Area() + slot.offset);
    __builtin_prefetch(Area() + slot.offset + 64);
    break;
  }
  search.state = Ahead::kDone;
}

HSlotPos HPage::FindEntry(HSubKeys const& key) const noexcept {
  HSlotPos at{0, 0};
  HSlotPos after;  // the first entry behind the key
  for (int i = 0; i < key.count; ++i) {
    Range const children = GetChildRange(at);
    if (children.IsEmpty()) return at;
    std::uint32_t index = 0;
    std::uint16_t const level = static_cast<std::uint16_t>(at.level + 1);
    if (!SearchLevel(key.keys[i], level, children, index)) {
      if (index > children.first) return LastLeafBelow({level, static_cast<std::uint16_t>(index - 1)});
      after = FirstLeafBelow({level, static_cast<std::uint16_t>(index)});
      break;
    }
    at = {level, static_cast<std::uint16_t>(index)};
  }
  if (!after) {
    after = FirstLeafBelow(at);
    if (after == at) return at;
    // A page that begins with the node itself is filed under the begin of its list.
    HNode const first = GetNode(after);
    if (after.level == at.level + 1 && first.KeyLength() == 0 && first.EmptyKeyMarker() == 0x01) return after;
  }
  HSlotPos const before = PrevLeaf(after);
  return before ? before : after;
}

void HPage::SetEntryPage(HSlotPos entry, std::uint32_t page) noexcept {
  BeforeChange();
  PutBig32(const_cast<unsigned char*>(GetNode(entry).Data()), page);
}

}  // namespace Velmar
