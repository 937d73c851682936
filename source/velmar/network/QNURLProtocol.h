#pragma once

#include "QNCertVerifyCallBackInfo.h"
#include "QNURLConnection.h"
#include "network/WebTransfer.h"

namespace Velmar {

// How a request is run. Tells its client of what arrives, and how it ended.
class QNURLProtocol {
public:
  QNURLProtocol(QNURLRequest* request, IQNURLProtocolClient* client) noexcept
      : mRequest(request), mClient(client) {}
  virtual void StartLoading(bool synchronous, bool verifyPeer) = 0;
  virtual void Cancel() = 0;
  virtual ~QNURLProtocol() = default;

protected:
  QNURLRequest* mRequest;
  IQNURLProtocolClient* mClient;
};

// All protocols that libcurl speaks. The system's proxies are tried one after the other, until something is received.
class QNURLProtocol_http : public QNURLProtocol, public QNCertVerifyCallBackInfo {
public:
  using QNURLProtocol::QNURLProtocol;
  void StartLoading(bool synchronous, bool verifyPeer) override;
  void Cancel() override { mIsCancelled = true; }
  void SetCertVerifyError(int) override {}
  void SetPeerCert(Certificate const&) override {}

private:
  Error Transfer();
  void Prepare();

  WebTransfer mWeb;
  bool mIsCancelled = false, mHasReceived = false;
};

}  // namespace Velmar
