#include "support/DiskCache.h"

#include <gtest/gtest.h>

#include <thread>

#include "TestFolder.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

// MD5 of "picture".
constexpr char16_t kDigest[] = u"5456FC54C74A297CE994998C2873B370";

ByteBuffer Buffer(std::string const& bytes) { return ByteBuffer(bytes.data(), bytes.size()); }

std::string Content(DiskCache::Item const& item) {
  ByteBuffer const data = item->GetData();
  std::string bytes(data.GetSize(), '\0');
  EXPECT_EQ(data.Get(0, bytes.size(), bytes.data()), 0);
  return bytes;
}

struct DiskCacheTest : testing::Test {
  TestFolder folder;
  unistring const base = unistring::FromUTF8(folder.GetPath());
  DiskCache cache{100, 100};
  DiskCache::Item item;

  bool HasFile(char const* name) const { return folder.Get(name).Exists(); }
};

}  // namespace

TEST_F(DiskCacheTest, KeepsFilesAndFindsThemAgain) {
  ASSERT_EQ(cache.AddObject(base, u"a\\b\\", u"picture", Buffer("picture"), kCacheKept, &item), 0);
  EXPECT_EQ(Content(item), "picture");
  EXPECT_TRUE(HasFile("a/b/picture"));

  DiskCache later(100, 100);
  EXPECT_FALSE(later.GetObjectFromMemory(base, u"a/b", u"picture"));
  ASSERT_EQ(later.GetObject(base, u"a/b", u"picture", kDigest, item), 0);
  EXPECT_EQ(Content(item), "picture");
  EXPECT_EQ(later.GetObjectFromMemory(base, u"a/b/", u"picture"), item);
  EXPECT_EQ(DiskCache::CheckObjectFileData(base, u"a/b", u"picture", kDigest), 0);

  // Who has it goes on reading it.
  ASSERT_EQ(cache.AddObject(base, u"a/b", u"picture", Buffer("another"), kCacheKept), 0);
  EXPECT_EQ(Content(item), "picture");
  EXPECT_EQ(cache.GetObject(base, u"a/b", u"picture", kDigest, item), kErrorDamaged);
  EXPECT_FALSE(item);
  EXPECT_EQ(DiskCache::CheckObjectFileData(base, u"a/b", u"picture", kDigest), kErrorDamaged);

  // Others may write there, too.
  ASSERT_EQ(ReplaceWholeFile(folder.Get("a/b/picture"), "picture"), 0);
  ASSERT_EQ(cache.GetObject(base, u"a/b", u"picture", {}, item), 0);
  EXPECT_EQ(Content(item), "picture");

  EXPECT_EQ(cache.RemoveObject(base, u"a/b", u"picture"), 0);
  std::uint64_t size = 0;
  EXPECT_EQ(DiskCache::GetObjectFileSize(base, u"a/b", u"picture", size), kErrorDoesNotExist);
  EXPECT_EQ(cache.GetObject(base, u"a/b", u"picture", {}, item), kErrorDamaged);
}

TEST_F(DiskCacheTest, DropsWhatWasUnusedForLongest) {
  for (CacheItemPersistence persistence : {kCacheInMemory, kCacheOnDisk}) {
    SCOPED_TRACE(persistence);
    for (char16_t const* name : {u"1", u"2"})
      ASSERT_EQ(cache.AddObject(base, {}, name, Buffer(std::string(50, 'x')), persistence, &item), 0);
    EXPECT_TRUE(cache.GetObjectFromMemory(base, {}, u"1"));
    ASSERT_EQ(cache.AddObject(base, {}, u"3", Buffer("3"), persistence), 0);
    EXPECT_TRUE(cache.GetObjectFromMemory(base, {}, u"1"));
    EXPECT_FALSE(cache.GetObjectFromMemory(base, {}, u"2"));
    EXPECT_EQ(Content(item).size(), 50u);
    EXPECT_EQ(HasFile("1"), persistence == kCacheOnDisk);
    EXPECT_FALSE(HasFile("2"));
  }
}

TEST_F(DiskCacheTest, ClearsAFolder) {
  ASSERT_EQ(cache.AddObject(base, u"in", u"kept", Buffer("1"), kCacheKept), 0);
  ASSERT_EQ(cache.AddObject(base, u"in", u"other", Buffer("2"), kCacheOnDisk), 0);
  ASSERT_EQ(cache.AddObject(base, u"in", u"memory", Buffer("3"), kCacheInMemory), 0);
  ASSERT_EQ(cache.AddObject(base, u"inside", u"kept", Buffer("4"), kCacheKept), 0);
  cache.ClearCacheForPath(base + u"/in", false);
  EXPECT_TRUE(HasFile("in/kept"));
  EXPECT_FALSE(HasFile("in/other"));
  EXPECT_FALSE(cache.GetObjectFromMemory(base, u"in", u"memory"));
  cache.ClearCacheForPath(base + u"/in", true);
  EXPECT_FALSE(HasFile("in"));
  EXPECT_TRUE(HasFile("inside/kept"));
}

TEST_F(DiskCacheTest, StaysInItsFolder) {
  UniversalPath path;
  ASSERT_EQ(DiskCache::ValidateAndConcatenatePaths(u"/a/", u"b\\c\\", u"d", path), 0);
  EXPECT_EQ(path.GetCommandLineFormat(), u"/a/b/c/d");
  ASSERT_EQ(DiskCache::ValidateAndConcatenatePaths(u"/a", u"/b", u"d", path), 0);
  EXPECT_EQ(path.GetCommandLineFormat(), u"/a/b/d");
  struct {
    char16_t const* folder;
    char16_t const* path;
    char16_t const* name;
  } const bad[] = {
      {u"/a", u"../b", u"c"}, {u"/a", u"b", u"..\\..\\c"}, {u"/a", u"b", u".."}, {u"a", u"b", u"c"}};
  for (auto const& c : bad) {
    EXPECT_EQ(DiskCache::ValidateAndConcatenatePaths(c.folder, c.path, c.name, path), kErrorBadPath);
    EXPECT_EQ(cache.AddObject(c.folder, c.path, c.name, Buffer("x"), kCacheKept), kErrorBadPath);
  }
}

TEST(DiskCacheThreadsTest, ManyUseIt) {
  TestFolder const folder;
  unistring const base = unistring::FromUTF8(folder.GetPath());
  DiskCache cache(50, 50);
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&, t] {
      for (int i = 0; i < 200; ++i) {
        unistring const name = unistring::FromASCII(std::to_string(i % 7));
        std::string const bytes(10 + i % 7, static_cast<char>('0' + i % 7));
        DiskCache::Item item;
        EXPECT_EQ(
            cache.AddObject(base, {}, name, Buffer(bytes), t % 2 ? kCacheOnDisk : kCacheInMemory, &item), 0);
        EXPECT_EQ(Content(item), bytes);
        if (cache.GetObject(base, {}, name, {}, item) == 0) {
          EXPECT_EQ(Content(item), bytes);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace Velmar
