#include <filesystem>
#include <fstream>
#include <thread>

#include "../support/Places.h"
#include "Album.h"
#include "DeferredJob.h"
#include "support/CipherStreams.h"
#include "support/Image2D.h"
#include "support/ImageFormats.h"

namespace Velmar {

namespace {

std::string Picture(std::string const& name) {
  std::string bytes;
  EXPECT_EQ(
      ReadWholeFile(UniversalPath(unistring::FromUTF8(std::string(kTestData) + "/pictures/" + name)), bytes),
      0);
  return bytes;
}

// A drawing of so many pixels.
std::string Draw(std::uint32_t width, std::uint32_t height, QuadChar type = QuadChar::kType_JPEG) {
  Pixels pixels;
  EXPECT_TRUE(pixels.Resize(width, height));
  for (std::size_t i = 0; i < pixels.bytes.size(); ++i)
    pixels.bytes[i] = i % 4 == 3 ? 255 : static_cast<unsigned char>(i / 400);
  std::string bytes;
  EXPECT_TRUE(WriteImage(type, 0.8, pixels, bytes));
  return bytes;
}

std::string Show(CoordSize const& size) {
  return std::to_string(size.width.AsInt()) + "x" + std::to_string(size.height.AsInt());
}

class ThumbnailsTest : public Album {
protected:
  ThumbnailsTest() {
    gSharedCachePath = unistring::FromUTF8(cacheFolder.GetPath() + "/");
    gSharedCacheManager = new DiskCache(64 << 20, 64 << 20);
  }
  ~ThumbnailsTest() override {
    EXPECT_EQ(session.CloseFileUser(file), 0);
    delete std::exchange(gSharedCacheManager, nullptr);
    gSharedCachePath.clear();
  }

  // As a record has it.
  DBBinaryData Store(char16_t const* field, std::string const& bytes, std::string const& name) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    EXPECT_EQ(cursor.Create(transaction), 0);
    DBData value;
    value.Clear(kDataContainer);
    EXPECT_EQ(value.GetBinaryData(true).LoadFromByteBuffer(ByteBuffer(bytes.data(), bytes.size()),
                                                           unistring::FromUTF8("file:" + name)),
              0);
    EXPECT_EQ(PutValue(cursor, transaction, field, value), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(GetValue(cursor, field, value), 0);
    return value.GetBinaryData();
  }
  std::size_t CountCached() const {
    std::size_t count = 0;
    for (auto const& entry : std::filesystem::recursive_directory_iterator(cacheFolder.GetPath()))
      count += entry.is_regular_file();
    return count;
  }
  void KeepThumbnails() {
    DBBaseDirectoryCatalog& folders = file->GetBaseDirectoryCatalog();
    ASSERT_EQ(folders.Open(), 0);
    folders.SetThumbnailsAreTemporary(false);
    ASSERT_EQ(folders.Commit(), 0);
    file->ApplyRemoteThumbnailStorageManagerSettings();
  }

  TestFolder const cacheFolder;
};

}  // namespace

TEST_F(ThumbnailsTest, FitIntoTheSizeAndAreNoLarger) {
  struct {
    std::uint32_t width, height;
    CoordSize wanted;
    char const* exact;
    char const* suitable;
    bool canBeUsed;
  } const cases[] = {
      {1000, 500, {100, 100}, "100x50", "250x125", true},
      {300, 200, {2000, 2000}, "300x200", "300x200", false},
      {1024, 768, {100, 100}, "100x75", "128x96", true},
      {300, 200, {300, 200}, "300x200", "300x200", false},
      {3000, 1000, {5000, 1000}, "1024x341", "1024x341", false},
      {2, 500, {100, 100}, "1x100", "1x250", true},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(std::to_string(c.width) + "x" + std::to_string(c.height));
    std::string const bytes = Draw(c.width, c.height);
    DBBinaryData value;
    ASSERT_EQ(value.LoadFromByteBuffer(ByteBuffer(bytes.data(), bytes.size()), u"file:a.jpg"), 0);
    EXPECT_EQ(Show(value.GetExactThumbnailDimensions(c.wanted)), c.exact);
    EXPECT_EQ(Show(value.GetSuitableThumbnailDimensions(c.wanted)), c.suitable);
    EXPECT_EQ(value.ThumbnailCanBeUsed(c.wanted, false), c.canBeUsed);
    CoordSize size = c.wanted;
    DiskCache::Item item;
    ASSERT_EQ(value.GetExactThumbnail(size, true, item), 0);
    EXPECT_EQ(Show(size), c.exact);
    auto const made = Image2D::LoadImage(item->GetData(), QuadChar::kType_JPEG);
    ASSERT_TRUE(made);
    EXPECT_EQ(Show(made->GetDimensions()), c.exact);
  }
}

TEST_F(ThumbnailsTest, EveryFormatHasOne) {
  struct {
    char const* name;
    char const* size;
    QuadChar type;
    int error;
  } const cases[] = {
      {"camera.jpg", "15x20", QuadChar::kType_JPEG, 0}, {"alpha.png", "20x10", QuadChar::kType_PNG, 0},
      {"moving.gif", "16x8", QuadChar::kType_PNG, 0},   {"pages.tif", "9x12", QuadChar::kType_PNG, 0},
      {"plain.bmp", "5x4", QuadChar::kType_PNG, 0},     {"page.pdf", "20x10", QuadChar::kType_PNG, 0},
      {"huge.png", "", {}, kErrorNotPossible},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.name);
    DBBinaryData value = Store(u"Inside", Picture(c.name), c.name);
    DBBinaryData thumbnail;
    ASSERT_EQ(value.GetExactThumbnailData({20, 20}, true, thumbnail), c.error);
    if (c.error != 0) continue;
    EXPECT_EQ(thumbnail.GetMasterType(), c.type);
    EXPECT_EQ(Show(thumbnail.GetImageDimensions(DBBinaryData::kInPixels)), c.size);
    std::string const base = std::string(c.name).substr(0, std::string(c.name).find('.'));
    EXPECT_EQ(thumbnail.ConvertToText().ToUTF8(), base + unistring(c.type.GetFileExtension()).ToUTF8());
    ASSERT_TRUE(thumbnail.LoadNativeImage());
    EXPECT_EQ(Show(thumbnail.LoadNativeImage()->GetDimensions()), c.size);
    ASSERT_EQ(value.GetExactThumbnailData({20, 20}, true, value), 0);  // from the cache, into itself
    EXPECT_EQ(Show(value.GetImageDimensions(DBBinaryData::kInPixels)), c.size);
  }
}

TEST_F(ThumbnailsTest, AreMadeOnce) {
  DBBinaryData value = Store(u"Inside", Draw(400, 300), "a.jpg");
  CoordSize size{100, 100};
  DiskCache::Item first;
  ASSERT_EQ(value.GetExactThumbnail(size, true, first), 0);
  size = {100, 100};
  DiskCache::Item second;
  DBBinaryData other = Store(u"Inside", Draw(400, 300), "a.jpg");
  ASSERT_EQ(other.GetExactThumbnail(size, true, second), 0);
  EXPECT_TRUE(first == second);
  EXPECT_EQ(CountCached(), 0u);  // it lies in memory
}

// Somebody can make two pictures with one digest.
TEST_F(ThumbnailsTest, ShowTheirOwnPictureAlsoWhenAnotherHasItsDigest) {
  CRC digest;
  ASSERT_EQ(Store(u"Inside", Draw(400, 300), "a.jpg").GetCRC(digest), 0);
  HBSerialKey<5> const forged = Store(u"Inside", Draw(300, 400), "a.jpg").GetKey();
  HBPosition(file->GetMainFile(), LibraryEntry::GetPath(orders, forged))
      .Put(KCount, digest.GetBytes(), CRC::kSize);
  std::string shown;
  for (DBRecordCursor cursor(*file, orders); cursor.GetNext();) {
    DBData value;
    ASSERT_EQ(GetValue(cursor, u"Inside", value), 0);
    CoordSize size{100, 100};
    DiskCache::Item item;
    ASSERT_EQ(value.GetBinaryData().GetExactThumbnail(size, false, item), 0);
    shown += Show(Image2D::LoadImage(item->GetData(), QuadChar::kType_JPEG)->GetDimensions()) + " ";
  }
  EXPECT_EQ(shown, "100x75 75x100 ");
}

// Whoever comes while it is being made waits for it.
using ThumbnailsThreadsTest = ThumbnailsTest;
TEST_F(ThumbnailsThreadsTest, AreMadeOnceForAll) {
  DBBinaryData const value = Store(u"Secure", Draw(2000, 1500), "a.jpg");
  std::vector<DiskCache::Item> items(4);
  std::vector<std::thread> threads;
  for (DiskCache::Item& item : items) {
    threads.emplace_back([&value, &item] {
      DBBinaryData own = value;
      CoordSize size{300, 300};
      EXPECT_EQ(own.GetExactThumbnail(size, true, item), 0);
      EXPECT_EQ(Show(size), "300x225");
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (DiskCache::Item const& item : items) EXPECT_TRUE(item && item == items[0]);
}

// Only what lies openly beside the database may be read in the cache.
TEST_F(ThumbnailsTest, OnTheDiskTheyAreAsSafeAsTheirPictures) {
  KeepThumbnails();
  struct {
    char16_t const* field;
    bool isPlain;
  } const cases[] = {{u"Inside", false}, {u"Secure", false}, {u"Open", true}};
  std::size_t files = 0;
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.field).ToUTF8());
    DBBinaryData value = Store(c.field, Draw(400, 300), "a.jpg");
    for (bool const wantPlain : {true, false, true}) {
      CoordSize size{100, 100};
      DiskCache::Item item;
      DBBinaryData::ThumbnailStatus status;
      ASSERT_EQ(value.GetExactThumbnailOnHost(size, true, item, wantPlain, status), 0);
      std::string bytes(item->GetData().GetSize(), '\0');
      ASSERT_EQ(item->GetData().Get(0, bytes.size(), bytes.data()), 0);
      EXPECT_EQ(status,
                wantPlain || c.isPlain ? DBBinaryData::kPlainThumbnail : DBBinaryData::kEncryptedThumbnail);
      if (status == DBBinaryData::kEncryptedThumbnail) {
        std::string const key = value.GetEncrKeyData();
        ASSERT_EQ(DecryptBufferAES(value.GetThumbnailEncryptionType(), bytes, key.data(), key.size()), 0);
      }
      EXPECT_EQ(FindImageType(bytes), QuadChar::kType_JPEG);
    }
    EXPECT_EQ(CountCached(), ++files);
    for (auto const& entry : std::filesystem::recursive_directory_iterator(cacheFolder.GetPath())) {
      std::string bytes;
      if (!entry.is_regular_file()) continue;
      ASSERT_EQ(ReadWholeFile(UniversalPath(unistring::FromUTF8(entry.path().string())), bytes), 0);
      bool const isNew = entry.path().extension() == ".jpg";
      EXPECT_EQ(FindImageType(bytes) == QuadChar::kType_JPEG, isNew);
      EXPECT_TRUE(!isNew || c.isPlain);
    }
  }

  // They last, and are read again.
  Reopen();
  EXPECT_EQ(CountCached(), 3u);
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  DBData value;
  ASSERT_EQ(GetValue(cursor, u"Inside", value), 0);
  CoordSize size{100, 100};
  DiskCache::Item item;
  ASSERT_EQ(value.GetBinaryData().GetExactThumbnail(size, true, item), 0);
  EXPECT_TRUE(Image2D::LoadImage(item->GetData(), QuadChar::kType_JPEG));
  EXPECT_EQ(CountCached(), 3u);
}

// Its disk may be full, or have lost in a power cut what was new there.
TEST_F(ThumbnailsTest, ABadCacheKeepsThemFromNobody) {
  KeepThumbnails();
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"}) {
    SCOPED_TRACE(unistring(field).ToUTF8());
    DBBinaryData value = Store(field, Draw(400, 300), "a.jpg");
    auto const isMade = [&] {
      CoordSize size{100, 100};
      DiskCache::Item item;
      return value.GetExactThumbnail(size, true, item) == 0 &&
             Image2D::LoadImage(item->GetData(), QuadChar::kType_JPEG) != nullptr;
    };
    unistring const folder = std::exchange(gSharedCachePath, gSharedCachePath + u"file/");
    std::ofstream(cacheFolder.GetPath() + "/file").close();  // where a folder should be
    EXPECT_TRUE(isMade());
    gSharedCachePath = folder;
    std::filesystem::remove(cacheFolder.GetPath() + "/file");

    EXPECT_TRUE(isMade());
    for (std::uintmax_t const size : {0, 1000}) {
      for (auto const& entry : std::filesystem::recursive_directory_iterator(cacheFolder.GetPath())) {
        if (!entry.is_regular_file()) continue;
        std::filesystem::resize_file(entry.path(), 0);
        std::filesystem::resize_file(entry.path(), size);
      }
      delete std::exchange(gSharedCacheManager, new DiskCache(64 << 20, 64 << 20));  // a new process
      EXPECT_TRUE(isMade()) << size;
    }
  }
}

TEST_F(ThumbnailsTest, TheSessionMakesThemLater) {
  static std::vector<std::unique_ptr<DeferredJob>> jobs;
  DBSession::SetJobQueue([](std::unique_ptr<DeferredJob> job) {
    jobs.push_back(std::move(job));
    return true;
  });
  DBBinaryData value = Store(u"Inside", Draw(400, 300), "a.jpg");
  DiskCache::Item item;
  value.DeferFieldLoading(HBSerialKey<9>(1), DBFieldSpec(orders, KUnknown));
  ASSERT_EQ(value.GetSuitableThumbnail({100, 100}, item), kErrorWorkDeferred);
  EXPECT_FALSE(item);
  ASSERT_EQ(value.GetSuitableThumbnail({100, 100}, item), kErrorWorkDeferred);
  ASSERT_EQ(jobs.size(), 1u);
  session.PerformDeferredJob(std::move(jobs[0]));
  jobs.clear();
  DBSession::SetJobQueue(nullptr);
  ASSERT_EQ(value.GetSuitableThumbnail({100, 100}, item), 0);
  EXPECT_EQ(Show(Image2D::LoadImage(item->GetData(), QuadChar::kType_JPEG)->GetDimensions()), "200x150");
  DBBinaryData text = Store(u"Inside", "no picture", "a.txt");
  EXPECT_EQ(text.GetSuitableThumbnail({100, 100}, item), kErrorNotAvailable);
}

}  // namespace Velmar
