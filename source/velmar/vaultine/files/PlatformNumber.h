#pragma once

namespace Velmar {

// What ApplicationInfo::GetExecutableType says of a program, as formulas know it.
inline int PlatformNumber(int executableType) noexcept {
  switch (executableType) {
    case 0:
    case 16:
      return 1;
    case 1:
    case 17:
      return -2;
    case 2:
    case 18:
      return 5;
    case 3:
      return 3;
    default:
      return 0;
  }
}

}  // namespace Velmar
