#pragma once

namespace Velmar {

class DBFile;

// Whoever is the last to let go of a file ends it. True for a hosted one: this thread is doing what hosts have told, and ends it after that.
struct HostedEnd {
  static inline bool (*sEndsLater)(DBFile& file) = nullptr;  // set by the floor that reaches hosts
};

}  // namespace Velmar
