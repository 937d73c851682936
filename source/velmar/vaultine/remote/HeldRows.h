#pragma once

#include <cstdint>
#include <map>

namespace Velmar {

// Row numbers whose records are here as the host has them, those without a record among them.
class HeldRows {
public:
  std::uint64_t FindEnd(std::uint64_t row) const noexcept;  // of the run that it is in; 0 when it is in none
  void Add(std::uint64_t first, std::uint64_t last);
  bool Remove(std::uint64_t row);  // whether it was there
  void Clear() noexcept { mRuns.clear(); }

private:
  std::map<std::uint64_t, std::uint64_t> mRuns;  // the last row of each by its first
};

}  // namespace Velmar
