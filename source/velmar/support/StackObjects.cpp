#include "support/StackObjects.h"

#include <functional>

namespace Velmar {

constinit thread_local StackObjects::Call* StackObjects::sCall = nullptr;

// Its own frame lies beneath all objects on the stack, and so it has to have one.
[[gnu::noinline]] void StackObjects::Count(void const* object, int step) noexcept {
  std::less<void const*> const isBeneath;
  if (isBeneath(object, __builtin_frame_address(0))) return;
  for (Call* call = sCall; call; call = call->mOuter) {
    if (!isBeneath(object, call)) continue;
    call->mCount += step;
    return;
  }
}

}  // namespace Velmar
