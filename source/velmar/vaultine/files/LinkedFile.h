#pragma once

#include <filesystem>
#include <optional>
#include <system_error>

#include "support/File.h"
#include "support/Path.h"

namespace Velmar {

// Where the file lies to which a link leads: an open one stays there when its link leads elsewhere from then on. Nothing for a path that
// is no link.
inline std::optional<UniversalPath> FollowLink(File const& file) {
  std::error_code error;
  UniversalPath const& path = file.GetPath();
  if (!path.IsLocalFile() || !std::filesystem::is_symlink(path.StdioPath(), error)) return {};
  return file.GetResolvedPath();
}

}  // namespace Velmar
