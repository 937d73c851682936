#include "support/MemoryReserve.h"

#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <new>
#include <thread>

#include "support/Application.h"
#include "support/Clock.h"

namespace Velmar {

constinit thread_local int MemoryReserve::sUses = 0;
constinit thread_local bool MemoryReserve::sIsUsed = false;

namespace {

// Each has room for the largest buffer of a flush. Nobody writes there, so that they take addresses alone.
constexpr std::size_t kBlockSize = 320 << 10;
std::array<std::atomic<void*>, 16> sBlocks{};
std::atomic<std::new_handler> sFormer{nullptr};
std::atomic<bool> sIsInstalled{false};
constinit thread_local int sWaits = 0;  // of this thread for what others give back, since it was filled
constinit thread_local Tick sRefused;

}  // namespace

void MemoryReserve::Install() {
  Fill();
  // An application's handler that is there since may ask this one, and must not be asked by it.
  if (!sIsInstalled.exchange(true)) sFormer = std::set_new_handler(&GiveBlock);
}

void MemoryReserve::Remove() {
  if (std::get_new_handler() == &GiveBlock) {
    std::set_new_handler(sFormer);
    sIsInstalled = false;
  }
  for (std::atomic<void*>& block : sBlocks) std::free(block.exchange(nullptr));
}

// Whoever asks for memory tries again once this has come back.
void MemoryReserve::GiveBlock() {
  if (sUses > 0) {
    sIsUsed = true;
    for (std::atomic<void*>& block : sBlocks) {
      if (void* const memory = block.exchange(nullptr)) return std::free(memory);
    }
  }
  sRefused = Tick::CurrentTick();
  if (std::new_handler const former = sFormer) return former();
  // Threads without a right to it have taken it all. They break off what they do, and give it back.
  constexpr int kMostWaits = 10'000;  // milliseconds
  // What the application asks for in its turn may be more than there will ever be.
  bool const isPatient = sUses >= kPatient && ApplicationsTurn::GetDepth() == 0;
  if (isPatient || (sUses > 0 && ++sWaits <= kMostWaits))
    return std::this_thread::sleep_for(std::chrono::milliseconds(1));
  throw std::bad_alloc();
}

bool MemoryReserve::WasRefused() noexcept {
  constexpr std::uint32_t kMoment = 10;  // seconds, also on a busy machine
  return !sRefused.IsNever() && sRefused.DiffCurrentSecs() < kMoment;
}

void MemoryReserve::Fill() noexcept {
  sIsUsed = false;
  sWaits = 0;
  for (std::atomic<void*>& block : sBlocks) {
    if (block.load(std::memory_order_relaxed)) continue;
    void* const memory = std::malloc(kBlockSize);
    void* none = nullptr;
    if (!memory) return void(sIsUsed = true);  // later
    if (!block.compare_exchange_strong(none, memory)) std::free(memory);
  }
}

}  // namespace Velmar
