#pragma once

#include <atomic>

#include "DBField.h"
#include "support/Locks.h"
#include "support/Machine.h"

namespace Velmar {

class DBAbstractRidList;
class DBTableProxy;

// What a guest may leave to the host of a file, whose records it has no more than in part.
class HostWork {
public:
  static inline bool sIsWanted = true;  // else all is found in the copy. For tests

  // Not where this thread may see more than its user, of whom alone the host knows.
  static bool MayAsk(DBTableProxy const& table);
  // Whether the host has the same values in the field of a committed record: global values are each user's own, and formulas may
  // read them.
  static bool KnowsValues(DBField const& field);
  static bool KnowsGlobals(DBFileUser const& fileUser);  // which formulas about access may read, too
  // Whether its answer is worth more than what it would be found by: the field's index, or for KUnknown all records.
  static bool ShouldAsk(DBTableProxy const& table, HBSerialKey<5> const& field);
  // Whether so few rows had better come than the field's index.
  static bool ShouldReadRows(DBTableProxy const& table, HBSerialKey<5> const& field, DBAbstractRidList& rows);
  // Errors with which the same is worth a try here.
  static bool CanBeDoneHere(DBError const& error) noexcept {
    return error != 0 && error != kErrorCancelled && error != kErrorHostLost;
  }

  // At the host, while he makes an order or a list of values: these take memory for each record, and somebody may want any number at
  // once. Most are made in a moment, and to make his own a guest needs all records. So he does that only when no place is free for a while.
  class Place {
  public:
    static inline std::atomic<std::int32_t> sPatience{3000};  // milliseconds

    Place() : mIsFree(sFree.P(sPatience)) {}
    ~Place() {
      if (mIsFree) sFree.V();
    }
    Place(Place const&) = delete;
    Place& operator=(Place const&) = delete;
    explicit operator bool() const noexcept { return mIsFree; }

  private:
    // Some may still wait for it when the process ends.
    static inline Semaphore& sFree = *new Semaphore(Machine::GetProcessorCount());
    bool const mIsFree;
  };
};

}  // namespace Velmar
