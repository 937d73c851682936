#pragma once

#include "support/Path.h"

namespace Velmar {

// A new, empty file that an administrator's program has made for a place, under that name or until it gets it, goes to whoever had the
// one there, or else has the folder: a service would be shut out of what it shares with such a program. What others make stays theirs.
void GiveToOwner(UniversalPath const& made, UniversalPath const& place);

}  // namespace Velmar
