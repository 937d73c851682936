#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "HBPosition.h"

namespace Velmar {

// Reads a few values of many nodes under one anchor, such as some fields of the records of a table. It goes from page to page
// and not from node to node, and so takes a fraction of the time that a search for each would. The nodes, rows from here
// on, have numbers as keys. What it reads in one go was there at one moment: no commit comes in between.
class HBRowReader {
public:
  HBRowReader() = default;
  // The keys of the values below each row, each a single sub-key.
  HBRowReader(HBPosition const& rows, std::vector<HBKey<10>> columns)
      : mRows(rows), mColumns(std::move(columns)) {}

  // So many rows from this number on; none when there are no more.
  void ReadFrom(std::uint64_t first, std::size_t most);
  // Those of these rows that are there, each once. Their numbers ascend.
  void Read(std::span<std::uint64_t const> rows) {
    Clear();
    ReadMore(rows);
  }
  // Behind those that were read last, and at another moment.
  void ReadMore(std::span<std::uint64_t const> rows);

  // The numbers alone of rows from `next` on, but for those that `skips` leaves out by the bytes of one column, which are
  // empty where there is no value. It looks at so many rows; `next` becomes where to go on, or 0 when there are no more.
  void Find(std::uint64_t& next, std::size_t most, std::size_t column,
            std::function<bool(std::string_view)> const& skips, std::vector<std::uint64_t>& found) const;

  std::vector<std::uint64_t> const& GetRows() const noexcept { return mNumbers; }

  enum State : std::uint8_t {
    kMissing,
    kValue,
    kBranch,  // a value that lies in several nodes, to be read by itself
  };
  struct Value {
    State state = kMissing;
    std::string_view bytes;  // good until the next reading
  };
  Value Get(std::size_t row, std::size_t column) const noexcept {
    Cell const& cell = mCells[row * mColumns.size() + column];
    return {cell.state, {mBytes.data() + cell.begin, cell.length}};
  }

private:
  class Walker;
  struct Cell {
    std::uint32_t begin;
    std::uint16_t length;
    State state;
  };
  void Clear() noexcept {
    mNumbers.clear();
    mCells.clear();
    mBytes.clear();
  }

  HBPosition mRows;
  std::vector<HBKey<10>> mColumns;
  std::vector<std::uint64_t> mNumbers;
  std::vector<Cell> mCells;
  std::vector<char> mBytes;
};

}  // namespace Velmar
