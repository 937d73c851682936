#include "network/QNURLProtocol.h"

#include "OpenSSL.h"
#include "network/TransferOptions.h"
#include "support/URLProxyResolver.h"

namespace Velmar {

void QNURLProtocol_http::StartLoading(bool synchronous, bool) {
  if (!synchronous) return;
  mIsCancelled = mHasReceived = false;
  Error error = QNURLRequest::TransferOptions::CheckUpload(*mRequest);
  if (error == 0) error = Transfer();
  mRequest->FinalizeCURLOptions();
  if (!mWeb.GetHandle())
    error = kErrorTransferFailed;
  else if (mIsCancelled && mWeb.GetResult() != CURLE_OK)
    error = kErrorCancelled;
  else
    error = mRequest->AddedExtendedErrorIfNeeded(error);
  if (!mClient) return;
  if (error != 0)
    mClient->ProtocolDidFail(this, &error);
  else
    mClient->ProtocolDidFinishLoading(this);
}

Error QNURLProtocol_http::Transfer() {
  std::string const url = mRequest->GetURLOfTransfer().c_str();
  std::vector<URLProxyResolver::Proxy> proxies;
  if (!mRequest->HasProxy()) proxies = URLProxyResolver::ResolveToList(url);
  Error error;
  std::size_t tried = 0;
  do {
    Prepare();
    if (tried < proxies.size()) {
      URLProxyResolver::Proxy const& proxy = proxies[tried];
      mWeb.Set(CURLOPT_PROXY, proxy.host.c_str());
      if (proxy.port != 0) mWeb.Set(CURLOPT_PROXYPORT, long{proxy.port});
      if (!proxy.user.empty()) {
        mWeb.Set(CURLOPT_PROXYUSERNAME, proxy.user.c_str());
        mWeb.Set(CURLOPT_PROXYPASSWORD, proxy.password.c_str());
      }
    }
    error = mWeb.Run(url);
  } while (mWeb.GetResult() != CURLE_OK && !mIsCancelled && !mHasReceived && ++tried < proxies.size());
  return error;
}

// What a request begins with; its options may change all of it.
void QNURLProtocol_http::Prepare() {
  mWeb.SetCheckReceiver(this);
  if (mRequest->HasPOSTData()) mWeb.Set(CURLOPT_POSTFIELDS, mRequest->GetPOSTAsCStr());
  mWeb.Set(CURLOPT_USERAGENT, "Quenlar/18.0");
  mWeb.Set(CURLOPT_SSL_CIPHER_LIST, OpenSSL::kDefaultExtServersCiphers);
  mWeb.Set(CURLOPT_ACCEPT_ENCODING, "");
  if (mRequest->GetTimeOut() > 0) mWeb.Set(CURLOPT_CONNECTTIMEOUT, long{mRequest->GetTimeOut()});
  mWeb.SetReceiver([this](std::string_view bytes) {
    mHasReceived = true;
    if (!mIsCancelled && mClient)
      mClient->ProtocolDidReceiveData(this, const_cast<char*>(bytes.data()), bytes.size());
    return !mIsCancelled;
  });
  mWeb.SetHeaderReceiver([this](std::string_view line) {
    if (mIsCancelled) return false;
    mHasReceived = true;
    mRequest->AppendHeaderDataIfNeeded(line.data(), 1, line.size());
    if (mClient) mClient->ProtocolDidReceiveResponse(this, const_cast<char*>(line.data()), line.size());
    return true;
  });
  if (mClient) {
    mWeb.SetProgress([this](double total, double received, double, double) {
      if (mIsCancelled) return 1;
      mClient->ProtocolReceiveDataProgress(this, received, total);
      return 0;
    });
  }
  mRequest->ApplyCURLOptions(mWeb.GetHandle());
}

}  // namespace Velmar
