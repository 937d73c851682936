#pragma once

#include "DBFinder.h"
#include "vaultine/index/DBIndexEntries.h"

namespace Velmar {

class DBTableProxy;

// Finds rows by an index of their field.
class DBFinderByIndex {
public:
  DBFinderByIndex(DBFinder const& finder, DBFileUser& fileUser, DBField const& field,
                  HBPosition& index) noexcept
      : mFinder(finder), mFileUser(fileUser), mField(field), mIndex(index) {}
  DBError Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task);

  // On the list of a kind, which is built when it may be. False: there is none, and rows must be read.
  static bool Open(HBPosition& index, DBField& field, DBIndexTree::IndexKind kind);
  // Adds the records that it has by another value than this user's transactions have given them; whether there are any.
  static bool GetChangedRows(DBAbstractRidList& rows, DBTableProxy& table, DBField const& field);

private:
  DBError FindAll(DBAbstractRidList& result, DBAbstractRidList& base, Task& task);
  DBError CorrectHeldRows(DBAbstractRidList& rows, DBAbstractRidList& base, Task& task);
  template <class Walk>
  DBError ReadInOnePiece(DBAbstractRidList& result, Task& task, Walk&& walk, bool readsRecords = false);
  // Those rows whose entries pass a test.
  template <class Test>
  DBError AddEntries(DBAbstractRidList& result, DBIndexEntries& entries, Task& task, Test&& test);
  DBError FindRange(DBAbstractRidList& result, Task& task);
  DBError AddCutValues(DBAbstractRidList& result, HBAbstractKey const& key, Task& task);
  DBError FindFragment(DBAbstractRidList& result, Task& task);
  template <class IsOfTexts>
  DBError AddShared(DBAbstractRidList& result, DBAbstractRidList& texts, Task& task, IsOfTexts&& isOfTexts);
  DBError FindDuplicates(DBAbstractRidList& result, Task& task);
  DBError FindTimes(DBAbstractRidList& result, Task& task);
  DBError FindShared(DBAbstractRidList& result, Task& task);

  DBFinder const& mFinder;
  // A few rows are looked at sooner than very many entries.
  std::size_t mMostEntries = SIZE_MAX;
  bool mHasTooMany = false;
  DBFileUser& mFileUser;
  DBField const& mField;
  HBPosition& mIndex;
};

}  // namespace Velmar
