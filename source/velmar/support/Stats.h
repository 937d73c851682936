#pragma once

#include <array>
#include <atomic>
#include <cstdint>

namespace Velmar {

// Counters that belong together.
template <int N>
class StatsItem {
public:
  std::uint64_t& operator[](int i) noexcept { return mCounts[i]; }
  std::uint64_t operator[](int i) const noexcept { return mCounts[i]; }
  StatsItem& operator+=(StatsItem const& other) noexcept {
    for (int i = 0; i < N; ++i) mCounts[i] += other.mCounts[i];
    return *this;
  }
  void Clear() noexcept { mCounts = {}; }

private:
  std::array<std::uint64_t, N> mCounts{};
};

// The same for several threads.
template <int N>
class StatsRecorder {
public:
  void Add(int i, std::uint64_t count) noexcept { mCounts[i].fetch_add(count, std::memory_order_relaxed); }
  StatsItem<N> Get(bool reset) noexcept {
    StatsItem<N> item;
    for (int i = 0; i < N; ++i) {
      item[i] = reset ? mCounts[i].exchange(0, std::memory_order_relaxed)
                      : mCounts[i].load(std::memory_order_relaxed);
    }
    return item;
  }

private:
  std::array<std::atomic<std::uint64_t>, N> mCounts{};
};

}  // namespace Velmar
