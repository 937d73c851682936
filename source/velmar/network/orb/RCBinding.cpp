#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <deque>
#include <optional>
#include <utility>

#include "HostInfo.h"
#include "IPAddress.h"
#include "OpenSSL.h"
#include "RCNetworkStack.h"
#include "SSLThreadStorage.h"
#include "network/orb/ORBExceptions.h"
#include "network/orb/RCInformation.h"
#include "network/orb/RCSenders.h"
#include "network/orb/RCTimeLimit.h"
#include "network/orb/RCTransport.h"
#include "network/orb/RPO_i.h"
#include "support/Application.h"
#include "support/Debug.h"
#include "support/Locks.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"

namespace Velmar {

// The ORB's address of a host's object: encrypted where the host is, else plain.
std::string BuildCorbalocString(char const* host, unsigned int port, char const* objectKey) {
  std::string const place = std::string(host && *host ? host : "127.0.0.1") + ":" +
                            (port != 0 ? std::to_string(port) : std::string());
  return "corbaloc:ssliop:1.2@" + place + ",iiop:1.2@" + place + objectKey;
}

namespace {

constexpr char const* kObjectKey = "/%ffomniINSPOA%ffQNPOA%00QNRPO";

// Whether anybody listens there. The ORB can't be kept from waiting for a machine that is switched off.
bool IsThere(RCNetAddress const& address, RCLines const& lines) {
  constexpr int kPeriod = 50;
  constexpr std::uint32_t kLongest = 10000;
  addrinfo hints{};
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_flags = AI_NUMERICSERV;
  addrinfo* found = nullptr;
  if (getaddrinfo(address.GetAddressNoBrackets().ToUTF8().c_str(), std::to_string(address.GetPort()).c_str(),
                  &hints, &found) != 0)
    return false;
  int const s = socket(found->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  bool isThere = s >= 0 && connect(s, found->ai_addr, found->ai_addrlen) == 0;
  if (!isThere && s >= 0 && errno == EINPROGRESS) {
    pollfd line{s, POLLOUT, 0};
    for (Tick const begin = Tick::CurrentTick();  // a signal of the application ends the waiting, too
         poll(&line, 1, kPeriod) <= 0 && !lines.IsCut() && begin.DiffCurrentmSecs() < kLongest;) {
    }
    int error = 0;
    socklen_t size = sizeof error;
    isThere =
        (line.revents & POLLOUT) && getsockopt(s, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
  }
  if (s >= 0) close(s);
  freeaddrinfo(found);
  return isThere;
}

// What hosts have shown in their handshakes. Lines are used again, and there is none then.
struct SeenCertificate {
  Certificate certificate;
  int fault = 0;  // which somebody has accepted
};
class SeenCertificates {
public:
  static void Put(unistring const& host, SeenCertificate const& seen) {
    std::lock_guard const lock(sMutex);
    sCertificates[host] = seen;
  }
  static SeenCertificate Get(unistring const& host) {
    std::lock_guard const lock(sMutex);
    auto const found = sCertificates.find(host);
    return found != sCertificates.end() ? found->second : SeenCertificate();
  }

private:
  static inline std::mutex sMutex;
  static inline std::map<unistring, SeenCertificate> sCertificates;
};

// It may have been accepted for a former connection alone, which has left its line: the next line of this one would be refused.
bool IsStillAccepted(SeenCertificate const& seen) {
  SSLThreadStorage& tls = *GetSSLThreadStorage(nullptr);
  if (seen.fault == 0 || tls.GetCertificate().IsValid()) return true;
  tls.SetCertificate(seen.certificate);  // as a handshake does
  tls.SetCertVerifyErrorCode(static_cast<unsigned>(seen.fault));
  QNCertVerifyCallBackInfo* const info = tls.GetQNCertVerifyCallBackInfo();
  if (info) info->SetPeerCert(seen.certificate);
  OpenSSL::CertVerificationCallback const decide = OpenSSL::GetCertVerificationCallback();
  bool const accepted = decide && AskApplication([&] { return decide(seen.certificate, seen.fault, info); });
  if (!accepted && info) info->SetCertVerifyError(seen.fault);
  return accepted;
}

}  // namespace

// --- On the thread that binds --------------------------------------------------------------------------------------------

// One attempt to reach one address of a host.
struct RCNetworkStack::Attempt {
  RCNetworkStack& stack;
  RCNetAddress const& asked;
  RCNetAddress const& address;
  bool const plainAllowed;
  RCLines& lines;
  Error error;
  bool isFinal = false;  // another address would not help
  CRC key = {};          // of the connection that the host has made last
  bool hostMarksCalls = false;

  RCConnectionPtr Run();

private:
  void Refuse(RCJKD12_ptr host, std::uint32_t id, int code) {
    error = code;
    isFinal = true;
    Drop(host, id);
  }
  void Drop(RCJKD12_ptr host, std::uint32_t id) const {
    host->Disconnect(id, RCConnection::MakeMark(key, RCConnection::Caller::kGuest).c_str());
  }
  RCJKD12_var FindHost(RCTransport& transport);
  std::uint32_t Connect(RCJKD12_ptr host, OctetSeq& information);
  RCConnectionPtr FindKnown(RCJKD12_ptr host, std::uint32_t id, RCConnection::Peer const& peer,
                            Certificate const* identity);
  int FindFault(std::uint32_t id, RCConnection::Peer const& peer, RCTransport const& transport) const;
  RCConnectionPtr KeepOne(RCJKD12_ptr host, std::uint32_t id, RCConnection::Peer const& peer,
                          Certificate const* identity);
  RCConnection* Make(RCJKD12_ptr host, std::uint32_t id, RCConnection::Peer const& peer,
                     Certificate const* identity) const;
  bool MayTakeOver(RCConnection const& known, bool isEncrypted) const {
    return !stack.mNewConnectionPerBind && known.IsEncrypted() == isEncrypted &&
           known.GetResolvedAddress().GetPort() == address.GetPort();
  }
  static bool HasConnection(RCJKD12_ptr host, std::uint32_t id, CRC const& key, bool isProven);
  static bool HasConnection(RCConnection const& host, std::uint32_t id, CRC const& key, bool isProven);
};

RCJKD12_var RCNetworkStack::Attempt::FindHost(RCTransport& transport) {
  std::string host;
  address.GetAddressString(host);
  DebugPrint(16) << "RCConn Connecting to: " << address.GetAddressPortString(true) << " ("
                 << asked.GetAddressPortString(false) << ")";
  RCJKD12_var result;
  auto const narrow = [&] {
    RCTimeLimit const limit(GetPatience().answer, [&] { transport.Cut(); });
    CORBA::Object_var const object = stack.GetORB()->string_to_object(
        BuildCorbalocString(host.c_str(), address.GetPort(), kObjectKey).c_str());
    result = RCJKD12::_narrow(object);
  };
  static_cast<void>(transport.CallByAnyLine("BindRemoteConnectionBlocking", "narrow", narrow, [] {
    SSLThreadStorage const& tls = *GetSSLThreadStorage(nullptr);
    return tls.GetLastErrorCode() != 0 || tls.GetCertVerifyErrorCode() != 0;
  }));
  return result;
}

// Hosts choose the numbers of their connections, and two may choose the same. A host's next one is free.
std::uint32_t RCNetworkStack::Attempt::Connect(RCJKD12_ptr host, OctetSeq& information) {
  for (;;) {
    CORBA::String_var reserved;
    RCInformation::Write(information, 0, false);
    std::uint32_t const id = host->Connect(stack.GetSelf(), RPO_i::kMarksCalls, "", information, reserved);
    if (information.length() < CRC::kSize) throw CORBA::BAD_PARAM();
    std::memcpy(key.GetBytes(), information.get_buffer(), CRC::kSize);
    hostMarksCalls = std::strcmp(reserved, RPO_i::kMarksCalls) == 0;
    RCConnectionPtr const own = stack.mConnections.GetAndIncrementIfConnected(id, RCConnectionList::kGuests);
    bool const isOurs = own && own->GetConnectionKey() == key;
    if ((!own || isOurs) && !stack.mConnections.GetAndIncrementIfConnected(id, RCConnectionList::kHosts))
      return id;
    Drop(host, id);
  }
}

// Whether he has it with this process. He doesn't hear the mark of the guest's calls, with which another one could make them. Where he tells
// from where it comes, it must come from here: another host may have connected there, and have passed the number and the key on. One who is
// proven has done no such thing, and may see another address of this machine.
bool RCNetworkStack::Attempt::HasConnection(RCJKD12_ptr host, std::uint32_t id, CRC const& key,
                                            bool isProven) {
  OctetSeq from;
  try {
    host->Tickle(id, RCConnection::MakeMark(key, RCConnection::Caller::kNobody).c_str(), from);
  } catch (CORBA::BAD_PARAM const&) {
    return false;
  }
  std::string const address(from.get_buffer(), from.get_buffer() + from.length());
  return isProven || address.empty() || IPAddress::IsAddressOneOfMine(unistring::FromUTF8(address));
}

// The same of a host that may have fallen silent since: then nobody waits for his answer, and it counts as yes.
bool RCNetworkStack::Attempt::HasConnection(RCConnection const& host, std::uint32_t id, CRC const& key,
                                            bool isProven) {
  constexpr std::int32_t kLongest = 3000;
  struct Question {
    RCLines lines;
    Semaphore answered;
    std::atomic<bool> isRefused{false};
  };
  std::shared_ptr<RCConnection::Remote> const remote = host.GetRemote();
  if (!remote) return false;
  auto const question = std::make_shared<Question>();
  question->lines.SpareOthers();
  if (host.IsEncrypted()) question->lines.Encrypt(host.mLines.GetHost());
  RCSenders::Get().Run([question, remote, id, key, isProven] {
    {
      RCTransport const transport(question->lines);
      RCTimeLimit const limit(GetPatience().answer, [&] { question->lines.Cut(); });
      static_cast<void>(transport.CallByAnyLine(
          "BindRemoteConnectionBlocking", "tickle",
          [&] { question->isRefused = !HasConnection(remote->object, id, key, isProven); },
          [] { return false; }));
    }
    question->answered.V();
  });
  question->answered.P(kLongest);
  return !question->isRefused;
}

// The host may be known under another name, and then this is a connection to him; rather one that can take the place of the new one. What
// hosts say of themselves proves nothing: one that claims to be another would get the logins that are meant for that one, or have it do what
// is meant for his own files. So each of the two must have the connection to the other. Only he has the key of his certificate.
RCConnectionPtr RCNetworkStack::Attempt::FindKnown(RCJKD12_ptr host, std::uint32_t id,
                                                   RCConnection::Peer const& peer,
                                                   Certificate const* identity) {
  std::vector<RCConnectionPtr> known = stack.mConnections.GetHostsLike(peer);
  std::stable_partition(known.begin(), known.end(), [&](RCConnectionPtr const& connection) {
    return MayTakeOver(*connection, identity != nullptr);
  });
  auto const found = std::find_if(known.begin(), known.end(), [&](RCConnectionPtr const& other) {
    bool const haveIdentity = identity && other->IsEncrypted();
    bool const isSame = haveIdentity && *identity == other->GetRemoteIdentity();
    bool const isProven = isSame && identity->IsValid() && !identity->isQNDefaultCertificate();
    return haveIdentity == isSame &&
           HasConnection(host, other->GetConnectionId(), other->GetConnectionKey(), isProven) &&
           HasConnection(*other, id, key, isProven);
  });
  return found != known.end() ? *found : RCConnectionPtr();
}

// 0, or why nothing is wanted of the host.
int RCNetworkStack::Attempt::FindFault(std::uint32_t id, RCConnection::Peer const& peer,
                                       RCTransport const& transport) const {
  if (!transport.IsEncrypted() && transport.HasLine()) {
    // Whoever had shown a wrong certificate might else go on without one.
    SSLThreadStorage const& tls = *GetSSLThreadStorage(nullptr);
    if (int const code = static_cast<int>(tls.GetCertVerifyErrorCode()); code != 0) return code;
    if (!plainAllowed) {
      DebugPrint(16) << "RCConn *dropping* new connection, id " << id
                     << ", NonSSL not allowed to: " << address.GetAddressPortString(true);
      return kErrorNotEncrypted;
    }
  }
  if (peer.protocol >= RCInformation::kLeastProtocol) return 0;
  DebugPrint(16) << "RCConn *dropping* new connection, id " << id << ", old protocol version "
                 << int{peer.protocol} << ", to: " << address.GetAddressPortString(true);
  return kErrorOldProtocol;
}

RCConnection* RCNetworkStack::Attempt::Make(RCJKD12_ptr host, std::uint32_t id,
                                            RCConnection::Peer const& peer,
                                            Certificate const* identity) const {
  auto* const connection = new RCConnection(id, key);
  connection->mMark = RCConnection::MakeMark(key, RCConnection::Caller::kGuest);
  if (hostMarksCalls) connection->mPeersMark = RCConnection::MakeMark(key, RCConnection::Caller::kHost);
  connection->mPeer = peer;
  connection->mGotFromBindCall = true;
  connection->mLines.KeepLast();
  connection->mRequestedAddress = connection->mRemoteAddress = asked;
  connection->mResolvedAddress = address;
  if (identity) {
    connection->mLines.Encrypt(asked.GetAddressPortString(true));
    connection->mRemoteIdentity = *identity;
  }
  connection->SetPeerObject(host, stack);
  return connection;
}

// The new connection, or one that there is to the same host. Another thread may connect to him meanwhile, for another file and by another
// name. What is committed to both is one step by one connection alone.
RCConnectionPtr RCNetworkStack::Attempt::KeepOne(RCJKD12_ptr host, std::uint32_t id,
                                                 RCConnection::Peer const& peer,
                                                 Certificate const* identity) {
  static std::mutex sAdding;
  std::unique_lock lock(sAdding, std::defer_lock);
  RCConnectionPtr known;
  for (std::vector<RCConnectionPtr> hosts; !lock;) {
    hosts = stack.mConnections.GetHostsLike(peer);
    known = FindKnown(host, id, peer, identity);
    if (known && MayTakeOver(*known, identity != nullptr)) {
      DebugPrint(16) << "Bind: RCConn return existing connection, id " << known->GetConnectionId()
                     << " to: " << known->GetRemoteAddress().GetAddressString()
                     << ", and drop new connection id " << id;
      Drop(host, id);
      return known;
    }
    lock.lock();
    if (hosts != stack.mConnections.GetHostsLike(peer)) lock.unlock();
  }
  RCConnectionPtr made = Make(host, id, peer, identity);
  if (known) made->mHostNumber = known->mHostNumber;
  stack.mConnections.Add(made.get());
  DebugPrint(16) << "RCConn Made new connection, id " << id << " to: " << asked.GetAddressPortString(true);
  return made;
}

RCConnectionPtr RCNetworkStack::Attempt::Run() {
  SSLThreadStorage& tls = *GetSSLThreadStorage(nullptr);
  if (!stack.mNewConnectionPerBind) {
    RCConnectionPtr known = stack.mConnections.GetAndIncrementIfConnected(address, true);
    if (known && (plainAllowed || known->IsEncrypted())) {
      DebugPrint(16) << "Bind: RCConn return existing connection, id " << known->GetConnectionId()
                     << " to: " << known->GetRemoteAddress().GetAddressPortString(false);
      return known;
    }
  }
  if (!IsThere(address, lines)) return {};
  RCTransport transport(lines);
  RCJKD12_var const host = FindHost(transport);
  if (lines.IsCut()) return {};  // nobody waits for it any more
  if (CORBA::is_nil(host)) {
    error =
        tls.GetLastErrorCode() != 0 ? tls.GetLastErrorCode() : static_cast<int>(tls.GetCertVerifyErrorCode());
    return {};
  }
  RCConnectionPtr result;
  bool isTooOld = false;
  auto const connect = [&] {
    RCTimeLimit const limit(GetPatience().answer, [&] { transport.Cut(); });
    OctetSeq information;
    std::uint32_t id = 0;
    try {
      id = Connect(host, information);
    } catch (CORBA::BAD_PARAM const&) {
      isTooOld = true;
      throw;
    }
    RCConnection::Peer const peer = RCInformation::Read(information, CRC::kSize);
    bool const isEncrypted = transport.IsEncrypted();
    unistring const name = address.GetAddressPortString(true);
    if (isEncrypted && tls.GetCertificate().IsValid())
      SeenCertificates::Put(name, {tls.GetCertificate(), static_cast<int>(tls.GetCertVerifyErrorCode())});
    if (int const fault = FindFault(id, peer, transport); fault != 0) return Refuse(host, id, fault);
    SeenCertificate const seen = isEncrypted ? SeenCertificates::Get(name) : SeenCertificate();
    if (!IsStillAccepted(seen)) return Refuse(host, id, seen.fault);
    result = KeepOne(host, id, peer, isEncrypted ? &seen.certificate : nullptr);
  };
  // The line that has led to him may be in use again, and another be left of the process that had his address before.
  static_cast<void>(transport.CallByAnyLine("BindRemoteConnectionBlocking", "connect", connect,
                                            [&] { return isTooOld || isFinal; }));
  if (isTooOld) {
    error = kErrorOldProtocol;
    isFinal = true;
  }
  return result;
}

RCConnectionPtr RCNetworkStack::BindRemoteConnectionBlocking(RCNetAddress const& address, Error& error,
                                                             RCLines& lines) {
  error = 0;
  SSLThreadStorage& tls = *GetSSLThreadStorage(nullptr);
  tls.SetLastErrorCode(0);
  if (!GetORB()) return {};
  omni_thread::ensure_self const self;
  RCNetAddress resolved = address;
  resolved.ResolveAddress();
  for (std::size_t i = 0; i < std::max<std::size_t>(resolved.GetResolvedCount(), 1); ++i) {
    RCNetAddress candidate = resolved;
    if (i > 0) candidate.SetAddress(resolved.GetResolvedAddress(i));
    if (candidate.GetAddressString().empty()) {
      DebugPrint(16) << "BindRemoteConnectionBlocking: empty resolvedAddr, iAddr " << i;
      continue;
    }
    Attempt attempt{*this, address, candidate, tls.GetAllowNonSSL(), lines, {}};
    if (RCConnectionPtr connection = attempt.Run()) {
      error = 0;
      return connection;
    }
    if (attempt.error != 0) error = attempt.error;  // it says more than that nobody is at the next address
    if (attempt.isFinal) break;
  }
  return {};
}

// --- On the thread that waits --------------------------------------------------------------------------------------------

namespace {

// Who is told of a certificate may have gone when the handshake comes to it.
class Receiver final : public QNCertVerifyCallBackInfo {
public:
  explicit Receiver(QNCertVerifyCallBackInfo* receiver) : mReceiver(receiver) {}
  void Abandon() {
    std::lock_guard const lock(mMutex);
    mReceiver = nullptr;
  }
  void SetCertVerifyError(int code) override {
    std::lock_guard const lock(mMutex);
    if (mReceiver) mReceiver->SetCertVerifyError(code);
  }
  void SetPeerCert(Certificate const& certificate) override {
    std::lock_guard const lock(mMutex);
    if (mReceiver) mReceiver->SetPeerCert(certificate);
  }
  bool BlockQNDefaultCertificate() const override {
    std::lock_guard const lock(mMutex);
    return !mReceiver || mReceiver->BlockQNDefaultCertificate();
  }

private:
  mutable std::mutex mMutex;
  QNCertVerifyCallBackInfo* mReceiver;
};

}  // namespace

// The answers of threads that bind, and those who look for them. Threads that nobody waits for any more keep it, and their
// connections go with it.
struct RCNetworkStack::Binding {
  struct Answer {
    DBError error;
    RCConnectionPtr connection;
  };
  explicit Binding(QNCertVerifyCallBackInfo* info) : receiver(info), hasReceiver(info != nullptr) {
    lines.SpareOthers();
  }
  std::optional<Answer> Wait(std::int32_t milliseconds) {
    if (!answered.P(milliseconds)) return {};
    std::lock_guard const lock(mutex);
    Answer answer = std::move(answers.front());
    answers.pop_front();
    return answer;
  }

  void Abandon() {  // those who still try it
    receiver.Abandon();
    lines.Cut();
  }

  RCLines lines;
  std::mutex mutex;
  std::deque<Answer> answers;
  Semaphore answered;
  Receiver receiver;
  bool const hasReceiver;
};

class RCNetworkStack::BindThread final : public Thread {
public:
  BindThread(RCNetworkStack& stack, RCNetAddress const& address, std::shared_ptr<Binding> binding,
             bool plainAllowed)
      : mStack(stack), mAddress(address), mBinding(std::move(binding)), mPlainAllowed(plainAllowed) {
    SetName(u"BindConnectionThread");
    std::lock_guard const lock(mStack.mBindingMutex);
    ++mStack.mBindThreads;
  }
  ~BindThread() override {
    mBinding.reset();
    std::lock_guard const lock(mStack.mBindingMutex);
    if (--mStack.mBindThreads == 0) mStack.mBindingsEnded.notify_all();
  }

protected:
  void Main() override {
    MemoryReserve::Patience const patience;  // somebody waits for its answer
    SSLThreadStorage& tls = *GetSSLThreadStorage(this);
    tls.SetHostAddress(mAddress.GetAddressPortString(true));
    tls.SetQNCertVerifyCallBackInfo(mBinding->hasReceiver ? &mBinding->receiver : nullptr);
    tls.SetAllowNonSSL(mPlainAllowed);
    Binding::Answer answer;
    Error error;
    answer.connection = mStack.BindRemoteConnectionBlocking(mAddress, error, mBinding->lines);
    answer.error = error;
    if (error != 0 && tls.GetCertificate().IsValid())
      answer.error = DBError(ErrorCertificate(error.GetCode(), tls.GetCertificate()));
    {
      std::lock_guard const lock(mBinding->mutex);
      mBinding->answers.push_back(std::move(answer));
    }
    mBinding->answered.V();
  }

private:
  RCNetworkStack& mStack;
  RCNetAddress const mAddress;
  std::shared_ptr<Binding> mBinding;
  bool const mPlainAllowed;
};

bool RCNetworkStack::StartBinding(RCNetAddress const& address, std::shared_ptr<Binding> const& binding,
                                  bool plainAllowed) {
  auto thread = std::make_unique<BindThread>(*this, address, binding, plainAllowed);
  {
    std::lock_guard const lock(mBindingMutex);  // whoever ends the stack waits for all that are there by then
    if (!mMayBind) return false;
  }
  if (!thread->Start(true)) return false;
  static_cast<void>(thread.release());  // it frees itself
  return true;
}

DBError RCNetworkStack::BindRemoteConnection(RCNetAddress const& address, RCConnectionPtr& connection,
                                             Task& task, QNCertVerifyCallBackInfo* certInfo,
                                             bool plainAllowed) {
  connection = {};
  auto const binding = std::make_shared<Binding>(certInfo);
  if (!StartBinding(address, binding, plainAllowed)) return kErrorNoHost;
  std::optional<Binding::Answer> answer;
  bool isWanted = true;
  while (isWanted && !answer) {
    answer = binding->Wait(TaskHandler::kUpdateInterval);
    isWanted = answer || (task.Continue() && !Thread::CurrentThread()->IsTerminated());
  }
  binding->Abandon();
  if (!answer) return kErrorCancelled;
  connection = std::move(answer->connection);
  return answer->error != 0 || connection ? answer->error : DBError(kErrorNoHost);
}

DBError RCNetworkStack::BindAnyRemoteConnection(std::vector<HostInfo> const& hosts,
                                                RCConnectionPtr& connection, unsigned int timeout) {
  constexpr std::int32_t kBetweenStarts = 10;
  connection = {};
  auto const binding = std::make_shared<Binding>(nullptr);
  Tick const begin = Tick::CurrentTick();
  std::size_t started = 0;
  std::size_t failed = 0;
  DBError error;
  struct Abandon {
    ~Abandon() { binding.Abandon(); }
    Binding& binding;
  } const abandon{*binding};
  while (failed < hosts.size()) {
    std::uint32_t const passed = begin.DiffCurrentmSecs();
    if (passed >= timeout * 1000) return kErrorNoHost;
    std::int32_t patience = static_cast<std::int32_t>(timeout * 1000 - passed);
    if (started < hosts.size()) {
      if (!StartBinding(hosts[started++].address, binding, true)) ++failed;
      patience = kBetweenStarts;
    }
    std::optional<Binding::Answer> answer = binding->Wait(patience);
    if (!answer) continue;
    if (answer->connection) {
      connection = std::move(answer->connection);
      return 0;
    }
    ++failed;
    error = answer->error;
  }
  return error != 0 ? error : DBError(kErrorNoHost);
}

}  // namespace Velmar
