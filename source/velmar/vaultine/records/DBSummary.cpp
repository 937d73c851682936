#include "vaultine/records/DBSummary.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <utility>

#include "DBDataArg.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRowData.h"
#include "DBSession.h"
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
};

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
    bool const isOne = mField.GetMaxRepetitions() == 1 || summary.HasFlags(SummaryDef::kEachRepetition);
    mRepetition = isOne ? spec.GetRepetition() : std::int16_t{0};
    if (!summary.NeedsAuxField()) return;
    mWeight.emplace(CatalogOf(cursor, mWeightSpec), mWeightSpec.GetFieldKey());
    mWeightColumn = mReader.AddField(*mWeight);
  }

  // False: others have changed records meanwhile, and what it comes to is half of a commit.
  bool WasOneMoment() { return mMoment.End(); }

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
  // of these changes only when he asks for them.
  bool IsSteadyInFile(SteadyValues& values) const {
    DBFileUser const& fileUser = mTarget.GetRecordFileUser();
    DBFileUser::AllAccess const why = fileUser.GetAllAccess(mTarget.GetAccessFlags());
    bool const isOwnView = why == DBFileUser::kNotAll || why == DBFileUser::kFullAccessSet;
    HBSerialKey<5> const& table = mTarget.GetTableAliasKey();
    auto const isSteady = [&](DBFieldSpec const& spec, DBField const& field) {
      return field.GetAccessLevel() >= DBField::kReadOnly && !field.HasOptions(DBField::kGlobal) &&
             values.Have(table, spec);
    };
    return isOwnView && !fileUser.IsRemote() && &mTarget.GetAliasFileUser() == &fileUser &&
           !mTarget.HasAccessFlag(DBCursor::kInFile) && values.HaveRows(table) && isSteady(mSpec, mField) &&
           (!mWeight || isSteady(mWeightSpec, *mWeight));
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
    Places const places = FindGroup(level);
    mNeedsOrder = mSummary.type == SummaryDef::kList || (level != kGrand && level != kRecord);
    SetGroup(mTarget, places.order ? kGrand : level);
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
    if (places.order) return rows;
    DBRowSet const& set = *mRow.GetRowSet();
    bool const isSorted = set.GetRowOrder() != DBRowSet::kUnsorted;
    bool const takesAll = set.IsMasterSet() && !(isSorted && mNeedsOrder);
    if (isSorted && takesAll) {  // the order lacks those of which the set hasn't heard yet
      DBRidListIter all(set.GetRowIdList());
      while (all.NextRid(row)) rows.push_back(row.GetValue());
    } else {
      mRow.GetBegin();
      mRow.BeginIteration();
      while (mRow.GetNext()) rows.push_back(mRow.GetRowKey().GetValue());
      mRow.EndIteration();
    }
    DBFormerRows const* const former = DBCursorValues::GetFormerRows(mRow);
    if (former && takesAll) {  // some may have gone since
      former->Follow(true);
      former->AddTo(rows);
      std::sort(rows.begin(), rows.end());
      rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    }
    return rows;
  }

  // Through all records of the set, or those that stand at some places, as they are at one moment: nobody's commit counts by half.
  template <class Visit>
  DBError Walk(Visit&& visit, Places const& places = {}) {
    constexpr std::size_t kFewRows = 200;
    if (!mTarget.GetRecordFileUser().GetSession().GetSummariesEnabled()) return kErrorCancelled;
    if (!std::exchange(mHasBegun, true)) {
      mMoment.Add(mRow);
      mMoment.Begin(mAttempt);
    }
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
      if (Read(row, *value, spec, mField, mColumn) != 0 || value->IsEmpty()) continue;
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

DBError DBSummary::Compute(DBData& value, DBRecordCursor const& cursor, DBFieldSpec const& spec,
                           DBField const& field, std::uint16_t level, int attempt, bool& isOver) {
  value.Clear(kDataNumber);
  if (Thread::OutOfStack()) return kErrorTooDeep;  // summaries of summaries
  DBRowSet& set = *cursor.GetRowSet();
  SummaryDef summary;
  if (set.GetStatus() != 0) return set.GetStatus();
  if (!cursor.IsValidRowKey() || spec.GetRepetition() < 1 ||
      spec.GetRepetition() > field.GetMaxRepetitions() || !field.GetSummaryDef(summary))
    return 0;
  // A set may be sorted by the sums of its own groups. While these are told apart they have none, or each would need the next.
  auto const isUnknown = [&](std::uint16_t of) { return of != kGrand && of <= set.mGroupingLevel; };
  if (isUnknown(level)) return 0;
  Computation computation(cursor, spec, summary, attempt);
  if (set.mGroupingLevel != 0 && isUnknown(computation.GetAuxiliaryLevel())) return 0;
  Version version{0, set.mRowChanges, cursor.GetRecordFileUser().GetAccessVersion()};
  if (!set.mSummaries) set.mSummaries = std::make_shared<DBSummary>();
  std::shared_ptr<DBSummary> known = set.mSummaries;
  bool isSteady = computation.IsSteady();
  SteadyValues values(cursor.GetRecordFileUser());
  bool const isOfFile = !isSteady && computation.IsSteadyInFile(values);
  std::uint64_t const changesOfFile = isOfFile ? values.CountChanges() : 0;
  if (isOfFile) {
    isSteady = true;
    if (!known->mOfFile) known->mOfFile = std::make_shared<DBSummary>();
    known = known->mOfFile;
  }
  DBTableProxy& table = cursor.GetTableProxy();
  std::uint64_t const changes = table.GetDataVersion();  // asked for once: others commit meanwhile
  auto const leaveOutOthers = [&] {
    version.data = changes - SteadyValues::CountOthers(table, known->mFields);
    version.others = changesOfFile - values.CountOthers(known->mFieldsOfFile);
  };
  leaveOutOthers();
  if (!(known->mVersion == version)) *known = DBSummary();
  computation.AddUsedFields(known->mFields);
  if (isOfFile) {
    for (auto const& [used, fields] : values.GetFields())
      known->mFieldsOfFile[used].insert(fields.begin(), fields.end());
  }
  leaveOutOthers();
  known->mVersion = version;
  bool const isFraction = summary.type == SummaryDef::kFraction;
  bool const isRunning = summary.HasFlags(SummaryDef::kRunning) && level != kGrand;
  bool const hasGroups =
      set.GetRowOrder() != DBRowSet::kUnsorted &&
      ((level != kGrand && level != kRecord) || (isRunning && summary.HasFlags(SummaryDef::kGrouped)) ||
       (isFraction && summary.HasFlags(SummaryDef::kAuxiliary)));
  std::string const order = hasGroups ? set.GetOrderVersion() : std::string();
  if (hasGroups) known->FollowOrder(order);
  // Values may ask for sums of newer records.
  auto const isCurrent = [&] { return known->mVersion == version && (!hasGroups || known->mOrder == order); };
  HBKey<10> name;
  spec.GetFieldRepetitionKey(name);
  DBDataType const type = field.GetDataType();

  enum : std::uint8_t { kWhileEnabled = 2, kOnlyKnown = 3 };
  DBSession& session = cursor.GetRecordFileUser().GetSession();
  std::uint8_t const wanted = session.GetSummaryOpDefault();
  bool const computes = wanted != kOnlyKnown && (wanted != kWhileEnabled || session.GetSummariesEnabled());
  bool const triesAgain = wanted != kOnlyKnown && wanted != kWhileEnabled;

  FixPt number;
  Totals totals(summary);
  DBError error;
  Group place;
  bool isKept = false;
  std::vector<std::uint64_t> members;
  if (isFraction) {
    if (!computes) return 0;
    bool const isOfGroup = summary.HasFlags(SummaryDef::kAuxiliary);
    std::uint16_t const whole = isOfGroup ? computation.GetAuxiliaryLevel() : kGrand;
    if (isOfGroup && whole == 0) return 0;
    // All records are parts of the same few sums. What each had in its sum is kept beside that: by now it may have more.
    std::uint64_t const target = cursor.GetRowKey().GetValue();
    auto const addGroup = [&](std::uint16_t of, FixPt& sum, FixPt* ofRecord) -> DBError {
      std::int64_t const first = of == kGrand ? 0 : computation.FindGroup(of).first;
      bool const keepsSum = isSteady && (of == kGrand || first != 0);
      Group const group{name, of, first};
      if (keepsSum && isCurrent()) {
        auto const found = known->mGroups.find(group);
        auto const& parts = known->mRunning[name];
        auto const part = parts.find(target);
        if (found != known->mGroups.end() && (!ofRecord || part != parts.end())) {
          sum = found->second.GetAsNumber();
          if (ofRecord) *ofRecord = part->second;
          return 0;
        }
      }
      Totals all(summary);
      std::unordered_map<std::uint64_t, FixPt> parts;
      DBError result = computation.AddGroup(of, all, [&](std::uint64_t row) {
        if (ofRecord && (keepsSum || row == target)) parts[row] = all.GetSum() - sum;
        sum = all.GetSum();
      });
      if (ofRecord && result == 0) {
        auto const [part, isOther] = parts.try_emplace(target);
        if (isOther) {  // than those of the set
          result = computation.AddTarget(totals);
          part->second = totals.GetSum();
        }
        *ofRecord = part->second;
      }
      if (result == 0 && keepsSum && isCurrent()) {
        known->mGroups[group].SetAsNumber(sum);
        known->mRunning[name].merge(parts);
      }
      return result;
    };
    FixPt all(0);
    FixPt part(0);
    error = addGroup(whole, all, level == kRecord ? &part : nullptr);
    if (error == 0 && level != kRecord) error = addGroup(level, part, nullptr);
    number.SetExtraPrecision(DBDataArg::kGuardDigits);
    if (error == 0) error = part.Divide(all, number);
  } else if (isRunning) {
    std::uint16_t const restart =
        summary.HasFlags(SummaryDef::kGrouped) ? computation.GetAuxiliaryLevel() : std::uint16_t{0};
    HBSerialKey<9> row = cursor.GetRowKey();
    bool isOfRecord = level == kRecord;
    // A group has that of its last record.
    if (Places const group = computation.FindGroup(level);
        isSteady && group.order && group.order.get() == set.GetSortTree())
      isOfRecord = group.order->GetRow(group.end - 1, row);
    std::uint64_t const target = row.GetValue();
    auto const& running = known->mRunning[name];
    auto const found = running.find(target);
    if (isOfRecord && isSteady && found != running.end()) {
      number = found->second;
    } else if (!computes) {
      return 0;
    } else if (isOfRecord) {
      DBError ofTarget;
      std::unordered_map<std::uint64_t, FixPt> results;
      error = computation.AddRunning(restart, [&](DBRecordCursor const& row, Totals const& sums) {
        bool const isTarget = row.GetRowKey().GetValue() == target;
        FixPt here;
        DBError const result = sums.GetNumber(here);
        if (isTarget) {
          number = here;
          ofTarget = result;
        }
        if (isSteady) results[row.GetRowKey().GetValue()] = here;
        return isSteady || !isTarget;
      });
      if (error == 0 && isCurrent()) known->mRunning[name] = std::move(results);
      if (error == 0) error = ofTarget;
    } else {
      // At the last record of the group.
      Computation group(cursor, spec, summary);
      group.SetGroup(cursor, level);
      error = computation.AddRunning(restart, [&](DBRecordCursor const& row, Totals const& sums) {
        if (group.IsInGroup(row)) static_cast<void>(sums.GetNumber(number));
        return true;
      });
    }
  } else {
    bool const isGrand = level == kGrand || level == kRecord;
    std::int64_t const first = isGrand ? 0 : computation.FindGroup(level).first;
    isKept = isSteady && (isGrand || first != 0);
    place = {name, isGrand ? kGrand : level, first};
    // The set may have been sorted just now, and what is known may still be by the places before that.
    if (auto const found = known->mGroups.find(place);
        isKept && isCurrent() && found != known->mGroups.end() &&
        !(triesAgain && summary.type != SummaryDef::kList && found->second.GetAsNumber().IsNaN())) {
      value = found->second;
      return 0;
    }
    // While the set is being sorted by them, nobody knows where the groups will be. Each record asks for its own then.
    bool const hasNoPlace =
        isSteady && !isKept && summary.type != SummaryDef::kList && set.GetRowOrder() != DBRowSet::kUnsorted;
    if (hasNoPlace) {
      auto const& sums = known->mOfMembers[{name, level}];
      if (auto const found = sums.find(cursor.GetRowKey().GetValue()); found != sums.end()) {
        value.SetAsNumber(found->second, type);
        return 0;
      }
    }
    if (!computes) return 0;
    error = computation.AddGroup(level, totals, [&](std::uint64_t row) {
      if (hasNoPlace) members.push_back(row);
    });
    if (error == 0) error = totals.GetNumber(number);
  }
  isOver = !computation.WasOneMoment() && attempt < DBMoment::kAttempts;
  if (isOver) {
    *known = DBSummary();
    return 0;
  }
  if (error == kErrorCancelled) {
    bool const wasEnabled = session.GetSummariesEnabled();
    if (wasEnabled) session.SetSummariesEnabled(false);
    number.SetToNaN();
    value.SetAsNumber(number, type);
    return wasEnabled ? DBError() : error;
  }
  if (error != 0) number.SetToNaN();
  if (summary.type == SummaryDef::kList) {
    if (error == 0) error = value.SetAsText(totals.GetList(), &cursor.GetRecordFileUser());
  } else {
    value.SetAsNumber(number, type);
  }
  isKept = isKept && isCurrent();
  if (error == 0 && !members.empty() && isCurrent()) {
    auto& sums = known->mOfMembers[{name, level}];
    for (std::uint64_t const row : members) sums[row] = number;
  }
  // What is calculated may have been too deep for whoever asked, and not for the next one.
  bool const keepsErrors = session.GetCacheNaNSummaries() && known == set.mSummaries;
  if (isKept && (error == 0 || keepsErrors)) known->mGroups[place] = value;
  return error;
}

}  // namespace Velmar
