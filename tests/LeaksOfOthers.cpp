// What the sanitizer for leaks is to pass over: memory that libraries of others lose, or never free.
extern "C" [[gnu::visibility("default")]] char const* __lsan_default_suppressions();
extern "C" char const* __lsan_default_suppressions() {
  return "leak:libfontconfig\n"  // reading its settings
         "leak:libmaodbc.so\n"   // for the process
         "leak:libomniORB4\n"    // for a host that doesn't answer
         "leak:libcrypto.so\n";  // its settings, when a program ends while a thread of the ORB begins
}
