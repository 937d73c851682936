/*
 * Gives a test a new file with a table of orders, and short ways to change its fields, write
 * records and read them back as text. SetUp creates the file and commits the table with its first
 * fields in one schema; the other methods rely on the file user and the table key that it leaves
 * in the members. A change of definitions goes through a DBSchema and is committed twice, first
 * the field, table or occurrence, then the schema. Records are written and read through a cursor,
 * with the fields looked up by name.
 */
#pragma once

#include "../files/Engine.h"
#include "DBCalcFormula.h"
#include "DBFieldCatalog.h"
#include "DBRecordCursor.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "vaultine/index/DBIndexes.h"
#include "vaultine/records/DBCursors.h"

namespace Velmar {

// A file with the orders of a shop, as an application makes and uses it.
class Shop : public ::testing::Test {
protected:
  explicit Shop(std::string const& folder = {}) : engine(folder) {}

  // What a field is besides its name and type.
  struct Field {
    char16_t const* name;
    DBDataType type;
    std::uint32_t options = 0;
    std::uint32_t validation = 0;
    char16_t const* formula = nullptr;  // of a calculation, or of what is entered
    std::uint16_t repetitions = 1;
    DBField::EntryVariable variable = DBField::kCreationDate;
  };

  void SetUp() override {
    InstallIndexes();
    InstallCursors();
    ASSERT_EQ(session.CreateFileUser(file, engine.GetPath()), 0);
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    // The key must be set before the fields are added, because AddFields asks the schema for the
    // catalog of this table.
    orders = AddTable(schema, u"Orders");
    AddFields(schema, {{u"Number", kDataNumber, DBField::kEnterSerial},
                       {u"Customer", kDataText},
                       {u"Day", kDataDate, 0, DBField::kMustBeDate},
                       {u"Quantity", kDataNumber},
                       {u"Price", kDataNumber},
                       {u"Total", kDataNumber, 0, 0, u"Quantity * Price"}});
    ASSERT_EQ(schema.Commit(), 0);
  }

  // Works in a schema that the caller has opened and will commit, so a table and its fields can
  // come with one commit. The table is begun with KUnknown, so its key is read only after it has
  // been created.
  static HBSerialKey<5> AddTable(DBSchema& schema, unistring const& name) {
    EXPECT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), KUnknown);
    EXPECT_EQ(table.Create(), 0);
    EXPECT_EQ(table.SetName(name), 0);
    EXPECT_EQ(table.Commit(), 0);
    return HBSerialKey<5>(table.GetKey());
  }
  HBSerialKey<5> AddTable(unistring const& name) const {
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    HBSerialKey<5> const table = AddTable(schema, name);
    EXPECT_EQ(schema.Commit(), 0);
    return table;
  }

  void AddFields(DBSchema& schema, std::vector<Field> const& fields) {
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    for (Field const& wanted : fields) {
      DBField field(catalog, KUnknown);
      ASSERT_EQ(field.Create(), 0);
      ASSERT_EQ(field.SetName(wanted.name), 0);
      // A formula alone makes a calculation; with kEnterCalculation it belongs to a data field,
      // which it fills. So Total, with options 0, becomes a kCalculation with a kFieldFormula,
      // while Customer, without a formula, is a data field.
      bool const isEntered = wanted.options & DBField::kEnterCalculation;
      field.SetFieldType(wanted.formula && !isEntered ? DBField::kCalculation : DBField::kDataField);
      field.SetDataType(wanted.type);
      field.SetMaxRepetitions(wanted.repetitions);
      field.SetEntryVariable(wanted.variable);
      field.SetOptions(wanted.options);
      field.SetValidationOptions(wanted.validation);
      if (wanted.formula) {
        ASSERT_EQ(field.SetCalculation(isEntered ? DBField::kEntryFormula : DBField::kFieldFormula, KUnknown,
                                       Text(unistring(wanted.formula))),
                  0);
      }
      // Committed one by one in the order of the list: when the formula of Total is set, Quantity
      // and Price have already been committed to the catalog.
      ASSERT_EQ(field.Commit(), 0);
    }
  }
  void AddFields(std::vector<Field> const& fields) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddFields(schema, fields);
    ASSERT_EQ(schema.Commit(), 0);
  }

  // Changes the definition of a field, by `change(field)`.
  template <class Change>
  void ChangeField(char16_t const* name, Change&& change) const {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    HBSerialKey<7> key;
    ASSERT_TRUE(catalog.GetKeyByName(name, key, true));
    DBField field(catalog, key);
    ASSERT_EQ(field.Open(), 0);
    // The change gets a field that is open and leaves both commits to this method. A name that is
    // not found ends the method before anything is changed.
    change(field);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  void CheckBy(char16_t const* name, char16_t const* formula) const {
    ChangeField(name, [&](DBField& field) {
      field.SetValidationOptions(DBField::kValidCalculation);
      // kAllowSelf lets the formula speak of the value being checked, as in "Length ( Self ) = 5".
      EXPECT_EQ(field.SetCalculation(DBField::kValidationFormula, KUnknown, Text(unistring(formula)),
                                     DBCalcFormula::kAllowSelf),
                0);
    });
  }

  // Another one of the orders' table.
  HBSerialKey<5> AddOccurrence(unistring const& name) {
    DBSchema schema(*file);
    DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
    EXPECT_EQ(aliases.Open(), 0);
    DBTableAlias made(aliases, KUnknown);
    EXPECT_EQ(made.Create(orders), 0);
    EXPECT_EQ(made.SetName(name), 0);
    EXPECT_EQ(made.Commit(), 0);
    EXPECT_EQ(schema.Commit(), 0);
    return HBSerialKey<5>(made.GetKey());
  }

  // A summary of all values of a field.
  void AddTotal(char16_t const* name, char16_t const* summed,
                std::uint8_t type = DBField::SummaryDef::kTotal) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    DBField total(catalog, KUnknown);
    ASSERT_EQ(total.Create(), 0);
    ASSERT_EQ(total.SetName(name), 0);
    total.SetFieldType(DBField::kSummary);
    total.SetDataType(kDataNumber);
    DBField::SummaryDef summary;
    summary.type = type;
    // The summed field is looked up by name, so it must have been added before.
    summary.field = {KUnknown, catalog.GetKeyByName(summed)};
    total.SetSummaryDef(summary);
    ASSERT_EQ(total.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }

  // For somebody else, beside the first one.
  std::shared_ptr<DBFileUser> OpenSecond(DBSession& other) {
    EXPECT_EQ(file->SetShareable(true), 0);
    std::shared_ptr<DBFileUser> second;
    EXPECT_EQ(other.OpenFileUser(second, engine.GetPath()), 0);
    return second;
  }
  void Reopen() {
    EXPECT_EQ(session.CloseFileUser(file), 0);
    // The table key stays as it is, since it belongs to the table in the file. Cursors have to be
    // made anew from the file user that is opened here.
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  }

  DBField FieldOf(DBRecordCursor const& cursor, char16_t const* name) const {
    DBFieldCatalog& catalog = cursor.GetTableProxy().GetFieldCatalog();
    HBSerialKey<7> key;
    catalog.GetKeyByName(name, key, true);
    return DBField(catalog, key);
  }
  // The text is turned into the type of the field by the file's locale. What SetAsText answers is
  // ignored, so a test can write "some" into a number field; the error returned is that of
  // PutData. Repetitions count from 1.
  DBError Put(DBRecordCursor& cursor, DBTransaction& transaction, char16_t const* name, unistring const& text,
              std::int16_t repetition = 1) const {
    DBField const field = FieldOf(cursor, name);
    DBData value;
    static_cast<void>(value.SetAsText(text, cursor.GetRecordFileUser().GetLocale(), field.GetDataType()));
    return cursor.PutData(transaction, value, DBFieldSpec(orders, field.GetKey(), repetition), field);
  }
  // The text of a value, or "#" and the error.
  std::string Get(DBRecordCursor const& cursor, char16_t const* name, std::int16_t repetition = 1) const {
    DBField const field = FieldOf(cursor, name);
    DBData value;
    DBError const error = cursor.GetData(value, DBFieldSpec(orders, field.GetKey(), repetition), field);
    // An error becomes text, so it shows up in a comparison and can't be taken for an empty value.
    return error != 0 ? "#" + std::to_string(error.GetCode()) : value.GetAsText().AsUnistring().ToUTF8();
  }
  // Number and Total are not written: the first is entered as a serial and the second calculated,
  // so 3 and 7 give 21.
  void AddOrder(unistring const& customer, unistring const& quantity, unistring const& price) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Customer", customer), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Quantity", quantity), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Price", price), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  // All orders as they are seen: "1 Ann 3 x 7 = 21"
  std::vector<std::string> GetOrders(DBFileUser& fileUser) const {
    std::vector<std::string> list;
    DBRecordCursor cursor(fileUser, orders);
    while (cursor.GetNext()) {
      list.push_back(Get(cursor, u"Number") + " " + Get(cursor, u"Customer") + " " +
                     Get(cursor, u"Quantity") + " x " + Get(cursor, u"Price") + " = " +
                     Get(cursor, u"Total"));
    }
    return list;
  }

  // The order of these members matters: they are destroyed from the last to the first, so this
  // hold on the file user goes before the session, and the session before the engine.
  Engine engine;
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  HBSerialKey<5> orders;
};

using Orders = std::vector<std::string>;

}  // namespace Velmar
