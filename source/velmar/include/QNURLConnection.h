#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "QNURLRequest.h"
#include "support/Error.h"

namespace Velmar {

class QNURLConnection;
class QNURLProtocol;
class Task;

// Who receives what a connection fetches. All of it is called on the thread that started it, before that call returns.
class VELMAR_EXPORT IQNURLConnectionDelegate {
public:
  virtual void ConnectionReset() {}  // before it begins
  virtual void ConnectionDidReceiveData(QNURLConnection*, void* /*data*/, std::size_t /*size*/) {}
  virtual void ConnectionDidReceiveResponse(QNURLConnection*, void* /*line*/, std::size_t /*size*/) {}
  virtual void ConnectionDidFinishLoading(QNURLConnection*) {}
  virtual void ConnectionDidFail(QNURLConnection*, Error const*) {}
  virtual void ConnectionReceiveDataProgress(QNURLConnection*, double /*received*/, double /*total*/) {}
  virtual ~IQNURLConnectionDelegate() = default;
};

class VELMAR_EXPORT IQNURLProtocolClient {
public:
  virtual void ProtocolDidReceiveData(QNURLProtocol*, void* data, std::size_t size) = 0;
  virtual void ProtocolDidReceiveResponse(QNURLProtocol*, void* line, std::size_t size) = 0;
  virtual void ProtocolDidFinishLoading(QNURLProtocol*) = 0;
  virtual void ProtocolDidFail(QNURLProtocol*, Error const* error) = 0;
  virtual void ProtocolReceiveDataProgress(QNURLProtocol*, double received, double total) = 0;
  virtual ~IQNURLProtocolClient() = default;
};

// Runs one request for its receiver, and shows its progress as a Task, by which the user stops it. Receivers for texts and for
// containers are there: TextDataReceiver and DBBinaryDataReceiver.
class VELMAR_EXPORT QNURLConnection : public IQNURLProtocolClient {
public:
  QNURLConnection(QNURLRequest* request, IQNURLConnectionDelegate* delegate);  // both stay the caller's
  QNURLConnection(QNURLConnection const&) = delete;
  QNURLConnection& operator=(QNURLConnection const&) = delete;
  ~QNURLConnection() override;

  // 0 when something was received, 10 for an empty answer, 1 when it was stopped. Servers must prove who they are, whatever
  // is said here.
  static Error SendSynchronousRequest(QNURLRequest* request, IQNURLConnectionDelegate* delegate,
                                      bool verifyPeer);
  void CancelByClient() { Cancel(); }

  void ProtocolDidReceiveData(QNURLProtocol*, void* data, std::size_t size) override;
  void ProtocolDidReceiveResponse(QNURLProtocol*, void* line, std::size_t size) override;
  void ProtocolDidFinishLoading(QNURLProtocol*) override;
  void ProtocolDidFail(QNURLProtocol*, Error const* error) override;
  void ProtocolReceiveDataProgress(QNURLProtocol*, double received, double total) override;

protected:
  void StartLoading(bool synchronous, bool verifyPeer);  // once; nothing is fetched when not synchronous
  void Cancel();

private:
  QNURLRequest* mRequest;
  std::unique_ptr<QNURLProtocol> mProtocol;
  IQNURLConnectionDelegate* mDelegate;
  bool mHasReceived = false;
  Error mError;
  std::unique_ptr<Task> mTask;
  std::int64_t mTotal = 0;  // that the task shows
};

// The engine's error for a result of libcurl's. That of a certificate has the certificate with it, while the thread's
// SSLThreadStorage still knows peer and host.
VELMAR_EXPORT Error MapFromLibErrorToQNURLError(int libcurlCode);

}  // namespace Velmar
