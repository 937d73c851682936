#include <gtest/gtest.h>

#include "LockSessions.h"
#include "vaultine/locks/DBGuestLockCount.h"
#include "vaultine/locks/DBLockError.h"

namespace Velmar {
namespace {

using DBLockMgrTest = LockTestBase;

TEST_F(DBLockMgrTest, GrantsWhatMayStandTogether) {
  struct {
    DBLockPathPtr heldAt;
    DBLockType held;
    DBLockPathPtr wantedAt;
    DBLockType wanted;
    bool granted;
  } const cases[] = {
      {Record(7), kDBLockW, Record(7), kDBLockW, false},
      {Record(7), kDBLockW, Record(7), kDBLockR, true},
      {Record(7), kDBLockR, Record(7), kDBLockW, true},
      {Record(7), kDBLockR, Record(7), kDBLockX, false},
      {Record(7), kDBLockW, Record(8), kDBLockW, true},
      {Record(7), kDBLockX, Record(7, 0x82), kDBLockX, true},
      {Record(7), kDBLockX, Record(7, 0x81, 2), kDBLockX, true},
      {Record(7), kDBLockN, Record(7), kDBLockX, true},
      // Above a record that is being written.
      {Record(7), kDBLockW, Table(), kDBLockX, false},
      {Record(7), kDBLockW, Table(), kDBLockW, false},
      {Record(7), kDBLockW, Table(), kDBLockR, true},
      {Record(7), kDBLockW, File(), kDBLockX, false},
      {Record(7), kDBLockW, File(2), kDBLockX, true},
      {Record(7), kDBLockW, Table(0x82), kDBLockX, true},
      {Record(7), kDBLockR, Table(), kDBLockW, true},
      {Record(7), kDBLockX, Table(), kDBLockR, false},
      // Below a table or file that is locked.
      {Table(), kDBLockR, Record(7), kDBLockW, false},
      {Table(), kDBLockR, Record(7), kDBLockR, true},
      {Table(), kDBLockW, Record(7), kDBLockR, true},
      {Table(), kDBLockX, Record(7), kDBLockR, false},
      {Table(), kDBLockX, Record(7, 0x82), kDBLockW, true},
      {File(), kDBLockX, Record(7), kDBLockR, false},
      {File(), kDBLockRR, Record(7), kDBLockW, false},
      {Record(7), kDBLockW, File(), kDBLockRR, true},
      {File(), kDBLockRR, File(), kDBLockRR, false},
      // Below a record.
      {Field(7, 3), kDBLockW, Record(7), kDBLockW, false},
      {Field(7, 3), kDBLockW, Field(7, 4), kDBLockW, true},
      {Field(7, 3), kDBLockX, Table(), kDBLockR, false},
      {Record(7), kDBLockX, Field(7, 3), kDBLockR, false},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(testing::Message() << DBLockTypeName(c.held) << " at depth " << c.heldAt->Depth()
                                    << ", then " << DBLockTypeName(c.wanted) << " at depth "
                                    << c.wantedAt->Depth());
    ASSERT_EQ(Lock(anna, c.heldAt, c.held), 0);
    EXPECT_EQ(Lock(ben, c.wantedAt, c.wanted), c.granted ? 0 : 8003);
    locks.KillAllLocks();
    ExpectNothingLeft(File(1));
    ExpectNothingLeft(File(2));
  }
}

TEST_F(DBLockMgrTest, WhoseTurnItIsKeepsItWhileHeChangesSomething) {
  ASSERT_EQ(Lock(anna, Record(7), kDBLockRR), 0);
  for (DBLockType const type : {kDBLockR, kDBLockW, kDBLockX}) {
    ASSERT_EQ(Lock(anna, Record(7), type), 0);
    EXPECT_EQ(Lock(ben, Record(7), kDBLockRR), 8003) << DBLockTypeName(type);
    ASSERT_EQ(Unlock(anna, Record(7), type), 0);
  }
  EXPECT_EQ(Lock(ben, Record(7), kDBLockRR), 8003);
  ASSERT_EQ(Unlock(anna, Record(7), kDBLockRR), 0);
  EXPECT_EQ(Lock(ben, Record(7), kDBLockRR), 0);
}

TEST_F(DBLockMgrTest, NamesThoseWhoHoldALock) {
  DBLockUser const annasOther(1, 5, nullptr);
  ASSERT_EQ(Lock(ben, Record(7), kDBLockR), 0);
  ASSERT_EQ(Lock(annasOther, Record(7), kDBLockR), 0);

  DBLockError conflict(0);
  EXPECT_FALSE(conflict.Retrieve(DBError(8003)));
  DBError const error = locks.Lock(kDBLockX, anna, Record(7), 0, nullptr);
  ASSERT_TRUE(conflict.Retrieve(error));
  EXPECT_EQ(conflict.GetCode(), 8003);
  EXPECT_TRUE(conflict.IsSelfConflict());
  EXPECT_EQ(*conflict.GetLock().GetPath(), *Record(7));
  EXPECT_EQ(conflict.GetLock().Type(), kDBLockX);
  EXPECT_FALSE(DBLockMgr::IsTableLock(conflict));
  unistring names;
  EXPECT_EQ(conflict.GetConflictNameStringElide(names, 100), 2u);
  EXPECT_EQ(names, u"user 1 (account); user 2 (account)");
  EXPECT_EQ(conflict.GetConflictNameStringElide(names, 8), 2u);
  EXPECT_EQ(names, u"user 1 \u2026");

  // Those who hold records below a table hold it against others too, each named once.
  ASSERT_EQ(Lock(ben, Record(8), kDBLockW), 0);
  ASSERT_EQ(Lock(ben, Record(9), kDBLockW), 0);
  HBKey<31> items;
  items.Concat(Table()->GetKey(), KItems);
  DBLockPathPtr const records = DBLock::MakePath(1, items, 0);
  ASSERT_TRUE(conflict.Retrieve(locks.Lock(kDBLockW, cleo, records, 0, nullptr)));
  EXPECT_EQ(conflict.GetUserNameList(), u"user 2 (account)");
  EXPECT_FALSE(conflict.IsSelfConflict());
  EXPECT_TRUE(DBLockMgr::IsTableLock(conflict));
}

TEST_F(DBLockMgrTest, ReleasesWhatWasTakenAndNothingElse) {
  ASSERT_EQ(Lock(anna, Record(7), kDBLockW), 0);
  EXPECT_EQ(Unlock(anna, Record(8), kDBLockW), 8000);
  EXPECT_EQ(Unlock(ben, Record(7), kDBLockW), 8000);
  EXPECT_EQ(Lock(ben, Table(), kDBLockX), 8003) << "the record is still held";

  // A second request needs a second release.
  ASSERT_EQ(Lock(anna, Record(7), kDBLockW), 0);
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockW), 0);
  EXPECT_EQ(Lock(ben, Record(7), kDBLockW), 8003);
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockAny), 0);
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockAny), 8000);
  ExpectNothingLeft(File());

  // A refused request leaves nothing on the levels above, wherever it failed.
  ASSERT_EQ(Lock(anna, Field(7, 3), kDBLockX), 0);
  EXPECT_EQ(Lock(ben, Field(7, 3), kDBLockX), 8003);
  EXPECT_EQ(Lock(ben, Record(7), kDBLockW), 8003);
  EXPECT_EQ(Unlock(anna, Field(7, 3), kDBLockX), 0);
  ExpectNothingLeft(File());
}

TEST_F(DBLockMgrTest, UpgradesAHeldLock) {
  DBLock* lock = nullptr;
  ASSERT_EQ(locks.Lock(lock, kDBLockW, anna, Record(7), 0, nullptr).GetCode(), 0);
  std::unique_ptr<DBLock> const held(lock);
  EXPECT_EQ(held->Upgrade(kDBLockIW, 0).GetCode(), 8006);
  EXPECT_EQ(held->Upgrade(kDBLockRR, 0).GetCode(), 8006);
  ASSERT_EQ(Lock(ben, Record(7), kDBLockR), 0);
  EXPECT_EQ(held->Upgrade(kDBLockX, 0).GetCode(), 8003);
  EXPECT_EQ(held->Type(), kDBLockW);
  ASSERT_EQ(Unlock(ben, Record(7), kDBLockR), 0);
  EXPECT_EQ(held->Upgrade(kDBLockX, 0).GetCode(), 0);
  EXPECT_EQ(held->Type(), kDBLockX);
  EXPECT_EQ(Lock(ben, Record(7), kDBLockR), 8003);
  EXPECT_EQ(held->Unlock(0).GetCode(), 0);
  ExpectNothingLeft(File());
}

TEST_F(DBLockMgrTest, DropsTheLocksOfOneUser) {
  DBLockUser const annasOther(1, 5, nullptr);
  ASSERT_EQ(Lock(anna, Record(7), kDBLockW), 0);
  ASSERT_EQ(Lock(anna, Record(7), kDBLockW), 0);
  ASSERT_EQ(Lock(anna, Record(7, 0x81, 2), kDBLockW), 0);
  ASSERT_EQ(Lock(annasOther, Record(8), kDBLockW), 0);
  ASSERT_EQ(Lock(ben, Record(9), kDBLockW), 0);

  locks.KillAllLocks(anna, 1, false);
  EXPECT_EQ(Lock(cleo, Record(7), kDBLockW), 0);
  EXPECT_EQ(Lock(cleo, Record(8), kDBLockW), 8003);
  EXPECT_EQ(Lock(cleo, Record(7, 0x81, 2), kDBLockW), 8003);
  locks.KillAllLocks(anna, 0, true);
  EXPECT_EQ(Lock(cleo, Record(8), kDBLockW), 0);
  EXPECT_EQ(Lock(cleo, Record(9), kDBLockW), 8003);
  ExpectNothingLeft(File(2));
}

TEST_F(DBLockMgrTest, TellsOfChangesAndConflicts) {
  using Messages = std::vector<TestSessions::Message>;
  DBMesgAddr const toAnna(1, nullptr), toBen(2, nullptr), toCleo(3, nullptr);
  DBLock *ofAnna, *ofBen, *ofCleo;
  DBLockPathPtr const file = DBLock::MakePath(1, KNull, 11);  // as Anna's side knows it
  ASSERT_EQ(locks.RequestNotification(ofAnna, anna, file, toAnna, 0xFF).GetCode(), 0);
  ASSERT_EQ(locks.RequestNotification(ofBen, ben, Record(7), toBen, 0xFFFFFFFF).GetCode(), 0);
  ASSERT_EQ(locks.RequestNotification(ofCleo, cleo, Field(7, 3), toCleo, 0xFFFFFFFF).GetCode(), 0);
  std::unique_ptr<DBLock> const keep[] = {std::unique_ptr<DBLock>(ofAnna), std::unique_ptr<DBLock>(ofBen),
                                          std::unique_ptr<DBLock>(ofCleo)};

  locks.LocalNotify(Record(7), 2, {}, DBMesgAddr::sNoAddress);
  EXPECT_EQ(sessions.Take(), (Messages{{2, 2, 0}, {1, 2, 11}})) << "the path and all above, nobody below";
  locks.LocalNotify(Record(7), 0x100, {}, toBen);
  EXPECT_EQ(sessions.Take(), Messages{}) << "one masks the code, the other sent it";

  ASSERT_EQ(Lock(cleo, Record(8), kDBLockW), 0);
  EXPECT_EQ(locks.Unlock(cleo, Record(8), kDBLockW, 3, toCleo).GetCode(), 0);
  EXPECT_EQ(sessions.Take(), (Messages{{1, 3, 11}}));
  EXPECT_EQ(Unlock(anna, file, kDBLockN), 0);
  locks.LocalNotify(Record(8), 2, {}, DBMesgAddr::sNoAddress);
  EXPECT_EQ(sessions.Take(), Messages{});

  ASSERT_EQ(Lock(ben, Record(7), kDBLockW), 0);
  ASSERT_EQ(Lock(cleo, Record(8), kDBLockW), 0);
  EXPECT_EQ(locks.NotifyOfConflict(DBLock(anna, Record(7), kDBLockW), 16, {}).GetCode(), 0);
  EXPECT_EQ(sessions.Take(), (Messages{{2, 0x810, 1}}));

  // What goes with a message: a key, or the package of what concerns the whole file.
  ASSERT_EQ(locks.RequestNotification(ofAnna, anna, file, toAnna, 0xFF).GetCode(), 0);
  std::unique_ptr<DBLock> const again(ofAnna);
  locks.LocalNotify(File(), 2, {}, DBMesgAddr::sNoAddress);
  HBKey<255> key(0x55);
  EXPECT_TRUE(sessions.lastMesg.GetMesgKey(key));
  EXPECT_EQ(key, File()->GetKey());
  locks.LocalNotify(File(), 96, {u"Host", u"Closing", 30}, DBMesgAddr::sNoAddress);
  std::int32_t value = 0;
  unistring text1, text2;
  sessions.lastMesg.Reset();
  EXPECT_TRUE(sessions.lastMesg.Pop(value) && sessions.lastMesg.Pop(text1) && sessions.lastMesg.Pop(text2));
  EXPECT_EQ(value, 30);
  EXPECT_EQ(text1, u"Host");
  EXPECT_EQ(text2, u"Closing");
}

TEST_F(DBLockMgrTest, AnswersUsersWithoutAPlaceForLocks) {
  DBLockUser const nowhere(1, 1, nullptr, false);
  EXPECT_EQ(Lock(anna, DBLock::MakePath(0, Record(7)->GetKey(), 0), kDBLockW), 100);
  EXPECT_EQ(Lock(nowhere, Record(7), kDBLockW), 0);
  EXPECT_EQ(Lock(ben, Record(7), kDBLockW), 0) << "that user holds nothing";
  EXPECT_EQ(Lock(anna, Record(9), kDBLockTypes), 14) << "there is no such lock";

  RCConnection connection;
  DBLockUser const guest(1, 1, &connection);
  EXPECT_EQ(Lock(guest, Record(7), kDBLockW), 20603);
  connection.connected = false;
  EXPECT_EQ(Lock(guest, Record(7), kDBLockW), 20603);
  locks.SetQuitting();
  EXPECT_EQ(Lock(anna, Record(8), kDBLockW), 8002);

  DBLockMgr::sNextTransactionId = 0xFFFFFFFF;
  EXPECT_EQ(DBLockMgr::NextTransactionId(), 1u);
}

// A path holds 31 bytes of a key: what lies deeper is locked with the node above it.
TEST_F(DBLockMgrTest, LocksTheNodeAboveAPathThatIsTooLong) {
  HBKey<200> key(Record(7)->GetKey());
  for (int i = 0; i < 5; ++i) key.Append(reinterpret_cast<unsigned char const*>("sub-key"), 7);
  DBLockPathPtr const path = DBLock::MakePath(1, key, 0);
  EXPECT_TRUE(path->GetKey().IsValid());
  EXPECT_EQ(path->Depth(), 7);
  ASSERT_EQ(Lock(anna, path, kDBLockX), 0);
  EXPECT_EQ(Lock(ben, path, kDBLockR), 8003);
  EXPECT_EQ(Unlock(anna, path, kDBLockX), 0);
  ExpectNothingLeft(File());
}

// Who adds records asks for no more than an intent on their list.
TEST_F(DBLockMgrTest, IntentsAreLocksOfTheirOwn) {
  HBKey<31> items;
  items.Concat(Table()->GetKey(), KItems);
  DBLockPathPtr const records = DBLock::MakePath(1, items, 0);
  ASSERT_EQ(Lock(anna, Record(7), kDBLockX), 0);
  EXPECT_EQ(Unlock(anna, records, kDBLockIX), 8000) << "that of her record";
  for (DBLockUser const& user : {anna, anna, ben}) ASSERT_EQ(Lock(user, records, kDBLockIX), 0);
  EXPECT_EQ(locks.FindLock(ben, records, kDBLockAny), kDBLockIX);
  EXPECT_EQ(Lock(cleo, records, kDBLockR), 8003);
  EXPECT_EQ(Lock(cleo, Table(), kDBLockW), 8003);
  EXPECT_EQ(Unlock(anna, records, kDBLockIX), 0);
  EXPECT_EQ(Unlock(anna, records, kDBLockAny), 0);
  EXPECT_EQ(Unlock(anna, records, kDBLockIX), 8000);
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockX), 0);
  EXPECT_EQ(Lock(cleo, Table(), kDBLockW), 8003) << "ben still adds some";
  locks.KillAllLocks(ben, 1, true);
  EXPECT_EQ(Lock(cleo, Table(), kDBLockW), 0);
  EXPECT_EQ(Lock(ben, records, kDBLockIX), 8003);
  EXPECT_EQ(Unlock(cleo, Table(), kDBLockW), 0);
  ExpectNothingLeft(File());
}

TEST_F(DBLockMgrTest, KeepsOneLockAmongVeryMany) {
  constexpr std::uint64_t kLocks = 300000;
  for (std::uint64_t i = 1; i <= kLocks; ++i) ASSERT_EQ(Lock(anna, Record(i * 7), kDBLockW), 0);
  for (std::uint64_t i = 1; i <= kLocks; i += 1000) {
    EXPECT_EQ(Lock(ben, Record(i * 7), kDBLockW), 8003);
    EXPECT_EQ(Lock(ben, Record(i * 7 + 1), kDBLockW), 0);
  }
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockW), 0);
  EXPECT_EQ(Lock(ben, Record(7), kDBLockW), 0);
  locks.KillAllLocks(ben, 1, true);
  EXPECT_EQ(Lock(ben, Record(14), kDBLockW), 8003);
  locks.KillAllLocks(anna, 1, true);
  ExpectNothingLeft(File());
}

// Whoever wants all of the room, whatever he fills it with: others still find some.
TEST_F(DBLockMgrTest, LeavesRoomForOtherGuests) {
  struct Limit {
    ~Limit() { DBGuestLockCount::sMostLocks = former; }
    std::uint64_t const former = DBGuestLockCount::sMostLocks.exchange(300);
  } const limit;
  struct alignas(64) Line : RCConnection {
  } lines[3];
  auto const fill = [&](Line& line) {
    std::uint32_t count = 0;
    for (DBLockUser const first(1, 1, &line, true); DBGuestLockCount::HasRoom(first) && count < 1000;
         ++count) {
      DBLockUser const guest(1 + count % 2, count % 7, &line, true);
      DBLockType const type = count % 3 == 0 ? kDBLockN : kDBLockW;
      EXPECT_EQ(locks.LocalLock(type, kDBLockNone, guest, Record(1000 * (&line - lines) + count), nullptr, 0),
                0);
    }
    return count;
  };
  EXPECT_EQ(fill(lines[0]), 200u);
  EXPECT_EQ(fill(lines[1]), 67u);
  EXPECT_EQ(fill(lines[2]), 22u);
  EXPECT_FALSE(DBGuestLockCount::HasRoom({1, 9, &lines[0], true}));
  locks.LocalKillAllLocks({1, 0, &lines[0], true}, 1, true);
  EXPECT_TRUE(DBGuestLockCount::HasRoom({1, 9, &lines[0], true}));
  locks.KillAllLocks();

  // Nothing is forgotten, whichever way a lock goes.
  DBGuestLockCount::sMostLocks = 1;
  DBLockUser const guest(1, 1, &lines[0], true);
  EXPECT_EQ(Lock(ben, Record(7), kDBLockR), 0);
  EXPECT_EQ(locks.LocalLock(kDBLockX, kDBLockNone, guest, Record(7), nullptr, 0), 8003);
  EXPECT_EQ(locks.LocalLock(kDBLockW, kDBLockNone, guest, Table(), nullptr, 0), 0);
  EXPECT_FALSE(DBGuestLockCount::HasRoom(guest));
  EXPECT_EQ(locks.LocalUnlock(guest, Table(), kDBLockW, nullptr), 0);
  EXPECT_TRUE(DBGuestLockCount::HasRoom(guest));

  // Whole tables cost everybody more than memory.
  DBGuestLockCount::sMostLocks = 1 << 30;
  std::uint64_t table = 0;
  while (DBGuestLockCount::HasRoom(guest) && table < 100'000) {
    DBLockUser const each(1, static_cast<std::uint32_t>(table / 50), &lines[0], true);
    EXPECT_EQ(locks.LocalLock(kDBLockIR, kDBLockNone, each, Table(++table), nullptr, 0), 0);
  }
  EXPECT_LT(table, 100'000u);
  locks.KillAllLocks();  // before the lines that they name
}

}  // namespace
}  // namespace Velmar
