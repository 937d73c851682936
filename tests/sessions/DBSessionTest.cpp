#include "DBSession.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "../files/Accounts.h"
#include "../files/Engine.h"
#include "../files/PassPhrase.h"
#include "../guests/NotForGuests.h"
#include "../support/FileFaults.h"
#include "../support/MachineClock.h"
#include "../support/WaitFor.h"
#include "DBAuthFile.h"
#include "DBExpressionEnv.h"
#include "DBFileReference.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBUserAccount.h"
#include "HBEncryptionHandler.h"
#include "support/Clock.h"
#include "support/Debug.h"
#include "support/Task.h"
#include "support/WatchedCall.h"
#include "vaultine/files/BriefUse.h"
#include "vaultine/files/DBEventSender.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

class DBSessionTest : public ::testing::Test {
protected:
  void SetUp() override { ASSERT_EQ(session.CreateFileUser(file, engine.GetPath()), 0); }

  void Encrypt(unistring const& passPhrase) {
    unistring const sharedID = u"harbour";
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(EncryptFile(engine.GetPath(), passPhrase, &sharedID), 0);
  }

  Engine engine;
  DBSession session;
  std::shared_ptr<DBFileUser> file;
};

// The code, the code of what was behind it, and the file.
std::string Describe(DBError const& error) {
  auto const* const detail = dynamic_cast<DBFileError const*>(ExtendedError::GetPtr(error));
  std::string text = std::to_string(error.GetCode());
  if (detail)
    text +=
        " " + std::to_string(detail->GetFileError().GetCode()) + " " + detail->GetPath().GetName().ToUTF8();
  return text;
}

TEST(DBSessionStartTest, NeedsTheEngine) {
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  EXPECT_EQ(session.OpenFileUser(file, UniversalPath(u"/tmp/Shop.jkd12")), 3);
  EXPECT_EQ(session.CreateFileUser(file, UniversalPath(u"/tmp/Shop.jkd12")), 3);
}

TEST_F(DBSessionTest, EachRefusalSaysWhy) {
  std::string const folder = engine.GetPath().StdioPath().substr(0, engine.GetPath().StdioPath().rfind('/'));
  std::ofstream(folder + "/Notes.jkd12") << std::string(9000, 'x');
  std::ofstream(folder + "/Empty.jkd12");
  auto const open = [&](UniversalPath const& path) {
    std::shared_ptr<DBFileUser> opened;
    std::string const result = Describe(DBSession().OpenFileUser(opened, path));
    EXPECT_FALSE(opened);
    return result;
  };
  EXPECT_EQ(open(engine.GetPath("Missing.jkd12")), "802 20405 Missing.jkd12");
  EXPECT_EQ(open(UniversalPath(u"Shop")), "802 20405 Shop.jkd12");
  EXPECT_EQ(open(engine.GetPath("Notes.jkd12")), "807 0 Notes.jkd12");
  EXPECT_EQ(open(engine.GetPath("Empty.jkd12")), "807 0 Empty.jkd12");
  EXPECT_EQ(open(engine.GetPath()), "803 20402 Shop.jkd12");

  std::shared_ptr<DBFileUser> made;
  EXPECT_EQ(session.OpenFileUser(made, std::vector<UniversalPath>()), 100);
  EXPECT_EQ(Describe(session.CreateFileUser(made, engine.GetPath())), "800 20402 Shop.jkd12");
  EXPECT_EQ(Describe(session.CreateFileUser(made, engine.GetPath("Nowhere/New.jkd12"))),
            "800 20405 New.jkd12");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  EXPECT_EQ(Describe(session.CreateFileUser(made, engine.GetPath())),
            "800 20406 Shop.jkd12");  // never replaced
  EXPECT_FALSE(made);
}

// An application takes over the end of a file user, and has no thread any more that would run it.
TEST_F(DBSessionTest, FilesCloseThoughNobodyRunsTheirEnd) {
  using Queue = std::vector<std::function<void()>>;
  struct Application : DBSession {
    explicit Application(Queue& functions) : queue(functions) {}
    bool PerformFunctionOnRenderThreadIfNeeded(bool asynchronous, std::function<void()> const& function,
                                               std::function<bool()> const&, bool) override {
      if (asynchronous) queue.push_back(function);
      return asynchronous;
    }
    Queue& queue;
  };
  ASSERT_EQ(session.CloseFileUser(file), 0);
  Queue queue;
  auto application = std::make_unique<Application>(queue);
  for (bool const isDropped : {true, false}) {
    SCOPED_TRACE(isDropped);
    ASSERT_EQ(application->OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(application->CloseFileUser(file), 0);
    EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 803);
    isDropped ? queue.clear() : application.reset();
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    EXPECT_EQ(session.CloseFileUser(file), 0);
  }
  ASSERT_EQ(queue.size(), 1u);
  queue.front()();  // too late, and no harm
}

TEST_F(DBSessionTest, ADiskThatFailsIsNoWrongPassword) {
  NOT_FOR_GUESTS("The disk is their host's.");
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(HBEngine::sEngine->GetCacheMgr()->FlushFile(file->GetMainFile(), kFlushInvalidate), 0);
  FileFaults faults;
  faults.Fail(FileFaults::kRead, 1, EIO, true);
  std::shared_ptr<DBFileUser> opened;
  EXPECT_EQ(DBSession().OpenFileUser(opened, engine.GetPath()), kErrorFileClosed);
}

// The last one hears whether the disk has everything.
TEST_F(DBSessionTest, TwoThreadsMayCloseAFileAtOnce) {
  NOT_FOR_GUESTS("The disk is their host's.");
  struct Closing : DBSession {
    DBError DestroyFileUser(DBFileUser& fileUser) override {
      if (other) std::jthread([this] { EXPECT_EQ(CloseFileUser(other), kErrorInUse); }).join();
      return DBSession::DestroyFileUser(fileUser);
    }
    std::shared_ptr<DBFileUser> other;
  };
  ASSERT_EQ(session.CloseFileUser(file), 0);
  Closing closing;
  ASSERT_EQ(closing.OpenFileUser(file, engine.GetPath()), 0);
  HBPosition(file->GetMainFile(), KNull).Put(HBKey<2>(0x77), unistring(u"new"));
  closing.other = file;
  FileFaults faults;
  faults.Fail(FileFaults::kWrite, 1, ENOSPC, true);
  EXPECT_EQ(closing.CloseFileUser(file), kErrorDiskFull);
}

// Its pages may have to move first, and its disk may be slow.
TEST_F(DBSessionTest, OnlyWhoeverWantsAFileWaitsUntilItIsClosed) {
  struct Watch : FileWatcher {
    explicit Watch(Engine const& engine) : shop(engine.GetPath()), others(engine.GetPath("Others.jkd12")) {
      sWatcher = this;
    }
    ~Watch() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      if (operation != kClose ||
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)) != shop.StdioPath() ||
          isClosing.exchange(true))
        return 0;
      same = std::async(std::launch::async, [this] {
        DBSession session;
        std::shared_ptr<DBFileUser> opened;
        DBError const error = session.OpenFileUser(opened, shop);
        return error != 0 ? error : session.CloseFileUser(opened);
      });
      other = std::async(std::launch::async, [this] {
        DBSession session;
        std::shared_ptr<DBFileUser> made;
        DBError const error = session.CreateFileUser(made, others);
        return error != 0 ? error : session.CloseFileUser(made);
      });
      isOtherKept = other.wait_for(std::chrono::minutes(1)) != std::future_status::ready;
      return 0;
    }
    void After(Operation, int) override {}
    UniversalPath const shop;
    UniversalPath const others;
    std::atomic<bool> isClosing{false};
    std::future<DBError> same;
    std::future<DBError> other;
    bool isOtherKept = true;
  } watch(engine);
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_FALSE(watch.isOtherKept);
  ASSERT_TRUE(watch.isClosing);
  EXPECT_EQ(watch.other.get(), 0);
  EXPECT_EQ(watch.same.get(), 0);
}

TEST_F(DBSessionTest, OtherVersionsAreRefused) {
  auto const open = [&](UniversalPath const& path) {
    DBError const error = session.OpenFileUser(file, path);
    auto const* const detail = dynamic_cast<DBFileError const*>(ExtendedError::GetPtr(error));
    return std::to_string(error.GetCode()) + (detail ? " " + detail->GetMiscString().ToUTF8() : "");
  };
  HBKey<5> version;
  version.Concat(KStatus, KVersion);
  HBKey<5> text;
  text.Concat(KStatus, KDescription);
  struct {
    std::uint16_t version;
    char16_t const* text;
    char const* expected;
  } const cases[] = {{1801, u"19.0", "806 19.0"}, {1207, u"", "816 1207.0"}, {1300, u"13.0", "0"}};
  for (auto const& c : cases) {
    SCOPED_TRACE(c.version);
    if (!file) {
      ASSERT_EQ(session.CreateFileUser(file, engine.GetPath("New" + std::to_string(c.version) + ".jkd12")),
                0);
    }
    UniversalPath const path = file->GetUniversalPath();
    HBPosition root(file->GetMainFile(), KNull);
    root.PutSwapped(version, c.version);
    root.Put(text, unistring(c.text));
    ASSERT_EQ(session.CloseFileUser(file), 0);
    EXPECT_EQ(open(path), c.expected);
  }
  ASSERT_TRUE(file);
  std::string const whole = file->GetUniversalPath().StdioPath();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::ifstream in(whole, std::ios::binary);
  std::string bytes{std::istreambuf_iterator<char>(in), {}};
  bytes[19] = '3';  // the layout before this one
  std::ofstream(engine.GetPath("Old.jd5").StdioPath(), std::ios::binary) << bytes;
  EXPECT_EQ(open(engine.GetPath("Old.jd5")), "806 5.0");
}

TEST_F(DBSessionTest, OneSessionHasAFileOnce) {
  std::shared_ptr<DBFileUser> again;
  EXPECT_EQ(session.OpenFileUser(again, engine.GetPath("Shop")), 0);  // the usual extension
  EXPECT_EQ(again, file);
  EXPECT_EQ(session.OpenFileUser(again, engine.GetPath(), nullptr, {u"Somebody", u"else"}), 13);
  EXPECT_EQ(again, file);
  again.reset();
  DBFile const* const open = file->GetMainFile();
  EXPECT_TRUE(DBSession::IsFileOpen(open));
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_FALSE(DBSession::IsFileOpen(open));
}

// The file user that is named has nobody else who keeps it.
TEST_F(DBSessionTest, OneVariableGoesFromFileToFile) {
  AddAccount(*file, u"Boss", u"Sunflower", DBPrivileges::KFullAccess());
  DBFileReference reference(*file, KUnknown);
  ASSERT_EQ(reference.Create(), 0);
  ASSERT_EQ(reference.SetName(u"Stock"), 0);
  ASSERT_TRUE(reference.SetUniversalPathListFromString(u"file:Stock"));
  ASSERT_EQ(reference.Commit(), 0);
  HBSerialKey<7> const toStock(reference.GetKey());
  {
    std::shared_ptr<DBFileUser> stock;
    ASSERT_EQ(session.CreateFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *stock), 0);
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*stock, *file), 0);
    ASSERT_EQ(session.CloseFileUser(stock), 0);
  }
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Boss", u"Sunflower"}), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, file->GetAuthenticationInfo()), 0);
  EXPECT_EQ(file->GetUserNameW(), u"Boss");
  EXPECT_TRUE(session.FindFileUser(file, UniversalPath(u"Shop"), file.get()));
  EXPECT_TRUE(session.FindFileUser(file, unistring(u"Shop"), file.get()));
  ASSERT_EQ(session.OpenFileUser(file, UniversalPath(u"Stock"), file.get()), 0);
  EXPECT_EQ(file->GetUniversalPath().GetName(), u"Stock.jkd12");
  ASSERT_EQ(session.OpenFileUser(file, UniversalPath(u"Shop"), file.get(), {u"Boss", u"Sunflower"}), 0);
  session.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  ASSERT_EQ(file->GetReferencedFileUser(toStock, file), 0);
  EXPECT_EQ(file->GetUniversalPath().GetName(), u"Stock.jkd12");
}

TEST_F(DBSessionTest, PlacesOfAFileAreEnteredAsTheyAreShown) {
  DBFileReference reference(*file, KUnknown);
  ASSERT_EQ(reference.Create(), 0);
  unistring const places = u"$$place\rfile:Stock";
  EXPECT_TRUE(reference.SetUniversalPathListFromString(places));
  EXPECT_EQ(reference.GetUniversalPathListAsString(), places);
  EXPECT_FALSE(reference.SetUniversalPathListFromString(places + u"\rStock"));
  EXPECT_EQ(reference.GetUniversalPathListAsString(), places);
  reference.Abort();
}

TEST_F(DBSessionTest, AFileThatSomebodyHasKeptIsFoundOnceItIsOpenAgain) {
  std::shared_ptr<DBFileUser> const kept = file;
  std::shared_ptr<DBFileUser> found;
  ASSERT_EQ(session.CloseFileUser(file), 13);
  EXPECT_FALSE(session.FindFileUser(found, engine.GetPath()));
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_TRUE(session.FindFileUser(found, engine.GetPath()));
  EXPECT_EQ(found, file);
}

// A window of the former one is still there when the next one comes.
TEST_F(DBSessionTest, WhoeverOpensAFileThatSomebodyHasKeptLogsIn) {
  AddAccount(*file, u"Boss", u"Sunflower", DBPrivileges::KFullAccess());
  AddAccount(*file, u"Clerk", u"Rose", DBPrivileges::KReadOnly());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Boss", u"Sunflower"}), 0);
  std::shared_ptr<DBFileUser> const kept = file;
  ASSERT_EQ(session.CloseFileUser(file), 13);
  session.SetUserAuthenticationInfo({u"Clerk", u"anything"});
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 212);
  EXPECT_FALSE(file);
  EXPECT_TRUE(kept->HasGlobalAccess()) << "who still works there goes on";
  session.SetUserAuthenticationInfo({u"Clerk", u"Rose"});
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(file->GetUserNameW(), u"Clerk");
  EXPECT_FALSE(file->HasGlobalAccess());
  ASSERT_EQ(session.CloseFileUser(file), 13);
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Boss", u"Rose"}), 212);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Boss", u"Sunflower"}), 0);
  EXPECT_TRUE(file->HasGlobalAccess());
}

TEST_F(DBSessionTest, WhoComesByALinkFindsWhatLiesBesideTheFile) {
  NOT_FOR_GUESTS("Hosts open their files by their own names.");
  std::shared_ptr<DBFileUser> stock, found;
  ASSERT_EQ(session.CreateFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *stock), 0);
  std::filesystem::create_directory(engine.GetPath("Links").StdioPath());
  UniversalPath const link = engine.GetPath("Links/Link.jkd12");
  std::filesystem::create_symlink(engine.GetPath().StdioPath(), link.StdioPath());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, link), 0);
  ASSERT_EQ(session.OpenFileUser(found, UniversalPath(u"Stock"), file.get()), 0);
  EXPECT_EQ(found, stock);
  UniversalPath const another = engine.GetPath("Links/Stock.jkd12");  // is nearer
  ASSERT_EQ(session.CreateFileUser(stock, another), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *stock), 0);
  ASSERT_EQ(session.OpenFileUser(found, UniversalPath(u"Stock"), file.get()), 0);
  EXPECT_EQ(found, stock);
}

// Statements name other files like this. What they change must not be the original's.
TEST_F(DBSessionTest, CopiesThatNameEachOtherFindNoOriginal) {
  NOT_FOR_GUESTS("All files of a host lie beside each other.");
  std::filesystem::create_directory(engine.GetPath("Copy").StdioPath());
  std::shared_ptr<DBFileUser> stock, nextStock, otherStock, copy, copyOfStock, found;
  ASSERT_EQ(session.CreateFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
  ASSERT_EQ(session.CreateFileUser(nextStock, engine.GetPath("Stock.2.jkd12")), 0);
  ASSERT_EQ(session.CreateFileUser(otherStock, engine.GetPath("STOCK.jkd12")), 0);
  ASSERT_EQ(session.CreateFileUser(copyOfStock, engine.GetPath("Copy/Stock.jkd12")), 0);
  ASSERT_EQ(session.CreateFileUser(copy, engine.GetPath("Copy/Shop.jkd12")), 0);
  for (auto const& [one, other] : {std::pair{&file, &stock}, std::pair{&file, &nextStock},
                                   std::pair{&file, &otherStock}, std::pair{&copy, &copyOfStock}}) {
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(**one, **other), 0);
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(**other, **one), 0);
  }
  struct {
    DBFileUser const* asking;
    char16_t const* name;
    std::shared_ptr<DBFileUser> const& expected;
  } const cases[] = {{file.get(), u"Shop", file},         {file.get(), u"Stock", stock},
                     {file.get(), u"STOCK", otherStock},  {copy.get(), u"shop", copy},
                     {copy.get(), u"Stock", copyOfStock}, {stock.get(), u"Shop", file},
                     {file.get(), u"Stock.2", nextStock}, {file.get(), u"stock.2.jkd12", nextStock}};
  for (auto const& [asking, name, expected] : cases) {
    ASSERT_TRUE(session.FindFileUser(found, unistring(name), asking));
    EXPECT_EQ(found, expected) << found->GetUniversalPath().StdioPath();
  }
  EXPECT_FALSE(session.FindFileUser(found, u"Stock.3", file.get()));
}

// Whoever is asked for a password may be away for hours, and jobs of his session work with what it has open already.
TEST_F(DBSessionTest, AnOpenQuestionKeepsNobodyFromOtherFiles) {
  struct Away : DBSession {
    DBError Authenticate(DBError const&, LoginFlags, UniversalPath const& asking,
                         DBAuthenticationInfo& credentials, std::unique_ptr<unistringSecure>&,
                         DBHostIdentity const&) override {
      job = std::jthread([this, asking] {
        std::shared_ptr<DBFileUser> found;
        findsThis = FindFileUser(found, asking);
        findsOther = FindFileUser(found, other);
        isDone = true;
      });
      EXPECT_TRUE(WaitFor([&] { return isDone.load(); }, 10));
      credentials = {u"Ann", u"Open Sesame"};
      return 0;
    }
    UniversalPath other;
    std::atomic<bool> findsThis{false};
    std::atomic<bool> findsOther{false};
    std::atomic<bool> isDone{false};
    std::jthread job;
  } away;
  AddAccount(*file, u"Ann", u"Open Sesame", DBPrivileges::KReadOnly());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::shared_ptr<DBFileUser> other;
  std::shared_ptr<DBFileUser> found;
  away.other = engine.GetPath("Other.jkd12");
  ASSERT_EQ(away.CreateFileUser(other, away.other), 0);
  ASSERT_EQ(away.OpenFileUser(file, engine.GetPath(), nullptr, {u"Ann", u"?"}), 0);
  EXPECT_TRUE(away.findsOther);
  EXPECT_FALSE(away.findsThis) << "nobody has logged in yet";
  EXPECT_TRUE(away.FindFileUser(found, engine.GetPath()));
  found.reset();
  file.reset();
}

// Two threads may want the same file. The second one has it with the answer to the first one's question.
TEST_F(DBSessionTest, WhoeverOpensAFileWaitsForItsPassword) {
  struct Asked : DBSession {
    DBError Authenticate(DBError const&, LoginFlags, UniversalPath const& asking,
                         DBAuthenticationInfo& credentials, std::unique_ptr<unistringSecure>&,
                         DBHostIdentity const&) override {
      std::shared_ptr<DBFileUser> within;
      EXPECT_EQ(OpenFileUser(within, asking), 1) << "nobody else can answer";
      second =
          std::async(std::launch::async, [this, asking] { return OpenFileUser(also, asking).GetCode(); });
      second.wait_for(std::chrono::milliseconds(50));  // enough for who doesn't wait
      credentials = {u"Ann", u"Open Sesame"};
      return 0;
    }
    std::shared_ptr<DBFileUser> also;
    std::future<int> second;
  } asked;
  AddAccount(*file, u"Ann", u"Open Sesame", DBPrivileges::KReadOnly());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  for (int i = 0; i < 2; ++i) {  // then of one that somebody has kept
    ASSERT_EQ(asked.OpenFileUser(file, engine.GetPath(), nullptr, {u"Ann", u"?"}), 0);
    EXPECT_EQ(asked.second.get(), 0);
    EXPECT_EQ(asked.also, file);
    EXPECT_EQ(asked.CloseFileUser(file), 13);
  }
  asked.also.reset();
}

TEST_F(DBSessionTest, AFileStaysSharedWithoutWhoeverHasSharedIt) {
  NOT_FOR_GUESTS("A file that has guests can't be closed.");
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession sessions[2];
  std::shared_ptr<DBFileUser> users[2];
  ASSERT_EQ(sessions[0].OpenFileUser(users[0], engine.GetPath()), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  EXPECT_EQ(sessions[1].OpenFileUser(users[1], engine.GetPath()), 0);
}

TEST_F(DBSessionTest, ApplicationsHearWhoLogsIn) {
  NOT_FOR_GUESTS("Hosts tell of their guests.");
  auto const events = std::make_shared<MsgQ>();
  EngineEventSender::SetEngineEventQ(events);
  AddAccount(*file, u"Ann", u"Open Sesame", DBPrivileges::KReadOnly());
  ASSERT_EQ(file->SetShareable(true), 0);
  DBAuthenticationInfo ann(u"Ann", u"Open Sesame");
  ann.SetOAuthGroup(u"Sellers");
  DBSession theirs;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(theirs.OpenFileUser(user, engine.GetPath(), nullptr, ann), 0);
  unistring heard;
  while (std::unique_ptr<Msg> const event{events->TryGetMsg()}) {
    auto const& login = static_cast<EngineEventMsg const&>(*event);
    if (event->GetCode() == DBEventSender::kLoginSucceeded)
      heard += login.GetAccountName() + u" of " + login.GetOAuthGroupName();
  }
  EXPECT_EQ(heard, u"Ann of Sellers");
}

TEST_F(DBSessionTest, AFileThatIsGivenUpCanBeOpenedAnew) {
  file->GetPreferences().number7 = 77;
  file->SavePreferences();
  DBSession::RemoveZombieDatabase(u"Shop");
  EXPECT_FALSE(file->IsOpen());
  DBSession other;
  std::shared_ptr<DBFileUser> anew;
  ASSERT_EQ(other.OpenFileUser(anew, engine.GetPath()), 0);
  EXPECT_EQ(anew->GetPreferences().number7, 77);
  file.reset();
  EXPECT_TRUE(anew->IsOpen());
}

// As an application does that reads something there whenever it hears of a change.
TEST_F(DBSessionTest, WhoeverOpensAFileMayOpenAndCloseItMeanwhile) {
  struct : DBSession {
    using DBSession::DBSession;
    DBError FinishFileUserObject(DBFileUser& opened, bool isNew) override {
      for (int i = 0; i < 2; ++i) {
        std::shared_ptr<DBFileUser> again;
        EXPECT_EQ(OpenFileUser(again, opened.GetUniversalPath()), 0);
        EXPECT_EQ(again.get(), &opened);
        EXPECT_EQ(CloseFileUser(again), kErrorInUse);
        EXPECT_FALSE(again);
      }
      return DBSession::FinishFileUserObject(opened, isNew);
    }
  } reader;
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(reader.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_TRUE(file->IsValid());
  EXPECT_EQ(reader.CloseFileUser(file), 0);
}

TEST_F(DBSessionTest, AFileOpensAgainAfterItsApplicationThrewMeanwhile) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  struct : DBSession {
    DBError CreateFileUserObject(DBFile* opened, std::unique_ptr<HBFile> temporary,
                                 std::shared_ptr<DBFileUser>& fileUser) override {
      static_cast<void>(DBSession::CreateFileUserObject(opened, std::move(temporary), fileUser));
      throw 1;
    }
  } throwing;
  EXPECT_THROW(static_cast<void>(throwing.OpenFileUser(file, engine.GetPath())), int);
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

// A user who types one wrong password after the other, at a file that somebody else has open.
TEST_F(DBSessionTest, FiveWrongPasswordsAreEnough) {
  struct Typist : DBSession {
    DBError Authenticate(DBError const& previous, LoginFlags flags, UniversalPath const&,
                         DBAuthenticationInfo& credentials, std::unique_ptr<unistringSecure>&,
                         DBHostIdentity const&) override {
      EXPECT_EQ(previous, former);
      EXPECT_EQ((flags.bits & LoginFlags::kRepeated) != 0, attempts > 0);
      EXPECT_EQ(credentials.GetUserNameW(), attempts > 0 || former == 0 ? u"Ann" : u"");
      former = 212;
      credentials =
          DBAuthenticationInfo(u"Ann", u"Guess " + unistring::FromASCII(std::to_string(++attempts)));
      return 0;
    }
    int attempts = 0, former = 212;
  } typist;
  std::string log;
  gDebugger.SetOutput([&](std::string_view line) { log += line; });
  for (int level = 0; level < Debug::kLevels; ++level) gDebugger.SetBit(level, true);

  AddAccount(*file, u"Ann", u"Open Sesame", DBPrivileges::KReadOnly());
  DBUserAccount admin(*file, u"Admin");  // who has no password is let in without a question
  ASSERT_EQ(admin.Open(), 0);
  ASSERT_EQ(admin.SetPassword(u"Abracadabra", false), 0);
  ASSERT_EQ(admin.Commit(), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  std::shared_ptr<DBFileUser> theirs;
  EXPECT_EQ(Describe(typist.OpenFileUser(theirs, engine.GetPath())), "212 212 Shop.jkd12");
  EXPECT_EQ(typist.attempts, 5);
  EXPECT_FALSE(theirs);
  EXPECT_FALSE(typist.HasFileUsers());
  EXPECT_EQ(typist.OpenFileUser(theirs, engine.GetPath(), nullptr, {u"Ann", u"Open Sesame"}), 0);
  typist.attempts = typist.former = 0;
  EXPECT_EQ(theirs->Relogin({u"Ann", u""}, true, 1000), 212);
  EXPECT_EQ(typist.attempts, 5);

  for (int level = 0; level < Debug::kLevels; ++level) gDebugger.SetBit(level, false);
  gDebugger.SetOutput(nullptr);
  for (char const* const secret : {"Guess", "Sesame", "Abracadabra"})
    EXPECT_EQ(log.find(secret), std::string::npos);
}

// Root may write everything, so it becomes nobody for a while.
TEST_F(DBSessionTest, FilesOfOthersAreOnlyRead) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const path = engine.GetPath().StdioPath();
  std::string const folder = path.substr(0, path.rfind('/'));
  ASSERT_EQ(chmod(path.c_str(), 0444) | chmod(folder.c_str(), 0555), 0);
  uid_t const me = geteuid();
  ASSERT_TRUE(me != 0 || seteuid(65534) == 0);
  std::shared_ptr<DBFileUser> made;
  EXPECT_EQ(Describe(session.CreateFileUser(made, engine.GetPath("New.jkd12"))), "800 20402 New.jkd12");
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  if (file) {
    EXPECT_TRUE(file->IsReadOnly());
    EXPECT_NE(DBUserAccount(*file, u"Admin").Open(), 0);
    EXPECT_EQ(session.CloseFileUser(file), 0);
  }
  ASSERT_EQ(seteuid(me), 0);
  ASSERT_EQ(chmod(folder.c_str(), 0755), 0);
}

// A service starts while the former one ends.
TEST_F(DBSessionTest, FilesThatOthersCloseJustNowAreNotOnlyRead) {
  constexpr int kTimes = 200;
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::atomic<bool> isOver{false};
  std::thread other([&, path = engine.GetPath()] {
    while (!isOver) {
      static_cast<void>(File(path).Open(File::kPermissionReadWrite));
      std::this_thread::yield();
    }
  });
  for (int i = 0; i < kTimes; ++i) {
    if (session.OpenFileUser(file, engine.GetPath()) != 0) continue;
    EXPECT_FALSE(file->IsReadOnly());
    EXPECT_EQ(session.CloseFileUser(file), 0);
  }
  isOver = true;
  other.join();
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

// Another program brings into the file what a killed process has left, or closes it.
TEST_F(DBSessionTest, WhoeverIsKeptOffForAMomentWaits) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const path = engine.GetPath().StdioPath();
  ASSERT_EQ(chmod(path.substr(0, path.rfind('/')).c_str(), 0755), 0);
  uid_t const me = geteuid();
  struct {
    std::uint32_t flags;
    bool mayWrite;
  } const cases[] = {{0, true}, {HBFile::kOpenReadOnly, true}, {HBFile::kOpenReadOnly, false}};
  for (auto const& [flags, mayWrite] : cases) {
    SCOPED_TRACE(testing::Message() << flags << " " << mayWrite);
    File other(engine.GetPath());
    std::optional<BriefUse> use(other);
    ASSERT_EQ(other.Open(File::kPermissionReadWrite), 0);
    ASSERT_EQ(chmod(path.c_str(), mayWrite ? 0644 : 0444), 0);
    ASSERT_TRUE(mayWrite || me != 0 || seteuid(65534) == 0);
    auto opened = std::async(std::launch::async, [&, options = flags] {
      return session.OpenFileUser(file, engine.GetPath(), nullptr, {}, options);
    });
    // Until it was refused. It tries only for moments between its rests, which are easily missed on a busy machine, and gives up after ten
    // seconds.
    Tick const begin = Tick::CurrentTick();
    for (bool const tries : {true, false}) {
      while (use->HasOthers() != tries && begin.DiffCurrentSecs() < 2) std::this_thread::yield();
    }
    EXPECT_EQ(other.Close(), 0);
    use.reset();
    EXPECT_EQ(opened.get(), 0);
    EXPECT_TRUE(file && session.CloseFileUser(file) == 0);
    ASSERT_EQ(seteuid(me), 0);
  }
  ASSERT_EQ(chmod(path.c_str(), 0644), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

TEST_F(DBSessionTest, WhoeverClosesAFileLetsOthersWait) {
  struct Watch : FileWatcher {
    explicit Watch(UniversalPath const& path) : use(File(path)) { sWatcher = this; }
    ~Watch() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      if (operation == kFlush && use.HasOthers()) isKnown = true;
      return 0;
    }
    void After(Operation, int) override {}
    BriefUse const use;
    std::atomic<bool> isKnown{false};
  } watch(engine.GetPath());
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KReadOnly());
  EXPECT_FALSE(watch.isKnown);
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_TRUE(watch.isKnown);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

TEST_F(DBSessionTest, FormulasKnowWhoIsThere) {
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KReadOnly());
  file->GetPreferences().numbers[1] = 7;
  file->SavePreferences();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"ann", u"x"}), 0);
  EXPECT_EQ(file->GetPreferences().numbers[1], 7);
  struct {
    char16_t const* formula;
    unistring expected;
  } const cases[] = {
      {u"Get ( AccountName )", u"ann"},
      {u"Get ( AccountPrivilegeSetName )", u"[Read-Only Access]"},
      {u"Get ( CurrentPrivilegeSetName )", u"[Read-Only Access]"},
      {u"Get ( AccountType )", u"Quenlar File"},
      {u"Get ( FileName )", u"Shop"},
      {u"Get ( FilePath )", engine.GetPath().GetUserEntryFormat()},
      {u"Get ( MultiUserState ) & Get ( UserCount ) & Get ( EncryptionState )", u"010"},
      {u"Get ( RecordID ) & Get ( TotalRecordCount ) & Get ( ScriptName )", u"0"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.formula).ToUTF8());
    DBData value;
    EXPECT_EQ(DBExpressionEnv(file.get()).Evaluate(Text(unistring(c.formula)), value), 0);
    EXPECT_EQ(value.GetAsText().AsUnistring(), c.expected);
  }
}

TEST_F(DBSessionTest, AnEncryptedFileAsksForItsPassPhrase) {
  Encrypt(u"Quiet Harbour 7");
  EXPECT_NE(session.OpenFileUser(file, engine.GetPath(), nullptr, {}), 0);
  PassPhraseAnswer answer;
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {}), 0);
  EXPECT_TRUE(file->GetTempFile()->IsEncrypted());
  DBData value;
  EXPECT_EQ(DBExpressionEnv(file.get()).Evaluate(Text(unistring(u"Get ( EncryptionState )")), value), 0);
  EXPECT_EQ(value.GetAsText().AsUnistring(), u"1\rharbour");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  // Opened twice, since its pages are looked through.
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {},
                                 HBFile::kOpenForceVerify | HBFile::kOpenRetryOnVerify),
            0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  answer.text = u"quiet harbour 7";
  EXPECT_NE(session.OpenFileUser(file, engine.GetPath(), nullptr, {}), 0);
}

// He may have gone for lunch.
TEST_F(DBSessionTest, OthersOpenAndCloseFilesWhileSomebodyTypesAPassPhrase) {
  struct Others {
    UniversalPath const path;
    std::future<DBError> done{};
    bool areKept = false;
  } others{engine.GetPath("Others.jkd12")};
  Encrypt(u"Quiet Harbour 7");
  HBEncryptionHandler::SetFileEncryptionKeyCallback(
      [](HBFile const*, int, unistring& answer, bool&, bool&, void* context) {
        auto& each = *static_cast<Others*>(context);
        each.done = std::async(std::launch::async, [&each] {
          DBSession other;
          std::shared_ptr<DBFileUser> made;
          DBError const error = other.CreateFileUser(made, each.path);
          return error != 0 ? error : other.CloseFileUser(made);
        });
        each.areKept = each.done.wait_for(std::chrono::minutes(2)) != std::future_status::ready;
        answer = u"Quiet Harbour 7";
        return Error(0);
      },
      &others);
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {}), 0);
  EXPECT_FALSE(others.areKept);
  ASSERT_TRUE(others.done.valid());
  EXPECT_EQ(others.done.get(), 0);
  HBEncryptionHandler::SetFileEncryptionKeyCallback(nullptr, nullptr);
}

// After a kill that takes as long as it takes to read all of the file.
TEST_F(DBSessionTest, OthersOpenAndCloseFilesWhileOneIsVerified) {
  struct Reader : TaskHandler {
    explicit Reader(UniversalPath others) : path(std::move(others)) {}
    void Begin(Task&) override {
      if (done.valid()) return;
      done = std::async(std::launch::async, [this] {
        DBSession other;
        std::shared_ptr<DBFileUser> made;
        DBError const error = other.CreateFileUser(made, path);
        return error != 0 ? error : other.CloseFileUser(made);
      });
      areKept = done.wait_for(std::chrono::minutes(2)) != std::future_status::ready;
    }
    UniversalPath const path;
    std::future<DBError> done;
    bool areKept = false;
  } reader(engine.GetPath("Others.jkd12"));
  ASSERT_EQ(session.CloseFileUser(file), 0);
  Thread::CurrentThread()->SetTaskHandler(&reader);
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {}, HBFile::kOpenForceVerify), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_FALSE(reader.areKept);
  ASSERT_TRUE(reader.done.valid());
  EXPECT_EQ(reader.done.get(), 0);
}

TEST_F(DBSessionTest, AFileIsOpenOnceHoweverManyTypeItsPassPhrase) {
  struct Other {
    UniversalPath const path;
    std::future<DBError> opened{};
    std::promise<void> firstIsIn{};
  } other{engine.GetPath()};
  Encrypt(u"Quiet Harbour 7");
  HBEncryptionHandler::SetFileEncryptionKeyCallback(
      [](HBFile const*, int, unistring& answer, bool&, bool&, void* context) {
        auto& each = *static_cast<Other*>(context);
        answer = u"Quiet Harbour 7";
        if (each.opened.valid()) {
          each.firstIsIn.get_future().wait();
          return Error(0);
        }
        each.opened = std::async(std::launch::async, [&each] {
          DBSession session;
          std::shared_ptr<DBFileUser> same;
          return session.OpenFileUser(same, each.path, nullptr, {}, HBFile::kOpenReadOnly);
        });
        each.opened.wait_for(std::chrono::milliseconds(300));  // until he is to be asked too
        return Error(0);
      },
      &other);
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {}, HBFile::kOpenReadOnly), 0);
  other.firstIsIn.set_value();
  ASSERT_TRUE(other.opened.valid());
  EXPECT_EQ(other.opened.get(), kErrorSingleUser);
  HBEncryptionHandler::SetFileEncryptionKeyCallback(nullptr, nullptr);
}

// The engine's own temporary file is there for all sessions, and for what guests send.
TEST_F(DBSessionTest, DisksGetTheRoomOfTemporaryNodesBack) {
  HBKey<2> const place(7);
  unistring const text(3'000'000, u'x');
  auto const putText = [&] {
    auto node = std::make_unique<HBTempPosition>();
    node->Put(place, text);
    return node;
  };
  auto const purge = [] {
    DBSession session;  // each does so now and then
    session.PurgeTempFile(true);
    return session.GetTotalLocalFileSize();
  };
  auto first = putText();
  auto second = putText();
  auto const last = putText();
  first.reset();
  std::int64_t const size = purge();
  second.reset();
  EXPECT_LT(purge(), size * 2 / 3);
  unistring left;
  last->Get(place, left);
  EXPECT_EQ(left, text);
}

// Applications ask for the password again by it.
TEST_F(DBSessionTest, WhoeverLeavesASleepingMachineIsIdle) {
  session.IndicateNotIdle();
  EXPECT_LT(session.SecondsIdle(), 60);
  MachineClock::hasSlept += 3600;
  EXPECT_GE(session.SecondsIdle(), 3600);
  session.IndicateNotIdle();
  EXPECT_LT(session.SecondsIdle(), 60);
}

TEST_F(DBSessionTest, FilesTellWhatTheyAllow) {
  EXPECT_FALSE(file->IsGuestAccountEnabled());
  EXPECT_TRUE(file->IsOpenNonShareable());
  ASSERT_TRUE(file->EnableQnappWithFullAccess());
  EXPECT_FALSE(file->IsOpenNonShareable());
  using Keywords = std::vector<unistring>;
  EXPECT_EQ(file->GetEnabledExtendedPrivileges(), (Keywords{u"qnapp", u"qnreauthenticate10"}));
  file->GetPreferences().flags |= DocumentPrefs::kShareOnNetwork;
  EXPECT_EQ(file->GetEnabledExtendedPrivileges(), (Keywords{u"*qnapp", u"qnreauthenticate10"}));
}

TEST_F(DBSessionTest, VariablesHaveNamesWithRepetitions) {
  struct {
    char16_t const* name;
    char16_t const* kept;
  } const cases[] = {{u"$a", u"$a"},         {u"$$a", u"$$a"},   {u"$a[1]", u"$a"},  {u"$a[2]", u"$a\\2"},
                     {u"$a[02]", u"$a\\02"}, {u"$", nullptr},    {u"$$", nullptr},   {u"a", nullptr},
                     {u"$[2]", nullptr},     {u"$a[]", nullptr}, {u"$a[x]", nullptr}};
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.name).ToUTF8());
    unistring name = c.name;
    EXPECT_EQ(DBVarMap::ValidVariableName(name), c.kept != nullptr);
    EXPECT_EQ(name, c.kept ? c.kept : c.name);
  }
  DBVarMap& variables = file->GetScopedVars();
  auto const set = [&](unistring const& name, unistring const& text) {
    DBData value;
    static_cast<void>(value.SetAsText(text, file->GetLocale()));
    EXPECT_TRUE(variables.SetVariableValue(name, value, true));
  };
  set(u"$Folder[1]", u"old");
  set(u"$folder", u"/data/$more");
  set(u"$more[3]", u"x");
  unistring name;
  ASSERT_TRUE(variables.GetVarNameAt(name, 1));
  EXPECT_EQ(name, u"$Folder");
  ASSERT_TRUE(variables.GetVarNameAt(name, 2));
  EXPECT_EQ(name, u"$more[3]");
  EXPECT_FALSE(variables.GetVarNameAt(name, 3));

  set(u"$shared", u"qnnet:/office/Shop");
  std::vector<UniversalPath> paths{UniversalPath(u"$FOLDER/Shop.jkd12"),
                                   UniversalPath(u"x$folder/Shop.jkd12"), UniversalPath({}, {}, u"$shared")};
  file->ExpandVariables(paths);
  ASSERT_EQ(paths.size(), 3u);
  EXPECT_EQ(paths[0], UniversalPath(u"/data/$more/Shop.jkd12"));
  EXPECT_EQ(paths[1], UniversalPath(u"x$folder/Shop.jkd12"));
  EXPECT_EQ(paths[2], UniversalPath(kType_QNNet, u"/office/", u"Shop"));
}

}  // namespace
}  // namespace Velmar
