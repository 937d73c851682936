#pragma once

#include <initializer_list>

#include "DBError.h"
#include "DBKeys.h"

namespace Velmar {

class DBCatalogMember;
class M_DBNameList;

// Whether an edit leaves a member as it is stored, but for these values, and for the count that every commit writes.
bool ChangesOnly(DBCatalogMember const& stored, DBCatalogMember const& edited,
                 std::initializer_list<HBKey<2>> values);

// What a member's name must be, among those of its catalog; with 8200 only formulas can't take it as it is.
DBError CheckMemberName(DBCatalogMember const& member, M_DBNameList const& names, unistring const& name);

}  // namespace Velmar
