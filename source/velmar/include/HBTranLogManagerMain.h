#pragma once

#include <cstdint>

#include "support/Error.h"
#include "support/Path.h"

namespace Velmar {

// The settings of the transaction log, which an engine keeps that is started with transactSupport. They count from the
// next start on.
//
// The file of a killed program needs the log when it is opened next, and so does a copy of it. The folder has to outlive the process,
// also where that runs in a container. Without the log the answer is 802, by 20405, and without the journal beside the file
// ("Shop.jkd12.flush") 805. If they are lost for good, HBFile::kOpenForceClean and DBDamagedFile get what was there a second or so before.
//
// A backup that takes the place of such a file needs neither. What the replaced file would need stays there as "NUMBER.flush", for whoever
// has kept that file, and can be deleted with it.
class VELMAR_EXPORT HBTranLogManagerMain {
public:
  static HBTranLogManagerMain& instance();

  // Without a folder the usual one is taken, "~/.local/share/velmar/Data/Restoration". A log has 2 to 32 files of 1 to 4096 MB
  // each, usually 4 of 2048; 0, and what is refused, leaves the one or the other as it is. Room on the disk is taken only as it
  // is needed.
  void SetPrefLogPath(UniversalPath const& folder);
  UniversalPath const& GetPrefLogPath() const noexcept { return mPrefLogPath; }
  void SetPrefLogSize(int count, std::uint32_t megabytes);
  void GetPrefLogSize(int& count, std::uint32_t& megabytes) const noexcept;  // 0 while nothing was set
  // 0: commits don't wait for the log, which follows some milliseconds later and never for the disk. What it lacks is
  // lost with the process. 1, as usual, and 2 wait.
  void SetPrefSyncWrite(std::uint32_t mode);
  std::uint32_t GetPrefSyncWrite() const noexcept { return mSyncWrite; }

  // The engine's start and end call these, the first one even where no log is kept: files that others have logged are
  // brought forward there, too. After an error of Startup commits are as safe as ever, but each flushes its file.
  static void Install();
  Error Startup();
  void Shutdown();

  bool IsDisabled() const noexcept;  // no log is written
  void Dump() const;                 // to the debug output

private:
  HBTranLogManagerMain() = default;

  UniversalPath mPrefLogPath;
  int mPrefFileCount = 0;
  std::uint32_t mPrefMegabytes = 0;
  std::uint32_t mSyncWrite = 1;
};

}  // namespace Velmar
