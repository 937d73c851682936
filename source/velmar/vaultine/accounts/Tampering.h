#pragma once

#include "DBCatalog.h"
#include "support/Digest.h"

namespace Velmar {

// Whether a member of a catalog is not as its last commit left it. Files with one are refused.
template <class Member>
bool HasChangedMember(DBCatalog& catalog, bool isChangedWhenEmpty) {
  DBMemberTypedIterator<Member> members(catalog, DBCatalog::kByKey);
  if (members.GetNumberAccessible() == 0) return isChangedWhenEmpty;
  while (Member const* const member = members.GetNext()) {
    CRC stored;
    if (member->GetCRC(stored) != 0 || !(stored == member->ComputeCRC())) return true;
  }
  return false;
}

}  // namespace Velmar
