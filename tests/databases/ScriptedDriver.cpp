#include "ScriptedSystem.h"

#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <set>
#include <thread>

// Only what an ODBC 3 driver manager needs of a driver that speaks UTF-16. Values are texts here, and become what the
// program has bound when it fetches them.

namespace {

using Text = std::u16string;

Text From(SQLWCHAR const* text, SQLINTEGER length) {
  if (!text) return {};
  auto const* const units = reinterpret_cast<char16_t const*>(text);
  return length == SQL_NTS ? Text(units) : Text(units, static_cast<std::size_t>(length));
}

// `size` is in units, and so is what is answered.
SQLRETURN Give(Text const& text, SQLPOINTER to, std::size_t size, std::size_t& length) {
  length = text.size();
  if (!to || size == 0) return SQL_SUCCESS;
  std::size_t const taken = std::min(length, size - 1);
  std::memcpy(to, text.data(), taken * 2);
  static_cast<char16_t*>(to)[taken] = 0;
  return taken == length ? SQL_SUCCESS : SQL_SUCCESS_WITH_INFO;
}

struct Handle {
  std::string state;
  int number = 0;
  Text message;
  SQLRETURN Fail(std::string const& why, int code, Text const& text) {
    state = why;
    number = code;
    message = text;
    return SQL_ERROR;
  }
};
struct Statement;
struct Connection : Handle {
  ScriptedSystem* system = nullptr;
  std::set<Statement*> statements;  // which go with it
};
struct Bound {
  SQLSMALLINT type;
  SQLPOINTER value;
  SQLLEN size;
  SQLLEN* indicator;
};
struct Statement : Handle {
  explicit Statement(Connection& opened) : connection(opened), system(opened.system) {
    connection.statements.insert(this);
  }
  ~Statement() { connection.statements.erase(this); }

  Connection& connection;
  ScriptedSystem* const system;
  Text text;
  ScriptedSystem::Answer answer;
  std::size_t row = 0;
  std::map<int, Bound> columns;
  std::map<int, Bound> parameters;
  std::map<int, bool> isOutput;
  std::map<int, std::size_t> given;  // of long values

  SQLRETURN Run(Text const& statement) {
    answer = system->Ask(statement);
    row = 0;
    return answer.state.empty() ? SQL_SUCCESS : Fail(answer.state, answer.number, answer.message);
  }
  SQLRETURN Get(int column, Bound const& bound);
};

SQLRETURN Statement::Get(int column, Bound const& to) {
  ScriptedSystem::Value const& value = answer.rows[row - 1][static_cast<std::size_t>(column - 1)];
  if (!value) {
    if (to.indicator) *to.indicator = SQL_NULL_DATA;
    return SQL_SUCCESS;
  }
  std::string const text(value->begin(), value->end());  // dates and times, which are plain

  int parts[6] = {};
  SQLLEN length = 0;
  SQLRETURN result = SQL_SUCCESS;
  switch (to.type) {
    case SQL_C_DATE:
    case SQL_C_TYPE_DATE:
    case SQL_C_TIME:
    case SQL_C_TYPE_TIME: {
      std::sscanf(text.c_str(), "%d%*1c%d%*1c%d", parts, parts + 1, parts + 2);
      for (int i = 0; i < 3; ++i)
        static_cast<SQLUSMALLINT*>(to.value)[i] = static_cast<SQLUSMALLINT>(parts[i]);
      length = 6;
      break;
    }
    case SQL_C_TIMESTAMP:
    case SQL_C_TYPE_TIMESTAMP: {
      std::sscanf(text.c_str(), "%d-%d-%d %d:%d:%d", parts, parts + 1, parts + 2, parts + 3, parts + 4,
                  parts + 5);
      auto& stamp = *static_cast<SQL_TIMESTAMP_STRUCT*>(to.value);
      for (int i = 0; i < 6; ++i)
        reinterpret_cast<SQLUSMALLINT*>(&stamp)[i] = static_cast<SQLUSMALLINT>(parts[i]);
      std::size_t const point = text.find('.');
      stamp.fraction =
          point == std::string::npos
              ? 0
              : static_cast<SQLUINTEGER>(std::stoul((text.substr(point + 1) + "000000000").substr(0, 9)));
      length = sizeof stamp;
      break;
    }
    case SQL_C_CHAR:  // numbers
      length =
          std::snprintf(static_cast<char*>(to.value), static_cast<std::size_t>(to.size), "%s", text.c_str());
      if (length >= to.size) result = SQL_SUCCESS_WITH_INFO;
      break;
    default: {
      std::size_t& begin = given[column];
      std::size_t rest = 0;
      result = Give(value->substr(begin), to.value, static_cast<std::size_t>(to.size) / 2, rest);
      length = static_cast<SQLLEN>(rest) * 2;
      begin += std::min(rest, static_cast<std::size_t>(to.size) / 2 - 1);
    }
  }
  if (to.indicator) *to.indicator = length;
  return result;
}

}  // namespace

extern "C" {

SQLRETURN SQL_API SQLAllocHandle(SQLSMALLINT kind, SQLHANDLE parent, SQLHANDLE* handle) {
  if (kind == SQL_HANDLE_DBC) {
    *handle = static_cast<Handle*>(new Connection);
  } else if (kind == SQL_HANDLE_STMT) {
    *handle = static_cast<Handle*>(new Statement(*static_cast<Connection*>(static_cast<Handle*>(parent))));
  } else {
    *handle = new Handle;
  }
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLFreeHandle(SQLSMALLINT kind, SQLHANDLE handle) {
  auto* const base = static_cast<Handle*>(handle);
  if (kind == SQL_HANDLE_DBC) {
    delete static_cast<Connection*>(base);
  } else if (kind == SQL_HANDLE_STMT) {
    delete static_cast<Statement*>(base);
  } else {
    delete base;
  }
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLSetEnvAttr(SQLHENV, SQLINTEGER, SQLPOINTER, SQLINTEGER) { return SQL_SUCCESS; }

static SQLRETURN Connect(SQLHDBC handle, Text const& name) {
  auto& connection = *static_cast<Connection*>(static_cast<Handle*>(handle));
  connection.system = ScriptedSystem::Find(name);
  if (!connection.system) return connection.Fail("08001", 0, u"no such system");
  ScriptedSystem::Answer const answer = connection.system->Ask(u"connect");
  return answer.state.empty() ? SQL_SUCCESS : connection.Fail(answer.state, answer.number, answer.message);
}
SQLRETURN SQL_API SQLConnectW(SQLHDBC handle, SQLWCHAR* name, SQLSMALLINT length, SQLWCHAR*, SQLSMALLINT,
                              SQLWCHAR*, SQLSMALLINT) {
  return Connect(handle, From(name, length));
}
SQLRETURN SQL_API SQLDriverConnectW(SQLHDBC handle, SQLHWND, SQLWCHAR* in, SQLSMALLINT length, SQLWCHAR*,
                                    SQLSMALLINT, SQLSMALLINT*, SQLUSMALLINT) {
  Text const text = From(in, length) + u";";
  std::size_t const begin = text.find(u"SCRIPT=");
  return Connect(handle,
                 begin == Text::npos ? Text() : text.substr(begin + 7, text.find(u';', begin) - begin - 7));
}
SQLRETURN SQL_API SQLDisconnect(SQLHDBC handle) {
  auto const& statements = static_cast<Connection*>(static_cast<Handle*>(handle))->statements;
  while (!statements.empty()) delete *statements.begin();
  ++ScriptedSystem::sLeaving;
  while (ScriptedSystem::sStandsStill) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  --ScriptedSystem::sLeaving;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLSetConnectAttrW(SQLHDBC handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER) {
  auto& connection = *static_cast<Connection*>(static_cast<Handle*>(handle));
  if (connection.system && attribute == SQL_ATTR_AUTOCOMMIT)
    connection.system->Note(value ? u"automatic" : u"manual");
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLGetConnectAttrW(SQLHDBC, SQLINTEGER, SQLPOINTER value, SQLINTEGER, SQLINTEGER*) {
  *static_cast<SQLUINTEGER*>(value) = 0;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLEndTran(SQLSMALLINT, SQLHANDLE handle, SQLSMALLINT how) {
  auto& connection = *static_cast<Connection*>(static_cast<Handle*>(handle));
  ScriptedSystem::Answer const answer = connection.system->Ask(how == SQL_COMMIT ? u"commit" : u"rollback");
  return answer.state.empty() ? SQL_SUCCESS : connection.Fail(answer.state, answer.number, answer.message);
}
SQLRETURN SQL_API SQLGetInfoW(SQLHDBC handle, SQLUSMALLINT what, SQLPOINTER answer, SQLSMALLINT size,
                              SQLSMALLINT* length) {
  ScriptedSystem const& system = *static_cast<Connection*>(static_cast<Handle*>(handle))->system;
  if (auto const text = system.texts.find(what); text != system.texts.end()) {
    std::size_t units = 0;
    SQLRETURN const result = Give(text->second, answer, static_cast<std::size_t>(size) / 2, units);
    if (length) *length = static_cast<SQLSMALLINT>(units * 2);
    return result;
  }
  if (auto const number = system.numbers.find(what); number != system.numbers.end()) {
    *static_cast<SQLUINTEGER*>(answer) = number->second;
    return SQL_SUCCESS;
  }
  if (answer) std::memset(answer, 0, 2);  // the driver manager asks for some of two bytes
  return SQL_SUCCESS;
}

// --- Statements --------------------------------------------------------------------------------------------

static Statement& Of(SQLHSTMT handle) { return *static_cast<Statement*>(static_cast<Handle*>(handle)); }

SQLRETURN SQL_API SQLSetStmtAttrW(SQLHSTMT, SQLINTEGER, SQLPOINTER, SQLINTEGER) { return SQL_SUCCESS; }
SQLRETURN SQL_API SQLGetStmtAttrW(SQLHSTMT handle, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER,
                                  SQLINTEGER*) {
  // The descriptors, which the driver manager keeps and never looks into.
  if (attribute >= SQL_ATTR_APP_ROW_DESC && attribute <= SQL_ATTR_IMP_PARAM_DESC) {
    *static_cast<SQLHANDLE*>(value) = handle;
  } else {
    *static_cast<SQLULEN*>(value) = 0;
  }
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLExecDirectW(SQLHSTMT handle, SQLWCHAR* text, SQLINTEGER length) {
  return Of(handle).Run(From(text, length));
}
SQLRETURN SQL_API SQLPrepareW(SQLHSTMT handle, SQLWCHAR* text, SQLINTEGER length) {
  Of(handle).text = From(text, length);
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLNumParams(SQLHSTMT handle, SQLSMALLINT* count) {
  Text const& text = Of(handle).text;
  *count = static_cast<SQLSMALLINT>(std::count(text.begin(), text.end(), u'?'));
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLDescribeParam(SQLHSTMT, SQLUSMALLINT, SQLSMALLINT* type, SQLULEN* size,
                                   SQLSMALLINT* digits, SQLSMALLINT* nullable) {
  *type = SQL_WVARCHAR;
  *size = 255;
  *digits = 0;
  *nullable = SQL_NULLABLE;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLBindParameter(SQLHSTMT handle, SQLUSMALLINT number, SQLSMALLINT direction,
                                   SQLSMALLINT type, SQLSMALLINT, SQLULEN, SQLSMALLINT, SQLPOINTER value,
                                   SQLLEN size, SQLLEN* indicator) {
  Of(handle).parameters[number] = {type, value, size, indicator};
  Of(handle).isOutput[number] = direction == SQL_PARAM_OUTPUT;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLExecute(SQLHSTMT handle) {
  Statement& statement = Of(handle);
  Text text = statement.text;
  Bound const* output = nullptr;
  for (auto const& [number, bound] : statement.parameters) {
    if (statement.isOutput[number]) {
      output = &bound;
      continue;
    }
    bool const isNull = bound.indicator && *bound.indicator == SQL_NULL_DATA;
    SQLINTEGER const length =
        !bound.indicator || *bound.indicator < 0 ? SQL_NTS : static_cast<SQLINTEGER>(*bound.indicator / 2);
    text += u" <- " + (isNull ? Text(u"NULL") : From(static_cast<SQLWCHAR*>(bound.value), length));
  }
  SQLRETURN const result = statement.Run(text);
  if (output && statement.answer.output) {
    std::size_t length = 0;
    Give(*statement.answer.output, output->value, static_cast<std::size_t>(output->size) / 2, length);
    if (output->indicator) *output->indicator = static_cast<SQLLEN>(length) * 2;
  }
  return result;
}
SQLRETURN SQL_API SQLRowCount(SQLHSTMT handle, SQLLEN* count) {
  *count = Of(handle).answer.rowCount;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLNumResultCols(SQLHSTMT handle, SQLSMALLINT* count) {
  *count = static_cast<SQLSMALLINT>(Of(handle).answer.columns.size());
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLDescribeColW(SQLHSTMT handle, SQLUSMALLINT number, SQLWCHAR* name, SQLSMALLINT room,
                                  SQLSMALLINT* length, SQLSMALLINT* type, SQLULEN* size, SQLSMALLINT* digits,
                                  SQLSMALLINT* nullable) {
  ScriptedSystem::Column const& column = Of(handle).answer.columns.at(number - 1u);
  std::size_t units = 0;
  Give(column.name, name, static_cast<std::size_t>(room), units);
  if (length) *length = static_cast<SQLSMALLINT>(units);
  if (type) *type = column.type;
  if (size) *size = column.size;
  if (digits) *digits = column.digits;
  if (nullable) *nullable = column.isNullable;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLBindCol(SQLHSTMT handle, SQLUSMALLINT number, SQLSMALLINT type, SQLPOINTER value,
                             SQLLEN size, SQLLEN* indicator) {
  Of(handle).columns[number] = {type, value, size, indicator};
  return SQL_SUCCESS;
}
// What a procedure gives its parameters comes behind its rows.
static SQLRETURN EndRows(Statement& statement) {
  if (!ScriptedSystem::sStandsStill) return SQL_NO_DATA;
  for (auto const& [number, bound] : statement.parameters) {
    if (!statement.isOutput[number]) continue;
    std::string const mine(16, 'x');
    std::memcpy(bound.value, mine.data(), mine.size());
    statement.system->Note(u"waits");
    while (ScriptedSystem::sStandsStill) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    bool const isThere = std::memcmp(bound.value, mine.data(), mine.size()) == 0;
    statement.system->Note(isThere ? u"output" : u"output into what has gone");
  }
  return SQL_NO_DATA;
}
SQLRETURN SQL_API SQLFetch(SQLHSTMT handle) {
  Statement& statement = Of(handle);
  statement.given.clear();
  // Rows that nobody has counted come one by one.
  while (statement.answer.rowCount < 0 && statement.row != 0 && ScriptedSystem::sStandsStill)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  if (statement.row >= statement.answer.rows.size()) return EndRows(statement);
  ++statement.row;
  SQLRETURN result = SQL_SUCCESS;
  for (auto const& [number, bound] : statement.columns) {
    if (bound.value && statement.Get(number, bound) != SQL_SUCCESS) result = SQL_SUCCESS_WITH_INFO;
  }
  return result;
}
SQLRETURN SQL_API SQLGetData(SQLHSTMT handle, SQLUSMALLINT number, SQLSMALLINT type, SQLPOINTER value,
                             SQLLEN size, SQLLEN* indicator) {
  return Of(handle).Get(number, {type, value, size, indicator});
}
SQLRETURN SQL_API SQLMoreResults(SQLHSTMT handle) { return EndRows(Of(handle)); }
SQLRETURN SQL_API SQLCloseCursor(SQLHSTMT) { return SQL_SUCCESS; }
SQLRETURN SQL_API SQLFreeStmt(SQLHSTMT handle, SQLUSMALLINT what) {
  if (what == SQL_UNBIND) Of(handle).columns.clear();
  if (what == SQL_RESET_PARAMS) Of(handle).parameters.clear();
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLGetDiagRecW(SQLSMALLINT, SQLHANDLE handle, SQLSMALLINT number, SQLWCHAR* state,
                                 SQLINTEGER* native, SQLWCHAR* message, SQLSMALLINT room,
                                 SQLSMALLINT* length) {
  Handle const& failed = *static_cast<Handle*>(handle);
  if (number != 1 || failed.state.empty()) return SQL_NO_DATA;
  std::copy(failed.state.begin(), failed.state.end(), state);
  state[5] = 0;
  if (native) *native = failed.number;
  std::size_t units = 0;
  SQLRETURN const result = Give(failed.message, message, static_cast<std::size_t>(room), units);
  if (length) *length = static_cast<SQLSMALLINT>(units);
  return result;
}
// Without it the driver manager reads no errors at all.
SQLRETURN SQL_API SQLGetDiagFieldW(SQLSMALLINT, SQLHANDLE, SQLSMALLINT, SQLSMALLINT, SQLPOINTER, SQLSMALLINT,
                                   SQLSMALLINT*) {
  return SQL_NO_DATA;
}

// --- The catalog -------------------------------------------------------------------------------------------

static SQLRETURN AskCatalog(SQLHSTMT handle, Text const& function,
                            std::initializer_list<std::pair<SQLWCHAR*, SQLSMALLINT>> names) {
  Text call = function + u"(";
  for (auto const& [name, length] : names) call += From(name, length) + u",";
  call.back() = u')';
  Statement& statement = Of(handle);
  SQLRETURN const result = statement.Run(call);
  // A catalog function always has columns.
  if (statement.answer.columns.empty()) statement.answer.columns.resize(1);
  return result;
}
SQLRETURN SQL_API SQLTablesW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT c, SQLWCHAR* schema,
                             SQLSMALLINT s, SQLWCHAR* table, SQLSMALLINT t, SQLWCHAR* types, SQLSMALLINT k) {
  return AskCatalog(handle, u"Tables", {{catalog, c}, {schema, s}, {table, t}, {types, k}});
}
SQLRETURN SQL_API SQLColumnsW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT c, SQLWCHAR* schema,
                              SQLSMALLINT s, SQLWCHAR* table, SQLSMALLINT t, SQLWCHAR*, SQLSMALLINT) {
  return AskCatalog(handle, u"Columns", {{catalog, c}, {schema, s}, {table, t}});
}
SQLRETURN SQL_API SQLPrimaryKeysW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT c, SQLWCHAR* schema,
                                  SQLSMALLINT s, SQLWCHAR* table, SQLSMALLINT t) {
  return AskCatalog(handle, u"PrimaryKeys", {{catalog, c}, {schema, s}, {table, t}});
}
SQLRETURN SQL_API SQLStatisticsW(SQLHSTMT handle, SQLWCHAR* catalog, SQLSMALLINT c, SQLWCHAR* schema,
                                 SQLSMALLINT s, SQLWCHAR* table, SQLSMALLINT t, SQLUSMALLINT, SQLUSMALLINT) {
  return AskCatalog(handle, u"Statistics", {{catalog, c}, {schema, s}, {table, t}});
}
SQLRETURN SQL_API SQLSpecialColumnsW(SQLHSTMT handle, SQLUSMALLINT, SQLWCHAR* catalog, SQLSMALLINT c,
                                     SQLWCHAR* schema, SQLSMALLINT s, SQLWCHAR* table, SQLSMALLINT t,
                                     SQLUSMALLINT, SQLUSMALLINT) {
  return AskCatalog(handle, u"SpecialColumns", {{catalog, c}, {schema, s}, {table, t}});
}

}  // extern "C"
