#pragma once

#include <utility>

#include "DBCatalog.h"
#include "DBFileUser.h"
#include "support/Application.h"
#include "support/MemoryReserve.h"

namespace Velmar {

// A change of a catalog's data that isn't the application's edit of the catalog, but may come within that. What is opened for it
// doesn't stay open, however it ends: the next change would count as a part of an edit that nobody commits.
class PassingEdit {
public:
  explicit PassingEdit(DBCatalog& catalog, DBCatalogMember const* stored = nullptr) noexcept
      : mCatalog(catalog), mStored(stored), mWasOpen(catalog.IsOpen()), mOuter(std::exchange(sInner, this)) {}
  ~PassingEdit() {
    sInner = mOuter;
    MemoryReserve const reserve;  // it may have failed for want of it
    if (!mWasOpen) mCatalog.Abort();
  }
  PassingEdit(PassingEdit const&) = delete;
  PassingEdit& operator=(PassingEdit const&) = delete;
  // Whether the application is asked in the midst of one, such as while a host is. What that changed in the catalog would be a part of it that
  // nobody stores.
  static bool IsAround(DBCatalog const& catalog) noexcept {
    return HasAny([&](PassingEdit const& one) { return &one.mCatalog == &catalog; });
  }
  // The same for whatever session edits it: nobody may wait there for its end.
  static bool IsAroundPlace(DBCatalog const& catalog) noexcept {
    return HasAny([&](PassingEdit const& one) {
      return one.mCatalog.GetCatalogKeyPath() == catalog.GetCatalogKeyPath() &&
             one.mCatalog.GetFileUser().GetMainFile() == catalog.GetFileUser().GetMainFile();
    });
  }
  // The same for a member that is being stored by itself: it can be neither given up any more nor stored once more.
  static bool IsStoring(DBCatalogMember const& member) noexcept {
    return HasAny([&](PassingEdit const& one) { return one.mStored == &member; });
  }

private:
  template <class IsThat>
  static bool HasAny(IsThat const& isThat) noexcept {
    PassingEdit const* one = sInner;
    while (one && (one->mWasOpen || one->mTurn == ApplicationsTurn::GetDepth() || !isThat(*one)))
      one = one->mOuter;
    return one != nullptr;
  }

  static inline thread_local PassingEdit const* sInner = nullptr;
  DBCatalog& mCatalog;
  DBCatalogMember const* const mStored;
  bool const mWasOpen;
  int const mTurn = ApplicationsTurn::GetDepth();
  PassingEdit const* const mOuter;
};

// An open catalog that is being committed, for the application that is asked meanwhile: it can be neither given up any more nor committed
// once more.
class CatalogCommit {
public:
  explicit CatalogCommit(DBCatalog const& catalog) noexcept
      : mCatalog(catalog), mOuter(std::exchange(sInner, this)) {}
  ~CatalogCommit() { sInner = mOuter; }
  CatalogCommit(CatalogCommit const&) = delete;
  CatalogCommit& operator=(CatalogCommit const&) = delete;
  static bool IsAround(DBCatalog const& catalog) noexcept {
    CatalogCommit const* one = sInner;
    while (one && !(&one->mCatalog == &catalog && one->mTurn < ApplicationsTurn::GetDepth()))
      one = one->mOuter;
    return one != nullptr;
  }

private:
  static inline thread_local CatalogCommit const* sInner = nullptr;
  DBCatalog const& mCatalog;
  int const mTurn = ApplicationsTurn::GetDepth();
  CatalogCommit const* const mOuter;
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
