/*
 * Checks how much of a cloud file has to travel again when a guest reopens it, and when the copy
 * left on the disk may serve. SetUp fills the shop with 600 long orders. Open then logs in,
 * compares the guest's orders with the host's and returns the received bytes in units of 500: 600
 * or more means that all records came, less than 150 that the copy gave most of them. Between two
 * openings the tests change records, rights or the copy itself; whileOpen acts while the guest
 * still has the file.
 */
#include "vaultine/remote/KeptRecords.h"

#include <filesystem>
#include <fstream>

#include "../support/FileFaults.h"
#include "CloudFactory.h"
#include "HBFile.h"
#include "SharedShop.h"
#include "support/ApplicationInfo.h"
#include "support/KeyStorage.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

namespace fs = std::filesystem;

// A shop whose host is of the cloud, and somebody who opens it day by day.
class KeptRecordsTest : public SharedShop {
protected:
  // The bounds of the tests lie far apart by these numbers: all records are at least 600 * 500 =
  // 300000 bytes, while a reopening must stay below 600 / 4 * 500 = 75000.
  static constexpr int kOrders = 600;
  static constexpr std::size_t kLong = 500;  // letters of each

  void SetUp() override {
    // Set before the shop opens anything, so that the copies come to lie below the test's own
    // folder, the one place where FindCopies looks.
    for (int const number : kFolders) Directory::SetDirectory(number, Directory(folder.Get("")));
    ApplicationInfo::SetApplicationType(1);
    CloudFactory::SetCloud20Flag();
    SharedShop::SetUp();
    DBTransaction changes;
    for (int i = 0; i < kOrders; ++i) {
      DBRecordCursor order(*file, orders);
      ASSERT_EQ(order.Create(changes), 0);
      ASSERT_EQ(
          Put(order, changes, u"Customer", unistring::FromUTF8(std::to_string(i)) + unistring(kLong, u'x')),
          0);
    }
    ASSERT_EQ(changes.Commit(), 0);
  }
  void TearDown() override {
    // The shop closes first, still under the settings with which it was opened. These belong to
    // the whole process and would reach the next test if they weren't put back.
    SharedShop::TearDown();
    CloudFactory::TestWith(0);
    ApplicationInfo::SetApplicationType(former);
    for (int const number : kFolders) Directory::SetDirectory(number, {});
  }

  void Change(std::uint64_t row, unistring const& customer) {
    DBTransaction changes;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(row));
    ASSERT_EQ(order.OpenRow(changes), 0);
    ASSERT_EQ(Put(order, changes, u"Customer", customer), 0);
    ASSERT_EQ(changes.Commit(), 0);
  }
  // All records are right. How many of them have travelled, more or less.
  int Open(DBAuthenticationInfo const& who = {u"Ann", u"rose"}) {
    DBSession hers(who);
    std::shared_ptr<DBFileUser> remote;
    EXPECT_EQ(hers.OpenFileUser(remote, path), 0);
    // Minus one would pass for a small transfer, but then the expectation above has already failed
    // the test.
    if (!remote) return -1;
    RCConnection& host = *remote->GetMainFile()->GetConnection();
    std::vector<RCStatsItem> items;
    // Counting begins after the login and ends after whileOpen, so the result leaves out what
    // opening costs and includes what the hook makes travel.
    host.SetStatsGathering(true);
    EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
    if (whileOpen) whileOpen(*remote);
    host.GetAndResetStatsInfo(items, true);
    host.SetStatsGathering(false);
    std::uint64_t bytes = 0;
    for (RCStatsItem const& item : items) bytes += item.counts[RCStatsItem::kReceived];
    EXPECT_EQ(hers.CloseFileUser(remote), 0);
    return static_cast<int>(bytes / kLong);
  }
  std::vector<fs::path> FindCopies() const {
    std::vector<fs::path> found;
    for (auto const& entry : fs::recursive_directory_iterator(folder.GetPath())) {
      if (entry.path().extension() == ".fch") found.push_back(entry.path());
    }
    return found;
  }
  static std::string ReadAll(fs::path const& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  static constexpr int kFolders[] = {2, 9};
  TestFolder const folder;
  int const former = ApplicationInfo::GetApplicationType();
  std::function<void(DBFileUser& remote)> whileOpen;
};

TEST_F(KeptRecordsTest, OnlyWhatHasChangedTravelsAgain) {
  EXPECT_GE(Open(), kOrders);
  ASSERT_EQ(FindCopies().size(), 1u);
  // Each record has a run of 500 x. That not even eight of them stand together in the copy shows
  // that it doesn't hold the text as it was entered.
  EXPECT_EQ(ReadAll(FindCopies()[0]).find("xxxxxxxx"), std::string::npos);
  EXPECT_LT(Open(), kOrders / 4);
  Change(100, u"Cleo");
  AddOrder(u"Dora", u"1", u"1");
  DBTransaction changes;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(200));
  ASSERT_EQ(order.Delete(changes), 0);
  ASSERT_EQ(changes.Commit(), 0);
  EXPECT_LT(Open(), kOrders / 4);
  // What others change while somebody reads what has stayed.
  whileOpen = [&](DBFileUser& remote) {
    Change(101, u"Emil");
    remote.GetHost()->TakeNews();
    EXPECT_EQ(GetOrders(remote), GetOrders(*file));
  };
  EXPECT_LT(Open(), kOrders / 4);
}

// What can't be trusted any more, or isn't for this one, comes from the host, and stays from then on.
TEST_F(KeptRecordsTest, BeginAnewWhenTheyProveNothing) {
  AddGuest(u"Ben", u"pine", DBPrivileges::KDataEntry());
  std::string asOpen;
  struct Case {
    char const* what;
    std::function<void()> happens;
  } const cases[] = {
      {"his host has opened the file anew",
       [&] {
         Reopen();
         ASSERT_EQ(file->SetShareable(true), 0);
       }},
      {"the definitions are others",
       [&] {
         AddFields({{u"Note", kDataText}});
       }},
      {"her rights are others",
       [&] {
         DBUserAccount account(*file, u"Ann");
         ASSERT_EQ(account.Open(), 0);
         account.SetPrivilegesKey(DBPrivileges::KReadOnly());
         ASSERT_EQ(account.Commit(), 0);
       }},
      {"a page is damaged",
       [&] {
         std::fstream copy(FindCopies().at(0), std::ios::in | std::ios::out | std::ios::binary);
         // Begins at byte 2 * 4096 + 100 = 8292 and goes on by 4096, so the first two pages stay
         // whole and each later one gets two wrong bytes.
         for (std::uintmax_t at = 2 * 4096 + 100; at < fs::file_size(FindCopies().at(0)); at += 4096)
           copy.seekp(static_cast<std::streamoff>(at)).put('x').put('y');
       }},
      {"a part is missing", [&] { fs::resize_file(FindCopies().at(0), 5 * 4096); }},
      {"the key is lost",
       [&] {
         for (fs::path const& copy : FindCopies())
           ASSERT_EQ(PasswordKeychain::DeletePassword(PasswordKeychain::kCacheFileKeys,
                                                      unistring::FromUTF8(copy.stem().string())),
                     0);
       }},
      {"she was killed", [&] { std::ofstream(FindCopies().at(0), std::ios::binary) << asOpen; }},
  };
  for (Case const& each : cases) {
    SCOPED_TRACE(each.what);
    for (fs::path const& copy : FindCopies()) fs::remove(copy);
    whileOpen = [&](DBFileUser&) {
      // The copy is read from the disk below, so what is still in memory must be written first.
      // The files come held, and each has to be let go.
      for (HBFile* const changed : HBEngine::sEngine->HoldChangedFiles()) {
        EXPECT_EQ(changed->Flush(), 0);
        changed->LetGo();
      }
      asOpen = ReadAll(FindCopies().at(0));
      EXPECT_GT(asOpen.size(), kOrders * kLong);
    };
    EXPECT_GE(Open(), kOrders);
    whileOpen = nullptr;
    each.happens();
    // The first opening after the event must fetch everything, and by doing so leave a copy that
    // serves the second.
    EXPECT_GE(Open(), kOrders);
    EXPECT_LT(Open(), kOrders / 4);
  }
}

// Each account has its own. When a process has two at once its host tells what either may see, and nothing of it stays.
TEST_F(KeptRecordsTest, NobodyGetsWhatAnotherAccountHasSeen) {
  AddGuest(u"Ben", u"pine", DBPrivileges::KDataEntry());
  DBAuthenticationInfo const ben(u"Ben", u"pine");
  EXPECT_GE(Open(), kOrders);
  EXPECT_GE(Open(ben), kOrders);
  EXPECT_LT(Open(ben), kOrders / 4);
  EXPECT_LT(Open(), kOrders / 4);
  for (fs::path const& copy : FindCopies()) fs::remove(copy);
  // Ann keeps the file open while Ben opens and closes it in the same process. Afterwards no copy
  // may be as large as a quarter of the records, 75000 bytes.
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  Open(ben);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  EXPECT_EQ(hers.CloseFileUser(remote), 0);
  for (fs::path const& copy : FindCopies()) EXPECT_LT(fs::file_size(copy), kOrders * kLong / 4);
}

TEST_F(KeptRecordsTest, AnotherProcessMayHaveThem) {
  EXPECT_GE(Open(), kOrders);
  std::string const before = ReadAll(FindCopies().at(0));
  File other(UniversalPath(unistring::FromUTF8(FindCopies()[0].string())));
  ASSERT_EQ(other.Open(File::kPermissionReadWrite), 0);
  // With this change a guest who wrote to the copy held by the other would leave it different, and
  // the comparison of its bytes would fail.
  Change(1, u"Cleo");
  EXPECT_GE(Open(), kOrders);
  EXPECT_TRUE(ReadAll(FindCopies()[0]) == before);
  ASSERT_EQ(other.Close(), 0);
  EXPECT_LT(Open(), kOrders / 4);
}

TEST_F(KeptRecordsTest, AFullDiskKeepsNobodyFromHisFile) {
  FileFaults faults;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  whileOpen = [&](DBFileUser&) {
    cache.SetFlushDelay(1000);  // of the host's own file, which lies elsewhere
    // The host's file has nothing left to write once the faults begin, so they strike the guest's
    // copy.
    EXPECT_EQ(file->GetMainFile()->Flush(), 0);
    faults.Fail(FileFaults::kWrite, 1, ENOSPC, true);
  };
  EXPECT_GE(Open(), kOrders);
  faults.RestorePower();
  cache.SetFlushDelay(0);
  // Otherwise the next opening would bring the faults back.
  whileOpen = nullptr;
  EXPECT_GE(Open(), kOrders);
  EXPECT_LT(Open(), kOrders / 4);
}

// Of other hosts, and where an application serves many, nothing stays.
TEST_F(KeptRecordsTest, OnlyOfTheCloudAndForOnePerson) {
  whileOpen = [&](DBFileUser& remote) {
    std::string kinds;
    for (int kind = 0; kind < 8; ++kind) {
      ApplicationInfo::SetApplicationType(kind);
      if (remote.GetMainFile()->DoesSupportCacheTempFile()) kinds += std::to_string(kind);
      EXPECT_FALSE(file->GetMainFile()->DoesSupportCacheTempFile()) << kind;
    }
    EXPECT_EQ(kinds, "015");
    // The loop leaves type 7 behind; the guest is to close the file under the type with which she
    // opened it.
    ApplicationInfo::SetApplicationType(ApplicationInfo::kOtherTool);
  };
  ApplicationInfo::SetApplicationType(ApplicationInfo::kOtherTool);
  EXPECT_GE(Open(), kOrders);
  EXPECT_GE(Open(), kOrders);
  EXPECT_TRUE(FindCopies().empty());
}

}  // namespace
}  // namespace Velmar
