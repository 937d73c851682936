#include "vaultine/plugins/FaultGuard.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <setjmp.h>
#include <signal.h>
#include <unwind.h>

#include <algorithm>
#include <iterator>
#include <memory>
#include <mutex>
#include <utility>

#include "support/StackObjects.h"

namespace Velmar {

namespace {

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};
struct sigaction sFormer[std::size(kSignals)];
thread_local sigjmp_buf* sWayOut = nullptr;
thread_local bool sIsSearching = false;

// All ways into the allocator. Its own check of what it keeps, and the fault that it runs into where that is damaged, come while it has its
// lock: whoever left it there would let everybody wait for memory for ever.
constexpr char const* kAllocator[] = {"malloc",   "free",          "calloc",        "realloc",
                                      "memalign", "aligned_alloc", "posix_memalign"};
void* sAllocator[2 * std::size(kAllocator)];

// Also one that a program has in place of the C library's, and behind the stand-ins that old programs have for functions.
void FindAllocator() {
  void** found = sAllocator;
  for (char const* const name : kAllocator) {
    *found++ = ::dlsym(RTLD_DEFAULT, name);
    *found++ = ::dlsym(RTLD_NEXT, name);
  }
}

struct Search {
  int framesLeft = 64;  // those between a fault in the allocator and its caller are a dozen
  bool isWithin = false;
};
_Unwind_Reason_Code LookAtFrame(_Unwind_Context* frame, void* argument) {
  Search& search = *static_cast<Search*>(argument);
  auto* const function = reinterpret_cast<void*>(_Unwind_GetRegionStart(frame));
  search.isWithin = function && std::count(std::begin(sAllocator), std::end(sAllocator), function) != 0;
  return search.isWithin || --search.framesLeft == 0 ? _URC_END_OF_STACK : _URC_NO_REASON;
}

// A stack that is damaged itself ends the search by another fault: as far as it could be followed nothing was found.
bool IsWithinAllocator() {
  Search search;
  if (!std::exchange(sIsSearching, true)) _Unwind_Backtrace(LookAtFrame, &search);
  sIsSearching = false;
  return search.isWithin;
}

// A program may go on after faults of its own, and has more of them. False: it has no handler that stays.
bool CallFormer(struct sigaction const& former, int signal, siginfo_t* info, void* context) {
  bool const takesInfo = former.sa_flags & SA_SIGINFO;
  if (!takesInfo && (former.sa_handler == SIG_DFL || former.sa_handler == SIG_IGN)) return false;
  if (former.sa_flags & SA_RESETHAND) return false;
  sigset_t blocked = former.sa_mask;
  if (!(former.sa_flags & SA_NODEFER)) sigaddset(&blocked, signal);
  pthread_sigmask(SIG_BLOCK, &blocked, nullptr);  // until this handler returns
  takesInfo ? former.sa_sigaction(signal, info, context) : former.sa_handler(signal);
  return true;
}

// Faults elsewhere in the process are treated as they were before.
void OnFault(int signal, siginfo_t* info, void* context) {
  if (sWayOut && !StackObjects::IsAnyInCall() && !IsWithinAllocator()) siglongjmp(*sWayOut, 1);
  for (std::size_t i = 0; i < std::size(kSignals); ++i) {
    if (kSignals[i] != signal) continue;
    if (CallFormer(sFormer[i], signal, info, context)) return;
    sigaction(signal, &sFormer[i], nullptr);
  }
  // Where it happened it happens again; what was sent must be sent again.
  if (info->si_code <= 0) raise(signal);
}

void Install() {
  FindAllocator();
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
  StackObjects::Call call;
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
