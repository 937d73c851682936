#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

namespace QNODBC {

// While a driver runs a statement for a guest. Drivers keep a whole result in memory, and his may be longer than that of any host: it is
// stopped when little is left for others.
class ODBCResultWatch {
public:
  explicit ODBCResultWatch(void* statement);
  ~ODBCResultWatch() { Stop(); }
  ODBCResultWatch(ODBCResultWatch const&) = delete;
  ODBCResultWatch& operator=(ODBCResultWatch const&) = delete;

  bool End();  // when the driver is back; false: the result was too large

  // In megabytes: what any result may take, and what larger ones must leave; 0: an eighth of the memory.
  static inline std::atomic<std::uint64_t> sUsual{256};
  static inline std::atomic<std::uint64_t> sLeftForOthers{0};

private:
  void Watch(void* statement);
  void Stop();
  bool IsTooLarge() const;

  std::uint64_t const mBegin;  // what the process had
  std::mutex mMutex;
  std::condition_variable mEnd;
  bool mHasEnded = false;
  bool mWasTooLarge = false;
  std::thread mThread;
};

}  // namespace QNODBC
