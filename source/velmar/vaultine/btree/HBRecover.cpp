#include "vaultine/btree/HBRecover.h"

#include <algorithm>
#include <string>

#include "DBTaskKind.h"
#include "HBPosition.h"
#include "support/Debug.h"
#include "support/Task.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/btree/HPageMend.h"
#include "vaultine/btree/HPageVerify.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

namespace {

// Neither the index nor the links between pages are trusted. Each data page tells by itself where its nodes belong: a
// page that starts in the middle of a list repeats the ancestors of its first node. So all data pages are looked for
// first, and then taken in the order of their first keys, node by node.
//
// The temporary file keeps that order. Below its root stands for each page
//   <first key as one sub-key> . <page number, 4 bytes>   without a value
class Recovery {
public:
  Recovery(HBFile& source, HBFile& destination, HBFile& temporary, HRecoverStats& stats)
      : mSource(source),
        mDestination(destination),
        mTemporary(temporary),
        mStats(stats),
        mCache(*HBEngine::sEngine->GetCacheMgr()),
        mOrder(&temporary, KNull),
        mTarget(&destination, KNull) {}

  Error Run();

private:
  enum class Kind { kUnreadable, kFree, kIndex, kZeroed, kBad, kSound };

  Kind ReadPage(std::uint32_t number);
  bool CopyMended(HPage const& page) {
    std::copy_n(page.GetImage(), HPage::kBlockSize, mPage.GetImage());
    return MendPage(mPage, true);
  }
  Error Scan(std::uint32_t pages);
  void NotePage(std::uint32_t number);
  Error Rebuild();
  void TakePage(std::uint32_t number);
  void TakeNode(HSlotPos leaf, bool mayBeThere);
  void Tell(std::int32_t event, std::uint32_t page) const {
    HBKey<255> key;
    mPage.GetFirstKey(key);
    EngineEventSender::Send(event, mSource, key, page, 0, 0);
  }

  HBFile& mSource;
  HBFile& mDestination;
  HBFile& mTemporary;
  HRecoverStats& mStats;
  HCacheMgr& mCache;
  HBPosition mOrder;
  HBPosition mTarget;
  HPage mPage;                 // a copy of the source's, so that only one file is locked at a time
  HBKey<255> mLastKey{KNull};  // of all that was taken
  HBKey<255> mBadKey{KNull};   // where a damaged page belonged, as far as it tells
};

// A key as one sub-key that stands in the same order: each of its sub-keys ends with two zeros, and a zero within it is
// followed by FF. Of very long keys the end is left out, which puts their pages at worst into a less handy order.
HBKey<255> MakeOrderKey(HBAbstractKey const& key) {
  constexpr int kMost = 200;
  unsigned char bytes[kMost + 2];
  int size = 0;
  unsigned char const* at = key.GetKeyString() + 1;
  unsigned char const* const end = at + key.Length();
  while (at < end && size < kMost) {
    unsigned char const length = *at++;
    if (length == 0) {
      if (*at++ == 0xFF) bytes[size++] = 0xFF;
      continue;
    }
    for (int i = 0; i < length && size < kMost; ++i, ++at) {
      bytes[size++] = *at;
      if (*at == 0) bytes[size++] = 0xFF;
    }
    if (size < kMost) {
      bytes[size++] = 0;
      bytes[size++] = 0;
    }
  }
  if (size == 0) bytes[size++] = 0;
  HBKey<255> order(KNull);
  order.Append(bytes, size);
  return order;
}

Error Recovery::Run() {
  mStats = {};
  // Nothing could be taken, and the new file would look as if there had been nothing.
  for (HBFile* const file : {&mDestination, &mTemporary}) {
    if (file->IsOpen()) continue;
    Error const reason = file->Flush();
    return reason != 0 ? reason : Error(kErrorFileNotOpen);
  }
  mPage.SetNodeAreaSize(static_cast<std::uint16_t>(mSource.GetPageDataSize()));
  RecoverMark const mark(mSource);
  // What was changed and is in memory alone belongs to the file, too.
  if (!mSource.IsReadOnly()) {
    if (Error const error = mSource.Flush(); error != 0) return error;
  }
  std::uint32_t pages = 0;
  if (Error const error = mSource.GetPagedEOF(pages, HPage::kBlockSize); error != 0) return error;
  if (Error const error = Scan(pages); error != 0) return error;
  if (Error const error = Rebuild(); error != 0) return error;
  // Whoever could not be written to has been closed by force, and tells why. Without the order of all pages some were left out.
  return mTemporary.IsOpen() ? mDestination.Flush() : mTemporary.Flush();
}

// Leaves a copy of a data page with sound nodes in mPage.
Recovery::Kind Recovery::ReadPage(std::uint32_t number) {
  FileLock const lock(&mSource);
  auto const pin = [&] { return mCache.PinPage(160, &mSource, number, kPinNoFreeCheck | kPinTolerant); };
  HFrame* frame = pin();
  if (!frame) frame = pin();  // a disk that fails gives some pages only when it is asked again
  if (!frame) return Kind::kUnreadable;
  HPage const& page = frame->GetPage();
  Kind kind = Kind::kSound;
  std::string message;
  if (page.IsFree()) {
    kind = Kind::kFree;
  } else if (page.IsIndex()) {
    kind = Kind::kIndex;
  } else if (page.GetPreviousPage() == 0 && page.GetNextPage() == 0 && page.GetFreeSpace() == 0 &&
             (page.CountOf(1) == 0 || page.GetNode({1, 0}).Bytes()[0] == 0)) {
    kind = Kind::kZeroed;
  } else if (page.CountOf(1) == 0 ||
             !((page.IsWhole() && VerifySlots(page, message) && mPage.CopyNodes(page)) || CopyMended(page))) {
    kind = Kind::kBad;
    mBadKey.Clear();
    if (page.CountOf(1) != 0) page.GetFirstKey(mBadKey);
  }
  mCache.UnpinPage(160, frame);
  // Nobody else may find a page that lacks nodes, and the others would push out what is in use.
  mCache.Invalidate(&mSource, number);
  return kind;
}

Error Recovery::Scan(std::uint32_t pages) {
  Task task(kReadingDamagedFile, Task::kCancellable, 0, pages);
  task.Begin(mSource.GetPath().GetUserEntryFormat());
  for (std::uint32_t number = 1; number < pages; ++number) {
    switch (ReadPage(number)) {
      case Kind::kUnreadable:
        ++mStats.unreadable;
        DebugPrint(25) << "Recover(1): Page " << number << " could not be pinned";
        EngineEventSender::Send(83, mSource, number, 824, 0);
        break;
      case Kind::kFree:
        ++mStats.free;
        DebugPrint(25) << "Recover(1): Free page " << number;
        break;
      case Kind::kIndex:
        break;
      case Kind::kZeroed:
        ++mStats.zeroed;
        DebugPrint(25) << "Recover(1): Page " << number << " has invalid all zero header";
        EngineEventSender::Send(81, mSource, KNull, number, 0, 0);
        break;
      case Kind::kBad:
        ++mStats.badNodes;
        DebugPrint(25) << "Recover(1): Bad slot matrix in page " << number;
        EngineEventSender::Send(82, mSource, mBadKey, number, 0, 0);
        break;
      case Kind::kSound:
        ++mStats.found;
        NotePage(number);
        break;
    }
    if (!task.Continue(number)) return kErrorCancelled;
  }
  task.End();
  DebugPrint(25) << "Recover(1): Scan complete, found " << mStats.found << " pages to process";
  EngineEventSender::Send(84, mSource, mStats.found, 0, 0);
  return 0;
}

void Recovery::NotePage(std::uint32_t number) {
  HBKey<255> key;
  mPage.GetFirstKey(key);
  HBKey<255> order(MakeOrderKey(key));
  unsigned char bytes[4];
  PutBig32(bytes, number);
  order.Append(bytes, 4);
  mOrder.Put(order, nullptr, 0);
}

Error Recovery::Rebuild() {
  Task task(kRebuildingFile, Task::kCancellable, 0, mStats.found);
  task.Begin(mSource.GetPath().GetUserEntryFormat());
  std::uint32_t taken = 0;
  HBKey<255> first;
  HBKey<255> number;
  mOrder.GetBegin();
  while (mOrder.GetNext(first) != HBPosition::kNoNode) {
    HBPosition pages;
    if (!pages.GetAnchor(mOrder, first)) continue;
    while (pages.GetNext(number) != HBPosition::kNoNode) {
      TakePage(GetBig32(number.GetKeyString() + 2));
      if (!mDestination.IsOpen()) return mDestination.Flush();
      if (!task.Continue(++taken)) return kErrorCancelled;
    }
  }
  task.End();
  DebugPrint(25) << "Recover(2): Rebuild processed " << mStats.rebuilt << " pages, completing end of file";
  EngineEventSender::Send(86, mSource, mStats.rebuilt, 0, 0);
  return 0;
}

// A crash can leave nodes in two pages, the one from which they were moved and the one where they went. What only one of
// them holds is taken from there.
void Recovery::TakePage(std::uint32_t number) {
  if (ReadPage(number) != Kind::kSound) {
    ++mStats.unreadable;
    DebugPrint(25) << "Recover(2): Page " << number << " could not be pinned";
    EngineEventSender::Send(83, mSource, number, 824, 0);
    return;
  }
  HBKey<255> key;
  mPage.GetFirstKey(key);
  bool const overlaps = !mLastKey.IsEmpty() && key.Compare(mLastKey) <= 0;
  if (overlaps) {
    ++mStats.duplicates;
    DebugPrint(25) << "Recover(2): Page " << number << " contains duplicate data, dropping it";
    Tell(85, number);
  } else {
    ++mStats.rebuilt;
  }
  for (HSlotPos leaf = mPage.FirstLeafBelow({0, 0}); leaf; leaf = mPage.NextLeaf(leaf))
    TakeNode(leaf, overlaps);
  mPage.GetLastKey(key);
  if (mLastKey.IsEmpty() || key.Compare(mLastKey) > 0) mLastKey = key;
}

void Recovery::TakeNode(HSlotPos leaf, bool mayBeThere) {
  HNode const node = mPage.GetNode(leaf);
  HBKey<255> key;
  if (node.IsMarker()) {
    // Lists can be empty, and have to be there all the same.
    if (leaf.level == 1) return;
    mPage.GetKeyOfSlot(mPage.GetParent(leaf), key);
    mTarget.PutNodeIfMissing(key);
    return;
  }
  mPage.GetKeyOfSlot(leaf, key);
  if (mayBeThere && mTarget.NodeExists(key)) return;
  mTarget.Put(key, node.Data(), node.DataLength());
}

}  // namespace

Error RecoverFilePages(HBFile& source, HBFile& destination, HBFile& temporary, HRecoverStats& stats) {
  return Recovery(source, destination, temporary, stats).Run();
}

}  // namespace Velmar
