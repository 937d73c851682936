#include "HBFile.h"
#include "support/Debug.h"
#include "support/Task.h"
#include "vaultine/btree/HPosChange.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// Splitting, merging and freeing pages, and the index that leads to them. The leftmost page of each level is
// filed under the begin of the root's list and is never freed; every other one under its first key, which may
// have been deleted since as long as its list is still the first in the page.

namespace {
constexpr std::int32_t kRoomForMerge = 4891;  // free bytes that two neighbours need to become one
}  // namespace

// --- Chains ------------------------------------------------------------------------------------------------

void HPosChange::LinkAfter(HFrame* left, HFrame* right) {
  ForgetTail();
  std::uint32_t const next = left->GetPage().GetNextPage();
  HPageChange(*right).Link(left->GetPageNumber(), next, right->GetPage().GetLevel());
  HPageChange(*left).LinkNext(right->GetPageNumber());
  if (HFrame* const neighbour = next ? Pin(next) : nullptr) {
    HPageChange(*neighbour).LinkPrevious(right->GetPageNumber());
    mCache.UnpinPage(2, neighbour);
  }
}

void HPosChange::Unlink(HFrame* frame) {
  ForgetTail();
  std::uint32_t const previous = frame->GetPage().GetPreviousPage();
  std::uint32_t const next = frame->GetPage().GetNextPage();
  if (HFrame* const neighbour = previous ? Pin(previous) : nullptr) {
    HPageChange(*neighbour).LinkNext(next);
    mCache.UnpinPage(2, neighbour);
  }
  if (HFrame* const neighbour = next ? Pin(next) : nullptr) {
    HPageChange(*neighbour).LinkPrevious(previous);
    mCache.UnpinPage(2, neighbour);
  }
}

// --- Splitting ---------------------------------------------------------------------------------------------

// Shares nodes between a page and a new one behind it. They are the page's own, or those of one that has
// outgrown its block.
bool HPosChange::SplitPage(HFrame* frame, HPage const& source, HSlotPos lastLeft) {
  ForgetTail();
  if (frame->GetPageNumber() == 1) {
    SplitRoot(frame, source, lastLeft);
    return true;
  }
  std::uint32_t number = 0;
  HFrame* const right = mCache.GetNewPage(mSlot.file, number);
  if (!right) return false;  // the file can't grow, and has been closed by force
  if (!HPageChange(*frame).TakeParts(source, lastLeft, HPageChange(*right))) {
    mCache.FreePage(right);
    mSlot.file->ForceClose(824);
    return false;
  }
  LinkAfter(frame, right);
  HBKey<255> firstKey;
  right->GetPage().GetFirstKey(firstKey);
  std::uint16_t const level = static_cast<std::uint16_t>(right->GetPage().GetLevel() + 1);
  mCache.UnpinPage(2, right);
  InsertEntry(level, firstKey, number);
  return true;
}

// The tree grows at the root alone: its entries move to two new pages, and it names these.
void HPosChange::SplitRoot(HFrame* root, HPage const& overfull, HSlotPos lastLeft) {
  std::uint32_t leftNumber = 0;
  std::uint32_t rightNumber = 0;
  HFrame* const left = mCache.GetNewPage(mSlot.file, leftNumber);
  HFrame* const right = left ? mCache.GetNewPage(mSlot.file, rightNumber) : nullptr;
  if (!right) {
    mCache.UnpinPage(2, left);
    return;
  }
  if (!HPageChange(*left).TakeParts(overfull, lastLeft, HPageChange(*right))) {
    mCache.FreePage(left);
    mCache.FreePage(right);
    mSlot.file->ForceClose(824);
    return;
  }
  LinkAfter(left, right);
  HBKey<255> firstKey;
  right->GetPage().GetFirstKey(firstKey);
  mCache.UnpinPage(2, left);
  mCache.UnpinPage(2, right);

  HPageChange page(*root);
  std::uint32_t const lastPage = page->GetNextPage();
  std::uint16_t const level = static_cast<std::uint16_t>(page->GetLevel() + 1);
  page.Clear();
  page.Link(0, lastPage, level);
  unsigned char number[4];
  PutBig32(number, leftNumber);
  page.InsertNode({0, 0}, 0, HSubKey(KBeginH.GetKeyString()), number, 4);
  InsertEntry(level, firstKey, rightNumber);
}

// --- Entries -----------------------------------------------------------------------------------------------

void HPosChange::InsertEntry(std::uint16_t level, HBAbstractKey const& key, std::uint32_t page) {
  Search search(key);
  HFrame* const frame = DescendTo(level, search.keys);
  if (!frame) return;
  if (SearchPage(frame->GetPage(), search) && frame->GetPage().GetChildRange(search.parent).IsEmpty()) {
    // Another page is filed under this key already.
    mCache.UnpinPage(2, frame);
    mSlot.file->ForceClose(824);
    return;
  }
  unsigned char number[4];
  PutBig32(number, page);
  auto const insert = [&](HPageChange index) {
    if (SearchPage(*index, search)) {
      // Others stand below the node: this page is the one with the begin of its list.
      index.InsertNode(search.parent, index->GetChildRange(search.parent).first,
                       HSubKey(KBeginH.GetKeyString()), number, 4);
      return search.parent;
    }
    HSlotPos parent = search.parent;
    std::uint32_t at = search.index;
    if (parent.level > 0 && index->GetChildRange(parent).IsEmpty()) {
      index.MakePathNode(parent);
      at = index->GetChildRange(parent).end;
    }
    HSlotPos top;
    for (int i = search.depth; i < search.keys.count; ++i) {
      bool const last = i + 1 == search.keys.count;
      index.InsertNode(parent, at, search.keys.keys[i], last ? number : nullptr, last ? 4 : 0);
      parent = {static_cast<std::uint16_t>(parent.level + 1), static_cast<std::uint16_t>(at)};
      if (!top) top = parent;
      at = index->GetChildRange(parent).first;
    }
    return top;
  };
  std::int32_t room = 16;
  for (int i = 0; i < search.keys.count; ++i) {
    room += static_cast<std::int32_t>(HNode::SizeFor(search.keys.keys[i].length, 4));
  }
  if (frame->GetPage().HasRoom(room)) {
    insert(HPageChange(*frame));
  } else {
    HPage overfull(HPage::kBlockSize / 2);
    overfull.SetNodeAreaSize(static_cast<std::uint16_t>(frame->GetPage().GetNodeAreaSize()));
    if (overfull.CopyNodes(frame->GetPage())) {
      HSlotPos const top = insert(HPageChange(overfull));
      SplitPage(frame, overfull, HPageSplit::OfOverfull(overfull, top));
    } else {
      mSlot.file->ForceClose(824);
    }
  }
  mCache.UnpinPage(2, frame);
}

void HPosChange::RemoveEntry(std::uint16_t level, HBAbstractKey const& key, std::uint32_t page) {
  HSubKeys const keys(key);
  HFrame* frame = DescendTo(level, keys);
  if (!frame) return;
  HPage const& index = frame->GetPage();
  HSlotPos entry = index.FindEntry(keys);
  std::uint32_t const found = index.GetNode(entry).DataLength() == 4 ? index.GetEntryPage(entry) : 0;
  if (found != page) {
    DebugPrint(2) << "***Bad index page, deleting: " << page << ", found: " << found
                  << ", path: " << key.KeyToText();
    mCache.UnpinPage(2, frame);
    mSlot.file->ForceClose(824);
    return;
  }
  HBKey<255> oldFirst;
  index.GetFirstKey(oldFirst);
  bool const wasFirst = entry == index.FirstLeafBelow({0, 0});
  // With the entry go the nodes that only led to it.
  for (HSlotPos parent = index.GetParent(entry); parent.level > 0; parent = index.GetParent(entry)) {
    HPage::Range const siblings = index.GetChildRange(parent);
    if (siblings.end - siblings.first > 1) break;
    entry = parent;
  }
  HPageChange(*frame).RemoveNodes(entry.level, {entry.index, entry.index + 1u});
  std::uint32_t const number = frame->GetPageNumber();
  if (number != 1 && index.CountOf(1) == 0) {
    FreeTreePage(frame, oldFirst);
    return;
  }
  if (number == 1) {
    CollapseRoot(frame);
  } else {
    if (wasFirst) {
      HBKey<255> newFirst;
      index.GetFirstKey(newFirst);
      std::uint16_t const above = static_cast<std::uint16_t>(level + 1);
      RemoveEntry(above, oldFirst, number);
      InsertEntry(above, newFirst, number);
    }
    if (index.GetFreeSpace() >= kThinPage) MergeThinPage(frame);
  }
  mCache.UnpinPage(2, frame);
}

// A root that names a single page takes over its entries. It never becomes a data page.
void HPosChange::CollapseRoot(HFrame* root) {
  HPage const& page = root->GetPage();
  while (page.GetLevel() >= 2 && page.HasSingleLeaf()) {
    HFrame* const child = Pin(page.GetEntryPage(page.FirstLeafBelow({0, 0})));
    if (!child) return;
    if (child->GetPage().GetNextPage() != 0 || child->GetPage().GetPreviousPage() != 0) {
      mCache.UnpinPage(2, child);
      return;
    }
    if (!HPageChange(*root).CopyNodes(child->GetPage())) mSlot.file->ForceClose(824);
    mCache.FreePage(child);
  }
}

// --- Freeing and merging -----------------------------------------------------------------------------------

// Takes a page out of the tree and unpins it. Its entry is found by the first key that it had.
void HPosChange::FreeTreePage(HFrame* frame, HBAbstractKey const& firstKey) {
  Unlink(frame);
  RemoveEntry(static_cast<std::uint16_t>(frame->GetPage().GetLevel() + 1), firstKey, frame->GetPageNumber());
  mCache.FreePage(frame);
}

// Moves the nodes of the second page to the first and frees it.
bool HPosChange::TryMerge(HFrame* left, HFrame* right) {
  if (left->GetPage().GetFreeSpace() + right->GetPage().GetFreeSpace() < kRoomForMerge) return false;
  if (BeginsOrEndsTwice(left->GetPage(), right->GetPage())) return false;
  HBKey<255> firstKey;
  right->GetPage().GetFirstKey(firstKey);
  HPageChange(*left).AppendPage(right->GetPage());
  FreeTreePage(right, firstKey);
  return true;
}

// Joins a page with little in it to a neighbour, and leaves the pin on the page where its nodes are now.
void HPosChange::MergeThinPage(HFrame*& frame) {
  ForgetTail();
  std::uint32_t const next = frame->GetPage().GetNextPage();
  if (HFrame* const right = next ? Pin(next) : nullptr) {
    if (TryMerge(frame, right)) return;
    mCache.UnpinPage(2, right);
  }
  std::uint32_t const previous = frame->GetPage().GetPreviousPage();
  if (HFrame* const left = previous ? Pin(previous) : nullptr) {
    if (TryMerge(left, frame)) {
      frame = left;
      return;
    }
    mCache.UnpinPage(2, left);
  }
}

// --- Pages of a file ---------------------------------------------------------------------------------------

void HPosChange::CreateInitialPages(HBFile& file) {
  HChangeUnit const unit(&file);
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  HFrame* const root = cache.WriteNewPage(&file, 1);
  HPageChange(*root).Link(0, 2, 1);
  unsigned char number[4];
  PutBig32(number, 2);
  HPageChange(*root).InsertNode({0, 0}, 0, HSubKey(KBeginH.GetKeyString()), number, 4);
  HFrame* const data = cache.WriteNewPage(&file, 2);
  HPageChange(*data).AddHierarchy({0, 0});
  cache.UnpinPage(2, data);
  cache.UnpinPage(2, root);
}

// Gives a page another number, which must be free. One that the index doesn't lead to stays where it is: its keys lead to another
// page, which would be lost.
Error HPosChange::MovePage(std::uint32_t from, std::uint32_t to) {
  HChangeUnit const unit(mSlot.file);
  HFrame* const source = mCache.PinPage(2, mSlot.file, from, kPinNoFreeCheck);
  if (!source) return kErrorDamaged;
  HBKey<255> firstKey;
  source->GetPage().GetFirstKey(firstKey);
  HSubKeys const keys(firstKey);
  std::uint16_t const above = static_cast<std::uint16_t>(source->GetPage().GetLevel() + 1);
  HFrame* const parent = source->GetPage().IsFree() ? nullptr : DescendTo(above, keys);
  HSlotPos const entry = parent ? parent->GetPage().FindEntry(keys) : HSlotPos();
  bool const isFound = parent && parent->GetPage().GetNode(entry).DataLength() == 4 &&
                       parent->GetPage().GetEntryPage(entry) == from;
  if (!isFound) {
    mCache.UnpinPage(2, parent);
    mCache.UnpinPage(2, source);
    return kErrorDamaged;
  }
  HFrame* const target = mCache.WriteNewPage(mSlot.file, to);
  HPage const& page = target->GetPage();
  if (!HPageChange(*target).CopyNodes(source->GetPage())) {
    mCache.FreePage(target);
    mCache.UnpinPage(2, parent);
    mCache.UnpinPage(2, source);
    return kErrorDamaged;
  }
  HPageChange(*target).Link(source->GetPage().GetPreviousPage(), source->GetPage().GetNextPage(),
                            page.GetLevel());
  for (bool const forward : {false, true}) {
    std::uint32_t const number = forward ? page.GetNextPage() : page.GetPreviousPage();
    if (number == 0) continue;
    HFrame* const neighbour = Pin(number);
    if (!neighbour) {
      mCache.UnpinPage(2, parent);
      mCache.UnpinPage(2, source);
      mCache.UnpinPage(2, target);
      return kErrorDamaged;
    }
    forward ? HPageChange(*neighbour).LinkPrevious(to) : HPageChange(*neighbour).LinkNext(to);
    mCache.UnpinPage(2, neighbour);
  }
  HPageChange(*parent).SetEntryPage(entry, to);
  mCache.UnpinPage(2, parent);
  mCache.FreePage(source);
  mCache.UnpinPage(2, target);
  return 0;
}

// Some pages at a time: who is asked whether to go on may use the file, or wait for others who do. The end of the file is free after
// a look at it that nobody has interrupted.
Error HPosChange::RemoveFreePages(HBFile& file, Task* task) {
  constexpr std::uint32_t kPagesAtOnce = 16;
  // Moved without asking: a file whose close is stopped gets verified.
  constexpr std::uint32_t kLittle = 64;
  std::uint32_t moved = 0;
  std::uint32_t written = 0;
  for (std::uint32_t used = 0;;) {
    if (task && moved >= kLittle && !task->Continue(moved)) return kErrorCancelled;
    if (Error const error = task ? WriteNowAndThen(file, moved, written) : Error(0); error != 0) return error;
    FileLock const lock(&file);
    if (!file.IsOpen()) return kErrorFileNotOpen;
    if (file.IsReadOnly() || file.IsFreeListClear()) return 0;
    HBAMSlot slot;
    slot.file = &file;
    slot.anchorLevel = 0;
    HPosChange walker(slot);
    HFrame* const root = walker.Pin(1);
    if (!root) return kErrorDamaged;
    std::uint32_t const last = root->GetPage().GetNextPage();
    walker.mCache.UnpinPage(2, root);
    bool const isFromEnd = used == 0 || used > last;
    if (isFromEnd) used = last;
    std::uint32_t const most = task ? moved + kPagesAtOnce : UINT32_MAX;
    BitList& freePages = file.GetFreeList();
    for (; used > last - freePages.Count() && moved < most; --used) {
      if (Error const error = walker.MoveForward(used, moved); error != 0) return error;
    }
    if (used <= last - freePages.Count()) {
      if (isFromEnd) return walker.CutFile(last - freePages.Count(), last);
      used = 0;
    }
  }
}

// Before each step. Nobody else writes a file that is paused. All at once its pages would need as much room beside
// it, or in memory, as they have there. What a full disk has no room for would keep all that others change from it,
// too: there each step has the room of the one before.
Error HPosChange::WriteNowAndThen(HBFile& file, std::uint32_t pages, std::uint32_t& written) {
  constexpr std::uint32_t kPagesAtOnce = 4096;
  constexpr std::uint64_t kOfOneStep = 32 * HPage::kBlockSize;  // which each journal has
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  if (pages - written < kPagesAtOnce && cache.TakeRoomToFlush(file, kOfOneStep)) return 0;
  written = pages;
  Error const error = cache.WriteChangedPages(file, false);
  return error != 0 || cache.TakeRoomToFlush(file, kOfOneStep) ? error : Error(kErrorDiskFull);
}

// Into the first free page, unless this one is free itself.
Error HPosChange::MoveForward(std::uint32_t page, std::uint32_t& moved) {
  HBFile& file = *mSlot.file;
  if (file.GetFreeList().Contains(page)) return 0;
  // The list may lack some: nobody looks at all pages of a file that its log has brought forward.
  HFrame* const frame = mCache.PinPage(2, &file, page, kPinNoFreeCheck);
  if (!frame) return kErrorDamaged;
  bool const isFree = frame->GetPage().IsFree();
  mCache.UnpinPage(2, frame);
  if (isFree) {
    file.AddFreePageNum(page);
    return 0;
  }
  ++moved;
  std::uint32_t target = 0;
  return file.GetFirstFreePageAndRemove(target) ? MovePage(page, target) : Error(kErrorDamaged);
}

Error HPosChange::CutFile(std::uint32_t newLast, std::uint32_t last) {
  HBFile& file = *mSlot.file;
  for (std::uint32_t page = newLast + 1; page <= last; ++page) mCache.Forget(&file, page);
  HFrame* const root = Pin(1);
  if (!root) return kErrorDamaged;
  HPageChange(*root).LinkNext(newLast);
  file.SetLastPageNum(newLast, true);
  mCache.UnpinPage(2, root);
  file.ClearFreeList();
  return mCache.FlushFile(&file, kFlushLocked, newLast + 1);
}

}  // namespace Velmar
