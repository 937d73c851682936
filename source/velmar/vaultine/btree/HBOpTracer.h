#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "HBKey.h"
#include "support/File.h"

namespace Velmar {

class HBPosition;

// Writes down every put, delete and copy at or below the key paths that a configuration file names, with the
// thread and its stack: for finding out who changes a node. Without the file, "HBOpTrace.txt" in folder 1,
// nobody asks it.
class HBOpTracer {
public:
  enum Operation : int { kCopy = 0, kDelete = 1, kPut = 2 };

  static HBOpTracer& Instance();
  // "[copy]", "[delete]" and "[put]" begin sections, each with key paths in their text form; "#" begins a
  // comment. True when deletes or puts are to be traced.
  bool ParseConfigFile();
  bool Trace(Operation operation, HBPosition const& position, HBAbstractKey const& key);

private:
  bool LogMatch(Operation operation, HBPosition const& position, HBAbstractKey const& matched,
                HBAbstractKey const& fullKey);

  std::vector<HBKey<255>> mPaths[3];
  std::mutex mMutex;
  std::unique_ptr<File> mLog;
  std::int64_t mLogSize = 0;
  std::uint64_t mMatches = 0;
};

}  // namespace Velmar
