#pragma once

// Ends the program, so that the fuzzer keeps what it has fed.
inline void Check(bool condition) {
  if (!condition) __builtin_trap();
}
