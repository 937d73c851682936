#pragma once

#include <chrono>
#include <thread>

namespace Velmar {

// Nothing here takes long on a machine that has time; on others it may.
template <class IsSo>
bool WaitFor(IsSo const& isSo, int seconds = 90) {
  for (auto const end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds); !isSo();) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  return true;
}

}  // namespace Velmar
