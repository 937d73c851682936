#pragma once

#include <atomic>

namespace Velmar {

class HBFile;
class UniversalPath;

// Whoever keeps something beside a database that its pages refer to brings it to the disk before them. Called in each flush, when
// it is settled what goes into it, and without the file's storage lock; it uses the file for nothing.
class HBBesideFile {
public:
  using SyncCall = void (*)(HBFile& file);
  static void SetSyncCall(SyncCall call) noexcept { sSync.store(call, std::memory_order_release); }
  static void Sync(HBFile& file) {
    if (SyncCall const call = sSync.load(std::memory_order_acquire)) call(file);
  }

  // A converted database is about to take the place of the former one, which goes: what that has beside it is the new one's.
  using ReplaceCall = void (*)(UniversalPath const& former, UniversalPath const& made);
  static void SetReplaceCall(ReplaceCall call) noexcept { sReplace.store(call, std::memory_order_release); }
  static void Replace(UniversalPath const& former, UniversalPath const& made) {
    if (ReplaceCall const call = sReplace.load(std::memory_order_acquire)) call(former, made);
  }

private:
  static inline std::atomic<SyncCall> sSync{nullptr};
  static inline std::atomic<ReplaceCall> sReplace{nullptr};
};

}  // namespace Velmar
