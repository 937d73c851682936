#include "vaultine/containers/OutsideList.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <iterator>
#include <sstream>
#include <utility>

#include "DBFile.h"
#include "DBKeys.h"
#include "HBPosition.h"
#include "support/Debug.h"
#include "support/Streams.h"
#include "support/WholeFile.h"
#include "vaultine/files/LinkedFile.h"
#include "vaultine/files/OutsideNumber.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

// A line has the number of the database and, after an "@", the owner of its files, the numbers of the table and the entry, the identity
// of the file, and its path, after a "+" where the entry had another file before. One that begins with "=" has the identity of a database that was replaced, and that of its successor.

namespace {

constexpr std::size_t kMostLines = 1000;

// Entries tell the owner of their files: the identity of the first file of the system that had this database in it, before
// others have replaced that. In a copy it counts for nothing, since the file that has it now is another one.
HBKey<255> GetOwnerPath(bool isFile) {
  HBKey<255> path;
  path.Concat(KLibrary, KIndex, HBKey<2>(isFile ? 0x0C : 0x0B));
  return path;
}

// The same one for all who open the database, whatever links lead there.
std::string GetPlace(File const& database) {
  return FollowLink(database).value_or(database.GetPath()).StdioPath();
}
std::string GetListPath(File const& database) { return GetPlace(database) + ".outside"; }

bool AppendTo(std::string const& path, std::string const& lines, bool syncs) {
  int const file = ::open(path.c_str(), O_CREAT | O_APPEND | O_WRONLY | O_NOFOLLOW | O_CLOEXEC, 0600);
  // Whoever may not write the folder of his database does without, and so does a database with the longest of names: then a kill leaves files
  // that nobody needs.
  if (file < 0) return errno == EACCES || errno == EPERM || errno == EROFS || errno == ENAMETOOLONG;
  bool written = ::write(file, lines.data(), lines.size()) == static_cast<ssize_t>(lines.size());
  if (syncs) written = ::fdatasync(file) == 0 && written;
  ::close(file);
  return written;
}

// The list says what to delete, so somebody else's counts for nothing. Asked once it was read: nobody can put a file of ours there.
bool IsOwn(std::string const& path) {
  struct stat its;
  if (::lstat(path.c_str(), &its) != 0 || !S_ISREG(its.st_mode)) return false;
  if (its.st_uid == ::geteuid()) return true;
  // Disks of networks and containers may call us by another number.
  std::string const ours = path + "~";
  int const file = ::open(ours.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600);
  if (file < 0) return false;
  struct stat made;
  bool const isOwn = ::fstat(file, &made) == 0 && made.st_uid == its.st_uid;
  ::close(file);
  ::unlink(ours.c_str());
  return isOwn;
}

using Replaced = std::pair<std::uint64_t, std::uint64_t>;

std::string MakeLine(Replaced const& each) {
  return "= " + std::to_string(each.first) + " " + std::to_string(each.second) + "\n";
}

std::vector<Replaced> ReadReplaced(std::string const& bytes) {
  std::vector<Replaced> replaced;
  std::istringstream list(bytes);
  for (std::string line; std::getline(list, line);) {
    WordReader words(line);
    Replaced each;
    if (words.get() == '=' && words >> each.first >> each.second) replaced.push_back(each);
  }
  return replaced;
}

}  // namespace

OutsideList::OutsideList(DBFile& file) : mFile(file), mPath(GetListPath(file)) {}

OutsideList::Use::Use(OutsideList& list) : mList(list) {
  std::lock_guard const lock(mList.mMutex);
  mList.mUses.insert(this);
}

OutsideList::Use::~Use() {
  std::lock_guard const lock(mList.mMutex);
  mList.mUses.erase(this);
}

bool OutsideList::Use::Add(HBSerialKey<5> const& table, HBSerialKey<5> const& entry, std::uint64_t identity,
                           std::string const& path, bool repairs) {
  std::string const line = std::to_string(table.GetValue()) + " " + std::to_string(entry.GetValue()) + " " +
                           std::to_string(identity) + " " + (repairs ? "+" : "") + path + "\n";
  std::lock_guard const lock(mList.mMutex);
  // It goes along when somebody moves the folder of the database.
  if (::access(mList.mPath.c_str(), F_OK) != 0) mList.mPath = GetListPath(mList.mFile);
  // A copy of the database has the number that it had then.
  std::uint32_t const copies = mList.mFile.GetContainerUses()->copies;
  if (mList.mCopies != copies || mList.mCount >= kMostLines) mList.Begin(copies);
  if (!mList.mFile.IsOpen()) return false;  // others have closed it, and it may lack the number
  mLines.push_back(line);
  std::string lines;
  for (std::uint64_t const number : mList.mNumbers) lines += mList.MakeMark(number) + line;
  return mList.Append(lines);
}

// The database gets a new number, and comes to the disk with all that the list was for. When that fails the disk may have
// either, since others write the file, too: so from then on each file is listed with both.
void OutsideList::Begin(std::uint32_t copies) {
  if (mNumbers.empty()) mNumbers.push_back(OutsideNumber::Get(mFile));
  if (mFile.IsFilePaused()) return;
  std::uint64_t const next = OutsideNumber::Make();
  // Before anybody can bring it to the disk.
  std::string const open = GetOpenLines(next);
  if (!open.empty() && !Append(open)) return;
  {
    HBWholeChange const change(&mFile);  // nobody pauses it meanwhile
    if (mFile.IsFilePaused()) return;
    OutsideNumber::Set(mFile, next);
  }
  mNumbers.push_back(next);
  mCopies = copies;
  mCount = 0;
  if (mFile.Flush() != 0 || !mFile.IsOpen()) return;
  mNumbers = {next};
  EndWaiting();  // what the list says of it goes now
  Store(mForeign + open);
}

// Of entries that may not be complete.
std::string OutsideList::GetOpenLines(std::uint64_t number) const {
  std::string lines;
  for (Use const* const use : mUses) {
    for (std::string const& line : use->mLines) lines += MakeMark(number) + line;
  }
  return lines;
}

// Whoever copies the folder of an open database gets the list, too, with the same number.
std::string OutsideList::MakeMark(std::uint64_t number) const {
  return std::to_string(number) + "@" + std::to_string(mOwner) + " ";
}

bool OutsideList::Append(std::string const& lines) {
  ++mCount;
  // With a log the database outlives a power cut, and its files must not be fewer.
  return AppendTo(mPath, lines, HBEngine::sEngine->TransactSupport());
}

void OutsideList::Store(std::string const& lines) {
  if (mIsUnread) return;  // nobody else knows what it says
  if (lines.empty()) {
    ::unlink(mPath.c_str());
  } else {
    static_cast<void>(
        ReplaceWholeFile(UniversalPath(unistring::FromUTF8(mPath)), lines));  // it is only too long
  }
}

std::uint64_t OutsideList::GetIdentity(File const& database) {
  return ExternalFile::GetIdentity(GetPlace(database));
}

bool OutsideList::IsOwner(std::uint64_t owner) const {
  return owner == mOwner || (owner != 0 && owner == ExternalFile::GetIdentity(mFile.GetPath().StdioPath()));
}

void OutsideList::HandOver(UniversalPath const& former, UniversalPath const& made) {
  Replaced const replaced(ExternalFile::GetIdentity(former.StdioPath()),
                          ExternalFile::GetIdentity(made.StdioPath()));
  // Without the line its files stay where they are, which is no loss.
  if (replaced.first != 0 && replaced.second != 0)
    static_cast<void>(AppendTo(GetListPath(File(former)), MakeLine(replaced), true));
}

void OutsideList::FindOwner(std::vector<Replaced> const& replaced) {
  std::uint64_t const own = GetIdentity(mFile);
  std::uint64_t known = 0;
  HBPosition root(&mFile, KNull);
  root.GetSwapped(GetOwnerPath(true), known);
  std::uint64_t file = own;
  std::string taken;
  for (auto each = replaced.rbegin(); each != replaced.rend(); ++each) {
    if (file != known && each->second == file) {
      file = each->first;
      taken.insert(0, MakeLine(*each));
    } else if (each->first != own &&
               each->second != known) {  // of a database that may come back to this place
      mForeign.insert(0, MakeLine(*each));
    }
  }
  mOwner = file;
  if (file == known) root.GetSwapped(GetOwnerPath(false), mOwner);
  if (file == own) return;
  root.PutSwapped(GetOwnerPath(false), mOwner);
  root.PutSwapped(GetOwnerPath(true), own);
  // The lines go once the disk has what they say: a file that is paused, or has no room, comes there later or never.
  if (mFile.Flush() != 0 || !mFile.IsOpen()) mForeign.insert(0, taken);
}

void OutsideList::Settle(HasEntry const& hasEntry) {
  std::string bytes;
  Error error = ReadWholeFile(UniversalPath(unistring::FromUTF8(mPath)), bytes);
  if (error == 0 && !IsOwn(mPath)) error = kErrorPermission;
  // Nor may it keep ours from being listed: they couldn't be stored.
  if (error == kErrorPermission && ::eaccess(mPath.c_str(), W_OK) != 0 &&
      ::rename(mPath.c_str(), (mPath + ".other").c_str()) == 0)
    error = kErrorDoesNotExist;
  mIsUnread = error != 0 && error != kErrorDoesNotExist;
  if (error != 0) bytes.clear();
  FindOwner(ReadReplaced(bytes));
  if (error != 0) return;
  std::uint64_t const own = OutsideNumber::Get(mFile);
  struct File {
    bool isOwn = false;
    bool isUsed = false;
    std::string lines;
  };
  std::map<std::pair<std::string, std::uint64_t>, File> files;
  std::istringstream list(bytes);
  for (std::string line; std::getline(list, line);) {
    WordReader words(line);
    std::uint64_t number = 0;
    std::uint64_t owner = mOwner;  // as earlier builds meant it
    std::uint64_t table = 0;
    std::uint64_t entry = 0;
    std::uint64_t identity = 0;
    std::string path;
    if (words >> number && words.peek() == '@') words.ignore() >> owner;
    if (!(words >> table >> entry >> identity) || !words.get() || !std::getline(words, path)) continue;
    std::string name;
    if (path.starts_with('+')) {
      path.erase(0, 1);
      name = path.substr(path.rfind('/') + 1);
    }
    File& file = files[{path, identity}];
    file.isOwn = file.isOwn || (number == own && owner == mOwner);
    file.isUsed = file.isUsed || hasEntry(HBSerialKey<5>(table), HBSerialKey<5>(entry), name);
    file.lines += line + "\n";
  }
  if (!mFile.IsOpen()) return;  // meanwhile, and what isn't found may be there
  for (auto const& [place, file] : files) {
    if (file.isUsed || ExternalFile::GetIdentity(place.first) != place.second) continue;
    if (file.isOwn) {
      ::unlink(place.first.c_str());
    } else {
      mForeign += file.lines;
    }
  }
  Store(mForeign);
}

void OutsideList::KeepName(DBContainerUses::Entry const& entry, std::string const& path) {
  std::lock_guard const lock(mKeptMutex);
  mKept[path] = entry;
}

void OutsideList::ReleaseName(std::string const& path) {
  std::lock_guard const lock(mKeptMutex);
  mKept.erase(path);
}

bool OutsideList::SetName(ExternalFile& file, DBContainerUses::Entry const& entry, std::string const& path) {
  std::lock_guard const lock(mKeptMutex);
  auto const kept = mKept.find(path);
  return (kept == mKept.end() || kept->second == entry) && file.SetName(path.substr(path.rfind('/') + 1));
}

Error OutsideList::SyncLater(std::unique_ptr<ExternalFile> file) {
  constexpr std::size_t kMostOpen = 100;
  if (mHasFailed) return file->Sync();
  std::size_t count = 0;
  {
    std::lock_guard const lock(mNewFilesMutex);
    mNewFiles.push_back(std::move(file));
    count = mNewFiles.size();
  }
  if (count >= kMostOpen) BeforeFlush();
  return 0;
}

// The disk begins with all of them before anybody waits for one. A folder that can't be written keeps no database from its own disk.
void OutsideList::BeforeFlush() {
  std::lock_guard const untilAllAreThere(mSyncing);
  std::vector<std::unique_ptr<ExternalFile>> files;
  std::vector<std::unique_ptr<ExternalFile>> failed;
  {
    std::lock_guard const lock(mNewFilesMutex);
    files.swap(mNewFiles);
    failed.swap(mFailedFiles);
  }
  if (files.empty() && failed.empty()) return;
  for (auto const& file : files) file->StartSync();
  while (!failed.empty() && failed.back()->SyncAgain() == 0) failed.pop_back();
  for (auto& file : files) {
    Error const error = file->Sync();
    if (error == 0) continue;
    DebugPrint(2) << "A new file beside " << mFile.GetPath().GetCommandLineFormat()
                  << " did not come to the disk, error " << error.GetCode();
    failed.push_back(std::move(file));
  }
  std::lock_guard const lock(mNewFilesMutex);
  std::move(failed.begin(), failed.end(), std::back_inserter(mFailedFiles));
  mHasFailed = !mFailedFiles.empty();
}

void OutsideList::DoWhenFlushed(std::function<void()> work) {
  std::lock_guard const lock(mMutex);
  mWaiting.push_back(std::move(work));
}

void OutsideList::EndWaiting() {
  for (auto const& work : std::exchange(mWaiting, {})) work();
}

void OutsideList::OnClosed() {
  BeforeFlush();  // for those that have failed
  std::lock_guard const lock(mMutex);
  EndWaiting();
  if (!mNumbers.empty() && mUses.empty()) Store(mForeign);
  mNumbers.clear();
  mCopies.reset();
}

}  // namespace Velmar
