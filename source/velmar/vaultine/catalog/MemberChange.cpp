/*
 * Compares the stored nodes of catalog members, changes them beneath an edit that is still open,
 * and tells whether a member has been replaced. ReadNodes gathers what ChangesOnly compares, and
 * GetIdentity makes the number that IsAnother checks later. Nothing is kept here between calls, so
 * the caller holds on to that number.
 */
#include "vaultine/catalog/MemberChange.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "DBCatalog.h"
#include "DBCatalogMember.h"
#include "DBMemberOrdering.h"
#include "support/Digest.h"
#include "support/MemoryReserve.h"

namespace Velmar {

namespace {

using Nodes =
    std::map<std::string, std::string>;  // by their keys, each with its value and all that lies below it

// False means that the member has no data to read, and ChangesOnly then doesn't take the two for
// equal. The exceptions count among the direct children only: the same key deeper down is still
// compared.
bool ReadNodes(DBCatalogMember const& member, std::initializer_list<HBKey<2>> except, Nodes& nodes) {
  HBPosition data;
  if (!member.GetDataPos(data)) return false;
  std::vector<HBKey<255>> branches;
  auto const nodeOf = [&](HBAbstractKey const& key) -> std::string& {
    return nodes[std::string(reinterpret_cast<char const*>(key.GetKeyString()), key.Length() + 1u)];
  };
  data.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view value) {
    if (key == KModCount || std::find(except.begin(), except.end(), key) != except.end()) return;
    nodeOf(key) = value;
    if (state == HBPosition::kBranchNode) branches.emplace_back(key);
  });
  for (HBKey<255> const& key : branches) data.ReadTree(key, nodeOf(key), SIZE_MAX);
  return true;
}

}  // namespace

bool ChangesOnly(DBCatalogMember const& stored, DBCatalogMember const& edited,
                 std::initializer_list<HBKey<2>> values) {
  Nodes before;
  Nodes after;
  return ReadNodes(stored, values, before) && ReadNodes(edited, values, after) && before == after;
}

DBError ChangeInEdit(DBCatalogMember& member, HBPosition edit,
                     std::function<void(HBPosition& node)> const& change) {
  MemoryReserve const reserve;  // the application's copy must come back
  auto const getCopy = [&member](HBAbstractKey const& level) {
    HBKey<255> path(member.GetParentCatalog().GetCatalogKeyPath());
    path.Append(KModified);
    path.Append(level);
    path.Append(member.GetKey());
    return path;
  };
  auto const move = [&edit](HBAbstractKey const& from, HBAbstractKey const& to) {
    edit.CopyFrom(edit, from, to, 0, nullptr);
    edit.Delete(from);
  };
  HBKey<255> const copy = getCopy(KNull);
  HBKey<255> const aside = getCopy(HBInt32Key(0));  // inner openings count from 1 on
  // With the application's copy out of the way, the member opens from what is stored, and the
  // commit below writes this change without the unfinished edit.
  move(copy, aside);
  DBError error = member.Open();
  HBPosition node;
  if (error == 0) {
    if (member.GetDataPos(node)) change(node);
    member.ClearCachedData();
    error = member.Commit();
  }
  // Comes before the error is looked at, as the application needs its copy back even when the
  // commit has failed.
  move(aside, copy);
  if (error != 0 || !node.GetAnchor(edit, copy)) return error;
  change(node);
  // With copies at KNull and at level 1, `change` runs three times: on the stored data, on the
  // first copy and here; level 2 is missing and ends the loop. So it must bear being run on
  // several nodes.
  for (std::uint32_t level = 1; node.GetAnchor(edit, getCopy(HBInt32Key(level))); ++level) change(node);
  return 0;
}

std::uint64_t GetIdentity(DBCatalogMember const& member) {
  CRCContext digest;
  unistring const name = member.GetName();
  digest.Update(name.data(), name.size() * sizeof(char16_t));
  std::uint32_t begin = 0;
  std::memcpy(&begin, digest.Get().GetBytes(), sizeof begin);
  return std::uint64_t{begin} << 32 | static_cast<std::uint32_t>(member.GetModCount().GetValue());
}

bool IsAnother(DBCatalogMember const& member, std::uint64_t before, bool mayBeOlder) {
  std::uint64_t const now = GetIdentity(member);
  // The upper half stands for the name, the lower one for the count. After a count of 7, a new
  // name with 8 is a renamed member; with 7 or less it is another one.
  return now >> 32 != before >> 32 &&
         (mayBeOlder || static_cast<std::uint32_t>(now) <= static_cast<std::uint32_t>(before));
}

DBError CheckMemberName(DBCatalogMember const& member, M_DBNameList const& names, unistring const& name) {
  if (DBError const error = DBCatalogMember::BasicValidateName(name); error != 0) return error;
  return names.IsNameUnique(name, member.GetKey()) ? DBCatalogMember::NameHasLeadingTrailingSpaces(name)
                                                   : DBError(kErrorNameInUse);
}

}  // namespace Velmar
