#pragma once

#include <algorithm>
#include <utility>

#include "vaultine/btree/HPosInfo.h"

namespace Velmar {

// Searches many keys below one anchor, for who shares the file. Pages that lie far from each other are fetched from memory
// side by side: that takes much longer than all the rest.
class HPosAhead : public HPosInfo {
public:
  explicit HPosAhead(HBAMSlot& slot) : HPosInfo(slot, Access::kReadPages) {}

  // The keys ascend. Stands at each that is there and calls `take` with its place, until that answers false.
  template <class KeyAt, class Take>
  void FindEach(std::size_t count, KeyAt&& keyAt, Take&& take) {
    using Key = std::decay_t<decltype(keyAt(0))>;
    Window<Key> window(mCache);
    std::size_t next = 0;
    std::size_t pinned = 0;
    for (std::size_t i = 0; i < count; ++i) {
      // Who waits for a page while he has one may wait for himself: somebody who wants to change that comes first.
      Hold(nullptr);
      for (std::size_t soon = i + 1; soon < pinned; ++soon) SearchOn(window.pages[soon % kAhead]);
      for (; next < std::min(count, i + kAhead); ++next) {
        Coming<Key>& coming = window.pages[next % kAhead];
        coming.key = keyAt(next);
        coming.search = {};
        coming.page = FindPageOf(coming.key, window.index);
        if (coming.page == 0) return Lose();
        mCache.PrefetchPage(mSlot.file, coming.page);
      }
      for (; pinned < std::min(next, i + kPinned); ++pinned) {
        Coming<Key>& coming = window.pages[pinned % kAhead];
        coming.frame = mCache.PinPage(2, mSlot.file, coming.page, kPinFindOnly);
        // Who comes down to it sees whether the disk has brought another one.
        if (!coming.frame) coming.frame = DescendTo(0, HSubKeys(mSlot.anchorKey, coming.key));
        if (!coming.frame) return Lose();
      }
      Coming<Key>& here = window.pages[i % kAhead];
      Hold(std::exchange(here.frame, nullptr));
      Search search(mSlot.anchorKey, here.key);
      if (!SearchPage(GetPage(), search)) continue;
      mSlot.current = search.parent;
      mSlot.state = HBAMSlot::kOnNode;
      mSlot.currentKey = here.key;
      if (!take(search.parent)) return;
    }
    mSlot.current = {};
  }

private:
  static constexpr std::size_t kAhead = 16;
  static constexpr std::size_t kPinned = 12;  // of these
  template <class Key>
  struct Coming {
    std::uint32_t page = 0;
    HFrame* frame = nullptr;
    HPage::Ahead search;
    Key key{KNull};
  };
  template <class Key>
  struct Window {
    explicit Window(HCacheMgr& from) noexcept : cache(from) {}
    ~Window() {
      for (Coming<Key> const& coming : pages) cache.UnpinPage(2, coming.frame);
      cache.UnpinPage(2, index);
    }
    HCacheMgr& cache;
    Coming<Key> pages[kAhead];
    HFrame* index = nullptr;  // the index page that led to the last one
  };

  template <class Key>
  void SearchOn(Coming<Key>& coming) const noexcept {
    if (coming.search.state == HPage::Ahead::kDone) return;
    coming.frame->LockPage(false);
    coming.frame->GetPage().SearchAhead(HSubKey(coming.key.GetKeyString() + 1), mSlot.anchorLevel + 1,
                                        coming.search);
    coming.frame->UnlockPage(false);
  }

  // Its neighbour's index page mostly leads to it, too: the pages stay as they are while the file is shared.
  std::uint32_t FindPageOf(HBAbstractKey const& key, HFrame*& index) {
    HSubKeys const keys(mSlot.anchorKey, key);
    HSlotPos entry = index ? index->GetPage().FindEntry(keys) : HSlotPos();
    if (!entry || !index->GetPage().NextLeaf(entry)) {
      mCache.UnpinPage(2, index);
      index = DescendTo(1, keys);
      if (!index) return 0;
      entry = index->GetPage().FindEntry(keys);
    }
    return index->GetPage().GetNode(entry).DataLength() == 4 ? index->GetPage().GetEntryPage(entry) : 0;
  }
};

}  // namespace Velmar
