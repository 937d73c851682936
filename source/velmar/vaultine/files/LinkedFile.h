#pragma once

#include <filesystem>
#include <optional>
#include <system_error>

#include "support/File.h"
#include "support/Path.h"

namespace Velmar {

// Where the file lies to which a link leads. Nothing for a path that is no link.
inline std::optional<UniversalPath> FollowLink(UniversalPath const& path) {
  std::error_code error;
  if (!path.IsLocalFile() || !std::filesystem::is_symlink(path.StdioPath(), error)) return {};
  return File(path).GetResolvedPath();
}

}  // namespace Velmar
