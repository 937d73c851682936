#pragma once

#include <memory>
#include <string>

#include "support/Error.h"
#include "support/Unistring.h"

namespace Velmar {

class File;

// Opens a file that lies below a folder, for reading. 826: its path leads out of there, if only by a link that somebody
// has put into the folder.
Error OpenFileBelow(unistring const& folder, unistring const& path, unistring const& name,
                    std::shared_ptr<File>& file);

// Of two paths without links.
bool IsPathBelow(std::string const& folder, std::string const& path);

}  // namespace Velmar
