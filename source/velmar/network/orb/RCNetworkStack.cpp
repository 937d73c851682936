#include "RCNetworkStack.h"

#include <optional>
#include <utility>

#include "IPAddress.h"
#include "network/orb/DebugLevels.h"
#include "network/orb/ORBConfig.h"
#include "network/orb/ORBExceptions.h"
#include "network/orb/ORBHolder.h"
#include "network/orb/RCHerald.h"
#include "network/orb/RCMessages.h"
#include "network/orb/RCTransport.h"
#include "support/Debug.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "support/TimeAccounting.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

std::atomic<unsigned int> RCNetworkStack::sServerPort{5003};
std::atomic<std::uint16_t> RCNetworkStack::sListeningPort{5003};
std::atomic<bool> RCNetworkStack::sTakesAnyPort{false};
std::atomic<RCNetworkStack::Listening> RCNetworkStack::sListening{kListensByCertificate};
std::atomic<bool> RCNetworkStack::sGatherStatistics{false};
std::atomic<bool> RCNetworkStack::sGatherTopCalls{false};
std::atomic<std::uint32_t> RCNetworkStack::sTopCallsMaximum{25};
RCNetworkStack::Patience RCNetworkStack::sPatience;
std::atomic<RCNetworkStack*> RCNetworkStack::sStack{nullptr};

RCNetworkStack::RCNetworkStack(std::weak_ptr<MsgQ> engineQueue) : mEngineQueue(std::move(engineQueue)) {
  sStack = this;
}

RCNetworkStack::~RCNetworkStack() {
  static_cast<void>(Uninitialize());
  SetConnectionStatsGathering(false, false);
  ClearTopCallsMap();
  RCNetworkStack* self = this;
  sStack.compare_exchange_strong(self, nullptr);
}

RCNetworkStack& RCNetworkStack::Get() {
  static std::mutex mutex;
  if (RCNetworkStack* const stack = sStack) return *stack;
  std::lock_guard const lock(mutex);
  if (!sStack) new RCNetworkStack({});  // known by sStack, and never gone
  return *sStack;
}

void RCNetworkStack::SetRemoteServerPort(unsigned int port) {
  DebugPrint(41) << "RCNetworkStack::SetRemoteServerPort() data port = " << port;
  sServerPort = port;
}

// --- Connections ---------------------------------------------------------------------------------------------------------

RCConnectionPtr RCNetworkStack::Accept(RCConnection::Peer const& peer, CRC const& key, RCJKD12_ptr caller,
                                       RCNetAddress const& address, bool marksCalls) {
  constexpr std::uint32_t kStep = 3;
  std::uint32_t id = 0;
  {
    std::lock_guard const lock(mMutex);
    do {
      if (mNextId == 0) mNextId = kStep;
      id = std::exchange(mNextId, mNextId + kStep);
    } while (IsIdTaken(id));
  }
  RCConnectionPtr const connection(new RCConnection(id, key));
  connection->mPeer = peer;
  if (marksCalls) {
    connection->mMark = RCConnection::MakeMark(key, RCConnection::Caller::kHost);
    connection->mPeersMark = RCConnection::MakeMark(key, RCConnection::Caller::kGuest);
  }
  connection->mRemoteAddress = connection->mResolvedAddress = address;
  // News go by the guest's own line, which is encrypted. But on this machine he is called at a port of his, which isn't.
  if (std::string_view(ORBConfig::GetSelfThreadPeerAddress()).starts_with("giop:ssl:") &&
      !IPAddress::IsAddressOneOfMine(address.GetAddressString()))
    connection->mLines.Encrypt(address.GetAddressString());
  connection->mLines.KeepLast();
  connection->SetPeerObject(caller, *this);
  mConnections.Add(connection.get());
  DebugPrint(16) << "RCConn Got new connection, id " << id << " from: " << address.GetAddressPortString(true);
  return connection;
}

// Whether both maps are free of it: a host calls its guests by these numbers, too.
bool RCNetworkStack::IsIdTaken(std::uint32_t id) const {
  return mConnections.GetAndIncrementIfConnected(id, RCConnectionList::kGuests) ||
         mConnections.GetAndIncrementIfConnected(id, RCConnectionList::kHosts);
}

// Connects it.
void RCConnection::SetPeerObject(RCJKD12_ptr object, RCNetworkStack const& stack) {
  mRemote = std::make_shared<Remote>();
  mRemote->object = RCJKD12::_duplicate(object);
  mPeerObject = stack.GetObjectName(object);
  mConnectedIn = sProcess.load();
}

void RCNetworkStack::Disconnected(RCConnection& connection, bool isLost) {
  if (RCCallRules* const rules = mRules) rules->Disconnected(connection);
  if (!isLost) return;
  if (std::shared_ptr<MsgQ> const queue = mEngineQueue.lock()) queue->PostNewMsg(RCMessages::kCollectLocks);
}

void RCNetworkStack::Announce() { RCHerald::Get().Announce(); }

void RCNetworkStack::AddNews(RCConnection& guest) {
  RCCallRules* const rules = mRules;
  if (rules && !guest.GotFromBindCall()) rules->AddNews(guest);
}

std::vector<std::pair<std::uint32_t, std::uint32_t>> RCNetworkStack::GetSessions() const {
  RCCallRules* const rules = mRules;
  return rules ? rules->GetSessions() : std::vector<std::pair<std::uint32_t, std::uint32_t>>();
}

// --- Calls of others -----------------------------------------------------------------------------------------------------

void RCNetworkStack::RegisterTransactionClass(signed char opcode, Factory factory, char const* name) {
  Registered& registered = mClasses[opcode];
  if (registered.factory)
    DebugPrint(16) << "RegisterTransactionClass: override of opcode " << int{opcode} << ", was "
                   << registered.name << ", now " << name;
  registered = {factory, name};
}

void RCNetworkStack::RegisterTransactionNameOnly(signed char opcode, char const* name) {
  mClasses[opcode].name = name;
}

std::string RCNetworkStack::GetTransactionName(signed char opcode) const {
  auto const found = mClasses.find(opcode);
  return found != mClasses.end() ? found->second.name : std::string();
}

RCTransaction* RCNetworkStack::TransactionFactory(RCConnection* connection, signed char opcode,
                                                  unsigned int size, unsigned char* buffer,
                                                  unsigned int length) const {
  auto const found = mClasses.find(opcode);
  if (found == mClasses.end() || !found->second.factory) return nullptr;
  return found->second.factory(connection, size, buffer, length);
}

std::unique_ptr<RCTransaction> RCConnection::TransactionFactory(signed char opcode, std::uint32_t size) {
  std::unique_ptr<RCTransaction> call(
      RCNetworkStack::Get().TransactionFactory(this, opcode, size, nullptr, 0));
  if (!call) return nullptr;
  call->GetHeader().opcode = opcode;
  call->GetHeader().number = GetNextSessionZeroRCTransactionID();
  call->ResetCallPush();
  return call;
}

namespace {

// Tells the list of calls how far the work for one has come, and ends it when nobody waits for it any more.
class RemoteTaskHandler final : public TaskHandler {
public:
  explicit RemoteTaskHandler(RCTransaction& call)
      : mCall(call), mFormer(Thread::CurrentThread()->GetTaskHandler()) {
    Thread::CurrentThread()->SetTaskHandler(this);
  }
  ~RemoteTaskHandler() override { Thread::CurrentThread()->SetTaskHandler(mFormer); }
  bool Continue(Task& task) override {
    bool const shows = task.GetKind() != 0 && task.ShowsProgress();
    mCall.SetProgress(task.GetKind(),
                      shows ? static_cast<std::uint16_t>((task.PercentDone() + 5) / 10) : 65535);
    return mCall.GetConnection().IsConnected();
  }

private:
  RCTransaction& mCall;
  TaskHandler* const mFormer;
};

}  // namespace

// A call that is being performed, as the lists and counts of its connection show it.
class RCNetworkStack::Performing {
public:
  Performing(RCConnection& connection, RCTransaction& call)
      : mConnection(connection),
        mCall(call),
        mIsListed(connection.GetStatsGathering() || gDebugger.HasBit(kShowsCalls)) {
    if (mIsListed) {
      mTimes.emplace(call.GetSleepTickerDeltaPtr(), call.GetIOTickerDeltaPtr());
      mConnection.AddTransaction(call);
      DebugPrint(kShowsCalls) << "BeginRC " << mNumber << ", " << Get().GetTransactionName(call.GetOpCode())
                              << ", op " << int{call.GetOpCode()} << ", for " << connection.GetRemoteName()
                              << ", conn " << connection.GetConnectionId() << ", sess " << call.GetSessionId()
                              << ", inLen " << call.GetInputLength();
    }
    mConnection.IncrementTransactionCount(call.GetSessionId());
  }
  ~Performing() {
    mConnection.DecrementTransactionCount(mCall.GetSessionId());
    if (!mIsListed) return;
    mTimes.reset();
    std::int32_t const slept = *mCall.GetSleepTickerDeltaPtr();
    std::int32_t const waited = *mCall.GetIOTickerDeltaPtr();
    std::uint64_t const elapsed = mConnection.RemoveTransaction(mCall);
    DebugPrint(kShowsCalls) << "EndRC.. " << mNumber << ", outLen " << mCall.GetTransactionLength()
                            << ", elapsed " << elapsed << ", slept " << slept << ", waitIO " << waited
                            << " task: " << mCall.GetLastTaskId() << " pctx10: " << mCall.GetPercentDone();
  }

private:
  static inline std::atomic<std::uint32_t> sLastNumber{0};
  std::uint32_t const mNumber = gDebugger.HasBit(kShowsCalls) ? ++sLastNumber : 0;
  RCConnection& mConnection;
  RCTransaction& mCall;
  bool const mIsListed;
  std::optional<TimeAccounting> mTimes;
};

unsigned int RCNetworkStack::DispatchTransaction(RCConnection* connection, unsigned int size,
                                                 unsigned char* buffer, unsigned int length) {
  unsigned int reply = 0;
  std::unique_ptr<RCTransaction> call;
  static_cast<void>(CallORB("RCNetworkStack::DispatchTransaction", "Perform", [&] {
    if (length >= RCTransaction::kHeaderSize)
      call.reset(TransactionFactory(connection, static_cast<signed char>(buffer[0]), size, buffer, length));
    RCCallRules* const rules = mRules;
    if (!call || !call->ValidTransaction() || !rules || !rules->MayPerform(*call)) {
      DebugPrint(16) << "** Bad Remote Call func or op "
                     << (length > 0 ? int{static_cast<signed char>(buffer[0])} : 0) << ", for "
                     << connection->GetRemoteName() << ", conn " << connection->GetConnectionId() << ", sess "
                     << (call ? static_cast<std::int64_t>(call->GetSessionId()) : -1) << ", inLen " << length;
      return;
    }
    Performing const performing(*connection, *call);
    RemoteTaskHandler const handler(*call);
    rules->PerformAs(*call, [&] { call->Perform(); });
    if (!call->HasFailed()) reply = call->GetTransactionLength();
  }));
  return reply;
}

}  // namespace Velmar
