#pragma once

#include <algorithm>
#include <vector>

#include "DBSecurityCatalog.h"
#include "support/Digest.h"

namespace Velmar {

// Whether a member is as its last commit left it.
inline bool IsSealed(DBCatalogMember const& member) {
  CRC stored;
  return member.GetCRC(stored) == 0 && stored == member.ComputeCRC();
}

// Commits a member that is valid, with the digest by which IsSealed knows it.
inline DBError ValidateAndSeal(DBCatalogMember& member, InteractiveErrorHandler* handler) {
  DBError const error = member.Validate(handler);
  if (error == 0) member.SetMemberData(KCount, member.ComputeCRC().GetBytes(), CRC::kSize);
  return error;
}

// Whether one of the members is not as its last commit left it. Files with one are refused.
template <class Member, class Catalog>
bool HasChangedMember(Catalog& catalog, std::vector<HBSerialKey<7>> const& keys) {
  return std::any_of(keys.begin(), keys.end(),
                     [&](HBSerialKey<7> const& key) { return !IsSealed(Member(catalog, key)); });
}

}  // namespace Velmar
