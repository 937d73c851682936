#pragma once

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "support/File.h"
#include "support/WatchedCall.h"

namespace Velmar {

// Makes files fail as disks do. While one exists it stands between every File of the process and the system:
//
//     FileFaults faults;
//     faults.Fail(FileFaults::kWrite, 3, ENOSPC);    // the third write from now on
//     faults.Shorten(FileFaults::kRead, 1, 100);     // the next read gets 100 bytes
//     faults.CutPower();                             // all that was not flushed is gone ...
//     faults.CutPower(seed);                         // ... or any part of it, sector by sector
//     faults.CutPowerAt(FileFaults::kWrite, 17, seed);
//
// After a power cut the files lie there as a crash would leave them, and every call fails with EIO until
// RestorePower, so that what still runs can change nothing. To crash at each step of something, run it once,
// ask GetCount how many writes it took, and run it again with a cut at each of them.
//
// What a failed flush was to bring to the disk is not there, unless it is written anew: like that of a system, the next flush succeeds
// without it.
//
// Folders are not part of it: a created, renamed or deleted file stays so.
class FileFaults : public FileWatcher {
public:
  FileFaults() { sWatcher = this; }
  ~FileFaults() override {
    WatchedCall::EndWatch();
    ForgetChanges();
  }

  // The n-th call from now on, 1 being the next; `stays` makes all later ones fail too, as on a full disk.
  void Fail(Operation operation, int n, int number, bool stays = false) {
    Plan({operation, n, kFails, static_cast<std::uint64_t>(number), stays});
  }
  void Shorten(Operation operation, int n, std::size_t size) {
    Plan({operation, n, kShortened, size, false});
  }
  void CutPowerAt(Operation operation, int n, std::uint64_t seed = 0) {
    Plan({operation, n, kCut, seed, false});
  }

  void CutPower(std::uint64_t seed = 0) {
    std::lock_guard const lock(mMutex);
    Cut(seed);
  }
  // Also drops the faults that are still to come.
  void RestorePower() {
    std::lock_guard const lock(mMutex);
    mOff = false;
    mFaults.clear();
  }
  bool IsPowerOff() {
    std::lock_guard const lock(mMutex);
    return mOff;
  }
  int GetCount(Operation operation) {
    std::lock_guard const lock(mMutex);
    return mCounts[operation];
  }

  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
    // Held until After when the call changes a file, so that changes are recorded in the order they are made.
    std::unique_lock lock(mMutex);
    int const count = ++mCounts[operation];
    for (Fault const& fault : mFaults) {
      if (fault.operation != operation || !(fault.n == count || (fault.stays && fault.n < count))) continue;
      if (fault.kind == kFails) {
        if (operation == kFlush) LoseChanges(descriptor);
        return static_cast<int>(fault.value);
      }
      if (fault.kind == kShortened) size = std::min<std::size_t>(size, fault.value);
      if (fault.kind == kCut) Cut(fault.value);
    }
    if (mOff) return EIO;
    if (operation == kRead || operation == kClose) return 0;
    if (operation != kFlush) {
      Changes& changes = Find(descriptor);
      std::int64_t const end =
          operation == kWrite ? offset + static_cast<std::int64_t>(size) : SizeOf(changes.descriptor);
      for (std::int64_t at = offset / kSector; at * kSector < end; ++at) {
        if (!changes.flushed.contains(at)) changes.flushed[at] = ReadSector(changes.descriptor, at);
      }
      mFirst = offset / kSector;
      mEnd = operation == kWrite ? end : 0;
    }
    lock.release();
    return 0;
  }

  void After(Operation operation, int descriptor) override {
    if (operation == kRead || operation == kClose) return;
    std::unique_lock const lock(mMutex, std::adopt_lock);
    bool const writesThrough = (::fcntl(descriptor, F_GETFL) & O_DSYNC) != 0;
    Changes& changes = Find(descriptor);
    if (operation == kFlush || writesThrough) {
      if (changes.lost.empty()) {
        ::close(changes.descriptor);
        mFiles.erase(Identify(descriptor));
      } else {
        std::erase_if(changes.flushed,
                      [&](auto const& sector) { return !changes.lost.contains(sector.first); });
        changes.since.clear();
        changes.size = SizeOf(descriptor);
      }
      return;
    }
    Change change{SizeOf(descriptor), {}};
    for (std::int64_t at = mFirst; at * kSector < mEnd; ++at) {
      changes.lost.erase(at);
      change.sectors.emplace_back(at, ReadSector(changes.descriptor, at));
    }
    changes.since.push_back(std::move(change));
  }

private:
  static constexpr std::int64_t kSector = 512;  // a disk writes these whole or not at all
  using Sector = std::array<char, kSector>;
  using Identity = std::pair<dev_t, ino_t>;

  struct Change {
    std::int64_t size;  // of the file, afterwards
    std::vector<std::pair<std::int64_t, Sector>> sectors;
  };
  struct Changes {  // of one file since its last flush
    int descriptor = -1;
    std::int64_t size = 0;
    std::map<std::int64_t, Sector> flushed;  // what the changed sectors held then
    std::set<std::int64_t> lost;             // of these, though the system takes them for written
    std::vector<Change> since;
  };

  enum Kind { kFails, kShortened, kCut };
  struct Fault {
    Operation operation;
    int n;
    Kind kind;
    std::uint64_t value;
    bool stays;
  };

  void Plan(Fault fault) {
    std::lock_guard const lock(mMutex);
    fault.n += mCounts[fault.operation];
    mFaults.push_back(fault);
  }

  static std::int64_t SizeOf(int descriptor) {
    struct stat info {};
    ::fstat(descriptor, &info);
    return info.st_size;
  }
  static Identity Identify(int descriptor) {
    struct stat info {};
    ::fstat(descriptor, &info);
    return {info.st_dev, info.st_ino};
  }
  static Sector ReadSector(int descriptor, std::int64_t at) {
    Sector sector{};
    if (::pread(descriptor, sector.data(), kSector, at * kSector) < 0) sector.fill('?');
    return sector;
  }

  Changes& Find(int descriptor) {
    Changes& changes = mFiles[Identify(descriptor)];
    if (changes.descriptor < 0) {
      // Opened anew rather than duplicated, which would keep the lock of a file that is closed.
      std::string const path = "/proc/self/fd/" + std::to_string(descriptor);
      changes.descriptor = ::open(path.c_str(), O_RDWR | O_CLOEXEC);
      changes.size = SizeOf(descriptor);
    }
    return changes;
  }

  void LoseChanges(int descriptor) {
    auto const found = mFiles.find(Identify(descriptor));
    if (found == mFiles.end()) return;
    for (auto const& [at, sector] : found->second.flushed) found->second.lost.insert(at);
  }

  void Cut(std::uint64_t seed) {
    std::mt19937_64 random(seed);
    auto const choose = [&](std::size_t count) { return seed == 0 ? 0 : random() % count; };
    for (auto& [identity, changes] : mFiles) Settle(changes, choose);
    ForgetChanges();
    mOff = true;
  }

  // Any size that the file had may be the one on the disk, and for each sector any content that it had; but
  // what a shortening that got there cut off is gone.
  template <class Choose>
  static void Settle(Changes const& changes, Choose const& choose) {
    std::vector<std::int64_t> sizes = {changes.size};
    for (Change const& change : changes.since) sizes.push_back(change.size);
    std::size_t const kept = choose(sizes.size());

    std::map<std::int64_t, std::vector<Sector>> contents;
    for (auto const& [at, sector] : changes.flushed) contents[at] = {sector};
    for (std::size_t i = 0; i < changes.since.size(); ++i) {
      std::int64_t const size = sizes[i + 1];
      if (size < sizes[i] && i + 1 <= kept) {
        for (auto& [at, sectors] : contents) {
          if (at * kSector >= size) sectors = {Sector{}};
          for (Sector& sector : sectors) {
            if (std::int64_t const rest = size - at * kSector; rest > 0 && rest < kSector) {
              std::memset(sector.data() + rest, 0, static_cast<std::size_t>(kSector - rest));
            }
          }
        }
      }
      for (auto const& [at, sector] : changes.since[i].sectors) contents[at].push_back(sector);
    }
    for (auto const& [at, sectors] : contents) {
      if (::pwrite(changes.descriptor, sectors[choose(sectors.size())].data(), kSector, at * kSector) !=
          kSector)
        std::abort();
    }
    if (::ftruncate(changes.descriptor, sizes[kept]) != 0) std::abort();
  }

  void ForgetChanges() {
    for (auto& [identity, changes] : mFiles) ::close(changes.descriptor);
    mFiles.clear();
  }

  std::mutex mMutex;
  std::array<int, 5> mCounts{};
  std::vector<Fault> mFaults;
  bool mOff = false;
  std::map<Identity, Changes> mFiles;
  std::int64_t mFirst = 0;  // what the call under way changes
  std::int64_t mEnd = 0;
};

}  // namespace Velmar
