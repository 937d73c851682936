#pragma once

#include <cstdint>
#include <unordered_map>

namespace VQL {

// What came of the trials of one parse, by their rule and first token. A rule that fails returns without a word, so
// each counts as failed from its beginning until it says where it ended.
class Trials {
public:
  static constexpr std::int64_t kFailed = -1;

  // Where the rule ended when it was tried here before. Null: it begins now.
  std::int64_t const* Begin(unsigned rule, std::int64_t start) {
    auto const [trial, isNew] = mEnds.try_emplace(GetKey(rule, start), kFailed);
    return isNew ? nullptr : &trial->second;
  }
  void End(unsigned rule, std::int64_t start, std::int64_t end) { mEnds[GetKey(rule, start)] = end; }

private:
  static std::uint64_t GetKey(unsigned rule, std::int64_t start) noexcept {
    return static_cast<std::uint64_t>(start) << 16 | rule;
  }

  std::unordered_map<std::uint64_t, std::int64_t> mEnds;
};

}  // namespace VQL
