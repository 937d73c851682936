#include "vaultine/calcfunctions/DBCalcFunctions.h"

#include "support/ApplicationInfo.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {

void InstallCalcFunctions() {
  static bool const isDone = [] {
    for (auto const& functions : {gEncodingFunctions, gDigestFunctions, gCipherFunctions, gJsonFunctions,
                                  gStyleFunctions, gPathFunctions, gJapaneseFunctions})
      DBOpcodes::Add(functions);
    return true;
  }();
  static_cast<void>(isDone);
}

bool IsRefusedHere() noexcept {
  constexpr int kRefusingApplication = 2;
  return ApplicationInfo::GetApplicationType() == kRefusingApplication;
}

}  // namespace Velmar
