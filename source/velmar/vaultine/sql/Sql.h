#pragma once

namespace VQL {

// Lets formulas ask in SQL. The engine's controller does this when it starts.
void InstallSql();

}  // namespace VQL
