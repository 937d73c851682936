#include "DBSortSpec.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "HBStreams.h"

namespace Velmar {

// In files and on the wire, numbers big-endian:
//   flags 2 bytes · number of entries 2 bytes · the entries:
//   field · summary field · key of the value list · order 1 byte · language 4 bytes
// A field reference is its table's key, its own key and its repetition in 2 bytes; a key is the byte of its
// length and its bytes. No entries and no flags are 00 00 00 00.

VELMAR_EXPORT bool operator==(DBSortSpec::Entry const& a, DBSortSpec::Entry const& b) noexcept {
  return a.mField == b.mField && a.mSummary == b.mSummary && a.mValueList == b.mValueList &&
         a.mOrder == b.mOrder && a.mLocale == b.mLocale;
}

VELMAR_EXPORT bool operator<(DBSortSpec::Entry const& a, DBSortSpec::Entry const& b) noexcept {
  if (!(a.mField == b.mField)) return a.mField < b.mField;
  if (!(a.mSummary == b.mSummary)) return a.mSummary < b.mSummary;
  if (int const order = a.mValueList.Compare(b.mValueList)) return order < 0;
  if (a.mOrder != b.mOrder) return static_cast<std::int8_t>(a.mOrder) < static_cast<std::int8_t>(b.mOrder);
  return a.mLocale < b.mLocale;
}

bool DBSortSpec::Entry::Read(SwapIStream& stream) {
  if (!mField.Read(stream) || !mSummary.Read(stream)) return false;
  unsigned char key[6] = {stream.GetByte()};
  if (key[0] > 5 || !stream.GetBytes(key + 1, key[0]) || !HBAbstractKey::IsValid(key)) {
    stream.SetFailed();
    return false;
  }
  mValueList = HBKey<5>(key);
  mOrder = stream.GetByte();
  mLocale = static_cast<Locale::Type>(stream.Get<std::int32_t>());
  return !stream.HasFailed();
}

void DBSortSpec::Entry::Write(SwapOStream& stream) const {
  mField.Write(stream);
  mSummary.Write(stream);
  stream.PutKey(mValueList.GetKeyString()).Put(mOrder).Put(std::int32_t{mLocale});
}

void DBSortSpec::Entry::UpdateCRC(CRCContext& context) const {
  mField.UpdateCRC(context);
  mSummary.UpdateCRC(context);
  context.Update(mValueList.GetKeyString(), mValueList.Length() + 1);
  context.Update(&mOrder, 1);
  context.Update(mLocale);
}

bool DBSortSpec::Read(SwapIStream& stream) {
  mEntries.clear();
  stream.Get(mFlags);
  std::uint16_t const count = stream.Get<std::uint16_t>();
  Entry entry;
  for (std::uint16_t i = 0; i < count && entry.Read(stream); ++i) mEntries.push_back(entry);
  return !stream.HasFailed();
}

void DBSortSpec::Write(SwapOStream& stream) const {
  stream.Put(mFlags).Put(static_cast<std::uint16_t>(mEntries.size()));
  for (Entry const& entry : mEntries) entry.Write(stream);
}

bool DBSortSpec::Read(HBPosition const& position, HBAbstractKey const& key) {
  HBCharIStream stream(position, key);
  return stream.GetNodeState() != HBPosition::kNoNode && Read(static_cast<SwapIStream&>(stream));
}

void DBSortSpec::Write(HBPosition const& position, HBAbstractKey const& key) const {
  HBCharOStream stream(position, key);
  Write(static_cast<SwapOStream&>(stream));
}

void DBSortSpec::UpdateCRC(CRCContext& context) const {
  for (Entry const& entry : mEntries) entry.UpdateCRC(context);
}

CRC DBSortSpec::GetCRC() const {
  CRCContext context;
  UpdateCRC(context);
  return context.Get();
}

void DBSortSpec::GetCRCKey(HBAbstractKey& key) const { key.Set(GetCRC().GetBytes(), CRC::kSize); }

VELMAR_EXPORT bool operator<(DBSortSpec const& a, DBSortSpec const& b) noexcept {
  return a.mEntries == b.mEntries ? a.mFlags < b.mFlags : a.mEntries < b.mEntries;
}

// --- Looking for fields ------------------------------------------------------------------------------------

std::uint16_t DBSortSpec::FindEntryLevel(DBFieldSpec const& field) const noexcept {
  auto const at = std::find_if(mEntries.begin(), mEntries.end(),
                               [&](Entry const& entry) { return entry.GetFieldSpec() == field; });
  return static_cast<std::uint16_t>(mEntries.end() - at);
}

std::uint16_t DBSortSpec::FindEntryLevelByBaseTable(DBFileUser const& ownNames, DBFileUser const& fieldNames,
                                                    DBFieldSpec const& field) const {
  DBTableProxy const& table = fieldNames.GetTableProxy(field.GetTableKey());
  auto const at = std::find_if(mEntries.begin(), mEntries.end(), [&](Entry const& entry) {
    return entry.GetFieldSpec().GetFieldKey() == field.GetFieldKey() &&
           &ownNames.GetTableProxy(entry.GetFieldSpec().GetTableKey()) == &table;
  });
  return static_cast<std::uint16_t>(mEntries.end() - at);
}

bool DBSortSpec::HasTable(HBSerialKey<5> const& table) const noexcept {
  return std::any_of(mEntries.begin(), mEntries.end(), [&](Entry const& entry) {
    return entry.GetFieldSpec().GetTableKey() == table || entry.GetSummarySpec().GetTableKey() == table;
  });
}

bool DBSortSpec::HasField(DBFieldSpec const& field) const noexcept {
  auto const same = [&](DBFieldSpec const& other) {
    return other.GetTableKey() == field.GetTableKey() && other.GetFieldKey() == field.GetFieldKey();
  };
  return std::any_of(mEntries.begin(), mEntries.end(), [&](Entry const& entry) {
    return same(entry.GetFieldSpec()) || same(entry.GetSummarySpec());
  });
}

bool DBSortSpec::ToggleEntryOrder(DBFieldSpec const& field, bool removeIfDescending) {
  std::uint16_t const level = FindEntryLevel(field);
  if (level == 0) return false;
  auto const entry = mEntries.end() - level;
  if (entry->GetSortOrder() == Entry::kAscending) {
    entry->SetSortOrder(Entry::kDescending);
  } else if (removeIfDescending) {
    mEntries.erase(entry);
  } else {
    entry->SetSortOrder(Entry::kAscending);
  }
  return true;
}

bool DBSortSpec::RemoveEntry(DBFieldSpec const& field) {
  std::uint16_t const level = FindEntryLevel(field);
  if (level != 0) mEntries.erase(mEntries.end() - level);
  return level != 0;
}

}  // namespace Velmar
