#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "vaultine/sql/Value.h"
#include "vaultine/values/DBTempBytes.h"

namespace VQL {

// Rows of values in the temporary file of a file user: written one after the other, then read in any order, best in their own.
// Numbers lose their guard digits there.
class StoredRows {
public:
  StoredRows(DBFileUser& fileUser, std::size_t columns);

  int Add(Value const* row);  // an error code: the disk is full
  std::size_t GetCount() const noexcept { return mCount; }
  std::size_t GetColumnCount() const noexcept { return mColumns; }
  DBFileUser& GetFileUser() const noexcept { return mFileUser; }
  // Good until two others were asked for. When its user has closed the file there is none: null.
  Value const* Get(std::size_t row);

private:
  // Some rows that follow each other.
  struct Place {
    std::size_t firstRow;
    std::uint64_t offset;
  };
  struct Block {
    std::size_t number = ~std::size_t{0};
    std::vector<Value> values;
  };
  Value const* Load(std::size_t number);

  DBFileUser& mFileUser;
  std::size_t const mColumns;
  std::size_t mCount = 0;
  DBTempBytes mBytes;
  std::vector<Value> mContainers;  // which know where their content lies
  std::string mRow;
  std::vector<Place> mPlaces;
  Block mBlocks[2];  // those that were asked for last
  std::size_t mLastBlock = 0;
};

}  // namespace VQL
