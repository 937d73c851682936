#include "DBBinaryData.h"

#include <algorithm>

#include "support/Path.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

namespace {

constexpr int kNotBuiltYet = kErrorNotPossible;

// Streams that only describe the value and never stand for it.
bool IsDescription(QuadChar const& type) noexcept {
  switch (type.GetValue()) {
    case QuadChar::kType_MAIN:
    case QuadChar::kType_main:
    case QuadChar::kType_FNAM:
    case QuadChar::kType_SIZE:
    case QuadChar::kType_DPI:
    case QuadChar::kType_ROT8:
    case QuadChar::kType_FORK:
    case QuadChar::kType_SIGN:
    case QuadChar::kType_REMO:
    case QuadChar::kType_ENCR:
    case QuadChar::kType_META:
    case QuadChar::kType_GLYPH:
    case QuadChar::kType_VQLConst:
    case QuadChar::kType_BARCODE:
      return true;
    default:
      return false;
  }
}

}  // namespace

void DBBinaryData::Reset(DBFileUser const* fileUser, HBSerialKey<5> const& table, HBAbstractKey const& key) {
  RemoveAll();
  mSourceFile = fileUser ? DBValueContext::Get().GetOpening(*fileUser) : 0;
  mTable = table;
  mKey = key;
}

void DBBinaryData::RemoveAll() noexcept {
  mStreams.clear();
  mKey = KUnknown;
  mCRCIsValid = false;
}

// --- Streams -----------------------------------------------------------------------------------------------

QuadChar DBBinaryData::GetType(std::int32_t index) const noexcept {
  return index >= 0 && index < GetCount() ? mStreams[index].type : QuadChar();
}

std::uint32_t DBBinaryData::GetSize(std::int32_t index) const noexcept {
  return index >= 0 && index < GetCount() ? static_cast<std::uint32_t>(mStreams[index].buffer.GetSize()) : 0;
}

std::int32_t DBBinaryData::GetIndex(QuadChar const& type) const noexcept {
  std::int32_t found = -1;
  for (std::int32_t i = 0; i < GetCount(); ++i) {
    if (!(mStreams[i].type == type)) continue;
    found = i;
    if (mStreams[i].buffer.GetSize() != 0) break;
  }
  return found;
}

ByteBuffer& DBBinaryData::Add(QuadChar const& type) {
  mCRCIsValid = false;
  auto const at = std::find_if(mStreams.begin(), mStreams.end(),
                               [&](DataStream const& stream) { return !(stream.type < type); });
  return mStreams.insert(at, DataStream{type, {}})->buffer;
}

bool DBBinaryData::Remove(QuadChar const& type) {
  auto const at = std::find_if(mStreams.begin(), mStreams.end(),
                               [&](DataStream const& stream) { return stream.type == type; });
  if (at == mStreams.end()) return false;
  mStreams.erase(at);
  mCRCIsValid = false;
  return true;
}

Error DBBinaryData::GetData(std::int32_t index, ByteBuffer*& data) {
  data = index >= 0 && index < GetCount() ? &mStreams[index].buffer : nullptr;
  return data ? 0 : kErrorMissing;
}

Error DBBinaryData::GetData(QuadChar const& type, ByteBuffer*& data) {
  bool const master =
      type == QuadChar::kType_main || (type == QuadChar::kType_MAIN && GetSize(GetIndex(type)) == 0);
  return GetData(GetIndex(master ? GetMasterType() : type), data);
}

// --- The whole value ---------------------------------------------------------------------------------------

QuadChar DBBinaryData::GetMasterType() {
  std::int32_t const main = GetIndex(QuadChar::kType_MAIN);
  unsigned char bytes[4];
  if (main >= 0 && mStreams[main].buffer.Get(0, sizeof bytes, bytes) == 0) {
    QuadChar const type(static_cast<std::uint32_t>(bytes[0]) | static_cast<std::uint32_t>(bytes[1]) << 8 |
                        static_cast<std::uint32_t>(bytes[2]) << 16 |
                        static_cast<std::uint32_t>(bytes[3]) << 24);
    if (!(type == QuadChar())) return type;
  }
  auto const at = std::find_if(mStreams.begin(), mStreams.end(),
                               [](DataStream const& stream) { return !IsDescription(stream.type); });
  return at == mStreams.end() ? QuadChar() : at->type;
}

std::uint32_t DBBinaryData::GetMasterSize() { return GetSize(GetIndex(GetMasterType())); }

bool DBBinaryData::IsExportable() { return !(GetMasterType() == QuadChar()); }

// The name of its file, which stands in a list of paths.
unistring DBBinaryData::ConvertToText() {
  ByteBuffer* name = nullptr;
  if (GetData(QuadChar::kType_FNAM, name) != 0)
    return GetIndex(QuadChar::kType_snd) >= 0 ? unistring(u"?") : unistring();
  std::vector<UniversalPath> paths;
  return ByteBufferToUniversalPathList(*name, paths) && !paths.empty() ? paths.front().GetName()
                                                                       : unistring();
}

CRC const& DBBinaryData::GetCRC() {
  if (mCRCIsValid) return mCRC;
  CRCContext context;
  for (DataStream& stream : mStreams) {
    if (stream.type == QuadChar::kType_ENCR) continue;
    std::uint32_t const type = stream.type.GetValue();
    unsigned char const bytes[4] = {static_cast<unsigned char>(type), static_cast<unsigned char>(type >> 8),
                                    static_cast<unsigned char>(type >> 16),
                                    static_cast<unsigned char>(type >> 24)};
    context.Update(bytes, sizeof bytes);
    for (std::uint64_t at = 0; at < stream.buffer.GetSize();) {
      unsigned char const* data = nullptr;
      std::uint32_t available = 0;
      if (stream.buffer.GetUnitPointer(at, data, available) != 0 || available == 0) break;
      context.Update(data, available);
      at += available;
    }
  }
  mCRC = context.Get();
  mCRCIsValid = true;
  return mCRC;
}

std::uint64_t DBBinaryData::GetMemoryFootprint() const noexcept {
  std::uint64_t size = sizeof *this;
  for (DataStream const& stream : mStreams)
    size += sizeof stream + (stream.buffer.IsStreamed() ? 0 : stream.buffer.GetSize());
  return size;
}

int DBBinaryData::Compare(DBBinaryData& a, DBBinaryData& b) {
  std::uint32_t const sizeA = a.GetMasterSize();
  std::uint32_t const sizeB = b.GetMasterSize();
  return (sizeA > sizeB) - (sizeA < sizeB);
}

// --- NOT BUILT YET -----------------------------------------------------------------------------------------

Error DBBinaryData::LoadAll() { return mKey == KUnknown ? 0 : kNotBuiltYet; }
Error DBBinaryData::Save(DBFileUser const&, HBSerialKey<5> const&, HBAbstractKey const&, DBCursor const*,
                         Task*) {
  return kNotBuiltYet;
}
Error DBBinaryData::AdjustReferenceCount(DBFileUser const&, HBSerialKey<5> const&, HBAbstractKey const&,
                                         std::int32_t) {
  return kNotBuiltYet;
}

}  // namespace Velmar
