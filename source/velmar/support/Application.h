#pragma once

#include <cxxabi.h>

namespace Velmar {

// The engine asks its application in the midst of its work, when others may wait for what it has, and when half of something may be done.
// So what the application throws there ends here.

// While it has its turn on this thread. What it lets the engine do there it hears of at once.
class ApplicationsTurn {
public:
  ApplicationsTurn() noexcept { ++sDepth; }
  ~ApplicationsTurn() { --sDepth; }
  ApplicationsTurn(ApplicationsTurn const&) = delete;
  ApplicationsTurn& operator=(ApplicationsTurn const&) = delete;
  static int GetDepth() noexcept { return sDepth; }

private:
  static inline constinit thread_local int sDepth = 0;
};

// Its answer, or false when it throws.
template <class Question>
bool AskApplication(Question const& question) {
  ApplicationsTurn const turn;
  try {
    return question();
  } catch (abi::__forced_unwind&) {  // the thread is cancelled
    throw;
  } catch (...) {
    return false;
  }
}

template <class Notice>
void TellApplication(Notice const& notice) {
  AskApplication([&] { return notice(), true; });
}

}  // namespace Velmar
