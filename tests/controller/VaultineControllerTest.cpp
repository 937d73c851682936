#include "VaultineController.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "../support/TestFolder.h"
#include "DBSession.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {

namespace {

bool Start(VaultineController& controller) { return controller.Start(true, 16384, nullptr, false, false); }

TEST(VaultineController, ServesFilesFromEachStartToItsShutdown) {
  TestFolder const folder;
  UniversalPath const path(unistring::FromUTF8(folder.GetPath() + "/Shop.jkd12"));
  VaultineController controller;
  controller.Shutdown();
  for (int run = 0; run < 3; ++run) {
    SCOPED_TRACE(run);
    ASSERT_TRUE(Start(controller));
    DBLockMgr* const locks = controller.GetLockMgr();
    EXPECT_TRUE(Start(controller));
    EXPECT_EQ(controller.GetLockMgr(), locks);
    EXPECT_FALSE(controller.IsQuitting());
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
  }
}

// The sanitizers need memory of their own. Clang and GCC tell of them in different ways.
#if defined __has_feature
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
#define VELMAR_SANITIZED
#endif
#elif defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
#define VELMAR_SANITIZED
#endif
#ifndef VELMAR_SANITIZED
TEST(VaultineController, StartsNothingWithoutMemoryForTheCache) {
  VaultineController controller;
  rlimit former;
  ASSERT_EQ(getrlimit(RLIMIT_AS, &former), 0);
  rlimit const none{1 << 20, former.rlim_max};  // for nothing beyond what the process has
  ASSERT_EQ(setrlimit(RLIMIT_AS, &none), 0);
  bool const started = Start(controller);
  ASSERT_EQ(setrlimit(RLIMIT_AS, &former), 0);
  EXPECT_FALSE(started);
  EXPECT_EQ(controller.GetLockMgr(), nullptr);
  controller.Shutdown();
  EXPECT_TRUE(Start(controller));
}
#endif

}  // namespace

}  // namespace Velmar
