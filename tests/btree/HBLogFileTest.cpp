/*
 * Checks the redo log of a tree file by bringing an older copy up to date with it. Most tests
 * close a filled file and copy it, reopen it with a log, change it, and then apply the records to
 * the copy one by one. Others read the records themselves, to see where a log begins and ends.
 * File watchers make writes fail, or run code in the middle of a flush, and have to be unhooked
 * before the results are read.
 */
#include "HBLogFile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <functional>
#include <thread>

#include "../support/FileFaults.h"
#include "HBEncryptionInfo.h"
#include "TreeFile.h"
#include "support/WatchedCall.h"
#include "vaultine/btree/FileLock.h"

namespace Velmar {
namespace {

// Writes the keys first to first + count - 1, each with its own number in the value.
// PutNames(file, 2000, 9000, "new ") ends with key 10999 and the value "new 10999", which several
// tests look up afterwards.
void PutNames(HBFile& file, int first, int count, char const* name) {
  HBPosition root(&file, KNull);
  for (int i = first; i < first + count; ++i)
    root.Put(HBSerialKey<9>(i), unistring::FromASCII(name + std::to_string(i)));
}

// Leaves the file closed.
UniversalPath FillAndCopy(TreeFile& file) {
  PutNames(*file, 1, 3000, "old ");
  // The copy is made from what is on the disk, so the file has to be closed before it.
  EXPECT_EQ(file->Close(), 0);
  UniversalPath const path = file.GetPath("copy.jkd12");
  std::filesystem::copy_file(file.GetPath().StdioPath(), path.StdioPath());
  return path;
}

// Opens it, and answers where the log of its changes is.
UniversalPath ChangeWithLog(TreeFile& file) {
  UniversalPath const log = file.GetPath("changes.log");
  EXPECT_EQ(file->Open(File::kPermissionReadWrite), 0);
  // The log has to begin before the first change after the copy was made, or the copy couldn't
  // catch up with it.
  EXPECT_EQ(file->SetLogFile(log), 0);
  PutNames(*file, 2000, 9000, "new ");
  return log;
}

// Brings an open copy to where the log ends, as an application does with its backups.
void BringForward(HBFile& copy, UniversalPath const& path, std::uint32_t leftOut = 0, bool wasClosed = true) {
  HBLogFile log(path);
  ASSERT_EQ(log.Open(File::kPermissionRead), 0);
  EXPECT_EQ(log.WasDBClosed(), wasClosed);
  // Both numbers are unsigned: without this check, leaving out more records than there are would
  // wrap around in the loop below and give a huge limit.
  ASSERT_GT(log.GetLogRecordCount(), leftOut);
  while (log.GetCurrentLogRecord() < log.GetLogRecordCount() - leftOut) {
    std::unique_ptr<HBLogRecord> const record = log.GetNextLogRecord();
    ASSERT_TRUE(record);
    // Such a record has no page image to apply. Its page number tells how long the file is, and
    // the copy is made longer or shorter to match.
    if (record->GetType() == HBLogRecord::kNewEOF) {
      EXPECT_EQ(copy.SetPagedEOF(record->GetPage(), 4096), 0);
    } else {
      EXPECT_EQ(copy.ApplyRedoLog(*record), 0);
    }
  }
  EXPECT_EQ(log.Close(false), 0);
}

// Compares keys and values from the root down, not the bytes on the disk.
bool AreAlike(HBFile& a, HBFile& b) { return HBPosition(&a, KNull).ContentsIdentical(HBPosition(&b, KNull)); }

TEST(HBLogFileTest, ACopyFollowsItsFile) {
  TreeFile file;
  HBFile copy(FillAndCopy(file));
  UniversalPath const log = ChangeWithLog(file);
  ASSERT_EQ(file->Flush(), 0);
  std::uintmax_t const most = std::filesystem::file_size(file.GetPath().StdioPath());
  HBPosition root(file.Get(), KNull);
  // Deleting keys 1 to 4999 makes the file shorter when it is closed, so the log also has to
  // shorten the copy.
  for (int i = 1; i < 5000; ++i) root.Delete(HBSerialKey<9>(i));
  ASSERT_EQ(file->Close(), 0);

  ASSERT_LT(std::filesystem::file_size(file.GetPath().StdioPath()), most);

  // What was read from the copy before counts no more.
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(copy.Verify(nullptr), 0);
  BringForward(copy, log);
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  EXPECT_TRUE(AreAlike(copy, *file));
  EXPECT_EQ(std::filesystem::file_size(copy.GetPath().StdioPath()),
            std::filesystem::file_size(file.GetPath().StdioPath()));
  EXPECT_EQ(copy.GetSCN(), file->GetSCN());
  // The same changes go into both files, to see that the copy can be written like any other file
  // after the log was applied.
  PutNames(copy, 20000, 1000, "later ");
  PutNames(*file, 20000, 1000, "later ");
  ASSERT_EQ(copy.Close(), 0);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(copy.Verify(nullptr), 0);
  EXPECT_TRUE(AreAlike(copy, *file));
}

TEST(HBLogFileTest, ABrokenOffLogIsNoticed) {
  TreeFile file;
  HBFile copy(FillAndCopy(file));
  UniversalPath const log = ChangeWithLog(file);
  ASSERT_EQ(file->Close(), 0);

  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  // Without the last 20 records the copy is between two states. It can still be closed, but a
  // plain Open refuses it afterwards.
  BringForward(copy, log, 20);
  ASSERT_EQ(copy.Close(), 0);
  EXPECT_NE(copy.Open(File::kPermissionReadWrite), 0);
  // The rest of the log makes it whole.
  ASSERT_EQ(copy.ForceOpen(File::kPermissionReadWrite), 0);
  // This starts over at the first record, so most of the records are applied a second time, which
  // must do no harm.
  BringForward(copy, log);
  ASSERT_EQ(copy.Close(), 0);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  EXPECT_TRUE(AreAlike(copy, *file));
}

TEST(HBLogFileTest, EndsWithTheLastFlushOfALostFile) {
  TreeFile file;
  HBFile copy(FillAndCopy(file));
  UniversalPath const log = ChangeWithLog(file);
  ASSERT_EQ(file->Flush(), 0);
  {
    FileLock const alone(file.Get());  // the engine flushes nothing of it meanwhile
    PutNames(*file, 2000, 20000, "lost ");
    // The names "lost 2000" to "lost 21999" were never flushed, and the log must not bring them
    // into the copy.
    file->ForceClose(kErrorReadWrite);  // as when its disk fails
  }
  static_cast<void>(file->Close());

  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  BringForward(copy, log, 0, false);
  ASSERT_EQ(copy.Close(), 0);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  unistring name;
  // Key 10999 was written twice, first as "new" and flushed, then as "lost". Finding the first
  // value shows that the log ends with the flush.
  EXPECT_TRUE(HBPosition(&copy, KNull).Get(HBSerialKey<9>(10999), name));
  EXPECT_EQ(name, u"new 10999");
}

TEST(HBLogFileTest, ABackupThatWasBroughtForwardOutlivesAPowerCut) {
  TreeFile file;
  HBFile copy(FillAndCopy(file));
  UniversalPath const log = ChangeWithLog(file);
  ASSERT_EQ(file->Close(), 0);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  {
    FileFaults faults;
    BringForward(copy, log);
    // The flush comes before the power cut, so what it reported as written has to be there when
    // the copy is opened again.
    ASSERT_EQ(copy.Flush(), 0);
    faults.CutPower();
    static_cast<void>(copy.Close());
  }
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  unistring name;
  EXPECT_TRUE(HBPosition(&copy, KNull).Get(HBSerialKey<9>(10999), name));
  EXPECT_EQ(name, u"new 10999");
}

TEST(HBLogFileTest, PagesWithOtherKeysSpoilNoCopy) {
  TreeFile plain;
  HBFile source(plain.GetPath("source.jkd12"));
  HBFile copy(plain.GetPath("copy.jkd12"));
  // Both files are made with the same pass phrase, and still the pages of one are refused by the
  // other. The third file, plain, has no encryption set here and must refuse them too.
  for (HBFile* const file : {&source, &copy}) {
    HBEncryptionInfo info;
    info.GenerateWithUserKeyAndType(u"secret", HBEncryptionInfo::kAES128, HBEncryptionInfo::kFromPassPhrase);
    ASSERT_EQ(file->CreateOpen(nullptr, &info), 0);
  }
  UniversalPath const path = plain.GetPath("changes.log");
  ASSERT_EQ(source.SetLogFile(path), 0);
  for (HBFile* const file : {&source, &copy, plain.Get()}) PutNames(*file, 1, 3000, "old ");
  ASSERT_EQ(source.Close(), 0);

  HBLogFile log(path);
  ASSERT_EQ(log.Open(File::kPermissionRead), 0);
  int pages = 0;
  while (std::unique_ptr<HBLogRecord> const record = log.GetNextLogRecord()) {
    // Records without a page image, and images with LSN 0, are left out, as the refusal is
    // expected just for the others.
    if (record->GetType() != HBLogRecord::kPageImage || record->GetLSN() == 0) continue;
    ++pages;
    EXPECT_EQ(copy.ApplyRedoLog(*record), 824);
    EXPECT_EQ(plain->ApplyRedoLog(*record), 824);
  }
  // Without this the test would also pass if the loop had found no page to try.
  EXPECT_GT(pages, 2);
  // A refused record must leave the file as it was, so both still verify after all these attempts.
  EXPECT_EQ(copy.Verify(nullptr), 0);
  EXPECT_EQ(plain->Verify(nullptr), 0);
  EXPECT_EQ(log.Close(false), 0);
}

// Each write fails the first time, one of them just behind the head of a record.
TEST(HBLogFileTest, HasAllRecordsWhenItsWritesFailOnce) {
  constexpr std::uint32_t kRecords = 3100;
  struct Watch : FileWatcher {
    // The flag flips on writes alone: the first write sets it and fails with EIO, the second
    // clears it and goes through, the third fails again.
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      return operation == kWrite && (fails = !fails) ? EIO : 0;
    }
    void After(Operation, int) override {}
    bool fails = false;
  } disk;
  TestFolder const folder;
  HBLogFile log(folder.Get("changes.log"));
  ASSERT_EQ(log.CreateOpen(u"Shop", 1), 0);
  // The log turns this record down. It must not be counted either, as the count further down is
  // exactly kRecords.
  EXPECT_FALSE(log.AddNewRecord(
      std::make_unique<HBLogRecord>(1, u"/nowhere/", u"Photos/", u"a", u"b", HBLogRecord::kContainerStored)));
  std::string const page(4096, 'p');
  // The watcher is hooked in after CreateOpen, so the writes that create the log don't fail.
  FileWatcher::sWatcher = &disk;
  // The results are ignored because a failed write may show up in any of these calls. What counts
  // is that nothing is missing in the end.
  for (std::uint32_t i = 1; i <= kRecords; ++i)
    static_cast<void>(log.AddNewRecord(std::make_unique<HBLogRecord>(i, i, page.data(), 4096)));
  // From here on writes succeed, so KeepRecords can put down whatever is still waiting and has to
  // answer 0.
  WatchedCall::EndWatch();
  ASSERT_EQ(log.KeepRecords(), 0);
  EXPECT_EQ(log.GetLogRecordCount(), kRecords);
  for (std::uint32_t i = 1; i <= kRecords; ++i) {
    std::unique_ptr<HBLogRecord> const record = log.GetNextLogRecord();
    ASSERT_TRUE(record) << i;
    ASSERT_EQ(record->GetPage(), i);
    ASSERT_EQ(record->GetBuffLength(), 4096);
  }
}

// Its disk is full for long, and those who enter data go on.
TEST(HBLogFileTest, EndsWithTheLastWholeFlushWhenTooMuchWaits) {
  constexpr int kPages = 17000;
  struct Watch : FileWatcher {
    explicit Watch(UniversalPath const& path) : name(path.StdioPath()) {}
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      std::error_code error;
      // On Linux the links in /proc/self/fd lead from a descriptor to its file, so writes to the
      // log fail while those to the tree file go through. If a link can't be read, the path is
      // empty and matches nothing.
      bool const isLog =
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), error) == name;
      return operation == kWrite && isLog ? ENOSPC : 0;
    }
    void After(Operation, int) override {}
    std::filesystem::path const name;
  };
  TreeFile file;
  HBFile copy(FillAndCopy(file));
  UniversalPath const path = ChangeWithLog(file);
  ASSERT_EQ(file->Flush(), 0);
  Watch disk(path);
  FileWatcher::sWatcher = &disk;
  PutNames(*file, 2000, 9000, "lost ");
  // A log that can't be written must not stop the file itself from being flushed.
  EXPECT_EQ(file->Flush(), 0);
  char page[4096];
  std::uint32_t count = 0;
  EXPECT_EQ(file->Read(page, sizeof page, file->GetPageOffset(2), count), 0);
  // Page 2 is written back with the content just read, so the tree stays whole while the log gets
  // more and more to hold: 17000 pages of 4096 bytes are about 70 million bytes.
  for (int i = 0; i < kPages; ++i)
    ASSERT_EQ(file->Write(page, sizeof page, 1, 2, file->GetPageOffset(2), count, sizeof page), 0);
  WatchedCall::EndWatch();
  // The file has given up its log by now and goes on without one.
  EXPECT_FALSE(file->GetLogFilePath().IsValid());
  unistring const picture = file.GetPath("Photo.jpg").GetCommandLineFormat();
  EXPECT_TRUE(file->AddRedoLogForRemoteStorageChange(picture, {}, {}, false));  // or nobody could store one
  PutNames(*file, 2000, 9000, "later ");
  EXPECT_EQ(file->Flush(), 0);
  EXPECT_EQ(file->SetLogFile(path), 20406);

  // Who begins another one hears that this one isn't whole, and can go on with a new copy.
  UniversalPath const next = file.GetPath("next.log");
  // The first attempt reports that the old log is incomplete, and the second one with the same
  // path succeeds.
  EXPECT_EQ(file->SetLogFile(next), 20409);
  EXPECT_EQ(file->SetLogFile(next), 0);
  EXPECT_TRUE(file->GetLogFilePath() == next);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  // The log still brings the copy to its last whole flush, so key 10999 is "new" there, neither
  // "lost" nor "later".
  BringForward(copy, path, 0, false);
  ASSERT_EQ(copy.Close(), 0);
  ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
  unistring name;
  EXPECT_TRUE(HBPosition(&copy, KNull).Get(HBSerialKey<9>(10999), name));
  EXPECT_EQ(name, u"new 10999");
}

// Does something once, while a flush writes the pages of a file.
struct AmidFlush : FileWatcher {
  // The name and the action are set before sWatcher points here, since writes may arrive from that
  // moment on.
  AmidFlush(TreeFile const& file, std::function<void()> action)
      : name(file.GetPath().StdioPath()), act(std::move(action)) {
    sWatcher = this;
  }
  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
    std::error_code error;
    // Writes below offset 4096 touch the first page and don't count as the start of the pages.
    bool const isPage =
        operation == kWrite && offset >= 4096 &&
        std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), error) == name;
    // The exchange lets a single write run the action, even if other threads write at the same
    // time or the action causes writes itself.
    if (isPage && !hasBegun.exchange(true)) act();
    return 0;
  }
  void After(Operation, int) override {}
  std::filesystem::path const name;
  std::function<void()> const act;
  std::atomic<bool> hasBegun{false};
};

// Somebody begins the next log while pages are written.
TEST(HBLogFileTest, EndsWithAWholeFlushWhenTheNextOneBegins) {
  TreeFile file;
  FillAndCopy(file);
  UniversalPath const path = ChangeWithLog(file);
  EXPECT_EQ(file->Flush(), 0);
  std::atomic<bool> isDone{false};
  std::thread next;
  AmidFlush disk(file, [&] {
    next = std::thread([&] {
      EXPECT_EQ(file->SetLogFile(file.GetPath("next.log")), 0);
      isDone = true;
    });
    // Waits at most about 100 milliseconds instead of joining: if SetLogFile has to wait for the
    // flush, and the flush waits here, a join would never return.
    for (int i = 0; i < 100 && !isDone; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  });
  PutNames(*file, 2000, 9000, "now ");  // in pages that have their room already
  EXPECT_EQ(file->Flush(), 0);
  WatchedCall::EndWatch();
  // The thread exists only if a page was written during the flush, so this also shows that the
  // action has run.
  ASSERT_TRUE(next.joinable());
  next.join();
  HBLogFile log(path);
  ASSERT_EQ(log.Open(File::kPermissionRead), 0);
  std::unique_ptr<HBLogRecord> last;
  while (std::unique_ptr<HBLogRecord> record = log.GetNextLogRecord()) last = std::move(record);
  ASSERT_TRUE(last);
  // The old log must end with the length record that closes a flush, not with a page from the
  // middle of one.
  EXPECT_EQ(last->GetType(), HBLogRecord::kNewEOF);
}

// After a kill the next log begins with what the file has by then, and only a higher number shows that this one lacks some of it.
TEST(HBLogFileTest, EndsWithTheChangesOfItsPages) {
  TreeFile file;
  FillAndCopy(file);
  UniversalPath const path = ChangeWithLog(file);
  UniversalPath const next = file.GetPath("next.log");
  EXPECT_EQ(file->Flush(), 0);
  AmidFlush disk(file, [&] {
    // The other thread is joined at once, so its change is certain to fall between two writes of
    // the same flush.
    std::thread([&] {
      PutNames(*file, 1, 1, "late ");
      unistring const picture = file.GetPath("Photo.jpg").GetCommandLineFormat();
      EXPECT_TRUE(file->AddRedoLogForRemoteStorageChange(picture, {}, {}, true));
    }).join();
  });
  PutNames(*file, 2000, 9000, "now ");  // in pages that have their room already
  EXPECT_EQ(file->Flush(), 0);
  WatchedCall::EndWatch();
  EXPECT_TRUE(disk.hasBegun);
  ASSERT_EQ(file->SetLogFile(next), 0);
  ASSERT_EQ(file->Close(), 0);

  std::uint64_t start = 0;
  for (UniversalPath const& each : {path, next}) {
    HBLogFile log(each);
    ASSERT_EQ(log.Open(File::kPermissionRead), 0);
    if (start != 0) {
      EXPECT_EQ(log.GetStartMSN(), start);
    }
    std::uint64_t newest = start;  // all may have gone to the disk before the second one began
    while (std::unique_ptr<HBLogRecord> const record = log.GetNextLogRecord()) {
      // Follows the highest LSN among the page images so far. Each length record has to carry
      // exactly that number, and so does the log as a whole, whose end is the start expected of
      // the next one.
      if (record->GetType() == HBLogRecord::kPageImage) newest = std::max(newest, record->GetLSN());
      if (record->GetType() == HBLogRecord::kNewEOF) {
        EXPECT_EQ(record->GetLSN(), newest);
      }
    }
    EXPECT_EQ(log.GetMSN(), newest);
    start = log.GetMSN();
  }
}

// By that whoever applies several sees that none is missing, also when something was just being changed, or the file was closed in between.
TEST(HBLogFileTest, EachBeginsWhereTheOneBeforeHasEnded) {
  TreeFile file;
  FillAndCopy(file);
  std::vector<UniversalPath> paths{ChangeWithLog(file)};
  // Together with changes.log this makes four logs, 1.log to 3.log being the new ones. The second
  // round closes and reopens the file first, after deleting keys 1000 to 8999.
  for (bool const closes : {false, true, false}) {
    if (closes) {
      HBPosition root(file.Get(), KNull);
      for (int i = 1000; i < 9000; ++i) root.Delete(HBSerialKey<9>(i));
      ASSERT_EQ(file->Close(), 0);
      ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    }
    paths.push_back(file.GetPath(std::to_string(paths.size()) + ".log"));
    ASSERT_EQ(file->SetLogFile(paths.back()), 0);
    // These changes aren't flushed here, so something may still be under way when the next log
    // begins.
    PutNames(*file, 12000, 100, "later ");
  }
  ASSERT_EQ(file->Close(), 0);
  std::uint64_t end = 0;
  for (UniversalPath const& path : paths) {
    HBLogFile log(path);
    ASSERT_EQ(log.Open(File::kPermissionRead), 0);
    if (end != 0) {
      EXPECT_EQ(log.GetStartMSN(), end) << path.StdioPath();
    }
    end = log.GetMSN();
  }
}

// Changes bytes of a log in place. The log must not be open meanwhile, and the bytes can't include
// a zero when they are given as a plain literal.
void Overwrite(UniversalPath const& path, std::int64_t at, std::string_view bytes) {
  File file(path);
  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  std::uint32_t written = 0;
  EXPECT_EQ(file.Write(bytes.data(), static_cast<std::uint32_t>(bytes.size()), at, written), 0);
  EXPECT_EQ(file.Close(), 0);
}

TEST(HBLogFileTest, WhatIsNoRecordEndsTheLog) {
  TreeFile file;
  UniversalPath const path = file.GetPath("changes.log");
  char const page[4096] = {};
  {
    HBLogFile log(path);
    ASSERT_EQ(log.CreateOpen(u"name", 7), 0);
    EXPECT_EQ(std::filesystem::file_size(path.StdioPath()), 176U);
    // The length of 5000 is cut to the 4096 bytes of a page. With the 16 bytes in front of it,
    // each record takes 4112 bytes after the 176 of the header.
    EXPECT_TRUE(log.AddNewRecord(std::make_unique<HBLogRecord>(9, 0, page, 5000)));
    EXPECT_TRUE(log.AddNewRecord(std::make_unique<HBLogRecord>(8, 2, page, 4096)));
    ASSERT_EQ(log.Close(false), 0);
    EXPECT_EQ(std::filesystem::file_size(path.StdioPath()), 176U + 2 * 4112);
  }
  // Offset 176 + 4112 + 12 = 4300 is the length field of the second record. The bytes 10 01 make
  // it 4097, one more than a page has.
  Overwrite(path, 176 + 4112 + 12, "\x10\x01");  // longer than any page
  {
    HBLogFile log(path);
    ASSERT_EQ(log.Open(File::kPermissionRead), 0);
    EXPECT_EQ(log.GetUUID(), u"name");
    EXPECT_EQ(log.GetStartMSN(), 7U);
    EXPECT_EQ(log.GetMSN(), 9U);
    EXPECT_FALSE(log.WasDBClosed());
    std::unique_ptr<HBLogRecord> const record = log.GetNextLogRecord();
    ASSERT_TRUE(record);
    EXPECT_EQ(record->GetBuffLength(), 4096);
    EXPECT_NE(file->ApplyRedoLog(*record), 0);  // it would replace the header
    // The second record is unreadable now, so the log ends after the first one instead of
    // reporting an error.
    EXPECT_FALSE(log.GetNextLogRecord());
    EXPECT_EQ(log.Close(false), 0);
  }
  // Offset 169 is still within the 176 bytes of the header, and with this change Open refuses the
  // whole log.
  Overwrite(path, 169, "\x02");
  HBLogFile log(path);
  EXPECT_EQ(log.Open(File::kPermissionRead), 807);
}

}  // namespace
}  // namespace Velmar
