#include "vaultine/remote/GuestEdits.h"

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "DBFileUser.h"
#include "DBFontCatalog.h"
#include "DBKeys.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBQueryProgram.h"
#include "DBUserAccount.h"
#include "DBValueList.h"
#include "vaultine/accounts/ObjectRights.h"
#include "vaultine/accounts/SecretNodes.h"
#include "vaultine/calc/DBFunctionChange.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/catalog/PassingEdit.h"
#include "vaultine/catalog/Patience.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

namespace {

// A node that a guest sends for a place, or that he wants to be gone.
struct EditedNode {
  HBKey<255> path;
  HBPosition sent;  // its siblings; none: it goes
};

// An instruction without a place, or for others than whole nodes, is one of another kind.
enum class Others { kEnd, kArePassed };
bool ForEachNode(HBPosition const& program, Others others,
                 std::function<bool(EditedNode const&)> const& visit) {
  HBPosition instructions;
  if (!instructions.GetAnchor(program, KInstructions)) return false;
  HBKey<255> number;
  while (instructions.GetNext(number) != HBPosition::kNoNode) {
    HBPosition instruction;
    std::uint8_t opcode = 0;
    HBKey<255> destination(KNull);
    bool const isUpload = instruction.GetAnchor(instructions, number) &&
                          instruction.GetSwapped(KOpcode, opcode) &&
                          opcode == DBQueryProgram::kUploadMultipleOp;
    if (isUpload) instruction.Get(KDest, destination);
    if (!isUpload || !destination.IsValid()) {
      if (others == Others::kEnd) return false;
      continue;
    }
    for (HBKey<2> const& list : {KSrc, KDelList}) {
      HBKey<255> nodes(KNull);
      HBPosition sent;
      instruction.Get(list, nodes);
      if (!nodes.IsValid() || nodes.IsEmpty() || !sent.GetAnchor(program, nodes)) continue;
      HBPosition walk(sent);
      for (HBKey<255> key; walk.GetNext(key) != HBPosition::kNoNode;) {
        EditedNode node{destination, {}};
        node.path.Append(key);
        if (list == KSrc) node.sent = sent;
        if (!visit(node)) return false;
      }
    }
  }
  return true;
}

std::array<DBCatalog*, 3> GetCatalogs(DBFileUser const& fileUser) {
  return {&fileUser.GetUserAccountCatalog(), &fileUser.GetPrivilegeExtensionsCatalog(),
          &fileUser.GetValueListCatalog()};
}

// Who may only change some value lists does so one by one: he would keep everybody from the others for as long as he likes.
DBCatalog* FindWhole(DBFileUser const& fileUser, HBAbstractKey const& path) {
  for (DBCatalog* const catalog : GetCatalogs(fileUser)) {
    bool const isForHim =
        catalog != &fileUser.GetValueListCatalog() || fileUser.HasAccess(DBPrivileges::kCreateValueLists);
    if (path == catalog->GetCatalogKeyPath()) return isForHim ? catalog : nullptr;
  }
  return nullptr;
}

// Where a member of it lies, or its lists.
DBCatalog* FindCatalog(DBFileUser const& fileUser, HBAbstractKey const& path) {
  auto const [accounts, extensions, lists] = GetCatalogs(fileUser);
  DBCatalog* const catalogs[] = {accounts, extensions, lists, &fileUser.GetFontCatalog()};
  for (DBCatalog* const catalog : catalogs) {
    HBKey<255> part(catalog->GetCatalogKeyPath());
    int const depth = part.SubKeyCount();
    if (!path.Contains(part)) continue;
    path.Extract(part, depth + 1);
    bool const isMember = part == KItems && path.SubKeyCount() == depth + 2;
    if (isMember || (part == KIndex && path.SubKeyCount() == depth + 1)) return catalog;
  }
  return nullptr;
}

// Who adds no members may still have a new password, and type the values of lists that he sees.
bool MayStoreAny(DBFileUser const& fileUser, DBCatalog& catalog) {
  if (catalog.MayStore(nullptr, false) == 0) return true;
  if (&catalog == &fileUser.GetUserAccountCatalog())
    return fileUser.HasAccess(DBPrivileges::kChangeOwnPassword);
  DBPrivileges const* const set = fileUser.GetPrivileges();
  return &catalog == &fileUser.GetValueListCatalog() && set &&
         set->GetMaxApplicationAccess(KValueLists, 0) >= DBAccessLevel::kReadOnly;
}

// The guest has locked what he edits, and here his edit begins anew. Whoever comes in between has it.
void GiveBack(DBFileUser const& fileUser, HBAbstractKey const& path) {
  DBLockMgr::Get().UnlockSession(DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, path));
}

// The number of the last member that he has made, unless it is known. 9: he would use up more of them than `most`.
DBError FindNumber(DBCatalog const& catalog, EditedNode const& node, std::uint64_t most,
                   HBSerialKey<7>& wanted) {
  HBKey<255> path(KIndex);
  path.Append(KSerNum);
  HBSerialKey<7> sent;
  HBPosition(node.sent).Get(path, sent);
  HBSerialKey<7> const last = catalog.GetLastMemberKey();
  std::uint64_t const known = last.IsValidSerialKey() ? last.GetValue() : 0;
  bool const isNew = sent.IsValidSerialKey() && sent.GetValue() > known;
  wanted = isNew ? sent : HBSerialKey<7>(KUnknown);
  return isNew && sent.GetValue() - known > most ? kErrorAccessDenied : 0;
}

// Of a catalog's own lists only the number of its next member comes from him. He has them locked.
DBError TakeNumber(DBFileUser const& fileUser, DBCatalog& catalog, EditedNode const& node) {
  HBSerialKey<7> wanted;
  DBError const found = FindNumber(catalog, node, 1, wanted);
  if (found != 0 || wanted == KUnknown) return found;
  if (DBError const error = catalog.MayStore(nullptr, false); error != 0) return error;
  DBFile::SchemaChange change(fileUser.GetMainFile());
  HBPosition(fileUser.GetMainFile(), node.path).Put(KSerNum, wanted);
  return DBError(change.End());
}

// Who manages no accounts may open his own, but changes his password with a login: there its rules are asked, and whether he knows the
// former one.
bool MayEdit(DBFileUser& fileUser, DBCatalog const& catalog, DBCatalogMember const& member) {
  if (&catalog != &fileUser.GetUserAccountCatalog() || fileUser.HasAccess(DBPrivileges::kManageAccounts))
    return true;
  DBUserAccountCatalog stored(fileUser);
  return ChangesOnly(DBUserAccount(stored, member.GetKey()), member, {HBKey<2>(KCount)});  // its digest
}

DBError TakeData(DBFileUser const& fileUser, EditedNode const& node, DBCatalogMember& member) {
  HBPosition sent;
  HBPosition data;
  HBKey<255> key;
  node.path.Extract(key, node.path.SubKeyCount());
  if (!sent.GetAnchor(node.sent, key) || !member.GetDataPos(data)) return kErrorMissing;
  SecretNodes::Restore(sent, node.path, HBPosition(fileUser.GetMainFile(), KNull));
  if (!data.CopyFromAnchor(sent, 0)) return kErrorReadWrite;
  member.ClearCachedData();
  return 0;
}

// Whoever enters texts may do so in any font.
bool MayAddFonts(DBFileUser const& fileUser) {
  DBPrivileges const* const set = fileUser.GetPrivileges();
  auto const mayEnter = [](DBAccess const& access) {
    return access.GetRowAccessLevel(DBAccess::kCreate) != DBAccess::kNoRows ||
           access.GetRowAccessLevel(DBAccess::kEdit) != DBAccess::kNoRows;
  };
  if (!set) return false;
  if (mayEnter(set->GetDefaultTableAccess())) return true;
  std::vector<HBSerialKey<5>> const tables = set->GetTables();
  return std::any_of(tables.begin(), tables.end(),
                     [&](HBSerialKey<5> const& table) { return mayEnter(set->GetTableAccess(table)); });
}

// Texts name fonts by their numbers: those that there are stay as they are, and a new one has the number under which the guest has
// added it, or none.
DBError AddFont(DBFileUser& fileUser, EditedNode const& node) {
  DBFontCatalog& fonts = fileUser.GetFontCatalog();
  HBKey<255> key;
  node.path.Extract(key, node.path.SubKeyCount());
  if (!node.sent.IsAssociated() || !MayAddFonts(fileUser)) return kErrorAccessDenied;
  KeepsChangesOff const impatience(fileUser.GetMainFile());  // the guest tries it again
  GiveBack(fileUser, fonts.GetCatalogKeyPath());
  if (DBError const error = fonts.Open(); error != 0) return error;
  std::unique_ptr<DBCatalogMember> const font = fonts.MakeMember(KUnknown);
  DBError error = font->Create();
  if (error == 0 && !(font->GetKey() == key)) error = kErrorLockConflict;  // somebody else has just got it
  if (error == 0) error = TakeData(fileUser, node, *font);
  if (error == 0) error = font->Commit();
  if (error == 0) error = fonts.Commit();
  if (error != 0) fonts.Abort();
  return error;
}

DBError StoreMember(DBFileUser& fileUser, DBCatalog& catalog, EditedNode const& node) {
  HBKey<255> key;
  node.path.Extract(key, node.path.SubKeyCount());
  HBKey<255> lists(catalog.GetCatalogKeyPath());
  lists.Append(KIndex);
  GiveBack(fileUser, lists);
  GiveBack(fileUser, node.path);
  std::unique_ptr<DBCatalogMember> const member = catalog.MakeMember(key);
  if (!member) return kErrorAccessDenied;
  if (!node.sent.IsAssociated()) return member->Delete();
  // Who only sees a value list may change its typed values. Its commit asks whether that is all.
  auto* const list = dynamic_cast<DBValueList*>(member.get());
  bool const isNew = !catalog.MemberExists(key);
  DBError error = isNew ? member->Create(&key) : list ? list->OpenCustomListEdit() : member->Open();
  if (error != 0) return error;
  error = TakeData(fileUser, node, *member);
  if (error == 0 && !MayEdit(fileUser, catalog, *member)) error = kErrorNeedsFullAccess;
  if (error == 0) return member->Commit(true);
  member->Abort();
  return error;
}

// --- Whole catalogs ----------------------------------------------------------------------------------------

bool IsOfLists(DBCatalog const& catalog, EditedNode const& node) {
  return node.path.SubKeyCount() == catalog.GetCatalogKeyPath().SubKeyCount() + 1;
}

bool IsOpenThere(DBFileUser const& fileUser, DBCatalog const& catalog) {
  return DBLockMgr::Get().HasSessionLocked(DBLockUser(fileUser, 0),
                                           DBLock::MakePath(fileUser, catalog.GetCatalogKeyPath()));
}

// The values of the catalog itself, such as the login that a file keeps for everybody. All others there follow from its members.
void TakeValues(DBCatalog& catalog, HBPosition& sent) {
  constexpr HBKey<2> kMembersDigest(0x0A);
  bool const hasTypes = dynamic_cast<M_DBValueListTypeList const*>(&catalog) != nullptr;
  std::vector<HBKey<255>> values;
  auto note = [&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) {
    HBKey<2> const others[] = {KSerNum,   KCount,         KModCount,
                               KNameList, KCustomList,    KList,
                               KGlobal,   kMembersDigest, hasTypes ? KRequests : KSerNum};
    if (std::find(std::begin(others), std::end(others), key) == std::end(others)) values.emplace_back(key);
  };
  HBPosition data;
  if (!catalog.GetDataPos(data)) return;
  data.VisitChildren(note);
  sent.VisitChildren(note);
  for (HBKey<255> const& key : values) {
    if (!sent.NodeExists(key) || !data.CopyFrom(sent, key, 0, nullptr)) data.Delete(key);
  }
}

// Of the members that there are by now. Those that he doesn't name stay behind the others.
void TakeOrder(DBCatalog& catalog, HBPosition const& sent) {
  auto const* const ordering = dynamic_cast<M_DBCustomList const*>(&catalog);
  if (!ordering) return;
  std::vector<HBSerialKey<7>> const former = ordering->GetKeys();
  std::set<HBSerialKey<7>> left(former.begin(), former.end());
  std::vector<HBSerialKey<7>> order;
  auto const add = [&](HBAbstractKey const& key) {
    if (left.erase(HBSerialKey<7>(key)) != 0) order.emplace_back(key);
  };
  DBCatalogList wanted(HBPosition(), sent, KCustomList);
  HBKey<255> place;
  HBKey<7> member;
  while (wanted.GetNext(place, member)) add(member);
  for (HBSerialKey<7> const& key : former) add(key);
  if (order == former) return;
  DBCatalogList list = catalog.GetList(KCustomList);
  list.Clear();
  HBInt32Key number(0);
  for (HBSerialKey<7> const& key : order) {
    number.Increment(1);
    list.Put(number, key);
  }
}

// All that he has changed in a catalog that he has open, or nothing of it.
DBError StoreTogether(DBFileUser& fileUser, DBCatalog& catalog, HBPosition const& program,
                      std::vector<EditedNode> nodes) {
  constexpr std::uint64_t kNumbersAtOnce = 64;  // see DBCatalog::GenerateMemberKey
  if (DBError const error = TakeRoomForEdit(*fileUser.GetMainFile(), program); error != 0) return error;
  PassingEdit const edit(catalog);
  DBError error = OpeningUnderHisLock::Open(catalog);
  HBPosition lists;
  std::erase_if(nodes, [&](EditedNode const& node) {
    if (error != 0 || !IsOfLists(catalog, node)) return false;
    HBSerialKey<7> number;
    error = FindNumber(catalog, node, kNumbersAtOnce, number);
    if (!(number == KUnknown)) catalog.SetMemberData(KSerNum, number);
    if (node.sent.IsAssociated() && lists.GetAnchor(node.sent, KIndex)) {
      SecretNodes::Restore(lists, node.path, HBPosition(fileUser.GetMainFile(), KNull));
      TakeValues(catalog, lists);
    }
    return true;
  });
  if (error != 0) return error;
  // A name may be free only when another member has got its new one, or has gone.
  for (std::size_t before = nodes.size() + 1; nodes.size() < before;) {
    before = nodes.size();
    std::erase_if(nodes, [&](EditedNode const& node) {
      if (error != 0 && error != kErrorNameInUse) return false;
      error = StoreMember(fileUser, catalog, node);
      return error == 0;
    });
  }
  if (!nodes.empty()) return error;
  if (lists.IsAssociated()) TakeOrder(catalog, lists);
  return catalog.Commit(true);
}

// A folder for containers, as it is stored or sent.
struct Folder {
  Folder(HBPosition const& members, HBAbstractKey const& key) {
    HBPosition member;
    std::uint8_t flags = 0;
    if (!member.GetAnchor(members, key)) return;
    member.Get(KName, path);
    isRelative = member.GetSwapped(KFlags, flags) && (flags & 1);
  }
  bool LiesBesideFile() const {
    bool hasName = false;
    for (unistring const& element : path.Tokenize(u"/\\")) {
      if (element == u"..") return false;
      hasName = hasName || element != u".";
    }
    return isRelative && hasName;
  }
  bool IsAmong(HBPosition members) const {
    if (!members.IsAssociated()) return false;
    for (HBKey<255> key; members.GetNext(key) != HBPosition::kNoNode;) {
      Folder const other(members, key);
      if (other.path == path && other.isRelative == isRelative) return true;
    }
    return false;
  }

  unistring path;
  bool isRelative = false;
};

}  // namespace

bool GuestEdits::IsPlace(DBFileUser const& fileUser, HBAbstractKey const& path) {
  return FindCatalog(fileUser, path) || MayStoreObject(fileUser, path);
}

bool GuestEdits::IsCatalog(DBFileUser const& fileUser, HBAbstractKey const& path) {
  return FindWhole(fileUser, path) != nullptr;
}

bool GuestEdits::MayLock(DBFileUser const& fileUser, HBAbstractKey const& path) {
  HBAbstractKey const& fonts = fileUser.GetFontCatalog().GetCatalogKeyPath();
  if (path.Contains(fonts)) return path == fonts && MayAddFonts(fileUser);
  if (DBCatalog* const whole = FindWhole(fileUser, path)) return whole->MayStore(nullptr, false) == 0;
  DBCatalog* const catalog = FindCatalog(fileUser, path);
  if (!catalog) return MayStoreObject(fileUser, path);
  // The lists change with each member.
  if (path.SubKeyCount() == catalog->GetCatalogKeyPath().SubKeyCount() + 1)
    return MayStoreAny(fileUser, *catalog);
  HBKey<255> key;
  path.ExtractLast(key);
  if (!catalog->ValidateMemberKey(key)) return false;
  // One that isn't there is for who makes new ones.
  std::unique_ptr<DBCatalogMember> const member =
      catalog->MemberExists(key) ? catalog->MakeMember(key) : nullptr;
  return catalog->MayStore(member.get(), false) == 0;
}

bool GuestEdits::AreAll(DBFileUser const& fileUser, HBPosition const& program) {
  bool hasAny = false;
  return ForEachNode(
             program, Others::kEnd,
             [&](EditedNode const& node) { return hasAny = FindCatalog(fileUser, node.path) != nullptr; }) &&
         hasAny;
}

void GuestEdits::FindFunctions(HBPosition const& program, DBFunctionChange& change) {
  HBKey<5> members;
  members.Concat(KGlobalFunctions, KItems);
  ForEachNode(program, Others::kArePassed, [&](EditedNode const& node) {
    HBKey<255> key;
    if (!node.path.Contains(members) || node.path.SubKeyCount() != 3) return true;
    node.path.Extract(key, 3);
    HBPosition sent;
    if (key.IsValidSerialKey())
      change.Add(key, node.sent.IsAssociated() && sent.GetAnchor(node.sent, key) ? &sent : nullptr);
    return true;
  });
}

bool GuestEdits::DeleteUsedFolder(DBFileUser const& fileUser, HBPosition const& program) {
  HBKey<5> members;
  members.Concat(KBaseDirectories, KItems);
  bool isUsed = false;
  ForEachNode(program, Others::kArePassed, [&](EditedNode const& node) {
    HBKey<255> key;
    if (node.sent.IsAssociated() || !node.path.Contains(members) || node.path.SubKeyCount() != 3) return true;
    node.path.Extract(key, 3);
    isUsed = key.Length() == 5 && DBContainerStore::Get().IsUsed(fileUser, GetBig32(key.GetKeyString() + 2));
    return !isUsed;
  });
  return isUsed;
}

// Into these folders the host writes what guests name, with the rights of its own process.
DBError GuestEdits::CheckFolders(DBFileUser const& fileUser, HBPosition const& program) {
  HBKey<5> members;
  members.Concat(KBaseDirectories, KItems);
  HBPosition stored;
  static_cast<void>(stored.GetAnchor(fileUser.GetMainFile(), members));
  DBError error;
  ForEachNode(program, Others::kArePassed, [&](EditedNode const& node) {
    HBKey<255> key;
    if (!node.path.Contains(members)) return true;
    if (node.path.SubKeyCount() != 3) {
      error = kErrorAccessDenied;
    } else if (node.sent.IsAssociated()) {
      node.path.Extract(key, 3);
      Folder const folder(node.sent, key);
      if (!folder.LiesBesideFile() && !folder.IsAmong(stored)) error = kErrorBadBaseFolder;
    }
    return error == 0;
  });
  return error;
}

DBError GuestEdits::Store(DBFileUser& fileUser, HBPosition const& program) {
  DBError error;
  std::map<DBCatalog*, std::vector<EditedNode>> open;
  ForEachNode(program, Others::kEnd, [&](EditedNode const& node) {
    DBCatalog& catalog = *FindCatalog(fileUser, node.path);
    if (&catalog == &fileUser.GetFontCatalog()) {
      if (!IsOfLists(catalog, node)) error = AddFont(fileUser, node);  // these follow
    } else if (IsOpenThere(fileUser, catalog)) {
      open[&catalog].push_back(node);
    } else {
      error = IsOfLists(catalog, node) ? TakeNumber(fileUser, catalog, node)
                                       : StoreMember(fileUser, catalog, node);
    }
    return error == 0;
  });
  for (auto const& [catalog, nodes] : open) {
    if (error == 0) error = StoreTogether(fileUser, *catalog, program, nodes);
  }
  return error;
}

}  // namespace Velmar
