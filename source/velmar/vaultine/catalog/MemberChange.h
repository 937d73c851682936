#pragma once

#include <initializer_list>

#include "DBKeys.h"

namespace Velmar {

class DBCatalogMember;

// Whether an edit leaves a member as it is stored, but for these values, and for the count that every commit writes.
bool ChangesOnly(DBCatalogMember const& stored, DBCatalogMember const& edited,
                 std::initializer_list<HBKey<2>> values);

}  // namespace Velmar
