// Work in a file that another process shares, beside a client of PostgreSQL that does the same on this machine. Whoever begins has
// nothing of the table yet, and both have logged in. Changes are kept by both soon after their commit.
#include <sys/prctl.h>

#include <csignal>
#include <functional>
#include <optional>
#include <random>

#include "DBHost.h"
#include "DBRecordCursor.h"
#include "DBRequestSet.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "PostgreSQL.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "Tables.h"
#include "VaultineController.h"

using namespace Velmar;

namespace {

// Measures a guest that works over the network in a file held by another process, with PostgreSQL
// doing the same tasks. StartHost forks a process in which Serve creates, fills and shares the
// file, then sends its port back through a pipe. The first process loads the same rows into
// PostgreSQL and starts an engine of its own. Measure describes each task for both sides, and
// Comparison times them over 15 rounds, checks that the results agree and prints medians. Table
// holds the work on records and is used by host and guest alike.
constexpr int kRecords = 100'000;
constexpr std::uint32_t kCacheKB = 400 << 10;

// The factor scatters the names, so that ids in order don't give names in order: id 1 gets 7919,
// and id 200 gets 583797. Among the first kRecords ids no name occurs twice, so a find by name has
// one answer.
std::string NameOf(int i) { return "Customer number " + std::to_string(i * 7919 % 1'000'003); }

// Keeps a reference to the file, so it must be gone before the file is closed. One value object is
// reused by the methods, which means that a call to Read overwrites what Add or Find left in it.
class Table {
public:
  Table(DBFileUser& file, HBSerialKey<5> const& key) : mFile(file), mKey(key) {
    DBFieldCatalog& fields = file.GetTableProxy(key).GetFieldCatalog();
    // The order fixes the column numbers that Put expects: 0 for the id, 1 for the name, 2 for the
    // amount.
    for (char16_t const* const name : {u"Id", u"Name", u"Amount"})
      mFields.push_back(std::make_unique<DBField>(fields, fields.GetKeyByName(name)));
  }
  // Takes the id for the record's number. That holds because the host creates its records in the
  // order of their ids, from 1 on.
  DBRecordCursor At(int id) const {
    return DBRecordCursor(mFile, mKey, HBSerialKey<9>(static_cast<std::uint64_t>(id)));
  }
  DBRecordCursor Begin() const { return DBRecordCursor(mFile, mKey); }
  // Getting all three fields as text forces the record to be fetched, and the length gives both
  // sides a number to compare. Record 1 has "1", "Customer number 7919" and "1", which makes 22.
  std::int64_t Read(DBRecordCursor const& record) {  // the length of its texts
    std::int64_t bytes = 0;
    for (auto const& field : mFields) {
      Check(record.GetData(mValue, DBFieldSpec(mKey, field->GetKey()), *field) == 0, "can't read a value");
      bytes += static_cast<std::int64_t>(mValue.GetAsText().View().size());
    }
    return bytes;
  }
  void Put(DBTransaction& transaction, DBRecordCursor& record, std::size_t column, DBData& value) const {
    DBField const& field = *mFields[column];
    Check(record.PutData(transaction, value, DBFieldSpec(mKey, field.GetKey()), field) == 0,
          "can't change a value");
  }
  void Add(DBTransaction& transaction, int id) {
    DBRecordCursor record = Begin();
    Check(record.Create(transaction) == 0, "can't create a record");
    mValue.SetAsNumber(FixPt(id));
    Put(transaction, record, 0, mValue);
    Check(mValue.SetAsText(unistring::FromUTF8(NameOf(id)), mFile.GetLocale()) == 0, "no text");
    Put(transaction, record, 1, mValue);
    mValue.SetAsNumber(FixPt(id % 500));
    Put(transaction, record, 2, mValue);
  }
  // Reads the first record found and no more, which is enough because the names looked for are
  // unique. An empty result counts as a failure.
  std::int64_t Find(int id) {
    DBTransaction typing;
    auto const requests = DBRequestSet::Create(mFile, mKey);
    DBRequestCursor request(requests);
    Check(mValue.SetAsText(unistring::FromUTF8("==" + NameOf(id)), mFile.GetLocale()) == 0 &&
              request.Create(typing) == 0 &&
              request.PutData(typing, mValue, DBFieldSpec(mKey, mFields[1]->GetKey()), *mFields[1]) == 0,
          "can't ask");
    auto const found = DBResultSet::Create(mFile, mKey);
    Check(found->Find(requests) == 0, "found nothing");
    DBRecordCursor row(found);
    Check(row.GetNext(), "found nothing");
    return Read(row);
  }

private:
  DBFileUser& mFile;
  HBSerialKey<5> const mKey;
  std::vector<std::unique_ptr<DBField>> mFields;
  DBData mValue;
};

// --- The host, in a process of its own -------------------------------------------------------------------------

[[noreturn]] void Serve(std::string const& path, int line) {
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  VaultineController engine;
  Check(engine.Start(true, kCacheKB, nullptr, false, false), "the host does not start");
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  Check(session.CreateFileUser(file, UniversalPath(unistring::FromUTF8(path))) == 0, "can't create a file");
  DBSchema schema(*file);
  Check(schema.Open() == 0, "can't open the schema");
  HBSerialKey<5> const key = AddTable(schema, u"People");
  AddField(schema, key, u"Id", kDataNumber);
  // The name is the field that guests search, so it gets the index option; PostgreSQL has an index
  // on its name column as well.
  AddField(schema, key, u"Name", kDataText, [](DBField& field) { field.SetOptions(DBField::kIndexed); });
  AddField(schema, key, u"Amount", kDataNumber);
  Check(schema.Commit() == 0, "can't commit the schema");
  Table table(*file, key);
  DBTransaction changes;
  for (int id = 1; id <= kRecords; ++id) table.Add(changes, id);
  Check(changes.Commit() == 0, "can't commit");
  // Port 0 leaves the choice to the system, so the number has to be asked for once the file is
  // shared.
  RCNetworkStack::SetListeningPort(0);
  RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
  file->EnableQnappWithFullAccess();
  Check(file->SetShareable(true) == 0, "can't share the file");
  std::uint16_t const port = RCNetworkStack::GetListeningPort();
  // The port is also the signal that everything is ready: the other process waits for these two
  // bytes and can't connect before the records are committed and the file is shared.
  Check(::write(line, &port, sizeof port) == sizeof port, "nobody listens");
  // Never returns, since the child must not go on into the rest of main. The signal requested at
  // the top of this function ends the process when its parent dies.
  for (;;) ::pause();
}

// A fork copies the memory of the process but no thread other than the caller's, which is why it
// comes before an engine runs here.
std::uint16_t StartHost(std::string const& path) {
  int line[2];
  std::uint16_t port = 0;
  Check(::pipe(line) == 0, "no pipe");
  if (::fork() == 0) Serve(path, line[1]);
  ::close(line[1]);
  // This side has closed its writing end. If the child dies early, the read therefore returns 0
  // and the check fails, where it would otherwise wait forever.
  Check(::read(line[0], &port, sizeof port) == sizeof port, "the host does not run");
  return port;
}

// --- Who works there -------------------------------------------------------------------------------------------

struct Guest {
  explicit Guest(UniversalPath const& path) : session(DBAuthenticationInfo(u"Admin", u"")) {
    DBError const error = session.OpenFileUser(file, path);
    Check(error == 0, ("can't open the file: " + std::to_string(error.GetCode())).c_str());
    // The table can't be built until the file is open and its catalog can give the key, hence the
    // optional.
    table.emplace(*file, HBSerialKey<5>(file->GetTableAliasCatalog().GetKeyByName(u"People")));
    // The count is thrown away. The call sets the counters back and switches gathering on, so the
    // calls made for opening the file aren't charged to the task.
    CountCalls();
  }
  ~Guest() {
    // The table refers to the file and has to go before the file is closed.
    table.reset();
    session.CloseFileUser(file);
  }
  std::uint64_t CountCalls() const {  // since the last time
    RCConnection& connection = *file->GetHost()->GetConnection();
    std::vector<RCStatsItem> items;
    // Reading also sets the counters to zero, so two calls in a row don't report the same work
    // twice.
    connection.GetAndResetStatsInfo(items, true);
    connection.SetStatsGathering(true);
    std::uint64_t calls = 0;
    for (RCStatsItem const& item : items) {
      if (item.sessionId == 0) calls += item.counts[RCStatsItem::kCompleted];
    }
    return calls;
  }
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  std::optional<Table> table;
};

class Comparison {
public:
  Comparison(UniversalPath const& path, PostgreSQL const& server) : mPath(path), mServer(server) {}

  // Each round both come anew.
  void Compare(char const* row, int operations, std::function<std::int64_t(Guest&)> const& ours,
               std::function<std::int64_t(PostgreSQL::Client&)> const& theirs) const {
    // An odd number, so that the median is one measured value: index 7 of 15 once sorted.
    constexpr std::size_t kRounds = 15;
    using Clock = std::chrono::steady_clock;
    std::vector<double> ourTimes, theirTimes, ratios;
    std::uint64_t calls = 0;
    // Times one run and stores nanoseconds for a single operation, so a task of 100 finds can be
    // read beside one of 10,000 records. The result is handed back for the check.
    auto const measure = [&](auto const& work, auto& worker, std::vector<double>& times) {
      auto const start = Clock::now();
      std::int64_t const result = work(worker);
      times.push_back(std::chrono::duration<double, std::nano>(Clock::now() - start).count() / operations);
      return result;
    };
    for (std::size_t round = 0; round < kRounds; ++round) {
      // Logging in and preparing the statements happen before the clock starts.
      Guest guest(mPath);
      PostgreSQL::Client client(mServer);
      client.Prepare("get", "SELECT * FROM people WHERE id = $1");
      client.Prepare("lock", "SELECT * FROM people WHERE id = $1 FOR UPDATE");
      client.Prepare("find", "SELECT * FROM people WHERE name = $1");
      client.Prepare("change", "UPDATE people SET amount = $2 WHERE id = $1");
      client.Prepare("add", "INSERT INTO people VALUES (nextval('ids'), $1, $2)");
      std::int64_t const ourResult = measure(ours, guest, ourTimes);
      // Asked while the guest is still connected, and before PostgreSQL's turn. Each round
      // overwrites the number, so the last round's count is printed.
      calls = guest.CountCalls();
      Check(ourResult == measure(theirs, client, theirTimes), row);
      // Above 1 means that our side was faster. Each ratio pairs two runs of the same round, and
      // its median is taken separately, so it can differ from the quotient of the two printed
      // medians.
      ratios.push_back(theirTimes.back() / ourTimes.back());
    }
    // Puts the middle value in its place without sorting the rest; the order of the rounds is
    // lost, so the ratios must be complete by now.
    for (std::vector<double>* const values : {&ourTimes, &theirTimes, &ratios})
      std::nth_element(values->begin(), values->begin() + kRounds / 2, values->end());
    PrintRow(row, "postgresql", ourTimes[kRounds / 2], theirTimes[kRounds / 2], ratios[kRounds / 2]);
    std::printf("%34s %10.3g calls\n", "", static_cast<double>(calls) / operations);
  }

private:
  UniversalPath const mPath;
  PostgreSQL const& mServer;
};

void Measure(Comparison const& both) {
  constexpr int kSome = 100;
  constexpr int kNew = 10'000;
  // Begins with the same seed each time, so both sides visit the same 100 ids in all rounds.
  // Adding 1 maps the remainder to the ids 1 to 100,000.
  auto const draw = [](std::function<std::int64_t(int)> const& work) {
    std::mt19937 random(7);
    std::int64_t sum = 0;
    for (int i = 0; i < kSome; ++i) sum += work(1 + static_cast<int>(random() % kRecords));
    return sum;
  };
  both.Compare(
      "first_record", 1,
      [](Guest& guest) {
        DBRecordCursor record = guest.table->Begin();
        Check(record.GetNext(), "no record");
        return guest.table->Read(record);
      },
      [](PostgreSQL::Client& client) { return client.Run("SELECT * FROM people ORDER BY id LIMIT 1"); });
  both.Compare(
      "record_by_key", kSome,
      [&](Guest& guest) { return draw([&](int id) { return guest.table->Read(guest.table->At(id)); }); },
      [&](PostgreSQL::Client& client) {
        return draw([&](int id) { return client.Run("get", {std::to_string(id)}); });
      });
  both.Compare(
      "100000_records_in_order", kRecords,
      [](Guest& guest) {
        std::int64_t bytes = 0;
        DBRecordCursor record = guest.table->Begin();
        record.BeginIteration();
        while (record.GetNext()) bytes += guest.table->Read(record);
        return bytes;
      },
      [](PostgreSQL::Client& client) { return client.Run("SELECT * FROM people ORDER BY id"); });
  both.Compare(
      "find", kSome, [&](Guest& guest) { return draw([&](int id) { return guest.table->Find(id); }); },
      [&](PostgreSQL::Client& client) {
        return draw([&](int id) { return client.Run("find", {NameOf(id)}); });
      });
  // Locks, reads, changes and commits one record at a time, as the transaction on the other side
  // does. The new amount is the one the fill has already written, so the lengths are the same in
  // later rounds.
  both.Compare(
      "change_one_record", kSome,
      [&](Guest& guest) {
        return draw([&](int id) {
          DBTransaction changes;
          DBRecordCursor record = guest.table->At(id);
          Check(record.HoldRow(changes) == 0, "somebody has the record");
          std::int64_t const bytes = guest.table->Read(record);
          DBData value;
          value.SetAsNumber(FixPt(id % 500));
          guest.table->Put(changes, record, 2, value);
          Check(changes.Commit() == 0, "can't commit");
          return bytes;
        });
      },
      [&](PostgreSQL::Client& client) {
        return draw([&](int id) {
          client.Run("BEGIN");
          std::int64_t const bytes = client.Run("lock", {std::to_string(id)});
          client.Run("change", {std::to_string(id), std::to_string(id % 500)});
          client.Run("COMMIT");
          return bytes;
        });
      });
  // Comes last because each round leaves 10,000 more records on both sides, while the tasks above
  // count on the kRecords of the fill. Nothing is read, so both return 0.
  both.Compare(
      "10000_new_records", kNew,
      [](Guest& guest) {
        DBTransaction changes;
        for (int i = 0; i < kNew; ++i) guest.table->Add(changes, 2'000'000 + i);
        Check(changes.Commit() == 0, "can't commit");
        return 0;
      },
      [](PostgreSQL::Client& client) {
        client.Run("BEGIN");
        // The id comes from a sequence, since the primary key would refuse the same ids in the
        // second round. The amounts agree with ours because 2,000,000 is a multiple of 500.
        for (int i = 0; i < kNew; ++i) client.Run("add", {NameOf(2'000'000 + i), std::to_string(i % 500)});
        client.Run("COMMIT");
        return 0;
      });
}

}  // namespace

int main() {
  std::string const folder =
      std::filesystem::temp_directory_path() / ("bench_guests" + std::to_string(::getpid()));
  std::filesystem::create_directory(folder);
  std::uint16_t const port = StartHost(folder + "/guests.jkd12");  // before this process has an engine
  {
    PostgreSQL const server(folder + "/postgresql");
    PostgreSQL::Client client(server);
    client.Run(
        "CREATE TABLE people (id bigint PRIMARY KEY, name text, amount numeric); CREATE SEQUENCE ids START "
        "2000000");
    client.Run("BEGIN");
    client.Prepare("fill", "INSERT INTO people VALUES ($1, $2, $3)");
    // The same ids, names and amounts as the host's own fill; a difference in length would fail
    // the checks in Compare.
    for (int id = 1; id <= kRecords; ++id)
      client.Run("fill", {std::to_string(id), NameOf(id), std::to_string(id % 500)});
    client.Run("COMMIT");
    client.Run("CREATE INDEX names ON people (name)");
    // VACUUM can't run inside a transaction, so it follows the COMMIT. It also comes after the
    // index, and leaves the planner with fresh statistics.
    client.Run("VACUUM ANALYZE people");
    VaultineController engine;
    Check(engine.Start(true, kCacheKB, nullptr, false, false), "the engine does not start");
    RCNetAddress address(u"127.0.0.1");
    address.SetPort(port);
    UniversalPath path;
    // The file is addressed by its name without the extension, so "guests" has to match the
    // guests.jkd12 given to the host.
    MakePathFromNetAddress(path, address, u"guests");
    Measure(Comparison(path, server));
  }
  // The host is still running and has its file open. Linux lets the names be removed all the same,
  // and the host is killed when this process ends.
  std::filesystem::remove_all(folder);
}
