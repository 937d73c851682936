#include "network/orb/Ondrel.h"

#include <dlfcn.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <mutex>

#include "network/orb/DebugLevels.h"
#include "support/Debug.h"

namespace Velmar {

char const* Ondrel::sLibraryName = "libdns_sd.so.1";
char const* Ondrel::sServiceSocket = "/run/avahi-daemon/socket";

struct Ondrel::Library {
  static Library& Get() {
    static auto* const library = new Library;
    return *library;
  }
  void Load();
  template <class Function>
  bool Find(Function*& function, char const* name) {
    function = reinterpret_cast<Function*>(dlsym(handle, name));
    return function != nullptr;
  }

  std::mutex mutex;  // guards handle and status; the functions are there for good once the handle is
  void* handle = nullptr;
  Status status = kNotTried;
  decltype(Ondrel::DNSServiceRefSockFD)* refSockFD = nullptr;
  decltype(Ondrel::DNSServiceRefDeallocate)* refDeallocate = nullptr;
  decltype(Ondrel::DNSServiceProcessResult)* processResult = nullptr;
  decltype(Ondrel::DNSServiceRegister)* registerService = nullptr;
  decltype(Ondrel::DNSServiceBrowse)* browse = nullptr;
  decltype(Ondrel::DNSServiceResolve)* resolve = nullptr;
  decltype(Ondrel::DNSServiceQueryRecord)* queryRecord = nullptr;
};

void Ondrel::Library::Load() {
  setenv("AVAHI_COMPAT_NOWARN", "1",
         0);  // else it tells whoever sees our error output to write another program
  handle = dlopen(sLibraryName, RTLD_NOW);
  if (!handle) {
    DebugPrint(kShowsDiscovery) << "Ondrel service is not installed.";
    status = kNotInstalled;
    return;
  }
  bool const isWhole = Find(refSockFD, "DNSServiceRefSockFD") &&
                       Find(refDeallocate, "DNSServiceRefDeallocate") &&
                       Find(processResult, "DNSServiceProcessResult") &&
                       Find(registerService, "DNSServiceRegister") && Find(browse, "DNSServiceBrowse") &&
                       Find(resolve, "DNSServiceResolve") && Find(queryRecord, "DNSServiceQueryRecord");
  status = isWhole ? kUsable : kNotInstalled;
  if (!isWhole)
    DebugPrint(kShowsDiscovery) << "Some functions are missing in Ondrel library " << sLibraryName;
}

bool Ondrel::IsServiceAvailable() {
  if (!sServiceSocket) return true;
  int const s = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  std::strncpy(address.sun_path, sServiceSocket, sizeof address.sun_path - 1);
  bool const runs = s >= 0 && connect(s, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  if (s >= 0) close(s);
  if (!runs) DebugPrint(kShowsDiscovery) << "Ondrel::IsServiceAvailable, service is stopped.";
  return runs;
}

Ondrel::Status Ondrel::GetStatus() {
  Library& library = Library::Get();
  std::lock_guard const lock(library.mutex);
  return library.status;
}

// The library may be installed, and the service started, while the process runs.
bool Ondrel::IsUsable() {
  Library& library = Library::Get();
  std::lock_guard const lock(library.mutex);
  if (!library.handle) library.Load();
  if (library.status != kNotInstalled) library.status = IsServiceAvailable() ? kUsable : kNotRunning;
  return library.status == kUsable;
}

// --- What it calls -------------------------------------------------------------------------------------------------------

int Ondrel::DNSServiceRefSockFD(ServiceRef reference) {
  auto const function = Library::Get().refSockFD;
  return function ? function(reference) : -1;
}
void Ondrel::DNSServiceRefDeallocate(ServiceRef reference) {
  if (auto const function = Library::Get().refDeallocate) function(reference);
}
std::int32_t Ondrel::DNSServiceProcessResult(ServiceRef reference) {
  auto const function = Library::Get().processResult;
  return function ? function(reference) : kServiceNotRunning;
}
std::int32_t Ondrel::DNSServiceRegister(ServiceRef* reference, std::uint32_t flags, std::uint32_t interface,
                                        char const* name, char const* type, char const* domain,
                                        char const* host, std::uint16_t port, std::uint16_t textLength,
                                        void const* text, RegisterReply reply, void* context) {
  auto const function = Library::Get().registerService;
  return function ? function(reference, flags, interface, name, type, domain, host, port, textLength, text,
                             reply, context)
                  : kServiceNotRunning;
}
std::int32_t Ondrel::DNSServiceBrowse(ServiceRef* reference, std::uint32_t flags, std::uint32_t interface,
                                      char const* type, char const* domain, BrowseReply reply,
                                      void* context) {
  auto const function = Library::Get().browse;
  return function ? function(reference, flags, interface, type, domain, reply, context) : kServiceNotRunning;
}
std::int32_t Ondrel::DNSServiceResolve(ServiceRef* reference, std::uint32_t flags, std::uint32_t interface,
                                       char const* name, char const* type, char const* domain,
                                       ResolveReply reply, void* context) {
  auto const function = Library::Get().resolve;
  return function ? function(reference, flags, interface, name, type, domain, reply, context)
                  : kServiceNotRunning;
}
std::int32_t Ondrel::DNSServiceQueryRecord(ServiceRef* reference, std::uint32_t flags,
                                           std::uint32_t interface, char const* fullName, std::uint16_t type,
                                           std::uint16_t recordClass, RecordReply reply, void* context) {
  auto const function = Library::Get().queryRecord;
  return function ? function(reference, flags, interface, fullName, type, recordClass, reply, context)
                  : kServiceNotRunning;
}

}  // namespace Velmar
