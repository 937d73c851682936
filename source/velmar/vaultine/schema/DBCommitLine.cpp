#include "vaultine/schema/DBCommitLine.h"

#include "support/LockOrder.h"
#include "support/Locks.h"

namespace Velmar {

DBCommitLine::Entry::State DBCommitLine::Entry::Wait() noexcept {
  constexpr int kAttempts = 500;
  for (int i = 0; i < kAttempts && mState.load(std::memory_order_relaxed) == kWaits; ++i) {
    for (int pause = 0; pause < 8; ++pause) __builtin_ia32_pause();
  }
  std::uint32_t state = kWaits;
  if (mState.compare_exchange_strong(state, kSleeps, std::memory_order_acquire)) state = kSleeps;
  while (state == kSleeps) {
    SleepWhile(mState, kSleeps);
    state = mState.load(std::memory_order_acquire);
  }
  return static_cast<State>(state);
}

// Its thread may go on at once, and the entry with it: whom to wake is then found by the address alone.
void DBCommitLine::Entry::Wake(State state) noexcept {
  if (mState.exchange(state, std::memory_order_acq_rel) == kSleeps) WakeOne(mState);
}

bool DBCommitLine::Enter(Entry& entry) {
  LockOrder::AssertMayWait();
  {
    std::lock_guard const lock(mMutex);
    mWaiting.push_back(&entry);
    if (!std::exchange(mIsBusy, true)) return true;
  }
  if (entry.Wait() == Entry::kLeads) return true;
  if (entry.mNext) entry.mNext->Wake(Entry::kDone);
  return false;
}

bool DBCommitLine::TakeTurn(std::vector<Entry*>& turn, int turns) {
  constexpr int kMostTurns =
      8;  // then another thread does it, so that nobody works for others without an end
  turn.clear();
  std::lock_guard const lock(mMutex);
  if (mWaiting.empty()) {
    mIsBusy = false;
    return false;
  }
  if (turns == kMostTurns) {
    mWaiting.front()->Wake(Entry::kLeads);
    return false;
  }
  turn.swap(mWaiting);
  return true;
}

// To wake a thread takes as long as to write a short commit. So each wakes the next one, and the next turn begins.
void DBCommitLine::Dismiss(std::vector<Entry*> const& turn, Entry const& own) noexcept {
  Entry* next = nullptr;
  for (Entry* const written : turn) {
    if (written != &own) written->mNext = std::exchange(next, written);
  }
  if (next) next->Wake(Entry::kDone);
}

}  // namespace Velmar
