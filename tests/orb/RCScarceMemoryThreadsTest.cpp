#include <dlfcn.h>
#include <sys/socket.h>

#include <atomic>

#include "../support/RefusedMemory.h"
#include "TestPeers.h"
#include "support/MemoryReserve.h"

#ifndef VELMAR_SANITIZED

namespace {
std::atomic<bool> sIsScarce = false;
thread_local bool sServesNobody =
    false;  // the ORB's thread, which has asked for the next line, or for more of one that has ended
}  // namespace

extern "C" [[gnu::visibility("default")]] int accept(int socket, sockaddr* address, socklen_t* length) {
  static auto* const real = reinterpret_cast<decltype(&accept)>(::dlsym(RTLD_NEXT, "accept"));
  sServesNobody = true;
  return real(socket, address, length);
}
extern "C" [[gnu::visibility("default")]] ssize_t recv(int socket, void* bytes, std::size_t size, int flags) {
  static auto* const real = reinterpret_cast<decltype(&recv)>(::dlsym(RTLD_NEXT, "recv"));
  ssize_t const read = real(socket, bytes, size, flags);
  sServesNobody = read <= 0;
  return read;
}

bool IsMemoryRefused() noexcept { return sIsScarce && sServesNobody; }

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

}  // namespace
}  // namespace Velmar

#endif
