#include "support/Debug.h"

#include <execinfo.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <mutex>

#include "support/Application.h"
#include "support/Thread.h"

namespace Velmar {

constinit Debug gDebugger;  // others' constructors may print

namespace {

// The names of flags are written once and never taken back, only switched, so that readers need no lock.
struct Flag {
  std::atomic<char const*> name{nullptr};
  std::atomic<bool> on{false};
};
std::array<Flag, 64> sFlags;
std::mutex sFlagsMutex;

std::mutex sOutputMutex;
Debug::Output& GetOutput() {
  static auto* const output = new Debug::Output;  // lines are written until the very end
  return *output;
}

Flag* FindFlag(std::string_view name) noexcept {
  for (Flag& flag : sFlags) {
    char const* const known = flag.name.load(std::memory_order_acquire);
    if (!known) return nullptr;
    if (known == name) return &flag;
  }
  return nullptr;
}

[[maybe_unused]] bool const sRead = [] {
  if (char const* const settings = std::getenv("VELMAR_DEBUG")) gDebugger.SetFrom(settings);
  return true;
}();

}  // namespace

void Debug::SetBit(int bit, bool on) noexcept {
  if (bit < 0 || bit >= kLevels) return;
  std::uint64_t const mask = std::uint64_t{1} << (bit % 64);
  on ? mBits[bit / 64].fetch_or(mask) : mBits[bit / 64].fetch_and(~mask);
}

bool Debug::HasExtraFlag(std::string_view name) const noexcept {
  Flag const* const flag = FindFlag(name);
  return flag && flag->on.load(std::memory_order_relaxed);
}

void Debug::SetExtraFlag(std::string_view name) {
  std::lock_guard lock(sFlagsMutex);
  Flag* flag = FindFlag(name);
  for (std::size_t i = 0; !flag && i < sFlags.size(); ++i) {
    if (sFlags[i].name.load()) continue;
    flag = &sFlags[i];
    flag->name.store(::strndup(name.data(), name.size()), std::memory_order_release);
  }
  if (flag) flag->on = true;
}

void Debug::RemoveExtraFlag(std::string_view name) {
  if (Flag* const flag = FindFlag(name)) flag->on = false;
}

void Debug::SetFrom(std::string_view settings) {
  while (!settings.empty()) {
    std::string_view const word = settings.substr(0, settings.find(','));
    settings.remove_prefix(std::min(settings.size(), word.size() + 1));
    int level = 0;
    auto const [end, error] = std::from_chars(word.data(), word.data() + word.size(), level);
    if (error == std::errc() && end == word.data() + word.size()) {
      SetBit(level, true);
    } else if (!word.empty()) {
      SetExtraFlag(word);
    }
  }
}

void Debug::SetOutput(Output output) {
  std::lock_guard lock(sOutputMutex);
  GetOutput() = std::move(output);
}

// Lines end in destructors, from which nothing may be thrown. What the output causes to be printed itself goes to the error stream.
void Debug::Write(std::string_view line) {
  constinit static thread_local bool sIsWithinOutput = false;
  if (!sIsWithinOutput) {
    std::lock_guard lock(sOutputMutex);
    if (Output const& output = GetOutput()) {
      sIsWithinOutput = true;
      TellApplication([&] { output(line); });
      sIsWithinOutput = false;
      return;
    }
  }
  std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
}

std::string Debug::MessagePrefix() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  std::tm local;
  localtime_r(&now.tv_sec, &local);
  char text[64];
  std::size_t const length = std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &local);
  std::snprintf(text + length, sizeof text - length, ".%03ld ", now.tv_nsec / 1000000);
  return text + Thread::CurrentThread()->GetName().ToUTF8() + ' ';
}

DebugStreamMsg& DebugStreamMsg::Hex(std::uint64_t value) {
  char text[20];
  std::snprintf(text, sizeof text, "0x%llX", static_cast<unsigned long long>(value));
  return *this << text;
}

void QNDebugStr(std::string_view text, char const* file, int line) {
  DebugStreamMsg() << "ASSERTION " << text << " at " << file << ":" << line;
}

std::vector<std::string> StackCrawl::GetStrackCrawlStrings(int skip) {
  void* frames[64];
  int const count = backtrace(frames, 64);
  std::unique_ptr<char*, decltype(&std::free)> const names(backtrace_symbols(frames, count), &std::free);
  std::vector<std::string> lines;
  for (int i = skip; names && i < count; ++i) lines.emplace_back(names.get()[i]);
  return lines;
}

}  // namespace Velmar
