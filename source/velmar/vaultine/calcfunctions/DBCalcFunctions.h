#pragma once

#include <span>

#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

// Gives formulas the functions of this folder. The engine's controller does this before it sets up their
// names.
void InstallCalcFunctions();

extern std::span<DBFunctionInfo const> const gEncodingFunctions;
extern std::span<DBFunctionInfo const> const gDigestFunctions;
extern std::span<DBFunctionInfo const> const gCipherFunctions;
extern std::span<DBFunctionInfo const> const gJsonFunctions;
extern std::span<DBFunctionInfo const> const gStyleFunctions;
extern std::span<DBFunctionInfo const> const gPathFunctions;
extern std::span<DBFunctionInfo const> const gJapaneseFunctions;

// Some functions are refused in one kind of application.
bool IsRefusedHere() noexcept;
template <DBBuiltin function>
DBError Guarded(DBArguments const& a) {
  constexpr int kNotInThisApplication = 4;
  return IsRefusedHere() ? DBError(kNotInThisApplication) : function(a);
}

}  // namespace Velmar
