#include "vaultine/remote/HostedTurns.h"

#include "support/LockOrder.h"
#include "support/MemoryReserve.h"

namespace Velmar {

namespace {

struct Waiting {
  int depth = 0;
  bool isFollowing = false;
  std::vector<std::function<void()>> news;
};
thread_local Waiting tWaiting;

}  // namespace

bool HostedCopy::OwnWork::WillFollow() noexcept { return tWaiting.depth == 1 && !tWaiting.isFollowing; }

void HostedCopy::AfterOwnWork(std::function<void()> follow) {
  if (tWaiting.depth == 0 && !tWaiting.isFollowing) return follow();
  tWaiting.news.push_back(std::move(follow));
}

void HostedCopy::BeginOwnWork() noexcept { ++tWaiting.depth; }
bool HostedCopy::IsAtOwnWork() noexcept { return tWaiting.depth != 0; }

void HostedCopy::EndOwnWork() {
  if (tWaiting.depth == 1 && !tWaiting.isFollowing) {
    MemoryReserve const reserve;  // what was told is told only once
    tWaiting.isFollowing = true;
    while (!tWaiting.news.empty()) {
      std::vector<std::function<void()>> news;
      news.swap(tWaiting.news);
      tWaiting.depth = 0;  // it may have to bring something itself
      for (auto const& follow : news) follow();
      tWaiting.depth = 1;
    }
    tWaiting.isFollowing = false;
  }
  --tWaiting.depth;
}

// Whoever brings a place needs the file for a moment. Others who had it and waited for the place would wait for ever; an editor has
// the copy for himself.
void HostedCopy::AssertMayAsk() const {
  if (mEditor != std::this_thread::get_id()) LockOrder::AssertMayWait();
}

bool HostedCopy::IsBringing() {
  std::thread::id const self = std::this_thread::get_id();
  std::lock_guard const lock(mMutex);
  return mEditor != self &&
         (std::any_of(mMoving.begin(), mMoving.end(),
                      [&](auto const& moving) { return moving.second.mover.by == self; }) ||
          std::any_of(mMovingRows.begin(), mMovingRows.end(),
                      [&](MovingRows const& rows) { return rows.mover.by == self; }));
}

// An application that is asked amid a question to the host may use the file, and would wait for ever for what its own thread was bringing by
// that question. So the thread lets go of it, and afterwards asks for it once more.
void HostedCopy::LeaveOwn() {
  if (ApplicationsTurn::GetDepth() == 0) return;
  std::erase_if(mMoving, [](auto const& moving) { return moving.second.mover.IsAsking(); });
  for (auto at = mMovingRows.begin(); at != mMovingRows.end();) {
    auto const rows = at++;
    if (rows->isWritten || !rows->mover.IsAsking()) continue;
    rows->isLeft = true;
    mLeftRows.splice(mLeftRows.begin(), mMovingRows, rows);
  }
  mChanged.notify_all();
}

bool HostedCopy::HasLeft(Place const& place) {
  std::lock_guard const lock(mMutex);
  auto const moving = mMoving.find(place);
  return moving == mMoving.end() || !moving->second.mover.IsThis();
}

void HostedCopy::BeginEdit() {
  std::unique_lock lock(mMutex);
  if (mEdits == 0 || mEditor != std::this_thread::get_id()) {
    ++mWaitingEditors;
    LeaveOwn();
    std::uint64_t const turn = mAskedEdits++;
    mChanged.wait(lock, [&] {
      return mEndedEdits == turn && mFirstOthers == 0 && mMoving.empty() && mMovingRows.empty();
    });
    --mWaitingEditors;
  }
  mEditor = std::this_thread::get_id();
  ++mEdits;
  ++tWaiting.depth;
}

void HostedCopy::EndEdit() {
  {
    std::lock_guard const lock(mMutex);
    if (--mEdits == 0) {
      mEditor = std::thread::id();
      mFirstOthers = mWaitingOthers;
      ++mEndedEdits;
      mChanged.notify_all();
    }
  }
  EndOwnWork();
}

}  // namespace Velmar
