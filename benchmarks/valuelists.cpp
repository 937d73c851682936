// The values of a field beside SQLite's SELECT DISTINCT ... ORDER BY on an indexed column: 100,000 different
// texts out of a million records. SQLite compares bytes, we in the order of a language.
#include <cstdio>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "DBValueListIter.h"
#include "SQLite.h"
#include "Tables.h"
#include "VaultineController.h"

using namespace Velmar;

namespace {

constexpr int kRecords = 1'000'000;
constexpr int kValues = 100'000;
// Divides kRecords evenly: 100 commits, with no record left over after the last.
constexpr int kBatch = 10'000;
constexpr int kTyped = 1'000;
// Both sides get the same cache size, 409,600 KB.
constexpr std::uint32_t kCacheKB = 400 << 10;

std::string NameOf(int value) {
  static char const* const syllables[] = {"Ba", "De", "Fi", "Go", "Hu", "Ka", "Le", "Mi", "No", "Pu"};
  std::string name;
  // 7919 shares no factor with 100,000, so different values below kValues get different names, and
  // neighbouring values land far apart. Value 1 gives 7919, whose digits from the last are 9, 1,
  // 9, 7, 0: PuDePuMiBa. The largest product, about 792 million, still fits an int.
  for (int rest = value * 7919 % kValues, i = 0; i < 5; ++i, rest /= 10) name += syllables[rest % 10];
  return name;
}

class Ours {
public:
  explicit Ours(std::string const& path) {
    Check(mSession.CreateFileUser(mFile, UniversalPath(unistring::FromUTF8(path))) == 0,
          "can't create a file");
    DBSchema schema(*mFile);
    Check(schema.Open() == 0, "can't open the schema");
    mTable = AddTable(schema, u"People");
    mSpec = DBFieldSpec(mTable, AddField(schema, mTable, u"Name", kDataText));
    Check(schema.Commit() == 0, "can't commit the schema");
  }
  // Needs kRecords values. The index is asked for after all records are in, as on the SQLite side.
  void Fill(std::vector<int> const& values) {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    DBField field(mFile->GetTableProxy(mTable).GetFieldCatalog(), mSpec.GetFieldKey());
    DBData value;
    for (int i = 0; i < kRecords; ++i) {
      static_cast<void>(value.SetAsText(unistring::FromUTF8(NameOf(values[i])), mFile->GetLocale()));
      Check(cursor.Create(transaction) == 0 && cursor.PutData(transaction, value, mSpec, field) == 0,
            "can't make a record");
      // True at 9,999, 19,999 and so on up to 999,999, so the last batch is committed too.
      if (i % kBatch == kBatch - 1) Check(transaction.Commit() == 0, "can't commit");
    }
    Check(field.BuildIndexIfMissing(DBField::kIndexed) == 0, "can't build an index");
  }
  // Adds a record without a name and commits it, which is the change that the first timed row
  // needs before each reading.
  void Touch() {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    Check(cursor.Create(transaction) == 0 && transaction.Commit() == 0, "can't make a record");
  }
  DBValueListIterPtr Open(bool defer) {
    DBValueListIterPtr values;
    values.Setup(*mFile, mSpec, mFile->GetLocale(), true, defer);
    return values;
  }
  // Opens a new iterator each time and walks it to the end, so the result is the number of
  // different names.
  int Read() {
    DBValueListIterPtr const values = Open(false);
    DBData value;
    int count = 0;
    while (values->GetNextPrimary(value)) ++count;
    return count;
  }

private:
  DBSession mSession;
  std::shared_ptr<DBFileUser> mFile;
  HBSerialKey<5> mTable;
  DBFieldSpec mSpec;
};

class Theirs {
public:
  explicit Theirs(std::string const& path) : mFile(path, kCacheKB) {
    mFile.Run("PRAGMA journal_mode = WAL");
    mFile.Run("CREATE TABLE people (id INTEGER PRIMARY KEY, name TEXT)");
  }
  void Fill(std::vector<int> const& values) {
    SQLite::Statement insert(mFile, "INSERT INTO people (name) VALUES (?)");
    // One transaction around all inserts; without it SQLite would commit each row by itself.
    mFile.Run("BEGIN");
    for (int const value : values) {
      std::string const name = NameOf(value);
      // SQLite has to copy the text, since name is gone after this round of the loop.
      sqlite3_bind_text(insert, 1, name.data(), static_cast<int>(name.size()), SQLITE_TRANSIENT);
      insert.Run();
    }
    mFile.Run("COMMIT");
    mFile.Run("CREATE INDEX by_name ON people (name)");
  }
  // The default statement has no parameter, so for it the bind changes nothing. Fetching the
  // column makes SQLite deliver each text, not just step over the row.
  int Read(char const* sql = "SELECT DISTINCT name FROM people ORDER BY name", std::string const& from = {}) {
    SQLite::Statement const select(mFile, sql);
    sqlite3_bind_text(select, 1, from.data(), static_cast<int>(from.size()), SQLITE_TRANSIENT);
    int count = 0;
    for (; sqlite3_step(select) == SQLITE_ROW; ++count) Consume(sqlite3_column_text(select, 0));
    return count;
  }

private:
  SQLite mFile;
};

}  // namespace

int main() {
  // mkdtemp replaces the six X in place, so folder then holds the real name.
  std::string folder = std::filesystem::temp_directory_path() / "velmar-valuelists-XXXXXX";
  Check(mkdtemp(folder.data()) != nullptr, "can't make a folder");
  std::mt19937 random(5);
  std::vector<int> values(kRecords);
  // The first 100,000 records take each value once and the rest take random ones. So no value is
  // missing, which the check after filling relies on.
  for (int i = 0; i < kRecords; ++i) values[i] = i < kValues ? i : static_cast<int>(random() % kValues);
  std::vector<std::string> typed(kTyped);
  // Two syllables and the first letter of a third, such as PuDeP. As the syllables all begin
  // differently, this settles three of the five, and 100 names match: more than the ten asked for.
  for (std::string& text : typed) text = NameOf(static_cast<int>(random() % kValues)).substr(0, 5);
  {
    // Declared first and so destroyed last, after the files that are opened under it. The block
    // ends before the folder is removed.
    VaultineController controller;
    controller.Start(true, kCacheKB, nullptr, false, false);
    Ours ours(folder + "/ours.jkd12");
    Theirs theirs(folder + "/theirs.db");
    ours.Fill(values);
    theirs.Fill(values);
    Check(ours.Read() == kValues && theirs.Read() == kValues, "not all values are there");
    auto const select = [&] { theirs.Read(); };
    // A commit makes what was gathered before outdated.
    CompareWithPeer(
        "values_after_a_change", "sqlite", kValues,
        [&] {
          // Only our side makes a change, so the cost of its commit counts in our time.
          ours.Touch();
          ours.Read();
        },
        select);
    CompareWithPeer(
        "values_again", "sqlite", kValues, [&] { ours.Read(); }, select);
    CompareWithPeer(
        "complete_typed_text", "sqlite", kTyped,
        [&] {
          // One list serves all typed texts, and opening it is part of the measured time.
          DBValueListIterPtr const list = ours.Open(true);
          DBData value;
          for (std::string const& text : typed) {
            list->FindSubset(Text(unistring::FromUTF8(text)), 10);
            while (list->GetNextPrimaryFromSubset(value)) Consume(value);
          }
        },
        [&] {
          // Names that begin with PuDeP lie from PuDeP up to PuDePz, as each letter in the
          // syllables sorts before z. Both uses of ?1 take the same bound text.
          for (std::string const& text : typed)
            theirs.Read(
                "SELECT DISTINCT name FROM people WHERE name >= ?1 AND name < ?1 || 'z' ORDER BY name LIMIT "
                "10",
                text);
        });
  }
  std::filesystem::remove_all(folder);
}
