#include "vaultine/sql/ResultRows.h"

#include <algorithm>

namespace VQL {

void ResultRows::Reset(std::size_t columns) {
  mValues.clear();
  mColumns = columns;
  mCount = mMemory = 0;
  mStored.reset();
  mStoredCount = mFirstStored = 0;
}

bool ResultRows::IsFull() noexcept {
  auto const last = mValues.end() - static_cast<std::ptrdiff_t>(mColumns);
  for (auto value = last; value != mValues.end(); ++value) mMemory += value->GetMemory();
  return mMemory > sMostMemory;
}

std::size_t ResultRows::CountMemory() noexcept {
  mMemory = 0;
  for (Value const& value : mValues) mMemory += value.GetMemory();
  return mMemory;
}

int ResultRows::Store(DBFileUser& fileUser) {
  if (!mStored) {
    mStored = std::make_unique<StoredRows>(fileUser, mColumns);
    mNulls.assign(mColumns, Value());
  }
  for (std::size_t row = 0; row < mCount; ++row) {
    if (int const error = mStored->Add(mValues.data() + row * mColumns); error != 0) return error;
  }
  mStoredCount += mCount;
  mValues.clear();
  mCount = mMemory = 0;
  return 0;
}

Value const* ResultRows::GetStored(std::size_t row) const {
  Value const* const found = mStored->Get(mFirstStored + row);
  return found ? found : mNulls.data();
}

int ResultRows::Arrange(std::vector<std::size_t> const& rows) {
  ResultRows arranged;
  arranged.Reset(mColumns);
  arranged.mValues.reserve(mStored ? 0 : rows.size() * mColumns);
  for (std::size_t const row : rows) {
    if (!mStored) {
      auto const values = mValues.begin() + static_cast<std::ptrdiff_t>(row * mColumns);
      std::move(values, values + static_cast<std::ptrdiff_t>(mColumns), std::back_inserter(arranged.mValues));
      ++arranged.mCount;
      continue;
    }
    std::copy((*this)[row], (*this)[row] + mColumns, arranged.Add());
    if (!arranged.IsFull()) continue;
    if (int const error = arranged.Store(mStored->GetFileUser()); error != 0) return error;
  }
  *this = std::move(arranged);
  return 0;
}

void ResultRows::Keep(std::size_t begin, std::size_t end) {
  auto const place = [&](std::size_t row) {
    std::size_t const inMemory = row > mStoredCount ? row - mStoredCount : 0;
    return mValues.begin() + static_cast<std::ptrdiff_t>(inMemory * mColumns);
  };
  mValues.erase(place(end), mValues.end());
  mValues.erase(mValues.begin(), place(begin));
  mCount = mColumns == 0 ? 0 : mValues.size() / mColumns;
  std::size_t const skipped = std::min(begin, mStoredCount);
  mStoredCount = std::min(end, mStoredCount) - skipped;
  mFirstStored += skipped;
}

}  // namespace VQL
