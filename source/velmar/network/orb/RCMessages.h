#pragma once

#include <cstdint>

namespace Velmar {

// What the network tells others.
struct RCMessages {
  enum ToBackgroundThread : std::int32_t { kCollectLocks = 505 };
  enum ToApplication : std::int32_t { kCallFailed = 10, kConnectionLost = 51 };
};

}  // namespace Velmar
