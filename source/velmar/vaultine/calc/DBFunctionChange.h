#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "DBError.h"
#include "HBKey.h"

namespace Velmar {

class DBCalc;
class DBFieldSpec;
class DBFileUser;
class HBPosition;

// Functions of a file that are about to be stored. The stored values of fields whose formulas call them, also through other
// functions, follow them like a new formula of their own.
class DBFunctionChange {
public:
  explicit DBFunctionChange(DBFileUser& fileUser) : mFileUser(fileUser) {}

  // By the node that it is to have; null: it goes. One that gives the same values changes nothing.
  void Add(HBAbstractKey const& function, HBPosition const* edited);
  // 303: somebody works with records that would follow, or edits definitions. Then `store` isn't called.
  DBError Store(std::function<DBError()> const& store, bool isForGuest = false);

private:
  DBError StoreAtHost(std::function<DBError()> const& store);
  void AddCallers();
  bool AreCalledBy(DBCalc const& formula) const;
  std::vector<DBFieldSpec> FindFields() const;

  DBFileUser& mFileUser;
  std::set<HBSerialKey<5>> mFunctions;
};

// A body as the file has it, whatever somebody is typing into its functions. False: it has none.
bool ReadStoredFunction(DBFileUser const& fileUser, HBAbstractKey const& function, std::string& polish,
                        std::uint16_t& arity);

}  // namespace Velmar
