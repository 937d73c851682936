// Commits of one small record that wait for the transaction log, beside SQLite with its write-ahead log synced at
// each commit. The last row is the cost of the log alone: no sync, beside a file that is not logged.
#include <fcntl.h>
#include <unistd.h>

#include <deque>
#include <string>
#include <thread>

#include "../tests/support/TestFolder.h"
#include "Benchmark.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "HBTranLogManagerMain.h"
#include "SQLite.h"
#include "Tables.h"
#include "VaultineController.h"
#include "vaultine/storage/HBTranLogSeam.h"

using namespace Velmar;

namespace {

// With 16 sessions a pass makes 16 * 20 = 320 commits.
constexpr int kCommits = 20;  // of each session in one pass

// Runs work(0) to work(count - 1) at the same time. The threads join when the vector is destroyed,
// so the function returns after the last has ended and the reference to work stays valid. The
// number i is copied, since the loop goes on changing it.
template <class Work>
void RunThreads(int count, Work const& work) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back([&work, i] { work(i); });
}

// One file with a session and a file user for each thread, so that threads share the file but no
// session. The first user creates the file and its schema, the others open it.
class OurShop {
public:
  OurShop(std::string const& path, int sessions) {
    auto& first = mUsers.emplace_back();
    Check(first.session->CreateFileUser(first.file, UniversalPath(unistring::FromUTF8(path))) == 0, "create");
    DBSchema schema(*first.file);
    Check(schema.Open() == 0, "schema");
    mTable = AddTable(schema, u"Orders");
    mField = AddField(schema, mTable, u"Customer", kDataText);
    // The table must be committed and the file shareable before the loop below opens it again.
    Check(schema.Commit() == 0 && first.file->SetShareable(true) == 0, "schema");
    for (int i = 1; i < sessions; ++i) {
      auto& user = mUsers.emplace_back();
      // Asks mUsers[0] and not first, because adding a user can move the vector's elements and
      // leave that reference dangling.
      Check(user.session->OpenFileUser(user.file, mUsers[0].file->GetUniversalPath()) == 0, "open");
    }
  }
  // Cursor, field and value are made once; each round has a transaction of its own and so commits
  // exactly one record.
  void Commit(int session, int commits) {
    DBFileUser& user = *mUsers[session].file;
    DBRecordCursor record(user, mTable);
    DBField const field(record.GetTableProxy().GetFieldCatalog(), mField);
    DBData value;
    Check(value.SetAsText(u"Rose", user.GetLocale(), kDataText) == 0, "text");
    for (int i = 0; i < commits; ++i) {
      DBTransaction changes;
      Check(record.Create(changes) == 0 &&
                record.PutData(changes, value, DBFieldSpec(mTable, mField), field) == 0 &&
                changes.Commit() == 0,
            "commit");
    }
  }

private:
  struct User {
    // Held by pointer, so the session keeps its address when mUsers grows.
    std::unique_ptr<DBSession> session = std::make_unique<DBSession>();
    std::shared_ptr<DBFileUser> file;
  };
  std::vector<User> mUsers;
  HBSerialKey<5> mTable;
  HBSerialKey<5> mField;
};

class TheirShop {
public:
  TheirShop(std::string const& path, int sessions) {
    constexpr std::uint32_t kCacheKB = 2000;
    for (int i = 0; i < sessions; ++i) {
      SQLite& session = mSessions.emplace_back(path, kCacheKB);
      // SQLite lets one connection write at a time. The others wait up to 60 seconds here instead
      // of failing as busy.
      sqlite3_busy_timeout(session, 60'000);
      session.Run("PRAGMA journal_mode = WAL");
      // FULL syncs the log at each commit. The setting belongs to the connection, so each session
      // needs it.
      session.Run("PRAGMA synchronous = FULL");
      if (i == 0) session.Run("CREATE TABLE orders (id INTEGER PRIMARY KEY, customer TEXT)");
    }
  }
  // No BEGIN, so each run of the statement is a transaction and a commit of its own.
  void Commit(int session, int commits) {
    SQLite::Statement insert(mSessions[static_cast<std::size_t>(session)],
                             "INSERT INTO orders VALUES (NULL, 'Rose')");
    for (int i = 0; i < commits; ++i) insert.Run();
  }

private:
  // A deque adds elements at its end without moving those it has, so a connection stays where it
  // was opened.
  std::deque<SQLite> mSessions;
};

// Prints the average of 100 syncs as a measure for the rows that follow. Each sync has a freshly
// written block to bring to the disk, the same 4,096 bytes at the start of the file.
void PrintSyncTime(std::string const& path) {
  int const file = ::open(path.c_str(), O_CREAT | O_RDWR, 0600);
  char const block[4096] = {};
  auto const start = std::chrono::steady_clock::now();
  constexpr int kSyncs = 100;
  for (int i = 0; i < kSyncs; ++i)
    Check(::pwrite(file, block, sizeof block, 0) > 0 && ::fdatasync(file) == 0, "sync");
  std::chrono::duration<double, std::micro> const time = std::chrono::steady_clock::now() - start;
  std::printf("one sync takes %.0f us\n", time.count() / kSyncs);
  ::close(file);
}

}  // namespace

int main() {
  TestFolder const folder;
  std::string const& path = folder.GetPath();
  PrintSyncTime(path + "/sync");
  HBTranLogManagerMain& log = HBTranLogManagerMain::instance();
  // The path and size of the log are set before the first engine starts.
  log.SetPrefLogPath(UniversalPath(unistring::FromUTF8(path + "/log/")));
  log.SetPrefLogSize(4, 64);
  for (int const sessions : {1, 16}) {
    // Each number of sessions gets a new engine and new files; the stores, declared later, close
    // before the engine does.
    VaultineController engine;
    Check(engine.Start(true, 64 << 10, nullptr, true, true), "start");
    std::string const name = "commit_" + std::to_string(sessions) + "_sessions";
    OurShop ours(path + "/" + name + ".jkd12", sessions);
    TheirShop theirs(path + "/" + name + ".sqlite", sessions);
    CompareWithPeer(
        name.c_str(), "sqlite", sessions * kCommits,
        [&] { RunThreads(sessions, [&](int session) { ours.Commit(session, kCommits); }); },
        [&] { RunThreads(sessions, [&](int session) { theirs.Commit(session, kCommits); }); });
  }
  log.SetPrefSyncWrite(0);
  VaultineController engine;
  Check(engine.Start(true, 64 << 10, nullptr, true, true), "start");
  OurShop logged(path + "/Logged.jkd12", 1);
  HBTranLog* const all = HBTranLog::sLog.exchange(nullptr);  // the next file is not logged
  OurShop unlogged(path + "/Unlogged.jkd12", 1);
  // Put back before anything is measured, so the log is absent only while the second shop is set
  // up.
  HBTranLog::sLog = all;
  CompareWithPeer(
      "commit_unsynced", "unlogged", kCommits, [&] { logged.Commit(0, kCommits); },
      [&] { unlogged.Commit(0, kCommits); });
}
