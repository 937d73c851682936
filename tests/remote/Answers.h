/*
 * Lets a test compare what a file answers as plain text: Query runs an SQL statement on the file's
 * formulas and hands error and result to Show, so that one string tells both, while TableOf finds
 * a table by name.
 */
#pragma once

#include "DBExpressionEnv.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "VQL.h"

namespace Velmar {

// What a file answers, as text, or "#" and the error.
inline std::string Show(DBError const& error, DBData const& answer = {}) {
  return error == 0 ? answer.GetAsText().AsUnistring().ToUTF8() : "#" + std::to_string(error.GetCode());
}
inline std::string Query(DBFileUser& file, char16_t const* statement) {
  DBExpressionEnv const formulas(&file, KUnknown);
  DBData answer;
  DBError const error =
      VQL::ExecuteFileSQLTextResult(&formulas, Text(unistring(statement)), Text(), {}, answer, u'\t', u'\n');
  return Show(error, answer);
}
inline HBSerialKey<5> TableOf(DBFileUser const& file, char16_t const* name) {
  return HBSerialKey<5>(file.GetTableAliasCatalog().GetKeyByName(name));
}

}  // namespace Velmar
