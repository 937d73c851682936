#include <sql.h>
#include <sqlext.h>

#include "ScriptedSystem.h"

// A driver without wide characters, for which the driver manager cuts each letter to a byte. It notes what it gets.

namespace {

std::string From(SQLCHAR const* text, SQLINTEGER length) {
  auto const* const bytes = reinterpret_cast<char const*>(text);
  return length == SQL_NTS ? std::string(bytes) : std::string(bytes, static_cast<std::size_t>(length));
}

SQLRETURN Note(SQLCHAR const* statement, SQLINTEGER length) {
  ScriptedSystem::Find(u"narrow")->Note(From(statement, length));
  return SQL_SUCCESS;
}

}  // namespace

extern "C" {

SQLRETURN SQL_API SQLAllocHandle(SQLSMALLINT, SQLHANDLE, SQLHANDLE* handle) {
  static int one;
  *handle = &one;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLFreeHandle(SQLSMALLINT, SQLHANDLE) { return SQL_SUCCESS; }
SQLRETURN SQL_API SQLSetEnvAttr(SQLHENV, SQLINTEGER, SQLPOINTER, SQLINTEGER) { return SQL_SUCCESS; }
SQLRETURN SQL_API SQLConnect(SQLHDBC, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT) {
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLDisconnect(SQLHDBC) { return SQL_SUCCESS; }
SQLRETURN SQL_API SQLSetConnectAttr(SQLHDBC, SQLINTEGER, SQLPOINTER, SQLINTEGER) { return SQL_SUCCESS; }
SQLRETURN SQL_API SQLGetInfo(SQLHDBC, SQLUSMALLINT, SQLPOINTER answer, SQLSMALLINT, SQLSMALLINT*) {
  if (answer) *static_cast<short*>(answer) = 0;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLNativeSql(SQLHDBC, SQLCHAR* text, SQLINTEGER length, SQLCHAR* native, SQLINTEGER room,
                               SQLINTEGER* size) {
  std::string const same = From(text, length);
  if (size) *size = static_cast<SQLINTEGER>(same.size());
  native[same.copy(reinterpret_cast<char*>(native), static_cast<std::size_t>(room) - 1)] = 0;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLExecDirect(SQLHSTMT, SQLCHAR* text, SQLINTEGER length) { return Note(text, length); }
SQLRETURN SQL_API SQLPrepare(SQLHSTMT, SQLCHAR* text, SQLINTEGER length) { return Note(text, length); }
SQLRETURN SQL_API SQLExecute(SQLHSTMT) { return SQL_SUCCESS; }
SQLRETURN SQL_API SQLNumParams(SQLHSTMT, SQLSMALLINT* count) {
  *count = 0;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLNumResultCols(SQLHSTMT, SQLSMALLINT* count) {
  *count = 0;
  return SQL_SUCCESS;
}
SQLRETURN SQL_API SQLMoreResults(SQLHSTMT) { return SQL_NO_DATA; }

}  // extern "C"
