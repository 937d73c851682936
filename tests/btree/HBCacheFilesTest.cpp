#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "TreeFile.h"
#include "support/Directory.h"
#include "support/KeyStorage.h"

namespace Velmar {
namespace {

// Three weeks after its last change a file goes with its pass phrase, and a folder with its last one. When they are too large together
// the oldest go sooner, but for those that somebody has open. What others keep there stays, such as a session that is saved.
TEST(HBCacheFiles, OldOnesGoWithTheFirstNewOne) {
  TreeFile const engine;
  TestFolder const folder;
  for (int const number : {2, 9})
    Directory::SetDirectory(number, Directory(UniversalPath(unistring::FromUTF8(folder.GetPath() + "/"))));
  std::filesystem::path const caches = folder.GetPath() + "/Quenlar/DBCache";
  ASSERT_TRUE(HBFile::GetCachesDirectory().Exists());
  auto const make = [&](char const* name, int days, std::uintmax_t size = 5) {
    std::filesystem::path const path = caches / name;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << "pages";
    std::filesystem::resize_file(path, size);
    std::filesystem::last_write_time(
        path, std::filesystem::file_time_type::clock::now() - std::chrono::hours(24 * days));
  };
  make("JKV_old.fch", 23);
  make("JKV_older.FCH", 40);
  make("JKV_young.fch", 20);
  make("notes.txt", 40);
  make("saved/velmar_saved_1.fch", 400);
  make("host/JKV_old.fch", 23);
  make("other/JKV_young.fch", 1);
  make("other/JKV_killed.fch.flush", 23);
  make("large/JKV_large.fch", 21, std::uintmax_t{2} << 30);
  make("other/JKV_open.fch", 21);
  File open(UniversalPath(unistring::FromUTF8((caches / "other/JKV_open.fch").string())));
  ASSERT_EQ(open.Open(File::kPermissionReadWrite), 0);
  for (char16_t const* const name : {u"JKV_old", u"JKV_young"})
    ASSERT_EQ(PasswordKeychain::AddOrUpdateEARPassword(4, name, unistringSecure(u"secret")), 0);

  UniversalPath const path =
      HBFile::GetCachesDirectoryForHostedFile(u"new", false).MakeUniversalPath(u"JKV_new.fch");
  HBFile const file(path, u"new");
  EXPECT_TRUE(file.isCacheFile());
  EXPECT_TRUE(file.Exists());
  std::set<std::string> left;
  for (auto const& entry : std::filesystem::recursive_directory_iterator(caches))
    left.insert(std::filesystem::relative(entry.path(), caches));
  EXPECT_EQ(left, (std::set<std::string>{"JKV_young.fch", "notes.txt", "new", "new/JKV_new.fch", "other",
                                         "other/JKV_open.fch", "other/JKV_young.fch", "saved",
                                         "saved/velmar_saved_1.fch"}));
  unistringSecure passPhrase;
  EXPECT_NE(PasswordKeychain::LookupEARPassword(4, u"JKV_old", passPhrase), 0);
  EXPECT_EQ(PasswordKeychain::LookupEARPassword(4, u"JKV_young", passPhrase), 0);

  // What they may take together holds for as long as the program runs.
  make("other/JKV_large.fch", 2, std::uintmax_t{2} << 30);
  HBFile const next(HBFile::GetCachesDirectoryForHostedFile(u"new", false).MakeUniversalPath(u"JKV_next.fch"),
                    u"new");
  EXPECT_TRUE(next.Exists());
  EXPECT_FALSE(std::filesystem::exists(caches / "other/JKV_large.fch"));
  EXPECT_TRUE(std::filesystem::exists(caches / "other/JKV_open.fch"));
  EXPECT_TRUE(std::filesystem::exists(caches / "other/JKV_young.fch"));
  for (int const number : {2, 9}) Directory::SetDirectory(number, {});
}

}  // namespace
}  // namespace Velmar
