#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

#include "DBFile.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "support/MemoryReserve.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {

// While a thread keeps changes off a file. The application hears there how far that is, and may want to change something.
class KeepsChangesOff {
public:
  explicit KeepsChangesOff(DBFile const* file) noexcept : mOuter(std::exchange(sFile, file)) {}
  ~KeepsChangesOff() { sFile = mOuter; }
  KeepsChangesOff(KeepsChangesOff const&) = delete;
  KeepsChangesOff& operator=(KeepsChangesOff const&) = delete;
  static bool IsFrom(DBFile const* file) noexcept { return file && file == sFile; }

private:
  static inline thread_local DBFile const* sFile = nullptr;
  DBFile const* const mOuter;
};

// The reverse: while a thread keeps others from copying or pausing a file. Whoever wants to do that there, be it for another session, would
// wait for himself.
class KeepsCopiesOff {
public:
  explicit KeepsCopiesOff(DBFile const* file) noexcept : mFile(file), mOuter(std::exchange(sInner, this)) {}
  virtual ~KeepsCopiesOff() { sInner = mOuter; }
  KeepsCopiesOff(KeepsCopiesOff const&) = delete;
  KeepsCopiesOff& operator=(KeepsCopiesOff const&) = delete;
  static bool IsFrom(DBFile const* file) noexcept {
    KeepsCopiesOff const* one = sInner;
    while (one && !one->AreOf(file)) one = one->mOuter;
    return one != nullptr;
  }

protected:
  virtual bool AreOf(DBFile const* file) const noexcept { return mFile == file; }

private:
  static inline thread_local KeepsCopiesOff const* sInner = nullptr;
  DBFile const* const mFile;
  KeepsCopiesOff const* const mOuter;
};

// The threads that have paused files. They may work for other sessions until the pause is over, and mostly end it themselves.
class PausingThreads {
public:
  static void Note(DBFile const& file) {
    MemoryReserve const reserve;  // it is paused already
    std::lock_guard const lock(sMutex);
    sThreads[file.GetSerialNumber()] = std::this_thread::get_id();
  }
  static void Forget(DBFile const& file) {
    std::lock_guard const lock(sMutex);
    sThreads.erase(file.GetSerialNumber());
  }
  // Of a hosted file, as its host tells it: there it is a thread of his.
  static void NoteAtHost(DBFile const& file, bool isPaused) {
    if (!isPaused) return Forget(file);
    std::lock_guard const lock(sMutex);
    sThreads[file.GetSerialNumber()] = {};
  }
  static bool HaveAny(DBFile const& file) {
    std::lock_guard const lock(sMutex);
    return sThreads.contains(file.GetSerialNumber());
  }
  static bool HasThisOne(DBFile const& file) {
    std::lock_guard const lock(sMutex);
    auto const found = sThreads.find(file.GetSerialNumber());
    return found != sThreads.end() && found->second == std::this_thread::get_id();
  }

private:
  static inline std::mutex sMutex;
  static inline auto& sThreads = *new std::map<std::int32_t, std::thread::id>;  // by the number of the file
};

// The time-out of locks for changes. Who copies a file, or has paused it, keeps them off for as long as that takes. Only a
// session that does so itself would wait for ever, and so would others on its thread.
inline std::uint32_t GetPatience(DBFileUser const& fileUser) {
  DBFile const* const file = fileUser.GetMainFile();
  bool const isOwn = KeepsChangesOff::IsFrom(file) ||
                     (file && file->IsFilePaused() &&
                      (PausingThreads::HasThisOne(*file) ||
                       DBLockMgr::Get().FindLock(DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, KNull),
                                                 kDBLockAny) >= kDBLockR));
  return isOwn ? 0 : kNoTimeLimit;
}

}  // namespace Velmar
