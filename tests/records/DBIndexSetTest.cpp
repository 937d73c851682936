/*
 * Builds indexes over the fields of a small file of orders and compares each walk through them
 * with a written-out string of row keys. A DBIndexSet is made for one field, AddFlavor or IndexAll
 * fills it, and a DBIndexCursor or a DBHistogram then reads what it holds. Rows are numbered from
 * 1 in the order they are added, and the expected strings count on that, so an order added earlier
 * in a test shifts them. Later tests put a second session, threads, a queue group or a held lock
 * beside the builder to see who waits for whom. The last two sort a DBResultSet and walk it by
 * groups or after changes.
 */
#include "DBIndexSet.h"

#include <atomic>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <thread>

#include "../guests/NotForGuests.h"
#include "../support/WaitFor.h"
#include "DBHistogram.h"
#include "DBIndexCursor.h"
#include "DBIndexDispatchQueueGroup.h"
#include "DBMetaTree.h"
#include "DBSortTree.h"
#include "DBTaskKind.h"
#include "Shop.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {
namespace {

class DBIndexSetTest : public Shop {
protected:
  // The field's key is looked up by name through a cursor on the table. Create returns a set even
  // where the field has no index yet and reports that through error, so a caller who passes none
  // goes on with the set and adds the index himself.
  std::shared_ptr<DBIndexSet> SetOf(char16_t const* field, DBError* error = nullptr) {
    return DBIndexSet::Create(*file, orders,
                              HBSerialKey<5>(FieldOf(DBRecordCursor(*file, orders), field).GetKey()), error);
  }
  // "3 1 4": the rows in the order of the walk, which ends beyond the set and doesn't begin anew from there.
  static std::string Walk(DBCursor& cursor, bool forward) {
    std::string rows;
    forward ? cursor.GetBegin() : cursor.GetEnd();
    // A row comes once for each of its entries, so the string can hold more numbers than the table
    // has rows.
    while (forward ? cursor.GetNext() : cursor.GetPrev())
      rows += (rows.empty() ? "" : " ") + std::to_string(cursor.GetRowKey().GetValue());
    EXPECT_FALSE(forward ? cursor.GetNext() : cursor.GetPrev());
    return rows;
  }
  // The field is committed to its catalog first, and the commit of the schema then saves the
  // whole. An ASSERT that fails here leaves only this helper, and the calling test runs on.
  void SetType(char16_t const* name, DBDataType type) {
    DBSchema schema(*file);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    DBField field(catalog, catalog.GetKeyByName(name));
    ASSERT_EQ(field.Open(), 0);
    field.SetDataType(type);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // A set takes flavors as bits, so they can be joined with |, while the tree's own calls, such as
  // GetEntryKeyOffset, take the plain DBIndexTree::kByValue.
  static constexpr std::uint32_t kByValue = DBIndexTree::GetOption(DBIndexTree::kByValue);
  static constexpr std::uint32_t kByWord = DBIndexTree::GetOption(DBIndexTree::kByWord);
};

TEST_F(DBIndexSetTest, WalksRecordsInTheOrderOfTheIndex) {
  for (unistring const name :
       {u"Grace Hopper", u"Ada Lovelace", u"", u"Ada Lovelace", u"Grace\rAda Lovelace"})
    AddOrder(name, u"1", u"1");
  DBError error;
  std::shared_ptr<DBIndexSet> const set = SetOf(u"Customer", &error);
  // Without an index Create gives 107, and the set it returns can still be asked and filled.
  EXPECT_EQ(error, 107);
  // HasIndex compares the options exactly: 0 fits a field without an index, and once both flavors
  // are there kByValue alone no longer fits.
  EXPECT_TRUE(set->HasIndex(0));
  EXPECT_FALSE(DBIndexCursor(set).GetNext());
  ASSERT_EQ(set->AddFlavor(kByValue), 0);
  ASSERT_EQ(set->AddFlavor(kByWord), 0);
  // Whoever asks again for the same field gets the same object, so sets are shared between
  // callers.
  EXPECT_EQ(SetOf(u"Customer", &error), set);
  EXPECT_EQ(error, 0);
  EXPECT_TRUE(set->HasIndex(kByValue | kByWord));
  EXPECT_FALSE(set->HasIndex(kByValue));

  DBIndexCursor cursor(set);
  // The empty name of row 3 comes first, then Ada Lovelace in rows 2, 4 and 5, Grace in 5 and
  // Grace Hopper in 1. Row 5 comes twice because the \r parts its field into two values. That
  // makes 6 entries with 4 different values.
  EXPECT_EQ(Walk(cursor, true), "3 2 4 5 5 1");
  EXPECT_EQ(Walk(cursor, false), "1 5 5 4 2 3");
  EXPECT_EQ(cursor.TotalEntriesCounts(), 6);
  EXPECT_EQ(cursor.UniqueEntriesCounts(), 4);
  // Places count from 1: the fourth entry is row 5, three back from it is row 3 at place 1, and
  // six on from there would be place 7 of 6, which leaves the cursor at KEnd.
  ASSERT_TRUE(cursor.Get(4));
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(5));
  EXPECT_EQ(cursor.GetRowOffset(), 4);
  EXPECT_TRUE(cursor.Offset(-3));
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(3));
  EXPECT_FALSE(cursor.Offset(6));
  EXPECT_EQ(cursor.GetRowKey(), KEnd);

  // Where nobody has walked to it, a row is found by its values.
  cursor.Set(HBSerialKey<9>(4));
  HBKey<255> ada;
  ASSERT_EQ(cursor.GetEntryAsKey(ada), 0);
  // Three rows share the entry: 2, 4 and 5. The cursor stands on row 4 among them, so the next
  // step gives 5.
  EXPECT_EQ(cursor.GetEntryRidList().GetCount(), 3);
  cursor.ReleaseEntryRidList();
  EXPECT_TRUE(cursor.GetNext());
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(5));

  // The flag picks the end of the entry's rows: true stands on the first, 2, and false on the
  // last, 5.
  EXPECT_EQ(cursor.GetByEntryKey(ada, true), 0);
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(2));
  EXPECT_EQ(cursor.GetByEntryKey(ada, false), 0);
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(5));
  long long offset = 0;
  EXPECT_EQ(set->GetEntryKeyOffset(DBIndexTree::kByValue, ada, offset), 0);
  // The offset is that of the entry's first row, counted from 1: only row 3 with the empty name
  // lies before it.
  EXPECT_EQ(offset, 2);

  cursor.SetTraversalByWord();
  // The words sort as ada (2 4 5), grace (1 5), hopper (1) and lovelace (2 4 5). Row 3 has no word
  // and is missing.
  EXPECT_EQ(Walk(cursor, true), "2 4 5 1 5 1 2 4 5");
  cursor.SetTraversalByRelaxedWord();
  // This flavor was never added, so the search gives 107 as for a field without an index.
  EXPECT_EQ(cursor.GetByEntryKey(ada, true), 107);

  long long total = 0;
  long long unique = 0;
  EXPECT_TRUE(DBIndexCursor::AnyValueEntriesCounts(*file, orders, total, unique));
  EXPECT_EQ(total, 6);
  ASSERT_EQ(set->DeleteIndex(), 0);
  EXPECT_FALSE(set->HasAnyIndex());
  EXPECT_FALSE(DBIndexCursor::AnyValueEntriesCounts(*file, orders, total, unique));
  // A failed count sets total to -1 and does not leave the 6 from before.
  EXPECT_EQ(total, -1);
}

// An index also names those whose keys it had to cut, for who asks for them.
TEST_F(DBIndexSetTest, WalksOnceToALongValue) {
  for (unistring const& name : {unistring(u"b"), unistring(400, u'a'), unistring(400, u'z'), unistring(u"c")})
    AddOrder(name, u"1", u"1");
  std::shared_ptr<DBIndexSet> const set = SetOf(u"Customer");
  ASSERT_EQ(set->AddFlavor(kByValue), 0);
  DBIndexCursor cursor(set);
  // Rows 2 and 3 stand under their cut keys in the order of the text and also under KTooLongEntry,
  // yet the walk gives each of them once.
  EXPECT_EQ(Walk(cursor, true), "2 1 4 3");
  EXPECT_EQ(Walk(cursor, false), "3 4 1 2");
  // No entry has this key, which gives 101, but the cursor still stands on an entry: the last one,
  // that of row 3.
  EXPECT_EQ(cursor.GetByEntryKey(HBKey<3>(3, 2, 0xFF, 0xFF), false), 101);
  HBKey<255> last;
  ASSERT_EQ(cursor.GetEntryAsKey(last), 0);
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(3));
  long long place = 0;
  EXPECT_EQ(set->GetEntryKeyOffset(DBIndexTree::kByValue, last, place), 0);
  EXPECT_EQ(place, 4);
  EXPECT_EQ(cursor.GetByEntryKey(DBMetaTree::KTooLongEntry, true), 0);
  // The two rows are 2 and 3, whose 400 letters do not fit into a key.
  EXPECT_EQ(cursor.GetEntryRidList().GetCount(), 2);
  cursor.ReleaseEntryRidList();
}

// They would be missing in finds from then on.
TEST_F(DBIndexSetTest, WhoChangesTheRowsOfAnEntryTakesNoneFromTheIndex) {
  for (int i = 0; i < 3; ++i) AddOrder(u"Ann", u"1", u"1");
  std::shared_ptr<DBIndexSet> const set = SetOf(u"Customer");
  ASSERT_EQ(set->AddFlavor(kByValue), 0);
  DBIndexCursor cursor(set);
  ASSERT_TRUE(cursor.GetNext());
  DBAbstractRidList& rows = cursor.GetEntryRidList();
  // The list belongs to the cursor's reading and not to the index: once it is released, the next
  // call reads the entry anew and has all 3 rows again.
  EXPECT_TRUE(rows.Remove(HBSerialKey<9>(2)));
  EXPECT_EQ(rows.GetCount(), 2);
  cursor.ReleaseEntryRidList();
  EXPECT_EQ(cursor.GetEntryRidList().GetCount(), 3);
}

TEST_F(DBIndexSetTest, IndexesFollowTheDefinitionsOfTheFile) {
  AddOrder(u"12", u"12", u"1");
  AddOrder(u"7", u"7", u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  // Read before the type changes, so this field keeps saying text and shows below that the index
  // does not go by it.
  DBField const known = FieldOf(DBRecordCursor(*theirs, orders), u"Customer");
  ASSERT_EQ(known.GetDataType(), kDataText);
  SetType(u"Customer", kDataNumber);
  // That session has not heard of it when it builds the index.
  auto const customers = DBIndexSet::Create(*theirs, orders, HBSerialKey<5>(known.GetKey()));
  ASSERT_EQ(customers->AddFlavor(kByValue), 0);
  DBIndexCursor byCustomer(customers);
  // As numbers 7 comes before 12, which gives 2 1. As text "12" would come before "7" and the walk
  // would be 1 2.
  EXPECT_EQ(Walk(byCustomer, true), "2 1");
  session.ProcessNotifications();
  // The type is still the new one, although a session that knew the field as text has since added
  // an index to it.
  EXPECT_EQ(FieldOf(DBRecordCursor(*file, orders), u"Customer").GetDataType(), kDataNumber);

  // An index that the definition had not asked for.
  std::shared_ptr<DBIndexSet> const quantities = SetOf(u"Quantity");
  // The word flavor is refused for this field, and the value flavor alone is taken by the next
  // call.
  EXPECT_EQ(quantities->IndexAll(kByValue | kByWord), 2055);
  ASSERT_EQ(quantities->IndexAll(kByValue), 0);
  DBIndexCursor byQuantity(quantities);
  EXPECT_EQ(Walk(byQuantity, true), "2 1");
  SetType(u"Quantity", kDataText);
  // The same cursor now finds the order of text, "12" before "7", so the change of type has also
  // renewed the index that was there.
  EXPECT_EQ(Walk(byQuantity, true), "1 2");
}

TEST_F(DBIndexSetTest, NobodyAddsToADefinitionThatIsEdited) {
  AddOrder(u"Ann", u"1", u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBSchema schema(*theirs);
  DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
  ASSERT_EQ(catalog.Open(), 0);
  DBField edited(catalog, catalog.GetKeyByName(u"Quantity"));
  ASSERT_EQ(edited.Open(), 0);
  std::shared_ptr<DBIndexSet> const quantities = SetOf(u"Quantity");
  DBIndexDispatchQueueGroup group;
  // The other session has the field open for editing. Both ways to build report that at once, with
  // a group and without, and the same call succeeds as soon as the edit is aborted.
  EXPECT_EQ(quantities->AddFlavor(kByValue), kErrorSchemaInUse);
  EXPECT_EQ(quantities->IndexAll(kByValue, &group), kErrorSchemaInUse);
  edited.Abort();
  schema.Abort();
  EXPECT_EQ(quantities->IndexAll(kByValue, &group), 0);
}

// He hears how far it is. One that is built anew keeps commits off, and he would have to wait for himself; else the index has what he commits.
TEST_F(DBIndexSetTest, WhoBuildsAnIndexDoesNotWaitForHimself) {
  for (char16_t const* const name : {u"Ann", u"Bea", u"Cleo"}) AddOrder(name, u"1", u"1");
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  // Runs save from within the build, on the thread that builds. hasSaved is set before save is
  // called, so progress reported during the save cannot start a second one. A wait for a lock is
  // noted in waits, and Continue then returns false.
  struct : TaskHandler {
    bool Continue(Task& task) override {
      constexpr int kWaitForLock = 3;
      if (task.GetKind() == kWaitForLock) waits = true;
      if (task.GetKind() == kIndexing && !std::exchange(hasSaved, true)) save();
      return !waits;
    }
    std::function<void()> save;
    bool hasSaved = false;
    bool waits = false;
  } handler;
  std::shared_ptr<DBIndexSet> const set = SetOf(u"Customer");
  DBIndexCursor cursor(set);
  Thread::CurrentThread()->SetTaskHandler(&handler);
  // The first pass adds the index and the second builds the same one anew, so the second starts
  // from the rows that the first has left.
  for (bool const isAnew : {false, true}) {
    // Each pass sets save again, since the lambda refers to that pass's isAnew.
    handler.save = [&] {
      EXPECT_EQ(Put(order, transaction, u"Customer", isAnew ? u"Amy" : u"Dan"), 0);
      if (!isAnew) {
        EXPECT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(2)).Delete(transaction), 0);
        DBRecordCursor made(*file, orders);
        EXPECT_EQ(made.Create(transaction), 0);
        EXPECT_EQ(Put(made, transaction, u"Customer", u"Bob"), 0);
      }
      // While the index is built anew the commit fails with a lock conflict and does not wait. The
      // transaction keeps the change to Amy until the commit after the loop.
      EXPECT_EQ(transaction.Commit(), isAnew ? kErrorLockConflict : 0);
    };
    EXPECT_EQ(isAnew ? set->IndexAll(kByValue) : set->AddFlavor(kByValue), 0);
    EXPECT_TRUE(std::exchange(handler.hasSaved, false));
    EXPECT_FALSE(handler.waits);
    // After the first pass Bob is row 4, Cleo 3 and Dan 1, while Bea in row 2 is gone. The second
    // pass gives the same, since Amy has not been committed.
    EXPECT_EQ(Walk(cursor, true), "4 3 1");
  }
  // The handler lives on this test's stack, so the thread must let go of it before the test
  // returns.
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(transaction.Commit(), 0);
  // Now that Amy is committed, row 1 moves from the end to the front.
  EXPECT_EQ(Walk(cursor, true), "1 4 3");
}

// A walk goes on in order while its record and those around it change.
TEST_F(DBIndexSetTest, WalksWhileRecordsChange) {
  for (int i = 0; i < 300; ++i) AddOrder(unistring(1, static_cast<char16_t>(u'a' + i % 3)), u"1", u"1");
  std::shared_ptr<DBIndexSet> const set = SetOf(u"Customer");
  ASSERT_EQ(set->AddFlavor(kByValue), 0);
  DBIndexCursor cursor(set);
  std::map<std::uint64_t, int> seen;
  int step = 0;
  while (cursor.GetNext()) {
    ++seen[cursor.GetRowKey().GetValue()];
    // Steps 3, 6 and so on up to 249 change 83 records. A changed one can come again under z,
    // hence twice at most, but none of the 300 may be left out.
    if (++step % 3 != 0 || step > 250) continue;
    DBTransaction transaction;  // the record goes to the end of the index
    DBRecordCursor changed(*file, orders, cursor.GetRowKey());
    ASSERT_EQ(Put(changed, transaction, u"Customer", u"z"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(seen.size(), 300u);
  for (auto const& [row, times] : seen) EXPECT_LE(times, 2) << row;
}

using DBIndexSetThreadsTest = DBIndexSetTest;

// Until then commits need not look for any.
TEST_F(DBIndexSetThreadsTest, RecordsComeIntoTheFirstIndexThatAGroupBuilds) {
  AddOrder(u"Ada", u"1", u"1");
  {
    // The block ends the group before Zoe is added, so that her commit comes after the build and
    // has to find the new index by itself.
    DBIndexDispatchQueueGroup group;
    ASSERT_EQ(SetOf(u"Customer")->IndexAll(kByValue, &group), 0);
    group.SetFinishDispatchBuildIndex();
    group.WaitUntilDrained();
    ASSERT_EQ(group.GetError(), 0);
  }
  AddOrder(u"Zoe", u"1", u"1");
  DBIndexCursor cursor(SetOf(u"Customer"));
  EXPECT_EQ(Walk(cursor, true), "1 2");
}

// As each of them alone.
TEST_F(DBIndexSetThreadsTest, GroupsBuildManyIndexes) {
  constexpr int kRows = 1100;  // which several threads share
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    for (int i = 0; i < kRows; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      // The 700 names come twice for i up to 399 and once for the rest. Each quantity from 0 to 99
      // comes 11 times, and prices fall from 1100 to 1, so the indexes hold both repeated and
      // single values in different orders.
      ASSERT_EQ(
          Put(cursor, transaction, u"Customer", unistring::FromASCII("Customer " + std::to_string(i % 700))),
          0);
      ASSERT_EQ(Put(cursor, transaction, u"Quantity", unistring::FromASCII(std::to_string(i * 7 % 100))), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Price", unistring::FromASCII(std::to_string(kRows - i))), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  std::pair<char16_t const*, std::uint32_t> const indexes[] = {{u"Customer", kByValue | kByWord},
                                                               {u"Quantity", kByValue},
                                                               {u"Price", kByValue},
                                                               {u"Total", kByValue},
                                                               {u"Number", 0}};
  std::vector<std::string> walks[2];
  for (bool const isTogether : {false, true}) {
    {
      // In the first pass it stays empty and IndexAll gets a null pointer, which builds within the
      // call. In the second the group builds the same indexes over again, and it is gone before
      // they are read.
      std::optional<DBIndexDispatchQueueGroup> group;
      if (isTogether) group.emplace();
      for (auto const& [field, options] : indexes)
        ASSERT_EQ(SetOf(field)->IndexAll(options, group ? &*group : nullptr), 0);
      // The group is told that no more will come, then waited for, and asked for its error only
      // after that, when its work is done.
      if (group) group->SetFinishDispatchBuildIndex();
      if (group) group->WaitUntilDrained();
      EXPECT_EQ(group ? group->GetError() : DBError(), 0);
    }
    for (auto const& [field, options] : indexes) {
      EXPECT_TRUE(SetOf(field)->HasIndex(options));
      DBIndexCursor cursor(SetOf(field));
      walks[isTogether].push_back(Walk(cursor, true) + " of " + std::to_string(cursor.TotalEntriesCounts()));
    }
  }
  EXPECT_EQ(walks[0], walks[1]);
  AddOrder(u"Zoe", u"1", u"1");  // others may commit again
}

// Finds read the records then.
TEST_F(DBIndexSetThreadsTest, WhoDoesWithoutAnIndexDoesNotWaitForAllThatOthersBuild) {
  NOT_FOR_GUESTS("their host waits for them");
  AddOrder(u"Ann", u"1", u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  std::atomic<int> error{-1};
  // Locals go in reverse order: the group declared below ends first and this thread is joined
  // after it. The other way round, a thread that did wait for the group would never be joined.
  std::jthread thread;  // done once the group has gone
  // The group has Customer to build and is not told that it is finished, so it is still there when
  // the other session opens Quantity, a field that it does not build.
  DBIndexDispatchQueueGroup group;
  ASSERT_EQ(SetOf(u"Customer")->IndexAll(kByValue, &group), 0);
  thread = std::jthread([&] {
    HBPosition index;
    DBField quantity = FieldOf(DBRecordCursor(*theirs, orders), u"Quantity");
    error = DBIndexTree::Open(index, quantity, DBIndexTree::kByValue).GetCode();
  });
  // The -1 means that no answer has come yet. The answer must come while the group still lives,
  // and it is an error, not an index.
  EXPECT_TRUE(WaitFor([&] { return error != -1; }, 20));
  EXPECT_EQ(error, kErrorSchemaInUse);
}

// One commit waits at another host, for somebody who is about to come here with a value that must be unique.
TEST_F(DBIndexSetThreadsTest, WhoBuildsAnewLetsOthersCheckValuesWhileACommitKeepsHimOff) {
  NOT_FOR_GUESTS("their host builds it");
  AddOrder(u"Ann", u"1", u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> const theirs = OpenSecond(other);
  HBSerialKey<5> const field(SetOf(u"Customer")->GetField().GetKey());
  // Names a lock below the table's index path: the part is either a field's key, for that one
  // index, or KEnd.
  auto const lockOf = [&](HBAbstractKey const& part, DBLockType type) {
    HBKey<15> path;
    path.Concat(orders, KIndex, part);
    return DBLock(DBLockUser(*file, 7), DBLock::MakePath(*file, path), type);
  };
  // These two play the commit at the other host: it holds the lock at KEnd, which keeps the
  // builder off, and will soon want the lock of the field, which the builder takes.
  DBLock commit = lockOf(KEnd, kDBLockR);
  DBLock values = lockOf(field, kDBLockX);
  ASSERT_EQ(commit.Lock(0), 0);
  // Starts as an error, so that a builder who never sets it cannot pass for one who succeeded.
  DBError error(1);
  std::jthread builds([&] { error = DBIndexSet::Create(*theirs, orders, field)->IndexAll(kByValue); });
  EXPECT_TRUE(WaitFor([&] {
    // Tries the field's lock until it is refused, which shows that the builder has it. A try that
    // succeeds is undone at once, or the builder could never get there.
    if (values.Lock(0) != 0) return true;
    EXPECT_EQ(values.Unlock(0), 0);
    return false;
  }));
  // The lock at KEnd is still held here, so the builder cannot have finished. He must have given
  // up the field's lock while he waits, else he and the commit would wait for each other.
  EXPECT_EQ(values.Lock(20), 0);
  EXPECT_EQ(commit.Unlock(0), 0);
  EXPECT_EQ(values.Unlock(0), 0);
  // The error is a plain variable that the other thread writes, so it is read only after the join.
  builds.join();
  EXPECT_EQ(error, 0);
  EXPECT_TRUE(SetOf(u"Customer")->HasIndex(kByValue));
}

// Neither has what the other waits for.
TEST_F(DBIndexSetThreadsTest, GroupsAndOthersBuildBesideEachOther) {
  NOT_FOR_GUESTS("the moment shows in the host's locks");
  for (int i = 0; i < 10; ++i) AddOrder(u"Ann", u"1", u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  std::shared_ptr<DBIndexSet> const quantities = SetOf(u"Quantity");
  HBSerialKey<5> const field(quantities->GetField().GetKey());
  DBError theirError(1);
  std::atomic<bool> isDone{false};
  std::jthread thread;  // done once the group has gone
  {
    DBIndexDispatchQueueGroup group;
    ASSERT_EQ(SetOf(u"Customer")->IndexAll(kByValue, &group), 0);
    thread = std::jthread([&] {
      theirError = DBIndexSet::Create(*theirs, orders, field)->IndexAll(kByValue);
      isDone = true;
    });
    // Wait until the other thread has the lock of Quantity's index, so that the group asks for the
    // same index while it is being built. The loop also ends on isDone, since ten rows may be done
    // before the lock is seen.
    HBKey<15> path;
    path.Concat(orders, KIndex, field);
    while (!isDone && DBLockMgr::Get().HasLock(*file, path) == kDBLockNone) std::this_thread::yield();
    EXPECT_EQ(quantities->IndexAll(kByValue, &group), 0);
    group.WaitUntilDrained();
    EXPECT_EQ(group.GetError(), 0);
  }
  thread.join();
  EXPECT_EQ(theirError, 0);
  for (char16_t const* const name : {u"Customer", u"Quantity"}) {
    DBIndexCursor cursor(SetOf(name));
    // All ten rows have the same value in both fields, and rows of one entry come in the order of
    // their keys.
    EXPECT_EQ(Walk(cursor, true), "1 2 3 4 5 6 7 8 9 10") << unistring(name).ToUTF8();
  }
}

TEST_F(DBIndexSetTest, HistogramTellsHowValuesAreSpread) {
  std::shared_ptr<DBIndexSet> const set = SetOf(u"Quantity");
  // Statistics are counted from the index: without one there is 107, here and again after
  // DeleteIndex.
  EXPECT_EQ(set->RecomputeStatistics(), 107);
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    for (int i = 1; i <= 100; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Quantity", FixPt(std::int64_t{i}).AsUnistring(file->GetLocale())),
                0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  ASSERT_EQ(set->AddFlavor(kByValue), 0);
  DBHistogramCatalog catalog(*file, orders);
  HBSerialKey<5> const field(set->GetField().GetKey());
  // With no statistics stored, the histogram takes every row to fit.
  EXPECT_EQ(DBHistogram(catalog, field).SelectVsConst(68, KNull), 1.0);
  ASSERT_EQ(set->RecomputeStatistics(), 0);
  DBHistogram const histogram(catalog, field);
  ASSERT_TRUE(histogram.IsValid());
  EXPECT_EQ(histogram.Cardinality(), 100);
  EXPECT_EQ(histogram.RelativeError(), 0);

  // Goes the way of a stored value, from text in the file's locale to the key for this field, so
  // that the keys compare with those in the histogram.
  auto const keyOf = [&](int value) {
    DBData data;
    static_cast<void>(data.SetAsText(FixPt(std::int64_t{value}).AsUnistring(file->GetLocale()),
                                     file->GetLocale(), kDataNumber));
    HBKey<220> key;
    DBMetaTree::MakeIndexKey(key, data, set->GetField());
    return key;
  };
  // The parts are shares of the 100 rows with the values 1 to 100: 49 lie below 50, 50 are not
  // above it, 50 are above and 51 are not below, which gives 0.49, 0.5, 0.5 and 0.51. For the
  // greatest value the histogram only estimates: 0.03 where a count would give 0.01.
  struct {
    unsigned short comparison;
    int value;
    double part;
  } const cases[] = {{68, 50, 0.01},  {65, 50, 0.49}, {66, 50, 0.5}, {73, 50, 0.5}, {71, 50, 0.51},
                     {68, 51, 0.01},  {68, 0, 0},     {65, 0, 0},    {65, 200, 1},  {68, 200, 0},
                     {68, 100, 0.03}, {64, 50, 1},    {69, 50, 0.99}};
  for (auto const& c : cases)
    EXPECT_NEAR(histogram.SelectVsConst(c.comparison, keyOf(c.value)), c.part, 1e-9)
        << c.comparison << " " << c.value;
  HBKey<255> least;
  HBKey<255> greatest;
  histogram.MinVal(least);
  histogram.MaxVal(greatest);
  EXPECT_EQ(least, keyOf(1));
  EXPECT_EQ(greatest, keyOf(100));
  // Each value meets its own in the other table; the buckets know that but roughly.
  EXPECT_NEAR(histogram.SelectJoin(DBJoinPred::kJoinEqual, histogram), 0.01, 0.01);

  ASSERT_EQ(set->DeleteIndex(), 0);
  EXPECT_EQ(set->RecomputeStatistics(), 107);
}

TEST_F(DBIndexSetTest, BucketsTakeTheSameNumberOfRows) {
  DBHistogramCatalog catalog(*file, orders);
  HBSerialKey<5> const field(7);
  DBHistogram histogram(catalog, field);
  ASSERT_EQ(histogram.Create(field), 0);
  // The size of a bucket follows from the 99 rows announced here, not from the 18 that the loop
  // brings.
  ASSERT_TRUE(histogram.BeginBuild(96 + 3, 0, 0));  // 32 buckets of 3
  for (std::uint32_t key = 1; key <= 11; ++key) histogram.NextBuild(HBInt32Key(key), key == 10 ? 8 : 1);
  histogram.EndBuild(HBInt32Key(11));
  ASSERT_EQ(histogram.Commit(), 0);
  double distinct = 0;
  double rows = 0;
  // 10 fills two buckets and begins the third, which 11 ends.
  DBHistogram const stored(catalog, field);
  stored.RangeStats(HBInt32Key(10), HBInt32Key(11), distinct, rows);
  // Buckets count their values separately: 10 counts once in each of its three and 11 once, which
  // makes 4. The rows are an average for each value: 8 of 10 and 1 of 11, shared among those 4.
  EXPECT_EQ(distinct, 4);
  EXPECT_EQ(rows, 9.0 / 4);
  EXPECT_EQ(histogram.Delete(), 0);
  EXPECT_FALSE(DBHistogram(catalog, field).IsValid());
}

TEST_F(DBIndexSetTest, CursorsWalkSortedSetsByGroups) {
  // Customer and quantity: a1 a1 a2 b1 c1 c2, in this order of rows 1 to 6.
  for (auto const& [customer, quantity] :
       {std::pair(u"a", u"1"), {u"a", u"1"}, {u"a", u"2"}, {u"b", u"1"}, {u"c", u"1"}, {u"c", u"2"}})
    AddOrder(customer, quantity, u"1");
  std::shared_ptr<DBResultSet> const set = DBResultSet::Create(*file, orders);
  DBRecordCursor cursor(set);
  DBSortSpec spec;
  spec.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(orders, FieldOf(cursor, u"Customer").GetKey())});
  spec.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(orders, FieldOf(cursor, u"Quantity").GetKey())});
  ASSERT_EQ(set->Sort(spec), 0);
  auto const rowsOf = [&](auto&& step) {
    std::string rows;
    while (step()) rows += std::to_string(cursor.GetRowKey().GetValue());
    return rows;
  };
  // The last level counts as the first: 0 are rows that agree in both, 1 those of one customer.
  cursor.GetBegin();
  // Steps to the first row of each group: rows 1 and 2 agree in both fields, so 2 is passed over.
  // By customer alone the groups begin at 1, 4 and 5.
  EXPECT_EQ(rowsOf([&] { return cursor.SetToFirstOfNextBucket(0); }), "13456");
  cursor.GetBegin();
  EXPECT_EQ(rowsOf([&] { return cursor.SetToFirstOfNextBucket(1); }), "145");
  cursor.GetBegin();
  ASSERT_TRUE(cursor.SetToFirstOfNextBucket(1));
  // After a step to a group, GetNext stays inside it: it gives the rest of customer a and stops on
  // row 3 without going on to b.
  EXPECT_EQ(rowsOf([&] { return cursor.GetNext(); }), "23");  // and stays there
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(3));
  ASSERT_TRUE(cursor.SetToFirstOfCurrentBucket(1));
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(1));
  // With these levels the walk back stops once for each customer, at the last row: 6 for c, 4 for
  // b and 3 for a. The levels are set back to 0 afterwards.
  cursor.SetTraversalLevels(2, 0xFFFF);
  cursor.GetEnd();
  EXPECT_EQ(rowsOf([&] { return cursor.GetPrev(); }), "643");
  cursor.SetTraversalLevels(0, 0xFFFF);
}

// Only what has changed moves, and then the set is as if sorted anew.
TEST_F(DBIndexSetTest, SortedSetsFollowChangedRecordsWhenTheyAreAsked) {
  for (char16_t letter = u'a'; letter <= u'h'; ++letter) AddOrder(unistring(1, letter), u"1", u"1");
  std::shared_ptr<DBResultSet> const set = DBResultSet::Create(*file, orders);
  DBRecordCursor cursor(set);
  DBFieldSpec const field(orders, FieldOf(cursor, u"Customer").GetKey());
  DBSortSpec spec;
  spec.Add({DBSortSpec::Entry::kAscending, field});
  ASSERT_EQ(set->Sort(spec), 0);
  EXPECT_FALSE(set->UpdateOrder());
  // Commits the change and then reports the row and its field to the set. AdjustOrder returns true
  // where the field is one that the set is sorted by, as the call with Price shows below.
  auto const change = [&](std::uint64_t row, unistring const& name) {
    DBTransaction transaction;
    DBRecordCursor changed(*file, orders, HBSerialKey<9>(row));
    ASSERT_EQ(Put(changed, transaction, u"Customer", name), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_TRUE(set->AdjustOrder(0x100, orders, &changed.GetRowKey(), nullptr, &field));
  };
  change(1, u"z");
  change(8, u"a");
  change(4, u"y");
  AddOrder(u"cc", u"1", u"1");
  // Nothing moves until the set is asked: the rows keep their old places and the new row 9 stands
  // at the end.
  EXPECT_EQ(Walk(cursor, true), "1 2 3 4 5 6 7 8 9");
  EXPECT_TRUE(set->UpdateOrder());
  // By name: a (8), b (2), c (3), cc (9), e (5), f (6), g (7), y (4) and z (1). A second
  // UpdateOrder finds nothing left to move.
  EXPECT_EQ(Walk(cursor, true), "8 2 3 9 5 6 7 4 1");
  EXPECT_FALSE(set->UpdateOrder());
  DBFieldSpec const other(orders, FieldOf(cursor, u"Price").GetKey());
  EXPECT_FALSE(set->AdjustOrder(0x100, orders, &cursor.GetRowKey(), nullptr, &other));

  // With this flag the set no longer follows: a reported change only marks it as partly sorted,
  // UpdateOrder does nothing, and it takes another Sort to put it in order.
  spec.SetFlags(1);
  ASSERT_EQ(set->Sort(spec), 0);
  HBSerialKey<9> const first(8);
  EXPECT_TRUE(set->AdjustOrder(0x100, orders, &first, nullptr, &field));
  EXPECT_EQ(set->GetRowOrder(), DBRowSet::kPartlySorted);
  EXPECT_FALSE(set->UpdateOrder());
  EXPECT_EQ(Walk(cursor, true), "8 2 3 9 5 6 7 4 1");
  ASSERT_EQ(set->Sort(spec), 0);
  EXPECT_EQ(Walk(cursor, true), "8 2 3 9 5 6 7 4 1");
  AddOrder(u"a", u"1", u"1");
  EXPECT_FALSE(set->UpdateOrder());
  // Row 10 is named a and would belong beside row 8, but it stays at the end where it was added.
  EXPECT_EQ(Walk(cursor, true), "8 2 3 9 5 6 7 4 1 10");
}

}  // namespace
}  // namespace Velmar
