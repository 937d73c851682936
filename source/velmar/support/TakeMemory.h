#pragma once

#include <new>

namespace Velmar {

// For libraries that answer false or null without memory: asks them again for as long as the program finds some, as operator new does.
template <class Take>
auto TakeMemory(Take&& take) {
  for (;;) {
    if (auto const taken = take()) return taken;
    std::new_handler const handler = std::get_new_handler();
    if (!handler) throw std::bad_alloc();
    handler();
  }
}

}  // namespace Velmar
