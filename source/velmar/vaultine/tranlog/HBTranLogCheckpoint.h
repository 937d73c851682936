#pragma once

#include <memory>

namespace Velmar {

class HBTranLogManagerMain;

// Keeps the log short: its thread flushes the files that still need old parts of it, so that no commit has to wait for
// that.
class HBTranLogCheckpoint {
public:
  explicit HBTranLogCheckpoint(HBTranLogManagerMain& log);
  ~HBTranLogCheckpoint();  // ends the thread
  HBTranLogCheckpoint(HBTranLogCheckpoint const&) = delete;
  HBTranLogCheckpoint& operator=(HBTranLogCheckpoint const&) = delete;

  void Wakeup();

private:
  class TLCheckpointThread;
  std::unique_ptr<TLCheckpointThread> const mThread;
};

}  // namespace Velmar
