#include "VaultineController.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <filesystem>
#include <new>
#include <optional>
#include <thread>
#include <utility>

#include "../support/Killed.h"
#include "../support/NoMemory.h"
#include "../support/RefusedMemory.h"
#include "../support/Sanitized.h"
#include "../support/TestFolder.h"
#include "../support/WaitFor.h"
#include "DBFile.h"
#include "DBPlugIn.h"
#include "DBRecordCursor.h"
#include "DBSchema.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTransaction.h"
#include "HBTranLogManagerMain.h"
#include "support/Application.h"
#include "support/DiskCache.h"
#include "support/MemoryReserve.h"
#include "vaultine/calc/DBFunctionTable.h"
#include "vaultine/files/FileDraft.h"
#include "vaultine/locks/DBLockMgr.h"

#ifndef VELMAR_SANITIZED
namespace {
thread_local int tRequests = -1;  // that still find memory; the next one finds none
thread_local int tThreads = -1;   // that can still be made
std::atomic<int> sWaits = -1;     // for memory, which take no time then
}  // namespace
extern "C" [[gnu::visibility("default")]] int nanosleep(timespec const* time, timespec* rest) {
  static auto* const real = reinterpret_cast<decltype(&nanosleep)>(::dlsym(RTLD_NEXT, "nanosleep"));
  bool const isWait = sWaits >= 0 && time->tv_sec == 0 && time->tv_nsec == 1'000'000;
  return isWait ? ++sWaits, 0 : real(time, rest);
}
bool IsMemoryRefused() noexcept { return tRequests >= 0 && tRequests-- == 0; }
extern "C" [[gnu::visibility("default")]] int pthread_create(pthread_t* thread, pthread_attr_t const* how,
                                                             void* (*work)(void*), void* what) noexcept {
  static auto* const real = reinterpret_cast<decltype(&pthread_create)>(::dlsym(RTLD_NEXT, "pthread_create"));
  return tThreads >= 0 && tThreads-- == 0 ? EAGAIN : real(thread, how, work, what);
}
#endif

namespace Velmar {

namespace {

bool Start(VaultineController& controller) { return controller.Start(true, 16384, nullptr, false, false); }

TEST(VaultineController, ServesFilesFromEachStartToItsShutdown) {
  TestFolder const folder;
  UniversalPath const path(unistring::FromUTF8(folder.GetPath() + "/Shop.jkd12"));
  VaultineController controller;
  controller.Shutdown();
  {
    DBSession session;
    std::shared_ptr<DBFileUser> file;
    DBError const error = session.CreateFileUser(file, path);
    EXPECT_EQ(error, 3);
    EXPECT_EQ(error.GetErrorString().ToUTF8(), "The engine has not started.");
    EXPECT_EQ(DBError::GetErrorDescriptionString(error).ToUTF8(), "The engine has not started.");
  }
  for (int run = 0; run < 3; ++run) {
    SCOPED_TRACE(run);
    ASSERT_TRUE(Start(controller));
    DBLockMgr* const locks = controller.GetLockMgr();
    EXPECT_TRUE(Start(controller));
    EXPECT_EQ(controller.GetLockMgr(), locks);
    EXPECT_FALSE(controller.IsQuitting());
    ASSERT_TRUE(gSharedCacheManager);
    EXPECT_TRUE(UniversalPath(gSharedCachePath).Exists());
    {
      DBSession session;
      std::shared_ptr<DBFileUser> file;
      EXPECT_EQ(run == 0 ? session.CreateFileUser(file, path) : session.OpenFileUser(file, path), 0);
      EXPECT_EQ(session.CloseFileUser(file), 0);
    }
    controller.Shutdown();
    controller.Shutdown();
    EXPECT_TRUE(controller.IsQuitting());
    EXPECT_EQ(controller.GetLockMgr(), nullptr);
    EXPECT_FALSE(gSharedCacheManager);
  }
}

#ifndef VELMAR_SANITIZED
// So does a program that ends, which nobody could tell of it.
TEST(VaultineController, ShutsDownWithoutMemory) {
  VaultineController controller;
  ASSERT_TRUE(Start(controller));
  NoMemoryBeyondReserve const none;
  EXPECT_NO_THROW(controller.Shutdown());
  EXPECT_TRUE(none.WasAsked());
}

// Its threads would end the program.
TEST(VaultineController, OutlivesMemoryThatIsFullForLong) {
  constexpr int kMoreThanThereIs = 20;
  constexpr int kLong = 30'000;  // milliseconds
  ::mallopt(M_ARENA_MAX, 1);     // no thread has some in reserve
  VaultineController controller;
  ASSERT_TRUE(Start(controller));
  MemoryReserve const reserve;
  for (int i = 0; i < kMoreThanThereIs; ++i) std::get_new_handler()();
  NoMemory const none;
  sWaits = 0;
  EXPECT_TRUE(WaitFor([] { return sWaits > kLong; }));
  sWaits = -1;
}

// It may ask for more than there will ever be, on any of the engine's threads.
TEST(VaultineController, NoApplicationWaitsForMemoryForEver) {
  constexpr int kMany = 30'000;
  VaultineController controller;
  ASSERT_TRUE(Start(controller));
  MemoryReserve::Patience const patience;
  sWaits = 0;
  EXPECT_FALSE(AskApplication([] {
    for (int i = 0; i < kMany; ++i) std::get_new_handler()();
    return true;
  }));
  sWaits = -1;
}

// The reserve may be used up, too.
TEST(VaultineController, GivesUpACopyWithoutAnyMemory) {
  TestFolder const folder;
  VaultineController controller;
  ASSERT_TRUE(Start(controller));
  std::optional<FileDraft> draft(folder.Get("Copy.jkd12"));
  ASSERT_EQ(draft->Begin(), 0);
  static std::thread::id const self = std::this_thread::get_id();
  std::new_handler const reserve = std::set_new_handler([] {
    if (std::this_thread::get_id() == self) throw std::bad_alloc();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));  // the engine's threads wait
  });
  std::optional<NoMemory> none(std::in_place);
  draft.reset();
  none.reset();
  std::set_new_handler(reserve);
  EXPECT_EQ(FileDraft(folder.Get("Copy.jkd12")).Begin(), 0);
  EXPECT_TRUE(std::filesystem::is_empty(folder.GetPath()));
}

// One writes what is committed to the disk, and another one gives guests the locks for which they wait.
TEST(VaultineController, StartsWithAllOfItsThreadsOrNotAtAll) {
  VaultineController controller;
  for (int i = 0; i < 4; ++i) {
    SCOPED_TRACE(i);
    tThreads = i;
    EXPECT_FALSE(Start(controller));
    EXPECT_EQ(std::exchange(tThreads, -1), -1) << "there are fewer";
    EXPECT_TRUE(Start(controller));
    controller.Shutdown();
  }
}
#endif

// As when the controller was declared last, or a file stands in a static variable.
TEST(VaultineController, WhatOutlivesItIsHarmless) {
  TestFolder const folder;
  UniversalPath const path(unistring::FromUTF8(folder.GetPath() + "/Shop.jkd12"));
  {
    DBSession session;
    std::shared_ptr<DBFileUser> file;
    std::optional<DBSchema> schema;
    DBTransaction transaction;
    std::optional<DBRecordCursor> cursor;
    VaultineController controller;
    ASSERT_TRUE(Start(controller));
    ASSERT_EQ(session.CreateFileUser(file, path), 0);
    schema.emplace(*file);
    ASSERT_EQ(schema->Open(), 0);
    ASSERT_EQ(schema->GetTableCatalog().Open(), 0);
    DBTable table(schema->GetTableCatalog(), KUnknown);
    ASSERT_EQ(table.Create(), 0);
    ASSERT_EQ(table.SetName(u"Orders"), 0);
    ASSERT_EQ(table.Commit(), 0);
    ASSERT_EQ(schema->Commit(), 0);
    cursor.emplace(*file, HBSerialKey<5>(table.GetKey()));
    ASSERT_EQ(cursor->Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    ASSERT_EQ(cursor->OpenRow(transaction), 0);
    ASSERT_EQ(schema->Open(), 0);  // an edit that nobody ends
    controller.Shutdown();
    EXPECT_FALSE(file->IsOpen());
    EXPECT_EQ(transaction.Commit(), 100);
  }
  VaultineController controller;
  ASSERT_TRUE(Start(controller));
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  ASSERT_EQ(session.OpenFileUser(file, path), 0);
  EXPECT_TRUE(file->GetMainFile()->OpenedClean());
  EXPECT_EQ(session.CloseFileUser(file), 0);
}

// It would be that of the whole machine.
TEST(VaultineController, PutsNoCertificatesIntoAnEmptyFolder) {
  EXPECT_FALSE(VaultineController::SetSSLContext({}, {}, nullptr));
}

#ifndef VELMAR_SANITIZED
// In a process of its own, since OpenSSL never has what it finds no memory for when it is first needed.
TEST(VaultineController, StartsNothingWithoutMemoryForTheCache) {
  pid_t const process = StartProcess([] {
    VaultineController controller;
    rlimit former;
    EXPECT_EQ(getrlimit(RLIMIT_AS, &former), 0);
    rlimit const none{1 << 20, former.rlim_max};  // for nothing beyond what the process has
    EXPECT_EQ(setrlimit(RLIMIT_AS, &none), 0);
    bool const started = Start(controller);
    EXPECT_EQ(setrlimit(RLIMIT_AS, &former), 0);
    EXPECT_FALSE(started);
    EXPECT_EQ(controller.GetLockMgr(), nullptr);
    controller.Shutdown();
    EXPECT_TRUE(Start(controller));
    return ::testing::Test::HasFailure() ? 1 : 0;
  });
  EXPECT_EQ(WaitForProcess(process), 0);
}

#ifndef VELMAR_SANITIZED
// Threads and all that people do would find none.
TEST(VaultineController, LeavesMostAddressesToOthersWhereTheyAreFew) {
  pid_t const process = StartProcess([] {
    constexpr std::size_t kMost = std::size_t{8} << 30;
    rlimit const few{kMost, kMost};
    EXPECT_EQ(setrlimit(RLIMIT_AS, &few), 0);
    VaultineController controller;
    EXPECT_TRUE(controller.Start(true, kMost >> 11, nullptr, false, false));  // which asks for half of them
    EXPECT_NE(::mmap(nullptr, kMost / 2, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0),
              MAP_FAILED);
    return ::testing::Test::HasFailure() ? 1 : 0;
  });
  EXPECT_EQ(WaitForProcess(process), 0);
}
#endif

// Whichever request finds none. The log asks for the most.
TEST(VaultineController, StartsWholeOrNotAtAll) {
  TestFolder const folder;
  HBTranLogManagerMain& log = HBTranLogManagerMain::instance();
  log.SetPrefLogPath(folder.Get("log/"));
  log.SetPrefLogSize(2, 1);
  VaultineController controller;
  bool wasScarce = true;
  for (int requests = 0; wasScarce; requests += 1 + requests / 4) {
    bool isStarted = false;
    tRequests = requests;
    EXPECT_NO_THROW(isStarted = controller.Start(true, 16384, nullptr, true, true)) << requests;
    wasScarce = std::exchange(tRequests, -1) < 0;
    EXPECT_EQ(controller.GetLockMgr() != nullptr, isStarted) << requests;
    controller.Shutdown();
  }
  EXPECT_NE(DBFunctionTable::Get().FindCall(u"JSONGetElement"), 0);
  log.SetPrefLogPath({});
}
#endif

// Starts the engine and a plug-in that takes its time when nothing happens, and waits until it does.
DBPlugIn* StartIdler(VaultineController& controller, char const* idles) {
  ::setenv("VELMAR_IDLES", idles, 1);
  if (!Start(controller)) return nullptr;
  std::string const path = std::filesystem::read_symlink("/proc/self/exe").replace_filename("Faulty.qnx64");
  int const flags = DBPlugIn::kSkipSignature;
  DBPlugIn* const plugIn = DBPlugIn::AddPlugIn(UniversalPath(unistring::FromUTF8(path)), flags);
  if (!plugIn || plugIn->SetStatus(DBPlugIn::kEnabled, flags) != 0) return nullptr;
  for (; DBPlugIn::PrepareUnloadPlugin(); std::this_thread::yield()) DBPlugIn::FinishUnloadPlugin();
  return plugIn;
}

TEST(VaultineController, EndsWhileAPlugInIsIdleForEver) {
  pid_t const process = StartProcess([] {
    ::alarm(100);
    VaultineController controller;
    if (!StartIdler(controller, "")) return 2;
    controller.Shutdown();
    return 0;
  });
  EXPECT_EQ(WaitForProcess(process), 0);
}

// Nobody can do that during a call.
TEST(VaultineController, PlugInsThatAreIdleForLongCanBeDisabled) {
  pid_t const process = StartProcess([] {
    ::alarm(20);
    VaultineController controller;
    DBPlugIn* const plugIn = StartIdler(controller, "1");
    if (!plugIn) return 2;
    while (plugIn->SetStatus(DBPlugIn::kDisabled) != 0) ::usleep(1000);
    return 0;
  });
  EXPECT_EQ(WaitForProcess(process), 0);
}

}  // namespace

}  // namespace Velmar
