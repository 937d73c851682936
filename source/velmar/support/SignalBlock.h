#pragma once

#include <pthread.h>
#include <signal.h>

#include <initializer_list>

namespace Velmar {

// An application that waits for a signal has blocked it on its own threads alone, and on any other it would end the process. So whoever
// begins a thread has one of these meanwhile: the thread gets none but those of its own faults, and of profilers.
class SignalBlock {
public:
  SignalBlock() noexcept { Begin(&mFormer); }
  ~SignalBlock() { ::pthread_sigmask(SIG_SETMASK, &mFormer, nullptr); }
  SignalBlock(SignalBlock const&) = delete;
  SignalBlock& operator=(SignalBlock const&) = delete;

  // On the calling thread until its end, where somebody else has begun it.
  static void Begin(sigset_t* former = nullptr) noexcept {
    sigset_t signals;
    ::sigfillset(&signals);
    for (int const own : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP, SIGSYS, SIGPROF})
      ::sigdelset(&signals, own);
    ::pthread_sigmask(SIG_BLOCK, &signals, former);
  }

private:
  sigset_t mFormer;
};

}  // namespace Velmar
