#include "support/Task.h"

#include <gtest/gtest.h>

#include <thread>

#include "support/Thread.h"

namespace Velmar {
namespace {

struct Handler : TaskHandler {
  using TaskHandler::TaskHandler;
  void Begin(Task&) override { ++begun; }
  void End(Task&) override { --begun; }
  bool Continue(Task& task) override {
    percent = task.PercentDone();
    return goesOn;
  }
  int begun = 0;
  int percent = -1;
  bool goesOn = true;
};

TEST(TaskTest, StopsForGoodWhenTheUserCancels) {
  Handler handler;
  Task task(130, Task::kCancellable, 0, 200, &handler);
  task.Begin();
  EXPECT_EQ(handler.begun, 1);
  EXPECT_TRUE(task.Continue(50));
  EXPECT_EQ(handler.percent, 2500);
  EXPECT_TRUE(task.GetError() == 0);
  handler.goesOn = false;
  while (task.Continue()) {  // until the clock has moved
  }
  handler.goesOn = true;
  EXPECT_FALSE(task.ContinueIncrement(-10));
  EXPECT_EQ(task.GetCurrentValue(), 40);
  EXPECT_TRUE(task.GetError() == 1);
  task.End();
  task.End();
  EXPECT_EQ(handler.begun, 0);
}

TEST(TaskTest, OnlyATerminatedHandlerStopsWhatTheUserCannotCancel) {
  Handler handler;
  handler.goesOn = false;
  Thread::CurrentThread()->SetTaskHandler(&handler);
  Task task(142, Task::kNotCancellable, 0, 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_TRUE(task.Continue());
  EXPECT_EQ(handler.percent, 0);
  handler.SetTerminated(true);
  EXPECT_FALSE(task.Continue());
  handler.SetTerminated(false);
  EXPECT_FALSE(task.Continue());

  Task alone(0, Task::kCancellable, 0, 0);  // this thread has no handler any more
  EXPECT_TRUE(alone.Continue());
}

// Operations have locks then, or are half done.
TEST(TaskTest, NothingThatItsHandlerThrowsPasses) {
  struct : TaskHandler {
    void Begin(Task&) override { throw 1; }
    void Reset(Task&) override { throw 2; }
    void End(Task&) override { throw 3; }
    bool Continue(Task&) override { throw 4; }
    void OnEndNetworkingActivity() override { throw 5; }
  } handler;
  for (int const mode : {Task::kCancellable, Task::kNotCancellable}) {
    Task task(130, mode, 0, 200, &handler);
    task.Begin();
    task.Reset(100);
    task.SetNetworkingActive(false);
    EXPECT_TRUE(task.GetError() == 0);
    EXPECT_EQ(task.Continue(), mode == Task::kNotCancellable);
  }
  handler.AddUpdateFunction(&handler, [](TaskData const&) { throw 6; });
  EXPECT_FALSE(Task(130, Task::kCancellable, 0, 200, &handler).Continue());
}

TEST(TaskTest, TellsHowFarItIs) {
  Task task(1, 1, 100, 300, nullptr);
  struct {
    std::int64_t value;
    int percent;
  } const cases[] = {{0, 0}, {100, 0}, {150, 2500}, {300, 10000}, {400, 10000}};
  for (auto const& c : cases) {
    (void)task.Continue(c.value);
    EXPECT_EQ(task.PercentDone(), c.percent) << c.value;
  }
  task.Reset(-1);
  EXPECT_FALSE(task.ShowsProgress());
  EXPECT_EQ(task.PercentDone(), 0);
}

TEST(TaskThreadsTest, ShowsTheTaskOfAnotherThread) {
  TaskHandler::FunctionList waiting;  // as a session's queue that nobody empties for a while
  std::mutex mutex;
  TaskHandler handler([&](TaskHandler::FunctionList list) {
    std::lock_guard lock(mutex);
    waiting.splice(waiting.end(), list);
  });
  Task shown(130, 1, 0, 0, nullptr);
  handler.AddUpdateFunction(&shown, [&shown](TaskData const& data) { shown.Set(data); });
  std::thread([&handler] {
    Task task(130, 1, 0, 8, &handler);
    task.Begin(unistring::FromASCII("Finding"));
    for (int i = 1; i <= 4; ++i) {
      (void)task.Continue(i);
      handler.CallUpdateFunctions(task);
    }
  }).join();
  ASSERT_EQ(waiting.size(), 1u);
  auto const& [condition, function] = waiting.front();
  EXPECT_TRUE(condition(TaskHandler::kAsynchronous));
  EXPECT_TRUE(condition(TaskHandler::kBoth));
  EXPECT_FALSE(condition(TaskHandler::kSynchronous));
  function();
  EXPECT_EQ(shown.PercentDone(), 5000);  // the latest news
  EXPECT_EQ(shown.GetText(), unistring::FromASCII("Finding"));

  handler.RemoveUpdateFunction(&shown);
  EXPECT_EQ(handler.GetUpdateFunctionCount(), 0u);
  shown.Reset(100);
  function();
  EXPECT_EQ(shown.GetCurrentValue(), 0);
}

}  // namespace
}  // namespace Velmar
