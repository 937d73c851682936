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
    Ahead ahead(mCache);
    std::size_t next = 0;
    for (std::size_t i = 0; i < count; ++i) {
      for (; next < std::min(count, i + kAhead); ++next) {
        HFrame*& frame = ahead.frames[next % kAhead];
        frame = PinPageOf(keyAt(next), ahead.index);
        if (!frame) return Lose();
        frame->GetPage().Prefetch();
      }
      if (std::size_t const soon = i + kAhead / 2; soon < next) PrefetchSlots(*ahead.frames[soon % kAhead]);
      Hold(std::exchange(ahead.frames[i % kAhead], nullptr));
      auto const& key = keyAt(i);
      Search search(mSlot.anchorKey, key);
      if (!SearchPage(GetPage(), search)) continue;
      mSlot.current = search.parent;
      mSlot.state = HBAMSlot::kOnNode;
      mSlot.currentKey = key;
      if (!take(search.parent)) return;
    }
    mSlot.current = {};
  }

private:
  static constexpr std::size_t kAhead = 8;
  struct Ahead {
    explicit Ahead(HCacheMgr& from) noexcept : cache(from) {}
    ~Ahead() {
      for (HFrame* const frame : frames) cache.UnpinPage(2, frame);
      cache.UnpinPage(2, index);
    }
    HCacheMgr& cache;
    HFrame* frames[kAhead] = {};
    HFrame* index = nullptr;  // the index page that led to the last one
  };

  // Its neighbour's index page mostly leads to it, too: the pages stay as they are while the file is shared.
  HFrame* PinPageOf(HBAbstractKey const& key, HFrame*& index) {
    HSubKeys const keys(mSlot.anchorKey, key);
    HSlotPos entry = index ? index->GetPage().FindEntry(keys) : HSlotPos();
    if (!entry || !index->GetPage().NextLeaf(entry)) {
      mCache.UnpinPage(2, index);
      index = DescendTo(1, keys);
      if (!index) return nullptr;
      entry = index->GetPage().FindEntry(keys);
    }
    return index->GetPage().GetNode(entry).DataLength() == 4 ? Pin(index->GetPage().GetEntryPage(entry))
                                                             : nullptr;
  }

  static void PrefetchSlots(HFrame& frame) noexcept {
    frame.LockPage(false);
    frame.GetPage().PrefetchSlots();
    frame.UnlockPage(false);
  }
};

}  // namespace Velmar
