/*
 * Tests files and folders on a real file system and brings about what seldom happens there:
 * interrupted calls, full disks, failed flushes, power cuts, and threads or processes that come at
 * a bad moment. The fixture hands its tests a new, empty a.dat that is already open for reading
 * and writing, so several of them start by closing it. The disturbances come from open() and
 * ftruncate() as defined here, from functions that gBeforeLock points to, and from FileFaults
 * objects, which have to be set up before the calls they shall hit. The limit for open files is
 * lowered in a child process, so that other tests keep theirs.
 */
#include "support/File.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "BeforeLock.h"
#include "FileFaults.h"
#include "Killed.h"
#include "TestFolder.h"
#include "support/DateTime.h"
#include "support/Directory.h"
#include "support/WatchedCall.h"

// As a disk of another machine, where a signal ends each call before that has answered. Its user tries again.
static thread_local bool gInterruptsCalls = false;
static bool IsInterrupted() {
  static thread_local bool was = false;
  // Fails every other call: the first ends with EINTR, the one after it gets through, the third
  // fails again. So a caller passes if it repeats the call, and fails if it gives up at once. The
  // state belongs to the thread and is shared by open() and ftruncate().
  was = gInterruptsCalls && !was;
  if (was) errno = EINTR;
  return was;
}
// Takes the place of the C library's open() in this program, so that the code under test comes
// through here. It must ask the kernel directly, as a call of open() would end up here again.
extern "C" int open(char const* path, int flags, ...) {
  va_list rest;
  va_start(rest, flags);
  int const rights = (flags & (O_CREAT | O_TMPFILE)) != 0 ? va_arg(rest, int) : 0;
  va_end(rest);
  return IsInterrupted() ? -1 : static_cast<int>(::syscall(SYS_openat, AT_FDCWD, path, flags, rights));
}
// Stands in for the library's function in the same way and takes turns with open() in being
// interrupted.
extern "C" int ftruncate(int file, off_t size) noexcept {
  return IsInterrupted() ? -1 : static_cast<int>(::syscall(SYS_ftruncate, file, size));
}

namespace Velmar {

namespace {

// Reads exactly as many bytes as the file has, because asking for more gives the error for the end
// of the file. The file must be open.
std::string Content(File& file) {
  std::int64_t size = 0;
  EXPECT_EQ(file.GetEOF(size), 0);
  std::string content(static_cast<std::size_t>(size), 0);
  std::uint32_t count = 0;
  EXPECT_EQ(file.Read(content.data(), static_cast<std::uint32_t>(size), 0, count), 0);
  return content;
}

// The number of bytes written is dropped here. Tests that need it, as after a partial write, call
// Write themselves.
Error Put(File& file, std::string const& text, std::int64_t offset) {
  std::uint32_t count = 0;
  return file.Write(text.data(), static_cast<std::uint32_t>(text.size()), offset, count);
}

// Root may write anywhere, so tests of permissions run as nobody.
class Nobody {
public:
  // Changes just the effective user, so the process keeps the right to become root again. For
  // anybody but root this does nothing. It aborts on failure, since a test that went on as root
  // would prove nothing.
  Nobody() : mRoot(geteuid() == 0) {
    if (mRoot && seteuid(65534) != 0) std::abort();
  }
  // Must succeed too, or the tests that follow would run without the rights they count on.
  ~Nobody() {
    if (mRoot && seteuid(0) != 0) std::abort();
  }

private:
  bool mRoot;
};

// The order of the members matters: the folder is made before the file that lies in it, and goes
// after the file has been destroyed.
class FileTest : public testing::Test {
protected:
  FileTest() : file(folder.Get("a.dat")) {
    EXPECT_EQ(file.Create(), 0);
    EXPECT_EQ(file.Open(File::kPermissionReadWrite), 0);
  }
  TestFolder folder;
  File file;
};

}  // namespace

// "abc" at offset 5 makes a file of 8 bytes, the first five of them zero. Reading 20 bytes from
// offset 3 gives the five that are left, together with the error for the end: a short read still
// delivers its data and count.
TEST_F(FileTest, ReadsMeetTheEndAndWritesLeaveZerosBeforeThem) {
  EXPECT_EQ(file.Create(), 20406);
  ASSERT_EQ(Put(file, "abc", 5), 0);
  char buffer[20];
  std::uint32_t count = 0;
  EXPECT_EQ(file.Read(buffer, sizeof buffer, 3, count), 20401);
  EXPECT_EQ(std::string(buffer, count), std::string("\0\0abc", 5));
  EXPECT_EQ(file.Read(buffer, 1, 8, count), 20401);
  EXPECT_EQ(count, 0u);
  // Cutting to 6 leaves the "a" at offset 5. After growing to 8 the last two bytes must be zero
  // and not the "bc" that stood there before.
  ASSERT_EQ(file.SetEOF(6), 0);
  ASSERT_EQ(file.SetEOF(8), 0);
  EXPECT_EQ(Content(file), std::string("\0\0\0\0\0a\0\0", 8));
  ASSERT_EQ(file.Close(), 0);
  EXPECT_EQ(file.Close(), 20404);
  EXPECT_EQ(file.Read(buffer, 1, 0, count), 20404);
}

// A file open for writing keeps out readers, but not a probe. Once it is closed, two readers may
// share it, and then it is the writer who is refused.
TEST_F(FileTest, OneWriterKeepsOthersOut) {
  File other(file.GetPath());
  EXPECT_EQ(other.Open(File::kPermissionRead), 20402);
  EXPECT_EQ(other.Open(File::kPermissionProbe), 0);
  ASSERT_EQ(file.Close(), 0);
  ASSERT_EQ(other.Open(File::kPermissionRead), 0);
  EXPECT_EQ(file.Open(File::kPermissionRead), 0);
  EXPECT_EQ(file.Open(File::kPermissionWrite), 20402);
  EXPECT_EQ(Put(other, "x", 0), 20402);
}

// Whoever had it open until now may have put a new one there, as he does to encrypt it, or deleted it.
TEST_F(FileTest, OpensWhatLiesThereOnceItIsFree) {
  std::filesystem::path const place = file.GetPath().StdioPath();
  ASSERT_EQ(file.Close(), 0);
  // Renaming swaps the files in one step, so the name is there at any moment. An Open that kept
  // what it had found first would read the empty old file, not "new".
  std::function<void()> const replace = [&] {
    std::filesystem::path const made = place.parent_path() / "new.dat";
    std::ofstream(made) << "new";
    std::filesystem::rename(made, place);
  };
  gBeforeLock = &replace;
  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(Content(file), "new");
  ASSERT_EQ(file.Close(), 0);
  // Now the name vanishes while Open is at work. It has to report that, instead of succeeding with
  // a file that no longer has a name. The hook holds a mere pointer, so the function must live
  // until it has run.
  std::function<void()> const remove = [&] { std::filesystem::remove(place); };
  gBeforeLock = &remove;
  EXPECT_EQ(file.Open(File::kPermissionRead), kErrorDoesNotExist);
}

TEST_F(FileTest, SignalsKeepNobodyFromDisksOfOtherMachines) {
  ASSERT_EQ(file.Close(), 0);
  // With the file gone, Create has to make it anew and meets the interruptions itself.
  ASSERT_EQ(file.Delete(), 0);
  gInterruptsCalls = gInterruptsLock = true;
  EXPECT_EQ(file.Create(), 0);
  EXPECT_EQ(file.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(file.SetEOF(5), 0);
  // Switched off before the content is checked. The last line then makes sure that Open has really
  // got its lock in spite of the signals, as a second file is refused.
  gInterruptsCalls = false;
  EXPECT_EQ(Content(file), std::string(5, 0));
  EXPECT_EQ(File(file.GetPath()).Open(File::kPermissionRead), kErrorPermission);
}

TEST_F(FileTest, GetsNothingThatIsPrintedToClosedStreams) {
  // Kept so that the standard input can be put back below; later tests may need it.
  int const input = ::dup(STDIN_FILENO);
  ::close(STDIN_FILENO);
  // A new descriptor gets the lowest free number, which is 0 now. If the file kept it, the write
  // below would land in the file instead of failing.
  EXPECT_EQ(file.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(::write(STDIN_FILENO, "A warning", 9), -1);
  ::dup2(input, STDIN_FILENO);
  ::close(input);
  EXPECT_EQ(Put(file, "text", 0), 0);
  EXPECT_EQ(Content(file), "text");
}

// Programs with select() have a low limit for these. What they open themselves keeps to that.
TEST_F(FileTest, ManyFilesLeaveTheirNumbersToOthers) {
  // The limit holds for a whole process, so a child lowers its own. It returns 0 if all went well,
  // else 1 to 5 for the step that failed.
  EXPECT_EQ(WaitForProcess(StartProcess([this] {
              rlimit limits{};
              ::getrlimit(RLIMIT_NOFILE, &limits);
              // Just the soft limit is lowered. The hard one is passed on as it was, which leaves
              // room for more than 100 files.
              rlim_t const usual = limits.rlim_cur = 100;
              if (::setrlimit(RLIMIT_NOFILE, &limits) != 0) return 1;
              std::vector<std::unique_ptr<File>> files;
              for (int i = 0; i < 300; ++i) {
                // Kept in the vector so that all 300 stay open together, three times what the soft
                // limit allows.
                files.push_back(std::make_unique<File>(folder.Get(std::to_string(i))));
                if (files.back()->Create() != 0 || files.back()->Open(File::kPermissionReadWrite) != 0)
                  return 2;
              }
              // Whoever raises the limit to open a file has to put it back to 100.
              if (::getrlimit(RLIMIT_NOFILE, &limits) != 0 || limits.rlim_cur != usual) return 3;
              // These 50 copies need numbers below 100. They get them only if the 300 files have
              // left that range mostly free.
              for (int i = 0; i < 50; ++i) {
                if (::dup(STDERR_FILENO) < 0) return 4;
              }
              File other(files.back()->GetPath());  // a lock outlasts the change of its number
              return other.Open(File::kPermissionRead) == kErrorPermission ? 0 : 5;
            })),
            0);
}

TEST_F(FileTest, AFullDiskIsReportedWithItsPlace) {
  // On Linux each write to this device fails as if the disk were full.
  File full(UniversalPath(unistring(u"/dev/full")));
  ASSERT_EQ(full.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(Put(full, "x", 0), 809);

  FileFaults faults;
  // Of the 300 bytes meant for offset 1000 only 100 arrive. The count must say so, and the detail
  // of the error names the first byte that is missing: 1000 + 100 = 1100.
  faults.Shorten(FileFaults::kWrite, 1, 100);
  std::string const text(300, 'a');
  std::uint32_t count = 0;
  Error const error = file.Write(text.data(), 300, 1000, count);
  EXPECT_EQ(error, 809);
  EXPECT_EQ(count, 100u);
  std::int32_t number = 0;
  std::int64_t offset = 0;
  EXPECT_TRUE(ErrorDetail::Retrieve(error, number, offset));
  EXPECT_EQ(offset, 1100);

  File copy(folder.Get("b.dat"));
  ASSERT_EQ(copy.Create(), 0);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  // The source has 1100 bytes by now, more than two buffers of 400, so the copy takes several
  // writes. An error in a later one must come out of CopyData as well.
  faults.Fail(FileFaults::kWrite, 3, ENOSPC, true);
  EXPECT_EQ(file.CopyData(copy, 400, nullptr), 809);
}

TEST_F(FileTest, AFailedFlushIsNotForgotten) {
  FileFaults faults;
  // Only the first flush is made to fail, yet the second must fail too: the system may report lost
  // data once and then call the next flush a success. Opening the file again clears the error.
  faults.Fail(FileFaults::kFlush, 1, EIO);
  EXPECT_EQ(file.Flush(false), 20409);
  EXPECT_EQ(file.Flush(true), 20409);
  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(file.Flush(true), 0);
}

TEST_F(FileTest, AFolderThatCanNotBeWrittenRefusesFiles) {
  ASSERT_EQ(file.Close(), 0);
  // The rights are set before the change of user, since nobody may not change what belongs to
  // root.
  ASSERT_EQ(::chmod(folder.GetPath().c_str(), 0555), 0);
  ASSERT_EQ(::chmod((folder.GetPath() + "/a.dat").c_str(), 0444), 0);
  Nobody const nobody;
  File fresh(folder.Get("new.dat"));
  EXPECT_EQ(fresh.Create(), 20402);
  EXPECT_EQ(file.Open(File::kPermissionReadWrite), 20402);
  // The caller also learns why the file is read-only, and reading it is still allowed.
  Error reason;
  EXPECT_TRUE(file.IsReadOnly(reason));
  EXPECT_EQ(reason, 20402);
  EXPECT_EQ(file.Open(File::kPermissionRead), 0);
}

// A closed descriptor's number goes to the next file that is opened: a read that still uses it gets foreign
// data.
TEST_F(FileTest, AReadNeverReachesTheNextFile) {
  File other(folder.Get("b.dat"));
  ASSERT_EQ(other.Create(), 0);
  ASSERT_EQ(other.Open(File::kPermissionReadWrite), 0);
  // Both files hold 64 bytes, as many as a reader asks for, so a good read returns 0 and its first
  // letter tells which file it came from.
  ASSERT_EQ(Put(file, std::string(64, 'a'), 0), 0);
  ASSERT_EQ(Put(other, std::string(64, 'b'), 0), 0);
  ASSERT_EQ(other.Close(), 0);
  std::atomic<bool> stop{false};
  std::atomic<int> foreign{0};
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i) {
    readers.emplace_back([&] {
      while (!stop) {
        char buffer[64];
        std::uint32_t count = 0;
        // Errors are no failure here, as the file is closed part of the time. Only a read that
        // succeeds with another file's letter counts.
        if (file.Read(buffer, sizeof buffer, 0, count) == 0 && buffer[0] != 'a') ++foreign;
      }
    });
  }
  for (int i = 0; i < 500; ++i) {
    // Opening the other file right after this Close may give it the number just freed. A reader
    // that had taken that number before and uses it now would see "b".
    EXPECT_EQ(file.Close(), 0);
    EXPECT_EQ(other.Open(File::kPermissionRead), 0);
    EXPECT_EQ(other.Close(), 0);
    EXPECT_EQ(file.Open(File::kPermissionRead), 0);
  }
  // Has to be set before joining, or the readers would never end.
  stop = true;
  for (std::thread& reader : readers) reader.join();
  EXPECT_EQ(foreign, 0);
}

// Else a thread of the engine tells something that has gone.
TEST_F(FileTest, AWatchEndsWithTheCallsThatItKnows) {
  // Holds the write in Before until the watcher has been unset, and notes in After that the call
  // is through.
  struct Watch final : FileWatcher {
    std::atomic<bool> isTold{false};
    std::atomic<bool> hasEnded{false};
    int Before(Operation, int, std::int64_t, std::size_t&) override {
      for (isTold = true; sWatcher != nullptr;) std::this_thread::yield();
      return 0;
    }
    void After(Operation, int) override { hasEnded = true; }
  } watch;
  FileWatcher::sWatcher = &watch;
  std::thread writer([&] { EXPECT_EQ(Put(file, "word", 0), 0); });
  while (!watch.isTold) std::this_thread::yield();
  // Must unset the watcher first and then wait for the calls that still know it. The other way
  // round, it and the writer would wait for each other for ever. Without waiting, After could
  // reach a watcher that is already destroyed.
  WatchedCall::EndWatch();
  EXPECT_TRUE(watch.hasEnded);
  writer.join();
}

TEST_F(FileTest, AHostileNameOpensNoOtherFile) {
  // The ten characters include a zero in the middle. A C function would stop there and open a.dat,
  // which exists, so the name must be refused as a whole.
  UniversalPath const path(u"file", file.GetPath().GetPath(), unistring(u"a.dat\0.jpg", 10));
  EXPECT_FALSE(path.Exists());
  EXPECT_EQ(File(path).Open(File::kPermissionProbe), 20405);
}

TEST_F(FileTest, TemporaryFilesGoWhenTheyAreClosed) {
  File temporary;
  UniversalPath const path = temporary.GetPath();
  ASSERT_EQ(temporary.Create(), 0);
  ASSERT_EQ(temporary.Open(File::kPermissionReadWrite), 0);
  // Opening it anew must not count as the close that deletes it.
  ASSERT_EQ(temporary.Open(File::kPermissionReadWrite, File::kReopen), 0);
  EXPECT_TRUE(path.Exists());
  EXPECT_EQ(temporary.Close(), 0);
  EXPECT_FALSE(path.Exists());
  // But not what somebody has put in the place of one.
  File another;
  ASSERT_EQ(temporary.Create(), 0);
  ASSERT_EQ(temporary.Open(File::kPermissionReadWrite), 0);
  ASSERT_EQ(another.Create(), 0);
  // Another file now has the name of the temporary one. Closing must compare more than the name;
  // that Delete succeeds afterwards shows the other file is still there.
  EXPECT_EQ(another.Rename(path), 0);
  EXPECT_EQ(temporary.Close(), 0);
  EXPECT_EQ(path.Delete(), 0);
  struct stat info {};
  std::string const own = Directory::GetTemporaryDirectory().GetPath().StdioPath();
  ASSERT_EQ(::stat(own.c_str(), &info), 0);
  // The folder for temporary files is open to its owner alone.
  EXPECT_EQ(info.st_mode & 0777, 0700u);
}

// As old systems have named folders, which no path can say.
// Another process may keep what it finds there, as it does with what is left of a creation that was broken off.
TEST_F(FileTest, NobodyGetsAFileThatIsAboutToGo) {
  file.SetDeleteOnClose();
  // Starts as true, so the test also fails if the hook is not called at all.
  bool isThere = true;
  std::function<void()> const look = [&] { isThere = file.Exists(); };
  gBeforeLock = &look;  // or before it is given back
  EXPECT_EQ(file.Close(), 0);
  EXPECT_FALSE(isThere);
}

TEST_F(FileTest, TemporaryFilesNeedNoFolderWhoseNameIsNoText) {
  // A lone E9 byte is not valid UTF-8, but the file system takes it as a name.
  std::string const old = folder.GetPath() + "/Ren\xE9";
  ASSERT_TRUE(std::filesystem::create_directory(old));
  ::setenv("TMPDIR", old.c_str(), 1);
  File temporary;
  EXPECT_EQ(temporary.Create(), 0);
  ::setenv("TMPDIR", "/tmp", 1);
  EXPECT_EQ(temporary.Delete(), 0);
}

// A service may have the TMPDIR of who has started it, and no home.
TEST_F(FileTest, TemporaryFilesNeedNoFolderThatOthersHaveChosen) {
  pid_t const service = StartProcess([] {
    // /dev/null is no folder, so nothing can be made below it. The child sets the variables for
    // itself alone.
    for (char const* const name : {"TMPDIR", "VELMAR_HOME"}) ::setenv(name, "/dev/null", 1);
    File temporary;
    bool const isMade = temporary.Create() == 0;
    return isMade && temporary.Delete() == 0 ? 0 : 1;
  });
  EXPECT_EQ(WaitForProcess(service), 0);
}

TEST_F(FileTest, RenamingReplacesAndCopyingTransforms) {
  // Adds one to each byte, which turns "a" into "b". The 9000 bytes come in pieces that start at
  // multiples of 4096, here 0, 4096 and 8192.
  struct Adder : FileCopyTransformer {
    Error operator()(void* buffer, std::uint32_t length, std::int64_t offset) override {
      EXPECT_EQ(offset % 4096, 0);
      for (std::uint32_t i = 0; i < length; ++i) static_cast<char*>(buffer)[i] += 1;
      return 0;
    }
  };
  ASSERT_EQ(Put(file, std::string(9000, 'a'), 0), 0);
  File copy(folder.Get("b.dat"));
  ASSERT_EQ(copy.Create(), 0);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  // Longer than the source on purpose: the copy has to end at 9000 bytes with no "x" left behind.
  ASSERT_EQ(Put(copy, std::string(20000, 'x'), 0), 0);
  Adder adder;
  ASSERT_EQ(file.CopyData(copy, 4096, &adder), 0);
  EXPECT_EQ(Content(copy), std::string(9000, 'b'));

  // The identifier belongs to the file and not to its name, so it survives the renaming, and the
  // open file stays usable.
  std::uint64_t const identifier = copy.GetFileIdentifier();
  ASSERT_EQ(copy.Rename(file.GetPath()), 0);
  EXPECT_EQ(copy.Flush(true), 0);
  EXPECT_EQ(copy.GetFileIdentifier(), identifier);
  File again(folder.Get("a.dat"));
  // A probe gets in although the copy is still open for writing under this name.
  ASSERT_EQ(again.Open(File::kPermissionProbe), 0);
  EXPECT_EQ(Content(again), std::string(9000, 'b'));
}

TEST_F(FileTest, APowerCutTakesWhatWasNotFlushed) {
  std::string const old(1024, 'o');
  ASSERT_EQ(Put(file, old, 0), 0);
  std::set<std::string> outcomes;
  for (std::uint64_t seed = 0; seed < 40; ++seed) {
    FileFaults faults;
    ASSERT_EQ(file.Flush(false), 0);
    // The first write replaces sector 0, the second replaces sector 1 and adds a third. None of
    // this is flushed, so each part may or may not survive the cut.
    ASSERT_EQ(Put(file, std::string(512, '1'), 0), 0);
    ASSERT_EQ(Put(file, std::string(1024, '2'), 512), 0);
    faults.CutPower(seed);
    EXPECT_EQ(Put(file, "x", 0), 20409);
    faults.RestorePower();
    std::string const found = Content(file);
    ASSERT_GE(found.size(), 1024u);
    // Seed 0 loses all that was not flushed.
    if (seed == 0) {
      EXPECT_EQ(found, old);
    }
    // Notes the first and last byte of both old sectors and the first byte behind them, or "-" if
    // the file ends at 1024.
    outcomes.insert(
        {found[0], found[511], found[512], found[1023], found.size() == 1024 ? '-' : found[1024]});
    // Back to the old content for the next round, whose flush makes it lasting.
    ASSERT_EQ(file.SetEOF(1024), 0);
    ASSERT_EQ(Put(file, old, 0), 0);
  }
  // Each sector is old or new as a whole, and the end is there, zero or cut off, in all combinations.
  for (std::string const& outcome : outcomes) {
    EXPECT_EQ(outcome[0], outcome[1]);
    EXPECT_EQ(outcome[2], outcome[3]);
  }
  // Two states for each of the first two sectors and three for the end: 2 * 2 * 3 = 12. Fewer
  // would mean that the seeds miss a case.
  EXPECT_EQ(outcomes.size(), 12u);
}

TEST_F(FileTest, ACutShorteningLosesNothingElse) {
  std::string const old(4096, 'o');
  for (std::uint64_t seed = 0; seed < 20; ++seed) {
    FileFaults faults;
    ASSERT_EQ(Put(file, old, 0), 0);
    ASSERT_EQ(file.Flush(false), 0);
    // Armed after the flush that secures the old content, so the cut hits the one that should
    // secure the shortening.
    faults.CutPowerAt(FileFaults::kFlush, 1, seed);
    ASSERT_EQ(file.SetEOF(1000), 0);
    EXPECT_EQ(file.Flush(false), 20409);
    faults.RestorePower();
    std::string const found = Content(file);
    EXPECT_EQ(found, old.substr(0, found.size()));
    // Either length is fine, but nothing between them, and seed 0 keeps the old one.
    EXPECT_TRUE(found.size() == 4096 || (seed != 0 && found.size() == 1000));
    // A failed flush sticks to the open file, so the next round needs it opened again.
    ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  }
}

TEST(DirectoryTest, FoldersAreMadeWalkedAndDeleted) {
  TestFolder root;
  Directory folder(root.Get("a/b/"));
  // Create makes one level only and fails as "a" is not there yet. CreateIfNotExists makes the
  // whole way.
  EXPECT_EQ(folder.Create(), 20405);
  ASSERT_EQ(folder.CreateIfNotExists(), 0);
  EXPECT_EQ(folder.Create(), 20406);
  EXPECT_EQ(Directory(UniversalPath(u"plain.txt")).CreateIfNotExists(), 0);  // the working folder
  for (char const* name : {"top.txt", "a/one.TXT", "a/b/two.txt", "a/b/three.dat"}) {
    ASSERT_EQ(File(root.Get(name)).Create(), 0);
  }
  Directory top(root.Get(""));
  unistring const extension(u"txt");
  // Depth 1 finds top.txt, depth 2 also one.TXT, as case does not matter, and depth 3 also
  // two.txt.
  for (auto const& [depth, count] : {std::pair(1, 1u), {2, 2u}, {3, 3u}}) {
    std::vector<UniversalPath> found;
    EXPECT_EQ(top.ProcessFiles(BuildPathListExtensionFunctor(found, extension), depth), 0);
    EXPECT_EQ(found.size(), count);
  }
  // An error from the function ends the walk and is handed on.
  EXPECT_EQ(top.ProcessFiles([](UniversalPath const&) { return Error(1); }, 1), 1);
  // Who deletes what he has walked means nothing that lies behind links; and some lead back.
  std::filesystem::create_symlink("..", root.GetPath() + "/a/b/back");
  // With links back up and sideways, a depth of 100 must still find just the four real files, each
  // once.
  std::filesystem::create_symlink("b", root.GetPath() + "/a/twin");
  std::vector<UniversalPath> walked;
  EXPECT_EQ(top.ProcessFiles(BuildUniversalPathListFunctor(walked), 100), 0);
  EXPECT_EQ(walked.size(), 4u);
  auto const folders = top.EnumerateContents([](Directory::Entry const& entry) { return entry.isFolder; });
  ASSERT_EQ(folders.size(), 1u);
  EXPECT_EQ(folders[0].name, u"a");
  // 86400 seconds after the epoch is the start of January 2, 1970.
  timeval const secondDay[2] = {{86400, 0}, {86400, 0}};
  ASSERT_EQ(::utimes((root.GetPath() + "/top.txt").c_str(), secondDay), 0);
  auto const files = top.EnumerateContents([](Directory::Entry const& entry) { return !entry.isFolder; });
  ASSERT_EQ(files.size(), 1u);
  EXPECT_EQ(files[0].changed, DateTime(1970, 1, 2, 0, 0, 0, 0).GetDaysSinceEpoch());

  EXPECT_EQ(folder.Delete(), 20402);
  // A path with ".." in it and an empty one are refused, because deleting could hit far more than
  // was meant.
  EXPECT_EQ(Directory(root.Get("a/b/../")).DeleteAll(), 5);
  EXPECT_EQ(Directory().DeleteAll(), 5);
  EXPECT_EQ(Directory(root.Get("a/")).DeleteAll(), 0);
  EXPECT_FALSE(folder.Exists());
  EXPECT_TRUE(root.Get("top.txt").Exists());
}

// A process that is just starting has all files of its parent for a moment.
TEST_F(FileTest, OpensAgainWhileOthersStartProcesses) {
  File file(folder.Get("File"));
  ASSERT_EQ(file.Create(0600), 0);
  std::atomic<bool> isDone{false};
  // Keeps starting children one after the other. Each holds copies of the open descriptors until
  // its program is loaded, and with them a lock that was given back here.
  std::thread starter([&] {
    char name[] = "true";
    char* const arguments[] = {name, nullptr};
    for (pid_t child = 0; !isDone && ::posix_spawnp(&child, name, nullptr, nullptr, arguments, environ) == 0;)
      ::waitpid(child, nullptr, 0);
  });
  int refused = 0;
  for (int i = 0; i < 3000; ++i) {
    // A lock held by such a child is gone in a moment, so Open has to try again before it refuses.
    refused += file.Open(File::kPermissionReadWrite) != 0;
    static_cast<void>(file.Close());
  }
  isDone = true;
  starter.join();
  EXPECT_EQ(refused, 0);

  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  // The child closes the copy it has inherited. That must not take the lock away from the parent.
  EXPECT_EQ(WaitForProcess(StartProcess([&] { return file.Close().GetCode(); })), 0);
  EXPECT_EQ(File(file.GetPath()).Open(File::kPermissionReadWrite),
            kErrorPermission);  // it is still in use here
}

}  // namespace Velmar
