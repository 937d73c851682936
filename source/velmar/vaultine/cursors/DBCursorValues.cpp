#include "vaultine/cursors/DBCursorValues.h"

#include "vaultine/cursors/DBRowValues.h"

namespace Velmar {

DBError DBCursorValues::Get(DBData& value, HBAbstractKey const& key, DBDataType type, unsigned parts) const {
  value.Clear(type);
  return mCursor.LoadValue(value, key, type, parts);
}

bool DBCursorValues::Has(HBAbstractKey const& key) const { return mCursor.HasValue(key); }

// What a transaction has written lies over what is stored.
bool DBCursorValues::Step(HBKey<10>& key, bool forward) const {
  if (mCursor.SetupRow() != 0) return false;
  mCursor.Calculate();
  DBRowValues const* const working = mCursor.mWorking;
  DBRowValues const* const stored = working && working->isWhole ? nullptr : mCursor.mStored.get();
  DBRowValues::Value const* next = nullptr;
  auto const look = [&](DBRowValues const& values, bool isStored) {
    for (DBRowValues::Value const& value : values.GetAll()) {
      bool const isBeyond = forward ? key < value.key : value.key < key;
      bool const isNearer = !next || (forward ? value.key < next->key : next->key < value.key);
      if (!isBeyond || !isNearer || value.kind == DBRowValues::kDeleted || !(value.key < KModCount)) continue;
      if (isStored && working && working->Find(value.key)) continue;
      next = &value;
    }
  };
  if (working) look(*working, false);
  if (stored) look(*stored, true);
  key = next ? next->key : HBKey<10>(forward ? KModCount : KBegin);
  return next != nullptr;
}

}  // namespace Velmar
