#include <atomic>
#include <filesystem>
#include <thread>

#include "../support/FullDisks.h"
#include "../support/Killed.h"
#include "../support/WaitFor.h"
#include "HBTranLogManagerMain.h"
#include "Shop.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

constexpr int kInAll = 1000;

// Two files of one application, in a process of their own. What a transfer takes from the one it brings to the other.
class TwoAccounts : public Shop {
public:
  explicit TwoAccounts(std::string const& folder, bool isLogged = false) : Shop(folder) {
    if (!isLogged) return;
    HBTranLogManagerMain& log = HBTranLogManagerMain::instance();
    log.SetPrefLogPath(UniversalPath(unistring::FromUTF8(folder + "/log/")));
    log.SetPrefLogSize(2, 1);
    if (log.Startup() != 0) std::abort();
  }
  void TestBody() override {}

  bool Make() {
    SetUp();
    AddOrder(u"Ann", unistring::FromASCII(std::to_string(kInAll / 2)), u"1");
    return session.CloseFileUser(file) == 0 &&
           std::filesystem::copy_file(engine.GetPath(kNames[0]).StdioPath(),
                                      engine.GetPath(kNames[1]).StdioPath());
  }
  bool Open(int first = 0) {
    InstallIndexes();
    InstallCursors();
    for (int const i : {first, 1 - first}) {
      if (session.OpenFileUser(files[i], engine.GetPath(kNames[i])) != 0) return false;
    }
    HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
    orders = HBSerialKey<5>(files[0]->GetTableCatalog().GetKeyByName(u"Orders"));
    return true;
  }
  int GetAmount(int i) {
    DBRecordCursor cursor(*files[i], orders);
    return cursor.GetNext() ? std::stoi(Get(cursor, u"Quantity")) : -1;
  }
  bool Transfer(int amount) {
    DBTransaction transaction;
    for (int const i : {0, 1}) {
      int const now = GetAmount(i) + (i == 0 ? -amount : amount);
      DBRecordCursor cursor(*files[i], orders);
      if (!cursor.GetNext() ||
          Put(cursor, transaction, u"Quantity", unistring::FromASCII(std::to_string(now))) != 0)
        return false;
    }
    return transaction.Commit() == 0 && HBEngine::sEngine->GetCacheMgr()->FlushEntireCache();
  }
  bool AddToBoth(DBTransaction& transaction) {
    return std::all_of(std::begin(files), std::end(files), [&](auto const& each) {
      DBRecordCursor cursor(*each, orders);
      return cursor.Create(transaction) == 0 &&
             Put(cursor, transaction, u"Customer", std::u16string(5000, u'a')) == 0;
    });
  }
  void AddToShop() {
    file = files[0];
    AddOrder(u"Bob", u"0", u"1");
  }
  HBFile& GetBank() const { return *files[1]->GetMainFile(); }
  int CountIn(int i) const {
    int count = 0;
    for (DBRecordCursor cursor(*files[i], orders); cursor.GetNext();) ++count;
    return count;
  }
  bool AreSound() {
    return files[0]->GetMainFile()->Verify(nullptr) == 0 && files[1]->GetMainFile()->Verify(nullptr) == 0;
  }

private:
  static constexpr char const* kNames[] = {"Shop.jkd12", "Bank.jkd12"};
  std::shared_ptr<DBFileUser> files[2];
};

// The folder of both, as a process that has ended left them.
struct MadeAccounts : TestFolder {
  MadeAccounts() {
    EXPECT_EQ(WaitForProcess(StartProcess([&] { return TwoAccounts(GetPath()).Make() ? 0 : 1; })), 0);
  }
};

// When there is no room beside the files, what these are to get waits on another disk.
struct KillerOnADisk : Killer {
  KillerOnADisk(int after, bool isFull) : Killer(after), isFull(isFull) {}
  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
    std::error_code none;
    auto const path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), none);
    bool const isRefused = isFull && operation == kWrite && path.extension() == ".flush";
    return isRefused ? ENOSPC : Killer::Before(operation, descriptor, offset, size);
  }
  bool const isFull;
};

enum Place { kPlain, kLogged, kOnAFullDisk, kOnTwoDisks, kLoggedOnTwoDisks };

struct KilledCommitsCrashTest : testing::TestWithParam<Place> {};

// Before each of its writes in turn. The next process is killed as well, while it opens them, and begins with either.
TEST_P(KilledCommitsCrashTest, LeavesAllOrNothing) {
  constexpr int kLongestOpening = 12;  // in writes
  auto const copy = [](TestFolder const& from, TestFolder const& to) {
    std::filesystem::copy(from.GetPath(), to.GetPath(), std::filesystem::copy_options::recursive);
  };
  MadeAccounts const made;
  Place const place = GetParam();
  bool const isLogged = place == kLogged || place == kLoggedOnTwoDisks;
  int result = -1;
  int at = 0;
  for (; result == -1; ++at) {
    SCOPED_TRACE(testing::Message() << "killed at " << at << ", place " << place);
    TestFolder const folder;
    copy(made, folder);
    TestFolder const otherDisk("/dev/shm");
    if (place >= kOnTwoDisks) {
      std::string const bank = folder.GetPath() + "/Bank.jkd12", there = otherDisk.GetPath() + "/Bank.jkd12";
      std::filesystem::copy_file(bank, there);
      std::filesystem::remove(bank);
      std::filesystem::create_symlink(there, bank);
    }
    result = WaitForProcess(StartProcess([&] {
      TwoAccounts accounts(folder.GetPath(), isLogged);
      if (!accounts.Open() || !accounts.Transfer(1)) return 1;
      KillerOnADisk const killer(at, place == kOnAFullDisk);
      return accounts.Transfer(10) ? 0 : 1;
    }));
    int const first = at % 2;
    WaitForProcess(StartProcess([&] {
      TwoAccounts accounts(folder.GetPath(), isLogged);
      Killer const killer(at / 2 % kLongestOpening);
      return accounts.Open(first) ? 0 : 1;
    }));
    EXPECT_EQ(WaitForProcess(StartProcess([&] {
                TwoAccounts accounts(folder.GetPath(), isLogged);
                if (!accounts.Open(1 - first) || !accounts.AreSound()) return 1;
                return accounts.GetAmount(0) + accounts.GetAmount(1) == kInAll ? 0 : 2;
              })),
              0);
  }
  EXPECT_EQ(result, 0);
  EXPECT_GT(at, 10);
}

INSTANTIATE_TEST_SUITE_P(Places, KilledCommitsCrashTest,
                         testing::Values(kPlain, kLogged, kOnAFullDisk, kOnTwoDisks, kLoggedOnTwoDisks));

// Whoever ends what both have in common may be stopped, and then the journals are his.
TEST(CommitOfTwoFilesCrashTest, OpeningOneOfThemSoonGivesUpWhenAnotherProcessStandsStill) {
  struct ForBank : FileWatcher {
    explicit ForBank(bool kills) : kills(kills) { sWatcher = this; }
    ~ForBank() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      std::error_code none;
      auto const path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), none);
      if (path.filename() != "Bank.jkd12") return 0;
      if (kills && operation == kWrite) ::raise(SIGKILL);
      if (operation == kClose) ++closings;
      return 0;
    }
    void After(Operation, int) override {}
    bool const kills;
    std::atomic<int> closings{0};
  };
  MadeAccounts const folder;
  EXPECT_EQ(WaitForProcess(StartProcess([&] {
              TwoAccounts accounts(folder.GetPath());
              if (!accounts.Open() || !accounts.Transfer(1)) return 1;
              ForBank const killer(true);
              return accounts.Transfer(10) ? 0 : 2;
            })),
            -1);
  TwoAccounts accounts(folder.GetPath());
  File journal(UniversalPath(unistring::FromUTF8(folder.GetPath() + "/Bank.jkd12.flush")));
  ASSERT_EQ(journal.Open(File::kPermissionReadWrite), 0);
  {
    ForBank const attempts(false);
    EXPECT_FALSE(accounts.Open(1));
    EXPECT_LT(attempts.closings, 12);
  }
  EXPECT_EQ(journal.Close(), 0);
  EXPECT_TRUE(accounts.Open(1) && accounts.AreSound());
  EXPECT_EQ(accounts.GetAmount(0) + accounts.GetAmount(1), kInAll);
}

// By a large change, or since its disk stands still. Who waits for it has nothing of the other one yet.
TEST(CommitOfTwoFilesCrashTest, WhoeverKeepsOneFileKeepsNobodyFromTheOther) {
  MadeAccounts const folder;
  TwoAccounts accounts(folder.GetPath());
  DBTransaction transaction;
  ASSERT_TRUE(accounts.Open() && accounts.AddToBoth(transaction));
  ASSERT_EQ(transaction.Commit(), 0);  // the next one reads nothing of them
  ASSERT_TRUE(accounts.AddToBoth(transaction));
  accounts.GetBank().WriterGrab();
  std::atomic<pid_t> thread{0};
  std::thread payer([&] {
    thread = ::gettid();
    EXPECT_EQ(transaction.Commit(), 0);
  });
  EXPECT_TRUE(WaitUntilItWaits(thread));
  std::atomic<bool> isAdded{false};
  std::thread other([&] {
    accounts.AddToShop();
    isAdded = true;
  });
  EXPECT_TRUE(WaitFor([&] { return isAdded.load(); }, 30));
  accounts.GetBank().WriterRelease();
  payer.join();
  other.join();
}

// Its user has a quota, and the disk reports more: the log leaves to a flush what several files have in common, and that finds no room in one
// of them. Whoever heard of an error would enter it once more.
TEST(CommitOfTwoFilesCrashTest, IsThereOnceAnsweredWhenOneOfThemCannotGrow) {
  struct Quota : FullDisks {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      std::error_code none;
      auto const path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), none);
      return path.filename() == "Bank.jkd12" ? FullDisks::Before(operation, descriptor, offset, size) : 0;
    }
  };
  MadeAccounts const folder;
  EXPECT_EQ(WaitForProcess(StartProcess([&]() -> int {
              TwoAccounts accounts(folder.GetPath(), true);
              DBTransaction transaction;
              if (!accounts.Open() || !accounts.AddToBoth(transaction)) return 1;
              Quota const quota;
              ::_exit(transaction.Commit() == 0 ? 0 : 2);
            })),
            0);
  EXPECT_EQ(WaitForProcess(StartProcess([&] {
              TwoAccounts accounts(folder.GetPath(), true);
              if (!accounts.Open() || !accounts.AreSound()) return 1;
              return accounts.CountIn(0) == 2 && accounts.CountIn(1) == 2 ? 0 : 2;
            })),
            0);
}

// As by an application that ends. All that the commit needs is looked for, and it has every lock of the records.
TEST(CommitOfTwoFilesCrashTest, NothingIsStoredWhenSomebodyHasJustClosedOneOfThem) {
  struct Closer : FileWatcher {
    explicit Closer(HBFile& file) : file(file) { sWatcher = this; }
    ~Closer() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      std::error_code none;
      auto const path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), none);
      if (operation == kWrite && path.filename() == "Shop.jkd12" && !isClosed.exchange(true)) {
        EXPECT_EQ(file.Close(), 0);
      }
      return 0;
    }
    void After(Operation, int) override {}
    HBFile& file;
    std::atomic<bool> isClosed{false};
  };
  MadeAccounts const folder;
  TwoAccounts accounts(folder.GetPath());
  DBTransaction transaction;
  ASSERT_TRUE(accounts.Open() && accounts.AddToBoth(transaction));
  Closer const closer(accounts.GetBank());
  EXPECT_EQ(transaction.Commit(), kErrorFileClosed);
  EXPECT_TRUE(closer.isClosed);
  EXPECT_EQ(transaction.GetRowCount(), 2);
  transaction.Abort();
  EXPECT_EQ(accounts.CountIn(0), 1);
}

}  // namespace
}  // namespace Velmar
