// A service that knows the hosts of a network which exists only here.
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <utility>

// Stands for one request to the service. Each waiting answer has one byte in the socket pair, so
// whoever polls ends[0] wakes up once per answer, and DNSServiceProcessResult takes one of each.
struct _DNSServiceRef_t {
  int ends[2];  // readable when there is something to answer
  std::mutex mutex;
  std::deque<std::function<void()>> answers;
  void Answer(std::function<void()> answer) {
    std::lock_guard const lock(mutex);
    // Queued before the byte is written, so whoever reads the byte finds its answer. The byte's
    // value doesn't matter.
    answers.push_back(std::move(answer));
    static_cast<void>(!::write(ends[1], "", 1));
  }
};
using Ref = _DNSServiceRef_t*;

namespace {

struct Host {
  std::string target, text, ipv4, ipv6;
  std::uint16_t port;  // as it travels
};
// Guards the three maps. It is taken before the mutex of a Ref, never after it, as telling a
// browser locks that one too.
std::mutex sMutex;
std::map<std::string, Host> sHosts;
std::map<Ref, std::function<void(std::string const&, bool)>> sBrowsers;
struct Registered {
  std::string name;
  std::function<void(std::int32_t error)> reply;
};
std::map<Ref, Registered> sRegistered;

Ref Make() {
  auto* const made = new _DNSServiceRef_t;
  ::socketpair(AF_UNIX, SOCK_STREAM, 0, made->ends);
  return made;
}
// Needs sMutex to be held. It just queues answers, so no callback of the program runs under the
// lock.
void Tell(std::string const& name, bool isThere) {
  for (auto const& [browser, tell] : sBrowsers) tell(name, isThere);
}

}  // namespace

// C linkage and default visibility give these functions the plain, exported names under which
// callers look for the real ones.
#define FAKE extern "C" [[gnu::visibility("default")]]

FAKE void FakeHost(char const* name, char const* target, std::uint16_t port, std::string const& text,
                   std::string const& ipv4, std::string const& ipv6) {
  std::lock_guard const lock(sMutex);
  // A host of the same name is replaced, and the browsers hear of it once more.
  sHosts[name] = {target, text, ipv4, ipv6, port};
  Tell(name, true);
}
FAKE void FakeGone(char const* name) {
  std::lock_guard const lock(sMutex);
  sHosts.erase(name);
  Tell(name, false);
}
FAKE bool FakeFind(char const* name, std::string& text) {
  std::lock_guard const lock(sMutex);
  auto const found = sHosts.find(name);
  // text stays as it was if nobody has that name.
  if (found != sHosts.end()) text = found->second.text;
  return found != sHosts.end();
}

// Begins anew, and knows nobody any more.
FAKE void FakeRestart() {
  std::lock_guard const lock(sMutex);
  // The exchange empties the map first, so each registration hears of its loss once, and releasing
  // its Ref later no longer touches sHosts. Hosts added by FakeHost remain.
  for (auto const& [ref, registered] : std::exchange(sRegistered, {})) {
    sHosts.erase(registered.name);
    registered.reply(-65537);
  }
}

FAKE int DNSServiceRefSockFD(Ref ref) { return ref->ends[0]; }
FAKE void DNSServiceRefDeallocate(Ref ref) {
  {
    // Under the lock the Ref leaves both maps before it is deleted, so no later Tell or restart
    // can reach it.
    std::lock_guard const lock(sMutex);
    sBrowsers.erase(ref);
    if (auto const registered = sRegistered.find(ref); registered != sRegistered.end()) {
      sHosts.erase(registered->second.name);
      // Comes before the erase below, which destroys the name.
      Tell(registered->second.name, false);
      sRegistered.erase(registered);
    }
  }
  ::close(ref->ends[0]);
  ::close(ref->ends[1]);
  delete ref;
}
FAKE std::int32_t DNSServiceProcessResult(Ref ref) {
  std::function<void()> answer;
  {
    std::lock_guard const lock(ref->mutex);
    char byte;
    // Waits if there is no byte, while holding the mutex that Answer needs, so it is meant for
    // when ends[0] is readable. It fails when the pair has ended.
    if (::read(ref->ends[0], &byte, 1) != 1) return -65537;
    answer = std::move(ref->answers.front());
    ref->answers.pop_front();
  }
  // Called without a lock and from a local copy, so the callback may use this service again and
  // even release ref, which isn't touched afterwards.
  answer();
  return 0;
}
FAKE std::int32_t DNSServiceRegister(Ref* ref, std::uint32_t, std::uint32_t, char const* name, char const*,
                                     char const*, char const*, std::uint16_t port, std::uint16_t length,
                                     void const* text,
                                     void (*reply)(Ref, std::uint32_t, std::int32_t, char const*, char const*,
                                                   char const*, void*),
                                     void* context) {
  *ref = Make();
  // Copies the name, as the answer may run long after the caller's string is gone. It is kept for
  // FakeRestart, which calls it with an error.
  auto const answer = [=, own = *ref, copy = std::string(name)](std::int32_t error) {
    own->Answer([=] { reply(own, 0, error, copy.c_str(), "", "", context); });
  };
  std::lock_guard const lock(sMutex);
  bool const isFree = !sHosts.contains(name);
  if (isFree) {
    // The text is taken by its length, since it may contain zeros.
    sHosts[name] = {"here.local.", std::string(static_cast<char const*>(text), length), {}, {}, port};
    sRegistered[*ref] = {name, answer};
    Tell(name, true);
  }
  // A taken name is reported through the callback, while the function itself returns 0. Such a Ref
  // isn't entered in sRegistered, so releasing it leaves the other's host alone.
  answer(isFree ? 0 : -65548);
  return 0;
}
FAKE std::int32_t DNSServiceBrowse(Ref* ref, std::uint32_t, std::uint32_t, char const* type, char const*,
                                   void (*reply)(Ref, std::uint32_t, std::uint32_t, std::int32_t, char const*,
                                                 char const*, char const*, void*),
                                   void* context) {
  *ref = Make();
  auto const tell = [=, own = *ref, kind = std::string(type)](std::string const& name, bool isThere) {
    // The flag is 2 for a host that is there and 0 for one that has gone. The type is merely
    // handed back: a browser hears of all hosts, whatever it asked for.
    own->Answer([=] { reply(own, isThere ? 2 : 0, 1, 0, name.c_str(), kind.c_str(), "local.", context); });
  };
  std::lock_guard const lock(sMutex);
  // Known hosts are told and the browser is entered under one lock, so a host that comes meanwhile
  // is neither missed nor told twice.
  for (auto const& [name, host] : sHosts) tell(name, true);
  sBrowsers[*ref] = tell;
  return 0;
}
FAKE std::int32_t DNSServiceResolve(Ref* ref, std::uint32_t, std::uint32_t interface, char const* name,
                                    char const*, char const*,
                                    void (*reply)(Ref, std::uint32_t, std::uint32_t, std::int32_t,
                                                  char const*, char const*, std::uint16_t, std::uint16_t,
                                                  unsigned char const*, void*),
                                    void* context) {
  *ref = Make();
  // The host is copied into the answer under the lock: later changes don't show, and the pointers
  // given to reply last just as long as that call.
  std::lock_guard const lock(sMutex);
  (*ref)->Answer([=, own = *ref, host = sHosts[name], full = std::string(name)] {
    reply(own, 0, interface, 0, full.c_str(), host.target.c_str(), host.port,
          static_cast<std::uint16_t>(host.text.size()),
          reinterpret_cast<unsigned char const*>(host.text.data()), context);
  });
  return 0;
}
FAKE std::int32_t DNSServiceQueryRecord(Ref* ref, std::uint32_t, std::uint32_t interface,
                                        char const* fullName, std::uint16_t type, std::uint16_t recordClass,
                                        void (*reply)(Ref, std::uint32_t, std::uint32_t, std::int32_t,
                                                      char const*, std::uint16_t, std::uint16_t,
                                                      std::uint16_t, void const*, std::uint32_t, void*),
                                        void* context) {
  *ref = Make();
  std::lock_guard const lock(sMutex);
  // Type 1 asks for the IPv4 address; any other type gets the IPv6 one.
  std::string const data = type == 1 ? sHosts[fullName].ipv4 : sHosts[fullName].ipv6;
  // Without such an address there is no answer at all, and the Ref never becomes readable, so the
  // caller needs a time limit of his own.
  if (data.empty()) return 0;
  (*ref)->Answer([=, own = *ref, full = std::string(fullName)] {
    reply(own, 2, interface, 0, full.c_str(), type, recordClass, static_cast<std::uint16_t>(data.size()),
          data.data(), 60, context);
  });
  return 0;
}
