#pragma once

#include <sys/types.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <string>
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

// Until a thread waits for something; it tells its number when it is about to. False when it doesn't.
inline bool WaitUntilItWaits(std::atomic<pid_t> const& thread) {
  return WaitFor([&] {
    std::ifstream status("/proc/self/task/" + std::to_string(thread) + "/stat");
    std::string name;
    char state = 0;
    status >> name >> name >> state;
    return state == 'S';
  });
}

}  // namespace Velmar
