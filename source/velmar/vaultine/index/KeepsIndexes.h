#pragma once

namespace Velmar {

// While a commit of this thread keeps the indexes of a table from those who build them. It may have to wait for others then, and
// the application hears of that. When it looks for records there, who builds an index for them would wait for this thread.
class KeepsIndexes {
public:
  KeepsIndexes() noexcept { ++sCount; }
  ~KeepsIndexes() { --sCount; }
  KeepsIndexes(KeepsIndexes const&) = delete;
  KeepsIndexes& operator=(KeepsIndexes const&) = delete;
  static bool IsHere() noexcept { return sCount != 0; }

private:
  static inline thread_local int sCount = 0;
};

}  // namespace Velmar
