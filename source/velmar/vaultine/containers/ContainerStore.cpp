#include "vaultine/containers/ContainerStore.h"

#include <algorithm>
#include <map>

#include "DBBaseDirectory.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DeferredJob.h"
#include "support/Debug.h"
#include "support/DiskCache.h"
#include "vaultine/containers/ContainerSave.h"
#include "vaultine/containers/ExternalFile.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

namespace {

// NOT BUILT YET: a guest's containers, which his host keeps
bool IsOurs(DBFile const* file) { return file && file->IsLocal() && !file->IsReadOnly(); }

}  // namespace

OutsideList& ContainerStore::Begin(DBFileUser const& fileUser) {
  DBFile& file = *fileUser.GetMainFile();
  DBContainerUses& uses = *file.GetContainerUses();
  std::call_once(uses.isBegun, [&] {
    auto list = std::make_unique<OutsideList>(file);
    list->Settle([&](HBSerialKey<5> const& table, HBSerialKey<5> const& entry) {
      HBPosition node;  // one that was only begun knows of no file
      return node.GetAnchor(&file, LibraryEntry::GetPath(table, entry)) && node.NodeExists(KType);
    });
    uses.companion = std::move(list);
  });
  return static_cast<OutsideList&>(*uses.companion);
}

std::shared_ptr<DBStoredContainer> ContainerStore::Hold(DBFileUser const& fileUser,
                                                        HBSerialKey<5> const& table,
                                                        HBAbstractKey const& key) {
  DBFile* const file = fileUser.GetMainFile();
  if (!file) return nullptr;
  std::shared_ptr<DBContainerUses> const& uses = file->GetContainerUses();
  DBContainerUses::Entry const entry(table, HBSerialKey<5>(key));
  std::shared_ptr<DBStoredContainer> held;
  {
    std::unique_lock lock(uses->mutex);
    uses->changed.wait(lock, [&] { return !uses->dying.contains(entry); });
    if (auto const found = uses->held.find(entry); found != uses->held.end()) held = found->second.lock();
  }
  HBPosition there;  // whoever has it may have come too late, too
  if (held) return there.GetAnchor(file, LibraryEntry::GetPath(table, key)) ? held : nullptr;
  // It reads the file, and so is neither made nor given up under the mutex.
  auto made = std::make_shared<StoredContainer>(uses, entry, fileUser);
  if (!made->Exists()) return nullptr;
  std::shared_ptr<DBStoredContainer> other;
  {
    std::unique_lock lock(uses->mutex);
    uses->changed.wait(lock, [&] { return !uses->dying.contains(entry); });
    std::weak_ptr<DBStoredContainer>& known = uses->held[entry];
    other = known.lock();
    if (!other) known = made;
  }
  if (other) made = nullptr;
  // Between the look and the hold it may have gone.
  HBPosition node;
  if (!node.GetAnchor(file, LibraryEntry::GetPath(table, key))) return nullptr;
  return other ? other : std::shared_ptr<DBStoredContainer>(made);
}

Error ContainerStore::Save(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                           HBAbstractKey const& field, DBCursor const* cursor, Task*, HBSerialKey<5>& key,
                           std::shared_ptr<DBStoredContainer>& stored) {
  DBFile* const file = fileUser.GetMainFile();
  if (!IsOurs(file)) return kErrorNotPossible;
  Begin(fileUser);
  ContainerSave save(fileUser, table);
  if (Error const error = save.Run(value, field, cursor); error != 0) return error;
  key = save.GetKey();
  stored = save.GetStored();
  return 0;
}

Error ContainerStore::AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                           HBAbstractKey const& key, std::int32_t delta) {
  DBFile* const file = fileUser.GetMainFile();
  if (!IsOurs(file)) return kErrorNotPossible;
  HBWholeChange const change(file);
  if (delta < 0) file->GetContainerUses()->hasLoose = true;
  return LibraryEntry::ChangeCount(file, table, key, delta) ? Error() : Error(kErrorMissing);
}

void ContainerStore::ReleaseAll(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  constexpr std::size_t kAtOnce = 500;  // others wait for the file meanwhile
  DBFile* const file = fileUser.GetMainFile();
  if (!IsOurs(file)) return;
  std::vector<HBSerialKey<5>> const entries = LibraryEntry::GetAll(file, table);
  for (std::size_t i = 0; i < entries.size();) {
    HBWholeChange const change(file);
    for (std::size_t const end = std::min(i + kAtOnce, entries.size()); i < end; ++i)
      LibraryEntry::ChangeCount(file, table, entries[i], INT32_MIN);
  }
  if (entries.empty()) return;
  file->GetContainerUses()->hasLoose = true;
  // Its caller may be in the midst of a change of the file, which no flush can part.
  SweepLater(fileUser);
}

std::shared_ptr<std::vector<HBSerialKey<5>> const> ContainerStore::GetFields(DBFileUser const& fileUser,
                                                                             HBSerialKey<5> const& table) {
  DBTableProxy& proxy = const_cast<DBFileUser&>(fileUser).GetTableProxy(table);
  std::uint32_t const version = fileUser.GetMainFile()->GetSchemaVersion();
  if (auto known = proxy.GetFacts().GetContainerFields(version)) return known;
  auto fields = std::make_shared<DBTableFacts::Fields>();
  HBPosition list;
  HBKey<255> field;
  for (bool more = proxy.GetFieldCatalog().GetDependencyListPos(list, KContainer);
       more && list.GetNext(field) != HBPosition::kNoNode;)
    fields->emplace_back(field);
  return proxy.GetFacts().SetContainerFields(version, std::move(fields));
}

void ContainerStore::CountGlobals(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  auto const fields = GetFields(fileUser, table);
  if (fields->empty()) return;
  HBKey<15> path;
  path.Concat(table, KGlobal);
  std::map<HBSerialKey<5>, std::int32_t> deltas;
  auto const count = [&](HBFile* file, std::int32_t delta) {
    HBPosition values;
    HBKey<255> key;
    for (bool more = values.GetAnchor(file, path); more && values.GetNext(key) != HBPosition::kNoNode;) {
      if (key.Length() > 10 || std::find(fields->begin(), fields->end(),
                                         DBFieldSpec(HBKey<15>(key)).GetFieldKey()) == fields->end())
        continue;
      DBTempDataPtr value;
      HBSerialKey<5> entry;
      if (value->Load(fileUser, HBPosition(values), key, kDataText, DBData::kAllParts, table) == 0 &&
          DBData::ReadContainerKey(value->GetAsText(), entry))
        deltas[entry] += delta;
    }
  };
  count(fileUser.GetMainFile(), -1);
  count(fileUser.GetTempFile(), 1);
  for (auto const& [entry, delta] : deltas) {
    if (delta != 0) LibraryEntry::ChangeCount(fileUser.GetMainFile(), table, entry, delta);
    if (delta < 0) fileUser.GetMainFile()->GetContainerUses()->hasLoose = true;
  }
}

DBContainerStore::Recovered ContainerStore::Recover(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                                    Counts const& found) {
  DBFile* const file = fileUser.GetMainFile();
  if (!file || file->IsReadOnly()) return {};
  file->GetContainerUses()->hasLoose = true;
  return LibraryEntry::Rebuild(file, table, found);
}

// --- Sweeping ----------------------------------------------------------------------------------------------

namespace {

// Files outside go only behind a flush, which is no work for a commit.
class SweepJob final : public DeferredJob {
public:
  SweepJob(DBFileUser const& fileUser, ContainerStore& store)
      : DeferredJob(fileUser, KUnknown), mStore(store) {}
  void Perform(DBFileUser& fileUser) override { mStore.SweepAll(fileUser); }
  bool operator==(DeferredJob const& other) const override {
    return dynamic_cast<SweepJob const*>(&other) && DeferredJob::operator==(other);
  }

private:
  ContainerStore& mStore;
};

// What somebody has changed in an open folder isn't ours any more.
void DeleteOutside(DBFile& file, StoredContainer::File const& place) {
  unistring const& base = place.base;
  UniversalPath path;
  if (DiskCache::ValidateAndConcatenatePaths(base, place.folder, place.name, path) != 0) return;
  if (!place.isSecure && DiskCache::CheckObjectFileData(base, place.folder, place.name,
                                                        place.digest.ConvertToBase16String()) != 0)
    return;
  Error const error =
      gSharedCacheManager ? gSharedCacheManager->RemoveObject(base, place.folder, place.name) : path.Delete();
  if (error != 0) return;
  if (!file.AddRedoLogForRemoteStorageChange(base, place.folder, place.name, true))
    DebugPrint(47) << "Failed to add redo log for deleting operation for:  [" << path.GetCommandLineFormat()
                   << "]. ";
  file.PostRemoteStorageEvent(RemoteStorageEventMsg::kGone, path);
}

}  // namespace

void ContainerStore::Sweep(DBFileUser const& fileUser) { Sweep(fileUser, true); }
void ContainerStore::SweepAll(DBFileUser const& fileUser) { Sweep(fileUser, false); }

void ContainerStore::Sweep(DBFileUser const& fileUser, bool isLater) {
  DBFile* const file = fileUser.GetMainFile();
  if (!IsOurs(file) || !fileUser.IsOpen()) return;
  std::shared_ptr<DBContainerUses> const uses = file->GetContainerUses();
  if (!uses->hasLoose.exchange(false)) return;
  Begin(fileUser);
  auto const release = [&](DBContainerUses::Entry const& entry) {
    std::lock_guard const lock(uses->mutex);
    uses->dying.erase(entry);
    uses->changed.notify_all();
  };
  std::uint64_t const owner = ExternalFile::GetIdentity(file->GetPath().StdioPath());
  bool const isCopying = fileUser.GetBaseDirectoryCatalog().GetCopyMode() != DBBaseDirectoryCatalog::kNoCopy;
  std::vector<StoredContainer::File> files;
  std::vector<DBContainerUses::Entry> entries = LibraryEntry::GetLoose(file);
  bool isLeft = false;
  std::erase_if(entries, [&](DBContainerUses::Entry const& entry) {
    // Who reads it must not meet the mark of one that stays.
    if (LibraryEntry::GetCount(file, entry.first, entry.second) != 0) return true;
    {
      std::lock_guard const lock(uses->mutex);
      auto const held = uses->held.find(entry);
      bool const isHeld = held != uses->held.end() && !held->second.expired();
      if (isHeld || !uses->dying.insert(entry).second) {
        uses->hasLoose = true;  // for the next one
        return true;
      }
    }
    // From here on nobody gets hold of it. A commit may have come before that.
    if (LibraryEntry::GetCount(file, entry.first, entry.second) != 0) {
      release(entry);
      return true;
    }
    StoredContainer const stored(uses, entry, fileUser);
    auto const outside = stored.GetFiles();
    if (isLater && !outside.empty()) {
      isLeft = true;
      release(entry);
      return true;
    }
    // Those that a copy of the database names are the original's.
    if (stored.GetOwner() == owner && !isCopying) files.insert(files.end(), outside.begin(), outside.end());
    return false;
  });
  // What the disk has of the file may still refer to them.
  if (!files.empty() && file->Flush() != 0) files.clear();
  for (StoredContainer::File const& place : files) DeleteOutside(*file, place);
  for (DBContainerUses::Entry const& entry : entries) {
    LibraryEntry::Delete(file, entry.first, entry.second);
    release(entry);
  }
  if (!isLeft) return;
  uses->hasLoose = true;
  if (!SweepLater(fileUser)) Sweep(fileUser, false);
}

bool ContainerStore::SweepLater(DBFileUser const& fileUser) {
  DBError error;
  fileUser.GetSession().ScheduleJob(std::make_unique<SweepJob>(fileUser, *this), true, error);
  return error == kErrorWorkDeferred;
}

}  // namespace Velmar
