#pragma once

#include "DBRecordCursor.h"
#include "vaultine/records/DBRecordValues.h"

namespace Velmar {

// The values of the record on which a cursor stands, with the changes of its user's transactions; those of
// the file alone when the cursor has the flag kInFile. Good until the cursor moves.
class DBCursorValues final : public DBRecordValues {
public:
  explicit DBCursorValues(DBRecordCursor const& cursor) noexcept : mCursor(cursor) {}

  DBError Get(DBData& value, HBAbstractKey const& key, DBDataType type,
              unsigned parts = DBData::kAllParts) const override;
  bool Has(HBAbstractKey const& key) const override;
  bool GetNext(HBKey<10>& key) const override { return Step(key, true); }
  bool GetPrev(HBKey<10>& key) const override { return Step(key, false); }

private:
  bool Step(HBKey<10>& key, bool forward) const;
  DBRecordCursor const& mCursor;
};

}  // namespace Velmar
