#include "DBLibrary.h"

#include "DBFileUser.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/containers/ContainerSave.h"
#include "vaultine/containers/ContainerStore.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kOptions = DBCatalog::kWaitForWriteLocks | DBCatalog::kIgnoreAllowsCatalogModFlag;

HBKey<15> MakePath(HBSerialKey<5> const& table) {
  HBKey<15> path = table == KUnknown ? HBKey<15>(KNull) : HBKey<15>(table);
  path.Append(KLibrary);
  return path;
}

}  // namespace

bool M_DBGlyphIndex::Update(DBCatalogMember& member, bool deleting) {
  DBCatalogList list = GetOrderedList();
  bool const isListed = list.Exists(member.GetKey());
  bool const isGlyph = !deleting && member.GetPrivateMemberFlags() & 1;
  if (isListed == isGlyph) return false;
  if (isGlyph) {
    list.Put(member.GetKey(), KNull);
  } else {
    list.Delete(member.GetKey());
  }
  return true;
}

DBLibrary::DBLibrary(DBFileUser const& fileUser, HBSerialKey<5> const& table)
    : DBCatalog(const_cast<DBFileUser&>(fileUser), table, MakePath(table), kOptions),
      M_DBCrcIndex(static_cast<DBCatalog&>(*this)),
      M_DBGlyphIndex(static_cast<DBCatalog&>(*this)),
      mTable(table) {}

std::unique_ptr<DBCatalogMember> DBLibrary::MakeMember(HBAbstractKey const& key) {
  return std::make_unique<DBLibraryMember>(*this, key);
}

DBError DBLibrary::Open(bool) { return kErrorNotPossible; }

bool DBLibrary::Lookup(DBBinaryData& value, HBSerialKey<5>& key) const {
  HBFile* const file = GetFileUser().GetMainFile();
  CRC crc;
  if (!file || value.GetCRC(crc) != 0) return false;
  DBContainerPlace place;
  bool const isOutside = value.GetPlace(place);
  for (HBSerialKey<5> const& same : LibraryEntry::FindByDigest(file, mTable, crc)) {
    std::shared_ptr<DBStoredContainer> const held = DBContainerStore::Get().Hold(GetFileUser(), mTable, same);
    auto* const entry = dynamic_cast<StoredContainer*>(held.get());
    if (!entry || !ContainerSave::HasSameStreams(value, *entry, isOutside ? &place : nullptr)) continue;
    key = same;
    return true;
  }
  return false;
}

bool DBLibrary::Lookup(CRC const& crc, HBSerialKey<5>& key) const {
  HBFile* const file = GetFileUser().GetMainFile();
  if (!file) return false;
  std::vector<HBSerialKey<5>> const same = LibraryEntry::FindByDigest(file, mTable, crc);
  if (same.empty()) return false;
  key = same.front();
  return true;
}

std::vector<HBSerialKey<5>> DBLibrary::GetGlyphs() const {
  HBFile* const file = GetFileUser().GetMainFile();
  return file ? LibraryEntry::GetGlyphs(file, mTable) : std::vector<HBSerialKey<5>>();
}

void DBLibrary::NotifyListChange() const {
  HBKey<15> path = GetCatalogKeyPath();
  path.Append(KIndex);
  GetFileUser().NotifyCatalogChange(path, true);
}

DBError DBLibrary::AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                        HBAbstractKey const& key, std::int32_t delta) {
  if (key == KUnknown) return 0;
  Error const error = DBContainerStore::Get().AdjustReferenceCount(fileUser, table, key, delta);
  if (error == 0 && delta < 0) DBContainerStore::Get().Sweep(fileUser);
  return error;
}

// --- One member --------------------------------------------------------------------------------------------

DBLibraryMember::DBLibraryMember(DBLibrary& library, HBAbstractKey const& key)
    : DBCatalogMember(library, key) {}

DBLibrary& DBLibraryMember::GetLibrary() const { return static_cast<DBLibrary&>(GetParentCatalog()); }

DBError DBLibraryMember::Get(DBBinaryData& value) const {
  value.Reset(&GetFileUser(), GetLibrary().GetTableKey(), GetKey());
  return value.GetStored() ? 0 : kErrorMissing;
}

DBError DBLibraryMember::Set(DBBinaryData const& value) {
  if (Exists()) return kErrorNotPossible;
  DBBinaryData copy = value;
  if (DBError const error = copy.Save(GetFileUser(), GetLibrary().GetTableKey(), KNull, nullptr, nullptr);
      error != 0)
    return error;
  SetKey(copy.GetKey());
  mStored = copy.GetStored();
  return 0;
}

DBError DBLibraryMember::Duplicate(DBCatalogMember const& source) {
  auto const* const member = dynamic_cast<DBLibraryMember const*>(&source);
  DBBinaryData value;
  if (!member) return kErrorNotPossible;
  DBError const error = member->Get(value);
  return error != 0 ? error : Set(value);
}

DBError DBLibraryMember::GetDataIntoByteBuffer(QuadChar const& type, ByteBuffer& data) const {
  std::shared_ptr<DBStoredContainer> const stored =
      DBContainerStore::Get().Hold(GetFileUser(), GetLibrary().GetTableKey(), GetKey());
  return stored ? DBError(stored->OpenStream(type, data)) : DBError(kErrorMissing);
}

DBError DBLibraryMember::GetDataIntoBlobProxy(QuadChar const& type, BlobProxy& data) const {
  ByteBuffer buffer;
  if (DBError const error = GetDataIntoByteBuffer(type, buffer); error != 0) return error;
  return buffer.ForEachPart([&data](unsigned char const* bytes, std::uint32_t size) -> Error {
    data.Append(bytes, size);
    return 0;
  });
}

bool DBLibraryMember::HasFullyLoadedBinaryStream(QuadChar const& type) const {
  HBFile* const file = GetFileUser().GetMainFile();
  HBPosition node;
  return file && node.GetAnchor(file, LibraryEntry::GetPath(GetLibrary().GetTableKey(), GetKey())) &&
         node.NodeExists(DBBinaryData::MakeDataKey(type));
}

std::uint32_t DBLibraryMember::GetReferenceCount() const {
  DBFile* const file = GetFileUser().GetMainFile();
  HBSerialKey<5> const& table = GetLibrary().GetTableKey();
  if (!file || !file->GetHost()) return file ? LibraryEntry::GetCount(file, table, GetKey()) : 0;
  std::uint32_t count = 0;  // the copy has an old one
  Error const error =
      DBHostContainers::Get().AdjustReferenceCount(GetFileUser(), table, HBSerialKey<5>(GetKey()), 0, count);
  return error == 0 ? count : 0;
}

std::uint32_t DBLibraryMember::AdjustReferenceCount(std::int32_t delta) {
  static_cast<void>(
      DBLibrary::AdjustReferenceCount(GetFileUser(), GetLibrary().GetTableKey(), GetKey(), delta));
  return GetReferenceCount();
}

DBError DBLibraryMember::SetGlyph(bool isGlyph) {
  DBFile* const file = GetFileUser().GetMainFile();
  if (!file || file->IsReadOnly() || file->GetHost()) return kErrorNotPossible;
  bool const found = LibraryEntry::SetGlyph(file, GetLibrary().GetTableKey(), GetKey(), isGlyph);
  ClearCachedData();
  return found ? 0 : kErrorMissing;
}

DBError DBLibraryMember::Open(bool) { return kErrorNotPossible; }

DBError DBLibraryMember::Delete(InteractiveErrorHandler*) {
  if (!Exists()) return kErrorMissing;
  if (GetReferenceCount() != 0) return kErrorInUse;
  mStored.reset();  // what it has brought would stay for its own sake
  static_cast<ContainerStore&>(DBContainerStore::Get()).SweepAll(GetFileUser());
  return Exists() ? kErrorInUse : 0;
}

}  // namespace Velmar
