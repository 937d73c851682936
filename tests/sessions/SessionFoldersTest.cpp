#include <algorithm>

#include "../files/Engine.h"
#include "../support/Killed.h"
#include "../support/TestFolder.h"
#include "support/Directory.h"

namespace Velmar {
namespace {

// Each process has a session of the same number. One of them is killed, and the next one tidies up.
TEST(SessionFoldersTest, StayAsLongAsTheirProcesses) {
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
  auto const getNotes = [] {
    std::vector<unistring> notes;
    static_cast<void>(
        Directory::GetTemporaryDirectory().ProcessFiles([&](UniversalPath const& path) -> Error {
          if (path.GetExtension() == u"txt") notes.push_back(path.GetBasename());
          return 0;
        }));
    std::sort(notes.begin(), notes.end());
    return notes;
  };
  auto const start = [&](unistring const& name) {
    std::size_t const before = getNotes().size();
    pid_t const process = StartProcess([&] {
      Engine const engine;
      DBSession const session;
      File notes(session.GetTempSessionDirectory().MakeUniversalPath(name + u".txt"));
      if (notes.Create() != 0) return 1;
      for (;;) ::pause();
    });
    EXPECT_TRUE(WaitUntil(process, [&] { return getNotes().size() > before; }));
    return process;
  };
  pid_t const killed = start(u"killed");
  pid_t const alive = start(u"alive");
  KillProcess(killed);
  EXPECT_EQ(getNotes(), (std::vector<unistring>{u"alive", u"killed"}));
  EXPECT_EQ(WaitForProcess(StartProcess([&] {
              Engine const engine;
              DBSession const session;
              File const own(session.GetTempSessionDirectory().MakeUniversalPath(u"own.txt"));
              session.DeleteAllTempSessionDirectories();
              return own.GetPath().Exists() || !session.GetTempSessionDirectory().Exists() ? 1 : 0;
            })),
            0);
  EXPECT_EQ(getNotes(), std::vector<unistring>{u"alive"});
  KillProcess(alive);
  ::setenv("TMPDIR", "/tmp", 1);
}

}  // namespace
}  // namespace Velmar
