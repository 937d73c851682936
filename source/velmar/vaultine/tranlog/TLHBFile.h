#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "support/Locks.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/tranlog/HBTranLogRecord.h"

namespace Velmar {

class HBTranLogManagerMain;

// The changes of one file: in a group, all pages that have changed since the last one, as they are at one
// moment between two commits. With the file as its last flush left it and all groups since, each page is there
// in its newest form.
class TLHBFile final : public HBTranLogManager {
public:
  TLHBFile(HBTranLogManagerMain& log, HBFile& file) : mLog(log), mFile(file) {}
  TLHBFile(TLHBFile const&) = delete;
  TLHBFile& operator=(TLHBFile const&) = delete;

  bool IsLogging() const noexcept override;
  void BeginOpening(HFlushJournal& journal) override;
  void NoteChange(std::uint32_t page) override;
  std::uint64_t BeginFlush() override;
  void EndFlush(bool done) override;
  Error Harden() override;

  // The group for a round of the log; empty when nothing has changed. False when there is none, and the file
  // must be flushed instead.
  bool Collect(std::uint64_t round, std::size_t mostPages, std::vector<HBTranLogRecord>& group);
  void PutBack();  // it did not get into the log
  Error Flush() { return mFile.Flush(); }
  HBFile const& GetFile() const noexcept { return mFile; }

  std::uint64_t GetOpening() const noexcept { return mOpening; }
  std::uint64_t GetFirstNeeded();  // round whose group the next recovery would need; 0 for none

private:
  friend class HBTranLogManagerMain;
  bool CopyPages(std::vector<HBTranLogRecord>& group);

  HBTranLogManagerMain& mLog;
  HBFile& mFile;
  std::atomic<std::uint64_t> mOpening{0};  // see HBLoggedOpening
  std::uint64_t mFlushNumber = 0;          // under the file's storage lock
  bool mHasFolderEntry = false;            // on the disk

  Mutex mMutex;
  std::vector<std::uint32_t> mChanged;   // since the last group or flush; some more than once
  std::vector<std::uint32_t> mFlushing;  // before the flush under way, and not in the log
  std::vector<std::uint32_t> mCollected;
  std::size_t mMostNoted = 1024;
  std::uint64_t mFirstNeeded = 0;
  std::uint64_t mFirstSinceFlush = 0;  // of those that the flush under way doesn't make needless

  // The log's, under its mutex.
  bool mWaits = false;
  std::uint64_t mHardened = 0;  // the last round that it was part of
  Error mError;                 // of that
  Error mRoundError;            // who makes a round has this for himself
};

}  // namespace Velmar
