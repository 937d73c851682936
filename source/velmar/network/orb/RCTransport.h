#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "network/orb/ORBExceptions.h"
#include "orb/RCJKD12.hh"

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

  // The ORB has lines left of former calls, and learns that one has ended only when somebody uses it. Nor does a new one always
  // open when another thread gives up its own to the same peer just then. So what fails by its line is tried on others, unless
  // the peer was refused.
  template <class Call, class IsRefused>
  ORBFailure CallByAnyLine(char const* function, char const* step, Call const& call,
                           IsRefused const& isRefused) const {
    constexpr int kMostLines = 10;
    Tick const begin = Tick::CurrentTick();
    bool wasNew = false;
    for (int i = 0;; ++i) {
      ORBFailure const failure = CallORB(function, step, call);
      bool const isOld = HasLine() && !IsNew();
      if (failure != ORBFailure::kSystem || i == kMostLines || isRefused() || mLines.IsCut() ||
          begin.DiffCurrentmSecs() >= RCNetworkStack::GetPatience().answer ||
          (!isOld && std::exchange(wasNew, true)))
        return failure;
    }
  }

  // The ORB's interceptors call it, on the thread of the call. The address is as "giop:ssl:HOST:PORT".
  static bool Note(omni::giopStrand* line, char const* peer, bool isNew);  // false: it must not be used
  static int GetSocket(omni::giopStrand const* line) noexcept;             // -1: it has none
  static void End(omni::giopStrand const& line) noexcept;                  // for all who use it
  // Of those who call this process and haven't sent all of that. Whoever stands still amid it may do so for ever.
  static void EndUnfinishedCalls() noexcept;
  // Those among which the ORB watches it, if a host may call back by it.
  static omni::giopActiveCollection* GetWatched(omni::giopStrand const& line) noexcept;
  // That of the call which the thread serves; null when it came from this process. For one call once.
  static void SetServed(omni::giopStrand* line) noexcept { sServed = line; }
  static omni::giopStrand* TakeServed() noexcept { return std::exchange(sServed, nullptr); }

private:
  friend class RCLines;
  static void Take(omni::giopStrand*& held, omni::giopStrand* line);

  RCLines& mLines;
  RCTransport* const mOuter;
  std::mutex mMutex;
  omni::giopStrand* mLine = nullptr;
  bool mIsCut = false;
  bool mIsEncrypted = false;
  bool mIsNew = false;
  static thread_local RCTransport* sCurrent;
  static thread_local omni::giopStrand* sServed;
};

}  // namespace Velmar
