#pragma once

#include <utility>

namespace Velmar {

// While one exists, its thread gets memory from a reserve when the system has no more. It is for work that can't be broken off: a file
// that has a part of a change, or a thread of the engine's own, which has nobody to tell. All else ends with std::bad_alloc as ever.
class MemoryReserve {
public:
  MemoryReserve() noexcept { ++sUses; }
  ~MemoryReserve() {
    if (--sUses == 0 && sIsUsed) Fill();
  }
  MemoryReserve(MemoryReserve const&) = delete;
  MemoryReserve& operator=(MemoryReserve const&) = delete;

  // For a part of such work that can be broken off, since somebody is told.
  class Pause {
  public:
    Pause() noexcept : mUses(std::exchange(sUses, 0)) {
      if (sIsUsed) Fill();
    }
    ~Pause() { sUses = mUses; }
    Pause(Pause const&) = delete;
    Pause& operator=(Pause const&) = delete;

  private:
    int const mUses;
  };

  // For a thread of which there must always be one, whatever it takes: with nothing left in reserve it waits until there is some. Others give
  // up after a while, since they may hold what is waited for.
  class Patience {
  public:
    Patience() noexcept { sUses += kPatient; }
    ~Patience() {
      if ((sUses -= kPatient) == 0 && sIsUsed) Fill();
    }
    Patience(Patience const&) = delete;
    Patience& operator=(Patience const&) = delete;
  };

  // Becomes the process's handler for want of memory, and asks the one before when there is nothing to give. An application that sets
  // its own afterwards goes without the reserve.
  static void Install();
  static void Remove();

  // Whether this thread has just found no memory. The error 2 alone doesn't tell: a text may be damaged, and an application's function may
  // mean anything by it.
  static bool WasRefused() noexcept;

private:
  static constexpr int kPatient = 1 << 20;  // more than there are within each other
  static void GiveBlock();
  static void Fill() noexcept;

  // Each change of a page and each lock asks for both, and so they cost one load.
  [[gnu::tls_model("initial-exec")]] static constinit thread_local int sUses;
  [[gnu::tls_model("initial-exec")]] static constinit thread_local bool sIsUsed;  // since it was filled
};

}  // namespace Velmar
