#pragma once

namespace Velmar {

// Gives formulas their functions over several records, as a part of InstallCursors.
void InstallRecordFunctions();

}  // namespace Velmar
