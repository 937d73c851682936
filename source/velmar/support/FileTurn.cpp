/*
 * Creates the file unless it exists and opens it exclusively, trying again while the error is
 * kErrorPermission and the file isn't read-only.
 */
#include "support/FileTurn.h"

#include "support/FileOwner.h"
#include "support/Thread.h"

namespace Velmar {

Error OpenInTurn(File& file, File::Permission permission) {
  constexpr int kMostWait = 10000;  // milliseconds
  constexpr int kPause = 5;
  Error error = file.Open(permission);
  // Counts just the pauses, so there are at most 2000 further tries.
  for (int waited = 0; waited < kMostWait && error == kErrorPermission && !file.IsReadOnly();
       waited += kPause) {
    Thread::Sleep(kPause);
    error = file.Open(permission);
  }
  return error;
}

FileTurn::FileTurn(UniversalPath const& path) : mFile(path), mError(mFile.Create()) {
  if (mError == 0) GiveToOwner(path, path);
  if (mError == 0 || mError == kErrorExistsAlready) mError = OpenInTurn(mFile, File::kPermissionExclusive);
}

}  // namespace Velmar
