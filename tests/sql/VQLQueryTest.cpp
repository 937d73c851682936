#include "VQLQuery.h"

#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <functional>
#include <thread>

#include "../files/Accounts.h"
#include "../files/Meanwhile.h"
#include "../files/SessionWith.h"
#include "../guests/NotForGuests.h"
#include "../records/FunctionOfTest.h"
#include "../records/LateIndex.h"
#include "../records/WhileRecordsChange.h"
#include "../schema/DefineField.h"
#include "../support/FullDisks.h"
#include "../support/Sanitized.h"
#include "../support/WaitFor.h"
#include "DBAuthFile.h"
#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBPrivileges.h"
#include "DBSchema.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "DBValueListIter.h"
#include "SqlFile.h"
#include "VQLParserDriver.h"
#include "support/Task.h"
#include "vaultine/sql/ResultRows.h"

namespace VQL {
namespace {

DBData MakeText(unistring const& text) {
  DBData data;
  static_cast<void>(data.SetAsText(text, Locale()));
  return data;
}
DBData MakeNumber(int number) {
  DBData data;
  data.SetAsNumber(FixPt(number));
  return data;
}

class VQLQueryTest : public SqlFile {
protected:
  void SetUp() override {
    SqlFile::SetUp();
    Ask("CREATE TABLE stock (id INT, name VARCHAR(20), amount INT)");
    Ask("CREATE TABLE items (id INT, name VARCHAR(20), amount INT)");
    ASSERT_EQ(Ask("INSERT INTO items VALUES (1, 'nail', 70), (2, 'saw', 3), (3, 'rope', 12)"), "");
  }
  // As a caller does it who keeps his transaction and cursors.
  std::string Run(std::string const& sql) {
    VQLParserDriver driver(unistring::FromUTF8(sql), *file, nullptr, &cursors);
    DBError error = driver.ParseQuery();
    if (error == 0) error = driver.TakeQuery()->Execute(transaction, task);
    return error == 0 ? "" : ErrorToString(error).ToUTF8();
  }
  // An unstored one.
  void AddCalculation(char16_t const* table, char16_t const* name, char16_t const* formula,
                      DBDataType type = kDataNumber) {
    HBSerialKey<7> alias = KUnknown;
    ASSERT_TRUE(file->GetTableAliasCatalog().GetKeyByName(table, alias));
    DBSchema schema(*file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(file->GetTableAliasCatalog().GetBaseTableKey(alias));
    DefineField(fields, name, DBField::kCalculation, type, [&](DBField& field) {
      field.SetOptions(DBField::kUnstored);
      ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, HBSerialKey<5>(alias), Text(unistring(formula))),
                0);
    });
    ASSERT_EQ(schema.Commit(), 0);
  }
  // It replaces what there is whenever a field changes that the formula reads.
  void EnterByItself(char16_t const* table, char16_t const* name, char16_t const* formula,
                     std::uint32_t options = DBField::kReplaceExisting) {
    DBSchema schema(*file);
    HBSerialKey<5> const key = file->GetTableAliasCatalog().GetKeyByName(table);
    DBFieldCatalog& fields = schema.GetFieldCatalog(key);
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, fields.GetKeyByName(name));
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(field.GetOptions() | DBField::kEnterCalculation | options);
    ASSERT_EQ(field.SetCalculation(DBField::kEntryFormula, key, Text(unistring(formula))), 0);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  void NumberAtCommit(char16_t const* table, char16_t const* name) {
    DBSchema schema(*file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(file->GetTableCatalog().GetKeyByName(table));
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, fields.GetKeyByName(name));
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(field.GetOptions() | DBField::kEnterSerialOnCommit);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // A table of another file, which has it as "people".
  void AddBuyers(std::shared_ptr<DBFileUser>& people) {
    ASSERT_EQ(session.CreateFileUser(people, engine.GetPath("People.jkd12")), 0);
    Ask(*people, "CREATE TABLE people (id INT, name VARCHAR, town VARCHAR)");
    Ask(*people, "INSERT INTO people VALUES (1, 'Ann', 'Bern'), (2, 'Łucja', 'Łódź')");
    DBFileReference reference(*file, KUnknown);
    ASSERT_EQ(reference.Create(), 0);
    ASSERT_EQ(reference.SetName(u"People"), 0);
    ASSERT_TRUE(reference.Set({UniversalPath(u"People.jkd12")}));
    ASSERT_EQ(reference.Commit(), 0);
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *people), 0);
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*people, *file), 0);
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    DBTableAlias buyers(schema.GetTableAliasCatalog(), KUnknown);
    HBSerialKey<7> alias = KUnknown;
    ASSERT_TRUE(people->GetTableAliasCatalog().GetKeyByName(u"people", alias));
    ASSERT_EQ(buyers.Create(people->GetTableAliasCatalog().GetBaseTableKey(alias),
                            HBSerialKey<5>(reference.GetKey())),
              0);
    ASSERT_EQ(buyers.SetName(u"buyers"), 0);
    ASSERT_EQ(buyers.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // Two sessions take the same step again and again. How many have succeeded.
  int TakeSteps(unistring const& statement) {
    constexpr int kSteps = 200;
    std::atomic<int> done{0};
    auto const work = [&] {
      DBSession own;
      std::shared_ptr<DBFileUser> user;
      EXPECT_EQ(own.OpenFileUser(user, engine.GetPath()), 0);
      DBExpressionEnv const env(user.get());
      DBData result;
      for (int i = 0; i < kSteps; ++i) {
        if (ExecuteFileSQLTextResult(&env, Text(statement), Text(), {}, result, u',', u'|') == 0) ++done;
      }
    };
    std::thread other(work);
    work();
    other.join();
    return done;
  }
  // Of somebody, with the password x, who may read the records for which a formula is true.
  void AddLimitedAccount(char16_t const* name, char16_t const* table, char16_t const* formula) {
    DBPrivileges set(*file, KUnknown);
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(name), 0);
    Limit(set, table, formula);
    AddAccount(*file, name, u"x", set.GetKey());
  }
  void Limit(DBPrivileges& set, char16_t const* table, char16_t const* formula) {
    HBSerialKey<5> const alias(file->GetTableAliasCatalog().GetKeyByName(table));
    HBSerialKey<5> const key = file->GetTableAliasCatalog().GetBaseTableKey(alias);
    DBAccess access;
    access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
    set.SetTableAccess(key, access);
    ASSERT_EQ(set.SetCalculation(key, DBAccess::kView, alias, Text(unistring(formula)), Locale()), 0);
    ASSERT_EQ(set.Commit(), 0);
  }
  std::string Items() { return Ask("SELECT id, name, amount FROM items ORDER BY id"); }

  SQLCursors cursors;
  DBTransaction transaction;
  Task task{0, Task::kCancellable, 0, 0};
};

TEST_F(VQLQueryTest, ParametersAreValuesForEachRun) {
  auto const parameters = std::make_shared<Parameters>();
  VQLParserDriver driver(u"SELECT id FROM items WHERE name = :name OR amount > :least", *file, parameters);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const query = driver.TakeQuery();
  auto const run = [&] {
    EXPECT_EQ(query->Execute(transaction, task), 0);
    std::string ids;
    DBData id;
    for (std::int64_t row = 1; row <= query->GetResultSize(); ++row) {
      query->GetData(row, 0, id);
      ids += id.GetAsText().AsUnistring().ToUTF8();
    }
    return ids;
  };
  EXPECT_EQ(run(), "");  // with NULL for both
  parameters->SetParameter(u"NAME", MakeText(u"saw"));
  EXPECT_EQ(run(), "2");
  parameters->SetParameter(u"least", MakeNumber(20));
  EXPECT_EQ(run(), "12");
  parameters->SetParameter(u"name", MakeText(u"x' OR '1' = '1"));
  EXPECT_EQ(run(), "1");

  EXPECT_EQ(Ask("DELETE FROM items WHERE name = ?", {MakeText(u"")}), "");
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM items"), "3");
  EXPECT_EQ(Ask("INSERT INTO items VALUES (?, ?, ?)", {MakeNumber(4), MakeText(u"O'Hara"), MakeText(u"")}),
            "");
  EXPECT_EQ(Ask("SELECT * FROM items WHERE id = ? AND name = ?", {MakeNumber(4), MakeText(u"O'Hara")}),
            "4,O'Hara,");
  EXPECT_EQ(Ask("SELECT id FROM items WHERE ? PART OF '1' OR ? LIKE name", {MakeNumber(1), MakeNumber(5)}),
            "1|2|3|4");
  DBData date;
  date.SetAsDate(DateTime(u"2024-05-07", Locale::kExact));
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM items WHERE amount - amount = ?", {date}), "0");  // a date is no 0
  DBData truth;
  ASSERT_EQ(DBExpressionEnv(file.get()).Evaluate(Text(u"1 = 1"), truth), 0);
  EXPECT_EQ(Ask("SELECT ? FROM items WHERE id = 1 UNION ALL SELECT ? FROM items WHERE id = 1 UNION ALL "
                "SELECT ? FROM items WHERE id = 1 ORDER BY 1",
                {MakeNumber(5), date, truth}),
            "1|5|2024-05-07");
  EXPECT_EQ(
      Ask("SELECT TRIM(? FROM ?) FROM items WHERE id = ?", {MakeText(u"xax"), MakeText(u"x"), MakeNumber(1)}),
      "a");
  EXPECT_TRUE(Ask("SELECT id FROM items WHERE id = ? AND name = :x").starts_with("ERROR: VQL0032/"));
  EXPECT_TRUE(Ask("SELECT id FROM items WHERE ? = ?").starts_with("ERROR: VQL0031/"));
}

// Those for numbers and dates are written as in statements.
TEST_F(VQLQueryTest, ParametersAreNeverCut) {
  DBSession other;
  std::shared_ptr<DBFileUser> german;
  ASSERT_EQ(other.CreateFileUser(german, engine.GetPath("Artikel.jkd12"), Locale::kGerman), 0);
  Ask(*german, "CREATE TABLE items (price DECIMAL, sold DATE)");
  ASSERT_EQ(Ask(*german, "INSERT INTO items VALUES (1, DATE '2024-01-02')"), "");
  struct {
    char16_t const *column, *text;
    DBDataType type;
    int error;
    char const* items;
  } const cases[] = {{u"price", u"12,50", kDataText, 8309, "1,2024-01-02"},
                     {u"price", u"12,50", kDataNumber, 0, "12.5,2024-01-02"},
                     {u"price", u"7.25", kDataText, 0, "7.25,2024-01-02"},
                     {u"sold", u"7. Mai", kDataText, 500, "7.25,2024-01-02"},
                     {u"sold", u"7.5.2024", kDataDate, 0, "7.25,2024-05-07"},
                     {u"sold", u"2024-06-08", kDataText, 0, "7.25,2024-06-08"}};
  for (auto const& [column, text, type, error, items] : cases) {
    SCOPED_TRACE(unistring(text).ToUTF8());
    auto const parameters = std::make_shared<Parameters>();
    VQLParserDriver driver(unistring(u"UPDATE items SET ") + column + u" = ?", *german, parameters);
    ASSERT_EQ(driver.ParseQuery(), 0);
    std::unique_ptr<Query> const query = driver.TakeQuery();
    DBData value;
    ASSERT_EQ(value.SetAsText(text, german->GetLocale(), type), 0);
    parameters->SetDynamicParameter(0, value);
    DBTransaction changes;
    EXPECT_EQ(query->Execute(changes, task), error);
    EXPECT_EQ(changes.Commit(), 0);
    EXPECT_EQ(Ask(*german, "SELECT * FROM items"), items);
  }
}

TEST_F(VQLQueryTest, ParametersAreReadFromLiterals) {
  struct {
    char16_t const* text;
    int error;
    char const* value;
  } const cases[] = {{u"'It''s'", 0, "It's"}, {u"-12.5", 0, "-12.5"}, {u"DATE '2024-05-07'", 0, "2024-05-07"},
                     {u"NULL", 0, ""},        {u"", 20401, ""},       {u"abc", 8310, ""},
                     {u"-'a'", 8310, ""},     {u"DATE 5", 8310, ""}};
  for (auto const& [text, error, value] : cases) {
    Parameters parameters;
    VQLParserDriver driver(text, *file);
    EXPECT_EQ(parameters.SetDynamicParameter(0, driver), error) << unistring(text).ToUTF8();
    EXPECT_EQ(parameters.GetDynamicParameter(0).GetAsText().AsUnistring().ToUTF8(), value);
  }
}

TEST_F(VQLQueryTest, DeepTextsNeitherCrashNorHang) {
  auto const ask = [&](std::string const& open, int count, std::string const& inner,
                       std::string const& close) {
    std::string sql = "SELECT id FROM items WHERE id = ";
    for (int i = 0; i < count; ++i) sql += open;
    sql += inner;
    for (int i = 0; i < count; ++i) sql += close;
    return Ask(sql);
  };
  EXPECT_EQ(ask("ABS(", 200, "2", ")"), "2");
  EXPECT_EQ(ask("((", 200, "2", "))"), "2");
  for (char const* const open :
       {"(", "ABS(", "- (", "CASE WHEN id = ", "(SELECT id FROM items WHERE id = ", "1 ** "}) {
    ask(open, 30'000, "1", open[std::strlen(open) - 1] == '(' ? ")" : "");
    EXPECT_TRUE(lastError == 7 || lastError == VQLError::kSyntax) << open << lastError.GetCode();
  }
  for (char const* const next : {" CROSS JOIN items", " UNION SELECT id FROM items"}) {
    std::string all = "SELECT id FROM items";
    for (int i = 0; i < 100'000; ++i) all += next;
    Ask(all);
    EXPECT_EQ(lastError, 7) << next;
  }
  // Each value within is asked for once.
  EXPECT_EQ(ask("COALESCE(", 64, "id", ", 0)"), "1|2|3");
  EXPECT_EQ(ask("NULLIF(", 64, "id", ", 0)"), "1|2|3");
  EXPECT_EQ(ask("CASE ", 64, "id", " WHEN 1 THEN 1 WHEN 2 THEN 2 ELSE 3 END"), "1|2|3");
  std::string all = "SELECT id FROM items WHERE id = 1";
  for (int i = 0; i < 20'000; ++i) all += " OR id = 1 + 0";
  EXPECT_EQ(Ask(all), "1");
  std::string queries = "SELECT id FROM items i WHERE id = 1";
  for (int i = 0; i < 30; ++i) queries += " AND EXISTS (SELECT id FROM items o WHERE o.id = i.id)";
  EXPECT_EQ(Ask(queries), "1");
  queries += " AND EXISTS (SELECT id FROM items o WHERE o.id = i.id)";
  EXPECT_TRUE(Ask(queries).starts_with("ERROR: VQL0004/"));
}

// Rows of literals take hardly more than their text. What is too large for the memory is refused.
TEST_F(VQLQueryTest, LongTextsNeedLittleMemory) {
#ifdef VELMAR_SANITIZED
  GTEST_SKIP() << "the sanitizers want all addresses for themselves";
#endif
  constexpr int kValues = 300'000;
  constexpr long kMost = 300 << 20;
  std::string rows = "INSERT INTO items (id) VALUES (0)";
  std::string columns = "SELECT id";
  for (int i = 1; i < kValues; ++i) {
    rows += ", (" + std::to_string(i) + ")";
    columns += ", ?";
  }
  VQLParserDriver insert(unistring::FromUTF8(rows), *file);
  VQLParserDriver select(unistring::FromUTF8(columns + " FROM items"), *file);
  VQLParserDriver wide(u"INSERT INTO items (id, name) VALUES (4, 'x'), (5, SPACE(500000000))", *file);
  ASSERT_EQ(wide.ParseQuery(), 0);
  std::unique_ptr<Query> const query = wide.TakeQuery();
  long pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  rlimit former{};
  ASSERT_EQ(::getrlimit(RLIMIT_AS, &former), 0);
  rlimit little = former;
  little.rlim_cur = static_cast<rlim_t>(pages * ::getpagesize() + kMost);
  ASSERT_EQ(::setrlimit(RLIMIT_AS, &little), 0);
  DBError const inserted = insert.ParseQuery();
  DBError const selected = select.ParseQuery();
  DBError const executed = query->Execute(transaction, task);
  ASSERT_EQ(::setrlimit(RLIMIT_AS, &former), 0);
  EXPECT_EQ(inserted, 0);
  EXPECT_EQ(selected, kErrorOutOfMemory);

  // One that ran into it has left nothing, and may not be whole itself any more.
  EXPECT_EQ(executed, kErrorOutOfMemory);
  EXPECT_EQ(transaction.GetRowCount(), 0);
  EXPECT_EQ(query->Execute(transaction, task), VQLError::kMeaning);
}

TEST_F(VQLQueryTest, CursorsStandOnRecords) {
  EXPECT_EQ(Run("DECLARE c CURSOR FOR SELECT name FROM items ORDER BY name"), "");
  EXPECT_TRUE(Run("DECLARE C CURSOR FOR SELECT id FROM items").starts_with("VQL0036/"));
  EXPECT_TRUE(Run("FETCH c").starts_with("VQL0039/"));
  EXPECT_EQ(Run("OPEN c"), "");
  SQLCursorEntry* const cursor = cursors.FindCursor(u"c");
  ASSERT_TRUE(cursor);
  auto const fetch = [&](char const* where) {
    EXPECT_EQ(Run("FETCH " + std::string(where) + " FROM c"), "");
    DBData name;
    return cursor->GetData(0, name) == 0 ? name.GetAsText().AsUnistring().ToUTF8() : "-";
  };
  EXPECT_EQ(fetch("NEXT"), "nail");
  EXPECT_EQ(fetch("LAST"), "saw");
  EXPECT_EQ(fetch("ABSOLUTE 2"), "rope");
  EXPECT_EQ(Run("UPDATE items SET amount = 99 WHERE CURRENT OF c"), "");
  EXPECT_EQ(fetch("NEXT"), "saw");
  EXPECT_EQ(Run("DELETE FROM items WHERE CURRENT OF c"), "");
  EXPECT_EQ(fetch("NEXT"), "-");
  EXPECT_FALSE(cursor->IsInRange());
  EXPECT_EQ(Run("UPDATE items SET amount = 1 WHERE CURRENT OF c"), "The cursor is not open.");
  EXPECT_TRUE(Run("DELETE FROM stock WHERE CURRENT OF c").starts_with("VQL0041/"));
  EXPECT_EQ(Run("CLOSE c"), "");
  EXPECT_EQ(Run("DEALLOCATE c"), "");
  EXPECT_TRUE(Run("OPEN c").starts_with("VQL0037/"));
  EXPECT_EQ(Run("DECLARE d CURSOR FOR SELECT COUNT(*) FROM items"), "");
  EXPECT_TRUE(Run("DELETE FROM items WHERE CURRENT OF d").starts_with("VQL0040/"));
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Items(), "1,nail,70|3,rope,99");
}

// A statement sees its own user's new records, and later those of all others.
TEST_F(VQLQueryTest, RunsSeeWhatThereIs) {
  VQLParserDriver driver(u"SELECT id FROM items WHERE amount > 0", *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const query = driver.TakeQuery();
  auto const count = [&] { return query->Execute(transaction, task) == 0 ? query->GetResultSize() : -1; };
  EXPECT_EQ(count(), 3);
  DBData value;
  for (std::int64_t const row : {0, 4}) EXPECT_EQ(query->GetData(row, 0, value), 101) << row;
  EXPECT_EQ(Run("INSERT INTO items VALUES (4, 'axe', 1)"), "");
  EXPECT_EQ(count(), 4);
  EXPECT_EQ(transaction.Commit(), 0);
  Ask("INSERT INTO items VALUES (5, 'file', 2)");
  EXPECT_EQ(count(), 5);
  EXPECT_EQ(Run("DELETE FROM items WHERE id > 3"), "");
  EXPECT_EQ(count(), 3);
  transaction.Abort();
  EXPECT_EQ(count(), 5);
}

// Somebody types the next letter while the handler lets him.
TEST_F(VQLQueryTest, NoRunBeginsWithinAnother) {
  VQLParserDriver driver(u"SELECT id FROM items WHERE amount > 0", *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const query = driver.TakeQuery();
  struct Window : TaskHandler {
    explicit Window(Query& shown) : query(shown) { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Window() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task&) override {
      if (std::exchange(isTyped, true)) return true;
      DBTransaction other;
      Task inner(0, Task::kCancellable, 0, 0);
      EXPECT_EQ(query.Execute(other, inner), kErrorInUse);
      return true;
    }
    Query& query;
    bool isTyped = false;
  } window(*query);
  for (bool const isTyped : {false, true}) {
    EXPECT_EQ(window.isTyped, isTyped);
    Task outer(0, Task::kCancellable, 0, 0);
    EXPECT_EQ(query->Execute(transaction, outer), 0);
    EXPECT_EQ(query->GetResultSize(), 3);
  }
}

// For others they are in use, also for another transaction of the same session.
TEST_F(VQLQueryTest, NewRecordsChangeWithTheirTransaction) {
  EXPECT_EQ(Run("INSERT INTO items VALUES (4, 'axe', 1), (5, 'file', 2)"), "");
  for (char const* const sql :
       {"UPDATE items SET amount = 0 WHERE id = 4", "DELETE FROM items WHERE id = 5"}) {
    Ask(sql);
    EXPECT_EQ(lastError, 301) << sql;
  }
  EXPECT_EQ(Run("UPDATE items SET amount = amount + 1 WHERE id > 2"), "");
  EXPECT_EQ(Run("DELETE FROM items WHERE amount = 3"), "");  // one was there before
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Items(), "1,nail,70|3,rope,13|4,axe,2");
}

TEST_F(VQLQueryTest, NewRecordsAreNotAmongThoseThatTheirValuesAreTakenFrom) {
  ASSERT_EQ(Ask("INSERT INTO items (id, amount) VALUES ((SELECT COUNT(*) FROM items) + 1, 5), "
                "((SELECT MAX(i.id) FROM items i) + 2, (SELECT COUNT(*) FROM items)), "
                "(6, CASE WHEN 4 IN (SELECT i.id FROM items i) THEN 0 ELSE 1 END)"),
            "");
  EXPECT_EQ(Ask("SELECT id, amount FROM items WHERE id > 3 ORDER BY id"), "4,5|5,3|6,1");
}

// A guest may not have heard yet that the table he knows has gone: what he changes is in the one that has its name now.
TEST_F(VQLQueryTest, ChangesAreMadeInTheTableThatHasTheName) {
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession otherSession;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(otherSession.OpenFileUser(other, engine.GetPath()), 0);
  struct {
    char const* sql;
    char const* items;
  } const changes[] = {
      {"UPDATE items SET amount = amount + 1", "1,nail,71|2,saw,4"},
      {"DELETE FROM items WHERE id = 2", "1,nail,70"},
      {"INSERT INTO items (id, name, amount) SELECT id + 2, name, amount FROM items WHERE id = 1",
       "1,nail,70|2,saw,3|3,nail,70"},
      {"INSERT INTO items (id, name, amount) VALUES (3, 'rope', 12)", "1,nail,70|2,saw,3|3,rope,12"},
  };
  for (auto const& change : changes) {
    for (bool const isKnown : {true, false}) {
      if (isKnown) Ask(*other, "SELECT id FROM items");
      ASSERT_EQ(Ask("DROP TABLE items"), "");
      ASSERT_EQ(Ask("CREATE TABLE items (amount INT, id INT, name VARCHAR(20))"), "");
      ASSERT_EQ(Ask("INSERT INTO items (id, name, amount) VALUES (1, 'nail', 70), (2, 'saw', 3)"), "");
      EXPECT_EQ(Ask(*other, change.sql), "");
      EXPECT_EQ(Items(), change.items) << change.sql;
    }
  }
}

// Many rows of one table are searched for together, with and without an index, and also while some are changed.
TEST_F(VQLQueryTest, JoinsOfManyRowsFindEachMatch) {
  constexpr int kRows = 1000;
  std::string rows;
  for (int i = 0; i < kRows; ++i) {
    rows += i == 0 ? "(" : ", (";
    rows += std::to_string(i) + ", '" + std::string(1, static_cast<char>('a' + i % 5)) + "', " +
            (i % 10 == 0 ? "NULL" : std::to_string(i * 7 % 300)) + ")";
  }
  ASSERT_EQ(Ask("INSERT INTO stock VALUES " + rows), "");
  // The column that tells the rows apart gets an index for it, and not the other one.
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM stock a JOIN stock b ON a.name = b.name AND a.id = b.id"), "1000");
  EXPECT_EQ(Ask("CREATE INDEX ON stock (name)"), "");
  char const* const inner = "SELECT COUNT(*), SUM(b.id) FROM stock a JOIN stock b ON b.id = a.amount";
  char const* const outer =
      "SELECT a.name, COUNT(*), COUNT(b.id) FROM stock a LEFT JOIN stock b ON b.amount = a.id GROUP BY "
      "a.name";
  std::int64_t sum = 0;
  int matches[300] = {};
  for (int i = 0; i < kRows; ++i) {
    if (i % 10 == 0) continue;
    sum += i * 7 % 300;
    ++matches[i * 7 % 300];
  }
  std::string groups;
  for (int name = 0; name < 5; ++name) {
    int all = 0;
    int found = 0;
    for (int i = name; i < kRows; i += 5) {
      int const own = i < 300 ? matches[i] : 0;
      all += std::max(own, 1);
      found += own;
    }
    groups += (name ? "|" : "") + std::string(1, static_cast<char>('a' + name)) + "," + std::to_string(all) +
              "," + std::to_string(found);
  }
  for (char const* const index : {"", "DROP INDEX ON stock (id)", "DROP INDEX ON stock (amount)"}) {
    if (*index) {
      EXPECT_EQ(Ask(index), "");
    }
    EXPECT_EQ(Ask(inner), "900," + std::to_string(sum));
    EXPECT_EQ(Ask(outer), groups);
  }
  EXPECT_EQ(Run("UPDATE stock SET amount = 5000, id = 5000 WHERE id = 1"), "");
  EXPECT_EQ(Ask(inner), std::to_string(900 - matches[1]) + "," + std::to_string(sum - 7 - matches[1] + 5000));
}

// What an outer join has found for some rows is kept for the others, unless one within it asks for their columns.
TEST_F(VQLQueryTest, JoinsWithinOthersAskForTheRowAround) {
  constexpr int kRows = 20;
  for (int i = 0; i < kRows; ++i)
    ASSERT_EQ(Ask("INSERT INTO stock (id, amount) VALUES (?, ?)", {MakeNumber(i), MakeNumber(i % 4)}), "");
  EXPECT_EQ(Ask("SELECT a.amount, COUNT(*), COUNT(c.id), MAX(c.id) FROM stock a "
                "LEFT JOIN (items b LEFT JOIN items c ON c.id = a.amount) ON b.id < 3 GROUP BY a.amount"),
            "0,10,0,|1,10,10,1|2,10,10,2|3,10,10,3");
}

// An index has texts by their lines, and none that are empty.
TEST_F(VQLQueryTest, TextsThatBeginWithAnEmptyLineComeFirst) {
  ASSERT_EQ(Ask("INSERT INTO items VALUES (4, CHR(13) || 'tape', 1)"), "");
  EXPECT_EQ(Ask("SELECT id FROM items WHERE name < 'o' ORDER BY id"), "1|4");
  EXPECT_EQ(Ask("SELECT id FROM items WHERE name <= 'rope' ORDER BY id"), "1|3|4");
  EXPECT_EQ(Ask("SELECT id FROM items WHERE name < 's' AND name > 'nail' ORDER BY id"), "3");
}

// As they are written, the first four have no condition in common: joined first, they would make 100 million rows.
TEST_F(VQLQueryTest, TablesMayBeNamedInAnyOrder) {
  constexpr int kRows = 100;
  std::string rows;
  for (int i = 0; i < kRows; ++i) {
    std::string const number = std::to_string(i);
    rows += (i == 0 ? "(" : ", (") + number + ", 'n', " + std::to_string((i + 1) % kRows) + ")";
  }
  ASSERT_EQ(Ask("INSERT INTO stock VALUES " + rows), "");
  std::string const chain =
      "b.id = a.amount AND c.id = b.amount AND d.id = c.amount AND e.id = d.amount AND f.id = e.amount AND "
      "g.id = f.amount";
  for (std::string const tables :
       {"stock a, stock c, stock e, stock g, stock b, stock d, stock f WHERE ",
        "stock a LEFT JOIN stock b ON b.id = a.amount, stock c, stock e, stock g, stock d, stock f WHERE "}) {
    EXPECT_EQ(Ask("SELECT COUNT(*), SUM(g.id) FROM " + tables + chain), "100,4950") << tables;
  }
}

// Large ones leave memory, and are sorted and grouped in parts.
TEST_F(VQLQueryTest, ResultsAreTheSameWhereverTheyLie) {
  constexpr int kRows = 700;
  std::string rows;
  for (int i = 0; i < kRows; ++i) {
    rows += (i == 0 ? "(" : ", (") + std::to_string(i) + ", 'name " + std::to_string(i * 37 % 100) + "', " +
            std::to_string(i * 7 % 11) + ".5)";
  }
  ASSERT_EQ(Ask("INSERT INTO stock VALUES " + rows), "");
  ASSERT_EQ(Ask("CREATE TABLE copies (id INT, name VARCHAR, amount DECIMAL)"), "");
  ASSERT_EQ(Ask("CREATE INDEX ON copies (amount)"), "");
  ASSERT_EQ(Ask("DROP INDEX ON copies (amount)"), "");  // there will be none any more
  char const* const statements[] = {
      "SELECT id, name, amount FROM stock",
      "SELECT name, id FROM stock ORDER BY amount DESC, name",
      "SELECT DISTINCT name FROM stock",
      "SELECT DISTINCT amount, name FROM stock ORDER BY name DESC",
      "SELECT name FROM stock ORDER BY amount FETCH FIRST 50 ROWS WITH TIES",
      "SELECT id FROM stock ORDER BY amount OFFSET 100 ROWS FETCH FIRST 20 PERCENT ROWS ONLY",
      "SELECT name, COUNT(*), SUM(amount), AVG(id), MIN(id), MAX(name), COUNT(DISTINCT amount), SUM(DISTINCT "
      "amount) "
      "FROM stock GROUP BY name",
      "SELECT COUNT(DISTINCT name), MAX(amount) FROM stock",
      "SELECT amount, COUNT(*) FROM stock GROUP BY amount HAVING COUNT(*) > 63 ORDER BY 2, 1",
      "SELECT name FROM stock WHERE id < 300 UNION SELECT name FROM stock WHERE id > 200 ORDER BY 1",
      "SELECT name FROM stock UNION ALL SELECT name FROM items",
      "SELECT a.id, b.id FROM stock a, stock b WHERE a.amount = b.amount AND a.id < 20 AND b.id < 100",
      "SELECT COUNT(*) FROM stock WHERE id IN (SELECT id + 1 FROM stock WHERE amount > 5)",
      "SELECT COUNT(*) FROM stock WHERE name IN (SELECT name FROM stock WHERE id < 50)",
      "SELECT COUNT(*) FROM stock WHERE id NOT IN (SELECT id * 2 FROM stock)",
      "SELECT COUNT(*) FROM stock WHERE id NOT IN (SELECT CASE WHEN id > 5 THEN id END FROM stock)",
      "DELETE FROM copies",
      "INSERT INTO copies SELECT id, name, amount FROM stock",
      "UPDATE copies SET amount = amount + 1 WHERE id > 50",
      "SELECT b.name, COUNT(*), SUM(a.id) FROM copies a JOIN stock b ON a.amount = b.amount GROUP BY b.name",
      "SELECT b.name, COUNT(*), SUM(a.id) FROM stock a JOIN copies b ON a.amount = b.amount GROUP BY b.name",
      "SELECT COUNT(*), SUM(amount) FROM copies"};
  std::size_t const usual = ResultRows::sMostMemory;
  std::vector<std::string> results[2];
  for (bool const leavesMemory : {false, true}) {
    ResultRows::sMostMemory = leavesMemory ? 3000 : usual;
    for (char const* const statement : statements) results[leavesMemory].push_back(Ask(statement));
  }
  ResultRows::sMostMemory = usual;
  for (std::size_t i = 0; i < std::size(statements); ++i) {
    EXPECT_EQ(results[0][i], results[1][i]) << statements[i];
    EXPECT_FALSE(results[0][i].starts_with("ERROR")) << statements[i] << ": " << results[0][i];
  }
}

// They don't come out even, and three of them are an hour.
TEST_F(VQLQueryTest, CalculatedValuesAddUpAsInFormulas) {
  AddCalculation(u"items", u"hours", u"amount / 60");
  Ask("UPDATE items SET amount = 20");
  EXPECT_EQ(Ask("SELECT SUM(hours) FROM items HAVING SUM(hours) >= 1"), "1");
}

// What has no end often ends on that day.
TEST_F(VQLQueryTest, TheLastDayIsLaterThanAllOthers) {
  AddCalculation(u"items", u"ends", u"Date ( 12 ; 31 ; Choose ( id ; 0 ; 9999 ; 5000 ; 2000 ) )", kDataDate);
  EXPECT_EQ(Ask("SELECT id, ends FROM items WHERE ends > DATE '2024-05-07'"), "1,9999-12-31|2,5000-12-31");
  EXPECT_EQ(Ask("SELECT id FROM items WHERE ends = DATE '9999-12-31'"), "1");
  EXPECT_EQ(Ask("SELECT id FROM items WHERE CAST(ends AS TIMESTAMP) > TIMESTAMP '2024-05-07 10:00:00'"),
            "1|2");
  Ask("CREATE TABLE terms (lasts DATE)");
  EXPECT_EQ(Ask("INSERT INTO terms VALUES (DATE '9999-12-31')"),
            "ERROR:  (500): Field failed date value validation test");
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM terms"), "0");
}

// Who takes all of a result hears early that it is too much; what only passes through counts for nothing.
TEST_F(VQLQueryTest, ResultsHaveTheirMost) {
  std::size_t const usual = ResultRows::sMostMemory;
  ResultRows::sMostMemory = 100;
  for (auto const& [statement, error] :
       {std::pair(u"SELECT id, name FROM items", 2),
        std::pair(u"SELECT id, name FROM items ORDER BY name", 2),
        std::pair(u"SELECT id, name FROM items ORDER BY name FETCH FIRST 2 ROWS ONLY", 0),
        std::pair(u"SELECT COUNT(*) FROM items, items b, items c", 0)}) {
    VQLParserDriver driver(statement, *file);
    ASSERT_EQ(driver.ParseQuery(), 0);
    std::unique_ptr<Query> const query = driver.TakeQuery();
    query->SetMostValues(5);
    EXPECT_EQ(query->Execute(transaction, task), error) << unistring(statement).ToUTF8();
  }
  ResultRows::sMostMemory = usual;
}

// Its rows lie in the temporary file, which a full disk closes. They are not NULL then.
TEST_F(VQLQueryTest, ALargeResultThatIsLostHasNoValues) {
  std::size_t const usual = ResultRows::sMostMemory;
  ResultRows::sMostMemory = 100;
  VQLParserDriver driver(u"SELECT a.id, a.name FROM items a, items b, items c, items d", *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const query = driver.TakeQuery();
  ASSERT_EQ(query->Execute(transaction, task), 0);
  ResultRows::sMostMemory = usual;
  file->GetTempFile()->ForceClose(kErrorReadWrite);
  DBData value;
  EXPECT_EQ(query->GetData(1, 0, value), kErrorReadWrite);
}

// Whoever wants a few rows of many gets those that stand first when all are sorted.
TEST_F(VQLQueryTest, TheFirstRowsAreThoseOfAll) {
  constexpr int kRows = 20'000;
  std::string rows;
  for (int i = 0; i < kRows; ++i) {
    int const mixed = i * 7919 % kRows;
    std::string const name =
        mixed % 11 == 0 ? "NULL" : "'" + std::string(mixed % 3, 'a') + std::to_string(mixed) + "'";
    std::string const amount =
        mixed % 7 == 0 ? "NULL" : std::to_string(mixed - kRows / 3) + (mixed % 5 ? "" : ".25");
    rows += (i == 0 ? "(" : ", (") + std::to_string(i) + ", " + name + ", " + amount + ")";
  }
  ASSERT_EQ(Ask("INSERT INTO stock VALUES " + rows), "");
  EXPECT_EQ(Ask("DELETE FROM stock WHERE id BETWEEN 5000 AND 9000"), "");
  auto const check = [&] {
    for (std::string const order :
         {"id", "id DESC", "name", "name DESC, id", "amount, id", "amount DESC", "name, amount"}) {
      std::string const query = "SELECT id FROM stock WHERE id <> 7 ORDER BY " + order;
      std::string const first = Ask(query + " OFFSET 2 ROWS FETCH FIRST 5 ROWS ONLY");
      std::string const all = Ask(query + " OFFSET 2 ROWS");
      EXPECT_EQ(first + "|", all.substr(0, first.size() + 1)) << order;
      EXPECT_EQ(std::count(first.begin(), first.end(), '|'), 4) << order;
    }
  };
  check();
  EXPECT_EQ(Run("UPDATE stock SET amount = -9999, name = '' WHERE id = 19000"), "");
  check();
}

// Records may go on over several pages, where each is still one.
TEST_F(VQLQueryTest, TheFirstOfLongRecordsAreThoseOfAll) {
  ASSERT_EQ(Ask("CREATE TABLE letters (id INT, head VARCHAR, body VARCHAR, foot VARCHAR)"), "");
  std::string rows;
  for (int i = 0; i < 400; ++i) {
    std::string const part = "'" + std::string(i % 10 == 0 ? 3000 : 3, static_cast<char>('a' + i % 7)) + "'";
    rows += (i == 0 ? "(" : ", (") + std::to_string(i) + ", " + part + ", " + part + ", " + part + ")";
  }
  ASSERT_EQ(Ask("INSERT INTO letters VALUES " + rows), "");
  EXPECT_EQ(Ask("SELECT id FROM letters ORDER BY id DESC FETCH FIRST 3 ROWS ONLY"), "399|398|397");
  EXPECT_EQ(Ask("SELECT id FROM letters ORDER BY id FETCH FIRST 3 ROWS ONLY"), "0|1|2");
  EXPECT_EQ(Ask("SELECT id FROM letters ORDER BY foot DESC, id FETCH FIRST 3 ROWS ONLY"), "20|90|160");
}

// Its first records were looked at before they were in the file.
TEST_F(VQLQueryTest, KeptQueriesReadATableThatWasEmptied) {
  VQLParserDriver driver(u"SELECT id FROM items ORDER BY id FETCH FIRST 1 ROWS ONLY", *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const query = driver.TakeQuery();
  auto const findFirst = [&] {
    DBData id;
    EXPECT_EQ(query->Execute(transaction, task), 0);
    EXPECT_EQ(query->GetData(1, 0, id), 0);
    return id.GetAsText().AsUnistring().ToUTF8();
  };
  EXPECT_EQ(findFirst(), "1");
  ASSERT_EQ(Ask("TRUNCATE TABLE items"), "");
  std::string rows = "(300)";
  for (int id = 299; id > 6; --id) rows += ", (" + std::to_string(id) + ")";
  ASSERT_EQ(Run("INSERT INTO items (id) VALUES " + rows), "");
  EXPECT_EQ(findFirst(), "7");
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(findFirst(), "7");
}

// Sessions add to the same number, and none of their steps is lost.
using VQLQueryThreadsTest = VQLQueryTest;
TEST_F(VQLQueryThreadsTest, NoChangeIsLostBetweenReadingAndWriting) {
  ASSERT_EQ(file->SetShareable(true), 0);
  int const done = TakeSteps(u"UPDATE items SET amount = amount + 1 WHERE id = 2");
  EXPECT_EQ(Ask("SELECT amount FROM items WHERE id = 2"), std::to_string(3 + done));
}

TEST_F(VQLQueryThreadsTest, NoChangeIsLostInTablesOfOtherFiles) {
  NOT_FOR_GUESTS("their host shares one file");
  std::shared_ptr<DBFileUser> people;
  AddBuyers(people);
  std::string rows = "(0)";  // to be read behind the one that is changed
  for (int i = 1; i < 500; ++i) rows += ", (0)";
  ASSERT_EQ(Ask(*people, "INSERT INTO people (id) VALUES " + rows), "");
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(people->SetShareable(true), 0);
  int const done = TakeSteps(u"UPDATE buyers SET id = id + 1 WHERE name LIKE 'A%'");
  EXPECT_GT(done, 0);
  EXPECT_EQ(Ask("SELECT id FROM buyers WHERE name = 'Ann'"), std::to_string(1 + done));
}

// Other changes wait for that, too.
TEST_F(VQLQueryThreadsTest, TablesAreEmptiedOnceTheFileGoesOn) {
  NOT_FOR_GUESTS("Only the host's own sessions pause a file.");
  DBSession other;
  std::shared_ptr<DBFileUser> second;
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(other.OpenFileUser(second, engine.GetPath()), 0);
  ASSERT_EQ(file->Pause(kDBLockR, 0), 0);
  std::atomic<pid_t> thread{0};
  std::thread emptying([&] {
    thread = ::gettid();
    EXPECT_EQ(Ask(*second, "TRUNCATE TABLE items"), "");
  });
  EXPECT_TRUE(WaitUntilItWaits(thread));
  EXPECT_EQ(file->Resume(), 0);
  emptying.join();
  EXPECT_EQ(lastError, 0);
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM items"), "0");
}

// Others add records without end, with a statement that was read once. Whoever changes all of them changes those that
// there were.
TEST_F(VQLQueryThreadsTest, ChangesEndInBusyTables) {
  constexpr int kRows = 5000;
  constexpr int kMost = 2'000'000;
  std::string rows = "(0, 'x', 0)";
  for (int i = 1; i < kRows; ++i) rows += ", (" + std::to_string(i) + ", 'x', 0)";
  ASSERT_EQ(Ask("INSERT INTO stock VALUES " + rows), "");
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<int> added{0};
  std::atomic<bool> isDone{false};
  std::thread other([&] {
    DBSession own;
    std::shared_ptr<DBFileUser> user;
    EXPECT_EQ(own.OpenFileUser(user, engine.GetPath()), 0);
    VQLParserDriver driver(u"INSERT INTO stock VALUES (-1, 'new', 0)", *user);
    EXPECT_EQ(driver.ParseQuery(), 0);
    std::unique_ptr<Query> const query = driver.TakeQuery();
    DBTransaction changes;
    Task work(0, Task::kCancellable, 0, 0);
    for (; !isDone && added < kMost; ++added) {
      EXPECT_EQ(query->Execute(changes, work), 0);
      EXPECT_EQ(changes.Commit(), 0);
    }
  });
  while (added < 10) std::this_thread::yield();
  EXPECT_EQ(Ask("UPDATE stock SET amount = amount + 1"), "");
  isDone = true;
  EXPECT_LT(added, kMost);
  other.join();
  EXPECT_EQ(Ask("SELECT COUNT(*), SUM(amount) FROM stock WHERE id >= 0"), "5000,5000");
}

// It may not have said yet whether its user sees a record.
TEST_F(VQLQueryTest, WhoeverStopsARuleGetsNoPartOfTheRecords) {
  FunctionOfTest const function;
  ASSERT_EQ(file->SetShareable(true), 0);
  AddLimitedAccount(u"Kim", u"items", u"Meanwhile");
  DBSession hers;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(hers.OpenFileUser(clerk, engine.GetPath(), nullptr, {u"Kim", u"x"}), 0);
  struct : TaskHandler {
    bool Continue(Task&) override { return false; }
  } impatient;
  bool stops = true;
  FunctionOfTest::sWork = [&] {
    if (std::exchange(stops, false)) {
      EXPECT_FALSE(Task(0, Task::kCancellable, 0, 0, &impatient).Continue());
    }
  };
  Ask(*clerk, "SELECT id FROM items");
  EXPECT_EQ(lastError, kErrorCancelled);
  EXPECT_EQ(Ask(*clerk, "SELECT id FROM items"), "1|2|3");

  NOT_FOR_GUESTS("the rule stops a thread of their host, which gathers the list for them");
  HBSerialKey<5> const items(clerk->GetTableAliasCatalog().GetKeyByName(u"items"));
  HBSerialKey<5> const name(clerk->GetTableProxy(items).GetFieldCatalog().GetKeyByName(u"name"));
  stops = true;
  for (int const error : {int{kErrorCancelled}, 0}) {
    DBValueListIterPtr names;
    names.Setup(*clerk, DBFieldSpec(items, name), clerk->GetLocale(), true, true);
    DBData value;
    int count = 0;
    while (names->GetNextPrimary(value)) ++count;
    EXPECT_EQ(names->GetStatus(), error);
    EXPECT_EQ(count, error == 0 ? 3 : 0);
  }
}

TEST_F(VQLQueryTest, FewRowsAreLookedAt) {
  constexpr int kRows = 500;
  FunctionOfTest const function;
  AddCalculation(u"stock", u"looked", u"Meanwhile");
  std::string rows;
  for (int i = 0; i < kRows; ++i) rows += (i == 0 ? "(" : ", (") + std::to_string(i) + ", 'x', 1)";
  ASSERT_EQ(Ask("INSERT INTO stock (id, name, amount) VALUES " + rows), "");
  int looks = 0;
  FunctionOfTest::sWork = [&] { ++looks; };
  EXPECT_EQ(Ask("SELECT id FROM stock WHERE looked = 1 AND (id = 7 OR id = 5 OR id = 700)"), "5|7");
  EXPECT_EQ(looks, 2);

  // An index doesn't have what a transaction has changed. Of that there may be much, and many rows to be searched for.
  ASSERT_EQ(Run("UPDATE stock SET amount = 2"), "");
  looks = 0;
  EXPECT_EQ(Ask("SELECT COUNT(*), SUM(b.amount) FROM stock a JOIN stock b ON b.looked = 1 AND b.id = a.id"),
            std::to_string(kRows) + "," + std::to_string(2 * kRows));
  EXPECT_LT(looks, 5 * kRows);
}

// While a statement looks for a record, others put a new one in its place, again and again.
TEST_F(VQLQueryTest, ChangesFindWhatHasTakenThePlaceOfRecords) {
  FunctionOfTest const function;
  AddCalculation(u"items", u"late", u"Meanwhile");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession otherSession;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(otherSession.OpenFileUser(other, engine.GetPath()), 0);
  for (char16_t const* const former :
       {u"DELETE FROM items WHERE id = 2", u"UPDATE items SET id = 9 WHERE id = 2"}) {
    int count = 0;
    FunctionOfTest::sWork = [&] {
      if (++count > 3) return;
      DBTransaction changes;
      for (char16_t const* const sql : {former, u"INSERT INTO items (id) VALUES (2)"}) {
        VQLParserDriver driver(sql, *other);
        ASSERT_EQ(driver.ParseQuery(), 0);
        EXPECT_EQ(driver.TakeQuery()->Execute(changes, task), 0);
      }
      EXPECT_EQ(changes.Commit(), 0);
    };
    EXPECT_EQ(Ask("UPDATE items SET amount = 5 WHERE id = 2 AND late = 1"), "");
    EXPECT_GT(count, 3);
    EXPECT_EQ(Ask("SELECT amount FROM items WHERE id = 2"), "5");
  }
}

// Records that a statement has read before have no results of them.
TEST_F(VQLQueryTest, CalculationsBecomeStoredMeanwhile) {
  FunctionOfTest const function;
  AddCalculation(u"items", u"late", u"Meanwhile");
  AddCalculation(u"items", u"twice", u"amount * 2");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession otherSession;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(otherSession.OpenFileUser(other, engine.GetPath()), 0);
  FunctionOfTest::sWork = [] {};
  std::string const question = "SELECT id, twice FROM items WHERE late = 1";
  std::string const answer = Ask(question);
  FunctionOfTest::sWork = [&, isDone = false]() mutable {
    if (std::exchange(isDone, true)) return;
    DBSchema schema(*other);
    ASSERT_EQ(schema.Open(), 0);
    HBSerialKey<5> const items(other->GetTableAliasCatalog().GetKeyByName(u"items"));
    DBFieldCatalog& fields = schema.GetFieldCatalog(other->GetTableAliasCatalog().GetBaseTableKey(items));
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, fields.GetKeyByName(u"twice"));
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(0);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
    file->FollowSchema();
  };
  EXPECT_EQ(Ask(question), answer);
}

// Its user stops a statement in its midst, and goes on with what else the transaction has.
TEST_F(VQLQueryTest, StatementsThatAreStoppedLeaveNothing) {
  FunctionOfTest const function;
  Ask("ALTER TABLE items ADD COLUMN entered INT");
  EnterByItself(u"items", u"entered", u"Meanwhile + 0 * amount");
  EXPECT_EQ(Run("UPDATE items SET name = 'x' WHERE id = 1"), "");
  for (char const* const sql : {"INSERT INTO items (id, amount) VALUES (4, 4), (5, 5), (6, 6)",
                                "INSERT INTO items (id, amount) SELECT id + 3, amount FROM items",
                                "UPDATE items SET amount = 0 WHERE id < 3"}) {
    TaskHandler user;
    FunctionOfTest::sWork = [&, count = 0]() mutable { user.SetTerminated(++count == 2); };
    VQLParserDriver driver(unistring::FromUTF8(sql), *file);
    ASSERT_EQ(driver.ParseQuery(), 0);
    Task stopped(0, Task::kCancellable, 0, 0, &user);
    EXPECT_EQ(driver.TakeQuery()->Execute(transaction, stopped), 1) << sql;
    EXPECT_EQ(transaction.GetRowCount(), 1) << sql;
  }
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Items(), "1,x,70|2,saw,3|3,rope,12");
}

// Somebody closes his laptop amid it. What he has by then could be committed when it wakes.
TEST_F(VQLQueryTest, NobodyGoesOnWithAPartOfAStatement) {
  FunctionOfTest const function;
  FunctionOfTest::sWork = [] { Thread::Sleep(2 * TaskHandler::kUpdateInterval); };
  Ask("ALTER TABLE items ADD COLUMN entered INT");
  EnterByItself(u"items", u"entered", u"Meanwhile + 0 * amount");
  struct Closing : TaskHandler {
    explicit Closing(std::function<void(Task&)> action) : action(std::move(action)) {}
    bool Continue(Task& asked) override {
      action(asked);
      return true;
    }
    std::function<void(Task&)> action;
  };
  BufferSwapOStream saved;
  Task* statement = nullptr;
  Closing closing([&](Task& asked) {
    if (&asked == statement && transaction.GetRowCount() != 0 && saved.GetBytes().empty())
      transaction.SaveForHibernation(*file, saved);
  });
  Task running(0, Task::kCancellable, 0, 0, &closing);
  statement = &running;
  VQLParserDriver driver(u"INSERT INTO items (id, amount) VALUES (4, 4), (5, 5), (6, 6)", *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  EXPECT_EQ(driver.TakeQuery()->Execute(transaction, running), 0);
  transaction.Abort();
  BufferSwapIStream in(saved.GetBytes().data(), saved.GetBytes().size());
  EXPECT_EQ(transaction.RestoreFromHibernation(*file, in), 307);
  EXPECT_NE(transaction.GetRowCount(), 0);
}

// While it only looks for what it will add, the transaction has nothing of it yet, and its other work stays good.
TEST_F(VQLQueryTest, WhoeverClosesItAmidAQueryGoesOnWithTheRest) {
  FunctionOfTest const function;
  FunctionOfTest::sWork = [] {};
  AddCalculation(u"items", u"late", u"Meanwhile");
  EXPECT_EQ(Run("UPDATE items SET name = 'x' WHERE id = 1"), "");
  BufferSwapOStream saved;
  FunctionOfTest::sWork = [&] {
    if (saved.GetBytes().empty()) transaction.SaveForHibernation(*file, saved);
  };
  EXPECT_EQ(Run("INSERT INTO items (id, amount) SELECT id + 3, late FROM items"), "");
  transaction.Abort();
  BufferSwapIStream in(saved.GetBytes().data(), saved.GetBytes().size());
  EXPECT_EQ(transaction.RestoreFromHibernation(*file, in), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Items(), "1,x,70|2,saw,3|3,rope,12");
}

// All of a statement is there afterwards, or nothing; of INSERT and UPDATE without the records that fail.
TEST_F(VQLQueryTest, ChangesAreWhole) {
  Ask("CREATE TABLE strict (id INT NOT NULL, name VARCHAR(3))");
  EXPECT_EQ(Ask("INSERT INTO strict VALUES (1, 'abc'), (2, 'abcd'), (3, 'x')"), "");
  EXPECT_EQ(Ask("SELECT * FROM strict"), "1,abc|3,x");
  EXPECT_EQ(Ask("UPDATE strict SET id = id + 10, name = name + 'y'"), "");
  EXPECT_EQ(Ask("SELECT * FROM strict"), "1,abc|13,xy");
  Ask("UPDATE strict SET name = 'long', id = 5");
  EXPECT_NE(lastError, 0);
  EXPECT_EQ(Ask("SELECT * FROM strict"), "1,abc|13,xy");

  auto const changesNothing = [&](std::initializer_list<char const*> statements, char const* question,
                                  char const* answer) {
    for (char const* const sql : statements) {
      Ask(sql);
      EXPECT_NE(lastError, 0) << sql;
      EXPECT_EQ(Ask(question), answer) << sql;
    }
  };
  // Also of what the table has only once.
  Ask("CREATE TABLE shared (id INT UNIQUE, name VARCHAR(3), rate INT GLOBAL, fee INT GLOBAL)");
  EnterByItself(u"shared", u"fee", u"2 * rate");
  Ask("INSERT INTO shared (id, rate) VALUES (1, 5), (2, 5)");
  changesNothing(
      {"UPDATE shared SET rate = 7, name = 'long'", "INSERT INTO shared (rate, name) VALUES (7, 'long')",
       "UPDATE shared SET rate = 7, id = 1 WHERE id = 2"},
      "SELECT * FROM shared", "1,,5,10|2,,5,10");
  // A record that is left out takes its own along.
  Ask("UPDATE shared SET rate = 10 + id, name = CASE WHEN id = 1 THEN 'ab' ELSE 'long' END");
  EXPECT_EQ(Ask("SELECT * FROM shared"), "1,ab,11,22|2,,11,22");
  Ask("INSERT INTO shared (id, rate, name) VALUES (3, 20, 'c'), (4, 30, 'long')");
  EXPECT_EQ(Ask("SELECT * FROM shared"), "1,ab,20,40|2,,20,40|3,c,20,40");
  Ask("DELETE FROM shared WHERE id = 3");
  // Or enters from what its records have.
  Ask("CREATE TABLE visits (id INT UNIQUE, name VARCHAR(3), latest INT GLOBAL)");
  EnterByItself(u"visits", u"latest", u"10 * id");
  Ask("INSERT INTO visits (id) VALUES (1), (2)");
  changesNothing({"UPDATE visits SET id = 7, name = 'long'", "UPDATE visits SET id = 1 WHERE id = 2",
                  "INSERT INTO visits (id, name) VALUES (7, 'long')"},
                 "SELECT id, latest FROM visits", "1,20|2,20");
  // One that can't begin again has changed nothing.
  VQLParserDriver driver(u"UPDATE shared SET rate = 6", *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const update = driver.TakeQuery();
  EXPECT_EQ(update->Execute(transaction, task), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Ask("UPDATE shared SET rate = 8"), "");
  EXPECT_EQ(Ask("ALTER TABLE shared ADD COLUMN more INT"), "");
  EXPECT_EQ(update->Execute(transaction, task), VQLError::kMeaning);
  update->PutGlobalsBack();
  EXPECT_EQ(Ask("SELECT rate FROM shared"), "8|8");

  DBSession otherSession;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(otherSession.OpenFileUser(other, engine.GetPath()), 0);
  EXPECT_EQ(Run("SELECT id, name FROM items WHERE id = 2 FOR UPDATE"), "");
  for (char const* const sql : {"DELETE FROM items", "UPDATE items SET amount = 0"}) {
    Ask(*other, sql);
    EXPECT_EQ(lastError, 301) << sql;
  }
  EXPECT_EQ(Run("SELECT id + 1 FROM items FOR UPDATE"), ErrorToString(8307).ToUTF8());
  transaction.Abort();
  EXPECT_EQ(Items(), "1,nail,70|2,saw,3|3,rope,12");
  EXPECT_EQ(Ask(*other, "UPDATE items SET amount = 0 WHERE id > 1"), "");
  EXPECT_EQ(Items(), "1,nail,70|2,saw,0|3,rope,0");
}

// Whichever column is named first.
TEST_F(VQLQueryTest, GivenValuesStayWhereOthersWouldBeEntered) {
  Ask("CREATE TABLE sales (price INT, total INT, amount INT, name VARCHAR(3))");
  EnterByItself(u"sales", u"price", u"10 * amount");
  EnterByItself(u"sales", u"total", u"price + 1");
  auto const getSales = [&] { return Ask("SELECT amount, price, total FROM sales"); };
  Ask("INSERT INTO sales (total, price, amount) VALUES (7, 5, 1), (NULL, 6, 2), (NULL, NULL, 3)");
  EXPECT_EQ(getSales(), "1,5,7|2,6,7|3,30,31");
  Ask("INSERT INTO sales SELECT * FROM sales WHERE amount = 1");
  EXPECT_EQ(getSales(), "1,5,7|2,6,7|3,30,31|1,5,7");
  Ask("UPDATE sales SET price = 4, amount = amount + 1");
  EXPECT_EQ(getSales(), "2,4,5|3,4,5|4,4,5|2,4,5");

  // Also when a later statement fails that would have had them entered anew.
  EXPECT_EQ(Run("UPDATE sales SET price = CASE WHEN amount = 4 THEN NULL ELSE 8 END WHERE amount > 2"), "");
  EXPECT_NE(Run("UPDATE sales SET amount = 0, name = 'long'"), "");
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(getSales(), "2,4,5|3,8,9|4,,|2,4,5");
}

// Somebody gives their field a formula while the statement makes its first record.
TEST_F(VQLQueryTest, GivenValuesStayWhereOthersAreEnteredFromNowOn) {
  FunctionOfTest const function;
  Ask("CREATE TABLE sales (price INT, amount INT, late INT)");
  FunctionOfTest::sWork = [] {};
  EnterByItself(u"sales", u"late", u"Meanwhile");
  FunctionOfTest::sWork = [&, isDone = false]() mutable {
    if (!std::exchange(isDone, true)) EnterByItself(u"sales", u"price", u"10 * amount");
  };
  EXPECT_EQ(Ask("INSERT INTO sales (price, amount) VALUES (4, 1), (4, 2)"), "");
  EXPECT_EQ(Ask("SELECT price FROM sales"), "4|4");
  EXPECT_EQ(Ask("UPDATE sales SET amount = 3"), "");
  EXPECT_EQ(Ask("SELECT price FROM sales"), "30|30");
}

TEST_F(VQLQueryTest, GivenNumbersStayWhereTheCommitWouldEnterThem) {
  Ask("CREATE TABLE bills (id INT UNIQUE, receipt INT NOT NULL, name VARCHAR(3))");
  NumberAtCommit(u"bills", u"id");
  NumberAtCommit(u"bills", u"receipt");
  EXPECT_EQ(Ask("INSERT INTO bills (id, name) VALUES (500, 'Ann'), (NULL, 'Bob')"), "");
  EXPECT_EQ(Ask("SELECT * FROM bills"), "500,1,Ann|2,2,Bob");
  EXPECT_NE(Run("INSERT INTO bills (id, name) VALUES (500, 'Cid')"), "");
  EXPECT_EQ(Run("INSERT INTO bills (name) VALUES ('Dan')"), "");
  EXPECT_EQ(Run("UPDATE bills SET id = 7 WHERE name = 'Dan'"), "");
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Ask("SELECT * FROM bills"), "500,1,Ann|2,2,Bob|7,3,Dan");
}

// It is there when the commit checks it.
TEST_F(VQLQueryTest, NewRecordsMayLackWhatFollowsFromTheNumberOfTheCommit) {
  Ask("CREATE TABLE bills (id INT, code VARCHAR(5) NOT NULL UNIQUE, name VARCHAR(3))");
  NumberAtCommit(u"bills", u"id");
  EnterByItself(u"bills", u"code", u"If ( IsEmpty ( id ) ; \"\" ; \"A\" & id )", 0);
  EXPECT_EQ(Ask("INSERT INTO bills (name) VALUES ('Ann'), ('Bob')"), "");
  EXPECT_EQ(Run("INSERT INTO bills (name) VALUES ('Cid')"), "");
  EXPECT_NE(Run("INSERT INTO bills (code) VALUES ('A2')"), "");
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Ask("SELECT * FROM bills"), "1,A1,Ann|2,A2,Bob|3,A3,Cid");
}

// It is entered by itself from what they change, and a statement that fails leaves it alone.
TEST_F(VQLQueryTest, FailuresLeaveWhatUsersDoNotSee) {
  Ask("CREATE TABLE sales (amount INT, price INT, name VARCHAR(3))");
  EnterByItself(u"sales", u"price", u"10 * amount");
  Ask("INSERT INTO sales VALUES (1, 5, 'a')");
  HBSerialKey<5> const table = file->GetTableCatalog().GetKeyByName(u"sales");
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetRowAccessLevel(DBAccess::kEdit, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetTableAccess(table, access);
  set.SetFieldAccess(table,
                     HBSerialKey<5>(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(u"price")),
                     DBAccessLevel::kNone);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Kim", u"x", set.GetKey());
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession otherSession;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(otherSession.OpenFileUser(clerk, engine.GetPath(), nullptr, {u"Kim", u"x"}), 0);
  std::swap(file, clerk);
  EXPECT_EQ(Run("UPDATE sales SET name = 'b'"), "");
  EXPECT_NE(Run("UPDATE sales SET amount = 7, name = 'long'"), "");
  EXPECT_EQ(transaction.Commit(), 0);
  std::swap(file, clerk);
  EXPECT_EQ(Ask("SELECT amount, price, name FROM sales"), "1,5,b");
}

TEST_F(VQLQueryTest, UsersReadWhatTheyMay) {
  ASSERT_EQ(file->SetShareable(true), 0);
  HBSerialKey<7> alias = KUnknown;
  ASSERT_TRUE(file->GetTableAliasCatalog().GetKeyByName(u"items", alias));
  HBSerialKey<5> const table = file->GetTableAliasCatalog().GetBaseTableKey(alias);
  HBSerialKey<7> amount = KUnknown;
  ASSERT_TRUE(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(u"amount", amount));
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  set.SetTableAccess(table, access);
  set.SetFieldAccess(table, HBSerialKey<5>(amount), DBAccessLevel::kNone);
  ASSERT_EQ(set.SetCalculation(table, DBAccess::kView, HBSerialKey<5>(alias), Text(u"id < 3"), Locale()), 0);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Kim", u"x", set.GetKey());
  DBSession otherSession;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(otherSession.OpenFileUser(clerk, engine.GetPath(), nullptr, {u"Kim", u"x"}), 0);

  EXPECT_EQ(Ask(*clerk, "SELECT * FROM items"), "1,nail|2,saw");
  EXPECT_EQ(Ask(*clerk, "SELECT COUNT(*), SUM(amount), MAX(id) FROM items"), "2,,2");
  EXPECT_EQ(Ask(*clerk, "SELECT id FROM items ORDER BY amount"), "1|2");
  EXPECT_EQ(Ask(*clerk, "SELECT amount, COUNT(*) FROM items GROUP BY amount"), ",2");
  for (auto const& [sql, error] : std::initializer_list<std::pair<char const*, int>>{
           {"SELECT id FROM items WHERE amount > 10", 202},
           {"SELECT a.id FROM items a LEFT JOIN items b ON a.id = b.amount", 202},
           {"SELECT id FROM stock", 200},
           {"INSERT INTO items (id) VALUES (9)", 200},
           {"UPDATE items SET name = 'x'", 9},
           {"INSERT INTO items (id) SELECT amount FROM items", 202},
           {"DELETE FROM items", 200},
           {"DROP TABLE items", 207},
           {"TRUNCATE TABLE items", 9}}) {
    Ask(*clerk, sql);
    EXPECT_EQ(lastError, error) << sql;
  }
  EXPECT_EQ(Items(), "1,nail,70|2,saw,3|3,rope,12");
  std::string rows = "(10, 'saw')";
  for (int id = 11; id < 50; ++id) rows += ", (" + std::to_string(id) + ", 'saw')";
  EXPECT_EQ(Ask("INSERT INTO items (id, name) VALUES " + rows), "");
  EXPECT_EQ(Ask(*clerk, "SELECT a.id, b.id FROM items a LEFT JOIN items b ON b.name = a.name"), "1,1|2,2");
  EXPECT_EQ(Ask(*clerk, "SELECT id FROM items ORDER BY id DESC FETCH FIRST 5 ROWS ONLY"), "2|1");

  // What was parsed before gives no more than they may read now.
  VQLParserDriver driver(u"SELECT MAX(name) FROM items", *clerk);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const query = driver.TakeQuery();
  EXPECT_EQ(query->Execute(transaction, task), 0);
  ASSERT_EQ(set.Open(), 0);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kNoRows);
  set.SetTableAccess(table, access);
  ASSERT_EQ(set.Commit(), 0);
  otherSession.ProcessNotifications();
  EXPECT_EQ(VQLError(query->Execute(transaction, task)).GetMessageNumber(), 47);

  // Some may delete what they may not change.
  ASSERT_EQ(set.Open(), 0);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetTableAccess(table, access);
  ASSERT_EQ(set.SetCalculation(table, DBAccess::kDelete, HBSerialKey<5>(alias), Text(u"id > 2"), Locale()),
            0);
  access.SetRowAccessLevel(DBAccess::kDelete, DBAccess::kLimitedRows);
  set.SetTableAccess(table, access);
  ASSERT_EQ(set.Commit(), 0);
  otherSession.ProcessNotifications();
  for (auto const& [sql, error] :
       {std::pair("UPDATE items SET name = 'x'", 200), std::pair("DELETE FROM items", 200),
        std::pair("DELETE FROM items WHERE id > 2", 0), std::pair("DELETE FROM items WHERE id = 1", 200)}) {
    Ask(*clerk, sql);
    EXPECT_EQ(lastError, error) << sql;
  }
  EXPECT_EQ(Items(), "1,nail,70|2,saw,3");

  // Who may see fewer now sees none of the others as empty ones, though he may not have heard of it.
  ASSERT_EQ(set.Open(), 0);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
  set.SetTableAccess(table, access);
  ASSERT_EQ(set.SetCalculation(table, DBAccess::kView, HBSerialKey<5>(alias), Text(u"id < 2"), Locale()), 0);
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_EQ(Ask(*clerk, "SELECT id, name FROM items"), "1,nail");
}

// All records of an answer are those that its user may see by one set of rights.
TEST_F(VQLQueryTest, RightsMayChangeAmidAStatement) {
  struct Asked : DBFileUser {
    using DBFileUser::DBFileUser;
    DBError OnDataRequest(DBCursor const&, DBField const& field, std::int16_t, DBData&) override {
      if (change && field.GetName() == u"name") std::exchange(change, nullptr)();
      return kErrorMissing;
    }
    std::function<void()> change;
  };
  ASSERT_EQ(file->SetShareable(true), 0);
  AddLimitedAccount(u"Kim", u"items", u"id < 3");
  SessionWith<Asked> hers;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(hers.OpenFileUser(clerk, engine.GetPath(), nullptr, {u"Kim", u"x"}), 0);
  static_cast<Asked&>(*clerk).change = [&] {
    DBPrivileges set(*file, DBPrivilegesCatalog(*file).GetKeyByName(u"Kim"));
    EXPECT_EQ(set.Open(), 0);
    Limit(set, u"items", u"id > 1");
  };
  EXPECT_EQ(Ask(*clerk, "SELECT id, name FROM items"), "2,saw|3,rope");

  // Others may make tables all the time: it needn't begin anew for that.
  static_cast<Asked&>(*clerk).change = [&] { Ask("CREATE TABLE question (id INT)"); };
  VQLParserDriver driver(u"SELECT id, name FROM items", *clerk);
  ASSERT_EQ(driver.ParseQuery(), 0);
  EXPECT_EQ(driver.TakeQuery()->Execute(transaction, task), 0);
  EXPECT_FALSE(static_cast<Asked&>(*clerk).change);
}

// Others move amounts from record to record, and put records in the place of others: whoever adds them up has all of them, however
// long it takes, and so has somebody who sees only some.
TEST_F(VQLQueryThreadsTest, AnswersAreOfOneMoment) {
  constexpr int kRows = 1800;
  std::string rows;
  for (int i = 0; i < kRows; ++i) {
    std::string const id = std::to_string(i);
    rows += (i == 0 ? "(" : ", (") + id + (i % 4 < 2 ? ", 'x', " : ", 'y', ") + std::to_string(i % 2) + ")";
  }
  ASSERT_EQ(Ask("INSERT INTO stock VALUES " + rows), "");
  AddCalculation(u"stock", u"twice", u"amount * 2");
  AddLimitedAccount(u"Kim", u"stock", u"amount > 0");
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<int> commits{0};
  Meanwhile const others(engine, [&, i = 0](DBFileUser& user) mutable {
    i = (i + 2 * 397) % kRows;
    std::string const id = std::to_string(i);
    std::string const next = std::to_string(i + 1);
    DBTransaction changes;
    Task work(0, Task::kCancellable, 0, 0);
    auto const run = [&](std::string const& sql) {
      VQLParserDriver driver(unistring::FromUTF8(sql), user);
      EXPECT_EQ(driver.ParseQuery(), 0);
      EXPECT_EQ(driver.TakeQuery()->Execute(changes, work), 0);
    };
    run("UPDATE stock SET amount = 1 - amount WHERE id = " + id + " OR id = " + next);
    if (i % 3 == 0) {
      run("INSERT INTO stock (id, name, amount) SELECT id, name, amount FROM stock WHERE id = " + id);
      run("DELETE FROM stock WHERE ROWID = (SELECT MIN(ROWID) FROM stock WHERE id = " + id + ")");
    }
    EXPECT_EQ(changes.Commit(), 0);
    ++commits;
  });
  // Guests hear by themselves of what others do, as elsewhere than in these tests.
  struct Silence {
    ~Silence() { DBHost::sIsAskedForNews = asks; }
    bool const asks = std::exchange(DBHost::sIsAskedForNews, false);
  } const silence;
  DBSession second;
  DBSession limited;
  std::shared_ptr<DBFileUser> other;
  std::shared_ptr<DBFileUser> kim;
  ASSERT_EQ(second.OpenFileUser(other, engine.GetPath()), 0);
  ASSERT_EQ(limited.OpenFileUser(kim, engine.GetPath(), nullptr, {u"Kim", u"x"}), 0);
  for (auto const& [sql, answer] :
       {std::pair("SELECT SUM(amount), COUNT(*) FROM stock", "900,1800"),
        std::pair("SELECT name, SUM(amount) FROM stock GROUP BY name", "x,450|y,450"),
        std::pair("SELECT COUNT(*) FROM stock WHERE amount = 1", "900"),
        std::pair("SELECT COUNT(*) FROM stock WHERE amount > 0 AND id >= 0", "900"),
        std::pair("SELECT amount FROM stock ORDER BY amount DESC OFFSET 899 ROWS FETCH FIRST 2 ROWS ONLY",
                  "1|0"),
        std::pair("SELECT COUNT(*) FROM stock a JOIN stock b ON b.id = a.id AND b.amount = a.amount", "1800"),
        std::pair("SELECT COUNT(*) FROM stock WHERE 900 = (SELECT SUM(amount) FROM stock)", "1800"),
        std::pair("SELECT SUM(a.amount * b.amount) FROM stock a, stock b WHERE b.id < 20", "9000"),
        std::pair("SELECT SUM(twice) FROM stock", "1800"),
        std::pair("DELETE FROM items WHERE 900 <> (SELECT SUM(amount) FROM stock)", "")}) {
    for (int i = 0; i < 25; ++i) {
      EXPECT_EQ(Ask(*file, sql), answer) << sql;
      EXPECT_EQ(Ask(*other, sql), answer) << sql << ", another session";
    }
  }
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM items"), "3");
  for (int i = 0; i < 25; ++i) EXPECT_EQ(Ask(*kim, "SELECT SUM(amount), COUNT(*) FROM stock"), "900,900");
  EXPECT_GT(commits, 0);
}

// An index that goes while it is read hides no record.
TEST_F(VQLQueryThreadsTest, IndexesGoWhileTheyAreRead) {
  std::string rows = "(0, 'x', 0)";
  for (int i = 1; i < 600; ++i) rows += ", (" + std::to_string(i) + ", 'x', " + std::to_string(i) + ")";
  ASSERT_EQ(Ask("INSERT INTO stock VALUES " + rows), "");
  ASSERT_EQ(file->SetShareable(true), 0);
  Meanwhile const others(engine, [i = 0](DBFileUser& user) mutable {
    DBExpressionEnv const env(&user);
    DBData result;
    Text const sql(unistring(++i % 2 ? u"DROP INDEX ON stock (id)" : u"CREATE INDEX ON stock (id)"));
    static_cast<void>(ExecuteFileSQLTextResult(&env, sql, Text(), {}, result, u',', u'|'));
  });
  for (int i = 0; i < 60; ++i) {
    EXPECT_EQ(Ask("SELECT COUNT(*) FROM stock WHERE id >= 0"), "600");
    EXPECT_EQ(Ask("SELECT COUNT(*) FROM stock a JOIN stock b ON b.id = a.amount"), "600");
  }
}

// Nor does one that has the keys of a field's former language, until others have built it anew.
TEST_F(VQLQueryThreadsTest, IndexesFollowTheirFieldsLater) {
  NOT_FOR_GUESTS("it keeps the host from changing an index");
  std::string rows = "(0, '\u00F6l', 0)";
  for (int i = 1; i < 600; ++i) rows += ", (" + std::to_string(i) + ", 'x" + std::to_string(i) + "', 0)";
  ASSERT_EQ(Ask("INSERT INTO stock VALUES " + rows), "");
  std::string const question = "SELECT id FROM stock WHERE name = '\u00F6l'";
  EXPECT_EQ(Ask(question), "0");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession others;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(others.OpenFileUser(user, engine.GetPath()), 0);
  HBSerialKey<5> const table(file->GetTableCatalog().GetKeyByName(u"stock"));
  HBSerialKey<5> const name(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(u"name"));
  LateIndex index(*user, *file, table, name, Locale::kSwedish);
  EXPECT_EQ(Ask(question), "0");
  index.Follow();
  EXPECT_EQ(Ask(question), "0");
}

// Nobody builds one of a calculation whose results the records are still to get.
TEST_F(VQLQueryTest, FindsByResultsBeforeTheRecordsHaveThem) {
  std::string rows = "(0, 0)";
  for (int i = 1; i < 300; ++i) rows += ", (" + std::to_string(i) + ", 0)";
  ASSERT_EQ(Ask("CREATE TABLE brief (id INT, twice INT)"), "");
  ASSERT_EQ(Ask("INSERT INTO brief VALUES " + rows), "");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession others;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(others.OpenFileUser(user, engine.GetPath()), 0);
  std::string found;
  WhileRecordsChange const reader([&] {
    user->FollowSchema();
    found += Ask(*user, "SELECT COUNT(*) FROM brief WHERE twice > 99") + " ";
  });
  HBSerialKey<5> const table(file->GetTableCatalog().GetKeyByName(u"brief"));
  HBSerialKey<5> const twice(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(u"twice"));
  for (std::uint32_t const options : {std::uint32_t{DBField::kUnstored}, 0u}) {
    EditField(*file, table, twice, [&](DBField& field) {
      field.SetFieldType(DBField::kCalculation);
      field.SetOptions(options);
      EXPECT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(u"id * 2")), 0);
    });
  }
  EXPECT_EQ(found, "250 250 ");
}

// Some hundred records at a time get the results of a changed formula. Who adds them up meanwhile has the former ones of all.
TEST_F(VQLQueryTest, AnswersMixNoResultsOfTwoFormulas) {
  NOT_FOR_GUESTS("they begin amid the change");
  constexpr int kRows = 1300;
  std::string rows = "(0)";
  for (int i = 1; i < kRows; ++i) rows += ", (" + std::to_string(i) + ")";
  ASSERT_EQ(Ask("CREATE TABLE brief (id INT, once INT, twice INT)"), "");
  ASSERT_EQ(Ask("INSERT INTO brief (id) VALUES " + rows), "");
  HBSerialKey<5> const table(file->GetTableCatalog().GetKeyByName(u"brief"));
  auto const calculate = [&](char16_t const* name, char16_t const* formula) {
    HBSerialKey<5> const field(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(name));
    EditField(*file, table, field, [&](DBField& each) {
      each.SetFieldType(DBField::kCalculation);
      EXPECT_EQ(each.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(formula))), 0);
    });
  };
  calculate(u"once", u"1");
  calculate(u"twice", u"once * 2");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession others;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(others.OpenFileUser(user, engine.GetPath()), 0);
  FunctionOfTest const function;
  int results = 0;
  FunctionOfTest::sWork = [&] {
    if (++results % 600 != 0) return;
    EXPECT_EQ(Ask(*user, "SELECT SUM(once), SUM(twice), COUNT(*) FROM brief"), "1300,2600,1300");
    EXPECT_EQ(Ask(*user, "SELECT COUNT(*) FROM brief WHERE twice = 2"), "1300");
    EXPECT_EQ(Ask(*user, "SELECT once FROM brief WHERE id = 5"), "1");
  };
  calculate(u"once", u"id * 0 + 4 * Meanwhile");
  EXPECT_EQ(results, kRows);
  EXPECT_EQ(Ask(*user, "SELECT SUM(once), SUM(twice), COUNT(*) FROM brief"), "5200,10400,1300");
}

// A table that is deleted while a query reads it is never an empty one.
TEST_F(VQLQueryThreadsTest, TablesGoWhileTheyAreRead) {
  std::string rows = "(0)";
  for (int i = 1; i < 600; ++i) rows += ", (" + std::to_string(i) + ")";
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession own;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(own.OpenFileUser(user, engine.GetPath()), 0);
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(Ask("CREATE TABLE brief (id INT)"), "");
    ASSERT_EQ(Ask("INSERT INTO brief VALUES " + rows), "");
    std::atomic<bool> isRead{false};
    std::thread other([&] {
      while (!isRead) std::this_thread::yield();
      DBExpressionEnv const env(user.get());
      DBData result;
      EXPECT_EQ(ExecuteFileSQLTextResult(&env, Text(u"DROP TABLE brief"), Text(), {}, result, u',', u'|'), 0);
    });
    std::string count = "360000";
    for (int reading = 0; reading < 100 && count == "360000"; ++reading) {
      count = Ask("SELECT COUNT(*) FROM brief a, brief b WHERE a.id + b.id >= 0");
      isRead = true;
    }
    other.join();
    EXPECT_TRUE(count == "360000" || count.starts_with("ERROR: ")) << count;
  }
}

// Who closes a file while a query reads it leaves it to that: it gives all its rows, or an error.
TEST_F(VQLQueryThreadsTest, FilesCloseWhileTheyAreRead) {
  std::string rows = "(0, 'x', 0)";
  for (int i = 1; i < 600; ++i) rows += ", (" + std::to_string(i) + ", 'x', " + std::to_string(i) + ")";
  ASSERT_EQ(Ask("INSERT INTO stock VALUES " + rows), "");
  ASSERT_EQ(file->SetShareable(true), 0);
  for (char16_t const* const sql :
       {u"SELECT COUNT(*) FROM stock a, stock b WHERE a.id + b.id >= 0",
        u"UPDATE stock SET amount = (SELECT COUNT(*) FROM stock b WHERE b.id > 0)"}) {
    DBSession own;
    std::shared_ptr<DBFileUser> user;
    ASSERT_EQ(own.OpenFileUser(user, engine.GetPath()), 0);
    std::atomic<bool> isRunning{false};
    DBError error;
    DBData count;
    std::thread other([&, reader = user]() mutable {
      VQLParserDriver driver(sql, *reader);
      EXPECT_EQ(driver.ParseQuery(), 0);
      std::unique_ptr<Query> const query = driver.TakeQuery();
      DBTransaction changes;
      Task own(0, Task::kCancellable, 0, 0);
      isRunning = true;
      error = query->Execute(changes, own);
      if (error == 0 && query->GetColumnCount() > 0) query->GetData(1, 0, count);
      reader.reset();
    });
    while (!isRunning) std::this_thread::yield();
    if (DBError const closed = own.CloseFileUser(user);
        closed != 0) {  // otherwise the query was done already
      EXPECT_EQ(closed, 13);
    }
    other.join();
    if (error != 0) {
      EXPECT_EQ(error, 100);
    } else if (!count.IsEmpty()) {
      EXPECT_EQ(count.GetAsNumber().AsLongLong(), 360'000);
    }
    EXPECT_EQ(Ask("SELECT COUNT(*), SUM(amount) FROM stock"), "600,179700");
  }
}

// Whoever shows results may ask what they are called before he looks whether there are any.
TEST_F(VQLQueryTest, ChangesHaveNoColumns) {
  VQLParserDriver driver(u"DELETE FROM items", *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const query = driver.TakeQuery();
  EXPECT_EQ(query->GetColumnCount(), 0u);
  EXPECT_TRUE(query->GetColumnName(0).empty());
  EXPECT_EQ(query->GetColumnType(0), kDataNone);
  EXPECT_EQ(query->GetColumnStream(0), QuadChar());
}

TEST_F(VQLQueryTest, FormulasAsk) {
  auto const evaluate = [&](char16_t const* formula, int error = 0) {
    DBData result;
    EXPECT_EQ(DBExpressionEnv(file.get()).Evaluate(Text(unistring(formula)), result), error);
    return result.GetAsText().AsUnistring().ToUTF8();
  };
  EXPECT_EQ(evaluate(u"ExecuteSQL ( \"SELECT id, name FROM items WHERE amount > ?\" ; \"\" ; \"/\" ; 5 )"),
            "1,nail/3,rope");
  EXPECT_EQ(evaluate(u"ExecuteSQL ( \"DELETE FROM items\" ; \"\" ; \"\" )", 3), "?");
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM items"), "3");

  // Numbers are numbers, and texts compare as usual, in files of other languages, too.
  DBSession other;
  std::shared_ptr<DBFileUser> german;
  ASSERT_EQ(other.CreateFileUser(german, engine.GetPath("Artikel.jkd12"), Locale::kGerman), 0);
  Ask(*german, "CREATE TABLE items (name VARCHAR, price DECIMAL)");
  Ask(*german, "INSERT INTO items VALUES ('nail', 1234.5)");
  Ask(*german, "CREATE TABLE rates (name VARCHAR, rate DECIMAL DEFAULT 12.5)");
  Ask(*german, "INSERT INTO rates (name) VALUES ('usual')");
  EXPECT_EQ(Ask(*german, "SELECT rate FROM rates"), "12.5");
  std::swap(file, german);
  EXPECT_EQ(evaluate(u"2 * ExecuteSQL ( \"SELECT price FROM items\" ; \"\" ; \"\" )"), "2469");
  EXPECT_EQ(evaluate(u"ExecuteSQL ( \"SELECT price FROM items\" ; \"\" ; \"\" ) = 1234,5"), "1");
  EXPECT_EQ(
      evaluate(
          u"2 * Substitute ( ExecuteSQL ( \"SELECT price FROM items\" ; \"\" ; \"\" ) ; \".\" ; \",\" )"),
      "2469");
  EXPECT_EQ(evaluate(u"2469 / 2 = ExecuteSQL ( \"SELECT price FROM items\" ; \"\" ; \"\" )"), "1");
  EXPECT_EQ(evaluate(u"ExecuteSQL ( \"SELECT name FROM items\" ; \"\" ; \"\" ) = \"Nail\""), "1");
  std::swap(file, german);
}

// What is entered there would be cut off.
TEST_F(VQLQueryTest, DefaultsTakeNoFormulaForTheirOwn) {
  auto const getType = [&] {
    return Ask("SELECT FieldType FROM Quenlar_Fields WHERE TableName = 'items' AND FieldName = 'amount'");
  };
  for (char16_t const* const formula : {u"id * 1.5", u"Truncate(id;0)", u"2 * Truncate(amount;1)"}) {
    SCOPED_TRACE(unistring(formula).ToUTF8());
    EnterByItself(u"items", u"amount", formula);
    EXPECT_EQ(getType(), "decimal");
    EXPECT_EQ(Ask("ALTER TABLE items ALTER amount DROP DEFAULT"), "");
    Ask("INSERT INTO items (id, amount) VALUES (7, 1.75)");
    EXPECT_EQ(Ask("SELECT DISTINCT amount FROM items WHERE id = 7"), "1.75");
  }
  // In older files theirs have the name.
  EnterByItself(u"items", u"amount", u"If(IsEmpty(amount);4;Truncate(amount;1))");
  EXPECT_EQ(getType(), "decimal(11,1)");
  Ask("UPDATE items SET amount = NULL WHERE id = 7");
  EXPECT_EQ(Ask("SELECT DISTINCT amount FROM items WHERE id = 7"), "");
  EXPECT_EQ(Ask("ALTER TABLE items ALTER amount SET DEFAULT 5"), "");
  Ask("INSERT INTO items (id, amount) VALUES (8, 1.75), (8, NULL)");
  Ask("INSERT INTO items (id) VALUES (8)");
  EXPECT_EQ(Ask("SELECT amount FROM items WHERE id = 8"), "1.7|5|5");
  // What is there can be emptied.
  Ask("UPDATE items SET amount = CASE WHEN amount = 5 THEN NULL ELSE 2.75 END WHERE id = 8");
  EXPECT_EQ(Ask("SELECT amount FROM items WHERE id = 8"), "2.7||");
}

TEST_F(VQLQueryTest, CopiedColumnsHaveValuesOfTheirOwn) {
  Ask("CREATE TABLE prices (price DECIMAL(8,2)[2])");
  HBSerialKey<5> const table = file->GetTableAliasCatalog().GetKeyByName(u"prices");
  for (HBSerialKey<5> const& to :
       {table, HBSerialKey<5>(file->GetTableAliasCatalog().GetKeyByName(u"stock"))}) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(to);
    ASSERT_EQ(fields.Open(), 0);
    DBField copy(fields, KUnknown);
    DBFieldCatalog& from = schema.GetFieldCatalog(table);
    ASSERT_EQ(copy.Duplicate(DBField(from, from.GetKeyByName(u"price"))), 0);
    ASSERT_EQ(copy.SetName(u"rebate"), 0);
    ASSERT_EQ(copy.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  Ask("INSERT INTO prices (price, rebate) VALUES (10.999, 0.559)");
  EXPECT_EQ(Ask("SELECT price, rebate FROM prices"), "10.99,0.55");
  Ask("UPDATE prices SET price = 20.999");
  EXPECT_EQ(Ask("SELECT price, rebate FROM prices"), "20.99,0.55");
  Ask("UPDATE prices SET price = 21.999, price[2] = 30.999, rebate = NULL");
  EXPECT_EQ(Ask("SELECT price, price[2], rebate FROM prices"), "21.99,30.99,");
  Ask("INSERT INTO stock (rebate) VALUES (0.559)");
  EXPECT_EQ(Ask("SELECT rebate FROM stock"), "0.55");
  Ask("UPDATE stock SET rebate = 0.779");
  EXPECT_EQ(Ask("SELECT rebate FROM stock"), "0.77");
}

// The error reaches whoever reads the field. Taken for a value it would be asked for with each row, on each floor anew.
TEST_F(VQLQueryTest, FormulasThatAskForThemselvesEnd) {
  HBSerialKey<7> table = KUnknown;
  ASSERT_TRUE(file->GetTableAliasCatalog().GetKeyByName(u"items", table));
  DBSchema schema(*file);
  DBFieldCatalog& fields = schema.GetFieldCatalog(HBSerialKey<5>(table));
  DefineField(fields, u"total", DBField::kCalculation, kDataNumber, [&](DBField& total) {
    total.SetOptions(DBField::kUnstored);
    unistring const formula = u"1 + ExecuteSQL ( \"SELECT SUM(total) FROM items\" ; \"\" ; \"\" )";
    ASSERT_EQ(total.SetCalculation(DBField::kFieldFormula, HBSerialKey<5>(table), Text(formula)), 0);
  });
  ASSERT_EQ(schema.Commit(), 0);
  Ask("SELECT total FROM items");
  EXPECT_EQ(lastError, 7);
}

// It would look empty until it is closed.
TEST_F(VQLQueryTest, NobodyEmptiesAReadOnlyFile) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {}, HBFile::kOpenReadOnly), 0);
  Ask("TRUNCATE TABLE items");
  EXPECT_EQ(lastError, kErrorPermission);
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM items"), "3");
}

// No flush would succeed any more, and what others have saved would be lost with it.
TEST_F(VQLQueryTest, TablesStayThatTheDiskHasNoRoomToDelete) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  char const* const statements[] = {"TRUNCATE TABLE items", "DROP TABLE items"};
  {
    FullDisks const disks;
    for (char const* const sql : statements) {
      Ask(sql);
      EXPECT_EQ(lastError, kErrorDiskFull) << sql;
    }
  }
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM items"), "3");
  for (char const* const sql : statements) EXPECT_EQ(Ask(sql), "");
}

// The disk had room for it before.
TEST_F(VQLQueryTest, ARefusedUpdateLeavesALongTextWhenTheDiskIsFull) {
  std::string const body(2000, 'n');
  ASSERT_EQ(Ask("CREATE TABLE letters (body VARCHAR, id INT NOT NULL)"), "");
  ASSERT_EQ(Ask("INSERT INTO letters VALUES ('short', 1)"), "");
  ASSERT_EQ(Run("UPDATE letters SET body = '" + body + "'"), "");
  std::uint64_t const usual = DBSession::GetMinDiskSpaceForWrites();
  DBSession::SetMinDiskSpaceForWrites(UINT64_MAX);
  EXPECT_NE(Run("UPDATE letters SET body = 'x', id = NULLIF(id, 1)").find("(509)"), std::string::npos);
  DBSession::SetMinDiskSpaceForWrites(usual);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_TRUE(Ask("SELECT body FROM letters") == body);
}

TEST_F(VQLQueryTest, TablesLieInOtherFiles) {
  std::shared_ptr<DBFileUser> people;
  AddBuyers(people);

  EXPECT_EQ(Ask("SELECT i.name, b.name FROM items i LEFT JOIN buyers b ON b.id = i.id"),
            "nail,Ann|saw,Łucja|rope,");
  EXPECT_EQ(Ask("INSERT INTO buyers VALUES (3, 'Cy', 'Rom')"), "");
  EXPECT_EQ(Ask("UPDATE buyers SET id = (SELECT MAX(amount) FROM items) WHERE town = 'Łódź'"), "");
  EXPECT_EQ(Ask("DELETE FROM buyers WHERE id = 1"), "");
  EXPECT_EQ(Ask(*people, "SELECT id, name FROM people"), "70,Łucja|3,Cy");
  EXPECT_EQ(Ask("SELECT BaseTableName, BaseFileName FROM Quenlar_Tables WHERE TableName = 'buyers'"),
            "people,People");
  Ask("ALTER TABLE buyers DROP COLUMN town");
  EXPECT_EQ(lastError, 8306);

  VQLParserDriver driver(u"SELECT name FROM buyers", *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> query = driver.TakeQuery();
  EXPECT_EQ(query->Execute(transaction, task), 0);
  EXPECT_EQ(Ask(*people, "ALTER TABLE people DROP COLUMN town"), "");
  EXPECT_EQ(VQLError(query->Execute(transaction, task)).GetMessageNumber(), 47);
  EXPECT_EQ(session.CloseFileUser(people), 13);  // the statement has it
  query.reset();
  Ask("SELECT name FROM buyers");
  EXPECT_EQ(lastError, 100);
}

// Whose columns can't be found then, as if they had other names.
TEST_F(VQLQueryTest, WhatStatementsHaveGivenStaysWhileTheOtherFileIsClosed) {
  std::shared_ptr<DBFileUser> people;
  AddBuyers(people);
  Ask("CREATE TABLE bills (amount INT, buyers INT)");
  EnterByItself(u"bills", u"buyers",
                u"ExecuteSQL ( \"SELECT SUM(id) FROM buyers\" ; \"\" ; \"\" ) + 0 * amount");
  Ask("INSERT INTO bills (amount) VALUES (5)");
  EXPECT_EQ(Ask("SELECT amount, buyers FROM bills"), "5,3");
  ASSERT_EQ(session.CloseFileUser(people), 0);
  Ask("UPDATE bills SET amount = 6");
  EXPECT_EQ(Ask("SELECT amount, buyers FROM bills"), "6,3");
  Ask("SELECT id FROM buyers");
  EXPECT_EQ(lastError, kErrorFileClosed);
}

// Everybody has been asked to leave, and formulas of what they save may look there for the first time.
TEST_F(VQLQueryTest, StatementsOnlyReadInFilesThatAreAboutToClose) {
  std::shared_ptr<DBFileUser> people;
  AddBuyers(people);
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.OpenFileUser(people, engine.GetPath("People.jkd12")), 0);
  people->SetAboutToClose();
  file->SetAboutToClose();
  EXPECT_EQ(Ask("SELECT i.name, b.name FROM items i JOIN buyers b ON b.id = i.id"), "nail,Ann|saw,Łucja");
  for (char const* const sql : {"INSERT INTO items (id) VALUES (4)", "DELETE FROM items"}) {
    Ask(sql);
    EXPECT_EQ(lastError, kErrorFileClosed) << sql;
  }
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM items"), "3");
}

TEST_F(VQLQueryTest, OldStatementsKnowThatTablesHaveChanged) {
  VQLParserDriver driver(u"SELECT id FROM items", *file);
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<Query> const query = driver.TakeQuery();
  EXPECT_EQ(query->Execute(transaction, task), 0);
  EXPECT_EQ(Ask("ALTER TABLE items DROP COLUMN amount"), "");
  DBError const error = query->Execute(transaction, task);
  EXPECT_EQ(VQLError(error).GetMessageNumber(), 47);

  // Others may have changed them, of whom this session has not heard yet.
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession others;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(others.OpenFileUser(user, engine.GetPath()), 0);
  VQLParserDriver later(u"SELECT name FROM items", *file);
  ASSERT_EQ(later.ParseQuery(), 0);
  std::unique_ptr<Query> const names = later.TakeQuery();
  EXPECT_EQ(names->Execute(transaction, task), 0);
  VQLParserDriver unrun(u"SELECT name FROM items", *file);
  ASSERT_EQ(unrun.ParseQuery(), 0);
  EXPECT_EQ(Ask(*user, "ALTER TABLE items DROP COLUMN name"), "");
  EXPECT_EQ(VQLError(unrun.TakeQuery()->Execute(transaction, task)).GetMessageNumber(), 47);
  EXPECT_EQ(VQLError(names->Execute(transaction, task)).GetMessageNumber(), 47);
  EXPECT_TRUE(Ask("SELECT name FROM items").starts_with("ERROR"));
}

}  // namespace
}  // namespace VQL
