#pragma once

#include <algorithm>
#include <map>

#include "DBDependencyList.h"
#include "DBRecordCursor.h"
#include "vaultine/schema/DBDepend.h"

namespace Velmar {

class DBTransaction;

// Brings the fields of a record up to date with each other: what a change of one field, or of the whole
// record, calls for. It works in the order that the schema has found.
class DBDependents {
public:
  enum Flags : unsigned {
    kOnCreate = 0x01,
    kOnModify = 0x02,
    kKeepNumbers = 0x04,  // that the record has: a refused commit has given them out, or a statement
    kAllRepetitions = 0x10,
    kKeepsLookups = 0x20,  // nobody has entered anything, and the price of a former day stays
    kOnlyGlobals = 0x40,   // calculations that a table has once, and that read nothing of its records
  };

  explicit DBDependents(DBRecordCursor& cursor) : mCursor(cursor), mTable(cursor.GetTableProxy()) {}
  virtual ~DBDependents() = default;
  // Whoever hears of a change may take the cursor to another set or table. True: it ends by itself with what is under way.
  bool Leave() noexcept { return mIsLeft = mWorks != 0; }

  // While a transaction gets changes that belong together, such as a value and what follows from it, or all that a statement writes. Who is
  // asked meanwhile may save the session, and has a part of them there, which can only be given up.
  class Half {
  public:
    explicit Half(DBTransaction& transaction) noexcept;
    ~Half() { --mCount; }
    Half(Half const&) = delete;
    Half& operator=(Half const&) = delete;

  private:
    int& mCount;
  };

  // After a field was written: what is only calculated waits. The error is that of a host, or of a source, who was lost before all could
  // be looked up. A host does that with the commit; without one the record lacks it until the field is written again.
  DBError Follow(DBTransaction& transaction, DBHeldRow& held, DBFieldSpec const& written);
  // After an import has written one. It may never ask for what follows, but no results stay that are those of former values.
  static void LeaveToCommit(DBHeldRow& held);
  // The same of a value that the table has only once.
  void FollowGlobal(DBTransaction& transaction, DBFieldSpec const& written);
  // A former value, for whoever takes back what he has written and may be refused himself: it needs neither the record's host nor room on
  // the disk. He also sees to what follows from it.
  static void PutBack(DBRecordCursor const& record, DBHeldRow& held, DBFieldSpec const& place, DBData& value,
                      DBDataType type);
  // These wait then, as if what they read had changed.
  static void CalculateAnew(DBRecordCursor const& record, DBHeldRow& held,
                            std::vector<HBSerialKey<5>> const& calculations);
  // A copy has the same former results as the record that it is made of.
  static void LeaveCopyToCommit(DBRecordCursor const& copy, DBHeldRow& held, DBHeldRow const& original);
  // Of a value that is about to be written. Where a lost host has kept them from being known, the former results would pass for new ones.
  DBError FindFollowers(HBAbstractKey const& field, bool& hasAny);

  // The list of a field, or KCreation, KCreationPure or KModification. Only a number that can't be had now stops
  // it, because somebody else changes its field (303), or its host is lost.
  DBError Eval(DBTransaction& transaction, HBAbstractKey const& list, unsigned flags,
               std::int16_t repetition);
  static bool IsOfGlobals(DBField const& field);  // a calculation as kOnlyGlobals means it

protected:
  DBRecordCursor& mCursor;
  DBTableProxy& mTable;  // also once the cursor is elsewhere
  struct Dependent {
    DBDepend::DBTriggerRec trigger;
    std::unique_ptr<DBField> field;
    bool waits = false;    // a calculation that is made when somebody asks for it, or with the commit
    bool isGiven = false;  // by an import
  };
  bool AddDependent(std::vector<Dependent>& dependents, DBDepend::DBTriggerRec const& trigger) const;
  DBError Eval(DBTransaction& transaction, std::vector<Dependent> const& dependents, unsigned flags,
               std::int16_t repetition);

private:
  class Entry;
  std::unique_ptr<DBRecordCursor> mSpare;  // for the next entry

  class Work {
  public:
    explicit Work(DBDependents& dependents) noexcept : mDependents(dependents) { ++mDependents.mWorks; }
    ~Work() {
      if (--mDependents.mWorks != 0) return;
      mDependents.mFormerLists.clear();
      if (mDependents.mIsLeft) delete &mDependents;
    }
    Work(Work const&) = delete;
    Work& operator=(Work const&) = delete;

  private:
    DBDependents& mDependents;
  };
  int mWorks = 0;
  bool mIsLeft = false;
  std::uint32_t mSchemaVersion = 0;
  using Way = std::pair<HBSerialKey<5>, HBSerialKey<5>>;
  struct List {
    std::vector<Dependent> dependents;
    std::vector<DBDepend::DBTriggerRec> unstored;  // have no value in the record, but users who look at it
    bool isCalculatedOnly = true;
    std::vector<HBSerialKey<5>> deciding;  // about related records
    // On which these do so: as many as there are pairs of occurrences, and read only for somebody who is told of them.
    std::vector<Way> ways;
  };
  static void AddWays(std::vector<Way>& ways, HBPosition& origins);
  // The same in another file that shows the table. Found before anybody is told, who may take the cursor elsewhere.
  struct Elsewhere {
    std::shared_ptr<DBRowSet> set;
    std::vector<Way> ways;
  };
  Elsewhere FindElsewhere(DBTransaction const& transaction, HBAbstractKey const& field,
                          List const& list) const;
  // After a change of a field in one record, or in all.
  void NotifyRelations(DBTransaction const& transaction, HBAbstractKey const& field,
                       HBSerialKey<9> const* row, Elsewhere const& elsewhere);
  void LoadWays(List& list) const;
  List& LoadList(HBAbstractKey const& list);
  void NotifyUnstored(DBTransaction& transaction, List const& list, std::int16_t repetition,
                      HBSerialKey<9> const* row) const;
  std::map<std::uint64_t, List> mLists;             // by the bytes of their keys, which are short
  std::multimap<std::uint64_t, List> mFormerLists;  // of which somebody may still be told
};

// What follows from several fields together: those whose definitions have changed, or into which an import writes. That may take hours, and
// others edit definitions meanwhile.
class DBTempDependents : private DBDependents {
public:
  // `entersAnew`: also into the fields themselves, whatever they have.
  DBTempDependents(DBRecordCursor& cursor, std::vector<HBSerialKey<5>> changed, bool entersAnew = false)
      : DBDependents(cursor), mChanged(std::move(changed)), mEntersAnew(entersAnew) {}
  using DBDependents::Leave;
  bool HasDependencies() { return !Load().empty(); }
  std::vector<HBSerialKey<5>> const& GetChanged() const noexcept { return mChanged; }
  bool EntersChanges() const noexcept {
    return std::find(mChanged.begin(), mChanged.end(), HBSerialKey<5>(KModification)) != mChanged.end();
  }
  // Without kOnModify only what is calculated or looked up: the moment of a record's creation stays.
  DBError Eval(DBTransaction& transaction, unsigned flags = 0) {
    return DBDependents::Eval(transaction, Load(), flags | kAllRepetitions, 1);
  }

private:
  std::vector<Dependent> const& Load();
  bool IsGiven(DBField const& field) const;
  std::vector<HBSerialKey<5>> const mChanged;
  bool const mEntersAnew;
  std::vector<Dependent> mDependents;
  std::int64_t mVersion = -1;  // of the schema; -1: not read yet
};

}  // namespace Velmar
