#include "vaultine/btree/HPosInfo.h"

#include <array>

#include "HBFile.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

// Greater than whatever can stand in the list where a key has its sub-key at a depth.
HSubKeys BehindAllOf(HSubKeys key, int depth) noexcept {
  static constexpr auto kGreatest = [] {
    std::array<unsigned char, 255> bytes{};
    bytes.fill(0xFF);
    return bytes;
  }();
  key.keys[depth] = HSubKey(kGreatest.data(), kGreatest.size());
  key.count = depth + 1;
  return key;
}

// Whether anything in a data page can be found by its entry in the index. Older releases have left pages that begin or end with the node
// whose list their entry names, or with a second begin of it.
class LedByIndex : public HPageProof {
public:
  LedByIndex(HPage const& index, HSlotPos entry) noexcept : mIndex(index), mEntry(entry) {}
  bool Fits(HPage const& page) const override {
    if (page.GetLevel() != 0 || page.CountOf(1) == 0) return true;
    HBKey<255> key;
    HBKey<255> entry;
    page.GetLastKey(key);
    mIndex.GetKeyOfSlot(mEntry, entry);
    // What lies before the first entry of an index page belongs to that, too.
    if (key.Compare(entry) < 0 && !entry.Contains(key) && mIndex.PrevLeaf(mEntry)) return false;
    HSlotPos const next = mIndex.NextLeaf(mEntry);
    if (!next) return true;
    page.GetFirstKey(key);
    mIndex.GetKeyOfSlot(next, entry);
    return key.Compare(entry) < 0 || key.Contains(entry);
  }

private:
  HPage const& mIndex;
  HSlotPos const mEntry;
};

}  // namespace

HPosInfo::HPosInfo(HBAMSlot& slot, Access access)
    : mCache(*HBEngine::sEngine->GetCacheMgr()), mSlot(slot), mAccess(access) {}

void HPosInfo::TakeUp() noexcept {
  if (mFrame || mSlot.currentPage == kNoPage) return;
  HFrame* const frame = mCache.PinPage(1, mSlot.file, mSlot.currentPage, kPinFindOnly, mSlot.frameHint);
  if (frame) Hold(frame);
  // A page with another change number has been changed since; the place is found again by its key.
  if (!frame || GetPage().GetModificationCount() != mSlot.modCount || GetPage().IsFree()) mSlot.current = {};
}

HPosInfo::~HPosInfo() {
  if (!mFrame) return;
  mSlot.frameHint = mFrame;
  mSlot.currentPage = mFrame->GetPageNumber();
  mSlot.modCount = GetPage().GetModificationCount();
  Unpin();
}

HFrame* HPosInfo::Pin(std::uint32_t page) const { return mCache.PinPage(2, mSlot.file, page); }

HFrame* HPosInfo::PinNeighbour(bool forward) const {
  struct LedByNeighbour : HPageProof {
    LedByNeighbour(HPosInfo const& walker, bool forward) noexcept
        : walker(walker),
          number(forward ? walker.GetPage().GetNextPage() : walker.GetPage().GetPreviousPage()),
          forward(forward) {}
    // Where one link is wrong the index knows the page.
    bool Fits(HPage const& page) const override {
      std::uint32_t const back = forward ? page.GetPreviousPage() : page.GetNextPage();
      if (back == walker.mFrame->GetPageNumber() || page.CountOf(1) == 0) return true;
      HBKey<255> key;
      page.GetFirstKey(key);
      HSubKeys const keys(key);
      HFrame* const index = walker.DescendTo(1, keys, number);
      if (!index) return false;
      HNode const entry = index->GetPage().GetNode(index->GetPage().FindEntry(keys));
      bool const isNamed = entry.DataLength() == 4 && GetBig32(entry.Data()) == number;
      walker.mCache.UnpinPage(2, index);
      return isNamed;
    }
    HPosInfo const& walker;
    std::uint32_t const number;
    bool const forward;
  };
  LedByNeighbour const proof(*this, forward);
  return proof.number ? mCache.PinPage(2, mSlot.file, proof.number, 0, nullptr, &proof) : nullptr;
}

void HPosInfo::Unpin() noexcept {
  if (!mFrame) return;
  if (mAccess != Access::kWholeFile) mFrame->UnlockPage(mAccess == Access::kChangePage);
  mCache.UnpinPage(1, mFrame);
  mFrame = nullptr;
}

void HPosInfo::Hold(HFrame* frame) noexcept {
  Unpin();
  mFrame = frame;
  if (frame && mAccess != Access::kWholeFile) frame->LockPage(mAccess == Access::kChangePage);
  if (frame && mAccess == Access::kChangePage) frame->GetPage().PrefetchEnd();
  mSlot.currentPage = frame ? frame->GetPageNumber() : kNoPage;
}

void HPosInfo::Lose() noexcept {
  mSlot.anchorLevel = HSlotPos::kNone;
  mSlot.current = {};
}

// --- Searching ---------------------------------------------------------------------------------------------

// Follows the sub-keys down the nodes of one page, as far as they are there.
bool HPosInfo::SearchPage(HPage const& page, Search& search) noexcept {
  search.parent = {0, 0};
  for (search.depth = 0; search.depth < search.keys.count; ++search.depth) {
    search.siblings = page.GetChildRange(search.parent);
    int const level = search.parent.level + 1;
    if (!page.SearchLevel(search.keys.keys[search.depth], level, search.siblings, search.index)) return false;
    search.parent = {static_cast<std::uint16_t>(level), static_cast<std::uint16_t>(search.index)};
  }
  return true;
}

// Pins the data page to which a key belongs and searches it there. The page in hand is asked first when the
// last search ended where it had begun.
bool HPosInfo::Locate(Search& search, Nearby nearby) {
  std::uint32_t const before = mSlot.currentPage;
  if (nearby == Nearby::kYes && mSlot.nearby) TakeUp();
  if (nearby == Nearby::kYes && mSlot.nearby && mFrame && !GetPage().IsFree() && !GetPage().IsIndex()) {
    bool const found = SearchPage(GetPage(), search);
    // Only what lies between two nodes of the page is sure to be missing, and a repeated ancestor is not the
    // node.
    if (found ? !GetPage().ContinuedFromPrevious(search.parent)
              : search.index > search.siblings.first && search.index < search.siblings.end) {
      return found;
    }
    if (!found && search.index == search.siblings.end && mTailPage == mSlot.currentPage &&
        mTailDepth == search.depth)
      return false;
  }
  HFrame* const frame = DescendTo(0, search.keys);
  if (!frame) {
    search.lost = true;
    return false;
  }
  Hold(frame);
  mSlot.nearby = mSlot.currentPage == before;
  bool const found = SearchPage(GetPage(), search);
  if (!found && mAccess == Access::kWholeFile && search.index == search.siblings.end &&
      !search.siblings.IsEmpty()) {
    // Only the end of the list in the next page: whatever is appended comes here.
    std::uint32_t const next = GetPage().GetNextPage();
    HFrame* const right = next ? Pin(next) : nullptr;
    std::uint16_t const level = static_cast<std::uint16_t>(search.parent.level + 1);
    if (right && right->GetPage().CountOf(level) != 0 && right->GetPage().GetNode({level, 0}).IsEnd() &&
        BelongsHere(BehindAllOf(search.keys, search.depth))) {
      mTailPage = mSlot.currentPage;
      mTailDepth = search.depth;
    }
    mCache.UnpinPage(2, right);
  }
  return found;
}

HFrame* HPosInfo::DescendTo(std::uint16_t level, HSubKeys const& key, std::uint32_t inReading) const {
  std::uint32_t next = 1;
  HFrame* found = nullptr;
  // Each page lies one level below its parent; a page that names itself or a higher one would never end.
  std::uint16_t above = HPage::kMostLevels + 1;
  while (next != 0 && above != level + 1) {
    if (next == inReading) return nullptr;
    bool pinned = false;
    HFrame* const frame = mCache.FindIndexPage(mSlot.file, next, pinned);
    if (!frame) return nullptr;
    HPage const& page = frame->GetPage();
    std::uint16_t const here = page.GetLevel();
    bool const sound = here != 0 && (above > HPage::kMostLevels ? here < above : here + 1 == above) &&
                       (here <= level || page.CountOf(1) != 0);
    next = 0;
    if (sound && here > level) {
      HSlotPos const entry = page.FindEntry(key);
      if (page.GetNode(entry).DataLength() == 4) next = page.GetEntryPage(entry);
      LedByIndex const proof(page, entry);
      if (next != inReading && (next == 0 || here == level + 1))
        found = mCache.PinPage(2, mSlot.file, next, 0, nullptr, &proof);
    }
    if (pinned) mCache.UnpinPage(2, frame);
    if (sound && here <= level) return Pin(1);  // the root is no higher
    if (!sound) {
      mSlot.file->ForceClose(824);
      return nullptr;
    }
    above = here;
  }
  if (!found || found->GetPage().GetLevel() == level) return found;
  mCache.UnpinPage(2, found);
  mSlot.file->ForceClose(824);
  return nullptr;
}

bool HPosInfo::BelongsHere(HSubKeys const& key) const {
  HFrame* const frame = DescendTo(0, key);
  mCache.UnpinPage(2, frame);
  return frame == mFrame;
}

std::uint32_t HPosInfo::FindDataPage(HBFile& file, HBAbstractKey const& key) {
  HBAMSlot slot;
  slot.file = &file;
  HPosInfo const walker(slot);
  HFrame* const frame = walker.DescendTo(0, HSubKeys(key));
  std::uint32_t const page = frame ? frame->GetPageNumber() : 0;
  walker.mCache.UnpinPage(2, frame);
  return page;
}

std::uint32_t HPosInfo::CountDataPages(HBFile& file, HBAbstractKey const& key) {
  FileLock const lock(&file);
  HBAMSlot slot;
  slot.file = &file;
  HPosInfo const walker(slot);
  HBKey<255> end(key);
  end.Append(kEndOfList);
  std::uint32_t const last = FindDataPage(file, end);
  HSubKeys const begin(key, kBeginOfList);
  HFrame* index = walker.DescendTo(1, begin);
  HSlotPos entry = index ? index->GetPage().FindEntry(begin) : HSlotPos();
  std::uint32_t count = 1;
  while (index) {
    HPage const& page = index->GetPage();
    for (; entry && page.GetEntryPage(entry) != last; entry = page.NextLeaf(entry)) ++count;
    bool const isLast = entry || index->GetPageNumber() == 1;  // the root has no neighbours
    std::uint32_t const next = isLast ? 0 : page.GetNextPage();
    walker.mCache.UnpinPage(2, index);
    index = next != 0 ? walker.Pin(next) : nullptr;
    if (index) entry = index->GetPage().FirstLeafBelow({0, 0});
  }
  return count;
}

bool HPosInfo::BeginsTwice(HBFile& file, HBAbstractKey const& list) {
  FileShare const share(&file);
  HBAMSlot slot;
  slot.file = &file;
  return file.IsOpen() && HPosInfo(slot, Access::kReadPages).FindSecondBegin(list) != 0;
}

std::uint32_t HPosInfo::FindSecondBegin(HBAbstractKey const& list) {
  // Few lists begin a page, so that mostly the index alone tells.
  HSubKeys const keys(list);
  HFrame* const index = keys.possible && keys.CanHaveList() ? DescendTo(1, keys) : nullptr;
  if (!index) return 0;
  HBKey<255> begin(list);
  begin.Append(kBeginOfList);
  HBKey<255> key(KNull);
  HSlotPos const entry = index->GetPage().FindEntry(keys);
  if (entry.level > 0) index->GetPage().GetKeyOfSlot(entry, key);
  bool const isFiled = (key == list || key == begin) && index->GetPage().GetNode(entry).DataLength() == 4;
  std::uint32_t const number = isFiled ? index->GetPage().GetEntryPage(entry) : 0;
  mCache.UnpinPage(2, index);
  HFrame* const second = number != 0 ? Pin(number) : nullptr;
  if (!second) return 0;
  Hold(second);
  std::uint32_t const previous = GetPage().GetPreviousPage();
  GetPage().GetFirstKey(key);
  HFrame* const first = previous != 0 && key.Contains(list) ? Pin(previous) : nullptr;
  if (!first) return 0;
  Hold(first);
  GetPage().GetLastKey(key);
  HBKey<255> end(list);
  end.Append(kEndOfList);
  return key.Contains(list) && !(key == list) && !(key == end) ? number : 0;
}

void HPosInfo::StandAt(Search const& search) {
  mSlot.state = HBAMSlot::kOnNode;
  if (search.depth == search.keys.count) {
    mSlot.current = search.parent;
    return;
  }
  std::uint16_t const level = static_cast<std::uint16_t>(search.parent.level + 1);
  if (search.siblings.IsEmpty()) {
    mSlot.current = search.parent;
  } else if (search.index < search.siblings.end) {
    mSlot.current = {level, static_cast<std::uint16_t>(search.index)};
    mSlot.state = HBAMSlot::kBeforeNode;
  } else {
    mSlot.current = {level, static_cast<std::uint16_t>(search.index - 1)};
    mSlot.state = HBAMSlot::kAfterNode;
  }
}

bool HPosInfo::FindKey(HBAbstractKey const& key) {
  Search search(mSlot.anchorKey, key);
  if (!IsValid() || !search.keys.possible) return false;
  bool const found = Locate(search, Nearby::kYes);
  if (search.lost || (!found && search.depth < mSlot.anchorLevel)) {
    Lose();
    return false;
  }
  StandAt(search);
  if (found) {
    mSlot.currentKey = key;
  } else {
    // The gap is found again by the node beside it.
    GetPage().GetKeyOfSlot(mSlot.current, mSlot.currentKey, mSlot.anchorLevel);
  }
  return found;
}

bool HPosInfo::ReadTree(HBAbstractKey const& key, std::string& nodes, std::size_t most) {
  Search search(mSlot.anchorKey, key);
  if (!IsValid() || !search.keys.possible || !Locate(search, Nearby::kYes)) return false;
  HPage const& page = GetPage();
  HSlotPos const node = search.parent;
  mSlot.current = {};
  mSlot.currentKey = key;
  // Mostly it follows its node in the page, and can be on its way while the slots tell where it really lies.
  constexpr int kUsualBytes = 384;
  char const* const bytes = page.GetNode(node).GetBytes(0).data();
  for (int at = 0; at < kUsualBytes; at += 64) __builtin_prefetch(bytes + at);
  if (std::string_view const list = page.GetListInPlace(node); !list.empty()) {
    nodes += list;
    return true;
  }
  if (page.GetChildRange(node).IsEmpty()) return true;
  if (!page.ContinuedFromPrevious(node) && !page.ContinuesToNext(node)) {
    page.AppendListTo(nodes, node);
    return true;
  }
  WalkBelow(key, [&] { AppendChildren(nodes, most); });
  return true;
}

// Leaves the walker on the node of the key, however many steps below the anchor that is, and whatever the function throws.
template <class Walk>
void HPosInfo::WalkBelow(HBAbstractKey const& key, Walk const& walk) {
  struct Return {
    Return(HBAMSlot& slot, HBAbstractKey const& key) : slot(slot), key(key) {}
    ~Return() {
      if (slot.anchorLevel == HSlotPos::kNone) return;  // the file has been closed
      slot.anchorKey = anchorKey;
      slot.anchorLevel = anchorLevel;
      slot.current = {};
      slot.currentKey = key;
      slot.state = HBAMSlot::kOnNode;
    }
    HBAMSlot& slot;
    HBAbstractKey const& key;
    HBKey<255> const anchorKey = slot.anchorKey;
    std::uint16_t const anchorLevel = slot.anchorLevel;
  } const back(mSlot, key);
  if (FindKey(key) && EnterChildren()) walk();
}

void HPosInfo::ReadPieces(HBAbstractKey const& key, BlobProxy& value) {
  WalkBelow(key, [&] {
    FindKey(KBegin);  // the length; its pieces follow
    while (NextSlot() && IsLeaf()) value.Append(GetNode().Data(), GetNode().DataLength());
  });
}

// Only the children themselves may stand there as notes: a value that lacks a part of itself would pass for the whole one.
void HPosInfo::AppendChildren(std::string& nodes, std::size_t most) {
  while (NextSlot()) {
    HNode const node = GetNode();
    std::size_t const begin = nodes.size();
    nodes += node.GetBytes(node.Size());
    nodes[begin] = static_cast<char>(nodes[begin] & ~HNode::kChildren);
    if (IsLeaf()) continue;
    nodes[begin] = static_cast<char>(nodes[begin] | HNode::kChildren);
    std::size_t const below = nodes.size();
    HPage const& page = GetPage();
    bool const isInPage = !page.ContinuedFromPrevious(mSlot.current) && !page.ContinuesToNext(mSlot.current);
    nodes += static_cast<char>(HNode::kBegin);
    if (isInPage) {
      page.AppendListTo(nodes, mSlot.current);
    } else {
      if (!EnterChildren()) return nodes.resize(below);
      AppendChildren(nodes, SIZE_MAX);
    }
    nodes += static_cast<char>(HNode::kEnd);
    if (nodes.size() - begin > most) nodes.resize(below);
    if (!isInPage && !MoveAnchorUp()) return;
  }
}

bool HPosInfo::EnsurePositioned() {
  if (!IsValid()) return false;
  TakeUp();
  if (mSlot.current && mFrame) return true;
  HBAMSlot::State const state = mSlot.state;
  HBKey<255> const key = mSlot.currentKey;
  if (FindKey(key)) mSlot.state = state;
  return IsValid() && mSlot.current;
}

// --- Stepping ----------------------------------------------------------------------------------------------

bool HPosInfo::NextSlot() { return Step(true); }
bool HPosInfo::PrevSlot() { return Step(false); }

bool HPosInfo::Step(bool forward) {
  if (!EnsurePositioned() || mSlot.current.level <= mSlot.anchorLevel) return false;
  bool const onNode = mSlot.state == HBAMSlot::kOnNode;
  if (onNode && (forward ? GetNode().IsEnd() : GetNode().IsBegin())) return false;
  // In a gap the node beside it may itself be the next one.
  bool const stays = mSlot.state == (forward ? HBAMSlot::kBeforeNode : HBAMSlot::kAfterNode);
  if (!stays && !StepToSibling(forward)) return false;
  mSlot.state = HBAMSlot::kOnNode;
  if (forward) GetPage().PrefetchNode(mSlot.current.level, mSlot.current.index + 4u);
  HNode const node = GetNode();
  node.GetKey(mSlot.currentKey);
  return !node.IsMarker();
}

bool HPosInfo::StepToSibling(bool forward) {
  if (forward ? mSlot.current.index + 1u >= GetPage().CountOf(mSlot.current.level) : mSlot.current.index == 0)
    return LeavePage(forward);
  mSlot.current.index = static_cast<std::uint16_t>(mSlot.current.index + (forward ? 1 : -1));
  return true;
}

// To the sibling that lies in a neighbouring page. A node whose children fill pages of their own is repeated
// at the front of each; the way past it leads over the end of its list.
bool HPosInfo::LeavePage(bool forward) {
  HBKey<255> left(KNull);
  GetNode().AppendKeyTo(left);
  HSubKey const leftKey(left.GetKeyString() + 1);
  std::uint16_t const level = mSlot.current.level;
  // The end of the list lies in the second page, what follows it in the third at the latest.
  for (int pages = 0; pages < 3; ++pages) {
    HFrame* const frame = PinNeighbour(forward);
    if (!frame) return false;
    Hold(frame);
    mCache.PrefetchPage(mSlot.file, forward ? GetPage().GetNextPage() : GetPage().GetPreviousPage());
    std::uint32_t const count = GetPage().CountOf(level);
    if (count == 0) {
      mSlot.current = {};
      return false;
    }
    mSlot.current = {level, static_cast<std::uint16_t>(forward ? 0 : count - 1)};
    if (int const order = GetNode().Compare(leftKey); order != 0) {
      if ((order > 0) == forward) return true;
      break;
    }
    if (count > 1) {
      mSlot.current.index = static_cast<std::uint16_t>(forward ? 1 : count - 2);
      return true;
    }
    if (pages == 0) {
      HBKey<255> edge;
      GetPage().GetKeyOfSlot(mSlot.current, edge);
      Search search(edge, forward ? kEndOfList : kBeginOfList);
      if (HFrame* const last = search.keys.possible ? DescendTo(0, search.keys) : nullptr) {
        // Seen from there the step is the same as from the page before it.
        Hold(last);
        std::uint32_t const there = GetPage().CountOf(level);
        if (there > 1) {
          mSlot.current.index = static_cast<std::uint16_t>(forward ? 1 : there - 2);
          return true;
        }
      }
    }
  }
  // Links that lead back would never end.
  mSlot.file->ForceClose(824);
  Lose();
  return false;
}

bool HPosInfo::FirstChild() {
  // Mostly the list begins in the page where the walker stands.
  if (EnsurePositioned() && mSlot.current.level == mSlot.anchorLevel + 1) {
    HSlotPos const first{
        mSlot.current.level,
        static_cast<std::uint16_t>(GetPage().GetChildRange(GetPage().GetParent(mSlot.current)).first)};
    if (GetPage().GetNode(first).IsBegin()) {
      mSlot.current = first;
      mSlot.currentKey = kBeginOfList;
      mSlot.state = HBAMSlot::kOnNode;
      return true;
    }
  }
  return FindKey(kBeginOfList);
}
bool HPosInfo::LastChild() { return FindKey(kEndOfList); }

bool HPosInfo::EnterChildren() {
  if (!EnsurePositioned() || mSlot.state != HBAMSlot::kOnNode || GetNode().IsMarker() || IsLeaf())
    return false;
  if (mSlot.anchorKey.Length() + mSlot.currentKey.Length() > HSubKeys::kLongestWithList) return false;
  mSlot.anchorKey.Append(mSlot.currentKey);
  mSlot.anchorLevel = mSlot.current.level;
  HPage::Range const children = GetPage().GetChildRange(mSlot.current);
  if (GetPage().ContinuedFromPrevious(mSlot.current)) return FirstChild();
  mSlot.current = {static_cast<std::uint16_t>(mSlot.current.level + 1),
                   static_cast<std::uint16_t>(children.first)};
  mSlot.currentKey = kBeginOfList;
  return true;
}

bool HPosInfo::MoveAnchorUp() {
  if (!IsValid() || mSlot.anchorLevel == 0) return false;
  HBKey<255> last;
  mSlot.anchorKey.ExtractLast(last);
  mSlot.anchorKey.TruncateLast();
  --mSlot.anchorLevel;
  return FindKey(last);
}

}  // namespace Velmar
