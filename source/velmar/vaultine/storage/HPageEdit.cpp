#include <algorithm>
#include <cassert>
#include <vector>

#include "vaultine/storage/HPage.h"

namespace Velmar {

// Changes of single nodes. New bytes go behind the last ones in use and removed ones leave gaps, so that only
// slots move; the gaps close when the room at the end runs out.

void HPage::ReserveSlots(std::uint32_t count) {
  if (count <= mSlotCapacity) return;
  // As many as a full page will have, when its nodes go on like this.
  std::uint32_t const used = std::max(static_cast<std::uint32_t>(std::max(UsedBytes(), 0)), kBlockSize / 4);
  std::uint32_t const whole = std::max<std::uint32_t>(count, count * kBlockSize / used);
  std::size_t size = (whole + count / 8 + 15) / 16 * 16 * sizeof(HSlot);
  auto* const taken = static_cast<HSlot*>(HSlotMemory::Take(size));  // more than that, and so it must go back
  std::unique_ptr<HSlot[], FreeSlots> slots(taken, FreeSlots{size});
  std::size_t const capacity = std::min<std::size_t>(size / sizeof(HSlot), 0xFFFF);
  std::copy_n(mSlots, mStart[kMostLevels + 1], slots.get());
  if (!mOwnImage) {
    std::size_t const before = mOwnSlots ? mSlotCapacity : 0;
    sSlotMemory.fetch_add((capacity - before) * sizeof(HSlot), std::memory_order_relaxed);
  }
  mOwnSlots = std::move(slots);
  mSlots = mOwnSlots.get();
  mSlotCapacity = static_cast<std::uint16_t>(capacity);
}

// Makes places for new children of a node and returns the first, for the caller to fill.
HPage::HSlot* HPage::InsertSlots(HSlotPos parent, std::uint32_t index, std::uint32_t count) {
  int const level = parent.level + 1;
  bool const first = GetChildRange(parent).IsEmpty();
  std::uint32_t const total = mStart[kMostLevels + 1];
  ReserveSlots(total + count);
  HSlot* const slot = &mSlots[mStart[level] + index];
  std::copy_backward(slot, &mSlots[total], &mSlots[total] + count);
  for (int i = level + 1; i < kMostLevels + 3; ++i) mStart[i] = static_cast<std::uint16_t>(mStart[i] + count);
  if (parent.level == 0) return slot;
  for (std::uint32_t i = parent.index + 1u; i < CountOf(parent.level); ++i) {
    HSlot& next = mSlots[mStart[parent.level] + i];
    next.firstChild = (next.firstChild + count) & HSlot::kMostBytes;
  }
  if (first) Area()[Slot(parent).offset] |= HNode::kChildren;
  return slot;
}

std::uint32_t HPage::TakeRoom(std::uint32_t size) {
  if (mEnd + size > mCapacity) CloseGaps();
  assert(mEnd + size <= mCapacity && "callers ask for what fits");
  std::uint32_t const offset = mEnd;
  mEnd += size;
  mFreeSpace -= static_cast<std::int32_t>(size);
  return offset;
}

void HPage::CloseGaps(HSlot const* except) noexcept {
  unsigned char nodes[2 * kBlockSize];
  mEnd = CopyInOrder(nodes, 0, 1, GetChildRange({0, 0}), except);
  std::memcpy(Area(), nodes, mEnd);
  mOrderedFrom = 1;
}

std::uint32_t HPage::CopyInOrder(unsigned char* to, std::uint32_t end, int level, Range range,
                                 HSlot const* except) noexcept {
  for (std::uint32_t i = range.first; i < range.end; ++i) {
    HSlot& slot = mSlots[mStart[level] + i];
    if (&slot != except) {
      std::uint32_t const size = HNode(Area() + slot.offset).Size();
      std::memcpy(to + end, Area() + slot.offset, size);
      slot.offset = end & HSlot::kMostBytes;
      end += size;
    }
    Range const children{FirstChildOf(level, i), FirstChildOf(level, i + 1)};
    if (!children.IsEmpty()) end = CopyInOrder(to, end, level + 1, children, except);
  }
  return end;
}

// Gives a node already written its place among the children of its parent.
void HPage::EnterNode(HSlotPos parent, std::uint32_t index, HSlot slot) {
  slot.firstChild = FirstChildOf(parent.level + 1, index) & HSlot::kMostBytes;
  *InsertSlots(parent, index, 1) = slot;
  KeepOrderFrom(parent.level + 1);
}

void HPage::InsertNode(HSlotPos parent, std::uint32_t index, HSubKey const& key, void const* data,
                       std::uint32_t dataLength) {
  BeforeChange();
  std::uint32_t const offset = TakeRoom(HNode::SizeFor(key.length, dataLength));
  HNode::Write(Area() + offset, key, data, dataLength);
  EnterNode(parent, index, HSlot(0, offset, key.length, key.Start()));
}

bool HPage::InsertHierarchyNode(HSlotPos parent, std::uint32_t index, unsigned char marker) {
  if (parent.level >= kMostLevels || !HasRoom(1)) return false;
  BeforeChange();
  std::uint32_t const offset = TakeRoom(1);
  Area()[offset] = marker;
  EnterNode(parent, index, HSlot(0, offset, HNode(Area() + offset)));
  return true;
}

bool HPage::OpenLevel(int level) {
  HSlotPos parent{0, 0};
  if (level > 1) {
    parent.level = static_cast<std::uint16_t>(level - 1);
    while (parent.index < CountOf(level - 1) && GetNode(parent).IsMarker()) ++parent.index;
    if (parent.index == CountOf(level - 1)) return true;
  }
  return InsertHierarchyNode(parent, GetChildRange(parent).first, HNode::kBegin);
}

bool HPage::CloseLevel(int level) {
  HSlotPos parent{0, 0};
  if (level > 1) {
    std::uint32_t count = CountOf(level - 1);
    parent.level = static_cast<std::uint16_t>(level - 1);
    do {
      if (count == 0) return true;
      parent.index = static_cast<std::uint16_t>(--count);
    } while (GetNode(parent).IsMarker());
  }
  return InsertHierarchyNode(parent, GetChildRange(parent).end, HNode::kEnd);
}

void HPage::AddHierarchy(HSlotPos parent, std::span<HLeaf const> leaves) {
  BeforeChange();
  std::uint32_t size = 2;
  for (HLeaf const& leaf : leaves) size += leaf.Size();
  std::uint32_t offset = TakeRoom(size);
  std::uint32_t const index = GetChildRange(parent).first;
  std::uint32_t const firstChild = FirstChildOf(parent.level + 1, index);
  HSlot* slot = InsertSlots(parent, index, static_cast<std::uint32_t>(leaves.size()) + 2);
  KeepOrderFrom(parent.level + 1);
  unsigned char* const area = Area();
  area[offset] = HNode::kBegin;
  *slot++ = HSlot(firstChild, offset, HNode(area + offset));
  ++offset;
  for (HLeaf const& leaf : leaves) {
    *slot++ = HSlot(firstChild, offset, leaf.key.length, leaf.key.Start());
    offset = static_cast<std::uint32_t>(HNode::Write(area + offset, leaf.key, leaf.data, leaf.length) - area);
  }
  area[offset] = HNode::kEnd;
  *slot = HSlot(firstChild, offset, HNode(area + offset));
}

void HPage::AppendListTo(std::string& nodes, HSlotPos parent) const {
  Range const children = GetChildRange(parent);
  if (children.end - children.first <= 2) return;
  unsigned char bytes[2 * kBlockSize];
  unsigned char* const end =
      WriteNodes(bytes, parent.level + 1, {children.first + 1, children.end - 1}, {}, nullptr);
  nodes.append(reinterpret_cast<char const*>(bytes), static_cast<std::size_t>(end - bytes));
}

std::string_view HPage::GetListInPlace(HSlotPos parent) const noexcept {
  // Others may have parts of their lists in the pages beside this one.
  bool const isAmongOthers = parent.index != 0 && parent.index + 1u < CountOf(parent.level);
  Range const children = GetChildRange(parent);
  if (parent.level < mOrderedFrom || !isAmongOthers || children.IsEmpty()) return {};
  HSlot const* const slots = &mSlots[mStart[parent.level + 1]];
  HNode const begin(Area() + slots[children.first].offset);
  HNode const end(Area() + slots[children.end - 1].offset);
  if (!begin.IsBegin() || !end.IsEnd()) return {};
  return HNode(begin.Bytes() + 1).GetBytes(static_cast<std::size_t>(end.Bytes() - begin.Bytes() - 1));
}

std::string_view HPage::GetTreesInPlace(HSlotPos& pos, std::size_t most) const noexcept {
  if (pos.level < mOrderedFrom || pos.index == 0) return {};
  HSlot const* const slots = &mSlots[mStart[pos.level]];
  std::uint32_t const begin = slots[pos.index].offset;
  std::uint32_t end = begin;
  for (std::uint32_t const last = CountOf(pos.level) - 1; pos.index < last; ++pos.index) {
    if (slots[pos.index].offset != end || HNode(Area() + end).IsMarker()) break;
    std::uint32_t const next = EndOfTree(pos.level, pos.index);
    if (next - begin > most) break;
    end = next;
  }
  return HNode(Area() + begin).GetBytes(end - begin);
}

std::size_t HPage::InsertTrees(HSlotPos parent, std::uint32_t index, std::string_view nodes,
                               std::size_t most) {
  struct Found {
    std::uint16_t offset;
    std::uint16_t level;
  };
  Found found[2 * kBlockSize];
  std::uint32_t count = 0;
  std::uint32_t size = 0;  // of the trees that are whole, and how many nodes they have
  std::uint32_t wholeCount = 0;
  std::uint32_t perLevel[kMostLevels + 3] = {};
  int const top = parent.level + 1;
  int deepest = top;
  int level = top;
  for (std::uint32_t offset = 0; offset < nodes.size();) {
    HNode const node(reinterpret_cast<unsigned char const*>(nodes.data()) + offset);
    std::uint32_t const end = offset + node.Size();
    if (end > most) break;
    found[count++] = {static_cast<std::uint16_t>(offset), static_cast<std::uint16_t>(level)};
    ++perLevel[level];
    offset = end;
    if (node.IsEnd()) {
      --level;
    } else if (node.HasChildren()) {
      deepest = std::max(deepest, ++level);
    }
    if (level != top) continue;
    size = end;
    wholeCount = count;
  }
  if (size == 0) return 0;
  while (count > wholeCount) --perLevel[found[--count].level];
  BeforeChange();
  std::uint32_t const begin = TakeRoom(size);
  std::memcpy(Area() + begin, nodes.data(), size);
  KeepOrderFrom(parent.level + 1);

  // Where they begin at each level. From the deepest one up places are made for them there, so that the levels above still
  // tell where what lies below a node begins.
  std::uint32_t places[kMostLevels + 3];
  places[top] = index;
  for (int at = top; at <= deepest; ++at) places[at + 1] = FirstChildOf(at, places[at]);
  bool const isFirst = GetChildRange(parent).IsEmpty();
  std::uint32_t total = mStart[kMostLevels + 1];
  ReserveSlots(total + count);
  for (int at = deepest; at >= top; --at) {
    std::uint32_t const added = perLevel[at];
    HSlot* const place = &mSlots[mStart[at] + places[at]];
    std::copy_backward(place, &mSlots[total], &mSlots[total] + added);
    total += added;
    for (int i = at + 1; i < kMostLevels + 3; ++i) mStart[i] = static_cast<std::uint16_t>(mStart[i] + added);
    if (at == 1) continue;
    for (std::uint32_t i = at == top ? parent.index + 1u : places[at - 1]; i < CountOf(at - 1); ++i) {
      HSlot& next = mSlots[mStart[at - 1] + i];
      next.firstChild = (next.firstChild + added) & HSlot::kMostBytes;
    }
  }
  for (std::uint32_t i = 0; i < count; ++i) {
    int const at = found[i].level;
    std::uint32_t const offset = begin + found[i].offset;
    mSlots[mStart[at] + places[at]++] = HSlot(places[at + 1], offset, HNode(Area() + offset));
  }
  if (isFirst && parent.level > 0) Area()[Slot(parent).offset] |= HNode::kChildren;
  return size;
}

void HPage::ReplaceData(HSlotPos pos, void const* data, std::uint32_t dataLength) {
  BeforeChange();
  HNode const node = GetNode(pos);
  if (node.DataLength() == dataLength) {
    if (dataLength) std::memcpy(const_cast<unsigned char*>(node.Data()), data, dataLength);
    return;
  }
  HBKey<255> key(KNull);
  node.AppendKeyTo(key);
  HSubKey const subKey(key.GetKeyString() + 1);
  std::uint32_t const size = HNode::SizeFor(subKey.length, dataLength);
  bool const hasChildren = node.HasChildren();
  mFreeSpace += static_cast<std::int32_t>(node.Size());
  if (mEnd + size > mCapacity) CloseGaps(&Slot(pos));
  std::uint32_t const offset = TakeRoom(size);
  HNode::Write(Area() + offset, subKey, data, dataLength);
  Slot(pos).offset = static_cast<std::uint16_t>(offset);
  KeepOrderFrom(hasChildren ? pos.level + 1 : pos.level);
}

void HPage::RemoveNodes(int level, Range range) {
  if (range.IsEmpty()) return;
  BeforeChange();
  KeepOrderFrom(level);
  HSlotPos const parent =
      GetParent({static_cast<std::uint16_t>(level), static_cast<std::uint16_t>(range.first)});

  Range ranges[kMostLevels + 2] = {};
  int deepest = level;
  ranges[level] = range;
  while (deepest < kMostLevels) {
    Range const below{FirstChildOf(deepest, ranges[deepest].first),
                      FirstChildOf(deepest, ranges[deepest].end)};
    if (below.IsEmpty()) break;
    ranges[++deepest] = below;
  }
  for (int at = deepest; at >= level; --at) {
    std::uint32_t const count = ranges[at].end - ranges[at].first;
    for (std::uint32_t i = ranges[at].first; i < ranges[at].end; ++i) {
      mFreeSpace += static_cast<std::int32_t>(HNode(Area() + mSlots[mStart[at] + i].offset).Size());
    }
    HSlot* const first = &mSlots[mStart[at] + ranges[at].first];
    std::copy(first + count, &mSlots[mStart[kMostLevels + 1]], first);
    for (int i = at + 1; i < kMostLevels + 3; ++i) mStart[i] = static_cast<std::uint16_t>(mStart[i] - count);
    // The nodes one level up that follow have fewer children before theirs.
    std::uint32_t const follows = at == level ? parent.index + 1u : ranges[at - 1].end;
    if (at - 1 < 1) continue;
    for (std::uint32_t i = follows; i < CountOf(at - 1); ++i) {
      HSlot& slot = mSlots[mStart[at - 1] + i];
      slot.firstChild = static_cast<std::uint16_t>(slot.firstChild - count);
    }
  }
  if (parent.level > 0 && GetChildRange(parent).IsEmpty()) {
    Area()[Slot(parent).offset] &= static_cast<unsigned char>(~HNode::kChildren);
  }
  if (mStart[kMostLevels + 1] == 0) mEnd = 0;
}

void HPage::RemoveLists(int level, std::span<std::uint32_t const> indices) {
  BeforeChange();
  if (indices.empty()) return;
  KeepOrderFrom(level);
  HSlotPos const parent =
      GetParent({static_cast<std::uint16_t>(level), static_cast<std::uint16_t>(indices[0])});
  // What goes at the present level; what lies below it goes at the next one, in the same order. All slots move up to where the
  // former ones were.
  std::vector<Range> gone;
  gone.reserve(indices.size());
  for (std::uint32_t const index : indices) gone.push_back({index, index + 1});
  std::uint32_t removed[kMostLevels + 3] = {};  // before each level
  int at = level;
  for (std::vector<Range> below; !gone.empty(); ++at, std::swap(gone, below), below.clear()) {
    HSlot* const slots = &mSlots[mStart[at]];
    std::uint32_t from = gone[0].first;
    HSlot* to = std::copy(slots, slots + from, slots - removed[at]);
    std::uint32_t removedBelow = 0;
    auto const keepUpTo = [&](std::uint32_t end) {
      for (; from < end; ++from, ++to) {
        *to = slots[from];
        to->firstChild = (to->firstChild - removedBelow) & HSlot::kMostBytes;
      }
    };
    for (Range const& range : gone) {
      keepUpTo(range.first);
      Range const children{FirstChildOf(at, range.first), FirstChildOf(at, range.end)};
      if (!children.IsEmpty()) below.push_back(children);
      removedBelow += children.end - children.first;
      for (; from < range.end; ++from)
        mFreeSpace += static_cast<std::int32_t>(HNode(Area() + slots[from].offset).Size());
    }
    keepUpTo(CountOf(at));
    removed[at + 1] = static_cast<std::uint32_t>(slots + from - to);
  }
  HSlot* const rest = &mSlots[mStart[at]];
  std::copy(rest, &mSlots[mStart[kMostLevels + 1]], rest - removed[at]);
  for (int i = level + 1; i < kMostLevels + 3; ++i)
    mStart[i] = static_cast<std::uint16_t>(mStart[i] - removed[std::min(i, at)]);
  if (parent.level == 0) return;
  for (std::uint32_t i = parent.index + 1u; i < CountOf(parent.level); ++i) {
    HSlot& slot = mSlots[mStart[parent.level] + i];
    slot.firstChild = (slot.firstChild - indices.size()) & HSlot::kMostBytes;
  }
}

void HPage::RemoveChildren(HSlotPos pos) { RemoveNodes(pos.level + 1, GetChildRange(pos)); }

void HPage::MakePathNode(HSlotPos entry) {
  unsigned char page[4];
  std::memcpy(page, GetNode(entry).Data(), 4);
  ReplaceData(entry, nullptr, 0);
  InsertNode(entry, GetChildRange(entry).first, HSubKey(KBeginH.GetKeyString()), page, 4);
}

bool HPage::OnlyEndsFollow(HSlotPos parent, std::uint32_t index) const noexcept {
  // The list keeps a node here, so that its parent still has children.
  if (index == GetChildRange(parent).first) return false;
  for (int level = parent.level + 1;; --level) {
    std::uint32_t const count = CountOf(level);
    if (index + 1 < count ||
        (index < count &&
         !GetNode({static_cast<std::uint16_t>(level), static_cast<std::uint16_t>(index)}).IsEnd())) {
      return false;
    }
    if (level == 1) return true;
    index = parent.index + 1u;
    parent = GetParent(parent);
  }
}

void HPage::MoveEndsTo(HPage& next, HSlotPos parent) {
  BeforeChange();
  next.SetLevel(mLevel);
  HSlotPos path[kMostLevels + 1];
  for (HSlotPos at = parent; at.level > 0; at = GetParent(at)) path[at.level] = at;
  HSlotPos copy{0, 0};
  for (int level = 1; level <= parent.level; ++level) {
    HNode const node = GetNode(path[level]);
    std::uint32_t const offset = next.TakeRoom(node.Size());
    std::memcpy(next.Area() + offset, Area() + GetOffset(path[level]), node.Size());
    next.Area()[offset] &= static_cast<unsigned char>(~HNode::kChildren);
    next.EnterNode(copy, 0, HSlot(0, offset, node));
    copy = {static_cast<std::uint16_t>(level), 0};
  }
  for (int level = parent.level + 1; level >= 1; --level) {
    std::uint32_t const last = CountOf(level) - 1;
    if (!GetNode({static_cast<std::uint16_t>(level), static_cast<std::uint16_t>(last)}).IsEnd()) continue;
    RemoveNodes(level, {last, last + 1});
    std::uint32_t const offset = next.TakeRoom(1);
    next.Area()[offset] = HNode::kEnd;
    HSlotPos const above{static_cast<std::uint16_t>(level - 1), 0};
    next.EnterNode(above, next.GetChildRange(above).end, HSlot(0, offset, HNode(next.Area() + offset)));
  }
}

void HPage::AppendPage(HPage const& next) {
  BeforeChange();
  AppendBelow(next, {0, 0}, {0, 0}, true);
}

void HPage::AppendBelow(HPage const& source, HSlotPos from, HSlotPos to, bool join) {
  Range const children = source.GetChildRange(from);
  std::uint16_t const level = static_cast<std::uint16_t>(to.level + 1);
  for (std::uint32_t i = children.first; i < children.end; ++i) {
    HSlotPos const child{level, static_cast<std::uint16_t>(i)};
    HNode const node = source.GetNode(child);
    Range const mine = GetChildRange(to);
    HSlotPos copy{level, static_cast<std::uint16_t>(mine.end)};
    // Along its first path the next page may repeat the ancestors with which this one ended.
    bool const joins =
        join && i == children.first && !mine.IsEmpty() && !source.GetChildRange(child).IsEmpty();
    if (joins) --copy.index;
    HBKey<255> key(KNull);
    node.AppendKeyTo(key);
    bool const same = joins && GetNode(copy).Compare(HSubKey(key.GetKeyString() + 1)) == 0;
    if (!same) {
      copy.index = static_cast<std::uint16_t>(mine.end);
      std::uint32_t const size = node.Size();
      std::uint32_t const offset = TakeRoom(size);
      std::memcpy(Area() + offset, source.Area() + source.Slot(child).offset, size);
      if (!node.IsMarker()) Area()[offset] &= static_cast<unsigned char>(~HNode::kChildren);
      EnterNode(to, copy.index, HSlot(0, offset, HNode(Area() + offset)));
    }
    if (same && GetNode(copy).DataLength() != 0) MakePathNode(copy);
    AppendBelow(source, child, copy, same);
  }
}

}  // namespace Velmar
