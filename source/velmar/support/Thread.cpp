#include "support/Thread.h"

#include <pthread.h>

#include <chrono>
#include <thread>
#include <unordered_set>

#include "support/Task.h"
#include "support/TimerThread.h"

namespace Velmar {

namespace {

thread_local Thread* sCurrent = nullptr;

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

Thread* Thread::sMainThread = nullptr;
thread_local char const* Thread::sStackLimit = nullptr;

// Set when Main has ended; shared, since a detached thread frees its object before it says so.
struct Thread::Running {
  std::mutex mutex;
  std::condition_variable ended;
  bool done = false;
};

// Holds the object of a thread that the library did not start, until that thread ends.
struct CurrentThreadHolder {
  ~CurrentThreadHolder() {
    if (sCurrent == thread.get()) sCurrent = nullptr;
  }
  std::unique_ptr<Thread> thread;
};

void Thread::InitializeSupport(void*) {
  Thread* const current = CurrentThread();
  if (!sMainThread) sMainThread = current;
  TimerThread::AddUser();
}

void Thread::ShutdownSupport() { TimerThread::RemoveUser(); }

Thread::Thread() : mID(TakeID()), mQueue(std::make_shared<MsgQ>()) {}
Thread::Thread(External) : Thread() {}

Thread::~Thread() {
  if (!mDetached) Wait();
  mStorage.clear();
  if (sMainThread == this) sMainThread = nullptr;
  std::lock_guard lock(sIDMutex);
  LivingIDs().erase(mID);
}

unistring Thread::GetName() const { return mName; }
void Thread::SetName(unistring const& name) { mName = name; }

Thread* Thread::CurrentThread() {
  if (!sCurrent) {
    static thread_local CurrentThreadHolder holder;
    if (!holder.thread) holder.thread.reset(new Thread(External()));
    sCurrent = holder.thread.get();
  }
  return sCurrent;
}

bool Thread::Start(bool detached) {
  auto const running = std::make_shared<Running>();
  mRunning = running;
  mDetached = detached;
  if (Thread* const parent = CurrentThread()) {
    for (std::size_t i = 0; i < parent->mStorage.size(); ++i) {
      if (!parent->mStorage[i]) continue;
      if (auto copy = parent->mStorage[i]->CopyToChildThread()) StorageAt(i) = std::move(copy);
    }
  }
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  if (mStackSize) pthread_attr_setstacksize(&attributes, mStackSize);
  pthread_t handle;
  bool const started = pthread_create(&handle, &attributes, &Thread::Run, this) == 0;
  pthread_attr_destroy(&attributes);
  if (!started) mRunning.reset();
  return started;
}

void* Thread::Run(void* argument) {
  Thread* const thread = static_cast<Thread*>(argument);
  auto const running = thread->mRunning;
  sCurrent = thread;
  // The system shows at most 15 characters.
  pthread_setname_np(pthread_self(), thread->GetName().ToUTF8().substr(0, 15).c_str());
  thread->RunThread();
  sCurrent = nullptr;
  if (thread->mDetached) delete thread;
  std::lock_guard lock(running->mutex);
  running->done = true;
  running->ended.notify_all();
  return nullptr;
}

void Thread::RunThread() {
  Construct();
  Main();
  Destroy();
}

void Thread::Wait() {
  auto const running = mRunning;
  if (!running || sCurrent == this) return;
  std::unique_lock lock(running->mutex);
  running->ended.wait(lock, [&] { return running->done; });
}

bool Thread::FindStackLimit(char const* here) noexcept {
  pthread_attr_t attributes;
  void* base = nullptr;
  std::size_t size = 0;
  if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
    pthread_attr_getstack(&attributes, &base, &size);
    pthread_attr_destroy(&attributes);
  }
  // Enough for the next step, an error and the way back.
  std::size_t const reserve = size >= (1 << 20) ? 256 << 10 : size / 4;
  sStackLimit = static_cast<char const*>(base) + reserve;
  return here < sStackLimit;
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
