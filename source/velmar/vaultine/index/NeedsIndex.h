#pragma once

namespace Velmar {

// For who walks through an index itself. Others read the records when it doesn't come to a guest, since commits make it outdated on its
// way. He has nothing else, and waits.
class NeedsIndex {
public:
  NeedsIndex() noexcept { ++sCount; }
  ~NeedsIndex() { --sCount; }
  NeedsIndex(NeedsIndex const&) = delete;
  NeedsIndex& operator=(NeedsIndex const&) = delete;
  static bool IsHere() noexcept { return sCount != 0; }

private:
  static inline thread_local int sCount = 0;
};

}  // namespace Velmar
