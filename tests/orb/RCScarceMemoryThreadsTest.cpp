#include <dlfcn.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <new>

#include "../support/Sanitized.h"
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

// Each request of such a thread finds nothing at first.
void* operator new(std::size_t size) {
  for (bool isRefused = sIsScarce && sServesNobody;; isRefused = false) {
    if (void* const memory = isRefused ? nullptr : std::malloc(std::max<std::size_t>(size, 1))) return memory;
    std::new_handler const handler = std::get_new_handler();
    if (!handler) throw std::bad_alloc();
    handler();
  }
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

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
