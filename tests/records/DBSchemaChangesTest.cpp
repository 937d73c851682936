#include <atomic>
#include <functional>
#include <set>
#include <stdexcept>
#include <thread>
#include <utility>

#include "../files/SessionWith.h"
#include "../guests/NotForGuests.h"
#include "../support/WaitFor.h"
#include "DBHost.h"
#include "DBIndexTree.h"
#include "DBTaskKind.h"
#include "DBValueList.h"
#include "FunctionOfTest.h"
#include "Shop.h"
#include "WhileRecordsChange.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/schema/DBDepend.h"

namespace Velmar {
namespace {

// What changed definitions do to the records that a table has, and to those who work in it.
class DBSchemaChangesTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    for (char16_t const* const quantity : {u"1", u"2", u"3"}) AddOrder(u"Ann", quantity, u"10");
  }
  template <class Action>
  void Change(DBFileUser& fileUser, char16_t const* name, Action&& action) {
    DBSchema schema(fileUser);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    DBField field(catalog, catalog.GetKeyByName(name));
    ASSERT_EQ(field.Open(), 0);
    action(field);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  void SetFormula(DBFileUser& fileUser, char16_t const* name, char16_t const* formula) {
    Change(fileUser, name, [&](DBField& field) {
      ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(formula))), 0);
    });
  }
  // In the first record.
  DBRecordCursor AddText(char16_t const* name, unistring const& text) {
    AddFields({{name, kDataText}});
    DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
    DBTransaction transaction;
    EXPECT_EQ(Put(cursor, transaction, name, text), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    return cursor;
  }
  void DeleteOrders() {
    DBSchema schema(*file);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    ASSERT_EQ(DBTable(schema.GetTableCatalog(), orders).Delete(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // Another table, by the same key.
  void MakeOrdersAnew(std::vector<Field> const& fields) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), KUnknown);
    ASSERT_EQ(table.Create(&orders), 0);
    ASSERT_EQ(table.SetName(u"Orders"), 0);
    ASSERT_EQ(table.Commit(), 0);
    AddFields(schema, fields);
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::string GetAll(DBFileUser& fileUser, std::initializer_list<char16_t const*> names) const {
    std::string text;
    DBRecordCursor cursor(fileUser, orders);
    while (cursor.GetNext()) {
      for (char16_t const* const name : names) text += Get(cursor, name) + " ";
      text += "| ";
    }
    return text;
  }
};

TEST_F(DBSchemaChangesTest, RecordsFollowFormulasThatUseEachOther) {
  AddFields(
      {{u"Double", kDataNumber, 0, 0, u"Quantity * 2"},
       {u"More", kDataNumber, 0, 0, u"Double + 1"},
       {u"Sum", kDataNumber, 0, 0, u"Double + More"},
       {u"Entered", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Sum * 10"},
       {u"Kept", kDataNumber, DBField::kEnterCalculation, 0, u"Sum", 3}});
  auto const fields = {u"Double", u"More", u"Sum", u"Entered", u"Kept"};
  EXPECT_EQ(GetAll(*file, fields), "2 3 5 50 5 | 4 5 9 90 9 | 6 7 13 130 13 | ");
  SetFormula(*file, u"Double", u"Quantity * 100");
  EXPECT_EQ(GetAll(*file, fields), "100 101 201 2010 5 | 200 201 401 4010 9 | 300 301 601 6010 13 | ");
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Kept", 2), "");
  Reopen();
  EXPECT_EQ(GetAll(*file, fields), "100 101 201 2010 5 | 200 201 401 4010 9 | 300 301 601 6010 13 | ");
}

// As in a new record: a total would count the others, too. One that chooses among fields has the others still.
TEST_F(DBSchemaChangesTest, FormulasThatHaveOneValueLeaveNoOthers) {
  AddFields({{u"Parts", kDataNumber, 0, 0, nullptr, 3},
             {u"Costs", kDataNumber, 0, 0, u"Parts * 2", 3},
             {u"Sum", kDataNumber, 0, 0, u"Sum(Costs)"},
             {u"Special", kDataNumber, 0, 0, nullptr, 3},
             {u"Billed", kDataNumber, 0, 0, u"If(IsEmpty(Special); Parts; Special)", 3},
             {u"Rates", kDataNumber, DBField::kGlobal, 0, nullptr, 3},
             {u"Taxes", kDataNumber, DBField::kGlobal, 0, u"Rates * 2", 3}});
  DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
  DBTransaction transaction;
  for (std::int16_t i = 1; i <= 3; ++i) {
    ASSERT_EQ(Put(cursor, transaction, u"Parts", u"1", i), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Rates", u"1", i), 0);
  }
  ASSERT_EQ(Put(cursor, transaction, u"Special", u"5"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Sum") + " " + Get(cursor, u"Taxes", 3), "6 2");
  SetFormula(*file, u"Costs", u"Sum(Parts) * 2");
  SetFormula(*file, u"Taxes", u"Sum(Rates) * 2");
  SetFormula(*file, u"Billed", u"If(IsEmpty(Special); Parts; Special) * 2");
  EXPECT_EQ(Get(cursor, u"Costs") + " " + Get(cursor, u"Costs", 2) + " " + Get(cursor, u"Sum"), "6  6");
  EXPECT_EQ(Get(cursor, u"Taxes") + " " + Get(cursor, u"Taxes", 3), "6 ");
  EXPECT_EQ(Get(cursor, u"Billed") + " " + Get(cursor, u"Billed", 3), "10 2");
}

// Such as the moment in which somebody has changed a field.
TEST_F(DBSchemaChangesTest, WhatWasEnteredStaysWhenFieldsGetOtherRepetitions) {
  AddFields({{u"Entered", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Quantity * 10"}});
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBTransaction transaction;
  ASSERT_EQ(Put(cursor, transaction, u"Entered", u"7"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  for (char16_t const* const name : {u"Quantity", u"Entered"}) {
    Change(*file, name, [](DBField& field) { field.SetMaxRepetitions(2); });
    EXPECT_EQ(Get(cursor, u"Entered"), "7");
  }
}

// Its results are the same.
TEST_F(DBSchemaChangesTest, WhatWasEnteredStaysWhenACalculationIsKeptOtherwise) {
  AddFields({{u"Listed", kDataNumber, 0, 0, u"Quantity * 10"},
             {u"Agreed", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Listed"}});
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBTransaction transaction;
  ASSERT_EQ(Put(cursor, transaction, u"Agreed", u"7"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  std::function<void(DBField&)> const edits[] = {[](DBField& field) { field.SetOptions(DBField::kUnstored); },
                                                 [](DBField& field) { field.SetOptions(0); },
                                                 [](DBField& field) { field.SetMaxRepetitions(2); },
                                                 [](DBField& field) { field.SetDataType(kDataText); }};
  for (auto const& edit : edits) {
    Change(*file, u"Listed", edit);
    EXPECT_EQ(Get(cursor, u"Agreed"), "7");
  }
  SetFormula(*file, u"Listed", u"Quantity * 20");
  EXPECT_EQ(Get(cursor, u"Agreed"), "20");
}

// Nobody has changed the records. But what is only calculated follows, and a field that is new has nothing yet.
TEST_F(DBSchemaChangesTest, WhatWasEnteredStaysWhenItsFieldGetsAFormulaTogetherWithWhatThatUses) {
  constexpr std::uint32_t kEntered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  AddFields({{u"Agreed", kDataNumber},
             {u"Billed", kDataNumber, 0, 0, u"Agreed * 2"},
             {u"Paid", kDataNumber, kEntered, 0, u"Billed"}});
  DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
  DBTransaction transaction;
  for (auto const& [name, value] : {std::pair(u"Agreed", u"7"), std::pair(u"Paid", u"5")})
    ASSERT_EQ(Put(cursor, transaction, name, value), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  auto const enter = [&](DBSchema& schema, char16_t const* formula) {
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    DBField field(catalog, catalog.GetKeyByName(u"Agreed"));
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(kEntered);
    ASSERT_EQ(field.SetCalculation(DBField::kEntryFormula, KUnknown, Text(unistring(formula))), 0);
    ASSERT_EQ(field.Commit(), 0);
  };
  auto const fields = {u"Agreed", u"Billed", u"Paid", u"Listed", u"Saved", u"Offered"};
  {
    DBSchema schema(*file);
    AddFields(schema, {{u"Listed", kDataNumber, 0, 0, u"Quantity * 10"},
                       {u"Saved", kDataNumber, 0, 0, u"Listed - Agreed"},
                       {u"Offered", kDataNumber, kEntered, 0, u"Listed"}});
    enter(schema, u"Listed");
    ASSERT_EQ(schema.Commit(), 0);
  }
  EXPECT_EQ(GetAll(*file, fields), "7 14 5 10 3 10 |    20 20 20 |    30 30 30 | ");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  {
    DBSchema schema(*theirs);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    DBField listed(catalog, catalog.GetKeyByName(u"Listed"));
    ASSERT_EQ(listed.Open(), 0);
    ASSERT_EQ(listed.SetCalculation(DBField::kFieldFormula, KUnknown, Text(u"Quantity * 20")), 0);
    ASSERT_EQ(listed.Commit(), 0);
    enter(schema, u"Listed + 1");
    ASSERT_EQ(schema.Commit(), 0);
  }
  file->FollowSchema();
  EXPECT_EQ(GetAll(*file, fields), "7 14 5 20 13 20 |    40 40 40 |    60 60 60 | ");
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"2"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Agreed") + " " + Get(cursor, u"Paid"), "41 82");
}

// They know their record's own fields by it.
TEST_F(DBSchemaChangesTest, FormulasOutliveTheOccurrenceThatTheyWereWrittenFor) {
  std::uint32_t const entered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  AddFields({{u"Double", kDataNumber, DBField::kUnstored, 0, u"If(Quantity = 0; 0; Orders::Quantity * 2)"},
             {u"Entered", kDataNumber, entered, 0, u"Quantity * 10"},
             {u"Code", kDataText, 0, 0, u"Get(UUID)"}});
  auto const edit = [&](char16_t const* former, char16_t const* another, int error = 0) {
    DBSchema schema(*file);
    DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
    ASSERT_EQ(aliases.Open(), 0);
    if (former) {
      ASSERT_EQ(DBTableAlias(aliases, aliases.GetKeyByName(former)).Delete(), 0);
    }
    if (another) {
      DBTableAlias alias(aliases, KUnknown);
      ASSERT_EQ(alias.Create(orders), 0);
      ASSERT_EQ(alias.SetName(another), 0);
      ASSERT_EQ(alias.Commit(), 0);
    }
    EXPECT_EQ(schema.Commit(), error);
  };
  auto const getText = [&](char16_t const* name) {
    HBSerialKey<5> context;
    Text formula;
    EXPECT_EQ(FieldOf(DBRecordCursor(*file, orders), name)
                  .GetCalculationText(DBField::kFieldFormula, context, formula),
              0);
    return file->GetTableAliasCatalog().GetMemberName(context).ToUTF8() + ": " +
           formula.AsUnistring().ToUTF8();
  };
  auto const getFirst = [&](unistring const& quantity) {
    DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
    DBTransaction transaction;
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", quantity), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    return Get(cursor, u"Total") + " " + Get(cursor, u"Double") + " " + Get(cursor, u"Entered");
  };
  std::string const codes = GetAll(*file, {u"Code"});
  edit(nullptr, u"Second");
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal},
             {u"Rated", kDataNumber, DBField::kUnstored, 0, u"Quantity * Second::Rate"}});
  edit(u"Orders", nullptr, 13);  // it tells the two apart
  SetFormula(*file, u"Rated", u"Quantity * Rate");
  edit(u"Orders", nullptr);
  EXPECT_EQ(getText(u"Double"), "Second: If(Quantity = 0; 0; Second::Quantity * 2)");
  EXPECT_EQ(getFirst(u"7"), "70 14 70");
  edit(u"Second", nullptr);
  EXPECT_EQ(getFirst(u"8"), "80 16 80");
  edit(nullptr, u"Third");
  EXPECT_EQ(getText(u"Double"), "Third: If(Quantity = 0; 0; Third::Quantity * 2)");
  EXPECT_EQ(getFirst(u"9"), "90 18 90");

  // It may be another table's from now on, too.
  edit(nullptr, u"Fourth");
  {
    DBSchema schema(*file);
    HBSerialKey<5> const archive = AddTable(schema, u"Archive");
    DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
    DBTableAlias third(aliases, aliases.GetKeyByName(u"Third"));
    ASSERT_EQ(third.Open(), 0);
    third.SetBaseTableKey(archive);
    ASSERT_EQ(third.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  EXPECT_EQ(getText(u"Double"), "Fourth: If(Quantity = 0; 0; Fourth::Quantity * 2)");
  EXPECT_EQ(getFirst(u"8"), "80 16 80");
  EXPECT_EQ(GetAll(*file, {u"Code"}), codes);
}

// There is nothing yet that somebody could have entered.
TEST_F(DBSchemaChangesTest, FieldsThatGetPlaceInRecordsAreFilledByTheirFormulas) {
  AddFields({{u"Sum", kDataNumber, DBField::kUnstored, 0, u"Quantity * 10"},
             {u"Global", kDataNumber, DBField::kGlobal},
             {u"Photo", kDataContainer},
             {u"Follows", kDataNumber, 0, 0, u"Sum + Global"}});
  for (char16_t const* const name : {u"Sum", u"Global", u"Photo"}) {
    Change(*file, name, [](DBField& field) {
      field.SetFieldType(DBField::kDataField);
      field.SetDataType(kDataNumber);
      field.SetOptions(DBField::kEnterCalculation | DBField::kReplaceExisting);
      ASSERT_EQ(field.SetCalculation(DBField::kEntryFormula, KUnknown, Text(u"Quantity * 10")), 0);
    });
  }
  EXPECT_EQ(GetAll(*file, {u"Sum", u"Global", u"Photo", u"Follows"}),
            "10 10 10 20 | 20 20 20 40 | 30 30 30 60 | ");
}

// Somebody has read the record before, and has heard of the edit since. His record has no result yet.
TEST_F(DBSchemaChangesTest, CalculationsThatBecomeStoredAreNeverEmpty) {
  AddFields({{u"Double", kDataNumber, DBField::kUnstored, 0, u"Quantity * 2"}});
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBRecordCursor const cursor(*theirs, orders, HBSerialKey<9>(3));
  EXPECT_EQ(Get(cursor, u"Quantity"), "3");
  Change(*file, u"Double", [](DBField& field) { field.SetOptions(0); });
  theirs->FollowSchema();
  EXPECT_EQ(Get(cursor, u"Double"), "6");
}

// Of a record that somebody has open. What he then enters there stays.
TEST_F(DBSchemaChangesTest, CalculationsThatBecomeEnteredKeepWhatIsEntered) {
  AddFields({{u"Left", kDataNumber, 0, 0, u"Quantity * 2"}, {u"Right", kDataNumber, 0, 0, u"Quantity * 3"}});
  DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
  DBTransaction transaction;
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"5"), 0);
  for (char16_t const* const name : {u"Left", u"Right"})
    Change(*file, name, [](DBField& field) { field.SetFieldType(DBField::kDataField); });
  ASSERT_EQ(Put(cursor, transaction, u"Left", u"1"), 0);
  EXPECT_EQ(Get(cursor, u"Left"), "1");
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Left") + " " + Get(cursor, u"Right"), "1 15");
}

TEST_F(DBSchemaChangesTest, RecordsLoseWhatTheirFieldsNoLongerHave) {
  AddFields({{u"Notes", kDataText, 0, 0, nullptr, 3},
             {u"Labels", kDataText, DBField::kGlobal, 0, nullptr, 3},
             {u"Count", kDataNumber, 0, 0, u"Length(Notes[3]) + Quantity"}});
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBTransaction transaction;
  for (std::int16_t i = 1; i <= 3; ++i) {
    for (char16_t const* const name : {u"Notes", u"Labels"})
      ASSERT_EQ(Put(cursor, transaction, name, u"abc", i), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Count"), "4");
  for (char16_t const* const name : {u"Notes", u"Labels"}) {
    for (std::uint16_t const repetitions : {2, 3})
      Change(*file, name, [&](DBField& field) { field.SetMaxRepetitions(repetitions); });
    EXPECT_EQ(Get(cursor, name, 2), "abc");
    EXPECT_EQ(Get(cursor, name, 3), "");
  }
  EXPECT_EQ(Get(cursor, u"Count"), "1");
}

TEST_F(DBSchemaChangesTest, AFieldForAnyNumberOfValuesCountsThemAll) {
  AddFields(
      {{u"Points", kDataNumber, 0, 0, nullptr, UINT16_MAX}, {u"Sum", kDataNumber, 0, 0, u"Sum(Points)"}});
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBTransaction transaction;
  ASSERT_EQ(Put(cursor, transaction, u"Points", u"2", 1), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Points", u"3", DBField::kMaxRepetitions), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Sum"), "5");
}

TEST_F(DBSchemaChangesTest, ANewFieldHasNoValuesOfOneWhoseKeyItTakesInTheSameEdit) {
  DBSchema schema(*file);
  DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
  ASSERT_EQ(catalog.Open(), 0);
  HBSerialKey<7> const key = catalog.GetKeyByName(u"Customer");
  ASSERT_EQ(DBField(catalog, key).Delete(), 0);
  DBField another(catalog, KUnknown);
  ASSERT_EQ(another.Create(&key), 0);
  ASSERT_EQ(another.SetName(u"Salary"), 0);
  another.SetFieldType(DBField::kDataField);
  another.SetDataType(kDataText);
  ASSERT_EQ(another.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_EQ(GetAll(*file, {u"Salary", u"Quantity"}), " 1 |  2 |  3 | ");
}

// An edit that has put a field in the place of another one could not change the records, and people have entered values since.
TEST_F(DBSchemaChangesTest, LaterEditsChangeWhatWasEnteredAfterAnInterruptedOne) {
  DBRecordCursor const cursor = AddText(u"Due", u"1/2/20");
  HBKey<30> path;
  path.Concat(orders, KCatalog, KIndex, KDeferred);
  HBPosition left;
  left.PutAnchor(HBPosition(file->GetMainFile(), KNull), path);
  left.PutSwapped(FieldOf(cursor, u"Due").GetKey(),
                  std::uint32_t{DBFieldCatalog::kFieldDeleted | DBFieldCatalog::kDeleteValues |
                                DBFieldCatalog::kDeleteIndex | DBFieldCatalog::kIsLate});
  left = HBPosition();
  Change(*file, u"Due", [](DBField& field) { field.SetDataType(kDataDate); });
  EXPECT_EQ(Get(cursor, u"Due"), "1/2/2020");
}

// Years with two digits would be those of another century by and by.
TEST_F(DBSchemaChangesTest, TextsBecomeDatesWithWholeYears) {
  DBRecordCursor const cursor = AddText(u"Born", u"05/07/99");
  AddFields({{u"Stocktaking", kDataText, DBField::kGlobal}});
  DBRecordCursor order(*file, orders);
  DBTransaction transaction;
  ASSERT_EQ(Put(order, transaction, u"Stocktaking", u"05/07/99"), 0);
  for (char16_t const* const name : {u"Born", u"Stocktaking"}) {
    Change(*file, name, [](DBField& field) { field.SetDataType(kDataDate); });
    EXPECT_EQ(Get(cursor, name), "5/7/1999");
  }
}

// Its records go with the end of the edit, and would be those of the new table.
TEST_F(DBSchemaChangesTest, NoNewTableTakesTheKeyOfOneThatGoesInTheSameEdit) {
  DBSchema schema(*file);
  DBTableCatalog& tables = schema.GetTableCatalog();
  ASSERT_EQ(tables.Open(), 0);
  ASSERT_EQ(DBTable(tables, orders).Delete(), 0);
  EXPECT_NE(DBTable(tables, KUnknown).Create(&orders), 0);
  // The last keys come before the first ones.
  HBPosition data;
  ASSERT_TRUE(tables.GetDataPos(data));
  data.Put(KSerNum, HBSerialKey<7>(orders.GetValue() - 1));
  DBTable another(tables, KUnknown);
  ASSERT_EQ(another.Create(), 0);
  ASSERT_EQ(another.SetName(u"Salaries"), 0);
  HBSerialKey<5> const key(another.GetKey());
  ASSERT_EQ(another.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_EQ(file->GetTableProxy(key).GetMasterRecList().GetCount(), 0);
  DBSchema next(*file);
  ASSERT_EQ(next.GetTableCatalog().Open(), 0);
  EXPECT_EQ(DBTable(next.GetTableCatalog(), KUnknown).Create(&orders), 0);
}

// Edits would take longer with every table that was ever deleted. But a new one may get its key.
TEST_F(DBSchemaChangesTest, DeletedTablesHearOfNoEditsUntilTheyComeAgain) {
  NOT_FOR_GUESTS("Hosts delete the records.");
  struct User : DBFileUser {
    using DBFileUser::DBFileUser;
    void AddCatalog(DBCatalog& catalog) override {
      told.insert(&catalog);
      DBFileUser::AddCatalog(catalog);
    }
    void RemoveCatalog(DBCatalog& catalog) override {
      told.erase(&catalog);
      DBFileUser::RemoveCatalog(catalog);
    }
    std::set<DBCatalog*> told;
  };
  ASSERT_EQ(session.CloseFileUser(file), 0);
  SessionWith<User> own;
  ASSERT_EQ(own.OpenFileUser(file, engine.GetPath()), 0);
  std::set<DBCatalog*> const& told = static_cast<User&>(*file).told;
  DBFieldCatalog& fields = file->GetTableProxy(orders).GetFieldCatalog();
  EXPECT_EQ(told.count(&fields), 1u);
  DeleteOrders();
  EXPECT_EQ(told.count(&fields), 0u);
  MakeOrdersAnew({{u"Due", kDataNumber}});
  EXPECT_EQ(FieldOf(DBRecordCursor(*file, orders), u"Due").GetDataType(), kDataNumber);
  Change(*file, u"Due", [](DBField& field) { field.SetDataType(kDataDate); });
  EXPECT_EQ(FieldOf(DBRecordCursor(*file, orders), u"Due").GetDataType(), kDataDate);
  EXPECT_EQ(own.CloseFileUser(file), 0);
}

// Files may have thousands, and programs make one for each question.
TEST_F(DBSchemaChangesTest, ManyTablesFitTheStackOfAnEdit) {
  constexpr int kTables = 800;
  std::vector<HBSerialKey<5>> tables;
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  for (int i = 0; i < kTables; ++i)
    tables.push_back(AddTable(schema, unistring::FromASCII("Table " + std::to_string(i))));
  ASSERT_EQ(schema.Commit(), 0);
  for (HBSerialKey<5> const& table : tables) ASSERT_EQ(file->GetTableProxy(table).GetStatus(), 0);
  struct Editor : Thread {
    explicit Editor(std::function<void()> edit) : edit(std::move(edit)) { SetStackSize(1 << 20); }
    void Main() override { edit(); }
    std::function<void()> const edit;
  } editor([&] { SetFormula(*file, u"Total", u"Quantity * 2"); });
  ASSERT_TRUE(editor.Start());
  editor.Wait();
  EXPECT_EQ(GetAll(*file, {u"Total"}), "2 | 4 | 6 | ");
}

TEST_F(DBSchemaChangesTest, EditsLeaveOutTheGlobalValuesOfDeletedTables) {
  NOT_FOR_GUESTS("Hosts follow them.");
  HBSerialKey<5> const others = std::exchange(orders, AddTable(u"Rates"));
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  {
    DBSession other;
    std::shared_ptr<DBFileUser> const theirs = OpenSecond(other);
    DBTransaction transaction;
    DBRecordCursor rates(*theirs, orders);
    ASSERT_EQ(rates.Create(transaction), 0);
    ASSERT_EQ(Put(rates, transaction, u"Rate", u"5"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    ASSERT_EQ(theirs->GetTableProxy(orders).UploadGlobalRecord(), 0);
  }
  EXPECT_EQ(GetAll(*file, {u"Rate"}), "5 | ");
  DBTableProxy const& deleted = file->GetTableProxy(orders);
  DeleteOrders();
  orders = others;
  std::uint64_t const before = deleted.CountGlobalChanges();
  AddFields({{u"Gross", kDataNumber, 0, 0, u"Total * 2"}});
  EXPECT_EQ(deleted.CountGlobalChanges(), before);
}

// They would go with it.
TEST_F(DBSchemaChangesTest, EditsAreRefusedWhenTheFileHasBeenDeletedMeanwhile) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddFields(schema, {{u"Note", kDataText}});
  DBValueList list(*file, KUnknown);
  ASSERT_EQ(list.Create(), 0);
  ASSERT_EQ(list.SetName(u"Colours"), 0);
  ASSERT_EQ(engine.GetPath().Delete(), 0);
  EXPECT_EQ(schema.Commit(), 809);
  EXPECT_EQ(list.Commit(), 809);
}

TEST_F(DBSchemaChangesTest, GlobalValuesAreRefusedWhenTheFileHasBeenDeletedMeanwhile) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Rate", u"7"), 0);
  ASSERT_EQ(engine.GetPath().Delete(), 0);
  EXPECT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 809);
}

TEST_F(DBSchemaChangesTest, ATableWithTheKeyOfADeletedOneKeepsItsRecords) {
  DBSession other;
  std::shared_ptr<DBFileUser> second = OpenSecond(other);
  EXPECT_EQ(GetAll(*second, {u"Customer"}), "Ann | Ann | Ann | ");
  DeleteOrders();
  MakeOrdersAnew({{u"Customer", kDataText}, {u"Quantity", kDataNumber}, {u"Price", kDataNumber}});
  AddOrder(u"Ben", u"1", u"2");
  other.ProcessNotifications();
  for (DBFileUser* const user : {&*file, &*second}) EXPECT_EQ(GetAll(*user, {u"Customer"}), "Ben | ");
  EXPECT_EQ(other.CloseFileUser(second), 0);
  Reopen();
  EXPECT_EQ(GetAll(*file, {u"Customer"}), "Ben | ");
}

// Else they would have values by the former definition for good.
TEST_F(DBSchemaChangesTest, RecordsFollowTheirDefinitionsWhoeverHasNoPatience) {
  Change(*file, u"Customer", [](DBField& field) { field.SetValidationOptions(DBField::kNotEmpty); });
  for (int i = 0; i < 300; ++i) AddOrder(u"Bob", u"4", u"10");
  struct : TaskHandler {
    bool Continue(Task&) override {
      if (throws) throw std::runtime_error("stop");
      return false;
    }
    bool throws = false;
  } impatient;
  for (auto const& [formula, total] :
       {std::pair(u"Quantity * Price + 5", "45"), std::pair(u"Quantity * Price + 6", "46")}) {
    Thread::CurrentThread()->SetTaskHandler(&impatient);
    SetFormula(*file, u"Total", formula);
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    DBRecordCursor cursor(*file, orders);
    int followed = 0;
    while (cursor.GetNext()) followed += Get(cursor, u"Customer") != "Bob" || Get(cursor, u"Total") == total;
    EXPECT_EQ(followed, 303);
    impatient.throws = true;
  }
}

TEST_F(DBSchemaChangesTest, RecordsFollowOnceOthersHaveReadThemWhoeverHasNoPatience) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  HBKey<15> records;
  records.Concat(orders, KItems);
  DBLock reading(DBLockUser(*file, 0), DBLock::MakePath(*file, records), kDBLockR);
  ASSERT_EQ(reading.Lock(0), 0);
  struct Impatient : TaskHandler {
    explicit Impatient(DBFile const& file) : changed(file), before(file.GetSchemaVersion()) {}
    bool Continue(Task&) override {
      hasEnough = hasEnough || changed.GetSchemaVersion() != before;
      return !hasEnough;
    }
    DBFile const& changed;
    std::uint32_t const before;
    std::atomic<bool> hasEnough{false};
  } impatient(*file->GetMainFile());
  std::thread reader([&] {
    EXPECT_TRUE(WaitFor([&] { return impatient.hasEnough.load(); }));
    EXPECT_EQ(reading.Unlock(0), 0);
  });
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  SetFormula(*theirs, u"Total", u"Quantity * Price + 5");
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  reader.join();
  EXPECT_EQ(GetAll(*file, {u"Total"}), "15 | 25 | 35 | ");
}

// The button of a window that is drawn meanwhile.
TEST_F(DBSchemaChangesTest, AnEditEndsAsItBeganWhateverIsPressedMeanwhile) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  struct Button : TaskHandler {
    Button(int when, std::function<void()> what) : kind(when), press(std::move(what)) {
      Thread::CurrentThread()->SetTaskHandler(this);
    }
    ~Button() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task& task) override {
      if (task.GetKind() == kind && !std::exchange(isPressed, true)) press();
      return true;
    }
    int const kind;
    std::function<void()> const press;
    bool isPressed = false;
  };
  auto const setFormula = [&](DBSchema& schema, char16_t const* formula) {
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    DBField total(catalog, catalog.GetKeyByName(u"Total"));
    ASSERT_EQ(total.Open(), 0);
    ASSERT_EQ(total.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(formula))), 0);
    ASSERT_EQ(total.Commit(), 0);
  };
  HBKey<15> records;
  records.Concat(orders, KItems);
  for (bool const commits : {false, true}) {
    DBSchema schema(*file);
    setFormula(schema, commits ? u"Quantity * 100" : u"Quantity * 50");
    Button button(kChangingRecords, [&] {
      if (commits) {
        EXPECT_EQ(schema.Commit(), kErrorInUse);
      } else {
        schema.Abort();
      }
      EXPECT_EQ(schema.GetFieldCatalog(orders).Open(), kErrorInUse);  // whose changes nobody would store
      EXPECT_EQ(DBLock(DBLockUser(*theirs, 0), DBLock::MakePath(*theirs, records), kDBLockIX).Lock(0),
                kErrorLockConflict);
    });
    EXPECT_EQ(schema.Commit(), 0);
    EXPECT_TRUE(button.isPressed);
    EXPECT_FALSE(schema.IsOpen());
    EXPECT_EQ(GetAll(*file, {u"Total"}), commits ? "100 | 200 | 300 | " : "50 | 100 | 150 | ");
  }

  // Or as long as it waits for a copy of the file.
  DBLock copying(DBLockUser(*theirs, 0), DBLock::MakePath(*theirs, KDeferred), kDBLockR);
  ASSERT_EQ(copying.Lock(0), 0);
  DBSchema schema(*file);
  setFormula(schema, u"Quantity");
  constexpr int kWaitForLock = 3;
  Button button(kWaitForLock, [&] {
    schema.Abort();
    EXPECT_EQ(copying.Unlock(0), 0);
  });
  EXPECT_EQ(schema.Commit(), kErrorCancelled);
  EXPECT_FALSE(schema.IsOpen());
  EXPECT_EQ(GetAll(*file, {u"Total"}), "100 | 200 | 300 | ");
}

// Else everybody would look through all records until the file is opened again.
TEST_F(DBSchemaChangesTest, AnIndexThatItsEditorDoesNotWaitForIsBuiltForTheNextWhoNeedsIt) {
  struct : TaskHandler {
    bool Continue(Task& task) override { return task.GetKind() != kIndexing; }
  } impatient;
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  Change(*file, u"Customer",
         [](DBField& field) { field.SetOptions(DBIndexTree::GetOption(DBIndexTree::kByValue)); });
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  DBField customer = FieldOf(DBRecordCursor(*file, orders), u"Customer");
  EXPECT_FALSE(DBIndexTree::IsLate(customer));
  HBPosition index;
  EXPECT_EQ(DBIndexTree::Open(index, customer, DBIndexTree::kByValue), 0);
}

// Else some would have values by the former one, and copies of the file would wait for ever.
TEST_F(DBSchemaChangesTest, AllRecordsFollowAFormulaAlsoWhenTheApplicationThrowsForOne) {
  NOT_FOR_GUESTS("Their host calculates, and asks an application of his own.");
  class Throwing : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    DBError GetValue(std::uint16_t, DBCursor const* order, std::int16_t, DBData& value) override {
      if (static_cast<DBRecordCursor const*>(order)->GetRowKey() == HBSerialKey<9>(2)) throw 1;
      return value.SetAsText(u"5", GetLocale());
    }
  };
  ASSERT_EQ(file->SetShareable(true), 0);
  SessionWith<Throwing> other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
  SetFormula(*theirs, u"Total", u"Price + Get ( AccountName )");
  EXPECT_EQ(GetAll(*file, {u"Total"}), "15 | ? | 15 | ");
  EXPECT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
}

// Its editor has sorted the table, and has not heard yet what others have made and deleted.
TEST_F(DBSchemaChangesTest, RecordsOfOthersFollowWhoeverHasSortedThem) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*theirs, orders);
  DBFieldSpec const quantity(orders, FieldOf(DBRecordCursor(all), u"Quantity").GetKey());
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kDescending, quantity});
  ASSERT_EQ(all->Sort(order), 0);
  AddOrder(u"Bob", u"4", u"10");
  SetFormula(*theirs, u"Total", u"Quantity * Price + 5");
  EXPECT_EQ(GetAll(*file, {u"Total"}), "15 | 25 | 35 | 45 | ");
  DBRecordCursor last(*file, orders);
  DBTransaction transaction;
  ASSERT_TRUE(last.Get(3));
  ASSERT_EQ(last.Delete(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  SetFormula(*theirs, u"Total", u"Quantity * Price + 6");
  EXPECT_EQ(GetAll(*file, {u"Total"}), "16 | 26 | 46 | ");
}

// Another editor looks at the definitions while the records still change.
TEST_F(DBSchemaChangesTest, RecordsFollowAnEditOnce) {
  AddFields({{u"Photo", kDataContainer}});
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBDataType type = kDataContainer;
  {
    WhileRecordsChange const curious([&] {
      theirs->FollowSchema();
      DBFieldCatalog& fields = theirs->GetTableProxy(orders).GetFieldCatalog();
      type = DBField(fields, fields.GetKeyByName(u"Photo")).GetDataType();
    });
    Change(*file, u"Photo", [](DBField& field) { field.SetDataType(kDataText); });
  }
  EXPECT_EQ(type, kDataText);
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBTransaction transaction;
  ASSERT_EQ(Put(cursor, transaction, u"Photo", u"new"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  Change(*theirs, u"Customer", [](DBField& field) { ASSERT_EQ(field.SetName(u"Buyer"), 0); });
  EXPECT_EQ(Get(cursor, u"Photo"), "new");
}

TEST_F(DBSchemaChangesTest, CalculationsHaveTheirResultsBeforeTheRecordsHaveThem) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  std::string seen;
  std::uint32_t options = 0;
  WhileRecordsChange const reader([&] {
    if (options == DBField::kGlobal) return;  // the records have none then
    if (DBHost* const host = theirs->GetHost()) host->TakeNews();
    theirs->FollowSchema();
    seen += GetAll(*theirs, {u"Tax"});
    DBRecordCursor sorted(DBResultSet::Create(*theirs, orders));
    DBField const tax = FieldOf(sorted, u"Tax");
    DBFieldSpec const spec(orders, tax.GetKey());
    DBSortSpec order;
    order.Add({DBSortSpec::Entry::kAscending, spec, KNull, {}, Locale::kNone});
    ASSERT_EQ(sorted.GetRowSet()->Sort(order), 0);
    while (sorted.GetNext()) seen += Get(sorted, u"Quantity") + " ";
    DBRecordCursor cursor(*theirs, orders);
    DBRowReader rows(cursor);
    rows.AddField(tax);
    rows.ExpectAll();
    rows.SetRow(1);
    DBData value;
    ASSERT_EQ(rows.GetData(value, 0), 0);
    seen += value.GetAsText().AsUnistring().ToUTF8() + "; ";
  });
  AddFields({{u"Tax", kDataNumber, 0, 0, u"4 - Quantity"}});
  for (std::uint32_t const next : {+DBField::kUnstored, 0u, +DBField::kGlobal, 0u}) {
    options = next;
    Change(*file, u"Tax", [&](DBField& field) { field.SetOptions(options); });
  }
  std::string const results = "3 | 2 | 1 | 3 2 1 3; ";
  EXPECT_EQ(seen, results + results + results + results);
}

// Nobody has opened the calculation, which can't be stored any more.
TEST_F(DBSchemaChangesTest, CalculationsFollowFieldsThatBecomeGlobal) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  Change(*theirs, u"Price", [](DBField& field) { field.SetOptions(DBField::kGlobal); });
  DBRecordCursor order(*file, orders);
  DBTransaction transaction;
  ASSERT_TRUE(order.GetNext());
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"3"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(Put(order, transaction, u"Price", u"7"), 0);
  EXPECT_EQ(Get(order, u"Total"), "21");
}

// Whoever edits has read former ones.
TEST_F(DBSchemaChangesTest, EditsOfFormulasLeaveTheGlobalValuesOfTheFile) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal},
             {u"Wanted", kDataNumber, DBField::kGlobal},
             {u"Gross", kDataNumber, DBField::kGlobal, 0, u"Rate * 2"},
             {u"Postage", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Total * Rate"}});
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  for (char16_t const* const rate : {u"5", u"6"}) {
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    DBTransaction transaction;
    ASSERT_EQ(Put(order, transaction, u"Rate", rate), 0);
    ASSERT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 0);
    EXPECT_EQ(Get(DBRecordCursor(*theirs, orders, HBSerialKey<9>(1)), u"Rate"), "5");
  }
  {
    DBTransaction transaction;
    DBRecordCursor order(*theirs, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, transaction, u"Wanted", u"7"), 0);  // only that one is theirs
  }
  SetFormula(*theirs, u"Gross", u"Rate * 3");
  SetFormula(*theirs, u"Total", u"Quantity");
  DBSession next;
  std::shared_ptr<DBFileUser> fresh;
  ASSERT_EQ(next.OpenFileUser(fresh, engine.GetPath()), 0);
  EXPECT_EQ(GetAll(*fresh, {u"Rate", u"Gross", u"Postage"}), "6 18 6 | 6 18 12 | 6 18 18 | ");
}

// Both have read all of them before.
class GlobalValuesOfTwoTest : public DBSchemaChangesTest {
protected:
  void SetUp() override {
    DBSchemaChangesTest::SetUp();
    AddFields({{u"Rate", kDataNumber, DBField::kGlobal},
               {u"Wanted", kDataNumber, DBField::kGlobal},
               {u"Both", kDataNumber, DBField::kGlobal, 0, u"Rate * 10 + Wanted"}});
    theirs = OpenSecond(other);
    EXPECT_EQ(GetGlobals(*file) + GetGlobals(*theirs), "    ");
  }
  void Enter(DBFileUser& user, char16_t const* name, char16_t const* value) const {
    DBTransaction transaction;
    DBRecordCursor order(user, orders, HBSerialKey<9>(1));
    EXPECT_EQ(Put(order, transaction, name, value), 0);
  }
  void Store(DBFileUser& user, char16_t const* name, char16_t const* value) const {
    Enter(user, name, value);
    EXPECT_EQ(user.GetTableProxy(orders).UploadGlobalRecord(), 0);
  }
  std::string GetGlobals(DBFileUser& user) const {
    DBRecordCursor const order(user, orders, HBSerialKey<9>(1));
    return Get(order, u"Rate") + " " + Get(order, u"Wanted") + " " + Get(order, u"Both");
  }
  std::string GetStored() const {
    DBSession next;
    std::shared_ptr<DBFileUser> fresh;
    EXPECT_EQ(next.OpenFileUser(fresh, engine.GetPath()), 0);
    return GetGlobals(*fresh);
  }

  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
};

// Nobody has stored it by then, and he doesn't know of the edits.
TEST_F(GlobalValuesOfTwoTest, WhatWentWithAnEditOfItsFieldTakesNothingElseAlong) {
  for (char16_t const* const last : {u"", u"1"}) {
    SCOPED_TRACE(unistring(last).ToUTF8());
    Enter(*file, u"Rate", u"1");
    Enter(*file, u"Rate", last);
    for (std::uint32_t const options : {0u, +DBField::kGlobal})
      Change(*theirs, u"Rate", [&](DBField& field) { field.SetOptions(options); });
    Store(*theirs, u"Rate", u"2");
    SetFormula(*file, u"Total", u"Quantity");
    EXPECT_EQ(GetStored(), "2  20");
    EXPECT_EQ(GetGlobals(*file), "2  20");
  }
}

// No edit has deleted that.
TEST_F(GlobalValuesOfTwoTest, WhatHeHasEmptiedStaysSoWhenItsFieldGetsAnotherType) {
  Store(*file, u"Rate", u"3");
  Enter(*file, u"Rate", u"");
  Change(*theirs, u"Rate", [](DBField& field) { field.SetDataType(kDataText); });
  EXPECT_EQ(GetGlobals(*file), "  ");
  EXPECT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 0);
  EXPECT_EQ(GetStored(), "  ");
}

TEST_F(GlobalValuesOfTwoTest, WhoStoresHisLeavesThoseOfTheOther) {
  Store(*theirs, u"Rate", u"1");
  Store(*file, u"Wanted", u"2");
  EXPECT_EQ(GetStored(), "1 2 12");
  Store(*theirs, u"Rate", u"3");
  EXPECT_EQ(GetStored(), "3 2 32");
  Store(*theirs, u"Wanted", u"4");
  Store(*file, u"Rate", u"5");
  EXPECT_EQ(GetStored(), "5 4 54");
  Store(*theirs, u"Rate", u"6");
  ASSERT_EQ(other.CloseFileUser(theirs), 0);
  Enter(*file, u"Wanted", u"7");
  Reopen();
  EXPECT_EQ(GetGlobals(*file), "6 7 67");
}

// All of them take more than a page then.
TEST_F(GlobalValuesOfTwoTest, WhoStoresHisLeavesThoseOfTheOtherBesideALongText) {
  AddFields({{u"Terms", kDataText, DBField::kGlobal}});
  Store(*file, u"Terms", unistring(5000, u'x').c_str());
  Store(*theirs, u"Rate", u"1");
  Store(*file, u"Wanted", u"2");
  EXPECT_EQ(GetStored(), "1 2 12");
}

// One of them has read what the other had stored by then, and is about to store it beside his own.
TEST_F(GlobalValuesOfTwoTest, WhoStoresHisWhileTheOtherDoesLosesNone) {
  FunctionOfTest const function;
  FunctionOfTest::sWork = [] {};
  AddFields({{u"Slow", kDataNumber, DBField::kGlobal, 0, u"Rate * Meanwhile"}});
  for (bool const isFirst : {true, false}) {
    SCOPED_TRACE(isFirst);
    DBFileUser& one = isFirst ? *file : *theirs;
    DBFileUser& two = isFirst ? *theirs : *file;
    Store(one, u"Wanted", u"1");
    Store(two, u"Rate", u"1");
    Enter(one, u"Wanted", u"2");
    std::atomic<bool> hasStored{false};
    std::thread other;
    FunctionOfTest::sWork = [&, isOver = false]() mutable {
      if (std::exchange(isOver, true)) return;
      other = std::thread([&] {
        Store(two, u"Rate", u"3");
        hasStored = true;
      });
      WaitFor([&] { return hasStored.load(); }, 1);  // unless he has to wait
    };
    EXPECT_EQ(one.GetTableProxy(orders).UploadGlobalRecord(), 0);
    ASSERT_TRUE(other.joinable());
    other.join();
    FunctionOfTest::sWork = [] {};
    EXPECT_EQ(GetStored(), "3 2 32");
  }
}

// An application does some of its work on other threads, and waits for them.
TEST_F(GlobalValuesOfTwoTest, WhoHearsOfThemMayStoreThoseOfAnother) {
  struct Hearer : DBFileUser {
    using DBFileUser::DBFileUser;
    using DBFileUser::OnDataChange;
    void OnDataChange(std::uint32_t, DBTableProxy&, HBSerialKey<9> const*, DBFieldSpec const*) override {
      if (hears) std::exchange(hears, nullptr)();
    }
    void OnDataChange(std::uint32_t, DBTableProxy&, DBAbstractRidList&, DBRidListIter&,
                      DBFieldSpec const*) override {
      if (hears) std::exchange(hears, nullptr)();
    }
    std::function<void()> hears;
  };
  SessionWith<Hearer> hearing;
  std::shared_ptr<DBFileUser> const hearer = OpenSecond(hearing);
  EXPECT_EQ(GetGlobals(*hearer), "  ");
  Enter(*hearer, u"Wanted", u"1");
  Store(*theirs, u"Rate", u"1");
  auto& hears = static_cast<Hearer&>(*hearer).hears;
  hears = [&] { std::thread([&] { Store(*theirs, u"Rate", u"2"); }).join(); };
  EXPECT_EQ(hearer->GetTableProxy(orders).UploadGlobalRecord(), 0);
  EXPECT_FALSE(hears);
  EXPECT_EQ(GetStored(), "2 1 21");
}

TEST_F(GlobalValuesOfTwoTest, WhatEachHasEnteredStaysHis) {
  AddFields(
      {{u"Agreed", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Total * Rate"}});
  Store(*file, u"Rate", u"1");
  Store(*theirs, u"Rate", u"2");
  Enter(*file, u"Wanted", u"3");
  SetFormula(*file, u"Total", u"Quantity * 3");
  EXPECT_EQ(GetGlobals(*file), "1 3 13");
  EXPECT_EQ(GetAll(*file, {u"Agreed"}), "6 | 12 | 18 | ");  // for everybody
  EXPECT_EQ(GetStored(), "2 3 23");
  Store(*theirs, u"Wanted", u"4");
  EXPECT_EQ(GetGlobals(*theirs), "2 4 24");
  ASSERT_EQ(other.CloseFileUser(theirs), 0);
  Enter(*file, u"Rate", u"5");
  ASSERT_EQ(file->Copy(engine.GetPath("Backup.jkd12")), 0);
  EXPECT_EQ(GetGlobals(*file), "5 3 53");
  Reopen();
  EXPECT_EQ(GetGlobals(*file), "5 4 54");
}

TEST_F(DBSchemaChangesTest, ACalculationWithOneValueLeavesNoneInTheRecords) {
  AddFields({{u"Last", kDataNumber, DBField::kGlobal, 0, u"Quantity * 100"}});
  DBRecordCursor order(*file, orders);
  ASSERT_TRUE(order.GetNext());
  DBTransaction transaction;
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"7"), 0);
  EXPECT_EQ(Get(order, u"Last"), "700");
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetAll(*file, {u"Last"}), "700 | 700 | 700 | ");
  HBKey<30> path;
  path.Concat(orders, KItems, order.GetRowKey(), FieldOf(order, u"Last").GetKey());
  EXPECT_FALSE(HBPosition(file->GetMainFile(), KNull).NodeExists(path));
}

// Another session is at work and has not been told yet.
TEST_F(DBSchemaChangesTest, NobodyStoresAnythingByAnOldSchema) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  auto place = std::make_unique<DBRecordCursor>(*theirs, orders);
  DBRecordCursor& clerk = *place;
  ASSERT_TRUE(clerk.GetNext());
  EXPECT_EQ(Get(clerk, u"Total"), "10");

  SetFormula(*file, u"Total", u"Quantity * Price + 5");
  AddFields({{u"Tax", kDataNumber, 0, 0, u"Total * 2"}});
  EXPECT_EQ(Get(clerk, u"Total"), "15");
  EXPECT_EQ(Get(clerk, u"Tax"), "30");
  Change(*file, u"Tax", [](DBField& field) { field.SetOptions(DBField::kUnstored); });
  EXPECT_EQ(Get(clerk, u"Tax"), "30");
  DBTransaction transaction;
  ASSERT_EQ(Put(clerk, transaction, u"Quantity", u"4"), 0);
  ASSERT_EQ(clerk.Create(transaction), 0);
  ASSERT_EQ(Put(clerk, transaction, u"Price", u"1"), 0);
  ASSERT_EQ(Put(clerk, transaction, u"Quantity", u"6"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetAll(*file, {u"Total", u"Tax"}), "45 90 | 25 50 | 35 70 | 11 22 | ");

  // What is under way has to satisfy rules that come before its commit.
  ASSERT_EQ(clerk.Create(transaction), 0);
  Change(*file, u"Customer", [](DBField& field) { field.SetValidationOptions(DBField::kNotEmpty); });
  EXPECT_EQ(transaction.Commit(), 509);
  transaction.Abort();

  // Who edits a field changes it as it is now.
  Change(*file, u"Customer", [](DBField& field) { field.SetValidationOptions(DBField::kMustBeNumber); });
  Change(*theirs, u"Customer", [](DBField& field) { EXPECT_EQ(field.SetName(u"Buyer"), 0); });
  EXPECT_EQ(FieldOf(clerk, u"Buyer").GetValidationOptions(), DBField::kMustBeNumber);

  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    ASSERT_EQ(DBTable(schema.GetTableCatalog(), orders).Delete(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  EXPECT_EQ(clerk.Create(transaction), 106);
  HBSerialKey<9> row;
  EXPECT_EQ(clerk.CreateKeys(transaction, row, 5), 106);
  place.reset();
  ASSERT_EQ(other.CloseFileUser(theirs), 0);
  EXPECT_FALSE(HBPosition(file->GetMainFile(), KNull).NodeExists(orders));
}

// The same, and the field that he knows has its value somewhere else by now.
TEST_F(DBSchemaChangesTest, ValuesGoWhereTheirFieldsHaveThemByNow) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal},
             {u"Note", kDataText, 0, DBField::kMustBeNumber},
             {u"Size", kDataText, 0, DBField::kMustBeNumber}});
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  {
    DBRecordCursor clerk(*theirs, orders);
    ASSERT_TRUE(clerk.GetNext());
    for (char16_t const* const name : {u"Rate", u"Note"}) {
      EXPECT_EQ(Get(clerk, name), "");
      Change(*file, name, [](DBField& field) { field.SetOptions(field.GetOptions() ^ DBField::kGlobal); });
      if (DBHost* const host = theirs->GetHost()) host->TakeNews();  // which comes a moment later
      DBTransaction transaction;
      ASSERT_EQ(Put(clerk, transaction, name, u"7"), 0);
      ASSERT_EQ(transaction.Commit(), 0);
      EXPECT_EQ(Get(clerk, name), "7") << unistring(name).ToUTF8();
    }
    EXPECT_EQ(GetAll(*file, {u"Rate"}), "7 |  |  | ");
    EXPECT_EQ(Get(clerk, u"Size"), "");
    Change(*file, u"Size", [](DBField& field) {
      field.SetFieldType(DBField::kCalculation);
      ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(u"Quantity")), 0);
    });
    DBTransaction transaction;
    EXPECT_EQ(Put(clerk, transaction, u"Size", u"7"), 201);
  }
  ASSERT_EQ(other.CloseFileUser(theirs), 0);
}

// The same, and he reads one record after the other.
TEST_F(DBSchemaChangesTest, NobodyTakesForEmptyWhatIsNoLongerStored) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  {
    DBRecordCursor clerk(*theirs, orders);
    DBField const price = FieldOf(clerk, u"Price");
    DBField const customer = FieldOf(clerk, u"Customer");
    auto const read = [&](DBField const& field) {
      DBData value;
      DBError const error = clerk.GetData(value, DBFieldSpec(orders, field.GetKey()), field);
      return error != 0 ? "#" + std::to_string(error.GetCode()) : value.GetAsText().AsUnistring().ToUTF8();
    };
    ASSERT_TRUE(clerk.GetNext());
    EXPECT_EQ(read(price) + read(customer), "10Ann");
    Change(*file, u"Price", [](DBField& field) {
      field.SetFieldType(DBField::kCalculation);
      field.SetOptions(DBField::kUnstored);
      ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(u"Quantity * 5")), 0);
    });
    if (DBHost* const host = theirs->GetHost()) host->TakeNews();  // which comes a moment later
    ASSERT_TRUE(clerk.GetNext());
    EXPECT_EQ(read(price), "10");
    Change(*file, u"Customer", [](DBField& field) { ASSERT_EQ(field.Delete(), 0); });
    if (DBHost* const host = theirs->GetHost()) host->TakeNews();
    ASSERT_TRUE(clerk.GetNext());
    EXPECT_EQ(read(customer), "#102");
  }
  ASSERT_EQ(other.CloseFileUser(theirs), 0);
}

// The same, and the field that he knows takes no such value any more.
TEST_F(DBSchemaChangesTest, ValuesAreWhatTheirFieldsTakeByNow) {
  AddFields({{u"Due", kDataText}, {u"Size", kDataText}});
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  {
    DBRecordCursor clerk(*theirs, orders);
    ASSERT_TRUE(clerk.GetNext());
    DBTransaction transaction;
    EXPECT_EQ(Get(clerk, u"Due"), "");
    Change(*file, u"Due", [](DBField& field) { field.SetDataType(kDataDate); });
    EXPECT_EQ(Put(clerk, transaction, u"Due", u"soon"), 500);
    transaction.Abort();
    EXPECT_EQ(Get(clerk, u"Size"), "");
    Change(*file, u"Size", [](DBField& field) {
      field.SetDataType(kDataNumber);
      field.SetValidationOptions(DBField::kMustBeNumber | DBField::kStrictType);
    });
    EXPECT_EQ(Put(clerk, transaction, u"Size", u"soon"), 502);
  }
  ASSERT_EQ(other.CloseFileUser(theirs), 0);
}

// Also when the table has no record, and for those who have other values there.
TEST_F(DBSchemaChangesTest, WhatATableHasOnceFollowsItsFormula) {
  AddFields(
      {{u"Rate", kDataNumber, DBField::kGlobal}, {u"Fee", kDataNumber, DBField::kGlobal, 0, u"Rate * 2"}});
  DBRecordCursor cursor(*file, orders);
  DBTransaction transaction;
  ASSERT_EQ(Put(cursor, transaction, u"Rate", u"5"), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  {
    DBRecordCursor clerk(*theirs, orders);
    ASSERT_EQ(Put(clerk, transaction, u"Rate", u"7"), 0);
    EXPECT_EQ(Get(cursor, u"Fee"), "10");
    EXPECT_EQ(Get(clerk, u"Fee"), "14");
    SetFormula(*file, u"Fee", u"Rate * 3");
    other.ProcessNotifications();
    EXPECT_EQ(Get(cursor, u"Fee"), "15");
    EXPECT_EQ(Get(clerk, u"Fee"), "21");

    while (cursor.GetNext()) ASSERT_EQ(cursor.Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    cursor.GetBegin();
    SetFormula(*file, u"Fee", u"Rate * 4");
    AddFields({{u"Name", kDataText, DBField::kGlobal, 0, u"\"fee\""}});
    other.ProcessNotifications();
    EXPECT_EQ(Get(cursor, u"Fee") + Get(cursor, u"Name"), "20fee");
    EXPECT_EQ(Get(clerk, u"Fee") + Get(clerk, u"Name"), "28fee");

    // Nor does anybody keep what is deleted, and bring it back when he closes the file.
    AddFields({{u"Labels", kDataText, DBField::kGlobal, 0, nullptr, 2}});
    other.ProcessNotifications();
    ASSERT_EQ(Put(clerk, transaction, u"Labels", u"abc", 2), 0);
    for (std::uint16_t const repetitions : {1, 2})
      Change(*file, u"Labels", [&](DBField& field) { field.SetMaxRepetitions(repetitions); });
    other.ProcessNotifications();
    if (theirs->IsLocal()) {  // what guests have is out of reach
      EXPECT_EQ(Get(clerk, u"Labels", 2), "");
    }

    ASSERT_EQ(Put(cursor, transaction, u"Rate", u"6"), 0);
    SetFormula(*theirs, u"Fee", u"Rate * 5");
  }
  ASSERT_EQ(other.CloseFileUser(theirs), 0);
  cursor.Disassociate();
  Reopen();
  EXPECT_EQ(Get(DBRecordCursor(*file, orders), u"Fee"), "30");
}

// An older engine has left something out of them.
TEST_F(DBSchemaChangesTest, OldListsOfWhatFollowsAFieldAreMadeAnew) {
  HBKey<30> path;
  path.Concat(KTableAliasCatalog, KIndex, KDependencies, orders);
  HBPosition lists;
  ASSERT_TRUE(lists.GetAnchor(file->GetMainFile(), path));
  lists.Put(KDependencyVersion, HBInt16Key(10));
  ASSERT_TRUE(lists.Delete(FieldOf(DBRecordCursor(*file, orders), u"Quantity").GetKey()));
  lists = HBPosition();
  Reopen();
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBTransaction transaction;
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"5"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Total"), "50");
}

}  // namespace
}  // namespace Velmar
