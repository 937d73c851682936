#pragma once

#include "DBError.h"

namespace Velmar {

class DBFileUser;
class DBFunctionChange;
class HBAbstractKey;
class HBPosition;

// What guests without full access may change of the catalogs: accounts, extended privileges and value lists, as far as their rights
// go, and new fonts for their texts. A guest sends such members as he wants to have them. The host makes the same edits anew, as a
// local user with these rights. What an application keeps in catalogs of its own is stored as he sends it, where he may: see MayStoreObject.
class GuestEdits {
public:
  static bool IsPlace(DBFileUser const& fileUser,
                      HBAbstractKey const& path);  // of a member, or of a catalog's lists
  static bool IsCatalog(DBFileUser const& fileUser, HBAbstractKey const& path);  // the whole of one
  // Such a place, or a catalog. Who may not change a member would only keep it from those who may.
  static bool MayLock(DBFileUser const& fileUser, HBAbstractKey const& path);
  // Whether a program has such edits and nothing else.
  static bool AreAll(DBFileUser const& fileUser, HBPosition const& program);
  static DBError Store(DBFileUser& fileUser, HBPosition const& program);
  // Those among its edits, whoever has sent them.
  static void FindFunctions(HBPosition const& program, DBFunctionChange& change);
  // 850: one of them names a folder for containers that doesn't lie beside the file or below, and that the file doesn't have already.
  static DBError CheckFolders(DBFileUser const& fileUser, HBPosition const& program);
  // Whether one of them deletes a base folder where records have containers.
  static bool DeleteUsedFolder(DBFileUser const& fileUser, HBPosition const& program);
};

}  // namespace Velmar
