#include "vaultine/containers/ContainerSweep.h"

#include <algorithm>

#include "DBBaseDirectory.h"
#include "support/Debug.h"
#include "support/DiskCache.h"
#include "vaultine/containers/ContainerStore.h"
#include "vaultine/containers/ExternalFile.h"

namespace Velmar {

ContainerSweep::ContainerSweep(DBFileUser const& fileUser)
    : mFileUser(fileUser), mFile(*fileUser.GetMainFile()), mUses(mFile.GetContainerUses()) {}

bool ContainerSweep::Run(bool leavesOutside) {
  std::vector<Entry> const entries = Take();
  if (entries.empty()) return false;
  ContainerStore::Begin(mFileUser);
  // Those that a copy of the database names are the original's.
  std::uint64_t const owner = ExternalFile::GetIdentity(mFile.GetPath().StdioPath());
  bool const isCopying = mFileUser.GetBaseDirectoryCatalog().GetCopyMode() != DBBaseDirectoryCatalog::kNoCopy;
  std::vector<Going> going;
  bool isLeft = false;
  bool hasFiles = false;
  for (Entry const& entry : entries) {
    if (!Claim(entry)) continue;
    StoredContainer const stored(mUses, entry, mFileUser);
    Going next{entry, stored.GetFiles()};
    if (stored.GetOwner() != owner || isCopying) next.files.clear();
    if (leavesOutside && !next.files.empty()) {
      isLeft = true;
      Spare(entry, true);
    } else if (!next.files.empty() && !HasFolder(stored)) {
      Spare(entry, false);
    } else {
      hasFiles = hasFiles || !next.files.empty();
      going.push_back(std::move(next));
    }
  }
  // What the disk has of the database may still refer to them.
  bool const mayDeleteFiles = hasFiles && mFile.Flush() == 0;
  for (Going const& each : going) {
    if (!each.files.empty() && !mayDeleteFiles) {
      Spare(each.entry, true);
      continue;
    }
    bool haveGone = true;
    for (StoredContainer::File const& file : each.files) haveGone = DeleteOutside(file) && haveGone;
    if (haveGone) LibraryEntry::Delete(&mFile, each.entry.first, each.entry.second);
    Spare(each.entry, false);
  }
  return isLeft;
}

// What was released since the last sweep. The first one also gets what former openings have left.
std::vector<DBContainerUses::Entry> ContainerSweep::Take() {
  {
    std::lock_guard const lock(mUses->mutex);
    if (mUses->knowsLoose) {
      auto const taken = std::exchange(mUses->released, {});
      return {taken.begin(), taken.end()};
    }
  }
  std::vector<Entry> former = LibraryEntry::GetLoose(&mFile);
  std::lock_guard const lock(mUses->mutex);
  mUses->knowsLoose = true;
  mUses->loose.insert(former.begin(), former.end());
  std::erase_if(former, [&](Entry const& entry) { return mUses->IsHeld(entry); });
  auto taken = std::exchange(mUses->released, {});
  taken.insert(former.begin(), former.end());
  return {taken.begin(), taken.end()};
}

// From here on nobody gets hold of it. False when somebody has it, or a record; whoever lets go of it says so.
bool ContainerSweep::Claim(Entry const& entry) {
  // Who reads it must not meet the mark of one that stays.
  if (LibraryEntry::GetCount(&mFile, entry.first, entry.second) != 0) return false;
  {
    std::lock_guard const lock(mUses->mutex);
    if (mUses->IsHeld(entry) || !mUses->dying.insert(entry).second) return false;
  }
  // A commit may have come before that.
  if (LibraryEntry::GetCount(&mFile, entry.first, entry.second) == 0) return true;
  Spare(entry, false);
  return false;
}

// The file still notes what is neither gone nor left to the next sweep: the next opening tries again.
void ContainerSweep::Spare(Entry const& entry, bool isForNext) {
  std::lock_guard const lock(mUses->mutex);
  mUses->dying.erase(entry);
  isForNext ? void(mUses->released.insert(entry)) : void(mUses->loose.erase(entry));
  mUses->changed.notify_all();
}

// It may lie on a disk that isn't there today.
bool ContainerSweep::HasFolder(StoredContainer const& stored) const {
  UniversalPath folder;
  return DiskCache::ValidateAndConcatenatePaths(stored.GetBase(), {}, {}, folder) != 0 || folder.Exists();
}

// False when the file is still there, and ours.
bool ContainerSweep::DeleteOutside(StoredContainer::File const& place) {
  unistring const& base = place.base;
  UniversalPath path;
  if (DiskCache::ValidateAndConcatenatePaths(base, place.folder, place.name, path) != 0) return true;
  if (!path.Exists()) return true;
  Error error;
  if (!place.isSecure) {
    error =
        DiskCache::CheckObjectFileData(base, place.folder, place.name, place.digest.ConvertToBase16String());
    // What somebody has changed in an open folder isn't ours any more.
    if (error == kErrorDamaged || error == kErrorBadPath) return true;
  }
  if (error == 0) {
    error = gSharedCacheManager ? gSharedCacheManager->RemoveObject(base, place.folder, place.name)
                                : path.Delete();
  }
  if (error != 0) return false;
  if (!mFile.AddRedoLogForRemoteStorageChange(base, place.folder, place.name, true))
    DebugPrint(47) << "Failed to add redo log for deleting operation for:  [" << path.GetCommandLineFormat()
                   << "]. ";
  mFile.PostRemoteStorageEvent(RemoteStorageEventMsg::kGone, path);
  return true;
}

}  // namespace Velmar
