/*
 * Creates a uniquely named folder on disk and removes it with its contents when the object goes.
 * It cannot be copied, since two owners would remove the same folder.
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "support/Path.h"

namespace Velmar {

// A folder of a test's own, gone at its end.
class TestFolder {
public:
  TestFolder() : TestFolder(std::filesystem::temp_directory_path()) {}
  explicit TestFolder(std::filesystem::path const& parent) : mPath(parent / "velmar-test-XXXXXX") {
    // mkdtemp writes over the six X in place.
    mPath = ::mkdtemp(mPath.data());
  }
  ~TestFolder() {
    // With an error code, a failed removal does not throw from the destructor.
    std::error_code ignored;
    std::filesystem::remove_all(mPath, ignored);
  }
  TestFolder(TestFolder const&) = delete;
  TestFolder& operator=(TestFolder const&) = delete;

  std::string const& GetPath() const noexcept { return mPath; }
  UniversalPath Get(std::string const& name) const {
    return UniversalPath(unistring::FromUTF8(mPath + "/" + name));
  }

private:
  std::string mPath;
};

}  // namespace Velmar
