#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "support/Locks.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/tranlog/HBTranLogRecord.h"

namespace Velmar {

class TLLog;

// The changes of one file: in a group, all pages that have changed since the last one, as they are at one
// moment between two commits. With the file as its last flush left it and all groups since, each page is there
// in its newest form.
class TLHBFile final : public HBTranLogManager {
public:
  TLHBFile(TLLog& log, HBFile& file) : mLog(log), mFile(file) {}
  TLHBFile(TLHBFile const&) = delete;
  TLHBFile& operator=(TLHBFile const&) = delete;

  bool IsLogging() const noexcept override;
  void BeginOpening(HFlushJournal& journal) override;
  void NoteChange(std::uint32_t page) override;
  bool LacksChanges() override;
  std::uint64_t BeginFlush() override;
  void EndFlush(bool done) override;
  Error EndWriting(HBFile& file) override;
  bool HasRoom(std::uint64_t changed, std::uint64_t made) override;
  Error Harden() override;

  // Makes a group for the log; none when nothing has changed. False when that can't be, and the file must be flushed
  // instead.
  bool Collect(std::size_t mostPages);
  bool HasGroup() const noexcept { return !mGroup.empty(); }
  void NoteLogged(std::uint64_t round);
  // In the files beside the log, whose disk may stand still: by who serves this one, and keeps nobody else waiting.
  void ShowLogged(bool isHardened);
  void PutBack();      // it did not get into the log
  void ForgetPages();  // of a file that is closed: their images may take megabytes
  Error Flush() { return HBEngine::sEngine->GetCacheMgr()->Harden(mFile); }  // instead of the log
  HBFile const& GetFile() const noexcept { return mFile; }

  std::uint64_t GetOpening() const noexcept { return mOpening; }
  std::uint64_t GetFirstNeeded();  // round whose group the next recovery would need; 0 for none

private:
  friend class TLLog;
  std::uint64_t NextFlush() noexcept { return mFlushNumber = ((mFlushNumber >> 32) + 1) << 32 | mGroupCount; }
  Error GrabToCollect();  // kErrorRetry for a file that is paused
  bool CopyPages();
  void ShowNeed();

  TLLog& mLog;
  HBFile& mFile;
  std::atomic<std::uint64_t> mOpening{0};  // see HBLoggedOpening
  HFlushJournal* mJournal = nullptr;
  std::uint64_t mIdentifier = 0;  // the system's, of the file
  std::uint64_t mIdentifierOnDisk = 0;
  std::uint64_t mFlushNumber = 0;  // under the file's storage lock

  Mutex mMutex;
  std::vector<std::uint32_t> mChanged;   // since the last group or flush; some more than once
  std::vector<std::uint32_t> mFlushing;  // before the flush under way, and not in the log
  std::vector<std::uint32_t> mCollected;
  std::size_t mMostNoted = 1024;
  bool mHasNews = false;              // the group, since the last flush began,
  std::uint32_t mGroupCount = 0;      // and so many have had any
  std::uint64_t mCollectedAfter = 0;  // the flush that had begun last then
  std::uint32_t mFlushesBefore = 0;   // that had ended
  std::uint64_t mEndedFlush = 0;
  std::uint64_t mFirstNeeded = 0;
  std::uint64_t mFirstSinceFlush = 0;  // of those that the flush under way doesn't make needless

  Mutex mShowing;  // the two below, while the file is written
  bool mShowsNeed = false;

  // Of who serves the file.
  std::vector<HBTranLogRecord> mGroup;
  bool mIsLogged = false;

  // The log's, under its mutex.
  bool mIsServed = false;
  bool mIsReady = false;     // a round is to take the group
  std::size_t mWaiting = 0;  // commits for the next collection,
  std::size_t mUsual = 0;    // and how many the last one had
  std::uint64_t mCollections = 0;
  std::uint64_t mHardened = 0;  // the last of them that has ended
  Error mError;                 // of that
};

}  // namespace Velmar
