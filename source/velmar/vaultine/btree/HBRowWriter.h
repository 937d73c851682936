#pragma once

#include <optional>

#include "HBPosition.h"
#include "vaultine/btree/HPosChange.h"

namespace Velmar {

// Writes many nodes with all that lies below them under one anchor, mostly in their order: it goes on from page to page without
// letting go of them. Each operation answers false, and has done nothing, when it takes more than one page; then the
// usual way does it, after Pause.
class HBRowWriter {
public:
  explicit HBRowWriter(HBPosition const& rows)
      : mSlot(rows.GetSlot()), mAnchor(mSlot.anchorKey), mLevel(mSlot.anchorLevel), mLock(mSlot.file) {}
  bool Put(HBAbstractKey const& row, std::vector<HBPosition::KeyValue> const& values) {
    return Begin().PutList(row, values);
  }
  bool Put(HBAbstractKey const& row, std::string_view nodes) { return Begin().PutTree(row, nodes); }
  bool Patch(HBAbstractKey const& row, std::string_view nodes, HBAbstractKey const& counter) {
    return Begin().PatchTree(row, nodes, counter);
  }
  std::size_t Delete(std::span<HBSerialKey<9> const> rows) { return Begin().DeleteLists(rows); }
  // Many rows at once; see HPosChange::PutTrees.
  std::size_t PutTrees(std::string_view rows) { return Begin().PutTrees(rows); }
  void Pause() { mWalker.reset(); }

private:
  HPosChange& Begin() {
    if (!mWalker) mWalker.emplace(mSlot);
    mWalker->ResetAnchor(mAnchor, mLevel);
    return *mWalker;
  }
  HBAMSlot mSlot;
  HBKey<255> const mAnchor;
  std::uint16_t const mLevel;
  FileLock const mLock;
  std::optional<HPosChange> mWalker;
};

}  // namespace Velmar
