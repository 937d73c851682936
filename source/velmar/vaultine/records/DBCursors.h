#pragma once

namespace Velmar {

// Lets the schema change records. The engine's controller does this when it starts.
void InstallCursors();

}  // namespace Velmar
