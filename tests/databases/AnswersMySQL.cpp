// The driver of MariaDB, which answers for the system that it is compatible with. With LOSES_COMMITS in the environment its
// connections are lost when the server has saved a transaction, before anybody hears that; or before it has, when that says "unsaved".
#include <dlfcn.h>
#include <sql.h>
#include <sqlext.h>

#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>

namespace {

template <class Function>
Function* Find(Function*, char const* name) {
  return reinterpret_cast<Function*>(dlsym(dlopen("libmaodbc.so", RTLD_LAZY | RTLD_NOLOAD), name));
}

enum class Fate { kGoes, kRefused, kLostBefore, kLostAfter };

// STEP_FAILS is a number and a word: the statement or commit with this number from then on is "refused", or the connection is lost "before"
// it or "after" it. STEP_FAILED is there then.
Fate GetFate() {
  static std::mutex mutex;
  std::lock_guard const lock(mutex);
  static std::string wanted;
  static int left = 0;
  char const* const setting = std::getenv("STEP_FAILS");
  if (!setting) {
    wanted.clear();
    return Fate::kGoes;
  }
  if (wanted != setting) {
    wanted = setting;
    left = std::atoi(setting);
  }
  if (--left != 0) return Fate::kGoes;
  setenv("STEP_FAILED", "1", 1);
  return wanted.ends_with("refused")  ? Fate::kRefused
         : wanted.ends_with("before") ? Fate::kLostBefore
                                      : Fate::kLostAfter;
}

void Kill(SQLHSTMT statement) {
  char text[] = "KILL CONNECTION_ID()";
  Find(&SQLFreeStmt, "SQLFreeStmt")(statement, SQL_CLOSE);
  Find(&SQLExecDirect, "SQLExecDirect")(statement, reinterpret_cast<SQLCHAR*>(text), SQL_NTS);
}
void KillConnection(SQLHDBC connection) {
  SQLHSTMT killer = nullptr;
  Find(&SQLAllocHandle, "SQLAllocHandle")(SQL_HANDLE_STMT, connection, &killer);
  Kill(killer);
  Find(&SQLFreeHandle, "SQLFreeHandle")(SQL_HANDLE_STMT, killer);
}

template <class Call, class Cut>
SQLRETURN Run(Call const& call, Cut const& cut) {
  Fate const fate = GetFate();
  if (fate == Fate::kRefused) return SQL_ERROR;
  if (fate == Fate::kLostBefore) cut();
  SQLRETURN const result = call();
  if (fate != Fate::kLostAfter) return result;
  cut();
  return SQL_ERROR;
}

}  // namespace

extern "C" SQLRETURN SQL_API SQLExecDirectW(SQLHSTMT statement, SQLWCHAR* text, SQLINTEGER length) {
  static auto const driver = Find(&SQLExecDirectW, "SQLExecDirectW");
  return Run([&] { return driver(statement, text, length); }, [&] { Kill(statement); });
}
extern "C" SQLRETURN SQL_API SQLExecute(SQLHSTMT statement) {
  static auto const driver = Find(&SQLExecute, "SQLExecute");
  return Run([&] { return driver(statement); }, [&] { Kill(statement); });
}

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
  if (end != SQL_COMMIT) return driver(type, handle, end);
  if (char const* const when = std::getenv("LOSES_COMMITS")) {
    if (std::string(when) != "unsaved") driver(type, handle, end);
    KillConnection(handle);
    return SQL_ERROR;
  }
  return Run([&] { return driver(type, handle, end); }, [&] { KillConnection(handle); });
}
