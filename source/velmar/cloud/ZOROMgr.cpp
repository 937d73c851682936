#include "ZOROMgr.h"

#include "support/MemoryReserve.h"

namespace Velmar {

namespace {
enum Message : std::int32_t { kEnd = 100, kCleanUp = 501 };
}

ZOROMgr& ZOROMgr::GetInstance() {
  static ZOROMgr manager;
  return manager;
}

ZOROMgr::ZOROMgr() { RegisterTimer(); }

ZOROMgr::~ZOROMgr() {
  Shutdown();
  Wait();  // it may still use the timer
}

void ZOROMgr::Shutdown() {
  DeregisterTimer();
  GetMyMsgQ()->PostNewMsg(kEnd);
}

void ZOROMgr::Main() {
  for (bool goesOn = true; goesOn;) {
    std::unique_ptr<Msg> const message(GetMyMsgQ()->GetMsg());
    MemoryReserve::Patience const patience;  // anew each time, so that the reserve is filled again
    if (message->GetCode() == kEnd) {
      DeregisterTimer();
      goesOn = false;
    } else if (message->GetCode() == kCleanUp) {
      RemoveExpiredZORO();
      RegisterTimer();
    }
  }
}

void ZOROMgr::RegisterTimer() {
  std::lock_guard const lock(mTimerMutex);
  if (mTimer)
    mTimer->SetTilTriggerTime(sCleanupFrequencyInSeconds);
  else
    mTimer = std::make_unique<Timer>(sCleanupFrequencyInSeconds, kCleanUp, GetMyMsgQ());
}

void ZOROMgr::DeregisterTimer() {
  std::lock_guard const lock(mTimerMutex);
  if (mTimer) mTimer->Cancel(true);
  mTimer = nullptr;
}

std::shared_ptr<ZORO> ZOROMgr::AddZOROByCode(std::string const& code, std::string const& clientID,
                                             std::string const& clientSecret, std::string const&) {
  std::shared_ptr<ZORO> const identity(new ZORO);
  std::string token;
  identity->SetClientCredentials(clientID, clientSecret);
  if (identity->GetTokenFromCode(code, {}, token) != 0) return nullptr;
  std::lock_guard const lock(mMapMutex);
  identity->mLastUsed = Tick::CurrentTick();
  mIdentities[token] = identity;
  return identity;
}

std::shared_ptr<ZORO> ZOROMgr::GetZOROByToken(std::string const& token) {
  std::lock_guard const lock(mMapMutex);
  auto const found = mIdentities.find(token);
  if (found == mIdentities.end()) return nullptr;
  found->second->mLastUsed = Tick::CurrentTick();
  return found->second;
}

void ZOROMgr::RemoveExpiredZORO() {
  std::lock_guard const lock(mMapMutex);
  Tick const now = Tick::CurrentTick();
  std::erase_if(mIdentities,
                [&](auto const& one) { return now.DiffSecs(one.second->mLastUsed) > sZOROExpiredSeconds; });
}

}  // namespace Velmar
