#pragma once

namespace Velmar {

// Lets values translate what is looked for, and related sets find their records. The engine's controller does
// this when it starts.
void InstallFinds();

}  // namespace Velmar
