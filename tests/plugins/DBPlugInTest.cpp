#include "DBPlugIn.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "../records/Shop.h"
#include "../support/Killed.h"
#include "../support/OpenSSLProgram.h"
#include "DBCalcScan.h"
#include "vaultine/plugins/DBPlugIns.h"

namespace Velmar {
namespace {

// As runtimes of other languages do, this program hears of writes by the faults that they cause.
class WatchedPage {
public:
  WatchedPage() {
    sPage = static_cast<char*>(::mmap(nullptr, kSize, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    struct sigaction action = {};
    action.sa_sigaction = [](int signal, siginfo_t* info, void*) {
      bool const isOwn = info->si_addr >= sPage && info->si_addr < sPage + kSize;
      isOwn ? ::mprotect(sPage, kSize, PROT_READ | PROT_WRITE) : ::sigaction(signal, &sFormer, nullptr);
    };
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    ::sigaction(SIGSEGV, &action, &sFormer);
  }
  static void Write() {
    ::mprotect(sPage, kSize, PROT_READ);
    *static_cast<char volatile*>(sPage) = 1;
  }

private:
  static constexpr std::size_t kSize = 4096;
  static inline char* sPage = nullptr;
  static inline struct sigaction sFormer;
} const gWatchedPage;  // before any plug-in is called

// A copy of a sample, in a folder of its own.
class DBPlugInTest : public Shop {
protected:
  void SetUp() override {
    InstallPlugIns();
    Shop::SetUp();
    for (char const* name : {"Twice.qnx64", "Faulty.qnx64"})
      std::filesystem::copy_file(std::filesystem::read_symlink("/proc/self/exe").replace_filename(name),
                                 folder + "/" + name);
  }
  void TearDown() override { DBPlugIn::ShutdownAll(); }

  UniversalPath PathOf(std::string const& name) const {
    return UniversalPath(unistring::FromUTF8(folder + "/" + name));
  }
  // Adds and enables it. The text of the error, or none.
  std::string Enable(std::string const& name, int flags = DBPlugIn::kSkipSignature) {
    DBError error;
    DBPlugIn* const plugIn = DBPlugIn::AddPlugIn(PathOf(name), flags, &error);
    if (plugIn) error = plugIn->SetStatus(DBPlugIn::kEnabled, flags);
    if (error == 0) return "";
    auto const* const detail = dynamic_cast<DBFileError const*>(ExtendedError::GetPtr(error));
    return detail ? detail->GetMiscString().ToUTF8() : std::to_string(error.GetCode());
  }
  std::string Evaluate(char16_t const* formula) {
    DBExpressionEnv const env(file.get());
    DBData value;
    int const error = env.Evaluate(Text(formula), value);
    return value.GetAsText().AsUnistring().ToUTF8() + (error == 0 ? "" : " #" + std::to_string(error));
  }

  OpenSSLProgram openssl;
  std::string const& folder = openssl.folder.GetPath();
};

TEST_F(DBPlugInTest, GivesFieldsTheirValues) {
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  AddFields({{u"Stored", kDataNumber, 0, 0, u"Twice(Quantity)"},
             {u"Fresh", kDataNumber, DBField::kUnstored, 0, u"Twice(Quantity) + 1"}});
  AddOrder(u"Ann", u"3", u"7");
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Get(cursor, u"Stored") + " " + Get(cursor, u"Fresh"), "6 7");

  DBPlugIn* const plugIn = DBPlugIn::FindPlugIn(QuadChar("Twic"));
  ASSERT_TRUE(plugIn);
  ASSERT_EQ(plugIn->SetStatus(DBPlugIn::kDisabled), 0);
  EXPECT_EQ(Get(cursor, u"Stored") + " " + Get(cursor, u"Fresh"), "6 ?");
  ASSERT_EQ(plugIn->SetStatus(DBPlugIn::kEnabled, DBPlugIn::kSkipSignature), 0);
  EXPECT_EQ(Get(cursor, u"Fresh"), "7");

  ASSERT_TRUE(DBPlugIn::RemovePlugIn(PathOf("Twice.qnx64")));
  EXPECT_EQ(DBPlugIn::GetPlugInStatus(QuadChar("Twic")), DBPlugIn::kNoPlugIn);
  EXPECT_EQ(Get(cursor, u"Fresh"), "?");
  EXPECT_EQ(Evaluate(u"Twice(1)"), "? #113");
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  EXPECT_EQ(Get(cursor, u"Fresh"), "7");
}

// The application calls them. Their code goes when the plug-in is disabled, which registers them anew later.
TEST_F(DBPlugInTest, RunsStepsOfScripts) {
  QuadChar const id("Twic");
  auto const add = [&](std::int16_t step, DBPlugIn::Function function) {
    return DBPlugIn::RegisterScriptStep(id, step, Text(u"Send"), Text(u"<Step/>"), Text(u"Sends it"), 5,
                                        function);
  };
  auto const count = [](short step, DBExpressionEnv const&, DBDataVect const& arguments, DBData& result) {
    result.SetAsNumber(arguments.AtAsNumber(0) + FixPt(step));
    return short{7};
  };
  auto const fail = [](short, DBExpressionEnv const&, DBDataVect const&, DBData&) -> short { throw 1; };
  DBExpressionEnv const env(file.get());
  DBData number;
  number.SetAsNumber(FixPt(40));
  DBDataVect arguments;
  arguments.PushBack(number);
  DBData result;
  auto const run = [&](std::int16_t step) {
    return DBPlugIn::CallRegisterScriptStep(id, step, env, arguments, result);
  };
  constexpr int kNotAvailable = 4;
  EXPECT_EQ(add(2, count), 0);
  EXPECT_EQ(run(2), kNotAvailable);
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  EXPECT_EQ(run(2), 7);
  EXPECT_EQ(result.GetAsNumber().AsLong(), 42);
  EXPECT_EQ(run(3), kNotAvailable);
  EXPECT_EQ(add(2, fail), kErrorFunctionExists);
  EXPECT_EQ(add(3, fail), 0);
  EXPECT_EQ(run(3), kErrorPlugInFailed);

  DBPlugIn* const plugIn = DBPlugIn::FindPlugIn(id);
  ASSERT_EQ(plugIn->SetStatus(DBPlugIn::kDisabled), 0);
  EXPECT_EQ(run(2), kNotAvailable);
  ASSERT_EQ(plugIn->SetStatus(DBPlugIn::kEnabled, DBPlugIn::kSkipSignature), 0);
  EXPECT_EQ(run(2), kNotAvailable);
  EXPECT_EQ(add(2, count), 0);
  EXPECT_EQ(run(2), 7);

  unistring name, definition, description;
  std::uint32_t flags = 0;
  EXPECT_EQ(DBPlugIn::GetRegisterScriptStep(id, 2, name, definition, description, flags), 0);
  EXPECT_EQ(name + definition + description, u"Send<Step/>Sends it");
  EXPECT_EQ(flags, 5u);
  EXPECT_EQ(DBPlugIn::GetRegisterredScriptSteps().size(), 2u);
  for (std::int16_t const step : {2, 3}) EXPECT_EQ(DBPlugIn::UnRegisterScriptStep(id, step), 0);
  EXPECT_EQ(DBPlugIn::UnRegisterScriptStep(id, 2), kErrorUnknownFunction);
  EXPECT_EQ(DBPlugIn::GetRegisterScriptStep(id, 2, name, definition, description, flags), kNotAvailable);
}

TEST_F(DBPlugInTest, SurvivesFaults) {
  ASSERT_EQ(Enable("Faulty.qnx64"), "");
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  for (char16_t const* formula : {u"Fail(1)", u"Fail(2)", u"Fail(3)", u"Fail(4)", u"Fail(5)", u"Fail(3)"}) {
    EXPECT_EQ(Evaluate(formula), "? #4101");
    WatchedPage::Write();
  }
  EXPECT_EQ(Evaluate(u"Fail(0) + Twice(1)"), "9");
  EXPECT_TRUE(DBPlugIn::HasIdlers());
  DBPlugIn::IdleAll(4, 0);
  DBPlugIn::SendFileShutdown(1, 1);
  EXPECT_EQ(DBPlugIn::FindPlugIn(QuadChar("Faul"))->SetStatus(DBPlugIn::kDisabled), 0);
}

class FaultyShop : public Shop {
public:
  void TestBody() override {}
  bool GoesOnAfter(char16_t const* formula) {
    InstallPlugIns();
    SetUp();
    std::string const path = std::filesystem::read_symlink("/proc/self/exe").replace_filename("Faulty.qnx64");
    DBPlugIn* const plugIn =
        DBPlugIn::AddPlugIn(UniversalPath(unistring::FromUTF8(path)), DBPlugIn::kSkipSignature);
    if (!plugIn || plugIn->SetStatus(DBPlugIn::kEnabled, DBPlugIn::kSkipSignature) != 0) return false;
    DBData value;
    return DBExpressionEnv(file.get()).Evaluate(Text(formula), value) == kErrorPlugInFailed;
  }
};

// Whoever needs memory would wait for ever for what the fault has left locked in the allocator, and the engine would write to where a cursor
// was on the stack.
TEST(DBPlugInCrashTest, FaultsThatOthersWouldSufferFromEndTheProcess) {
  struct {
    char16_t const* formula;
    bool goesOn;
  } const cases[] = {
#ifndef __SANITIZE_ADDRESS__  // as GCC says it: its free() has left the stack by then
      {u"Fail(7)", false},
#endif
      {u"Fail(4)", true},   {u"Fail(8)", false}, {u"Fail(9)", false},
      {u"Fail(10)", false}, {u"Fail(11)", true}};
  for (auto const& [formula, goesOn] : cases) {
    pid_t const process = StartProcess([text = formula] { return FaultyShop().GoesOnAfter(text) ? 0 : 1; });
    EXPECT_EQ(WaitForProcess(process) == 0, goesOn) << unistring(formula).ToUTF8();
  }
}

TEST_F(DBPlugInTest, OthersAreCalledWhileOneLeaves) {
  ASSERT_EQ(Enable("Faulty.qnx64"), "");
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  ::setenv("VELMAR_FAREWELL", "none", 1);
  EXPECT_TRUE(DBPlugIn::RemovePlugIn(PathOf("Faulty.qnx64")));
  EXPECT_STREQ(::getenv("VELMAR_FAREWELL"), "8");
  ::unsetenv("VELMAR_FAREWELL");
}

// Only what its maker signed is loaded, and only of makers whom the system trusts.
class SignedPlugInTest : public DBPlugInTest {
protected:
  void SetUp() override {
    DBPlugInTest::SetUp();
    openssl.Run("req -x509 -newkey rsa:2048 -nodes -keyout ca.key -out ca.pem -subj /CN=Authority");
  }
  void TearDown() override {
    ::unsetenv("SSL_CERT_FILE");
    DBPlugInTest::TearDown();
  }
  void Trust(std::string const& authorities) const {
    ::setenv("SSL_CERT_FILE", (folder + "/" + authorities).c_str(), 1);
  }
  void Sign(std::string const& name, std::string const& usage = "codeSigning") const {
    openssl.Write("usage", "extendedKeyUsage=" + usage + "\n");
    openssl.Run("req -newkey rsa:2048 -nodes -keyout my.key -out my.csr -subj /CN=Maker");
    openssl.Run("x509 -req -in my.csr -CA ca.pem -CAkey ca.key -CAcreateserial -out my.pem -extfile usage");
    openssl.Run("cms -sign -binary -in " + name + " -signer my.pem -inkey my.key -outform DER -out " + name +
                ".p7s");
  }
  std::string const refused = "Invalid plug-in signature";
};

TEST_F(SignedPlugInTest, ChecksSignatures) {
  EXPECT_EQ(Enable("Twice.qnx64", 0), "Plug-in not digitally signed");
  Sign("Twice.qnx64");
  EXPECT_EQ(Enable("Twice.qnx64", 0).substr(0, refused.size()), refused);
  Trust("ca.pem");
  EXPECT_EQ(Enable("Twice.qnx64", 0), "");
  EXPECT_TRUE(DBPlugIn::RemovePlugIn(PathOf("Twice.qnx64")));
  std::ofstream(folder + "/Twice.qnx64", std::ios::app) << "more";
  EXPECT_EQ(Enable("Twice.qnx64", 0).substr(0, refused.size()), refused);
  Sign("Twice.qnx64", "serverAuth");
  EXPECT_EQ(Enable("Twice.qnx64", 0).substr(0, refused.size()), refused);
}

// Somebody puts another one in its place as soon as it was read for that.
TEST_F(SignedPlugInTest, LoadsNothingThatWasNotChecked) {
  Sign("Twice.qnx64");
  std::string const authorities = folder + "/authorities";
  ASSERT_EQ(::mkfifo(authorities.c_str(), 0600), 0);
  Trust("authorities");
  std::thread other([&] {
    std::ofstream asked(authorities);
    std::filesystem::rename(folder + "/Faulty.qnx64", folder + "/Twice.qnx64");
    asked << std::ifstream(folder + "/ca.pem").rdbuf();
  });
  EXPECT_EQ(Enable("Twice.qnx64", 0).substr(0, refused.size()), refused);
  int const reader = ::open(authorities.c_str(), O_RDONLY | O_NONBLOCK);  // in case nobody has asked
  other.join();
  ::close(reader);
  EXPECT_EQ(DBPlugIn::Count(), 0u);
}

TEST_F(SignedPlugInTest, NewOnesTakeTheirPlacesWhenTheyAreSigned) {
  Sign("Twice.qnx64");
  Trust("ca.pem");
  ASSERT_EQ(Enable("Twice.qnx64", 0), "");
  for (bool const isSigned : {false, true}) {
    std::filesystem::copy_file(folder + "/Twice.qnx64", folder + "/New.qnx64");
    std::ofstream(folder + "/New.qnx64", std::ios::app) << "more";
    if (isSigned) Sign("New.qnx64");
    std::uintmax_t const size =
        std::filesystem::file_size(folder + (isSigned ? "/New.qnx64" : "/Twice.qnx64"));
    EXPECT_EQ(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"New.qnx64", 0), isSigned ? 0 : 1550);
    EXPECT_EQ(std::filesystem::file_size(folder + "/Twice.qnx64"), size);
    EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
    EXPECT_TRUE(DBPlugIn::RemovePlugIn(PathOf("Twice.qnx64")));
    EXPECT_EQ(Enable("Twice.qnx64", 0), "") << "with its own signature";
  }
}

TEST_F(DBPlugInTest, ThoseThatAreEnabledStaySoUntilTheNextStart) {
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  DBCalcScan::UnSetup();
  DBCalcScan::Setup();
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
}

TEST_F(DBPlugInTest, TakesTheirPlaces) {
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  std::filesystem::copy_file(folder + "/Twice.qnx64", folder + "/New.qnx64");
  for (char const* const name : {"New.qnx64", "Twice.qnx64"})
    EXPECT_EQ(Enable(name), "Plug-in with duplicate id already loaded");
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
  int const replaces = DBPlugIn::kSkipSignature | DBPlugIn::kReplace;
  EXPECT_EQ(Enable("Twice.qnx64", replaces), "");
  EXPECT_FALSE(std::filesystem::exists(folder + "/Saved"));
  EXPECT_EQ(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"None.qnx64", replaces), 20405);
  ASSERT_TRUE(DBPlugIn::PrepareExecutePlugin());  // somebody calls, and doesn't come back
  EXPECT_EQ(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"New.qnx64", replaces), 3);
  DBPlugIn::FinishExecutePlugin();
  openssl.Write("Saved", "no folder");
  EXPECT_NE(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"New.qnx64", replaces), 0);
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
  EXPECT_EQ(Enable("New.qnx64", replaces), "Plug-in with duplicate id already loaded");
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
  std::filesystem::remove(folder + "/Saved");
  EXPECT_EQ(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"New.qnx64", replaces), 0);
  EXPECT_TRUE(std::filesystem::exists(folder + "/Saved/Twice.qnx64"));
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
  EXPECT_EQ(Enable("None.qnx64"), "Unrecognized plug-in file");
  openssl.Write("Bad.qnx64", "no library");
  EXPECT_EQ(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"Bad.qnx64", replaces), 1550);
  EXPECT_EQ(DBPlugIn::Count(), 1u);

  std::filesystem::create_directories(folder + "/Tools.qnplugin/Contents/Resources/Windows");
  EXPECT_FALSE(DBPlugIn::IsPluginFile(PathOf("Tools.qnplugin")));
  std::filesystem::copy_file(folder + "/Faulty.qnx64",
                             folder + "/Tools.qnplugin/Contents/Resources/Windows/Tools.qnx64");
  EXPECT_TRUE(DBPlugIn::IsPluginFile(PathOf("Tools.qnplugin")));
  EXPECT_EQ(Enable("Tools.qnplugin"), "");
  EXPECT_EQ(Evaluate(u"Fail(0)"), "7");
}

// In whatever order they were added: else texts would call another one after the next start.
TEST_F(DBPlugInTest, NamesStandForTheFirstFunctionThatCanBeCalled) {
  auto const addOther = [](DBExternalFunctions::Callback callback) {
    return DBExternalFunctions::RegisterExternalFunction(QuadChar("QNTA"), 1, u"Twice", u"", u"", 1, 1, 0,
                                                         callback);
  };
  auto const addHundred = [](short, DBExpressionEnv const&, DBDataVect const& arguments,
                             DBData& result) -> short {
    result.SetAsNumber(arguments.AtAsNumber(0) + FixPt(100));
    return 0;
  };
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  DBPlugIn* const plugIn = DBPlugIn::FindPlugIn(QuadChar("Twic"));
  ASSERT_EQ(addOther(nullptr), 0);  // as when it was disabled
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
  ASSERT_EQ(addOther(addHundred), 0);
  EXPECT_EQ(Evaluate(u"Twice(4)"), "104");
  ASSERT_EQ(plugIn->SetStatus(DBPlugIn::kDisabled), 0);
  EXPECT_EQ(Evaluate(u"Twice(4)"), "104");
  ASSERT_EQ(plugIn->SetStatus(DBPlugIn::kEnabled, DBPlugIn::kSkipSignature), 0);
  EXPECT_EQ(Evaluate(u"Twice(4)"), "104");
  EXPECT_EQ(DBExternalFunctions::UnRegisterExternalFunction(QuadChar("QNTA"), 1), 0);
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
}

TEST_F(DBPlugInTest, GoesBackToTheSavedOne) {
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  std::filesystem::copy_file(folder + "/Twice.qnx64", folder + "/New.qnx64");
  std::ofstream(folder + "/New.qnx64", std::ios::app) << "new";
  std::uintmax_t const size = std::filesystem::file_size(folder + "/Twice.qnx64");
  int const replaces = DBPlugIn::kSkipSignature | DBPlugIn::kReplace;
  ASSERT_EQ(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"New.qnx64", replaces), 0);

  EXPECT_EQ(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"Saved/Twice.qnx64", replaces), 0);
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
  EXPECT_EQ(std::filesystem::file_size(folder + "/Twice.qnx64"), size);
  EXPECT_EQ(std::filesystem::file_size(folder + "/Saved/Twice.qnx64"), size + 3);

  EXPECT_EQ(Enable("Saved/Twice.qnx64", replaces), "");
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
  EXPECT_EQ(std::filesystem::file_size(folder + "/Twice.qnx64"), size);
  EXPECT_EQ(std::filesystem::file_size(folder + "/Saved/Twice.qnx64"), size + 3);
}

TEST_F(DBPlugInTest, ANewCopyMayAcceptWhatTheOldOneHasRefused) {
  QuadChar const id("Twic");
  auto const none = [](short, DBExpressionEnv const&, DBDataVect const&, DBData&) -> short { return 0; };
  ASSERT_EQ(DBExternalFunctions::RegisterExternalFunction(id, 1, u"InItsWay", u"", u"", 0, 0, 0, none), 0);
  EXPECT_EQ(Enable("Twice.qnx64"), "3");
  ASSERT_EQ(DBPlugIn::GetPlugInStatus(id), DBPlugIn::kRefused);
  std::filesystem::copy_file(folder + "/Twice.qnx64", folder + "/New.qnx64");
  ASSERT_EQ(DBExternalFunctions::UnRegisterExternalFunction(id, 1), 0);
  EXPECT_EQ(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"New.qnx64", DBPlugIn::kSkipSignature), 0);
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
}

class DBPlugInThreadsTest : public DBPlugInTest {};

// Its code may have to stay for calls that others make meanwhile.
TEST_F(DBPlugInThreadsTest, ComesBackWhileOthersCallIt) {
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  DBPlugIn* const plugIn = DBPlugIn::FindPlugIn(QuadChar("Twic"));
  std::atomic<bool> isOver{false};
  std::vector<std::thread> callers(3);
  for (std::thread& caller : callers) {
    caller = std::thread([&] {
      while (!isOver) {
        DBData value;
        bool const isThere = DBExpressionEnv().Evaluate(Text(u"Twice(4)"), value) == 0;
        EXPECT_EQ(value.GetAsText(), Text(isThere ? u"8" : u"?"));
      }
    });
  }
  for (int times = 0; times < 100;) {
    times += plugIn->SetStatus(DBPlugIn::kDisabled) == 0;
    EXPECT_EQ(plugIn->SetStatus(DBPlugIn::kEnabled, DBPlugIn::kSkipSignature), 0);
    std::this_thread::yield();
  }
  isOver = true;
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
}

TEST_F(DBPlugInThreadsTest, NobodyMissesOneThatIsExchanged) {
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  std::filesystem::copy_file(folder + "/Twice.qnx64", folder + "/Copy");
  std::atomic<bool> isOver{false};
  std::thread caller([&] {
    while (!isOver) EXPECT_EQ(Evaluate(u"Twice(4)"), "8");
  });
  for (int times = 0; times < 10; ++times) {
    std::filesystem::copy_file(folder + "/Copy", folder + "/New.qnx64");
    EXPECT_EQ(DBPlugIn::UpdatePlugIn(PathOf("Twice.qnx64"), u"New.qnx64", DBPlugIn::kSkipSignature), 0);
  }
  for (int times = 0; times < 10;)
    times += Enable("Twice.qnx64", DBPlugIn::kSkipSignature | DBPlugIn::kReplace).empty();
  isOver = true;
  caller.join();
}

// A call that never returns keeps its own code in memory, and holds up nobody.
TEST_F(DBPlugInThreadsTest, GoesOnBesideCallsThatDoNotReturn) {
  ASSERT_EQ(Enable("Faulty.qnx64"), "");
  ASSERT_EQ(Enable("Twice.qnx64"), "");
  // It is turned away while the loop below holds the lock, and tries again until it is inside.
  std::thread([] {
    while (true) {
      DBData result;
      static_cast<void>(DBExpressionEnv().Evaluate(Text(u"Fail(6)"), result));
    }
  }).detach();
  while (DBPlugIn::PrepareUnloadPlugin()) {
    DBPlugIn::FinishUnloadPlugin();
    std::this_thread::yield();
  }
  EXPECT_EQ(Evaluate(u"Twice(4) + Fail(0)"), "15");
  EXPECT_EQ(DBPlugIn::FindPlugIn(QuadChar("Faul"))->SetStatus(DBPlugIn::kDisabled), 3);
  EXPECT_EQ(Evaluate(u"Fail(0)"), "7");
}

}  // namespace
}  // namespace Velmar
