#include "vaultine/sql/SelectGroups.h"

#include <algorithm>
#include <numeric>

namespace VQL {

SelectGroups::SelectGroups(std::vector<FieldRef*> const& columns, std::vector<Aggregate*> const& aggregates)
    : mColumns(columns),
      mAggregates(aggregates),
      mGroups(
          16,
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

// --- Gathering ---------------------------------------------------------------------------------------------

// The row's own values stand at the end of the keys.
std::size_t SelectGroups::FindGroup() {
  std::size_t const last = mKeys.GetCount() - 1;
  auto const [found, isNew] = mGroups.insert(last);
  if (!isNew) {
    mKeys.RemoveLast();
    return *found;
  }
  mTotals.resize(mTotals.size() + mAggregates.size());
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
  return 0;
}

void SelectGroups::AddWholeIfMissing() {
  if (mKeys.GetCount() != 0) return;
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
  }
  switch (aggregate.GetExprType()) {
    case kAggMin:
      if (total.count == 0 || Value::Compare(mValue, total.best) < 0) total.best = mValue;
      break;
    case kAggMax:
      if (total.count == 0 || Value::Compare(mValue, total.best) > 0) total.best = mValue;
      break;
    case kAggSum:
    case kAggAvg:
      mValue.ConvertTo(kDataNumber);
      if (mValue.IsNull()) return 0;
      total.sum += mValue.GetNumber();
      break;
    case kAggEvery:
      total.isDecided = !mValue.IsTrue();
      break;
    case kAggSome:
      total.isDecided = mValue.IsTrue();
      break;
    default:
      break;
  }
  ++total.count;
  return 0;
}

// --- Results -----------------------------------------------------------------------------------------------

Value SelectGroups::GetResult(Aggregate const& aggregate, Total const& total) {
  switch (aggregate.GetExprType()) {
    case kAggCount:
      return Value(FixPt(total.count));
    case kAggSum:
      return total.count == 0 ? Value() : Value(total.sum);
    case kAggAvg:
      return total.count == 0 ? Value() : Value(total.sum / FixPt(total.count));
    case kAggEvery:
      return Value::FromBool(!total.isDecided);
    case kAggSome:
      return Value::FromBool(total.isDecided);
    default:
      return total.best;
  }
}

std::vector<std::size_t> SelectGroups::GetOrder() const {
  std::vector<std::size_t> order(mKeys.GetCount());
  std::iota(order.begin(), order.end(), std::size_t{0});
  std::stable_sort(order.begin(), order.end(), [this](std::size_t a, std::size_t b) {
    for (std::size_t i = 0; i < mColumns.size(); ++i) {
      if (int const sign = Value::Compare(mKeys[a][i], mKeys[b][i]); sign != 0) return sign < 0;
    }
    return false;
  });
  return order;
}

void SelectGroups::Show(std::size_t group, std::vector<std::unique_ptr<TableInfo>> const& tables) {
  for (std::size_t i = 0; i < mShown.size(); ++i) mShown[i].value = mKeys[group][i];
  for (std::size_t i = 0; i < mAggregates.size(); ++i)
    mAggregates[i]->SetValue(GetResult(*mAggregates[i], mTotals[group * mAggregates.size() + i]));
  for (std::unique_ptr<TableInfo> const& table : tables) table->SetGroup(&mShown);
}

void SelectGroups::Hide(std::vector<std::unique_ptr<TableInfo>> const& tables) {
  for (std::unique_ptr<TableInfo> const& table : tables) table->SetGroup(nullptr);
}

}  // namespace VQL
