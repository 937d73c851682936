#include "vaultine/files/UnsettledFile.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "support/File.h"

namespace Velmar {

namespace {

// The application's file users may outlive static objects, and a process that ends doesn't wait for those who wait here.
std::mutex sUnsettledMutex;
auto& sSettled = *new std::condition_variable;
auto& sUnsettled = *new std::vector<UnsettledFile const*>;

}  // namespace

UnsettledFile::UnsettledFile(std::uint64_t identifier) : mIdentifier(identifier) {
  std::lock_guard const lock(sUnsettledMutex);
  sUnsettled.push_back(this);
}

UnsettledFile::~UnsettledFile() {
  std::lock_guard const lock(sUnsettledMutex);
  std::erase(sUnsettled, this);
  sSettled.notify_all();
}

template <class Test>
bool UnsettledFile::IsAny(Test const& test) {
  return std::any_of(sUnsettled.begin(), sUnsettled.end(), [&](UnsettledFile const* file) {
    return file->mThread != std::this_thread::get_id() && test(file->mIdentifier);
  });
}

template <class Test>
void UnsettledFile::AwaitThose(Test const& test) {
  std::unique_lock lock(sUnsettledMutex);
  sSettled.wait(lock, [&] { return !IsAny(test); });
}

std::uint64_t UnsettledFile::Find(std::vector<UniversalPath> const& paths) {
  std::lock_guard const lock(sUnsettledMutex);
  if (sUnsettled.empty()) return 0;
  for (UniversalPath const& path : paths) {
    std::uint64_t const identifier = path.IsHosted() ? 0 : File(path).GetFileIdentifier();
    if (identifier != 0 && IsAny([&](std::uint64_t closing) { return closing == identifier; }))
      return identifier;
  }
  return 0;
}

void UnsettledFile::Await(std::uint64_t identifier) {
  AwaitThose([&](std::uint64_t closing) { return closing == identifier; });
}

void UnsettledFile::AwaitAll() {
  AwaitThose([](std::uint64_t) { return true; });
}

}  // namespace Velmar
