#include "vaultine/storage/HBJointChange.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <utility>

#include "support/ForkLock.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

struct Group {
  enum State { kWaits, kIsFlushed, kIsOfParent };
  std::vector<HBFile*> files;
  State state = kWaits;
  std::chrono::steady_clock::time_point firstAttempt{};

  bool Has(HBFile const* file) const { return std::find(files.begin(), files.end(), file) != files.end(); }
};

std::mutex sMutex;
ForkLock const sMutexAtFork{sMutex};
// Of those that no flush has yet, a file is in one at most. Threads that commit at an exit still need it.
std::vector<Group>& sGroups = *new std::vector<Group>;
std::atomic<bool> sHasAny{false};

void Remove(HBFile const* file, Group::State state) {
  for (Group& group : sGroups) {
    if (group.state == state) std::erase(group.files, file);
  }
  std::erase_if(sGroups, [](Group const& group) { return group.files.size() < 2; });
  sHasAny = !sGroups.empty();
}

}  // namespace

HBJointChange::HBJointChange(std::vector<HBFile*> const& files) : mFiles(files) {
  for (HBFile* const file : mFiles) file->MakeRoomInCache();
  HJointFiles::Grab(mFiles);
  for (HBFile* const file : mFiles) mChanges.emplace_back(file);
  for (HBFile* const file : mFiles) file->WriterRelease();
  // One that somebody has closed meanwhile gets nothing of this, and has lost nothing either.
  std::erase_if(mFiles, [](HBFile const* file) { return !file->IsOpen(); });
}

HBJointChange::~HBJointChange() {
  if (mFiles.size() > 1) HJointFiles::Add(mFiles);
}

void HJointFiles::Grab(std::vector<HBFile*> files) {
  bool const areApart = HBEngine::sEngine->LocksFilesApart();
  for (std::size_t held = 0; held < files.size();) {
    if (held == 0 || !areApart) {
      files[held++]->WriterGrab();
    } else if (files[held]->TryWriterGrab()) {
      ++held;
    } else {
      for (std::size_t i = 0; i < held; ++i) files[i]->WriterRelease();
      std::swap(files.front(), files[held]);
      held = 0;
    }
  }
}

void HJointFiles::Add(std::vector<HBFile*> files) {
  std::lock_guard const lock(sMutex);
  std::erase_if(sGroups, [&](Group const& group) {
    if (group.state != Group::kWaits ||
        std::none_of(files.begin(), files.end(), [&](auto* file) { return group.Has(file); }))
      return false;
    for (HBFile* const file : group.files) {
      if (std::find(files.begin(), files.end(), file) == files.end()) files.push_back(file);
    }
    return true;
  });
  sGroups.push_back({std::move(files)});
  sHasAny = true;
}

bool HJointFiles::Has(HBFile const& file) {
  if (!sHasAny) return false;
  std::lock_guard const lock(sMutex);
  return std::any_of(sGroups.begin(), sGroups.end(), [&](Group const& group) {
    return group.state != Group::kIsOfParent && group.Has(&file);
  });
}

void HJointFiles::NoteFork() noexcept {
  for (Group& group : sGroups) group.state = Group::kIsOfParent;
}

bool HJointFiles::HadAtFork(HBFile const& file) {
  std::lock_guard const lock(sMutex);
  return std::any_of(sGroups.begin(), sGroups.end(), [&](Group const& group) {
    return group.state == Group::kIsOfParent && group.Has(&file);
  });
}

void HJointFiles::AddOthersAtFork(std::vector<HBFile*>& files) {
  std::lock_guard const lock(sMutex);
  for (Group const& group : sGroups) {
    if (group.state != Group::kIsOfParent || !group.Has(files.front())) continue;
    for (HBFile* const file : group.files) {
      bool const isNew = std::find(files.begin(), files.end(), file) == files.end();
      if (isNew && file->IsOpen() && !file->IsOwn()) files.push_back(file);
    }
  }
}

void HJointFiles::ForEachOther(HBFile const& file, std::function<void(HBFile&)> const& use) {
  if (!sHasAny) return;
  std::lock_guard const lock(sMutex);
  for (Group const& group : sGroups) {
    if (group.state != Group::kWaits || !group.Has(&file)) continue;
    for (HBFile* const other : group.files) {
      if (other != &file) use(*other);
    }
  }
}

bool HJointFiles::MayWait(HBFile const& file) {
  constexpr std::chrono::seconds kLongest(3);
  std::lock_guard const lock(sMutex);
  for (Group& group : sGroups) {
    if (group.state != Group::kWaits || !group.Has(&file)) continue;
    auto const now = std::chrono::steady_clock::now();
    if (group.firstAttempt == std::chrono::steady_clock::time_point{}) group.firstAttempt = now;
    return now - group.firstAttempt < kLongest;
  }
  return true;
}

void HJointFiles::BeginFlush(std::vector<HBFile*> const& files) {
  if (!sHasAny) return;
  std::lock_guard const lock(sMutex);
  for (HBFile const* const file : files) Remove(file, Group::kWaits);
  if (files.size() < 2) return;
  sGroups.push_back({files, Group::kIsFlushed});
  sHasAny = true;
}

void HJointFiles::EndFlush(std::vector<HBFile*> const& files) {
  if (files.size() < 2) return;
  std::lock_guard const lock(sMutex);
  for (HBFile const* const file : files) Remove(file, Group::kIsFlushed);
}

void HJointFiles::Forget(HBFile const& file) {
  if (!sHasAny) return;
  std::lock_guard const lock(sMutex);
  for (Group::State const state : {Group::kWaits, Group::kIsFlushed, Group::kIsOfParent})
    Remove(&file, state);
}

}  // namespace Velmar
