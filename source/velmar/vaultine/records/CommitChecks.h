#pragma once

#include <functional>
#include <utility>

#include "DBError.h"

namespace Velmar {

// While a commit checks its records it keeps others from values that have to stay the only ones, and so from new records, and from copying
// the file. But a formula may want something of another machine, which answers when it likes, or never. Whoever asks it lets go of all
// this first, and the commit begins its checks anew.
class CommitChecks {
public:
  explicit CommitChecks(std::function<void()> letGo)
      : mLetGo(std::move(letGo)), mOuter(std::exchange(sInner, this)) {}
  ~CommitChecks() { sInner = mOuter; }
  CommitChecks(CommitChecks const&) = delete;
  CommitChecks& operator=(CommitChecks const&) = delete;

  // Of this thread: a function of a formula may commit something, too.
  static bool AreUnderWay() noexcept { return sInner != nullptr; }
  static void LetGoOfAll() {
    for (CommitChecks const* each = sInner; each; each = each->mOuter) each->mLetGo();
  }

private:
  static inline constinit thread_local CommitChecks* sInner = nullptr;
  std::function<void()> const mLetGo;
  CommitChecks* const mOuter;
};

// For records that follow an edit of definitions: they are stored whatever these ask of entries. So nothing is looked for either,
// such as a value in an index that is still to be built.
struct LetsAllPass final : InteractiveErrorHandler {
  void Process(Error& error) override { error = 0; }
};

}  // namespace Velmar
