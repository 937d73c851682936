#include "DBTaskKind.h"
#include "HBFile.h"
#include "support/Task.h"
#include "vaultine/btree/HPosChange.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// Compacting a file. Each step leaves a sound tree, so that it can end after any of them.

namespace {

constexpr std::uint32_t kPagesAtOnce = 64;  // between two of these others get at the file

HBAMSlot RootOf(HBFile& file) {
  HBAMSlot slot;
  slot.file = &file;
  slot.anchorLevel = 0;
  return slot;
}

}  // namespace

std::uint32_t HPosChange::FindFirstPage(std::uint16_t level) const {
  HFrame* const frame = DescendTo(level, HSubKeys(kBeginOfList));
  if (!frame) return 0;
  std::uint32_t const number = frame->GetPageNumber();
  mCache.UnpinPage(2, frame);
  return number;
}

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
      mCache.UnpinPage(2, left);
      left = right;
    }
  }
  mCache.UnpinPage(2, left);
  return mSlot.file->IsOpen() ? 0 : kErrorDamaged;
}

Error HPosChange::MergeThinPages(HBFile& file, std::uint32_t& pagesFreed) {
  pagesFreed = 0;
  if (!file.IsOpen()) return kErrorFileNotOpen;
  if (Error reason; file.IsReadOnly(reason)) return reason;
  Task task(kMergingPages, Task::kCancellable, 0, file.GetLastPageNum(true));
  task.Begin(file.GetPath().GetUserEntryFormat());
  std::uint32_t passed = 0;
  for (std::uint16_t level = 0;; ++level) {
    HBKey<255> from(kBeginOfList);
    while (!from.IsEmpty()) {
      if (!task.Continue(passed)) return kErrorCancelled;
      FileLock const lock(&file);
      HBAMSlot slot = RootOf(file);
      HPosChange walker(slot);
      HFrame* const root = walker.Pin(1);
      if (!root) return kErrorDamaged;
      bool const isTop = level >= root->GetPage().GetLevel();
      walker.mCache.UnpinPage(2, root);
      if (isTop) {
        Error const error = RemoveFreePages(file, &task);
        task.End();
        return error;
      }
      if (Error const error = walker.MergeSome(level, from, passed, pagesFreed); error != 0) return error;
    }
  }
}

// The page that has a number which another is to get makes way to a free one.
Error HPosChange::OrderPages(HBFile& file) {
  if (!file.IsOpen()) return kErrorFileNotOpen;
  if (Error reason; file.IsReadOnly(reason)) return reason;
  FileLock const lock(&file);
  Task task(kOrderingPages, Task::kCancellable, 0, file.GetLastPageNum(true));
  task.Begin(file.GetPath().GetUserEntryFormat());
  if (Error const error = RemoveFreePages(file, &task); error != 0) return error;
  HBAMSlot slot = RootOf(file);
  HPosChange walker(slot);
  HFrame* const root = walker.Pin(1);
  if (!root) return kErrorDamaged;
  std::uint16_t level = root->GetPage().GetLevel();
  walker.mCache.UnpinPage(2, root);

  std::uint32_t spare = 0;
  HFrame* const added = walker.mCache.GetNewPage(&file, spare);
  if (!added) return file.IsOpen() ? kErrorDamaged : file.Flush();
  walker.mCache.FreePage(added);
  std::uint32_t target = 2;
  while (level-- > 0) {
    for (std::uint32_t page = walker.FindFirstPage(level); page != 0; ++target) {
      if (page != target) {
        if (!file.GetFirstFreePageAndRemove(spare)) return kErrorDamaged;
        // Where the page that is wanted is free, nobody has to make way. The list may lack it, as above.
        if (spare != target) {
          HFrame* const wanted = walker.mCache.PinPage(2, &file, target, kPinNoFreeCheck);
          if (!wanted) return kErrorDamaged;
          bool const isFree = wanted->GetPage().IsFree();
          walker.mCache.UnpinPage(2, wanted);
          if (isFree) {
            file.AddFreePageNum(spare);
          } else {
            if (Error const error = walker.MovePage(target, spare); error != 0) return error;
            static_cast<void>(file.GetFirstFreePageAndRemove(spare));
          }
        }
        if (Error const error = walker.MovePage(page, target); error != 0) return error;
      }
      HFrame* const frame = walker.Pin(target);
      if (!frame) return kErrorDamaged;
      page = frame->GetPage().GetNextPage();
      walker.mCache.UnpinPage(2, frame);
      if (!task.Continue(target)) return kErrorCancelled;
    }
  }
  Error const error = RemoveFreePages(file, nullptr);
  task.End();
  return error;
}

}  // namespace Velmar
