#pragma once

#include "../btree/TreeFile.h"
#include "../files/Engine.h"
#include "DBRelation.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DefineField.h"
#include "vaultine/records/DBCursors.h"

namespace Velmar {

// A new file, open in one session, and short ways to describe tables in it.
class SchemaTest : public ::testing::Test {
protected:
  explicit SchemaTest(std::string const& folder = {}) : engine(folder) { InstallCursors(); }
  void SetUp() override { ASSERT_EQ(session.CreateFileUser(user, engine.GetPath()), 0); }
  void Reopen() {
    ASSERT_EQ(session.CloseFileUser(user), 0);
    ASSERT_EQ(session.OpenFileUser(user, engine.GetPath()), 0);
  }

  static HBSerialKey<5> AddTable(DBSchema& schema, unistring const& name) {
    DBTableCatalog& tables = schema.GetTableCatalog();
    DBTable table(tables, KUnknown);
    EXPECT_EQ(tables.Open(), 0);
    EXPECT_EQ(table.Create(), 0);
    EXPECT_EQ(table.SetName(name), 0);
    EXPECT_EQ(table.Commit(), 0);
    return table.GetKey();
  }

  struct Kind {
    DBDataType type = kDataText;
    char16_t const* formula = nullptr;
    std::uint32_t options = 0;
    std::uint32_t validation = 0;
  };
  static HBSerialKey<5> AddField(DBSchema& schema, HBSerialKey<5> const& table, unistring const& name,
                                 Kind const& kind) {
    auto const define = [&](DBField& field) {
      field.SetOptions(kind.options);
      field.SetValidationOptions(kind.validation);
      if (!kind.formula) return;
      EXPECT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(kind.formula))), 0);
    };
    return DefineField(schema.GetFieldCatalog(table), name,
                       kind.formula ? DBField::kCalculation : DBField::kDataField, kind.type, define);
  }

  // Changes one member within an edit; the result is that of its commit.
  template <class Member, class Catalog, class Action>
  static DBError Change(Catalog& catalog, HBAbstractKey const& key, Action&& action) {
    Member member(catalog, key);
    if (DBError const error = catalog.Open(); error != 0) return error;
    if (DBError const error = member.Open(); error != 0) return error;
    action(member);
    return member.Commit();
  }

  static HBSerialKey<5> AddAlias(DBSchema& schema, HBSerialKey<5> const& table, unistring const& name,
                                 HBSerialKey<5> const& file = KLocalToFile) {
    DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
    DBTableAlias alias(aliases, KUnknown);
    EXPECT_EQ(aliases.Open(), 0);
    EXPECT_EQ(alias.Create(table, file), 0);
    EXPECT_EQ(alias.SetName(name), 0);
    EXPECT_EQ(alias.Commit(), 0);
    return alias.GetKey();
  }

  static DBError Relate(DBSchema& schema, HBSerialKey<5> const& left, HBSerialKey<5> const& right,
                        DBJoinPred const& predicate, HBSerialKey<7>& key) {
    DBRelationCatalog& relations = schema.GetRelationCatalog();
    DBRelation relation(relations, KUnknown);
    EXPECT_EQ(relations.Open(), 0);
    EXPECT_EQ(relation.Create(), 0);
    if (DBError const error = relation.SetTables(left, right); error != 0) {
      relation.Abort();
      return error;
    }
    relation.AddJoinPredicate(predicate);
    key = relation.GetKey();
    return relation.Commit();
  }

  template <class Catalog>
  static std::string Names(Catalog& catalog, DBCatalog::OrderingID ordering) {
    std::string names;
    DBCatalog::DBMemberIterator members(catalog, ordering);
    while (members.Next()) names += (names.empty() ? "" : ", ") + members.Current().GetName().ToUTF8();
    return names;
  }

  Engine engine;
  DBSession session;
  std::shared_ptr<DBFileUser> user;
};

}  // namespace Velmar
