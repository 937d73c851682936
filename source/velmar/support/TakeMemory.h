#pragma once

#include <new>

namespace Velmar {

// For libraries that answer false when there is no memory: asks them again for as long as the program finds some, as operator new does.
template <class Take>
void TakeMemory(Take&& take) {
  while (!take()) {
    std::new_handler const handler = std::get_new_handler();
    if (!handler) throw std::bad_alloc();
    handler();
  }
}

}  // namespace Velmar
