#pragma once

#include <curl/curl.h>

#include <exception>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "HTTPHeader.h"
#include "support/Certificate.h"
#include "support/Error.h"

struct x509_store_ctx_st;

namespace Velmar {

class QNCertVerifyCallBackInfo;

// What the engine sends to web servers and gets from them goes through here: whoever speaks HTTP owns one of these, sets
// the options of libcurl that his request needs, and calls Perform. Here alone libcurl is set up, peers are checked, and
// its results become errors. Requests to one server share its connection, sessions and cookies. For one thread at a time.
class WebTransfer {
public:
  // Replies that are kept in memory end there: a server may never stop. Files have no such end.
  static constexpr std::size_t kLongestReply = 256 << 20;
  // Seconds in which nothing moves of a file that has no other limit. Tests have less patience.
  static inline long sLongestSilence = 600;

  WebTransfer();
  ~WebTransfer();
  WebTransfer(WebTransfer const&) = delete;
  WebTransfer& operator=(WebTransfer const&) = delete;

  // Options of one request; the next begins without them. The first that libcurl refuses fails the request.
  template <class T>
  void Set(CURLoption option, T value) {
    if (mResult == CURLE_OK) mResult = curl_easy_setopt(mHandle, option, value);
  }
  // A line with CR, LF or NUL in it is refused: it could add headers.
  void AddHeader(std::string_view name, std::string_view value);
  void SetBody(std::string_view body);  // not copied
  // Asks for the body piece by piece: as many bytes from an offset on as there is room for, or CURL_READFUNC_ABORT. Goes
  // back where a connection turns out to have gone, or a proxy asks for a password.
  using Reader = std::function<std::size_t(std::uint64_t offset, char* out, std::size_t room)>;
  void SetBody(std::uint64_t size, Reader read);
  // For what a server adds to the rest. Without an answer it may have arrived all the same.
  void SendOnce();
  // Takes the reply's body as it comes and returns false to stop. Without one it is kept, for GetBody.
  void SetReceiver(std::function<bool(std::string_view)> receive) { mReceive = std::move(receive); }
  // The same for the lines of heads, which GetHeader and GetReplyHeaders know in any case.
  void SetHeaderReceiver(std::function<bool(std::string_view)> receive) {
    mReceiveHeader = std::move(receive);
  }
  // Hears now and then how far both ways are, and returns another number than 0 to stop.
  using Progress = std::function<int(double toReceive, double received, double toSend, double sent)>;
  void SetProgress(Progress progress);
  // Hears of every check of a peer, in all requests from now on.
  void SetCheckReceiver(QNCertVerifyCallBackInfo* info) noexcept { mCheckReceiver = info; }

  // Success is an answer below 400 other than 304, to all of the body. 401 gives 1627, the others 1631, with the status as its detail. What
  // one of the functions above throws ends the request, and comes out of here.
  Error Perform(std::string_view verb, std::string const& url);
  // The same where options tell all of the request, its verb and headers too; they may come from users.
  CURL* GetHandle() const noexcept { return mHandle; }
  Error Run(std::string const& url);

  long GetStatus() const noexcept { return mStatus; }
  CURLcode GetResult() const noexcept { return mLastResult; }  // of libcurl
  std::string const& GetBody() const noexcept { return mBody; }
  std::string GetHeader(std::string_view name) const;  // of the last reply, in any letter case
  // All lines as they came, of several replies too; that with the status has neither name nor value.
  std::vector<HTTPHeader> GetReplyHeaders() const;
  Certificate const& GetPeer() const noexcept { return mPeer; }

  // For tests. Only these roots (PEM) are trusted, and what goes to any server arrives at this port, so that a test can be
  // every host of the cloud: names stay, in certificates too. Without a port servers are where they say; without roots
  // all is as usual again.
  static void TestWith(std::string const& roots, int port = 0);

private:
  static int CheckPeer(::x509_store_ctx_st* context, void* transfer);
  static CURLcode PrepareTls(CURL*, void* context, void* transfer);
  static std::size_t Receive(char* bytes, std::size_t, std::size_t count, void* transfer);
  static std::size_t ReceiveHeader(char* bytes, std::size_t, std::size_t count, void* transfer);
  static std::size_t Read(char* bytes, std::size_t size, std::size_t count, void* transfer);
  static int Seek(void* transfer, curl_off_t offset, int origin);
  static int Tell(void* transfer, curl_off_t toReceive, curl_off_t received, curl_off_t toSend,
                  curl_off_t sent);
  template <class Answer, class Work>
  Answer KeepFromLibcurl(Answer failure, Work const& work);
  void Begin();

  CURL* mHandle;
  curl_slist* mHeaders = nullptr;
  CURLcode mResult = CURLE_OK, mLastResult = CURLE_OK;
  std::exception_ptr mThrown;
  Certificate mPeer;  // the check runs once for each connection
  QNCertVerifyCallBackInfo* mCheckReceiver = nullptr;
  Reader mRead;
  std::uint64_t mSize = 0, mSent = 0;  // of the body
  std::uint64_t mGone = 0;             // of the last one, as far as the connection took it
  std::function<bool(std::string_view)> mReceive, mReceiveHeader;
  Progress mProgress;
  std::string mBody, mReplyHeaders;
  long mStatus = 0;
};

}  // namespace Velmar
