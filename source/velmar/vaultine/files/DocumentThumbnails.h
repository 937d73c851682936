#pragma once

#include "HBKey.h"

namespace Velmar {

// A file has its pictures below its status: under one key of two bytes, and then one for each size. An application puts them into
// its temporary file, and they come into the database with its preferences.
inline constexpr HBKey<3> KThumbNails{3, 2, 0x18, 0x18};

}  // namespace Velmar
