#pragma once

namespace Velmar {

// Lets values translate what is looked for, and related sets find their records. The engine's controller does
// this when it starts.
void InstallFinds();
// Parts of it: what guests leave to the hosts of their files.
void InstallValuesOfHosts();
void InstallOrdersOfHosts();
void InstallUniqueValuesOfHosts();

}  // namespace Velmar
