#include <random>

#include "../files/Meanwhile.h"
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
  // Orders that have this field alone.
  template <class Value>
  void Add(DBFileUser& user, char16_t const* field, int count, Value value) {
    DBTransaction transaction;
    DBRecordCursor cursor(user, orders);
    for (int i = 0; i < count; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, field, value(i)), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
};

// Records that match all the time are found, however often others move them within what is looked for, and drop the index or
// build it anew.
TEST_F(DBFindThreadsTest, FindWhatOthersMove) {
  constexpr int kRecords = 3000;
  constexpr int kFinds = 60;
  Add(*file, u"Quantity", kRecords, [](int i) { return FixPt(i).AsUnistring(Locale(Locale::kExact)); });
  ASSERT_EQ(file->SetShareable(true), 0);
  Meanwhile const moving(engine, [&, random = std::mt19937(4)](DBFileUser& user) mutable {
    DBTransaction transaction;
    DBRecordCursor cursor(user, orders, HBSerialKey<9>(1 + random() % kRecords));
    if (random() % 50 == 0) {
      HBSerialKey<5> const quantity(FieldOf(cursor, u"Quantity").GetKey());
      std::uint32_t const kinds = random() % 2 ? std::uint32_t{DBField::kIndexed} : 0;
      ASSERT_EQ(DBIndexSet::Create(user, orders, quantity)->IndexAll(kinds), 0);
    }
    ASSERT_EQ(Put(cursor, transaction, u"Quantity",
                  FixPt(static_cast<int>(random() % kRecords)).AsUnistring(Locale(Locale::kExact))),
              0);
    ASSERT_EQ(transaction.Commit(), 0);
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
}

// A record matches one request or the other, but always one of them, however often others change it between the two.
TEST_F(DBFindThreadsTest, FindWhatMatchesOneRequestOrTheOther) {
  constexpr int kRecords = 400;
  constexpr int kFinds = 300;
  Add(*file, u"Customer", kRecords, [](int i) { return i % 2 ? u"Ann" : u"Bob"; });
  ASSERT_EQ(file->SetShareable(true), 0);
  Meanwhile const changing(engine, [&, random = std::mt19937(4)](DBFileUser& user) mutable {
    DBTransaction transaction;
    DBRecordCursor cursor(user, orders, HBSerialKey<9>(1 + random() % kRecords));
    ASSERT_EQ(Put(cursor, transaction, u"Customer", random() % 2 ? u"Ann" : u"Bob"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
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
}

// Records that come while others are looked at are none of those that an omitting request leaves.
TEST_F(DBFindThreadsTest, OmitWhatOthersAdd) {
  constexpr int kRecords = 3000;
  constexpr int kFinds = 100;
  Add(*file, u"Customer", kRecords, [](int) { return u"Ann"; });
  ASSERT_EQ(file->SetShareable(true), 0);
  Meanwhile const adding(engine,
                         [&](DBFileUser& user) { Add(user, u"Customer", 2, [](int) { return u"Bob"; }); });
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
}

}  // namespace
}  // namespace Velmar
