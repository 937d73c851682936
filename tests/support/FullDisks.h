#pragma once

#include <sys/stat.h>

#include <cerrno>

#include "support/WatchedCall.h"

namespace Velmar {

// While one exists no disk has room for anything new, nor has that of the temporary files.
struct FullDisks : FileWatcher {
  FullDisks() { sWatcher = this; }
  ~FullDisks() override { WatchedCall::EndWatch(); }
  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
    struct stat file;
    bool const grows = operation == kWrite && ::fstat(descriptor, &file) == 0 &&
                       offset + static_cast<std::int64_t>(size) > file.st_size;
    return grows ? ENOSPC : 0;
  }
  void After(Operation, int) override {}
};

}  // namespace Velmar
