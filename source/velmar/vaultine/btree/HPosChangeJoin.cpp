#include "HBFile.h"
#include "support/Debug.h"
#include "vaultine/btree/HPosChange.h"

namespace Velmar {

// Lists that begin twice. An earlier release could put a page without nodes behind the last ones of a list, and filed it under the begin
// of that. What it put there since begins and ends on its own:
//
//   begin, the first nodes | the last ones then | begin, those since, end | end
//
// So the pages stand in the right order: the second begin and the first end have to go, and the index has to lead to the third page with
// the keys that it has.

bool HPosChange::BeginsOrEndsTwice(HPage const& left, HPage const& right) noexcept {
  if (left.IsIndex()) return false;
  HBKey<255> last;
  HBKey<255> first;
  left.GetLastKey(last);
  HSlotPos const leaf = right.FirstLeafBelow({0, 0});
  bool const begins = leaf.level > 0 && right.GetNode(leaf).IsBegin();
  right.GetKeyOfSlot(begins ? right.GetParent(leaf) : leaf, first);
  return !first.IsEmpty() && last.Contains(first);
}

bool HPosChange::JoinList(HBFile& file, HBAbstractKey const& list) {
  FileLock const lock(&file);
  if (!file.IsOpen() || file.IsReadOnly() || file.IsFilePaused()) return false;
  HBAMSlot slot;
  slot.file = &file;
  HPosChange walker(slot);
  HChangeUnit const unit(&file);
  std::uint32_t const second = walker.FindSecondBegin(list);
  return second != 0 && walker.JoinAt(second, list);
}

// By a walker that stands in the page before.
bool HPosChange::JoinAt(std::uint32_t second, HBAbstractKey const& list) {
  HFrame* const frame = Pin(second);
  if (!frame) return false;
  HPage const& page = frame->GetPage();
  HSlotPos const node{static_cast<std::uint16_t>(list.SubKeyCount()), 0};
  HSlotPos const first{static_cast<std::uint16_t>(node.level + 1), 0};
  bool const begins = page.CountOf(first.level) != 0 && page.GetNode(first).IsBegin();
  bool const isEmpty = page.GetChildRange(node).end == begins;
  HBKey<255> last;
  HBKey<255> next(KNull);
  GetPage().GetLastKey(last);
  if (!isEmpty) page.GetKeyOfSlot(page.FirstLeafBelow({first.level, begins}), next);
  // Else it is damaged in another way, too.
  if (isEmpty ? !page.HasSingleLeaf() : last.Compare(next) >= 0) {
    mCache.UnpinPage(2, frame);
    return false;
  }
  DebugPrint(2) << "***Joining the parts of a list, page: " << second << ", path: " << list.KeyToText();
  RemoveFirstEnd(frame, list);
  if (begins) HPageChange(*frame).RemoveNodes(first.level, {0, 1});
  if (page.GetChildRange(node).IsEmpty()) {
    FreeTreePage(frame, list);
    return true;
  }
  page.GetFirstKey(next);
  RemoveEntry(1, list, second);
  InsertEntry(1, next, second);
  mCache.UnpinPage(2, frame);
  return true;
}

// The pages of both ends may have become one since.
void HPosChange::RemoveFirstEnd(HFrame* second, HBAbstractKey const& list) {
  auto const removeOneOfTwo = [&](HFrame* frame) {
    Search search(list);
    if (!SearchPage(frame->GetPage(), search)) return false;
    HPage::Range const nodes = frame->GetPage().GetChildRange(search.parent);
    if (nodes.end < nodes.first + 2) return false;
    HSlotPos const first{static_cast<std::uint16_t>(search.parent.level + 1),
                         static_cast<std::uint16_t>(nodes.end - 2)};
    if (!frame->GetPage().GetNode(first).IsEnd()) return false;
    HPageChange(*frame).RemoveNodes(first.level, {first.index, first.index + 1u});
    return true;
  };
  HBKey<255> end(list);
  end.Append(kEndOfList);
  HFrame* frame = removeOneOfTwo(second) ? nullptr : DescendTo(0, HSubKeys(end));
  if (!frame || removeOneOfTwo(frame)) return mCache.UnpinPage(2, frame);
  // It may have been set right when it was read, and the file has to have it like that.
  HPageChange(*frame).LinkNext(frame->GetPage().GetNextPage());
  HBKey<255> key;
  frame->GetPage().GetFirstKey(key);
  std::uint32_t const previous = key == end ? frame->GetPage().GetPreviousPage() : 0;
  mCache.UnpinPage(2, frame);
  frame = previous != 0 ? Pin(previous) : nullptr;
  if (!frame) return;
  HSlotPos const last = frame->GetPage().LastLeafBelow({0, 0});
  frame->GetPage().GetKeyOfSlot(last, key);
  if (key == end) HPageChange(*frame).RemoveNodes(last.level, {last.index, last.index + 1u});
  mCache.UnpinPage(2, frame);
}

}  // namespace Velmar
