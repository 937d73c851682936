#pragma once

#include "RCNetworkStack.h"

namespace Velmar {

// Which calls this process performs for others, and with whose identity; and what it has to tell its guests.
class HostRules final : public RCCallRules {
public:
  // What somebody must have for a call, beside the line over which it comes.
  enum Needs : std::uint8_t {
    kNothing,     // whoever reaches the port may make it
    kSession,     // a login to any of the files
    kFile,        // a login to the file that the call names
    kDataSource,  // a connection to an external database, which he has got by a login
    kHost,        // this process has connected to him: no guest may make it
  };
  struct Rule {
    std::int8_t call;
    Needs guest;
    bool isForHosts = false;  // they may make it, too
  };
  static Rule const kRules[];                 // of all calls
  static Rule const* Find(std::int8_t call);  // null: nobody may make it
  bool MayPerform(RCTransaction const& call) override;
  void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override;
  void AddNews(RCConnection& guest) override { TellNews(guest); }
  static void TellNews(RCConnection& guest);  // what is new for him goes with the next answer
  std::vector<std::pair<std::uint32_t, std::uint32_t>> GetSessions() override;
  void Disconnected(RCConnection& peer) override;
};

}  // namespace Velmar
