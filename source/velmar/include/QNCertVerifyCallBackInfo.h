#pragma once

#include "support/Export.h"

namespace Velmar {

class Certificate;

// Who made a connection, and is told what the check of its peer's certificate gave. Called on the connection's thread.
class VELMAR_EXPORT QNCertVerifyCallBackInfo {
public:
  virtual ~QNCertVerifyCallBackInfo() = default;
  virtual void SetCertVerifyError(int code) = 0;  // 0 first, then what is wrong with it
  virtual void SetPeerCert(Certificate const& certificate) = 0;
  virtual bool BlockQNDefaultCertificate() const { return false; }  // refuse those that everybody has
};

}  // namespace Velmar
