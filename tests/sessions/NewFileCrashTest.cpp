#include "../files/Engine.h"
#include "../support/Killed.h"
#include "../support/TestFolder.h"

namespace Velmar {
namespace {

// Wherever the process that makes it ends, others find it whole, or may use its name.
TEST(NewFileCrashTest, IsWholeOrLeavesItsName) {
  TestFolder const folder;
  int refused = 0;
  for (int operations = 0, isWhole = 0; !isWhole; operations += 3) {
    SCOPED_TRACE(operations);
    int const result = WaitForProcess(StartProcess([&]() -> int {
      Engine const engine(folder.GetPath());
      DBSession session;
      std::shared_ptr<DBFileUser> file;
      Killer const killer(operations);
      ::_exit(session.CreateFileUser(file, engine.GetPath()) == 0 ? 0 : 1);
    }));
    ASSERT_LE(result, 0);
    isWhole = result == 0;
    Engine const engine(folder.GetPath());
    DBSession session;
    std::shared_ptr<DBFileUser> file;
    DBError const error = session.OpenFileUser(file, engine.GetPath());
    if (error != 0) {
      EXPECT_EQ(error, 807);
      ++refused;
      ASSERT_EQ(session.CreateFileUser(file, engine.GetPath()), 0);
    }
    EXPECT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(engine.GetPath().Delete(), 0);
    ASSERT_LT(operations, 1000);
  }
  EXPECT_GT(refused, 0);
}

}  // namespace
}  // namespace Velmar
