#include "DBTaskKind.h"
#include "HBFile.h"
#include "support/Task.h"
#include "vaultine/btree/HPosChange.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// Compacting a file. Each step leaves a sound tree, so that it can end after any of them.

namespace {

constexpr std::uint32_t kPagesAtOnce = 16;  // between two of these others get at the file

HBAMSlot RootOf(HBFile& file) {
  HBAMSlot slot;
  slot.file = &file;
  slot.anchorLevel = 0;
  return slot;
}

}  // namespace

// Goes on at the page with the given first key, and leaves there the first key of the page where it ended; none at the end
// of the level.
Error HPosChange::MergeSome(std::uint16_t level, HBKey<255>& from, std::uint32_t& passed,
                            std::uint32_t& freed) {
  HFrame* left = DescendTo(level, HSubKeys(from));
  if (!left) return kErrorDamaged;
  from.Clear();
  for (std::uint32_t i = 0; left->GetPage().GetNextPage() != 0 && left->GetPageNumber() != 1; ++i, ++passed) {
    if (i == kPagesAtOnce) {
      left->GetPage().GetFirstKey(from);
      break;
    }
    HFrame* const right = Pin(left->GetPage().GetNextPage());
    if (!right) {
      mCache.UnpinPage(2, left);
      return kErrorDamaged;
    }
    HChangeUnit const unit(mSlot.file);
    if (TryMerge(left, right)) {
      ++freed;
      // The root may have taken over what was left of the level.
      if (!mSlot.file->IsOpen() || left->GetPage().IsFree()) break;
    } else {
      if (level == 0) FillUp(left, right);
      mCache.UnpinPage(2, left);
      left = right;
    }
  }
  mCache.UnpinPage(2, left);
  return mSlot.file->IsOpen() ? 0 : kErrorDamaged;
}

// Pages that are half full have no room for each other. What goes from the second one to the first leaves it thin enough for the next.
void HPosChange::FillUp(HFrame* left, HFrame* right) {
  // The index may need a page for the other key with which the second one begins, and the file closes when there is no room for it.
  constexpr std::uint32_t kMostPages = 4;
  constexpr std::uint64_t kLittleSpace = 1 << 20;
  HBFile& file = *mSlot.file;
  if (file.GetFreeList().Count() < kMostPages && file.GetFreeSpaceOnVol() < kLittleSpace) return;
  std::int32_t const area = static_cast<std::int32_t>(left->GetPage().GetNodeAreaSize());
  // A large value at the end may be too much for a page that would be nearly full without it.
  for (std::int32_t const wanted : {area * 15 / 16, area * 13 / 16}) {
    bool const isWorthIt = wanted - left->GetPage().UsedBytes() >= area / 8;
    if (!isWorthIt || !file.IsOpen() || ShareNodes(left, right, {}, wanted)) return;
  }
}

Error HPosChange::MergeThinPages(HBFile& file, std::uint32_t& pagesFreed) {
  pagesFreed = 0;
  if (!file.IsOpen()) return kErrorFileNotOpen;
  if (Error reason; file.IsReadOnly(reason)) return reason;
  Task task(kMergingPages, Task::kCancellable, 0, file.CountPages());
  task.Begin(file.GetPath().GetUserEntryFormat());
  std::uint32_t passed = 0;
  std::uint32_t written = 0;
  for (std::uint16_t level = 0;; ++level) {
    HBKey<255> from(kBeginOfList);
    while (!from.IsEmpty()) {
      if (!task.Continue(passed)) return kErrorCancelled;
      if (Error const error = WriteNowAndThen(file, passed, written); error != 0) return error;
      FileLock lock(&file);
      HBAMSlot slot = RootOf(file);
      HPosChange walker(slot);
      HFrame* const root = walker.Pin(1);
      if (!root) return kErrorDamaged;
      bool const isTop = level >= root->GetPage().GetLevel();
      walker.mCache.UnpinPage(2, root);
      if (isTop) {
        lock.Release();
        Error const error = RemoveFreePages(file, &task);
        task.End();
        return error;
      }
      if (Error const error = walker.MergeSome(level, from, passed, pagesFreed); error != 0) return error;
    }
  }
}

// Puts some pages of a level into their places, from the one with the given first key on, and leaves there the key of the next one; none
// at the end of the level. The page that has a number which another is to get makes way to a free one.
Error HPosChange::OrderSome(std::uint16_t level, HBKey<255>& from, std::uint32_t& target) {
  HBFile& file = *mSlot.file;
  if (!file.IsOpen()) return kErrorFileNotOpen;
  std::uint32_t spare = 0;
  if (file.IsFreeListClear()) {
    HFrame* const added = mCache.GetNewPage(&file, spare);
    if (!added) return file.IsOpen() ? Error(kErrorDamaged) : file.Flush();
    mCache.FreePage(added);
  }
  HFrame* const root = Pin(1);
  if (!root) return kErrorDamaged;
  std::uint32_t const last = root->GetPage().GetNextPage();
  mCache.UnpinPage(2, root);
  HFrame* const first = DescendTo(level, HSubKeys(from));
  if (!first) return kErrorDamaged;
  std::uint32_t page = first->GetPageNumber();
  mCache.UnpinPage(2, first);
  from.Clear();
  if (page == 1) return 0;  // the tree has lost the level meanwhile
  // What others have made meanwhile may not find a place in the order.
  for (std::uint32_t i = 0; page != 0 && target <= last; ++i, ++target) {
    if (i == kPagesAtOnce) {
      HFrame* const next = Pin(page);
      if (!next) return kErrorDamaged;
      next->GetPage().GetFirstKey(from);
      mCache.UnpinPage(2, next);
      break;
    }
    if (page != target) {
      if (!file.GetFirstFreePageAndRemove(spare)) return kErrorDamaged;
      // Where the page that is wanted is free, nobody has to make way. The list may lack it, or have others before it that were freed
      // meanwhile.
      if (spare != target) {
        HFrame* const wanted = mCache.PinPage(2, &file, target, kPinNoFreeCheck);
        if (!wanted) return kErrorDamaged;
        bool const isFree = wanted->GetPage().IsFree();
        mCache.UnpinPage(2, wanted);
        if (isFree) {
          file.AddFreePageNum(spare);
        } else if (Error const error = MovePage(target, spare); error != 0) {
          return error;
        }
        file.RemoveFreePageNum(target);
      }
      if (Error const error = MovePage(page, target); error != 0) return error;
    }
    HFrame* const frame = Pin(target);
    if (!frame) return kErrorDamaged;
    page = frame->GetPage().GetNextPage();
    mCache.UnpinPage(2, frame);
  }
  return 0;
}

Error HPosChange::OrderPages(HBFile& file) {
  if (!file.IsOpen()) return kErrorFileNotOpen;
  if (Error reason; file.IsReadOnly(reason)) return reason;
  Task task(kOrderingPages, Task::kCancellable, 0, file.CountPages());
  task.Begin(file.GetPath().GetUserEntryFormat());
  if (Error const error = RemoveFreePages(file, &task); error != 0) return error;
  std::uint16_t level = 0;
  {
    FileLock const lock(&file);
    HBAMSlot slot = RootOf(file);
    HPosChange walker(slot);
    HFrame* const root = walker.Pin(1);
    if (!root) return kErrorDamaged;
    level = root->GetPage().GetLevel();
    walker.mCache.UnpinPage(2, root);
  }
  std::uint32_t target = 2;
  std::uint32_t written = target;
  Error error;
  while (error == 0 && level-- > 0) {
    for (HBKey<255> from(kBeginOfList); error == 0 && !from.IsEmpty();) {
      error = task.Continue(target) ? WriteNowAndThen(file, target, written) : Error(kErrorCancelled);
      if (error != 0) break;
      FileLock const lock(&file);
      HBAMSlot slot = RootOf(file);
      HPosChange walker(slot);
      error = walker.OrderSome(level, from, target);
    }
  }
  // Also the spare one: a full disk has no room for that, and would get nothing else either.
  Error const freed = RemoveFreePages(file, nullptr);
  return error != 0 ? error : freed;
}

}  // namespace Velmar
