#include "support/DiskCache.h"

#include <algorithm>
#include <optional>

#include "support/Digest.h"
#include "support/Directory.h"
#include "support/File.h"
#include "support/FileBelow.h"
#include "support/Random.h"
#include "support/Streams.h"

namespace Velmar {

DiskCache* gSharedCacheManager = nullptr;
unistring gSharedCachePath;

namespace {

constexpr std::uint64_t kMostOpen = 64;
constexpr std::uint32_t kWindow = 64 << 10;  // each buffer has a larger one of its own

std::string MakeKey(unistring const& folder, unistring const& path, unistring const& name) {
  std::string key;
  for (unistring const* part : {&folder, &path, &name}) {
    if (!key.empty() && key.back() != '/' && !part->empty()) key += '/';
    key += part->ToUTF8();
    std::replace(key.begin(), key.end(), '\\', '/');
  }
  return key;
}

// 824 when it is another one.
Error CheckDigest(ByteBuffer const& data, unistring const& digest) {
  CRC expected;
  CRCContext found;
  if (!expected.SetFromBase16String(digest)) return kErrorDamaged;
  if (Error const error = found.Update(data); error != 0) return error;
  return found.Get() == expected ? 0 : kErrorDamaged;
}

// Beside its place first, so that nobody ever finds half a file.
Error WriteAside(UniversalPath const& path, ByteBuffer const& data, std::optional<File>& written) {
  if (Error const error = Directory(path).CreateIfNotExists(); error != 0) return error;
  UniversalPath aside = path;
  aside.SetName(unistring::FromASCII(UUniqueID::GenerateAsHex(false)));
  File& file = written.emplace(aside);
  Error error = file.Create();
  if (error != 0) return error;
  error = file.Open(File::kPermissionWrite);
  std::int64_t at = 0;
  if (error == 0) {
    error = data.ForEachPart([&](unsigned char const* bytes, std::uint32_t size) {
      std::uint32_t count = 0;
      return file.Write(bytes, size, std::exchange(at, at + size), count);
    });
  }
  if (error != 0) static_cast<void>(file.Delete());
  return error;
}

void DeleteFile(std::string const& path) {
  static_cast<void>(UniversalPath(unistring::FromUTF8(path)).Delete());  // it may be gone already
}

}  // namespace

ByteBuffer CacheItem::GetData() const {
  ByteBuffer data = mBytes;
  // It can't fail at its begin.
  if (mFile) static_cast<void>(data.Reset(new FileBackedIStream(mFile, kWindow)));
  return data;
}

bool CacheItem::IsOutdated() const {
  return mFile && mFile->GetFileIdentifier() != File(mFile->GetPath()).GetFileIdentifier();
}

// --- What was used last ------------------------------------------------------------------------------------

template <class T>
T* DiskCache::Recent<T>::Find(std::string const& key) {
  auto const place = mPlaces.find(key);
  if (place == mPlaces.end()) return nullptr;
  mEntries.splice(mEntries.begin(), mEntries, place->second);
  return &place->second->value;
}

template <class T>
void DiskCache::Recent<T>::Put(std::string const& key, T value, std::uint64_t size) {
  Remove(key);
  mEntries.push_front({key, std::move(value), size});
  mPlaces[key] = mEntries.begin();
  mSize += size;
}

template <class T>
void DiskCache::Recent<T>::Remove(std::string const& key) {
  auto const place = mPlaces.find(key);
  if (place == mPlaces.end()) return;
  auto const entry = place->second;
  mSize -= entry->size;
  mPlaces.erase(place);
  mEntries.erase(entry);  // the key may be its own
}

template <class T>
template <class Call>
void DiskCache::Recent<T>::RemoveBelow(std::string const& folder, Call&& call) {
  for (auto place = mPlaces.lower_bound(folder);
       place != mPlaces.end() && place->first.starts_with(folder);) {
    auto const entry = place->second;
    call(entry->key);
    mSize -= entry->size;
    place = mPlaces.erase(place);
    mEntries.erase(entry);
  }
}

// --- The cache ---------------------------------------------------------------------------------------------

Error DiskCache::AddObject(unistring const& folder, unistring const& path, unistring const& name,
                           ByteBuffer const& data, CacheItemPersistence persistence, Item* item,
                           bool isDecrypted) {
  std::string const key = MakeKey(folder, path, name);
  Item made;
  UniversalPath whole;
  std::optional<File> written;
  if (persistence == kCacheInMemory) {
    ByteBuffer bytes = data;
    if (Error const error = bytes.LoadFromStream(); error != 0) return error;
    made = new CacheItem(folder, path, name, bytes, isDecrypted);
  } else {
    Error error = ValidateAndConcatenatePaths(folder, path, name, whole);
    if (error == 0) error = WriteAside(whole, data, written);
    if (error != 0) return error;
  }

  // Files come to their places and go from there under the mutex: what is new is not taken for what it replaces.
  std::lock_guard const lock(mMutex);
  if (persistence != kCacheInMemory) {
    std::shared_ptr<File> file;
    Error error = written->Rename(whole);
    if (error != 0) {
      static_cast<void>(written->Delete());
      return error;
    }
    if (error = OpenFileBelow(folder, path, name, file); error != 0) return error;
    made = new CacheItem(folder, path, name, std::move(file));
  }
  if (item) *item = made;
  Forget(key);
  if (persistence == kCacheInMemory) {
    mInMemory.Put(key, std::move(made), data.GetSize());
    while (mInMemory.GetSize() > mMostInMemory) mInMemory.Remove(mInMemory.GetLast());
    return 0;
  }
  KeepOpen(key, std::move(made));
  if (persistence == kCacheOnDisk) mOnDisk.Put(key, {}, data.GetSize());
  while (mOnDisk.GetSize() > mMostOnDisk) {
    std::string const last = mOnDisk.GetLast();
    Forget(last);
    DeleteFile(last);
  }
  return 0;
}

void DiskCache::Forget(std::string const& key) {
  mInMemory.Remove(key);
  mOpen.Remove(key);
  mOnDisk.Remove(key);
}

void DiskCache::KeepOpen(std::string const& key, Item item) {
  mOpen.Put(key, std::move(item), 1);
  if (mOpen.GetSize() > kMostOpen) mOpen.Remove(mOpen.GetLast());
}

Error DiskCache::GetObject(unistring const& folder, unistring const& path, unistring const& name,
                           unistring const& digest, Item& item) {
  std::string const key = MakeKey(folder, path, name);
  {
    std::lock_guard const lock(mMutex);
    item = FindInMemory(key);
    if (!item || item->IsOutdated()) {
      item.reset();
      std::shared_ptr<File> file;
      if (OpenFileBelow(folder, path, name, file) != 0) return kErrorDamaged;
      item = new CacheItem(folder, path, name, std::move(file));
      KeepOpen(key, item);
    }
  }
  if (digest.empty() || CheckDigest(item->GetData(), digest) == 0) return 0;
  item.reset();
  return kErrorDamaged;
}

DiskCache::Item DiskCache::GetObjectFromMemory(unistring const& folder, unistring const& path,
                                               unistring const& name) {
  std::lock_guard const lock(mMutex);
  return FindInMemory(MakeKey(folder, path, name));
}

DiskCache::Item DiskCache::FindInMemory(std::string const& key) {
  mOnDisk.Find(key);  // it was used
  Item const* item = mInMemory.Find(key);
  if (!item) item = mOpen.Find(key);
  return item ? *item : Item();
}

Error DiskCache::RemoveObject(unistring const& folder, unistring const& path, unistring const& name) {
  std::string const key = MakeKey(folder, path, name);
  std::lock_guard const lock(mMutex);
  bool const isInMemory = mInMemory.Find(key) != nullptr;
  Forget(key);
  if (isInMemory) return 0;
  UniversalPath whole;
  Error const error = ValidateAndConcatenatePaths(folder, path, name, whole);
  return error != 0 ? error : whole.Delete();
}

void DiskCache::ClearCacheForPath(unistring const& folder, bool all) {
  std::string key = MakeKey(folder, {}, {});
  if (key.empty()) return;
  if (key.back() != '/') key += '/';
  std::lock_guard const lock(mMutex);
  mInMemory.RemoveBelow(key, [](std::string const&) {});
  mOpen.RemoveBelow(key, [](std::string const&) {});
  mOnDisk.RemoveBelow(key, DeleteFile);
  if (all && key[0] == '/')
    static_cast<void>(Directory(UniversalPath(unistring::FromUTF8(key))).DeleteAll());  // there may be none
}

Error DiskCache::CheckObjectFileData(unistring const& folder, unistring const& path, unistring const& name,
                                     unistring const& digest) {
  std::shared_ptr<File> file;
  if (Error const error = OpenFileBelow(folder, path, name, file); error != 0) return error;
  return CheckDigest(CacheItem(folder, path, name, std::move(file)).GetData(), digest);
}

Error DiskCache::GetObjectFileSize(unistring const& folder, unistring const& path, unistring const& name,
                                   std::uint64_t& size) {
  std::shared_ptr<File> file;
  std::int64_t bytes = 0;
  Error error = OpenFileBelow(folder, path, name, file);
  if (error == 0) error = file->GetFileSize(bytes);
  size = static_cast<std::uint64_t>(bytes);
  return error;
}

Error DiskCache::ValidateAndConcatenatePaths(unistring const& folder, unistring const& path,
                                             unistring const& name, UniversalPath& whole) {
  UniversalPath const base(unistring::FromUTF8(MakeKey(folder, u"/", {})));
  UniversalPath const joined(unistring::FromUTF8(MakeKey(folder, path, name)));
  if (!joined.IsAbsolute() || joined.GetName() == u".." || joined.GetName() == u".") return kErrorBadPath;
  for (std::uint32_t i = base.CountPathElements(); i < joined.CountPathElements(); ++i) {
    if (joined.GetPathElement(i) == u"..") return kErrorBadPath;
  }
  whole = joined;
  return 0;
}

}  // namespace Velmar
