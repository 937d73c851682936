#pragma once

#include <cstdint>

namespace Velmar {

class Msg;
struct TimerState;

// The one thread behind all timers. It runs from the first use of a timer until the last user of the library
// has left. Timers that are armed then wait for the next user, or the next timer, to start it again.
class TimerThread {
public:
  static void AddUser();
  static void RemoveUser();

  static void Arm(TimerState& timer, std::uint32_t seconds, Msg* message);
  static void Cancel(TimerState& timer);
};

}  // namespace Velmar
