// Gives any text to SQL, beside tables with some rows. Build with clang:
//   cmake -B build/fuzz -DCMAKE_CXX_COMPILER=clang++ -DVELMAR_FUZZ=ON -DVELMAR_SANITIZER=address,undefined,fuzzer-no-link
//   ninja -C build/fuzz SqlFuzz && build/fuzz/tests/SqlFuzz -detect_leaks=0 CORPUS
// Begin with the statements of tests/data/sql_statements.txt, each in a file of its own.
#include <algorithm>

#include "../sql/SqlFile.h"

namespace VQL {

class AnyStatement : public SqlFile {
public:
  AnyStatement() {
    SetUp();
    MakeTables();
  }
  void Take(std::string sql) {
    std::replace(sql.begin(), sql.end(), '\0', ' ');
    Ask(sql, {DBData(), DBData()});
    if (++mCount % 2000 == 0) MakeTables();
  }

private:
  void TestBody() override {}
  void MakeTables() {
    for (char const* const sql :
         {"DROP TABLE people", "DROP TABLE orders",
          "CREATE TABLE people (id INT, name VARCHAR(50), city VARCHAR, age INT, born DATE, boss INT)",
          "CREATE TABLE orders (id INT, person INT, what VARCHAR, price DECIMAL(10,2), sent DATE)",
          "INSERT INTO people VALUES (1, 'Ann', 'Bern', 41, DATE '1983-05-07', NULL)",
          "INSERT INTO people (id, name, boss) VALUES (2, 'Bob', 1), (3, 'eve', 1)",
          "INSERT INTO orders VALUES (1, 1, 'lamp', 30, NULL), (2, 1, 'desk', 2.5, DATE '2024-02-28')"})
      Ask(sql);
  }
  int mCount = 0;
};

}  // namespace VQL

extern "C" int LLVMFuzzerTestOneInput(char const* data, std::size_t size) {
  static VQL::AnyStatement& statement = *new VQL::AnyStatement;
  statement.Take({data, size});
  return 0;
}
