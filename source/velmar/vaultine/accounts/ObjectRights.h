#pragma once

namespace Velmar {

class DBFileUser;
class HBAbstractKey;
class HBPosition;

// Scripts and layouts are an application's own, and privilege sets say who may create them, and change which. Whether somebody without
// full access may store or delete what lies at the place: one of them, or the lists of its kind, which change with each.
bool MayStoreObject(DBFileUser const& fileUser, HBAbstractKey const& place);
// Whether the lists that he sends with it say the same as the file's of those that he may not change: else he could hide them, or
// have his own found by their names.
bool KeepsOthersListed(DBFileUser const& fileUser, HBAbstractKey const& kind, HBPosition const& sent);

}  // namespace Velmar
