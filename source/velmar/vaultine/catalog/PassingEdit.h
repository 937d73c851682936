#pragma once

#include <utility>

#include "DBCatalog.h"
#include "DBFileUser.h"
#include "support/Application.h"
#include "support/MemoryReserve.h"

namespace Velmar {

// A catalog or a member that is being committed, for the application that is asked meanwhile: it can be neither given up any more nor
// committed once more, and nothing is added to it.
class Committing {
public:
  explicit Committing(DBCatalogCommon const& edited) noexcept
      : mEdited(edited), mOuter(std::exchange(sInner, this)) {}
  ~Committing() { sInner = mOuter; }
  Committing(Committing const&) = delete;
  Committing& operator=(Committing const&) = delete;
  static bool IsAround(DBCatalogCommon const& edited) noexcept {
    Committing const* one = sInner;
    while (one && !(&one->mEdited == &edited && one->mTurn < ApplicationsTurn::GetDepth())) one = one->mOuter;
    return one != nullptr;
  }

private:
  static inline thread_local Committing const* sInner = nullptr;
  DBCatalogCommon const& mEdited;
  int const mTurn = ApplicationsTurn::GetDepth();
  Committing const* const mOuter;
};

// A change of a catalog's data that isn't the application's edit of the catalog, but may come within that. What is opened for it
// doesn't stay open, however it ends: the next change would count as a part of an edit that nobody commits.
class PassingEdit {
public:
  explicit PassingEdit(DBCatalog& catalog) noexcept
      : mCatalog(catalog), mWasOpen(catalog.IsOpen()), mOuter(std::exchange(sInner, this)) {}
  ~PassingEdit() {
    sInner = mOuter;
    MemoryReserve const reserve;  // it may have failed for want of it
    if (!mWasOpen) mCatalog.Abort();
  }
  PassingEdit(PassingEdit const&) = delete;
  PassingEdit& operator=(PassingEdit const&) = delete;
  // Whether the application is asked in the midst of one, such as while a host is, or of the catalog's commit. What that changed in the
  // catalog would be a part of it that nobody stores.
  static bool IsAround(DBCatalog const& catalog) noexcept {
    return Committing::IsAround(catalog) ||
           HasAny([&](DBCatalog const& edited) { return &edited == &catalog; });
  }
  // The same for whatever session edits it: nobody may wait there for its end.
  static bool IsAroundPlace(DBCatalog const& catalog) noexcept {
    return HasAny([&](DBCatalog const& edited) {
      return edited.GetCatalogKeyPath() == catalog.GetCatalogKeyPath() &&
             edited.GetFileUser().GetMainFile() == catalog.GetFileUser().GetMainFile();
    });
  }

private:
  template <class IsThat>
  static bool HasAny(IsThat const& isThat) noexcept {
    PassingEdit const* one = sInner;
    while (one && (one->mWasOpen || one->mTurn == ApplicationsTurn::GetDepth() || !isThat(one->mCatalog)))
      one = one->mOuter;
    return one != nullptr;
  }

  static inline thread_local PassingEdit const* sInner = nullptr;
  DBCatalog& mCatalog;
  bool const mWasOpen;
  int const mTurn = ApplicationsTurn::GetDepth();
  PassingEdit const* const mOuter;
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
