#pragma once

namespace Velmar {

void InstallContainerFunctions();

}  // namespace Velmar
