#include <algorithm>
#include <future>

#include "cloud/CisternAccess.h"
#include "support/Debug.h"
#include "support/Digest.h"
#include "support/File.h"
#include "support/FileVersion.h"
#include "support/SignalBlock.h"
#include "vaultine/storage/HBFileHeader.h"

namespace Velmar {

namespace {

constexpr std::uint64_t kUploadPart = Cistern::sMaxFileSizeForSinglePart;

std::string HexOf(CRC const& digest) { return digest.ConvertToBase16String().ToUTF8(); }

// Of a file as it lies here, and none where it doesn't.
std::string DigestOf(UniversalPath const& path) {
  auto const file = std::make_shared<File>(path);
  ByteBuffer content;
  CRCContext digest;
  Error error = file->Open(File::kPermissionRead);
  if (error == 0) error = content.Reset(new FileBackedIStream(file, ByteBuffer::kUsualWindow));
  if (error == 0) error = digest.Update(content);
  return error == 0 ? HexOf(digest.Get()) : std::string();
}

}  // namespace

Error Cistern::UploadFileMultiPartBase(UniversalPath const& source, UniversalPath const& target,
                                       ByteBuffer const* buffer, std::string const& digest,
                                       std::string const& secret, std::string& rawMD5,
                                       std::string& clearTextMD5, FolderType type,
                                       std::string const& contentType, char encryptionType) {
  std::string key;
  ObjectStore::Key customer;
  if (Error const error = GetKey(target, type, key); error != 0) return error;
  if (Error const error = GetCustomerKey(secret, mUseHTTPS, customer); error != 0) return error;
  if (type == kContainerFolder) {
    bool exists = false;
    if (Error const error = FileExist(target, type, exists); error != 0) return error;
    if (exists) return kErrorExistsAlready;
  }
  File file(source);
  std::int64_t fileSize = 0;
  if (!buffer) {
    Error error = file.Open(File::kPermissionRead);
    if (error == 0) error = file.GetFileSize(fileSize);
    if (error == 0 && type == kDatabaseFolder && HBFileHeader::LacksPages(file, false)) error = kErrorRetry;
    if (error != 0) return error;
  }
  std::uint64_t const size = buffer ? buffer->GetSize() : static_cast<std::uint64_t>(fileSize);
  std::uint64_t const version = buffer ? 0 : GetFileVersion(source);

  Loan store(*this);
  ObjectStore::Upload upload;
  if (store->Begin(key, contentType.empty() ? "binary/octet-stream" : contentType, customer, upload) != 0)
    return Fail(store, "UploadFileMultiPart", key, kErrorStoreFailed);
  bool const isContainer = type == kContainerFolder, isEncrypted = !buffer && customer && size != 0;
  CRCContext raw, clear;
  ChunkBufferInfo chunk;
  std::string part, stored;
  std::uint64_t at = 0;
  do {  // an empty object has a part, too
    part.resize(static_cast<std::size_t>(std::min(size - at, kUploadPart)));
    std::uint32_t count = static_cast<std::uint32_t>(part.size());
    Error error;
    if (buffer)
      error = buffer->Get(at, part.size(), part.data());
    else if (!part.empty())
      error = file.Read(part.data(), count, static_cast<std::int64_t>(at), count);
    if (error == 0 && count != part.size()) error = kErrorBadReply;  // somebody has cut the file
    if (error != 0) return error;
    if (isContainer && isEncrypted && digest.empty()) stored = part;
    at += part.size();
    chunk.isLast = at == size;
    if (isEncrypted) error = EncryptDecryptContainerDataByChunk(part, secret, encryptionType, false, &chunk);
    if (error != 0) return error;
    std::future<void> digests;  // they take as long as the way to the store
    if (isContainer) {
      SignalBlock const signals;
      digests = std::async([&] {
        raw.Update(stored.data(), stored.size());
        clear.Update(part.data(), part.size());
      });
    }
    Error const sent = store->Send(upload, part);
    if (isContainer) digests.get();
    if (sent != 0) return Fail(store, "UploadFileMultiPart", key, kErrorStoreFailed);
  } while (at < size);
  if (!buffer && GetFileVersion(source) != version) return kErrorRetry;  // it would have parts of both
  if (store->Finish(upload) != 0) return Fail(store, "UploadFileMultiPart", key, kErrorStoreFailed);
  DebugPrint(65) << "Cistern::UploadFileMultiPart() Successfully uploaded file to Cistern " << key;
  if (isContainer) {
    clearTextMD5 = HexOf(clear.Get());
    rawMD5 = !digest.empty()      ? digest
             : isEncrypted        ? HexOf(raw.Get())
             : buffer && customer ? DigestOf(source)
                                  : clearTextMD5;
  }
  return 0;
}

Error Cistern::UploadFileMultiPart(UniversalPath const& source, UniversalPath const& target,
                                   std::string const& secret, FolderType type, std::string const& contentType,
                                   char encryptionType) {
  std::string raw, clear;
  return UploadFileMultiPartBase(source, target, nullptr, {}, secret, raw, clear, type, contentType,
                                 encryptionType);
}

Error Cistern::UploadFileMultiPartWithRawDataBuffer(UniversalPath const& source, UniversalPath const& target,
                                                    ByteBuffer const* buffer, std::string const& digest,
                                                    std::string const& secret, std::string& clearTextMD5,
                                                    FolderType type, std::string const& contentType,
                                                    char encryptionType) {
  std::string raw;
  return UploadFileMultiPartBase(source, target, buffer, digest, secret, raw, clearTextMD5, type, contentType,
                                 encryptionType);
}

Error Cistern::UploadFileList(std::vector<UniversalPath> const& files, UniversalPath const& base,
                              FolderType type) {
  UniversalPath const here = GetWorkingFolder();
  UniversalPath root = base;
  root.SetAbsoluteFrom(here);
  for (UniversalPath const& file : files) {
    UniversalPath target = file;
    if (base.IsValid()) {  // without one they keep their whole paths
      target.SetAbsoluteFrom(here);
      target.SetRelativeTo(root);
    }
    if (Error const error = UploadFileMultiPart(file, target, {}, type, {}, 0); error != 0) return error;
  }
  return 0;
}

Error Cistern::UploadFolder(UniversalPath const& folder, UniversalPath const& base, FolderType type) {
  std::vector<UniversalPath> files;
  Error const error = Directory(folder).ProcessFiles(BuildUniversalPathListFunctor(files));
  return error == 0 ? UploadFileList(files, base, type) : error;
}

Error Cistern::SyncToCloud(Directory const& folder, void (*)(float)) {
  std::vector<UniversalPath> databases, containers;
  Directory containerFolder = folder;
  containerFolder.SetToChild(unistring::FromASCII(sRCFolder));
  Error error = folder.ProcessFiles(BuildPathListExtensionFunctor(databases, u"jkd12"), 1);
  if (error == 0 && containerFolder.Exists())
    error = containerFolder.ProcessFiles(BuildUniversalPathListFunctor(containers));
  std::vector<std::uint64_t> versions;
  for (UniversalPath const& file : containers) versions.push_back(GetFileVersion(file));
  if (error == 0) error = UploadFileList(databases, folder.GetPath(), kDatabaseFolder);
  if (error == 0) error = UploadFileList(containers, folder.GetPath(), kDatabaseFolder);
  // Only what has been sent; what came meanwhile keeps its folder.
  for (std::size_t i = 0; i < containers.size() && error == 0; ++i) {
    if (GetFileVersion(containers[i]) != versions[i]) continue;  // nor has the store what was changed since
    error = containers[i].Delete();
    for (Directory empty(containers[i]);
         error == 0 && empty.GetPath().CountPathElements() > folder.GetPath().CountPathElements() &&
         empty.Delete() == 0;)
      empty.SetToParent();
  }
  return error;
}

}  // namespace Velmar
