#include "vaultine/records/DBSummary.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <optional>
#include <unordered_set>
#include <utility>

#include "DBDataArg.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRowData.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DBSortTree.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/StopWatch.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/calc/DBBuiltins.h"
#include "vaultine/calc/DBOccurrence.h"
#include "vaultine/calc/DBSums.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBMoment.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBSortKeys.h"
#include "vaultine/schema/DBFormerRows.h"

namespace Velmar {

namespace {

using SummaryDef = DBField::SummaryDef;

// Some records that stand side by side in the order of a set.
struct Places {
  std::shared_ptr<DBSortTree const> order;
  std::int64_t first = 0;
  std::int64_t end = 0;
  bool isSure = true;  // else others have changed records meanwhile, and these may stand elsewhere
};

void AddMissing(std::vector<std::uint64_t>& rows, std::vector<std::uint64_t> const& all) {
  std::unordered_set<std::uint64_t> const placed(rows.begin(), rows.end());
  std::copy_if(all.begin(), all.end(), std::back_inserter(rows),
               [&](std::uint64_t each) { return !placed.contains(each); });
}

}  // namespace

std::uint16_t DBSummary::FindLevel(DBRowSet const& set, DBFileUser const& names, DBFieldSpec const& field) {
  DBSortSpec const& spec = set.GetSortSpec();
  return &names == &set.GetFileUser() ? spec.FindEntryLevel(field)
                                      : spec.FindEntryLevelByBaseTable(set.GetFileUser(), names, field);
}

// What the values of some records come to.
class DBSummary::Totals {
public:
  explicit Totals(SummaryDef const& summary) : mSummary(summary) {}

  void Add(DBData const& value, FixPt const& weight) {
    if (mSummary.type == SummaryDef::kList) {
      if (!mList.IsEmpty()) AppendWhole(mList, u'\r');
      AppendWhole(mList, value.GetAsText());
      return;
    }
    FixPt const& number = value.GetAsNumber();
    if (mSummary.type == SummaryDef::kCount)
      mValues += value.GetNativeType() == kDataNumber ? !number.IsNaN() : value.IsValid();
    if (!DBSums::IsUsable(number)) return;
    if (IsWeighted()) {
      mSums.Add(weight);
      mSums.AddProduct(number, weight);
    } else if (mSummary.type == SummaryDef::kDeviation) {
      mSums.AddWithSquare(number);
    } else {
      mSums.Add(number);
    }
    if (!mLeast || number < *mLeast) mLeast = number;
    if (!mMost || number > *mMost) mMost = number;
  }
  bool IsWeighted() const noexcept {
    return mSummary.type == SummaryDef::kAverage && mSummary.HasFlags(SummaryDef::kAuxiliary);
  }
  FixPt const& GetSum() const noexcept { return mSums.GetSum(); }
  Text const& GetList() const noexcept { return mList; }

  DBError GetNumber(FixPt& result) const {
    result = FixPt(0);
    result.SetExtraPrecision(DBDataArg::kGuardDigits);
    if (mSummary.type == SummaryDef::kCount) {
      result = FixPt(mValues);
      return 0;
    }
    if (mSummary.type == SummaryDef::kValueCount) {
      result = FixPt(mSums.GetCount());
      return 0;
    }
    if (mSums.GetCount() == 0) {
      result.SetEmpty();
      return 0;
    }
    switch (mSummary.type) {
      case SummaryDef::kAverage:
        if (!IsWeighted()) return mSums.GetAverage(result);
        if (!mSums.GetSum().IsZero()) return mSums.GetProducts().Divide(mSums.GetSum(), result);
        result.SetEmpty();  // the weights say nothing
        return 0;
      case SummaryDef::kMinimum:
        result = *mLeast;
        return 0;
      case SummaryDef::kMaximum:
        result = *mMost;
        return 0;
      case SummaryDef::kDeviation:
        return mSums.GetDeviation(mSummary.HasFlags(SummaryDef::kAuxiliary), result);
      default:
        result = mSums.GetSum();
        result.SetExtraPrecision(DBDataArg::kGuardDigits);
        return 0;
    }
  }

private:
  SummaryDef const& mSummary;
  DBSums mSums;  // of the values, or of their weights
  std::int64_t mValues = 0;
  std::optional<FixPt> mLeast;
  std::optional<FixPt> mMost;
  Text mList;
};

class DBSummary::Computation {
public:
  Computation(DBRecordCursor const& cursor, DBFieldSpec const& spec, SummaryDef const& summary,
              int attempt = 0)
      : mAttempt(attempt),
        mSummary(summary),
        mTarget(cursor),
        mRow(cursor),
        mSpec(FindField(summary.field, spec)),
        mField(CatalogOf(cursor, mSpec), mSpec.GetFieldKey()),
        mWeightSpec(FindField(summary.auxiliary, spec)),
        mReader(mRow),
        mColumn(mReader.AddField(mField)) {
    // Who asks may go from group to group, or from record to record as they were made. His walk is not that of the set.
    mRow.SetTraversalMode(false);
    mRow.SetTraversalLevels(0, 0xFFFF);
    bool const isOne = mField.GetMaxRepetitions() == 1 || summary.HasFlags(SummaryDef::kEachRepetition);
    mRepetition = isOne ? spec.GetRepetition() : std::int16_t{0};
    if (!summary.NeedsAuxField()) return;
    mWeight.emplace(CatalogOf(cursor, mWeightSpec), mWeightSpec.GetFieldKey());
    mWeightColumn = mReader.AddField(*mWeight);
  }

  // Others have changed records meanwhile, and what it comes to is half of a commit.
  bool MustBeginAgain() { return !mMoment.End() && mAttempt < DBMoment::kAttempts; }

  // The same, known before the end.
  bool IsOver() const noexcept {
    DBFormerRows const* const former = DBCursorValues::GetFormerRows(mRow);
    return mAttempt < DBMoment::kAttempts && former && !former->IsWhole();
  }

  // Whether the values can change only with the records of this table, and are the same for whoever reads the set.
  bool IsSteady() const {
    // A weight may be that of a related record.
    auto const isStored = [&](DBField const& field, DBFieldSpec const& defined) {
      HBSerialKey<5> const& table = defined.GetTableKey();
      return field.GetFieldType() != DBField::kSummary && field.GetAccessLevel() >= DBField::kReadOnly &&
             !field.HasAnyOfOptions(DBField::kUnstored | DBField::kGlobal) &&
             (table == KUnknown ||
              DBSortKeys::AreOwn(mTarget.GetAliasFileUser(), table, mTarget.GetTableAliasKey()));
    };
    DBFileUser const& fileUser = mTarget.GetRecordFileUser();
    return isStored(mField, mSummary.field) && (!mWeight || isStored(*mWeight, mSummary.auxiliary)) &&
           (fileUser.HasGlobalAccess() ||
            DBAccess(fileUser, mTarget.GetTableProxy().GetTableKey()).GetRowAccessLevel(DBAccess::kView) ==
                DBAccess::kAllRows);
  }

  // Whether they can change with other records of the file, too, or are those that its user sees, but with nothing else. A guest hears
  // of changes in other tables only when he asks for them.
  bool IsSteadyInFile(SteadyValues& values) const {
    DBFileUser const& fileUser = mTarget.GetRecordFileUser();
    DBFileUser::AllAccess const why = fileUser.GetAllAccess(mTarget.GetAccessFlags());
    bool const isOwnView = why == DBFileUser::kNotAll || why == DBFileUser::kFullAccessSet;
    HBSerialKey<5> const& table = mTarget.GetTableAliasKey();
    auto const isSteady = [&](DBFieldSpec const& spec, DBField const& field) {
      return field.GetAccessLevel() >= DBField::kReadOnly && !field.HasOptions(DBField::kGlobal) &&
             values.Have(table, spec);
    };
    return isOwnView && &mTarget.GetAliasFileUser() == &fileUser &&
           !mTarget.HasAccessFlag(DBCursor::kInFile) && values.HaveRows(table) && isSteady(mSpec, mField) &&
           (!mWeight || isSteady(mWeightSpec, *mWeight)) &&
           (!fileUser.IsRemote() || values.GetFields().size() == 1);
  }

  void AddUsedFields(std::set<HBSerialKey<5>>& fields) const {
    fields.insert(mSpec.GetFieldKey());
    if (mWeight) fields.insert(mWeightSpec.GetFieldKey());
  }

  // The level at which the set is sorted by the second field; 0: it isn't.
  std::uint16_t GetAuxiliaryLevel() const {
    DBRowSet const& set = *mTarget.GetRowSet();
    if (set.GetRowOrder() == DBRowSet::kUnsorted) return 0;
    // A formula may know the record by another occurrence than the order.
    if (mSummary.auxiliary.GetTableKey() == KUnknown) {
      DBFieldSpec own = mWeightSpec;
      own.SetTableKey(set.GetTableKey());
      if (std::uint16_t const level = set.GetSortSpec().FindEntryLevel(own); level != 0) return level;
    }
    return FindLevel(set, mTarget.GetAliasFileUser(), mWeightSpec);
  }

  // The group of the cursor's record; no places when the order doesn't tell.
  Places FindGroup(std::uint16_t level) const {
    DBRowSet& set = *mTarget.GetRowSet();
    if (level == kGrand || level == kRecord) return {};
    std::shared_ptr<DBSortTree const> const order = set.GetOrderOfValues();
    if (!order) return {};
    std::int64_t const place = order->Find(mTarget.GetRowKey());
    if (place == 0) return {};
    std::int64_t const next = order->GetNextGroup(place, level);
    return {order, order->GetGroupBegin(place, level), next != 0 ? next : order->GetCount() + 1};
  }

  // All records of the group to which the cursor's belongs. `note` gets each of them, behind its values.
  template <class Note>
  DBError AddGroup(std::uint16_t level, Totals& totals, Note&& note) {
    Places const places = FindGroupAtMoment(level);
    mNeedsOrder = mSummary.type == SummaryDef::kList || (level != kGrand && level != kRecord);
    // As all others are read, too: somebody may have put it into another group since.
    mRow.Set(mTarget.GetRowKey());
    SetGroup(mRow, places.order && places.isSure ? kGrand : level);
    return Walk(
        [&](DBRecordCursor const& row) {
          if (!IsInGroup(row)) return true;
          AddRecord(row, totals);
          note(row.GetRowKey().GetValue());
          return true;
        },
        places);
  }
  DBError AddTarget(Totals& totals) {
    AddRecord(mTarget, totals);
    return mLoss;
  }

  // Tells what the records come to up to each of them, in groups that begin anew.
  template <class Tell>
  DBError AddRunning(std::uint16_t restartLevel, Tell&& tell) {
    std::optional<Totals> totals;
    return Walk([&](DBRecordCursor const& row) {
      // A set may still have records that others deleted or hid. They belong to no group, and end none.
      if (!totals || (restartLevel != 0 && !IsInGroup(row) && row.RowExists() && row.IsReadable())) {
        totals.emplace(mSummary);
        SetGroup(row, restartLevel);
      }
      AddRecord(row, *totals);
      return tell(row, *totals);
    });
  }
  void SetGroup(DBRecordCursor const& row, std::uint16_t level) {
    mGroup.clear();
    DBRowSet const& set = *row.GetRowSet();
    if (level == kGrand || level == kRecord || set.GetRowOrder() == DBRowSet::kUnsorted) return;
    mLevel = level;
    Grouping const grouping(*row.GetRowSet(), level);
    DBOccurrence const ofOrder(&row, &set.GetFileUser(), set.GetTableKey());  // a formula may have another
    auto const& entries = set.GetSortSpec().GetEntries();
    if (!mOrder) mOrder.emplace(*row.GetRowSet(), set.GetSortSpec());
    for (std::size_t i = 0; i + level <= entries.size(); ++i) {
      Part& part = mGroup.emplace_back(row, entries[i].GetFieldSpec());
      part.isReadable = part.Read(row, part.value);
    }
  }
  bool IsInGroup(DBRecordCursor const& row) const {
    if (mGroup.empty()) return true;
    DBRowSet& set = *row.GetRowSet();
    Grouping const grouping(set, mLevel);
    DBOccurrence const ofOrder(&row, &set.GetFileUser(), set.GetTableKey());
    for (std::size_t i = 0; i < mGroup.size(); ++i) {
      Part const& part = mGroup[i];
      DBTempDataPtr value;
      bool const isReadable = part.Read(row, *value);
      if (!mOrder->AreInOneGroup(i, isReadable ? value.get() : nullptr,
                                 part.isReadable ? &part.value : nullptr))
        return false;
    }
    return true;
  }

private:
  // Tells groups of a level apart.
  class Grouping {
  public:
    Grouping(DBRowSet& set, std::uint16_t level) noexcept
        : mSet(set), mFormer(std::exchange(set.mGroupingLevel, level)) {}
    ~Grouping() { mSet.mGroupingLevel = mFormer; }
    Grouping(Grouping const&) = delete;
    Grouping& operator=(Grouping const&) = delete;

  private:
    DBRowSet& mSet;
    std::uint16_t const mFormer;
  };

  // A value by which records are grouped.
  struct Part {
    Part(DBRecordCursor const& row, DBFieldSpec const& place)
        : spec(place), field(CatalogOf(row, place), place.GetFieldKey()) {}
    // False for a field of another table where that has no record. A record that is there may have no value.
    bool Read(DBRecordCursor const& row, DBData& result) const {
      DBError const error = row.GetData(result, spec, field);
      if (error == kErrorMissing) result.Clear(field.GetDataType());
      return error == 0 || error == kErrorMissing;
    }
    DBFieldSpec const spec;
    DBField const field;
    DBData value;
    bool isReadable = false;
  };

  // Definitions leave out the occurrence: it is that of the summary.
  static DBFieldSpec FindField(DBFieldSpec field, DBFieldSpec const& summary) {
    if (field.GetTableKey() == KUnknown) field.SetTableKey(summary.GetTableKey());
    field.SetRepetition(1);
    return field;
  }
  static DBFieldCatalog& CatalogOf(DBRecordCursor const& cursor, DBFieldSpec const& spec) {
    return cursor.GetAliasFileUser().GetTableProxy(spec.GetTableKey()).GetFieldCatalog();
  }

  std::vector<std::uint64_t> ListRows(Places const& places) {
    std::vector<std::uint64_t> rows;
    HBSerialKey<9> row;
    for (std::int64_t place = places.first; place < places.end && places.order->GetRow(place, row); ++place)
      rows.push_back(row.GetValue());
    DBFormerRows const* const former = DBCursorValues::GetFormerRows(mRow);
    DBRowSet const& set = *mRow.GetRowSet();
    bool const hasAll = set.IsMasterSet();
    if (places.order && places.isSure) return rows;
    if (places.order) {
      std::vector<std::uint64_t> changed;
      former->AddTo(changed);
      std::erase_if(changed, [&](std::uint64_t each) {
        return !hasAll && !set.GetRowIdList().IsSet(HBSerialKey<9>(each));
      });
      AddMissing(rows, changed);
      return rows;
    }
    bool const isSorted = set.GetRowOrder() != DBRowSet::kUnsorted;
    auto const walk = [&] {
      std::vector<std::uint64_t> walked;
      mRow.GetBegin();
      mRow.BeginIteration();
      while (mRow.GetNext()) walked.push_back(mRow.GetRowKey().GetValue());
      mRow.EndIteration();
      return walked;
    };
    if (isSorted && hasAll) {
      DBRidListIter all(set.GetRowIdList());
      while (all.NextRid(row)) rows.push_back(row.GetValue());
    } else {
      rows = walk();
    }
    if (former && hasAll) {  // some may have gone since
      former->Follow(true);
      former->AddTo(rows);
      std::sort(rows.begin(), rows.end());
      rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    }
    if (!isSorted || !hasAll || !mNeedsOrder) return rows;
    // The order lacks those of which the set hasn't heard yet. They will stand at its end.
    std::vector<std::uint64_t> ordered = walk();
    AddMissing(ordered, rows);
    return ordered;
  }

  void BeginMoment() {
    if (std::exchange(mHasBegun, true)) return;
    mMoment.Add(mRow);
    mMoment.Begin(mAttempt);
  }
  // Where somebody has changed records since the moment began, their values tell whether they belong to the group.
  Places FindGroupAtMoment(std::uint16_t level) {
    BeginMoment();
    Places places = FindGroup(level);
    DBFormerRows const* const former = DBCursorValues::GetFormerRows(mRow);
    if (!places.order || !former) return places;
    former->Follow(former->IsAtHost());
    places.isSure = !former->HasAny();
    return places.isSure || !former->Find(mTarget.GetRowKey().GetValue()) ? std::move(places) : Places();
  }

  // Through all records of the set, or those that stand at some places, as they are at one moment: nobody's commit counts by half.
  template <class Visit>
  DBError Walk(Visit&& visit, Places const& places = {}) {
    constexpr std::size_t kFewRows = 200;
    // Whoever has stopped a sum still sees the records that a rule shows him by theirs.
    bool const isEnabled = mTarget.GetRecordFileUser().GetSession().GetSummariesEnabled();
    if (!isEnabled && !DBSessionInfo::Get().ruleOf) return kErrorCancelled;
    BeginMoment();
    StopWatch const stop;
    std::vector<std::uint64_t> const rows = ListRows(places);
    std::optional<Task> task;
    if (rows.size() > kFewRows)
      task.emplace(kAddingUp, Task::kCancellable, 0, static_cast<std::int64_t>(rows.size()));
    if (task) task->Begin();
    mReader.ExpectAtOnce(rows);
    for (std::uint64_t const row : rows) {
      mReader.SetRow(row);
      if (IsOver() || !visit(mRow)) break;
      if (mLoss != 0) return mLoss;
      if (task && !task->ContinueIncrement(1)) return kErrorCancelled;
    }
    return stop.HasStopped() ? DBError(kErrorCancelled) : GetLoss(mTarget.GetTableProxy());
  }

  DBError Read(DBRecordCursor const& row, DBData& value, DBFieldSpec const& spec, DBField const& field,
               std::size_t column) {
    bool const isAtHand =
        &row == &mRow && spec.GetRepetition() == 1 && spec.GetTableKey() == row.GetTableAliasKey();
    DBError const error = isAtHand ? mReader.GetData(value, column) : row.GetData(value, spec, field);
    // Sums of values that are made of these sums: every record would go as deep again. And no sum is entered that lacks what comes from a
    // file that isn't open.
    if (error != 0 && mLoss == 0) {
      bool const isEnd = error == kErrorTooDeep || error == kErrorFileClosed;
      mLoss = isEnd ? error : GetLoss(mTarget.GetTableProxy(), error);
    }
    return error;
  }

  void AddRecord(DBRecordCursor const& row, Totals& totals) {
    DBFieldSpec spec = mSpec;
    std::int16_t const first = mRepetition ? mRepetition : std::int16_t{1};
    std::int16_t const last =
        mRepetition ? mRepetition : static_cast<std::int16_t>(mField.GetMaxRepetitions());
    DBTempDataPtr value;
    for (std::int16_t repetition = first; repetition <= last; ++repetition) {
      spec.SetRepetition(repetition);
      DBError const error = Read(row, *value, spec, mField, mColumn);
      if (mLoss != 0) return;
      if (error != 0 || value->IsEmpty()) continue;
      FixPt weight(0);
      if (totals.IsWeighted() && mWeight) {
        DBTempDataPtr other;
        DBFieldSpec place = mWeightSpec;
        if (mWeight->GetMaxRepetitions() > 1) place.SetRepetition(repetition);
        if (Read(row, *other, place, *mWeight, mWeightColumn) == 0 && DBSums::IsUsable(other->GetAsNumber()))
          weight = other->GetAsNumber();
      }
      totals.Add(*value, weight);
    }
  }

  int const mAttempt;
  bool mHasBegun = false;
  SummaryDef const& mSummary;
  DBRecordCursor const& mTarget;
  DBRecordCursor mRow;
  DBMoment mMoment;
  DBFieldSpec const mSpec;
  DBField const mField;
  DBFieldSpec const mWeightSpec;
  std::optional<DBField> mWeight;
  DBRowReader mReader;  // moves the row
  std::size_t const mColumn;
  std::size_t mWeightColumn = 0;
  std::int16_t mRepetition = 0;  // 0: all
  std::deque<Part> mGroup;
  std::uint16_t mLevel = 0;          // of it
  bool mNeedsOrder = true;           // of the records, where the set has one
  std::optional<DBSortKeys> mOrder;  // tells what is one group there
  DBError mLoss;
};

DBError DBSummary::GetData(DBData& value, DBRecordCursor const& cursor, DBFieldSpec const& spec,
                           DBField const& field, std::uint16_t level) {
  for (int attempt = 0;; ++attempt) {
    bool isOver = false;
    DBError const error = Compute(value, cursor, spec, field, level, attempt, isOver);
    if (!isOver) return error;
  }
}

void DBSummary::FollowOrder(std::string const& version) {
  if (version == mOrder) return;
  std::erase_if(mGroups, [](auto const& known) { return std::get<std::uint16_t>(known.first) != kGrand; });
  mRunning.clear();
  mOfMembers.clear();
  mOrder = version;
}

// One value that somebody asks for. What is known of the set answers it, or learns of it.
class DBSummary::Question {
public:
  Question(DBRecordCursor const& cursor, DBFieldSpec const& spec, DBField const& field,
           SummaryDef const& summary, std::uint16_t level, int attempt)
      : mCursor(cursor),
        mSpec(spec),
        mField(field),
        mSummary(summary),
        mLevel(level),
        mSet(*cursor.GetRowSet()),
        mSession(cursor.GetRecordFileUser().GetSession()),
        mComputation(cursor, spec, summary, attempt),
        mTotals(summary) {
    spec.GetFieldRepetitionKey(mName);
    enum : std::uint8_t { kWhileEnabled = 2, kOnlyKnown = 3 };
    std::uint8_t const wanted = mSession.GetSummaryOpDefault();
    mTriesAgain = mIsForRule || (wanted != kOnlyKnown && wanted != kWhileEnabled);
    mComputes = mTriesAgain || (wanted == kWhileEnabled && mSession.GetSummariesEnabled());
  }

  std::uint16_t GetAuxiliaryLevel() const { return mComputation.GetAuxiliaryLevel(); }

  // The value comes empty, and stays so where there is nothing to tell.
  DBError Answer(DBData& value, bool& isOver) {
    FindKnown();
    bool const hasNumber = mSummary.type == SummaryDef::kFraction ? FindFraction()
                           : IsRunning()                          ? FindRunning()
                                                                  : FindWhole(value);
    if (!hasNumber) return 0;
    isOver = mComputation.MustBeginAgain();
    if (isOver) {
      *mKnown = DBSummary();
      return 0;
    }
    if (mError == kErrorCancelled) {
      bool const wasEnabled = mSession.GetSummariesEnabled();
      if (wasEnabled) mSession.SetSummariesEnabled(false);
      mNumber.SetToNaN();
      value.SetAsNumber(mNumber, mField.GetDataType());
      return wasEnabled && !mIsForRule ? DBError() : mError;
    }
    if (mError != 0) mNumber.SetToNaN();
    if (mSummary.type == SummaryDef::kList) {
      if (mError == 0) mError = value.SetAsText(mTotals.GetList(), &mCursor.GetRecordFileUser());
    } else {
      value.SetAsNumber(mNumber, mField.GetDataType());
    }
    KeepWhole(value);
    return mError;
  }

private:
  bool IsRunning() const noexcept { return mSummary.HasFlags(SummaryDef::kRunning) && mLevel != kGrand; }
  bool NeedsGroups() const {
    return mSet.GetRowOrder() != DBRowSet::kUnsorted &&
           ((mLevel != kGrand && mLevel != kRecord) ||
            (IsRunning() && mSummary.HasFlags(SummaryDef::kGrouped)) ||
            (mSummary.type == SummaryDef::kFraction && mSummary.HasFlags(SummaryDef::kAuxiliary)));
  }

  // What is known of the set, without all that records, definitions or the order have left behind.
  void FindKnown() {
    DBFileUser& fileUser = mCursor.GetRecordFileUser();
    mVersion = {0, mSet.mRowChanges, fileUser.GetAccessVersion()};
    if (!mSet.mSummaries) mSet.mSummaries = std::make_shared<DBSummary>();
    mKnown = mSet.mSummaries;
    mIsSteady = mComputation.IsSteady();
    SteadyValues values(fileUser);
    bool const isOfFile = !mIsSteady && mComputation.IsSteadyInFile(values);
    std::uint64_t const changesOfFile = isOfFile ? values.CountChanges() : 0;
    if (isOfFile) {
      mIsSteady = true;
      if (!mKnown->mOfFile) mKnown->mOfFile = std::make_shared<DBSummary>();
      mKnown = mKnown->mOfFile;
    }
    DBTableProxy& table = mCursor.GetTableProxy();
    std::uint64_t const changes = table.GetDataVersion();  // asked for once: others commit meanwhile
    auto const leaveOutOthers = [&] {
      mVersion.data = changes - SteadyValues::CountOthers(table, mKnown->mFields);
      mVersion.others = changesOfFile - values.CountOthers(mKnown->mFieldsOfFile);
    };
    leaveOutOthers();
    if (!(mKnown->mVersion == mVersion)) *mKnown = DBSummary();
    mComputation.AddUsedFields(mKnown->mFields);
    if (isOfFile) {
      for (auto const& [used, fields] : values.GetFields())
        mKnown->mFieldsOfFile[used].insert(fields.begin(), fields.end());
    }
    leaveOutOthers();
    mKnown->mVersion = mVersion;
    mNeedsGroups = NeedsGroups();
    if (!mNeedsGroups) return;
    mOrder = mSet.GetOrderVersion();
    mKnown->FollowOrder(mOrder);
  }
  // Values may ask for sums of newer records.
  bool IsCurrent() const {
    return mKnown->mVersion == mVersion && (!mNeedsGroups || mKnown->mOrder == mOrder);
  }

  // The next three find the number. False: there is none, or the value has already what was known.

  // The part that a record or a group has of all, or of its group.
  bool FindFraction() {
    if (!mComputes) return false;
    bool const isOfGroup = mSummary.HasFlags(SummaryDef::kAuxiliary);
    std::uint16_t const whole = isOfGroup ? GetAuxiliaryLevel() : kGrand;
    if (isOfGroup && whole == 0) return false;
    FixPt all(0);
    FixPt part(0);
    mError = FindSum(whole, all, mLevel == kRecord ? &part : nullptr);
    if (mError == 0 && mLevel != kRecord) mError = FindSum(mLevel, part, nullptr);
    mNumber.SetExtraPrecision(DBDataArg::kGuardDigits);
    if (mError == 0) mError = part.Divide(all, mNumber);
    return true;
  }
  // All records are parts of the same few sums. What each had in its sum is kept beside that: by now it may have more.
  DBError FindSum(std::uint16_t level, FixPt& sum, FixPt* ofRecord) {
    std::uint64_t const target = mCursor.GetRowKey().GetValue();
    std::int64_t const first = level == kGrand ? 0 : mComputation.FindGroup(level).first;
    bool const keepsSum = mIsSteady && (level == kGrand || first != 0);
    Group const group{mName, level, first};
    if (keepsSum && IsCurrent()) {
      auto const found = mKnown->mGroups.find(group);
      auto const& parts = mKnown->mRunning[mName];
      auto const part = parts.find(target);
      if (found != mKnown->mGroups.end() && (!ofRecord || part != parts.end())) {
        sum = found->second.GetAsNumber();
        if (ofRecord) *ofRecord = part->second;
        return 0;
      }
    }
    Totals all(mSummary);
    std::unordered_map<std::uint64_t, FixPt> parts;
    DBError error = mComputation.AddGroup(level, all, [&](std::uint64_t row) {
      if (ofRecord && (keepsSum || row == target)) parts[row] = all.GetSum() - sum;
      sum = all.GetSum();
    });
    if (ofRecord && error == 0) {
      auto const [part, isOther] = parts.try_emplace(target);
      if (isOther) {  // than those of the set
        error = mComputation.AddTarget(mTotals);
        part->second = mTotals.GetSum();
      }
      *ofRecord = part->second;
    }
    if (error == 0 && keepsSum && IsCurrent()) {
      mKnown->mGroups[group].SetAsNumber(sum);
      mKnown->mRunning[mName].merge(parts);
    }
    return error;
  }

  // What the records come to up to one of them. A group has that of its last record.
  bool FindRunning() {
    std::uint16_t const restart =
        mSummary.HasFlags(SummaryDef::kGrouped) ? GetAuxiliaryLevel() : std::uint16_t{0};
    HBSerialKey<9> row = mCursor.GetRowKey();
    bool isOfRecord = mLevel == kRecord;
    if (Places const group = mComputation.FindGroup(mLevel);
        mIsSteady && group.order && group.order.get() == mSet.GetSortTree())
      isOfRecord = group.order->GetRow(group.end - 1, row);
    std::uint64_t const target = row.GetValue();
    auto const& running = mKnown->mRunning[mName];
    if (auto const found = running.find(target); isOfRecord && mIsSteady && found != running.end()) {
      mNumber = found->second;
      return true;
    }
    if (!mComputes) return false;
    if (isOfRecord) {
      FindUpTo(target, restart);
      return true;
    }
    Computation group(mCursor, mSpec, mSummary);
    group.SetGroup(mCursor, mLevel);
    mError = mComputation.AddRunning(restart, [&](DBRecordCursor const& each, Totals const& sums) {
      if (group.IsInGroup(each)) static_cast<void>(sums.GetNumber(mNumber));
      return true;
    });
    return true;
  }
  void FindUpTo(std::uint64_t target, std::uint16_t restart) {
    DBError ofTarget;
    std::unordered_map<std::uint64_t, FixPt> results;
    mError = mComputation.AddRunning(restart, [&](DBRecordCursor const& row, Totals const& sums) {
      bool const isTarget = row.GetRowKey().GetValue() == target;
      FixPt here;
      DBError const error = sums.GetNumber(here);
      if (isTarget) {
        mNumber = here;
        ofTarget = error;
      }
      if (mIsSteady) results[row.GetRowKey().GetValue()] = here;
      return mIsSteady || !isTarget;
    });
    if (mError == 0 && IsCurrent()) mKnown->mRunning[mName] = std::move(results);
    if (mError == 0) mError = ofTarget;
  }

  // What all records of a group, or of the set, come to.
  bool FindWhole(DBData& value) {
    bool const isGrand = mLevel == kGrand || mLevel == kRecord;
    std::int64_t const first = isGrand ? 0 : mComputation.FindGroup(mLevel).first;
    mIsKept = mIsSteady && (isGrand || first != 0);
    mPlace = {mName, isGrand ? kGrand : mLevel, first};
    // The set may have been sorted just now, and what is known may still be by the places before that.
    if (auto const found = mKnown->mGroups.find(mPlace);
        mIsKept && IsCurrent() && found != mKnown->mGroups.end() &&
        !(mTriesAgain && mSummary.type != SummaryDef::kList && found->second.GetAsNumber().IsNaN())) {
      value = found->second;
      return false;
    }
    // While the set is being sorted by them, nobody knows where the groups will be. Each record asks for its own then.
    bool const hasNoPlace = mIsSteady && !mIsKept && mSummary.type != SummaryDef::kList &&
                            mSet.GetRowOrder() != DBRowSet::kUnsorted;
    if (hasNoPlace) {
      auto const& sums = mKnown->mOfMembers[{mName, mLevel}];
      if (auto const found = sums.find(mCursor.GetRowKey().GetValue()); found != sums.end()) {
        value.SetAsNumber(found->second, mField.GetDataType());
        return false;
      }
    }
    if (!mComputes) return false;
    mError = mComputation.AddGroup(mLevel, mTotals, [&](std::uint64_t row) {
      if (hasNoPlace) mMembers.push_back(row);
    });
    if (mError == 0) mError = mTotals.GetNumber(mNumber);
    return true;
  }
  void KeepWhole(DBData const& value) {
    bool const isKept = mIsKept && IsCurrent();
    if (mError == 0 && !mMembers.empty() && IsCurrent()) {
      auto& sums = mKnown->mOfMembers[{mName, mLevel}];
      for (std::uint64_t const row : mMembers) sums[row] = mNumber;
    }
    // What is calculated may have been too deep for whoever asked, and not for the next one.
    bool const keepsErrors = mSession.GetCacheNaNSummaries() && mKnown == mSet.mSummaries;
    if (isKept && (mError == 0 || keepsErrors)) mKnown->mGroups[mPlace] = value;
  }

  DBRecordCursor const& mCursor;
  DBFieldSpec const& mSpec;
  DBField const& mField;
  SummaryDef const& mSummary;
  std::uint16_t const mLevel;
  DBRowSet& mSet;
  DBSession& mSession;
  Computation mComputation;
  HBKey<10> mName;
  // Which needs the sum, whatever is shown.
  bool const mIsForRule = DBSessionInfo::Get().ruleOf != nullptr;
  bool mComputes;    // else only what is known
  bool mTriesAgain;  // what has failed before

  std::shared_ptr<DBSummary> mKnown;
  Version mVersion;
  std::string mOrder;  // its version, where the value needs groups
  bool mNeedsGroups = false;
  bool mIsSteady = false;  // until records change: it can be kept

  DBError mError;
  FixPt mNumber;
  Totals mTotals;
  Group mPlace;
  bool mIsKept = false;  // at that place
  std::vector<std::uint64_t> mMembers;
};

DBError DBSummary::Compute(DBData& value, DBRecordCursor const& cursor, DBFieldSpec const& spec,
                           DBField const& field, std::uint16_t level, int attempt, bool& isOver) {
  value.Clear(kDataNumber);
  if (Thread::OutOfStack()) return kErrorTooDeep;  // summaries of summaries
  DBRowSet const& set = *cursor.GetRowSet();
  SummaryDef summary;
  if (set.GetStatus() != 0) return set.GetStatus();
  if (!cursor.IsValidRowKey() || spec.GetRepetition() < 1 ||
      spec.GetRepetition() > field.GetMaxRepetitions() || !field.GetSummaryDef(summary))
    return 0;
  // A set may be sorted by the sums of its own groups. While these are told apart they have none, or each would need the next.
  auto const isUnknown = [&](std::uint16_t of) { return of != kGrand && of <= set.mGroupingLevel; };
  if (isUnknown(level)) return 0;
  Question question(cursor, spec, field, summary, level, attempt);
  if (set.mGroupingLevel != 0 && isUnknown(question.GetAuxiliaryLevel())) return 0;
  return question.Answer(value, isOver);
}

}  // namespace Velmar
