#include <atomic>
#include <thread>

#include "../find/RelatedTables.h"
#include "../support/Killed.h"
#include "../support/Sanitized.h"
#include "DBRequestSet.h"
#include "SharedShop.h"
#include "VQL.h"
#include "support/Thread.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/remote/GuestMoments.h"
#include "vaultine/sql/Sql.h"

namespace Velmar {
namespace {

constexpr int kOrders = 1500;
constexpr int kPort = 3;  // the descriptor on which a process tells it
#ifdef VELMAR_SANITIZED
constexpr int kTimes = 4;
#else
constexpr int kTimes = 100;
#endif

// People move quantities from order to order and put orders in the place of others, and guests add them up: all of them are always there.
class GuestMomentsTest : public Shared<RelatedTables> {
protected:
  void SetUp() override {
    Shared::SetUp();
    VQL::InstallSql();
    AddTotal(u"Sum", u"Quantity");
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    Table const all{orders, schema.GetTableAliasCatalog().GetFirstTableAliasKey(orders)};
    Relate(schema, all, AddOccurrence(schema, all, u"Same"), {{u"Price", u"Price"}});
    ASSERT_EQ(schema.Commit(), 0);
    DBTransaction transaction;
    DBRecordCursor order(*file, orders);
    ASSERT_EQ(order.DeleteAll(transaction), 0);
    for (int i = 0; i < kOrders; ++i) {
      ASSERT_EQ(order.Create(transaction), 0);
      ASSERT_EQ(Put(order, transaction, u"Customer", i % 4 < 2 ? u"Ann" : u"Ben"), 0);
      ASSERT_EQ(Put(order, transaction, u"Quantity", i % 2 ? u"1" : u"0"), 0);
      ASSERT_EQ(Put(order, transaction, u"Price", u"2"), 0);
      rows.push_back(order.GetRowKey());
    }
    ASSERT_EQ(transaction.Commit(), 0);
    HBSerialKey<5> const price(FieldOf(DBRecordCursor(*file, orders), u"Price").GetKey());
    AddGuest(u"Cleo", u"tulip", AddClerks(*file, orders, price));
  }

  // One commit: two neighbours exchange what they have, or one of them gets a new number.
  void Exchange(int step) {
    HBSerialKey<9>& row = rows[static_cast<std::size_t>(step * 398 % (kOrders - 1))];
    DBRecordCursor a(*file, orders, row);
    DBRecordCursor b(*file, orders, *(&row + 1));
    DBTransaction changes;
    std::string const first = Get(a, u"Quantity");
    std::string const second = Get(b, u"Quantity");
    EXPECT_EQ(Put(a, changes, u"Quantity", unistring::FromASCII(second)), 0);
    EXPECT_EQ(Put(b, changes, u"Quantity", unistring::FromASCII(first)), 0);
    if (step % 3 == 0) {
      DBRecordCursor copy(*file, orders);
      EXPECT_EQ(copy.Create(changes), 0);
      for (char16_t const* const name : {u"Customer", u"Quantity", u"Price"})
        EXPECT_EQ(Put(copy, changes, name, unistring::FromUTF8(Get(a, name))), 0);
      row = copy.GetRowKey();
      EXPECT_EQ(a.Delete(changes), 0);
    }
    EXPECT_EQ(changes.Commit(), 0);
  }

  std::int64_t CountFound(DBFileUser& user, char16_t const* name, char16_t const* criterion) {
    DBTransaction typing;
    auto const requests = DBRequestSet::Create(user, orders);
    DBRequestCursor request(requests);
    EXPECT_EQ(request.Create(typing), 0);
    DBField const field = FieldOf(DBRecordCursor(user, orders), name);
    DBData value;
    EXPECT_EQ(value.SetAsText(Text(unistring(criterion)), user.GetLocale()), 0);
    EXPECT_EQ(request.PutData(typing, value, DBFieldSpec(orders, field.GetKey()), field), 0);
    auto const found = DBResultSet::Create(user, orders);
    EXPECT_EQ(found->Find(requests), 0);
    return found->GetRowCount();
  }

  void AddUp(UniversalPath const& shop, int times, DBAuthenticationInfo const& who = {u"Ann", u"rose"}) {
    DBSession hers{who};
    std::shared_ptr<DBFileUser> guest;
    ASSERT_EQ(hers.OpenFileUser(guest, shop), 0);
    DBExpressionEnv const env(guest.get());
    for (int i = 0; i < times; ++i) {
      for (auto const& [sql, answer] : {std::pair(u"SELECT SUM(Quantity), COUNT(*) FROM Orders", "750,1500"),
                                        std::pair(u"SELECT COUNT(*) FROM Orders WHERE Quantity = 1", "750"),
                                        std::pair(u"SELECT SUM(Total) FROM Orders", "1500")}) {
        DBData result;
        EXPECT_EQ(VQL::ExecuteFileSQLTextResult(&env, Text(unistring(sql)), Text(), {}, result, u',', u'|'),
                  0);
        EXPECT_EQ(result.GetAsText().AsUnistring().ToUTF8(), answer) << unistring(sql).ToUTF8() << " " << i;
      }
      DBRecordCursor order(*guest, orders);
      ASSERT_TRUE(order.GetNext());
      EXPECT_EQ(Get(order, u"Sum"), "750") << i;
      EXPECT_EQ(CountFound(*guest, u"Quantity", u"1"), 750) << i;
      EXPECT_EQ(CountFound(*guest, u"Customer", u"*nn*"), 750) << i;
    }
  }

  // Of all orders, since they are related by their price.
  void AddUpRelated(UniversalPath const& shop, int times) {
    DBSession hers{{u"Ann", u"rose"}};
    std::shared_ptr<DBFileUser> guest;
    ASSERT_EQ(hers.OpenFileUser(guest, shop), 0);
    HBSerialKey<5> const table = guest->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
    DBRecordCursor const order(*guest, table, rows.back());
    DBExpressionEnv formulas(guest.get(), table);
    formulas.SetCursors(&order, nullptr);
    // What has changed leaves her copy while she reads, and comes anew.
    std::atomic<bool> isDone{false};
    std::jthread const news([&] {
      while (!isDone) guest->GetHost()->TakeNews();
    });
    for (int i = 0; i < times; ++i) {
      for (auto const& [formula, answer] :
           {std::pair(u"Sum ( Same::Quantity )", "750"), std::pair(u"Count ( Same::Quantity )", "1500"),
            std::pair(u"ValueCount ( FilterValues ( List ( Same::Quantity ) ; 1 ) )", "750")}) {
        DBData result;
        EXPECT_EQ(formulas.Evaluate(Text(unistring(formula)), result), 0);
        EXPECT_EQ(result.GetAsText().AsUnistring().ToUTF8(), answer)
            << unistring(formula).ToUTF8() << " " << i;
      }
    }
    isDone = true;
  }

  std::vector<HBSerialKey<9>> rows;
};

// Whoever has one goes without, and his neighbour gets it. Now and then somebody commits, so that most sums are done before the next one.
TEST_F(GuestMomentsTest, RelatedRecordsHaveNoHalfCommits) {
  constexpr std::size_t kMany = 400;
  constexpr std::uint32_t kPause = 10;
  std::atomic<bool> isDone{false};
  std::jthread const others([&] {
    for (std::size_t turn = 0; !isDone; ++turn) {
      DBTransaction changes;
      for (std::size_t i = 0; i < kMany; ++i) {
        DBRecordCursor order(*file, orders, rows[i]);
        EXPECT_EQ(Put(order, changes, u"Quantity", (i + turn) % 2 ? u"1" : u"0"), 0);
      }
      EXPECT_EQ(changes.Commit(), 0);
      Thread::Sleep(kPause);
    }
  });
  AddUpRelated(path, kTimes);
  isDone = true;
}

TEST_F(GuestMomentsTest, GuestsCountNoHalfCommits) {
  std::atomic<bool> isDone{false};
  std::jthread const others([&] {
    for (int i = 1; !isDone; ++i) Exchange(i);
  });
  AddUp(path, kTimes);
  AddUp(path, kTimes / 2, {u"Cleo", u"tulip"});
  isDone = true;
}

// The other half of the next one, in a process of its own.
TEST_F(GuestMomentsTest, DISABLED_SharesForAnotherProcess) {
  int const port = RCNetworkStack::GetListeningPort();
  if (::write(kPort, &port, sizeof port) != sizeof port) return;
  for (int i = 1;; ++i) Exchange(i);
}

TEST_F(GuestMomentsTest, GuestsOfAnotherProcessCountNoHalfCommits) {
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  pid_t const host = StartProcess([&] {
    ::dup2(ends[1], kPort);
    ::execl("/proc/self/exe", "host", "--gtest_also_run_disabled_tests",
            "--gtest_filter=*DISABLED_SharesForAnotherProcess", nullptr);
    return 1;
  });
  ::close(ends[1]);
  int port = 0;
  ssize_t const size = ::read(ends[0], &port, sizeof port);
  ::close(ends[0]);
  if (size == sizeof port) {
    RCNetAddress there(u"127.0.0.3");
    there.SetPort(static_cast<std::uint16_t>(port));
    UniversalPath shop;
    MakePathFromNetAddress(shop, there, u"Shop");
    AddUp(shop, kTimes);
  }
  KillProcess(host);
  EXPECT_EQ(size, static_cast<ssize_t>(sizeof port));
}

// Others change long records meanwhile, which their host keeps for each of them.
using RoomForMomentsTest = SharedShop;
TEST_F(RoomForMomentsTest, IsLeftByThoseWhoTakeAll) {
  constexpr std::uint32_t kMany = 8;
  AddOrder(unistring(200'000, u'x'), u"1", u"1");
  DBFile& main = *file->GetMainFile();
  std::size_t const usual = GuestMoments::sMostMemory.exchange(1 << 20);
  char lines[128];
  GuestMoments greedy(&lines[0]);
  GuestMoments modest(&lines[64]);
  std::vector<GuestMoments::News> news;
  std::uint32_t kept = 0;
  for (std::uint32_t number = 1; number <= kMany; ++number) greedy.Begin(number, main, {{orders, {}}});
  modest.Begin(1, main, {{orders, {}}});
  for (std::uint64_t const row : {3, 1}) {
    DBTransaction changes;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(row));
    EXPECT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
    EXPECT_EQ(changes.Commit(), 0);
  }
  for (std::uint32_t number = 1; number <= kMany; ++number) kept += greedy.Take(number, main, {}, news);
  EXPECT_GT(kept, 0u);
  EXPECT_LT(kept, kMany);
  EXPECT_TRUE(modest.Take(1, main, {}, news));
  GuestMoments::sMostMemory = usual;
}

}  // namespace
}  // namespace Velmar
