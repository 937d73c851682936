#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "vaultine/sql/ResultRows.h"
#include "vaultine/sql/StoredRows.h"

namespace VQL {

// Brings rows into an order that have no room in memory together: each part that has is sorted and written, then all of them
// are read side by side. Rows that are equal in the order stay as they came.
class RowSorter {
public:
  using Compare = std::function<int(Value const* a, Value const* b)>;
  // With `dropsEqual` only the first of equal rows stays.
  RowSorter(DBFileUser& fileUser, std::size_t columns, Compare compare, bool dropsEqual)
      : mFileUser(fileUser), mColumns(columns), mCompare(std::move(compare)), mDropsEqual(dropsEqual) {}

  int AddPart(ResultRows& rows);  // takes them; an error code
  // The next row in order, once all parts are there: good until the next call. Null behind the last one, and after an error.
  Value const* Next();
  int GetError() const noexcept { return mError; }
  std::size_t GetCount() const noexcept { return mCount; }  // of the rows that it has been given

private:
  struct Part {
    std::unique_ptr<StoredRows> rows;
    std::size_t next = 0;
    Value const* first = nullptr;
  };
  bool Step(Part& part);

  DBFileUser& mFileUser;
  std::size_t const mColumns;
  Compare const mCompare;
  bool const mDropsEqual;
  std::vector<Part> mParts;
  std::vector<std::size_t> mQueue;  // a heap of those that have rows left
  std::size_t mCount = 0;
  bool mHasBegun = false;
  std::vector<Value> mLast;
  int mError = 0;
};

}  // namespace VQL
