#pragma once

#include <string>

#include "DBExpressionEnv.h"
#include "DBRelatedSet.h"
#include "RelatedTables.h"

namespace Velmar {

// Records that others belong to: customers have sums of their orders, and items a price.
class RelatedRecords : public RelatedTables {
protected:
  void SetUp() override {
    RelatedTables::SetUp();
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    customers = AddTable(schema, u"Customers", {{u"Name", kDataText}, {u"City", kDataText}});
    sales =
        AddTable(schema, u"Sales",
                 {{u"Who", kDataText}, {u"Sum", kDataNumber}, {u"Id", kDataNumber, DBField::kEnterSerial}});
    items =
        AddTable(schema, u"Items", {{u"Sale", kDataNumber}, {u"What", kDataText}, {u"Price", kDataNumber}});
    prices =
        AddTable(schema, u"Prices", {{u"What", kDataText}, {u"Price", kDataNumber}, {u"From", kDataNumber}});
    Relate(schema, customers, sales, {{u"Name", u"Who"}});
    Relate(schema, sales, items, {{u"Id", u"Sale"}});
    Relate(schema, items, prices, {{u"What", u"What"}});
    AddTo(schema, customers,
          {{u"Total", kDataNumber, DBField::kAlwaysEvaluate, 0, u"Sum ( Sales::Sum )"},
           {u"Count", kDataNumber, DBField::kAlwaysEvaluate, 0, u"Count ( Sales::Sum )"},
           {u"First", kDataNumber, 0, 0, u"Sales::Sum"},
           {u"Last", kDataNumber, 0, 0, u"Last ( Sales::Sum )"},
           {u"All", kDataText, 0, 0, u"List ( Sales::Sum )"},
           {u"Most", kDataNumber, 0, 0, u"Max ( Sales::Sum ) - Min ( Sales::Sum )"},
           {u"Things", kDataText, 0, 0, u"List ( Items::What )"}});
    ASSERT_EQ(schema.Commit(), 0);
  }

  void SetOption(Table const& from, Table const& to, DBRelation::Options option) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    bool fromLeft = true;
    ASSERT_TRUE(relation.SetAtFirst(from.alias, to.alias, fromLeft));
    ASSERT_EQ(relation.Open(), 0);
    relation.SetOption(option, fromLeft, true);
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }

  // The field takes what that of the related record has.
  void LookUp(DBSchema& schema, Table const& table, char16_t const* name, Table const& from,
              char16_t const* source, std::uint8_t type = DBCursor::kLookupExact) {
    DBFieldCatalog& fields = schema.GetFieldCatalog(table.base);
    DBField field(fields, FieldKey(fields, name));
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(field.GetOptions() | DBField::kLookup);
    field.SetLookupDef({.type = type,
                        .source = {from.alias, FieldKey(schema.GetFieldCatalog(from.base), source)},
                        .context = table.alias});
    ASSERT_EQ(field.Commit(), 0);
  }

  std::uint64_t Add(Table const& table, Values const& values) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, table.base);
    EXPECT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(PutIn(table, cursor, transaction, values), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    return cursor.GetRowKey().GetValue();
  }
  void Change(DBFileUser& fileUser, Table const& table, std::uint64_t row, Values const& values) {
    DBTransaction transaction(false);
    DBRecordCursor cursor(fileUser, table.base, HBSerialKey<9>(row));
    EXPECT_EQ(PutIn(table, cursor, transaction, values), 0);
    EXPECT_EQ(transaction.Commit(), 0);
  }
  std::string Read(DBFileUser& fileUser, Table const& table, std::uint64_t row, char16_t const* name) {
    return Get(DBRecordCursor(fileUser, table.alias, HBSerialKey<9>(row)), table, name);
  }
  std::string Get(DBRecordCursor const& cursor, Table const& table, char16_t const* name) {
    DBField const field = FieldOf(cursor, name);
    DBData value;
    DBError const error = cursor.GetData(value, DBFieldSpec(table.alias, field.GetKey()), field);
    return error != 0 ? "#" + std::to_string(error.GetCode()) : value.GetAsText().AsUnistring().ToUTF8();
  }
  std::string Read(Table const& table, std::uint64_t row, char16_t const* name) {
    return Read(*file, table, row, name);
  }
  std::string Evaluate(DBRecordCursor const& cursor, Table const& table, char16_t const* formula) {
    DBExpressionEnv env(file.get(), table.alias);
    env.SetCursors(&cursor, nullptr);
    DBData value;
    DBError const error = env.Evaluate(Text(unistring(formula)), value);
    return error != 0 ? "#" + std::to_string(error.GetCode()) : value.GetAsText().AsUnistring().ToUTF8();
  }
  std::string Evaluate(Table const& table, std::uint64_t row, char16_t const* formula) {
    return Evaluate(DBRecordCursor(*file, table.alias, HBSerialKey<9>(row)), table, formula);
  }
  std::int64_t Count(Table const& table) {
    return static_cast<std::int64_t>(file->GetTableProxy(table.base).GetRowCount());
  }
  DBError Delete(Table const& table, std::uint64_t row) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, table.base, HBSerialKey<9>(row));
    DBError const error = cursor.Delete(transaction);
    EXPECT_EQ(transaction.IsEmpty(), error != 0);
    return error != 0 ? error : transaction.Commit();
  }

  Table prices;
};

}  // namespace Velmar
