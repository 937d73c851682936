// Pictures in records, each with a commit of its own, beside blobs of SQLite and plain files. Both databases keep a sound file
// when they are killed, and none waits for the disk, but for pictures outside: a database that comes to the disk before them
// would name what isn't there. Those are measured beside files that are synced, too.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <random>

#include "Benchmark.h"
#include "DBBaseDirectory.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "SQLite.h"
#include "Tables.h"
#include "VaultineController.h"

using namespace Velmar;

namespace {

// 400 << 10 is 409600 KB, or 400 MB, given to our engine and to each SQLite connection alike.
constexpr std::uint32_t kCacheKB = 400 << 10;

// No picture may be larger than this, because the stores copy whole pictures into it. The largest
// kind has exactly 3 << 20 bytes.
std::vector<char> sRoom(3 << 20);  // where each picture is read to

// What both sides of a row can do, so that one piece of work can drive either. Numbers start at 0
// and must be written in rising order without gaps, since OurStore finds a record by its place in
// a list.
class Store {
public:
  virtual ~Store() = default;
  virtual void Write(int number, std::string const& picture) = 0;
  virtual std::size_t Read(int number) = 0;  // all of it; its size
  virtual void Delete(int number) = 0;
};

// --- Ours --------------------------------------------------------------------------------------------------

class OurStore final : public Store {
public:
  // Builds a file with one table and one container field. A storage of 0 leaves the field's
  // options empty; other values are the field's option bits, and then the field also gets base
  // directory data.
  OurStore(std::string const& path, std::uint32_t storage) {
    Check(mSession.CreateFileUser(mFile, UniversalPath(unistring::FromUTF8(path))) == 0,
          "can't create a file");
    DBBaseDirectoryCatalog& folders = mFile->GetBaseDirectoryCatalog();
    Check(folders.Open() == 0 && folders.CreateDefaultEntry(0) && folders.Commit() == 0, "no folder");
    DBSchema schema(*mFile);
    Check(schema.Open() == 0, "can't open the schema");
    mTable = AddTable(schema, u"Pictures");
    HBSerialKey<5> const key = AddField(schema, mTable, u"Picture", kDataContainer, [&](DBField& field) {
      field.SetOptions(storage);
      if (storage != 0) field.SetMemberData(KBaseDirectories, "\0\0\0\0", 4);
    });
    Check(schema.Commit() == 0, "can't commit the schema");
    // Made from the file's own catalog once the schema is committed, as the schema object ends
    // with this constructor while the field is needed by each later call.
    mField = std::make_unique<DBField>(mFile->GetTableProxy(mTable).GetFieldCatalog(), key);
  }
  ~OurStore() override {
    // The field was built on a catalog of the file, so it goes before the file is closed.
    mField = nullptr;
    static_cast<void>(mSession.CloseFileUser(mFile));
  }

  // One transaction covers the new record and its picture, so each call costs one commit, like a
  // single INSERT on the other side.
  void Write(int number, std::string const& picture) override {
    DBData value;
    value.Clear(kDataContainer);
    DBBinaryData& container = value.GetBinaryData(true);
    UniversalPath name;
    name.SetName(unistring::FromASCII(std::to_string(number) + ".jpg"));
    DBTransaction transaction;
    DBRecordCursor record(*mFile, mTable);
    // The order matters: the container gets its name and bytes before PutData takes the value, and
    // the record has to exist before it can take data.
    Check(container.GenerateFNAM(name, kType_Image) == 0 &&
              container.Add(QuadChar::kType_JPEG).Set(picture.data(), picture.size()) == 0 &&
              record.Create(transaction) == 0 &&
              record.PutData(transaction, value, GetSpec(), *mField) == 0 && transaction.Commit() == 0,
          "can't write a picture");
    // The place in the list is the picture's number: the first call, for number 0, fills mRows[0].
    mRows.push_back(record.GetRowKey());
  }
  std::size_t Read(int number) override {
    DBData value;
    ByteBuffer* data = nullptr;
    DBRecordCursor const record(*mFile, mTable, mRows[static_cast<std::size_t>(number)]);
    Check(record.GetData(value, GetSpec(), *mField) == 0 &&
              value.GetBinaryData().GetData(QuadChar::kType_JPEG, data) == 0,
          "can't read a picture");
    std::size_t const size = static_cast<std::size_t>(data->GetSize());
    // Copies the bytes out, so that the time covers the whole picture and not just finding it, as
    // with the other stores.
    Check(data->Get(0, size, sRoom.data()) == 0, "can't read its bytes");
    Consume(sRoom);
    return size;
  }
  // The key stays in mRows, so the places of the other pictures don't shift.
  void Delete(int number) override {
    DBTransaction transaction;
    DBRecordCursor record(*mFile, mTable, mRows[static_cast<std::size_t>(number)]);
    Check(record.Delete(transaction) == 0 && transaction.Commit() == 0, "can't delete a record");
  }

private:
  DBFieldSpec GetSpec() const { return {mTable, mField->GetKey()}; }
  // Declared before the file and so destroyed after it.
  DBSession mSession;
  std::shared_ptr<DBFileUser> mFile;
  HBSerialKey<5> mTable;
  std::unique_ptr<DBField> mField;
  std::vector<HBSerialKey<9>> mRows;
};

// --- Theirs ------------------------------------------------------------------------------------------------

class SQLiteStore final : public Store {
public:
  explicit SQLiteStore(std::string const& path) : mFile(path, kCacheKB) {
    mFile.Run("PRAGMA journal_mode = WAL");
    // With this, SQLite hands its writes to the system and doesn't wait for the disk at a commit.
    mFile.Run("PRAGMA synchronous = OFF");
    mFile.Run("CREATE TABLE pictures(id INTEGER PRIMARY KEY, picture BLOB)");
    // Preparing compiles a statement against the tables that exist, so the table has to come
    // first.
    mPut.emplace(mFile, "INSERT INTO pictures VALUES(?, ?)");
    mGet.emplace(mFile, "SELECT picture FROM pictures WHERE id = ?");
    mDelete.emplace(mFile, "DELETE FROM pictures WHERE id = ?");
  }
  void Write(int number, std::string const& picture) override {
    sqlite3_bind_int(*mPut, 1, number);
    // SQLITE_STATIC makes SQLite use the caller's bytes without a copy. They only have to last
    // until the statement has run, which happens on the next line.
    sqlite3_bind_blob(*mPut, 2, picture.data(), static_cast<int>(picture.size()), SQLITE_STATIC);
    mPut->Run();
  }
  std::size_t Read(int number) override {
    sqlite3_bind_int(*mGet, 1, number);
    Check(sqlite3_step(*mGet) == SQLITE_ROW, "sqlite: can't read a picture");
    std::size_t const size = static_cast<std::size_t>(sqlite3_column_bytes(*mGet, 0));
    // The blob's memory belongs to the statement and is valid only until the reset below, so the
    // copy comes first.
    std::copy_n(static_cast<char const*>(sqlite3_column_blob(*mGet, 0)), size, sRoom.data());
    Consume(sRoom);
    sqlite3_reset(*mGet);
    return size;
  }
  void Delete(int number) override {
    sqlite3_bind_int(*mDelete, 1, number);
    mDelete->Run();
  }

private:
  SQLite mFile;
  // Optional, because they can be prepared only after the table is made. Declared after mFile,
  // they are finalized before the connection closes; SQLite refuses to close one that still has
  // statements.
  std::optional<SQLite::Statement> mPut, mGet, mDelete;
};

class PlainFiles final : public Store {
public:
  explicit PlainFiles(std::string const& folder) : mFolder(folder) {
    std::filesystem::create_directory(folder);
  }
  void Write(int number, std::string const& picture) override {
    int const file = ::open(GetPath(number).c_str(), O_CREAT | O_WRONLY, 0600);
    // Waits for the disk on each picture, to match what our side does for pictures kept outside.
    Check(::write(file, picture.data(), picture.size()) == static_cast<ssize_t>(picture.size()) &&
              ::fdatasync(file) == 0,
          "can't write a file");
    ::close(file);
  }
  std::size_t Read(int number) override {
    int const file = ::open(GetPath(number).c_str(), O_RDONLY);
    // One call asks for as much as fits in the room; if less than the picture arrives, the size
    // check in Measure notices.
    ssize_t const size = ::read(file, sRoom.data(), sRoom.size());
    Check(size >= 0, "can't read a file");
    Consume(sRoom);
    ::close(file);
    return static_cast<std::size_t>(size);
  }
  void Delete(int number) override { ::unlink(GetPath(number).c_str()); }

private:
  std::string GetPath(int number) const { return mFolder + "/" + std::to_string(number); }
  std::string const mFolder;
};

// --- The rows ----------------------------------------------------------------------------------------------

// In turns, so that other load on the machine meets both.
template <class Work>
void CompareInTurns(std::string const& row, char const* peer, int count, Store& ours, Store& theirs,
                    Work&& work) {
  std::vector<double> times[2];
  for (int i = 0; i < count; ++i) {
    for (Store* const store : {&ours, &theirs}) {
      auto const start = std::chrono::steady_clock::now();
      work(*store, i);
      std::chrono::duration<double, std::nano> const taken = std::chrono::steady_clock::now() - start;
      // The comparison gives the index: false is 0 for ours, true is 1 for theirs.
      times[store == &theirs].push_back(taken.count());
    }
  }
  for (std::vector<double>& side : times) std::sort(side.begin(), side.end());
  // The middle of the sorted times, so a few slow calls don't move it: index 15 of 30, or 300 of
  // 600. The count must be at least 1. The ratio printed is that of the two medians.
  double const our = times[0][times[0].size() / 2];
  double const their = times[1][times[1].size() / 2];
  PrintRow(row.c_str(), peer, our, their, their / our);
}

// The three rows depend on their order: reading needs what the first row wrote, and deleting comes
// last because it uses the pictures up. Each picture is handled once per row.
void Measure(std::string const& name, char const* peer, std::vector<std::string> const& pictures, Store& ours,
             Store& theirs) {
  int const count = static_cast<int>(pictures.size());
  CompareInTurns("write_" + name, peer, count, ours, theirs,
                 [&](Store& store, int i) { store.Write(i, pictures[static_cast<std::size_t>(i)]); });
  CompareInTurns("read_" + name, peer, count, ours, theirs, [&](Store& store, int i) {
    // All pictures of one kind have the same size, so the first stands for the rest.
    Check(store.Read(i) == pictures[0].size(), "a picture has another size");
  });
  CompareInTurns("delete_" + name, peer, count, ours, theirs, [&](Store& store, int i) { store.Delete(i); });
}

}  // namespace

int main() {
  // Not const, because mkdtemp writes the final name over the six X's.
  std::string folder = std::filesystem::temp_directory_path() / "velmar-pictures-XXXXXX";
  Check(mkdtemp(folder.data()) != nullptr, "can't make a folder");
  VaultineController controller;
  controller.Start(true, kCacheKB, nullptr, false, false);
  {  // whoever comes first touches the memory of the cache
    // 100 pictures of 3 MB bring 300 MB through the cache of 400 MB, and the file is closed before
    // anything is measured.
    OurStore warm(folder + "/warm.jkd12", 0);
    for (int i = 0; i < 100; ++i) warm.Write(i, std::string(3 << 20, static_cast<char>(i)));
  }
  struct {
    char const* name;
    std::size_t size;
    int count;
  } const kinds[] = {{"3MB", 3 << 20, 30}, {"30KB", 30'000, 600}};
  for (auto const& kind : kinds) {
    std::vector<std::string> pictures(static_cast<std::size_t>(kind.count), std::string(kind.size, '\0'));
    // Seeded with the size, so each run gets the same bytes, and they are random enough that
    // compression would gain nothing.
    std::mt19937_64 random(kind.size);
    for (std::string& picture : pictures) {
      // Fills 8 bytes at a time. Both sizes divide by 8 (30,000 / 8 = 3750), so no tail is left as
      // zeros.
      for (std::size_t i = 0; i + 8 <= picture.size(); i += 8) {
        std::uint64_t const bits = random();
        std::copy_n(reinterpret_cast<char const*>(&bits), 8, &picture[i]);
      }
    }
    std::string const path = folder + "/" + kind.name;
    {
      // Each pair lives in a block of its own, so both stores are closed before the next pair
      // opens.
      OurStore ours(path + ".jkd12", 0);
      SQLiteStore theirs(path + ".db");
      Measure(kind.name, "sqlite", pictures, ours, theirs);
    }
    {
      OurStore ours(path + "_open.jkd12", DBField::kRemoteContainer | DBField::kOpenContainer);
      PlainFiles theirs(path + "_files");
      Measure(std::string("outside_") + kind.name, "files", pictures, ours, theirs);
    }
    {
      // The same as the pair before but without kOpenContainer, which is what makes these the
      // encrypted rows.
      OurStore ours(path + "_secure.jkd12", DBField::kRemoteContainer);
      PlainFiles theirs(path + "_more");
      Measure(std::string("encrypted_") + kind.name, "files", pictures, ours, theirs);
    }
  }
  std::filesystem::remove_all(folder);
}
