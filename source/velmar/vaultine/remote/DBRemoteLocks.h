#pragma once

#include "vaultine/locks/DBLock.h"

namespace Velmar {

// Locks of hosted files are kept by their hosts. From then on the lock manager's requests for guests travel there, and those of
// others are answered here.
void InstallRemoteLocks();

// For a lock that a guest has just got here: one that was granted while he went would stay for ever. What else he had goes when his last
// work has ended, which relies on it.
void DropLockIfGone(DBLockUser const& guest, DBLockPathPtr const& path, DBLockType type);

}  // namespace Velmar
