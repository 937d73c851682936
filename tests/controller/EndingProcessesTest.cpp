/*
 * Checks what a file contains after a process that worked in it has exited, been killed, met a
 * full disk or forked. Test bodies run in processes of their own and report through their exit
 * status and a board that the processes share. Another process then opens the file, verifies it
 * and reads its numbers back. The second half lets a parent and its forked copy go on with the
 * same engine, and ends one of them at a chosen write. Whatever was committed must be there
 * completely, and whatever was interrupted must be there completely or not at all.
 */
#include <fcntl.h>
#include <malloc.h>
#include <pthread.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <optional>
#include <thread>

#include "../files/PassPhrase.h"
#include "../support/FullDisks.h"
#include "../support/Sanitized.h"
#include "../support/WaitFor.h"
#include "DBExpressionEnv.h"
#include "DeferredJob.h"
#include "HBPosition.h"
#include "Workers.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/locks/DBLockType.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

// Reads the list in a fresh process, so that nothing in the memory of the one that wrote it can
// help. The file must also pass its verification.
class EndingProcessesTest : public WorkersTest {
protected:
  // The numbers in the list, as digits.
  int ReadAll(TestFolder const& place) {
    EXPECT_EQ(WaitForProcess(StartWorker(place.GetPath(),
                                         [&](Worker& worker) {
                                           worker.Start(true);
                                           worker.Open(worker.PathOf("List.jkd12"));
                                           worker.Expect(worker.file->GetMainFile()->Verify(nullptr) == 0,
                                                         "damaged");
                                           // Each number is appended as a decimal digit: 1 and 2
                                           // give 10 * 0 + 1 = 1, then 10 * 1 + 2 = 12. The board
                                           // keeps its value between calls, so a test that reads
                                           // in a loop sets it to 0 first. Leading zeros leave no
                                           // trace.
                                           for (int const number : worker.ReadAll())
                                             board.answered = 10 * board.answered + number;
                                         })),
              0);
    return board.answered;
  }
};

// As programs do that meet an error: the engine lies on their stack, and nobody stops it.
TEST_F(EndingProcessesTest, WhatWasCommittedBeforeAnExitIsThere) {
  // exit() runs the destructors of static objects and the atexit handlers, while quick_exit() runs
  // only what at_quick_exit registered. Neither unwinds the stack, so the worker's own destructor
  // isn't run in either case.
  for (auto const end : {&std::exit, &std::quick_exit}) {
    for (bool const isShared : {false, true}) {
      SCOPED_TRACE(isShared);
      board.answered = 0;
      TestFolder const own;
      EXPECT_EQ(WaitForProcess(StartWorker(own.GetPath(),
                                           [end, isShared](Worker& worker) {
                                             worker.Start(false);
                                             worker.Create("List.jkd12");
                                             if (isShared) worker.BeginToShare();
                                             worker.Expect(worker.Add(1) == 0 && worker.Add(2) == 0,
                                                           "can't add");
                                             end(worker.GetResult());
                                           })),
                0);
      EXPECT_EQ(ReadAll(own), 12);
    }
  }
}

// A program that only shows the list comes first afterwards. Its user types the pass phrase once. A flush that
// was broken off may have taken room for new pages, and no more.
TEST_F(EndingProcessesTest, WhoOnlyReadsFindsWhatAKilledProcessHasCommitted) {
  // The two lowest bits choose the case: 0 is neither, 1 encrypted, 2 grown and 3 both.
  for (int kind = 0; kind < 4; ++kind) {
    bool const isEncrypted = (kind & 1) != 0;
    bool const hasGrown = (kind & 2) != 0;
    SCOPED_TRACE(isEncrypted);
    SCOPED_TRACE(hasGrown);
    TestFolder const own;
    EXPECT_EQ(WaitForProcess(StartWorker(own.GetPath(),
                                         [&](Worker& worker) {
                                           PassPhraseAnswer const answer;
                                           worker.Start(true);
                                           worker.Create("List.jkd12");
                                           if (isEncrypted) {
                                             worker.file.reset();
                                             worker.Expect(EncryptFile(worker.PathOf("List.jkd12")) == 0,
                                                           "can't encrypt");
                                             worker.Open(worker.PathOf("List.jkd12"));
                                           }
                                           // The process kills itself only if everything before
                                           // has succeeded. Otherwise it ends in the ordinary way,
                                           // and the expected -1 doesn't come.
                                           if (worker.Add(1) == 0 && worker.Add(2) == 0 &&
                                               (!hasGrown || worker.file->GetMainFile()->Flush() == 0))
                                             ::raise(SIGKILL);
                                         })),
              -1);
    std::string const path = own.GetPath() + "/List.jkd12";
    // Appends three blocks that nothing in the file refers to, as a flush leaves them that has
    // enlarged the file and got no further.
    if (hasGrown)
      std::filesystem::resize_file(path, std::filesystem::file_size(path) + 3 * HPage::kBlockSize);
    EXPECT_EQ(WaitForProcess(StartWorker(own.GetPath(),
                                         [&](Worker& worker) {
                                           PassPhraseAnswer const answer;
                                           worker.Start(true);
                                           worker.Open(worker.PathOf("List.jkd12"), HBFile::kOpenReadOnly);
                                           worker.Expect(worker.file->IsReadOnly(), "can be changed");
                                           worker.Expect(worker.ReadAll() == std::vector{1, 2}, "not all");
                                           // The bool counts as 0 or 1: no question for a plain
                                           // file, exactly one for an encrypted one.
                                           worker.Expect(answer.questions == isEncrypted, "asked again",
                                                         answer.questions);
                                         })),
              0);
  }
}

TEST_F(EndingProcessesTest, AnExitWaitsForOthersWhoWorkInTheFile) {
  // Set in the forked worker, whose memory is a copy. The test's own variable stays false, so each
  // case starts afresh.
  static std::atomic<bool> sIsBusy{false};
  struct SlowDisk : FileWatcher {
    SlowDisk() { sWatcher = this; }
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      // Only the write that finds the flag unset is delayed. It sets the flag in the same step,
      // which lets the main thread call exit while this write is still under way.
      if (operation == kWrite && !sIsBusy.exchange(true)) ::usleep(300000);
      return 0;
    }
    void After(Operation, int) override {}
  };
  struct Case {
    char const* what;
    void (*work)(HBFile& file);
  } const cases[] = {{"changes it",
                      [](HBFile& file) {
                        // The change stays open for 300 ms after the flag is set, and the exit
                        // falls into that time.
                        HBWholeChange const change(&file);
                        sIsBusy = true;
                        ::usleep(300000);
                      }},
                     {"flushes it", [](HBFile& file) {
                        static_cast<void>(new SlowDisk);  // until the process ends
                        static_cast<void>(file.Flush());
                        // Set again for a flush that had nothing to write, since the main thread
                        // would otherwise wait for the flag without end.
                        sIsBusy = true;
                      }}};
  for (auto const end : {&std::exit, &std::quick_exit}) {
    for (auto const& [what, work] : cases) {
      SCOPED_TRACE(what);
      board.answered = 0;
      TestFolder const own;
      EXPECT_EQ(
          WaitForProcess(StartWorker(own.GetPath(),
                                     [end, work = work](Worker& worker) {
                                       worker.Start(false);
                                       worker.Create("List.jkd12");
                                       worker.Expect(worker.Add(1) == 0 && worker.Add(2) == 0, "can't add");
                                       std::thread(work, std::ref(*worker.file->GetMainFile())).detach();
                                       while (!sIsBusy) ::usleep(100);
                                       end(worker.GetResult());
                                     })),
          0);
      EXPECT_EQ(ReadAll(own), 12);
    }
  }
}

// They are older than much that the engine makes when it starts.
TEST_F(EndingProcessesTest, StaticObjectsStillWorkWithTheirFiles) {
  // A static Clerk is constructed before the engine starts, and static objects are destroyed in
  // reverse order. Its destructor therefore runs after those of static objects that the engine
  // made later, and still has to calculate, add, close and open.
  struct Clerk : Worker {
    using Worker::Worker;
    ~Clerk() {
      DBExpressionEnv formulas(file.get(), KUnknown);
      DBData next;
      Expect(formulas.Evaluate(Text(u"Length ( \"a\" & \"b\" )"), next) == 0, "can't calculate");
      // The formula joins "a" and "b" and takes the length, which is 2. With the 1 from before and
      // the 3 that follows after reopening, the list reads 123.
      Expect(Add(static_cast<int>(next.GetAsNumber().AsLongLong())) == 0, "can't add at the end");
      file.reset();
      Open(PathOf("List.jkd12"));
      Expect(Add(3) == 0, "can't add to a file that was opened at the end");
      // The text was fetched once while everything was running. The same call at the end must give
      // the same words.
      Expect(DBError::GetErrorDescriptionString(212) == refusal, "can't describe an error");
    }
    unistring refusal;
  };
  PassPhraseAnswer const answer;
  for (bool const isEncrypted : {false, true}) {
    SCOPED_TRACE(isEncrypted);
    board.answered = 0;
    TestFolder const own;
    EXPECT_EQ(WaitForProcess(StartProcess([&]() -> int {
                ::mallopt(M_PERTURB, 0x5A);  // nothing can be read any more once it is freed
                static Clerk clerk(own.GetPath());
                clerk.Start(false);
                clerk.Create("List.jkd12");
                if (isEncrypted) {
                  clerk.file.reset();
                  clerk.Expect(EncryptFile(clerk.PathOf("List.jkd12")) == 0, "can't encrypt");
                  clerk.Open(clerk.PathOf("List.jkd12"));
                }
                clerk.Expect(clerk.Add(1) == 0, "can't add");
                clerk.refusal = DBError::GetErrorDescriptionString(212);
                std::exit(clerk.GetResult());
              })),
              0);
    EXPECT_EQ(ReadAll(own), 123);
  }
}

// The folder for temporary files is on it, too.
TEST_F(EndingProcessesTest, WhatWasCommittedBeforeTheDiskWasFullIsThere) {
  // The null pointer stands for the third way to end: the worker's function returns and the worker
  // is destroyed normally.
  for (auto const end : {&std::exit, &std::quick_exit, static_cast<decltype(&std::exit)>(nullptr)}) {
    SCOPED_TRACE(end ? "exit" : "close");
    board.answered = 0;
    TestFolder const own;
    EXPECT_EQ(
        WaitForProcess(StartWorker(own.GetPath(),
                                   [&](Worker& worker) {
                                     worker.Start(false);
                                     worker.Create("List.jkd12");
                                     worker.Expect(worker.file->GetMainFile()->Flush() == 0, "can't flush");
                                     // A long delay keeps the commits that follow in memory, so
                                     // that the disk is already full when they have to be written.
                                     HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(600);
                                     // Three hundred records give the last flush more to store.
                                     // They are zeros, so ReadAll still answers 12.
                                     for (int i = 0; i < 300; ++i)
                                       worker.Expect(worker.Add(0) == 0, "can't add");
                                     worker.Expect(worker.Add(1) == 0 && worker.Add(2) == 0, "can't add");
                                     static_cast<void>(new FullDisks);  // until the process ends
                                     if (end) end(worker.GetResult());
                                   })),
        0);
    EXPECT_EQ(ReadAll(own), 12);
  }
}

// Its next flush would break off within the file, and close that by force.
TEST_F(EndingProcessesTest, AProcessThatMayNotWriteToTheEndOfAFileOnlyReadsIt) {
  TestFolder const own;
  EXPECT_EQ(WaitForProcess(StartWorker(own.GetPath(),
                                       [&](Worker& worker) {
                                         worker.Start(false);
                                         worker.Create("List.jkd12");
                                         HBFile& file = *worker.file->GetMainFile();
                                         worker.Expect(worker.Add(1) == 0 && file.Flush() == 0, "can't add");
                                         rlimit former;
                                         ::getrlimit(RLIMIT_FSIZE, &former);
                                         // Only the soft limit is lowered. The hard one stays as
                                         // it was, which allows the process to raise the limit
                                         // again further down.
                                         rlimit const few{8192, former.rlim_max};
                                         ::setrlimit(RLIMIT_FSIZE, &few);
                                         worker.Expect(worker.Add(2) == kErrorDiskFull,
                                                       "takes what it can't store");
                                         // The refused record must not remain in memory as
                                         // something to flush. The flush succeeds, the file stays
                                         // open, and once the limit is lifted 3 can be added. The
                                         // list then reads 13, without the 2.
                                         worker.Expect(file.Flush() == 0 && file.IsOpen(), "is closed");
                                         ::setrlimit(RLIMIT_FSIZE, &former);
                                         worker.Expect(worker.Add(3) == 0, "can't go on");
                                       })),
            0);
  EXPECT_EQ(ReadAll(own), 13);
}

// As when the handler of a signal calls exit(): static objects end on the thread that is amid the change.
TEST_F(EndingProcessesTest, WhatAnExitInterruptsIsNotThere) {
  HBKey<255> const path{HBInt32Key(99)};
  // Bit 0 chooses between a change in progress and a mere share of the file. Bit 1 decides whether
  // an engine has already been started and ended in this process.
  for (int const kind : {0, 1, 2, 3}) {
    bool const isWholeChange = (kind & 1) != 0;
    bool const hasRunBefore = (kind & 2) != 0;
    SCOPED_TRACE(isWholeChange);
    SCOPED_TRACE(hasRunBefore);
    board.answered = 0;
    TestFolder const own;
    EXPECT_EQ(WaitForProcess(StartProcess([&]() -> int {
                ::alarm(60);  // it may wait for itself
                // The temporary worker is destroyed at the end of this statement, so its engine
                // has come and gone before the static one is made.
                if (hasRunBefore) Worker(own.GetPath()).Start(false);
                static Worker worker(own.GetPath());
                worker.Start(false);
                worker.Create("List.jkd12");
                HBFile* const file = worker.file->GetMainFile();
                worker.Expect(worker.Add(1) == 0 && worker.Add(2) == 0 && file->Flush() == 0, "can't add");
                if (!isWholeChange) {
                  // The thread that calls exit has the file itself at that moment. Waiting for it
                  // to let go would mean waiting for itself, which the alarm would end.
                  FileShare const share(file);
                  std::exit(worker.GetResult());
                }
                HBWholeChange const change(file);
                // Stored within a change that isn't finished. The exit must not complete it, so
                // the path has no node when the next process looks.
                HBPosition(file, KNull).Put(path, "half", 4);
                std::exit(worker.GetResult());
              })),
              0);
    EXPECT_EQ(WaitForProcess(StartWorker(own.GetPath(),
                                         [&](Worker& worker) {
                                           worker.Start(false);
                                           worker.Open(worker.PathOf("List.jkd12"));
                                           HBPosition root(worker.file->GetMainFile(), KNull);
                                           worker.Expect(root.Get(path) == HBPosition::kNoNode,
                                                         "half a change is there");
                                         })),
              0);
    EXPECT_EQ(ReadAll(own), 12);
  }
}

// Its handler calls exit() while the engine waits for the disk, or its main thread for nothing.
TEST_F(EndingProcessesTest, AnExitInTheHandlerOfASignalEndsTheProgram) {
  struct Signaller : FileWatcher {
    Signaller() { sWatcher = this; }
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      // raise() returns 0 when it has worked, so a flush would go on normally if the handler
      // returned. The handler calls exit instead, in the midst of the engine's call.
      return operation == kFlush ? ::raise(SIGUSR1) : 0;
    }
    void After(Operation, int) override {}
  };
  enum Amid { kACommit, kAFlush, kNothing };
  for (Amid const amid : {kACommit, kAFlush, kNothing}) {
    SCOPED_TRACE(amid);
    board.answered = 0;
    TestFolder const own;
    EXPECT_EQ(WaitForProcess(StartProcess([&]() -> int {
                ::alarm(60);  // it may wait for itself
                static Worker worker(own.GetPath());
                // The log is switched on only for the commit, the case in which adding a record
                // has to meet a flush by itself.
                worker.Start(amid == kACommit);
                worker.Create("List.jkd12");
                worker.Expect(worker.Add(1) == 0 && worker.Add(2) == 0, "can't add");
                std::signal(SIGUSR1, [](int) { std::exit(worker.GetResult()); });
                // Nothing is in progress here, and no watcher is installed. The exit can then
                // close the file properly, which GetDBInfo confirms below.
                if (amid == kNothing) return ::raise(SIGUSR1);
                static_cast<void>(new Signaller);
                return amid == kACommit ? worker.Add(3).GetCode()
                                        : worker.file->GetMainFile()->Flush().GetCode();
              })),
              0);
    std::uint64_t change = 0;
    std::int64_t length = 0;
    bool const isClosed =
        HBFile::GetDBInfo(UniversalPath(unistring::FromUTF8(own.GetPath() + "/List.jkd12")), change, length);
    EXPECT_EQ(isClosed, amid == kNothing);
    int const numbers = ReadAll(own);
    // An interrupted commit may or may not have reached the file, so 12 and 123 are both accepted
    // there. In the other two cases nothing was being added, and 12 is the only answer.
    EXPECT_TRUE(numbers == 12 || (amid == kACommit && numbers == 123)) << numbers;
  }
}

// Ends the process last of all, when every library has destroyed its static objects. Whoever still writes there does so in this memory.
bool sLooksBack = false;
// Takes much of the freed memory back and fills it with the letter x in pieces of 16 to 1920
// bytes, as i % 120 runs from 0 to 119. After 200 ms any other letter shows that a thread has
// written into memory that was no longer its own, and the status becomes 42.
void LookBack(int, void*) {
  if (!sLooksBack) return;
  static std::array<std::string, 12000> memory;
  for (std::size_t i = 0; i < memory.size(); ++i) memory[i].assign(16 + i % 120 * 16, 'x');
  ::usleep(200000);
  for (std::string const& piece : memory) {
    if (piece.find_first_not_of('x') != piece.npos) ::_exit(42);
  }
}
// Sooner than libraries begin.
void AwaitEnd(int, char**, char**) { ::on_exit(&LookBack, nullptr); }
// Functions in this section run before the initialisers of shared libraries. Exit handlers run in
// the reverse order of their registration, so the one registered first is called last.
[[gnu::section(".preinit_array"), gnu::used]] void (*sAwaitEnd)(int, char**, char**) = &AwaitEnd;

// A thread of the ORB still watches the line by which his host calls him.
TEST_F(EndingProcessesTest, GuestsOfOtherMachinesEndByAnExit) {
  pid_t const host = StartHost();
  EXPECT_EQ(WaitForProcess(StartWorker(other.GetPath(),
                                       [&](Worker& worker) {
                                         worker.Start(false);
                                         worker.OpenAsGuest(board, u"127.0.0.2");  // passes for another one
                                         worker.Expect(worker.Add(1) == 0, "can't add");
                                         // Set in this worker alone. The handler is registered in
                                         // the other processes too, but returns at once there.
                                         sLooksBack = true;
                                         std::exit(worker.GetResult());
                                       })),
            0);
  KillProcess(host);
}

// Ends when the engine's static objects have gone, but not those of the ORB.
struct BehindTheEngine {
  // Tells the guest by isDone = 1 that this point of the exit is reached, and holds the process
  // there until the guest has set another value. Without a board it does nothing, which is the
  // case in processes other than the host.
  ~BehindTheEngine() {
    if (!board) return;
    board->isDone = 1;
    while (board->isDone == 1) ::usleep(1000);
  }
  Board* board = nullptr;
} sBehindTheEngine;

// They log in by threads that nobody stops.
TEST_F(EndingProcessesTest, GuestsDoNotBreakTheExitOfTheirHost) {
  // The two processes take turns by way of the board. The host publishes its port, the guest opens
  // the file and sets answered to 1, and the host begins to exit. Its static object then sets
  // isDone to 1, the guest logs in once more while the host is half gone, and isDone = 2 lets the
  // host finish. Both must end with 0.
  pid_t const host = StartWorker(folder.GetPath(), [&](Worker& worker) {
    ::alarm(60);
    ::mallopt(M_PERTURB, 0x5A);  // nothing can be read any more once it is freed
    worker.Start(false);
    worker.Create("Shared.jkd12");
    worker.BeginToShare();
    board.port = RCNetworkStack::GetListeningPort();
    while (board.answered == 0) ::usleep(1000);
    sBehindTheEngine.board = &board;
    std::exit(worker.GetResult());
  });
  ASSERT_TRUE(WaitUntil(host, [&] { return board.port != 0; }));
  pid_t const guest = StartWorker(other.GetPath(), [&](Worker& worker) {
    worker.Start(false);
    worker.OpenAsGuest(board);
    board.answered = 1;
    while (board.isDone == 0) ::usleep(1000);
    DBSession another(DBAuthenticationInfo(u"Admin", u""));
    std::shared_ptr<DBFileUser> file;
    DBError const error = another.OpenFileUser(file, worker.file->GetUniversalPath());
    worker.Expect(error == 0, "can't log in", error.GetCode());
    board.isDone = 2;
  });
  EXPECT_EQ(WaitForProcess(host), 0);
  EXPECT_EQ(WaitForProcess(guest), 0);
}

// Whether the system may give a signal to one of this process's threads, which would end it.
bool ReachesThreads(int signal) {
  for (auto const& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::ifstream status(thread.path() / "status");
    for (std::string line; std::getline(status, line);) {
      // The mask is hexadecimal and follows the seven characters of "SigBlk:". Signal n has bit n
      // - 1, so SIGTERM, which is 15, is tested at bit 14. A clear bit means that this thread
      // would take the signal.
      if (line.starts_with("SigBlk:") && (std::stoull(line.substr(7), nullptr, 16) >> (signal - 1) & 1) == 0)
        return true;
    }
  }
  return false;
}

// Its main thread has blocked a signal once everything was started, and waits for that.
TEST_F(EndingProcessesTest, ProgramsGetTheirSignalsThemselves) {
  pid_t const host = StartHost();
  EXPECT_EQ(WaitForProcess(StartWorker(other.GetPath(),
                                       [&](Worker& worker) {
                                         worker.Start(true);
                                         worker.OpenAsGuest(board);
                                         worker.Expect(worker.Add(1) == 0, "can't add");
                                         // Blocked in the main thread alone, after the engine and
                                         // its connection have started their threads. A thread
                                         // takes over the mask of the one that creates it, so
                                         // those threads haven't got this mask and must block the
                                         // signal on their own account.
                                         sigset_t signals;
                                         ::sigemptyset(&signals);
                                         ::sigaddset(&signals, SIGTERM);
                                         ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
                                         worker.Expect(WaitFor([] { return !ReachesThreads(SIGTERM); }),
                                                       "the engine takes a signal");
                                       })),
            0);
  KillProcess(host);
}

class ForkedProcessesTest : public EndingProcessesTest {
#ifdef VELMAR_SANITIZED
  void SetUp() override { GTEST_SKIP() << "threads that aren't copied may have the sanitizer's own locks"; }
#endif

protected:
  // With more than it has room for.
  static void FillCache(HBFile* file, char letter = 'x') {
    // With the cache at size 0, the 5000 values of 1000 bytes, about 5 MB, can't stay in memory
    // and pages have to be written early. They lie below key 99, and the letter tells whose they
    // are.
    HBEngine::sEngine->GetCacheMgr()->SetCacheSize(0);
    std::string const text(1000, letter);
    HBWholeChange const change(file);
    HBPosition root(file, KNull);
    for (int i = 0; i < 5000; ++i) {
      HBKey<255> key{HBInt32Key(99)};
      key.Append(HBInt32Key(i));
      root.Put(key, text.data(), 1000);
    }
  }

  // Nothing of it is flushed by itself.
  static void BeginList(Worker& worker, bool isLogged) {
    // The long flush delay leaves it to the test when something is written. MakeList, in contrast,
    // keeps the usual delay and already adds the number 1.
    worker.Start(isLogged);
    HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(600);
    worker.Create("List.jkd12");
  }
  static void MakeList(Worker& worker, bool isLogged) {
    worker.Start(isLogged);
    worker.Create("List.jkd12");
    worker.Expect(worker.Add(1) == 0, "can't add");
  }

  // A parent works, forks and ends. Answers the process that goes on then.
  template <class Work, class End, class GoOn>
  pid_t StartDaemon(std::string const& folder, Work const& work, End const& end, GoOn const& goOn) {
    ::prctl(PR_SET_CHILD_SUBREAPER, 1);
    // Will carry the daemon's process number, so an old value must be gone before the parent waits
    // for it.
    board.isDone = 0;
    pid_t const parent = StartProcess([&] {
      // On the heap, so that `end` can destroy the worker, release it undestroyed or leave the
      // process, as the case requires.
      auto worker = std::make_unique<Worker>(folder);
      work(*worker);
      pid_t const self = ::getpid();
      StartProcess([&] {
        ::prctl(PR_SET_PDEATHSIG, 0);
        // Published after the daemon has given up the signal that would kill it together with its
        // parent. The parent waits for this value, so it can't end too soon. The daemon goes on
        // once its parent's number has changed, and then asks for the signal again with regard to
        // its new parent.
        board.isDone = ::getpid();
        while (::getppid() == self) ::usleep(1000);
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        goOn(*worker);
        int const result = worker->GetResult();
        // The result is read first, because the worker that holds it is gone afterwards. Its
        // destruction belongs to what is tested: the daemon has to end an engine that it didn't
        // start.
        worker.reset();
        return result;
      });
      while (board.isDone == 0) ::usleep(1000);
      int const result = worker->GetResult();
      end(worker);
      return result;
    });
    // WNOWAIT leaves the ended parent as a zombie, so his process number still exists while the
    // daemon works. The daemon must not take him for a living one.
    siginfo_t ended{};  // nobody awaits him, as in many a container
    EXPECT_EQ(::waitid(P_PID, static_cast<id_t>(parent), &ended, WEXITED | WNOWAIT), 0);
    EXPECT_EQ(ended.si_status, 0);
    return board.isDone;
  }
  template <class Work, class End, class GoOn>
  int RunDaemon(std::string const& folder, Work const& work, End const& end, GoOn const& goOn) {
    return WaitForProcess(StartDaemon(folder, work, end, goOn));
  }

  // Together to the file that a worker has and to another one.
  static DBError AddToBoth(Worker& worker, std::shared_ptr<DBFileUser>& other, int number) {
    DBTransaction transaction;
    DBRecordCursor first = worker.Begin();
    // Begin works on the file that the worker has at the moment. Swapping back and forth gives one
    // cursor in each file and leaves both pointers as they were. The single transaction makes the
    // two records one commit.
    worker.file.swap(other);
    DBRecordCursor second = worker.Begin();
    worker.file.swap(other);
    for (DBRecordCursor* const record : {&first, &second}) {
      worker.Expect(record->Create(transaction) == 0 && Worker::Put(transaction, *record, number) == 0,
                    "can't put");
    }
    return transaction.Commit();
  }
  // What they have in common is in memory alone.
  static void ChangeBoth(Worker& worker, std::shared_ptr<DBFileUser>& list) {
    BeginList(worker, false);
    list = std::move(worker.file);
    worker.Create("Other.jkd12");
    // Both files are flushed while still empty, so that the commit that follows is the only thing
    // not yet on disk. Afterwards `list` has List.jkd12 and the worker has Other.jkd12, an
    // arrangement on which the callers rely.
    worker.Expect(list->GetMainFile()->Flush() == 0 && worker.file->GetMainFile()->Flush() == 0,
                  "can't flush");
    worker.Expect(AddToBoth(worker, list, 1) == 0, "can't add");
  }
};

// It was to run another program, which isn't there, and destroys what its parent has on his stack or in static variables.
TEST_F(ForkedProcessesTest, AForkedCopyLeavesTheFilesToItsParent) {
  pid_t const parent = StartProcess([&] {
    static std::unique_ptr<Worker> worker;
    worker = std::make_unique<Worker>(folder.GetPath());
    worker->Start(true);
    worker->Create("List.jkd12");
    worker->Expect(worker->Add(1) == 0, "can't add");
    // The first copy leaves the worker to the static destructors of exit(), the second destroys it
    // beforehand. Status 3 shows that the copy reached its end in its own way, without a crash.
    for (bool const isOnStack : {false, true}) {
      int const copy = WaitForProcess(StartProcess([&]() -> int {
        if (isOnStack) worker.reset();
        std::exit(3);
      }));
      worker->Expect(copy == 3, "the copy ends otherwise", copy);
    }
    worker->Expect(worker->Add(2) == 0, "can't add any more");
    return worker->GetResult();  // without an end of the engine
  });
  EXPECT_EQ(WaitForProcess(parent), 0);
  EXPECT_EQ(ReadAll(folder), 12);
}

// The last commit of its parent is in memory alone when he forks.
TEST_F(ForkedProcessesTest, WhatADaemonCommitsIsThere) {
  for (bool const isLogged : {false, true}) {
    for (bool const isKilled : {false, true}) {
      SCOPED_TRACE(testing::Message() << isLogged << isKilled);
      board.answered = 0;
      TestFolder const own;
      int const daemon = RunDaemon(
          own.GetPath(), [&](Worker& worker) { MakeList(worker, isLogged); },
          [&](std::unique_ptr<Worker>& worker) {
            if (!isKilled) std::exit(worker->GetResult());
            // Released without being destroyed, so the parent ends without closing the file or
            // stopping the engine. What he had only in memory then survives in the daemon alone.
            static_cast<void>(worker.release());
          },
          [&](Worker& worker) {
            // Forces pages out of the daemon's cache before its commit, so that writing in the
            // parent's file is tried under load and not just at the end.
            FillCache(worker.file->GetMainFile());
            DBError const error = worker.Add(2);
            worker.Expect(error == 0, "can't add in a daemon", error.GetCode());
            if (isKilled && worker.GetResult() == 0) ::raise(SIGKILL);
          });
      EXPECT_EQ(daemon, isKilled ? -1 : 0);
      EXPECT_EQ(ReadAll(own), 12);
    }
  }
}

// A backup is made. Nobody there would tell a guest of its end: the thread that does is the parent's.
TEST_F(ForkedProcessesTest, GuestsOfADaemonWaitForTheEndOfACopy) {
  pid_t const daemon = StartDaemon(
      folder.GetPath(),
      [&](Worker& worker) {
        worker.Start(false);
        worker.Create("Shared.jkd12");
        worker.Expect(worker.Add(3) == 0, "can't add");
      },
      [&](std::unique_ptr<Worker>& worker) { std::exit(worker->GetResult()); },
      [&](Worker& worker) {
        worker.BeginToShare();
        board.port = RCNetworkStack::GetListeningPort();
        while (board.answered != 1) ::usleep(1000);
        worker.Expect(worker.file->Pause(kDBLockR, 0) == 0, "can't pause");
        // The guest waits until this is no longer 1. It reads 2 if the pause has succeeded and 0
        // if something has failed, so it doesn't wait in vain.
        board.answered = worker.GetResult() == 0 ? 2 : 0;
        ::usleep(100'000);
        worker.Expect(worker.file->Resume() == 0, "can't resume");
        for (;;) ::pause();
      });
  ASSERT_TRUE(WaitUntil(daemon, [&] { return board.port != 0; }));
  EXPECT_EQ(WaitForProcess(StartWorker(other.GetPath(),
                                       [&](Worker& worker) {
                                         worker.Start(false);
                                         worker.OpenAsGuest(board);
                                         board.answered = 1;
                                         while (board.answered == 1) ::usleep(1000);
                                         ::alarm(60);  // rather than wait for ever
                                         worker.Expect(board.answered == 2, "not paused");
                                         DBRecordCursor record = worker.Begin();
                                         DBTransaction changes;
                                         worker.Expect(record.GetNext(), "no record");
                                         // Begins while the file is paused. It has to wait for the
                                         // Resume, about 100 ms later, and then succeed; if nobody
                                         // tells the guest, the alarm ends it.
                                         worker.Expect(Worker::Put(changes, record, 5) == 0, "no change");
                                       })),
            0);
  KillProcess(daemon);
}

// Before a call that changes a file. Behind all of it, if it has fewer: then `whole` is there.
[[noreturn]] void EndAmid(std::function<void()> const& work, int after, std::string const& whole) {
  struct End : FileWatcher {
    explicit End(int calls) : left(calls) { sWatcher = this; }
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      // Counts down the calls other than reads and leaves the process before the one that finds 0.
      // With `after` = 2, two calls are let through and the third isn't made. The counter is
      // atomic because several threads may write.
      if (operation != kRead && left-- == 0) ::_exit(0);
      return 0;
    }
    void After(Operation, int) override {}
    std::atomic<int> left;
  } end(after);
  work();
  // Stops the counting before the marker file is written, so that the marker can't be cut off
  // itself. Its existence tells the loops of the tests that `after` has exceeded the number of
  // calls.
  WatchedCall::EndWatch();
  std::ofstream(whole).put('1');
  ::_exit(0);
}
[[noreturn]] void EndAmidFlush(HBFile& file, int after, std::string const& whole) {
  EndAmid([&] { static_cast<void>(file.Flush()); }, after, whole);
}

// Both have in memory what was to be written. Of a file that was there before a flush writes the last page, too, which nobody has changed.
TEST_F(ForkedProcessesTest, ADaemonGoesOnWhenTheEndOfItsParentBreaksAFlushOff) {
  for (int const kind : {0, 1, 2, 3}) {
    bool const isLogged = kind % 2 != 0;
    bool const wasThere = kind >= 2;
    bool isWhole = false;
    // Each round lets the parent's flush get two calls further, until one comes through
    // completely. A failure ends the loop too, as later rounds would mostly repeat it.
    for (int after = isLogged ? 2 : 1; !isWhole && !HasFailure(); after += 2) {
      SCOPED_TRACE(testing::Message() << isLogged << wasThere << " " << after);
      board.answered = 0;
      TestFolder const own;
      std::string const whole = own.GetPath() + "/whole";
      EXPECT_EQ(RunDaemon(
                    own.GetPath(),
                    [&](Worker& worker) {
                      BeginList(worker, isLogged);
                      if (wasThere) {
                        // Gives the file many pages and opens it anew, so that the flush meets an
                        // existing file in which little has changed.
                        FillCache(worker.file->GetMainFile());
                        worker.file.reset();
                        worker.Open(worker.PathOf("List.jkd12"));
                      }
                      worker.Expect(worker.Add(1) == 0, "can't add");
                    },
                    [&](std::unique_ptr<Worker>& worker) {
                      EndAmidFlush(*worker->file->GetMainFile(), after, whole);
                    },
                    [](Worker& worker) {
                      DBError const error = worker.Add(2);
                      worker.Expect(error == 0, "can't add in a daemon", error.GetCode());
                    }),
                0);
      EXPECT_EQ(ReadAll(own), 12);
      isWhole = std::filesystem::exists(whole);
    }
  }
}

// Who goes on with one of them alone has what they had in common, if the other one has it.
TEST_F(ForkedProcessesTest, ADaemonHasAllOfACommitOrNothingWhenTheEndOfItsParentBreaksItsFlushOff) {
  bool isWhole = false;
  for (int after = 0; !isWhole && !HasFailure(); ++after) {
    SCOPED_TRACE(after);
    TestFolder const own;
    std::string const whole = own.GetPath() + "/whole";
    std::shared_ptr<DBFileUser> list;
    EXPECT_EQ(RunDaemon(
                  own.GetPath(), [&](Worker& worker) { ChangeBoth(worker, list); },
                  [&](std::unique_ptr<Worker>& worker) {
                    // Only Other.jkd12 is flushed here. The commit also concerns List.jkd12, whose
                    // share is still in memory when the parent ends.
                    EndAmidFlush(*worker->file->GetMainFile(), after, whole);
                  },
                  [&](Worker& worker) {
                    // The worker starts with Other.jkd12, and the swap at the end of each round
                    // brings the other file, so the names follow the pointer. Where adding fails,
                    // the file is opened anew from disk. After two rounds the pointers are as they
                    // were.
                    for (char const* const name : {"Other.jkd12", "List.jkd12"}) {
                      if (worker.Add(2) != 0) {
                        worker.file.reset();
                        worker.Open(worker.PathOf(name));
                        worker.Expect(worker.Add(2) == 0, "can't add to a file that was opened anew");
                      }
                      worker.file.swap(list);
                    }
                    std::vector<int> const others = worker.ReadAll();
                    worker.file.swap(list);
                    // Either both lists have 1 and 2, or both have 2 alone. A 1 in just one of
                    // them would be half of the parent's commit.
                    worker.Expect(worker.ReadAll() == others, "half of a commit is there");
                    // The variable belongs to the test and not to the worker, so the worker's end
                    // wouldn't close this file. The daemon has to let go of it before the worker
                    // is destroyed.
                    list.reset();
                  }),
              0);
    isWhole = std::filesystem::exists(whole);
  }
}

// It is killed while it commits to both, or to one alone. What its parent has committed to both is in memory until then.
TEST_F(ForkedProcessesTest, AKilledDaemonHasAllOfACommitOrNothing) {
  for (bool const isToBoth : {false, true}) {
    bool isWhole = false;
    for (int after = 0; !isWhole && !HasFailure(); after += 3) {
      SCOPED_TRACE(testing::Message() << isToBoth << " " << after);
      TestFolder const own;
      std::string const whole = own.GetPath() + "/whole";
      std::shared_ptr<DBFileUser> list;
      EXPECT_EQ(RunDaemon(
                    own.GetPath(), [&](Worker& worker) { ChangeBoth(worker, list); },
                    [](std::unique_ptr<Worker>& worker) { static_cast<void>(worker.release()); },
                    [&](Worker& worker) {
                      EndAmid(
                          [&] {
                            // The worker has Other.jkd12, so a commit to one file alone concerns
                            // that one. Its 2 is taken out of the comparison below, whether it has
                            // arrived or not. What remains is the parent's commit, which must be
                            // in both files or in neither.
                            worker.Expect((isToBoth ? AddToBoth(worker, list, 2) : worker.Add(2)) == 0,
                                          "can't add");
                          },
                          after, whole);
                    }),
                0);
      EXPECT_EQ(WaitForProcess(StartWorker(own.GetPath(),
                                           [&](Worker& worker) {
                                             worker.Start(false);
                                             worker.Open(worker.PathOf("List.jkd12"));
                                             std::vector<int> const numbers = worker.ReadAll();
                                             worker.file.reset();
                                             worker.Open(worker.PathOf("Other.jkd12"));
                                             std::vector<int> others = worker.ReadAll();
                                             if (!isToBoth) std::erase(others, 2);
                                             worker.Expect(numbers == others, "half of a commit is there");
                                           })),
                0);
      isWhole = std::filesystem::exists(whole);
    }
  }
}

// What its parent has flushed as he ended is newer than the daemon's own last flush.
TEST_F(ForkedProcessesTest, ADaemonThatIsKilledAmidItsFirstFlushLeavesAllOfItOrNothing) {
  constexpr int kValues = 40;
  constexpr int kStep = 10;  // each in a page of its own
  auto const keyOf = [](int number) { return HBKey<255>{HBInt32Key(1'000'000 + number)}; };
  auto const put = [&](Worker& worker, char letter, int step) {
    HBPosition root(worker.file->GetMainFile(), KNull);
    std::string const text(1000, letter);
    // With step 1 this writes the values 1 to 40, with step 10 only 10, 20, 30 and 40. The second
    // kind changes a few places in a file that is already on disk.
    for (int i = step; i <= kValues; i += step) root.Put(keyOf(i), text.data(), 1000);
  };
  bool isWhole = false;
  for (int after = 0; !isWhole && !HasFailure(); after += 3) {
    SCOPED_TRACE(after);
    TestFolder const own;
    std::string const whole = own.GetPath() + "/whole";
    EXPECT_EQ(RunDaemon(
                  own.GetPath(),
                  [&](Worker& worker) {
                    BeginList(worker, false);
                    put(worker, 'a', 1);
                    worker.Expect(worker.file->GetMainFile()->Flush() == 0, "can't flush");
                    put(worker, 'b', kStep);
                  },
                  [](std::unique_ptr<Worker>& worker) { std::exit(worker->GetResult()); },
                  [&](Worker& worker) {
                    HBFile* const file = worker.file->GetMainFile();
                    // Called before the daemon changes anything, so that it builds on the state
                    // that its parent has left on disk by his exit.
                    worker.Expect(file->TakeOver() == 0, "can't go on");
                    put(worker, 'c', kStep);
                    EndAmidFlush(*file, after, whole);
                  }),
              0);
    isWhole = std::filesystem::exists(whole);
    EXPECT_EQ(WaitForProcess(StartWorker(own.GetPath(),
                                         [&](Worker& worker) {
                                           worker.Start(false);
                                           worker.Open(worker.PathOf("List.jkd12"));
                                           HBPosition root(worker.file->GetMainFile(), KNull);
                                           std::string found;
                                           for (int i = kStep; i <= kValues; i += kStep) {
                                             char text[1000] = {};
                                             std::uint32_t size = 0;
                                             root.Get(keyOf(i), text, size, sizeof text);
                                             found += text[0];
                                           }
                                           // The four values must have the same letter. The
                                           // parent's b is allowed while the daemon's flush was
                                           // cut off, but not once the marker says that it came
                                           // through. A missing value would show as a zero byte,
                                           // since the buffer is cleared for each key, and an a
                                           // would mean that the parent's flush was lost.
                                           worker.Expect(found == "cccc" || (found == "bbbb" && !isWhole),
                                                         found.c_str());
                                         })),
              0);
  }
}

// Its parent has just begun to change it, and no flush has come yet. A large one would take minutes.
TEST_F(ForkedProcessesTest, ADaemonDoesNotReadAllOfAFileBeforeItsFirstCommit) {
  struct Reads : FileWatcher {
    int Before(Operation operation, int, std::int64_t, std::size_t& size) override {
      if (operation == kRead) bytes += size;
      return 0;
    }
    void After(Operation, int) override {}
    std::atomic<std::uint64_t> bytes{0};
  } reads;
  EXPECT_EQ(RunDaemon(
                folder.GetPath(),
                [](Worker& worker) {
                  BeginList(worker, false);
                  FillCache(worker.file->GetMainFile());
                  // Opened anew after about 5 MB were stored, so the file is large while only the
                  // record that follows has changed it.
                  worker.file.reset();
                  worker.Open(worker.PathOf("List.jkd12"));
                  worker.Expect(worker.Add(1) == 0, "can't add");
                },
                [](std::unique_ptr<Worker>& worker) { static_cast<void>(worker.release()); },
                [&](Worker& worker) {
                  std::uint64_t const all = std::filesystem::file_size(folder.GetPath() + "/List.jkd12");
                  // The watcher is set after the size is taken and just before the commit, so the
                  // sum has only what this commit reads. Half of the file is a generous limit that
                  // reading all of it would exceed.
                  FileWatcher::sWatcher = &reads;
                  worker.Expect(worker.Add(2) == 0, "can't add in a daemon");
                  WatchedCall::EndWatch();
                  worker.Expect(reads.bytes < all / 2, "reads all of it");
                }),
            0);
  EXPECT_EQ(ReadAll(folder), 12);
}

// Whoever forks lets a short one end. The new process gets a long one half done, without the thread that is at it.
TEST_F(ForkedProcessesTest, ADaemonWaitsForNoJobOfItsParent) {
  static std::atomic<bool> isAtWork;
  struct Job final : DeferredJob {
    Job(DBFileUser const& fileUser, bool isLong) : DeferredJob(fileUser, KUnknown), mIsLong(isLong) {}
    void Perform(DBFileUser& fileUser) override {
      std::optional<HBWholeChange> change;
      // The short job has a change open while it sleeps for a tenth of a second, so a fork that
      // didn't let it end would copy a half-finished change. The long one holds none and sleeps
      // for 100 seconds, longer than the daemon's alarm allows.
      if (!mIsLong) change.emplace(fileUser.GetMainFile());
      isAtWork = true;
      ::usleep(mIsLong ? 100'000'000 : 100'000);
    }
    bool const mIsLong;
  };
  for (bool const isLong : {false, true}) {
    SCOPED_TRACE(isLong);
    board.answered = 0;
    TestFolder const own;
    EXPECT_EQ(RunDaemon(
                  own.GetPath(),
                  [&](Worker& worker) {
                    MakeList(worker, false);
                    worker.Expect(
                        worker.file->GetSession().AddDeferredJob(std::make_unique<Job>(*worker.file, isLong)),
                        "takes no job");
                    while (!isAtWork) ::usleep(1000);
                  },
                  [](std::unique_ptr<Worker>&) { ::_exit(0); },
                  [](Worker& worker) {
                    ::alarm(60);  // it may wait for ever
                    worker.Expect(worker.Add(2) == 0, "can't add in a daemon");
                    DBError later;
                    // Deferral is permitted, yet the answer must be false, which leaves the work
                    // to the caller. A daemon that accepted the job would have no thread to
                    // perform it.
                    worker.Expect(!worker.file->GetSession().ScheduleJob(
                                      std::make_unique<Job>(*worker.file, false), true, later),
                                  "leaves work to a thread that a daemon lacks");
                  }),
              0);
    EXPECT_EQ(ReadAll(own), 12);
  }
}

TEST_F(ForkedProcessesTest, ADaemonOpensAnewWhatItsParentHasChanged) {
  EXPECT_EQ(RunDaemon(
                folder.GetPath(), [](Worker& worker) { MakeList(worker, false); },
                [](std::unique_ptr<Worker>& worker) {
                  worker->Expect(worker->Add(2) == 0, "can't add any more");
                  worker.reset();
                },
                [](Worker& worker) {
                  // The parent has committed 2 after the fork, so the daemon's copy of the file is
                  // out of date. The commit must fail with 803 and store nothing. After reopening,
                  // 3 is added behind 1 and 2, which gives 123.
                  DBError const error = worker.Add(7);
                  worker.Expect(error == 803, "adds to what it doesn't know", error.GetCode());
                  worker.file.reset();
                  worker.Open(worker.PathOf("List.jkd12"));
                  worker.Expect(worker.Add(3) == 0, "can't add to what it has opened");
                }),
            0);
  EXPECT_EQ(ReadAll(folder), 123);
}

// One of the two files that it wants to change together.
TEST_F(ForkedProcessesTest, ADaemonStoresNothingWhenItsParentHasChangedOneOfItsFiles) {
  std::shared_ptr<DBFileUser> list;
  EXPECT_EQ(RunDaemon(
                folder.GetPath(),
                [&](Worker& worker) {
                  MakeList(worker, false);
                  list = std::move(worker.file);
                  worker.Create("Other.jkd12");
                },
                [](std::unique_ptr<Worker>& worker) {
                  // Changes Other.jkd12 only, and leaves without closing anything. For the daemon,
                  // List.jkd12 is still as it knows it, while the other file is not.
                  worker->Expect(worker->Add(2) == 0 && worker->file->GetMainFile()->Flush() == 0,
                                 "can't add any more");
                  ::_exit(worker->GetResult());
                },
                [&](Worker& worker) {
                  DBError const error = AddToBoth(worker, list, 3);
                  worker.Expect(error == 803, "adds to what it doesn't know", error.GetCode());
                  list.reset();
                }),
            0);
  // The daemon's 3 must not be in the list either, although that file alone would have accepted
  // it.
  EXPECT_EQ(ReadAll(folder), 1);
}

// Then their numbers are those of its own files.
TEST_F(ForkedProcessesTest, ADaemonMayCloseAllThatItsParentHadOpen) {
  for (bool const isLogged : {false, true}) {
    SCOPED_TRACE(isLogged);
    board.answered = 0;
    TestFolder const own;
    auto const work = [&](Worker& worker) { MakeList(worker, isLogged); };
    auto const goOn = [](Worker& worker) {
      constexpr int kMost = 300;
      int const log = ::open(worker.PathOf("log.txt").StdioPath().c_str(), O_CREAT | O_RDWR, 0600);
      // Closes the descriptors that were inherited from the parent and then gives their numbers to
      // the log, as dup() takes the lowest free one. If the engine still wrote or closed by an old
      // number, it would hit the log.
      for (int i = STDERR_FILENO + 1; i < kMost; ++i) {
        if (i != log) ::close(i);
      }
      while (::dup(log) < kMost) continue;
      worker.Expect(worker.Add(7) != 0, "adds to a file that it has closed");
      worker.file.reset();
      // An empty log shows that nothing was written by an old number, neither by the refused
      // commit nor by closing the file. The check after it shows that the log's own descriptor is
      // still open.
      worker.Expect(std::filesystem::file_size(worker.PathOf("log.txt").StdioPath()) == 0,
                    "writes into another file");
      worker.Expect(::fcntl(log, F_GETFD) == 0, "closes another file");
      worker.Open(worker.PathOf("List.jkd12"));
      worker.Expect(worker.Add(2) == 0, "can't add to what it has opened");
    };
    EXPECT_EQ(RunDaemon(
                  own.GetPath(), work, [](std::unique_ptr<Worker>& worker) { worker.reset(); }, goOn),
              0);
    EXPECT_EQ(ReadAll(own), 12);
  }
}

// It can't go on with what its parent has changed since.
TEST_F(ForkedProcessesTest, AForkedProcessKeepsNobodyFromTheFileOfAnEndedParent) {
  for (bool const isLogged : {false, true}) {
    SCOPED_TRACE(isLogged);
    board.answered = 0;
    TestFolder const own;
    // The helper does nothing but exist, with copies of its parent's descriptors. They must not
    // keep a lock on the file, or the reader below couldn't open it.
    pid_t const helper = StartDaemon(
        own.GetPath(), [&](Worker& worker) { MakeList(worker, isLogged); },
        [](std::unique_ptr<Worker>& worker) {
          worker->Expect(worker->Add(2) == 0, "can't add any more");
          std::exit(worker->GetResult());
        },
        [](Worker&) { ::pause(); });
    EXPECT_EQ(ReadAll(own), 12);
    KillProcess(helper);
  }
}

TEST_F(ForkedProcessesTest, AForkedProcessKeepsNoPortOfAnEndedHost) {
  pid_t const helper = StartDaemon(
      folder.GetPath(),
      [&](Worker& worker) {
        worker.Start(true);
        worker.Create("Shared.jkd12");
        worker.BeginToShare();
        board.port = RCNetworkStack::GetListeningPort();
      },
      [](std::unique_ptr<Worker>& worker) { ::_exit(worker->GetResult()); }, [](Worker&) { ::pause(); });
  // The test asks from its own process, with the port that the host published on the board. The
  // helper is still running at that moment, so a listening socket that it had inherited would show
  // here.
  RCNetworkStack::SetListeningPort(static_cast<std::uint16_t>(board.port.load()));
  EXPECT_FALSE(RCNetworkStack::PlatformIsPortAlreadyInUse());
  KillProcess(helper);
}

// Servers fork their workers when they have loaded everything. A guest among these would wait for ever when another one has read what was
// to wake him.
TEST_F(ForkedProcessesTest, GuestsReadNothingThatIsMeantForOthers) {
  std::vector<int> pipes;  // of this process, each with its other end behind it
  for (int i = STDERR_FILENO + 1; i < 100; ++i) {
    struct stat one, next;
    // Looks for two neighbouring descriptors that are the ends of one pipe, recognised by the same
    // inode, and close on exec. These are the pipes that forked processes share with this one.
    if (::fstat(i, &one) == 0 && ::fstat(i + 1, &next) == 0 && S_ISFIFO(one.st_mode) &&
        one.st_ino == next.st_ino && ::fcntl(i, F_GETFD) == FD_CLOEXEC)
      pipes.push_back(i);
  }
  ASSERT_FALSE(pipes.empty());
  // Sends one byte, the terminating zero of the empty string, into each pipe before the others are
  // forked. Whoever reads from an inherited pipe would take this byte away.
  for (int const pipe : pipes) ASSERT_EQ(::write(pipe + 1, "", 1), 1);
  pid_t const host = StartHost();
  EXPECT_EQ(WaitForProcess(StartWorker(other.GetPath(),
                                       [&](Worker& worker) {
                                         worker.Start(false);
                                         worker.OpenAsGuest(board, u"127.0.0.2");
                                         worker.Expect(worker.Add(1) == 0, "can't add");
                                       })),
            0);
  KillProcess(host);
  for (int const pipe : pipes) {
    int size = 0;
    ::ioctl(pipe, FIONREAD, &size);
    // The byte must still be there after a host and a guest have worked. It is then taken out, so
    // that the pipes are left as they were found.
    EXPECT_EQ(size, 1);
    char byte;
    if (size > 0) static_cast<void>(!::read(pipe, &byte, 1));
  }
}

// By his line the other one would store for him, or wait for ever.
TEST_F(ForkedProcessesTest, AForkedProcessLeavesTheHostOfItsParentToHim) {
  pid_t const host = StartHost();
  EXPECT_EQ(WaitForProcess(StartWorker(
                other.GetPath(),
                [&](Worker& worker) {
                  worker.Start(false);
                  worker.OpenAsGuest(board, u"127.0.0.2");  // passes for another machine
                  worker.Expect(worker.Add(1) == 0, "can't add");
                  pid_t const forked = StartProcess([&] {
                    // The forked process may not use the connection it has inherited: its commit
                    // fails with kErrorHostLost and the 0 is not stored. With a connection of its
                    // own it can add 2.
                    worker.Expect(worker.Add(0) == kErrorHostLost, "has his host");
                    worker.file.reset();
                    worker.OpenAsGuest(board, u"127.0.0.2");
                    worker.Expect(worker.Add(2) == 0, "can't add by itself");
                    board.isDone = 1;
                    // Waits for the 3 that its parent adds over the old connection. Seeing three
                    // records shows that both connections are alive and that each side hears of
                    // the other's changes.
                    worker.Expect(WaitFor([&] { return worker.ReadAll().size() == 3; }), "hears nothing");
                    return worker.GetResult();
                  });
                  worker.Expect(WaitUntil(forked, [&] { return board.isDone != 0; }), "can't go on");
                  worker.Expect(worker.Add(3) == 0, "can't go on");
                  worker.Expect(WaitForProcess(forked) == 0, "the forked process fails");
                  worker.Expect(WaitFor([&] {
                                  return worker.ReadAll() == std::vector<int>{1, 2, 3};
                                }),
                                "others are there");
                })),
            0);
  KillProcess(host);
}

// Whoever tries it hears so.
TEST_F(ForkedProcessesTest, NobodyCommitsInAFileOfHisParent) {
  for (bool const isLogged : {false, true}) {
    SCOPED_TRACE(isLogged);
    board.answered = 0;
    TestFolder const own;
    pid_t const parent = StartWorker(own.GetPath(), [&](Worker& worker) {
      MakeList(worker, isLogged);
      int const copy = WaitForProcess(StartProcess([&] {
        FillCache(worker.file->GetMainFile());
        // The parent is still alive and owns the file, so the copy's commit is refused with 803.
        // Filling the cache beforehand makes the copy want to write out pages, which must not
        // reach the file either.
        DBError const error = worker.Add(7);
        worker.Expect(error == 803, "adds in its parent's file", error.GetCode());
        std::exit(worker.GetResult());
        // Not reached, but it makes the return type of the lambda int.
        return 1;
      }));
      worker.Expect(copy == 0, "the copy fails", copy);
      worker.Expect(worker.Add(2) == 0 && worker.file->GetMainFile()->Flush() == 0, "can't add any more");
      worker.file.reset();
      worker.Open(worker.PathOf("List.jkd12"));
      worker.Expect(worker.Add(3) == 0, "can't add any more");
    });
    EXPECT_EQ(WaitForProcess(parent), 0);
    EXPECT_EQ(ReadAll(own), 123);
  }
}

// What a find or a sort needs lies there.
TEST_F(ForkedProcessesTest, AForkedProcessWritesNothingIntoItsParentsTemporaryFile) {
  pid_t const parent = StartWorker(folder.GetPath(), [&](Worker& worker) {
    worker.Start(false);
    HBFile* const file = HBEngine::sEngine->GetGlobalTempFile();
    FillCache(file);
    int const copy = WaitForProcess(StartProcess([&] {
      // Writes the same keys with another letter, in a copy of the same engine. If both processes
      // used one temporary file, these pages would overwrite the parent's.
      FillCache(file, 'y');
      return 0;
    }));
    worker.Expect(copy == 0, "the copy fails", copy);
    HBPosition root(file, KNull);
    std::string text;
    // Reads back everything below key 99. The limit is 10 << 20, about 10.5 million bytes, well
    // above the 5 million stored, so a shorter text means lost pages and not a cut.
    static_cast<void>(root.ReadTree(HBInt32Key(99), text, 10 << 20));
    worker.Expect(text.size() >= 5'000'000, "pages are missing", static_cast<int>(text.size()));
    worker.Expect(text.find("yyyy") == std::string::npos, "another's pages are there");
  });
  EXPECT_EQ(WaitForProcess(parent), 0);
}

// A service that has forked its workers and ended.
TEST_F(ForkedProcessesTest, ForkedProcessesHaveTemporaryFilesOfTheirOwn) {
  auto const fill = [](Worker& worker) {
    worker.Start(false);
    FillCache(HBEngine::sEngine->GetGlobalTempFile());
  };
  auto const readBesideAnother = [](Worker& worker) {
    HBFile* const file = HBEngine::sEngine->GetGlobalTempFile();
    // The daemon's parent has ended his engine, and yet the daemon must still find the pages he
    // had stored. Another forked process writes its own meanwhile, so the daemon takes the part
    // that the parent has in the test before.
    int const other = WaitForProcess(StartProcess([&] {
      FillCache(file, 'y');
      return 0;
    }));
    worker.Expect(other == 0, "the other one fails", other);
    std::string text;
    static_cast<void>(HBPosition(file, KNull).ReadTree(HBInt32Key(99), text, 10 << 20));
    worker.Expect(text.size() >= 5'000'000, "pages are missing", static_cast<int>(text.size()));
    worker.Expect(text.find("yyyy") == std::string::npos, "another's pages are there");
  };
  EXPECT_EQ(RunDaemon(
                folder.GetPath(), fill, [](auto& worker) { worker.reset(); }, readBesideAnother),
            0);
}

// As daemons do, which have no thread of their parent's to write for them.
TEST_F(ForkedProcessesTest, WhatAForkedProcessCommitsSurvivesItsKill) {
  pid_t const parent = StartProcess([&] {
    auto const worker = std::make_unique<Worker>(folder.GetPath()).release();
    worker->Start(false);
    return WaitForProcess(StartProcess([&] {
      worker->Create("List.jkd12");
      worker->Expect(worker->Add(1) == 0 && worker->Add(2) == 0, "can't add");
      // Killed right after its second commit, without closing. The parent returns the resulting -1
      // as his own status, of which the system keeps the low eight bits, and so 255 is expected.
      return worker->GetResult() == 0 ? ::raise(SIGKILL) : 1;
    }));
  });
  EXPECT_EQ(WaitForProcess(parent), 255);
  EXPECT_EQ(ReadAll(folder), 12);
}

// Another thread has at that moment what each new session needs.
TEST_F(ForkedProcessesTest, AForkedProcessMakesAFileWhileOthersAreAtWork) {
  pid_t const parent = StartWorker(folder.GetPath(), [&](Worker& worker) {
    worker.Start(false);
    DBSession const session(DBAuthenticationInfo(u"Admin", u""));
    std::atomic<bool> isBusy{false};
    std::thread other([&] {
      // The other thread stays inside the visit for 50 ms, and the fork falls into that time.
      // Whatever it holds for the visit has no owner in the new process, where opening a session
      // must still work.
      DBSession::VisitSession(session.GetSessionID(), [&](DBSession&) {
        isBusy = true;
        ::usleep(50000);
      });
    });
    while (!isBusy) ::usleep(100);
    int const copy = WaitForProcess(StartProcess([&] {
      ::alarm(60);  // it may wait for ever
      DBSession const own(DBAuthenticationInfo(u"Admin", u""));
      worker.Create("List.jkd12");
      worker.Expect(worker.Add(1) == 0 && worker.Add(2) == 0, "can't add");
      return worker.GetResult();
    }));
    worker.Expect(copy == 0, "the forked process fails", copy);
    other.join();
  });
  EXPECT_EQ(WaitForProcess(parent), 0);
  EXPECT_EQ(ReadAll(folder), 12);
}

// Its threads use the engine under that, one of them when it is about to fork.
TEST_F(ForkedProcessesTest, AProgramHasALockOfItsOwnWhenItForks) {
  static std::mutex own;
  static std::atomic<bool> isForking{false};
  EXPECT_EQ(WaitForProcess(StartWorker(folder.GetPath(),
                                       [](Worker& worker) {
                                         ::alarm(60);  // it may wait for itself
                                         auto const release = [] { own.unlock(); };
                                         auto const grab = [] {
                                           isForking = true;
                                           own.lock();
                                         };
                                         ::pthread_atfork(grab, release, release);
                                         worker.Start(false);
                                         worker.Create("List.jkd12");
                                         std::atomic<bool> isBusy{false};
                                         std::thread other([&] {
                                           std::lock_guard const lock(own);
                                           // This thread has `own` and enters the engine only when
                                           // the fork has begun. The fork waits for `own` and the
                                           // thread for the engine, so the engine must not shut
                                           // the thread out at that point.
                                           isBusy = true;
                                           while (!isForking) ::usleep(100);
                                           worker.Expect(worker.Add(1) == 0, "can't add");
                                         });
                                         while (!isBusy) ::usleep(100);
                                         int const copy = WaitForProcess(StartProcess([] { return 0; }));
                                         worker.Expect(copy == 0, "can't fork", copy);
                                         other.join();
                                       })),
            0);
  EXPECT_EQ(ReadAll(folder), 1);
}

// It reports in a file of its own, and ends like any program, while its parent goes on with his. A log is his, too: he is killed, and has
// what he has answered for.
TEST_F(ForkedProcessesTest, WhoCommitsElsewhereLeavesTheFilesToItsParent) {
  constexpr int kRecords = 300;
  for (bool const isLogged : {false, true}) {
    SCOPED_TRACE(isLogged);
    TestFolder const own;
    board.isDone = 0;
    pid_t const parent = StartProcess([&] {
      auto worker = std::make_unique<Worker>(own.GetPath());
      BeginList(*worker, isLogged);  // nor does a thread have a lock when it forks
      auto const add = [&] {
        for (int i = 0; i < kRecords; ++i) worker->Expect(worker->Add(i) == 0, "can't add");
      };
      add();
      pid_t const copy = StartProcess([&] {
        while (board.isDone == 0) ::usleep(1000);
        // Takes the list away from the worker, which then creates a file of its own. The copy
        // waited until its parent had added 300 more records, so its own view of the list is old
        // and must not be written when it ends.
        std::shared_ptr<DBFileUser> const list = std::move(worker->file);
        worker->Create("Report.jkd12");
        worker->Expect(worker->Add(1) == 0, "can't report");
        int const result = worker->GetResult();
        worker.reset();
        return result;
      });
      add();
      worker->Expect(isLogged || worker->file->GetMainFile()->Flush() == 0, "can't flush");
      board.isDone = 1;
      worker->Expect(WaitForProcess(copy) == 0, "the other one fails");
      // With a log no flush was made, so the second 300 records must come from the log after this
      // kill. Without one they were flushed above, and the parent closes the file normally.
      if (isLogged && worker->GetResult() == 0) ::kill(::getpid(), SIGKILL);
      worker->file.reset();
      return worker->GetResult();
    });
    EXPECT_EQ(WaitForProcess(parent), isLogged ? -1 : 0);
    // The list must have both batches, 2 * 300 = 600 records, and the report its single one.
    for (auto const& [name, count] : {std::pair{"List.jkd12", 2 * kRecords}, std::pair{"Report.jkd12", 1}}) {
      auto const look = [name = name, count = std::size_t(count)](Worker& worker) {
        worker.Start(false);
        worker.Open(worker.PathOf(name));
        worker.Expect(worker.file->GetMainFile()->Verify(nullptr) == 0 && worker.ReadAll().size() == count,
                      name);
      };
      EXPECT_EQ(WaitForProcess(StartWorker(own.GetPath(), look)), 0);
    }
  }
}

// Its parent has an engine, and no files.
TEST_F(ForkedProcessesTest, AForkedProcessClosesItsFiles) {
  pid_t const parent = StartProcess([&] {
    auto worker = std::make_unique<Worker>(folder.GetPath());
    worker->Start(false);
    // Runs the work in a forked process that also ends the inherited engine. The parent opens no
    // file himself, so whatever reaches the disk was written and closed by these copies.
    auto const fork = [&](auto&& work) {
      int const copy = WaitForProcess(StartProcess([&] {
        work();
        int const result = worker->GetResult();
        worker.reset();
        return result;
      }));
      worker->Expect(copy == 0, "a forked process fails", copy);
    };
    fork([&] { worker->Create("List.jkd12"); });
    fork([&] {
      for (int i = 0; i < 2; ++i) {
        worker->Open(worker->PathOf("List.jkd12"));
        worker->file.reset();
      }
    });
    int const result = worker->GetResult();
    static_cast<void>(worker.release());
    return result;
  });
  EXPECT_EQ(WaitForProcess(parent), 0);
  EXPECT_EQ(WaitForProcess(StartWorker(folder.GetPath(),
                                       [&](Worker& worker) {
                                         worker.Start(false);
                                         worker.Open(worker.PathOf("List.jkd12"));
                                         // Adding works only if the creating process has stored a
                                         // complete file with its table, and if the one that
                                         // opened it twice has left it usable.
                                         worker.Expect(worker.Add(1) == 0, "has no table");
                                       })),
            0);
}

// It commits nothing itself, and what its parent has committed last is in memory alone.
TEST_F(ForkedProcessesTest, ADaemonClosesWhatItsParentHasChanged) {
  EXPECT_EQ(RunDaemon(
                folder.GetPath(),
                [](Worker& worker) {
                  BeginList(worker, false);
                  worker.Expect(worker.Add(1) == 0, "can't add");
                },
                [](std::unique_ptr<Worker>&) { ::_exit(0); }, [](Worker& worker) { worker.file.reset(); }),
            0);
  EXPECT_EQ(ReadAll(folder), 1);
}

// A thread of the application's own does so, which a daemon lacks. The disk needs longer than anybody waits for a job.
TEST_F(ForkedProcessesTest, ADaemonChangesAndClosesWhatItsParentWasFlushing) {
  struct SlowDisk : FileWatcher {
    SlowDisk() { sWatcher = this; }
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      // The first flush of the disk takes 1.5 seconds. The flag is set before the sleep begins, so
      // the fork comes while the other thread is in the middle of it.
      if (operation == kFlush && !isAtWork.exchange(true)) ::usleep(1500000);
      return 0;
    }
    void After(Operation, int) override {}
    std::atomic<bool> isAtWork{false};
  };
  std::shared_ptr<DBFileUser> list;
  EXPECT_EQ(RunDaemon(
                folder.GetPath(),
                [&](Worker& worker) {
                  ChangeBoth(worker, list);
                  static SlowDisk disk;
                  std::thread([&] { static_cast<void>(list->GetMainFile()->Flush()); }).detach();
                  while (!disk.isAtWork) ::usleep(1000);
                },
                [](std::unique_ptr<Worker>&) { ::_exit(0); },
                [&](Worker& worker) {
                  ::alarm(60);  // it may wait for ever
                  // Commits to Other.jkd12, while the flush that was cut off concerned List.jkd12.
                  // The last commit of the parent joined the two files, so the daemon has to deal
                  // with the unfinished flush of one to go on with the other, and then close both
                  // before the alarm.
                  worker.Expect(worker.Add(2) == 0, "can't add in a daemon");
                  list.reset();
                  worker.file.reset();
                }),
            0);
}

}  // namespace
}  // namespace Velmar
