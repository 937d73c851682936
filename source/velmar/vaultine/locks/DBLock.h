#pragma once

#include <cstdint>

#include "DBError.h"
#include "vaultine/frame/DBMesgAddr.h"
#include "vaultine/locks/DBLockPathObj.h"
#include "vaultine/locks/DBLockType.h"
#include "vaultine/locks/DBLockUser.h"

namespace Velmar {

// What a request may ask for beyond the lock itself.
class VELMAR_EXPORT DBLockArgs {
public:
  static constexpr std::uint32_t kAllCodes = 0xFFFFFFFF;

  DBLockArgs() noexcept = default;
  // With a lock comes the modification count of what is locked, read in the file user's file. The key has
  // room for 255 bytes.
  DBLockArgs(DBFileUser const& fileUser, HBAbstractKey* modCount);
  DBLockArgs(std::int32_t fileId, HBAbstractKey* modCount) noexcept : mFileId(fileId), mModCount(modCount) {}
  DBLockArgs(DBMesgAddr const& address, std::uint32_t mask) noexcept
      : mNotifyAddr(address), mNotifyMask(mask) {}

  std::int32_t GetFileId() const noexcept { return mFileId; }
  void SetFileId(std::int32_t id) noexcept { mFileId = id; }
  HBAbstractKey* GetModCount() const noexcept { return mModCount; }
  void SetModCount(HBAbstractKey* modCount) noexcept { mModCount = modCount; }
  // Of a notify lock: who is told, and of which codes. Of an unlock: whose own notify lock is passed over,
  // and the code that the others are told.
  DBMesgAddr const& GetNotifyAddr() const noexcept { return mNotifyAddr; }
  std::uint32_t GetNotifyMask() const noexcept { return mNotifyMask; }

private:
  std::int32_t mFileId = 0;
  HBAbstractKey* mModCount = nullptr;
  DBMesgAddr mNotifyAddr;
  std::uint32_t mNotifyMask = kAllCodes;
};

// A caller's handle on a lock. It names the lock and does not release it by itself.
class VELMAR_EXPORT DBLock {
public:
  DBLock() noexcept = default;
  DBLock(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type, DBLockArgs const& args = {})
      : mUser(user), mPath(path), mType(type), mArgs(args) {}
  DBLock(DBLock const&) = default;
  DBLock& operator=(DBLock const&) = default;
  virtual ~DBLock() = default;

  // By the engine's lock manager. Time-outs are seconds, or kNoTimeLimit.
  DBError Lock(std::uint32_t timeout);
  DBError Upgrade(DBLockType type, std::uint32_t timeout);
  DBError Unlock(std::uint32_t code, DBMesgAddr const& from = DBMesgAddr::sNoAddress);

  static DBLockPathPtr MakePath(DBFileUser const& fileUser, HBAbstractKey const& key);
  static DBLockPathPtr MakePath(std::int32_t fileId, HBAbstractKey const& key, std::int32_t clientFileId);

  DBLockUser const& GetUser() const noexcept { return mUser; }
  bool IsLocal() const noexcept { return mUser.IsLocal(); }
  DBLockPathPtr const& GetPath() const noexcept { return mPath; }
  void SetPath(DBLockPathPtr const& path) noexcept { mPath = path; }
  std::int32_t GetFileId() const noexcept { return mPath ? mPath->GetHostFileId() : 0; }
  std::int32_t GetClientFileId() const noexcept { return mPath ? mPath->GetClientFileId() : 0; }
  int Depth() const noexcept { return mPath ? mPath->Depth() : 0; }
  DBLockType Type() const noexcept { return mType; }
  void SetType(DBLockType type) noexcept { mType = type; }
  DBLockArgs const& GetArgs() const noexcept { return mArgs; }
  DBMesgAddr const& GetNotifyAddr() const noexcept { return mArgs.GetNotifyAddr(); }

private:
  DBLockUser mUser;
  DBLockPathPtr mPath;
  DBLockType mType = kDBLockNone;
  DBLockArgs mArgs;
};

}  // namespace Velmar
