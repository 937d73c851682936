// Where a value's data lie, and how many they are.

#include <algorithm>
#include <cstring>

#include "DBBinaryData.h"
#include "DBResource.h"
#include "support/CipherStreams.h"
#include "support/Debug.h"
#include "support/File.h"
#include "support/WholeFile.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

// --- Types and sizes ---------------------------------------------------------------------------------------

QuadChar DBBinaryData::GetMasterType() {
  if (std::string const named = ReadStart(QuadChar::kType_MAIN, 4); !named.empty()) {
    char text[5] = {};
    std::memcpy(text, named.data(), 4);
    if (QuadChar const type(text); !(type == QuadChar())) return type;
  }
  QuadChar candidate;
  for (DataStream const& stream : mStreams) {
    int const priority = stream.type.GetPriority();
    if (priority == 0) return stream.type;
    if (priority > 0 && candidate.GetPriority() > priority) candidate = stream.type;
  }
  return candidate;
}

QuadChar DBBinaryData::GetViewableType() {
  QuadChar const type = GetMasterType();
  return type.IsImageType() && !type.IsNativelySupportedImageOrPDF() ? QuadChar(QuadChar::kType_JPEG) : type;
}

std::uint32_t DBBinaryData::GetMasterSize(bool uncompressed) {
  QuadChar const type = GetMasterType();
  if (uncompressed && type == QuadChar::kType_ZLIB) return GetUncompressedSize(GetIndex(type));
  if (DBContainerFile file; GetExternalFile(type, file)) return file.size;
  return GetSize(GetIndex(type));
}

// It stands at the end of packed data.
std::uint32_t DBBinaryData::GetUncompressedSize(std::int32_t index) {
  ByteBuffer* data = nullptr;
  unsigned char size[4];
  if (GetData(index, data) != 0 || data->GetSize() < 5 || data->Get(data->GetSize() - 4, 4, size) != 0)
    return 0;
  return static_cast<std::uint32_t>(size[0]) | static_cast<std::uint32_t>(size[1]) << 8 |
         static_cast<std::uint32_t>(size[2]) << 16 | static_cast<std::uint32_t>(size[3]) << 24;
}

std::uint32_t DBBinaryData::GetRemotableSize(std::uint32_t unit) {
  bool const isOutside = GetIndex(QuadChar::kType_REMO) >= 0;
  std::uint32_t sum = 0;
  for (DataStream const& stream : mStreams) {
    if (!stream.type.IsRemotableType()) continue;
    DBContainerFile file;
    if (!isOutside) {
      file.size = stream.GetSize();
    } else if (!GetExternalFile(stream.type, file)) {
      continue;
    }
    sum += unit == 0 ? file.size : (file.size / unit + (file.size % unit != 0)) * unit;
  }
  return sum;
}

void DBBinaryData::GetTotalSize(std::int64_t& embedded, std::int64_t& external, std::int16_t& externalFiles) {
  constexpr std::int64_t kEntry = 8;  // of the table of streams
  bool const isOutside = GetIndex(QuadChar::kType_REMO) >= 0;
  embedded = external = externalFiles = 0;
  for (DataStream const& stream : mStreams) {
    if (stream.type.IsRemoteType()) continue;
    DBContainerFile file;
    if (!stream.type.IsRemotableType() || (!isOutside && !IsStreamBacked(stream.type))) {
      embedded += stream.GetSize() + kEntry;
    } else if (!IsStreamBacked(stream.type)) {
      external += stream.GetSize();
      ++externalFiles;
    } else if (GetExternalFile(stream.type, file)) {
      external += file.size;
      ++externalFiles;
    }
  }
}

unistring DBBinaryData::GetStorageType() {
  constexpr std::uint64_t kTexts[] = {0, 1297, 1296, 1295};
  return GetMessageText(kTexts[GetRCType()]);
}

bool DBBinaryData::IsExportable() {
  QuadChar const type = GetMasterType();
  if (!type.IsExportableType() || VerifyRemoteContainer(false) != 0) return false;
  return type.IsImageType() || type.IsInteractiveType() || type.IsFileType() ||
         type == QuadChar::kType_METO || GetCount() == 1 ||
         (GetCount() == 2 && GetIndex(QuadChar::kType_FNAM) >= 0);
}

// --- Outside of the database -------------------------------------------------------------------------------

bool DBBinaryData::GetPlace(DBContainerPlace& place) {
  ByteBuffer* remo = nullptr;
  if (GetData(GetIndex(QuadChar::kType_REMO), remo) != 0 || remo->GetSize() == 0) return false;
  place = DBContainerPlace::Read(*remo);
  return true;
}

DBBinaryData::RCType DBBinaryData::GetRCType() {
  DBContainerPlace place;
  return !GetPlace(place) ? kEmbedded : place.IsSecure() ? kSecureStorage : kOpenStorage;
}

bool DBBinaryData::IsDataRemotable() const noexcept {
  for (QuadChar const type :
       {QuadChar::kType_XMLO, QuadChar::kType_XMLO2, QuadChar::kType_snd, QuadChar::kType_EMBO}) {
    if (GetIndex(type) >= 0) return false;
  }
  return true;
}

bool DBBinaryData::IsStreamBacked(QuadChar const& type) const noexcept {
  QuadChar const remote = type.GetRemoteQuad();
  return !(remote == QuadChar()) && GetIndex(remote) >= 0;
}

bool DBBinaryData::GetExternalFile(QuadChar const& type, DBContainerFile& file) {
  ByteBuffer* reference = nullptr;
  return IsStreamBacked(type) && GetData(GetIndex(type.GetRemoteQuad()), reference) == 0 &&
         DBContainerFile::Read(*reference, file);
}

// Where the data of one stream lie: base folder, folder below it and name. False with the reason. Without a base there
// is still a folder.
bool DBBinaryData::FindFileOutside(QuadChar const& type, unistring& base, unistring& folder, unistring& name,
                                   DBContainerFile& file, Error& error) {
  DBContainerPlace place;
  error = kErrorDoesNotExist;
  if (!GetPlace(place)) return false;
  error = kErrorMissing;
  if (!GetExternalFile(type, file)) return false;
  unistring unused;
  place.GetRelativeFolder(folder, unused);
  name.clear();
  if (place.IsSecure() && mStored)
    DBContainerPlace::GenerateSecureName(mStored->GetCRC(), type, folder, name);
  name += file.name;
  error = mStored ? mStored->GetBaseFolder(place.baseFolder, base) : Error(kErrorBadPath);
  return error == 0;
}

unistring DBBinaryData::GetRemoteFilepath(QuadChar const& type, bool absolute) {
  unistring base;
  unistring folder;
  unistring name;
  DBContainerFile file;
  Error error;
  FindFileOutside(type, base, folder, name, file, error);
  if (name.empty()) return {};
  std::replace(folder.begin(), folder.end(), u'\\', u'/');
  return absolute ? base + folder + name : folder + name;
}

Error DBBinaryData::GetRemoteContainerFile(UniversalPath& path, DiskCache::Item& item) {
  unistring base;
  unistring folder;
  unistring name;
  DBContainerFile file;
  Error error;
  if (!FindFileOutside(GetMasterType(), base, folder, name, file, error)) return error;
  if (error = DiskCache::ValidateAndConcatenatePaths(base, folder, name, path); error != 0) return error;
  return gSharedCacheManager ? gSharedCacheManager->GetObject(base, folder, name, {}, item)
                             : Error(kErrorNotAvailable);
}

Error DBBinaryData::GetFileForStreaming(DBBinaryFileInfo& file, DiskCache::Item& item, RCType& kind) {
  kind = kNoStorage;
  file.extension = GetExtensionForStream(GetMasterType());
  DBContainerPlace place;
  if (!GetPlace(place)) {
    kind = kEmbedded;
    return 0;
  }
  if (Error const error = GetRemoteContainerFile(file.path, item); error != 0) return error;
  kind = place.IsSecure() ? kSecureStorage : kOpenStorage;
  file.encryptionType = place.encryptionType;
  return place.IsSecure() ? GetEncryptionKey(file.key) : Error();
}

Error DBBinaryData::GetAllStreamingFilesInfo(std::map<UniversalPath, DBBinaryFileInfo>& files, RCType& kind) {
  files.clear();
  kind = GetRCType();
  DBContainerPlace place;
  if (!GetPlace(place)) return 0;
  std::string key;
  if (place.IsSecure()) static_cast<void>(GetEncryptionKey(key));  // files without a key are listed, too
  for (std::int32_t i = 0; i < GetCount(); ++i) {
    unistring base;
    unistring folder;
    unistring name;
    DBContainerFile file;
    UniversalPath path;
    Error error;
    if (FindFileOutside(GetType(i), base, folder, name, file, error) &&
        DiskCache::ValidateAndConcatenatePaths(base, folder, name, path) == 0)
      files[path] = {path, key, place.encryptionType, GetExtensionForStream(GetType(i))};
  }
  return 0;
}

Error DBBinaryData::VerifyRemoteContainer(bool checkData, Error* warning) {
  if (warning) *warning = 0;
  DBContainerPlace place;
  if (mSourceFile == 0 || !GetPlace(place)) {
    constexpr int kFree = 4;
    if (warning) *warning = mSourceFile == 0 ? kFree : kErrorNotPossible;
    return 0;
  }
  if (Error error; mStored && mStored->VerifyAtHost(checkData, error)) return error;
  for (std::int32_t i = 0; i < GetCount(); ++i) {
    if (!GetType(i).IsRemoteType()) continue;
    unistring base;
    unistring folder;
    unistring name;
    DBContainerFile file;
    Error error;
    if (!FindFileOutside(GetType(i).GetEmbeddedQuad(), base, folder, name, file, error)) return error;
    if (mStored->IsInCistern()) {
      auto const verify = GetRCVerifyContainerFileOnCisternCall();
      UniversalPath path;
      bool isSame = true;
      error = DiskCache::ValidateAndConcatenatePaths(base, folder, name, path);
      if (error == 0) error = verify ? verify(path, file.digest.ConvertToBase16String(), isSame) : Error(-1);
      if (error == 0 && !isSame) error = kErrorDamaged;
      if (error != 0) return error;
      continue;
    }
    if (checkData) {
      error = DiskCache::CheckObjectFileData(base, folder, name, file.digest.ConvertToBase16String());
      if (error != 0) return error;
      continue;
    }
    std::uint64_t size = 0;
    if (error = DiskCache::GetObjectFileSize(base, folder, name, size); error != 0) return error;
    std::uint64_t const expected = place.IsSecure() ? PadSizeForEncryption(file.size) : file.size;
    if (size != expected && size + 16 != expected) return kErrorDamaged;
  }
  return 0;
}

bool DBBinaryData::IsFromCistern() {
  unistring answer;
  if (mStored && mStored->AskHost(*this, kPlace, answer)) return answer == sIsInCisternIndicator;
  return mStored && mStored->IsInCistern();
}

unistring DBBinaryData::GetServerURL(RequyestType type) {
  unistring url;
  if (mStored && mStored->AskHost(*this, type, url)) {
    DebugPrint(48) << "Interactive streaming from URL: " << url;
  } else {
    DebugPrint(48) << "Invalid File or Connection state";
  }
  return url;
}

// --- Encryption --------------------------------------------------------------------------------------------

Error DBBinaryData::GetEncryptionKey(std::string& key) {
  ByteBuffer* data = nullptr;
  if (GetRCType() != kSecureStorage || GetData(GetIndex(QuadChar::kType_ENCR), data) != 0) return kErrorEmpty;
  std::string bytes(static_cast<std::size_t>(data->GetSize()), '\0');
  if (Error const error = data->Get(0, bytes.size(), bytes.data()); error != 0) return error;
  key = std::move(bytes);
  return 0;
}

Error DBBinaryData::SetEncryptionKey(std::string const& key) {
  if (key.empty() || GetRCType() != kSecureStorage || !Remove(QuadChar::kType_ENCR)) return kErrorEmpty;
  return Add(QuadChar::kType_ENCR, static_cast<std::uint32_t>(key.size()), key.data());
}

std::string DBBinaryData::GetEncrKeyData() {
  std::string key;
  if (GetEncryptionKey(key) == 0) return key;
  CRC crc;
  static_cast<void>(GetCRC(crc));  // who can't read the value makes no thumbnail of it
  return std::string(reinterpret_cast<char const*>(crc.GetBytes()), CRC::kSize);
}

int DBBinaryData::GetThumbnailEncryptionType() {
  DBContainerPlace place;
  return GetPlace(place) && place.IsSecure() ? place.encryptionType : 1;
}

bool DBBinaryData::DecryptFile(UniversalPath const& source, UniversalPath const& target, int encryptionType,
                               void const* key, std::uint32_t keyLength) {
  auto const fail = [](char const* what, UniversalPath const& path) {
    DebugPrint(47) << what << "  [" << path.GetCommandLineFormat() << "]. ";
    return false;
  };
  std::string bytes;
  if (ReadWholeFile(source, bytes) != 0) return fail("Failed to read the file ", source);
  if (bytes.empty()) return fail("Cannot decrypt empty file.", source);
  if (DecryptBufferAES(encryptionType, bytes, key, keyLength) != 0)
    return fail("Failed to decrypt the file ", source);
  return ReplaceWholeFile(target, bytes) == 0 || fail("Failed to write the file ", target);
}

}  // namespace Velmar
