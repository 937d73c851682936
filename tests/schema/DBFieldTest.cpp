/*
 * Checks how the fields of a table behave while a schema is edited and after it is stored: their
 * names, order, copies, dependencies, references, formulas and summaries. A test changes fields
 * through the catalog that SetUp opens in an edit of the schema, and these changes reach user when
 * the edit is committed. What is stored is therefore read through user, in some tests after the
 * file has been reopened. Helpers return error codes, so that a test can expect a refusal as well
 * as a success.
 */
#include <functional>

#include "DBCalcParse.h"
#include "SchemaTest.h"
#include "vaultine/schema/DBDepend.h"

namespace Velmar {
namespace {

class DBFieldTest : public SchemaTest {
protected:
  void SetUp() override {
    SchemaTest::SetUp();
    schema.emplace(*user);
    table = AddTable(*schema, u"Items");
    fields = &schema->GetFieldCatalog(table);
    // A fatal failure in SetUp keeps the test body from running, so tests may use fields without
    // checking it.
    ASSERT_EQ(fields->Open(), 0);
  }
  // The edit was made on *user and has to end before the base class reopens the file. Afterwards
  // schema is empty and fields points to a catalog that is gone: Rename and Find must not be
  // called until both are set again, as KeepsTheOrderThatUsersGive does.
  void Reopen() {
    schema.reset();
    SchemaTest::Reopen();
  }
  // There are two results here. That of SetName is carried out of the lambda and returned, while
  // that of Change must be 0 even if the name was refused.
  DBError Rename(HBSerialKey<5> const& key, unistring const& name) {
    DBError result;
    EXPECT_EQ(Change<DBField>(*fields, key, [&](DBField& field) { result = field.SetName(name); }), 0);
    return result;
  }
  // Gives KUnknown if no field has this name.
  HBSerialKey<5> Find(unistring const& name) { return HBSerialKey<5>(fields->GetKeyByName(name)); }

  std::optional<DBSchema> schema;
  HBSerialKey<5> table;
  DBFieldCatalog* fields = nullptr;
};

TEST_F(DBFieldTest, NamesAreUniqueWhateverTheirCase) {
  HBSerialKey<5> const other = AddField(*schema, table, u"Spare", {});
  // The second name differs from the first in case alone, the third in more than that: an accent
  // counts, so Große is not Größe. 価格 has no case and stands for itself. 𐐀𐐁 takes two char16_t per
  // letter, so comparing unit by unit would not find its small letters.
  struct {
    char16_t const* name;
    char16_t const* same;
    char16_t const* different;
  } const cases[] = {
      {u"Total", u"TOTAL", u"Total2"}, {u"Größe", u"GRÖẞE", u"Große"}, {u"Цена", u"цЕНА", u"Цены"},
      {u"Τιμή", u"ΤΙΜΉ", u"Τιμές"},    {u"価格", u"価格", u"価値"},    {u"𐐀𐐁", u"𐐨𐐩", u"𐐀"},
      {u"Élan", u"éLAN", u"Elam"},
  };
  for (auto const& [name, same, different] : cases) {
    SCOPED_TRACE(unistring(name).ToUTF8());
    HBSerialKey<5> const key = AddField(*schema, table, name, {});
    EXPECT_EQ(Find(same), key);
    EXPECT_EQ(Find(different), KUnknown);
    // 12 is the answer for a name that another field has.
    EXPECT_EQ(Rename(other, same), 12);
    EXPECT_EQ(Rename(key, same), 0);  // it may change its own
    EXPECT_EQ(DBField(*fields, key).GetName(), same);
    EXPECT_EQ(Rename(key, u"Former"), 0);
    EXPECT_EQ(Find(name), KUnknown);
    // The old name is free as soon as its owner is called Former. The next two lines restore the
    // start for the next case: without them Spare would be missing and Former would be taken.
    EXPECT_EQ(Rename(other, name), 0);
    EXPECT_EQ(Rename(other, u"Spare"), 0);
    EXPECT_EQ(DBField(*fields, key).Delete(), 0);
  }
}

TEST_F(DBFieldTest, NamesAreCheckedBeforeTheyAreStored) {
  HBSerialKey<5> const key = AddField(*schema, table, u"Name", {});
  // An error does not tell whether the name was stored: 11 refuses it, 8200 stores it all the
  // same. 100 characters are the most that is accepted. With 101 and a space at the end both codes
  // could apply, and the refusal wins.
  struct {
    unistring name;
    int error;
    bool isStored;
  } const cases[] = {
      {u"", 11, false},
      {u"a\tb", 11, false},
      {unistring(100, u'x'), 0, true},
      {unistring(101, u'x'), 11, false},
      {unistring(101, u'x') + u" ", 11, false},
      {u"Unit ", 8200, true},
      {u"a+b", 8200, true},
      {u"Unit Price", 0, true},
  };
  for (auto const& [name, error, isStored] : cases) {
    SCOPED_TRACE(name.ToUTF8());
    // Back to a known name, so that a refused one can be seen to leave it alone and no case
    // depends on the one before.
    ASSERT_EQ(Rename(key, u"Name"), 0);
    EXPECT_EQ(Rename(key, name), error);
    EXPECT_EQ(DBField(*fields, key).GetName(), isStored ? name : unistring(u"Name"));
  }
}

TEST_F(DBFieldTest, KeepsTheOrderThatUsersGive) {
  for (char16_t const* const name : {u"D", u"C", u"B", u"A"}) AddField(*schema, table, name, {});
  AddField(*schema, table, u"Sum", {kDataNumber, u"1"});
  AddField(*schema, table, u"Day", {kDataDate});
  // Positions count from 1, and a shift beyond the end stops there: C, the second of six, becomes
  // the last.
  fields->ShiftItemPosition(2, 10);
  EXPECT_EQ(Names(*fields, DBCatalog::kByCustomOrder), "D, B, A, Sum, Day, C");
  // Sum goes from the fourth place to the second.
  fields->ShiftItemPosition(4, -2);
  EXPECT_EQ(Names(*fields, DBCatalog::kByCustomOrder), "D, Sum, B, A, Day, C");
  DBMemberTypedIterator<DBField> seen(*fields, DBCatalog::kByCustomOrder);
  // D stays first, as nothing is before it, then goes to 2, to 3 and, with a shift past the front,
  // back to 1. The order comes out unchanged only because an index means the place in the order
  // that the previous shift left.
  for (auto const& [index, shift] : {std::pair(1u, -1), {1u, 1}, {2u, 1}, {3u, -5}})
    fields->ShiftItemPosition(seen, index, shift);
  EXPECT_EQ(Names(*fields, DBCatalog::kByCustomOrder), "D, Sum, B, A, Day, C");
  EXPECT_EQ(DBField(*fields, Find(u"B")).Delete(), 0);
  // A new field goes to the end of the custom order.
  AddField(*schema, table, u"E", {});
  ASSERT_EQ(schema->Commit(), 0);
  Reopen();
  DBFieldCatalog& stored = user->GetTableProxy(table).GetFieldCatalog();
  EXPECT_EQ(Names(stored, DBCatalog::kByCustomOrder), "D, Sum, A, Day, C, E");
  EXPECT_EQ(Names(stored, DBCatalog::kByKey), "D, C, A, Sum, Day, E");
  EXPECT_EQ(Names(stored, DBCatalog::kByName), "A, C, D, Day, E, Sum");
  EXPECT_EQ(Names(stored, DBCatalog::kByType), "A, C, D, E, Day, Sum");

  schema.emplace(*user);
  fields = &schema->GetFieldCatalog(table);
  ASSERT_EQ(fields->Open(), 0);
  DBMemberTypedIterator<DBField> byType(*fields, DBCatalog::kByType);
  // With true the iterator is taken backwards: A, C, D, E, Day, Sum by type becomes Sum, Day, E,
  // D, C, A as the custom order.
  fields->RebuildOrdering(byType, true);
  EXPECT_TRUE(schema->IsDirty()) << "or else nobody would store it";
  ASSERT_EQ(schema->Commit(), 0);
  Reopen();
  EXPECT_EQ(Names(user->GetTableProxy(table).GetFieldCatalog(), DBCatalog::kByCustomOrder),
            "Sum, Day, E, D, C, A");
}

TEST_F(DBFieldTest, DuplicateIsAFieldOfItsOwn) {
  HBSerialKey<5> const price = AddField(*schema, table, u"Price", {kDataNumber});
  HBSerialKey<5> const tax = AddField(*schema, table, u"Tax", {kDataNumber, u"Price/5"});
  DBField copy(*fields, KUnknown);
  ASSERT_EQ(copy.Duplicate(DBField(*fields, tax)), 0);
  // The original still has its name, and case makes no difference here either.
  EXPECT_EQ(copy.SetName(u"TAX"), 12);
  ASSERT_EQ(copy.SetName(u"Tax 2"), 0);
  ASSERT_EQ(copy.Commit(), 0);
  // The copy has a formula of its own, so its original can go, but Price is still in use.
  EXPECT_EQ(DBField(*fields, tax).Delete(), 0);
  EXPECT_EQ(DBField(*fields, price).Delete(), 13);  // the copy uses it too
}

// It goes on with the numbers of its original, and what is typed there means the same in another language.
TEST_F(DBFieldTest, DuplicateMeansTheSameInAnotherFile) {
  std::shared_ptr<DBFileUser> shop;
  ASSERT_EQ(session.CreateFileUser(shop, engine.GetPath("Office.jkd12"), Locale::kEnglish), 0);
  HBSerialKey<5> items;
  HBSerialKey<5> rate;
  {
    DBSchema edit(*shop);
    ASSERT_EQ(edit.Open(), 0);
    items = AddTable(edit, u"Items");
    rate = AddField(edit, items, u"Rate", {kDataNumber, nullptr, DBField::kEnterSerial});
    EXPECT_EQ(Change<DBField>(edit.GetFieldCatalog(items), rate,
                              [](DBField& field) {
                                EXPECT_EQ(field.SetNextSerialValue(u"7"), 0);
                                field.SetEntryConstant(u"1.5");
                                // Constants are written as the language of the file has it. The
                                // German copy below must show the same values with comma and point
                                // exchanged.
                                field.SetValidRangeValues(u"0.5", u"1,200.5");
                              }),
              0);
    ASSERT_EQ(edit.Commit(), 0);
  }
  ASSERT_EQ(shop->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath("Office.jkd12")), 0);
  DBField const original(*theirs, items, rate);
  // Read here before the other session takes a number, so that theirs has already seen the field
  // when its next number was still 7.
  EXPECT_EQ(original.GetName(), u"Rate");
  unistring number;
  // This uses up 7 in the first session. The copy must go on with 8, not with the 7 that was there
  // when the original was first read.
  ASSERT_EQ(DBField(*shop, items, rate).GenerateSerialValue(number), 0);

  std::shared_ptr<DBFileUser> laden;
  ASSERT_EQ(other.CreateFileUser(laden, engine.GetPath("Laden.jkd12"), Locale::kGerman), 0);
  DBSchema edit(*laden);
  ASSERT_EQ(edit.Open(), 0);
  DBFieldCatalog& copies = edit.GetFieldCatalog(AddTable(edit, u"Items"));
  ASSERT_EQ(copies.Open(), 0);
  DBField copy(copies, KUnknown);
  ASSERT_EQ(copy.Duplicate(original), 0);
  EXPECT_EQ(copy.GetNextSerialValue(), u"8");
  EXPECT_EQ(copy.GetEntryConstant(), u"1,5");
  EXPECT_EQ(copy.GetValidRangeMinValue(), u"0,5");
  EXPECT_EQ(copy.GetValidRangeMaxValue(), u"1.200,5");
  EXPECT_EQ(copy.Commit(), 0);

  // In another table, too, whether or not the same edit has its original open.
  DBSchema own(*theirs);
  DBFieldCatalog& archived = own.GetFieldCatalog(AddTable(own, u"Archive"));
  ASSERT_EQ(archived.Open(), 0);
  // A number is used up in both rounds, 8 in the first and 9 in the second, so the copies are to
  // go on with 9 and 10. In the second round the edit also has the catalog of the original open,
  // which must not hide the newer number.
  for (bool const isOpen : {false, true}) {
    ASSERT_EQ(DBField(*shop, items, rate).GenerateSerialValue(number), 0);
    ASSERT_EQ(isOpen ? own.GetFieldCatalog(items).Open() : 0, 0);
    DBField another(archived, KUnknown);
    ASSERT_EQ(another.Duplicate(original), 0);
    EXPECT_EQ(another.GetNextSerialValue(), isOpen ? u"10" : u"9");
    // Drops the copy, so that the second round starts without it.
    another.Abort();
  }
}

// What is evaluated again when fields change, in the order of evaluation.
TEST_F(DBFieldTest, KnowsWhatFollowsFromAChange) {
  // Tax comes first and gets a constant, because Total does not exist yet. Once it is defined as
  // Total/5 it must be evaluated after a field that was created later, so the order of creation
  // would be wrong.
  HBSerialKey<5> const tax = AddField(*schema, table, u"Tax", {kDataNumber, u"1"});
  HBSerialKey<5> const quantity = AddField(*schema, table, u"Quantity", {kDataNumber});
  HBSerialKey<5> const price = AddField(*schema, table, u"Price", {kDataNumber});
  AddField(*schema, table, u"Rate", {kDataNumber, nullptr, DBField::kGlobal});
  HBSerialKey<5> const total = AddField(*schema, table, u"Total", {kDataNumber, u"Quantity*Price"});
  AddField(*schema, table, u"Dollars", {kDataNumber, u"Total*Rate"});
  // Stores the new formula at once, because follow reads the catalog of user and not that of the
  // edit. Then the catalog is opened again for the next change.
  auto const define = [&](HBSerialKey<5> const& key, char16_t const* formula) {
    EXPECT_EQ(Change<DBField>(*fields, key,
                              [&](DBField& field) {
                                EXPECT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown,
                                                               Text(unistring(formula))),
                                          0);
                              }),
              0);
    EXPECT_EQ(schema->Commit(), 0);
    EXPECT_EQ(fields->Open(), 0);
  };
  // The map is sorted by place, so walking through it gives the names in the order of evaluation.
  // It needs neither schema nor fields and therefore works after Reopen too.
  auto const follow = [&](std::vector<HBSerialKey<5>> const& changed, bool includeUnstored) {
    DBFieldCatalog& stored = user->GetTableProxy(table).GetFieldCatalog();
    std::map<HBSerialKey<7>, DBDepend::DBTriggerRec> triggers;
    std::string names;
    bool const found = DBDepend::ExpandDependencyList(stored, changed, includeUnstored, triggers);
    // The result must be true exactly when something was found.
    EXPECT_NE(found, triggers.empty());
    for (auto const& [place, trigger] : triggers)
      names += DBField(stored, trigger.field).GetName().ToUTF8() + " ";
    return names;
  };
  define(tax, u"Total/5");
  EXPECT_EQ(follow({price}, false), "Total Tax ");
  // Price and Quantity both lead to Total, which is listed once all the same. Dollars comes in
  // because unstored fields are asked for.
  EXPECT_EQ(follow({price, quantity}, true), "Total Tax Dollars ");
  // Nobody set this option: Dollars has it because its formula uses the global field Rate. Total
  // uses ordinary fields and is stored.
  EXPECT_TRUE(DBField(*user, table, Find(u"Dollars")).HasOptions(DBField::kUnstored));
  EXPECT_FALSE(DBField(*user, table, total).HasOptions(DBField::kUnstored));

  define(tax, u"Quantity/5");
  // Tax no longer depends on Total, so a new price must not reach it. An entry left over from the
  // old formula would show here.
  EXPECT_EQ(follow({price}, false), "Total ");
  EXPECT_EQ(follow({quantity}, false), "Tax Total ");
  // Total is still Quantity*Price. After the next define nothing uses Price, and it can be
  // deleted.
  EXPECT_EQ(DBField(*fields, price).Delete(), 13);
  define(total, u"Quantity");
  EXPECT_EQ(DBField(*fields, price).Delete(), 0);
  // A validation counts as a use as well: when Dollars is gone, this alone keeps Rate from being
  // deleted.
  ASSERT_EQ(Change<DBField>(*fields, quantity,
                            [](DBField& field) {
                              EXPECT_EQ(field.SetCalculation(DBField::kValidationFormula, KUnknown,
                                                             Text(unistring(u"Rate>0"))),
                                        0);
                              field.SetValidationOptions(DBField::kValidCalculation);
                            }),
            0);
  EXPECT_EQ(DBField(*fields, Find(u"Dollars")).Delete(), 0);
  EXPECT_EQ(DBField(*fields, Find(u"Rate")).Delete(), 13);
  ASSERT_EQ(schema->Commit(), 0);
  Reopen();
  // Dollars is missing although unstored fields are included, since its deletion was stored. The
  // validation of Quantity does not make it follow itself.
  EXPECT_EQ(follow({quantity}, true), "Tax Total ");
}

TEST_F(DBFieldTest, ReferencesAreWrittenAndRead) {
  HBSerialKey<5> const amount = AddField(*schema, table, u"Amount", {kDataNumber});
  HBSerialKey<5> const total = AddField(*schema, table, u"Net Total", {kDataNumber});
  HBSerialKey<5> const odd = AddField(*schema, table, u"Odd", {});
  ASSERT_EQ(Rename(odd, u"a::b"), 8200);
  HBSerialKey<5> const lines = AddAlias(*schema, table, u"Lines");
  ASSERT_EQ(schema->Commit(), 0);
  // A number may stand in [] or () and is written in []. One that is negative, unreadable or not
  // closed is dropped, and 65537 is cut to 32767, where 16 bits would have made it 1. ${} is kept
  // for a::b, which would otherwise be read as a table and a field, but not for Net Total. 102
  // means that the field is unknown, 106 that its table is.
  struct {
    char16_t const* text;
    DBFieldSpec field;
    int error;
    char16_t const* written;
  } const cases[] = {
      {u"Amount", {table, amount}, 0, u"Amount"},
      {u"lines::AMOUNT[3]", {lines, amount, 3}, 0, u"Lines::Amount[3]"},
      {u"${Lines}::${Net Total}(2)", {lines, total, 2}, 0, u"Lines::Net Total[2]"},
      {u"${a::b}", {table, odd}, 0, u"${a::b}"},
      {u"Amount[-4]", {table, amount}, 0, u"Amount"},
      {u"Amount[65537]", {table, amount, 32767}, 0, u"Amount[32767]"},
      {u"Amount[x]", {table, amount}, 0, u"Amount"},
      {u"Amount[2", {table, amount}, 0, u"Amount"},
      {u"", {table, KUnknown}, 102, u""},
      {u"Tax", {table, KUnknown}, 102, u""},
      {u"Lines::", {lines, KUnknown}, 102, u""},
      {u"Others::Amount", {KUnknown, KUnknown}, 106, u""},
  };
  for (auto const& [text, field, error, written] : cases) {
    SCOPED_TRACE(unistring(text).ToUTF8());
    DBFieldSpec read;
    EXPECT_EQ(read.Set(*user, text, table), error);
    // Also compared after an error: the table stays set if it was found, even if the field was
    // not.
    EXPECT_TRUE(read == field);
    EXPECT_EQ(read.GetName(*user, DBFieldSpec::kAsInFormulas), written);
  }
  std::vector<DBFieldSpec> list{{lines, total}, {table, total}, {lines, amount}, {table, amount}};
  SortFieldSpecList(list, *user, table, user->GetLocale());
  // The table decides first and the name second, so Net Total of Items comes before Amount of
  // Lines.
  EXPECT_EQ(list,
            (std::vector<DBFieldSpec>{{table, amount}, {table, total}, {lines, amount}, {lines, total}}));
}

// Somebody does so just before the second one is looked for.
TEST_F(DBFieldTest, FormulasFollowExchangedNamesAsAWhole) {
  HBSerialKey<5> const a = AddField(*schema, table, u"A", {});
  HBSerialKey<5> const b = AddField(*schema, table, u"B", {});
  ASSERT_EQ(schema->Commit(), 0);
  struct Exchange final : DBTableFieldNameRemap {
    explicit Exchange(std::function<void()> run) : run(std::move(run)) {}
    void RemapTableName(unistring&) const override {}
    void RemapFieldName(HBSerialKey<5> const&, unistring& name) const override {
      // The parser calls this for a name before it looks for it. run is emptied before it is
      // called, so the exchange happens once, even if the parser then starts again. It is mutable
      // because this method is const.
      if (name == u"B" && run) std::exchange(run, nullptr)();
    }
    mutable std::function<void()> run;
  } const exchange([&] {
    // Names must be unique at each step, so A makes way as C until B has taken its name.
    EXPECT_EQ(Rename(a, u"C"), 0);
    EXPECT_EQ(Rename(b, u"A"), 0);
    EXPECT_EQ(Rename(a, u"B"), 0);
    EXPECT_EQ(schema->Commit(), 0);
  });
  DBCalcParse parser(user->GetLocale(), &user->GetTableAliasCatalog());
  parser.SetTableFieldNameRemap(&exchange);
  DBCalc::Ptr tree;
  BufferSwapOStream tokens;
  ASSERT_EQ(parser.DoParse(tree, Text(unistring(u"A & B")), table, nullptr, &tokens), 0);
  std::vector<HBSerialKey<5>> found;
  tree->ForEach([&](DBCalc const& node) {
    if (node.GetOpcode() == DBCalc::kDBFieldOp)
      found.push_back(node.Get<DBCalc::FieldReference>().field.GetFieldKey());
    return true;
  });
  // Both names are looked up as they are after the exchange: A is now b and B is a. If A had kept
  // its first result, a would be found twice.
  EXPECT_EQ(found, (std::vector{b, a}));
  Text text;
  BufferSwapIStream stored(tokens.GetBytes().data(), tokens.GetBytes().size());
  // The stored tokens must agree with the tree: with mixed results they would not give the same
  // text back.
  EXPECT_EQ(parser.UnTokenize(text, stored), 0);
  EXPECT_EQ(text.AsUnistring(), u"A & B");
}

TEST_F(DBFieldTest, FormulasWorkWithoutTheirText) {
  HBSerialKey<5> const total = AddField(*schema, table, u"Total", {kDataNumber, u"7*6"});
  // Nothing is committed here in between, yet user has the field afterwards.
  ASSERT_EQ(schema->StripAllCalculationText(), 0);
  DBField const field(*user, table, total);
  HBSerialKey<5> context;
  Text formula;
  // A missing text is no error, it is just empty.
  EXPECT_EQ(field.GetCalculationText(DBField::kFieldFormula, context, formula), 0);
  EXPECT_TRUE(formula.IsEmpty());
  DBData value;
  // The code is still there. It needs no context, as 7*6 uses no field.
  EXPECT_EQ(field.GetCalculationCode(DBField::kFieldFormula)
                ->Solve(value, nullptr, nullptr, nullptr, nullptr, nullptr),
            0);
  EXPECT_EQ(value.GetAsText().AsUnistring(), u"42");
}

// Names among those that are taken, and what is made of them.
TEST_F(DBFieldTest, MakesNamesThatNobodyHas) {
  std::set<unistring> taken{u"Table",  u"Table 2", u"Table 9",   u"My Table",
                            u"Item 0", u"Copy",    u"Copy Copy", u"Long name"};
  // The first free number is taken: Table becomes Table 3, although Table 9 exists. A number at
  // the end is counted on, so Table 9 gives Table 10, but 0 is not, which gives Item 0 2. A copy
  // gets Copy first and then a number without a space. When truncating, a taken name of full
  // length loses its end instead.
  struct {
    char16_t const* wanted;
    bool asCopy;
    bool truncates;
    char16_t const* made;
  } const cases[] = {
      {u"New", false, false, u"New"},          {u"Table", false, false, u"Table 3"},
      {u"Table 9", false, false, u"Table 10"}, {u"My Table", false, false, u"My Table 2"},
      {u"Item 0", false, false, u"Item 0 2"},  {u"Copy", true, false, u"Copy Copy2"},
      {u"Table", true, false, u"Table Copy"},  {u"Long name", false, true, u"Long nam"},
  };
  for (auto const& [wanted, asCopy, truncates, made] : cases) {
    SCOPED_TRACE(unistring(wanted).ToUTF8());
    unistring name = wanted;
    // 9 is just the length of Long name, so nothing can be appended to it.
    DBCatalogUniqueDisplayName(truncates ? 9 : 100, taken).MakeName(name, asCopy, truncates);
    EXPECT_EQ(name, made);
  }
  // Two hard cases: 96 characters leave room for a space and three digits, just enough to count
  // from 2 to 300, and the 20 digits of the photo are too large for a 64-bit number.
  for (unistring const& usual : {unistring(96, u'x'), unistring(u"Photo 20240517130512123456")}) {
    for (taken = {usual}; taken.size() < 300;) {
      unistring name = usual;
      DBCatalogUniqueDisplayName(100, taken).MakeName(name, false, false);
      // Stops at the first name given twice. Otherwise the set would not grow and the loop would
      // not end.
      ASSERT_TRUE(taken.insert(name).second);
    }
  }
}

TEST_F(DBFieldTest, SummariesFollowTheirFields) {
  HBSerialKey<5> const day = AddField(*schema, table, u"Day", {kDataDate});
  DBField last(*fields, KUnknown);
  ASSERT_EQ(last.Create(), 0);
  ASSERT_EQ(last.SetName(u"Last"), 0);
  last.SetFieldType(DBField::kSummary);
  DBField::SummaryDef summary;
  summary.type = DBField::SummaryDef::kMaximum;
  summary.field.SetFieldKey(last.GetKey());
  last.SetSummaryDef(summary);
  // Create has already given it a key, so it can name itself as its source, which is refused. It
  // stays open and can be corrected.
  EXPECT_EQ(last.Commit(false), 408);
  summary.field.SetFieldKey(day);
  last.SetSummaryDef(summary);
  ASSERT_EQ(last.Commit(), 0);
  EXPECT_EQ(last.GetDataType(), kDataDate);
  EXPECT_EQ(DBField(*fields, day).Delete(), 13);

  ASSERT_EQ(Change<DBField>(*fields, day, [](DBField& field) { field.SetDataType(kDataNumber); }), 0);
  EXPECT_EQ(DBField(*fields, last.GetKey()).GetDataType(), kDataNumber);
  // Here the code does mean a refusal, unlike 8200 for names: Last shows a maximum of this field,
  // and Day remains a number.
  EXPECT_EQ(Change<DBField>(*fields, day, [](DBField& field) { field.SetDataType(kDataText); }), 8208);
  EXPECT_EQ(DBField(*fields, day).GetDataType(), kDataNumber);

  DBField changed(*fields, day);
  ASSERT_EQ(changed.Open(), 0);
  changed.SetDataType(kDataTime);
  ASSERT_EQ(changed.SetName(u"Hour"), 0);
  // Takes the name after SetName has accepted it, so that the conflict shows up at Commit.
  AddField(*schema, table, u"Hour", {});
  EXPECT_EQ(changed.Commit(), 12);
  // The new type must not have been passed on to the summary when the commit failed.
  EXPECT_EQ(DBField(*fields, last.GetKey()).GetDataType(), kDataNumber);

  // Also while somebody has them open, unless he gives them another field.
  HBSerialKey<5> const hour = AddField(*schema, table, u"From", {kDataTime});
  ASSERT_EQ(last.Open(), 0);
  ASSERT_EQ(last.SetName(u"Latest"), 0);
  ASSERT_EQ(Change<DBField>(*fields, day, [](DBField& field) { field.SetDataType(kDataDate); }), 0);
  // The open summary takes over the type at once, and its new name is not lost by that.
  EXPECT_EQ(last.GetDataType(), kDataDate);
  ASSERT_EQ(last.Commit(), 0);
  EXPECT_EQ(last.GetName(), u"Latest");
  ASSERT_EQ(last.Open(), 0);
  summary.field.SetFieldKey(hour);
  last.SetSummaryDef(summary);
  ASSERT_EQ(Change<DBField>(*fields, day, [](DBField& field) { field.SetDataType(kDataNumber); }), 0);
  // It now refers to From, so the change of Day does not concern what is open.
  EXPECT_EQ(last.GetDataType(), kDataTime);
  last.Abort();
  // Abort brings back the summary of Day, including the type that Day got in the meantime.
  EXPECT_EQ(last.GetDataType(), kDataNumber);
}

}  // namespace
}  // namespace Velmar
