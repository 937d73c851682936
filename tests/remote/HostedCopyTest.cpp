#include "vaultine/remote/HostedCopy.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>

#include "../files/Engine.h"
#include "DBField.h"
#include "DBIndexTree.h"
#include "DBKeys.h"
#include "DBRidList.h"
#include "HBPosition.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {
namespace {

HBSerialKey<5> const kTable(129 << 7);  // as tables of files have them
HBKey<2> const kValue(0x01);

// A temporary file that a full disk closes while somebody reads it.
class FullDisk : public HBFile, HBSupplier {
public:
  explicit FullDisk(int steps) : mLeft(steps) {
    EXPECT_EQ(CreateOpen(nullptr, nullptr), 0);
    SetSupplier(this);
  }
  ~FullDisk() override {
    SetSupplier(nullptr);
    static_cast<void>(Close());
  }

private:
  bool Supply(HBAbstractKey const&, std::uint64_t) override { return false; }
  Found SupplyTree(HBAbstractKey const&, std::uint64_t, std::string&) override { return kNothing; }
  void SupplyBelow(HBAbstractKey const&) override {
    if (--mLeft == 0) ForceClose(kErrorDiskFull);
  }
  void SupplyRows(HBAbstractKey const&, std::uint64_t, std::size_t) override {}
  void SupplyRows(HBAbstractKey const&, std::span<std::uint64_t const>) override {}
  bool ShouldAsk(HBAbstractKey const&) override { return false; }
  std::size_t CountMissing(HBAbstractKey const&, std::span<std::uint64_t const>) override { return 0; }

  int mLeft;
};

// A file of this process in the part of the host, and a copy of it that asks it.
class Host : public DBFile, DBHost, HostedCopy::Host {
public:
  Host(Engine const& engine, DBFile& original)
      : DBFile(engine.GetPath("Copy.jkd12"), nullptr), copy(*this, *this), mOriginal(original) {
    EXPECT_EQ(CreateOpen(), 0);
    SetHost(this);
    SetSupplier(&copy);
  }
  ~Host() override {
    SetSupplier(nullptr);
    static_cast<void>(DBFile::Close());
  }

  using DBFile::SetLossReason;

  HostedCopy copy;
  std::atomic<int> calls{0};
  HBFile* aside = nullptr;  // where long answers lie, if not in the engine's temporary file
  std::size_t many = 1000;  // so many rows fill an answer
  std::atomic<std::size_t> mostRows{0};
  std::function<void()> beforeAnswer;  // while a place is on its way
  std::atomic<bool> isLocked{false};   // every place, by somebody who edits
  Error lost;
  Error lostComparing;  // the counts of records

private:
  Error Download(HBAbstractKey const& place, HBPosition const& to, HBPosition::NodeState& state,
                 bool evenIfLocked) override {
    ++calls;
    if (isLocked && !evenIfLocked) return kErrorLockConflict;
    HBTempPosition sent;
    HBPosition const root(&mOriginal, KNull);
    state = HBPosition(root).Get(place);
    if (lost == 0) sent.CopyFrom(root, place, kValue, 0, nullptr);
    if (beforeAnswer) beforeAnswer();
    HBPosition(to).CopyFrom(sent, kValue, place, 0, nullptr);
    return lost;
  }
  Error DownloadRows(HBAbstractKey const& records, std::vector<std::uint64_t> const& rows, HBLooseNodes& come,
                     std::uint32_t& /*edits*/) override {
    ++calls;
    if (rows.size() > mostRows) mostRows = rows.size();
    HBPosition nodes;
    if (!nodes.GetAnchor(&mOriginal, records)) return lost;
    if (rows.size() >= many) come.place = std::make_unique<HBTempPosition>(aside);
    for (std::uint64_t const row : rows) {
      HBSerialKey<9> const key(row);
      if (come.place) come.place->CopyFrom(nodes, key, 0, nullptr);
      if (come.place || !nodes.NodeExists(key)) continue;
      HNode::OpenList(come.trees, HSubKey(key.GetKeyString() + 1));
      nodes.ReadTree(key, come.trees, SIZE_MAX);
      HNode::CloseList(come.trees);
    }
    if (beforeAnswer) beforeAnswer();
    return lost;
  }
  Error CompareCounts(HBPosition const& counts, HBPosition& different) override {
    HBPosition const root(&mOriginal, KNull);
    HBKey<10> items;
    items.Concat(kTable, KItems);
    HBPosition known;
    HBKey<255> row;
    for (known.GetAnchor(counts, items); known.GetNext(row) != HBPosition::kNoNode;) {
      HBKey<255> record;
      record.Concat(items, row);
      HBKey<255> path(record);
      path.Append(KModCount);
      HBKey<10> before(KNull);
      HBKey<10> now(KNull);
      HBPosition(counts).Get(record, before, 10);
      HBPosition(root).Get(path, now, 10);
      if (!(before == now) || !HBPosition(root).NodeExists(record)) different.Put(record, nullptr, 0);
    }
    if (beforeAnswer) beforeAnswer();
    return lostComparing;
  }
  std::uint32_t CountEdits() override { return 0; }
  void Lost(Error const& error) override { SetLossReason(error.GetCode()); }

  RCConnection* GetConnection() const noexcept override { return nullptr; }
  std::int32_t GetFileId() const noexcept override { return 0; }
  DBHostIdentity GetIdentity() const override { return {}; }
  DBError Login(DBFileUser&, DBAuthenticationInfo&, unistring const*, HBAbstractKey&) override { return 0; }
  DBError CheckLogin(DBFileUser&, DBAuthenticationInfo const&, HBAbstractKey&) override { return 0; }
  void Logout(DBFileUser const&) override {}
  DBError Reconnect(DBSession&, unistring const&) override { return 0; }
  void NoteChanged(HBSerialKey<5> const&, HBSerialKey<9> const&) override {}
  DBError ReserveRows(DBFileUser const&, std::uint32_t, HBSerialKey<5> const&, std::uint32_t,
                      HBSerialKey<9>&) override {
    return 0;
  }
  DBError Commit(DBFileUser const&, std::uint32_t, HBPosition const&, HBPosition const&, bool) override {
    return 0;
  }
  DBError Run(DBFileUser const&, HBPosition&) override { return 0; }
  DBError NextSerialValue(DBFileUser const&, HBSerialKey<5> const&, HBSerialKey<5> const&, unistring&,
                          std::int32_t, std::uint32_t) override {
    return 0;
  }
  DBError BuildIndex(DBFileUser const&, HBSerialKey<5> const&, HBSerialKey<5> const&,
                     std::uint32_t) override {
    return 0;
  }
  DBError Upload(DBFileUser const&, HBAbstractKey const&) override { return 0; }
  void BeginEdit() override { copy.BeginEdit(); }
  void NoteEdited(DBFileUser const&, HBAbstractKey const&) override {}
  Error EndEdit(Error const& error) override {
    copy.EndEdit();
    return error;
  }
  bool TakeNews() override { return true; }

  DBFile& mOriginal;
};

class HostedCopyTest : public testing::Test {
public:
  HostedCopyTest() {
    EXPECT_EQ(original.CreateOpen(), 0);
    host.emplace(engine, original);
  }
  ~HostedCopyTest() override {
    host.reset();
    static_cast<void>(original.Close());
  }

  static HBKey<30> PathOf(std::uint64_t row) {
    HBKey<30> path;
    path.Concat(kTable, KItems, HBSerialKey<9>(row));
    path.Append(kValue);
    return path;
  }
  void Put(std::uint64_t row, std::uint32_t value) {
    HBPosition(&original, KNull).PutSwapped(PathOf(row), value);
    HBKey<30> changes = PathOf(row);
    changes.TruncateLast();
    changes.Append(KModCount);
    HBSerialKey<9> count(0);
    HBPosition(&original, KNull).Get(changes, count, 10);
    count.IncrementSerialKey(1);
    HBPosition(&original, KNull).Put(changes, count);
    original.GetMasterRecList(kTable).Add(HBSerialKey<9>(row));
    original.GetMasterRecList(kTable).Flush(false);
  }
  void Delete(std::uint64_t row) {
    HBKey<30> path = PathOf(row);
    path.TruncateLast();
    HBPosition(&original, KNull).Delete(path);
    original.GetMasterRecList(kTable).Remove(HBSerialKey<9>(row));
    original.GetMasterRecList(kTable).Flush(false);
  }
  std::uint32_t Get(std::uint64_t row) {  // 0: there is none
    std::uint32_t value = 0;
    HBPosition(&*host, KNull).GetSwapped(PathOf(row), value);
    return value;
  }
  void Tell(std::uint64_t row, std::uint32_t code) {
    DBNotifyLists news;
    news.Add(row, row, code);
    host->copy.FollowRows(kTable, news);
  }

  Engine engine;
  DBFile original{engine.GetPath("Original.jkd12"), nullptr};
  std::optional<Host> host;
};

enum : std::uint32_t { kCreated = 0x100, kChanged = 0x200, kDeleted = 0x400 };

TEST_F(HostedCopyTest, BringsEachPlaceOnce) {
  HBPosition(&original, KNull).PutSwapped(KFileReferences, std::uint32_t{7});
  std::uint32_t value = 0;
  HBPosition root(&*host, KNull);
  EXPECT_TRUE(root.GetSwapped(KFileReferences, value));
  EXPECT_EQ(value, 7u);
  EXPECT_FALSE(root.NodeExists(KValueLists));
  int const calls = host->calls;
  EXPECT_TRUE(root.NodeExists(KFileReferences));
  EXPECT_FALSE(root.NodeExists(KValueLists));  // known to be missing
  EXPECT_EQ(host->calls, calls);
}

TEST_F(HostedCopyTest, RecordsComeWithTheirNeighbours) {
  for (std::uint32_t row = 1; row <= 5000; ++row) Put(row, row);
  int const calls = host->calls;
  for (std::uint32_t row = 1; row <= 5000; ++row) ASSERT_EQ(Get(row), row);
  EXPECT_LT(host->calls - calls, 12);
  EXPECT_EQ(Get(5001), 0u);
}

TEST_F(HostedCopyTest, FewLongRecordsComeAtOnce) {
  host->many = 10;
  for (std::uint32_t row = 1; row <= 500; ++row) Put(row, row);
  for (std::uint32_t row = 1; row <= 500; ++row) ASSERT_EQ(Get(row), row);
  EXPECT_LE(host->mostRows, 25u);
}

TEST_F(HostedCopyTest, WhoReadsFromPageToPageFindsAll) {
  for (std::uint32_t row = 1; row <= 3000; ++row) Put(row, row);
  EXPECT_EQ(Get(700), 700u);  // some are here already
  Delete(900);
  Tell(900, kDeleted);
  Put(1000, 4);
  Tell(1000, kChanged);
  HBKey<15> records;
  records.Concat(kTable, KItems);
  HBPosition rows;
  ASSERT_TRUE(rows.GetAnchor(&*host, records));
  std::uint32_t count = 0;
  for (HBKey<255> row; rows.GetNext(row) != HBPosition::kNoNode;) ++count;
  EXPECT_EQ(count, 2999u);
  EXPECT_EQ(Get(1000), 4u);
}

// What is told of the records themselves comes later.
TEST_F(HostedCopyTest, RecordsGoWhenCalculationsAreStored) {
  HBKey<20> path;
  path.Concat(kTable, KCatalog, KItems);
  path.Append(HBSerialKey<5>(1));
  auto const define = [&](std::uint32_t options, std::uint8_t type) {
    HBPosition field;
    field.SetAnchor(HBPosition(&original, KNull), path);
    DBField::FieldDefinition definition;
    definition.fieldType = DBField::kCalculation;
    definition.dataType = type;
    definition.options = options;
    definition.Write(field);
  };
  define(DBField::kUnstored, kDataNumber);
  Put(1, 5);
  EXPECT_TRUE(HBPosition(&*host, KNull).NodeExists(path));
  EXPECT_EQ(Get(1), 5u);
  Put(1, 6);
  define(DBField::kUnstored, kDataText);
  host->copy.FollowSchema();
  EXPECT_EQ(Get(1), 5u);
  define(0, kDataText);
  host->copy.FollowSchema();
  EXPECT_EQ(Get(1), 6u);

  // While the host was lost nobody was told of any of them.
  DBTableChanges::Reader const reader(host->GetTableChanges(kTable), 1);
  Put(1, 7);
  define(0, kDataNumber);
  path.TruncateLast();
  path.Append(HBSerialKey<5>(2));
  define(0, kDataText);
  ASSERT_EQ(host->copy.CompareWithHost(), 0);
  EXPECT_TRUE(reader.HasNews());
  EXPECT_EQ(Get(1), 7u);
}

TEST_F(HostedCopyTest, FollowsWhatTheHostTells) {
  for (std::uint32_t row = 1; row <= 10; ++row) Put(row, row);
  EXPECT_EQ(Get(3), 3u);
  Put(3, 33);
  Put(11, 11);
  Delete(4);
  EXPECT_EQ(Get(3), 3u);  // nobody has said anything
  Tell(3, kChanged);
  Tell(11, kCreated);
  Tell(4, kDeleted);
  EXPECT_EQ(Get(3), 33u);
  EXPECT_EQ(Get(11), 11u);
  EXPECT_EQ(Get(4), 0u);
  DBRidList& all = host->GetMasterRecList(kTable);
  EXPECT_EQ(all.GetCount(), 10);

  // All at once; a record that came after it stays.
  for (std::uint32_t row = 1; row <= 11; ++row) Delete(row);
  Put(12, 12);
  Tell(12, kCreated);
  DBNotifyLists news;
  news.allChanged = true;
  host->copy.FollowRows(kTable, news);
  EXPECT_EQ(all.GetCount(), 1);
  EXPECT_EQ(Get(3), 0u);
  EXPECT_EQ(Get(12), 12u);
}

// Whoever has read a part of an index begins again.
// Of a large one only what is other.
TEST_F(HostedCopyTest, CatalogsFollowEditsOnAllLevels) {
  constexpr std::uint64_t kNodes = 40;
  auto const pathOf = [](auto... nodes) {
    HBKey<30> path(KValueLists);
    (path.Append(HBSerialKey<5>(static_cast<std::uint64_t>(nodes))), ...);
    return path;
  };
  HBPosition root(&original, KNull);
  for (std::uint64_t i = 1; i <= kNodes; ++i) {
    for (std::uint64_t j = 1; j <= kNodes; ++j) root.PutSwapped(pathOf(i, j), std::uint32_t{7});
  }
  HBPosition copy(&*host, KNull);
  ASSERT_TRUE(copy.NodeExists(KValueLists));
  std::function<void()> const edits[] = {[&] { root.PutSwapped(pathOf(3, 4), std::uint32_t{8}); },
                                         [&] { root.Delete(pathOf(3, 5)); },
                                         [&] { root.Delete(pathOf(40)); },
                                         [&] { root.PutSwapped(pathOf(41, 1), std::uint32_t{8}); },
                                         [&] { root.PutSwapped(pathOf(5, 6, 7), std::uint32_t{8}); },
                                         [&] { root.PutSwapped(pathOf(6), std::uint32_t{8}); },
                                         [&] { root.Delete(pathOf()); },
                                         [&] { root.PutSwapped(pathOf(1, 1), std::uint32_t{8}); }};
  for (std::size_t i = 0; i < std::size(edits); ++i) {
    edits[i]();
    host->copy.FollowSchema();
    std::string theirs;
    std::string ours;
    EXPECT_EQ(copy.ReadTree(KValueLists, ours, SIZE_MAX), root.ReadTree(KValueLists, theirs, SIZE_MAX)) << i;
    EXPECT_EQ(ours, theirs) << i;
  }
}

// The list of records tells of a new one a moment later than the host.
using HostedListThreadsTest = HostedCopyTest;
TEST_F(HostedListThreadsTest, NobodyTakesANewRecordForMissing) {
  HBKey<10> items;
  items.Concat(kTable, KItems);
  for (std::uint32_t const row : {1u, 2u, 9u}) Put(row, row);
  EXPECT_EQ(Get(2), 2u);
  Put(5, 5);
  DBRidList& list = host->GetMasterRecList(kTable);
  list.Grab();
  std::thread news([&] {
    DBNotifyLists both;
    both.Add(2, 2, kChanged);
    both.Add(5, 5, kCreated);
    host->copy.FollowRows(kTable, both);
  });
  std::uint64_t const changed[] = {2};
  while (host->copy.CountMissing(items, changed) == 0) std::this_thread::yield();
  host->copy.SupplyRows(items, 1, SIZE_MAX);
  list.Release();
  news.join();
  EXPECT_EQ(Get(5), 5u);
}

// While somebody edits it there, or nobody here is logged in.
TEST_F(HostedCopyTest, DefinitionsThatCannotBeReadNowComeLater) {
  HBKey<20> fields;
  fields.Concat(kTable, KCatalog, KItems);
  for (HBKey<20> const& place : {HBKey<20>(KFileReferences), fields}) {
    HBPosition(&original, KNull).PutSwapped(place, std::uint32_t{7});
    for (bool const isLocked : {true, false}) {
      EXPECT_TRUE(HBPosition(&*host, KNull).NodeExists(place));
      host->isLocked = isLocked;
      if (!isLocked) host->lost = kErrorAccessDenied;
      host->copy.FollowSchema();
      host->isLocked = false;
      host->lost = 0;
      EXPECT_TRUE(HBPosition(&*host, KNull).NodeExists(place)) << place.KeyToText().ToUTF8() << isLocked;
    }
  }
}

TEST_F(HostedCopyTest, NobodyAsksAfterEachEditForTablesThatAreGone) {
  HBKey<10> fields;
  fields.Concat(kTable, KCatalog);
  HBPosition root(&original, KNull);
  HBPosition const copy(&*host, KNull);
  root.PutSwapped(fields, std::uint32_t{7});
  ASSERT_TRUE(HBPosition(copy).NodeExists(fields));
  root.Delete(fields);
  host->copy.FollowSchema();
  int const calls = host->calls;
  host->copy.FollowSchema();
  EXPECT_EQ(host->calls, calls);
  EXPECT_FALSE(HBPosition(copy).NodeExists(fields));
}

// The host is lost while the copy comes anew, and somebody has just locked what was to come first. The next host has it otherwise.
TEST_F(HostedCopyTest, WhatWasLockedAtALostHostComesFromTheNextOne) {
  auto const read = [&](HBFile& file, HBKey<2> const& place) {
    std::uint32_t value = 0;
    HBPosition(&file, KNull).GetSwapped(place, value);
    return value;
  };
  HBKey<2> const places[] = {KFileReferences, KValueLists};
  for (HBKey<2> const& place : places) {
    HBPosition(&original, KNull).PutSwapped(place, std::uint32_t{7});
    ASSERT_EQ(read(*host, place), 7u);
  }
  int answers = 0;
  host->lost = kErrorLockConflict;
  host->beforeAnswer = [&] {
    if (++answers == 2) host->lost = kErrorHostLost;
  };
  host->copy.FollowSchema();
  ASSERT_EQ(answers, 2);
  host->beforeAnswer = nullptr;
  host->lost = 0;
  for (HBKey<2> const& place : places) HBPosition(&original, KNull).PutSwapped(place, std::uint32_t{8});
  ASSERT_EQ(host->copy.CompareWithHost(), 0);
  for (HBKey<2> const& place : places) EXPECT_EQ(read(*host, place), 8u) << place.KeyToText().ToUTF8();
}

TEST_F(HostedCopyTest, AnIndexThatGoesCountsAsDropped) {
  Put(1, 1);
  HBKey<15> index;
  index.Concat(kTable, KIndex, HBSerialKey<5>(1));
  HBPosition(&original, KNull).PutSwapped(index, std::uint32_t{1});
  EXPECT_TRUE(HBPosition(&*host, KNull).NodeExists(index));
  std::uint64_t const drops = DBIndexTree::GetDropCount();
  Tell(1, kChanged);
  EXPECT_NE(DBIndexTree::GetDropCount(), drops);
}

// Whoever stands in an index goes on there, also when it has left the copy since.
TEST_F(HostedCopyTest, AnIndexThatGoesComesAgainForWhoIsInIt) {
  Put(1, 1);
  HBKey<15> index;
  index.Concat(kTable, KIndex, HBSerialKey<5>(1));
  HBPosition entries(&original, index);
  for (int i = 1; i <= 3; ++i) entries.PutSwapped(HBKey<2>(2 * i), std::uint32_t{1});
  HBPosition walk;
  ASSERT_TRUE(walk.GetAnchor(&*host, index));
  HBKey<10> next(KNull);
  struct {
    char const* name;
    std::function<void()> go;
    HBKey<2> next;
  } const kWays[] = {{"from the begin", [&] { walk.GetBegin(); }, HBKey<2>(2)},
                     {"from a gap", [&] { walk.Get(HBKey<2>(3)); }, HBKey<2>(4)},
                     {"on from there", [] {}, HBKey<2>(6)}};
  for (auto const& way : kWays) {
    Tell(1, kChanged);
    way.go();
    EXPECT_NE(walk.GetNext(next), HBPosition::kNoNode) << way.name;
    EXPECT_EQ(next, way.next) << way.name;
  }
}

// The host reads, and then somebody else changes it: what comes is old already.
TEST_F(HostedCopyTest, NewsOvertakeAnAnswer) {
  Put(1, 1);
  Put(2, 2);
  EXPECT_EQ(host->GetMasterRecList(kTable).GetCount(), 2);
  host->beforeAnswer = [&] {
    host->beforeAnswer = nullptr;
    std::thread([&] {
      Put(2, 22);
      Tell(2, kChanged);
    }).join();
  };
  EXPECT_EQ(Get(1), 1u);
  EXPECT_EQ(Get(2), 22u);

  HBPosition root(&original, KNull);
  root.PutSwapped(KFileReferences, std::uint32_t{1});
  host->beforeAnswer = [&] {
    host->beforeAnswer = nullptr;
    root.PutSwapped(KFileReferences, std::uint32_t{2});
    HostedCopy::AfterOwnWork([&] { host->copy.FollowSchema(); });  // along with the answer itself
  };
  std::uint32_t value = 0;
  HBPosition(&*host, KNull).GetSwapped(KFileReferences, value);
  EXPECT_TRUE(HBPosition(&*host, KNull).GetSwapped(KFileReferences, value));
  EXPECT_EQ(value, 2u);
}

// One thread has compared all with the host, and then another one follows what was told before.
TEST_F(HostedCopyTest, NewsThatAreFollowedLateBringBackNoDeletedRecord) {
  Put(1, 1);
  for (std::uint64_t const row : {2, 3}) {  // the list of records comes between
    Put(row, 1);
    std::uint64_t const number = host->copy.NoteTold();
    Delete(row);
    DBNotifyLists all;
    all.allChanged = true;
    host->copy.FollowRows(kTable, all, host->copy.NoteTold());
    EXPECT_EQ(host->GetMasterRecList(kTable).GetCount(), 1);
    DBNotifyLists late;
    late.Add(row, row, kCreated);
    host->copy.FollowRows(kTable, late, number);
    EXPECT_EQ(host->GetMasterRecList(kTable).GetCount(), 1) << row;
    host->copy.FollowOwn(kTable, {{row}, {row}, {}}, number);  // its maker has his answer only now
    EXPECT_EQ(host->GetMasterRecList(kTable).GetCount(), 1) << row;
  }
}

// Each of them would have to for the next one, without end.
TEST_F(HostedCopyTest, NobodyComparesTheListBecauseAnotherHasStoredSomething) {
  Put(1, 1);
  ASSERT_EQ(host->GetMasterRecList(kTable).GetCount(), 1);
  std::uint64_t const first = host->copy.NoteTold();
  DBNotifyLists news;
  news.allChanged = true;
  host->copy.FollowRows(kTable, news, host->copy.NoteTold());
  std::uint64_t const next = host->copy.NoteTold();  // begins before the first one has his answer
  Put(2, 2);
  int calls = host->calls;
  host->copy.FollowOwn(kTable, {{2}, {2}, {}}, first);
  EXPECT_EQ(host->calls, ++calls);
  Put(3, 3);
  host->copy.FollowOwn(kTable, {{3}, {3}, {}}, next);
  EXPECT_EQ(host->calls, calls);
  EXPECT_EQ(host->GetMasterRecList(kTable).GetCount(), 3);
}

// Who has kept something of the records hears that they may be others, also when the host is lost before he can tell which there are.
TEST_F(HostedCopyTest, WhatALostHostHasToldLastIsTold) {
  Put(1, 1);
  ASSERT_EQ(host->GetMasterRecList(kTable).GetCount(), 1);
  DBTableChanges::Reader const reader(host->GetTableChanges(kTable), 1);
  DBNotifyLists all;
  all.allChanged = true;
  host->lost = kErrorHostLost;
  host->copy.FollowRows(kTable, all);
  EXPECT_EQ(host->GetLossReason(), kErrorHostLost);
  EXPECT_TRUE(reader.HasNews());
}

// Records that come with the answer to something else are there for all, but not in the place of newer ones.
TEST_F(HostedCopyTest, TakesWhatComesAlong) {
  for (std::uint32_t row = 1; row <= 40; ++row) Put(row, row);
  EXPECT_EQ(host->GetMasterRecList(kTable).GetCount(), 40);
  EXPECT_EQ(Get(1), 1u);  // and those behind it
  HBKey<15> items;
  items.Concat(kTable, KItems);
  auto const read = [&](std::vector<std::uint64_t> const& rows) {
    auto come = std::make_unique<HBTempPosition>();
    for (std::uint64_t const row : rows)
      come->CopyFrom(HBPosition(&original, items), HBSerialKey<9>(row), 0, nullptr);
    return come;
  };
  std::uint64_t news = host->copy.CountNews(kTable);
  int calls = host->calls;
  host->copy.TakeRows(kTable, news, *read({30, 32}));
  EXPECT_EQ(Get(30), 30u);
  EXPECT_EQ(Get(32), 32u);
  EXPECT_EQ(host->calls, calls);
  Put(32, 132);
  Tell(32, kChanged);
  EXPECT_EQ(Get(32), 132u);

  // Somebody is told of a change before the answer is here that was written before it.
  auto const late = read({34, 36});
  news = host->copy.CountNews(kTable);
  Put(36, 136);
  Tell(36, kChanged);
  host->copy.TakeRows(kTable, news, *late);
  EXPECT_EQ(Get(36), 136u);

  // He may see more by now than when it was written.
  auto const less = read({27});
  less->Put(KKeptBack, nullptr, 0);
  news = host->copy.CountNews(kTable);
  host->copy.FollowRights();
  host->copy.TakeRows(kTable, news, *less);
  calls = host->calls;
  EXPECT_EQ(Get(27), 27u);
  EXPECT_EQ(host->calls, calls + 1);

  // What he has got since then is newer, too, even when he hasn't been told.
  auto const old = read({38, 40});
  news = host->copy.CountNews(kTable);
  Put(38, 138);
  EXPECT_EQ(Get(38), 138u);
  calls = host->calls;
  host->copy.TakeRows(kTable, news, *old);
  EXPECT_EQ(Get(38), 138u);
  EXPECT_EQ(Get(40), 40u);
  EXPECT_EQ(host->calls, calls);

  // Of one that isn't in the list there will be news.
  Put(41, 41);
  host->copy.TakeRows(kTable, news, *read({41}));
  EXPECT_EQ(Get(41), 0u);
}

// As fast as it comes: he gets it as it was when he asked, and doesn't keep it.
TEST_F(HostedCopyTest, OthersChangeARecordAllTheTime) {
  constexpr std::uint32_t kOften = 1000;
  Put(1, 0);
  HBKey<15> items;
  items.Concat(kTable, KItems);
  HBPosition records(&*host, items);
  std::uint32_t value = 0;
  host->beforeAnswer = [&] {
    if (value == kOften) return;
    std::thread([&] {
      Put(1, ++value);
      Tell(1, kChanged);
    }).join();
  };
  for (std::uint32_t const before : {0u, 1u, 2u}) {
    int const calls = host->calls;
    std::string nodes;
    ASSERT_TRUE(records.ReadTree(HBSerialKey<9>(1), nodes, SIZE_MAX));
    EXPECT_LE(host->calls - calls, 2) << "and the list of records";
    ASSERT_GE(nodes.size(), 4u);
    EXPECT_EQ(HNode(reinterpret_cast<unsigned char const*>(nodes.data())).Data()[3], before);
  }
}

// Each commit changes it, and there is one whenever it comes. Whoever wants it can do without, and knows that it isn't missing.
TEST_F(HostedCopyTest, OthersCommitFasterThanAnIndexComes) {
  constexpr int kOften = 1000;
  Put(1, 1);
  HBKey<15> index;
  index.Concat(kTable, KIndex, HBSerialKey<5>(1));
  HBPosition(&original, KNull).PutSwapped(index, std::uint32_t{1});
  auto const tell = [&] { Tell(1, kChanged); };
  for (bool const comesAlong : {true, false}) {
    tell();
    int left = kOften;
    host->beforeAnswer = [&] {
      if (left == 0) return;
      --left;
      comesAlong ? HostedCopy::AfterOwnWork(tell) : std::thread(tell).join();
    };
    std::uint64_t const drops = DBIndexTree::GetDropCount();
    EXPECT_FALSE(HBPosition(&*host, KNull).NodeExists(index));
    EXPECT_NE(DBIndexTree::GetDropCount(), drops);
    EXPECT_GT(left, kOften - 10);
    left = 0;
    EXPECT_TRUE(HBPosition(&*host, KNull).NodeExists(index)) << "when they have stopped";
  }
}

// Nobody has told what happened while the host was lost.
TEST_F(HostedCopyTest, WhatIsStillRightStaysWhenTheHostIsBack) {
  constexpr std::uint64_t kRows = 500;
  for (std::uint64_t row = 1; row <= kRows; ++row) Put(row, static_cast<std::uint32_t>(row));
  for (std::uint64_t row = 1; row <= kRows; ++row) ASSERT_EQ(Get(row), row);
  ASSERT_TRUE(host->GetMasterRecList(kTable).IsSet(HBSerialKey<9>(200)));
  Put(100, 1);
  Delete(200);
  Put(kRows + 1, 2);
  ASSERT_EQ(host->copy.CompareWithHost(), 0);
  int const calls = host->calls;
  for (std::uint64_t row = 1; row <= kRows; ++row) {
    ASSERT_TRUE(row == 100 || row == 200 || Get(row) == row) << row;
  }
  EXPECT_EQ(host->calls, calls);
  EXPECT_EQ(Get(100), 1u);
  EXPECT_EQ(Get(200), 0u);
  EXPECT_EQ(Get(kRows + 1), 2u);
  EXPECT_FALSE(host->GetMasterRecList(kTable).IsSet(HBSerialKey<9>(200)));
  EXPECT_TRUE(host->GetMasterRecList(kTable).IsSet(HBSerialKey<9>(kRows + 1)));
}

// It is lost again before all is compared.
TEST_F(HostedCopyTest, NewRecordsComeWhenTheHostIsBackAtLast) {
  for (std::uint32_t row = 1; row <= 3; ++row) Put(row, row);
  HBKey<10> items;
  items.Concat(kTable, KItems);
  host->copy.SupplyRows(items, 1, SIZE_MAX);
  Put(4, 4);
  host->lostComparing = kErrorHostLost;
  ASSERT_EQ(host->copy.CompareWithHost(), kErrorHostLost);
  host->lostComparing = 0;
  ASSERT_EQ(host->copy.CompareWithHost(), 0);
  EXPECT_EQ(Get(4), 4u);
}

// A kill has taken back what a host had told last, and somebody follows that when the next one is there already.
TEST_F(HostedCopyTest, WhatAFormerHostHasToldHidesNothing) {
  for (std::uint32_t row = 1; row <= 3; ++row) Put(row, row);
  EXPECT_EQ(Get(2), 2u);
  ASSERT_EQ(host->GetMasterRecList(kTable).GetCount(), 3);
  DBNotifyLists news;
  news.Add(2, 2, kDeleted);
  news.Add(4, 4, kCreated);
  std::uint64_t const number = host->copy.NoteTold();
  ASSERT_EQ(host->copy.CompareWithHost(false), 0);
  host->copy.FollowRows(kTable, news, number);
  host->copy.FollowOwn(kTable, {{2, 4}, {4}, {2}}, number);
  EXPECT_EQ(Get(2), 2u);
  EXPECT_EQ(host->GetMasterRecList(kTable).GetCount(), 3);
  Delete(2);
  host->copy.FollowRows(kTable, news, host->copy.NoteTold());
  EXPECT_EQ(Get(2), 0u);
}

// More have gone than are told of one by one.
TEST_F(HostedCopyTest, WhatLiesBetweenManyThatWentIsThere) {
  constexpr std::uint64_t kRows = 2 * DBRowRanges::kMostRanges + 200;
  for (std::uint64_t row = 1; row <= kRows; ++row) original.GetMasterRecList(kTable).Add(HBSerialKey<9>(row));
  Put(kRows, 7);
  ASSERT_EQ(host->GetMasterRecList(kTable).GetCount(), kRows);
  for (std::uint64_t row = 1; row < kRows; row += 2)
    original.GetMasterRecList(kTable).Remove(HBSerialKey<9>(row));
  Put(kRows, 8);
  ASSERT_EQ(host->copy.CompareWithHost(), 0);
  EXPECT_EQ(host->GetMasterRecList(kTable).GetCount(), kRows / 2);
  EXPECT_EQ(Get(kRows), 8u);
}

TEST_F(HostedCopyTest, WhatCanNotComeIsNotMissing) {
  Put(1, 1);
  host->lost = kErrorHostLost;
  EXPECT_EQ(Get(1), 0u);
  EXPECT_FALSE(host->IsOpen());
  EXPECT_EQ(host->GetLossReason(), kErrorHostLost);
}

// Who has asked the lost one follows news before he goes on, and others have found the next host by then.
TEST_F(HostedCopyTest, WhatALostHostCouldNotGiveComesFromTheNextOne) {
  HBPosition(&original, KNull).PutSwapped(KFileReferences, std::uint32_t{7});
  for (std::uint32_t row = 1; row <= 3; ++row) Put(row, row);
  HBKey<15> items;
  items.Concat(kTable, KItems);
  std::pair<char const*, std::function<bool()>> const questions[] = {
      {"place", [&] { return HBPosition(&*host, KNull).NodeExists(KFileReferences); }},
      {"list", [&] { return host->GetMasterRecList(kTable).GetCount() == 3; }},
      {"record", [&] { return Get(2) == 2; }},
      {"whole record",
       [&] {
         std::string nodes;
         return HBPosition(&*host, items).ReadTree(HBSerialKey<9>(2), nodes, SIZE_MAX);
       }},
      {"all records", [&] {
         HBPosition records(&*host, items);
         HBKey<255> row;
         int count = 0;
         while (records.GetNext(row) != HBPosition::kNoNode) ++count;
         return count == 3;
       }}};
  for (auto const& [name, isThere] : questions) {
    Tell(2, kChanged);
    host->lost = kErrorHostLost;
    host->beforeAnswer = [&] {
      host->beforeAnswer = nullptr;
      HostedCopy::AfterOwnWork([&] {
        host->lost = 0;
        EXPECT_EQ(host->copy.CompareWithHost(), 0);
        host->SetLossReason(0);
      });
    };
    EXPECT_TRUE(isThere()) << name;
    EXPECT_TRUE(host->IsOpen() && !host->beforeAnswer) << name;
  }
}

// What comes lies in the engine's temporary file until it has its place, and a full disk closes that.
TEST_F(HostedCopyTest, WhatAFullDiskHasTakenIsNotMissing) {
  constexpr std::uint32_t kRows = 1200;
  constexpr int kMostAnswers = 5;
  auto const edit = [&](std::uint32_t edits) {
    HBPosition(&original, KNull).PutSwapped(KFileReferences, edits);
    Put(kRows, edits);
  };
  auto const hasAll = [&](std::uint32_t edits) {
    std::uint32_t value = 0;
    HBPosition(&*host, KNull).GetSwapped(KFileReferences, value);
    return value == edits && host->GetMasterRecList(kTable).GetCount() == kRows && Get(kRows) == edits;
  };
  for (std::uint32_t row = 1; row < kRows; ++row) Put(row, 1);
  auto const beginAnew = [&] {
    host.reset();
    static_cast<void>(File(engine.GetPath("Copy.jkd12")).Delete());
    host.emplace(engine, original);
  };
  int left = 0;  // answers until the disk is full
  auto const fillDisk = [&] {
    if (--left == 0) HBEngine::sEngine->GetGlobalTempFile()->ForceClose(kErrorDiskFull);
  };
  for (int last = 1; last <= kMostAnswers; ++last) {
    SCOPED_TRACE(last);
    edit(1);
    beginAnew();
    host->beforeAnswer = fillDisk;
    left = last;
    EXPECT_TRUE(hasAll(1) || !host->IsOpen());
    beginAnew();
    EXPECT_TRUE(hasAll(1));
    edit(2);
    host->beforeAnswer = fillDisk;
    left = last;
    EXPECT_TRUE(host->copy.CompareWithHost() == 0 || host->copy.CompareWithHost() == 0);
    EXPECT_TRUE(hasAll(2));
  }
}

// Nobody would follow what the host tells of those that have their place by then.
TEST_F(HostedCopyTest, WhatAFullDiskHasLeftOfAnAnswerGoes) {
  for (std::uint32_t row = 1; row <= 20; ++row) Put(row, 1);
  FullDisk disk(30);
  host->aside = &disk;
  host->many = 2;
  EXPECT_EQ(Get(1), 0u);
  EXPECT_FALSE(host->IsOpen());
  host->aside = nullptr;
  for (std::uint32_t row = 1; row <= 20; ++row) Put(row, 2);
  host->SetLossReason(0);
  ASSERT_EQ(host->copy.CompareWithHost(), 0);
  for (std::uint32_t row = 1; row <= 20; ++row) EXPECT_EQ(Get(row), 2u) << row;
}

// An editor has locked at the host what another thread is asking for, and waits until nothing is on its way.
TEST(HostedCopyThreadsTest, WhoeverAsksInVainLetsTheEditorGoFirst) {
  struct Fixture : HostedCopyTest {
    void TestBody() override {}
  } files;
  Host& host = *files.host;
  HBPosition(&files.original, KNull).PutSwapped(KFileReferences, std::uint32_t{7});
  host.isLocked = true;
  std::uint32_t value = 0;
  std::jthread reader([&] { HBPosition(&host, KNull).GetSwapped(KFileReferences, value); });
  while (host.calls == 0) std::this_thread::yield();
  host.copy.BeginEdit();
  host.isLocked = false;
  host.copy.EndEdit();
  reader.join();
  EXPECT_EQ(value, 7u);
  EXPECT_EQ(host.GetLossReason(), 0);
}

// Somebody edits definitions at the host without a pause: there is always a thread that has been told of it.
TEST(HostedCopyThreadsTest, WhoeverReadsGetsHisTurnBetweenEdits) {
  constexpr std::uint32_t kRows = 20;
  struct Fixture : HostedCopyTest {
    void TestBody() override {}
  } files;
  for (std::uint32_t row = 1; row <= kRows; ++row) files.Put(row, row);
  ASSERT_EQ(files.host->GetMasterRecList(kTable).GetCount(), kRows);
  std::atomic<bool> isDone{false};
  std::vector<std::jthread> followers;
  for (int i = 0; i < 3; ++i) {
    followers.emplace_back([&] {
      while (!isDone) files.host->copy.FollowSchema();
    });
  }
  for (std::uint32_t row = 1; row <= kRows; ++row) {
    files.Tell(row, kChanged);
    EXPECT_EQ(files.Get(row), row);
  }
  isDone = true;
}

// A guest has put a new definition into its place there, and his machine sleeps.
TEST_F(HostedCopyTest, WhatIsLockedForLongComesAsItWas) {
  HBPosition(&original, KNull).PutSwapped(KFileReferences, std::uint32_t{7});
  host->isLocked = true;
  std::uint32_t value = 0;
  HBPosition(&*host, KNull).GetSwapped(KFileReferences, value);
  EXPECT_EQ(value, 7u);
  EXPECT_EQ(host->GetLossReason(), 0);
}

// Readers, somebody who edits catalogs, and a host at which others commit all the time.
TEST(HostedCopyThreadsTest, NobodyReadsHalfOfAnythingOrWaitsForEver) {
  constexpr std::uint32_t kRows = 300;
  constexpr std::uint32_t kRounds = 40;
  struct Fixture : HostedCopyTest {
    void TestBody() override {}
  } files;
  for (std::uint32_t row = 1; row <= kRows; ++row) files.Put(row, kRows);
  // Whoever reads records within an edit has the file, and nobody may have their list and wait for that.
  ASSERT_EQ(files.host->GetMasterRecList(kTable).GetCount(), kRows);
  std::atomic<std::uint32_t> told{kRows};
  std::atomic<bool> isDone{false};
  std::vector<std::jthread> readers;
  for (int i = 0; i < 3; ++i) {
    readers.emplace_back([&, i] {
      for (std::uint32_t row = 1 + 90 * i; !isDone; row = row % kRows + 1) {
        std::uint32_t const least = told;
        std::uint32_t const value = files.Get(row);
        if (value < least) {
          ADD_FAILURE() << "row " << row << " has " << value << " after " << least;
          return;
        }
      }
    });
  }
  std::jthread copier([&] {  // who has two files locked, and can't wait for what has gone again
    HBKey<30> record = files.PathOf(7);
    record.TruncateLast();
    while (!isDone) {
      std::uint32_t const least = told;
      std::uint32_t value = 0;
      HBTempPosition copied;
      copied.CopyFrom(HBPosition(&*files.host, KNull), record, 0, nullptr);
      copied.GetSwapped(files.PathOf(7), value);
      if (value < least) return ADD_FAILURE() << "a copy has " << value << " after " << least, void();
    }
  });
  std::jthread editor([&] {
    while (!isDone) {
      DBFile::SchemaChange const change(&*files.host);
      HBPosition(&*files.host, KNull).NodeExists(KValueLists);
      files.Get(7);
    }
  });
  for (std::uint32_t round = 1; round <= kRounds; ++round) {
    for (std::uint32_t row = 1; row <= kRows; ++row) {
      files.Put(row, kRows + round);
      files.Tell(row, kChanged);
    }
    files.host->copy.FollowSchema();
    told = kRows + round;
  }
  isDone = true;
}

}  // namespace
}  // namespace Velmar
