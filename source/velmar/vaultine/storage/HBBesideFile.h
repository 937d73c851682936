#pragma once

#include <atomic>

namespace Velmar {

class HBFile;

// Whoever keeps something beside a database that its pages refer to brings it to the disk before them. Called in each flush, when
// it is settled what goes into it, and without the file's storage lock; it uses the file for nothing.
class HBBesideFile {
public:
  using SyncCall = void (*)(HBFile& file);
  static void SetSyncCall(SyncCall call) noexcept { sSync.store(call, std::memory_order_release); }
  static void Sync(HBFile& file) {
    if (SyncCall const call = sSync.load(std::memory_order_acquire)) call(file);
  }

private:
  static inline std::atomic<SyncCall> sSync{nullptr};
};

}  // namespace Velmar
