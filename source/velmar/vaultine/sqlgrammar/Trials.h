#pragma once

#include <array>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace VQL {

// What came of the trials of one parse, by their rule and first token. A rule that fails returns without a word, so
// each counts as failed from its beginning until it says where it ended.
class Trials {
public:
  enum : std::int32_t { kUntried = -2, kFailed = -1 };

  // For a text with so many tokens: then no trial takes memory.
  void Reset(std::size_t tokens) { mEnds.assign(tokens * mRules.size(), kUntried); }

  // Where the rule ended when it was tried here before; untried, it begins now.
  std::int32_t Begin(unsigned rule, std::int64_t start) {
    std::int32_t& end = Find(rule, start);
    if (end != kUntried) return end;
    end = kFailed;
    return kUntried;
  }
  void End(unsigned rule, std::int64_t start, std::int64_t end) {
    Find(rule, start) = static_cast<std::int32_t>(end);
  }

private:
  std::int32_t& Find(unsigned rule, std::int64_t start) {
    std::size_t column = 0;
    while (mRules[column] != rule && mRules[column] != 0) ++column;
    assert(column < mRules.size());
    mRules[column] = rule;
    std::size_t const place = static_cast<std::size_t>(start) * mRules.size() + column;
    if (place >= mEnds.size()) mEnds.resize(place + place / 2 + mRules.size(), kUntried);
    return mEnds[place];
  }

  std::array<unsigned, 3> mRules{};  // of the grammar that remember their trials
  std::vector<std::int32_t> mEnds;   // a row for each token
};

}  // namespace VQL
