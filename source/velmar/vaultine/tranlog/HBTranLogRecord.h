#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "vaultine/tranlog/HBTranLogChange.h"
#include "vaultine/tranlog/TLPosition.h"

namespace Velmar {

// One record of the transaction log. How it is written stands at the top of the source.
struct HBTranLogRecord {
  enum Type : std::uint8_t {
    kUnknown = 0,
    kHBBegin = 1,
    kHBAbort = 2,
    kHBCommit = 3,
    kHBChange = 4,
    kHBCheckpoint = 5,
    kHBConsistnpt = 6,  // all changes up to here leave the file's tree sound
  };
  enum SubTran : std::uint32_t {
    kIndexMask = 0x3FFFFFFF,
    kConsistent = 0x40000000,  // a consistency point stands here, without a record of its own
    kLastOfUnit = 0x80000000,  // of changes that are sound only together
  };

  Type type = kUnknown;
  TLPosition LSN;            // its own place
  TLPosition prev;           // the record before it in the log
  TLPosition tranId;         // where its transaction begins; a begin record's own place
  std::uint32_t length = 0;  // in the log, once it was read or written

  std::string fileName;      // kHBBegin: the database,
  std::string filePath;      //           and its folder
  std::uint64_t minSCN = 0;  // kHBChange: of its changes
  std::uint64_t maxSCN = 0;  //            kHBConsistnpt: the last change before it
  std::uint32_t page = 0;    // kHBChange: whose changes these are
  std::uint32_t subTran = 0;
  std::vector<HBTranLogChange> changes;

  // Appends the record as it stands in the log at its LSN, and sets its length and the range of its change
  // numbers. False when something is larger than its form allows; `out` is as before then.
  bool Pack(std::string& out);
  // Reads the record that stands at the LSN. False when the bytes hold no sound one. Without its changes a
  // record still tells its page and their numbers.
  bool Unpack(std::string_view bytes, bool withChanges = true);

  // Of its page image, behind those of others. A disk may answer something else than it got.
  std::uint64_t SumUp(std::uint64_t sum) const noexcept;
};

}  // namespace Velmar
