// Files of stored values beside SQLite and LMDB: the same million values of 100 bytes under the same numbers.
// No peer keeps a journal or waits for the disk before the end. We do both with each flush.
#include <lmdb.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <mutex>
#include <numeric>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "Benchmark.h"
#include "HBBulkPosition.h"
#include "HBFile.h"
#include "HBPosition.h"
#include "SQLite.h"
#include "support/Thread.h"
#include "vaultine/storage/HBEngine.h"

using namespace Velmar;

namespace {

constexpr std::uint32_t kValueSize = 100;
constexpr unsigned kThreads = 8;
constexpr std::uint32_t kCacheKB = 400 << 10;

using Keys = std::vector<std::uint32_t>;

// All the bytes are the low byte of the seed: 257 gives the same value as 1. Seeds that differ by
// one always give different bytes, so an update with another seed changes the whole value.
struct Value {
  explicit Value(std::uint32_t seed = 0) { std::memset(bytes, static_cast<int>(seed), kValueSize); }
  char bytes[kValueSize];
};

// Each thread gets its part of the keys.
template <class Work>
void InThreads(Keys const& keys, Work work) {
  std::vector<std::thread> threads;
  // Rounded up, so that no key is left over. Ten keys give parts of two: five threads get two each
  // and the other three get an empty list. A million keys give 125,000 each.
  std::size_t const part = (keys.size() + kThreads - 1) / kThreads;
  for (unsigned i = 0; i < kThreads; ++i) {
    // Past the last key both ends stop at the size, which gives an empty part and not a range
    // outside the list.
    std::size_t const begin = std::min(i * part, keys.size());
    threads.emplace_back(work,
                         Keys(keys.begin() + begin, keys.begin() + std::min(begin + part, keys.size())));
  }
  // Waits for all of them, so what the work refers to stays alive and the caller's time covers the
  // slowest thread.
  for (std::thread& thread : threads) thread.join();
}

// One new file. Each call is one whole pass over the data; those that write end with the bytes in the file.
class Store {
public:
  virtual ~Store() = default;
  // For an empty store and ascending keys. A store with a quicker way to append can override it.
  virtual void PutInOrder(Keys const& keys) { Put(keys, 1); }
  // Inserts or overwrites. The seed is added to the key to make the value, so another seed gives
  // other bytes under the same keys.
  virtual void Put(Keys const& keys, std::uint32_t seed) = 0;
  virtual void Read(Keys const& keys) = 0;
  virtual std::size_t Walk() = 0;
  virtual void Delete(Keys const& keys) = 0;
  virtual void ReadInThreads(Keys const& keys) = 0;
  virtual void PutInThreads(Keys const& keys) = 0;
};

// --- Ours --------------------------------------------------------------------------------------------------

class OurStore final : public Store {
public:
  explicit OurStore(std::string const& path) : mFile(UniversalPath(unistring::FromASCII(path))) {
    Check(mFile.CreateOpen() == 0, "can't create a file");
    // All values go under this one anchor. The copies made for threads start from the same file
    // and anchor.
    mPosition.SetAnchor(&mFile, kAnchor);
  }
  // Closes after the last measurement of the store, so closing is in none of the times.
  ~OurStore() override { Check(mFile.Close() == 0, "can't close the file"); }

  void Put(Keys const& keys, std::uint32_t seed) override {
    PutAll(mPosition, keys, seed);
    Flush();
  }
  void Read(Keys const& keys) override { ReadAll(mPosition, keys); }
  // Reads from the first key on and counts until there is no node left. Each value is copied into
  // the buffer, as the peers copy theirs.
  std::size_t Walk() override {
    mPosition.GetBegin();
    HBBulkPosition bulk;
    bulk.Grab(mPosition);
    HBKey<255> key;
    Value value;
    std::uint32_t size = 0;
    std::size_t count = 0;
    while (bulk.GetNext(key, value.bytes, size, kValueSize) != HBPosition::kNoNode) ++count;
    return count;
  }
  void Delete(Keys const& keys) override {
    // The key has to be built the same way as in PutAll and ReadAll, or it would not be found. A
    // key that is not there ends the program.
    for (std::uint32_t const key : keys) Check(mPosition.Delete(HBSerialKey<9>(key)), "can't delete");
    Flush();
  }
  void ReadInThreads(Keys const& keys) override {
    InThreads(keys, [this](Keys const& part) {
      // Each thread moves a position of its own; the shared one is only copied.
      HBPosition position(mPosition);
      ReadAll(position, part);
    });
  }
  void PutInThreads(Keys const& keys) override {
    InThreads(keys, [this](Keys const& part) {
      HBPosition position(mPosition);
      PutAll(position, part, 1);
    });
    // One flush, after all the threads have joined, covers what they wrote.
    Flush();
  }

private:
  static constexpr HBKey<2> kAnchor{5};

  static void PutAll(HBPosition& position, Keys const& keys, std::uint32_t seed) {
    for (std::uint32_t const key : keys) {
      // The temporary value lives until the end of this statement, so its bytes stay valid during
      // the call.
      position.Put(HBSerialKey<9>(key), Value(key + seed).bytes, kValueSize);
    }
  }
  static void ReadAll(HBPosition& position, Keys const& keys) {
    Value value;
    std::uint32_t size = 0;
    for (std::uint32_t const key : keys) {
      Check(position.Get(HBSerialKey<9>(key), value.bytes, size, kValueSize) == HBPosition::kLeafNode,
            "can't read");
    }
  }
  void Flush() { Check(mFile.Flush() == 0, "can't flush"); }

  // Declared before mPosition, which points to it, and so destroyed after it.
  HBFile mFile;
  HBPosition mPosition;
};

// --- SQLite ------------------------------------------------------------------------------------------------

class SQLiteStore final : public Store {
public:
  explicit SQLiteStore(std::string const& path) : mPath(path), mMain(path) {
    mMain.Run("CREATE TABLE t (k INTEGER PRIMARY KEY, v BLOB)");
  }

  void Put(Keys const& keys, std::uint32_t seed) override {
    mMain.Run("BEGIN");
    // The statement is local to PutAll, so it is gone before the COMMIT.
    PutAll(keys, seed);
    Commit();
  }
  void Read(Keys const& keys) override { ReadAll(mMain, keys); }
  std::size_t Walk() override {
    SQLite::Statement walk(mMain, "SELECT k, v FROM t ORDER BY k");
    Value value;
    std::size_t count = 0;
    for (; sqlite3_step(walk) == SQLITE_ROW; ++count) {
      // SQLite's pointer holds only until the next step, so the value is copied at once; that also
      // makes the walk touch all its bytes.
      std::memcpy(value.bytes, sqlite3_column_blob(walk, 1), kValueSize);
    }
    return count;
  }
  void Delete(Keys const& keys) override {
    mMain.Run("BEGIN");
    {
      SQLite::Statement remove(mMain, "DELETE FROM t WHERE k = ?");
      for (std::uint32_t const key : keys) {
        sqlite3_bind_int64(remove, 1, key);
        remove.Run();
      }
    }
    Commit();
  }
  // A connection for each reader, all on the same mapped file.
  void ReadInThreads(Keys const& keys) override {
    InThreads(keys, [this](Keys const& part) {
      Connection connection(mPath);
      // Lets the connection read the file through a mapping of up to a billion bytes, where it
      // would otherwise copy pages into a cache of its own.
      connection.Run("PRAGMA mmap_size = 1000000000");
      ReadAll(connection, part);
    });
  }
  // Writers share one transaction: separate ones would wait for each other to end.
  void PutInThreads(Keys const& keys) override {
    mMain.Run("BEGIN");
    // The threads share mMain, each with its own prepared statement. This needs SQLite's
    // serialized mode, in which calls on one connection take turns.
    InThreads(keys, [this](Keys const& part) { PutAll(part, 1); });
    Commit();
  }

private:
  // Applies to the writer and to each reader: SQLite neither waits for the disk nor keeps a
  // rollback journal. Commit does the waiting instead.
  struct Connection : SQLite {
    explicit Connection(std::string const& path) : SQLite(path, kCacheKB) {
      Run("PRAGMA synchronous = OFF");
      Run("PRAGMA journal_mode = OFF");
    }
  };

  void PutAll(Keys const& keys, std::uint32_t seed) {
    // REPLACE inserts a new key and overwrites an existing one, so the same statement serves the
    // first load and the update.
    SQLite::Statement put(mMain, "REPLACE INTO t VALUES (?, ?)");
    for (std::uint32_t const key : keys) {
      Value const value(key + seed);
      sqlite3_bind_int64(put, 1, key);
      // SQLITE_STATIC means that SQLite does not copy the bytes; the value has to live until Run
      // is over, and it does, to the end of the pass.
      sqlite3_bind_blob(put, 2, value.bytes, kValueSize, SQLITE_STATIC);
      put.Run();
    }
  }
  static void ReadAll(Connection& connection, Keys const& keys) {
    // One transaction for all the reads; otherwise each SELECT would lock and unlock the file.
    connection.Run("BEGIN");
    {
      SQLite::Statement get(connection, "SELECT v FROM t WHERE k = ?");
      Value value;
      for (std::uint32_t const key : keys) {
        sqlite3_bind_int64(get, 1, key);
        Check(sqlite3_step(get) == SQLITE_ROW, "sqlite: can't read");
        std::memcpy(value.bytes, sqlite3_column_blob(get, 0), kValueSize);
        // Makes the statement ready for the next key, and for the COMMIT, by ending the read of
        // this row.
        sqlite3_reset(get);
      }
    }
    connection.Run("COMMIT");
  }
  void Commit() {
    mMain.Run("COMMIT");
    // With synchronous off, COMMIT leaves the pages with the system. fsync works on the file and
    // not on the descriptor, so a second one flushes what SQLite wrote.
    std::FILE* const file = std::fopen(mPath.c_str(), "r+");
    Check(file && fsync(fileno(file)) == 0, "sqlite: can't flush");
    std::fclose(file);
  }

  std::string const mPath;
  Connection mMain;
};

// --- LMDB --------------------------------------------------------------------------------------------------

class LMDBStore final : public Store {
public:
  explicit LMDBStore(std::string const& path) {
    // The map size limits how large the file can grow: 1 << 30 is 1 GB. MDB_NOSUBDIR makes the
    // path the data file itself, and with MDB_NOSYNC a commit does not wait for the disk.
    Check(mdb_env_create(&mEnvironment) == 0 &&
              mdb_env_set_mapsize(mEnvironment, std::size_t{1} << 30) == 0 &&
              mdb_env_open(mEnvironment, path.c_str(), MDB_NOSUBDIR | MDB_NOSYNC | MDB_WRITEMAP, 0644) == 0,
          "lmdb: can't open");
    Write([&](MDB_txn* transaction) {
      // The table handle comes from a transaction and stays usable after its commit, so it is
      // opened once and kept. MDB_INTEGERKEY needs keys of one size in the machine's own byte
      // order, here the 4 bytes of a uint32_t.
      Check(mdb_dbi_open(transaction, nullptr, MDB_INTEGERKEY, &mTable) == 0, "lmdb: can't open a table");
    });
  }
  ~LMDBStore() override { mdb_env_close(mEnvironment); }

  // MDB_APPEND puts each key at the end without a search. It fails for a key that is not above the
  // last one, so only ascending keys may come this way.
  void PutInOrder(Keys const& keys) override { PutAndFlush(keys, 1, MDB_APPEND); }
  void Put(Keys const& keys, std::uint32_t seed) override { PutAndFlush(keys, seed, 0); }
  // Begins a read transaction of its own, so ReadInThreads can call it from each thread: LMDB does
  // not let threads share one by default.
  void Read(Keys const& keys) override {
    MDB_txn* transaction = nullptr;
    Check(mdb_txn_begin(mEnvironment, nullptr, MDB_RDONLY, &transaction) == 0, "lmdb: can't begin");
    Value value;
    // A copy and not a const reference, because MDB_val takes a pointer to data that is not const.
    for (std::uint32_t key : keys) {
      MDB_val name{sizeof key, &key};
      MDB_val data;
      Check(mdb_get(transaction, mTable, &name, &data) == 0, "lmdb: can't read");
      // LMDB returns a pointer into the map, good only during the transaction. Copying reads the
      // bytes, as in the other stores.
      std::memcpy(value.bytes, data.mv_data, kValueSize);
    }
    // Nothing was written, so aborting is enough to end the transaction.
    mdb_txn_abort(transaction);
  }
  std::size_t Walk() override {
    MDB_txn* transaction = nullptr;
    MDB_cursor* cursor = nullptr;
    Check(mdb_txn_begin(mEnvironment, nullptr, MDB_RDONLY, &transaction) == 0 &&
              mdb_cursor_open(transaction, mTable, &cursor) == 0,
          "lmdb: can't begin");
    Value value;
    std::size_t count = 0;
    // On a new cursor MDB_NEXT goes to the first key. The loop ends when there are no more.
    for (MDB_val key, data; mdb_cursor_get(cursor, &key, &data, MDB_NEXT) == 0; ++count) {
      std::memcpy(value.bytes, data.mv_data, kValueSize);
    }
    mdb_cursor_close(cursor);
    mdb_txn_abort(transaction);
    return count;
  }
  void Delete(Keys const& keys) override {
    Write([&](MDB_txn* transaction) {
      for (std::uint32_t key : keys) {
        MDB_val name{sizeof key, &key};
        Check(mdb_del(transaction, mTable, &name, nullptr) == 0, "lmdb: can't delete");
      }
    });
    Flush();
  }
  void ReadInThreads(Keys const& keys) override {
    InThreads(keys, [this](Keys const& part) { Read(part); });
  }
  // Writers take turns by whole transactions, so each makes them large.
  void PutInThreads(Keys const& keys) override {
    // LMDB allows one writer at a time, so the threads queue for each transaction. A part of
    // 125,000 keys takes 125 of them.
    constexpr std::size_t kBatch = 1000;
    InThreads(keys, [this](Keys const& part) {
      for (std::size_t begin = 0; begin < part.size(); begin += kBatch) {
        // The end is held to the size of the part, so the last batch may be smaller.
        PutAll({part.begin() + begin, part.begin() + std::min(begin + kBatch, part.size())}, 1, 0);
      }
    });
    Flush();
  }

private:
  // Gives the work a write transaction and commits it afterwards. The work must not end the
  // transaction itself.
  template <class Work>
  void Write(Work work) {
    MDB_txn* transaction = nullptr;
    Check(mdb_txn_begin(mEnvironment, nullptr, 0, &transaction) == 0, "lmdb: can't begin");
    work(transaction);
    Check(mdb_txn_commit(transaction) == 0, "lmdb: can't commit");
  }
  void PutAll(Keys const& keys, std::uint32_t seed, unsigned flags) {
    Write([&](MDB_txn* transaction) {
      for (std::uint32_t key : keys) {
        Value value(key + seed);
        MDB_val name{sizeof key, &key};
        MDB_val data{kValueSize, value.bytes};
        Check(mdb_put(transaction, mTable, &name, &data, flags) == 0, "lmdb: can't put");
      }
    });
  }
  void PutAndFlush(Keys const& keys, std::uint32_t seed, unsigned flags) {
    PutAll(keys, seed, flags);
    Flush();
  }
  // The 1 forces the write to disk; without it LMDB would skip the sync because of MDB_NOSYNC.
  void Flush() { Check(mdb_env_sync(mEnvironment, 1) == 0, "lmdb: can't flush"); }

  MDB_env* mEnvironment = nullptr;
  MDB_dbi mTable = 0;
};

// --- Rows --------------------------------------------------------------------------------------------------

constexpr char const* kRows[] = {"put_in_order",  "walk",        "read_random", "read_threads",
                                 "update_random", "delete_half", "put_random",  "put_threads"};
// The names stand in the order in which MeasureAll takes its times. A row added, moved or removed
// in one has to be changed in the other.
constexpr std::size_t kRowCount = std::size(kRows);

struct Data {
  explicit Data(std::uint32_t count) : inOrder(count) {
    // Keys run from 1 to count. The shuffle has a fixed seed, so each store and each run meets
    // them in the same order.
    std::iota(inOrder.begin(), inOrder.end(), 1);
    shuffled = inOrder;
    std::shuffle(shuffled.begin(), shuffled.end(), std::mt19937(1));
    // The odd keys, so deleting touches the whole file: 1, 3, 5, 7 and 9 for a count of 10. An odd
    // count rounds up, 7 giving four keys.
    for (std::uint32_t key = 1; key <= count; key += 2) half.push_back(key);
  }
  Keys inOrder, shuffled, half;
};

// Nanoseconds for each operation, by row.
using Times = std::vector<double>;

template <class T>
Times MeasureAll(std::filesystem::path const& folder, Data const& data) {
  Times times;
  // Times one pass and appends the nanoseconds for each operation, so the order of the calls
  // decides which row a time belongs to.
  auto const measure = [&](std::size_t count, auto work) {
    auto const start = std::chrono::steady_clock::now();
    work();
    std::chrono::duration<double, std::nano> const time = std::chrono::steady_clock::now() - start;
    times.push_back(time.count() / static_cast<double>(count));
  };
  std::size_t const count = data.inOrder.size();
  // The store is destroyed in the inner block, before its folder goes. Opening and closing fall
  // outside the times.
  auto const withNewStore = [&](auto work) {
    std::filesystem::create_directory(folder);
    {
      T store((folder / "data").string());
      work(store);
    }
    std::filesystem::remove_all(folder);
  };
  // The steps build on each other: the load fills the store for the reads, the update finds all
  // keys present, and the delete comes last. The final count is checked without being timed.
  withNewStore([&](T& store) {
    measure(count, [&] { store.PutInOrder(data.inOrder); });
    measure(count, [&] { Check(store.Walk() == count, "values are missing"); });
    measure(count, [&] { store.Read(data.shuffled); });
    measure(count, [&] { store.ReadInThreads(data.shuffled); });
    // Seed 2 after the load's seed 1, so each value really changes.
    measure(count, [&] { store.Put(data.shuffled, 2); });
    measure(data.half.size(), [&] { store.Delete(data.half); });
    Check(store.Walk() == count - data.half.size(), "the wrong values are gone");
  });
  // The same call as the update above, but into an empty store, so it measures inserts in random
  // order.
  withNewStore([&](T& store) { measure(count, [&] { store.Put(data.shuffled, 1); }); });
  withNewStore([&](T& store) {
    measure(count, [&] { store.PutInThreads(data.shuffled); });
    Check(store.Walk() == count, "values are missing");
  });
  return times;
}

}  // namespace

int main(int argc, char** argv) {
  constexpr int kRounds = 3;
  // The first argument is the number of values; without it there are a million.
  Data const data(argc > 1 ? std::strtoul(argv[1], nullptr, 10) : 1000000);
  // In memory where that can be had: the disk is the same for all, and would hide what differs.
  bool const shared = access("/dev/shm", W_OK) == 0;
  // The process number keeps runs at the same time out of each other's files.
  std::filesystem::path const folder =
      (shared ? std::filesystem::path("/dev/shm") : std::filesystem::temp_directory_path()) /
      ("vaultine_bench_" + std::to_string(getpid()));
  // Thread support comes up before the engine and goes down after it.
  Thread::InitializeSupport();
  HBEngine::Startup(true, kCacheKB, nullptr, false, false);
  char const* const peers[] = {"sqlite", "lmdb"};
  std::vector<double> ours[kRowCount], theirs[2][kRowCount], ratios[2][kRowCount];
  for (int round = 0; round < kRounds; ++round) {
    Times const mine = MeasureAll<OurStore>(folder, data);
    // In the order of peers, which gives the index its name when the rows are printed.
    Times const others[] = {MeasureAll<SQLiteStore>(folder, data), MeasureAll<LMDBStore>(folder, data)};
    for (std::size_t row = 0; row < kRowCount; ++row) {
      ours[row].push_back(mine[row]);
      for (int peer = 0; peer < 2; ++peer) {
        theirs[peer][row].push_back(others[peer][row]);
        // Taken within the round, so a slow spell that hits the whole round matters less. Above 1
        // means that ours took less time: 300 ns against 200 ns gives 1.5.
        ratios[peer][row].push_back(others[peer][row] / mine[row]);
      }
    }
  }
  for (std::size_t row = 0; row < kRowCount; ++row) {
    for (int peer = 0; peer < 2; ++peer) {
      // The median of the three ratios is printed as it is, so it need not equal the quotient of
      // the two median times beside it.
      PrintRow((std::string("storage_") + kRows[row]).c_str(), peers[peer], Median(ours[row]),
               Median(theirs[peer][row]), Median(ratios[peer][row]));
    }
  }
  // The stores lived inside MeasureAll, so no file is open by now.
  HBEngine::Shutdown();
  Thread::ShutdownSupport();
}
