#include <cstdint>

// What the sanitizer for leaks is to pass over: memory that libraries of others lose, or never free.
extern "C" [[gnu::visibility("default")]] char const* __lsan_default_suppressions();
extern "C" char const* __lsan_default_suppressions() {
  return "leak:libfontconfig\n"  // reading its settings
         "leak:libmaodbc.so\n"   // for the process
         "leak:libomniORB4\n";   // for a host that doesn't answer
}

// OpenSSL reads its settings when it is needed first. They are left over when a program ends meanwhile, and so nobody else begins it.
extern "C" [[gnu::weak]] int OPENSSL_init_crypto(std::uint64_t options, void const* settings);
[[maybe_unused]] static int const sHasOpenSSL = [] {
  constexpr std::uint64_t kLoadSettings = 0x40;
  return OPENSSL_init_crypto ? OPENSSL_init_crypto(kLoadSettings, nullptr) : 0;
}();
