#pragma once

#include <cstdint>
#include <vector>

#include "DBError.h"
#include "DBFile.h"
#include "DBKeys.h"
#include "HBPosition.h"
#include "vaultine/btree/HPosInfo.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

// All records of a table go as one change, and its flush needs room beside the file for each page that had some. Pictures go later,
// one by one.
inline DBError CheckRoomToDelete(DBFile& file, std::vector<HBSerialKey<5>> const& tables) {
  constexpr std::uint64_t kPagesPerOther = 64;  // of the index, and of the journal's list
  std::uint64_t pages = 0;
  for (HBSerialKey<5> const& table : tables) {
    HBPosition parts;
    if (!parts.GetAnchor(&file, table)) continue;
    for (HBKey<255> part; parts.GetNext(part) != HBPosition::kNoNode;) {
      HBKey<255> path(table);
      path.Append(part);
      if (!(part == KLibrary)) pages += HPosInfo::CountDataPages(file, path);
    }
  }
  pages += pages / kPagesPerOther + 1;
  return DBLockMgr::TakeRoomToFlush(file, pages * HPage::kBlockSize, 0);
}

}  // namespace Velmar
