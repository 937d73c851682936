#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "HTTPHeader.h"
#include "support/ByteBuffer.h"
#include "support/CipherStreams.h"
#include "support/Directory.h"
#include "support/Error.h"
#include "support/Path.h"
#include "support/Unistring.h"

namespace Velmar {

class File;
class ObjectStore;

// A drive of the cloud: databases, the files of their containers, logs and settings, as objects of a store. It comes from
// CloudFactory::GetCistern, for less than an hour: ask for a new one when IsExpired says so. Any number of threads may use
// it at once; each call waits for the store. Paths are relative to the folder of their kind.
//
// A secret encrypts an object at the store, which forgets it; the same is needed to read it. It is never sent without TLS.
//
// Errors: 20693 the store refuses, 20696 a listing, 20700 there is no such object, 20405 there is nothing to read or a download broke off,
// 20406 there is something that may not be replaced, 20402 or is in use, 20602 the cloud's answer isn't one, 20200 a path without a form
// in UTF-8, 16 a database that has to be opened and closed first, since its process was killed.
class VELMAR_EXPORT Cistern {
public:
  enum FolderType : int { kDatabaseFolder = 0, kContainerFolder = 1, kRedoFolder = 2, kConfigFolder = 3 };
  using TagInfo = std::map<std::string, std::string>;  // fields and their values
  struct ContainerDataInfo {
    std::string secret;
  };
  using ContainerDataMap = std::map<unistring, std::pair<unistring, ContainerDataInfo>>;  // by their paths

  static constexpr std::int32_t sMicroSecondsPerSecond = 1000000;
  static constexpr std::int32_t sMaxPreEncodingTagValueLen = 192;
  static constexpr std::int32_t sMaxFileSizeForSinglePart = 52432896;
  static constexpr std::int32_t sMaxListObjects = 100000000;
  static constexpr std::uint64_t sMaxFileSizeSinglePartCopy = 2147483648;
  static constexpr std::uint64_t sCopyFilePartSize = 1073741824;
  static inline std::string const sTempFileExtion = ".qncisterntemp";
  static inline unistring const sUploadTempDir = u"UploadTemp", sDBReservedExtension = u".reserve",
                                sDBDeletedExtension = u".delete";
  static inline std::string const sDatabaseFolder = "Database", sContainerFolder = "Containers",
                                  sRedoFolder = "RedoLogs", sConfigFolder = "Configuration",
                                  sRCFolder = "RC_Data_JKV", sArchiveFolder = "Archive",
                                  sDatabaseFileFolder = "DatabaseFile";
  static inline std::string const sSnapshotRootKey = "RestoreInfo", sSnapshotDBNameKey = "DBName",
                                  sSnapshotPausedKey = "DBPausedStatus",
                                  sSnapshotFileStatusKey = "DBFileStatus", sSnapshotUTCKey = "SnapshotUTC",
                                  sSnapshotEndUTCKey = "EndUTC", sSnapshotRestoreMSNKey = "RestoreMSN",
                                  sSnapshotDisplayNameKey = "DisplayName",
                                  sSnapshotSavedEARKey = "HasSavedDecryptKey",
                                  sSnapshotIsDeletedDBKey = "IsDeletedDB", sRestoreInprogress = "1";
  static inline std::string const sSSECustomAlgorithmHeader =
                                      "x-amz-server-side-encryption-customer-algorithm",
                                  sSSECustomKeyHeader = "x-amz-server-side-encryption-customer-key",
                                  sSSECustomKeyMD5Header = "x-amz-server-side-encryption-customer-key-MD5";
  // The fields of tags.
  static inline std::string const sUUIDLKeyName = "uuid", sMSNKeyName = "msn", sStartMSNKeyName = "startmsn",
                                  sStartUTCKeyName = "startUTC", sEndUTCKeyName = "endUTC",
                                  sPrevBKVersionKeyName = "prevbackupversion", sRCFileCRCName = "RC-MD5",
                                  sRCCleartextFileCRCName = "RC-Cleartext-MD5", sReSyncKeyName = "resync",
                                  sRemoteRCReadyKeyName = "rccopied", sRestoreStatusKeyName = "restorestatus",
                                  sLinkedFileKeyName = "linkedfile", sDeleteUTCKeyName = "deleteUTC",
                                  sOriginalDBKeyName = "originalDBName", sUserTagKeyName = "usertag",
                                  sFolderTagKeyName = "foldertag", sPreservedKeyName = "preserved",
                                  sDBSizeKeyName = "dbsize", sOriginalDBSizeKeyName = "originaldbsize",
                                  sDBDataFileKeyName = "dbdatafile", sEncryptionKey = "EncryptionKey",
                                  sEncryptionTypeKey = "EncryptionType", sCreateSCNKeyName = "RC-Create-SCN",
                                  sDeleteSCNKeyName = "RC-Delete-SCN",
                                  sCreateTimestampKeyName = "RC-Create-TimeStamp",
                                  sDeleteTimestampKeyName = "RC-Delete-TimeStamp";

  ~Cistern();
  Cistern(Cistern const&) = delete;
  Cistern& operator=(Cistern const&) = delete;

  // --- The connection ---
  Error Connect();  // all calls do it
  std::string GetDriveID() const { return mDriveID; }
  bool IsExpired() const;  // or about to
  double GetRemainingSecondsBeforeExpiration() const;
  static Error GetBase64EncodedSignature(std::string const& text, std::string const& privateKey,
                                         std::string& signature);
  Error GetDriveSizeAndUsedSize(std::int64_t& used, std::int64_t& size);   // bytes, and GiB
  Error GetDriveFreeSpaceInBytes(std::int64_t& freeBytes, bool useCache);  // a tenth more than was bought
  void ClearDriveSizeCache() noexcept { mFreeBytes = 0; }

  // --- Addresses of objects, for others ---
  static UniversalPath URLEncode(UniversalPath const& path);
  static std::string DecodeAWSKey(std::string const& key);
  Error GetContainerURL(UniversalPath const& path, std::string const& secret, bool withSSE, unistring& url);
  // With the headers that must be sent, as "url;name=value;...", and back.
  Error GetCisternDownloadPresignedURL(std::string const& key, std::string const& secret, unistring& url);
  Error GetCisternDownloadPresignedURL(UniversalPath const& key, std::string const& secret, unistring& url);
  static Error GetCisternURLAndHeaders(unistring const& input, unistring& url,
                                       std::vector<HTTPHeader>& headers);

  // --- Encryption ---
  static Error GetAES256EncryptionKey(std::string const& secret, std::string& keyBase64,
                                      std::string& keyMD5Base64);
  static Error EncryptAndDecryptionText(std::string const& text, unistring const& key, std::string& result,
                                        bool encrypt);  // up to 4,096 bytes
  // A container's bytes, piece by piece, as its file keeps them.
  static Error EncryptDecryptContainerDataByChunk(std::string& data, std::string const& key, char type,
                                                  bool encrypt, ChunkBufferInfo* chunk);
  static Error EncryptDataAndSaveToFileByChunk(std::string data, File& file, std::string const& key,
                                               char type, std::int64_t offset, std::int64_t& newOffset,
                                               ChunkBufferInfo* chunk);

  // --- What is known of an object: its tags ---
  Error GetTagFromRemote(UniversalPath const& path, TagInfo& info, FolderType type, std::uint32_t retries);
  Error GetTagFromRemote(UniversalPath const& path, std::string const& name, std::string& value,
                         FolderType type,
                         std::uint32_t retries);  // 20704 without that field
  Error SetTagFromRemote(UniversalPath const& path, TagInfo const& info, FolderType type,
                         std::uint32_t retries);  // in place of all others
  Error UpdateTagToRemote(UniversalPath const& path, TagInfo const& info, FolderType type);
  Error DeleteTagFromRemote(UniversalPath const& path, FolderType type);
  static bool FindTag(TagInfo const& info, std::string const& name, std::string& value);
  bool CheckRCNeeded(TagInfo const& info,
                     std::uint64_t scn) const;  // whether a container was there at that change
  // Fields as the store keeps them: some share a tag, and free texts are in base 64.
  Error SetAWSTagsFromTagInfo(TagInfo const& info, TagInfo& tags) const;
  Error GetTagInfoFromAWSTags(TagInfo const& tags, TagInfo& info) const;
  static Error SetAWSTagging(TagInfo const& tags, TagInfo& stored);
  static Error GetAWSTagging(TagInfo const& stored, TagInfo& tags);

  struct DBHeaderInfo {
    std::string uuid;
    std::uint64_t msn = 0, startMSN = 0, startUTC = 0, endUTC = 0;
    std::string dbSize, originalDBSize, folderTag;
  };
  // 10 for a record that lacks something.
  Error GetDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo& info, std::string& prevBackupVersion,
                            std::uint32_t retries);
  Error GetDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo& info, std::uint32_t retries);
  Error SetDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo const& info,
                            std::string const& prevBackupVersion, FolderType type, unistring const& dataFile,
                            std::uint32_t retries);
  Error SetDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo const& info, unistring const& dataFile,
                            std::uint32_t retries);
  Error UpdateDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo const& info);
  Error UpdateDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo const& info,
                               std::string const& prevBackupVersion, FolderType type);

  // --- What there is ---
  Error GetFileList(std::vector<UniversalPath>& files, FolderType type, UniversalPath const& folder,
                    bool recursive,
                    bool includeDeleted);  // adds them; of databases those that are some
  Error GetFileSize(UniversalPath const& path, FolderType type, std::uint64_t& size, bool useDelimiter);
  Error FileExist(UniversalPath const& path, FolderType type, bool& exists);
  Error GetLastModified(UniversalPath const& path, FolderType type, std::uint32_t& seconds);  // ago
  Error GetTotalSizeRemote(FolderType type, UniversalPath const& folder, std::int64_t& size);
  Error GetTotalSizeFromRemote(UniversalPath const& folder, std::int64_t& totalSize, bool includeContainers);
  Error IsEmpty(bool& empty);

  // --- Downloads: a file is there once it is complete ---
  // A container with a secret is encrypted again on its way to the disk, and gets no new name.
  Error DownloadFileMultiPart(UniversalPath const& local, UniversalPath const& remote,
                              std::string const& secret, FolderType type, bool overwrite,
                              unistring const& newName, bool deleteFirst, char encryptionType);
  Error DownloadDatabaseFile(UniversalPath const& local, UniversalPath const& remote, bool overwrite);
  Error DownloadFilePart(UniversalPath const& local, UniversalPath const& remote, FolderType type,
                         std::uint64_t offset, std::uint32_t length, std::uint64_t& objectSize,
                         std::string const& secret, std::string& data, char encryptionType);
  Error DownloadFilesFromFolder(Directory const& localFolder, UniversalPath const& remoteFolder,
                                bool overwrite, FolderType type, bool recursive, bool skipDeleted);

  // --- Uploads: an object is there once it is complete ---
  // A local file that goes with a secret is encrypted, and decrypted on its way; a buffer is sent as it is. Containers get
  // digests (MD5 in base 16) of what was sent and of what lies here, if anything does, and are never replaced.
  Error UploadFileMultiPartBase(UniversalPath const& source, UniversalPath const& target,
                                ByteBuffer const* buffer, std::string const& digest,
                                std::string const& secret, std::string& rawMD5, std::string& clearTextMD5,
                                FolderType type, std::string const& contentType, char encryptionType);
  Error UploadFileMultiPartFromLocalFile(UniversalPath const& source, UniversalPath const& target,
                                         std::string const& digest, std::string const& secret,
                                         std::string& rawMD5, std::string& clearTextMD5, FolderType type,
                                         std::string const& contentType, char encryptionType) {
    return UploadFileMultiPartBase(source, target, nullptr, digest, secret, rawMD5, clearTextMD5, type,
                                   contentType, encryptionType);
  }
  Error UploadFileMultiPartWithMD5(std::string& rawMD5, std::string& clearTextMD5,
                                   UniversalPath const& source, UniversalPath const& target,
                                   std::string const& secret, FolderType type, std::string const& contentType,
                                   char encryptionType) {
    return UploadFileMultiPartBase(source, target, nullptr, {}, secret, rawMD5, clearTextMD5, type,
                                   contentType, encryptionType);
  }
  Error UploadFileMultiPart(UniversalPath const& source, UniversalPath const& target,
                            std::string const& secret, FolderType type, std::string const& contentType,
                            char encryptionType);
  Error UploadFileMultiPartWithRawDataBuffer(UniversalPath const& source, UniversalPath const& target,
                                             ByteBuffer const* buffer, std::string const& digest,
                                             std::string const& secret, std::string& clearTextMD5,
                                             FolderType type, std::string const& contentType,
                                             char encryptionType);
  Error UploadFileList(std::vector<UniversalPath> const& files, UniversalPath const& base, FolderType type);
  Error UploadFolder(UniversalPath const& folder, UniversalPath const& base, FolderType type);
  // Sends the databases of a folder and the files of their containers, and deletes these here.
  Error SyncToCloud(Directory const& folder, void (*progress)(float));

  // --- Copies, moves and removals: all within the store ---
  Error CopyFile(UniversalPath const& source, UniversalPath const& target, std::string const& secret,
                 bool replace, FolderType sourceType, FolderType targetType);
  Error CopyFileMultipart(UniversalPath const& source, UniversalPath const& target, std::string const& secret,
                          bool replace, FolderType sourceType, FolderType targetType, std::uint64_t size);
  Error CopyFolder(UniversalPath const& source, UniversalPath const& target, std::string const& secret,
                   bool replace, FolderType sourceType, FolderType targetType);
  Error CopyRCDataRemote(UniversalPath const& sourceRoot, UniversalPath const& targetRoot,
                         ContainerDataMap const& map, FolderType sourceType, FolderType targetType);
  Error MoveFile(UniversalPath const& source, UniversalPath const& target, std::string const& secret,
                 bool replace, FolderType sourceType, FolderType targetType);
  Error MoveFolder(UniversalPath const& source, UniversalPath const& target, std::string const& secret,
                   bool replace, FolderType sourceType, FolderType targetType);
  Error MoveRCFolder(UniversalPath const& source, UniversalPath const& target, UniversalPath const& mapRoot,
                     ContainerDataMap const& map, bool replace, FolderType sourceType,
                     FolderType targetType);  // those that the map knows, with their secrets
  Error RemoveFile(UniversalPath const& path, FolderType type);
  Error RemoveFile(unistring const& path, FolderType type) { return RemoveFile(UniversalPath(path), type); }
  Error RemoveFilesFromFolder(UniversalPath const& folder, FolderType type, bool recursive);
  Error RemoveFolder(UniversalPath const& folder, FolderType type);

protected:
  Cistern(std::string const& driveID, std::string const& second, std::string const& third,
          std::string const& signingKey, UniversalPath const& rootPath, bool useHTTPS, bool verify);
  void ProcessError(std::string const& name);  // of a failure at the store

private:
  friend class CloudFactory;
  struct Access;
  struct Found;
  class Loan;
  using Visitor = std::function<Error(Found const&)>;

  std::string GetRootFolder(FolderType type) const;
  // Connects, since keys begin with what the cloud says then.
  Error Borrow(Access& access) const;
  Error GetKey(UniversalPath const& path, FolderType type, std::string& key);
  Error GetFolderKey(UniversalPath const& folder, FolderType type, std::string& key);
  Error Fail(Loan& store, char const* what, std::string const& key, int code);
  Error ForEach(std::string const& prefix, bool recursive, Visitor const& visit);
  Error FindObject(std::string const& key, Found& found);
  Error Retry(std::uint32_t retries, char const* what, std::string const& key,
              std::function<Error(ObjectStore&)> const& ask);
  Error CopyObject(std::string const& source, std::string const& target, std::string const& secret,
                   bool replace, bool inParts);
  Error CopyObjects(UniversalPath const& source, UniversalPath const& target, FolderType sourceType,
                    FolderType targetType, bool replace, bool removes,
                    std::function<std::string const*(std::string const& relative)> const& secretOf);
  Error RemoveObject(std::string const& key);
  Error Download(UniversalPath const& local, UniversalPath const& remote, std::string const& secret,
                 FolderType type, bool overwrite, UniversalPath const& target, char encryptionType);

  std::string mDriveID, mSecond, mThird, mSigningKey;
  bool mUseHTTPS, mVerify;
  UniversalPath mRootPath;
  std::atomic<std::uint64_t> mLent;  // when the credentials were asked for, in seconds since 1970
  std::atomic<bool> mIsTokenExpired = false;
  std::atomic<std::int64_t> mFreeBytes = 0;  // 0: not known

  std::mutex mMutex;                                // of those below
  std::unique_ptr<Access> mAccess;                  // once connected
  std::vector<std::unique_ptr<ObjectStore>> mIdle;  // each with its connection
};

}  // namespace Velmar
