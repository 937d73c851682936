#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "HBPosition.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HPageChange.h"

namespace Velmar {

class HBFile;
class Task;

// Walks, searches and changes the tree of one file for one operation. Made on the stack by whoever holds the
// file's storage lock or shares it; moves the slot that it is given and keeps the page where it stands
// pinned.
//
// The tree: page 1 is the root and always an index page. Each level's pages form a chain in key order. An
// index entry is the first key of the page that it names; keys from there up to the next entry belong to that
// page. A page that starts in the middle of a list repeats the ancestors of its first node.
class HPosInfo {
public:
  // The markers of a node's list as keys below it.
  static constexpr HBKey<2> kBeginOfList{2, 0x00, 0x01, 0};
  static constexpr HBKey<2> kEndOfList{2, 0x00, 0xFF, 0};

  // Who shares the file works under the lock of the page where the walker stands, and changes nothing but its
  // nodes.
  enum class Access { kWholeFile, kReadPages, kChangePage };

  explicit HPosInfo(HBAMSlot& slot, Access access = Access::kWholeFile);
  ~HPosInfo();  // leaves in the slot what the next operation needs to go on from here
  HPosInfo(HPosInfo const&) = delete;
  HPosInfo& operator=(HPosInfo const&) = delete;

  bool IsValid() const noexcept { return mSlot.anchorLevel != HSlotPos::kNone; }
  // The change reaches beyond one page, and was not begun: do it again with the whole file.
  bool NeedsWholeFile() const noexcept { return mNeedsWholeFile; }

  // Searching and stepping among the anchor's nodes. A key that is missing leaves the walker in its gap.
  bool FindKey(HBAbstractKey const& key);
  bool NextSlot();
  bool PrevSlot();
  // Appends what lies below a child, as HPage::AppendListTo. What takes more than `most` bytes is only noted.
  bool ReadTree(HBAbstractKey const& key, std::string& nodes, std::size_t most);
  bool FirstChild();  // onto the begin marker of the anchor's list, which every anchor has
  bool LastChild();
  bool IsLeaf() const noexcept { return GetPage().GetChildRange(mSlot.current).IsEmpty(); }
  HNode GetNode() const noexcept { return GetPage().GetNode(mSlot.current); }
  HBAbstractKey const& GetCurrentKey() const noexcept { return mSlot.currentKey; }
  // The node where the walker stands becomes the anchor; false when it has no list of children.
  bool EnterChildren();
  bool MoveAnchorUp();

  // Changing. False when the anchor is gone or the key lies too deep.
  bool PutValue(HBAbstractKey const& key, void const* data, std::uint32_t length);
  // Whether a value without room came behind the one that the position put last. Who begins anew passes that
  // on.
  bool Ascends() const noexcept { return mAscends; }
  void SetAscends(bool on) noexcept { mAscends = on; }
  // Lets the page outgrow its block. The caller, who shares the file, then notes it in the storage lock
  // before he lets go of the walker.
  void LetOutgrow() noexcept { mMayOutgrow = true; }
  bool HasOutgrown() const noexcept { return mHasOutgrown; }
  static void SplitOutgrownPages(HBFile& file, std::vector<std::uint32_t> const& pages);
  bool InsertKey(HBAbstractKey const& key);  // an empty list of children, whatever was there
  // A missing node with all its children at once, and enters it. False when that takes more than one page or
  // the node is there.
  bool PutList(HBAbstractKey const& key, std::span<HBPosition::KeyValue const> values);
  // The same with nodes in the order of the disk, and with all that lies below them.
  bool PutTree(HBAbstractKey const& key, std::string_view nodes);
  // Puts such nodes in the place of some children of a node that is there, removes those that are only noted, and raises the
  // counter among them, in one search. False, and nothing done, when it takes more than the page.
  bool PatchTree(HBAbstractKey const& key, std::string_view nodes, HBAbstractKey const& counter);
  static std::size_t GetMostInPage() noexcept { return HPage::kBlockSize - 400; }  // of such nodes, and their ancestors
  // Deletes nodes that have a list of values each, in their order; the answer is how many from the first on are gone.
  std::size_t DeleteLists(std::span<HBSerialKey<9> const> keys);
  void ResetAnchor(HBAbstractKey const& key, std::uint16_t level) noexcept {
    mSlot.anchorKey = key;
    mSlot.anchorLevel = level;
    mSlot.nearby = true;
  }
  bool DeleteKey(HBAbstractKey const& key);
  bool DeleteBelowAnchor();

  // Gives the pages behind the future end of the file the numbers of free ones, and cuts the file.
  static Error RemoveFreePages(HBFile& file, Task* task);
  static void CreateInitialPages(HBFile& file);
  static std::uint32_t FindDataPage(HBFile& file,
                                    HBAbstractKey const& key);  // where the index leads; 0: nowhere

private:
  // A key on its way down: how many of its sub-keys a page holds, below which node the next one is missing,
  // and where it would stand there.
  struct Search {
    template <class... Keys>
    explicit Search(Keys const&... path) noexcept : keys(path...) {}
    HSubKeys keys;
    int depth = 0;
    HSlotPos parent;
    HPage::Range siblings{0, 0};
    std::uint32_t index = 0;
    bool lost = false;  // a page could not be read
  };
  enum class Nearby : bool { kNo, kYes };

  HPage const& GetPage() const noexcept { return mFrame->GetPage(); }
  HPageChange Change() const noexcept { return HPageChange(*mFrame); }
  HFrame* Pin(std::uint32_t page) const;
  void Unpin() noexcept;
  void Hold(HFrame* frame) noexcept;  // takes over the pin
  void TakeUp() noexcept;             // the page where the slot was left, if it is still in the cache
  bool LeaveToWholeFile() noexcept { return mNeedsWholeFile = mAccess != Access::kWholeFile; }
  void Lose() noexcept;  // the anchor is gone, or a page could not be read

  bool Locate(Search& search, Nearby nearby);
  void AppendChildren(std::string& nodes, std::size_t most);
  static bool SearchPage(HPage const& page, Search& search) noexcept;
  void StandAt(Search const& search);
  bool EnsurePositioned();
  bool Step(bool forward);
  bool LeavePage(bool forward);

  // Data pages.
  static HSlotPos InsertChain(HPageChange page, Search const& search, void const* data, std::uint32_t length,
                              bool withList);
  template <class Action>
  bool ChangePage(std::int32_t room, Action const& change);
  bool MakeRoomForNext(Search const& search);
  bool ShareNodes(HFrame* left, HFrame* right, HSlotPos lastLeft, std::int32_t wanted);
  template <class Put>
  void BeginNextPage(Search& search, Put const& put);
  bool DeleteChildren();  // false when the tree proves to be damaged
  void RemoveNode();

  // Index pages.
  HFrame* DescendTo(std::uint16_t level, HSubKeys const& key) const;
  static HSlotPos ChooseSplit(HPage const& overfull, HSlotPos inserted) noexcept;
  bool SplitPage(HFrame* frame, HPage const& source, HSlotPos lastLeft);
  void SplitRoot(HFrame* root, HPage const& overfull, HSlotPos lastLeft);
  void LinkAfter(HFrame* left, HFrame* right);
  void Unlink(HFrame* frame);
  void InsertEntry(std::uint16_t level, HBAbstractKey const& key, std::uint32_t page);
  void RemoveEntry(std::uint16_t level, HBAbstractKey const& key, std::uint32_t page);
  void CollapseRoot(HFrame* root);
  void FreeTreePage(HFrame* frame, HBAbstractKey const& firstKey);
  bool TryMerge(HFrame* left, HFrame* right);
  void MergeThinPage(HFrame*& frame);
  Error MovePage(std::uint32_t from, std::uint32_t to);

  HCacheMgr& mCache;
  HBAMSlot& mSlot;
  HFrame* mFrame = nullptr;
  Access const mAccess;
  std::uint32_t mTailPage = kNoPage;  // the last one with nodes of the list that is being appended to
  int mTailDepth = 0;
  bool mNeedsWholeFile = false;
  bool mMadeRoom = false;
  bool mAscends = false;
  bool mMayOutgrow = false;
  bool mHasOutgrown = false;
};

}  // namespace Velmar
