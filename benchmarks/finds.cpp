// Finds beside SQLite with indexes on the same columns, over a million people and their orders. Each round
// finds something else, from the text that people type to the number of every record found; SQLite has
// prepared its statements. Words are looked for in its full-text index.
#include <cstdio>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "DBRecordCursor.h"
#include "DBRelation.h"
#include "DBRequestSet.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "SQLite.h"
#include "Tables.h"
#include "VaultineController.h"

using namespace Velmar;

namespace {

// Builds the same million people and 300,000 orders twice, once in a file of the engine and once
// in an SQLite database, then times seven kinds of find against both. Data is drawn first and
// passed to both stores, whose constructors create the tables and fill them. In main, compare
// takes a row name, an SQL text and two makers that turn one number into criteria for each side.
// Both Find functions boil a result down to the sum of its record numbers, so equal sums stand for
// equal results. The sums are checked for three numbers before the clocks run.
constexpr int kPeople = 1'000'000;
constexpr int kOrders = 300'000;
constexpr int kBatch = 5'000;
constexpr int kCities = 5'000;
// 900 << 10 is 921,600 KB, or 900 MB. SQLiteStore writes the same number out for its own file, so
// change both together or the comparison becomes uneven.
constexpr std::uint32_t kCacheKB = 900 << 10;  // both keep everything in memory

struct Data {
  Data() {
    char const* const syllables[] = {"mar", "lo", "ben", "ta", "su",  "ko", "ri",   "han",
                                     "del", "ve", "ro",  "na", "sen", "ul", "gard", "o"};
    // The seed is fixed, so the data is the same in each run. All draws share this one generator,
    // so adding or moving a draw changes everything drawn after it.
    std::mt19937 random(7);
    auto const makeWord = [&](int parts) {
      std::string word;
      for (int i = 0; i < parts; ++i) word += syllables[random() % 16];
      return word;
    };
    // Three of 16 syllables give at most 4,096 sequences, too few for 5,000 cities. The number at
    // the end makes each name unique, as in "marloben17".
    for (int i = 0; i < kCities; ++i) cityNames.push_back(makeWord(3) + std::to_string(i));
    for (int i = 0; i < kPeople; ++i) {
      cities.push_back(static_cast<int>(random() % kCities));
      amounts.push_back(static_cast<int>(random() % 1'000'000));
      notes.push_back(makeWord(3) + " " + makeWord(3) + " " + makeWord(3));
    }
    for (int i = 0; i < kOrders; ++i) {
      // Buyers are positions in the vectors and count from 0. Both stores add 1 when they write
      // them, because the ids of people begin at 1.
      buyers.push_back(static_cast<int>(random() % kPeople));
      sums.push_back(static_cast<int>(random() % 10'000));
    }
  }
  std::vector<std::string> cityNames, notes;
  std::vector<int> cities, amounts, buyers, sums;
};

class OurStore {
public:
  OurStore(std::string const& path, Data const& data) {
    Check(mSession.CreateFileUser(mFile, UniversalPath(unistring::FromUTF8(path))) == 0,
          "can't create a file");
    DBSchema schema(*mFile);
    Check(schema.Open() == 0, "can't open the schema");
    // The order of these calls and of the fields matters: everything below names tables and fields
    // by position. People is table 0 and Orders is table 1; field 1 of table 0 is the city, field
    // 1 of table 1 the sum.
    AddTable(schema, u"People",
             {{u"Id", kDataNumber},
              {u"City", kDataText},
              {u"Amount", kDataNumber},
              {u"Note", kDataText},
              {u"Unindexed", kDataNumber},
              {u"Unindexed text", kDataText}});
    AddTable(schema, u"Orders", {{u"Buyer", kDataNumber}, {u"Sum", kDataNumber}});
    DBRelationCatalog& relations = schema.GetRelationCatalog();
    Check(relations.Open() == 0, "can't open the relationships");
    DBRelation relation(relations, KUnknown);
    Check(relation.Create() == 0 && relation.SetTables(mAliases[0], mAliases[1]) == 0, "can't relate");
    // Joins Id of People with Buyer of Orders. The "related_table" row needs this to get from an
    // order to its person.
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, mKeys[0][0], mKeys[1][0]));
    Check(relation.Commit() == 0 && schema.Commit() == 0, "can't commit the schema");
    Fill(0, kPeople, [&](int i, auto const& put) {
      put(0, i + 1);
      put(1, data.cityNames[data.cities[i]]);
      put(2, data.amounts[i]);
      put(3, data.notes[i]);
      // The amount and the city are written a second time into the fields that can't be indexed,
      // so the rows without an index look for the same values as the rows with one.
      put(4, data.amounts[i]);
      put(5, data.cityNames[data.cities[i]]);
    });
    Fill(1, kOrders, [&](int i, auto const& put) {
      put(0, data.buyers[i] + 1);
      put(1, data.sums[i]);
    });
  }

  // The table and the field are positions in mAliases and mKeys, and the text is what somebody
  // would type into the field, operators included: "=" before a word, "<" before a number or "..."
  // between two.
  struct Criterion {
    int table;
    int field;
    std::string text;
  };
  // Each criterion is a request of its own when they are alternatives.
  std::uint64_t Find(std::vector<Criterion> const& criteria, bool areAlternatives = false) {
    auto const requests = DBRequestSet::Create(*mFile, mAliases[0]);
    DBTransaction transaction;
    DBRequestCursor request(requests);
    for (std::size_t i = 0; i < criteria.size(); ++i) {
      // Criteria that must hold together share the request made for the first of them. Two
      // criteria with areAlternatives set give two requests, and without it one request with two
      // values.
      if (i == 0 || areAlternatives) Check(request.Create(transaction) == 0, "can't make a request");
      Criterion const& criterion = criteria[i];
      HBSerialKey<5> const& key = mKeys[criterion.table][criterion.field];
      // The field comes from the table of the criterion, which needn't be the table whose records
      // are found. Its data type decides how the text is taken.
      DBField const field(mFile->GetTableProxy(mAliases[criterion.table]).GetFieldCatalog(), key);
      DBData value;
      static_cast<void>(
          value.SetAsText(unistring::FromUTF8(criterion.text), mFile->GetLocale(), field.GetDataType()));
      Check(request.PutData(transaction, value, DBFieldSpec(mAliases[criterion.table], key), field) == 0,
            "can't write a criterion");
    }
    Check(transaction.Commit() == 0, "can't commit the requests");
    auto const found = DBResultSet::Create(*mFile, mAliases[0], KNull, false);
    DBError const error = found->Find(requests);
    // Error 401 is let through as well as success. The sum then comes from whatever the result set
    // holds, and stays 0 if it holds no rows.
    Check(error == 0 || error == 401, "can't find");
    // A sum doesn't depend on the order of the rows, so neither side has to sort. It can equal
    // SQLite's sum of ids because Fill creates the records in the order of their ids, beginning
    // with 1.
    std::uint64_t sum = 0;
    DBRidListIter iterator(found->GetRowIdList());
    for (HBSerialKey<9> row; iterator.NextRid(row);) sum += row.GetValue();
    return sum;
  }

private:
  void AddTable(DBSchema& schema, char16_t const* name,
                std::vector<std::pair<char16_t const*, DBDataType>> const& fields) {
    // The qualified name is needed, since this method hides the function of the same name. The
    // three vectors grow together here, which keeps one index valid for a table's key, its alias
    // and its field keys.
    HBSerialKey<5> const table = Velmar::AddTable(schema, name);
    mTables.push_back(table);
    mAliases.push_back(schema.GetTableAliasCatalog().GetFirstTableAliasKey(table));
    std::vector<HBSerialKey<5>>& keys = mKeys.emplace_back();
    for (auto const& [fieldName, type] : fields) {
      // The name of a field decides whether it may be indexed: "Unindexed" and "Unindexed text"
      // both begin with the word and get the option.
      bool const isIndexed = !std::u16string_view(fieldName).starts_with(u"Unindexed");
      keys.push_back(AddField(schema, table, fieldName, type, [isIndexed](DBField& field) {
        if (!isIndexed) field.SetOptions(DBField::kNotIndexable);
      }));
    }
  }
  // Calls row once for each record with its index and a function that puts a value into a field by
  // position. The caller thus decides on the contents, while creating, converting and committing
  // stay here.
  template <class Row>
  void Fill(std::size_t table, int count, Row&& row) {
    DBFieldCatalog& catalog = mFile->GetTableProxy(mTables[table]).GetFieldCatalog();
    std::vector<std::unique_ptr<DBField>> fields;
    // The field objects are made once and used for all records. Making them for each value would
    // add millions of constructions to the fill.
    for (HBSerialKey<5> const& key : mKeys[table]) fields.push_back(std::make_unique<DBField>(catalog, key));
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTables[table]);
    DBData value;
    for (int i = 0; i < count; ++i) {
      Check(cursor.Create(transaction) == 0, "can't create a record");
      row(i, [&](int field, auto const& content) {
        // The C++ type of the content chooses the conversion: an int is stored as a number, and
        // anything else must be UTF-8 text.
        if constexpr (std::is_same_v<std::decay_t<decltype(content)>, int>) {
          value.SetAsNumber(FixPt(content));
        } else {
          static_cast<void>(value.SetAsText(unistring::FromUTF8(content), mFile->GetLocale()));
        }
        Check(cursor.PutData(transaction, value, DBFieldSpec(mTables[table], mKeys[table][field]),
                             *fields[field]) == 0,
              "can't put a value");
      });
      // Commits after records 4,999, 9,999 and so on, which keeps a transaction to 5,000 records.
      // The commit after the loop takes the rest when the count isn't a multiple of that.
      if (i % kBatch == kBatch - 1) Check(transaction.Commit() == 0, "can't commit");
    }
    Check(transaction.Commit() == 0, "can't commit");
  }

  // Members are destroyed from the last to the first, so the handle to the file goes before the
  // session that created it.
  DBSession mSession;
  std::shared_ptr<DBFileUser> mFile;
  std::vector<HBSerialKey<5>> mTables, mAliases;
  std::vector<std::vector<HBSerialKey<5>>> mKeys;
};

class SQLiteStore {
public:
  SQLiteStore(std::string const& path, Data const& data) : file(path, 900 << 10) {
    // The journal mode must be set outside a transaction, so BEGIN comes last. It opens one
    // transaction for all three fills below. With content='' the full-text table keeps its index
    // but not the notes, and a query can get no more than row ids from it.
    for (char const* const statement :
         {"PRAGMA journal_mode = WAL", "PRAGMA synchronous = NORMAL",
          "CREATE TABLE people (id INTEGER PRIMARY KEY, city TEXT COLLATE NOCASE, amount INTEGER, plain "
          "INTEGER, plainText TEXT COLLATE NOCASE)",
          "CREATE VIRTUAL TABLE notes USING fts5(note, content='')",
          "CREATE TABLE orders (buyer INTEGER, sum INTEGER)", "BEGIN"})
      file.Run(statement);
    Fill("INSERT INTO people VALUES (?, ?, ?, ?, ?)", kPeople, [&](sqlite3_stmt* row, int i) {
      sqlite3_bind_int(row, 1, i + 1);
      // SQLITE_STATIC makes SQLite keep the pointer instead of copying the text. That works
      // because the strings belong to data, which doesn't change while the row is written.
      sqlite3_bind_text(row, 2, data.cityNames[data.cities[i]].c_str(), -1, SQLITE_STATIC);
      sqlite3_bind_int(row, 3, data.amounts[i]);
      sqlite3_bind_int(row, 4, data.amounts[i]);
      sqlite3_bind_text(row, 5, data.cityNames[data.cities[i]].c_str(), -1, SQLITE_STATIC);
    });
    Fill("INSERT INTO notes (rowid, note) VALUES (?, ?)", kPeople, [&](sqlite3_stmt* row, int i) {
      // The row id is set to the id of the person, so that a match in the notes yields the same
      // number as a find among the people.
      sqlite3_bind_int(row, 1, i + 1);
      sqlite3_bind_text(row, 2, data.notes[i].c_str(), -1, SQLITE_STATIC);
    });
    Fill("INSERT INTO orders VALUES (?, ?)", kOrders, [&](sqlite3_stmt* row, int i) {
      sqlite3_bind_int(row, 1, data.buyers[i] + 1);
      sqlite3_bind_int(row, 2, data.sums[i]);
    });
    // The indexes are built once over the full tables, which is cheaper than updating them with
    // each insert. ANALYZE follows them because it gathers statistics about indexes too. The
    // columns plain and plainText get none.
    for (char const* const statement :
         {"COMMIT", "CREATE INDEX byCity ON people (city)", "CREATE INDEX byAmount ON people (amount)",
          "CREATE INDEX bySum ON orders (sum)", "CREATE INDEX byBuyer ON orders (buyer)", "ANALYZE"})
      file.Run(statement);
  }
  // Binds all values as text, numbers too; when SQLite compares them with an INTEGER column, it
  // converts them. The values aren't copied, so they must live until the last step, and each call
  // has to bind all parameters anew.
  static std::uint64_t Find(sqlite3_stmt* statement, std::vector<std::string> const& values) {
    int number = 0;
    for (std::string const& value : values)
      sqlite3_bind_text(statement, ++number, value.c_str(), -1, SQLITE_STATIC);
    std::uint64_t sum = 0;
    while (sqlite3_step(statement) == SQLITE_ROW)
      sum += static_cast<std::uint64_t>(sqlite3_column_int64(statement, 0));
    // Without the reset the next call couldn't bind new values, and the statement wouldn't begin
    // again at the first row.
    sqlite3_reset(statement);
    return sum;
  }

  SQLite file;

private:
  template <class Bind>
  void Fill(char const* sql, int count, Bind&& bind) {
    SQLite::Statement statement(file, sql);
    for (int i = 0; i < count; ++i) {
      bind(statement, i);
      statement.Run();
    }
  }
};

}  // namespace

int main() {
  // mkdtemp writes the name it chose over the six X, so the string must be changeable.
  std::string folder = std::filesystem::temp_directory_path() / "velmar-finds-XXXXXX";
  Check(mkdtemp(folder.data()) != nullptr, "can't make a folder");
  {
    // Declared first in this block, so it is destroyed last, after both stores. The block ends
    // before the folder is removed.
    VaultineController controller;
    controller.Start(true, kCacheKB, nullptr, false, false);
    Data const data;
    OurStore ours(folder + "/ours.jkd12", data);
    SQLiteStore theirs(folder + "/theirs.db", data);
    // Two generators with one seed, one for each side: the nth timed find of ours and the nth of
    // SQLite look for the same thing, however the calls are interleaved.
    std::mt19937 random(1);
    std::mt19937 again(1);
    using Criteria = std::vector<OurStore::Criterion>;
    // A row: what our side looks for, and the same in SQL, by a number that both draw alike.
    auto const compare = [&](char const* row, char const* sql, auto makeOurs, auto makeTheirs,
                             bool areAlternatives) {
      SQLite::Statement const statement(theirs.file, sql);
      // Numbers 0, 1 and 2 are tried on both sides before anything is timed. If the sums differ,
      // the row's name is reported.
      for (unsigned i = 0; i < 3; ++i)
        Check(ours.Find(makeOurs(i), areAlternatives) == SQLiteStore::Find(statement, makeTheirs(i)), row);
      CompareWithPeer(
          row, "sqlite", 1, [&] { Consume(ours.Find(makeOurs(random()), areAlternatives)); },
          [&] { Consume(SQLiteStore::Find(statement, makeTheirs(again()))); });
    };
    auto const city = [&](unsigned i) { return data.cityNames[i % kCities]; };
    auto const number = [](unsigned i) { return std::to_string(i); };
    compare(
        "equal_value", "SELECT id FROM people WHERE city = ?",
        [&](unsigned i) {
          return Criteria{{0, 1, "=" + city(i)}};
        },
        [&](unsigned i) { return std::vector{city(i)}; }, false);
    // The modulus leaves room for the upper end: 1,234,567 becomes 334,567...339,567, and the
    // highest range ends at 904,999, below the largest amounts. Both ends belong to the range, as
    // with BETWEEN.
    compare(
        "range", "SELECT id FROM people WHERE amount BETWEEN +?1 AND ?1 + 5000",
        [&](unsigned i) {
          return Criteria{{0, 2, number(i % 900'000) + "..." + number(i % 900'000 + 5'000)}};
        },
        [&](unsigned i) { return std::vector{number(i % 900'000)}; }, false);
    // City names hold lowercase letters and digits, which all sort before '~'. So "benta" finds
    // "bentasu17", which lies between "benta" and "benta~".
    compare(
        "prefix", "SELECT id FROM people WHERE city >= ?1 AND city < ?1 || '~'",
        [&](unsigned i) {
          return Criteria{{0, 1, city(i).substr(0, 5)}};
        },
        [&](unsigned i) { return std::vector{city(i).substr(0, 5)}; }, false);
    // The last argument makes two requests of the criteria, the counterpart of OR. A person who
    // meets both must count once, or the sums would differ.
    compare(
        "two_requests", "SELECT id FROM people WHERE city = ? OR amount < +?",
        [&](unsigned i) {
          return Criteria{{0, 1, "=" + city(i)}, {0, 2, "<" + number(i % 5'000)}};
        },
        [&](unsigned i) {
          return std::vector{city(i), number(i % 5'000)};
        },
        true);
    auto const word = [&](unsigned i) {
      return data.notes[i % kPeople].substr(0, data.notes[i % kPeople].find(' '));
    };
    compare(
        "word_within_texts", "SELECT rowid FROM notes WHERE notes MATCH ?",
        [&](unsigned i) {
          return Criteria{{0, 3, "=" + word(i)}};
        },
        [&](unsigned i) { return std::vector{word(i)}; }, false);
    // Looks for a sum in Orders but collects people. DISTINCT is needed because a person can have
    // several orders with the same sum, and would otherwise be added more than once.
    compare(
        "related_table",
        "SELECT DISTINCT people.id FROM people JOIN orders ON buyer = people.id WHERE sum = +?",
        [&](unsigned i) {
          return Criteria{{1, 1, number(i % 10'000)}};
        },
        [&](unsigned i) { return std::vector{number(i % 10'000)}; }, false);
    // A million amounts are spread over a million values, so about one person matches, and
    // sometimes nobody; the sum is then 0 on both sides. The work lies in reading all the records.
    compare(
        "without_index", "SELECT id FROM people WHERE plain = +?",
        [&](unsigned i) {
          return Criteria{{0, 4, number(i % 1'000'000)}};
        },
        [&](unsigned i) { return std::vector{number(i % 1'000'000)}; }, false);
    compare(
        "text_without_index", "SELECT id FROM people WHERE plainText = ?",
        [&](unsigned i) {
          return Criteria{{0, 5, "=" + city(i)}};
        },
        [&](unsigned i) { return std::vector{city(i)}; }, false);
  }
  std::filesystem::remove_all(folder);
}
