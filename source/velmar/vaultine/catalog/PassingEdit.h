#pragma once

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

}  // namespace Velmar
