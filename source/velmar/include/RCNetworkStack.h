#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "DBError.h"
#include "RCConnectionList.h"

namespace CORBA {
class ORB;
}
class _objref_RCJKD12;  // the peer's object, as the ORB names it

namespace Velmar {

class HostInfo;
class OndrelBrowser;
class RCTopCallEntry;
class QNCertVerifyCallBackInfo;
class Task;

// What the network answers beside kErrorHostLost and what is wrong with a certificate.
enum RCError : int {
  kErrorNoORB = 20600,
  kErrorPortInUse = 20601,
  kErrorNoHost = 20602,
  kErrorNotEncrypted = 20633,
  kErrorOldProtocol = 8514,
  kErrorOldCertificate = 8550,  // one that everybody has
};

// What the network asks of the floor above about the calls of others. They run on the ORB's threads, many at once, also for one
// guest. Before one is installed all calls are refused.
class VELMAR_EXPORT RCCallRules {
public:
  virtual ~RCCallRules() = default;
  // Whether the peer may make this call now: before a login there is little that he may. Its header is known, nothing else.
  virtual bool MayPerform(RCTransaction const& call) = 0;
  // Runs it with the identity of the session that the header names, which this takes from the thread again, however it ends.
  virtual void PerformAs(RCTransaction const& /*call*/, std::function<void()> const& perform) { perform(); }
  // A guest is about to get an answer, or has been silent for a while: whatever is new for him goes to AddBackChannelMsg.
  virtual void AddNews(RCConnection& /*guest*/) {}
  // The sessions of this process and how many seconds they have been idle, which its hosts are told.
  virtual std::vector<std::pair<std::uint32_t, std::uint32_t>> GetSessions() { return {}; }
  // Once for each connection, when it has ended for whatever reason. On any thread, and under no lock.
  virtual void Disconnected(RCConnection& /*peer*/) {}
};

// The process's part in the client/server protocol: its ORB, the calls that it knows, and its connections. The engine's
// controller has one (HBEngine::Network); it costs nothing before Initialize.
class VELMAR_EXPORT RCNetworkStack {
public:
  explicit RCNetworkStack(std::weak_ptr<MsgQ> engineQueue);
  ~RCNetworkStack();
  RCNetworkStack(RCNetworkStack const&) = delete;
  RCNetworkStack& operator=(RCNetworkStack const&) = delete;
  // The one that there is; makes one without a queue when there is none.
  static RCNetworkStack& Get();

  // --- Calls: all are registered before the first can come ----------------------------------------------------------------
  using Factory = RCTransaction* (*)(RCConnection* connection, unsigned int size, unsigned char* buffer,
                                     unsigned int length);
  void RegisterTransactionClass(signed char opcode, Factory factory, char const* name);
  void RegisterTransactionNameOnly(signed char opcode, char const* name);
  template <class Call>
  void Register(signed char opcode, char const* name) {
    RegisterTransactionClass(
        opcode,
        [](RCConnection* connection, unsigned int size, unsigned char* buffer,
           unsigned int length) -> RCTransaction* { return new Call(connection, size, buffer, length); },
        name);
  }
  std::string GetTransactionName(signed char opcode) const;  // empty without one
  void SetCallRules(RCCallRules* rules) noexcept { mRules = rules; }
  // The length of the reply, which takes the place of the request; 0 for a call that was refused or has failed.
  unsigned int DispatchTransaction(RCConnection* connection, unsigned int size, unsigned char* buffer,
                                   unsigned int length);

  // --- The ORB ---------------------------------------------------------------------------------------------------------------
  // Can be called again and again. 20601: it runs, but as a guest only, since the port is taken or it was started so. 20602:
  // the network is marked as unavailable. 20600: there is no ORB.
  Error Initialize(bool clientOnly);
  Error Initialize(CORBA::ORB* orb, bool clientOnly);  // with the application's own
  Error Uninitialize();                                // ends all connections
  CORBA::ORB* GetORB() const noexcept;
  static Error ConstructORB(CORBA::ORB*& orb, bool clientOnly, unistringSecure const& keyPassphrase);
  static Error DestroyORB(CORBA::ORB* orb);

  // --- Hosts -------------------------------------------------------------------------------------------------------------------
  // Connects, or gives the connection that there is; on a thread of its own, while `task` may be cancelled (1). Certificates are
  // always checked, and what is wrong with one (1636, 20630 to 20647) comes with it in an ErrorCertificate. 20633: the host
  // offers no encryption, and it is not `plainAllowed`. 8514: it speaks an older protocol. 20602: nobody answers.
  DBError BindRemoteConnection(RCNetAddress const& address, RCConnectionPtr& connection, Task& task,
                               QNCertVerifyCallBackInfo* certInfo, bool plainAllowed);
  // The first of several that answers within so many seconds.
  DBError BindAnyRemoteConnection(std::vector<HostInfo> const& hosts, RCConnectionPtr& connection,
                                  unsigned int timeout);
  void SetNewConnectionPerBind(bool on) noexcept { mNewConnectionPerBind = on; }
  bool GetNewConnectionPerBind() const noexcept { return mNewConnectionPerBind; }
  RCConnectionList& GetConnectionList() noexcept { return mConnections; }
  RCConnectionList const& GetConnectionList() const noexcept { return mConnections; }
  static void
  Announce();  // there may be something new for guests, which shall not wait until they ask; any thread
  void DisconnectAllConnections() { mConnections.DisconnectAll(); }
  void DumpConnectionInfo() const;
  // Of addresses that name no port. 5003 at first.
  static void SetRemoteServerPort(unsigned int port);
  static unsigned int GetRemoteServerPort() noexcept { return sServerPort; }

  // --- As a host -----------------------------------------------------------------------------------------------------------------
  // Before Initialize. 0 lets the system choose one; GetListeningPort tells which. The next host of this process takes it
  // again, where it is still free. After a kill such a port may stay taken for a minute: a host to whom guests are to come back has
  // one that was chosen for him.
  static void SetListeningPort(std::uint16_t port) noexcept {
    sListeningPort = port;
    sTakesAnyPort = port == 0;
  }
  static std::uint16_t GetListeningPort() noexcept { return sListeningPort; }
  // A host listens for encrypted connections alone when it has a certificate that somebody has signed for it, and else for plain
  // ones alone. Before Initialize.
  enum Listening : std::uint8_t { kListensByCertificate, kListensPlainly, kListensEncrypted };
  static void SetListening(Listening listening) noexcept { sListening = listening; }
  static Listening GetListening() noexcept { return sListening; }
  void SetNetworkAvailable(bool available) noexcept { mNetworkAvailable = available; }
  bool GetNetworkAvailable() const noexcept { return mNetworkAvailable; }

  // --- Names and addresses of this machine -----------------------------------------------------------------------------------------
  unistring GetHostName() const;  // as others are to see it
  void GetHostName(unistring& name) const { name = GetHostName(); }
  bool SetHostName(unistring const& name);  // announces it anew where the old one was
  unistring GetRegisteredHostName() const;
  void SetRegisteredHostName(unistring const& name);
  static unistring GetHostNameFromCertificate();  // its own; empty for the one that everybody has
  static void GetTCPIPAddresses(unistring& addresses, bool asEndpoints);
  void GetMACAddresses(unistring& addresses);
  unistring GetStandbyAddress() const;
  void SetStandbyAddress(unistring const& address);
  MicroTick GetStackStart() const noexcept { return mStackStart; }
  static bool PlatformIsPortAlreadyInUse();
  static void PlatformInterfaceAddresses(std::vector<std::string>& addresses, bool asEndpoints);
  static void PlatformMACAddresses(unistring& addresses);
  static void PlatformHostName(unistring& name);

  // --- Hosts on the local network, where the system has a service for it -------------------------------------------------------------
  bool DoNetworkRegistration(bool on);  // announces this host, or takes that back
  bool PlatformRegistration(bool on);
  static std::shared_ptr<OndrelBrowser>
  NewLocalHostListBrowser();  // its queue gets HostInfo messages; null: no service
  static void GetLocalHostList(std::vector<HostInfo>& hosts);  // takes three seconds
  static void SetHostCustomAddress(unistring const& address);  // announced in place of the machine's own
  static unistring GetHostCustomAddress();

  // --- Statistics, each since the last look ------------------------------------------------------------------------------------------
  using TopCalls = std::multimap<std::uint64_t, RCTopCallEntry*>;  // by their microseconds
  void SetConnectionStatsGathering(bool statistics, bool topCalls);
  // The slowest calls; null when they are not gathered. They stay until the next look.
  TopCalls const* GatherConnectionStats(std::vector<RCStatsItem>& items);
  static bool IsGatherStatistics() noexcept { return sGatherStatistics; }
  static bool IsGatherTopCalls() noexcept { return sGatherTopCalls; }
  static std::uint32_t GetTopCallsMaximum() noexcept { return sTopCallsMaximum; }
  static void SetTopCallsMaximum(std::uint32_t most) noexcept { sTopCallsMaximum = most; }

  // Milliseconds: how long a host may be silent before it is asked, how much longer a guest may be before he is dropped, and how
  // long either has to answer.
  struct Patience {
    std::atomic<std::uint32_t> silence{60000};
    std::atomic<std::uint32_t> guests{65000};
    std::atomic<std::uint32_t> answer{30000};
  };
  static Patience& GetPatience() noexcept { return sPatience; }

private:
  friend class RCConnection;
  friend class RCConnectionList;
  friend class RPO_i;
  friend struct RCInformation;
  struct ORBHolder;  // what Initialize makes
  struct Attempt;
  struct Binding;
  class BindThread;
  class Performing;

  Error Activate(CORBA::ORB* orb, bool clientOnly, bool isOwn);
  static void NoteListeningPort(bool clientOnly);
  void LeaveToParent();  // what a forked process can't go on with
  RCConnectionPtr BindRemoteConnectionBlocking(RCNetAddress const& address, Error& error, RCLines& lines);
  bool StartBinding(RCNetAddress const& address, std::shared_ptr<Binding> const& binding, bool plainAllowed);
  RCConnectionPtr Accept(RCConnection::Peer const& peer, CRC const& key, _objref_RCJKD12* caller,
                         RCNetAddress const& address, bool marksCalls);
  bool IsIdTaken(std::uint32_t id) const;
  void Disconnected(RCConnection& connection, bool isLost);
  void AddNews(RCConnection& guest);
  std::vector<std::pair<std::uint32_t, std::uint32_t>> GetSessions() const;
  RCTransaction* TransactionFactory(RCConnection* connection, signed char opcode, unsigned int size,
                                    unsigned char* buffer, unsigned int length) const;
  static void AddToTopCalls(RCTransaction const& call, std::uint64_t elapsed, std::uint32_t counted,
                            std::uint32_t slept, std::uint32_t waited);
  static void ClearTopCallsMap();
  _objref_RCJKD12* GetSelf() const noexcept;
  std::string GetObjectName(_objref_RCJKD12* object) const;

  struct Registered {
    Factory factory = nullptr;
    std::string name;
  };
  enum ORBMode : std::uint32_t { kServer, kClientOnly, kNoORB };

  std::weak_ptr<MsgQ> const mEngineQueue;
  std::map<signed char, Registered> mClasses;
  std::atomic<RCCallRules*> mRules{nullptr};
  RCConnectionList mConnections;
  MicroTick const mStackStart = MicroTick::CurrentTick();
  std::atomic<bool> mNetworkAvailable{true};
  std::atomic<bool> mNewConnectionPerBind{false};
  std::atomic<bool> mIsEnding{false};

  std::mutex mBindingMutex;  // guards the three below
  std::condition_variable mBindingsEnded;
  std::uint32_t mBindThreads = 0;
  bool mMayBind = false;
  std::mutex mInitializing;
  std::atomic<ORBMode> mMode{kServer};
  std::unique_ptr<ORBHolder> mHolder;

  mutable std::mutex mMutex;  // guards what follows
  std::uint32_t mNextId = Tick::CurrentmSec();
  unistring mHostName;
  unistring mRegisteredHostName;
  unistring mStandbyAddress;
  unistring mMACAddresses;
  Tick mMACAddressesRead;
  bool mIsRegistered = false;

  static std::atomic<unsigned int> sServerPort;
  static std::atomic<std::uint16_t> sListeningPort;
  static std::atomic<bool> sTakesAnyPort;
  static std::atomic<Listening> sListening;
  static std::atomic<bool> sGatherStatistics;
  static std::atomic<bool> sGatherTopCalls;
  static std::atomic<std::uint32_t> sTopCallsMaximum;
  static Patience sPatience;
  static std::atomic<RCNetworkStack*> sStack;
  static inline unistring sHostCustomAddress;
};

}  // namespace Velmar
