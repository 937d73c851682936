#include "support/Thread.h"

#include <algorithm>
#include <chrono>
#include <new>
#include <thread>
#include <unordered_set>

#include "support/Collation.h"
#include "support/MemoryReserve.h"
#include "support/SignalBlock.h"
#include "support/Task.h"
#include "support/TimeAccounting.h"
#include "support/TimerThread.h"

namespace Velmar {

namespace {

// 32-bit numbers can come round again while an old thread still lives.
std::mutex sIDMutex;
std::uint32_t sLastID = 0;
std::unordered_set<std::uint32_t>& LivingIDs() {
  static auto* const ids = new std::unordered_set<std::uint32_t>;  // threads may outlive all static objects
  return *ids;
}

std::uint32_t TakeID() {
  std::lock_guard lock(sIDMutex);
  while (++sLastID == 0 || !LivingIDs().insert(sLastID).second) {
  }
  return sLastID;
}

}  // namespace

constinit std::atomic<Thread*> Thread::sMainThread = nullptr;
constinit thread_local Thread* Thread::sCurrent = nullptr;
constinit thread_local std::uintptr_t Thread::sStackLimit = 0;

void Thread::InitializeSupport(void*) {
  PrepareCharacterLibrary();
  Thread* none = nullptr;
  sMainThread.compare_exchange_strong(none, CurrentThread());
  TimerThread::AddUser();
}

void Thread::ShutdownSupport() { TimerThread::RemoveUser(); }

Thread::Thread() : mID(TakeID()), mQueue(std::make_shared<MsgQ>()) {}

Thread::~Thread() {
  Wait();
  // One by one, since they may ask for others while they go.
  for (std::size_t i = mStorage.size(); i-- > 0;) std::unique_ptr<Storage>(std::move(mStorage[i]));
  Thread* self = this;
  sMainThread.compare_exchange_strong(self, nullptr);
  std::lock_guard lock(sIDMutex);
  LivingIDs().erase(mID);
}

unistring Thread::GetName() const { return mName; }

void Thread::SetName(unistring const& name) {
  mName = name;
  if (sCurrent == this) ShowName();
}

void Thread::ShowName() const try {
  MemoryReserve const reserve;  // others wait for what it does
  std::string const name = GetName().ToUTF8();
  // The system shows at most 15 characters.
  if (!name.empty()) pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
} catch (std::bad_alloc const&) {
  // It keeps the name of the thread that began it, which may have all memory and wait for its end.
}

Thread* Thread::Adopt() {
  // Freed through a key of the system, since that happens after all thread_local objects have gone: these may
  // still ask for the current thread.
  static pthread_key_t const key = [] {
    pthread_key_t made;
    pthread_key_create(&made, [](void* thread) {
      delete static_cast<Thread*>(thread);
      sCurrent = nullptr;
    });
    return made;
  }();
  sCurrent = new Thread;
  pthread_setspecific(key, sCurrent);
  return sCurrent;
}

bool Thread::Start(bool detached) {
  if (mRunning.load(std::memory_order_acquire)) return false;
  Wait();  // for the rest of an earlier run
  std::vector<std::unique_ptr<Storage>> const& parents = CurrentThread()->mStorage;
  for (std::size_t i = 0; i < parents.size(); ++i) {
    if (!parents[i] || (i < mStorage.size() && mStorage[i])) continue;
    if (auto copy = parents[i]->CopyToChildThread()) StorageAt(i) = std::move(copy);
  }
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  if (detached) pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  if (mStackSize) pthread_attr_setstacksize(&attributes, mStackSize);
  mDetached = detached;
  mRunning.store(true, std::memory_order_relaxed);
  bool started;
  SignalBlock const signals;
  if (detached) {
    // It may free this object at any time from now on.
    pthread_t handle;
    started = pthread_create(&handle, &attributes, &Thread::Run, this) == 0;
  } else {
    std::lock_guard lock(mJoining);
    started = mJoinable = pthread_create(&mHandle, &attributes, &Thread::Run, this) == 0;
  }
  pthread_attr_destroy(&attributes);
  if (!started) mRunning.store(false, std::memory_order_relaxed);
  return started;
}

void* Thread::Run(void* argument) {
  Thread* const thread = static_cast<Thread*>(argument);
  sCurrent = thread;
  thread->ShowName();
  thread->RunThread();
  if (thread->mDetached) {
    delete thread;
    sCurrent = nullptr;
  } else {
    thread->mRunning.store(false, std::memory_order_release);
  }
  return nullptr;
}

void Thread::RunThread() {
  Construct();
  Main();
  Destroy();
}

void Thread::Wait() {
  if (sCurrent == this) return;
  std::lock_guard lock(mJoining);
  if (mJoinable) pthread_join(mHandle, nullptr);
  mJoinable = false;
}

bool Thread::FindStackLimit(std::uintptr_t here) noexcept {
  pthread_attr_t attributes;
  void* base = nullptr;
  std::size_t size = 0;
  if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
    pthread_attr_getstack(&attributes, &base, &size);
    pthread_attr_destroy(&attributes);
  }
  // Enough for the next step, an error and the way back.
  std::size_t const reserve = size >= (1 << 20) ? 256 << 10 : size / 4;
  // Where nothing limits the stack, as after `ulimit -s unlimited`, formulas that call themselves would first take all memory.
  constexpr std::uintptr_t kMostUsed = 64 << 20;
  sStackLimit = std::max(reinterpret_cast<std::uintptr_t>(base) + reserve, here - kMostUsed);
  return here < sStackLimit;
}

std::size_t Thread::GetStackLeft() noexcept {
  char here;
  return OutOfStack() ? 0 : reinterpret_cast<std::uintptr_t>(&here) - sStackLimit;
}

bool Thread::IsTerminated() const noexcept {
  if (mTerminated.load(std::memory_order_relaxed)) return true;
  TaskHandler const* const handler = GetTaskHandler();
  return handler && handler->IsTerminated();
}

bool Thread::CanPresentUI() const {
  TaskHandler* const handler = GetTaskHandler();
  return handler && handler->CanPresentUI();
}

void Thread::Sleep(std::uint32_t milliseconds) {
  if (milliseconds == 0) {
    std::this_thread::yield();
  } else {
    TimeAccounting::Span const span(TimeAccounting::kSleep);
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
  }
}

std::size_t Thread::Storage::NextIndex() noexcept {
  static std::atomic<std::size_t> next{0};
  return next++;
}

ExternalThread::ExternalThread(unistring const& name) : mFormerName(Thread::CurrentThread()->GetName()) {
  Thread::CurrentThread()->SetName(name);
}

ExternalThread::~ExternalThread() { Thread::CurrentThread()->SetName(mFormerName); }

}  // namespace Velmar
