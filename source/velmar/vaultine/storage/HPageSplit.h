#pragma once

#include "vaultine/storage/HPage.h"

namespace Velmar {

// Where a node is to go that is missing: below which one, and before which of its children in the page.
struct HGap {
  HSlotPos parent;
  HPage::Range siblings{0, 0};
  std::uint32_t index = 0;
};

// Where a page is cut when something finds no room in it. Keys that arrive in order leave full pages behind;
// a page in which they arrive anywhere is halved.
struct HPageSplit {
  enum How {
    kNot,       // it takes smaller steps
    kNextPage,  // behind the gap only lists end: what is put begins a page of its own, and takes these ends
                // along
    kAtGap,     // what lies before the gap is complete, and what lies behind it will get more
    kInHalves,
  };
  How how = kNot;
  HSlotPos lastLeft;  // the last leaf that stays

  // For a value, which may come with new nodes above it. `ascends`: it comes behind the one that was put
  // last.
  static HPageSplit ForValue(HPage const& page, HGap const& gap, bool ascends, bool isOneNode) noexcept;
  // For a node with all its children, of so many bytes.
  static HPageSplit ForList(HPage const& page, HGap const& gap, std::int32_t room) noexcept;

  // The last leaf that stays in a copy that has outgrown its block, since a node was put there.
  static HSlotPos OfOverfull(HPage const& overfull, HSlotPos inserted) noexcept;
  static HSlotPos InHalves(HPage const& page) noexcept { return After(page, page.UsedBytes() / 2); }
  static HSlotPos After(HPage const& page, std::int32_t bytes) noexcept;
};

}  // namespace Velmar
