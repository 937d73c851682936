#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>
#include <thread>
#include <utility>

#include "../support/Bytes.h"
#include "../support/FileFaults.h"
#include "../support/Killed.h"
#include "../support/TestFolder.h"
#include "../support/WaitFor.h"
#include "HBEncryptionHandler.h"
#include "HBEncryptionInfo.h"
#include "HBFile.h"
#include "HBPosition.h"
#include "HBTranLogManagerMain.h"
#include "support/WatchedCall.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/storage/HCacheMgr.h"

static unsigned sMounts = 0;  // each gives the disks another number
extern "C" [[gnu::visibility("default")]] int statx(int folder, char const* path, int flags, unsigned mask,
                                                    struct statx* info) noexcept {
  int const result = static_cast<int>(::syscall(SYS_statx, folder, path, flags, mask, info));
  if (result == 0) info->stx_dev_minor += sMounts;
  return result;
}

namespace Velmar {
namespace {

// What a process reports before it is killed, in memory that outlives it.
struct Report {
  static constexpr std::uint32_t kThreads = 4;
  std::atomic<std::uint32_t> commits[kThreads];  // answered
  std::atomic<std::uint32_t> failures;
  std::atomic<bool> isReady;
};

// What becomes of each write is decided by its file and place.
struct WriteWatcher : FileWatcher {
  using Decide = std::function<int(std::string const& path, std::int64_t offset)>;
  explicit WriteWatcher(Decide by) : decide(std::move(by)) { sWatcher = this; }
  ~WriteWatcher() override { WatchedCall::EndWatch(); }
  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
    if (operation != kWrite) return 0;
    return decide(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string(),
                  offset);
  }
  void After(Operation, int) override {}
  Decide const decide;
};

// Engine and log live in children alone, so that each starts anew.
enum class Log { kWritten, kOnlyRead };

class TranLogThreadsTest : public testing::Test {
protected:
  static constexpr std::uint32_t kAccounts = 300;
  static constexpr std::uint32_t kStart = 1000;

  TranLogThreadsTest()
      : mReport(static_cast<Report*>(
            ::mmap(nullptr, sizeof(Report), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))) {}
  ~TranLogThreadsTest() override { ::munmap(mReport, sizeof(Report)); }

  template <class Work>
  pid_t Start(Work const& work, Log use = Log::kWritten) {
    return StartProcess([&] {
      bool const writes = use == Log::kWritten;
      HBEngine::Startup(true, 0, nullptr, writes, writes);
      HBTranLogManagerMain& log = HBTranLogManagerMain::instance();
      log.SetPrefLogPath(UniversalPath(unistring::FromUTF8(mFolder.GetPath() + "/log/")));
      log.SetPrefLogSize(2, 1);
      HBTranLogManagerMain::Install();
      int result = writes && log.Startup() != 0 ? 99 : 0;
      if (result == 0) {
        auto const file = std::make_unique<HBFile>(mPath);
        result = work(*file);
      }
      if (result == 0) {
        log.Shutdown();
        HBEngine::Shutdown();
      }
      return result;
    });
  }
  template <class Work>
  int RunInChild(Work const& work, Log use = Log::kWritten) {
    return WaitForProcess(Start(work, use));
  }

  static HBKey<255> Key(std::uint32_t table, std::uint32_t number) {
    HBKey<255> key{HBInt32Key(table)};
    key.Append(HBInt32Key(number));
    return key;
  }
  static std::uint32_t Get(HBPosition& root, HBKey<255> const& key) {
    std::uint32_t value = 0;
    std::uint32_t size = 0;
    return root.Get(key, &value, size, sizeof value) != HBPosition::kNoNode && size == sizeof value ? value
                                                                                                    : 0;
  }

  // Values of table 50, whose commit is answered.
  static bool PutAndHarden(HBFile& file, std::uint32_t count) {
    HBPosition root(&file, KNull);
    std::string const text(1000, 'x');
    for (std::uint32_t i = 0; i < count; ++i) root.Put(Key(50, i), text.data(), 1000);
    return HardenChanges(file) == 0;
  }
  // The next process finds all of them.
  void ExpectWhole(std::uint32_t values) {
    EXPECT_EQ(RunInChild([&](HBFile& file) {
                if (file.Open(File::kPermissionReadWrite) != 0) return 3;
                return CountValues(file, values) == values && file.Verify(nullptr) == 0 ? 0 : 10;
              }),
              0);
  }
  static std::uint32_t CountValues(HBFile& file, std::uint32_t last) {
    HBPosition root;
    root.SetAnchorToRoot(&file);
    std::uint32_t count = 0;
    for (std::uint32_t i = 0; i < last; ++i) count += root.Get(Key(50, i)) != HBPosition::kNoNode;
    return count;
  }

  static int Create(HBFile& file) {
    if (file.CreateOpen() != 0) return 1;
    HBPosition root;
    root.SetAnchorToRoot(&file);
    for (std::uint32_t i = 0; i < kAccounts; ++i) root.Put(Key(1, i), &kStart, sizeof kStart);
    return file.Close() == 0 ? 0 : 2;
  }

  int CommitTenAndDie(HBFile& file) {
    if (file.Open(File::kPermissionReadWrite) != 0) return 3;
    HBPosition root;
    root.SetAnchorToRoot(&file);
    for (std::uint32_t number = 1; number <= 10; ++number) {
      root.Put(Key(10, number), "text", 4);
      if (HardenChanges(file) != 0) return 4;
      mReport->commits[0] = number;
    }
    ::_exit(42);
  }
  static Error CreateEncrypted(HBFile& file) {
    HBEncryptionInfo info;
    info.GenerateWithUserKeyAndType(u"Harbour", HBEncryptionInfo::kAES256, HBEncryptionInfo::kFromPassPhrase);
    return file.CreateOpen(nullptr, &info);
  }
  static void AnswerWithPassPhrase() {
    HBEncryptionHandler::SetFileEncryptionKeyCallback(
        [](HBFile const*, int, unistring& passPhrase, bool&, bool&, void*) {
          passPhrase = u"Harbour";
          return Error(0);
        },
        nullptr);
  }

  // Each commit moves money between two accounts and notes its own number, with a text of some length.
  void Transfer(HBFile& file, std::uint32_t thread, std::uint32_t seed) {
    HBPosition root;
    root.SetAnchorToRoot(&file);
    std::mt19937 random(seed * 16 + thread);
    for (std::uint32_t number = mReport->commits[thread] + 1;; ++number) {
      std::uint32_t const from = random() % kAccounts;
      std::uint32_t const to = (from + 1 + random() % (kAccounts - 1)) % kAccounts;
      HBWholeChange change(&file);
      std::uint32_t const less = Get(root, Key(1, from)) - 1;
      std::uint32_t const more = Get(root, Key(1, to)) + 1;
      root.Put(Key(1, from), &less, sizeof less);
      root.Put(Key(1, to), &more, sizeof more);
      std::string const text(random() % 900 + 4, static_cast<char>(number));
      root.Put(Key(10 + thread, number), text.data(), static_cast<std::uint32_t>(text.size()));
      root.Put(Key(90 + thread, number), text.data(), static_cast<std::uint32_t>(text.size()));
      if (number % 64 == 0) root.Delete(HBInt32Key(90 + thread));
      Error error = change.End();
      if (error == 0) error = HardenChanges(file);
      if (error != 0) {
        mReport->failures.fetch_add(1);
        return;
      }
      mReport->commits[thread] = number;
    }
  }
  int RunTransfers(HBFile& file, std::uint32_t seed, bool rests = false) {
    if (file.Open(File::kPermissionReadWrite) != 0) return 3;
    mReport->isReady = true;
    std::thread resting([&] {
      for (; rests && file.PrepareForHibernation() == 0;) ::usleep(1000);
    });
    std::vector<std::thread> threads;
    for (std::uint32_t i = 0; i < Report::kThreads; ++i)
      threads.emplace_back([&, i] { Transfer(file, i, seed); });
    for (std::thread& thread : threads) thread.join();
    resting.join();
    return 4;  // only a fault ends them
  }

  static bool HasSum(HBPosition& root) {
    std::uint32_t sum = 0;
    for (std::uint32_t i = 0; i < kAccounts; ++i) sum += Get(root, Key(1, i));
    if (sum != kAccounts * kStart) std::printf("the sum is %u\n", sum);
    return sum == kAccounts * kStart;
  }

  // The sum is as ever, every commit that was reported is there, and of each thread at most one more.
  int Check(HBFile& file) {
    Error const error = file.Open(File::kPermissionReadWrite);
    if (error != 0) {
      std::printf("opened with %d\n", error.GetCode());
      return 5;
    }
    if (file.Verify(nullptr) != 0) return 6;
    HBPosition root;
    root.SetAnchorToRoot(&file);
    if (!HasSum(root)) return 7;
    for (std::uint32_t thread = 0; thread < Report::kThreads; ++thread) {
      std::uint32_t const reported = mReport->commits[thread];
      for (std::uint32_t number = 1; number <= reported + 2; ++number) {
        char text[1000];
        std::uint32_t size = 0;
        bool const isThere =
            root.Get(Key(10 + thread, number), text, size, sizeof text) != HBPosition::kNoNode;
        if (isThere ? number <= reported + 1 : number > reported) {
          if (isThere && number > reported) mReport->commits[thread] = number;
          continue;
        }
        std::printf("thread %u reported %u, and %u is %s\n", thread, reported, number,
                    isThere ? "there" : "lost");
        return 8;
      }
    }
    return file.Close() == 0 ? 0 : 9;
  }

  TestFolder mFolder;
  UniversalPath const mPath = mFolder.Get("accounts.jkd12");
  Report* const mReport;
};

int Rounds(int usual) {
  char const* const wanted = std::getenv("VELMAR_KILLS");
  return wanted ? std::atoi(wanted) : usual;
}

TEST_F(TranLogThreadsTest, CommitsThatHaveAnsweredSurviveKills) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  std::mt19937 random(1);
  for (int round = 0; round < Rounds(5); ++round) {
    mReport->isReady = false;
    pid_t const child =
        Start([&](HBFile& file) { return RunTransfers(file, static_cast<std::uint32_t>(round), round % 2); });
    ASSERT_TRUE(WaitUntil(child, [this] { return mReport->isReady.load(); }));
    ::usleep(random() % 300000);
    KillProcess(child);
    ASSERT_EQ(mReport->failures, 0u);
    // The free pages of a file that was brought forward are found when it is closed.
    auto const openAndClose = [](HBFile& file) {
      return file.Open(File::kPermissionReadWrite) == 0 && file.Close() == 0 ? 0 : 1;
    };
    if (round % 2) {
      ASSERT_EQ(RunInChild(openAndClose), 0) << "round " << round;
    }
    ASSERT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0) << "round " << round;
  }
}

// Who doesn't wait for the log loses with his process what it has not got by then, and nothing before that.
TEST_F(TranLogThreadsTest, CommitsThatDontWaitFollowInTheLog) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBTranLogManagerMain& log = HBTranLogManagerMain::instance();
              log.Shutdown();
              log.SetPrefSyncWrite(0);
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);  // only the log gets them
              if (log.Startup() != 0 || file.Open(File::kPermissionReadWrite) != 0) return 3;
              HBPosition root(&file, KNull);
              for (std::uint32_t number = 1; number <= 100; ++number) {
                root.Put(Key(10, number), number < 100 ? "text" : "last", 4);
                if (HardenChanges(file) != 0) return 4;
                mReport->commits[0] = number;
              }
              UniversalPath const written = mFolder.Get("log/restore_001.qntl");
              if (!WaitFor([&] { return ReadFile(written).find("last") != std::string::npos; })) return 5;
              ::_exit(42);
            }),
            42);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
}

TEST_F(TranLogThreadsTest, CommitsThatHaveAnsweredSurvivePowerCuts) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  for (int round = 1; round <= Rounds(3); ++round) {
    int const result = RunInChild([&](HBFile& file) {
      auto* const faults = new FileFaults;
      std::uint64_t const seed = static_cast<std::uint64_t>(round);
      faults->CutPowerAt(round % 2 ? FileFaults::kWrite : FileFaults::kFlush, 5 + round * 7919 % 400, seed);
      return RunTransfers(file, static_cast<std::uint32_t>(round));
    });
    ASSERT_TRUE(result == 4 || result == 3) << result;
    ASSERT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0) << "round " << round;
  }
}

// Each recovery is broken off, at another place every time; the last one comes in an engine that has no log.
TEST_F(TranLogThreadsTest, RecoveriesSurvivePowerCuts) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  for (int round = 1; round <= Rounds(1); ++round) {
    ASSERT_EQ(RunInChild([&](HBFile& file) {
                (new FileFaults)->CutPowerAt(FileFaults::kFlush, 9 + round * 31 % 60, 5);
                return RunTransfers(file, static_cast<std::uint32_t>(round));
              }),
              4);
    for (int call = 1; call <= 12; ++call) {
      RunInChild(
          [&](HBFile& file) {
            auto const kind = call % 2 ? FileFaults::kWrite : FileFaults::kFlush;
            (new FileFaults)->CutPowerAt(kind, call, static_cast<std::uint64_t>(call));
            return file.Open(File::kPermissionReadWrite) == 0 ? 1 : 2;
          },
          call % 3 ? Log::kWritten : Log::kOnlyRead);
    }
    ASSERT_EQ(RunInChild([&](HBFile& file) { return Check(file); }, Log::kOnlyRead), 0) << "round " << round;
  }
}

// Its process was killed while it waited for the disk, and the power fails amid the recovery. What this goes by must be on the disk then:
// else the next one would mix what is there already with less.
TEST_F(TranLogThreadsTest, RecoveriesOutliveWhatTheyGoBy) {
  constexpr std::uint32_t kValues = 10;  // in several pages
  std::string const used = mFolder.GetPath() + "/used", flushed = mFolder.GetPath() + "/flushed";
  struct Watch : FileWatcher {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
      std::filesystem::path const file = "/proc/self/fd/" + std::to_string(descriptor);
      bool const isUsed = operation == kFlush && std::filesystem::equivalent(file, used);
      if (isUsed && dies) ::raise(SIGKILL);
      isOnDisk = isOnDisk || isUsed;
      if (operation == kWrite && offset != 0 && std::filesystem::read_symlink(file) == database &&
          ++pages == 2)
        ::raise(SIGKILL);
      return 0;
    }
    void After(Operation, int) override {}
    Watch(std::string used, std::string database, bool dies, std::atomic<bool>& isOnDisk)
        : used(std::move(used)), database(std::move(database)), dies(dies), isOnDisk(isOnDisk) {
      sWatcher = this;
    }
    std::string const used, database;
    bool const dies;
    std::atomic<bool>& isOnDisk;
    int pages = 0;
  };
  auto const put = [](HBFile& file, std::uint32_t count, char letter) {
    std::string const text(1000, letter);
    HBWholeChange const change(&file);
    HBPosition root(&file, KNull);
    for (std::uint32_t i = 0; i < count; ++i) root.Put(Key(50, i), text.data(), 1000);
  };
  for (std::string const& name :
       {mFolder.GetPath() + "/log/restore_001.qntl", mPath.StdioPath() + ".flush"}) {
    SCOPED_TRACE(name);
    static_cast<void>(mPath.Delete());
    ASSERT_EQ(RunInChild([&](HBFile& file) {
                if (file.CreateOpen() != 0) return 1;
                put(file, kValues, 'a');
                return file.Close() == 0 ? 0 : 2;
              }),
              0);
    RunInChild([&](HBFile& file) {
      if (file.Open(File::kPermissionReadWrite) != 0) return 3;
      HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
      put(file, 1, 'b');
      if (HardenChanges(file) != 0) return 4;
      std::filesystem::copy_file(name, flushed, std::filesystem::copy_options::overwrite_existing);
      std::filesystem::remove(used);
      std::filesystem::create_hard_link(name, used);
      put(file, kValues, 'c');
      new Watch(used, "", true, mReport->isReady);
      return (name.ends_with(".flush") ? file.Flush() : HardenChanges(file)).GetCode();
    });
    mReport->isReady = false;  // once the disk has it
    RunInChild([&](HBFile& file) {
      new Watch(used, mPath.StdioPath(), false, mReport->isReady);
      return file.Open(File::kPermissionReadWrite).GetCode();
    });
    if (!mReport->isReady)
      std::filesystem::copy_file(flushed, used, std::filesystem::copy_options::overwrite_existing);
    std::string letters(kValues, ' ');
    EXPECT_EQ(RunInChild([&](HBFile& file) {
                if (file.Open(File::kPermissionReadWrite) != 0 || file.Verify(nullptr) != 0) return 5;
                HBPosition root(&file, KNull);
                for (std::uint32_t i = 0; i < kValues; ++i) {
                  char text[1000] = {};
                  std::uint32_t size = 0;
                  root.Get(Key(50, i), text, size, sizeof text);
                  letters[i] = text[0];
                }
                std::printf("%s\n", letters.c_str());
                return letters == "baaaaaaaaa" || letters == "cccccccccc" ? 0 : 6;
              }),
              0);
  }
}

// Then the file doesn't open, or it has what was committed. The next opening goes on from there.
TEST_F(TranLogThreadsTest, ARecoveryThatCannotReadTheJournalOnceLosesNothing) {
  struct Faults : FileFaults {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      std::filesystem::path const link = "/proc/self/fd/" + std::to_string(descriptor);
      bool const isIt = operation == kRead && std::filesystem::read_symlink(link).extension() == ".flush";
      return isIt && left-- == 1 ? EIO : FileFaults::Before(operation, descriptor, offset, size);
    }
    std::atomic<std::uint32_t> left = 0;
  };
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  mReport->isReady = false;  // with all reads
  for (std::uint32_t n = 1; !mReport->isReady; ++n) {
    ASSERT_EQ(RunInChild([&](HBFile& file) {
                if (file.Open(File::kPermissionReadWrite) != 0) return 3;
                HBPosition(&file, KNull).Put(Key(1, 0), &n, sizeof n);
                if (HardenChanges(file) != 0) return 4;
                ::_exit(42);
              }),
              42)
        << n;
    ASSERT_EQ(RunInChild([&](HBFile& again) {
                HBFile first(mPath);
                bool isOpen = false;
                {
                  Faults faults;
                  faults.left = n;
                  isOpen = first.Open(File::kPermissionReadWrite) == 0;
                  mReport->isReady = faults.left > 0 && faults.left <= n;
                }
                HBFile& file = isOpen ? first : again;
                if (!isOpen && file.Open(File::kPermissionReadWrite) != 0) return 5;
                if (file.Verify(nullptr) != 0) return 6;
                HBPosition root(&file, KNull);
                if (Get(root, Key(1, 0)) != n || Get(root, Key(1, kAccounts - 1)) != kStart) return 7;
                return file.Close() == 0 ? 0 : 8;
              }),
              0)
        << "read " << n;
  }
}

// Who commits in one file does not wait for a long change in another one.
TEST_F(TranLogThreadsTest, ABusyFileHoldsUpNoOther) {
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              HBFile other(mFolder.Get("other.jkd12"));
              if (file.CreateOpen() != 0 || other.CreateOpen() != 0) return 1;
              HBPosition(&file, HBKey<2>(5)).Put(HBSerialKey<9>(1), "text", 4);
              HBWholeChange change(&file);
              std::thread waiting([&] { static_cast<void>(HardenChanges(file)); });
              ::usleep(20000);
              std::thread([&] {
                for (int i = 1; i <= 5; ++i) {
                  HBPosition(&other, HBKey<2>(5)).Put(HBSerialKey<9>(i), "text", 4);
                  if (HardenChanges(other) != 0) ::_exit(2);
                }
              }).join();
              if (change.End() != 0) return 3;
              waiting.join();
              return file.Close() == 0 && other.Close() == 0 ? 0 : 4;
            }),
            0);
}

// Such as a network drive that is gone. What the log has no room for while it needs all that was logged for that file is flushed.
TEST_F(TranLogThreadsTest, ADiskThatStandsStillHoldsUpNoOther) {
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              ::alarm(120);
              HBFile other(mFolder.Get("other.jkd12"));
              if (file.CreateOpen() != 0 || other.CreateOpen() != 0) return 1;
              if (!PutAndHarden(file, 1) || !PutAndHarden(other, 1)) return 2;
              std::atomic<bool> stands{true};
              std::atomic<bool> isAsked{false};
              WriteWatcher const disk([&](std::string const& path, std::int64_t) {
                while (stands && path.starts_with(mPath.StdioPath())) {
                  isAsked = true;
                  ::usleep(100);
                }
                return 0;
              });
              std::thread waiting([&] {
                if (!PutAndHarden(file, 2)) ::_exit(3);
              });
              while (!isAsked) ::usleep(100);
              for (int i = 0; i < 60; ++i) {
                if (!PutAndHarden(other, 40)) return 4;
              }
              stands = false;
              waiting.join();
              return file.Close() == 0 && other.Close() == 0 ? 0 : 5;
            }),
            0);
}

// Killed with its changes in the log alone: there they can't be read, and who knows the pass phrase gets them back.
TEST_F(TranLogThreadsTest, EncryptedFilesAreEncryptedInTheLog) {
  std::string const text = "plain and readable";
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              if (CreateEncrypted(file) != 0 || file.Flush() != 0) return 1;
              HBPosition root;
              root.SetAnchorToRoot(&file);
              root.Put(Key(1, 1), text.data(), static_cast<std::uint32_t>(text.size()));
              if (HardenChanges(file) != 0) return 2;
              ::_exit(42);
            }),
            42);
  int files = 0;
  for (auto const& entry : std::filesystem::recursive_directory_iterator(mFolder.GetPath())) {
    if (!entry.is_regular_file()) continue;
    std::ifstream stream(entry.path(), std::ios::binary);
    std::string const content((std::istreambuf_iterator<char>(stream)), {});
    EXPECT_EQ(content.find(text), std::string::npos) << entry.path();
    ++files;
  }
  EXPECT_GE(files, 4);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              auto const events = std::make_shared<MsgQ>();
              EngineEventSender::SetEngineEventQ(events);
              enum : int { kRecoveryStarts = 110, kWaitsForKey = 112, kLogStarted = 117 };
              auto const isNext = [&](int event) {
                std::unique_ptr<Msg> const told(events->TryGetMsg());
                return told && told->GetCode() == event;
              };
              if (file.Open(File::kPermissionReadWrite) != kErrorKeyMissing || !isNext(kWaitsForKey))
                return 4;
              AnswerWithPassPhrase();
              if (file.Open(File::kPermissionReadWrite) != 0) return 1;
              if (!isNext(kRecoveryStarts)) return 5;
              bool hasStarted = false;
              while (std::unique_ptr<Msg> const told{events->TryGetMsg()})
                hasStarted = hasStarted || told->GetCode() == kLogStarted;
              if (!hasStarted) return 6;
              HBPosition root;
              root.SetAnchorToRoot(&file);
              char value[32];
              std::uint32_t size = 0;
              if (root.Get(Key(1, 1), value, size, sizeof value) == HBPosition::kNoNode) return 2;
              return std::string(value, size) == text && file.Verify(nullptr) == 0 && file.Close() == 0 ? 0
                                                                                                        : 3;
            }),
            0);
}

// A power cut in the midst of a flush leaves half of the page that was changed last, and that can't be decrypted.
TEST_F(TranLogThreadsTest, AHalfWrittenPageOfAnEncryptedFileIsMended) {
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);  // nobody else writes
              if (CreateEncrypted(file) != 0) return 1;
              HBPosition root;
              root.SetAnchorToRoot(&file);
              root.Put(Key(1, 1), "text", 4);
              if (file.Flush() != 0) return 2;
              root.Put(Key(1, 1), "news", 4);
              // The flush is committed when the journal says so at its byte 11.
              struct Watch : FileWatcher {
                int Before(Operation operation, int, std::int64_t offset, std::size_t& size) override {
                  std::ifstream stream(journal, std::ios::binary);
                  stream.seekg(11);
                  isCut = operation == kWrite && offset >= 4096 && stream.get() == 2;
                  if (isCut) size = 512;
                  return 0;
                }
                void After(Operation, int) override {
                  if (isCut) ::_exit(42);
                }
                std::string journal;
                bool isCut = false;
              } watch;
              watch.journal = mPath.StdioPath() + ".flush";
              FileWatcher::sWatcher = &watch;
              static_cast<void>(file.Flush());
              return 3;
            }),
            42);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              AnswerWithPassPhrase();
              if (file.Open(File::kPermissionReadWrite) != 0) return 1;
              HBPosition root;
              root.SetAnchorToRoot(&file);
              char value[4];
              std::uint32_t size = 0;
              if (root.Get(Key(1, 1), value, size, sizeof value) == HBPosition::kNoNode) return 2;
              return std::string(value, size) == "news" && file.Verify(nullptr) == 0 && file.Close() == 0 ? 0
                                                                                                          : 3;
            }),
            0);
}

// Two engines write to logs in one folder, and each file finds its own.
TEST_F(TranLogThreadsTest, ProcessesShareTheFolderOfTheLog) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  pid_t const other = Start([&](HBFile&) {
    HBFile file(mFolder.Get("other.jkd12"));
    if (file.CreateOpen() != 0) return 1;
    mReport->isReady = true;
    for (std::uint32_t i = 0;; ++i) {
      HBPosition root;
      root.SetAnchorToRoot(&file);
      root.Put(Key(1, i % 100), &i, sizeof i);
      if (HardenChanges(file) != 0) return 2;
    }
  });
  ASSERT_TRUE(WaitUntil(other, [this] { return mReport->isReady.load(); }));
  mReport->isReady = false;
  pid_t const child = Start([&](HBFile& file) { return RunTransfers(file, 1); });
  ASSERT_TRUE(WaitUntil(child, [this] { return mReport->commits[0] > 0; }));
  ::usleep(200000);
  KillProcess(child);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(::waitpid(other, nullptr, WNOHANG), 0);
  KillProcess(other);
}

// As after a power cut: what all of them have left goes to the archive at the same time.
TEST_F(TranLogThreadsTest, ProcessesThatStartTogetherKeepTheirLogs) {
  auto const inEach = [&](auto const& work) {
    std::vector<pid_t> children;
    for (std::uint32_t i = 0; i < Report::kThreads; ++i) {
      children.push_back(Start([&, i](HBFile&) {
        HBFile file(mFolder.Get("file" + std::to_string(i)));
        return work(file, mReport->commits[i]);
      }));
    }
    return children;
  };
  std::uint32_t checked[Report::kThreads] = {};
  for (std::uint32_t round = 0; round < 4; ++round) {
    std::vector<pid_t> const children = inEach([&](HBFile& file, std::atomic<std::uint32_t>& commits) {
      if ((round == 0 ? file.CreateOpen() : file.Open(File::kPermissionReadWrite)) != 0) return 1;
      HBPosition root;
      root.SetAnchorToRoot(&file);
      for (std::uint32_t number = commits + 1;; ++number) {
        root.Put(Key(10, number), "text", 4);
        if (HardenChanges(file) != 0) return 2;
        commits = number;
      }
    });
    for (std::uint32_t i = 0; i < children.size(); ++i) {
      std::uint32_t const before = checked[i];
      ASSERT_TRUE(WaitUntil(children[i], [&] { return mReport->commits[i] > before + 20; }))
          << "round " << round;
    }
    for (pid_t const child : children) ::kill(child, SIGKILL);
    for (pid_t const child : children) WaitForProcess(child);
    for (std::uint32_t i = 0; i < children.size(); ++i) checked[i] = mReport->commits[i];
    for (pid_t const child : inEach([](HBFile&file, std::atomic<std::uint32_t> const&commits) {
           if (file.Open(File::kPermissionReadWrite) != 0) return 3;
           HBPosition root;
           root.SetAnchorToRoot(&file);
           return root.NodeExists(Key(10, commits)) && file.Close() == 0 ? 0 : 4;
         }))
      ASSERT_EQ(WaitForProcess(child), 0) << "round " << round;
  }
}

// One change of several times the cache and the log: after the answer it is there, and before there is nothing.
TEST_F(TranLogThreadsTest, ALargeChangeIsThereWholeOrNotAtAll) {
  constexpr std::uint32_t kValues = 20000;
  for (bool const isAnswered : {false, true}) {
    ASSERT_EQ(RunInChild([&](HBFile& file) { return isAnswered ? 0 : Create(file); }), 0);
    int const result = RunInChild([&](HBFile& file) {
      if (file.Open(File::kPermissionReadWrite) != 0) return 3;
      HBPosition root;
      root.SetAnchorToRoot(&file);
      std::string const text(1000, 'x');
      HBWholeChange change(&file);
      for (std::uint32_t i = 0; i < kValues; ++i) root.Put(Key(50, i), text.data(), 1000);
      if (isAnswered && (change.End() != 0 || HardenChanges(file) != 0)) return 4;
      ::_exit(42);
    });
    ASSERT_EQ(result, 42);
    EXPECT_EQ(RunInChild([&](HBFile& file) {
                if (int const fault = Check(file); fault != 0) return fault;
                if (file.Open(File::kPermissionReadWrite) != 0) return 3;
                return CountValues(file, kValues) == (isAnswered ? kValues : 0) ? 0 : 10;
              }),
              0)
        << isAnswered;
  }
}

// What a damaged log still holds is no state that the file ever had. Once it can be read again, nothing is lost.
TEST_F(TranLogThreadsTest, ADamagedLogOrJournalIsNotTakenForItsEnd) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);  // the log alone has them
              return CommitTenAndDie(file);
            }),
            42);
  std::string const log = mFolder.GetPath() + "/log/restore_001.qntl";
  auto const change = [&](std::string const& path, int at = 4096) {
    std::fstream stream(path, std::ios::binary | std::ios::in | std::ios::out);
    char byte = 0;
    stream.seekg(at).get(byte);
    stream.seekp(at).put(static_cast<char>(~byte));
  };
  auto const expectDamage = [&] {
    EXPECT_EQ(RunInChild([](HBFile& file) { return file.Open(File::kPermissionReadWrite) == 805 ? 0 : 1; }),
              0);
  };
  change(log);
  expectDamage();
  // The next start has put it aside.
  std::string const kept = mFolder.GetPath() + "/log/Archive/1/restore_001.qntl";
  ASSERT_TRUE(std::filesystem::exists(kept));
  change(kept);
  std::ifstream written(kept, std::ios::binary);
  std::string const bytes(std::istreambuf_iterator<char>(written), {});
  int const value = static_cast<int>(bytes.find("text"));  // in the page of the first commit
  change(kept, value);
  expectDamage();
  change(kept, value);
  std::string const journal = mPath.StdioPath() + ".flush";
  change(journal, 76);  // by which the last flush would have had all that was logged
  expectDamage();
  change(journal, 76);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(mReport->commits[0], 10u);
}

// Its disk may only be slow to come back. What it then asks for must still be there.
TEST_F(TranLogThreadsTest, ALogWaitsForAFileThatCannotBeRead) {
  struct Unreadable : FileWatcher {
    explicit Unreadable(std::string const& path) {
      ::stat(path.c_str(), &database);
      sWatcher = this;
    }
    ~Unreadable() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      struct stat asked {};
      return operation == kRead && ::fstat(descriptor, &asked) == 0 && asked.st_ino == database.st_ino ? EIO
                                                                                                       : 0;
    }
    void After(Operation, int) override {}
    struct stat database {};
  };
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) { return CommitTenAndDie(file); }), 42);
  EXPECT_EQ(RunInChild([&](HBFile&) {
              HBTranLogManagerMain& log = HBTranLogManagerMain::instance();
              log.Shutdown();
              Unreadable const disk(mPath.StdioPath());
              return log.Startup() == 0 ? 0 : 1;
            }),
            0);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(mReport->commits[0], 10u);
}

// While a file's disk is away a machine may start with a clock that is a year ahead. Only what is old at two starts has had its time.
TEST_F(TranLogThreadsTest, NoWrongClockEndsALogThatIsNeeded) {
  namespace fs = std::filesystem;
  fs::path const folder = mFolder.GetPath();
  fs::path const log = folder / "log/Archive/1";
  auto const start = [&] {
    if (fs::exists(log))
      fs::last_write_time(log, fs::file_time_type::clock::now() - std::chrono::hours(24 * 365));
    EXPECT_EQ(RunInChild([](HBFile&) { return 0; }), 0);
    return fs::exists(log);
  };
  auto const move = [&](fs::path const& from, fs::path const& to) {
    for (char const* const name : {"accounts.jkd12", "accounts.jkd12.flush"})
      fs::rename(from / name, to / name);
  };
  fs::create_directory(folder / "disk");
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) { return CommitTenAndDie(file); }), 42);
  move(folder, folder / "disk");
  EXPECT_TRUE(start());
  EXPECT_TRUE(start());
  move(folder / "disk", folder);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(mReport->commits[0], 10u);

  ASSERT_EQ(RunInChild([&](HBFile& file) { return CommitTenAndDie(file); }), 42);
  move(folder, folder / "disk");
  EXPECT_TRUE(start());
  EXPECT_TRUE(start());
  EXPECT_FALSE(start());
}

// Else each kill and restart of a container takes the room of a log for a month.
TEST_F(TranLogThreadsTest, ALogGoesAlsoWhenTheDiskOfItsFileWasMountedAnew) {
  std::string const log = mFolder.GetPath() + "/log/Archive/1";
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  if (File(mPath).GetIdentifierOnDisk() == 0) GTEST_SKIP() << "The disk doesn't tell when a file was made.";
  ASSERT_EQ(RunInChild([&](HBFile& file) { return CommitTenAndDie(file); }), 42);
  ++sMounts;
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(mReport->commits[0], 10u);
  EXPECT_TRUE(std::filesystem::exists(log));
  EXPECT_EQ(RunInChild([](HBFile&) { return 0; }), 0);
  EXPECT_FALSE(std::filesystem::exists(log));
}

// A log that can't be written any more, whose folder is gone, or that somebody rotates in one of the usual ways: each
// commit flushes its file instead. On a full disk it answers an error, and is safe with the next one that finds room.
// When somebody takes away the journal that leads to the log, the next commit brings it back.
TEST_F(TranLogThreadsTest, CommitsOutliveTheLog) {
  enum Trouble { kOneWriteFails, kNoFolder, kRotated, kCopied, kFullDisk, kDeleted, kEmptied, kReplaced };
  std::filesystem::path const folder = mFolder.GetPath() + "/log", log = folder / "restore_001.qntl";
  std::string const journal = mPath.StdioPath() + ".flush";
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  for (int trouble = kOneWriteFails; trouble <= kReplaced; ++trouble) {
    int const result = RunInChild([&](HBFile& file) {
      HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);  // the write that fails is the log's
      if (file.Open(File::kPermissionReadWrite) != 0) return 3;
      HBPosition root;
      root.SetAnchorToRoot(&file);
      FileFaults faults;
      for (int i = 0; i < 20; ++i) {
        bool const comes = i == 10;
        if (comes && trouble == kNoFolder) std::filesystem::remove_all(folder);
        if (comes && trouble == kRotated) std::filesystem::rename(log, folder / "restore_001.qntl.1");
        if (comes && trouble == kRotated) std::ofstream(log).close();
        if (comes && trouble == kCopied) std::filesystem::resize_file(log, 0);
        if (comes && (trouble == kDeleted || trouble == kReplaced)) std::filesystem::remove(journal);
        if (comes && trouble == kReplaced) std::ofstream(journal) << "another one";
        if (comes && trouble == kEmptied) std::filesystem::resize_file(journal, 0);
        if (comes && (trouble == kOneWriteFails || trouble == kFullDisk))
          faults.Fail(FileFaults::kWrite, 1, ENOSPC, trouble == kFullDisk);
        if (i == 15) faults.RestorePower();
        bool const isFull = trouble == kFullDisk && i >= 10 && i < 15;
        std::uint32_t const number = mReport->commits[0] + 1;
        root.Put(Key(10, number), "text", 4);
        if ((HardenChanges(file) != 0) != isFull) return 4;
        if (!isFull) mReport->commits[0] = number;
      }
      ::_exit(HBTranLogManagerMain::instance().IsDisabled() == (trouble < kDeleted) ? 42 : 5);
    });
    ASSERT_EQ(result, 42) << trouble;
    EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0) << trouble;
  }
  EXPECT_EQ(mReport->commits[0], 155u);
}

// Its user has a quota, or others have just filled the disk: then its flushes wait for room, and nobody loses the file.
TEST_F(TranLogThreadsTest, AFileThatCannotGrowStaysOpen) {
  struct Quota : FileFaults {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      struct stat asked {};
      struct stat database {};
      bool const grows = operation == kWrite && ::fstat(descriptor, &asked) == 0 &&
                         ::stat(path.c_str(), &database) == 0 && asked.st_ino == database.st_ino &&
                         offset + static_cast<std::int64_t>(size) > asked.st_size;
      return isReached && grows ? ENOSPC : FileFaults::Before(operation, descriptor, offset, size);
    }
    std::string path;
    std::atomic<bool> isReached{true};
  };
  constexpr std::uint32_t kValues = 60;
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              Quota quota;
              quota.path = mPath.StdioPath();
              if (!PutAndHarden(file, kValues)) return 4;
              if (file.Flush() != kErrorDiskFull || !file.IsOpen()) return 5;
              quota.isReached = false;
              return file.Flush() == 0 && file.Close() == 0 ? 0 : 6;
            }),
            0);
  ExpectWhole(kValues);
}

// For what has lost its name the system knows of no room, as on a full disk. But its journal may have taken that before.
TEST_F(TranLogThreadsTest, ChangesNeedRoomInTheLogOrInTheFile) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
              cache.SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              std::filesystem::remove_all(mFolder.GetPath() + "/log");
              if (!cache.TakeRoomToFlush(file, 0, 4096)) return 4;
              std::filesystem::remove(mPath.StdioPath());
              if (!cache.TakeRoomToFlush(file, 0, 4096)) return 5;
              WriteWatcher const disk([](std::string const&, std::int64_t) { return ENOSPC; });
              if (cache.TakeRoomToFlush(file, 0, 8 << 20)) return 6;
              if (!cache.TakeRoomToFlush(file, 4096)) return 7;  // as for a deletion: it makes nothing longer
              ::_exit(42);
            }),
            42);
}

// After a kill its journal has the room that was taken for them.
TEST_F(TranLogThreadsTest, AFullDiskHasRoomForTheNewPagesThatTheLogBrings) {
  constexpr std::uint32_t kValues = 60;
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
              cache.SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              if (!cache.TakeRoomToFlush(file, 0, 1000 * kValues) || !PutAndHarden(file, kValues)) return 4;
              ::_exit(42);
            }),
            42);
  std::string const journal = mPath.StdioPath() + ".flush";
  auto const end = static_cast<std::int64_t>(std::filesystem::file_size(mPath.StdioPath()));
  std::uintmax_t const room = std::filesystem::file_size(journal);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              WriteWatcher const disk([&](std::string const& path, std::int64_t offset) {
                bool const grows = path == mPath.StdioPath() && offset >= end;
                return grows && std::filesystem::file_size(journal) == room ? ENOSPC : 0;
              });
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              return CountValues(file, kValues) == kValues && file.Verify(nullptr) == 0 ? 0 : 10;
            }),
            0);
}

// The log ends there, too, and what comes behind it is in the flush alone. Whoever has committed that hears of no error: he would enter it
// once more.
TEST_F(TranLogThreadsTest, CommitsOnAFullDiskLackNothingThatTheLogLacks) {
  std::uint32_t values = 30;
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  for (bool const isKilled : {false, true}) {
    SCOPED_TRACE(isKilled);
    ASSERT_EQ(RunInChild([&](HBFile& file) {
                HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
                if (file.Open(File::kPermissionReadWrite) != 0) return 3;
                if (!PutAndHarden(file, values)) return 4;
                WriteWatcher const disk([this](std::string const& path, std::int64_t offset) {
                  bool const isPage = path == mPath.StdioPath() && offset >= 4096;
                  return isPage || path.find("/log/") != std::string::npos ? ENOSPC : 0;
                });
                if (!PutAndHarden(file, values + 30)) return 5;
                if (isKilled) ::_exit(0);
                if (file.Close() != kErrorDiskFull) return 6;
                return HardenChanges(file) == 0 ? 0 : 7;  // for those who have yet to answer
              }),
              0);
    values += 30;
    ExpectWhole(values);
  }
}

// What several files have in common no log has.
TEST_F(TranLogThreadsTest, FilesThatAreClosedOnAFullDiskLackNothingThatTheyHaveInCommon) {
  constexpr std::uint32_t kValues = 60;
  UniversalPath const path = mFolder.Get("other.jkd12");
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              HBFile other(path);
              if (other.CreateOpen() != 0 || other.Flush() != 0 ||
                  file.Open(File::kPermissionReadWrite) != 0 || !PutAndHarden(file, 1))
                return 3;
              WriteWatcher const disk([](std::string const& written, std::int64_t offset) {
                return written.ends_with(".jkd12") && offset >= 4096 ? ENOSPC : 0;
              });
              {
                HBJointChange const change({&file, &other});
                std::string const text(1000, 'x');
                for (HBFile* const each : {&file, &other}) {
                  for (std::uint32_t i = 0; i < kValues; ++i)
                    HBPosition(each, KNull).Put(Key(50, i), text.data(), 1000);
                }
              }
              if (HardenChanges(file) != 0) return 4;
              return other.Close() == kErrorDiskFull && file.Close() == kErrorDiskFull ? 0 : 5;
            }),
            0);
  EXPECT_EQ(
      RunInChild([&](HBFile& file) {
        HBFile other(path);
        if (other.Open(File::kPermissionReadWrite) != 0 || file.Open(File::kPermissionReadWrite) != 0)
          return 3;
        return CountValues(other, kValues) != kValues ? 4 : CountValues(file, kValues) != kValues ? 5 : 0;
      }),
      0);
}

// It begins to write its flushes to another disk then, and is killed before the first one is there. The journal beside it
// leads to the log as ever.
TEST_F(TranLogThreadsTest, CommitsOutliveAFlushThatWasOnItsWayToAnotherDisk) {
  struct DiesOnTheWay : FileWatcher {
    DiesOnTheWay() { sWatcher = this; }
    ~DiesOnTheWay() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      if (operation != kWrite) return 0;
      std::string const path =
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
      if (path.ends_with(".flushing")) ::_exit(42);
      return path.ends_with(".flush") ? ENOSPC : 0;
    }
    void After(Operation, int) override {}
  };
  constexpr std::uint32_t kValues = 60;
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              if (!PutAndHarden(file, kValues)) return 4;
              DiesOnTheWay const disk;
              static_cast<void>(file.Flush());
              return 5;
            }),
            42);
  ExpectWhole(kValues);
}

// It was there, and the next process has other temporary files. What of the flush has come to its place doesn't tell whether
// there is more of it.
TEST_F(TranLogThreadsTest, HalfAFlushWhoseRestIsLostIsVerified) {
  constexpr std::uint32_t kValues = 60;
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([this](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              if (!PutAndHarden(file, kValues)) return 4;
              WriteWatcher const disk([this](std::string const& path, std::int64_t offset) {
                if (path == mPath.StdioPath() && offset == 4096) ::_exit(42);
                return path.ends_with(".flush") && offset >= 4096 ? ENOSPC : 0;
              });
              static_cast<void>(file.Flush());
              return 5;
            }),
            42);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              if (FlushJournalFile::SparePath(file).Delete() != 0) return 2;
              file.SetOpeningFlags(HBFile::kOpenRetryOnVerify);
              if (file.Open(File::kPermissionReadWrite) != kErrorRetry) return 3;
              file.SetOpeningFlags(0);
              if (file.Open(File::kPermissionReadWrite) != 0) return 4;
              return CountValues(file, kValues) == kValues ? 0 : 10;
            }),
            0);
}

// The flush that takes the place of a failed log may be broken off, too: until its end only the log has the last commits.
TEST_F(TranLogThreadsTest, AFailedLogIsNeededUntilAFlushHasEnded) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  for (int write = 2; write <= 13; ++write) {
    int const result = RunInChild([&](HBFile& file) {
      if (file.Open(File::kPermissionReadWrite) != 0) return 3;
      HBPosition root;
      root.SetAnchorToRoot(&file);
      FileFaults faults;
      for (std::uint32_t last = mReport->commits[0] + 10;;) {
        std::uint32_t const number = mReport->commits[0] + 1;
        if (number == last) faults.Fail(FileFaults::kWrite, 1, EIO);
        if (number == last) faults.CutPowerAt(FileFaults::kWrite, write, static_cast<std::uint64_t>(write));
        root.Put(Key(10, number), "text", 4);
        if (HardenChanges(file) != 0) ::_exit(42);
        mReport->commits[0] = number;
      }
    });
    ASSERT_EQ(result, 42);
    ASSERT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0) << "write " << write;
  }
}

// Then that flush fails, too, and its file is closed: what the next opening needs stays beside it.
TEST_F(TranLogThreadsTest, AFileThatHasLostItsLogAndAFlushOpensAgain) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  for (int write = 2; write <= 13; ++write) {
    int const result = RunInChild([&](HBFile& file) {
      HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
      if (file.Open(File::kPermissionReadWrite) != 0) return 3;
      HBPosition root(&file, KNull);
      FileFaults faults;
      for (int i = 1; i <= 3; ++i) {
        std::uint32_t const number = mReport->commits[0] + 1;
        if (i == 3) faults.Fail(FileFaults::kWrite, 1, EIO);
        if (i == 3) faults.Fail(FileFaults::kWrite, write, EIO, true);
        root.Put(Key(10, number), "text", 4);
        if (HardenChanges(file) == 0) mReport->commits[0] = number;
      }
      static_cast<void>(file.Close());
      ::_exit(42);
    });
    ASSERT_EQ(result, 42);
    ASSERT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0) << "write " << write;
  }
}

// Nothing that is changed after a pause which has failed may stand behind the mark of a clean close.
TEST_F(TranLogThreadsTest, AMarkThatIsHalfWrittenTakesNoCommits) {
  constexpr std::uint32_t kValues = 20;
  struct ShortHeader : FileWatcher {
    int Before(Operation operation, int, std::int64_t offset, std::size_t& size) override {
      if (operation == kWrite && offset == 0 && size == 4096 && !std::exchange(isOver, true)) size = 2100;
      return 0;
    }
    void After(Operation, int) override {}
    bool isOver = false;
  } disk;
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              if (file.Open(File::kPermissionReadWrite) != 0 || !PutAndHarden(file, kValues / 2)) return 3;
              FileWatcher::sWatcher = &disk;
              Error const paused = file.Pause();
              WatchedCall::EndWatch();
              if (paused == 0 || !PutAndHarden(file, kValues)) return 4;
              ::_exit(42);
            }),
            42);
  ExpectWhole(kValues);
}

// Nor may what is changed while somebody asks for the mark in its form of today.
TEST_F(TranLogThreadsTest, AFileThatHasChangedGetsItsMarkWhenItIsClosed) {
  constexpr std::uint32_t kValues = 20;
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              if (file.Open(File::kPermissionReadWrite) != 0 || !file.ConvertCleanClose()) return 3;
              if (!PutAndHarden(file, kValues / 2) || !file.ConvertCleanClose()) return 4;
              if (!PutAndHarden(file, kValues)) return 5;
              ::_exit(42);
            }),
            42);
  ExpectWhole(kValues);
}

// What was answered amid the pause lies in the journal, which then leads to the log once more.
TEST_F(TranLogThreadsTest, PausedFilesOpenWhenKilledAsTheyGoOn) {
  constexpr std::uint32_t kValues = 20;
  int answer = -1;
  for (int after = 0; answer != 0; ++after) {
    SCOPED_TRACE(after);
    std::filesystem::remove(mPath.StdioPath());
    ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
    answer = RunInChild([&](HBFile& file) {
      HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
      if (file.Open(File::kPermissionReadWrite) != 0 || !PutAndHarden(file, kValues / 2)) return 1;
      if (file.Pause() != 0 || !PutAndHarden(file, kValues)) return 2;
      Killer const killer(after);
      file.Resume();
      ::_exit(0);
    });
    ASSERT_LE(answer, 0);
    ExpectWhole(kValues);
  }
}

// The disk fails once as the file gets its new header, and the process is killed as it tries that again.
TEST_F(TranLogThreadsTest, PausedFilesLackNothingWhenKilledAsTheyTryAgainToGoOn) {
  constexpr std::uint32_t kValues = 20;
  struct : FileWatcher {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
      std::string const link = "/proc/self/fd/" + std::to_string(descriptor);
      if (operation == kRead || std::filesystem::read_symlink(link).string() != database) return 0;
      if (operation == kWrite && offset == 0 && hasFailed) ::raise(SIGKILL);
      return operation == kFlush && !hasFailed.exchange(true) ? EIO : 0;
    }
    void After(Operation, int) override {}
    std::string database;
    std::atomic<bool> hasFailed{false};
  } disk;
  disk.database = mPath.StdioPath();
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0 || !PutAndHarden(file, kValues / 2)) return 1;
              if (file.Pause() != 0 || !PutAndHarden(file, kValues)) return 2;
              FileWatcher::sWatcher = &disk;
              file.Resume();
              ::_exit(3);
            }),
            -1);
  ExpectWhole(kValues);
}

// Somebody copies the folder amid a pause, with all that lies there, and later writes it over what is there, or the file alone.
TEST_F(TranLogThreadsTest, ACopyOfAPausedFileIsAsItWasWhenItIsPutBack) {
  namespace fs = std::filesystem;
  constexpr std::uint32_t kValues = 10;
  std::string const path = mPath.StdioPath(), copy = mFolder.GetPath() + "/copy";
  auto const put = [](std::string const& from, std::string const& to) {
    if (fs::exists(from))
      std::ofstream(to, std::ios::binary) << std::ifstream(from, std::ios::binary).rdbuf();
  };
  // It is paused, copied and resumed, and closed or killed; somebody deletes a value, or flushes it.
  for (std::string const steps : {"pdxrdfd", "pxd!", "pxrdfd!"}) {
    for (bool const isWhole : {true, false}) {
      SCOPED_TRACE(steps + (isWhole ? " with its folder" : " alone"));
      for (std::string const& old : {path, path + ".flush", copy, copy + ".flush"}) fs::remove(old);
      ASSERT_EQ(RunInChild([&](HBFile& file) {
                  if (file.CreateOpen() != 0 || !PutAndHarden(file, kValues)) return 1;
                  return file.Close() == 0 ? 0 : 2;
                }),
                0);
      std::uint32_t left = kValues;
      ASSERT_EQ(RunInChild([&](HBFile& file) {
                  if (file.Open(File::kPermissionReadWrite) != 0) return 3;
                  for (char const step : steps) {
                    if (step == 'p' && file.Pause() != 0) return 4;
                    if (step == 'r') file.Resume();
                    if (step == 'f' && file.Flush() != 0) return 5;
                    if (step == 'x') put(path, copy);
                    if (step == 'x') put(path + ".flush", copy + ".flush");
                    if (step == 'd') HBPosition(&file, KNull).Delete(Key(50, --left));
                    if (step == 'd' && HardenChanges(file) != 0) return 6;
                    if (step == '!') ::_exit(0);
                  }
                  return file.Close() == 0 ? 0 : 7;
                }),
                0);
      put(copy, path);
      if (isWhole) put(copy + ".flush", path + ".flush");
      ExpectWhole(kValues);
    }
  }
}

// Another program copies the folder of an open file, and the copy is wanted when the file has gone on for long, here or at its place.
TEST_F(TranLogThreadsTest, ACopyOfAnOpenFileIsOfItsTime) {
  namespace fs = std::filesystem;
  constexpr std::uint32_t kValues = 10;
  std::string const path = mPath.StdioPath(), copy = mFolder.GetPath() + "/copy";
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.CreateOpen() != 0 || !PutAndHarden(file, kValues) || file.Flush() != 0) return 1;
              if (!PutAndHarden(file, kValues)) return 2;
              for (char const* const name : {"", ".flush"}) fs::copy_file(path + name, copy + name);
              for (std::uint32_t later = 1; later <= 2; ++later) {
                HBPosition(&file, KNull).Put(Key(51, later), "later", 5);
                if (file.Flush() != 0) return 3;
              }
              HBPosition(&file, KNull).Delete(HBInt32Key(50));
              if (HardenChanges(file) != 0) return 4;
              ::_exit(42);
            }),
            42);
  for (char const* const name : {"", ".flush"})
    std::ofstream(path + name, std::ios::binary) << std::ifstream(copy + name, std::ios::binary).rdbuf();
  for (char const* const name : {"copy", "accounts.jkd12"}) {
    SCOPED_TRACE(name);
    EXPECT_EQ(RunInChild([&](HBFile&) {
                HBFile copied(mFolder.Get(name));
                if (copied.Open(File::kPermissionReadWrite) != 0) return 5;
                return CountValues(copied, kValues) == kValues ? 0 : 6;
              }),
              0);
  }
}

// They are answered, and wait in memory until the file goes on.
TEST_F(TranLogThreadsTest, CommitsLeaveAFileAloneThatIsCopied) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  constexpr int kCopies = 10;
  auto const getPath = [&](int copy) {
    return mFolder.Get(("copy" + std::to_string(copy) + ".jkd12").c_str());
  };
  pid_t const child = Start([&](HBFile& file) {
    if (file.Open(File::kPermissionReadWrite) != 0) return 3;
    std::vector<std::thread> threads;
    for (std::uint32_t i = 0; i < Report::kThreads; ++i)
      threads.emplace_back([&, i] { Transfer(file, i, 1); });
    auto const awaitCommits = [&] {
      for (auto const& commits : mReport->commits)
        for (std::uint32_t const last = commits; commits < last + 3;) ::usleep(100);
    };
    for (int copy = 0; copy < kCopies; ++copy) {
      awaitCommits();
      if (file.Pause() != 0) mReport->failures.fetch_add(1);
      awaitCommits();
      std::filesystem::copy_file(mPath.StdioPath(), getPath(copy).StdioPath());
      if (file.DidFirstWrite()) mReport->failures.fetch_add(1);
      file.Resume();
    }
    awaitCommits();
    mReport->isReady = true;
    for (std::thread& thread : threads) thread.join();
    return 4;
  });
  ASSERT_TRUE(WaitUntil(child, [this] { return mReport->isReady.load(); }));
  KillProcess(child);
  EXPECT_EQ(mReport->failures, 0u);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(RunInChild([&](HBFile&) {
              for (int number = 0; number < kCopies; ++number) {
                HBFile copy(getPath(number));
                copy.SetOpeningFlags(HBFile::kOpenRetryOnVerify);
                if (copy.Open(File::kPermissionReadWrite) != 0) return 3;
                HBPosition root(&copy, KNull);
                if (copy.Verify(nullptr) != 0 || !HasSum(root) || copy.Close() != 0) return 4;
              }
              return 0;
            }),
            0);
}

// Whoever closes a file under the hands of others, on a full disk too, leaves what they were answered for.
TEST_F(TranLogThreadsTest, FilesThatAreClosedKeepWhatWasAnswered) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  for (int round = 0; round < 16; ++round) {
    std::uint32_t const first = mReport->commits[0];
    ASSERT_EQ(RunInChild([&](HBFile& file) {
                if (file.Open(File::kPermissionReadWrite) != 0) return 3;
                FileFaults faults;
                std::vector<std::thread> threads;
                for (std::uint32_t i = 0; i < Report::kThreads; ++i)
                  threads.emplace_back([&, i] { Transfer(file, i, static_cast<std::uint32_t>(round)); });
                while (mReport->commits[0] < first + 5) ::usleep(100);
                bool const isFull = round % 4 != 0;
                if (isFull) faults.Fail(FileFaults::kWrite, 1 + round, ENOSPC, true);
                Error const error = file.Close();
                for (std::thread& thread : threads) thread.join();
                return error == 0 || isFull ? 0 : 4;
              }),
              0);
    ASSERT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0) << "round " << round;
  }
}

// A program that runs for years may open any number of them.
// Their flush goes to another disk, and its process is killed once one of them is ready there and before all are.
TEST_F(TranLogThreadsTest, FilesLackNothingOfAFlushThatTheyHadYetToBegin) {
  constexpr std::uint32_t kValues = 20;
  UniversalPath const path = mFolder.Get("other.jkd12");
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              HBFile other(path);
              if (other.CreateOpen() != 0 || file.Open(File::kPermissionReadWrite) != 0) return 3;
              for (HBFile* const each : {&file, &other}) {
                if (!PutAndHarden(*each, kValues) || each->Flush() != 0) return 4;
              }
              {
                HBJointChange const change({&file, &other});
                for (HBFile* const each : {&file, &other})
                  HBPosition(each, KNull).Put(Key(2, 1), &kStart, sizeof kStart);
              }
              auto const isReady = [](UniversalPath const& database) {
                FlushJournalFile::Head head;
                File journal(UniversalPath(unistring::FromUTF8(database.StdioPath() + ".flush")));
                return journal.Open(File::kPermissionProbe) == 0 &&
                       FlushJournalFile::ReadHead(journal, head) == 0 &&
                       head.state == FlushJournalFile::kIsElsewhere;
              };
              WriteWatcher const disk([&](std::string const& written, std::int64_t offset) {
                if (isReady(mPath) || isReady(path)) ::_exit(42);
                return written.ends_with(".flush") && offset >= 4096 ? ENOSPC : 0;
              });
              static_cast<void>(file.Flush());
              return 5;
            }),
            42);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              HBFile other(path);
              for (HBFile* const each : {&file, &other}) {
                if (each->Open(File::kPermissionReadWrite) != 0) return 3;
                if (CountValues(*each, kValues) != kValues) return 4;
              }
              return 0;
            }),
            0);
}

// The log leaves what several files have in common to a flush.
TEST_F(TranLogThreadsTest, WhatAFileHasLostNoneOfTheOthersKeeps) {
  UniversalPath const path = mFolder.Get("other.jkd12");
  auto const count = [](HBFile& file) {
    HBPosition root(&file, KNull);
    return Get(root, Key(2, 1));
  };
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              HBFile other(path);
              if (other.CreateOpen() != 0 || other.Flush() != 0 || file.Open(File::kPermissionReadWrite) != 0)
                return 1;
              {
                HBJointChange const change({&file, &other});
                for (HBFile* const each : {&file, &other})
                  HBPosition(each, KNull).Put(Key(2, 1), &kStart, sizeof kStart);
              }
              file.ForceClose(kErrorReadWrite);
              static_cast<void>(other.Flush());
              static_cast<void>(other.Close());
              static_cast<void>(file.Close());
              return 0;
            }),
            0);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              HBFile other(path);
              if (other.Open(File::kPermissionReadWrite) != 0 || file.Open(File::kPermissionReadWrite) != 0)
                return 1;
              return count(file) == count(other) ? 0 : 2;
            }),
            0);
}

TEST_F(TranLogThreadsTest, FilesThatAreClosedTakeNoMemoryForTheLog) {
  EXPECT_EQ(RunInChild([&](HBFile&) {
              std::vector<std::unique_ptr<HBFile>> files;
              std::size_t first = 0;
              for (int number = 0; number < 21; ++number) {
                std::string const path = mFolder.GetPath() + "/" + std::to_string(number);
                HBFile& file =
                    *files.emplace_back(std::make_unique<HBFile>(UniversalPath(unistring::FromUTF8(path))));
                if (file.CreateOpen() != 0 || !PutAndHarden(file, 150) || file.Close() != 0) return 1;
                if (number == 0) first = mallinfo2().uordblks;
              }
              return mallinfo2().uordblks < first + 20 * 50'000 ? 0 : 2;
            }),
            0);
}

// What such a file lacks waits for it, however long. Meanwhile the log of all others takes no more room than ever.
TEST_F(TranLogThreadsTest, AFileThatNobodyOpensAgainKeepsNoRoomOfTheLog) {
  namespace fs = std::filesystem;
  constexpr std::uint32_t kValues = 20;
  constexpr std::uint64_t kMost = 24 << 20;
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBTranLogManagerMain& log = HBTranLogManagerMain::instance();
              log.Shutdown();
              log.SetPrefLogSize(2, 100);
              if (log.Startup() != 0) return 2;
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0 || !PutAndHarden(file, kValues)) return 3;
              file.ForceClose(kErrorReadWrite);
              if (file.Close() == 0) return 4;
              HBFile other(mFolder.Get("other.jkd12"));
              if (other.CreateOpen() != 0) return 5;
              HBPosition root(&other, KNull);
              for (int round = 0; round < 50; ++round) {
                std::string const text(1000, static_cast<char>('a' + round % 26));
                for (std::uint32_t i = 0; i < 800; ++i) root.Put(Key(50, i), text.data(), 1000);
                if (HardenChanges(other) != 0 || other.Flush() != 0) return 6;
              }
              std::uint64_t size = 0;
              for (auto const& entry : fs::recursive_directory_iterator(mFolder.GetPath() + "/log")) {
                struct stat info {};
                ::stat(entry.path().c_str(), &info);
                size += static_cast<std::uint64_t>(info.st_blocks) * 512;
              }
              if (size > kMost) return 7;
              ::_exit(42);
            }),
            42);
  ExpectWhole(kValues);
}

// A commit that still waits for the log takes no mark from a file that somebody closes.
TEST_F(TranLogThreadsTest, FilesThatAreClosedNeedNoVerification) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              if (!PutAndHarden(file, 1)) return 4;
              // Once the file has its mark, and before the disk has that.
              struct Watch : FileWatcher {
                bool IsMarked() const {
                  std::ifstream header(path, std::ios::binary);
                  return header.seekg(2048).get() == 0xAC;
                }
                int Before(Operation operation, int, std::int64_t, std::size_t&) override {
                  if (operation != kFlush || !IsMarked() || hasBegun.exchange(true)) return 0;
                  commit = std::thread([this] {
                    result = HardenChanges(*file).GetCode();
                    hasEnded = true;
                  });
                  while (!hasEnded && IsMarked()) ::usleep(100);
                  return 0;
                }
                void After(Operation, int) override {}
                std::string path;
                HBFile* file = nullptr;
                std::thread commit;
                std::atomic<bool> hasBegun{false};
                std::atomic<int> result{-1};
                std::atomic<bool> hasEnded{false};
              } watch;
              watch.path = mPath.StdioPath();
              watch.file = &file;
              FileWatcher::sWatcher = &watch;
              Error const error = file.Close();
              if (!watch.hasBegun) return 5;
              watch.commit.join();
              WatchedCall::EndWatch();
              return error == 0 && watch.result == 0 ? 0 : 6;
            }),
            0);
  EXPECT_EQ(RunInChild([](HBFile& file) {
              file.SetOpeningFlags(HBFile::kOpenRetryOnVerify);
              return file.Open(File::kPermissionReadWrite).GetCode();
            }),
            0);
}

// What was closed before is older than what the log and the flushes have added. The root of a large file seldom changes.
TEST_F(TranLogThreadsTest, AFileThatTheLogBringsForwardNeedsNoVerification) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  EXPECT_EQ(RunInChild([](HBFile& file) {
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              HBPosition root(&file, KNull);
              for (std::uint32_t number : {7u, 8u}) {
                root.Put(Key(1, number), &kAccounts, sizeof kAccounts);
                if (HardenChanges(file) != 0 || file.Flush() != 0) return 4;
              }
              ::_exit(42);
            }),
            42);
  EXPECT_EQ(RunInChild([](HBFile& file) {
              file.SetOpeningFlags(HBFile::kOpenRetryOnVerify);
              return file.Open(File::kPermissionReadWrite).GetCode();
            }),
            0);
}

// Only a clean close looks at all pages, to which some programs never come.
TEST_F(TranLogThreadsTest, TheFileOfAProgramThatIsAlwaysKilledUsesItsFreePages) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  std::uintmax_t first = 0;
  for (int round = 0; round < 4; ++round) {
    ASSERT_EQ(RunInChild([](HBFile& file) {
                if (file.Open(File::kPermissionReadWrite) != 0) return 3;
                HBPosition root(&file, KNull);
                std::string const text(1000, 'x');
                for (std::uint32_t i = 0; i < 1000; ++i) root.Put(Key(50, i), text.data(), 1000);
                root.Delete(HBInt32Key(50));
                if (HardenChanges(file) != 0 || file.Flush() != 0) return 4;
                ::_exit(42);
              }),
              42);
    std::uintmax_t const size = std::filesystem::file_size(mPath.StdioPath());
    if (round == 0) first = size;
    EXPECT_LE(size, first + first / 10) << "round " << round;
  }
  ExpectWhole(0);
}

// What a failed flush may have lost of the file or its journal is written once more, and so is what one write has refused.
TEST_F(TranLogThreadsTest, ADiskThatRecoversIsEnough) {
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              HBPosition root;
              root.SetAnchorToRoot(&file);
              FileFaults faults;
              for (std::uint32_t number = 1; number <= 10; ++number) {
                root.Put(Key(10, number), "text", 4);
                if (HardenChanges(file) != 0) return 4;
                mReport->commits[0] = number;
                bool const isSync = number == 5;
                faults.Fail(isSync ? FileFaults::kFlush : FileFaults::kWrite,
                            isSync ? 1 : static_cast<int>(number), EIO);
                if (file.Flush() != 0) return 5;
                faults.RestorePower();
              }
              // Nor is its journal anybody's before it is closed for good.
              file.ForceClose(kErrorReadWrite);
              if (HBFile(mPath).Open(File::kPermissionReadWrite) == 0) return 6;
              ::_exit(42);
            }),
            42);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
}

// Whoever takes the place of a file, while it is open or after its kill, leaves it the way to its log.
TEST_F(TranLogThreadsTest, OthersInItsPlaceLeaveAFileItsLog) {
  namespace fs = std::filesystem;
  fs::path const folder = mFolder.GetPath();
  fs::path const usual = folder / "accounts.jkd12";
  fs::path const moved = folder / "moved.jkd12";
  auto const checkMoved = [&](HBFile&) {
    HBFile file(mFolder.Get("moved.jkd12"));
    return Check(file);
  };
  for (bool const isOpen : {true, false}) {
    fs::remove(usual);
    fs::remove(moved);
    for (auto& commits : mReport->commits) commits = 0;
    mReport->isReady = false;
    ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
    pid_t const child = Start([&](HBFile& file) { return RunTransfers(file, 1); });
    ASSERT_TRUE(WaitUntil(child, [this] { return mReport->commits[0] >= 5; }));
    if (isOpen) {
      fs::rename(usual, moved);
      EXPECT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
    }
    ::usleep(50000);
    KillProcess(child);
    if (!isOpen) {
      fs::rename(usual, moved);
      fs::copy_file(moved, usual);
      EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
    }
    EXPECT_EQ(RunInChild(checkMoved), 0) << isOpen;
  }
}

// A former build was killed with one that had no log, and named no opening in its header. It gets the name of another one.
TEST_F(TranLogThreadsTest, AFileWithoutALogGetsNothingFromThatOfOthers) {
  std::string const name = mFolder.GetPath() + "/accounts.jkd12";
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  std::filesystem::copy_file(name, name + ".other");
  std::fstream other(name + ".other", std::ios::in | std::ios::out | std::ios::binary);
  ASSERT_TRUE(other.seekp(HBFileHeader::kCleanCloseAt).put(0).flush());
  ASSERT_EQ(RunInChild([&](HBFile& file) { return CommitTenAndDie(file); }), 42);
  std::filesystem::rename(name, name + ".moved");
  std::filesystem::rename(name + ".other", name);
  mReport->commits[0] = 0;
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
}

// Whoever opens it hears that it lacks what was answered. Nothing of that is lost: the journal may follow later.
TEST_F(TranLogThreadsTest, AFileWithoutItsJournalIsRefused) {
  namespace fs = std::filesystem;
  fs::path const folder = mFolder.GetPath();
  char const* const name = "accounts.jkd12.flush";
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              return CommitTenAndDie(file);
            }),
            42);
  for (char const* const place : {"copy", "other"}) {
    fs::create_directory(folder / place);
    fs::copy_file(folder / "accounts.jkd12", folder / place / "accounts.jkd12");
  }
  auto const in = [&](char const* place, auto const& work) {
    return RunInChild([&](HBFile&) {
      HBFile file(mFolder.Get((std::string(place) + "/accounts.jkd12").c_str()));
      return work(file);
    });
  };
  auto const check = [&](HBFile& file) { return Check(file); };
  // Somebody may have written while it was copied.
  fs::last_write_time(folder / name, fs::file_time_type::clock::now() + std::chrono::hours(1));
  for (File::Permission const permission : {File::kPermissionRead, File::kPermissionReadWrite}) {
    EXPECT_EQ(in("copy", [&](HBFile& file) { return file.Open(permission) == kErrorNeedsRecovery ? 0 : 1; }),
              0);
    EXPECT_EQ(in("copy",
                 [&](HBFile& file) {  // a recovery gets what the last flush has left
                   HBPosition root;
                   if (file.ForceOpen(permission) != 0) return 1;
                   root.SetAnchorToRoot(&file);
                   return HasSum(root) && file.Close() == 0 ? 0 : 2;
                 }),
              0);
  }
  fs::copy_file(folder / name, folder / "copy" / name);
  EXPECT_EQ(in("copy", check), 0);
  // What was copied after the kill finds by itself what it needs.
  fs::last_write_time(folder / name, fs::file_time_type::clock::now() - std::chrono::hours(1));
  EXPECT_EQ(in("other", check), 0);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(mReport->commits[0], 10u);
}

// Before he lets the engine at a killed database, an administrator copies all that is there.
TEST_F(TranLogThreadsTest, ACopyWithItsJournalOpensAfterItsOriginal) {
  namespace fs = std::filesystem;
  std::string const folder = mFolder.GetPath() + "/";
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              return CommitTenAndDie(file);
            }),
            42);
  for (std::string const end : {".jkd12", ".jkd12.flush"})
    fs::copy_file(folder + "accounts" + end, folder + "copy" + end);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(RunInChild([&](HBFile&) {
              HBFile copy(mFolder.Get("copy.jkd12"));
              return Check(copy);
            }),
            0);
  EXPECT_EQ(mReport->commits[0], 10u);
  for (fs::directory_entry const& left : fs::directory_iterator(folder))
    EXPECT_NE(left.path().extension(), ".flush") << left.path();
}

// Nobody has committed it, as in a large import. Somebody takes the file to another machine.
TEST_F(TranLogThreadsTest, HalfAFlushThatWasNotLoggedIsNotTakenForAWholeOne) {
  TestFolder const elsewhere;
  UniversalPath const alone = elsewhere.Get("alone.jkd12");
  ASSERT_EQ(RunInChild([](HBFile& file) {
              return file.CreateOpen() == 0 && PutAndHarden(file, 40) && file.Close() == 0 ? 0 : 1;
            }),
            0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              HBPosition root(&file, KNull);
              for (std::uint32_t i = 0; i < 40; ++i)
                root.Put(Key(50, i), std::string(1000, 'y').data(), 1000);
              int pages = 0;
              WriteWatcher const watcher([&](std::string const& path, std::int64_t offset) {
                if (path.ends_with(".jkd12") && offset >= 4096 && ++pages == 2) ::raise(SIGKILL);
                return 0;
              });
              return file.Flush() == 0 ? 5 : 6;
            }),
            -1);
  std::filesystem::copy_file(mPath.StdioPath(), alone.StdioPath());
  EXPECT_EQ(
      RunInChild([&](HBFile&) { return HBFile(alone).Open(File::kPermissionReadWrite) == 805 ? 0 : 1; }), 0);
  ExpectWhole(40);
}

// Its rest is on another disk, which fails as the next process opens the file, and then isn't there at all. The log lacks it.
TEST_F(TranLogThreadsTest, HalfAFlushWaitsUntilItsRestCanBeRead) {
  constexpr std::uint32_t kValues = 80;
  ASSERT_EQ(RunInChild([](HBFile& file) { return file.CreateOpen() == 0 && file.Close() == 0 ? 0 : 1; }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0 || !PutAndHarden(file, kValues / 2)) return 3;
              if (file.Flush() != 0) return 4;
              HBPosition root(&file, KNull);
              std::string const text(1000, 'y');
              for (std::uint32_t i = 0; i < kValues; ++i) root.Put(Key(50, i), text.data(), 1000);
              int pages = 0;
              WriteWatcher const watcher([&](std::string const& path, std::int64_t offset) {
                if (path.ends_with(".jkd12") && offset >= 4096 && ++pages == 2) ::raise(SIGKILL);
                return path.ends_with(".flush") && offset >= 4096 ? ENOSPC : 0;
              });
              return file.Flush() == 0 ? 5 : 6;
            }),
            -1);
  struct FailsElsewhere : FileWatcher {
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      std::string const path =
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
      return operation == kRead && path.ends_with(".flushing") ? EIO : 0;
    }
    void After(Operation, int) override {}
  } disk;
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              FileWatcher::sWatcher = &disk;
              return file.Open(File::kPermissionReadWrite) == kErrorReadWrite ? 0 : 1;
            }),
            0);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              std::string const rest = FlushJournalFile::SparePath(file).StdioPath();
              std::filesystem::rename(rest, rest + ".away");
              for (int attempt : {2, 3}) {
                if (HBFile(mPath).Open(File::kPermissionReadWrite) != kErrorNeedsRecovery) return attempt;
              }
              std::filesystem::rename(rest + ".away", rest);
              return 0;
            }),
            0);
  ExpectWhole(kValues);
}

// Its close cuts off the page that was changed last, and is killed. So is the next process, as soon as it has ended that.
TEST_F(TranLogThreadsTest, AFileThatBecomesShorterOutlivesTwoKills) {
  constexpr std::uint32_t kValues = 100;
  constexpr std::uint32_t kLeft = 10;
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.CreateOpen() != 0 || !PutAndHarden(file, kValues)) return 3;
              HBPosition root(&file, KNull);
              for (std::uint32_t i = 0; i < kValues - kLeft; ++i) root.Delete(Key(50, i));
              root.Put(Key(50, kValues - 1), "last", 4);
              WriteWatcher const watcher([&](std::string const& path, std::int64_t offset) {
                FlushJournalFile::Head head;
                File journal(UniversalPath(unistring::FromUTF8(mPath.StdioPath() + ".flush")));
                if (path.ends_with(".jkd12") && offset >= 4096 && journal.Open(File::kPermissionProbe) == 0 &&
                    FlushJournalFile::ReadHead(journal, head) == 0 &&
                    head.state == FlushJournalFile::kCommitted && head.newestPage >= head.length)
                  ::raise(SIGKILL);
                return 0;
              });
              return file.Close() == 0 ? 4 : 5;
            }),
            -1);
  ASSERT_EQ(RunInChild([](HBFile& file) {
              WriteWatcher const watcher([](std::string const& path, std::int64_t offset) {
                if (path.ends_with(".jkd12") && offset == HBFileHeader::kNeedsJournalAt) ::raise(SIGKILL);
                return 0;
              });
              return file.Open(File::kPermissionReadWrite) == 0 ? 3 : 4;
            }),
            -1);
  EXPECT_EQ(RunInChild([&](HBFile& file) {
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              return CountValues(file, kValues) == kLeft ? 0 : 10;
            }),
            0);
}

// Its log has failed, and its process is killed amid a later flush. On another disk both files have other numbers.
TEST_F(TranLogThreadsTest, AFileWhoseLogIsOverMovesWithItsJournal) {
  namespace fs = std::filesystem;
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              if (file.Open(File::kPermissionReadWrite) != 0 || !PutAndHarden(file, 10)) return 3;
              fs::remove_all(mFolder.GetPath() + "/log");
              if (!PutAndHarden(file, 20)) return 4;
              WriteWatcher const watcher([](std::string const& path, std::int64_t offset) {
                if (path.ends_with(".jkd12") && offset == 4096) ::raise(SIGKILL);
                return 0;
              });
              return PutAndHarden(file, 40) ? 5 : 6;
            }),
            -1);
  for (std::string const& name : {mPath.StdioPath(), mPath.StdioPath() + ".flush"}) {
    fs::copy_file(name, name + ".moved");
    fs::rename(name + ".moved", name);
  }
  ExpectWhole(40);
}

// An administrator copies the database of somebody else, whose program was killed.
TEST_F(TranLogThreadsTest, ACopyOfAnotherAccountFindsItsLog) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be two people";
  std::filesystem::path const folder = mFolder.GetPath();
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(::chown((folder / "accounts.jkd12").c_str(), 65534, 65534), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              return CommitTenAndDie(file);
            }),
            42);
  ::usleep(50000);  // a disk's clock ticks only now and then, and a copy is younger than what it belongs to
  std::filesystem::copy_file(folder / "accounts.jkd12", folder / "copy.jkd12");
  EXPECT_EQ(RunInChild([&](HBFile&) {
              HBFile copy(mFolder.Get("copy.jkd12"));
              return Check(copy);
            }),
            0);
  EXPECT_EQ(mReport->commits[0], 10u);
}

// Another service's, or its own before it gave up root. To recover the file would be to lose what the log has.
TEST_F(TranLogThreadsTest, ALogThatOnlyAnotherAccountMayReadIsMissedByItsName) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be two people";
  constexpr uid_t kService = 65534;
  std::string const folder = mFolder.GetPath();
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  ASSERT_EQ(RunInChild([&](HBFile& file) {
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
              return CommitTenAndDie(file);
            }),
            42);
  for (char const* const name : {"", "/accounts.jkd12", "/accounts.jkd12.flush"})
    ASSERT_EQ(::chown((folder + name).c_str(), kService, kService), 0);
  EXPECT_EQ(RunInChild([](HBFile& file) {
              if (::seteuid(kService) != 0) return 3;
              Error const error = file.Open(File::kPermissionReadWrite);
              bool const isNamed = ErrorString(error).GetText().ToUTF8().ends_with(".qntl");
              return error == kErrorDoesNotExist && isNamed ? 0 : 1;
            }),
            0);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(mReport->commits[0], 10u);
}

// The journal of an open file that is moved to another folder stays behind until the next commit.
TEST_F(TranLogThreadsTest, AFileThatMovesJustBeforeAKillIsFoundWithItsLog) {
  namespace fs = std::filesystem;
  fs::path const folder = mFolder.GetPath();
  fs::create_directory(folder / "elsewhere");
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  for (std::uint32_t const later : {0u, 1u, 2u}) {  // commits at the other place
    bool const comesBack = later == 2;
    auto const work = [&](HBFile& file) {
      if (file.Open(File::kPermissionReadWrite) != 0) return 3;
      HBPosition root;
      root.SetAnchorToRoot(&file);
      std::uint32_t const end = mReport->commits[0] + 10;
      for (std::uint32_t number = mReport->commits[0] + 1; number <= end; ++number) {
        if (number == end + 1 - later)
          fs::rename(folder / "accounts.jkd12", folder / "elsewhere/accounts.jkd12");
        root.Put(Key(10, number), "text", 4);
        if (HardenChanges(file) != 0) return 4;
        mReport->commits[0] = number;
      }
      if (later == 0) fs::rename(folder / "accounts.jkd12", folder / "elsewhere/accounts.jkd12");
      if (comesBack) fs::rename(folder / "elsewhere/accounts.jkd12", folder / "accounts.jkd12");
      ::_exit(42);
    };
    ASSERT_EQ(RunInChild(work), 42);
    EXPECT_EQ(RunInChild([&](HBFile&) {
                HBFile moved(mFolder.Get(comesBack ? "accounts.jkd12" : "elsewhere/accounts.jkd12"));
                return Check(moved);
              }),
              0)
        << later;
    EXPECT_FALSE(fs::exists(folder / "accounts.jkd12.flush"));
    if (!comesBack) fs::rename(folder / "elsewhere/accounts.jkd12", folder / "accounts.jkd12");
  }
}

// Its journal can't keep up: one of an earlier opening stays at a former place, and the log is written while the file moves on.
TEST_F(TranLogThreadsTest, AFileThatMovesOnAndOnIsFoundWithItsLog) {
  namespace fs = std::filesystem;
  fs::path const folder = mFolder.GetPath();
  for (char const* const name : {"a", "b"}) fs::create_directory(folder / name);
  auto const move = [&](char const* from, char const* to) { fs::rename(folder / from, folder / to); };
  auto const commit = [&](HBFile& file) {
    HBPosition root;
    root.SetAnchorToRoot(&file);
    std::uint32_t const number = mReport->commits[0] + 1;
    root.Put(Key(10, number), "text", 4);
    if (HardenChanges(file) != 0) ::_exit(4);
    mReport->commits[0] = number;
  };
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  move("accounts.jkd12", "a/accounts.jkd12");
  ASSERT_EQ(RunInChild([&](HBFile&) {
              HBFile file(mFolder.Get("a/accounts.jkd12"));
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              HBPosition(&file, HBKey<2>(5)).Put(HBSerialKey<9>(1), "text", 4);
              if (file.Flush() != 0) return 4;
              move("a/accounts.jkd12", "accounts.jkd12");
              ::_exit(42);
            }),
            42);
  ASSERT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  ASSERT_TRUE(fs::exists(folder / "a/accounts.jkd12.flush"));
  move("accounts.jkd12", "a/other.jkd12");
  ASSERT_EQ(RunInChild([&](HBFile&) {
              HBFile file(mFolder.Get("a/other.jkd12"));
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              for (int i = 0; i < 10; ++i) commit(file);
              move("a/other.jkd12", "a/accounts.jkd12");
              ::_exit(42);
            }),
            42);
  ASSERT_EQ(RunInChild([&](HBFile&) {
              HBFile file(mFolder.Get("a/accounts.jkd12"));
              return Check(file);
            }),
            0);
  EXPECT_EQ(mReport->commits[0], 10u);
  EXPECT_FALSE(fs::exists(folder / "a/accounts.jkd12.flush"));

  ASSERT_EQ(RunInChild([&](HBFile&) {
              HBFile file(mFolder.Get("a/accounts.jkd12"));
              HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);  // nobody else writes
              if (file.Open(File::kPermissionReadWrite) != 0) return 3;
              for (int i = 0; i < 10; ++i) commit(file);
              move("a/accounts.jkd12", "b/accounts.jkd12");
              // Killed when the journal has followed, and the log does not know it yet.
              struct Watch : FileWatcher {
                int Before(Operation operation, int, std::int64_t, std::size_t&) override {
                  if (operation != kWrite || !fs::exists(journal)) return 0;
                  fs::rename(journal.parent_path() / "accounts.jkd12", target);
                  ::_exit(42);
                }
                void After(Operation, int) override {}
                fs::path journal;
                fs::path target;
              } watch;
              watch.journal = folder / "b/accounts.jkd12.flush";
              watch.target = folder / "accounts.jkd12";
              FileWatcher::sWatcher = &watch;
              commit(file);
              return 5;
            }),
            42);
  EXPECT_EQ(RunInChild([&](HBFile& file) { return Check(file); }), 0);
  EXPECT_EQ(mReport->commits[0], 20u);
}

// Between a kill and the next opening anything may happen to file and log.
TEST_F(TranLogThreadsTest, ALogIsFoundByARenamedFileAndMissedWhenItIsGone) {
  namespace fs = std::filesystem;
  fs::path const folder = mFolder.GetPath();
  ASSERT_EQ(RunInChild([](HBFile& file) { return Create(file); }), 0);
  auto const commit = [&](HBFile& file) {
    if (file.Open(File::kPermissionReadWrite) != 0) return 3;
    HBPosition root;
    root.SetAnchorToRoot(&file);
    for (int i = 0; i < 10; ++i) {
      std::uint32_t const number = mReport->commits[0] + 1;
      root.Put(Key(10, number), "text", 4);
      if (HardenChanges(file) != 0 || (!file.TLManager() && file.Flush() != 0)) return 4;
      mReport->commits[0] = number;
    }
    ::_exit(42);
  };
  ASSERT_EQ(RunInChild(commit), 42);

  // The next start makes the folder anew, and nothing of the file is there.
  fs::rename(folder / "log", folder / "lost");
  EXPECT_EQ(RunInChild([](HBFile& file) {
              return file.Open(File::kPermissionReadWrite) == kErrorDoesNotExist ? 0 : 1;
            }),
            0);
  fs::remove_all(folder / "log");
  fs::rename(folder / "lost", folder / "log");

  // Nor is a log whole without one of its files. A start that was broken off can have left it in the archive. After a late
  // flush nobody needs it.
  fs::rename(folder / "log/restore_001.qntl", folder / "lost");
  EXPECT_EQ(RunInChild([](HBFile& file) {
              Error const error = file.Open(File::kPermissionReadWrite);
              return error == kErrorDoesNotExist || (error == 0 && file.Close() == 0) ? 0 : 1;
            }),
            0);
  fs::create_directories(folder / "log/Archive/7");
  fs::rename(folder / "lost", folder / "log/Archive/7/restore_001.qntl");

  // Another file takes the name, and works there.
  fs::rename(folder / "accounts.jkd12", folder / "old.jkd12");
  for (int start = 0; start < 2; ++start) {
    ASSERT_EQ(RunInChild([&](HBFile& file) {
                if (start == 0) return Create(file);
                return file.Open(File::kPermissionReadWrite) == 0 && file.Close() == 0 ? 0 : 1;
              }),
              0);
  }
  fs::remove(folder / "accounts.jkd12");
  fs::rename(folder / "old.jkd12", folder / "new.jkd12");
  auto const withNew = [&](auto const& work) {
    return [&, work](HBFile&) {
      HBFile file(mFolder.Get("new.jkd12"));
      return work(file);
    };
  };
  EXPECT_EQ(RunInChild(withNew([&](HBFile& file) { return Check(file); })), 0);
  EXPECT_EQ(mReport->commits[0], 10u);
  // What was followed once must not come back over later changes.
  EXPECT_EQ(RunInChild(withNew(commit), Log::kOnlyRead), 42);
  EXPECT_EQ(RunInChild(withNew([&](HBFile& file) { return Check(file); })), 0);
}

}  // namespace
}  // namespace Velmar
