#pragma once

namespace Velmar {

// What the engine's longer works are, for a TaskHandler that tells its user. Others have the kind 0.
enum DBTaskKind : int {
  kStoringBytes = 4,
  kFindingFreePages = 6,
  kVerifyingFile = 7,
  kMergingPages = 113,
  kOrderingPages = 114,
  kFreeingPages = 115,
  kSorting = 130,
  kIndexing = 131,
  kGatheringValues = 132,
  kAddingUp = 135,
  kFinding = 137,
  kFollowingRelations = 138,
  kDeletingRecords = 139,
  kCommittingRecords = 141,
  kChangingRecords = 143,
  kLookingForHosts = 146,
  kCopying = 147,
  kMakingRoom = 149,
  kReadingDamagedFile = 171,
  kRebuildingFile = 172,
  kRestoringSession = 176,
  kRunningScript = 182,
  kConnectingToHost = 183,
  kListingFiles = 184,
  kBindingToHost = 185,
  kGatheringValuesForGuest = 186,
};

}  // namespace Velmar
