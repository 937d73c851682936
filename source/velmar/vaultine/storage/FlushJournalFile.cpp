#include "vaultine/storage/FlushJournalFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "HBFile.h"
#include "support/Digits.h"
#include "support/Directory.h"
#include "support/Thread.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/CheckSum.h"
#include "vaultine/storage/FileDrafts.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HBTranLogSeam.h"

namespace Velmar::FlushJournalFile {

std::uint64_t ReadNumber(File const& file, std::size_t at) {
  unsigned char number[8];
  return ReadWhole(file, number, sizeof number, static_cast<std::int64_t>(at)) ? GetBig64(number) : 0;
}

std::uint64_t ReadOpening(File const& database) { return ReadNumber(database, HBFileHeader::kOpeningAt); }

namespace {

using Rest = std::array<unsigned char, 16>;
using Former = std::array<unsigned char, 48>;
using HeadBytes = std::array<unsigned char, kLastGroupAt>;

HeadBytes ToBytes(Head const& head) {
  HeadBytes bytes;
  std::copy_n(kName, sizeof kName, bytes.begin());
  PutBig32(&bytes[kStateAt], head.state);
  PutBig32(&bytes[12], head.length);
  PutBig32(&bytes[16], head.count);
  PutBig32(&bytes[20], head.tableAt);
  PutBig64(&bytes[24], head.scn);
  PutBig64(&bytes[32], head.check);
  PutBig64(&bytes[40], head.newest);
  PutBig64(&bytes[kDatabaseAt], head.database);
  PutBig64(&bytes[56], head.opening);
  PutBig64(&bytes[64], head.flush);
  PutBig64(&bytes[72], head.endedFlush);
  PutBig32(&bytes[80], head.newestPage);
  return bytes;
}

Head FromBytes(HeadBytes const& bytes) {
  return {GetBig32(&bytes[kStateAt]), GetBig32(&bytes[12]),          GetBig32(&bytes[16]),
          GetBig32(&bytes[20]),       GetBig64(&bytes[24]),          GetBig64(&bytes[32]),
          GetBig64(&bytes[40]),       GetBig64(&bytes[kDatabaseAt]), GetBig64(&bytes[56]),
          GetBig64(&bytes[64]),       GetBig64(&bytes[72]),          GetBig32(&bytes[80])};
}

// When a file was made (STATX_BTIME) or written (STATX_MTIME), in nanoseconds. 0 where the disk doesn't tell.
std::int64_t GetTime(UniversalPath const& path, unsigned which) {
  struct statx info;
  if (::statx(AT_FDCWD, path.StdioPath().c_str(), 0, which, &info) != 0 || (info.stx_mask & which) == 0)
    return 0;
  statx_timestamp const& time = which == STATX_BTIME ? info.stx_btime : info.stx_mtime;
  return time.tv_sec * 1'000'000'000 + time.tv_nsec;
}

Rest GetRest(File const& database, std::size_t numberAt) {
  std::int64_t length = 0;
  Rest rest{};
  if (database.GetEOF(length) == 0) PutBig64(&rest[0], static_cast<std::uint64_t>(length));
  if (numberAt == kTimeOfWriting) {
    PutBig64(&rest[8], static_cast<std::uint64_t>(database.GetWriteTime()));
  } else if (!ReadWhole(database, &rest[8], 8, static_cast<std::int64_t>(numberAt))) {
    return {};
  }
  return rest;
}

Error WriteNumber(File& journal, std::uint32_t at, std::uint64_t number) {
  unsigned char bytes[8];
  PutBig64(bytes, number);
  std::uint32_t written = 0;
  return journal.Write(bytes, sizeof bytes, at, written);
}

}  // namespace

Error ReadHead(File const& journal, Head& head) {
  HeadBytes bytes;
  if (Error const error = ReadTwice(journal, bytes.data(), bytes.size(), 0); error != 0) return error;
  if (!std::equal(kName, kName + sizeof kName, bytes.begin())) return kErrorEndOfFile;
  head = FromBytes(bytes);
  return 0;
}

Error WriteHead(File& journal, Head const& head) {
  HeadBytes const bytes = ToBytes(head);
  std::uint32_t written = 0;
  Error const error = journal.Write(bytes.data(), bytes.size(), 0, written);
  return error == 0 && written != bytes.size() ? Error(kErrorReadWrite) : error;
}

Error SetCommitted(File& journal) {
  unsigned char state[4];
  PutBig32(state, kCommitted);
  std::uint32_t written = 0;
  return journal.Write(state, sizeof state, kStateAt, written);
}

Error NoteDatabase(File& journal, File const& database, std::size_t numberAt) {
  Rest const rest = GetRest(database, numberAt);
  // Without that a file that still looks closed would go on without what was committed in its pause.
  if (numberAt == HBFileHeader::kSCNAt && rest == Rest{}) return kErrorReadWrite;
  std::uint32_t written = 0;
  return journal.Write(rest.data(), rest.size(), kRestAt, written);
}

bool IsOfRest(File const& journal, File const& database, Error* reason) {
  Head head;
  Rest rest;
  Error error = ReadHead(journal, head);
  if (error == 0) error = ReadTwice(journal, rest.data(), rest.size(), kRestAt);
  Rest const beforeChange = GetRest(database, HBFileHeader::kSCNAt);
  if (error == 0 && beforeChange == Rest{}) error = kErrorReadWrite;  // older builds note just that at work
  if (reason && error != kErrorEndOfFile) *reason = error;
  return error == 0 && (head.state == kCommitted || head.state == kWaits) &&
         head.database == database.GetFileIdentifier() &&
         (rest == GetRest(database, kTimeOfWriting) || rest == beforeChange);
}

Error NoteLostLook(File& journal) { return WriteNumber(journal, kRestAt, 0); }

Error CreateFor(File const& database, File& journal) {
  if (Error const error = journal.Create(); error != 0) return error;
  FileDrafts::CopyRights(database.GetResolvedPath(), journal.GetPath());
  // Until now another process may have put its own there, which its next opening needs.
  std::int64_t length = 0;
  Error error = journal.Open(File::kPermissionReadWrite);
  if (error == 0) error = journal.GetEOF(length);
  if (error == 0 && length != 0) error = kErrorExistsAlready;
  if (error != 0 && journal.IsOpen()) static_cast<void>(journal.Close());
  return error;
}

void NoteNumberOnDisk(File& journal, File const& database) {
  static_cast<void>(WriteNumber(journal, kOnDiskAt, database.GetIdentifierOnDisk()));
}

bool WriteFormer(File& journal, std::uint64_t waiting, Head const& former) {
  HeadBytes const bytes = ToBytes(former);
  Former both;
  PutBig64(&both[0], waiting);
  std::copy(&bytes[kStateAt], &bytes[40], &both[8]);
  std::copy(&bytes[64], &bytes[72], &both[40]);
  std::uint32_t written = 0;
  return journal.Write(both.data(), both.size(), kFormerAt, written) == 0 && written == both.size();
}

void TakeFormer(File const& journal, Head& head) {
  Former both;
  if (head.state != kWaits || !ReadWhole(journal, both.data(), both.size(), kFormerAt) ||
      GetBig64(&both[0]) != head.check)
    return;
  HeadBytes bytes = ToBytes(head);
  std::copy(&both[8], &both[40], &bytes[kStateAt]);
  std::copy_n(&both[40], 8, &bytes[64]);
  head = FromBytes(bytes);
}

UniversalPath JournalPath(File const& file) {
  UniversalPath path = file.GetResolvedPath();
  if (path.IsInCistern())
    path.SetType(kType_File);  // who hosts a database of the cloud has it here, with its journal
  path.SetName(path.GetName() + u".flush");
  return path;
}

std::array<Directory, 2> GetSpareFolders() {
  return {Directory::GetLastingDirectory(), Directory::GetTemporaryDirectory()};
}

UniversalPath SparePath(std::uint64_t number) {
  unistring const name = ToDigits(number) + u".flushing";
  auto const [lasting, temporary] = GetSpareFolders();
  UniversalPath const usual = lasting.MakeUniversalPath(name);
  UniversalPath const other = temporary.MakeUniversalPath(name);
  return other.Exists() && !usual.Exists() ? other : usual;
}

// A service may have given up root once it had opened the database, and is root again when it starts the next
// time. Whose it is doesn't depend on a link by which it was opened: that may lead elsewhere by now.
UniversalPath SparePath(File const& file, std::uint64_t number) {
  UniversalPath const usual = SparePath(number);
  Directory const owners =
      usual.Exists() ? Directory() : Directory::FindLastingDirectory(file.GetResolvedPath());
  if (!owners.Exists()) return usual;
  UniversalPath const other = owners.MakeUniversalPath(usual.GetName());
  return other.Exists() ? other : usual;
}

UniversalPath SparePath(File const& file) {
  std::uint64_t const missing = ReadMissingFlush(file);
  return SparePath(file, missing != 0 ? missing : file.GetFileIdentifier());
}

void LeadToSpare(UniversalPath const& spare) {
  UniversalPath const link = Directory::GetTemporaryDirectory().MakeUniversalPath(spare.GetName());
  std::error_code error;
  // On some systems both folders are the same, by different paths.
  if (std::filesystem::equivalent(link.StdioPath(), spare.StdioPath(), error)) return;
  static_cast<void>(link.Delete());
  std::filesystem::create_symlink(spare.StdioPath(), link.StdioPath(), error);
}

Error DeleteSpare(UniversalPath const& spare) {
  UniversalPath const link = Directory::GetTemporaryDirectory().MakeUniversalPath(spare.GetName());
  std::error_code error;
  ForgetFirst(spare);
  if (std::filesystem::is_symlink(link.StdioPath(), error)) static_cast<void>(link.Delete());
  return spare.Delete();
}

namespace {

// The database that still needs it, 0 for none.
std::uint64_t GetOwner(File const& journal, bool isInUse = false) {
  Head head;
  bool const isNeeded = ReadHead(journal, head) == 0 && (isInUse || head.state != kIdle || head.opening != 0);
  return isNeeded ? head.database : 0;
}

Error RenameFor(std::uint64_t owner, UniversalPath const& path) {
  UniversalPath aside = path;
  aside.SetName(ToDigits(owner) + u".flush");
  return File(path).Rename(aside);
}

// The file with the system's number in a folder. Not valid when it is not there.
UniversalPath FindFile(Directory const& folder, std::uint64_t identifier) {
  UniversalPath found;
  static_cast<void>(folder.ProcessFiles(
      [&](UniversalPath const& path) {
        if (File(path).GetFileIdentifier() != identifier) return Error();
        found = path;
        return Error(kErrorCancelled);  // that is enough
      },
      1));
  return found;
}

// The last one of a database. One that is paused names none.
bool IsOfOpening(File const& journal, File const& database) {
  Head head;
  return ReadHead(journal, head) == 0 &&
         (head.opening == 0 || head.opening == ReadOpening(database) || IsOfRest(journal, database));
}

// The journal of a database, at the usual place or under another name beside it. Not valid without one. There may be
// thousands of others. When the disk has got another number, it has the present one from now on.
UniversalPath FindJournalAt(UniversalPath const& usual, File const& database) {
  std::uint64_t const identifier = database.GetFileIdentifier();
  std::uint64_t const numberOnDisk = database.GetIdentifierOnDisk();
  auto const belongs = [&](UniversalPath const& path) {
    File journal(path);
    std::uint64_t const owner = journal.Open(File::kPermissionProbe) == 0 ? GetOwner(journal) : 0;
    if (owner == 0) return false;
    if (owner != identifier &&
        (numberOnDisk == 0 || ReadNumber(journal, kOnDiskAt) != numberOnDisk ||
         IsOfStranger(path, database) || journal.Open(File::kPermissionReadWrite) != 0 ||
         WriteNumber(journal, kDatabaseAt, identifier) != 0))
      return false;
    // Only its own is locked for that moment: the databases of others may just be opening theirs.
    return journal.Open(File::kPermissionRead) == 0 && IsOfOpening(journal, database);
  };
  if (usual.Exists() && belongs(usual)) return usual;
  UniversalPath found;
  static_cast<void>(Directory(usual).ProcessFiles(
      [&](UniversalPath const& path) {
        if (!path.GetExtension().CaseInsensitiveEqual(u"flush") || !belongs(path)) return Error();
        found = path;
        return Error(kErrorCancelled);  // that is enough
      },
      1));
  return found;
}

UniversalPath MakeCopyPath(UniversalPath path) {
  path.SetName(path.GetName() + u"~");
  return path;
}

Error CopyFor(File const& database, File& journal, File& copy) {
  static_cast<void>(copy.Delete());
  Error error = CreateFor(database, copy);
  if (error == 0) error = journal.CopyData(copy, 0, nullptr);
  if (error == 0) error = WriteNumber(copy, kDatabaseAt, database.GetFileIdentifier());
  if (error == 0) NoteNumberOnDisk(copy, database);
  if (error == 0) error = copy.Flush(false);
  static_cast<void>(copy.Close());
  return error;
}

// Then it has all that was written while the journal was in use.
bool WasMadeAfterChangesOf(UniversalPath const& journal, File const& database) {
  std::int64_t const made = GetTime(database.GetResolvedPath(), STATX_BTIME);
  std::int64_t const written = GetTime(journal, STATX_MTIME);
  return made != 0 && written != 0 && made > written;
}

struct JointFlush {
  std::uint32_t state = kIdle;
  std::uint64_t number = 0;  // 0: it is a step for itself
  std::vector<UniversalPath> journals{};
};

JointFlush ReadJointFlush(UniversalPath const& path) {
  File journal(path);
  Head head;
  unsigned char start[26];
  if (journal.Open(File::kPermissionProbe) != 0 || ReadHead(journal, head) != 0) return {};
  JointFlush flush{head.state};
  if (flush.state != kCommitted && flush.state != kWaits) return {};
  std::int64_t const at = std::int64_t{kBlock} * (head.tableAt + CountTableBlocks(head.count));
  if (!ReadWhole(journal, start, sizeof start, at) || GetBig64(start + 8) != head.check) return {};
  std::size_t const length = GetBig16(start + 24);
  std::vector<unsigned char> joint(std::size_t{kBlock} * CountJointBlocks(length));
  if (!ReadWhole(journal, joint.data(), static_cast<std::uint32_t>(joint.size()), at) ||
      CheckSum(0, &joint[8], joint.size() - 8) != GetBig64(start))
    return {};
  flush.number = GetBig64(start + 16);
  for (std::string_view paths(reinterpret_cast<char const*>(&joint[26]), length); !paths.empty();) {
    std::size_t const end = std::min(paths.find('\0'), paths.size() - 1);
    flush.journals.emplace_back(unistring::FromUTF8(paths.substr(0, end)));
    paths.remove_prefix(end + 1);
  }
  return flush;
}

// A power cut amid the sync that commits may have left any part of it. Then its own database is taken back.
bool IsCommitted(JointFlush const& flush, UniversalPath const& path) {
  File journal(path);
  Head head;
  unsigned char block[kBlock];
  std::vector<unsigned char> table;
  if (flush.state != kCommitted || journal.Open(File::kPermissionProbe) != 0 ||
      ReadHead(journal, head) != 0 || ReadTableOfFlush(journal, head, table) != 0)
    return false;
  for (std::size_t i = 0; i < table.size(); i += 16) {
    if (ReadPageOfFlush(journal, &table[i], block) != 0) return false;
  }
  return true;
}

UniversalPath GetLinkToFirst(UniversalPath waiting) {
  waiting.SetName(waiting.GetName() + u"-first");
  return waiting;
}

// Whoever opens that database may do so himself meanwhile.
bool CommitJointFlush(UniversalPath const& path) {
  File journal(path);
  Head head;
  return OpenInTurn(journal, File::kPermissionReadWrite, kCommitted) == 0 && ReadHead(journal, head) == 0 &&
         head.state == kWaits && SetCommitted(journal) == 0 && journal.Flush(false) == 0;
}

// Where a journal was when these paths were written: the one that ends most like its path now.
std::string FindFormerPath(std::string const& path, std::vector<UniversalPath> const& journals) {
  std::string found;
  std::ptrdiff_t most = -1;
  for (UniversalPath const& journal : journals) {
    std::string const former = journal.StdioPath();
    std::ptrdiff_t const common =
        std::mismatch(path.rbegin(), path.rend(), former.rbegin(), former.rend()).first - path.rbegin();
    if (common > most) found = former;
    most = std::max(most, common);
  }
  return found;
}

// Somebody may open a copy of a killed database first: the original still needs its flush.
bool IsOfOriginal(File const& spare, File const& copy) {
  unsigned char block[kBlock];
  if (!ReadWhole(spare, block, kBlock, 0)) return false;
  block[kNameAgainAt] = 0;
  File original(UniversalPath(unistring::FromUTF8(reinterpret_cast<char const*>(block + kFolderAt))));
  std::uint64_t const identifier = original.GetFileIdentifier();
  std::uint64_t const noted = GetBig64(block + kNotedAt);
  if (noted == 0) return identifier == GetBig64(block + kDatabaseAt);  // of a former build
  return identifier != copy.GetFileIdentifier() && original.Open(File::kPermissionProbe) == 0 &&
         ReadNumber(original, HBFileHeader::kNumberAt) == noted;
}

}  // namespace

bool IsOfStranger(UniversalPath const& path, File const& database) {
  if (File(path).Open(File::kPermissionProbe) == kErrorPermission) return true;
  struct stat its;
  struct stat that;
  return ::lstat(path.StdioPath().c_str(), &its) == 0 &&
         ::stat(database.GetResolvedPath().StdioPath().c_str(), &that) == 0 && its.st_uid != 0 &&
         its.st_uid != ::geteuid() && its.st_uid != that.st_uid && (that.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

UniversalPath FindSpare(File const& database) {
  UniversalPath found = SparePath(database);
  std::uint64_t const number = ReadNumber(database, HBFileHeader::kNumberAt);
  std::uint64_t const numberOnDisk = database.GetIdentifierOnDisk();
  auto const [lasting, temporary] = GetSpareFolders();
  for (Directory const& folder :
       {lasting, temporary, Directory::FindLastingDirectory(database.GetResolvedPath())}) {
    Error const end = folder.ProcessFiles(
        [&](UniversalPath const& path) {
          File spare(path);
          if (path.GetExtension() != u"flushing" || spare.Open(File::kPermissionProbe) != 0) return Error();
          std::uint64_t const noted = ReadNumber(spare, kNotedAt);
          bool const belongs = noted != 0 ? noted == number  // former builds note none
                                          : numberOnDisk != 0 && ReadNumber(spare, kOnDiskAt) == numberOnDisk;
          if (!belongs || IsOfOriginal(spare, database)) return Error();
          found = path;
          return Error(kErrorCancelled);  // that is enough
        },
        1);
    if (end == kErrorCancelled) break;
  }
  return found;
}

// On another disk, or beside the longest names, there is none.
void LinkToFirst(UniversalPath const& first, UniversalPath const& waiting) {
  ForgetFirst(waiting);
  std::error_code error;
  std::filesystem::create_hard_link(first.StdioPath(), GetLinkToFirst(waiting).StdioPath(), error);
}

void ForgetFirst(UniversalPath const& waiting) { static_cast<void>(GetLinkToFirst(waiting).Delete()); }

Error OpenInTurn(File& journal, File::Permission permission, std::uint32_t until) {
  constexpr int kLongest = 3000;  // milliseconds
  std::int32_t number = 0;
  std::int64_t offset = 0;
  Error error = journal.Open(permission);
  // Only a lock has no number of the system's.
  for (int i = 0; i < kLongest && error == kErrorPermission && !ErrorDetail::Retrieve(error, number, offset);
       ++i) {
    JointFlush const flush = ReadJointFlush(journal.GetPath());
    if (flush.number == 0 || flush.state == until) break;
    Thread::Sleep(1);
    error = journal.Open(permission);
  }
  return error;
}

Error ReadTableOfFlush(File const& journal, Head const& head, std::vector<unsigned char>& table) {
  std::size_t const bytes = std::size_t{head.count} * 16;
  std::int64_t const at = std::int64_t{kBlock} * head.tableAt;
  std::int64_t size = 0;
  std::uint32_t count = 0;
  if (Error const error = journal.GetEOF(size); error != 0) return error;
  if (at + static_cast<std::int64_t>(bytes) > size) return kErrorDamaged;
  table.resize((bytes + kBlock - 1) / kBlock * kBlock);
  Error const error = journal.Read(table.data(), static_cast<std::uint32_t>(table.size()), at, count);
  if (error != 0 && error != kErrorEndOfFile) return error;
  if (error != 0 || CheckSum(0, table.data(), table.size()) != head.check) return kErrorDamaged;
  table.resize(bytes);
  return 0;
}

Error ReadPageOfFlush(File const& journal, unsigned char const* entry, unsigned char* block) {
  std::uint32_t count = 0;
  Error const error = journal.Read(block, kBlock, std::int64_t{kBlock} * GetBig32(entry + 4), count);
  if (error != 0 && error != kErrorEndOfFile) return error;
  return error != 0 || CheckSum(0, block, kBlock) != GetBig64(entry + 8) ? Error(kErrorDamaged) : Error(0);
}

// While one waits none of its pages has taken its place: whatever fails here leaves a sound database.
void SettleJointFlush(UniversalPath const& path) {
  using Path = std::filesystem::path;
  JointFlush const own = ReadJointFlush(path);
  if (own.number == 0) return;
  bool isCommitted = IsCommitted(own, path);
  bool isAnyElsewhere = false;
  std::vector<UniversalPath> waiting;
  if (own.state == kWaits) waiting.push_back(path);
  Path const folder = Path(path.StdioPath()).parent_path();
  Path const former = Path(FindFormerPath(path.StdioPath(), own.journals)).parent_path();
  for (UniversalPath const& named : own.journals) {
    // All may have been moved, or copied: with the folders that they are in, or into one.
    Path const moved = (folder / Path(named.StdioPath()).lexically_relative(former)).lexically_normal();
    UniversalPath beside = path;
    beside.SetName(named.GetName());
    UniversalPath database = named;
    database.SetName(named.GetBasename());
    bool isHere = database.Exists();
    for (UniversalPath const& place : {UniversalPath(unistring::FromUTF8(moved.string())), beside, named}) {
      UniversalPath const first = GetLinkToFirst(place);
      JointFlush const linked = ReadJointFlush(first);
      isCommitted = isCommitted || (linked.number == own.number && IsCommitted(linked, first));
      bool const isKnown = place == path || std::find(waiting.begin(), waiting.end(), place) != waiting.end();
      JointFlush const other = isKnown ? JointFlush() : ReadJointFlush(place);
      // Others may have the same name as this one, each in its folder.
      isHere = isHere || (place == path ? moved == path.StdioPath() : isKnown) || other.number == own.number;
      if (other.number != own.number) continue;
      isCommitted = isCommitted || IsCommitted(other, place);
      if (other.state == kWaits) waiting.push_back(place);
    }
    // The first one knows it by itself.
    isAnyElsewhere = isAnyElsewhere || (!isHere && &named != &own.journals.front());
  }
  // One that somebody has moved away, or whose disk is not there yet, finds this when it is opened.
  File note(Directory::GetLastingDirectory().MakeUniversalPath(ToDigits(own.number) + u".committed"));
  if (isCommitted && isAnyElsewhere && note.Create() == 0 && note.Open(File::kPermissionRead) == 0)
    static_cast<void>(note.Flush(true));  // before the journals that know it go
  if (!isCommitted && !note.Exists()) return;
  auto const committed = std::count_if(waiting.begin(), waiting.end(), CommitJointFlush);
  if (committed == std::ssize(waiting) && !isAnyElsewhere) static_cast<void>(note.Delete());
}

void Discard(UniversalPath const& path) {
  File journal(path);
  static_cast<void>(journal.Open(File::kPermissionReadWrite));
  Discard(path, journal);
}

void Discard(UniversalPath const& path, File& journal) {
  Head head;
  if (journal.IsOpen() && ReadHead(journal, head) == 0 && head.opening != 0) {
    static_cast<void>(WriteHead(journal, {}));
    static_cast<void>(journal.Flush(false));
  }
  ForgetFirst(path);
  // Meanwhile another process may have put its own there, which its next opening needs.
  if (!journal.IsOpen() || File(path).GetFileIdentifier() == journal.GetFileIdentifier())
    static_cast<void>(path.Delete());
}

void MakeWay(UniversalPath const& path, std::uint64_t user) {
  File journal(path);
  if (!journal.Exists()) return;
  bool const isInUse = journal.Open(File::kPermissionRead) == kErrorPermission;
  if (!isInUse && !journal.IsOpen()) return;  // somebody may need what can't be read just now
  if (isInUse) static_cast<void>(journal.Open(File::kPermissionProbe));
  std::uint64_t owner = GetOwner(journal, isInUse);
  if (isInUse && owner == 0)
    owner = journal.GetFileIdentifier();  // it has said nothing yet, or only to others
  static_cast<void>(journal.Close());
  if (isInUse && owner == user) return;  // a database that was closed by force, and not yet for good
  if (owner == 0 || owner == user) {
    Discard(path);
  } else {
    if (!isInUse) SettleJointFlush(path);  // the others of its step know it by this name
    static_cast<void>(RenameFor(owner, path));
  }
}

UniversalPath FindJournal(File const& file) {
  UniversalPath const usual = JournalPath(file);
  UniversalPath found = FindJournalAt(usual, file);
  HBTranLog* const log = HBTranLog::sLog;
  if (!found.IsValid() && log && ReadOpening(file) != 0) {
    UniversalPath const former = log->FindFormerPlace(file);
    if (former.IsValid()) found = FindJournalAt(JournalPath(File(former)), file);
  }
  return found.IsValid() ? found : usual;
}

Error CheckForRest(File const& database, bool isInUse) {
  File journal(FindJournal(database));
  if (!journal.Exists() || IsOfStranger(journal.GetPath(), database)) return 0;
  Error error = journal.Open(File::kPermissionProbe);
  if (error == 0 && IsOfRest(journal, database, &error)) error = kErrorRetry;
  bool const isPaused = error == kErrorRetry && isInUse &&
                        File(journal.GetPath()).Open(File::kPermissionRead) == kErrorPermission;
  return isPaused ? Error(0) : error;
}

namespace {

bool HasMark(File const& database, unsigned char wanted) {
  unsigned char mark = 0;
  return ReadWhole(database, &mark, 1, HBFileHeader::kNeedsJournalAt) && mark == wanted;
}

}  // namespace

bool NeedsJournal(File const& database) {
  return HasMark(database, HBFileHeader::kNeedsJournal) &&
         (ReadOpening(database) != 0 || ReadNumber(database, HBFileHeader::kNumberAt) != 0);
}

Error SetNeedsJournal(File& database, bool needs) {
  unsigned char const mark = needs ? HBFileHeader::kNeedsJournal : 0;
  std::uint32_t written = 0;
  return database.File::Write(&mark, 1, HBFileHeader::kNeedsJournalAt, written);
}

bool MarkFlush(File& database) {
  if (HasMark(database, HBFileHeader::kUnfinished)) return false;
  static_cast<void>(SetNeedsJournal(database, true));  // the next opening ends the flush in any case
  return true;
}

std::uint64_t ReadMissingFlush(File const& database) {
  return HasMark(database, HBFileHeader::kLacksFlush) ? ReadOpening(database) : 0;
}

Error SetMissingFlush(File& database, std::uint64_t check) {
  unsigned char number[8];
  PutBig64(number, check);
  std::uint32_t written = 0;
  Error error = database.File::Write(number, sizeof number, HBFileHeader::kOpeningAt, written);
  if (error == 0)
    error = database.File::Write(&HBFileHeader::kLacksFlush, 1, HBFileHeader::kNeedsJournalAt, written);
  return error != 0 ? error : database.File::Flush(false);
}

bool IsNeededJournal(UniversalPath const& path, File const& database, Error* reason) {
  File journal(path);
  Head head;
  Error error = journal.Open(File::kPermissionProbe);
  if (error == 0) error = ReadHead(journal, head);
  if (reason && error != kErrorDoesNotExist && error != kErrorEndOfFile) *reason = error;
  if (error != 0) return false;
  std::uint64_t const number = ReadNumber(database, HBFileHeader::kNumberAt);
  if (number != 0 && ReadNumber(journal, kNotedAt) == number) return true;
  std::uint64_t const opening = ReadOpening(database);  // which the file may still name when its log is over
  return opening != 0 &&
         (head.opening == opening || (head.opening == 0 && head.database == database.GetFileIdentifier()));
}

bool FollowCopy(File const& database) {
  HBTranLog* const log = HBTranLog::sLog;
  UniversalPath const wanted = JournalPath(database);
  UniversalPath const former =
      log && ReadOpening(database) != 0 ? log->FindFormerPlace(database) : UniversalPath();
  for (UniversalPath const& place : {wanted, former}) {
    if (!place.IsValid()) continue;
    Error const found = Directory(place).ProcessFiles(
        [&](UniversalPath const& path) {
          File journal(path);
          if (!path.GetExtension().CaseInsensitiveEqual(u"flush") || !IsNeededJournal(path, database) ||
              journal.Open(File::kPermissionRead) != 0 || !WasMadeAfterChangesOf(path, database))
            return Error();
          File copy(MakeCopyPath(wanted));
          MakeWay(wanted, database.GetFileIdentifier());
          Error error = CopyFor(database, journal, copy);
          if (error == 0) error = copy.Rename(wanted);
          return error == 0 ? Error(kErrorCancelled) : error;  // that is enough
        },
        1);
    if (found != 0) return found == kErrorCancelled;
  }
  return false;
}

Error ForgetJournal(File& database) {
  if (!NeedsJournal(database) && ReadMissingFlush(database) == 0) return 0;
  Error const error = SetNeedsJournal(database, false);
  return error != 0 ? error : database.File::Flush(false);
}

std::uint64_t ReadOwner(UniversalPath const& path) {
  File journal(path);
  return journal.Open(File::kPermissionProbe) == 0 ? GetOwner(journal) : 0;
}

namespace {

// Somebody has copied the killed database, and this with it.
bool IsOfCopy(UniversalPath const& path, std::uint64_t identifier) {
  File journal(path);
  Head head;
  UniversalPath copy = path;
  copy.SetName(path.GetBasename());
  return journal.Open(File::kPermissionProbe) == 0 && ReadHead(journal, head) == 0 && head.opening != 0 &&
         File(copy).GetFileIdentifier() != identifier && NamesOpening(copy, head.opening);
}

}  // namespace

Error DiscardJournals(File& database) {
  std::uint64_t const identifier = database.GetFileIdentifier();
  UniversalPath const followed = FindJournal(database);
  std::vector<UniversalPath> places{followed, JournalPath(database)};
  if (HBTranLog* const log = HBTranLog::sLog) {
    UniversalPath const former = log->FindFormerPlace(database);
    if (former.IsValid()) places.push_back(former);
  }
  std::vector<UniversalPath> found{followed};
  for (UniversalPath const& place : places) {
    static_cast<void>(Directory(place).ProcessFiles(
        [&](UniversalPath const& path) {
          File journal(path);
          if (path.GetExtension().CaseInsensitiveEqual(u"flush") && ReadOwner(path) == identifier &&
              journal.Open(File::kPermissionRead) == 0)
            found.push_back(path);
          return Error();
        },
        1));
  }
  if (Error const error = ForgetJournal(database); error != 0) return error;
  for (UniversalPath const& path : found) {
    if (!IsOfCopy(path, identifier)) Discard(path);
  }
  return 0;
}

bool NamesOpening(UniversalPath const& database, std::uint64_t opening) {
  File file(database);
  return database.IsValid() && file.Open(File::kPermissionProbe) == 0 && ReadOpening(file) == opening;
}

bool IsWaiting(UniversalPath const& path, std::uint64_t opening) {
  if (!path.GetExtension().CaseInsensitiveEqual(u"flush")) return false;
  File journal(path);
  Head head;
  if (journal.Open(File::kPermissionProbe) != 0 || ReadHead(journal, head) != 0 || head.opening != opening)
    return false;
  UniversalPath usual = path;
  usual.SetName(path.GetBasename());
  return NamesOpening(usual, opening) || NamesOpening(FindFile(Directory(path), head.database), opening);
}

Error ShareWithOwner(UniversalPath const& path, File const& database) {
  File journal(path);
  if (Error const error = OpenInTurn(journal, File::kPermissionRead); error != 0) return error;
  std::uint64_t const owner = GetOwner(journal);
  if (owner == 0 || owner == database.GetFileIdentifier()) return 0;
  File original(FindFile(Directory(path), owner));
  // Since it was opened the original needs that no more.
  if (!original.Exists() || (original.Open(File::kPermissionProbe) == 0 && !IsOfOpening(journal, original)))
    return 0;
  File copy(MakeCopyPath(path));
  Error error = CopyFor(database, journal, copy);
  if (error == 0) error = RenameFor(owner, path);
  if (error == 0) error = copy.Rename(path);
  if (error != 0) static_cast<void>(copy.Delete());
  return error;
}

}  // namespace Velmar::FlushJournalFile
