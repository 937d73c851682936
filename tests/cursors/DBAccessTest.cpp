#include "DBPrivileges.h"

#include "DBUserAccount.h"
#include "Shop.h"

namespace Velmar {
namespace {

// Customers log in to see their own orders.
class DBAccessTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    ASSERT_EQ(file->SetShareable(true), 0);
    AddOrder(u"Ann", u"3", u"7");
    AddOrder(u"Ben", u"2", u"1.5");
    AddOrder(u"Ann", u"1", u"100");
  }

  template <class Define>
  HBSerialKey<7> AddSet(Define define) {
    DBPrivileges set(*file, KUnknown);
    EXPECT_EQ(set.Create(), 0);
    EXPECT_EQ(set.SetName(u"Customers"), 0);
    define(set);
    EXPECT_EQ(set.Commit(), 0);
    return set.GetKey();
  }
  void LogIn(unistring const& name, HBSerialKey<7> const& privileges) {
    DBUserAccount account(*file, KUnknown);
    ASSERT_EQ(account.Create(), 0);
    ASSERT_EQ(account.SetName(name), 0);
    account.SetPrivilegesKey(privileges);
    ASSERT_EQ(account.SetPassword(u"x", false), 0);
    ASSERT_EQ(account.Commit(), 0);
    ASSERT_EQ(session2.OpenFileUser(user, engine.GetPath(), nullptr, {name, u"x"}), 0);
  }
  void Limit(DBPrivileges& set, DBAccess::Selector selector, char16_t const* formula) {
    DBAccess access = set.GetTableAccess(orders);
    access.SetRowAccessLevel(selector, DBAccess::kLimitedRows);
    set.SetTableAccess(orders, access);
    EXPECT_EQ(set.SetCalculation(orders, selector, file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), Text(unistring(formula)), Locale()), 0);
  }

  DBSession session2;
  std::shared_ptr<DBFileUser> user;
};

TEST_F(DBAccessTest, FormulasDecideAboutRecords) {
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
    DBAccess access;
    access.SetRowAccessLevel(DBAccess::kDelete, DBAccess::kAllRows);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
    set.SetTableAccess(orders, access);
    Limit(set, DBAccess::kView, u"Customer = Get ( AccountName )");
    Limit(set, DBAccess::kEdit, u"Total < 50");
  }));
  Orders const seen{"1 Ann 3 x 7 = 21", "#200 #200 #200 x #200 = #200", "3 Ann 1 x 100 = 100"};
  EXPECT_EQ(GetOrders(*user), seen);
  DBRecordCursor cursor(*user, orders);
  for (bool const isCheap : {true, false, false}) {
    ASSERT_TRUE(cursor.GetNext());
    DBTransaction transaction;
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"4"), isCheap ? 0 : 200);
  }
  DBTransaction transaction;
  EXPECT_EQ(DBRecordCursor(*user, orders).Create(transaction), 200);
}

}  // namespace
}  // namespace Velmar
