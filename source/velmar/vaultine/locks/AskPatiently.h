#pragma once

#include <cstdint>

#include "support/Clock.h"
#include "support/ErrorCodes.h"
#include "support/Thread.h"

namespace Velmar {

// Asks again while somebody else has it locked (8003), who will have done in a moment. He may have fallen asleep, and then that is the
// answer. A host may wait some of the time himself. `isPassing` tells whether a conflict is of such a kind.
template <class Ask, class IsPassing>
auto AskPatiently(Ask const& ask, std::uint32_t pause, IsPassing const& isPassing) {  // milliseconds
  constexpr std::int64_t kMostSeconds = 30;
  MicroTick const start = MicroTick::CurrentTick();
  for (;;) {
    auto const error = ask();
    bool const isOver = start.DiffCurrentMicroSecs() >= kMostSeconds * 1000000;
    if (error != kErrorLockConflict || isOver || !isPassing(error)) return error;
    Thread::Sleep(pause);
  }
}
template <class Ask>
auto AskPatiently(Ask const& ask, std::uint32_t pause = 10) {
  return AskPatiently(ask, pause, [](auto const&) { return true; });
}

}  // namespace Velmar
