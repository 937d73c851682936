#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <utility>

#include "HBKey.h"
#include "support/Clock.h"
#include "support/Digest.h"

namespace Velmar {

class DBStoredContainer;
class HBFile;

// Which entries of its libraries the users of a file have in their hands, in all sessions. Outlives the file, since
// values do.
class DBContainerUses {
public:
  using Entry = std::pair<HBSerialKey<5>, HBSerialKey<5>>;  // of a table
  using Digest = std::array<unsigned char, CRC::kSize>;

  // Whoever reads the file for a value shares this, and closing takes it whole. It comes before the file's storage lock.
  std::shared_mutex closing;
  HBFile* file = nullptr;  // null when it is closed

  // Nobody waits for anything else under `mutex`, and who waits for `changed` holds no file.
  std::mutex mutex;
  std::condition_variable changed;
  std::map<Entry, std::weak_ptr<DBStoredContainer>> held;
  std::set<Entry> dying;           // about to be deleted: nobody gets hold of them any more
  std::set<Digest> saving;         // of what is being written
  std::set<Entry> loose;           // no record has them; the file notes them, too
  std::map<Entry, Tick> released;  // of these, what nobody holds either, and since when: a sweep deletes them
  bool knowsLoose = false;         // those that former openings have left are among them

  std::mutex reserving;  // keys for guests: nobody goes on before the disk knows them

  std::atomic<std::uint32_t> copies{0};    // that were made of the file
  std::atomic<std::uint64_t> reserved{0};  // bytes on the disk, for contents that are being written

  bool IsHeld(Entry const& entry) const {  // under `mutex`
    auto const found = held.find(entry);
    return found != held.end() && !found->second.expired();
  }
  // By whoever changes a count.
  void NoteCount(Entry const& entry, std::uint32_t count) {
    std::lock_guard const lock(mutex);
    if (count == 0) {
      loose.insert(entry);
      if (!IsHeld(entry)) released.emplace(entry, Tick::CurrentTick());
    } else if (loose.erase(entry) != 0) {
      released.erase(entry);
    }
  }
  // By the last one who had it.
  void NoteRelease(Entry const& entry) {
    std::lock_guard const lock(mutex);
    if (IsHeld(entry)) return;
    held.erase(entry);
    if (loose.contains(entry)) released.emplace(entry, Tick::CurrentTick());
  }

  // What the store needs for the file, from its first change on.
  class Companion {
  public:
    virtual ~Companion() = default;
    virtual void BeforeFlush() {}  // by whoever flushes the file
    virtual void OnClosed() {}     // all that was written is on the disk
  };
  std::once_flag isBegun;
  std::atomic<bool> hasCompanion{false};
  std::unique_ptr<Companion> companion;
};

}  // namespace Velmar
