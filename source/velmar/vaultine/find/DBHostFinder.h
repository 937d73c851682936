#pragma once

#include <vector>

#include "DBFinder.h"

namespace Velmar {

class DBProgramPosition;
class DBTableProxy;

// Criteria on a table of a file that another process shares. Where its host would have to send many records or an index for them,
// it is asked which rows satisfy them. What it doesn't know this machine adds: rows that the user's transactions have changed.
class DBHostFinder {
public:
  DBHostFinder(DBFileUser& fileUser, HBSerialKey<5> const& table);

  // Takes those criteria that the host is to look for, and out of the list those that need nothing else. False: none.
  bool Take(std::vector<DBFinder*>& finders);
  // The same for who has the host work on the table in any case. False: it can't look for all of them.
  bool TakeAll(std::vector<DBFinder*> const& finders);
  // All that were taken must hold. 100 and others: see DBHost; whatever the host refuses can be found here.
  DBError Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) const;
  // Leaves those rows of a table that the user may see. Where a formula decides about each, its host looks at them.
  static void FilterByAccess(DBFileUser& fileUser, HBSerialKey<5> const& table, DBAbstractRidList& rows);
  // The instruction for it. The rows are answered at a node of the program; with `base` only those of the table's part.
  void AddTo(DBProgramPosition& program, HBAbstractKey const& answer, DBAbstractRidList* base,
             HBAbstractKey const& firstRecords = KNull) const;

private:
  static bool IsCut(DBFinder const& finder) noexcept;
  bool MayTake(DBFinder const& finder) const;
  bool ShouldTake(DBFinder const& finder) const;
  // Adds the records that the host may have looked at as they no longer are; whether there are any.
  bool GetChangedRows(DBAbstractRidList& rows) const;
  DBError FindHere(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) const;
  // The first records may come along with the answer.
  DBError Ask(DBAbstractRidList& result, DBAbstractRidList& base, bool takesRecords) const;

  DBFileUser& mFileUser;
  DBTableProxy& mProxy;
  std::vector<DBFinder*> mFinders;
};

}  // namespace Velmar
