#pragma once

#include <string>
#include <vector>

#include "support/Unistring.h"

namespace Velmar {

// The place of a file on the server: folders and its name.
struct RemotePath {
  bool Set(unistring const& path);  // false without a folder, and for parts that lead elsewhere
  std::string GetURI() const;
  std::vector<unistring> parts;
};

std::string AsFolder(std::string const& uri);  // with "/" at its end

}  // namespace Velmar
