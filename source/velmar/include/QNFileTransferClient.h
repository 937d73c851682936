#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "support/Directory.h"
#include "support/Error.h"
#include "support/Path.h"
#include "support/Unistring.h"

namespace Velmar {

// Looks after the files of a database server, and moves files there and back. Places on the server are texts such as
// "Databases/Sales/Q1.jkd12", those of folders with "/" at their end. For one thread at a time.
//
// Errors: 18 nobody has signed in, -1 an answer that isn't one, those that the server gives, and those of transfers. 16: what was sent isn't
// whole, since somebody has changed it, or a database has to be opened and closed first, since its process was killed.
class VELMAR_EXPORT QNFileTransferClient {
public:
  struct NetworkBinding {
    unistring host;
    std::int32_t bindingType = 0;
    std::int32_t securityMode = 0;  // 1: TLS
    std::int32_t port = 0;          // 0: the usual one
    unistring proxyHost;
    std::int32_t proxyPort = 0;
    bool verifyServerCertificate = true;  // it is verified in any case
  };
  struct ServiceCapabilities {
    std::int32_t numbers[3] = {2, 1, 0};
    bool flags[3] = {};
  };
  struct HostFileProps {
    unistring uri, displayPath;
  };
  struct HostFolderProps {
    unistring uri, displayPath;
    std::map<std::string, std::string> properties;
  };
  struct EAROpenFileSettings {
    unistring password, hint;  // of an encrypted database
    bool savePassword = false;
  };
  enum FileStatus : std::int32_t {};       // the server's own numbers
  enum CompressionType : std::int32_t {};  // makes no difference
  // The second: others may have the files open. Only what nobody changes meanwhile arrives whole, so a database at work is to be
  // paused, or a copy of it sent.
  enum UploadFlag : std::uint32_t { kOverwrite = 1, kInUse = 2 };
  // Bytes of this request that have been moved; false stops it, with error 1. What it throws reaches the caller. For a host of
  // the cloud several containers go at once, and it is called by several threads.
  using Progress = bool (*)(std::int64_t bytes, void* context);

  static std::string const sQNDefaultWebService;
  static std::string PathToUri(unistring const& path);

  virtual ~QNFileTransferClient() = default;
  virtual Error Initialize(NetworkBinding const& binding) = 0;  // first of all
  virtual Error Login(unistring const& user, unistring const& password, unistring const& publicKey) = 0;
  virtual Error Logout() = 0;
  // As Login, but never with an open password, and gives the session's key. 9 where the server can't do that.
  virtual Error ConnectToServer(unistring const& user, unistring const& password, unistring const& publicKey,
                                std::string& sessionKey) = 0;
  virtual Error GetCapabilities(ServiceCapabilities& capabilities) = 0;
  virtual Error Cancel() = 0;
  virtual Error Pause() = 0;
  virtual Error GetHostFiles(std::vector<HostFileProps>& files) = 0;  // adds them
  virtual Error GetHostFolders(std::vector<HostFolderProps>& folders) = 0;
  virtual Error CreateHostFolder(unistring const& path) = 0;
  // With the folders that hold its containers' files: absolute, or beside the database. Those that don't exist are left out.
  virtual Error UploadDatabase(UniversalPath const& database, std::vector<unistring> const& containerFolders,
                               unistring const& remoteFolder, std::uint32_t flags,
                               CompressionType compression, Progress progress, void* context) = 0;
  virtual Error UploadFiles(std::vector<UniversalPath> const& files, unistring const& remoteFolder,
                            std::uint32_t flags, CompressionType compression, Progress progress,
                            void* context, std::vector<unistring>* renames) = 0;
  virtual Error CheckFileUpload(unistring const& path, std::int64_t& bytesFreeOnVolume,
                                std::int64_t& bytesFreeOnRCFolder) = 0;
  virtual Error GetUploadSettings(unistring& earPassword, unistring& earHint, bool& isRootAdmin) = 0;
  // Into a local folder, without the first of their own folders. Files that exist are never replaced (20406).
  virtual Error DownloadFiles(std::vector<unistring> const& remotePaths,
                              UniversalPath const& destinationFolder, std::uint32_t option,
                              CompressionType compression, Progress progress, void* context) = 0;
  virtual Error Resume() = 0;
  virtual Error GetSolutionFiles(unistring const& path, std::vector<UniversalPath>& files) = 0;
  virtual Error GetSubFiles(unistring const& path, std::vector<UniversalPath>& files) = 0;
  virtual Error OpenFile(unistring const& path, EAROpenFileSettings const* settings) = 0;
  virtual Error CloseFile(unistring const& path, bool force) = 0;
  virtual Error GetFileStatus(unistring const& path, FileStatus& status) = 0;
  virtual Error DeleteDatabase(unistring const& path) = 0;
  virtual Error DeleteFile(unistring const& path) = 0;
  virtual Error RenameFile(unistring const& path, unistring const& name) = 0;
  virtual Error WriteLockFile(unistring const& path) = 0;
  virtual Error WriteUnlockFile(unistring const& path) = 0;
  // Pairs of name and value, added to the list. Needs no session.
  virtual Error GetServerInfo(std::vector<unistring>& pairs) = 0;
  // Works in a session that somebody else has; an empty key ends that here.
  virtual void InitializeExternalLogin(std::string const& sessionKey) = 0;
  virtual void TeardownExternalLogin() = 0;
};

// Makes a client, which the caller deletes; perhaps in a session that is there already.
VELMAR_EXPORT QNFileTransferClient* CreateQNFileTransferQNWSClient(std::string const* sessionKey);

}  // namespace Velmar
