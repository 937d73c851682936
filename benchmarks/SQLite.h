#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <string>

#include "Benchmark.h"

// A connection to a file of SQLite, which most rows are measured beside. Whatever fails there ends the program.
class SQLite {
public:
  SQLite(std::string const& path, std::uint32_t cacheKB) {
    Check(sqlite3_open(path.c_str(), &mDatabase) == SQLITE_OK, "sqlite: can't open");
    Run("PRAGMA cache_size = -" + std::to_string(cacheKB));
  }
  ~SQLite() { sqlite3_close(mDatabase); }
  SQLite(SQLite const&) = delete;
  SQLite& operator=(SQLite const&) = delete;

  void Run(std::string const& sql) {
    Check(sqlite3_exec(mDatabase, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK, sql.c_str());
  }
  operator sqlite3*() const noexcept { return mDatabase; }

  // A statement that is read once and runs many times.
  class Statement {
  public:
    Statement(SQLite const& file, std::string const& sql) {
      Check(sqlite3_prepare_v2(file, sql.c_str(), -1, &mStatement, nullptr) == SQLITE_OK, sql.c_str());
    }
    ~Statement() { sqlite3_finalize(mStatement); }
    Statement(Statement const&) = delete;
    Statement& operator=(Statement const&) = delete;

    void Run() {  // one that has no rows
      Check(sqlite3_step(mStatement) == SQLITE_DONE, "sqlite: a statement failed");
      sqlite3_reset(mStatement);
    }
    operator sqlite3_stmt*() const noexcept { return mStatement; }

  private:
    sqlite3_stmt* mStatement = nullptr;
  };

private:
  sqlite3* mDatabase = nullptr;
};
