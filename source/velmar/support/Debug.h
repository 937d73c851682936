#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "support/Export.h"
#include "support/Unistring.h"

namespace Velmar {

// What is printed for diagnosis: numbered levels from 0 to 127 and named flags, both off until VELMAR_DEBUG
// ("2,10,tlsync") or a call turns them on. Asking costs one load, since busy code asks all the time.
class VELMAR_EXPORT Debug {
public:
  static constexpr int kLevels = 128;
  using Output = std::function<void(std::string_view line)>;

  bool IsPrintable(int level) const noexcept { return HasBit(level); }
  bool HasBit(int bit) const noexcept {
    return mBits[bit / 64].load(std::memory_order_relaxed) >> (bit % 64) & 1;
  }
  void SetBit(int bit, bool on) noexcept;

  // Hot callers keep the answer.
  bool HasExtraFlag(std::string_view name) const noexcept;
  void SetExtraFlag(std::string_view name);
  void RemoveExtraFlag(std::string_view name);
  void SetFrom(std::string_view settings);  // as in VELMAR_DEBUG

  // Where lines go: the error stream when nothing is set.
  void SetOutput(Output output);
  void Write(std::string_view line);

  static std::string MessagePrefix();  // the time and the thread's name

private:
  std::atomic<std::uint64_t> mBits[kLevels / 64]{};
};

VELMAR_EXPORT extern Debug gDebugger;

// Builds one line and writes it whole when it goes. Never put a secret into one.
class VELMAR_EXPORT DebugStreamMsg {
public:
  DebugStreamMsg() : mLine(Debug::MessagePrefix()) {}
  ~DebugStreamMsg() { gDebugger.Write(mLine); }
  DebugStreamMsg(DebugStreamMsg const&) = delete;
  DebugStreamMsg& operator=(DebugStreamMsg const&) = delete;

  DebugStreamMsg& operator<<(std::string_view text) {
    mLine += text;
    return *this;
  }
  DebugStreamMsg& operator<<(char const* text) { return *this << std::string_view(text); }
  DebugStreamMsg& operator<<(unistring const& text) { return *this << std::string_view(text.ToUTF8()); }
  DebugStreamMsg& operator<<(bool value) { return *this << (value ? "true" : "false"); }
  template <class Number>
  requires std::is_arithmetic_v<Number> || std::is_enum_v<Number> DebugStreamMsg& operator<<(Number value) {
    if constexpr (std::is_enum_v<Number>) {
      mLine += std::to_string(static_cast<std::int64_t>(value));
    } else {
      mLine += std::to_string(value);
    }
    return *this;
  }
  DebugStreamMsg& operator<<(void const* pointer) { return Hex(reinterpret_cast<std::uintptr_t>(pointer)); }
  DebugStreamMsg& Hex(std::uint64_t value);

private:
  std::string mLine;
};

// Turns a printed line into nothing, so that both sides of the question below have one type.
struct DebugVoidify {
  void operator&(DebugStreamMsg const&) const noexcept {}
};

// DebugPrint(2) << "..." : nothing behind it is evaluated while the level is off.
#define DebugPrint(level) \
  !::Velmar::gDebugger.IsPrintable(level) ? (void)0 : ::Velmar::DebugVoidify() & ::Velmar::DebugStreamMsg()

// A failed assertion that the program survives.
VELMAR_EXPORT void QNDebugStr(std::string_view text, char const* file = __builtin_FILE(),
                              int line = __builtin_LINE());

struct VELMAR_EXPORT StackCrawl {
  // The calling thread's stack, a line a frame, without the first few: the very first is this function's own.
  static std::vector<std::string> GetStrackCrawlStrings(int skip);
};

}  // namespace Velmar
