#pragma once

#include <atomic>
#include <cstdint>

#include "HBFile.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

// Where the changes are that were logged for a file which was not closed. The journal beside the file keeps it, for
// the next opening.
struct HBLoggedOpening {
  std::uint64_t number = 0;        // random, and the same for all that was logged; 0 when nothing was
  std::uint64_t flush = 0;         // the last one that is in the file: what was logged before it is needless
  std::uint32_t lastGroup = 0;     // that has surely been logged since
  std::uint64_t scn = 0;           // the file's last change before that
  UniversalPath folder;            // of the log
  std::uint64_t folderNumber = 0;  // one that was made anew under the same path has another
  // The file is one that somebody has made, perhaps while others wrote, or has a part of a flush whose rest is lost.
  bool isOfCopy = false;
  // A later flush whose rest is lost, and that has pages which the log lacked as it began; 0 for none.
  std::uint64_t lostFlush = 0;
};

// What files, the page cache and commits ask of the transaction log, which stands above them. A file whose
// changes are logged has one of these for itself (HBFile::TLManager).
class HBTranLogManager {
public:
  // False once the log has been given up: a commit then flushes the file.
  virtual bool IsLogging() const noexcept { return false; }
  // The file's first write is about to come. Only what the journal can name may be logged.
  virtual void BeginOpening(HFlushJournal&) {}
  // By whoever has just changed a page and still shares or holds the file.
  virtual void NoteChange(std::uint32_t /*page*/) {}
  virtual bool LacksChanges() { return false; }  // that a flush is about to take
  // A flush takes all changes so far, by someone who has the file alone; each has a higher number than the one
  // before, and its lower half tells how many groups of changes had been logged. Later it has brought them to the disk
  // as one, or has failed.
  virtual std::uint64_t BeginFlush() { return 1; }
  virtual void EndFlush(bool /*done*/) {}
  // Once a flush has written its pages. Meanwhile the file was marked as one that needs its journal, and it still does when
  // more was logged.
  virtual Error EndWriting(HBFile& file);
  // Before a change of so many bytes in pages that are there, and in new ones: whether Harden will find room for it. Asked later, it could
  // only tell of a full disk when the change is made.
  virtual bool HasRoom(std::uint64_t /*changed*/, std::uint64_t /*made*/) { return true; }
  // Answers 0 once neither a kill nor a power cut can take back what was done to the file so far. Waits for the
  // disk: not with a storage lock in hand. While the file is paused its journal gets what is changed, not the log.
  virtual Error Harden() { return 0; }

protected:
  ~HBTranLogManager() = default;
};

// The log of the process.
class HBTranLog {
public:
  static inline std::atomic<HBTranLog*> sLog{nullptr};  // also an engine without a log brings files forward

  // Brings a file that was not closed cleanly to where its log ends, in one step. Opened for reading alone it
  // can't be set right, and is refused. The opening tells afterwards whether the log knows the file to be a copy.
  virtual Error Recover(HBFile& file, HBLoggedOpening& opening, bool writes) = 0;
  // Where a file lay when its changes were logged last; not valid when no log knows it.
  virtual UniversalPath FindFormerPlace(File const& file) = 0;
  virtual void Attach(HBFile& file) = 0;  // from now on its changes are logged, if there is a log
  virtual void Detach(HBFile& file) = 0;  // after its last flush

protected:
  ~HBTranLog() = default;
};

// For commits: see HBTranLogManager::Harden. A file that is not logged has nothing to wait for, and one that was closed
// meanwhile tells whether it has got everything. A forked process has no cleaner, and would write into its parent's log, over what he has
// there since.
inline Error HardenChanges(HBFile& file) {
  if (HBEngine::IsForked()) {
    HBEngine::NoteUse();
    Error const error = file.TakeOver();
    return error == 0 ? HBEngine::sEngine->GetCacheMgr()->Harden(file) : error;
  }
  if (HBTranLogManager* const log = file.TLManager()) return log->Harden();
  if (file.IsOpen() && !HBEngine::IsEnding()) return 0;
  return HBEngine::sEngine->GetCacheMgr()->Harden(file);
}

}  // namespace Velmar
