#include "OpenSSL.h"
#include "QNFileTransferWebServicesClient.h"
#include "cloud/Replies.h"

namespace Velmar {

namespace {

unistring PlaceOf(Json::Value const& value, char const* name) {
  unistring place;
  place.ConvertFromUTF8URL(TextOf(value, name));
  return place;
}

std::string Show(Json::Value const& value) {
  if (value.isString()) return value.asString();
  return value.isNull() || value.isArray() || value.isObject() ? std::string() : value.asString();
}

}  // namespace

// "a/b" is the file b in the folder a, "a/b/" a folder, and so is the first part by itself.
std::string QNFileTransferClient::PathToUri(unistring const& path) {
  std::vector<unistring> const parts = path.Tokenize(u"/");
  std::string uri;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    uri += parts[i].ConvertToUTF8URL();
    if (i == 0 || i + 1 < parts.size() || path.ends_with(u'/')) uri += '/';
  }
  return uri;
}

Error QNFileTransferWebServicesClient::GetHostFiles(std::vector<HostFileProps>& files) {
  Json::Value data;
  Error const error = Ask("GetFilesList", WebServiceRequestor::kGet, '/' + mServiceName,
                          {HTTPHeader(QNWS_HTTPHeader::kCommand, "getfilelist"),
                           HTTPHeader(HTTPHeader::kAccept, HTTPHeader::kApplicationJson),
                           HTTPHeader(QNWS_HTTPHeader::kFileTypes, "3")},
                          &data);
  if (error != 0 || !data.isArray()) return data.isObject() ? Error(kErrorBadReply) : error;
  for (Json::Value const& file : data) files.push_back({PlaceOf(file, "uri"), PlaceOf(file, "displayPath")});
  return 0;
}

Error QNFileTransferWebServicesClient::GetHostFolders(std::vector<HostFolderProps>& folders) {
  folders.clear();
  Json::Value data;
  Error const error = Ask("GetFolders", WebServiceRequestor::kGet, '/' + mServiceName,
                          {HTTPHeader(QNWS_HTTPHeader::kCommand, "getfolders"),
                           HTTPHeader(HTTPHeader::kAccept, HTTPHeader::kApplicationJson)},
                          &data);
  if (error != 0 || !data.isArray()) return data.isObject() ? Error(kErrorBadReply) : error;
  for (Json::Value const& folder : data) {
    HostFolderProps& added = folders.emplace_back();
    added.uri = PlaceOf(folder, "uri");
    added.displayPath = PlaceOf(folder, "displayPath");
    for (std::string const& name : folder.isObject() ? folder.getMemberNames() : Json::Value::Members()) {
      if (name != "uri" && name != "displayPath") added.properties[name] = Show(folder[name]);
    }
  }
  return 0;
}

Error QNFileTransferWebServicesClient::CreateHostFolder(unistring const& path) {
  return Ask("CreateFolder", WebServiceRequestor::kPut, GetPlace(PathToUri(path)),
             {HTTPHeader(QNWS_HTTPHeader::kCommand, "createfolder")});
}

Error QNFileTransferWebServicesClient::Operate(char const* name, unistring const& path, char const* operation,
                                               bool force, Headers more) {
  Headers headers{HTTPHeader(QNWS_HTTPHeader::kCommand, "dboperation"),
                  HTTPHeader(QNWS_HTTPHeader::kDBOperation, operation),
                  HTTPHeader(QNWS_HTTPHeader::kForce, force ? "1" : "0")};
  headers.insert(headers.end(), more.begin(), more.end());
  return Ask(name, WebServiceRequestor::kGet, GetPlace(PathToUri(path)), std::move(headers));
}

Error QNFileTransferWebServicesClient::OpenFile(unistring const& path, EAROpenFileSettings const* settings) {
  if (!settings || !mIsLoggedIn) return Operate("OpenFile", path, "open", false);
  std::string key, sealed;
  if (Error const error = GetEncryptionKey(key); error != 0) return error;
  std::string password = settings->password.ToUTF8();
  bool const isSealed = OpenSSL::EncryptedWithPublicKey(key, password, sealed);
  SecureClear(password);
  if (!isSealed) return kErrorBadReply;
  std::string const hint = settings->hint.ToUTF8();
  return Operate("OpenFile", path, "open", false,
                 {HTTPHeader(QNWS_HTTPHeader::kDecryptKey, sealed.data(), static_cast<int>(sealed.size())),
                  HTTPHeader(QNWS_HTTPHeader::kDecryptKeyHint, hint.data(), static_cast<int>(hint.size())),
                  HTTPHeader(QNWS_HTTPHeader::kDecryptKeySave, settings->savePassword ? "1" : "0")});
}

Error QNFileTransferWebServicesClient::CloseFile(unistring const& path, bool force) {
  return Operate("CloseFile", path, "close", force);
}

Error QNFileTransferWebServicesClient::DeleteDatabase(unistring const& path) {
  return Operate("DeleteDatabase", path, "delete", false);
}

Error QNFileTransferWebServicesClient::DeleteFile(unistring const& path) {
  return Ask("DeleteFile", WebServiceRequestor::kDelete, GetPlace(PathToUri(path)), {});
}

Error QNFileTransferWebServicesClient::GetFileStatus(unistring const& path, FileStatus& status) {
  Json::Value data;
  Error const error = Ask("GetFileStatus", WebServiceRequestor::kGet, GetPlace(PathToUri(path)),
                          {HTTPHeader(QNWS_HTTPHeader::kCommand, "dbstatus")}, &data);
  if (error != 0) return error;
  Json::Value const told = MemberOf(data, "fileStatus");
  if (!told.isNull() && !told.isInt()) return kErrorBadReply;
  status = static_cast<FileStatus>(told.asInt());
  return 0;
}

}  // namespace Velmar
