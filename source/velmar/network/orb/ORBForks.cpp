#include "network/orb/ORBForks.h"

#include <atomic>
#include <charconv>
#include <cstring>
#include <new>
#include <utility>

#include <dirent.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <pthread.h>
#include <sys/socket.h>
#include <unistd.h>

#include <omniORB4/CORBA.h>
#include <omniORB4/sslContext.h>

#include <omniORB4/sslConnection.h>
#include <omniORB4/sslEndpoint.h>
#include <omniORB4/tcpConnection.h>
#include <omniORB4/tcpEndpoint.h>
#include <omniORB4/unixConnection.h>
#include <omniORB4/unixEndpoint.h>

#include <omniORB4/internal/giopServer.h>
#include <omniORB4/internal/initialiser.h>

#include "network/orb/ORBInternals.h"
#include "network/orb/RCHerald.h"
#include "network/orb/RCSenders.h"
#include "network/orb/RCTimeLimit.h"
#include "network/orb/RCTransport.h"
#include "support/Thread.h"

// The ORB has these for itself.
OMNI_NAMESPACE_BEGIN(omni)
extern omniAsyncInvoker* orbAsyncInvoker;
extern omniInitialiser& omni_ior_initialiser_;
OMNI_NAMESPACE_END(omni)

namespace Velmar {

namespace {

// --- At the moment of the fork -------------------------------------------------------------------------------------------

std::atomic<std::uint16_t> sServedPort{0};

bool IsServed(int socket) noexcept {
  sockaddr_in6 address{};  // those of IPv4 have their port at the same place
  socklen_t size = sizeof address;
  return ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) == 0 &&
         (address.sin6_family == AF_INET || address.sin6_family == AF_INET6) &&
         ntohs(address.sin6_port) == sServedPort;
}

// The list of lines shall be whole in the new process. There is none before the first ORB.
thread_local omni_tracedmutex* tLines = nullptr;
void HoldLines() noexcept {
  tLines = omni::omniTransportLock;
  if (tLines) tLines->lock();
}
void ReleaseLines() noexcept {
  if (tLines) tLines->unlock();
}

// By its parent's lines the new process would get his answers, and say farewell for him. It has no threads for those who call him, and would
// keep his port and their lines from the next host when this one has ended. Here only the system may be called. What still knows the sockets by
// their numbers may close these, and so they stay in use.
void LeaveLinesToParent() noexcept {
  RCConnection::NoteFork();
  if (!tLines) return;
  int const none = ::open("/dev/null", O_RDWR | O_CLOEXEC);
  for (omni::StrandList* const lines :
       {&omni::giopStrand::active, &omni::giopStrand::active_timedout, &omni::giopStrand::passive}) {
    while (lines->next != lines) {
      auto* const line = static_cast<omni::giopStrand*>(lines->next);
      line->omni::StrandList::remove();
      line->omni::RopeLink::remove();
      if (line->connection) line->connection->incrRefCount();  // what watches it is made anew
      if (int const socket = RCTransport::GetSocket(line); socket >= 0) ::dup3(none, socket, O_CLOEXEC);
    }
  }
  int const list = sServedPort != 0 ? ::open("/proc/self/fd", O_RDONLY | O_DIRECTORY | O_CLOEXEC) : -1;
  alignas(dirent64) char entries[4096];
  for (ssize_t size = 0; list >= 0 && (size = ::getdents64(list, entries, sizeof entries)) > 0;) {
    for (ssize_t at = 0; at < size;) {
      auto const& entry = reinterpret_cast<dirent64 const&>(entries[at]);
      at += entry.d_reclen;
      int number = -1;
      std::from_chars(entry.d_name, entry.d_name + std::strlen(entry.d_name), number);
      if (IsServed(number)) ::dup3(none, number, O_CLOEXEC);
    }
  }
  if (list >= 0) ::close(list);
  ::close(none);
  ReleaseLines();
}

// Sooner than the engine hears of forks: so the lines are held last, and nobody who has them waits for it.
struct HearOfForks {
  HearOfForks() noexcept { ::pthread_atfork(&HoldLines, &ReleaseLines, &LeaveLinesToParent); }
};
[[gnu::init_priority(101)]] HearOfForks const sHearOfForks;

// --- Later ---------------------------------------------------------------------------------------------------------------

// What watches the lines of one kind is woken by a pipe of its own. The former one stays open: a daemon that has closed what its parent had
// may have other files by its numbers.
template <class Watcher, class Line, class... Rest>
void MakeAnew(bool isLeft, Rest... rest) {
  auto* const watcher = static_cast<Watcher*>(Line(-1, rest...).registerMonitor());
  if (isLeft || watcher->isEmpty()) new (watcher) Watcher;
}

pid_t sOwnerOfPipes = ::getpid();

void MakePipes(bool isLeft) {
  if (std::exchange(sOwnerOfPipes, ::getpid()) == ::getpid()) return;
  MakeAnew<omni::tcpActiveCollection, omni::tcpActiveConnection>(isLeft);
  MakeAnew<omni::unixActiveCollection, omni::unixActiveConnection>(isLeft, "");
  MakeAnew<omni::sslActiveCollection, omni::sslActiveConnection>(isLeft, nullptr);
}

}  // namespace

void ORBForks::NotePort(std::uint16_t port) noexcept { sServedPort = port; }

void ORBForks::LeavePipesToParent() { MakePipes(false); }

// The ORB has no end without its threads. So it stays, with all that somebody was just doing, and only what these worked for is made anew.
void ORBForks::LeaveThreadsToParent() {
  RCHerald::Get().LeaveToParent();
  RCSenders::Get().LeaveToParent();
  RCSenders::ForCalls().LeaveToParent();
  RCTimeLimit::LeaveToParent();
  omni::orbAsyncInvoker = new omniAsyncInvoker;
  MakePipes(true);
  // Others must not take this process for its parent. What names him is forgotten where the ORB forgets it at its end.
  omni::omni_ior_initialiser_.detach();
  omni::omni_ior_initialiser_.attach();
  omni::giopServer::singleton() = nullptr;
  omni::orbServer& server = *omni::giopServer::singleton();
  auto& endpoints = const_cast<omni::orbServer::EndpointList&>(omni::omniObjAdapter::listMyEndpoints());
  endpoints.length(0);
  server.instantiate("giop:tcp::0", false, endpoints);
  omni::orbServer::PublishSpecs addresses;
  addresses.length(1);
  addresses[0] = CORBA::string_dup("addr");
  omni::orbServer::EndpointList published;
  server.publish(addresses, false, true, published);
  server.start();
}

}  // namespace Velmar
