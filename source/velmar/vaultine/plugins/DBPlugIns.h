#pragma once

namespace Velmar {

// Lets formulas call plug-ins. The engine's controller does this when it starts.
void InstallPlugIns();

}  // namespace Velmar
