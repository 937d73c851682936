#include "vaultine/containers/ContainerSweep.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <string>

#include "DBBaseDirectory.h"
#include "support/Debug.h"
#include "support/DiskCache.h"
#include "support/MemoryReserve.h"
#include "vaultine/btree/HPosInfo.h"
#include "vaultine/containers/ContainerStore.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

ContainerSweep::ContainerSweep(DBFileUser const& fileUser)
    : mFileUser(fileUser), mFile(*fileUser.GetMainFile()), mUses(mFile.GetContainerUses()) {}

// Only what has broken off leaves any.
ContainerSweep::~ContainerSweep() {
  while (!mClaimed.empty()) Spare(Entry(*mClaimed.begin()), true);
}

bool ContainerSweep::Run(bool leavesOutside, std::uint32_t age) {
  // A kill may have left files alone, whose entries never came to the disk.
  OutsideList& list = ContainerStore::Begin(mFileUser);
  std::vector<Entry> const entries = Take(age);
  if (entries.empty()) return false;
  // Those that a copy of the database names are the original's, whose folders it reads until they are carried over.
  bool const isCopying = mFileUser.GetBaseDirectoryCatalog().GetCopyMode() != DBBaseDirectoryCatalog::kNoCopy;
  std::vector<Going> going;
  bool isLeft = false;
  bool hasFiles = false;
  for (Entry const& entry : entries) {
    if (!Claim(entry)) continue;
    auto const stored = std::make_shared<StoredContainer>(mUses, entry, mFileUser);
    Going next{entry, stored, stored->GetFiles()};
    if (!list.IsOwner(stored->GetOwner())) next.files.clear();
    if (leavesOutside && !next.files.empty()) {
      isLeft = true;
      Spare(entry, true);
    } else if (!next.files.empty() && (isCopying || !HasFolder(*stored))) {
      Spare(entry, false);
    } else {
      hasFiles = hasFiles || !next.files.empty();
      going.push_back(std::move(next));
    }
  }
  // What the disk has of the database may still refer to them. One without room to grow has the last changes beside it, and gets room by
  // this.
  bool const mayDeleteFiles =
      hasFiles && HBEngine::sEngine->GetCacheMgr()->Harden(mFile) == 0 && !mFile.IsFilePaused();
  std::set<std::string> folders;
  for (Going& each : going) {
    each.mayGo = each.files.empty() || mayDeleteFiles;
    if (!each.mayGo) continue;
    for (StoredContainer::File const& file : each.files) {
      list.KeepName(each.entry, file.GetPath());
      each.mayGo = DeleteOutside(each, file) && each.mayGo;
      folders.insert(std::filesystem::path(file.GetPath()).parent_path());
    }
  }
  // After a power cut a file could be back, and nobody would know any more that it is to go.
  for (std::string const& folder : folders) ExternalFile::SyncFolder(folder);
  for (Going const& each : going) {
    std::shared_ptr<void> room;  // until it has gone
    bool const hasRoom = !each.files.empty() || TakeRoomToDelete(each.entry, room);
    if (each.mayGo && hasRoom) {
      Delete(each.entry);
      for (StoredContainer::File const& file : each.files) list.ReleaseName(file.GetPath());
    }
    Spare(each.entry, !hasRoom || (!each.files.empty() && !mayDeleteFiles));
  }
  return isLeft;
}

// What was released since the last sweep. The first one also gets what former openings have left.
std::vector<DBContainerUses::Entry> ContainerSweep::Take(std::uint32_t age) {
  bool isFirst = false;
  {
    std::lock_guard const lock(mUses->mutex);
    isFirst = !mUses->knowsLoose;
  }
  std::vector<Entry> const former = isFirst ? LibraryEntry::GetLoose(&mFile) : std::vector<Entry>();
  std::vector<Entry> taken;
  std::lock_guard const lock(mUses->mutex);
  mUses->knowsLoose = true;
  for (Entry const& entry : former) {
    mUses->loose.insert(entry);
    if (!mUses->IsHeld(entry)) mUses->released.emplace(entry, Tick());
  }
  std::erase_if(mUses->released, [&](auto const& each) {
    bool const isDue = each.second.DiffCurrentSecs() >= age;
    if (isDue) taken.push_back(each.first);
    return isDue;
  });
  return taken;
}

// From here on nobody gets hold of it. False when somebody has it, or a record; whoever lets go of it says so.
bool ContainerSweep::Claim(Entry const& entry) {
  // Who reads it must not meet the mark of one that stays.
  if (LibraryEntry::GetCount(&mFile, entry.first, entry.second) != 0) return false;
  {
    MemoryReserve const reserve;  // one that isn't noted here would never be spared
    std::lock_guard const lock(mUses->mutex);
    if (mUses->IsHeld(entry) || !mUses->dying.insert(entry).second) return false;
    mClaimed.insert(entry);
  }
  // A commit may have come before that.
  if (LibraryEntry::GetCount(&mFile, entry.first, entry.second) == 0) return true;
  Spare(entry, false);
  return false;
}

// Each page that it gives up comes into the next flush. Were there no room for that, nothing else would get to the disk any more either, and
// no file outside could be deleted, by which there is room again.
bool ContainerSweep::TakeRoomToDelete(Entry const& entry, std::shared_ptr<void>& room) const {
  std::uint64_t const pages =
      HPosInfo::CountDataPages(mFile, LibraryEntry::GetPath(entry.first, entry.second));
  return HBEngine::sEngine->GetCacheMgr()->TakeRoomToFlush(mFile, pages * HPage::kBlockSize, 0, &room);
}

void ContainerSweep::Delete(Entry const& entry) {
  LibraryEntry::Delete(&mFile, entry.first, entry.second);
  std::lock_guard const lock(mUses->mutex);
  mUses->loose.erase(entry);
}

// What is neither gone nor left to the next sweep goes when somebody has had it again, or with the next opening.
void ContainerSweep::Spare(Entry const& entry, bool isForNext) {
  MemoryReserve const reserve;  // others wait for it
  mClaimed.erase(entry);
  std::lock_guard const lock(mUses->mutex);
  mUses->dying.erase(entry);
  if (isForNext) mUses->released.emplace(entry, Tick());
  mUses->changed.notify_all();
}

// It may lie on a disk that isn't there today.
bool ContainerSweep::HasFolder(StoredContainer const& stored) const {
  UniversalPath folder;
  return stored.IsInCistern() ||
         DiskCache::ValidateAndConcatenatePaths(stored.GetBase(), {}, {}, folder) != 0 || folder.Exists();
}

// False when the file is still there, and ours.
bool ContainerSweep::DeleteOutside(Going const& going, StoredContainer::File const& place) {
  UniversalPath path;
  if (DiskCache::ValidateAndConcatenatePaths(place.base, place.folder, place.name, path) != 0) return true;
  if (!DeleteFromCistern(going, place, path)) return false;
  if (!going.stored->IsInCistern()) {
    if (!path.Exists() || going.stored->IsOthers(place)) return true;
    if (!place.isSecure) {
      Error const error = DiskCache::CheckObjectFileData(place.base, place.folder, place.name,
                                                         place.digest.ConvertToBase16String());
      if (error == kErrorReadWrite) return false;  // whose it is shows when the disk works again
      if (error != 0) return true;                 // what somebody has changed in an open folder is his
    }
    if ((gSharedCacheManager ? gSharedCacheManager->RemoveObject(place.base, place.folder, place.name)
                             : path.Delete()) != 0)
      return false;
  }
  if (!mFile.AddRedoLogForRemoteStorageChange(place.base, place.folder, place.name, true))
    DebugPrint(47) << "Failed to add redo log for deleting operation for:  [" << path.GetCommandLineFormat()
                   << "]. ";
  mFile.PostRemoteStorageEvent(RemoteStorageEventMsg::kGone, path);
  return true;
}

bool ContainerSweep::DeleteFromCistern(Going const& going, StoredContainer::File const& place,
                                       UniversalPath const& path) {
  auto const remove = DBContainerCalls::GetRCDeleteFromCisternCall();
  if (!remove) return true;
  DBBinaryData value;
  value.Bind(going.stored);
  UniversalPath secure;
  if (place.isSecure) {
    unistring const folder =
        place.folder.substr(0, place.folder.find(u'\\', place.folder.find(u'\\') + 1) + 1);
    if (DiskCache::ValidateAndConcatenatePaths(place.base, folder, {}, secure) != 0) return true;
  }
  Error const error = remove(value, path, secure, mFile.GetSCN(), !path.Exists());
  if (error != 0) DebugPrint(47) << "sRCDeleteFromCisternCall failed, error:  [" << error.GetCode() << "]. ";
  return error == 0;
}

}  // namespace Velmar
