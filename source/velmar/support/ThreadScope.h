#pragma once

namespace Velmar {

// While a thread does something of which others that it calls on the way have to know: a class of its own for each such thing.
template <class Kind>
class ThreadScope {
public:
  ThreadScope() noexcept { ++sDepth; }
  ~ThreadScope() { --sDepth; }
  ThreadScope(ThreadScope const&) = delete;
  ThreadScope& operator=(ThreadScope const&) = delete;
  static bool IsHere() noexcept { return sDepth != 0; }

private:
  static inline constinit thread_local int sDepth = 0;
};

}  // namespace Velmar
