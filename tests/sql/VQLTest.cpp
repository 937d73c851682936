#include "VQL.h"

#include <fstream>
#include <memory>
#include <set>

#include "../support/MachineClock.h"
#include "../support/Places.h"
#include "DBTransaction.h"
#include "SqlFile.h"
#include "VQLParserDriver.h"
#include "support/Task.h"
#include "vaultine/sql/ResultRows.h"

namespace VQL {
namespace {

// With as much memory for a result as usual, and with hardly any: then nearly each row leaves it.
class StatementsTest : public SqlFile, public ::testing::WithParamInterface<std::size_t> {
protected:
  StatementsTest() { ResultRows::sMostMemory = GetParam(); }
  ~StatementsTest() override { ResultRows::sMostMemory = mUsual; }

private:
  std::size_t const mUsual = ResultRows::sMostMemory;
};
INSTANTIATE_TEST_SUITE_P(, StatementsTest, ::testing::Values(ResultRows::sMostMemory, std::size_t{100}),
                         [](auto const& info) { return info.index == 0 ? "InMemory" : "InFiles"; });

// A statement, and below it "= " and its result, or "! " and how the text of its error begins.
TEST_P(StatementsTest, HaveTheirResults) {
  std::ifstream cases(std::string(kTestData) + "/sql_statements.txt");
  std::string statement;
  int count = 0;
  for (std::string line; std::getline(cases, line);) {
    if (line.empty() || line[0] == '#') continue;
    bool const isError = line[0] == '!';
    if (line[0] != '=' && !isError) {
      statement += (statement.empty() ? "" : "\n") + line;
      continue;
    }
    std::string const expected = (isError ? "ERROR: " : "") + (line.size() > 2 ? line.substr(2) : "");
    std::string result = Ask(statement);
    if (isError) result.resize(std::min(result.size(), expected.size()));
    EXPECT_EQ(result, expected) << statement;
    statement.clear();
    ++count;
  }
  EXPECT_GT(count, 100);
}

// An application keeps one variable for what its statements find.
using ResultsTest = SqlFile;
TEST_F(ResultsTest, WhatOneStatementFindsGoesIntoTheNext) {
  Ask("CREATE TABLE items (id INT, name VARCHAR)");
  ASSERT_EQ(Ask("INSERT INTO items VALUES (1, 'a chair with arms and a high back'), (2, 'a table for twelve "
                "or more')"),
            "");
  DBExpressionEnv const env(file.get());
  DBRowVect rows;
  ASSERT_EQ(ExecuteFileSQL(&env, Text(u"SELECT name FROM items WHERE id = 2"), Text(), {}, rows), 0);
  ASSERT_EQ(ExecuteFileSQL(&env, Text(u"SELECT id FROM items WHERE name = ?"), Text(), rows.At(0), rows), 0);
  ASSERT_EQ(rows.Size(), 1u);
  EXPECT_EQ(rows.At(0).At(0).GetAsNumber().AsLongLong(), 2);
}

// Midnight may come while a statement reads, and a long one stamps many records.
using TimesTest = SqlFile;
TEST_F(TimesTest, AStatementHasOneForAllRows) {
  constexpr int kDay = 86400;
  struct Hurry {
    Hurry() { Velmar::MachineClock::jumps = kDay; }
    ~Hurry() { Velmar::MachineClock::jumps = Velmar::MachineClock::isAhead = 0; }
  } const hurry;
  Ask("CREATE TABLE items (id INT)");
  ASSERT_EQ(Ask("INSERT INTO items VALUES (1), (2), (3)"), "");
  VQLParserDriver driver(u"SELECT CURRENT_DATE, CURTIMESTAMP, CURRENT_TIMESTAMP(id), TIME() FROM items",
                         *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const query = driver.TakeQuery();
  DBTransaction transaction;
  Task task(0, Task::kCancellable, 0, 0);
  std::set<std::int64_t> days;
  DBData value;
  for (std::size_t run = 1; run <= 2; ++run) {
    ASSERT_EQ(query->Execute(transaction, task), 0);
    ASSERT_EQ(query->GetResultSize(), 3);
    for (std::int64_t row = 1; row <= 3; ++row) {
      for (unsigned column = 0; column < 3; ++column) {
        ASSERT_EQ(query->GetData(row, column, value), 0);
        days.insert(value.GetAsTimeStamp().GetDaysSinceEpoch());
      }
      ASSERT_EQ(query->GetData(row, 3, value), 0);
      EXPECT_EQ(value.GetNativeType(), kDataTime);
    }
    EXPECT_EQ(days.size(), run);  // each has its own
  }
}

}  // namespace
}  // namespace VQL
