#include <algorithm>

#include "HBFile.h"
#include "support/Thread.h"
#include "vaultine/btree/HPosChange.h"

namespace Velmar {

// Changes of data pages: what does not fit any more is put into a page with room to spare and shared out from
// there.

namespace {

// Each thread's own, with room for the nodes of nearly two pages.
struct LargePage : Thread::Storage {
  HPage page{HPage::kBlockSize - 100};
};

// Null for a damaged one.
HPage* CopyToLargePage(HPage const& page) {
  HPage& large = Thread::Storage::Get<LargePage>().page;
  large.SetNodeAreaSize(static_cast<std::uint16_t>(page.GetNodeAreaSize()));
  return large.CopyNodes(page) ? &large : nullptr;
}

}  // namespace

// The missing sub-keys of a search as a chain of nodes, the last with the value or with an empty list of its
// own. Returns the topmost new node.
HSlotPos HPosChange::InsertChain(HPageChange page, Search const& search, void const* data,
                                 std::uint32_t length, bool withList) {
  HSlotPos parent = search.parent;
  std::uint32_t index = search.index;
  HSlotPos top;
  if (parent.level > 0 && page->GetChildRange(parent).IsEmpty()) {
    // What had a value becomes a node with children.
    page.ReplaceData(parent, nullptr, 0);
    page.AddHierarchy(parent);
    index = page->GetChildRange(parent).first + 1;
  }
  for (int depth = search.depth; depth < search.keys.count; ++depth) {
    bool const last = depth + 1 == search.keys.count;
    page.InsertNode(parent, index, search.keys.keys[depth], last ? data : nullptr, last ? length : 0);
    parent = {static_cast<std::uint16_t>(parent.level + 1), static_cast<std::uint16_t>(index)};
    if (!top) top = parent;
    if (last && !withList) break;
    page.AddHierarchy(parent);
    index = page->GetChildRange(parent).first + 1;
  }
  return top;
}

// Makes a change that needs more room than it frees. It is told the page to work on and answers with the node
// that it made or moved. Afterwards the walker may stand in another page than that node. False when the whole
// file is needed.
template <class Action>
bool HPosChange::ChangePage(std::int32_t room, Action const& action) {
  if (GetPage().HasRoom(room)) {
    action(Change());
    return true;
  }
  if (LeaveToWholeFile()) return false;
  HPage* const overfull = CopyToLargePage(GetPage());
  if (!overfull) {
    mSlot.file->ForceClose(824);
    Lose();
    return false;
  }
  HSlotPos const changed = action(HPageChange(*overfull));
  SplitPage(mFrame, *overfull, HPageSplit::OfOverfull(*overfull, changed));
  mSlot.current = {};
  return true;
}

bool HPosChange::PutValue(HBAbstractKey const& key, void const* data, std::uint32_t length) {
  HChangeUnit const unit(mSlot.file);
  Search search(mSlot.anchorKey, key);
  if (!IsValid() || key.IsEmpty() || !search.keys.possible || length > HBFile::GetChunkSize()) return false;
  if (!search.keys.CanBeMade()) {
    // The begin of a list stands for the list, and makes it an empty one.
    if (search.keys.keys[search.keys.count - 1].length != 0) return false;
    HBKey<255> list(key);
    list.TruncateLast();
    return !LeaveToWholeFile() && InsertKey(list);
  }
  std::uint32_t const before = mSlot.currentPage;
  bool const found = Locate(search, Nearby::kYes);
  if (search.lost || (!found && search.depth < mSlot.anchorLevel)) {
    Lose();
    return false;
  }
  mSlot.state = HBAMSlot::kOnNode;
  if (found) {
    mSlot.currentKey = key;
    return ReplaceValue(search, data, length);
  }
  std::int32_t room = 2;
  for (int i = search.depth; i < search.keys.count; ++i) {
    room += static_cast<std::int32_t>(
                HNode::SizeFor(search.keys.keys[i].length, i + 1 == search.keys.count ? length : 0)) +
            2;
  }
  if (!GetPage().HasRoom(room) && !mMadeRoom) {
    mAscends = mAscends || ((before == mSlot.currentPage || before == GetPage().GetPreviousPage()) &&
                            mSlot.currentKey.Compare(key) < 0);
    if (std::optional<bool> const done = PutWithoutRoom(search, room, key, data, length)) return *done;
  }
  mSlot.currentKey = key;
  return ChangePage(room, [&](HPageChange page) {
    HSlotPos const top = InsertChain(page, search, data, length, false);
    mSlot.current = page->FirstLeafBelow(top);
    if (search.depth + 1 < search.keys.count) mSlot.current = {};
    return top;
  });
}

bool HPosChange::ReplaceValue(Search const& search, void const* data, std::uint32_t length) {
  if (!GetPage().GetChildRange(search.parent).IsEmpty()) {
    if (LeaveToWholeFile()) return false;
    mSlot.current = search.parent;
    if (!DeleteChildren()) return false;
  }
  std::int32_t const size = static_cast<std::int32_t>(GetPage().GetNode(search.parent).Size());
  std::int32_t const newSize =
      static_cast<std::int32_t>(HNode::SizeFor(search.keys.keys[search.depth - 1].length, length));
  mSlot.current = search.parent;
  return ChangePage(newSize - size, [&](HPageChange page) {
    page.ReplaceData(search.parent, data, length);
    return search.parent;
  });
}

std::optional<bool> HPosChange::PutWithoutRoom(Search& search, std::int32_t room, HBAbstractKey const& key,
                                               void const* data, std::uint32_t length) {
  bool const isLast = GetPage().OnlyEndsFollow(search.parent, search.index);
  if (mMayOutgrow && !mAscends && !isLast && GetPage().MayOutgrow(room) && mCache.AddOutgrownPage()) {
    InsertChain(Change(), search, data, length, false);
    mSlot.currentKey = key;
    mSlot.current = {};
    return mHasOutgrown = true;
  }
  if (LeaveToWholeFile()) return false;
  bool const listEnds = search.index < search.siblings.end;
  mMadeRoom = true;
  if (mAscends && !(isLast && listEnds) && LendToNeighbours(search)) return PutValue(key, data, length);
  HPageSplit const split = HPageSplit::ForValue(GetPage(), search, mAscends || mSlot.file->AreCompressing(),
                                                search.depth + 1 == search.keys.count);
  if (split.how == HPageSplit::kNextPage) {
    BeginNextPage(search, [&](HPageChange page) {
      if (listEnds) return InsertChain(page, search, data, length, false);
      page.InsertNode(search.parent, 0, search.keys.keys[search.depth], data, length);
      return HSlotPos{static_cast<std::uint16_t>(search.parent.level + 1), 0};
    });
    mSlot.currentKey = key;
    return true;
  }
  // To split a page where it is takes less than to let it outgrow its block first. Afterwards a value
  // mostly has room; one that still has none makes the page outgrow it.
  if (split.lastLeft && SplitPage(mFrame, GetPage(), split.lastLeft)) return PutValue(key, data, length);
  if (mSlot.file->IsOpen()) return std::nullopt;
  Lose();
  return false;
}

void HPosChange::SplitOutgrownPages(HBFile& file, std::vector<std::uint32_t> const& pages) {
  HBAMSlot slot;
  slot.file = &file;
  HPosChange walker(slot);
  for (std::uint32_t const page : pages) {
    HChangeUnit const unit(&file);
    HFrame* const frame = file.IsOpen() ? walker.Pin(page) : nullptr;
    // Meanwhile nodes may have gone again; and one page can be noted twice.
    if (frame && frame->GetPage().GetFreeSpace() < 0) {
      walker.SplitPage(frame, frame->GetPage(), HPageSplit::InHalves(frame->GetPage()));
    }
    walker.mCache.UnpinPage(2, frame);
  }
  walker.mCache.RemoveOutgrownPages(pages.size());
}

Error HPosChange::MakeRoomInPages(HBFile& file, std::int32_t bytes) {
  // The entries of new pages may fill index pages that have been passed already.
  for (bool isDone = false; !isDone;) {
    isDone = true;
    std::uint32_t pages = 0;
    if (Error const error = file.GetPagedEOF(pages, HPage::kBlockSize); error != 0) return error;
    for (std::uint32_t page = 1; page < pages; ++page) {
      FileLock const lock(&file);
      HBAMSlot slot;
      slot.file = &file;
      HPosChange walker(slot);
      HChangeUnit const unit(&file);
      HFrame* const frame = walker.mCache.PinPage(2, &file, page, kPinNoFreeCheck);
      if (!frame) return kErrorNeedsRecovery;
      if (!frame->GetPage().IsFree() && frame->GetPage().GetFreeSpace() < bytes) {
        isDone = false;
        walker.SplitPage(frame, frame->GetPage(), HPageSplit::InHalves(frame->GetPage()));
      }
      walker.mCache.UnpinPage(2, frame);
      if (!file.IsOpen()) return kErrorNeedsRecovery;
    }
    if (Error const error = file.Flush(); error != 0) return error;
  }
  return 0;
}

// Keys that ascend between others, as when several threads put keys that are nearly in order: to split their
// pages would leave them half empty for good. What lies behind the gap moves to the next page, or what lies
// before it to the previous one, when there is room.
bool HPosChange::LendToNeighbours(Search const& search) {
  HPage const& page = GetPage();
  int const level = search.parent.level + 1;
  // With nothing behind the gap the last node goes, too.
  std::uint32_t const first = std::min(search.index, search.siblings.end - 1);
  if (search.siblings.IsEmpty() || first == search.siblings.first) return false;
  HSlotPos const lastLeft =
      page.LastLeafBelow({static_cast<std::uint16_t>(level), static_cast<std::uint16_t>(first - 1)});
  std::int32_t const behind = page.BytesOf(level, {first, search.siblings.end});
  std::int32_t const ahead = page.BytesOf(level, {search.siblings.first, first});
  std::int32_t const area = static_cast<std::int32_t>(page.GetNodeAreaSize());
  std::int32_t const nearlyFull = area * 15 / 16;

  std::uint32_t const next = page.GetNextPage();
  if (HFrame* const right = next ? Pin(next) : nullptr) {
    bool const shared =
        right->GetPage().UsedBytes() + behind <= nearlyFull && ShareNodes(mFrame, right, lastLeft, 0);
    mCache.UnpinPage(2, right);
    if (shared) return true;
  }
  std::uint32_t const previous = page.GetPreviousPage();
  if (HFrame* const left = previous ? Pin(previous) : nullptr) {
    std::int32_t const used = left->GetPage().UsedBytes();
    bool const shared = std::min(ahead, nearlyFull - used) >= area / 8 &&
                        ShareNodes(left, mFrame, {}, std::min(used + ahead, nearlyFull));
    mCache.UnpinPage(2, left);
    if (shared) return true;
  }
  return false;
}

// Moves nodes between neighbours, so that the first one ends with a leaf that it has, or else with so many
// bytes.
bool HPosChange::ShareNodes(HFrame* left, HFrame* right, HSlotPos lastLeft, std::int32_t wanted) {
  if (BeginsOrEndsTwice(left->GetPage(), right->GetPage())) return false;
  ForgetTail();
  HBKey<255> oldFirst;
  right->GetPage().GetFirstKey(oldFirst);
  HPage* const both = CopyToLargePage(left->GetPage());
  if (!both) return false;
  both->AppendPage(right->GetPage());
  if (!lastLeft) lastLeft = HPageSplit::After(*both, wanted);
  if (!HPageChange(*left).TakeParts(*both, lastLeft, HPageChange(*right))) {
    // What does not fit stays as it was; what can't be read again was damaged.
    if (left->GetPage().CountOf(1) == 0 || right->GetPage().CountOf(1) == 0) mSlot.file->ForceClose(824);
    return false;
  }
  HBKey<255> newFirst;
  right->GetPage().GetFirstKey(newFirst);
  RemoveEntry(1, oldFirst, right->GetPageNumber());
  InsertEntry(1, newFirst, right->GetPageNumber());
  return true;
}

// A new page behind the walker's begins with what is put into the gap. It is told the page and answers with
// its topmost node.
template <class Put>
void HPosChange::BeginNextPage(Search& search, Put const& put) {
  std::uint32_t number = 0;
  HFrame* const next = mCache.GetNewPage(mSlot.file, number);
  if (!next) return;  // the file can't grow, and has been closed by force
  Change().MoveEndsTo(HPageChange(*next), search.parent);
  search.parent.index = 0;
  search.index = 0;
  HSlotPos const top = put(HPageChange(*next));
  LinkAfter(mFrame, next);
  HBKey<255> firstKey;
  next->GetPage().GetFirstKey(firstKey);
  Hold(next);
  mSlot.current = search.depth + 1 == search.keys.count ? top : HSlotPos();
  InsertEntry(1, firstKey, number);
}

bool HPosChange::PutList(HBAbstractKey const& key, std::span<HBPosition::KeyValue const> values) {
  std::uint32_t const longest = 255 - mSlot.anchorKey.Length() - key.Length();
  std::string nodes;
  for (std::size_t i = 0; i < values.size(); ++i) {
    unsigned char const* const raw = values[i].key->GetKeyString();
    bool const isLeaf = raw[0] >= 2 && raw[0] == raw[1] + 1 && raw[0] <= longest &&
                        raw[1] <= HSubKeys::kLongest && values[i].value.size() <= HBFile::GetChunkSize();
    if (!isLeaf || (i > 0 && values[i - 1].key->Compare(*values[i].key) >= 0)) return false;
    HNode::AppendTo(nodes, HSubKey(raw + 1), values[i].value);
  }
  return PutTree(key, nodes);
}

bool HPosChange::PutTree(HBAbstractKey const& key, std::string_view nodes) {
  HChangeUnit const unit(mSlot.file);
  Search search(mSlot.anchorKey, key);
  if (!IsValid() || key.IsEmpty() || !search.keys.possible) return false;
  if (!search.keys.CanHaveList() || nodes.size() > GetMostInPage()) return false;
  unsigned char tree[HPage::kBlockSize];
  unsigned char* end = HNode::Write(tree, search.keys.keys[search.keys.count - 1], nullptr, 0);
  tree[0] |= HNode::kChildren;
  *end++ = HNode::kBegin;
  end = std::copy(nodes.begin(), nodes.end(), end);
  *end++ = HNode::kEnd;
  std::string_view const bytes(reinterpret_cast<char const*>(tree), static_cast<std::size_t>(end - tree));
  std::int32_t const room = static_cast<std::int32_t>(bytes.size());

  bool const found = Locate(search, Nearby::kYes);
  if (search.lost || found || search.depth + 1 != search.keys.count || search.siblings.IsEmpty())
    return false;

  HSlotPos node;
  auto const put = [&](HPageChange page) {
    page.InsertTree(search.parent, search.index, bytes);
    return node = {static_cast<std::uint16_t>(search.parent.level + 1),
                   static_cast<std::uint16_t>(search.index)};
  };
  // What is appended leaves some room for its first changes.
  constexpr std::int32_t kForChanges = 160;
  bool const isAppended = mAccess == Access::kWholeFile && search.index + 1 >= search.siblings.end;
  bool const leavesRoom = isAppended && !mSlot.file->AreCompressing();
  if (GetPage().HasRoom(leavesRoom ? room + kForChanges : room)) {
    put(Change());
  } else {
    if (LeaveToWholeFile()) return false;
    HPageSplit const split = HPageSplit::ForList(GetPage(), search, room);
    if (split.lastLeft && !mMadeRoom) {
      mMadeRoom = true;
      bool const made = SplitPage(mFrame, GetPage(), split.lastLeft) && PutTree(key, nodes);
      mMadeRoom = false;
      return made;
    }
    if (split.how != HPageSplit::kNextPage) return false;
    BeginNextPage(search, put);
    if (!node) return false;
  }
  mSlot.anchorKey.Append(key);
  mSlot.anchorLevel = node.level;
  mSlot.current = {static_cast<std::uint16_t>(node.level + 1),
                   static_cast<std::uint16_t>(GetPage().GetChildRange(node).first)};
  mSlot.currentKey = kBeginOfList;
  mSlot.state = HBAMSlot::kOnNode;
  return true;
}

// As many trees as fit into so many bytes and belong into a gap before another node.
std::string_view HPosChange::TakeTrees(std::string_view trees, std::int32_t room, Search const& gap) const {
  auto const* const bytes = reinterpret_cast<unsigned char const*>(trees.data());
  std::uint16_t const level = static_cast<std::uint16_t>(gap.parent.level + 1);
  bool const goesOn = gap.index == gap.siblings.end;  // in the next page
  HFrame* const right = goesOn && GetPage().GetNextPage() != 0 ? Pin(GetPage().GetNextPage()) : nullptr;
  HNode next;
  if (right && right->GetPage().CountOf(level) != 0) next = right->GetPage().GetNode({level, 0});
  if (!goesOn) next = GetPage().GetNode({level, static_cast<std::uint16_t>(gap.index)});
  std::size_t size = 0;
  std::size_t last = 0;
  while (size < trees.size() && next.Bytes()) {
    HNode const tree(bytes + size);
    std::size_t const end = size + HNode::SizeOfTree(bytes + size, trees.size() - size);
    if (static_cast<std::int32_t>(end) > room) break;
    if (next.Compare(HSubKey(tree.KeyBytes(), tree.KeyLength())) <= 0) break;
    last = std::exchange(size, end);
  }
  mCache.UnpinPage(2, right);
  if (goesOn && last != 0) {
    HBKey<255> key;
    HNode(bytes + last).GetKey(key);
    if (!BelongsHere(HSubKeys(mSlot.anchorKey, key))) size = HNode::SizeOfTree(bytes, trees.size());
  }
  return trees.substr(0, size);
}

namespace {

// Else a page takes nothing of it, and a new one would be empty: nobody would find what lies behind that.
bool BeginsWithWholeTree(std::string_view nodes, std::size_t most) {
  std::size_t at = 0;
  for (int depth = 0; at < nodes.size();) {
    HNode const node(reinterpret_cast<unsigned char const*>(nodes.data()) + at);
    at += node.Size();
    depth += node.IsEnd() ? -1 : node.HasChildren() ? 1 : 0;
    if (depth == 0) return at <= most;
    if (at > most) break;
  }
  return false;
}

}  // namespace

std::size_t HPosChange::PutTrees(std::string_view nodes) {
  HChangeUnit const unit(mSlot.file);
  constexpr std::int32_t kForChanges = 160;  // left free behind what is appended, as PutTree does
  constexpr std::int32_t kMostInPage = static_cast<std::int32_t>(GetMostInPage());
  std::string_view left = nodes;
  for (bool hasSplit = false; !left.empty();) {
    HNode const tree(reinterpret_cast<unsigned char const*>(left.data()));
    HBKey<255> first;
    tree.GetKey(first);
    Search search(mSlot.anchorKey, first);
    if (!IsValid() || !search.keys.possible || !search.keys.CanBeMade()) break;
    mSlot.nearby = true;
    bool const found = Locate(search, Nearby::kYes);
    if (found || search.lost || search.depth + 1 != search.keys.count || search.siblings.IsEmpty()) break;
    mSlot.currentKey = kBeginOfList;
    mSlot.current = {};
    bool const isAppended = IsBehindAll(search);
    // Behind all others each page takes as many as fit, without a look at them before.
    auto const take = [&](std::int32_t room) { return isAppended ? left : TakeTrees(left, room, search); };
    auto const put = [&](HPageChange page, std::string_view trees, std::int32_t room) {
      std::size_t const size =
          page.InsertTrees(search.parent, search.index, trees, static_cast<std::size_t>(std::max(room, 0)));
      left.remove_prefix(size);
      return size != 0;
    };
    std::int32_t const free = GetPage().GetFreeSpace() - (isAppended ? kForChanges : 0);
    if (put(Change(), take(free), free)) {
      hasSplit = false;
      continue;
    }
    // Few that come between others share a page with their neighbours.
    std::string_view const next = take(kMostInPage);
    if (!BeginsWithWholeTree(next, GetMostInPage()) || (!isAppended && next.size() < GetMostInPage() / 4))
      break;
    if (GetPage().OnlyEndsFollow(search.parent, search.index)) {
      BeginNextPage(search, [&](HPageChange page) {
        put(page, next, kMostInPage);
        return HSlotPos();
      });
      if (!mSlot.file->IsOpen()) break;
    } else {
      // What follows gets a page of its own once.
      HSlotPos const last{static_cast<std::uint16_t>(search.parent.level + 1),
                          static_cast<std::uint16_t>(search.index - 1)};
      if (hasSplit || search.index < search.siblings.first + 2 ||
          !SplitPage(mFrame, GetPage(), GetPage().LastLeafBelow(last)))
        break;
      hasSplit = true;
    }
  }
  return nodes.size() - left.size();
}

namespace {

// What a patch does to one child of a node.
struct PatchedChild {
  unsigned char const* bytes;  // as it will be
  std::uint32_t size;          // with what lies below it; 0: it goes
  std::int32_t growth;         // of the room that it takes
  std::uint32_t index;
  bool exists;
};

void Apply(HPageChange page, HSlotPos parent, PatchedChild const& child) {
  HNode const value(child.bytes);
  std::uint16_t const level = static_cast<std::uint16_t>(parent.level + 1);
  HSlotPos const at{level, static_cast<std::uint16_t>(child.index)};
  bool const isLeaf = !value.HasChildren() && (!child.exists || page->GetChildRange(at).IsEmpty());
  if (child.exists && isLeaf && child.size != 0) {
    page.ReplaceData(at, value.Data(), value.DataLength());
    return;
  }
  if (child.exists) page.RemoveNodes(level, {child.index, child.index + 1});
  if (child.size == 0) return;
  if (value.HasChildren()) {
    page.InsertTree(parent, child.index, value.GetBytes(child.size));
  } else {
    page.InsertNode(parent, child.index, HSubKey(value.KeyBytes(), value.KeyLength()), value.Data(),
                    value.DataLength());
  }
}

// The node of a counter with its next number.
std::string CountUp(HPage const& page, std::uint16_t level, HPage::Range siblings, HBAbstractKey const& key) {
  HBSerialKey<9> number(0);
  std::uint32_t index = 0;
  if (page.SearchLevel(HSubKey(key.GetKeyString() + 1), level, siblings, index)) {
    HNode const stored = page.GetNode({level, static_cast<std::uint16_t>(index)});
    if (stored.DataLength() < 10) {
      number.GetKeyString()[0] = static_cast<unsigned char>(stored.DataLength());
      std::memcpy(number.GetKeyString() + 1, stored.Data(), stored.DataLength());
    }
  }
  number.IncrementSerialKey(1);
  std::string counted;
  HNode::AppendTo(counted, HSubKey(key.GetKeyString() + 1),
                  {reinterpret_cast<char const*>(number.GetKeyString() + 1), number.Length()});
  return counted;
}

}  // namespace

bool HPosChange::PatchTree(HBAbstractKey const& key, std::string_view nodes, HBAbstractKey const& counter) {
  HChangeUnit const unit(mSlot.file);
  constexpr std::size_t kMostValues = 64;
  Search search(mSlot.anchorKey, key);
  if (!IsValid() || key.IsEmpty() || !search.keys.possible) return false;
  if (!Locate(search, Nearby::kYes)) return false;
  HPage const& page = GetPage();
  HSlotPos const node = search.parent;
  HPage::Range const children = page.GetChildRange(node);
  std::uint16_t const level = static_cast<std::uint16_t>(node.level + 1);
  if (children.IsEmpty() || page.ContinuedFromPrevious(node) || page.ContinuesToNext(node)) return false;

  PatchedChild patched[kMostValues + 1];
  std::size_t count = 0;
  auto const add = [&](unsigned char const* bytes, std::uint32_t size) {
    PatchedChild& child = patched[count++];
    child.bytes = bytes;
    HNode const value(bytes);
    child.size = HNode::IsNote(bytes, size) ? 0 : size;
    child.exists =
        page.SearchLevel(HSubKey(value.KeyBytes(), value.KeyLength()), level, children, child.index);
    child.growth = static_cast<std::int32_t>(child.size);
    if (child.exists)
      child.growth -=
          static_cast<std::int32_t>(page.GetNode({level, static_cast<std::uint16_t>(child.index)}).Size());
  };
  for (std::size_t at = 0; at < nodes.size();) {
    auto const* const bytes = reinterpret_cast<unsigned char const*>(nodes.data()) + at;
    std::uint32_t const size = HNode::SizeOfTree(bytes, nodes.size() - at);
    if (count == kMostValues) return false;
    add(bytes, size);
    at += size;
  }
  std::string counted;
  if (!counter.IsEmpty()) {
    counted = CountUp(page, level, children, counter);
    add(reinterpret_cast<unsigned char const*>(counted.data()), static_cast<std::uint32_t>(counted.size()));
  }
  // The last one is changed first: room that an earlier one gives back comes too late for it.
  std::int32_t growth = 0;
  for (std::size_t i = count; i-- > 0;) {
    growth += patched[i].growth;
    if (!page.HasRoom(growth)) return false;
  }
  while (count > 0) Apply(Change(), node, patched[--count]);
  mSlot.current = {};
  mSlot.currentKey = key;
  return true;
}

std::size_t HPosChange::DeleteLists(std::span<HBSerialKey<9> const> keys) {
  HChangeUnit const unit(mSlot.file);
  Search search(mSlot.anchorKey, keys[0]);
  if (!IsValid() || !search.keys.possible || !Locate(search, Nearby::kYes)) return 0;
  HPage const& page = GetPage();
  int const level = search.parent.level;
  HPage::Range const siblings = page.GetChildRange(page.GetParent(search.parent));
  std::uint32_t indices[512];
  std::size_t count = 0;
  std::uint32_t index = search.parent.index;
  for (;;) {
    HSlotPos const node{static_cast<std::uint16_t>(level), static_cast<std::uint16_t>(index)};
    HPage::Range const children = page.GetChildRange(node);
    if (children.IsEmpty() || page.ContinuedFromPrevious(node) || page.ContinuesToNext(node)) break;
    indices[count++] = index;
    if (count == keys.size() || count == std::size(indices)) break;
    if (!page.SearchLevel(HSubKey(keys[count].GetKeyString() + 1), level, {index + 1, siblings.end}, index))
      break;
  }
  // Something must stay to hold the page in the tree.
  while (count > 0 && siblings.end - siblings.first - count < 2) --count;
  if (count == 0) return 0;
  Change().RemoveLists(level, {indices, count});
  mSlot.current = {};
  mSlot.currentKey = keys[count - 1];
  if (page.GetFreeSpace() >= kThinPage) MergeThinPage(mFrame);
  return count;
}

bool HPosChange::InsertKey(HBAbstractKey const& key, bool* isThere) {
  HChangeUnit const unit(mSlot.file);
  Search search(mSlot.anchorKey, key);
  if (!IsValid() || key.IsEmpty() || !search.keys.possible || !search.keys.CanHaveList()) return false;
  bool const found = Locate(search, Nearby::kYes);
  if (search.lost || (!found && search.depth < mSlot.anchorLevel)) {
    Lose();
    return false;
  }
  mSlot.currentKey = key;
  mSlot.state = HBAMSlot::kOnNode;
  if (found) {
    mSlot.current = search.parent;
    if (isThere && !IsLeaf()) return *isThere = true;
    if (!IsLeaf() && !DeleteChildren()) return false;
    ChangePage(2, [&](HPageChange page) {
      page.ReplaceData(search.parent, nullptr, 0);
      page.AddHierarchy(search.parent);
      return search.parent;
    });
    return true;
  }
  std::int32_t room = 2;
  for (int i = search.depth; i < search.keys.count; ++i) {
    room += static_cast<std::int32_t>(HNode::SizeFor(search.keys.keys[i].length, 0)) + 2;
  }
  ChangePage(room, [&](HPageChange page) {
    HSlotPos const top = InsertChain(page, search, nullptr, 0, true);
    mSlot.current = search.depth + 1 == search.keys.count ? top : HSlotPos();
    return top;
  });
  return true;
}

bool HPosChange::DeleteKey(HBAbstractKey const& key) {
  HChangeUnit const unit(mSlot.file);
  if (key.IsEmpty() || !FindKey(key) || GetNode().IsMarker()) return false;
  // Mostly those behind it go next.
  GetPage().PrefetchNode(mSlot.current.level, mSlot.current.index + 4u);
  if (mAccess != Access::kWholeFile) {
    // With one page alone the node must be all that goes: no page may get empty or worth a merge.
    HPage::Range const siblings = GetPage().GetChildRange(GetPage().GetParent(mSlot.current));
    std::int32_t const free = GetPage().GetFreeSpace() + static_cast<std::int32_t>(GetNode().Size());
    if ((!IsLeaf() || siblings.end - siblings.first == 1 || free >= kThinPage) && LeaveToWholeFile())
      return false;
  }
  if (!IsLeaf() && !DeleteChildren()) return false;
  RemoveNode();
  return true;
}

bool HPosChange::DeleteBelowAnchor() {
  HChangeUnit const unit(mSlot.file);
  if (mSlot.anchorLevel == 0) {
    // The root is no node of its own: its children go one by one.
    if (!FirstChild()) return false;
    while (NextSlot()) {
      HBKey<255> const child = mSlot.currentKey;
      if (!DeleteKey(child) || !FirstChild()) return false;
    }
    return FirstChild();
  }
  if (!FindKey(KNull)) return false;
  if (!IsLeaf() && !DeleteChildren()) return false;
  HSlotPos const anchor = mSlot.current;
  ChangePage(2, [&](HPageChange page) {
    page.AddHierarchy(anchor);
    return anchor;
  });
  return FirstChild();
}

// Removes everything below the node where the walker stands, in as many pages as it fills.
bool HPosChange::DeleteChildren() {
  std::uint16_t const level = mSlot.current.level;
  bool goesOn = GetPage().ContinuesToNext(mSlot.current);
  Change().RemoveChildren(mSlot.current);
  while (goesOn) {
    std::uint32_t const next = GetPage().GetNextPage();
    HFrame* const frame = next ? Pin(next) : nullptr;
    if (!frame) return false;
    HPage const& page = frame->GetPage();
    HSlotPos const repeated{level, 0};
    if (page.CountOf(level) == 0 || page.IsIndex() || page.GetPreviousPage() != mFrame->GetPageNumber()) {
      mCache.UnpinPage(2, frame);
      mSlot.file->ForceClose(824);
      return false;
    }
    HBKey<255> oldFirst;
    page.GetFirstKey(oldFirst);
    goesOn = page.ContinuesToNext(repeated);
    HSlotPos const parent = page.GetParent(repeated);
    HPageChange(*frame).RemoveNodes(level, {0, 1});
    if (page.GetChildRange(parent).IsEmpty()) {
      // Nothing but repeated ancestors is left.
      FreeTreePage(frame, oldFirst);
      continue;
    }
    HBKey<255> newFirst;
    page.GetFirstKey(newFirst);
    RemoveEntry(1, oldFirst, next);
    InsertEntry(1, newFirst, next);
    mCache.UnpinPage(2, frame);
  }
  // In a damaged tree other pages can have taken this one along.
  if (mSlot.file->IsOpen() && mSlot.current.index < GetPage().CountOf(level)) return true;
  mSlot.file->ForceClose(824);
  Lose();
  return false;
}

// Removes the node where the walker stands, which has no children any more, and leaves the walker in its gap.
void HPosChange::RemoveNode() {
  HSlotPos const pos = mSlot.current;
  HSlotPos const parent = GetPage().GetParent(pos);
  HPage::Range siblings = GetPage().GetChildRange(parent);
  bool const isLast = siblings.end - siblings.first == 1;
  HBKey<255> firstKey;
  if (isLast) GetPage().GetFirstKey(firstKey);
  Change().RemoveNodes(pos.level, {pos.index, pos.index + 1u});
  --siblings.end;
  if (isLast) {
    HFrame* const frame = std::exchange(mFrame, nullptr);
    mSlot.currentPage = kNoPage;
    mSlot.current = {};
    FreeTreePage(frame, firstKey);
    return;
  }
  mSlot.state = pos.index < siblings.end ? HBAMSlot::kBeforeNode : HBAMSlot::kAfterNode;
  mSlot.current.index = static_cast<std::uint16_t>(std::min<std::uint32_t>(pos.index, siblings.end - 1));
  if (GetPage().GetFreeSpace() >= kThinPage) {
    HFrame* const before = mFrame;
    MergeThinPage(mFrame);
    if (mFrame != before) mSlot.current = {};
  }
}

}  // namespace Velmar
