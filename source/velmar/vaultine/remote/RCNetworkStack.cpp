#include "vaultine/remote/RCNetworkStack.h"

#include <cstring>
#include <set>

#include <omniORB4/BiDirPolicy.h>
#include <omniORB4/giopEndpoint.h>
#include <omniORB4/omniInterceptors.h>
#include <omniORB4/sslContext.h>
// The last one needs the others.
// clang-format off
#include <omniORB4/internal/giopRope.h>
#include <omniORB4/internal/giopStream.h>
#include <omniORB4/internal/giopStrand.h>
#include <omniORB4/internal/giopStreamImpl.h>
#include <omniORB4/internal/GIOP_C.h>
// clang-format on

#include "support/ApplicationInfo.h"
#include "support/Debug.h"
#include "support/Machine.h"
#include "support/Random.h"
#include "support/Scsu.h"
#include "support/Thread.h"
#include "vaultine/remote/RCSenders.h"

namespace Velmar {

namespace {

constexpr std::uint8_t kProtocol = 15;
constexpr std::uint8_t kLeastProtocol = 10;
constexpr std::uint32_t kLonger = 65000;  // a guest may be silent than he leaves his host alone; milliseconds
constexpr std::uint32_t kMostBytes = 2'097'152;  // in one message of the ORB

// The guests for whom this thread has worked since the ORB gave it to a connection.
thread_local std::set<std::uint32_t> tServed;

// The ORB says nothing of a connection that ends. But its thread comes back from here then: whoever does not answer any more
// is gone, and must not keep his locks for minutes.
void ServeConnection(omni::omniInterceptors::assignUpcallThread_T::info_T& info) {
  tServed.clear();
  info.run();
  for (std::uint32_t const id : std::exchange(tServed, {})) RCNetworkStack::Get().CheckGuest(id);
}

// On the thread of the call for which the ORB connects.
thread_local std::string tOpened;
CORBA::Boolean NoteTransport(omni::omniInterceptors::clientOpenConnection_T::info_T& info) {
  tOpened = info.peeraddress();
  RCNetworkStack::Get().AddTransport(info.peeraddress(), info.giop_c.strand().connection);
  return true;
}

class RPO_i final : public POA_RCJKD12 {
public:
  CORBA::ULong Connect(RCJKD12_ptr caller, char const*, char const*, OctetSeq& information,
                       CORBA::String_out out) override {
    out = CORBA::string_dup("");
    return RCNetworkStack::Get().Accept(caller, information);
  }
  void Tickle(CORBA::ULong id, char const*, OctetSeq& data) override {
    Use const use(id);
    data.length(2);
    data[0] = 254;
    data[1] = static_cast<CORBA::Octet>(Machine::CPUsageSampling());
  }
  void Disconnect(CORBA::ULong id, char const*) override {
    if (std::shared_ptr<RCConnection> const connection = RCNetworkStack::Get().Find(id)) {
      connection->Disconnect(false);
      RCNetworkStack::Get().Lose(*connection);
    }
  }
  void Perform(CORBA::ULong id, char const*, CORBA::ULong capacity, OctetSeq& call,
               OctetSeq_out back) override {
    Use const use(id);
    std::uint32_t const length = call.length();
    capacity = std::max(std::min(capacity, kMostBytes), length);
    call.length(capacity);
    call.length(RCNetworkStack::Get().Dispatch(*use.connection, capacity, call.get_buffer(), length));
    std::string news;
    if (RCNetworkStack::Get().pack) RCNetworkStack::Get().pack(*use.connection, news);
    if (news.empty()) news = {'\xFE', static_cast<char>(Machine::CPUsageSampling())};
    OctetSeq_var answer = new OctetSeq;
    answer->length(static_cast<CORBA::ULong>(news.size()));
    std::memcpy(answer->get_buffer(), news.data(), news.size());
    back = answer._retn();
  }
  void Notify(CORBA::ULong id, char const*, OctetSeq const& data, OctetSeq_out back) override {
    Use const use(id, true);
    back = new OctetSeq;
    if (data.length() >= 2 && data[0u] >= 254) return use.connection->ProcessBackChannel(data);
    OctetSeq own(data);
    std::uint32_t const length = own.length();
    RCNetworkStack::Get().Dispatch(*use.connection, length, own.get_buffer(), length);
  }
  CORBA::Boolean Reconnect(CORBA::ULong, RCJKD12_ptr, char const*) override { return false; }

private:
  struct Use {
    explicit Use(CORBA::ULong id, bool isHost = false) : connection(RCNetworkStack::Get().Find(id, isHost)) {
      if (!connection || !connection->IsConnected()) throw CORBA::BAD_PARAM();
      ++connection->calls;
      connection->lastHeard = RCNetworkStack::Now();
      tServed.insert(id);
    }
    ~Use() {
      if (connection) --connection->calls;
    }
    std::shared_ptr<RCConnection> const connection;
  };
};

std::string BuildCorbaloc(std::string const& host, std::uint16_t port) {
  std::string const place = (host.empty() ? "127.0.0.1" : host) + ":" + std::to_string(port);
  return "corbaloc:ssliop:1.2@" + place + ",iiop:1.2@" + place + "/%ffomniINSPOA%ffQNPOA%00QNRPO";
}

}  // namespace

RCNetworkStack& RCNetworkStack::Get() {
  static auto* const stack = new RCNetworkStack;
  return *stack;
}

Error RCNetworkStack::Initialize(bool clientOnly, Options const& options) {
  std::lock_guard const lock(mMutex);
  if (!CORBA::is_nil(mORB)) return 0;
  try {
    static std::string certificate, authorities;
    certificate = options.certificate;
    authorities = options.authorities;
    bool const hasTLS = !authorities.empty();
    if (hasTLS) {
      sslContext::certificate_authority_file = authorities.c_str();
      sslContext::key_file = certificate.c_str();  // the ORB's library wants one of guests, too
      sslContext::key_file_password = "";
      sslContext::verify_mode = clientOnly ? SSL_VERIFY_PEER : SSL_VERIFY_NONE;
    }
    std::vector<std::string> texts{"velmar",
                                   "-ORBclientTransportRule",
                                   "* ssl,tcp,bidir",
                                   "-ORBserverTransportRule",
                                   "* ssl,tcp,bidir",
                                   "-ORBofferBiDirectionalGIOP",
                                   "1",
                                   "-ORBacceptBiDirectionalGIOP",
                                   "1",
                                   "-ORBmaxGIOPConnectionPerServer",
                                   "10",
                                   "-ORBmaxServerThreadPerConnection",
                                   "10",
                                   "-ORBsupportPerThreadTimeOut",
                                   "1",
                                   "-ORBidleThreadTimeout",
                                   "1",
                                   "-ORBoneCallPerConnection",
                                   "0"};
    if (char const* const trace = std::getenv("VELMAR_ORB_TRACE"))
      texts.insert(texts.end(), {"-ORBtraceLevel", trace});
    if (!clientOnly) {
      texts.push_back("-ORBendPoint");
      texts.push_back((hasTLS ? "giop:ssl:[::]:" : "giop:tcp:[::]:") + std::to_string(options.port));
    }
    std::vector<char*> arguments;
    for (std::string& text : texts) arguments.push_back(text.data());
    int count = static_cast<int>(arguments.size());
    mORB = CORBA::ORB_init(count, arguments.data(), "omniORB4");
    omniORB::getInterceptors()->assignUpcallThread.add(&ServeConnection);
    omniORB::getInterceptors()->clientOpenConnection.add(&NoteTransport);
    CORBA::Object_var object = mORB->resolve_initial_references("omniINSPOA");
    PortableServer::POA_var const root = PortableServer::POA::_narrow(object);
    PortableServer::POAManager_var manager = root->the_POAManager();
    manager->activate();
    CORBA::PolicyList policies;
    policies.length(3);
    policies[0] = root->create_lifespan_policy(PortableServer::PERSISTENT);
    policies[1] = root->create_id_assignment_policy(PortableServer::USER_ID);
    CORBA::Any both;
    both <<= BiDirPolicy::BOTH;
    policies[2] = mORB->create_policy(BiDirPolicy::BIDIRECTIONAL_POLICY_TYPE, both);
    mAdapter = root->create_POA("QNPOA", PortableServer::POAManager::_nil(), policies);
    manager = mAdapter->the_POAManager();
    manager->activate();
    PortableServer::ObjectId_var const id = PortableServer::string_to_ObjectId("QNRPO");
    auto* const servant = new RPO_i;
    mAdapter->activate_object_with_id(id, servant);
    servant->_remove_ref();
    object = mAdapter->id_to_reference(id);
    mSelf = RCJKD12::_narrow(object);
    RCConnectionAccess::Install(*this);
    return 0;
  } catch (CORBA::Exception const& exception) {
    DebugPrint(2) << "RCNetworkStack::Initialize() caught a CORBA exception " << exception._name();
  } catch (omniORB::fatalException const& exception) {
    DebugPrint(2) << "RCNetworkStack::Initialize() caught " << exception.errmsg();
  }
  mORB = CORBA::ORB::_nil();
  return 20601;
}

void RCNetworkStack::AddTransport(char const* peer, omni::giopConnection* connection) {
  {
    omni_tracedmutex_lock const lock(*omni::omniTransportLock);
    connection->incrRefCount();  // the ORB may let go of it meanwhile
  }
  std::lock_guard const lock(mTransportMutex);
  mTransports.emplace(peer, connection);
}

void RCNetworkStack::CutTransports(std::string const& peer) {
  std::vector<omni::giopConnection*> cut;
  {
    std::lock_guard const lock(mTransportMutex);
    std::erase_if(mTransports, [&](auto const& transport) {
      if (!peer.empty() && transport.first != peer) return false;
      cut.push_back(transport.second);
      return true;
    });
  }
  for (omni::giopConnection* const connection : cut) {
    connection->Shutdown();
    omni_tracedmutex_lock const lock(*omni::omniTransportLock);
    connection->decrRefCount();
  }
}

void RCNetworkStack::Uninitialize() {
  mPushes = {};
  std::map<std::uint32_t, std::shared_ptr<RCConnection>> hosts, guests;
  {
    std::lock_guard const lock(mMutex);
    hosts.swap(mHosts);
    guests.swap(mGuests);
    mPlaces.clear();
  }
  // Each tells its peer, and not under the mutex: the peer may be this process.
  for (auto& [id, host] : hosts) {
    host->Disconnect(true);
    if (host->IsHeld()) mHeld.push_back(std::move(host));
  }
  hosts.clear();
  for (auto& [id, guest] : guests) {
    guest->Disconnect(true);
    if (mLost) mLost(*guest);
    if (guest->IsHeld()) mHeld.push_back(std::move(guest));
  }
  guests.clear();
  if (CORBA::is_nil(mORB)) return;
  CutTransports({});
  RCSenders::Get().Stop();
  mORB->destroy();
  mORB = CORBA::ORB::_nil();
}

// --- The connect exchange ----------------------------------------------------------------------------------

namespace {

void PutText(std::string& bytes, unistring const& text) {
  std::string compressed = SCSUCompressFromUnistring(text);
  if (compressed.size() > 250) compressed.resize(250);
  bytes += static_cast<char>(compressed.size());
  bytes += compressed;
}

struct Reader {
  std::uint8_t Byte() {
    if (at >= bytes.size()) throw CORBA::BAD_PARAM();
    return static_cast<std::uint8_t>(bytes[at++]);
  }
  unistring Text() {
    std::size_t const length = Byte();
    if (length > bytes.size() - at) throw CORBA::BAD_PARAM();
    unistring text;
    SCSUExpandToUnistring(bytes.substr(at, length), text);
    at += length;
    return text;
  }
  std::string_view bytes;
  std::size_t at = 0;
};

struct Information {
  explicit Information(std::string_view bytes) {
    Reader reader{bytes};
    executable = reader.Byte();
    application = reader.Byte();
    name = reader.Text();
    reader.Text();
    version = reader.Text();
    addresses = reader.Text();
    reader.Byte();
    protocol = reader.Byte();
    persistentId = reader.Text();
    reader.Text();
    reader.Text();
  }
  std::uint8_t executable, application, protocol;
  unistring name, version, addresses, persistentId;
};

}  // namespace

void RCNetworkStack::WriteInformation(OctetSeq& to, std::uint32_t at, bool refused) {
  std::string bytes;
  bytes += static_cast<char>(ApplicationInfo::GetExecutableType());
  bytes += static_cast<char>(std::max(1, ApplicationInfo::GetApplicationType()));
  PutText(bytes, Machine::GetComputerName());
  PutText(bytes, {});
  PutText(bytes, ApplicationInfo::GetVersionString());
  PutText(bytes, {});
  bytes += '\0';
  bytes += static_cast<char>(refused ? 0 : kProtocol);
  PutText(bytes, Machine::GetPersistentID());
  PutText(bytes, {});
  PutText(bytes, {});
  to.length(at + static_cast<std::uint32_t>(bytes.size()));
  std::memcpy(to.get_buffer() + at, bytes.data(), bytes.size());
}

std::uint32_t RCNetworkStack::Accept(RCJKD12_ptr caller, OctetSeq& information) {
  Information const guest({reinterpret_cast<char const*>(information.get_buffer()), information.length()});
  if (guest.protocol < 6) throw CORBA::BAD_PARAM();
  unsigned char key[16];
  if (!Random_Bytes(key, sizeof key)) throw CORBA::BAD_PARAM();
  std::lock_guard const lock(mMutex);
  std::uint32_t const id = mNextId;
  mNextId += 3;
  auto const connection = std::make_shared<RCConnection>(id, key, caller, false);
  connection->remoteName = guest.name;
  connection->lastHeard = Now();
  CORBA::String_var const object = mORB->object_to_string(caller);
  connection->remoteObject = object.in();
  mGuests.emplace(id, connection);
  information.length(16);
  std::memcpy(information.get_buffer(), key, sizeof key);
  WriteInformation(information, 16, guest.protocol < kLeastProtocol);
  DebugPrint(16) << "RCConn Got new connection, id " << id << " from: " << guest.name;
  return id;
}

std::shared_ptr<RCConnection> RCNetworkStack::Find(std::uint32_t id, bool isHost) {
  std::lock_guard const lock(mMutex);
  auto const& connections = isHost ? mHosts : mGuests;
  auto const found = connections.find(id);
  return found != connections.end() ? found->second : nullptr;
}

Error RCNetworkStack::Bind(std::string const& host, std::uint16_t port, RCConnectionPtr& connection) {
  omni_thread::ensure_self const self;
  std::string const place = host + ":" + std::to_string(port);
  {
    std::lock_guard const lock(mMutex);
    if (auto const known = mPlaces.find(place); known != mPlaces.end()) {
      auto const found = mHosts.find(known->second);
      if (found != mHosts.end() && found->second->IsConnected()) {
        connection = found->second.get();
        return 0;
      }
    }
  }
  try {
    omniORB::setClientThreadCallTimeout(30000);
    tOpened.clear();
    CORBA::Object_var const object = mORB->string_to_object(BuildCorbaloc(host, port).c_str());
    RCJKD12_var const peer = RCJKD12::_narrow(object);
    if (CORBA::is_nil(peer)) return 20602;
    OctetSeq information;
    CORBA::String_var text;
    std::uint32_t id = 0;
    for (bool isTaken = true; isTaken;) {
      WriteInformation(information, 0, false);
      id = peer->Connect(mSelf, "", "", information, text);
      std::shared_ptr<RCConnection> const other = Find(id, true);
      isTaken = other && other->IsConnected();  // another host has chosen the same: this one's next is free
      if (isTaken) peer->Disconnect(id, "");
    }
    omniORB::setClientThreadCallTimeout(0);
    if (information.length() < 16) return 20602;
    Information const told(
        {reinterpret_cast<char const*>(information.get_buffer()) + 16, information.length() - 16});
    if (told.protocol < kLeastProtocol) return 8514;
    auto const made = std::make_shared<RCConnection>(id, information.get_buffer(), peer, true);
    made->remoteName = told.name;
    made->lastHeard = Now();
    std::lock_guard const lock(mMutex);
    if (!tOpened.empty()) mPeers[place] = tOpened;
    made->transport = mPeers[place];
    // A host that was started again begins with the same ids.
    std::shared_ptr<RCConnection> former = std::exchange(mHosts[id], made);
    if (former && former->IsHeld()) mHeld.push_back(std::move(former));
    mPlaces[place] = id;
    connection = made.get();
    return 0;
  } catch (CORBA::Exception const& exception) {
    DebugPrint(2) << "BindRemoteConnectionBlocking caught a CORBA exception " << exception._name();
  }
  omniORB::setClientThreadCallTimeout(0);
  return 20602;
}

void RCNetworkStack::StartPushes() {
  if (mPushes.joinable()) return;
  mPushes = std::jthread([this](std::stop_token const& stop) {
    while (!stop.stop_requested()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(250));
      std::vector<std::shared_ptr<RCConnection>> guests;
      {
        std::lock_guard const lock(mMutex);
        for (auto const& [id, connection] : mGuests) {
          if (connection->IsConnected() && connection->calls == 0) guests.push_back(connection);
        }
      }
      for (auto const& guest : guests) {
        if (Now() - guest->lastHeard > silence + kLonger) {
          guest->Disconnect(false);
          Lose(*guest);
          continue;
        }
        if (!hasNews || !hasNews(*guest) || guest->isPushing.exchange(true)) continue;
        RCSenders::Get().Run([this, guest] {  // one that stands still keeps nobody else from his
          if (!guest->Push(patience)) Lose(*guest);
          guest->isPushing = false;
        });
      }
      std::shared_ptr<RCConnection> silent;
      {
        std::lock_guard const lock(mMutex);
        for (auto const& [id, connection] : mHosts) {
          if (connection->IsConnected() && Now() - connection->lastHeard > silence) silent = connection;
        }
      }
      if (silent) silent->Tickle();
    }
  });
}

// A question that comes too late costs the ORB the whole connection, so one who may be asleep has as long as silence may last.
void RCNetworkStack::CheckGuest(std::uint32_t id) {
  std::shared_ptr<RCConnection> const connection = Find(id);
  if (!connection || !connection->IsConnected() || connection->isPushing.exchange(true)) return;
  RCSenders::Get().Run([=, this] {
    bool const isThere = connection->Push(silence + kLonger, true);
    DebugPrint(16) << "RCConn id " << connection->GetId() << (isThere ? " is idle" : " is gone");
    if (!isThere) Lose(*connection);
    connection->isPushing = false;
  });
}

// --- Calls of others ---------------------------------------------------------------------------------------

std::uint32_t RCNetworkStack::Dispatch(RCConnection& connection, std::uint32_t capacity,
                                       unsigned char* buffer, std::uint32_t length) {
  if (length < RCTransaction::kHeaderSize) return 0;
  auto const found = mClasses.find(static_cast<std::int8_t>(buffer[0]));
  if (found == mClasses.end()) return 0;
  std::unique_ptr<RCTransaction> const call = found->second.factory(connection, capacity, buffer, length);
  if (!call->ValidTransaction()) return 0;
  thread_local ExternalThread const known(u"OmniORBThread");
  try {
    call->Perform();
    return call->HasFailed() ? 0 : call->GetLength();
  } catch (std::exception const& exception) {
    DebugPrint(2) << "Remote call " << found->second.name << " ended by " << exception.what();
  }
  return 0;
}

}  // namespace Velmar
