#pragma once

#include <cstdint>

struct _DNSServiceRef_t;

namespace Velmar {

// The system's service that knows what other machines on the local network offer. Its library is looked for when somebody asks
// first, and the network does without where there is none. On Debian it is Avahi's libavahi-compat-libdnssd1.
class Ondrel {
public:
  using ServiceRef = _DNSServiceRef_t*;
  enum Code : std::int32_t {
    kNoError = 0,
    kServiceNotRunning = -65537,
    kNameConflict = -65548,
    kUnsupported = -65544
  };
  enum Flag : std::uint32_t { kMoreComing = 1, kAdd = 2, kNoAutoRename = 8 };
  enum Status : std::int32_t { kNotTried = -1, kUsable = 0, kNotInstalled = 1, kNotRunning = 2 };

  using RegisterReply = void (*)(ServiceRef, std::uint32_t flags, std::int32_t error, char const* name,
                                 char const* type, char const* domain, void* context);
  using BrowseReply = void (*)(ServiceRef, std::uint32_t flags, std::uint32_t interface, std::int32_t error,
                               char const* name, char const* type, char const* domain, void* context);
  using ResolveReply = void (*)(ServiceRef, std::uint32_t flags, std::uint32_t interface, std::int32_t error,
                                char const* fullName, char const* host, std::uint16_t port,
                                std::uint16_t textLength, unsigned char const* text, void* context);
  using RecordReply = void (*)(ServiceRef, std::uint32_t flags, std::uint32_t interface, std::int32_t error,
                               char const* fullName, std::uint16_t type, std::uint16_t recordClass,
                               std::uint16_t length, void const* data, std::uint32_t seconds, void* context);

  // Each answers kServiceNotRunning without a library.
  static int DNSServiceRefSockFD(ServiceRef reference);
  static void DNSServiceRefDeallocate(ServiceRef reference);
  static std::int32_t DNSServiceProcessResult(ServiceRef reference);
  static std::int32_t DNSServiceRegister(ServiceRef* reference, std::uint32_t flags, std::uint32_t interface,
                                         char const* name, char const* type, char const* domain,
                                         char const* host, std::uint16_t port, std::uint16_t textLength,
                                         void const* text, RegisterReply reply, void* context);
  static std::int32_t DNSServiceBrowse(ServiceRef* reference, std::uint32_t flags, std::uint32_t interface,
                                       char const* type, char const* domain, BrowseReply reply,
                                       void* context);
  static std::int32_t DNSServiceResolve(ServiceRef* reference, std::uint32_t flags, std::uint32_t interface,
                                        char const* name, char const* type, char const* domain,
                                        ResolveReply reply, void* context);
  static std::int32_t DNSServiceQueryRecord(ServiceRef* reference, std::uint32_t flags,
                                            std::uint32_t interface, char const* fullName, std::uint16_t type,
                                            std::uint16_t recordClass, RecordReply reply, void* context);

  static bool IsUsable();
  static Status GetStatus();
  static bool IsServiceAvailable();  // whether the service itself runs
  static char const* sLibraryName;
  static char const* sServiceSocket;  // null: not known, and taken to run

private:
  struct Library;
};

}  // namespace Velmar
