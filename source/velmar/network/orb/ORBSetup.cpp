#include <algorithm>
#include <filesystem>
#include <memory>
#include <string>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <omniORB4/CORBA.h>

#include <omniORB4/BiDirPolicy.h>
#include <omniORB4/omniObjRef.h>

#include "IPAddress.h"
#include "OpenSSL.h"
#include "RCNetworkStack.h"
#include "SSLThreadStorage.h"
#include "network/orb/DebugLevels.h"
#include "network/orb/ORBConfig.h"
#include "network/orb/ORBExceptions.h"
#include "network/orb/ORBForks.h"
#include "network/orb/ORBHolder.h"
#include "network/orb/ORBInternals.h"
#include "network/orb/QNSSLContext.h"
#include "network/orb/RCHerald.h"
#include "network/orb/RCSenders.h"
#include "network/orb/RCTimeLimit.h"
#include "network/orb/RCTransport.h"
#include "network/orb/RPO_i.h"
#include "support/ApplicationInfo.h"
#include "support/Certificate.h"
#include "support/Debug.h"
#include "support/File.h"
#include "support/MemoryReserve.h"
#include "support/SignalBlock.h"
#include "support/Thread.h"

namespace Velmar {

namespace {

// --- TLS -----------------------------------------------------------------------------------------------------------------

// The certificate that everybody has is refused with an error of its own.
int CheckDefaultCertificate(int isGood, X509_STORE_CTX* context) {
  if (isGood) return isGood;
  Certificate peer;
  STACK_OF(X509) const* const chain = X509_STORE_CTX_get0_untrusted(context);
  if (sk_X509_num(chain) < 1 || !peer.Init(sk_X509_value(chain, 0))) {
    DebugPrint(57) << "Cannot Init Server cert";
    return 0;
  }
  if (peer.isQN11DefaultCertificate())
    GetSSLThreadStorage(Thread::CurrentThread())->SetLastErrorCode(kErrorOldCertificate);
  return isGood;
}

// Guests check their hosts. A guest shows a certificate of his own, too, but his login says who he is.
int CheckPeer(X509_STORE_CTX* context, void* argument) {
  auto* const line =
      static_cast<SSL*>(X509_STORE_CTX_get_ex_data(context, SSL_get_ex_data_X509_STORE_CTX_idx()));
  if (line && SSL_is_server(line)) {
    X509_STORE_CTX_set_error(context, X509_V_OK);
    return 1;
  }
  return OpenSSL::CertVerifyCallback(context, argument);
}

// Whether somebody has signed this host's certificate for it; each installation makes one for itself, which nobody trusts. What is
// there but can't be read may be signed, too. A service that was started with another user's home doesn't even see the folder, and has none.
bool HasCertificateOfItsOwn(UniversalPath const& file) {
  Certificate own;
  if (own.Init(OpenSSL::LoadCertFromPEMFile(file).get()))
    return !own.isQNDefaultCertificate() && !own.IsSelfSigned();
  std::error_code isHidden;
  return File(file).Open(File::kPermissionProbe) != kErrorDoesNotExist &&
         std::filesystem::exists(std::filesystem::path(file.StdioPath()).parent_path(), isHidden);
}

bool ListensEncrypted(UniversalPath const& certificate) {
  RCNetworkStack::Listening const wish = RCNetworkStack::GetListening();
  if (wish != RCNetworkStack::kListensByCertificate) return wish == RCNetworkStack::kListensEncrypted;
  return HasCertificateOfItsOwn(certificate);
}

// --- The ORB -------------------------------------------------------------------------------------------------------------

void SetOptions(ORBConfig& config) {
  config.SetDefaultConfig();
  config.InsertKeyValuePair("serverTransportRule", std::string("*\tssl,tcp,bidir"));
  // A process may have many users. With few threads for it its next call would wait until somebody's has ended, and so would the question
  // whether this host lives.
  constexpr int kMostCalls = 1000;
  config.InsertKeyValuePair("maxServerThreadPerConnection", kMostCalls);
  config.InsertKeyValuePair("maxServerThreadPoolSize", kMostCalls);
  config.InsertKeyValuePair("inConScanPeriod", 145);
  config.InsertKeyValuePair("outConScanPeriod", 80);
  config.InsertKeyValuePair("resolveNamesForTransportRules", 0);   // else "[fe80::1%eth0]" suits none of them
  config.InsertKeyValuePair("idleThreadTimeout", 1);               // see ServeConnection
  config.InsertKeyValuePair("verifyObjectExistsAndType", 0);       // no RCTransport could end that question
  config.InsertKeyValuePair("clientConnectTimeOutPeriod", 10000);  // a machine that is there answers sooner
}

// The ORB has the signal ignored from its beginning on. An application that has a handler for it keeps that.
struct BrokenPipeHandler {
  BrokenPipeHandler() noexcept { ::sigaction(SIGPIPE, nullptr, &former); }
  ~BrokenPipeHandler() {
    if (former.sa_handler != SIG_DFL) ::sigaction(SIGPIPE, &former, nullptr);
  }
  struct sigaction former;
};

CORBA::ORB_ptr InitializeORB(std::vector<std::string>& arguments) {
  ORBForks::LeavePipesToParent();
  std::vector<char*> pointers;
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  int count = static_cast<int>(pointers.size());
  SignalBlock const signals;
  BrokenPipeHandler const handler;
  return CORBA::ORB_init(count, pointers.data(), "omniORB4");
}

// Where it is only switched off, as in most containers, there are sockets for it, but the ORB finds no address to listen at.
bool KnowsIPv6() {
  int const s = ::socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (s >= 0) ::close(s);
  return s >= 0 && !IPAddress::GetAddressList(IPAddress::kFamilyIPv6, true, false).empty();
}

// Where the ORB listens, as "giop:tcp:[::]:5003": for IPv4, too.
void AddEndpoint(std::vector<std::string>& arguments, bool isEncrypted) {
  std::uint16_t const port = RCNetworkStack::GetListeningPort();
  arguments.push_back("-ORBendPoint");
  arguments.push_back(std::string(isEncrypted ? "giop:ssl:" : "giop:tcp:") +
                      (KnowsIPv6() ? "[::]:" : "0.0.0.0:") + (port != 0 ? std::to_string(port) : ""));
}

}  // namespace

Error RCNetworkStack::ConstructORB(CORBA::ORB*& orb, bool clientOnly, unistringSecure const& keyPassphrase) {
  orb = nullptr;
  DebugPrint(kShowsSetup) << "RCNetworkStack::ConstructORB() starts, client only = " << int{clientOnly};
  if (!clientOnly && PlatformIsPortAlreadyInUse()) {
    if (!sTakesAnyPort) return kErrorPortInUse;
    sListeningPort = 0;
  }
  Directory const folder = OpenSSL::GetDefaultPemDirectory(ApplicationInfo::GetApplicationType(),
                                                           ApplicationInfo::GetVersionString());
  // Also where it has failed there is a context, if only the machine's roots are missing.
  static_cast<void>(QNSSLContext::SetUp(folder, keyPassphrase, nullptr));
  QNSSLContext const* const context = QNSSLContext::GetCAFile() ? QNSSLContext::GetInstance(false) : nullptr;
  char const* const keyFile = QNSSLContext::GetKeyFile();
  bool const isEncrypted =
      !clientOnly && ListensEncrypted(keyFile ? UniversalPath(unistring::FromUTF8(keyFile))
                                              : QNCertificateStore(folder, {}).GetSecurityCertFilePath());
  // Without a context guests go on, and hosts whose guests expect nothing else.
  if (context ? !QNSSLContext::HasGoodFiles() : isEncrypted) {
    DebugPrint(2) << "RCNetworkStack::ConstructORB() can't use the certificates.";
    return -1;
  }
  ORBConfig config(u"velmar_omniORB.txt");
  SetOptions(config);
  // This machine is reached by the shortest way.
  std::vector<std::string> arguments{"velmar", "-ORBclientTransportRule", "localhost unix,ssl,tcp"};
  config.MergeORBConfig(arguments);
  if (!clientOnly) AddEndpoint(arguments, isEncrypted);
  QNSSLContext::SetVerifyMode(SSL_VERIFY_PEER);
  QNSSLContext::SetVerifyCallback(&CheckDefaultCertificate);
  DebugPrint(kShowsSetup) << "RCNetworkStack::ConstructORB() Initialize ORB.";
  ORBFailure const failure = CallORB("RCNetworkStack::ConstructORB", "init", [&] {
    orb = InitializeORB(arguments);
    if (CORBA::is_nil(orb)) DebugPrint(2) << "RCNetworkStack::ConstructORB() ORB_init returns nil.";
    ORBConfig::InitializeThreadTracking();
    if (!context || !context->get_SSL_CTX()) return;
    SSL_CTX_set_cipher_list(context->get_SSL_CTX(), OpenSSL::kDefaultClientCiphers);
    SSL_CTX_set_cert_verify_callback(context->get_SSL_CTX(), &CheckPeer, nullptr);
    SSL_CTX_set_info_callback(context->get_SSL_CTX(), &OpenSSL::SSL_info_callback);
  });
  if (failure == ORBFailure::kNone) return 0;
  Error const error = failure == ORBFailure::kSystem  ? Error(kErrorPortInUse)
                      : failure == ORBFailure::kCorba ? Error(kErrorNoORB)
                                                      : Error(-1);
  DebugPrint(kShowsSetup) << "RCNetworkStack::ConstructORB() caught a CORBA exception " << failure
                          << ", mapping to error " << error.GetCode();
  return error;
}

Error RCNetworkStack::DestroyORB(CORBA::ORB* orb) {
  constexpr int kNotDone = 65535;
  DebugPrint(kShowsSetup) << "RCNetworkStack::DestroyORB()";
  int result = kNotDone;
  if (orb) {
    DebugPrint(kShowsSetup) << "RCNetworkStack::DestroyORB() ORB is not null, destroy it.";
    if (CallORB("RCNetworkStack::DestroyORB", "destroy", [&] { orb->destroy(); }) == ORBFailure::kNone)
      result = 0;
    QNSSLContext::Forget();
  }
  DebugPrint(kShowsSetup) << "RCNetworkStack::DestroyORB() returns " << result;
  return result;
}

// --- Our object ----------------------------------------------------------------------------------------------------------

CORBA::ORB* RCNetworkStack::GetORB() const noexcept { return mHolder ? mHolder->orb.in() : nullptr; }
RCJKD12_ptr RCNetworkStack::GetSelf() const noexcept {
  return mHolder ? mHolder->self.in() : RCJKD12::_nil();
}

// Where it lives, as its own process has said. The ORB adds the line on which a reference has come, so that the same object has
// another text on each.
std::string RCNetworkStack::GetObjectName(RCJKD12_ptr object) const {
  if (!mHolder || CORBA::is_nil(object)) return {};
  omniIOR_var const reference = object->_PR_getobj()->_getIOR();
  IOP::TaggedProfileList const& profiles = reference->iopProfiles();
  for (CORBA::ULong i = 0; i < profiles.length(); ++i) {
    if (profiles[i].tag != IOP::TAG_INTERNET_IOP) continue;
    return {reinterpret_cast<char const*>(profiles[i].profile_data.get_buffer()),
            profiles[i].profile_data.length()};
  }
  return {};
}

// The ORB listens on a thread of its own. Where the system gives none it says so in its log alone, and nobody would get in.
static void WaitForThread() {
  constexpr int kMostTries = 100;
  for (int i = 1;; ++i) {
    try {
      return std::thread([] {}).join();
    } catch (std::system_error const&) {
      if (i == kMostTries) throw CORBA::NO_RESOURCES();
    }
    Thread::Sleep(10);  // others end meanwhile
  }
}

void RCNetworkStack::ORBHolder::Activate(RCNetworkStack& stack) {
  SignalBlock const signals;
  WaitForThread();
  CORBA::Object_var object = orb->resolve_initial_references("omniINSPOA");
  PortableServer::POA_var const root = PortableServer::POA::_narrow(object);
  PortableServer::POAManager_var manager = root->the_POAManager();
  manager->activate();
  CORBA::PolicyList policies;
  policies.length(3);
  policies[0] = root->create_lifespan_policy(PortableServer::PERSISTENT);
  policies[1] = root->create_id_assignment_policy(PortableServer::USER_ID);
  CORBA::Any both;
  both <<= BiDirPolicy::BOTH;
  policies[2] = orb->create_policy(BiDirPolicy::BIDIRECTIONAL_POLICY_TYPE, both);
  adapter = root->create_POA("QNPOA", PortableServer::POAManager::_nil(), policies);
  for (char const* const each : {"QNRPO", name.c_str()}) {
    PortableServer::ObjectId_var const id = PortableServer::string_to_ObjectId(each);
    auto* const servant = new RPO_i(stack, adapter);
    adapter->activate_object_with_id(id, servant);
    servant->_remove_ref();  // the adapter has it
  }
  NameSelf();
  manager = adapter->the_POAManager();
  manager->activate();
}

void RCNetworkStack::ORBHolder::NameSelf() {
  self = RCJKD12::_nil();  // the ORB would give it again, with its former address
  PortableServer::ObjectId_var const id = PortableServer::string_to_ObjectId(name.c_str());
  CORBA::Object_var const object = adapter->id_to_reference(id);
  self = RCJKD12::_narrow(object);
}

// The system may have chosen it. A guest listens, too, for what his host has to say.
void RCNetworkStack::NoteListeningPort(bool clientOnly) {
  _CORBA_Unbounded_Sequence_String const& endpoints = omni::omniObjAdapter::listMyEndpoints();
  for (CORBA::ULong i = 0; i < endpoints.length(); ++i) {
    std::string const endpoint = endpoints[i].in();  // "giop:tcp:[::]:5003", or of a socket file
    DebugPrint(16) << "RCConn Listening at: " << endpoint;
    if (!endpoint.starts_with("giop:tcp:") && !endpoint.starts_with("giop:ssl:")) continue;
    auto const port = static_cast<std::uint16_t>(std::stoul(endpoint.substr(endpoint.rfind(':') + 1)));
    if (!clientOnly) sListeningPort = port;
    ORBForks::NotePort(port);
  }
}

namespace {

// A forked process has no engine's thread that would do it.
class TicklingThread final : public Thread {
public:
  unistring GetName() const override { return u"Velmar::RCNetworkStack::TicklingThread"; }

protected:
  void Main() override {
    constexpr std::uint32_t kPause = 1000;
    for (;; Sleep(kPause)) {
      MemoryReserve::Patience const patience;  // it has nobody to tell
      static_cast<void>(RCNetworkStack::Get().GetConnectionList().TickleAConnection());
    }
  }
};

}  // namespace

void RCNetworkStack::LeaveToParent() {
  mHolder->process = ::getpid();
  static_cast<void>(CallORB("RCNetworkStack::LeaveToParent", "start", [&] {
    ORBForks::LeaveThreadsToParent();
    mHolder->NameSelf();
  }));
  mMode = kClientOnly;
  NoteListeningPort(true);
  {
    std::lock_guard const lock(mBindingMutex);
    mBindThreads = 0;
  }
  auto thread = std::make_unique<TicklingThread>();
  if (thread->Start(true)) static_cast<void>(thread.release());  // it frees itself
}

Error RCNetworkStack::Initialize(CORBA::ORB* orb, bool clientOnly) {
  std::lock_guard const lock(mInitializing);
  return Activate(orb, clientOnly, false);
}

Error RCNetworkStack::Activate(CORBA::ORB* orb, bool clientOnly, bool isOwn) {
  constexpr std::size_t kBuffer = 1 << 20;  // a usual piece of a transfer goes through in one
  if (!orb) mMode = kNoORB;
  if (mMode == kNoORB) return kErrorNoORB;
  if (mHolder) return 0;
  mMode = clientOnly ? kClientOnly : kServer;
  auto holder = std::make_unique<ORBHolder>();
  holder->orb = CORBA::ORB::_duplicate(orb);
  holder->isOwn = isOwn;
  if (omni::giopStream::bufferSize < kBuffer) omni::giopStream::bufferSize = kBuffer;
  mHolder = std::move(holder);
  ORBFailure const failure =
      CallORB("RCNetworkStack::Initialize", "narrow", [&] { mHolder->Activate(*this); });
  if (failure == ORBFailure::kNone) {
    NoteListeningPort(clientOnly);
    if (!clientOnly) RCHerald::Get().Start();
    std::lock_guard const lock(mBindingMutex);
    mMayBind = true;
    return 0;
  }
  if (isOwn) static_cast<void>(DestroyORB(orb));
  mHolder.reset();
  return failure >= ORBFailure::kCorba ? Error(kErrorNoORB) : Error(-1);
}

// Whoever comes first makes it, and the others wait. Its end waits for calls of others, which may be about to reach somebody.
Error RCNetworkStack::Initialize(bool clientOnly) {
  std::unique_lock lock(mInitializing, std::try_to_lock);
  while (!lock && !mIsEnding) {
    Thread::Sleep(1);
    static_cast<void>(lock.try_lock());
  }
  if (!lock) return kErrorNoHost;
  if (mHolder && mHolder->process != ::getpid()) LeaveToParent();
  if (mMode == kNoORB) return kErrorNoORB;
  if (!mNetworkAvailable) return kErrorNoHost;
  if (mHolder) return !clientOnly && mMode == kClientOnly ? Error(kErrorPortInUse) : Error();
  unistringSecure const passphrase(unistring::FromUTF8(OpenSSL::GetDefaultCertificatePassword()));
  auto const start = [&](bool asClient) {
    CORBA::ORB_ptr orb = nullptr;
    Error error = ConstructORB(orb, asClient, passphrase);
    CORBA::ORB_var const owner = orb;
    if (error == 0) error = Activate(orb, asClient, true);
    return error;
  };
  Error error = start(clientOnly);
  if (error != 0 && !clientOnly && sTakesAnyPort && sListeningPort != 0) {
    sListeningPort = 0;  // somebody has taken it since it was free
    error = start(false);
  }
  if (error == 0 || clientOnly) return error;
  return start(true) == 0 || error == kErrorPortInUse ? Error(kErrorPortInUse) : error;
}

Error RCNetworkStack::Uninitialize() {
  constexpr std::uint32_t kLongestFarewell = 3000;
  std::lock_guard const lock(mInitializing);
  if (!mHolder) {
    mConnections.RemoveAll();
    return 0;
  }
  struct Ending {
    explicit Ending(std::atomic<bool>& isEnding) : flag(isEnding) { flag = true; }
    ~Ending() { flag = false; }
    std::atomic<bool>& flag;
  } const ending(mIsEnding);
  if (mMode == kServer) static_cast<void>(DoNetworkRegistration(false));
  {
    std::unique_lock lock(mBindingMutex);
    mMayBind = false;
    mBindingsEnded.wait(lock, [&] { return mBindThreads == 0; });
  }
  RCHerald::Get().Stop();
  auto const endConnections = [&] {
    mConnections.RemoveAll();
    RCTimeLimit::Hurry(kLongestFarewell);
    RCSenders::ForCalls().Stop();
    RCSenders::Get().Stop();
    RCTimeLimit::Stop();
  };
  endConnections();
  // Whoever still calls must not keep us. The ORB would keep the limit for all calls after the next start, too.
  omni_time_t const former = omni::orbParameters::clientCallTimeOutPeriod;
  omniORB::setClientCallTimeout(sPatience.answer);
  // So many seconds the ORB waits for its own threads. On a busy machine they need more than its usual 5, and whoever it has given up keeps
  // it from listening again in this process.
  CORBA::ULong const formerPatience = std::exchange(omni::orbParameters::scanGranularity, 20);
  Error result;
  ORBFailure const failure = CallORB("RCNetworkStack::Uninitialize", "destroy", [&] {
    PortableServer::POAManager_var const manager = mHolder->adapter->the_POAManager();
    {
      RCTimeLimit const limit(kLongestFarewell, &RCTransport::EndUnfinishedCalls);  // it waits for them
      manager->deactivate(true, true);
    }
    endConnections();  // guests could still come, and what they have here must not outlive the engine
    while (RCConnection::sCalling != 0) Thread::Sleep(1);  // their lines are cut
    mHolder->adapter->destroy(true, true);
  });
  if (mHolder->isOwn) result = DestroyORB(mHolder->orb);
  ORBForks::NotePort(0);
  mHolder.reset();
  omni::orbParameters::scanGranularity = formerPatience;
  omni::orbParameters::clientCallTimeOutPeriod = former;
  return failure == ORBFailure::kNone ? result : Error(-1);
}

}  // namespace Velmar
