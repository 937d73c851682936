#include "vaultine/sql/SelectQuery.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBTableProxy.h"
#include "support/Task.h"
#include "vaultine/sql/SelectGroups.h"
#include "vaultine/sql/SelectPlan.h"

namespace VQL {

namespace {

constexpr int kEnough = -1'000'000;  // nobody wants more rows
constexpr int kShown = -1'000'001;   // nor more of those that only come with other rows of the last tables
constexpr int kNoRow = -1'000'002;   // of this table passes

}  // namespace

DBError SelectQuery::Prepare() {
  for (std::unique_ptr<TableInfo> const& table : mTables) {
    if (DBError const error = table->GetAccess(); error != 0) return error;
  }
  SelectPlanner planner(*this);
  if (DBError const error = planner.CheckFields(mConditions, mJoins); error != 0) return error;
  if (mEnv.writes) {
    std::vector<Expression*> read = mOutputs;
    for (Aggregate const* const aggregate : mAggregates) {
      if (aggregate->GetOperand()) read.push_back(aggregate->GetOperand());
    }
    if (DBError const error = planner.CheckFields(read, {}); error != 0) return error;
  }
  std::vector<Expression*> conditions = mConditions;
  mFindsDecisive = mDecisive && !IsGrouped() && !HasLimit() && planner.CheckFields({mDecisive}, {}) == 0;
  if (mFindsDecisive) conditions.push_back(mDecisive);
  mPlan = planner.Plan(mJoins, conditions);
  ExpectColumns();
  FindShownLevels();
  return 0;
}

void SelectQuery::FindShownLevels() {
  mShownLevels = mPlan.size();
  if (!DropsEqual() || IsGrouped()) return;
  std::vector<TableInfo const*> shown;
  for (Expression* const output : mOutputs) {
    output->ForEach([&shown](Expression& part) {
      if (auto const* const column = dynamic_cast<FieldRef*>(&part)) shown.push_back(&column->GetTable());
      if (RowQuery const* const query = part.GetSubQuery())
        shown.insert(shown.end(), query->GetOuterTables().begin(), query->GetOuterTables().end());
    });
  }
  auto const isShown = [&shown](TableInfo const* table) {
    return std::find(shown.begin(), shown.end(), table) != shown.end();
  };
  auto const hasShown = [&isShown](SelectLevel const& level) {
    return level.rows ? isShown(level.table)
                      : std::any_of(level.outerTables.begin(), level.outerTables.end(), isShown);
  };
  while (mShownLevels > 0 && !hasShown(mPlan[mShownLevels - 1])) --mShownLevels;
}

// Columns that most rows are asked for come with them. Where hardly any row stays, the rest comes with those that do.
void SelectQuery::ExpectColumns() {
  mOutputOrder.clear();
  for (Order const& order : GetOrder()) mOutputOrder.push_back(order.column);
  std::size_t const sorted = mOutputOrder.size();
  for (std::size_t i = 0; i < mOutputs.size(); ++i) {
    if (std::find(mOutputOrder.begin(), mOutputOrder.end(), i) == mOutputOrder.end())
      mOutputOrder.push_back(i);
  }
  std::vector<Expression*> expected = mConditions;
  mReadsRestLater = KeepsFew() && !IsGrouped() && mTables.size() == 1 && !mTables[0]->IsSystemTable();
  std::size_t const outputs = mReadsRestLater ? sorted : mOutputOrder.size();
  for (std::size_t i = 0; i < outputs; ++i) expected.push_back(mOutputs[mOutputOrder[i]]);
  for (Aggregate const* const aggregate : mAggregates) {
    if (aggregate->GetOperand()) expected.push_back(aggregate->GetOperand());
  }
  expected.insert(expected.end(), mGroupBy.begin(), mGroupBy.end());
  auto const addJoins = [&](auto const& self, std::vector<SelectJoin> const& joins) -> void {
    for (SelectJoin const& join : joins) {
      expected.insert(expected.end(), join.on.begin(), join.on.end());
      self(self, join.outer);
    }
  };
  addJoins(addJoins, mJoins);
  auto const expect = [](Expression& expression, auto const& tell) {
    expression.ForEach([&](Expression& part) {
      auto const* const column = dynamic_cast<FieldRef*>(&part);
      if (column && column->GetRepetition() == 1 && !column->HasDynamicRepetition())
        tell(column->GetTable(), column->GetColumn());
    });
  };
  for (Expression* const expression : expected)
    expect(*expression, [](TableInfo& table, TableInfo::Column& column) { table.Expect(column); });
  for (std::size_t i = outputs; i < mOutputOrder.size(); ++i)
    expect(*mOutputs[mOutputOrder[i]],
           [](TableInfo& table, TableInfo::Column& column) { table.ExpectLater(column); });
}

int SelectQuery::Gather(std::size_t most) {
  // One row decides; but joins that wait for it are worth the preparations for many.
  mMost = mFindsDecisive ? std::min(most, mPlan.size() == 1 ? 1 : kFew) : most;
  mRows.Reset(mOutputs.size());
  if (most == 0) return 0;
  for (std::unique_ptr<TableInfo> const& table : mTables) table->BeginReading();
  ForgetKept(mPlan);
  if (IsGrouped()) return GatherGroups();
  for (std::unique_ptr<TableInfo> const& table : mTables) table->SkipBehind(nullptr, {}, false);
  auto const addRow = [this] {
    int const error = AddRow();
    return error == 0 && mShownLevels < mPlan.size() ? kShown : error;
  };
  int const error = RunLevels(mPlan, 0, addRow);
  return error != 0 && error != kEnough ? error : CheckTables();
}

// Who closes a file while it is read leaves a part of its rows, which must not pass for all; and so does an external database that
// refuses some of them.
int SelectQuery::CheckTables() const {
  for (std::unique_ptr<TableInfo> const& table : mTables) {
    if (DBError const loss = table->GetLoss(); loss != 0) return loss.GetCode();
  }
  return 0;
}

// --- Going through the tables ------------------------------------------------------------------------------

int SelectQuery::RunLevels(std::vector<SelectLevel>& levels, std::size_t at, SelectStep next) {
  if (at == levels.size()) return next();
  int const error = levels[at].rows ? RunTable(levels, at, next) : RunOuterJoin(levels, at, next);
  bool const isShown = error == kShown && at == mShownLevels && &levels == &mPlan;
  return isShown || error == kNoRow ? 0 : error;
}

int SelectQuery::RunTable(std::vector<SelectLevel>& levels, std::size_t at, SelectStep next) {
  SelectLevel& level = levels[at];
  level.isGeneralKnown = level.general.empty();
  if (int const error = level.rows->Begin(mEnv.run); error != 0) return error == kErrorNoRecord ? 0 : error;
  if (RowSource* const searched = FindSearched(levels, at)) return RunTogether(levels, at, *searched, next);
  while (level.rows->Next()) {
    bool passes = false;
    if (int const error = EnterRow(level, passes); error != 0) return error;
    if (!passes) continue;
    if (int const error = RunLevels(levels, at + 1, next); error != 0) return error;
  }
  return 0;
}

int SelectQuery::EnterRow(SelectLevel& level, bool& passes) {
  if (!mEnv.task->Continue()) return mEnv.task->GetError().GetCode();
  if (!level.rows->Enter()) return 0;
  if (!level.isGeneralKnown) {
    int const error = Passes(level.general, level.isGeneralKnown);
    if (error != 0 || !level.isGeneralKnown) return error != 0 ? error : kNoRow;
  }
  return Passes(level.conditions, passes);
}

// The rows of the next table, when it is worth while to search them for many of this one's at a time.
RowSource* SelectQuery::FindSearched(std::vector<SelectLevel>& levels, std::size_t at) const {
  if (at + 1 == levels.size() || WantsFew() || !levels[at].rows->HasManyRows()) return nullptr;
  SelectLevel* inner = &levels[at + 1];
  while (!inner->rows) inner = &inner->outer.front();
  return inner->rows->SearchesBy(*levels[at].table) ? inner->rows.get() : nullptr;
}

int SelectQuery::RunTogether(std::vector<SelectLevel>& levels, std::size_t at, RowSource& searched,
                             SelectStep next) {
  constexpr std::size_t kFirst = 256;
  constexpr std::size_t kMost = 1 << 16;
  SelectLevel& level = levels[at];
  SavedRows rows(*level.table);
  struct End {
    ~End() { searched.EndSearches(); }
    RowSource& searched;
  } const end{searched};
  bool isDone = false;
  for (std::size_t most = kFirst; !isDone; most = std::min(most * 16, kMost)) {
    rows.Clear();
    bool const isTogether = searched.BeginSearches(mEnv.run);
    while (rows.GetCount() < most && !isDone && !rows.IsFull()) {
      isDone = !level.rows->Next();
      bool passes = false;
      if (int const error = isDone ? 0 : EnterRow(level, passes); error != 0) return error;
      if (!passes) continue;
      int const error = isTogether ? searched.AddSearch() : 0;
      if (error == 0) rows.Add();
      if (error != 0 && error != kErrorNoRecord) return error;
    }
    if (isTogether) searched.RunSearches();
    for (std::size_t row = 0; row < rows.GetCount(); ++row) {
      if (!mEnv.task->Continue()) return mEnv.task->GetError().GetCode();
      if (!rows.Enter(row)) continue;
      if (isTogether) searched.ChooseSearch(row);
      if (int const error = RunLevels(levels, at + 1, next); error != 0) return error;
    }
  }
  return 0;
}

int SelectQuery::RunOuterJoin(std::vector<SelectLevel>& levels, std::size_t at, SelectStep next) {
  SelectLevel& level = levels[at];
  auto const goOn = [&] {
    bool passes = false;
    int const error = Passes(level.conditions, passes);
    return error == 0 && passes ? RunLevels(levels, at + 1, next) : error;
  };
  bool hasMatch = false;
  auto const match = [&] {
    hasMatch = true;
    return goOn();
  };
  KeepJoin(level);
  int const error = level.saved ? RunKept(level, match) : RunLevels(level.outer, 0, match);
  if (error != 0 || hasMatch) return error;
  struct Nulls {  // also when memory ends
    explicit Nulls(std::vector<TableInfo*> const& all) noexcept : tables(all) { Set(true); }
    ~Nulls() { Set(false); }
    void Set(bool areNull) const noexcept {
      for (TableInfo* const table : tables) table->SetToNull(areNull);
    }
    std::vector<TableInfo*> const& tables;
  } const nulls(level.outerTables);
  return goOn();
}

void SelectQuery::ForgetKept(std::vector<SelectLevel>& levels) {
  for (SelectLevel& level : levels) {
    level.saved.reset();
    level.runs = 0;
    ForgetKept(level.outer);
    ForgetKept(level.kept);
  }
}

// A few rows before it may go by with less work. And what has no room in memory is found each time; so is what can't be solved for all
// rows, since those that fail may match none of the rows before them.
void SelectQuery::KeepJoin(SelectLevel& level) {
  constexpr std::size_t kFewRuns = 8;
  if (level.kept.empty() || WantsFew() || level.runs++ != kFewRuns) return;
  auto saved = std::make_unique<SavedJoin>(level.outerTables);
  auto const add = [&saved] { return saved->Add() ? 0 : kEnough; };
  if (RunLevels(level.kept, 0, add) == 0) level.saved = std::move(saved);
}

int SelectQuery::RunKept(SelectLevel const& level, SelectStep next) {
  struct Leaving {
    ~Leaving() { saved.Leave(); }
    SavedJoin const& saved;
  } const leaving{*level.saved};
  for (std::size_t i = 0; i < level.saved->GetCount(); ++i) {
    if (!mEnv.task->Continue()) return mEnv.task->GetError().GetCode();
    bool passes = false;
    int error = level.saved->Enter(i) ? Passes(level.askedOfKept, passes) : 0;
    if (error == 0 && passes) error = next();
    if (error != 0) return error;
  }
  return 0;
}

// A record that has gone while it was looked at does not pass.
int SelectQuery::Passes(std::vector<Expression*> const& conditions, bool& passes) {
  for (Expression* const condition : conditions) {
    int const error = condition->Solve(mTest);
    if (error == kErrorNoRecord || (error == 0 && !mTest.IsTrue())) return 0;
    if (error != 0) return error;
  }
  passes = true;
  return 0;
}

int SelectQuery::SolveOutputs(Value* row, std::size_t from, std::size_t to) {
  for (std::size_t i = from; i < to; ++i) {
    std::size_t const output = mOutputOrder[i];
    int const error = mOutputs[output]->Solve(row[output]);
    if (error != 0 && !IsAccessError(error)) return error;
  }
  return 0;
}

int SelectQuery::AddRow() {
  if (HasKept() && mOutputs[mOutputOrder[0]]->Solve(mTest) == 0 && IsPastKept(mTest)) return 0;
  Value* const row = mRows.Add();
  std::size_t const sorted = GetOrder().size();
  int error = SolveOutputs(row, 0, sorted);
  bool stays = error == 0 && MayStay();
  std::size_t next = sorted;
  if (stays && mReadsRestLater) {
    // Somebody may have changed it meanwhile: no row has values of two commits.
    mTables[0]->ReadWhole();
    stays = false;
    error = Passes(mPlan[0].conditions, stays);
    next = 0;
  }
  if (stays) error = SolveOutputs(row, next, mOutputOrder.size());
  if (!stays || error != 0) {
    mRows.RemoveLast();
    return error == kErrorNoRecord ? 0 : error;
  }
  if (error = EndRow(); error != 0) return error;
  if (!HasOrder()) return mRows.GetCount() >= mMost ? kEnough : 0;
  // Of many rows in order only the first ones are kept.
  if (mMost != kAllRows && mRows.GetCount() >= 2 * mMost + 100) {
    KeepFirst(mMost);
    SkipBehindKept();
  }
  return 0;
}

// Most rows of a long table show by a look at the first column by which they are sorted that they can't stay.
void SelectQuery::SkipBehindKept() {
  auto const* const first = dynamic_cast<FieldRef*>(mOutputs[GetOrder()[0].column]);
  if (!mReadsRestLater || !first || first->GetRepetition() != 1 || first->HasDynamicRepetition()) return;
  if (&first->GetTable() == mTables[0].get())
    mTables[0]->SkipBehind(&first->GetColumn(), GetLastKept(), GetOrder()[0].isDescending);
}

// --- Groups ------------------------------------------------------------------------------------------------

// COUNT(*) of a whole table is known without looking at its rows.
bool SelectQuery::CountsAllRows() const {
  if (!mGroupBy.empty() || mTables.size() != 1 || !mConditions.empty() || mTables[0]->IsSystemTable())
    return false;
  bool const countsRows = std::all_of(mAggregates.begin(), mAggregates.end(), [](Aggregate const* aggregate) {
    return aggregate->GetExprType() == kAggCount && !aggregate->GetOperand();
  });
  DBTableProxy& table = mTables[0]->GetProxy();
  return countsRows &&
         (table.GetFileUser().HasGlobalAccess() ||
          DBAccess(table.GetFileUser(), table.GetTableKey()).GetRowAccessLevel(DBAccess::kView) ==
              DBAccess::kAllRows);
}

int SelectQuery::GatherGroups() {
  SelectGroups groups(mEnv, mGroupBy, mAggregates);
  bool const countsAll = CountsAllRows();
  std::size_t const count = countsAll ? mTables[0]->GetProxy().GetRowCount() : 0;
  DBFormerRows const* const former = countsAll ? mTables[0]->GetFormerRows() : nullptr;
  if (former && former->IsAtHost()) former->Follow(true);
  if (countsAll && !(former && former->HasAny())) {
    groups.AddCount(static_cast<std::int64_t>(count));
  } else {
    auto const addRow = [&groups] { return groups.AddRow(); };
    if (int const error = RunLevels(mPlan, 0, addRow); error != 0) return error;
  }
  if (int const error = CheckTables(); error != 0) return error;
  if (mGroupBy.empty()) groups.AddWholeIfMissing();
  struct Hidden {
    ~Hidden() { SelectGroups::Hide(tables); }
    std::vector<std::unique_ptr<TableInfo>> const& tables;
  } const hidden{mTables};
  int error = 0;
  while (error == 0 && groups.ShowNext(mTables)) {
    bool passes = false;
    error = Passes(mGroupConditions, passes);
    if (error == 0 && passes) error = AddRow();
  }
  return error == kEnough ? 0 : error != 0 ? error : groups.GetError();
}

}  // namespace VQL
