#include "vaultine/btree/HPageVerify.h"

#include <cstdio>

#include "HBFile.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

namespace {

template <class... Values>
std::string Format(char const* format, Values... values) {
  char text[256];
  std::snprintf(text, sizeof text, format, values...);
  return text;
}

HSlotPos At(int level, std::uint32_t index) noexcept {
  return {static_cast<std::uint16_t>(level), static_cast<std::uint16_t>(index)};
}

// A neighbour while it is looked at; not there when it can't be read.
class PinnedPage {
public:
  PinnedPage(HBFile* file, std::uint32_t number)
      : mFrame(number ? HBEngine::sEngine->GetCacheMgr()->PinPage(5, file, number,
                                                                  kPinNoFreeCheck | kPinTolerant)
                      : nullptr) {}
  ~PinnedPage() { HBEngine::sEngine->GetCacheMgr()->UnpinPage(5, mFrame); }
  PinnedPage(PinnedPage const&) = delete;
  PinnedPage& operator=(PinnedPage const&) = delete;
  explicit operator bool() const noexcept { return mFrame != nullptr; }
  HPage const& operator*() const noexcept { return mFrame->GetPage(); }
  HPage const* operator->() const noexcept { return &mFrame->GetPage(); }

private:
  HFrame* mFrame;
};

int CompareNodes(HNode a, HNode b) noexcept {
  HBKey<255> key(KNull);
  b.AppendKeyTo(key);
  return a.Compare(HSubKey(key.GetKeyString() + 1));
}

}  // namespace

// --- The nodes of a page -----------------------------------------------------------------------------------

bool VerifySlots(HPage const& page, std::string& message) {
  int const levels = page.MaxLevel();
  std::int32_t freeSpace = static_cast<std::int32_t>(page.GetNodeAreaSize());
  for (int level = 1; level <= levels; ++level) {
    std::uint32_t const count = page.CountOf(level);
    bool anyChildren = false;
    for (std::uint32_t i = 0; i < count; ++i) {
      HSlotPos const pos = At(level, i);
      HNode const node = page.GetNode(pos);
      auto const fault = [&](char const* text) {
        message = Format(text, level, i);
        return false;
      };
      if (i > 0 && page.GetNode(At(level, i - 1)).IsEnd() != node.IsBegin())
        return fault("Bad BH/EH transition at: (%d,%u)");
      HPage::Range const children = page.GetChildRange(pos);
      if (!children.IsEmpty()) {
        if (!anyChildren && children.first != 0) return fault("Extra node between levels: (%d,%u)");
        anyChildren = true;
        if (node.IsMarker()) return fault("BH/EH node with children at: (%d,%u)");
        if (node.DataLength() != 0) return fault("Can't have both data and children at: (%d,%u)");
      } else if (node.HasChildren()) {
        return fault("No children below the node at: (%d,%u)");
      }
      if (node.KeyLength() > HSubKeys::kLongest) return fault("Key too large at: (%d,%u)");
      if (page.IsIndex()) {
        if (node.IsMarker()) return fault("BH/EH node in the index: (%d,%u)");
      } else if (i > 0 && !node.IsBegin() && CompareNodes(page.GetNode(At(level, i - 1)), node) >= 0) {
        return fault("Keys out of order at: (%d,%u)");
      }
      freeSpace -= static_cast<std::int32_t>(node.Size());
      if (freeSpace < 0) {
        message = Format("Calculated free space as %d after last buffer of %u at: (%d,%u)", freeSpace,
                         node.Size(), level, i);
        return false;
      }
    }
    if (level < levels && !anyChildren) {
      message = Format("Non-Last level has no children: (%d)", level);
      return false;
    }
  }
  if (freeSpace == page.GetFreeSpace()) return true;
  message = Format("FreeSpace of %d is incorrect, should be %d", page.GetFreeSpace(), freeSpace);
  return false;
}

// --- Its place among the others ----------------------------------------------------------------------------

namespace {

// The tools that check files for a living read the neighbours as well. Empty when all is well.
std::string CheckNeighbours(HPage const& page, HBFile* file, std::uint32_t number) {
  std::uint32_t const previous = page.GetPreviousPage();
  std::uint32_t const next = page.GetNextPage();
  unsigned const level = page.GetLevel();
  if (previous) {
    PinnedPage const neighbour(file, previous);
    if (!neighbour) return Format("Prev link %u points to bad page", previous);
    if (neighbour->IsFree()) return "Prev link points to free page";
    if (neighbour->GetNextPage() != number)
      return Format("Prev page %u not doubly linked, its next is %u", previous, neighbour->GetNextPage());
    if (neighbour->GetLevel() != level)
      return Format("Prev page %u at level %u instead of level %u", previous, neighbour->GetLevel(), level);
  }
  if (!next) return {};
  PinnedPage const neighbour(file, next);
  if (!neighbour) return Format("Next link %u points to bad page", next);
  if (neighbour->IsFree()) return "Next link points to free page";
  if (neighbour->GetPreviousPage() != number)
    return Format("Next page %u not doubly linked, its prev is %u", next, neighbour->GetPreviousPage());
  if (neighbour->GetLevel() != level)
    return Format("Next page %u at level %u instead of level %u", next, neighbour->GetLevel(), level);
  for (int tree = 1; level == 0 && tree <= page.MaxLevel() && neighbour->CountOf(tree) != 0; ++tree) {
    HSlotPos const last = At(tree, page.CountOf(tree) - 1);
    HSlotPos const first = At(tree, 0);
    bool const parentContinues = tree == 1 || page.ContinuesToNext(At(tree - 1, page.CountOf(tree - 1) - 1));
    if (!parentContinues) break;
    if (page.GetNode(last).IsEnd() != neighbour->GetNode(first).IsBegin()) {
      return Format("Lack of BH/EH continuity with next page %u at level %d", next, tree);
    }
    if (!page.GetNode(last).IsMarker() && !neighbour->GetNode(first).IsMarker() &&
        CompareNodes(page.GetNode(last), neighbour->GetNode(first)) > 0) {
      return Format("Lack of key continuity with next page %u at level %d", next, tree);
    }
  }
  return {};
}

}  // namespace

bool VerifyLinks(HFrame& frame, HLinkMaps* maps) {
  HPage const& page = frame.GetPage();
  HBFile* const file = frame.GetFile();
  std::uint32_t const number = frame.GetPageNumber();
  if (page.IsFree()) return true;
  auto const fault = [&](std::string const& message, std::int32_t event, std::uint32_t value) {
    DebugPrint(14) << "VERIFY PAGE: #" << number << " " << message;
    if (event) EngineEventSender::Send(event, *file, number, value, 0);
    return false;
  };
  if (number == 0) return fault("Invalid page number", 65, 0);
  unsigned const level = page.GetLevel();
  if (level > 16) return fault(Format("Invalid physical level %u", level), 66, level);

  if (number != 1) {
    std::uint32_t const previous = page.GetPreviousPage();
    std::uint32_t const next = page.GetNextPage();
    auto const isInvalid = [number](std::uint32_t link) {
      return link == number || link == 1 || link == kNoPage;
    };
    if (isInvalid(previous)) return fault(Format("Invalid prev page link %u", previous), 67, previous);
    if (maps && !(previous ? maps->previous[level].Add(previous) : maps->next[level].Add(number))) {
      return fault(
          Format("Duplicate prev page link of page %u at level %u", previous ? previous : number, level), 67,
          previous);
    }
    if (isInvalid(next)) return fault(Format("Invalid next page link %u", next), 68, next);
    if (maps && !(next ? maps->next[level].Add(next) : maps->previous[level].Add(number))) {
      return fault(Format("Duplicate next page link of page %u at level %u", next ? next : number, level), 68,
                   next);
    }
  }
  if (file->IsFreePage(number)) return fault("Page is incorrectly on the free list", 69, 0);
  std::string message;
  if (!VerifySlots(page, message)) {
    DebugPrint(14) << "VERIFY PAGE: #" << number << " " << message;
    return fault("failed to verify slot matrix", 70, 0);
  }
  if (number == 1 || ApplicationInfo::GetApplicationType() != ApplicationInfo::kTool) return true;
  std::string const neighbours = CheckNeighbours(page, file, number);
  return neighbours.empty() || fault(neighbours, 0, 0);
}

// --- An index page and the pages below it ------------------------------------------------------------------

namespace {

// What an entry proves to be. One that leads nowhere ends the verification of its page.
enum class Entry : std::uint8_t { kSound, kWrong, kLost };

// The key of an entry beside the keys of its page. `lastKey` is that of the page before, where it had to be asked.
Entry CompareKeys(HBFile* file, HPage const& page, std::uint32_t number, HBAbstractKey const& entryKey,
                  HBKey<255> const& firstKey, HBKey<255>& lastKey) {
  int const order = entryKey.Compare(firstKey);
  if (order == 0) return Entry::kSound;
  if (order < 0 && page.GetPreviousPage()) {
    // The page's first nodes may have been deleted since the entry was made.
    PinnedPage const previous(file, page.GetPreviousPage());
    if (!previous) {
      DebugPrint(14) << "VERIFY INDEX: Data page #" << number << " has missing previous page #"
                     << page.GetPreviousPage();
      EngineEventSender::Send(72, *file, number, page.GetPreviousPage(), 0);
      return Entry::kLost;
    }
    if (previous->IsFree()) {
      DebugPrint(14) << "VERIFY INDEX: Data page #" << number << "'s previous page #"
                     << page.GetPreviousPage() << " is free.";
      return Entry::kLost;
    }
    previous->GetLastKey(lastKey);
    return lastKey.Compare(entryKey) < 0 ? Entry::kSound : Entry::kWrong;
  }
  if (order < 0 || firstKey.Length() > 253) return Entry::kWrong;
  HBKey<255> begin(firstKey);
  begin.Append(HBKey<2>(2, 0x00, 0x01, 0));
  if (!(begin == entryKey)) return Entry::kWrong;
  DebugPrint(14) << "VERIFY INDEX: Data page #" << number
                 << " has the parent of begin hierarchy issue (you can safely ignore this).";
  EngineEventSender::Send(73, *file, number, 0, 0);
  return Entry::kSound;
}

Entry VerifyEntry(HFrame& frame, HSlotPos entry, std::uint32_t named, BitList* referenced) {
  HPage const& index = frame.GetPage();
  HBFile* const file = frame.GetFile();
  std::uint32_t const number = frame.GetPageNumber();
  PinnedPage const page(file, named);
  if (!page) {
    DebugPrint(14) << "VERIFY INDEX: Index page #" << number << " points to missing data page #" << named;
    EngineEventSender::Send(71, *file, number, named, 0);
    return Entry::kLost;
  }
  if (page->IsFree()) {
    DebugPrint(14) << "VERIFY INDEX: Index page #" << number << " pointing to free page #" << named;
    return Entry::kLost;
  }
  HBKey<255> entryKey;
  HBKey<255> firstKey;
  HBKey<255> lastKey(KNull);
  index.GetKeyOfSlot(entry, entryKey);
  page->GetFirstKey(firstKey);
  Entry const found = CompareKeys(file, *page, named, entryKey, firstKey, lastKey);
  if (found == Entry::kWrong) {
    DebugPrint(14) << "VERIFY INDEX: Index entry in page #" << number
                   << " doesn't match first leaf of data page #" << named;
    EngineEventSender::Send(74, *file, number, named, 0);
    DebugPrint(14) << "Index Path: " << HConvertKeyToHex(entryKey);
    DebugPrint(14) << "Data Path: " << HConvertKeyToHex(firstKey);
    if (!lastKey.IsEmpty()) DebugPrint(14) << "Prev Page Data Path: " << HConvertKeyToHex(lastKey);
    DumpPage(index, file, number, "Index page is");
    DumpPage(*page, file, named, "Data page is");
  } else if (found == Entry::kSound && referenced && !referenced->Add(named)) {
    DebugPrint(14) << "VERIFY INDEX: Index entry in page #" << number
                   << " duplicates an index entry to data page #" << named;
    EngineEventSender::Send(64, *file, number, named, 0);
    return Entry::kWrong;
  }
  return found;
}

}  // namespace

bool VerifyIndexPages(HFrame& frame, BitList* referenced) {
  HPage const& index = frame.GetPage();
  if (index.IsFree() || !index.IsIndex()) return true;
  HBFile* const file = frame.GetFile();
  bool sound = true;
  for (HSlotPos entry = index.FirstLeafBelow({0, 0}); entry; entry = index.NextLeaf(entry)) {
    std::uint32_t const named = index.GetNode(entry).DataLength() == 4 ? index.GetEntryPage(entry) : 0;
    Entry const found = VerifyEntry(frame, entry, named, referenced);
    if (found == Entry::kLost) return false;
    sound = sound && found == Entry::kSound;
    if (named < frame.GetPageNumber() && ApplicationInfo::GetApplicationType() != ApplicationInfo::kTool)
      HBEngine::sEngine->GetCacheMgr()->Invalidate(file, named);
  }
  return sound;
}

// --- Showing pages -----------------------------------------------------------------------------------------

std::string HConvertKeyToHex(HBAbstractKey const& key) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string text;
  unsigned char const* at = key.GetKeyString() + 1;
  for (unsigned char const* const end = at + key.Length(); at < end; at += at[0] ? at[0] + 1 : 2) {
    if (!text.empty()) text += '.';
    if (at[0] == 0) text += at[1] == 0x01 ? "BH" : at[1] == 0xFF ? "EH" : "*";
    for (int i = 1; i <= at[0]; ++i) {
      text += kDigits[at[i] >> 4];
      text += kDigits[at[i] & 15];
    }
  }
  return text;
}

void DumpPage(HPage const& page, HBFile const* file, std::uint32_t number, std::string_view title) {
  if (!gDebugger.IsPrintable(2)) return;
  DebugStreamMsg() << "---- " << title << ":";
  if (file) DebugStreamMsg() << "File: " << file->GetPath().GetUserEntryFormat();
  DebugStreamMsg() << "Page: " << number;
  DebugStreamMsg() << "Prev: " << page.GetPreviousPage() << "   Next: " << page.GetNextPage();
  DebugStreamMsg() << "Physical Level: " << page.GetLevel();
  DebugStreamMsg() << "Free Space: " << page.GetFreeSpace();
  DebugStreamMsg() << "Mod Count: " << page.GetModificationCount();
  if (page.IsFree()) {
    DebugStreamMsg() << "--FREE PAGE--";
    return;
  }
  DebugStreamMsg() << (page.IsIndex()
                           ? "   Slot No\t Slot Type\t Child\t    SubKey\t  Page No\n"
                           : "   Slot No\t Slot Type\t Child\t    SubKey\t  Data Offset\t  Data Len\n");
  for (int level = 1; level <= page.MaxLevel(); ++level) {
    for (std::uint32_t i = 0; i < page.CountOf(level); ++i) {
      HSlotPos const pos = At(level, i);
      HNode const node = page.GetNode(pos);
      HPage::Range const children = page.GetChildRange(pos);
      HBKey<255> key(KNull);
      node.AppendKeyTo(key);
      std::string line =
          (node.IsBegin() ? "\n  \t" : "  \t") + Format("(%d,%u)\t ", level, i) + std::string(2 * level, ' ');
      line += node.IsBegin() ? "BeginH\t\t " : node.IsEnd() ? "EndH  \t\t " : "Norm  \t\t ";
      line += children.IsEmpty() ? "none\t " : Format(" (%d,%u)\t ", level + 1, children.first);
      line += HConvertKeyToHex(key) + "\t\t ";
      if (page.IsIndex()) {
        if (node.DataLength() == 4) line += std::to_string(page.GetEntryPage(pos));
      } else {
        line += Format("%u\t    0x%X\t ", page.GetOffset(pos), node.Size());
      }
      DebugStreamMsg() << line;
    }
  }
}

}  // namespace Velmar
