#include "network/orb/RPO_i.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include <omniORB4/CORBA.h>

#include <omniORB4/callHandle.h>
#include <omniORB4/omniObjRef.h>

#include "IPAddress.h"
#include "network/orb/ORBConfig.h"
#include "network/orb/ORBInternals.h"
#include "network/orb/RCInformation.h"
#include "network/orb/RCTransport.h"
#include "support/Debug.h"
#include "support/MemoryReserve.h"
#include "support/Random.h"

namespace Velmar {

// --- Who calls -----------------------------------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t kMostBytes = 2'097'152;  // in one message of the ORB

// The address of the call that the thread serves, as "192.0.2.1:49152" or "[2001:db8::1]:49152".
std::string GetCallersAddress() {
  std::string const endpoint = ORBConfig::GetSelfThreadPeerAddress();
  if (endpoint.empty() || endpoint.starts_with("giop:unix:")) return "127.0.0.1";
  std::size_t const second = endpoint.find(':', endpoint.find(':') + 1);
  std::string address = endpoint.substr(second + 1);
  constexpr std::string_view kMapped = "[::ffff:";  // an IPv4 address on the line of both
  std::size_t const close = address.find(']');
  if (!address.starts_with(kMapped) || close == address.npos) return address;
  address.erase(close, 1);
  return address.substr(kMapped.size());
}

// The numbers of connections can be guessed, so whoever names one has to call from the machine at its other end. All of this
// machine's own addresses count as one; names tell nothing.
bool ComesFrom(RCConnection const& connection) {
  auto const toAddress = [](unistring const& text) {
    IPAddress const address = IPAddress::ParseAddress(text);
    bool const isIPv6 = address.GetAddressType() == IPAddress::kIPv6;
    std::vector<unistring> const own =
        RCNetAddress::GetLocalAddressList(isIPv6 ? IPAddress::kFamilyIPv6 : IPAddress::kFamilyIPv4);
    unistring const plain = address.GetAddress(false);
    bool const isOwn = plain.starts_with(u"127.") || plain == u"::1" ||
                       std::find(own.begin(), own.end(), plain) != own.end();
    return isOwn ? unistring(u"127.0.0.1") : plain;
  };
  RCNetAddress const& other =
      connection.GotFromBindCall() ? connection.GetResolvedAddress() : connection.GetRemoteAddress();
  if (!IPAddress(other.GetAddressNoBrackets()).IsValidIPAddress()) return connection.GotFromBindCall();
  RCNetAddress const caller(unistring::FromASCII(GetCallersAddress()));
  return toAddress(other.GetAddressString()) == toAddress(caller.GetAddressString());
}

// Of a caller's reference, which stays in memory as long as his connection. Of its addresses the ORB makes up to ten times as much.
std::size_t GetSize(RCJKD12_ptr caller) {
  if (CORBA::is_nil(caller)) return 0;
  omniIOR_var const reference = caller->_PR_getobj()->_getIOR();
  IOP::TaggedProfileList const& profiles = reference->iopProfiles();
  std::size_t size = std::strlen(reference->repositoryID()) + profiles.length() * sizeof(IOP::TaggedProfile);
  for (CORBA::ULong i = 0; i < profiles.length(); ++i) size += profiles[i].profile_data.length();
  return size;
}

}  // namespace

RCConnectionPtr RPO_i::Find(std::uint32_t id, char const* mark) const {
  auto const find = [&](RCConnectionList::Peers peers) {
    RCConnectionPtr const found = mStack.GetConnectionList().GetAndIncrementIfConnected(id, peers);
    bool const isCaller = found && (found->mPeersMark.empty() || found->mPeersMark == mark);
    return isCaller ? found : RCConnectionPtr();
  };
  // Both ends of a connection from a process to itself have one number.
  RCConnectionPtr connection = find(RCConnectionList::kGuests);
  if (!connection) connection = find(RCConnectionList::kHosts);
  if (!connection) return {};
  // A thread of the ORB mostly serves one line.
  static thread_local RCConnection const* sKnown = nullptr;
  static thread_local std::uint32_t sKnownId = 0;
  static thread_local std::string sKnownCaller;
  char const* const caller = ORBConfig::GetSelfThreadPeerAddress();
  if (sKnown == connection.get() && sKnownId == id && sKnownCaller == caller) return connection;
  if (!ComesFrom(*connection)) return {};
  sKnown = connection.get();
  sKnownId = id;
  sKnownCaller = caller;
  return connection;
}

// Another one who has connected here may have told him its number and mark as his own. So he hears from where it comes, when he calls from
// elsewhere.
bool RPO_i::Knows(std::uint32_t id, char const* mark, OctetSeq& from) const {
  RCConnectionPtr const guest =
      mStack.GetConnectionList().GetAndIncrementIfConnected(id, RCConnectionList::kGuests);
  if (!guest || RCConnection::MakeMark(guest->GetConnectionKey(), RCConnection::Caller::kNobody) != mark)
    return false;
  std::string const address =
      ComesFrom(*guest) ? std::string() : guest->GetRemoteAddress().GetAddressNoBrackets().ToUTF8();
  from.length(static_cast<CORBA::ULong>(address.size()));
  std::copy(address.begin(), address.end(), from.get_buffer());
  return true;
}

// A call of somebody who is connected, until its end.
class RPO_i::Upcall {
public:
  Upcall(RPO_i const& servant, std::uint32_t id, char const* mark) : mConnection(servant.Find(id, mark)) {
    if (!mConnection) throw CORBA::BAD_PARAM();
    mConnection->mHasCalled = true;
    omni::giopStrand* const line = RCTransport::TakeServed();
    // While a thread works for his process, its line is looked at 20 times a second: all its other users would wait so long for each answer.
    if (line && mConnection->HasTransactions()) line->connection->setSelectable(2);
    if (!mConnection->GotFromBindCall()) mConnection->mLines.NoteUse(line);
  }
  ~Upcall() { mConnection->SetLastHeardFromToNow(); }
  RCConnection* operator->() const noexcept { return mConnection.get(); }
  RCConnection* get() const noexcept { return mConnection.get(); }

  void Count(std::uint32_t received, std::uint32_t sent) const {
    if (!mConnection->GetStatsGathering()) return;
    mConnection->RecordStat(RCStatsItem::kReceived, received);
    mConnection->RecordStat(RCStatsItem::kSent, sent);
  }

private:
  RCConnectionPtr const mConnection;
};

// --- What they call ------------------------------------------------------------------------------------------------------

// Where there is no memory to tell him even that, the ORB leaves the line as it is, and he would wait until it looks for idle ones.
static void EndLineWithoutAnswer(omniCallHandle const& call) noexcept {
  MemoryReserve::Pause const others;  // need it for more
  if (std::unique_ptr<char[]>(new (std::nothrow) char[omni::giopStream::bufferSize + 1024])) return;
  auto* const stream = call.iop_s() ? omni::giopStream::downcast(&call.iop_s()->getStream()) : nullptr;
  if (stream) RCTransport::End(stream->strand());
}

// Who gets no answer takes his host for lost, and may leave locks there of which he hasn't heard. So each call has the reserve, and those that
// may take any amount of memory go without.
_CORBA_Boolean RPO_i::_dispatch(omniCallHandle& call) {
  MemoryReserve::Pause const former;
  MemoryReserve const reserve;  // anew each time, so that it is filled again
  try {
    return POA_RCJKD12::_dispatch(call);
  } catch (std::bad_alloc const&) {
    EndLineWithoutAnswer(call);
    throw;
  }
}

CORBA::ULong RPO_i::Connect(RCJKD12_ptr caller, char const* marks, char const*, OctetSeq& information,
                            CORBA::String_out reserved) {
  constexpr RCConnection::ProtocolEnum kLeastWithAnswer = 6;
  constexpr std::size_t kLongestReference = 32'768;  // has hundreds of addresses
  if (GetSize(caller) > kLongestReference) throw CORBA::BAD_PARAM();
  RCConnection::Peer const peer = RCInformation::Read(information, 0);
  bool const isRefused = peer.protocol < RCInformation::kLeastProtocol;
  if (isRefused)
    DebugPrint(16) << "RCConn *refusing* connection, old protocol version " << int{peer.protocol}
                   << ", from: " << peer.name;
  CRC key;
  if (peer.protocol < kLeastWithAnswer || !Random_Bytes(key.GetBytes(), CRC::kSize)) throw CORBA::BAD_PARAM();
  bool const marksCalls = std::strcmp(marks, kMarksCalls) == 0;
  RCConnectionPtr const connection =
      mStack.Accept(peer, key, caller, RCNetAddress(unistring::FromASCII(GetCallersAddress())), marksCalls);
  information.length(CRC::kSize);
  std::memcpy(information.get_buffer(), key.GetBytes(), CRC::kSize);
  RCInformation::Write(information, CRC::kSize, isRefused);
  reserved = CORBA::string_dup(marksCalls ? kMarksCalls : "");
  return connection->GetConnectionId();
}

// He tells of his sessions, each with its number and its idle seconds; the first is shown.
static void LogTickle(RCConnection const& guest, OctetSeq const& data) {
  constexpr std::uint32_t kEntry = 10;
  DebugStreamMsg line;
  line << "RCConn Received tickle, id " << guest.GetConnectionId() << " ("
       << guest.GetRemoteAddress().GetAddressString() << ")";
  if (data.length() < kEntry) {
    line << " NO IDLE INFO!";
    return;
  }
  std::uint32_t numbers[2] = {};
  for (std::uint32_t i = 0; i < 8; ++i) numbers[i / 4] = numbers[i / 4] << 8 | data[i];
  line << ", session " << numbers[0] << ", idle time " << numbers[1] << ", ignoredBytes "
       << data.length() - kEntry;
}

void RPO_i::Tickle(CORBA::ULong id, char const* mark, OctetSeq& data) {
  if (Knows(id, mark, data)) return;
  Upcall const call(*this, id, mark);
  std::uint32_t const received = data.length();
  if (gDebugger.IsPrintable(16)) LogTickle(*call.get(), data);
  std::unique_ptr<OctetSeq> const block = call->PackBackChannel();
  data = *block;
  call.Count(received, data.length());
}

void RPO_i::Disconnect(CORBA::ULong id, char const* mark) {
  RCConnectionPtr const connection = Find(id, mark);
  if (!connection) return;
  connection->GiveUp();
  DebugPrint(16) << "RCConn Disconnect, id " << id << " ("
                 << connection->GetRemoteAddress().GetAddressString() << ")";
}

void RPO_i::Perform(CORBA::ULong id, char const* mark, CORBA::ULong capacity, OctetSeq& call,
                    OctetSeq_out backChannel) {
  Upcall const upcall(*this, id, mark);
  std::uint32_t const length = call.length();
  capacity = std::max(std::min(capacity, kMostBytes), length);
  call.length(capacity);
  call.length(mStack.DispatchTransaction(upcall.get(), capacity, call.get_buffer(), length));
  mStack.AddNews(*upcall.get());
  backChannel = upcall->PackBackChannel().release();
  upcall.Count(0, backChannel->length());
}

void RPO_i::Notify(CORBA::ULong id, char const* mark, OctetSeq const& data, OctetSeq_out backChannel) {
  Upcall const upcall(*this, id, mark);
  if (int const count = upcall->ProcessBackChannel(data); count > 0) {
    upcall.Count(data.length(), 0);
    DebugPrint(16) << "RCConn Pure Notifications, id " << id << " ("
                   << upcall->GetRemoteAddress().GetAddressString() << "), count " << count;
  } else if (count == 0) {
    OctetSeq own(data);
    std::uint32_t const length = own.length();
    mStack.DispatchTransaction(upcall.get(), length, own.get_buffer(), length);
  }
  backChannel = upcall->PackBackChannel().release();
  upcall.Count(0, backChannel->length());
}

}  // namespace Velmar
