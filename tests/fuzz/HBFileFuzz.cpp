// Opens, reads, verifies, changes and closes damaged files. Build with clang:
//   cmake -B build/fuzz -DCMAKE_CXX_COMPILER=clang++ -DVELMAR_FUZZ=ON -DVELMAR_SANITIZER=address,undefined,fuzzer-no-link
//   ninja -C build/fuzz HBFileFuzz && build/fuzz/tests/HBFileFuzz CORPUS tests/data/damaged
#include <unistd.h>

#include "DamagedFile.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  using namespace Velmar;
  static bool const started = (HBEngine::Startup(true, 0, nullptr, false, false), true);
  static std::string const path = "/dev/shm/fuzz" + std::to_string(getpid()) + ".jkd12";
  if (started) static_cast<void>(DamagedFile(UniversalPath(unistring::FromUTF8(path))).Use(data, size));
  return 0;
}
