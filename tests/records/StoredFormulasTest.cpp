/*
 * Checks that a formula gives the same when it is stored in a field or a filter as when it is
 * evaluated from its text. CompareRoads stores formulas as fields and compares them with
 * DBExpressionEnv on the first record; it is fed from case files and from a random generator.
 * Other tests look at what Self means, at the text that number fields keep, at filters over many
 * records against the same filter over one, and at chains and filters that are deep for a small
 * stack. Each test starts with the empty table that SetUp makes and adds its records itself.
 */
#include <functional>
#include <random>

#include "../values/Cases.h"
#include "DBExpressionEnv.h"
#include "DBFilterCalc.h"
#include "Shop.h"
#include "support/Thread.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"

namespace Velmar {
namespace {

// What people type is parsed and solved at once. What they store is optimised, written and compiled before, and an index may
// choose the records for it.
class StoredFormulasTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    InstallCalcFunctions();
    AddFields({{u"Parts", kDataNumber, 0, 0, nullptr, 3}});
  }
  void AddRecord(std::vector<std::pair<char16_t const*, unistring>> const& values) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    // Written in the order given, which counts where an entry formula reads another field:
    // SelfIsTheFieldThatHasThem needs Quantity to be there before Code.
    for (auto const& [name, value] : values) ASSERT_EQ(Put(cursor, transaction, name, value), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  template <std::size_t N>
  char const* Any(char const* const (&choices)[N]) {
    return choices[random() % N];
  }

  // Runs a function on a thread of its own, so that a test can choose the size of the stack. What
  // the function captures by reference must live until Wait has returned.
  struct Worker : Thread {
    explicit Worker(std::function<void()> task) : work(std::move(task)) {}
    void Main() override { work(); }
    std::function<void()> work;
  };

  // gtest makes a new fixture for each test, so every test draws from the same seed, whichever
  // tests ran before it.
  std::mt19937 random{11};

  // Stores each formula in a field of its own, and compares the record's values with those of the typed ones.
  void CompareRoads(std::vector<unistring> const& formulas) {
    // Needs a record to be there already and looks only at the first. Both roads are compared as
    // text, so a formula that fails must show the same text on both.
    std::vector<unistring> names;
    std::vector<Field> fields;
    for (std::size_t i = 0; i < formulas.size(); ++i)
      names.push_back(unistring::FromASCII("F" + std::to_string(i)));
    // All names are complete before c_str is taken of them: a vector that grows may move its
    // strings, and the pointers kept in the fields would then dangle.
    for (std::size_t i = 0; i < formulas.size(); ++i)
      fields.push_back({names[i].c_str(), kDataText, DBField::kAlwaysEvaluate, 0, formulas[i].c_str()});
    AddFields(fields);
    DBTransaction transaction;
    DBRecordCursor record(*file, orders);
    ASSERT_TRUE(record.GetNext());
    // As the schema's edit has calculated them in the file, and after a change.
    for (bool const isChanged : {false, true}) {
      if (isChanged) {
        // Each value is written back as it was read, so the results to expect stay the same, but
        // now they come from a record with uncommitted changes. Of Parts only the first repetition
        // is written.
        for (char16_t const* const name : {u"Quantity", u"Price", u"Customer", u"Parts", u"Day"})
          ASSERT_EQ(Put(record, transaction, name, unistring::FromUTF8(Get(record, name))), 0);
      }
      DBExpressionEnv env(file.get(), file->GetTableAliasCatalog().GetFirstTableAliasKey(orders));
      env.SetCursors(&record, nullptr);
      for (std::size_t i = 0; i < formulas.size(); ++i) {
        DBData typed;
        static_cast<void>(env.Evaluate(Text(formulas[i]), typed));
        EXPECT_EQ(Get(record, names[i].c_str()), typed.GetAsText().AsUnistring().ToUTF8())
            << formulas[i].ToUTF8();
      }
    }
  }
};

TEST_F(StoredFormulasTest, GiveWhatTypedOnesGive) {
  AddRecord({{u"Customer", u"Ann"}, {u"Quantity", u"3"}, {u"Price", u"7"}, {u"Parts", u"2"}});
  DBTransaction transaction;
  DBRecordCursor record(*file, orders);
  ASSERT_TRUE(record.GetNext());
  ASSERT_EQ(Put(record, transaction, u"Parts", u"5", 3), 0);
  // Parts now has 2 in its first repetition and 5 in its third. The commit comes before
  // CompareRoads, whose new fields are calculated from the record in the file.
  ASSERT_EQ(transaction.Commit(), 0);
  std::vector<unistring> formulas;
  DBExpressionEnv env(file.get(), file->GetTableAliasCatalog().GetFirstTableAliasKey(orders));
  env.SetCursors(&record, nullptr);
  for (auto const& row : ReadCases("formula_fields.txt", 2)) {
    formulas.push_back(row[0]);
    DBData typed;
    static_cast<void>(env.Evaluate(Text(row[0]), typed));
    EXPECT_EQ(typed.GetAsText().AsUnistring(), row[1]) << row[0].ToUTF8();
  }
  env.SetRepetition(3);  // as a repeating field is calculated
  // At repetition 3 a bare Parts means its third value, 5, while Parts[1] stays 2. Quantity has a
  // single repetition and still gives 3.
  for (auto const& [formula, value] : {std::pair(u"GetNthRecord(Parts; 1)", u"5"),
                                       {u"GetNthRecord(Parts[1]; 1)", u"2"},
                                       {u"Last(Parts)", u"5"},
                                       {u"GetNthRecord(Quantity; 1)", u"3"}}) {
    DBData typed;
    static_cast<void>(env.Evaluate(Text(unistring(formula)), typed));
    EXPECT_EQ(typed.GetAsText().AsUnistring(), value) << unistring(formula).ToUTF8();
  }
  env.SetRepetition(1);
  for (char const* const table : {"formula_values.txt", "formula_texts.txt", "formula_numbers.txt",
                                  "functions_bytes.txt", "functions_texts.txt"}) {
    for (auto const& row : ReadCases(table, 3)) formulas.push_back(row[0]);
  }
  CompareRoads(formulas);
}

TEST_F(StoredFormulasTest, SelfIsTheFieldThatHasThem) {
  // The formula "1" only holds the place: the real ones name other new fields and are solved from
  // the occurrence More, so these have to exist before they are set.
  AddFields({{u"Name", kDataText, 0, 0, u"1"},
             {u"Label", kDataText, 0, 0, u"1"},
             {u"Code", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"1"}});
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  DBTableAlias more(schema.GetTableAliasCatalog(), KUnknown);
  ASSERT_EQ(more.Create(orders, KLocalToFile), 0);
  ASSERT_EQ(more.SetName(u"More"), 0);
  ASSERT_EQ(more.Commit(), 0);
  DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
  ASSERT_EQ(fields.Open(), 0);
  // Sets a formula that is solved from More and not from the table's first occurrence, as the
  // "More::" in the value of Name shows.
  auto const set = [&](char16_t const* name, DBField::CalculationSelector selector, char16_t const* formula) {
    DBField field(fields, fields.GetKeyByName(name));
    ASSERT_EQ(field.Open(), 0);
    ASSERT_EQ(field.SetCalculation(selector, HBSerialKey<5>(more.GetKey()), Text(unistring(formula)),
                                   DBCalcFormula::kAllowSelf),
              0);
    ASSERT_EQ(field.Commit(), 0);
  };
  set(u"Name", DBField::kFieldFormula, u"GetFieldName(Self) & Quantity");
  set(u"Code", DBField::kEntryFormula, u"Upper(Self) & Quantity");
  set(u"Label", DBField::kFieldFormula, u"Code & \"!\"");
  ASSERT_EQ(schema.Commit(), 0);
  AddRecord({{u"Quantity", u"3"}, {u"Code", u"ab"}});
  DBRecordCursor record(*file, orders);
  ASSERT_TRUE(record.GetNext());
  EXPECT_EQ(Get(record, u"Name"), "More::Name3");
  EXPECT_EQ(Get(record, u"Code"), "AB3");
  DBTransaction transaction;
  // Code is entered again, and Self is what it held: "AB3" with the new 4 gives "AB34", not "AB4".
  // Label follows from the new Code.
  ASSERT_EQ(Put(record, transaction, u"Quantity", u"4"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(record, u"Code") + " " + Get(record, u"Label"), "AB34 AB34!");
}

// Such as a telephone number, or how exactly something was measured.
TEST_F(StoredFormulasTest, KeepWhatANumberFieldHasBesidesItsNumber) {
  char16_t const* const formulas[] = {u"Quantity", u"If(1; Quantity; 0)", u"Last(Parts)", u"Max(Quantity)",
                                      u"GetRepetition(Parts; 3)"};
  std::vector<Field> fields;
  char16_t const* const names[] = {u"A", u"B", u"C", u"D", u"E"};
  for (std::size_t i = 0; i < std::size(formulas); ++i)
    fields.push_back({names[i], kDataText, 0, 0, formulas[i]});
  AddFields(fields);
  AddRecord({{u"Quantity", u"0171 / 2.50"}, {u"Parts", u"1"}});
  DBTransaction transaction;
  DBRecordCursor record(*file, orders);
  ASSERT_TRUE(record.GetNext());
  // Last and GetRepetition read this third repetition, as the first is only 1. The five fields are
  // then read before any commit, and each must hand on the whole text, not just a number taken
  // from it.
  ASSERT_EQ(Put(record, transaction, u"Parts", u"0171 / 2.50", 3), 0);
  for (char16_t const* const name : names)
    EXPECT_EQ(Get(record, name), "0171 / 2.50") << unistring(name).ToUTF8();
}

TEST_F(StoredFormulasTest, SelfIsWhatWasTypedIntoANumberField) {
  AddFields({{u"Phone", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"1"},
             {u"Code", kDataNumber}});
  ChangeField(u"Phone", [](DBField& field) {
    EXPECT_EQ(field.SetCalculation(DBField::kEntryFormula, KUnknown, Text(u"Trim ( Self )"),
                                   DBCalcFormula::kAllowSelf),
              0);
  });
  // The leading zero shows the difference: as a number 01234 would be 1234, with a length of 4,
  // and the check would not hold.
  CheckBy(u"Code", u"Length ( Self ) = 5");
  AddRecord({{u"Phone", u"0171 / 555-1234"}, {u"Code", u"01234"}});
  DBRecordCursor record(*file, orders);
  ASSERT_TRUE(record.GetNext());
  EXPECT_EQ(Get(record, u"Phone") + " " + Get(record, u"Code"), "0171 / 555-1234 01234");
}

// Whichever stands first.
TEST_F(StoredFormulasTest, NoNumberTimesAnotherIsZero) {
  AddRecord({{u"Quantity", u"some"}, {u"Price", u"5"}});
  // The record is older than these fields, so their values come from the edit of the schema.
  // "some" holds no number, and its product with 5 must be 0 from either side.
  AddFields({{u"Before", kDataText, 0, 0, u"GetAsNumber(Quantity) * Price & \"\""},
             {u"After", kDataText, 0, 0, u"Price * GetAsNumber(Quantity) & \"\""}});
  DBRecordCursor record(*file, orders);
  ASSERT_TRUE(record.GetNext());
  EXPECT_EQ(Get(record, u"Before"), "0");
  EXPECT_EQ(Get(record, u"After"), "0");
}

TEST_F(StoredFormulasTest, WordsInANumberFieldAreNotValid) {
  AddFields({{u"Check", kDataText, 0, 0, u"IsValid(Quantity) & IsValid(Price) & IsValid(Parts)"}});
  AddRecord({{u"Quantity", u"some"}, {u"Price", u"5 each"}, {u"Parts", u""}});
  DBRecordCursor record(*file, orders);
  ASSERT_TRUE(record.GetNext());
  // One digit for each field: "some" has no number and gives 0, "5 each" has one and gives 1, and
  // the empty Parts gives 1 as well.
  EXPECT_EQ(Get(record, u"Check"), "011");
}

// Some hundred formulas drawn at random.
TEST_F(StoredFormulasTest, GiveWhatTypedOnesGiveWhateverTheyAre) {
  AddRecord({{u"Customer", u"7 nails"}, {u"Quantity", u"-2.5"}, {u"Price", u"7"}, {u"Parts", u"4"}});
  // Builds a formula from the outside in. The lambda takes itself as an argument because it can't
  // name itself, and each call within it lowers the depth by one until 0 gives a leaf, so it ends.
  auto const make = [&](auto const& self, int depth) -> std::string {
    char const* const leaves[] = {"Quantity", "Price", "Customer", "Parts",  "Day",  "0",
                                  "1",        "2.5",   "\"\"",     "\"ab\"", "Total"};
    if (depth == 0) return Any(leaves);
    auto const next = [&] { return self(self, depth - 1); };
    switch (random() % 5) {
      case 0: {
        char const* const aggregates[] = {"Sum", "Count", "Min", "Max", "Average", "List"};
        std::string formula = std::string(Any(aggregates)) + "(";
        unsigned const others = random() % 3;
        // With 0 the aggregate has one argument; with 1 or 2 it has two or three, and those may be
        // whole formulas.
        if (others == 0)
          return formula + Any({"Quantity", "Parts", "Customer"}) + ")";  // alone it must be a field
        formula += next();
        for (unsigned i = 0; i < others; ++i) formula += "; " + next();
        return formula + ")";
      }
      case 1: {
        char const* const functions[] = {"Length", "Abs", "IsEmpty", "not ", "GetAsNumber", "Upper", "-"};
        return std::string(Any(functions)) + "(" + next() + ")";
      }
      case 2:
        return "If(" + next() + "; " + next() + "; " + next() + ")";
      case 3:
        return "Let(x = " + next() + "; x & " + next() + ")";
      default: {
        char const* const operators[] = {"+", "-", "*", "/", "&", "=", "<", ">=", "and", "or"};
        return "(" + next() + " " + Any(operators) + " " + next() + ")";
      }
    }
  };
  std::vector<unistring> formulas;
  // The depth goes 1, 2, 3 and begins again, so there are 100 formulas of each.
  for (int i = 0; i < 300; ++i) formulas.push_back(unistring::FromUTF8(make(make, 1 + i % 3)));
  CompareRoads(formulas);
}

// Of long lists an index chooses first. It must not lose a record that the formula takes.
TEST_F(StoredFormulasTest, ChooseAmongManyAsAmongFew) {
  constexpr int kRows = 150;
  // Two of the texts begin with these 120 characters and differ only in the 121st, and another
  // begins with a line break. If an index knows less of a value than the formula compares, it must
  // still offer such records.
  std::string const folder(120, 'x');
  std::string const texts[] = {"", "a", "B", "b c", "7", "soon", "\ra", folder + "a", folder + "b"};
  std::string const numbers[] = {"", "0", "soon", "5", "-1", "?", "7 nails", "12.5"};
  std::string const dates[] = {"", "1/2/2024", "5/7/2024"};
  auto const any = [&](auto const& values) {
    return unistring::FromUTF8(values[random() % std::size(values)]);
  };
  DBRecordCursor cursor(*file, orders);
  DBTransaction transaction;
  auto const fill = [&] {
    ASSERT_EQ(Put(cursor, transaction, u"Customer", any(texts)), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Quantity", any(numbers)), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Day", any(dates)), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Parts", any(numbers), static_cast<std::int16_t>(1 + random() % 3)),
              0);
  };
  for (int i = 0; i < kRows; ++i) {
    ASSERT_EQ(cursor.Create(transaction), 0);
    fill();
  }
  ASSERT_EQ(transaction.Commit(), 0);

  DBTableAliasCatalog& names = file->GetTableAliasCatalog();
  HBPosition place(file->GetTempFile(), KNull);
  HBKey<2> const key(0x77);
  DBRidList& all = file->GetTableProxy(orders).GetMasterRecList();
  char const* const fields[] = {"Customer", "Quantity", "Day", "Parts", "Total"};
  char const* const comparisons[] = {" = ", " < ", " > ", " <= ", " >= ", " <> "};
  int chosen = 0;
  for (int i = 0; i < 200; ++i) {
    if (i == 100) {  // from here on some records have changes that no index knows
      // Rows 1, 8, 15 up to 148, which are 22 of the 150. They are written after the commit and
      // stay uncommitted, so the last 100 formulas meet both kinds of records.
      for (std::uint64_t row = 1; row < kRows; row += 7) {
        cursor.Set(HBSerialKey<9>(row));
        fill();
      }
    }
    auto const compare = [&] {
      // Field and constant are drawn apart, so a number field may be compared with a text, a date
      // or the error of 1/0.
      std::string constant =
          random() % 2 ? "\"" + any(texts).ToUTF8() + "\"" : Any({"0", "5", "3", "-1", "1/0"});
      if (random() % 8 == 0) constant = "Date(5; 7; 2024)";
      return Any(fields) + std::string(Any(comparisons)) + constant;
    };
    std::string formula = compare();
    if (random() % 3 == 0) formula = "(" + formula + ") " + Any({"and", "or"}) + " (" + compare() + ")";
    if (random() % 6 == 0) formula = "not (" + formula + ")";
    if (i == 0) formula = "Customer = \"¶a\"";  // whose first line is empty
    // Each round sets its formula under the same key of the temporary file, and the filter made
    // next takes it from there.
    ASSERT_EQ(DBCalcFormula::Set(place, key, Text(unistring::FromUTF8(formula)),
                                 names.GetFirstTableAliasKey(orders), &names, file->GetLocale(), 0),
              0);
    DBFilterCalc filter(*file, place, key);
    DBTempRidList many(*file);
    many.Copy(all);
    many.FilterByPortalCalc(*file, orders, &filter);
    DBRidListIter rows(all);
    for (HBSerialKey<9> row; rows.NextRid(row);) {
      // The list of one record is the measure for the long one, and in both directions: no record
      // may be lost and none may be too many.
      DBTempRidList one(*file);
      one.Add(row);
      one.FilterByPortalCalc(*file, orders, &filter);
      EXPECT_EQ(many.IsSet(row), !one.IsClear()) << formula << " of record " << row.GetValue();
      chosen += !one.IsClear();
    }
  }
  // Of 200 * 150 = 30000 answers enough must be yes, or empty lists would agree with each other
  // and show nothing.
  EXPECT_GT(chosen, 1000);
}

// Each is made of the next, and the stack ends before the last one.
TEST_F(StoredFormulasTest, WhatIsTooDeepIsNotEmpty) {
  constexpr int kCount = 100;
  std::vector<unistring> names;
  std::vector<Field> fields;
  for (int i = 0; i < kCount; ++i) names.push_back(unistring::FromASCII("C" + std::to_string(i)));
  // All begin as Quantity, so each name exists when another formula refers to it. The loop below
  // then links C0 to C1 and so on up to C99, which keeps Quantity.
  for (unistring const& name : names) fields.push_back({name.c_str(), kDataNumber, 0, 0, u"Quantity"});
  AddFields(fields);
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
  ASSERT_EQ(catalog.Open(), 0);
  for (int i = 0; i + 1 < kCount; ++i) {
    DBField field(catalog, catalog.GetKeyByName(names[i]));
    ASSERT_EQ(field.Open(), 0);
    ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(names[i + 1])), 0);
    ASSERT_EQ(field.Commit(), 0);
  }
  ASSERT_EQ(schema.Commit(), 0);
  Worker thread([&] { AddOrder(u"Ann", u"3", u"7"); });
  // 1 << 18 is 256 KiB, set before the thread starts. The order is read only after Wait, when
  // AddOrder has returned.
  thread.SetStackSize(1 << 18);
  ASSERT_TRUE(thread.Start());
  thread.Wait();
  DBRecordCursor order(*file, orders);
  ASSERT_TRUE(order.GetNext());
  for (unistring const& name : names) {
    std::string const value = Get(order, name.c_str());
    // A chain that is solved to its end gives the 3 of Quantity. Where that is not possible the
    // value must say so by "?", since an empty one would look like a result.
    EXPECT_TRUE(value == "3" || value == "?") << name.ToUTF8() << ": " << value;
  }
}

// The longest that an index is asked for. Others are solved for one record after the other.
TEST_F(StoredFormulasTest, LongFiltersFitTheStack) {
  HBSerialKey<5> const alias = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  HBSerialKey<5> const quantity(FieldOf(DBRecordCursor(*file, orders), u"Quantity").GetKey());
  AddOrder(u"Ann", u"3", u"7");
  // Joins the comparisons by "or" on the left: three become ((a or b) or c), so each one more
  // makes the tree a level deeper. All compare Quantity with 3, so the same single order fits,
  // however long the filter is.
  auto const makeFilter = [&](int comparisons) {
    DBCalc::Ptr tree;
    for (int i = 0; i < comparisons; ++i) {
      DBCalc::Ptr comparison = DBCalc::Make(
          DBCalc::kDBIsEqualOp,
          std::make_unique<DBCalc>(DBCalc::kDBFieldOp, DBCalc::FieldReference{DBFieldSpec(alias, quantity)}),
          std::make_unique<DBCalc>(DBCalc::kDBNumData, DBCalc::Number{FixPt(3)}));
      tree =
          tree ? DBCalc::Make(DBCalc::kOrOp, std::move(tree), std::move(comparison)) : std::move(comparison);
    }
    RefCountedObjPtr<DBCalcFormula> const formula(DBCalcFormula::ConvertToFormula(*file, alias, tree.get()));
    auto filter = std::make_unique<DBFilterCalc>(*file, *formula);
    filter->SetFilterType(alias);
    return filter;
  };
  Worker thread([&] {
    int longest = 1;
    // The steps are halved from 16384 down to 64, and one is added only if the longer filter can
    // still be optimised. If the limit is under 32769, this ends fewer than 64 comparisons below
    // it.
    for (int step = 1 << 14; step > 50; step /= 2) {
      if (makeFilter(longest + step)->IsOptimizable()) longest += step;
    }
    DBTempRidList rows(*file);
    DBError const error = makeFilter(longest)->GetFilteredSet(*file, alias, rows);
    // So near the limit the set may be refused, but if there is no error it must hold the one
    // order. The 100 comparisons after it have to be answered.
    EXPECT_TRUE(error == kErrorNotPossible || (error == 0 && rows.GetCount() == 1)) << error.GetCode();
    EXPECT_EQ(makeFilter(100)->GetFilteredSet(*file, alias, rows), 0);
  });
  // 1 << 20 is 1 MiB. The filters are built, solved and destroyed within the worker's function, so
  // all of that has to fit in it.
  thread.SetStackSize(1 << 20);
  ASSERT_TRUE(thread.Start());
  thread.Wait();
}

}  // namespace
}  // namespace Velmar
