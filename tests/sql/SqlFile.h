#pragma once

#include "../files/Engine.h"
#include "VQL.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/index/DBIndexes.h"
#include "vaultine/records/DBCursors.h"
#include "vaultine/sql/Sql.h"

namespace VQL {

// A new file, and what statements make of it.
class SqlFile : public ::testing::Test {
protected:
  explicit SqlFile(std::string const& folder = {}) : engine(folder) {}
  void SetUp() override {
    InstallIndexes();
    InstallCursors();
    InstallFinds();
    InstallSql();
    ASSERT_EQ(session.CreateFileUser(file, engine.GetPath()), 0);
  }

  // The result with commas and bars: "Ann,3|Bob,". After an error, its text.
  std::string Ask(DBFileUser& fileUser, std::string const& sql, std::vector<DBData> const& parameters = {}) {
    DBExpressionEnv const env(&fileUser);
    DBDataVect values;
    for (DBData const& parameter : parameters) values.PushBack(parameter);
    DBData result;
    lastError =
        ExecuteFileSQLTextResult(&env, Text(unistring::FromUTF8(sql)), Text(), values, result, u',', u'|');
    return result.GetAsText().AsUnistring().ToUTF8();
  }
  std::string Ask(std::string const& sql, std::vector<DBData> const& parameters = {}) {
    return Ask(*file, sql, parameters);
  }

  Engine engine;
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  DBError lastError;
};

}  // namespace VQL
