// Pictures of database files, and where thumbnails of what they hold are cached.

#include "DBFileThumbnails.h"

#include <mutex>

#include "DBBaseDirectory.h"
#include "DBBinaryData.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "HBPosition.h"
#include "support/Digest.h"
#include "support/Digits.h"
#include "support/Directory.h"
#include "vaultine/files/DocumentThumbnails.h"

namespace Velmar {

namespace {

constexpr int kNoCache = 65535;
constexpr char16_t const* kSection = u"FileThumbnails";

unistring GetImageName(QuadChar const& type) { return u"thumbnail" + unistring(type.GetFileExtension()); }

std::mutex gCallbackMutex;
DocumentThumbnailUrl::WebServicesCallback gWebServices;

}  // namespace

DBFileThumbnails gDBFileThumbnails;

// --- Pictures of files -------------------------------------------------------------------------------------

void DBFileThumbnails::Initialize(UniversalPath const* base) {
  Directory folder = Directory::GetDirectory(9);
  folder.SetToChild(u"Quenlar/DBFileThumbnails");
  static_cast<void>(folder.CreateIfNotExists());  // the cache tells when it can't write there
  mFolder = folder.GetPath().GetCommandLineFormat();
  if (base) mBase = std::make_shared<UniversalPath const>(*base);
}

unistring DBFileThumbnails::MakeKey(UniversalPath const& file, ThumbnailSize size) const {
  constexpr char16_t const* kSuffixes[] = {u"", u"_large", u"_small", u"_mini"};
  UniversalPath path = file;
  if (mBase && !path.IsHosted()) path.SetRelativeTo(*mBase);  // what can't be stays as it is
  return path.GetUserEntryFormat() + (size >= kLarge && size <= kMini ? kSuffixes[size] : u"");
}

Error DBFileThumbnails::UpdateCache(DBFileUser const& fileUser, ThumbnailSize size, QuadChar& type,
                                    unistring& id) {
  if (!IsReady()) return kNoCache;
  DBBinaryData picture;
  if (DBError const error = fileUser.GetDocumentThumbnail(size, picture); error != 0) return error;
  ByteBuffer* data = nullptr;
  if (Error const error = picture.GetData(QuadChar::kType_main, data); error != 0) return error;
  QuadChar const madeType = picture.GetMasterType();
  unistring const madeId = picture.GetMasterMD5();
  UniversalPath const file = fileUser.GetUniversalPath();
  DiskCache::Item item;
  if (GetCache(madeType, madeId, item) != 0) {
    if (Error const error = PutCache(file, madeType, madeId, *data, size, item); error != 0) return error;
  } else {
    WriteThumbnailPath(file, size, madeId);
  }
  type = madeType;
  id = madeId;
  return 0;
}

void DBFileThumbnails::ClearCache(DBFileUser const& fileUser, ThumbnailSize size) {
  unistring id;
  UniversalPath const file = fileUser.GetUniversalPath();
  if (!MakePathForThumbnail(file, size, id).empty()) WriteThumbnailPath(file, size, {});
}

void DBFileThumbnails::WriteThumbnailPath(UniversalPath const& file, ThumbnailSize size,
                                          unistring const& id) {
  if (mRegistry) mRegistry->Write(kSection, MakeKey(file, size), id);
}

Error DBFileThumbnails::PutCache(UniversalPath const& file, QuadChar const& type, unistring const& id,
                                 ByteBuffer const& data, ThumbnailSize size, DiskCache::Item& item) {
  item.reset();
  if (!IsReady()) return kNoCache;
  Error const error =
      gSharedCacheManager->AddObject(mFolder, id + u"\\", GetImageName(type), data, kCacheKept, &item);
  if (error == 0) WriteThumbnailPath(file, size, id);
  return error;
}

Error DBFileThumbnails::GetCache(QuadChar const& type, unistring const& id, DiskCache::Item& item) {
  item.reset();
  if (!IsReady()) return kNoCache;
  return gSharedCacheManager->GetObject(mFolder, id + u"\\", GetImageName(type), id, item);
}

unistring DBFileThumbnails::MakePathForThumbnail(UniversalPath const& file, ThumbnailSize size,
                                                 unistring& id) const {
  id.clear();
  if (!mRegistry || !mRegistry->Read(kSection, MakeKey(file, size), id) || id.empty()) return {};
  return mFolder + id + u"\\" + GetImageName(QuadChar::kType_PNG);
}

bool DBFileThumbnails::GetThumbnailPath(UniversalPath const& file, ThumbnailSize size, unistring& path,
                                        unistring& id) {
  unistring const whole = MakePathForThumbnail(file, size, id);
  DiskCache::Item item;
  if (!whole.empty() && GetCache(QuadChar::kType_PNG, id, item) == 0) {
    path = whole;
    return true;
  }
  id.clear();
  return false;
}

Error DBFileThumbnails::GetCacheItem(UniversalPath const& file, ThumbnailSize size, DiskCache::Item& item) {
  item.reset();
  unistring id;
  return MakePathForThumbnail(file, size, id).empty() ? Error() : GetCache(QuadChar::kType_PNG, id, item);
}

// --- Their addresses ---------------------------------------------------------------------------------------

unistring DocumentThumbnailUrl::Build(unistring const& host, bool secure, int port, unistring const& path) {
  return (secure ? u"https://" : u"http://") + host + u":" + ToDigits(port) + u"/" + path;
}

unistring DocumentThumbnailUrl::GetWebServiceUrl(unistring const& file, QuadChar const& type,
                                                 unistring const& id) {
  WebServicesCallback callback;
  {
    std::lock_guard const lock(gCallbackMutex);
    callback = gWebServices;
  }
  unistring url;
  if (callback) callback(file, type, id, url);
  return url;
}

void DocumentThumbnailUrl::SetWebServicesCallback(WebServicesCallback callback) {
  std::lock_guard const lock(gCallbackMutex);
  gWebServices = std::move(callback);
}

// --- Files -------------------------------------------------------------------------------------------------

DBError DBFileUser::GetDocumentThumbnail(DBFileThumbnails::ThumbnailSize size,
                                         DBBinaryData& thumbnail) const {
  static HBKey<2> const kSizes[] = {KNull, KLargeIcon, KSmallIcon, KMiniIcon};
  thumbnail.RemoveAll();
  if (!HasFile() || size < DBFileThumbnails::kLarge || size > DBFileThumbnails::kMini) return kErrorMissing;
  HBKey<9> path;
  path.Concat(KStatus, KThumbNails, kSizes[size]);
  HBPosition place;
  bool const isThere = place.GetAnchor(mTempFile.get(), path) || place.GetAnchor(mFile, path);
  return isThere ? DBError(thumbnail.Load(place)) : DBError(kErrorMissing);
}

DBError DBFileUser::ApplyDocumentThumbnail(DBFileThumbnails::ThumbnailSize size) {
  constexpr std::uint16_t kNotPublished = 100;
  if (mPreferences.thumbnails == kNotPublished) {
    gDBFileThumbnails.ClearCache(*this, size);
    return 0;
  }
  QuadChar type;
  DBFileThumbnailInfo info;
  if (Error const error = gDBFileThumbnails.UpdateCache(*this, size, type, info.path); error != 0)
    return error;
  info.url = DocumentThumbnailUrl::GetWebServiceUrl(GetUniversalPath().GetBasename(), type, info.path);
  mFile->SetRemoteDocThumbnail(size, info);
  return 0;
}

DBError DBFileUser::ApplyDocumentThumbnails() {
  for (auto const size : {DBFileThumbnails::kSmall, DBFileThumbnails::kLarge, DBFileThumbnails::kMini}) {
    if (DBError const error = ApplyDocumentThumbnail(size); error != 0) return error;
  }
  return 0;
}

void DBFileUser::ApplyRemoteThumbnailStorageManagerSettings() {
  if (mFile)
    mFile->SetHostThumbnailPersistence(mBaseDirectoryCatalog->GetThumbnailsAreTemporary() ? kCacheInMemory
                                                                                          : kCacheKept);
}

void DBFileUser::ClearThumbnailCaches() {
  if (!mFile || !gSharedCacheManager) return;
  bool const all =
      !mBaseDirectoryCatalog->GetGenerateThumbnails() || mBaseDirectoryCatalog->GetThumbnailsAreTemporary();
  gSharedCacheManager->ClearCacheForPath(mFile->GetHostThumbNailPath(), all);
  mFile->RemoveEmptyThumbnailDirectories();
}

namespace {

// Each file has a folder of its own in the cache, which its name and its path tell.
unistring GetCacheFolder(UniversalPath const& file) {
  CRCContext context;
  std::string const path = file.GetUserEntryFormat().ToUTF8() + ":";
  context.Update(path.data(), path.size());
  unistring name = CleanupFileName(file.GetBasename());
  DBBinaryData::CleanupForURL(name);
  unistring folder = gSharedCachePath;
  DBBinaryData::AppendForwardSlashIfNeeded(folder);
  return folder + name + context.Get().ConvertToBase16String() + u"\\";
}

}  // namespace

unistring DBFile::GetHostThumbNailPath() const { return GetCacheFolder(GetPath()) + u"Thumbs\\"; }
unistring DBFile::GetClientThumbNailPath() const { return GetCacheFolder(GetPath()) + u"LocalThumbs\\"; }

// Only what is empty can be deleted.
void DBFile::RemoveEmptyThumbnailDirectories() const {
  if (gSharedCachePath.empty()) return;
  Directory folder{UniversalPath(GetHostThumbNailPath())};
  if (folder.Delete() == 0 || !folder.Exists()) {
    folder.SetToParent();
    static_cast<void>(folder.Delete());
  }
}

void DBFile::SetRemoteDocThumbnail(DBFileThumbnails::ThumbnailSize size, DBFileThumbnailInfo const& info) {
  if (size < DBFileThumbnails::kLarge || size > DBFileThumbnails::kMini) return;
  std::lock_guard const lock(mDocThumbnailsMutex);
  mDocThumbnails[size] = info;
}

bool DBFile::GetRemoteDocThumbnail(DBFileThumbnails::ThumbnailSize size, DBFileThumbnailInfo& info) const {
  std::lock_guard const lock(mDocThumbnailsMutex);
  auto const found = mDocThumbnails.find(size);
  info = found == mDocThumbnails.end() ? DBFileThumbnailInfo() : found->second;
  return !info.url.empty() && !info.path.empty();
}

}  // namespace Velmar
