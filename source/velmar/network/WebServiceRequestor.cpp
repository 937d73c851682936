#include "WebServiceRequestor.h"

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <sstream>

#include "OpenSSL.h"
#include "QNURLConnection.h"
#include "network/WebTransfer.h"
#include "support/Debug.h"
#include "support/Directory.h"
#include "support/File.h"

namespace Velmar {

namespace {

std::atomic<std::uint32_t> sRequests = 0;

auto KeepIn(std::string& reply) {
  return [&](std::string_view piece) {
    return reply.size() + piece.size() <= WebTransfer::kLongestReply && !reply.append(piece).empty();
  };
}

}  // namespace

char const* const WebServiceRequestor::sRequestMethodStrings[] = {"UNKNOWN", "GET",    "PUT",
                                                                  "POST",    "DELETE", "PATCH"};

struct WebServiceRequestor::Conversation {
  WebTransfer web;
  std::string proxy;  // as it was set when this began
  std::uint32_t proxyPort;
  std::string cookies = {};
};

struct WebServiceRequestor::Request {
  char const* operation;
  RequestMethod method;
  std::string const& path;
  std::uint32_t connectTimeout, timeout;
  Progress progress;
  bool isFile = false;
};

WebServiceRequestor::WebServiceRequestor() = default;
WebServiceRequestor::~WebServiceRequestor() = default;

WebServiceRequestor::WebServiceRequestor(WebServiceRequestor const& other) : QNCertVerifyCallBackInfo(other) {
  *this = other;
}

WebServiceRequestor& WebServiceRequestor::operator=(WebServiceRequestor const& other) {
  if (this == &other) return *this;
  mHostName = other.mHostName;
  mPort = other.mPort;
  mProxyHostName = other.mProxyHostName;
  mProxyPort = other.mProxyPort;
  mUsesSSL = other.mUsesSSL;
  mVerifiesPeer = other.mVerifiesPeer;
  mBlocksDefaultCertificate = other.mBlocksDefaultCertificate;
  mPeerCert = other.mPeerCert;
  mConversation = nullptr;
  return *this;
}

void WebServiceRequestor::SetHost(std::string const& host, std::uint32_t port) {
  mHostName = host;
  if (port != 0) mPort = port;
}

void WebServiceRequestor::SetProxy(std::string const& host, std::uint32_t port) {
  mProxyHostName = host;
  if (port != 0) mProxyPort = port;
}

void WebServiceRequestor::SetSSL(bool useSSL, bool verifyPeer, bool blockDefaultCertificate) {
  mUsesSSL = useSSL;
  mVerifiesPeer = verifyPeer;
  mBlocksDefaultCertificate = blockDefaultCertificate;
}

WebServiceRequestor::Conversation* WebServiceRequestor::Begin() {
  if (!mConversation) mConversation.reset(new Conversation{{}, mProxyHostName, mProxyPort});
  if (mConversation->web.GetHandle()) return mConversation.get();
  DebugPrint(2) << "WebServiceRequestor::InitializeCurlHandle() curl_easy_init failed.";
  mConversation = nullptr;
  return nullptr;
}

// The request's body and the receiver of its reply are set already.
Error WebServiceRequestor::Send(Request const& request, Headers const& headers, Headers& replyHeaders) {
  WebTransfer& web = mConversation->web;
  web.SetCheckReceiver(this);
  web.Set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
  web.Set(CURLOPT_SSL_CIPHER_LIST, OpenSSL::kDefaultClientCiphers);
  web.Set(CURLOPT_COOKIELIST, "");  // from now on cookies are kept
  if (!mConversation->cookies.empty()) web.Set(CURLOPT_COOKIE, mConversation->cookies.c_str());
  if (!mConversation->proxy.empty()) {
    web.Set(CURLOPT_PROXY, mConversation->proxy.c_str());
    web.Set(CURLOPT_PROXYPORT, long{mConversation->proxyPort});
  } else if (mHostName == kLoopbackAddr || mHostName == kLocalHost) {
    web.Set(CURLOPT_PROXY, "");  // what stays on this machine goes to none that the environment names
  }
  if (request.connectTimeout != kNoTimeout) web.Set(CURLOPT_CONNECTTIMEOUT, long{request.connectTimeout});
  if (request.timeout != kNoTimeout) web.Set(CURLOPT_TIMEOUT, long{request.timeout});
  if (request.isFile && request.timeout == kNoTimeout) {
    web.Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    web.Set(CURLOPT_LOW_SPEED_TIME, WebTransfer::sLongestSilence);
  }
  if (request.progress) web.SetProgress(request.progress);
  if (request.method == kPost || request.method == kPatch) web.SendOnce();
  for (HTTPHeader const& header : headers) web.AddHeader(header.GetName(), header.GetValue());

  bool const isIPv6 = mHostName.find(':') != mHostName.npos && !mHostName.starts_with('[');
  std::string url = (mUsesSSL ? "https://" : "http://") + (isIPv6 ? '[' + mHostName + ']' : mHostName);
  if (mPort != 0) url += ':' + std::to_string(mPort);
  url += request.path;
  std::uint32_t const id = ++sRequests;
  // Queries may hold secrets.
  DebugPrint(56) << "WebServiceRequestor::" << request.operation << "() request ID = " << id << " "
                 << sRequestMethodStrings[request.method] << " " << url.substr(0, url.find('?'));
  Error const error =
      web.Perform(request.method == kUnknown ? "GET" : sRequestMethodStrings[request.method], url);
  ExtendedError const* const detail = ExtendedError::GetPtr(error);
  DebugPrint(56) << "WebServiceRequestor::" << request.operation << "() request ID = " << id
                 << ", httpStatusCode=" << web.GetStatus() << ", curl=" << curl_easy_strerror(web.GetResult())
                 << "(" << web.GetResult() << ") retval=" << error.GetCode()
                 << ", extended error = " << (detail ? detail->GetValue() : 0);

  if (Headers arrived = web.GetReplyHeaders(); !arrived.empty()) replyHeaders = std::move(arrived);
  return error;
}

Error WebServiceRequestor::SendRequest(RequestMethod method, std::string const& path, Headers const& headers,
                                       void const* body, std::size_t bodyLength, Headers& replyHeaders,
                                       std::string& replyBody, std::uint32_t connectTimeout,
                                       Progress progress, std::uint32_t timeout) {
  if (!Begin()) return kErrorBadReply;
  WebTransfer& web = mConversation->web;
  if (method > kPatch) method = kUnknown;
  if (method == kPut) web.SetBody({static_cast<char const*>(body), bodyLength});
  if (method > kPut) {  // a form, where the headers say nothing else
    web.Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(bodyLength));
    web.Set(CURLOPT_POSTFIELDS, body ? static_cast<char const*>(body) : "");
  }
  web.SetReceiver(KeepIn(replyBody));
  return Send({"SendRequest", method, path, connectTimeout, timeout, std::move(progress)}, headers,
              replyHeaders);
}

Error WebServiceRequestor::SendFile(RequestMethod method, std::string const& path, Headers const& headers,
                                    UniversalPath const& file, std::int64_t start, std::int64_t end,
                                    bool openShared, Headers& replyHeaders, std::string& replyBody,
                                    FileProgress progress, void* context, std::uint32_t connectTimeout,
                                    std::uint32_t timeout) {
  if (!Begin()) return kErrorBadReply;
  File source(file);
  Error failure = source.Open(openShared ? File::kPermissionProbe : File::kPermissionRead);
  if (failure != 0) return failure;
  auto const size = static_cast<std::uint64_t>(std::max<std::int64_t>(end - start, 0));
  WebTransfer& web = mConversation->web;
  web.SetBody(size, [&](std::uint64_t offset, char* out, std::size_t room) -> std::size_t {
    auto const wanted = static_cast<std::uint32_t>(std::min<std::uint64_t>(room, size - offset));
    std::uint32_t count = 0;
    if (wanted == 0) return 0;
    failure = source.Read(out, wanted, start + static_cast<std::int64_t>(offset), count);
    return failure == 0 ? count : std::size_t{CURL_READFUNC_ABORT};
  });
  if (start != 0) web.SendOnce();  // the server adds it to the pieces that it has
  if (method == kPost) {
    web.Set(CURLOPT_UPLOAD, 0L);
    web.Set(CURLOPT_POST, 1L);
    web.Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(size));
  }
  web.SetReceiver(KeepIn(replyBody));
  Request request{"SendFile", method == kPost ? kPost : kPut, path, connectTimeout, timeout, {}, true};
  if (progress) {
    request.progress = [=](double, double, double, double sent) {
      return progress(static_cast<std::int64_t>(sent), context) ? 0 : 1;
    };
  }
  Error const error = Send(request, headers, replyHeaders);
  return failure != 0 ? failure : error;  // to libcurl it looks as if somebody had cancelled
}

Error WebServiceRequestor::GetFile(std::string const& path, Headers const& headers,
                                   UniversalPath const& destination, Headers& replyHeaders,
                                   FileProgress progress, void* context, std::uint32_t connectTimeout,
                                   std::uint32_t timeout) {
  if (!Begin()) return kErrorBadReply;
  if (destination.Exists()) return kErrorExistsAlready;
  Error error = Directory(destination).CreateIfNotExists();
  File made(destination);
  if (error == 0) error = made.Create();
  if (error == 0) error = made.Open(File::kPermissionWrite);
  if (error != 0) return error;
  mConversation->web.SetReceiver([&](std::string_view piece) {
    std::uint32_t count = 0;
    return made.Write(piece.data(), static_cast<std::uint32_t>(piece.size()), count) == 0;
  });
  Request request{"GetFile", kGet, path, connectTimeout, timeout, {}, true};
  if (progress) {
    request.progress = [=](double, double got, double, double) {
      return progress(static_cast<std::int64_t>(got), context) ? 0 : 1;
    };
  }
  error = Send(request, headers, replyHeaders);
  // What leads elsewhere isn't the file.
  if (long const status = mConversation->web.GetStatus(); error == 0 && status >= 300)
    error = ExtendedError(kErrorTransferFailed, static_cast<int>(status));
  if (error == 0) error = made.Flush(true);  // whoever has fetched it may delete it there
  error.Set(made.Close());
  return error;
}

Error WebServiceRequestor::SetCookie(std::string const& cookies) {
  if (!Begin()) return kErrorBadReply;
  if (cookies.find_first_of("\r\n") != cookies.npos) return kErrorTransferFailed;  // it could add headers
  mConversation->cookies = cookies;
  return 0;
}

Error WebServiceRequestor::GetCookie(std::string const& name, std::string& value) {
  value.clear();
  if (!mConversation) return kErrorTransferFailed;
  curl_slist* cookies = nullptr;
  Error const error = MapFromLibErrorToQNURLError(
      curl_easy_getinfo(mConversation->web.GetHandle(), CURLINFO_COOKIELIST, &cookies));
  for (curl_slist const* one = cookies; one && value.empty(); one = one->next) {
    std::istringstream line(one->data);
    std::string unused, known, text;
    // Domain, subdomains, path, secure and expiry stand before them.
    if (line >> unused >> unused >> unused >> unused >> unused >> known >> text &&
        strcasecmp(known.c_str(), name.c_str()) == 0)
      value = text;
  }
  curl_slist_free_all(cookies);
  if (error != 0) return error;
  return value.empty() ? kErrorTransferFailed : 0;
}

std::string WebServiceRequestor::URLEncode(std::string const& text) {
  char* const made =
      Begin() ? curl_easy_escape(mConversation->web.GetHandle(), text.data(), static_cast<int>(text.size()))
              : nullptr;
  std::string const encoded = made ? made : "";
  curl_free(made);
  return encoded;
}

std::string WebServiceRequestor::URLDecode(std::string const& text) {
  int size = 0;
  char* const made = Begin() ? curl_easy_unescape(mConversation->web.GetHandle(), text.data(),
                                                  static_cast<int>(text.size()), &size)
                             : nullptr;
  std::string const decoded(made ? made : "", static_cast<std::size_t>(made ? size : 0));
  curl_free(made);
  return decoded;
}

}  // namespace Velmar
