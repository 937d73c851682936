#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "HBPosition.h"
#include "remote/RCJKD12.hh"
#include "support/Error.h"
#include "support/Unistring.h"

namespace Velmar {

// A link to another process: on a guest to its host, on a host to one of its guests.
class RCConnection : public std::enable_shared_from_this<RCConnection> {
public:
  RCConnection(std::uint32_t id, unsigned char const* key, RCJKD12_ptr peer, bool isToHost);
  ~RCConnection();

  std::uint32_t GetId() const noexcept { return mId; }
  unsigned char const* GetKey() const noexcept { return mKey; }
  bool IsToHost() const noexcept { return mIsToHost; }
  bool IsConnected() const noexcept { return mIsConnected; }
  std::uint64_t NextCallNumber() noexcept { return ++mCallNumber; }
  void AddReference() noexcept { ++mReferences; }
  void Release() noexcept;
  bool IsHeld() const noexcept { return mReferences != 0; }  // by locks and messages, which may outlive it
  void Disconnect(bool tellPeer);

  // The reply takes the place of the request. It ends when the answer comes, or when the connection is given up, whoever does
  // that. A caller with a task handler leaves it to a thread of its own, and asks his task meanwhile, whose answer ends nothing.
  // `patience` in milliseconds: then it is given up.
  Error Perform(std::unique_ptr<unsigned char[]>& owned, unsigned char*& buffer, std::uint32_t capacity,
                std::uint32_t& length, std::int64_t patience);
  void Transport(struct RCCall& call);
  bool Tickle();  // false: the host does not answer

  // News for a guest, or just a word; false: he is gone.
  bool Push(std::uint32_t patience, bool isQuestion = false);
  std::atomic<bool> isPushing{false};

  // Positions that the host keeps for a guest between two calls. They stay as long as a call uses them.
  std::uint64_t Lend(std::shared_ptr<HBPosition> position);
  std::shared_ptr<HBPosition> FindLent(std::uint64_t handle);
  void Free(std::uint64_t handle);

  // What a host has to tell its guest; the guest hands it on.
  using News = void (*)(RCConnection& connection, unsigned char const* bytes, std::uint32_t length);
  static inline News sNews = nullptr;
  void ProcessBackChannel(OctetSeq const& block);

  unistring remoteName;
  std::string
      remoteObject;  // the same for all connections of one process; the ORB's comparison says otherwise
  std::atomic<std::uint32_t> calls{0};  // under way here
  std::atomic<std::uint64_t> sent{0};   // calls, to measure
  std::atomic<std::int64_t> lastHeard{0};
  std::string transport;  // the ORB's name of the peer's address

private:
  std::uint32_t const mId;
  unsigned char mKey[16];
  bool const mIsToHost;
  std::atomic<bool> mIsConnected{true};
  std::atomic<std::uint32_t> mReferences{0};
  std::atomic<std::uint64_t> mCallNumber{0};
  std::mutex mMutex;
  RCJKD12_var mPeer;
  std::uint64_t mLastHandle = 0;
  std::map<std::uint64_t, std::shared_ptr<HBPosition>> mLent;
};

}  // namespace Velmar
