#pragma once

#include "DBKeys.h"
#include "HBPosition.h"
#include "vaultine/files/OutsideNumber.h"

namespace Velmar {

// A file that is being made of another one. Parts of it come to the disk all the time, and no session takes them for the whole when the
// process is killed.
class UnfinishedFile {
public:
  static void Begin(HBFile& file) { HBPosition(&file, KNull).Put(GetMark(), nullptr, 0); }
  static void End(HBFile& file) {
    // At the place of the other one it would delete the latest pictures outside of which it doesn't know.
    OutsideNumber::Set(file, OutsideNumber::Make());
    HBPosition(&file, KNull).Delete(GetMark());
  }
  static bool Is(HBFile& file) { return HBPosition(&file, KNull).NodeExists(GetMark()); }

private:
  static HBKey<5> GetMark() {
    constexpr HBKey<2> kUnfinished(0xF4);
    HBKey<5> mark;
    mark.Concat(KStatus, kUnfinished);
    return mark;
  }
};

}  // namespace Velmar
