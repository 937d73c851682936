#include <atomic>
#include <set>
#include <thread>

#include "../find/RelatedRecords.h"
#include "DBRelatedSet.h"
#include "DBTaskKind.h"
#include "DeferredJob.h"
#include "HBSupplier.h"
#include "SharedShop.h"
#include "VQL.h"
#include "support/Thread.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/remote/RCDownload.h"

namespace Velmar {
namespace {

// How records of a host come to those who read them.
class GuestReadingTest : public SharedShop {
protected:
  static constexpr int kOrders = 600;

  void SetUp() override {
    SharedShop::SetUp();
    AddFields({{u"Sum", kDataNumber, DBField::kUnstored, 0, u"Total + 1"}});
    DBTransaction transaction;
    DBRecordCursor order(*file, orders);
    for (int i = 3; i <= kOrders; ++i) {
      ASSERT_EQ(order.Create(transaction), 0);
      ASSERT_EQ(Put(order, transaction, u"Customer", unistring::FromASCII("C" + std::to_string(i))), 0);
      ASSERT_EQ(Put(order, transaction, u"Quantity", unistring::FromASCII(std::to_string(i * 7 % 601))), 0);
      ASSERT_EQ(Put(order, transaction, u"Price", u"2"), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  }
  std::uint64_t CountArrivals() const { return remote->GetMainFile()->GetSupplier()->CountArrivals(); }

  DBSession hers{DBAuthenticationInfo(u"Ann", u"rose")};
  std::shared_ptr<DBFileUser> remote;
};

// An application that has time for no job until its end.
struct LateJobs {
  LateJobs() {
    DBSession::SetJobQueue([](std::unique_ptr<DeferredJob> job) {
      jobs.push_back(std::move(job));
      return true;
    });
  }
  ~LateJobs() {
    DBSession::SetJobQueue(nullptr);
    for (std::unique_ptr<DeferredJob>& job : jobs) {
      if (job) DBSession::PerformDeferredJob(std::move(job));
    }
    jobs.clear();
  }
  static inline std::vector<std::unique_ptr<DeferredJob>> jobs;
};

TEST_F(GuestReadingTest, WhoCannotWaitGetsRecordsLater) {
  LateJobs late;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(400));
  order.SetAccessFlags(DBRelatedSet::kAcceptsDeferred);
  EXPECT_EQ(Get(order, u"Customer"), "#7100");
  EXPECT_EQ(Get(order, u"Customer"), "#7100");
  ASSERT_TRUE(order.GetNext());
  EXPECT_EQ(Get(order, u"Customer"), "#7100");
  ASSERT_EQ(late.jobs.size(), 1u);
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(100)), u"Customer"), "C100");
  std::thread([&] { DBSession::PerformDeferredJob(std::move(late.jobs.front())); }).join();
  order.Set(HBSerialKey<9>(410));
  EXPECT_EQ(Get(order, u"Customer"), "C410");
  order.Set(HBSerialKey<9>(300));
  EXPECT_EQ(Get(order, u"Sum"), std::to_string(2 * (300 * 7 % 601) + 1));  // formulas wait
  order.Set(HBSerialKey<9>(kOrders + 1));
  EXPECT_EQ(Get(order, u"Customer"), "#101");
}

// A total without the records that come later would pass for the whole.
// Short ones, whose styles take more than a commit has of one value in memory. Those records that are there stay there, too.
TEST_F(GuestReadingTest, TextsKeepAllTheirStyles) {
  constexpr std::uint32_t kWord = 5;
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  Text code(unistring(4200 * kWord, u'x'));
  BaseCharacterStyle bold;
  bold.AddFace(BaseCharacterStyle::kBold);
  for (std::uint32_t i = 0; i < 4200; i += 2) code.SetStyle(bold, 1, i * kWord, kWord);
  unistring lines;
  for (int i = 0; i < 70; ++i) lines += u"ab\r";
  Text table(lines);
  for (int i = 0; i < 70; ++i) {
    ParagraphStyle style;
    for (int tab = 1; tab <= 200; ++tab) style.tabStops.push_back({tab * 100 + i, 0});
    table.SetParagraphStyle(style, static_cast<std::uint32_t>(i) * 3);
  }
  for (Text const& text : {code, table}) {
    for (DBFileUser* const by : {file.get(), remote.get()}) {
      SCOPED_TRACE(by == file.get() ? "at the host" : "a guest");
      DBTransaction transaction;
      DBRecordCursor order(*by, orders);
      DBField const field = FieldOf(order, u"Customer");
      DBFieldSpec const place(orders, field.GetKey());
      DBData value;
      ASSERT_EQ(value.SetAsText(text, by->GetLocale()), 0);
      ASSERT_EQ(order.Create(transaction), 0);
      ASSERT_EQ(order.PutData(transaction, value, place, field), 0);
      ASSERT_EQ(transaction.Commit(), 0);
      DBRecordCursor const stored(*file, orders, HBSerialKey<9>(order.GetRowKey()));
      ASSERT_EQ(stored.GetData(value, place, FieldOf(stored, u"Customer")), 0);
      EXPECT_EQ(value.GetAsText().GetStyleEntryCount(), text.GetStyleEntryCount());
      EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Customer"), "Ann");
    }
  }
}

TEST_F(GuestReadingTest, TotalsWaitForTheirRecords) {
  AddTotal(u"All", u"Quantity");
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Some orders"), 0);
  DBAccess access;
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
  set.SetTableAccess(orders, access);
  ASSERT_EQ(
      set.SetCalculation(orders, DBAccess::kView, file->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                         Text(unistring(u"Quantity > 0")), Locale()),
      0);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Eve", u"pear", set.GetKey());
  DBSession others{DBAuthenticationInfo(u"Eve", u"pear")};
  std::shared_ptr<DBFileUser> limited;
  ASSERT_EQ(others.OpenFileUser(limited, path), 0);
  LateJobs const late;
  {
    DBRecordCursor order(*limited, orders, HBSerialKey<9>(1));
    order.SetAccessFlags(DBRelatedSet::kAcceptsDeferred);
    EXPECT_EQ(Get(order, u"All"), Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"All"));
  }
}

// Each record of a list shows the same total. Others change which records are in it.
TEST_F(GuestReadingTest, TotalsOfWhatSomebodySeesAreAddedUpOnce) {
  AddTotal(u"All", u"Quantity");
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, orders, {}, DBAccess::kView, u"Price < 5");
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Eve", u"pear", set.GetKey());
  DBSession others{DBAuthenticationInfo(u"Eve", u"pear")};
  std::shared_ptr<DBFileUser> limited;
  ASSERT_EQ(others.OpenFileUser(limited, path), 0);
  struct Counter : TaskHandler {
    Counter() { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Counter() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    void Begin(Task& task) override { count += task.GetKind() == kAddingUp; }
    int count = 0;
  };
  std::set<std::string> totals;
  auto const readAll = [&] {
    Counter const counter;
    totals.clear();
    for (DBRecordCursor order(*limited, orders); order.GetNext();) totals.insert(Get(order, u"All"));
    return counter.count;
  };
  EXPECT_EQ(readAll(), 1);
  int all = std::stoi(*totals.begin());
  for (char16_t const* const price : {u"7", u"2"}) {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(10));
    ASSERT_EQ(Put(order, transaction, u"Price", price), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    others.ProcessNotifications();
    readAll();
    all += price[0] == u'7' ? -70 : 70;
    EXPECT_EQ(totals, std::set{std::to_string(all)});
  }
}

// There is always somebody who takes one: the next one waits before it has been let go.
TEST_F(GuestReadingTest, OthersTakeSerialNumbersAllTheTime) {
  HBKey<30> number;
  number.Concat(orders, KCatalog, KItems, FieldOf(DBRecordCursor(*file, orders), u"Number").GetKey());
  std::atomic<bool> isDone{false};
  auto const take = [&] {
    DBSession own;
    std::shared_ptr<DBFileUser> user;
    EXPECT_EQ(own.OpenFileUser(user, file->GetUniversalPath()), 0);
    while (!isDone) {
      DBLock lock(DBLockUser(*user, DBLockMgr::NextTransactionId()), DBLock::MakePath(*user, number),
                  kDBLockX);
      EXPECT_EQ(lock.Lock(kNoTimeLimit), 0);
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
      EXPECT_EQ(lock.Unlock(0), 0);
    }
  };
  std::jthread const one(take);
  std::jthread const other(take);
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(100)), u"Customer"), "C100");
  isDone = true;
}

// They may be asking the guest's process for an index themselves.
TEST_F(GuestReadingTest, IndexesComeWhileOthersCommitUniqueValues) {
  HBKey<30> index;
  index.Concat(orders, KIndex, FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey());
  DBLock lock(DBLockUser(*file, DBLockMgr::NextTransactionId()), DBLock::MakePath(*file, index), kDBLockX);
  ASSERT_EQ(lock.Lock(0), 0);
  HBTempPosition got;
  HBPosition::NodeState state = HBPosition::kNoNode;
  DBHost const& host = *remote->GetHost();
  RCDownloadWithLock call(RCConnectionPtr(host.GetConnection()), hers.GetSessionID(), host.GetFileId());
  EXPECT_EQ(call.Call(index, got, index, state), 0);
  EXPECT_EQ(lock.Unlock(0), 0);
}

// Those that come next in the order, which are not the next ones in the table.
TEST_F(GuestReadingTest, SortedRecordsComeTogether) {
  auto const set = DBRecordSet::Create(*remote, orders);
  DBSortSpec byQuantity;
  byQuantity.Add({DBSortSpec::Entry::kAscending,
                  DBFieldSpec(orders, FieldOf(DBRecordCursor(*remote, orders), u"Quantity").GetKey())});
  for (bool const forward : {true, false}) {
    DBRecordCursor order(set);
    order.SetPrefetchCount(forward ? 25 : -40);
    ASSERT_EQ(set->Sort(byQuantity), 0);
    std::uint64_t const before = CountArrivals();
    if (!forward) order.GetEnd();
    for (int last = forward ? 0 : 1000, i = 0; i < kOrders / 2; ++i) {
      ASSERT_TRUE(forward ? order.GetNext() : order.GetPrev());
      int const quantity = std::stoi(Get(order, u"Quantity"));
      ASSERT_EQ(quantity >= last, forward);
      last = quantity;
    }
    EXPECT_LT(CountArrivals() - before, 12u);
  }
}

// Anybody's commit changes it, and the next record would wait for all of it once more.
TEST_F(GuestReadingTest, WhoEntersAValueThatOthersMayHaveGetsNoIndex) {
  constexpr int kThings = 900;
  InstallFinds();
  orders = AddTable(u"Things");
  AddFields({{u"Code", kDataText, 0, DBField::kUnique}, {u"Kind", kDataText, 0, DBField::kExisting}});
  DBTransaction transaction;
  DBRecordCursor thing(*file, orders);
  for (int i = 1; i <= kThings; ++i) {
    ASSERT_EQ(thing.Create(transaction), 0);
    ASSERT_EQ(Put(thing, transaction, u"Code", unistring::FromASCII("A" + std::to_string(i))), 0);
    ASSERT_EQ(Put(thing, transaction, u"Kind", u"Old"), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  DBRecordCursor hers(*remote, orders);
  auto const isIndexHere = [&](char16_t const* name) {
    return !HostWork::ShouldAsk(hers.GetTableProxy(), HBSerialKey<5>(FieldOf(hers, name).GetKey()));
  };
  struct {
    char16_t const* field;
    char16_t const* value;
    int error;
  } const kEntries[] = {
      {u"Code", u"B1", 0}, {u"Code", u"a1", 504}, {u"Kind", u"old", 0}, {u"Kind", u"New", 505}};
  for (auto const& [field, value, error] : kEntries) {
    ASSERT_EQ(hers.Create(transaction), 0);
    EXPECT_EQ(Put(hers, transaction, field, value), error) << unistring(value).ToUTF8();
    EXPECT_FALSE(isIndexHere(field));
    transaction.Abort();
  }
  hers.Set(HBSerialKey<9>(7));
  EXPECT_EQ(Put(hers, transaction, u"Code", u"A7"), 0) << "its own";
  EXPECT_EQ(Put(hers, transaction, u"Code", u"B7"), 0);
  DBRecordCursor other(*remote, orders, HBSerialKey<9>(8));
  EXPECT_EQ(Put(other, transaction, u"Code", u"A7"), 0) << "the first one has another by now";
  EXPECT_EQ(transaction.Commit(), 0);

  // Who enters many has use for it, until somebody else commits.
  auto const enter = [&](char16_t const* code) {
    ASSERT_EQ(hers.Create(transaction), 0);
    EXPECT_EQ(Put(hers, transaction, u"Code", code), 0);
  };
  for (char16_t const* const code : {u"C1", u"C2", u"C3", u"C4", u"C5"}) enter(code);
  EXPECT_TRUE(isIndexHere(u"Code"));
  DBTransaction change;
  thing.Set(HBSerialKey<9>(1));
  ASSERT_EQ(Put(thing, change, u"Code", u"D1"), 0);
  ASSERT_EQ(change.Commit(), 0);
  remote->GetSession().ProcessNotifications();
  enter(u"C6");
  EXPECT_FALSE(isIndexHere(u"Code")) << "all of it would come again with each value";
}

// Whoever goes from one record to the next reads many at a time, and still sees each as it is by now.
TEST_F(GuestReadingTest, WhatOthersChangeInFrontOfHimIsNew) {
  DBFile const& copy = *remote->GetMainFile();
  DBRecordCursor order(*remote, orders);
  int seen = 0;
  while (order.GetNext()) {
    std::uint64_t const row = order.GetRowKey().GetValue();
    bool const isChanged = row % 50 == 3 && row > 50;
    ASSERT_EQ(Get(order, u"Customer"), isChanged  ? "new"
                                       : row == 1 ? "Ann"
                                       : row == 2 ? "Ben"
                                                  : "C" + std::to_string(row));
    ASSERT_TRUE(row % 50 != 4 || row < 50) << "is deleted";
    ++seen;
    if (row % 50 != 1 || row == 1) continue;
    std::uint32_t const stamp = copy.GetRecordStamp();
    DBTransaction transaction;
    DBRecordCursor next(*file, orders, HBSerialKey<9>(row + 2));
    ASSERT_EQ(Put(next, transaction, u"Customer", u"new"), 0);
    next.Set(HBSerialKey<9>(row + 3));
    ASSERT_EQ(next.Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    while (copy.GetRecordStamp() == stamp) remote->GetHost()->TakeNews();
  }
  EXPECT_EQ(seen, kOrders - kOrders / 50 + 1);
}

// He hears a while later, or when he asks, what others have done; his own changes don't wait for that.
TEST_F(GuestReadingTest, ChangesKnowWhatOthersHaveJustDone) {
  DBExpressionEnv const env(remote.get(), KUnknown);
  for (char16_t const* const name : {u"Łódź", u"東京", u"Oslo"}) {
    AddOrder(name, u"1", u"2");
    DBData customer;
    ASSERT_EQ(customer.SetAsText(name, Locale()), 0);
    DBDataVect values;
    values.PushBack(customer);
    for (char16_t const* const statement :
         {u"INSERT INTO Orders (Customer, Quantity) SELECT 'again', 7 FROM Orders WHERE Customer = ?",
          u"UPDATE Orders SET Quantity = 5 WHERE Customer = ?"}) {
      DBRowVect rows;
      EXPECT_EQ(VQL::ExecuteFileSQL(&env, Text(unistring(statement)), Text(), values, rows), 0);
    }
    DBRecordCursor order(*file, orders);
    while (order.GetNext() && Get(order, u"Customer") != unistring(name).ToUTF8()) {
    }
    EXPECT_EQ(Get(order, u"Quantity"), "5");
    order.GetEnd();
    ASSERT_TRUE(order.GetPrev());
    EXPECT_EQ(Get(order, u"Quantity"), "7");
  }
  for (char16_t const* const most : {u"1001", u"1002", u"1003"}) {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, transaction, u"Quantity", most), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    DBRowVect rows;
    Text const copy(u"INSERT INTO Orders (Quantity) VALUES ((SELECT MAX(o.Quantity) FROM Orders o))");
    EXPECT_EQ(VQL::ExecuteFileSQL(&env, copy, Text(), {}, rows), 0);
    order.GetEnd();
    ASSERT_TRUE(order.GetPrev());
    EXPECT_EQ(Get(order, u"Quantity"), unistring(most).ToUTF8());
  }
  std::string entered;
  for (char16_t const* const name : {u"Page", u"Line", u"Lot"}) {
    AddFields({{name, kDataNumber, DBField::kEnterSerial}});
    DBTransaction transaction;
    DBRecordCursor order(*remote, orders);
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    entered += Get(DBRecordCursor(*file, orders, order.GetRowKey()), name);
  }
  EXPECT_EQ(entered, "111");
}

class GuestPricesTest : public Shared<RelatedRecords> {};

// Its user can ask for what he sees once more, but not for what the record keeps.
TEST_F(GuestPricesTest, WhatIsStoredWaitsForItsRecordsWhoeverCannot) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, items,
          {{u"Cost", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
            u"Prices::Price * 2"}});
    ASSERT_EQ(schema.Commit(), 0);
    DBTransaction transaction;
    DBRecordCursor price(*file, prices.base);
    for (int i = 0; i < 600; ++i) {
      unistring const number = unistring::FromASCII(std::to_string(i));
      ASSERT_EQ(price.Create(transaction), 0);
      ASSERT_EQ(PutIn(prices, price, transaction, {{u"What", u"T" + number}, {u"Price", number}}), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  std::uint64_t const row = Add(items, {{u"Sale", u"1"}});
  DBSession hers{DBAuthenticationInfo(u"Ann", u"rose")};
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  LateJobs const late;
  for (int const price : {100, 400}) {
    DBTransaction transaction;
    DBRecordCursor item(*remote, items.base, HBSerialKey<9>(row));
    item.SetAccessFlags(DBRelatedSet::kAcceptsDeferred);
    unistring const what = u"T" + unistring::FromASCII(std::to_string(price));
    EXPECT_EQ(PutIn(items, item, transaction, {{u"What", what}}), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Read(items, row, u"Cost"), std::to_string(2 * price));
  }
}

}  // namespace
}  // namespace Velmar
