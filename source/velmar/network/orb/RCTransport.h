#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "RCConnection.h"
#include "orb/RCJKD12.hh"

namespace omni {
class giopConnection;
}

namespace Velmar {

// The peer's object, by which it is called.
struct RCConnection::Remote {
  RCJKD12_var object;
};

// A call of the ORB that any thread can end: the line that it waits on is cut then. Lives on the calling thread while it calls.
class RCTransport {
public:
  explicit RCTransport(RCLines& lines);
  ~RCTransport();
  RCTransport(RCTransport const&) = delete;
  RCTransport& operator=(RCTransport const&) = delete;
  void Cut();

  bool HasLine() const noexcept { return mLine != nullptr; }  // false: the peer is this process
  bool IsEncrypted() const noexcept { return mIsEncrypted; }
  bool IsNew() const noexcept {
    return mIsNew;
  }  // else others have used it before, and it may have ended since

  // The ORB's interceptors call it, on the thread of the call. The address is as "giop:ssl:HOST:PORT".
  static bool Note(omni::giopConnection* line, char const* peer, bool isNew);  // false: it must not be used
  static int GetSocket(omni::giopConnection* line) noexcept;                   // -1: it has none

private:
  friend class RCLines;
  static void Take(omni::giopConnection*& held, omni::giopConnection* line);

  RCLines& mLines;
  RCTransport* const mOuter;
  std::mutex mMutex;
  omni::giopConnection* mLine = nullptr;
  bool mIsCut = false;
  bool mIsEncrypted = false;
  bool mIsNew = false;
  static thread_local RCTransport* sCurrent;
};

// A limit for the calls that the thread makes until its end, in milliseconds. The ORB gives up the whole line of a call that
// takes longer.
class RCTimeLimit {
public:
  explicit RCTimeLimit(std::uint32_t milliseconds) { omniORB::setClientThreadCallTimeout(milliseconds); }
  ~RCTimeLimit() { omniORB::setClientThreadCallTimeout(0); }

private:
  omni_thread::ensure_self const mSelf;  // only threads that the ORB knows have limits
};

}  // namespace Velmar
