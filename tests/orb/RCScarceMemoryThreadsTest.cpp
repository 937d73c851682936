/*
 * Puts the ORB's threads through a lack of memory or of new threads, and checks that they wait, go
 * on, or report an error. The tests set flags, which IsMemoryRefused turns into an answer for the
 * calling thread, while replacements of five C library functions update these flags or act on
 * them. The atomic flags speak for the whole process, the thread-local ones for the thread that
 * makes the call. Guests are processes of their own, made before the network starts, so flags set
 * later don't reach them.
 */
#include <dlfcn.h>
#include <pthread.h>
#include <sys/socket.h>

#include <atomic>
#include <ctime>
#include <new>

#include "../support/RefusedMemory.h"
#include "TestPeers.h"
#include "network/orb/RCSenders.h"
#include "support/MemoryReserve.h"

#ifndef VELMAR_SANITIZED

namespace {
std::atomic<bool> sIsScarce = false;
std::atomic<bool> sIsFull = false;
thread_local bool sServesNobody =
    false;  // the ORB's thread, which has asked for the next line, or for more of one that has ended
thread_local bool sFindsNone = false;
std::atomic<bool> sHasThreads = true;
std::atomic<bool> sListensWithoutAny = false;
thread_local bool sSleepsInNoTime = false;

// Whoever wants memory asks again and again, for half a minute here.
void LackMemoryForLong() {
  constexpr int kLong = 30'000;  // milliseconds
  // With nanosleep returning at once on this thread, 30,000 rounds stand for half a minute without
  // taking it. The handler is called without a check for null, so one has to be installed before.
  sSleepsInNoTime = true;
  EXPECT_NO_THROW({
    for (int i = 0; i < kLong; ++i) std::get_new_handler()();
  });
  sSleepsInNoTime = false;
}
}  // namespace

extern "C" [[gnu::visibility("default")]] int nanosleep(timespec const* time, timespec* rest) {
  // RTLD_NEXT finds the definition after this one; calling nanosleep by name would end up here
  // again.
  static auto* const real = reinterpret_cast<decltype(&nanosleep)>(::dlsym(RTLD_NEXT, "nanosleep"));
  return sSleepsInNoTime ? 0 : real(time, rest);
}
extern "C" [[gnu::visibility("default")]] int accept(int socket, sockaddr* address, socklen_t* length) {
  static auto* const real = reinterpret_cast<decltype(&accept)>(::dlsym(RTLD_NEXT, "accept"));
  // The exchange lets a single accept take the flag, so the long lack happens once each time a
  // test sets it, on the thread that is about to listen.
  if (sListensWithoutAny.exchange(false)) LackMemoryForLong();
  // Set before the call because the thread blocks in it; when accept returns, the thread still
  // serves nobody until recv brings it bytes.
  sServesNobody = true;
  return real(socket, address, length);
}
extern "C" [[gnu::visibility("default")]] ssize_t recv(int socket, void* bytes, std::size_t size, int flags) {
  static auto* const real = reinterpret_cast<decltype(&recv)>(::dlsym(RTLD_NEXT, "recv"));
  ssize_t const read = real(socket, bytes, size, flags);
  // 0 means that the peer has closed and -1 that the call failed. Either way nobody is served,
  // while a single byte is enough to give the thread memory again under sIsScarce.
  sServesNobody = read <= 0;
  return read;
}
extern "C" [[gnu::visibility("default")]] int shutdown(int socket, int how) noexcept {
  static auto* const real = reinterpret_cast<decltype(&shutdown)>(::dlsym(RTLD_NEXT, "shutdown"));
  // Ends what Starves::Perform began, if the same thread makes this call; the flag is
  // thread-local.
  sFindsNone = false;
  return real(socket, how);
}
extern "C" [[gnu::visibility("default")]] int pthread_create(pthread_t* thread, pthread_attr_t const* how,
                                                             void* (*work)(void*), void* what) noexcept {
  static auto* const real = reinterpret_cast<decltype(&pthread_create)>(::dlsym(RTLD_NEXT, "pthread_create"));
  // pthread_create returns its error instead of setting errno, and EAGAIN is its code for lacking
  // resources.
  return sHasThreads ? real(thread, how, work, what) : EAGAIN;
}

// sIsFull refuses all threads and sFindsNone just the one that set it, while sIsScarce spares a
// thread whose last recv brought bytes.
bool IsMemoryRefused() noexcept { return sFindsNone || sIsFull || (sIsScarce && sServesNobody); }

namespace Velmar {
namespace {

// The ORB would let nobody in any more, and end the program when somebody goes.
TEST(RCScarceMemoryThreadsTest, GuestsComeAndGo) {
  TestGuest first, second;
  TestNetwork network(false);
  MemoryReserve::Install();
  sIsScarce = true;
  ASSERT_TRUE(first.Connect(RCNetworkStack::GetListeningPort()));
  first.Kill();
  EXPECT_TRUE(WaitFor([&] { return network.house.lostGuests == 1; }));
  EXPECT_TRUE(second.Connect(RCNetworkStack::GetListeningPort()));
  sIsScarce = false;
  MemoryReserve::Remove();
}

// The thread that listens has nobody to tell, nor have those that send. They would end the program.
TEST(RCScarceMemoryThreadsTest, TheNetworkWaitsForMemoryAsLongAsThereIsNone) {
  TestGuest guest;
  TestNetwork network(false);
  MemoryReserve::Install();
  sListensWithoutAny = true;
  EXPECT_TRUE(guest.Connect(RCNetworkStack::GetListeningPort()));
  EXPECT_FALSE(sListensWithoutAny);
  Semaphore hasSent;
  RCSenders::Get().Run([&] {
    LackMemoryForLong();
    hasSent.V();
  });
  // The task holds hasSent by reference, so the test has to wait here before leaving the scope.
  hasSent.P();
  MemoryReserve::Remove();
}

TEST(RCScarceMemoryThreadsTest, ThoseWhoSendBeginWhileThereIsNone) {
  MemoryReserve::Install();
  {
    MemoryReserve const reserve;
    Semaphore hasSent;
    // Set before Run, so that the senders are started and given work while each thread is refused
    // memory.
    sIsFull = true;
    RCSenders::Get().Run([&] { hasSent.V(); });
    hasSent.P();
    sIsFull = false;
    RCSenders::Get().Stop();
  }
  MemoryReserve::Remove();
}

// Lies beyond the opcodes 100 to 104 that TestCalls registers on the same stack.
constexpr signed char kStarves = 110;
class Starves : public RCTransaction {  // its thread has no memory until it ends a line
public:
  using RCTransaction::RCTransaction;
  bool ValidTransaction() const override { return true; }
  // The assignment is also the result: the call succeeds, and from then on its thread can't
  // allocate what the answer may need.
  bool Perform() override { return sFindsNone = true; }
};

// The ORB leaves him his line, and nobody reads it any more.
TEST(RCScarceMemoryThreadsTest, WhoCantBeAnsweredLosesHisLine) {
  TestProcess const guest([](TestProcess::Numbers const& test) {
    int const port = test.Read();
    TestNetwork network(true);
    RCConnectionPtr const connection = network.Bind(port);
    std::atomic<int> error = 0;
    // Send blocks, so it runs on a thread of its own, and the wait below can give up and tell 0 if
    // no error ever comes.
    std::thread([&] { error = RCTransaction(connection, kStarves, 100, 0, 0).Send().GetCode(); }).detach();
    WaitFor([&] { return error != 0; });
    test.Tell(error);
    test.Read();
  });
  TestNetwork network(false, RCNetworkStack::kListensPlainly,
                      [](RCNetworkStack& stack) { stack.Register<Starves>(kStarves, "Starves"); });
  guest.Tell(RCNetworkStack::GetListeningPort());
  EXPECT_EQ(guest.Read(), kErrorHostLost);
}

// The ORB only says so in its log.
TEST(RCScarceMemoryThreadsTest, WhoFindsNoThreadToListenWithHearsOfIt) {
  TestGuest guest;
  TestCertificates::Get().Use();
  RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
  RCNetworkStack::SetListeningPort(0);
  OpenHouse house;
  // Set up by hand, in the order TestNetwork uses, because that class expects its first Initialize
  // to succeed.
  RCNetworkStack stack{{}};
  TestCalls::Register(stack);
  stack.SetCallRules(&house);
  sHasThreads = false;
  EXPECT_NE(stack.Initialize(false), 0);
  sHasThreads = true;
  // The same stack is used again: a failed Initialize must leave it fit for another try.
  EXPECT_EQ(stack.Initialize(false), 0);
  EXPECT_TRUE(guest.Connect(RCNetworkStack::GetListeningPort()));
  EXPECT_EQ(stack.Uninitialize(), 0);
  stack.SetCallRules(nullptr);
  house.Forget();
}

}  // namespace
}  // namespace Velmar

#endif
