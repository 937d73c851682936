#pragma once

#include <functional>
#include <memory>

#include "support/DiskCache.h"
#include "support/Error.h"
#include "support/Path.h"
#include "support/QuadChar.h"
#include "support/Unistring.h"

namespace Velmar {

class DBFileUser;

// The settings of an application, which outlive it.
class VELMAR_EXPORT IRegistry {
public:
  virtual ~IRegistry() = default;
  virtual bool Read(unistring const& section, unistring const& key,
                    unistring& text) = 0;  // false: there is none
  virtual void Write(unistring const& section, unistring const& key, unistring const& text) = 0;
};

// Pictures of database files, for lists of files that nobody has open. Equal ones are one file in the cache of files, named
// after their digest; the application's settings tell which file has which. 65535: there is no such cache, or Initialize
// wasn't called. It has no lock of its own.
class VELMAR_EXPORT DBFileThumbnails {
public:
  enum ThumbnailSize : int { kLarge = 1, kSmall = 2, kMini = 3 };

  // Local files are known by their paths from there, if it is given.
  void Initialize(UniversalPath const* base);
  void SetRegistry(IRegistry* registry) noexcept { mRegistry = registry; }  // stays the caller's

  // Takes the picture that an open file has of itself. 10: it has none of that size.
  Error UpdateCache(DBFileUser const& fileUser, ThumbnailSize size, QuadChar& type, unistring& id);
  void ClearCache(DBFileUser const& fileUser, ThumbnailSize size);  // the file is shown without one
  void WriteThumbnailPath(UniversalPath const& file, ThumbnailSize size, unistring const& id);
  Error PutCache(UniversalPath const& file, QuadChar const& type, unistring const& id, ByteBuffer const& data,
                 ThumbnailSize size, DiskCache::Item& item);
  Error GetCache(QuadChar const& type, unistring const& id, DiskCache::Item& item);
  // Where a PNG of it should be; empty when nobody has put one there.
  unistring MakePathForThumbnail(UniversalPath const& file, ThumbnailSize size, unistring& id) const;
  bool GetThumbnailPath(UniversalPath const& file, ThumbnailSize size, unistring& path, unistring& id);
  Error GetCacheItem(UniversalPath const& file, ThumbnailSize size, DiskCache::Item& item);

private:
  unistring MakeKey(UniversalPath const& file, ThumbnailSize size) const;
  bool IsReady() const noexcept { return gSharedCacheManager && !mFolder.empty(); }

  unistring mFolder;
  IRegistry* mRegistry = nullptr;
  std::shared_ptr<UniversalPath const> mBase;
};

VELMAR_EXPORT extern DBFileThumbnails gDBFileThumbnails;

// Where guests find the picture of a file: with the application's web server.
struct VELMAR_EXPORT DBFileThumbnailInfo {
  unistring url;
  unistring path;  // in the cache
};

class VELMAR_EXPORT DocumentThumbnailUrl {
public:
  static unistring Build(unistring const& host, bool secure, int port, unistring const& path);
  // As the application answers for a file's name, a picture's type and its id; empty when it doesn't.
  static unistring GetWebServiceUrl(unistring const& file, QuadChar const& type, unistring const& id);
  using WebServicesCallback =
      std::function<void(unistring const& file, QuadChar const& type, unistring const& id, unistring& url)>;
  static void SetWebServicesCallback(WebServicesCallback callback);
};

}  // namespace Velmar
