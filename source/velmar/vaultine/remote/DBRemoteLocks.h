#pragma once

namespace Velmar {

// Locks of hosted files are kept by their hosts. From then on the lock manager's requests for guests travel there, and those of
// others are answered here.
void InstallRemoteLocks();

}  // namespace Velmar
