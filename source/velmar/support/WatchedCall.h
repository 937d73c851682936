#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "support/File.h"

namespace Velmar {

// A call of a file to the system, of which the watcher hears if there is one.
class WatchedCall {
public:
  WatchedCall(FileWatcher::Operation operation, int descriptor, std::int64_t offset, std::size_t& size);
  ~WatchedCall();
  WatchedCall(WatchedCall const&) = delete;
  WatchedCall& operator=(WatchedCall const&) = delete;

  int failure = 0;

  // Nobody is told any more. A watcher goes only after that, since other threads may be telling it something. Not within a call.
  static void EndWatch() noexcept;

private:
  class Use {
  public:
    Use() noexcept;
    ~Use();
    Use(Use const&) = delete;
    Use& operator=(Use const&) = delete;
    FileWatcher* watcher = nullptr;
  };

  Use const mUse;
  FileWatcher::Operation const mOperation;
  int const mDescriptor;

  static std::atomic<std::uint32_t> sTelling;
};

}  // namespace Velmar
