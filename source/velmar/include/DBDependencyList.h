#pragma once

#include "DBEvalErrors.h"
#include "DBFieldSpec.h"

namespace Velmar {

class DBField;
class DBFileUser;

// What follows from a change of a field. Records follow by themselves; this is for who shows them.
class VELMAR_EXPORT DBDependencyList {
public:
  using EvalErrors = DBEvalErrors;
  // Tells the file user that values which are not stored and depend on the field are others now.
  static void NotifyUnstored(DBFileUser& fileUser, HBSerialKey<5> const& table, HBSerialKey<9> const& row,
                             DBFieldSpec const& field);
  static bool IsLookupTrigger(DBField const& field);  // whether a change of it looks data up
};

}  // namespace Velmar
