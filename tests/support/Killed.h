#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

namespace Velmar {

// Runs work in a process of its own, and kills that so many microseconds after the work has called what it is
// given: the time until then depends on the machine.
template <class Work>
void RunAndKill(useconds_t after, Work&& work) {
  int ready[2];
  if (::pipe(ready) != 0) return;
  pid_t const child = ::fork();
  if (child == 0) {
    work([&] { static_cast<void>(!::write(ready[1], "", 1)); });
    ::_exit(1);
  }
  ::close(ready[1]);
  char byte;
  static_cast<void>(!::read(ready[0], &byte, 1));
  ::close(ready[0]);
  ::usleep(after);
  ::kill(child, SIGKILL);
  ::waitpid(child, nullptr, 0);
}

}  // namespace Velmar
