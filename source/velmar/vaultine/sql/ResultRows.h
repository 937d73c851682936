#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "vaultine/sql/StoredRows.h"
#include "vaultine/sql/Value.h"

namespace VQL {

// Rows of values: of a large result the first ones lie in the temporary file, and the rest in memory.
class ResultRows {
public:
  static inline std::size_t sMostMemory = 64 << 20;  // of one result; tests give them less
  void Reset(std::size_t columns);
  std::size_t GetCount() const noexcept { return mStoredCount + mCount; }
  std::size_t GetColumnCount() const noexcept { return mColumns; }
  // Good until two others were asked for, or one is added. Its values are NULL when its user has closed the file.
  Value const* operator[](std::size_t row) const {
    return row < mStoredCount ? GetStored(row) : mValues.data() + (row - mStoredCount) * mColumns;
  }
  bool IsLost(Value const* row) const noexcept { return mStored && row == mNulls.data(); }
  Value* Add() {  // whose values are NULL
    mValues.resize(mValues.size() + mColumns);
    return mValues.data() + mColumns * mCount++;
  }
  void RemoveLast() {
    mValues.resize(mValues.size() - mColumns);
    --mCount;
  }
  // Whether those in memory have taken their room. Asked once for each row, when it has its values.
  bool IsFull() noexcept;
  std::size_t CountMemory() noexcept;
  bool IsStored() const noexcept { return mStoredCount != 0; }
  int Store(DBFileUser& fileUser);  // moves them to the temporary file; an error code
  // Keeps these rows alone, in this order, or those from one to another.
  int Arrange(std::vector<std::size_t> const& rows);
  void Keep(std::size_t begin, std::size_t end);

private:
  Value const* GetStored(std::size_t row) const;

  std::vector<Value> mValues;
  std::size_t mColumns = 0;
  std::size_t mCount = 0;
  std::size_t mMemory = 0;
  std::unique_ptr<StoredRows> mStored;
  std::size_t mFirstStored = 0;
  std::size_t mStoredCount = 0;
  std::vector<Value> mNulls;
};

}  // namespace VQL
