#include <set>
#include <thread>

#include "../guests/NotForGuests.h"
#include "../records/Shop.h"
#include "DBUserAccount.h"

namespace Velmar {
namespace {

class DBSessionThreadsTest : public Shop {};

// Sixteen users want the same file. The first to open it lets the others in until it closes the file again;
// then the last one closes it for good and somebody opens it anew. Some don't know the password.
TEST_F(DBSessionThreadsTest, ManyUseOneFileWhileItOpensAndCloses) {
  constexpr int kUsers = 16;
  constexpr int kRounds = 4;
  AddOrder(u"All", u"0", u"1");
  {
    DBUserAccount admin(*file, u"Admin");
    ASSERT_EQ(admin.Open(), 0);
    ASSERT_EQ(admin.SetPassword(u"Sunflower", false), 0);
    ASSERT_EQ(admin.Commit(), 0);
  }
  if (AreGuests()) {  // a file that has them can't be closed
    ASSERT_EQ(file->SetShareable(true), 0);
  } else {
    ASSERT_EQ(session.CloseFileUser(file), 0);
  }

  std::atomic<int> changes{0};
  auto const work = [&](DBFileUser& mine) {
    {
      DBTransaction transaction;
      DBRecordCursor kept(mine, orders);
      DBRecordCursor given(mine, orders);
      for (DBRecordCursor* const made : {&kept, &given}) {
        ASSERT_EQ(made->Create(transaction), 0);
        ASSERT_EQ(Put(*made, transaction, u"Quantity", u"2"), 0);
        ASSERT_EQ(Put(*made, transaction, u"Price", u"3"), 0);
      }
      ASSERT_EQ(transaction.Commit(), 0);
      ASSERT_EQ(given.Delete(transaction), 0);
      ASSERT_EQ(transaction.Commit(), 0);
    }
    DBRecordCursor all(mine, orders);
    ASSERT_TRUE(all.GetNext());
    while (all.GetNext()) {
      std::string const total = Get(all, u"Total");
      // Gone: somebody deletes it at this moment.
      EXPECT_TRUE(total == "6" || total == "#101") << total;
    }
    // Everybody adds one to the same number.
    DBRecordCursor cursor(mine, orders);
    ASSERT_TRUE(cursor.GetNext());
    for (;;) {
      DBTransaction transaction;
      DBError error = cursor.OpenRow(transaction);
      if (error == 301) {
        std::this_thread::yield();
        continue;
      }
      ASSERT_EQ(error, 0);
      int const quantity = std::stoi(Get(cursor, u"Quantity"));
      ASSERT_EQ(Put(cursor, transaction, u"Quantity", unistring::FromASCII(std::to_string(quantity + 1))), 0);
      ASSERT_EQ(transaction.Commit(), 0);
      ++changes;
      return;
    }
  };
  auto const use = [&](int user) {
    bool const isStranger = user % 8 == 7;
    DBSession mySession;
    for (int round = 0; round < (isStranger ? 1 : kRounds); ++round) {
      std::shared_ptr<DBFileUser> mine;
      DBError error;
      do {
        error = mySession.OpenFileUser(mine, engine.GetPath(), nullptr,
                                       {u"Admin", isStranger ? u"Rose" : u"Sunflower"});
        if (error == 803) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      } while (error == 803);
      if (isStranger) {
        EXPECT_EQ(error, 212);
        EXPECT_FALSE(mine);
        continue;
      }
      ASSERT_EQ(error, 0);
      static_cast<void>(mine->SetShareable(true));
      work(*mine);
      mySession.ProcessNotifications();
      EXPECT_EQ(mySession.CloseFileUser(mine), 0);
    }
    EXPECT_FALSE(mySession.HasFileUsers());
  };
  std::vector<std::thread> users;
  for (int user = 0; user < kUsers; ++user) users.emplace_back(use, user);
  for (std::thread& user : users) user.join();

  if (file) {
    ASSERT_EQ(session.CloseFileUser(file), 0);
  }
  bool isClosed = false;
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Admin", u"Sunflower"}), 0);
  ASSERT_TRUE(file);
  EXPECT_TRUE(file->IsExclusive());
  EXPECT_EQ(changes, 14 * kRounds);
  Orders const all = GetOrders(*file);
  EXPECT_EQ(all.front(), "1 All 56 x 1 = 56");
  std::set<std::string> const different(all.begin(), all.end());  // each has a number of its own
  EXPECT_EQ(different.size(), 1u + 14 * kRounds);
  EXPECT_EQ(all.size(), different.size());
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_FALSE(session.FindFileUser(file, engine.GetPath(), nullptr, &isClosed));
  EXPECT_FALSE(isClosed);
}

// What a thread keeps for the engine mustn't go before objects of the application that still use it.
TEST_F(DBSessionThreadsTest, EndsWithTheThreadItBelongsTo) {
  AddFields({{u"Label", kDataText, 0, 0, u"\"Order of \" & Customer"}});
  for (int i = 0; i < 100; ++i) AddOrder(u"Ann", u"1", u"1");
  ASSERT_EQ(file->SetShareable(true), 0);
  struct Desk {
    ~Desk() { rename(400); }
    DBSession session;
    std::shared_ptr<DBFileUser> mine;
    std::function<void(std::size_t)> rename;
  };
  std::thread([&] {
    static thread_local std::unique_ptr<Desk> desk;
    desk = std::make_unique<Desk>();
    ASSERT_EQ(desk->session.OpenFileUser(desk->mine, engine.GetPath()), 0);
    desk->rename = [&, &mine = *desk->mine](std::size_t length) {
      DBTransaction transaction;
      for (DBRecordCursor cursor(mine, orders); cursor.GetNext();) {
        ASSERT_EQ(cursor.OpenRow(transaction), 0);
        ASSERT_EQ(Put(cursor, transaction, u"Customer", unistring(length, u'x')), 0);
      }
      ASSERT_EQ(transaction.Commit(), 0);
    };
    desk->rename(200);
  }).join();
  int count = 0;
  for (DBRecordCursor cursor(*file, orders); cursor.GetNext(); ++count)
    EXPECT_EQ(Get(cursor, u"Label"), "Order of " + std::string(400, 'x'));
  EXPECT_EQ(count, 100);
}

// Whoever closes a file looks whether others still share it.
TEST_F(DBSessionThreadsTest, WhoLooksAtOthersKeepsNobodyFromClosing) {
  NOT_FOR_GUESTS("both close it in one process");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession his;
  DBSession hers;
  std::shared_ptr<DBFileUser> first;
  std::shared_ptr<DBFileUser> second;
  ASSERT_EQ(his.OpenFileUser(first, engine.GetPath()), 0);
  ASSERT_EQ(hers.OpenFileUser(second, engine.GetPath()), 0);
  struct Sharing final : DBSharing {
    bool HasBegun(DBFile const&) const override {
      if (auto const act = std::exchange(whileHeLooks, nullptr)) std::thread(act).join();
      return false;
    }
    mutable std::function<void()> whileHeLooks;
  } sharing;
  sharing.whileHeLooks = [&] { EXPECT_EQ(hers.CloseFileUser(second), 0); };
  DBSharing::Install(&sharing);
  EXPECT_EQ(his.CloseFileUser(first), 0);
  DBSharing::Install(nullptr);
  EXPECT_FALSE(sharing.whileHeLooks);
}

// The other thread would go on with a session that isn't there any more.
TEST_F(DBSessionThreadsTest, ASessionWaitsForWhoLetsGoOfAFileWhileItEnds) {
  NOT_FOR_GUESTS("it has both files to itself");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  auto ending = std::make_unique<DBSession>();
  std::shared_ptr<DBFileUser> last;
  ASSERT_EQ(ending->OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(ending->CreateFileUser(last, engine.GetPath("Last.jkd12")), 0);
  struct Sharing final : DBSharing {
    bool HasBegun(DBFile const& closing) const override {
      if (std::this_thread::get_id() != mine) {
        Go();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        isClosed = true;
      } else if (&closing == last && !other.joinable()) {
        other = std::thread([this] {
          letGo();
          Go();
        });
        isClosing.wait(false);
      }
      return false;
    }
    void Go() const {
      isClosing = true;
      isClosing.notify_all();
    }
    std::thread::id const mine = std::this_thread::get_id();
    DBFile const* last = nullptr;
    std::function<void()> letGo;
    mutable std::thread other;
    mutable std::atomic<bool> isClosing{false}, isClosed{false};
  } sharing;
  sharing.last = last->GetMainFile();
  sharing.letGo = [&] { file.reset(); };
  DBSharing::Install(&sharing);
  ending.reset();
  EXPECT_TRUE(sharing.isClosed);
  sharing.other.join();
  DBSharing::Install(nullptr);
}

}  // namespace
}  // namespace Velmar
