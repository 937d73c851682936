// Feeds damaged pages to everything that reads or changes a page. Build with clang:
//   cmake -B build-fuzz -DCMAKE_CXX_COMPILER=clang++ -DVELMAR_FUZZ=ON -DVELMAR_SANITIZER=address,undefined
//   ninja -C build-fuzz HPageFuzz
#include <algorithm>

#include "Check.h"
#include "vaultine/storage/HPageSplit.h"

using namespace Velmar;

namespace {

void ReadEverything(HPage const& page) {
  HBKey<255> key(KNull);
  HSlotPos last;
  for (HSlotPos leaf = page.FirstLeafBelow({0, 0}); leaf && leaf.level > 0; leaf = page.NextLeaf(leaf)) {
    page.GetKeyOfSlot(leaf, key);
    // A key that fills all 255 bytes needn't be valid, as its end may not have fitted.
    Check(key.IsValid() || key.Length() == 255);
    page.FindEntry(HSubKeys(key));
    page.ContinuedFromPrevious(page.GetParent(leaf));
    page.ContinuesToNext(page.GetParent(leaf));
    HNode const node = page.GetNode(leaf);
    unsigned char const* const image = const_cast<HPage&>(page).GetImage();
    // With an area of 4076 the data must end by byte 20 + 4076 = 4096 of the image.
    Check(node.Data() + node.DataLength() <= image + HPage::kHeaderSize + page.GetNodeAreaSize());
    last = leaf;
  }
  // Going forward leaf by leaf must end where the direct way to the last leaf does; a page without
  // leaves has nothing to compare.
  if (last) Check(last == page.LastLeafBelow({0, 0}));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  if (size < HPage::kHeaderSize) return 0;
  // The page is built anew for each turn, since the rounds at the end take it apart.
  for (bool const repair : {false, true}) {
    HPage page;
    // The byte that chooses the size of the area is also the first of the page's header.
    page.SetNodeAreaSize(data[0] & 1 ? 4044 : 4076);
    std::copy_n(data, std::min<std::size_t>(size, HPage::kBlockSize), page.GetImage());
    page.HeaderFromDisk();
    // Most pages end where the input does: long rows of zeros teach nothing.
    if (data[0] != 2)
      page.SetFreeSpace(static_cast<std::int32_t>(page.GetNodeAreaSize() + HPage::kHeaderSize - size));
    // With an input of 100 bytes and an area of 4076, the free space was set to 3996, which leaves
    // 80 bytes of nodes. A page refused here may still be taken in the turn that repairs.
    if (!page.FromDiskFmt(repair)) continue;
    Check(page.GetFreeSpace() >= 0 &&
          page.GetFreeSpace() <= static_cast<std::int32_t>(page.GetNodeAreaSize()));
    ReadEverything(page);

    // What was accepted is written in a form that reads the same.
    if (!repair && !page.IsFree() && page.UsedBytes() > 0) {
      HPage again;
      again.SetNodeAreaSize(static_cast<std::uint16_t>(page.GetNodeAreaSize()));
      page.ToDiskFmt(again.GetImage());
      again.HeaderFromDisk();
      Check(again.FromDiskFmt(false));
      // The nodes are compared by their number at each level, not by what they hold.
      for (int level = 1; level <= HPage::kMostLevels; ++level)
        Check(again.CountOf(level) == page.CountOf(level));
    }

    // The page outgrows its block and is split.
    HPage overfull(HPage::kBlockSize / 2);
    // The half block of extra room lets a full page take 1000 bytes more, while the area stays
    // that of the page, so the halves are measured by the usual size.
    overfull.SetNodeAreaSize(static_cast<std::uint16_t>(page.GetNodeAreaSize()));
    if (!overfull.CopyNodes(page)) continue;
    if (HSlotPos const leaf = overfull.FirstLeafBelow({0, 0}); leaf.level > 0) {
      static unsigned char const value[1000] = {};
      // The second byte of the input puts the node before or after the first leaf.
      overfull.InsertNode(overfull.GetParent(leaf), leaf.index + data[1] % 2,
                          HSubKey(KEnd.GetKeyString() + 1), value, 1000);
      HPage left, right;
      left.SetNodeAreaSize(static_cast<std::uint16_t>(page.GetNodeAreaSize()));
      right.SetNodeAreaSize(static_cast<std::uint16_t>(page.GetNodeAreaSize()));
      if (left.TakeParts(overfull, HPageSplit::InHalves(overfull), right)) {
        ReadEverything(left);
        ReadEverything(right);
        // With two areas of 4076, free space of 4891 leaves at most 8152 - 4891 = 3261 bytes in
        // use, which fit into one page.
        if (left.GetFreeSpace() + right.GetFreeSpace() >= 4891) left.AppendPage(right);
      }
    }

    for (int round = 0; round < 16 && page.CountOf(1) > 0; ++round) {
      // The new node takes the place of the last leaf and pushes it one further. The end of the
      // range is asked for after that, so both are removed together.
      HSlotPos const leaf = page.LastLeafBelow({0, 0});
      if (page.HasRoom(8))
        page.InsertNode(page.GetParent(leaf), leaf.index, HSubKey(KBegin.GetKeyString() + 1), "data", 4);
      page.RemoveNodes(leaf.level, {leaf.index, page.GetChildRange(page.GetParent(leaf)).end});
      ReadEverything(page);
      // The page shrinks from its front too, but its last node at level 1 is left for the next
      // round.
      if (page.CountOf(1) > 1) page.RemoveNodes(1, {0, 1});
    }
  }
  return 0;
}
