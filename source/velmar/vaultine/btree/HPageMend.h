#pragma once

#include "vaultine/storage/HPage.h"

namespace Velmar {

// Sets right what an earlier release has damaged in a page, which is as it came from the disk. Its records could begin twice; see
// HPosChange::JoinList. That release has then made one page of some that begin or end them:
//
//   begin, the first records, begin, those since, end, end
//
// The second end is read as that of the table, and so all that follows is out of place. False: it is not that, and the page is lost.
//
// Indexes may lack the first records. Only where the second begin still has a page of its own JoinList learns of that; else the file has to
// be recovered.
bool MendPage(HPage& page, bool isForRecovery);

}  // namespace Velmar
