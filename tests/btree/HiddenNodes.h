/*
 * Rearranges the pages of a file by hand into layouts that an earlier release left behind.
 * HideNodes spreads one data page over three with an empty one in the middle, JoinWithNext merges
 * a page with its right neighbour, and AddEntry files a page in the root. The first two hold the
 * file lock and a change unit from start to end and abort if the root is not as they expect;
 * AddEntry leaves locking to its caller.
 */
#pragma once

#include <cstdlib>

#include "HBFile.h"
#include "vaultine/btree/HPosChange.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// An entry of the root, which has the data pages right below it.
inline void AddEntry(HPageChange root, HBAbstractKey const& key, std::uint32_t page) {
  HSubKeys const keys(key);
  HSlotPos parent{0, 0};
  std::uint32_t at = 0;
  bool isThere = true;
  unsigned char number[4];
  PutBig32(number, page);
  for (int i = 0; i < keys.count; ++i) {
    bool const isLast = i + 1 == keys.count;
    std::uint16_t const level = static_cast<std::uint16_t>(parent.level + 1);
    HPage::Range const siblings = root->GetChildRange(parent);
    at = siblings.first;
    // Once a sub-key is missing, those below it are missing too and go in without a search. For a
    // key of two sub-keys whose first is there, only the second is inserted. The last one alone
    // carries the page number; a key that is there in full stays as it is.
    isThere = isThere && root->SearchLevel(keys.keys[i], level, siblings, at);
    if (!isThere) root.InsertNode(parent, at, keys.keys[i], isLast ? number : nullptr, isLast ? 4 : 0);
    parent = {level, static_cast<std::uint16_t>(at)};
  }
}

// Hides the first nodes of a list as an earlier release did: a page that has none comes behind the last ones, and is filed under the
// begin of the list.
inline void HideNodes(HBFile& file, HBAbstractKey const& list) {
  HBKey<255> begin(list);
  HBKey<255> end(list);
  begin.Append(HPosInfo::kBeginOfList);
  end.Append(HPosInfo::kEndOfList);
  FileLock const lock(&file);
  HChangeUnit const unit(&file);
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  std::uint32_t const number = HPosInfo::FindDataPage(file, end);
  HFrame* const root = cache.PinPage(5, &file, 1);
  HFrame* const left = cache.PinPage(5, &file, number);
  // The split reads from this copy, as `left` is itself one of the two pages that it fills.
  HPage whole;
  whole.SetNodeAreaSize(static_cast<std::uint16_t>(left->GetPage().GetNodeAreaSize()));
  if (!whole.CopyNodes(left->GetPage()) || root->GetPage().GetLevel() != 1) std::abort();
  HSlotPos leaf = whole.FirstLeafBelow({0, 0});
  // Stops at the end of the list and nowhere else, so `number` has to be the page that holds this
  // key.
  for (HBKey<255> key; whole.GetKeyOfSlot(leaf, key), !(key == end);) leaf = whole.NextLeaf(leaf);

  std::uint32_t emptyNumber = 0;
  std::uint32_t rightNumber = 0;
  HFrame* const empty = cache.GetNewPage(&file, emptyNumber);
  HFrame* const right = cache.GetNewPage(&file, rightNumber);
  // Read before `left` is linked to the empty page. If 2 was followed by 7, the chain becomes 2,
  // empty, right, 7, and page 7 has to point back to the right one.
  std::uint32_t const next = left->GetPage().GetNextPage();
  if (!HPageChange(*left).TakeParts(whole, whole.PrevLeaf(leaf), HPageChange(*right))) std::abort();
  int const level = list.SubKeyCount();
  HPageChange(*left).MoveEndsTo(
      HPageChange(*empty),
      {static_cast<std::uint16_t>(level), static_cast<std::uint16_t>(left->GetPage().CountOf(level) - 1)});
  HPageChange(*left).LinkNext(emptyNumber);
  HPageChange(*empty).Link(number, rightNumber, 0);
  HPageChange(*right).Link(emptyNumber, next, 0);
  if (HFrame* const behind = next != 0 ? cache.PinPage(5, &file, next) : nullptr) {
    HPageChange(*behind).LinkPrevious(rightNumber);
    cache.UnpinPage(5, behind);
  }
  // Whoever looks up the begin of the list now arrives at the empty page, behind the nodes that
  // stayed in `left`.
  AddEntry(HPageChange(*root), begin, emptyNumber);
  AddEntry(HPageChange(*root), end, rightNumber);
  for (HFrame* const frame : {root, left, empty, right}) cache.UnpinPage(5, frame);
}

// Makes one page of two, as the same release did.
inline void JoinWithNext(HBFile& file, std::uint32_t page) {
  FileLock const lock(&file);
  HChangeUnit const unit(&file);
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  HFrame* const root = cache.PinPage(5, &file, 1);
  HFrame* const left = cache.PinPage(5, &file, page);
  HFrame* const right = cache.PinPage(5, &file, left->GetPage().GetNextPage());
  HBKey<255> first;
  right->GetPage().GetFirstKey(first);
  HSlotPos const entry = root->GetPage().FindEntry(HSubKeys(first));
  // The entry was found by the first key of the right page. It must name that very page, or the
  // entry of another one would be removed.
  if (root->GetPage().GetEntryPage(entry) != right->GetPageNumber()) std::abort();
  // The range is half open, so exactly one entry goes.
  HPageChange(*root).RemoveNodes(entry.level, {entry.index, entry.index + 1u});
  HPageChange(*left).AppendPage(right->GetPage());
  // Read while the right page is still pinned, since FreePage gives it up below.
  std::uint32_t const next = right->GetPage().GetNextPage();
  HPageChange(*left).LinkNext(next);
  if (HFrame* const behind = next != 0 ? cache.PinPage(5, &file, next) : nullptr) {
    HPageChange(*behind).LinkPrevious(page);
    cache.UnpinPage(5, behind);
  }
  cache.FreePage(right);
  cache.UnpinPage(5, left);
  cache.UnpinPage(5, root);
}

}  // namespace Velmar
