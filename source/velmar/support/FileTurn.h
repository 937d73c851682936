#pragma once

#include "support/File.h"

namespace Velmar {

// As File::Open, but while another process has the file open otherwise, this waits for its turn; for ten seconds at most.
Error OpenInTurn(File& file, File::Permission permission);

// Processes do one after the other what lies in the scope of one with the same file. That file stays: others may have it open and
// believe in their lock.
class FileTurn {
public:
  explicit FileTurn(UniversalPath const& path);
  Error const& GetError() const noexcept { return mError; }  // others than 0: nobody is kept out

private:
  File mFile;
  Error mError;
};

}  // namespace Velmar
