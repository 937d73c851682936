#include <atomic>
#include <random>
#include <thread>

#include "../records/Shop.h"
#include "DBFind.h"
#include "DBIndexSet.h"
#include "DBMetaTree.h"
#include "support/Task.h"
#include "vaultine/find/DBFinds.h"

namespace Velmar {
namespace {

class DBFindThreadsTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    InstallFinds();
  }
};

// Records that match all the time are found, however often others move them within what is looked for, and drop the index or
// build it anew.
TEST_F(DBFindThreadsTest, FindWhatOthersMove) {
  constexpr int kRecords = 3000;
  constexpr int kFinds = 60;
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    for (int i = 0; i < kRecords; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Quantity", FixPt(i).AsUnistring(Locale(Locale::kExact))), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<bool> isDone{false};
  std::thread writer([&] {
    DBSession own;
    std::shared_ptr<DBFileUser> user;
    ASSERT_EQ(own.OpenFileUser(user, engine.GetPath()), 0);
    std::mt19937 random(4);
    HBSerialKey<5> const quantity(FieldOf(DBRecordCursor(*user, orders), u"Quantity").GetKey());
    auto const indexes = DBIndexSet::Create(*user, orders, quantity);
    while (!isDone) {
      if (random() % 50 == 0) {
        ASSERT_EQ(indexes->IndexAll(random() % 2 ? std::uint32_t{DBField::kIndexed} : 0), 0);
      }
      DBTransaction transaction;
      DBRecordCursor cursor(*user, orders, HBSerialKey<9>(1 + random() % kRecords));
      ASSERT_EQ(Put(cursor, transaction, u"Quantity",
                    FixPt(static_cast<int>(random() % kRecords)).AsUnistring(Locale(Locale::kExact))),
                0);
      ASSERT_EQ(transaction.Commit(), 0);
    }
  });
  DBField const field = FieldOf(DBRecordCursor(*file, orders), u"Quantity");
  DBFinder finder(DBFieldSpec(orders, field.GetKey()), DBFixPtKey(0, false), DBFixPtKey(kRecords, false));
  finder.SetOptions(DBFinder::kIncludeBegin);
  for (int i = 0; i < kFinds; ++i) {
    Task task(137, Task::kCancellable, 0, 0);
    DBTempRidList found(*file);
    EXPECT_EQ(finder.Find(*file, found, file->GetTableProxy(orders).GetMasterRecList(), task), 0);
    EXPECT_EQ(found.GetCount(), kRecords);
  }
  isDone = true;
  writer.join();
}

// A record matches one request or the other, but always one of them, however often others change it between the two.
TEST_F(DBFindThreadsTest, FindWhatMatchesOneRequestOrTheOther) {
  constexpr int kRecords = 400;
  constexpr int kFinds = 300;
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    for (int i = 0; i < kRecords; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Customer", i % 2 ? u"Ann" : u"Bob"), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<bool> isDone{false};
  std::thread writer([&] {
    DBSession own;
    std::shared_ptr<DBFileUser> user;
    ASSERT_EQ(own.OpenFileUser(user, engine.GetPath()), 0);
    std::mt19937 random(4);
    while (!isDone) {
      DBTransaction transaction;
      DBRecordCursor cursor(*user, orders, HBSerialKey<9>(1 + random() % kRecords));
      ASSERT_EQ(Put(cursor, transaction, u"Customer", random() % 2 ? u"Ann" : u"Bob"), 0);
      ASSERT_EQ(transaction.Commit(), 0);
    }
  });
  auto const count = [&](bool omits) {
    DBFind find(*file, orders);
    DBField const field = FieldOf(DBRecordCursor(*file, orders), u"Customer");
    for (char16_t const* const customer : {u"Ann", u"none, but each record is read for it", u"Bob"}) {
      bool const isNone = customer[0] == u'n';
      auto request = std::make_unique<DBFindRow>(find, omits);
      auto finder = std::make_unique<DBFinder>(DBFieldSpec(orders, field.GetKey()),
                                               isNone ? DBFinder::kMatch : DBFinder::kIndexMatch);
      if (isNone) finder->GetRegexTypes().push_back(kRegexOneDigit);
      HBKey<220> key;
      DBMetaTree::MakeIndexKey(key, TextBuffer(customer), field);
      finder->SetBeginKey(key);
      request->OnlyAdd(std::move(finder));
      find.Add(std::move(request));
    }
    DBTempRidList found(*file);
    DBError const error = find.Find(found);
    EXPECT_TRUE(error == 0 || error == 401);
    return found.GetCount();
  };
  for (int i = 0; i < kFinds; ++i) {
    EXPECT_EQ(count(false), kRecords);
    EXPECT_EQ(count(true), 0);
  }
  isDone = true;
  writer.join();
}

// Records that come while others are looked at are none of those that an omitting request leaves.
TEST_F(DBFindThreadsTest, OmitWhatOthersAdd) {
  constexpr int kRecords = 3000;
  constexpr int kFinds = 100;
  auto const add = [this](DBFileUser& user, char16_t const* customer, int count) {
    DBTransaction transaction;
    DBRecordCursor cursor(user, orders);
    for (int i = 0; i < count; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Customer", customer), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  };
  add(*file, u"Ann", kRecords);
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<bool> isDone{false};
  std::thread writer([&] {
    DBSession own;
    std::shared_ptr<DBFileUser> user;
    ASSERT_EQ(own.OpenFileUser(user, engine.GetPath()), 0);
    while (!isDone) add(*user, u"Bob", 2);
  });
  for (int i = 0; i < kFinds; ++i) {
    DBFind find(*file, orders);
    auto request = std::make_unique<DBFindRow>(find, true);
    DBField const field = FieldOf(DBRecordCursor(*file, orders), u"Customer");
    auto finder = std::make_unique<DBFinder>(DBFieldSpec(orders, field.GetKey()), DBFinder::kMatch);
    finder->GetRegexTypes().push_back(kRegexLiteral);
    finder->GetRegexLiterals().emplace_back(u"Bob", false);
    request->OnlyAdd(std::move(finder));
    find.Add(std::move(request));
    DBTempRidList found(*file);
    EXPECT_EQ(find.Find(found), 0);
    EXPECT_EQ(found.GetCount(), kRecords);
  }
  isDone = true;
  writer.join();
}

}  // namespace
}  // namespace Velmar
