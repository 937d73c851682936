/*
 * Opens the joined path with the probe permission first and then asks the open file where it
 * really is. A place that differs from the joined path must lie below the folder; otherwise the
 * caller gets an error and `file` stays as it was.
 */
#include "support/FileBelow.h"

#include <filesystem>

#include "support/DiskCache.h"
#include "support/File.h"

namespace Velmar {

Error OpenFileBelow(unistring const& folder, unistring const& path, unistring const& name,
                    std::shared_ptr<File>& file) {
  UniversalPath whole;
  if (Error const error = DiskCache::ValidateAndConcatenatePaths(folder, path, name, whole); error != 0)
    return error;
  auto opened = std::make_shared<File>(whole);
  if (Error const error = opened->Open(File::kPermissionProbe); error != 0) return error;
  std::string const place = opened->GetResolvedPath().StdioPath();
  if (place != whole.StdioPath()) {
    UniversalPath base;
    std::error_code missing;
    if (Error const error = DiskCache::ValidateAndConcatenatePaths(folder, {}, {}, base); error != 0)
      return error;
    // When canonical fails it gives an empty path, which IsPathBelow refuses.
    if (!IsPathBelow(std::filesystem::canonical(base.StdioPath(), missing).string(), place))
      return kErrorBadPath;
  }
  file = std::move(opened);
  return 0;
}

bool IsPathBelow(std::string const& folder, std::string const& path) {
  if (folder.empty() || !path.starts_with(folder)) return false;
  // The next character decides: /data/ab starts with /data/a but isn't below it.
  return folder.back() == '/' || (path.size() > folder.size() && path[folder.size()] == '/') ||
         path.size() == folder.size();
}

}  // namespace Velmar
