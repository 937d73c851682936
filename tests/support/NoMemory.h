#pragma once

#include <sys/resource.h>

#include <chrono>
#include <cstdlib>
#include <new>
#include <optional>
#include <thread>
#include <vector>

namespace Velmar {

// While one exists, the system gives the process no memory, and malloc has none left.
class NoMemory {
public:
  NoMemory() {
    mTaken.reserve(1 << 20);
    ::getrlimit(RLIMIT_AS, &mFormer);
    rlimit const none{1 << 20, mFormer.rlim_max};
    ::setrlimit(RLIMIT_AS, &none);
    for (std::size_t size = 1 << 20; size >= 8; size = size > 1024 ? size / 2 : size - 8) {
      while (mTaken.size() < mTaken.capacity()) {
        void* const memory = std::malloc(size);
        if (!memory) break;
        mTaken.push_back(memory);
      }
    }
  }
  ~NoMemory() {
    ::setrlimit(RLIMIT_AS, &mFormer);
    for (void* const memory : mTaken) std::free(memory);
  }
  NoMemory(NoMemory const&) = delete;
  NoMemory& operator=(NoMemory const&) = delete;

private:
  std::vector<void*> mTaken;
  rlimit mFormer;
};

// The same for the thread that makes it until it asks for more, which it gets only where it has a right to the engine's reserve. Others wait.
class NoMemoryBeyondReserve {
public:
  NoMemoryBeyondReserve() {
    tIsHere = true;
    sReserve = std::set_new_handler([] {
      if (!tIsHere) return std::this_thread::sleep_for(std::chrono::milliseconds(1));
      sNone.reset();
      sReserve();
    });
    sNone.emplace();
  }
  ~NoMemoryBeyondReserve() {
    sNone.reset();
    std::set_new_handler(sReserve);
    tIsHere = false;
  }
  NoMemoryBeyondReserve(NoMemoryBeyondReserve const&) = delete;
  NoMemoryBeyondReserve& operator=(NoMemoryBeyondReserve const&) = delete;
  bool WasAsked() const noexcept { return !sNone; }

private:
  static inline std::optional<NoMemory> sNone;
  static inline std::new_handler sReserve = nullptr;
  static inline thread_local bool tIsHere = false;
};

}  // namespace Velmar
