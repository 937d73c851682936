#include <algorithm>

#include "cloud/CisternAccess.h"
#include "support/Debug.h"

namespace Velmar {

// Page by page; the first error ends it. Folders that the store marks by an empty object are none.
Error Cistern::ForEach(std::string const& prefix, bool recursive, Visitor const& visit) {
  ObjectStore::Page page;
  do {
    std::string const next = page.next;
    page = {};
    {
      Loan store(*this);
      if (store->List(prefix, recursive, next, page) != 0 || (!next.empty() && page.next == next))
        return Fail(store, "GetFileList", prefix, kErrorListingFailed);
    }
    for (ObjectStore::Object const& object : page.objects) {
      if (object.key.ends_with('/') || !object.key.starts_with(prefix)) continue;  // nobody asked for others
      if (Error const error = visit({object.key, object.size, object.changed}); error != 0) return error;
    }
  } while (!page.next.empty());
  return 0;
}

// By a listing, which needs no secret. The object itself comes before those whose names go on.
Error Cistern::FindObject(std::string const& key, Found& found) {
  ObjectStore::Page page;
  Loan store(*this);
  if (store->List(key, true, {}, page) != 0) return Fail(store, "GetFileSize", key, kErrorListingFailed);
  if (page.objects.empty() || page.objects[0].key != key) return kErrorDoesNotExist;
  found = {key, page.objects[0].size, page.objects[0].changed, page.objects[0].etag};
  return 0;
}

Error Cistern::GetFileList(std::vector<UniversalPath>& files, FolderType type, UniversalPath const& folder,
                           bool recursive, bool includeDeleted) {
  std::string key;
  if (Error const error = GetKey(folder, type, key); error != 0) return error;
  std::size_t const root = GetRootFolder(type).size() + 1;
  Visitor const add = [&](Found const& object) {
    UniversalPath const path(unistring::FromUTF8(object.key.substr(root)));
    unistring const extension = path.GetExtension();
    if (type != kDatabaseFolder || extension == u"jkd12" || (includeDeleted && extension == u"delete"))
      files.push_back(path);
    return Error();
  };
  if (!key.ends_with('/')) {  // it may be a file, too
    Found file;
    Error const error = FindObject(key, file);
    if (error == 0) static_cast<void>(add(file));
    if (error != 0 && error != kErrorDoesNotExist) return error;
    key += '/';
  }
  return ForEach(key, recursive, add);
}

Error Cistern::GetFileSize(UniversalPath const& path, FolderType type, std::uint64_t& size, bool) {
  size = 0;
  std::string key;
  Found found;
  Error error = GetKey(path, type, key);
  if (error == 0) error = FindObject(key, found);
  if (error == 0) size = found.size;
  return error;
}

Error Cistern::FileExist(UniversalPath const& path, FolderType type, bool& exists) {
  std::uint64_t size = 0;
  Error const error = GetFileSize(path, type, size, false);
  if (error != 0 && error != kErrorDoesNotExist) return error;
  exists = error == 0;
  return 0;
}

Error Cistern::GetLastModified(UniversalPath const& path, FolderType type, std::uint32_t& seconds) {
  seconds = 0;
  std::string key;
  Found found;
  Error error = GetKey(path, type, key);
  if (error == 0) error = FindObject(key, found);
  if (error != 0) return error == kErrorDoesNotExist ? Error(kErrorStoreFailed) : error;
  // The store's clock may be a little ahead.
  std::int64_t const age = ObjectStore::GetTime() - found.changed;
  seconds = static_cast<std::uint32_t>(std::clamp<std::int64_t>(age, 0, 0xFFFFFFFF));
  return 0;
}

Error Cistern::GetTotalSizeRemote(FolderType type, UniversalPath const& folder, std::int64_t& size) {
  size = 0;
  std::string key;
  if (Error const error = GetFolderKey(folder, type, key); error != 0) return error;
  return ForEach(key, true, [&](Found const& object) {
    size += static_cast<std::int64_t>(object.size);
    return Error();
  });
}

Error Cistern::GetTotalSizeFromRemote(UniversalPath const& folder, std::int64_t& totalSize,
                                      bool includeContainers) {
  totalSize = 0;
  for (FolderType const type : {kDatabaseFolder, kRedoFolder, kContainerFolder}) {
    if (type == kContainerFolder && !includeContainers) continue;
    std::int64_t size = 0;
    if (Error const error = GetTotalSizeRemote(type, folder, size); error != 0) return error;
    totalSize += size;
  }
  return 0;
}

Error Cistern::IsEmpty(bool& empty) {
  for (FolderType const type : {kDatabaseFolder, kContainerFolder, kRedoFolder}) {
    std::vector<UniversalPath> files;
    if (Error const error = GetFileList(files, type, {}, true, false); error != 0) return error;
    empty = files.empty();
    if (!empty) return 0;
  }
  return 0;
}

// --- Removals ----------------------------------------------------------------------------------------------

Error Cistern::RemoveObject(std::string const& key) {
  Loan store(*this);
  if (store->Delete(key) != 0) return Fail(store, "RemoveFile", key, kErrorStoreFailed);
  DebugPrint(65) << "Cistern::RemoveFile() successfully removed file: " << key;
  return 0;
}

Error Cistern::RemoveFile(UniversalPath const& path, FolderType type) {
  std::string key;
  Error const error = GetKey(path, type, key);
  return error == 0 ? RemoveObject(key) : error;
}

Error Cistern::RemoveFilesFromFolder(UniversalPath const& folder, FolderType type, bool recursive) {
  std::vector<UniversalPath> files;
  Error error = GetFileList(files, type, folder, recursive, false);
  for (std::size_t i = 0; i < files.size() && error == 0; ++i) error = RemoveFile(files[i], type);
  return error;
}

Error Cistern::RemoveFolder(UniversalPath const& folder, FolderType type) {
  std::string key;
  if (Error const error = GetFolderKey(folder, type, key); error != 0) return error;
  // What is removed changes the pages that follow: they are all asked for before.
  std::vector<std::string> keys;
  Error error = ForEach(key, true, [&](Found const& object) { return keys.push_back(object.key), Error(); });
  for (std::size_t i = 0; i < keys.size() && error == 0; ++i) error = RemoveObject(keys[i]);
  return error;
}

}  // namespace Velmar
