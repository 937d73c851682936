#include "support/KeyStorage.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "FileFaults.h"
#include "TestFolder.h"
#include "support/Directory.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

class KeyStorageTest : public testing::Test {
protected:
  KeyStorageTest() { Directory::SetDirectory(2, Directory(folder.Get("shared/"))); }
  ~KeyStorageTest() override { Directory::SetDirectory(2, {}); }

  TestFolder folder;
  UniversalPath const path = folder.Get("store.vkv");
};

}  // namespace

TEST_F(KeyStorageTest, ValuesComeBackForOneUserAlone) {
  KeyValueStore store(path, "phrase");
  EXPECT_TRUE(store.SetValue(u"host:5003", u"20631"));
  EXPECT_TRUE(store.SetValue(u"é", u""));
  EXPECT_TRUE(store.DeleteKey(u"é"));
  EXPECT_FALSE(store.DeleteKey(u"é"));
  unistring value;
  KeyValueStore same(path, "phrase");
  EXPECT_TRUE(same.GetValue(u"host:5003", value));
  EXPECT_EQ(value, u"20631");
  EXPECT_EQ(same.GetDecryptedKeyMap(), (std::map<std::string, std::string>{{"host:5003", "20631"}}));
  std::string content;
  ASSERT_EQ(ReadWholeFile(path, content), 0);
  EXPECT_EQ(content.substr(0, 4), "VKV1");
  EXPECT_EQ(content.find("20631"), std::string::npos);
  EXPECT_EQ(content.size(), 4u + 12 + 4 + 9 + 4 + 5 + 16);

  // What can't be decrypted is neither read nor overwritten.
  KeyValueStore other(path, "other phrase");
  EXPECT_FALSE(other.GetValue(u"host:5003", value));
  EXPECT_FALSE(other.SetValue(u"a", u"b"));
  content[20] ^= 1;
  ASSERT_EQ(ReplaceWholeFile(path, content), 0);
  EXPECT_TRUE(store.Reload());
  EXPECT_FALSE(store.GetValue(u"host:5003", value));
  EXPECT_FALSE(store.SetValue(u"a", u"b"));
  EXPECT_TRUE(store.DeleteAll());
  EXPECT_TRUE(store.SetValue(u"a", u"b"));
}

TEST_F(KeyStorageTest, ChangesOfManyAllStay) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([this, i] {
      KeyValueStore store(path, {});
      for (int n = 0; n < 5; ++n) {
        EXPECT_TRUE(store.SetValue(unistring::FromASCII(std::to_string(i * 10 + n)), u"x"));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(KeyValueStore(path, {}).GetDecryptedKeyMap().size(), 20u);
}

TEST_F(KeyStorageTest, ACrashLeavesTheOldValuesOrTheNew) {
  KeyValueStore store(path, {});
  ASSERT_TRUE(store.SetValue(u"a", u"old"));
  FileFaults faults;
  for (auto const operation : {FileFaults::kWrite, FileFaults::kFlush}) {
    faults.CutPowerAt(operation, 1, 7);
    EXPECT_FALSE(store.SetValue(u"a", u"new"));
    faults.RestorePower();
    ASSERT_TRUE(store.Reload());
    unistring value;
    EXPECT_TRUE(store.GetValue(u"a", value));
    EXPECT_EQ(value, u"old");
  }
}

TEST_F(KeyStorageTest, TheUserKeyIsMadeOnceAndNeverReplaced) {
  PasswordHash key;
  PasswordHash again;
  ASSERT_EQ(UserKey::Get(key), 0);
  ASSERT_EQ(UserKey::Get(again), 0);
  EXPECT_EQ(key.GetSize(), 32u);
  EXPECT_EQ(key, again);
  UniversalPath const file = folder.Get("shared/user.key");
  struct stat info {};
  ASSERT_EQ(::stat(file.StdioPath().c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0600u);

  std::string sealed;
  std::string bytes;
  ASSERT_TRUE(DataProtection::Protect("password", sealed));
  EXPECT_TRUE(DataProtection::Unprotect(sealed, bytes));
  EXPECT_EQ(bytes, "password");
  EXPECT_FALSE(DataProtection::Unprotect(sealed.substr(1), bytes));
  {
    FileFaults faults;
    faults.Fail(FileFaults::kRead, 1, EIO, true);
    EXPECT_EQ(UserKey::Get(key), kErrorReadWrite);
  }
  EXPECT_TRUE(DataProtection::Unprotect(sealed, bytes));

  ASSERT_EQ(ReplaceWholeFile(file, "damaged"), 0);
  EXPECT_EQ(UserKey::Get(key), 20408);
  UserKey::Set(again);
  EXPECT_TRUE(DataProtection::Unprotect(sealed, bytes));
  UserKey::Set({});
  EXPECT_FALSE(DataProtection::Unprotect(sealed, bytes));
}

// A tool of root's with the folders of a service, which has stored something there already or comes later.
TEST_F(KeyStorageTest, AdministratorsShutNobodyOut) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be two people";
  constexpr uid_t kService = 65534;
  unistringSecure text;
  for (bool const comesLater : {false, true}) {
    std::string const own = folder.GetPath() + (comesLater ? "/later" : "/first");
    ASSERT_TRUE(::mkdir(own.c_str(), 0700) == 0 && ::chown(own.c_str(), kService, kService) == 0);
    ASSERT_EQ(::chmod(folder.GetPath().c_str(), 0755), 0);
    Directory::SetDirectory(2, Directory(UniversalPath(unistring::FromUTF8(own + "/"))));
    ASSERT_EQ(::seteuid(kService), 0);
    if (!comesLater) {
      EXPECT_EQ(PasswordKeychain::AddOrUpdateEARPassword(4, u"cache", u"first"), 0);
    }
    ASSERT_EQ(::seteuid(0), 0);
    EXPECT_EQ(PasswordKeychain::AddOrUpdateEARPassword(4, u"cache", u"second"), 0);
    ASSERT_EQ(::seteuid(kService), 0);
    EXPECT_EQ(PasswordKeychain::LookupEARPassword(4, u"cache", text), 0);
    EXPECT_EQ(text.Get(), u"second");
    EXPECT_EQ(PasswordKeychain::AddOrUpdateEARPassword(4, u"cache", u"third"), 0);
    ASSERT_EQ(::seteuid(0), 0);
  }
}

TEST_F(KeyStorageTest, KeychainAndProvider) {
  unistringSecure text;
  EXPECT_EQ(PasswordKeychain::LookupEARPassword(4, u"cache", text), 20414);
  EXPECT_EQ(PasswordKeychain::AddOrUpdateEARPassword(4, u"cache", u"first"), 0);
  EXPECT_EQ(PasswordKeychain::AddOrUpdateEARPassword(4, u"cache", u"second"), 0);
  EXPECT_EQ(PasswordKeychain::LookupEARPassword(4, u"cache", text), 0);
  EXPECT_EQ(text.Get(), u"second");
  EXPECT_EQ(PasswordKeychain::LookupEARPassword(3, u"cache", text), 20414);
  EXPECT_EQ(PasswordKeychain::DeletePassword(4, u"cache"), 0);
  EXPECT_EQ(PasswordKeychain::DeletePassword(4, u"cache"), 20414);

  KeyStorageProviderInterface& provider = *KeyStorageProvider::GetInstance();
  unistring value;
  EXPECT_TRUE(provider.SetValue(u"id", u"phrase", false));
  EXPECT_TRUE(provider.GetValue(u"id", value, false));
  EXPECT_EQ(value, u"phrase");
  EXPECT_TRUE(provider.DeleteKey(u"id", false));
  EXPECT_FALSE(provider.GetValue(u"id", value, false));

  std::string sealed;
  std::string bytes;
  EXPECT_FALSE(KeyStorageProvider::CryptData(0, 1, "name", sealed));
  KeyStorageProvider::SetCryptKey(PasswordHash("shared", 6));
  EXPECT_TRUE(KeyStorageProvider::CryptData(0, 1, "name", sealed));
  EXPECT_TRUE(KeyStorageProvider::CryptData(1, 1, sealed, bytes));
  EXPECT_EQ(bytes, "name");
  EXPECT_FALSE(KeyStorageProvider::CryptData(1, 0, sealed, bytes));
}

}  // namespace Velmar
