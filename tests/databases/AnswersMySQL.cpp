// The driver of MariaDB, which answers for the system that it is compatible with.
#include <dlfcn.h>
#include <sql.h>
#include <sqlext.h>

#include <cstring>

extern "C" SQLRETURN SQL_API SQLGetInfoW(SQLHDBC connection, SQLUSMALLINT what, SQLPOINTER answer,
                                         SQLSMALLINT size, SQLSMALLINT* length) {
  static auto const driver = reinterpret_cast<decltype(&SQLGetInfoW)>(
      dlsym(dlopen("libmaodbc.so", RTLD_LAZY | RTLD_NOLOAD), "SQLGetInfoW"));
  if (what != SQL_DBMS_NAME) return driver(connection, what, answer, size, length);
  constexpr char16_t kName[] = u"MySQL";
  if (answer && size >= static_cast<SQLSMALLINT>(sizeof kName)) std::memcpy(answer, kName, sizeof kName);
  if (length) *length = sizeof kName - 2;
  return SQL_SUCCESS;
}
