#pragma once

#include <cassert>
#include <utility>

#include "support/MemoryReserve.h"
#include "vaultine/storage/HFrame.h"

namespace Velmar {

// Changes that leave a sound tree only together, of one page or of several. They are one: whoever records
// changes keeps all of them or none. What is made within another unit belongs to that. Its thread has the
// pages for itself until the end, and can't be broken off for want of memory.
class HChangeUnit {
public:
  explicit HChangeUnit(HBFile const* file) noexcept : mFile(file), mOuter(std::exchange(sInnermost, this)) {}
  ~HChangeUnit() { sInnermost = mOuter; }
  HChangeUnit(HChangeUnit const&) = delete;
  HChangeUnit& operator=(HChangeUnit const&) = delete;
  static bool IsOpenFor(HBFile const* file) noexcept { return sInnermost && sInnermost->mFile == file; }

private:
  static inline constinit thread_local HChangeUnit const* sInnermost = nullptr;
  MemoryReserve const mReserve;
  HBFile const* const mFile;
  HChangeUnit const* const mOuter;
};

// Every change of a page in the cache goes through here, and nothing else is given a page that it can change.
// Each operation changes the page and then marks it, so that a flush writes it under a new change number.
// Whoever records changes does it in these operations: what they are given, or the page as they leave it, is
// all that it takes to repeat them.
//
// A page that no file has, as a copy in which nodes wait to be shared out, changes by the same operations
// without a mark.
//
// Made for one change, by someone who has the page for himself; see HFrame.
class HPageChange {
public:
  using Range = HPage::Range;

  explicit HPageChange(HFrame& frame) noexcept : mPage(frame.PageToChange()), mFrame(&frame) {}
  explicit HPageChange(HPage& copy) noexcept : mPage(copy) {}
  HPage const* operator->() const noexcept { return &mPage; }
  HPage const& operator*() const noexcept { return mPage; }

  // Nodes. Room is the caller's care.
  void InsertNode(HSlotPos parent, std::uint32_t index, HSubKey const& key, void const* data,
                  std::uint32_t length) {
    mPage.InsertNode(parent, index, key, data, length);
    Mark();
  }
  void AddHierarchy(HSlotPos parent, std::span<HLeaf const> leaves = {}) {
    mPage.AddHierarchy(parent, leaves);
    Mark();
  }
  void InsertTree(HSlotPos parent, std::uint32_t index, std::string_view nodes) {
    mPage.InsertTree(parent, index, nodes);
    Mark();
  }
  std::size_t InsertTrees(HSlotPos parent, std::uint32_t index, std::string_view nodes, std::size_t most) {
    std::size_t const size = mPage.InsertTrees(parent, index, nodes, most);
    if (size != 0) Mark();
    return size;
  }
  [[nodiscard]] bool InsertHierarchyNode(HSlotPos parent, std::uint32_t index, unsigned char marker) {
    return MarkIf(mPage.InsertHierarchyNode(parent, index, marker));
  }
  [[nodiscard]] bool OpenLevel(int level) { return MarkIf(mPage.OpenLevel(level)); }
  [[nodiscard]] bool CloseLevel(int level) { return MarkIf(mPage.CloseLevel(level)); }
  void ReplaceData(HSlotPos node, void const* data, std::uint32_t length) {
    mPage.ReplaceData(node, data, length);
    Mark();
  }
  void RemoveNodes(int level, Range range) {
    mPage.RemoveNodes(level, range);
    Mark();
  }
  void RemoveChildren(HSlotPos node) { RemoveNodes(node.level + 1, mPage.GetChildRange(node)); }
  void RemoveLists(int level, std::span<std::uint32_t const> indices) {
    mPage.RemoveLists(level, indices);
    Mark();
  }
  void SetEntryPage(HSlotPos entry, std::uint32_t page) {
    mPage.SetEntryPage(entry, page);
    Mark();
  }
  void MakePathNode(HSlotPos entry) {
    mPage.MakePathNode(entry);
    Mark();
  }

  // Whole pages.
  void Link(std::uint32_t previous, std::uint32_t next, std::uint16_t level) {
    mPage.SetPreviousPage(previous);
    mPage.SetNextPage(next);
    mPage.SetLevel(level);
    Mark();
  }
  void LinkPrevious(std::uint32_t page) { Link(page, mPage.GetNextPage(), mPage.GetLevel()); }
  void LinkNext(std::uint32_t page) { Link(mPage.GetPreviousPage(), page, mPage.GetLevel()); }
  void Create(std::uint16_t nodeAreaSize) {
    mPage.SetNodeAreaSize(nodeAreaSize);
    Clear();
  }
  void Clear() {
    mPage.FormatEmpty();
    Mark();
  }
  void Free() {
    mPage.FormatEmpty();
    mPage.MarkFree();
    Mark();
  }
  [[nodiscard]] bool CopyNodes(HPage const& source) { return MarkIf(mPage.CopyNodes(source)); }
  void AppendPage(HPage const& next) {
    AssertUnit();
    mPage.AppendPage(next);
    Mark();
  }
  [[nodiscard]] bool TakeParts(HPage const& source, HSlotPos lastLeft, HPageChange right) {
    AssertUnit();
    return right.MarkIf(MarkIf(mPage.TakeParts(source, lastLeft, right.mPage)));
  }
  void MoveEndsTo(HPageChange next, HSlotPos parent) {
    AssertUnit();
    mPage.MoveEndsTo(next.mPage, parent);
    Mark();
    next.Mark();
  }

private:
  // What moves nodes between pages is never all of a change.
  void AssertUnit() const noexcept { assert(!mFrame || HChangeUnit::IsOpenFor(mFrame->GetFile())); }
  void Mark() {
    if (mFrame) mFrame->SetDirty();
  }
  bool MarkIf(bool changed) {
    if (changed) Mark();
    return changed;
  }

  HPage& mPage;
  HFrame* const mFrame = nullptr;
};

}  // namespace Velmar
