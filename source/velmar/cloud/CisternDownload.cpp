#include <algorithm>

#include "cloud/CisternAccess.h"
#include "support/Debug.h"
#include "support/File.h"
#include "support/Random.h"

namespace Velmar {

namespace {

constexpr std::uint64_t kDownloadPart = Cistern::sMaxFileSizeForSinglePart;

// What the store lists may not lead out of the folder.
bool StaysBelow(UniversalPath const& path) {
  auto const climbs = [](unistring const& name) { return name == u"." || name == u".."; };
  if (IsWindowsAbsolutePath(path.GetCommandLineFormat())) return false;
  for (std::uint32_t i = 0; i < path.CountPathElements(); ++i) {
    if (climbs(path.GetPathElement(i))) return false;
  }
  return !climbs(path.GetName());
}

}  // namespace

// Into a file beside the target, which takes its place when all has come.
Error Cistern::Download(UniversalPath const& local, UniversalPath const& remote, std::string const& secret,
                        FolderType type, bool overwrite, UniversalPath const& target, char encryptionType) {
  std::string key;
  ObjectStore::Key customer;
  if (!local.IsValid() || !remote.IsValid()) return kErrorDoesNotExist;
  if (Error const error = GetKey(remote, type, key); error != 0) return error;
  if (Error const error = GetCustomerKey(secret, mUseHTTPS, customer); error != 0) return error;
  if (!overwrite && (local.Exists() || target.Exists())) return kErrorExistsAlready;
  if (Error const error = Directory(local).CreateIfNotExists(); error != 0) return error;

  Loan store(*this);
  ObjectStore::Object object;
  if (store->Head(key, customer, object) != 0)
    return Fail(store, "DownloadFileMultiPart", key, kErrorStoreFailed);
  // Others may fetch the same at the same time, and the file's own name may be as long as names can be.
  UniversalPath aside = local;
  aside.SetName(unistring::FromASCII(UUniqueID::GenerateAsHex(false) + sTempFileExtion));
  File file(aside);
  Error error = file.Create();
  if (error == 0) error = file.Open(File::kPermissionWrite);
  bool const isOpen = error == 0;
  ChunkBufferInfo chunk;
  std::int64_t written = 0;
  for (std::uint64_t at = 0; at < object.size && error == 0; at += kDownloadPart) {
    std::uint64_t const last = std::min(at + kDownloadPart, object.size) - 1;
    std::uint64_t arrived = 0;
    std::string part;  // only of what must be encrypted again
    Error const sent = store->Get(key, {at, last}, object.etag, customer, [&](std::string_view bytes) {
      arrived += bytes.size();
      std::uint32_t count = 0;
      if (customer)
        part += bytes;
      else
        error = file.Write(bytes.data(), static_cast<std::uint32_t>(bytes.size()), written, count);
      written += count;
      return error == 0;
    });
    if (error == 0 && (sent != 0 || arrived != last + 1 - at))
      error = Fail(store, "DownloadFileMultiPart", key, kErrorStoreFailed);
    chunk.isLast = last + 1 == object.size;
    if (error == 0 && customer)
      error = EncryptDataAndSaveToFileByChunk(std::move(part), file, secret, encryptionType, written, written,
                                              &chunk);
  }
  if (isOpen && error != 0) {
    DebugPrint(65) << "Cistern::DownloadFileMultiPart() failed to download file " << key
                   << ", error = " << error.GetCode();
    error = kErrorDoesNotExist;  // whatever it was
  }
  if (error == 0) error = file.Flush(true);
  // Others who fetch the same replace it, and would find it in use.
  if (error == 0) error = file.Open(File::kPermissionRead);
  if (error == 0 && !overwrite && target.Exists()) error = kErrorExistsAlready;  // somebody's own meanwhile
  File former(target);  // whoever works with that would go on in a file without a name
  if (error == 0 && former.Exists()) error = former.Open(File::kPermissionRead);
  if (error == 0) error = file.Rename(target);
  if (error == 0) return file.Flush(true);  // with its name
  static_cast<void>(file.Delete());         // the error says why
  return error;
}

Error Cistern::DownloadFileMultiPart(UniversalPath const& local, UniversalPath const& remote,
                                     std::string const& secret, FolderType type, bool overwrite,
                                     unistring const& newName, bool deleteFirst, char encryptionType) {
  std::string const used = type == kContainerFolder ? secret : std::string();
  UniversalPath target = local;
  if (!newName.empty() && used.empty()) target.SetName(newName);  // encrypted containers keep theirs
  Error const error = Download(local, remote, used, type, overwrite, target, encryptionType);
  if (error == 0 && deleteFirst && !(target == local))
    static_cast<void>(local.Delete());  // it may never have been
  return error;
}

Error Cistern::DownloadDatabaseFile(UniversalPath const& local, UniversalPath const& remote, bool overwrite) {
  return Download(local, remote, {}, kDatabaseFolder, overwrite, local, 0);
}

Error Cistern::DownloadFilePart(UniversalPath const& local, UniversalPath const& remote, FolderType type,
                                std::uint64_t offset, std::uint32_t length, std::uint64_t& objectSize,
                                std::string const& secret, std::string& data, char) {
  std::string key;
  ObjectStore::Key customer;
  if (!local.IsValid() || !remote.IsValid()) return kErrorDoesNotExist;
  if (Error const error = GetKey(remote, type, key); error != 0) return error;
  if (type == kContainerFolder) {
    if (Error const error = GetCustomerKey(secret, mUseHTTPS, customer); error != 0) return error;
  }
  if (Error const error = Directory(local).CreateIfNotExists(); error != 0) return error;
  Loan store(*this);
  ObjectStore::Object object;
  if (store->Head(key, customer, object) != 0) return Fail(store, "DownloadFilePart", key, kErrorStoreFailed);
  objectSize = object.size;
  if (offset > objectSize) return kErrorBadReply;
  std::uint64_t const wanted = std::min<std::uint64_t>(objectSize - offset, length);
  data.clear();
  if (wanted == 0) return 0;
  Error const error = store->Get(key, {offset, offset + wanted - 1}, object.etag, customer,
                                 [&](std::string_view bytes) { return data += bytes, true; });
  return error == 0 && data.size() == wanted ? Error()
                                             : Fail(store, "DownloadFilePart", key, kErrorStoreFailed);
}

Error Cistern::DownloadFilesFromFolder(Directory const& localFolder, UniversalPath const& remoteFolder,
                                       bool overwrite, FolderType type, bool recursive, bool skipDeleted) {
  std::vector<UniversalPath> files;
  if (Error const error = GetFileList(files, type, remoteFolder, recursive, false); error != 0) return error;
  for (UniversalPath const& remote : files) {
    TagInfo tags;
    if (!StaysBelow(remote)) return kErrorInvalidName;
    if (skipDeleted) {
      if (Error const error = GetTagFromRemote(remote, tags, type, 0); error != 0) return error;
      if (tags.contains(sDeleteSCNKeyName)) continue;
    }
    UniversalPath local = localFolder.GetPath();
    for (std::uint32_t i = 0; i < remote.CountPathElements(); ++i) local.SetToChild(remote.GetPathElement(i));
    local.SetName(remote.GetName());
    if (Error const error = Download(local, remote, {}, type, overwrite, local, 2); error != 0) return error;
  }
  return 0;
}

}  // namespace Velmar
