#pragma once

namespace Velmar {

// Lets values, locks and messages know files and sessions. The engine's controller does this when it starts.
void InstallFiles();

}  // namespace Velmar
