#include "VQL.h"

#include <fstream>

#include "../support/Places.h"
#include "SqlFile.h"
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

}  // namespace
}  // namespace VQL
