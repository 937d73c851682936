#include "DBBinaryData.h"

#include <algorithm>

#include "HBStreams.h"
#include "support/File.h"
#include "vaultine/values/CollectedBytes.h"
#include "vaultine/values/DBContainerStore.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

struct DBBinaryData::Addition {
  CollectedBytes bytes;
  unistring name;  // of the file that the whole value is to be made from
  std::uint32_t index = ~0u;
};

namespace {

constexpr std::uint32_t kWindow = 64 << 10;

// Copies of a value may go to other threads, so none shares its place in a file.
ByteBuffer CopyBuffer(ByteBuffer const& buffer) {
  ByteBuffer copy;
  if (CollectedBytes::Share(buffer, copy)) return copy;
  auto const* const stream = dynamic_cast<FileBackedIStream const*>(buffer.GetStream().get());
  if (!stream) return buffer;
  return copy.Reset(new FileBackedIStream(stream->GetFile(), kWindow)) == 0 ? copy : buffer;
}

// Whether it lies in a file that others may write.
bool MayChange(ByteBuffer const& buffer) {
  auto const* const stream = dynamic_cast<FileBackedIStream const*>(buffer.GetStream().get());
  return stream && !stream->GetFile()->IsDeleteOnClose();
}

void Feed(CRCContext& context, QuadChar const& type) {
  HBKey<5> const key = DBBinaryData::MakeDataKey(type);
  context.Update(key.GetKeyString() + 2, 4);
}

}  // namespace

// --- Life --------------------------------------------------------------------------------------------------

DBBinaryData& DBBinaryData::operator=(DBBinaryData const& other) {
  if (this == &other) return *this;
  std::vector<DataStream> streams;
  for (DataStream const& stream : other.mStreams) {
    // What the table has each copy opens for itself.
    bool const isEdited = stream.IsEdited();
    bool const isLeft = !stream.buffer || (stream.isStored && stream.buffer->IsStreamed() && !isEdited);
    auto copy = isLeft ? nullptr : std::make_unique<ByteBuffer>(CopyBuffer(*stream.buffer));
    std::uint64_t const content = isEdited ? ~std::uint64_t() : isLeft ? 0 : copy->GetContentNumber();
    streams.push_back(
        {stream.type, std::move(copy), stream.GetSize(), stream.isStored, stream.addition, content});
  }
  mStreams = std::move(streams);
  mSourceFile = other.mSourceFile;
  mTable = other.mTable;
  mKey = other.mKey;
  mStored = other.mStored;
  mCRC = other.mCRC;
  mCRCIsValid = other.mCRCIsValid;
  mIsChanged = other.mIsChanged;
  mDeferred = other.mDeferred;
  return *this;
}

void DBBinaryData::Reset(DBFileUser const* fileUser, HBSerialKey<5> const& table, HBAbstractKey const& key) {
  HBSerialKey<5> const entry(key);  // it may be our own
  RemoveAll();
  mDeferred = nullptr;
  mSourceFile = fileUser ? DBValueContext::Get().GetOpening(*fileUser) : 0;
  mTable = table;
  mKey = entry;
  if (fileUser && !(mKey == KUnknown)) Bind(DBContainerStore::Get().Hold(*fileUser, mTable, mKey));
}

void DBBinaryData::Bind(std::shared_ptr<DBStoredContainer> stored) {
  mStreams.clear();
  mCRCIsValid = mIsChanged = false;
  mStored = std::move(stored);
  std::vector<DBStoredContainer::Stream> table;
  if (!mStored || mStored->ReadTable(table, mCRC) != 0) return;
  for (DBStoredContainer::Stream const& stream : table)
    mStreams.push_back({stream.type, nullptr, stream.size, true, nullptr});
  mCRCIsValid = true;
}

void DBBinaryData::RemoveAll() noexcept {
  mStreams.clear();
  mStored = nullptr;
  mKey = KUnknown;
  mCRCIsValid = mIsChanged = false;
}

// --- Streams -----------------------------------------------------------------------------------------------

QuadChar DBBinaryData::GetType(std::int32_t index) const noexcept {
  return index >= 0 && index < GetCount() ? mStreams[index].type : QuadChar();
}

std::uint32_t DBBinaryData::GetSize(std::int32_t index) const noexcept {
  return index >= 0 && index < GetCount() ? mStreams[index].GetSize() : 0;
}

std::int32_t DBBinaryData::GetIndex(QuadChar const& type) const noexcept {
  std::int32_t found = -1;
  for (std::int32_t i = 0; i < GetCount(); ++i) {
    if (!(mStreams[i].type == type)) continue;
    found = i;
    if (GetSize(i) != 0) break;
  }
  return found;
}

void DBBinaryData::NoteChange(QuadChar const& type) noexcept {
  mCRCIsValid = mCRCIsValid && type.IsExcludedFromCRC();
  mIsChanged = true;
}

void DBBinaryData::NoteEdits() noexcept {
  for (DataStream& stream : mStreams) {
    if (!stream.IsEdited()) continue;
    NoteChange(stream.type);
    stream.isStored = false;
    stream.content = stream.buffer->GetContentNumber();
  }
}

ByteBuffer& DBBinaryData::Add(QuadChar const& type) {
  NoteChange(type);
  auto const at = std::find_if(mStreams.begin(), mStreams.end(),
                               [&](DataStream const& stream) { return !(stream.type < type); });
  return *mStreams.insert(at, DataStream{type, std::make_unique<ByteBuffer>()})->buffer;
}

bool DBBinaryData::Remove(QuadChar const& type) {
  auto const at = std::find_if(mStreams.begin(), mStreams.end(),
                               [&](DataStream const& stream) { return stream.type == type; });
  if (at == mStreams.end()) return false;
  mStreams.erase(at);
  NoteChange(type);
  return true;
}

void DBBinaryData::SetType(std::int32_t index, QuadChar const& type) {
  ByteBuffer* data = nullptr;
  if (index < 0 || index >= GetCount()) return;
  // The table knows it by its old type. What can't be read stays unread.
  if (GetData(index, data) == 0) static_cast<void>(data->LoadFromStream());
  NoteChange(mStreams[index].type);
  NoteChange(type);
  mStreams[index].type = type;
  mStreams[index].isStored = false;
}

Error DBBinaryData::GetData(std::int32_t index, ByteBuffer*& data) {
  data = nullptr;
  if (Error const error = LoadStream(index); error != 0) return error;
  data = mStreams[index].buffer.get();
  return 0;
}

Error DBBinaryData::GetData(QuadChar const& type, ByteBuffer*& data) {
  bool const master =
      type == QuadChar::kType_main || (type == QuadChar::kType_MAIN && GetSize(GetIndex(type)) == 0);
  return GetData(GetIndex(master ? GetMasterType() : type), data);
}

Error DBBinaryData::GetData(std::int32_t index, std::uint32_t offset, std::uint32_t length, void* to) {
  ByteBuffer* data = nullptr;
  Error const error = GetData(index, data);
  return error != 0 ? error : data->Get(offset, length, to);
}

std::string DBBinaryData::ReadStart(QuadChar const& type, std::size_t length) {
  std::string bytes(length, '\0');
  ByteBuffer* data = nullptr;
  return GetData(GetIndex(type), data) == 0 && data->Get(0, length, bytes.data()) == 0 ? bytes
                                                                                       : std::string();
}

// --- In pieces ---------------------------------------------------------------------------------------------

DBBinaryData::DataStream* DBBinaryData::FindAddition(std::uint32_t index) noexcept {
  auto const at = std::find_if(mStreams.begin(), mStreams.end(), [&](DataStream const& stream) {
    return stream.addition && stream.addition->index == index;
  });
  return at == mStreams.end() ? nullptr : &*at;
}

std::uint32_t DBBinaryData::BeginAdd(QuadChar const& type) {
  Add(type);
  auto const added = std::find_if(mStreams.begin(), mStreams.end(),
                                  [&](DataStream const& stream) { return stream.type == type; });
  added->addition = std::make_shared<Addition>();
  // Its number is its place, as it is now, unless one that is under way has that: others may come to stand before both.
  auto index = static_cast<std::uint32_t>(added - mStreams.begin());
  while (FindAddition(index)) ++index;
  added->addition->index = index;
  auto const first = static_cast<std::uint32_t>(GetIndex(type));
  return &mStreams[first] == &*added
             ? index
             : first;  // one with data stands for its type, and nothing is added to that
}

Error DBBinaryData::AppendAdd(std::uint32_t index, std::uint32_t length, void const* data) {
  DataStream* const stream = FindAddition(index);
  return stream ? stream->addition->bytes.Add(data, length) : Error(kErrorOutOfRange);
}

Error DBBinaryData::FinishAdd(std::uint32_t index) {
  DataStream* const stream = FindAddition(index);
  if (!stream) return kErrorOutOfRange;
  std::shared_ptr<Addition> const addition = std::exchange(stream->addition, nullptr);
  NoteChange(stream->type);
  if (addition->name.empty()) return addition->bytes.MoveTo(*stream->buffer);
  ByteBuffer bytes;
  Error const error = addition->bytes.MoveTo(bytes);
  return error != 0 ? error : LoadFromByteBuffer(bytes, addition->name);
}

// --- For others --------------------------------------------------------------------------------------------

std::int32_t DBBinaryData::GetPublishedCount() const noexcept {
  return static_cast<std::int32_t>(
      std::count_if(mStreams.begin(), mStreams.end(),
                    [](DataStream const& stream) { return !stream.type.IsReservedType(); }));
}

std::int32_t DBBinaryData::FindPublished(std::int32_t index) const noexcept {
  for (std::int32_t i = 0; i < GetCount() && index >= 0; ++i) {
    if (!mStreams[i].type.IsReservedType() && index-- == 0) return i;
  }
  return -1;
}

std::int32_t DBBinaryData::GetPublishedIndex(QuadChar const& type) const noexcept {
  std::int32_t const index = GetIndex(type);
  if (index < 0 || type.IsReservedType()) return -1;
  return static_cast<std::int32_t>(
      std::count_if(mStreams.begin(), mStreams.begin() + index,
                    [](DataStream const& stream) { return !stream.type.IsReservedType(); }));
}

Error DBBinaryData::PublishedAdd(QuadChar const& type, std::uint32_t length, void const* data) {
  if (Error const error = LoadAllAndDisconnect(); error != 0) return error;
  return type.IsReservedType() ? Error(kErrorNotPossible) : Add(type, length, data);
}

bool DBBinaryData::PublishedRemove(QuadChar const& type) {
  return LoadAllAndDisconnect() == 0 && !type.IsReservedType() && Remove(type);
}

Error DBBinaryData::PublishedBeginAdd(QuadChar const& type, std::uint32_t& index) {
  if (Error const error = LoadAllAndDisconnect(); error != 0) return error;
  if (type.IsReservedType()) return kErrorNotPossible;
  index = BeginAdd(type);
  return 0;
}

std::uint32_t DBBinaryData::PublishedConstructAdd(unistring const& fileName) {
  std::uint32_t const index = BeginAdd(QuadChar());
  if (DataStream* const stream = FindAddition(index)) stream->addition->name = fileName;
  return index;
}

// --- The whole value ---------------------------------------------------------------------------------------

Error DBBinaryData::GetCRC(CRC& crc) {
  NoteEdits();
  if (!mCRCIsValid) {
    CRCContext context;
    bool mayChange = false;
    for (std::int32_t i = 0; i < GetCount(); ++i) {
      if (mStreams[i].type.IsExcludedFromCRC()) continue;
      ByteBuffer* data = nullptr;
      Feed(context, mStreams[i].type);
      Error error = GetData(i, data);
      if (error == 0) error = context.Update(*data);
      if (error != 0) return error;
      mayChange = mayChange || MayChange(*data);
    }
    mCRC = context.Get();
    mCRCIsValid = !mayChange;
  }
  crc = mCRC;
  return 0;
}

// That of a file outside is known without reading it; of an encrypted one only that of its encrypted bytes.
unistring DBBinaryData::GetMasterMD5() {
  QuadChar const type = GetMasterType();
  if (type == QuadChar()) return {};
  DBContainerPlace place;
  DBContainerFile file;
  if (GetPlace(place) && !place.IsSecure() && GetExternalFile(type, file))
    return file.digest.ConvertToBase16String();
  if (IsFromCistern()) {
    if (unistring digest = GetServerURL(kDigest); !digest.empty()) return digest;
  }
  CRCContext context;
  ByteBuffer* data = nullptr;
  return GetData(type, data) == 0 && context.Update(*data) == 0 ? context.Get().ConvertToBase16String()
                                                                : unistring();
}

bool DBBinaryData::IsEqual(DBBinaryData& a, DBBinaryData& b) {
  CRC crcA;
  CRC crcB;
  return &a == &b || (a.GetCRC(crcA) == 0 && b.GetCRC(crcB) == 0 && crcA == crcB);
}

int DBBinaryData::Compare(DBBinaryData& a, DBBinaryData& b) {
  std::uint32_t const sizeA = a.GetMasterSize();
  std::uint32_t const sizeB = b.GetMasterSize();
  return (sizeA > sizeB) - (sizeA < sizeB);
}

std::uint64_t DBBinaryData::GetMemoryFootprint() const noexcept {
  std::uint64_t size = sizeof *this;
  for (DataStream const& stream : mStreams)
    size += sizeof stream + (stream.buffer && !stream.buffer->IsStreamed() ? stream.buffer->GetSize() : 0);
  return size;
}

HBKey<5> DBBinaryData::MakeDataKey(QuadChar const& type) {
  std::uint32_t const value = type.GetValue();
  unsigned char const bytes[4] = {static_cast<unsigned char>(value), static_cast<unsigned char>(value >> 8),
                                  static_cast<unsigned char>(value >> 16),
                                  static_cast<unsigned char>(value >> 24)};
  return HBKey<5>(bytes, 4);
}

QuadChar DBBinaryData::ExtractDataType(HBKey<5> const& key) noexcept {
  if (key.Length() != 5) return {};
  return QuadChar(static_cast<std::uint32_t>(key[2]) | static_cast<std::uint32_t>(key[3]) << 8 |
                  static_cast<std::uint32_t>(key[4]) << 16 | static_cast<std::uint32_t>(key[5]) << 24);
}

// --- Stored values -----------------------------------------------------------------------------------------

bool DBBinaryData::IsStoredIn(DBFileUser const& fileUser, HBSerialKey<5> const& table) const noexcept {
  return mStored && !mIsChanged && mSourceFile == DBValueContext::Get().GetOpening(fileUser) &&
         mTable == table &&
         std::none_of(mStreams.begin(), mStreams.end(), [](auto const& stream) { return stream.IsEdited(); });
}

bool DBBinaryData::IsFullyLoaded() const noexcept {
  return mKey == KUnknown || std::all_of(mStreams.begin(), mStreams.end(),
                                         [](DataStream const& stream) { return stream.buffer != nullptr; });
}

bool DBBinaryData::IsFullyUnloaded() const noexcept {
  return !(mKey == KUnknown) && std::none_of(mStreams.begin(), mStreams.end(), [](DataStream const& stream) {
    return stream.buffer != nullptr;
  });
}

Error DBBinaryData::LoadStream(std::int32_t index) {
  if (index < 0 || index >= GetCount()) return kErrorMissing;
  DataStream& stream = mStreams[index];
  if (stream.buffer) return 0;
  if (!mStored) return kErrorMissing;
  if (!mStored->IsHere(stream.type)) {
    if (Error const error = DBContainerStore::Get().Fetch(*this, stream.type); error != 0) return error;
  }
  auto buffer = std::make_unique<ByteBuffer>();
  if (Error const error = mStored->OpenStream(stream.type, *buffer); error != 0) return error;
  stream.content = buffer->GetContentNumber();
  stream.buffer = std::move(buffer);
  return 0;
}

Error DBBinaryData::LoadAll() {
  Error first;
  for (std::int32_t i = 0; i < GetCount(); ++i) first.Set(LoadStream(i));
  return first;
}

Error DBBinaryData::LoadAllAndDisconnect() {
  if (mKey == KUnknown) {  // some of it may be read from a node of a database, which can go as well
    Error first;
    for (DataStream& stream : mStreams) {
      bool const isOfDatabase =
          stream.buffer && dynamic_cast<HBCharIStream const*>(stream.buffer->GetStream().get());
      if (isOfDatabase) first.Set(stream.buffer->LoadFromStream());
    }
    return first;
  }
  Error first = LoadAll();
  for (DataStream& stream : mStreams) {
    if (first == 0) first = stream.buffer->LoadFromStream();
  }
  if (first != 0) return first;
  std::erase_if(mStreams, [](DataStream const& stream) {
    return stream.type == QuadChar::kType_REMO || stream.type == QuadChar::kType_ENCR ||
           stream.type.IsRemoteType();
  });
  for (DataStream& stream : mStreams) stream.isStored = false;
  mStored = nullptr;
  mSourceFile = 0;
  mTable = mKey = KUnknown;
  mCRCIsValid = false;
  return 0;
}

// Only what the table has can be read again.
void DBBinaryData::Unload(std::int32_t index) {
  NoteEdits();
  if (index < 0 || index >= GetCount() || !mStreams[index].isStored) return;
  DataStream& stream = mStreams[index];
  stream.size = stream.GetSize();
  stream.buffer.reset();
}

void DBBinaryData::UnloadAll() {
  for (std::int32_t i = 0; i < GetCount(); ++i) Unload(i);
}

// What was in memory is read from the file from now on.
Error DBBinaryData::Save(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBAbstractKey const& field,
                         DBCursor const* cursor, Task* task) {
  NoteEdits();
  // Streams of one type have one place there. It is for the one that is read.
  for (std::int32_t i = GetCount() - 1; i >= 0; --i) {
    QuadChar const type = mStreams[i].type;
    if (GetIndex(type) == i) continue;
    mStreams.erase(mStreams.begin() + i);
    NoteChange(type);
  }
  HBSerialKey<5> key;
  std::shared_ptr<DBStoredContainer> stored;
  if (Error const error =
          DBContainerStore::Get().Save(*this, fileUser, table, field, cursor, task, key, stored);
      error != 0)
    return error;
  mSourceFile = DBValueContext::Get().GetOpening(fileUser);
  mTable = table;
  mKey = key;
  if (stored != mStored || mIsChanged) Bind(std::move(stored));
  return 0;
}

Error DBBinaryData::AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                         HBAbstractKey const& key, std::int32_t delta) {
  return DBContainerStore::Get().AdjustReferenceCount(fileUser, table, key, delta);
}

}  // namespace Velmar
