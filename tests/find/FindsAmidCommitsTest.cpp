#include <atomic>
#include <thread>

#include "../files/Accounts.h"
#include "../records/Shop.h"
#include "../support/Sanitized.h"
#include "DBHost.h"
#include "DBPrivileges.h"
#include "DBRequestSet.h"
#include "vaultine/find/DBFinds.h"

namespace Velmar {
namespace {

class FindsAmidCommitsTest : public Shop {
protected:
  static constexpr unsigned kNames = 60;
  static unistring NameOf(unsigned i) { return u"N" + unistring::FromASCII(std::to_string(10 + i % kNames)); }

  void SetUp() override {
    Shop::SetUp();
    InstallFinds();
    for (unsigned i = 0; i < kNames; ++i) AddOrder(NameOf(i), u"1", u"2");
    DBPrivileges set(*file, KUnknown);
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(u"Some"), 0);
    DBAccess access;
    access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
    access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
    set.SetTableAccess(orders, access);
    HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
    ASSERT_EQ(set.SetCalculation(orders, DBAccess::kView, sales, Text(u"Customer < \"N40\""), Locale()), 0);
    ASSERT_EQ(set.Commit(), 0);
    AddAccount(*file, u"Eve", u"x", set.GetKey());
    ASSERT_EQ(file->SetShareable(true), 0);
  }
  // Two records have each other's customer from now on.
  void Exchange(DBFileUser& user, unsigned i) {
    DBTransaction changes;
    DBRecordCursor a(user, orders, HBSerialKey<9>(1 + i % kNames));
    DBRecordCursor b(user, orders, HBSerialKey<9>(1 + (i + 31) % kNames));
    unistring const first = unistring::FromUTF8(Get(a, u"Customer"));
    EXPECT_EQ(Put(a, changes, u"Customer", unistring::FromUTF8(Get(b, u"Customer"))), 0);
    EXPECT_EQ(Put(b, changes, u"Customer", first), 0);
    EXPECT_EQ(changes.Commit(), 0);
  }
  std::int64_t Count(DBFileUser& user, unistring const& typed) const {
    return Find(user, typed)->GetRowCount();
  }
  std::shared_ptr<DBResultSet> Find(DBFileUser& user, unistring const& typed) const {
    auto const requests = DBRequestSet::Create(user, orders);
    DBRequestCursor request(requests);
    DBTransaction typing;
    EXPECT_EQ(request.Create(typing), 0);
    EXPECT_EQ(Put(request, typing, typed), 0);
    auto const found = DBResultSet::Create(user, orders);
    DBError const error = found->Find(requests);
    EXPECT_TRUE(error == 0 || error == kErrorNoMatch) << error.GetCode();
    return found;
  }

private:
  DBError Put(DBRequestCursor& request, DBTransaction& typing, unistring const& typed) const {
    DBField const field = FieldOf(DBRecordCursor(*file, orders), u"Customer");
    DBData value;
    static_cast<void>(value.SetAsText(typed, file->GetLocale()));
    return request.PutData(typing, value, DBFieldSpec(orders, field.GetKey()), field);
  }
  using Shop::Put;
};

// Whoever sees some records alone finds as many of them, wherever others put their names.
TEST_F(FindsAmidCommitsTest, AreWholeForWhoSeesSomeRecords) {
#ifdef VELMAR_SANITIZED
  constexpr unsigned kTimes = 10;
#else
  constexpr unsigned kTimes = 60;
#endif
  std::atomic<bool> ends{false};
  std::thread writer([&] {
    DBSession mine;
    std::shared_ptr<DBFileUser> user;
    EXPECT_EQ(mine.OpenFileUser(user, engine.GetPath()), 0);
    for (unsigned i = 0; !ends; i += 7) Exchange(*user, i);
  });
  // Guests hear by themselves of what others do, as elsewhere than in these tests.
  bool const asks = std::exchange(DBHost::sIsAskedForNews, false);
  {
    DBSession hers;
    std::shared_ptr<DBFileUser> eve;
    EXPECT_EQ(hers.OpenFileUser(eve, engine.GetPath(), nullptr, {u"Eve", u"x"}), 0);
    for (unsigned i = 0; eve && i < kTimes; ++i) {
      EXPECT_EQ(Count(*eve, u"==" + NameOf(i % 30)), 1) << i;
      EXPECT_EQ(Count(*eve, u"N10...N29"), 20) << i;
      EXPECT_EQ(Count(*eve, u"*N2*"), 10) << i;
      EXPECT_EQ(Count(*eve, u"!"), 0) << i;
    }
  }
  DBHost::sIsAskedForNews = asks;
  ends = true;
  writer.join();
}

// Either the first two records have the same name or the next two.
TEST_F(FindsAmidCommitsTest, EqualValuesAreFoundTogether) {
#ifdef VELMAR_SANITIZED
  constexpr int kCommits = 100;
#else
  constexpr int kCommits = 1000;
#endif
  auto const change = [&](DBFileUser& user, bool areFirst) {
    DBTransaction changes;
    DBRecordCursor second(user, orders, HBSerialKey<9>(2));
    DBRecordCursor third(user, orders, HBSerialKey<9>(3));
    EXPECT_EQ(Shop::Put(second, changes, u"Customer", NameOf(areFirst ? 0 : 1)), 0);
    EXPECT_EQ(Shop::Put(third, changes, u"Customer", NameOf(areFirst ? 2 : 3)), 0);
    EXPECT_EQ(changes.Commit(), 0);
  };
  change(*file, true);
  std::atomic<bool> ends{false};
  std::thread writer([&] {
    DBSession mine;
    std::shared_ptr<DBFileUser> user;
    EXPECT_EQ(mine.OpenFileUser(user, engine.GetPath()), 0);
    for (int i = 0; i < kCommits; ++i) change(*user, i % 2 != 0);
    ends = true;
  });
  while (!ends) {
    std::string rows;
    for (DBRecordCursor row(Find(*file, u"!")); row.GetNext();)
      rows += std::to_string(row.GetRowKey().GetValue());
    EXPECT_TRUE(rows == "12" || rows == "34") << rows;
  }
  writer.join();
}

}  // namespace
}  // namespace Velmar
