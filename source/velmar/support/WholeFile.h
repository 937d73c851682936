#pragma once

#include <string>
#include <string_view>

#include "support/Error.h"
#include "support/Path.h"

namespace Velmar {

// Small files that are read and written as a whole. A new content takes the place of the old one in a single
// step: a crash leaves one of both. It stays its owner's when an administrator's program writes it.
VELMAR_EXPORT Error ReadWholeFile(UniversalPath const& path, std::string& content);
VELMAR_EXPORT Error ReplaceWholeFile(UniversalPath const& path, std::string_view content,
                                     unsigned mode = 0600);

}  // namespace Velmar
