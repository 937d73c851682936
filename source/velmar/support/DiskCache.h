#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "support/ByteBuffer.h"
#include "support/Error.h"
#include "support/Path.h"
#include "support/RefCounted.h"
#include "support/Unistring.h"

namespace Velmar {

class File;

// Where a cache keeps an object.
enum CacheItemPersistence : int {
  kCacheInMemory = 0,  // alone: plain copies of what is encrypted must never reach the disk
  kCacheOnDisk = 2,    // until others need the room
  kCacheKept = 3,      // on the disk, until it is removed
};

// One object, for as long as somebody has it, whatever becomes of the cache or of its file. Can exist without a cache.
// Nobody changes it, so all threads may read it, each in a buffer of its own.
class VELMAR_EXPORT CacheItem : public RefCountedObj {
public:
  CacheItem(unistring const& folder, unistring const& path, unistring const& name, ByteBuffer const& data,
            bool isDecrypted = false)
      : mFolder(folder), mPath(path), mName(name), mBytes(data), mIsDecrypted(isDecrypted) {}
  CacheItem(unistring const& folder, unistring const& path, unistring const& name, std::shared_ptr<File> file)
      : mFolder(folder), mPath(path), mName(name), mFile(std::move(file)) {}

  unistring const& GetFolder() const noexcept { return mFolder; }
  unistring const& GetPath() const noexcept { return mPath; }
  unistring const& GetName() const noexcept { return mName; }
  bool IsDecrypted() const noexcept { return mIsDecrypted; }
  bool IsFile() const noexcept { return static_cast<bool>(mFile); }  // it takes no memory
  ByteBuffer GetData() const;
  bool IsOutdated() const;  // its file has gone, or another one has taken its place

private:
  unistring const mFolder;
  unistring const mPath;
  unistring const mName;
  ByteBuffer const mBytes;
  std::shared_ptr<File> const mFile;
  bool const mIsDecrypted = false;
};

// What is needed again: files of hosts, thumbnails, and files that containers have outside of their database. An object
// is a file, given by a folder, a path below it and a name; for those in memory alone any texts will do. Any thread.
class VELMAR_EXPORT DiskCache {
public:
  using Item = RefCountedObjPtr<CacheItem>;

  DiskCache(std::uint64_t mostInMemory, std::uint64_t mostOnDisk)
      : mMostInMemory(mostInMemory), mMostOnDisk(mostOnDisk) {}

  // Takes the place of an object of the same name in one step. Missing folders are made. Nothing large is copied.
  Error AddObject(unistring const& folder, unistring const& path, unistring const& name,
                  ByteBuffer const& data, CacheItemPersistence persistence, Item* item = nullptr,
                  bool isDecrypted = false);
  // From memory, else from the disk. 824: there is none, or the digest is that of another content.
  Error GetObject(unistring const& folder, unistring const& path, unistring const& name,
                  unistring const& digest, Item& item);
  // Null when it wasn't used lately.
  Item GetObjectFromMemory(unistring const& folder, unistring const& path, unistring const& name);
  Error RemoveObject(unistring const& folder, unistring const& path, unistring const& name);
  // What lies below a folder; those that are kept only when `all` go.
  void ClearCacheForPath(unistring const& folder, bool all);

  // Of the file itself; 20405: there is none. 824: its MD5, in hexadecimal digits, is another.
  static Error CheckObjectFileData(unistring const& folder, unistring const& path, unistring const& name,
                                   unistring const& digest);
  static Error GetObjectFileSize(unistring const& folder, unistring const& path, unistring const& name,
                                 std::uint64_t& size);
  // 826 for what doesn't begin at the root, or leaves the folder.
  static Error ValidateAndConcatenatePaths(unistring const& folder, unistring const& path,
                                           unistring const& name, UniversalPath& whole);

private:
  // What was used last stands first.
  template <class T>
  class Recent {
  public:
    T* Find(std::string const& key);
    void Put(std::string const& key, T value, std::uint64_t size);
    void Remove(std::string const& key);
    template <class Call>
    void RemoveBelow(std::string const& folder, Call&& call);
    std::string const& GetLast() const { return mEntries.back().key; }
    std::uint64_t GetSize() const noexcept { return mSize; }

  private:
    struct Entry {
      std::string key;
      T value;
      std::uint64_t size;
    };
    std::list<Entry> mEntries;
    std::map<std::string, typename std::list<Entry>::iterator> mPlaces;
    std::uint64_t mSize = 0;
  };
  struct Nothing {};
  Item FindInMemory(std::string const& key);
  void Forget(std::string const& key);
  void KeepOpen(std::string const& key, Item item);

  std::uint64_t const mMostInMemory;
  std::uint64_t const mMostOnDisk;
  std::mutex mMutex;
  Recent<Item> mInMemory;
  Recent<Item> mOpen;       // files
  Recent<Nothing> mOnDisk;  // that may be dropped
};

// The cache that all files share, and its folder. The engine makes both when it starts.
VELMAR_EXPORT extern DiskCache* gSharedCacheManager;
VELMAR_EXPORT extern unistring gSharedCachePath;

}  // namespace Velmar
