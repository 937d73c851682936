#pragma once

#include <atomic>
#include <cstdint>
#include <fstream>

#include "support/Export.h"
#include "support/Path.h"
#include "support/Unistring.h"

namespace Velmar {

// A text file in UTF-8 that gains a line for each event. One thread writes at a time; any may change the
// options.
class VELMAR_EXPORT Logger {
public:
  static constexpr std::uint32_t kFlushEachLine = 0x001;  // the higher bits are for subclasses

  Logger(UniversalPath const& path, bool append);  // what the file held is lost unless it appends
  virtual ~Logger();
  virtual void Log(unistring const& text) { LogString(text, 0); }
  virtual void LogString(unistring const& text, int code);  // subclasses may write the code
  Logger(Logger const&) = delete;
  Logger& operator=(Logger const&) = delete;

  std::uint32_t GetOptions() const noexcept { return mOptions.load(std::memory_order_relaxed); }
  void SetOptions(std::uint32_t options) noexcept { mOptions.store(options, std::memory_order_relaxed); }
  bool HasOption(std::uint32_t option) const noexcept { return (GetOptions() & option) != 0; }

  bool
  Flush();  // false when lines since the last call were lost, as on a full disk; later ones are tried again

protected:
  UniversalPath const& GetPath() const noexcept { return mPath; }
  void Write(unistring const& text);
  void WriteLineEnding();  // flushes too, when the option asks for it

private:
  void Check();

  UniversalPath const mPath;
  std::ofstream mStream;
  std::atomic<std::uint32_t> mOptions{0};
  bool mLost = false;
};

}  // namespace Velmar
