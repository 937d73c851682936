#pragma once

#include <memory>

#include "support/Thread.h"

namespace Velmar {

// Each thread's own room for one page on its way to or from a file, so that no page-sized memory is asked for
// there. It begins as zeros.
class FourKBuffer : public Thread::Storage {
public:
  static constexpr std::size_t kSize = 4096;

  unsigned char* Buffer() const noexcept { return mBlock->bytes; }
  static FourKBuffer& GetFromThread(Thread* thread = nullptr) {
    return Thread::Storage::Get<FourKBuffer>(thread);
  }

private:
  struct Block {
    alignas(kSize) unsigned char bytes[kSize] = {};
  };
  std::unique_ptr<Block> mBlock = std::make_unique<Block>();
};

}  // namespace Velmar
