#include "vaultine/plugins/FaultGuard.h"

#include <cxxabi.h>
#include <setjmp.h>
#include <signal.h>

#include <iterator>
#include <memory>
#include <mutex>

namespace Velmar {

namespace {

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};
struct sigaction sFormer[std::size(kSignals)];
thread_local sigjmp_buf* sWayOut = nullptr;

// Faults elsewhere in the process are treated as they were before.
void OnFault(int signal, siginfo_t* info, void*) {
  if (sWayOut) siglongjmp(*sWayOut, 1);
  for (std::size_t i = 0; i < std::size(kSignals); ++i) {
    if (kSignals[i] == signal) sigaction(signal, &sFormer[i], nullptr);
  }
  // Where it happened it happens again; what was sent must be sent again.
  if (info->si_code <= 0) raise(signal);
}

void Install() {
  struct sigaction action = {};
  action.sa_sigaction = OnFault;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
  for (std::size_t i = 0; i < std::size(kSignals); ++i) sigaction(kSignals[i], &action, &sFormer[i]);
}

// A stack that overflowed has no room for the handler.
class SignalStack {
public:
  SignalStack() {
    stack_t present = {};
    if (sigaltstack(nullptr, &present) != 0 || !(present.ss_flags & SS_DISABLE)) return;
    mBytes = std::make_unique<char[]>(kSize);
    stack_t stack = {};
    stack.ss_sp = mBytes.get();
    stack.ss_size = kSize;
    sigaltstack(&stack, nullptr);
  }
  ~SignalStack() {
    if (!mBytes) return;
    stack_t none = {};
    none.ss_flags = SS_DISABLE;
    sigaltstack(&none, nullptr);
  }

private:
  static constexpr std::size_t kSize = 65536;
  std::unique_ptr<char[]> mBytes;
};

// Nothing that the jump passes may need its destructor.
bool RunUntilFault(std::function<void()> const& code, sigjmp_buf& wayOut) {
  if (sigsetjmp(wayOut, 1) != 0) return false;
  sWayOut = &wayOut;
  code();
  return true;
}

}  // namespace

bool RunGuarded(std::function<void()> const& code) {
  static std::once_flag installed;
  std::call_once(installed, Install);
  thread_local SignalStack stack;
  sigjmp_buf wayOut;
  sigjmp_buf* const former = sWayOut;
  bool isGood = false;
  try {
    isGood = RunUntilFault(code, wayOut);
  } catch (abi::__forced_unwind&) {  // the thread is cancelled
    sWayOut = former;
    throw;
  } catch (...) {
  }
  sWayOut = former;
  return isGood;
}

}  // namespace Velmar
