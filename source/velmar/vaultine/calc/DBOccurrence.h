#pragma once

#include "DBCursor.h"

namespace Velmar {

// A formula knows its fields by the occurrence of the table that it was written for. Lets a cursor that
// stands in another one read its record through that, until the end of the block.
class DBOccurrence {
public:
  DBOccurrence(DBCursor const* cursor, HBSerialKey<5> const& table) {
    if (!cursor || table == KUnknown || table == cursor->GetTableAliasKey()) return;
    mFormer = cursor->GetTableAliasKey();
    if (cursor->SetTableAlias(cursor->GetFileUser(), table)) mCursor = cursor;
  }
  ~DBOccurrence() {
    if (mCursor) mCursor->SetTableAlias(mCursor->GetFileUser(), mFormer);
  }
  DBOccurrence(DBOccurrence const&) = delete;
  DBOccurrence& operator=(DBOccurrence const&) = delete;

private:
  DBCursor const* mCursor = nullptr;
  HBSerialKey<5> mFormer = KUnknown;
};

}  // namespace Velmar
