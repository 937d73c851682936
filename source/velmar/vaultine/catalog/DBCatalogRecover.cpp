#include <set>

#include "DBCatalog.h"
#include "DBFileUser.h"
#include "DBLogger.h"
#include "DBMemberOrdering.h"
#include "DBResource.h"
#include "support/Digits.h"
#include "support/Task.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/locks/DBBundleLock.h"

namespace Velmar {

// A damaged file was made anew of the pages that could be read, so any node of a catalog may be missing, and its lists
// may tell of other members than there are. Only the members themselves are trusted: the lists are made of them, and each
// member repairs itself. All of this is one edit of the catalog; without its commit the file keeps what it has.

namespace {

unistring KeyToDecimal(HBAbstractKey const& key) {
  bool const isOneSubKey = key.SubKeyCount() == 1;
  if (key.IsValidSerialKey()) return ToDigits(key.GetSerialKeyValue());
  if (isOneSubKey && key.Length() == 3) {
    HBInt16Key number;
    static_cast<HBKey<3>&>(number) = key;
    return ToDigits(number.GetValue());
  }
  if (isOneSubKey && key.Length() == 5) {
    HBInt32Key number;
    static_cast<HBKey<5>&>(number) = key;
    return ToDigits(number.GetValue());
  }
  return key.KeyToText();
}

}  // namespace

// --- Catalogs ----------------------------------------------------------------------------------------------

bool DBCatalog::Recover(Task& task, std::uint32_t name, RecoverInfo& info) {
  return Recover(task, name == 0 ? unistring() : GetMessageText(name), info);
}

bool DBCatalog::Recover(Task& task, unistring const& name, RecoverInfo& info) {
  if (!name.empty()) task.Reset(name);
  if (!GetMainRoot(mFileUser).NodeExists(mPath) || !BeginRecovery(info)) return false;
  bool repaired = RecoverLists(task, info);
  repaired |= RecoverMembers(task, info);
  if (!repaired || !task.Continue()) {
    Abort();
    return false;
  }
  DBError const error = Commit(true, nullptr);
  info.LogFailure(error);
  return error == 0;
}

bool DBCatalog::BeginRecovery(RecoverInfo& info) {
  info.Log(7, 0, GetCatalogName());
  DBError const error = Open(true);
  info.LogFailure(error);
  return error == 0;
}

void DBCatalog::RebuildNameListKeys(Task& task, unistring const& name, RecoverInfo& info) {
  if (!name.empty()) task.Reset(name);
  if (!GetMainRoot(mFileUser).NodeExists(mPath) || !BeginRecovery(info)) return;
  bool repaired = false;
  for (DBMemberOrdering* const ordering : mOrderings) {
    if (ordering->GetOrderedListKey() == KNameList) repaired |= ordering->MixInRecover(info);
  }
  if (!repaired || !task.Continue() || Commit(true, nullptr) != 0) Abort();
}

void DBCatalog::RebuildListsInFile() {
  if (!Exists()) return;
  DBLogger nowhere(UniversalPath(), false);
  RecoverInfo info(&nowhere);
  AccessMode const mode = GetAccessMode();
  DBCatalogCommon::SetAccessMode(kAccessDirect);
  mLock = std::make_unique<DBBundleLock>(mFileUser.GetTempFile());
  static_cast<void>(RecoverMemberList(info));
  for (DBMemberOrdering* const ordering : mOrderings) static_cast<void>(ordering->MixInRecover(info));
  mLock.reset();
  mIsDirty = false;
  DBCatalogCommon::SetAccessMode(mode);
}

bool DBCatalog::RecoverLists(Task& task, RecoverInfo& info) {
  bool repaired = RecoverMemberList(info);
  if (IsCheckedOut()) {
    static_cast<void>(CheckIn());
    repaired = true;
  }
  for (DBMemberOrdering* const ordering : mOrderings) {
    if (task.Continue()) repaired |= ordering->MixInRecover(info);
  }
  return (task.Continue() && DoRecover(task, info)) || repaired;
}

// Which members there are, and what counts them.
bool DBCatalog::RecoverMemberList(RecoverInfo& info) {
  bool repaired = false;
  std::vector<HBKey<255>> damaged;
  std::vector<HBSerialKey<7>> members;
  DBCatalogList all = GetNode(KItems);
  for (HBKey<255> key; all.GetNext(key);) {
    HBKey<30> path;
    HBPosition node;
    bool isMember = key.Length() <= 7 && ValidateMemberKey(key);
    if (isMember) path.Concat(mPath, KItems, key);
    isMember = isMember && node.GetAnchor(GetMemberRoot(key), path);
    isMember ? static_cast<void>(members.emplace_back(key)) : damaged.push_back(key);
  }
  for (HBKey<255> const& key : damaged) {
    GetNode(KItems).Delete(key);
    info.Log(82, 8468);
    repaired = true;
  }

  if (!LocksAllMembers()) {
    DBCatalogList list = GetList(KList);
    std::vector<HBSerialKey<7>> listed;
    bool isSound = true;
    for (HBKey<255> key; list.GetNext(key);) {
      isSound = isSound && key.Length() <= 7;
      if (isSound) listed.emplace_back(key);
    }
    if (!isSound || listed != members) {
      list.Clear();
      for (HBSerialKey<7> const& key : members) list.Put(key, KNull);
      repaired = true;
    }
  }

  std::uint32_t const count = static_cast<std::uint32_t>(members.size());
  std::uint32_t stored = 0;
  if (!GetMemberDataSwapped(KCount, stored)) stored = 0;
  if (stored != count) {
    info.GetLogger().Log(kLogTexts, 86u, 0, std::int64_t{stored}, std::int64_t{count}, GetCatalogName());
    SetMemberDataSwapped(KCount, count);
    repaired = true;
  }

  // Keys are never given twice: what is left elsewhere of a lost member must not turn up in a new one.
  HBKey<255> last(KNull);
  HBSerialKey<7> const greatest = members.empty() ? HBSerialKey<7>(KBegin) : members.back();
  bool const isKnown = GetMemberData(KSerNum, last, 250);
  if (!(isKnown && ValidateMemberKey(last) && !(last < greatest)) && (isKnown || !members.empty())) {
    SetMemberData(KSerNum, members.empty() ? static_cast<HBAbstractKey const&>(KNull) : greatest);
    repaired = true;
  }
  return repaired;
}

bool DBCatalog::RecoverMembers(Task& task, RecoverInfo& info) {
  bool repaired = false;
  DBMemberIterator members(*this, kByKey);
  members.SetIgnorePrivileges(true);
  task.Reset(members.GetNumberAccessible());
  while (task.Continue(members.CurrentIndex()) && members.Next()) {
    std::unique_ptr<DBCatalogMember> const member = MakeMember(members.CurrentKey());
    if (member->Open(true) != 0) continue;
    if (!member->DoRecover(task, info)) {
      member->Abort();
      continue;
    }
    ++info.GetCounts().repairedItems;
    DBError const error = member->Commit(true, nullptr);  // nothing for one that has deleted itself
    if (error == 0) {
      info.Log(98, 8476);
    } else {
      info.LogFailure(error);
    }
    repaired = true;
  }
  return (task.Continue() && DoPostMemberRecover(task, info)) || repaired;
}

bool DBCatalog::DoRecover(Task&, RecoverInfo& info) {
  if (!RecoverModCount(info)) return false;
  ++info.GetCounts().repairedItems;
  return true;
}

// In the order that users gave the members, each folder has a begin and an end.
bool DBCatalog::RecoverBalancedFolders(Task& task, RecoverInfo& info) {
  std::vector<HBSerialKey<7>> keys;
  for (DBMemberOrdering* const ordering : mOrderings) {
    if (ordering->GetOrderedListKey() == KCustomList) keys = ordering->GetKeys();
  }
  bool repaired = false;
  int depth = 0;
  for (HBSerialKey<7> const& key : keys) {
    if (!task.Continue()) return repaired;
    std::unique_ptr<DBCatalogMember> const member = MakeMember(key);
    if (member->IsFolderBegin()) ++depth;
    if (!member->IsFolderEnd()) continue;
    if (depth > 0) {
      --depth;
    } else {
      repaired |= member->Delete() == 0;
    }
  }
  for (; depth > 0; --depth) {
    std::unique_ptr<DBCatalogMember> const end = MakeMember(KUnknown);
    if (end->Create() != 0) break;
    end->SetFolderState(DBCatalogMember::kMFolderEnd);
    static_cast<void>(end->SetName(DBCatalogMember::FolderEndName));
    if (end->Commit(true, nullptr) != 0) break;
    repaired = true;
  }
  if (repaired) {
    ++info.GetCounts().repairedItems;
    info.Log(149, 8496);
  }
  return repaired;
}

// --- Members -----------------------------------------------------------------------------------------------

// How often it was changed, as a number without which others can't tell its copies apart.
bool DBCatalogCommon::RecoverModCount(RecoverInfo& info) {
  HBPosition position;
  HBKey<255> count(KNull);
  if (!GetDataPos(position)) return false;
  HBPosition::NodeState const state = position.Get(KModCount, count);
  if (state == HBPosition::kNoNode ||
      (state == HBPosition::kLeafNode && (count.IsEmpty() || count.IsValidSerialKey())))
    return false;
  SetMemberData(KModCount, HBSerialKey<9>(1));
  info.Log(101, 8478);
  return true;
}

bool DBCatalogMember::DoRecover(Task&, RecoverInfo& info) {
  HBPosition position;
  if (!GetDataPos(position)) return false;
  HBKey<15> const& catalog = mCatalog->GetCatalogKeyPath();
  if (!(catalog == KRelationCatalog)) {
    // Names of accounts are for those who may see them.
    constexpr std::uint32_t kHidden = 55;
    bool const isHidden = catalog == KUserAccounts || catalog == KAuthFiles;
    info.Log(53, 0,
             std::vector<unistring>{GetCatalogName(), isHidden ? GetMessageText(kHidden) : GetName(),
                                    KeyToDecimal(GetKey())});
  }
  bool repaired = RecoverModCount(info);
  if (HasMemberFlags(kMFolderBegin | kMFolderEnd)) {
    std::uint64_t const wrong = GetName() == FolderEndName ? kMFolderBegin : kMFolderEnd;
    SetFolderState(GetFolderState() & ~wrong);
    repaired = true;
  }
  if (IsFolderEnd() && GetName().empty()) {
    static_cast<void>(SetName(FolderEndName));
    repaired = true;
  }
  if (IsCheckedOut()) {
    CheckIn();
    repaired = true;
  }
  // A commit makes the digest that fits.
  CRC kept;
  static_cast<void>(GetCRC(kept));
  return !(kept == ComputeCRC()) || repaired;
}

bool DBCatalogMember::RecoverName(RecoverInfo& info, M_DBNameList const& names) {
  constexpr std::uint32_t kRecovered = 104;
  unistring name = GetName();
  if (!name.empty() && names.IsNameUnique(name, GetKey())) return false;
  if (name.empty()) {
    name = GetMessageText(kRecovered);
  } else {
    info.Log(62, 0, name);
  }
  if (SetName(name) != kErrorNameInUse) return true;
  DBCatalogUniqueName(kMaxNameLength, &names, GetKey()).MakeName(name, false, false);
  static_cast<void>(SetName(name));
  return true;
}

// --- Orders ------------------------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t kMostDigest = CRC::kSize + 1;

// All entries of a list, and of the lists in it.
using Entries = std::vector<std::pair<HBKey<255>, HBKey<7>>>;
void ReadEntries(DBCatalogList list, Entries& entries) {
  HBKey<255> key;
  HBKey<7> value;
  list.GetBegin();
  while (list.GetNext(key, value)) {
    entries.emplace_back(key, value);
    if (value.IsEmpty() && key.Length() <= kMostDigest) ReadEntries(list.GetBelow(key), entries);
  }
}

}  // namespace

void DBMemberOrdering::LogRecovery(RecoverInfo& info) const {
  constexpr std::uint32_t kOrderings = 150;
  HBKey<2> const list = GetOrderedListKey();
  std::uint32_t const name = list == KGlobal ? 0 : list == KCustomList ? 1 : list == KTypeList ? 3 : 2;
  info.Log(
      96, 0,
      std::vector<unistring>{mCatalog.GetCatalogName(), DBResource::GetResourceString(kOrderings, name, 1)});
}

bool DBMemberOrdering::MixInRecover(RecoverInfo& info) {
  LogRecovery(info);
  Entries former;
  Entries now;
  ReadEntries(GetOrderedList(), former);
  Rebuild();
  ReadEntries(GetOrderedList(), now);
  return former != now;
}

// Members keep the places that are known; the others come behind them.
bool M_DBCustomList::MixInRecover(RecoverInfo& info) {
  LogRecovery(info);
  Entries former;
  ReadEntries(GetOrderedList(), former);
  std::vector<HBSerialKey<7>> keys;
  std::set<HBSerialKey<7>> listed;
  auto const add = [&](HBSerialKey<7> const& key) {
    if (listed.insert(key).second) keys.push_back(key);
  };
  for (auto const& [place, member] : former) {
    if (!member.IsEmpty() && mCatalog.MemberExists(member)) add(member);
  }
  DBCatalog::DBMemberIterator members(mCatalog, DBCatalog::kByKey);
  members.SetIgnorePrivileges(true);
  while (members.Next()) add(members.CurrentKey());

  Entries now;
  HBInt32Key place(0);
  for (HBSerialKey<7> const& key : keys) {
    place.Increment(1);
    now.emplace_back(place, key);
  }
  if (former == now) return false;
  DBCatalogList list = GetOrderedList();
  list.Clear();
  for (auto const& [entry, member] : now) list.Put(entry, member);
  return true;
}

}  // namespace Velmar
