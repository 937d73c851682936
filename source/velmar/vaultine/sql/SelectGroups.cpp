#include "vaultine/sql/SelectGroups.h"

#include <algorithm>
#include <numeric>

#include "DBDataArg.h"
#include "support/Task.h"

namespace VQL {

namespace {

constexpr std::size_t kEntry = 64;  // what a value takes in a set beside itself

// Of each aggregate in a stored group.
enum { kSum, kTrueDigits, kCount, kBest, kIsDecided, kTotalColumns };

}  // namespace

// Parts of groups: each has the totals of the rows that it has met. Of aggregates that count each value once they have the
// values, each with the number of the aggregate.
struct SelectGroups::Stored {
  Stored(SelectGroups const& groups, DBFileUser& fileUser, std::size_t keys, std::size_t aggregates)
      : totals(
            fileUser, keys + aggregates * kTotalColumns,
            [&groups](Value const* a, Value const* b) { return groups.CompareKeys(a, b); }, false),
        seen(
            fileUser, keys + 2,
            [&groups, keys](Value const* a, Value const* b) {
              int sign = groups.CompareKeys(a, b);
              for (std::size_t i = keys; sign == 0 && i < keys + 2; ++i) sign = Value::Compare(a[i], b[i]);
              return sign;
            },
            true) {}
  RowSorter totals;
  RowSorter seen;
  Value const* nextTotals = nullptr;
  Value const* nextSeen = nullptr;
  bool hasBegun = false;
};

SelectGroups::SelectGroups(QueryEnv const& env, std::vector<FieldRef*> const& columns,
                           std::vector<Aggregate*> const& aggregates)
    : mEnv(env),
      mColumns(columns),
      mAggregates(aggregates),
      mGroups(
          0,
          [this](std::size_t group) {
            std::size_t bits = 0;
            for (std::size_t i = 0; i < mColumns.size(); ++i) bits = bits * 31 + mKeys[group][i].GetHash();
            return bits;
          },
          [this](std::size_t a, std::size_t b) {
            return std::equal(mKeys[a], mKeys[a] + mColumns.size(), mKeys[b]);
          }) {
  mKeys.Reset(mColumns.size());
  for (FieldRef const* const column : mColumns)
    mShown.push_back({&column->GetTable(), &column->GetColumn(), column->GetRepetition(), {}});
}

SelectGroups::~SelectGroups() = default;

// --- Gathering ---------------------------------------------------------------------------------------------

// The row's own values stand at the end of the keys.
std::size_t SelectGroups::FindGroup() {
  std::size_t const last = mKeys.GetCount() - 1;
  std::size_t const group = mColumns.empty() ? 0 : *mGroups.insert(last).first;
  if (group != last) {
    mKeys.RemoveLast();
    return group;
  }
  mTotals.resize(mTotals.size() + mAggregates.size());
  mMemory += kEntry + mAggregates.size() * sizeof(Total);
  for (std::size_t i = 0; i < mColumns.size(); ++i) mMemory += mKeys[last][i].GetMemory();
  return last;
}

int SelectGroups::AddRow() {
  Value* const key = mKeys.Add();
  for (std::size_t i = 0; i < mColumns.size(); ++i) {
    int const error = mColumns[i]->Solve(key[i]);
    if (error != 0 && !IsAccessError(error)) {
      mKeys.RemoveLast();
      return error == kErrorNoRecord ? 0 : error;
    }
  }
  std::size_t const group = FindGroup();
  for (std::size_t i = 0; i < mAggregates.size(); ++i) {
    if (int const error = Add(*mAggregates[i], mTotals[group * mAggregates.size() + i]); error != 0)
      return error;
  }
  return mMemory > ResultRows::sMostMemory ? Store() : 0;
}

void SelectGroups::AddWholeIfMissing() {
  if (mKeys.GetCount() != 0 || mStored) return;
  mKeys.Add();
  FindGroup();
}

void SelectGroups::AddCount(std::int64_t rows) {
  AddWholeIfMissing();
  for (Total& total : mTotals) total.count += rows;
}

int SelectGroups::Add(Aggregate const& aggregate, Total& total) {
  if (!aggregate.GetOperand()) {
    ++total.count;
    return 0;
  }
  if (total.isDecided) return 0;
  int const error = aggregate.GetOperand()->Solve(mValue);
  if (error != 0 && error != kErrorNoRecord && !IsAccessError(error)) return error;
  if (mValue.IsNull()) return 0;
  if (aggregate.IsDistinct()) {
    if (!total.seen) total.seen = std::make_unique<ValueSet>();
    if (!total.seen->Add(mValue)) return 0;
    mMemory += kEntry + mValue.GetMemory();
  }
  std::size_t const best = total.best.GetMemory();
  AddValue(aggregate, total, mValue);
  mMemory += total.best.GetMemory() - best;
  return 0;
}

void SelectGroups::AddValue(Aggregate const& aggregate, Total& total, Value& value) {
  switch (aggregate.GetExprType()) {
    case kAggMin:
      if (total.count == 0 || Value::Compare(value, total.best) < 0) total.best = value;
      break;
    case kAggMax:
      if (total.count == 0 || Value::Compare(value, total.best) > 0) total.best = value;
      break;
    case kAggSum:
    case kAggAvg:
      value.ConvertTo(kDataNumber);
      if (value.IsNull()) return;
      total.sum += value.GetNumber();
      break;
    case kAggEvery:
      total.isDecided = !value.IsTrue();
      break;
    case kAggSome:
      total.isDecided = value.IsTrue();
      break;
    default:
      break;
  }
  ++total.count;
}

// --- Results -----------------------------------------------------------------------------------------------

Value SelectGroups::GetResult(Aggregate const& aggregate, Total const& total) {
  switch (aggregate.GetExprType()) {
    case kAggCount:
      return Value(FixPt(total.count));
    case kAggSum:
    case kAggAvg: {
      if (total.count == 0) return {};
      FixPt result = total.sum;
      result.SetExtraPrecision(DBDataArg::kGuardDigits);
      if (aggregate.GetExprType() == kAggAvg) result /= FixPt(total.count);
      return Value(result);
    }
    case kAggEvery:
      return Value::FromBool(!total.isDecided);
    case kAggSome:
      return Value::FromBool(total.isDecided);
    default:
      return total.best;
  }
}

int SelectGroups::CompareKeys(Value const* a, Value const* b) const {
  return Value::Compare(a, b, mColumns.size());
}

bool SelectGroups::ShowNext(std::vector<std::unique_ptr<TableInfo>> const& tables) {
  if (mStored && !LoadNext()) return false;
  if (mOrder.empty()) {
    mOrder.resize(mKeys.GetCount());
    std::iota(mOrder.begin(), mOrder.end(), std::size_t{0});
    auto const isBefore = [this](std::size_t a, std::size_t b) {
      return CompareKeys(mKeys[a], mKeys[b]) < 0;
    };
    if (mOrder.size() > 1) std::stable_sort(mOrder.begin(), mOrder.end(), isBefore);  // it asks for memory
  }
  if (mShownCount == mOrder.size()) return false;
  std::size_t const group = mOrder[mShownCount++];
  for (std::size_t i = 0; i < mShown.size(); ++i) mShown[i].value = mKeys[group][i];
  for (std::size_t i = 0; i < mAggregates.size(); ++i)
    mAggregates[i]->SetValue(GetResult(*mAggregates[i], mTotals[group * mAggregates.size() + i]));
  for (std::unique_ptr<TableInfo> const& table : tables) table->SetGroup(&mShown);
  return true;
}

void SelectGroups::Hide(std::vector<std::unique_ptr<TableInfo>> const& tables) {
  for (std::unique_ptr<TableInfo> const& table : tables) table->SetGroup(nullptr);
}

// --- More than memory has room for -------------------------------------------------------------------------

void SelectGroups::Clear() {
  mGroups.clear();
  mKeys.Reset(mColumns.size());
  mTotals.clear();
  mMemory = 0;
  mOrder.clear();
  mShownCount = 0;
}

int SelectGroups::Store() {
  if (!mEnv.task->Continue()) return mEnv.task->GetError().GetCode();
  std::size_t const keys = mColumns.size();
  if (!mStored) mStored = std::make_unique<Stored>(*this, *mEnv.fileUser, keys, mAggregates.size());
  ResultRows totals;
  ResultRows seen;
  totals.Reset(keys + mAggregates.size() * kTotalColumns);
  seen.Reset(keys + 2);
  for (std::size_t group = 0; group < mKeys.GetCount(); ++group) {
    Value* const row = totals.Add();
    std::copy(mKeys[group], mKeys[group] + keys, row);
    for (std::size_t i = 0; i < mAggregates.size(); ++i) {
      Total const& total = mTotals[group * mAggregates.size() + i];
      Value* const values = row + keys + i * kTotalColumns;
      FixPt sum = total.sum;  // whose guard digits would be left out
      sum.SetPrecision(FixPt(0, FixPt::kMaxPrecision));
      values[kSum] = Value(sum);
      values[kTrueDigits] = Value(FixPt(total.sum.GetPrecision() - total.sum.GetExtraPrecision()));
      values[kCount] = Value(FixPt(total.count));
      values[kBest] = total.best;
      values[kIsDecided] = Value::FromBool(total.isDecided);
      if (!total.seen) continue;
      total.seen->ForEach([&](Value const& value) {
        Value* const one = seen.Add();
        std::copy(mKeys[group], mKeys[group] + keys, one);
        one[keys] = Value(FixPt(i));
        one[keys + 1] = value;
      });
    }
  }
  Clear();
  int const error = mStored->totals.AddPart(totals);
  return error != 0 ? error : mStored->seen.AddPart(seen);
}

// Puts the parts of the next group together.
bool SelectGroups::LoadNext() {
  Stored& stored = *mStored;
  if (!std::exchange(stored.hasBegun, true)) {
    mError = Store();
    if (mError == 0) stored.nextTotals = stored.totals.Next();
    if (mError == 0) stored.nextSeen = stored.seen.Next();
  }
  Clear();
  std::size_t const keys = mColumns.size();
  if (stored.nextTotals) {
    std::copy(stored.nextTotals, stored.nextTotals + keys, mKeys.Add());
    mTotals.resize(mAggregates.size());
  }
  for (; stored.nextTotals && CompareKeys(stored.nextTotals, mKeys[0]) == 0;
       stored.nextTotals = stored.totals.Next()) {
    for (std::size_t i = 0; i < mAggregates.size(); ++i) {
      if (mAggregates[i]->IsDistinct()) continue;
      Value const* const values = stored.nextTotals + keys + i * kTotalColumns;
      Total& total = mTotals[i];
      if (Value best = values[kBest]; !best.IsNull()) AddValue(*mAggregates[i], total, best);
      FixPt sum = values[kSum].GetNumber();
      sum.SetPrecision(values[kTrueDigits].GetNumber().AsLong());
      total.sum += sum;
      total.count += values[kCount].GetNumber().AsLongLong();
      total.isDecided = total.isDecided || values[kIsDecided].IsTrue();
    }
  }
  for (; stored.nextSeen && mKeys.GetCount() != 0 && CompareKeys(stored.nextSeen, mKeys[0]) == 0;
       stored.nextSeen = stored.seen.Next()) {
    auto const i = static_cast<std::size_t>(stored.nextSeen[keys].GetNumber().AsLongLong());
    Value value = stored.nextSeen[keys + 1];
    if (!mTotals[i].isDecided) AddValue(*mAggregates[i], mTotals[i], value);
  }
  for (int const error : {stored.totals.GetError(), stored.seen.GetError()}) {
    if (mError == 0) mError = error;
  }
  return mError == 0 && mKeys.GetCount() != 0;
}

}  // namespace VQL
