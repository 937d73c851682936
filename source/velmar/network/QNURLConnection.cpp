#include "QNURLConnection.h"

#include <new>

#include "network/QNURLProtocol.h"
#include "support/Task.h"

namespace Velmar {

QNURLConnection::QNURLConnection(QNURLRequest* request, IQNURLConnectionDelegate* delegate)
    : mRequest(request), mDelegate(delegate) {}

QNURLConnection::~QNURLConnection() = default;

Error QNURLConnection::SendSynchronousRequest(QNURLRequest* request, IQNURLConnectionDelegate* delegate,
                                              bool verifyPeer) {
  if (delegate) delegate->ConnectionReset();
  QNURLConnection connection(request, delegate);
  connection.StartLoading(true, verifyPeer);
  return connection.mError;
}

void QNURLConnection::StartLoading(bool synchronous, bool verifyPeer) {
  if (mProtocol) return;
  mProtocol = std::make_unique<QNURLProtocol_http>(mRequest, this);
  mProtocol->StartLoading(synchronous, verifyPeer);
}

void QNURLConnection::Cancel() {
  if (mProtocol) mProtocol->Cancel();
}

void QNURLConnection::ProtocolDidReceiveData(QNURLProtocol*, void* data, std::size_t size) {
  try {
    if (mDelegate) mDelegate->ConnectionDidReceiveData(this, data, size);
    mHasReceived = true;
  } catch (std::bad_alloc const&) {
    mError = kErrorOutOfMemory;
    Cancel();
  }
}

void QNURLConnection::ProtocolDidReceiveResponse(QNURLProtocol*, void* line, std::size_t size) {
  if (mDelegate) mDelegate->ConnectionDidReceiveResponse(this, line, size);
}

void QNURLConnection::ProtocolDidFinishLoading(QNURLProtocol*) {
  mError = mHasReceived ? Error() : Error(kErrorMissing);
  if (mTask) mTask->End();
  try {
    if (mDelegate) mDelegate->ConnectionDidFinishLoading(this);
  } catch (std::bad_alloc const&) {
    mError = kErrorOutOfMemory;
  }
}

void QNURLConnection::ProtocolDidFail(QNURLProtocol*, Error const* error) {
  mError.Set(*error);  // without room for its data it was cancelled
  if (mTask) mTask->End();
  if (mDelegate) mDelegate->ConnectionDidFail(this, &mError);
}

void QNURLConnection::ProtocolReceiveDataProgress(QNURLProtocol*, double received, double total) {
  if (!mTask) {
    mTask = std::make_unique<Task>(10, Task::kCancellable, 0, 0);
    mTask->Begin();
  }
  if (auto const expected = static_cast<std::int64_t>(total); expected != mTotal)
    mTask->Reset(mTotal = expected);
  if (!mTask->Continue(static_cast<std::int64_t>(received))) Cancel();
  if (mDelegate) mDelegate->ConnectionReceiveDataProgress(this, received, total);
}

}  // namespace Velmar
