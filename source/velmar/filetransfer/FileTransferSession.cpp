#include <strings.h>

#include <charconv>

#include "CloudFactory.h"
#include "OpenSSL.h"
#include "QNFileTransferWebServicesClient.h"
#include "cloud/Replies.h"
#include "filetransfer/FileTransferReply.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"

namespace Velmar {

std::string const QNFileTransferClient::sQNDefaultWebService = "qnws";

QNFileTransferClient* CreateQNFileTransferQNWSClient(std::string const* sessionKey) {
  return new QNFileTransferWebServicesClient(sessionKey, nullptr, QNFileTransferClient::sQNDefaultWebService);
}

QNFileTransferWebServicesClient::QNFileTransferWebServicesClient(std::string const* sessionKey,
                                                                 WebServiceRequestor* requestor,
                                                                 std::string serviceName)
    : mOwnRequestor(requestor ? nullptr : new WebServiceRequestor),
      mRequestor(requestor ? requestor : mOwnRequestor.get()),
      mServiceName(std::move(serviceName)) {
  if (sessionKey && !sessionKey->empty())
    QNFileTransferWebServicesClient::InitializeExternalLogin(*sessionKey);
}

QNFileTransferWebServicesClient::~QNFileTransferWebServicesClient() { mAuthHeader.SecureClearValue(); }

Error QNFileTransferWebServicesClient::Initialize(NetworkBinding const& binding) {
  mBinding = binding;
  if (mOwnRequestor) *mOwnRequestor = {};  // it would keep the port and the proxy of the server before
  mIsCloud2Host = CloudFactory::IsCloud2HostName(binding.host);
  mRequestor->SetHost(binding.host, static_cast<std::uint32_t>(binding.port));
  mRequestor->SetProxy(binding.proxyHost, static_cast<std::uint32_t>(binding.proxyPort));
  mRequestor->SetSSL(binding.securityMode == 1, binding.verifyServerCertificate, false);
  return 0;
}

// The server says in a header how it went, and what else there is in the member "data" of its JSON.
Error ReadFileTransferReply(std::vector<HTTPHeader> const& headers, std::string const& body,
                            Json::Value& data) {
  HTTPHeader result, type;
  if (GetHTTPHeader(HTTPHeader::kContentType, headers, type) &&
      strcasecmp(type.GetValue().c_str(), HTTPHeader::kApplicationJson.c_str()) == 0)
    data = MemberOf(ReadJson(body), "data");
  if (!GetHTTPHeader(QNWS_HTTPHeader::kResult, headers, result)) return kErrorBadReply;
  std::string_view text = result.GetValue();
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  std::int32_t code = 0;
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), code);
  return error == std::errc() && end == text.data() + text.size() ? Error(code) : Error(kErrorBadReply);
}

Error QNFileTransferWebServicesClient::Ask(char const* name, Method method, std::string const& path,
                                           Headers headers, Json::Value* data) {
  if (!mIsLoggedIn) return kErrorNoSession;
  headers.push_back(mAuthHeader);
  Headers replyHeaders;
  std::string reply;
  Json::Value read;
  Error error = mRequestor->SendRequest(method, path, headers, nullptr, 0, replyHeaders, reply,
                                        WebServiceRequestor::kNoTimeout, {},
                                        data ? sFileTransferPatience : kLongestCommand);
  if (error == 0) error = ReadFileTransferReply(replyHeaders, reply, read);
  if (error == 0 && data) *data = read;
  DebugPrint(56) << "FileTransferWebService_" << name << " result: [" << error.GetCode() << "] ";
  return error;
}

Error QNFileTransferWebServicesClient::GetServerInfo(std::vector<unistring>& pairs) {
  Headers replyHeaders;
  std::string reply;
  Error const error = mRequestor->SendRequest(WebServiceRequestor::kGet, GetPlace("serverinfo"),
                                              {HTTPHeader(HTTPHeader::kAccept, HTTPHeader::kApplicationJson)},
                                              nullptr, 0, replyHeaders, reply,
                                              WebServiceRequestor::kNoTimeout, {}, sFileTransferPatience);
  if (error != 0) return error;
  Json::Value const read = ReadJson(reply), data = MemberOf(read, "data");
  if (read.isNull()) {
    DebugPrint(56) << "Failed to query serverinfo";
    return 0;
  }
  for (auto const& [name, otherwise] : {std::pair{"AcceptEncrypted", true},
                                        {"AcceptUnencrypted", true},
                                        {"RequiresDBPasswords", false},
                                        {"AllowChangeUploadDBFolder", true},
                                        {"AutoOpenForUpload", false},
                                        {"AcceptEARPassword", false}}) {
    Json::Value const flag = MemberOf(data, name);
    bool const isSet = flag.isBool() || flag.isNumeric() ? flag.asBool() : otherwise;
    pairs.push_back(unistring::FromASCII(name));
    pairs.push_back(isSet ? u"true" : u"false");
  }
  for (char const* const name : {"ServerVersion", "PremisesType"}) {
    if (!MemberOf(data, name).isString()) continue;
    pairs.push_back(unistring::FromASCII(name));
    pairs.push_back(unistring::FromUTF8(TextOf(data, name)));
  }
  return 0;
}

// Empty where the server has none.
Error QNFileTransferWebServicesClient::GetEncryptionKey(std::string& key) {
  Headers replyHeaders;
  std::string reply;
  Json::Value data;
  Error error = mRequestor->SendRequest(WebServiceRequestor::kGet, GetPlace("serverInfo"), replyHeaders,
                                        reply, WebServiceRequestor::kNoTimeout, {}, sFileTransferPatience);
  if (error == 0) error = ReadFileTransferReply(replyHeaders, reply, data);
  if (error == 0) key = TextOf(data, "PublicKey");
  DebugPrint(56) << "QNFileTransferWebServicesClient::GetEncryptionKey() result: [" << error.GetCode()
                 << "] ";
  return error;
}

Error QNFileTransferWebServicesClient::Login(unistring const& user, unistring const& password,
                                             unistring const& publicKey) {
  return LoginOrConnect(user, password, publicKey, kLogin);
}

Error QNFileTransferWebServicesClient::ConnectToServer(unistring const& user, unistring const& password,
                                                       unistring const& publicKey, std::string& sessionKey) {
  Error const error = LoginOrConnect(user, password, publicKey, kConnect);
  if (error == 0) sessionKey = mAuthHeader.GetValue();
  return error;
}

Error QNFileTransferWebServicesClient::LoginOrConnect(unistring const& user, unistring const& password,
                                                      unistring const& publicKey, AuthenticationType type) {
  std::string name = user.ToUTF8(), secret = password.ToUTF8(), key, sealedName, sealedSecret;
  Error error = GetEncryptionKey(key);
  if (error == 0 && !key.empty()) {
    error = OpenSSL::EncryptedWithPublicKey(key, name, sealedName) &&
                    OpenSSL::EncryptedWithPublicKey(key, secret, sealedSecret)
                ? Authenticate(sealedName, sealedSecret, publicKey.ToUTF8(), type, true)
                : Error(kErrorBadReply);
  } else if (error == 0) {  // a key may be missing because somebody on the way has taken it out
    bool const staysHere = mBinding.proxyHost.empty() &&
                           (mBinding.host == kLoopbackAddrUniStr || mBinding.host == kLocalHostUniStr);
    bool const isSafe = mBinding.securityMode == 1 || staysHere;
    error =
        type == kLogin && isSafe ? Authenticate(name, secret, {}, type, false) : Error(kErrorAccessDenied);
  }
  mIsLoggedIn = error == 0;
  for (std::string* const text : {&name, &secret, &key}) SecureClear(*text);
  return error;
}

Error QNFileTransferWebServicesClient::Authenticate(std::string const& user, std::string const& password,
                                                    std::string const& publicKey, AuthenticationType type,
                                                    bool encrypted) {
  auto const base64 = [](std::string const& name, std::string const& bytes) {
    return HTTPHeader(name, bytes.data(), static_cast<int>(bytes.size()));
  };
  Headers headers{
      HTTPHeader(QNWS_HTTPHeader::kCommand, "authentication"),
      base64(encrypted ? QNWS_HTTPHeader::kEncryptedUsername : QNWS_HTTPHeader::kUserName, user),
      base64(encrypted ? QNWS_HTTPHeader::kEncryptedPassword : QNWS_HTTPHeader::kPassword, password),
      HTTPHeader(QNWS_HTTPHeader::kAuthenticationType, std::to_string(type)),
      HTTPHeader(QNWS_HTTPHeader::kApplicationType, std::to_string(ApplicationInfo::GetApplicationType())),
      HTTPHeader(QNWS_HTTPHeader::kApplicationVersion, ApplicationInfo::GetMajorVersionString().ToUTF8())};
  if (!publicKey.empty()) headers.push_back(base64(QNWS_HTTPHeader::kUserPubKey, publicKey));
  Headers replyHeaders;
  std::string reply;
  Json::Value data;
  Error error = mRequestor->SendRequest(WebServiceRequestor::kGet, '/' + mServiceName, headers, nullptr, 0,
                                        replyHeaders, reply, WebServiceRequestor::kNoTimeout, {},
                                        sFileTransferPatience);
  HTTPHeader result;
  bool const hasResult = GetHTTPHeader(QNWS_HTTPHeader::kResult, replyHeaders, result);
  Error const told = ReadFileTransferReply(replyHeaders, reply, data);
  if (error == 0)
    error = told;
  else if (hasResult && told != 0)  // the server's own reason says more than the HTTP status
    error = ExtendedError(told.GetCode());
  std::string const key = TextOf(data, "sessionKey");
  if (error == 0 && key.empty()) error = kErrorBadReply;
  if (error == 0) mAuthHeader = HTTPHeader(QNWS_HTTPHeader::kSessionKey, key);
  DebugPrint(56) << "FileTransferWebService_Login result: [" << error.GetCode() << "], isLogin "
                 << (type == kLogin);
  return error;
}

Error QNFileTransferWebServicesClient::Logout() {
  Error const error = Ask("Logout", WebServiceRequestor::kGet, '/' + mServiceName,
                          {HTTPHeader(QNWS_HTTPHeader::kCommand, "authentication"),
                           HTTPHeader(QNWS_HTTPHeader::kAuthenticationType, std::to_string(kLogout))});
  if (error == 0) mIsLoggedIn = false;
  if (mIsExternalLogin) TeardownExternalLogin();
  return error;
}

void QNFileTransferWebServicesClient::InitializeExternalLogin(std::string const& sessionKey) {
  if (!sessionKey.empty()) mAuthHeader = HTTPHeader(QNWS_HTTPHeader::kSessionKey, sessionKey);
  mIsLoggedIn = mIsExternalLogin = !sessionKey.empty();
}

void QNFileTransferWebServicesClient::TeardownExternalLogin() { mIsLoggedIn = mIsExternalLogin = false; }

}  // namespace Velmar
