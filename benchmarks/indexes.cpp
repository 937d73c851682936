// Indexes and sorted sets beside SQLite, with the same million records, the same cache and texts in German
// order on both sides: ICU compares them there. SQLite keeps a write-ahead log, so that both survive a kill.
#include <unicode/ucol.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "DBIndexTree.h"
#include "DBMetaTree.h"
#include "DBRecordCursor.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "DBSortTree.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "SQLite.h"
#include "Tables.h"
#include "VaultineController.h"
#include "support/Task.h"
#include "vaultine/index/DBIndexEntries.h"

using namespace Velmar;

namespace {

// The first 900,000 go in before the indexes are built, the last 100,000 after. Data holds another
// kChanges entries behind them as replacements for Change.
constexpr int kRecords = 1'000'000;
constexpr int kBatch = 1'000;
constexpr int kLookups = 100'000;
constexpr int kChanges = 100'000;
// In kilobytes: 400 << 10 is 409,600, which is 400 MB.
constexpr std::uint32_t kCacheKB = 400 << 10;

// The same for both: some 60,000 names, and numbers of which most are different.
struct Data {
  Data() {
    char const* const syllables[] = {"mar", "lö", "ben", "ta", "sü",  "ko", "ri",   "Han",
                                     "del", "vé", "ro",  "Na", "ßen", "ul", "gard", "o"};
    // A fixed seed and plain remainders give the same data in each run. Four draws out of 16
    // syllables allow 16^4 = 65,536 names, so names repeat among the million records.
    std::mt19937 random(7);
    for (int i = 0; i < kRecords + kChanges; ++i) {
      std::string name;
      for (int part = 0; part < 4; ++part) name += syllables[random() % 16];
      names.push_back(name);
      numbers.push_back(static_cast<int>(random() % 2'000'000));
      groups.push_back(static_cast<int>(random() % 100));
    }
  }
  std::vector<std::string> names;
  std::vector<int> numbers;
  std::vector<int> groups;
};

// Owns one session, one file and the three fields of its table. A field is meant by its place in
// mKeys and mFields: 0 is Name, 1 is Number, 2 is Group, the same places that SQLiteStore::Build
// uses for its columns.
class OurStore {
public:
  OurStore(std::string const& path, Data const& data) : mData(data) {
    Check(mSession.CreateFileUser(mFile, UniversalPath(unistring::FromUTF8(path))) == 0,
          "can't create a file");
    DBSchema schema(*mFile);
    Check(schema.Open() == 0, "can't open the schema");
    mTable = AddTable(schema, u"People");
    mKeys = {AddField(schema, mTable, u"Name", kDataText,
                      [](DBField& field) { field.SetIndexLanguage(Locale::kGerman); }),
             AddField(schema, mTable, u"Number", kDataNumber),
             AddField(schema, mTable, u"Group", kDataNumber)};
    Check(schema.Commit() == 0, "can't commit the schema");
    // The fields are made from the catalog of the open table, which is why the schema has to be
    // committed first. They keep the order of mKeys, since PutAll uses one place for both.
    DBFieldCatalog& committed = mFile->GetTableProxy(mTable).GetFieldCatalog();
    for (HBSerialKey<5> const& key : mKeys) mFields.push_back(std::make_unique<DBField>(committed, key));
  }
  // The fields go before the file and the session they were made from.
  ~OurStore() { mFields.clear(); }

  void Create(int from, int to) {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    for (int i = from; i < to; ++i) {
      Check(cursor.Create(transaction) == 0, "can't create a record");
      PutAll(cursor, transaction, i);
      // Batches end where the data's index does: 999, 1,999 and so on. The commit after the loop
      // takes what a partial batch leaves, and finds nothing new when the range ends on a multiple
      // of kBatch.
      if (i % kBatch == kBatch - 1) Check(transaction.Commit() == 0, "can't commit");
    }
    Check(transaction.Commit() == 0, "can't commit");
  }
  // Overwrites the given rows with the entries of Data from kRecords on, so rows may not be longer
  // than kChanges. A row that was drawn twice is written twice, and the later values stay.
  void Change(std::vector<int> const& rows) {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    for (int i = 0; i < static_cast<int>(rows.size()); ++i) {
      // Records are numbered from 1 and the data from 0, so row 0 is record 1.
      cursor.Set(HBSerialKey<9>(static_cast<std::uint64_t>(rows[i] + 1)));
      PutAll(cursor, transaction, kRecords + i);
      if (i % kBatch == kBatch - 1) Check(transaction.Commit() == 0, "can't commit");
    }
    Check(transaction.Commit() == 0, "can't commit");
  }
  void Build(int field) {
    Check(mFields[field]->BuildIndexIfMissing(DBField::kIndexed) == 0, "can't build an index");
  }
  // Counts the rows that have the number of each given row. One index entry stands for one value
  // and may belong to several rows, hence CountRows instead of adding 1.
  std::int64_t LookUp(std::vector<int> const& rows) {
    DBIndexEntries entry = OpenIndex(1);
    std::int64_t found = 0;
    for (int const row : rows) {
      if (entry.Find(DBFixPtKey(mData.numbers[row], false))) found += entry.CountRows();
    }
    return found;
  }
  // Does the work of SQLite's BETWEEN: it sets a range from the number to the number + 200 and
  // adds up the rows of the entries in it. The same entries object is given a new range for each
  // row.
  std::int64_t LookUpRanges(std::vector<int> const& rows) {
    DBIndexEntries entries = OpenIndex(1);
    std::int64_t found = 0;
    for (int const row : rows) {
      DBFixPtKey const first(mData.numbers[row], false);
      DBFixPtKey const last(mData.numbers[row] + 200, false);
      entries.SetRange({first}, {last});
      while (entries.Next()) found += entries.CountRows();
    }
    return found;
  }
  // Sorts by group upwards, then by name downwards, and folds the row numbers into one sum that
  // depends on their order: rows 1, 2 give 1 * 31 + 2 = 33, but rows 2, 1 give 63. The sum may
  // wrap around, which is well defined for unsigned numbers.
  std::uint64_t Sort() {
    DBSortSpec spec;
    spec.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(mTable, mKeys[2])});
    spec.Add({DBSortSpec::Entry::kDescending, DBFieldSpec(mTable, mKeys[0])});
    std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*mFile, mTable);
    DBSortTree tree(*all, spec);
    Task task(130, Task::kCancellable, 0, 0);
    Check(tree.Build(all->GetRowIdList(), task) == 0, "can't sort");
    std::uint64_t sum = 0;
    HBSerialKey<9> row;
    // Places count from 1, and the loop ends at the first place for which GetRow finds no row.
    for (std::int64_t place = 1; tree.GetRow(place, row); ++place) sum = sum * 31 + row.GetValue();
    return sum;
  }

private:
  // Needs an index by value of this field, so Build must have run for it before a look-up.
  DBIndexEntries OpenIndex(int field) {
    HBPosition index;
    Check(DBIndexTree::GetIndexPosition(index, mFile->GetMainFile(), mTable, mKeys[field],
                                        DBIndexTree::kByValue),
          "no index");
    return DBIndexEntries(index);
  }
  // Writes entry i of the data into the record the cursor stands on; i need not be that record's
  // number, as Change shows. The one value is refilled before each put, so the two must stay
  // paired.
  void PutAll(DBRecordCursor& cursor, DBTransaction& transaction, int i) {
    DBData value;
    auto const put = [&](int field) {
      Check(cursor.PutData(transaction, value, DBFieldSpec(mTable, mKeys[field]), *mFields[field]) == 0,
            "can't put a value");
    };
    static_cast<void>(value.SetAsText(unistring::FromUTF8(mData.names[i]), mFile->GetLocale()));
    put(0);
    value.SetAsNumber(FixPt(mData.numbers[i]));
    put(1);
    value.SetAsNumber(FixPt(mData.groups[i]));
    put(2);
  }

  Data const& mData;
  DBSession mSession;
  // Declared after the session, so it is released before the session ends.
  std::shared_ptr<DBFileUser> mFile;
  HBSerialKey<5> mTable;
  std::vector<HBSerialKey<5>> mKeys;
  std::vector<std::unique_ptr<DBField>> mFields;
};

class SQLiteStore {
public:
  SQLiteStore(std::string const& path, Data const& data) : mData(data), mFile(path, kCacheKB) {
    mFile.Run("PRAGMA journal_mode = WAL");
    // With a write-ahead log, NORMAL syncs at checkpoints and not at each commit.
    mFile.Run("PRAGMA synchronous = NORMAL");
    UErrorCode status = U_ZERO_ERROR;
    mCollator = ucol_open("de", &status);
    Check(U_SUCCESS(status), "no collator");
    // Has to come before the table, whose name column refers to this collation. The collator
    // travels as the callback's first argument, lengths are in bytes, and ICU's results -1, 0 and
    // 1 have the signs that SQLite expects.
    sqlite3_create_collation(mFile, "german", SQLITE_UTF8, mCollator,
                             [](void* collator, int lengthA, void const* a, int lengthB, void const* b) {
                               // Reset for each comparison, because ICU functions do nothing when
                               // they are handed a failed status.
                               UErrorCode status = U_ZERO_ERROR;
                               return static_cast<int>(ucol_strcollUTF8(
                                   static_cast<UCollator*>(collator), static_cast<char const*>(a), lengthA,
                                   static_cast<char const*>(b), lengthB, &status));
                             });
    mFile.Run(
        "CREATE TABLE people (id INTEGER PRIMARY KEY, name TEXT COLLATE german, number INTEGER, grp "
        "INTEGER)");
  }
  // This body runs before mFile is closed, so nothing may compare names from here on.
  ~SQLiteStore() { ucol_close(mCollator); }
  // The id is left out, so SQLite numbers the rows from 1 in the order of insertion: entry i
  // becomes id i + 1, as Change expects.
  void Create(int from, int to) {
    SQLite::Statement insert(mFile, "INSERT INTO people (name, number, grp) VALUES (?, ?, ?)");
    mFile.Run("BEGIN");
    for (int i = from; i < to; ++i) {
      Bind(insert, i);
      insert.Run();
      // Opens the next transaction at once, so the COMMIT after the loop has one to close even if
      // it is empty.
      if (i % kBatch == kBatch - 1) mFile.Run("COMMIT; BEGIN");
    }
    mFile.Run("COMMIT");
  }
  void Change(std::vector<int> const& rows) {
    SQLite::Statement update(mFile, "UPDATE people SET name = ?, number = ?, grp = ? WHERE id = ?");
    mFile.Run("BEGIN");
    for (int i = 0; i < static_cast<int>(rows.size()); ++i) {
      Bind(update, kRecords + i);
      sqlite3_bind_int64(update, 4, rows[i] + 1);
      update.Run();
      if (i % kBatch == kBatch - 1) mFile.Run("COMMIT; BEGIN");
    }
    mFile.Run("COMMIT");
  }
  // The index takes the collation of its column, so by_name is in German order too.
  void Build(int field) {
    char const* const columns[] = {"name", "number", "grp"};
    mFile.Run(std::string("CREATE INDEX by_") + columns[field] + " ON people (" + columns[field] + ")");
  }
  std::int64_t LookUp(std::vector<int> const& rows) {
    return Select("SELECT count(*) FROM people WHERE number = ?1", rows);
  }
  std::int64_t LookUpRanges(std::vector<int> const& rows) {
    // Both ends belong to the range, so it spans 201 numbers. A million records over 2,000,000
    // possible numbers make that about 100 rows.
    return Select("SELECT count(*) FROM people WHERE number BETWEEN ?1 AND ?1 + 200", rows);
  }
  std::uint64_t Sort() {
    // NOT INDEXED keeps SQLite from reading the rows through by_grp, so it has to sort. The id
    // settles the order of rows with equal group and name, without which the sum would not be
    // determined.
    SQLite::Statement const select(mFile, "SELECT id FROM people NOT INDEXED ORDER BY grp, name DESC, id");
    std::uint64_t sum = 0;
    while (sqlite3_step(select) == SQLITE_ROW)
      sum = sum * 31 + static_cast<std::uint64_t>(sqlite3_column_int64(select, 0));
    return sum;
  }

private:
  void Bind(sqlite3_stmt* statement, int i) {
    // SQLITE_STATIC makes no copy: the names belong to Data, which must outlive the statement.
    sqlite3_bind_text(statement, 1, mData.names[i].data(), static_cast<int>(mData.names[i].size()),
                      SQLITE_STATIC);
    sqlite3_bind_int64(statement, 2, mData.numbers[i]);
    sqlite3_bind_int64(statement, 3, mData.groups[i]);
  }
  std::int64_t Select(char const* sql, std::vector<int> const& rows) {
    SQLite::Statement const select(mFile, sql);
    std::int64_t found = 0;
    for (int const row : rows) {
      sqlite3_bind_int64(select, 1, mData.numbers[row]);
      // A count yields one row even when nothing matches, so anything else is an error.
      Check(sqlite3_step(select) == SQLITE_ROW, "sqlite: can't read");
      found += sqlite3_column_int64(select, 0);
      // A statement that has been stepped must be reset before it takes a new value.
      sqlite3_reset(select);
    }
    return found;
  }

  Data const& mData;
  SQLite mFile;
  UCollator* mCollator = nullptr;
};

}  // namespace

int main() {
  std::string folder = std::filesystem::temp_directory_path() / "velmar-indexes-XXXXXX";
  // mkdtemp replaces the six X in place, so folder holds the real name afterwards.
  Check(mkdtemp(folder.data()) != nullptr, "can't make a folder");
  Data const data;
  std::vector<int> rows(kLookups);
  std::mt19937 random(11);
  // Only rows of the first 900,000 are drawn, with repeats possible.
  for (int& row : rows) row = static_cast<int>(random() % (kRecords - kChanges));
  {
    // This block closes both stores, and then the engine, before the folder is removed.
    VaultineController controller;
    controller.Start(true, kCacheKB, nullptr, false, false);
    OurStore ours(folder + "/ours.jkd12", data);
    SQLiteStore theirs(folder + "/theirs.db", data);
    // For work without a result: both sides return 0 to CompareOnce.
    auto const change = [&](char const* row, int count, auto&& work) {
      CompareOnce(row, "sqlite", count, ours, theirs, [&](auto& store) {
        work(store);
        return std::int64_t{0};
      });
    };
    change("create_without_indexes", kRecords - kChanges,
           [&](auto& store) { store.Create(0, kRecords - kChanges); });
    change("build_index_of_texts", kRecords, [](auto& store) { store.Build(0); });
    change("build_index_of_numbers", kRecords, [](auto& store) { store.Build(1); });
    change("build_index_of_few_values", kRecords, [](auto& store) { store.Build(2); });
    change("create_with_3_indexes", kChanges,
           [&](auto& store) { store.Create(kRecords - kChanges, kRecords); });
    CompareOnce("look_up_value", "sqlite", kLookups, ours, theirs,
                [&](auto& store) { return store.LookUp(rows); });
    CompareOnce("look_up_range_of_100_rows", "sqlite", kLookups, ours, theirs,
                [&](auto& store) { return store.LookUpRanges(rows); });
    CompareOnce("sort_by_2_fields", "sqlite", kRecords, ours, theirs,
                [](auto& store) { return static_cast<std::int64_t>(store.Sort()); });
    // Comes last, because it replaces the numbers that the look-ups take from Data.
    change("change_with_3_indexes", kChanges, [&](auto& store) { store.Change(rows); });
  }
  std::filesystem::remove_all(folder);
}
