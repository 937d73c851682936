// A shop keeps its customers and their orders in one file.
#include <cstdlib>
#include <iomanip>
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
#include "VaultineController.h"

using namespace Velmar;

// Ends the program with the engine's own words when something is refused.
void Try(DBError const& error) {
  if (error == 0) return;
  std::cerr << error.GetErrorString().ToUTF8() << '\n';
  std::exit(1);
}

HBSerialKey<5> AddTable(DBSchema& schema, char16_t const* name) {
  Try(schema.GetTableCatalog().Open());
  DBTable table(schema.GetTableCatalog(), KUnknown);
  Try(table.Create());
  Try(table.SetName(name));
  Try(table.Commit());
  return table.GetKey();
}

HBSerialKey<5> AddField(DBSchema& schema, HBSerialKey<5> const& table, char16_t const* name, DBDataType type, char16_t const* formula = nullptr) {
  DBFieldCatalog& fields = schema.GetFieldCatalog(table);
  Try(fields.Open());
  DBField field(fields, KUnknown);
  Try(field.Create());
  Try(field.SetName(name));
  field.SetFieldType(formula ? DBField::kCalculation : DBField::kDataField);
  field.SetDataType(type);
  if (formula) Try(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(formula))));
  Try(field.Commit());
  return field.GetKey();
}

// Values go in and out as texts in the language of the file, or as numbers and dates.
void Put(DBRecordCursor& record, DBTransaction& changes, HBSerialKey<5> const& field, unistring const& text) {
  DBData value;
  Try(value.SetAsText(text, record.GetFileUser().GetLocale()));
  Try(record.PutData(changes, value, {record.GetTableAliasKey(), field}, {record.GetTableProxy().GetFieldCatalog(), field}));
}

std::string Get(DBRecordCursor const& record, HBSerialKey<5> const& field) {
  DBData value;
  Try(record.GetData(value, {record.GetTableAliasKey(), field}, {record.GetTableProxy().GetFieldCatalog(), field}));
  return value.GetAsText().AsUnistring().ToUTF8();
}

int main() {
  UniversalPath const path(u"/tmp/Shop.jkd12");
  static_cast<void>(path.Delete());
  VaultineController engine;
  engine.Start(true, 64 << 10, nullptr, false, false);  // with a cache of 64 MB

  DBSession session;
  std::shared_ptr<DBFileUser> file;
  Try(session.CreateFileUser(file, path));

  // Two tables, and what an order has to do with a customer. All of it comes into the file together.
  DBSchema schema(*file);
  Try(schema.Open());
  HBSerialKey<5> const customers = AddTable(schema, u"Customers");
  HBSerialKey<5> const name = AddField(schema, customers, u"Name", kDataText);
  HBSerialKey<5> const orders = AddTable(schema, u"Orders");
  HBSerialKey<5> const customer = AddField(schema, orders, u"Customer", kDataText);
  HBSerialKey<5> const quantity = AddField(schema, orders, u"Quantity", kDataNumber);
  HBSerialKey<5> const price = AddField(schema, orders, u"Price", kDataNumber);
  HBSerialKey<5> const total = AddField(schema, orders, u"Total", kDataNumber, u"Quantity * Price");
  DBTableAliasCatalog& graph = schema.GetTableAliasCatalog();
  Try(schema.GetRelationCatalog().Open());
  DBRelation relation(schema.GetRelationCatalog(), KUnknown);
  Try(relation.Create());
  Try(relation.SetTables(graph.GetFirstTableAliasKey(customers), graph.GetFirstTableAliasKey(orders)));
  relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, name, customer));
  Try(relation.Commit());
  Try(schema.Commit());

  // Records are changed in transactions: the file gets all of them or none.
  {
    DBTransaction changes;
    DBRecordCursor order(*file, orders);
    char16_t const* const sold[][3] = {{u"Ada", u"3", u"19.90"}, {u"Ben", u"10", u"0.45"}, {u"Ada", u"1", u"240"}};
    for (auto const& [who, count, each] : sold) {
      Try(order.Create(changes));
      Put(order, changes, customer, who);
      Put(order, changes, quantity, count);
      Put(order, changes, price, each);
    }
    Try(changes.Commit());
    order.Get(2);
    Put(order, changes, quantity, u"12");  // its total follows
    Try(changes.Commit());
  }
  Try(session.CloseFileUser(file));

  Try(session.OpenFileUser(file, path));
  DBRecordCursor order(*file, orders);
  DBExpressionEnv each(file.get(), orders);
  each.SetCursors(&order, nullptr);
  while (order.GetNext()) {
    DBData withTax;
    Try(each.Evaluate(Text(unistring(u"Customer & \" owes \" & Round(Total * 1.19; 2)")), withTax));
    std::cout << std::setw(6) << Get(order, quantity) << std::setw(8) << Get(order, total) << "   " << withTax.GetAsText().AsUnistring().ToUTF8() << '\n';
  }
}
