#include "ORBThread.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <set>
#include <utility>

#include "RCNetworkStack.h"
#include "network/orb/ORBConfig.h"
#include "network/orb/ORBExceptions.h"
#include "network/orb/ORBInternals.h"
#include "network/orb/RCTransport.h"
#include "support/MemoryReserve.h"
#include "support/SignalBlock.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

// --- What the ORB watches at the end of the process ----------------------------------------------------------------------

// Lines by which a host calls back are watched by a thread for each transport, and what it watches is a static object of the ORB's
// libraries. At an exit() it would write there after the end of that.
class Watched {
public:
  static void Add(omni::giopStrand const& line) {
    sProcess = ::getpid();
    omni::giopActiveCollection* const lines = RCTransport::GetWatched(line);
    for (auto& known : sLines) {
      omni::giopActiveCollection* none = nullptr;
      if (!lines || known == lines || known.compare_exchange_strong(none, lines)) return;
    }
  }
  static void NoteEndOfThread() { ++sEnded; }

  // Later than the static objects of the program, which may still work with hosts, and before those of the ORB.
  ~Watched() {
    constexpr int kLongest = 1000;  // milliseconds
    // There are no threads, or this one was interrupted and may have locks of the ORB.
    if (sProcess != ::getpid() || HBEngine::IsLeftAsItIs()) return;
    omniAsyncInvoker::idle_timeout = 0;  // then it ends at once
    for (omni::giopActiveCollection* const lines : sLines) {
      if (!lines || lines->isEmpty()) continue;
      unsigned const ended = sEnded;
      lines->deactivate();
      for (int i = 0; i < kLongest && sEnded == ended; ++i) ::usleep(1000);
    }
  }

private:
  static inline std::array<std::atomic<omni::giopActiveCollection*>, 3> sLines{};
  static inline std::atomic<unsigned> sEnded{0};
  static inline std::atomic<pid_t> sProcess{0};
};
Watched const sWatched;

// --- The ORB's own threads -----------------------------------------------------------------------------------------------

// The ORB has nobody to tell that there is no memory. It would accept nobody any more, or end the program when somebody leaves.
void RunThread(omni::omniInterceptors::createThread_T::info_T& info) {
  SignalBlock::Begin();
  MemoryReserve::Patience const patience;
  ExternalThread const known(u"OmniORBThread");
  info.run();
  Watched::NoteEndOfThread();
}

// The ORB says nothing of a connection that has ended, but a thread comes back from here a second later.
void ServeConnection(omni::omniInterceptors::assignUpcallThread_T::info_T& info) {
  info.run();
  RCNetworkStack::Get().GetConnectionList().CheckGuests();
}

// The address at the other end of a line, as it travels. Empty: it is on this machine, or has gone.
std::string GetPeer(int line) {
  sockaddr_in6 peer{};  // has room for the others
  socklen_t size = sizeof peer;
  if (::getpeername(line, reinterpret_cast<sockaddr*>(&peer), &size) != 0) return {};
  if (peer.sin6_family == AF_INET6)
    return {reinterpret_cast<char const*>(&peer.sin6_addr), sizeof peer.sin6_addr};
  if (peer.sin6_family != AF_INET) return {};
  return {reinterpret_cast<char const*>(&reinterpret_cast<sockaddr_in const&>(peer).sin_addr),
          sizeof(in_addr)};
}

// Anybody can open lines, as many as he likes. The process needs files besides; the system gives out the lowest free number. And nobody
// keeps others out: each address has at most two thirds of what they leave.
CORBA::Boolean KeepRoomForFiles(omni::omniInterceptors::serverAcceptConnection_T::info_T& info) {
  rlimit most{};
  int const line = RCTransport::GetSocket(&info.strand);
  if (::getrlimit(RLIMIT_NOFILE, &most) != 0 || line < 0) return true;
  std::int64_t const left = static_cast<std::int64_t>(most.rlim_cur / 4 * 3) - line;
  info.reject = left < 0;
  info.why = "too many others are connected";
  if (info.reject || line <= 2 * left) return true;  // as nearly always: he can't have that many
  std::string const peer = GetPeer(line);
  std::int64_t own = 0;
  for (int other = 0; other < line && !peer.empty(); ++other) own += GetPeer(other) == peer;
  info.reject = own > 2 * left;
  return true;
}

// A machine that was switched off amid a call would keep the thread that reads it for ever, and so would a network that has forgotten the
// line while its host worked. Whoever only sleeps loses his place sooner.
void NoticeDeadMachines(omni::giopStrand const& strand) {
  int const line = RCTransport::GetSocket(&strand);
  int const isOn = 1, silence = 120, pause = 20,
            questions = 3;  // seconds; where the line has no such limits it is a local one
  ::setsockopt(line, SOL_SOCKET, SO_KEEPALIVE, &isOn, sizeof isOn);
  ::setsockopt(line, IPPROTO_TCP, TCP_KEEPIDLE, &silence, sizeof silence);
  ::setsockopt(line, IPPROTO_TCP, TCP_KEEPINTVL, &pause, sizeof pause);
  ::setsockopt(line, IPPROTO_TCP, TCP_KEEPCNT, &questions, sizeof questions);
  // Nor is what was sent answered then, and the system would go on sending it for a quarter of an hour.
  unsigned const longest = (silence + pause * questions) * 1000;  // milliseconds
  ::setsockopt(line, IPPROTO_TCP, TCP_USER_TIMEOUT, &longest, sizeof longest);
}

CORBA::Boolean AcceptLine(omni::omniInterceptors::serverAcceptConnection_T::info_T& info) {
  MemoryReserve::Pause const refill;  // the thread that listens has no other end of its work
  NoticeDeadMachines(info.strand);
  return true;
}

CORBA::Boolean NotePeer(omni::omniInterceptors::serverReceiveRequest_T::info_T& info) {
  Thread::Storage::Get<ClientNetAddressThreadStore>().SetNetAddress(info.peeraddress());
  RCTransport::SetServed(&info.giop_s.strand());
  return true;
}

// --- Threads that call ---------------------------------------------------------------------------------------------------

CORBA::Boolean NoteNewLine(omni::omniInterceptors::clientOpenConnection_T::info_T& info) {
  NoticeDeadMachines(info.giop_c.strand());
  Watched::Add(info.giop_c.strand());
  info.reject = !RCTransport::Note(&info.giop_c.strand(), info.peeraddress(), true);
  info.why = "the peer is to be reached encrypted";
  return true;
}

// While its thread works for a guest, a line is looked at 20 times a second: a host that asks him something meanwhile would wait so long
// for each answer. The 2 leaves it alone when its thread has just come back and reads it.
CORBA::Boolean NoteLine(omni::omniInterceptors::clientSendRequest_T::info_T& info) {
  omni::giopStrand& line = info.giop_c.strand();
  RCTransport::Note(&line, info.peeraddress(), false);
  if (!line.isClient()) line.connection->setSelectable(2);
  return true;
}

}  // namespace

char const* ORBConfig::GetSelfThreadPeerAddress() {
  return Thread::Storage::Get<ClientNetAddressThreadStore>().GetNetAddress();
}

void ORBConfig::InitializeThreadTracking() {
  omni::omniInterceptors& interceptors = *omniORB::getInterceptors();
  auto const add = [](auto& list, auto function) {  // once, also for a second ORB
    list.remove(function);
    list.add(function);
  };
  add(interceptors.createThread, &RunThread);
  add(interceptors.assignUpcallThread, &ServeConnection);
  add(interceptors.serverAcceptConnection, &KeepRoomForFiles);
  add(interceptors.serverAcceptConnection, &AcceptLine);
  add(interceptors.serverReceiveRequest, &NotePeer);
  add(interceptors.clientOpenConnection, &NoteNewLine);
  add(interceptors.clientSendRequest, &NoteLine);
}

// --- For applications ----------------------------------------------------------------------------------------------------

ORBThread::ORBThread(CORBA::ORB* orb) : mORB(CORBA::ORB::_duplicate(orb)) {}
ORBThread::~ORBThread() { CORBA::release(mORB); }

void ORBThread::Main() {
  ORBConfig::InitializeThreadTracking();
  static_cast<void>(CallORB("ORBThread::Main", "run()", [&] {
    omni_thread::ensure_self const self;
    omniORB::setMainThread();
    mORB->run();
  }));
}

void OmniThread::Construct() { omni_thread::create_dummy(); }
void OmniThread::Destroy() { omni_thread::release_dummy(); }

}  // namespace Velmar
