/*
 * Puts one encrypted file of 2000 orders through a kill, damage on disk, a recovery and a
 * shrinking, each with a check of what is left. One shop fills the file and a second commits
 * without end under RunAndKill; a third opens what they leave and does the rest. What is read
 * right after the kill is the measure for the recovery, since the last prices written depend on
 * when the kill came. The steps need their order: damaging takes an open file and leaves it
 * closed, and recovering writes New.jkd12, which the later steps use.
 */
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "../files/PassPhrase.h"
#include "../support/Killed.h"
#include "DBDamagedFile.h"
#include "DBIndexTree.h"
#include "DBLogger.h"
#include "Shop.h"
#include "support/Task.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

constexpr int kOrders = 2000;

// A file that is encrypted, killed, damaged, recovered and made small, each time in an engine of its own.
class SecretShop : public Shop {
public:
  explicit SecretShop(std::string const& folder) : Shop(folder) {}
  void TestBody() override {}

  void Make() {
    SetUp();
    AddFields({{u"Note", kDataText, DBField::kIndexed}});
    DBTransaction transaction;
    for (int i = 1; i <= kOrders; ++i) {
      DBRecordCursor cursor(*file, orders);
      ASSERT_EQ(cursor.Create(transaction), 0);
      unistring const number = unistring::FromASCII(std::to_string(i));
      ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Łódź " + number), 0);
      // The number comes first, so no two notes are alike, and the tail makes their lengths
      // differ: order 97 has "97" alone, order 100 has "100nnn".
      ASSERT_EQ(Put(cursor, transaction, u"Note", number + unistring(i % 97, u'n')), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(EncryptFile(engine.GetPath()), 0);
  }
  void Open(char const* name = "Shop.jkd12") {
    // Not SetUp, which would create a new file. Its two installs are repeated here, and the key of
    // the table, which it would have set, is looked up by name below.
    InstallIndexes();
    InstallCursors();
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(name)), 0);
    ASSERT_TRUE(file->GetMainFile()->IsEncrypted());
    orders = HBSerialKey<5>(file->GetTableCatalog().GetKeyByName(u"Orders"));
  }
  template <class Ready>
  void CommitWithoutEnd(Ready&& ready) {
    // The file is open before ready is called, and the loop has no exit, so only a kill ends it.
    // Each round starts with a new cursor and so writes the same first 50 orders, with the number
    // of the round as their price.
    Open();
    ready();
    for (int i = 0;; ++i) {
      DBTransaction transaction;
      DBRecordCursor cursor(*file, orders);
      for (int k = 0; k < 50 && cursor.GetNext(); ++k)
        static_cast<void>(Put(cursor, transaction, u"Price", unistring::FromASCII(std::to_string(i))));
      static_cast<void>(transaction.Commit());
    }
  }
  // The records, and in how many of them an index finds something.
  std::vector<std::string> GetAll(std::int64_t& found) {
    DBRecordCursor cursor(*file, orders);
    std::int64_t total = 0;
    DBIndexTree(file->GetMainFile(), orders, HBSerialKey<5>(FieldOf(cursor, u"Note").GetKey()))
        .GetCounts(DBIndexTree::kByValue, total, found);
    std::vector<std::string> all;
    while (cursor.GetNext())
      all.push_back(Get(cursor, u"Customer") + Get(cursor, u"Price") + Get(cursor, u"Note"));
    return all;
  }
  // Of all pages that hold nothing but indexes of the table.
  int DamageIndexes() {
    HBKey<15> indexes;
    indexes.Concat(orders, KIndex);
    std::vector<std::uint32_t> pages;
    HBFile* const main = file->GetMainFile();
    std::uint32_t end = 0;
    EXPECT_EQ(main->GetPagedEOF(end, 4096), 0);
    HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
    for (std::uint32_t page = 2; page < end; ++page) {
      HFrame* const frame = cache.PinPage(0, main, page, kPinNoFreeCheck);
      HBKey<255> first;
      HBKey<255> last;
      if (frame && !frame->GetPage().IsFree() && !frame->GetPage().IsIndex()) {
        frame->GetPage().GetFirstKey(first);
        frame->GetPage().GetLastKey(last);
        // The keys of a page are in order, so if the first and the last lie under the table's
        // indexes, those between do too.
        if (first.Contains(indexes) && last.Contains(indexes)) pages.push_back(page);
      }
      cache.UnpinPage(0, frame);
    }
    // Closed before the bytes are written, or pages still in the cache could hide the damage or be
    // written over it.
    EXPECT_EQ(session.CloseFileUser(file), 0);
    std::fstream bytes(engine.GetPath().StdioPath(), std::ios::binary | std::ios::in | std::ios::out);
    for (std::uint32_t const page : pages) {
      bytes.seekp(page * 4096L + 100);
      bytes.put('x').put('y');
    }
    return static_cast<int>(pages.size());
  }
  void Recover() {
    HRecoverStats stats;
    ASSERT_EQ(DBDamagedFile(engine.GetPath()).Recover(engine.GetPath("New.jkd12"), stats, nullptr), 0);
    ASSERT_EQ(
        session.OpenFileUser(file, engine.GetPath("New.jkd12"), nullptr, DBAuthenticationInfo::EmptyInfo(),
                             HBFile::kOpenForRecover | HBFile::kOpenIgnoreConvAndTampering),
        0);
    Task task(0, Task::kCancellable, 0, 0);
    RecoverInfo info(engine.GetPath("New.log"));
    file->Recover(task, info);
    ASSERT_EQ(session.CloseFileUser(file), 0);
  }
  void KeepEachTenth() {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    // i counts the records met, deleted ones too: 0, 10, 20 up to 1990 stay, which are 200 of
    // 2000.
    for (int i = 0; cursor.GetNext(); ++i) {
      if (i % 10 != 0) {
        ASSERT_EQ(cursor.Delete(transaction), 0);
      }
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  DBFileUser& GetFile() { return *file; }
  DBSession& GetSession() { return session; }
  std::int64_t GetSize(char const* name) {
    return static_cast<std::int64_t>(std::filesystem::file_size(engine.GetPath(name).StdioPath()));
  }

private:
  // Lives as long as the shop, so it is there when Make encrypts the file and when Open opens it.
  PassPhraseAnswer const mAnswer;
};

TEST(SecretFileCrashTest, SurvivesKillsAndDamageAndGivesBackItsRoom) {
  TestFolder const folder;
  RunAndKill(200'000, [&](auto&& ready) {
    SecretShop(folder.GetPath()).Make();
    SecretShop(folder.GetPath()).CommitWithoutEnd(ready);
  });
  SecretShop shop(folder.GetPath());
  shop.Open();
  EXPECT_EQ(shop.GetFile().GetMainFile()->Verify(nullptr), 0);
  std::int64_t found = 0;
  std::vector<std::string> const before = shop.GetAll(found);
  EXPECT_EQ(before.size(), static_cast<std::size_t>(kOrders));
  EXPECT_EQ(found, kOrders);

  EXPECT_GT(shop.DamageIndexes(), 5);
  shop.Recover();
  shop.Open("New.jkd12");
  EXPECT_EQ(shop.GetAll(found), before);
  EXPECT_EQ(found, kOrders);

  std::int64_t const size = shop.GetSize("New.jkd12");
  shop.KeepEachTenth();
  EXPECT_EQ(shop.GetFile().Compact(), 0);
  // A tenth of the records is left, and the file may keep at most a fifth of its size: 1000 pages
  // must become 200 or fewer.
  EXPECT_LE(5 * shop.GetSize("New.jkd12"), size);
  EXPECT_EQ(shop.GetAll(found).size(), before.size() / 10);
  EXPECT_EQ(shop.GetFile().GetMainFile()->Verify(nullptr), 0);
}

}  // namespace
}  // namespace Velmar
