#pragma once

#include <filesystem>

namespace Velmar {

// Relative paths count from it for the time of a block.
struct WorkingFolder {
  explicit WorkingFolder(std::filesystem::path const& folder) { std::filesystem::current_path(folder); }
  ~WorkingFolder() { std::filesystem::current_path(former); }
  std::filesystem::path const former = std::filesystem::current_path();
};

}  // namespace Velmar
