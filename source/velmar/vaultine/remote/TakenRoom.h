#pragma once

#include "DBSession.h"
#include "HBFile.h"
#include "HBPosition.h"
#include "RCConnection.h"

namespace Velmar {

// Bytes of the disk for temporary files that somebody's line takes until he goes on with what he has begun, commits it, or has all of
// an answer. He may never do so: each line has two thirds of what the others leave. One thread at a time.
class TakenRoom {
public:
  explicit TakenRoom(RCConnection const& line) : mLine(line.GetTakenRoom()) {}
  ~TakenRoom() { *mLine -= mBytes; }
  TakenRoom(TakenRoom const&) = delete;
  TakenRoom& operator=(TakenRoom const&) = delete;
  void Add(std::uint64_t bytes) noexcept {
    mBytes += bytes;
    *mLine += bytes;
  }
  std::uint64_t GetBytes() const noexcept { return mBytes; }

  // When he has more than that, what he has left alone for the longest goes first. False: it was not enough.
  static bool Make(RCConnection& line, HBFile const& file) {
    while (!IsLeft(line, file)) {
      if (!line.FreeIdlestPosition()) return false;
    }
    return true;
  }

private:
  static bool IsLeft(RCConnection const& line, HBFile const& file) {
    constexpr std::uint64_t kLittle = 16 << 20;  // may be kept on a full disk, too
    std::uint64_t const taken = *line.GetTakenRoom();
    if (taken <= kLittle) return true;
    std::uint64_t const free = file.GetFreeSpaceOnVol();
    std::uint64_t const least = DBSession::GetMinDiskSpaceForWrites();
    return free > least && taken - kLittle <= 2 * (free - least);
  }

  std::shared_ptr<std::atomic<std::uint64_t>> const mLine;
  std::uint64_t mBytes = 0;
};

// What he has sent.
struct SentNodes final : HBTempPosition {
  explicit SentNodes(RCConnection const& line) : room(line) {}
  TakenRoom room;
};

}  // namespace Velmar
