#include "DBVarMap.h"

#include <algorithm>

#include "DBCalcScan.h"

namespace Velmar {

bool DBVarMap::ValidVariableName(unistring& name) {
  if (name.size() < 2 || name[0] != u'$') return false;
  std::size_t const prefix = name[1] == u'$' ? 2 : 1;
  if (DBCalcScan::IsValidName(name.substr(prefix), false)) return true;

  std::size_t const bracket = name.find(u'[');
  if (bracket == unistring::npos || bracket <= prefix || bracket + 2 >= name.size() || name.back() != u']')
    return false;
  unistring const repetition = name.substr(bracket + 1, name.size() - bracket - 2);
  if (!DBCalcScan::IsValidName(name.substr(prefix, bracket - prefix), false) || !repetition.IsAnInteger())
    return false;
  name.resize(bracket);
  if (repetition != u"1") name += u'\\' + repetition;
  return true;
}

bool DBVarMap::SetVariableValue(unistring const& name, DBData const& value, bool validate) {
  unistring kept = name;
  if (validate && !ValidVariableName(kept)) return false;
  auto copy = DBData::GetTempDBData();
  *copy = value;
  LockMutex const lock(mMutex);
  std::swap(mVariables[kept], copy);  // the old value goes outside of the lock
  ++mChanges;
  return true;
}

bool DBVarMap::GetVariableValue(unistring const& name, DBData& value) const {
  LockMutex const lock(mMutex);
  auto const found = mVariables.find(name);
  if (found == mVariables.end()) return false;
  value = *found->second;
  return true;
}

bool DBVarMap::DeleteVariable(unistring const& name) {
  LockMutex const lock(mMutex);
  bool const wasThere = mVariables.erase(name) > 0;
  if (wasThere) ++mChanges;
  return wasThere;
}

void DBVarMap::MoveVariablesFrom(DBVarMap& other) {
  if (&other == this) return;
  decltype(mVariables) former;
  LockMutex const first(*std::min(&mMutex, &other.mMutex));
  LockMutex const second(*std::max(&mMutex, &other.mMutex));
  former.swap(mVariables);
  mVariables.swap(other.mVariables);
  ++mChanges;
  ++other.mChanges;
}

bool DBVarMap::GetVarNameAt(unistring& name, std::uint32_t index) const {
  LockMutex const lock(mMutex);
  if (index == 0 || index > mVariables.size()) return false;
  name = std::next(mVariables.begin(), index - 1)->first;
  if (name.ReplaceAll(u"\\", u"[") > 0) name += u']';
  return true;
}

void DBVarMap::ClearVariables() {
  decltype(mVariables) former;
  LockMutex const lock(mMutex);
  former.swap(mVariables);
  ++mChanges;
}

}  // namespace Velmar
