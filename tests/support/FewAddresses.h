#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <cstddef>
#include <fstream>

namespace Velmar {

// While one exists, the system gives the process no more than so many bytes.
class FewAddresses {
public:
  explicit FewAddresses(std::size_t more) {
    std::size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    ::getrlimit(RLIMIT_AS, &mFormer);
    rlimit const few{pages * static_cast<std::size_t>(::getpagesize()) + more, mFormer.rlim_max};
    ::setrlimit(RLIMIT_AS, &few);
  }
  ~FewAddresses() { ::setrlimit(RLIMIT_AS, &mFormer); }
  FewAddresses(FewAddresses const&) = delete;
  FewAddresses& operator=(FewAddresses const&) = delete;

private:
  rlimit mFormer{};
};

}  // namespace Velmar
