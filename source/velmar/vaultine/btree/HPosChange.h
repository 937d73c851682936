#pragma once

#include <optional>
#include <span>
#include <vector>

#include "vaultine/btree/FileLock.h"
#include "vaultine/btree/HPosInfo.h"
#include "vaultine/storage/HPageChange.h"

namespace Velmar {

class Task;

// Changes the tree of one file. Mostly it has the file for itself; Make first tries it with a single page.
// Each operation is one unit of changes.
class HPosChange : public HPosInfo {
public:
  explicit HPosChange(HBAMSlot& slot) : HPosInfo(slot, Access::kWholeFile) {}

  // Does an operation in the page to which it belongs, while others work in the file; and when that reaches
  // beyond the page, anew with the whole file. The operation is given the change, and answers whether it was
  // done.
  template <class Operation>
  static bool Make(HBAMSlot& slot, Operation const& operation);

  // False when the anchor is gone or the key lies too deep.
  bool PutValue(HBAbstractKey const& key, void const* data, std::uint32_t length);
  // An empty list of children, whatever was there, and stands on its node. Whoever asks whether there is one already keeps that.
  bool InsertKey(HBAbstractKey const& key, bool* isThere = nullptr);
  bool DeleteKey(HBAbstractKey const& key);
  bool DeleteBelowAnchor();

  // A missing node with all its children at once, and enters it. False when that takes more than one page or
  // the node is there.
  bool PutList(HBAbstractKey const& key, std::span<HBPosition::KeyValue const> values);
  // The same with nodes in the order of the disk, and with all that lies below them.
  bool PutTree(HBAbstractKey const& key, std::string_view nodes);
  // Many such nodes in their order, from page to page. Answers how many bytes of them it has put: the first one that is left
  // may be there already, need a page for itself, or find no room among others.
  std::size_t PutTrees(std::string_view nodes);
  // Puts such nodes in the place of some children of a node that is there, removes those that are only noted, and
  // raises the counter among them, in one search. False, and nothing done, when it takes more than the page.
  bool PatchTree(HBAbstractKey const& key, std::string_view nodes, HBAbstractKey const& counter);
  static constexpr std::size_t GetMostInPage() noexcept {  // of such nodes, and their ancestors
    return HPage::kBlockSize - 400;
  }
  // Nodes with lists of values that lie in one page, in their order. Answers how many from the first on are gone.
  std::size_t DeleteLists(std::span<HBSerialKey<9> const> keys);
  void ResetAnchor(HBAbstractKey const& key, std::uint16_t level) noexcept {
    mSlot.anchorKey = key;
    mSlot.anchorLevel = level;
    mSlot.nearby = true;
  }

  // Brings back what is hidden in a list that begins twice. An earlier release could put a page without nodes amid a list, and filed it
  // under the begin of that: whoever looked for the first nodes was led there, away from them. What it put into such a list
  // since begins there anew. Leaves all other lists as they are, and says whether this was one.
  static bool JoinList(HBFile& file, HBAbstractKey const& list);

  static void SplitOutgrownPages(HBFile& file, std::vector<std::uint32_t> const& pages);
  static Error MakeRoomInPages(HBFile& file, std::int32_t bytes);
  // Gives the pages behind the future end of the file the numbers of free ones, and cuts the file.
  static Error RemoveFreePages(HBFile& file, Task* task);
  static void CreateInitialPages(HBFile& file);
  // Joins neighbours that have room for each other, and fills up data pages from those behind them, while others use the file between
  // two joins; and then removes the free pages.
  static Error MergeThinPages(HBFile& file, std::uint32_t& pagesFreed);
  // Removes the free pages, and numbers the others level by level in key order.
  static Error OrderPages(HBFile& file);

private:
  // The free bytes of a page that make a merge worth trying.
  static constexpr std::int32_t kThinPage = 3057;

  HPosChange(HBAMSlot& slot, FileShare const& share)
      : HPosInfo(slot, Access::kChangePage), mMayOutgrow(share.IsShared()) {}
  HPageChange Change() const noexcept { return HPageChange(*mFrame); }
  // The operation reaches beyond the page, and was not begun.
  bool LeaveToWholeFile() noexcept { return mNeedsWholeFile = mAccess != Access::kWholeFile; }

  // Data pages.
  bool ReplaceValue(Search const& search, void const* data, std::uint32_t length);
  // For a new value that has no room in its page. Answers whether it could be put, or nothing: there is room now, or the
  // page has to outgrow its block.
  std::optional<bool> PutWithoutRoom(Search& search, std::int32_t room, HBAbstractKey const& key,
                                     void const* data, std::uint32_t length);
  static HSlotPos InsertChain(HPageChange page, Search const& search, void const* data, std::uint32_t length,
                              bool withList);
  template <class Action>
  bool ChangePage(std::int32_t room, Action const& action);
  std::string_view TakeTrees(std::string_view trees, std::int32_t room, Search const& gap) const;
  bool LendToNeighbours(Search const& search);
  bool ShareNodes(HFrame* left, HFrame* right, HSlotPos lastLeft, std::int32_t wanted);
  void FillUp(HFrame* left, HFrame* right);
  template <class Put>
  void BeginNextPage(Search& search, Put const& put);
  bool DeleteChildren();  // false when the tree proves to be damaged
  void RemoveNode();

  // Lists that begin twice. Their pages can't become one before they are joined.
  static bool BeginsOrEndsTwice(HPage const& left, HPage const& right) noexcept;
  bool JoinAt(std::uint32_t second, HBAbstractKey const& list);
  void RemoveFirstEnd(HFrame* second, HBAbstractKey const& list);

  // Index pages.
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
  Error MoveForward(std::uint32_t page, std::uint32_t& moved);
  static Error WriteNowAndThen(HBFile& file, std::uint32_t pages, std::uint32_t& written);
  Error CutFile(std::uint32_t newLast, std::uint32_t last);
  Error MergeSome(std::uint16_t level, HBKey<255>& from, std::uint32_t& passed, std::uint32_t& freed);
  Error OrderSome(std::uint16_t level, HBKey<255>& from, std::uint32_t& target);

  bool const mMayOutgrow = false;  // the page its block, until the next owner of the file splits it
  bool mHasOutgrown = false;
  bool mNeedsWholeFile = false;
  bool mMadeRoom = false;
  bool mAscends = false;  // a value without room came behind the one that the position put last
};

template <class Operation>
bool HPosChange::Make(HBAMSlot& slot, Operation const& operation) {
  bool done = false;
  bool needsWholeFile = false;
  bool ascends = false;
  {
    FileShare const share(slot.file);
    HPosChange page(slot, share);
    done = operation(page);
    needsWholeFile = page.mNeedsWholeFile;
    ascends = page.mAscends;
    // Noted while the page is still locked.
    if (!needsWholeFile && !(page.mHasOutgrown && share.NoteOutgrownPage(slot.currentPage))) return done;
  }
  FileLock const lock(slot.file);  // which first splits the pages that have outgrown their blocks
  if (!needsWholeFile) return done;
  HPosChange file(slot);
  file.mAscends = ascends;
  return operation(file);
}

}  // namespace Velmar
