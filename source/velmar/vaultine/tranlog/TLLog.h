#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "support/Directory.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/tranlog/HBTranLogFile.h"
#include "vaultine/tranlog/TLHBFile.h"
#include "vaultine/tranlog/TLThread.h"

namespace Velmar {

// The transaction log that all files of the process share: a ring of files in a folder that no other process writes
// to meanwhile.
//
// A commit that has answered survives a kill and a power cut. One of those who wait for a file collects what has
// changed there, and one of those who have collected makes a round of the log for all: it writes their groups and syncs
// once. A flush makes the groups before it needless, so that the ring stays short and so does a recovery. What the log
// can't take, because it is too large, or there is none, or it has failed, a flush of the file brings to the disk
// instead.
class TLLog final : public HBTranLog {
public:
  static TLLog& instance();

  // See HBTranLogManagerMain.
  Error Startup();
  void Shutdown();
  bool IsDisabled() const noexcept { return mDisabled; }
  std::uint64_t GetFolderNumber() const noexcept { return mFolderNumber; }
  UniversalPath const& GetLogFolder() const noexcept { return mFolder.GetPath(); }

  Error Recover(HBFile& file, HBLoggedOpening& opening, bool writes) override;
  UniversalPath FindFormerPlace(File const& file) override;
  void Attach(HBFile& file) override;
  void Detach(HBFile& file) override;
  bool HasRoom(std::uint64_t pages, std::uint64_t more) const;  // for a group, and so many bytes more
  Error Harden(TLHBFile& file);
  void Dump();  // to the debug output

private:
  struct RingFile {
    std::unique_ptr<HBTranLogFile> file;
    std::uint64_t lastRound = 0;
  };
  struct Orphan {  // a file that was closed without its last changes
    std::uint64_t opening;
    std::uint64_t firstNeeded;
  };

  TLLog() = default;
  ~TLLog() = default;

  // Of a group. A flush brings many pages to the disk at less cost.
  std::uint64_t GetMostPages() const noexcept;
  Error ClaimFolder();
  Error OpenRing(std::uint32_t generation);
  void Serve(TLHBFile& file, std::unique_lock<std::mutex>& lock);
  void TellStart();
  void MakeRound(std::unique_lock<std::mutex>& lock);
  void WriteLate();
  void BeginCheckpoint();
  void AwaitCheckpoint();
  void Checkpoint();
  void WriteRound(std::vector<TLHBFile*> const& files, std::uint64_t round);
  bool Put(std::vector<HBTranLogRecord>& group, std::uint64_t round);
  bool Rotate(bool isFull);
  bool BeginNewRing();
  bool IsNeeded(std::uint64_t round);
  bool IsNeededByOrphan(std::uint64_t round);
  void Abort(Error const& error);

  Directory mFolder;  // of all processes that have the same preference
  std::uint64_t mFolderNumber = 0;
  Directory mRingFolder;               // of this one
  std::unique_ptr<File> mFolderClaim;  // locked
  bool mIsRunning = false;
  bool mWaits = true;           // commits, for the disk
  std::uint64_t mFileSize = 0;  // of each file
  std::vector<RingFile> mRing;  // this and the next belong to who makes a round
  std::size_t mCurrent = 0;
  mutable std::atomic<std::uint32_t> mHadPlenty{0};  // of room for others: the tick at which it was looked
  std::atomic<bool> mDisabled{true};
  Error mStart;  // whether that has succeeded
  std::atomic<bool> mHasToldStart{true};

  std::mutex mMutex;
  std::condition_variable mRoundEnded;
  bool mInRound = false;
  bool mInCheckpoint = false;
  std::chrono::steady_clock::time_point mCheckpointBegun;
  bool mIsLong = false;      // the next file is still needed, though this one has had its usual share
  std::uint64_t mRound = 0;  // the last that was begun
  int mCollecting = 0;       // threads that bring a group for the next one
  std::condition_variable mGathered;
  std::chrono::nanoseconds mLastTime{0};  // that it took
  std::vector<std::unique_ptr<TLHBFile>> mFiles;
  // Of files that were closed: a commit that came before may still ask it. Whoever commits keeps his file, so that another one at its
  // address comes when nobody asks any more.
  std::map<HBFile const*, std::unique_ptr<TLHBFile>> mClosed;
  std::vector<Orphan> mOrphans;
  struct {
    std::uint64_t commits = 0;
    std::uint64_t flushes = 0;  // in place of a round
    std::uint64_t waits = 0;    // of a round for room in the log
    std::uint64_t checkpoints = 0;
  } mCounts;
  std::unique_ptr<TLThread> mWriter;
  std::unique_ptr<TLThread> mCheckpoint;
};

}  // namespace Velmar
