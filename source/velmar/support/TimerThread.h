#pragma once

#include "support/MsgQ.h"

namespace Velmar {

// The one thread behind all timers. It runs from the first use of a timer until the last user of the library has
// left; timers armed later start it again.
class TimerThread {
public:
  static void AddUser();
  static void RemoveUser();

  static void Arm(std::shared_ptr<TimerState> const& timer, std::uint32_t seconds, Msg* message);
  static void Cancel(TimerState& timer);
};

}  // namespace Velmar
