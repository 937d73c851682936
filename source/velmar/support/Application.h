#pragma once

#include <cxxabi.h>

namespace Velmar {

// The engine asks its application in the midst of its work, when others may wait for what it has, and when half of something may be done.
// So what the application throws there ends here.

// Its answer, or false when it throws.
template <class Question>
bool AskApplication(Question const& question) {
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
