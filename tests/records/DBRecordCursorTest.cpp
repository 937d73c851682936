#include <array>
#include <functional>
#include <random>
#include <string>

#include "DBCalcFormula.h"
#include "DBEvalErrors.h"
#include "DBExpressionEnv.h"
#include "Shop.h"
#include "TempTable.h"

namespace Velmar {
namespace {

class DBRecordCursorTest : public Shop {
protected:
  // An order has the number that the next one is to get.
  void TakeNextId(DBTransaction& transaction) {
    AddOrder(u"Ann", u"3", u"7");
    DBRecordCursor ann(*file, orders);
    ASSERT_TRUE(ann.GetNext());
    ASSERT_EQ(Put(ann, transaction, u"Id", u"2"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  void ImportQuantities(DBRecordCursor& order, DBTransaction& transaction, bool entersOthers) const {
    HBTempPosition fields(file->GetTempFile());
    fields.Put(FieldOf(order, u"Quantity").GetKey(), nullptr, 0);
    ASSERT_TRUE(order.DeferDependencies(transaction, fields, entersOthers));
  }
  std::string GetAll(DBRecordCursor const& cursor, char16_t const* name) const {
    return Get(cursor, name) + " " + Get(cursor, name, 2) + " " + Get(cursor, name, 3);
  }
};

// He has made other records before in the same transaction, and makes more of them behind the import.
TEST_F(DBRecordCursorTest, AnImportKeepsNoNumbersFromOtherRecords) {
  ChangeField(u"Number", [](DBField& field) { field.SetOptions(DBField::kEnterSerialOnCommit); });
  AddOrder(u"Ann", u"3", u"7");
  HBSerialKey<5> const notes = AddTable(u"Notes");
  DBTransaction transaction;
  DBRecordCursor before(*file, orders), behind(*file, orders), copy(*file, orders), note(*file, notes);
  DBRecordCursor const ann(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(before.Create(transaction), 0);
  HBTempPosition fields(file->GetTempFile());
  static_cast<void>(note.DeferDependencies(transaction, fields, true));
  ASSERT_EQ(note.Create(transaction), 0);
  note.DoDeferredDependencies(transaction);
  ASSERT_EQ(behind.Create(transaction), 0);
  ASSERT_EQ(copy.Create(transaction, &ann), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(ann, u"Number"), "1");
  EXPECT_EQ(Get(before, u"Number") + Get(behind, u"Number") + Get(copy, u"Number"), "234");
}

// Whoever imports into a record that he has opened before keeps the day of its last change.
TEST_F(DBRecordCursorTest, AnImportKeepsWhatItBrings) {
  AddFields({{u"Changed", kDataDate, DBField::kEnterVariable, 0, nullptr, 1, DBField::kModificationDate}});
  AddOrder(u"Ann", u"3", u"7");
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(order.OpenRow(transaction), 0);
  HBTempPosition fields(file->GetTempFile());
  fields.Put(FieldOf(order, u"Changed").GetKey(), nullptr, 0);
  static_cast<void>(order.DeferDependencies(transaction, fields, false));
  ASSERT_EQ(Put(order, transaction, u"Changed", u"5/6/2007"), 0);
  order.DoDeferredDependencies(transaction);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Changed"), "5/6/2007");
}

TEST_F(DBRecordCursorTest, KeepsRecordsWhoseCalculationsFollow) {
  AddOrder(u"Ann", u"3", u"7");
  AddOrder(u"Ben", u"2", u"1.5");
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_TRUE(cursor.GetNext());
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"4"), 0);
    EXPECT_EQ(Get(cursor, u"Total"), "28");
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(cursor.GetModCount(), 1u);
  }
  Orders const all{"1 Ann 4 x 7 = 28", "2 Ben 2 x 1.5 = 3"};
  EXPECT_EQ(GetOrders(*file), all);
  Reopen();
  EXPECT_EQ(GetOrders(*file), all);
  AddOrder(u"Cleo", u"", u"9");  // the numbers run on
  EXPECT_EQ(GetOrders(*file).back(), "3 Cleo  x 9 = 0");
}

TEST_F(DBRecordCursorTest, StoredFormulasGiveWhatTypedOnesGive) {
  struct {
    char16_t const* name;
    char16_t const* formula;
    char const* value;
  } const cases[] = {
      {u"A", u"Sum ( Quantity ; Price )", "10"},        {u"B", u"Count ( Quantity ; Day ; Price )", "2"},
      {u"C", u"Average ( Quantity ; Price ; 2 )", "4"}, {u"D", u"List ( Customer ; Price )", "Ann\r7"},
      {u"E", u"Max ( Quantity ; Price ; 5 )", "7"},     {u"F", u"Max ( \"10\" ; Price )", "10"},
      {u"G", u"Min ( \"10\" ; Price )", "7"},           {u"H", u"Max ( Quantity > 5 ; Price > 5 )", "1"},
      {u"I", u"Min ( Price > 5 ; Quantity > 5 )", "0"}, {u"J", u"Max ( Price > 5 ; \"10\" )", "10"}};
  for (auto const& [name, formula, value] : cases) AddFields({{name, kDataText, 0, 0, formula}});
  AddOrder(u"Ann", u"3", u"7");
  DBRecordCursor const order(*file, orders, HBSerialKey<9>(1));
  DBExpressionEnv env(file.get(), file->GetTableAliasCatalog().GetFirstTableAliasKey(orders));
  env.SetCursors(&order, nullptr);
  for (auto const& [name, formula, value] : cases) {
    DBData typed;
    EXPECT_EQ(env.Evaluate(Text(unistring(formula)), typed), 0);
    EXPECT_EQ(typed.GetAsText().AsUnistring().ToUTF8(), value) << unistring(name).ToUTF8();
    EXPECT_EQ(Get(order, name), value) << unistring(name).ToUTF8();
  }
}

// In the order of the fields, whichever value was entered last.
TEST_F(DBRecordCursorTest, FormulasLeaveVariablesForThoseBehindThem) {
  AddFields({{u"Pieces", kDataText, 0, 0, u"Let($$pieces = Quantity; $$pieces)"},
             {u"Label", kDataText, 0, 0, u"$$pieces & \" for \" & Price"}});
  AddOrder(u"Ann", u"3", u"7");
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Get(cursor, u"Label"), "3 for 7");
}

TEST_F(DBRecordCursorTest, EntersWhatFieldsAskFor) {
  AddFields(
      {{u"Made", kDataText, DBField::kEnterVariable, 0, nullptr, 1, DBField::kCreatorAccount},
       {u"Changed", kDataText, DBField::kEnterVariable, 0, nullptr, 1, DBField::kModifierAccount},
       {u"Twice", kDataNumber, DBField::kEnterCalculation, 0, u"2 * Quantity"},
       {u"Always", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"3 * Quantity"},
       {u"Maker", kDataText, DBField::kEnterVariable | DBField::kEnterCalculation, 0, u"Changed", 1,
        DBField::kCreatorAccount}});
  AddOrder(u"Ann", u"5", u"1");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Get(cursor, u"Made"), "Admin");
  EXPECT_EQ(Get(cursor, u"Changed"), "Admin");
  EXPECT_EQ(Get(cursor, u"Twice"), "10");
  EXPECT_EQ(Get(cursor, u"Always"), "15");
  EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"6"), 0);
  EXPECT_EQ(Get(cursor, u"Twice"), "10");  // it has a value already
  EXPECT_EQ(Get(cursor, u"Always"), "18");
  cursor.SetAutoEntryEnabled(false);
  EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"7"), 0);
  EXPECT_EQ(Get(cursor, u"Always") + " " + Get(cursor, u"Total"), "18 7");
  // Or some fields only.
  for (auto const& [name, always] : {std::pair(u"Twice", "18"), std::pair(u"Always", "24")}) {
    std::vector<HBSerialKey<5>> const fields{HBSerialKey<5>(FieldOf(cursor, name).GetKey())};
    cursor.SetAutoEntryEnabled(true, &fields);
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"8"), 0);
    EXPECT_EQ(Get(cursor, u"Always"), always);
  }
  EXPECT_EQ(Put(cursor, transaction, u"Maker", u"Bob"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Maker") + " " + Get(cursor, u"Changed"), "Bob Admin");
}

// Also where their formulas name others that nobody has filled in yet.
TEST_F(DBRecordCursorTest, EntersTheTimesThatFormulasMakeWhereOthersAreRefused) {
  constexpr std::uint32_t kEntered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  AddFields(
      {{u"Hour", kDataNumber},
       {u"Begin", kDataTime, kEntered, DBField::kStrictType | DBField::kMustBeTime, u"Time(Hour; 0; 0)"},
       {u"Due", kDataDate}});
  AddOrder(u"Ann", u"3", u"7");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  for (auto const& [hour, begin] : {std::pair(u"8", "8:00:00"), {u"0", "0:00:00"}}) {
    ASSERT_EQ(Put(cursor, transaction, u"Hour", hour), 0);
    EXPECT_EQ(Get(cursor, u"Begin"), begin);
  }
  // A moment is no day, whatever it was asked for.
  DBData moment;
  moment.SetAsTimeStamp(DateTime(2024, 5, 7, 10, 30, 15, 0));
  EXPECT_EQ(moment.GetAsDate().day, 7);
  DBField const due = FieldOf(cursor, u"Due");
  EXPECT_EQ(cursor.PutData(transaction, moment, DBFieldSpec(orders, due.GetKey()), due), 500);
}

TEST_F(DBRecordCursorTest, NewRecordsBeginWithWhatFieldsAskFor) {
  AddFields(
      {{u"Rate", kDataNumber, DBField::kGlobal},
       {u"Tax", kDataNumber, DBField::kEnterCalculation, 0, u"2 * Rate"},
       {u"Code", kDataText, DBField::kEnterSerialOnCommit | DBField::kEnterCalculation, 0, u"Customer"}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(Put(cursor, transaction, u"Rate", u"7"), 0);
  ASSERT_EQ(cursor.Create(transaction), 0);
  EXPECT_EQ(Get(cursor, u"Tax"), "14");
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Code"), "1");
}

TEST_F(DBRecordCursorTest, NewRecordsBeginWithValuesOfTheLastOneThatIsThere) {
  AddFields({{u"City", kDataText, DBField::kEnterLastVisited}});
  DBRecordCursor order(*file, orders);
  {
    DBTransaction transaction;
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"City", u"Rom"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  for (int i = 0; i < 3; ++i) {  // each is given up
    DBTransaction transaction;
    ASSERT_EQ(order.Create(transaction), 0);
    EXPECT_EQ(Get(order, u"City"), "Rom");
  }
}

// An import brings what is entered by itself elsewhere, and each record's fields are calculated once.
TEST_F(DBRecordCursorTest, DependentsWaitUntilTheyAreAskedFor) {
  AddFields({{u"Changed", kDataText, DBField::kEnterVariable, 0, nullptr, 1, DBField::kModifierAccount},
             {u"Named", kDataText, 0, 0, u"GetField(\"Quantity\")"}});
  AddOrder(u"Ann", u"5", u"1");
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  for (bool const entersChanges : {false, true}) {
    DBTransaction transaction;
    HBTempPosition fields(file->GetTempFile());
    fields.Put(FieldOf(cursor, u"Quantity").GetKey(), nullptr, 0);
    EXPECT_TRUE(cursor.DeferDependencies(transaction, fields, entersChanges));
    EXPECT_EQ(Put(cursor, transaction, u"Changed", u"Bob"), 0);
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", entersChanges ? u"7" : u"6"), 0);
    EXPECT_EQ(Get(cursor, u"Total"), entersChanges ? "6" : "5");
    cursor.DoDeferredDependencies(transaction);
    EXPECT_EQ(Get(cursor, u"Total"), entersChanges ? "7" : "6");
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Get(cursor, u"Changed"), entersChanges ? "Admin" : "Bob");
    EXPECT_EQ(Get(cursor, u"Named"), entersChanges ? "7" : "6");

    // Somebody defines another calculation between two parts of the import.
    unistring const name = entersChanges ? u"Fee" : u"Tax";
    AddFields({{name.c_str(), kDataNumber, 0, 0, u"Quantity * 100"}});
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"9"), 0);
    cursor.DoDeferredDependencies(transaction);
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Get(cursor, name.c_str()), "900");
    EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"6"), 0);
    cursor.DoDeferredDependencies(transaction);
    EXPECT_EQ(transaction.Commit(), 0);
  }
  cursor.ResetDependencies();
  DBTransaction transaction;
  EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"8"), 0);
  EXPECT_EQ(Get(cursor, u"Total"), "8");
}

// An import that leaves a record, or is committed with it, before it has asked for what follows.
TEST_F(DBRecordCursorTest, WhatIsCalculatedFollowsWhenNobodyAsksForIt) {
  AddFields(
      {{u"Twice", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"2 * Quantity"}});
  for (char16_t const* const customer : {u"Ann", u"Ben"}) AddOrder(customer, u"3", u"7");
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ImportQuantities(order, transaction, false);
  while (order.GetNext()) {
    ASSERT_EQ(Put(order, transaction, u"Quantity", u"5"), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 5 x 7 = 35", "2 Ben 5 x 7 = 35"}));
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Twice"), "6") << "as it was imported";
}

// Whichever of them was defined first.
TEST_F(DBRecordCursorTest, ImportsEnterByNameWhatOtherFieldsHaveNow) {
  constexpr std::uint32_t kEntered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  AddFields({{u"Named", kDataNumber, kEntered, 0, u"GetField(\"Fee\")"},
             {u"Next", kDataNumber, kEntered, 0, u"Named + 1"},
             {u"Fee", kDataNumber, kEntered, 0, u"Quantity * 3"}});
  AddOrder(u"Ann", u"1", u"1");
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ImportQuantities(order, transaction, true);
  ASSERT_TRUE(order.GetNext());
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"5"), 0);
  order.DoDeferredDependencies(transaction);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Fee") + " " + Get(order, u"Named") + " " + Get(order, u"Next"), "15 15 16");
}

TEST_F(DBRecordCursorTest, CopiesOfImportedRecordsHaveResultsOfTheirOwnValues) {
  AddOrder(u"Ann", u"3", u"7");
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ImportQuantities(order, transaction, false);
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"5"), 0);
  DBRecordCursor copy(*file, orders);
  ASSERT_EQ(copy.Create(transaction, &order), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(copy, u"Quantity") + " " + Get(copy, u"Total"), "5 35");
}

// As if somebody had typed them.
TEST_F(DBRecordCursorTest, FormulasChangeAllRepetitionsThatAreImported) {
  AddFields({{u"Code", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"1", 4}});
  {
    DBSchema schema(*file);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    DBField code(catalog, catalog.GetKeyByName(u"Code"));
    ASSERT_EQ(code.Open(), 0);
    ASSERT_EQ(code.SetCalculation(DBField::kEntryFormula, KUnknown, Text(u"Upper(Self) & Quantity"),
                                  DBCalcFormula::kAllowSelf),
              0);
    ASSERT_EQ(code.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  HBTempPosition fields(file->GetTempFile());
  for (char16_t const* const name : {u"Quantity", u"Code"})
    fields.Put(FieldOf(cursor, name).GetKey(), nullptr, 0);
  ASSERT_TRUE(cursor.DeferDependencies(transaction, fields, false));
  ASSERT_EQ(cursor.Create(transaction), 0);
  auto const import = [&](char16_t const* quantity, std::int16_t repetition, char16_t const* code) {
    ASSERT_EQ(Put(cursor, transaction, u"Quantity", quantity), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Code", code, repetition), 0);
  };
  auto const finish = [&] {
    cursor.DoDeferredDependencies(transaction);
    EXPECT_EQ(transaction.Commit(), 0);
    std::string codes;
    for (std::int16_t i = 1; i <= 4; ++i) codes += Get(cursor, u"Code", i) + ",";
    return codes;
  };
  import(u"3", 1, u"a");
  import(u"3", 2, u"b");
  import(u"3", 4, u"d");
  EXPECT_EQ(finish(), "A3,B3,,D3,");
  import(u"5", 1, u"e");
  import(u"5", 4, u"f");
  EXPECT_EQ(finish(), "E5,B3,,F5,");
}

// Also where one cursor goes to and fro among records whose calculations wait.
TEST_F(DBRecordCursorTest, CalculationsReadTheirOwnRecord) {
  constexpr unsigned kRows = 4;
  int numbers[kRows][2];  // quantity and price
  for (auto& [quantity, price] : numbers) {
    quantity = price = 1;
    AddOrder(u"Ann", u"1", u"1");
  }
  std::mt19937 random(7);
  DBRecordCursor cursor(*file, orders);
  for (int commit = 0; commit < 20; ++commit) {
    DBTransaction transaction;
    for (int i = 0; i < 6; ++i) {
      unsigned const row = random() % kRows;
      unsigned const field = random() % 2;
      int const number = numbers[row][field] = static_cast<int>(random() % 1000);
      cursor.Set(HBSerialKey<9>(row + 1));
      ASSERT_EQ(Put(cursor, transaction, field == 0 ? u"Quantity" : u"Price",
                    unistring::FromASCII(std::to_string(number))),
                0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
    for (unsigned row = 0; row < kRows; ++row) {
      EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(row + 1)), u"Total"),
                std::to_string(numbers[row][0] * numbers[row][1]));
    }
  }
}

// Each repetition is calculated by itself, and a record that is given up leaves the others theirs.
TEST_F(DBRecordCursorTest, EachRepetitionIsCalculatedByItself) {
  constexpr unsigned kRows = 4;
  constexpr std::int16_t kRepetitions = 3;
  AddFields({{u"Part", kDataNumber, 0, 0, nullptr, kRepetitions},
             {u"Double", kDataNumber, 0, 0, u"Part * 2", kRepetitions}});
  using Numbers = std::array<std::array<int, kRepetitions>, kRows>;
  Numbers committed{};
  for (unsigned row = 0; row < kRows; ++row) AddOrder(u"Ann", u"1", u"1");
  std::mt19937 random(3);
  DBRecordCursor cursor(*file, orders);
  auto const compare = [&](Numbers const& numbers) {
    for (unsigned row = 0; row < kRows; ++row) {
      DBRecordCursor const record(*file, orders, HBSerialKey<9>(row + 1));
      for (std::int16_t i = 0; i < kRepetitions; ++i) {
        int const number = numbers[row][static_cast<unsigned>(i)];
        EXPECT_EQ(Get(record, u"Double", static_cast<std::int16_t>(i + 1)),
                  number == 0 ? "" : std::to_string(2 * number));
      }
    }
  };
  for (int commit = 0; commit < 20; ++commit) {
    DBTransaction transaction;
    Numbers numbers = committed;
    for (int i = 0; i < 8; ++i) {
      unsigned const row = random() % kRows, repetition = random() % kRepetitions;
      int const number = numbers[row][repetition] = 1 + static_cast<int>(random() % 1000);
      cursor.Set(HBSerialKey<9>(row + 1));
      ASSERT_EQ(Put(cursor, transaction, u"Part", unistring::FromASCII(std::to_string(number)),
                    static_cast<std::int16_t>(repetition + 1)),
                0);
    }
    if (commit % 2) {
      unsigned const row = random() % kRows;
      DBRecordCursor const record(*file, orders, HBSerialKey<9>(row + 1));
      if (transaction.IsHeld(record)) {
        ASSERT_EQ(transaction.RemoveRow(record), 0);
        numbers[row] = committed[row];
      }
    }
    if (commit % 3) compare(numbers);
    ASSERT_EQ(transaction.Commit(), 0);
    compare(committed = numbers);
  }
}

TEST_F(DBRecordCursorTest, RepetitionsBehindTheLastOneFollow) {
  AddFields({{u"Parts", kDataNumber, 0, 0, nullptr, 3},
             {u"Costs", kDataNumber, 0, 0, u"Parts + Extend(Price)", 3},
             {u"Sum", kDataNumber, 0, 0, u"Sum(Costs)"}});
  AddOrder(u"Ann", u"1", u"10");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  for (std::int16_t i = 1; i <= 3; ++i) ASSERT_EQ(Put(cursor, transaction, u"Parts", u"1", i), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"", 3), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Costs", 3), "10");
  ASSERT_EQ(Put(cursor, transaction, u"Price", u"20"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Costs", 3) + " " + Get(cursor, u"Sum"), "20 62");
}

TEST_F(DBRecordCursorTest, WhatATableHasOnceFollowsInAllRepetitions) {
  AddFields({{u"Parts", kDataNumber, DBField::kGlobal, 0, nullptr, 3},
             {u"Shares", kDataNumber, DBField::kGlobal, 0, u"Parts / Sum(Parts)", 3}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  for (auto const& [repetition, part] : {std::pair(1, u"1"), {2, u"1"}, {3, u"2"}})
    ASSERT_EQ(Put(cursor, transaction, u"Parts", part, static_cast<std::int16_t>(repetition)), 0);
  EXPECT_EQ(GetAll(cursor, u"Shares"), "0.25 0.25 0.5");
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"", 3), 0);
  EXPECT_EQ(GetAll(cursor, u"Shares"), "0.5 0.5 0");
}

// Each change would fill one more.
TEST_F(DBRecordCursorTest, NothingIsEnteredBehindTheRepetitionsOfAFormulasFields) {
  AddFields({{u"Parts", kDataNumber, 0, 0, nullptr, 3},
             {u"Kept", kDataNumber, DBField::kEnterCalculation, 0, u"Parts + Sum(Parts)", 3}});
  AddOrder(u"Ann", u"1", u"10");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"1"), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"4"), 0);
  EXPECT_EQ(GetAll(cursor, u"Kept"), "2  ");
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"5", 2), 0);
  EXPECT_EQ(GetAll(cursor, u"Kept"), "2 14 ");
}

// Whether a value is stored or calculated when somebody asks for it, people read it as the file writes numbers and dates.
TEST_F(DBRecordCursorTest, WritesCalculatedValuesAsTheFileDoes) {
  file->GetMainFile()->NonConstLocale() = Locale(Locale::kGerman);
  AddFields({{u"Half", kDataNumber, DBField::kUnstored, 0, u"Total / 2"},
             {u"Next day", kDataDate, DBField::kUnstored, 0, u"Day + 1"},
             {u"Rate", kDataNumber, DBField::kUnstored, 0, u"$$rate"}});
  AddTotal(u"Totals", u"Total");
  AddOrder(u"Änne", u"3", u"1,5");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Day", u"31.12.2025"), 0);
  EXPECT_EQ(Get(cursor, u"Total"), "4,5");
  EXPECT_EQ(Get(cursor, u"Half"), "2,25");
  EXPECT_EQ(Get(cursor, u"Totals"), "4,5");
  EXPECT_EQ(Get(cursor, u"Next day"), "01.01.2026");
  DBData rate;  // as a statement answers
  ASSERT_EQ(rate.SetAsText(u"19.5", Locale::kExact), 0);
  file->GetGlobalVars().SetVariableValue(u"$$rate", rate, true);
  EXPECT_EQ(Get(cursor, u"Rate"), "19,5");
  DBExpressionEnv env(file.get(), orders);
  env.SetCursors(&cursor, nullptr);
  DBData answer;
  EXPECT_EQ(env.Evaluate(Text(u"Half * 2"), answer), 0);
  EXPECT_EQ(answer.GetAsText().AsUnistring().ToUTF8(), "4,5");
}

TEST_F(DBRecordCursorTest, RefusesWrongValues) {
  AddFields({{u"Size", kDataNumber, 0, DBField::kStrictType | DBField::kMustBeNumber},
             {u"Sum", kDataNumber, DBField::kUnstored, 0, u"Total + 1"}});
  AddOrder(u"Ann", u"3", u"7");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  struct {
    char16_t const* field;
    char16_t const* value;
    std::int16_t repetition;
    int error;
  } const cases[] = {
      {u"Day", u"13/45/2020", 1, 500}, {u"Day", u"soon", 1, 500},     {u"Size", u"large", 1, 502},
      {u"Customer", u"Ann", 2, 111},   {u"Customer", u"Ann", 0, 111}, {u"Total", u"4", 1, 201},
      {u"Sum", u"4", 1, 201},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.field).ToUTF8() + " = " + unistring(c.value).ToUTF8());
    EXPECT_EQ(Put(cursor, transaction, c.field, c.value, c.repetition), c.error);
  }
  DBData value;
  // The day before the first one of the calendar.
  DBField const day = FieldOf(cursor, u"Day");
  value.SetAsNumber(FixPt(0), kDataDate);
  EXPECT_EQ(cursor.PutData(transaction, value, DBFieldSpec(orders, day.GetKey()), day), 500);
  DBFieldSpec const other(orders, FieldOf(cursor, u"Price").GetKey());
  EXPECT_EQ(cursor.PutData(transaction, value, other, FieldOf(cursor, u"Customer")), 102);
  EXPECT_EQ(Get(cursor, u"Sum"), "22");
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 3 x 7 = 21"}));
}

// Swedish has ä behind z.
TEST_F(DBRecordCursorTest, LimitsTextsInTheLanguageOfTheFile) {
  AddFields({{u"Shelf", kDataText}});
  AddOrder(u"Ann", u"3", u"7");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    DBField shelf(catalog, catalog.GetKeyByName(u"Shelf"));
    ASSERT_EQ(shelf.Open(), 0);
    shelf.SetValidationOptions(DBField::kInRange);
    shelf.SetValidRangeValues(u"a", u"n");
    ASSERT_EQ(shelf.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBField const shelf = FieldOf(cursor, u"Shelf");
  for (Locale::Type const typed : {Locale::kEnglish, Locale::kSwedish}) {
    for (auto const& [text, error] : {std::pair(u"ä", 0), {u"ö", 503}}) {
      DBData value;
      ASSERT_EQ(value.SetAsText(unistring(text), Locale(typed)), 0);
      EXPECT_EQ(cursor.PutData(transaction, value, DBFieldSpec(orders, shelf.GetKey()), shelf), error)
          << unistring(text).ToUTF8() << " typed in " << typed;
    }
  }
}

// A program's own number is written as on its machine until then.
TEST_F(DBRecordCursorTest, ChecksNumbersAsTheTextsThatTheyWillBe) {
  AddFields({{u"Size", kDataText, 0, DBField::kExisting}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Size", u"1.5"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(cursor.Create(transaction), 0);
  DBData value;
  value.SetLocale(Locale::kGerman);
  value.SetAsNumber(FixPt(1.5));
  DBField const size = FieldOf(cursor, u"Size");
  EXPECT_EQ(cursor.PutData(transaction, value, DBFieldSpec(orders, size.GetKey()), size), 0);
}

TEST_F(DBRecordCursorTest, CalculationsOfTemporaryTablesHaveValues) {
  DBFieldSpec const name = MakeTempTable(*file);
  DBFieldCatalog& fields = file->GetTableProxy(name.GetTableKey()).GetFieldCatalog();
  ASSERT_EQ(fields.Open(), 0);
  DBField shout(fields, KUnknown);
  ASSERT_EQ(shout.Create(), 0);
  shout.SetFieldType(DBField::kCalculation);
  shout.SetDataType(kDataText);
  ASSERT_EQ(shout.SetCalculation(DBField::kFieldFormula, KUnknown, Text(u"Upper ( \"Ann\" )")), 0);
  ASSERT_EQ(shout.Commit(), 0);
  ASSERT_EQ(fields.Commit(), 0);
  DBTransaction transaction;
  DBRecordCursor cursor(*file, name.GetTableKey());
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  DBData value;
  EXPECT_EQ(cursor.GetData(value, DBFieldSpec(name.GetTableKey(), shout.GetKey()), shout), 0);
  EXPECT_EQ(value.GetAsText(), u"ANN");
}

// Its key may be that of one of the table's own fields, or belong to one that is created later.
TEST_F(DBRecordCursorTest, TakesNumbersFromWideKeyboards) {
  AddOrder(u"Ann", u"－３", u"１．５");
  AddOrder(u"Ben", u"–２", u"7–9");
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann -3 x 1.5 = -4.5", "2 Ben -2 x 7–9 = -14"}));
}

TEST_F(DBRecordCursorTest, RefusesFieldsOfOtherTables) {
  AddOrder(u"Ann", u"3", u"7");
  HBSerialKey<5> other;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.CreateDefaultTable(&other), 0);
    std::swap(orders, other);
    for (char16_t const* const name : {u"A", u"B", u"C", u"D", u"E", u"F", u"G"})
      AddFields(schema, {{name, kDataText}});
    std::swap(orders, other);
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBData value;
  ASSERT_EQ(value.SetAsText(u"Ben", file->GetLocale()), 0);
  for (char16_t const* const name : {u"B", u"G"}) {
    DBField const field = FieldOf(DBRecordCursor(*file, other), name);
    DBFieldSpec const spec(orders, field.GetKey());
    EXPECT_EQ(cursor.PutData(transaction, value, spec, field), 102);
    EXPECT_EQ(cursor.GetData(value, spec, field), 102);
  }
  DBFieldSpec const price(orders, FieldOf(cursor, u"Price").GetKey());
  EXPECT_EQ(cursor.GetData(value, price, FieldOf(cursor, u"Customer")), 102);
  EXPECT_EQ(transaction.Commit(), 0);
  AddFields({{u"Later", kDataText}});
  EXPECT_EQ(Get(cursor, u"Later"), "");
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 3 x 7 = 21"}));
}

TEST_F(DBRecordCursorTest, CountsWhatCouldNotFollow) {
  AddFields({{u"Parts", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting,
              DBField::kStrictType | DBField::kMustBeNumber, u"Customer"},
             {u"Share", kDataNumber, 0, 0, u"Price / Quantity"}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  DBEvalErrors& errors = DBEvalErrors::Get();
  EXPECT_EQ(Put(cursor, transaction, u"Customer", u"Ann"), 0);
  errors.StartRecording();
  EXPECT_EQ(Put(cursor, transaction, u"Customer", u"Ben"), 0);
  DBEvalErrors::Counts const counts = errors.StopRecording();
  EXPECT_EQ(counts, (DBEvalErrors::Counts{{HBSerialKey<5>(FieldOf(cursor, u"Parts").GetKey()), 1}}));
  EXPECT_TRUE(errors.StopRecording().empty());
}

TEST_F(DBRecordCursorTest, KeepsLongAndStyledTextsWhole) {
  AddOrder(u"Ann", u"1", u"1");
  unistring const novel(70'000, u'x');
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Customer", novel), 0);
  EXPECT_EQ(Get(cursor, u"Customer"), novel.ToUTF8());
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Customer"), novel.ToUTF8());
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Ben"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Customer"), "Ben");
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u""), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Customer"), "");
}

TEST_F(DBRecordCursorTest, WalksItsSet) {
  for (int i = 0; i < 5; ++i) AddOrder(u"Ann", u"1", u"1");
  DBRecordCursor cursor(*file, orders);
  EXPECT_FALSE(cursor.GetPrev());
  std::string numbers;
  while (cursor.GetNext()) numbers += Get(cursor, u"Number");
  EXPECT_EQ(numbers, "12345");
  EXPECT_EQ(cursor.GetRowKey(), KEnd);
  EXPECT_FALSE(cursor.GetNext());
  EXPECT_TRUE(cursor.GetPrev());
  EXPECT_EQ(Get(cursor, u"Number"), "5");
  EXPECT_TRUE(cursor.Get(2));
  EXPECT_EQ(Get(cursor, u"Number"), "2");
  EXPECT_EQ(cursor.GetRowOffset(), 2);
  EXPECT_TRUE(cursor.Offset(2));
  EXPECT_EQ(Get(cursor, u"Number"), "4");
  cursor.Set(HBSerialKey<9>(99));
  EXPECT_EQ(Get(cursor, u"Number"), "#101");
}

// Also for the fields of large tables, whose numbers take more than one byte.
TEST_F(DBRecordCursorTest, WhoAsksAgainHearsWhatOthersHaveStored) {
  constexpr std::pair<int, char16_t const*> kFields[] = {{100, u"Near"}, {200, u"Far"}, {20000, u"Farther"}};
  AddOrder(u"Ann", u"1", u"1");
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
  ASSERT_EQ(catalog.Open(), 0);
  for (auto const& [number, name] : kFields) {
    HBSerialKey<7> const key(static_cast<std::uint64_t>(number));
    DBField field(catalog, KUnknown);
    ASSERT_EQ(field.Create(&key), 0);
    ASSERT_EQ(field.SetName(name), 0);
    field.SetFieldType(DBField::kDataField);
    field.SetDataType(kDataText);
    ASSERT_EQ(field.Commit(), 0);
  }
  ASSERT_EQ(schema.Commit(), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBRecordCursor reader(*file, orders, HBSerialKey<9>(1));
  DBRecordCursor writer(*theirs, orders, HBSerialKey<9>(1));
  for (auto const& [number, name] : kFields) {
    EXPECT_EQ(Get(reader, name), "");
    DBTransaction transaction;
    ASSERT_EQ(Put(writer, transaction, name, u"new"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Get(reader, name), "new") << number;
  }
}

TEST_F(DBRecordCursorTest, StepsBackWhileOthersDelete) {
  for (int i = 0; i < 5; ++i) AddOrder(u"Ann", u"1", u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.Get(4));
  {
    DBTransaction transaction;
    DBRecordCursor deleted(*theirs, orders, HBSerialKey<9>(2));
    ASSERT_EQ(deleted.Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  std::string numbers;
  while (cursor.GetPrev()) numbers += Get(cursor, u"Number");
  EXPECT_EQ(numbers, "31");
}

TEST_F(DBRecordCursorTest, RecordsThatOutliveTheirSessionAreClosed) {
  AddOrder(u"Ada", u"1", u"1");
  ASSERT_EQ(file->SetShareable(true), 0);
  auto leaving = std::make_unique<DBSession>();
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(leaving->OpenFileUser(theirs, engine.GetPath()), 0);
  auto const found = DBResultSet::Create(*theirs, orders);
  DBRecordCursor cursor(found);
  ASSERT_TRUE(cursor.GetNext());
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(orders, HBSerialKey<5>(2))});
  leaving.reset();
  static_cast<void>(found->Sort(order));
  DBTransaction transaction;
  EXPECT_EQ(cursor.Delete(transaction), kErrorFileClosed);
}

TEST_F(DBRecordCursorTest, FieldsOfAFormerOpeningHaveNoValues) {
  AddOrder(u"Ann", u"3", u"7");
  DBField const price = FieldOf(DBRecordCursor(*file, orders), u"Price");
  Reopen();
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBFieldSpec const spec(orders, price.GetKey());
  DBTransaction transaction;
  DBData value;
  EXPECT_EQ(cursor.GetData(value, spec, price), kErrorNoField);
  EXPECT_EQ(cursor.PutData(transaction, value, spec, price), kErrorNoField);
  EXPECT_EQ(Get(cursor, u"Price"), "7");
}

// Definitions may go round in a circle by names.
TEST_F(DBRecordCursorTest, ValuesMadeOfTheirOwnTotalHaveAnError) {
  AddFields({{u"Share", kDataNumber, DBField::kUnstored, 0, u"Quantity + GetField(\"All\")"}});
  AddTotal(u"All", u"Share");
  for (int i = 0; i < 5; ++i) AddOrder(u"Ann", u"1", u"1");
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Get(cursor, u"Share"), "#" + std::to_string(kErrorTooDeep));
}

TEST_F(DBRecordCursorTest, CopiesARecord) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique}});
  AddOrder(u"Ann", u"3", u"7");
  DBTransaction transaction;
  DBRecordCursor source(*file, orders);
  ASSERT_TRUE(source.GetNext());
  DBRecordCursor copy(*file, orders);
  ASSERT_EQ(copy.Create(transaction, &source), 0);
  ASSERT_EQ(Put(source, transaction, u"Quantity", u"4"), 0);
  ASSERT_EQ(source.Create(transaction, &source), 0) << "its own record";
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 4 x 7 = 28", "2 Ann 3 x 7 = 21", "3 Ann 4 x 7 = 28"}));
}

TEST_F(DBRecordCursorTest, ChecksWhatIsEnteredAtTheCommit) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique}});
  DBTransaction transaction;
  ASSERT_NO_FATAL_FAILURE(TakeNextId(transaction));
  DBRecordCursor bob(*file, orders);
  ASSERT_EQ(bob.Create(transaction), 0);
  EXPECT_EQ(transaction.Commit(), kErrorNotUnique);
  EXPECT_EQ(transaction.Commit(), kErrorNotUnique);
  ASSERT_EQ(Put(bob, transaction, u"Id", u"5"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(bob, u"Id"), "5");
}

// Fields that have only one value have it for each of them.
TEST_F(DBRecordCursorTest, ChecksEachRepetitionByItsFormula) {
  AddFields({{u"Discounts", kDataNumber, 0, 0, nullptr, 3}});
  AddOrder(u"Ann", u"1", u"10");
  ASSERT_NO_FATAL_FAILURE(CheckBy(u"Discounts", u"Discounts < Price"));
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Discounts", u"5", 2), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Discounts", u"15", 2), 0);
  EXPECT_EQ(transaction.Commit(), kErrorNotValid);
}

// Else a rule is asked only about what is entered into its own field.
TEST_F(DBRecordCursorTest, ChecksWholeRecordsByAFormulaThatWantsIt) {
  AddOrder(u"Ann", u"1", u"10");
  ASSERT_NO_FATAL_FAILURE(CheckBy(u"Customer", u"Price < 100"));
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Price", u"150"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  ChangeField(u"Customer", [](DBField& field) {
    field.SetValidationOptions(DBField::kValidCalculation | DBField::kValidAfterAnyChange);
  });
  ASSERT_EQ(Put(cursor, transaction, u"Price", u"160"), 0);
  EXPECT_EQ(transaction.Commit(), kErrorNotValid);
  ASSERT_EQ(Put(cursor, transaction, u"Price", u"16"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
}

// No commit would, and what is refused leaves the former value.
TEST_F(DBRecordCursorTest, ChecksWhatIsEnteredForTheWholeTable) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal, 0, nullptr, 3}});
  ASSERT_NO_FATAL_FAILURE(CheckBy(u"Rate", u"Self > 0 and Rate < 100"));
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  EXPECT_EQ(Put(cursor, transaction, u"Rate", u"500"), kErrorNotValid);
  EXPECT_EQ(GetAll(cursor, u"Rate"), "  ");
  EXPECT_EQ(Put(cursor, transaction, u"Rate", u"20"), 0);
  EXPECT_EQ(Put(cursor, transaction, u"Rate", u"30", 2), 0);
  EXPECT_EQ(Put(cursor, transaction, u"Rate", u"500"), kErrorNotValid);
  EXPECT_EQ(Put(cursor, transaction, u"Rate", u"-1", 2), kErrorNotValid);
  EXPECT_EQ(GetAll(cursor, u"Rate"), "20 30 ");

  struct : InteractiveErrorHandler {
    void Process(Error& error) override {
      seen = look();
      error = 0;
    }
    std::function<std::string()> look;
    std::string seen;
  } allows;
  allows.look = [&] { return Get(cursor, u"Rate"); };
  DBField const rate = FieldOf(cursor, u"Rate");
  DBData value;
  value.SetAsNumber(FixPt(500));
  EXPECT_EQ(cursor.PutData(transaction, value, DBFieldSpec(orders, rate.GetKey()), rate, &allows), 0);
  EXPECT_EQ(allows.seen + " " + GetAll(cursor, u"Rate"), "20 500 30 ");
}

// Also what follows from it.
TEST_F(DBRecordCursorTest, ChecksWhatFollowsFromTheNumberOfTheCommit) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit},
             {u"Code", kDataText, DBField::kEnterCalculation, DBField::kUnique | DBField::kNotEmpty,
              u"If(IsEmpty(Id); \"\"; \"A\" & Id)"}});
  DBTransaction transaction;
  DBRecordCursor ann(*file, orders);
  ASSERT_EQ(ann.Create(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(ann, u"Code"), "A1");
  ASSERT_EQ(Put(ann, transaction, u"Code", u"A2"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  DBRecordCursor bob(*file, orders);
  ASSERT_EQ(bob.Create(transaction), 0);
  EXPECT_EQ(transaction.Commit(), kErrorNotUnique);
  ASSERT_EQ(Put(bob, transaction, u"Code", u"B"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(bob, u"Id") + Get(bob, u"Code"), "2B");
}

TEST_F(DBRecordCursorTest, FollowsWhatIsChangedAfterARefusedCommit) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique},
             {u"Named", kDataText, 0, 0, u"GetField(\"Price\")"}});
  DBTransaction transaction;
  ASSERT_NO_FATAL_FAILURE(TakeNextId(transaction));
  DBRecordCursor bob(*file, orders);
  ASSERT_EQ(bob.Create(transaction), 0);
  ASSERT_EQ(Put(bob, transaction, u"Price", u"8"), 0);
  EXPECT_EQ(transaction.Commit(), kErrorNotUnique);
  ASSERT_EQ(Put(bob, transaction, u"Id", u"5"), 0);
  ASSERT_EQ(Put(bob, transaction, u"Price", u"9"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(bob, u"Id") + " " + Get(bob, u"Named"), "5 9");
}

// Whichever of them was defined first.
TEST_F(DBRecordCursorTest, FieldsThatFormulasFindByNameAreOfTheSameCommit) {
  AddFields({{u"Again", kDataText, 0, 0, u"GetField(\"Named\") & GetField(\"Id\")"},
             {u"Named", kDataText, 0, 0, u"GetField(\"Quantity\") & \"/\""},
             {u"Id", kDataNumber, DBField::kEnterSerialOnCommit}});
  AddOrder(u"Ann", u"5", u"1");
  DBRecordCursor order(*file, orders);
  ASSERT_TRUE(order.GetNext());
  EXPECT_EQ(Get(order, u"Again"), "5/1");
  DBTransaction transaction;
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"6"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Again"), "6/1");
}

// An import may bring them, and then the commit enters none.
TEST_F(DBRecordCursorTest, ChecksNumbersThatAreImported) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  HBTempPosition fields(file->GetTempFile());
  fields.Put(FieldOf(cursor, u"Id").GetKey(), nullptr, 0);
  static_cast<void>(cursor.DeferDependencies(transaction, fields, false));
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Id", u"7"), 0);
  }
  EXPECT_EQ(transaction.Commit(), kErrorNotUnique);
  ASSERT_EQ(Put(cursor, transaction, u"Id", u"8"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Id"), "8");
}

// What refers to it was perhaps entered with it. Later records get others.
TEST_F(DBRecordCursorTest, GivenNumbersStayWhereTheCommitWouldEnterThem) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}});
  DBTransaction transaction;
  std::string numbers;
  for (char16_t const* const given : {u"1", u"", u"500", u""}) {
    DBRecordCursor order(*file, orders);
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Id", given), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    numbers += Get(order, u"Id") + ",";
  }
  EXPECT_EQ(numbers, "1,2,500,4,");
}

// Also when an import enters the rest, and asks for that again.
TEST_F(DBRecordCursorTest, ImportedNumbersStayWhereTheImportWouldEnterThem) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique},
             {u"Code", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"\"A\" & Id"}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ImportQuantities(order, transaction, true);
  std::string numbers;
  for (char16_t const* const given : {u"1", u"", u"500"}) {
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Id", given), 0);
    order.DoDeferredDependencies(transaction);
    numbers += Get(order, u"Id") + "," + Get(order, u"Code") + ",";
  }
  EXPECT_EQ(numbers, "1,A1,2,A2,500,A500,");
  order.Set(HBSerialKey<9>(2));
  order.DoDeferredDependencies(transaction);
  EXPECT_EQ(Get(order, u"Id"), "2");
  ASSERT_EQ(transaction.Commit(), 0);

  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Id", u"600"), 0);
    order.DoDeferredDependencies(transaction);
  }
  EXPECT_EQ(transaction.Commit(), kErrorNotUnique);
  ASSERT_EQ(Put(order, transaction, u"Id", u"700"), 0);
  order.DoDeferredDependencies(transaction);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Id"), "700");
}

// An import of several parts, and then its user goes on with the same transaction.
TEST_F(DBRecordCursorTest, RecordsBehindAnImportGetTheirNumbers) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}});
  DBTransaction transaction;
  std::string numbers;
  auto const add = [&](DBRecordCursor& order, char16_t const* quantity) {
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Quantity", quantity), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    numbers += Get(order, u"Id") + ",";
  };
  DBRecordCursor imported(*file, orders);
  ImportQuantities(imported, transaction, false);
  for (char16_t const* const quantity : {u"5", u"6"}) add(imported, quantity);
  DBRecordCursor typed(*file, orders);
  add(typed, u"7");
  EXPECT_EQ(numbers, ",,1,");
}

TEST_F(DBRecordCursorTest, ImportsWithoutNumbersAreRefusedWhereThereMustBeSome) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kNotEmpty}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ImportQuantities(order, transaction, false);
  ASSERT_EQ(order.Create(transaction), 0);
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"5"), 0);
  EXPECT_EQ(transaction.Commit(), kErrorMustNotBeEmpty);
  ASSERT_EQ(Put(order, transaction, u"Id", u"7"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
}

// Nobody hears of it before.
TEST_F(DBRecordCursorTest, CommitsDoWhatAnImportCouldNot) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}});
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ImportQuantities(order, transaction, true);
  HBKey<30> field;
  field.Concat(orders, KCatalog, KItems, HBSerialKey<5>(FieldOf(order, u"Id").GetKey()));
  DBLock edit(DBLockUser(*file, DBLockMgr::NextTransactionId()), DBLock::MakePath(*file, field), kDBLockW);
  for (auto const& [given, expected] : {std::pair(u"", "1 10"), {u"7", "7 10"}}) {
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Id", given), 0);
    ASSERT_EQ(Put(order, transaction, u"Price", u"2"), 0);
    ASSERT_EQ(Put(order, transaction, u"Quantity", u"5"), 0);
    ASSERT_EQ(edit.Lock(0), 0);
    order.DoDeferredDependencies(transaction);
    EXPECT_EQ(transaction.Commit(), kErrorSchemaInUse);
    ASSERT_EQ(edit.Unlock(0), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Get(order, u"Id") + " " + Get(order, u"Total"), expected);
  }
}

TEST_F(DBRecordCursorTest, NoRecordIsStoredWithoutItsNumber) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}});
  DBTransaction transaction;
  DBRecordCursor ann(*file, orders);
  ASSERT_EQ(ann.Create(transaction), 0);
  ASSERT_EQ(Put(ann, transaction, u"Customer", u"Ann"), 0);
  HBKey<30> field;
  field.Concat(orders, KCatalog, KItems, HBSerialKey<5>(FieldOf(ann, u"Id").GetKey()));
  DBLock edit(DBLockUser(*file, DBLockMgr::NextTransactionId()), DBLock::MakePath(*file, field), kDBLockW);
  ASSERT_EQ(edit.Lock(0), 0);
  EXPECT_EQ(transaction.Commit(), kErrorSchemaInUse);
  EXPECT_EQ(transaction.GetRowCount(), 1);
  ASSERT_EQ(edit.Unlock(0), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(ann, u"Id"), "1");
}

// Others may know it already.
TEST_F(DBRecordCursorTest, RecordsKeepTheirNumbersWhereTheFieldEntersThemWithTheCommitByNow) {
  DBTransaction transaction;
  DBRecordCursor before(*file, orders);
  ASSERT_EQ(before.Create(transaction), 0);
  ASSERT_EQ(Get(before, u"Number"), "1");
  ChangeField(u"Number", [](DBField& field) { field.SetOptions(DBField::kEnterSerialOnCommit); });
  DBRecordCursor after(*file, orders);
  ASSERT_EQ(after.Create(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(before, u"Number") + "," + Get(after, u"Number"), "1,2");
}

// Who has made a record doesn't see that somebody edits the fields. What he takes out himself stays out.
TEST_F(DBRecordCursorTest, RecordsHaveTheirNumbersWhereFieldsEnterThemAtOnceByNow) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kNotEmpty},
             {u"Slip", kDataNumber, DBField::kEnterSerialOnCommit},
             {u"Label", kDataText, 0, 0, u"Id & \"/\" & Slip"}});
  DBSession other;
  std::shared_ptr<DBFileUser> const theirs = OpenSecond(other);
  DBTransaction transaction;
  DBRecordCursor before(*theirs, orders);
  ASSERT_EQ(before.Create(transaction), 0);
  for (char16_t const* const name : {u"Id", u"Slip"})
    ChangeField(name, [](DBField& field) { field.SetOptions(DBField::kEnterSerial); });
  DBRecordCursor after(*theirs, orders);
  ASSERT_EQ(after.Create(transaction), 0);
  EXPECT_EQ(Get(after, u"Label"), "1/1");
  ASSERT_EQ(Put(after, transaction, u"Slip", u""), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(before, u"Label") + " " + Get(after, u"Label"), "2/2 1/");
}

// One that brings its own numbers enters none.
TEST_F(DBRecordCursorTest, ImportedRecordsHaveTheirNumbersWhereFieldsEnterThemAtOnceByNow) {
  AddFields(
      {{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}, {u"Label", kDataText, 0, 0, u"Id & \"/\""}});
  for (bool const entersOthers : {true, false}) {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders);
    ImportQuantities(order, transaction, entersOthers);
    ChangeField(u"Id", [](DBField& id) { id.SetOptions(DBField::kEnterSerialOnCommit); });
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Quantity", u"5"), 0);
    ChangeField(u"Id", [](DBField& id) { id.SetOptions(DBField::kEnterSerial); });
    order.DoDeferredDependencies(transaction);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Get(order, u"Label"), entersOthers ? "1/" : "");
  }
}

TEST_F(DBRecordCursorTest, NumbersThatSomebodyHasTakenOutStayOutWhateverOthersEdit) {
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ASSERT_EQ(order.Create(transaction), 0);
  ASSERT_EQ(Get(order, u"Number"), "1");
  ASSERT_EQ(Put(order, transaction, u"Number", u""), 0);
  AddTable(u"Customers");
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Number"), "");
}

}  // namespace
}  // namespace Velmar
