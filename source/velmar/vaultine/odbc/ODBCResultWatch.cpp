#include "vaultine/odbc/ODBCResultWatch.h"

#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <fstream>
#include <future>
#include <locale>
#include <system_error>
#include <thread>

#include "support/Machine.h"
#include "support/MemoryReserve.h"
#include "support/SignalBlock.h"
#include "vaultine/odbc/OdbcApi.h"

namespace QNODBC {

using namespace Velmar;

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

// Those on which drivers work. To begin one takes longer than most statements, and so each waits a while for the next.
class DriverThreads {
public:
  using Task = std::packaged_task<DBError()>;

  static DriverThreads& Get() {
    static auto* threads = new DriverThreads;  // some may still work when the process ends
    // A new process has none of them, and one of them may have had the mutex.
    [[maybe_unused]] static int const hearsOfForks =
        ::pthread_atfork(nullptr, nullptr, [] { threads = new DriverThreads; });
    return *threads;
  }
  void Run(Task task) {
    std::unique_lock lock(mMutex);
    if (mWaiting.size() >= mIdle) {
      try {
        SignalBlock const signals;
        std::thread([this] { Work(); }).detach();
      } catch (std::system_error const&) {  // there is none to be had
        lock.unlock();
        return task();
      }
    }
    mWaiting.push_back(std::move(task));
    lock.unlock();
    mChanged.notify_one();
  }

private:
  void Work() {
    constexpr std::chrono::seconds kPatience(1);
    std::unique_lock lock(mMutex);
    for (;;) {
      ++mIdle;
      bool const hasWork = mChanged.wait_for(lock, kPatience, [this] { return !mWaiting.empty(); });
      --mIdle;
      if (!hasWork) return;
      Task task = std::move(mWaiting.front());
      mWaiting.pop_front();
      lock.unlock();
      task();
      lock.lock();
    }
  }

  std::mutex mMutex;
  std::condition_variable mChanged;
  std::deque<Task> mWaiting;
  std::size_t mIdle = 0;
};

}  // namespace

DBError ODBCResultWatch::Await(std::function<DBError()> work, std::function<bool()> const& isWanted) {
  constexpr std::chrono::milliseconds kPause(20);
  auto const watch = std::make_shared<ODBCResultWatch>();
  DriverThreads::Task task([watch, work = std::move(work)]() mutable {
    // Where no thread is to be had, this one may have another work to go on with.
    ODBCResultWatch* const outer = std::exchange(sOwn, watch.get());
    // What it holds goes before anybody hears that it is done: some drivers run no other statement before that.
    DBError const error = std::exchange(work, nullptr)();
    sOwn = outer;
    return error;
  });
  std::future<DBError> answer = task.get_future();
  DriverThreads::Get().Run(std::move(task));
  while (answer.wait_for(kPause) != std::future_status::ready) {
    if (!isWanted()) return kErrorConnectionLost;
    watch->Look();
  }
  return answer.get();
}

bool ODBCResultWatch::IsTooLarge() const {
  std::uint64_t const left = sLeftForOthers;
  return GetMemoryOfProcess() >= mBegin + sUsual &&
         Machine::GetAvailableMemorySize() < (left != 0 ? left : Machine::GetPhysicalMemorySize() / 8);
}

void ODBCResultWatch::Begin(void* statement) {
  std::lock_guard const lock(sOwn->mMutex);
  sOwn->mStatement = statement;
  sOwn->mBegin = GetMemoryOfProcess();
  sOwn->mWasTooLarge = false;
}

void ODBCResultWatch::Look() {
  MemoryReserve const reserve;         // where others have none, this is needed most
  std::lock_guard const lock(mMutex);  // the statement stays meanwhile
  if (!mStatement || mWasTooLarge || !IsTooLarge()) return;
  mWasTooLarge = true;
  SQLCancel(mStatement);
}

bool ODBCResultWatch::End() {
  std::lock_guard const lock(sOwn->mMutex);
  sOwn->mStatement = nullptr;
  return !sOwn->mWasTooLarge && !sOwn->IsTooLarge();
}

}  // namespace QNODBC
