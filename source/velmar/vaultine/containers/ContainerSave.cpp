#include "vaultine/containers/ContainerSave.h"

#include <unistd.h>

#include <algorithm>
#include <map>

#include "DBCalcFormula.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/CipherStreams.h"
#include "support/Debug.h"
#include "support/Digits.h"
#include "support/File.h"
#include "support/Random.h"
#include "vaultine/containers/ContainerStore.h"
#include "vaultine/containers/ExternalFile.h"
#include "vaultine/containers/StoredStream.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

namespace {

constexpr std::size_t kLongestPath = 250;
constexpr std::size_t kLongestName = 50;
constexpr std::size_t kKeySize = 32;

// Only one thread saves a content at a time: the others wait, and find it then.
class OnlySaver {
public:
  OnlySaver(DBContainerUses& uses, CRC const& crc) : mUses(uses) {
    std::copy_n(crc.GetBytes(), CRC::kSize, mDigest.begin());
    std::unique_lock lock(mUses.mutex);
    mUses.changed.wait(lock, [&] { return mUses.saving.insert(mDigest).second; });
  }
  ~OnlySaver() {
    std::lock_guard const lock(mUses.mutex);
    mUses.saving.erase(mDigest);
    mUses.changed.notify_all();
  }
  OnlySaver(OnlySaver const&) = delete;
  OnlySaver& operator=(OnlySaver const&) = delete;

private:
  DBContainerUses& mUses;
  DBContainerUses::Digest mDigest;
};

// Keeps an entry from being swept before it is complete.
struct Placeholder final : DBStoredContainer {
  Error ReadTable(std::vector<Stream>&, CRC&) override { return kErrorMissing; }
  Error OpenStream(QuadChar, ByteBuffer&) override { return kErrorMissing; }
  CRC GetCRC() const override { return {}; }
};

// Room in the database for what is about to be written, which comes to the disk later: so several at once don't count on the
// same. What is short is no matter, since each commit leaves more than that free.
class Room {
public:
  // What goes beside it may take its disk's room, too: then a film that doesn't fit would keep others from their records.
  Room(DBFile& file, std::uint64_t inside, std::uint64_t outside) : mUses(*file.GetContainerUses()) {
    constexpr std::uint64_t kShort = 1 << 20;
    if (inside > kShort) mSize = inside / 3 * 4;
    if (mSize == 0 && outside <= kShort) return;
    std::uint64_t const others = mUses.reserved.fetch_add(mSize);
    file.WriterGrab();
    std::uint64_t const inFile = std::uint64_t{file.GetFreeList().Count()} * file.GetPageSize();
    file.WriterRelease();
    std::uint64_t const free = file.GetFreeSpaceOnVol();
    std::uint64_t const least = DBSession::GetMinDiskSpaceForWrites();
    mIsThere = (mSize == 0 || free + inFile >= others + mSize + least) &&
               (outside <= kShort || free >= outside + least);
    if (!mIsThere) DBLockMgr::SendLowDiskEvent(file, free);
  }
  ~Room() { mUses.reserved -= mSize; }
  Room(Room const&) = delete;
  Room& operator=(Room const&) = delete;
  bool IsThere() const noexcept { return mIsThere; }

private:
  DBContainerUses& mUses;
  std::uint64_t mSize = 0;
  bool mIsThere = true;
};

bool IsPlace(QuadChar const& type) noexcept {
  return type == QuadChar::kType_REMO || type == QuadChar::kType_ENCR || type.IsRemoteType();
}

}  // namespace

Error ContainerSave::Run(DBBinaryData& value, HBAbstractKey const& field, DBCursor const* cursor) {
  if (Error const error = FindPlace(value, field, cursor); error != 0) return error;
  if (IsInPlace(value, mFileUser, mTable, mPlace ? &*mPlace : nullptr)) {
    mKey = value.GetKey();
    mStored = value.GetStored();
    return 0;
  }

  if (Error const error = CheckFormer(value); error != 0) return error;
  constexpr int kAttempts = 3;
  for (int attempt = 1;; ++attempt) {
    Error const error = Take(value);
    if (!(error == kErrorChangedMeanwhile)) return error;
    if (attempt == kAttempts) return kErrorReadWrite;
  }
}

// Damage would look like the picture from then on. What its host has no more shows when it is read: a guest may have all of it.
Error ContainerSave::CheckFormer(DBBinaryData& value) {
  DBContainerPlace former;
  if (!value.GetPlace(former) || !former.IsSecure()) return 0;
  Error const error = value.VerifyRemoteContainer(true);
  return error == kErrorMissing ? Error() : error;
}

// 512: somebody has written a file from which the value is read, and its digest would be that of another content.
Error ContainerSave::Take(DBBinaryData const& value) {
  mSize = mSizeInside = 0;
  mRepairs = false;
  // The place counts for the digest: what moves gets an entry of its own.
  DBBinaryData moved = value;
  if (Error const error = moved.LoadAll(); error != 0) return error;
  mSources.emplace(moved, true);
  for (std::int32_t i = moved.GetCount() - 1; i >= 0; --i) {
    if (IsPlace(moved.GetType(i))) moved.Remove(moved.GetType(i));
  }
  if (mPlace) {
    if (Error const error = mPlace->Write(moved.Add(QuadChar::kType_REMO)); error != 0) return error;
  }
  if (Error const error = CheckSizes(moved); error != 0) return error;
  if (Error const error = moved.GetCRC(mCRC); error != 0) return error;

  constexpr std::uint64_t kLong = 16 << 20;
  if (mSize > kLong) mTask->Begin(moved.GetFileName().GetName());
  OnlySaver const one(*mUses, mCRC);
  if (Error error; Share(moved, error)) return error;
  return MakeEntry(moved);
}

// Before anything is read or written: the lists of streams have 32 bits for a size.
Error ContainerSave::CheckSizes(DBBinaryData& value) {
  for (std::int32_t i = 0; i < value.GetCount(); ++i) {
    ByteBuffer* data = nullptr;
    if (Error const error = value.GetData(i, data); error != 0) return error;
    if (data->GetSize() > UINT32_MAX) return kErrorOutOfRange;
    mSize += data->GetSize();
    if (!mPlace || !value.GetType(i).IsRemotableType()) mSizeInside += data->GetSize();
  }
  mTask.emplace(kCopying, Task::kCancellable, 0, static_cast<std::int64_t>(mSize));
  return 0;
}

// --- Where the field wants it ------------------------------------------------------------------------------

bool ContainerSave::ChoosePlace(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                HBAbstractKey const& fieldKey, DBCursor const* cursor, unistring& folder,
                                DBContainerPlace& place) {
  folder = value.TakeSolvedCalc();
  if (!value.IsDataRemotable() || table == KUnknown || fieldKey.IsEmpty()) return false;
  DBField const field(const_cast<DBFileUser&>(fileUser).GetTableProxy(table).GetFieldCatalog(),
                      DBFieldSpec(HBKey<15>(fieldKey)).GetFieldKey());
  if (folder.empty()) folder = SolvePath(field, cursor);
  return GetPlace(field, folder, place);
}

bool ContainerSave::IsInPlace(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                              DBContainerPlace const* wanted) {
  if (!value.IsStoredIn(fileUser, table)) return false;
  DBContainerPlace former;
  return value.IsReuseLibraryObject() || (value.GetPlace(former) ? wanted && *wanted == former : !wanted);
}

Error ContainerSave::FindPlace(DBBinaryData& value, HBAbstractKey const& fieldKey, DBCursor const* cursor) {
  unistring folder;
  DBContainerPlace place;
  if (!ChoosePlace(value, mFileUser, mTable, fieldKey, cursor, folder, place)) return 0;
  if (Error const error = StoredContainer::FindBase(mFileUser, place, mBase); error != 0) return error;
  mPlace = std::move(place);
  return 0;
}

bool ContainerSave::GetPlace(DBField const& field, unistring const& path, DBContainerPlace& place) {
  if (!field.Exists() || !field.IsRemoteContainer()) return false;
  place.encryptionType = field.GetEncryptionType() & 7;
  place.baseFolder = static_cast<std::int32_t>(field.GetBaseDirectoryID());
  if (place.IsSecure()) return true;
  place.path = path;
  DBBinaryData::CleanupOpenStoragePath(place.path);
  return true;
}

unistring ContainerSave::SolvePath(DBField const& field, DBCursor const* cursor) {
  if (!field.Exists() || !field.IsRemoteContainer() || field.GetEncryptionType() != 0) return {};
  RefCountedObjPtr<DBCalcFormula> const formula = field.GetCalculationCode(DBField::kStoragePathFormula);
  if (!formula || !formula->HasCalculation()) return field.GetDefaultStoragePath();
  DBTempDataPtr result;
  DBFieldSpec const spec(HBSerialKey<5>(field.GetBaseTableKey()), field.GetKey());
  if (!cursor || formula->Solve(*result, *cursor, spec, field) != 0) return {};
  return result->GetAsText().AsUnistring().substr(0, kLongestPath);
}

// --- An entry that is there already ------------------------------------------------------------------------

namespace {

bool HasOthersFile(StoredContainer const& entry) {
  std::vector<StoredContainer::File> const files = entry.GetFiles();
  return std::any_of(files.begin(), files.end(),
                     [&](StoredContainer::File const& file) { return entry.IsOthers(file); });
}

// The database also has the digest of the file itself, which secure storage has encrypted by a key of the entry's own. Somebody can make
// two contents that have one digest, but not both. So a file that was lost is known, too, and none comes from the cloud for this.
bool HasDigestOfFile(ByteBuffer const& bytes, QuadChar type, StoredContainer& entry,
                     DBContainerPlace const& place) {
  ByteBuffer reference;
  DBContainerFile file;
  if (entry.OpenStream(type.GetRemoteQuad(), reference) != 0 || !DBContainerFile::Read(reference, file))
    return false;
  ByteBuffer stored = bytes;
  if (place.IsSecure()) {
    ByteBuffer secret;
    std::string_view key;
    if (entry.OpenStream(QuadChar::kType_ENCR, secret) != 0 || secret.GetWhole(key) != 0 ||
        stored.Reset(new EncryptSwapIStream(bytes, place.encryptionType, key.data(), key.size())) != 0)
      return false;
  }
  CRCContext context;
  return context.Update(stored) == 0 && context.Get() == file.digest;
}

}  // namespace

// Digests don't tell where a stream ends: one that has all of another value in it would stand for that. Somebody may have made two
// contents with one digest, to have them taken for each other. Nor do digests tell whether the database has lost some of it with a
// damaged page. Whether files outside are whole is looked at by itself, and repaired.
bool ContainerSave::HasSameStreams(DBBinaryData& value, StoredContainer& entry,
                                   DBContainerPlace const* place) {
  std::map<QuadChar, ByteBuffer> wanted;
  std::map<QuadChar, std::uint64_t> stored;  // their sizes
  std::vector<DBStoredContainer::Stream> table;
  CRC ignored;
  if (entry.ReadTable(table, ignored) != 0) return false;
  for (DBStoredContainer::Stream const& stream : table) {
    if (!stream.type.IsExcludedFromCRC()) stored[stream.type] = stream.size;
  }
  for (std::int32_t i = 0; i < value.GetCount(); ++i) {
    ByteBuffer* data = nullptr;
    if (value.GetType(i).IsExcludedFromCRC()) continue;
    if (value.GetData(i, data) != 0) return false;
    wanted[value.GetType(i)] = *data;
  }
  if (wanted.size() != stored.size()) return false;
  return std::all_of(wanted.begin(), wanted.end(), [&](auto const& stream) {
    auto const& [type, bytes] = stream;
    auto const its = stored.find(type);
    if (its == stored.end() || its->second != bytes.GetSize()) return false;
    if (place && type.IsRemotableType() && HasDigestOfFile(bytes, type, entry, *place)) return true;
    ByteBuffer there;
    return entry.OpenStream(type, there) == 0 && there == bytes;
  });
}

// In a copy of the database some have files that belong to the original, and go with its records.
bool ContainerSave::Share(DBBinaryData& value, Error& error) {
  OutsideList const& outside = ContainerStore::Begin(mFileUser);
  for (HBSerialKey<5> const& key : LibraryEntry::FindByDigest(&mFile, mTable, mCRC)) {
    mStored = DBContainerStore::Get().Hold(mFileUser, mTable, key);
    auto* const entry = dynamic_cast<StoredContainer*>(mStored.get());
    if (!entry || (mPlace && !outside.IsOwner(entry->GetOwner())) ||
        !HasSameStreams(value, *entry, mPlace ? &*mPlace : nullptr))
      continue;
    mKey = key;
    if (mPlace &&
        (HasOthersFile(*entry) || DBBinaryData(&mFileUser, mTable, mKey).VerifyRemoteContainer(true) != 0))
      error = Repair(value, *entry);
    return true;
  }
  return false;
}

// Its files were lost or changed by others. The new ones serve all records that have the entry.
Error ContainerSave::Repair(DBBinaryData& value, StoredContainer& entry) {
  mRepairs = true;
  mOutside.emplace(ContainerStore::Begin(mFileUser));
  ByteBuffer secret;
  if (mPlace->IsSecure()) {
    if (Error const error = entry.OpenStream(QuadChar::kType_ENCR, secret); error != 0) return error;
    mSecret.resize(static_cast<std::size_t>(secret.GetSize()));
    if (Error const error = secret.Get(0, mSecret.size(), mSecret.data()); error != 0) return error;
  }
  std::vector<std::pair<QuadChar, ByteBuffer>> references;
  Error error;
  for (std::int32_t i = 0; i < value.GetCount() && error == 0; ++i) {
    ByteBuffer* data = nullptr;
    DBContainerFile reference;
    if (!value.GetType(i).IsRemotableType()) continue;
    error = value.GetData(i, data);
    if (error == 0) error = WriteOutside(value, value.GetType(i), *data, entry.GetCRC(), reference);
    if (error == 0)
      error = reference.Write(references.emplace_back(value.GetType(i).GetRemoteQuad(), ByteBuffer()).second);
  }
  if (error == 0 && mSources->HaveChanged()) error = kErrorChangedMeanwhile;
  if (error == 0) error = Announce();
  if (error != 0) {
    GiveUpFiles();
    return error;
  }
  {
    HBWholeChange const change(&mFile);
    HBPosition node(&mFile, LibraryEntry::GetPath(mTable, mKey));
    for (auto const& [type, bytes] : references) node.Put(DBBinaryData::MakeDataKey(type), bytes);
  }
  DeleteFormer(entry);
  auto repaired = std::make_shared<StoredContainer>(mUses, DBContainerUses::Entry(mTable, mKey), mFileUser);
  {
    std::lock_guard const lock(mUses->mutex);  // before the former one goes, and a sweep comes
    mUses->held[{mTable, mKey}] = repaired;
  }
  entry.SetRepaired(repaired);
  mStored = std::move(repaired);
  return 0;
}

// The disk must know the new ones first. That of a paused file, or a full one, does so later, or never after a kill: then the list knows
// what to do. Nobody has changed an encrypted file for his own purpose. An open one that the entry has written, and that has its content
// still, was only unreadable for a moment, or another one of the entry's was lost.
void ContainerSave::DeleteFormer(StoredContainer const& entry) {
  bool const isOnDisk = !mFile.IsFilePaused() && mFile.Flush() == 0;
  for (StoredContainer::File const& old : entry.GetFiles()) {
    bool const isNew = std::any_of(mFiles.begin(), mFiles.end(),
                                   [&](NewFile const& file) { return file.place.name == old.name; });
    UniversalPath path;
    if (isNew || entry.IsOthers(old) ||
        DiskCache::ValidateAndConcatenatePaths(old.base, old.folder, old.name, path) != 0)
      continue;
    bool const isOurs =
        old.isSecure || (ExternalFile::GetEntry(old.GetPath()) == DBContainerUses::Entry(mTable, mKey) &&
                         DiskCache::CheckObjectFileData(old.base, old.folder, old.name,
                                                        old.digest.ConvertToBase16String()) == 0);
    if (!isOurs) continue;
    std::uint64_t const identity = ExternalFile::GetIdentity(old.GetPath());
    auto const remove = [old, path, identity] {
      if (ExternalFile::GetIdentity(old.GetPath()) != identity) return;  // it may be missing, too
      static_cast<void>(gSharedCacheManager
                            ? gSharedCacheManager->RemoveObject(old.base, old.folder, old.name)
                            : path.Delete());
    };
    if (isOnDisk) {
      remove();
    } else if (identity != 0 && mOutside->Add(mTable, mKey, identity, old.GetPath(), true)) {
      ContainerStore::Begin(mFileUser).DoWhenFlushed(remove);
    }
  }
}

// --- A new one ---------------------------------------------------------------------------------------------

Error ContainerSave::MakeEntry(DBBinaryData& value) {
  bool const sharesDisk = mPlace && ExternalFile::IsOnDiskOf(mFile.GetPath().StdioPath(), mBase.ToUTF8());
  Room const room(mFile, mSizeInside, sharesDisk ? mSize - mSizeInside : 0);
  if (!room.IsThere()) return kErrorDiskFull;
  constexpr std::uint64_t kMostAtOnce = 12 << 20;  // a film is flushed as it comes
  std::shared_ptr<void> kept;
  Error error = DBLockMgr::TakeRoomToFlush(mFile, 0, std::min(mSizeInside, kMostAtOnce) / 4 * 5, &kept);
  if (error != 0) return error;
  if (mPlace) mOutside.emplace(ContainerStore::Begin(mFileUser));
  if (mPlace && mPlace->IsSecure()) {
    mSecret.resize(kKeySize);
    if (!Random::Bytes(mSecret.data(), mSecret.size())) return kErrorNotPossible;
    if (Error const error = value.Add(QuadChar::kType_ENCR, kKeySize, mSecret.data()); error != 0)
      return error;
  }
  auto const placeholder = std::make_shared<Placeholder>();
  {
    HBWholeChange const change(&mFile);
    mKey = LibraryEntry::Create(&mFile, mTable, mCRC);
    if (mKey == KUnknown) return kErrorOutOfRange;
    std::lock_guard const lock(mUses->mutex);  // before a sweep can see it
    mUses->held[{mTable, mKey}] = placeholder;
    mUses->loose.insert({mTable, mKey});
  }
  std::vector<LibraryEntry::Stream> streams;
  error = WriteStreams(value, streams);
  if (error == 0 && mSources->HaveChanged()) error = kErrorChangedMeanwhile;
  if (error == 0) error = Announce();
  if (error != 0) {
    GiveUpFiles();
    LibraryEntry::Delete(&mFile, mTable, mKey);
    std::lock_guard const lock(mUses->mutex);
    mUses->held.erase({mTable, mKey});
    mUses->loose.erase({mTable, mKey});
    return error;
  }
  LibraryEntry::Complete(&mFile, mTable, mKey, mCRC, streams);
  char isGlyph = 0;  // it stands for a character then
  if (value.GetData(value.GetIndex(QuadChar::kType_GLYPH), 0, 1, &isGlyph) == 0 && isGlyph != 0)
    LibraryEntry::SetGlyph(&mFile, mTable, mKey, true);
  mStored = std::make_shared<StoredContainer>(mUses, DBContainerUses::Entry(mTable, mKey), mFileUser);
  std::lock_guard const lock(mUses->mutex);
  mUses->held[{mTable, mKey}] = mStored;
  return 0;
}

Error ContainerSave::WriteStreams(DBBinaryData& value, std::vector<LibraryEntry::Stream>& streams) {
  HBPosition node(&mFile, LibraryEntry::GetPath(mTable, mKey));
  if (mPlace) node.PutSwapped(KOwner, ContainerStore::Begin(mFileUser).GetOwner());
  for (std::int32_t i = 0; i < value.GetCount(); ++i) {
    QuadChar type = value.GetType(i);
    // Those of one type have one place in the file.
    if (i + 1 < value.GetCount() && value.GetType(i + 1) == type) continue;
    ByteBuffer* data = nullptr;
    if (Error const error = value.GetData(i, data); error != 0) return error;
    ByteBuffer stored = *data;
    if (mPlace && type.IsRemotableType()) {
      DBContainerFile reference;
      if (Error const error = WriteOutside(value, type, *data, mCRC, reference); error != 0) return error;
      if (Error const error = reference.Write(stored); error != 0) return error;
      type = type.GetRemoteQuad();
    }
    if (Error const error = StoredStream::Write(node, DBBinaryData::MakeDataKey(type), stored, *mTask);
        error != 0)
      return error;
    streams.push_back({type, static_cast<std::uint32_t>(stored.GetSize())});
  }
  // The store of the cloud may have given it another one.
  if (mPlace && mPlace->IsSecure())
    node.Put(DBBinaryData::MakeDataKey(QuadChar::kType_ENCR), mSecret.data(),
             static_cast<std::uint32_t>(mSecret.size()));
  return 0;
}

// --- Files outside -----------------------------------------------------------------------------------------

// Who comes second gets another name. Nobody's file is ever replaced: it may belong to a copy of the database.
std::vector<unistring> ContainerSave::MakeNames(DBBinaryData& value, QuadChar type, CRC const& crc) const {
  auto const number = [](HBSerialKey<5> const& key) { return ToDigits(key.GetValue()); };
  unistring const unique = unistring::FromASCII(UUniqueID::GenerateAsHex(false));
  if (mPlace->IsSecure()) {
    unistring const own = u"_" + number(mTable);
    // The store of the cloud takes no name twice, and may have the same picture from somebody who was killed before his commit.
    if (mFile.GetPath().IsInCistern()) return {unistring(own + u"_" + unique.substr(0, 8))};
    return {own, own + u"_" + number(mKey), own + u"_" + unique};
  }
  unistring folder;
  unistring prefix;
  mPlace->GetRelativeFolder(folder, prefix);
  UniversalPath const file = value.GetFileName(true);
  unistring name;
  name.TruncatingAppend(file.GetBasename(), kLongestName);
  UniversalPath own;
  if (type == QuadChar::kType_FILE && value.GetFNAM(own) == 0) {
    if (!file.GetExtension().empty()) name += u"." + file.GetExtension();
  } else {
    name += value.GetExtensionForStream(type);
  }
  name = CleanupFileName(prefix + name);
  return {name, crc.ConvertToBase16String() + name, unique + name};
}

Error ContainerSave::WriteOutside(DBBinaryData& value, QuadChar type, ByteBuffer const& data, CRC const& crc,
                                  DBContainerFile& reference) {
  constexpr std::uint64_t kLarge = 16 << 20;
  // Others reach what lies open in the cloud only through the database.
  if (mFile.GetPath().IsInCistern() && !mPlace->IsSecure()) return kErrorCannotStoreFile;
  NewFile made;
  unistring prefix;
  unistring unused;
  made.place.base = mBase;
  mPlace->GetRelativeFolder(made.place.folder, unused);
  if (mPlace->IsSecure()) DBContainerPlace::GenerateSecureName(crc, type, made.place.folder, prefix);
  UniversalPath folder;
  unistring below = made.place.folder;
  if (!below.empty()) DBBinaryData::AppendForwardSlashIfNeeded(below);
  if (Error const error = DiskCache::ValidateAndConcatenatePaths(mBase, below, {}, folder); error != 0)
    return error;
  std::string const where = folder.StdioPath();

  ByteBuffer bytes = data;
  if (mPlace->IsSecure()) {
    Error const error =
        bytes.Reset(new EncryptSwapIStream(data, mPlace->encryptionType, mSecret.data(), mSecret.size()));
    if (error != 0) return error;
  }
  auto file = std::make_unique<ExternalFile>(mBase.ToUTF8(), where, mFile.GetResolvedPath().StdioPath());
  if (Error const error = file->Write(bytes, reference.digest, *mTask); error != 0) return error;
  made.identity = file->GetIdentity();
  file->SetOwner(ContainerStore::Begin(mFileUser).GetOwner(), {mTable, mKey});
  for (unistring const& name : MakeNames(value, type, crc)) {
    made.place.name = prefix + name;
    made.path = where + made.place.name.ToUTF8();
    if (mBase.size() + made.place.folder.size() + made.place.name.size() > kLongestPath)
      return kErrorCannotStoreFile;
    if (!mOutside->Add(mTable, mKey, made.identity, made.path, mRepairs)) return kErrorCannotStoreFile;
    if (!ContainerStore::Begin(mFileUser).SetName(*file, {mTable, mKey}, made.path)) continue;
    mFiles.push_back(made);
    // With a log the database is on the disk before its next flush, for which large ones would take too long.
    bool const waits = HBEngine::sEngine->TransactSupport() || data.GetSize() > kLarge;
    Error const error = waits ? file->Sync() : ContainerStore::Begin(mFileUser).SyncLater(std::move(file));
    if (error != 0) return error;
    reference.size = static_cast<std::uint32_t>(data.GetSize());
    reference.name = name;
    return mFile.GetPath().IsInCistern() ? Upload(type, made, reference) : Error();
  }
  return kErrorCannotStoreFile;
}

// A database in the cloud has its files there. What was written here was only on its way.
Error ContainerSave::Upload(QuadChar type, NewFile const& made, DBContainerFile& reference) {
  auto const upload = DBContainerCalls::GetRCUploadToCisternFromMemoryCall();
  if (!upload) return 0;
  UniversalPath const path(unistring::FromUTF8(made.path));
  auto file = std::make_shared<File>(path);
  ByteBuffer data;
  Error error = file->Open(File::kPermissionProbe);
  if (error == 0) error = data.Reset(new FileBackedIStream(file, 1 << 20));
  unistring digest = reference.digest.ConvertToBase16String();
  if (error == 0) {
    error = upload(mFile.GetPath(), path, data, digest, mSecret, mFile.GetSCN(),
                   unistring(type.GetMimeType()).ToUTF8(), static_cast<char>(mPlace->encryptionType));
  }
  if (error == 0 && !reference.digest.SetFromBase16String(digest)) error = kErrorCannotStoreFile;
  if (error != 0) return error;
  static_cast<void>(path.Delete());  // what stays is no harm
  return 0;
}

// To whoever follows the files: a log, and the application.
Error ContainerSave::Announce() {
  for (NewFile const& file : mFiles) {
    if (!mFile.AddRedoLogForRemoteStorageChange(file.place.base, file.place.folder, file.place.name, false)) {
      DebugPrint(47) << "Failed to log the new file " << file.path;
      return kErrorCannotLogStorage;
    }
  }
  for (NewFile const& file : mFiles)
    mFile.PostRemoteStorageEvent(RemoteStorageEventMsg::kStored,
                                 UniversalPath(unistring::FromUTF8(file.path)));
  return 0;
}

void ContainerSave::GiveUpFiles() {
  for (NewFile const& file : mFiles) {
    if (ExternalFile::GetIdentity(file.path) == file.identity) ::unlink(file.path.c_str());
    mFile.PostRemoteStorageEvent(RemoteStorageEventMsg::kGone, UniversalPath(unistring::FromUTF8(file.path)));
  }
  mFiles.clear();
}

}  // namespace Velmar
