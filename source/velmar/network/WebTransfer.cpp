#include "WebTransfer.h"

#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "support/LockOrder.h"

namespace Velmar {

namespace {

constexpr int kRefused = 1627, kFailed = 1631, kWrongHost = 1636, kExpired = 20630, kSelfSigned = 20631,
              kUntrusted = 20632;

std::string sTestRoots;
curl_slist* sDetour = nullptr;

CURL* MakeHandle() {
  static std::once_flag once;  // libcurl's own set-up isn't safe among threads
  std::call_once(once, [] { curl_global_init(CURL_GLOBAL_ALL); });
  return curl_easy_init();
}

std::string HostOf(std::string_view url) {
  url.remove_prefix(std::min(url.size(), url.find("://") + 3));
  url = url.substr(0, url.find_first_of("/?#"));
  url.remove_prefix(url.rfind('@') + 1);
  return std::string(url.starts_with('[') ? url.substr(1, url.find(']') - 1) : url.substr(0, url.find(':')));
}

bool Same(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace

WebTransfer::WebTransfer() : mHandle(MakeHandle()) { Begin(); }

WebTransfer::~WebTransfer() {
  curl_slist_free_all(mHeaders);
  curl_easy_cleanup(mHandle);
}

void WebTransfer::TestWith(std::string const& roots, int port) {
  sTestRoots = roots;
  curl_slist_free_all(sDetour);
  sDetour = port == 0 ? nullptr : curl_slist_append(nullptr, ("::127.0.0.1:" + std::to_string(port)).c_str());
}

void WebTransfer::AddHeader(std::string_view name, std::string_view value) {
  std::string line(name);
  line += value.empty() ? ";" : ": ";  // libcurl leaves out "Name: ", but sends it for "Name;"
  line += value;
  if (line.find_first_of(std::string_view("\r\n\0", 3)) != line.npos) {
    mResult = CURLE_BAD_FUNCTION_ARGUMENT;
    return;
  }
  mHeaders = curl_slist_append(mHeaders, line.c_str());
}

void WebTransfer::SetBody(std::string_view body) {
  mSent = body;
  SetBody(body.size(), [this](char* out, std::size_t room) {
    std::size_t const count = std::min(room, mSent.size());
    std::memcpy(out, mSent.data(), count);
    mSent.remove_prefix(count);
    return count;
  });
}

void WebTransfer::SetBody(std::uint64_t size, std::function<std::size_t(char*, std::size_t)> read) {
  mRead = std::move(read);
  Set(CURLOPT_UPLOAD, 1L);
  Set(CURLOPT_READFUNCTION, &WebTransfer::Read);
  Set(CURLOPT_READDATA, this);
  Set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(size));
}

// What a request begins with; its own options may change any of it.
void WebTransfer::Begin() {
  curl_slist_free_all(mHeaders);
  mHeaders = nullptr;
  mRead = nullptr;
  mReceive = nullptr;
  mResult = mHandle ? CURLE_OK : CURLE_FAILED_INIT;
  if (!mHandle) return;
  curl_easy_reset(mHandle);  // connections, sessions and cookies stay
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_HEADERFUNCTION, &WebTransfer::ReceiveHeader);
  Set(CURLOPT_HEADERDATA, this);
  Set(CURLOPT_WRITEFUNCTION, &WebTransfer::Receive);
  Set(CURLOPT_WRITEDATA, this);
}

Error WebTransfer::Perform(std::string_view verb, std::string const& url) {
  // GET, HEAD and bodies have options of their own; any other verb is a GET that is called something else.
  std::string const name(verb);
  if (name == "HEAD")
    Set(CURLOPT_NOBODY, 1L);
  else if (name != "GET")
    Set(CURLOPT_CUSTOMREQUEST, name.c_str());
  // Without "Expect", for which a second is lost where a server doesn't answer it.
  mHeaders = curl_slist_append(mHeaders, "Expect:");
  Set(CURLOPT_HTTPHEADER, mHeaders);
  return Run(url);
}

Error WebTransfer::Run(std::string const& url) {
  LockOrder::AssertMayWait();
  mBody.clear();
  mReplyHeaders.clear();
  mStatus = 0;
  Set(CURLOPT_URL, url.c_str());
  // Peers are always checked, whatever options said.
  Set(CURLOPT_SSL_VERIFYPEER, 1L);
  Set(CURLOPT_SSL_VERIFYHOST, 2L);
  Set(CURLOPT_SSL_CTX_FUNCTION, &WebTransfer::PrepareTls);
  Set(CURLOPT_SSL_CTX_DATA, this);
  std::string const roots = QNCertificateStore::GetDefaultRootPemFile().GetCommandLineFormat().ToUTF8();
  curl_blob testRoots{sTestRoots.data(), sTestRoots.size(), CURL_BLOB_NOCOPY};
  if (!sTestRoots.empty())
    Set(CURLOPT_CAINFO_BLOB, &testRoots);
  else if (!roots.empty())
    Set(CURLOPT_CAINFO, roots.c_str());
  Set(CURLOPT_CONNECT_TO, sDetour);
  if (mResult == CURLE_OK) mResult = curl_easy_perform(mHandle);
  curl_easy_getinfo(mHandle, CURLINFO_RESPONSE_CODE, &mStatus);
  Error error = ToError(mResult);
  if (error == 0 && (mStatus == 304 || mStatus >= 400)) {
    error = ExtendedError(mStatus == 401 ? kRefused : kFailed, static_cast<int>(mStatus));
  }
  Begin();
  return error;
}

Error WebTransfer::ToError(CURLcode result) const {
  switch (result) {
    case CURLE_OK:
      return Error();
    case CURLE_UNSUPPORTED_PROTOCOL:
      return Error(1626);
    case CURLE_URL_MALFORMAT:
      return Error(1630);
    case CURLE_OPERATION_TIMEDOUT:
      return Error(1629);
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_SSL_CERTPROBLEM:
      return Error(1628);
    case CURLE_FAILED_INIT:
      return Error(-1);
    case CURLE_ABORTED_BY_CALLBACK:
      return Error(1);
    case CURLE_PEER_FAILED_VERIFICATION: {
      if (!mPeer.IsValid()) return Error(kUntrusted);
      int const code = mPeer.IsExpired()                                   ? kExpired
                       : !mPeer.VerifyHostName(unistring::FromUTF8(mHost)) ? kWrongHost
                       : mPeer.IsSelfSigned()                              ? kSelfSigned
                                                                           : kUntrusted;
      return Error(ErrorCertificate(code, mPeer));
    }
    default:
      return Error(kFailed);
  }
}

CURLcode WebTransfer::PrepareTls(CURL*, void* context, void* transfer) {
  SSL_CTX_set_cert_verify_callback(static_cast<SSL_CTX*>(context), &WebTransfer::CheckPeer, transfer);
  return CURLE_OK;
}

int WebTransfer::CheckPeer(X509_STORE_CTX* context, void* transfer) {
  auto& self = *static_cast<WebTransfer*>(transfer);
  int const verified = X509_verify_cert(context);
  self.mPeer.Init(X509_STORE_CTX_get0_cert(context));
  char const* url = nullptr;  // after a redirect it is another server's
  curl_easy_getinfo(self.mHandle, CURLINFO_EFFECTIVE_URL, &url);
  self.mHost = HostOf(url);
  return verified;
}

std::size_t WebTransfer::Receive(char* bytes, std::size_t, std::size_t count, void* transfer) {
  auto& self = *static_cast<WebTransfer*>(transfer);
  if (self.mReceive) return self.mReceive({bytes, count}) ? count : 0;
  self.mBody.append(bytes, count);
  return count;
}

std::size_t WebTransfer::ReceiveHeader(char* bytes, std::size_t, std::size_t count, void* transfer) {
  auto& self = *static_cast<WebTransfer*>(transfer);
  self.mReplyHeaders.append(bytes, count);
  curl_easy_getinfo(self.mHandle, CURLINFO_RESPONSE_CODE, &self.mStatus);  // receivers want to know it
  return count;
}

std::size_t WebTransfer::Read(char* bytes, std::size_t size, std::size_t count, void* transfer) {
  return static_cast<WebTransfer*>(transfer)->mRead(bytes, size * count);
}

std::string WebTransfer::GetHeader(std::string_view name) const {
  std::string value;
  for (std::string_view rest = mReplyHeaders; !rest.empty();) {
    std::string_view line = rest.substr(0, rest.find("\r\n"));
    rest.remove_prefix(std::min(rest.size(), line.size() + 2));
    std::size_t const colon = line.find(':');
    if (colon == line.npos || !Same(line.substr(0, colon), name)) continue;
    line.remove_prefix(std::min(line.size(), line.find_first_not_of(' ', colon + 1)));
    value = line;
  }
  return value;
}

}  // namespace Velmar
