#pragma once

namespace Velmar {

// Lets records keep pictures and files. The engine's controller does this when it starts.
void InstallContainers();

}  // namespace Velmar
