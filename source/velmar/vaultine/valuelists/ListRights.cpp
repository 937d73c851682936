#include "vaultine/valuelists/ListRights.h"

#include <memory>

#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBTableProxy.h"
#include "DBValueList.h"

namespace Velmar {

namespace {

// Of another file that can't be reached nothing is known.
template <class Test>
bool HasAnyField(DBValueList const& list, bool ifUnknown, Test const& test) {
  if (list.GetType() == DBValueList::kExternalList) {
    std::shared_ptr<DBFileUser> other;
    HBSerialKey<7> key;
    return DBValueList::ResolveExternalValueList(list, other, key) == 0
               ? HasAnyField(DBValueList(*other, key), ifUnknown, test)
               : ifUnknown;
  }
  if (list.GetType() != DBValueList::kFieldValues) return false;
  auto const passes = [&](DBFieldSpec const& field) {
    return field.HasSpec() && test(list.GetFileUser(), field);
  };
  return passes(list.GetPrimaryFieldSpec()) || passes(list.GetSecondaryFieldSpec());
}

bool IsTemporary(DBFileUser const&, DBFieldSpec const& field) { return IsTempTableKey(field.GetTableKey()); }

bool IsHidden(DBFileUser const& fileUser, DBFieldSpec const& shown) {
  DBField const field(fileUser, shown);
  DBFileUser const& owner = field.GetFileUser();
  if (!field.Exists() || field.GetAccessLevel() < DBField::kReadOnly) return true;
  DBAccess const access(owner, HBSerialKey<5>(field.GetFieldCatalog().GetTableKey()));
  return !owner.HasGlobalAccess() && access.GetRowAccessLevel(DBAccess::kView) != DBAccess::kAllRows;
}

}  // namespace

bool SeesAllValues(DBValueList const& list) {
  return !HasAnyField(list, true, [](DBFileUser const& fileUser, DBFieldSpec const& field) {
    return IsTemporary(fileUser, field) || IsHidden(fileUser, field);
  });
}

bool HasTemporaryFields(DBValueList const& list) { return HasAnyField(list, false, &IsTemporary); }

}  // namespace Velmar
