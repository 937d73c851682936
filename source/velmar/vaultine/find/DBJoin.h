#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "DBFinder.h"
#include "DBQueryProgram.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

class DBCursor;
class DBRecordCursor;
class DBRelatedSet;

// The way over one relationship: from rows of one occurrence to all rows of its neighbour that are related to
// any of them, which the user may see.
class DBJoin {
public:
  DBJoin(DBFileUser& fileUser, DBRelationWay::Step const& step) : mFileUser(fileUser), mStep(step) {}
  // 103: the relationship compares nothing. 1: cancelled.
  DBError Find(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  // All the way from a record, or a request, to those of its related set.
  static DBError FindRelated(DBRelatedSet const& set, DBCursor const& parent, DBAbstractRidList& result);
  // Over one relationship from given rows to those that the user may see, or to all. 103: there is none.
  static DBError FindVisible(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                             DBAbstractRidList& rows, DBAbstractRidList& result, Task& task) {
    return FindNeighbours(fileUser, from, to, rows, result, task, false);
  }
  // The same on the way back: to those of whose related rows some are given.
  // With candidates no others are wanted: the answer may lack those, but need not.
  static DBError FindBack(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                          DBAbstractRidList& rows, DBAbstractRidList& result, Task& task,
                          DBAbstractRidList* candidates);
  // Whether the host of both tables can follow the relationship back by itself, as their user sees them. Then these are the instructions
  // for it, from rows at one node of a program to those at another one.
  bool CanHostFollow() const;
  void AddTo(DBProgramPosition& program, HBAbstractKey const& rows, HBAbstractKey const& answer) const;
  // Whether rows there always lead back to those that have led to them. Not where values are compared in another form on
  // the way back, or an empty one counts.
  static bool LeadsBack(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to);
  static DBError FindAll(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                         DBAbstractRidList& rows, DBAbstractRidList& result);
  // The same for records that go with given ones: both sides agree on that, or nobody else has the number.
  // 200: nobody says which, and the user may see none of them.
  static DBError FindDeletedWith(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                                 DBAbstractRidList& rows, DBAbstractRidList& result);
  // All rows of a table that are related to projected ones, as far as the user may see them; see
  // DBQueryProgram. 102: a match field is missing; 9: he may not read one.
  static DBError FindProjected(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                               HBSerialKey<5> const& table, HBPosition& projected, DBAbstractRidList& result);
  // The row that has the next lower or higher value in the first field that no row has like the first projected one; it has the
  // fields before that like it. Where some row has all of them the answer is 0, and no row. 401: there is none.
  static DBError LookupProjected(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                                 HBSerialKey<5> const& table, HBPosition& projected, bool upwards,
                                 HBSerialKey<9>& row);

  // As DBQueryProgram::LocalProjection does, with the access flags of a cursor on the table.
  static DBError Project(DBRecordCursor record, std::vector<DBFieldSpec> const& specs,
                         std::vector<DBJoinFieldInfo> const& infos, DBAbstractRidList& rows,
                         HBPosition& position, HBAbstractKey const& key, BloomFilter* filter = nullptr,
                         bool addToFilter = false);

  // Whether an index entry stands for a value by which rows can be related.
  static bool IsMatchable(std::string_view key) noexcept;

private:
  using Predicate = DBRelationWay::Predicate;
  using Keys = std::vector<std::string>;  // in their order
  // What a match field has. Where the key of a text would be cut, the text itself stands for it.
  struct Given {
    Keys keys;
    std::vector<unistring> longTexts;
    bool IsEmpty() const noexcept { return keys.empty() && longTexts.empty(); }
    void Clear() noexcept {
      keys.clear();
      longTexts.clear();
    }
  };
  // Each once, as the language of a wanted field compares them.
  using LongTexts = std::set<unistring, std::function<bool(unistring const&, unistring const&)>>;
  static LongTexts MakeLongTexts(DBField const& field);

  class MatchKeys;
  class Destinations;
  class Projection;
  struct Few;
  struct FewMatch;
  static DBError FindNeighbours(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                                DBAbstractRidList& rows, DBAbstractRidList& result, Task& task,
                                bool isUnrestricted);
  std::uint32_t GetSchemaVersion() const;
  bool IsOutdated(std::uint32_t version) const;
  DBError FindOnce(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  DBError FindLoss() const;
  static DBError FindBackBy(DBFileUser& fileUser, DBRelationWay::Step& step, std::size_t first,
                            DBAbstractRidList& rows, DBAbstractRidList& result, Task& task,
                            DBAbstractRidList* candidates);
  bool IsMutual(Predicate const& predicate) const;  // it finds the same rows on the way back
  static bool AreAlike(DBField const& wanted, DBField const& given);
  bool AreAlike(Predicate const& predicate) const;
  bool AreAllAlike() const;
  bool FindsAllBack() const;
  static bool TakeUnlike(DBFileUser& fileUser, DBRelationWay::Step const& step, DBRelationWay::Step& equal);
  static DBError PruneStrangers(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                                DBAbstractRidList& rows, DBAbstractRidList& related);
  DBError FindLeading(DBAbstractRidList& result, DBAbstractRidList& rows, DBAbstractRidList& wanted,
                      Task& task);
  DBError KeepOrphans(DBAbstractRidList& strangers, DBAbstractRidList& wanted, Task& task);
  static DBError MakeStep(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                          HBSerialKey<5> const& table, DBRelationWay::Step& step);
  bool ReadProjected(HBPosition& projected, HBKey<255>& row, std::vector<Given>& given) const;
  bool IsHidden() const;
  bool IsAllSeen() const;
  void PruneMoved(DBAbstractRidList& rows) const;
  bool CanProject() const;
  bool CanHostFind() const;
  bool ShouldAskHost() const;
  bool HasHostGivenRows() const;
  struct Projected {
    std::vector<DBFieldSpec> specs;
    std::vector<DBJoinFieldInfo> infos;
  };
  Projected GetProjected() const;
  HBPosition AddProjection(DBProgramPosition& program, HBAbstractKey const& rows,
                           HBAbstractKey const& answer) const;
  void AddJoin(DBProgramPosition& program, HBAbstractKey const& projected, HBAbstractKey const& answer) const;
  DBError AskHost(DBAbstractRidList& result, DBAbstractRidList& rows) const;
  DBError FindWithHost(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  bool CanHostProject(DBAbstractRidList& rows) const;
  bool ShouldAskForValues(DBAbstractRidList& rows) const;
  using RowReader = std::function<void(HBSerialKey<9> const& row, std::vector<Given>& values)>;
  DBError AddFilter(HBPosition& instruction, DBAbstractRidList& wanted) const;
  DBError ReadEachOfHost(DBAbstractRidList& rows, DBAbstractRidList* wanted, RowReader const& read) const;
  DBError FindByValuesOfHost(DBAbstractRidList& result, DBAbstractRidList& rows) const;
  bool FindFew(DBAbstractRidList& result, DBRecordCursor const& record, DBError& error);
  bool FindByIndex(DBAbstractRidList& result, FewMatch& match);
  bool KeepMatching(DBAbstractRidList& result, Few& few, FewMatch const& known);
  DBError FindOfRequest(DBAbstractRidList& result, DBCursor const& request, Task& task);
  DBRecordCursor MakeGivenCursor() const;
  DBError FindEqual(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  static bool FindInIndex(DBAbstractRidList& found, Keys const& keys, DBField& field, Task& task,
                          DBError& error);
  DBError FindKeys(DBAbstractRidList& result, Keys& keys, Predicate const& predicate, Task& task);
  DBError FindTogether(DBAbstractRidList& result, Task& task);
  DBError FindRowByRow(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  DBError AddTogether(DBAbstractRidList& result, std::vector<Given> const& given, Task& task);
  enum Side { kWanted, kGiven };
  template <class Action>
  DBError ReadEach(DBAbstractRidList& rows, Side side, Task& task, Action const& action,
                   DBAbstractRidList* wanted = nullptr) const;
  DBError FindNearest(HBSerialKey<9>& row, DBAbstractRidList& candidates, HBSerialKey<5> const& field,
                      Given const& given, bool upwards, Task& task);
  bool FindRangeInSource(DBAbstractRidList& found, std::vector<Given> const& given) const;
  DBError AddRelated(DBAbstractRidList& result, std::vector<Given> const& given, Task& task);
  DBError FindPredicate(DBAbstractRidList& result, DBAbstractRidList& base, Predicate const& predicate,
                        Given const& given, Task& task);
  DBError AddMatches(DBAbstractRidList& result, DBAbstractRidList& base, Predicate const& predicate,
                     HBKey<220> const& key, unistring const* text, Task& task);
  DBError AddMatches(DBAbstractRidList& result, DBAbstractRidList& base, Predicate const& predicate,
                     unistring const& text, Task& task);

  DBFileUser& mFileUser;
  DBRelationWay::Step const& mStep;
  bool mIsUnrestricted = false;        // nothing is hidden from its user
  std::uint16_t mGivenFlags = 0;       // with which the given rows are read, as for what is to be entered
  std::int16_t mRepetition = 0;        // of the given fields; 0: all
  std::size_t mFirst = 0;              // the comparison that leaves the fewest rows, as far as that is known
  DBAbstractRidList* mBase = nullptr;  // else all rows of the wanted table
  DBAbstractRidList* mCandidates = nullptr;   // all that its user is interested in, if he knows
  std::vector<unistring> mTexts;              // an external source looks for these instead of keys
  std::vector<std::vector<Given>> mTogether;  // are looked for at the end
  std::unordered_set<std::string> mKnown;     // values whose related rows are in the result already
};

}  // namespace Velmar
