#pragma once

#include <cstdint>

#include "HBPosition.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HPageSplit.h"

namespace Velmar {

// Walks and searches the tree of one file for one operation; HPosChange changes it. Made on the stack by
// whoever holds the file's storage lock or shares it; moves the slot that it is given and keeps the page
// where it stands pinned.
//
// The tree: page 1 is the root and always an index page. Each level's pages form a chain in key order. An
// index entry is the first key of the page that it names; keys from there up to the next entry belong to that
// page. A page that starts in the middle of a list repeats the ancestors of its first node.
class HPosInfo {
public:
  // The markers of a node's list as keys below it.
  static constexpr HBKey<2> kBeginOfList{2, 0x00, 0x01, 0};
  static constexpr HBKey<2> kEndOfList{2, 0x00, 0xFF, 0};

  // Who shares the file works under the lock of the page where the walker stands.
  enum class Access { kWholeFile, kReadPages, kChangePage };

  explicit HPosInfo(HBAMSlot& slot, Access access = Access::kWholeFile);
  ~HPosInfo();  // leaves in the slot what the next operation needs to go on from here
  HPosInfo(HPosInfo const&) = delete;
  HPosInfo& operator=(HPosInfo const&) = delete;

  bool IsValid() const noexcept { return mSlot.anchorLevel != HSlotPos::kNone; }

  // Searching and stepping among the anchor's nodes. A key that is missing leaves the walker in its gap.
  bool FindKey(HBAbstractKey const& key);
  bool NextSlot();
  bool PrevSlot();
  // Appends what lies below a child, as HPage::AppendListTo. What takes more than `most` bytes is only noted.
  bool ReadTree(HBAbstractKey const& key, std::string& nodes, std::size_t most);
  void ReadPieces(HBAbstractKey const& key, BlobProxy& value);  // appends a long value
  bool FirstChild();  // onto the begin marker of the anchor's list, which every anchor has
  bool LastChild();
  bool IsLeaf() const noexcept { return GetPage().GetChildRange(mSlot.current).IsEmpty(); }
  HNode GetNode() const noexcept { return GetPage().GetNode(mSlot.current); }
  // Calls a function with the nodes below the one where the walker stands, until it answers false or the page ends. Whether
  // these were all.
  template <class Visit>
  bool VisitChildren(Visit&& visit) const {
    HPage::Range const children = GetPage().GetChildRange(mSlot.current);
    bool begins = false;
    for (std::uint32_t i = children.first; i < children.end; ++i) {
      HNode const node = GetPage().GetNode(
          {static_cast<std::uint16_t>(mSlot.current.level + 1), static_cast<std::uint16_t>(i)});
      if (node.IsEnd()) return begins;
      if (node.IsBegin()) {
        begins = true;
      } else if (!visit(node)) {
        return false;
      }
    }
    return false;
  }
  HBAbstractKey const& GetCurrentKey() const noexcept { return mSlot.currentKey; }
  // The node where the walker stands becomes the anchor; false when it has no list of children.
  bool EnterChildren();
  bool MoveAnchorUp();

  // Copies the nodes below the anchor, from where the walker stands, to a buffer of so many bytes; see
  // HBSubTree.h.
  bool CopyNodesTo(unsigned char* buffer, std::uint32_t& used, std::uint32_t capacity, std::int16_t& depth);

  static std::uint32_t FindDataPage(HBFile& file,
                                    HBAbstractKey const& key);  // where the index leads; 0: nowhere
  // That have something of what lies below a key, by the index alone.
  static std::uint32_t CountDataPages(HBFile& file, HBAbstractKey const& key);
  // Whether some of a list is hidden; see HPosChange::JoinList.
  static bool BeginsTwice(HBFile& file, HBAbstractKey const& list);

protected:
  // A key on its way down: how many of its sub-keys a page holds, and the gap of the next one.
  struct Search : HGap {
    template <class... Keys>
    explicit Search(Keys const&... path) noexcept : keys(path...) {}
    HSubKeys keys;
    int depth = 0;
    bool lost = false;  // a page could not be read
  };
  enum class Nearby : bool { kNo, kYes };

  HPage const& GetPage() const noexcept { return mFrame->GetPage(); }
  HFrame* Pin(std::uint32_t page) const;
  HFrame* PinNeighbour(bool forward) const;  // null at the end of the file
  void Hold(HFrame* frame) noexcept;         // takes over the pin
  void Lose() noexcept;                      // the anchor is gone, or a page could not be read

  // The page to which the index leads with the begin of a list, when that has begun in an earlier one, where the walker stands
  // then. Else 0.
  std::uint32_t FindSecondBegin(HBAbstractKey const& list);
  bool Locate(Search& search, Nearby nearby);
  // Calls a function that has the node of a key as its anchor.
  template <class Walk>
  void WalkBelow(HBAbstractKey const& key, Walk const& walk);
  void AppendChildren(std::string& nodes, std::size_t most);
  static bool SearchPage(HPage const& page, Search& search) noexcept;
  // Null when the way leads over a page that this thread is reading in: it would wait for itself.
  HFrame* DescendTo(std::uint16_t level, HSubKeys const& key, std::uint32_t inReading = kNoPage) const;
  // Whether the index leads with a key to the page in hand. What lies before the first node of the next page may still
  // belong there: its entry names the node that was the first once.
  bool BelongsHere(HSubKeys const& key) const;
  void ForgetTail() noexcept { mTailPage = kNoPage; }
  // Whether nothing but the end of the list follows a gap that was located.
  bool IsBehindAll(Search const& search) const noexcept {
    if (search.index == search.siblings.end)
      return mTailPage == mSlot.currentPage && mTailDepth == search.depth;
    return GetPage()
        .GetNode(
            {static_cast<std::uint16_t>(search.parent.level + 1), static_cast<std::uint16_t>(search.index)})
        .IsEnd();
  }

  HCacheMgr& mCache;
  HBAMSlot& mSlot;
  HFrame* mFrame = nullptr;
  Access const mAccess;

private:
  void Unpin() noexcept;
  void TakeUp() noexcept;  // the page where the slot was left, if it is still in the cache
  void StandAt(Search const& search);
  bool EnsurePositioned();
  bool Step(bool forward);
  bool StepToSibling(bool forward);
  bool LeavePage(bool forward);

  // The last page with nodes of the list that is being appended to, as long as no pages are split or joined.
  std::uint32_t mTailPage = kNoPage;
  int mTailDepth = 0;
};

}  // namespace Velmar
