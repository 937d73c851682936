#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "HTTPHeader.h"
#include "QNCertVerifyCallBackInfo.h"
#include "support/Certificate.h"
#include "support/Error.h"
#include "support/Path.h"

namespace Velmar {

// Asks one web server, in a conversation that keeps connection and cookies. The first request begins it. For one thread at
// a time; a copy has the same settings and a conversation of its own. The server must prove who it is, always. Posts and
// patches have a new connection, and are sent once; after an error the server may have them all the same.
//
// Errors are 1627 with 401 as its detail, and 1631 with the HTTP status for 304 and everything else from 400 on (from 300 on
// for GetFile); 1 when the progress function stopped it; and those of the transfer. Reply and headers are what arrived until
// then.
class VELMAR_EXPORT WebServiceRequestor : public QNCertVerifyCallBackInfo {
public:
  enum RequestMethod : std::uint32_t { kUnknown = 0, kGet = 1, kPut = 2, kPost = 3, kDelete = 4, kPatch = 5 };
  static char const* const sRequestMethodStrings[6];
  // The others are seconds. Without a limit files take as long as they need, but end when nothing moves for ten minutes.
  static constexpr std::uint32_t kNoTimeout = 0xFFFFFFFF;

  // Bytes to get, got, to send and sent; any answer but 0 stops the request.
  using Progress = std::function<int(double, double, double, double)>;
  // Bytes sent or got in this request; false stops it.
  using FileProgress = bool (*)(std::int64_t bytes, void* context);
  using Headers = std::vector<HTTPHeader>;

  WebServiceRequestor();
  WebServiceRequestor(WebServiceRequestor const& other);
  WebServiceRequestor& operator=(WebServiceRequestor const& other);
  ~WebServiceRequestor() override;
  void SetCertVerifyError(int) override {}
  void SetPeerCert(Certificate const& certificate) override { mPeerCert = certificate; }
  bool BlockQNDefaultCertificate() const override { return mBlocksDefaultCertificate; }

  // Port 0 leaves the one that was set; without any it is the usual one.
  void SetHost(std::string const& host, std::uint32_t port);
  void SetHost(unistring const& host, std::uint32_t port) { SetHost(host.ToUTF8(), port); }
  // Counts for conversations that begin later. An empty name is none.
  void SetProxy(std::string const& host, std::uint32_t port);
  void SetProxy(unistring const& host, std::uint32_t port) { SetProxy(host.ToUTF8(), port); }
  void SetSSL(bool useSSL, bool verifyPeer, bool blockDefaultCertificate);  // peers are verified in any case
  std::string GetHostName() const { return mHostName; }
  std::string GetProxyHostName() const { return mProxyHostName; }
  std::uint32_t GetPort() const noexcept { return mPort; }
  std::uint32_t GetProxyPort() const noexcept { return mProxyPort; }
  bool GetSSL() const noexcept { return mUsesSSL; }
  Certificate const& GetPeerCert() const noexcept { return mPeerCert; }

  // A path is what stands behind host and port, encoded. The reply is put behind what its text holds.
  Error SendRequest(RequestMethod method, std::string const& path, Headers const& headers, void const* body,
                    std::size_t bodyLength, Headers& replyHeaders, std::string& replyBody,
                    std::uint32_t connectTimeout, Progress progress, std::uint32_t timeout);
  Error SendRequest(RequestMethod method, std::string const& path, Headers& replyHeaders,
                    std::string& replyBody, std::uint32_t connectTimeout, Progress progress,
                    std::uint32_t timeout) {
    return SendRequest(method, path, {}, nullptr, 0, replyHeaders, replyBody, connectTimeout,
                       std::move(progress), timeout);
  }
  // Sends a file's bytes from `start` up to `end`, with POST or else PUT. A file that is in use elsewhere needs openShared.
  Error SendFile(RequestMethod method, std::string const& path, Headers const& headers,
                 UniversalPath const& file, std::int64_t start, std::int64_t end, bool openShared,
                 Headers& replyHeaders, std::string& replyBody, FileProgress progress, void* context,
                 std::uint32_t connectTimeout, std::uint32_t timeout);
  // Makes a new file of the reply, and its folder. It stays after an error, with what arrived.
  Error GetFile(std::string const& path, Headers const& headers, UniversalPath const& destination,
                Headers& replyHeaders, FileProgress progress, void* context, std::uint32_t connectTimeout,
                std::uint32_t timeout);

  Error SetCookie(std::string const& cookies);  // "a=b; c=d", sent beside those that the server has set
  Error GetCookie(std::string const& name, std::string& value);  // 1631 without one, or when it is empty
  std::string URLEncode(std::string const& text);
  std::string URLDecode(std::string const& text);

private:
  struct Conversation;
  struct Request;
  Conversation* Begin();
  Error Send(Request const& request, Headers const& headers, Headers& replyHeaders);

  std::string mHostName;
  std::uint32_t mPort = 0;
  std::string mProxyHostName;
  std::uint32_t mProxyPort = 0;
  bool mUsesSSL = false;
  bool mVerifiesPeer = false;
  bool mBlocksDefaultCertificate = false;
  Certificate mPeerCert;
  std::unique_ptr<Conversation> mConversation;
};

}  // namespace Velmar
