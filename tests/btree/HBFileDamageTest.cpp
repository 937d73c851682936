#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>
#include <utility>

#include "../fuzz/DamagedFile.h"
#include "../support/BeforeLock.h"
#include "../support/Bytes.h"
#include "../support/FileFaults.h"
#include "../support/NoMemory.h"
#include "../support/Places.h"
#include "../support/Sanitized.h"
#include "TreeFile.h"
#include "support/ApplicationInfo.h"
#include "support/LockOrder.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "support/WatchedCall.h"
#include "vaultine/btree/HBRowReader.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HPageChange.h"

namespace Velmar {
namespace {

// What fuzzing found once; see tests/fuzz/HBFileFuzz.cpp.
TEST(HBFileDamageTest, EndsTheUseOfDamagedFiles) {
  TreeFile engine;
  int files = 0;
  for (auto const& entry : std::filesystem::directory_iterator(std::string(kTestData) + "/damaged")) {
    SCOPED_TRACE(entry.path().filename().string());
    std::ifstream stream(entry.path(), std::ios::binary);
    std::string const bytes{std::istreambuf_iterator<char>(stream), {}};
    DamagedFile damaged(engine.GetPath("damaged.jkd12"));
    EXPECT_NE(damaged.Use(reinterpret_cast<unsigned char const*>(bytes.data()), bytes.size()), 0);
    ++files;
  }
  EXPECT_GT(files, 0);
}

TEST(HBFileDamageTest, RefusesWhatItCannotOpen) {
  TreeFile file;
  UniversalPath const path = file.GetPath();
  HBPosition root;
  root.SetAnchorToRoot(file.Get());
  for (int i = 1; i <= 2000; ++i) root.Put(HBSerialKey<9>(i), "value", 5);
  HBFile second(path);
  EXPECT_EQ(second.Open(File::kPermissionReadWrite), 20402);  // in use
  EXPECT_EQ(second.CreateOpen(), 20406);                      // and not to be overwritten
  ASSERT_EQ(file->Close(), 0);
  std::string const sound = ReadFile(path);

  struct {
    char const* what;
    std::size_t size;
    std::size_t at;
    std::string bytes;
    int error;
  } const cases[] = {
      {"nothing", 0, 0, "", 807},
      {"a text", 20000, 0, std::string(20000, 'x'), 807},
      {"blocks of another size", sound.size(), 20, std::string("\0\0\x20\0", 4), 807},
      {"a layout of long ago", sound.size(), 19, "3", 816},
      {"not closed, and sound", sound.size(), 2048, std::string(1, '\0'), 0},
      {"closed, but hardly begun to be copied", 9000, 0, "", 805},
      {"closed, but only half of it copied", sound.size() / 2, 0, "", 805},
      {"not closed, its end gone", sound.size() - 8192, 2048, std::string(1, '\0'), 805},
      {"not closed, a page of it damaged", sound.size(), 2048,
       std::string(1, '\0') + std::string(3 * 4096, '\x55'), 805},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.what);
    std::string bytes = sound;
    if (!c.bytes.empty()) bytes.replace(c.at, c.bytes.size(), c.bytes);
    bytes.resize(c.size);
    std::ofstream(path.StdioPath(), std::ios::binary) << bytes;
    EXPECT_EQ(second.Open(File::kPermissionReadWrite).GetCode(), c.error);
    if (c.error == 0) {
      EXPECT_EQ(second.Close(), 0);
    } else {
      EXPECT_EQ(ReadFile(path), bytes);  // refused as it is
    }
  }
}

void PutThousandAndReopen(TreeFile& file, HBPosition& root) {
  root.SetAnchorToRoot(file.Get());
  for (int i = 1; i <= 1000; ++i) root.Put(HBSerialKey<9>(i), "before", 6);
  ASSERT_EQ(file->Close(), 0);
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
}

// Changes a byte before the value in the middle.
void DamageAndReopen(TreeFile& file, HBPosition& root, std::size_t before, char byte) {
  ASSERT_EQ(file->Close(), 0);
  std::string bytes = ReadFile(file.GetPath());
  std::size_t node = 0;
  for (int i = 0; i < 500; ++i) node = bytes.find("before", node + 1);
  bytes[node - before] = byte;
  std::ofstream(file.GetPath().StdioPath(), std::ios::binary) << bytes;
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  root.SetAnchorToRoot(file.Get());
}

void ExpectThousandAfterOpening(TreeFile& file, HBPosition& root) {
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  root.SetAnchorToRoot(file.Get());
  char value[10];
  std::uint32_t size = 0;
  for (int i = 1; i <= 1000; ++i) {
    ASSERT_EQ(root.Get(HBSerialKey<9>(i), value, size, 10), HBPosition::kLeafNode);
    ASSERT_EQ(std::string(value, size), "before");
  }
}

// A verification reads what it can of a damaged page. Nobody else may find it like that, and write it.
TEST(HBFileDamageTest, VerifyingMakesNoDamageLookSound) {
  ApplicationInfo::SetApplicationType(ApplicationInfo::kTool);  // verifies the most
  for (bool const isInHeader : {false, true}) {                 // which tells of more room than a page has
    SCOPED_TRACE(isInHeader);
    TreeFile file;
    UniversalPath const path = file.GetPath();
    HBPosition root;
    PutThousandAndReopen(file, root);
    ASSERT_EQ(file->Close(), 0);
    std::string bytes = ReadFile(path);
    std::size_t node = 0;
    for (int i = 0; i < 500; ++i) node = bytes.find("before", node + 1);
    bytes[isInHeader ? node / 4096 * 4096 + 14 : node - 3] = '\xC5';
    std::ofstream(path.StdioPath(), std::ios::binary) << bytes;

    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    EXPECT_EQ(file->Verify(nullptr), 805);
    root.SetAnchorToRoot(file.Get());
    root.Put(HBSerialKey<9>(500), "after", 5);
    EXPECT_FALSE(file->IsOpen());
    static_cast<void>(file->Close());
    EXPECT_EQ(ReadFile(path).substr(4096), bytes.substr(4096));
  }
}

// What the two pages hold would be missing, and new nodes would take its place; a walk could lead in a circle.
TEST(HBFileDamageTest, APageInThePlaceOfAnotherEndsTheUse) {
  for (bool const isThereTwice : {false, true}) {
    for (std::string const way : {"search", "walk", "rows far from each other"}) {
      SCOPED_TRACE((isThereTwice ? "twice, " : "changed places, ") + way);
      TreeFile file;
      HBPosition root;
      root.SetAnchorToRoot(file.Get());
      for (int i = 1; i <= 1000; ++i) HBPosition(root, HBSerialKey<9>(i)).Put(HBKey<2>(5), "before", 6);
      ASSERT_EQ(file->Close(), 0);
      std::string bytes = ReadFile(file.GetPath());
      std::size_t const one = bytes.find("before") / 4096 * 4096;
      std::size_t const other = bytes.rfind("before") / 4096 * 4096;
      ASSERT_NE(one, other);
      std::string const page = bytes.substr(one, 4096);
      if (!isThereTwice) bytes.replace(one, 4096, bytes, other, 4096);
      bytes.replace(other, 4096, page);
      std::ofstream(file.GetPath().StdioPath(), std::ios::binary) << bytes;
      ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
      root.SetAnchorToRoot(file.Get());
      if (way == "walk") {
        root.GetBegin();
        for (HBKey<255> key; root.GetNext(key) != HBPosition::kNoNode;) {
        }
      } else if (way == "search") {
        for (int i = 1; i <= 1000; ++i) root.Get(HBSerialKey<9>(i));
      } else {
        std::vector<std::uint64_t> rows;
        for (std::uint64_t row = 1; row <= 1000; row += 50) rows.push_back(row);
        HBRowReader(root, {HBKey<10>(HBKey<2>(5))}).Read(rows);
      }
      EXPECT_FALSE(file->IsOpen());
    }
  }
}

// It comes back with a link of yesterday, to a page that belongs to the index now. The file would be locked for ever.
TEST(HBFileDamageTest, ALinkIntoTheIndexEndsTheUse) {
  TreeFile file;
  HBPosition root;
  root.SetAnchorToRoot(file.Get());
  for (int i = 1; i <= 3000; ++i) {
    std::string const key = std::to_string(10000 + i) + std::string(200, 'k');
    root.Put(HBKey<255>(reinterpret_cast<unsigned char const*>(key.data()), 205), "value", 5);
  }
  ASSERT_EQ(file->Close(), 0);
  std::string bytes = ReadFile(file.GetPath());
  std::size_t const first = 2 * 4096;
  std::size_t index = bytes.size() - 4096;
  while (index > first && GetBig16(reinterpret_cast<unsigned char*>(&bytes[index + 12])) != 1) index -= 4096;
  ASSERT_GT(index, first);
  PutBig32(reinterpret_cast<unsigned char*>(&bytes[first + 8]), static_cast<std::uint32_t>(index / 4096));
  std::ofstream(file.GetPath().StdioPath(), std::ios::binary) << bytes;
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  root.SetAnchorToRoot(file.Get());
  root.GetBegin();
  for (HBKey<255> key; root.GetNext(key) != HBPosition::kNoNode;) {
  }
  EXPECT_FALSE(file->IsOpen());
}

// What a copy can't read any more stays in the file that it is copied to.
TEST(HBFileDamageTest, CopiesTakeNothingUnreadableForMissing) {
  TreeFile file;
  HBFile second(file.GetPath("second.jkd12"));
  ASSERT_EQ(second.CreateOpen(), 0);
  HBPosition root;
  PutThousandAndReopen(file, root);
  HBPosition const copy(&second, KNull);
  ASSERT_TRUE(HBPosition(copy).CopyFrom(root, 0, nullptr));
  ASSERT_NO_FATAL_FAILURE(DamageAndReopen(file, root, 3, '\xC5'));
  EXPECT_FALSE(HBPosition(copy).CopyFrom(root, 0, nullptr));
  EXPECT_FALSE(file->IsOpen());
  for (int i = 1; i <= 1000; ++i) ASSERT_TRUE(HBPosition(copy).NodeExists(HBSerialKey<9>(i))) << i;
}

// A key among greater or lesser ones would lead a copy past others, or back to them without an end.
TEST(HBFileDamageTest, CopiesLeaveNothingOutBehindADamagedKey) {
  TreeFile file;
  HBFile second(file.GetPath("second.jkd12"));
  ASSERT_EQ(second.CreateOpen(), 0);
  HBPosition root;
  PutThousandAndReopen(file, root);
  ASSERT_NO_FATAL_FAILURE(DamageAndReopen(file, root, 2, '\xBF'));
  EXPECT_FALSE(HBPosition(&second, KNull).CopyFrom(root, 0, nullptr));
  EXPECT_FALSE(file->IsOpen());
}

// Who verifies a file goes on where it is damaged. For others who work with it meanwhile nothing is missing without an error.
TEST(HBFileDamageThreadsTest, DamageEndsTheUseOfAFileThatIsBeingVerified) {
  TreeFile file;
  HBPosition root;
  PutThousandAndReopen(file, root);
  ASSERT_EQ(file->Close(), 0);
  std::string bytes = ReadFile(file.GetPath());
  bytes.replace(bytes.find("before") - 3, 1, "\xC5");
  std::ofstream(file.GetPath().StdioPath(), std::ios::binary) << bytes;

  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  struct : TaskHandler {
    void Begin(Task&) override {
      std::thread([this] {
        found = HBPosition(file, KNull).Get(HBSerialKey<9>(1));
        isOpen = file->IsOpen();
      }).join();
    }
    HBFile* file = nullptr;
    HBPosition::NodeState found = HBPosition::kLeafNode;
    bool isOpen = true;
  } reader;
  reader.file = file.Get();
  Thread::CurrentThread()->SetTaskHandler(&reader);
  EXPECT_NE(file->Verify(nullptr), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(reader.found, HBPosition::kNoNode);
  EXPECT_FALSE(reader.isOpen);
}

// A change makes the walk begin anew, with the file for itself. What he has cancelled by then stays so, and he can still stop the rest.
TEST(HBFileDamageThreadsTest, WhoIsAskedAboutAFileThatIsBeingVerifiedMayChangeIt) {
  struct Editor : TaskHandler {
    explicit Editor(HBFile* file) : file(file) { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Editor() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    void Begin(Task&) override {
      ++begun;
      EXPECT_FALSE(LockOrder::HasFile());
      if (changes) HBPosition(file, KNull).Put(HBSerialKey<9>(begun), "changed", 7);
    }
    void End(Task&) override {
      EXPECT_FALSE(LockOrder::HasFile());
      if (stopsRest) SetTerminated(true);
    }
    HBFile* file;
    bool changes = true;
    bool stopsRest = false;
    unsigned begun = 0;
  };
  struct {
    bool changes;
    bool isCancelled;
    bool stopsRest;
  } const cases[] = {{false, false, false}, {true, false, false}, {true, true, false}, {true, false, true}};
  for (auto const& [changes, isCancelled, stopsRest] : cases) {
    TreeFile file;
    HBPosition(file.Get(), KNull).Put(HBSerialKey<9>(1), "value", 5);
    Editor editor(file.Get());
    editor.changes = changes;
    editor.stopsRest = stopsRest;
    editor.SetTerminated(isCancelled);
    EXPECT_EQ(file->Verify(nullptr), isCancelled || stopsRest ? kErrorCancelled : 0);
    EXPECT_EQ(editor.begun, 1u);
  }
}

// Who had it open for reading would keep its first user from writing. And who puts a backup in its place loses nothing of that. Disks
// of networks let nobody else read what is locked, not even the process that has the lock. That is never without it: what another one
// stored then would be lost.
TEST(HBFileDamageTest, OthersLeaveAFileAloneThatIsBeingVerified) {
  TreeFile file;
  HBPosition(file.Get(), KNull).Put(HBSerialKey<9>(1), "value", 5);
  ASSERT_EQ(file->Flush(), 0);
  std::string const backup = file.GetPath("backup.jkd12").StdioPath();
  struct Watch : FileWatcher {
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      if (!verified->IsOpeningForWriting()) return 0;
      isGiven = isGiven || operation == kClose;
      if (operation != kRead) return 0;
      if (auto const work = std::exchange(others, nullptr)) work();
      return ::flock(descriptor, LOCK_EX | LOCK_NB) == 0 ? 0 : EACCES;
    }
    void After(Operation, int) override {}
    HBFile const* verified = nullptr;
    std::function<void()> others;
    bool isGiven = false;
  } watch;
  for (bool const isReplaced : {false, true}) {
    SCOPED_TRACE(isReplaced);
    HBFile killed(file.GetPath(isReplaced ? "replaced.jkd12" : "killed.jkd12"));
    std::string const path = killed.GetPath().StdioPath();
    std::filesystem::copy_file(file.GetPath().StdioPath(), path);
    std::filesystem::copy_file(path, backup, std::filesystem::copy_options::overwrite_existing);
    File other(killed.GetPath());
    Error opened;
    watch.verified = &killed;
    watch.others = [&] {
      if (isReplaced) {
        std::filesystem::rename(backup, path);
      } else {
        opened = other.Open(File::kPermissionRead);
      }
    };
    FileWatcher::sWatcher = &watch;
    Error const error = killed.Open(File::kPermissionReadWrite);
    WatchedCall::EndWatch();
    EXPECT_EQ(error, isReplaced ? kErrorDoesNotExist : 0);
    EXPECT_EQ(opened, isReplaced ? 0 : kErrorPermission);
    EXPECT_EQ(killed.IsOpen(), !isReplaced);
    EXPECT_FALSE(watch.isGiven);
    if (isReplaced) {
      EXPECT_EQ(killed.Open(File::kPermissionReadWrite), 0);
    }
    EXPECT_FALSE(killed.IsReadOnly());
  }
}

// Another process may have it open, and a journal there, while the former one is still about to let go of its own: also of a file that
// nobody has changed since a pause.
TEST(HBFileDamageTest, WhoClosesAFileLeavesTheNextOneHisJournal) {
  for (bool const isUnchanged : {false, true}) {
    SCOPED_TRACE(isUnchanged);
    TreeFile file;
    HBPosition(file.Get(), KNull).Put(HBSerialKey<9>(1), "value", 5);
    ASSERT_EQ(file->Flush(), 0);
    if (isUnchanged) {
      ASSERT_EQ(file->Pause(), 0);
      file->Resume();
    }
    struct Watch : FileWatcher {
      int Before(Operation operation, int, std::int64_t, std::size_t&) override {
        if (operation != kClose || isNext || File(database).Open(File::kPermissionReadWrite) != 0) return 0;
        isNext = true;
        std::filesystem::remove(journal);
        std::ofstream(journal) << "next";
        return 0;
      }
      void After(Operation, int) override {}
      UniversalPath database;
      std::string journal;
      std::atomic<bool> isNext{false};
    } watch;
    watch.database = file.GetPath();
    watch.journal = file.GetPath().StdioPath() + ".flush";
    ASSERT_TRUE(std::filesystem::exists(watch.journal));
    FileWatcher::sWatcher = &watch;
    EXPECT_EQ(file->Close(), 0);
    WatchedCall::EndWatch();
    EXPECT_TRUE(watch.isNext);
    EXPECT_TRUE(std::filesystem::exists(watch.journal));
  }
}

// Programs that start together make the file that none of them finds, and one may be done with it before another has its lock.
TEST(HBFileDamageTest, WhoMakesAFileKeepsThatOfAnotherProcess) {
  TreeFile const engine;
  HBFile own(engine.GetPath("new.jkd12"));
  HBFile other(own.GetPath());
  std::function<void()> const makeOther = [&] {
    EXPECT_EQ(other.CreateOpen(), 0);
    HBPosition(&other, KNull).Put(HBSerialKey<9>(1), "value", 5);
    EXPECT_EQ(other.Close(), 0);
  };
  gBeforeLock = &makeOther;
  EXPECT_EQ(own.CreateOpen(), kErrorExistsAlready);
  EXPECT_EQ(other.Open(File::kPermissionReadWrite), 0);
  EXPECT_TRUE(HBPosition(&other, KNull).NodeExists(HBSerialKey<9>(1)));
}

// A backup has taken the place of an open file, and another process has opened that and was killed.
TEST(HBFileDamageTest, WhoMakesAJournalKeepsThatOfAnotherProcess) {
  TreeFile const file;
  File journal(file.GetPath("other.flush"));
  std::string const path = journal.GetPath().StdioPath();
  std::function<void()> const makeOther = [&] { std::ofstream(path) << "needed"; };
  gBeforeLock = &makeOther;
  EXPECT_EQ(FlushJournalFile::CreateFor(*file, journal), kErrorExistsAlready);
  EXPECT_FALSE(journal.IsOpen());
  EXPECT_EQ(std::filesystem::file_size(path), 6U);
}

TEST(HBFileDamageTest, WhoDeletesHisJournalKeepsThatOfAnotherProcess) {
  TreeFile const file;
  File journal(file.GetPath("own.flush"));
  ASSERT_EQ(FlushJournalFile::CreateFor(*file, journal), 0);
  FlushJournalFile::Head head;
  head.opening = 1;
  ASSERT_EQ(FlushJournalFile::WriteHead(journal, head), 0);
  struct Watch : FileWatcher {
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      if (operation != kFlush) return 0;
      std::filesystem::remove(path);
      std::ofstream(path) << "needed";
      return 0;
    }
    void After(Operation, int) override {}
    std::string path;
  } watch;
  watch.path = journal.GetPath().StdioPath();
  FileWatcher::sWatcher = &watch;
  FlushJournalFile::Discard(journal.GetPath(), journal);
  WatchedCall::EndWatch();
  EXPECT_TRUE(std::filesystem::exists(watch.path));
}

// Whoever gets the lock of the file that this leaves may make a database of it at once.
TEST(HBFileDamageTest, WhoCannotMakeAFileDeletesNoneOfAnotherProcess) {
  TreeFile const engine;
  HBFile file(engine.GetPath("new.jkd12"));
  struct FullDisk : FileWatcher {
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      wasLeft = wasLeft || (operation == kClose && std::filesystem::exists(path));
      return operation == kWrite ? ENOSPC : 0;
    }
    void After(Operation, int) override {}
    std::string path;
    bool wasLeft = false;
  } disk;
  disk.path = file.GetPath().StdioPath();
  FileWatcher::sWatcher = &disk;
  Error const error = file.CreateOpen();
  WatchedCall::EndWatch();
  EXPECT_EQ(error, kErrorDiskFull);
  EXPECT_FALSE(disk.wasLeft);
  EXPECT_FALSE(std::filesystem::exists(disk.path));
}

// Whoever recovers it loses what a second try would bring back. The one has its last flush still beside it, and the other lacks it for good.
TEST(HBFileDamageTest, KilledFilesNeedNoRecoveryForWantOfDescriptors) {
  for (bool const isLost : {false, true}) {
    SCOPED_TRACE(isLost);
    TreeFile file;
    HBPosition(file.Get(), KNull).Put(HBSerialKey<9>(1), "value", 5);
    ASSERT_EQ(file->Flush(), 0);
    ASSERT_EQ(
        isLost ? FlushJournalFile::SetMissingFlush(*file, 1) : FlushJournalFile::SetNeedsJournal(*file, true),
        0);
    HBFile killed(file.GetPath("killed.jkd12"));
    for (char const* const type : {"", ".flush"})
      std::filesystem::copy_file(file.GetPath().StdioPath() + type, killed.GetPath().StdioPath() + type);
    rlimit usual{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    std::function<void()> const takeAll = [&] {
      rlimit const none{0, usual.rlim_max};
      ::setrlimit(RLIMIT_NOFILE, &none);
    };
    gBeforeLock = &takeAll;
    Error const error = killed.Open(File::kPermissionReadWrite);
    ::setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(error, kErrorReadWrite);
    EXPECT_EQ(killed.Open(File::kPermissionReadWrite), isLost ? kErrorNeedsRecovery : 0);
  }
}

// They leave no room for that of a journal, and to try it again would help nobody. The one was killed amid a flush, and the other closed on
// a full disk.
TEST(HBFileDamageTest, FilesWithTheLongestNamesAskToBeRecoveredWithoutTheirLastFlush) {
  for (bool const isClosed : {false, true}) {
    SCOPED_TRACE(isClosed);
    TreeFile file;
    HBPosition(file.Get(), KNull).Put(HBSerialKey<9>(1), "value", 5);
    ASSERT_EQ(file->Flush(), 0);
    ASSERT_EQ(isClosed ? FlushJournalFile::SetMissingFlush(*file, 1)
                       : FlushJournalFile::SetNeedsJournal(*file, true),
              0);
    HBFile other(file.GetPath(std::string(249, 'n') + ".jkd12"));
    std::filesystem::copy_file(file.GetPath().StdioPath(), other.GetPath().StdioPath());
    EXPECT_EQ(other.Open(File::kPermissionReadWrite), kErrorNeedsRecovery);
  }
}

// To find the free pages of a file takes a glance at their headers. Who just has one of them in his hand may not keep it in the
// cache like that, and what waits beside the file for its next flush is no less there afterwards.
TEST(HBFileDamageTest, NobodyFindsPagesWithoutTheirNodes) {
  TreeFile file;
  HBPosition root;
  PutThousandAndReopen(file, root);
  root.SetAnchorToRoot(file.Get());
  root.Put(HBSerialKey<9>(1), "after", 5);
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  std::uint32_t pages = 0;
  ASSERT_EQ(file->GetPagedEOF(pages, HPage::kBlockSize), 0);
  for (std::uint32_t page = 2; page < pages; ++page) {
    cache.Invalidate(file.Get(), page);
    HFrame* const glance = cache.PinPage(0, file.Get(), page, kPinNoFreeCheck | kPinRawRead);
    ASSERT_TRUE(glance);
    cache.Invalidate(file.Get(), page);
    cache.UnpinPage(0, glance);
  }
  char value[10];
  std::uint32_t size = 0;
  for (int i = 1; i <= 1000; ++i) {
    ASSERT_EQ(root.Get(HBSerialKey<9>(i), value, size, sizeof value), HBPosition::kLeafNode) << i;
    ASSERT_EQ(std::string(value, size), i == 1 ? "after" : "before") << i;
  }
}

TEST(HBFileDamageTest, LosesNothingOnAFullDisk) {
  TreeFile file;
  HBPosition root;
  PutThousandAndReopen(file, root);
  {
    FileFaults faults;
    faults.Fail(FileFaults::kWrite, 1, ENOSPC, true);
    root.SetAnchorToRoot(file.Get());
    for (int i = 1; i <= 1000; ++i) root.Put(HBSerialKey<9>(i), "after", 5);
    EXPECT_EQ(file->Close(), 809);
  }
  ExpectThousandAfterOpening(file, root);
}

// Also more than the cache takes: until there is room again the changes wait in memory.
TEST(HBFileDamageTest, GoesOnWhenThereIsRoomAgain) {
  TreeFile file;
  HBPosition root;
  PutThousandAndReopen(file, root);
  {
    FileFaults faults;
    faults.Fail(FileFaults::kWrite, 1, ENOSPC, true);
    root.SetAnchorToRoot(file.Get());
    for (int i = 1; i <= 20000; ++i) root.Put(HBSerialKey<9>(i), std::string(900, 'a').data(), 900);
    EXPECT_EQ(file->Flush(), 809);
    EXPECT_EQ(file->Flush(), 809);
  }
  ASSERT_TRUE(file->IsOpen());
  EXPECT_EQ(file->Flush(), 0);
  EXPECT_EQ(file->Close(), 0);
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(file->Verify(nullptr), 0);
  root.SetAnchorToRoot(file.Get());
  char value[1000];
  std::uint32_t size = 0;
  for (int i = 1; i <= 20000; ++i) {
    ASSERT_EQ(root.Get(HBSerialKey<9>(i), value, size, sizeof value), HBPosition::kLeafNode) << i;
    ASSERT_EQ(size, 900u) << i;
  }
}

// Eight terabytes are the most that it can have.
TEST(HBFileDamageTest, TellsWhenItCanHaveNoMorePages) {
  TreeFile file;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  HFrame* const first = cache.PinPage(0, file.Get(), 1);
  HPageChange(*first).LinkNext(0x80000000);
  cache.UnpinPage(0, first);
  HBPosition root(file.Get(), KNull);
  for (int i = 1; i <= 10; ++i) root.Put(HBSerialKey<9>(i), std::string(900, 'v').data(), 900);
  EXPECT_FALSE(file->IsOpen());
  EXPECT_EQ(file->Flush(), kErrorDiskFull);
}

// A flush that finds no room beside its file keeps its pages on another disk until they are in their places. Others go on
// meanwhile, and pages that have to leave the cache then have nothing to do with that.
TEST(HBFileDamageTest, PagesLeaveTheCacheWhileAFlushIsOnAnotherDisk) {
  TreeFile file;
  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
  HBPosition root;
  PutThousandAndReopen(file, root);
  struct NoRoomBeside : FileWatcher {
    NoRoomBeside(UniversalPath const& database, std::function<void()> whenPutInPlace)
        : name(database.StdioPath()), inPlace(std::move(whenPutInPlace)) {
      sWatcher = this;
    }
    ~NoRoomBeside() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
      if (operation != kWrite) return 0;
      std::string const written =
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
      if (written == name + ".flush") return ENOSPC;
      if (written == name && offset >= 4096) std::exchange(inPlace, [] {})();
      return 0;
    }
    void After(Operation, int) override {}
    std::string const name;
    std::function<void()> inPlace;
  };
  auto const put = [&](int first, char const* value) {
    for (int i = first; i <= 1000; i += 2) root.Put(HBSerialKey<9>(i), value, 5);
  };
  root.SetAnchorToRoot(file.Get());
  put(1, "first");
  bool isInPlace = false;
  {
    NoRoomBeside const disk(file.GetPath(), [&] {
      isInPlace = true;
      put(2, "later");
      for (std::uint32_t page = 2; page < 20; ++page)
        HBEngine::sEngine->GetCacheMgr()->Invalidate(file.Get(), page);
    });
    EXPECT_EQ(file->Flush(), 0);
  }
  EXPECT_TRUE(isInPlace);
  auto const expectAll = [&] {
    char value[10];
    std::uint32_t size = 0;
    for (int i = 1; i <= 1000; ++i) {
      ASSERT_EQ(root.Get(HBSerialKey<9>(i), value, size, sizeof value), HBPosition::kLeafNode) << i;
      ASSERT_EQ(std::string(value, size), i % 2 ? "first" : "later") << i;
    }
  };
  expectAll();
  ASSERT_EQ(file->Close(), 0);
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  root.SetAnchorToRoot(file.Get());
  expectAll();
}

// Nobody ever flushes a temporary file. What the cache has no room for stays in memory while the disk has none either, and
// gets there later.
TEST(HBFileDamageTest, TemporaryFilesOutliveAFullDisk) {
  TreeFile engine;
  HBFile file;
  ASSERT_EQ(file.CreateOpen(), 0);
  HBPosition root;
  root.SetAnchorToRoot(&file);
  constexpr int kNodes = 20000;
  auto const put = [&](char value) {
    for (int i = 1; i <= kNodes; ++i) root.Put(HBSerialKey<9>(i), std::string(900, value).data(), 900);
  };
  auto const expect = [&](char wanted, int step) {
    char value[1000];
    std::uint32_t size = 0;
    for (int i = step; i <= kNodes; i += step) {
      ASSERT_EQ(root.Get(HBSerialKey<9>(i), value, size, sizeof value), HBPosition::kLeafNode) << i;
      ASSERT_EQ(std::string(value, size), std::string(900, wanted)) << i;
    }
  };
  put('a');
  {
    FileFaults faults;
    faults.Fail(FileFaults::kWrite, 1, ENOSPC, true);
    put('b');
    expect('b', 1);
    for (int i = 1; i <= kNodes; i += 2) root.Delete(HBSerialKey<9>(i));
    expect('b', 2);
  }
  ASSERT_TRUE(file.IsOpen());
  expect('b', 2);
  std::int64_t before = 0;
  std::int64_t after = 0;
  put('c');
  expect('c', 1);
  ASSERT_EQ(file.GetEOF(before), 0);
  for (int i = 2; i <= kNodes; ++i) root.Delete(HBSerialKey<9>(i));
  EXPECT_EQ(file.RemoveFreeBlocks(), 0);
  ASSERT_EQ(file.GetEOF(after), 0);
  EXPECT_LT(after, before / 2);  // the disk has that again
  put('d');
  expect('d', 1);
  // When it is lost in the end, the next one needs the memory.
  FileFaults faults;
  faults.Fail(FileFaults::kWrite, 1, ENOSPC, true);
  put('e');
  file.ForceClose(kErrorDiskFull);
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  std::uint32_t kept = 0;
  for (std::uint32_t page = 2; page < kNodes / 5; ++page) {
    HFrame* const frame = cache.PinPage(0, &file, page, kPinTolerant | kPinNoFreeCheck);
    kept += frame != nullptr;
    cache.UnpinPage(0, frame);
  }
  EXPECT_LE(kept, cache.GetCacheSize() / 4);
}

// What it has not read of its header must not look as if somebody had copied another file into it.
TEST(HBFileDamageTest, GoesOnWhenAReadHasFailedAtItsOpening) {
  TreeFile engine;
  HBPosition root;
  PutThousandAndReopen(engine, root);
  ASSERT_EQ(engine->Close(), 0);
  bool hasFailed = true;
  for (int read = 1; hasFailed; ++read) {
    SCOPED_TRACE(read);
    HBFile file(engine.GetPath());
    FileFaults faults;
    faults.Fail(FileFaults::kRead, read, EIO);
    Error const error = file.Open(File::kPermissionReadWrite);
    hasFailed = faults.GetCount(FileFaults::kRead) >= read;
    EXPECT_NE(error, kErrorDoesNotExist);
    if (error != 0) continue;
    HBPosition(&file, KNull).Put(HBSerialKey<9>(1), &read, sizeof read);
    EXPECT_EQ(file.Flush(), 0);
    EXPECT_EQ(file.Close(), 0);
  }
}

// A limit on the size of files does what a full disk does: old pages can be written, and new ones not.
TEST(HBFileDamageTest, StaysSoundWhenItCannotGrow) {
  TreeFile file;
  HBPosition root;
  PutThousandAndReopen(file, root);
  {
    rlimit former;
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &former), 0);
    rlimit const full{std::filesystem::file_size(file.GetPath().StdioPath()) + 10000, former.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &full), 0);
    root.SetAnchorToRoot(file.Get());
    for (int i = 1; i <= 5000; ++i) root.Put(HBSerialKey<9>(i), "and after", 9);
    EXPECT_NE(file->Flush(), 0);
    EXPECT_EQ(file->Close(), 809);  // whoever closes it hears of it too
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &former), 0);
  }
  ExpectThousandAfterOpening(file, root);
}

// Else no flush could end, nor anybody open the file, until somebody raises the limit.
TEST(HBFileDamageTest, TakesNoMoreThanItMayGrowBy) {
  constexpr int kMost = 3000;  // of a thousand bytes each
  TreeFile file;
  rlimit former;
  ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &former), 0);
  rlimit const few{kMost * 1000, former.rlim_max};
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &few), 0);
  int count = 0;
  char const value[1000] = {};
  for (; count < kMost && HBEngine::sEngine->GetCacheMgr()->TakeRoomToFlush(*file.Get(), 0, sizeof value);
       ++count)
    HBPosition(file.Get(), KNull).Put(HBInt32Key(count), value, sizeof value);
  EXPECT_GT(count, kMost / 2);
  EXPECT_EQ(file->Flush(), 0);
  EXPECT_EQ(file->Close(), 0);
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &former), 0);
}

#ifndef VELMAR_SANITIZED
// So does one whose opening had none. Nobody can be told of it then, and the program would end.
TEST(HBFileDamageTest, TemporaryFilesGoWithoutMemory) {
  TreeFile const engine;
  auto file = std::make_unique<HBFile>();
  file->SetDeleteOnClose();
  ASSERT_EQ(file->Create(), 0);
  ASSERT_EQ(file->File::Open(File::kPermissionWrite), 0);
  NoMemoryBeyondReserve const none;
  file.reset();
  EXPECT_TRUE(none.WasAsked());
}
#endif

}  // namespace
}  // namespace Velmar
