#include "VQL.h"

#include <algorithm>
#include <new>
#include <stdexcept>

#include "DBFileUser.h"
#include "DBSession.h"
#include "DBTransaction.h"
#include "VQLParserDriver.h"
#include "support/Machine.h"
#include "support/Task.h"
#include "vaultine/calc/DBBuiltins.h"
#include "vaultine/calc/DBOpcodes.h"
#include "vaultine/sql/Messages.h"
#include "vaultine/sql/Sql.h"
#include "vaultine/sql/Value.h"

namespace VQL {

std::uint64_t GetMostMemory() {
  static std::uint64_t const most = (Machine::GetPhysicalMemorySize() << 20) / 2;
  return most != 0 ? most : ~std::uint64_t{0};
}

namespace {

// Keeps the last error that a commit meets, and goes on.
class ErrorCounter final : public InteractiveErrorHandler {
public:
  void Process(Error& error) override { mError = error; }
  Error const& GetError() const noexcept { return mError; }

private:
  Error mError;
};

bool IsAllowed(Query::QueryType type, bool selectsOnly) noexcept {
  bool const isSelection = type == Query::kSelectQuery || type == Query::kUnionQuery;
  return isSelection || (!selectsOnly && type != Query::kValuesQuery && type != Query::kCursorQuery);
}

// What the commit leaves out was not changed: when nothing is left, the statement has failed.
DBError Commit(DBTransaction& transaction, Query::QueryType type) {
  ErrorCounter errors;
  std::int64_t const rows = transaction.GetRowCount();
  bool const mayDrop = type != Query::kDeleteQuery;
  DBError const error = transaction.Commit(&errors, true, mayDrop);
  if (error != 0) {
    transaction.Abort();
    return error;
  }
  return rows > 0 && transaction.GetAbortedRowCount() >= rows ? DBError(errors.GetError()) : DBError();
}

// A result may be larger than memory, but what an application gets of it lies there.
void CheckMemory(std::uint64_t bytes) {
  if (bytes > GetMostMemory()) throw std::bad_alloc();
}

DBError ParseAndExecuteOnce(DBFileUser& fileUser, unistring const& sql,
                            std::shared_ptr<Parameters> const& parameters, bool selectsOnly,
                            std::unique_ptr<Query>& query) {
  SQLCursors cursors;
  VQLParserDriver driver(sql, fileUser, parameters, &cursors);
  if (DBError const error = driver.ParseQuery(); error != 0) return error;
  query = driver.TakeQuery();
  Query::QueryType const type = query->GetQueryType();
  if (!IsAllowed(type, selectsOnly)) return kErrorNotAvailable;
  query->SetMostValues(GetMostMemory() / sizeof(DBData));
  Task task(0, Task::kCancellable, 0, 0);
  task.Begin();
  DBTransaction transaction;
  DBError error = query->Execute(transaction, task);
  if (error == 0) error = Commit(transaction, type);
  if (error != 0) query->PutGlobalsBack();
  return error;
}

// Somebody may change a table just between the reading and the run, which has done nothing then. On a slow machine others may edit
// definitions faster than a statement finds its records.
DBError ParseAndExecute(DBFileUser& fileUser, unistring const& sql,
                        std::shared_ptr<Parameters> const& parameters, bool selectsOnly,
                        std::unique_ptr<Query>& query) {
  constexpr std::int64_t kMost = 30;  // seconds
  constexpr int kLeastTimes = 10;     // one that takes long itself begins anew, too
  MicroTick const start = MicroTick::CurrentTick();
  for (int times = 1;; ++times) {
    DBError const error = ParseAndExecuteOnce(fileUser, sql, parameters, selectsOnly, query);
    bool const isNews = error == VQLError::kMeaning && VQLError(error).GetMessageNumber() == kSchemaChanged;
    if (!isNews || (times >= kLeastTimes && start.DiffCurrentMicroSecs() >= kMost * 1000000)) return error;
  }
}

DBError FindFile(DBExpressionEnv const* env, Text const& name, std::shared_ptr<DBFileUser>& fileUser) {
  if (!env || !env->GetFileUser()) return kErrorFileClosed;
  auto& own = const_cast<DBFileUser&>(*env->GetFileUser());
  DBSession const* const session = DBSession::GetSessionFromID(own.GetSessionID());  // which may have ended
  if (name.IsEmpty()) {
    fileUser = own.shared_from_this();
  } else if (!session || !session->FindFileUser(fileUser, name.AsUnistring(), &own)) {
    return kErrorFileClosed;
  }
  return fileUser->IsOpen() ? DBError() : fileUser->WhyClosed();
}

std::shared_ptr<Parameters> MakeParameters(DBDataVect const& values) {
  auto parameters = std::make_shared<Parameters>();
  for (unsigned i = 0; i < values.Size(); ++i) parameters->SetDynamicParameter(i, values.At(i));
  return parameters;
}

// Its text may be longer than a text can be.
DBError ReadResult(auto&& read) {
  try {
    return read();
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  } catch (std::length_error const&) {
    return kErrorOutOfMemory;
  }
}

DBError GetResultText(Query const& query, unistring const& fieldSeparator, unistring const& rowSeparator,
                      unistring& text) {
  DBData value;
  std::int64_t const rows = query.GetColumnCount() == 0 ? 0 : query.GetResultSize();
  for (std::int64_t row = 1; row <= rows; ++row) {
    if (row > 1) text += rowSeparator;
    for (unsigned column = 0; column < query.GetColumnCount(); ++column) {
      if (column > 0) text += fieldSeparator;
      if (DBError const error = query.GetData(row, column, value); error != 0) return error;
      text += value.GetAsText().View();
    }
    CheckMemory(text.size() * 3 * sizeof(char16_t));  // it grows, and is copied in the end
  }
  return 0;
}

void SetError(DBError const& error, Locale const& locale, DBData& value) {
  static_cast<void>(value.SetAsText(u"ERROR: " + ErrorToString(error), locale));
}

DBError ExecuteSQLToText(DBFileUser& fileUser, unistring const& sql, DBDataVect const& parameters,
                         unistring const& fieldSeparator, unistring const& rowSeparator, bool selectsOnly,
                         DBData& result) {
  result.Clear(kDataText);
  std::unique_ptr<Query> query;
  DBError error = ParseAndExecute(fileUser, sql, MakeParameters(parameters), selectsOnly, query);
  if (error == 0) {
    error = ReadResult([&]() -> DBError {
      unistring text;
      if (DBError const lost = GetResultText(*query, fieldSeparator, rowSeparator, text); lost != 0)
        return lost;
      // Its numbers and times are written as in statements, whatever the file's language.
      Locale const locale = fileUser.GetLocale().WithFormatsOf(GetSqlLocale());
      return text.empty() ? DBError() : result.SetAsText(text, locale);
    });
  }
  if (error != 0) SetError(error, fileUser.GetLocale(), result);
  return error;
}

// ExecuteSQL(statement; field separator; row separator {; parameters...})
DBError SolveExecuteSQL(DBArguments const& arguments) {
  auto const* const fileUser = arguments.GetFileUser();
  if (!fileUser) return kErrorFileClosed;
  auto const getSeparator = [&](std::uint32_t index, char16_t const* usual) {
    unistring const given = arguments.GetText(index).AsUnistring();
    return given.empty() ? unistring(usual) : given;
  };
  unistring const sql = arguments.GetText(0).AsUnistring();
  unistring const fieldSeparator = getSeparator(1, u",");
  unistring const rowSeparator = getSeparator(2, u"\r");
  DBDataVect parameters;
  for (std::uint32_t i = 3; i < arguments.count; ++i) parameters.PushBack(arguments[i].GetData(fileUser));
  DBData result;
  DBError const error = ExecuteSQLCalc(const_cast<DBFileUser&>(*fileUser), sql, fieldSeparator, rowSeparator,
                                       parameters, result);
  // The reason in the result would pass for a value.
  if (error != 0) return error;
  arguments.Result().EditData(fileUser) = result;
  arguments.Result().Update();
  return 0;
}

}  // namespace

DBError ExecuteFileSQL(DBExpressionEnv const* env, Text const& sql, Text const& fileName,
                       DBDataVect const& parameters, DBRowVect& rows) {
  std::shared_ptr<DBFileUser> fileUser;
  DBError error = FindFile(env, fileName, fileUser);
  unistring const statement = sql.AsUnistring();
  std::shared_ptr<Parameters> const given = MakeParameters(parameters);
  rows.Clear();  // which may have had all of these, by a former statement
  std::unique_ptr<Query> query;
  if (error == 0) error = ParseAndExecute(*fileUser, statement, given, false, query);
  DBData value;
  if (error == 0) {
    error = ReadResult([&]() -> DBError {
      std::int64_t const count = query->GetColumnCount() == 0 ? 0 : query->GetResultSize();
      std::uint64_t memory = 0;
      for (std::int64_t row = 1; row <= count; ++row) {
        DBDataVect& values = rows.Add();
        for (unsigned column = 0; column < query->GetColumnCount(); ++column) {
          if (DBError const lost = query->GetData(row, column, value); lost != 0) return lost;
          values.PushBack(value);
          memory += sizeof value + value.GetAsText().GetLength() * sizeof(char16_t);
        }
        CheckMemory(memory);
      }
      return 0;
    });
  }
  if (error == 0) return 0;
  rows.Clear();
  SetError(error, Locale(), value);
  rows.Add().PushBack(value);
  return error;
}

DBError ExecuteFileSQLTextResult(DBExpressionEnv const* env, Text const& sql, Text const& fileName,
                                 DBDataVect const& parameters, DBData& result, std::uint16_t fieldSeparator,
                                 std::uint16_t rowSeparator) {
  std::shared_ptr<DBFileUser> fileUser;
  if (DBError const error = FindFile(env, fileName, fileUser); error != 0) {
    SetError(error, Locale(), result);
    return error;
  }
  auto const toText = [](std::uint16_t unit) { return unistring(1, static_cast<char16_t>(unit)); };
  return ExecuteSQLToText(*fileUser, sql.AsUnistring(), parameters, toText(fieldSeparator),
                          toText(rowSeparator), false, result);
}

DBError ExecuteSQLCalc(DBFileUser& fileUser, unistring const& sql, unistring const& fieldSeparator,
                       unistring const& rowSeparator, DBDataVect const& parameters, DBData& result) {
  return ExecuteSQLToText(fileUser, sql, parameters, fieldSeparator, rowSeparator, true, result);
}

void InstallSql() { DBOpcodes::Install(2302, SolveExecuteSQL); }

}  // namespace VQL
