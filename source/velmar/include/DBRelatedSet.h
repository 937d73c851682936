#pragma once

#include <atomic>
#include <optional>

#include "DBRecordCursor.h"
#include "DBRecordSet.h"
#include "support/Task.h"

namespace Velmar {

class DBFilterCalc;
class DBRelationWay;
class RowSetThread;

// The records of one occurrence that are related to one record of another, however long the way is. They are
// looked for when the set is made, and again when the record, the tables on the way or the schema have
// changed since. Few of them stay in memory; many lie in the temporary file of their user, where the next set of
// the same record finds them.
// A find request has such records, too: those that are related to what it looks for in its match fields.
//
// Whoever asks for the same records shares the set, and so do formulas. Who sorts it, takes rows out or has them filtered (DBQuery) has
// it to himself from then on: the others get another one, and he asks for news by Refresh, which gives it the usual order. Who wants to
// change its list itself copies the set into a DBResultSet before.
class VELMAR_EXPORT DBRelatedSet : public DBRecordSet {
public:
  static constexpr std::uint16_t kAcceptsDeferred = 0x4000;  // DBCursor has the other access flags

  // With a repetition only that one of the record's match fields counts, otherwise all. 103: no way leads
  // there; 1: cancelled.
  static std::shared_ptr<DBRelatedSet> Create(DBCursor const& parent, HBSerialKey<5> const& related,
                                              std::int16_t repetition = 0, DBError* error = nullptr);
  // With an order other than the relationship's, and with a formula that each record must satisfy; either may be null.
  // The formula reads the fields of both, and is asked again whenever somebody makes the set.
  //
  // A cursor with the access flag kAcceptsDeferred does not wait for what takes long: after some milliseconds the error is 7100, and
  // the set goes on by itself as long as somebody holds it. Its rows are there when it is no longer deferred, and whoever asks
  // for it again gets them. The session tells `progress` how far it is, and once more when it is done, in ProcessFunctions. There
  // DBFileUser::OnDataChange hears of the parent, too, for who shows fields of the first one.
  // What only the session itself can find is found at once: all while it changes records, and filtered or limited ones. So is what another
  // cursor is walking.
  static std::shared_ptr<DBRelatedSet> Create(DBCursor const& parent, HBSerialKey<5> const& related,
                                              DBSortSpec const* order, DBFilterCalc const* filter,
                                              std::int16_t repetition = 0, DBError* error = nullptr,
                                              TaskHandler::UpdateFunction const& progress = {});
  ~DBRelatedSet() override;
  // Whether a row is known to be related to the parent's, or to one on the way there: some set has it at present.
  static bool IsCached(DBCursor const& parent, HBSerialKey<5> const& related, HBSerialKey<9> const& row);
  DBCursor const& GetParent() const noexcept { return *mParent; }
  std::int16_t GetParentRepetition() const noexcept { return mRepetition; }
  // Whether its user sees all records: the engine itself, or somebody with full access.
  bool IsUnrestricted() const noexcept { return mIsUnrestricted; }
  bool IsCustomSortOrder() const noexcept { return mOwnOrder.has_value(); }
  DBFilterCalc const* GetFilterCalc() const noexcept { return mFilter.get(); }
  DBRelationWay const* GetWay() const noexcept { return mWay.get(); }  // null: none leads to its records

  bool IsMasterSet() const override { return false; }
  bool IsPrivateRowSet() const override { return mIsPrivate; }
  void BecomePrivate() override { mIsPrivate = true; }
  DBAbstractRidList& GetRowIdList() const override;
  void AddRow(DBRow const& row) override;
  void AddRow(DBRow const& row, DBRow const& place) override;
  bool RemoveRow(DBRow const& row) override;
  // Whether the relationship lets users make records here.
  bool CanCreateRelated() const;
  DBError Refresh(bool force = false);
  void FlushToDisk() override;

  // What somebody has worked out of the values of all its records, by a name below KSummary. A large set keeps it with its rows,
  // until any of them or of their values change.
  static bool HasLargeSets() noexcept { return sHasLargeSets.load(std::memory_order_relaxed); }
  bool GetResult(HBAbstractKey const& name, FixPt& number);
  void KeepResult(HBAbstractKey const& name, FixPt const& number);

  // Whether it is still at work, see Create. Its rows are there from the first of these calls on that finds them done. All are
  // for the thread that works with the session.
  bool IsDeferred() { return !WaitForDeferredThread(0); }
  bool WaitForDeferredThread(std::uint32_t milliseconds);  // whether it is done
  // Waits until it is done, or ends that: then the set has no rows until somebody makes it again. A task shows how far it is,
  // and ends it when its user wants to stop.
  void StopDeferredSetup(bool terminate, Task* task = nullptr);
  std::shared_ptr<TaskHandler> GetDeferredTaskHandler() const;  // null when it is done

  // Finds lie above records, and hand in what looks for the rows of a set's record.
  using Finder = DBError (*)(DBRelatedSet const& set, DBCursor const& parent, DBAbstractRidList& rows);
  static void Install(Finder finder) noexcept { sFinder = finder; }

private:
  DBRelatedSet(DBCursor const& parent, HBSerialKey<5> const& related, HBAbstractKey const& key,
               std::int16_t repetition, bool isUnrestricted);
  class Rows;
  std::string GetVersion(DBCursor const& parent) const;
  // With somebody to tell of progress, who may be an empty function, 7100 means that it has been deferred.
  using Progress = TaskHandler::UpdateFunction;
  DBError Refresh(DBCursor const& parent, bool force, Progress const* progress = nullptr);
  DBError AwaitSetup(bool accepts);
  bool MayFindElsewhere(DBCursor const& parent) const;
  bool MaySupplyValues(DBCursor const& parent) const;
  bool Defer(DBCursor const* parent, std::string const& version, Progress const& progress);
  void TellOfParent();
  void TakeDeferredRows();
  DBError FindRows(DBCursor const& parent, std::string& version);
  void Keep(std::string version, bool forLater);  // with its rows, for the next set of the record
  DBError ApplyClientOnlyFilterCalc(DBCursor const& parent);
  bool LoadRows(std::string const& version);
  void StoreRows();
  bool IsLimitedByOthers() const;
  DBSortSpec const* GetWantedOrder() const;
  void SortByRelation();
  void SortBy(DBSortSpec const& order);
  std::uint64_t CountAllChanges() const;
  bool HasOutdatedOrder() const;
  void StoreOrder() override {}
  std::shared_ptr<DBSortTree> TakeSortedRows(DBAbstractRidList& rows, std::string const& version) override;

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
  std::shared_ptr<RowSetThread> mSetup;   // at work, or done and not looked at yet
  std::shared_ptr<RowSetThread> mSorter;  // has an order that nobody has asked for yet
  int mDeferrals = 0;                     // in a row
  bool mSortsByOthers = false;            // by what its records don't hold themselves
  bool mSortsByVariables = false;         // and perhaps by these
  bool mIsPrivate = false;
  std::uint64_t mAllChanges = 0;  // when it was sorted so
};

}  // namespace Velmar
