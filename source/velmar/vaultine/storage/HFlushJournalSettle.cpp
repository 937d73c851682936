#include <sys/stat.h>
#include <unistd.h>

#include <memory>

#include "HBFile.h"
#include "support/Debug.h"
#include "support/Directory.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/CheckSum.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HFlushJournal.h"

namespace Velmar {

// What the next opening does with the journal of a database that was not closed.

using namespace FlushJournalFile;

namespace {

bool IsBlank(unsigned char const (&block)[kBlock]) {
  return std::all_of(block, block + kBlock, [](unsigned char byte) { return byte == 0; });
}

// The file's length by its last page that the root knows of; 0 when it has no more. This asks the file alone:
// what the journal says of its length may be older than a flush that has reached the disk.
Error FindKnownLength(HBFile& file, std::uint32_t& length) {
  length = 0;
  unsigned char root[kBlock];
  std::uint32_t pages = 0;
  if (Error const error = file.GetPagedEOF(pages, kBlock); error != 0) return error;
  if (!ReadWhole(file, root, sizeof root, file.GetPageOffset(1))) return kErrorReadWrite;
  if (IsBlank(root)) {
    length = 3;  // the first flush of a new file: it had two empty pages
    return 0;
  }
  if (Error const error = file.DecryptBlock(root, 1); error != 0) return error;
  std::uint32_t const last = GetBig32(root + 8);
  if (last >= 2 && last < pages - 1) length = last + 1;
  return 0;
}

// Pages behind that are from a flush that was not committed.
Error CutToLastPage(HBFile& file) {
  std::uint32_t length = 0;
  Error const error = FindKnownLength(file, length);
  return error == 0 && length != 0 ? file.SetPagedEOF(length, kBlock) : error;
}

// On a nearly full disk new pages take their room long before a flush writes them. They lie there as free
// ones, and others, made while there was more room, as gaps that no verification would accept.
void CutRoomForPages(HBFile& file) {
  std::uint32_t length = 0;
  std::uint32_t pages = 0;
  if (file.IsReadOnly() || FindKnownLength(file, length) != 0 || length == 0) return;
  if (file.GetPagedEOF(pages, kBlock) != 0) return;
  unsigned char block[kBlock];
  for (std::uint32_t page = length; page < pages; ++page) {
    if (!ReadWhole(file, block, kBlock, file.GetPageOffset(page))) return;
    if (IsBlank(block)) continue;
    if (file.DecryptBlock(block, page) != 0 || GetBig16(block + 12) != HPage::kFreeLevel) return;
  }
  if (length < pages) static_cast<void>(file.SetPagedEOF(length, kBlock));  // else the verification tells
}

std::uint32_t CountPages(HBFile const& file) {
  std::int64_t length = 0;
  return file.GetEOF(length) == 0 ? static_cast<std::uint32_t>(length / kBlock) : 0;
}

struct Broken : Head {
  bool fits = true;                  // the database
  std::vector<unsigned char> table;  // empty when a power cut has left only a part of the flush
};

// A journal that can't be read just now is still needed: then this and the next ones fail, and it stays.
Error ReadState(File const& journal, std::uint64_t missing, Broken& broken) {
  Error error = ReadHead(journal, broken);
  if (error != 0) return error == kErrorEndOfFile ? Error(0) : error;
  TakeFormer(journal, broken);
  if (broken.state == kIsLeft && broken.check == missing) broken.state = kCommitted;
  if (broken.state != kCommitted) return 0;
  std::vector<unsigned char> table;
  error = ReadTableOfFlush(journal, broken, table);
  if (error == 0) broken.table = std::move(table);
  return error == kErrorDamaged ? Error(0) : error;
}

// Calls `use` with each page of the flush. 824 when one is damaged.
template <class Use>
Error ForEachPage(File const& journal, Broken const& broken, Use const& use) {
  auto const block = std::make_unique<unsigned char[]>(kBlock);
  for (std::size_t i = 0; i < broken.table.size(); i += 16) {
    std::uint32_t const page = GetBig32(&broken.table[i]);
    if (page == 0 || page >= broken.length) return kErrorDamaged;
    Error error = ReadPageOfFlush(journal, &broken.table[i], block.get());
    if (error == 0) error = use(page, block.get());
    if (error != 0) return error;
  }
  return 0;
}

// Null when the flush doesn't have it.
unsigned char const* FindPage(Broken const& broken, std::uint32_t page) {
  for (std::size_t i = 0; i < broken.table.size(); i += 16) {
    if (GetBig32(&broken.table[i]) == page) return &broken.table[i];
  }
  return nullptr;
}

// Whether a page of the flush has taken its place in the database.
bool IsInPlace(HBFile const& file, unsigned char const* entry) {
  unsigned char block[kBlock];
  return ReadWhole(file, block, kBlock, file.GetPageOffset(GetBig32(entry))) &&
         CheckSum(0, block, kBlock) == GetBig64(entry + 8);
}

// Whether some have, and others have not.
bool HasHalf(HBFile const& file, Broken const& broken) {
  std::size_t taken = 0;
  for (std::size_t i = 0; i < broken.table.size(); i += 16) taken += IsInPlace(file, &broken.table[i]);
  return taken != 0 && taken < broken.table.size() / 16;
}

// Whether it is still the database that the journal was written for, as its header tells, and no older copy of it. All
// of it was on the disk before each flush, so that a single page tells of that. Only the flush that was broken off can
// have cut that page off, or left half of it, which then can't be decrypted.
Error FindOutIfItFits(HBFile const& file, File const& journal, Broken& broken) {
  unsigned char block[kBlock];
  std::uint32_t count = 0;
  broken.fits = false;
  if (Error const error = file.Read(block, 24, HBFileHeader::kSCNAt, count); error != 0)
    return error == kErrorEndOfFile ? Error(0) : error;
  std::uint64_t const noted = ReadNumber(journal, kNotedAt);
  std::uint64_t const closed = GetBig64(block);
  // Until the first flush behind a pause that is the last close. Former builds note none, but until their first flush has
  // ended they know the last close.
  bool const isIt = broken.opening != 0 ? broken.opening == GetBig64(block + 8)
                    : noted != 0        ? noted == GetBig64(block + 16) || noted == closed
                                 : broken.newestPage != 0 || broken.newest == 0 || broken.newest == closed;
  if (!isIt) return 0;
  std::uint32_t const pages = CountPages(file);
  std::uint32_t const page = broken.newestPage;
  // Behind the flush's last page others may have taken their room, or a shorter file not yet given it up.
  if (broken.opening == 0 &&
      HFlushJournal::FindNewestChange(file, 1, std::min(pages, broken.length)) > broken.scn)
    return 0;
  if (page >= pages) {
    broken.fits = broken.state == kCommitted && page >= broken.length && pages == broken.length;
    return 0;
  }
  std::uint64_t change = broken.newest;
  unsigned char const* const entry = FindPage(broken, page);
  if (page != 0) {
    // A power cut may also have left it unreadable until it is written again, as the flush does.
    Error const error = file.Read(block, kBlock, file.GetPageOffset(page), count);
    if (error != 0 && !entry) return error;
    change = error == 0 ? file.GetChangeOfBlock(block, page) : 0;
  }
  broken.fits = change >= broken.newest || (change == 0 && entry);
  return 0;
}

// The disk may still be full. Then nothing has changed: the journal may be lost before the next attempt.
Error TakeRoom(HBFile& file, Broken const& broken) {
  unsigned char const blank[kBlock] = {};
  std::uint32_t const before = CountPages(file);
  for (std::size_t i = 0; i < broken.table.size(); i += 16) {
    std::uint32_t const page = GetBig32(&broken.table[i]);
    if (page < before) continue;
    std::uint32_t written = 0;
    if (Error const error = file.File::Write(blank, kBlock, file.GetPageOffset(page), written); error != 0) {
      static_cast<void>(file.SetPagedEOF(before, kBlock));
      return error;
    }
  }
  return 0;
}

Error WriteFlush(HBFile& file, File const& journal, Broken const& broken) {
  Error error = ForEachPage(journal, broken, [&](std::uint32_t page, unsigned char const* block) {
    std::uint32_t written = 0;
    return file.Write(block, kBlock, file.GetPageOffset(page), written);
  });
  if (error == 0) error = file.SetPagedEOF(broken.length, kBlock);
  DebugPrint(2) << "Ended a flush of " << broken.table.size() / 16 << " pages in "
                << file.GetPath().GetUserEntryFormat() << ", error " << error.GetCode();
  return error;
}

// The journal of a file without a log says that a flush has ended, but doesn't wait for the disk then. So
// after a power cut it may lack that alone.
bool HasEnded(HBFile const& file, File const& journal, Broken const& broken) {
  if (broken.state != kCommitted || broken.opening != 0 || broken.table.empty()) return false;
  if (CountPages(file) != broken.length) return false;
  return ForEachPage(journal, broken, [&](std::uint32_t page, unsigned char const* block) {
           unsigned char stored[kBlock];
           bool const isThere = ReadWhole(file, stored, kBlock, file.GetPageOffset(page)) &&
                                std::equal(stored, stored + kBlock, block);
           return Error(isThere ? 0 : kErrorMissing);
         }) == 0;
}

// What was committed in a pause, also once the database has gone on. All of it was on the disk before anybody was answered.
bool HasRest(HBFile const& file, File const& journal, Broken const& broken) {
  std::uint64_t const noted = ReadNumber(journal, kNotedAt);
  return IsOfRest(journal, file) ||
         (broken.state == kCommitted && noted != 0 && noted == ReadNumber(file, HBFileHeader::kSCNAt));
}

// Ends what the journal holds, or takes it back. Who insists on the file goes on without what can't be read.
Error EndFlush(HBFile& file, File& journal, Broken& broken, bool insists) {
  bool const isCommitted = broken.state == kCommitted;
  if (!isCommitted && broken.opening == 0) return broken.state == kIdle ? Error(0) : CutToLastPage(file);
  if (Error const error = FindOutIfItFits(file, journal, broken); error != 0 && !insists) return error;
  if (!broken.fits) {
    DebugPrint(2) << "The journal does not belong to " << file.GetPath().GetUserEntryFormat();
    broken.opening = 0;
    return 0;
  }
  // A power cut may have left any part of the journal.
  Error const damage = isCommitted && !broken.table.empty()
                           ? ForEachPage(journal, broken, [](auto, auto) { return Error(); })
                           : Error(kErrorDamaged);
  if (damage != 0 && damage != kErrorDamaged && !insists) return damage;
  if (damage != 0) {
    // The disk had all of it before the first page took its place: no power cut has spoilt that. What a logged
    // database lacks is in its log.
    bool const isLost = broken.opening == 0 && (HasHalf(file, broken) || HasRest(file, journal, broken));
    if (isLost && !insists) return kErrorNeedsRecovery;
    broken.table.clear();
    return broken.state == kIdle ? Error(0) : CutToLastPage(file);
  }
  // The disk must have all of it before the file changes. A killed process may not have waited for that.
  if (Error const error = journal.Flush(false); error != 0 && !insists) return error;
  broken.endedFlush = broken.flush;
  if (Error const error = TakeRoom(file, broken); error != 0) return error;
  return WriteFlush(file, journal, broken);
}

Error SetEnded(File& journal, std::uint64_t flush) {
  Head head;
  Error error = ReadHead(journal, head);
  head.state = kIdle;
  head.flush = head.endedFlush = flush;
  if (head.newestPage >= head.length) head.newestPage = 0;  // the flush has cut it off
  if (error == 0) error = WriteHead(journal, head);
  return error == 0 ? journal.Flush(false) : error;
}

// The journal of a logged database goes on until its log has been read: it names that.
Error KeepName(File& journal, Broken const& broken, bool keepsState, HBLoggedOpening& logged) {
  unsigned char text[kBlock - kFolderAt] = {};  // older journals end behind the folder
  std::uint32_t count = 0;
  static_cast<void>(journal.Read(text, sizeof text, kFolderAt, count));
  std::uint32_t const length = count < 2 ? 0 : GetBig16(text);
  if (length + 2 > count || length + 10 > sizeof text) return kErrorReadWrite;
  std::string_view const folder(reinterpret_cast<char const*>(text) + 2, length);
  unsigned char group[4] = {};
  static_cast<void>(journal.Read(group, sizeof group, kLastGroupAt, count));
  logged = {broken.opening,
            broken.endedFlush,
            GetBig32(group),
            broken.scn,
            UniversalPath(unistring::FromUTF8(folder)),
            GetBig64(text + 2 + length)};
  return broken.state == kIdle || keepsState ? Error(0) : SetEnded(journal, broken.endedFlush);
}

// A flush that went to another disk counts once all of it was there. Until then the usual journal knows what
// the file lacks. When it can't be read just now, the reason tells.
bool HasWholeFlush(UniversalPath const& path, std::uint64_t check = 0, Error* reason = nullptr) {
  File journal(path);
  Head head;
  Error error = journal.Open(File::kPermissionProbe);
  if (error == 0) error = ReadHead(journal, head);
  if (reason && error != kErrorDoesNotExist && error != kErrorEndOfFile) *reason = error;
  if (error != 0) return false;
  return check == 0 ? head.state == kCommitted
                    : (head.state == kCommitted || head.state == kIsLeft) && head.check == check;
}

// Its journal may have another name then. To look for it takes long among thousands of other files.
bool WasMovedSinceWritten(File const& database) {
  struct stat its;
  return ::stat(database.GetResolvedPath().StdioPath().c_str(), &its) == 0 &&
         (its.st_ctim.tv_sec != its.st_mtim.tv_sec || its.st_ctim.tv_nsec != its.st_mtim.tv_nsec);
}

// Commits that were answered are not in it, and perhaps half a flush is. Once the journal lies beside it
// again, it has all of them.
Error WithoutJournal(HBFile const& file) {
  DebugPrint(10) << "The journal of its last opening is missing beside "
                 << file.GetPath().GetUserEntryFormat();
  return kErrorNeedsRecovery;
}

// Somebody has copied a backup into the open file, which may have been about to write pages at that moment.
// Those behind the end of the backup go. Another one has taken the place of its own, and the backup has to be
// copied once more.
Error FreeFromFlush(HBFile& file, File const& journal) {
  unsigned char closed[8];
  if (!ReadWhole(file, closed, sizeof closed, HBFileHeader::kSCNAt)) return kErrorReadWrite;
  auto const hasNewer = [&](std::uint32_t begin, std::uint32_t end) {
    return HFlushJournal::FindNewestChange(file, begin, end) > GetBig64(closed);
  };
  Broken broken;
  std::uint32_t length = 0;
  Error error = ReadState(journal, 0, broken);
  if (error == 0) error = FindKnownLength(file, length);
  if (error == 0 && length != 0 && !file.IsReadOnly() && hasNewer(length, CountPages(file)))
    error = file.SetPagedEOF(length, kBlock);
  if (error == 0) CutRoomForPages(file);
  for (std::size_t i = 0; i < broken.table.size() && error == 0; i += 16) {
    std::uint32_t const page = GetBig32(&broken.table[i]);
    // Older builds marked a closed file without its last change, and all of it looks newer.
    if (IsInPlace(file, &broken.table[i]) && hasNewer(page, page + 1)) error = kErrorNeedsRecovery;
  }
  return error;
}

}  // namespace

std::uint64_t HFlushJournal::FindNewestChange(HBFile const& file, std::uint32_t begin, std::uint32_t end) {
  std::uint64_t newest = 0;
  if (begin >= end) return 0;
  std::uint32_t const kAtOnce = std::min(64u, end - begin);
  auto const blocks = std::make_unique<unsigned char[]>(kAtOnce * kBlock);
  for (std::uint32_t first = begin; first < end; first += kAtOnce) {
    std::uint32_t count = 0;
    static_cast<void>(
        file.Read(blocks.get(), std::min(kAtOnce, end - first) * kBlock, file.GetPageOffset(first), count));
    for (std::uint32_t i = 0; i < count / kBlock; ++i)
      newest = std::max(newest, file.GetChangeOfBlock(&blocks[std::size_t{i} * kBlock], first + i));
  }
  return newest;
}

void HFlushJournal::MakeWayFor(HBFile const& file) { MakeWay(JournalPath(file), file.GetFileIdentifier()); }
Error HFlushJournal::DeleteFollowed(HBFile& file) { return DiscardJournals(file); }

// A pause may just have been over, and the file about to name the opening that its journal names already.
Error HFlushJournal::FindRest(HBFile& file, bool writes, bool insists, bool& isThere) {
  if (!JournalPath(file).Exists() && !WasMovedSinceWritten(file)) return 0;
  File journal(FindJournal(file));
  // Behind the longest names there is no room for that of a journal.
  if (!journal.Exists() || IsOfStranger(journal.GetPath(), file)) return 0;
  Error error = journal.Open(File::kPermissionProbe);
  if (error != 0) return error == kErrorDoesNotExist ? Error(0) : error;
  if (!IsOfRest(journal, file, &error)) {
    if (error != 0 && !insists) return error;
    if (ReadOwner(journal.GetPath()) != file.GetFileIdentifier()) return 0;
    if (error = FreeFromFlush(file, journal); error != 0 && !insists) return error;
    // Under a former name of the file the next opening could take it for its own.
    if (writes) Discard(journal.GetPath());
    return 0;
  }
  if (!writes) return kErrorPermission;
  Head head;
  error = OpenInTurn(journal, File::kPermissionReadWrite);
  if (error == 0) error = ReadHead(journal, head);
  head.opening = 0;
  if (error == 0) error = WriteHead(journal, head);
  if (error == 0) error = NoteDatabase(journal, file, HBFileHeader::kSCNAt);
  if (error == 0) error = journal.Flush(false);
  isThere = error == 0;
  return error;
}

void HFlushJournal::KeepRestFromCopies(HBFile const& file) {
  File journal(FindJournal(file));  // that of another one, perhaps, when the disk fails just now
  if (OpenInTurn(journal, File::kPermissionReadWrite) == 0 && IsOfRest(journal, file) &&
      NoteLostLook(journal) == 0)
    static_cast<void>(journal.Flush(false));
}

namespace {

// How an opening ends or takes back what a process has left half done. There may be two journals: the usual
// one, and one on another disk, to which a flush went that found no room.
class Settling {
public:
  Settling(HBFile& file, bool writes, bool insists);
  void DiscardAll();  // of a database that was closed cleanly
  Error Run(HBLoggedOpening& logged);

private:
  Error FindJournals();
  Error Open(File& journal) const;
  Error Read(File const& journal);
  Error BringToDisk() const;
  Error CleanUp() const;

  // The flush that the database lacks since it was closed on a full disk.
  bool LacksFlush() const { return mMissing != 0 && (!mBroken.fits || mBroken.table.empty()); }

  HBFile& mFile;
  bool const mWrites;
  bool const mInsists;  // on the database, also without what can't be read
  std::uint64_t const mMissing;
  UniversalPath mSpare;
  UniversalPath mUsual;
  bool mIsInSpare = false;  // the last flush
  Error mSpareError;        // why nobody knows that
  bool mNeedsJournal = false;
  Broken mBroken;
};

Settling::Settling(HBFile& file, bool writes, bool insists)
    : mFile(file),
      mWrites(writes),
      mInsists(insists),
      mMissing(ReadMissingFlush(file)),
      mSpare(SparePath(file, file.GetFileIdentifier())) {
  // Who left it may have been killed before it got its other name, or a copy with the same changes has that.
  if (mMissing != 0 && !HasWholeFlush(mSpare, mMissing)) mSpare = SparePath(file, mMissing);
}

// Another database may have been written over the one that had them.
void Settling::DiscardAll() {
  HFlushJournal::MakeWayFor(mFile);
  static_cast<void>(DeleteSpare(mSpare));
}

// Begins anew when that has brought another journal to light.
Error Settling::Run(HBLoggedOpening& logged) {
  if (Error const error = FindJournals(); error != 0) return error;
  // That of a logged file leads to the log, wherever the last flush is.
  bool const needsUsual = mNeedsJournal && (!mIsInSpare || ReadOpening(mFile) != 0);
  Error reason;
  if (needsUsual && !IsNeededJournal(mUsual, mFile, &reason)) {
    // Where the longest names leave it no room the system gives another reason, which never passes.
    if (reason == 0 || !mUsual.Exists()) reason = mSpareError;
    if (reason != 0) return reason;
    if (!mWrites || !FollowCopy(mFile)) return WithoutJournal(mFile);
    Error const error = Settling(mFile, mWrites, mInsists).Run(logged);
    logged.isOfCopy = true;
    return error;
  }
  bool const isCopy = ReadOwner(mUsual) != mFile.GetFileIdentifier();
  File journal(mIsInSpare ? mSpare : mUsual);
  if (!journal.Exists()) {
    CutRoomForPages(mFile);
    return 0;
  }
  Error error = Open(journal);
  if (error != 0 || !journal.IsOpen()) return error;
  if (error = Read(journal); error != 0) return error;

  bool const isLost = mBroken.state == kIsElsewhere;  // and a part of it may be in the file
  std::uint64_t const opening = mBroken.opening;
  if (isLost && mSpareError != 0 && !mInsists) return mSpareError;
  if (isLost && opening == 0 && mNeedsJournal) return WithoutJournal(mFile);
  error = EndFlush(mFile, journal, mBroken, mInsists);
  // Former releases that have ended it leave it there, and may have been killed amid one of their own since.
  bool const isOver =
      mIsInSpare && mMissing == 0 && !mBroken.fits && (opening == 0 || opening != ReadOpening(mFile));
  if (error == 0 && isOver && DeleteSpare(mSpare) == 0) return Settling(mFile, mWrites, mInsists).Run(logged);
  if (error == 0) error = BringToDisk();
  static_cast<void>(journal.Close());
  if (error != 0) return error;  // the journal stays for another attempt

  if (mBroken.opening != 0) {
    File usual(mUsual);
    error = usual.Open(mWrites ? File::kPermissionReadWrite : File::kPermissionRead);
    // What is not there may come back with its disk. What is, but waits for others, had yet to begin here.
    bool const isNeeded = isLost && mBroken.count != 0 && !mSpare.Exists() && !mInsists;
    if (error == 0) error = KeepName(usual, mBroken, isNeeded, logged);
    logged.lostFlush = isNeeded ? mBroken.flush : 0;
    logged.isOfCopy = isCopy || isLost;
  }
  return error == 0 && mWrites ? CleanUp() : error;
}

// Refuses a database when what it lacks is in none of them.
Error Settling::FindJournals() {
  if (!mSpare.Exists()) mSpare = FindSpare(mFile);
  if (mWrites) SettleJointFlush(mSpare);
  mUsual = FindJournal(mFile);
  if (!mInsists && IsOfStranger(mUsual, mFile)) return kErrorPermission;
  mIsInSpare = HasWholeFlush(mSpare, mMissing, &mSpareError);
  if (mMissing != 0 && !mInsists && !mIsInSpare &&
      !HasWholeFlush(mUsual, mMissing, mUsual.Exists() ? &mSpareError : nullptr))
    return mSpareError != 0 ? mSpareError : WithoutJournal(mFile);
  mNeedsJournal = !mInsists && NeedsJournal(mFile);
  return 0;
}

// It stays closed when it turns out to be that of another database, and nothing is left to do.
Error Settling::Open(File& journal) const {
  // Whoever only reads can end nothing, and is refused without a wait.
  if (!mWrites) return journal.Open(File::kPermissionRead);
  SettleJointFlush(journal.GetPath());
  if (mUsual.Exists()) {
    Error const error = ShareWithOwner(mUsual, mFile);
    if (error == kErrorPermission)
      HFlushJournal::MakeWayFor(mFile);  // somebody works with it, perhaps for a database that was here
    if (error != 0) return error == kErrorPermission && !mUsual.Exists() ? Error(0) : error;
  }
  return OpenInTurn(journal, File::kPermissionRead);
}

Error Settling::Read(File const& journal) {
  if (Error const error = ReadState(journal, mMissing, mBroken); error != 0 && !mInsists) return error;
  // A number that is too high would have the log left out, with all that was answered since the last flush.
  if (mBroken.opening != 0 && mBroken.endedFlush > mBroken.flush && !mInsists) return kErrorNeedsRecovery;
  if (mWrites) return 0;
  if (HasEnded(mFile, journal, mBroken)) mBroken.state = kIdle;
  return mBroken.state == kIdle ? Error(0) : Error(kErrorPermission);
}

Error Settling::BringToDisk() const {
  if (!mInsists && (LacksFlush() || (mNeedsJournal && !mBroken.fits))) return WithoutJournal(mFile);
  // A disk may still have the journal as it was before a flush that went elsewhere.
  if (mBroken.state == kIdle || !mBroken.fits) CutRoomForPages(mFile);
  return mWrites ? mFile.File::Flush(false) : Error(0);
}

// The usual one of a logged database goes on until its log has been read.
Error Settling::CleanUp() const {
  if (!mBroken.fits) {
    HFlushJournal::MakeWayFor(mFile);
  } else if (mBroken.opening == 0) {
    // Who insists may be another one than has the flush: it still counts.
    Error const error = LacksFlush() ? Error(0) : ForgetJournal(mFile);
    if (error != 0) return error;
    Discard(mUsual);
  }
  // Of a copy the original still needs it, wherever that is now. The disk may have got another number.
  File spare(mSpare);
  std::uint64_t const numberOnDisk = mFile.GetIdentifierOnDisk();
  bool const isOwn = spare.Open(File::kPermissionProbe) == 0 &&
                     (ReadNumber(spare, kDatabaseAt) == mFile.GetFileIdentifier() ||
                      (numberOnDisk != 0 && ReadNumber(spare, kOnDiskAt) == numberOnDisk));
  if (isOwn) static_cast<void>(DeleteSpare(mSpare));
  return 0;
}

}  // namespace

Error HFlushJournal::Settle(HBFile& file, bool closedCleanly, bool writes, bool insists,
                            HBLoggedOpening& logged) {
  if (closedCleanly && !writes) return 0;
  Settling settling(file, writes, insists);
  if (!closedCleanly) return settling.Run(logged);
  settling.DiscardAll();
  return 0;
}

Error HFlushJournal::Redo(HBFile& file, LoggedPages const& pages, std::uint32_t length) {
  File journal(FindJournal(file));
  Head head;
  Error error = journal.Open(File::kPermissionReadWrite);
  if (error == 0 && ReadHead(journal, head) != 0) error = kErrorReadWrite;
  std::vector<unsigned char> table;
  unsigned char block[kBlock];
  std::uint32_t at = 0;
  std::uint32_t written = 0;
  for (auto const& [page, image] : pages) {
    if (page >= length) break;
    if (error != 0) return error;
    std::fill(std::copy(image.begin(), image.end(), block), std::end(block), 0);
    error = journal.Write(block, kBlock, std::int64_t{kBlock} * ++at, written);
    table.resize(table.size() + 16);
    PutBig32(&table[table.size() - 16], page);
    PutBig32(&table[table.size() - 12], at);
    PutBig64(&table[table.size() - 8], CheckSum(0, block, kBlock));
  }
  table.resize((table.size() + kBlock - 1) / kBlock * kBlock);
  if (error == 0)
    error = journal.Write(table.data(), static_cast<std::uint32_t>(table.size()),
                          std::int64_t{kBlock} * (at + 1), written);
  head.state = kCommitted;
  head.length = length;
  head.count = at;
  head.tableAt = at + 1;
  head.check = CheckSum(0, table.data(), table.size());
  head.newestPage = 0;  // all newer pages are here
  if (error == 0) error = WriteHead(journal, head);
  if (error == 0) error = journal.Flush(false);
  if (error == 0) {
    Broken broken;
    broken.length = length;
    // On a full disk the journal still has the room that was taken for new pages.
    std::uint32_t const before = file.CountPages();
    if (length > before &&
        file.TakeRoom(file.GetPageOffset(before), file.GetPageOffset(length)) == kErrorDiskFull)
      static_cast<void>(
          journal.SetEOF(std::int64_t{kBlock} * (at + 1) + static_cast<std::int64_t>(table.size())));
    table.resize(std::size_t{at} * 16);
    broken.table = std::move(table);
    error = WriteFlush(file, journal, broken);
  }
  return error == 0 ? file.File::Flush(false) : error;
}

// The forked process has all these pages in memory, but may be killed before it has written them, and has
// other uses for their blocks.
bool HFlushJournal::TakeOver(HBFile& file) {
  // The parent may have changed that page since.
  mNewest = mNewestPage = 0;
  File made(JournalPath(file));  // by the parent since
  bool const isMade = !mFile && ReadOwner(made.GetPath()) == file.GetFileIdentifier();
  if (!mFile && !isMade) return true;
  if (isMade && made.Open(File::kPermissionReadWrite) != 0) return false;
  File& journal = mFile ? *mFile : made;
  Broken broken;
  if (ReadState(journal, 0, broken) != 0) return false;
  if (HasRest(file, journal, broken)) return false;  // others may be copying the file
  if (broken.state == kCommitted) {
    bool const isEnded = EndFlush(file, journal, broken, false) == 0 && broken.fits &&
                         !broken.table.empty() && file.File::Flush(false) == 0;
    if (!isEnded || SetEnded(journal, broken.endedFlush) != 0) return false;
  }
  return !mFile || Renew();
}

bool HFlushJournal::HasLog(HBFile const& file) {
  File journal(FindJournal(file));
  Head head;
  return journal.Open(File::kPermissionProbe) == 0 && ReadHead(journal, head) == 0 && head.opening != 0;
}

bool HFlushJournal::IsNamed(std::uint64_t opening, File const& database) {
  if (NamesOpening(database.GetPath(), opening)) return true;
  Error const found = Directory(database.GetPath())
                          .ProcessFiles(
                              [opening](UniversalPath const& path) {
                                return Error(IsWaiting(path, opening) ? kErrorCancelled : 0);
                              },
                              1);
  return found == kErrorCancelled;
}

}  // namespace Velmar
