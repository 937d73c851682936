#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "DBField.h"

namespace Velmar {

class DBCalc;

// All of which a value is made whenever somebody reads it: records of other tables, also by way of their calculations, global values
// and variables. What formulas find by its name isn't known.
class DBFieldSources {
public:
  DBFieldSources(DBFileUser& fileUser, DBFieldSpec const& read) {
    Add(fileUser, read.GetTableKey(), read.GetFieldKey());
  }
  DBFieldSources(DBFileUser& fileUser, DBCalcFormula const& formula);
  // Whether it may be another one when somebody sets a variable.
  bool MayReadVariables();
  // Another number when records have changed, in the tables that are known by then, but for those of external sources.
  std::uint64_t CountRecordChanges() const;
  // The values of those that are known by then, for comparison with former ones.
  std::string GetVariables() const;
  // Whether there may be others, which only a text or a plug-in names.
  bool MayReadAnyVariable() const noexcept { return mFindsByName || mCallsPlugin; }
  // Whether the formula names fields only when it is evaluated.
  bool FindsByName() const noexcept { return mFindsByName; }
  // Whether the formula makes an id that nobody else has, by Get(UUID).
  bool MakesId() const noexcept { return mMakesId; }
  // Whether a part of a formula, unless it is a field, has the same result for a record until its operands, the login or a definition
  // change.
  static bool IsSteady(DBCalc const& node);

protected:
  void Add(DBFileUser& names, HBAbstractKey const& table, HBAbstractKey const& field);
  void FollowFormula(DBField const& field);
  // To the records of other tables. Adds what tells whether these ways are others by now.
  void FollowWays(DBField const& field, std::string& changes);

  // By the names of these files.
  std::vector<std::pair<DBFileUser*, DBFieldSpec>> mFields;
  std::vector<std::pair<DBFileUser*, unistring>> mVariables;
  bool mFindsByName = false;
  bool mCallsPlugin = false;
  bool mMakesId = false;

private:
  struct Calls;
  void Follow(DBFileUser& names, std::string_view polish, Calls& calls);
};

}  // namespace Velmar
