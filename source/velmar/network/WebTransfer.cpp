#include "WebTransfer.h"

#include <cxxabi.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>
#include <sys/socket.h>
#include <unicode/uidna.h>

#include <algorithm>
#include <mutex>
#include <new>
#include <sstream>
#include <utility>

#include "OpenSSL.h"
#include "QNURLConnection.h"
#include "SSLThreadStorage.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"
#include "support/LockOrder.h"
#include "support/URLProxyResolver.h"

namespace Velmar {

namespace {

constexpr std::size_t kLongestHead = 4 << 20;  // of all replies to a request

std::string sTestRoots;
curl_slist* sDetour = nullptr;

CURL* MakeHandle() {
  static std::once_flag once;  // libcurl's own set-up isn't safe among threads
  std::call_once(once, [] { curl_global_init(CURL_GLOBAL_ALL); });
  return curl_easy_init();
}

bool Same(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// With a host's name in other scripts, encoded or not, as name servers know it. libcurl does that only where the process
// has a locale in UTF-8.
std::string WithKnownHost(std::string const& url) {
  std::string const host = GetHostOfURL(url);
  unistring decoded;
  if (!decoded.ConvertFromUTF8URL(host)) return url;
  std::string const name = decoded.ToUTF8();
  if (std::all_of(name.begin(), name.end(), [](char c) { return c >= 0; })) return url;
  UErrorCode failure = U_ZERO_ERROR;
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  std::unique_ptr<UIDNA, decltype(&uidna_close)> const rules(
      uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &failure), &uidna_close);
  char known[256];
  int const size = uidna_nameToASCII_UTF8(rules.get(), name.data(), static_cast<int>(name.size()), known,
                                          sizeof known, &info, &failure);
  if (U_FAILURE(failure) || info.errors != 0) return url;  // libcurl says what is wrong with it
  std::size_t const begin = url.find("://") + 3;           // behind users and their passwords
  return std::string(url).replace(url.rfind(host, url.find_first_of("/?#", begin)), host.size(), known,
                                  static_cast<std::size_t>(size));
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
  SetBody(body.size(), [body](std::uint64_t offset, char* out, std::size_t room) {
    return body.copy(out, room, static_cast<std::size_t>(offset));
  });
}

void WebTransfer::SetBody(std::uint64_t size, Reader read) {
  mRead = std::move(read);
  mSize = size;
  mSent = 0;
  Set(CURLOPT_UPLOAD, 1L);
  Set(CURLOPT_READFUNCTION, &WebTransfer::Read);
  Set(CURLOPT_READDATA, this);
  Set(CURLOPT_SEEKFUNCTION, &WebTransfer::Seek);
  Set(CURLOPT_SEEKDATA, this);
  Set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(size));
}

// On a connection that was there before, libcurl sends a request once more when no answer comes. That one ends first: some servers have
// time for one at a time.
void WebTransfer::SendOnce() {
  curl_socket_t last = CURL_SOCKET_BAD;
  curl_easy_getinfo(mHandle, CURLINFO_ACTIVESOCKET, &last);
  if (last != CURL_SOCKET_BAD) ::shutdown(last, SHUT_RDWR);
  Set(CURLOPT_FRESH_CONNECT, 1L);
}

void WebTransfer::SetProgress(Progress progress) {
  mProgress = std::move(progress);
  Set(CURLOPT_NOPROGRESS, 0L);
  Set(CURLOPT_XFERINFOFUNCTION, &WebTransfer::Tell);
  Set(CURLOPT_XFERINFODATA, this);
}

// What a request begins with; its own options may change any of it.
void WebTransfer::Begin() {
  curl_slist_free_all(mHeaders);
  mHeaders = nullptr;
  mRead = nullptr;
  mReceive = mReceiveHeader = nullptr;
  mProgress = nullptr;
  mResult = mHandle ? CURLE_OK : CURLE_FAILED_INIT;
  if (!mHandle) return;
  curl_easy_reset(mHandle);  // connections, sessions and cookies stay
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_MAXREDIRS, 50L);                // libcurl follows them without end
  Set(CURLOPT_TCP_KEEPALIVE, 1L);             // else a peer that has gone is waited for without end
  Set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);  // a proxy's are not the server's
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
  std::uint64_t const size = mRead ? mSize : 0;
  Error const error = Run(url);
  // libcurl stops sending, and is content, when an answer comes before the end and closes the connection.
  return error == 0 && mStatus < 300 && mGone < size ? Error(kErrorTransferFailed) : error;
}

Error WebTransfer::Run(std::string const& url) {
  LockOrder::AssertMayWait();
  mBody.clear();
  mReplyHeaders.clear();
  mStatus = 0;
  if (!mHandle) return kErrorBadReply;
  Set(CURLOPT_URL, WithKnownHost(url).c_str());
  // Peers are always checked, whatever options said.
  Set(CURLOPT_SSL_VERIFYPEER, 1L);
  Set(CURLOPT_SSL_VERIFYHOST, 2L);
  Set(CURLOPT_SSL_CTX_FUNCTION, &WebTransfer::PrepareTls);
  Set(CURLOPT_SSL_CTX_DATA, this);
  UniversalPath const roots = OpenSSL::GetDefaultPemDirectory(ApplicationInfo::GetApplicationType(),
                                                              ApplicationInfo::GetVersionString())
                                  .MakeUniversalPath(unistring(QNCertificateStore::RootCACertName));
  curl_blob testRoots{sTestRoots.data(), sTestRoots.size(), CURL_BLOB_NOCOPY};
  if (!sTestRoots.empty())
    Set(CURLOPT_CAINFO_BLOB, &testRoots);
  else if (roots.Exists())  // else those of the system
    Set(CURLOPT_CAINFO, roots.StdioPath().c_str());
  Set(CURLOPT_CONNECT_TO, sDetour);

  // A transfer on a connection that is there already has no check: its thread then reads what the first one gave.
  SSLThreadStorage& thread = *GetSSLThreadStorage(Thread::CurrentThread());
  thread.SetCertificate({});
  thread.SetCertVerifyErrorCode(0);
  if (mResult == CURLE_OK) mResult = curl_easy_perform(mHandle);
  curl_easy_getinfo(mHandle, CURLINFO_RESPONSE_CODE, &mStatus);
  curl_off_t gone = 0;
  curl_easy_getinfo(mHandle, CURLINFO_SIZE_UPLOAD_T, &gone);
  mGone = static_cast<std::uint64_t>(gone);
  mLastResult = mResult;
  Error error = MapFromLibErrorToQNURLError(mResult);
  if (error == 0 && (mStatus == 304 || mStatus >= 400)) {
    error =
        ExtendedError(mStatus == 401 ? kErrorLoginRefused : kErrorTransferFailed, static_cast<int>(mStatus));
  }
  if (thread.GetCertificate().IsValid()) mPeer = thread.GetCertificate();
  thread.SetCertificate(mPeer);
  thread.SetHostAddress({});
  thread.SetQNCertVerifyCallBackInfo(nullptr);
  curl_easy_setopt(mHandle, CURLOPT_COOKIELIST,
                   "FLUSH");  // into the file that options named: Begin forgets it
  Begin();
  try {
    if (std::exception_ptr const thrown = std::exchange(mThrown, nullptr)) std::rethrow_exception(thrown);
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
  return error;
}

Error MapFromLibErrorToQNURLError(int result) {
  SSLThreadStorage const& thread = *GetSSLThreadStorage(Thread::CurrentThread());
  Certificate const& peer = thread.GetCertificate();
  Error error;
  switch (result) {
    case CURLE_OK:
      return error;
    case CURLE_UNSUPPORTED_PROTOCOL:
      error = kErrorUnknownProtocol;
      break;
    case CURLE_URL_MALFORMAT:
      error = kErrorBadURL;
      break;
    case CURLE_REMOTE_ACCESS_DENIED:
    case CURLE_FTP_ACCEPT_FAILED:
    case CURLE_OBSOLETE46:
    case CURLE_LOGIN_DENIED:
      error = kErrorLoginRefused;
      break;
    case CURLE_OPERATION_TIMEDOUT:
      error = kErrorTimeout;
      break;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_SSL_ENGINE_NOTFOUND:
    case CURLE_SSL_ENGINE_SETFAILED:
    case CURLE_SSL_CERTPROBLEM:
    case CURLE_SSL_CIPHER:
    case CURLE_SSL_ENGINE_INITFAILED:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_SSL_SHUTDOWN_FAILED:
      error = kErrorNoTLS;
      break;
    case CURLE_ABORTED_BY_CALLBACK:
      error = kErrorCancelled;
      break;
    case CURLE_PEER_FAILED_VERIFICATION:
      error = kErrorUntrusted;
      if (!peer.IsValid()) break;
      error = ErrorCertificate(peer.IsExpired()                                    ? kErrorCertificateExpired
                               : !peer.VerifyHostName(thread.GetHostAddress(true)) ? kErrorWrongHost
                               : peer.IsSelfSigned()                               ? kErrorSelfSigned
                               : thread.GetCertVerifyErrorCode() != 0
                                   ? static_cast<int>(thread.GetCertVerifyErrorCode())
                                   : kErrorUntrusted,
                               peer);
      break;
    default:
      error = kErrorTransferFailed;
      DebugPrint(56) << "MapFromLibErrorToQNURLError() unknown failure, error code = " << result;
  }
  DebugPrint(56) << "MapFromLibErrorToQNURLError() error " << result << " is mapped to " << error.GetCode();
  return error;
}

CURLcode WebTransfer::PrepareTls(CURL*, void* context, void* transfer) {
  SSL_CTX_set_cert_verify_callback(static_cast<SSL_CTX*>(context), &WebTransfer::CheckPeer, transfer);
  return CURLE_OK;
}

// An exception that went through libcurl would leave the handle in the midst of its request: no other could begin, and the connection
// would stay open for ever.
template <class Answer, class Work>
Answer WebTransfer::KeepFromLibcurl(Answer failure, Work const& work) {
  try {
    return work();
  } catch (abi::__forced_unwind&) {  // the thread is cancelled
    throw;
  } catch (...) {
    mThrown = std::current_exception();
    return failure;
  }
}

int WebTransfer::CheckPeer(X509_STORE_CTX* context, void* transfer) {
  auto& self = *static_cast<WebTransfer*>(transfer);
  return self.KeepFromLibcurl(0, [&] {
    // The handshake itself says whom it is with: after a redirect that is another host. An address isn't said there.
    auto* const connection =
        static_cast<SSL*>(X509_STORE_CTX_get_ex_data(context, SSL_get_ex_data_X509_STORE_CTX_idx()));
    char const* const name = SSL_get_servername(connection, TLSEXT_NAMETYPE_host_name);
    char const* url = "";
    curl_easy_getinfo(self.mHandle, CURLINFO_EFFECTIVE_URL, &url);
    SSLThreadStorage& thread = *GetSSLThreadStorage(Thread::CurrentThread());
    thread.SetHostAddress(unistring::FromUTF8(name ? name : GetHostOfURL(url)));
    thread.SetQNCertVerifyCallBackInfo(self.mCheckReceiver);
    return OpenSSL::CertVerifyCallback(context, nullptr);
  });
}

std::size_t WebTransfer::Receive(char* bytes, std::size_t, std::size_t count, void* transfer) {
  auto& self = *static_cast<WebTransfer*>(transfer);
  return self.KeepFromLibcurl(std::size_t{0}, [&]() -> std::size_t {
    if (self.mReceive) return self.mReceive({bytes, count}) ? count : 0;
    if (self.mBody.size() + count > kLongestReply) return 0;
    self.mBody.append(bytes, count);
    return count;
  });
}

std::size_t WebTransfer::ReceiveHeader(char* bytes, std::size_t, std::size_t count, void* transfer) {
  auto& self = *static_cast<WebTransfer*>(transfer);
  return self.KeepFromLibcurl(std::size_t{0}, [&]() -> std::size_t {
    if (self.mReplyHeaders.size() + count > kLongestHead) return 0;  // a server may never stop
    self.mReplyHeaders.append(bytes, count);
    curl_easy_getinfo(self.mHandle, CURLINFO_RESPONSE_CODE, &self.mStatus);  // receivers want to know it
    return !self.mReceiveHeader || self.mReceiveHeader({bytes, count}) ? count : 0;
  });
}

std::size_t WebTransfer::Read(char* bytes, std::size_t size, std::size_t count, void* transfer) {
  auto& self = *static_cast<WebTransfer*>(transfer);
  std::size_t const read = self.KeepFromLibcurl(std::size_t{CURL_READFUNC_ABORT},
                                                [&] { return self.mRead(self.mSent, bytes, size * count); });
  if (read != CURL_READFUNC_ABORT) self.mSent += read;
  return read;
}

int WebTransfer::Tell(void* transfer, curl_off_t toReceive, curl_off_t received, curl_off_t toSend,
                      curl_off_t sent) {
  auto& self = *static_cast<WebTransfer*>(transfer);
  return self.KeepFromLibcurl(1, [&] {
    return self.mProgress(static_cast<double>(toReceive), static_cast<double>(received),
                          static_cast<double>(toSend), static_cast<double>(sent));
  });
}

int WebTransfer::Seek(void* transfer, curl_off_t offset, int origin) {
  if (origin != SEEK_SET) return CURL_SEEKFUNC_CANTSEEK;
  static_cast<WebTransfer*>(transfer)->mSent = static_cast<std::uint64_t>(offset);
  return CURL_SEEKFUNC_OK;
}

std::vector<HTTPHeader> WebTransfer::GetReplyHeaders() const {
  std::vector<HTTPHeader> headers;
  std::istringstream lines(mReplyHeaders);
  for (std::string line; std::getline(lines, line);) {
    if (line.ends_with('\r')) line.pop_back();
    if (!line.empty()) headers.emplace_back().SetFromString(line);
  }
  return headers;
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
