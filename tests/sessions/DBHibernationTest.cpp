#include <sys/inotify.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

#include "../files/Accounts.h"
#include "../files/PassPhrase.h"
#include "../records/Shop.h"
#include "../support/FileFaults.h"
#include "../support/ProgramLocale.h"
#include "DBFileReference.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBTaskKind.h"
#include "HBStreams.h"
#include "support/ApplicationInfo.h"
#include "support/LockOrder.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {
namespace {

// Answers with a password that her user types.
class AskingSession : public DBSession {
public:
  using DBSession::DBSession;
  int asked = 0;
  unistring typed = u"rose";
  unistring name = u"Ann";

protected:
  DBError Authenticate(DBError const&, LoginFlags, UniversalPath const&, DBAuthenticationInfo& credentials,
                       std::unique_ptr<unistringSecure>&, DBHostIdentity const&) override {
    ++asked;
    credentials = {name, typed};
    return 0;
  }
};

// The n-th read of such a file fails: once, or from then on, as when a disk is still asleep.
struct ReadFaults : FileFaults {
  ReadFaults(std::string name, int n, bool stays) : name(std::move(name)), left(n), stays(stays) {}
  int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
    std::filesystem::path const link = "/proc/self/fd/" + std::to_string(descriptor);
    bool const isIt =
        operation == kRead && std::filesystem::read_symlink(link).string().find(name) != std::string::npos;
    int const before = isIt ? left-- : 2;
    return before == 1 || (stays && before < 1) ? EIO
                                                : FileFaults::Before(operation, descriptor, offset, size);
  }
  std::string const name;
  std::atomic<int> left;
  bool const stays;
};

class DBHibernationTest : public Shop {
protected:
  void SetUp() override {
    // A user has one saved state there, and tests run side by side.
    ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
    Shop::SetUp();
    AddOrder(u"Ann", u"3", u"7");
    AddAccount(*file, u"Ann", u"rose", DBPrivileges::KDataEntry());
    ASSERT_EQ(session.CloseFileUser(file), 0);
  }
  void TearDown() override {
    DBSession::DeleteHibernationState(true);
    ::setenv("TMPDIR", "/tmp", 1);
  }
  // Ann has the file open when her process ends.
  void LeaveOpen() {
    DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    file.reset();
  }
  std::shared_ptr<DBFileUser> GetOnlyFile(DBSession& restored) {
    auto const open = restored.GetFileUserListCopy();
    return open.size() == 1 ? open.front() : nullptr;
  }

  HBSerialKey<5> ReferToCopy() {
    UniversalPath const path = engine.GetPath("Other.jkd12");
    EXPECT_EQ(file->Copy(path), 0);
    DBFileReference made(*file, KUnknown);
    EXPECT_EQ(made.Create(), 0);
    EXPECT_EQ(made.SetName(u"Other"), 0);
    EXPECT_TRUE(made.Set({path}));
    EXPECT_EQ(made.Commit(), 0);
    return HBSerialKey<5>(made.GetKey());
  }

  TestFolder const temporary;
  unistring const longText = unistring(50000, u'ł');
  std::string const photo = std::string(50000, 'x');
};

TEST_F(DBHibernationTest, ANewSessionGoesOnWhereTheLastOneWas) {
  ProgramLocale const locale;
  std::int32_t number = 0;
  {
    DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    number = file->GetSerialNumber();
    DBData value;
    ASSERT_EQ(value.SetAsText(u"thirty", file->GetLocale()), 0);
    file->GetGlobalVars().SetVariableValue(u"$$days", value, true);
    value.SetAsNumber(FixPt(7));
    file->GetScopedVars().SetVariableValue(u"$week\\3", value, false);
    ASSERT_EQ(value.SetAsText(u"1,5", Locale::kGerman), 0);
    file->GetScopedVars().SetVariableValue(u"$rate", value, false);
    ASSERT_EQ(value.SetAsText(longText, file->GetLocale()), 0);
    file->GetGlobalVars().SetVariableValue(u"$$letter", value, true);
    value.Clear(kDataContainer);
    ASSERT_EQ(value.GetBinaryData(true).Add(QuadChar::kType_JPEG, static_cast<std::uint32_t>(photo.size()),
                                            photo.data()),
              0);
    file->GetGlobalVars().SetVariableValue(u"$$picture", value, true);
    UniversalPath const notes = before.GetTempSessionDirectory().MakeUniversalPath(u"notes.txt");
    ASSERT_EQ(File(notes).Create(), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    EXPECT_TRUE(DBSession::HasHibernationState());
    file.reset();
  }
  AskingSession after;
  ASSERT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_EQ(after.asked, 0);
  EXPECT_FALSE(DBSession::HasHibernationState());
  std::shared_ptr<DBFileUser> restored = GetOnlyFile(after);
  ASSERT_TRUE(restored);
  EXPECT_EQ(restored->GetUserNameW(), u"Ann");
  EXPECT_GE(restored->GetSerialNumber(), number);
  EXPECT_EQ(GetOrders(*restored), Orders{"1 Ann 3 x 7 = 21"});
  DBData value;
  EXPECT_TRUE(restored->GetGlobalVars().GetVariableValue(u"$$days", value));
  EXPECT_EQ(value.GetAsText().AsUnistring(), u"thirty");
  EXPECT_TRUE(restored->GetScopedVars().GetVariableValue(u"$week\\3", value));
  EXPECT_EQ(value.GetAsNumber(), FixPt(7));
  EXPECT_TRUE(restored->GetScopedVars().GetVariableValue(u"$rate", value));
  EXPECT_EQ(value.GetAsNumber(), FixPt(1.5));
  EXPECT_TRUE(restored->GetGlobalVars().GetVariableValue(u"$$letter", value));
  EXPECT_TRUE(value.GetAsText().AsUnistring() == longText);
  EXPECT_TRUE(restored->GetGlobalVars().GetVariableValue(u"$$picture", value));
  std::string picture(photo.size(), '\0');
  EXPECT_EQ(value.GetBinaryData().GetData(0, 0, static_cast<std::uint32_t>(picture.size()), picture.data()),
            0);
  EXPECT_TRUE(picture == photo);
  EXPECT_TRUE(File(after.GetTempSessionDirectory().MakeUniversalPath(u"notes.txt")).Exists());

  // Once more. The first attempt of it is replaced.
  for (int i = 0; i < 2; ++i) ASSERT_EQ(after.SaveForHibernation(), 0);
  AskingSession last;
  ASSERT_EQ(after.CloseAllFileUsers(), 13) << "this test has it";
  restored.reset();
  ASSERT_EQ(last.RestoreFromHibernation(), 0);
  ASSERT_TRUE(GetOnlyFile(last));
  EXPECT_TRUE(GetOnlyFile(last)->GetGlobalVars().GetVariableValue(u"$$days", value));
  EXPECT_EQ(value.GetAsText().AsUnistring(), u"thirty");
}

// A backup that somebody looks at stays as it is, and what went with its user takes nobody else's work along.
TEST_F(DBHibernationTest, FilesAreWhatTheyWere) {
  UniversalPath const backup = engine.GetPath("Backup.jkd12");
  UniversalPath const scratch = engine.GetPath("Scratch.jkd12");
  std::filesystem::copy_file(engine.GetPath().StdioPath(), backup.StdioPath());
  for (bool const isKilled : {true, false}) {
    SCOPED_TRACE(isKilled);
    std::filesystem::remove(scratch.StdioPath());
    {
      DBSession before(DBAuthenticationInfo(u"Admin", u""));
      std::shared_ptr<DBFileUser> shown;
      std::shared_ptr<DBFileUser> temporary;
      ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
      ASSERT_EQ(before.OpenFileUser(shown, {backup}, nullptr, {}, HBFile::kOpenReadOnly), 0);
      ASSERT_EQ(before.CreateFileUser(temporary, scratch), 0);
      temporary->SetDeleteOnClose();
      ASSERT_EQ(before.SaveForHibernation(), 0);
      if (isKilled) temporary->ClearDeleteOnClose();
      file.reset();
    }
    ASSERT_EQ(File(scratch).Exists(), isKilled);
    AskingSession after;
    ASSERT_EQ(after.RestoreFromHibernation(), 0);
    EXPECT_EQ(after.GetFileUserListCopy().size(), isKilled ? 3u : 2u);
    for (std::shared_ptr<DBFileUser> const& open : after.GetFileUserListCopy())
      EXPECT_EQ(open->IsReadOnly(), open->GetUniversalPath() == backup);
  }
}

// Whoever is shown how far it is may change a record, and waits for others who need the file.
TEST_F(DBHibernationTest, NobodyIsKeptFromTheFileWhileSomebodyIsShownTheSaving) {
  struct : TaskHandler {
    void Begin(Task& task) override {
      hasFreed = hasFreed || task.GetKind() == kFreeingPages;
      keepsFile = keepsFile || LockOrder::HasFile();
    }
    bool hasFreed = false;
    bool keepsFile = false;
  } window;
  DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
  ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
  AddOrder(longText, u"1", u"1");
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(2));
  ASSERT_TRUE(order.Delete(transaction) == 0 && transaction.Commit() == 0);
  Thread::CurrentThread()->SetTaskHandler(&window);
  EXPECT_EQ(before.SaveForHibernation(), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_TRUE(window.hasFreed);
  EXPECT_FALSE(window.keepsFile);
  file.reset();
}

TEST_F(DBHibernationTest, ASessionOutlivesEachReadThatFails) {
  bool hasFailed = true;
  bool stays = false;
  for (int n = 1; hasFailed; n += stays, stays = !stays) {
    SCOPED_TRACE(n);
    {
      DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
      DBData value;
      ASSERT_EQ(value.SetAsText(longText.substr(0, 5000), file->GetLocale()), 0);
      file->GetGlobalVars().SetVariableValue(u"$$letter", value, true);
      ASSERT_EQ(before.SaveForHibernation(), 0);
      file.reset();
    }
    AskingSession after;
    {
      ReadFaults const faults("saved_", n, stays);
      DBError const error = after.RestoreFromHibernation();
      hasFailed = faults.left <= 0;
      ASSERT_TRUE(error == 0 || DBSession::HasHibernationState()) << error.GetCode();
    }
    if (!GetOnlyFile(after)) {
      ASSERT_EQ(after.RestoreFromHibernation(), 0);
    }
    ASSERT_TRUE(GetOnlyFile(after));
    DBData value;
    EXPECT_TRUE(GetOnlyFile(after)->GetGlobalVars().GetVariableValue(u"$$letter", value));
    EXPECT_EQ(value.GetAsText().AsUnistring().size(), 5000u);
  }
}

TEST_F(DBHibernationTest, WhoHasAnotherPasswordByNowIsAskedForIt) {
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  HBSerialKey<7> key;
  ASSERT_TRUE(file->GetUserAccountCatalog().GetKeyByName(u"Ann", key));
  DBUserAccount account(*file, key);
  ASSERT_EQ(account.Open(), 0);
  ASSERT_EQ(account.SetPassword(u"lily", false), 0);
  ASSERT_EQ(account.Commit(), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  AskingSession after;
  EXPECT_NE(after.RestoreFromHibernation(), 0) << "she types the old one";
  after.typed = u"lily";
  EXPECT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_TRUE(GetOnlyFile(after));
}

// What she has entered is hers under any name, and nobody else's.
TEST_F(DBHibernationTest, WhoHasAnotherNameByNowGoesOn) {
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  DBUserAccount account(*file, u"Ann");
  ASSERT_EQ(account.Open(), 0);
  ASSERT_EQ(account.SetName(u"Anna"), 0);
  ASSERT_EQ(account.Commit(), 0);
  AddAccount(*file, u"Ben", u"rose", DBPrivileges::KDataEntry());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  AskingSession after;
  after.name = u"Ben";
  EXPECT_EQ(after.RestoreFromHibernation(), 212);
  after.name = u"Anna";
  EXPECT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_TRUE(GetOnlyFile(after));
}

// An identity service may give one account to many people.
TEST_F(DBHibernationTest, NobodyElseGoesOnWhoHasTheSameAccount) {
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  struct Service {
    Service() { DBUserAccountCatalog::SetExternalAuthenticator(&GiveAccount); }
    ~Service() { DBUserAccountCatalog::SetExternalAuthenticator(nullptr); }
    static DBError GiveAccount(DBFileUser const* user, DBAuthenticationInfo& credentials,
                               HBAbstractKey& account, unsigned, RCConnection const*) {
      account = DBUserAccount(*user, u"Ann").GetKey();
      return credentials.GetPassword() == u"lily" ? 0 : kErrorWrongAccount;
    }
  } const service;
  AskingSession after;
  after.typed = u"lily";
  after.name = u"Ben";
  EXPECT_EQ(after.RestoreFromHibernation(), 212);
  after.name = u"Ann";
  EXPECT_EQ(after.RestoreFromHibernation(), 0);
}

TEST_F(DBHibernationTest, WhoLogsInAfterwardsIsHimselfInFilesThatOthersReferTo) {
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  HBSerialKey<5> const reference = ReferToCopy();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::shared_ptr<DBFileUser> other;
  {
    DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
    before.SetAutoOpenMode(DBSession::kAutoOpenLocal);
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(DBFileReference(*file, reference).GetReferencedFileUser(other, true, false), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    other.reset();
    file.reset();
  }
  DBSession after;
  ASSERT_EQ(after.RestoreFromHibernation(), 0);
  ASSERT_TRUE(after.FindFileUser(file, {engine.GetPath()}, nullptr));
  ASSERT_EQ(DBFileReference(*file, reference).GetReferencedFileUser(other, true, false), 0);
  EXPECT_EQ(other->GetUserNameW(), u"Ann");
  ASSERT_EQ(file->Relogin({u"Admin", u""}, false, 1), 0);
  EXPECT_EQ(other->GetUserNameW(), u"Admin");
  other.reset();
  EXPECT_EQ(after.CloseFileUser(file), 0);
  EXPECT_FALSE(after.HasFileUsers()) << "others could not open what nobody uses";
}

TEST_F(DBHibernationTest, WhoHasNoAccountInAFileThatHisOwnRefersToWakes) {
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  DBUserAccountCatalog& accounts = file->GetUserAccountCatalog();
  ASSERT_EQ(accounts.Open(), 0);
  accounts.SetDocumentDefaultUserName({});
  ASSERT_EQ(accounts.Commit(), 0);
  HBSerialKey<5> const reference = ReferToCopy();
  AddAccount(*file, u"Eve", u"iris", DBPrivileges::KDataEntry());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    DBSession before;
    before.SetAutoOpenMode(DBSession::kAutoOpenLocal);
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath(), nullptr, {u"Ann", u"rose"}), 0);
    std::shared_ptr<DBFileUser> other;
    ASSERT_EQ(file->GetReferencedFileUser(reference, other), 0);
    other.reset();
    ASSERT_EQ(file->Relogin({u"Eve", u"iris"}, false, 1), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    file.reset();
  }
  DBSession after;
  EXPECT_EQ(after.RestoreFromHibernation(), 0);
  ASSERT_TRUE(GetOnlyFile(after));
  EXPECT_EQ(GetOnlyFile(after)->GetUserNameW(), u"Eve");
}

// Her own file has what she has entered there, and still knows her.
TEST_F(DBHibernationTest, WhoLosesHerAccountInAnotherFileMeanwhileWakesUnlessSheHasEnteredSomethingInIt) {
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  HBSerialKey<5> const reference = ReferToCopy();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  auto const enable = [&](bool isEnabled) {
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath("Other.jkd12")), 0);
    DBUserAccount ann(*file, u"Ann");
    ASSERT_EQ(ann.Open(), 0);
    ann.SetEnabled(isEnabled);
    ASSERT_EQ(ann.Commit(), 0);
    ASSERT_EQ(session.CloseFileUser(file), 0);
  };
  struct Answering : DBSession {
    DBError Authenticate(DBError const& previous, LoginFlags, UniversalPath const&, DBAuthenticationInfo&,
                         std::unique_ptr<unistringSecure>&, DBHostIdentity const&) override {
      return cancels ? DBError(kErrorCancelled) : previous;
    }
    bool cancels = false;
  };
  for (auto const& [enters, cancels] :
       {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
    SCOPED_TRACE(testing::Message() << enters << cancels);
    {
      DBSession before;
      before.SetAutoOpenMode(DBSession::kAutoOpenLocal);
      ASSERT_EQ(before.OpenFileUser(file, engine.GetPath(), nullptr, {u"Ann", u"rose"}), 0);
      std::shared_ptr<DBFileUser> other;
      ASSERT_EQ(file->GetReferencedFileUser(reference, other), 0);
      {
        DBTransaction transaction;
        DBRecordCursor order(*other, orders, HBSerialKey<9>(1));
        if (enters) {
          ASSERT_EQ(Put(order, transaction, u"Quantity", u"5"), 0);
        }
        ASSERT_EQ(before.SaveForHibernation(), 0);
      }
      other.reset();
      file.reset();
    }
    enable(false);
    Answering after;
    after.cancels = cancels;
    int const refused = cancels ? kErrorCancelled : kErrorAccountInactive;
    EXPECT_EQ(after.RestoreFromHibernation(), enters ? refused : 0);
    EXPECT_EQ(GetOnlyFile(after) != nullptr, !enters);
    enable(true);
    if (enters) {
      EXPECT_EQ(after.RestoreFromHibernation(), 0);
    }
  }
}

// Somebody has moved it, or its disk is not there yet, and then comes.
TEST_F(DBHibernationTest, WhoseOtherFileIsGoneMeanwhileWakesUnlessSheHasEnteredSomethingInIt) {
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  HBSerialKey<5> const reference = ReferToCopy();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const place = engine.GetPath("Other.jkd12").StdioPath();
  // Its transaction has records of any file, and is saved with one of them.
  struct Application : DBSession {
    ~Application() override { EndDeferredJobs(); }
    struct User : DBFileUser {
      using DBFileUser::DBFileUser;
      void SaveForHibernation(SwapOStream& out) override {
        DBFileUser::SaveForHibernation(out);
        DBTransaction none;
        DBTransaction* const changes = static_cast<Application&>(GetSession()).changes;
        bool const isOther = GetUniversalPath().GetName() == u"Other.jkd12";
        (changes && isOther ? *changes : none).SaveForHibernation(*this, out);
      }
    };
    DBError CreateFileUserObject(DBFile* opened, std::unique_ptr<HBFile> tempFile,
                                 std::shared_ptr<DBFileUser>& fileUser) override {
      fileUser = DBFileUser::Initialize(std::make_unique<User>(*this, opened, std::move(tempFile)));
      return 0;
    }
    DBTransaction* changes = nullptr;
  };
  enum What { kNothing, kRecord, kGlobalValue, kVariable, kTransaction };
  for (What const what : {kNothing, kRecord, kGlobalValue, kVariable, kTransaction}) {
    SCOPED_TRACE(what);
    {
      Application before;
      before.SetAutoOpenMode(DBSession::kAutoOpenLocal);
      ASSERT_EQ(before.OpenFileUser(file, engine.GetPath(), nullptr, {u"Ann", u"rose"}), 0);
      std::shared_ptr<DBFileUser> other;
      ASSERT_EQ(file->GetReferencedFileUser(reference, other), 0);
      DBData value;
      ASSERT_EQ(value.SetAsText(u"hers", Locale()), 0);
      file->GetGlobalVars().SetVariableValue(u"$$whose", value, true);
      if (what == kVariable) other->GetGlobalVars().SetVariableValue(u"$$whose", value, true);
      {
        DBTransaction transaction;
        DBRecordCursor order(*other, orders, HBSerialKey<9>(1));
        static_cast<void>(Get(order, u"Rate"));  // so she has a copy of the global values
        if (what == kRecord || what == kGlobalValue) {
          ASSERT_EQ(Put(order, transaction, what == kRecord ? u"Quantity" : u"Rate", u"5"), 0);
        }
        DBRecordCursor own(*file, orders, HBSerialKey<9>(1));
        if (what == kTransaction) {
          ASSERT_EQ(Put(own, transaction, u"Quantity", u"5"), 0);
          before.changes = &transaction;
        }
        ASSERT_EQ(before.SaveForHibernation(), 0);
      }
      other.reset();
      file.reset();
    }
    std::filesystem::rename(place, place + ".aside");
    DBSession after;
    EXPECT_EQ(after.RestoreFromHibernation(), what == kNothing ? 0 : 802);
    std::filesystem::rename(place + ".aside", place);
    if (what != kNothing) {
      EXPECT_EQ(after.RestoreFromHibernation(), 0);
    }
    DBData value;
    ASSERT_TRUE(after.FindFileUser(file, {engine.GetPath()}, nullptr));
    EXPECT_TRUE(file->GetGlobalVars().GetVariableValue(u"$$whose", value));
    file.reset();
  }
}

TEST_F(DBHibernationTest, NoGuestGoesOnForTheHost) {
  int const type = ApplicationInfo::GetApplicationType();
  ApplicationInfo::SetApplicationType(ApplicationInfo::kServer);
  {
    DBSession host{DBAuthenticationInfo(DBAuthenticationInfo::kDefaultAdministrator)};
    ASSERT_EQ(host.OpenFileUser(file, engine.GetPath()), 0);
    DBUserAccount guest(*file, KIndex);
    ASSERT_EQ(guest.Open(), 0);
    guest.SetEnabled(true);
    ASSERT_EQ(guest.Commit(), 0);
    ASSERT_EQ(host.SaveForHibernation(), 0);
    file.reset();
  }
  ApplicationInfo::SetApplicationType(type);
  AskingSession after;
  after.name = after.typed = DBUserAccount::sGuestAccountName;
  EXPECT_EQ(after.RestoreFromHibernation(), 212);
}

// A process may be killed before it has listed what it saves, and an application end before it has finished.
TEST_F(DBHibernationTest, WhatIsHalfSavedDoesNotStay) {
  auto const countFiles = [] {
    return Directory::GetTemporaryDirectory()
        .EnumerateContents([](Directory::Entry const& entry) { return !entry.isFolder; })
        .size();
  };
  {
    DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    EXPECT_EQ(countFiles(), 2u);
    UniversalPath const state =
        Directory::GetTemporaryDirectory().MakeUniversalPath(u"VIZIVUZO_Hibernate_17");
    ASSERT_EQ(::truncate(state.StdioPath().c_str(), 0), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    EXPECT_EQ(countFiles(), 2u);
    ASSERT_EQ(before.CreateHibernationFile(), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    file.reset();
  }
  EXPECT_EQ(countFiles(), 0u);
}

// A process that is killed on the way leaves no list of what is gone, which the next one would miss.
TEST_F(DBHibernationTest, TheListOfWhatWasSavedGoesFirst) {
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  std::string const folder = Directory::GetTemporaryDirectory().GetPath().StdioPath();
  int const watch = ::inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
  ASSERT_GE(::inotify_add_watch(watch, folder.c_str(), IN_DELETE), 0);
  AskingSession after;
  ASSERT_EQ(after.RestoreFromHibernation(), 0);
  alignas(inotify_event) char events[65536];
  ssize_t const size = ::read(watch, events, sizeof events);
  ::close(watch);
  std::vector<std::string> deleted;
  for (ssize_t at = 0; at < size;) {
    auto const* const event = reinterpret_cast<inotify_event const*>(events + at);
    for (char const* const kind : {"Hibernate", "saved_"}) {
      if (std::string_view(event->name).find(kind) != std::string_view::npos) deleted.emplace_back(kind);
    }
    at += static_cast<ssize_t>(sizeof *event + event->len);
  }
  EXPECT_EQ(deleted, (std::vector<std::string>{"Hibernate", "saved_"}));
}

// A server may be out of reach, and a disk not be there yet.
TEST_F(DBHibernationTest, WhatCannotBeOpenedYetIsThereForTheNextAttempt) {
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  std::string const path = engine.GetPath().StdioPath();
  ASSERT_EQ(::rename(path.c_str(), (path + ".away").c_str()), 0);
  AskingSession after;
  EXPECT_NE(after.RestoreFromHibernation(), 0);
  EXPECT_FALSE(after.HasFileUsers());
  ASSERT_EQ(::rename((path + ".away").c_str(), path.c_str()), 0);

  // The system may refuse to open what was saved, when the process has too many files open.
  std::string saved;
  for (auto const& entry : std::filesystem::recursive_directory_iterator(temporary.GetPath())) {
    if (entry.path().filename().string().find("saved_") != std::string::npos) saved = entry.path();
  }
  ASSERT_EQ(::rename(saved.c_str(), (saved + ".away").c_str()), 0);
  ASSERT_EQ(::symlink(saved.c_str(), saved.c_str()), 0);
  EXPECT_EQ(after.RestoreFromHibernation(), 20409);
  EXPECT_FALSE(after.HasFileUsers());
  ASSERT_EQ(::rename((saved + ".away").c_str(), saved.c_str()), 0);

  EXPECT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_TRUE(GetOnlyFile(after));
  EXPECT_FALSE(DBSession::HasHibernationState());
}

// Neither does another window replace it.
TEST_F(DBHibernationTest, WhatCannotBeReadForTheMomentIsAwaited) {
  struct NoDescriptors {
    NoDescriptors() {
      ::getrlimit(RLIMIT_NOFILE, &usual);
      rlimit const none{0, usual.rlim_max};
      ::setrlimit(RLIMIT_NOFILE, &none);
    }
    ~NoDescriptors() { ::setrlimit(RLIMIT_NOFILE, &usual); }
    rlimit usual{};
  };
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  for (bool const hasDescriptors : {false, true}) {
    SCOPED_TRACE(hasDescriptors);
    AskingSession after;
    if (hasDescriptors) {
      FileFaults badDisk;
      badDisk.Fail(FileFaults::kRead, 1, EIO);
      EXPECT_EQ(after.RestoreFromHibernation(), 20409);
    } else {
      NoDescriptors const none;
      EXPECT_EQ(after.RestoreFromHibernation(), 20409);
    }
    AskingSession other;
    ASSERT_EQ(other.CreateFileUser(file, engine.GetPath("Other.jkd12")), 0);
    EXPECT_EQ(other.SaveForHibernation(), 13);
    file.reset();
    ASSERT_EQ(other.CloseAllFileUsers(), 0);
    ASSERT_EQ(File(engine.GetPath("Other.jkd12")).Delete(), 0);
    ASSERT_EQ(after.RestoreFromHibernation(), 0);
    ASSERT_TRUE(GetOnlyFile(after));
    ASSERT_EQ(after.SaveForHibernation(), 0);
  }
}

TEST_F(DBHibernationTest, AKillAmidASavingLeavesTheLastOne) {
  TestFolder const others;
  auto const useFolder = [](std::string const& folder) {
    ::setenv("TMPDIR", folder.c_str(), 1);
    return Directory::GetTemporaryDirectory().GetPath().StdioPath();
  };
  std::string const killed = useFolder(others.GetPath());
  useFolder(temporary.GetPath());
  struct Saving : AskingSession {
    using AskingSession::AskingSession;
    ~Saving() override { EndDeferredJobs(); }
    void SaveSensitiveInfoForHibernation(HBFile&) override {
      if (!copy.empty())
        std::filesystem::copy(Directory::GetTemporaryDirectory().GetPath().StdioPath(), copy,
                              std::filesystem::copy_options::recursive);
    }
    std::string copy;
  };
  {
    Saving before(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    before.copy = killed;
    ASSERT_EQ(before.SaveForHibernation(), 0);
    file.reset();
  }
  DBSession::DeleteHibernationState(true);
  useFolder(others.GetPath());
  AskingSession after;
  EXPECT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_TRUE(GetOnlyFile(after));
}

TEST_F(DBHibernationTest, AnApplicationThatThrowsCanRestoreAgain) {
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  struct Throwing : AskingSession {
    ~Throwing() override { EndDeferredJobs(); }
    struct User : DBFileUser {
      using DBFileUser::DBFileUser;
      DBError RestoreFromHibernation(SwapIStream& in) override {
        if (!std::exchange(static_cast<Throwing&>(GetSession()).hasThrown, true))
          throw std::runtime_error("bad luck");
        return DBFileUser::RestoreFromHibernation(in);
      }
    };
    DBError CreateFileUserObject(DBFile* opened, std::unique_ptr<HBFile> tempFile,
                                 std::shared_ptr<DBFileUser>& fileUser) override {
      fileUser = DBFileUser::Initialize(std::make_unique<User>(*this, opened, std::move(tempFile)));
      return 0;
    }
    using AskingSession::IsRestoringFromHibernation;
    bool hasThrown = false;
  } after;
  EXPECT_THROW(static_cast<void>(after.RestoreFromHibernation()), std::runtime_error);
  EXPECT_FALSE(after.IsRestoringFromHibernation());
  EXPECT_FALSE(after.HasFileUsers());
  EXPECT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_TRUE(GetOnlyFile(after));
}

// For want of memory, too.
TEST_F(DBHibernationTest, ASavingThatBreaksOffCanBeginAnew) {
  struct Throwing : AskingSession {
    using AskingSession::AskingSession;
    void SaveSensitiveInfoForHibernation(HBFile&) override {
      if (std::exchange(throws, false)) throw std::bad_alloc();
    }
    bool throws = true;
  };
  for (bool const isFirst : {true, false}) {
    {
      Throwing before(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
      before.throws = isFirst;
      ASSERT_TRUE(isFirst || before.SaveForHibernation() == 0);
      before.throws = true;
      EXPECT_THROW(static_cast<void>(before.SaveForHibernation()), std::bad_alloc);
      EXPECT_EQ(DBSession::HasHibernationState(), !isFirst) << "the last one stays";
      ASSERT_TRUE(!isFirst || before.SaveForHibernation() == 0);
      file.reset();
    }
    AskingSession after;
    EXPECT_EQ(after.RestoreFromHibernation(), 0);
    EXPECT_TRUE(GetOnlyFile(after));
  }
}

// An application may find that it has no window of them any more.
TEST_F(DBHibernationTest, FilesThatItsApplicationClosesTakeNothingOfTheOthersAlong) {
  {
    DBSession before;
    std::shared_ptr<DBFileUser> files[3];
    for (std::size_t i = 0; i < std::size(files); ++i) {
      ASSERT_EQ(before.CreateFileUser(files[i], engine.GetPath(std::to_string(i) + ".jkd12")), 0);
      DBData value;
      value.SetAsNumber(FixPt(static_cast<int>(i)));
      files[i]->GetGlobalVars().SetVariableValue(u"$$file", value, true);
    }
    ASSERT_EQ(before.SaveForHibernation(), 0);
  }
  struct Closing : AskingSession {
    ~Closing() override { EndDeferredJobs(); }
    struct User : DBFileUser {
      using DBFileUser::DBFileUser;
      DBError RestoreFromHibernation(SwapIStream& in) override {
        DBError const error = DBFileUser::RestoreFromHibernation(in);
        if (static_cast<Closing&>(GetSession()).heard++ == 0) {
          std::shared_ptr<DBFileUser> own = shared_from_this();
          std::shared_ptr<DBFileUser> other;
          for (auto const& open : GetSession().GetFileUserListCopy()) {
            if (open != own) other = open;
          }
          EXPECT_EQ(GetSession().CloseFileUser(other), 0);
          EXPECT_EQ(GetSession().CloseFileUser(own), 13) << "it is just being restored";
        }
        return error;
      }
    };
    DBError CreateFileUserObject(DBFile* opened, std::unique_ptr<HBFile> tempFile,
                                 std::shared_ptr<DBFileUser>& fileUser) override {
      fileUser = DBFileUser::Initialize(std::make_unique<User>(*this, opened, std::move(tempFile)));
      return 0;
    }
    int heard = 0;
  } after;
  EXPECT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_EQ(after.heard, 2);
  std::shared_ptr<DBFileUser> const left = GetOnlyFile(after);
  ASSERT_TRUE(left);
  DBData value;
  EXPECT_TRUE(left->GetGlobalVars().GetVariableValue(u"$$file", value));
  EXPECT_EQ(value.GetAsText().AsUnistring() + u".jkd12", left->GetUniversalPath().GetName());
}

// A transaction is saved with the first file of its session, whatever records it has.
TEST_F(DBHibernationTest, NothingLiesInTheClearBesideAnEncryptedFile) {
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(file->Copy(engine.GetPath("Secret.jkd12")), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(EncryptFile(engine.GetPath("Secret.jkd12")), 0);
  PassPhraseAnswer const answer;
  {
    DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
    std::shared_ptr<DBFileUser> secret;
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(before.OpenFileUser(secret, engine.GetPath("Secret.jkd12")), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    secret.reset();
    file.reset();
  }
  for (auto const& entry : std::filesystem::recursive_directory_iterator(temporary.GetPath()))
    EXPECT_EQ(entry.path().string().find("saved_"), std::string::npos) << entry.path();
  AskingSession after;
  EXPECT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_EQ(after.GetFileUserListCopy().size(), 2u);
}

// What was saved of an encrypted file is, too, and its key lies in the keychain.
TEST_F(DBHibernationTest, NothingIsLostWhileItsKeyCannotBeRead) {
  constexpr int kShared = 2;
  Directory::SetDirectory(kShared, Directory(UniversalPath(unistring::FromUTF8(temporary.GetPath() + "/"))));
  ASSERT_EQ(EncryptFile(engine.GetPath()), 0);
  PassPhraseAnswer const answer;
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  std::string const keychain = temporary.GetPath() + "/keychain.vkv";
  ASSERT_EQ(::rename(keychain.c_str(), (keychain + ".away").c_str()), 0);
  AskingSession after;
  EXPECT_EQ(after.RestoreFromHibernation(), 20414) << "it may lie on another disk";
  EXPECT_FALSE(after.HasFileUsers());
  ASSERT_EQ(::symlink(keychain.c_str(), keychain.c_str()), 0);
  EXPECT_EQ(after.RestoreFromHibernation(), 20409);
  ASSERT_EQ(::rename((keychain + ".away").c_str(), keychain.c_str()), 0);
  for (int read = 1; !GetOnlyFile(after); ++read) {
    SCOPED_TRACE(read);
    ReadFaults const faults("keychain", read, true);
    DBError const error = after.RestoreFromHibernation();
    ASSERT_TRUE(error == 0 || error == 20409) << error.GetCode();
  }
  Directory::SetDirectory(kShared, {});
}

// They lie among the caches, which don't delete them.
TEST_F(DBHibernationTest, WhatIsHalfSavedOfAnEncryptedFileDoesNotStay) {
  constexpr int kShared = 2;
  constexpr int kCaches = 9;
  for (int const number : {kShared, kCaches})
    Directory::SetDirectory(number, Directory(UniversalPath(unistring::FromUTF8(temporary.GetPath() + "/"))));
  ASSERT_EQ(EncryptFile(engine.GetPath()), 0);
  PassPhraseAnswer const answer;
  {
    DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(before.SaveForHibernation(), 0);
      std::vector<UniversalPath> saved;
      EXPECT_EQ(HBFile::GetCachesDirectory().ProcessFiles(BuildUniversalPathListFunctor(saved)), 0);
      EXPECT_EQ(saved.size(), 1u);
      UniversalPath const state =
          Directory::GetTemporaryDirectory().MakeUniversalPath(u"VIZIVUZO_Hibernate_17");
      ASSERT_EQ(::truncate(state.StdioPath().c_str(), 0), 0);
    }
    file.reset();
  }
  for (int const number : {kShared, kCaches}) Directory::SetDirectory(number, {});
}

// Another process is put to sleep as soon as the list is gone, while the keychain gives up the key of what was restored.
TEST_F(DBHibernationTest, WhatOthersSaveMeanwhileStays) {
  ASSERT_EQ(EncryptFile(engine.GetPath()), 0);
  PassPhraseAnswer const answer;
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  struct Another : FileFaults {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      if (!DBSession::HasHibernationState() && !hasSaved.exchange(true)) std::ofstream{saved};
      return FileFaults::Before(operation, descriptor, offset, size);
    }
    std::string const saved =
        Directory::GetTemporaryDirectory().MakeUniversalPath(u"velmar_saved_next.qntmp").StdioPath();
    std::atomic<bool> hasSaved{false};
  } another;
  AskingSession after;
  ASSERT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_TRUE(std::filesystem::exists(another.saved));
}

// The network is not there when a laptop wakes up, and it is closed again; or its user has begun something else meanwhile.
TEST_F(DBHibernationTest, NothingTakesThePlaceOfWhatIsStillAwaited) {
  std::string const path = engine.GetPath().StdioPath();
  {
    DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(File(before.GetTempSessionDirectory().MakeUniversalPath(u"notes.txt")).Create(), 0);
    ASSERT_EQ(before.SaveForHibernation(), 0);
    file.reset();
  }
  ASSERT_EQ(::rename(path.c_str(), (path + ".away").c_str()), 0);
  {
    AskingSession hasty;
    EXPECT_NE(hasty.RestoreFromHibernation(), 0);
    EXPECT_EQ(hasty.SaveForHibernation(), 0);
    ASSERT_EQ(hasty.CreateFileUser(file, engine.GetPath("Other.jkd12")), 0);
    EXPECT_EQ(hasty.SaveForHibernation(), 13);
    EXPECT_EQ(hasty.CreateHibernationFile(), 13);
    file.reset();
  }
  ASSERT_EQ(::rename((path + ".away").c_str(), path.c_str()), 0);
  {
    DBSession atWork(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(atWork.OpenFileUser(file, engine.GetPath()), 0);
    EXPECT_EQ(atWork.RestoreFromHibernation(), 13);
    EXPECT_TRUE(file->IsOpen());
    file.reset();
  }
  AskingSession after;
  ASSERT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_TRUE(GetOnlyFile(after));
  EXPECT_TRUE(File(after.GetTempSessionDirectory().MakeUniversalPath(u"notes.txt")).Exists());
  EXPECT_EQ(after.SaveForHibernation(), 0);
}

// Her user is asked for a password, and starts the application once more. What that has to save would go with what is restored.
TEST_F(DBHibernationTest, OnlyOneGoesOn) {
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  class Twice : public AskingSession {
  public:
    DBError second;
    DBError saved;

  protected:
    DBError FinishFileUserObject(DBFileUser& fileUser, bool isNew) override {
      AskingSession other;
      second = other.RestoreFromHibernation();
      saved = other.SaveForHibernation();
      return AskingSession::FinishFileUserObject(fileUser, isNew);
    }
  } first;
  EXPECT_EQ(first.RestoreFromHibernation(), 0);
  EXPECT_EQ(first.second, 20402);
  EXPECT_EQ(first.saved, 20402);
  EXPECT_TRUE(GetOnlyFile(first));
}

TEST_F(DBHibernationTest, NobodyWaitsForADiskThatHasFailed) {
  {
    DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
    std::shared_ptr<DBFileUser> other;
    ASSERT_EQ(before.CreateFileUser(other, engine.GetPath("Other.jkd12")), 0);
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    other->GetMainFile()->ForceClose(kErrorReadWrite);
    EXPECT_EQ(before.SaveForHibernation(), 0);
    file.reset();
  }
  ASSERT_EQ(File(engine.GetPath("Other.jkd12")).Delete(), 0);
  AskingSession after;
  EXPECT_EQ(after.RestoreFromHibernation(), 805);
  ASSERT_TRUE(GetOnlyFile(after));
  EXPECT_EQ(GetOnlyFile(after)->GetUniversalPath().GetName(), u"Shop.jkd12");
}

// The process would go with the last commits, and nobody know.
TEST_F(DBHibernationTest, TellsThatTheLastCommitsFindNoRoom) {
  DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
  ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
  AddOrder(u"Ben", u"1", u"1");
  struct FullDisk : FileFaults {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      std::filesystem::path const link = "/proc/self/fd/" + std::to_string(descriptor);
      bool const isIt = operation == kWrite && std::filesystem::read_symlink(link).filename() == "Shop.jkd12";
      return isIt ? ENOSPC : FileFaults::Before(operation, descriptor, offset, size);
    }
  };
  {
    FullDisk const disk;
    EXPECT_EQ(before.SaveForHibernation(), kErrorDiskFull);
    EXPECT_TRUE(DBSession::HasHibernationState()) << "who has to go all the same keeps what he has entered";
  }
  EXPECT_EQ(before.SaveForHibernation(), 0);
}

// Her machine may run out of power while it sleeps.
TEST_F(DBHibernationTest, TellsThatWhatWasSavedIsNotOnTheDisk) {
  DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
  ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
  struct BadDisk : FileFaults {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      std::filesystem::path const link = "/proc/self/fd/" + std::to_string(descriptor);
      bool const isList = std::filesystem::read_symlink(link).filename() == "VIZIVUZO_Hibernate_17";
      return operation == kFlush && isList ? EIO : FileFaults::Before(operation, descriptor, offset, size);
    }
  } const disk;
  EXPECT_EQ(before.SaveForHibernation(), kErrorReadWrite);
  EXPECT_FALSE(DBSession::HasHibernationState());
}

TEST_F(DBHibernationTest, TellsOfAPictureThatCouldNotBeRead) {
  {
    DBSession before(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(before.OpenFileUser(file, engine.GetPath()), 0);
    HBTempPosition lent;
    std::string const photo(5000, 'x');
    lent.Put(KItems, ByteBuffer(photo.data(), photo.size()));
    DBData value;
    value.Clear(kDataContainer);
    ASSERT_EQ(value.GetBinaryData(true).Add(QuadChar::kType_JPEG).Reset(new HBCharIStream(lent, KItems)), 0);
    file->GetGlobalVars().SetVariableValue(u"$$picture", value, true);
    lent.Delete(KItems);
    EXPECT_EQ(before.SaveForHibernation(), 0);
    file.reset();
  }
  AskingSession after;
  EXPECT_EQ(after.RestoreFromHibernation(), 805);
  EXPECT_TRUE(GetOnlyFile(after));
}

// Systems clear folders for temporary files, and what was entered has gone with it.
TEST_F(DBHibernationTest, TellsThatWhatWasSavedIsMissing) {
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  int deleted = 0;
  Directory const folder = Directory::GetTemporaryDirectory();
  for (Directory::Entry const& entry : folder.EnumerateContents(
           [](Directory::Entry const& found) { return found.name.find(u"saved_") != unistring::npos; }))
    deleted += File(folder.MakeUniversalPath(entry.name)).Delete() == 0;
  ASSERT_EQ(deleted, 1);
  AskingSession after;
  EXPECT_EQ(after.RestoreFromHibernation(), 805);
  EXPECT_FALSE(after.HasFileUsers());
}

// Its second line names a folder that goes with the session.
TEST_F(DBHibernationTest, ADamagedStateDeletesNothing) {
  UniversalPath const state = Directory::GetTemporaryDirectory().MakeUniversalPath(u"VIZIVUZO_Hibernate_17");
  TestFolder const precious;
  UniversalPath const letter(unistring::FromUTF8(precious.GetPath() + "/letter.txt"));
  ASSERT_EQ(File(letter).Create(), 0);
  for (char16_t const* const lines : {u"", u"what\n1beef", u"0 0 0 1beef ../letter", u"1 0 0 .. letter"}) {
    {
      unifileostream out(state.StdioPath(), Unicode::kUTF16);
      (out << CurrentTime()).EndLine();
      (out << Directory(letter).GetPath().GetCommandLineFormat()).EndLine();
      (out << unistring(lines)).EndLine();
    }
    AskingSession after;
    EXPECT_EQ(after.RestoreFromHibernation(), *lines ? 805 : 0);
    EXPECT_FALSE(after.HasFileUsers());
  }
  EXPECT_TRUE(File(letter).Exists());
}

// The privilege set says for how long nobody else may sit down there.
TEST_F(DBHibernationTest, WhoWasAwayTooLongIsAskedAgain) {
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  double minutes = 0;
  EXPECT_TRUE(DBSession::CheckReauthenticateSetting(*file, minutes));
  EXPECT_EQ(minutes, 10) << "as new files have it";
  for (auto const& [keyword, expected] : {std::pair(u"qnreauthenticate20000", 10.0),
                                          {u"QNReauthenticate5", 5.0},
                                          {u"qnreauthenticate0", 1.0 / 6}}) {
    DBPrivilegeExtensions extension(*file, KUnknown);
    ASSERT_EQ(extension.Create(), 0);
    ASSERT_EQ(extension.SetName(keyword), 0);
    extension.AddAllPrivilegeSets();
    ASSERT_EQ(extension.Commit(), 0);
    EXPECT_TRUE(DBSession::CheckReauthenticateSetting(*file, minutes));
    EXPECT_DOUBLE_EQ(minutes, expected);
  }
  EXPECT_TRUE(session.SecurityTimeoutsAreInUse());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_NO_FATAL_FAILURE(LeaveOpen());
  AskingSession after;
  ASSERT_EQ(after.RestoreFromHibernation(), 0);
  EXPECT_EQ(after.asked, 1);
  EXPECT_TRUE(GetOnlyFile(after));
}

}  // namespace
}  // namespace Velmar
