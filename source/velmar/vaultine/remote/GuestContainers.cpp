#include "vaultine/remote/GuestContainers.h"

#include <algorithm>
#include <optional>
#include <string>

#include "DBBaseDirectory.h"
#include "DBFieldCatalog.h"
#include "DBPrivileges.h"
#include "DBQueryProgram.h"
#include "DBRecordCursor.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "NetHostInternalFileUser.h"
#include "vaultine/accounts/ObjectRights.h"
#include "vaultine/containers/ContainerStore.h"
#include "vaultine/records/EnteredValues.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/sessions/DBFileView.h"
#include "vaultine/storage/HPage.h"
#include "vaultine/values/DBRecordValues.h"

namespace Velmar {

namespace {

using Key = GuestContainers::Key;

ContainerStore& GetStore() { return static_cast<ContainerStore&>(DBContainerStore::Get()); }

bool IsKey(HBAbstractKey const& key) { return key.Length() <= 5 && key.IsValidSerialKey(); }

// Else a place of the library of the whole file begins so.
bool HasLibrary(HBAbstractKey const& key) {
  return IsKey(key) && (IsBaseTableKey(key) || IsTempTableKey(key)) && !(key == KUnknown);
}

bool Has(std::vector<Key> const& fields, HBAbstractKey const& value) {
  return value.Length() <= 15 &&
         std::find(fields.begin(), fields.end(), DBFieldSpec(HBKey<15>(value)).GetFieldKey()) != fields.end();
}

}  // namespace

// --- What travels of a member ------------------------------------------------------------------------------

bool GuestContainers::IsEntry(HBAbstractKey const& place) {
  HBKey<255> first(KNull);
  HBKey<255> parent(place);
  if (place.SubKeyCount() < 3) return false;
  place.Extract(first, 1);
  parent.TruncateLast();
  return parent == LibraryEntry::GetItemsPath(HasLibrary(first) ? Key(first) : Key(KUnknown));
}

std::shared_ptr<HBPosition> GuestContainers::CopyShortStreams(HBPosition const& entry) {
  std::vector<std::pair<HBKey<255>, std::string>> values;
  std::vector<HBKey<255>> others;  // a list of more than a hundred streams
  entry.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view value) {
    if (state == HBPosition::kLeafNode) {
      values.emplace_back(key, value);
    } else if (key.Length() != 5) {
      others.emplace_back(key);
    }
  });
  auto copy = std::make_shared<HBTempPosition>();
  for (auto const& [key, value] : values)
    copy->Put(key, value.data(), static_cast<std::uint32_t>(value.size()));
  for (HBKey<255> const& key : others) copy->CopyFrom(entry, key, 0, nullptr);
  return copy;
}

// --- What he may have --------------------------------------------------------------------------------------

bool GuestContainers::MayRead(HBAbstractKey const& place) {
  int const depth = place.SubKeyCount();
  HBKey<255> part(KNull);
  place.Extract(part, 1);
  bool const isOfTable = HasLibrary(part);
  Key const table = isOfTable ? Key(part) : Key(KUnknown);
  int const library = isOfTable ? 2 : 1;
  if (depth >= library) {
    place.Extract(part, library);
    if (!(part == KLibrary)) return !IsTempTableKey(table);  // one of the host's own sessions has it
  } else if (!isOfTable) {
    return true;
  }
  if (depth > library + 1) {
    place.Extract(part, library + 1);
    bool const isEntry = part == KItems;
    place.Extract(part, library + 2);
    if (isEntry) return IsKey(part) && MayHave({table, Key(part)});
  }
  return MayHave({table, KUnknown});  // the key of none: he must be allowed to have them all
}

bool GuestContainers::MayHave(Entry const& entry, bool hasTurn) {
  DBFileUser& fileUser = mGuest.GetFileUser();
  if (IsTempTableKey(entry.first)) {  // others have tables under the same key
    std::lock_guard const lock(mMutex);
    return mHeld.contains(entry);
  }
  if (mGuest.MayDoAll() || entry.first == KUnknown) return true;
  std::uint32_t const rights = fileUser.GetAccessVersion() + fileUser.GetMainFile()->GetSchemaVersion();
  Table known;
  {
    std::lock_guard const lock(mMutex);
    if (mHeld.contains(entry)) return true;
    auto const former = mTables.find(entry.first);
    if (former != mTables.end() && former->second.rights == rights) {
      Table const& table = former->second;
      if (table.visible != Table::kSome) return table.visible == Table::kAll;
      if (table.found.contains(entry.second)) return true;
      if (table.isSearched && table.records == fileUser.GetMainFile()->GetRecordStamp()) return false;
      known = table;
    }
  }
  std::optional<NetGuestFile::Sight> sight;  // others of his process ask, too
  if (!hasTurn && !sight.emplace(mGuest, entry.first)) return false;
  DBFileUser& reader = sight ? sight->GetFileUser() : fileUser;
  if (!reader.GetTableCatalog().TableExists(entry.first))
    return false;  // else it would be kept for any that he makes up
  if (known.rights != rights) known = Judge(reader, entry.first);
  known.rights = rights;
  if (known.visible == Table::kSome && !(entry.second == KUnknown)) Search(reader, entry, known);
  bool const isVisible = known.visible == Table::kAll || known.found.contains(entry.second);
  std::lock_guard const lock(mMutex);
  mTables[entry.first] = std::move(known);
  return isVisible;
}

GuestContainers::Table GuestContainers::Judge(DBFileUser& fileUser, Key const& table) const {
  Table judged;
  auto const fields = ContainerStore::GetFields(fileUser, table);
  auto const visible = std::count_if(fields->begin(), fields->end(), [&](Key const& field) {
    return fileUser.GetFieldAccess(table, field) > DBField::kNoAccess;
  });
  DBAccess::RowLevel const rows = DBAccess(fileUser, table).GetRowAccessLevel(DBAccess::kView);
  if (visible == 0 || rows == DBAccess::kNoRows) return judged;
  bool const areAll = rows == DBAccess::kAllRows && static_cast<std::size_t>(visible) == fields->size();
  judged.visible = areAll ? Table::kAll : Table::kSome;
  return judged;
}

// Entries don't know who has them. What he has seen he may see again: its key is given to nothing else. What he wants
// mostly lies in a record that he has just read, or changed: all others are only looked through when it doesn't.
void GuestContainers::Search(DBFileUser& fileUser, Entry const& wanted, Table& known) const {
  Key const& table = wanted.first;
  DBFile& file = *fileUser.GetMainFile();
  std::vector<Key> fields = *ContainerStore::GetFields(fileUser, table);
  std::erase_if(
      fields, [&](Key const& field) { return fileUser.GetFieldAccess(table, field) <= DBField::kNoAccess; });
  auto const note = [&](DBData& value) {
    if (Key entry; DBData::ReadContainerKey(value.GetAsText(), entry)) known.found.insert(entry);
  };
  std::shared_ptr<DBRecordValues const> values;
  auto const look = [&](DBRecordCursor& record) {
    if (record.GetValues(values) != 0) return;
    for (Key const& field : fields) {
      HBKey<15> key(field);
      DBTempDataPtr value;
      if (values->Get(*value, key, kDataText) == 0) note(*value);
      while (values->GetNext(key) && DBFieldSpec(key).GetFieldKey() == field) {
        if (values->Get(*value, key, kDataText) == 0) note(*value);
      }
    }
  };
  auto const lookAt = [&](HBSerialKey<9> const& row) {
    DBRecordCursor record(fileUser, table, row);
    look(record);
  };
  std::uint32_t const stamp = file.GetRecordStamp();
  if (known.changes) {
    DBNotifyLists news;
    known.changes->Read(news);
    if (!news.created.IsFull()) news.created.ForEachRow(lookAt);  // else all records are looked at below
    news.changed.ForEachRow(lookAt);
  } else {
    known.changes = std::make_shared<DBTableChanges::Reader>(file.GetTableChanges(table), GuestNews::kNobody);
  }
  for (std::uint64_t const row : mGuest.GetNews().GetRead(table, known.seen)) lookAt(HBSerialKey<9>(row));
  if (known.found.contains(wanted.second)) return;
  DBRecordCursor record(fileUser, table);
  while (record.GetNext()) look(record);
  HBKey<15> path;
  path.Concat(table, KGlobal);
  HBPosition globals;
  HBKey<255> key;
  for (bool more = globals.GetAnchor(&file, path); more && globals.GetNext(key) != HBPosition::kNoNode;) {
    DBTempDataPtr value;
    if (Has(fields, key) &&
        value->Load(fileUser, HBPosition(globals), key, kDataText, DBData::kAllParts, table) == 0)
      note(*value);
  }
  known.records = stamp;
  known.isSearched = true;
}

std::shared_ptr<StoredContainer> GuestContainers::Read(Entry const& entry) {
  {
    std::lock_guard const lock(mMutex);
    for (Reading& reading : mReading) {
      if (reading.entry != entry) continue;
      reading.last = Tick::CurrentTick();
      return reading.stored;
    }
  }
  // Reading takes no turn.
  std::shared_ptr<NetHostInternalFileUser> const file = FindSharedFile(mGuest.GetId().file);
  if (!file) return nullptr;
  std::shared_ptr<StoredContainer> stored;
  {
    NetHostInternalFileUser::Question const question(*file);
    stored = std::dynamic_pointer_cast<StoredContainer>(GetStore().Hold(*file, entry.first, entry.second));
  }
  std::lock_guard const lock(mMutex);
  if (!stored || mIsGone) return nullptr;
  mReading.push_back({entry, stored, Tick::CurrentTick()});
  return stored;
}

void GuestContainers::EndReading(Entry const& entry) {
  EndReading([&](Reading const& reading) { return reading.entry == entry; });
}

void GuestContainers::EndIdleReading() {
  EndReading(
      [](Reading const& reading) { return reading.last.DiffCurrentSecs() >= ContainerStore::kPatience; });
}

template <class Ends>
void GuestContainers::EndReading(Ends const& ends) {
  std::vector<Reading> ended;  // they go outside of the mutex
  {
    std::lock_guard const lock(mMutex);
    auto const first = std::stable_partition(mReading.begin(), mReading.end(),
                                             [&](Reading const& reading) { return !ends(reading); });
    std::move(first, mReading.end(), std::back_inserter(ended));
    mReading.erase(first, mReading.end());
  }
}

void GuestContainers::SweepFormer(NetHostInternalFileUser& file) {
  {
    DBContainerUses& uses = *file.GetMainFile()->GetContainerUses();
    std::lock_guard const lock(uses.mutex);
    if (uses.released.empty()) return;
  }
  NetHostInternalFileUser::Question const question(file);
  if (!GetStore().SweepLater(file)) GetStore().SweepFormer(file);
}

// --- What he puts ------------------------------------------------------------------------------------------

// Their pictures lie in the library of the file.
static bool MayChangeLayouts(DBFileUser const& fileUser) {
  HBKey<5> list;
  list.Concat(KLayoutDefs, KIndex);
  return MayStoreObject(fileUser, list);
}
// Which of them have a picture only the application knows.
static bool MayChangeAllLayouts(DBFileUser const& fileUser) {
  DBPrivileges const* const set = fileUser.GetPrivileges();
  return set && set->AllApplicationAccessDefaulted(KLayoutDefs) &&
         set->GetDefaultApplicationAccess(KLayoutDefs)[0] == DBAccessLevel::kReadWrite;
}

bool GuestContainers::MayPut(DBFileUser& fileUser, Key const& table, HBAbstractKey const& field) const {
  if (fileUser.IsReadOnly()) return false;
  if (IsTempTableKey(table)) return true;  // his own, which lies with him
  bool const isTable = !(table == KUnknown) && fileUser.GetTableCatalog().TableExists(table);
  if (fileUser.HasGlobalAccess()) return isTable || table == KUnknown;
  if (table == KUnknown) return MayChangeLayouts(fileUser);
  if (!isTable) return false;
  auto const fields = ContainerStore::GetFields(fileUser, table);
  bool const mayEnter = fileUser.MayEnterRecords(table);
  auto const mayChange = [&](Key const& key) {
    DBField const known(fileUser.GetTableProxy(table).GetFieldCatalog(), key);
    bool const mayHaveIt = mayEnter || known.HasOptions(DBField::kGlobal);  // whose value is each one's own
    return mayHaveIt &&
           (fileUser.GetFieldAccess(table, key) == DBField::kReadWrite || IsEnteredByEngine(known, true));
  };
  if (field == KUnknown || field.IsEmpty()) return std::any_of(fields->begin(), fields->end(), mayChange);
  return Has(*fields, field) && mayChange(DBFieldSpec(HBKey<15>(field)).GetFieldKey());
}

DBError GuestContainers::CheckPut(Key const& table, HBAbstractKey const& field) {
  NetGuestFile::Turn const turn(mGuest);
  if (!turn || !mGuest.GetFileUser().HasFile()) return kErrorFileClosed;
  return MayPut(mGuest.GetFileUser(), table, field) ? DBError() : DBError(kErrorNoWriteAccess);
}

DBError GuestContainers::Save(DBBinaryData& value, Key const& table, HBAbstractKey const& field,
                              unistring const& folder, Key& key) {
  constexpr std::int64_t kShort = 1 << 20;
  DBFileUser& fileUser = mGuest.GetFileUser();
  std::optional<NetGuestFile::Turn> turn(std::in_place, mGuest);
  if (!*turn || !fileUser.HasFile()) return kErrorFileClosed;
  if (!MayPut(fileUser, table, field)) return kErrorNoWriteAccess;
  std::int64_t size = 0;
  for (std::int32_t i = 0; i < value.GetCount(); ++i) size += value.GetSize(i);
  std::optional<DBFileView> view;
  if (size > kShort) {
    turn.reset();
    if (!view.emplace(*fileUser.GetMainFile()).GetFileUser()) return kErrorNoTempFile;
    view->GetFileUser()->GetBaseDirectoryCatalog().InitPathPrefix(
        fileUser.GetBaseDirectoryCatalog().GetPathPrefix());
  }
  if (Error const error = LibraryEntry::Reserve(fileUser.GetMainFile(), table); error != 0) return error;
  std::shared_ptr<DBStoredContainer> stored;
  value.SetSolvedCalc(folder);
  HBKey<15> const owner = field == KUnknown ? HBKey<15>(KNull) : HBKey<15>(field);
  Error const error = GetStore().Save(value, view ? *view->GetFileUser() : fileUser, table, owner, nullptr,
                                      nullptr, key, stored);
  if (error != 0) return error;
  bool isGone = false;
  {
    std::lock_guard const lock(mMutex);
    isGone = mIsGone;
    if (!isGone) {
      Held& held = mHeld[{table, key}];
      held.stored = stored;
      ++held.count;
    }
  }
  if (!isGone) return 0;
  stored.reset();
  GetStore().SweepFormer(fileUser);
  return kErrorFileClosed;
}

std::uint32_t GuestContainers::ChangeHolds(Entry const& entry, std::int32_t delta) {
  std::shared_ptr<DBStoredContainer> stored;
  NetGuestFile::Turn const turn(mGuest);
  if (!turn) return 0;
  DBFileUser& fileUser = mGuest.GetFileUser();
  if (delta > 0 && MayHave(entry, true)) stored = GetStore().Hold(fileUser, entry.first, entry.second);
  std::uint32_t count = 0;
  {
    std::lock_guard const lock(mMutex);
    auto const found = mHeld.find(entry);
    std::int64_t const former = found == mHeld.end() ? 0 : found->second.count;
    count = static_cast<std::uint32_t>(
        std::clamp<std::int64_t>(former + (stored || delta < 0 ? delta : 0), 0, UINT32_MAX));
    if (count != 0) {
      Held& held = mHeld[entry];
      if (stored) held.stored = stored;
      held.count = count;
    } else if (found != mHeld.end()) {
      stored = std::move(found->second.stored);
      mHeld.erase(found);
    }
  }
  stored.reset();
  if (delta < 0) GetStore().Sweep(fileUser);
  return count;
}

bool GuestContainers::ChangeCount(Entry const& entry, std::int32_t delta, std::uint32_t& count) {
  NetGuestFile::Turn const turn(mGuest);
  DBFileUser& fileUser = mGuest.GetFileUser();
  if (!turn || !MayHave(entry, true)) return false;
  DBFile& file = *fileUser.GetMainFile();
  bool const isOfLayouts =
      entry.first == KUnknown && (delta > 0 ? MayChangeLayouts(fileUser) : MayChangeAllLayouts(fileUser));
  bool const mayChange = (fileUser.HasGlobalAccess() || isOfLayouts) && !file.IsReadOnly();
  if (delta != 0 && (!mayChange || !ContainerStore::ChangeCount(file, entry.first, entry.second, delta)))
    return false;
  count = LibraryEntry::GetCount(&file, entry.first, entry.second);
  if (delta < 0) GetStore().Sweep(fileUser);
  return true;
}

namespace {

// Some read a value from its nodes, and others from a copy of all of them. What his process has made up may refer to one picture for these
// and to another one, or to none, for those: false.
bool ReadReference(DBFileUser const& fileUser, Key const& table, HBPosition sent, HBAbstractKey const& key,
                   Key& entry) {
  constexpr unsigned kTextAlone = 0;
  DBTempDataPtr value;
  entry = KNull;
  if (value->Load(fileUser, sent, key, kDataText, kTextAlone, table) == 0)
    static_cast<void>(DBData::ReadContainerKey(value->GetAsText(), entry));
  if (sent.Get(key) != HBPosition::kBranchNode) return true;
  std::string tree;
  Key other = KNull;
  HNode::OpenList(tree, HSubKey(key.GetKeyString() + 1));
  static_cast<void>(sent.ReadTree(key, tree, SIZE_MAX));
  HNode::CloseList(tree);
  if (value->LoadTree(fileUser, tree, kDataText, kTextAlone) == 0)
    static_cast<void>(DBData::ReadContainerKey(value->GetAsText(), other));
  return entry == other;
}

}  // namespace

// A reference is a text, which anybody can write.
DBError GuestContainers::TakeReferences(DBRecordCursor const& record, HBPosition const& records,
                                        std::vector<HBKey<10>> const* changed, Holds& holds) {
  Key const table(record.GetBaseTableKey());
  HBPosition values;
  if (ContainerStore::GetFields(mGuest.GetFileUser(), table)->empty() ||
      !values.GetAnchor(records, record.GetRowKey()))
    return 0;
  return TakeReferences(table, values, changed, holds);
}

DBError GuestContainers::TakeReferences(HBPosition const& program, Holds& holds) {
  HBPosition instructions;
  HBKey<255> key;
  for (bool more = instructions.GetAnchor(program, KInstructions);
       more && instructions.GetNext(key) != HBPosition::kNoNode;) {
    HBPosition instruction;
    std::uint8_t opcode = 0;
    if (!instruction.GetAnchor(instructions, key) || !instruction.GetSwapped(KOpcode, opcode) ||
        opcode != DBQueryProgram::kUploadMultipleOp)
      continue;
    HBKey<255> source(KNull);
    HBKey<255> destination(KNull);
    HBPosition values;
    instruction.Get(KSrc, source);
    instruction.Get(KDest, destination);
    if (!source.IsValid() || !destination.IsValid() || destination.SubKeyCount() != 1 ||
        !IsKey(destination) || !IsBaseTableKey(destination))
      continue;
    source.Append(KGlobal);
    if (!values.GetAnchor(program, source)) continue;
    if (DBError const error = TakeReferences(Key(destination), values, nullptr, holds); error != 0)
      return error;
  }
  return 0;
}

DBError GuestContainers::TakeReferences(Key const& table, HBPosition const& values,
                                        std::vector<HBKey<10>> const* changed, Holds& holds) {
  DBFileUser& fileUser = mGuest.GetFileUser();
  auto const fields = ContainerStore::GetFields(fileUser, table);
  HBPosition sent(values);
  std::vector<HBKey<255>> keys;
  if (changed) {
    keys.assign(changed->begin(), changed->end());
  } else {
    for (HBKey<255> key; sent.GetNext(key) != HBPosition::kNoNode;) keys.push_back(key);
  }
  for (HBKey<255> const& key : keys) {
    Key entry;
    if (!Has(*fields, key)) continue;
    if (!ReadReference(fileUser, table, sent, key, entry)) return kErrorNoWriteAccess;
    if (entry.IsEmpty()) continue;
    if (!MayHave({table, entry}, true)) return kErrorNoWriteAccess;
    holds.push_back(GetStore().Hold(fileUser, table, entry));
    // Nobody has it any more. He hears of which record that is, where another error would have him try again and again.
    if (!holds.back()) return kErrorNoWriteAccess;
  }
  return 0;
}

void GuestContainers::Clear() {
  std::map<Entry, Held> held;
  std::vector<Reading> reading;
  {
    std::lock_guard const lock(mMutex);
    mIsGone = true;
    held.swap(mHeld);
    reading.swap(mReading);
  }
  if (held.empty() && reading.empty()) return;
  held.clear();
  reading.clear();
  GetStore().SweepFormer(mGuest.GetFileUser());
}

}  // namespace Velmar
