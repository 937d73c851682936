#pragma once

#include <memory>

#include "QNFileTransferClient.h"
#include "WebServiceRequestor.h"

namespace Json {
class Value;
}

namespace Velmar {

// Does it by the server's web service.
class VELMAR_EXPORT QNFileTransferWebServicesClient : public QNFileTransferClient {
public:
  // Without a requestor, which stays the caller's, it has its own.
  QNFileTransferWebServicesClient(std::string const* sessionKey, WebServiceRequestor* requestor,
                                  std::string serviceName);
  ~QNFileTransferWebServicesClient() override;
  HTTPHeader const& GetAuthHeader() const noexcept { return mAuthHeader; }  // with the session's key
  NetworkBinding const& GetNetworkBinding() const noexcept { return mBinding; }

  Error Initialize(NetworkBinding const& binding) override;
  Error Login(unistring const& user, unistring const& password, unistring const& publicKey) override;
  Error Logout() override;
  Error ConnectToServer(unistring const& user, unistring const& password, unistring const& publicKey,
                        std::string& sessionKey) override;
  Error GetCapabilities(ServiceCapabilities& capabilities) override { return capabilities = {}, Error(); }
  Error Cancel() override { return kErrorBadReply; }
  Error Pause() override { return kErrorBadReply; }
  Error GetHostFiles(std::vector<HostFileProps>& files) override;
  Error GetHostFolders(std::vector<HostFolderProps>& folders) override;
  Error CreateHostFolder(unistring const& path) override;
  Error UploadDatabase(UniversalPath const& database, std::vector<unistring> const& containerFolders,
                       unistring const& remoteFolder, std::uint32_t flags, CompressionType compression,
                       Progress progress, void* context) override;
  Error UploadFiles(std::vector<UniversalPath> const& files, unistring const& remoteFolder,
                    std::uint32_t flags, CompressionType compression, Progress progress, void* context,
                    std::vector<unistring>* renames) override;
  Error CheckFileUpload(unistring const& path, std::int64_t& bytesFreeOnVolume,
                        std::int64_t& bytesFreeOnRCFolder) override;
  Error GetUploadSettings(unistring& earPassword, unistring& earHint, bool& isRootAdmin) override;
  Error DownloadFiles(std::vector<unistring> const& remotePaths, UniversalPath const& destinationFolder,
                      std::uint32_t option, CompressionType compression, Progress progress,
                      void* context) override;
  Error Resume() override { return kErrorBadReply; }
  Error GetSolutionFiles(unistring const&, std::vector<UniversalPath>&) override { return kErrorBadReply; }
  Error GetSubFiles(unistring const&, std::vector<UniversalPath>&) override { return kErrorBadReply; }
  Error OpenFile(unistring const& path, EAROpenFileSettings const* settings) override;
  Error CloseFile(unistring const& path, bool force) override;
  Error GetFileStatus(unistring const& path, FileStatus& status) override;
  Error DeleteDatabase(unistring const& path) override;
  Error DeleteFile(unistring const& path) override;
  Error RenameFile(unistring const&, unistring const&) override { return kErrorBadReply; }
  Error WriteLockFile(unistring const&) override { return kErrorBadReply; }
  Error WriteUnlockFile(unistring const&) override { return kErrorBadReply; }
  Error GetServerInfo(std::vector<unistring>& pairs) override;
  void InitializeExternalLogin(std::string const& sessionKey) override;
  void TeardownExternalLogin() override;
  // Below a remote folder, with the folder's own name. The last argument says nothing.
  virtual Error UploadFolder(Directory const& folder, unistring const& remoteFolder, std::uint32_t flags,
                             CompressionType compression, Progress progress, void* context,
                             std::vector<unistring>*);

  // Where the server wants a database and the files of its containers: folders, encoded.
  Error GetDatabaseUploadInfo(unistring const& remotePath, std::string& databaseUri,
                              std::string& containersUri);

  static void TestWith(std::int64_t segmentSize) noexcept;  // of large uploads; 0: the usual one

private:
  using Headers = WebServiceRequestor::Headers;
  using Method = WebServiceRequestor::RequestMethod;
  enum AuthenticationType : std::uint32_t { kLogin = 1, kLogout = 2, kConnect = 3 };
  enum UploadEvent : std::uint32_t { kBegun = 1, kFinished = 2, kCancelled = 3 };
  class ContainerUpload;

  std::string GetPlace(std::string const& uri) const { return '/' + mServiceName + '/' + uri; }
  // Sends a command in the session; the path is empty or begins with "/".
  Error Ask(char const* name, Method method, std::string const& path, Headers headers,
            Json::Value* data = nullptr);
  Error Operate(char const* name, unistring const& path, char const* operation, bool force,
                Headers more = {});
  Error GetEncryptionKey(std::string& key);
  Error LoginOrConnect(unistring const& user, unistring const& password, unistring const& publicKey,
                       AuthenticationType type);
  Error Authenticate(std::string const& user, std::string const& password, std::string const& publicKey,
                     AuthenticationType type, bool encrypted);
  Error Upload(std::string const& folderUri, UniversalPath const& file, std::uint32_t flags,
               Progress progress, void* context, unistring const* rename = nullptr);
  Error TellUploadEvent(std::string const& databaseUri, UploadEvent event, bool overwrite);
  Error UploadContainerFiles(UniversalPath const& folder, std::string const& folderUri, std::uint32_t flags,
                             Progress progress, void* context);

  NetworkBinding mBinding;
  std::unique_ptr<WebServiceRequestor> mOwnRequestor;
  WebServiceRequestor* mRequestor;
  bool mIsLoggedIn = false;
  bool mIsExternalLogin = false;  // the session is somebody else's
  HTTPHeader mAuthHeader;
  std::string mServiceName;
  bool mIsCloud2Host = false;
};

}  // namespace Velmar
