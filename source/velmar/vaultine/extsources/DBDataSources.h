#pragma once

namespace Velmar {

void InstallDataSources();

}
