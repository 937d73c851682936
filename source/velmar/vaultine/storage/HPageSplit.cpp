#include "vaultine/storage/HPageSplit.h"

namespace Velmar {

namespace {

HSlotPos LastLeafBefore(HPage const& page, HGap const& gap) noexcept {
  return page.LastLeafBelow(
      {static_cast<std::uint16_t>(gap.parent.level + 1), static_cast<std::uint16_t>(gap.index - 1)});
}

}  // namespace

HPageSplit HPageSplit::ForValue(HPage const& page, HGap const& gap, bool ascends, bool isOneNode) noexcept {
  // Else the list goes on in the next page, and what comes behind the gap does, too.
  bool const listEnds = gap.index < gap.siblings.end;
  if ((listEnds || (ascends && isOneNode)) && page.OnlyEndsFollow(gap.parent, gap.index))
    return {kNextPage, {}};
  if (ascends && listEnds && gap.index > gap.siblings.first) {
    // Less than half a page would stay like that for good.
    std::int32_t const ahead = page.BytesOf(gap.parent.level + 1, {gap.siblings.first, gap.index});
    if (ahead >= static_cast<std::int32_t>(page.GetNodeAreaSize()) / 2)
      return {kAtGap, LastLeafBefore(page, gap)};
  }
  return {kInHalves, InHalves(page)};
}

HPageSplit HPageSplit::ForList(HPage const& page, HGap const& gap, std::int32_t room) noexcept {
  if (page.OnlyEndsFollow(gap.parent, gap.index)) {
    // A large list would leave much of this page empty.
    return {room > static_cast<std::int32_t>(page.GetNodeAreaSize()) / 4 ? kNot : kNextPage, {}};
  }
  // At the end of its siblings, with other nodes of the file behind them: these get a page of their own once.
  HSlotPos const next{static_cast<std::uint16_t>(gap.parent.level + 1),
                      static_cast<std::uint16_t>(gap.index)};
  if (gap.index > gap.siblings.first + 1 && gap.index < gap.siblings.end && page.GetNode(next).IsEnd())
    return {kAtGap, LastLeafBefore(page, gap)};
  // Among others, where more will follow: several sessions add records side by side.
  if (room <= static_cast<std::int32_t>(page.GetNodeAreaSize()) / 4) return {kInHalves, InHalves(page)};
  return {};
}

HSlotPos HPageSplit::OfOverfull(HPage const& overfull, HSlotPos inserted) noexcept {
  std::int32_t const room = static_cast<std::int32_t>(overfull.GetNodeAreaSize());
  // The new node begins the next page when nothing but the end of its list follows.
  HSlotPos const after = overfull.NextLeaf(overfull.LastLeafBelow(inserted));
  HSlotPos lastLeft;
  if (!after || overfull.GetNode(after).IsEnd())
    lastLeft = overfull.PrevLeaf(overfull.FirstLeafBelow(inserted));
  if (lastLeft) {
    // Room is left for the ancestors that the second page repeats.
    std::int32_t right = 512;
    for (HSlotPos leaf = overfull.NextLeaf(lastLeft); leaf && right <= room; leaf = overfull.NextLeaf(leaf)) {
      right += static_cast<std::int32_t>(overfull.GetNode(leaf).Size()) + 256;
    }
    if (right > room) lastLeft = {};
  }
  return lastLeft ? lastLeft : InHalves(overfull);
}

HSlotPos HPageSplit::After(HPage const& page, std::int32_t bytes) noexcept {
  HSlotPos leaf;  // the last one that was seen, and the bytes of all nodes up to it
  std::int32_t left = 0;
  std::int32_t seen = 0;
  HSlotPos best;
  std::int32_t bestDistance = 0;
  auto const walk = [&](auto const& below, HSlotPos parent) -> bool {
    HPage::Range const children = page.GetChildRange(parent);
    for (std::uint32_t i = children.first; i < children.end; ++i) {
      HSlotPos const at{static_cast<std::uint16_t>(parent.level + 1), static_cast<std::uint16_t>(i)};
      HNode const node = page.GetNode(at);
      seen += static_cast<std::int32_t>(node.Size());
      if (!page.GetChildRange(at).IsEmpty()) {
        if (!below(below, at)) return false;
        continue;
      }
      // The end of a list stays with its last node.
      if (leaf && !node.IsEnd()) {
        std::int32_t const distance = std::abs(left - bytes);
        if (best && distance >= bestDistance) return false;
        best = leaf;
        bestDistance = distance;
      }
      leaf = at;
      left = seen;
    }
    return true;
  };
  walk(walk, {0, 0});
  return best;
}

}  // namespace Velmar
