/*
 * Measures calls through RCNetworkStack beside calls through the bare ORB, once plain and once
 * encrypted. Each Host forks a process that serves both kinds and sends its port and an object
 * reference back through a pipe. Compare connects to both and times small and large calls whose
 * bytes return unchanged. The hosts are forked before main initializes its own stack, because a
 * fork carries over the calling thread alone.
 */
#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <string>

#include "Benchmark.h"
#include "RCNetworkStack.h"
#include "SSLThreadStorage.h"
#include "orb/RCJKD12.hh"
#include "support/Directory.h"
#include "support/Task.h"

using namespace Velmar;

namespace {

// The host registers Echo under this number and the caller sends it, so the two must agree.
constexpr signed char kEcho = 100;

class Echo final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool ValidTransaction() const override { return true; }
  bool Perform() override { return true; }  // the request is the reply
};

// Lets the host perform any call it is sent; Serve installs it.
class OpenHouse final : public RCCallRules {
  bool MayPerform(RCTransaction const&) override { return true; }
} sHouse;

// The same by the bare ORB.
class BareEcho final : public POA_RCJKD12 {
  CORBA::ULong Connect(RCJKD12_ptr, char const*, char const*, OctetSeq&, CORBA::String_out) override {
    return 0;
  }
  void Tickle(CORBA::ULong, char const*, OctetSeq&) override {}
  void Disconnect(CORBA::ULong, char const*) override {}
  // The bytes go in and out by the same parameter, so leaving them alone sends them back. The
  // second result still has to be allocated, as CORBA allows no null sequence there.
  void Perform(CORBA::ULong, char const*, CORBA::ULong, OctetSeq&, OctetSeq_out news) override {
    news = new OctetSeq;
  }
  void Notify(CORBA::ULong, char const*, OctetSeq const&, OctetSeq_out) override {}
  CORBA::Boolean Reconnect(CORBA::ULong, RCJKD12_ptr, char const*) override { return false; }
};

// A host in a process of its own, which ends with this one.
struct Host {
  // The parent waits in read until the child has written its line; the child stays in Serve and
  // never gets past it.
  explicit Host(RCNetworkStack::Listening listening) {
    int line[2];
    Check(::pipe(line) == 0 && (process = ::fork()) >= 0, "no process for the host");
    if (process == 0) Serve(listening, line[1]);
    // Zeroed and read one byte short, so the text always ends in a null.
    char text[4096] = "";
    ssize_t const length = ::read(line[0], text, sizeof text - 1);
    Check(length > 0, "the host does not run");
    // The line is the port, a space and the reference: atoi stops at the space, and what follows
    // it becomes bare.
    port = static_cast<std::uint16_t>(std::atoi(text));
    bare = std::strchr(text, ' ') + 1;
  }
  [[noreturn]] static void Serve(RCNetworkStack::Listening listening, int line) {
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    static RCNetworkStack stack{{}};
    stack.Register<Echo>(kEcho, "Echo");
    stack.SetCallRules(&sHouse);
    // Port 0 leaves the choice to the system, so two hosts can run at once. The real port is asked
    // for after Initialize.
    RCNetworkStack::SetListeningPort(0);
    RCNetworkStack::SetListening(listening);
    Check(stack.Initialize(false) == 0, "the host can't listen");
    CORBA::Object_var const root = stack.GetORB()->resolve_initial_references("RootPOA");
    PortableServer::POA_var const adapter = PortableServer::POA::_narrow(root);
    PortableServer::POAManager_var const manager = adapter->the_POAManager();
    // Until its manager is activated, the adapter holds requests back.
    manager->activate();
    auto* const servant = new BareEcho;
    adapter->activate_object(servant);
    CORBA::Object_var const object = servant->_this();
    CORBA::String_var const name = stack.GetORB()->object_to_string(object);
    std::string const text = std::to_string(RCNetworkStack::GetListeningPort()) + " " + name.in();
    Check(::write(line, text.data(), text.size()) > 0, "nobody listens");
    // A signal handler can end a pause, so it is called again.
    for (;;) ::pause();
  }
  pid_t process = 0;
  std::uint16_t port = 0;
  std::string bare;
};

// An empty suffix stands for the plain host: it names the rows and also decides the last argument
// of the connection.
void Compare(RCNetworkStack& stack, Host const& host, std::string const& suffix) {
  RCNetAddress address(u"localhost");
  address.SetPort(host.port);
  RCConnectionPtr connection;
  Task task(3, Task::kCancellable, 0, 0);
  DBError const error = stack.BindRemoteConnection(address, connection, task, nullptr, suffix.empty());
  Check(error == 0, ("no connection: " + std::to_string(error.GetCode())).c_str());
  GetSSLThreadStorage(nullptr)->SetHostAddress(u"localhost");  // whose certificate the bare one asks for
  CORBA::Object_var const object = stack.GetORB()->string_to_object(host.bare.c_str());
  RCJKD12_var const bare = RCJKD12::_narrow(object);
  for (auto const& [name, size] : {std::pair{"call_100_bytes", 100u}, {"call_1_megabyte", 1u << 20}}) {
    // Fewer calls for the megabyte keep a pass short: 4 * 1,048,576 bytes against 100 * 100.
    int const calls = size == 100 ? 100 : 4;
    CompareWithPeer((name + suffix).c_str(), "bare_orb", calls,
                    [&, length = size] {
                      for (int i = 0; i < calls; ++i) {
                        RCTransaction call(connection, kEcho, length, 0, 0);
                        call.SetTransactionLength(length);
                        // The reply must be as long as the request, which shows that the echo came
                        // back whole.
                        Check(call.Send() == 0 && call.GetTransactionLength() == length, "a call has failed");
                      }
                    },
                    [&, length = size] {
                      for (int i = 0; i < calls; ++i) {
                        // The sequence owns its buffer, as the last argument says, and frees it.
                        // It is new in each round because the call overwrites it with the reply.
                        OctetSeq bytes(length, length, OctetSeq::allocbuf(length), true);
                        OctetSeq_var news;
                        bare->Perform(0, "", length, bytes, news);
                        Check(bytes.length() == length, "a bare call has failed");
                      }
                    });
  }
}

}  // namespace

int main() {
  // Set before the forks, so the hosts inherit these folders.
  for (int const folder : {1, 2, 13}) Directory::SetDirectory(folder, Directory::GetTemporaryDirectory());
  Host const plain(RCNetworkStack::kListensPlainly);
  Host const encrypted(RCNetworkStack::kListensEncrypted);
  RCNetworkStack stack{{}};
  Check(stack.Initialize(true) == 0, "no network");
  Compare(stack, plain, "");
  Compare(stack, encrypted, "_tls");
  ::kill(plain.process, SIGKILL);
  ::kill(encrypted.process, SIGKILL);
}
