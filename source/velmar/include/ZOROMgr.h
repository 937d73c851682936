#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "ZORO.h"
#include "support/MsgQ.h"
#include "support/Thread.h"

namespace Velmar {

// The identities that a server has signed in for its clients, by the tokens that these got. A thread of its own, which the
// application starts, drops what nobody has asked for in a day.
class VELMAR_EXPORT ZOROMgr : public Thread {
public:
  static constexpr std::uint32_t sCleanupFrequencyInSeconds = 3600;
  static constexpr std::uint32_t sZOROExpiredSeconds = 86400;

  static ZOROMgr& GetInstance();
  ~ZOROMgr() override;
  unistring GetName() const override { return u"ZOROMgr"; }

  std::shared_ptr<ZORO> AddZOROByCode(std::string const& code, std::string const& clientID,
                                      std::string const& clientSecret,
                                      std::string const&);  // null when refused
  std::shared_ptr<ZORO> GetZOROByToken(
      std::string const& token);  // null without one; the first token counts for ever
  void Shutdown();                // doesn't wait for the thread

protected:
  void Main() override;

private:
  ZOROMgr();
  void RegisterTimer();
  void DeregisterTimer();
  void RemoveExpiredZORO();

  std::mutex mTimerMutex;
  std::unique_ptr<Timer> mTimer;
  std::mutex mMapMutex;
  std::map<std::string, std::shared_ptr<ZORO>> mIdentities;
};

}  // namespace Velmar
