#include "DBFileThumbnails.h"

#include <filesystem>
#include <map>

#include "DBBinaryData.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "Engine.h"
#include "HBPosition.h"
#include "support/Directory.h"

namespace Velmar {

namespace {

class Settings : public IRegistry {
public:
  bool Read(unistring const& section, unistring const& key, unistring& text) override {
    auto const found = texts.find({section, key});
    if (found != texts.end()) text = found->second;
    return found != texts.end();
  }
  void Write(unistring const& section, unistring const& key, unistring const& text) override {
    texts[{section, key}] = text;
  }
  std::map<std::pair<unistring, unistring>, unistring> texts;
};

class DBFileThumbnailsTest : public ::testing::Test {
protected:
  DBFileThumbnailsTest() {
    Directory::SetDirectory(9, Directory(UniversalPath(unistring::FromUTF8(caches.GetPath() + "/"))));
    gSharedCachePath = unistring::FromUTF8(caches.GetPath() + "/Shared/");
    gSharedCacheManager = new DiskCache(1 << 20, 1 << 20);
    gDBFileThumbnails.Initialize(nullptr);
    gDBFileThumbnails.SetRegistry(&settings);
  }
  ~DBFileThumbnailsTest() override {
    gDBFileThumbnails = {};
    delete std::exchange(gSharedCacheManager, nullptr);
    gSharedCachePath.clear();
    Directory::SetDirectory(9, {});
  }
  // As an application does. It comes into the file with the preferences.
  static void PutPicture(DBFileUser& fileUser, HBKey<2> const& size, char const* bytes) {
    DBBinaryData picture;
    ASSERT_EQ(picture.Add(QuadChar::kType_PNG, 3, bytes), 0);
    HBKey<9> path;
    path.Concat(KStatus, HBKey<3>{3, 2, 0x18, 0x18}, size);
    HBPosition place;
    place.PutAnchor(HBPosition(fileUser.GetTempFile(), KNull), path);
    ASSERT_EQ(picture.SaveToPosition(place, false), 0);
  }

  TestFolder const caches;
  Engine engine;
  DBSession session;
  Settings settings;
};

}  // namespace

TEST_F(DBFileThumbnailsTest, ListsOfFilesShowWhatAFileSays) {
  std::shared_ptr<DBFileUser> file;
  ASSERT_EQ(session.CreateFileUser(file, engine.GetPath()), 0);
  std::uint16_t version = 0;
  EXPECT_TRUE(file->GetFileFormatVersion(version));
  EXPECT_EQ(version, DBFile::kCurrentVersion);
  DBBinaryData picture;
  EXPECT_EQ(file->GetDocumentThumbnail(DBFileThumbnails::kLarge, picture), kErrorMissing);
  EXPECT_EQ(file->GetDocumentThumbnail(DBFileThumbnails::ThumbnailSize(0), picture), kErrorMissing);
  EXPECT_EQ(file->ApplyDocumentThumbnails(), 0);  // it publishes none
  EXPECT_TRUE(settings.texts.empty());

  PutPicture(*file, KLargeIcon, "abc");
  PutPicture(*file, KSmallIcon, "abc");
  PutPicture(*file, KMiniIcon, "def");
  file->GetPreferences().thumbnails = 1;
  file->SavePreferences();
  DocumentThumbnailUrl::SetWebServicesCallback(
      [](unistring const& name, QuadChar const& type, unistring const& id, unistring& url) {
        url = DocumentThumbnailUrl::Build(u"host", true, 443,
                                          name + unistring(type.GetFileExtension()) + u"?" + id);
      });
  ASSERT_EQ(file->ApplyDocumentThumbnails(), 0);
  UniversalPath const path = file->GetUniversalPath();
  unistring where[3];
  unistring ids[3];
  for (int i = 0; i < 3; ++i) {
    auto const size = static_cast<DBFileThumbnails::ThumbnailSize>(i + 1);
    ASSERT_TRUE(gDBFileThumbnails.GetThumbnailPath(path, size, where[i], ids[i]));
    EXPECT_TRUE(UniversalPath(where[i]).Exists());
    DBFileThumbnailInfo info;
    ASSERT_TRUE(file->GetMainFile()->GetRemoteDocThumbnail(size, info));
    EXPECT_EQ(info.url, u"https://host:443/Shop.png?" + ids[i]);
  }
  EXPECT_EQ(ids[0], u"900150983CD24FB0D6963F7D28E17F72");
  EXPECT_EQ(where[0], where[1]);  // equal ones are one file
  EXPECT_NE(where[0], where[2]);

  // Closed files have theirs, too, until they are taken away.
  EXPECT_EQ(session.CloseFileUser(file), 0);
  DiskCache::Item item;
  ASSERT_EQ(gDBFileThumbnails.GetCacheItem(path, DBFileThumbnails::kMini, item), 0);
  EXPECT_TRUE(item->GetData() == ByteBuffer("def", 3));
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  file->GetPreferences().thumbnails = 100;
  ASSERT_EQ(file->ApplyDocumentThumbnails(), 0);
  EXPECT_FALSE(gDBFileThumbnails.GetThumbnailPath(path, DBFileThumbnails::kMini, where[0], ids[0]));
  EXPECT_EQ(ids[0], u"");
  DocumentThumbnailUrl::SetWebServicesCallback(nullptr);
  EXPECT_EQ(session.CloseFileUser(file), 0);
}

}  // namespace Velmar
