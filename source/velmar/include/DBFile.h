#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "DBError.h"
#include "DBFileThumbnails.h"
#include "DBHost.h"
#include "HBFile.h"
#include "support/Locale.h"
#include "support/Locks.h"
#include "support/MsgQ.h"
#include "support/Path.h"
#include "support/Unistring.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

class DBContainerUses;
class DBFileUser;
class DBRidList;
class DBSession;
class DBRowLocks;
class DBTableChanges;
class DBTableFacts;
class DBValueListCache;
class QNCertVerifyCallBackInfo;
class RCConnection;

// Tells the application of a file beside a database, in which a container's data lie.
class RemoteStorageEventMsg : public Msg {
public:
  enum Event : std::int32_t { kStored = 102394, kGone = 102395 };
  RemoteStorageEventMsg(Event event, UniversalPath const& path) : Msg(event), mPath(path) {}
  UniversalPath const& GetPath() const noexcept { return mPath; }

private:
  UniversalPath const mPath;
};

// One open database file of the process, shared by all sessions that use it. Sessions make and close it.
class VELMAR_EXPORT DBFile : public HBFile {
public:
  // What the file's format record says; others are refused or converted.
  static constexpr std::uint16_t kMinUpgradableVersion = 7;
  static constexpr std::uint16_t kCRC2Version = 11;  // digests of accounts belong to their file
  static constexpr std::uint16_t kCurrentHBHeaderVersion = 1200;
  static constexpr std::uint16_t kJKD12InitVersion = 1200;
  static constexpr std::uint16_t kSymbolsSpellingCRC = 1201;
  static constexpr std::uint16_t kUnicode5Version = 1202;
  static constexpr std::uint16_t kCatalogHierarchyVersion = 1203;
  static constexpr std::uint16_t kExtendedPrivilegeVersion = 1204;
  static constexpr std::uint16_t kLayoutRefactorVersion = 1205;
  static constexpr std::uint16_t kNewExtensionVersion = 1206;
  static constexpr std::uint16_t kExtendedPrivilegeQNReauthenticateVersion = 1207;
  static constexpr std::uint16_t kLayoutFlagsToPropsVersion = 1208;
  static constexpr std::uint16_t kCurrentVersion = 1208;
  static constexpr std::uint16_t kRelease13Version = 1300;
  static constexpr std::uint16_t kRelease14Version = 1400;
  static constexpr std::uint16_t kRelease15Version = 1500;
  static constexpr std::uint16_t kRelease16Version = 1600;
  static constexpr std::uint16_t kRelease17Version = 1700;
  static constexpr std::uint16_t kMaxSupportedVersion = 1800;
  // What people know each of them by.
  static std::map<std::uint16_t, unistring> const& GetAllFileFormatToProductVersions();
  static constexpr std::uint32_t kAboutToClose = 0x40;
  // What a host says of logins to a file of his, among its flags here.
  enum HostOptions : std::uint32_t {
    kHasHostOptions = 0x10000,
    kAllowsGuests = 0x20000,  // who don't say who they are
    kHasExternalAccounts = 0x40000,
    kForbidsAutoLogin = 0x100000,  // with what the file keeps for everybody
    kForbidsInsecureAccess = 0x200000,
    kKeepsCommitNumbers = 0x400000,  // in the file: he knows after a kill, too, which commits are stored
    kEntersForGuests = 0x800000,     // what needs functions that they lack
    kAllHostOptions = 0xFF0000,
  };
  bool HasHostOptions(std::uint32_t options) const noexcept {
    return (GetFlags() & (options | kHasHostOptions)) == (options | kHasHostOptions);
  }

  DBFile(UniversalPath const& path, DBSession* session);
  ~DBFile() override;
  Error Open(Permission permission) override;
  Error CreateOpen(std::uint32_t const* createAttributes = nullptr,
                   HBEncryptionInfo const* info = nullptr) override;

  Error Close() override;
  // Tells the file from all others, whatever names lead to it; 0 unless it is open.
  std::uint64_t GetOpenedIdentifier() const noexcept { return mIdentifier; }

  // Copies of the file while others work in it, both encrypted as it is; with `newSalt` a copy has keys of its own. What
  // can't be finished is marked as damaged, or gone. 1: cancelled.
  DBError Copy(UniversalPath const& destination, DBFileUser const* fileUser, bool newSalt);
  // Node by node, without free room between them. A clone has no records.
  DBError CopyCompressed(UniversalPath const& destination, DBFileUser const* fileUser, bool clone);

  // All records of a table, one list for all who use the file.
  virtual DBRidList& GetMasterRecList(HBSerialKey<5> const& table);
  std::vector<HBSerialKey<5>> GetTablesWithList() const;  // for which somebody has asked so far

  virtual DBRowLocks& GetRowLocks(HBSerialKey<5> const& table);          // who changes which record
  virtual DBTableChanges& GetTableChanges(HBSerialKey<5> const& table);  // what others are to hear of it
  Mutex& GetTellingMutex() noexcept { return mTellingMutex; }  // held while a commit tells it, table by table
  virtual DBTableFacts& GetTableFacts(HBSerialKey<5> const& table);  // what each commit asks
  virtual DBValueListCache& GetValueListCache() noexcept { return *mValueLists; }
  virtual std::shared_ptr<DBContainerUses> const& GetContainerUses() noexcept { return mContainerUses; }
  // Who hears of files beside the database; nobody when the queue has gone.
  void SetRemoteStorageEventQ(std::weak_ptr<MsgQ> queue);
  std::shared_ptr<MsgQ> GetRemoteStorageEventQ() const;
  void PostRemoteStorageEvent(RemoteStorageEventMsg::Event event, UniversalPath const& path) const;

  // Folders of the shared cache for thumbnails of what its containers show: as a host makes and keeps them, and as its users
  // see them.
  unistring GetHostThumbNailPath() const;
  unistring GetClientThumbNailPath() const;
  CacheItemPersistence GetHostThumbnailPersistence() const noexcept { return mThumbnailPersistence; }
  void SetHostThumbnailPersistence(CacheItemPersistence persistence) noexcept {
    mThumbnailPersistence = persistence;
  }
  void RemoveEmptyThumbnailDirectories() const;
  // Pictures of the file itself, as guests find them. False when one of the texts is missing.
  void SetRemoteDocThumbnail(DBFileThumbnails::ThumbnailSize size, DBFileThumbnailInfo const& info);
  bool GetRemoteDocThumbnail(DBFileThumbnails::ThumbnailSize size, DBFileThumbnailInfo& info) const;

  void ShowRecordLocks(HBAbstractKey const* record);  // brings them to the lock manager; null: all

  // Grows with every commit of records: what was read before may have changed.
  std::uint32_t GetRecordStamp() const noexcept {
    if (mHost && DBHost::sIsAskedForNews) mHost->TakeNews();
    return mRecordStamp.load(std::memory_order_acquire);
  }
  std::uint32_t TouchRecordStamp() noexcept {  // answers the next one
    return mRecordStamp.fetch_add(1, std::memory_order_release) + 1;
  }

  Locale const& GetLocale() const noexcept { return mLocale; }
  Locale& NonConstLocale() noexcept { return mLocale; }
  std::uint32_t GetFlags() const noexcept { return mFlags.load(std::memory_order_relaxed); }
  void SetFlags(std::uint32_t flags) noexcept { mFlags.store(flags, std::memory_order_relaxed); }
  bool IsAboutToClose() const noexcept { return GetFlags() & kAboutToClose; }
  std::uint32_t InternalCreation() const noexcept { return mInternalCreation; }
  void SetInternalCreation(std::uint32_t seconds) noexcept { mInternalCreation = seconds; }

  // One number for everything that catalogs keep in the file, shared by all who use it: it grows with every
  // change. Whoever takes a lock compares it; see DBFileUser::FollowSchema.
  std::uint32_t GetSchemaVersion() const noexcept { return mSchemaVersion.load(std::memory_order_acquire); }
  // The number when nobody is in the midst of a change: what is read between two equal ones is of one piece.
  std::uint32_t GetSettledSchemaVersion() const {
    std::uint32_t version = GetSchemaVersion();
    if (version % 2 == 0) return version;
    WriterGrab();
    version = GetSchemaVersion();  // odd for the one who changes it and reads meanwhile
    WriterRelease();
    return version;
  }
  // While catalogs change in the file, which its owner has alone until the end of its block. The number is
  // odd meanwhile.
  class SchemaChange {
  public:
    // Null: nothing that others read. What only follows a host leaves the number as it is.
    explicit SchemaChange(DBFile* file, bool isCounted = true)
        : mHost(file ? BeginAtHost(*file) : nullptr), mChange(file), mFile(isCounted ? file : nullptr) {
      if (mFile && mFile->mSchemaChanges++ == 0) mFile->mSchemaVersion.fetch_add(1);
    }
    ~SchemaChange() { static_cast<void>(End()); }
    // Answers why the file was closed in the midst of it, or why its host refuses: nothing of the change will stay then. A host gets
    // nothing of what has failed here.
    Error End(int failure = 0) {
      DBFile* const file = std::exchange(mFile, nullptr);
      if (file && --file->mSchemaChanges == 0) file->mSchemaVersion.fetch_add(1);
      Error const error = mChange.End();
      DBHost* const host = std::exchange(mHost, nullptr);
      return host ? host->EndEdit(error != 0 ? error : Error(failure)) : error;
    }
    SchemaChange(SchemaChange const&) = delete;
    SchemaChange& operator=(SchemaChange const&) = delete;

  private:
    static DBHost* BeginAtHost(DBFile& file) {
      if (file.mHost) file.mHost->BeginEdit();
      return file.mHost;
    }
    DBHost* mHost;  // begins before the file is locked here, and ends after that
    HBWholeChange mChange;
    DBFile* mFile;
  };

  // Grows when a privilege set has changed: everybody asks anew what he may do.
  std::uint32_t GetRightsVersion() const noexcept { return mRightsVersion.load(std::memory_order_acquire); }
  void TouchRights() noexcept { mRightsVersion.fetch_add(1, std::memory_order_release); }

  // Of the session that opened it; it may be gone.
  std::uint32_t GetSessionID() const noexcept { return mSessionId; }
  std::uint64_t GetIncarnationID() const noexcept { return mIncarnationId; }
  void SetIncarnationID(std::uint64_t id) noexcept { mIncarnationId = id; }
  bool IsLocal() const noexcept {
    return !mHost && (GetHBType() == kCurrentFormat || GetHBType() == kOlderLayout);
  }
  DBHost* GetHost() const noexcept { return mHost; }  // of a file that another process shares
  // Whether what has been read of it may stay on this machine for its next opening: where one person works with the application.
  bool DoesSupportCacheTempFile() const;
  RCConnection* GetConnection() const noexcept { return mHost ? mHost->GetConnection() : nullptr; }
  std::int32_t GetRemoteSerialNumber() const noexcept { return mHost ? mHost->GetFileId() : 0; }
  // A file whose host can't be reached is closed for all who use it, and tells why. What it has stays, and is compared with
  // the host's when that answers again.
  bool IsOpen() const noexcept { return HBFile::IsOpen() && GetLossReason() == 0; }
  // A copy of a host's file can always be written, but not for its users.
  bool IsReadOnly() const { return mIsReadOnlyAtHost || HBFile::IsReadOnly(); }
  bool IsReadOnly(Error& reason) const {
    if (!mIsReadOnlyAtHost) return HBFile::IsReadOnly(reason);
    reason = kErrorPermission;
    return true;
  }
  int GetLossReason() const noexcept { return mLostBy.load(std::memory_order_relaxed); }
  // Makes one, of the floor that reaches hosts. The keyword is that of the extended privilege by which somebody comes.
  using MakeHosted = std::unique_ptr<DBFile> (*)(UniversalPath const& path, DBSession& session,
                                                 unistring const& keyword,
                                                 QNCertVerifyCallBackInfo* certificateCheck);
  static inline MakeHosted sMakeHosted = nullptr;

  // Those who use the file, of all sessions; it does not own them.
  void AddFileUser(DBFileUser& fileUser);
  void RemoveFileUser(DBFileUser& fileUser);
  int CountFileUsers() const {
    LockMutex const lock(mFileUsersMutex);
    return static_cast<int>(mFileUsers.size());
  }
  std::vector<std::shared_ptr<DBFileUser>> GetFileUsers() const;
  // Whether a test, which waits for nothing, holds for one of them. A pointer to him would keep his session from closing the file.
  bool HasFileUser(std::function<bool(DBFileUser& fileUser)> const& test) const;
  std::shared_ptr<DBFileUser> GetFileUserBySession(DBSession const* session) const;
  std::shared_ptr<DBFileUser> FindFileUser(std::uint32_t createStamp) const;  // null: it has gone

protected:
  void SetHost(DBHost* host) noexcept { mHost = host; }
  void SetLossReason(int error) noexcept { mLostBy = error; }
  void SetReadOnlyAtHost(bool isReadOnly) noexcept { mIsReadOnlyAtHost = isReadOnly; }

private:
  DBHost* mHost = nullptr;
  std::atomic<int> mLostBy{0};
  std::atomic<bool> mIsReadOnlyAtHost{false};
  std::atomic<std::uint32_t> mRightsVersion{0};  // read all the time, and so apart from what commits write
  Locale mLocale;
  std::atomic<std::uint32_t> mFlags{0};
  std::uint32_t mInternalCreation = 0;
  std::atomic<std::uint32_t> mSchemaVersion{2};
  std::uint32_t mSchemaChanges = 0;  // one within the other, under the storage lock
  std::atomic<std::uint32_t> mRecordStamp{0};
  std::uint64_t mIncarnationId = 0;
  std::uint64_t mIdentifier = 0;
  std::uint32_t const mSessionId;
  Mutex mTellingMutex;
  mutable Mutex mMasterListsMutex;
  std::map<HBSerialKey<5>, std::unique_ptr<DBRidList>> mMasterLists;
  std::map<HBSerialKey<5>, std::unique_ptr<DBRowLocks>> mRowLocks;
  std::map<HBSerialKey<5>, std::unique_ptr<DBTableChanges>> mTableChanges;
  std::map<HBSerialKey<5>, std::unique_ptr<DBTableFacts>> mTableFacts;
  std::unique_ptr<DBValueListCache> const mValueLists;
  std::shared_ptr<DBContainerUses> const mContainerUses;
  mutable std::mutex mRemoteStorageMutex;
  std::weak_ptr<MsgQ> mRemoteStorageEventQ;
  std::atomic<CacheItemPersistence> mThumbnailPersistence{kCacheInMemory};
  mutable std::mutex mDocThumbnailsMutex;
  std::map<DBFileThumbnails::ThumbnailSize, DBFileThumbnailInfo> mDocThumbnails;
  mutable Mutex mFileUsersMutex;
  std::vector<std::pair<DBFileUser*, std::weak_ptr<DBFileUser>>> mFileUsers;
};

}  // namespace Velmar
