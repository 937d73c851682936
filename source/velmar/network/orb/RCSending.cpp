#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "RCNetworkStack.h"
#include "network/orb/DebugLevels.h"
#include "network/orb/ORBExceptions.h"
#include "network/orb/RCHearing.h"
#include "network/orb/RCMessages.h"
#include "network/orb/RCSenders.h"
#include "network/orb/RCTimeLimit.h"
#include "network/orb/RCTransport.h"
#include "support/Debug.h"
#include "support/Locks.h"
#include "support/Machine.h"
#include "support/MemoryReserve.h"
#include "support/Random.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/storage/EngineEvents.h"

namespace Velmar {

// A call on its way. Who has made it may go before it comes back: the bytes belong to it meanwhile.
struct RCCall {
  RCConnectionPtr connection;
  std::unique_ptr<unsigned char[]> bytes;  // the request, and then the reply
  std::uint32_t size = 0;
  std::uint32_t length = 0;
  std::unique_ptr<OctetSeq> news;  // came along with the reply
  Error result;
  std::atomic<bool> isDone{false};
  Semaphore changed;  // it is done, or the connection has ended
};

// As CallORB, and tells who the peer was.
template <class Call>
static ORBFailure CallPeer(RCConnection const& peer, char const* what, char const* function, char const* step,
                           Call&& call) {
  return CallORB(function, step, [&] {
    try {
      call();
    } catch (CORBA::Exception const& exception) {
      DebugPrint(16) << "RCConn " << what << "; id " << peer.GetConnectionId() << ", ex.name "
                     << exception._name() << " (" << peer.GetRemoteAddress().GetAddressString() << ")";
      throw;
    }
  });
}

// --- On the thread that calls --------------------------------------------------------------------------------------------

Error RCConnection::Perform(RCCall& call) {
  struct Calling {
    Calling() noexcept { ++sCalling; }
    ~Calling() { --sCalling; }
  } const calling;  // goes behind what this has of the ORB
  std::shared_ptr<Remote> const remote = GetRemote();
  if (!remote) return kErrorHostLost;
  MemoryReserve const reserve;  // without it the ORB fails, and the host would count as lost
  ++mSendsInProgress;
  std::uint32_t const sent = call.length;
  ORBFailure const failure =
      CallPeer(*this, "Send() caught a CORBA exception on Perform", "RCConn::Send", "Perform()", [&] {
        RCTransport const transport(mLines);
        OctetSeq octets(call.size, call.length, call.bytes.get(), false);
        OctetSeq_var news;
        remote->object->Perform(mId, GetMark(), call.size, octets, news);
        if (octets.length() > call.size) throw CORBA::MARSHAL();
        call.length = octets.length();
        // The ORB has read the reply into memory of its own, which comes from new[].
        if (octets.get_buffer() != call.bytes.get()) call.bytes.reset(octets.get_buffer(true));
        call.news.reset(news._retn());
      });
  --mSendsInProgress;
  if (failure != ORBFailure::kNone) return Lose(failure);
  SetLastHeardFromToNow();
  if (mGathersStats) {
    RecordStat(RCStatsItem::kReceived, call.length + call.news->length());
    RecordStat(RCStatsItem::kSent, sent);
    if (mGotFromBindCall) RecordStat(RCStatsItem::kCompleted, 1);
  }
  return 0;
}

Error RCConnection::Notify(OctetSeq const& block, std::uint32_t patience) {
  std::shared_ptr<Remote> const remote = GetRemote();
  if (!remote) {
    InternalDisconnect(false);  // somebody without an object, who can't be asked
    return kErrorHostLost;
  }
  ++mSendsInProgress;
  OctetSeq_var answer;
  ORBFailure const failure =
      CallPeer(*this, "Send() caught a CORBA exception on Notify", "RCConn::Send", "Notify()", [&] {
        RCTransport const transport(mLines);
        RCTimeLimit const limit(
            patience, [this] { mLines.Cut(); }, [this] { return GetSilence(); });
        remote->object->Notify(mId, GetMark(), block, answer);
      });
  --mSendsInProgress;
  if (failure != ORBFailure::kNone) return Lose(failure);
  SetLastHeardFromToNow();
  if (mGathersStats) {
    RecordStat(RCStatsItem::kReceived, answer->length());
    RecordStat(RCStatsItem::kSent, block.length());
  }
  ProcessBackChannel(answer.in());
  return 0;
}

Error RCConnection::Lose(ORBFailure failure) {
  EngineEventSender::Send(RCMessages::kCallFailed, mId);
  InternalDisconnect(false, false);
  bool const isORB = failure >= ORBFailure::kFatal;
  DebugPrint(16) << "RCConn Send failure, id " << mId << ", error " << (isORB ? int{kErrorHostLost} : -1)
                 << " (" << mRemoteAddress.GetAddressString() << ")";
  return isORB ? Error(kErrorHostLost) : Error(-1);
}

// --- On the thread of the caller -----------------------------------------------------------------------------------------

static thread_local bool tIsHearingAnswer = false;
bool IsHearingAnswer() noexcept { return tIsHearingAnswer; }

namespace {

constexpr std::size_t kMostName = 32;

// How the blocks of the back channel begin.
constexpr unsigned char kMessages = 0xFF;
constexpr unsigned char kLoad = 0xFE;

void LogCall(char const* what, RCTransaction const& call, int result) {
  RCConnection const& connection = *call.GetConnectionPtr();
  DebugStreamMsg line;
  line << what << " " << RCNetworkStack::Get().GetTransactionName(call.GetOpCode()) << ", op "
       << int{call.GetOpCode()} << ", for " << unistring(connection.GetRemoteName().substr(0, kMostName))
       << ", conn " << connection.GetConnectionId() << ", sess " << call.GetSessionId() << ", tid "
       << call.GetHeader().number << ", len " << call.GetTransactionLength();
  if (result >= 0) line << ", result " << result;
}

std::uint32_t Number(unsigned char const* bytes, int count) {
  std::uint32_t number = 0;
  for (int i = 0; i < count; ++i) number = number << 8 | bytes[i];
  return number;
}

// Of several messages it shows the first.
void LogPush(RCConnection const& connection, unsigned char const* block, std::uint32_t length) {
  constexpr std::uint32_t kFirstData = 8;
  bool const isLoad = block[0] == kLoad;
  DebugStreamMsg line;
  line << "SendRC " << (isLoad ? "kPushBackServerCPU, op -2" : "kPushBackChannel, op -1") << ", for "
       << unistring(connection.GetRemoteName().substr(0, kMostName)) << ", conn "
       << connection.GetConnectionId();
  if (isLoad) {
    line << ", CPU% " << int{block[1]} << ", len " << length;
  } else if (length >= kFirstData) {
    line << ", sess " << (length >= kFirstData + 4 ? Number(block + kFirstData, 4) : 0) << ", len " << length
         << ", msg1Code " << Number(block + 2, 4) << ", msg1Len " << Number(block + 6, 2);
  }
}

}  // namespace

// Those who have somebody to ask whether to go on leave the call to another thread, and come back when the connection has
// ended. The others call on their own, which is twice as fast: their line is cut then.
Error RCTransaction::Send() {
  if (!mConnection || !mConnection->IsConnected() || !mOwned || mHasFailed) {
    mLength = 0;
    return kErrorHostLost;
  }
  if (gDebugger.IsPrintable(kShowsCalls)) LogCall("SendRC", *this, -1);
  if (mHeader.opcode < 0) return SendOn();
  auto const call = std::make_shared<RCCall>();
  call->connection = mConnection;
  call->bytes = std::move(mOwned);
  call->size = mSize;
  call->length = mLength;
  if (!mTask && !Thread::CurrentThread()->GetTaskHandler()) {
    call->result = mConnection->Perform(*call);
  } else if (!WaitFor(call)) {  // the bytes are the other thread's
    mBuffer = nullptr;
    mSize = mLength = 0;
    return kErrorHostLost;
  }
  mOwned = std::move(call->bytes);
  mBuffer = mOwned.get();
  mLength = call->result == 0 ? call->length : 0;
  // Here, and not on the other thread: what came along is known when the call returns.
  if (call->result == 0) {
    bool const isWithin = std::exchange(tIsHearingAnswer, true);
    mConnection->ProcessBackChannel(*call->news);
    tIsHearingAnswer = isWithin;
  }
  if (gDebugger.IsPrintable(kShowsCalls)) LogCall("RplyRC", *this, call->result.GetCode());
  return call->result;
}

Error RCTransaction::SendOn() {
  if (!mConnection || !mConnection->IsConnected() || !mOwned || mHasFailed) return kErrorHostLost;
  return mConnection->SendPush(std::move(mOwned), mLength);
}

bool RCTransaction::WaitFor(std::shared_ptr<RCCall> const& call) {
  RCSenders::ForCalls().Run([call] {
    MemoryReserve::Pause const untilItsEnd;  // its answer may take more than there will ever be
    call->result = call->connection->Perform(*call);
    call->isDone = true;
    call->changed.V();
  });
  mConnection->AddSemaphoreToNotify(&call->changed);
  std::optional<Task> own;
  Task* task = mTask;
  while (!call->isDone && mConnection->IsConnected()) {
    if (call->changed.P(TaskHandler::kUpdateInterval)) continue;
    if (!task) {
      task = &own.emplace(3, Task::kCancellable, 0, 0);
      task->Begin();
    }
    task->SetNetworkingActive(true);
    static_cast<void>(task->Continue());  // he may give the connection up; his answer alone ends nothing
  }
  if (task) task->SetNetworkingActive(false);
  mConnection->RemoveSemaphoreToNotify(&call->changed);
  return call->isDone;
}

// --- The back channel ----------------------------------------------------------------------------------------------------
//
// FF 00, and then each message as its code, 4 bytes, the length of its data, 2 bytes, and these. When there is nothing to say:
// FE, the load of the processor in percent, and up to 3 bytes without a meaning.

namespace {

constexpr std::uint32_t kMessageHead = 6;
constexpr std::uint32_t kEnoughForOneBlock = 32768;

// Nearly each reply wants some, and the system gives many as quickly as few.
void TakeRandomBytes(unsigned char (&bytes)[3]) noexcept {
  static thread_local unsigned char sStore[3 * 64];
  static thread_local std::size_t sLeft = 0;
  if (sLeft == 0) {
    Random_Bytes(sStore, sizeof sStore);
    sLeft = sizeof sStore;
  }
  sLeft -= sizeof bytes;
  std::memcpy(bytes, sStore + sLeft, sizeof bytes);
}

}  // namespace

void RCConnection::BackChannelMsg::AppendToOctetSeq(OctetSeq& block) const {
  std::uint32_t const at = block.length();
  block.length(at + kMessageHead + mLength);
  unsigned char* const to = block.get_buffer() + at;
  for (int i = 0; i < 4; ++i)
    to[i] = static_cast<unsigned char>(static_cast<std::uint32_t>(GetCode()) >> (24 - 8 * i));
  to[4] = static_cast<unsigned char>(mLength >> 8);
  to[5] = static_cast<unsigned char>(mLength);
  if (mLength > 0) std::memcpy(to + kMessageHead, mData.get(), mLength);
}

std::unique_ptr<OctetSeq> RCConnection::PackBackChannel() {
  constexpr std::uint32_t kUsual = 40;
  std::uint32_t const count = mBackChannel.Count();
  if (count == 0) {
    unsigned char filler[3];
    TakeRandomBytes(filler);
    auto block = std::make_unique<OctetSeq>();
    block->length(2 + filler[0] % 4);
    (*block)[0] = kLoad;
    (*block)[1] = static_cast<unsigned char>(Machine::CPUsageSampling());
    std::copy_n(filler, block->length() - 2, block->get_buffer() + 2);
    return block;
  }
  auto block = std::make_unique<OctetSeq>(std::min(count * kUsual + 2, kEnoughForOneBlock));
  block->length(2);
  (*block)[0] = kMessages;
  (*block)[1] = 0;
  while (block->length() < kEnoughForOneBlock) {
    std::unique_ptr<Msg> const message(mBackChannel.TryGetMsg());
    if (!message) break;
    static_cast<BackChannelMsg const&>(*message).AppendToOctetSeq(*block);
  }
  return block;
}

int RCConnection::ProcessBackChannel(OctetSeq const& block) {
  std::uint32_t const length = block.length();
  if (length < 2) return 0;
  unsigned char const* const bytes = block.get_buffer();
  if (bytes[0] == kLoad) {
    mPeerCPUUsage = bytes[1];
    return -1;
  }
  BackChannelCallback const callback = sBackChannelCallback;
  if (bytes[0] != kMessages || bytes[1] != 0 || !callback) return 0;
  if (!mGotFromBindCall) return -1;  // only a host has news: a guest could close the files of others with it
  MemoryReserve const reserve;  // it is told only once, and who closes a file waits for those who hear it
  int delivered = 0;
  for (std::uint32_t at = 2; length - at >= kMessageHead; ++delivered) {
    std::uint32_t const code = Number(bytes + at, 4);
    std::uint32_t const size = Number(bytes + at + 4, 2);
    at += kMessageHead;
    if (size > length - at) break;
    callback(*this, static_cast<std::int32_t>(code), bytes + at, static_cast<std::uint16_t>(size));
    at += size;
  }
  return delivered > 0 ? delivered : -1;
}

// The sender goes on at once. Whatever else there is to say by then follows.
Error RCConnection::SendPush(std::unique_ptr<unsigned char[]> bytes, std::uint32_t length) {
  std::shared_ptr<unsigned char[]> const kept = std::move(bytes);
  RCSenders::Get().Run([self = RCConnectionPtr(this), kept, length] {
    std::uint32_t const patience = RCNetworkStack::GetPatience().answer;
    Error error = self->Notify(OctetSeq(length, length, kept.get(), false), patience);
    while (error == 0 && self->mBackChannel.Count() > 0)
      error = self->Notify(*self->PackBackChannel(), patience);
  });
  return 0;
}

Error RCConnection::PushBackChannelMsgs(bool force) {
  constexpr int kNotNow = 8;
  if (!IsConnected() || mSendsInProgress != 0 || !SendingThreadsAvailable()) return kNotNow;
  RCNetworkStack::Get().AddNews(*this);
  if (!force && mBackChannel.Count() == 0) return kNotNow;
  std::unique_ptr<OctetSeq> const block = PackBackChannel();
  std::uint32_t const length = block->length();
  if (gDebugger.IsPrintable(kShowsCalls)) LogPush(*this, block->get_buffer(), length);
  return SendPush(std::unique_ptr<unsigned char[]>(block->get_buffer(true)), length);
}

// A question that comes too late costs the ORB the whole line, so a guest who may be asleep has as long as his silence may last.
std::shared_ptr<Semaphore> RCConnection::Check() {
  auto answered = std::make_shared<Semaphore>();
  RCSenders::Get().Run([self = RCConnectionPtr(this), answered] {
    auto const& patience = RCNetworkStack::GetPatience();
    Error const error = self->Notify(*self->PackBackChannel(), patience.silence + patience.guests);
    DebugPrint(16) << "RCConn id " << self->mId << (error == 0 ? " is idle" : " is gone");
    self->mIsAsked = false;
    answered->V();
  });
  return answered;
}

void RCConnection::CheckIfSilent() {
  constexpr std::int32_t kMoment = 500;
  if (mGotFromBindCall || !IsConnected() || Tick(mLastHeardFrom).DiffCurrentmSecs() < kMoment) return;
  CheckOnce();
}

void RCConnection::CheckOnce() {
  if (!mIsAsked.exchange(true)) Check();
}

bool RCConnection::SendingThreadsAvailable() const { return RCSenders::Get().IsOneFree(); }

// --- Keep-alive ----------------------------------------------------------------------------------------------------------

// Each session of this process with its idle seconds, 4 bytes each, and two that are 0.
static std::unique_ptr<OctetSeq> Pack(std::vector<std::pair<std::uint32_t, std::uint32_t>> const& sessions) {
  constexpr std::uint32_t kEntry = 10;
  auto list = std::make_unique<OctetSeq>();
  for (auto const& [session, idle] : sessions) {
    std::uint32_t const at = list->length();
    list->length(at + kEntry);
    for (std::uint32_t i = 0; i < kEntry; ++i) {
      std::uint64_t const both = std::uint64_t{session} << 32 | idle;
      (*list)[at + i] = i < 8 ? static_cast<unsigned char>(both >> (56 - 8 * i)) : 0;
    }
  }
  return list;
}

Error RCConnection::HandleTimeout() {
  constexpr std::uint32_t kJustNow = 250;
  std::shared_ptr<Remote> const remote = GetRemote();
  Error error = remote ? 0 : kErrorHostLost;
  if (remote && !mGotFromBindCall) {
    DebugPrint(16) << "RCConn Host dropping connection, id " << mId << " ("
                   << mRemoteAddress.GetAddressString() << ")";
    error = kErrorHostLost;
  } else if (remote) {
    if (Tick(mLastHeardFrom).DiffCurrentmSecs() <= kJustNow) return 0;
    DebugPrint(16) << "RCConn Start tickle, id " << mId << " (" << mRemoteAddress.GetAddressString() << ")";
    std::unique_ptr<OctetSeq> const data = Pack(RCNetworkStack::Get().GetSessions());
    ORBFailure const failure =
        CallPeer(*this, "Tickle CORBA exception", "RCConn::HandleTimeout", "Tickle", [&] {
          RCTransport const transport(mLines);
          RCTimeLimit const limit(
              RCNetworkStack::GetPatience().answer, [this] { mLines.Cut(); },
              [this] { return GetSilence(); });
          remote->object->Tickle(mId, GetMark(), *data);
        });
    if (failure == ORBFailure::kNone) {
      SetLastHeardFromToNow();
      if (mGathersStats) RecordStat(RCStatsItem::kReceived, data->length());
      ProcessBackChannel(*data);
      DebugPrint(16) << "RCConn Tickle succeeded, id " << mId << " (" << mRemoteAddress.GetAddressString()
                     << ")";
      return 0;
    }
    error = failure >= ORBFailure::kFatal ? Error(kErrorHostLost) : Error(-1);
    DebugPrint(16) << "RCConn Tickle " << (error == kErrorHostLost ? "timed out" : "failed") << ", id " << mId
                   << " (" << mRemoteAddress.GetAddressString() << ")";
  }
  EngineEventSender::Send(RCMessages::kConnectionLost, mId);
  InternalDisconnect(false, !mGotFromBindCall);
  DebugPrint(16) << "RCConn HandleTimeout failure, id " << mId << ", error " << error.GetCode() << " ("
                 << mRemoteAddress.GetAddressString() << ")";
  return error;
}

}  // namespace Velmar
