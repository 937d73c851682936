/*
 * Checks how functions defined in a file are written, called from formulas and shown as text, and
 * how stored field values follow them. The tests work on the first order of a small shop, so
 * expected results can be worked out from its Price of 7.5 and Quantity of 3. They write functions
 * through a function catalog and read results back by evaluating a formula or getting a field of a
 * record. Edits nest: a function, field or table occurrence is committed first, then the catalog
 * or schema opened around it, and stored values change with the outer commit. Tests with two users
 * open the file a second time and process the notifications of both sessions before they compare.
 */
#include "DBFunction.h"

#include "DBExpressionEnv.h"
#include "Shop.h"

namespace Velmar {
namespace {

// Formulas of a file: its functions, and the fields of a record.
class DBFunctionTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    // Tests that take the first record rely on these values: Total, for example, is 3 * 7.5 =
    // 22.5.
    AddOrder(u"Ann", u"3", u"7.5");
  }
  DBError Define(unistring const& name, unistring const& parameters, unistring const& body) {
    return Define(*file, name, parameters, body);
  }
  // Creates the function or, if the catalog knows the name, changes the one that has it, so a test
  // can call this twice to redefine a function. The first error ends the work and is returned,
  // which lets tests expect a refusal. Nothing is committed unless Set has succeeded.
  static DBError Define(DBFileUser& fileUser, unistring const& name, unistring const& parameters,
                        unistring const& body) {
    DBFunctionCatalog& catalog = fileUser.GetFunctionCatalog();
    // Stays unknown for a new name. Create below then works on a function without a key of its own
    // so far.
    HBKey<7> key(KUnknown);
    bool const isKnown = catalog.GetKeyByName(name, key, true);
    DBFunction function(catalog, key);
    DBError error = isKnown ? function.Open() : function.Create();
    if (error == 0) error = function.Set(name, parameters, Text(body));
    return error == 0 ? function.Commit() : error;
  }
  // The text of the value and of the error.
  std::string Evaluate(unistring const& formula) {
    // The formula is evaluated in the context of the first occurrence of the orders table, with
    // its first record as the current one. That is why plain names such as Price work in the
    // formulas below.
    DBRecordCursor cursor(*file, file->GetTableAliasCatalog().GetFirstTableAliasKey(orders));
    EXPECT_TRUE(cursor.GetNext());
    DBExpressionEnv env(file.get(), cursor.GetTableAliasKey());
    env.SetCursors(&cursor, nullptr);
    DBData value;
    int const error = env.Evaluate(Text(formula), value);
    std::string const text = value.GetAsText().AsUnistring().ToUTF8();
    // An error is appended to the text, so one comparison checks both: a formula that fails with
    // error 7 and the value "?" gives "? #7".
    return error == 0 ? text : text + " #" + std::to_string(error);
  }
};

TEST_F(DBFunctionTest, CallsFunctionsOfTheFile) {
  ASSERT_EQ(Define(u"Half", u"x", u"x / 2"), 0);
  ASSERT_EQ(Define(u"Fib", u"n", u"If(n < 2; n; Fib(n - 1) + Fib(n - 2))"), 0);
  // Parameters can be set again inside the body, and b must keep its value while a changes. For
  // Join(1; 2; 6), d becomes "12" and a becomes "126", so the result is "126", "/", "2" and
  // Half(6) = 3, together "126/23".
  ASSERT_EQ(Define(u"Join", u"a; b; c", u"Let([d = a & b; a = d & c]; a & \"/\" & b & Half(c))"), 0);
  // Calls itself once per step and does nothing afterwards, so it measures the permitted depth:
  // 40000 steps pass by default, 60000 end in error 7, and SetRecursion with 70000 lets those pass
  // too. Endless has no last step and ends in error 7 even with a limit of 4000000000.
  ASSERT_EQ(Define(u"Down", u"n", u"If(n = 0; \"end\"; Down(n - 1))"), 0);
  ASSERT_EQ(Define(u"Endless", u"n", u"n + Endless(n)"), 0);
  ASSERT_EQ(Define(u"Answer", u"", u"42"), 0);
  // Results also show where arguments end and operators bind. Half(Half(8) + 2) - Half(2) &
  // Half(4) is 3 - 1 = 2 joined with 2, thus "22". Names are found whatever their case, as answer
  // and Answer are both 42 and give 42 + 21 = 63. Too many arguments give error 1202, too few
  // 1201, also when the parentheses are left out.
  struct {
    char16_t const* formula;
    char const* value;
  } const cases[] = {
      {u"Fib(15)", "610"},
      {u"Join(1; 2; 6) & Join(\"x\"; \"y\"; 4)", "126/23xy4/y2"},
      {u"answer + Half(Answer)", "63"},
      {u"Half(Price) * Quantity", "11.25"},
      {u"Round(Half(5); 0) & Left(Join(1; 2; 6); 2)", "312"},
      {u"Mod(Half(10); Half(6)) & Position(Join(1; 2; 6); Half(12); 1; 1)", "23"},
      {u"Half(Half(8) + 2) - Half(2) & Half(4)", "22"},
      {u"Down(40000)", "end"},
      {u"Down(60000)", "? #7"},
      {u"SetRecursion(Down(60000); 70000)", "end"},
      {u"SetRecursion(Endless(1); 4000000000)", "? #7"},
      {u"Half(1; 2)", "? #1202"},
      {u"Join(1; 2)", "? #1201"},
      {u"Half", "? #1201"},
  };
  for (auto const& c : cases) EXPECT_EQ(Evaluate(c.formula), c.value) << unistring(c.formula).ToUTF8();

  // A formula that was stored sees the function of today.
  ASSERT_EQ(Define(u"Half", u"x", u"x * 0.5 & \"!\""), 0);
  EXPECT_EQ(Evaluate(u"Half(3)"), "1.5!");
}

// Stored values follow the fields that their formula hands to a function. What that read of records itself, nobody would follow.
// Who copies functions into a file of another language does so by a catalog that writes them as all languages read them.
TEST_F(DBFunctionTest, AreWrittenInTheLanguageOfTheirCatalog) {
  ASSERT_EQ(Define(u"Tax", u"x", u"Min(x * 1.5; 4)"), 0);
  // A second catalog on the same file, which differs in language: it shows the decimal point of
  // the stored body as a comma.
  DBFunctionCatalog german(*file, Locale::kGerman);
  HBSerialKey<7> const tax = german.GetKeyByName(u"Tax");
  unistring body;
  ASSERT_EQ(DBFunction(german, tax).GetBodyCalculation(body), 0);
  EXPECT_EQ(body, u"Min(x * 1,5; 4)");
  DBFunction function(german, tax);
  ASSERT_EQ(function.Open(), 0);
  // Here the comma is read as a decimal sign, since the text goes in through the German catalog.
  // The formula evaluated below in the language of the file then finds 1 * 2.5.
  ASSERT_EQ(function.Set(u"Tax", u"x", Text(u"x * 2,5")), 0);
  ASSERT_EQ(function.Commit(), 0);
  EXPECT_EQ(Evaluate(u"Tax(1)"), "2.5");
}

// A text from a file of another language keeps that. What is made of it is written as here.
TEST_F(DBFunctionTest, DatesOfOtherLanguagesBecomeThoseOfTheFile) {
  DBData value;
  // Day first, so this is the 7th of May. Read month first, it would become the 5th of July, and
  // the results below would differ.
  ASSERT_EQ(value.SetAsText(u"7.5.2024 13:05", Locale::kGerman), 0);
  file->GetGlobalVars().SetVariableValue(u"$$due", value, true);
  EXPECT_EQ(Evaluate(u"\"due \" & GetAsTimestamp($$due)"), "due 5/7/2024 13:05:00");
  // Joining with an empty text turns the date into text and Month turns it back. Both steps must
  // use the same order of day and month: "5/7/2024" read day first would give 7.
  EXPECT_EQ(Evaluate(u"Month(\"\" & GetAsDate(GetAsTimestamp($$due)))"), "5");
}

// A Turkish "ida" is another text than "IDA". Numbers in texts stay what they are for whoever wrote them.
TEST_F(DBFunctionTest, TextsOfVariablesCompareAsThoseOfTheFile) {
  // The first digit has the variable on the left, the second has it on the right. The text on the
  // left decides how both are compared: with kExact there, "ida" and "IDA" differ, while the
  // literal on the left finds them equal, hence "0 1".
  for (auto const& [language, result] :
       {std::pair(Locale::kEnglish, "1 1"), {Locale::kTurkish, "1 1"}, {Locale::kExact, "0 1"}}) {
    DBData value;
    ASSERT_EQ(value.SetAsText(u"ida", language), 0);
    file->GetGlobalVars().SetVariableValue(u"$$who", value, true);
    EXPECT_EQ(Evaluate(u"($$who = \"IDA\") & \" \" & (\"IDA\" = $$who)"), result) << language;
  }
  DBData rate;
  // The comma is a decimal sign in the language this text carries, so the formula calculates 1.5 *
  // 2 = 3, although the file itself writes a point.
  ASSERT_EQ(rate.SetAsText(u"1,5", Locale::kTurkish), 0);
  file->GetGlobalVars().SetVariableValue(u"$$rate", rate, true);
  EXPECT_EQ(Evaluate(u"$$rate * 2"), "3");
}

// A function has no record of its own, so a body that names an ordinary field is refused. A global
// field has one value for the whole file and is accepted.
TEST_F(DBFunctionTest, NameNoFieldsOfRecords) {
  AddFields({{u"VAT", kDataNumber, DBField::kGlobal}});
  EXPECT_EQ(Define(u"NetPrice", u"", u"Orders::Price * 0.8"), kErrorNoRelationship);
  EXPECT_EQ(Define(u"AddVAT", u"x", u"x * (1 + Orders::VAT)"), 0);
}

// A name stands for all repetitions of a field, not only for the first.
TEST_F(DBFunctionTest, StoredValuesFollowAllOfAFieldUnderAnotherName) {
  ASSERT_EQ(Define(u"AddUp", u"x", u"Sum(x)"), 0);
  // Each formula reaches Parts through another name: a Let variable, a parameter, and a While
  // variable that gets the field out of an If. The loop of C runs once, as i goes from 0 to 1, and
  // then gives the last filled repetition.
  AddFields({{u"Parts", kDataNumber, 0, 0, nullptr, 3},
             {u"A", kDataNumber, 0, 0, u"Let(x = Parts; Sum(x))"},
             {u"B", kDataNumber, 0, 0, u"AddUp(Parts)"},
             {u"C", kDataNumber, 0, 0, u"While([x = If(Price; Parts); i = 0]; i < 1; [i = 1]; Last(x))"}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"4"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  // Committed apart from the first repetition, so that the change concerns repetition 3 alone. If
  // the formulas were tied to the first repetition, A and B would stay at 4 instead of becoming 4
  // + 5 = 9, and C would not become 5.
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"5", 3), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"A") + " " + Get(cursor, u"B") + " " + Get(cursor, u"C"), "9 9 5");
}

TEST_F(DBFunctionTest, WhatWasTypedIntoARepetitionStaysWhileAnotherOneIsEntered) {
  ASSERT_EQ(Define(u"Twice", u"x", u"x * 2"), 0);
  // The calculation is entered into the field and replaces what is there when a field it uses
  // changes, yet users can type over the result.
  constexpr std::uint32_t kEntered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  AddFields({{u"Parts", kDataNumber, 0, 0, nullptr, 3},
             {u"A", kDataNumber, kEntered, 0, u"Let(x = Parts; x * 2)", 3},
             {u"B", kDataNumber, kEntered, 0, u"Twice(Parts)", 3}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"4"), 0);
  // Typed after Parts has its first value, so the 7 replaces the calculated 4 * 2 = 8. The later
  // change of Parts in repetition 2 must calculate 5 * 2 = 10 there and leave the 7 alone.
  ASSERT_EQ(Put(cursor, transaction, u"A", u"7"), 0);
  ASSERT_EQ(Put(cursor, transaction, u"B", u"7"), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"5", 2), 0);
  EXPECT_EQ(Get(cursor, u"A") + " " + Get(cursor, u"A", 2), "7 10");
  EXPECT_EQ(Get(cursor, u"B") + " " + Get(cursor, u"B", 2), "7 10");
}

// Also where a formula reads its fields by their names, or asks for the number.
TEST_F(DBFunctionTest, StoredValuesHaveAllTheirRepetitions) {
  // None of these formulas gives away by a plain reference how many repetitions it reads: A has no
  // field at all, B and Typed name Parts in a text and as a trigger, C names it in a text only.
  AddFields({{u"Parts", kDataNumber, 0, 0, nullptr, 3},
             {u"A", kDataNumber, 0, 0, u"Get(CalculationRepetitionNumber)", 3},
             {u"B", kDataNumber, 0, 0, u"Evaluate(\"Parts * 2\"; Parts)", 3},
             {u"C", kDataNumber, 0, 0, u"GetField(\"Parts\") * 2", 3},
             {u"Typed", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Evaluate(\"Parts * 2\"; Parts)", 3}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  // Entered before Parts has any value, in a repetition of Parts that is never filled, so no later
  // step has a reason to replace it.
  ASSERT_EQ(Put(cursor, transaction, u"Typed", u"7", 2), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"4"), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Parts", u"5", 3), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  auto const getAll = [&](char16_t const* name) {
    return Get(cursor, name) + " " + Get(cursor, name, 2) + " " + Get(cursor, name, 3);
  };
  EXPECT_EQ(getAll(u"A"), "1 2 3");
  // Repetition 2 of Parts is empty and counts as 0 in a product: 4 * 2, 0 * 2 and 5 * 2.
  EXPECT_EQ(getAll(u"B"), "8 0 10");
  EXPECT_EQ(getAll(u"C"), "8 0 10");
  // Unlike the calculated fields above, this one keeps the typed 7 in repetition 2, and its third
  // repetition stays empty.
  EXPECT_EQ(getAll(u"Typed"), "8 7 ");
}

// Like those of a formula that has changed itself, for whoever has the file open.
TEST_F(DBFunctionTest, StoredValuesFollowTheFunctionsThatMakeThem) {
  ASSERT_EQ(Define(u"Rate", u"x", u"x * 2"), 0);
  ASSERT_EQ(Define(u"Fee", u"x", u"Rate(x) + 1"), 0);
  // The chain has several links: Cost calls Fee, which calls Rate, and More reads Cost. With x *
  // 2, Cost is 7.5 * 2 + 1 = 16, More is "16!" and Usual is 10 * 2 = 20. A change of Rate must
  // reach them all, including a global field that belongs to no record.
  AddFields({{u"Cost", kDataNumber, DBField::kIndexed, 0, u"Fee(Price)"},
             {u"More", kDataText, 0, 0, u"Cost & \"!\""},
             {u"Usual", kDataNumber, DBField::kGlobal, 0, u"Rate(10)"}});
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  auto const getAll = [&](DBFileUser& fileUser) {
    DBRecordCursor cursor(fileUser, orders);
    EXPECT_TRUE(cursor.GetNext());
    return Get(cursor, u"Cost") + " " + Get(cursor, u"More") + " " + Get(cursor, u"Usual");
  };
  // Both sessions process their notifications before anything is read, since either user may have
  // made the change that the other one has to learn of.
  auto const expectAll = [&](char const* values) {
    other.ProcessNotifications();
    session.ProcessNotifications();
    EXPECT_EQ(getAll(*file), values);
    EXPECT_EQ(getAll(*theirs), values);
  };
  expectAll("16 16! 20");
  ASSERT_EQ(Define(u"Rate", u"x", u"x * 4"), 0);
  expectAll("31 31! 40");
  ASSERT_EQ(Define(*theirs, u"Rate", u"x", u"x * 6"), 0);
  expectAll("46 46! 60");

  // Whoever works in a record would store what he has calculated before.
  {
    DBRecordCursor order(*theirs, orders);
    DBTransaction transaction;
    ASSERT_TRUE(order.GetNext());
    ASSERT_EQ(Put(order, transaction, u"Price", u"10"), 0);
    // Cost depends on Rate, and the other user has an uncommitted change in an order, so the
    // function cannot change now. No stored value uses Unused, so the same open record does not
    // hold that one up.
    EXPECT_EQ(Define(u"Rate", u"x", u"x * 8"), kErrorSchemaInUse);
    EXPECT_EQ(Define(u"Unused", u"x", u"x * 8"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  // The price of 10 was committed and the refused body left no trace: 10 * 6 + 1 = 61, while Usual
  // is still 10 * 6.
  expectAll("61 61! 60");
  {
    DBRecordCursor order(*file, orders);
    DBTransaction transaction;
    ASSERT_TRUE(order.GetNext());
    ASSERT_EQ(Put(order, transaction, u"Price", u"11"), 0);
    EXPECT_EQ(Define(*theirs, u"Rate", u"x", u"x * 8"), kErrorSchemaInUse);

    // Who keeps his edit commits it when the others are done.
    DBFunctionCatalog& functions = theirs->GetFunctionCatalog();
    HBKey<7> key;
    ASSERT_TRUE(functions.GetKeyByName(u"Rate", key, true));
    DBFunction rate(functions, key);
    ASSERT_EQ(rate.Open(), 0);
    ASSERT_EQ(rate.Set(u"Rate", u"x", Text(u"x * 3")), 0);
    // With false, a failed commit leaves the function open with its new body. The same object can
    // therefore commit again below without another Open and Set.
    EXPECT_EQ(rate.Commit(false), kErrorSchemaInUse);
    transaction.Abort();
    EXPECT_EQ(rate.Commit(false), 0);
  }
  // The price of 11 was aborted, so the calculation is 10 * 3 + 1 = 31.
  expectAll("31 31! 30");

  // Several at once.
  DBFunctionCatalog& catalog = theirs->GetFunctionCatalog();
  // While the catalog itself is open, the commits inside Define reach no further than its edit.
  // Both users go on seeing the old values until the catalog is committed, and then both functions
  // change together: 10 + 5 = 15.
  ASSERT_EQ(catalog.Open(), 0);
  ASSERT_EQ(Define(*theirs, u"Rate", u"x", u"x"), 0);
  ASSERT_EQ(Define(*theirs, u"Fee", u"x", u"Rate(x) + 5"), 0);
  expectAll("31 31! 30");
  ASSERT_EQ(catalog.Commit(), 0);
  expectAll("15 15! 10");
  HBKey<7> key;
  ASSERT_TRUE(catalog.GetKeyByName(u"Fee", key, true));
  // The catalog is no longer open, so this takes effect at once. Cost now calls a function that
  // does not exist and shows "?", More follows it, and Usual still has Rate.
  ASSERT_EQ(DBFunction(catalog, key).Delete(), 0);
  expectAll("? ?! 10");
}

// Nor does a record keep what came of an edit that was given up.
TEST_F(DBFunctionTest, StoredValuesFollowNoFunctionThatIsBeingEdited) {
  ASSERT_EQ(Define(u"Tax", u"x", u"x * 2"), 0);
  ASSERT_EQ(Define(u"Fee", u"x", u"x * 5"), 0);
  AddFields({{u"Duty", kDataNumber, 0, 0, u"Tax(Price) & Fee(Price)"}});
  DBRecordCursor order(*file, orders);
  ASSERT_TRUE(order.GetNext());
  // Changes the price and commits, which makes Duty calculate anew, and returns the result. Called
  // in the middle of an edit of the functions, it shows which bodies stored values are made with.
  auto const enter = [&](char16_t const* price) {
    DBTransaction transaction;
    EXPECT_EQ(Put(order, transaction, u"Price", price), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    return Get(order, u"Duty");
  };
  DBFunctionCatalog& functions = file->GetFunctionCatalog();
  HBKey<7> fee;
  ASSERT_TRUE(functions.GetKeyByName(u"Fee", fee, true));
  // The abandoned edit has to come first. It leaves Tax and Fee as they were for the second pass,
  // whereas the kept one deletes Fee for good.
  for (bool const isKept : {false, true}) {
    ASSERT_EQ(functions.Open(), 0);
    ASSERT_EQ(Define(u"Tax", u"x", u"x * 3"), 0);
    ASSERT_EQ(DBFunction(functions, fee).Delete(), 0);
    ASSERT_EQ(Define(u"New", u"x", u"x * 4"), 0);
    EXPECT_EQ(Evaluate(u"New(2)"), "8");  // which has no other body yet
    // Still the committed bodies, 10 * 2 and 10 * 5 joined, although the open edit has another Tax
    // and no Fee.
    EXPECT_EQ(enter(u"10"), "2050");
    if (isKept) {
      ASSERT_EQ(functions.Commit(), 0);
    } else {
      functions.Abort();
    }
    // Once kept, Tax gives 1 * 3 and the missing Fee "?". Once given up, the old bodies give 1 * 2
    // and 1 * 5.
    EXPECT_EQ(enter(u"1"), isKept ? "3?" : "25");
  }
}

// It shows the same text, whichever of them it calls.
TEST_F(DBFunctionTest, FormulasKeepTheirPlugInWhenAnotherOneHasAFunctionOfThatName) {
  QuadChar const first("Tst1");
  QuadChar const second("Tst2");
  // Both plug-ins register the same number, name and prototype, so nothing but the plug-in's code
  // and its callback tells the two functions apart.
  auto const add = [](QuadChar const& plugIn, DBExternalFunctions::Callback callback) {
    return DBExternalFunctions::RegisterExternalFunction(plugIn, 1, u"Rate", u"Rate ( x )", {}, 0, 1, 0,
                                                         callback);
  };
  EXPECT_EQ(add(first, nullptr), 0);  // as when it was disabled
  EXPECT_EQ(add(second,
                [](short, DBExpressionEnv const&, DBDataVect const&, DBData& result) -> short {
                  result.SetAsNumber(FixPt(2));
                  return 0;
                }),
            0);
  ASSERT_EQ(Define(u"Usual", u"x", u"Rate(x)"), 0);
  // The field is unstored, so getting it evaluates the formula anew and shows which plug-in
  // answers: 2 for the second, 1 for the first. Rate also stands without parentheses, since it can
  // be called without an argument.
  AddFields({{u"Cost", kDataText, DBField::kUnstored, 0, u"Rate(Price) & Rate & Usual(Price)"}});
  DBRecordCursor order(*file, orders);
  ASSERT_TRUE(order.GetNext());
  EXPECT_EQ(Get(order, u"Cost"), "222");
  EXPECT_EQ(add(first,
                [](short, DBExpressionEnv const&, DBDataVect const&, DBData& result) -> short {
                  result.SetAsNumber(FixPt(1));
                  return 0;
                }),
            0);
  // A formula entered now finds the first plug-in, which has a callback again. Formulas that were
  // bound to the second one must not move over with it.
  EXPECT_EQ(Evaluate(u"Rate(Price)"), "1");
  ASSERT_EQ(Define(u"Usual", u"x", u"Rate(x)"), 0);
  // The first pass enters the shown text unchanged, the second one with an addition. In both cases
  // the calls that were there before stay with the second plug-in, as do those of Usual, which was
  // set again above with the same body.
  for (char16_t const* const more : {u"", u" & \"!\""}) {
    ChangeField(u"Cost", [&](DBField& field) {
      Text text;
      HBSerialKey<5> context;
      EXPECT_EQ(field.GetCalculationText(DBField::kFieldFormula, context, text), 0);
      text.Append(unistring(more));
      EXPECT_EQ(field.SetCalculation(DBField::kFieldFormula, context, text), 0);
    });
  }
  EXPECT_EQ(Get(order, u"Cost"), "222!");
  // The registrations are not made through the file, so the test takes them back itself.
  for (QuadChar const& plugIn : {first, second})
    EXPECT_EQ(DBExternalFunctions::UnRegisterExternalFunction(plugIn, 1), 0);
}

// Such as a price that was agreed on another day.
TEST_F(DBFunctionTest, WhatWasEnteredStaysWhenFunctionsChange) {
  ASSERT_EQ(Define(u"VAT", u"x", u"x * 2"), 0);
  // Gross is calculated and follows VAT: 7.5 + 15 = 22.5 becomes 7.5 + 22.5 = 30. Billed is
  // entered from Gross, so a new VAT must not pass through Gross and overwrite the 20.
  AddFields({{u"Gross", kDataNumber, 0, 0, u"Price + VAT(Price)"},
             {u"Billed", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Gross"}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  ASSERT_EQ(Put(cursor, transaction, u"Billed", u"20"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(Define(u"VAT", u"x", u"x * 3"), 0);
  EXPECT_EQ(Get(cursor, u"Gross") + " " + Get(cursor, u"Billed"), "30 20");
}

// Formulas would call one of them, and whoever has made the other would not know why.
TEST_F(DBFunctionTest, OneOfTwoWhoChooseTheSameNameGetsIt) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBFunction mine(file->GetFunctionCatalog(), KUnknown);
  DBFunction second(theirs->GetFunctionCatalog(), KUnknown);
  ASSERT_EQ(mine.Create(), 0);
  // Neither function has a name yet, so both can be created. The conflict shows when the second
  // one commits.
  ASSERT_EQ(second.Create(), 0);
  ASSERT_EQ(mine.Set(u"Tax", u"x", Text(u"x / 5")), 0);
  ASSERT_EQ(second.Set(u"Tax", u"x", Text(u"x / 10")), 0);
  EXPECT_EQ(mine.Commit(), 0);
  // The edit stays open after the refusal, so another name is enough to commit the same function.
  EXPECT_EQ(second.Commit(false), kErrorNameInUse);
  ASSERT_EQ(second.Set(u"Duty", u"x", Text(u"x / 10")), 0);
  EXPECT_EQ(second.Commit(), 0);
  EXPECT_EQ(Evaluate(u"Tax(100) & Duty(100)"), "2010");

  // Nor may two that are changed with the whole catalog.
  ASSERT_EQ(file->GetFunctionCatalog().Open(), 0);
  DBFunction third(file->GetFunctionCatalog(), KUnknown);
  DBFunction fourth(file->GetFunctionCatalog(), KUnknown);
  for (DBFunction* const function : {&third, &fourth}) {
    ASSERT_EQ(function->Create(), 0);
    ASSERT_EQ(function->Set(u"Fee", u"x", Text(u"x / 20")), 0);
  }
  EXPECT_EQ(third.Commit(), 0);
  // Refused at the commit of the function, while the catalog is still open, and not first when the
  // catalog itself is committed.
  EXPECT_EQ(fourth.Commit(), kErrorNameInUse);
}

TEST_F(DBFunctionTest, ReadsFields) {
  // The order of the rows matters where variables are used: "$a" and "$$b" are read in a later row
  // than the Let that sets them. GetFieldName wants the field and not its value, so Evaluate and a
  // repetition in brackets must hand on the reference. A text that evaluates itself ends in error
  // 7 like an endless function.
  struct {
    char16_t const* formula;
    char const* value;
  } const cases[] = {
      {u"Let(t = Price * Quantity; If(t > 100; \"big\"; t))", "22.5"},
      {u"Orders::Customer & Left(Customer; 1)", "AnnA"},
      {u"${Price} + 1", "8.5"},
      {u"GetField(\"Pri\" & \"ce\")", "7.5"},
      {u"GetField(\"1 + 1\")", "? #102"},
      {u"GetField(\"\")", ""},
      {u"GetFieldName(Price)", "Orders::Price"},
      {u"GetFieldName(Evaluate(\"Price\"))", "Orders::Price"},
      {u"Evaluate(\"Price * 2\")", "15"},
      {u"\"a\rb\" & Evaluate(\"\\\"c¶d\\\"\")", "a bc d"},
      {u"IsValidExpression(\"Price +\") & IsValidExpression(\"Price\")", "01"},
      {u"Let([$a = 5; $a[2] = 6; $$b = Price]; $a & $a[2] & $$b)", "567.5"},
      {u"$a & \"-\" & $$b", "5-7.5"},
      {u"Price[1] + GetRepetition(Price; 1)", "15"},
      {u"Price[2]", "? #14"},
      {u"Extend(Price)", "7.5"},
      {u"GetFieldName(Price[1])", "Orders::Price"},
      {u"Let($f = \"Evaluate($f)\"; Evaluate($f))", "? #7"},
      {u"Prize", "? #102"},
      {u"Stock::Price", "? #106"},
  };
  for (auto const& c : cases) EXPECT_EQ(Evaluate(c.formula), c.value) << unistring(c.formula).ToUTF8();
}

// A record that is reached through another occurrence of its table is the same record, and one of a related
// table is not an empty one.
TEST_F(DBFunctionTest, ReadsFieldsThroughTheirOccurrence) {
  HBSerialKey<5> const first = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  // A second occurrence of the orders table. It can be used by a cursor once the schema, too, has
  // been committed.
  DBTableAlias alias(schema.GetTableAliasCatalog(), KUnknown);
  ASSERT_EQ(alias.Create(), 0);
  ASSERT_EQ(alias.SetName(u"Others"), 0);
  alias.SetBaseTableKey(orders);
  ASSERT_EQ(alias.Commit(), 0);
  HBSerialKey<5> const second(alias.GetKey());
  ASSERT_EQ(schema.Commit(), 0);

  DBRecordCursor cursor(*file, second);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Get(cursor, u"Total"), "22.5");
  // The context is the first occurrence while the cursor stands on the second. Both have the same
  // base table, so plain field names must find the cursor's record, and the cursor must keep its
  // own occurrence.
  DBExpressionEnv env(file.get(), first);
  env.SetCursors(&cursor, nullptr);
  DBData value;
  EXPECT_EQ(env.Evaluate(Text(u"Price & Customer"), value), 0);
  EXPECT_EQ(value.GetAsText().AsUnistring(), u"7.5Ann");
  EXPECT_EQ(cursor.GetTableAliasKey(), second);
  // Names the second occurrence explicitly by its keys. From the first one that is a related
  // table, even though the cursor stands on it, so the result is an error and "?" and not an empty
  // value.
  unistring const related =
      DBCalcScan::MakeFieldReferenceKeys(second, HBSerialKey<5>(FieldOf(cursor, u"Price").GetKey()));
  EXPECT_EQ(env.Evaluate(Text(related), value), 5);
  EXPECT_EQ(value.GetAsText().AsUnistring(), u"?");
}

// As its text is shown, entered again, a formula is the same: also where a name has become that of a
// variable.
TEST_F(DBFunctionTest, ShowsTheNamesOfToday) {
  ASSERT_EQ(Define(u"Rate", u"", u"3"), 0);
  AddFields(
      {{u"Sum", kDataNumber, 0, 0, u"Let(t = 2; Price * t) + Let([u = Price; u = u + Rate]; u * Rate)"}});
  auto const getText = [&](char16_t const* name) {
    DBRecordCursor cursor(*file, orders);
    Text text;
    HBSerialKey<5> context;
    EXPECT_EQ(FieldOf(cursor, name).GetCalculationText(DBField::kFieldFormula, context, text), 0);
    return text.AsUnistring();
  };
  auto const rename = [&](char16_t const* from, char16_t const* to) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    HBKey<7> key;
    ASSERT_TRUE(fields.GetKeyByName(from, key, true));
    DBField field(fields, key);
    ASSERT_EQ(field.Open(), 0);
    ASSERT_EQ(field.SetName(to), 0);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  };
  EXPECT_EQ(getText(u"Total"), u"Quantity * Price");
  // Taken before anything is renamed, to compare with the value of the text shown afterwards.
  std::string const value = Evaluate(u"Sum");
  rename(u"Price", u"T");
  HBKey<7> key;
  ASSERT_TRUE(file->GetFunctionCatalog().GetKeyByName(u"Rate", key, true));
  DBFunction rate(file->GetFunctionCatalog(), key);
  ASSERT_EQ(rate.Open(), 0);
  ASSERT_EQ(rate.SetName(u"u"), 0);
  ASSERT_EQ(rate.Commit(), 0);
  EXPECT_EQ(getText(u"Total"), u"Quantity * T");
  // Braces appear where a variable t would hide the field T, and not in the second Let, which has
  // no t. The function u is written with empty parentheses, which tell it from the variable u.
  EXPECT_EQ(getText(u"Sum"), u"Let(t = 2; ${T} * t) + Let([u = T; u = u + u()]; u * u())");
  EXPECT_EQ(Evaluate(getText(u"Sum")), value);
  EXPECT_EQ(Evaluate(u"Total"), "22.5");

  AddFields({{u"Twice", kDataNumber, 0, 0, u"Let(sales = 2; sales * Orders::Quantity)"}});
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  DBTableAlias table(schema.GetTableAliasCatalog(),
                     file->GetTableAliasCatalog().GetFirstTableAliasKey(orders));
  ASSERT_EQ(table.Open(), 0);
  ASSERT_EQ(table.SetName(u"Sales"), 0);
  ASSERT_EQ(table.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  // The occurrence now has the name of the variable, so it gets the braces. Entered again, the
  // text gives 2 * 3 = 6.
  EXPECT_EQ(getText(u"Twice"), u"Let(sales = 2; sales * ${Sales}::Quantity)");
  EXPECT_EQ(Evaluate(getText(u"Twice")), "6");

  AddFields({{u"Both", kDataNumber, 0, 0, u"Quantity and not Day"}});
  // Names with punctuation, next to operators that are words. The text must still be taken apart
  // correctly: a Quantity of 3 and a Day that counts as false give 1.
  rename(u"Quantity", u"No.");
  rename(u"Day", u"#");
  EXPECT_EQ(getText(u"Both"), u"No. And Not #");
  EXPECT_EQ(Evaluate(getText(u"Both")), "1");

  // Here the braces enclose a variable. When a field takes the same name afterwards, the text
  // entered again must still give the variable's 4 and not the price of 7.5.
  AddFields({{u"Four", kDataNumber, 0, 0, u"Let(net price = 4; ${net price})"}});
  rename(u"T", u"Net Price");
  EXPECT_EQ(Evaluate(getText(u"Four")), "4");
}

// Functions that come from another file together may get other names here, and call each other.
TEST_F(DBFunctionTest, TakesFunctionsUnderOtherNames) {
  DBFunctionCatalog& catalog = file->GetFunctionCatalog();
  ASSERT_EQ(Define(u"Twice", u"x", u"x & x"), 0);
  DBFunction twice(catalog, KUnknown);
  DBFunction quarter(catalog, KUnknown);
  ASSERT_EQ(twice.Create(), 0);
  ASSERT_EQ(quarter.Create(), 0);
  DBFunctionNameRemap remap;
  // Gives the new name and the key of the function before it has a body or a name of its own. That
  // is why the one that calls it can be set first.
  remap.Add(u"Twice", {u"Twice 2", twice.GetKey(), 1});
  ASSERT_EQ(quarter.Set(u"Four times", u"x", Text(u"Twice(Twice(x))"), &remap), 0);
  ASSERT_EQ(twice.Set(u"Twice 2", u"x", Text(u"2 * x"), &remap), 0);
  ASSERT_EQ(twice.Commit(), 0);
  ASSERT_EQ(quarter.Commit(), 0);
  // Four times calls the new function, 2 * (2 * 5) = 20, while a formula entered here still finds
  // the old Twice, which joins 5 and 5.
  EXPECT_EQ(Evaluate(u"Four times(5) & \" \" & Twice(5)"), "20 55");
  unistring body;
  EXPECT_EQ(quarter.GetBodyCalculation(body), 0);
  EXPECT_EQ(body, u"Twice 2(Twice 2(x))");
}

}  // namespace
}  // namespace Velmar
