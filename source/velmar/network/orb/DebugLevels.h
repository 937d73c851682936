#pragma once

namespace Velmar {

// What gDebugger shows of the network.
enum NetworkDebugLevel : int {
  kShowsSetup = 41,
  kShowsDiscovery = 42,
  kShowsCalls = 43  // each of them
};

}  // namespace Velmar
