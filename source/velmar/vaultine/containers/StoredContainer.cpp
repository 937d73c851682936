#include "vaultine/containers/StoredContainer.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <shared_mutex>

#include "DBBaseDirectory.h"
#include "DBBinaryData.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBSession.h"
#include "HBStreams.h"
#include "RCConnection.h"
#include "support/CipherStreams.h"
#include "support/Digits.h"
#include "support/File.h"
#include "support/FileBelow.h"
#include "support/MemoryReserve.h"
#include "vaultine/containers/ExternalFile.h"
#include "vaultine/containers/OutsideList.h"
#include "vaultine/containers/StoredStream.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/values/CollectedBytes.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kReadWindow = 64 << 10;
constexpr std::uint64_t kLongestTable = 2 + 8 * 0xFFFF;

}  // namespace

StoredContainer::StoredContainer(std::shared_ptr<DBContainerUses> uses, DBContainerUses::Entry const& entry)
    : mUses(std::move(uses)), mEntry(entry), mKeyThere(entry.second) {
  {
    std::shared_lock const lock(mUses->closing);
    HBPosition node;
    if (!mUses->file) return;
    auto const& file = static_cast<DBFile&>(*mUses->file);
    mIsHosted = file.GetHost() != nullptr;
    if (mIsHosted) mKeyThere = DBHostContainers::Get().GetKeyAtHost(file, entry.first, entry.second);
    if (!node.GetAnchor(mUses->file, LibraryEntry::GetPath(entry.first, mKeyThere))) return;
    mExists = true;
    mIsInCistern = mUses->file->GetPath().IsInCistern();
    if (mIsHosted && file.GetConnection()) {
      RCNetAddress const& host = file.GetConnection()->GetRemoteAddress();
      mHost = host.GetAddressString() + u":" + ToDigits(host.GetPort());
    }
    std::string table;
    node.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view data) {
      if (key == KType) table = data;
      if (key == KCount && data.size() == CRC::kSize) std::memcpy(mCRC.GetBytes(), data.data(), data.size());
      if (key == KOwner && data.size() == 8)
        mOwner = GetBig64(reinterpret_cast<unsigned char const*>(data.data()));
      if (key.Length() == 5 && state == HBPosition::kLeafNode)
        mSmall[DBBinaryData::ExtractDataType(HBKey<5>(key))] = data;
    });
    if (table.empty()) {  // of more than a hundred streams
      HBCharIStream stream(node, KType);
      table.resize(static_cast<std::size_t>(std::min<std::uint64_t>(stream.SizeOf(), kLongestTable)));
      if (!stream.SwapIStream::GetBytes(table.data(), table.size())) table.clear();
    }
    mTable = UnpackTable(table);
  }
  if (auto const remo = mSmall.find(QuadChar::kType_REMO); remo != mSmall.end())
    mPlace = DBContainerPlace::Read(ByteBuffer(remo->second.data(), remo->second.size()));
}

StoredContainer::StoredContainer(std::shared_ptr<DBContainerUses> uses, DBContainerUses::Entry const& entry,
                                 DBFileUser const& fileUser)
    : StoredContainer(std::move(uses), entry) {
  if (mIsHosted || !mSmall.contains(QuadChar::kType_REMO)) return;
  // A copy that is getting files of its own has the first of them already, while the others are the original's.
  bool isAtCopy = false;
  if (fileUser.GetBaseDirectoryCatalog().GetCopyMode() == DBBaseDirectoryCatalog::kToDestination) {
    isAtCopy = mUses->hasCompanion ? static_cast<OutsideList&>(*mUses->companion).IsOwner(mOwner)
                                   : mOwner == OutsideList::GetIdentity(*fileUser.GetMainFile());
  }
  if (FindBase(fileUser, mPlace, mBase, isAtCopy) != 0) mBase.clear();  // as it was when the files were made
}

// The file has them where it says, whatever somebody is typing into its folders: he may give that up.
Error StoredContainer::FindBase(DBFileUser const& fileUser, DBContainerPlace const& place, unistring& base,
                                bool isAtCopy) {
  DBBaseDirectoryCatalog& folders = fileUser.GetBaseDirectoryCatalog();
  auto const key = static_cast<std::uint32_t>(place.baseFolder);
  std::optional<DBBaseDirectoryCatalog> stored;
  std::unique_ptr<DBBaseDirectoryEntry> folder;
  if (folders.IsOpen() || isAtCopy) {
    stored.emplace(folders.GetFileUser());
    stored->InitPathPrefix(folders.GetPathPrefix());
    stored->SetCopyMode(folders.GetCopyMode());
    stored->SetPathToOriginal(folders.GetPathToOriginal());
    stored->SetUseDestinationPath(isAtCopy || folders.GetUseDestinationPath());
    folder = stored->Find(key);
  }
  if (!folder) folder = folders.Find(key);  // perhaps a new one, where nothing lies yet
  if (!folder) return kErrorBadPath;
  Error const error = folder->GetAbsoluteDirectory(base);
  std::replace(base.begin(), base.end(), u'\\', u'/');
  return error;
}

StoredContainer::~StoredContainer() {
  MemoryReserve const reserve;
  mUses->NoteRelease(mEntry);
}

std::shared_ptr<DBFileUser> StoredContainer::FindFileUser(std::uint32_t opening) const {
  std::shared_lock const lock(mUses->closing);
  return mUses->file ? static_cast<DBFile*>(mUses->file)->FindFileUser(opening) : nullptr;
}

// Of what lies outside the table has only the place.
Error StoredContainer::ReadTable(std::vector<Stream>& streams, CRC& crc) {
  if (!mExists) return kErrorMissing;
  crc = mCRC;
  streams = mTable;
  for (Stream const& stream : mTable) {
    File place;
    DBContainerFile file;
    if (stream.type.IsRemoteType() && FindFile(stream.type.GetEmbeddedQuad(), place, file))
      streams.push_back({stream.type.GetEmbeddedQuad(), file.size});
  }
  std::stable_sort(streams.begin(), streams.end(),
                   [](Stream const& a, Stream const& b) { return a.type < b.type; });
  return 0;
}

Error StoredContainer::OpenStream(QuadChar type, ByteBuffer& buffer) {
  if (OpenSent(type, buffer)) return 0;
  if (std::shared_ptr<DBStoredContainer> const newer = FindNewer()) return newer->OpenStream(type, buffer);
  ByteBuffer data;
  DBHostContainers::Stream stream;
  auto const openAtHost = [&] {
    return FindAtHost(type, stream) ? DBHostContainers::Get().Open(mUses, stream, data)
                                    : Error(kErrorMissing);
  };
  File place;
  DBContainerFile file;
  if (FindFile(type, place, file)) {
    if (Error const error = mIsHosted ? openAtHost() : OpenOutside(place, data); error != 0) return error;
    if (!mPlace.IsSecure()) {
      buffer = std::move(data);
      return 0;
    }
    auto const key = mSmall.find(QuadChar::kType_ENCR);
    if (key == mSmall.end()) return kErrorMissing;
    return buffer.Reset(new DecryptSwapIStream(data, mPlace.encryptionType, key->second.data(),
                                               key->second.size(), file.size));
  }
  if (auto const small = mSmall.find(type); small != mSmall.end())
    return buffer.Set(small->second.data(), small->second.size());
  if (mIsHosted) {
    Error const error = openAtHost();
    buffer = std::move(data);
    return error;
  }
  HBKey<255> path = LibraryEntry::GetPath(mEntry.first, mEntry.second);
  path.Append(DBBinaryData::MakeDataKey(type));
  RefCountedObjPtr<StoredStream> const found(new StoredStream(mUses, path, weak_from_this().lock()));
  return found->IsThere() ? buffer.Reset(found) : Error(kErrorMissing);
}

void StoredContainer::SetRepaired(std::shared_ptr<DBStoredContainer> repaired) {
  std::lock_guard const lock(mUses->mutex);
  mRepaired.swap(repaired);
}

// --- At the host of the file -------------------------------------------------------------------------------

HBSerialKey<5> StoredContainer::GetKeyAtHost() const {
  std::shared_lock const lock(mUses->closing);
  return mUses->file ? DBHostContainers::Get().GetKeyAtHost(static_cast<DBFile&>(*mUses->file), mEntry.first,
                                                            mEntry.second)
                     : mKeyThere;
}

// The host has forgotten it meanwhile and got it again, as an entry of its own.
std::shared_ptr<DBStoredContainer> StoredContainer::FindNewer() const {
  if (!mIsHosted) {
    std::lock_guard const lock(mUses->mutex);
    return mRepaired;
  }
  std::vector<std::shared_ptr<DBFileUser>> users;
  HBSerialKey<5> const key = GetKeyAtHost();
  if (!(key == mKeyThere)) {
    std::shared_lock const lock(mUses->closing);
    if (mUses->file) users = static_cast<DBFile&>(*mUses->file).GetFileUsers();
  }
  return users.empty() ? nullptr : DBContainerStore::Get().Hold(*users.front(), mEntry.first, key);
}

// What lies encrypted there lies so here, and the database itself tells nobody what is in it.
bool StoredContainer::FindAtHost(QuadChar type, DBHostContainers::Stream& stream) const {
  if (!mIsHosted || mSmall.contains(type)) return false;
  stream.table = mEntry.first;
  stream.entry = mKeyThere;
  stream.type = type;
  stream.host = mHost;
  File place;
  DBContainerFile file;
  if (FindFile(type, place, file)) {
    stream.size = mPlace.IsSecure() ? PadSizeForEncryption(file.size) : file.size;
    stream.baseFolder = mPlace.baseFolder;
    stream.folder = place.folder;
    stream.name = place.name;
    stream.digest = place.digest;
    return true;
  }
  auto const found =
      std::find_if(mTable.begin(), mTable.end(), [&](Stream const& each) { return each.type == type; });
  if (found == mTable.end()) return false;
  stream.size = found->size;
  stream.digest = mCRC;
  stream.secret.assign(reinterpret_cast<char const*>(mCRC.GetBytes()), CRC::kSize);
  return true;
}

// A host who has been lost can't give back what he was given.
bool StoredContainer::OpenSent(QuadChar type, ByteBuffer& buffer) const {
  DBHostContainers::Stream stream;
  if (!FindAtHost(type, stream)) return false;
  stream.entry = mEntry.second;
  return DBHostContainers::Get().OpenSent(mUses, stream, weak_from_this().lock(), buffer);
}

bool StoredContainer::IsHere(QuadChar type) {
  if (ByteBuffer sent; OpenSent(type, sent)) return true;
  if (std::shared_ptr<DBStoredContainer> const newer = FindNewer()) return newer->IsHere(type);
  DBHostContainers::Stream stream;
  return !FindAtHost(type, stream) || DBHostContainers::Get().IsHere(stream);
}

Error StoredContainer::Fetch(QuadChar type) {
  if (std::shared_ptr<DBStoredContainer> const newer = FindNewer()) return newer->Fetch(type);
  DBHostContainers::Stream stream;
  return FindAtHost(type, stream) ? DBHostContainers::Get().Fetch(mUses, stream) : Error();
}

// Whoever has put a picture mostly looks at it next. Films come when they are played.
void StoredContainer::KeepCopy(DBBinaryData& value) const {
  constexpr std::uint64_t kMost = 64 << 20;
  for (std::int32_t i = 0; i < value.GetCount(); ++i) {
    DBHostContainers::Stream stream;
    ByteBuffer* data = nullptr;
    bool const isLast = !(value.GetType(i + 1) == value.GetType(i));  // those of one type have one place
    if (!isLast || !FindAtHost(value.GetType(i), stream) || stream.size > kMost ||
        value.GetData(i, data) != 0)
      continue;
    ByteBuffer bytes = *data;
    if (stream.baseFolder >= 0 && mPlace.IsSecure()) {
      auto const key = mSmall.find(QuadChar::kType_ENCR);
      if (key == mSmall.end() ||
          bytes.Reset(new EncryptSwapIStream(*data, mPlace.encryptionType, key->second.data(),
                                             key->second.size())) != 0)
        continue;
    }
    if (bytes.GetSize() == stream.size) DBHostContainers::Get().KeepCopy(stream, bytes);
  }
}

bool StoredContainer::AskHost(DBBinaryData& value, int request, unistring& answer) {
  std::shared_ptr<DBFileUser> const fileUser = mIsHosted ? FindFileUser(value.GetSourceFile()) : nullptr;
  if (!fileUser) return false;
  DBSession& session = fileUser->GetSession();
  Error const error = DBHostContainers::Get().GetURL(
      *fileUser, {mEntry.first, GetKeyAtHost()}, session.GetServerURLHostHint(*fileUser), request, answer);
  if (error != 0) answer.clear();
  if (error == 0 && request == DBBinaryData::kStreamingURL)
    answer = session.OverrideServerURLResult(answer, value.GetExtensionForStream(value.GetMasterType()));
  return true;
}

// The host may have given it up, as when he moves it, before his guest hears of that. What that one has read of it is right all
// the same; only its data can't be checked any more.
bool StoredContainer::VerifyAtHost(bool checkData, Error& error) {
  if (!mIsHosted) return false;
  error = DBHostContainers::Get().Verify(mUses, {mEntry.first, GetKeyAtHost()}, checkData);
  if (error == kErrorMissing && !checkData) error = 0;
  return true;
}

// --- Outside -----------------------------------------------------------------------------------------------

std::string StoredContainer::File::GetPath() const {
  UniversalPath path;
  return DiskCache::ValidateAndConcatenatePaths(base, folder, name, path) == 0 ? path.StdioPath()
                                                                               : std::string();
}

bool StoredContainer::IsOthers(File const& place) const {
  std::uint64_t const owner = ExternalFile::GetOwner(place.GetPath());
  return (owner != 0 && owner != mOwner) || HasNameOfAnother(place);
}

// A backup of the database doesn't know who has come since, or has another one under his number by now. Somebody may also have put a copy
// of another file in its place, whose picture this is then.
bool StoredContainer::HasNameOfAnother(File const& place) const {
  std::string const path = place.GetPath();
  std::optional<DBContainerUses::Entry> const writer = ExternalFile::GetEntry(path);
  if (!writer || *writer == mEntry) return false;
  StoredContainer other(mUses, *writer);
  other.mBase = mBase;
  std::vector<File> const files = other.GetFiles();
  if (other.mPlace.baseFolder == mPlace.baseFolder &&
      std::any_of(files.begin(), files.end(), [&](File const& its) { return its.GetPath() == path; }))
    return true;
  auto const hasContentOf = [&](File const& known) {
    return DiskCache::CheckObjectFileData(place.base, place.folder, place.name,
                                          known.digest.ConvertToBase16String()) == 0;
  };
  return !hasContentOf(place) && std::none_of(files.begin(), files.end(), hasContentOf);
}

Error StoredContainer::OpenOutside(File const& place, ByteBuffer& data) const {
  if (mBase.empty()) return kErrorBadPath;
  return mIsInCistern ? Download(place, data) : OpenFile(place, data);
}

Error StoredContainer::OpenFile(File const& place, ByteBuffer& data) const {
  std::shared_ptr<Velmar::File> source;
  Error const error = OpenFileBelow(place.base, place.folder, place.name, source);
  if (error != 0) return error == kErrorBadPath ? error : Error(kErrorMissing);
  // Copies of the database that work in the same folder give the same numbers, and so names, to their new pictures.
  if (IsOthers(place) && DiskCache::CheckObjectFileData(place.base, place.folder, place.name,
                                                        place.digest.ConvertToBase16String()) != 0)
    return kErrorMissing;
  return data.Reset(new FileBackedIStream(std::move(source), kReadWindow));
}

// All of it, since the store has no files that could stay open.
Error StoredContainer::Download(File const& place, ByteBuffer& data) const {
  constexpr std::uint32_t kAtOnce = 1 << 20;
  auto const download = DBContainerCalls::GetRCDownloadFromCisternDirectlyCall();
  if (!download) return kErrorMissing;
  std::vector<std::shared_ptr<DBFileUser>> users;
  {
    std::shared_lock const lock(mUses->closing);
    if (mUses->file) users = static_cast<DBFile*>(mUses->file)->GetFileUsers();
  }
  CollectedBytes bytes;
  std::uint64_t size = 1;
  for (std::uint64_t at = 0; at < size;) {
    std::string part;
    Error error = download(place.base, place.folder, place.name, mEntry.first, mEntry.second,
                           users.empty() ? nullptr : users.front().get(), at, kAtOnce, size, part);
    if (error == kErrorMoreFollows) error = 0;
    if (error == 0 && part.empty() && at < size) error = kErrorMissing;  // it would never end
    if (error == 0) error = bytes.Add(part.data(), part.size());
    if (error != 0) return error;
    at += part.size();
  }
  return bytes.MoveTo(data);
}

Error StoredContainer::GetBaseFolder(std::int32_t number, unistring& folder) {
  if (mBase.empty() || number != mPlace.baseFolder) return kErrorBadPath;
  folder = mBase;
  return 0;
}

bool StoredContainer::FindFile(QuadChar type, File& place, DBContainerFile& file) const {
  auto const reference = mSmall.find(type.GetRemoteQuad());
  if (type.GetRemoteQuad() == QuadChar() || reference == mSmall.end() ||
      !DBContainerFile::Read(ByteBuffer(reference->second.data(), reference->second.size()), file))
    return false;
  unistring unused;
  place.base = mBase;
  place.name.clear();
  mPlace.GetRelativeFolder(place.folder, unused);
  if (mPlace.IsSecure()) DBContainerPlace::GenerateSecureName(mCRC, type, place.folder, place.name);
  place.name += file.name;
  place.digest = file.digest;
  place.isSecure = mPlace.IsSecure();
  return true;
}

std::vector<StoredContainer::File> StoredContainer::GetFiles() const {
  std::vector<File> files;
  for (auto const& [type, bytes] : mSmall) {
    File place;
    DBContainerFile file;
    if (type.IsRemoteType() && !mBase.empty() && FindFile(type.GetEmbeddedQuad(), place, file))
      files.push_back(place);
  }
  return files;
}

}  // namespace Velmar
