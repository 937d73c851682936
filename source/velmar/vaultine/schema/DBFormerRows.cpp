#include "vaultine/schema/DBFormerRows.h"

#include <algorithm>
#include <iterator>
#include <new>

namespace Velmar {

void DBFormerRows::Begin(std::vector<HBKey<10>> columns) {
  mColumns = std::move(columns);
  mRows.clear();
  mNew.clear();
  mMemory = 0;
  mHasAny = false;
  mIsWhole = true;
}

// A commit doesn't fail because somebody reads.
template <class Action>
void DBFormerRows::Change(Action&& action) noexcept {
  if (!IsWhole()) return;
  try {
    action();
    if (mMemory > sMostMemory) Lose();
  } catch (std::bad_alloc const&) {
    Lose();
  }
  mHasAny.store(true, std::memory_order_release);
}

void DBFormerRows::Keep(HBPosition const& records, std::span<std::uint64_t const> rows) noexcept {
  constexpr std::size_t kPiece = 1000;
  Change([&] {
    HBRowReader reader(records, mColumns);
    for (; !rows.empty() && mMemory <= sMostMemory; rows = rows.subspan(std::min(rows.size(), kPiece))) {
      reader.Read(rows.first(std::min(rows.size(), kPiece)));
      std::lock_guard const lock(mMutex);
      for (std::size_t i = 0; i < reader.GetRows().size(); ++i) {
        std::uint64_t const number = reader.GetRows()[i];
        if (mRows.contains(number) || IsNew(number)) continue;
        Row row{true};
        mMemory += sizeof row + 8 * sizeof(void*) + mColumns.size() * sizeof(Value);
        for (std::size_t column = 0; column < mColumns.size(); ++column) {
          HBRowReader::Value const value = reader.Get(i, column);
          if (value.state == HBRowReader::kBranch) Lose();  // it is read where it lies
          row.values.push_back({value.state, std::string(value.bytes)});
          mMemory += value.bytes.size();
        }
        mRows.emplace(number, std::move(row));
      }
    }
  });
}

void DBFormerRows::KeepNew(std::uint64_t first, std::uint64_t last) noexcept {
  Change([&] {
    std::lock_guard const lock(mMutex);
    auto const next = mNew.upper_bound(first);
    if (next != mNew.begin() && std::prev(next)->second + 1 == first) {
      std::prev(next)->second = last;
    } else {
      mNew.emplace_hint(next, first, last);
      mMemory += 8 * sizeof(void*);
    }
  });
}

bool DBFormerRows::IsNew(std::uint64_t row) const {
  auto const next = mNew.upper_bound(row);
  return next != mNew.begin() && std::prev(next)->second >= row;
}

DBFormerRows::Row const* DBFormerRows::Find(std::uint64_t row) const {
  static Row const sNew;
  if (!HasAny()) return nullptr;
  std::lock_guard const lock(mMutex);
  auto const found = mRows.find(row);
  return found != mRows.end() ? &found->second : IsNew(row) ? &sNew : nullptr;
}

std::uint64_t DBFormerRows::FindNext(std::uint64_t after) const {
  if (!HasAny()) return kNoRow;
  std::lock_guard const lock(mMutex);
  auto const next = mRows.upper_bound(after);
  return next == mRows.end() ? kNoRow : next->first;
}

void DBFormerRows::AddTo(std::vector<std::uint64_t>& rows, std::uint64_t first, std::uint64_t last) const {
  if (!HasAny()) return;
  std::lock_guard const lock(mMutex);
  for (auto at = mRows.lower_bound(first); at != mRows.end() && at->first <= last; ++at)
    rows.push_back(at->first);
}

}  // namespace Velmar
