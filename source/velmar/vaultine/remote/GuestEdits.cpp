#include "vaultine/remote/GuestEdits.h"

#include <functional>
#include <memory>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBQueryProgram.h"
#include "DBUserAccount.h"
#include "DBValueList.h"
#include "vaultine/accounts/SecretNodes.h"
#include "vaultine/calc/DBFunctionChange.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/locks/DBLockMgr.h"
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

DBCatalog* FindCatalog(DBFileUser const& fileUser, HBAbstractKey const& path) {
  DBCatalog* const catalogs[] = {&fileUser.GetUserAccountCatalog(), &fileUser.GetPrivilegeExtensionsCatalog(),
                                 &fileUser.GetValueListCatalog()};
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

// Of a catalog's own lists only the number of its next member comes from him. He has them locked.
DBError TakeNumber(DBFileUser const& fileUser, DBCatalog& catalog, EditedNode const& node) {
  HBKey<255> path(KIndex);
  path.Append(KSerNum);
  HBSerialKey<7> wanted;
  HBPosition(node.sent).Get(path, wanted);
  HBSerialKey<7> const last = catalog.GetLastMemberKey();
  std::uint64_t const next = last.IsValidSerialKey() ? last.GetValue() + 1 : 1;
  if (!wanted.IsValidSerialKey() || wanted.GetValue() < next) return 0;
  if (wanted.GetValue() > next) return kErrorAccessDenied;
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
  DBError const error = isNew ? member->Create(&key) : list ? list->OpenCustomListEdit() : member->Open();
  if (error != 0) return error;
  HBPosition sent;
  HBPosition data;
  if (!sent.GetAnchor(node.sent, key) || !member->GetDataPos(data)) {
    member->Abort();
    return kErrorMissing;
  }
  SecretNodes::Restore(sent, node.path, HBPosition(fileUser.GetMainFile(), KNull));
  if (!data.CopyFromAnchor(sent, 0)) {
    member->Abort();
    return kErrorReadWrite;
  }
  member->ClearCachedData();
  if (!MayEdit(fileUser, catalog, *member)) {
    member->Abort();
    return kErrorNeedsFullAccess;
  }
  return member->Commit(true);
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
  return FindCatalog(fileUser, path) != nullptr;
}

bool GuestEdits::MayLock(DBFileUser const& fileUser, HBAbstractKey const& path) {
  DBCatalog* const catalog = FindCatalog(fileUser, path);
  if (!catalog) return false;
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
  ForEachNode(program, Others::kEnd, [&](EditedNode const& node) {
    DBCatalog& catalog = *FindCatalog(fileUser, node.path);
    bool const areLists = node.path.SubKeyCount() == catalog.GetCatalogKeyPath().SubKeyCount() + 1;
    error = areLists ? TakeNumber(fileUser, catalog, node) : StoreMember(fileUser, catalog, node);
    return error == 0;
  });
  return error;
}

}  // namespace Velmar
