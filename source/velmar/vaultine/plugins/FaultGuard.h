#pragma once

#include <functional>

namespace Velmar {

// Runs code of others. False: it threw, or the processor or the C library stopped it. What it held is lost
// then: its own locks, and memory. Where it is stopped amid the allocation of memory, or has StackObjects, the process ends.
bool RunGuarded(std::function<void()> const& code);

}  // namespace Velmar
