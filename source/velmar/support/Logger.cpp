#include "support/Logger.h"

#include <utility>

namespace Velmar {

Logger::Logger(UniversalPath const& path, bool append)
    : mPath(path), mStream(path.StdioPath(), std::ios::binary | (append ? std::ios::app : std::ios::trunc)) {}

Logger::~Logger() = default;

void Logger::LogString(unistring const& text, int) {
  Write(text);
  WriteLineEnding();
}

void Logger::Write(unistring const& text) {
  mStream << text.ToUTF8();
  Check();
}

void Logger::WriteLineEnding() {
  mStream << '\n';
  if (HasOption(kFlushEachLine)) mStream.flush();
  Check();
}

bool Logger::Flush() {
  mStream.flush();
  Check();
  return !std::exchange(mLost, false);
}

// A stream that has failed once takes nothing more until it is told to.
void Logger::Check() {
  if (mStream.good()) return;
  mLost = true;
  mStream.clear();
}

}  // namespace Velmar
