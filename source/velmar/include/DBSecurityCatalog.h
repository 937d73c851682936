#pragma once

#include <vector>

#include "DBCatalog.h"

namespace Velmar {

// The catalogs that say who may do what in a file. Each says once who may change its members, and keeps a
// digest of which ones it has and what they say: a file in which somebody else has added, exchanged or hidden one is
// refused.
class VELMAR_EXPORT DBSecurityCatalog : public DBCatalog {
public:
  // What has no locks or lies elsewhere is for those who may do everything.
  void SetAccessMode(AccessMode mode) override;
  // Digests of what the file has, in the file itself: for members that somebody has stored who can't compute them.
  void SealInFile();
  // The same of the list of members alone, each of which has a digest of its own.
  void SealListInFile();

protected:
  DBSecurityCatalog(DBFileUser& fileUser, HBAbstractKey const& path, std::uint32_t options)
      : DBCatalog(fileUser, path, path, options | kNeedsFullAccess) {}
  bool UpdateCatalog(DBCatalogMember& member, bool deleting) override;
  bool DoPostMemberRecover(Task& task, RecoverInfo& info) override;

  // The members that the file has. False when they are not those that the digest tells of.
  bool GetSealedMembers(std::vector<HBSerialKey<7>>& keys);

private:
  bool Seal();  // whether the digest is another one now
};

}  // namespace Velmar
