#pragma once

#include <filesystem>
#include <optional>
#include <system_error>

#include "support/File.h"
#include "support/Path.h"

namespace Velmar {

inline bool HasLeftItsPath(File const& file) {
  return file.GetFileIdentifier() != File(file.GetPath()).GetFileIdentifier();
}

// Where the file lies to which a link leads: an open one stays there when its link leads elsewhere from then on. So it is when somebody
// has moved it since. Nothing for a path that leads there by itself.
inline std::optional<UniversalPath> FollowLink(File const& file) {
  std::error_code error;
  UniversalPath const& path = file.GetPath();
  if (!path.IsLocalFile() || (!std::filesystem::is_symlink(path.StdioPath(), error) && !HasLeftItsPath(file)))
    return {};
  return file.GetResolvedPath();
}

}  // namespace Velmar
