#include "vaultine/containers/OutsideList.h"

#include <fcntl.h>
#include <unistd.h>

#include <fstream>
#include <map>

#include "DBFile.h"
#include "vaultine/containers/ExternalFile.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// A line has the numbers of the table and the entry, the identity of the file, and its path.

namespace {

constexpr int kMostLines = 1000;

}  // namespace

OutsideList::OutsideList(DBFile& file) : mFile(file), mPath(file.GetPath().StdioPath() + ".outside") {}

OutsideList::Use::Use(OutsideList& list) : mList(list) {
  std::lock_guard const lock(mList.mMutex);
  ++mList.mUsers;
}

// A long list is given up when nobody is in the midst of something: then the database has all of it, and a flush
// brings that to the disk.
OutsideList::Use::~Use() {
  std::lock_guard const lock(mList.mMutex);
  if (--mList.mUsers != 0 || mList.mLines < kMostLines || mList.mFile.Flush() != 0) return;
  ::unlink(mList.mPath.c_str());
  mList.mLines = 0;
}

bool OutsideList::Use::Add(HBSerialKey<5> const& table, HBSerialKey<5> const& entry, std::uint64_t identity,
                           std::string const& path) {
  std::string const line = std::to_string(ExternalFile::GetIdentity(mList.mFile.GetPath().StdioPath())) +
                           " " + std::to_string(table.GetValue()) + " " + std::to_string(entry.GetValue()) +
                           " " + std::to_string(identity) + " " + path + "\n";
  int const file = ::open(mList.mPath.c_str(), O_CREAT | O_APPEND | O_WRONLY | O_CLOEXEC, 0600);
  if (file < 0) return false;
  bool written = ::write(file, line.data(), line.size()) == static_cast<ssize_t>(line.size());
  // With a log the database outlives a power cut, and its files must not be fewer.
  if (HBEngine::sEngine->TransactSupport()) written = ::fdatasync(file) == 0 && written;
  ::close(file);
  std::lock_guard const lock(mList.mMutex);
  ++mList.mLines;
  return written;
}

void OutsideList::Settle(HasEntry const& hasEntry) {
  std::ifstream list(mPath);
  if (!list) return;
  std::uint64_t database = 0;
  std::uint64_t const own = ExternalFile::GetIdentity(mFile.GetPath().StdioPath());
  bool isForeign = false;
  std::uint64_t table = 0;
  std::uint64_t entry = 0;
  std::uint64_t identity = 0;
  std::map<std::pair<std::string, std::uint64_t>, bool> files;
  for (std::string path;
       list >> database >> table >> entry >> identity && list.get() && std::getline(list, path);) {
    if (database != own) {
      isForeign = true;  // of one that lay here under this name
    } else {
      files[{path, identity}] |= hasEntry(HBSerialKey<5>(table), HBSerialKey<5>(entry));
    }
  }
  for (auto const& [file, isUsed] : files) {
    if (!isUsed && ExternalFile::GetIdentity(file.first) == file.second) ::unlink(file.first.c_str());
  }
  if (!isForeign) ::unlink(mPath.c_str());
}

void OutsideList::OnClosed() {
  std::lock_guard const lock(mMutex);
  if (mLines != 0 && mUsers == 0) ::unlink(mPath.c_str());
  mLines = 0;
}

}  // namespace Velmar
