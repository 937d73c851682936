#pragma once

namespace Velmar {

constexpr int kShowsPlugIns = 10;  // a level of gDebugger

// Lets formulas call plug-ins. The engine's controller does this when it starts.
void InstallPlugIns();

}  // namespace Velmar
