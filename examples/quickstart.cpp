// A shop keeps its customers and their orders in one file.
#include <cstdlib>
#include <filesystem>
#include <iostream>

#include "DBExpressionEnv.h"
#include "DBFieldCatalog.h"
#include "DBRecordCursor.h"
#include "DBRelation.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "VQL.h"
#include "VaultineController.h"

using namespace Velmar;
using Key = HBSerialKey<5>;  // of a table or a field

// Makes a file of customers and orders, enters three orders, closes and reopens the file, and
// reads them back in two ways: record by record with a formula, and with one SQL query. Tables,
// fields and the relation go in with one commit of the schema, the orders with one transaction
// after it. The key of the orders table outlives the block that made it and still serves once the
// file is open again. An error ends the program with status 1, so no step has to undo another.
void Try(DBError const& error) {
  if (error == 0) return;
  std::cerr << DBError::GetErrorDescriptionString(error).ToUTF8() << '\n';
  std::exit(1);
}

// Its first occurrence, by which relationships and formulas name it.
Key AddTable(DBSchema& schema, unistring const& name) {
  DBTable table(schema.GetTableCatalog(), KUnknown);
  Try(table.Create());
  Try(table.SetName(name));
  Try(table.Commit());
  Try(schema.GetFieldCatalog(table.GetKey()).Open());
  return schema.GetTableAliasCatalog().GetFirstTableAliasKey(table.GetKey());
}

// An empty formula makes a plain data field. Otherwise the field is calculated, and type is the
// type of its result.
Key AddField(DBFieldCatalog& fields, unistring const& name, DBDataType type, unistring const& formula = u"") {
  DBField field(fields, KUnknown);
  Try(field.Create());
  Try(field.SetName(name));
  field.SetFieldType(formula.empty() ? DBField::kDataField : DBField::kCalculation);
  field.SetDataType(type);
  if (!formula.empty()) Try(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(formula)));
  Try(field.Commit());
  return field.GetKey();
}

void Enter(DBTransaction& changes, DBRecordCursor& record, Key const& field, unistring const& typed) {
  DBData value;
  // The text is read as the file's language writes it, so "19.90" needs the English locale that
  // main gives to the file.
  Try(value.SetAsText(typed, record.GetRecordFileUser().GetLocale()));
  DBField const definition(record.GetTableProxy().GetFieldCatalog(), field);
  Try(record.PutData(changes, value, DBFieldSpec(record.GetTableAliasKey(), field), definition));
}

int main() {
  UniversalPath const path(
      unistring::FromUTF8((std::filesystem::temp_directory_path() / "Shop.jkd12").string()));
  // The result is dropped because on a first run there is no file to delete.
  static_cast<void>(path.Delete());  // the shop of this example is made anew each time
  VaultineController engine;
  engine.Start(true, 64 << 10, nullptr, false, false);  // with a cache of 64 MB
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  Try(session.CreateFileUser(file, path, Locale::kEnglish));  // where 19.90 is typed so, whoever runs this
  Key orders;
  {
    DBSchema schema(*file);  // all of it comes into the file together
    Try(schema.Open());
    Try(schema.GetTableCatalog().Open());
    Key const customers = AddTable(schema, u"Customers");
    orders = AddTable(schema, u"Orders");
    Key const name = AddField(schema.GetFieldCatalog(customers), u"Name", kDataText);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    Key const customer = AddField(fields, u"Customer", kDataText);
    Key const quantity = AddField(fields, u"Quantity", kDataNumber);
    Key const price = AddField(fields, u"Price", kDataNumber);
    AddField(fields, u"Total", kDataNumber, u"Quantity * Price");
    Try(schema.GetRelationCatalog().Open());
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    Try(relation.Create());
    Try(relation.SetTables(customers, orders));
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, name, customer));
    Try(relation.Commit());
    Try(schema.Commit());
    DBTransaction changes;  // the file gets all of them or none
    DBRecordCursor order(*file, orders);
    for (unistring const who : {u"Ada", u"Ben", u"Cleo"}) {
      Try(order.Create(changes));
      Enter(changes, order, customer, who);
      Enter(changes, order, quantity, u"3");
      Enter(changes, order, price, u"19.90");
    }
    // The cursor still stands on Cleo's order, so this replaces her 3 before anything is
    // committed: 12 * 19.90 makes 238.80, where Ada and Ben have 3 * 19.90 = 59.70.
    Enter(changes, order, quantity, u"12");  // the total of the last one follows
    Try(changes.Commit());
  }
  // Schema, transaction and cursor ended with the block above, before the file they work on is
  // closed.
  Try(session.CloseFileUser(file));
  Try(session.OpenFileUser(file, path));
  DBRecordCursor order(*file, orders);
  DBExpressionEnv formulas(file.get(), orders);
  formulas.SetCursors(&order, nullptr);
  // GetNext moves the cursor that the formula reads through, the body calculates the line for that
  // record, and the last part of the loop prints it.
  for (DBData line; order.GetNext(); std::cout << line.GetAsText().AsUnistring().ToUTF8() << '\n') {
    Try(formulas.Evaluate(Text(u"Customer & \"\t\" & Quantity & \" x \" & Price & \" = \" & Total"), line));
  }
  DBDataVect parameters;
  DBData least;
  // Takes the place of the question mark in the query. Of the sums 59.70, 59.70 and 238.80, Cleo's
  // alone is above 100.
  least.SetAsNumber(FixPt(100));
  parameters.PushBack(least);
  DBData totals;
  Try(VQL::ExecuteFileSQLTextResult(
      &formulas, Text(u"SELECT Customer, SUM(Total) FROM Orders GROUP BY Customer HAVING SUM(Total) > ?"),
      Text(), parameters, totals, u'\t', u'\n'));
  std::cout << totals.GetAsText().AsUnistring().ToUTF8() << '\n';
}
