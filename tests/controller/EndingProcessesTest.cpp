#include "Workers.h"

namespace Velmar {
namespace {

class EndingProcessesTest : public WorkersTest {
protected:
  // The numbers in the list, as digits.
  int ReadAll() {
    EXPECT_EQ(WaitForProcess(StartWorker(folder.GetPath(),
                                         [&](Worker& worker) {
                                           worker.Start(true);
                                           worker.Open(worker.PathOf("List.jkd12"));
                                           for (int const number : worker.ReadAll())
                                             board.answered = 10 * board.answered + number;
                                         })),
              0);
    return board.answered;
  }
};

// As programs do that meet an error: the engine lies on their stack, and nobody stops it.
TEST_F(EndingProcessesTest, WhatWasCommittedBeforeAnExitIsThere) {
  EXPECT_EQ(WaitForProcess(StartWorker(folder.GetPath(),
                                       [](Worker& worker) {
                                         worker.Start(false);
                                         worker.Create("List.jkd12");
                                         worker.Expect(worker.Add(1) == 0 && worker.Add(2) == 0, "can't add");
                                         std::exit(worker.GetResult());
                                       })),
            0);
  EXPECT_EQ(ReadAll(), 12);
}

// It was to run another program, which isn't there, and destroys what its parent has in static variables.
TEST_F(EndingProcessesTest, AForkedCopyLeavesTheFilesToItsParent) {
  pid_t const parent = StartProcess([&] {
    static auto const worker = std::make_unique<Worker>(folder.GetPath());
    worker->Start(true);
    worker->Create("List.jkd12");
    worker->Expect(worker->Add(1) == 0, "can't add");
    int const copy = WaitForProcess(StartProcess([]() -> int { std::exit(3); }));
    worker->Expect(copy == 3, "the copy ends otherwise", copy);
    worker->Expect(worker->Add(2) == 0, "can't add any more");
    return worker->GetResult();  // without an end of the engine
  });
  EXPECT_EQ(WaitForProcess(parent), 0);
  EXPECT_EQ(ReadAll(), 12);
}

}  // namespace
}  // namespace Velmar
