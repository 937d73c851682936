#include "VQL.h"

#include <fstream>

#include "SqlFile.h"

namespace VQL {
namespace {

using StatementsTest = SqlFile;

// A statement, and below it "= " and its result, or "! " and how the text of its error begins.
TEST_F(StatementsTest, HaveTheirResults) {
  std::ifstream cases(TEST_DATA "/sql_statements.txt");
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
