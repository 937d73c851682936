/*
 * Finds the held rows that may match some index keys without reading all of them for each search.
 * AddRows gets the field's Values from Find, lets Follow read the noted rows into it, then looks
 * the keys up by hash. Find must come before Follow, which fills a new Values from the rows that
 * Find has noted. The result holds candidates only, since old entries stay and hashes may
 * coincide.
 */
#include "vaultine/find/HeldKeys.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <new>
#include <string_view>
#include <vector>

#include "DBData.h"
#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBTableProxy.h"
#include "support/MemoryReserve.h"
#include "vaultine/find/DBFinderByIndex.h"

namespace Velmar {

HeldKeys::Values::Values(DBTableProxy& table, HBAbstractKey const& key)
    : field(table.GetFieldCatalog(), key),
      keys(field, 1 << DBIndexTree::kByValue, field.GetFileUser().GetLocale()) {}

// A missing value counts as read: the row still goes into all, as an index may have it by a former
// value.
bool HeldKeys::Values::Add(DBRecordCursor const& record) {
  DBTempDataPtr value;
  DBError const error = DBCursorValues(record).Get(*value, field.GetKey(), field.GetDataType());
  if (error != 0 && error != kErrorMissing) return false;
  all.Add(record.GetRowKey());
  keys.Clear();
  if (error == 0) keys.Add(*value);
  keys.Any([&](std::string_view key) {
    rows.emplace(std::hash<std::string_view>()(key), record.GetRowKey().GetValue());
    return false;
  });
  return true;
}

HeldKeys::Values& HeldKeys::Find(DBHeldRows& held, DBTableProxy& table, HBAbstractKey const& field) {
  std::uint32_t const version = table.GetFileUser().GetLocalSchemaVersion();
  if (std::exchange(mSchemaVersion, version) != version) mFields.clear();
  auto const found = std::find_if(mFields.begin(), mFields.end(),
                                  [&](Values const& values) { return values.field.GetKey() == field; });
  if (found != mFields.end()) return *found;
  // Rows that were read before this field was asked for have to be read again, so all are noted
  // for Follow.
  for (DBHeldRow& row : held) row.NoteValue();
  return mFields.emplace_back(table, field);
}

// Adds those that stay unknown. A calculation that waits is made when somebody asks for it.
void HeldKeys::Follow(DBHeldRows& held, DBTableProxy& table, DBAbstractRidList& unknown) {
  DBRecordCursor record(table.GetFileUser(), table.GetTableKey());
  record.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  for (DBHeldRow** place = &held.noted; DBHeldRow* const row = *place;) {
    record.Set(HBSerialKey<9>(row->row));
    bool const isThere = held.Find(row->row) == row;
    // A row is done when it is no longer held, or when nothing in it is stale and the fields it
    // touches could be read. After a failure it stays noted and is read again next time, which the
    // sets bear.
    bool const isKnown =
        !isThere || (!row->hasStale && std::all_of(mFields.begin(), mFields.end(), [&](Values& values) {
          return (!row->isWhole && !row->Find(values.field.GetKey())) || values.Add(record);
        }));
    if (isKnown) {
      *place = row->nextNoted;
      row->isNoted = false;
    } else {
      if (row->IsWorking()) unknown.Add(record.GetRowKey());
      place = &row->nextNoted;
    }
  }
}

void HeldKeys::AddRows(DBAbstractRidList& rows, DBTableProxy& table, DBField const& field,
                       std::span<std::string const> keys, DBAbstractRidList& indexed) {
  constexpr std::size_t kFewRows = 50;  // are read sooner
  std::vector<DBHeldRows*> const all = table.GetHeldRows();
  // One set of more than 50 rows is enough to go by keys for all: counts of 50 and 51 do so, 50
  // and 50 don't.
  if (field.GetMaxRepetitions() > 1 || table.IsForeignTable() ||
      std::all_of(all.begin(), all.end(),
                  [](DBHeldRows const* held) { return held->GetCount() <= kFewRows; })) {
    DBFinderByIndex::GetChangedRows(rows, table, field);
    return;
  }
  for (DBHeldRows* const held : all) {
    try {
      MemoryReserve::Pause const pause;
      if (!held->known) held->known = std::make_unique<HeldKeys>();
      HeldKeys& known = static_cast<HeldKeys&>(*held->known);
      Values& values = known.Find(*held, table, field.GetKey());
      known.Follow(*held, table, rows);
      for (std::string const& key : keys) {
        std::size_t const hash = std::hash<std::string_view>()(key);
        // Pairs sort by hash, then by row number, so {hash, 0} leads to the first row with this
        // hash.
        for (auto entry = values.rows.lower_bound({hash, 0});
             entry != values.rows.end() && entry->first == hash; ++entry) {
          DBHeldRow const* const row = held->Find(entry->second);
          if (row && row->IsWorking()) rows.Add(HBSerialKey<9>(entry->second));
        }
      }
      DBTempRidList former;
      former.AndRids(indexed, values.all);
      rows.OrRids(former);
    } catch (std::bad_alloc const&) {
      // Nothing is lost with it: the next call makes a new HeldKeys, and its Find notes the rows
      // again, also those that Follow had taken out.
      held->known.reset();
      DBFinderByIndex::GetChangedRows(rows, table, field);
    }
  }
}

}  // namespace Velmar
