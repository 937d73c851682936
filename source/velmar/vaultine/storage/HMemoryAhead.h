#pragma once

#include <cstddef>
#include <functional>

namespace Velmar {

// The system clears memory when it is first touched, and a huge page takes longer for that than all that is then written
// there. So a thread has the next ones cleared in time, lest commits do it while others wait for the file. It runs from the
// first work on until the cache ends.
class HMemoryAhead {
public:
  static constexpr std::size_t kHugePage = 2 << 20;

  static void Begin();
  static void End();                           // waits for what is under way
  static void Do(std::function<void()> work);  // any thread; without a cache it is left undone
  static void Clear(void* hugePage) noexcept;  // now; what the page has already, stays
};

}  // namespace Velmar
