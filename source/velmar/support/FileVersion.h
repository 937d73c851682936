#pragma once

#include <cstdint>

#include "support/File.h"

namespace Velmar {

// Another number once the file is written or replaced; 0 when it can't be read.
inline std::uint64_t GetFileVersion(UniversalPath const& path) {
  File file(path);
  if (file.Open(File::kPermissionProbe) != 0) return 0;
  return file.GetFileIdentifier() + static_cast<std::uint64_t>(file.GetWriteTime());
}

}  // namespace Velmar
