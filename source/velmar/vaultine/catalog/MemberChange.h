#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>

#include "DBError.h"
#include "DBKeys.h"
#include "HBPosition.h"

namespace Velmar {

class DBCatalogMember;
class M_DBNameList;

// Whether an edit leaves a member as it is stored, but for these values, and for the count that every commit writes.
bool ChangesOnly(DBCatalogMember const& stored, DBCatalogMember const& edited,
                 std::initializer_list<HBKey<2>> values);

// Changes a member by the engine itself, as a new relationship does with its occurrences, within an application's edit. That may have the
// member open: its copies get the change, too, so that nothing is lost whether they are committed or given up. `edit` is the tree
// of the open catalog; `change` gets the node of the member's data.
DBError ChangeInEdit(DBCatalogMember& member, HBPosition edit,
                     std::function<void(HBPosition& node)> const& change);

// Which table or field that is. An older copy of the file may have taken its place, where somebody has then made another one with this
// number. One that has only got another name was edited. Nobody can tell that of a file that `mayBeOlder`: the other one may have seen more
// edits by now.
std::uint64_t GetIdentity(DBCatalogMember const& member);
bool IsAnother(DBCatalogMember const& member, std::uint64_t before, bool mayBeOlder = false);

// What a member's name must be, among those of its catalog; with 8200 only formulas can't take it as it is.
DBError CheckMemberName(DBCatalogMember const& member, M_DBNameList const& names, unistring const& name);

}  // namespace Velmar
