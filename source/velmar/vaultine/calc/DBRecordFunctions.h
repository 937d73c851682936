#pragma once

#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

// Functions that look at several values or records. Records lie above formulas, and hand in what solves them.
struct DBRecordFunctions {
  using Solver = DBError (*)(std::uint16_t opcode, DBArguments const& arguments);
  static void Install(Solver solver) noexcept { sSolver = solver; }
  static inline Solver sSolver = nullptr;
};

}  // namespace Velmar
