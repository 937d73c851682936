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

}  // namespace

class ODBCDriverThreads : public std::enable_shared_from_this<ODBCDriverThreads> {
public:
  using Task = std::packaged_task<DBError()>;

  explicit ODBCDriverThreads(bool isOne) : mIsOne(isOne) {}
  static ODBCDriverThreads& Get() {
    static auto* threads = new ODBCDriverThreads(false);  // some may still work when the process ends
    // A new process has none of them, and one of them may have had the mutex.
    [[maybe_unused]] static int const hearsOfForks =
        ::pthread_atfork(nullptr, nullptr, [] { threads = new ODBCDriverThreads(false); });
    return *threads;
  }
  void Run(Task task) {
    std::unique_lock lock(mMutex);
    if (mWaiting.size() >= mIdle && !(mIsOne && mHasThread)) {
      try {
        SignalBlock const signals;
        std::thread([this, own = weak_from_this().lock()] { Work(); }).detach();
        mHasThread = true;
      } catch (std::system_error const&) {  // there is none to be had
        lock.unlock();
        return task();
      }
    }
    mWaiting.push_back(std::move(task));
    lock.unlock();
    mChanged.notify_one();
  }
  void End() {
    std::lock_guard const lock(mMutex);
    mIsOver = true;
    mChanged.notify_all();
  }

private:
  void Work() {
    constexpr std::chrono::seconds kPatience(1);
    std::unique_lock lock(mMutex);
    for (;;) {
      ++mIdle;
      while (mWaiting.empty() && !mIsOver) {
        if (mChanged.wait_for(lock, kPatience) == std::cv_status::timeout && !mIsOne) break;
      }
      --mIdle;
      if (mWaiting.empty()) return;
      Task task = std::move(mWaiting.front());
      mWaiting.pop_front();
      lock.unlock();
      task();
      lock.lock();
    }
  }

  bool const mIsOne;
  std::mutex mMutex;
  std::condition_variable mChanged;
  std::deque<Task> mWaiting;
  std::size_t mIdle = 0;
  bool mHasThread = false;
  bool mIsOver = false;
};

std::shared_ptr<ODBCDriverThreads> MakeDriverThread() {
  auto const thread = std::make_shared<ODBCDriverThreads>(true);
  return {thread.get(), [thread](ODBCDriverThreads*) { thread->End(); }};
}

DBError ODBCResultWatch::Await(std::function<DBError()> work, std::function<bool()> const& isWanted,
                               ODBCDriverThreads* threads) {
  constexpr std::chrono::milliseconds kPause(20);
  auto const watch = std::make_shared<ODBCResultWatch>();
  ODBCDriverThreads::Task task([watch, work = std::move(work)]() mutable {
    // Where no thread is to be had, this one may have another work to go on with.
    ODBCResultWatch* const outer = std::exchange(sOwn, watch.get());
    // What it holds goes before anybody hears that it is done: some drivers run no other statement before that.
    DBError const error = std::exchange(work, nullptr)();
    sOwn = outer;
    return error;
  });
  std::future<DBError> answer = task.get_future();
  (threads ? *threads : ODBCDriverThreads::Get()).Run(std::move(task));
  auto const isHere = [&](std::chrono::milliseconds wait) {
    return answer.wait_for(wait) == std::future_status::ready;
  };
  while (!isHere(kPause)) {
    // To find that out may take long, and the answer may have come meanwhile.
    if (!isWanted() && !isHere({})) return kErrorConnectionLost;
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
