#pragma once

#include "RCNetworkStack.h"

namespace Velmar {

// Which calls this process performs for others, and with whose identity; and what it has to tell its guests.
class HostRules final : public RCCallRules {
public:
  bool MayPerform(RCTransaction const& call) override;
  void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override;
  void AddNews(RCConnection& guest) override { TellNews(guest); }
  static void TellNews(RCConnection& guest);  // what is new for him goes with the next answer
  std::vector<std::pair<std::uint32_t, std::uint32_t>> GetSessions() override;
  void Disconnected(RCConnection& peer) override;
};

}  // namespace Velmar
