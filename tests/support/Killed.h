#pragma once

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "support/File.h"
#include "support/WatchedCall.h"

namespace Velmar {

// Runs work in a process of its own, which exits with what it answers. However the test ends, nothing goes on behind it.
// Threads are not copied, but the locks that they hold are: so there must be no engine yet.
template <class Work>
pid_t StartProcess(Work&& work) {
  pid_t const child = ::fork();
  if (child < 0) std::abort();  // to kill -1 would be to kill everything
  if (child != 0) return child;
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  int const result = work();
  std::fflush(stdout);
  ::_exit(result);
}

// What the process has answered, -1 when it was killed.
inline int WaitForProcess(pid_t child) {
  int status = 0;
  ::waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

inline void KillProcess(pid_t child) {
  ::kill(child, SIGKILL);
  WaitForProcess(child);
}

// Waits until something is so that the process brings about. False when it has ended without.
template <class IsSo>
bool WaitUntil(pid_t child, IsSo const& isSo) {
  for (bool isOver = false; !isSo(); ::usleep(100)) {
    if (isOver) return false;
    siginfo_t info{};
    isOver = ::waitid(P_PID, static_cast<id_t>(child), &info, WEXITED | WNOHANG | WNOWAIT) != 0 ||
             info.si_pid != 0;
  }
  return true;
}

// Ends its process before one of the operations that change a file.
struct Killer : FileWatcher {
  explicit Killer(int after) : left(after) { sWatcher = this; }
  ~Killer() override { WatchedCall::EndWatch(); }
  int Before(Operation operation, int, std::int64_t, std::size_t&) override {
    if (operation != kRead && left-- == 0) ::raise(SIGKILL);
    return 0;
  }
  void After(Operation, int) override {}
  std::atomic<int> left;
};

// Kills work in a process of its own so many microseconds after it has called what it is given: the time until then
// depends on the machine.
template <class Work>
void RunAndKill(useconds_t after, Work&& work) {
  int ready[2];
  if (::pipe(ready) != 0) std::abort();
  pid_t const child = StartProcess([&] {
    work([&] { static_cast<void>(!::write(ready[1], "", 1)); });
    return 1;
  });
  ::close(ready[1]);
  char byte;
  static_cast<void>(!::read(ready[0], &byte, 1));
  ::close(ready[0]);
  ::usleep(after);
  KillProcess(child);
}

}  // namespace Velmar
