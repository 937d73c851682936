#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "DBError.h"

namespace QNODBC {

// Those on which drivers work. To begin one takes longer than most statements, and so each waits a while for the next.
class ODBCDriverThreads;
std::shared_ptr<ODBCDriverThreads> MakeDriverThread();  // one that does all by itself, until nobody has it

// What a driver does, on a thread of its own: it waits for a server that stands still as long as it likes. And it keeps a whole result in
// memory. That of a guest may be longer than the memory of any host: it is stopped when little is left for others.
class ODBCResultWatch {
public:
  // `work` has all that it needs: when nobody wants it any more it goes on alone, and this is 1413.
  static Velmar::DBError Await(std::function<Velmar::DBError()> work, std::function<bool()> const& isWanted,
                               ODBCDriverThreads* threads = nullptr);

  // Within the work, around a call of the driver that may get a result. False: it was too large.
  static void Begin(void* statement);
  static bool End();

  // In megabytes: what any result may take, and what larger ones must leave; 0: an eighth of the memory.
  static inline std::atomic<std::uint64_t> sUsual{256};
  static inline std::atomic<std::uint64_t> sLeftForOthers{0};

private:
  void Look();
  bool IsTooLarge() const;

  std::mutex mMutex;
  void* mStatement = nullptr;  // that runs
  std::uint64_t mBegin = 0;    // what the process had then
  bool mWasTooLarge = false;
  static inline thread_local ODBCResultWatch* sOwn = nullptr;
};

}  // namespace QNODBC
