#pragma once

#include "DBCursor.h"
#include "DBTableProxy.h"

namespace Velmar {

// A formula knows its fields by the occurrence of the table that it was written for, in its own file. Lets a
// cursor that stands in another one read its record through that, until the end of the block.
class DBOccurrence {
public:
  DBOccurrence(DBCursor const* cursor, DBFileUser const* fileUser, HBSerialKey<5> const& table) {
    if (!cursor) return;
    DBFileUser& former = cursor->GetAliasFileUser();
    bool const isElsewhere = fileUser && fileUser != &former;
    if (!isElsewhere && (table == KUnknown || table == cursor->GetTableAliasKey())) return;
    mFormerFile = &former;
    mFormer = cursor->GetTableAliasKey();
    if (cursor->SetTableAlias(isElsewhere ? const_cast<DBFileUser&>(*fileUser) : former,
                              table == KUnknown ? cursor->GetTableProxy().GetTableKey() : table))
      mCursor = cursor;
  }
  ~DBOccurrence() {
    if (mCursor) mCursor->SetTableAlias(*mFormerFile, mFormer);
  }
  DBOccurrence(DBOccurrence const&) = delete;
  DBOccurrence& operator=(DBOccurrence const&) = delete;

private:
  DBCursor const* mCursor = nullptr;
  DBFileUser* mFormerFile = nullptr;
  HBSerialKey<5> mFormer = KUnknown;
};

}  // namespace Velmar
