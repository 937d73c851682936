#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <memory>
#include <thread>
#include <utility>

#include "../support/FileFaults.h"
#include "../support/FullDisks.h"
#include "../support/WaitFor.h"
#include "TreeFile.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "support/WatchedCall.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HPageChange.h"

static std::atomic<bool> gIsDiskNearlyFull{false};
extern "C" int fstatvfs(int file, struct statvfs* info) noexcept {
  struct statvfs64 found;
  if (::fstatvfs64(file, &found) != 0) return -1;
  *info = {};
  info->f_frsize = found.f_frsize;
  info->f_bavail = gIsDiskNearlyFull ? 100 : found.f_bavail;
  return 0;
}

namespace Velmar {
namespace {

constexpr int kCompactedValues = 30000;

// Every tenth value, spread over the whole file, and none of the others.
void FillAndDeleteNineTenths(HBFile* file) {
  HBPosition root(file, KNull);
  std::string const value(100, 'v');
  for (int i = 1; i <= kCompactedValues; ++i) root.Put(HBSerialKey<9>(i), value.data(), 100);
  for (int i = 1; i <= kCompactedValues; ++i) {
    if (i % 10 != 0) root.Delete(HBSerialKey<9>(i));
  }
}

std::uint32_t CountPages(HBFile& file) {
  std::uint32_t pages = 0;
  EXPECT_EQ(file.GetPagedEOF(pages, 4096), 0);
  return pages;
}

void ExpectTenth(HBFile* file) {
  EXPECT_EQ(file->Verify(nullptr), 0);
  HBPosition root(file, KNull);
  for (int i = 1; i <= kCompactedValues; ++i) {
    ASSERT_EQ(root.Get(HBSerialKey<9>(i)) == HBPosition::kLeafNode, i % 10 == 0) << i;
  }
}

TEST(HBCompactTest, GivesBackTheRoomOfWhatWasDeleted) {
  TreeFile file;
  HBPosition root(file.Get(), KNull);
  FillAndDeleteNineTenths(file.Get());
  ASSERT_EQ(file->Flush(), 0);
  std::uint32_t const before = CountPages(*file);
  std::uint32_t freed = 0;
  EXPECT_EQ(file->MergeBlocks(freed), 0);
  EXPECT_LE(CountPages(*file), before / 5);
  ExpectTenth(file.Get());
}

// No two pages that are half full have room for each other. Others read meanwhile, and miss nothing.
TEST(HBCompactTest, GivesBackTheRoomBetweenWhatIsLeft) {
  for (std::uint32_t const length : {10u, 100u, 900u}) {
    SCOPED_TRACE(length);
    TreeFile file;
    HBPosition root(file.Get(), KNull);
    std::string const value(length, 'v');
    int const count = static_cast<int>(3'000'000 / (length + 50));
    for (int i = 1; i <= count; ++i) root.Put(HBSerialKey<9>(i), value.data(), length);
    for (int i = 1; i <= count; i += 2) root.Delete(HBSerialKey<9>(i));
    ASSERT_EQ(file->Flush(), 0);
    std::uint32_t const before = CountPages(*file);
    std::atomic<bool> isDone{false};
    auto const countAll = [&] {
      int found = 0;
      HBPosition walk(file.Get(), KNull);
      HBKey<255> key;
      for (walk.GetBegin(); walk.GetNext(key) != HBPosition::kNoNode;) ++found;
      return found;
    };
    std::jthread reader([&] {
      do {
        EXPECT_EQ(countAll(), count / 2);
      } while (!isDone);
    });
    std::uint32_t freed = 0;
    EXPECT_EQ(file->MergeBlocks(freed), 0);
    isDone = true;
    reader.join();
    EXPECT_LE(CountPages(*file), before * 2 / 3);
    EXPECT_EQ(file->Verify(nullptr), 0);
    for (int i = 1; i <= count; ++i) ASSERT_EQ(root.NodeExists(HBSerialKey<9>(i)), i % 2 == 0) << i;
  }
}

// Nobody has looked at all pages of a file that its log has brought forward, and new ones may be in memory alone.
TEST(HBCompactTest, KnowsFreePagesThatNobodyHasListed) {
  for (int const way : {0, 1, 2, 3}) {
    bool const isRecovered = way & 1;
    bool const isOrdered = way & 2;
    TreeFile file;
    FillAndDeleteNineTenths(file.Get());
    file->TLSetInRecovery(isRecovered);
    BitList& freePages = file->GetFreeList();
    for (std::uint32_t page = freePages.First(); page < freePages.Last(); page = freePages.Next(page + 1))
      freePages.Remove(page);
    EXPECT_EQ(isOrdered ? file->Cluster() : file->RemoveFreeBlocks(), 0);
    ExpectTenth(file.Get());
    HBPosition root(file.Get(), KNull);
    std::string const value(100, 'n');
    for (int i = 1; i <= kCompactedValues; ++i)
      root.Put(HBSerialKey<9>(kCompactedValues + i), value.data(), 100);
    ExpectTenth(file.Get());
  }
}

// Moved, it would take the place of the one that its keys lead to.
TEST(HBCompactTest, LeavesAPageAloneThatTheIndexDoesNotLeadTo) {
  for (bool const isOrdered : {false, true}) {
    TreeFile file;
    FillAndDeleteNineTenths(file.Get());
    {
      HChangeUnit const unit(file.Get());
      HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
      HFrame* const root = cache.PinPage(0, file.Get(), 1);
      std::uint32_t const number = root->GetPage().GetNextPage() + 1;
      cache.UnpinPage(0, cache.WriteNewPage(file.Get(), number));
      HPageChange(*root).LinkNext(number);
      cache.UnpinPage(0, root);
    }
    EXPECT_EQ(isOrdered ? file->Cluster() : file->RemoveFreeBlocks(), kErrorDamaged);
    HBPosition root(file.Get(), KNull);
    for (int i = 10; i <= kCompactedValues; i += 10)
      ASSERT_EQ(root.Get(HBSerialKey<9>(i)), HBPosition::kLeafNode) << i;
  }
}

void ExpectTenthAfterKill(TreeFile const& file) {
  UniversalPath const path = file.GetPath("killed.jkd12");
  std::filesystem::copy_file(file.GetPath().StdioPath(), path.StdioPath());
  HBFile killed(path);
  ASSERT_EQ(killed.Open(File::kPermissionReadWrite), 0);
  ExpectTenth(&killed);
  EXPECT_EQ(killed.Close(), 0);
  ASSERT_EQ(path.Delete(), 0);
}

// It is made shorter when there is room again. Until then, and after that, a kill leaves a file that fits together.
TEST(HBCompactTest, AFullDiskPutsItOff) {
  TreeFile file;
  FillAndDeleteNineTenths(file.Get());
  ASSERT_EQ(file->Flush(), 0);
  std::uint32_t const before = CountPages(*file);
  std::uint32_t freed = 0;
  ASSERT_TRUE(HBEngine::sEngine->GetCacheMgr()->TakeRoomToFlush(*file.Get(), 8 << 20));
  {
    FileFaults faults;
    faults.Fail(FileFaults::kWrite, 1, ENOSPC, true);
    EXPECT_EQ(file->MergeBlocks(freed), kErrorDiskFull);
  }
  ExpectTenthAfterKill(file);
  EXPECT_EQ(file->Flush(), 0);
  EXPECT_LE(CountPages(*file), before / 5);
  ExpectTenthAfterKill(file);
  ExpectTenth(file.Get());
}

// Each step has the room of the one before. Were there more changed than that, nobody could store anything any more.
TEST(HBCompactTest, AFullDiskHasRoomForItStepByStep) {
  for (bool const isPaused : {false, true}) {
    SCOPED_TRACE(isPaused);
    TreeFile file;
    FillAndDeleteNineTenths(file.Get());
    ASSERT_EQ(file->Close(), 0);
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    ASSERT_TRUE(HBEngine::sEngine->GetCacheMgr()->TakeRoomToFlush(*file.Get(), 1));
    HBPosition root(file.Get(), KNull);
    for (int i = 10; i <= 600; i += 10) root.Delete(HBSerialKey<9>(i));  // so that some pages are free
    ASSERT_EQ(file->Flush(), 0);
    FullDisks const disks;
    if (isPaused) {
      EXPECT_EQ(file->Pause(), 0);
    }
    std::uint32_t freed = 0;
    EXPECT_EQ(file->MergeBlocks(freed), 0);
    EXPECT_EQ(file->Cluster(), kErrorDiskFull);  // that takes one page more
    if (isPaused) {
      EXPECT_TRUE(file->Resume());
    }
    root.Put(HBSerialKey<9>(10), "new", 3);
    EXPECT_EQ(file->Flush(), 0);
  }
}

// Pages that come until then get numbers for which the disk still has others.
TEST(HBCompactTest, NewPagesOnANearlyFullDiskTakeNoOthersPlace) {
  TreeFile file;
  FillAndDeleteNineTenths(file.Get());
  ASSERT_EQ(file->Flush(), 0);
  ASSERT_TRUE(HBEngine::sEngine->GetCacheMgr()->TakeRoomToFlush(*file.Get(), 8 << 20));
  {
    FileFaults faults;
    faults.Fail(FileFaults::kWrite, 1, ENOSPC, true);
    std::uint32_t freed = 0;
    EXPECT_EQ(file->MergeBlocks(freed), kErrorDiskFull);
  }
  gIsDiskNearlyFull = true;
  HBPosition root(file.Get(), KNull);
  std::string const value(900, 'n');
  for (int i = 1; i <= 500; ++i) root.Put(HBSerialKey<9>(kCompactedValues + i), value.data(), 900);
  gIsDiskNearlyFull = false;
  ExpectTenthAfterKill(file);
  EXPECT_EQ(file->Flush(), 0);
  ExpectTenthAfterKill(file);
}

// A flush that writes into a gap may find no room there, and what it has begun it can't put off.
TEST(HBCompactTest, NewPagesOnANearlyFullDiskLeaveNoGap) {
  TreeFile file;
  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(3600);
  HBPosition root(file.Get(), KNull);
  std::string const value(900, 'n');
  for (int i = 1; i <= 600; ++i) {
    gIsDiskNearlyFull = i > 100;
    root.Put(HBSerialKey<9>(i), value.data(), 900);
  }
  gIsDiskNearlyFull = false;
  std::string const path = file.GetPath().StdioPath();
  int const descriptor = ::open(path.c_str(), O_RDONLY);
  EXPECT_EQ(::lseek(descriptor, 0, SEEK_HOLE), ::lseek(descriptor, 0, SEEK_END));
  ::close(descriptor);
}

// Whoever shows how far it is may use the file, and let other threads do so.
TEST(HBCompactTest, OthersWorkInTheFileWhileItsUserIsAsked) {
  constexpr int kFirst = 2 * kCompactedValues;
  constexpr int kHalf = kCompactedValues / 2;
  static std::string const kValue(900, 'w');
  struct Worker : TaskHandler {
    explicit Worker(HBFile* file) : file(file) { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Worker() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task&) override {
      constexpr int kMost = 3000;
      auto const work = [this] {
        HBPosition root(file, KNull);
        for (int i = 0; i < 30 && count < kMost; ++i) {
          root.Delete(HBSerialKey<9>(kHalf + 5 + 10 * (419 * count % 1500)));
          root.Put(HBSerialKey<9>(kFirst + ++count), kValue.data(), 900);
        }
      };
      ++questions;
      work();
      std::jthread(work).join();
      Thread::Sleep(5);  // so that he is asked again soon
      return true;
    }
    HBFile* const file;
    int count = 0;
    int questions = 0;
  };
  std::function<Error(HBFile&)> const works[] = {
      [](HBFile& file) { return file.RemoveFreeBlocks(); },
      [](HBFile& file) { return file.Cluster(); },
      [](HBFile& file) {
        std::uint32_t freed = 0;
        return file.MergeBlocks(freed);
      },
      [](HBFile& file) {
        Error const error = file.Pause();
        file.Resume();
        return error;
      },
      [](HBFile& file) {
        Error const error = file.Close();
        return error == 0 ? file.Open(File::kPermissionReadWrite) : error;
      },
  };
  for (auto const& work : works) {
    SCOPED_TRACE(&work - works);
    TreeFile file;
    FillAndDeleteNineTenths(file.Get());
    HBPosition root(file.Get(), KNull);
    for (int i = 5; i < kCompactedValues; i += 10) root.Put(HBSerialKey<9>(i), kValue.data(), 900);
    for (int i = 5; i < kHalf; i += 10) root.Delete(HBSerialKey<9>(i));
    int count = 0;
    {
      Worker worker(file.Get());
      EXPECT_EQ(work(*file), 0);
      EXPECT_GT(worker.questions, 0);
      count = worker.count;
    }
    for (int i = kHalf + 5; i < kCompactedValues; i += 10) root.Delete(HBSerialKey<9>(i));
    ExpectTenth(file.Get());
    for (int i = 1; i <= count; ++i)
      ASSERT_EQ(root.Get(HBSerialKey<9>(kFirst + i)), HBPosition::kLeafNode) << i;
  }
}

// An application that is about to end may stop all that asks it. A large file would take long to open then, since it is verified.
TEST(HBCompactTest, ClosesAFileWithALittleToFreeWithoutAsking) {
  struct Stopper : TaskHandler {
    bool Continue(Task&) override { return false; }
  } stopper;
  TreeFile file;
  HBPosition root(file.Get(), KNull);
  std::string const value(900, 'v');
  for (int i = 1; i <= 400; ++i) root.Put(HBSerialKey<9>(i), value.data(), 900);
  for (int i = 1; i <= 100; ++i) root.Delete(HBSerialKey<9>(i));
  ASSERT_FALSE(file->IsFreeListClear());
  Thread::CurrentThread()->SetTaskHandler(&stopper);
  EXPECT_EQ(file->Close(), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  file->SetOpeningFlags(HBFile::kOpenRetryOnVerify);
  EXPECT_EQ(file->Open(File::kPermissionReadWrite), 0);
}

TEST(HBCompactTest, EndsWhenTheFileIsClosedMeanwhile) {
  struct Closer : TaskHandler {
    bool Continue(Task&) override {
      if (++questions == 1) {
        EXPECT_EQ(file->Close(), 0);  // which asks, too
      }
      return questions < 100;
    }
    HBFile* file = nullptr;
    int questions = 0;
  } closer;
  TreeFile file;
  closer.file = file.Get();
  HBPosition(file.Get(), KNull).Put(HBSerialKey<9>(1), "v", 1);
  Thread::CurrentThread()->SetTaskHandler(&closer);
  EXPECT_EQ(file->Cluster(), kErrorFileNotOpen);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
}

TEST(HBCompactTest, LaysOutPagesInKeyOrder) {
  TreeFile file;
  HBPosition root(file.Get(), KNull);
  std::string const value(300, 'v');
  for (int i = 1; i <= 6000; ++i) root.Put(HBSerialKey<9>(i * 7919 % 6007), value.data(), 300);
  ASSERT_EQ(file->Cluster(), 0);
  EXPECT_EQ(file->Verify(nullptr), 0);
  ASSERT_EQ(file->Close(), 0);
  std::ifstream stream(file.GetPath().StdioPath(), std::ios::binary);
  std::string const bytes{std::istreambuf_iterator<char>(stream), {}};
  int level = 255;
  for (std::size_t page = 1; page < bytes.size() / 4096; ++page) {
    unsigned char const* const header = reinterpret_cast<unsigned char const*>(bytes.data()) + page * 4096;
    ASSERT_LE(header[13], level);
    std::uint32_t const next = GetBig32(header + 8);
    if (page > 1 && next != 0) {
      ASSERT_EQ(next, page + 1);
    }
    level = header[13];
  }
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(HBPosition(file.Get(), KNull).Get(HBSerialKey<9>(6000)), HBPosition::kLeafNode);
}

// Nobody else writes it meanwhile, and all at once would need as much room beside it as it has itself. A copy that is made on the way is
// whole.
TEST(HBCompactTest, CompactsPausedFilesThatAreLargerThanWhatIsFree) {
  constexpr int kValues = 60000;
  struct SmallDisk : FileWatcher {  // for all but databases
    SmallDisk() { sWatcher = this; }
    ~SmallDisk() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
      constexpr std::int64_t kFree = 40 << 20;
      if (operation != kWrite || offset < kFree) return 0;
      std::filesystem::path const path("/proc/self/fd/" + std::to_string(descriptor));
      return std::filesystem::read_symlink(path).extension() == ".jkd12" ? 0 : ENOSPC;
    }
    void After(Operation, int) override {}
  };
  struct Copier : TaskHandler {
    explicit Copier(TreeFile const& file) : file(file), mirror(file.GetPath("mirror.jkd12")) {
      Thread::CurrentThread()->SetTaskHandler(this);
    }
    ~Copier() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task&) override {
      if (!file->DidFirstWrite() || std::exchange(hasBegun, true)) return true;
      EXPECT_EQ(mirror.CreateOpen(), 0);
      HBEngine& engine = *HBEngine::sEngine;
      EXPECT_EQ(engine.AddMirrorFile(file.Get(), &mirror), 0);
      engine.BeginMirroring();
      EXPECT_EQ(engine.BackupMirroredFile(file.Get(), false), 0);
      engine.EndMirroring();
      EXPECT_EQ(mirror.Close(), 0);
      return true;
    }
    TreeFile const& file;
    HBFile mirror;
    bool hasBegun = false;
  };
  for (bool const isOrdered : {true, false}) {
    TreeFile file;
    HBPosition lists[2];
    for (int i : {0, 1}) lists[i].SetAnchor(HBPosition(file.Get(), KNull), HBKey<2>(i + 5));
    std::string const value(800, 'v');
    for (int i = 1; i <= kValues; ++i) lists[i / 5 % 2].Put(HBSerialKey<9>(i), value.data(), 800);
    auto const isDeleted = [&](int i) { return !isOrdered && i % 5 < 3; };
    for (int i = 1; i <= kValues; ++i) {
      if (isDeleted(i)) lists[i / 5 % 2].Delete(HBSerialKey<9>(i));
    }
    ASSERT_EQ(file->Pause(), 0);
    Copier copier(file);
    {
      SmallDisk const disk;
      std::uint32_t freed = 0;
      EXPECT_EQ(isOrdered ? file->Cluster() : file->MergeBlocks(freed), 0);
    }
    EXPECT_TRUE(file->Resume());
    EXPECT_EQ(copier.mirror.Open(File::kPermissionReadWrite), 0);
    for (HBFile* const one : {file.Get(), &copier.mirror}) {
      SCOPED_TRACE(one == file.Get());
      EXPECT_EQ(one->Verify(nullptr), 0);
      for (int i = 1; i <= kValues; ++i) {
        HBPosition list(one, HBKey<2>(i / 5 % 2 + 5));
        ASSERT_EQ(list.NodeExists(HBSerialKey<9>(i)), !isDeleted(i)) << i;
      }
    }
  }
}

// There new pages take their room at once. That is no business of those who copy the file meanwhile.
TEST(HBCompactTest, PausedFilesStayAsTheyAreOnANearlyFullDisk) {
  TreeFile file;
  ASSERT_EQ(file->Pause(), 0);
  std::uint32_t const before = CountPages(*file);
  gIsDiskNearlyFull = true;
  FillAndDeleteNineTenths(file.Get());
  gIsDiskNearlyFull = false;
  EXPECT_FALSE(file->DidFirstWrite());
  EXPECT_EQ(CountPages(*file), before);
  EXPECT_TRUE(file->Resume());
  EXPECT_EQ(file->Flush(), 0);
  ExpectTenth(file.Get());
}

// Of a file at work, with a value under 1. Until EndMirroring it isn't finished.
void BeginMirror(TreeFile const& file, HBFile& mirror) {
  HBPosition(file.Get(), KNull).Put(HBSerialKey<9>(1), "value", 5);
  ASSERT_EQ(mirror.CreateOpen(), 0);
  ASSERT_EQ(HBEngine::sEngine->AddMirrorFile(file.Get(), &mirror), 0);
  HBEngine::sEngine->BeginMirroring();
  ASSERT_EQ(HBEngine::sEngine->BackupMirroredFile(file.Get(), false), 0);
}

TEST(HBCompactTest, MirrorsHaveNoRoomForPagesOfLater) {
  TreeFile file;
  HBFile mirror(file.GetPath("mirror.jkd12"));
  ASSERT_NO_FATAL_FAILURE(BeginMirror(file, mirror));
  ASSERT_EQ(file->SetPagedEOF(CountPages(*file) + 2, 4096), 0);  // as new pages do on a nearly full disk
  HBEngine::sEngine->EndMirroring();
  ASSERT_EQ(mirror.Close(), 0);
  HBFile copy(mirror.GetPath());
  copy.SetOpeningFlags(HBFile::kOpenForceVerify);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(HBPosition(&copy, KNull).Get(HBSerialKey<9>(1)), HBPosition::kLeafNode);
}

// A pass over hundreds of files takes its time.
TEST(HBCompactTest, AFileClosesWhileOthersAreFlushed) {
  struct Watch : FileWatcher {
    Watch(std::unique_ptr<HBFile>& oneFile, std::unique_ptr<HBFile>& otherFile)
        : one(oneFile), other(otherFile) {
      sWatcher = this;
    }
    ~Watch() override { WatchedCall::EndWatch(); }
    int Before(Operation, int descriptor, std::int64_t, std::size_t&) override {
      if (hasBegun.exchange(true)) return 0;
      std::string const first =
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
      bool const isOne = first.starts_with(one->GetPath().StdioPath());
      closing = std::async(std::launch::async, [this, isOne] { (isOne ? other : one).reset(); });
      isKept = closing.wait_for(std::chrono::minutes(1)) != std::future_status::ready;
      return 0;
    }
    void After(Operation, int) override {}
    std::unique_ptr<HBFile>& one;
    std::unique_ptr<HBFile>& other;
    std::atomic<bool> hasBegun{false};
    std::future<void> closing;
    bool isKept = true;
  };
  TreeFile const engine;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  cache.SetFlushDelay(1000);
  ASSERT_EQ(engine->Flush(), 0);
  std::unique_ptr<HBFile> files[2];
  for (std::unique_ptr<HBFile>& file : files) {
    file = std::make_unique<HBFile>(engine.GetPath(&file == files ? "one.jkd12" : "other.jkd12"));
    ASSERT_EQ(file->CreateOpen(), 0);
    HBPosition(file.get(), KNull).Put(HBSerialKey<9>(1), "value", 5);
  }
  Watch watch(files[0], files[1]);
  cache.FlushPages(0, true);
  ASSERT_TRUE(watch.hasBegun);
  EXPECT_FALSE(watch.isKept);
}

// It may be on a network.
TEST(HBCompactTest, OtherFilesFlushWithoutTheDiskOfAMirror) {
  struct Watch : FileWatcher {
    explicit Watch(HBFile& flushed) : file(flushed) {}
    ~Watch() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      if (operation != kWrite ||
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)) != mirror ||
          isWriting.exchange(true))
        return 0;
      flush = std::async(std::launch::async, [this] { return file.Flush(); });
      isKept = flush.wait_for(std::chrono::minutes(1)) != std::future_status::ready;
      return 0;
    }
    void After(Operation, int) override {}
    HBFile& file;
    std::string mirror;
    std::atomic<bool> isWriting{false};
    std::future<Error> flush;
    bool isKept = true;
  };
  TreeFile file;
  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
  HBFile other(file.GetPath("other.jkd12"));
  ASSERT_EQ(other.CreateOpen(), 0);
  HBFile mirror(file.GetPath("mirror.jkd12"));
  ASSERT_NO_FATAL_FAILURE(BeginMirror(file, mirror));
  HBPosition(file.Get(), KNull).Put(HBSerialKey<9>(2), "value", 5);
  HBPosition(&other, KNull).Put(HBSerialKey<9>(2), "value", 5);
  Watch watch(other);
  watch.mirror = mirror.GetPath().StdioPath();
  FileWatcher::sWatcher = &watch;
  HBEngine::sEngine->EndMirroring();
  ASSERT_TRUE(watch.isWriting);
  EXPECT_FALSE(watch.isKept);
  EXPECT_EQ(watch.flush.get(), 0);
  EXPECT_EQ(mirror.Close(), 0);
}

// Until its end it has pages of several moments, and a verification finds nothing wrong with half a commit.
TEST(HBCompactTest, AMirrorIsNoFileBeforeItsEnd) {
  TreeFile file;
  HBFile mirror(file.GetPath("mirror.jkd12"));
  ASSERT_NO_FATAL_FAILURE(BeginMirror(file, mirror));
  UniversalPath const left = file.GetPath("killed.jkd12");  // as a kill would leave it now
  std::filesystem::copy_file(mirror.GetPath().StdioPath(), left.StdioPath());
  HBEngine::sEngine->EndMirroring();
  ASSERT_EQ(mirror.Close(), 0);
  EXPECT_EQ(HBFile(left).Open(File::kPermissionReadWrite), kErrorNeedsRecovery);
  EXPECT_EQ(HBFile(mirror.GetPath()).Open(File::kPermissionReadWrite), 0);
}

// Its last page is stamped by the first flush after a rest, which may be the one that ends the copy.
TEST(HBCompactTest, MirrorsOfFilesThatBeginToChangeNeedNoVerification) {
  TreeFile file;
  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
  FillAndDeleteNineTenths(file.Get());
  HBFile mirror(file.GetPath("mirror.jkd12"));
  ASSERT_NO_FATAL_FAILURE(BeginMirror(file, mirror));
  ASSERT_EQ(file->PrepareForHibernation(), 0);
  HBPosition(file.Get(), KNull).Put(HBSerialKey<9>(1), "later", 5);
  HBEngine::sEngine->EndMirroring();
  ASSERT_EQ(mirror.Close(), 0);
  HBFile copy(mirror.GetPath());
  copy.SetOpeningFlags(HBFile::kOpenRetryOnVerify);
  EXPECT_EQ(copy.Open(File::kPermissionReadWrite), 0);
}

TEST(HBCompactTest, PausedFilesCanBeCopied) {
  TreeFile file;
  FillAndDeleteNineTenths(file.Get());
  ASSERT_EQ(file->Pause(), 0);
  HBPosition root(file.Get(), KNull);
  root.Put(HBSerialKey<9>(1), "later", 5);
  HBEngine::sEngine->GetCacheMgr()->FlushPages(0, true);  // as the engine does by itself
  EXPECT_EQ(file->Flush(), kErrorRetry);
  EXPECT_EQ(file->Verify(nullptr), kErrorRetry);
  EXPECT_TRUE(file->IsDirty());
  EXPECT_FALSE(file->DidFirstWrite());
  UniversalPath const path = file.GetPath("copy.jkd12");
  std::filesystem::copy_file(file.GetPath().StdioPath(), path.StdioPath());
  EXPECT_TRUE(file->Resume());
  EXPECT_TRUE(file->DidFirstWrite());

  HBFile copy(path);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  EXPECT_TRUE(copy.OpenedClean());
  ExpectTenth(&copy);
  EXPECT_EQ(copy.Close(), 0);
  ASSERT_EQ(file->Close(), 0);
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(HBPosition(file.Get(), KNull).Get(HBSerialKey<9>(1)), HBPosition::kLeafNode);
}

// Somebody pauses a file while a session that is about to sleep waits for it.
TEST(HBCompactThreadsTest, SessionsThatSleepEndNobodysPause) {
  TreeFile file;
  file->WriterGrab();
  std::atomic<pid_t> thread{0};
  std::thread sleeper([&] {
    thread = ::gettid();
    EXPECT_EQ(file->PrepareForHibernation(), 0);
  });
  EXPECT_TRUE(WaitUntilItWaits(thread));
  EXPECT_EQ(file->Pause(), 0);
  file->WriterRelease();
  sleeper.join();
  EXPECT_TRUE(file->IsFilePaused());
}

TEST(HBCompactThreadsTest, OthersWorkMeanwhile) {
  TreeFile file;
  FillAndDeleteNineTenths(file.Get());
  std::thread writer([&] {
    HBPosition root(file.Get(), KNull);
    for (int i = 1; i <= 5000; ++i) root.Put(HBSerialKey<9>(kCompactedValues + i), "new", 3);
  });
  std::uint32_t freed = 0;
  EXPECT_EQ(file->MergeBlocks(freed), 0);
  writer.join();
  ExpectTenth(file.Get());
  HBPosition root(file.Get(), KNull);
  for (int i = 1; i <= 5000; ++i) {
    ASSERT_EQ(root.Get(HBSerialKey<9>(kCompactedValues + i)), HBPosition::kLeafNode);
  }
}

}  // namespace
}  // namespace Velmar
