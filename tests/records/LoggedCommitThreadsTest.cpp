/*
 * Lets an engine with a transaction log work in child processes that are killed, leave without
 * closing the file, or are refused memory, and then looks at the file, often from a fresh process.
 * LoggedShop has both halves: methods that work until the process ends, and methods that open the
 * file again and judge it. What a killed process had achieved is counted in shared memory, which
 * the test still has afterwards. For want of memory, a test counts up the request that is refused
 * until a run gets by without reaching it.
 */
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <new>
#include <random>
#include <thread>
#include <utility>

#include "../support/Killed.h"
#include "../support/Sanitized.h"
#include "DBDamagedFile.h"
#include "HBTranLogManagerMain.h"
#include "Shop.h"
#include "vaultine/tranlog/HBTranLogFile.h"

namespace {
thread_local int sRequestsLeft = 0;  // for memory, until this thread is refused one
}

// Is true once, for the request that brings the count to 0: with 3 the third request is refused,
// and those after it are served again. At 0 nothing is refused. A count that is still above 0
// afterwards therefore means that the work needed fewer requests.
bool IsMemoryRefused() noexcept { return sRequestsLeft > 0 && --sRequestsLeft == 0; }

namespace Velmar {
namespace {

constexpr int kThreads = 4;
using Reported = std::atomic<int>;  // commits of a thread that have answered, in memory that outlives a kill

// A shop whose engine has a log, in a process of its own.
class LoggedShop : public Shop {
public:
  // The log has to run before a file is opened. Abort is enough for an error, since the parent
  // sees a child that did not end with 0.
  explicit LoggedShop(std::string const& folder) : Shop(folder) {
    HBTranLogManagerMain& log = HBTranLogManagerMain::instance();
    log.SetPrefLogPath(UniversalPath(unistring::FromUTF8(folder + "/log/")));
    log.SetPrefLogSize(2, 1);
    if (log.Startup() != 0) std::abort();
  }
  // GoogleTest leaves this one pure virtual; with it the shop can be made as a plain object,
  // outside a test.
  void TestBody() override {}

  template <class Ready>
  void CommitWithoutEnd(Reported* reported, Ready const& ready) {
    SetUp();
    if (file->SetShareable(true) != 0) std::abort();
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) threads.emplace_back([&, i] { CommitOrders(i, reported[i]); });
    while (reported[0] == 0) ::usleep(100);
    // By now the first thread has at least one commit that was answered. The joins after this do
    // not return, because the threads commit until the process is killed.
    ready();
    for (std::thread& thread : threads) thread.join();
  }

  // What is wrong, or nothing.
  std::string Check(Reported const* reported) {
    Open();
    int counts[kThreads] = {};
    for (DBRecordCursor cursor(*file, orders); cursor.GetNext();) {
      int const thread = std::stoi(Get(cursor, u"Customer"));
      std::string const quantity = Get(cursor, u"Quantity");
      // Each thread numbers its orders from 1, so its records have to come as 1, 2, 3 without a
      // gap. Total must be 7 times that number, as the price is 7; another value would mean that
      // only a part of the record was written.
      if (std::stoi(quantity) != ++counts[thread]) return "out of order: " + quantity;
      if (Get(cursor, u"Total") != std::to_string(7 * counts[thread])) return "half a record: " + quantity;
    }
    for (int i = 0; i < kThreads; ++i) {
      // A kill may fall between the answer of a commit and the note of it, so one more than
      // reported is right. With 41 reported, 41 or 42 orders pass, 40 means that one was lost.
      if (counts[i] < reported[i] || counts[i] > reported[i] + 1)
        return std::to_string(reported[i]) + " reported, " + std::to_string(counts[i]) + " there";
    }
    return session.CloseFileUser(file) == 0 ? "" : "not closed";
  }

  bool OpenAccounts(int count) {
    SetUp();
    {
      DBTransaction transaction;
      DBRecordCursor cursor(*file, orders);
      for (int i = 0; i < count; ++i) {
        if (cursor.Create(transaction) != 0 || Put(cursor, transaction, u"Quantity", u"100") != 0)
          return false;
      }
      if (transaction.Commit() != 0) return false;
    }
    return session.CloseFileUser(file) == 0;
  }
  template <class Ready>
  void TransferWithoutEnd(int sessions, Reported& transfers, Ready const& ready) {
    Open();
    std::vector<std::uint64_t> rows;
    for (DBRecordCursor cursor(*file, orders); cursor.GetNext();)
      rows.push_back(cursor.GetRowKey().GetValue());
    if (file->SetShareable(true) != 0) std::abort();
    std::vector<std::thread> threads;
    for (int i = 0; i < sessions; ++i) threads.emplace_back([&] { Transfer(rows, transfers); });
    while (transfers == 0) ::usleep(100);
    ready();
    for (std::thread& thread : threads) thread.join();
  }
  [[noreturn]] void DepositAndVanish() {
    Open();
    DBTransaction transaction;
    DBRecordCursor account(*file, orders);
    // The process leaves by _exit, without closing the file or running destructors, so the deposit
    // stays where the commit has put it.
    bool const isDone = account.GetNext() && Add(account, transaction, account.GetRowKey().GetValue(), 5) &&
                        transaction.Commit() == 0;
    ::_exit(isDone ? 0 : 1);
  }
  // Somebody copies the file meanwhile, and lets the others work.
  [[noreturn]] void DepositAmidAPauseAndVanish() {
    Open();
    // The commit falls between Pause and Resume, and the transaction is gone before the file
    // resumes. Each step depends on the one before, so a failure anywhere shows in the exit
    // status.
    bool isDone = file->Pause(kDBLockNone, 0) == 0;
    {
      DBTransaction transaction;
      DBRecordCursor account(*file, orders);
      isDone = isDone && account.GetNext() && Add(account, transaction, account.GetRowKey().GetValue(), 5) &&
               transaction.Commit() == 0;
    }
    ::_exit(isDone && file->Resume() == 0 ? 0 : 1);
  }
  // How often its first record has changed.
  int CountChanges() {
    Open();
    return static_cast<int>(DBRecordCursor(*file, orders, HBSerialKey<9>(1)).GetModCount());
  }
  [[noreturn]] void AddCalculationAndVanish() {
    Open();
    // The count of changes goes back as the exit status, which has room for values up to 255 only.
    AddFields({{u"Double", kDataNumber, 0, 0, u"Quantity * 2"}});
    ::_exit(static_cast<int>(DBRecordCursor(*file, orders, HBSerialKey<9>(1)).GetModCount()));
  }
  // What its user reads, and whether the file is sound all the same.
  std::string TryToOpen() {
    InstallIndexes();
    InstallCursors();
    DBError const error = session.OpenFileUser(file, engine.GetPath());
    // Only the refusal to open the file is looked into further; any other result comes back as its
    // number. The file must also pass Verify, so that the message is about the log and not about
    // damage.
    if (error != kErrorCannotOpenFile) return std::to_string(error.GetCode());
    DBError const verified = DBDamagedFile(engine.GetPath()).Verify(nullptr, nullptr, nullptr);
    if (verified != 0) return "verified with " + std::to_string(verified.GetCode());
    return error.GetFileOpenErrorMessage().ToUTF8();
  }
  // Whether a commit of two orders was whole or not there, and the next one as ever, whichever request for memory was refused.
  bool OutlivesWantOfMemory() {
    SetUp();
    std::size_t before = 0;
    for (int n = 1;; ++n) {
      // Refuses request n of the commit, with n growing by one per round. The first round in which
      // nothing was refused has gone past the last request and ends the test.
      sRequestsLeft = n;
      bool const isDone = AddTwoOrders();
      bool const isRefused = std::exchange(sRequestsLeft, 0) == 0;
      std::size_t const count = GetOrders(*file).size();
      // Two orders more, or none: one alone would be half a commit. The second call runs with
      // memory at hand and has to succeed, which it could not if the refused commit had left
      // something locked.
      if (count != before + (isDone ? 2 : 0) || !AddTwoOrders()) return false;
      if (!isRefused) return session.CloseFileUser(file) == 0;
      before = count + 2;
    }
  }
  // Whether all that was committed is there, whichever request of a flush found no memory at all.
  bool OutlivesFlushesWithoutMemory() {
    SetUp();
    for (int n = 1;; ++n) {
      if (!AddTwoOrders()) return false;
      // A handler that throws replaces the present one, so nothing can free memory and let the
      // request be tried again. The former one is put back before the file is closed.
      std::new_handler const reserve = std::set_new_handler([] { throw std::bad_alloc(); });
      sRequestsLeft = n;
      Error const flushed = file->GetMainFile()->Flush();
      bool const isRefused = std::exchange(sRequestsLeft, 0) == 0;
      std::set_new_handler(reserve);
      static_cast<void>(session.CloseFileUser(file));
      Open();
      // Each round has committed two orders before its flush, so round n has to find 2n after
      // opening the file again. The flush and the close may fail, the orders may not be missing.
      if (GetOrders(*file).size() != std::size_t(2 * n)) return false;
      if (!isRefused) return flushed == 0 && session.CloseFileUser(file) == 0;
    }
  }
  // Whoever reads a value hears that there is no memory, or gets all of it, whichever request was refused.
  bool ReadsWholeValues() {
    SetUp();
    AddFields(
        {{u"Letter", kDataText, DBField::kUnstored, 0, u"Substitute(\"Dear Ann, \"; \"Ann\"; Customer)"}});
    AddOrder(u"Somebody with a name that has no room in the value itself", u"1", u"1");
    for (char16_t const* const field : {u"Customer", u"Letter"}) {
      std::string whole;
      // At 0 nothing is refused, which yields the whole value to compare with. Then request 1, 2
      // and so on is refused, until a run leaves some of the count over; n becomes -2 there, and
      // the loop ends.
      for (int n = 0; n >= 0; ++n) {
        std::string value = "#2";
        std::thread([&] {  // which has nothing at hand
          sRequestsLeft = n;
          try {
            DBRecordCursor order(*file, orders);
            if (order.GetNext()) value = Get(order, field);
          } catch (std::bad_alloc const&) {
          }
          if (std::exchange(sRequestsLeft, 0) != 0) n = -2;
        })
            .join();
        if (whole.empty()) whole = value;
        // Either the complete text or "#2", which also stands for an exception; a shortened text
        // would fail.
        if (value != whole && value != "#2") return false;
      }
    }
    return session.CloseFileUser(file) == 0;
  }
  int CountMoney() {
    Open();
    int sum = 0;
    for (DBRecordCursor cursor(*file, orders); cursor.GetNext();) sum += std::stoi(Get(cursor, u"Quantity"));
    // A file that can't be closed gives -1, which no expected sum matches.
    return session.CloseFileUser(file) == 0 ? sum : -1;
  }

private:
  bool AddTwoOrders() {
    try {
      DBTransaction transaction;
      DBRecordCursor one(*file, orders);
      DBRecordCursor other(*file, orders);
      return one.Create(transaction) == 0 && Put(one, transaction, u"Quantity", u"1") == 0 &&
             other.Create(transaction) == 0 && Put(other, transaction, u"Quantity", u"2") == 0 &&
             transaction.Commit() == 0;
    } catch (std::bad_alloc const&) {
      return false;
    }
  }
  // For a file that an earlier process has made. The key of the table is looked up by name, since
  // this process has not created the table itself.
  void Open() {
    InstallIndexes();
    InstallCursors();
    if (DBError const error = session.OpenFileUser(file, engine.GetPath()); error != 0) {
      std::fprintf(stderr, "opened with %d\n", error.GetCode());
      std::abort();
    }
    orders = HBSerialKey<5>(file->GetTableCatalog().GetKeyByName(u"Orders"));
  }

  bool Add(DBRecordCursor& account, DBTransaction& transaction, std::uint64_t row, int amount) {
    account.Set(HBSerialKey<9>(row));
    // OpenRow comes before the balance is read. Otherwise two sessions could start from the same
    // 100, and one of the changes would be lost.
    if (account.OpenRow(transaction) != 0) return false;
    int const balance = std::stoi(Get(account, u"Quantity")) + amount;
    return Put(account, transaction, u"Quantity", unistring::FromASCII(std::to_string(balance))) == 0;
  }
  void Transfer(std::vector<std::uint64_t> const& rows, Reported& transfers) {
    DBSession own;
    std::shared_ptr<DBFileUser> user;
    if (own.OpenFileUser(user, engine.GetPath()) != 0) std::abort();
    DBRecordCursor account(*user, orders);
    std::mt19937 random(std::random_device{}());
    for (;;) {
      std::size_t const from = random() % rows.size();
      // Never picks the account the money comes from: the step is at least 1 and less than the
      // number of rows. Of 1000 rows, 999 with a step of 999 leads to 998. There have to be at
      // least two rows.
      std::size_t const to = (from + 1 + random() % (rows.size() - 1)) % rows.size();
      DBTransaction transaction;
      bool const isDone = Add(account, transaction, rows[from], -7) &&
                          Add(account, transaction, rows[to], 7) && transaction.Commit() == 0;
      // A transfer that fails, say because another session has one of the records, is taken back
      // whole and not counted, and the next one is tried.
      isDone ? static_cast<void>(++transfers) : transaction.Abort();
    }
  }

  void CommitOrders(int thread, Reported& reported) {
    DBSession own;
    std::shared_ptr<DBFileUser> user;
    if (own.OpenFileUser(user, engine.GetPath()) != 0) std::abort();
    DBRecordCursor cursor(*user, orders);
    for (int number = 1;; ++number) {
      DBTransaction transaction;
      bool const committed =
          cursor.Create(transaction) == 0 &&
          Put(cursor, transaction, u"Customer", unistring::FromASCII(std::to_string(thread))) == 0 &&
          Put(cursor, transaction, u"Quantity", unistring::FromASCII(std::to_string(number))) == 0 &&
          Put(cursor, transaction, u"Price", u"7") == 0 && transaction.Commit() == 0;
      if (!committed) std::abort();
      // Written only after the commit has answered, as the check takes this number for a promise.
      reported = number;
    }
  }
};

TEST(LoggedCommitThreadsTest, RecordsThatWereAnsweredForSurviveKills) {
  // Shared and anonymous, so a child process writes into the same pages and its last numbers are
  // still there after the kill.
  void* const memory =
      ::mmap(nullptr, sizeof(Reported) * kThreads, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  Reported* const reported = static_cast<Reported*>(memory);
  for (int round = 0; round < 4; ++round) {
    SCOPED_TRACE(round);
    TestFolder const folder;
    for (int i = 0; i < kThreads; ++i) reported[i] = 0;
    // The time grows from 100,000 to 970,000 microseconds over the four rounds, so the kills fall
    // into different stages of the work.
    RunAndKill(static_cast<useconds_t>(100'000 + 290'000 * round),
               [&](auto&& ready) { LoggedShop(folder.GetPath()).CommitWithoutEnd(reported, ready); });
    bool isLogged = false;  // rather than flushed with each commit
    for (char const* const name : {"/log/restore_001.qntl", "/log/restore_002.qntl"}) {
      HBTranLogFile log(UniversalPath(unistring::FromUTF8(folder.GetPath() + name)), 0);
      isLogged = isLogged || (log.OpenToRead() == HBTranLogFileStatus::kOpened && !log.IsEmpty());
    }
    // Without this the test could pass with a log that was never written.
    EXPECT_TRUE(isLogged);
    EXPECT_EQ(WaitForProcess(StartProcess([&] {
                std::string const fault = LoggedShop(folder.GetPath()).Check(reported);
                std::printf("%s", fault.c_str());
                return fault.empty() ? 0 : 1;
              })),
              0);
    EXPECT_GT(reported[0], 0);
  }
  ::munmap(memory, sizeof(Reported) * kThreads);
}

// Whether the shop is whole after a moment without memory.
void ExpectToOutlive(bool (LoggedShop::*moment)()) {
#ifdef VELMAR_SANITIZED
  GTEST_SKIP() << "the sanitizers ask for memory in their own way";
#endif
  TestFolder const folder;
  EXPECT_EQ(WaitForProcess(StartProcess([&] {
              ::alarm(300);  // who waits for ever
              return (LoggedShop(folder.GetPath()).*moment)() ? 0 : 1;
            })),
            0);
}

// Nor does it keep those waiting who commit afterwards.
TEST(LoggedCommitThreadsTest, WantOfMemoryPartsNoCommit) {
  ExpectToOutlive(&LoggedShop::OutlivesWantOfMemory);
}

// What it has taken from the cache would never reach the disk, and the file would not show it.
TEST(LoggedCommitThreadsTest, WantOfMemoryLosesNothingOfAFlush) {
  ExpectToOutlive(&LoggedShop::OutlivesFlushesWithoutMemory);
}

TEST(LoggedCommitThreadsTest, WantOfMemoryLeavesNoValueHalf) {
  ExpectToOutlive(&LoggedShop::ReadsWholeValues);
}

// Sixteen sessions move money between accounts: killed at any moment, they leave all of it.
TEST(LoggedCommitThreadsTest, TransfersAreWholeOrNotAtAll) {
  constexpr int kAccounts = 1000;
  TestFolder const folder;
  void* const memory =
      ::mmap(nullptr, sizeof(Reported), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  Reported& transfers = *static_cast<Reported*>(memory);
  auto const run = [&](auto const& work) {
    // Each piece of work gets a process and a shop of its own, so nothing but the files passes
    // from one to the next.
    return WaitForProcess(StartProcess([&] { return work(LoggedShop(folder.GetPath())) ? 0 : 1; })) == 0;
  };
  ASSERT_TRUE(run([](LoggedShop&& shop) { return shop.OpenAccounts(kAccounts); }));
  char const* const wanted = std::getenv("VELMAR_KILLS");
  // VELMAR_KILLS sets the number of rounds; without it there are two.
  for (int round = 0; round < (wanted ? std::atoi(wanted) : 2); ++round) {
    transfers = 0;
    // The remainder applies to the product alone, so the time stays between 100,000 and 800,000
    // microseconds: 273,000 in round 1, and 265,000 in round 5, where 865,000 wraps round.
    RunAndKill(static_cast<useconds_t>(100'000 + 173'000 * round % 700'000),
               [&](auto&& ready) { LoggedShop(folder.GetPath()).TransferWithoutEnd(16, transfers, ready); });
    EXPECT_GT(transfers, 0);
    ASSERT_TRUE(run([&](LoggedShop&& shop) {
      int const money = shop.CountMoney();
      // Every transfer takes 7 from one account and gives 7 to another, so the sum stays at
      // 100,000 unless half of one was kept.
      if (money != 100 * kAccounts) std::fprintf(stderr, "%d\n", money);
      return money == 100 * kAccounts;
    })) << "round "
        << round;
  }
  ::munmap(memory, sizeof(Reported));
}

// Whoever has locked a record there takes it for changed by others when its count goes on.
TEST(LoggedCommitThreadsTest, AfterAKillNoFieldIsCalculatedOnceMore) {
  TestFolder const folder;
  auto const run = [&](auto const& work) {
    return WaitForProcess(StartProcess([&] { return work(LoggedShop(folder.GetPath())); }));
  };
  ASSERT_EQ(run([](LoggedShop&& shop) { return shop.OpenAccounts(1) ? 0 : 1; }), 0);
  int const before = run([](LoggedShop&& shop) { return shop.CountChanges(); });
  int const calculated = run([](LoggedShop&& shop) -> int { shop.AddCalculationAndVanish(); });
  // Adding the calculated field changes the record once. The process then vanishes, and opening
  // the file again must bring that change back without calculating the field anew, which would
  // raise the count further.
  EXPECT_EQ(calculated, before + 1);
  EXPECT_EQ(run([](LoggedShop&& shop) { return shop.CountChanges(); }), calculated);
}

// The copy has the file as it was, and the log nothing of what is committed meanwhile.
TEST(LoggedCommitThreadsTest, CommitsAmidAPauseAreThereAfterIt) {
  TestFolder const folder;
  auto const run = [&](auto const& work) {
    return WaitForProcess(StartProcess([&] { return work(LoggedShop(folder.GetPath())) ? 0 : 1; })) == 0;
  };
  ASSERT_TRUE(run([](LoggedShop&& shop) { return shop.OpenAccounts(1); }));
  // The return type has to be spelled out, since the body only calls a function that does not
  // return.
  ASSERT_TRUE(run([](LoggedShop&& shop) -> bool { shop.DepositAmidAPauseAndVanish(); }));
  // The 100 of the account and the 5 that were deposited during the pause.
  EXPECT_TRUE(run([](LoggedShop&& shop) { return shop.CountMoney() == 105; }));
}

// Its last commits are nowhere else: the file waits for the log, and tells where that should be.
TEST(LoggedCommitThreadsTest, AFileTellsThatItsLogIsMissing) {
  TestFolder const folder;
  std::string const log = folder.GetPath() + "/log", elsewhere = folder.GetPath() + "/elsewhere";
  auto const run = [&](auto const& work) {
    return WaitForProcess(StartProcess([&] { return work(LoggedShop(folder.GetPath())) ? 0 : 1; })) == 0;
  };
  ASSERT_TRUE(run([](LoggedShop&& shop) { return shop.OpenAccounts(1); }));
  ASSERT_TRUE(run([](LoggedShop&& shop) -> bool { shop.DepositAndVanish(); }));

  // With the folder moved away, the next process starts its log in the usual place but does not
  // find the deposit there.
  std::filesystem::rename(log, elsewhere);
  EXPECT_TRUE(run([&](LoggedShop&& shop) {
    std::string const reason = shop.TryToOpen();
    bool const tells = reason.ends_with("the log of its last changes is missing: " + log + "/");
    if (!tells) std::printf("%s\n", reason.c_str());
    return tells;
  }));
  // That process may have made a new log folder, which would be in the way of moving the old one
  // back.
  std::filesystem::remove_all(log);
  std::filesystem::rename(elsewhere, log);
  // With its log back the file opens again, and the deposit is there: 105.
  EXPECT_TRUE(run([](LoggedShop&& shop) { return shop.CountMoney() == 105; }));
}

}  // namespace
}  // namespace Velmar
