/*
 * Answers a finder's condition from the entries of an index. Find has FindAll gather rows by the
 * finder's kind, narrows them to the base, and then corrects the rows that this user's own
 * transactions hold. Walks over many entries go through ReadInOnePiece, which repeats them when
 * records have changed meanwhile. Where an entry tells less than the value itself, as with cut
 * keys or lines of a text, DBFinderByRows reads the records of the rows in question. The walks
 * that go through AddEntries give up past mMostEntries and set mHasTooMany, which sends Find to
 * the records or, for an optional condition, back to the base.
 */
#include "vaultine/find/DBFinderByIndex.h"

#include <algorithm>
#include <string>
#include <vector>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBMetaTree.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "HBSupplier.h"
#include "support/Task.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/find/DBFinderByRows.h"
#include "vaultine/find/DBTimeRegex.h"
#include "vaultine/find/HeldKeys.h"
#include "vaultine/index/DBIndexRows.h"
#include "vaultine/records/MissedValues.h"

namespace Velmar {

namespace {

std::string_view GetBytes(HBAbstractKey const& key) noexcept { return DBFinderByRows::GetBytes(key); }

// The rows that several entries of an index have.
class RowsOfSeveral {
public:
  explicit RowsOfSeveral(DBFileUser const& fileUser)
      : mFileUser(fileUser), mSeen(fileUser), mSeenAgain(fileUser) {}
  // Entries that list all their rows are gathered and merged once there are 1048576 rows or more;
  // each of the others is merged at once through a list of its own.
  void Add(DBIndexEntries const& entry) {
    constexpr std::size_t kAtOnce = 1 << 20;
    if (!entry.HasAllRows()) {
      DBTempRidList rows(mFileUser);
      entry.AddRowsTo(rows);
      return Add(rows);
    }
    mRows.insert(mRows.end(), entry.GetRows().begin(), entry.GetRows().end());
    if (mRows.size() >= kAtOnce) AddRows();
  }
  // To be called before HasAnyOf, which would otherwise miss rows still waiting in mRows.
  bool Finish() {  // whether there are any
    AddRows();
    return !mSeenAgain.IsClear();
  }
  bool HasAnyOf(DBIndexEntries const& entry) {
    if (entry.HasAllRows()) {
      return std::any_of(entry.GetRows().begin(), entry.GetRows().end(),
                         [this](std::uint64_t row) { return mSeenAgain.IsSet(HBSerialKey<9>(row)); });
    }
    DBTempRidList rows(mFileUser);
    entry.AddRowsTo(rows);
    rows.AndRids(mSeenAgain);
    return !rows.IsClear();
  }

private:
  void Add(DBAbstractRidList& rows) {
    DBTempRidList again(mFileUser);
    // Compared before mSeen takes the new rows, or each of them would count as seen again. Entries
    // with rows 1, 2 and then 2, 3 leave 2 in mSeenAgain.
    again.AndRids(mSeen, rows);
    mSeenAgain.OrRids(again);
    mSeen.OrRids(rows);
  }
  void AddRows() {
    DBTempRidList rows(mFileUser);
    rows.Add(mRows);
    // A list holds a row once, so a smaller count shows that entries within this batch share rows:
    // 4, 7, 4 make a list of 2, and sorting brings both 4s together where adjacent_find meets
    // them.
    if (static_cast<std::size_t>(rows.GetCount()) != mRows.size()) {
      std::sort(mRows.begin(), mRows.end());
      for (auto row = mRows.begin(); (row = std::adjacent_find(row, mRows.end())) != mRows.end(); ++row)
        mSeenAgain.Add(HBSerialKey<9>(*row));
    }
    mRows.clear();
    Add(rows);
  }

  DBFileUser const& mFileUser;
  DBTempRidList mSeen;
  DBTempRidList mSeenAgain;
  std::vector<std::uint64_t> mRows;  // of entries that have a few
};

}  // namespace

// False covers both an index that lacks entries and one that can't be opened; DBFinder::Find then
// goes on without it.
bool DBFinderByIndex::Open(HBPosition& index, DBField& field, DBIndexTree::IndexKind kind) {
  DBFileUser& fileUser = field.GetFileUser();
  bool const lacksEntries =
      MissedValues::MayMiss(fileUser) &&
      MissedValues::Has(fileUser.GetTableProxy(field.GetBaseTableKey()), HBSerialKey<5>(field.GetKey()));
  return !lacksEntries && !DBIndexTree::IsLate(field) && DBIndexTree::Open(index, field, kind) == 0;
}

// The index may know rows that this user's transactions have deleted, so the base always has its say.
DBError DBFinderByIndex::Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) {
  constexpr std::int64_t kFewRows = 100000;
  constexpr std::size_t kEntriesForARow = 8;
  // The limit grows with the candidates, as many entries for few of them cost more than reading
  // their records: 100 candidates allow (100 + 8) * 8 = 864 entries, and an empty base still
  // allows 64. From 100000 candidates on, mMostEntries stays as it was.
  if (std::int64_t const count = base.GetCount(); count < kFewRows)
    mMostEntries = (static_cast<std::size_t>(count) + 8) * kEntriesForARow;
  DBTempRidList found(mFileUser);
  DBError error = FindAll(found, base, task);
  if (mHasTooMany && mFinder.HasOptions(DBFinder::kIsOptional)) {
    result.Copy(base);
    return error;
  }
  // The walk was broken off, so `found` is incomplete and the records are asked from the start.
  if (mHasTooMany && error == 0) return DBFinderByRows(mFinder, mFileUser, mField).Find(result, base, task);
  bool const takesOthers =
      mFinder.mKind == DBFinder::kNotIndexMatch || mFinder.mKind == DBFinder::kIndexNotFilter;
  if (takesOthers) {
    // For these kinds the walk has gathered the rows that are not wanted, and what else the base
    // has is the answer.
    found.InvertRids(base);
  } else {
    found.AndRids(base);
  }
  bool const comparesRows =
      mFinder.mKind == DBFinder::kFindDuplicates || mFinder.mKind == DBFinder::kFindDupsMinusFirst;
  // Duplicates are left out, as one row's value alone doesn't settle them. DBFinder::Find reads
  // records for them when the table has held rows.
  if (error == 0 && !comparesRows) error = CorrectHeldRows(found, base, task);
  result.Take(found);
  return error;
}

// It has records as they were before this user's transactions. Mostly these have changed something else.
bool DBFinderByIndex::GetChangedRows(DBAbstractRidList& rows, DBTableProxy& table, DBField const& field) {
  // With one value to a record in a table that isn't foreign, rows held for a change in some other
  // field can be left out, since their entries still hold.
  bool const tellsChanges = field.GetMaxRepetitions() == 1 && !table.IsForeignTable();
  HBSerialKey<7> const key = field.GetKey();
  return table.GetHeldRows(rows, tellsChanges ? &key : nullptr);
}

DBError DBFinderByIndex::CorrectHeldRows(DBAbstractRidList& rows, DBAbstractRidList& base, Task& task) {
  DBTempRidList held(mFileUser);
  DBTableProxy& table = mFileUser.GetTableProxy(mFinder.mField.GetTableKey());
  bool const isOfValue = mFinder.mKind == DBFinder::kIndexMatch &&
                         mFinder.IndexKindNeeded() == DBIndexTree::kByValue &&
                         !(mFinder.mBegin == DBMetaTree::KNullEntry);
  if (isOfValue) {
    std::string const key(GetBytes(mFinder.mBegin));
    HeldKeys::AddRows(held, table, mField, {&key, 1}, rows);
  } else {
    GetChangedRows(held, table, mField);
  }
  if (held.IsClear()) return 0;
  // Rows outside the base can't be in the answer, so their records needn't be read.
  held.AndRids(base);
  DBTempRidList found(mFileUser);
  DBError const error = DBFinderByRows(mFinder, mFileUser, mField).Find(found, held, task);
  // All held rows leave the index's answer first, then those that match as they are now come in.
  // If the index gave 3 and 5, the held rows are 5 and 8, and just 8 matches, the answer is 3 and
  // 8.
  rows.PruneRids(held);
  rows.OrRids(found);
  return error;
}

DBError DBFinderByIndex::FindAll(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) {
  switch (mFinder.mKind) {
    case DBFinder::kIndexMatch:
    case DBFinder::kNotIndexMatch: {
      DBIndexEntries::AddRowsTo(result, mIndex, mFinder.mBegin);
      // Under the entry for nothing, a condition on a single repetition isn't settled by the
      // index, so the candidates' records have to tell. Any other match is a single entry, which
      // needs no repeated walk.
      if (!(mFinder.mBegin == DBMetaTree::KNullEntry) || mFinder.mScope != kFindRepetition) return 0;
      DBTempRidList candidates(mFileUser);
      candidates.Copy(result);
      candidates.AndRids(base);
      return DBFinderByRows(mFinder, mFileUser, mField).FindNothing(result, candidates, task);
    }
    case DBFinder::kIndexRange:
      return FindRange(result, task);
    case DBFinder::kIndexScan:
      return ReadInOnePiece(result, task, [&](Task& each) { return FindFragment(result, each); });
    case DBFinder::kFindDuplicates:
    case DBFinder::kFindDupsMinusFirst:
      return ReadInOnePiece(
          result, task, [&](Task& each) { return FindDuplicates(result, each); }, true);
    case DBFinder::kDateTimeMatch:
      return ReadInOnePiece(result, task, [&](Task& each) { return FindTimes(result, each); });
    case DBFinder::kIndexFilter:
      return ReadInOnePiece(result, task, [&](Task& each) { return FindShared(result, each); });
    case DBFinder::kIndexNotFilter: {
      DBError const error =
          ReadInOnePiece(result, task, [&](Task& each) { return FindShared(result, each); });
      // Find inverts this list, so rows without a value are put in to be kept out of the answer:
      // with a base of 1, 2, 3, where 1 has a shared value and 3 has none, 2 is left.
      DBIndexEntries::AddRowsTo(result, mIndex, DBMetaTree::KNullEntry);  // nothing is never another value
      return error;
    }
    // DBFinder::Find answers patterns and row ids from the records, so these kinds don't come here
    // from it.
    default:
      return 0;
  }
}

// While a walk goes from entry to entry, a commit may bring a record from where it has not been yet to where it has been:
// then it would miss a record that matches all the time. So it is repeated, at last with the file for itself.
template <class Walk>
DBError DBFinderByIndex::ReadInOnePiece(DBAbstractRidList& result, Task& task, Walk&& walk,
                                        bool readsRecords) {
  constexpr int kAttempts = 3;
  DBFile const* const file = mField.GetFileUser().GetMainFile();
  DBError error;
  for (int i = 0; i < kAttempts; ++i) {
    // Read before the walk: if it is the same afterwards, the walk was undisturbed and its answer
    // holds. Each attempt clears the result, so that no row of a disturbed walk stays in it.
    std::uint32_t const stamp = file->GetRecordStamp();
    result.Clear();
    error = walk(task);
    if (error != 0 || file->GetRecordStamp() == stamp) return error;
  }
  if (readsRecords)
    return error;  // who does may have to wait for others, and then must not keep them waiting
  Task quiet(0, Task::kNotCancellable, 0, 0, nullptr);  // nobody is asked anything meanwhile
  FileLock const lock(file);
  HBSupplier::OnlyLooking const looking;  // an index that a guest's copy has lost counts as dropped
  result.Clear();
  return walk(quiet);
}

template <class Test>
DBError DBFinderByIndex::AddEntries(DBAbstractRidList& result, DBIndexEntries& entries, Task& task,
                                    Test&& test) {
  DBIndexRows rows(result);
  mHasTooMany = false;
  for (std::size_t count = 0; entries.Next() && task.Continue(); ++count) {
    // With a limit of 64, the 65th entry ends the walk. That returns 0 like a success, so callers
    // have to look at mHasTooMany. It is reset above because a walk may be repeated.
    mHasTooMany = count == mMostEntries;
    if (mHasTooMany) return 0;
    if (test(entries.GetKey())) rows.Add(entries);
  }
  rows.Finish();
  return task.GetError();
}

// --- Ranges ------------------------------------------------------------------------------------------------

DBError DBFinderByIndex::FindRange(DBAbstractRidList& result, Task& task) {
  int const order = mFinder.mBegin.Compare(mFinder.mEnd);
  if (order > 0) return 0;
  // Texts on either side of a bound may share its key once that is cut. So the entry is kept out
  // of the walk, whatever the options say, and AddCutValues has the texts themselves compared.
  bool const cutBegin = mFinder.mBeginText && DBFinderByRows::MayBeCut(mFinder.mBegin);
  bool const cutEnd = mFinder.mEndText && DBFinderByRows::MayBeCut(mFinder.mEnd);
  bool const hasBegin = mFinder.HasOptions(DBFinder::kIncludeBegin) && !cutBegin;
  bool const hasEnd = mFinder.HasOptions(DBFinder::kIncludeEnd) && !cutEnd;
  DBError error = ReadInOnePiece(result, task, [&](Task& each) {
    DBIndexEntries entries(mIndex);
    // Equal bounds name one entry, so a single flag has to serve for both ends.
    entries.SetRange({mFinder.mBegin, hasBegin}, {mFinder.mEnd, order == 0 ? hasBegin : hasEnd});
    return AddEntries(result, entries, each, [](HBAbstractKey const&) { return true; });
  });
  // Find won't use these rows, so reading records for the cut bounds would be in vain.
  if (mHasTooMany) return error;
  if (cutBegin && error == 0) error = AddCutValues(result, mFinder.mBegin, task);
  if (cutEnd && error == 0 && order != 0) error = AddCutValues(result, mFinder.mEnd, task);
  return error;
}

DBError DBFinderByIndex::AddCutValues(DBAbstractRidList& result, HBAbstractKey const& key, Task& task) {
  DBTempRidList candidates(mFileUser);
  DBTempRidList found(mFileUser);
  DBIndexEntries::AddRowsTo(candidates, mIndex, key);
  DBError const error = DBFinderByRows(mFinder, mFileUser, mField).FindByTexts(found, candidates, task);
  result.OrRids(found);
  return error;
}

// --- Walks over all entries --------------------------------------------------------------------------------

DBError DBFinderByIndex::FindFragment(DBAbstractRidList& result, Task& task) {
  // A fragment may stand anywhere in a value, so the order of the entries is no help and they are
  // tested one after the other. An empty fragment is found in each of them.
  std::string_view const fragment = GetBytes(mFinder.mBegin);
  DBIndexEntries entries(mIndex);
  DBError const error = AddEntries(result, entries, task, [&](HBAbstractKey const& key) {
    return GetBytes(key).find(fragment) != std::string_view::npos;
  });
  // These rows are added untested, so with this option the answer may hold some that lack the
  // fragment.
  if (mFinder.HasOptions(DBFinder::kIncludeTooLong))
    DBIndexEntries::AddRowsTo(result, mIndex, DBMetaTree::KTooLongEntry);
  return error;
}

// The values that several rows have. `texts` gets the rows of those that an entry doesn't tell whole.
template <class IsOfTexts>
DBError DBFinderByIndex::AddShared(DBAbstractRidList& result, DBAbstractRidList& texts, Task& task,
                                   IsOfTexts&& isOfTexts) {
  // FindDuplicates may call this twice with the same lists, and the second walk sorts the rows
  // differently.
  result.Clear();
  texts.Clear();
  DBIndexRows rows(result);
  DBIndexRows rowsOfTexts(texts);
  for (DBIndexEntries entries(mIndex); entries.Next() && task.Continue();) {
    // Asked before the rows are counted, because isOfTexts may gather entries as well: a text of
    // two lines has to be noticed even if one of the lines occurs nowhere else.
    bool const isPart = isOfTexts(entries) || DBFinderByRows::MayBeCut(entries.GetKey());
    if (entries.CountRows() < 2) continue;
    if (isPart) {
      rowsOfTexts.Add(entries);
    } else if (mFinder.mKind == DBFinder::kFindDuplicates) {
      rows.Add(entries);
    } else if (entries.HasAllRows()) {
      // For kFindDupsMinusFirst the first row of each value stays out: 3, 8, 9 gives 8, 9.
      rows.Add(entries.GetRows().subspan(1));
    } else {
      // The same for an entry that doesn't list its rows: they go into a list of their own, which
      // then loses its first.
      DBTempRidList later(mFileUser);
      entries.AddRowsTo(later);
      HBSerialKey<9> first;
      if (DBRidListIter(later).NextRid(first)) later.Remove(first);
      result.OrRids(later);
    }
  }
  rows.Finish();
  rowsOfTexts.Finish();
  return task.GetError();
}

// An entry is a line of a text, or how a long one begins: whoever shares that may still have another text.
DBError DBFinderByIndex::FindDuplicates(DBAbstractRidList& result, Task& task) {
  // The first walk sorts shared entries as if each told a whole value, and notes the rows that
  // have several lines. If there are such rows, a second walk moves the shared entries that have
  // any of them to `texts`. A field without lines, or a search by word, does with one walk.
  bool const hasLines = mField.GetDataType() == kDataText && mFinder.mScope != kFindWord;
  RowsOfSeveral ofLines(mFileUser);
  DBTempRidList texts(mFileUser);
  DBError error = AddShared(result, texts, task, [&](DBIndexEntries const& entry) {
    if (hasLines) ofLines.Add(entry);
    return false;
  });
  if (error == 0 && ofLines.Finish())
    error =
        AddShared(result, texts, task, [&](DBIndexEntries const& entry) { return ofLines.HasAnyOf(entry); });
  if (error != 0 || texts.IsClear()) return error;
  DBTempRidList found(mFileUser);
  // What the entries couldn't settle is compared by the records, and joins the rows found above.
  error = DBFinderByRows(mFinder, mFileUser, mField).FindDuplicates(found, texts, task);
  result.OrRids(found);
  return error;
}

// From each value that fails it goes on at the next one that may match.
DBError DBFinderByIndex::FindTimes(DBAbstractRidList& result, Task& task) {
  DBTimeRegex const& pattern = mFinder.GetTimeRegex();
  DBDataType const type = mField.GetDataType();
  DBIndexEntries entries(mIndex);
  DBIndexRows rows(result);
  for (bool isThere = entries.Next(); isThere && task.Continue();) {
    DateTime value;
    int part = 0;
    // An entry that isn't a time as typed gets step 0 and is passed over without being added.
    bool const isValue = DBDateTimeKey::Get(entries.GetKey(), value) == DateTime::kAsTyped;
    int const step = isValue ? pattern.Test(value, type, part) : 0;
    if (step != 0) {
      // NextCandidate moves `value` on to the next time that may match; when there is none, the
      // remaining entries needn't be read.
      if (!pattern.NextCandidate(value, type, step, part)) break;
      DBDateTimeKey const candidate(value, false);
      // A leap has to lead forward. A candidate that isn't beyond this entry would hold the walk
      // in place, so the next entry is taken instead.
      if (candidate.Compare(entries.GetKey()) > 0) {
        isThere = entries.SkipTo(candidate);
        continue;
      }
    } else if (isValue) {
      rows.Add(entries);
    }
    isThere = entries.Next();
  }
  rows.Finish();
  return task.GetError();
}

// Both indexes leap to where the other one stands.
DBError DBFinderByIndex::FindShared(DBAbstractRidList& result, Task& task) {
  DBIndexEntries here(mIndex);
  DBIndexEntries there(mFinder.mIndexFilter);
  DBIndexRows rows(result);
  // With 1, 4, 9 here and 4, 5, 9 there, this index leaps from 1 to 4, which is shared; then 9
  // meets 5, the other leaps to 9, and that is shared too. Once either has no more entries,
  // nothing further can be shared. The rows come from this index alone.
  for (bool hasBoth = here.Next() && there.Next(); hasBoth && task.Continue();) {
    int const order = here.GetKey().Compare(there.GetKey());
    if (order == 0) {
      rows.Add(here);
      hasBoth = here.Next() && there.Next();
    } else {
      hasBoth = order < 0 ? here.SkipTo(there.GetKey()) : there.SkipTo(here.GetKey());
    }
  }
  rows.Finish();
  return task.GetError();
}

}  // namespace Velmar
