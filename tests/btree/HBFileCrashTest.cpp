#include <fcntl.h>
#include <gtest/gtest.h>
#include <openssl/rand.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>
#include <thread>
#include <utility>

#include "../support/Bytes.h"
#include "../support/FileFaults.h"
#include "../support/FullDisks.h"
#include "../support/Killed.h"
#include "HBEncryptionHandler.h"
#include "TreeFile.h"
#include "support/ByteBuffer.h"
#include "support/WatchedCall.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

// The steps of a program that is to be killed. Each puts a value under a key that lies anywhere among the
// others, and every third also deletes what the step of half its number put.
constexpr std::uint32_t kFlushEvery = 400;

HBKey<255> KeyOf(std::uint32_t step) { return HBKey<255>(HBInt32Key(step * 2654435761u)); }
std::string ValueOfStep(std::uint32_t step) {
  return std::string(step % 37 == 0 ? 990 : step % 200, static_cast<char>(step)) + std::to_string(step);
}
void TakeStep(HBPosition& at, std::uint32_t step) {
  std::string const value = ValueOfStep(step);
  at.Put(KeyOf(step), value.data(), static_cast<std::uint32_t>(value.size()));
  if (step % 3 == 0) at.Delete(KeyOf(step / 2));
}
std::uint32_t StepThatDeletes(std::uint32_t step) {
  for (std::uint32_t const later : {2 * step, 2 * step + 1}) {
    if (later % 3 == 0) return later;
  }
  return 0;
}

// The engine lives in children alone, so that each starts anew.
template <class Work>
pid_t Start(Work const& work) {
  return StartProcess([&] {
    HBEngine::Startup(true, 0, nullptr, false, false);
    return work();
  });
}
template <class Work>
int RunInChild(Work const& work) {
  return WaitForProcess(Start(work));
}

// What a crash left must verify, with everything in it that was flushed. The first difference, or nothing.
std::string Check(HBFile& file, std::uint32_t flushed) {
  if (Error const error = file.Verify(nullptr); error != 0)
    return "verified with " + std::to_string(error.GetCode());
  HBPosition root;
  root.SetAnchorToRoot(&file);
  for (std::uint32_t step = 1; step <= flushed; ++step) {
    std::uint32_t const deleted = StepThatDeletes(step);
    char value[1000];
    std::uint32_t size = 0;
    bool const isThere = root.Get(KeyOf(step), value, size, sizeof value) != HBPosition::kNoNode;
    char const* const fault = !isThere
                                  ? (deleted == 0 || deleted > flushed + kFlushEvery ? " is lost" : nullptr)
                              : deleted != 0 && deleted <= flushed            ? " is back"
                              : std::string(value, size) != ValueOfStep(step) ? " is damaged"
                                                                              : nullptr;
    if (fault) return "step " + std::to_string(step) + " of " + std::to_string(flushed) + fault;
  }
  return "";
}

int CheckInChild(UniversalPath const& path, std::uint32_t flushed) {
  return RunInChild([&] {
    HBFile file(path);
    if (Error const error = file.Open(File::kPermissionReadWrite); error != 0) return error.GetCode() % 256;
    std::string const fault = Check(file, flushed);
    std::printf("%s", fault.c_str());
    return fault.empty() && file.Close() == 0 ? 0 : 1;
  });
}

// With the first one the file is made. No flush comes by itself.
template <class End>
int TakeStepsInChild(UniversalPath const& path, std::uint32_t first, std::uint32_t last, End const& end) {
  return RunInChild([&] {
    HBFile file(path);
    if ((first == 1 ? file.CreateOpen() : file.Open(File::kPermissionReadWrite)) != 0) return 1;
    HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
    HBPosition root(&file, KNull);
    for (std::uint32_t step = first; step <= last; ++step) TakeStep(root, step);
    return end(file);
  });
}

// Closed, with the first steps.
int CreateInChild(UniversalPath const& path, std::uint32_t last) {
  return TakeStepsInChild(path, 1, last, [](HBFile& file) { return file.Close() == 0 ? 0 : 2; });
}

// The file has the first steps then. Something happens in the flush that is to bring the others there.
template <class Fail>
int FailInAFlush(UniversalPath const& path, std::uint32_t flushed, std::uint32_t last, Fail const& fail) {
  return TakeStepsInChild(path, 1, flushed, [&](HBFile& file) {
    if (file.Flush() != 0) return 1;
    HBPosition root(&file, KNull);
    for (std::uint32_t step = flushed + 1; step <= last; ++step) TakeStep(root, step);
    [[maybe_unused]] auto const failure = fail();
    return file.Flush() == 0 ? 0 : 1;
  });
}

// Small ones, which leave no page room for more. A flush changes some of them, in every second page or so.
constexpr std::uint32_t kSmallOnes = 2040;
constexpr std::uint32_t kChanged = 6;
void PutValues(HBFile& file) {
  HBPosition root(&file, KNull);
  for (std::uint32_t i = 1; i <= kSmallOnes; ++i)
    root.Put(HBSerialKey<9>(i), std::string(20, 'a').data(), 20);
}
void ChangeValues(HBFile& file) {
  HBPosition root(&file, KNull);
  for (std::uint32_t i = 1; i <= kSmallOnes; i += kSmallOnes / kChanged)
    root.Put(HBSerialKey<9>(i), std::string(20, 'b').data(), 20);
}
int CountChanged(HBFile& file) {  // -1: it is damaged
  if (file.Verify(nullptr) != 0) return -1;
  HBPosition root(&file, KNull);
  int changed = 0;
  for (std::uint32_t i = 1; i <= kSmallOnes; i += kSmallOnes / kChanged) {
    char value[20] = {};
    std::uint32_t size = 0;
    if (root.Get(HBSerialKey<9>(i), value, size, sizeof value) == HBPosition::kNoNode) return -1;
    changed += value[0] == 'b';
  }
  return changed;
}

TEST(HBFileCrashTest, KeepsWhatWasFlushedWhenKilled) {
  std::mt19937 random(::testing::UnitTest::GetInstance()->random_seed());
  for (int round = 0; round < 10; ++round) {
    TestFolder const folder;
    UniversalPath const path = folder.Get("killed.jkd12");
    int reports[2];
    ASSERT_EQ(::pipe(reports), 0);
    pid_t const writer = Start([&] {
      HBFile file(path);
      if (file.CreateOpen() != 0) return 1;
      HBPosition root;
      root.SetAnchorToRoot(&file);
      for (std::uint32_t step = 1;; ++step) {
        TakeStep(root, step);
        if (step % kFlushEvery != 0) continue;
        if (file.Flush() != 0 || ::write(reports[1], &step, sizeof step) != sizeof step) return 1;
      }
    });
    ::close(reports[1]);
    std::uint32_t flushed = 0;
    for (unsigned i = random() % 60 + 1; i > 0; --i)
      ASSERT_EQ(::read(reports[0], &flushed, sizeof flushed), 4);
    ::usleep(random() % 5000);
    KillProcess(writer);
    while (::read(reports[0], &flushed, sizeof flushed) > 0) {
    }
    ::close(reports[0]);
    EXPECT_EQ(CheckInChild(path, flushed), 0);
  }
}

// One write to the journal fails, and soon after that the process is killed: by then the flush must be told of elsewhere.
TEST(HBFileCrashTest, AJournalThatFailsOnceLeavesNoHalfFlush) {
  struct Watch : FileWatcher {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
      if (operation != kWrite) return 0;
      std::string const file =
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
      if (file == database + ".flush" && --untilFault == 0) return EIO;
      if (file == database && offset != 0 && untilFault <= 0 && ++pages == 2) ::raise(SIGKILL);
      return 0;
    }
    void After(Operation, int) override {}
    std::string database;
    int untilFault = 0;
    int pages = 0;
  } watch;
  bool hasFailed = true;
  for (int write = 1; hasFailed; ++write) {
    SCOPED_TRACE(write);
    TestFolder const folder;
    UniversalPath const path = folder.Get("failed.jkd12");
    int const flushed = RunInChild([&] {
      HBFile file(path);
      if (file.CreateOpen() != 0) return 1;
      HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
      PutValues(file);
      if (file.Flush() != 0) return 1;
      ChangeValues(file);
      watch.database = path.StdioPath();
      watch.untilFault = write;
      FileWatcher::sWatcher = &watch;
      if (file.Flush() != 0) return 1;
      WatchedCall::EndWatch();
      ::_exit(watch.untilFault > 0 ? 2 : 0);
    });
    ASSERT_NE(flushed, 1);
    hasFailed = flushed != 2;
    EXPECT_EQ(RunInChild([&] {
                HBFile file(path);
                if (file.Open(File::kPermissionReadWrite) != 0) return 2;
                return CountChanged(file) == kChanged ? 0 : 3;
              }),
              0);
  }
}

// Some disks read what a power cut has half written only when it was written again, as the flush does that is ended.
TEST(HBFileCrashTest, EndsAFlushWhosePageCannotBeRead) {
  struct Watch : FileWatcher {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      constexpr std::int64_t kPage = 2 * 4096;  // the only one with values
      bool const isIt =
          offset <= kPage && kPage < offset + static_cast<std::int64_t>(size) &&
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).extension() ==
              ".jkd12";
      if (!isIt || (operation != kRead && operation != kWrite)) return 0;
      if (operation == kWrite && !std::exchange(isHalf, false)) ::raise(SIGKILL);
      return isHalf ? EIO : 0;
    }
    void After(Operation, int) override {}
    bool isHalf = false;
  } watch;
  TestFolder const folder;
  UniversalPath const path = folder.Get("half.jkd12");
  ASSERT_EQ(FailInAFlush(path, 5, 10, [&] { return FileWatcher::sWatcher = &watch; }), -1);
  EXPECT_EQ(RunInChild([&] {
              HBFile file(path);
              watch.isHalf = true;
              FileWatcher::sWatcher = &watch;
              Error const error = file.Open(File::kPermissionReadWrite);
              WatchedCall::EndWatch();
              return error == 0 && Check(file, 10).empty() && file.Close() == 0 ? 0 : 1;
            }),
            0);
}

// A disk that can't read one place of each file.
struct UnreadablePlace : FileWatcher {
  explicit UnreadablePlace(std::int64_t offset) : at(offset) { sWatcher = this; }
  ~UnreadablePlace() override { WatchedCall::EndWatch(); }
  int Before(Operation operation, int, std::int64_t offset, std::size_t&) override {
    return operation == kRead && offset == at ? EIO : 0;
  }
  void After(Operation, int) override {}
  std::int64_t const at;
};

// It has a page that is nowhere else.
void ExpectToMissItsJournal(UniversalPath const& path) {
  std::fstream journal(path.StdioPath() + ".flush", std::ios::binary | std::ios::in | std::ios::out);
  char byte = 0;
  ASSERT_TRUE(journal.seekg(5000).get(byte));
  ASSERT_TRUE(journal.seekp(5000).put(static_cast<char>(~byte)).flush());
  EXPECT_EQ(RunInChild([&] { return HBFile(path).Open(File::kPermissionReadWrite) == 805 ? 0 : 1; }), 0);
  ASSERT_TRUE(journal.seekp(5000).put(byte).flush());
}

// The last page has been written by then, and no other.
struct KillAtTheRoot : FileWatcher {
  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
    constexpr std::int64_t kRoot = 4096;
    if (operation == kWrite && offset == kRoot &&
        std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).extension() == ".jkd12")
      ::raise(SIGKILL);
    return 0;
  }
  void After(Operation, int) override {}
};

TEST(HBFileCrashTest, HalfAFlushWhoseJournalIsSpoiltIsNotTakenForNone) {
  KillAtTheRoot watch;
  TestFolder const folder;
  UniversalPath const path = folder.Get("half.jkd12");
  ASSERT_EQ(CreateInChild(path, 400), 0);
  UniversalPath const backup = folder.Get("backup.jkd12");
  std::filesystem::copy_file(path.StdioPath(), backup.StdioPath());
  ASSERT_EQ(TakeStepsInChild(path, 401, 800,
                             [&](HBFile& file) {
                               FileWatcher::sWatcher = &watch;
                               return file.Flush() == 0 ? 3 : 4;
                             }),
            -1);
  ExpectToMissItsJournal(path);
  // Nobody knows then whether it belongs to this file, or to what was there before somebody has put a backup back.
  for (std::string const& content : {ReadFile(backup), ReadFile(path)}) {
    std::ofstream(path.StdioPath(), std::ios::binary) << content;
    EXPECT_EQ(RunInChild([&] {
                UnreadablePlace const lastClose(HBFileHeader::kSCNAt);
                return HBFile(path).Open(File::kPermissionReadWrite) != 0 ? 0 : 1;
              }),
              0);
    EXPECT_TRUE(ReadFile(path) == content);
  }
  EXPECT_EQ(CheckInChild(path, 800), 0);
}

// Somebody takes it to another machine, or puts it where one lies that was killed between two flushes.
TEST(HBFileCrashTest, HalfAFlushWithoutItsJournalIsNotTakenForAWholeOne) {
  KillAtTheRoot watch;
  TestFolder const folder;
  TestFolder const elsewhere;
  UniversalPath const path = folder.Get("half.jkd12");
  UniversalPath const other = elsewhere.Get("other.jkd12");
  UniversalPath const alone = elsewhere.Get("alone.jkd12");
  UniversalPath const between = elsewhere.Get("between.jkd12");
  ASSERT_EQ(CreateInChild(path, 400), 0);
  ASSERT_EQ(TakeStepsInChild(path, 401, 800,
                             [&](HBFile& file) {
                               if (file.Flush() != 0) return 3;
                               std::filesystem::copy_file(path.StdioPath(), between.StdioPath());
                               HBPosition root(&file, KNull);
                               for (std::uint32_t step = 801; step <= 1200; ++step) TakeStep(root, step);
                               FileWatcher::sWatcher = &watch;
                               return file.Flush() == 0 ? 3 : 4;
                             }),
            -1);
  ASSERT_EQ(
      TakeStepsInChild(other, 1, 400, [](HBFile& file) { return ::_exit(file.Flush() == 0 ? 42 : 2), 3; }),
      42);
  for (UniversalPath const& copy : {alone, other}) {
    SCOPED_TRACE(copy.StdioPath());
    std::ofstream(copy.StdioPath(), std::ios::binary) << ReadFile(path);
    EXPECT_EQ(RunInChild([&] { return HBFile(copy).Open(File::kPermissionReadWrite) == 805 ? 0 : 1; }), 0);
  }
  EXPECT_EQ(CheckInChild(between, 800), 0);
  EXPECT_EQ(CheckInChild(path, 1200), 0);
  EXPECT_EQ(CheckInChild(path, 1200), 0);  // nor does it ask for the journal once that is gone
}

// A process that was forked while another thread was at work in OpenSSL would wait there for ever.
TEST(HBFileCrashTest, ChangingAFileTakesNoRandomNumbersOfOpenSSL) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
  auto const wait = [](unsigned char*, int) -> int { ::_exit(42); };
  RAND_METHOD const waits{nullptr, wait, nullptr, nullptr, wait, nullptr};
  TestFolder const folder;
  UniversalPath const path = folder.Get("daemon.jkd12");
  ASSERT_EQ(CreateInChild(path, 5), 0);
  EXPECT_EQ(TakeStepsInChild(
                path, 6, 10,
                [&](HBFile& file) {
                  HBEncryptionInfo info;
                  info.GenerateForThisProcess();
                  unsigned char block[HPage::kBlockSize] = {};
                  RAND_set_rand_method(&waits);
                  if (file.Flush() != 0) return 1;
                  char const type = info.GetEncryptionType();
                  return HBEncryptionHandler::EncryptPage(type, block, sizeof block, 1, info).GetCode();
                }),
            0);
#pragma GCC diagnostic pop
}

// 400 steps are on the disk then, and 100 more in memory alone.
void TakeStepsAndOpenAgain(TreeFile& file, HBPosition& root) {
  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
  root.SetAnchorToRoot(file.Get());
  for (std::uint32_t step = 1; step <= 400; ++step) TakeStep(root, step);
  ASSERT_EQ(file->Close(), 0);
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  root.SetAnchorToRoot(file.Get());
  for (std::uint32_t step = 401; step <= 500; ++step) TakeStep(root, step);
}

// Nobody is left then to try it again.
TEST(HBFileCrashTest, ClosingOutlivesEachWriteThatFailsOnce) {
  for (int const failure : {EIO, ENOSPC}) {
    bool hasFailed = true;
    for (int write = 1; hasFailed; ++write) {
      SCOPED_TRACE(testing::Message() << failure << " at write " << write);
      TreeFile file;
      HBPosition root;
      ASSERT_NO_FATAL_FAILURE(TakeStepsAndOpenAgain(file, root));
      {
        FileFaults faults;
        faults.Fail(FileFaults::kWrite, write, failure);
        static_cast<void>(file->Close());
        hasFailed = faults.GetCount(FileFaults::kWrite) >= write;
      }
      ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
      EXPECT_EQ(Check(*file, 500), "");
    }
  }
}

// On some disks what takes the place of something else needs room, too.
TEST(HBFileCrashTest, LosesNothingWhenTheDiskIsFullAmidAFlush) {
  bool hasFailed = true;
  for (int write = 1; hasFailed; ++write) {
    SCOPED_TRACE(write);
    TreeFile file;
    HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
    PutValues(*file);
    ASSERT_EQ(file->Flush(), 0);
    ChangeValues(*file);
    {
      FileFaults faults;
      faults.Fail(FileFaults::kWrite, write, ENOSPC, true);
      static_cast<void>(file->Flush());
      hasFailed = faults.GetCount(FileFaults::kWrite) >= write;
    }
    static_cast<void>(file->Close());
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    EXPECT_EQ(CountChanged(*file), kChanged);
  }
}

// What was committed meanwhile is in memory alone, and each commit has answered.
TEST(HBFileCrashTest, GoesOnAfterAFailedWriteOrSync) {
  for (FileFaults::Operation const operation : {FileFaults::kWrite, FileFaults::kFlush}) {
    bool hasFailed = true;
    for (int call = 1; hasFailed; ++call) {
      SCOPED_TRACE(testing::Message() << (operation == FileFaults::kWrite ? "write " : "sync ") << call);
      TreeFile file;
      HBPosition root;
      ASSERT_NO_FATAL_FAILURE(TakeStepsAndOpenAgain(file, root));
      {
        FileFaults faults;
        faults.Fail(operation, call, EIO);
        static_cast<void>(file->Flush());
        hasFailed = faults.GetCount(operation) >= call;
        EXPECT_EQ(file->Flush(), 0);  // also when nothing has changed since
        for (std::uint32_t step = 501; step <= 600; ++step) TakeStep(root, step);
        EXPECT_EQ(file->Flush(), 0);
        faults.CutPower();
        static_cast<void>(file->Close());
      }
      ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
      EXPECT_EQ(Check(*file, 600), "");
    }
  }
}

// Else nobody could pause it again before somebody has changed it.
TEST(HBFileCrashTest, PausesWhenTheSyncOfItsMarkFailsOnce) {
  TreeFile file;
  HBPosition root;
  ASSERT_NO_FATAL_FAILURE(TakeStepsAndOpenAgain(file, root));
  ASSERT_EQ(file->Flush(), 0);
  FileFaults faults;
  faults.Fail(FileFaults::kFlush, 2, EIO);
  EXPECT_EQ(file->Pause(), 0);
  faults.CutPower();
  EXPECT_EQ(ReadFile(file->GetPath())[HBFileHeader::kCleanCloseAt], static_cast<char>(HBFileHeader::kClean));
}

// Nor does it lose them by a read that fails once.
TEST(HBFileCrashTest, GoesOnAfterAFailedRead) {
  bool hasFailed = true;
  for (int read = 1; hasFailed; read += 5) {
    SCOPED_TRACE(read);
    TreeFile file;
    HBPosition root;
    ASSERT_NO_FATAL_FAILURE(TakeStepsAndOpenAgain(file, root));
    ASSERT_EQ(file->Close(), 0);
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    root.SetAnchorToRoot(file.Get());
    FileFaults faults;
    faults.Fail(FileFaults::kRead, read, EIO);
    for (std::uint32_t step = 501; step <= 600; ++step) TakeStep(root, step);
    EXPECT_EQ(Check(*file, 600), "");
    hasFailed = faults.GetCount(FileFaults::kRead) >= read;
  }
}

// Files that were changed together with a replaced one go on without it.
TEST(HBFileCrashTest, AHeaderThatCannotBeReadIsNotTakenForThatOfABackup) {
  TreeFile file;
  HBPosition root;
  ASSERT_NO_FATAL_FAILURE(TakeStepsAndOpenAgain(file, root));
  ASSERT_EQ(file->Flush(), 0);
  TakeStep(root, 501);
  UnreadablePlace const header(0);
  EXPECT_EQ(file->Flush(), 0);
}

// Behind the longest names there is no room for those of a journal, and in some folders only their owner may make files.
TEST(HBFileCrashTest, KeepsFilesBesideWhichNoJournalCanBe) {
  int flushed = -1;
  for (int after = 0; flushed != 0; after += 2) {
    SCOPED_TRACE(after);
    TestFolder const folder;
    UniversalPath const path = folder.Get(std::string(249, 'n') + ".jkd12");
    flushed = FailInAFlush(path, 400, 800, [&] { return Killer(after); });
    ASSERT_LE(flushed, 0);
    EXPECT_EQ(CheckInChild(path, 400), 0);
    // Once it was closed somebody gives it another name.
    UniversalPath const moved = folder.Get(std::string(249, 'm') + ".jkd12");
    std::filesystem::rename(path.StdioPath(), moved.StdioPath());
    EXPECT_EQ(CheckInChild(moved, 400), 0);
  }
}

// Each commit asks, and on a network disk each try takes its time.
TEST(HBFileCrashTest, CommitsLeaveAJournalThatCannotBeMadeToTheNextFlush) {
  TreeFile const engine;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  cache.SetFlushDelay(1000);
  HBFile file(engine.GetPath(std::string(249, 'n') + ".jkd12"));
  ASSERT_EQ(file.CreateOpen(), 0);
  HBPosition root(&file, KNull);
  TakeStep(root, 1);
  EXPECT_TRUE(cache.TakeRoomToFlush(file, 1));
  std::string const shorter = engine.GetPath("shorter.jkd12").StdioPath();
  std::filesystem::rename(file.GetPath().StdioPath(), shorter);
  EXPECT_TRUE(cache.TakeRoomToFlush(file, 1));
  EXPECT_FALSE(std::filesystem::exists(shorter + ".flush"));
  EXPECT_EQ(file.Flush(), 0);
  EXPECT_TRUE(std::filesystem::exists(shorter + ".flush"));
}

// Hundreds of databases take all descriptors that a process may have. A kill would leave half of a flush without its journal; only the
// last one goes on, since nobody would try it again.
TEST(HBFileCrashTest, AFlushWaitsForADescriptorForItsJournal) {
  class NoMoreFiles {
  public:
    NoMoreFiles() {
      ::getrlimit(RLIMIT_NOFILE, &mUsual);
      int const next = ::dup(STDERR_FILENO);
      ::close(next);
      rlimit const few{static_cast<rlim_t>(next), mUsual.rlim_max};
      ::setrlimit(RLIMIT_NOFILE, &few);
    }
    ~NoMoreFiles() { ::setrlimit(RLIMIT_NOFILE, &mUsual); }

  private:
    rlimit mUsual{};
  };
  TreeFile const engine;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  cache.SetFlushDelay(1000);
  for (bool const isLast : {false, true}) {
    SCOPED_TRACE(isLast);
    HBFile file(engine.GetPath(isLast ? "last.jkd12" : "next.jkd12"));
    ASSERT_EQ(file.CreateOpen(), 0);
    HBPosition root(&file, KNull);
    for (std::uint32_t step = 1; step <= 400; ++step) TakeStep(root, step);
    {
      NoMoreFiles const none;
      EXPECT_FALSE(cache.TakeRoomToFlush(file, 1));
      EXPECT_EQ(isLast ? file.Close() : file.Flush(), isLast ? 0 : kErrorDiskFull);
    }
    if (file.IsOpen()) {
      EXPECT_EQ(file.Close(), 0);
    }
    ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
    EXPECT_EQ(Check(file, 400), "");
  }
}

// Older builds marked a closed file without its last change. A flush that is killed there must be ended, too, and does no
// harm to a backup that somebody then puts back.
TEST(HBFileCrashTest, KeepsFilesThatAnOlderBuildHasClosed) {
  constexpr std::uint32_t kBefore = 2000;
  TestFolder const folder;
  UniversalPath const path = folder.Get("old.jkd12");
  std::string const former = folder.Get("former.jkd12").StdioPath();
  ASSERT_EQ(CreateInChild(path, kBefore), 0);
  std::fstream(path.StdioPath(), std::ios::in | std::ios::out | std::ios::binary)
      .seekp(2048)
      .write("\xA1\xA8\0\0\0\0\0\0\0\0", 10);
  std::filesystem::rename(path.StdioPath(), former);
  int flushed = -1;
  for (int after = 0; flushed != 0; after += 3) {
    SCOPED_TRACE(after);
    std::filesystem::copy_file(former, path.StdioPath(), std::filesystem::copy_options::overwrite_existing);
    flushed = RunInChild([&] {
      HBFile file(path);
      file.SetOpeningFlags(HBFile::kOpenRetryOnVerify);  // others need not wait while it is looked through
      if (file.Open(File::kPermissionReadWrite) != kErrorRetry) return 1;
      file.SetOpeningFlags(0);
      if (file.Open(File::kPermissionReadWrite) != 0) return 1;
      HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
      HBPosition root(&file, KNull);
      for (std::uint32_t step = kBefore + 1; step <= kBefore + kFlushEvery; ++step) TakeStep(root, step);
      Killer const killer(after);
      return file.Flush() == 0 ? 0 : 1;
    });
    ASSERT_LE(flushed, 0);
    if (after % 2 != 0)
      std::filesystem::copy_file(former, path.StdioPath(), std::filesystem::copy_options::overwrite_existing);
    ASSERT_EQ(CheckInChild(path, kBefore), 0);
  }
}

// Its header is that of a file at rest, its end of any moment since. What it has of the file is mostly of several.
TEST(HBFileCrashTest, CopiesThatOthersBeginBeforeAChangeAreVerified) {
  constexpr std::uint32_t kBefore = 2000;
  struct Copier : FileWatcher {
    Copier(int after, std::string begin, UniversalPath const& file)
        : left(after), copy(std::move(begin)), path(file) {
      sWatcher = this;
    }
    ~Copier() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      if (operation == kWrite && left-- == 0) copy += ReadFile(path).substr(copy.size());
      return 0;
    }
    void After(Operation, int) override {}
    int left;
    std::string copy;
    UniversalPath const path;
  };
  ASSERT_EQ(RunInChild([] {
              TestFolder const folder;
              UniversalPath const path = folder.Get("list.jkd12");
              UniversalPath const copy = folder.Get("copy.jkd12");
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              HBFile file(path);
              if (file.CreateOpen() != 0) return 1;
              HBPosition root(&file, KNull);
              for (std::uint32_t step = 1; step <= kBefore; ++step) TakeStep(root, step);
              if (file.Close() != 0) return 2;
              std::string const atRest = ReadFile(path);
              int mixed = 0;
              for (int after = 0;; ++after) {
                if (file.Open(File::kPermissionReadWrite) != 0) return 3;
                root.SetAnchorToRoot(&file);
                Copier copier(after, atRest.substr(0, atRest.size() / 8192 * 4096), path);
                for (std::uint32_t step : {1u, 2u, 4u}) root.Put(KeyOf(step), "new", 3);
                if (file.Flush() != 0) return 4;
                for (std::uint32_t step = kBefore; step < kBefore + 100; ++step) TakeStep(root, step);
                if (file.Flush() != 0) return 4;
                for (std::uint32_t step = 1; step <= kBefore / 3; ++step) root.Delete(KeyOf(step));
                if (file.Close() != 0) return 5;
                WatchedCall::EndWatch();
                std::ofstream(path.StdioPath(), std::ios::binary) << atRest;
                if (copier.left >= 0) return mixed > 10 ? 0 : 6;
                std::ofstream(copy.StdioPath(), std::ios::binary) << copier.copy;
                bool const isMixed = !copier.copy.starts_with(atRest);
                HBFile opened(copy);
                opened.SetOpeningFlags(HBFile::kOpenRetryOnVerify);
                Error const error = opened.Open(File::kPermissionReadWrite);
                if (error == (isMixed ? kErrorRetry : 0)) {
                  mixed += isMixed;
                  continue;
                }
                std::printf("after %d writes: %d, mixed %d\n", after, error.GetCode(), isMixed);
                return 7;
              }
            }),
            0);
}

// What a killed flush has left lies partly beside the file, and so in no copy of it.
TEST(HBFileCrashTest, FilesGetRoomForEncryptionOnceTheirLastFlushIsWhole) {
  int flushed = -1;
  for (int after = 0; flushed != 0; ++after) {
    SCOPED_TRACE(after);
    TestFolder const folder;
    UniversalPath const path = folder.Get("killed.jkd12");
    ASSERT_EQ(RunInChild([&] {
                HBFile file(path);
                if (file.CreateOpen() != 0) return 1;
                PutValues(file);
                return file.Close() == 0 ? 0 : 1;
              }),
              0);
    flushed = RunInChild([&] {
      HBFile file(path);
      if (file.Open(File::kPermissionReadWrite) != 0) return 1;
      ChangeValues(file);
      Killer const killer(after);
      return file.Flush() == 0 ? 0 : 1;
    });
    ASSERT_LE(flushed, 0);
    EXPECT_EQ(RunInChild([&] {
                if (HBEncryptionHandler::PrepareFileForEncryption(path) != 0) return 1;
                HBFile file(path);
                if (file.Open(File::kPermissionReadWrite) != 0) return 2;
                int const changed = CountChanged(file);
                return changed == kChanged || (flushed != 0 && changed == 0) ? 0 : 3;
              }),
              0);
  }
}

// Whose steps from 401 to 800 are in the journal then.
int DieInAPause(HBFile& file) {
  if (file.Pause() != 0) return 2;
  HBPosition root(&file, KNull);
  for (std::uint32_t step = 401; step <= 800; ++step) TakeStep(root, step);
  ::_exit(file.Flush() == kErrorRetry ? 42 : 3);
}

// What was committed in a pause lies beside a file that looks as if it had been closed.
TEST(HBFileCrashTest, NobodyEncryptsOrUploadsAFileWithoutWhatWasCommittedInAPause) {
  TestFolder const folder;
  UniversalPath const path = folder.Get("paused.jkd12");
  ASSERT_EQ(TakeStepsInChild(path, 1, 400, DieInAPause), 42);
  EXPECT_EQ(RunInChild([&] {
              unistring const passPhrase = u"rose";
              return HBEncryptionHandler::EncryptDecryptFile(
                         path, nullptr, nullptr, HBEncryptionInfo(), nullptr, HBEncryptionInfo::kPlain,
                         HBEncryptionInfo::kAES256, &passPhrase, nullptr, nullptr, false, 4096, 4096)
                  .GetCode();
            }),
            kErrorRetry);
  auto const isWhole = [&](bool isInUse) {
    File file(path);
    return file.Open(isInUse ? File::kPermissionProbe : File::kPermissionRead) == 0 &&
           !HBFileHeader::LacksPages(file, isInUse);
  };
  for (bool const isInUse : {false, true})
    EXPECT_FALSE(RunInChild([&] { return isWhole(isInUse); })) << isInUse;
  EXPECT_EQ(CheckInChild(path, 800), 0);
  for (bool const isInUse : {false, true})
    EXPECT_TRUE(RunInChild([&] { return isWhole(isInUse); })) << isInUse;

  // Its pause is the moment for that.
  EXPECT_EQ(RunInChild([&] {
              HBFile file(path);
              if (file.Open(File::kPermissionReadWrite) != 0 || file.Pause() != 0) return 1;
              HBPosition root(&file, KNull);
              for (std::uint32_t step = 801; step <= 900; ++step) TakeStep(root, step);
              return file.Flush() == kErrorRetry && isWhole(true) ? 0 : 2;
            }),
            0);
}

// On a nearly full disk new pages take their room at once, but for some that were made before that was known. They lie
// behind the last flush then: pages that were never written, and free ones.
TEST(HBFileCrashTest, GivesBackTheRoomOfPagesThatWereNeverFlushed) {
  TestFolder const folder;
  UniversalPath const path = folder.Get("full.jkd12");
  ASSERT_EQ(TakeStepsInChild(path, 1, 400,
                             [](HBFile& file) {
                               if (file.Flush() == 0) ::_exit(0);  // killed
                               return 2;
                             }),
            0);
  std::uintmax_t const length = std::filesystem::file_size(path.StdioPath());
  std::filesystem::resize_file(path.StdioPath(), length + 10 * 4096);
  std::fstream(path.StdioPath(), std::ios::in | std::ios::out | std::ios::binary)
      .seekp(static_cast<std::streamoff>(length + 7 * 4096 + 12))
      .write("\xFF\xFF", 2);
  EXPECT_EQ(CheckInChild(path, 400), 0);
}

// The flush before has found its journal failing, and the disk has that as it was still earlier.
TEST(HBFileCrashTest, GivesBackTheRoomOfPagesBehindAFlushThatWentElsewhere) {
  TreeFile file;
  HBPosition root;
  root.SetAnchorToRoot(file.Get());
  {
    FileFaults faults;
    TakeStep(root, 1);
    ASSERT_EQ(file->Flush(), 0);
    TakeStep(root, 2);
    faults.Fail(FileFaults::kWrite, 2, EIO);
    ASSERT_EQ(file->Flush(), 0);
    TakeStep(root, 3);
    faults.CutPowerAt(FileFaults::kWrite, 2);
    static_cast<void>(file->Flush());
    static_cast<void>(file->Close());
  }
  std::string const path = file.GetPath().StdioPath();
  std::filesystem::resize_file(path, std::filesystem::file_size(path) + 4096);
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(Check(*file, 2), "");
}

// One change can be larger than the cache, so that many of its pages leave it before the next flush. None of
// them may be in the file then.
TEST(HBFileCrashTest, KeepsTheFileWhenKilledInAChangeLargerThanTheCache) {
  TestFolder const folder;
  UniversalPath const path = folder.Get("killed.jkd12");
  constexpr std::uint32_t kLast = 20000;
  ASSERT_EQ(RunInChild([&] {
              HBFile file(path);
              if (file.CreateOpen() != 0) return 1;
              HBPosition at(&file, HBKey<2>(5));
              for (std::uint32_t i = 1; i <= kLast; ++i)
                at.Put(HBSerialKey<9>(i), std::string(900, 'v').data(), 900);
              if (file.Flush() != 0) return 1;
              file.WriterGrab();  // keeps flushes away until the end
              HBPosition root;
              root.SetAnchorToRoot(&file);
              ::_exit(root.Delete(HBKey<2>(5)) ? 0 : 1);
            }),
            0);
  EXPECT_EQ(RunInChild([&] {
              HBFile file(path);
              if (file.Open(File::kPermissionReadWrite) != 0) return 1;
              HBPosition at(&file, HBKey<2>(5));
              for (std::uint32_t i = 1; i <= kLast; ++i) {
                if (!at.NodeExists(HBSerialKey<9>(i))) return 2;
              }
              return 0;
            }),
            0);
}

TEST(HBFileCrashTest, KeepsLongValuesWholeThatAreLargerThanTheCache) {
  constexpr std::uint32_t kSize = 3000000;
  using Put = void (*)(HBPosition&, std::string const&);
  constexpr Put kPuts[] = {
      [](HBPosition& root, std::string const& value) { root.Put(HBKey<2>(5), value.data(), kSize); },
      [](HBPosition& root, std::string const& value) {
        root.Put(HBKey<2>(5), unistring::FromASCII(value.c_str()));
      },
      [](HBPosition& root, std::string const& value) {
        root.Put(HBKey<2>(5), ByteBuffer(value.data(), kSize));
      },
  };
  for (Put const put : kPuts) {
    TestFolder const folder;
    UniversalPath const path = folder.Get("killed.jkd12");
    ASSERT_EQ(RunInChild([&] {
                HBFile file(path);
                if (file.CreateOpen() != 0) return 1;
                HBPosition root(&file, KNull);
                put(root, std::string(kSize, 'a'));
                if (file.Flush() != 0) return 1;
                put(root, std::string(kSize, 'b'));
                ::_exit(0);
              }),
              0);
    EXPECT_EQ(RunInChild([&] {
                HBFile file(path);
                if (file.Open(File::kPermissionReadWrite) != 0) return 1;
                std::string value(kSize + 1, ' ');
                std::uint32_t size = 0;
                HBPosition(&file, KNull).Get(HBKey<2>(5), value.data(), size, kSize + 1);
                return size == kSize && value.find_first_not_of(value[0]) == kSize ? 0 : 2;
              }),
              0);
  }
}

// A flush that failed half-way leaves its journal. It ends in the file that it belongs to, and leaves alone
// an older copy that was put in its place.
TEST(HBFileCrashTest, EndsAFlushInItsOwnFileOnly) {
  for (bool const replaced : {false, true}) {
    SCOPED_TRACE(replaced);
    TreeFile file;
    HBPosition root;
    root.SetAnchorToRoot(file.Get());
    auto const takeSteps = [&](std::uint32_t first, std::uint32_t last) {
      for (std::uint32_t step = first; step <= last; ++step) TakeStep(root, step);
    };
    std::string const path = file.GetPath().StdioPath();
    takeSteps(1, 400);
    ASSERT_EQ(file->Flush(), 0);
    std::filesystem::copy_file(path, path + ".old");
    takeSteps(401, 800);
    ASSERT_EQ(file->Flush(), 0);
    takeSteps(801, 1200);
    {
      std::string const journal = path + ".flush";
      // The write that fails is the first after the commit, which the journal tells of at its byte 11.
      struct Watch : FileWatcher {
        int Before(Operation operation, int, std::int64_t, std::size_t&) override {
          std::ifstream stream(journal, std::ios::binary);
          stream.seekg(11);
          if (operation != kWrite || stream.get() != 2) return 0;
          if (auto const work = std::exchange(others, nullptr)) std::thread(work).join();
          return EIO;
        }
        void After(Operation, int) override {}
        std::string journal;
        std::function<void()> others;
      } watch;
      watch.journal = journal;
      watch.others = [&] { takeSteps(1201, 1210); };
      FileWatcher::sWatcher = &watch;
      EXPECT_NE(file->Flush(), 0);
      WatchedCall::EndWatch();
      HBEngine::sEngine->GetCacheMgr()->FlushPages(0, true);  // as happens every second
      static_cast<void>(file->Close());
      ASSERT_TRUE(std::filesystem::exists(journal));
    }
    if (replaced)
      std::filesystem::copy_file(path + ".old", path, std::filesystem::copy_options::overwrite_existing);
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    EXPECT_EQ(Check(*file, replaced ? 400 : 1200), "");
    root.SetAnchorToRoot(file.Get());
    EXPECT_EQ(root.NodeExists(KeyOf(1199)), !replaced);
  }
}

// Makes somebody's file of 800 steps, and ends the process as it writes the second half: at the first write after the flush's commit,
// which the journal tells of at its byte 11.
int DieAfterCommit(UniversalPath const& path, uid_t owner) {
  struct Watch : FileWatcher {
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      std::ifstream stream(journal, std::ios::binary);
      stream.seekg(11);
      if (operation == kWrite && stream.get() == 2) ::_exit(0);
      return 0;
    }
    void After(Operation, int) override {}
    std::string journal;
  } watch;
  HBFile file(path);
  if (file.CreateOpen() != 0 || ::chown(path.StdioPath().c_str(), owner, static_cast<gid_t>(-1)) != 0)
    return 1;
  HBPosition root(&file, KNull);
  for (std::uint32_t step = 1; step <= 400; ++step) TakeStep(root, step);
  if (file.Flush() != 0) return 1;
  for (std::uint32_t step = 401; step <= 800; ++step) TakeStep(root, step);
  watch.journal = path.StdioPath() + ".flush";
  FileWatcher::sWatcher = &watch;
  static_cast<void>(file.Flush());
  WatchedCall::EndWatch();
  return 1;
}

void Blank(std::string const& name, std::size_t at, std::size_t size) {
  std::fstream file(name, std::ios::in | std::ios::out | std::ios::binary);
  ASSERT_TRUE(file.seekp(at).write(std::string(size, '\0').data(), size).flush());
}

// After a kill in the midst of a flush, with a new file under the old name. A database of the cloud is a file of its host, too.
TEST(HBFileCrashTest, FindsItsJournalUnderAnotherName) {
  for (std::u16string_view const type : {kType_File, kType_Cistern}) {
    SCOPED_TRACE(type == kType_File);
    TestFolder const folder;
    UniversalPath path = folder.Get("first.jkd12");
    UniversalPath renamed = folder.Get("second.jkd12");
    path.SetType(type);
    renamed.SetType(type);
    ASSERT_EQ(RunInChild([&] { return DieAfterCommit(path, ::geteuid()); }), 0);
    // As a former build leaves it, which has no number of the database there.
    if (type == kType_File) Blank(path.StdioPath() + ".flush", FlushJournalFile::kRestAt, 16);
    std::filesystem::rename(path.StdioPath(), renamed.StdioPath());
    EXPECT_EQ(RunInChild([&] {
                HBFile other(path);
                if (other.CreateOpen() != 0 || other.Close() != 0) return 1;
                HBFile file(renamed);
                if (file.Open(File::kPermissionReadWrite) != 0) return 2;
                std::string const fault = Check(file, 800);
                std::printf("%s", fault.c_str());
                return fault.empty() && file.Close() == 0 ? 0 : 3;
              }),
              0);
  }
}

// An administrator's program is killed in the file of somebody else. He goes on as if it were his, destroys nothing that he may not
// read, and does nothing that a stranger has written there.
TEST(HBFileCrashTest, EndsFlushesOfOtherAccounts) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be two people";
  constexpr uid_t kOther = 65534;
  struct {
    uid_t owner;
    mode_t mode;
    Error opening;
    bool isLink;  // of 1234
  } const cases[] = {{kOther, 0600, 0, false},
                     {0, 0600, kErrorPermission, false},
                     {1234, 0644, kErrorPermission, false},
                     {0, 0644, kErrorPermission, true}};
  for (auto const& [owner, mode, opening, isLink] : cases) {
    SCOPED_TRACE(testing::Message() << owner << " " << isLink);
    TestFolder const folder;
    UniversalPath const path = folder.Get("theirs.jkd12");
    std::string const journal = path.StdioPath() + ".flush";
    ASSERT_EQ(::chmod(folder.GetPath().c_str(), 0777), 0);
    ASSERT_EQ(RunInChild([&] { return DieAfterCommit(path, kOther); }), 0);
    struct stat made;
    ASSERT_EQ(::stat(journal.c_str(), &made), 0);
    EXPECT_EQ(made.st_uid, kOther);
    ASSERT_EQ(::chown(journal.c_str(), owner, owner) | ::chmod(journal.c_str(), mode), 0);
    if (isLink) {
      std::filesystem::rename(journal, folder.GetPath() + "/somewhere");
      std::filesystem::create_symlink("somewhere", journal);
      ASSERT_EQ(::lchown(journal.c_str(), 1234, 1234), 0);
    }
    EXPECT_EQ(RunInChild([&, expected = opening] {
                if (::seteuid(kOther) != 0) return 1;
                HBFile file(path);
                if (file.Open(File::kPermissionReadWrite) != expected) return 2;
                if (expected != 0) return std::filesystem::exists(journal) ? 0 : 3;
                return Check(file, 800).empty() && file.Close() == 0 ? 0 : 4;
              }),
              0);
  }
}

// In a child: it has so little room beside the file, and is killed as the first page takes its place.
int DieWithLittleRoom(HBFile& file, std::int64_t room) {
  struct NoRoomBeside : FileWatcher {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
      if (operation != kWrite) return 0;
      std::string const written =
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
      if (written == name && offset == 4096) ::_exit(42);
      return written == name + ".flush" && offset >= room ? ENOSPC : 0;
    }
    void After(Operation, int) override {}
    std::string name;
    std::int64_t room = 0;
  } disk;
  disk.name = file.GetPath().StdioPath();
  disk.room = room;
  FileWatcher::sWatcher = &disk;
  static_cast<void>(file.Flush());
  return 3;
}
int DieAmidAFlushElsewhere(HBFile& file) { return DieWithLittleRoom(file, 0); }

// Somebody takes it to another machine, perhaps with all that lies beside it.
TEST(HBFileCrashTest, HalfAFlushWhoseRestIsElsewhereIsNotTakenForAWholeOne) {
  TestFolder const folder;
  TestFolder const elsewhere;
  UniversalPath const path = folder.Get("half.jkd12");
  ASSERT_EQ(TakeStepsInChild(path, 1, 400,
                             [](HBFile& file) {
                               if (file.Flush() != 0) return 2;
                               HBPosition root(&file, KNull);
                               for (std::uint32_t step = 401; step <= 800; ++step) TakeStep(root, step);
                               return DieWithLittleRoom(file, 4096);
                             }),
            42);
  for (bool const isAlone : {true, false}) {
    SCOPED_TRACE(isAlone);
    UniversalPath const copy = elsewhere.Get(isAlone ? "alone.jkd12" : "both.jkd12");
    std::filesystem::copy_file(path.StdioPath(), copy.StdioPath());
    if (!isAlone) std::filesystem::copy_file(path.StdioPath() + ".flush", copy.StdioPath() + ".flush");
    EXPECT_EQ(RunInChild([&] { return HBFile(copy).Open(File::kPermissionReadWrite) == 805 ? 0 : 1; }), 0);
  }
  EXPECT_EQ(CheckInChild(path, 800), 0);
}

// The first ones tell what the file lacks, and where that is.
TEST(HBFileCrashTest, LacksNothingWhenOneReadFailsAsItIsOpened) {
  constexpr int kReads = 12;
  for (int read = 1; read <= kReads; ++read) {
    SCOPED_TRACE(read);
    TestFolder const folder;
    UniversalPath const path = folder.Get("read.jkd12");
    ASSERT_EQ(TakeStepsInChild(path, 1, 400, DieAmidAFlushElsewhere), 42);
    EXPECT_EQ(RunInChild([&] {
                FileFaults faults;
                faults.Fail(FileFaults::kRead, read, EIO);
                static_cast<void>(HBFile(path).Open(File::kPermissionReadWrite));
                ::_exit(42);
                return 1;
              }),
              42);
    EXPECT_EQ(CheckInChild(path, 400), 0);
  }
}

// As when its process has too many files open. Whoever recovers it loses what a second try would bring back.
TEST(HBFileCrashTest, AFlushElsewhereThatCannotBeOpenedNowIsNotTakenForLost) {
  TestFolder const folder;
  UniversalPath const path = folder.Get("killed.jkd12");
  ASSERT_EQ(CreateInChild(path, 400), 0);
  ASSERT_EQ(TakeStepsInChild(path, 401, 800, DieAmidAFlushElsewhere), 42);
  std::string const rest = FlushJournalFile::SparePath(File(path)).StdioPath();
  std::filesystem::rename(rest, rest + ".away");
  std::filesystem::create_symlink(rest, rest);
  EXPECT_EQ(
      RunInChild([&] { return HBFile(path).Open(File::kPermissionReadWrite) == kErrorReadWrite ? 0 : 1; }),
      0);
  std::filesystem::rename(rest + ".away", rest);
  EXPECT_EQ(CheckInChild(path, 800), 0);
}

// The system gives the disk of a killed file another number, by which its flush elsewhere knows it.
void MountAnew(UniversalPath const& path) {
  std::filesystem::path const journal = FlushJournalFile::SparePath(File(path)).StdioPath();
  std::fstream file(journal, std::ios::in | std::ios::out | std::ios::binary);
  ASSERT_TRUE(file.seekp(48).write("Disk 259", 8).flush());
  std::filesystem::rename(journal, std::filesystem::path(journal).replace_filename(
                                       "259" + std::to_string(::getpid()) + ".flushing"));
}

// Somebody renames it after a kill, and opens a copy first, or puts a backup in its place.
TEST(HBFileCrashTest, AFlushElsewhereStaysThatOfARenamedFile) {
  for (bool const isOfFormerBuild : {false, true}) {
    SCOPED_TRACE(isOfFormerBuild);
    TestFolder const folder;
    UniversalPath const path = folder.Get("sales.jkd12");
    UniversalPath const renamed = folder.Get("renamed.jkd12");
    UniversalPath const copy = folder.Get("copy.jkd12");
    ASSERT_EQ(CreateInChild(path, 400), 0);
    if (isOfFormerBuild) std::filesystem::copy_file(path.StdioPath(), copy.StdioPath());
    ASSERT_EQ(TakeStepsInChild(path, 401, 800, DieAmidAFlushElsewhere), 42);
    std::filesystem::rename(path.StdioPath(), renamed.StdioPath());
    if (isOfFormerBuild) {
      Blank(FlushJournalFile::SparePath(File(renamed)).StdioPath(), FlushJournalFile::kRestAt, 16);
      Blank(renamed.StdioPath(), HBFileHeader::kNumberAt, 8);
      MountAnew(renamed);
      std::filesystem::rename(copy.StdioPath(), path.StdioPath());
    } else {
      std::filesystem::copy_file(renamed.StdioPath(), copy.StdioPath());
      EXPECT_EQ(CheckInChild(copy, 800), 0);
    }
    EXPECT_EQ(CheckInChild(renamed, 800), 0);
  }
}

// A flush that found no room beside its file was broken off on another disk. Somebody writes a backup over the file, and later
// that is killed, too.
TEST(HBFileCrashTest, EndsNoFlushOfAFileThatWasRestoredSince) {
  for (bool const isMountedAnew : {false, true}) {
    SCOPED_TRACE(isMountedAnew);
    TestFolder const folder;
    UniversalPath const path = folder.Get("restored.jkd12");
    std::string const name = path.StdioPath();
    auto const work = [&](std::uint32_t first, std::uint32_t last, auto const& end) {
      return TakeStepsInChild(path, first, last, end);
    };
    ASSERT_EQ(CreateInChild(path, 400), 0);
    std::filesystem::copy_file(name, name + ".backup");
    ASSERT_EQ(work(401, 1200, DieAmidAFlushElsewhere), 42);
    if (isMountedAnew) MountAnew(path);
    std::filesystem::copy_file(name + ".backup", name, std::filesystem::copy_options::overwrite_existing);
    ASSERT_EQ(work(401, 420,
                   [](HBFile& file) {
                     if (file.Flush() == 0) ::_exit(42);
                     return 3;
                   }),
              42);
    EXPECT_EQ(work(2, 1,
                   [&](HBFile& file) {
                     std::string const fault = Check(file, 420);
                     std::printf("%s", fault.c_str());
                     return fault.empty() && !HBPosition(&file, KNull).NodeExists(KeyOf(1199)) ? 0 : 4;
                   }),
              0);
  }
}

// Somebody puts back what he has copied from the open file one day before it was killed.
TEST(HBFileCrashTest, EndsNoFlushOfLaterInACopy) {
  for (bool const isOfFormerBuild : {false, true}) {
    SCOPED_TRACE(isOfFormerBuild);
    TestFolder const folder;
    UniversalPath const path = folder.Get("copied.jkd12");
    std::string const name = path.StdioPath();
    ASSERT_EQ(TakeStepsInChild(path, 1, 400,
                               [&](HBFile& file) {
                                 if (file.Flush() != 0) return 2;
                                 std::filesystem::copy_file(name, name + ".copy");
                                 HBPosition root(&file, KNull);
                                 TakeStep(root, 401);
                                 return file.Close() == 0 ? 0 : 3;
                               }),
              0);
    ASSERT_EQ(TakeStepsInChild(path, 402, 1200, DieAmidAFlushElsewhere), 42);
    // Its journal knew the last close alone.
    if (isOfFormerBuild)
      Blank(FlushJournalFile::SparePath(File(path)).StdioPath(), FlushJournalFile::kRestAt, 16);
    std::filesystem::copy_file(name + ".copy", name, std::filesystem::copy_options::overwrite_existing);
    EXPECT_EQ(CheckInChild(path, 400), 0);
  }
}

// Somebody gives a killed file the name of another one, whose journal still lies there. Both may be copies of a third, with
// the same number of changes.
TEST(HBFileCrashTest, EndsNoFlushOfTheFileWhoseNameItHasGot) {
  for (bool const areCopies : {false, true}) {
    SCOPED_TRACE(areCopies);
    TestFolder const folder;
    UniversalPath const path = folder.Get("other.jkd12");
    UniversalPath const own = folder.Get("own.jkd12");
    ASSERT_EQ(CreateInChild(path, 400), 0);
    if (areCopies) std::filesystem::copy_file(path.StdioPath(), own.StdioPath());
    ASSERT_EQ(TakeStepsInChild(path, 2, 1,
                               [](HBFile& file) {
                                 if (file.Pause() != 0) return 2;
                                 HBPosition root(&file, KNull);
                                 for (std::uint32_t step = 401; step <= 1200; ++step) TakeStep(root, step);
                                 ::_exit(file.Flush() == kErrorRetry ? 42 : 3);  // its journal has it
                                 return 4;
                               }),
              42);
    ASSERT_EQ(TakeStepsInChild(own, areCopies ? 401 : 1, 600,
                               [](HBFile& file) {
                                 ::_exit(file.Flush() == 0 ? 42 : 2);
                                 return 3;
                               }),
              42);
    std::filesystem::rename(path.StdioPath(), path.StdioPath() + ".old");
    std::filesystem::rename(own.StdioPath(), path.StdioPath());
    EXPECT_EQ(TakeStepsInChild(path, 2, 1,
                               [](HBFile& file) {
                                 bool const hasOthers = HBPosition(&file, KNull).NodeExists(KeyOf(1199));
                                 return Check(file, 600).empty() && !hasOthers ? 0 : 4;
                               }),
              0);
  }
}

// That one was killed amid a flush for which only another disk had room.
TEST(HBFileCrashTest, PausedFilesLackNothingWhenAnotherOneGetsTheirName) {
  TestFolder const folder;
  UniversalPath const path = folder.Get("paused.jkd12");
  UniversalPath const other = folder.Get("other.jkd12");
  ASSERT_EQ(TakeStepsInChild(path, 1, 400, DieInAPause), 42);
  std::fstream journal(path.StdioPath() + ".flush", std::ios::in | std::ios::out | std::ios::binary);
  ASSERT_TRUE(journal.seekp(56).write("A number", 8).flush());  // its changes were logged before the pause
  ASSERT_EQ(TakeStepsInChild(other, 1, 600, DieAmidAFlushElsewhere), 42);
  UniversalPath const renamed = folder.Get("renamed.jkd12");
  std::filesystem::rename(path.StdioPath(), renamed.StdioPath());
  std::filesystem::rename(other.StdioPath(), path.StdioPath());
  EXPECT_EQ(CheckInChild(path, 600), 0);
  EXPECT_EQ(CheckInChild(renamed, 800), 0);
}

// Nobody can tell then whose journal lies there.
TEST(HBFileCrashTest, PausedFilesLackNothingWhenTheDiskFailsForWhoeverOpensTheOneWithTheirName) {
  struct : FileWatcher {
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      hasFailed = hasFailed ||
                  (operation == kFlush &&
                   std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).extension() ==
                       ".jkd12");
      return operation == kRead && hasFailed ? EIO : 0;
    }
    void After(Operation, int) override {}
    bool hasFailed = false;
  } disk;
  TestFolder const folder;
  UniversalPath const path = folder.Get("paused.jkd12");
  UniversalPath const other = folder.Get("other.jkd12");
  UniversalPath const renamed = folder.Get("renamed.jkd12");
  for (UniversalPath const& each : {path, other}) ASSERT_EQ(TakeStepsInChild(each, 1, 400, DieInAPause), 42);
  std::filesystem::rename(path.StdioPath(), renamed.StdioPath());
  std::filesystem::rename(other.StdioPath(), path.StdioPath());
  EXPECT_EQ(RunInChild([&] {
              FileWatcher::sWatcher = &disk;
              bool const isOpen = HBFile(path).Open(File::kPermissionReadWrite) == 0;
              ::_exit(!isOpen && disk.hasFailed ? 0 : 1);
              return 1;
            }),
            0);
  EXPECT_EQ(CheckInChild(renamed, 800), 0);
  EXPECT_EQ(CheckInChild(path, 800), 0);
}

// That may take seconds.
TEST(HBFileCrashTest, NobodyLooksThroughLogsForAFileThatHadNone) {
  TestFolder const folder;
  UniversalPath const path = folder.Get("plain.jkd12");
  ASSERT_EQ(TakeStepsInChild(path, 1, 400,
                             [](HBFile& file) {
                               ::_exit(file.Flush() == 0 ? 42 : 2);
                               return 3;
                             }),
            42);
  EXPECT_EQ(RunInChild([&] {
              struct Logs : HBTranLog {
                Error Recover(HBFile&, HBLoggedOpening&, bool) override { ::_exit(2); }
                UniversalPath FindFormerPlace(File const&) override { ::_exit(3); }
                void Attach(HBFile&) override {}
                void Detach(HBFile&) override {}
              } logs;
              HBTranLog::sLog = &logs;
              HBFile file(path);
              bool const isWhole = file.Open(File::kPermissionReadWrite) == 0 && Check(file, 400).empty();
              return isWhole && file.Close() == 0 ? 0 : 1;
            }),
            0);
}

// Somebody makes several files from one in a moment.
TEST(HBFileCrashTest, EndsNoFlushOfAFileThatWasMadeAtTheSameTime) {
  TestFolder const folder;
  UniversalPath const model = folder.Get("model.jkd12");
  ASSERT_EQ(CreateInChild(model, 400), 0);
  UniversalPath one;
  UniversalPath other;
  auto const make = [&](UniversalPath& path, std::string const& name) {
    path = folder.Get(name);
    std::ofstream const file(path.StdioPath());
    struct statx info {};
    static_cast<void>(::statx(AT_FDCWD, path.StdioPath().c_str(), 0, STATX_BTIME, &info));
    return info.stx_btime.tv_sec * 1'000'000'000 + info.stx_btime.tv_nsec;
  };
  for (int i = 0; make(one, std::to_string(i)) != make(other, std::to_string(i) + "b"); ++i) {
    if (i == 1000) GTEST_SKIP() << "No two files have the same time here.";
  }
  for (UniversalPath const* const path : {&one, &other})
    std::filesystem::copy_file(model.StdioPath(), path->StdioPath(),
                               std::filesystem::copy_options::overwrite_existing);
  ASSERT_EQ(TakeStepsInChild(one, 401, 1200, DieAmidAFlushElsewhere), 42);
  ASSERT_EQ(TakeStepsInChild(other, 401, 401,
                             [](HBFile& file) {
                               ::_exit(file.Flush() == 0 ? 42 : 2);
                               return 3;
                             }),
            42);
  EXPECT_EQ(TakeStepsInChild(other, 402, 402,
                             [](HBFile& file) {
                               bool const hasMore = HBPosition(&file, KNull).NodeExists(KeyOf(1200));
                               return Check(file, 402).empty() && !hasMore && file.Close() == 0 ? 0 : 4;
                             }),
            0);
  EXPECT_EQ(CheckInChild(one, 1200), 0);
}

// Beside it there can be no journal, and the next process has other temporary files, as behind a restart of the machine. A service may have
// given up root meanwhile. Former builds have it among these. A link leads them to this build's, and is all that goes when they have ended that
// flush: then they may be killed amid another one.
TEST(HBFileCrashTest, EndsAFlushWhoseJournalLiesElsewhere) {
  namespace fs = std::filesystem;
  constexpr std::uint32_t kFlushed = 3200;                              // more pages than are written at once
  auto const service = static_cast<uid_t>(20000 + ::getpid() % 20000);  // others may run this test, too
  // On some systems /var/tmp leads to the other temporary files.
  enum From { kThisBuild, kFormerBuild, kAService, kOneFolder, kMountedAnew, kFormerAnew, kCopiedDisk };
  for (From const from :
       {kThisBuild, kFormerBuild, kAService, kOneFolder, kMountedAnew, kFormerAnew, kCopiedDisk}) {
    if (from == kAService && ::geteuid() != 0) continue;  // only root can be two people
    SCOPED_TRACE(from);
    TestFolder const folder;
    UniversalPath const path = folder.Get(std::string(249, 'n') + ".jkd12");
    std::uint32_t last = kFlushed;
    auto const dieHalfway = [&](HBFile& file) {
      struct Watch : FileWatcher {
        int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
          if (operation != kWrite || fs::read_symlink("/proc/self/fd/" + std::to_string(descriptor)) != name)
            return 0;
          if (std::exchange(isBegun, offset == 4096)) ::_exit(42);
          return 0;
        }
        void After(Operation, int) override {}
        std::string name;
        bool isBegun = false;
      } watch;
      if (file.Flush() != 0) return 2;
      std::string const link = folder.GetPath() + "/link";
      if (from == kOneFolder) fs::create_directory_symlink("/var/tmp", link);
      ::setenv("TMPDIR", (from == kOneFolder ? link : folder.GetPath()).c_str(), 1);
      if (from == kAService &&
          (::chown(path.StdioPath().c_str(), service, service) != 0 || ::seteuid(service) != 0))
        return 4;
      HBPosition root(&file, KNull);
      for (std::uint32_t step = 1; step <= 400; ++step) TakeStep(root, last + step);
      watch.name = path.StdioPath();
      FileWatcher::sWatcher = &watch;
      static_cast<void>(file.Flush());
      return 3;
    };
    ASSERT_EQ(TakeStepsInChild(path, 1, kFlushed, dieHalfway), 42);
    if (from == kFormerAnew) {  // that has no such number
      Blank(FlushJournalFile::SparePath(File(path)).StdioPath(), FlushJournalFile::kRestAt, 16);
      Blank(path.StdioPath(), HBFileHeader::kNumberAt, 8);
    }
    if (from == kMountedAnew || from == kFormerAnew) MountAnew(path);
    if (from == kCopiedDisk) {  // the original is there, too, and needs its journal
      fs::path const journal = FlushJournalFile::SparePath(File(path)).StdioPath();
      fs::path const kept =
          fs::path(journal).replace_filename("259" + std::to_string(::getpid()) + ".flushing");
      UniversalPath const original = folder.Get("original");
      fs::copy_file(path.StdioPath(), original.StdioPath());
      unsigned char number[8];
      PutBig64(number, File(original).GetFileIdentifier());
      std::fstream file(journal, std::ios::in | std::ios::out | std::ios::binary);
      file.seekp(48).write(reinterpret_cast<char const*>(number), 8);
      ASSERT_TRUE(
          file.seekp(512).write(original.StdioPath().c_str(), original.StdioPath().size() + 1).flush());
      fs::rename(journal, kept);
      EXPECT_NE(CheckInChild(path, last + 400), 0);
      EXPECT_TRUE(fs::remove(kept));
      continue;
    }
    if (from == kFormerBuild) {
      UniversalPath const journal = FlushJournalFile::SparePath(File(path).GetFileIdentifier());
      std::string const name = journal.GetName().ToUTF8();
      std::string const ended = folder.GetPath() + "/ended";
      fs::copy_file(folder.GetPath() + "/velmar-" + std::to_string(::geteuid()) + "/" + name, ended);
      EXPECT_EQ(CheckInChild(path, last + 400), 0);
      last += 800;
      ASSERT_EQ(TakeStepsInChild(path, last - 399, last, dieHalfway), 42);
      fs::copy_file(journal.StdioPath(),
                    Directory::GetTemporaryDirectory().MakeUniversalPath(journal.GetName()).StdioPath());
      fs::copy_file(ended, journal.StdioPath(), fs::copy_options::overwrite_existing);
    }
    EXPECT_EQ(CheckInChild(path, last + 400), 0);
  }
  fs::remove_all("/var/tmp/velmar-" + std::to_string(service));
}

// Somebody cleans up beside an open file, or puts another journal there. Without its own a kill would leave half a flush.
TEST(HBFileCrashTest, AFlushBringsItsJournalBackBeforeItBegins) {
  constexpr std::uint32_t kFlushed = 3200;  // more pages than are written at once
  enum Loss { kDeleted, kEmptied, kReplaced };
  for (Loss const loss : {kDeleted, kEmptied, kReplaced}) {
    int flushed = -1;
    for (int after = 0; flushed != 0; ++after) {
      SCOPED_TRACE(testing::Message() << loss << ", killed at " << after);
      TestFolder const folder;
      UniversalPath const path = folder.Get("cleaned.jkd12");
      flushed = TakeStepsInChild(path, 1, kFlushed, [&](HBFile& file) {
        if (file.Flush() != 0) return 1;
        std::string const journal = path.StdioPath() + ".flush";
        loss == kEmptied ? std::filesystem::resize_file(journal, 0)
                         : static_cast<void>(std::filesystem::remove(journal));
        if (loss == kReplaced) std::ofstream(journal) << "another one";
        HBPosition root(&file, KNull);
        for (std::uint32_t step = kFlushed + 1; step <= kFlushed + 400; ++step) TakeStep(root, step);
        constexpr auto kOfAll = static_cast<std::filesystem::perms>(0666);  // others may open it after a kill
        std::filesystem::permissions(path.StdioPath(), kOfAll);
        Killer const killer(after);
        if (file.Flush() != 0) return 1;
        return loss == kEmptied || std::filesystem::status(journal).permissions() == kOfAll ? 0 : 2;
      });
      ASSERT_LE(flushed, 0);
      EXPECT_EQ(CheckInChild(path, kFlushed), 0);
    }
  }
}

// Others may fill the disk before that. Nobody waits for room that is there.
TEST(HBFileCrashTest, TakesRoomForWhatComesWithTheNextFlush) {
  TestFolder const folder;
  UniversalPath const path = folder.Get("room.jkd12");
  EXPECT_EQ(TakeStepsInChild(path, 1, 400,
                             [&](HBFile& file) {
                               HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
                               auto const take = [&](std::uint64_t size) {
                                 static_cast<void>(cache.TakeRoomToFlush(file, size));
                                 return std::filesystem::file_size(path.StdioPath() + ".flush");
                               };
                               std::uintmax_t const taken = take(1 << 20);
                               if (taken < 1 << 20 || take(1 << 20) != taken) return 2;
                               struct stat journal {};
                               ::stat((path.StdioPath() + ".flush").c_str(), &journal);
                               if (static_cast<std::uintmax_t>(journal.st_blocks) * 512 < taken) return 5;
                               std::shared_ptr<void> kept;  // by another one, who is about to commit
                               static_cast<void>(cache.TakeRoomToFlush(file, 1 << 20, 0, &kept));
                               std::uintmax_t const both = take(1 << 20);
                               if (both < taken + (1 << 20)) return 6;
                               kept.reset();
                               if (take(2 << 20) != both || take(20 << 20) < 20 << 20) return 3;
                               return file.Close() == 0 ? 0 : 4;
                             }),
            0);
}

// However much that is.
TEST(HBFileCrashTest, AFlushLeavesItsRoomToWhatWasChangedMeanwhile) {
  struct Watch : FileWatcher {
    Watch(UniversalPath const& path, std::function<void()> doMeanwhile)
        : name(path.StdioPath()), meanwhile(std::move(doMeanwhile)) {
      sWatcher = this;
    }
    ~Watch() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
      if (operation == kWrite && offset >= HPage::kBlockSize &&
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)) == name)
        std::exchange(meanwhile, [] {})();
      return 0;
    }
    void After(Operation, int) override {}
    std::string const name;
    std::function<void()> meanwhile;
  };
  TreeFile file;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  cache.SetFlushDelay(1000);
  HBPosition root(file.Get(), KNull);
  TakeStep(root, 1);
  ASSERT_EQ(file->Flush(), 0);
  TakeStep(root, 2);
  bool hasRoom = false;
  {
    Watch const watch(file.GetPath(), [&] {
      std::thread([&] {
        std::shared_ptr<void> kept;
        hasRoom = cache.TakeRoomToFlush(*file.Get(), 20 << 20, 0, &kept);
        for (std::uint32_t step = 3; step <= 400; ++step) TakeStep(root, step);
      }).join();
    });
    ASSERT_EQ(file->Flush(), 0);
  }
  EXPECT_TRUE(hasRoom);
  EXPECT_GE(std::filesystem::file_size(file.GetPath().StdioPath() + ".flush"), 20u << 20);
  ASSERT_EQ(file->Flush(), 0);
  EXPECT_LE(std::filesystem::file_size(file.GetPath().StdioPath() + ".flush"), 1u << 20);
  // Somebody else may have asked for his meanwhile, and is only about to change something.
  TakeStep(root, 401);
  {
    Watch const watch(file.GetPath(), [&] {
      std::thread([&] { EXPECT_TRUE(cache.TakeRoomToFlush(*file.Get(), 20 << 20)); }).join();
    });
    ASSERT_EQ(file->Flush(), 0);
  }
  EXPECT_GE(std::filesystem::file_size(file.GetPath().StdioPath() + ".flush"), 20u << 20);
  // Most of it, also where others change the file without a pause.
  ASSERT_TRUE(cache.TakeRoomToFlush(*file.Get(), 60 << 20));
  TakeStep(root, 402);
  for (std::uint32_t step = 403; step <= 405; ++step) {
    Watch const watch(file.GetPath(), [&] { std::thread([&] { TakeStep(root, step); }).join(); });
    ASSERT_EQ(file->Flush(), 0);
  }
  EXPECT_LE(std::filesystem::file_size(file.GetPath().StdioPath() + ".flush"), 16u << 20);
}

// Some disks take room for each block that is written, also for one that is there already.
enum Disk { kIsFull, kHasRoomBeside, kChangesNothing };
struct FullDisk : FileWatcher {
  FullDisk(UniversalPath const& path, Disk which) : name(path.StdioPath()), disk(which) { sWatcher = this; }
  ~FullDisk() override { WatchedCall::EndWatch(); }
  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
    if (operation != kWrite) return 0;
    std::string const written =
        std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
    struct stat file;
    bool const grows =
        ::fstat(descriptor, &file) == 0 && offset + static_cast<std::int64_t>(size) > file.st_size;
    bool const isFull = written == name || (disk != kHasRoomBeside && written == name + ".flush");
    return isFull && (grows || disk == kChangesNothing) ? ENOSPC : 0;
  }
  void After(Operation, int) override {}
  std::string const name;
  Disk const disk;
};

// The journal still has the room that it had taken before the file came to rest.
TEST(HBFileCrashTest, NobodyCommitsWhereNoFlushCouldBegin) {
  TreeFile const engine;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  cache.SetFlushDelay(1000);
  HBFile file(engine.GetPath("rest.jkd12"));
  ASSERT_EQ(file.CreateOpen(), 0);
  HBPosition root(&file, KNull);
  TakeStep(root, 1);
  EXPECT_TRUE(cache.TakeRoomToFlush(file, 1));
  ASSERT_EQ(file.Pause(), 0);
  EXPECT_TRUE(cache.TakeRoomToFlush(file, 1));  // which leaves the file to those who copy it
  EXPECT_FALSE(file.DidFirstWrite());
  TakeStep(root, 2);
  EXPECT_EQ(file.Flush(), kErrorRetry);  // its journal has that
  {
    FullDisk const disk(file.GetPath(), kChangesNothing);
    EXPECT_TRUE(file.Resume());
    EXPECT_FALSE(cache.TakeRoomToFlush(file, 1));
  }
  EXPECT_TRUE(cache.TakeRoomToFlush(file, 1));
}

// The folder of a file has no room for more than there is. Other disks have.
struct SmallDisk : FileWatcher {
  explicit SmallDisk(UniversalPath const& path)
      : folder(std::filesystem::path(path.StdioPath()).parent_path()), size(Count()) {
    sWatcher = this;
  }
  ~SmallDisk() override { WatchedCall::EndWatch(); }
  std::uintmax_t Count() const {
    std::uintmax_t sum = 0;
    for (auto const& each : std::filesystem::directory_iterator(folder)) sum += each.file_size();
    return sum;
  }
  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& written) override {
    auto const path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor));
    struct stat file;
    if (operation != kWrite || path.parent_path() != folder || ::fstat(descriptor, &file) != 0) return 0;
    std::int64_t const more = offset + static_cast<std::int64_t>(written) - file.st_size;
    return more > 0 && Count() + static_cast<std::uintmax_t>(more) > size ? ENOSPC : 0;
  }
  void After(Operation, int) override {}
  std::filesystem::path const folder;
  std::atomic<std::uintmax_t> size;
};

class SmallDiskTest : public testing::Test {
protected:
  SmallDiskTest() { cache.SetFlushDelay(1000); }
  void Put(std::uint32_t values) {
    std::string const value(900, 'v');
    HBPosition at(&file, HBKey<2>(5));
    while (values-- != 0) at.Put(HBSerialKey<9>(++last), value.data(), 900);
  }

  TreeFile const engine;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  HBFile file{engine.GetPath("small.jkd12")};
  std::uint32_t last = 0;
};

// Were it to stay in the journal, nobody could open the file any more.
TEST_F(SmallDiskTest, TheFileHasRoomForWhatIsCommitted) {
  ASSERT_EQ(file.CreateOpen(), 0);
  ASSERT_TRUE(cache.TakeRoomToFlush(file, 4 << 20));  // which its journal keeps
  SmallDisk const disk(file.GetPath());
  while (last < 4000 && cache.TakeRoomToFlush(file, 0, 4000)) Put(3);
  EXPECT_GT(last, 1000);
  EXPECT_EQ(file.Flush(), 0);
}

// Each value that grows parts a full page. Those who delete others meanwhile leave the room for that.
TEST_F(SmallDiskTest, TheFileHasRoomForPagesThatArePartedInTwo) {
  ASSERT_EQ(file.CreateOpen(), 0);
  Put(4000);
  ASSERT_EQ(file.Flush(), 0);
  ASSERT_TRUE(cache.TakeRoomToFlush(file, 2 << 20));
  SmallDisk const disk(file.GetPath());
  std::string const value(1400, 'v');
  HBPosition at(&file, HBKey<2>(5));
  std::uint32_t row = 1;
  for (; row < 600 && cache.TakeRoomToFlush(file, 4096, 500); row += 4)
    at.Put(HBSerialKey<9>(row), value.data(), 1400);
  EXPECT_GT(row, 600);
  for (; row < last && cache.TakeRoomToFlush(file, 4096); row += 4) at.Delete(HBSerialKey<9>(row));
  EXPECT_GT(row, last);
  EXPECT_EQ(file.Flush(), 0);
}

// A flush ends between that and his changes.
TEST_F(SmallDiskTest, TheFileHasTheRoomThatSomebodyKeeps) {
  ASSERT_EQ(file.CreateOpen(), 0);
  std::shared_ptr<void> kept;
  ASSERT_TRUE(cache.TakeRoomToFlush(file, 0, 4 << 20, &kept));
  SmallDisk const disk(file.GetPath());
  Put(1);
  ASSERT_EQ(file.Flush(), 0);
  while (last < 4000 && cache.TakeRoomToFlush(file, 0, 4000)) Put(3);
  EXPECT_LT(last, 4000);
  Put(4000);
  kept.reset();
  EXPECT_EQ(file.Flush(), 0);
}

// Others fill it all the time, also while the system looks for much at once.
TEST_F(SmallDiskTest, WhoDeletesSomethingHasRoomForAnother) {
  struct Filled : SmallDisk {
    using SmallDisk::SmallDisk;
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& written) override {
      if (operation == kWrite && written > 64 * HPage::kBlockSize) size = std::min(size.load(), Count());
      return SmallDisk::Before(operation, descriptor, offset, written);
    }
  };
  ASSERT_EQ(file.CreateOpen(), 0);
  ASSERT_TRUE(cache.TakeRoomToFlush(file, 0, 2 << 20));
  Put(2000);
  Filled const disk(file.GetPath());
  EXPECT_EQ(file.Flush(), 0);
  auto const take = [&](std::uint64_t changed, std::uint64_t made) {
    std::shared_ptr<void> kept;  // as each commit does
    return cache.TakeRoomToFlush(file, changed, made, &kept);
  };
  while (last < 8000 && take(0, 4000)) Put(3);
  ASSERT_LT(last, 8000);
  HBPosition at(&file, HBKey<2>(5));
  for (int i = 1; i <= 1000; ++i) {
    ASSERT_TRUE(take(4000, 0)) << i;
    at.Delete(HBSerialKey<9>(i));
  }
  for (int i = 0; i < 100; ++i) {
    ASSERT_TRUE(take(0, 4000)) << i;
    Put(3);
  }
  EXPECT_EQ(file.Flush(), 0);
}

// All the others would have to be moved at once, in memory: somebody keeps the room of the journal.
TEST_F(SmallDiskTest, AFileIsClosedWithManyFreePages) {
  ASSERT_EQ(file.CreateOpen(), 0);
  Put(40'000);
  HBPosition at(&file, HBKey<2>(5));
  for (std::uint32_t row = 1; row < 20'000; ++row) at.Delete(HBSerialKey<9>(row));
  ASSERT_TRUE(cache.TakeRoomToFlush(file, 20 << 20));
  ASSERT_EQ(file.Flush(), 0);  // which gives that back
  std::uint32_t const pages = file.CountPages();
  {
    SmallDisk const disk(file.GetPath());
    std::shared_ptr<void> kept;
    ASSERT_TRUE(cache.TakeRoomToFlush(file, 180 * HPage::kBlockSize, 0, &kept));
    EXPECT_EQ(file.Close(), 0);
  }
  EXPECT_EQ(file.CountPages(), pages);
  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  EXPECT_TRUE(HBPosition(&file, HBKey<2>(5)).NodeExists(HBSerialKey<9>(last)));
  EXPECT_EQ(file.Close(), 0);
  EXPECT_LT(file.CountPages(), pages * 2 / 3);
}

// Nobody can delete anything until a flush has room.
TEST_F(SmallDiskTest, AFlushThatWasPutBackNeedsNoMoreRoomThanBefore) {
  ASSERT_EQ(file.CreateOpen(), 0);
  ASSERT_TRUE(cache.TakeRoomToFlush(file, 2 << 20));
  SmallDisk disk(file.GetPath());
  Put(1800);
  EXPECT_EQ(cache.Harden(file), 0);  // in the journal
  Put(1200);
  EXPECT_EQ(cache.Harden(file), kErrorDiskFull);
  disk.size += 3 << 19;
  EXPECT_EQ(cache.Harden(file), 0);
}

// Of 200 steps the file has 100.
bool TakeStepsInPause(HBFile& file) {
  if (file.CreateOpen() != 0) return false;
  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
  HBPosition root(&file, KNull);
  for (std::uint32_t step = 1; step <= 200; ++step) {
    TakeStep(root, step);
    if (step == 100 && file.Pause() != 0) return false;
    if (step > 100 && step % 20 == 0 && file.Flush() != kErrorRetry) return false;
  }
  return true;
}

// Others may be copying it from the disk, so that its journal has all of that. It is of no use for a copy, nor for one that is put back.
TEST(HBFileCrashTest, PausedFilesLackNothingWhenKilled) {
  enum Fate { kStays, kIsRenamed, kIsCopied, kIsReplaced };
  for (int i = 0; i < 8; ++i) {
    Fate const fate = static_cast<Fate>(i / 2);
    bool const isMountedAnew = i % 2 != 0;
    SCOPED_TRACE(testing::Message() << fate << ", mounted anew " << isMountedAnew);
    TestFolder const folder;
    UniversalPath const path = folder.Get("paused.jkd12");
    UniversalPath const other = folder.Get("other.jkd12");
    ASSERT_EQ(RunInChild([&] {
                HBFile file(path);
                if (TakeStepsInPause(file)) ::_exit(0);  // killed
                return 1;
              }),
              0);
    if (isMountedAnew) {
      if (File(path).GetIdentifierOnDisk() == 0) continue;  // the disk doesn't tell when it was made
      // The journal knows the file also by the number that the system has for its disk.
      std::fstream journal(path.StdioPath() + ".flush", std::ios::in | std::ios::out | std::ios::binary);
      ASSERT_TRUE(journal.seekp(48).write("Disk 259", 8).flush());
    }
    if (fate == kIsRenamed) std::filesystem::rename(path.StdioPath(), other.StdioPath());
    if (fate >= kIsCopied) std::filesystem::copy_file(path.StdioPath(), other.StdioPath());
    if (fate == kIsReplaced)
      std::filesystem::copy_file(other.StdioPath(), path.StdioPath(),
                                 std::filesystem::copy_options::overwrite_existing);
    bool const isOfPause = fate >= kIsCopied;
    EXPECT_EQ(RunInChild([&] {
                HBFile file(fate == kIsRenamed || fate == kIsCopied ? other : path);
                if (isOfPause) file.SetOpeningFlags(HBFile::kOpenRetryOnVerify);
                if (file.Open(File::kPermissionReadWrite) != 0) return 1;
                std::string const fault = Check(file, isOfPause ? 100 : 200);
                std::printf("%s", fault.c_str());
                bool const hasMore = HBPosition(&file, KNull).NodeExists(KeyOf(200));
                return fault.empty() && hasMore != isOfPause && file.Close() == 0 ? 0 : 2;
              }),
              0);
    // One that is set aside could be taken for a later one, once the disk has its former number again.
    for (auto const& entry : std::filesystem::directory_iterator(folder.GetPath()))
      EXPECT_TRUE(fate == kIsCopied || entry.path().extension() != ".flush") << entry.path();
  }
}

// Somebody cleans up beside them, and makes a journal empty before he deletes it.
TEST(HBFileCrashTest, PausedFilesLackNothingWhenTheirJournalIsDeletedBeforeTheyAreKilled) {
  for (bool const isAmidPause : {false, true}) {
    SCOPED_TRACE(isAmidPause);
    TestFolder const folder;
    UniversalPath const path = folder.Get("paused.jkd12");
    std::string const journal = path.StdioPath() + ".flush";
    ASSERT_EQ(RunInChild([&] {
                HBFile file(path);
                if (file.CreateOpen() != 0) return 1;
                HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
                HBPosition root(&file, KNull);
                for (std::uint32_t step = 1; step <= 100; ++step) TakeStep(root, step);
                if (file.Pause() != 0) return 2;
                if (!isAmidPause) {
                  file.Resume();
                  std::filesystem::resize_file(journal, 0);
                  if (!std::filesystem::remove(journal) || file.Pause() != 0) return 3;
                }
                for (std::uint32_t step = 101; step <= 200; ++step) TakeStep(root, step);
                if (file.Flush() != kErrorRetry) return 4;
                if (isAmidPause && (!std::filesystem::remove(journal) || file.Flush() != kErrorRetry))
                  return 5;
                ::_exit(0);
              }),
              0);
    if (File(path).GetIdentifierOnDisk() != 0) {  // the disk may be mounted anew
      std::fstream file(journal, std::ios::in | std::ios::out | std::ios::binary);
      EXPECT_TRUE(file.seekp(48).write("Disk 259", 8).flush());
    }
    EXPECT_EQ(CheckInChild(path, 200), 0);
  }
}

// Nobody has been told of that flush, and it is not taken for one that was spoilt later.
TEST(HBFileCrashTest, APowerCutInAPauseLeavesWhatWasBefore) {
  for (std::uint64_t seed = 1; seed <= 40; ++seed) {
    TreeFile file;
    HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
    {
      FileFaults faults;
      HBPosition root(file.Get(), KNull);
      for (std::uint32_t step = 1; step <= 400; ++step) TakeStep(root, step);
      ASSERT_EQ(file->Pause(), 0);
      for (std::uint32_t step = 401; step <= 800; ++step) TakeStep(root, step);
      faults.CutPowerAt(FileFaults::kFlush, 1, seed);
      static_cast<void>(file->Flush());
      EXPECT_TRUE(faults.IsPowerOff());
      static_cast<void>(file->Close());
    }
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0) << seed;
    EXPECT_EQ(Check(*file, 400), "");
  }
}

// Whoever is answered with success must find it again when the disk has closed the file by force.
TEST(HBFileCrashTest, PausedFilesWhoseJournalCantBeReadPromiseNothing) {
  bool hasFailed = true;
  for (int read = 1; hasFailed; ++read) {
    for (bool const stays : {false, true}) {
      SCOPED_TRACE(testing::Message() << "read " << read << (stays ? " and all later ones" : ""));
      TreeFile file;
      HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
      HBPosition root(file.Get(), KNull);
      for (std::uint32_t step = 1; step <= 100; ++step) TakeStep(root, step);
      ASSERT_EQ(file->Pause(), 0);
      for (std::uint32_t step = 101; step <= 200; ++step) TakeStep(root, step);
      Error error;
      {
        FileFaults faults;
        faults.Fail(FileFaults::kRead, read, EIO, stays);
        error = HBEngine::sEngine->GetCacheMgr()->Harden(*file);
        hasFailed = faults.GetCount(FileFaults::kRead) >= read;
      }
      if (!stays) {
        EXPECT_EQ(error, 0);
      }
      file->ForceClose(kErrorReadWrite);
      static_cast<void>(file->Close());
      ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
      EXPECT_EQ(Check(*file, error == 0 ? 200 : 100), "");
    }
  }
}

TEST(HBFileCrashTest, PausedFilesWhoseJournalIsSpoiltSaySo) {
  for (bool const isGoingOn : {false, true}) {
    SCOPED_TRACE(isGoingOn);
    TestFolder const folder;
    UniversalPath const path = folder.Get("paused.jkd12");
    ASSERT_EQ(RunInChild([&] {
                HBFile file(path);
                if (!TakeStepsInPause(file) || (isGoingOn && file.DoFirstWrite() != 0)) return 1;
                ::_exit(0);  // killed
              }),
              0);
    ExpectToMissItsJournal(path);
    EXPECT_EQ(CheckInChild(path, 200), 0);
  }
}

TEST(HBFileCrashTest, PausedFilesLackNothingWhenKilledAsTheyGoOn) {
  int answer = -1;
  for (int after = 0; answer != 0; ++after) {
    SCOPED_TRACE(after);
    TestFolder const folder;
    UniversalPath const path = folder.Get("resumed.jkd12");
    answer = RunInChild([&] {
      HBFile file(path);
      if (!TakeStepsInPause(file)) return 1;
      Killer const killer(after);
      file.Resume();
      return 0;
    });
    ASSERT_LE(answer, 0);
    EXPECT_EQ(CheckInChild(path, 200), 0);
  }
}

TEST(HBFileCrashTest, PausedFilesLackNothingWhenTheirDiskCannotBeReadAsTheyGoOn) {
  int answer = 0;
  for (int read = 1; answer == 0; ++read) {
    SCOPED_TRACE(read);
    TestFolder const folder;
    UniversalPath const path = folder.Get("paused.jkd12");
    answer = RunInChild([&] {
      HBFile file(path);
      if (!TakeStepsInPause(file)) return 1;
      FileFaults faults;
      faults.Fail(FileFaults::kRead, read, EIO, true);
      ::_exit(file.DoFirstWrite() == 0 ? 42 : 0);
    });
    ASSERT_NE(answer, 1);
    EXPECT_EQ(CheckInChild(path, 200), 0);
  }
}

// Their journal is made anew, and perhaps the disk can't say that it has the new one.
TEST(HBFileCrashTest, PausedFilesLackNothingWhenTheirDiskFailsForAMomentBeforeTheyAreKilled) {
  constexpr int kWasTooLate = 2;
  for (bool const works : {false, true}) {  // the disk, again
    int answer = -1;
    for (int at = 1; answer != kWasTooLate; ++at) {
      SCOPED_TRACE(testing::Message() << "sync " << at << ", works again " << works);
      TestFolder const folder;
      UniversalPath const path = folder.Get("paused.jkd12");
      answer = RunInChild([&] {
        HBFile file(path);
        if (!TakeStepsInPause(file)) return 1;
        FileFaults faults;
        for (int const sync : {at, at + 2}) faults.Fail(FileFaults::kFlush, sync, EIO);
        HBPosition root(&file, KNull);
        TakeStep(root, 201);
        static_cast<void>(file.Flush());
        bool const isReached = faults.GetCount(FileFaults::kFlush) >= at;
        if (works) {
          faults.RestorePower();
          if (file.Flush() != kErrorRetry) return 1;
        }
        ::_exit(isReached ? 0 : kWasTooLate);
      });
      ASSERT_TRUE(answer == 0 || answer == kWasTooLate) << answer;
      EXPECT_EQ(CheckInChild(path, works ? 201 : 200), 0);
    }
  }
}

// The copy has the time of the pause, and the journal may have just committed what came behind that.
TEST(HBFileCrashTest, CopiesOfPausedFilesThatArePutBackGetNothingOfLater) {
  namespace fs = std::filesystem;
  int answer = -1;
  for (int after = 0; answer != 0; ++after) {
    SCOPED_TRACE(after);
    TestFolder const folder;
    UniversalPath const path = folder.Get("paused.jkd12");
    auto const copy = [](UniversalPath const& from, UniversalPath const& to) {
      fs::copy_file(from.StdioPath(), to.StdioPath(), fs::copy_options::overwrite_existing);
      fs::last_write_time(to.StdioPath(), fs::last_write_time(from.StdioPath()));
    };
    answer = RunInChild([&] {
      HBFile file(path);
      if (!TakeStepsInPause(file)) return 1;
      copy(path, folder.Get("copy"));
      file.Resume();
      HBPosition root(&file, KNull);
      TakeStep(root, 201);
      Killer const killer(after);
      static_cast<void>(file.Flush());
      return 0;
    });
    ASSERT_LE(answer, 0);
    copy(folder.Get("copy"), path);
    EXPECT_EQ(RunInChild([&] {
                HBFile file(path);
                file.SetOpeningFlags(HBFile::kOpenRetryOnVerify);
                if (file.Open(File::kPermissionReadWrite) != 0) return 1;
                return HBPosition(&file, KNull).NodeExists(KeyOf(200)) ? 2 : 0;
              }),
              0);
  }
}

// The file has lost the look of a closed one. Its first flush since is about to write thousands of pages, or the next opening has no room
// for what was committed.
TEST(HBFileCrashTest, CopiesOfPausedFilesThatWereKilledAsTheyWentOnGetNothingOfLater) {
  for (bool const isFull : {false, true}) {
    SCOPED_TRACE(isFull);
    TestFolder const folder;
    UniversalPath const path = folder.Get("paused.jkd12");
    std::string const copy = folder.Get("copy").StdioPath();
    ASSERT_EQ(RunInChild([&] {
                HBFile file(path);
                if (!TakeStepsInPause(file)) return 1;
                std::filesystem::copy_file(path.StdioPath(), copy);
                if (!isFull && file.DoFirstWrite() != 0) return 2;
                ::_exit(0);
              }),
              0);
    if (isFull) {
      EXPECT_EQ(RunInChild([&] {
                  FullDisks const disks;
                  return HBFile(path).Open(File::kPermissionReadWrite) == kErrorDiskFull ? 0 : 1;
                }),
                0);
    }
    std::filesystem::copy_file(copy, path.StdioPath(), std::filesystem::copy_options::overwrite_existing);
    EXPECT_EQ(RunInChild([&] {
                HBFile file(path);
                if (file.Open(File::kPermissionReadWrite) != 0 || !Check(file, 100).empty()) return 1;
                return HBPosition(&file, KNull).NodeExists(KeyOf(200)) ? 2 : 0;
              }),
              0);
  }
}

// As it has as many pages, nobody would see that some are of another moment.
TEST(HBFileCrashTest, ABackupThatIsCopiedIntoAnOpenFileStaysWhole) {
  for (bool const isAtRest : {false, true}) {
    SCOPED_TRACE(isAtRest);
    TestFolder const folder;
    UniversalPath const path = folder.Get("open.jkd12");
    EXPECT_EQ(RunInChild([&] {
                HBFile file(path);
                if (file.CreateOpen() != 0) return 1;
                HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
                HBPosition root(&file, KNull);
                for (std::uint32_t step = 1; step <= 200; ++step) TakeStep(root, step);
                if (file.Pause() != 0) return 2;
                std::filesystem::copy_file(path.StdioPath(), folder.Get("backup").StdioPath());
                file.Resume();
                for (std::uint32_t step = 201; step <= 300; ++step) TakeStep(root, step);
                if (file.Flush() != 0) return 3;
                if (isAtRest && (file.Pause() != 0 || !file.Resume())) return 4;
                std::filesystem::copy_file(folder.Get("backup").StdioPath(), path.StdioPath(),
                                           std::filesystem::copy_options::overwrite_existing);
                TakeStep(root, 301);
                return file.Flush() != 0 && file.Close() != 0 ? 0 : 5;
              }),
              0);
    EXPECT_EQ(RunInChild([&] {
                HBFile file(path);
                file.SetOpeningFlags(HBFile::kOpenRetryOnVerify);
                if (file.Open(File::kPermissionReadWrite) != 0) return 1;
                return Check(file, 200).empty() && !HBPosition(&file, KNull).NodeExists(KeyOf(300)) ? 0 : 2;
              }),
              0);
  }
}

// Whoever copies it empties the file first. A page that is written at that very moment may take the place of one
// of the backup's, and then nobody takes that for whole.
TEST(HBFileCrashTest, ABackupThatIsCopiedIntoAFileAmidAFlushStaysWhole) {
  struct Copier : FileWatcher {
    Copier(int after, UniversalPath const& file, std::string begin)
        : left(after), path(file), copy(std::move(begin)) {
      sWatcher = this;
    }
    ~Copier() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      if (operation == kWrite && left-- == 0) std::ofstream(path.StdioPath(), std::ios::binary) << copy;
      return 0;
    }
    void After(Operation, int) override {}
    int left;
    UniversalPath const path;
    std::string const copy;
  };
  ASSERT_EQ(RunInChild([] {
              TestFolder const folder;
              UniversalPath const path = folder.Get("list.jkd12");
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              HBFile file(path);
              if (file.CreateOpen() != 0) return 1;
              HBPosition root(&file, KNull);
              for (std::uint32_t step = 1; step <= 500; ++step) TakeStep(root, step);
              if (file.Close() != 0) return 2;
              std::string const backup = ReadFile(path);
              int mixed = 0;
              for (std::size_t const atOnce : {std::size_t{0}, backup.size() / 2, backup.size()}) {
                for (int after = 0;; ++after) {
                  if (file.Open(File::kPermissionReadWrite) != 0) return 3;
                  root.SetAnchorToRoot(&file);
                  for (std::uint32_t step = 501; step <= 1000; ++step) TakeStep(root, step);
                  if (file.Flush() != 0) return 4;
                  for (std::uint32_t step = 1001; step <= 2000; ++step) TakeStep(root, step);
                  Copier copier(after, path, backup.substr(0, atOnce));
                  static_cast<void>(file.Flush());
                  WatchedCall::EndWatch();
                  bool const isOver = copier.left >= 0;
                  if (file.Close() != 0 && isOver) return 5;
                  if (isOver) break;
                  std::fstream rest(path.StdioPath(), std::ios::in | std::ios::out | std::ios::binary);
                  rest.seekp(static_cast<std::streamoff>(atOnce)) << backup.substr(atOnce);
                  rest.close();
                  bool const isMixed = !ReadFile(path).substr(4096).starts_with(backup.substr(4096));
                  mixed += isMixed;
                  Error const error = file.Open(File::kPermissionReadWrite);
                  std::string const fault = error == 0 ? Check(file, 500) : std::string();
                  static_cast<void>(file.Close());
                  if (error != (isMixed ? kErrorNeedsRecovery : 0) || !fault.empty()) {
                    std::printf("%zu bytes after %d writes: %d, mixed %d, %s\n", atOnce, after,
                                error.GetCode(), isMixed, fault.c_str());
                    return 6;
                  }
                  std::ofstream(path.StdioPath(), std::ios::binary) << backup;
                }
                std::ofstream(path.StdioPath(), std::ios::binary) << backup;
              }
              return mixed > 0 ? 0 : 7;
            }),
            0);
}

TEST(HBFileCrashTest, PausedFilesLackNothingWhenTheirJournalCannotBeReadAtOnce) {
  TestFolder const folder;
  UniversalPath const path = folder.Get("paused.jkd12");
  ASSERT_EQ(RunInChild([&] {
              HBFile file(path);
              if (TakeStepsInPause(file)) ::_exit(0);  // killed
              return 1;
            }),
            0);
  EXPECT_EQ(RunInChild([&] {
              UnreadablePlace const rest(FlushJournalFile::kRestAt);
              return HBFile(path).Open(File::kPermissionReadWrite) != 0 ? 0 : 1;
            }),
            0);
  int answer = 1;
  for (rlim_t files = 4; answer == 1; ++files) {
    answer = RunInChild([&] {
      rlimit const few{files, files};
      ::setrlimit(RLIMIT_NOFILE, &few);
      HBFile file(path);
      if (file.Open(File::kPermissionReadWrite) != 0) return 1;
      return HBPosition(&file, KNull).NodeExists(KeyOf(200)) ? 0 : 2;
    });
  }
  EXPECT_EQ(answer, 0);
}

// Whoever closes it gives free pages back, and there is no room for what that changes.
TEST(HBFileCrashTest, AFileWithFreePagesThatIsClosedOnAFullDiskLacksNothingLater) {
  constexpr std::uint32_t kValues = 2400;
  std::string const value(900, 'v');
  TestFolder const folder;
  UniversalPath const path = folder.Get("full.jkd12");
  ASSERT_EQ(RunInChild([&] {
              HBFile file(path);
              if (file.CreateOpen() != 0) return 1;
              HBPosition at(&file, HBKey<2>(5));
              for (std::uint32_t i = 1; i <= kValues; ++i) at.Put(HBSerialKey<9>(i), value.data(), 900);
              for (std::uint32_t i = 1; i <= kValues / 2; ++i) at.Delete(HBSerialKey<9>(i));
              if (file.Flush() == 0) ::_exit(0);  // killed
              return 2;
            }),
            0);
  EXPECT_EQ(RunInChild([&] {
              HBFile file(path);
              if (file.Open(File::kPermissionReadWrite) != 0) return 1;
              HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
              cache.SetFlushDelay(1000);
              if (!cache.TakeRoomToFlush(file, 1)) return 2;
              HBPosition(&file, HBKey<2>(5)).Put(HBSerialKey<9>(kValues), "new", 3);
              FullDisks const disks;
              static_cast<void>(file.Close());
              return 0;
            }),
            0);
  EXPECT_EQ(RunInChild([&] {
              HBFile file(path);
              if (file.Open(File::kPermissionReadWrite) != 0 || file.Verify(nullptr) != 0) return 1;
              char last[1000];
              std::uint32_t size = 0;
              HBPosition(&file, HBKey<2>(5)).Get(HBSerialKey<9>(kValues), last, size, sizeof last);
              return size == 3 && file.Close() == 0 ? 0 : 2;
            }),
            0);
}

// What it has no room for waits in a journal, there or on another disk. A copy has to have that as well.
TEST(HBFileCrashTest, AFileThatWasClosedOnAFullDiskLacksNothingLater) {
  constexpr std::uint32_t kSteps = 1200;
  enum Fate { kStays, kIsCopied, kIsAway, kIsDamaged, kHasFormerName };
  constexpr int kLacksSome = 1;
  struct {
    Disk disk;
    Fate journal;
    Error copy;
  } const cases[] = {{kIsFull, kStays, 0},
                     {kIsFull, kIsAway, kErrorNeedsRecovery},
                     {kIsFull, kIsDamaged, kErrorNeedsRecovery},
                     {kIsFull, kHasFormerName, kErrorNeedsRecovery},
                     {kHasRoomBeside, kStays, kErrorNeedsRecovery},
                     {kHasRoomBeside, kIsCopied, 0},
                     {kChangesNothing, kStays, kLacksSome}};
  for (auto const& [disk, fate, expected] : cases) {
    SCOPED_TRACE(testing::Message() << disk << " " << fate);
    TestFolder const folder;
    UniversalPath const path = folder.Get("full.jkd12");
    UniversalPath const copy = folder.Get("copy.jkd12");
    UniversalPath const twin = folder.Get("twin.jkd12");  // with the same changes
    for (UniversalPath const& place : {path, twin}) {
      ASSERT_EQ(RunInChild([&, which = disk] {
                  HBFile file(place);
                  if (file.CreateOpen() != 0) return 1;
                  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
                  HBPosition root(&file, KNull);
                  for (std::uint32_t step = 1; step <= kSteps; ++step) {
                    TakeStep(root, step);
                    if (step == 400 && file.Flush() != 0) return 2;
                  }
                  FullDisk const watch(place, which);
                  if (file.Close() != kErrorDiskFull) return 3;
                  // Whose commit comes too late changes nothing there.
                  static_cast<void>(HBEngine::sEngine->GetCacheMgr()->TakeRoomToFlush(file, 1));
                  return file.Open(File::kPermissionReadWrite) == kErrorDiskFull ? 0 : 4;
                }),
                0);
    }
    EXPECT_EQ(CheckInChild(twin, kSteps), 0);
    std::filesystem::copy_file(path.StdioPath(), copy.StdioPath());
    if (fate == kIsCopied)
      std::filesystem::copy_file(path.StdioPath() + ".flush", copy.StdioPath() + ".flush");
    std::string journal;
    std::string kept = copy.StdioPath() + ".kept";
    if (fate >= kIsAway) {
      File file(path);
      ASSERT_EQ(file.Open(File::kPermissionProbe), 0);
      UniversalPath const spare = FlushJournalFile::SparePath(file);
      journal = spare.StdioPath();
      // Former builds look for it there.
      UniversalPath const link = Directory::GetTemporaryDirectory().MakeUniversalPath(spare.GetName());
      EXPECT_EQ(std::filesystem::read_symlink(link.StdioPath()), journal);
      // As whoever is killed while he closes the file may leave it.
      if (fate == kHasFormerName) kept = FlushJournalFile::SparePath(file.GetFileIdentifier()).StdioPath();
      std::filesystem::rename(journal, kept);
    }
    if (fate == kIsDamaged) {
      std::filesystem::copy_file(kept, journal);
      std::filesystem::resize_file(journal, 9000);
    }
    EXPECT_EQ(CheckInChild(copy, kSteps), expected.GetCode() % 256);
    if (fate == kIsAway || fate == kIsDamaged) {
      EXPECT_EQ(CheckInChild(path, kSteps), kErrorNeedsRecovery % 256);
      // Who makes do with the rest takes nothing from the one who has it.
      EXPECT_EQ(RunInChild([&] {
                  HBFile file(path);
                  file.DetachFreeListOnClose(false);
                  return file.ForceOpen(File::kPermissionReadWrite) == 0 && file.Close() == 0 ? 0 : 1;
                }),
                0);
      std::filesystem::rename(kept, journal);
    }
    EXPECT_EQ(CheckInChild(path, kSteps), 0);
    EXPECT_EQ(CheckInChild(path, kSteps), 0);
  }
}

// A backup that was copied from the open file was not closed cleanly either.
TEST(HBFileCrashTest, ABackupGetsNothingOfAFileThatWasClosedOnAFullDisk) {
  TestFolder const folder;
  UniversalPath const path = folder.Get("full.jkd12");
  std::string const backup = folder.GetPath() + "/backup";
  ASSERT_EQ(TakeStepsInChild(path, 1, 400,
                             [&](HBFile& file) {
                               if (file.Flush() == 0) std::filesystem::copy_file(path.StdioPath(), backup);
                               HBPosition root(&file, KNull);
                               for (std::uint32_t step = 401; step <= 4000; ++step) TakeStep(root, step);
                               return file.Close() == 0 ? 0 : 2;
                             }),
            0);
  ASSERT_EQ(TakeStepsInChild(path, 4001, 4500,
                             [&](HBFile& file) {
                               FullDisk const watch(path, kHasRoomBeside);
                               return file.Close() == kErrorDiskFull ? 0 : 2;
                             }),
            0);
  std::filesystem::copy_file(backup, path.StdioPath(), std::filesystem::copy_options::overwrite_existing);
  EXPECT_EQ(CheckInChild(path, 400), 0);
}

// Such as on a copy of the disk that nobody may change.
TEST(HBFileCrashTest, CanBeReadAfterAPowerCutByWhoMayNotWrite) {
  TreeFile file;
  std::string const journal = file.GetPath().StdioPath() + ".flush";
  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
  {
    FileFaults faults;
    HBPosition root;
    root.SetAnchorToRoot(file.Get());
    for (std::uint32_t step = 1; step <= 800; ++step) {
      TakeStep(root, step);
      if (step % 400 == 0) {
        ASSERT_EQ(file->Flush(), 0);
      }
    }
    faults.CutPower();
    std::filesystem::create_hard_link(journal, journal + ".kept");  // the close deletes it
    static_cast<void>(file->Close());
  }
  std::filesystem::rename(journal + ".kept", journal);
  ASSERT_EQ(file->Open(File::kPermissionRead), 0);
  EXPECT_EQ(Check(*file, 800), "");
}

// Of what was written since the system last waited for the disk any sector may be missing. The file is whole nevertheless.
TEST(HBFileCrashTest, KeepsWhatWasFlushedAfterAPowerCut) {
  std::mt19937 random(::testing::UnitTest::GetInstance()->random_seed());
  for (int round = 0; round < 10; ++round) {
    SCOPED_TRACE(round);
    TreeFile file;
    std::uint32_t flushed = 0;
    {
      FileFaults faults;
      HBPosition root;
      root.SetAnchorToRoot(file.Get());
      std::uint32_t const last = kFlushEvery * (1 + random() % 10) + (round % 2 ? random() % kFlushEvery : 0);
      for (std::uint32_t step = 1; step <= last; ++step) {
        TakeStep(root, step);
        if (step % kFlushEvery == 0) {
          ASSERT_EQ(file->Flush(), 0);
          flushed = step;
        } else if (step % 150 == 0) {
          HBEngine::sEngine->GetCacheMgr()->FlushPages(0, true);
        }
      }
      faults.CutPower(random());
      static_cast<void>(file->Close());
    }
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    EXPECT_EQ(Check(*file, flushed), "");
  }
}

TEST(HBFileCrashTest, APowerCutWhileAFileIsCompactedLosesNothing) {
  constexpr std::uint32_t kSteps = 4000;
  std::mt19937 random(::testing::UnitTest::GetInstance()->random_seed());
  bool isWhole = false;
  for (int round = 0; !isWhole; ++round) {
    SCOPED_TRACE(round);
    TreeFile file;
    HBPosition root;
    root.SetAnchorToRoot(file.Get());
    for (std::uint32_t step = 1; step <= kSteps; ++step) TakeStep(root, step);
    ASSERT_EQ(file->Flush(), 0);
    {
      FileFaults faults;
      faults.CutPowerAt(round % 2 ? FileFaults::kWrite : FileFaults::kFlush, 1 + round * round / 2, random());
      std::uint32_t freed = 0;
      static_cast<void>(file->MergeBlocks(freed));
      static_cast<void>(file->Close());
      isWhole = round > 5 && !faults.IsPowerOff();
    }
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    ASSERT_EQ(Check(*file, kSteps), "");
  }
}

// A disk may have written half of a single page. Behind the longest names there is no room for those of a journal.
TEST(HBFileCrashTest, APowerCutBreaksNoPageOfFilesBesideWhichNoJournalCanBe) {
  TreeFile engine;
  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
  for (int flushes = 1; flushes <= 4; ++flushes) {
    SCOPED_TRACE(flushes);
    HBFile file(engine.GetPath(std::string(248, 'n') + std::to_string(flushes) + ".jkd12"));
    ASSERT_EQ(file.CreateOpen(), 0);
    HBPosition root;
    root.SetAnchorToRoot(&file);
    auto const put = [&](char letter, std::uint32_t size) {
      for (std::uint32_t i = 1; i <= 30; ++i)
        root.Put(HBSerialKey<9>(i), std::string(size, letter).data(), size);
    };
    put('a', 100);
    ASSERT_EQ(file.Flush(), 0);
    {
      FileFaults faults;
      put('b', 60);
      faults.CutPowerAt(FileFaults::kFlush, flushes, 7);
      static_cast<void>(file.Flush());
      static_cast<void>(file.Close());
    }
    ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
    root.SetAnchorToRoot(&file);
    std::string letters;
    for (std::uint32_t i = 1; i <= 30; ++i) {
      char value[100] = {};
      std::uint32_t size = 0;
      root.Get(HBSerialKey<9>(i), value, size, sizeof value);
      letters += value[0];
    }
    EXPECT_EQ(letters, std::string(30, letters[0]));
  }
}

// Nothing in a page tells that another one is older, so no verification would find half a change.
TEST(HBFileCrashTest, APowerCutPartsNoChange) {
  constexpr std::uint32_t kAccounts = 1000;
  constexpr int kStart = 100;
  std::mt19937 random(::testing::UnitTest::GetInstance()->random_seed());
  for (int round = 0; round < 30; ++round) {
    SCOPED_TRACE(round);
    TreeFile file;
    HBPosition root;
    root.SetAnchorToRoot(file.Get());
    char text[200];  // of which few share a page
    std::uint32_t size = 0;
    auto const get = [&](std::uint32_t account) {
      return root.Get(KeyOf(account), text, size, sizeof text) == HBPosition::kNoNode ? 0 : std::atoi(text);
    };
    auto const put = [&](std::uint32_t account, int money) {
      std::snprintf(text, sizeof text, "%d", money);
      root.Put(KeyOf(account), text, sizeof text);
    };
    for (std::uint32_t i = 0; i < kAccounts; ++i) put(i, kStart);
    ASSERT_EQ(file->Flush(), 0);
    {
      FileFaults faults;
      faults.CutPowerAt(round % 3 ? FileFaults::kWrite : FileFaults::kFlush, 1 + round * 7, random());
      for (int i = 1; !faults.IsPowerOff(); ++i) {
        {
          HBWholeChange const change(file.Get());
          std::uint32_t const from = random() % kAccounts;
          put(from, get(from) - 1);
          std::uint32_t const to = random() % kAccounts;
          put(to, get(to) + 1);
        }
        if (i % 10 == 0) static_cast<void>(HBEngine::sEngine->GetCacheMgr()->WriteInPassing(*file));
      }
      static_cast<void>(file->Close());
    }
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    root.SetAnchorToRoot(file.Get());
    int sum = 0;
    for (std::uint32_t i = 0; i < kAccounts; ++i) sum += get(i);
    EXPECT_EQ(sum, kAccounts * kStart);
  }
}

}  // namespace
}  // namespace Velmar
