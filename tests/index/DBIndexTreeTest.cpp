#include "DBIndexTree.h"

#include <filesystem>
#include <map>
#include <random>
#include <set>

#include "../files/Meanwhile.h"
#include "../records/Shop.h"
#include "../support/WaitFor.h"
#include "DBIndexRange.h"
#include "DBMetaTree.h"
#include "support/Digits.h"
#include "support/Machine.h"
#include "support/Task.h"
#include "vaultine/index/DBIndexBuild.h"
#include "vaultine/index/DBIndexEntries.h"
#include "vaultine/index/DBIndexKeys.h"
#include "vaultine/index/DBIndexNotes.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

using Rows = std::set<std::uint64_t>;
using Entries = std::map<std::string, Rows>;

class DBIndexTreeTest : public Shop {
protected:
  static constexpr std::uint8_t kAll = 0x0F;

  DBField Customer() { return FieldOf(DBRecordCursor(*file, orders), u"Customer"); }
  DBIndexTree Index() {
    return DBIndexTree(file->GetMainFile(), orders, HBSerialKey<5>(Customer().GetKey()));
  }
  DBError Build(std::uint8_t kinds) {
    Task task(131, Task::kCancellable, 0, 0);
    return Index().Build(*file, Customer(), file->GetMainFile()->GetMasterRecList(orders), kinds, task);
  }

  static Entries GetEntries(DBIndexTree const& index, DBIndexTree::IndexKind kind) {
    Entries entries;
    HBPosition list;
    if (!index.GetIndexPosition(list, kind)) return entries;
    HBKey<255> key;
    while (list.GetNext(key) != HBPosition::kNoNode) {
      DBRidList rows(list, key);
      DBRidListIter iterator(rows);
      HBSerialKey<9> row;
      Rows& found = entries[std::string(reinterpret_cast<char const*>(key.GetKeyString()) + 2, key[1])];
      while (iterator.NextRid(row)) found.insert(row.GetValue());
    }
    return entries;
  }
  static std::pair<std::int64_t, std::int64_t> GetCounts(DBIndexTree const& index,
                                                         DBIndexTree::IndexKind kind) {
    std::pair<std::int64_t, std::int64_t> counts;
    index.GetCounts(kind, counts.first, counts.second);
    return counts;
  }
};

TEST_F(DBIndexTreeTest, FilesRowsUnderTheirValuesAndWords) {
  for (unistring const name : {u"Ada Lovelace", u"", u"Grace\rAda", u"ada lovelace"})
    AddOrder(name, u"1", u"1");
  DBIndexTree const index = Index();
  EXPECT_EQ(index.GetKinds(), 0);
  ASSERT_EQ(Build(0b0011), 0);
  EXPECT_EQ(index.GetKinds(), 0b0011);

  auto const rowsOf = [&](DBIndexTree::IndexKind kind) {
    std::vector<Rows> rows;
    for (auto const& [key, found] : GetEntries(index, kind)) rows.push_back(found);
    return rows;
  };
  // Without a value, Ada, Ada Lovelace, Grace; and the words Ada, Grace, Lovelace.
  EXPECT_EQ(rowsOf(DBIndexTree::kByValue), (std::vector<Rows>{{2}, {3}, {1, 4}, {3}}));
  EXPECT_EQ(rowsOf(DBIndexTree::kByWord), (std::vector<Rows>{{1, 3, 4}, {3}, {1, 4}}));
  EXPECT_EQ(GetCounts(index, DBIndexTree::kByValue), std::pair(std::int64_t{5}, std::int64_t{4}));
  EXPECT_EQ(GetCounts(index, DBIndexTree::kByWord), std::pair(std::int64_t{6}, std::int64_t{3}));

  DBIndexTree(file->GetMainFile(), orders, HBSerialKey<5>(Customer().GetKey())).Delete(0b0001);
  EXPECT_EQ(index.GetKinds(), 0b0010);
  EXPECT_TRUE(rowsOf(DBIndexTree::kByValue).empty());
}

// Whatever came and went, the index is the one that is built from what is left.
TEST_F(DBIndexTreeTest, FollowsChangesAsIfBuiltAfresh) {
  ASSERT_EQ(Build(kAll), 0);
  DBIndexTree index = Index();
  DBField const field = Customer();
  std::mt19937 random(7);
  std::vector<unistring> const words = {
      u"Ada", u"ada",   u"Łódź", u"東京", u"Zoë", u"zoe", unistring(300, u'x'), unistring(300, u'x') + u"y",
      u"",    u"résumé"};
  auto const makeText = [&] {
    unistring text;
    for (unsigned i = random() % 4; i > 0; --i)
      text += words[random() % words.size()] + (random() % 3 ? u" " : u"\r");
    return text;
  };
  std::map<std::uint64_t, unistring> records;
  for (int round = 0; round < 60; ++round) {
    DBIndexChanges changes;
    std::set<std::uint64_t> touched;
    for (int i = 0; i < 40; ++i) {
      std::uint64_t const row = random() % 5 ? random() % 300 + 1 : random() % 9000 + 1;
      if (!touched.insert(row).second) continue;
      DBIndexKeys before(field, kAll, file->GetLocale());
      DBIndexKeys after(field, kAll, file->GetLocale());
      auto const fill = [&](DBIndexKeys& keys, unistring const& text) {
        DBData value;
        static_cast<void>(value.SetAsText(text, file->GetLocale()));
        keys.Add(value);
        keys.Finish();
      };
      auto const known = records.find(row);
      if (known != records.end()) fill(before, known->second);
      if (known != records.end() && random() % 3 == 0) {
        before.AddTo(changes, row, false);
        records.erase(known);
        continue;
      }
      unistring const text = makeText();
      fill(after, text);
      known == records.end() ? after.AddTo(changes, row, true) : after.AddDifferenceTo(changes, row, before);
      records[row] = text;
    }
    changes.Sort();
    index.Apply(changes);
  }
  Entries expected[DBIndexTree::kKinds];
  DBIndexChanges all;
  for (auto const& [row, text] : records) {
    DBIndexKeys keys(field, kAll, file->GetLocale());
    DBData value;
    static_cast<void>(value.SetAsText(text, file->GetLocale()));
    keys.Add(value);
    keys.Finish();
    keys.AddTo(all, row, true);
  }
  for (auto const& change : all.GetAll())
    expected[change.kind][std::string(all.GetKey(change))].insert(change.row);
  for (int kind = 0; kind < DBIndexTree::kKinds; ++kind) {
    auto const which = static_cast<DBIndexTree::IndexKind>(kind);
    EXPECT_EQ(GetEntries(index, which), expected[kind]) << kind;
    std::pair<std::int64_t, std::int64_t> counts;
    for (auto const& [key, rows] : expected[kind]) {
      if (static_cast<unsigned char>(key[0]) == 0xFF) continue;
      counts.first += static_cast<std::int64_t>(rows.size());
      ++counts.second;
    }
    EXPECT_EQ(GetCounts(index, which), counts) << kind;
  }
}

// Enough for several threads; most rows share a value, whose list then takes pages of its own. Beside it lies the index of
// another field.
TEST_F(DBIndexTreeTest, ManyRecordsAreFiledAtOnce) {
  ASSERT_EQ(FieldOf(DBRecordCursor(*file, orders), u"Quantity").BuildIndexIfMissing(DBField::kIndexed), 0);
  constexpr int kRecords = 5000;
  std::map<unistring, Rows> expected;
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  for (int i = 0; i < kRecords; ++i) {
    unistring const name =
        i % 3 ? unistring(u"Ada") : unistring(u"Zoe ") + unistring::FromASCII(std::to_string(i * 7 % 1000));
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Customer", name), 0);
    expected[name].insert(cursor.GetRowKey().GetValue());
  }
  ASSERT_EQ(transaction.Commit(), 0);
  std::multiset<Rows> rows;
  for (auto const& [name, some] : expected) rows.insert(some);
  constexpr std::size_t kSmall = 20'000;  // a machine on which they are filed bit by bit
  for (std::size_t const memory : {std::size_t{SIZE_MAX}, kSmall}) {
    Machine::sMemoryForWork = memory;
    ASSERT_EQ(Build(0b0011), 0);
    std::multiset<Rows> found;
    for (auto const& [key, some] : GetEntries(Index(), DBIndexTree::kByValue)) found.insert(some);
    EXPECT_TRUE(found == rows);
    EXPECT_EQ(GetCounts(Index(), DBIndexTree::kByValue),
              std::pair(std::int64_t{kRecords}, static_cast<std::int64_t>(expected.size())));
    EXPECT_EQ(GetCounts(Index(), DBIndexTree::kByWord).first, kRecords + (kRecords + 2) / 3);
  }
  Machine::sMemoryForWork = SIZE_MAX;
  EXPECT_EQ(file->GetMainFile()->Verify(nullptr), 0);
}

// Records come, change and go, some of it is given up, and a kind of the index is added in the midst of it.
TEST_F(DBIndexTreeTest, FollowsCommitsOfRecords) {
  std::mt19937 random(11);
  char16_t const* const names[] = {u"Ada", u"Łódź", u"Ada Lovelace", u"", u"東京\rAda"};
  for (int round = 0; round < 40; ++round) {
    if (round == 10) {
      ASSERT_EQ(Customer().BuildIndexIfMissing(DBField::kIndexed), 0);
    }
    if (round == 20) {
      ASSERT_EQ(Customer().BuildIndexIfMissing(DBIndexTree::GetOption(DBIndexTree::kByWord)), 0);
    }
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    for (int i = 0; i < 5; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Customer", names[random() % 5]), 0);
    }
    DBRecordCursor other(*file, orders);
    while (other.GetNext()) {
      unsigned const choice = random() % 8;
      if (choice == 0) {
        ASSERT_EQ(other.Delete(transaction), 0);
      }
      if (choice == 1) {
        ASSERT_EQ(Put(other, transaction, u"Customer", names[random() % 5]), 0);
      }
      if (choice == 2) {
        ASSERT_EQ(Put(other, transaction, u"Quantity", u"7"), 0);
      }
    }
    if (random() % 4 == 0) {
      transaction.Abort();
    } else {
      ASSERT_EQ(transaction.Commit(), 0);
    }
  }
  DBIndexTree const index = Index();
  ASSERT_EQ(index.GetKinds(), 0b0011);
  std::vector<std::pair<Entries, std::pair<std::int64_t, std::int64_t>>> kept;
  auto const note = [&] {
    for (DBIndexTree::IndexKind const kind : {DBIndexTree::kByValue, DBIndexTree::kByWord})
      kept.emplace_back(GetEntries(index, kind), GetCounts(index, kind));
  };
  note();
  ASSERT_EQ(Build(0b0011), 0);
  note();
  EXPECT_FALSE(kept[0].first.empty());
  EXPECT_EQ(kept[0], kept[2]);
  EXPECT_EQ(kept[1], kept[3]);
}

// Whatever happens to records, definitions and the index itself: it is the one that is built of what the file has.
TEST_F(DBIndexTreeTest, FollowsChangesOfTheSchema) {
  AddFields({{u"Notes", kDataText, 0, 0, nullptr, 3}});
  std::mt19937 random(5);
  char16_t const* const texts[] = {u"Ada",      u"Öl 12",        u"12",   u"3,5", u"",
                                   u"1/2/2024", u"Zoë\rAda zoe", u"東京", u"-7"};
  DBDataType const types[] = {kDataText, kDataText, kDataNumber, kDataDate};
  Locale::Type const languages[] = {Locale::kGerman, Locale::kSwedish, Locale::kJapanese, Locale::kEnglish};
  for (int round = 0; round < 60; ++round) {
    char16_t const* const name = random() % 2 ? u"Customer" : u"Notes";
    if (random() % 4 == 0) {
      DBSchema schema(*file);
      DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
      ASSERT_EQ(catalog.Open(), 0);
      DBField field(catalog, catalog.GetKeyByName(name));
      ASSERT_EQ(field.Open(), 0);
      if (random() % 2) {
        field.SetDataType(types[random() % std::size(types)]);
      } else {
        field.SetIndexLanguage(languages[random() % std::size(languages)]);
      }
      ASSERT_EQ(field.Commit(), 0);
      ASSERT_EQ(schema.Commit(), 0);
    }
    if (random() % 8 == 0) Reopen();
    DBField field = FieldOf(DBRecordCursor(*file, orders), name);
    HBSerialKey<5> const key(field.GetKey());
    auto const kind = static_cast<DBIndexTree::IndexKind>(random() % 2 * (field.GetDataType() == kDataText));
    HBPosition list;
    ASSERT_EQ(DBIndexTree::Open(list, field, kind), 0);
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    for (int i = 0; i < 4; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      for (std::int16_t repetition = 1; repetition <= 3; ++repetition)
        static_cast<void>(Put(cursor, transaction, u"Notes", texts[random() % std::size(texts)], repetition));
      static_cast<void>(Put(cursor, transaction, u"Customer", texts[random() % std::size(texts)]));
    }
    for (DBRecordCursor other(*file, orders); other.GetNext();) {
      if (random() % 6 == 0) {
        ASSERT_EQ(other.Delete(transaction), 0);
      } else if (random() % 3 == 0) {
        static_cast<void>(Put(other, transaction, name, texts[random() % std::size(texts)], 1));
      }
    }
    if (random() % 4) {
      ASSERT_EQ(transaction.Commit(), 0);
    } else {
      transaction.Abort();
    }
    DBIndexTree index(file->GetMainFile(), orders, key);
    Entries const kept = GetEntries(index, kind);
    auto const counts = GetCounts(index, kind);
    Task task(131, Task::kCancellable, 0, 0);
    ASSERT_EQ(index.Build(*file, FieldOf(DBRecordCursor(*file, orders), name),
                          file->GetMainFile()->GetMasterRecList(orders), static_cast<std::uint8_t>(1 << kind),
                          task),
              0);
    EXPECT_TRUE(kept == GetEntries(index, kind)) << round;
    EXPECT_EQ(counts, GetCounts(index, kind)) << round;
  }
}

// A record that somebody deletes while the index is built has no value any more, which is none of its keys either.
TEST_F(DBIndexTreeTest, IsBuiltWithoutWhatCommitsHaveNoted) {
  for (char16_t const* const name : {u"Ada", u"Ben"}) AddOrder(name, u"1", u"1");
  DBTempRidList rows(*file);
  for (std::uint64_t const row : {1, 2, 3}) rows.Add(HBSerialKey<9>(row));
  DBIndexChanges deleted;
  deleted.Add(DBIndexTree::kByValue, "Cleo", 3, false);
  DBIndexNotes notes(HBSerialKey<5>(Customer().GetKey()), 1);
  notes.Add(deleted);
  Task task(131, Task::kCancellable, 0, 0);
  ASSERT_EQ(
      DBIndexBuild(file->GetMainFile(), *file, Customer(), orders, rows, notes.kinds, {}, &notes).Run(task),
      0);
  EXPECT_EQ(GetCounts(Index(), DBIndexTree::kByValue), std::pair(std::int64_t{2}, std::int64_t{2}));
}

// Others flush the file while it waits for them. Without room on a full disk nobody could open that any more.
TEST_F(DBIndexTreeTest, KeepsItsRoomUntilItIsWritten) {
  {
    DBTransaction transaction;
    for (int i = 0; i < 5000; ++i) {
      DBRecordCursor order(*file, orders);
      ASSERT_EQ(order.Create(transaction), 0);
      ASSERT_EQ(Put(order, transaction, u"Customer", ToDigits(i) + unistring(90, u'x')), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  DBFile& main = *file->GetMainFile();
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  constexpr std::uint32_t kAsked = 12 << 20;  // more than that
  std::uintmax_t room = 0;
  DBIndexBuild::Others others;
  others.write = [&](auto const& write) {
    EXPECT_EQ(main.Flush(), 0);
    EXPECT_TRUE(cache.TakeRoomToFlush(main, kAsked));
    room = std::max(room, std::filesystem::file_size(main.GetPath().StdioPath() + ".flush"));
    write();
  };
  Task task(131, Task::kCancellable, 0, 0);
  DBAbstractRidList& rows = main.GetMasterRecList(orders);
  ASSERT_EQ(DBIndexBuild(&main, *file, Customer(), orders, rows, kAll, others).Run(task), 0);
  EXPECT_GT(room, kAsked + (4u << 20));
}

using DBIndexTreeThreadsTest = DBIndexTreeTest;

// Others commit all the time, and each index has in the end what the records have.
TEST_F(DBIndexTreeThreadsTest, IsBuiltBesideCommits) {
  constexpr int kRecords = 3000;  // which several threads share
  AddFields({{u"Notes", kDataText, 0, 0, nullptr, 3}});
  char16_t const* const texts[] = {u"Ada", u"Öl 12", u"12", u"3,5", u"", u"Zoë\rAda zoe", u"東京", u"-7"};
  auto const fill = [&](DBRecordCursor& order, DBTransaction& transaction, std::mt19937& random) {
    static_cast<void>(Put(order, transaction, u"Customer", texts[random() % std::size(texts)]));
    static_cast<void>(Put(order, transaction, u"Quantity", texts[random() % std::size(texts)]));
    static_cast<void>(Put(order, transaction, u"Notes", texts[random() % std::size(texts)],
                          static_cast<std::int16_t>(random() % 3 + 1)));
  };
  {
    std::mt19937 random(1);
    DBTransaction transaction;
    for (int i = 0; i < kRecords; ++i) {
      DBRecordCursor order(*file, orders);
      ASSERT_EQ(order.Create(transaction), 0);
      fill(order, transaction, random);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  ASSERT_EQ(file->SetShareable(true), 0);
  std::pair<char16_t const*, DBIndexTree::IndexKind> const indexes[] = {{u"Customer", DBIndexTree::kByValue},
                                                                        {u"Customer", DBIndexTree::kByWord},
                                                                        {u"Notes", DBIndexTree::kByWord},
                                                                        {u"Notes", DBIndexTree::kByValue},
                                                                        {u"Quantity", DBIndexTree::kByValue}};
  for (auto const& [name, kind] : indexes) {
    DBField field = FieldOf(DBRecordCursor(*file, orders), name);
    DBIndexTree index(file->GetMainFile(), orders, HBSerialKey<5>(field.GetKey()));
    {
      std::atomic<int> commits{0};
      auto const commit = [&, random =
                                  std::mt19937(static_cast<unsigned>(kind) + 2)](DBFileUser& theirs) mutable {
        DBTransaction transaction;
        DBRecordCursor made(theirs, orders);
        ASSERT_EQ(made.Create(transaction), 0);
        fill(made, transaction, random);
        for (int i = 0; i < 20; ++i) {
          DBRecordCursor order(theirs, orders, HBSerialKey<9>(random() % kRecords + 1));
          if (order.RowExists()) i % 4 ? fill(order, transaction, random) : void(order.Delete(transaction));
        }
        commits += transaction.Commit() == 0;
      };
      Meanwhile const one(engine, commit);
      Meanwhile const another(engine, commit);
      ASSERT_TRUE(WaitFor([&] { return commits > 3; }));
      ASSERT_EQ(field.BuildIndexIfMissing(DBIndexTree::GetOption(kind)), 0);
    }
    Entries const kept = GetEntries(index, kind);
    auto const counts = GetCounts(index, kind);
    Task task(131, Task::kCancellable, 0, 0);
    ASSERT_EQ(index.Build(*file, field, file->GetMainFile()->GetMasterRecList(orders),
                          static_cast<std::uint8_t>(1 << kind), task),
              0);
    EXPECT_FALSE(kept.empty());
    EXPECT_TRUE(kept == GetEntries(index, kind)) << kind;
    EXPECT_EQ(counts, GetCounts(index, kind)) << kind;
  }
}

// Values of one row and of thousands, whose lists fill pages of their own, both ways and from within.
TEST_F(DBIndexTreeTest, EntriesAreWalkedWithTheirRows) {
  DBIndexChanges changes;
  Entries expected;
  std::mt19937 random(3);
  for (std::uint64_t number = 0; number < 900; ++number) {
    DBFixPtKey const key(static_cast<long long>(number), false);
    std::string_view const bytes(reinterpret_cast<char const*>(key.GetKeyString()) + 2, key[1]);
    std::uint64_t const count = number % 100 == 50 ? 9000 : number % 7 == 0 ? 40 : 1;
    Rows& rows = expected[std::string(bytes)];
    for (std::uint64_t i = 0; i < count; ++i) rows.insert(random() % 5'000'000 + 1);
    for (std::uint64_t const row : rows) changes.Add(DBIndexTree::kByValue, bytes, row, true);
  }
  ASSERT_EQ(Build(1), 0);
  changes.Sort();
  Index().Apply(changes);
  HBPosition list;
  ASSERT_TRUE(Index().GetIndexPosition(list, DBIndexTree::kByValue));
  DBIndexEntries entries(list);
  auto const walk = [&] {
    Entries found;
    while (entries.Next()) {
      std::vector<std::uint64_t> rows;
      entries.AppendRowsTo(rows);
      EXPECT_EQ(entries.CountRows(), static_cast<std::int64_t>(rows.size()));
      HBKey<225> const key = entries.GetKey();
      found[std::string(reinterpret_cast<char const*>(key.GetKeyString()) + 2, key[1])] =
          Rows(rows.begin(), rows.end());
    }
    return found;
  };
  EXPECT_TRUE(walk() == expected);
  entries.SetRange({DBMetaTree::KNullEntry}, {DBMetaTree::KInvalidEntry}, false);
  EXPECT_TRUE(walk() == expected);
  for (int i = 0; i < 50; ++i) {
    DBFixPtKey const low(static_cast<long long>(random() % 900), false);
    DBFixPtKey const high(static_cast<long long>(random() % 900), false);
    Entries part;
    for (auto const& [bytes, rows] : expected) {
      HBKey<225> const key(bytes.data(), static_cast<std::int32_t>(bytes.size()));
      if (low.Compare(key) < 0 && key.Compare(high) <= 0) part[bytes] = rows;
    }
    entries.SetRange({low, false}, {high}, i % 2 == 0);
    EXPECT_TRUE(walk() == part) << i;
  }
  entries.SetRange({DBFixPtKey(5, false)}, {DBFixPtKey(800, false)});
  for (long long const number : {0, 5, 6, 300, 300, 799}) {
    ASSERT_TRUE(entries.SkipTo(DBFixPtKey(number, false)));
    EXPECT_EQ(entries.GetKey(), DBFixPtKey(std::max(number, 5LL), false));
  }
  EXPECT_TRUE(entries.Next());
  EXPECT_FALSE(entries.Next());
  EXPECT_FALSE(entries.SkipTo(DBFixPtKey(801, false)));
  EXPECT_TRUE(entries.Find(DBFixPtKey(150, false)));
  EXPECT_FALSE(entries.Next());
}

TEST_F(DBIndexTreeTest, RangesTakeWhatAComparisonTakes) {
  for (unistring const quantity : {u"5", u"", u"7", u"5", u"x", u"9"}) AddOrder(u"Ada", quantity, u"1");
  DBField const field = FieldOf(DBRecordCursor(*file, orders), u"Quantity");
  ASSERT_EQ(DBField(field.GetFieldCatalog(), field.GetKey()).BuildIndexIfMissing(DBField::kIndexed), 0);
  HBPosition list;
  ASSERT_TRUE(DBIndexTree::GetIndexPosition(list, file->GetMainFile(), orders, HBSerialKey<5>(field.GetKey()),
                                            DBIndexTree::kByValue));
  auto const find = [&](DBIndexRange const& range) {
    DBTempRidList found;
    Task task(0, Task::kCancellable, 0, 0);
    EXPECT_EQ(range.Find(list, found, file->GetMainFile()->GetMasterRecList(orders), task), 0);
    Rows rows;
    DBRidListIter iterator(found);
    for (HBSerialKey<9> row; iterator.NextRid(row);) rows.insert(row.GetValue());
    return rows;
  };
  struct {
    DBJoinPred::Type type;
    int value;
    Rows rows;
  } const cases[] = {
      {DBJoinPred::kJoinEqual, 5, {1, 4}},          {DBJoinPred::kJoinEqual, 6, {}},
      {DBJoinPred::kJoinNotEqual, 5, {2, 3, 5, 6}}, {DBJoinPred::kJoinNotEqual, 6, {1, 2, 3, 4, 5, 6}},
      {DBJoinPred::kJoinLessThan, 7, {1, 2, 4}},    {DBJoinPred::kJoinLessOrEqual, 7, {1, 2, 3, 4}},
      {DBJoinPred::kJoinGreaterThan, 5, {3, 6}},    {DBJoinPred::kJoinGreaterOrEqual, 5, {1, 3, 4, 6}},
      {DBJoinPred::kJoinGreaterThan, 6, {3, 6}},    {DBJoinPred::kJoinCartesian, 0, {1, 2, 3, 4, 5, 6}},
  };
  for (auto const& [type, value, rows] : cases) {
    DBIndexRange range;
    range.SetRangeEnds(type);
    range.SetBeginKey(DBFixPtKey(value, false));
    range.SetEndKey(DBFixPtKey(value, false));
    EXPECT_EQ(find(range), rows) << type << " " << value;
  }
  EXPECT_EQ(find(DBIndexRange(DBFixPtKey(9, false), DBFixPtKey(5, false))), Rows{});
}

}  // namespace
}  // namespace Velmar
