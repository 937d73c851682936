#pragma once

#include <cstdint>

#include "support/Export.h"

namespace Velmar {

// Seconds since 1970. The wall clock is read once, and what has passed since is added, also while the machine
// slept: so no deadline jumps when somebody sets the clock.
VELMAR_EXPORT std::int64_t CurrentTime() noexcept;

// The same in milliseconds since some moment.
VELMAR_EXPORT std::int64_t MillisecondsAwakeOrAsleep() noexcept;

// Steady milliseconds in 32 bits, for spans of up to 49 days; the differences are right across the wrap. 0
// means never, and is never the current tick.
class VELMAR_EXPORT Tick {
public:
  constexpr Tick() noexcept = default;
  explicit constexpr Tick(std::uint32_t value) noexcept : mValue(value) {}
  static Tick CurrentTick() noexcept;
  static std::uint32_t CurrentmSec() noexcept { return CurrentTick().mValue; }
  static std::uint32_t CurrentSec() noexcept;

  std::uint32_t GetValue() const noexcept { return mValue; }
  bool IsNever() const noexcept { return mValue == 0; }
  constexpr std::uint32_t DiffmSecs(Tick earlier) const noexcept { return mValue - earlier.mValue; }
  constexpr std::uint32_t DiffSecs(Tick earlier) const noexcept { return DiffmSecs(earlier) / 1000; }
  // Since this tick.
  std::uint32_t DiffCurrentmSecs() const noexcept { return CurrentTick().DiffmSecs(*this); }
  std::uint32_t DiffCurrentSecs() const noexcept { return DiffCurrentmSecs() / 1000; }
  friend bool operator==(Tick, Tick) = default;

private:
  std::uint32_t mValue = 0;
};

// The same in microseconds and 64 bits.
class VELMAR_EXPORT MicroTick {
public:
  constexpr MicroTick() noexcept = default;
  static MicroTick CurrentTick() noexcept;
  std::uint64_t GetValue() const noexcept { return mValue; }
  std::uint64_t DiffMicroSecs(MicroTick earlier) const noexcept { return mValue - earlier.mValue; }
  std::uint64_t DiffCurrentMicroSecs() const noexcept { return CurrentTick().DiffMicroSecs(*this); }

private:
  explicit constexpr MicroTick(std::uint64_t value) noexcept : mValue(value) {}
  std::uint64_t mValue = 0;
};

}  // namespace Velmar
