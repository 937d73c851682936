/*
 * Copies a small database of orders in several ways (plain, compressed, as a clone without
 * records, by recovery) and checks that the result opens with the expected orders, or that a
 * refused or broken copy leaves nothing that passes for one. The fixture keeps the original open
 * in its own session, while Open looks at a copy through a second one. Lock hooks, file watchers
 * and task handlers let a test act in the middle of a copy. They point to local objects, so they
 * are taken away before those go. The crash tests work in child processes and judge them by their
 * exit codes.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <latch>
#include <set>
#include <string>
#include <thread>
#include <utility>

#include "../btree/HiddenNodes.h"
#include "../files/PassPhrase.h"
#include "../guests/NotForGuests.h"
#include "../support/BeforeLock.h"
#include "../support/Bytes.h"
#include "../support/Killed.h"
#include "../support/NetworkDisk.h"
#include "../support/WaitFor.h"
#include "DBDamagedFile.h"
#include "DBIndexDispatchQueueGroup.h"
#include "DBIndexSet.h"
#include "DBIndexTree.h"
#include "DBTaskKind.h"
#include "DBValueListIter.h"
#include "EndingTask.h"
#include "FunctionOfTest.h"
#include "HBAMBenchmark.h"
#include "HBLogFile.h"
#include "Shop.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "support/WatchedCall.h"
#include "vaultine/locks/DBLockType.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

// Starts with the orders of Ann and Bob and an indexed field Note. A test that adds an order
// before it copies can no longer compare the copy with the constant below.
class DBFileCopyTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    AddFields({{u"Note", kDataText, DBField::kIndexed}});
    AddOrder(u"Ann", u"3", u"7");
    AddOrder(u"Bob", u"2", u"5");
  }
  // Opens a copy in a session of its own.
  template <class Look>
  void Open(char const* name, Look&& look) {
    // A failed ASSERT leaves only this function, so the calling test goes on after it. The session
    // is declared before the pointer and so outlives it, also on such an early return.
    DBSession reader{DBAuthenticationInfo::EmptyInfo()};
    std::shared_ptr<DBFileUser> copy;
    ASSERT_EQ(reader.OpenFileUser(copy, engine.GetPath(name)), 0);
    look(*copy);
    ASSERT_EQ(reader.CloseFileUser(copy), 0);
  }
  // Serial number, customer, quantity, price and their product: Ann's 3 at 7 make 21.
  Orders const all{"1 Ann 3 x 7 = 21", "2 Bob 2 x 5 = 10"};
};

TEST_F(DBFileCopyTest, CopiesAreWhole) {
  ASSERT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Compressed.jkd12"), false), 0);
  // Added after both copies, so that comparing them with the two first orders also shows that a
  // copy does not follow later changes of its original.
  AddOrder(u"Eve", u"1", u"1");
  for (char const* const name : {"Copy.jkd12", "Compressed.jkd12"})
    Open(name, [&](DBFileUser& copy) { EXPECT_EQ(GetOrders(copy), all); });
  // A name that is taken is refused, not overwritten. For this reason the tests that copy
  // repeatedly use new names or delete the old copy first.
  EXPECT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), kErrorExistsAlready);
  EXPECT_EQ(file->Copy(UniversalPath()), kErrorDoesNotExist);
  EXPECT_EQ(file->CopyCompressed(UniversalPath(), false), kErrorDoesNotExist);
  // Without the privilege both ways of copying answer 9, a clone included, and the refusal comes
  // without leaving a file under the new name.
  file->SetPrivileges(KNull, false);
  EXPECT_EQ(file->Copy(engine.GetPath("Other.jkd12")), 9);
  EXPECT_EQ(file->CopyCompressed(engine.GetPath("Other.jkd12"), true), 9);
  EXPECT_FALSE(engine.GetPath("Other.jkd12").Exists());
}

// Another program makes a database of that name while the empty file that keeps it is unlocked for a moment.
TEST_F(DBFileCopyTest, CopiesTakeNoNameThatAnotherProcessHasJustUsed) {
  HBFile other(engine.GetPath("Copy.jkd12"));
  // The hook puts itself back whenever it comes too early, so it tries again before the next lock.
  // CreateOpen is reached only once the size is not 0, because the first half of the condition
  // decides alone until then.
  std::function<void()> const makeOther = [&] {
    std::int64_t size = 0;
    static_cast<void>(other.GetEOF(size));
    if (size == 0 || other.CreateOpen() != 0) {  // it is not there yet, or locked
      gBeforeLock = &makeOther;
      return;
    }
    // A record to recognise the file by: if the copy had replaced it, the search for this key at
    // the end would fail.
    HBPosition(&other, KNull).Put(HBSerialKey<9>(1), "value", 5);
    EXPECT_EQ(other.Close(), 0);
  };
  gBeforeLock = &makeOther;
  EXPECT_EQ(file->Copy(other.GetPath()), kErrorExistsAlready);
  // The hook is a local object of this test and must not run for the locks that follow, starting
  // with the Open in the next line.
  gBeforeLock = nullptr;
  ASSERT_EQ(other.Open(File::kPermissionReadWrite), 0);
  EXPECT_TRUE(HBPosition(&other, KNull).NodeExists(HBSerialKey<9>(1)));
}

// With the same pass phrase, and nowhere in the clear.
TEST_F(DBFileCopyTest, CopiesOfEncryptedFilesAreEncrypted) {
  // The file is encrypted while nobody has it open, and opened again with the pass phrase that the
  // answer object supplies.
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(EncryptFile(engine.GetPath()), 0);
  PassPhraseAnswer answer;
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  AddOrder(u"Theodora", u"1", u"1");
  ASSERT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Compressed.jkd12"), false), 0);
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Empty.jkd12"), true), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);  // whose pass phrase opens others, too
  for (char const* const name : {"Copy.jkd12", "Compressed.jkd12", "Empty.jkd12"}) {
    SCOPED_TRACE(name);
    std::string const bytes = ReadFile(engine.GetPath(name));
    // One text is in a record, the other is the name of a field, so definitions are searched for
    // as well as data. That matters for the empty copy, which has no record that could give it
    // away.
    for (char const* const text : {"Theodora", "Customer"}) EXPECT_EQ(bytes.find(text), std::string::npos);
    // The wrong phrase has to fail first; otherwise a copy that opens with any phrase, or with
    // none, would pass for encrypted.
    answer.text = u"Quiet Harbour 8";
    EXPECT_NE(session.OpenFileUser(file, engine.GetPath(name)), 0);
    answer.text = u"Quiet Harbour 7";
    Open(name, [&](DBFileUser& copy) {
      // Comparing with a string_view compares the characters, where two plain pointers would
      // compare addresses. The three orders are those of Ann, Bob and Theodora.
      EXPECT_EQ(GetOrders(copy).size(), name == std::string_view("Empty.jkd12") ? 0u : 3u);
    });
  }
  // Leaves the fixture as its set-up did, with the original open.
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

// Most go from page to page, but not those that need some for themselves.
TEST_F(DBFileCopyTest, CompressedCopiesHaveRecordsOfAllSizes) {
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  for (std::size_t i = 0; i < 600; ++i) {
    ASSERT_EQ(cursor.Create(transaction), 0);
    // The product is taken first, then the remainder. So nineteen of twenty names have at most 96
    // characters, and each twentieth can have up to 9972: order 11 gets 121 % 97 = 24, order 80
    // gets 6400 % 9973 = 6400. Order 0 gets an empty name.
    ASSERT_EQ(Put(cursor, transaction, u"Customer", unistring(i * i % (i % 20 == 0 ? 9973 : 97), u'x')), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Compressed.jkd12"), false), 0);
  Open("Compressed.jkd12", [&](DBFileUser& copy) {
    HBKey<15> records;
    records.Concat(orders, KItems);
    HBPosition const original(file->GetMainFile(), records);
    // Compares the stored nodes themselves, which covers more than the printed orders would.
    // Verify is asked in addition, since equal contents say nothing about how the pages hang
    // together.
    EXPECT_TRUE(HBPosition(copy.GetMainFile(), records).ContentsIdentical(original));
    EXPECT_EQ(copy.GetMainFile()->Verify(nullptr), 0);
  });
}

// An earlier release has hidden some. They come back, but not in a file that is only read.
TEST_F(DBFileCopyTest, CopiesLackNoHiddenRecords) {
  HBKey<15> records;
  records.Concat(orders, KItems);
  HideNodes(*file->GetMainFile(), records);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  // The session has closed the file before, and DBDamagedFile gets at it by its path. It only
  // reads, so it cannot bring the hidden records back and answers 805 rather than make a copy that
  // lacks them.
  EXPECT_EQ(DBDamagedFile(engine.GetPath()).CopyCompressed(engine.GetPath("Compressed.jkd12"), false), 805);
  EXPECT_FALSE(engine.GetPath("Compressed.jkd12").Exists());
  // Opening the file for writing is what makes the difference: the same compressed copy, under the
  // same name, now succeeds with both orders in it.
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Compressed.jkd12"), false), 0);
  Open("Compressed.jkd12", [&](DBFileUser& copy) { EXPECT_EQ(GetOrders(copy), all); });
}

// As the file itself has them once it is closed.
TEST_F(DBFileCopyTest, CopiesHaveTheGlobalValuesOfWhoHasTheFileAlone) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  // No commit follows these changes, so the copies show that a global value is taken as it stands
  // at the moment of copying: 19, then 20, then 21.
  ASSERT_EQ(Put(cursor, transaction, u"Rate", u"19"), 0);
  ASSERT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Rate", u"20"), 0);
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Compressed.jkd12"), false), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Rate", u"21"), 0);
  // Only the name goes. The open descriptor still reaches the contents, and the copy has to be
  // made from there, as nothing can be found by the path any more.
  ASSERT_EQ(engine.GetPath().Delete(), 0);  // by mistake: now only a copy can save it
  ASSERT_EQ(file->Copy(engine.GetPath("Saved.jkd12")), 0);
  for (auto const& [name, rate] :
       {std::pair("Copy.jkd12", "19"), {"Compressed.jkd12", "20"}, {"Saved.jkd12", "21"}})
    Open(name, [&, expected = rate](DBFileUser& copy) {
      EXPECT_EQ(Get(DBRecordCursor(copy, orders), u"Rate"), expected);
    });
}

TEST_F(DBFileCopyTest, CopiesGoToDisksThatReplaceNoFile) {
  for (bool const renames : {true, false}) {
    SCOPED_TRACE(renames);
    // Stands for a single round: it goes at the end of the loop's body, and the next one begins
    // with the other kind of disk.
    NetworkDisk const disk(renames);
    ASSERT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
    ASSERT_EQ(file->CopyCompressed(engine.GetPath("Compressed.jkd12"), false), 0);
    for (char const* const name : {"Copy.jkd12", "Compressed.jkd12"}) {
      Open(name, [&](DBFileUser& copy) { EXPECT_EQ(GetOrders(copy), all); });
      // The second round uses the same names, which would be refused if the files were still
      // there.
      EXPECT_EQ(engine.GetPath(name).Delete(), 0);
    }
  }
  // GetPath with an empty name gives the folder itself. A copy may have used a file of this kind
  // on its way, but must have removed it by the end on either disk.
  for (auto const& entry : std::filesystem::directory_iterator(engine.GetPath("").StdioPath()))
    EXPECT_NE(entry.path().extension(), ".qntmp");
}

// Copies often have the date in their names, which nobody uses again when one is broken off. Others may be at work beside this one.
TEST_F(DBFileCopyTest, WhatKilledProcessesHaveLeftGoesAfterADay) {
  std::string const old = engine.GetPath("velmar_copy_1_a.qntmp").StdioPath();
  std::string const recent = engine.GetPath("velmar_copy_1_b.qntmp").StdioPath();
  // Another database that somebody has led there by a link keeps what it needs after a kill.
  std::string const other = engine.GetPath("Other.jkd12").StdioPath();
  // The link is made before its target exists, which a symbolic link allows. Its name looks like
  // that of an abandoned copy, while the file it leads to is a database.
  std::filesystem::create_symlink(other, engine.GetPath("velmar_copy_1_c.qntmp").StdioPath());
  for (std::string const& path : {old, recent, other, other + ".flush"}) std::ofstream(path) << "a part";
  for (std::string const& path : {old, other}) {
    // An hour more than a day. The file behind the link is aged too, so its age cannot be what
    // protects the file beside it; the recent one keeps the time of a moment ago.
    std::filesystem::last_write_time(path,
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(25));
  }
  // An ordinary copy does the clearing up, so nothing else has to be called for it.
  ASSERT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
  EXPECT_FALSE(std::filesystem::exists(old));
  EXPECT_TRUE(std::filesystem::exists(recent));
  EXPECT_TRUE(std::filesystem::exists(other + ".flush"));
}

// Others have filled its disk before he has stored anything.
TEST_F(DBFileCopyTest, WhoHasEnteredAGlobalValueSavesAFileFromAFullDisk) {
  // Lets a write through by returning 0 and makes it fail by returning an error number. Only
  // writes that lengthen a file below the folder fail, as on a disk that is full but still takes
  // changes in place.
  struct FullFolder : FileWatcher {
    // The path is set before the object makes itself known as the watcher, so no call can find it
    // without one.
    explicit FullFolder(std::string const& folder) : path(folder) { sWatcher = this; }
    ~FullFolder() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      struct stat info {};
      // A write that ends within the file passes: in a file of 8192 bytes, 4096 bytes at offset
      // 4096 end at 8192 and are let through, while the same at offset 8192 would end at 12288 and
      // is refused.
      bool const grows = operation == kWrite && ::fstat(descriptor, &info) == 0 &&
                         offset + static_cast<std::int64_t>(size) > info.st_size;
      // The watcher is told only a descriptor. The link that Linux keeps for it under /proc gives
      // the file's name, whose beginning is compared with the folder.
      std::string const link = "/proc/self/fd/" + std::to_string(descriptor);
      return grows && std::filesystem::read_symlink(link).string().starts_with(path) ? ENOSPC : 0;
    }
    void After(Operation, int) override {}
    // A copy, not a reference, because the constructor is given a temporary string.
    std::string const path;
  };
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  // Closed and opened again, so that the user who enters the value has stored nothing in this file
  // since he opened it.
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(Put(cursor, transaction, u"Rate", u"19"), 0);
  TestFolder const elsewhere;
  // Set up last, since the new field and the entered value come before the disk is full. The
  // target folder lies elsewhere and can still grow, so a copy that first had to write to its
  // original would fail here.
  FullFolder const disk(std::filesystem::path(engine.GetPath().StdioPath()).parent_path().string());
  EXPECT_EQ(file->Copy(elsewhere.Get("Copy.jkd12")), 0);
}

// What a disk has no room for keeps nobody else from writing there.
TEST_F(DBFileCopyTest, NothingStaysOnAFullDisk) {
  // From the n-th write on no file gets longer.
  struct FullDisk : FileWatcher {
    explicit FullDisk(int n) : left(n) { sWatcher = this; }
    ~FullDisk() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      struct stat info {};
      bool const grows = operation == kWrite && ::fstat(descriptor, &info) == 0 &&
                         offset + static_cast<std::int64_t>(size) > info.st_size;
      // Only growing writes are counted, because the left side decides first. With n = 3 the first
      // two go through, and the third finds 0 left and fails, as do those after it.
      return grows && --left <= 0 ? ENOSPC : 0;
    }
    void After(Operation, int) override {}
    // Atomic because the writes it counts need not come from the thread of the test.
    std::atomic<int> left;
  };
  for (bool const isCompressed : {false, true}) {
    bool isFull = true;
    // Each round lets one more write through, so the disk becomes full at each step of the copy in
    // turn. The loop ends with the first copy that gets by with fewer writes than n; the limit of
    // 200 keeps it finite, and the check after it tells whether that copy was reached.
    for (int n = 1; isFull && n < 200; ++n) {
      SCOPED_TRACE(testing::Message() << isCompressed << " at write " << n);
      UniversalPath const copy = engine.GetPath("Copy.jkd12");
      FullDisk const disk(n);
      DBError const error = isCompressed ? file->CopyCompressed(copy, false) : file->Copy(copy);
      // The count shows whether a write was refused. The error has to agree with it, so a copy can
      // neither hide a full disk nor report one that was not full.
      isFull = disk.left <= 0;
      EXPECT_EQ(error, isFull ? kErrorDiskFull : 0);
      EXPECT_EQ(copy.Exists(), !isFull);
      EXPECT_FALSE(engine.GetPath("Copy.jkd12.flush").Exists());
      // Frees the name for the next round. After a failure there is nothing to delete, so the
      // result does not matter.
      static_cast<void>(copy.Delete());
    }
    EXPECT_FALSE(isFull);
  }
}

TEST_F(DBFileCopyTest, ClonesHaveDefinitionsAlone) {
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Clone.jkd12"), true), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath("Clone.jkd12")), 0);
  EXPECT_EQ(GetOrders(*file), Orders{});
  // The clone is used with the table key of the original, which is not looked up again: a clone
  // keeps the keys of its definitions.
  AddOrder(u"Ann", u"3", u"7");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Note", u"found"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  std::int64_t total = 0;
  std::int64_t unique = 0;
  // Counts the values in the index of Note. The clone began without records, so the single value
  // must come from the order just changed, and the index works in the clone as it did in the
  // original.
  DBIndexTree(file->GetMainFile(), orders, HBSerialKey<5>(FieldOf(cursor, u"Note").GetKey()))
      .GetCounts(DBIndexTree::kByValue, total, unique);
  EXPECT_EQ(unique, 1);
}

// They take the language of whoever opens them first.
TEST_F(DBFileCopyTest, ClonesEnterAndAllowTheSameInAnotherLanguage) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.CreateFileUser(file, engine.GetPath("Laden.jkd12"), Locale::kGerman), 0);
  // Declared outside the block because it is needed after the lists and the schema are gone, to
  // find the list in the clone.
  HBSerialKey<5> offered;  // where no field is checked by it
  {
    DBValueList rates(file->GetValueListCatalog(), KUnknown);
    ASSERT_EQ(rates.Create(), 0);
    ASSERT_EQ(rates.SetName(u"Rates"), 0);
    // Written as a German file has numbers, with a decimal comma, and with a carriage return
    // between the two values. In another language the same text would no longer mean 0.07 and
    // 0.19.
    rates.SetCustomListData(Text(u"0,07\r0,19"));
    ASSERT_EQ(rates.Commit(), 0);
    DBValueList copy(file->GetValueListCatalog(), KUnknown);
    ASSERT_EQ(copy.Duplicate(rates), 0);
    ASSERT_EQ(copy.SetName(u"Offered"), 0);
    ASSERT_EQ(copy.Commit(), 0);
    offered = HBSerialKey<5>(copy.GetKey());
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    orders = AddTable(schema, u"Orders");
    // The flags decide what each field uses of the settings below: Tax enters a constant and
    // accepts only members of the list, Day enters a date, and Share is checked by its range
    // alone.
    AddFields(schema, {{u"Tax", kDataNumber, DBField::kEnterConstant, DBField::kMemberOfValueList},
                       {u"Day", kDataDate, DBField::kEnterConstant},
                       {u"Share", kDataNumber, 0, DBField::kInRange}});
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    for (char16_t const* const name : {u"Tax", u"Day", u"Share"}) {
      DBField field(fields, fields.GetKeyByName(name));
      ASSERT_EQ(field.Open(), 0);
      // All three fields get the same settings, apart from the constant of the date field. This
      // keeps the loop simple, as settings whose flag is missing have no effect on the checks
      // below.
      field.SetEntryConstant(field.GetDataType() == kDataDate ? u"07.05.2024" : u"0,19");
      field.SetValidRangeValues(u"0,5", u"1,5");
      field.SetValidValueListKey(HBSerialKey<5>(rates.GetKey()));
      ASSERT_EQ(field.Commit(), 0);
    }
    ASSERT_EQ(schema.Commit(), 0);
  }
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Clone.jkd12"), true), 0);
  // Expected values are written in the exact notation, with a decimal point and dates from year to
  // day, and then turned into that of the current locale. So the test does not depend on the
  // language it runs in.
  Locale const exact(Locale::kExact), here;
  // The first opening changes the clone's language. The second must find it settled, and not
  // convert constants, ranges and lists once more.
  for (int opening = 0; opening < 2; ++opening) {
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath("Clone.jkd12")), 0);
    EXPECT_EQ(file->GetLocale(), here);
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(Get(cursor, u"Tax"), FixPt(u"0.19", exact).AsUnistring(here).ToUTF8());
    EXPECT_EQ(Get(cursor, u"Day"), DateTime(u"2024-05-07", exact).AsUnistring(here).ToUTF8());
    EXPECT_EQ(Put(cursor, transaction, u"Tax", FixPt(u"0.07", exact).AsUnistring(here)), 0);
    // The range was entered as 0,5 to 1,5: 1 lies in it and 2 does not. Bounds whose comma was
    // misread would give other answers.
    EXPECT_EQ(Put(cursor, transaction, u"Share", u"1"), 0);
    EXPECT_EQ(Put(cursor, transaction, u"Share", u"2"), kErrorOutsideLimits);
    DBData rate;
    ASSERT_TRUE(
        DBValueListIterPtr(DBValueList(*file, offered), cursor, kDataNumber, here)->GetNextPrimary(rate));
    EXPECT_EQ(rate.GetAsText().View(), FixPt(u"0.07", exact).AsUnistring(here));
    // Takes back the new order, so that the second opening starts from a clone without records
    // like the first.
    transaction.Abort();
  }
}

// Also of a file with free pages, and when nothing has happened between two logs.
TEST_F(DBFileCopyTest, CopiesFollowByRedoLogs) {
  DBFile& shop = *file->GetMainFile();
  std::u16string const name(900, u'E');
  // Long names spread the orders over pages, so that deleting some of them leaves pages free.
  for (int i = 0; i < 50; ++i) AddOrder(name.c_str(), u"1", u"1");
  ASSERT_EQ(shop.Flush(), 0);
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ASSERT_TRUE(order.GetNext());
  ASSERT_EQ(order.Delete(transaction, 30), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  UniversalPath const path = engine.GetPath("Copy.jkd12");
  UniversalPath const other = engine.GetPath("Other.jkd12");
  ASSERT_EQ(shop.Copy(other, file.get(), false), 0);
  // The log has to be set before the copy is made, so that no change can fall between the two. It
  // is also what makes the copy keep the free pages, as the size comparison below shows.
  ASSERT_EQ(shop.SetLogFile(engine.GetPath("0.log")), 0);
  ASSERT_EQ(shop.Copy(path, file.get(), false), 0);
  // One that follows no log does without free pages.
  EXPECT_LT(std::filesystem::file_size(other.StdioPath()), std::filesystem::file_size(path.StdioPath()));
  // Round i closes the log of number i by starting the next, then applies it to the copy. Round 0
  // brings an order, round 1 nothing at all, and round 2 another order, so the log in the middle
  // is the one of a quiet time.
  for (int i = 0; i < 3; ++i) {
    if (i != 1) AddOrder(u"Cem", u"4", u"4");
    ASSERT_EQ(shop.Flush(), 0);
    ASSERT_EQ(shop.SetLogFile(engine.GetPath(std::to_string(i + 1) + ".log")), 0);
    HBFile copy(path);
    ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0) << i;
    // The copy is closed after each log, and the next log continues from the state this one has
    // left. Closing must therefore not change the free list.
    copy.DetachFreeListOnClose(false);
    HBLogFile log(engine.GetPath(std::to_string(i) + ".log"));
    ASSERT_EQ(log.Open(File::kPermissionRead), 0);
    while (auto const record = log.GetNextLogRecord()) {
      // Two kinds of records need different calls: a new length is set in pages of 4096 bytes, and
      // the rest is applied as a change.
      bool const isLength = record->GetType() == HBLogRecord::kNewEOF;
      EXPECT_EQ(isLength ? copy.SetPagedEOF(record->GetPage(), 4096) : copy.ApplyRedoLog(*record), 0);
    }
    ASSERT_EQ(log.Close(false), 0);
    ASSERT_EQ(copy.Close(), 0);
  }
  Open("Copy.jkd12", [&](DBFileUser& copy) { EXPECT_EQ(GetOrders(copy), GetOrders(*file)); });
}

TEST_F(DBFileCopyTest, PausesOnceAndCompacts) {
  // Resume without a pause and a second pause answer 5. The refused pause does not count, so a
  // single Resume is enough to end the first.
  EXPECT_EQ(file->Resume(), 5);
  ASSERT_EQ(file->Pause(kDBLockR, 0), 0);
  EXPECT_EQ(file->Pause(kDBLockR, 0), 5);
  EXPECT_EQ(file->Resume(), 0);
  EXPECT_EQ(file->Compact(), 0);
  EXPECT_EQ(file->Optimize(), 0);
  session.PurgeTempFile(true);
  EXPECT_EQ(GetOrders(*file), all);
  EXPECT_GT(session.GetTotalLocalFileSize(), 0);
  Reopen();
  EXPECT_EQ(GetOrders(*file), all);
  // Closes the files behind the back of this user, who still holds his pointer. His next call must
  // answer with an error and not work on a closed file.
  DBSession::CloseFiles();
  EXPECT_EQ(file->Pause(kDBLockR, 0), kErrorFileClosed);
}

// The application hears on its own thread how far it is, and may change a record then: that is refused, or done.
TEST_F(DBFileCopyTest, NobodyWaitsForWhatHeDoesHimself) {
  NOT_FOR_GUESTS("Only the host's own sessions pause a file.");
  // Makes a change whenever a task begins, goes on or ends, so the change falls into the middle of
  // the work on the same thread.
  struct Changing : TaskHandler {
    explicit Changing(std::function<void()> change) : change(std::move(change)) {}
    void Begin(Task&) override { Change(); }
    void End(Task&) override { Change(); }
    bool Continue(Task&) override {
      Change();
      return true;
    }
    void Change() {
      // The change commits and can start tasks of its own, which call this handler again. Without
      // the flag it would call itself without end; exchange sets it and gives back what it was.
      if (std::exchange(isChanging, true)) return;
      change();
      isChanging = false;
    }
    std::function<void()> const change;
    bool isChanging = false;
  };
  int changes = 0;
  Changing handler([&] {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders);
    // Whether the record is made or refused does not matter here. What counts is that the call
    // returns, as waiting for work on its own thread would never end.
    if (order.Create(transaction) == 0) static_cast<void>(transaction.Commit());
    ++changes;
  });
  // Run in this order: Resume needs the pause before it, and the rest needs a file that is no
  // longer paused.
  std::function<DBError()> const works[] = {
      [&] { return file->Pause(kDBLockR, 0); },
      [&] { return file->Resume(); },
      [&] { return file->Compact(); },
      [&] { return file->Optimize(); },
      [&] { return file->Copy(engine.GetPath("Copy.jkd12")); },
      [&] { return file->CopyCompressed(engine.GetPath("Compressed.jkd12"), false); },
  };
  Thread::CurrentThread()->SetTaskHandler(&handler);
  for (auto const& work : works) EXPECT_EQ(work(), 0);
  // The handler is a local object and must not be called once the test has left it.
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_GT(changes, 0);
}

// A timer goes off in the window that shows how far a copy is.
TEST_F(DBFileCopyTest, NoCopyIsMadeWithinAnother) {
  NOT_FOR_GUESTS("Only the host's own sessions copy a file.");
  std::shared_ptr<DBFileUser> second;
  ASSERT_EQ(session.CreateFileUser(second, engine.GetPath("Second.jkd12")), 0);
  struct Timer : TaskHandler {
    bool Continue(Task&) override {
      // The inner copy may report its progress to this same handler, and must not start a further
      // copy by that.
      if (std::exchange(isCopying, true)) return true;
      answers.insert(copy().GetCode());
      isCopying = false;
      return true;
    }
    std::function<DBError()> copy;
    bool isCopying = false;
    std::set<int> answers;
  } timer;
  timer.copy = [&] { return second->Copy(engine.GetPath("Inner.jkd12")); };
  Thread::CurrentThread()->SetTaskHandler(&timer);
  // Where all is on the disk already a copy of a small file asks nobody.
  for (int i = 0; i < 100 && timer.answers.empty(); ++i) {
    // A new order in each round gives the copy something to bring to the disk first, and with that
    // a chance to report. The numbered names are needed because a name can be used only once.
    DBTransaction transaction;
    DBRecordCursor order(*file, orders);
    EXPECT_TRUE(order.Create(transaction) == 0 && transaction.Commit() == 0);
    EXPECT_EQ(file->Copy(engine.GetPath("Copy" + std::to_string(i) + ".jkd12")), 0);
  }
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(timer.answers, std::set<int>{kErrorInUse});
  // The same copy succeeds when no other is under way. As the name is still free, the refused
  // attempts have left no file there.
  EXPECT_EQ(timer.copy(), 0);
}

// One thread serves two windows: a click at the second one comes while the first shows how far it is.
TEST_F(DBFileCopyTest, NobodyWaitsForTheWorkBelowHim) {
  NOT_FOR_GUESTS("Only the host's own sessions copy a file.");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  struct : TaskHandler {
    bool Continue(Task& task) override {
      constexpr int kWaitForLock = 3;
      // Ends a wait at once, so that a call which would wait for work below it on this thread
      // gives the wrong answer instead of hanging the test.
      if (task.GetKind() == kWaitForLock) return false;  // whoever waits hears 1
      // The click is replaced by an empty function before it runs, so it happens once for each
      // kind of work, even if what it does reports tasks of the same kind.
      if (task.GetKind() == work) std::exchange(click, [] {})();
      return true;
    }
    int work = 0;
    std::function<void()> click;
  } window;
  Thread::CurrentThread()->SetTaskHandler(&window);
  for (int const work : {kIndexing, kChangingRecords}) {
    std::vector<int> answers;
    window.work = work;
    window.click = [&] {
      answers = {theirs->Copy(engine.GetPath("Copy.jkd12")).GetCode(),
                 theirs->CopyCompressed(engine.GetPath("Copy.jkd12"), false).GetCode(),
                 theirs->Compact().GetCode()};
      if (work != kIndexing) return;
      DBField price = FieldOf(DBRecordCursor(*theirs, orders), u"Price");
      DBIndexDispatchQueueGroup group;
      auto const values = DBIndexSet::Create(*theirs, orders, HBSerialKey<5>(price.GetKey()));
      answers.push_back(price.BuildIndexIfMissing(DBField::kIndexed).GetCode());
      answers.push_back(values->IndexAll(DBField::kIndexed, &group).GetCode());
    };
    if (work == kIndexing) {
      // Building an index and adding a calculated field, which goes through the records, are the
      // two kinds of work that the click interrupts.
      EXPECT_EQ(FieldOf(DBRecordCursor(*file, orders), u"Quantity").BuildIndexIfMissing(DBField::kIndexed),
                0);
    } else {
      AddFields({{u"Tax", kDataNumber, 0, 0, u"Total * 2"}});
    }
    std::vector<int> expected{kErrorInUse, kErrorInUse, kErrorLockConflict};
    // Two more answers come from building indexes, which the click tries only during indexing. The
    // list is then in use, in use, and three lock conflicts.
    if (work == kIndexing) expected.resize(5, kErrorLockConflict);
    EXPECT_EQ(answers, expected) << work;
  }
  Thread::CurrentThread()->SetTaskHandler(nullptr);
}

TEST_F(DBFileCopyTest, NobodyWaitsForHisOwnCommit) {
  NOT_FOR_GUESTS("Only the host's own sessions copy a file.");
  FunctionOfTest const function;
  // Does nothing while the check is set up, as the function may already be called then.
  FunctionOfTest::sWork = [] {};
  CheckBy(u"Quantity", u"Meanwhile");
  struct : TaskHandler {
    bool Continue(Task&) override { return false; }  // whoever waits hears 1
  } impatience;
  Thread::CurrentThread()->SetTaskHandler(&impatience);
  std::vector<int> answers;
  FunctionOfTest::sWork = [&] {
    answers = {file->Copy(engine.GetPath("Copy.jkd12")).GetCode(),
               file->CopyCompressed(engine.GetPath("Copy.jkd12"), false).GetCode(),
               file->Compact().GetCode()};
  };
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"4"), 0);
  // The check may have called the function when the value was entered. Only the answers given
  // during the commit are compared.
  answers.clear();
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(answers, (std::vector<int>{kErrorInUse, kErrorInUse, kErrorLockConflict}));
  Thread::CurrentThread()->SetTaskHandler(nullptr);
}

// Two windows of an application have a session each, and only its one thread can end the pause.
TEST_F(DBFileCopyTest, NobodyWaitsForAPauseOfHisThread) {
  NOT_FOR_GUESTS("Only the host's own sessions pause a file.");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  // Holds a changed record from before the pause, whereas the transaction further down begins
  // during it. Both have to be refused without waiting, since the thread that would wait is the
  // one that paused.
  DBTransaction begun;
  DBRecordCursor order(*theirs, orders);
  ASSERT_TRUE(order.GetNext());
  ASSERT_EQ(Put(order, begun, u"Quantity", u"4"), 0);
  struct : TaskHandler {
    bool Continue(Task&) override { return false; }  // whoever waits hears 1
  } impatience;
  Thread::CurrentThread()->SetTaskHandler(&impatience);
  ASSERT_EQ(file->Pause(kDBLockR, 0), 0);
  DBTransaction late;
  DBRecordCursor second(*theirs, orders, HBSerialKey<9>(2));
  DBRecordCursor made(*theirs, orders);
  EXPECT_EQ(Put(second, late, u"Quantity", u"4"), 302);
  EXPECT_EQ(made.Create(late), 302);
  EXPECT_EQ(made.Create(begun), 303);  // it takes a serial number
  EXPECT_EQ(begun.Commit(), kErrorLockConflict);
  EXPECT_EQ(FieldOf(order, u"Quantity").BuildIndexIfMissing(DBField::kIndexed), kErrorLockConflict);
  EXPECT_EQ(DBSchema(*theirs).Open(), 303);
  // Ends the pause from another thread, so a pause does not belong to the thread that made it. The
  // join follows at once, which puts the end of the pause before the next line.
  std::jthread([&] { EXPECT_EQ(file->Resume(), 0); }).join();
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  // The commit refused during the pause has lost nothing: the same transaction now goes through
  // with its change.
  EXPECT_EQ(begun.Commit(), 0);
  EXPECT_EQ(Put(second, late, u"Quantity", u"4"), 0);

  // Whoever pauses it next keeps them waiting.
  std::latch isPaused(1);
  // This time another thread holds the pause, so waiting makes sense: it ends by itself. The
  // handler that refuses to wait has been removed above, and the latch makes sure that the commit
  // does not come before the pause.
  std::jthread const copying([&] {
    EXPECT_EQ(file->Pause(kDBLockR, 0), 0);
    isPaused.count_down();
    Thread::Sleep(20);
    EXPECT_EQ(file->Resume(), 0);
  });
  isPaused.wait();
  EXPECT_EQ(late.Commit(), 0);
}

// Whoever has paused a file copies it, while a copy of somebody else waits for the end of that.
TEST_F(DBFileCopyTest, WhoeverWaitsForAPauseKeepsNobodyFromCopying) {
  NOT_FOR_GUESTS("Only the host's own sessions copy a file.");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  struct : TaskHandler {
    void Begin(Task& task) override {
      constexpr int kWaitForLock = 3;
      if (task.GetKind() == kWaitForLock) isWaiting = true;
    }
    // Set on the waiting thread and read by the test, hence atomic.
    std::atomic<bool> isWaiting{false};
  } handler;
  ASSERT_EQ(file->Pause(kDBLockX, 0), 0);
  std::jthread const waiting([&] {
    // A handler belongs to a thread, so the one that waits has to install it itself.
    Thread::CurrentThread()->SetTaskHandler(&handler);
    EXPECT_EQ(theirs->Copy(engine.GetPath("Theirs.jkd12")), 0);
    Thread::CurrentThread()->SetTaskHandler(nullptr);
  });
  // The second copy must not start before the first is really waiting, or the test would show
  // nothing about the two together.
  EXPECT_TRUE(WaitFor([&] { return handler.isWaiting.load(); }));
  std::atomic<bool> isCopied{false};
  std::jthread const copying([&] {
    EXPECT_EQ(file->Copy(engine.GetPath("Own.jkd12")), 0);
    isCopied = true;
  });
  // Checked before the pause ends, so the owner's copy has got past the one that waits. Only
  // Resume then lets the other finish, and the threads are joined when the test ends.
  EXPECT_TRUE(WaitFor([&] { return isCopied.load(); }));
  EXPECT_EQ(file->Resume(), 0);
}

// Whoever reads all of a file, to copy it, sees no half commit, also of those who had begun before.
TEST_F(DBFileCopyTest, CommitsWaitForCopies) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBTransaction transaction;
  DBRecordCursor cursor(*theirs, orders);
  ASSERT_TRUE(cursor.GetNext());
  // The transaction has its change before the pause, so it is the commit that has to wait, not the
  // change.
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"4"), 0);
  ASSERT_EQ(file->Pause(kDBLockR, 0), 0);
  std::atomic<bool> isDone{false};
  std::thread commit([&] {
    EXPECT_EQ(transaction.Commit(), 0);
    isDone = true;
  });
  ::usleep(50'000);
  // The commit is still waiting, and the orders read during the pause are the old ones. After
  // Resume the quantity of 4 appears, as 4 x 7 = 28.
  EXPECT_FALSE(isDone);
  EXPECT_EQ(GetOrders(*file), all);
  DBTransaction own;
  DBRecordCursor made(*file, orders);
  EXPECT_NE(made.Create(own), 0);  // nobody waits for himself
  EXPECT_EQ(DBSchema(*file).Open(), 303);
  EXPECT_EQ(file->Resume(), 0);
  commit.join();
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 4 x 7 = 28");
}

// While a commit of two files waits for the one, whoever has paused that can pause the other. Who goes, pauses nothing
// any more.
TEST_F(DBFileCopyTest, ACommitThatWaitsKeepsNoOtherFile) {
  NOT_FOR_GUESTS("Only the host's own sessions pause a file.");
  ASSERT_EQ(file->Copy(engine.GetPath("Second.jkd12")), 0);
  std::shared_ptr<DBFileUser> second;
  ASSERT_EQ(session.OpenFileUser(second, engine.GetPath("Second.jkd12")), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs[2];
  DBTransaction transaction;
  // One transaction changes an order in both files, and a second session opens both so that it can
  // pause them one by one.
  for (DBFileUser* const one : {file.get(), second.get()}) {
    ASSERT_EQ(one->SetShareable(true), 0);
    // The comparison serves as an index: 0 for the first file, 1 for the second.
    ASSERT_EQ(other.OpenFileUser(theirs[one == second.get()], one->GetUniversalPath()), 0);
    DBRecordCursor cursor(*one, orders);
    ASSERT_TRUE(cursor.GetNext());
    ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"4"), 0);
  }
  ASSERT_EQ(theirs[1]->Pause(kDBLockR, 0), 0);
  std::thread commit([&] { EXPECT_EQ(transaction.Commit(), 0); });
  ::usleep(50'000);
  // The commit waits for the second file at this point. This pause succeeds only if the commit
  // does not hold on to the first one meanwhile.
  EXPECT_EQ(theirs[0]->Pause(kDBLockR, 600), 0);
  EXPECT_EQ(theirs[1]->Resume(), 0);
  // A second pointer makes closing answer that the file is in use. The pause of the first file
  // must end all the same, or the join below would wait for the commit for ever.
  std::shared_ptr<DBFileUser> kept = theirs[0];
  EXPECT_EQ(other.CloseFileUser(theirs[0]), kErrorInUse);
  commit.join();
}

// Works in the file of a folder, in a process of its own.
class CopiedShop : public Shop {
public:
  explicit CopiedShop(std::string const& folder) : Shop(folder) {}
  // The test library declares this as pure virtual. It has to be defined because objects of this
  // class are made by hand, outside the TEST macros.
  void TestBody() override {}
  // Nobody runs the set-up of an object made by hand, so it is called here. Closing the file
  // leaves it complete for the processes that come after.
  void Make() {
    SetUp();
    AddOrder(u"Ann", u"3", u"7");
    EXPECT_EQ(session.CloseFileUser(file), 0);
  }
  // Takes the place of the set-up in a process that did not make the database. The key of the
  // table is looked up by name, since the process that created it has ended.
  void Open(std::string const& name) {
    InstallIndexes();
    InstallCursors();
    error = session.OpenFileUser(file, engine.GetPath(name));
    if (error == 0) orders = HBSerialKey<5>(file->GetTableCatalog().GetKeyByName(u"Orders"));
  }
  Orders Read() const { return GetOrders(*file); }
  DBFileUser& GetFile() const { return *file; }
  UniversalPath GetPath(std::string const& name) const { return engine.GetPath(name); }
  // Must be looked at after Open: if it is not 0, there is no file to read and the table key has
  // not been set.
  DBError error;
};

class DBFileCopyCrashTest : public ::testing::Test {
protected:
  void SetUp() override {
    // The database is made in a child too, so that this process does not have it open when others
    // copy it or are killed.
    ASSERT_EQ(Run([&] {
                CopiedShop(folder.GetPath()).Make();
                return 0;
              }),
              0);
  }
  template <class Work>
  static int Run(Work const& work) {
    return WaitForProcess(StartProcess(work));
  }
  TestFolder const folder;
};

// Wherever the process ends that makes it, what it leaves is not taken for a copy, unless it is one, keeps nobody from making one of that
// name, and the file is unharmed.
TEST_F(DBFileCopyCrashTest, ABrokenCopyDoesNotLookWhole) {
  Orders const all{"1 Ann 3 x 7 = 21"};
  int refused = 0;
  // Each round kills the process three operations later and uses a new name, until a copy is
  // finished before its turn comes.
  for (int operations = 0, isWhole = 0; !isWhole; operations += 3) {
    SCOPED_TRACE(operations);
    std::string const name = "Copy" + std::to_string(operations) + ".jkd12";
    int const result = Run([&]() -> int {
      CopiedShop shop(folder.GetPath());
      shop.Open("Shop.jkd12");
      // Starts counting after the file is open, so that only the copy is interrupted. The process
      // then leaves by _exit, without running destructors that would do more work on the files.
      Killer const killer(operations);
      ::_exit(shop.GetFile().Copy(shop.GetPath(name)) == 0 ? 0 : 1);
    });
    // A killed process gives a result below 0, a finished copy 0. A 1 would mean that the copy
    // itself has returned an error, which is not expected here.
    ASSERT_LE(result, 0);
    isWhole = result == 0;
    int const found = Run([&] {
      CopiedShop shop(folder.GetPath());
      unistring title;
      std::uint64_t scn = 0;
      bool const looksWhole = HBFile::GetDBInfo(shop.GetPath(name), title, scn);
      shop.Open(name);
      // 1 means that the file looks like a database but does not open, 2 that it neither looks
      // like one nor opens, 3 that it opens with the wrong orders. Only 0 and 2 are allowed below.
      if (shop.error != 0) return looksWhole ? 1 : 2;
      return shop.Read() == all ? 0 : 3;
    });
    // A process can be killed when the copy is already complete, so 0 is fine after a kill as
    // well. Once the copy has reported success, 2 is not.
    EXPECT_TRUE(found == 0 || (!isWhole && found == 2)) << found;
    refused += found == 2;
    if (found == 2) {
      EXPECT_EQ(Run([&] {
                  CopiedShop shop(folder.GetPath());
                  shop.Open("Shop.jkd12");
                  if (shop.GetFile().Copy(shop.GetPath(name)) != 0) return 1;
                  shop.Open(name);
                  return shop.error == 0 && shop.Read() == all ? 0 : 2;
                }),
                0);
    }
    ASSERT_LT(operations, 1000);
  }
  // Without a single refused copy the kills would all have come too late, and the test would have
  // shown nothing.
  EXPECT_GT(refused, 0);
  // Names alone are checked: after all the kills and repeated copies the folder may hold databases
  // but no work files.
  for (auto const& entry : std::filesystem::directory_iterator(folder.GetPath()))
    EXPECT_TRUE(entry.path().extension() == ".jkd12") << entry.path();
  EXPECT_EQ(Run([&] {
              CopiedShop shop(folder.GetPath());
              shop.Open("Shop.jkd12");
              return shop.error == 0 && shop.Read() == all ? 0 : 1;
            }),
            0);
}

// Of a file that is made node by node a flush brings to the disk what it has so far.
TEST_F(DBFileCopyCrashTest, NorDoesAPartOfACompressedOrRecoveredOne) {
  for (bool const recovers : {false, true}) {
    std::string const name = recovers ? "New.jkd12" : "Copy.jkd12";
    int refused = 0;
    // The name stays the same in every round, unlike in the test above, so a copy or recovery also
    // has to get past what the round before has left.
    for (int steps = 0, isWhole = 0; !isWhole; steps += 2) {
      SCOPED_TRACE(testing::Message() << recovers << " " << steps);
      isWhole =
          Run([&]() -> int {
            CopiedShop shop(folder.GetPath());
            // Recovery is given the path of the damaged file and needs nobody to have it open.
            if (!recovers) shop.Open("Shop.jkd12");
            EndingTask const ending(steps);
            HRecoverStats stats;
            DBError const error =
                recovers
                    ? DBDamagedFile(shop.GetPath("Shop.jkd12")).Recover(shop.GetPath(name), stats, nullptr)
                    : shop.GetFile().CopyCompressed(shop.GetPath(name), false);
            ::_exit(error == 0 ? 0 : 1);
          }) == 0;
      constexpr char const* kFound[] = {"whole", "refused", "a part"};
      // The exit code of the child picks the word: 0 for the expected order, 1 for a file that
      // does not open, 2 for one that opens with something else. The words make a failure easier
      // to read.
      std::string const found = kFound[Run([&] {
        CopiedShop shop(folder.GetPath());
        shop.Open(name);
        return shop.error != 0 ? 1 : shop.Read() == Orders{"1 Ann 3 x 7 = 21"} ? 0 : 2;
      })];
      // Stricter than with the plain copy: a run that was ended early must leave a file that is
      // refused, even if the records were already in it.
      EXPECT_EQ(found, isWhole ? "whole" : "refused");
      refused += found == "refused";
      ASSERT_LT(steps, 1000);
    }
    EXPECT_GT(refused, 0);
  }
}

TEST_F(DBFileCopyTest, TheStorageBenchmarkLeavesNothingBehind) {
  HBPosition root(file->GetMainFile(), KNull);
  // Measured from the root, so anything the benchmark leaves in the file changes the size,
  // wherever it is stored.
  std::int64_t const before = root.SizeOfBelow();
  Benchmark_HBAM(*file, 2000);
  EXPECT_EQ(root.SizeOfBelow(), before);
  EXPECT_EQ(GetOrders(*file), all);
}

}  // namespace
}  // namespace Velmar
