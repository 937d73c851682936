#pragma once

#include <cstdint>

#include "DBKeys.h"
#include "HBPosition.h"
#include "support/Random.h"

namespace Velmar {

// A database and the list of the files that it has written outside lately have the same one. Who has another one deletes none of these.
class OutsideNumber {
public:
  static std::uint64_t Make() {
    std::uint64_t number = 0;
    while (number == 0 && Random::Bytes(&number, sizeof number)) {
    }
    return number;
  }
  static std::uint64_t Get(HBFile& file) {
    std::uint64_t number = 0;
    HBPosition(&file, KNull).GetSwapped(GetPath(), number);
    return number;
  }
  static void Set(HBFile& file, std::uint64_t number) {
    HBPosition(&file, KNull).PutSwapped(GetPath(), number);
  }

private:
  static HBKey<255> GetPath() {
    constexpr HBKey<2> kNumber(0x0A);
    HBKey<255> path;
    path.Concat(KLibrary, KIndex, kNumber);
    return path;
  }
};

}  // namespace Velmar
