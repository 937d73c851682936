#include "vaultine/btree/HPageMend.h"

#include <algorithm>
#include <string>

#include "vaultine/btree/HPageVerify.h"

namespace Velmar {

// Other damage can look alike. So records end twice only when they have begun before the page, or twice in it, and without the first end
// all of the page must be sound.
bool MendPage(HPage& page, bool isForRecovery) {
  constexpr int kInTable = 2;  // the level of what a table has, such as its records
  page.HeaderFromDisk();
  if (page.IsIndex()) return false;
  std::int32_t const used = page.UsedBytes();
  unsigned char* const nodes = page.GetImage() + HPage::kHeaderSize;
  unsigned char* end = nodes;
  int level = 1;
  bool isPath = true;  // from the root to the first node
  bool areRecords = false;
  bool endTwice = false;
  bool followsEnd = false;
  for (std::int32_t at = 0, size = 0; at < used; at += size) {
    HNode const node(nodes + at);
    size = static_cast<std::int32_t>(node.CheckedSize(static_cast<std::uint32_t>(used - at)));
    if (size == 0) return false;
    bool const isAmongRecords = areRecords && level == kInTable + 1;
    bool const isSecondBegin = isAmongRecords && followsEnd && node.IsBegin();
    bool const isFirstEnd =
        isAmongRecords && endTwice && node.IsEnd() && at + 1 < used && HNode(nodes + at + 1).IsEnd();
    followsEnd = node.IsEnd();
    if (isSecondBegin || isFirstEnd) {
      if (isSecondBegin && !isForRecovery) return false;
      endTwice = isSecondBegin;
      continue;
    }
    isPath = isPath && node.HasChildren();
    if (level == kInTable && node.HasChildren()) {
      areRecords = node.Compare(HSubKey(KItems.GetKeyString() + 1)) == 0;
      endTwice = areRecords && isPath;
    }
    level += node.HasChildren() ? 1 : node.IsEnd() ? -1 : 0;
    end = std::copy_n(node.Bytes(), size, end);
  }
  if (end - nodes >= used) return false;
  page.SetFreeSpace(page.GetFreeSpace() + used - static_cast<std::int32_t>(end - nodes));
  std::string message;
  return page.FromDiskFmt(false) && VerifySlots(page, message);
}

}  // namespace Velmar
