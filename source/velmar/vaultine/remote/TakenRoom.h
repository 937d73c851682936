#pragma once

#include "DBSession.h"
#include "HBFile.h"
#include "HBPosition.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"

namespace Velmar {

// Bytes of the disk for temporary files that somebody's line takes until he goes on with what he has begun, commits it, or has all of
// an answer. He may never do so: each address has two thirds of what the others leave, by however many lines. One thread at a time.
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
  static std::uint64_t CountTaken(RCConnection const& line) {
    unistring const address = line.GetRemoteAddress().GetAddressNoBrackets();
    std::uint64_t taken = *line.GetTakenRoom();
    for (RCConnectionPtr const& other : RCNetworkStack::Get().GetConnectionList().GetAllInUse()) {
      bool const isHis = other.get() != &line && !other->GotFromBindCall() &&
                         other->GetRemoteAddress().GetAddressNoBrackets() == address;
      if (isHis) taken += *other->GetTakenRoom();
    }
    return taken;
  }
  static bool IsLeft(RCConnection const& line, HBFile const& file) {
    // May be kept on a full disk, too, and by whoever shares the address of somebody who has more.
    constexpr std::uint64_t kLittle = 16 << 20;
    if (*line.GetTakenRoom() <= kLittle) return true;
    std::uint64_t const taken = CountTaken(line);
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
