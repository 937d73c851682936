#include <algorithm>
#include <atomic>
#include <exception>

#include "OpenSSL.h"
#include "QNFileTransferWebServicesClient.h"
#include "filetransfer/FileTransferReply.h"
#include "filetransfer/RemotePath.h"
#include "support/Debug.h"
#include "support/Encoding.h"
#include "support/File.h"
#include "support/FileVersion.h"
#include "support/Workers.h"
#include "vaultine/storage/HBFileHeader.h"

namespace Velmar {

namespace {

constexpr std::size_t kMostThreads = 5;
constexpr int kKeyBits = 2048;

// None at all is empty.
Error Decode(Json::Value const& value, char const* name, std::string& bytes) {
  Json::Value const text = MemberOf(value, name);
  if (!text.isNull() && !text.isString()) return kErrorBadReply;
  return ConversionUtils::ConvertFromBase64(text.asString(), bytes) == 0 ? Error() : Error(kErrorBadReply);
}

}  // namespace

Error QNFileTransferWebServicesClient::GetDatabaseUploadInfo(unistring const& remotePath,
                                                             std::string& databaseUri,
                                                             std::string& containersUri) {
  databaseUri.clear();
  containersUri.clear();
  Json::Value data;
  Error const error = Ask("GetDatabaseUploadInfo", WebServiceRequestor::kGet, GetPlace(PathToUri(remotePath)),
                          {HTTPHeader(QNWS_HTTPHeader::kCommand, "getdatabaseuploadinfo"),
                           HTTPHeader(QNWS_HTTPHeader::kCreateFolder, "1")},
                          &data);
  databaseUri = TextOf(data, "db-upload-uri");
  containersUri = TextOf(data, "rc-upload-uri");
  return error;
}

Error QNFileTransferWebServicesClient::TellUploadEvent(std::string const& databaseUri, UploadEvent event,
                                                       bool overwrite) {
  Headers headers{HTTPHeader(QNWS_HTTPHeader::kCommand, "databaseuploadevent"),
                  HTTPHeader(QNWS_HTTPHeader::kUploadEvent, std::to_string(event))};
  if (overwrite) headers.emplace_back(QNWS_HTTPHeader::kUploadOverwrite, "1");
  return Ask("DatabaseUploadEvent", WebServiceRequestor::kGet, GetPlace(databaseUri), std::move(headers));
}

// The containers first: a database that has come is complete.
Error QNFileTransferWebServicesClient::UploadDatabase(UniversalPath const& database,
                                                      std::vector<unistring> const& containerFolders,
                                                      unistring const& remoteFolder, std::uint32_t flags,
                                                      CompressionType, Progress progress, void* context) {
  RemotePath remote;
  std::string databaseUri, containersUri;
  if (!remote.Set(remoteFolder + database.GetName())) return kErrorInvalidName;
  // What somebody put into it meanwhile would lack its containers there.
  File held(database);
  bool const isInUse = (flags & kInUse) != 0;
  std::uint64_t const version = GetFileVersion(database);
  Error error = held.Open(isInUse ? File::kPermissionProbe : File::kPermissionRead);
  if (error == 0 && HBFileHeader::LacksPages(held, isInUse)) error = kErrorRetry;
  if (error != 0) return error;
  std::string const uri = remote.GetURI();
  error = GetDatabaseUploadInfo(remoteFolder + database.GetName(), databaseUri, containersUri);
  if (error == 0 && databaseUri.empty()) error = kErrorBadReply;  // else it goes where nobody looks for it
  if (error == 0) error = TellUploadEvent(uri, kBegun, (flags & kOverwrite) != 0);
  try {
    for (unistring const& text : containerFolders) {
      if (error != 0) break;
      UniversalPath folder;
      for (UniversalPath place : {database, held.GetResolvedPath()}) {  // a link may lead there
        place.SetAbsoluteFrom(GetWorkingFolder());
        folder = UniversalPath(text.empty() || text.ends_with(u'/') ? text : unistring(text + u'/'));
        if (folder.SetAbsoluteFrom(Directory(place).GetPath()) && Directory(folder).Exists()) break;
      }
      if (!Directory(folder).Exists()) {
        DebugPrint(56) << "UploadContainerFolders folder " << folder.GetCommandLineFormat()
                       << " does not exist.";
        continue;
      }
      std::string place = AsFolder(containersUri);
      for (unistring const& part : text.Tokenize(u"/\\")) {
        if (part != u"." && part != u"..") place += part.ConvertToUTF8URL() + '/';
      }
      error = containersUri.empty() ? Error(kErrorBadReply)
                                    : UploadContainerFiles(folder, place, flags, progress, context);
    }
    if (error == 0) error = Upload(databaseUri, database, flags, progress, context);
  } catch (...) {  // of the progress function
    static_cast<void>(TellUploadEvent(uri, kCancelled, false));
    throw;
  }
  if (error == 0 && GetFileVersion(database) != version) error = kErrorRetry;
  if (error == 0) return TellUploadEvent(uri, kFinished, false);
  if (error == kErrorCancelled)
    static_cast<void>(TellUploadEvent(uri, kCancelled, false));  // it was stopped anyway
  return error;
}

// One file, on a thread and a connection of its own, in the session of the client that has made it.
class QNFileTransferWebServicesClient::ContainerUpload : public ParallelMultiTaskHandler::Task {
public:
  struct Stop {  // once one has been stopped the others don't begin
    std::atomic<bool> isAsked{false};
    std::exception_ptr thrown;  // by the progress function
  };
  ContainerUpload(QNFileTransferWebServicesClient const& parent, std::string folderUri,
                  UniversalPath const& file, std::uint32_t flags, Progress progress, void* context,
                  Stop& stop)
      : mParent(parent),
        mFolderUri(std::move(folderUri)),
        mFile(file),
        mFlags(flags),
        mProgress(progress),
        mContext(context),
        mStop(stop) {}
  Error Run() override {
    if (mStop.isAsked) return kErrorCancelled;
    try {
      Error const error = Upload();
      if (error == kErrorCancelled) mStop.isAsked = true;
      return error;
    } catch (...) {  // for whoever waits: on this thread it would end the process
      if (!mStop.isAsked.exchange(true)) mStop.thrown = std::current_exception();
      return kErrorCancelled;
    }
  }

private:
  Error Upload() const {
    QNFileTransferWebServicesClient client(&mParent.GetAuthHeader().GetValue(), nullptr,
                                           sQNDefaultWebService);
    Error const error = client.Initialize(mParent.GetNetworkBinding());
    return error == 0 ? client.Upload(mFolderUri, mFile, mFlags, mProgress, mContext) : error;
  }

  QNFileTransferWebServicesClient const& mParent;
  std::string mFolderUri;
  UniversalPath mFile;
  std::uint32_t mFlags;
  Progress mProgress;
  void* mContext;
  Stop& mStop;
};

Error QNFileTransferWebServicesClient::UploadContainerFiles(UniversalPath const& folder,
                                                            std::string const& folderUri, std::uint32_t flags,
                                                            Progress progress, void* context) {
  std::vector<UniversalPath> files;
  Error error = Directory(folder).ProcessFiles(BuildUniversalPathListFunctor(files));
  if (error != 0 || files.empty()) return error;  // an upload that lacks files must not end well
  auto const placeOf = [&](UniversalPath file) {
    file.SetName({});
    file.SetRelativeTo(Directory(folder).GetPath());
    return folderUri + file.GetAsRelativeURL();
  };
  if (!mIsCloud2Host) {
    for (UniversalPath const& file : files) {
      error = Upload(placeOf(file), file, flags, progress, context);
      if (error != 0) return error;
    }
    return 0;
  }
  ContainerUpload::Stop stop;
  ParallelMultiTaskHandler handler(static_cast<unsigned>(std::min(files.size(), kMostThreads)), nullptr, true,
                                   true);
  for (std::size_t i = 0; i < files.size(); ++i) {
    error = handler.PostTask(std::make_unique<ContainerUpload>(*this, placeOf(files[i]), files[i], flags,
                                                               progress, context, stop));
    if (error != 0) return error;
  }
  if (error = handler.Run(); error != 0) return error;
  handler.WaitForFinish();
  if (stop.thrown) std::rethrow_exception(stop.thrown);
  return handler.GetError();
}

// The password comes encrypted for a key that lives as long as this call.
Error QNFileTransferWebServicesClient::GetUploadSettings(unistring& earPassword, unistring& earHint,
                                                         bool& isRootAdmin) {
  if (!mIsLoggedIn) return kErrorNoSession;
  std::string publicKey, privateKey, password;
  std::string passphrase = OpenSSL::GetDefaultCertificatePassword();
  Json::Value data;
  Error error = kErrorBadReply;
  if (OpenSSL::GenerateKeypairs(publicKey, privateKey, passphrase, kKeyBits)) {
    error =
        Ask("GetUploadSettings", WebServiceRequestor::kGet, '/' + mServiceName,
            {HTTPHeader(QNWS_HTTPHeader::kCommand, "getuploadsettings"),
             HTTPHeader(QNWS_HTTPHeader::kUserPubKey, publicKey.data(), static_cast<int>(publicKey.size()))},
            &data);
  }
  std::string sealed, hint;
  if (error == 0) error = Decode(data, "earPassword", sealed);  // a damaged one isn't none
  static_cast<void>(Decode(data, "earHint", hint));
  if (error == 0 && !sealed.empty() &&
      !OpenSSL::DecryptedWithPrivateKey(privateKey, sealed, password, passphrase)) {
    DebugPrint(56) << "FileTransferWebService_GetUploadSettings decryption error.";
    error = kErrorBadReply;
  }
  if (error == 0) {
    earPassword = unistring::FromUTF8(password);
    earHint = unistring::FromUTF8(hint);
    isRootAdmin = MemberOf(data, "isRootAdmin").isBool() && data["isRootAdmin"].asBool();
  }
  for (std::string* const secret : {&password, &privateKey, &passphrase}) SecureClear(*secret);
  return error;
}

}  // namespace Velmar
