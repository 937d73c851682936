#pragma once

#include "support/Unistring.h"

namespace Velmar {

// The names that the cloud has for the ids in accounts: "<Unknown>" for an empty id, and the id itself while nobody knows
// a name. They ask the administration service, and remember its answers for ten minutes.
unistring FetchTeamNameFromZOROTeamID(unistring const& teamID);
unistring FetchGroupNameFromZOROGroupID(unistring const& teamID, unistring const& groupID);
unistring FetchEmailNameFromZOROEmailID(unistring const& teamID, unistring const& emailID);

}  // namespace Velmar
