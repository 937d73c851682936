#pragma once

#include "DBFileUser.h"
#include "DBSession.h"

namespace Velmar {

// Whether a guest has the file by it, or the host itself: that is nobody who has opened the file here.
inline bool IsUsedForGuests(DBFileUser const& fileUser) {
  return fileUser.GetGuest() || (fileUser.HasSession() && fileUser.GetSession().IsOfHost());
}

}  // namespace Velmar
