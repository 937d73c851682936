#pragma once

#include <map>
#include <set>
#include <utility>
#include <vector>

#include "HBKey.h"

namespace Velmar {

class DBCalc;
class DBCalcFormula;
class DBField;
class DBFieldSpec;
class DBFileUser;
class DBSortSpec;

// Which fields the engine reads for a login: those that it may see, and those that something reads which it may use: rules,
// relationships, calculations, and what its changes enter and check. It holds as long as rights and definitions stay, and any
// thread may ask it.
class NeededFields {
public:
  explicit NeededFields(DBFileUser& fileUser);  // whoever has his turn

  // Of a record that the login may see, or of one that is hidden from it.
  bool Has(HBSerialKey<5> const& table, HBSerialKey<5> const& field, bool isSeen) const;
  bool HasAll(HBSerialKey<5> const& table) const { return mWholeTables.contains(table); }
  // Whether some records of a table may be hidden, and their own values decide about that. A rule that reads anything else may
  // give another answer at any time, and all of them count as seen.
  bool HidesRecords(HBSerialKey<5> const& table) const { return mJudgedTables.contains(table); }
  // Whether a field that the login may change, or one of another file, takes the values of this one alone.
  // `second` tells the order of the values; KUnknown: they are in their own.
  bool IsListed(HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                HBSerialKey<5> const& second) const {
    return mListed.contains({{table, field}, second});
  }

  // Whether a rule has one answer for a record, and the login of the file user, until the record changes.
  static bool IsSteady(DBFileUser& fileUser, DBCalcFormula const* rule, int depth = 0);

private:
  // From which records a field is read: those that the login sees, or all of them, as the engine does for itself.
  enum Reach : std::uint8_t { kNone, kSeen, kAll };
  using Place = std::pair<HBSerialKey<5>, HBSerialKey<5>>;  // table and field

  void AddVisible();
  void AddRules();
  void AddRelationships(DBFileUser& fileUser);
  void AddChanges(HBSerialKey<5> const& table);
  void AddOtherFiles();
  void AddOrder(DBFileUser& fileUser, DBSortSpec const& order);
  void AddList(HBAbstractKey const& valueList);
  void NoteListOf(DBFileUser& fileUser, DBField const& field);
  void NoteList(DBFileUser& fileUser, HBAbstractKey const& valueList);
  Place Find(DBFileUser& fileUser, DBFieldSpec const& field) const;
  void Add(HBSerialKey<5> const& table, HBSerialKey<5> const& field, Reach reach);
  void Add(DBFileUser& fileUser, DBFieldSpec const& field, Reach reach);
  void Follow(Place const& place, Reach reach);
  void Read(DBCalcFormula const* formula, Place const& own, Reach reach);
  void Read(DBCalc const& formula, HBSerialKey<5> const& context, Place const& own, Reach reach);
  void Finish();
  std::vector<HBSerialKey<5>> GetTables() const;

  DBFileUser& mFileUser;
  std::map<Place, Reach> mFields;
  std::vector<Place> mOpen;  // to be followed
  std::set<HBSerialKey<5>> mFunctions;
  Reach mAnything = kNone;  // a formula names fields while it runs
  std::set<HBSerialKey<5>> mWholeTables;
  std::set<HBSerialKey<5>> mJudgedTables;
  std::set<std::pair<Place, HBSerialKey<5>>> mListed;
};

}  // namespace Velmar
