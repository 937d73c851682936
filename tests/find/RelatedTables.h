#pragma once

#include "../records/Shop.h"
#include "DBRelation.h"
#include "vaultine/find/DBFinds.h"

namespace Velmar {

// The shop with tables for its customers, their orders, and the items of these, and short ways to relate them.
class RelatedTables : public Shop {
protected:
  struct Table {
    HBSerialKey<5> base;
    HBSerialKey<5> alias;
  };
  // A pair of fields by which records are related.
  struct Match {
    char16_t const* left;
    char16_t const* right;
    DBJoinPred::Type type = DBJoinPred::kJoinEqual;
  };
  using Values = std::vector<std::pair<char16_t const*, unistring>>;

  void SetUp() override {
    Shop::SetUp();
    InstallFinds();
  }

  void AddTo(DBSchema& schema, Table const& table, std::vector<Field> const& fields) {
    HBSerialKey<5> const former = std::exchange(orders, table.base);
    AddFields(schema, fields);
    orders = former;
  }
  Table AddTable(DBSchema& schema, char16_t const* name, std::vector<Field> const& fields) {
    HBSerialKey<5> const key = Shop::AddTable(schema, name);
    Table const made{key, schema.GetTableAliasCatalog().GetFirstTableAliasKey(key)};
    AddTo(schema, made, fields);
    return made;
  }
  Table AddOccurrence(DBSchema& schema, Table const& table, char16_t const* name) {
    EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    DBTableAlias alias(schema.GetTableAliasCatalog(), KUnknown);
    EXPECT_EQ(alias.Create(table.base), 0);
    EXPECT_EQ(alias.SetName(name), 0);
    EXPECT_EQ(alias.Commit(), 0);
    return {table.base, HBSerialKey<5>(alias.GetKey())};
  }
  static HBSerialKey<5> FieldKey(DBFieldCatalog& fields, char16_t const* name) {
    HBSerialKey<7> key;
    fields.GetKeyByName(name, key, true);
    return HBSerialKey<5>(key);
  }
  void Relate(DBSchema& schema, Table const& left, Table const& right, std::vector<Match> const& matches) {
    DBRelationCatalog& relations = schema.GetRelationCatalog();
    ASSERT_EQ(relations.Open(), 0);
    DBRelation relation(relations, KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(left.alias, right.alias), 0);
    for (Match const& match : matches) {
      relation.AddJoinPredicate(DBJoinPred(match.type,
                                           FieldKey(schema.GetFieldCatalog(left.base), match.left),
                                           FieldKey(schema.GetFieldCatalog(right.base), match.right)));
    }
    ASSERT_EQ(relation.Commit(), 0);
  }

  DBError PutIn(Table const& table, DBRecordCursor& cursor, DBTransaction& transaction,
                Values const& values) {
    for (auto const& [name, text] : values) {
      DBField const field = FieldOf(cursor, name);
      DBData value;
      static_cast<void>(value.SetAsText(text, cursor.GetRecordFileUser().GetLocale(), field.GetDataType()));
      DBError const error =
          cursor.PutData(transaction, value, DBFieldSpec(table.base, field.GetKey()), field);
      if (error != 0) return error;
    }
    return 0;
  }

  Table customers;
  Table sales;
  Table items;
};

}  // namespace Velmar
