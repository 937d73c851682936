#pragma once

#include <sys/resource.h>

#include <cstdlib>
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

}  // namespace Velmar
