#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>

#include "DBData.h"
#include "support/Locks.h"

namespace Velmar {

// The variables of formulas and scripts by name: "$x" lives in a script, "$$x" as long as the file is open.
// Names don't differ by letter case, and the third repetition of $x is kept as $x\3. Any thread may use it.
class VELMAR_EXPORT DBVarMap {
public:
  // Checks a name, and turns "$x[3]" into the form in which it is kept.
  static bool ValidVariableName(unistring& name);

  bool SetVariableValue(unistring const& name, DBData const& value, bool validate);
  bool GetVariableValue(unistring const& name, DBData& value) const;  // the name as it is kept
  bool DeleteVariable(unistring const& name);
  void MoveVariablesFrom(DBVarMap& other);
  bool GetVarNameAt(unistring& name, std::uint32_t index) const;  // counted from 1, as people write it
  void ClearVariables();
  std::uint64_t CountChanges() const noexcept { return mChanges.load(std::memory_order_relaxed); }

  struct VarLessThan {
    bool operator()(unistring const& a, unistring const& b) const noexcept {
      return a.CaseInsensitiveCompare(b) < 0;
    }
  };
  using Variables = std::map<unistring, std::unique_ptr<DBData, DBData::unique_ptr_deleter>, VarLessThan>;
  // All of them. Other threads wait as long as the pointer is there; its own one may read and set variables meanwhile, and delete none.
  // Nor may it work with the file: a host that has to know them before it answers would wait for the pointer's end.
  MutexPtr<Variables const> GetVarMap() const {
    mMutex.Grab();
    return {&mVariables, mMutex};
  }

private:
  mutable ReentrantMutex mMutex;
  Variables mVariables;
  std::atomic<std::uint64_t> mChanges{0};
};

}  // namespace Velmar
