#include "support/MsgQ.h"

#include <chrono>
#include <map>
#include <thread>

#include "support/Locks.h"
#include "support/Thread.h"
#include "support/TimerThread.h"

namespace Velmar {

MsgQ::~MsgQ() {
  for (Msg* message : mMessages) delete message;
}

void MsgQ::PostMsg(Msg* message) {
  // Signalled under the mutex: the receiver may drop the queue as soon as it has the message.
  std::lock_guard lock(mMutex);
  mMessages.push_back(message);
  mPosted.notify_one();
}

Msg* MsgQ::GetMsg() {
  std::unique_lock lock(mMutex);
  mPosted.wait(lock, [this] { return !mMessages.empty(); });
  Msg* const message = mMessages.front();
  mMessages.pop_front();
  return message;
}

Msg* MsgQ::TryGetMsg() {
  std::lock_guard lock(mMutex);
  if (mMessages.empty()) return nullptr;
  Msg* const message = mMessages.front();
  mMessages.pop_front();
  return message;
}

std::uint32_t MsgQ::Count() const {
  std::lock_guard lock(mMutex);
  return static_cast<std::uint32_t>(mMessages.size());
}

// --- Timers ---------------------------------------------------------------------------------------------------

using Clock = std::chrono::steady_clock;

struct TimerState {
  std::int32_t code = 0;
  std::weak_ptr<MsgQ> queue;
  Semaphore* semaphore = nullptr;
  std::unique_ptr<Msg> message;
  std::uint64_t armed = 0;  // counts the arming, so that an older date is known as void
};

namespace {

struct Timers {
  struct Date {
    std::shared_ptr<TimerState> timer;
    std::uint64_t armed;
  };
  std::mutex mutex;
  std::condition_variable changed;
  std::multimap<Clock::time_point, Date> dates;
  std::thread thread;
  std::uint32_t users = 0;
  bool running = false;
  bool ending = false;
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
}

void TimerThread::RemoveUser() {
  Timers& timers = GetTimers();
  std::thread thread;
  {
    std::lock_guard lock(timers.mutex);
    if (timers.users == 0 || --timers.users != 0 || !timers.running) return;
    timers.ending = true;
    timers.changed.notify_all();
    thread = std::move(timers.thread);
  }
  thread.join();
}

void TimerThread::Arm(std::shared_ptr<TimerState> const& timer, std::uint32_t seconds, Msg* message) {
  Timers& timers = GetTimers();
  std::lock_guard lock(timers.mutex);
  timer->message.reset(message);
  timers.dates.emplace(Clock::now() + std::chrono::seconds(seconds), Timers::Date{timer, ++timer->armed});
  timers.changed.notify_all();
  if (timers.running) return;
  timers.running = true;
  timers.ending = false;
  timers.thread = std::thread([&timers] {
    std::unique_lock lock(timers.mutex);
    while (!timers.ending) {
      if (timers.dates.empty()) {
        timers.changed.wait(lock);
        continue;
      }
      auto const next = timers.dates.begin();
      if (Clock::now() < next->first) {
        timers.changed.wait_until(lock, next->first);
        continue;
      }
      Timers::Date const date = std::move(next->second);
      timers.dates.erase(next);
      if (date.armed != date.timer->armed) continue;
      // Posted under the mutex, so that nothing comes after a Cancel.
      if (date.timer->semaphore) {
        date.timer->semaphore->V();
      } else if (auto const queue = date.timer->queue.lock()) {
        queue->PostMsg(date.timer->message ? date.timer->message.release() : new Msg(date.timer->code));
      }
    }
    timers.running = false;
  });
}

void TimerThread::Cancel(TimerState& timer) {
  std::lock_guard lock(GetTimers().mutex);
  ++timer.armed;
}

Timer::Timer(std::uint32_t seconds, std::int32_t code, std::weak_ptr<MsgQ> queue, Task*) : mState(std::make_shared<TimerState>()) {
  mState->code = code;
  mState->queue = queue.expired() ? std::weak_ptr<MsgQ>(Thread::CurrentThread()->GetMyMsgQ()) : std::move(queue);
  TimerThread::Arm(mState, seconds, nullptr);
}

Timer::Timer(std::uint32_t seconds, Semaphore& semaphore) : mState(std::make_shared<TimerState>()) {
  mState->semaphore = &semaphore;
  TimerThread::Arm(mState, seconds, nullptr);
}

void Timer::SetTilTriggerTime(std::uint32_t seconds, Msg* message) { TimerThread::Arm(mState, seconds, message); }
void Timer::Cancel(bool) { TimerThread::Cancel(*mState); }

}  // namespace Velmar
