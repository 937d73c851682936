#pragma once

#include <cstdint>
#include <thread>
#include <vector>

#include "support/Path.h"

namespace Velmar {

class DBFile;

// A local file that nobody has any more, until it is closed to the end. Its pages may have to move first, or all be looked at: those who
// want the same file wait for that, and nobody else. The thread that closes it is never kept: it may show its progress, and open others.
class ClosingFile {
public:
  explicit ClosingFile(DBFile const& file);  // under the mutex of the list of open files, which it leaves
  ~ClosingFile();
  ClosingFile(ClosingFile const&) = delete;
  ClosingFile& operator=(ClosingFile const&) = delete;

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
