#include "DBPrivileges.h"

#include <atomic>
#include <functional>
#include <thread>

#include "../files/Accounts.h"
#include "../files/SessionWith.h"
#include "../guests/NotForGuests.h"
#include "DBExpressionEnv.h"
#include "DBFileReference.h"
#include "DBFunction.h"
#include "DBIndexCursor.h"
#include "DBMetaTree.h"
#include "DBQueryProgramRunner.h"
#include "DBSessionInfo.h"
#include "Shop.h"
#include "support/Thread.h"
#include "vaultine/records/DBRowReader.h"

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
  HBSerialKey<7> Refer(char16_t const* name) {
    DBFileReference made(*file, KUnknown);
    EXPECT_EQ(made.Create(), 0);
    EXPECT_EQ(made.SetName(name), 0);
    EXPECT_TRUE(made.Set({engine.GetPath(unistring(name).ToUTF8() + ".jkd12")}));
    EXPECT_EQ(made.Commit(), 0);
    return HBSerialKey<7>(made.GetKey());
  }
  void LogIn(unistring const& name, HBSerialKey<7> const& privileges) {
    AddAccount(*file, name, u"x", privileges);
    ASSERT_EQ(session2.OpenFileUser(user, engine.GetPath(), nullptr, {name, u"x"}), 0);
  }
  // All fields of the orders, and with all records what the selectors say.
  void Allow(DBPrivileges& set, std::initializer_list<DBAccess::Selector> selectors = {}) {
    DBAccess access;
    for (DBAccess::Selector const selector : selectors)
      access.SetRowAccessLevel(selector, DBAccess::kAllRows);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
    set.SetTableAccess(orders, access);
  }
  void Limit(DBPrivileges& set, DBAccess::Selector selector, char16_t const* formula) {
    DBAccess access = set.GetTableAccess(orders);
    access.SetRowAccessLevel(selector, DBAccess::kLimitedRows);
    set.SetTableAccess(orders, access);
    EXPECT_EQ(set.SetCalculation(orders, selector, file->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                                 Text(unistring(formula)), Locale()),
              0);
  }

  DBSession session2;
  std::shared_ptr<DBFileUser> user;
};

// A window of hers is still there, and rules may ask for either.
TEST_F(DBAccessTest, WhoOpensAFileAfterSomebodyElseHasNoneOfHerValues) {
  AddFields({{u"Whose", kDataText, DBField::kGlobal}});
  AddAccount(*file, u"Ben", u"x", DBPrivileges::KDataEntry());
  LogIn(u"Ann", DBPrivileges::KDataEntry());
  std::shared_ptr<DBFileUser> const kept = user;
  DBData value;
  ASSERT_EQ(value.SetAsText(u"Ann", Locale()), 0);
  user->GetGlobalVars().SetVariableValue(u"$$whose", value, true);
  DBTransaction transaction;
  DBRecordCursor order(*user, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Whose", u"Ann"), 0);
  for (char16_t const* const name : {u"Ann", u"Ben"}) {
    bool const isAnn = unistring(name) == u"Ann";
    ASSERT_EQ(session2.CloseFileUser(user), 13);
    ASSERT_EQ(session2.OpenFileUser(user, engine.GetPath(), nullptr, {name, u"x"}), 0);
    ASSERT_EQ(user, kept);
    EXPECT_EQ(user->GetGlobalVars().GetVariableValue(u"$$whose", value), isAnn);
    EXPECT_EQ(Get(order, u"Whose"), isAnn ? "Ann" : "");
  }
}

// It has opened them for her. A window of hers may be on either.
TEST_F(DBAccessTest, WhoOpensAFileAfterSomebodyElseIsHimselfInThoseToWhichItRefers) {
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KFullAccess());
  AddAccount(*file, u"Ben", u"x", DBPrivileges::KDataEntry());
  ASSERT_EQ(file->Copy(engine.GetPath("Stock.jkd12")), 0);
  HBSerialKey<7> const toStock = Refer(u"Stock");
  session2.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  for (bool const hasBoth : {false, true}) {
    SCOPED_TRACE(hasBoth);
    std::shared_ptr<DBFileUser> stock;
    ASSERT_EQ(session2.OpenFileUser(user, engine.GetPath(), nullptr, {u"Ann", u"x"}), 0);
    ASSERT_EQ(user->GetReferencedFileUser(toStock, stock), 0);
    DBData value;
    stock->GetGlobalVars().SetVariableValue(u"$$whose", value, true);
    DBRecordCursor const window(*stock, orders);
    std::shared_ptr<DBFileUser> const kept = hasBoth ? user : nullptr;
    ASSERT_EQ(session2.CloseFileUser(user), hasBoth ? 13 : 0);
    EXPECT_EQ(stock->GetUserNameW(), u"Ann");
    ASSERT_EQ(session2.OpenFileUser(user, engine.GetPath(), nullptr, {u"Ben", u"x"}), 0);
    ASSERT_EQ(user->GetReferencedFileUser(toStock, stock), 0);
    EXPECT_EQ(&window.GetRecordFileUser(), stock.get());
    EXPECT_EQ(stock->GetUserNameW(), u"Ben");
    EXPECT_FALSE(stock->HasGlobalAccess());
    EXPECT_FALSE(stock->GetGlobalVars().GetVariableValue(u"$$whose", value));
    stock.reset();
    static_cast<void>(session2.CloseFileUser(user));
  }
}

// A script of that window opens the first file again, which asks the other one for something.
TEST_F(DBAccessTest, WhoStillHasAFileStaysHimselfWhereOneThatHeOpensRefersToIt) {
  HBSerialKey<7> const toShop = Refer(u"Shop");
  HBSerialKey<7> const toStock = Refer(u"Stock");
  ASSERT_EQ(file->Copy(engine.GetPath("Stock.jkd12")), 0);
  session2.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  ASSERT_EQ(session2.OpenFileUser(user, engine.GetPath()), 0);
  std::shared_ptr<DBFileUser> stock;
  ASSERT_EQ(user->GetReferencedFileUser(toStock, stock), 0);
  AddAccount(*stock, u"Ann", u"x", DBPrivileges::KFullAccess());
  ASSERT_EQ(stock->Relogin({u"Ann", u"x"}, false, 1), 0);
  ASSERT_EQ(session2.CloseFileUser(user), 0);
  ASSERT_EQ(stock->GetReferencedFileUser(toShop, user), 0);
  EXPECT_EQ(user->GetUserNameW(), u"Admin");
  std::shared_ptr<DBFileUser> again;
  ASSERT_EQ(user->GetReferencedFileUser(toStock, again), 0);
  EXPECT_EQ(again, stock);
  EXPECT_EQ(stock->GetUserNameW(), u"Ann");
}

// A window of hers still has the one, and that one the other.
TEST_F(DBAccessTest, WhoOpensWhatIsOnlyLeftOfSomebodyElseIsHimself) {
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KFullAccess());
  AddAccount(*file, u"Ben", u"x", DBPrivileges::KDataEntry());
  HBSerialKey<7> const toShop = Refer(u"Shop");
  HBSerialKey<7> const toStock = Refer(u"Stock");
  ASSERT_EQ(file->Copy(engine.GetPath("Stock.jkd12")), 0);
  session2.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  // Who says nothing gets the login that the file keeps for everybody.
  for (auto const& [name, who] :
       {std::pair("Stock.jkd12", u"Ben"), {"Shop.jkd12", u"Ben"}, {"Stock.jkd12", u""}}) {
    SCOPED_TRACE(name);
    unistring const given(who);
    ASSERT_EQ(session2.OpenFileUser(user, engine.GetPath(), nullptr, {u"Ann", u"x"}), 0);
    std::shared_ptr<DBFileUser> stock;
    ASSERT_EQ(user->GetReferencedFileUser(toStock, stock), 0);
    ASSERT_EQ(session2.CloseFileUser(user), 0);
    ASSERT_EQ(stock->GetReferencedFileUser(toShop, user), 0);
    EXPECT_EQ(user->GetUserNameW(), u"Ann");
    DBAuthenticationInfo const credentials =
        given.empty() ? DBAuthenticationInfo() : DBAuthenticationInfo(given, u"x");
    ASSERT_EQ(session2.OpenFileUser(user, engine.GetPath(name), nullptr, credentials), 0);
    EXPECT_EQ(user->GetUserNameW(), given.empty() ? u"Admin" : given);
    EXPECT_EQ(user->HasGlobalAccess(), given.empty());
    stock.reset();
    static_cast<void>(session2.CloseFileUser(user));
  }
}

TEST_F(DBAccessTest, FormulasDecideAboutRecords) {
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set, {DBAccess::kDelete});
          Limit(set, DBAccess::kView, u"Customer = Get ( AccountName )");
          Limit(set, DBAccess::kEdit, u"Total < 50");
        }));
  Orders const seen{"1 Ann 3 x 7 = 21", "#200 #200 #200 x #200 = #200", "3 Ann 1 x 100 = 100"};
  EXPECT_EQ(GetOrders(*user), seen);
  DBRecordCursor record(*user, orders);
  DBField const customer = FieldOf(record, u"Customer");
  DBRowReader reader(record);
  reader.AddField(customer);
  reader.ExpectAll();
  for (std::uint64_t row = 1; row <= 3; ++row) {
    DBData value;
    reader.SetRow(row);
    EXPECT_EQ(reader.GetData(value, 0), row == 2 ? 200 : 0) << row;
  }
  DBTempRidList found(*user);
  found.AddRange(HBSerialKey<9>(1), 3);
  found.FilterByAccess(*user, orders);
  EXPECT_FALSE(found.IsSet(HBSerialKey<9>(2)));
  EXPECT_EQ(found.GetCount(), 2);
  DBRecordCursor cursor(*user, orders);
  for (bool const isCheap : {true, false, false}) {
    ASSERT_TRUE(cursor.GetNext());
    DBTransaction transaction;
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"4"), isCheap ? 0 : 200);
  }
  DBTransaction transaction;
  EXPECT_EQ(DBRecordCursor(*user, orders).Create(transaction), 200);
}

// Whoever has been asked to leave saves by them.
TEST_F(DBAccessTest, FormulasDecideAsEverInAFileThatIsAboutToClose) {
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set);
          Limit(set, DBAccess::kView, u"Customer = Get ( AccountName )");
        }));
  file->SetAboutToClose();
  EXPECT_EQ(GetOrders(*user),
            (Orders{"1 Ann 3 x 7 = 21", "#200 #200 #200 x #200 = #200", "3 Ann 1 x 100 = 100"}));
  DBTempRidList found(*user);
  found.AddRange(HBSerialKey<9>(1), 3);
  found.FilterByAccess(*user, orders);
  EXPECT_EQ(found.GetCount(), 2);
}

TEST_F(DBAccessTest, CursorsThatGetAnothersPlaceShowWhatHasStayedVisible) {
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set);
          Limit(set, DBAccess::kView, u"Customer = Get ( AccountName )");
        }));
  DBRecordCursor const first(*user, orders, HBSerialKey<9>(1));
  DBRecordCursor cursor(*user, orders, HBSerialKey<9>(3));
  EXPECT_EQ(Get(first, u"Price"), "7");
  DBTransaction transaction;
  DBRecordCursor changed(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(changed, transaction, u"Customer", u"Ben"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  session2.ProcessNotifications();
  EXPECT_EQ(Get(cursor, u"Price"), "100");
  cursor = first;
  EXPECT_EQ(Get(cursor, u"Price"), "#200");
}

// What follows from the new values is right for all who still see it.
TEST_F(DBAccessTest, UsersHideRecordsByChangingThem) {
  AddFields(
      {{u"Twice", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"2 * Quantity"}});
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set, {DBAccess::kEdit});
          Limit(set, DBAccess::kView, u"Quantity < 5 and Price < 50");
        }));
  DBTransaction transaction;
  DBRecordCursor order(*user, orders);
  for (std::uint64_t const row : {1, 2}) {
    order.Set(HBSerialKey<9>(row));
    ASSERT_EQ(order.OpenRow(transaction), 0);
  }
  order.Set(HBSerialKey<9>(1));
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"5"), 0);
  order.Set(HBSerialKey<9>(2));
  EXPECT_EQ(Put(order, transaction, u"Price", u"50"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 5 x 7 = 35", "2 Ben 2 x 50 = 100", "3 Ann 1 x 100 = 100"}));
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Twice"), "10");
}

// Some may delete what they may not change. Who can't delete all that he asks for deletes nothing.
TEST_F(DBAccessTest, DeletingTakesARightOfItsOwn) {
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set, {DBAccess::kView});
          Limit(set, DBAccess::kDelete, u"Total < 50");
        }));
  struct Asked : InteractiveErrorHandler {
    void Process(Error& error) override {
      errors.push_back(error.GetCode());
      error = 0;
    }
    std::vector<int> errors;
  } handler;
  DBTransaction transaction;
  DBRecordCursor cursor(*user, orders, HBSerialKey<9>(1));
  ASSERT_EQ(cursor.HoldRow(transaction, DBRecordCursor::kToDelete), 0);
  EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"4"), 200);
  EXPECT_EQ(cursor.Delete(transaction), 0);
  EXPECT_EQ(DBRecordCursor(*user, orders).DeleteAll(transaction), 200);
  EXPECT_EQ(transaction.GetRowCount(), 1);
  EXPECT_EQ(DBRecordCursor(*user, orders).DeleteAll(transaction, &handler), 0);
  EXPECT_EQ(handler.errors, std::vector{200});
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), Orders{"3 Ann 1 x 100 = 100"});
}

TEST_F(DBAccessTest, IndexesShowWhatTheirUserMaySee) {
  HBSerialKey<5> const customer(FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey());
  HBSerialKey<5> const price(FieldOf(DBRecordCursor(*file, orders), u"Price").GetKey());
  for (HBSerialKey<5> const& field : {customer, price})
    ASSERT_EQ(DBIndexSet::Create(*file, orders, field)->IndexAll(DBField::kIndexed), 0);
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set);
          Limit(set, DBAccess::kView, u"Customer = Get ( AccountName )");
          set.SetFieldAccess(orders, price, DBAccessLevel::kNone);
        }));
  DBIndexCursor customers(DBIndexSet::Create(*user, orders, customer));
  for (std::uint64_t const row : {1, 3}) {
    ASSERT_TRUE(customers.GetNext());
    EXPECT_EQ(customers.GetRowKey().GetValue(), row);
  }
  EXPECT_FALSE(customers.GetNext());
  EXPECT_EQ(customers.GetByEntryKey(DBMetaTree::KInvalidEntry, false), 101);  // Ben has the last one
  EXPECT_EQ(customers.GetRowKey().GetValue(), 3u);
  EXPECT_EQ(customers.TotalEntriesCounts(), 2);
  EXPECT_EQ(customers.UniqueEntriesCounts(), 1);
  HBPosition entries;
  EXPECT_FALSE(customers.GetIndexPosition(entries));
  EXPECT_EQ(customers.GetIndexSet()->DeleteIndex(), 9);

  DBIndexCursor prices(DBIndexSet::Create(*user, orders, price));
  EXPECT_FALSE(prices.GetNext());
  EXPECT_EQ(prices.GetByEntryKey(DBMetaTree::KNullEntry, true), 9);
  EXPECT_EQ(prices.TotalEntriesCounts(), 0);
}

TEST_F(DBAccessTest, UsersFinishWhatTheyHaveCreated) {
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set, {DBAccess::kCreate});
          Limit(set, DBAccess::kView, u"Total > 50");
          Limit(set, DBAccess::kEdit, u"0");
        }));
  DBTransaction transaction;
  DBRecordCursor cursor(*user, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  cursor.GetBegin();
  for (int const error : {200, 200, 200, 0}) {
    ASSERT_TRUE(cursor.GetNext());
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"4"), error);
  }
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*user), (Orders{"#200 #200 #200 x #200 = #200", "#200 #200 #200 x #200 = #200",
                                      "3 Ann 1 x 100 = 100", "4  4 x  = 0"}));
}

// The rights of those who are at work change with their privilege set.
TEST_F(DBAccessTest, FieldsHaveLevelsOfTheirOwn) {
  AddFields({{u"Told", kDataText, DBField::kUnstored, 0,
              u"Let(f = \"2 * Price\"; If(IsValidExpression(f); Evaluate(f)) & Quantity)"}});
  HBSerialKey<5> const price(FieldOf(DBRecordCursor(*file, orders), u"Price").GetKey());
  HBSerialKey<7> const key = AddSet([&](DBPrivileges& set) {
    DBAccess access;
    for (auto const selector : {DBAccess::kView, DBAccess::kEdit})
      access.SetRowAccessLevel(selector, DBAccess::kAllRows);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
    set.SetDefaultTableAccess(access);
    set.SetFieldAccess(orders, price, DBAccessLevel::kNone);
  });
  LogIn(u"Ann", key);
  DBTransaction transaction;
  DBRecordCursor cursor(*user, orders);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Get(cursor, u"Price"), "#202");
  EXPECT_EQ(Get(cursor, u"Total"), "21");  // the file's own formulas read what they need
  EXPECT_EQ(Get(cursor, u"Told"), "143");
  EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"4"), 201);

  DBPrivileges set(*file, key);
  ASSERT_EQ(set.Open(), 0);
  set.SetFieldAccess(orders, price, DBAccessLevel::kReadWrite);
  ASSERT_EQ(set.Commit(), 0);
  session2.ProcessNotifications();
  EXPECT_EQ(Get(cursor, u"Price"), "7");
  EXPECT_EQ(Put(cursor, transaction, u"Price", u"8"), 0);
  EXPECT_EQ(transaction.Commit(), 0);

  // Without a rule of its own the table has the usual one again.
  ASSERT_EQ(set.Open(), 0);
  set.ResetTableAccess(orders);
  DBAccess hidden;
  hidden.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetDefaultTableAccess(hidden);
  ASSERT_EQ(set.Commit(), 0);
  session2.ProcessNotifications();
  cursor.GetBegin();
  cursor.GetNext();
  EXPECT_EQ(Get(cursor, u"Price"), "#200");

  // Their order would tell of values that nobody may read.
  auto const all = DBResultSet::Create(*user, orders);
  DBSortSpec order;
  order.Add(DBSortSpec::Entry(DBSortSpec::Entry::kAscending, DBFieldSpec(orders, price)));
  EXPECT_EQ(all->Sort(order), 0);
  DBRecordCursor sorted(all);
  for (std::uint64_t row = 1; sorted.GetNext(); ++row) EXPECT_EQ(sorted.GetRowKey().GetValue(), row);
}

TEST_F(DBAccessTest, RulesOfAnOccurrenceAreThoseOfItsTable) {
  HBSerialKey<5> const occurrence(file->GetTableAliasCatalog().GetKeyByName(u"Orders"));
  HBSerialKey<5> const price(FieldOf(DBRecordCursor(*file, orders), u"Price").GetKey());
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  HBSerialKey<7> const key = AddSet([&](DBPrivileges& set) {
    set.SetDefaultTableAccess(access);
    set.SetFieldAccess(occurrence, price, DBAccessLevel::kNone);
  });
  LogIn(u"Ann", key);
  EXPECT_EQ(GetOrders(*user).front(), "1 Ann 3 x #202 = 21");

  DBPrivileges set(*file, key);
  ASSERT_EQ(set.Open(), 0);
  EXPECT_EQ(set.GetFields(occurrence), std::vector{price});
  EXPECT_TRUE(set.GetTableAccess(occurrence) == access);
  set.ResetFieldAccess(occurrence, price);
  EXPECT_EQ(set.GetFieldAccess(occurrence, price), DBAccessLevel::kReadWrite);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
  set.SetTableAccess(occurrence, access);
  ASSERT_EQ(set.SetCalculation(occurrence, DBAccess::kView, occurrence, Text(u"Quantity = 2"), Locale()), 0);
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_EQ(GetOrders(*user),
            (Orders{"#200 #200 #200 x #200 = #200", "2 Ben 2 x 1.5 = 3", "#200 #200 #200 x #200 = #200"}));

  // Another file's table has its rules there, though its key may be that of a table here.
  DBFileReference reference(*file, KUnknown);
  ASSERT_EQ(reference.Create(), 0);
  ASSERT_EQ(reference.SetName(u"Nowhere"), 0);
  ASSERT_TRUE(reference.Set({UniversalPath(u"Nowhere.jkd12")}));
  ASSERT_EQ(reference.Commit(), 0);
  DBSchema schema(*file);
  ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  DBTableAlias other(schema.GetTableAliasCatalog(), KUnknown);
  ASSERT_EQ(other.Create(orders, HBSerialKey<5>(reference.GetKey())), 0);
  ASSERT_EQ(other.SetName(u"Elsewhere"), 0);
  ASSERT_EQ(other.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  ASSERT_EQ(set.Open(), 0);
  set.ResetTableAccess(occurrence);
  set.SetTableAccess(HBSerialKey<5>(other.GetKey()), DBAccess());
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_EQ(GetOrders(*user), GetOrders(*file));
}

// Else nobody could open files in which older builds have stored such rules.
TEST_F(DBAccessTest, RulesUnderTheKeyOfAnOccurrenceCountAsTheyAreStored) {
  HBSerialKey<5> const second = AddOccurrence(u"Second");
  DBSchema schema(*file);
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  AddSet([&](DBPrivileges& set) {
    Allow(set, {DBAccess::kView});
    HBKey<30> path;
    path.Concat(KItems, second, KItems, FieldOf(DBRecordCursor(*file, orders), u"Price").GetKey());
    set.SetMemberData(path, "\1", 1);
  });
  ASSERT_EQ(aliases.Open(), 0);
  ASSERT_EQ(DBTableAlias(aliases, second).Delete(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_FALSE(file->GetPrivilegesCatalog().HasBeenTampered());
}

// Also for those who never ask for news, and for what they have at hand.
TEST_F(DBAccessTest, RightsEndAtOnce) {
  HBSerialKey<5> const price(FieldOf(DBRecordCursor(*file, orders), u"Price").GetKey());
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  HBSerialKey<7> const key = AddSet([&](DBPrivileges& set) { set.SetTableAccess(orders, access); });
  LogIn(u"Ann", key);
  DBRecordCursor cursor(*user, orders);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Get(cursor, u"Price") + Get(cursor, u"Customer"), "7Ann");
  DBRowReader reader(cursor);
  DBField const customer = FieldOf(cursor, u"Customer");
  reader.AddField(customer);
  reader.ExpectAll();
  reader.SetRow(1);
  DBPrivileges set(*file, key);
  ASSERT_EQ(set.Open(), 0);
  set.SetFieldAccess(orders, price, DBAccessLevel::kNone);
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Price") + Get(cursor, u"Customer"), "#202Ann");
  ASSERT_EQ(set.Open(), 0);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kNoRows);
  set.SetTableAccess(orders, access);
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Customer"), "#200");
  EXPECT_FALSE(cursor.IsReadable());
  DBData value;
  for (std::uint64_t const row : {2, 3}) {
    reader.SetRow(row);
    EXPECT_EQ(reader.GetData(value, 0), 200);
  }
}

TEST_F(DBAccessTest, RightsAreThoseOfTheAccountToday) {
  struct {
    unistring who;
    char const* sees;
    DBError (*change)(DBUserAccount& account);
  } const cases[] = {
      {u"Ann", "Ann",
       [](DBUserAccount& account) {
         account.SetPrivilegesKey(DBPrivileges::KReadOnly());
         return account.Commit();
       }},
      {u"Ben", "#202",
       [](DBUserAccount& account) {
         account.SetEnabled(false);
         return account.Commit();
       }},
      {u"Cleo", "#202",
       [](DBUserAccount& account) {
         account.Abort();
         return account.Delete();
       }},
  };
  for (auto const& [who, sees, change] : cases) {
    SCOPED_TRACE(who.ToUTF8());
    LogIn(who, DBPrivileges::KFullAccess());
    DBUserAccount account(*file, who);
    ASSERT_EQ(account.Open(), 0);
    ASSERT_EQ(change(account), 0);
    EXPECT_EQ(Get(DBRecordCursor(*user, orders, HBSerialKey<9>(1)), u"Customer"), sees);
    EXPECT_EQ(DBUserAccount(*user, KUnknown).Create(), 207);
    ASSERT_EQ(session2.CloseFileUser(user), 0);
  }
}

// Also for the first value that she writes since, with what her cursor knows of the field.
TEST_F(DBAccessTest, WhoLosesFullAccessWritesNothingMore) {
  LogIn(u"Ann", DBPrivileges::KFullAccess());
  DBRecordCursor cursor(*user, orders);
  DBField const price = FieldOf(cursor, u"Price");
  DBFieldSpec const spec(orders, price.GetKey());
  auto const write = [&](int number) {
    DBTransaction transaction;
    DBData value;
    value.SetAsNumber(FixPt(number));
    DBError const error = cursor.PutData(transaction, value, spec, price);
    return error != 0 ? error : transaction.Commit();
  };
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(write(8), 0);
  HBSerialKey<7> const mayRead = AddSet([&](DBPrivileges& set) {
    Allow(set, {DBAccess::kView, DBAccess::kEdit});
    set.SetFieldAccess(orders, HBSerialKey<5>(price.GetKey()), DBAccessLevel::kReadOnly);
  });
  DBUserAccount account(*file, u"Ann");
  ASSERT_EQ(account.Open(), 0);
  account.SetPrivilegesKey(mayRead);
  ASSERT_EQ(account.Commit(), 0);
  EXPECT_EQ(write(9), kErrorNoWriteAccess);
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 3 x 8 = 24");
}

TEST_F(DBAccessTest, FormulasFollowTheirFunctions) {
  DBFunction mayRead(file->GetFunctionCatalog(), KUnknown);
  ASSERT_EQ(mayRead.Create(), 0);
  ASSERT_EQ(mayRead.Set(u"MayRead", u"", Text(unistring(u"1"))), 0);
  ASSERT_EQ(mayRead.Commit(), 0);
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set);
          Limit(set, DBAccess::kView, u"MayRead");
        }));
  DBRecordCursor const cursor(*user, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Get(cursor, u"Customer"), "Ann");
  ASSERT_EQ(mayRead.Open(), 0);
  ASSERT_EQ(mayRead.Set(u"MayRead", u"", Text(unistring(u"0"))), 0);
  ASSERT_EQ(mayRead.Commit(), 0);
  session2.ProcessNotifications();
  EXPECT_EQ(Get(cursor, u"Customer"), "#200");
}

// Some functions are for those with full access, and for the file's own formulas, whoever they work for.
TEST_F(DBAccessTest, NobodyCallsFunctionsThatAreHiddenFromHim) {
  DBFunction limit(file->GetFunctionCatalog(), KUnknown);
  ASSERT_EQ(limit.Create(), 0);
  ASSERT_EQ(limit.Set(u"Limit", u"", Text(unistring(u"50"))), 0);
  limit.SetIsAvailableToUser(false);
  ASSERT_EQ(limit.Commit(), 0);
  AddFields({{u"Remaining", kDataText, 0, 0, u"Limit - Quantity & Evaluate ( \"Limit - Quantity\" )"}});
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set, {DBAccess::kEdit});
          Limit(set, DBAccess::kView, u"Evaluate ( \"Total > Limit\" )");
        }));
  for (int i = 0; i < 2; ++i) {
    DBExpressionEnv env(user.get(), KUnknown);
    DBData value;
    EXPECT_EQ(Get(DBRecordCursor(*user, orders, HBSerialKey<9>(3)), u"Customer"), "Ann");
    EXPECT_NE(env.Evaluate(Text(unistring(u"Limit")), value), 0);
  }
  DBTransaction transaction;
  DBRecordCursor large(*user, orders, HBSerialKey<9>(3));
  ASSERT_EQ(Put(large, transaction, u"Quantity", u"8"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(large, u"Remaining"), "4242");
}

// What was entered before is stored all the same.
TEST_F(DBAccessTest, WhoTakesThePlaceOfAnotherWritesByHisOwnRights) {
  NOT_FOR_GUESTS("Their host takes no commit from who may only read.");
  AddAccount(*file, u"Eve", u"x", DBPrivileges::KReadOnly());
  HBSerialKey<7> const clerks = AddSet([&](DBPrivileges& set) {
    Allow(set, {DBAccess::kView, DBAccess::kCreate});
    Limit(set, DBAccess::kEdit, u"Quantity = 3");
  });
  LogIn(u"Ann", clerks);
  auto const losesRights = [&] {
    DBUserAccount account(*file, u"Ann");
    ASSERT_EQ(account.Open(), 0);
    account.SetPrivilegesKey(DBPrivileges::KReadOnly());
    ASSERT_EQ(account.Commit(), 0);
  };
  for (bool const isOther : {true, false}) {
    SCOPED_TRACE(isOther);
    DBTransaction transaction;
    DBRecordCursor order(*user, orders, HBSerialKey<9>(1));
    DBRecordCursor made(*user, orders);
    ASSERT_EQ(Put(order, transaction, u"Quantity", u"4"), 0);
    ASSERT_EQ(made.Create(transaction), 0);
    if (isOther) {
      for (char16_t const* const name : {u"Eve", u"Ann", u"Eve"}) {
        ASSERT_EQ(user->Relogin({name, u"x"}, false, 1), 0);
        int const expected = name == unistring(u"Eve") ? 200 : 0;
        for (DBRecordCursor* const each : {&order, &made})
          EXPECT_EQ(Put(*each, transaction, u"Price", expected == 0 ? u"8" : u"9"), expected);
      }
    } else {
      losesRights();
      for (DBRecordCursor* const each : {&order, &made})
        EXPECT_EQ(Put(*each, transaction, u"Price", u"9"), 200);
    }
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(GetOrders(*file).front(), "1 Ann 4 x 8 = 32");
    ASSERT_EQ(user->Relogin({u"Ann", u"x"}, false, 1), 0);
    DBTransaction back;
    DBRecordCursor stored(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(stored, back, u"Quantity", u"3"), 0);
    ASSERT_EQ(back.Commit(), 0);
  }
  // A script that may do all opens a record for its user alone, also with the key of another account.
  DBTransaction transaction;
  DBRecordCursor order(*user, orders, HBSerialKey<9>(2));
  HBKey<15> const ann(user->GetUserAccountKey());
  user->SetPrivileges(DBUserAccount(*file, u"Admin").GetKey(), true);
  ASSERT_EQ(Put(order, transaction, u"Price", u"8"), 0);
  user->SetPrivileges(ann, false);
  EXPECT_EQ(Put(order, transaction, u"Price", u"9"), 0);
  ASSERT_EQ(user->Relogin({u"Eve", u"x"}, false, 1), 0);
  EXPECT_EQ(Put(order, transaction, u"Price", u"10"), 200);
}

TEST_F(DBAccessTest, PeopleWithOneAccountKeepTheirRecordsApart) {
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set, {DBAccess::kCreate});
          for (DBAccess::Selector const right : {DBAccess::kView, DBAccess::kEdit})
            Limit(set, right, u"Customer = Get ( AccountName )");
        }));
  struct Service {
    Service() {
      DBUserAccountCatalog::SetExternalAuthenticator([](DBFileUser const* file, DBAuthenticationInfo&,
                                                        HBAbstractKey& account, unsigned,
                                                        RCConnection const*) {
        account = DBUserAccount(*file, u"Ann").GetKey();
        return DBError();
      });
    }
    ~Service() { DBUserAccountCatalog::SetExternalAuthenticator(nullptr); }
  } const service;
  DBTransaction transaction;
  DBRecordCursor order(*user, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Price", u"8"), 0);
  ASSERT_EQ(user->Relogin({u"Eve", u"x"}, false, 1), 0);
  EXPECT_EQ(Put(order, transaction, u"Price", u"9"), 200);
  EXPECT_EQ(Get(order, u"Price"), "#200");
  ASSERT_EQ(user->Relogin({u"Ann", u"x"}, false, 1), 0);
  EXPECT_EQ(Get(order, u"Price"), "8");
  transaction.Abort();
  // Who may not see a record can commit it. It keeps what is calculated of it all the same.
  DBRecordCursor made(*user, orders);
  ASSERT_EQ(made.Create(transaction), 0);
  ASSERT_EQ(Put(made, transaction, u"Quantity", u"2"), 0);
  ASSERT_EQ(Put(made, transaction, u"Price", u"8"), 0);
  ASSERT_EQ(user->Relogin({u"Eve", u"x"}, false, 1), 0);
  EXPECT_EQ(Get(made, u"Total"), "#200");
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, made.GetRowKey()), u"Total"), "16");
}

TEST_F(DBAccessTest, RightsAreThoseOfTheLastLogin) {
  HBSerialKey<5> const price(FieldOf(DBRecordCursor(*file, orders), u"Price").GetKey());
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          Allow(set, {DBAccess::kCreate});
          Limit(set, DBAccess::kView, u"Total > 50");
          set.SetFieldAccess(orders, price, DBAccessLevel::kNone);
        }));
  DBTransaction transaction;
  DBRecordCursor made(*user, orders);
  ASSERT_EQ(made.Create(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  DBRecordCursor const large(*user, orders, HBSerialKey<9>(3));
  DBRecordCursor const small(*user, orders, HBSerialKey<9>(1));
  auto const read = [&] { return Get(large, u"Price") + Get(small, u"Customer") + Get(made, u"Customer"); };
  EXPECT_EQ(read(), "#202#200");
  EXPECT_EQ(user->Relogin({u"Admin", u"no"}, false, 1), 212);
  EXPECT_EQ(read(), "#202#200");
  EXPECT_EQ(user->Relogin({u"Admin", u""}, false, 1), 0);
  EXPECT_EQ(read(), "100Ann");
  EXPECT_EQ(user->Relogin({u"Ann", u"x"}, false, 1), 0);
  EXPECT_EQ(read(), "#202#200#200");
}

TEST_F(DBAccessTest, WhoSeesNothingSeesWhatHeHasMade) {
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) { Allow(set, {DBAccess::kCreate}); }));
  DBTransaction transaction;
  DBRecordCursor made(*user, orders);
  for (char16_t const* const name : {u"Zoe", u"Yan"}) {
    ASSERT_EQ(made.Create(transaction), 0);
    ASSERT_EQ(Put(made, transaction, u"Customer", name), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  std::string seen;
  for (DBRecordCursor each(*user, orders); each.GetNext();) seen += Get(each, u"Customer") + " ";
  EXPECT_EQ(seen, "#200 #200 #200 Zoe Yan ");
  ASSERT_EQ(made.OpenRow(transaction), 0);
  ASSERT_EQ(Put(made, transaction, u"Customer", u"Xia"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*user, orders, made.GetRowKey()), u"Customer"), "Xia");
}

using DBAccessThreadsTest = DBAccessTest;

// Whoever reads sees what the former rights show or what the new ones do, and nothing else.
TEST_F(DBAccessThreadsTest, RightsChangeWhileOthersRead) {
  DBAccess access;
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  HBSerialKey<7> const key = AddSet([&](DBPrivileges& set) {
    set.SetTableAccess(orders, access);
    Limit(set, DBAccess::kView, u"Customer = \"Ann\"");
  });
  LogIn(u"Ann", key);
  std::atomic<bool> ends{false};
  std::thread reader([&] {
    DBRecordCursor cursor(*user, orders);
    while (!ends) {
      for (int row = 1; row <= 3; ++row) {
        cursor.Set(HBSerialKey<9>(static_cast<std::uint64_t>(row)));
        std::string const total = Get(cursor, u"Total");
        EXPECT_TRUE(total == "#200" || total == (row == 1 ? "21" : row == 2 ? "#200" : "100")) << total;
      }
    }
  });
  for (int i = 0; i < 100; ++i) {
    DBPrivileges set(*file, key);
    EXPECT_EQ(set.Open(), 0);
    Limit(set, DBAccess::kView, i % 2 ? u"Customer = \"Ann\"" : u"Total > 50");
    EXPECT_EQ(set.Commit(), 0);
  }
  ends = true;
  reader.join();
}

// A session's jobs read by its file user, too, and its own thread may have the file for an edit then.
TEST_F(DBAccessThreadsTest, WhoHasTheFileWaitsForNobodyWhoReadsDefinitions) {
  LogIn(u"Ann", DBPrivileges::KDataEntry());
  DBFieldCatalog& fields = user->GetTableProxy(orders).GetFieldCatalog();
  HBSerialKey<5> const customer(FieldOf(DBRecordCursor(*user, orders), u"Customer").GetKey());
  DBTableAliasCatalog& occurrences = user->GetTableAliasCatalog();
  HBSerialKey<5> const first(occurrences.GetFirstTableAliasKey(orders));
  DBFile& database = *user->GetMainFile();
  std::function<void()> const readings[] = {
      [&] { EXPECT_EQ(DBField(fields, customer).GetDataType(), kDataText); },
      [&] { EXPECT_EQ(DBTableAlias(occurrences, first).GetBaseTableKey(), orders); },
      [&] { EXPECT_EQ(DBAccess(*user, orders).GetRowAccessLevel(DBAccess::kView), DBAccess::kAllRows); }};
  for (std::function<void()> const& read : readings) {
    fields.ClearCachedData();
    occurrences.ClearCachedData();
    database.TouchRights();
    ASSERT_TRUE(user->GetPrivileges());
    database.WriterGrab();
    std::thread job(read);
    Thread::Sleep(20);  // by then it mostly waits for the file
    read();
    fields.ClearCachedData();  // as every edit ends
    occurrences.ClearCachedData();
    database.WriterRelease();
    job.join();
  }
}

TEST_F(DBAccessThreadsTest, WhatTheEngineMayDoOthersMayNot) {
  LogIn(u"Ann", DBPrivileges::KReadOnly());
  DBSessionInfo::FullAccess const all(*user);
  bool mayOthers = true;
  std::thread([&] { mayOthers = user->HasGlobalAccess(); }).join();
  EXPECT_TRUE(user->HasGlobalAccess());
  EXPECT_FALSE(mayOthers);
}

// A formula decides by the record as it is once nobody else can change it.
TEST_F(DBAccessThreadsTest, RecordsChangeWhileOthersDeleteThem) {
  LogIn(u"Ann", AddSet([&](DBPrivileges& set) {
          DBAccess access;
          access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
          access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
          set.SetTableAccess(orders, access);
          Limit(set, DBAccess::kDelete, u"Total < 50");
        }));
  std::atomic<bool> ends{false};
  std::thread changing([&] {
    DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
    for (int i = 0; !ends; ++i) {
      DBTransaction transaction;
      if (Put(cursor, transaction, u"Price", i % 2 ? u"7" : u"700") != 0) continue;
      EXPECT_EQ(transaction.Commit(), 0);
    }
  });
  int held = 0;
  for (int i = 0; i < 3000 || held == 0; ++i) {
    DBTransaction transaction;
    DBRecordCursor cursor(*user, orders, HBSerialKey<9>(1));
    if (cursor.HoldRow(transaction, DBRecordCursor::kToDelete) != 0) continue;
    ++held;
    EXPECT_EQ(Get(cursor, u"Total"), "21");
  }
  ends = true;
  changing.join();
}

TEST_F(DBAccessTest, ReadersChangeNothing) {
  LogIn(u"Ann", DBPrivileges::KReadOnly());
  EXPECT_EQ(GetOrders(*user), GetOrders(*file));
  DBTransaction transaction;
  DBRecordCursor cursor(*user, orders);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"4"), 200);
  EXPECT_EQ(cursor.Delete(transaction, 1), 200);
  EXPECT_EQ(cursor.Create(transaction), 200);
  EXPECT_EQ(DBSchema(*user).Open(), 207);
  EXPECT_EQ(DBQueryProgramRunner(*user).DeleteTable(orders, false, 0), 9);
  EXPECT_EQ(user->GetPrivilegeSetNameNonLocalized(), u"[Read-Only Access]");
}

// Whenever the formula that decides about a record has read something, somebody else has stored another one.
class Interrupted : public DBFileUser {
public:
  using DBFileUser::DBFileUser;
  DBError OnDataRequest(DBCursor const&, DBField const&, std::int16_t, DBData&) override {
    if (std::exchange(isWithin, true)) return kErrorMissing;
    if (meanwhile) meanwhile();
    isWithin = false;
    return kErrorMissing;
  }
  std::function<void()> meanwhile;

private:
  bool isWithin = false;
};

TEST_F(DBAccessTest, NobodyWaitsUntilOthersStopCommitting) {
  constexpr int kMost = 50;
  AddAccount(*file, u"Ann", u"x", AddSet([&](DBPrivileges& set) {
    Allow(set);
    Limit(set, DBAccess::kView, u"Customer = Get ( AccountName )");
  }));
  SessionWith<Interrupted> hers;
  ASSERT_EQ(hers.OpenFileUser(user, engine.GetPath(), nullptr, {u"Ann", u"x"}), 0);
  int commits = 0;
  static_cast<Interrupted&>(*user).meanwhile = [&] {
    if (++commits < kMost) AddOrder(u"Dora", u"1", u"1");
  };
  EXPECT_EQ(Get(DBRecordCursor(*user, orders, HBSerialKey<9>(1)), u"Customer"), "Ann");
  EXPECT_EQ(Get(DBRecordCursor(*user, orders, HBSerialKey<9>(2)), u"Customer"), "#200");
  EXPECT_LT(commits, kMost);
  ASSERT_EQ(hers.CloseFileUser(user), 0);
}

TEST_F(DBAccessTest, FormulasOfSetsFollowTheirFields) {
  HBSerialKey<7> const key = AddSet([&](DBPrivileges& set) { Limit(set, DBAccess::kDelete, u"Total > 50"); });
  DBPrivilegesCatalog& sets = file->GetPrivilegesCatalog();
  std::vector<HBSerialKey<5>> const occurrences =
      file->GetTableAliasCatalog().GetAllLocalTableAliases(orders);
  DBRecordCursor const cursor(*file, orders);
  EXPECT_EQ(sets.FindFieldReference(occurrences, HBSerialKey<5>(FieldOf(cursor, u"Total").GetKey())), key);
  EXPECT_EQ(sets.FindFieldReference(occurrences, HBSerialKey<5>(FieldOf(cursor, u"Price").GetKey())),
            KUnknown);

  DBPrivileges const set(*file, key);
  HBSerialKey<5> context;
  Text text;
  EXPECT_EQ(set.GetCalculationText(orders, DBAccess::kDelete, context, text, Locale()), 0);
  EXPECT_EQ(text.AsUnistring(), u"Total > 50");
  EXPECT_EQ(context, occurrences.front());
  EXPECT_EQ(sets.StripAllCalculationText(), 0);
  EXPECT_EQ(set.GetCalculationText(orders, DBAccess::kDelete, context, text, Locale()), 0);
  EXPECT_TRUE(text.IsEmpty());
  EXPECT_TRUE(set.GetTableAccess(orders).GetAccessFilter(DBAccess::kDelete));  // it can still be evaluated
  EXPECT_FALSE(sets.HasBeenTampered());
}

// Nobody would see anything any more.
TEST_F(DBAccessTest, OccurrencesStayWhileSetsDecideByThem) {
  HBSerialKey<7> const key =
      AddSet([&](DBPrivileges& set) { Limit(set, DBAccess::kView, u"Customer = \"Ann\""); });
  HBSerialKey<5> const second = AddOccurrence(u"Second");
  DBSchema schema(*file);
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  ASSERT_EQ(aliases.Open(), 0);
  ASSERT_EQ(DBTableAlias(aliases, aliases.GetKeyByName(u"Orders")).Delete(), 0);
  EXPECT_EQ(schema.Commit(), 8210);
  DBPrivileges set(*file, key);
  ASSERT_EQ(set.Open(), 0);
  ASSERT_EQ(set.SetCalculation(orders, DBAccess::kView, second, Text(u"Customer = \"Ann\""), Locale()), 0);
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_EQ(schema.Commit(), 0);
}

}  // namespace
}  // namespace Velmar
