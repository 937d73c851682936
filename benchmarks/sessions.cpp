// Many sessions on one file: what one costs the others. The peer of each row is the same work without them.
#include <thread>

#include "../tests/support/TestFolder.h"
#include "Benchmark.h"
#include "DBRecordCursor.h"
#include "DBRelation.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "Tables.h"
#include "VaultineController.h"

using namespace Velmar;

namespace {

// Also the number of operations given for the first row, so its time is for a record and not for a
// commit.
constexpr int kRecords = 100;  // in one commit
constexpr int kIdle = 500;
constexpr int kThreads = 8;
constexpr int kTables = 500;  // all related

// Ends the program at the first error, so no row is printed for work that failed.
void Try(DBError const& error) {
  if (error == 0) return;
  std::printf("error %d\n", error.GetCode());
  std::exit(1);
}

// A file with one table of two fields, open in one session.
class Shop {
public:
  explicit Shop(std::string const& path) {
    Try(session.CreateFileUser(file, UniversalPath(unistring::FromUTF8(path))));
    DBSchema schema(*file);
    Try(schema.Open());
    orders = AddTable(schema, u"Orders");
    for (char16_t const* const name : {u"Customer", u"Amount"})
      keys.push_back(Velmar::AddField(schema, orders, name, kDataText));
    Try(schema.Commit());
    // The sessions in Users open this same file while ours still has it open, so it has to be
    // shareable first.
    Try(file->SetShareable(true));
  }

  // More tables, each related to the one before it.
  void AddTables(int count) {
    DBSchema schema(*file);
    Try(schema.Open());
    Try(schema.GetRelationCatalog().Open());
    HBSerialKey<5> former = schema.GetTableAliasCatalog().GetFirstTableAliasKey(orders);
    HBSerialKey<5> formerField = keys.front();
    for (int i = 0; i < count; ++i) {
      HBSerialKey<5> const table = AddTable(schema, u"Table" + unistring::FromASCII(std::to_string(i)));
      HBSerialKey<5> const field = Velmar::AddField(schema, table, u"Id", kDataText);
      HBSerialKey<5> const alias = schema.GetTableAliasCatalog().GetFirstTableAliasKey(table);
      DBRelation relation(schema.GetRelationCatalog(), KUnknown);
      Try(relation.Create());
      Try(relation.SetTables(former, alias));
      relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, formerField, field));
      Try(relation.Commit());
      // The table just made becomes the left side of the next relationship. Its alias and its
      // field have to move on together.
      former = alias;
      formerField = field;
    }
    Try(schema.Commit());
  }
  void AddField() {
    DBSchema schema(*file);
    Try(schema.Open());
    // The benchmark calls this many times, so a counter makes each name new: New1, New2 and so on.
    // The qualifier is needed because this method hides the free function of the same name.
    Velmar::AddField(schema, orders, u"New" + unistring::FromASCII(std::to_string(++mAdded)), kDataText);
    Try(schema.Commit());
  }

  // Works through the user it is given and only reads the Shop, so several threads can call it at
  // once, each with its own session's user. It adds commits * kRecords records.
  void Fill(DBFileUser& user, int commits) const {
    DBRecordCursor record(user, orders);
    std::vector<DBField> fields;
    DBData value;
    Try(value.SetAsText(u"Rose", user.GetLocale(), kDataText));
    for (int i = 0; i < commits; ++i) {
      // A new transaction for each round, so each commit holds exactly kRecords new records.
      DBTransaction changes;
      for (int j = 0; j < kRecords; ++j) {
        Try(record.Create(changes));
        for (HBSerialKey<5> const& key : keys) {
          DBField const field(record.GetTableProxy().GetFieldCatalog(), key);
          Try(record.PutData(changes, value, DBFieldSpec(orders, key), field));
        }
      }
      Try(changes.Commit());
    }
  }

  DBSession session;
  std::shared_ptr<DBFileUser> file;
  HBSerialKey<5> orders;
  std::vector<HBSerialKey<5>> keys;

private:
  int mAdded = 0;
};

// Others who have a file open; they have looked at its records, and do nothing.
class Users {
public:
  Users(Shop const& shop, int count) : sessions(count), files(count) {
    // Both lists have their full size from the start, so each session and its file are filled in
    // at the same index and no element moves.
    for (int i = 0; i < count; ++i) {
      sessions[i] = std::make_unique<DBSession>();
      Try(sessions[i]->OpenFileUser(files[i], shop.file->GetUniversalPath()));
      Consume(files[i]->GetTableProxy(shop.orders).GetRowCount());
    }
  }
  // Declared before files, so the files are let go before the sessions that opened them.
  std::vector<std::unique_ptr<DBSession>> sessions;
  std::vector<std::shared_ptr<DBFileUser>> files;
};

}  // namespace

int main() {
  TestFolder const folder;
  VaultineController engine;
  if (!engine.Start(true, 256 << 10, nullptr, false, false)) return 1;
  {
    // Two files made alike; only the idle sessions on the second one differ.
    Shop const alone(folder.GetPath() + "/Alone.jkd12"), shared(folder.GetPath() + "/Shared.jkd12");
    Users const idle(shared, kIdle);
    CompareWithPeer(
        "commit_100_among_500_idle", "alone", kRecords, [&] { shared.Fill(*shared.file, 1); },
        [&] { alone.Fill(*alone.file, 1); });
  }
  {
    Shop small(folder.GetPath() + "/Small.jkd12"), large(folder.GetPath() + "/Large.jkd12");
    // Done before the timing, so the row measures only the new field. The small file keeps its
    // single table.
    large.AddTables(kTables);
    CompareWithPeer(
        "new_field_among_500_tables", "alone", 1, [&] { large.AddField(); }, [&] { small.AddField(); });
  }
  {
    constexpr int kCommits = 500;  // so that starting the threads takes no part of it
    Shop const one(folder.GetPath() + "/One.jkd12"), many(folder.GetPath() + "/Many.jkd12");
    // One session for each thread, beside the one that made the file.
    Users const users(many, kThreads);
    CompareWithPeer(
        "fill_commit_100_8_threads", "1_thread", kThreads * kCommits * kRecords,
        [&] {
          // A jthread joins when it is destroyed, so the vector's end keeps the timed work going
          // until the last thread is done. Both sides write 8 * 500 * 100 = 400,000 records.
          std::vector<std::jthread> threads;
          for (auto const& user : users.files) threads.emplace_back([&] { many.Fill(*user, kCommits); });
        },
        [&] { one.Fill(*one.file, kThreads * kCommits); });
  }
}
