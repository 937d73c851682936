#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <utility>
#include <vector>

// Keeps the compiler from leaving out the work behind a value.
template <class T>
void Consume(T const& value) {
  asm volatile("" : : "r"(&value) : "memory");
}

// Ends the program when something went wrong: its times would mean nothing.
inline void Check(bool condition, char const* what) {
  if (condition) return;
  std::fprintf(stderr, "%s\n", what);
  std::_Exit(1);
}

inline double Median(std::vector<double> values) {
  auto const middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

// The last line is for programs to read: how many times as long the peer took.
inline void PrintRow(char const* row, char const* peer, double ourNanoseconds, double theirNanoseconds,
                     double ratio) {
  std::printf("%-34s %10.1f ns  %-6s %10.1f ns\nratio: %s %s %.2f\n", row, ourNanoseconds, peer,
              theirNanoseconds, row, peer, ratio);
  std::fflush(stdout);
}

// For work that changes what it works on, and so can't be repeated: each of the two does it once, and has to give the
// same.
template <class Ours, class Theirs, class Work>
void CompareOnce(char const* row, char const* peer, int operations, Ours& ours, Theirs& theirs, Work&& work) {
  using Clock = std::chrono::steady_clock;
  auto const time = [&](auto& store) {
    auto const start = Clock::now();
    std::int64_t const result = work(store);
    std::chrono::duration<double, std::nano> const taken = Clock::now() - start;
    return std::pair(result, taken.count() / operations);
  };
  auto const [ourResult, ourTime] = time(ours);
  auto const [theirResult, theirTime] = time(theirs);
  if (ourResult != theirResult)
    std::fprintf(stderr, "%s: the two give different results: %lld, %lld\n", row,
                 static_cast<long long>(ourResult), static_cast<long long>(theirResult));
  PrintRow(row, peer, ourTime, theirTime, theirTime / ourTime);
}

// Runs the same work by us and by a peer in turns, so that other load on the machine meets both, and prints
// the median of how many times as long the peer took. Each of the two does one whole pass over its data.
template <class Ours, class Theirs>
void CompareWithPeer(char const* row, char const* peer, int operations, Ours ours, Theirs theirs) {
  using Clock = std::chrono::steady_clock;
  constexpr int kRounds = 31;
  constexpr double kShortestRound = 2e6;  // nanoseconds: what the clock and the caches add is lost in it
  auto const measure = [](auto& work, int passes) {
    auto const start = Clock::now();
    for (int i = 0; i < passes; ++i) work();
    return std::chrono::duration<double, std::nano>(Clock::now() - start).count() / passes;
  };
  auto const count = [&](auto& work) {
    measure(work, 1);
    return 1 + static_cast<int>(kShortestRound / measure(work, 3));
  };
  int const ourPasses = count(ours), theirPasses = count(theirs);
  std::vector<double> ourTimes, theirTimes, ratios;
  for (int round = 0; round < kRounds; ++round) {
    ourTimes.push_back(measure(ours, ourPasses) / operations);
    theirTimes.push_back(measure(theirs, theirPasses) / operations);
    ratios.push_back(theirTimes.back() / ourTimes.back());
  }
  PrintRow(row, peer, Median(ourTimes), Median(theirTimes), Median(ratios));
}
