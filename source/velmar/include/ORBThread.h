#pragma once

#include "support/Thread.h"

namespace CORBA {
class ORB;
}

namespace Velmar {

// For applications that share their threads with an ORB of their own (RCNetworkStack::Initialize). The engine makes neither.

// Runs the ORB's main loop until it is shut down.
class VELMAR_EXPORT ORBThread : public Thread {
public:
  explicit ORBThread(CORBA::ORB* orb);
  ~ORBThread() override;
  unistring GetName() const override { return u"Velmar::ORBThread"; }

protected:
  void Main() override;

private:
  CORBA::ORB* const mORB;
};

// Base of threads that call into the ORB.
class VELMAR_EXPORT OmniThread : public Thread {
public:
  unistring GetName() const override { return u"OmniThread"; }

protected:
  void Construct() override;
  void Destroy() override;
};

}  // namespace Velmar
