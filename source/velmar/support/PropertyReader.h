#pragma once

#include <map>
#include <string>

#include "support/Error.h"
#include "support/Path.h"

namespace Velmar {

// Reads files of settings: name=value, one a line. White space around both counts nothing, "#" begins a comment, and quotes keep
// what stands between them as it is. Of equal names the last one counts, and it replaces what the map had.
struct VELMAR_EXPORT PropertyReader {
  using Properties = std::map<std::string, std::string>;
  static Error ReadPropertyFile(UniversalPath const& file, Properties& properties);
  static void Read(std::string const& text, Properties& properties);
};

}  // namespace Velmar
