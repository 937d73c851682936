#include <thread>

#include "../files/Engine.h"
#include "DBSession.h"
#include "support/Thread.h"

namespace Velmar {
namespace {

TEST(DBSessionFunctionsThreadsTest, WindowsThreadRunsWhatOthersAskFor) {
  Engine const engine;
  DBSession session;
  struct Windows : TaskHandler {
    bool CanPresentUI() override { return true; }
  } windows;
  std::string done;
  bool mayRunB = false;
  session.PerformFunction(
      [&] {
        done += 'A';
        session.ProcessFunctions(TaskHandler::kBoth);  // does nothing in the midst of it
        session.PerformFunction([&] { done += 'D'; }, true);
      },
      true);
  session.PerformFunction([&] { done += 'B'; }, true, [&] { return mayRunB; });
  session.PerformFunction([&] { done += 'C'; }, true);
  session.ProcessFunctions(TaskHandler::kBoth);
  EXPECT_EQ(done, "");  // this thread shows nothing yet
  Thread* const thread = Thread::CurrentThread();
  thread->SetTaskHandler(&windows);
  session.ProcessFunctions(TaskHandler::kSynchronous);
  EXPECT_EQ(done, "");
  session.ProcessFunctions(TaskHandler::kAsynchronous);
  EXPECT_EQ(done, "AC");
  mayRunB = true;
  session.ProcessFunctions(TaskHandler::kBoth);
  EXPECT_EQ(done, "ACDB");

  std::atomic<bool> isOver{false};
  std::thread worker([&] {
    session.PerformFunction([&] { done += 'E'; }, false);
    done += 'F';  // not before that has run
    isOver = true;
  });
  while (!isOver) session.ProcessFunctions(TaskHandler::kBoth);
  worker.join();
  thread->SetTaskHandler(nullptr);
  EXPECT_EQ(done, "ACDBEF");
}

}  // namespace
}  // namespace Velmar
