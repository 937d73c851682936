#pragma once

#include <cassert>
#include <cstdint>

namespace Velmar {

// The one order in which the engine's threads take their locks. Whoever holds one takes only those that stand
// below it; of several of one kind the one with the lower address comes first. But files are taken two at a
// time (HBFile::ReadWriteGrab), and whoever has a database may take a temporary one.
//
//   1  a session's opening mutex, then the list of open files
//   2  the lock manager's locks, on files, tables, records and catalogs: these alone are waited for long
//   3  the list of a table's records (DBAbstractRidList::Grab); whoever reads a container (DBContainerUses::closing)
//   4  a file's storage lock (HBFile::WriterGrab)
//   5  the locks of pages, and all mutexes that guard a few members: under them nothing else is waited for
//
// So nobody who holds a file's storage lock waits in the lock manager or for a list: a request that does not
// wait (its time-out is 0) may be made there. Assertions watch over it, in all builds but releases.
class LockOrder {
public:
  static void TookFile() noexcept { ++sFiles; }
  static void GaveFile() noexcept { --sFiles; }
  static void BeganToShareFile() noexcept { ++sShares; }
  static void EndedToShareFile() noexcept { --sShares; }
  static bool HasFile() noexcept { return HasMoreThan(0); }
  static bool HasMoreThan(std::uint32_t locks) noexcept {
    return static_cast<std::uint32_t>(sFiles) > locks || sShares != 0;
  }
  // Before a wait for anything that stands above the files.
  static void AssertMayWait() noexcept {
    assert(sFiles == 0 && "waits while it holds a file's storage lock");
  }

private:
  // That this thread holds.
  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local int sFiles = 0;
  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local int sShares = 0;
};

}  // namespace Velmar
