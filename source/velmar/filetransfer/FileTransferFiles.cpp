#include <algorithm>

#include "QNFileTransferWebServicesClient.h"
#include "filetransfer/FileTransferReply.h"
#include "filetransfer/RemotePath.h"
#include "support/Debug.h"
#include "support/File.h"
#include "support/FileVersion.h"
#include "support/Random.h"
#include "vaultine/storage/HBFileHeader.h"

namespace Velmar {

namespace {

constexpr std::int64_t kSegmentSize = 500'000'000;
std::int64_t sSegmentSize = kSegmentSize;

}  // namespace

void QNFileTransferWebServicesClient::TestWith(std::int64_t segmentSize) noexcept {
  sSegmentSize = segmentSize != 0 ? segmentSize : kSegmentSize;
}

bool RemotePath::Set(unistring const& path) {
  parts = path.Tokenize(u"/");
  return parts.size() >= 2 && std::none_of(parts.begin(), parts.end(), [](unistring const& part) {
           return part == u"." || part == u".." || part.find(u'\\') != part.npos;
         });
}

std::string RemotePath::GetURI() const {
  std::string uri;
  for (unistring const& part : parts) uri += (uri.empty() ? "" : "/") + part.ConvertToUTF8URL();
  return uri;
}

std::string AsFolder(std::string const& uri) { return uri.empty() || uri.ends_with('/') ? uri : uri + '/'; }

// Large files go in segments, the last of which may be empty: by that the server knows the end.
Error QNFileTransferWebServicesClient::Upload(std::string const& folderUri, UniversalPath const& file,
                                              std::uint32_t flags, Progress progress, void* context,
                                              unistring const* rename) {
  if (!mIsLoggedIn) return kErrorNoSession;
  std::uint64_t const version = GetFileVersion(file);
  std::int64_t size = 0;
  if (Error const error = File(file).GetFileSize(size); error != 0) return error;
  bool const isWhole = size < sSegmentSize;
  std::int64_t const last = isWhole ? 0 : size / sSegmentSize;
  for (std::int64_t i = 0; i <= last; ++i) {
    Headers headers{HTTPHeader(HTTPHeader::kContentType, "application/octet-stream"),
                    HTTPHeader(QNWS_HTTPHeader::kCommand, isWhole ? "upload" : "append"),
                    HTTPHeader(QNWS_HTTPHeader::kAppendChecksum, "false"), mAuthHeader};
    if (rename) headers.emplace_back(QNWS_HTTPHeader::kRename, rename->ConvertToUTF8URL());
    if (isWhole && flags & kOverwrite) headers.emplace_back(QNWS_HTTPHeader::kUploadOverwrite, "1");
    if (!isWhole) headers.emplace_back(QNWS_HTTPHeader::kAppend, i == 0 ? "1" : i == last ? "3" : "2");
    Headers replyHeaders;
    std::string reply;
    Json::Value data;
    Error error = mRequestor->SendFile(
        WebServiceRequestor::kPut, GetPlace(AsFolder(folderUri) + file.GetName().ConvertToUTF8URL()), headers,
        file, i * sSegmentSize, std::min(size, (i + 1) * sSegmentSize), (flags & kInUse) != 0, replyHeaders,
        reply, progress, context, WebServiceRequestor::kNoTimeout, WebServiceRequestor::kNoTimeout);
    if (error == 0) error = ReadFileTransferReply(replyHeaders, reply, data);
    // What has gone would be a part of this file and a part of another one.
    if (error == 0 && GetFileVersion(file) != version) error = kErrorRetry;
    DebugPrint(56) << "FileTransferWebService_Upload segment #" << i << " result: [" << error.GetCode()
                   << "] ";
    if (error != 0) return error;
  }
  return 0;
}

Error QNFileTransferWebServicesClient::UploadFiles(std::vector<UniversalPath> const& files,
                                                   unistring const& remoteFolder, std::uint32_t flags,
                                                   CompressionType, Progress progress, void* context,
                                                   std::vector<unistring>* renames) {
  Error error = kErrorBadReply;  // for nothing
  for (std::size_t i = 0; i < files.size(); ++i) {
    error = Upload(PathToUri(remoteFolder), files[i], flags, progress, context,
                   renames && i < renames->size() ? &(*renames)[i] : nullptr);
    if (error != 0) break;
  }
  return error;
}

Error QNFileTransferWebServicesClient::UploadFolder(Directory const& folder, unistring const& remoteFolder,
                                                    std::uint32_t flags, CompressionType, Progress progress,
                                                    void* context, std::vector<unistring>*) {
  if (!folder.Exists()) return kErrorBadReply;
  UniversalPath source = folder.GetPath();
  source.SetAbsoluteFrom(GetWorkingFolder());
  UniversalPath parent = source;
  parent.SetToParent();
  return Directory(source).ProcessFiles([&](UniversalPath const& file) {
    UniversalPath place = file;
    place.SetName({});
    place.SetRelativeTo(parent);
    return Upload(AsFolder(PathToUri(remoteFolder)) + place.GetAsRelativeURL(), file, flags, progress,
                  context);
  });
}

Error QNFileTransferWebServicesClient::DownloadFiles(std::vector<unistring> const& remotePaths,
                                                     UniversalPath const& destinationFolder, std::uint32_t,
                                                     CompressionType, Progress progress, void* context) {
  Error error = kErrorBadReply;  // for nothing
  for (unistring const& path : remotePaths) {
    RemotePath remote;
    if (!remote.Set(path)) return kErrorInvalidName;  // it comes from the server, and must stay in the folder
    if (!mIsLoggedIn) return kErrorNoSession;
    UniversalPath local = destinationFolder;
    local.SetToChild(local.GetName());
    for (std::size_t i = 1; i + 1 < remote.parts.size(); ++i) local.SetToChild(remote.parts[i]);
    local.SetName(remote.parts.back());
    if (local.Exists()) return kErrorExistsAlready;
    Headers replyHeaders;
    Json::Value data;
    // It has its name once it is whole: what breaks off must not stand in the way of the next try.
    UniversalPath aside = local;
    aside.SetName(unistring::FromASCII(UUniqueID::GenerateAsHex(false) + ".part"));
    try {
      error = mRequestor->GetFile(GetPlace(remote.GetURI()), {mAuthHeader}, aside, replyHeaders, progress,
                                  context, WebServiceRequestor::kNoTimeout, WebServiceRequestor::kNoTimeout);
    } catch (...) {  // of the progress function
      static_cast<void>(aside.Delete());
      throw;
    }
    if (error == 0) error = ReadFileTransferReply(replyHeaders, {}, data);
    File made(aside);
    if (error == 0) error = made.Open(File::kPermissionWrite);
    // Where the server tells no length, a line that breaks looks like the end.
    HTTPHeader length;
    bool const hasLength = GetHTTPHeader(HTTPHeader::kContentLength, replyHeaders, length) ||
                           GetHTTPHeader(HTTPHeader::kTransferEncoding, replyHeaders, length);
    if (error == 0 && !hasLength && HBFileHeader::IsCut(made)) error = kErrorTransferFailed;
    if (error == 0 && local.Exists()) error = kErrorExistsAlready;  // somebody's own meanwhile
    if (error == 0) error = made.Rename(local);
    if (error != 0) static_cast<void>(aside.Delete());  // the error says why
    if (error == 0) error = made.Flush(true);           // with its name
    DebugPrint(56) << "FileTransferWebService_Download result: [" << error.GetCode() << "] ";
    if (error != 0) break;
  }
  return error;
}

Error QNFileTransferWebServicesClient::CheckFileUpload(unistring const& path, std::int64_t& bytesFreeOnVolume,
                                                       std::int64_t& bytesFreeOnRCFolder) {
  Json::Value data;
  Error const error = Ask("CheckFileUpload", WebServiceRequestor::kGet, GetPlace(PathToUri(path)),
                          {HTTPHeader(QNWS_HTTPHeader::kCommand, "checkfileupload")}, &data);
  if (error != 0) return error;
  auto const read = [&](char const* name) {
    Json::Value const number = MemberOf(data, name);
    return number.isInt64() ? number.asInt64() : 0;
  };
  bytesFreeOnVolume = read("bytesFreeOnVolume");
  bytesFreeOnRCFolder = read("bytesFreeOnRCFolder");
  return 0;
}

}  // namespace Velmar
