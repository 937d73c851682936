#include "DBSecurityCatalog.h"

#include "DBFileUser.h"
#include "support/Digest.h"
#include "vaultine/catalog/DBCatalogList.h"

namespace Velmar {

// Below the data of the catalog:
//   0A  digest of which members there are, 16 bytes: when the file was created, 4 bytes, the catalog's path
//       and for all members, in their order, the key and the member's own digest, 16 bytes
// Logins and rights read the members themselves, so these are counted, and no list of them. By itself the digest of a
// privilege set is as good for any other set.

namespace {

constexpr HBKey<2> KMembersDigest(0x0A);

CRC ComputeDigest(DBCatalog& catalog, std::vector<HBKey<255>> const& keys) {
  DBFile const* const file = catalog.GetFileUser().GetMainFile();
  std::uint32_t const created = file ? file->InternalCreation() : 0;
  unsigned char const stamp[] = {
      static_cast<unsigned char>(created >> 24), static_cast<unsigned char>(created >> 16),
      static_cast<unsigned char>(created >> 8), static_cast<unsigned char>(created)};
  CRCContext context;
  context.Update(stamp, sizeof stamp);
  catalog.GetCatalogKeyPath().UpdateCRC(context);
  for (HBKey<255> const& key : keys) {
    key.UpdateCRC(context);
    if (CRC own; catalog.MakeMember(key)->GetCRC(own) == 0) context.Update(own.GetBytes(), CRC::kSize);
  }
  return context.Get();
}

bool HasDigest(DBCatalog const& catalog, CRC const& digest) {
  unsigned char stored[CRC::kSize + 1];
  std::uint32_t length = 0;
  catalog.GetMemberData(KMembersDigest, stored, length, sizeof stored);
  return length == CRC::kSize && std::memcmp(stored, digest.GetBytes(), length) == 0;
}

std::vector<HBKey<255>> GetChildren(HBPosition const& parent) {
  std::vector<HBKey<255>> keys;
  parent.VisitChildren(
      [&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) { keys.emplace_back(key); });
  return keys;
}

}  // namespace

void DBSecurityCatalog::SetAccessMode(AccessMode mode) {
  if (GetFileUser().HasGlobalAccess()) DBCatalog::SetAccessMode(mode);
}

bool DBSecurityCatalog::Seal() {
  std::vector<HBKey<255>> keys;
  DBCatalogList members = GetList(KList);
  for (HBKey<255> key; members.GetNext(key);) keys.push_back(key);
  CRC const digest = ComputeDigest(*this, keys);
  bool const isNew = !HasDigest(*this, digest);
  SetMemberData(KMembersDigest, digest.GetBytes(), CRC::kSize);
  return isNew;
}

void DBSecurityCatalog::SealInFile() {
  HBPosition const root = GetRoot();
  HBKey<255> path(GetCatalogKeyPath());
  path.Append(KItems);
  HBPosition members;
  if (!members.GetAnchor(root, path)) return;
  std::vector<HBKey<255>> const keys = GetChildren(members);
  for (HBKey<255> const& key : keys) {
    HBKey<255> digest(key);
    digest.Append(KCount);
    members.Put(digest, MakeMember(key)->ComputeCRC().GetBytes(), CRC::kSize);
  }
  SealListInFile();
}

void DBSecurityCatalog::SealListInFile() {
  HBKey<255> path(GetCatalogKeyPath());
  path.Append(KItems);
  HBPosition members;
  HBPosition data;
  if (members.GetAnchor(GetRoot(), path) && GetDataPos(data))
    data.Put(KMembersDigest, ComputeDigest(*this, GetChildren(members)).GetBytes(), CRC::kSize);
}

bool DBSecurityCatalog::UpdateCatalog(DBCatalogMember&, bool) {
  Seal();
  return true;
}

// Whoever has full access and has the accounts of a damaged file recovered takes what is left of them for his own.
bool DBSecurityCatalog::DoPostMemberRecover(Task&, RecoverInfo&) { return Seal(); }

bool DBSecurityCatalog::GetSealedMembers(std::vector<HBSerialKey<7>>& keys) {
  HBKey<255> path(GetCatalogKeyPath());
  path.Append(KItems);
  HBPosition members;
  std::vector<HBKey<255>> found;
  if (members.GetAnchor(GetRoot(), path)) found = GetChildren(members);
  for (HBKey<255> const& key : found) {
    if (key.Length() > 7) return false;
    keys.emplace_back(key);
  }
  return HasDigest(*this, ComputeDigest(*this, found));
}

}  // namespace Velmar
