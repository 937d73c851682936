#pragma once

#include <sys/file.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <utility>

// For one source of a test program: what happens between the opening of a file and its lock, and whether a signal breaks that off once.
static thread_local std::function<void()> const* gBeforeLock = nullptr;
static thread_local bool gInterruptsLock = false;
extern "C" int flock(int file, int operation) noexcept {
  if (auto const* const happen = std::exchange(gBeforeLock, nullptr)) (*happen)();
  if (std::exchange(gInterruptsLock, false)) return errno = EINTR, -1;
  return static_cast<int>(::syscall(SYS_flock, file, operation));
}
