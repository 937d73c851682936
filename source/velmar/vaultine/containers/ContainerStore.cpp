#include "vaultine/containers/ContainerStore.h"

#include <algorithm>
#include <atomic>
#include <map>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBLibraryRecoverer.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DeferredJob.h"
#include "support/Digest.h"
#include "support/LockOrder.h"
#include "vaultine/containers/ContainerSave.h"
#include "vaultine/containers/ContainerSweep.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

namespace {

bool IsOurs(DBFile const* file) { return file && file->IsLocal() && !file->IsReadOnly(); }

// A host whose file was replaced by an older copy gives keys again that came after that.
bool IsSame(DBStoredContainer const& held, DBFile const& file, HBPosition& entry) {
  CRC now;
  std::uint32_t size = 0;
  return !file.GetHost() || entry.Get(KCount, now.GetBytes(), size, CRC::kSize) != HBPosition::kLeafNode ||
         now == held.GetCRC();
}

}  // namespace

OutsideList& ContainerStore::Begin(DBFileUser const& fileUser) {
  DBFile& file = *fileUser.GetMainFile();
  DBContainerUses& uses = *file.GetContainerUses();
  std::call_once(uses.isBegun, [&] {
    auto list = std::make_unique<OutsideList>(file);
    list->Settle([&](HBSerialKey<5> const& table, HBSerialKey<5> const& entry, std::string const& name) {
      HBPosition node;  // one that was only begun knows of no file
      if (!node.GetAnchor(&file, LibraryEntry::GetPath(table, entry)) || !node.NodeExists(KType))
        return false;
      if (name.empty()) return true;
      std::vector<StoredContainer::File> const files =
          StoredContainer(file.GetContainerUses(), {table, entry}, fileUser).GetFiles();
      return std::any_of(files.begin(), files.end(),
                         [&](StoredContainer::File const& each) { return each.name.ToUTF8() == name; });
    });
    for (DBContainerUses::Entry const& entry : LibraryEntry::GetLoose(&file)) {
      for (StoredContainer::File const& each :
           StoredContainer(file.GetContainerUses(), entry, fileUser).GetFiles())
        list->KeepName(entry, each.GetPath());
    }
    LibraryEntry::SkipReserved(&file);
    uses.companion = std::move(list);
    uses.hasCompanion = true;
  });
  return static_cast<OutsideList&>(*uses.companion);
}

std::shared_ptr<DBStoredContainer> ContainerStore::Hold(DBFileUser const& fileUser,
                                                        HBSerialKey<5> const& table,
                                                        HBAbstractKey const& key) {
  DBFile* const file = fileUser.GetMainFile();
  if (!file) return nullptr;
  LockOrder::AssertMayWait();  // for a sweep, which needs the file
  HBKey<255> path = LibraryEntry::GetPath(table, key);
  if (file->GetHost()) {
    path =
        LibraryEntry::GetPath(table, DBHostContainers::Get().GetKeyAtHost(*file, table, HBSerialKey<5>(key)));
    HBPosition().GetAnchor(file, path);  // it comes before anybody waits for it
  }
  std::shared_ptr<DBContainerUses> const& uses = file->GetContainerUses();
  DBContainerUses::Entry const entry(table, HBSerialKey<5>(key));
  std::shared_ptr<DBStoredContainer> held;
  {
    std::unique_lock lock(uses->mutex);
    uses->changed.wait(lock, [&] { return !uses->dying.contains(entry); });
    if (auto const found = uses->held.find(entry); found != uses->held.end()) held = found->second.lock();
  }
  HBPosition there;  // whoever has it may have come too late, too
  if (held && !there.GetAnchor(file, path)) return nullptr;
  if (held && IsSame(*held, *file, there)) return held;
  // It reads the file, and so is neither made nor given up under the mutex.
  auto made = std::make_shared<StoredContainer>(uses, entry, fileUser);
  if (!made->Exists()) return nullptr;
  std::shared_ptr<DBStoredContainer> other;
  {
    std::unique_lock lock(uses->mutex);
    uses->changed.wait(lock, [&] { return !uses->dying.contains(entry); });
    std::weak_ptr<DBStoredContainer>& known = uses->held[entry];
    other = known.lock();
    if (other == held) other = nullptr;
    if (!other) known = made;
  }
  if (other) made = nullptr;
  // Between the look and the hold it may have gone.
  HBPosition node;
  if (!node.GetAnchor(file, path)) return nullptr;
  return other ? other : std::shared_ptr<DBStoredContainer>(made);
}

Error ContainerStore::Save(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                           HBAbstractKey const& field, DBCursor const* cursor, Task*, HBSerialKey<5>& key,
                           std::shared_ptr<DBStoredContainer>& stored) {
  DBFile* const file = fileUser.GetMainFile();
  if (file && file->GetHost()) return SaveAtHost(value, fileUser, table, field, cursor, key, stored);
  if (!IsOurs(file)) return kErrorNotPossible;
  Begin(fileUser);
  ContainerSave save(fileUser, table);
  if (Error const error = save.Run(value, field, cursor); error != 0) return error;
  key = save.GetKey();
  stored = save.GetStored();
  return 0;
}

Error ContainerStore::SaveAtHost(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                 HBAbstractKey const& field, DBCursor const* cursor, HBSerialKey<5>& key,
                                 std::shared_ptr<DBStoredContainer>& stored) {
  DBHostContainers& host = DBHostContainers::Get();
  unistring folder;
  DBContainerPlace place;
  bool const isOutside = ContainerSave::ChoosePlace(value, fileUser, table, field, cursor, folder, place);
  bool const mayKeepKey =
      !field.IsEmpty() ||
      host.GetKeyAtHost(*fileUser.GetMainFile(), table, HBSerialKey<5>(value.GetKey())) == value.GetKey();
  // An older copy of the file may have another one under its key.
  auto const isThere = [&] {
    std::shared_ptr<DBStoredContainer> const there = Hold(fileUser, table, value.GetKey());
    return there && there->GetCRC() == value.GetStored()->GetCRC();
  };
  if (mayKeepKey && ContainerSave::IsInPlace(value, fileUser, table, isOutside ? &place : nullptr) &&
      isThere() && host.Keep(fileUser, table, value.GetKey()) == 0) {
    key = value.GetKey();
    stored = value.GetStored();
    return 0;
  }
  if (Error const damage = ContainerSave::CheckFormer(value); damage != 0) return damage;
  SourceFiles const sources(value, false);
  Error const error = host.Save(value, fileUser, table, field, folder, key, stored);
  if (auto const* const own = dynamic_cast<StoredContainer const*>(stored.get());
      own && error == 0 && !sources.HaveChanged())
    own->KeepCopy(value);
  return error;
}

bool ContainerStore::ChangeCount(DBFile& file, HBSerialKey<5> const& table, HBAbstractKey const& key,
                                 std::int32_t delta) {
  HBWholeChange const change(&file);  // whoever comes next notes his count later, too
  std::optional<std::uint32_t> const count = LibraryEntry::ChangeCount(&file, table, key, delta);
  if (count) file.GetContainerUses()->NoteCount({table, HBSerialKey<5>(key)}, *count);
  return count.has_value();
}

Error ContainerStore::AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                           HBAbstractKey const& key, std::int32_t delta) {
  DBFile* const file = fileUser.GetMainFile();
  std::uint32_t count = 0;
  if (file && file->GetHost())
    return DBHostContainers::Get().AdjustReferenceCount(fileUser, table, HBSerialKey<5>(key), delta, count);
  if (!IsOurs(file)) return kErrorNotPossible;
  return ChangeCount(*file, table, key, delta) ? Error() : Error(kErrorMissing);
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

// --- Values that a table has only once -----------------------------------------------------------------------

namespace {

// The entries to which they refer, in the database or as a file user has them, by the keys of the values.
std::map<HBKey<10>, HBSerialKey<5>> ReadGlobals(DBFileUser const& fileUser, HBFile* file,
                                                HBSerialKey<5> const& table) {
  std::map<HBKey<10>, HBSerialKey<5>> entries;
  HBKey<15> path;
  path.Concat(table, KGlobal);
  HBPosition values;
  HBKey<255> key;
  for (bool more = values.GetAnchor(file, path); more && values.GetNext(key) != HBPosition::kNoNode;) {
    DBTempDataPtr value;
    HBSerialKey<5> entry;
    if (key.Length() <= 10 &&
        value->Load(fileUser, HBPosition(values), key, kDataText, DBData::kAllParts, table) == 0 &&
        DBData::ReadContainerKey(value->GetAsText(), entry))
      entries[HBKey<10>(key)] = entry;
  }
  return entries;
}

// How often each is there. Other fields may have texts that look alike.
std::map<HBSerialKey<5>, std::int32_t> CountGlobalsIn(DBFileUser const& fileUser, HBFile* file,
                                                      HBSerialKey<5> const& table) {
  std::map<HBSerialKey<5>, std::int32_t> counts;
  auto const fields = ContainerStore::GetFields(fileUser, table);
  if (fields->empty()) return counts;
  for (auto const& [key, entry] : ReadGlobals(fileUser, file, table)) {
    if (std::find(fields->begin(), fields->end(), DBFieldSpec(HBKey<15>(key)).GetFieldKey()) != fields->end())
      ++counts[entry];
  }
  return counts;
}

}  // namespace

void ContainerStore::CountGlobals(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  auto deltas = CountGlobalsIn(fileUser, fileUser.GetTempFile(), table);
  for (auto const& [entry, count] : CountGlobalsIn(fileUser, fileUser.GetMainFile(), table))
    deltas[entry] -= count;
  for (auto const& [entry, delta] : deltas) {
    if (delta != 0) ChangeCount(*fileUser.GetMainFile(), table, entry, delta);
  }
}

bool ContainerStore::HoldGlobals(DBFileUser const& fileUser, HBFile* values, HBSerialKey<5> const& table,
                                 Globals& held) {
  bool isWhole = true;
  held.clear();
  for (auto const& [key, entry] : ReadGlobals(fileUser, values, table))
    isWhole = (held[key] = Hold(fileUser, table, entry)) && isWhole;
  return isWhole;
}

// The records have gone; the table's own values stay.
void ContainerStore::ReleaseAll(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  constexpr std::size_t kAtOnce = 500;  // others wait for the file meanwhile
  DBFile* const file = fileUser.GetMainFile();
  if (!IsOurs(file)) return;
  std::vector<HBSerialKey<5>> const entries = LibraryEntry::GetAll(file, table);
  if (entries.empty()) return;
  for (std::size_t i = 0; i < entries.size();) {
    HBWholeChange const change(file);
    auto const globals = CountGlobalsIn(fileUser, file, table);
    for (std::size_t const end = std::min(i + kAtOnce, entries.size()); i < end; ++i) {
      auto const kept = globals.find(entries[i]);
      std::int64_t const count = LibraryEntry::GetCount(file, table, entries[i]);
      ChangeCount(*file, table, entries[i],
                  static_cast<std::int32_t>((kept == globals.end() ? 0 : kept->second) - count));
    }
  }
  // Its caller may be in the midst of a change of the file, which no flush can part.
  SweepLater(fileUser);
}

namespace {

std::vector<HBSerialKey<5>> GetLibraries(HBFile& file) {
  std::vector<HBSerialKey<5>> tables{KUnknown};
  HBPosition root(&file, KNull);
  for (HBKey<255> key; root.GetNext(key) != HBPosition::kNoNode;) {
    if (IsBaseTableKey(key)) tables.emplace_back(key);
  }
  return tables;
}

}  // namespace

bool ContainerStore::IsUsed(DBFileUser const& fileUser, std::uint32_t baseFolder) {
  DBFile* const file = fileUser.GetMainFile();
  if (!file || !file->IsLocal()) return false;
  // There may be very many, of which nothing else is read.
  auto const liesThere = [&](HBSerialKey<5> const& table, HBSerialKey<5> const& entry) {
    HBPosition node;
    char place[1000];
    std::uint32_t size = 0;
    return node.GetAnchor(file, LibraryEntry::GetPath(table, entry)) &&
           node.Get(DBBinaryData::MakeDataKey(QuadChar::kType_REMO), place, size, sizeof place) ==
               HBPosition::kLeafNode &&
           static_cast<std::uint32_t>(DBContainerPlace::Read(ByteBuffer(place, size)).baseFolder) ==
               baseFolder;
  };
  // A transaction may be about to store it.
  auto const isHeld = [&uses = *file->GetContainerUses()](DBContainerUses::Entry const& entry) {
    std::lock_guard const lock(uses.mutex);
    return uses.IsHeld(entry);
  };
  for (HBSerialKey<5> const& table : GetLibraries(*file)) {
    for (HBSerialKey<5> const& entry : LibraryEntry::GetAll(file, table)) {
      if (liesThere(table, entry) &&
          (LibraryEntry::GetCount(file, table, entry) != 0 || isHeld({table, entry})))
        return true;
    }
  }
  return false;
}

void ContainerStore::SettleCopy(HBFile& copy) {
  for (HBSerialKey<5> const& table : GetLibraries(copy)) {
    Counts counts;
    for (HBSerialKey<5> const& entry : LibraryEntry::GetAll(&copy, table)) {
      if (std::uint32_t const count = LibraryEntry::GetCount(&copy, table, entry)) counts[entry] = count;
    }
    LibraryEntry::Rebuild(&copy, table, counts);
  }
}

bool ContainerStore::Recover(DBFileUser const& fileUser, HBSerialKey<5> const& table, Counts const& found,
                             RecoverInfo& info) {
  DBLibraryRecoverer recoverer(fileUser, table, info);
  for (auto const& [entry, count] : found) recoverer.AddReference(entry, count);
  HBFile* const file = fileUser.GetMainFile();
  if (file && table == KUnknown) {
    for (HBSerialKey<5> const& entry : LibraryEntry::GetAll(file, table)) {
      if (std::uint32_t const count = LibraryEntry::GetCount(file, table, entry))
        recoverer.AddReference(entry, count);
    }
  }
  return recoverer.ApplyReferenceCountDeltas();
}

// --- Sweeping ----------------------------------------------------------------------------------------------

namespace {

// Files outside go only behind a flush, which is no work for a commit.
class SweepJob final : public DeferredJob {
public:
  SweepJob(DBFileUser const& fileUser, ContainerStore& store)
      : DeferredJob(fileUser, KUnknown), mStore(store) {}
  void Perform(DBFileUser& fileUser) override {
    mHasBegun = true;
    mStore.SweepFormer(fileUser);
  }
  // One that is at work may have missed what was released since.
  bool operator==(DeferredJob const& other) const override {
    return !mHasBegun && dynamic_cast<SweepJob const*>(&other) && DeferredJob::operator==(other);
  }

private:
  ContainerStore& mStore;
  std::atomic<bool> mHasBegun{false};
};

}  // namespace

void ContainerStore::Sweep(DBFileUser const& fileUser) {
  DBFile* const file = fileUser.GetMainFile();
  if (file && file->GetHost() && file->IsOpen()) return DBHostContainers::Get().Release(*file);
  if (!IsOurs(fileUser.GetMainFile()) || !fileUser.HasFile() || fileUser.GuestCount() > 0) return;
  if (ContainerSweep(fileUser).Run(true) && !SweepLater(fileUser)) SweepAll(fileUser);
}

void ContainerStore::SweepLast(DBFileUser const& fileUser) {
  constexpr std::size_t kMany = 100;
  DBFile* const file = fileUser.GetMainFile();
  if (!IsOurs(file)) return;
  {
    DBContainerUses& uses = *file->GetContainerUses();
    std::lock_guard const lock(uses.mutex);
    if (uses.released.empty() || uses.released.size() > kMany) return;
  }
  SweepAll(fileUser);
}

void ContainerStore::SweepAll(DBFileUser const& fileUser) {
  if (IsOurs(fileUser.GetMainFile()) && fileUser.HasFile()) ContainerSweep(fileUser).Run(false);
}

void ContainerStore::SweepFormer(DBFileUser const& fileUser) {
  if (IsOurs(fileUser.GetMainFile()) && fileUser.HasFile())
    ContainerSweep(fileUser).Run(false, fileUser.GuestCount() > 0 ? kPatience : 0);
}

bool ContainerStore::SweepLater(DBFileUser const& fileUser) {
  if (!fileUser.GetMainFile()->IsOwn()) return true;  // its parent may need what nobody has here
  DBError error;
  fileUser.GetSession().ScheduleJob(std::make_unique<SweepJob>(fileUser, *this), true, error);
  return error == kErrorWorkDeferred;
}

}  // namespace Velmar
