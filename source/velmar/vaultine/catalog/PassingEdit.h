#pragma once

#include <utility>

#include "DBCatalog.h"
#include "support/MemoryReserve.h"

namespace Velmar {

// A change of a catalog's data that isn't the application's edit of the catalog, but may come within that. What is opened for it
// doesn't stay open, however it ends: the next change would count as a part of an edit that nobody commits.
class PassingEdit {
public:
  explicit PassingEdit(DBCatalog& catalog) noexcept : mCatalog(catalog), mWasOpen(catalog.IsOpen()) {}
  ~PassingEdit() {
    MemoryReserve const reserve;  // it may have failed for want of it
    if (!mWasOpen) mCatalog.Abort();
  }
  PassingEdit(PassingEdit const&) = delete;
  PassingEdit& operator=(PassingEdit const&) = delete;

private:
  DBCatalog& mCatalog;
  bool const mWasOpen;
};

// Opens a catalog for a guest who has locked it himself, to put in place what he has changed there. Nobody comes in between, and when
// that is refused he still has his lock.
class OpeningUnderHisLock {
public:
  static DBError Open(DBCatalog& catalog) {
    OpeningUnderHisLock const opening(catalog);
    return catalog.Open(true);
  }
  static bool IsOf(DBCatalog const& catalog) noexcept { return sCatalog == &catalog; }

private:
  explicit OpeningUnderHisLock(DBCatalog const& catalog) noexcept
      : mOuter(std::exchange(sCatalog, &catalog)) {}
  ~OpeningUnderHisLock() { sCatalog = mOuter; }
  static inline thread_local DBCatalog const* sCatalog = nullptr;
  DBCatalog const* const mOuter;
};

}  // namespace Velmar
