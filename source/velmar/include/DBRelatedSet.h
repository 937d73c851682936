#pragma once

#include <atomic>
#include <optional>

#include "DBRecordCursor.h"
#include "DBRecordSet.h"

namespace Velmar {

class DBFilterCalc;
class DBRelationWay;

// The records of one occurrence that are related to one record of another, however long the way is. They are
// looked for when the set is made, and again when the record, the tables on the way or the schema have
// changed since. Few of them stay in memory; many lie in the temporary file of their user, where the next set of
// the same record finds them.
// A find request has such records, too: those that are related to what it looks for in its match fields.
class VELMAR_EXPORT DBRelatedSet : public DBRecordSet {
public:
  // With a repetition only that one of the record's match fields counts, otherwise all. 103: no way leads
  // there; 1: cancelled.
  static std::shared_ptr<DBRelatedSet> Create(DBCursor const& parent, HBSerialKey<5> const& related,
                                              std::int16_t repetition = 0, DBError* error = nullptr);
  // With an order other than the relationship's, and with a formula that each record must satisfy; either may be null.
  // The formula reads the fields of both, and is asked again whenever somebody makes the set.
  static std::shared_ptr<DBRelatedSet> Create(DBCursor const& parent, HBSerialKey<5> const& related,
                                              DBSortSpec const* order, DBFilterCalc const* filter,
                                              std::int16_t repetition = 0, DBError* error = nullptr);
  ~DBRelatedSet() override;
  DBCursor const& GetParent() const noexcept { return *mParent; }
  std::int16_t GetParentRepetition() const noexcept { return mRepetition; }
  // Whether its user sees all records: the engine itself, or somebody with full access.
  bool IsUnrestricted() const noexcept { return mIsUnrestricted; }
  bool IsCustomSortOrder() const noexcept { return mOwnOrder.has_value(); }
  DBFilterCalc const* GetFilterCalc() const noexcept { return mFilter.get(); }
  DBRelationWay const* GetWay() const noexcept { return mWay.get(); }  // null: none leads to its records

  bool IsMasterSet() const override { return false; }
  DBAbstractRidList& GetRowIdList() const override;
  void AddRow(DBRow const& row) override;
  using DBRecordSet::AddRow;
  // Whether the relationship lets users make records here.
  bool CanCreateRelated() const;
  DBError Refresh(bool force = false);
  void FlushToDisk() override;

  // What somebody has worked out of the values of all its records, by a name below KSummary. A large set keeps it with its rows,
  // until any of them or of their values change.
  static bool HasLargeSets() noexcept { return sHasLargeSets.load(std::memory_order_relaxed); }
  bool GetResult(HBAbstractKey const& name, FixPt& number);
  void KeepResult(HBAbstractKey const& name, FixPt const& number);

  // Finds lie above records, and hand in what looks for the rows of a set's record.
  using Finder = DBError (*)(DBRelatedSet const& set, DBCursor const& parent, DBAbstractRidList& rows);
  static void Install(Finder finder) noexcept { sFinder = finder; }

private:
  DBRelatedSet(DBCursor const& parent, HBSerialKey<5> const& related, HBAbstractKey const& key,
               std::int16_t repetition, bool isUnrestricted);
  class Rows;
  std::string GetVersion(DBCursor const& parent) const;
  DBError Refresh(DBCursor const& parent, bool force);
  DBError ApplyClientOnlyFilterCalc(DBCursor const& parent);
  bool LoadRows(std::string const& version);
  void StoreRows();
  bool IsLimitedByOthers() const;
  void SortByRelation();
  void StoreOrder() override {}

  static Finder sFinder;
  static inline std::atomic<bool> sHasLargeSets{false};
  std::unique_ptr<DBCursor> const mParent;
  std::shared_ptr<DBRelationWay const> mWay;
  std::unique_ptr<Rows> mRows;
  std::string mVersion;  // by which the rows were found; empty before that
  std::int16_t const mRepetition;
  bool const mIsUnrestricted;
  std::optional<DBSortSpec> mOwnOrder;
  std::unique_ptr<DBFilterCalc> mFilter;
};

}  // namespace Velmar
