#pragma once

#include <cstdint>
#include <deque>
#include <unordered_map>
#include <vector>

#include "vaultine/sql/TableInfo.h"

namespace VQL {

// Combinations of rows of some tables, to come back to them in any order. Where a table had no row its columns are NULL.
class SavedJoin {
public:
  explicit SavedJoin(std::vector<TableInfo*> const& tables);
  ~SavedJoin() { Leave(); }
  SavedJoin(SavedJoin const&) = delete;
  SavedJoin& operator=(SavedJoin const&) = delete;

  bool Add();  // the one on which the tables stand; false: there is no room for more
  std::size_t GetCount() const noexcept { return mParts.empty() ? 0 : mPlaces.size() / mParts.size(); }
  bool Enter(std::size_t number) const;  // false: its user does not see it any more
  void Leave() const noexcept;

private:
  static constexpr std::uint32_t kNull = ~std::uint32_t{0};
  struct Part {
    explicit Part(TableInfo& ofTable) : table(ofTable), rows(ofTable) { rows.Clear(); }
    TableInfo& table;
    SavedRows rows;
    std::unordered_map<std::uint64_t, std::uint32_t> places;  // of rows that are saved
  };
  std::deque<Part> mParts;
  std::vector<std::uint32_t> mPlaces;  // a saved row of each table, one combination after the other
};

}  // namespace VQL
