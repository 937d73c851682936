#include "network/orb/RCTransport.h"

#include <atomic>
#include <string_view>
#include <utility>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <omniORB4/CORBA.h>

#include <SocketCollection.h>

#include "SSLThreadStorage.h"
#include "network/orb/ORBInternals.h"
#include "support/MemoryReserve.h"

namespace Velmar {

thread_local RCTransport* RCTransport::sCurrent = nullptr;
thread_local omni::giopStrand* RCTransport::sServed = nullptr;

RCTransport::RCTransport(RCLines& lines) : mLines(lines), mOuter(sCurrent) {
  sCurrent = this;
  std::lock_guard const lock(mLines.mMutex);
  mLines.mInUse.push_back(this);
  mIsCut = mLines.mIsCut;
  if (mLines.mIsEncrypted)
    GetSSLThreadStorage(nullptr)->SetHostAddress(mLines.mHost);  // whose certificate it has to be
}

RCTransport::~RCTransport() {
  sCurrent = mOuter;
  {
    std::lock_guard const lock(mLines.mMutex);
    std::erase(mLines.mInUse, this);
  }
  mLines.NoteUse(mLine);
  Take(mLine, nullptr);
}

RCLines::~RCLines() {
  if (mLast) RCTransport::Take(mLast, nullptr);
}

// A guest whose own line has ended may still be reached by another. When he gives up he can't tell, and so he is asked until he calls.
void RCLines::NoteUse(omni::giopStrand* line) {
  std::lock_guard const lock(mMutex);
  if (!mKeepsLast || mIsCut) return;
  if (line && line->isClient() && mLast && !mLast->isClient() && HasLastEnded()) return;
  if (line != mLast) mReceived = 0;
  RCTransport::Take(mLast, line);
}

void RCLines::Cut() {
  std::lock_guard const lock(mMutex);
  mIsCut = true;
  for (RCTransport* const transport : mInUse) transport->Cut();
  if (mLast) RCTransport::Take(mLast, nullptr);
}

namespace {

// The ORB looks at a line only when it is in use.
struct Socket : omni::SocketHolder {
  static int Of(omni::SocketHolder& holder) noexcept { return holder.*&Socket::pd_socket; }
  static omni::SocketCollection* GetOwner(omni::SocketHolder& holder) noexcept {
    return holder.*&Socket::pd_belong_to;
  }
  static void NoteEnd(omni::SocketHolder& holder) noexcept {
    std::atomic_ref(holder.*&Socket::pd_shutdown).store(true, std::memory_order_relaxed);
  }
};

// Whoever reads a line has it locked, also while he waits for the next call.
struct LineReader : omni::giopStream {
  static bool IsAmidCall(omni::GIOP_S& call) noexcept {
    return call.*&LineReader::pd_rdlocked && (call.state() == omni::IOP_S::RequestIsBeingProcessed ||
                                              call.state() == omni::IOP_S::WaitingForReply);
  }
};

// What the system tells of a line. The C library's own tcp_info ends before the bytes, or far behind them.
struct LineState {
  std::uint32_t others[6];
  std::uint32_t unconfirmed;  // packets
  std::uint32_t more[19];
  std::uint64_t speeds[2];
  std::uint64_t delivered;
  std::uint64_t received;
};

}  // namespace

int RCTransport::GetSocket(omni::giopStrand const* line) noexcept {
  auto* const holder = line ? dynamic_cast<omni::SocketHolder*>(line->connection) : nullptr;
  return holder ? Socket::Of(*holder) : -1;
}

omni::giopActiveCollection* RCTransport::GetWatched(omni::giopStrand const& line) noexcept {
  auto* const holder = dynamic_cast<omni::SocketHolder*>(line.connection);
  return holder ? dynamic_cast<omni::giopActiveCollection*>(Socket::GetOwner(*holder)) : nullptr;
}

// The ORB's own Shutdown() tells OpenSSL, too, amid the work of the threads that use the line. One that still sends then might do so for
// ever: OpenSSL refuses without a word to the system, and the ORB takes an EAGAIN that is left of something else for the reason.
void RCTransport::End(omni::giopStrand const& line) noexcept {
  auto* const holder = dynamic_cast<omni::SocketHolder*>(line.connection);
  if (!holder) return;
  ::shutdown(Socket::Of(*holder), SHUT_RDWR);
  Socket::NoteEnd(*holder);
}

void RCTransport::EndUnfinishedCalls() noexcept {
  omni_tracedmutex_lock const transport(*omni::omniTransportLock);
  omni::StrandList& lines = omni::giopStrand::passive;
  for (omni::StrandList* next = lines.next; next != &lines; next = next->next) {
    auto& line = static_cast<omni::giopStrand&>(*next);
    for (omni::giopStreamList* call = line.servers.next; call != &line.servers; call = call->next) {
      if (LineReader::IsAmidCall(static_cast<omni::GIOP_S&>(*call))) End(line);
    }
  }
}

bool RCLines::HasLastEnded() const noexcept {
  pollfd line{RCTransport::GetSocket(mLast), POLLRDHUP, 0};
  return line.fd >= 0 && ::poll(&line, 1, 0) > 0;
}
bool RCLines::HasEnded() {
  std::lock_guard const lock(mMutex);
  return HasLastEnded();
}

// A machine takes what is sent to it also when the peer on it stands still. So that counts only while there is more.
bool RCLines::HasMoved() {
  std::lock_guard const lock(mMutex);
  LineState state{};
  socklen_t size = sizeof state;
  if (::getsockopt(RCTransport::GetSocket(mLast), IPPROTO_TCP, TCP_INFO, &state, &size) != 0) return false;
  std::uint64_t const received = std::exchange(mReceived, state.received);
  std::uint64_t const delivered = std::exchange(mDelivered, state.delivered);
  bool const isKnown = received != 0;
  return isKnown && (received != state.received || (delivered != state.delivered && state.unconfirmed > 0));
}

// Nobody else may have a line that the ORB closes by itself: it would end the thread that does so.
void RCLines::LetGoOfIdle() {
  constexpr CORBA::Long kLast = 3;  // of the steps until then, of five seconds each
  std::lock_guard const lock(mMutex);
  bool isIdle = false;
  if (mLast) {
    omni_tracedmutex_lock const transport(*omni::omniTransportLock);
    isIdle = mLast->idlebeats >= 0 && mLast->idlebeats <= kLast;
  }
  if (isIdle) RCTransport::Take(mLast, nullptr);
}

void RCTransport::Take(omni::giopStrand*& held, omni::giopStrand* line) {
  if (held == line) return;
  MemoryReserve const reserve;  // the ORB wants some to let go of a line, and whoever ends a call can't fail
  omni_tracedmutex_lock const lock(*omni::omniTransportLock);
  if (line) line->connection->incrRefCount();   // the ORB may let go of it meanwhile
  if (held) held->deleteStrandAndConnection();  // when nobody else has it
  held = line;
}

bool RCTransport::Note(omni::giopStrand* line, char const* peer, bool isNew) {
  if (!sCurrent || !line->connection) return true;  // it is about to be opened
  std::lock_guard const lock(sCurrent->mMutex);
  if (isNew || sCurrent->mLine != line) sCurrent->mIsNew = isNew;
  Take(sCurrent->mLine, line);
  sCurrent->mIsEncrypted = peer && std::string_view(peer).starts_with("giop:ssl:");
  if (sCurrent->mIsCut && (isNew || !sCurrent->mLines.mSparesOthers)) End(*line);
  return sCurrent->mIsEncrypted || !sCurrent->mLines.mIsEncrypted;
}

void RCTransport::Cut() {
  std::lock_guard const lock(mMutex);
  mIsCut = true;
  if (mLine) End(*mLine);
}

}  // namespace Velmar
