// Records of a file beside rows of SQLite: the same ten columns, one of them calculated from two others,
// written through prepared statements there and cursors here. Neither waits for the disk but at the end of
// each row of the table.
#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "DBFieldCatalog.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "VaultineController.h"

using namespace Velmar;

namespace {

constexpr int kRecords = 100'000;
constexpr int kBatch = 1'000;
constexpr std::uint32_t kCacheKB = 200 << 10;

void Check(bool condition, char const* what) {
  if (condition) return;
  std::fprintf(stderr, "%s\n", what);
  std::_Exit(1);
}

std::string TextOf(int i) { return "Customer number " + std::to_string(i * 7919 % 100'003); }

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
  explicit OurStore(std::string const& path) {
    Check(mSession.CreateFileUser(mFile, UniversalPath(unistring::FromUTF8(path))) == 0,
          "can't create a file");
    DBSchema schema(*mFile);
    Check(schema.Open() == 0 && schema.GetTableCatalog().Open() == 0, "can't open the schema");
    DBTable table(schema.GetTableCatalog(), KUnknown);
    Check(table.Create() == 0 && table.SetName(u"Orders") == 0 && table.Commit() == 0,
          "can't create a table");
    mTable = HBSerialKey<5>(table.GetKey());
    DBFieldCatalog& fields = schema.GetFieldCatalog(mTable);
    Check(fields.Open() == 0, "can't open the fields");
    struct {
      char16_t const* name;
      DBDataType type;
    } const wanted[] = {{u"Customer", kDataText},   {u"City", kDataText},    {u"Note", kDataText},
                        {u"Quantity", kDataNumber}, {u"Price", kDataNumber}, {u"Discount", kDataNumber},
                        {u"Ordered", kDataDate},    {u"Sent", kDataDate},    {u"Paid", kDataDate},
                        {u"Total", kDataNumber}};
    for (auto const& [name, type] : wanted) {
      DBField field(fields, KUnknown);
      Check(field.Create() == 0 && field.SetName(name) == 0, "can't create a field");
      bool const isTotal = name == std::u16string_view(u"Total");
      field.SetFieldType(isTotal ? DBField::kCalculation : DBField::kDataField);
      field.SetDataType(type);
      if (isTotal)
        Check(
            field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(u"Quantity * Price"))) == 0,
            "can't set a formula");
      Check(field.Commit() == 0, "can't commit a field");
      mKeys.emplace_back(field.GetKey());
    }
    Check(schema.Commit() == 0, "can't commit the schema");
    DBFieldCatalog& committed = mFile->GetTableProxy(mTable).GetFieldCatalog();
    for (HBSerialKey<5> const& key : mKeys) mFields.push_back(std::make_unique<DBField>(committed, key));
  }
  ~OurStore() override { mFields.clear(); }

  void Create() override {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    DBData value;
    auto const put = [&](int field) {
      Check(cursor.PutData(transaction, value, DBFieldSpec(mTable, mKeys[field]), *mFields[field]) == 0,
            "can't put a value");
    };
    Locale const locale = mFile->GetLocale();
    for (int i = 0; i < kRecords; ++i) {
      Check(cursor.Create(transaction) == 0, "can't create a record");
      for (int field = 0; field < 3; ++field) {
        static_cast<void>(value.SetAsText(unistring::FromASCII(TextOf(i + field)), locale));
        put(field);
      }
      for (int field = 3; field < 6; ++field) {
        value.SetAsNumber(FixPt(i % (100 * field)));
        put(field);
      }
      for (int field = 6; field < 9; ++field) {
        DateTime date;
        date.SetDate(1 + i % 12, 1 + i % 28, 2024);
        value.SetAsDate(date);
        put(field);
      }
      if (i % kBatch == kBatch - 1) Check(transaction.Commit() == 0, "can't commit");
    }
    Flush();
  }
  double Read(std::vector<int> const& rows) override {
    DBRecordCursor cursor(*mFile, mTable);
    DBData value;
    double sum = 0;
    for (int const row : rows) {
      cursor.Set(HBSerialKey<9>(static_cast<std::uint64_t>(row + 1)));
      for (int field = 0; field < 10; ++field) {
        Check(cursor.GetData(value, DBFieldSpec(mTable, mKeys[field]), *mFields[field]) == 0,
              "can't read a value");
        if (field == 9) sum += static_cast<double>(value.GetAsNumber().AsLongLong());
      }
    }
    return sum;
  }
  void Change() override {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    DBData value;
    for (int i = 0; cursor.GetNext(); ++i) {
      value.SetAsNumber(FixPt(i % 77));
      Check(cursor.PutData(transaction, value, DBFieldSpec(mTable, mKeys[3]), *mFields[3]) == 0,
            "can't change a value");
      if (i % kBatch == kBatch - 1) Check(transaction.Commit() == 0, "can't commit");
    }
    Flush();
  }
  void DeleteHalf() override {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    for (int i = 0; i < kRecords; i += 2) {
      cursor.Set(HBSerialKey<9>(static_cast<std::uint64_t>(i + 1)));
      Check(cursor.Delete(transaction) == 0, "can't delete a record");
      if (i % kBatch == kBatch - 2) Check(transaction.Commit() == 0, "can't commit");
    }
    Flush();
  }

private:
  void Flush() { Check(mFile->GetMainFile()->Flush() == 0, "can't flush"); }

  DBSession mSession;
  std::shared_ptr<DBFileUser> mFile;
  HBSerialKey<5> mTable;
  std::vector<HBSerialKey<5>> mKeys;
  std::vector<std::unique_ptr<DBField>> mFields;
};

// --- SQLite ------------------------------------------------------------------------------------------------

class SQLiteStore final : public Store {
public:
  explicit SQLiteStore(std::string const& path) : mPath(path) {
    Check(sqlite3_open(path.c_str(), &mDatabase) == SQLITE_OK, "sqlite: can't open");
    Run("PRAGMA synchronous = OFF");
    Run("PRAGMA journal_mode = MEMORY");
    Run(("PRAGMA cache_size = -" + std::to_string(kCacheKB)).c_str());
    Run("CREATE TABLE orders (id INTEGER PRIMARY KEY, customer TEXT, city TEXT, note TEXT, quantity NUMERIC, "
        "price NUMERIC, discount NUMERIC,"
        " ordered TEXT, sent TEXT, paid TEXT, total NUMERIC GENERATED ALWAYS AS (quantity * price) STORED)");
  }
  ~SQLiteStore() override { sqlite3_close(mDatabase); }

  void Create() override {
    Statement insert(mDatabase, "INSERT INTO orders VALUES (NULL, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
    char date[16];
    for (int i = 0; i < kRecords; ++i) {
      if (i % kBatch == 0) Run("BEGIN");
      for (int field = 0; field < 3; ++field) {
        std::string const text = TextOf(i + field);
        sqlite3_bind_text(insert.Get(), field + 1, text.data(), static_cast<int>(text.size()),
                          SQLITE_TRANSIENT);
      }
      for (int field = 3; field < 6; ++field) sqlite3_bind_int64(insert.Get(), field + 1, i % (100 * field));
      std::snprintf(date, sizeof date, "2024-%02d-%02d", 1 + i % 12, 1 + i % 28);
      for (int field = 6; field < 9; ++field)
        sqlite3_bind_text(insert.Get(), field + 1, date, 10, SQLITE_STATIC);
      insert.Step(SQLITE_DONE);
      if (i % kBatch == kBatch - 1) Run("COMMIT");
    }
    Flush();
  }
  double Read(std::vector<int> const& rows) override {
    Statement select(mDatabase,
                     "SELECT customer, city, note, quantity, price, discount, ordered, sent, paid, total "
                     "FROM orders WHERE id = ?");
    double sum = 0;
    Run("BEGIN");
    for (int const row : rows) {
      sqlite3_bind_int64(select.Get(), 1, row + 1);
      Check(sqlite3_step(select.Get()) == SQLITE_ROW, "sqlite: can't read");
      for (int field = 0; field < 9; ++field) Consume(*sqlite3_column_text(select.Get(), field));
      sum += static_cast<double>(sqlite3_column_int64(select.Get(), 9));
      sqlite3_reset(select.Get());
    }
    Run("COMMIT");
    return sum;
  }
  void Change() override {
    Statement update(mDatabase, "UPDATE orders SET quantity = ? WHERE id = ?");
    for (int i = 0; i < kRecords; ++i) {
      if (i % kBatch == 0) Run("BEGIN");
      sqlite3_bind_int64(update.Get(), 1, i % 77);
      sqlite3_bind_int64(update.Get(), 2, i + 1);
      update.Step(SQLITE_DONE);
      if (i % kBatch == kBatch - 1) Run("COMMIT");
    }
    Flush();
  }
  void DeleteHalf() override {
    Statement remove(mDatabase, "DELETE FROM orders WHERE id = ?");
    for (int i = 0; i < kRecords; i += 2) {
      if (i % kBatch == 0) Run("BEGIN");
      sqlite3_bind_int64(remove.Get(), 1, i + 1);
      remove.Step(SQLITE_DONE);
      if (i % kBatch == kBatch - 2) Run("COMMIT");
    }
    Flush();
  }

private:
  class Statement {
  public:
    Statement(sqlite3* database, char const* sql) {
      Check(sqlite3_prepare_v2(database, sql, -1, &mStatement, nullptr) == SQLITE_OK, sql);
    }
    ~Statement() { sqlite3_finalize(mStatement); }
    sqlite3_stmt* Get() const { return mStatement; }
    void Step(int expected) {
      Check(sqlite3_step(mStatement) == expected, "sqlite: a statement failed");
      sqlite3_reset(mStatement);
    }

  private:
    sqlite3_stmt* mStatement = nullptr;
  };
  void Run(char const* sql) {
    Check(sqlite3_exec(mDatabase, sql, nullptr, nullptr, nullptr) == SQLITE_OK, sqlite3_errmsg(mDatabase));
  }
  void Flush() {
    int const file = open(mPath.c_str(), O_RDWR);
    Check(file >= 0 && fsync(file) == 0, "sqlite: can't flush");
    close(file);
  }

  std::string const mPath;
  sqlite3* mDatabase = nullptr;
};

// --------------------------------------------------------------------------------------------------------------

struct Times {
  std::vector<double> create, inOrder, atRandom, change, remove;
};

void Measure(Store& store, std::vector<int> const& ordered, std::vector<int> const& shuffled, Times& times,
             double& sum) {
  auto const time = [](std::vector<double>& to, int count, auto&& work) {
    auto const start = std::chrono::steady_clock::now();
    work();
    to.push_back(std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() /
                 count);
  };
  time(times.create, kRecords, [&] { store.Create(); });
  time(times.inOrder, kRecords, [&] { sum = store.Read(ordered); });
  time(times.atRandom, kRecords,
       [&] { Check(store.Read(shuffled) == sum, "the order of reading changes the sum"); });
  time(times.change, kRecords, [&] { store.Change(); });
  time(times.remove, kRecords / 2, [&] { store.DeleteHalf(); });
}

double Median(std::vector<double> values) {
  std::nth_element(values.begin(), values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2),
                   values.end());
  return values[values.size() / 2];
}

}  // namespace

int main() {
  constexpr int kRounds = 3;
  std::string folder = std::filesystem::temp_directory_path() / "velmar-records-XXXXXX";
  Check(mkdtemp(folder.data()) != nullptr, "can't make a folder");
  std::vector<int> ordered(kRecords);
  std::iota(ordered.begin(), ordered.end(), 0);
  std::vector<int> shuffled = ordered;
  std::shuffle(shuffled.begin(), shuffled.end(), std::mt19937(7));

  Times ours, theirs;
  {
    VaultineController controller;
    controller.Start(true, kCacheKB, nullptr, false, false);
    for (int round = 0; round < kRounds; ++round) {
      double ourSum = 0, theirSum = 0;
      Measure(*std::make_unique<OurStore>(folder + "/ours" + std::to_string(round) + ".jkd12"), ordered,
              shuffled, ours, ourSum);
      Measure(*std::make_unique<SQLiteStore>(folder + "/theirs" + std::to_string(round) + ".db"), ordered,
              shuffled, theirs, theirSum);
      Check(ourSum == theirSum, "the two calculate different totals");
    }
  }
  std::filesystem::remove_all(folder);
  struct {
    char const* row;
    std::vector<double> const &ours, &theirs;
  } const rows[] = {{"create_records", ours.create, theirs.create},
                    {"read_in_order", ours.inOrder, theirs.inOrder},
                    {"read_at_random", ours.atRandom, theirs.atRandom},
                    {"change_one_field", ours.change, theirs.change},
                    {"delete_half", ours.remove, theirs.remove}};
  for (auto const& [row, our, their] : rows)
    PrintRow(row, "sqlite", Median(our), Median(their), Median(their) / Median(our));
}
