#pragma once

#include <sys/file.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <functional>
#include <utility>

// For one source of a test program: what happens between the opening of a file and its lock.
static thread_local std::function<void()> const* gBeforeLock = nullptr;
extern "C" int flock(int file, int operation) noexcept {
  if (auto const* const happen = std::exchange(gBeforeLock, nullptr)) (*happen)();
  return static_cast<int>(::syscall(SYS_flock, file, operation));
}
