#pragma once

#include <cstddef>
#include <vector>

#include "vaultine/sql/Value.h"

namespace VQL {

// Rows of values in memory. Add throws std::bad_alloc before they take too much of it.
class ResultRows {
public:
  void Reset(std::size_t columns) {
    mValues.clear();
    mColumns = columns;
    mCount = 0;
  }
  std::size_t GetCount() const noexcept { return mCount; }
  std::size_t GetColumnCount() const noexcept { return mColumns; }
  Value* operator[](std::size_t row) noexcept { return mValues.data() + row * mColumns; }
  Value const* operator[](std::size_t row) const noexcept { return mValues.data() + row * mColumns; }
  Value* Add() {  // whose values are NULL
    if (mValues.size() + mColumns > mValues.capacity()) Grow();
    mValues.resize(mValues.size() + mColumns);
    return (*this)[mCount++];
  }
  void RemoveLast() {
    mValues.resize(mValues.size() - mColumns);
    --mCount;
  }
  // Keeps these rows alone, in this order.
  void Arrange(std::vector<std::size_t> const& rows);

private:
  void Grow();

  std::vector<Value> mValues;
  std::size_t mColumns = 0;
  std::size_t mCount = 0;
};

}  // namespace VQL
