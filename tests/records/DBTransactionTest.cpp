#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <set>
#include <thread>
#include <utility>

#include "../files/Accounts.h"
#include "../files/SessionWith.h"
#include "../support/Killed.h"
#include "../support/NoMemory.h"
#include "../support/Sanitized.h"
#include "../support/WaitFor.h"
#include "DBExternalFunctions.h"
#include "DBFinder.h"
#include "DBIndexTree.h"
#include "DBMetaTree.h"
#include "DBQueryProgramRunner.h"
#include "DBRelatedSet.h"
#include "DBRidList.h"
#include "DBSortTree.h"
#include "DBTaskKind.h"
#include "DBTempTableMgr.h"
#include "DBUserAccount.h"
#include "Shop.h"
#include "TempTable.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/values/DBRecordValues.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {
namespace {

class DBTransactionTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    AddOrder(u"Ann", u"3", u"7");
    AddOrder(u"Ben", u"2", u"5");
  }
  // A formula that checks each price calls a function of the test.
  void NotePrices() {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    DBField price(fields, fields.GetKeyByName(u"Price"));
    ASSERT_EQ(price.Open(), 0);
    price.SetValidationOptions(DBField::kValidCalculation);
    ASSERT_EQ(price.SetCalculation(DBField::kValidationFormula, KUnknown, Text(u"Noted ( Price )")), 0);
    ASSERT_EQ(price.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  Orders const before{"1 Ann 3 x 7 = 21", "2 Ben 2 x 5 = 10"};
};

TEST_F(DBTransactionTest, GivesUpEverythingAtOnce) {
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_TRUE(cursor.GetNext());
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"9"), 0);
    ASSERT_TRUE(cursor.GetNext());
    EXPECT_EQ(cursor.Delete(transaction), 0);
    DBRecordCursor made(*file, orders);
    EXPECT_EQ(made.Create(transaction), 0);
    EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 9 x 7 = 63", "3   x  = "}));
    EXPECT_EQ(transaction.GetRowCount(), 3);
  }
  EXPECT_EQ(GetOrders(*file), before);
  Reopen();
  EXPECT_EQ(GetOrders(*file), before);
}

TEST_F(DBTransactionTest, KnowsWhatItHoldsOfATableAndItsOccurrences) {
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  HBSerialKey<5> const occurrence = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  ASSERT_FALSE(occurrence == KUnknown);
  for (bool const isHeld : {false, true}) {
    EXPECT_EQ(transaction.IsHeld(*file, orders), isHeld);
    EXPECT_EQ(transaction.IsHeld(*file, occurrence), isHeld);
    ASSERT_EQ(order.OpenRow(transaction), 0);
  }
}

#ifndef VELMAR_SANITIZED
// So does a transaction that ends, which nobody could tell of it.
TEST_F(DBTransactionTest, GivesUpWithoutMemory) {
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"9"), 0);
  {
    NoMemoryBeyondReserve const none;
    EXPECT_NO_THROW(transaction.Abort());
    EXPECT_TRUE(none.WasAsked());
  }
  EXPECT_EQ(GetOrders(*file), before);
}

TEST_F(DBTransactionTest, WhatFollowsFromAValueNeedsNoMemoryToBeTold) {
  AddFields(
      {{u"Code", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Price & \"!\""}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  DBField const price = FieldOf(order, u"Price");
  DBFieldSpec const spec(orders, price.GetKey());
  DBData value;
  value.SetAsNumber(FixPt(8));
  ASSERT_EQ(order.PutData(transaction, value, spec, price), 0);
  value.SetAsNumber(FixPt(9));
  {
    NoMemoryBeyondReserve const none;
    EXPECT_EQ(order.PutData(transaction, value, spec, price), 0);
    EXPECT_TRUE(none.WasAsked());
  }
  EXPECT_EQ(Get(order, u"Code") + Get(order, u"Total"), "9!27");
}

// Their texts are longer than all before.
TEST_F(DBTransactionTest, FormulasHaveMemoryForWhatIsStored) {
  char16_t const* const formula = u"If ( Price > 8 ; Customer & Customer ; 1 )";
  AddFields({{u"Entered", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, formula},
             {u"Calculated", kDataText, 0, 0, formula}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Customer", unistring(std::u16string(900, u'b'))), 0);
  DBField const price = FieldOf(order, u"Price");
  DBFieldSpec const spec(orders, price.GetKey());
  DBData value;
  value.SetAsNumber(FixPt(8));
  ASSERT_EQ(order.PutData(transaction, value, spec, price), 0);  // the cursor knows the field then
  value.SetAsNumber(FixPt(9));
  {
    NoMemoryBeyondReserve const none;
    EXPECT_EQ(order.PutData(transaction, value, spec, price), 0);
    EXPECT_TRUE(none.WasAsked());
  }
  EXPECT_EQ(Get(order, u"Entered").size() + Get(order, u"Calculated").size(), 3600u);
}

TEST_F(DBTransactionTest, WhatIsCalculatedFromAValueNeedsNoMemoryToFollowIt) {
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  DBField const price = FieldOf(order, u"Price");
  DBFieldSpec const spec(orders, price.GetKey());
  DBData value;
  value.SetAsNumber(FixPt(8));
  {
    DBTransaction transaction;
    ASSERT_EQ(order.PutData(transaction, value, spec, price), 0);
  }
  DBTransaction transaction;
  ASSERT_EQ(Put(order, transaction, u"Customer", u"Cleo"), 0);
  order.ResetDependencies();
  value.SetAsNumber(FixPt(9));
  {
    NoMemoryBeyondReserve const none;
    EXPECT_EQ(order.PutData(transaction, value, spec, price), 0);
    EXPECT_TRUE(none.WasAsked());
  }
  EXPECT_EQ(Get(order, u"Total"), "27");
}

TEST_F(DBTransactionTest, GlobalValuesAreStoredWithoutMemory) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Rate", u"7"), 0);
  {
    NoMemoryBeyondReserve const none;
    EXPECT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 0);
    EXPECT_TRUE(none.WasAsked());
  }
  DBSession other;
  std::shared_ptr<DBFileUser> const theirs = OpenSecond(other);
  EXPECT_EQ(Get(DBRecordCursor(*theirs, orders, HBSerialKey<9>(1)), u"Rate"), "7");
}
#endif

// Who hears of each change, and looks what has become of the record.
class Curious : public DBFileUser {
public:
  using DBFileUser::DBFileUser;
  using DBFileUser::OnDataChange;
  void OnDataChange(std::uint32_t, DBTableProxy&, HBSerialKey<9> const* row,
                    DBFieldSpec const* field) override {
    if (row) changed = row->GetValue();
    if (field) fields.insert(field->GetFieldKey());
    if (auto const now = std::exchange(look, nullptr)) {  // which changes something itself
      now();
      look = now;
    }
  }
  void OnDataChange(std::uint32_t, DBTableProxy&, DBAbstractRidList&, DBRidListIter&,
                    DBFieldSpec const*) override {
    if (whenOthersChange) whenOthersChange();
  }
  std::function<void()> look;
  std::function<void()> whenOthersChange;
  std::uint64_t changed = 0;  // the last record
  std::set<HBSerialKey<5>> fields;
};

class DBTransactionNewsTest : public DBTransactionTest {
protected:
  void SetUp() override {
    DBTransactionTest::SetUp();
    ASSERT_EQ(file->SetShareable(true), 0);
    ASSERT_EQ(hers.OpenFileUser(user, engine.GetPath()), 0);
  }
  SessionWith<Curious> hers;
  std::shared_ptr<DBFileUser> user;
};

// His windows would go on showing the records.
TEST_F(DBTransactionNewsTest, WhoEmptiesATableHearsOfItToo) {
  ASSERT_FALSE(GetOrders(*user).empty());
  bool hasHeard = false;
  static_cast<Curious&>(*user).look = [&] { hasHeard = GetOrders(*user).empty(); };
  ASSERT_EQ(
      DBLockMgr::Get().Lock(kDBLockW, DBLockUser(*user, 7), DBLock::MakePath(*user, orders), 0, nullptr), 0);
  EXPECT_EQ(DBQueryProgramRunner(*user).DeleteTable(orders, true, 7), 0);
  hers.ProcessNotifications();  // as a guest
  EXPECT_TRUE(hasHeard);
}

// A report of what others have changed lies in a temporary table, and is made anew.
TEST_F(DBTransactionNewsTest, WhoHearsOfOthersMayDestroyATemporaryTable) {
  HBSerialKey<5> const report = MakeTempTable(*user).GetTableKey();
  {
    DBTransaction transaction;
    DBRecordCursor line(*user, report);
    ASSERT_EQ(line.Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  bool hasHeard = false;
  ASSERT_FALSE(GetOrders(*user).empty());
  hers.ProcessNotifications();
  static_cast<Curious&>(*user).whenOthersChange = [&] {
    if (!std::exchange(hasHeard, true)) DBTempTableMgr::DestroyTempTable(*user, report);
  };
  AddOrder(u"Eve", u"1", u"1");
  hers.ProcessNotifications();
  EXPECT_TRUE(hasHeard);
}

TEST_F(DBTransactionNewsTest, ARecordIsGivenUpOnce) {
  {
    DBTransaction transaction(false);
    DBRecordCursor first(*user, orders, HBSerialKey<9>(1));
    DBRecordCursor second(*user, orders, HBSerialKey<9>(2));
    ASSERT_EQ(Put(first, transaction, u"Quantity", u"9"), 0);
    ASSERT_EQ(Put(second, transaction, u"Quantity", u"9"), 0);
    static_cast<Curious&>(*user).look = [&] { EXPECT_FALSE(transaction.IsHeld(first)); };
    EXPECT_EQ(transaction.RemoveRow(first), 0);
    EXPECT_EQ(transaction.RemoveRow(first), 101);
    static_cast<Curious&>(*user).look = nullptr;
    EXPECT_EQ(transaction.GetRowCount(), 1);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 3 x 7 = 21", "2 Ben 9 x 5 = 45"}));
  ASSERT_EQ(hers.CloseFileUser(user), 0);
}

TEST_F(DBTransactionNewsTest, WhoeverHearsOfAValueMayStoreIt) {
  DBTransaction transaction(false);
  DBRecordCursor order(*user, orders, HBSerialKey<9>(1));
  static_cast<Curious&>(*user).look = [&] { EXPECT_EQ(transaction.Commit(), 0); };
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  static_cast<Curious&>(*user).look = nullptr;
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 9 x 7 = 63", "2 Ben 2 x 5 = 10"}));
}

// Her window would go on showing an invoice without it.
TEST_F(DBTransactionNewsTest, WhoCommitsHearsWhatFollowsFromANewNumber) {
  AddFields({{u"Invoice", kDataNumber, DBField::kEnterSerialOnCommit},
             {u"Title", kDataText, DBField::kUnstored, 0, u"\"Invoice \" & Invoice"}});
  DBTransaction transaction(false);
  DBRecordCursor order(*user, orders);
  ASSERT_EQ(order.Create(transaction), 0);
  auto& fields = static_cast<Curious&>(*user).fields;
  fields.clear();
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_TRUE(fields.contains(HBSerialKey<5>(FieldOf(order, u"Title").GetKey())));
}

// When it is stored he may not change it any more.
TEST_F(DBTransactionNewsTest, WhatFollowsFromAValueIsThereWhenSomebodyHearsOfIt) {
  AddFields(
      {{u"Size", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Price & \"!\""},
       {u"Double", kDataNumber, 0, 0, u"Price * 2"}});
  DBPrivileges rights(*file, KUnknown);
  LimitRecords(rights, orders, {DBAccess::kView}, DBAccess::kEdit, u"Quantity < 5 and Price < 8");
  ASSERT_EQ(rights.Commit(), 0);
  AddAccount(*file, u"Front", u"pear", HBSerialKey<7>(rights.GetKey()));
  LetGuestsIn(*file);
  std::shared_ptr<DBFileUser> clerk;
  SessionWith<Curious> front;
  ASSERT_EQ(front.OpenFileUser(clerk, engine.GetPath(), nullptr, {u"Front", u"pear"}), 0);
  DBTransaction transaction(false);
  DBRecordCursor first(*clerk, orders, HBSerialKey<9>(1));
  DBRecordCursor second(*clerk, orders, HBSerialKey<9>(2));
  static_cast<Curious&>(*clerk).look = [&] { EXPECT_EQ(transaction.Commit(), 0); };
  EXPECT_EQ(Put(first, transaction, u"Quantity", u"9"), 0);
  EXPECT_EQ(Put(second, transaction, u"Price", u"9"), 0);
  static_cast<Curious&>(*clerk).look = nullptr;
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 9 x 7 = 63", "2 Ben 2 x 9 = 18"}));
  DBRecordCursor const stored(*file, orders, HBSerialKey<9>(2));
  EXPECT_EQ(Get(stored, u"Size") + Get(stored, u"Double"), "9!18");
}

TEST_F(DBTransactionNewsTest, WhoeverHearsOfANewRecordMayStoreIt) {
  AddFields({{u"Code", kDataNumber, DBField::kEnterSerial}});
  DBTransaction transaction(false);
  DBRecordCursor order(*user, orders);
  static_cast<Curious&>(*user).look = [&] { EXPECT_EQ(transaction.Commit(), 0); };
  EXPECT_EQ(order.Create(transaction), 0);
  static_cast<Curious&>(*user).look = nullptr;
  DBRecordCursor const stored(*file, orders, order.GetRowKey());
  EXPECT_EQ(Get(stored, u"Number") + " " + Get(stored, u"Code"), "3 1");
}

TEST_F(DBTransactionNewsTest, WhoeverHearsOfANewRecordMayTakeItsCursorElsewhereOrGiveItUp) {
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*user, orders, KNull, false);
  found->Include(DBRecordCursor(*user, orders), 1);
  DBSortSpec byNumber;
  byNumber.Add({DBSortSpec::Entry::kAscending,
                DBFieldSpec(orders, FieldOf(DBRecordCursor(*user, orders), u"Number").GetKey())});
  ASSERT_EQ(found->Sort(byNumber), 0);
  DBTransaction transaction(false);
  DBRecordCursor order(found);
  static_cast<Curious&>(*user).look = [&] { order.Set(HBSerialKey<9>(1)); };
  EXPECT_EQ(order.Create(transaction), 0);
  EXPECT_EQ(Get(order, u"Number"), "3");
  EXPECT_EQ(found->GetRowCount(), 2);
  EXPECT_EQ(found->GetSortTree()->GetCount(), 2);
  static_cast<Curious&>(*user).look = [&] { transaction.Abort(); };
  EXPECT_EQ(order.Create(transaction), 101);
  static_cast<Curious&>(*user).look = nullptr;
  EXPECT_EQ(found->GetRowCount(), 1);
  EXPECT_EQ(found->GetSortTree()->GetCount(), 1);
  EXPECT_EQ(DBRecordSet::Create(*user, orders)->GetRowCount(), 2);
}

TEST_F(DBTransactionNewsTest, WhoeverHearsOfAValueMayTakeItsCursorElsewhere) {
  DBRecordCursor const another(*user, AddTable(u"Others"));
  DBTransaction transaction(false);
  DBRecordCursor order(*user, orders);
  for (auto const& look :
       {std::function<void()>([&] { order.Set(HBSerialKey<9>(2)); }), {[&] { order = another; }}}) {
    order.Set(HBSerialKey<9>(1));
    static_cast<Curious&>(*user).look = look;
    EXPECT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
    static_cast<Curious&>(*user).look = nullptr;
    EXPECT_EQ(static_cast<Curious&>(*user).changed, 1u);  // by its total
  }
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 9 x 7 = 63", "2 Ben 2 x 5 = 10"}));
}

TEST_F(DBTransactionNewsTest, WhoeverHearsOfAGlobalValueMayTakeItsCursorElsewhere) {
  AddFields(
      {{u"Rate", kDataNumber, DBField::kGlobal}, {u"Fee", kDataNumber, DBField::kGlobal, 0, u"Rate * 2"}});
  DBRecordCursor const another(*user, AddTable(u"Others"));
  DBTransaction transaction;
  DBRecordCursor order(*user, orders);
  static_cast<Curious&>(*user).look = [&] { order = another; };
  EXPECT_EQ(Put(order, transaction, u"Rate", u"3"), 0);
  static_cast<Curious&>(*user).look = nullptr;
  EXPECT_EQ(Get(DBRecordCursor(*user, orders), u"Fee"), "6");
}

// With the lock of the other record comes what somebody has edited meanwhile.
TEST_F(DBTransactionNewsTest, WhoeverHearsOfAValueMayWriteAnotherByItsCursor) {
  AddFields({{u"Half", kDataNumber, DBField::kUnstored, 0, u"Quantity / 2"},
             {u"Third", kDataNumber, DBField::kUnstored, 0, u"Quantity / 3"}});
  DBTransaction transaction(false);
  DBRecordCursor order(*user, orders, HBSerialKey<9>(1));
  int heard = 0;
  static_cast<Curious&>(*user).look = [&] {
    if (++heard != 2) return;
    AddTable(u"Others");
    order.Set(HBSerialKey<9>(2));
    EXPECT_EQ(Put(order, transaction, u"Customer", u"Cid"), 0);
  };
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  static_cast<Curious&>(*user).look = nullptr;
  EXPECT_EQ(heard, 4);  // the value, and what is calculated from it
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 9 x 7 = 63", "2 Cid 2 x 5 = 10"}));
}

TEST_F(DBTransactionNewsTest, WhoeverHearsOfAnImportMayTakeItsCursorElsewhere) {
  DBRecordCursor const another(*user, AddTable(u"Others"));
  DBTransaction transaction(false);
  DBRecordCursor order(*user, orders, HBSerialKey<9>(1));
  HBTempPosition fields(user->GetTempFile());
  fields.Put(FieldOf(order, u"Quantity").GetKey(), nullptr, 0);
  ASSERT_TRUE(order.DeferDependencies(transaction, fields, false));
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  static_cast<Curious&>(*user).look = [&] { order = another; };
  order.DoDeferredDependencies(transaction);
  static_cast<Curious&>(*user).look = nullptr;
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 9 x 7 = 63", "2 Ben 2 x 5 = 10"}));
}

// A guest hears of them with the lock.
TEST_F(DBTransactionNewsTest, WhoeverHearsOfOthersChangesMayTakeItsCursorElsewhere) {
  DBTransaction transaction;
  DBRecordCursor order(*user, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Get(order, u"Quantity"), "3");
  AddOrder(u"Cid", u"1", u"1");
  static_cast<Curious&>(*user).whenOthersChange = [&] { order.Set(HBSerialKey<9>(2)); };
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  static_cast<Curious&>(*user).whenOthersChange = nullptr;
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 9 x 7 = 63", "2 Ben 2 x 5 = 10", "3 Cid 1 x 1 = 1"}));
}

TEST_F(DBTransactionNewsTest, WhoeverHearsOfOthersChangesMayEndHisTransaction) {
  DBTransaction transaction;
  DBRecordCursor order(*user, orders, HBSerialKey<9>(1));
  for (bool const stores : {false, true}) {
    AddOrder(u"Cid", u"1", u"1");
    static_cast<Curious&>(*user).whenOthersChange = [&] {
      if (!stores) return transaction.Abort();
      EXPECT_EQ(transaction.Commit(), 0);
    };
    EXPECT_EQ(Put(order, transaction, u"Quantity", stores ? u"9" : u"8"), 0);
    static_cast<Curious&>(*user).whenOthersChange = nullptr;
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(GetOrders(*file)[0], stores ? "1 Ann 9 x 7 = 63" : "1 Ann 8 x 7 = 56");
  }
}

// With the lock of the second one.
TEST_F(DBTransactionNewsTest, WhoeverHearsOfOthersChangesWhileHeDeletesSeveralMayEndHisTransaction) {
  struct : InteractiveErrorHandler {
    void Process(Error&) override {}
  } handler;
  for (bool const asks : {false, true}) {
    DBTransaction transaction;
    DBRecordCursor order(*user, orders);
    ASSERT_TRUE(order.GetNext());
    HBSerialKey<9> const first = order.GetRowKey();
    for (int i = 0; i < 2; ++i) AddOrder(u"Cid", u"1", u"1");
    bool isEnded = false;
    static_cast<Curious&>(*user).whenOthersChange = [&] {
      if (isEnded) return;
      if (transaction.GetRowCount() == 0) return AddOrder(u"Dan", u"1", u"1");
      isEnded = true;
      transaction.Abort();
    };
    EXPECT_EQ(order.Delete(transaction, 2, asks ? &handler : nullptr), 0);
    static_cast<Curious&>(*user).whenOthersChange = nullptr;
    EXPECT_EQ(isEnded, user->IsRemote());
    EXPECT_EQ(transaction.GetRowCount(), 2);
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_FALSE(DBRecordCursor(*file, orders, first).RowExists());
  }
}

TEST_F(DBTransactionNewsTest, WhoeverHearsThatARecordIsGivenUpMayChangeItAgain) {
  DBTransaction transaction(false);
  DBRecordCursor first(*user, orders, HBSerialKey<9>(1));
  std::function<void()> const answers[] = {
      [&] { EXPECT_EQ(Put(first, transaction, u"Quantity", u"8"), 0); },
      [&] { transaction.Abort(); },
  };
  for (auto const& answer : answers) {
    ASSERT_EQ(Put(first, transaction, u"Quantity", u"9"), 0);
    static_cast<Curious&>(*user).look = answer;
    EXPECT_EQ(transaction.RemoveRow(first), 0);
    static_cast<Curious&>(*user).look = nullptr;
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 8 x 7 = 56", "2 Ben 2 x 5 = 10"}));
  DBTransaction others;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Put(order, others, u"Quantity", u"3"), 0);
}

TEST_F(DBTransactionNewsTest, WhoeverHearsThatOneOfSeveralRecordsGoesMayGiveUpAll) {
  DBTransaction transaction(false);
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*user, orders, KNull, false);
  DBRecordCursor row(*user, orders);
  found->Include(row, 2);
  DBRecordCursor made(*user, orders);
  ASSERT_EQ(made.Create(transaction), 0);
  static_cast<Curious&>(*user).look = [&] { transaction.Abort(); };
  EXPECT_EQ(DBRecordCursor(*user, orders).DeleteAll(transaction), 0);
  static_cast<Curious&>(*user).look = nullptr;
  EXPECT_EQ(transaction.GetRowCount(), 0);
  EXPECT_EQ(found->GetRowIdList().GetCount(), 2);
}

// Which has been checked by then.
TEST_F(DBTransactionNewsTest, WhoeverHearsThatARecordFailsChangesNoOtherOne) {
  AddFields({{u"Place", kDataText, 0, DBField::kNotEmpty}});
  DBTransaction transaction(false);
  DBRecordCursor first(*user, orders, HBSerialKey<9>(1));
  DBRecordCursor second(*user, orders, HBSerialKey<9>(2));
  ASSERT_EQ(Put(first, transaction, u"Place", u"Oslo"), 0);
  ASSERT_EQ(Put(second, transaction, u"Quantity", u"9"), 0);
  static_cast<Curious&>(*user).look = [&] { EXPECT_EQ(Put(first, transaction, u"Place", u""), 13); };
  EXPECT_EQ(transaction.Commit(nullptr, true, true), 0);
  static_cast<Curious&>(*user).look = nullptr;
  EXPECT_EQ(transaction.GetAbortedRowCount(), 1);
  EXPECT_EQ(Get(first, u"Place"), "Oslo");
}

TEST_F(DBTransactionNewsTest, WhoeverHearsThatAllIsGivenUpChangesNothingMore) {
  DBTransaction transaction(false);
  DBRecordCursor first(*user, orders, HBSerialKey<9>(1));
  DBRecordCursor second(*user, orders, HBSerialKey<9>(2));
  for (DBRecordCursor* const order : {&first, &second})
    ASSERT_EQ(Put(*order, transaction, u"Quantity", u"9"), 0);
  int heard = 0;
  static_cast<Curious&>(*user).look = [&] {
    ++heard;
    EXPECT_EQ(Put(first, transaction, u"Quantity", u"8"), 13);
    EXPECT_EQ(transaction.RemoveRow(first), 13);
    EXPECT_EQ(transaction.Commit(), 13);
    transaction.Abort();
  };
  transaction.Abort();
  static_cast<Curious&>(*user).look = nullptr;
  EXPECT_EQ(heard, 2);
  EXPECT_EQ(GetOrders(*user), before);
}

TEST_F(DBTransactionTest, FoundSetsHaveAgainWhatWasDeleted) {
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders, KNull, false);
  DBRecordCursor cursor(*file, orders);
  found->Include(cursor, 2);  // the first ones
  EXPECT_TRUE(found->HasRow(HBSerialKey<9>(2)));
  ASSERT_TRUE(cursor.GetNext());
  for (bool const choosesOthers : {false, true}) {
    DBTransaction transaction;
    ASSERT_EQ(DBRecordCursor(cursor).Delete(transaction), 0);
    EXPECT_EQ(found->GetRowIdList().GetCount(), 1);
    if (choosesOthers) found->ExcludeAll();
    transaction.Abort();
    EXPECT_EQ(found->GetRowIdList().GetCount(), choosesOthers ? 0 : 2);
  }
}

TEST_F(DBTransactionTest, CommitsAllRecordsOrNone) {
  AddFields({{u"Place", kDataText, 0, DBField::kNotEmpty}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Place", u"Oslo"), 0);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"9"), 0);
  EXPECT_EQ(transaction.Commit(), 509);
  EXPECT_EQ(transaction.GetRowCount(), 2);
  {
    DBSession other;
    std::shared_ptr<DBFileUser> theirs;
    ASSERT_EQ(file->SetShareable(true), 0);
    ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
    EXPECT_EQ(GetOrders(*theirs), before);
  }
  // What fails can be left out, and the rest goes in.
  EXPECT_EQ(transaction.Commit(nullptr, true, true), 0);
  EXPECT_EQ(transaction.GetAbortedRowCount(), 1);
  EXPECT_EQ(GetOrders(*file), before);
  cursor.Get(1);
  EXPECT_EQ(Get(cursor, u"Place"), "Oslo");
  // When the rest is refused as well, nothing has gone in.
  DBTransaction another;
  ASSERT_EQ(Put(cursor, another, u"Quantity", u"9"), 0);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, another, u"Quantity", u"9"), 0);
  class Refusal : public DBRecordFollower {
  public:
    DBError Check(DBRecordChange const&) override { return 809; }
    void Follow(DBRecordChange const&) override {}
  };
  DBRecordFollower::Install(
      [](DBFileUser&, HBSerialKey<5> const&, std::uint32_t) -> std::unique_ptr<DBRecordFollower> {
        return std::make_unique<Refusal>();
      });
  EXPECT_EQ(another.Commit(nullptr, true, true), 809);
  InstallIndexes();
  EXPECT_EQ(another.GetAbortedRowCount(), 2);
}

// A job empties the table while somebody has left his record open.
TEST_F(DBTransactionTest, RecordsThatHaveGoneAreNotStoredByHalf) {
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  file->GetTableProxy(orders).DeleteAllRows();
  AddOrder(u"Cid", u"1", u"1");
  EXPECT_EQ(transaction.Commit(), 101);
  EXPECT_EQ(transaction.GetRowCount(), 1);
  transaction.Abort();
  EXPECT_EQ(GetOrders(*file), (Orders{"3 Cid 1 x 1 = 1"}));
}

TEST_F(DBTransactionTest, WhoeverIsAskedDuringACommitMayGiveUpWhatItHolds) {
  AddFields({{u"Place", kDataText, 0, DBField::kNotEmpty}});
  DBTransaction transaction;
  DBRecordCursor first(*file, orders, HBSerialKey<9>(1));
  DBRecordCursor order(*file, orders);
  struct : InteractiveErrorHandler {
    void Process(Error&) override { answer(); }
    std::function<void()> answer;
  } handler;
  int again = 0;
  struct {
    std::function<void()> answer;
    int error;
  } const cases[] = {
      {[&] { again = transaction.Commit().GetCode(); }, 509},
      {[&] { transaction.Abort(); }, 1},
      {[&] { EXPECT_EQ(transaction.RemoveRow(order), 0); }, 0},
      {[&] {
         DBTransaction other;
         ASSERT_EQ(other.Add(first), 0);
         EXPECT_EQ(transaction.RemoveRow(order), 0);
         EXPECT_EQ(transaction.Add(first), 301);
       },
       0},
      {[&] {  // the other one is then asked about, too
         if (transaction.RemoveRow(order) == 0) {
           EXPECT_EQ(Put(first, transaction, u"Quantity", u"9"), 0);
         }
       },
       509},
  };
  for (auto const& [answer, error] : cases) {
    order.Set(HBSerialKey<9>(2));
    ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
    handler.answer = answer;
    EXPECT_EQ(transaction.Commit(&handler), error);
    EXPECT_EQ(transaction.IsEmpty(), error != 509);
    transaction.Abort();
    EXPECT_EQ(session.GetTransactionList().GetCount(), 0u);
    EXPECT_EQ(GetOrders(*file), before);
  }
  EXPECT_EQ(again, 13);
}

TEST_F(DBTransactionTest, WhoeverIsAskedDuringACommitMayChangeAnotherFile) {
  AddFields({{u"Place", kDataText, 0, DBField::kNotEmpty}});
  ASSERT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
  std::shared_ptr<DBFileUser> copy;
  ASSERT_EQ(session.OpenFileUser(copy, engine.GetPath("Copy.jkd12")), 0);
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  struct : InteractiveErrorHandler {
    void Process(Error& error) override {
      if (!other) return;
      EXPECT_EQ(std::exchange(other, nullptr)->Create(*transaction), 0);
      error = 0;
    }
    DBRecordCursor* other = nullptr;
    DBTransaction* transaction = nullptr;
  } handler;
  DBRecordCursor made(*copy, orders);
  handler.other = &made;
  handler.transaction = &transaction;
  EXPECT_EQ(transaction.Commit(&handler), 509) << "the new record is checked, too";
  transaction.Abort();

  // Also when those beside it have been checked before.
  DBRecordCursor copied(*copy, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  ASSERT_EQ(Put(copied, transaction, u"Quantity", u"9"), 0);
  struct : InteractiveErrorHandler {
    void Process(Error& error) override {
      if (++asked == 2) {
        EXPECT_EQ(late->Create(*transaction), 0);
      }
      if (asked <= 2) error = 0;
    }
    DBRecordCursor* late = nullptr;
    DBTransaction* transaction = nullptr;
    int asked = 0;
  } second;
  bool const isFirst = std::less<>()(file->GetMainFile(), copy->GetMainFile());
  DBRecordCursor late(isFirst ? *file : *copy, orders);
  second.late = &late;
  second.transaction = &transaction;
  EXPECT_EQ(transaction.Commit(&second), 509);
}

// The others are checked again when some have come or gone meanwhile.
TEST_F(DBTransactionTest, NobodyIsAskedTwiceAboutWhatHeLetsPass) {
  AddFields({{u"Place", kDataText, 0, DBField::kNotEmpty}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  struct : InteractiveErrorHandler {
    void Process(Error& error) override {
      if (++asked < 5) note();
      error = 0;
    }
    std::function<void()> note;
    int asked = 0;
  } handler;
  handler.note = [&] {
    DBRecordCursor made(*file, orders);
    ASSERT_EQ(made.Create(transaction), 0);
    ASSERT_EQ(Put(made, transaction, u"Place", u"Oslo"), 0);
  };
  EXPECT_EQ(transaction.Commit(&handler), 0);
  EXPECT_EQ(handler.asked, 1);
}

// Who hears of what a commit enters may write that down elsewhere, and gets there what a commit enters, too.
TEST_F(DBTransactionTest, WhoeverHearsOfACommitMayChangeAnotherFile) {
  AddFields({{u"Changed", kDataDate, DBField::kEnterVariable, 0, nullptr, 1, DBField::kModificationDate}});
  ASSERT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  SessionWith<Curious> hers;
  std::shared_ptr<DBFileUser> user;
  std::shared_ptr<DBFileUser> log;
  ASSERT_EQ(hers.OpenFileUser(user, engine.GetPath()), 0);
  ASSERT_EQ(hers.OpenFileUser(log, engine.GetPath("Copy.jkd12")), 0);
  for (DBFileUser* const where : {&*log, &*user}) {
    DBTransaction transaction(false);
    DBRecordCursor order(*user, orders, HBSerialKey<9>(2));
    DBRecordCursor noted(*where, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
    int heard = 0;
    static_cast<Curious&>(*user).look = [&] {
      if (heard++ == 0) {
        EXPECT_EQ(Put(noted, transaction, u"Quantity", u"9"), 0);
      }
    };
    EXPECT_EQ(transaction.Commit(), 0);
    static_cast<Curious&>(*user).look = nullptr;
    EXPECT_NE(heard, 0);
    EXPECT_NE(Get(noted, u"Changed"), "");
  }
}

// Whatever he does when he is asked.
struct LetsPass : InteractiveErrorHandler {
  void Process(Error& error) override {
    answer();
    error = 0;
  }
  std::function<void()> answer;
};

// A number that comes with the commit is there already. Whoever is asked about it changes a record that was checked before.
TEST_F(DBTransactionTest, WhatSomebodyChangesAtTheEndOfACommitIsCalculatedAndChecked) {
  ASSERT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
  std::shared_ptr<DBFileUser> copy;
  ASSERT_EQ(session.OpenFileUser(copy, engine.GetPath("Copy.jkd12")), 0);
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique}});
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  DBRecordCursor copied(*copy, orders, HBSerialKey<9>(1));
  DBTransaction transaction;
  ASSERT_EQ(Put(order, transaction, u"Id", u"1"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(DBRecordCursor(*file, orders).Create(transaction), 0);
  LetsPass handler;
  handler.answer = [&] { EXPECT_EQ(Put(copied, transaction, u"Quantity", u"9"), 0); };
  EXPECT_EQ(transaction.Commit(&handler), 0);
  EXPECT_EQ(Get(copied, u"Total"), "63");
}

// While he thinks about one field, somebody edits another.
TEST_F(DBTransactionTest, WhoIsAskedAboutARecordGetsItsNumberAllTheSame) {
  AddFields(
      {{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}, {u"Reason", kDataText, 0, DBField::kNotEmpty}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ASSERT_EQ(order.Create(transaction), 0);
  LetsPass handler;
  handler.answer = [&] { ChangeField(u"Id", [](DBField& id) { id.SetOptions(DBField::kEnterSerial); }); };
  EXPECT_EQ(transaction.Commit(&handler), 0);
  EXPECT_EQ(Get(order, u"Id"), "1");
}

// Each time it is asked, up to a hundred times.
struct Notes {
  Notes() {
    sCount = 0;
    EXPECT_EQ(DBExternalFunctions::RegisterExternalFunction(kId, 1, u"Noted", u"Noted ( number )", {}, 1, 1,
                                                            0, Run),
              0);
  }
  ~Notes() { DBExternalFunctions::UnRegisterExternalFunction(kId, 1); }
  static short Run(short, DBExpressionEnv const&, DBDataVect const&, DBData& result) {
    if (++sCount < 100) sNote();
    result.SetAsNumber(FixPt(1));
    return sError;
  }
  QuadChar const kId{"Test"};
  static inline std::function<void()> sNote;
  static inline short sError = 0;
  static inline int sCount = 0;
};

// Somebody edits twice when the field enters it: as the record is made, and before the commit.
TEST_F(DBTransactionTest, RecordsHaveTheirNumberHoweverOftenOthersEditWhenItIsEntered) {
  Notes const notes;
  AddFields({{u"Weight", kDataNumber, DBField::kEnterCalculation, 0, u"Noted ( 5 )"},
             {u"Id", kDataNumber, DBField::kEnterSerial}});
  auto const enter = [&](std::uint32_t when) {
    ChangeField(u"Id", [&](DBField& id) { id.SetOptions(when); });
  };
  Notes::sNote = [&] { enter(DBField::kEnterSerialOnCommit); };
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ASSERT_EQ(order.Create(transaction), 0);
  Notes::sNote = [] {};
  EXPECT_EQ(Get(order, u"Id"), "");
  enter(DBField::kEnterSerial);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Id"), "1");
}

TEST_F(DBTransactionTest, FunctionsThatFailWithOneKeepNoRecordOut) {
  Notes const notes;
  AddFields({{u"Weight", kDataNumber, DBField::kEnterCalculation, 0, u"Noted ( 5 )"},
             {u"Size", kDataNumber, 0, 0, u"Noted ( 5 )"}});
  Notes::sNote = [] {};
  Notes::sError = 1;  // as if its user had stopped something
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  EXPECT_EQ(order.Create(transaction), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  Notes::sError = 0;
  EXPECT_TRUE(order.RowExists());
}

// Such as phone numbers, which a plug-in brings into one form. It may be missing, or crash, and the formula may know another way then.
TEST_F(DBTransactionTest, WhatWasTypedStaysWhereItsFunctionIsMissing) {
  Notes const notes;
  AddFields({{u"Phone", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"1"}});
  Notes::sNote = [] {};
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  for (auto const& [formula, otherwise] :
       {std::pair(u"Noted ( 5 ) & \"-\" & Self", "555"),
        {u"If ( IsValid ( Noted ( 5 ) ) ; Noted ( 5 ) & \"-\" & Self ; \"0-\" & Self )", "0-555"}}) {
    ChangeField(u"Phone", [&, text = formula](DBField& field) {
      EXPECT_EQ(field.SetCalculation(DBField::kEntryFormula, KUnknown, Text(unistring(text)),
                                     DBCalcFormula::kAllowSelf),
                0);
    });
    ASSERT_EQ(order.Create(transaction), 0);
    for (auto const& [error, phone] :
         {std::pair(0, "1-555"), {kErrorNoFunction, otherwise}, {kErrorPlugInFailed, otherwise}}) {
      Notes::sError = static_cast<short>(error);
      ASSERT_EQ(Put(order, transaction, u"Phone", u"555"), 0);
      EXPECT_EQ(Get(order, u"Phone"), phone);
    }
    Notes::sError = 0;
    transaction.Abort();
  }
}

// What a formula does, and nothing around that.
void StopOnce() {
  struct : TaskHandler {
    bool Continue(Task&) override { return false; }
  } impatient;
  EXPECT_FALSE(Task(0, Task::kCancellable, 0, 0, &impatient).Continue());
}

TEST_F(DBTransactionTest, WhatAUserStopsWhileARecordIsMadeIsNotLeftOut) {
  Notes const notes;
  AddFields({{u"Weight", kDataNumber, DBField::kEnterCalculation, 0, u"Noted ( 5 )"}});
  Notes::sNote = StopOnce;
  Notes::sError = kErrorCancelled;
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  EXPECT_EQ(order.Create(transaction), kErrorCancelled);
  Notes::sNote = [] {};
  Notes::sError = 0;
  EXPECT_EQ(order.Create(transaction), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Weight"), "1");
}

TEST_F(DBTransactionTest, WhatAUserStopsWhileACommitCalculatesItIsNotLeftOut) {
  Notes const notes;
  Notes::sNote = [] {};
  AddFields({{u"Weight", kDataNumber, 0, 0, u"Noted ( Quantity )"}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  Notes::sNote = StopOnce;
  Notes::sError = kErrorCancelled;
  EXPECT_EQ(Get(order, u"Weight"), "#1");
  EXPECT_EQ(transaction.Commit(), kErrorCancelled);
  Notes::sNote = [] {};
  Notes::sError = 0;
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Weight"), "1");

  // What is entered beside it wants it at once.
  AddFields({{u"Size", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Quantity"}});
  Notes::sNote = StopOnce;
  Notes::sError = kErrorCancelled;
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"8"), kErrorCancelled);
  Notes::sNote = [] {};
  Notes::sError = 0;
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Size") + Get(order, u"Weight"), "81");
}

// A list is sorted by what a formula gives, which is asked for the place that the record leaves.
TEST_F(DBTransactionTest, WhoeverGivesUpARecordMayGiveUpAllOfThemMeanwhile) {
  Notes const notes;
  Notes::sNote = [] {};
  AddFields({{u"Weight", kDataNumber, DBField::kUnstored, 0, u"Noted ( Quantity )"}});
  for (bool const commits : {false, true}) {
    SCOPED_TRACE(commits);
    DBTransaction transaction;
    auto const sorted = DBResultSet::Create(*file, orders);
    DBRecordCursor added(sorted);
    DBSortSpec byWeight;
    byWeight.Add({DBSortSpec::Entry::kAscending, {orders, FieldOf(added, u"Weight").GetKey()}});
    ASSERT_EQ(sorted->Sort(byWeight), 0);
    ASSERT_EQ(added.Create(transaction), 0);
    DBRecordCursor changed(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(changed, transaction, u"Quantity", u"8"), 0);
    ASSERT_TRUE(sorted->GetSortTree());
    int asked = 0;
    Notes::sCount = 0;
    Notes::sNote = [&] {
      ++asked;
      commits ? static_cast<void>(transaction.Commit()) : transaction.Abort();
    };
    EXPECT_EQ(transaction.RemoveRow(added), 0);
    Notes::sNote = [] {};
    EXPECT_GT(asked, 0);
    EXPECT_FALSE(added.RowExists());
    EXPECT_EQ(transaction.GetRowCount(), commits ? 1 : 0);
  }
}

// Nobody knows then whether they are right.
TEST_F(DBTransactionTest, CommitsGiveUpNoRecordThatCouldNotBeChecked) {
  Notes const notes;
  NotePrices();
  struct : InteractiveErrorHandler {
    void Process(Error&) override { ++count; }
    int count = 0;
  } handler;
  struct {
    std::function<void()> note;
    int error;
    int answer;
  } const cases[] = {{StopOnce, 1, 1}, {[] {}, kErrorHostLost, kErrorHostLost}, {[] {}, 1, 0}};
  for (auto const& [note, error, answer] : cases) {
    SCOPED_TRACE(answer);
    Notes::sNote = note;
    Notes::sError = static_cast<short>(error);
    DBTransaction transaction;
    for (std::uint64_t const row : {1, 2}) {
      DBRecordCursor order(*file, orders, HBSerialKey<9>(row));
      ASSERT_EQ(Put(order, transaction, u"Price", u"8"), 0);
    }
    EXPECT_EQ(transaction.Commit(), answer != 0 ? answer : 507);
    EXPECT_EQ(transaction.GetRowCount(), 2);
    handler.count = 0;
    EXPECT_EQ(transaction.Commit(&handler, true, true), answer);
    EXPECT_EQ(handler.count, answer == 0 ? 2 : answer == 1 ? 0 : 1);
    EXPECT_EQ(transaction.GetAbortedRowCount(), 2);
  }
  Notes::sError = 0;
}

TEST_F(DBTransactionTest, FormulasThatCheckAValueMayNoteThat) {
  Notes const notes;
  NotePrices();
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  DBRecordCursor noted(*file, orders, HBSerialKey<9>(2));
  Notes::sNote = [&] { EXPECT_EQ(Put(noted, transaction, u"Quantity", u"9"), 0); };
  ASSERT_EQ(Put(order, transaction, u"Price", u"8"), 0);
  Notes::sCount = 0;
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Notes::sCount, 1);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 3 x 8 = 24", "2 Ben 9 x 5 = 45"}));
}

// Also one that stands before it, and the very record.
TEST_F(DBTransactionTest, WhatSuchAFormulaChangesIsChecked) {
  Notes const notes;
  NotePrices();
  AddFields({{u"Code", kDataText, 0, DBField::kNotEmpty | DBField::kUnique}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(2));
  DBRecordCursor noted(*file, orders, HBSerialKey<9>(1));
  Notes::sNote = [&] { EXPECT_EQ(Put(noted, transaction, u"Quantity", u"9"), 0); };
  ASSERT_EQ(Put(order, transaction, u"Code", u"b"), 0);
  ASSERT_EQ(Put(order, transaction, u"Price", u"8"), 0);
  Notes::sCount = 0;
  EXPECT_EQ(transaction.Commit(), kErrorMustNotBeEmpty);
  ASSERT_EQ(Put(noted, transaction, u"Code", u"a"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Notes::sCount, 2);
  Notes::sNote = [&] { EXPECT_EQ(Put(order, transaction, u"Code", u"c"), 0); };
  ASSERT_EQ(Put(noted, transaction, u"Code", u"c"), 0);
  ASSERT_EQ(Put(order, transaction, u"Price", u"9"), 0);
  EXPECT_EQ(transaction.Commit(), kErrorNotUnique);
}

TEST_F(DBTransactionTest, FormulasThatSortANewRecordMayGiveItUp) {
  Notes const notes;
  AddFields({{u"Place", kDataNumber, DBField::kUnstored, 0, u"Noted ( Price )"}});
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders, KNull, false);
  found->Include(DBRecordCursor(*file, orders), 2);
  DBTransaction transaction;
  DBRecordCursor order(found);
  DBSortSpec byPlace;
  byPlace.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(orders, FieldOf(order, u"Place").GetKey())});
  Notes::sNote = [] {};
  ASSERT_EQ(found->Sort(byPlace), 0);
  for (int i = 0; i < 3; ++i) ASSERT_EQ(order.Create(transaction), 0);
  Notes::sCount = 0;
  Notes::sNote = [&] { transaction.Abort(); };
  EXPECT_EQ(order.Create(transaction), 101);
  EXPECT_EQ(found->GetRowCount(), 2);
  EXPECT_EQ(found->GetSortTree()->GetCount(), 2);
}

// Whoever asks for the value: the record is in use until then.
TEST_F(DBTransactionTest, FormulasThatAreStoredMayGiveUpTheirRecord) {
  Notes const notes;
  Notes::sNote = [] {};
  AddFields({{u"Value", kDataNumber, 0, 0, u"Noted ( Price ) * Price"}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  DBRecordCursor other(*file, orders, HBSerialKey<9>(2));
  std::function<void()> const read = [&] { EXPECT_NE(Get(order, u"Value"), ""); };
  std::function<void()> const abort = [&] { transaction.Abort(); };
  std::pair<std::function<void()>, std::function<void()>> const cases[] = {
      {read, abort},
      {read,
       [&] {
         EXPECT_EQ(transaction.Commit(), 13);
         EXPECT_EQ(transaction.RemoveRow(order), 0);
       }},
      {[&] { EXPECT_FALSE(transaction.GetModifiedFields(order).empty()); }, abort},
      {[&] { EXPECT_EQ(Put(other, transaction, u"Price", u"9"), 0); }, abort},
      {[&] { EXPECT_EQ(DBRecordCursor(*file, orders).Create(transaction, &order), 101); }, abort}};
  for (auto const& [ask, giveUp] : cases) {
    ASSERT_EQ(Put(order, transaction, u"Price", u"8"), 0);
    Notes::sCount = 0;
    Notes::sNote = giveUp;
    ask();
    EXPECT_EQ(Notes::sCount, 1);
    EXPECT_EQ(transaction.GetRowCount(), 0);
    EXPECT_EQ(GetOrders(*file), before);
  }
  // Beside a field that is entered it is calculated at once.
  AddFields({{u"Twice", kDataNumber, DBField::kEnterCalculation, 0, u"Price * 2"}});
  Notes::sCount = 0;
  Notes::sNote = [&] { EXPECT_EQ(transaction.RemoveRow(order), 0); };
  EXPECT_EQ(Put(order, transaction, u"Price", u"8"), 0);
  EXPECT_EQ(transaction.GetRowCount(), 0);
}

TEST_F(DBTransactionTest, FormulasMayChangeWhatTheyAreMadeOf) {
  Notes const notes;
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  for (std::uint32_t const options : {0u, DBField::kEnterCalculation | DBField::kReplaceExisting}) {
    char16_t const* const name = options == 0 ? u"Value" : u"Entered";
    Notes::sNote = [] {};
    AddFields({{name, kDataNumber, options, 0, u"Price * Noted ( Price )"}});
    Notes::sNote = [&] { EXPECT_EQ(Put(order, transaction, u"Price", u"9"), 0); };
    Notes::sCount = 0;
    EXPECT_EQ(Put(order, transaction, u"Price", u"8"), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_LT(Notes::sCount, 20);
    EXPECT_EQ(Get(order, name), "9");
  }
}

// The rest of the formula is of the record for which it was begun, and so is the result.
TEST_F(DBTransactionTest, FormulasThatAreEnteredMayTakeTheirCursorElsewhere) {
  Notes const notes;
  AddFields({{u"Twice", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Noted ( Price ) + Price"}});
  HBSerialKey<5> const others = AddTable(u"Others");
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  struct {
    std::function<void()> leave;
    int held;
  } const cases[] = {{[&] { order.Set(HBSerialKey<9>(2)); }, 1},
                     {[&] { order.SetRecordSet(DBRecordSet::Create(*file, others)); }, 1},
                     {[&] { EXPECT_EQ(order.Create(transaction), 0); }, 2},
                     {[&] {
                        order.Set(HBSerialKey<9>(2));
                        EXPECT_EQ(Put(order, transaction, u"Price", u"9"), 0);
                        EXPECT_EQ(Get(order, u"Total") + ' ' + Get(order, u"Twice"), "18 10");
                      },
                      2},
                     {[&] { EXPECT_EQ(transaction.RemoveRow(order), 0); }, 0},
                     {[&] { transaction.Abort(); }, 0}};
  for (auto const& [leave, held] : cases) {
    SCOPED_TRACE(held);
    order.Set(HBSerialKey<9>(1));
    Notes::sCount = 0;
    Notes::sNote = [&leave = leave] {
      if (Notes::sCount == 1) leave();
    };
    EXPECT_EQ(Put(order, transaction, u"Price", u"8"), 0);
    EXPECT_EQ(order.GetRowKey(), HBSerialKey<9>(1));
    EXPECT_EQ(Get(order, u"Twice"), held == 0 ? "" : "9");
    EXPECT_EQ(transaction.GetRowCount(), held);
    transaction.Abort();
  }
}

// And lets the value pass, which is then all that is held.
TEST_F(DBTransactionTest, WhoeverIsAskedAboutAValueMayGiveUpItsRecordOrTakeItsCursorElsewhere) {
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(2));
  LetsPass handler;
  DBField const day = FieldOf(order, u"Day");
  for (auto const& answer : {std::function<void()>([&] { transaction.Abort(); }), std::function<void()>([&] {
                               EXPECT_EQ(transaction.RemoveRow(order), 0);
                               order.Set(HBSerialKey<9>(1));
                             })}) {
    handler.answer = answer;
    ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
    DBData value;
    ASSERT_EQ(value.SetAsText(u"soon", file->GetLocale()), 0);
    EXPECT_EQ(order.PutData(transaction, value, DBFieldSpec(orders, day.GetKey()), day, &handler), 0);
    EXPECT_EQ(Get(order, u"Quantity") + Get(order, u"Day"), "2soon");
    transaction.Abort();
  }
}

// An application may then look for what it shows, and would wait for what its own commit has.
TEST_F(DBTransactionTest, TellsNobodyHowFarItIsWhileOthersWaitForIt) {
  struct : TaskHandler {
    bool Continue(Task&) override {
      stored = std::max(stored, rows->GetCount());
      return true;
    }
    DBRidList* rows = nullptr;
    std::int64_t stored = 0;
  } handler;
  handler.rows = &file->GetMainFile()->GetMasterRecList(orders);
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  for (int i = 0; i < 300; ++i) ASSERT_EQ(cursor.Create(transaction), 0);
  Thread::CurrentThread()->SetTaskHandler(&handler);
  EXPECT_EQ(transaction.Commit(), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_LE(handler.stored, 2);
}

// An application that does something else while its commit waits for a lock.
struct Impatient : TaskHandler {
  bool Continue(Task& task) override {
    constexpr int kWaitForLock = 3;
    if (task.GetKind() != kWaitForLock) return true;
    if (isLooking) return waits = true, false;  // for ever otherwise
    if (auto const now = std::exchange(look, nullptr)) {
      isLooking = true;
      now();
      isLooking = false;
    }
    return true;
  }
  std::function<void()> look;
  bool isLooking = false;
  bool waits = false;
};

TEST_F(DBTransactionTest, WhoeverLooksForRecordsWhileACommitWaitsDoesNotWaitForIt) {
  HBSerialKey<5> const notes = AddTable(u"Notes");
  HBKey<15> indexes;
  indexes.Concat(notes, KIndex, KEnd);
  DBLock others(DBLockUser(*file, 0), DBLock::MakePath(*file, indexes), kDBLockX);
  ASSERT_EQ(others.Lock(0), 0);
  Impatient handler;
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  DBRecordCursor note(*file, notes);
  ASSERT_TRUE(order.GetNext());
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  ASSERT_EQ(note.Create(transaction), 0);
  std::int64_t count = 0;
  handler.look = [&] {
    Task task(kFinding, Task::kCancellable, 0, 0);
    DBTempRidList found(*file);
    DBFinder const named(DBFieldSpec(orders, FieldOf(order, u"Customer").GetKey()), DBMetaTree::KNullEntry,
                         DBMetaTree::KInvalidEntry);
    EXPECT_EQ(named.Find(*file, found, file->GetTableProxy(orders).GetMasterRecList(), task), 0);
    count = found.GetCount();
    EXPECT_EQ(others.Unlock(0), 0);
  };
  Thread::CurrentThread()->SetTaskHandler(&handler);
  EXPECT_EQ(transaction.Commit(), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(count, 2);
  EXPECT_FALSE(handler.waits);
}

// The commit waits for others, who have the indexes of the table until then.
DBError CommitAndDo(DBTransaction& transaction, DBFileUser& file, HBSerialKey<5> const& table,
                    std::function<void()> const& something) {
  HBKey<15> indexes;
  indexes.Concat(table, KIndex, KEnd);
  DBLock others(DBLockUser(file, 0), DBLock::MakePath(file, indexes), kDBLockX);
  EXPECT_EQ(others.Lock(0), 0);
  Impatient handler;
  handler.look = [&] {
    something();
    EXPECT_EQ(others.Unlock(0), 0);
  };
  Thread::CurrentThread()->SetTaskHandler(&handler);
  DBError const error = transaction.Commit();
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  return error;
}

// Her host may have stored it by then.
TEST_F(DBTransactionTest, ACommitThatIsGivenUpWhileItWaitsIsStoredWholeOrNotAtAll) {
  DBSession hers;
  std::shared_ptr<DBFileUser> user = OpenSecond(hers);
  DBTransaction transaction;
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*user, orders, KNull, false);
  DBRecordCursor made(found);
  ASSERT_EQ(made.Create(transaction), 0);
  bool isUndone = false;
  transaction.AddUndo([&] { isUndone = true; });
  DBError const error = CommitAndDo(transaction, *file, orders, [&] { transaction.Abort(); });
  bool const isStored = user->IsRemote() && error == 0;
  EXPECT_EQ(error, isStored ? 0 : 1);
  EXPECT_EQ(isUndone, !isStored);
  std::int64_t const count = isStored ? 1 : 0;
  EXPECT_EQ(found->GetRowIdList().GetCount(), count);
  EXPECT_EQ(file->GetMainFile()->GetMasterRecList(orders).GetCount(), 2 + count);
}

// A program's own exception would end it where a transaction goes.
TEST_F(DBTransactionTest, IsGivenUpWholeWhateverAnUndoThrows) {
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  DBTransaction transaction, other;
  ASSERT_EQ(order.HoldRow(transaction), 0);
  bool isUndone = false;
  transaction.AddUndo([&] { isUndone = true; });
  transaction.AddUndo([] { throw 1; });
  EXPECT_NO_THROW(transaction.Abort());
  EXPECT_TRUE(isUndone);
  EXPECT_EQ(order.HoldRow(other), 0);
}

// Nobody would check it, nor calculate what follows from it.
TEST_F(DBTransactionTest, NobodyChangesWhatIsAboutToBeStored) {
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  DBRecordCursor other(*file, orders, HBSerialKey<9>(2));
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"9"), 0);
  EXPECT_EQ(CommitAndDo(transaction, *file, orders,
                        [&] {
                          EXPECT_EQ(Put(order, transaction, u"Quantity", u"8"), 13);
                          EXPECT_EQ(Put(other, transaction, u"Quantity", u"8"), 13);
                          EXPECT_EQ(DBRecordCursor(*file, orders).Create(transaction), 13);
                          EXPECT_EQ(other.Delete(transaction), 13);
                          EXPECT_EQ(transaction.RemoveRow(order), 13);
                        }),
            0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 9 x 7 = 63", "2 Ben 2 x 5 = 10"}));
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"8"), 0);
}

TEST_F(DBTransactionTest, NeedsSpaceOnTheDisk) {
  std::uint64_t const usual = DBSession::GetMinDiskSpaceForWrites();
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"9"), 0);
  DBSession::SetMinDiskSpaceForWrites(UINT64_MAX);
  EXPECT_EQ(Put(cursor, transaction, u"Customer", std::u16string(2000, u'x')),
            809);  // too long to stay in memory
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"9"), 809);
  DBTransaction another;
  EXPECT_EQ(DBRecordCursor(*file, orders).Create(another), 809);
  DBSession::SetMinDiskSpaceForWrites(usual);
  EXPECT_EQ(transaction.GetRowCount(), 1);
  transaction.Abort();
  EXPECT_EQ(GetOrders(*file), before);
}

// Everybody has been asked to leave. What they have entered is stored as ever, and they begin nothing new.
TEST_F(DBTransactionTest, StoresWhatWasEnteredInAFileThatIsAboutToClose) {
  AddFields({{u"Code", kDataText, 0, DBField::kUnique}});
  DBTransaction transaction;
  DBRecordCursor first(*file, orders, HBSerialKey<9>(1));
  DBRecordCursor made(*file, orders);
  ASSERT_EQ(made.Create(transaction), 0);
  for (auto const& [name, value] : {std::pair(u"Quantity", u"4"), {u"Price", u"5"}, {u"Code", u"A"}})
    ASSERT_EQ(Put(made, transaction, name, value), 0);
  ASSERT_EQ(Put(first, transaction, u"Code", u"A"), 0);
  file->SetAboutToClose();
  EXPECT_EQ(transaction.Commit(), 504);
  ASSERT_EQ(Put(first, transaction, u"Code", u"B"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 3 x 7 = 21", "2 Ben 2 x 5 = 10", "3  4 x 5 = 20"}));
  EXPECT_EQ(first.OpenRow(transaction), 100);
  ChangeField(u"Total", [](DBField& total) {
    EXPECT_EQ(total.SetCalculation(DBField::kFieldFormula, KUnknown, Text(u"Quantity + Price")), 0);
  });
  EXPECT_EQ(Get(first, u"Total"), "10");
}

// What was stored there would go with the last who has the file open.
TEST_F(DBTransactionTest, StoresNothingMoreInADeletedFile) {
  DBRecordCursor order(*file, orders);
  ASSERT_TRUE(order.GetNext());
  {
    DBTransaction begun;
    ASSERT_EQ(Put(order, begun, u"Quantity", u"9"), 0);
    ASSERT_EQ(engine.GetPath().Delete(), 0);
    EXPECT_EQ(begun.Commit(), 809);
  }
  EXPECT_TRUE(WaitFor([&] {
    DBTransaction transaction;
    return Put(order, transaction, u"Quantity", u"9") == 809;
  }));
  UniversalPath const rescued = engine.GetPath("Rescued.jkd12");
  ASSERT_EQ(file->Copy(rescued), 0);
  DBSession another;
  std::shared_ptr<DBFileUser> copy;
  ASSERT_EQ(another.OpenFileUser(copy, rescued), 0);
  EXPECT_EQ(GetOrders(*copy), before);
}

TEST_F(DBTransactionTest, KeepsOthersFromItsRecordsAndTellsThemAfterwards) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBTransaction mine;
  DBTransaction their;
  DBRecordCursor a(*file, orders);
  DBRecordCursor b(*theirs, orders);
  ASSERT_TRUE(a.GetNext());
  ASSERT_TRUE(b.GetNext());
  ASSERT_EQ(Put(a, mine, u"Quantity", u"4"), 0);
  EXPECT_EQ(Put(b, their, u"Quantity", u"5"), 301);
  EXPECT_EQ(Get(b, u"Total"), "21");
  ASSERT_TRUE(b.GetNext());
  EXPECT_EQ(Put(b, mine, u"Quantity", u"5"), kErrorNotPossible);  // it would be stored by itself
  EXPECT_EQ(b.DeleteAll(mine), kErrorNotPossible);
  ASSERT_TRUE(b.GetPrev());
  DBRecordCursor own(*theirs, MakeTempTable(*theirs).GetTableKey());
  ASSERT_EQ(own.Create(their), 0);
  ASSERT_EQ(their.Commit(), 0);
  EXPECT_EQ(own.HoldRow(mine), kErrorNotPossible);
  DBRecordCursor made(*file, orders);
  ASSERT_EQ(made.Create(mine), 0);
  EXPECT_EQ(GetOrders(*theirs), before);

  ASSERT_EQ(mine.Commit(), 0);
  EXPECT_EQ(Get(b, u"Total"), "28");
  EXPECT_EQ(GetOrders(*theirs).size(), 3u);
  EXPECT_EQ(Put(b, their, u"Quantity", u"5"), 0);
  EXPECT_EQ(their.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 5 x 7 = 35");
}

// Its session reads it in other transactions, too. What these deleted would come back with the commit.
TEST_F(DBTransactionTest, NewRecordsBelongToOneTransaction) {
  DBTransaction mine;
  DBTransaction other;
  DBRecordCursor made(*file, orders);
  ASSERT_EQ(made.Create(mine), 0);
  ASSERT_EQ(Put(made, mine, u"Quantity", u"3"), 0);
  DBRecordCursor same(*file, orders, made.GetRowKey());
  EXPECT_EQ(Get(same, u"Quantity"), "3");
  EXPECT_EQ(Put(same, other, u"Quantity", u"4"), 301);
  EXPECT_EQ(same.Delete(other), 301);
  ASSERT_EQ(mine.Commit(), 0);
  EXPECT_EQ(Get(same, u"Quantity"), "3");
  EXPECT_EQ(same.Delete(other), 0);
}

// Who changes records without locking them must reckon with others, but what they delete stays deleted.
TEST_F(DBTransactionTest, ChangesWithoutLocksBringNoRecordBack) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBTransaction mine, their;
  DBRecordCursor unlocked(*file, orders);
  unlocked.SetAccessFlags(DBCursor::kNoLocking);
  ASSERT_TRUE(unlocked.GetNext());
  ASSERT_EQ(Put(unlocked, mine, u"Quantity", u"4"), 0);
  HBSerialKey<9> const deleted = unlocked.GetRowKey();
  DBRecordCursor same(*theirs, orders, deleted);
  ASSERT_EQ(same.Delete(their), 0);
  ASSERT_EQ(their.Commit(), 0);
  ASSERT_TRUE(unlocked.GetNext());
  ASSERT_EQ(Put(unlocked, mine, u"Quantity", u"5"), 0);
  EXPECT_EQ(mine.Commit(), 0);
  EXPECT_EQ(GetOrders(*theirs).size(), before.size() - 1);
  EXPECT_EQ(Get(unlocked, u"Quantity"), "5");
  HBKey<30> path;
  path.Concat(orders, KItems, deleted);
  EXPECT_FALSE(HBPosition(file->GetMainFile(), KNull).NodeExists(path));
}

// A session may last for a year.
TEST_F(DBTransactionTest, NothingOfStoredRecordsStaysInTheTemporaryFile) {
  AddFields({{u"Logo", kDataContainer}});
  HBPosition temporary(file->GetTempFile(), KNull);
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ASSERT_TRUE(order.GetNext());
  HBKey<30> const path = order.GetTableProxy().GetCopyPath(order.GetRowKey().GetValue());
  for (bool const isEmpty : {false, true}) {
    ASSERT_EQ(Put(order, transaction, u"Logo", isEmpty ? u"" : u"soon"), 0);
    EXPECT_NE(temporary.NodeExists(path), isEmpty);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_FALSE(temporary.NodeExists(path)) << isEmpty;
    EXPECT_EQ(Get(order, u"Logo"), isEmpty ? "" : "soon");
  }
}

TEST_F(DBTransactionTest, TemporaryTablesKeepTheirRecords) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  HBSerialKey<5> table;
  ASSERT_EQ(DBTempTableMgr::CreateTempTable(*theirs, table), 0);
  DBRecordCursor made(*theirs, table);
  DBRecordCursor order(*theirs, orders);
  ASSERT_TRUE(order.GetNext());
  for (bool const isAlone : {true, false}) {
    SCOPED_TRACE(isAlone);
    DBTransaction transaction;
    if (!isAlone) {
      ASSERT_EQ(Put(order, transaction, u"Quantity", u"4"), 0);
    }
    ASSERT_EQ(made.Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    HBKey<30> path;
    path.Concat(table, KItems, made.GetRowKey());
    EXPECT_TRUE(HBPosition(theirs->GetTempFile(), KNull).NodeExists(path));
  }
  EXPECT_EQ(theirs->GetTableProxy(table).GetRowCount(), 2u);
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 4 x 7 = 28");
}

// They take ids that their user chooses, also in no order. None is given twice.
TEST_F(DBTransactionTest, RecordsOfTemporaryTablesStayWhenOthersTakeTheirIds) {
  DBFieldSpec const name = MakeTempTable(*file);
  HBSerialKey<5> const table = name.GetTableKey();
  DBTransaction mine, other;
  DBRecordCursor cursor(*file, table);
  std::set<std::uint64_t> rows;
  for (int i = 0; i < 4; ++i) {  // the next ids wait in the transactions
    for (DBTransaction* const transaction : {&mine, &other}) {
      ASSERT_EQ(cursor.Create(*transaction), 0);
      EXPECT_TRUE(rows.insert(cursor.GetRowKey().GetValue()).second);
    }
  }
  for (std::uint64_t row = 30; row > 0; --row)
    EXPECT_EQ(cursor.CreateWithKey(mine, HBSerialKey<9>(row)), rows.insert(row).second ? 0 : 301);
  ASSERT_EQ(mine.Commit(), 0);
  cursor.Set(HBSerialKey<9>(30));
  ASSERT_EQ(cursor.Delete(other), 0);
  EXPECT_EQ(cursor.CreateWithKey(mine, HBSerialKey<9>(30)), 301);
  EXPECT_EQ(cursor.CreateWithKey(mine, HBSerialKey<9>(29)), 301);
  for (int i = 0; i < 40; ++i) {
    for (DBTransaction* const transaction : {&mine, &other}) {
      ASSERT_EQ(cursor.Create(*transaction), 0);
      EXPECT_TRUE(rows.insert(cursor.GetRowKey().GetValue()).second);
    }
  }
  ASSERT_EQ(mine.Commit(), 0);
  ASSERT_EQ(other.Commit(), 0);
  EXPECT_EQ(file->GetTableProxy(table).GetRowCount(), rows.size() - 1);
}

TEST_F(DBTransactionTest, RecordsOfTemporaryTablesBelongToOneTransaction) {
  DBRecordCursor cursor(*file, MakeTempTable(*file).GetTableKey());
  DBTransaction mine, other;
  for (bool const isStored : {false, true}) {
    if (isStored) {
      ASSERT_EQ(mine.Commit(), 0);
      ASSERT_EQ(cursor.OpenRow(mine), 0);
    } else {
      ASSERT_EQ(cursor.Create(mine), 0);
    }
    EXPECT_EQ(cursor.OpenRow(other), 301);
    EXPECT_EQ(cursor.Delete(other), 301);
  }
  ASSERT_EQ(cursor.Delete(mine), 0);
  ASSERT_EQ(mine.Commit(), 0);
  EXPECT_EQ(cursor.Delete(other), 101);
  EXPECT_TRUE(other.IsEmpty());
}

TEST_F(DBTransactionTest, TemporaryTablesMayGoBeforeIt) {
  DBTransaction transaction;
  enum { kCommitted, kHeld, kDeleted };
  for (int const state : {kCommitted, kHeld, kDeleted}) {
    HBSerialKey<5> table;
    ASSERT_EQ(DBTempTableMgr::CreateTempTable(*file, table), 0);
    ASSERT_EQ(DBRecordCursor(*file, orders).Create(transaction), 0);
    {
      DBRecordCursor made(*file, table);
      ASSERT_EQ(made.Create(transaction), 0);
      if (state == kDeleted) {
        ASSERT_EQ(made.Delete(transaction), 0);
      }
    }
    if (state == kCommitted) {
      ASSERT_EQ(transaction.Commit(), 0);
    }
    DBTempTableMgr::DestroyTempTable(*file, table);
    std::vector<std::string> const others(100,
                                          std::string(sizeof(DBTableProxy) - 1, '\xFF'));  // in its place
    transaction.Abort();
    transaction.DeferLocalNotifications(false);
    transaction.DeferLocalNotifications(true);
  }
}

TEST_F(DBTransactionTest, LocksOfRecordsAreThoseOfTheLockManager) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBTransaction mine;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, mine, u"Quantity", u"4"), 0);
  HBKey<30> path;
  path.Concat(orders, KItems, cursor.GetRowKey());
  DBLockMgr& locks = DBLockMgr::Get();
  EXPECT_EQ(locks.HasLock(*theirs, path), kDBLockW);
  EXPECT_EQ(Put(cursor, mine, u"Quantity", u"5"), 0);

  // Whoever is refused is told who has it; whoever reads under a lock keeps the commit waiting.
  DBTransaction their;
  DBRecordCursor same(*theirs, orders, cursor.GetRowKey());
  DBError const refused = same.OpenRow(their);
  EXPECT_EQ(refused, 301);
  DBLockError conflict(0);
  EXPECT_TRUE(conflict.Retrieve(refused));
  DBLockUser const reader(*theirs, 77);
  DBLockPathPtr const place = DBLock::MakePath(*theirs, path);
  ASSERT_EQ(locks.Lock(kDBLockR, reader, place, 0, nullptr), 0);
  std::atomic<bool> committed{false};
  std::thread committer([&] {
    EXPECT_EQ(mine.Commit(), 0);
    committed = true;
  });
  usleep(50'000);
  EXPECT_FALSE(committed);
  EXPECT_EQ(Get(same, u"Quantity"), "3");
  EXPECT_EQ(locks.Unlock(reader, place, kDBLockR, 0, DBMesgAddr::sNoAddress), 0);
  committer.join();
  EXPECT_EQ(locks.HasLock(*theirs, path), kDBLockNone);
  EXPECT_EQ(same.OpenRow(their), 0);
  EXPECT_EQ(Get(same, u"Quantity"), "5");
}

// A window that somebody has forgotten may still hold on to the use of the file that its session has left since.
TEST_F(DBTransactionTest, AFormerUseOfTheFileTakesNoLocksAlong) {
  AddOrder(u"Ann", u"3", u"7");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession mine;
  DBSession other;
  std::shared_ptr<DBFileUser> former;
  std::shared_ptr<DBFileUser> anew;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(mine.OpenFileUser(former, engine.GetPath()), 0);
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
  former->Disconnect({}, false);
  ASSERT_EQ(mine.OpenFileUser(anew, engine.GetPath()), 0);
  DBTransaction changes;
  DBTransaction wanted;
  DBRecordCursor order(*anew, orders);
  ASSERT_TRUE(order.GetNext());
  ASSERT_EQ(Put(order, changes, u"Quantity", u"4"), 0);
  DBRecordCursor same(*theirs, orders, order.GetRowKey());
  EXPECT_EQ(same.OpenRow(wanted), 301);
  former.reset();
  EXPECT_EQ(same.OpenRow(wanted), 301);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetOrders(*theirs).front(), "1 Ann 4 x 7 = 28");
}

TEST_F(DBTransactionTest, AFormerUseOfTheFileDoesNothingWithIt) {
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession mine;
  std::shared_ptr<DBFileUser> former;
  ASSERT_EQ(mine.OpenFileUser(former, engine.GetPath()), 0);
  former->Disconnect({}, false);
  EXPECT_NE(former->Copy(engine.GetPath("Copy.jkd12")), 0);
  EXPECT_NE(former->CopyCompressed(engine.GetPath("Copy.jkd12"), false), 0);
  former->SetDeleteOnClose();
  EXPECT_FALSE(file->GetMainFile()->IsDeleteOnClose());
  Orders const before = GetOrders(*file);
  former->GetTableProxy(orders).DeleteAllRows();
  EXPECT_NE(DBQueryProgramRunner(*former).DeleteTable(orders, true, 7), 0);
  EXPECT_EQ(GetOrders(*file), before);
}

TEST_F(DBTransactionTest, AFormerUseOfTheFileMayOutliveItsSession) {
  AddOrder(u"Ann", u"3", u"7");
  ASSERT_EQ(file->SetShareable(true), 0);
  alignas(DBSession) unsigned char place[sizeof(DBSession)];
  auto* const mine = new (place) DBSession;
  std::shared_ptr<DBFileUser> former;
  ASSERT_EQ(mine->OpenFileUser(former, engine.GetPath()), 0);
  HBSerialKey<5> own;
  ASSERT_EQ(DBTempTableMgr::CreateTempTable(*former, own), 0);
  former->Disconnect({}, false);
  std::shared_ptr<DBFileUser> const none = mine->GetNullFileUser().shared_from_this();  // as cursors have it
  mine->~DBSession();
  std::fill(std::begin(place), std::end(place), 0xFF);
  EXPECT_EQ(former->GetDefaultParentPath(), UniversalPath());
  DBAuthenticationInfo login(u"Admin", u"");
  HBKey<15> account(KNull);
  EXPECT_EQ(former->GetUserAccountCatalog().LoginValid(login, account), 100);
  DBRecordCursor order(*former, orders);
  order.SetAccessFlags(DBRelatedSet::kAcceptsDeferred);
  EXPECT_TRUE(DBRelatedSet::Create(order, orders)->IsEmpty());
  DBTransaction changes;
  EXPECT_EQ(DBRecordCursor(*former, own).Create(changes), 100);
  EXPECT_FALSE(DBValueContext::Get().MakeFontTranslator(file->GetCreateStamp(), *former));
  static_cast<void>(DBField(*former, orders, HBSerialKey<5>(1)).GetNextSerialValue());  // of a host
  order.Disassociate();
  EXPECT_EQ(session.CloseFileUser(former), 0);
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 3 x 7 = 21");
}

// What can no longer be read must not look like an empty table.
TEST_F(DBTransactionTest, SaysWhenTheDiskHasClosedTheFile) {
  AddOrder(u"Ann", u"3", u"7");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"4"), 0);
  file->GetMainFile()->ForceClose(20409);
  EXPECT_EQ(transaction.Commit(), 100);
  EXPECT_EQ(DBRecordCursor(*file, orders).Create(transaction), 100);
  EXPECT_FALSE(file->IsOpen());
}

// Whoever keeps something for as long as a table stays as it is compares numbers. They must not begin again when he opens the file anew.
TEST_F(DBTransactionTest, WhatOthersHaveDeletedIsNotFoundInFormerSets) {
  HBKey<5> const shelf(0x7B);
  Reopen();
  ASSERT_EQ(file->SetShareable(true), 0);
  std::uint64_t const version = file->GetTableProxy(orders).GetDataVersion();
  {
    HBPosition place(file->GetMainFile(), KNull);
    std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders, KNull, false);
    for (std::uint64_t const row : {1, 2}) found->AddRow(DBRow(HBSerialKey<9>(row)));
    found->SaveSet(place, shelf);
  }
  {
    DBSession other;
    std::shared_ptr<DBFileUser> theirs;
    ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
    DBTransaction transaction;
    ASSERT_EQ(DBRecordCursor(*theirs, orders, HBSerialKey<9>(2)).Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    ASSERT_EQ(other.CloseFileUser(theirs), 0);
  }
  Reopen();
  EXPECT_NE(file->GetTableProxy(orders).GetDataVersion(), version);
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders, KNull, false);
  found->LoadSet(HBPosition(file->GetMainFile(), KNull), shelf, false);
  EXPECT_EQ(found->GetRowCount(), 1);
}

TEST_F(DBTransactionTest, ASetThatIsOpenedWhileARecordIsToGoLosesItWithTheCommit) {
  HBSerialKey<5> const name(7);
  auto const open = [&] {
    std::shared_ptr<DBResultSet> found = DBResultSet::Create(*file, orders, name);
    found->SetPersistence(true);
    return found;
  };
  std::int64_t count = 2;
  for (std::uint64_t const row : {1, 2}) open()->AddRow(DBRow(HBSerialKey<9>(row)));
  for (int const round : {0, 1, 2, 3}) {
    bool const isCommitted = round >= 2;
    DBTransaction transaction;
    ASSERT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(count)).Delete(transaction), 0);
    if (round % 2 == 1) AddOrder(u"Cleo", u"1", u"1");  // the set may have lost others since
    {
      std::shared_ptr<DBResultSet> const found = open();
      if (isCommitted) {
        ASSERT_EQ(transaction.Commit(), 0);
        --count;
      } else {
        transaction.Abort();
      }
      EXPECT_EQ(found->GetRowCount(), count) << round;
    }
    EXPECT_EQ(open()->GetRowCount(), count) << round;
  }
}

TEST_F(DBTransactionTest, ASetThatWasPutAwayLosesANewRecordThatIsGivenUp) {
  auto const open = [&] {
    std::shared_ptr<DBResultSet> found = DBResultSet::Create(*file, orders, HBSerialKey<5>(7));
    found->SetPersistence(true);
    return found;
  };
  DBTransaction transaction;
  ASSERT_EQ(DBRecordCursor(open()).Create(transaction), 0);
  EXPECT_EQ(open()->GetRowCount(), 1);
  transaction.Abort();
  EXPECT_EQ(open()->GetRowCount(), 0);
}

TEST_F(DBTransactionTest, ASetThatWasPutAwayHasItsRecordsAgainWhenTheirDeletionIsTakenBack) {
  HBSerialKey<5> const name(7);
  auto const open = [&] {
    std::shared_ptr<DBResultSet> found = DBResultSet::Create(*file, orders, name);
    found->SetPersistence(true);
    return found;
  };
  for (int i = 0; i < 3; ++i) AddOrder(u"Ann", u"3", u"7");
  for (std::uint64_t const row : {1, 2, 3}) open()->AddRow(DBRow(HBSerialKey<9>(row)));
  for (bool const isOpenAgain : {false, true}) {
    DBTransaction transaction;
    std::shared_ptr<DBResultSet> found = open();
    for (std::uint64_t const row : {1, 3})
      ASSERT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(row)).Delete(transaction), 0);
    found.reset();
    if (isOpenAgain) {
      found = open();
      EXPECT_EQ(found->GetRowCount(), 1);
    }
    transaction.Abort();
    EXPECT_EQ(open()->GetRowCount(), 3);
  }
  // Others that its user has chosen since stay alone.
  DBTransaction transaction;
  std::shared_ptr<DBResultSet> found = open();
  ASSERT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(1)).Delete(transaction), 0);
  found->ExcludeAll();
  found.reset();
  transaction.Abort();
  EXPECT_EQ(open()->GetRowCount(), 0);
}

TEST_F(DBTransactionTest, DeletesRecords) {
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(cursor.Delete(transaction), 0);
  EXPECT_EQ(Get(cursor, u"Customer"), "#101");
  EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"1"), 101);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"2 Ben 2 x 5 = 10"}));
  AddOrder(u"Cleo", u"1", u"1");
  EXPECT_EQ(GetOrders(*file).back(), "3 Cleo 1 x 1 = 1");
  ASSERT_EQ(DBRecordCursor(*file, orders).DeleteAll(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), Orders());
}

TEST_F(DBTransactionTest, DeletesAllThatIsAskedForOrNothing) {
  AddOrder(u"Cleo", u"1", u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBTransaction their;
  DBRecordCursor last(*theirs, orders, HBSerialKey<9>(3));
  ASSERT_EQ(last.OpenRow(their), 0);
  DBTransaction mine;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, mine, u"Quantity", u"9"), 0);
  EXPECT_EQ(cursor.Delete(mine, 3), 301);
  EXPECT_EQ(DBRecordCursor(*file, orders).DeleteAll(mine), 301);
  EXPECT_EQ(mine.GetRowCount(), 1);
  EXPECT_EQ(mine.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 9 x 7 = 63", "2 Ben 2 x 5 = 10", "3 Cleo 1 x 1 = 1"}));
  EXPECT_EQ(cursor.Delete(mine, 2), 0);
  EXPECT_EQ(mine.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"3 Cleo 1 x 1 = 1"}));
}

// Ids that were reserved and not used keep nobody out of the table when their transaction has ended.
TEST_F(DBTransactionTest, GivesBackReservedRecords) {
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  DBLockUser const user(*file, 7);
  DBLockPathPtr const table = DBLock::MakePath(*file, orders);
  for (int way = 0; way < 3; ++way) {
    SCOPED_TRACE(way);
    auto own = std::make_unique<DBTransaction>();
    HBSerialKey<9> first;
    ASSERT_EQ(cursor.CreateKeys(*own, first, 5), 0);
    EXPECT_EQ(DBLockMgr::Get().Lock(kDBLockX, user, table, 0, nullptr), 8003);
    if (way == 0) {
      ASSERT_EQ(cursor.CreateWithKey(*own, first), 0);
      EXPECT_EQ(own->Commit(), 0);
    } else if (way == 1) {
      own->Abort();
    } else {
      own.reset();
    }
    EXPECT_EQ(DBLockMgr::Get().Lock(kDBLockX, user, table, 0, nullptr), 0);
    EXPECT_EQ(DBLockMgr::Get().Unlock(user, table, kDBLockX, 0, DBMesgAddr::sNoAddress), 0);
  }
}

TEST_F(DBTransactionTest, ReservedRecordsStayWhenTheFirstOneIsGivenUp) {
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  HBSerialKey<9> first;
  ASSERT_EQ(cursor.CreateKeys(transaction, first, 3), 0);
  HBSerialKey<9> const next(first.GetValue() + 1);
  ASSERT_EQ(cursor.CreateWithKey(transaction, first), 0);
  ASSERT_EQ(transaction.RemoveRow(cursor), 0);
  EXPECT_EQ(cursor.CreateWithKey(transaction, next), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(file->GetTableProxy(orders).GetRowCount(), 3u);
}

// Else the next new record would take the place of this one.
TEST_F(DBTransactionTest, NobodyTakesTheNumberOfTheNextRecord) {
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  for (int i = 0; i < 10; ++i) {
    ASSERT_EQ(cursor.Create(transaction), 0);
    HBSerialKey<9> const next(cursor.GetRowKey().GetValue() + 1);
    EXPECT_EQ(DBRecordCursor(*file, orders).CreateWithKey(transaction, next), 301);
  }
  EXPECT_EQ(transaction.GetRowCount(), 10);
}

// They come from memory, and the file learns of them with the commits.
TEST_F(DBTransactionTest, NumbersOfRecordsNeverComeTwice) {
  std::uint64_t last = 0;
  for (int round = 0; round < 6; ++round) {
    SCOPED_TRACE(round);
    {
      DBTransaction first, second;
      DBRecordCursor one(*file, orders), other(*file, orders);
      for (int i = 0; i < 10; ++i) {
        ASSERT_EQ(one.Create(first), 0);
        ASSERT_EQ(other.Create(second), 0);
        EXPECT_NE(one.GetRowKey(), other.GetRowKey());
        EXPECT_GT(std::min(one.GetRowKey().GetValue(), other.GetRowKey().GetValue()), last);
      }
      std::uint64_t const mine = one.GetRowKey().GetValue(), hers = other.GetRowKey().GetValue();
      if (round % 2 == 0) second.Abort();
      ASSERT_EQ(first.Commit(), 0);
      ASSERT_EQ(second.Commit(), 0);
      last = round % 2 == 0 ? mine : std::max(mine, hers);
    }
    if (round % 3 == 2) Reopen();
  }
  // What a transaction has not used goes back to the table.
  std::uint64_t next = 0;
  for (int round = 0; round < 3; ++round) {
    {
      DBTransaction transaction;
      DBRecordCursor cursor(*file, orders);
      for (int i = 0; i < 5; ++i) ASSERT_EQ(cursor.Create(transaction), 0);
      if (round > 0) {
        EXPECT_EQ(cursor.GetRowKey().GetValue(), next + 5);
      }
      next = cursor.GetRowKey().GetValue();
      ASSERT_EQ(transaction.Commit(), 0);
    }
    if (round == 1) Reopen();
  }
}

// Neighbours leave a page in one go, also when their values take several nodes each.
TEST_F(DBTransactionTest, DeletesNeighboursOfAllShapes) {
  unistring const customers[] = {u"Cleo", u"Дарья", u"", std::u16string(700, u'я'), u"東京"};
  auto const goes = [](std::uint64_t row) { return row % 7 < 3 || (row > 100 && row < 180); };
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    for (std::size_t i = 0; i < 400; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Customer", customers[i % 5]), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
    while (cursor.GetPrev()) {
      if (!goes(cursor.GetRowKey().GetValue())) continue;
      ASSERT_EQ(cursor.Delete(transaction), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  Reopen();
  DBRecordCursor left(*file, orders);
  for (std::uint64_t row = 3; row <= 402; ++row) {
    if (goes(row)) continue;
    left.Set(HBSerialKey<9>(row));
    EXPECT_EQ(Get(left, u"Customer"), customers[(row - 3) % 5].ToUTF8()) << row;
    EXPECT_EQ(Get(left, u"Number"), std::to_string(row));
  }
  HVerifyStats stats;
  EXPECT_EQ(file->GetMainFile()->Verify(&stats), 0);
  EXPECT_EQ(stats.badBlocks, 0u);
}

// All records at once, also for those who are at work in the table.
TEST_F(DBTransactionTest, EmptiesTables) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  EXPECT_EQ(GetOrders(*theirs), before);
  EXPECT_EQ(DBQueryProgramRunner(*file).DeleteTable(orders, false, 0), 3);  // the catalog still has it
  HBPosition index;
  DBField customer = FieldOf(DBRecordCursor(*file, orders), u"Customer");
  ASSERT_EQ(DBIndexTree::Open(index, customer, DBIndexTree::kByValue), 0);
  DBLockUser const user(*file, 7);
  ASSERT_EQ(DBLockMgr::Get().Lock(kDBLockW, user, DBLock::MakePath(*file, orders), 0, nullptr), 0);
  EXPECT_EQ(DBQueryProgramRunner(*file).DeleteTable(orders, true, 7), 0);
  EXPECT_EQ(DBIndexTree::Open(index, customer, DBIndexTree::kByValue), 0);  // empty, but not missing
  HBKey<15> stored(orders);  // where those who come after a kill look
  stored.Append(KMasterList);
  HBPosition const root(file->GetMainFile(), KNull);
  EXPECT_FALSE(DBAbstractRidList::IsSet(root, stored, HBSerialKey<9>(1)));
  EXPECT_EQ(GetOrders(*file), Orders());
  other.ProcessNotifications();
  EXPECT_EQ(GetOrders(*theirs), Orders());
  AddOrder(u"Cleo", u"1", u"1");  // the lock is gone
  EXPECT_EQ(other.CloseFileUser(theirs), 0);
  Reopen();
  EXPECT_EQ(GetOrders(*file), (Orders{"3 Cleo 1 x 1 = 1"}));
}

class GivenUpFileThreadsTest : public Shop {};

// What was answered for is in the file, and nothing else; those who still work in it learn that it is closed.
TEST_F(GivenUpFileThreadsTest, HasEveryCommitUntilThen) {
  constexpr int kThreads = 4;
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<int> committed{0};
  DBSession sessions[kThreads];
  std::shared_ptr<DBFileUser> users[kThreads];
  for (int i = 0; i < kThreads; ++i) ASSERT_EQ(sessions[i].OpenFileUser(users[i], engine.GetPath()), 0);
  {
    std::vector<std::jthread> threads;
    for (std::shared_ptr<DBFileUser> const& user : users) {
      threads.emplace_back([&, user] {
        DBRecordCursor cursor(*user, orders);
        DBRecordCursor reader(*user, orders);
        DBError error;
        while (error == 0) {
          DBTransaction transaction;
          error = cursor.Create(transaction);
          if (error == 0) error = Put(cursor, transaction, u"Customer", u"Łucja");
          if (error == 0) error = transaction.Commit();
          committed += error == 0;
          if (!reader.GetNext()) reader.Set(HBSerialKey<9>(1));
          static_cast<void>(Get(reader, u"Customer"));
        }
        // A guest whose host has closed already may hear of it a little later.
        EXPECT_TRUE(WaitFor([&] { return !user->IsOpen(); })) << error.GetCode();
        static_cast<void>(cursor.GetTableProxy().GetRowCount());  // it may ask all the same
      });
    }
    while (committed < 40 * kThreads) std::this_thread::yield();
    DBSession::RemoveZombieDatabase(u"Shop");
  }
  DBSession other;
  std::shared_ptr<DBFileUser> anew;
  ASSERT_EQ(other.OpenFileUser(anew, engine.GetPath()), 0);
  EXPECT_EQ(anew->GetTableProxy(orders).GetRowCount(), static_cast<std::uint64_t>(committed));
  DBRecordCursor record(*anew, orders);
  int whole = 0;
  while (record.GetNext()) whole += Get(record, u"Customer") == "Łucja";
  EXPECT_EQ(whole, committed);
  EXPECT_EQ(anew->GetMainFile()->Verify(nullptr), 0);
}

// Whoever closes the file stores the last number beside those who commit. A lower one in the file would be given out again.
TEST_F(GivenUpFileThreadsTest, KnowsTheLastNumber) {
  DBFile& main = *file->GetMainFile();
  DBTableFacts& facts = main.GetTableFacts(orders);
  std::atomic<bool> isOver{false};
  std::jthread const closing([&] {
    while (!isOver) facts.StoreRowIds(&main, orders);
  });
  HBPosition const table(&main, orders);
  int wrong = 0;
  for (int i = 0; i < 20000; ++i) {
    std::uint64_t const last = facts.TakeRowIds(&main, orders, 1);
    facts.StoreRowIds(&main, orders);
    HBSerialKey<9> stored;
    HBPosition(table).Get(KSerNum, stored, 10);
    wrong += stored.GetValue() != last;
  }
  isOver = true;
  EXPECT_EQ(wrong, 0);
}

// Works in the file of a folder, in a process of its own or in this one.
class Worker : public Shop {
public:
  explicit Worker(std::string const& folder) : Shop(folder) {}
  void TestBody() override {}

  template <class Ready>
  void CommitWithoutEnd(Ready&& ready) {
    SetUp();
    ready();
    for (;;) {
      DBTransaction transaction;
      DBRecordCursor cursor(*file, orders);
      for (int i = 1; i <= 20; ++i) {
        static_cast<void>(cursor.Create(transaction));
        static_cast<void>(Put(cursor, transaction, u"Quantity", unistring::FromASCII(std::to_string(i))));
        static_cast<void>(Put(cursor, transaction, u"Price", u"7"));
      }
      static_cast<void>(transaction.Commit());
    }
  }
  // The list of records and the records agree, and each is whole.
  void Check() {
    InstallCursors();
    DBError const error = session.OpenFileUser(file, engine.GetPath());
    // A page that was just being written makes the file a damaged one, and that is what it must say.
    if (error == 805) return;
    ASSERT_EQ(error, 0);
    if (file->GetTableCatalog().GetMemberCount() == 0) return;
    orders = HBSerialKey<5>(file->GetTableCatalog().GetKeyByName(u"Orders"));
    std::uint64_t count = 0;
    DBRecordCursor cursor(*file, orders);
    for (; cursor.GetNext(); ++count) {
      ASSERT_EQ(Get(cursor, u"Price"), "7");
      ASSERT_EQ(Get(cursor, u"Total"), std::to_string(7 * std::stoi(Get(cursor, u"Quantity"))));
    }
    EXPECT_EQ(count % 20, 0u);
    HBKey<15> records;
    records.Concat(orders, KItems);
    HBPosition rows(file->GetMainFile(), records);
    HBKey<255> row;
    std::uint64_t stored = 0;
    while (rows.GetNext(row) != HBPosition::kNoNode) ++stored;
    EXPECT_EQ(stored, count);
  }
};

TEST(DBTransactionCrashTest, FileHoldsWholeCommitsAfterAKill) {
  for (int round = 0; round < 3; ++round) {
    SCOPED_TRACE(round);
    TestFolder const folder;
    RunAndKill(static_cast<useconds_t>(700'000 + 470'000 * round),
               [&](auto&& ready) { Worker(folder.GetPath()).CommitWithoutEnd(ready); });
    Worker(folder.GetPath()).Check();
  }
}

}  // namespace
}  // namespace Velmar
