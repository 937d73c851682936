#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "support/Directory.h"
#include "support/File.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {
class HBFile;
}

// The file of a flush journal: where it lies, and what its first block says.
namespace Velmar::FlushJournalFile {

// "Sales.jkd12.flush" beside "Sales.jkd12", whatever links lead there; when that was renamed after a kill, it
// is found by what it says of its database. It has blocks of 4096 bytes, and numbers are big-endian. The
// first block:
//
//      0  "HBAMFLSH"
//      8  state: 0 nothing to do
//                1 begun
//                2 committed
//                3 a file on another disk has this one's state and the rest of it
//                4 committed for the database that has its check sum in its header, and over for any other
//                5 committed if another one is that has the same number in its joint block, and else begun
//     12  length of the database in pages, after the flush
//     16  number of pages of the flush; in state 3 whether it has some that the log lacked as it began
//     20  the block where their table begins
//     24  the database's last change
//     32  check sum of the table
//     40  the newest change that the database held before the flush; in the first one of an opening that of its last
//         clean close
//     48  the system's number for the database, which stays when it is renamed
//     56  the opening under which the database's changes are logged, 0 when they are not
//     64  number of the flush, which counts in a logged database,
//     72  and of the last one that is in the database as a whole
//     80  the page that has the newest change, 0 in the first flush
//     84  the last group of changes that the log has for sure
//     88  length of the database,
//     96  and the random number from its header: no other one gets this flush. Older builds tell none. For a paused one
//         when it was written: as long as it lies there like that, what is committed here counts, though it looks as if
//         it had been closed. Its last change instead while it loses that look, since a disk may have the new time first,
//         and no length once it has lost it: what lies there with that look then is an older copy, and gets nothing
//    104  what counts instead of a flush that waits for others in vain: the check sum of that flush, then
//         bytes 8 to 39 and 64 to 71 as they were
//    152  the number of 48 without that of the disk, which may be another one by the next opening
//    512  the folder of the log: u16 length, UTF-8, u64 number that the folder had. On another disk the path of the
//         database instead, with a zero behind it
//   4088  "HBAMFLSH" once more, from the beginning on: who finds it there knows that nobody has emptied the file
//
// Pages in the form of the database follow, in any order. The table tells which of them belong to the flush,
// in 16 bytes each: page, block, and 64 bits of check sum. What it does not name was put aside later.
//
// The flushes of databases that were changed together are one step. Behind the table of each is a joint block
// then, or several for long paths: u64 check sum of what follows there, u64 that of the table, u64 number of
// the step, u16 length, UTF-8 paths of all these journals, each with a zero behind it.
//
// Page 7 in block 1 has 00 00 00 07  00 00 00 01, and its sum.

constexpr std::uint32_t kBlock = HPage::kBlockSize;
constexpr std::uint32_t kStateAt = 8;
constexpr std::uint32_t kDatabaseAt = 48;
constexpr std::uint32_t kLastGroupAt = 84;
constexpr std::uint32_t kRestAt = 88;
constexpr std::uint32_t kNotedAt = 96;
constexpr std::uint32_t kFormerAt = 104;
constexpr std::uint32_t kOnDiskAt = 152;
constexpr std::uint32_t kFolderAt = 512;
constexpr std::uint32_t kNameAgainAt = 4088;
constexpr unsigned char kName[8] = {'H', 'B', 'A', 'M', 'F', 'L', 'S', 'H'};
constexpr std::uint32_t kIdle = 0;
constexpr std::uint32_t kBegun = 1;
constexpr std::uint32_t kCommitted = 2;
constexpr std::uint32_t kIsElsewhere = 3;
constexpr std::uint32_t kIsLeft = 4;
constexpr std::uint32_t kWaits = 5;

constexpr std::uint32_t CountTableBlocks(std::uint32_t pages) { return (pages * 16 + kBlock - 1) / kBlock; }
constexpr std::uint32_t CountJointBlocks(std::size_t length) {
  return static_cast<std::uint32_t>((26 + length + kBlock - 1) / kBlock);
}

UniversalPath JournalPath(File const& file);  // the usual place
// Where a flush has its journal when the disk of the database is full, or no file can be made beside it: the
// first of these folders that has room.
std::array<Directory, 2> GetSpareFolders();
UniversalPath SparePath(std::uint64_t number);                    // where it is
UniversalPath SparePath(File const& file, std::uint64_t number);  // also where its owner has it
UniversalPath SparePath(File const& file);                        // of an open one
UniversalPath FindSpare(File const& database);  // of one that was killed, whatever its disk is now
// Former releases look for it among the temporary files alone: a link there leads them to it.
void LeadToSpare(UniversalPath const& spare);
Error DeleteSpare(UniversalPath const& spare);

// What the first block begins with, in that order.
struct Head {
  std::uint32_t state = kIdle;
  std::uint32_t length = 0;
  std::uint32_t count = 0;
  std::uint32_t tableAt = 0;
  std::uint64_t scn = 0;
  std::uint64_t check = 0;
  std::uint64_t newest = 0;
  std::uint64_t database = 0;
  std::uint64_t opening = 0;
  std::uint64_t flush = 0;
  std::uint64_t endedFlush = 0;
  std::uint32_t newestPage = 0;
};
Error ReadHead(File const& journal, Head& head);  // kErrorEndOfFile, and no change, for what is no journal
Error WriteHead(File& journal, Head const& head);
Error SetCommitted(File& journal);  // its state alone

// The table of a committed flush, and a page, by its entry there. 824: a power cut has left only a part.
Error ReadTableOfFlush(File const& journal, Head const& head, std::vector<unsigned char>& table);
Error ReadPageOfFlush(File const& journal, unsigned char const* entry, unsigned char* block);

// Half a flush may be in the file, and only somebody else can end it. Who may not write the database may have
// forged its journal, or put a link there that leads elsewhere a moment later.
bool IsOfStranger(UniversalPath const& journal, File const& database);

// The one that commits for the others of its step may be moved away after a kill. So until each of these says
// for itself that it is committed, a link to that one lies beside it, as "Sales.jkd12.flush-first".
void LinkToFirst(UniversalPath const& first, UniversalPath const& waiting);
void ForgetFirst(UniversalPath const& waiting);
// Of a step that several databases have in common: somebody who opens another one of them may have its
// journal for a moment. This waits for him, unless it gets a state by which it needs nothing more.
Error OpenInTurn(File& journal, File::Permission permission, std::uint32_t until = kIdle);
// The one that is opened first commits for all what one of them has committed.
void SettleJointFlush(UniversalPath const& path);
// A power cut could bring it back beside a database that has changed since, so it says first that it is over.
void Discard(UniversalPath const& path);
void Discard(UniversalPath const& path, File& journal);  // by whoever has it open
// The journal of a database whose name is used by another one now goes on under its number. That database may
// even be open.
void MakeWay(UniversalPath const& path, std::uint64_t user);
// Where the journal of a database lies that was not closed cleanly; the usual place when there is none. It
// can't follow one that is moved to another folder just before a kill, but the log knows where that lay.
UniversalPath FindJournal(File const& file);
std::uint64_t ReadNumber(File const& file, std::size_t at);  // 0 for none
std::uint64_t ReadOpening(File const& database);
// Before a journal commits: by which number of the database's header it is known from now on, or by the time of its
// writing while it is paused; and whether a journal has committed for the very one that lies there in a pause. When that
// can't be read just now, the reason tells.
constexpr std::size_t kTimeOfWriting = 0;
Error NoteDatabase(File& journal, File const& database, std::size_t numberAt);
bool IsOfRest(File const& journal, File const& database, Error* reason = nullptr);
Error NoteLostLook(File& journal);  // once the disk has the database without it
// kErrorRetry for one that nobody has opened since its process was killed in a pause: it looks closed, and lacks what was committed then.
// Where it may be in use, whoever is pausing it has its journal locked.
Error CheckForRest(File const& database, bool isInUse = false);
// A new journal may be opened by whoever may open the database: after a kill somebody else may be the next who does.
Error CreateFor(File const& database, File& journal);
// By which number the database is known when its disk gets another one.
void NoteNumberOnDisk(File& journal, File const& database);
// The flush that is committed in a journal when one that waits for others takes its place: it counts again if
// nobody commits that one.
bool WriteFormer(File& journal, std::uint64_t waiting, Head const& former);  // by its check sum
void TakeFormer(File const& journal, Head& head);                            // in its place
// The check sum of the flush that a database lacks since it was closed on a full disk; 0 for any other. On
// another disk its journal has that as its name, so that a copy of the database finds it, too, and no other
// one takes it for its own.
std::uint64_t ReadMissingFlush(File const& database);
Error SetMissingFlush(File& database, std::uint64_t check);
// Whether a database lacks what its last opening's journal alone leads to: commits that were logged, or half a flush,
bool NeedsJournal(File const& database);
Error SetNeedsJournal(File& database, bool needs);
// as a flush begins to write pages there. False for one that is still being made, and is marked as that;
bool MarkFlush(File& database);
// and whether that lies there, or one that says that all has come into the database. When that can't be read just now, the reason tells.
bool IsNeededJournal(UniversalPath const& path, File const& database, Error* reason = nullptr);
// A database that was moved to another disk or copied after its process was killed gets a copy of what lies
// where the log knows it to have been. False without any, or when somebody has written since the copy began.
bool FollowCopy(File const& database);
// Before a journal goes: a database that asks for what is gone would not open any more.
Error ForgetJournal(File& database);
// All that a database has left beside itself, where its journal lies, and where the log knows that it was.
Error DiscardJournals(File& database);
// Whether a journal is of an opening, and lies beside the database that names it.
bool IsWaiting(UniversalPath const& path, std::uint64_t opening);
bool NamesOpening(UniversalPath const& database, std::uint64_t opening);
// The number of the database that a journal was written for. One that somebody has copied has another.
std::uint64_t ReadOwner(UniversalPath const& path);
// Somebody works on a copy of a killed database, or an older one, beside that. Both get a journal.
Error ShareWithOwner(UniversalPath const& path, File const& database);

}  // namespace Velmar::FlushJournalFile
