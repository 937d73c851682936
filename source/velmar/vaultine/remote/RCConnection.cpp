#include "vaultine/remote/RCConnection.h"

#include <chrono>
#include <cstring>
#include <optional>

#include "support/Debug.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/remote/RCNetworkStack.h"
#include "vaultine/remote/RCSenders.h"

namespace Velmar {

RCConnection::RCConnection(std::uint32_t id, unsigned char const* key, RCJKD12_ptr peer, bool isToHost)
    : mId(id), mIsToHost(isToHost), mPeer(RCJKD12::_duplicate(peer)) {
  std::memcpy(mKey, key, sizeof mKey);
}
RCConnection::~RCConnection() { Disconnect(true); }

void RCConnection::Release() noexcept { --mReferences; }

void RCConnection::Disconnect(bool tellPeer) {
  if (!mIsConnected.exchange(false)) return;
  RCJKD12_var peer;
  {
    std::lock_guard const lock(mMutex);
    peer = mPeer._retn();
    mPeer = RCJKD12::_nil();
    mLent.clear();
  }
  // Calls that wait for an answer end at once, and so do the threads that send them.
  if (!tellPeer && mIsToHost && !transport.empty()) RCNetworkStack::Get().CutTransports(transport);
  if (!tellPeer || CORBA::is_nil(peer)) return;
  try {
    omni_thread::ensure_self const self;  // only threads of the ORB have time-outs
    omniORB::setClientThreadCallTimeout(30000);
    peer->Disconnect(mId, "");
  } catch (...) {
  }
}

Error RCConnection::Perform(std::unique_ptr<unsigned char[]>& owned, unsigned char*& buffer,
                            std::uint32_t capacity, std::uint32_t& length, std::int64_t patience) {
  if (!mIsConnected) return kErrorHostLost;
  ++sent;
  auto const call = std::make_shared<RCCall>();
  call->connection = shared_from_this();
  call->bytes = std::move(owned);
  call->capacity = capacity;
  call->length = length;
  std::int64_t const begin = RCNetworkStack::Now();
  if (patience == INT64_MAX && !Thread::CurrentThread()->GetTaskHandler()) {
    Transport(*call);  // there is nobody to be asked, and whoever gives up the connection ends this too
    call->isDone = true;
  } else {
    RCSenders::Get().Run([call] {
      call->connection->Transport(*call);
      std::lock_guard const lock(call->mutex);
      call->isDone = true;
      call->ended.notify_one();
    });
  }
  constexpr std::chrono::milliseconds kPeriod{TaskHandler::kUpdateInterval};
  std::unique_lock lock(call->mutex);
  std::optional<Task> task;
  while (!call->ended.wait_for(lock, kPeriod, [&] { return call->isDone; })) {
    if (!mIsConnected) break;
    lock.unlock();
    if (RCNetworkStack::Now() - begin > patience) Disconnect(false);
    if (!task) {
      task.emplace(3, Task::kCancellable, 0, 0);
      task->Begin();
      task->SetNetworkingActive(true);
    }
    static_cast<void>(task->Continue());
    lock.lock();
  }
  bool const isDone = call->isDone;
  Error const result = isDone ? call->result : Error(kErrorHostLost);
  lock.unlock();
  if (task) task->SetNetworkingActive(false);
  if (!isDone) {  // the bytes stay with the thread
    owned.reset(new unsigned char[capacity]);
    buffer = owned.get();
    length = 0;
    return result;
  }
  owned = std::move(call->bytes);
  buffer = owned.get();
  length = call->length;
  // Here, and not on the other thread: what came along is known when the call returns.
  if (result == 0) ProcessBackChannel(call->news.in());
  return result;
}

void RCConnection::Transport(RCCall& call) {
  RCJKD12_var peer;
  {
    std::lock_guard const lock(mMutex);
    if (mIsConnected) peer = RCJKD12::_duplicate(mPeer);
  }
  call.result = kErrorHostLost;
  if (CORBA::is_nil(peer)) return;
  try {
    OctetSeq octets(call.capacity, call.length, call.bytes.get(), false);
    peer->Perform(mId, "", call.capacity, octets, call.news);
    call.length = octets.length();
    if (call.length > call.capacity) throw CORBA::MARSHAL();
    // The ORB has read the reply into memory of its own, which comes from new[].
    if (octets.get_buffer() != call.bytes.get()) call.bytes.reset(octets.get_buffer(true));
    lastHeard = RCNetworkStack::Now();
    call.result = 0;
    return;
  } catch (CORBA::Exception const& exception) {
    DebugPrint(2) << "RCConn Send() caught a CORBA exception on Perform; id " << mId << ", ex.name "
                  << exception._name();
  } catch (...) {
  }
  Disconnect(false);
}

bool RCConnection::Tickle() {
  RCJKD12_var peer;
  {
    std::lock_guard const lock(mMutex);
    if (mIsConnected) peer = RCJKD12::_duplicate(mPeer);
  }
  if (CORBA::is_nil(peer)) return false;
  omni_thread::ensure_self const self;  // only threads of the ORB have time-outs
  bool isThere = false;
  try {
    omniORB::setClientThreadCallTimeout(RCNetworkStack::Get().patience);
    OctetSeq sessions;
    peer->Tickle(mId, "", sessions);
    lastHeard = RCNetworkStack::Now();
    isThere = true;
  } catch (CORBA::Exception const& exception) {
    DebugPrint(16) << "RCConn Tickle failed; id " << mId << ", " << exception._name();
  }
  omniORB::setClientThreadCallTimeout(0);
  if (!isThere) Disconnect(false);
  return isThere;
}

bool RCConnection::Push(std::uint32_t patience, bool isQuestion) {
  omni_thread::ensure_self const self;  // only threads of the ORB have time-outs
  RCJKD12_var peer;
  {
    std::lock_guard const lock(mMutex);
    if (mIsConnected) peer = RCJKD12::_duplicate(mPeer);
  }
  if (CORBA::is_nil(peer)) return false;
  std::string news;
  if (!isQuestion && RCNetworkStack::Get().pack) RCNetworkStack::Get().pack(*this, news);
  if (news.empty()) news = {'\xFE', 0};
  OctetSeq block;
  block.length(static_cast<CORBA::ULong>(news.size()));
  std::memcpy(block.get_buffer(), news.data(), news.size());
  try {
    omniORB::setClientThreadCallTimeout(patience);
    OctetSeq_var answer;
    peer->Notify(mId, "", block, answer);
    omniORB::setClientThreadCallTimeout(0);
    return true;
  } catch (CORBA::Exception const& exception) {
    DebugPrint(16) << "RCConn Push() failed; id " << mId << ", " << exception._name();
  }
  omniORB::setClientThreadCallTimeout(0);
  Disconnect(false);
  return false;
}

// FF 00, and then each message as its code, 4 bytes, the length of its data, 2 bytes, and these.
void RCConnection::ProcessBackChannel(OctetSeq const& block) {
  std::uint32_t const length = block.length();
  if (length < 2 || block[0u] != 255 || block[1u] != 0 || !sNews) return;
  unsigned char const* const bytes = block.get_buffer();
  for (std::uint32_t at = 2; length - at >= 6;) {
    std::uint32_t const size = bytes[at + 4] << 8 | bytes[at + 5];
    at += 6;
    if (size > length - at) return;
    sNews(*this, bytes + at, size);
    at += size;
  }
}

std::uint64_t RCConnection::Lend(std::shared_ptr<HBPosition> position) {
  std::lock_guard const lock(mMutex);
  mLent.emplace(++mLastHandle, std::move(position));
  return mLastHandle;
}
std::shared_ptr<HBPosition> RCConnection::FindLent(std::uint64_t handle) {
  std::lock_guard const lock(mMutex);
  auto const found = mLent.find(handle);
  return found != mLent.end() ? found->second : nullptr;
}
void RCConnection::Free(std::uint64_t handle) {
  std::shared_ptr<HBPosition> last;
  std::lock_guard const lock(mMutex);
  auto const found = mLent.find(handle);
  if (found == mLent.end()) return;
  last = std::move(found->second);
  mLent.erase(found);
}

}  // namespace Velmar
