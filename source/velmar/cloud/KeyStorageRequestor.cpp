#include "KeyStorageRequestor.h"

#include "OpenSSL.h"
#include "WebServiceRequestor.h"
#include "cloud/Replies.h"
#include "support/Debug.h"
#include "support/Digest.h"
#include "support/Unicode.h"

namespace Velmar {

namespace {

constexpr char kKeyStore[] = "KeyStoreRequest", kServerInfo[] = "serverinfo", kSession[] = "session";
std::string const kOperation = "X-JKV-KeyStoreRequestProcessor-OP",
                  kKey = "X-JKV-KeyStoreRequestProcessor-key",
                  kValue = "X-JKV-KeyStoreRequestProcessor-value",
                  kKeyEncryption =
                      "X-JKV-KeyStoreRequestProcessor-KeyEncrytion";  // so does the helper spell it

char const* NameOf(bool flag) { return flag ? "true" : "false"; }

// The header can be read by the helper alone.
bool AddEncrypted(std::string const& publicKey, std::string const& name, std::string const& value,
                  std::vector<HTTPHeader>& headers) {
  std::string cipher;
  if (!OpenSSL::EncryptedWithPublicKey(publicKey, value, cipher)) return false;
  headers.emplace_back(name).SetBase64Value(cipher);
  return true;
}

}  // namespace

KeyStorageRequestor* KeyStorageRequestor::GetInstance() {
  static KeyStorageRequestor instance;
  return &instance;
}

Error KeyStorageRequestor::Ask(char const* processor, std::vector<HTTPHeader> const& headers,
                               std::string& reply) const {
  WebServiceRequestor requestor;
  requestor.SetHost(kLoopbackAddr, mPort);
  WebServiceRequestor::Headers replyHeaders;
  return requestor.SendRequest(WebServiceRequestor::kGet, std::string("/helper/") + processor, headers,
                               nullptr, 0, replyHeaders, reply, 10, {}, 20);
}

bool KeyStorageRequestor::GetServerInfo(char const* name, std::string& text) const {
  std::string reply;
  if (Ask(kServerInfo, {}, reply) != 0) return false;
  text = TextOf(MemberOf(ReadJson(reply), "data"), name);
  return !text.empty();
}

bool KeyStorageRequestor::GetPublicKey(std::string& key) const { return GetServerInfo("PublicKey", key); }
bool KeyStorageRequestor::GetServerID(std::string& id) const { return GetServerInfo("ServerID", id); }

bool KeyStorageRequestor::CalculateServerID(std::string const& text, std::string& id) {
  if (text.empty()) return false;
  SHA256Context digest;
  digest.Update(unistring::FromUTF8(text));
  id = CRC::ConvertDataToBase16String(digest.Get().GetBytes(), SHA256::kSize).ToUTF8();
  return true;
}

bool KeyStorageRequestor::SetValue(unistring const& key, unistring const& value, bool encryptsKey) {
  if (mUseLocalStorage) return KeyStorageProvider::GetInstance()->SetValue(key, value, encryptsKey);
  std::string name, secret, publicKey, reply;
  std::vector<HTTPHeader> headers;
  bool const isReady = key.ConvertToStdString(name, Unicode::kUTF8) &&
                       value.ConvertToStdString(secret, Unicode::kUTF8) && GetPublicKey(publicKey);
  if (isReady) headers = {HTTPHeader(kOperation, "SET"), HTTPHeader(kKey, name)};
  bool const isSealed = isReady && AddEncrypted(publicKey, kValue, secret, headers);
  SecureClear(secret);
  headers.emplace_back(kKeyEncryption, NameOf(encryptsKey));
  return isSealed && Ask(kKeyStore, headers, reply) == 0;
}

bool KeyStorageRequestor::GetValue(unistring const& key, unistring& value, bool encryptsKey) {
  if (mUseLocalStorage) return KeyStorageProvider::GetInstance()->GetValue(key, value, encryptsKey);
  std::string name, reply, secret;
  if (!key.ConvertToStdString(name, Unicode::kUTF8)) return false;
  Error const error = Ask(kKeyStore,
                          {HTTPHeader(kKeyEncryption, NameOf(encryptsKey)), HTTPHeader(kOperation, "GET"),
                           HTTPHeader(kKey, name)},
                          reply);
  bool const isRead = error == 0 && !reply.empty() &&
                      KeyStorageProvider::CryptData(KeyStorageProvider::kDecrypt,
                                                    KeyStorageProvider::kSaltOfService, reply, secret) &&
                      value.ConvertFromStdString(secret, Unicode::kUTF8);
  SecureClear(secret);
  return isRead;
}

bool KeyStorageRequestor::DeleteKey(unistring const& key, bool encryptsKey) {
  if (mUseLocalStorage) return KeyStorageProvider::GetInstance()->DeleteKey(key, encryptsKey);
  std::string name, sealed, reply;
  if (!key.ConvertToStdString(name, Unicode::kUTF8) ||
      !KeyStorageProvider::CryptData(KeyStorageProvider::kEncrypt, KeyStorageProvider::kSaltOfService, name,
                                     sealed))
    return false;
  return Ask(kKeyStore,
             {HTTPHeader(kKeyEncryption, NameOf(encryptsKey)), HTTPHeader(kOperation, "Delete"),
              HTTPHeader(kKey, sealed.data(), static_cast<int>(sealed.size()))},
             reply) == 0;
}

bool KeyStorageRequestor::SetHelperSession(std::string const& sessionKey, std::string const& clientAddress,
                                           std::string const& userName) const {
  std::string publicKey, reply;
  std::vector<HTTPHeader> headers;
  if (!GetPublicKey(publicKey) ||
      !AddEncrypted(publicKey, QNWS_HTTPHeader::kSessionKey, sessionKey, headers) ||
      !AddEncrypted(publicKey, QNWS_HTTPHeader::kClientAddress, clientAddress, headers) ||
      !AddEncrypted(publicKey, QNWS_HTTPHeader::kUserName, userName, headers) ||
      Ask(kSession, headers, reply) != 0)
    return false;
  DebugPrint(57) << "send session to helper successfully!";
  return true;
}

}  // namespace Velmar
