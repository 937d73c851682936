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

// The ORB and its TLS write to lines whose peers may have gone, and each time the application's own handler would hear of that, or end the
// process. The calling thread loses the signal here.
class BrokenPipeBlock {
public:
  BrokenPipeBlock() noexcept {
    ::sigemptyset(&mSignal);
    ::sigaddset(&mSignal, SIGPIPE);
    ::pthread_sigmask(SIG_BLOCK, &mSignal, &mFormer);
  }
  ~BrokenPipeBlock() {
    if (::sigismember(&mFormer, SIGPIPE)) return;
    timespec const now{};
    ::sigtimedwait(&mSignal, nullptr, &now);
    ::pthread_sigmask(SIG_UNBLOCK, &mSignal, nullptr);
  }
  BrokenPipeBlock(BrokenPipeBlock const&) = delete;
  BrokenPipeBlock& operator=(BrokenPipeBlock const&) = delete;

private:
  sigset_t mSignal;
  sigset_t mFormer;
};

}  // namespace Velmar
