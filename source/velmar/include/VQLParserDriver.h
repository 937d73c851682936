#pragma once

#include <memory>

#include "VQLQuery.h"

namespace Velmar {
class DBFileUser;
}  // namespace Velmar

namespace VQL {

// Reads one statement for a user of a file.
//
//   VQLParserDriver driver(u"SELECT name FROM people WHERE city = ?", *file, parameters);
//   if (DBError const error = driver.ParseQuery(); error == 0) query = driver.TakeQuery();
class VELMAR_EXPORT VQLParserDriver {
public:
  // Without parameters it makes some for itself; without cursors a statement can't use any.
  VQLParserDriver(unistring const& sql, DBFileUser& fileUser,
                  std::shared_ptr<Parameters> parameters = nullptr, SQLCursors* cursors = nullptr);
  ~VQLParserDriver();
  VQLParserDriver(VQLParserDriver const&) = delete;
  VQLParserDriver& operator=(VQLParserDriver const&) = delete;

  // 7: it is nested too deeply; 8309 and 8310 carry a VQLError. With `parseOnly` only its form is checked.
  DBError ParseQuery(bool parseOnly = false);
  std::unique_ptr<Query> TakeQuery() noexcept { return std::move(mQuery); }
  std::shared_ptr<Parameters> const& GetParameters() const noexcept { return mParameters; }
  // The text as one value, see Parameters.
  DBError GetParamValue(DBData& value);

private:
  DBError Read(bool parseOnly);
  bool HasNewSchema() const;
  DBError ReadValue(DBData& value) const;

  unistring const mText;
  DBFileUser& mFileUser;
  std::shared_ptr<Parameters> const mParameters;
  SQLCursors* const mCursors;
  std::unique_ptr<Query> mQuery;
};

}  // namespace VQL
