#include <pthread.h>
#include <sys/resource.h>

#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "../support/RefusedMemory.h"
#include "DBFieldCatalog.h"
#include "DBHost.h"
#include "DBKeys.h"
#include "DBRelation.h"
#include "DBSchema.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTransaction.h"
#include "SqlFile.h"
#include "VQLParserDriver.h"
#include "VQLQuery.h"
#include "support/Task.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/remote/GuestNews.h"
#include "vaultine/sql/SqlParser.h"

#ifndef VELMAR_SANITIZED

namespace {
thread_local int tRequests = -1;  // that still find memory; -1: all do
thread_local bool tComesBack = false;
std::atomic<int> sRequestsOfHost = -1;  // as above, and one finds none

bool WorksForGuest() noexcept {
  char name[16];
  return ::pthread_getname_np(::pthread_self(), name, sizeof name) == 0 &&
         std::strcmp(name, "OmniORBThread") == 0;
}
}  // namespace

bool IsMemoryRefused() noexcept {
  if (sRequestsOfHost >= 0 && WorksForGuest() && sRequestsOfHost-- == 0) return true;
  if (tRequests != 0) {
    tRequests -= tRequests > 0;
    return false;
  }
  if (tComesBack) tRequests = -1;
  return true;
}

namespace VQL {
namespace {

class VQLScarceMemoryTest : public SqlFile {
protected:
  ~VQLScarceMemoryTest() override { DBHost::sIsAskedForNews = wasAskedForNews; }
  DBError Run(char const* sql, int requests = -1) {
    VQLParserDriver driver(unistring::FromUTF8(sql), *file);
    EXPECT_EQ(driver.ParseQuery(), 0) << sql;
    std::unique_ptr<Query> const query = driver.TakeQuery();
    tRequests = requests;
    DBError const error = query->Execute(transaction, task);
    wasScarce = requests >= 0 && tRequests <= 0;
    tRequests = -1;
    return error;
  }
  std::string GetState() {
    return Ask("SELECT * FROM items ORDER BY id") + " " + Ask("SELECT * FROM parts ORDER BY item") + " " +
           std::to_string(transaction.GetRowCount());
  }
  void DeletePartsWithItems() {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBTableAliasCatalog const& tables = schema.GetTableAliasCatalog();
    HBSerialKey<5> const items = tables.GetKeyByName(u"items");
    HBSerialKey<5> const parts = tables.GetKeyByName(u"parts");
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(items, parts), 0);
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual,
                                         schema.GetFieldCatalog(items).GetKeyByName(u"id"),
                                         schema.GetFieldCatalog(parts).GetKeyByName(u"item")));
    relation.SetOption(DBRelation::kCascadeDeletes, true, true);
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }

  bool const wasAskedForNews = std::exchange(DBHost::sIsAskedForNews, false);  // by who can't fail
  bool wasScarce = false;
  DBTransaction transaction;
  Task task{0, Task::kCancellable, 0, 0};
};

// How many pieces of a kilobyte this process needs, which has no other memory, to read a statement.
int CountPieces(std::u16string const& sql) {
  struct Piece {
    Piece* former;
    char rest[1000];
  };
  constexpr int kMost = 1000;
  for (int count = 0; count < kMost; count += 4) {
    Piece* last = nullptr;
    auto const take = [&] {
      void* const memory = std::malloc(sizeof(Piece));
      if (memory) last = new (memory) Piece{last, {}};
      return memory != nullptr;
    };
    SqlParser::GiveBack(SqlParser::Borrow());  // one waits for it
    for (int i = 0; i < kMost; ++i) take();
    rlimit limit{};
    ::getrlimit(RLIMIT_AS, &limit);
    ::setrlimit(RLIMIT_AS, std::array{rlimit{0, limit.rlim_max}}.data());
    while (take()) {
    }
    for (int i = 0; i < count; ++i) std::free(std::exchange(last, last->former));
    bool isRead = false;
    try {
      std::unique_ptr<SqlParser> const parser = SqlParser::Borrow();
      std::vector<Token> tokens;
      ANTLR3_BASE_TREE_struct* root = nullptr;
      isRead =
          parser->ReadTokens(sql, tokens) == 0 && parser->MakeTree(TokenList(std::move(tokens)), root) == 0;
    } catch (std::bad_alloc const&) {
    }
    while (last) std::free(std::exchange(last, last->former));
    ::setrlimit(RLIMIT_AS, &limit);
    if (isRead) return count;
  }
  return 0;
}

// The grammar's runtime doesn't look whether it gets any.
TEST(SqlParserTest, ProcessesWithoutMemoryGoOn) {
  std::u16string sql = u"SELECT name FROM items WHERE id = 1";
  for (int i = 0; i < 20; ++i) sql += u" AND (id + 1) = 2";
  EXPECT_EXIT(std::_Exit(CountPieces(sql) > 20 ? 0 : 1), ::testing::ExitedWithCode(0), "");
}

TEST_F(VQLScarceMemoryTest, StatementsAreRead) {
  Ask("CREATE TABLE items (id INT, name VARCHAR)");
  DBError error = kErrorOutOfMemory;
  for (int requests = 0; error == kErrorOutOfMemory; ++requests) {
    VQLParserDriver driver(u"INSERT INTO items VALUES (1, 'nail'), (2, 'saw')", *file);
    tRequests = requests;
    error = driver.ParseQuery();
    tRequests = -1;
  }
  EXPECT_EQ(error, 0);
}

// A host goes on telling his guests what is new, also when one has asked for a table while there was none.
TEST_F(VQLScarceMemoryTest, NewsAreWhole) {
  Ask("CREATE TABLE items (id INT)");
  DBTableAliasCatalog& tables = file->GetTableAliasCatalog();
  HBKey<15> items;
  items.Concat(tables.GetBaseTableKey(HBSerialKey<5>(tables.GetKeyByName(u"items"))), KItems);
  wasScarce = true;
  for (int requests = 0; wasScarce; ++requests) {
    GuestNews news(*file->GetMainFile());
    tRequests = requests;
    try {
      news.Follow(items);
    } catch (std::bad_alloc const&) {
    }
    wasScarce = tRequests <= 0;
    tRequests = -1;
    EXPECT_FALSE(news.HasAny());
  }
}

// Whoever closes the file goes through all that it knows of its tables.
TEST_F(VQLScarceMemoryTest, WhatIsKnownOfTablesIsWhole) {
  DBFile& opened = *file->GetMainFile();
  for (std::uint64_t table = 0x80; table < 0x88; ++table) {
    for (int const part : {0, 1}) {
      tRequests = static_cast<int>(table - 0x80);
      try {
        if (part == 0) opened.GetTableFacts(HBSerialKey<5>(table));
        if (part == 1) opened.GetRowLocks(HBSerialKey<5>(table));
      } catch (std::bad_alloc const&) {
      }
      tRequests = -1;
    }
  }
  opened.ShowRecordLocks(nullptr);
  EXPECT_EQ(session.CloseFileUser(file), 0);
}

// Wherever it ends, a statement does all that it has to or leaves the transaction as it was.
TEST_F(VQLScarceMemoryTest, StatementsAreWhole) {
  Ask("CREATE TABLE items (id INT, name VARCHAR, rate INT GLOBAL)");
  ASSERT_EQ(Ask("INSERT INTO items (id, name) VALUES (1, 'nail'), (2, 'saw'), (3, 'rope')"), "");
  Ask("CREATE TABLE parts (item INT)");
  ASSERT_EQ(Ask("INSERT INTO parts VALUES (1), (2), (3)"), "");
  DeletePartsWithItems();
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession another;
  std::shared_ptr<DBFileUser> const first = std::move(file);  // whose guest the other one may be
  ASSERT_EQ(another.OpenFileUser(file, engine.GetPath()), 0);
  for (char const* const sql :
       {"INSERT INTO items (id, name) VALUES (5, SPACE(40) || 'x')",
        "INSERT INTO items (id, name) SELECT id + 5, name FROM items", "UPDATE items SET name = 'other'",
        "UPDATE items SET rate = 5", "DELETE FROM items WHERE id > 1", "DELETE FROM parts"}) {
    auto const begin = [&] {
      transaction.Abort();
      Ask("UPDATE items SET rate = 1");
      EXPECT_EQ(Run("UPDATE items SET name = 'mine' WHERE id = 3"), 0);
      EXPECT_EQ(Run("INSERT INTO items (id, name) VALUES (4, 'new')"), 0);
    };
    begin();
    EXPECT_EQ(Run(sql), 0);
    std::string const whole = GetState();
    for (bool const comesBack : {false, true}) {
      tComesBack = comesBack;
      wasScarce = true;
      for (int requests = 0; wasScarce; ++requests) {
        begin();
        std::string const before = GetState();
        DBError const error = Run(sql, requests);
        ASSERT_EQ(GetState(), error == 0 ? whole : before) << sql << requests;
      }
    }
  }
  transaction.Abort();
  file = first;
}

// Others would wait for it until his session ends.
TEST_F(VQLScarceMemoryTest, WhoCannotEmptyATableLetsGoOfIt) {
  Ask("CREATE TABLE items (id INT)");
  ASSERT_EQ(file->SetShareable(true), 0);
  std::shared_ptr<DBFileUser> const first = std::move(file);
  tComesBack = true;
  bool isScarce = true;
  for (int requests = 0; isScarce; ++requests) {
    Ask(*first, "INSERT INTO items VALUES (1)");
    ASSERT_EQ(lastError, 0) << requests;
    DBSession another;
    ASSERT_EQ(another.OpenFileUser(file, engine.GetPath()), 0);
    Ask("SELECT COUNT(*) FROM items");
    sRequestsOfHost = requests;
    bool const isEmptied = Run("TRUNCATE TABLE items", requests) == 0;
    isScarce = sRequestsOfHost.exchange(-1) < 0 || wasScarce;
    Ask(*first, "INSERT INTO items VALUES (1)");
    ASSERT_EQ(lastError, 0) << requests;
    ASSERT_EQ(Ask(*first, "SELECT COUNT(*) FROM items") == "1", isEmptied) << requests;
    file.reset();
  }
  file = first;
}

// With the lock come the edits of others.
TEST_F(VQLScarceMemoryTest, NobodyKeepsALockThatHeHasNotHeardOf) {
  Ask("CREATE TABLE items (id INT)");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession another;
  std::shared_ptr<DBFileUser> guest;
  ASSERT_EQ(another.OpenFileUser(guest, engine.GetPath()), 0);
  HBSerialKey<5> const items(file->GetTableCatalog().GetKeyByName(u"items"));
  DBLock own(DBLockUser(*file, 1), DBLock::MakePath(*file, items), kDBLockW);
  DBLock other(DBLockUser(*guest, 1), DBLock::MakePath(*guest, items), kDBLockW);
  tComesBack = true;
  wasScarce = true;
  for (int requests = 0; wasScarce; ++requests) {
    Ask("CREATE TABLE t" + std::to_string(requests) + " (id INT)");
    bool isLocked = false;
    tRequests = requests;
    try {
      isLocked = other.Lock(0) == 0;
    } catch (std::bad_alloc const&) {
    }
    wasScarce = std::exchange(tRequests, -1) < 0;
    ASSERT_TRUE(!isLocked || other.Unlock(0) == 0);
    ASSERT_EQ(own.Lock(0), 0) << requests;
    ASSERT_EQ(own.Unlock(0), 0);
  }
}

// Whatever of his calls finds none at first.
TEST_F(VQLScarceMemoryTest, GuestsKeepAHostThatHasNoneForAMoment) {
  Ask("CREATE TABLE items (id INT, name VARCHAR)");
  ASSERT_EQ(Ask("INSERT INTO items VALUES (1, 'nail'), (2, 'saw'), (3, 'rope')"), "");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession another;
  std::shared_ptr<DBFileUser> const first = std::move(file);
  ASSERT_EQ(another.OpenFileUser(file, engine.GetPath()), 0);
  bool isScarce = true;
  for (int requests = 0; isScarce; ++requests) {
    sRequestsOfHost = requests;
    static_cast<void>(Run("UPDATE items SET name = 'other'"));
    static_cast<void>(transaction.Commit());
    isScarce = sRequestsOfHost.exchange(-1) < 0;
    transaction.Abort();
    ASSERT_TRUE(file->HasFile()) << requests;
    ASSERT_EQ(Run("UPDATE items SET name = 'mine'"), 0) << requests;
    transaction.Abort();
  }
  file = first;
}

}  // namespace
}  // namespace VQL

#endif
