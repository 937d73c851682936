#pragma once

#include <algorithm>
#include <vector>

#include "DBSecurityCatalog.h"
#include "support/Digest.h"

namespace Velmar {

// Whether one of the members is not as its last commit left it. Files with one are refused.
template <class Member, class Catalog>
bool HasChangedMember(Catalog& catalog, std::vector<HBSerialKey<7>> const& keys) {
  return std::any_of(keys.begin(), keys.end(), [&](HBSerialKey<7> const& key) {
    Member const member(catalog, key);
    CRC stored;
    return member.GetCRC(stored) != 0 || !(stored == member.ComputeCRC());
  });
}

}  // namespace Velmar
