/*
 * Gives the ORB's tests their peers: calls to register, certificates, rules that let everybody in,
 * a network that lasts as long as its object, and hosts and guests in processes of their own. A
 * test first makes its TestProcess objects, then its TestNetwork, and tells the guests the port
 * that the system has chosen. From then on both sides exchange plain numbers over two pipes, while
 * the calls themselves go through the ORB. Listening mode, port and certificates are set through
 * static functions, so they hold for a whole process.
 */
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <fstream>
#include <functional>
#include <string>
#include <thread>

#include "../peers/WebPeers.h"
#include "../support/Killed.h"
#include "../support/TestFolder.h"
#include "../support/WaitFor.h"
#include "RCNetworkStack.h"
#include "network/orb/QNSSLContext.h"
#include "support/Locks.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {

// Calls that tests make of their hosts.
struct TestCalls {
  enum Opcode : signed char { kEcho = 100, kFails = 101, kWaits = 102, kSession = 103, kOverrun = 104 };

  class Echo : public RCTransaction {
  public:
    using RCTransaction::RCTransaction;
    bool ValidTransaction() const override { return true; }
    bool Perform() override {
      // Copied out first, because the answer is pushed over the same buffer from its first byte.
      std::string const bytes(reinterpret_cast<char*>(GetBuffer()) + kHeaderSize,
                              GetInputLength() - kHeaderSize);
      ResetPerformPush();
      Push(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
      return true;
    }
  };
  class Fails : public RCTransaction {
  public:
    using RCTransaction::RCTransaction;
    bool ValidTransaction() const override { return true; }
    bool Perform() override { throw std::runtime_error("on purpose"); }
  };
  class Waits : public RCTransaction {  // for its guest to go, or for `go`
  public:
    using RCTransaction::RCTransaction;
    bool ValidTransaction() const override { return true; }
    bool Perform() override {
      ++waiting;
      // The number 7 and the 250 of 1000 reported below are what the statistics test expects to
      // find again.
      Task task(7, Task::kCancellable, 0, 1000);
      task.Begin();
      while (!go && task.Continue(250)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      --waiting;
      ResetPerformPush();
      return true;
    }
    // Shared by all calls in the process. A test that sets go has to clear it again, or later
    // calls won't wait.
    static inline std::atomic<int> waiting = 0;
    static inline std::atomic<bool> go = false;
  };
  // Leaves ValidTransaction to the base class, unlike the other calls here.
  class Session : public RCTransaction {  // only valid with one
  public:
    using RCTransaction::RCTransaction;
    bool Perform() override {
      std::uint32_t const session = GetSessionId();
      ResetPerformPush();
      Push(session);
      return true;
    }
  };
  class Overrun : public RCTransaction {  // answers more than the caller takes
  public:
    using RCTransaction::RCTransaction;
    bool ValidTransaction() const override { return true; }
    bool Perform() override {
      ResetPerformPush();
      // Makes 8000 bytes, so a caller has to offer less than that to be overrun.
      for (int i = 0; i < 1000; ++i) Push(std::uint64_t{0});
      return true;
    }
  };
  static void Register(RCNetworkStack& stack) {
    stack.Register<Echo>(kEcho, "Echo");
    stack.Register<Fails>(kFails, "Fails");
    stack.Register<Waits>(kWaits, "Waits");
    stack.Register<Session>(kSession, "Session");
    stack.Register<Overrun>(kOverrun, "Overrun");
  }
};

// Certificates for this machine's hosts, signed by somebody whom its guests believe. Made once, before the first process.
struct TestCertificates {
  static TestCertificates const& Get() {
    // Has to run before the first fork, so that the children inherit the same authority and
    // believe each other's hosts; the constructor of TestProcess sees to that.
    static TestCertificates const certificates;
    return certificates;
  }
  void Use() const { QNSSLContext::SetContext(authorities.c_str(), own.c_str(), ""); }
  std::string Write(std::string const& name, std::string const& text) const {
    std::string const path = folder.GetPath() + "/" + name;
    std::ofstream(path) << text;
    return path;
  }
  // The order matters, since members are made as they are declared: Write needs the folder, host
  // needs its issuer, and the two files need the certificates.
  TestFolder const folder;
  TestCertificate const authority{{.name = "authority", .isAuthority = true}};
  TestCertificate const host{{.name = "localhost 127.0.0.1 127.0.0.2 *.cloud.test", .issuer = &authority}};
  std::string const authorities = Write("authorities", authority.certificate);
  std::string const own = Write("own", host.certificate + host.key);
};

// Lets everybody call everything, and notes who has gone.
class OpenHouse : public RCCallRules {
public:
  bool MayPerform(RCTransaction const& call) override {
    std::lock_guard const lock(mMutex);
    // Notes just connections that came in from outside, and does so even if the call is then
    // refused.
    if (!call.GetConnection().GotFromBindCall()) mGuest = call.GetConnectionPtr();
    return mayPerform;
  }
  RCConnectionPtr GetGuest() const {  // the last one who has called
    std::lock_guard const lock(mMutex);
    return mGuest;
  }
  // mGuest keeps its connection alive, so it has to be let go when the network ends.
  void Forget() {
    std::lock_guard const lock(mMutex);
    mGuest = {};
  }
  void Disconnected(RCConnection& peer) override { (peer.GotFromBindCall() ? lostHosts : lostGuests)++; }
  std::atomic<bool> mayPerform = true;
  std::atomic<int> lostHosts = 0;
  std::atomic<int> lostGuests = 0;

private:
  mutable std::mutex mMutex;
  RCConnectionPtr mGuest;
};

// A network that runs until the end of the test.
class TestNetwork {
public:
  explicit TestNetwork(bool clientOnly, RCNetworkStack::Listening listening = RCNetworkStack::kListensPlainly,
                       void (*registerMore)(RCNetworkStack& stack) = nullptr) {
    TestCertificates::Get().Use();
    RCNetworkStack::SetListening(listening);
    // Port 0 lets the system choose a free one, so tests can run side by side; GetListeningPort
    // tells which.
    RCNetworkStack::SetListeningPort(0);
    // Calls and rules are in place before Initialize, since guests may come as soon as it listens.
    TestCalls::Register(stack);
    if (registerMore) registerMore(stack);
    stack.SetCallRules(&house);
    EXPECT_EQ(stack.Initialize(clientOnly), 0);
  }
  ~TestNetwork() {
    // Ends the network first, as its threads may use the rules until then; the guest is let go
    // while the stack still exists.
    EXPECT_EQ(stack.Uninitialize(), 0);
    stack.SetCallRules(nullptr);
    house.Forget();
  }
  // The result may be empty, and error then says why; the next Bind overwrites it.
  RCConnectionPtr Bind(int port, std::string const& host = "127.0.0.1", bool plainAllowed = true) {
    RCNetAddress address(unistring::FromASCII(host));
    address.SetPort(static_cast<std::uint16_t>(port));
    RCConnectionPtr connection;
    Task task(3, Task::kCancellable, 0, 0);
    error = stack.BindRemoteConnection(address, connection, task, nullptr, plainAllowed);
    return connection;
  }

  // Declared before the stack, so it is destroyed after it.
  OpenHouse house;
  RCNetworkStack stack{{}};
  DBError error;  // of the last Bind
};

inline Error Echo(RCConnectionPtr const& to, std::string& bytes, std::uint32_t size = 0) {
  // The buffer serves for question and answer, so it needs room for the 20 bytes of header and the
  // text: 24 for "ping". A smaller size is raised to that.
  RCTransaction call(to, TestCalls::kEcho, std::max<std::uint32_t>(size, 20 + std::uint32_t(bytes.size())), 0,
                     0);
  call.Push(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
  Error const error = call.Send();
  // The answer takes the place of the question; after a failure it is empty, as Ping expects.
  bytes.assign(reinterpret_cast<char*>(call.GetBuffer()), call.GetTransactionLength());
  return error;
}
inline Error Ping(RCConnectionPtr const& to) {
  std::string bytes = "ping";
  Error const error = Echo(to, bytes);
  EXPECT_EQ(bytes, error == 0 ? "ping" : "");
  return error;
}

// Another process, which does as it is told until the end of the test. Made before there is any network in this one.
class TestProcess {
public:
  // Both sides tell each other numbers; -1 when the other one has ended.
  class Numbers {
  public:
    Numbers(int in, int out) : mIn(in), mOut(out) {}
    int Read() const {
      int number = -1;
      // The end of the pipe, an error and a short read all give -1, so -1 can't be told as a
      // number.
      return ::read(mIn, &number, sizeof number) == sizeof number ? number : -1;
    }
    // The negation uses the result, which a cast to void alone doesn't do for compilers that warn
    // about it.
    void Tell(int number) const { static_cast<void>(!::write(mOut, &number, sizeof number)); }

  private:
    int mIn, mOut;
  };
  using Work = std::function<void(Numbers const&)>;

  explicit TestProcess(Work const& work) {
    TestCertificates::Get();
    if (::pipe(mTo) != 0 || ::pipe(mFrom) != 0) std::abort();
    // The child closes its copy of the writing end of mTo, or its own Read would never see the
    // end. The parent likewise closes the ends it doesn't use, so that its Read gives -1 once the
    // child is gone.
    mChild = StartProcess([&] {
      ::close(mTo[1]);
      work({mTo[0], mFrom[1]});
      return 0;
    });
    ::close(mTo[0]);
    ::close(mFrom[1]);
  }
  ~TestProcess() {
    Kill();
    ::close(mTo[1]);
    ::close(mFrom[0]);
  }
  int Read() const { return Numbers(mFrom[0], -1).Read(); }
  void Tell(int number) const { Numbers(-1, mTo[1]).Tell(number); }
  void Kill() {
    // Clearing mChild lets the destructor call this again after a test has. The check matters, as
    // kill takes 0 for the caller's whole process group.
    if (mChild > 0) KillProcess(mChild);
    mChild = 0;
  }
  void Stop() const { ::kill(mChild, SIGSTOP); }
  void Continue() const { ::kill(mChild, SIGCONT); }

private:
  int mTo[2], mFrom[2];
  pid_t mChild = 0;
};

// A host in a process of its own.
class TestHost : public TestProcess {
public:
  explicit TestHost(RCNetworkStack::Listening listening = RCNetworkStack::kListensPlainly)
      : TestProcess([=](Numbers const& test) {
          TestNetwork network(false, listening);
          test.Tell(RCNetworkStack::GetListeningPort());
          // Keeps the network alive until the test tells something or closes the pipe.
          test.Read();
        }),
        port(Read()) {}
  int const port;
};

// A guest in a process of its own, who calls once, and then whenever he is told to.
class TestGuest : public TestProcess {
public:
  TestGuest()
      : TestProcess([](Numbers const& test) {
          int const port = test.Read();
          TestNetwork network(true);
          RCConnectionPtr connection = network.Bind(port);
          do {
            bool const isThere = connection && Ping(connection) == 0;
            // A lost host is bound anew before the answer is told, so the next CallAgain already
            // tries the new connection.
            if (!isThere) connection = network.Bind(port);
            test.Tell(isThere);
          } while (test.Read() != -1);
        }) {}
  bool Connect(int port) const {
    // The guest takes just the first number as a port; later ones, such as the 0 of CallAgain,
    // merely start another round.
    Tell(port);
    return Read() == 1;
  }
  bool CallAgain() const {
    Tell(0);
    return Read() == 1;
  }
};

}  // namespace Velmar
