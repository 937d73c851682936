#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <string>
#include <utility>

#include "../files/Engine.h"
#include "../files/PassPhrase.h"
#include "../support/Bytes.h"
#include "../support/FileFaults.h"
#include "DBDamagedFile.h"
#include "DBFileUser.h"
#include "DBLogger.h"
#include "HBPosition.h"
#include "support/ApplicationInfo.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "support/WatchedCall.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

TEST(DBDamagedFileTest, MakesANewFileOfADamagedOne) {
  Engine engine;
  UniversalPath const path = engine.GetPath();
  DBSession session{DBAuthenticationInfo::EmptyInfo()};
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(session.CreateFileUser(user, path), 0);
  DBDamagedFile damaged(path);
  EXPECT_EQ(damaged.Verify(nullptr, nullptr, nullptr), 20407);  // in use
  ASSERT_EQ(session.CloseFileUser(user), 0);
  bool isInsecure = false;
  EXPECT_EQ(damaged.Verify(nullptr, nullptr, &isInsecure), 0);
  EXPECT_TRUE(isInsecure);

  // The first page, which leads to all others.
  std::string bytes = ReadFile(path);
  bytes.replace(4096, 4096, 4096, '\x55');
  std::ofstream(path.StdioPath(), std::ios::binary) << bytes;
  HRecoverStats stats;
  UniversalPath const log = engine.GetPath("Recover.log");
  {
    DBLogger logger(log, false);
    HVerifyStats found;
    EXPECT_EQ(damaged.Verify(&found, &logger, nullptr), 805);
    EXPECT_EQ(damaged.Recover(engine.GetPath("New.jkd12"), stats, &logger), 0);
  }
  EXPECT_NE(ReadFile(log).find("Recovered " + std::to_string(stats.rebuilt) + " pages."), std::string::npos);
  ASSERT_EQ(session.OpenFileUser(user, engine.GetPath("New.jkd12")), 0);
  EXPECT_EQ(session.CloseFileUser(user), 0);
  FileFaults faults;
  EXPECT_EQ(damaged.Copy(engine.GetPath("Copy.jkd12")), 0);
  faults.CutPower();
  EXPECT_EQ(ReadFile(engine.GetPath("Copy.jkd12")), bytes) << "it lasts";
  faults.RestorePower();
}

TEST(DBDamagedFileTest, NeedsAnEngine) {
  DBDamagedFile damaged(UniversalPath(u"/tmp/damaged.jkd12"));
  EXPECT_EQ(damaged.Verify(nullptr, nullptr, nullptr), 3);
}

TEST(DBDamagedFileTest, FilesThatSomebodyTakesMeanwhileAreNotDamaged) {
  struct Watch : FileWatcher {
    Watch(UniversalPath const& verified, UniversalPath const& taken) : path(verified), other(taken) {
      EXPECT_EQ(other.Open(File::kPermissionReadWrite), 0);
      sWatcher = this;
    }
    ~Watch() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      std::string const file = "/proc/self/fd/" + std::to_string(descriptor);
      std::error_code isDone;
      if (operation == kClose && std::filesystem::read_symlink(file) == path.StdioPath())
        std::filesystem::rename(other.GetPath().StdioPath(), path.StdioPath(), isDone);
      return 0;
    }
    void After(Operation, int) override {}
    UniversalPath const path;
    File other;
  };
  Engine engine;
  DBSession session{DBAuthenticationInfo::EmptyInfo()};
  std::shared_ptr<DBFileUser> user;
  for (char const* const name : {"Shop.jkd12", "Taken.jkd12"}) {
    ASSERT_EQ(session.CreateFileUser(user, engine.GetPath(name)), 0);
    ASSERT_EQ(session.CloseFileUser(user), 0);
  }
  Watch const watch(engine.GetPath("Shop.jkd12"), engine.GetPath("Taken.jkd12"));
  EXPECT_EQ(DBDamagedFile(watch.path).Verify(nullptr, nullptr, nullptr), kErrorSingleUser);
}

// All that the header says of the pages can be seen by themselves, but for the keys of encrypted ones.
TEST(DBDamagedFileTest, BringsBackAFileWithoutItsBeginning) {
  Engine engine;
  PassPhraseAnswer const answer;
  UniversalPath const path = engine.GetPath();
  DBSession session{DBAuthenticationInfo::EmptyInfo()};
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(session.CreateFileUser(user, path), 0);
  ASSERT_EQ(session.CloseFileUser(user), 0);
  std::string const plain = ReadFile(path);
  ASSERT_EQ(EncryptFile(path), 0);
  std::string const encrypted = ReadFile(path);
  struct {
    char const* what;
    std::string bytes;
    std::size_t at, size;
    int recovered;
  } const cases[] = {{"the signature", plain, 0, 19, 0},
                     {"the format", plain, 19, 1, 0},
                     {"the whole header", plain, 0, 4096, 0},
                     {"the signature of an encrypted file", encrypted, 0, 24, 0},
                     {"all", plain, 0, plain.size(), 412}};
  for (auto const& [what, bytes, at, size, recovered] : cases) {
    SCOPED_TRACE(what);
    std::ofstream(path.StdioPath(), std::ios::binary) << std::string(bytes).replace(at, size, size, '3');
    HRecoverStats stats;
    UniversalPath const target = engine.GetPath("New.jkd12");
    EXPECT_NE(DBDamagedFile(path).Verify(nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(DBDamagedFile(path).Recover(target, stats, nullptr), recovered);
    if (recovered != 0) continue;
    ASSERT_EQ(session.OpenFileUser(user, target), 0);
    EXPECT_EQ(session.CloseFileUser(user), 0);
    ASSERT_EQ(target.Delete(), 0);
  }
}

// Looks for a text in all that is written while it exists.
class WrittenText : public FileWatcher {
public:
  explicit WrittenText(std::string text) : mText(std::move(text)) { sWatcher = this; }
  ~WrittenText() override { WatchedCall::EndWatch(); }
  int Before(Operation operation, int, std::int64_t offset, std::size_t& size) override {
    tOffset = offset;
    tBytes.resize(operation == kWrite ? size : 0);
    return 0;
  }
  void After(Operation, int descriptor) override {
    if (!tBytes.empty() && ::pread(descriptor, tBytes.data(), tBytes.size(), tOffset) > 0 &&
        tBytes.find(mText) != std::string::npos)
      isFound = true;
  }
  std::atomic<bool> isFound = false;

private:
  std::string const mText;
  static inline thread_local std::int64_t tOffset = 0;
  static inline thread_local std::string tBytes;
};

// Its keys have values, as those of indexes, and of a large file not all fit into memory.
TEST(DBDamagedFileTest, NothingOfAnEncryptedFileCanBeReadOnTheDisk) {
  Engine engine;
  HBEngine::sEngine->GetCacheMgr()->SetCacheSize(0);
  PassPhraseAnswer const answer;
  UniversalPath const path = engine.GetPath();
  DBSession session{DBAuthenticationInfo::EmptyInfo()};
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(session.CreateFileUser(user, path), 0);
  HBPosition values(user->GetMainFile(), HBKey<2>(0x7A));
  std::string const value(3000, 'v');
  for (int i = 0; i < 5000; ++i) {
    std::string const text = std::to_string(i) + " readable " + std::string(150, 'k');
    HBKey<255> key(KNull);
    key.Append(reinterpret_cast<unsigned char const*>(text.data()), static_cast<int>(text.size()));
    values.Put(key, value.data(), static_cast<std::uint32_t>(value.size()));
  }
  ASSERT_EQ(session.CloseFileUser(user), 0);
  ASSERT_EQ(EncryptFile(path), 0);
  WrittenText const text("readable");
  HRecoverStats stats;
  EXPECT_EQ(DBDamagedFile(path).Recover(engine.GetPath("New.jkd12"), stats, nullptr), 0);
  EXPECT_FALSE(text.isFound);
}

// For whoever helps the people that have it.
TEST(DBDamagedFileTest, OpeningsTellWhatTheyHaveFound) {
  Engine engine;
  UniversalPath const path = engine.GetPath();
  DBSession session{DBAuthenticationInfo::EmptyInfo()};
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(session.CreateFileUser(user, path), 0);
  ASSERT_EQ(session.CloseFileUser(user), 0);
  int const former = ApplicationInfo::GetApplicationType();
  ApplicationInfo::SetApplicationType(0);
  EXPECT_EQ(session.OpenFileUser(user, path), 0);
  EXPECT_EQ(session.CloseFileUser(user), 0);
  UniversalPath const log = engine.GetPath("Recover.log");
  auto const open = [&] {
    return session.OpenFileUser(user, path, nullptr, DBAuthenticationInfo::EmptyInfo(),
                                HBFile::kOpenForceVerify);
  };
  EXPECT_FALSE(File(log).Exists());  // nothing was looked for
  std::string bytes = ReadFile(path);
  bytes.replace(bytes.size() - 4096, 4096, 4096,
                '\x55');  // not the first page, without which nobody looks at the others
  std::ofstream(path.StdioPath(), std::ios::binary) << bytes;
  EXPECT_NE(open(), 0);
  ApplicationInfo::SetApplicationType(former);
  EXPECT_NE(ReadFile(log).find("age "), std::string::npos) << ReadFile(log);
}

// Whoever looks at all his files in the night has several at a time, and an application may ask for the engine's events meanwhile.
TEST(DBDamagedFileTest, EachLogTellsOfItsOwnFile) {
  struct Meanwhile : TaskHandler {
    bool Continue(Task&) override {
      if (work) std::async(std::launch::async, std::exchange(work, nullptr)).get();
      return true;
    }
    std::function<void()> work;
  } meanwhile;
  Engine engine;
  DBSession session{DBAuthenticationInfo::EmptyInfo()};
  std::shared_ptr<DBFileUser> user;
  for (char const* const name : {"Whole", "Damaged"}) {
    ASSERT_EQ(session.CreateFileUser(user, engine.GetPath(std::string(name) + ".jkd12")), 0);
    ASSERT_EQ(session.CloseFileUser(user), 0);
  }
  UniversalPath const damaged = engine.GetPath("Damaged.jkd12");
  std::string bytes = ReadFile(damaged);
  bytes.replace(bytes.size() - 4096, 4096, 4096, '\x55');
  std::ofstream(damaged.StdioPath(), std::ios::binary) << bytes;
  auto const verify = [&](std::string const& name) {
    DBLogger logger(engine.GetPath(name + ".log"), false);
    return DBDamagedFile(engine.GetPath(name + ".jkd12")).Verify(nullptr, &logger, nullptr);
  };
  auto const events = std::make_shared<MsgQ>();
  meanwhile.work = [&] {
    EXPECT_EQ(verify("Damaged"), 805);
    EngineEventSender::SetEngineEventQ(events);
  };
  Thread::CurrentThread()->SetTaskHandler(&meanwhile);
  EXPECT_EQ(verify("Whole"), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_NE(ReadFile(engine.GetPath("Damaged.log")).find("are damaged"), std::string::npos);
  EXPECT_EQ(ReadFile(engine.GetPath("Whole.log")).find("damaged"), std::string::npos);
  EXPECT_EQ(EngineEventSender::GetEngineEventQ(), events);
}

}  // namespace
}  // namespace Velmar
