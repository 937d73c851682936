#include <atomic>
#include <functional>
#include <random>
#include <set>
#include <thread>

#include "../support/Killed.h"
#include "Album.h"
#include "DeferredJob.h"

namespace Velmar {

namespace {

// Its orders say in a text what their pictures are, and both change together.
class Busy : public Album {
public:
  explicit Busy(std::string const& folder = {}) : Album(folder) {}
  void TestBody() override {}
  void Make() {
    SetUp();
    EXPECT_EQ(session.CloseFileUser(file), 0);
  }

  // Sessions put, replace, copy and delete pictures until it is over.
  void Work(std::atomic<bool>& isOver, std::function<void(DBFileUser&)> const& whenBusy) {
    InstallContainers();
    InstallIndexes();
    InstallCursors();
    orders = HBSerialKey<5>(kOrders);
    std::shared_ptr<DBFileUser> first;
    ASSERT_EQ(session.OpenFileUser(first, engine.GetPath()), 0);
    ASSERT_EQ(first->SetShareable(true), 0);
    std::atomic<int> commits{0};
    std::vector<std::thread> threads;
    for (unsigned seed = 1; seed <= 3; ++seed) {
      threads.emplace_back([&, seed] {
        DBSession own;
        std::shared_ptr<DBFileUser> user;
        ASSERT_EQ(own.OpenFileUser(user, engine.GetPath()), 0);
        for (std::mt19937 random(seed); !isOver; ++commits) ChangeSome(*user, random);
        EXPECT_EQ(own.CloseFileUser(user), 0);
      });
    }
    while (commits < 30) ::usleep(100);
    whenBusy(*first);
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(session.CloseFileUser(first), 0);
  }

  // Ends the process before the database knows what lies beside it.
  void AddAndDie() {
    InstallContainers();
    InstallIndexes();
    InstallCursors();
    orders = HBSerialKey<5>(kOrders);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    AddPicture(u"Secure", Picture('b'));
    AddPicture(u"Open", Picture('e'));
    std::filesystem::resize_file(GetFolder() + "/Orders/Open/photo.jpg", 3);
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    EXPECT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(file->Pause(kDBLockR, 0), 0);
    EXPECT_EQ(PutPicture(cursor, transaction, u"Secure", Picture('c')), 0);
    EXPECT_EQ(PutPicture(cursor, transaction, u"Open", Picture('e')), 0);  // instead of the damaged file
    EXPECT_EQ(GetFiles().size(), 4u);
    Killer const killer(0);
    EXPECT_EQ(file->Resume(), 0);
    EXPECT_EQ(PutPicture(cursor, transaction, u"Open", Picture('d')), 0);
    static_cast<void>(file->GetMainFile()->Flush());
  }
  // None has been added meanwhile.
  void CheckNextOpening() {
    InstallContainers();
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    EXPECT_EQ(GetFiles().size(), file->GetTableProxy(HBSerialKey<5>(kOrders)).GetRowCount());
    EXPECT_EQ(session.CloseFileUser(file), 0);
  }

  // Every record, count and file, one by one.
  void Check() {
    InstallContainers();
    InstallIndexes();
    InstallCursors();
    orders = HBSerialKey<5>(kOrders);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    GetCounts();
    std::map<std::uint64_t, std::uint32_t> counts;
    std::set<std::uint64_t> outside;
    EXPECT_GT(file->GetTableProxy(orders).GetRowCount(), 5u);
    for (DBRecordCursor cursor(*file, orders); cursor.GetNext();) {
      std::string const seeds = Get(cursor, u"Customer");
      for (int i = 0; i < 3; ++i) {
        DBData value;
        ASSERT_EQ(GetValue(cursor, kFields[i], value), 0);
        std::string const expected = Picture(static_cast<unsigned>(seeds[i]));
        EXPECT_EQ(Content(value), expected.empty() ? "none" : expected);
        if (expected.empty()) continue;
        ++counts[value.GetBinaryData().GetKey().GetValue()];
        if (i != 0) outside.insert(value.GetBinaryData().GetKey().GetValue());
      }
    }
    std::map<std::uint64_t, std::uint32_t> stored;
    for (HBSerialKey<5> const& entry : LibraryEntry::GetAll(file->GetMainFile(), orders))
      stored[entry.GetValue()] = LibraryEntry::GetCount(file->GetMainFile(), orders, entry);
    EXPECT_EQ(stored, counts);
    EXPECT_EQ(GetFiles().size(), outside.size());
    EXPECT_EQ(session.CloseFileUser(file), 0);
  }

private:
  static constexpr std::uint64_t kOrders = 129;
  static constexpr char16_t const* kFields[] = {u"Inside", u"Secure", u"Open"};
  static constexpr char kPictures[] = "abcdefghijklmnopqrstuvwxyz";

  static std::string Picture(unsigned seed) {
    constexpr std::size_t kSizes[] = {300, 40000, 200000};
    return seed == 'a' ? std::string() : Noise(kSizes[seed % 3], seed);
  }

  void ChangeSome(DBFileUser& user, std::mt19937& random) const {
    DBTransaction transaction;
    for (unsigned i = 0; i <= random() % 3; ++i) {
      DBRecordCursor cursor(user, orders);
      bool const isNew = cursor.GetTableProxy().GetRowCount() < 20;
      if (isNew) {
        if (cursor.Create(transaction) != 0) continue;
      } else {
        for (unsigned steps = random() % 20 + 1; steps != 0 && cursor.GetNext(); --steps) {
        }
        if (!cursor.RowExists()) continue;
        unsigned const what = random() % 4;
        if (what == 0) {
          static_cast<void>(cursor.Delete(transaction));  // others may have it
          continue;
        }
        if (what == 1) {
          DBRecordCursor copy(user, orders);
          static_cast<void>(copy.Create(transaction, &cursor));
          continue;
        }
      }
      unistring seeds;
      for (int f = 0; f < 3; ++f) seeds += static_cast<char16_t>(kPictures[random() % 26]);
      if (Put(cursor, transaction, u"Customer", seeds) != 0) continue;
      for (int f = 0; f < 3; ++f)
        EXPECT_EQ(PutPicture(cursor, transaction, kFields[f], Picture(seeds[f])), 0);
    }
    if (random() % 4 == 0) {
      transaction.Abort();
    } else {
      static_cast<void>(transaction.Commit());
    }
  }
};

}  // namespace

TEST(DBContainersThreadsTest, SessionsDoNotLosePicturesOfEachOther) {
  TestFolder const folder;
  Busy(folder.GetPath()).Make();
  {
    std::atomic<bool> isOver{false};
    Busy(folder.GetPath()).Work(isOver, [&](DBFileUser&) {
      ::usleep(300000);
      isOver = true;
    });
  }
  Busy(folder.GetPath()).Check();
}

class PicturesThreadsTest : public Album {};

// One record, whose pictures come and go.
TEST_F(PicturesThreadsTest, WhoReadsAlwaysSeesOne) {
  HBSerialKey<9> const row = AddPicture(u"Inside", Noise(3000, 0));
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<bool> isOver{false};
  std::atomic<int> count{0};
  std::vector<std::thread> readers;
  for (int i = 0; i < 2; ++i) {
    readers.emplace_back([&] {
      DBSession own;
      std::shared_ptr<DBFileUser> user;
      ASSERT_EQ(own.OpenFileUser(user, engine.GetPath()), 0);
      for (; !isOver; ++count) {
        DBRecordCursor const cursor(*user, orders, row);
        EXPECT_EQ(GetPicture(cursor, u"Inside").size(), 3000u);
      }
      EXPECT_EQ(own.CloseFileUser(user), 0);
    });
  }
  for (unsigned i = 1; i <= 300 || count < 1000; ++i) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    ASSERT_EQ(PutPicture(cursor, transaction, u"Inside", Noise(3000, i)), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  isOver = true;
  for (std::thread& reader : readers) reader.join();
}

// Whoever sweeps knows only of what was there when he began.
TEST_F(PicturesThreadsTest, WhatIsDeletedDuringASweepGoesWithTheNextOne) {
  static std::vector<std::unique_ptr<DeferredJob>> jobs;
  static std::function<void()> meanwhile;
  HBSerialKey<9> const first = AddPicture(u"Open", "first");
  HBSerialKey<9> const second = AddPicture(u"Open", "second");
  DBSession::SetJobQueue([](std::unique_ptr<DeferredJob> job) {
    jobs.push_back(std::move(job));
    return true;
  });
  meanwhile = [&] { std::thread([&] { Delete(second); }).join(); };
  DBContainerCalls::SetRCDeleteFromCisternCall(
      [](DBBinaryData&, UniversalPath const&, UniversalPath const&, std::uint64_t, bool) {
        if (auto const call = std::exchange(meanwhile, nullptr)) call();
        return Error();
      });
  Delete(first);
  while (!jobs.empty()) {
    std::unique_ptr<DeferredJob> job = std::move(jobs.back());
    jobs.pop_back();
    DBSession::PerformDeferredJob(std::move(job));
  }
  DBContainerCalls::SetRCDeleteFromCisternCall(nullptr);
  DBSession::SetJobQueue(nullptr);
  EXPECT_EQ(GetFiles(), std::vector<std::string>());
}

TEST(DBContainersCrashTest, FilesOfLostRecordsGoWithTheNextOpening) {
  TestFolder const folder;
  auto const inProcess = [&](void (Busy::*work)()) {
    return WaitForProcess(StartProcess([&] {
      (Busy(folder.GetPath()).*work)();
      return testing::Test::HasFailure();
    }));
  };
  ASSERT_EQ(inProcess(&Busy::Make), 0);
  ASSERT_EQ(inProcess(&Busy::AddAndDie), -1);
  ASSERT_EQ(inProcess(&Busy::CheckNextOpening), 0);
}

// Some are killed while the file is paused again and again, as for copies.
TEST(DBContainersCrashTest, NothingIsLeftWithoutARecordOrMissing) {
  struct {
    useconds_t after;
    int pauses;
  } const kills[] = {{0, 0}, {1000, 0}, {5000, 0}, {20000, 0}, {50000, 0}, {1000, 10}, {1000, 30}};
  for (auto const& kill : kills) {
    SCOPED_TRACE(kill.after);
    SCOPED_TRACE(kill.pauses);
    TestFolder const folder;
    ASSERT_EQ(WaitForProcess(StartProcess([&] {
                Busy(folder.GetPath()).Make();
                return testing::Test::HasFailure();
              })),
              0);
    RunAndKill(kill.after, [&](std::function<void()> const& ready) {
      std::atomic<bool> isOver{false};
      Busy(folder.GetPath()).Work(isOver, [&](DBFileUser& file) {
        for (int i = 0; i < kill.pauses; ++i) {
          static_cast<void>(file.Resume());
          ::usleep(1000);
          EXPECT_EQ(file.Pause(kDBLockR, 60), 0);
        }
        ready();
      });
    });
    ASSERT_EQ(WaitForProcess(StartProcess([&] {
                Busy(folder.GetPath()).Check();
                return testing::Test::HasFailure();
              })),
              0);
  }
}

}  // namespace Velmar
