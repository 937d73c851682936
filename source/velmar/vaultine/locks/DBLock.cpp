#include "vaultine/locks/DBLock.h"

#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/locks/DBLockSessions.h"

namespace Velmar {

DBLockSessions DBLockSessions::sNobody;
DBLockRemote DBLockRemote::sNoNetwork;

char const* DBLockTypeName(DBLockType type) noexcept {
  static constexpr char const* kNames[kDBLockTypes] = {"-no lock- ", "IN ", "IR ", "IW ", "IX ", "N  ", "R  ",
                                                       "RIW",        "RIX", "W  ", "X  ", "XR ", "RR "};
  return type < kDBLockTypes ? kNames[type] : "";
}

DBLockArgs::DBLockArgs(DBFileUser const& fileUser, HBAbstractKey* modCount)
    : DBLockArgs(DBLockSessions::Get().Describe(fileUser).hostFileId, modCount) {}

DBError DBLock::Lock(std::uint32_t timeout) {
  return DBLockMgr::Get().Lock(mType, mUser, mPath, timeout, nullptr);
}

DBError DBLock::Upgrade(DBLockType type, std::uint32_t timeout) {
  return DBLockMgr::Get().Upgrade(*this, type, timeout);
}

DBError DBLock::Unlock(std::uint32_t code, DBMesgAddr const& from) {
  return DBLockMgr::Get().Unlock(*this, code, from);
}

DBLockPathPtr DBLock::MakePath(DBFileUser const& fileUser, HBAbstractKey const& key) {
  DBLockFileUser const described = DBLockSessions::Get().Describe(fileUser);
  return MakePath(described.hostFileId, key, described.clientFileId);
}

DBLockPathPtr DBLock::MakePath(std::int32_t fileId, HBAbstractKey const& key, std::int32_t clientFileId) {
  return new DBLockPathObj(fileId, key, clientFileId);
}

}  // namespace Velmar
