#pragma once

// The sanitizers need memory of their own. Clang and GCC tell of them in different ways.
#if defined __has_feature
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
#define VELMAR_SANITIZED
#endif
#elif defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
#define VELMAR_SANITIZED
#endif
