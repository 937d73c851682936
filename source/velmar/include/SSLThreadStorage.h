#pragma once

#include "QNCertVerifyCallBackInfo.h"
#include "support/Certificate.h"
#include "support/Thread.h"
#include "support/Unistring.h"

namespace Velmar {

// What the check of a peer needs to know on its thread, and what it found. Whoever makes a connection sets the host and
// the receiver before and takes both away behind it; certificate and code stay for him to read.
class VELMAR_EXPORT SSLThreadStorage : public Thread::Storage {
public:
  int GetLastErrorCode() const noexcept { return mLastErrorCode; }
  void SetLastErrorCode(int code) noexcept { mLastErrorCode = code; }

  // As "name:port", "address:port" or "[::1]:port". Without its port it also has no brackets.
  unistring GetHostAddress(bool stripPort) const;
  void SetHostAddress(unistring const& host) { mHostAddress = host; }

  QNCertVerifyCallBackInfo* GetQNCertVerifyCallBackInfo() const noexcept { return mInfo; }
  void SetQNCertVerifyCallBackInfo(QNCertVerifyCallBackInfo* info) noexcept { mInfo = info; }

  Certificate const& GetCertificate() const noexcept {
    return mCertificate;
  }  // its issuers as the peer sent them
  void SetCertificate(Certificate const& certificate) { mCertificate = certificate; }
  unsigned GetCertVerifyErrorCode() const noexcept { return mVerifyErrorCode; }
  void SetCertVerifyErrorCode(unsigned code) noexcept { mVerifyErrorCode = code; }

  bool GetAllowNonSSL() const noexcept { return mAllowsNonSSL; }
  void SetAllowNonSSL(bool allow) noexcept { mAllowsNonSSL = allow; }

private:
  int mLastErrorCode = 0;
  unistring mHostAddress;
  QNCertVerifyCallBackInfo* mInfo = nullptr;
  Certificate mCertificate;
  unsigned mVerifyErrorCode = 0;
  bool mAllowsNonSSL = true;
};

VELMAR_EXPORT SSLThreadStorage* GetSSLThreadStorage(Thread* thread);  // never null

}  // namespace Velmar
