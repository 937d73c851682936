#include "vaultine/records/DBCursorValues.h"

#include <optional>

#include "vaultine/records/TransactionRecords.h"

namespace Velmar {

DBError DBCursorValues::Get(DBData& value, HBAbstractKey const& key, DBDataType type, unsigned parts) const {
  value.Clear(type);
  return mCursor.LoadValue(value, key, type, parts);
}

bool DBCursorValues::Has(HBAbstractKey const& key) const {
  DBTempDataPtr value;
  return mCursor.LoadValue(*value, key, kDataText, DBData::kPresenceOnly) == 0;
}

// What a transaction has written lies over what is stored.
bool DBCursorValues::Step(HBKey<15>& key, bool forward) const {
  if (mCursor.SetupRow() != 0) return false;
  DBHeldRow* const working = mCursor.mWorking;
  std::optional<DBTransaction::Memory::Use> calculating;
  if (working) {
    calculating.emplace(*working);
    DBTransaction::Calculate(*working);
  }
  DBRowValues const* const stored = working && working->isWhole ? nullptr : &mCursor.GetStored();
  HBKey<15> next(forward ? KModCount : KBegin);
  bool found = false;
  auto const look = [&](DBRowValues const& values, bool isStored) {
    for (DBRowValues::Value const value : values) {
      HBKey<15> const own = value.GetKey();
      bool const isNearer = forward ? key < own && own < next : own < key && next < own;
      if (!isNearer || !(own < KModCount) || value.GetKind() == DBRowValues::kDeleted) continue;
      if (isStored && working && working->Find(own)) continue;
      next = own;
      found = true;
    }
  };
  if (working) look(*working, false);
  if (stored) look(*stored, true);
  key = next;
  return found;
}

DBError DBNodeValues::Get(DBData& value, HBAbstractKey const& key, DBDataType type, unsigned parts) const {
  value.Clear(type);
  return mFileUser ? value.Load(*mFileUser, mRow, key, type, parts, mTable) : DBError(kErrorNotPossible);
}

bool DBNodeValues::Step(HBKey<15>& key, bool forward) const {
  HBKey<255> next;
  mRow.Get(key);
  bool const found = (forward ? mRow.GetNext(next) : mRow.GetPrev(next)) != HBPosition::kNoNode &&
                     next < KModCount && next.Length() <= 15;
  key = found ? HBKey<15>(next) : HBKey<15>(forward ? KModCount : KBegin);
  return found;
}

}  // namespace Velmar
