#include "vaultine/odbc/ODBCResultWatch.h"

#include <unistd.h>

#include <chrono>
#include <fstream>
#include <locale>
#include <system_error>

#include "support/Machine.h"
#include "support/MemoryReserve.h"
#include "support/SignalBlock.h"
#include "vaultine/odbc/OdbcApi.h"

namespace QNODBC {

namespace {

// In megabytes.
std::uint64_t GetMemoryOfProcess() {
  std::uint64_t address = 0;
  std::uint64_t pages = 0;
  std::ifstream file("/proc/self/statm");
  file.imbue(std::locale::classic());  // the program's may have blanks within numbers
  file >> address >> pages;
  return pages * static_cast<std::uint64_t>(::sysconf(_SC_PAGESIZE)) >> 20;
}

}  // namespace

ODBCResultWatch::ODBCResultWatch(void* statement) : mBegin(GetMemoryOfProcess()) {
  Velmar::SignalBlock const signals;
  try {
    mThread = std::thread([this, statement] { Watch(statement); });
  } catch (std::system_error const&) {
    // There is no thread to be had: End looks once.
  }
}

bool ODBCResultWatch::IsTooLarge() const {
  std::uint64_t const left = sLeftForOthers;
  return GetMemoryOfProcess() >= mBegin + sUsual &&
         Velmar::Machine::GetAvailableMemorySize() <
             (left != 0 ? left : Velmar::Machine::GetPhysicalMemorySize() / 8);
}

void ODBCResultWatch::Watch(void* statement) {
  constexpr std::chrono::milliseconds kPause(20);
  std::unique_lock lock(mMutex);
  while (!mEnd.wait_for(lock, kPause, [this] { return mHasEnded; })) {
    Velmar::MemoryReserve const reserve;  // where others have none, this is needed most
    mWasTooLarge = IsTooLarge();
    if (!mWasTooLarge) continue;
    lock.unlock();
    SQLCancel(statement);
    return;
  }
}

void ODBCResultWatch::Stop() {
  {
    std::lock_guard const lock(mMutex);
    mHasEnded = true;
  }
  mEnd.notify_all();
  if (mThread.joinable()) mThread.join();
}

bool ODBCResultWatch::End() {
  Stop();
  return !mWasTooLarge && !IsTooLarge();
}

}  // namespace QNODBC
