#pragma once

#include <cstdint>
#include <memory>

#include "support/Thread.h"

namespace Velmar {

class RCConnection;

// On a host: for whose session a thread works that performs a call. Threads that it starts work for the same guest.
class VELMAR_EXPORT SpoofUser : public Thread::Storage {
public:
  static SpoofUser& Get() { return Thread::Storage::Get<SpoofUser>(); }
  std::unique_ptr<Storage> CopyToChildThread() const override { return std::make_unique<SpoofUser>(*this); }

  void SetAll(std::uint32_t sessionId, RCConnection* connection) noexcept {
    mSessionId = sessionId;
    mConnection = connection;
  }
  void Clear() noexcept { SetAll(0, nullptr); }
  bool IsValid() const noexcept { return mSessionId != 0; }
  std::uint32_t GetSessionId() const noexcept { return mSessionId; }
  RCConnection* GetConnection() const noexcept { return mConnection; }

private:
  std::uint32_t mSessionId = 0;  // by the guest's own number; 0: for nobody
  RCConnection* mConnection = nullptr;
};

}  // namespace Velmar
