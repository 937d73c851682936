#include "vaultine/find/DBFinderByIndex.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBIndexRange.h"
#include "DBKeys.h"
#include "DBMetaTree.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "support/Task.h"
#include "vaultine/find/DBFinderByRows.h"
#include "vaultine/find/DBTimeRegex.h"
#include "vaultine/index/DBIndexRows.h"

namespace Velmar {

namespace {

std::string_view GetBytes(HBAbstractKey const& key) noexcept { return DBFinderByRows::GetBytes(key); }

}  // namespace

// What a field should have may still be missing.
bool DBFinderByIndex::Open(HBPosition& index, DBField& field, DBIndexTree::IndexKind kind) {
  if (field.BuildIndexIfMissing(DBIndexTree::GetOption(kind)) != 0) return false;
  DBFileUser const& owner = field.GetFileUser();
  HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
  HBFile* const file = IsTempTableKey(table) ? owner.GetTempFile() : owner.GetMainFile();
  return DBIndexTree::GetIndexPosition(index, file, table, HBSerialKey<5>(field.GetKey()), kind);
}

// The index may know rows that this user's transactions have deleted, so the base always has its say.
DBError DBFinderByIndex::Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) {
  DBTempRidList found(mFileUser);
  DBError error = FindAll(found, base, task);
  bool const takesOthers =
      mFinder.mKind == DBFinder::kNotIndexMatch || mFinder.mKind == DBFinder::kIndexNotFilter;
  DBTempRidList rows(mFileUser);
  if (takesOthers) {
    rows.DiffRids(base, found);
  } else {
    rows.AndRids(base, found);
  }
  bool const comparesRows =
      mFinder.mKind == DBFinder::kFindDuplicates || mFinder.mKind == DBFinder::kFindDupsMinusFirst;
  if (error == 0 && !comparesRows) error = CorrectHeldRows(rows, base, task);
  result.Copy(rows);
  return error;
}

// It has records as they were before this user's transactions.
DBError DBFinderByIndex::CorrectHeldRows(DBAbstractRidList& rows, DBAbstractRidList& base, Task& task) {
  DBTempRidList held(mFileUser);
  if (!mFileUser.GetTableProxy(mFinder.mField.GetTableKey()).GetHeldRows(held)) return 0;
  held.AndRids(base);
  DBTempRidList found(mFileUser);
  DBError const error = DBFinderByRows(mFinder, mFileUser, mField).Find(found, held, task);
  rows.PruneRids(held);
  rows.OrRids(found);
  return error;
}

DBError DBFinderByIndex::FindAll(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) {
  DBIndexRows rows(mIndex, result);
  switch (mFinder.mKind) {
    case DBFinder::kIndexMatch:
    case DBFinder::kNotIndexMatch: {
      rows.Add(mFinder.mBegin);
      if (!(mFinder.mBegin == DBMetaTree::KNullEntry) || mFinder.mScope != kFindRepetition) return 0;
      DBTempRidList candidates(mFileUser);
      candidates.Copy(result);
      candidates.AndRids(base);
      return DBFinderByRows(mFinder, mFileUser, mField).FindNothing(result, candidates, task);
    }
    case DBFinder::kIndexRange:
      return FindRange(result, task);
    case DBFinder::kIndexScan:
      return FindFragment(result, task);
    case DBFinder::kFindDuplicates:
    case DBFinder::kFindDupsMinusFirst:
      return FindDuplicates(result, task);
    case DBFinder::kDateTimeMatch:
      return FindTimes(result, task);
    case DBFinder::kIndexFilter:
      return FindShared(result, task);
    case DBFinder::kIndexNotFilter: {
      DBError const error = FindShared(result, task);
      rows.Add(DBMetaTree::KNullEntry);  // nothing is never another value
      return error;
    }
    default:
      return 0;
  }
}

// --- Ranges ------------------------------------------------------------------------------------------------

DBError DBFinderByIndex::FindRange(DBAbstractRidList& result, Task& task) {
  int const order = mFinder.mBegin.Compare(mFinder.mEnd);
  if (order > 0) return 0;
  bool const cutBegin = mFinder.mBeginText && DBFinderByRows::MayBeCut(mFinder.mBegin);
  bool const cutEnd = mFinder.mEndText && DBFinderByRows::MayBeCut(mFinder.mEnd);
  bool const hasBegin = mFinder.HasOptions(DBFinder::kIncludeBegin) && !cutBegin;
  bool const hasEnd = mFinder.HasOptions(DBFinder::kIncludeEnd) && !cutEnd;
  DBIndexRange range(mFinder.mBegin, mFinder.mEnd);
  if (order == 0) {
    range.SetIncludeBeginEnd(hasBegin, hasBegin);
  } else {
    range.SetIncludeBeginEnd(hasBegin, hasEnd);
  }
  DBTempRidList all(mFileUser);
  DBError error = range.Find(mIndex, result, all, task);
  if (cutBegin && error == 0) error = AddCutValues(result, mFinder.mBegin, task);
  if (cutEnd && error == 0 && order != 0) error = AddCutValues(result, mFinder.mEnd, task);
  return error;
}

DBError DBFinderByIndex::AddCutValues(DBAbstractRidList& result, HBAbstractKey const& key, Task& task) {
  DBTempRidList candidates(mFileUser);
  DBTempRidList found(mFileUser);
  DBIndexRows(mIndex, candidates).Add(key);
  DBError const error = DBFinderByRows(mFinder, mFileUser, mField).FindByTexts(found, candidates, task);
  result.OrRids(found);
  return error;
}

// --- Walks over all entries --------------------------------------------------------------------------------

DBError DBFinderByIndex::FindFragment(DBAbstractRidList& result, Task& task) {
  std::string_view const fragment = GetBytes(mFinder.mBegin);
  DBIndexRows rows(mIndex, result);
  mIndex.Get(DBMetaTree::KNullEntry);
  for (HBKey<255> key; mIndex.GetNext(key) != HBPosition::kNoNode;) {
    if (key.Compare(DBMetaTree::KInvalidEntry) >= 0) break;
    if (GetBytes(key).find(fragment) != std::string_view::npos) {
      rows.Add(key);
      mIndex.Get(key);
    }
    if (!task.Continue()) return task.GetError();
  }
  if (mFinder.HasOptions(DBFinder::kIncludeTooLong)) rows.Add(DBMetaTree::KTooLongEntry);
  return 0;
}

DBError DBFinderByIndex::FindDuplicates(DBAbstractRidList& result, Task& task) {
  DBIndexRows rows(mIndex, result);
  mIndex.Get(DBMetaTree::KNullEntry);
  for (HBKey<255> key; mIndex.GetNext(key) != HBPosition::kNoNode;) {
    if (key.Compare(DBMetaTree::KInvalidEntry) >= 0) break;
    if (!task.Continue()) return task.GetError();
    if (!rows.Read(key) || rows.GetRows().size() < 2) {
      mIndex.Get(key);
      continue;
    }
    if (DBFinderByRows::MayBeCut(key)) {
      DBTempRidList same(mFileUser);
      DBTempRidList found(mFileUser);
      DBIndexRows(mIndex, same).Add(key);
      DBError const error =
          DBFinderByRows(mFinder, mFileUser, mField).FindEqualTexts(found, same, GetBytes(key), task);
      if (error != 0) return error;
      result.OrRids(found);
    } else if (mFinder.mKind == DBFinder::kFindDuplicates) {
      rows.Add(key);
    } else {
      DBTempRidList later(mFileUser);
      DBIndexRows(mIndex, later).Add(key);
      HBSerialKey<9> first;
      if (DBRidListIter(later).GetFirstRid(first)) later.Remove(first);
      result.OrRids(later);
    }
    mIndex.Get(key);
  }
  return 0;
}

// From each value that fails it goes on at the next one that may match.
DBError DBFinderByIndex::FindTimes(DBAbstractRidList& result, Task& task) {
  DBTimeRegex const& pattern = mFinder.GetTimeRegex();
  DBDataType const type = mField.GetDataType();
  DBIndexRows rows(mIndex, result);
  mIndex.Get(DBMetaTree::KNullEntry);
  HBKey<255> key;
  bool hasKey = mIndex.GetNext(key) != HBPosition::kNoNode;
  while (hasKey && key.Compare(DBMetaTree::KInvalidEntry) < 0) {
    if (!task.Continue()) return task.GetError();
    HBKey<255> place = key;
    DateTime value;
    if (DBDateTimeKey::Get(key, value) == DateTime::kAsTyped) {
      int part = 0;
      int const step = pattern.Test(value, type, part);
      if (step == 0) {
        rows.Add(key);
      } else {
        if (!pattern.NextCandidate(value, type, step, part)) return 0;
        DBDateTimeKey const candidate(value, false);
        if (candidate.Compare(key) > 0) place = candidate;
      }
    }
    bool const isThere = mIndex.Get(place) != HBPosition::kNoNode;
    if (isThere && !(place == key)) {
      key = place;
    } else {
      hasKey = mIndex.GetNext(key) != HBPosition::kNoNode;
    }
  }
  return 0;
}

// Both indexes leap to where the other one stands.
DBError DBFinderByIndex::FindShared(DBAbstractRidList& result, Task& task) {
  HBPosition other(mFinder.mIndexFilter);
  DBIndexRows rows(mIndex, result);
  HBKey<255> here = DBMetaTree::KNullEntry;
  HBKey<255> there = DBMetaTree::KNullEntry;
  auto const next = [](HBPosition& index, HBKey<255>& key) {
    index.Get(key);
    return index.GetNext(key) != HBPosition::kNoNode && key.Compare(DBMetaTree::KInvalidEntry) < 0;
  };
  auto const leap = [&](HBPosition& index, HBKey<255>& key, HBKey<255> const& to) {
    key = to;
    return index.Get(to) != HBPosition::kNoNode || next(index, key);
  };
  bool hasBoth = next(mIndex, here) && next(other, there);
  while (hasBoth) {
    if (!task.Continue()) return task.GetError();
    int const order = here.Compare(there);
    if (order == 0) {
      rows.Add(here);
      hasBoth = next(mIndex, here) && next(other, there);
    } else {
      hasBoth = order < 0 ? leap(mIndex, here, there) : leap(other, there, here);
    }
  }
  return 0;
}

}  // namespace Velmar
