#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

#include "support/Export.h"

namespace Velmar {

class Semaphore;
class Task;
struct TimerState;

// A message: its code says what it is about, subclasses carry more. The receiver deletes it.
class VELMAR_EXPORT Msg {
public:
  explicit Msg(std::int32_t code) noexcept : mCode(code) {}
  virtual ~Msg() = default;
  std::int32_t GetCode() const noexcept { return mCode; }

private:
  std::int32_t mCode;
};

// First in, first out over all senders. Threads have one; others hold it weakly, since it may go before them.
class VELMAR_EXPORT MsgQ {
public:
  MsgQ() = default;
  ~MsgQ();
  MsgQ(MsgQ const&) = delete;
  MsgQ& operator=(MsgQ const&) = delete;

  void PostMsg(Msg* message);  // the queue takes it over
  void PostNewMsg(std::int32_t code) { PostMsg(new Msg(code)); }
  Msg* GetMsg();     // waits for one; the caller deletes it
  Msg* TryGetMsg();  // null when there is none
  std::uint32_t Count() const;

private:
  mutable std::mutex mMutex;
  std::condition_variable mPosted;
  std::deque<Msg*> mMessages;
};

// Posts a message once, so many seconds after it was armed; making it arms it for the first time. Whoever
// wants more ticks arms it again at each. One thread serves all timers.
class VELMAR_EXPORT Timer {
public:
  // Without a queue the message goes to the thread that makes the timer; when the queue has gone, nowhere.
  Timer(std::uint32_t seconds, std::int32_t code, std::weak_ptr<MsgQ> queue = {}, Task* task = nullptr);
  Timer(std::uint32_t seconds, Semaphore& semaphore);  // signals instead of posting
  ~Timer();
  Timer(Timer const&) = delete;
  Timer& operator=(Timer const&) = delete;

  // Arms it anew; a message given here is posted this once in place of the code's own.
  void SetTilTriggerTime(std::uint32_t seconds, Msg* message = nullptr);
  void Cancel(bool wait);  // nothing is posted afterwards

private:
  std::unique_ptr<TimerState> const mState;
};

}  // namespace Velmar
