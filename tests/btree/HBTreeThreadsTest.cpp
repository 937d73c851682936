/*
 * Drives one engine and its cache from several threads at once and checks that trees, lists and
 * long values come out whole. RunThreads starts the workers and joins them, and some tests add a
 * writer thread of their own that an atomic flag links to the rest. Two tests put a FileWatcher in
 * front of the file calls to hold some of them up, as a disk that does not answer would. Where a
 * test has further files, its TreeFile is made before them and so goes after them, since its
 * destructor shuts the engine down.
 */
#include <gtest/gtest.h>

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <future>
#include <thread>

#include "../support/TestFolder.h"
#include "../support/WaitFor.h"
#include "HBBulkPosition.h"
#include "TreeFile.h"
#include "TreeModel.h"
#include "support/ByteBuffer.h"
#include "support/WatchedCall.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

constexpr int kThreads = 8;

// Hands each thread its index, 0 to 7, and returns once all have ended, so a caller may then read
// without a lock what they wrote.
template <class Work>
void RunThreads(Work const& work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
}

// Each thread changes a tree of its own, in one file or in one of several, while all of them share a cache
// that is too small and one more thread writes it out and checks the first file. Now and then the cache is large enough for a moment.
TEST(HBTreeThreadsTest, ChangeTheirTreesSideBySide) {
  for (bool const multithreadedAccess : {true, false}) {
    for (int const fileCount : {1, 4}) {
      SCOPED_TRACE(fileCount);
      TreeFile first(multithreadedAccess);
      std::vector<std::unique_ptr<HBFile>> others;
      std::vector<HBFile*> files{first.Get()};
      for (int i = 1; i < fileCount; ++i) {
        others.push_back(std::make_unique<HBFile>(first.GetPath(std::to_string(i))));
        ASSERT_EQ(others.back()->CreateOpen(), 0);
        files.push_back(others.back().get());
      }

      std::atomic<bool> done{false};
      std::thread writer([&] {
        HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
        std::uint32_t const usual = cache.GetCacheSize();
        for (int round = 0; !done; ++round) {
          // Rounds 0, 4, 8 and so on give the cache four times its usual size; the next one takes
          // it back while the workers go on changing pages.
          std::uint32_t const size = round % 4 == 0 ? 4 * usual : usual;
          EXPECT_EQ(cache.SetCacheSize(size), size);
          cache.FlushPages(0, true);
          EXPECT_EQ(first->Flush(), 0);
          EXPECT_EQ(first->Verify(nullptr), 0);
          std::this_thread::yield();
        }
      });
      // All models are there before the threads start: worker i then touches models[i] alone, and
      // the vector no longer moves its elements.
      std::vector<TreeModel> models;
      for (int i = 0; i < kThreads; ++i) models.emplace_back(i);
      RunThreads([&](int i) {
        // With four files, threads 0 and 4 share the first one, 1 and 5 the second, and so on; the
        // key i + 1 keeps their trees apart.
        HBPosition at(files[i % fileCount], HBKey<2>(i + 1));
        // Of each 500 changes the first 350 mostly put and the other 150 mostly delete, so a tree
        // grows and shrinks four times.
        for (int k = 0; k < 2000; ++k) models[i].ChangeAtRandom(at, 10000, k % 500 < 350);
      });
      done = true;
      writer.join();
      for (HBFile* const file : files) {
        EXPECT_EQ(file->Verify(nullptr), 0);
        EXPECT_EQ(file->Close(), 0);
        ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
      }
      for (int i = 0; i < kThreads; ++i)
        EXPECT_EQ(models[i].Compare(HBPosition(files[i % fileCount], HBKey<2>(i + 1))), "");
    }
  }
}

// As where commits wait for the disk, of which there is always one at work.
TEST(HBTreeThreadsTest, WhoForksFindsAMomentBetweenFlushes) {
  TreeFile const file;
  std::atomic<int> flushes{0};
  std::atomic<bool> done{false};
  // Thread 0 asks for the lock only after 100 flushes, when the others are well under way, and
  // they go on until it has had its turn.
  RunThreads([&](int i) {
    if (i != 0) {
      for (; !done; ++flushes) EXPECT_EQ(file->Flush(), 0);
      return;
    }
    while (flushes < 100) ::usleep(100);
    bool const isMine = HCacheMgr::GrabFlushLock();
    // Not an ASSERT, which would return before `done` is set and leave the flushing threads in
    // their loops.
    EXPECT_TRUE(isMine);
    if (isMine) HCacheMgr::ReleaseFlushLock();
    done = true;
  });
}

// Such as a network drive that is gone: its files wait, and what the cache has of them, and those that have changes in common with them, but
// nobody else.
TEST(HBTreeThreadsTest, ADiskThatStandsStillHoldsUpNoOther) {
  // Holds each call but reads on files in the folder of the first file until isBack is set, and
  // counts the writes to the other file. Before gets a descriptor and no name, so the path is
  // looked up through /proc.
  struct Disk : FileWatcher {
    Disk(HBFile const& file, HBFile const& other)
        : stands(std::filesystem::path(file.GetPath().StdioPath()).parent_path()),
          goesOn(other.GetPath().StdioPath()) {
      sWatcher = this;
    }
    ~Disk() override {
      // Comes first, since a call that is held in Before waits for this flag alone.
      isBack = true;
      WatchedCall::EndWatch();
    }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      std::string const path =
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
      // Counted once for each call and before it is held, so the test can wait for the moment when
      // a call has got stuck.
      if (operation != kRead && path.starts_with(stands)) ++waiting;
      while (operation != kRead && path.starts_with(stands) && !isBack) ::usleep(100);
      others += operation == kWrite && path.starts_with(goesOn);
      return 0;
    }
    void After(Operation, int) override {}
    std::string const stands, goesOn;
    std::atomic<int> waiting{0};
    std::atomic<bool> isBack{false};
    std::atomic<int> others{0};  // writes to the other disk
  };
  constexpr int kValues = 4000;  // more than the cache has room for
  std::string const text(1000, 'x');
  auto const put = [&](HBFile& file, int count) {
    HBPosition root(&file, KNull);
    for (int i = 1; i <= count; ++i) root.Put(HBInt32Key(i), text.data(), 1000);
  };
  TreeFile file;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  cache.SetFlushDelay(1000);
  // On Linux this folder is a file system in memory, which serves as the second disk. `other` and
  // `partner` lie there, `second` beside the first file.
  TestFolder const folder("/dev/shm");
  HBFile other(folder.Get("other")), partner(folder.Get("partner"));
  HBFile second(file.GetPath("second"));
  if (other.CreateOpen() != 0 || other.GetDisk() == file->GetDisk())
    GTEST_SKIP() << "there is one disk alone";
  for (HBFile* const each : {&partner, &second}) {
    ASSERT_EQ(each->CreateOpen(), 0);
    ASSERT_EQ(each->Flush(), 0);
  }
  put(other, kValues);
  ASSERT_EQ(other.Flush(), 0);
  // Not flushed here, so that there is something left to write when the disk stands still.
  put(*file, kValues / 4);
  // Declared outside the block: the destructor of a future from std::async waits for its thread,
  // and inside it would do so before ~Disk lets the held calls go.
  std::future<int> reading;
  {
    Disk disk(*file, other);
    cache.SetFlushDelay(0);
    ASSERT_TRUE(WaitFor([&] { return disk.waiting == 1 && cache.IsSlow(*file); }));
    {
      // One change spans both disks. It ends with this block, and the test goes on once a second
      // call is held.
      HBJointChange const change({&second, &partner});
      put(second, 1);
      put(partner, 1);
    }
    ASSERT_TRUE(WaitFor([&] { return disk.waiting >= 2; }));
    // Set back so that writes from before the next put do not count.
    disk.others = 0;
    put(other, 1);
    EXPECT_TRUE(WaitFor([&] { return disk.others != 0; }));
    // The put above replaced a value that was there, so 4000 are still to be found. They do not
    // fit into the cache, so pages have to be read while the first disk stands still.
    reading = std::async(std::launch::async, [&] {
      HBPosition all(&other, KNull);
      HBKey<255> key;
      int count = 0;
      while (all.GetNext(key) != HBPosition::kNoNode) ++count;
      return count;
    });
    EXPECT_EQ(reading.wait_for(std::chrono::seconds(90)), std::future_status::ready);
  }
  EXPECT_EQ(reading.get(), kValues);
  EXPECT_EQ(file->Verify(nullptr), 0);
}

// A change that fills the cache needs its room at once, though a flush on the same disk takes long.
TEST(HBTreeThreadsTest, NobodySeeksAgainAndAgainWhatASlowDiskHasLeft) {
  // Holds flushes alone, of whichever file, and lets reads and writes pass.
  struct Disk : FileWatcher {
    Disk() { sWatcher = this; }
    ~Disk() override {
      isBack = true;
      WatchedCall::EndWatch();
    }
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      while (operation == kFlush && !isBack) ::usleep(100);
      return 0;
    }
    void After(Operation, int) override {}
    std::atomic<bool> isBack{false};
  };
  constexpr int kValues = 6000;  // twice the cache
  std::string const text(1000, 'x');
  TreeFile file;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  HBPosition root(file.Get(), KNull);
  root.Put(HBInt32Key(0), "first", 5);
  ASSERT_EQ(file->Flush(), 0);
  HBFile other(file.GetPath("other.jkd12"));
  ASSERT_EQ(other.CreateOpen(), 0);
  Disk disk;
  HBPosition(&other, KNull).Put(HBInt32Key(0), "first", 5);
  // The flush that is held belongs to `other`, yet the first file counts as slow too, as both lie
  // in one folder.
  ASSERT_TRUE(WaitFor([&] { return cache.IsSlow(*file); }));
  cache.SetFlushDelay(1000);  // nobody looks at the disks again
  HBWholeChange change(file.Get());
  for (int i = 1; i <= kValues; ++i) root.Put(HBInt32Key(i), text.data(), 1000);
  // The flush is still held at this point, so the file has stopped counting as slow during the
  // puts and not because the disk came back.
  EXPECT_FALSE(cache.IsSlow(*file));
  // Set before End, as a flush that End had to wait for would otherwise be held for good.
  disk.isBack = true;
  EXPECT_EQ(change.End(), 0);
}

// All in one list: every number is handed out once, and readers meet whole values.
TEST(HBTreeThreadsTest, ShareOneList) {
  TreeFile file;
  constexpr int kEach = 1000;
  RunThreads([&](int i) {
    HBPosition at(file.Get(), HBKey<2>(1));
    HBPosition numbers(file.Get(), HBKey<2>(2));
    HBPosition walk(at);
    HBBulkPosition bulk;
    for (int k = 0; k < kEach; ++k) {
      HBSerialKey<9> number;
      number.GenerateSerialKey(numbers);
      // The length follows from the number: 299 gives 300 bytes, 300 gives 1. A reader can thus
      // check a value by its key, and none exceeds the 300 bytes of `read`. The letter is the
      // thread's own, so two letters in one value would mean a mixture.
      std::string const value(1 + number.GetValue() % 300, static_cast<char>('A' + i));
      at.Put(number, value.data(), static_cast<std::uint32_t>(value.size()));

      HBKey<255> key;
      char read[300];
      std::uint32_t size = 0;
      // Each 50th turn reads to the end in bulk; the other turns, and those where Grab fails, take
      // one step back instead.
      if (k % 50 == 0 && bulk.Grab(walk)) {
        while (bulk.GetNext(key, read, size, 300) != HBPosition::kNoNode) {
          ASSERT_EQ(size, 1 + key.GetSerialKeyValue() % 300);
          ASSERT_EQ(std::string(read, size), std::string(size, read[0]));
        }
        bulk.Release();
      } else if (walk.GetPrev(key, read, size, 300) != HBPosition::kNoNode) {
        ASSERT_EQ(size, 1 + key.GetSerialKeyValue() % 300);
      }
    }
  });
  HBPosition at(file.Get(), HBKey<2>(1));
  HBKey<255> key;
  // Counts along with the keys, which must run from 1 to 8 * 1000 = 8000 without a gap or a
  // repeat.
  std::uint64_t count = 0;
  while (at.GetNext(key) == HBPosition::kLeafNode) ASSERT_EQ(key.GetSerialKeyValue(), ++count);
  EXPECT_EQ(count, std::uint64_t{kThreads * kEach});
  EXPECT_EQ(file->Verify(nullptr), 0);
}

// Whoever has the file, as a flush does, meets the old value or the new one, and no part of either.
TEST(HBTreeThreadsTest, ReplaceLongValuesWhole) {
  TreeFile file;
  constexpr std::uint32_t kSizes[] = {1200, 60000};
  std::atomic<bool> done{false};
  std::thread writer([&] {
    HBPosition at(file.Get(), HBKey<2>(1));
    for (int i = 0; i < 150; ++i) {
      std::string const value(kSizes[i % 2], 'v');
      at.Put(HBKey<2>(1), value.data(), static_cast<std::uint32_t>(value.size()));
      at.Put(HBKey<2>(2), unistring::FromASCII(value.c_str()));
      at.Put(HBKey<2>(3), ByteBuffer(value.data(), value.size()));
    }
    done = true;
  });
  HBPosition at(file.Get(), HBKey<2>(1));
  while (!done) {
    // Taken anew in each round, so that the writer gets its turns in between. It covers the header
    // and the pieces together, which could otherwise come from two different values.
    FileLock const lock(file.Get());
    for (int key = 1; key <= 3; ++key) {
      HBPosition value;
      std::uint32_t length = 0;
      // Nothing to check until the writer has put this key for the first time.
      if (!value.GetAnchor(at, HBKey<2>(static_cast<unsigned char>(key)))) continue;
      unsigned char header[12] = {};
      value.Get(KBegin, header, length, sizeof header);
      length = GetBig32(header);
      EXPECT_TRUE(length == kSizes[0] || length == kSizes[1]) << key << ": " << length;
      std::uint32_t stored = 0;
      // Adds up the pieces without the header: where the header says 60000, they must come to
      // 60000 bytes.
      value.VisitChildren([&](HBAbstractKey const& piece, HBPosition::NodeState, std::string_view bytes) {
        if (!(piece == KBegin)) stored += static_cast<std::uint32_t>(bytes.size());
      });
      EXPECT_EQ(stored, length) << key;
    }
  }
  writer.join();
}

}  // namespace
}  // namespace Velmar
