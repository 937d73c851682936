#include "RCConnection.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "HBPosition.h"
#include "RCNetworkStack.h"
#include "network/orb/ORBExceptions.h"
#include "network/orb/RCSenders.h"
#include "network/orb/RCTimeLimit.h"
#include "network/orb/RCTransport.h"
#include "support/Debug.h"
#include "support/Locks.h"
#include "support/MemoryReserve.h"
#include "vaultine/storage/EngineEvents.h"

namespace Velmar {

namespace {

// Floors below ask by way of this.
class Access final : public RCConnectionAccess {
public:
  Access() { Install(*this); }
  void AddReference(RCConnection& connection) noexcept override { connection.IncrementReferenceCount(); }
  void ReleaseReference(RCConnection& connection) noexcept override { connection.DecrementReferenceCount(); }
  bool IsConnected(RCConnection const& connection) override { return connection.IsConnected(); }
  std::uint32_t GetTransactionCount(RCConnection const& connection, std::uint32_t sessionId) override {
    return connection.GetTransactionCount(sessionId);
  }
  std::uint32_t GetConnectionId(RCConnection const& connection) override {
    return connection.GetConnectionId();
  }
  unistring GetRemoteName(RCConnection const& connection) override { return connection.GetRemoteName(); }
  bool HaveSameHost(RCConnection const& a, RCConnection const& b) noexcept override {
    return a.GetHostNumber() == b.GetHostNumber();
  }
  void Tell(RCConnection& connection, std::uint32_t code, std::unique_ptr<unsigned char[]> bytes,
            std::uint32_t size) override {
    if (!connection.IsConnected() || size > 0xFFFF) return;
    connection.AddBackChannelMsg(new RCConnection::BackChannelMsg(static_cast<int>(code), std::move(bytes),
                                                                  static_cast<std::uint16_t>(size)));
  }
  void Disconnect(RCConnection& connection) override { connection.Disconnect(); }
  void SetStandbyAddress(RCConnection& connection, unistring const& address) override {
    connection.SetStandbyAddress(address);
  }
} sAccess;

}  // namespace

RCConnection::RCConnection(std::uint32_t id, CRC const& key)
    : mId(id), mKey(key), mLastHeardFrom(Tick::CurrentmSec()) {
  SetStatsGathering(RCNetworkStack::IsGatherStatistics());
  DebugPrint(16) << "RCConn Created, id " << mId;
}

RCConnection::~RCConnection() {
  InternalDisconnect(true);
  DebugPrint(16) << "RCConn Destroyed, id " << mId << " (" << mRemoteAddress.GetAddressString() << ")";
}

// --- Its life ------------------------------------------------------------------------------------------------------------

std::int32_t RCConnection::DecrementReferenceCount() {
  std::int32_t count = mReferenceCount;
  while (count > 1) {
    if (mReferenceCount.compare_exchange_weak(count, count - 1)) return count - 1;
  }
  {
    std::lock_guard const lock(mReferencesMutex);
    if (--mReferenceCount > 0) return mReferenceCount;  // somebody has found it in the list meanwhile
    mUnusedSince = Tick::CurrentTick();
    if (mIsListed) return 0;
  }
  delete this;
  return 0;
}

// Whoever waits for an answer comes back at once, on his own thread or on another; or when it comes, if it will.
std::shared_ptr<Semaphore> RCConnection::InternalDisconnect(bool callPeer, bool endsCalls) {
  if (!endsCalls) {
    mLeftCallsAt = Tick::CurrentmSec();
    mLeftCallsIn = sProcess.load();
  }
  bool const wasConnected = mConnectedIn.exchange(0) == sProcess;
  if (endsCalls && (wasConnected || mLeftCallsIn == sProcess)) mLines.Cut();
  if (!wasConnected) return nullptr;
  std::shared_ptr<Remote> remote;
  Positions positions;
  std::vector<std::shared_ptr<void const>> kept;
  {
    std::lock_guard const lock(mMutex);
    kept.swap(mKept);
    remote.swap(mRemote);
    positions.swap(mPositions);
  }
  DebugPrint(16) << "RCConn InternalDisconnect start, id " << mId << " (" << mRemoteAddress.GetAddressString()
                 << ")";
  std::shared_ptr<Semaphore> heard;
  if (callPeer && remote && !CORBA::is_nil(remote->object)) heard = SayFarewell(std::move(remote));
  DebugPrint(16) << "RCConn InternalDisconnect end, id " << mId << " (" << mRemoteAddress.GetAddressString()
                 << ")";
  NotifySemaphores();
  RCNetworkStack::Get().Disconnected(*this, !callPeer);
  return heard;
}

// A peer who has answered that he doesn't know it, or who is gone, leaves no call without an answer. Their lines are those by which others
// reach the next process at his address already. But nobody waits for a peer who says so to one and is silent to another.
void RCConnection::EndLateCalls() {
  constexpr std::uint32_t kLongest = 1000;
  if (mLeftCallsIn != sProcess || Tick(mLeftCallsAt).DiffCurrentmSecs() < kLongest) return;
  mLeftCallsIn = 0;
  mLines.Cut();
}

void RCConnection::KeepWhileConnected(std::shared_ptr<void const> object) {
  std::lock_guard const lock(mMutex);
  if (IsConnected()) mKept.push_back(std::move(object));
}

// A living peer answers at once, and nobody is to wait for one who stands still.
void RCConnection::Disconnect() {
  constexpr std::int32_t kLongest = 3000;
  if (std::shared_ptr<Semaphore> const heard = InternalDisconnect(true)) heard->P(kLongest);
}

// On another thread. Signals when the peer has heard it, or can't.
std::shared_ptr<Semaphore> RCConnection::SayFarewell(std::shared_ptr<Remote> remote) const {
  auto heard = std::make_shared<Semaphore>();
  auto const lines = std::make_shared<RCLines>();  // the connection's own are cut
  if (mLines.IsEncrypted()) lines->Encrypt(mLines.GetHost());
  RCSenders::Get().Run([heard, remote = std::move(remote), lines, id = mId, mark = std::string(GetMark())] {
    {
      RCTransport const transport(*lines);
      RCTimeLimit const limit(RCNetworkStack::GetPatience().answer, [&] { lines->Cut(); });
      static_cast<void>(transport.CallByAnyLine(
          "RCConnection::InternalDisconnect", "Disconnect",
          [&] { remote->object->Disconnect(id, mark.c_str()); }, [] { return false; }));
    }
    heard->V();
  });
  return heard;
}

std::shared_ptr<RCConnection::Remote> RCConnection::GetRemote() const {
  std::lock_guard const lock(mMutex);
  return IsConnected() && !CORBA::is_nil(mRemote->object) ? mRemote : nullptr;
}

void RCConnection::NotifySemaphores() {
  mSemaphores.ForEach([](Semaphore* semaphore) {
    semaphore->V();
    return true;
  });
}

std::string RCConnection::MakeMark(CRC const& key, Caller caller) {
  CRCContext digest;  // the key itself covers secrets
  digest.Update(key.GetBytes(), CRC::kSize);
  if (caller == Caller::kHost) digest.Update(u"host");
  if (caller == Caller::kNobody) digest.Update(u"nobody");
  return digest.Get().ConvertToBase16String().ToUTF8();
}

// --- Who the peer is -----------------------------------------------------------------------------------------------------

unistring RCConnection::GetStandbyAddress() const {
  std::lock_guard const lock(mMutex);
  return mPeer.standbyAddress;
}
void RCConnection::SetStandbyAddress(unistring const& address) {
  std::lock_guard const lock(mMutex);
  mPeer.standbyAddress = address;
}

RCConnection::ConnectionType RCConnection::GetConnectionType() const {
  unistring const& asked = mRequestedAddress.GetAddressString();
  if (!mGotFromBindCall || asked.empty()) return kNone;
  if (!mRemoteIdentity.IsValid()) return kPlain;
  bool const isHosts = !mRemoteIdentity.isQN11Certificate() && mRemoteIdentity.VerifyHostName(asked);
  return isHosts && mRemoteIdentity.GetStatus() == 0 ? kVerified : kEncrypted;
}

unistring RCConnection::GetConnectionAttributes() const {
  unistring text;
  if (GetConnectionType() < kEncrypted) return text;
  text = u"[ Peer Certificate ]";
  for (int const id : {Certificate::kCommonName, Certificate::kIssuerCommonName}) {
    unistring value;
    mRemoteIdentity.GetSubjectValue(id, value);
    text += u'\r';
    text += Certificate::GetSubjectName(id);
    text += u": ";
    text += value;
  }
  return text;
}

// --- News ----------------------------------------------------------------------------------------------------------------

void RCConnection::NoteFollowed(std::uint32_t number) {
  MemoryReserve::Patience const patience;  // it comes when news go, which can't fail
  {
    std::lock_guard const lock(mNewsMutex);
    mNewsAhead.insert(number);
    while (mNewsAhead.erase(mNewsFollowed + 1) != 0) ++mNewsFollowed;
  }
  mNewsChanged.notify_all();
}

bool RCConnection::WaitUntilFollowed(std::uint32_t last, std::uint32_t milliseconds) {
  if (HasFollowed(last)) return true;
  std::unique_lock lock(mNewsMutex);
  return mNewsChanged.wait_for(lock, std::chrono::milliseconds(milliseconds),
                               [&] { return HasFollowed(last); });
}

// --- What is kept for the peer -------------------------------------------------------------------------------------------

// Whoever begins transfers and never goes on with them would fill the memory. No process has as many threads that wait for one.
std::uint64_t RCConnection::StorePositionAllocation(std::shared_ptr<HBPosition> position) {
  constexpr std::size_t kMost = 1000;
  if (!position) return 0;
  Positions idlest;  // goes when the mutex is free again
  std::lock_guard const lock(mMutex);
  if (!IsConnected()) return 0;
  mPositions.emplace_back(++mLastPosition, std::move(position));
  if (mPositions.size() > kMost) idlest.splice(idlest.end(), mPositions, mPositions.begin());
  return mLastPosition;
}

RCConnection::Positions::iterator RCConnection::FindPosition(std::uint64_t number) {
  return std::find_if(mPositions.begin(), mPositions.end(),
                      [&](auto const& each) { return each.first == number; });
}

std::shared_ptr<HBPosition> RCConnection::GetStoredPosition(std::uint64_t number) {
  if (number == 0) return nullptr;
  {
    std::lock_guard const lock(mMutex);
    if (auto const found = FindPosition(number); found != mPositions.end()) {
      mPositions.splice(mPositions.end(), mPositions, found);
      return found->second;
    }
  }
  DebugPrint(16) << "** RCConn non-stored HBPosition " << number << ", connId " << mId << " ("
                 << mRemoteAddress.GetAddressString() << ")";
  return nullptr;
}

void RCConnection::FreePositionAllocation(std::uint64_t number) {
  Positions last;  // goes when the mutex is free again
  std::lock_guard const lock(mMutex);
  if (auto const found = FindPosition(number); found != mPositions.end())
    last.splice(last.end(), mPositions, found);
}

// A transfer that is under way is asked for again and again, however long ago it has begun.
bool RCConnection::FreeIdlestPosition() {
  Positions idlest;  // as above
  std::lock_guard const lock(mMutex);
  if (mPositions.empty()) return false;
  idlest.splice(idlest.end(), mPositions, mPositions.begin());
  return true;
}

FixPt RCConnection::GetLastLocalTimestamp() const {
  std::lock_guard const lock(mMutex);
  return mLastLocalTimestamp;
}
void RCConnection::SetLastLocalTimestamp(FixPt const& time) {
  std::lock_guard const lock(mMutex);
  mLastLocalTimestamp = time;
}
FixPt RCConnection::GetLastTimestampDelta() const {
  std::lock_guard const lock(mMutex);
  return mLastTimestampDelta;
}
void RCConnection::SetLastTimestampDelta(FixPt const& delta) {
  std::lock_guard const lock(mMutex);
  mLastTimestampDelta = delta;
}

}  // namespace Velmar
