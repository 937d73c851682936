#pragma once

#include <cstdint>

#include "HBKey.h"
#include "support/Clock.h"
#include "support/LockFreeStack.h"

namespace Velmar {

class RCTransaction;

// One of the slowest calls of a while; see RCNetworkStack::GatherConnectionStats. Times are in microseconds.
class VELMAR_EXPORT RCTopCallEntry : public LockFreeStackItem {
public:
  RCTopCallEntry() = default;
  RCTopCallEntry(RCTransaction const& call, std::uint64_t elapsedTime, std::uint32_t countedTime,
                 std::uint32_t sleptTime, std::uint32_t waitedTime) {
    Set(call, elapsedTime, countedTime, sleptTime, waitedTime);
  }
  void Set(RCTransaction const& call, std::uint64_t elapsedTime, std::uint32_t countedTime,
           std::uint32_t sleptTime, std::uint32_t waitedTime);

  std::uint32_t connectionId = 0;
  std::uint32_t sessionId = 0;
  MicroTick start;
  MicroTick end;  // 0 while it is under way
  std::uint64_t elapsed = 0;
  std::uint32_t inputLength = 0;
  std::uint32_t outputLength = 0;
  std::uint32_t counted = 0;  // of that since the last look
  std::uint32_t slept = 0;
  std::uint32_t waited = 0;
  std::uint32_t lastTaskId = 0;
  std::uint16_t percentDone = 65535;  // in tenths; that: unknown
  std::int8_t opcode = 0;
  std::uint32_t file = 0;
  HBKey<255> targetKey = KNull;
};

}  // namespace Velmar
