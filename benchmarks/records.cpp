// Records of a file beside rows of SQLite: the same columns, one of them calculated from two others, written
// through prepared statements there and cursors here. Both sides keep a sound file when they are killed:
// SQLite by its write-ahead log, the engine by the journal of its flushes. Neither waits for the disk but at
// the end of each row of the table, and what counts is the processor's time.
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "SQLite.h"
#include "Tables.h"
#include "VaultineController.h"

using namespace Velmar;

namespace {

// Records in a transaction. The passes commit inside their loops alone, so a shape's number of
// records must be a multiple of this, as 100,000 and 25,000 are.
constexpr int kBatch = 1'000;
constexpr std::uint32_t kCacheKB = 200 << 10;

// What the records look like: so many texts, numbers and dates, and the product of the first two numbers.
struct Shape {
  // Also part of the file names, so the shapes don't share files.
  char const* rows;  // before their names in the table
  int records;
  int texts;
  int numbers;
  int dates;
  bool isCyrillic;
  // The 1 is the calculated field: 3 + 3 + 3 + 1 = 10, and 40 for the wide shape.
  int CountFields() const { return texts + numbers + dates + 1; }
};
// The wide shape has a quarter of the records with four times the fields, so each shape comes to a
// million values.
constexpr Shape kShapes[] = {{"", 100'000, 3, 3, 3, false},
                             {"cyrillic_", 100'000, 3, 3, 3, true},
                             {"wide_", 25'000, 13, 13, 13, false}};

// Scatters the numbers so that neighbours don't sort next to each other: 1 gives 7919, 2 gives
// 15838, 13 gives 102947 - 100003 = 2944. The factors share no divisor, so texts differ for any
// two i below 100,003, and the product still fits an int at that size.
std::string TextOf(Shape const& shape, int i) {
  return (shape.isCyrillic ? "Покупатель номер " : "Customer number ") + std::to_string(i * 7919 % 100'003);
}
// Each column repeats after a different count, field 0 after 300 and field 1 after 400. For i =
// 350 they are 50 and 350, and the calculated column is 17,500.
int NumberOf(int field, int i) { return i % (300 + 100 * field); }

// Each call is one pass over the data and ends with the bytes on the disk.
class Store {
public:
  virtual ~Store() = default;
  virtual void Create() = 0;
  virtual double Read(std::vector<int> const& rows) = 0;  // the sum of the calculated column
  virtual void Change() = 0;                              // one column of each
  virtual void DeleteHalf() = 0;
};

// --- Ours --------------------------------------------------------------------------------------------------

class OurStore final : public Store {
public:
  // Adds texts, numbers, dates and then the calculation. A field's place in this order is its
  // index in mKeys and mFields and the number in its name.
  OurStore(Shape const& shape, std::string const& path) : mShape(shape) {
    Check(mSession.CreateFileUser(mFile, UniversalPath(unistring::FromUTF8(path))) == 0,
          "can't create a file");
    DBSchema schema(*mFile);
    Check(schema.Open() == 0, "can't open the schema");
    mTable = AddTable(schema, u"Orders");
    int const total = shape.CountFields() - 1;
    for (int i = 0; i < total; ++i) {
      // With three of each, fields 0 to 2 are texts, 3 to 5 numbers and 6 to 8 dates.
      DBDataType const type = i < shape.texts                   ? kDataText
                              : i < shape.texts + shape.numbers ? kDataNumber
                                                                : kDataDate;
      mKeys.push_back(AddField(schema, mTable, NameOf(i), type));
    }
    // Multiplies the first two number fields, here Field3 * Field4 as Field9. It is added after
    // them, since its formula refers to them by name.
    mKeys.push_back(AddCalculation(schema, mTable, NameOf(total),
                                   NameOf(shape.texts) + u" * " + NameOf(shape.texts + 1)));
    Check(schema.Commit() == 0, "can't commit the schema");
    // Taken after the commit, from the table's own catalog and not from the schema being edited.
    DBFieldCatalog& committed = mFile->GetTableProxy(mTable).GetFieldCatalog();
    for (HBSerialKey<5> const& key : mKeys) mFields.push_back(std::make_unique<DBField>(committed, key));
  }
  ~OurStore() override { mFields.clear(); }

  // Fills the fields in the order of the constructor, with field counting on through the three
  // loops. The calculated field is not written here.
  void Create() override {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    DBData value;
    Locale const locale = mFile->GetLocale();
    for (int i = 0; i < mShape.records; ++i) {
      Check(cursor.Create(transaction) == 0, "can't create a record");
      int field = 0;
      for (int text = 0; text < mShape.texts; ++text) {
        // Text column 1 of a record equals text column 0 of the next, because both come from i +
        // text.
        std::string const bytes = TextOf(mShape, i + text);
        static_cast<void>(
            value.SetAsText(bytes.data(), static_cast<std::uint32_t>(bytes.size()), Unicode::kUTF8, locale));
        Put(transaction, cursor, field++, value);
      }
      for (int number = 0; number < mShape.numbers; ++number) {
        value.SetAsNumber(FixPt(NumberOf(number, i)));
        Put(transaction, cursor, field++, value);
      }
      for (int day = 0; day < mShape.dates; ++day) {
        DateTime date;
        // Month, day, year. Days stop at 28, so they exist in any month: i = 27 gives April 28.
        date.SetDate(1 + i % 12, 1 + i % 28, 2024);
        value.SetAsDate(date);
        Put(transaction, cursor, field++, value);
      }
      if (i % kBatch == kBatch - 1) Check(transaction.Commit() == 0, "can't commit");
    }
    Flush();
  }
  // Reads all fields of the given rows, though only the calculated one counts towards the sum.
  double Read(std::vector<int> const& rows) override {
    DBRecordCursor cursor(*mFile, mTable);
    DBData value;
    double sum = 0;
    for (int const row : rows) {
      cursor.Set(HBSerialKey<9>(static_cast<std::uint64_t>(row + 1)));
      for (std::size_t field = 0; field < mKeys.size(); ++field) {
        Check(cursor.GetData(value, DBFieldSpec(mTable, mKeys[field]), *mFields[field]) == 0,
              "can't read a value");
      }
      // The calculated field is the last in mKeys, so value still holds it after the inner loop.
      // The totals are whole numbers far below 2^53, so a double adds them exactly and in any
      // order.
      sum += static_cast<double>(value.GetAsNumber().AsLongLong());
    }
    return sum;
  }
  void Change() override {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    DBData value;
    for (int i = 0; cursor.GetNext(); ++i) {
      value.SetAsNumber(FixPt(i % 77));
      // The index mShape.texts is the first number field, a factor of the calculated one.
      Put(transaction, cursor, mShape.texts, value);
      if (i % kBatch == kBatch - 1) Check(transaction.Commit() == 0, "can't commit");
    }
    Flush();
  }
  void DeleteHalf() override {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    for (int i = 0; i < mShape.records; i += 2) {
      cursor.Set(HBSerialKey<9>(static_cast<std::uint64_t>(i + 1)));
      Check(cursor.Delete(transaction) == 0, "can't delete a record");
      // i takes even values only, so the last of a batch is 998 and not 999. Records 1, 3, 5 and
      // so on are deleted.
      if (i % kBatch == kBatch - 2) Check(transaction.Commit() == 0, "can't commit");
    }
    Flush();
  }

private:
  static unistring NameOf(int field) { return u"Field" + unistring::FromASCII(std::to_string(field)); }
  void Put(DBTransaction& transaction, DBRecordCursor& cursor, int field, DBData& value) {
    Check(cursor.PutData(transaction, value, DBFieldSpec(mTable, mKeys[field]), *mFields[field]) == 0,
          "can't put a value");
  }
  // Part of the timed pass, as the checkpoint is on the other side.
  void Flush() { Check(mFile->GetMainFile()->Flush() == 0, "can't flush"); }

  // Refers to an element of kShapes, which lives as long as the program.
  Shape const& mShape;
  DBSession mSession;
  std::shared_ptr<DBFileUser> mFile;
  HBSerialKey<5> mTable;
  std::vector<HBSerialKey<5>> mKeys;
  std::vector<std::unique_ptr<DBField>> mFields;
};

// --- SQLite ------------------------------------------------------------------------------------------------

class SQLiteStore final : public Store {
public:
  SQLiteStore(Shape const& shape, std::string const& path) : mShape(shape), mFile(path, kCacheKB) {
    mFile.Run("PRAGMA journal_mode = WAL");
    mFile.Run("PRAGMA synchronous = NORMAL");
    std::string columns = "id INTEGER PRIMARY KEY";
    for (int i = 0; i < shape.texts; ++i) columns += ", text" + std::to_string(i) + " TEXT";
    for (int i = 0; i < shape.numbers; ++i) columns += ", number" + std::to_string(i) + " NUMERIC";
    for (int i = 0; i < shape.dates; ++i) columns += ", date" + std::to_string(i) + " TEXT";
    // STORED computes the product when a row is written and keeps it, so Read fetches it like any
    // other column. It stands last, after the id and the bound columns.
    mFile.Run("CREATE TABLE orders (" + columns +
              ", total NUMERIC GENERATED ALWAYS AS (number0 * number1) STORED)");
  }

  void Create() override {
    std::string sql = "INSERT INTO orders VALUES (NULL";
    // One parameter for each column but the id, which NULL lets SQLite choose, and the total,
    // which an INSERT may not supply: nine for ten fields.
    for (int i = 1; i < mShape.CountFields(); ++i) sql += ", ?";
    SQLite::Statement insert(mFile, sql + ")");
    char date[16];
    for (int i = 0; i < mShape.records; ++i) {
      if (i % kBatch == 0) mFile.Run("BEGIN");
      int place = 0;
      for (int text = 0; text < mShape.texts; ++text) {
        std::string const value = TextOf(mShape, i + text);
        // SQLITE_TRANSIENT has SQLite copy the text, since value is gone before the statement
        // runs.
        sqlite3_bind_text(insert, ++place, value.data(), static_cast<int>(value.size()), SQLITE_TRANSIENT);
      }
      for (int number = 0; number < mShape.numbers; ++number)
        sqlite3_bind_int64(insert, ++place, NumberOf(number, i));
      std::snprintf(date, sizeof date, "2024-%02d-%02d", 1 + i % 12, 1 + i % 28);
      // The date buffer lives past the run and needs no copy. Its 10 bytes leave out the closing
      // null.
      for (int day = 0; day < mShape.dates; ++day)
        sqlite3_bind_text(insert, ++place, date, 10, SQLITE_STATIC);
      insert.Run();
      if (i % kBatch == kBatch - 1) mFile.Run("COMMIT");
    }
    Flush();
  }
  double Read(std::vector<int> const& rows) override {
    SQLite::Statement select(mFile, "SELECT * FROM orders WHERE id = ?");
    // Column 0 is the id, so the values stand at 1 to total - 1 and the calculated one at total
    // itself.
    int const total = mShape.CountFields();
    double sum = 0;
    // One transaction around the reads saves SQLite from locking the file anew for each row.
    mFile.Run("BEGIN");
    for (int const row : rows) {
      sqlite3_bind_int64(select, 1, row + 1);
      Check(sqlite3_step(select) == SQLITE_ROW, "sqlite: can't read");
      // Asks for each value as text and touches its first byte, so that it is really fetched. No
      // column may be NULL, for which SQLite returns a null pointer.
      for (int field = 1; field < total; ++field) Consume(*sqlite3_column_text(select, field));
      sum += static_cast<double>(sqlite3_column_int64(select, total));
      sqlite3_reset(select);
    }
    mFile.Run("COMMIT");
    return sum;
  }
  // Walks the ids from 1 upwards and sets the same values as the cursor does on the other side.
  // SQLite recalculates the stored total with each update.
  void Change() override {
    SQLite::Statement update(mFile, "UPDATE orders SET number0 = ? WHERE id = ?");
    for (int i = 0; i < mShape.records; ++i) {
      if (i % kBatch == 0) mFile.Run("BEGIN");
      sqlite3_bind_int64(update, 1, i % 77);
      sqlite3_bind_int64(update, 2, i + 1);
      update.Run();
      if (i % kBatch == kBatch - 1) mFile.Run("COMMIT");
    }
    Flush();
  }
  void DeleteHalf() override {
    SQLite::Statement remove(mFile, "DELETE FROM orders WHERE id = ?");
    for (int i = 0; i < mShape.records; i += 2) {
      if (i % kBatch == 0) mFile.Run("BEGIN");
      sqlite3_bind_int64(remove, 1, i + 1);
      remove.Run();
      // The mate of BEGIN at 0, 1,000 and so on: the last even number of a batch is 998.
      if (i % kBatch == kBatch - 2) mFile.Run("COMMIT");
    }
    Flush();
  }

private:
  // Copies the log into the database file and cuts it to nothing. It needs the last batch
  // committed, as a checkpoint can't run inside an open transaction.
  void Flush() { mFile.Run("PRAGMA wal_checkpoint(TRUNCATE)"); }

  Shape const& mShape;
  SQLite mFile;
};

// --------------------------------------------------------------------------------------------------------------

constexpr char const* kRows[] = {"create_records", "read_in_order", "read_at_random", "change_one_field",
                                 "delete_half"};
using Times = std::vector<double>[std::size(kRows)];

// Runs the five passes in the order of kRows, adding one time to each row of times. They build on
// one another: reading needs the records, and both readings must come before Change alters the
// totals.
void Measure(Store& store, std::vector<int> const& ordered, std::vector<int> const& shuffled, Times& times,
             double& sum) {
  int row = 0;
  std::size_t const count = ordered.size();
  auto const time = [&](std::size_t operations, auto&& work) {
    // clock counts the processor time of the whole process, with its other threads, and not the
    // time spent waiting. Two seconds for 100,000 operations are noted as 20,000 nanoseconds each.
    std::clock_t const start = std::clock();
    work();
    times[row++].push_back(1e9 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC /
                           static_cast<double>(operations));
  };
  time(count, [&] { store.Create(); });
  time(count, [&] { sum = store.Read(ordered); });
  time(count, [&] { Check(store.Read(shuffled) == sum, "the order of reading changes the sum"); });
  time(count, [&] { store.Change(); });
  // Half the records are deleted, so the time is divided by half the count.
  time(count / 2, [&] { store.DeleteHalf(); });
}

}  // namespace

int main() {
  constexpr int kRounds = 3;
  std::string folder = std::filesystem::temp_directory_path() / "velmar-records-XXXXXX";
  Check(mkdtemp(folder.data()) != nullptr, "can't make a folder");
  VaultineController controller;
  controller.Start(true, kCacheKB, nullptr, false, false);
  for (Shape const& shape : kShapes) {
    std::vector<int> ordered(static_cast<std::size_t>(shape.records));
    std::iota(ordered.begin(), ordered.end(), 0);
    std::vector<int> shuffled = ordered;
    // A fixed seed gives the same random order in each run and to both stores.
    std::shuffle(shuffled.begin(), shuffled.end(), std::mt19937(7));
    Times ours, theirs;
    for (int round = 0; round < kRounds; ++round) {
      // A new file for each round, such as cyrillic_0, so that Create starts from nothing.
      std::string const path = folder + "/" + shape.rows + std::to_string(round);
      double ourSum = 0, theirSum = 0;
      // The store is a temporary and closes at the end of this statement, before SQLite has its
      // turn.
      Measure(*std::make_unique<OurStore>(shape, path + ".jkd12"), ordered, shuffled, ours, ourSum);
      Measure(*std::make_unique<SQLiteStore>(shape, path + ".db"), ordered, shuffled, theirs, theirSum);
      // Exact comparison is possible because both sums are whole numbers.
      Check(ourSum == theirSum, "the two calculate different totals");
    }
    for (std::size_t i = 0; i < std::size(kRows); ++i) {
      // The middle one of the three rounds, so a single slow round doesn't count. Their time
      // divided by ours is above 1 where ours is the faster: 30 against 20 gives 1.5.
      double const our = Median(ours[i]), their = Median(theirs[i]);
      PrintRow((shape.rows + std::string(kRows[i])).c_str(), "sqlite", our, their, their / our);
    }
  }
  std::filesystem::remove_all(folder);
}
