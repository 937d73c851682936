#pragma once

#include "DBFileUser.h"
#include "HBPosition.h"

namespace Velmar {

// A node of its own in the temporary file of a file user, which goes with it.
class DBTempPosition : public HBTempPosition {
public:
  DBTempPosition() = default;  // in the engine's own file
  explicit DBTempPosition(DBFileUser const& fileUser) : HBTempPosition(fileUser.GetTempFile()) {}
};

}  // namespace Velmar
