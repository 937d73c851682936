#include <future>

#include "../orb/FakeNetwork.h"
#include "DBAuthFile.h"
#include "DBFileReference.h"
#include "DBRequestSet.h"
#include "GuestPictures.h"
#include "HearingSession.h"
#include "Liar.h"
#include "VQL.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/RCCommitRecords.h"
#include "vaultine/remote/RCContainerCalls.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/remote/RCGetFileList.h"
#include "vaultine/remote/RCHostTimeStamp.h"
#include "vaultine/remote/RCLogin.h"
#include "vaultine/remote/RCOpen.h"
#include "vaultine/schema/RowKey.h"

namespace Velmar {
namespace {

// What a host's answers do to its guests.
class LyingHostTest : public GuestPictures {
protected:
  void TearDown() override {
    Liar::TellTruth();
    GuestPictures::TearDown();
  }
  // Of all calls with which records come.
  static void TellOfRecords(Liar::Change const& change) {
    Liar::Tell<RCDownloadFromHost>(15, change);
    Liar::Tell<RCDownloadWithLock>(90, change);
    Liar::Tell<RCDownloadList>(92, change);
  }
};

// Behind the data of a piece stand its size, two numbers for the next one, and where that goes on; then the call's own result.
constexpr std::uint32_t kTrailer = 23;
std::uint32_t GetResultSize(RCTransaction const& answer) {
  return answer.GetOpCode() == 92 ? 2 : answer.GetOpCode() == 90 ? 5 : 3;
}

TEST_F(LyingHostTest, NonsenseAmidALongAnswer) {
  std::string const text(3'000'000, 'x');
  AddOrder(unistring::FromASCII(text), u"1", u"1");
  int pieces = 0;
  std::string first;
  auto const bytesOf = [](RCTransaction& answer) {
    return std::string(reinterpret_cast<char*>(answer.GetBuffer()), answer.GetTransactionLength());
  };
  auto const replace = [](RCTransaction& answer, std::string const& bytes) {
    answer.ResetPerformPush();
    answer.Push(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
  };
  struct {
    char const* what;
    std::function<void(RCTransaction&)> change;  // from the second piece on
  } const lies[] = {
      {"nothing more, but no end",
       [&](RCTransaction& answer) {
         std::string const all = bytesOf(answer);
         std::string end = all.substr(all.size() - GetResultSize(answer) - kTrailer);
         std::fill_n(end.begin(), 4, '\0');       // of the data
         std::fill_n(end.begin() + 4, 16, '\1');  // there is a next piece
         replace(answer, end);
       }},
      {"other bytes",
       [&](RCTransaction& answer) {
         std::memset(answer.GetBuffer(), 0x5B,
                     answer.GetTransactionLength() - GetResultSize(answer) - kTrailer);
       }},
      {"lists within lists",
       [&](RCTransaction& answer) {
         std::uint32_t const size = answer.GetTransactionLength() - GetResultSize(answer) - kTrailer;
         for (std::uint32_t i = 0; i + 1 < size; i += 2) {
           answer.GetBuffer()[i] = 0x20;
           answer.GetBuffer()[i + 1] = 0x01;
         }
       }},
      {"the end",
       [&](RCTransaction& answer) { replace(answer, std::string(kTrailer + GetResultSize(answer), '\0')); }},
      {"a larger size than there is",
       [&](RCTransaction& answer) {
         std::memset(answer.GetBuffer() + answer.GetTransactionLength() - GetResultSize(answer) - kTrailer,
                     0x7F, 4);
       }},
      {"half an answer",
       [&](RCTransaction& answer) { answer.SetTransactionLength(answer.GetTransactionLength() / 2); }},
      {"no answer", [&](RCTransaction& answer) { answer.SetTransactionLength(0); }},
  };
  for (auto const& lie : lies) {
    SCOPED_TRACE(lie.what);
    Guest ann;
    Open(ann);
    pieces = 0;
    TellOfRecords([&](RCTransaction& answer) {
      if (answer.GetTransactionLength() > 500'000 || pieces > 0) {
        if (pieces++ > 0) lie.change(answer);
      }
    });
    std::string const read = Get(DBRecordCursor(*ann.file, orders, HBSerialKey<9>(3)), u"Customer");
    EXPECT_GT(pieces, 1);
    EXPECT_EQ(read[0], '#') << "no half text for a whole one";
    Liar::TellTruth();
  }
  Guest ann;
  Open(ann);
  EXPECT_TRUE(Get(DBRecordCursor(*ann.file, orders, HBSerialKey<9>(3)), u"Customer") == text);
}

// Whatever he answers to any call: what his guest wants comes as it is, or is an error.
TEST_F(LyingHostTest, NonsenseForAnAnswer) {
  InstallFinds();
  for (char16_t const* const field : {u"Inside", u"Open"}) ASSERT_EQ(Change(*file, field, Noise(3000, 1)), 0);
  for (int i = 0; i < 30; ++i) AddOrder(u"Cem", u"1", u"2");
  auto const show = [](DBError const& error, std::string const& good = "done") {
    return error == 0 ? good : "#" + std::to_string(error.GetCode());
  };
  auto const find = [&](DBFileUser& by) {
    auto const requests = DBRequestSet::Create(by, orders);
    auto const found = DBResultSet::Create(by, orders);
    DBTransaction typing;
    DBRequestCursor request(requests);
    DBField const field = FieldOf(DBRecordCursor(by, orders), u"Customer");
    DBData value;
    static_cast<void>(value.SetAsText(unistring(u"Cem"), by.GetLocale()));
    DBError error = request.Create(typing);
    if (error == 0) error = request.PutData(typing, value, DBFieldSpec(orders, field.GetKey()), field);
    if (error == 0) error = found->Find(requests);
    return show(error, std::to_string(found->GetRowCount()));
  };
  auto const addAndDelete = [&](DBFileUser& by) {
    DBTransaction changes;
    DBRecordCursor order(by, orders);
    DBError error = order.Create(changes);
    if (error == 0) error = Put(order, changes, u"Customer", u"Dan");
    if (error == 0) error = changes.Commit();
    if (error == 0) error = order.Delete(changes);
    return show(error == 0 ? changes.Commit() : error);
  };
  auto const live = [&] {
    RCNetworkStack::Get().SetNewConnectionPerBind(true);
    Guest ann;
    DBError const error = ann.session.OpenFileUser(ann.file, path);
    RCNetworkStack::Get().SetNewConnectionPerBind(false);
    if (error != 0) return std::vector<std::string>(6, show(error));
    std::vector<std::string> answers{find(*ann.file), Look(*ann.file, u"Inside"), Look(*ann.file, u"Open")};
    answers.push_back(show(Change(*ann.file, u"Open", Noise(5000, 2), 2)));
    answers.push_back(addAndDelete(*ann.file));
    answers.push_back(Get(DBRecordCursor(*ann.file, orders, HBSerialKey<9>(2)), u"Total"));
    return answers;
  };
  struct {
    signed char opcode;
    void (*tell)(signed char opcode, Liar::Change change);
  } const calls[] = {{70, &Liar::Tell<RCCommitRecords>},
                     {71, &Liar::Tell<RCCreateRecord>},
                     {78, &Liar::Tell<RCOpen>},
                     {80, &Liar::Tell<RCLogin>},
                     {86, &Liar::Tell<DBRemoteQueryProgram>},
                     {88, &Liar::Tell<RCUploadBinaryData>},
                     {90, &Liar::Tell<RCDownloadWithLock>},
                     {92, &Liar::Tell<RCDownloadList>},
                     {95, &Liar::Tell<RCDownloadFile>}};
  std::string former;
  struct {
    char const* what;
    Liar::Change change;
  } const lies[] = {
      {"half of it",
       [](RCTransaction& answer) { answer.SetTransactionLength(answer.GetTransactionLength() / 2); }},
      {"more", [](RCTransaction& answer) { answer.Push(std::string(100, '\1').data(), 100); }},
      {"great numbers",
       [](RCTransaction& answer) {
         std::uint32_t const size = std::min(answer.GetTransactionLength(), 8u);
         std::memset(answer.GetBuffer() + answer.GetTransactionLength() - size, 0x7F, size);
       }},
      {"what was asked before",
       [&](RCTransaction& answer) {
         std::string const own(reinterpret_cast<char*>(answer.GetBuffer()), answer.GetTransactionLength());
         answer.ResetPerformPush();
         answer.Push(former.data(), static_cast<std::uint32_t>(former.size()));
         former = own;
       }},
  };
  std::vector<std::string> const truth = live();
  for (auto const& call : calls) {
    for (auto const& lie : lies) {
      SCOPED_TRACE(std::to_string(call.opcode) + ": " + lie.what);
      std::atomic<int> told{0};
      former.clear();
      call.tell(call.opcode, [&](RCTransaction& answer) {
        ++told;
        lie.change(answer);
      });
      std::vector<std::string> const answers = live();
      Liar::TellTruth();
      EXPECT_GT(told, 0);
      for (std::size_t i = 0; i < truth.size(); ++i)
        EXPECT_TRUE(answers[i] == truth[i] || answers[i][0] == '#' || answers[i] == "none" ||
                    answers[i] == "unreadable")
            << i << ": " << answers[i].substr(0, 200);
    }
  }
}

// A file that is encrypted may end before its last block. But nobody reads on there.
TEST_F(LyingHostTest, EndsFilesBeforeTheirEnd) {
  for (char16_t const* const field : {u"Open", u"Secure"}) {
    std::string const photo = Noise(3000, 1);
    ASSERT_EQ(Change(*file, field, photo), 0);
    Guest ann;
    Open(ann);
    Liar::Tell<RCDownloadFile>(95, [](RCTransaction& answer) {
      constexpr std::uint32_t kBehindData = 6;
      std::string const all(reinterpret_cast<char*>(answer.GetBuffer()), answer.GetTransactionLength());
      auto const less = static_cast<std::uint32_t>(all.size()) - kBehindData - 16;
      answer.ResetPerformPush();
      answer.Push(all.data(), less);
      answer.Push(less);
      answer.Push(std::int16_t{0});
    });
    EXPECT_NE(Look(*ann.file, field), photo);
    Liar::TellTruth();
  }
}

// Copies of pictures stay on their guests' disks, by digests that he can name as well as the host who has them.
TEST_F(LyingHostTest, SpoilsNoPicturesOfOthers) {
  TestFolder const cache;
  gSharedCachePath = unistring::FromUTF8(cache.GetPath() + "/");
  std::string const photo = Noise(3000, 1);
  ASSERT_EQ(Change(*file, u"Open", photo), 0);
  RCNetAddress other(u"127.0.0.3");
  other.SetPort(address.GetPort());
  UniversalPath there;
  MakePathFromNetAddress(there, other, u"Shop");
  RCNetworkStack::Get().SetNewConnectionPerBind(true);
  Guest ann, ben;
  ASSERT_EQ(ann.session.OpenFileUser(ann.file, there), 0);
  Open(ben);
  RCNetworkStack::Get().SetNewConnectionPerBind(false);
  Liar::Tell<RCDownloadFile>(95, [](RCTransaction& answer) { answer.GetBuffer()[0] ^= 1; });
  EXPECT_NE(Look(*ann.file, u"Open"), photo);
  Liar::TellTruth();
  EXPECT_EQ(Look(*ben.file, u"Open"), photo);
  gSharedCachePath.clear();
}

// A file may refer to any other host, and that one gets no password that was meant for the first. Nor does anybody nearby who has a file
// of that name.
TEST_F(LyingHostTest, GetsNoPasswordsOfOthers) {
  std::shared_ptr<DBFileUser> stock, diary;
  ASSERT_EQ(session.CreateFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
  ASSERT_TRUE(stock->EnableQnappWithFullAccess());
  AddAccount(*stock, u"Ann", u"rose", DBPrivileges::KFullAccess());
  ASSERT_EQ(stock->SetShareable(true), 0);
  ASSERT_EQ(session.CreateFileUser(diary, engine.GetPath("Diary.jkd12")), 0);
  AddAccount(*diary, u"Ann", u"rose", DBPrivileges::KFullAccess());
  UniversalPath const here = diary->GetUniversalPath();
  UniversalPath named, any;
  MakePathFromNetAddress(named, address, u"Stock");
  MakePathFromNetAddress(any, RCNetAddress(u"*"), u"Stock");
  auto const refer = [&](DBFileUser& from, char16_t const* name, unistring const& place) {
    DBFileReference reference(from, KUnknown);
    EXPECT_EQ(reference.Create(), 0);
    EXPECT_EQ(reference.SetName(name), 0);
    EXPECT_TRUE(reference.SetUniversalPathListFromString(place));
    EXPECT_EQ(reference.Commit(), 0);
    return HBSerialKey<7>(reference.GetKey());
  };
  for (DBFileUser* const from : {file.get(), diary.get()})
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*from, *stock), 0);
  HBSerialKey<7> const besideIt = refer(*file, u"Stock", u"file:Stock");
  struct {
    char const* what;
    UniversalPath const& from;
    HBSerialKey<7> reference;
    bool isOther;
    unistring user;  // everybody may log in as Admin
  } const cases[] = {
      {"the same host", path, besideIt, false, u"Ann"},
      {"another host", path, besideIt, true, u"Admin"},
      {"the host that a local file names", here, refer(*diary, u"Named", named.GetUserEntryFormat()), false,
       u"Ann"},
      {"anybody", here, refer(*diary, u"Any", any.GetUserEntryFormat()), false, u"Admin"},
  };
  ASSERT_EQ(session.CloseFileUser(diary), 0);
  FakeNetwork const nearby;
  nearby.Add("Office", "", address.GetPort(), "\6noIPv6", std::string("\177\0\0\2", 4));
  RCNetworkStack& network = RCNetworkStack::Get();
  DBAuthenticationInfo const ann(u"Ann", u"rose");
  for (auto const& each : cases) {
    for (bool const isSessions : {false, true}) {
      SCOPED_TRACE(std::string(each.what) + (isSessions ? ", login of the session" : ", login of the file"));
      DBSession hers(isSessions ? ann : DBAuthenticationInfo());
      std::shared_ptr<DBFileUser> parent, beside;
      ASSERT_EQ(hers.OpenFileUser(parent, each.from, nullptr, isSessions ? DBAuthenticationInfo() : ann), 0);
      hers.SetAutoOpenMode(DBSession::kAutoOpenHostedOrRelative);
      network.SetNewConnectionPerBind(each.isOther);           // each is a host of its own then
      bool const isAsked = isSessions && each.user != u"Ann";  // and nobody answers here
      EXPECT_EQ(parent->GetReferencedFileUser(each.reference, beside) != 0, isAsked);
      network.SetNewConnectionPerBind(false);
      if (isAsked) continue;
      ASSERT_TRUE(beside);
      EXPECT_TRUE(beside->IsRemote());
      EXPECT_EQ(beside->GetUserNameW(), each.user);
    }
  }
  nearby.Remove("Office");
}

// Whoever has waited for a lock reads the first word of how that ended, while others may come.
TEST_F(LyingHostTest, TellsMoreThanOnceHowAWaitHasEnded) {
  Guest ann;
  Open(ann);
  class Words final : public TaskHandler {
  public:
    explicit Words(RCConnection& host, std::uint32_t session) : mHost(host), mSession(session) {
      Thread::CurrentThread()->SetTaskHandler(this);
    }
    ~Words() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task&) override {
      for (char16_t const* const name : {u"Ben", u"Mallory"}) Tell(name);
      return true;
    }

  private:
    // To all who may wait: he knows them by numbers from 1 on.
    void Tell(unistring const& name) const {
      constexpr signed char kLockFinished = 66;
      for (std::uint64_t waiter = 1; waiter < 100'000; ++waiter) {
        RCTransaction word(RCConnectionPtr(&mHost), kLockFinished, 200, mSession, 0);
        word.Push(std::uint8_t{0});
        word.Push(name);
        word.Push(std::uint16_t{kErrorTableInUse});
        word.Push(waiter);
        RCNetworkStack::Get().DispatchTransaction(&mHost, 200, word.GetBuffer(), word.GetTransactionLength());
      }
    }
    RCConnection& mHost;
    std::uint32_t const mSession;
  };
  DBLock taken(DBLockUser(*file, 7), DBLock::MakePath(*file, KNull), kDBLockX);
  ASSERT_EQ(taken.Lock(0), 0);
  DBLock wanted(DBLockUser(*ann.file, 7), DBLock::MakePath(*ann.file, RowKey(orders, 1)), kDBLockW);
  DBError error;
  {
    Words const words(*ann.file->GetHost()->GetConnection(), ann.session.GetSessionID());
    error = wanted.Lock(30);
  }
  DBLockError detail(0);
  ASSERT_TRUE(detail.Retrieve(error)) << error.GetCode();
  EXPECT_EQ(detail.GetUserNameList(), u"Ben");
  EXPECT_EQ(taken.Unlock(0), 0);
}

// Whoever opens a file has the list of all for a moment, and others wait for him. What he reads then was refused before.
TEST_F(LyingHostTest, KeepsNobodyFromOtherFilesByHisSilence) {
  std::shared_ptr<DBFileUser> stock;
  UniversalPath const place = engine.GetPath("Stock.jkd12");
  ASSERT_EQ(session.CreateFileUser(stock, place), 0);
  ASSERT_EQ(session.CloseFileUser(stock), 0);
  auto const refuse = [](RCTransaction& answer) {
    constexpr unsigned char kAccessDenied = 9;
    answer.GetBuffer()[answer.GetTransactionLength() - 1] = kAccessDenied;
  };
  auto const open = [](UniversalPath const& which) {
    return std::async(std::launch::async, [&which] {
      Guest ben;
      return ben.session.OpenFileUser(ben.file, which);
    });
  };
  auto const hasEnded = [](std::future<DBError> const& opening) {
    return opening.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  };
  for (bool const isOpen : {false, true}) {
    SCOPED_TRACE(isOpen);
    Guest ann;
    if (isOpen) {
      Open(ann);
      Liar::Tell<RCDownloadWithLock>(90, refuse);
      AddAccount(*file, u"Cleo", u"iris", DBPrivileges::KFullAccess());
      ann.file->GetHost()->TakeNews();
    }
    std::atomic<bool> wasAsked{isOpen};
    SilentHost silence;
    Liar::Tell<RCDownloadWithLock>(90, [&](RCTransaction& answer) {
      refuse(answer);
      if (wasAsked.exchange(true)) silence.Keep();
    });
    std::future<DBError> const hosted = open(path);
    EXPECT_TRUE(WaitFor([&] { return silence.HasBegun() || hasEnded(hosted); }));
    std::future<DBError> const local = open(place);
    EXPECT_TRUE(WaitFor([&] { return hasEnded(local); }, 60));
    silence.End();
    Liar::TellTruth();
  }
}

}  // namespace
}  // namespace Velmar
