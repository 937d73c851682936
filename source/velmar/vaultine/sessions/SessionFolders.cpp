/*
 * Marks the folder of a session as used with a lock on an open descriptor, and deletes folders
 * that nobody has locked. Closing the descriptor ends the lock, so sHeld keeps it until LetGo.
 */
#include "vaultine/sessions/SessionFolders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <mutex>

#include "support/File.h"

namespace Velmar {

namespace {

std::mutex sMutex;
auto& sHeld = *new std::map<std::uint32_t, int>;  // descriptors, by the numbers of this process's sessions

int Open(Directory const& folder) {
  // Without O_CLOEXEC, a program started from here would inherit the descriptor and keep the lock.
  return KeepOffStreams(::open(folder.GetPath().StdioPath().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}
bool Lock(int descriptor) { return ::flock(descriptor, LOCK_EX | LOCK_NB) == 0; }

}  // namespace

// Whoever has no descriptor left, or a file system without locks, goes on without.
bool SessionFolders::Hold(std::uint32_t session, Directory const& folder) {
  // An older descriptor for the same folder would make flock refuse the new one, even within one
  // process.
  LetGo(session);
  int const descriptor = Open(folder);
  bool const isTaken = descriptor >= 0 && !Lock(descriptor) && errno == EWOULDBLOCK;
  if (descriptor >= 0) {
    std::lock_guard const lock(sMutex);
    sHeld[session] = descriptor;
  }
  // Somebody may have deleted the folder before the lock was there.
  if (!isTaken && folder.Exists()) return true;
  LetGo(session);
  return false;
}

void SessionFolders::LetGo(std::uint32_t session) {
  std::lock_guard const lock(sMutex);
  auto const held = sHeld.find(session);
  if (held == sHeld.end()) return;
  ::close(held->second);
  sHeld.erase(held);
}

void SessionFolders::DeleteIfLeft(Directory& folder) {
  int const descriptor = Open(folder);
  if (descriptor < 0) return;
  if (Lock(descriptor)) static_cast<void>(folder.DeleteAll());
  ::close(descriptor);
}

}  // namespace Velmar
