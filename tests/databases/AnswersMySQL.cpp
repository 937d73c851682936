// The driver of MariaDB, which answers for the system that it is compatible with. With LOSES_COMMITS in the environment its
// connections are lost when the server has saved a transaction, before anybody hears that.
#include <dlfcn.h>
#include <sql.h>
#include <sqlext.h>

#include <cstdlib>
#include <cstring>

namespace {

template <class Function>
Function* Find(Function*, char const* name) {
  return reinterpret_cast<Function*>(dlsym(dlopen("libmaodbc.so", RTLD_LAZY | RTLD_NOLOAD), name));
}

}  // namespace

extern "C" SQLRETURN SQL_API SQLGetInfoW(SQLHDBC connection, SQLUSMALLINT what, SQLPOINTER answer,
                                         SQLSMALLINT size, SQLSMALLINT* length) {
  static auto const driver = Find(&SQLGetInfoW, "SQLGetInfoW");
  if (what != SQL_DBMS_NAME) return driver(connection, what, answer, size, length);
  constexpr char16_t kName[] = u"MySQL";
  if (answer && size >= static_cast<SQLSMALLINT>(sizeof kName)) std::memcpy(answer, kName, sizeof kName);
  if (length) *length = sizeof kName - 2;
  return SQL_SUCCESS;
}

extern "C" SQLRETURN SQL_API SQLEndTran(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT end) {
  static auto const driver = Find(&SQLEndTran, "SQLEndTran");
  SQLRETURN const result = driver(type, handle, end);
  if (end != SQL_COMMIT || !std::getenv("LOSES_COMMITS")) return result;
  char statement[] = "KILL CONNECTION_ID()";
  SQLHSTMT killer = nullptr;
  Find(&SQLAllocHandle, "SQLAllocHandle")(SQL_HANDLE_STMT, handle, &killer);
  Find(&SQLExecDirect, "SQLExecDirect")(killer, reinterpret_cast<SQLCHAR*>(statement), SQL_NTS);
  Find(&SQLFreeHandle, "SQLFreeHandle")(SQL_HANDLE_STMT, killer);
  return SQL_ERROR;
}
