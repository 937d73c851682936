#pragma once

#include <cstdint>

namespace Velmar {

// A forked process has its parent's ORB without the threads, and his lines to others. It leaves these to him, and has its own.
class ORBForks {
public:
  static void NotePort(std::uint16_t port) noexcept;  // where this process listens; 0: nowhere
  static void LeavePipesToParent();                   // before the ORB starts
  static void LeaveThreadsToParent();                 // when it runs already
};

}  // namespace Velmar
