#include <array>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <functional>
#include <map>
#include <thread>

#include "../support/FileFaults.h"
#include "../support/TestFolder.h"
#include "../support/WaitFor.h"
#include "TreeFile.h"
#include "support/Digits.h"
#include "support/Directory.h"
#include "support/LockOrder.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

// Files that have the same numbers, since each change brings one to all of them.
class JointFiles {
public:
  explicit JointFiles(std::string const& name = ".jkd12", bool haveOneLock = false)
      : mTree(!haveOneLock), mName(name) {
    HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
    for (std::size_t i = 0; i < mFiles.size(); ++i) {
      UniversalPath const path = GetPath(i);
      std::filesystem::create_directories(std::filesystem::path(path.StdioPath()).parent_path());
      mFiles[i] = std::make_unique<HBFile>(path);
      EXPECT_EQ(mFiles[i]->CreateOpen(), 0);
    }
  }
  HBFile& operator[](std::size_t i) const { return *mFiles[i]; }
  HBFile& GetAnother() const { return *mTree; }  // that is not changed with them
  std::string const& GetFolder() const { return mTree.GetFolder(); }
  void Put(
      std::uint32_t number, std::function<void()> const& meanwhile = [] {}) {
    HBJointChange const change({mFiles[0].get(), mFiles[1].get(), mFiles[2].get()});
    meanwhile();
    if (std::any_of(mFiles.begin(), mFiles.end(), [](auto const& file) { return !file->IsOpen(); }))
      return;  // like a commit
    for (auto const& file : mFiles)
      HBPosition(file.get(), KNull).Put(HBInt32Key(number), kValue, sizeof kValue);
  }
  // All of them, once they are closed.
  void MoveTo(std::string const& folder) {
    std::filesystem::rename(mTree.GetPath(mFolder).StdioPath(), mTree.GetPath(folder).StdioPath());
    mFolder = folder;
    for (std::size_t i = 0; i < mFiles.size(); ++i) mFiles[i] = std::make_unique<HBFile>(GetPath(i));
  }
  // One of them gets another name, and a new file has its own.
  void Replace(std::size_t i) {
    UniversalPath const path = GetPath(i);
    UniversalPath former = path;
    former.SetName(u"former.jkd12");
    std::filesystem::rename(path.StdioPath(), former.StdioPath());
    HBFile another(path);
    EXPECT_EQ(another.CreateOpen(), 0);
    EXPECT_EQ(another.Close(), 0);
    mFiles[i] = std::make_unique<HBFile>(former);
  }
  // With its journal. The one that the flush begins with commits for it.
  void MoveAway(std::size_t i) {
    UniversalPath const path = GetPath(i);
    UniversalPath const away = mTree.GetPath("away/" + std::to_string(i) + mName);
    std::filesystem::create_directories(std::filesystem::path(away.StdioPath()).parent_path());
    for (std::string const end : {"", ".flush"}) {
      std::string const from = path.StdioPath() + end;
      if (std::filesystem::exists(from)) std::filesystem::rename(from, away.StdioPath() + end);
    }
    mFiles[i] = std::make_unique<HBFile>(away);
  }
  // That tells one which waits for others, and is away, that all of them have committed. Not valid for any other.
  UniversalPath GetNoteFor(std::size_t i) const {
    using namespace FlushJournalFile;
    UniversalPath path = GetPath(i);
    path.SetName(path.GetName() + u".flush");
    File journal(path);
    Head head;
    unsigned char number[8];
    if (journal.Open(File::kPermissionRead) != 0 || ReadHead(journal, head) != 0 || head.state != kWaits)
      return {};
    std::uint32_t const block = head.tableAt + CountTableBlocks(head.count);
    EXPECT_TRUE(ReadWhole(journal, number, sizeof number, std::int64_t{kBlock} * block + 16));
    return Directory::GetLastingDirectory().MakeUniversalPath(ToDigits(GetBig64(number)) + u".committed");
  }
  // Those that wait for others are in use for a moment, as by somebody who opens one of these.
  std::thread UseWaitingJournals() const {
    std::vector<std::unique_ptr<File>> used;
    for (std::size_t i = 0; i < mFiles.size(); ++i) {
      UniversalPath path = GetPath(i);
      path.SetName(path.GetName() + u".flush");
      auto journal = std::make_unique<File>(path);
      FlushJournalFile::Head head;
      if (journal->Open(File::kPermissionReadWrite) == 0 && FlushJournalFile::ReadHead(*journal, head) == 0 &&
          head.state == FlushJournalFile::kWaits)
        used.push_back(std::move(journal));
    }
    return std::thread(
        [used = std::move(used)] { std::this_thread::sleep_for(std::chrono::milliseconds(20)); });
  }
  void Close() {
    for (auto const& file : mFiles) static_cast<void>(file->Close());
  }
  // How many they have; -1 when they differ.
  int OpenAndCount(std::size_t first) {
    std::array<std::string, 3> texts;
    for (std::size_t i = first; i < first + 3; ++i) {
      HBFile& file = *mFiles[i % 3];
      if (file.Open(File::kPermissionReadWrite) != 0 || file.Verify(nullptr) != 0) return -2;
      texts[i % 3] = Show(HBPosition(&file, KNull));
    }
    return texts[0] == texts[1] && texts[1] == texts[2]
               ? static_cast<int>(std::count(texts[0].begin(), texts[0].end(), '='))
               : -1;
  }

private:
  UniversalPath GetPath(std::size_t i) const {
    return mTree.GetPath(mFolder + "/" + std::to_string(i) + mName);
  }

  static constexpr char kValue[200] = {};
  TreeFile mTree;
  std::string const mName;
  std::string mFolder = "files";
  std::array<std::unique_ptr<HBFile>, 3> mFiles;
};

// Breaks off the flush of a second change at each moment in turn, until it answers that there was none.
void ExpectAllOrNoneAtEach(char const* what, std::function<bool(JointFiles&, int at)> const& breakOff) {
  bool isReached = true;
  for (int at = 1; isReached; ++at) {
    SCOPED_TRACE(testing::Message() << what << " " << at);
    JointFiles files;
    files.Put(1);
    ASSERT_EQ(files[0].Flush(), 0);
    isReached = breakOff(files, at);
    EXPECT_GE(files.OpenAndCount(static_cast<std::size_t>(at)), 1);
  }
}

// At each write and each sync of the flush in turn. What only fails once takes nothing away.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhateverTheirDiskDoes) {
  for (int const error : {0, EIO, ENOSPC}) {
    for (auto const operation : {FileFaults::kWrite, FileFaults::kFlush}) {
      bool isReached = true;
      for (int at = 1; isReached; ++at) {
        SCOPED_TRACE(testing::Message()
                     << (error ? "error " : "power cut ") << error << " at " << operation << " " << at);
        JointFiles files;
        files.Put(1);
        ASSERT_EQ(files[0].Flush(), 0);
        {
          FileFaults faults;
          if (error == 0) {
            faults.CutPowerAt(operation, at, static_cast<std::uint64_t>(at) % 4);
          } else {
            faults.Fail(operation, at, error);
          }
          files.Put(2);
          static_cast<void>(files[1].Flush());
          isReached = faults.GetCount(operation) >= at;
          if (error == 0 && !isReached) faults.CutPower();
          files.Close();
        }
        int const count = files.OpenAndCount(static_cast<std::size_t>(at));
        EXPECT_TRUE(count == 2 || (error == 0 && isReached && count == 1)) << count;
      }
    }
  }
}

// A power cut amid the sync that commits leaves any part of that journal, and the others are ready by then.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhateverTheLastSyncHasLeft) {
  constexpr int kFiles = 3;
  constexpr std::uint32_t kChanges = 60;  // several pages in each
  for (std::uint64_t seed = 1; seed <= 30; ++seed) {
    SCOPED_TRACE(seed);
    JointFiles files;
    files.Put(0);
    ASSERT_EQ(files[0].Flush(), 0);
    {
      FileFaults faults;
      for (std::uint32_t i = 1; i < kChanges; ++i) files.Put(i);
      faults.CutPowerAt(FileFaults::kFlush, kFiles, seed);
      static_cast<void>(files[1].Flush());
      files.Close();
    }
    int const count = files.OpenAndCount(seed % kFiles);
    EXPECT_TRUE(count == 1 || count == static_cast<int>(kChanges)) << count;
  }
}

// Several syncs in a row fail, and one of them can't even begin.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhenTheirDiskIsGoneForAWhile) {
  for (int const failures : {3, 11, 100}) {
    bool isReached = true;
    for (int at = 1; isReached; ++at) {
      SCOPED_TRACE(testing::Message() << failures << " from " << at);
      JointFiles files;
      files.Put(1);
      files.Close();
      ASSERT_EQ(files.OpenAndCount(0), 1);
      {
        FileFaults faults;
        for (int i = 0; i < failures; ++i) faults.Fail(FileFaults::kFlush, at + i, EIO);
        files.Put(2);
        static_cast<void>(files[1].Flush());
        isReached = faults.GetCount(FileFaults::kFlush) >= at;
        faults.CutPower();
        files.Close();
      }
      EXPECT_GE(files.OpenAndCount(static_cast<std::size_t>(at)), 1);
    }
  }
}

// The first one has committed for all by then.
TEST(HBJointChangeThreadsTest, AllFilesHaveItWhenOneCannotSaySo) {
  struct NoMark : FileFaults {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      bool const isMark = operation == kWrite && offset == FlushJournalFile::kStateAt && size == 4;
      return isMark && left-- > 0 ? EIO : FileFaults::Before(operation, descriptor, offset, size);
    }
    int left = 2;  // it is tried twice
  };
  JointFiles files;
  files.Put(1);
  ASSERT_EQ(files[0].Flush(), 0);
  {
    NoMark disk;
    files.Put(2);
    static_cast<void>(files[1].Flush());
    EXPECT_LE(disk.left, 0);
    files.Close();
  }
  EXPECT_EQ(files.OpenAndCount(0), 2);
}

// Amid a second change, which all have in common. False when its flush has fewer writes than `at`.
bool FlushSecond(JointFiles& files, FileFaults& faults, int at) {
  files.Put(2);
  static_cast<void>(files[1].Flush());
  bool const isReached = faults.GetCount(FileFaults::kWrite) >= at;
  files.Close();
  return isReached;
}

bool CutPowerAtWrite(JointFiles& files, int at) {
  FileFaults faults;
  faults.CutPowerAt(FileFaults::kWrite, at);
  return FlushSecond(files, faults, at);
}

// The others are opened without it, and it comes later.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhenSomebodyMovesOneAway) {
  bool isReached = true;
  for (int at = 1; isReached; ++at) {
    for (std::size_t const away : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << away << " is away, power cut at write " << at);
      JointFiles files(at % 2 ? ".jkd12" : "/Data.jkd12");  // each in its folder, under one name
      files.Put(1);
      ASSERT_EQ(files[0].Flush(), 0);
      isReached = CutPowerAtWrite(files, at);
      UniversalPath const note = files.GetNoteFor(away);
      files.MoveAway(away);
      int const count = files.OpenAndCount(away + 1);
      EXPECT_TRUE(count == 2 || (isReached && count == 1)) << count;
      EXPECT_FALSE(note.IsValid() && note.Exists());
    }
  }
}

TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhereverTheyAre) {
  struct Case {
    char const* what;
    std::string name;
    bool areMoved;
    bool areOpenedByOthers;
    bool isOneReplaced;
    bool haveOneLock = false;
  };
  std::string deep;
  for (int i = 0; i < 6; ++i) deep += "/" + std::string(230, 'x');
  for (Case const& each : {Case{"with long paths", deep + "/Data.jkd12", false, false, false},
                           {"moved", "/Data.jkd12", true, false, false},
                           {"in use", ".jkd12", false, true, false},
                           {"replaced", ".jkd12", false, false, true},
                           {"with one lock", ".jkd12", false, false, false, true}}) {
    bool isReached = true;
    for (int at = 1; isReached; ++at) {
      SCOPED_TRACE(testing::Message() << each.what << ", power cut at write " << at);
      JointFiles files(each.name, each.haveOneLock);
      files.Put(1);
      ASSERT_EQ(files[0].Flush(), 0);
      isReached = CutPowerAtWrite(files, at);
      if (each.areMoved) files.MoveTo("others");
      if (each.isOneReplaced) files.Replace(static_cast<std::size_t>(at + 2) % 3);  // that is opened last
      std::thread other;
      if (each.areOpenedByOthers) other = files.UseWaitingJournals();
      int const count = files.OpenAndCount(static_cast<std::size_t>(at));
      EXPECT_TRUE(count == 2 || (isReached && count == 1)) << count;
      if (other.joinable()) other.join();
    }
  }
}

// Somebody flushes one file while they are changed together for the first time, and another one of them is busy for a while behind that.
TEST(HBJointChangeThreadsTest, WhoeverHasWaitedForTheirFirstChangeFlushesAllOfThem) {
  JointFiles files;
  std::atomic<pid_t> thread{0};
  std::atomic<bool> isFlushed{false};
  std::thread flusher;
  {
    FileFaults faults;
    files[1].WriterGrab();
    files.Put(1, [&] {
      flusher = std::thread([&] {
        thread = ::gettid();
        EXPECT_EQ(files[0].Flush(), 0);
        isFlushed = true;
      });
      EXPECT_TRUE(WaitUntilItWaits(thread));
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_FALSE(isFlushed);
    files[1].WriterRelease();
    flusher.join();
    faults.CutPower();
    files.Close();
  }
  EXPECT_EQ(files.OpenAndCount(0), 1);
}

TEST(HBJointChangeThreadsTest, WhoeverSleepsOrVerifiesOneLeavesAllOfThemOnTheDisk) {
  for (bool const verifies : {false, true}) {
    SCOPED_TRACE(verifies);
    JointFiles files;
    {
      FileFaults faults;
      files.Put(1);
      std::atomic<bool> isBusy{false};
      std::thread other([&] {
        files[1].WriterGrab();
        isBusy = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        files[1].WriterRelease();
      });
      EXPECT_TRUE(WaitFor([&] { return isBusy.load(); }));
      EXPECT_EQ(verifies ? files[0].Verify(nullptr) : files[0].PrepareForHibernation(), 0);
      faults.CutPower();
      other.join();
      files.Close();
    }
    EXPECT_EQ(files.OpenAndCount(0), 1);
  }
}

TEST(HBJointChangeThreadsTest, WhoeverHasOneLockedPausesItWithAllOfThemOnTheDisk) {
  for (auto const rest : {&HBFile::Pause, &HBFile::PrepareForHibernation}) {
    JointFiles files;
    {
      FileFaults faults;
      files.Put(1);
      files[0].WriterGrab();
      EXPECT_EQ((files[0].*rest)(), 0);
      files[0].WriterRelease();
      faults.CutPower();
      files.Close();
    }
    EXPECT_EQ(files.OpenAndCount(0), 1);
  }
}

// Others go on to change them together, and one of these is busy for longer than anybody waits who has another.
TEST(HBJointChangeThreadsTest, WhoeverPausesOrClosesOneLeavesAllOfThemOnTheDisk) {
  for (bool const closes : {false, true}) {
    SCOPED_TRACE(closes);
    JointFiles files;
    {
      FileFaults faults;
      std::atomic<bool> isOver{false};
      std::atomic<std::uint32_t> changes{0};
      std::thread changer([&] {
        for (; !isOver; std::this_thread::sleep_for(std::chrono::milliseconds(2))) files.Put(changes++);
      });
      std::thread user([&] {
        while (!isOver) {
          files[1].WriterGrab();
          std::this_thread::sleep_for(std::chrono::milliseconds(40));
          files[1].WriterRelease();
          std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
      });
      EXPECT_TRUE(WaitFor([&] { return changes > 3; }));
      EXPECT_EQ(closes ? files[0].Close() : files[0].Pause(), 0);
      faults.CutPower();
      isOver = true;
      changer.join();
      user.join();
      files.Close();
    }
    EXPECT_GE(files.OpenAndCount(0), 1);
  }
}

// Also when its journal has got changes amid the pause.
TEST(HBJointChangeThreadsTest, WhoeverResumesOneOrSleepsAmidItsPauseLeavesAllOfThemOnTheDisk) {
  for (bool const sleeps : {false, true}) {
    SCOPED_TRACE(sleeps);
    JointFiles files;
    files.Put(1);
    {
      FileFaults faults;
      ASSERT_EQ(files[0].Pause(), 0);
      files.Put(2);
      EXPECT_EQ(files[0].Flush(), kErrorRetry);
      files.Put(3);
      if (sleeps) {
        EXPECT_EQ(files[0].PrepareForHibernation(), 0);
      } else {
        files[0].Resume();
      }
      faults.CutPower();
      files.Close();
    }
    EXPECT_EQ(files.OpenAndCount(0), 3);
  }
}

// The journals of those that are paused have what the others have on the disk, also once they go on.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhileSomeArePaused) {
  for (auto const& [paused, operation] :
       {std::pair(std::size_t{1}, FileFaults::kWrite), std::pair(std::size_t{1}, FileFaults::kFlush),
        std::pair(std::size_t{3}, FileFaults::kWrite)}) {
    bool isReached = true;
    for (int at = 1; isReached; ++at) {
      SCOPED_TRACE(testing::Message() << paused << " paused, power cut at " << operation << " " << at);
      JointFiles files;
      files.Put(1);
      for (std::size_t i = 0; i < paused; ++i) ASSERT_EQ(files[i].Pause(), 0);
      files.Put(2);
      EXPECT_EQ(files[2].Flush(), paused == 3 ? kErrorRetry : 0);
      {
        FileFaults faults;
        faults.CutPowerAt(operation, at);
        files.Put(3);
        static_cast<void>(files[static_cast<std::size_t>(at) % 3].Flush());
        files[0].Resume();
        isReached = faults.IsPowerOff();
        if (!isReached) faults.CutPower();
        files.Close();
      }
      int const count = files.OpenAndCount(static_cast<std::size_t>(at));
      EXPECT_TRUE(isReached ? count >= 2 : count == 3) << count;
    }
  }
}

// Its journal fails for a moment, and a power cut comes before the next flush.
TEST(HBJointChangeThreadsTest, WhatAPausedOneCantKeepWaitsInAllOfThem) {
  bool isReached = true;
  for (int at = 1; isReached; ++at) {
    SCOPED_TRACE(at);
    JointFiles files;
    files.Put(1);
    ASSERT_EQ(files[0].Pause(), 0);
    {
      FileFaults faults;
      faults.Fail(FileFaults::kWrite, at, EIO);
      files.Put(2);
      static_cast<void>(files[1].Flush());
      isReached = faults.GetCount(FileFaults::kWrite) >= at;
      faults.CutPower();
      files.Close();
    }
    EXPECT_GE(files.OpenAndCount(static_cast<std::size_t>(at)), 1);
  }
}

// Whoever copies from a file to another one has both, and can wait for no third.
TEST(HBJointChangeThreadsTest, AFullCacheTakesNoneToTheDiskWithoutTheOthers) {
  JointFiles files;
  files.Put(0);
  ASSERT_EQ(files[0].Flush(), 0);
  {
    FileFaults faults;
    files.Put(1);
    files.GetAnother().WriterGrab();
    char const value[1000] = {};
    for (std::uint32_t i = 2; i < 5000; ++i)
      HBPosition(&files[0], KNull).Put(HBInt32Key(i), value, sizeof value);
    files.GetAnother().WriterRelease();
    faults.CutPower();
    files.Close();
  }
  EXPECT_EQ(files.OpenAndCount(0), 1);
}

constexpr std::size_t kAll = 3;

// For one of them, or for all.
struct NoRoomToGrow : FileFaults {
  NoRoomToGrow(JointFiles const& files, std::size_t which) {
    for (std::size_t i = 0; i < kAll; ++i) {
      struct stat file;
      EXPECT_EQ(::stat(files[i].GetPath().StdioPath().c_str(), &file), 0);
      if (which == i || which == kAll) full[file.st_ino] = file.st_size;
    }
  }
  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
    struct stat file;
    auto const found = ::fstat(descriptor, &file) == 0 ? full.find(file.st_ino) : full.end();
    bool const isFull = operation == kWrite && found != full.end() &&
                        offset + static_cast<std::int64_t>(size) > found->second;
    return isFull ? ENOSPC : FileFaults::Before(operation, descriptor, offset, size);
  }
  std::map<ino_t, std::int64_t> full;
};

// The disk is full, and one of them has to grow, or all of them, perhaps for days.
TEST(HBJointChangeThreadsTest, WhatOneHasNoRoomForWaitsInAllOfThem) {
  constexpr std::uint32_t kChanges = 100;
  enum End { kHasRoom, kPowerCut, kPowerCutBehindItsClose };
  for (End const end : {kHasRoom, kPowerCut, kPowerCutBehindItsClose}) {
    for (std::size_t full = 0; full <= kAll; ++full) {
      SCOPED_TRACE(testing::Message() << "no room for " << full << ", end " << end);
      JointFiles files;
      HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
      files.Put(0);
      ASSERT_EQ(files[0].Flush(), 0);
      {
        NoRoomToGrow disk(files, full);
        for (std::uint32_t i = 1; i < kChanges; ++i) files.Put(i);
        for (std::size_t i = 0; i < 3; ++i) {
          EXPECT_EQ(files[i].Flush(), kErrorDiskFull);
          EXPECT_FALSE(cache.TakeRoomToFlush(files[i], 1));
        }
        if (end == kPowerCutBehindItsClose) {
          EXPECT_EQ(files[full % 3].Close(), kErrorDiskFull);
          // It has lost nothing, whatever else is done to them.
          HBJointChange({&files[0], &files[1], &files[2]});
          EXPECT_EQ(files[(full + 1) % 3].Flush(), full == kAll ? kErrorDiskFull : 0);
        }
        if (end != kHasRoom) {
          disk.CutPower();
          files.Close();
        }
      }
      if (end == kHasRoom) {
        EXPECT_TRUE(cache.TakeRoomToFlush(files[1], 1));  // at once
        files.Close();
      }
      EXPECT_EQ(files.OpenAndCount(0), static_cast<int>(kChanges));
    }
  }
}

// A program ends by exit() while another one is paused, and not even the journal has room.
TEST(HBJointChangeThreadsTest, WhatOneHasNoRoomForAtAnExitTheNextOpeningOfAllFinds) {
  constexpr std::uint32_t kChanges = 100;
  for (std::size_t i = 0; i < 6; ++i) {  // whichever is flushed first
    std::size_t const paused = i / 2;
    std::size_t const full = (paused + 1 + i % 2) % 3;
    SCOPED_TRACE(testing::Message() << "no room for " << full << ", paused " << paused);
    JointFiles files;
    files.Put(0);
    ASSERT_EQ(files[0].Flush(), 0);
    ASSERT_EQ(files[paused].Pause(), 0);
    {
      NoRoomToGrow disk(files, full);
      struct stat journal;
      ASSERT_EQ(::stat((files[full].GetPath().StdioPath() + ".flush").c_str(), &journal), 0);
      disk.full[journal.st_ino] = HPage::kBlockSize;
      for (std::uint32_t number = 1; number < kChanges; ++number) files.Put(number);
      HBEngine::sEngine->GetCacheMgr()->FlushAtExit(false);
      disk.Fail(FileFaults::kWrite, 1, EIO, true);
      files.Close();
    }
    EXPECT_EQ(files.OpenAndCount(0), static_cast<int>(kChanges));
  }
}

// They stay in their journals, one of which fails for a moment.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhenAJournalFailsWithoutRoomToGrow) {
  bool isReached = true;
  for (int at = 1; isReached; ++at) {
    SCOPED_TRACE(at);
    JointFiles files;
    files.Put(0);
    ASSERT_EQ(files[0].Flush(), 0);
    {
      NoRoomToGrow disk(files, 0);
      for (std::uint32_t i = 1; i < 40; ++i) files.Put(i);
      for (int i = 0; i < 2; ++i) disk.Fail(FileFaults::kWrite, at + i, EIO);
      static_cast<void>(files[1].Flush());
      isReached = disk.GetCount(FileFaults::kWrite) >= at;
      disk.CutPower();
      files.Close();
    }
    EXPECT_GE(files.OpenAndCount(static_cast<std::size_t>(at)), 1);
  }
}

// One finds no room beside it, and where it goes instead nothing can be synced.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhenAFullDiskDiesAtAnExit) {
  bool isReached = true;
  for (int at = 1; isReached; ++at) {
    SCOPED_TRACE(at);
    JointFiles files;
    files.Put(0);
    ASSERT_EQ(files[0].Flush(), 0);
    {
      FileFaults disk;
      files.Put(1);
      disk.Fail(FileFaults::kWrite, 5, ENOSPC);
      disk.Fail(FileFaults::kFlush, 2, EIO);
      disk.Fail(FileFaults::kWrite, at, EIO, true);
      HBEngine::sEngine->GetCacheMgr()->FlushAtExit(false);
      isReached = disk.GetCount(FileFaults::kWrite) >= at;
      files.Close();
    }
    EXPECT_GE(files.OpenAndCount(static_cast<std::size_t>(at)), 1);
  }
}

// Each leaves its last flush to the next opening, and somebody goes on to change them before that.
TEST(HBJointChangeThreadsTest, WhoeverChangesThemAtAnExitWithoutRoomDoesSoInAllOfThem) {
  struct Changes : NoRoomToGrow {
    Changes(JointFiles& files, std::size_t full) : NoRoomToGrow(files, full), files(files) {}
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      int const error = NoRoomToGrow::Before(operation, descriptor, offset, size);
      if (error == ENOSPC && !LockOrder::HasFile()) files.Put(next++);
      return error;
    }
    JointFiles& files;
    std::uint32_t next = 100;
  };
  for (std::size_t full = 0; full < kAll; ++full) {
    SCOPED_TRACE(full);
    JointFiles files;
    files.Put(0);
    ASSERT_EQ(files[0].Flush(), 0);
    {
      Changes disk(files, full);
      for (std::uint32_t i = 1; i < 100; ++i) files.Put(i);
      HBEngine::sEngine->GetCacheMgr()->FlushAtExit(false);
      EXPECT_GT(disk.next, 100u);
      disk.Fail(FileFaults::kWrite, 1, EIO, true);
      files.Close();
    }
    EXPECT_GT(files.OpenAndCount(0), 100);
  }
}

// They get room again after one of them was closed without, and whatever cuts that off, they keep what the closed one has.
TEST(HBJointChangeThreadsTest, WhatWaitsForRoomStaysUntilAllOfThemHaveMore) {
  constexpr std::uint32_t kChanges = 100;
  bool isReached = true;
  for (int at = 1; isReached; ++at) {
    SCOPED_TRACE(testing::Message() << "power cut at write " << at);
    JointFiles files;
    files.Put(0);
    ASSERT_EQ(files[0].Flush(), 0);
    {
      NoRoomToGrow disk(files, kAll);
      for (std::uint32_t i = 1; i < kChanges; ++i) files.Put(i);
      EXPECT_EQ(files[0].Close(), kErrorDiskFull);
      disk.full.clear();
      disk.CutPowerAt(FileFaults::kWrite, at);
      static_cast<void>(files[1].Flush());
      isReached = disk.IsPowerOff();
      if (!isReached) disk.CutPower();
      files.Close();
    }
    EXPECT_EQ(files.OpenAndCount(static_cast<std::size_t>(at)), static_cast<int>(kChanges));
  }
}

// He was to have all of them at once. The one that was closed has left its part to the next opening.
TEST(HBJointChangeThreadsTest, WhoeverWaitsForOneThatIsClosedOnAFullDiskLosesNothing) {
  struct NoRoom : FileFaults {
    explicit NoRoom(JointFiles& files) : files(files) {
      EXPECT_EQ(::stat(files[0].GetPath().StdioPath().c_str(), &full), 0);
    }
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      struct stat file;
      bool const grows = operation == kWrite && offset + static_cast<std::int64_t>(size) > full.st_size;
      if (!grows || ::fstat(descriptor, &file) != 0 || file.st_ino != full.st_ino)
        return FileFaults::Before(operation, descriptor, offset, size);
      if (files[0].GetHBAMLock().IsMine() && !flusher.joinable()) {
        flusher = std::thread([this] {
          thread = ::gettid();
          EXPECT_EQ(files[1].Flush(), 0);
        });
        EXPECT_TRUE(WaitUntilItWaits(thread));
      }
      return ENOSPC;
    }
    JointFiles& files;
    struct stat full;
    std::atomic<pid_t> thread{0};
    std::thread flusher;
  };
  constexpr std::uint32_t kChanges = 100;
  JointFiles files;
  files.Put(0);
  ASSERT_EQ(files[0].Flush(), 0);
  {
    NoRoom disk(files);
    for (std::uint32_t i = 1; i < kChanges; ++i) files.Put(i);
    EXPECT_EQ(files[0].Close(), kErrorDiskFull);
    ASSERT_TRUE(disk.flusher.joinable());
    disk.flusher.join();
  }
  files.Close();
  EXPECT_EQ(files.OpenAndCount(0), static_cast<int>(kChanges));
}

// Some file systems want room even for what takes the place of something else. Then each file finds it elsewhere.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhenOnlyAnotherDiskHasRoom) {
  struct NoRoom : FileFaults {
    NoRoom(std::string const& folder, int writes) : folder(folder), left(writes) {}
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      std::error_code none;
      auto const path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), none);
      bool const isHere = operation == kWrite && path.string().starts_with(folder);
      if (isHere && left > 0) --left;
      return isHere && left == 0 ? ENOSPC : FileFaults::Before(operation, descriptor, offset, size);
    }
    std::string const folder;
    int left;
  };
  ExpectAllOrNoneAtEach("full at write", [](JointFiles& files, int at) {
    NoRoom disk(files.GetFolder(), at);
    files.Put(2);
    static_cast<void>(files[1].Flush());
    bool const isReached = disk.left == 0;
    disk.CutPower();
    files.Close();
    return isReached;
  });
}

// It has said there that it is committed, but neither that nor a new journal gets to the disk. Then the process is killed.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhenTheFirstOneHasToGoElsewhere) {
  ExpectAllOrNoneAtEach("killed at write", [](JointFiles& files, int at) {
    FileFaults faults;
    for (int const sync : {3, 4}) faults.Fail(FileFaults::kFlush, sync, EIO);
    faults.Fail(FileFaults::kWrite, at, EIO, true);
    return FlushSecond(files, faults, at);
  });
}

// The journal of one has failed for a moment and went to another disk. Then all disks fail for good, while the first one commits for all.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhenTheFirstOneCannotTakeItBack) {
  struct Dying : FileFaults {
    explicit Dying(int syncs) : left(syncs) {}
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      if (operation == kFlush && left > 0) --left;
      return left == 0 ? EIO : FileFaults::Before(operation, descriptor, offset, size);
    }
    int left;
  };
  ExpectAllOrNoneAtEach("dead from sync", [](JointFiles& files, int at) {
    Dying disks(at);
    disks.Fail(FileFaults::kWrite, 2, EIO);
    files.Put(2);
    static_cast<void>(files[1].Flush());
    bool const isReached = disks.left == 0;
    files.Close();
    return isReached;
  });
}

// Its journal fails while it is about to lose the mark of a clean close, and the power goes before the disk has that.
TEST(HBJointChangeThreadsTest, WhatAPausedOneHasCommittedStaysWhenItsJournalFailsAsItGoesOn) {
  for (auto const operation : {FileFaults::kWrite, FileFaults::kFlush}) {
    bool isReached = true;
    for (int at = operation == FileFaults::kFlush ? 2 : 1; isReached; ++at) {
      SCOPED_TRACE(testing::Message() << operation << " fails, power cut at sync " << at);
      JointFiles files;
      files.Put(1);
      ASSERT_EQ(files[0].Pause(), 0);
      files.Put(2);
      ASSERT_EQ(files[1].Flush(), 0);
      {
        FileFaults faults;
        faults.Fail(operation, 1, EIO);
        faults.CutPowerAt(FileFaults::kFlush, at);
        files[0].Resume();
        static_cast<void>(files[0].Flush());
        isReached = faults.IsPowerOff();
        files.Close();
      }
      EXPECT_EQ(files.OpenAndCount(0), 2);
    }
  }
}

// All syncs fail from now on, though writes succeed, and one of the files was paused.
TEST(HBJointChangeThreadsTest, AllFilesHaveItOrNoneWhenTheyAreClosedOnADyingDisk) {
  for (std::size_t paused = 0; paused < kAll; ++paused) {
    SCOPED_TRACE(paused);
    JointFiles files;
    files.Put(1);
    ASSERT_EQ(files[paused].Pause(), 0);
    files.Put(2);
    ASSERT_EQ(files[0].Flush(), paused == 0 ? kErrorRetry : 0);
    {
      FileFaults faults;
      faults.Fail(FileFaults::kFlush, 1, EIO, true);
      files.Put(3);
      files.Close();
    }
    EXPECT_GE(files.OpenAndCount(0), 2);
  }
}

// Its journal knows it by its time, which is another one once somebody has written to it. A sync that only fails once costs nothing.
TEST(HBJointChangeThreadsTest, WhatAPausedOneHasCommittedStaysWhenItsDiskFailsAsItGoesOn) {
  for (std::uint64_t seed = 0; seed < 8; ++seed) {
    bool const isDead = seed % 2 == 0;
    SCOPED_TRACE(seed);
    JointFiles files;
    files.Put(1);
    ASSERT_EQ(files[0].Pause(), 0);
    files.Put(2);
    ASSERT_EQ(files[1].Flush(), 0);
    {
      FileFaults faults;
      faults.Fail(FileFaults::kFlush, 1, EIO, isDead);
      files[0].Resume();
      EXPECT_EQ(files[0].IsOpen(), !isDead);
      faults.CutPower(seed);
      files.Close();
    }
    EXPECT_EQ(files.OpenAndCount(0), 2);
  }
}

TEST(HBJointChangeThreadsTest, WhatAFileHasLostNoneOfTheOthersKeeps) {
  for (bool const isClosedFirst : {false, true}) {
    SCOPED_TRACE(isClosedFirst);
    JointFiles files;
    files.Put(1);
    ASSERT_EQ(files[0].Flush(), 0);
    files.Put(2);
    files[0].ForceClose(kErrorReadWrite);
    if (isClosedFirst) static_cast<void>(files[0].Close());
    EXPECT_NE(files[1].Flush(), 0);
    files.Close();
    EXPECT_EQ(files.OpenAndCount(0), 1);
  }
}

TEST(HBJointChangeThreadsTest, ABackupThatTakesThePlaceOfOneTakesNothingFromTheOthers) {
  JointFiles files;
  files.Put(1);
  files.Close();
  EXPECT_EQ(files.OpenAndCount(0), 1);
  std::string const path = files[0].GetPath().StdioPath();
  std::filesystem::copy_file(path, path + "-backup");
  files.Put(2);
  ASSERT_EQ(files[0].Flush(), 0);
  files.Put(3);
  std::filesystem::copy_file(path + "-backup", path, std::filesystem::copy_options::overwrite_existing);
  EXPECT_EQ(files[0].Flush(), kErrorDoesNotExist);
  EXPECT_EQ(files[1].Flush(), 0);
  for (std::size_t const i : {1, 2}) {
    EXPECT_EQ(files[i].Close(), 0);
    EXPECT_EQ(files[i].Open(File::kPermissionReadWrite), 0);
    EXPECT_TRUE(HBPosition(&files[i], KNull).NodeExists(HBInt32Key(3)));
  }
}

// Such as a network drive that is gone.
TEST(HBJointChangeThreadsTest, ADiskThatFailsTakesNothingFromOthers) {
  for (bool const isMet : {false, true}) {  // by the flush
    SCOPED_TRACE(isMet);
    TreeFile file;
    HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
    TestFolder const folder("/dev/shm");
    HBFile other(folder.Get("other"));
    ASSERT_EQ(other.CreateOpen(), 0);
    if (other.GetDisk() == file->GetDisk()) GTEST_SKIP() << "there is one disk alone";
    {
      HBJointChange const change({file.Get(), &other});
      for (HBFile* const each : {file.Get(), &other}) HBPosition(each, KNull).Put(HBInt32Key(1), "both", 4);
    }
    HBPosition(file.Get(), KNull).Put(HBInt32Key(2), "own", 3);
    if (isMet) {
      struct Disk : FileWatcher {
        explicit Disk(std::string const& folder) : fails(folder) { sWatcher = this; }
        ~Disk() override { WatchedCall::EndWatch(); }
        int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
          auto const path =
              std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
          return operation != kClose && path.starts_with(fails) ? EIO : 0;
        }
        void After(Operation, int) override {}
        std::string const fails;
      } const disk(folder.GetPath());
      EXPECT_EQ(file->Flush(), 0);
    } else {
      other.ForceClose(kErrorReadWrite);
      EXPECT_EQ(file->Flush(), 0);
    }
    EXPECT_FALSE(other.IsOpen());
    ASSERT_EQ(file->Close(), 0);
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    EXPECT_TRUE(HBPosition(file.Get(), KNull).NodeExists(HBInt32Key(2)));
  }
}

// Whoever flushes one file takes the others along, while they are changed together and alone.
TEST(HBJointChangeThreadsTest, FlushesAndChangesDontWaitForEachOtherForEver) {
  constexpr std::uint32_t kChanges = 300;
  JointFiles files;
  std::atomic<int> working{3};
  std::vector<std::thread> threads;
  for (std::uint32_t thread = 0; thread < 3; ++thread) {
    threads.emplace_back([&, thread] {
      for (std::uint32_t i = 0; i < kChanges; ++i) {
        files.Put(i * 3 + thread);
        HBPosition(&files[thread], KNull).Put(HBInt32Key(kChanges * 3), "", 0);
      }
      --working;
    });
  }
  threads.emplace_back([&] {
    for (std::size_t i = 0; working != 0; ++i) {
      EXPECT_EQ(files[i % 3].Flush(), 0);
      EXPECT_EQ(files[i % 2].Pause(), 0);
      files[i % 2].Resume();
    }
  });
  while (working != 0) HBEngine::sEngine->GetCacheMgr()->FlushEntireCache();
  for (std::thread& thread : threads) thread.join();
  files.Close();
  EXPECT_EQ(files.OpenAndCount(0), static_cast<int>(kChanges * 3 + 1));
}

}  // namespace
}  // namespace Velmar
