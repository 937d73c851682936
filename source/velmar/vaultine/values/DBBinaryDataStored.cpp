// The form in which files have values.

#include <algorithm>

#include "DBBinaryData.h"
#include "DBKeys.h"
#include "HBStreams.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

// Below the node of a value lie the list of its streams under 02, the digest of all that counts under 04, and the bytes of
// each stream under its type.

std::string DBStoredContainer::PackTable(std::vector<Stream> const& streams) {
  std::string bytes;
  bytes += static_cast<char>(streams.size() >> 8);
  bytes += static_cast<char>(streams.size());
  for (Stream const& stream : streams) {
    bytes.append(reinterpret_cast<char const*>(DBBinaryData::MakeDataKey(stream.type).GetKeyString()) + 2, 4);
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(stream.size >> shift);
  }
  return bytes;
}

std::vector<DBStoredContainer::Stream> DBStoredContainer::UnpackTable(std::string_view bytes) {
  std::vector<Stream> streams;
  for (std::size_t at = 2; at + 8 <= bytes.size(); at += 8) {
    HBKey<5> const type(&bytes[at], 4);
    streams.push_back({DBBinaryData::ExtractDataType(type),
                       GetBig32(reinterpret_cast<unsigned char const*>(&bytes[at + 4]))});
  }
  return streams;
}

Error DBBinaryData::SaveToPosition(HBPosition& position, bool forTransfer) {
  std::vector<HBKey<5>> gone;
  position.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) {
    if (key.Length() == 5 && GetIndex(ExtractDataType(HBKey<5>(key))) < 0) gone.emplace_back(key);
  });
  for (HBKey<5> const& key : gone) position.Delete(key);
  bool const isOutside = GetIndex(QuadChar::kType_REMO) >= 0;
  std::vector<DBStoredContainer::Stream> streams;
  for (std::int32_t i = 0; i < GetCount(); ++i) {
    QuadChar const type = GetType(i);
    if (forTransfer ? type.IsRemoteType() : isOutside && type.IsRemotableType() && IsStreamBacked(type))
      continue;
    if (GetIndex(type) != i) continue;  // those of one type have one place, and this is the one that is read
    ByteBuffer* data = nullptr;
    if (Error const error = GetData(i, data); error != 0) return error;
    position.Put(MakeDataKey(type), *data);
    // It ends where the data can't be read, such as those of a lost host.
    if (HBCharIStream(position, MakeDataKey(type)).SizeOf() != data->GetSize()) return kErrorReadWrite;
    streams.push_back({type, static_cast<std::uint32_t>(data->GetSize())});
  }
  CRC crc;
  if (Error const error = GetCRC(crc); error != 0) return error;
  std::string const table = DBStoredContainer::PackTable(streams);
  position.Put(KType, table.data(), static_cast<std::uint32_t>(table.size()));
  position.Put(KCount, crc.GetBytes(), CRC::kSize);
  return 0;
}

Error DBBinaryData::Load(HBPosition const& position) {
  Reset(nullptr, KUnknown, KUnknown);
  HBCharIStream list(position, KType);
  std::string table(static_cast<std::size_t>(std::min<std::uint64_t>(list.SizeOf(), 2 + 8 * 0xFFFF)), '\0');
  if (table.size() < 2 || !list.GetBytes(table.data(), table.size())) return kErrorMissing;
  std::vector<DBStoredContainer::Stream> const streams = DBStoredContainer::UnpackTable(table);
  for (DBStoredContainer::Stream const& stream : streams) {
    Error const error = Add(stream.type).Reset(new HBCharIStream(position, MakeDataKey(stream.type)));
    if (error != 0) return error;
  }
  HBPosition node(position);
  std::uint32_t size = 0;
  mCRCIsValid =
      node.Get(KCount, mCRC.GetBytes(), size, CRC::kSize) != HBPosition::kNoNode && size == CRC::kSize;
  return streams.size() == GetBig16(reinterpret_cast<unsigned char const*>(table.data())) ? 0 : kErrorMissing;
}

void DBBinaryData::DeferFieldLoading(HBSerialKey<9> const& row, DBFieldSpec const& field) const {
  mDeferred = std::make_shared<DeferredTarget>(DeferredTarget{row, field, KUnknown, -1});
}

void DBBinaryData::DeferLayoutObjectLoading(HBAbstractKey const& object, std::int16_t number) const {
  mDeferred = std::make_shared<DeferredTarget>(DeferredTarget{KUnknown, {}, HBSerialKey<5>(object), number});
}

}  // namespace Velmar
