#pragma once

#include <map>
#include <set>
#include <utility>

#include "DBFieldSpec.h"

namespace Velmar {

class DBCalcFormula;
class DBFileUser;
class DBTableProxy;

// Whether values stay the same until a record, a global value, a definition or a right in their file changes, though they are made
// whenever somebody reads them. Where that isn't certain the answer is no.
class SteadyValues {
public:
  explicit SteadyValues(DBFileUser& fileUser) noexcept : mFileUser(fileUser) {}
  // Of the records of a table, which is named as their formulas know it.
  bool Have(HBSerialKey<5> const& table, DBFieldSpec const& read);
  // Which records of a table the user may see.
  bool HaveRows(HBSerialKey<5> const& table);
  // How often any of that has changed, but for rights.
  std::uint64_t CountChanges() const;
  // The fields of tables that all this was made of.
  using Fields = std::map<HBSerialKey<5>, std::set<HBSerialKey<5>>>;
  Fields const& GetFields() const noexcept { return mStored; }
  // How many of these changes left such fields as they were.
  std::uint64_t CountOthers(Fields const& fields) const;
  // How many changes of a table, as its GetDataVersion() counts them, left what lies in these fields as it was: its user has entered
  // something elsewhere.
  static std::uint64_t CountOthers(DBTableProxy& table, std::set<HBSerialKey<5>> const& fields);

private:
  bool HasWay(HBSerialKey<5> const& from, HBSerialKey<5> const& to);
  bool HasFormula(DBCalcFormula const* formula);

  DBFileUser& mFileUser;
  Fields mStored;
  std::set<std::pair<HBSerialKey<5>, HBSerialKey<5>>> mWays;
  std::set<std::pair<HBSerialKey<5>, HBSerialKey<5>>> mFields;  // those that are followed already
};

}  // namespace Velmar
