/*
 * Checks that a trace file can name nodes and operations, and that matching changes are logged
 * with path and operation. A child process makes the changes, and its log is read after it has
 * ended.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "../support/Bytes.h"
#include "../support/Killed.h"
#include "TreeFile.h"
#include "support/Directory.h"

namespace Velmar {
namespace {

TEST(HBOpTracerTest, WritesDownWhoChangesTheNodesThatAreNamed) {
  TestFolder const folder;
  std::ofstream(folder.GetPath() + "/HBOpTrace.txt") << "[PUT]\r\n  01.02 # who?\r\n[delete]\n03\n";
  // Its log stays open as long as the process.
  pid_t const process = StartProcess([&] {
    Directory::SetDirectory(1, Directory(UniversalPath(unistring::FromUTF8(folder.GetPath() + "/"))));
    TreeFile const file;
    HBPosition root(file.Get(), KNull);
    // Only 01.02.03 lies below the traced 01.02, so the puts of 01 and 03 leave no entry.
    for (char const* const key : {"01", "01.02.03", "03"}) root.PutNode(Key(key));
    for (char const* const key : {"01.02.03", "03"}) root.Delete(Key(key));
    return 0;
  });
  ASSERT_EQ(WaitForProcess(process), 0);
  std::string const log = ReadFile(folder.Get("LOG_HBOPTRACE_" + std::to_string(process) + ".TXT"));
  std::string found;
  for (std::size_t at = 0; (at = log.find("  Path: ", at)) != std::string::npos;) {
    std::size_t const operation = log.find("  Operation: ", at);
    // The offsets 8 and 13 are the lengths of the two labels.
    found += log.substr(at + 8, log.find('\n', at) - at - 8) + " " +
             log.substr(operation + 13, log.find('\n', operation) - operation - 13) + "; ";
    at = operation;
  }
  EXPECT_EQ(found, "01.02.03 PUT; 03 DELETE; ");
}

}  // namespace
}  // namespace Velmar
