#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "support/File.h"
#include "vaultine/storage/FlushJournalFile.h"

namespace Velmar {

class HBFile;
struct HBLoggedOpening;

// Where changed pages of one file are while they are neither in the cache nor in the file.
//
// Only a flush writes to a database. A page that must leave the cache before is put aside here, and read from
// here until the next flush takes it along. A flush makes one step of its pages: they are all here before the
// first one takes the place of another in the database, so that the next opening can end what a killed
// process had begun, or take it back.
//
// Any thread may put pages aside and read them. One flush at a time.
class HFlushJournal {
public:
  explicit HFlushJournal(HBFile const& file) : mDatabase(file) {}
  ~HFlushJournal() { Close(); }

  // On a full disk they stay in memory.
  void PutAside(std::uint32_t page, unsigned char const* block);
  // False for a page whose last form is in the database, or for an error.
  bool Read(std::uint32_t page, unsigned char* block, Error& error) const;
  using Write =
      std::function<Error(unsigned char const* blocks, std::uint32_t firstPage, std::uint32_t count)>;
  // For a temporary file, which has no flushes: writes the page to its place. What can't be written stays
  // here in memory, until there is room again. An error when there are `most` already.
  Error WriteOrKeep(std::uint32_t page, unsigned char const* block, std::uint32_t most, Write const& write);
  void Forget(std::uint32_t page);  // no flush under way may need it
  void ForgetAll();
  bool HasPagesAside() const noexcept { return mAsideCount.load(std::memory_order_relaxed) != 0; }
  // That the next opening wouldn't find: also all of them, when somebody has deleted this.
  bool HasNewsAside() const { return mHasNewsAside || mWaitsWithOthers || (mHasRest && IsDeleted()); }

  // The changes of the file are logged from now on, and the next opening will look for them there. False when
  // that can't be written down. Once the log has been given up, the next flush says so at its end: until then
  // what was logged before is nowhere else.
  [[nodiscard]] bool NameOpening(HBLoggedOpening const& opening);
  // The database has the same number in its header while it is open, so that a journal which could not follow
  // it to another folder is not taken for that of a later opening.
  std::uint64_t GetOpening() const noexcept { return mOpening; }
  // The log has this group of changes on the disk, and all before it.
  void NoteLogged(std::uint32_t group);
  // Where the next opening looks for it, also when the database has got another name or folder meanwhile.
  // Answers the place of the database beside which it lies now; not valid when somebody has deleted it.
  UniversalPath FollowDatabase();
  void SetLogIsOver(bool isOver) noexcept { mIsLogOver = isOver; }  // before a flush begins
  // The same. When the flush goes to another disk, and that is lost, the next opening can't get them from the log.
  void SetLogLacksChanges(bool lacks) noexcept { mLacksChanges = lacks; }

  // The last page of a file that somebody begins to change. The next flush writes it, and before all others:
  // who has just begun to copy the file as it was at rest comes there last, and his copy is known by it.
  void SetEndAtRest(std::uint32_t page) noexcept { mEndAtRest = page; }
  std::uint32_t GetEndAtRest() const noexcept { return mEndAtRest; }  // 0 once that is done
  // The last change of the database when it got its mark of a clean close. With another one it is somebody
  // else's, who has copied that into the open file.
  void SetMarked(std::uint64_t scn) noexcept { mMarked = scn; }
  std::uint64_t GetMarked() const noexcept { return mMarked; }
  bool HoldsRest() const noexcept { return mHasRest; }  // a flush that is committed here alone
  // Before its header changes: what was committed here in its pause counts, whatever the disk gets of that.
  // An error when the disk doesn't have that: then the file has to stay as it is. Once the disk has the new header it
  // counts for nothing else: somebody may put back a copy that was made in the pause.
  Error LetGoOfRest(bool hasNewHeader);

  // Before each flush: somebody may have deleted this, emptied it or put another one there, and no opening would
  // find what the flush leaves here. An error when pages that were put aside are gone with it.
  Error ComeBack();
  // A flush. It begins while the file has `length` pages and is at change `scn`, and takes what was put aside
  // once the cache's pages are marked. Then it adds these, commits with the length that the file will have,
  // writes what is here to its place, and ends once the disk has that. It is one step for a power cut, too:
  // the disk has all of it here before the first page takes its place. On a full disk there is no journal,
  // and nothing may take the place of another page: the flush puts all of them back, to try again later. The
  // same when the process has too many files open; but nobody tries the last flush again, and that one goes
  // on without. The flush of a logged file has a number, and without a journal there is none. While the file
  // is paused it stays at rest: the flush stays here once it has committed, and the next opening finds it if
  // the file still lies there as it does now.
  void Begin(std::uint32_t length, std::uint64_t scn, std::uint64_t number, bool isAtRest = false);
  void SetIsLast() noexcept { mIsLast = true; }  // before it begins
  bool IsLast() const noexcept { return mIsLast; }
  void TakePagesAside();
  std::uint32_t GetLengthBefore() const noexcept { return mLengthBefore; }
  void Add(std::uint32_t firstPage, unsigned char const* blocks, std::uint32_t count);
  using Count = std::function<std::uint32_t()>;
  // Here, for the pages that wait for a flush, and for those that somebody is about to change: he may keep it until
  // then. For the end of the file there is as much once more, which the flush gives to one that has no room to grow.
  // False on a full disk alone: after other errors a flush finds another way.
  bool TakeRoomToFlush(Count const& countWaiting, std::uint64_t changed, std::uint64_t made,
                       std::shared_ptr<void>* kept);
  // The file is to have so many pages. What a full disk has no room for gets that of the journal.
  bool GiveRoomTo(HBFile& file, std::uint32_t end, Count const& countWaiting);
  std::uint32_t GetEnd() const;  // behind its last page
  // The file gets just this length, or one that has room for all pages. False when the pages must be put
  // back, or when it has left its usual place, and the step that others have in common with it: then all of
  // them are to commit anew.
  bool Commit(std::uint32_t length, bool exact);
  // Makes one step of several flushes that are about to commit. The first one has to do so last, and then the
  // others commit with it, before a page of theirs takes its place; false when a disk fails. One that finds
  // no room anywhere is a step for itself.
  static void Join(std::vector<HFlushJournal*> journals);
  bool CommitWithFirst();
  // Before the others are put back. False when the first one has said that all are committed, and its disk
  // lets it say nothing else.
  bool TakeBackCommit();
  bool FindPlace();  // before it commits: the usual one, or one on another disk
  bool IsElsewhere() const noexcept { return mSpare != nullptr; }
  // Whether the next opening ends the flush, should it be broken off while it writes its pages.
  bool IsCommitted() const {
    std::shared_lock const lock(mMutex);
    return mWorks && (mSpare || mTableBlocks != 0);
  }
  void PutBack();
  // The flush was put back for want of room, here or for another one of its step. Until all of them have room
  // the file gets nothing more.
  void SetWaitsWithOthers(bool waits) noexcept { mWaitsWithOthers = waits; }
  bool WaitsWithOthers() const noexcept { return mWaitsWithOthers; }
  // What is put back after a commit stays here for the next opening, until another flush commits.
  void StayCommitted();
  bool StaysWhole() const;  // with all that the flush has
  // Whether all changes up to this one outlast a kill, here or in the file. Also once that is closed, until
  // it is opened anew.
  bool HasSaved(std::uint64_t scn) const noexcept { return mSaved >= scn; }
  void ForgetSaved() noexcept { mSaved = 0; }
  // By whoever closes a file whose last flush was put back: the next opening brings it to the file, which
  // gets this length. Nothing is left when there is no room for it anywhere.
  void LeaveFlush(HBFile& file, std::uint32_t length);
  bool HasFlush() const noexcept { return mFlushing; }
  // The tree has given up pages at the end of the file. Until one has cut them off, each flush has to.
  bool HasTail() const noexcept { return mHasTail; }
  void SetHasTail(bool has) noexcept { mHasTail = has; }
  std::uint64_t GetEndedFlush() const noexcept { return mEndedFlush; }
  Error WriteAll(Write const& write);  // in page order, but the last one of the file at rest first
  Error End();

  // Of a file that is about to be closed, after its last flush. It still has its lock: whoever gets that next may have a journal there at
  // once. That of a flush that failed stays, and that of a logged file which is not closed cleanly.
  void Delete(bool closesCleanly);
  void Close();  // with the file

  // In a forked process, whose parent has ended or closed the database, and may have flushed it before, or
  // begun to. Whether what it has was all known at a change; a journal of its own, with what that had then,
  // behind the end of such a flush; and leaving all as it is.
  bool HasNothingSince(std::uint64_t scn) const;
  bool TakeOver(HBFile& file);
  void Leave();
  void TakeBack();  // in the parent

  // Before an opening reads a page: ends a flush that was broken off, or takes it back, and tells where more
  // changes were logged. Opened for reading alone the file can't be set right, and is refused. Nor is one
  // opened whose log can't be found for want of its journal, unless somebody insists on what there is.
  static Error Settle(HBFile& file, bool closedCleanly, bool writes, bool insists, HBLoggedOpening& logged);
  // Before that: a file that looks cleanly closed may have been paused when its process was killed, and has
  // more here. Once it has lost that mark it is one like others.
  static Error FindRest(HBFile& file, bool writes, bool insists, bool& isThere);
  // Then: this opening may fail for want of room, and somebody put back a copy that was made in the pause.
  static void KeepRestFromCopies(HBFile const& file);
  // Puts pages from the log into the file as one step, which the next opening ends if this is broken off.
  // They are in the form of the file, without zeros at their end.
  using LoggedPages = std::map<std::uint32_t, std::string>;
  static Error Redo(HBFile& file, LoggedPages const& pages, std::uint32_t length);
  // A file that was closed cleanly, or is new, has none: what lies at its place belongs to another one.
  static void MakeWayFor(HBFile const& file);
  // The journal that the opening has followed, wherever it was found: nothing may be done by it again. Those
  // of earlier openings go with it.
  static Error DeleteFollowed(HBFile& file);
  // Whether a database names the opening: this one, or another one that was renamed or copied in its folder
  // and has a journal there.
  static bool IsNamed(std::uint64_t opening, File const& database);
  static bool HasLog(HBFile const& file);  // that its next opening follows
  // In a part of a database, by its pages.
  static std::uint64_t FindNewestChange(HBFile const& file, std::uint32_t begin, std::uint32_t end);

private:
  struct Image {
    std::uint32_t block = 0;  // in the journal
    std::uint64_t check = 0;
    std::shared_ptr<unsigned char[]> memory = nullptr;  // instead
    bool isSpare = false;
  };
  using Images = std::unordered_map<std::uint32_t, Image>;  // by page

  bool IsReady();
  UniversalPath StayBesideDatabase();  // where it lies then
  void DeleteKept();
  bool IsDeleted() const { return mFile->GetHardLinkCount() == 0; }
  bool IsEmptied() const;
  bool WriteFirstBlock(File& file) const;
  bool HasAllPages(File const& file) const;
  bool Renew();
  void LinkFromWaiting() const;
  void LeaveStep() noexcept {
    mJoint.clear();
    mWaiting.clear();
  }
  bool Sync(bool full = false);  // of the flush
  // A file at rest gets nothing then, and the others would have what is common to them without it. Where no
  // journal can be made they don't wait until its pause is over.
  bool MayGoWithout() const noexcept {
    return !mIsDiskFull && mOpening == 0 && !mHasRest && (!mIsAtRest || !mFile);
  }
  std::uint32_t CountBlocksToFlush(std::uint32_t changing, Count const& countWaiting) const;
  std::uint32_t CountPagesBehind();
  void MeasureFile();
  bool TakeRoom(std::uint32_t wanted);
  Error GrowTo(std::uint32_t end);
  std::uint32_t TakeBlocks(std::uint32_t count);
  std::uint32_t TakeBlocksOfTable(std::uint32_t count);
  void GiveBack(std::uint32_t block) { (mHasRest ? mBlocksOfRest : mFreeBlocks).push_back(block); }
  void GiveBack(Image const& image) {
    if (!image.memory && !image.isSpare) GiveBack(image.block);
  }
  void Erase(Images& images, std::uint32_t page);
  void CountPages() noexcept;
  bool StoreFromMemory();
  bool MoveToSpare();
  bool MoveTo(UniversalPath const& place);
  bool Seal(std::uint32_t length);
  void DropSpare();
  File& GetFileOfFlush() const noexcept { return mSpare ? *mSpare : *mFile; }
  void GiveBackTable();
  void ForgetRest();
  bool ReadBlocks(Image const& image, unsigned char* blocks, std::uint32_t count) const;
  bool WriteBlocks(File& file, void const* data, std::uint32_t count, std::uint32_t block);
  bool WriteState(File& file, std::uint32_t state, std::uint32_t length = 0, std::uint32_t table = 0,
                  std::uint32_t count = 0, std::uint64_t check = 0);

  HBFile const& mDatabase;
  std::unique_ptr<File> mFile;
  bool mIsNew = false;               // the disk may not have its name yet
  std::unique_ptr<File> mSpare;      // on another disk, for a flush that finds its own full
  std::vector<UniversalPath> mKept;  // links at its former places
  mutable std::shared_mutex mMutex;  // all below; held shared while a block is read, so that it stays
  Images mAside;                     // since the last flush
  Images mTaken;                     // of the flush under way
  Images mLeft;                      // the same here, while it is elsewhere: it may have to come back
  std::vector<std::uint32_t> mFreeBlocks;
  std::vector<std::uint32_t> mBlocksOfRest;  // free once another flush has taken its place
  std::uint32_t mEnd = 1;
  std::uint32_t mRoom = 0;  // blocks that the disk has given to it, as far as somebody has asked
  std::shared_ptr<std::atomic<std::uint32_t>> const mKeptRoom =
      std::make_shared<std::atomic<std::uint32_t>>(0);  // of that; who keeps it may outlive this
  std::uint32_t mWanted = 0;    // the most that was asked for since the last flush began
  std::uint32_t mLength = 0;    // pages of the file, if somebody has asked since the last flush,
  std::uint32_t mLongest = 0;   // and that it may have
  std::uint32_t mUnderWay = 0;  // pages that are just being put aside
  std::uint32_t mTable = 0;
  std::uint32_t mTableBlocks = 0;
  FlushJournalFile::Head mRest;  // of a flush that stays committed here
  std::atomic<bool> mHasRest{false};
  std::atomic<bool> mHasNewsAside{false};  // since the last flush
  std::atomic<std::uint32_t> mAsideCount{0};
  std::atomic<std::uint32_t> mCount{0};  // of all pages here

  std::uint32_t mLengthBefore = 0;
  std::uint64_t mSCN = 0;
  std::atomic<std::uint64_t> mSaved{0};
  std::uint64_t mNewest = 0;      // change that the flushes before have put into the database,
  std::uint32_t mNewestPage = 0;  // and where
  std::atomic<bool> mWorks{false};
  std::atomic<bool> mIsDiskFull{false};
  std::atomic<bool> mIsLast{false};
  std::atomic<bool> mWaitsWithOthers{false};

  std::atomic<std::uint32_t> mEndAtRest{0};
  std::atomic<std::uint64_t> mMarked{0};
  std::atomic<std::uint64_t> mOpening{0};
  std::atomic<std::uint32_t> mLastGroup{0};  // that was noted
  std::string mLogFolder;                    // as the first block has it
  bool mIsLogOver = false;                   // since before the flush under way
  bool mLacksChanges = false;                // the log, since then
  std::uint64_t mFlush = 0;                  // the number of the last one, 0 when the file isn't logged
  std::uint64_t mEndedFlush = 0;             // of the last that is in the file

  std::atomic<bool> mFlushing{false};
  bool mIsAtRest = false;  // the file, during the flush
  bool mIdle = true;
  bool mHasTail = false;  // the flush's
  std::string mJoint;     // the flush's joint block, behind its sums; empty when it is one for itself
  bool mFollows = false;  // another one there,
  bool mWaits = false;    // and has yet to commit with that
  bool mMayHaveCommitted = false;       // for the others, which have yet to do so
  std::vector<UniversalPath> mWaiting;  // their journals, until this has
};

}  // namespace Velmar
