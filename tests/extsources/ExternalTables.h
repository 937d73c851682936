#pragma once

#include <gtest/gtest.h>

#include "../files/Engine.h"
#include "../schema/DefineField.h"
#include "DBDataSource.h"
#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBRecordCursor.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBRequestSet.h"
#include "DBSortSpec.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "DBValueListIter.h"
#include "MariaDB.h"
#include "ODBCConnection.h"
#include "VQL.h"
#include "vaultine/extsources/DBDataSources.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/index/DBIndexes.h"
#include "vaultine/records/DBCursors.h"
#include "vaultine/sql/Sql.h"

namespace Velmar {

using QNODBC::MariaDB;

// Tables of an external database among those of a file.
class ExternalTables : public testing::Test {
protected:
  // An application that can be asked for credentials.
  struct Session : DBSession {
    DBError Authenticate(DBError const& previous, LoginFlags flags, UniversalPath const& path,
                         DBAuthenticationInfo& credentials, std::unique_ptr<unistringSecure>& newPassword,
                         DBHostIdentity const&) override {
      asked += path.GetName().ToUTF8() + (flags.bits & LoginFlags::kRepeated ? " again; " : "; ");
      if (answers.empty()) return previous;
      credentials.SetToUserNamePassword(u"anna", answers.back(), true);
      answers.pop_back();
      if (!chosen.empty()) newPassword = std::make_unique<unistringSecure>(chosen);
      return 0;
    }
    DBError OpenFileUserFailed(DBError const& error, HBAbstractKey const&, DBFileUser const&,
                               std::shared_ptr<DBFileUser>&) override {
      failures.push_back(error.GetCode());
      return kErrorFileClosed;
    }
    std::vector<unistring> answers;
    unistring chosen;  // as the next password
    std::string asked;
    std::vector<int> failures;
  };

  void SetUp() override {
    QNODBC::ODBCConnection::sFirstWait = 1;
    InstallIndexes();
    InstallCursors();
    InstallFinds();
    VQL::InstallSql();
    InstallDataSources();
    ASSERT_EQ(session.CreateFileUser(file, engine.GetPath()), 0);
    SetReference(u"\"root\"", u"\"\"");
  }
  void SetReference(char16_t const* user, char16_t const* password, char16_t const* source = u"shop",
                    char16_t const* name = u"Shop") {
    DBFileReference member(file->GetFileRefCatalog(), reference);
    ASSERT_EQ(member.Exists() ? member.Open() : member.Create(), 0);
    ASSERT_EQ(member.SetName(name), 0);
    member.SetDsn(source);
    bool isInvalid = false;
    ASSERT_EQ(member.SetOdbcAuthProperties({user, password, {}}, isInvalid), 0);
    ASSERT_EQ(member.Commit(), 0);
    reference = member.GetKey();
  }
  DBDataSource& Source() { return *file->GetForeignDataSource(reference, true); }

  // As people add a table to the graph of relationships.
  HBSerialKey<5> Import(char16_t const* name, DBError const& expected = 0) {
    std::vector<DBDataSource::TableInfo> tables;
    EXPECT_EQ(Source().GetTableList({.catalog = u"shop", .schema = {}, .table = name}, tables), 0);
    EXPECT_EQ(tables.size(), 1u) << unistring(name).ToUTF8();
    return Import(name, *tables.at(0).identity, expected);
  }
  HBSerialKey<5> Import(char16_t const* name, DBTableIdentity const& identity, DBError const& expected = 0) {
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    EXPECT_EQ(schema.GetTableCatalog().Open(), 0);
    EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), KUnknown);
    EXPECT_EQ(table.Create(), 0);
    EXPECT_EQ(table.SetName(name), 0);
    table.SetFileRefKey(reference);
    table.SetTableIdentity(identity);
    EXPECT_EQ(table.Commit(), 0);
    EXPECT_EQ(Source().SyncTable(table, DBDataSource::kCreateFields), expected);
    DBTableAlias occurrence(schema.GetTableAliasCatalog(), KUnknown);
    EXPECT_EQ(occurrence.Create(HBSerialKey<5>(table.GetKey()), reference), 0);
    EXPECT_EQ(occurrence.SetName(name), 0);
    EXPECT_EQ(occurrence.Commit(), 0);
    EXPECT_EQ(schema.Commit(), 0);
    return HBSerialKey<5>(occurrence.GetKey());
  }

  struct Column {
    char16_t const* name;
    DBDataType type;
  };
  // A table of the file itself.
  static HBSerialKey<5> MakeOwn(DBFileUser& file, char16_t const* name, std::vector<Column> const& columns) {
    DBSchema schema(file);
    EXPECT_EQ(schema.Open(), 0);
    EXPECT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), KUnknown);
    EXPECT_EQ(table.Create(), 0);
    EXPECT_EQ(table.SetName(name), 0);
    EXPECT_EQ(table.Commit(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(table.GetKey());
    for (Column const& column : columns) DefineField(fields, column.name, DBField::kDataField, column.type);
    EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    HBSerialKey<5> const occurrence(schema.GetTableAliasCatalog().GetFirstTableAliasKey(table.GetKey()));
    EXPECT_EQ(schema.Commit(), 0);
    return occurrence;
  }
  static void Relate(DBFileUser& file, HBSerialKey<5> const& from, char16_t const* own,
                     HBSerialKey<5> const& to, char16_t const* other,
                     DBJoinPred::Type type = DBJoinPred::kJoinEqual) {
    DBSchema schema(file);
    EXPECT_EQ(schema.Open(), 0);
    EXPECT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    EXPECT_EQ(relation.Create(), 0);
    EXPECT_EQ(relation.SetTables(from, to), 0);
    auto const fieldOf = [&](HBSerialKey<5> const& table, char16_t const* name) {
      return HBSerialKey<5>(file.GetTableProxy(table).GetFieldCatalog().GetKeyByName(name));
    };
    relation.AddJoinPredicate(DBJoinPred(type, fieldOf(from, own), fieldOf(to, other)));
    EXPECT_EQ(relation.Commit(), 0);
    EXPECT_EQ(schema.Commit(), 0);
  }

  std::string Get(DBRecordCursor const& cursor, char16_t const* name) const {
    DBFieldCatalog& fields = cursor.GetTableProxy().GetFieldCatalog();
    HBSerialKey<7> key;
    if (!fields.GetKeyByName(name, key, true)) return "no field";
    DBField const field(fields, key);
    DBData value;
    DBError const error =
        cursor.GetData(value, DBFieldSpec(cursor.GetTableAliasKey(), field.GetKey()), field);
    return error != 0 ? "#" + std::to_string(error.GetCode()) : value.GetAsText().AsUnistring().ToUTF8();
  }
  DBError Put(DBTransaction& transaction, DBRecordCursor& cursor, char16_t const* name,
              unistring const& text) const {
    DBFieldCatalog& fields = cursor.GetTableProxy().GetFieldCatalog();
    DBField const field(fields, fields.GetKeyByName(name));
    DBData value;
    static_cast<void>(value.SetAsText(text, file->GetLocale(), field.GetDataType()));
    return cursor.PutData(transaction, value, DBFieldSpec(cursor.GetTableAliasKey(), field.GetKey()), field);
  }
  std::string GetAll(HBSerialKey<5> const& table, char16_t const* name) {
    std::string all;
    for (DBRecordCursor cursor(*file, table); cursor.GetNext();) all += Get(cursor, name) + ' ';
    return all;
  }

  MariaDB& server = MariaDB::GetEmpty();
  Engine engine;
  Session session;
  std::shared_ptr<DBFileUser> file;
  HBSerialKey<5> reference = KUnknown;
};

}  // namespace Velmar
