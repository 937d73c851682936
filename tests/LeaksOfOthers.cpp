#include <cstdint>

#include "support/Sanitized.h"

// What sanitizers are to pass over in the libraries of others. Memory that these lose, or never free:
extern "C" [[gnu::visibility("default")]] char const* __lsan_default_suppressions();
extern "C" char const* __lsan_default_suppressions() {
  return "leak:CRYPTO_zalloc\n"  // by the ORB's lines, when a program ends meanwhile: nothing shows who asks OpenSSL for it
         "leak:libfontconfig\n"  // reading its settings
         "leak:libmaodbc.so\n"   // for the process
         "leak:libomniORB4\n";   // for a host that doesn't answer
}

// Races of others:
extern "C" [[gnu::visibility("default")]] char const* __tsan_default_suppressions();
extern "C" char const* __tsan_default_suppressions() {
  return "race:CRYPTO_THREAD_lock_free\n"  // of OpenSSL's end with threads of the ORB, whose own end the sanitizer doesn't see
         "race:libcrypto.so\n"  // of the ORB's threads, when an encrypted line ends while another one sends there: both use its buffer
         "race:libmaodbc.so\n";  // connections of a driver share his environment, where each writes that there is no error yet
}

#ifdef VELMAR_SANITIZED
// OpenSSL reads its settings when it is needed first. They are left over when a program ends meanwhile, and so nobody else begins it.
// Without a sanitizer it begins as late as in applications.
extern "C" [[gnu::weak]] int OPENSSL_init_crypto(std::uint64_t options, void const* settings);
[[maybe_unused]] static int const sHasOpenSSL = [] {
  constexpr std::uint64_t kLoadSettings = 0x40;
  return OPENSSL_init_crypto ? OPENSSL_init_crypto(kLoadSettings, nullptr) : 0;
}();
#endif
