// Statements beside SQLite with the same tables and indexes, each read once and run with other values every
// time. Results are read whole.
#include <cstdio>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "DBSession.h"
#include "DBTransaction.h"
#include "SQLite.h"
#include "VQLParserDriver.h"
#include "VaultineController.h"
#include "support/Task.h"

using namespace VQL;

namespace {

constexpr int kPeople = 1'000'000;
constexpr int kOrders = 100'000;
constexpr int kCities = 5'000;
// Rows in one INSERT. Fill writes whole batches only, so kPeople and kOrders have to be multiples
// of it: they make 50 and 5 statements.
constexpr int kBatch = 20'000;
constexpr std::uint32_t kCacheKB = 400 << 10;

// A statement of ours that is run many times.
class OurStatement {
public:
  // The parser gets the same Parameters object that Bind writes to, so new values reach the query
  // without its being parsed again.
  OurStatement(DBFileUser& file, std::string const& sql) : mParameters(std::make_shared<Parameters>()) {
    VQLParserDriver driver(unistring::FromUTF8(sql), file, mParameters);
    DBError const error = driver.ParseQuery();
    if (error != 0) Check(false, (sql + ": " + ErrorToString(error).ToUTF8()).c_str());
    mQuery = driver.TakeQuery();
  }
  // Parameters count from 0 here; the peer's Bind adds one, as SQLite counts from 1.
  void Bind(unsigned number, int value) {
    DBData data;
    data.SetAsNumber(FixPt(value));
    mParameters->SetDynamicParameter(number, data);
  }
  // Runs the query in the caller's transaction and does not commit. It adds up the first column,
  // so each row is really fetched and the sum can be compared with the peer's.
  double Run(DBTransaction& transaction) {
    Task task(0, Task::kCancellable, 0, 0);
    DBError const error = mQuery->Execute(transaction, task);
    if (error != 0) Check(false, ErrorToString(error).ToUTF8().c_str());
    double sum = 0;
    // Rows count from 1 and columns from 0. A statement without columns, such as an INSERT, skips
    // the loop and gives 0.
    for (std::int64_t row = 1; mQuery->GetColumnCount() > 0 && row <= mQuery->GetResultSize(); ++row) {
      mQuery->GetData(row, 0, mValue);
      sum += static_cast<double>(mValue.GetAsNumber().AsLongLong());
    }
    return sum;
  }
  // With its own transaction for each run, as SQLite does for a statement outside BEGIN.
  double Run() {
    DBTransaction transaction;
    double const sum = Run(transaction);
    Check(transaction.Commit() == 0, "can't commit");
    return sum;
  }

private:
  std::shared_ptr<Parameters> mParameters;
  std::unique_ptr<Query> mQuery;
  DBData mValue;
};

class TheirStatement {
public:
  TheirStatement(SQLite const& file, std::string const& sql) : mStatement(file, sql) {}
  void Bind(unsigned number, int value) { sqlite3_bind_int(mStatement, static_cast<int>(number) + 1, value); }
  double Run() {
    double sum = 0;
    while (sqlite3_step(mStatement) == SQLITE_ROW) sum += sqlite3_column_double(mStatement, 0);
    // Lets the next Bind succeed, and ends the transaction that SQLite opened for this statement
    // alone.
    sqlite3_reset(mStatement);
    return sum;
  }

private:
  SQLite::Statement const mStatement;
};

// Builds both databases from the same text: each batch of rows is written out once and then run on
// both, so they hold the same random values.
struct Files {
  explicit Files(std::string const& folder) : theirs(folder + "/sql.sqlite", kCacheKB) {
    UniversalPath const path(unistring::FromUTF8(folder + "/sql.jkd12"));
    Check(session.CreateFileUser(ours, path) == 0, "can't create a file");
    theirs.Run("PRAGMA journal_mode = WAL");
    Both("CREATE TABLE people (id INT, city INT, amount INT)");
    Both("CREATE TABLE orders (buyer INT, price INT)");
    std::mt19937 random(7);
    Fill("people", kPeople, [&](int i) {
      return std::to_string(i) + ", " + std::to_string(random() % kCities) + ", " +
             std::to_string(random() % 1'000'000);
    });
    Fill("orders", kOrders,
         [&](int) { return std::to_string(random() % kPeople) + ", " + std::to_string(random() % 10'000); });
    // The indexes come after the rows, so the load does not have to keep them up. The two
    // spellings differ because ours is given no index name.
    Both("CREATE INDEX i1 ON people (id)", "CREATE INDEX ON people (id)");
    Both("CREATE INDEX i2 ON people (amount)", "CREATE INDEX ON people (amount)");
  }

  void Both(std::string const& their, std::string const& our) {
    theirs.Run(their);
    OurStatement(*ours, our).Run();
  }
  void Both(std::string const& sql) { Both(sql, sql); }
  void Fill(std::string const& table, int count, auto&& makeRow) {
    for (int i = 0; i < count;) {
      std::string sql = "INSERT INTO " + table + " VALUES ";
      // The inner loop moves i on for the outer one. Row 20,000 starts a statement, since its
      // remainder is 0, and gets no comma; row 20,001 does.
      for (int end = i + kBatch; i < end; ++i) sql += (i % kBatch ? ", (" : "(") + makeRow(i) + ")";
      Both(sql);
    }
  }
  // The same statement for both, `rows` of which are counted as one operation each.
  void Compare(char const* row, std::string const& sql, int runs, auto&& bind,
               std::string const& their = {}) {
    OurStatement our(*ours, sql);
    TheirStatement other(theirs, their.empty() ? sql : their);
    // Binds the values for run i before each run, so every pass, on either side, goes through the
    // same series of values.
    auto const run = [&](auto& statement) {
      double sum = 0;
      for (int i = 0; i < runs; ++i) {
        bind(statement, i);
        sum += statement.Run();
      }
      return sum;
    };
    double const ourSum = run(our), theirSum = run(other);
    // One pass of each is compared before any timing, which also warms both caches. The margin is
    // relative; when the peer's sum is 0, as for an UPDATE, ours has to be exactly 0.
    Check(std::abs(ourSum - theirSum) <= 1e-6 * std::abs(theirSum), (sql + ": other results").c_str());
    CompareWithPeer(
        row, "sqlite", runs, [&] { Consume(run(our)); }, [&] { Consume(run(other)); });
  }

  DBSession session;
  std::shared_ptr<DBFileUser> ours;
  SQLite theirs;
};

}  // namespace

int main() {
  std::string const folder =
      std::filesystem::temp_directory_path() / ("bench_sql" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  VaultineController engine;
  Check(engine.Start(true, kCacheKB, nullptr, false, false), "the engine does not start");
  {
    Files files(folder);
    // For statements without parameters.
    auto const nothing = [](auto&, int) {};
    // Steps of 997 spread the lookups over the table: 0, 997, 1,994 and so on to 996,003 for the
    // last of the thousand, so no id comes twice.
    files.Compare("one_row", "SELECT amount FROM people WHERE id = ?", 1000,
                  [](auto& statement, int i) { statement.Bind(0, i * 997 % kPeople); });
    // Run 0 asks for amounts 0 to 1,000, run 99 for 891,000 to 892,000. Amounts are spread evenly
    // below a million, so each range finds about a thousand people.
    files.Compare("range", "SELECT id FROM people WHERE amount BETWEEN ? AND ?", 100,
                  [](auto& statement, int i) {
                    statement.Bind(0, i * 9'000);
                    statement.Bind(1, i * 9'000 + 1'000);
                  });
    // Buyers are drawn from the existing ids, and an id belongs to one person, so this gives one
    // row for each order.
    files.Compare("join", "SELECT p.amount FROM orders o JOIN people p ON p.id = o.buyer", 1, nothing);
    files.Compare("group", "SELECT COUNT(*), SUM(amount) FROM people GROUP BY city", 1, nothing);
    // Many people share a city; the id after it settles which ten come first, so both sides give
    // the same rows.
    files.Compare("first_of_order", "SELECT id FROM people ORDER BY city, id FETCH FIRST 10 ROWS ONLY", 1,
                  nothing, "SELECT id FROM people ORDER BY city, id LIMIT 10");
    files.Compare("count", "SELECT COUNT(*) FROM people", 1, nothing);
    // Changes about a tenth of the people. It comes after the rows that group or sort by city,
    // since it changes that column.
    files.Compare("update", "UPDATE people SET city = city + 1 WHERE amount < 100000", 1, nothing);
    {
      OurStatement our(*files.ours, "INSERT INTO orders VALUES (?, ?)");
      TheirStatement their(files.theirs, "INSERT INTO orders VALUES (?, ?)");
      // How to run is passed in, because ours needs the open transaction as an argument while the
      // peer's connection already has one.
      auto const insert = [](auto& statement, auto&& run) {
        for (int i = 0; i < kOrders; ++i) {
          statement.Bind(0, i);
          statement.Bind(1, i % 1000);
          run();
        }
      };
      CompareWithPeer(
          "insert", "sqlite", kOrders,
          [&] {
            // All the inserts share one transaction on both sides, so the row measures the
            // statements and a single commit.
            DBTransaction transaction;
            insert(our, [&] { our.Run(transaction); });
            Check(transaction.Commit() == 0, "can't commit");
          },
          [&] {
            files.theirs.Run("BEGIN");
            insert(their, [&] { their.Run(); });
            files.theirs.Run("COMMIT");
          });
    }
    // Closed while the engine still runs, and before the folder is removed.
    Check(files.session.CloseFileUser(files.ours) == 0, "can't close the file");
  }
  std::filesystem::remove_all(folder);
}
