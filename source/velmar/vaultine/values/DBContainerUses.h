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
  std::set<Entry> dying;             // about to be deleted: nobody gets hold of them any more
  std::set<Digest> saving;           // of what is being written
  std::atomic<bool> hasLoose{true};  // there may be entries that no record has

  // What the store needs for the file, from its first change on.
  class Companion {
  public:
    virtual ~Companion() = default;
    virtual void OnClosed() {}  // all that was written is on the disk
  };
  std::once_flag isBegun;
  std::unique_ptr<Companion> companion;
};

}  // namespace Velmar
