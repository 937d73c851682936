#include "support/TimerThread.h"

#include <pthread.h>

#include <chrono>
#include <map>
#include <system_error>
#include <thread>

#include "support/Locks.h"
#include "support/MemoryReserve.h"
#include "support/MsgQ.h"
#include "support/SignalBlock.h"
#include "support/Thread.h"

namespace Velmar {

namespace {

using Clock = std::chrono::steady_clock;
using Dates = std::multimap<Clock::time_point, TimerState*>;

}  // namespace

struct TimerState {
  std::int32_t code = 0;
  std::weak_ptr<MsgQ> queue;
  Semaphore* semaphore = nullptr;
  std::unique_ptr<Msg> message;
  Dates::node_type date;    // while it is not armed: kept, since many timers are armed again with every call
  Dates::iterator armedAt;  // while it is
};

namespace {

struct Timers {
  std::mutex mutex;
  std::condition_variable changed;
  Dates dates;
  std::thread thread;
  std::uint32_t users = 0;
  bool running = false;
  bool ending = false;

  void Run() {
    pthread_setname_np(pthread_self(), "Timers");
    std::unique_lock lock(mutex);
    while (!ending) {
      MemoryReserve::Patience const patience;  // anew each time, so that the reserve is filled again
      if (dates.empty()) {
        changed.wait(lock);
      } else if (Clock::time_point const next = dates.begin()->first; Clock::now() < next) {
        changed.wait_until(lock, next);
      } else {
        TimerState& timer = *dates.begin()->second;
        timer.date = dates.extract(dates.begin());
        // Posted under the mutex, so that nothing comes after a Cancel.
        if (timer.semaphore) {
          timer.semaphore->V();
        } else if (auto queue = timer.queue.lock()) {
          queue->PostMsg(timer.message ? timer.message.release() : new Msg(timer.code));
          // Should its owner have left, the queue goes here, and with it messages that may own timers.
          lock.unlock();
          queue.reset();
          lock.lock();
        }
      }
    }
  }

  void StartIfNeeded() {
    if (running || dates.empty()) return;
    SignalBlock const signals;
    try {
      thread = std::thread([this] { Run(); });
      running = true;
    } catch (std::system_error const&) {
      // There is no thread to be had. Whoever sets the next timer tries again.
    }
  }

  void Disarm(TimerState& timer) {
    if (timer.date.empty()) timer.date = dates.extract(timer.armedAt);
  }
};

Timers& GetTimers() {
  static auto* const timers = new Timers;  // timers of global objects may outlive all others
  return *timers;
}

}  // namespace

void TimerThread::AddUser() {
  Timers& timers = GetTimers();
  std::lock_guard lock(timers.mutex);
  ++timers.users;
  timers.StartIfNeeded();
}

void TimerThread::RemoveUser() {
  Timers& timers = GetTimers();
  std::unique_lock lock(timers.mutex);
  if (timers.users == 0 || --timers.users != 0 || !timers.running || timers.ending) return;
  timers.ending = true;
  timers.changed.notify_all();
  std::thread thread = std::move(timers.thread);
  lock.unlock();
  thread.join();
  lock.lock();
  timers.running = timers.ending = false;
  // Somebody may have come while the thread went.
  if (timers.users != 0) timers.StartIfNeeded();
}

void TimerThread::Arm(TimerState& timer, std::uint32_t seconds, Msg* message) {
  std::unique_ptr<Msg> former(message);  // goes after the mutex, since it may own a timer itself
  Timers& timers = GetTimers();
  std::lock_guard lock(timers.mutex);
  timer.message.swap(former);
  timers.Disarm(timer);
  timer.date.key() = Clock::now() + std::chrono::seconds(seconds);
  timer.armedAt = timers.dates.insert(std::move(timer.date));
  if (timer.armedAt == timers.dates.begin()) timers.changed.notify_all();
  timers.StartIfNeeded();
}

void TimerThread::Cancel(TimerState& timer) {
  Timers& timers = GetTimers();
  std::lock_guard lock(timers.mutex);
  timers.Disarm(timer);
}

// --- Timer -------------------------------------------------------------------------------------------------

namespace {

std::unique_ptr<TimerState> MakeState() {
  auto state = std::make_unique<TimerState>();
  Dates dates;
  dates.emplace(Clock::time_point(), state.get());
  state->date = dates.extract(dates.begin());
  return state;
}

}  // namespace

Timer::Timer(std::uint32_t seconds, std::int32_t code, std::weak_ptr<MsgQ> queue, Task*)
    : mState(MakeState()) {
  // A queue that has gone is not the same as none.
  std::weak_ptr<MsgQ> const none;
  bool const given = queue.owner_before(none) || none.owner_before(queue);
  mState->code = code;
  mState->queue = given ? std::move(queue) : Thread::CurrentThread()->GetMyMsgQ();
  TimerThread::Arm(*mState, seconds, nullptr);
}

Timer::Timer(std::uint32_t seconds, Semaphore& semaphore) : mState(MakeState()) {
  mState->semaphore = &semaphore;
  TimerThread::Arm(*mState, seconds, nullptr);
}

Timer::~Timer() { TimerThread::Cancel(*mState); }
void Timer::SetTilTriggerTime(std::uint32_t seconds, Msg* message) {
  TimerThread::Arm(*mState, seconds, message);
}
void Timer::Cancel(bool) { TimerThread::Cancel(*mState); }

}  // namespace Velmar
