#include "DBFieldSpec.h"

#include <algorithm>
#include <cstring>

#include "support/Digest.h"
#include "support/Streams.h"

namespace Velmar {

// A field's repetition follows its serial number within the same sub-key, so that repetitions sort by number:
//   1 nothing · 0 and below 00 · 2 to 127 one byte · from 128 on 80 00, 80 01 ...
// With a table the key is one sub-key: 00, the table's sub-key, and the field's with its repetition. Table 80
// 01 and field 05, repetition 2, are 08 07 · 00 · 02 80 01 · 02 05 02. No field has the serial number 0, so
// the 00 tells.

namespace {

// How many bytes a serial number has, by its first one.
std::uint32_t SerialLength(unsigned char first) noexcept {
  std::uint32_t length = 1;
  while (length < 8 && (first & 0x80)) {
    first = static_cast<unsigned char>(first << 1);
    ++length;
  }
  return length;
}

// The field and its repetition out of the bytes of one sub-key.
void Decode(unsigned char const* bytes, std::uint32_t count, HBAbstractKey& field,
            std::int16_t* repetition) noexcept {
  std::uint32_t const serial = count == 0 ? 0 : std::min({SerialLength(bytes[0]), count, 4u});
  if (serial == 0) {
    field = KUnknown;
  } else {
    unsigned char copy[4];
    std::memcpy(copy, bytes, serial);
    field.Set(copy, static_cast<std::int32_t>(serial));
  }
  if (!repetition) return;
  if (count <= serial) {
    *repetition = 1;
  } else if (count == serial + 1) {
    *repetition = bytes[serial];
  } else {
    *repetition = static_cast<std::int16_t>((bytes[serial] << 8) + bytes[serial + 1] + 0x8080);
  }
}

}  // namespace

bool operator<(DBFieldSpec const& a, DBFieldSpec const& b) noexcept {
  if (int const order = a.mTable.Compare(b.mTable)) return order < 0;
  if (int const order = a.mField.Compare(b.mField)) return order < 0;
  return a.mRepetition < b.mRepetition;
}

// --- Keys --------------------------------------------------------------------------------------------------

void DBFieldSpec::AppendRepetition(HBAbstractKey& key, std::int16_t repetition) noexcept {
  if (repetition == 1) return;
  unsigned char suffix[3] = {1, static_cast<unsigned char>(std::max<std::int16_t>(repetition, 0))};
  if (repetition >= 128) {
    suffix[0] = 2;
    suffix[1] = static_cast<unsigned char>(0x80 + ((repetition - 128) >> 8));
    suffix[2] = static_cast<unsigned char>(repetition - 128);
  }
  key.ConjoinData(suffix);
}

void DBFieldSpec::ExtractRepetition(HBAbstractKey const& key, HBAbstractKey& field,
                                    std::int16_t& repetition) noexcept {
  Decode(key.GetKeyString() + 2, key.IsEmpty() ? 0 : key[1], field, &repetition);
}

void DBFieldSpec::StripRepetition(HBAbstractKey const& key, HBAbstractKey& field) noexcept {
  Decode(key.GetKeyString() + 2, key.IsEmpty() ? 0 : key[1], field, nullptr);
}

void DBFieldSpec::GetFieldRepetitionKey(HBAbstractKey& key) const noexcept {
  key = mField;
  AppendRepetition(key, mRepetition);
}

void DBFieldSpec::GetFieldSpecKey(HBKey<15>& key) const noexcept {
  HBKey<15> field;
  GetFieldRepetitionKey(field);
  if (mTable == KUnknown) {
    key = field;
    return;
  }
  unsigned char packed[15] = {0};
  std::uint32_t length = 1;
  for (HBAbstractKey const* part :
       {static_cast<HBAbstractKey const*>(&mTable), static_cast<HBAbstractKey const*>(&field)}) {
    std::memcpy(packed + length, part->GetKeyString() + 1, part->Length());
    length += part->Length();
  }
  key.Set(packed, static_cast<std::int32_t>(length));
}

bool DBFieldSpec::IsPackedKey(HBAbstractKey const& key) noexcept { return key.Length() >= 3 && key[2] == 0; }

void DBFieldSpec::Set(HBAbstractKey const& key) noexcept {
  if (!IsPackedKey(key)) {
    mTable = KUnknown;
    ExtractRepetition(key, mField, mRepetition);
    return;
  }
  unsigned char const* const packed = key.GetKeyString() + 2;
  std::uint32_t const length = std::min<std::uint32_t>(key[1], key.Length() - 1);
  std::uint32_t const table = packed[1];
  mField = KUnknown;
  mRepetition = 1;
  if (table == 0 || table > 4 || 2 + table > length) {
    mTable = KNull;
    return;
  }
  mTable.Set(packed + 2, static_cast<std::int32_t>(table));
  std::uint32_t const field = 2 + table + 1;  // behind its length
  if (field < length) Decode(packed + field, length - field, mField, &mRepetition);
}

// --- Streams -----------------------------------------------------------------------------------------------

void DBFieldSpec::Write(SwapOStream& stream) const {
  stream.PutKey(mTable.GetKeyString()).PutKey(mField.GetKeyString()).Put(mRepetition);
}

bool DBFieldSpec::Read(SwapIStream& stream) {
  for (HBSerialKey<5>* const key : {&mTable, &mField}) {
    unsigned char bytes[6] = {stream.GetByte()};
    if (bytes[0] > 5) {
      stream.SetFailed();
      return false;
    }
    if (!stream.GetBytes(bytes + 1, bytes[0]) || !HBAbstractKey::IsValid(bytes)) return false;
    *key = HBKey<5>(bytes);
  }
  stream.Get(mRepetition);
  return !stream.HasFailed();
}

void DBFieldSpec::UpdateCRC(CRCContext& context) const {
  context.Update(mTable.GetKeyString(), mTable.Length() + 1);
  context.Update(mField.GetKeyString(), mField.Length() + 1);
  unsigned char const repetition[2] = {static_cast<unsigned char>(mRepetition >> 8),
                                       static_cast<unsigned char>(mRepetition)};
  context.Update(repetition, sizeof repetition);
}

// --- Lists -------------------------------------------------------------------------------------------------

void CleanSortedFieldSpecList(std::vector<DBFieldSpec>& list) {
  list.erase(std::unique(list.begin(), list.end()), list.end());
}

bool DBUniqueFieldSpecList::Contains(DBFieldSpec const& field) const noexcept {
  return std::find(mList.begin(), mList.end(), field) != mList.end();
}

bool DBUniqueFieldSpecList::Add(DBFieldSpec const& field) {
  if (Contains(field)) return false;
  mList.push_back(field);
  return true;
}

bool DBUniqueFieldSpecList::Remove(DBFieldSpec const& field) {
  auto const at = std::find(mList.begin(), mList.end(), field);
  if (at == mList.end()) return false;
  mList.erase(at);
  return true;
}

}  // namespace Velmar
