#include "vaultine/files/ClosingFile.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "DBFile.h"
#include "support/File.h"

namespace Velmar {

namespace {

// The application's file users may outlive static objects, and a process that ends doesn't wait for those who wait here.
std::mutex sMutex;
auto& sClosed = *new std::condition_variable;
auto& sFiles = *new std::vector<ClosingFile const*>;

}  // namespace

ClosingFile::ClosingFile(DBFile const& file) : mIdentifier(file.GetOpenedIdentifier()) {
  std::lock_guard const lock(sMutex);
  sFiles.push_back(this);
}

ClosingFile::~ClosingFile() {
  std::lock_guard const lock(sMutex);
  std::erase(sFiles, this);
  sClosed.notify_all();
}

template <class Test>
bool ClosingFile::IsAny(Test const& test) {
  return std::any_of(sFiles.begin(), sFiles.end(), [&](ClosingFile const* file) {
    return file->mThread != std::this_thread::get_id() && test(file->mIdentifier);
  });
}

template <class Test>
void ClosingFile::AwaitThose(Test const& test) {
  std::unique_lock lock(sMutex);
  sClosed.wait(lock, [&] { return !IsAny(test); });
}

std::uint64_t ClosingFile::Find(std::vector<UniversalPath> const& paths) {
  std::lock_guard const lock(sMutex);
  if (sFiles.empty()) return 0;
  for (UniversalPath const& path : paths) {
    std::uint64_t const identifier = path.IsHosted() ? 0 : File(path).GetFileIdentifier();
    if (identifier != 0 && IsAny([&](std::uint64_t closing) { return closing == identifier; }))
      return identifier;
  }
  return 0;
}

void ClosingFile::Await(std::uint64_t identifier) {
  AwaitThose([&](std::uint64_t closing) { return closing == identifier; });
}

void ClosingFile::AwaitAll() {
  AwaitThose([](std::uint64_t) { return true; });
}

}  // namespace Velmar
