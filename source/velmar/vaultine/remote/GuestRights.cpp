#include "vaultine/remote/GuestRights.h"

#include "DBFieldCatalog.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBSessionInfo.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "DBValueList.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCTransaction.h"
#include "vaultine/accounts/SecretNodes.h"
#include "vaultine/remote/GuestEdits.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/NeededFields.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

namespace {

// Below the node of a table: its records, their indexes and what its containers hold. The list of their numbers tells nothing.
constexpr HBKey<2> const* kOfRecords[] = {&KItems, &KIndex, &KLibrary};

// The table whose records lie at the place or below; unknown when there are none.
HBSerialKey<5> FindTableOfRecords(HBAbstractKey const& place) {
  HBKey<255> table(KNull);
  HBKey<255> second(KNull);
  place.Extract(table, 1);
  if (!table.IsValidSerialKey() || !IsBaseTableKey(table)) return KUnknown;
  if (place.SubKeyCount() > 1) place.Extract(second, 2);
  bool const areRecords =
      second.IsEmpty() || std::any_of(std::begin(kOfRecords), std::end(kOfRecords),
                                      [&](HBKey<2> const* key) { return second == *key; });
  return areRecords ? HBSerialKey<5>(table) : HBSerialKey<5>(KUnknown);
}

template <class Visit>
void ForEachChild(HBPosition nodes, Visit&& visit) {
  HBKey<255> key(KNull);
  for (nodes.GetBegin(); nodes.GetNext(key) != HBPosition::kNoNode;) visit(key);
}

}  // namespace

std::vector<GuestIndex::Guest> GetLogins(RCTransaction const& call) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return {};
  std::vector<GuestIndex::Guest> guests = host->GetIndex().GetGuests(call.GetConnection());
  std::erase_if(guests, [&](GuestIndex::Guest const& guest) {
    return guest->GetId().file != static_cast<std::int32_t>(call.GetFileId());
  });
  std::stable_partition(guests.begin(), guests.end(),
                        [](GuestIndex::Guest const& guest) { return !guest->IsAtWork(); });
  return guests;
}

OwnRights::OwnRights(NetGuestFile const& guest) : mFileUser(&guest.GetFileUser()) {
  if (guest.HasOtherRights()) mFileUser = guest.LookAsHimself(mView);
}

bool MayChangeRecords(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  if (fileUser.HasGlobalAccess()) return true;
  DBAccess const access(fileUser, table);
  for (auto const change : {DBAccess::kCreate, DBAccess::kEdit, DBAccess::kDelete}) {
    if (access.GetRowAccessLevel(change) != DBAccess::kNoRows) return true;
  }
  return false;
}

// The right to create records is none to keep others from those that there are, but for his own.
static bool MayLockRecord(NetGuestFile const& guest, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                          HBAbstractKey const& key) {
  DBAccess const access(fileUser, table);
  auto const may = [&](DBAccess::Selector change) {
    return access.GetRowAccessLevel(change) != DBAccess::kNoRows;
  };
  if (may(DBAccess::kEdit) || may(DBAccess::kDelete)) return true;
  HBKey<255> row;
  HBKey<255> record(table);
  key.Extract(row, 3);
  record.Append(KItems, row);
  return may(DBAccess::kCreate) && (!HBPosition(fileUser.GetMainFile(), KNull).NodeExists(record) ||
                                    DBAccess::WasCreatedHere(guest.GetNotes(), table, HBSerialKey<9>(row)));
}

bool MayGuestLock(NetGuestFile const& guest, DBLockType type, HBAbstractKey const& key) {
  OwnRights const own(guest);
  if (!own) return false;
  DBFileUser const& fileUser = *own;
  if (fileUser.HasGlobalAccess()) return true;
  HBKey<255> first(KNull);
  HBKey<255> part(KNull);
  if (key.IsEmpty()) return false;
  int const depth = key.SubKeyCount();
  key.Extract(first, 1);
  if (!first.IsValidSerialKey() || !IsBaseTableKey(first) || first == KUnknown)
    return IsGuestReading(type) ? GuestEdits::IsPlace(fileUser, key) : GuestEdits::MayLock(fileUser, key);
  if (depth > 1) key.Extract(part, 2);
  HBSerialKey<5> const table(first);
  if (part == KGlobal) return depth == 2 && fileUser.MayEditRecords(table);
  // Who reads many records as one keeps commits out meanwhile.
  if (part == KItems && IsGuestReading(type) &&
      DBAccess(fileUser, table).GetRowAccessLevel(DBAccess::kView) != DBAccess::kNoRows)
    return true;
  if (part == KItems && depth > 2) return MayLockRecord(guest, fileUser, table, key);
  // The values in indexes are those that are to stay the only ones. The whole list is for who changes definitions.
  bool const isOne = depth > 2 || type == kDBLockIW || type == kDBLockIX;
  return isOne && (part == KItems || part == KIndex) && MayChangeRecords(fileUser, table);
}

bool MayGuestEverChange(NetGuestFile& guest, HBAbstractKey const& record) {
  constexpr DBAccess::Selector kRules[] = {DBAccess::kView, DBAccess::kEdit, DBAccess::kDelete};
  HBKey<255> table;
  HBKey<255> part;
  HBKey<255> row;
  if (record.SubKeyCount() != 3) return true;
  record.Extract(table, 1);
  record.Extract(part, 2);
  record.Extract(row, 3);
  if (!(part == KItems) || !table.IsValidSerialKey() || !IsBaseTableKey(table) || !row.IsValidSerialKey())
    return true;
  auto const isLimited = [&](DBFileUser const& fileUser) {
    DBAccess const access(fileUser, HBSerialKey<5>(table));
    return !fileUser.HasGlobalAccess() && std::any_of(std::begin(kRules), std::end(kRules), [&](auto rule) {
      return access.GetAccessFilter(rule) != nullptr;
    });
  };
  {
    OwnRights const own(guest);
    if (!own || !isLimited(*own)) return true;
  }
  NetGuestFile::Sight const sight(guest, HBSerialKey<5>(table));
  if (!sight || sight.GetFileUser().GetTableProxy(table).IsForeignTable()) return true;
  DBFileUser& fileUser = sight.GetFileUser();
  DBAccess const access(fileUser, HBSerialKey<5>(table));
  for (DBAccess::Selector const rule : kRules) {
    DBCalcFormula const* const formula = access.GetAccessFilter(rule);
    if (formula && !NeededFields::IsSteady(fileUser, formula)) return true;
  }
  DBRecordCursor const cursor(fileUser, HBSerialKey<5>(table), HBSerialKey<9>(row));
  return !cursor.RowExists() || cursor.IsWriteable() || cursor.IsDeleteable();
}

bool IsGuestLockShort(NetGuestFile const& guest, DBLockType type, HBAbstractKey const& key) {
  OwnRights const own(guest);
  if (!own) return true;
  HBKey<255> parent(KNull);
  HBKey<255> last(KNull);
  int const depth = key.SubKeyCount();
  if (depth >= 2) {
    key.Extract(parent, depth - 1);
    key.Extract(last, depth);
  }
  bool const isOfAllRecords = depth == 2 && last == KItems && IsBaseTableKey(key);
  if ((*own).HasGlobalAccess()) return isOfAllRecords && type == kDBLockR;
  if (IsGuestReading(type)) return true;
  // Who manages no accounts opens his own for a new password, which a login stores.
  if (key.Contains((*own).GetUserAccountCatalog().GetCatalogKeyPath()) &&
      !(*own).HasAccess(DBPrivileges::kManageAccounts))
    return true;
  if (GuestEdits::IsCatalog(*own, key)) return false;
  if (depth < 2) return true;
  if (!IsBaseTableKey(key)) return !(parent == KItems);  // a catalog's own lists change with each member
  if (depth == 2) return !(isOfAllRecords && type == kDBLockIW);
  return !(depth == 3 && parent == KItems && type == kDBLockW);
}

void AddOwnRows(RCTransaction const& call, HBAbstractKey const& table, DBAbstractRidList& rows) {
  HBSerialKey<5> const key(table);
  for (GuestIndex::Guest const& guest : GetLogins(call)) {
    OwnRights const own(*guest);
    if (own && DBAccess(*own, key).GetRowAccessLevel(DBAccess::kCreate) == DBAccess::kAllRows)
      DBAccess::AddCreatedRows(guest->GetNotes(), key, rows);
  }
}

bool MayGuestRead(RCTransaction const& call, HBAbstractKey const& place) {
  if (place.IsEmpty() || SecretNodes::IsOne(place)) return false;
  std::vector<GuestIndex::Guest> const guests = GetLogins(call);
  if (guests.empty()) {
    HBKey<15> accounts(KUserAccounts);
    accounts.Append(KIndex);  // without their members
    return place.Contains(KStatus) || place.Contains(accounts);
  }
  HBSerialKey<5> const table = FindTableOfRecords(place);
  bool const mayRead = std::any_of(guests.begin(), guests.end(), [&](GuestIndex::Guest const& guest) {
    return (table == KUnknown || !guest->GetHiddenData().HasTable(table)) &&
           guest->GetContainers().MayRead(place);
  });
  if (!mayRead) guests.front()->GetNews().NoteKeptBack();
  return mayRead;
}

// Most accounts see all there is, and nobody has to wait until that is found out.
static bool SeesEverything(DBFileUser const& fileUser) {
  if (fileUser.HasGlobalAccess()) return true;
  DBPrivileges const* const privileges = fileUser.GetPrivileges();
  if (!privileges || !privileges->AllTableAccessDefaulted()) return false;
  DBAccess const access = privileges->GetDefaultTableAccess();
  return access.GetRowAccessLevel(DBAccess::kView) == DBAccess::kAllRows &&
         access.GetDefaultFieldAccess() >= DBAccessLevel::kReadOnly;
}

// Formulas of the host's other files may read this one.
void HiddenData::Renew() {
  DBFileUser& fileUser = mGuest.GetFileUser();
  std::uint32_t const version =
      fileUser.GetAccessVersion() + fileUser.GetMainFile()->GetSchemaVersion() + GuestIndex::CountEdits();
  if (mAreKnown && mVersion == version) return;
  mTables.clear();
  mNeeds = nullptr;
  if (!SeesEverything(fileUser) || mGuest.HasOtherRights()) {
    NetGuestFile::Sight const sight(mGuest);
    sight.GetFileUser().FollowSchema();
    Find(sight.GetFileUser());
    mNeeds = std::make_shared<NeededFields const>(sight.GetFileUser());
  }
  mVersion = version;
  mAreKnown = true;
}

bool HiddenData::HasTable(HBSerialKey<5> const& table) {
  if (mGuest.MayDoAll()) return false;
  std::lock_guard const lock(mMutex);
  Renew();
  return mTables.contains(table);
}

std::shared_ptr<NeededFields const> HiddenData::GetNeeds() {
  if (mGuest.MayDoAll()) return nullptr;
  std::lock_guard const lock(mMutex);
  Renew();
  return mNeeds;
}

// --- Which tables ------------------------------------------------------------------------------------------

void HiddenData::Find(DBFileUser& fileUser) {
  std::vector<HBSerialKey<5>> changeable;
  DBMemberTypedIterator<DBTable> tables(fileUser.GetTableCatalog(), DBCatalog::kByKey);
  tables.SetIgnorePrivileges(true);
  while (DBTable const* const table = tables.GetNext()) {
    HBSerialKey<5> const key(table->GetKey());
    DBAccess const access(fileUser, key);
    if (access.GetRowAccessLevel(DBAccess::kView) == DBAccess::kNoRows) mTables.insert(key);
    if (MayChangeRecords(fileUser, key)) changeable.push_back(key);
  }
  if (mTables.empty()) return;
  DBSessionInfo::FullAccess const all(fileUser);  // what rules read doesn't depend on who may see it
  for (HBSerialKey<5> const& table : changeable) ShowWhatChangesRead(fileUser, table);
  ShowWhatRulesRead(fileUser);
}

// The table's fields tell which occurrences they reach, and from where.
void HiddenData::ShowWhatChangesRead(DBFileUser& fileUser, HBSerialKey<5> const& table) {
  DBFieldCatalog& fields = fileUser.GetTableProxy(table).GetFieldCatalog();
  HBPosition dependencies;
  HBKey<15> path;
  path.Concat(KDependencies, KRelations);
  if (fields.GetDataPos(dependencies, path, false)) {
    ForEachChild(dependencies, [&](HBKey<255> const& field) {
      DBField const user(fields, field);
      // What is calculated for its reader has nothing that he may not see.
      if (user.GetFieldType() == DBField::kCalculation &&
          user.HasAnyOfOptions(DBField::kUnstored | DBField::kGlobal))
        return;
      HBPosition const contexts(dependencies, field);
      ForEachChild(contexts, [&](HBKey<255> const& from) {
        ForEachChild(HBPosition(contexts, from), [&](HBKey<255> const& to) {
          ShowWay(fileUser, HBSerialKey<5>(from), HBSerialKey<5>(to));
        });
      });
    });
  }
  DBMemberTypedIterator<DBField> each(fields, DBCatalog::kByKey);
  each.SetIgnorePrivileges(true);
  while (DBField const* const field = each.GetNext()) {
    if (field->HasAnyOfValidationOptions(DBField::kUnique | DBField::kExisting))
      ShowWay(fileUser, KUnknown, table);
    HBSerialKey<5> list = KUnknown;
    if (!field->HasValidationOptions(DBField::kMemberOfValueList) || !field->GetValidValueListKey(list))
      continue;
    DBValueList const values(fileUser, list);
    for (DBFieldSpec const* const shown : {&values.GetPrimaryFieldSpec(), &values.GetSecondaryFieldSpec()})
      ShowWay(fileUser, values.GetStartTable(), HBSerialKey<5>(shown->GetTableKey()));
  }
}

// Formulas of the privilege set decide which records there are for him.
void HiddenData::ShowWhatRulesRead(DBFileUser& fileUser) {
  DBPrivileges const* const privileges = fileUser.GetPrivileges();
  if (!privileges) return;
  std::vector<HBSerialKey<5>> const hidden(mTables.begin(), mTables.end());
  for (HBSerialKey<5> const& table : hidden) {
    std::vector<HBSerialKey<5>> occurrences;
    DBMemberTypedIterator<DBTableAlias> all(fileUser.GetTableAliasCatalog(), DBCatalog::kByKey);
    while (DBTableAlias const* const occurrence = all.GetNext()) {
      if (occurrence->GetBaseTableKey() == table && !occurrence->IsExternalTable())
        occurrences.emplace_back(occurrence->GetKey());
    }
    DBMemberTypedIterator<DBField> fields(fileUser.GetTableProxy(table).GetFieldCatalog(), DBCatalog::kByKey);
    while (DBField const* const field = fields.GetNext()) {
      if (!privileges->CalculationUsesField(occurrences, HBSerialKey<5>(field->GetKey()))) continue;
      mTables.erase(table);
      break;
    }
  }
}

// A database would tell him all that it has. So nothing leads him to one of its tables by itself: what he enters his host compares, and
// whatever else is read there is empty for who may not see it.
void HiddenData::ShowWay(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to) {
  DBTableAliasCatalog& occurrences = fileUser.GetTableAliasCatalog();
  if (to == KUnknown) return;
  auto const isHiddenSource = [&](HBSerialKey<5> const& table) {
    return mTables.contains(table) && fileUser.GetTableProxy(table).IsForeignTable();
  };
  HBSerialKey<5> const end = occurrences.GetBaseTableKey(to);
  bool const endsThere = isHiddenSource(end);
  auto const show = [&](HBSerialKey<5> const& table) {
    if (!endsThere || !isHiddenSource(table)) mTables.erase(table);
  };
  show(end);
  std::shared_ptr<DBRelationWay const> const way =
      from == KUnknown ? nullptr : DBRelationWay::Find(fileUser, from, to);
  if (!way) return;
  for (DBRelationWay::Step const& step : way->GetSteps()) show(occurrences.GetBaseTableKey(step.from));
}

}  // namespace Velmar
