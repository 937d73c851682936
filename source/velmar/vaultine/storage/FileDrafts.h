#pragma once

#include "support/Path.h"

namespace Velmar {

// Databases that are made beside the place that they are to take. A process that is killed meanwhile leaves them there, and some of them
// have in the clear what is encrypted at that place.
class FileDrafts {
public:
  static UniversalPath MakePath(UniversalPath const& place);  // a new one each time
  // Whoever may use what is at the place may go on.
  static void CopyRights(UniversalPath const& place, UniversalPath const& draft);
  static void Delete(UniversalPath const& draft);
  // What is left of those for this place, unless somebody has it open, and of others in the folder after a day.
  static void DeleteLeft(UniversalPath const& place);
};

}  // namespace Velmar
