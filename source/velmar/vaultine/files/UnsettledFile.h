#pragma once

#include <cstdint>
#include <thread>
#include <vector>

#include "support/Path.h"

namespace Velmar {

// A local file that somebody is about to open or, once nobody has it any more, to close. All its pages may have to be looked at, or moved:
// those who want the same file wait for that, and nobody else. The thread that does it is never kept: it may show its progress, and open
// others.
class UnsettledFile {
public:
  // Under the mutex of the list of open files, which it leaves, or comes to before this ends. The number is the system's.
  explicit UnsettledFile(std::uint64_t identifier);
  ~UnsettledFile();
  UnsettledFile(UnsettledFile const&) = delete;
  UnsettledFile& operator=(UnsettledFile const&) = delete;

  // The system's number of one to which a path leads, 0 for none. Under the same mutex, which must not be held by those who wait.
  static std::uint64_t Find(std::vector<UniversalPath> const& paths);
  static void Await(std::uint64_t identifier);
  static void AwaitAll();

private:
  template <class Test>
  static bool IsAny(Test const& test);
  template <class Test>
  static void AwaitThose(Test const& test);

  std::uint64_t const mIdentifier;
  std::thread::id const mThread = std::this_thread::get_id();
};

}  // namespace Velmar
