#include <unistd.h>

#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "HBFile.h"
#include "support/Clock.h"
#include "support/MemoryReserve.h"
#include "support/MsgQ.h"
#include "support/Thread.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

// Writes changed pages every second, or every flush delay, so that little is left for those who need a frame. Each disk gets a thread of
// its own while it is written to: one that stands still, such as a network drive that is gone, keeps only its own files waiting.
class HCacheMgr::PageCleanerThread : public Thread {
public:
  explicit PageCleanerThread(HCacheMgr& cache) : mCache(cache) {}
  unistring GetName() const override { return u"PageCleanerThread"; }

  enum : int { kEnd = 0, kTick = 1, kExit = 2, kClose = 3 };

  // Files that have changes in common are flushed together, and any of their disks may stand still.
  static std::uint64_t FindDisk(HBFile const& file, int task) {
    std::uint64_t disk = file.GetDisk();
    if (task != kTick) return disk;  // there may be no other flush behind this one
    HJointFiles::ForEachOther(file, [&](HBFile const& other) {
      if (other.GetDisk() != file.GetDisk()) disk = kSeveralDisks;
    });
    return disk;
  }

  class DiskThread : public Thread {
  public:
    explicit DiskThread(HCacheMgr& cache) : mCache(cache) { SetName(u"DiskThread"); }
    ~DiskThread() override {
      GetMyMsgQ()->PostNewMsg(kEnd);
      Wait();
    }
    bool IsAtWork() const noexcept { return mTasks != 0; }
    std::uint64_t GetDisk() const noexcept { return mDisk; }
    // Behind what it still has to do for the same disk.
    void Give(std::uint64_t disk, int task) {
      mDisk = disk;
      ++mTasks;
      mHasStarted = mHasStarted || Start();
      mHasStarted ? GetMyMsgQ()->PostNewMsg(task) : Do(task);
    }

  protected:
    void Main() override {
      std::shared_ptr<MsgQ> const queue = GetMyMsgQ();
      while (int const task = std::unique_ptr<Msg>(queue->GetMsg())->GetCode()) {
        MemoryReserve::Patience const patience;  // anew each time, so that the reserve is filled again
        Do(task);
      }
    }

  private:
    void Do(int task) {
      SharingLockHolder const lock(sFlushLock, SharingLockHolder::kShared);
      std::vector<HBFile*> files;
      for (HBFile* const file : HBEngine::sEngine->HoldChangedFiles()) {
        if (FindDisk(*file, task) == mDisk) files.push_back(file);
        file->LetGo();
      }
      // The next tick comes back to a file that others keep busy, and behind an exit there is none.
      mCache.FlushFiles(files, 0, task == kExit, task == kTick ? 0 : kFlushLast);
      if (task == kClose) {
        HBEngine::sEngine->UseEach(files, [](HBFile& file) {
          if (file.IsOpen() && !file.TLManager()) static_cast<void>(file.Close());
        });
      }
      if (task == kExit) HBEngine::sEngine->UseEach(files, [](HBFile& file) { file.TakeBack(); });
      if (task != kTick) --mCache.mLeftAtExit;
      --mTasks;
    }

    HCacheMgr& mCache;
    bool mHasStarted = false;
    std::atomic<std::uint64_t> mDisk{0};
    std::atomic<int> mTasks{0};
  };

protected:
  void Main() override {
    std::shared_ptr<MsgQ> const queue = GetMyMsgQ();
    std::optional<Timer> timer;
    {
      MemoryReserve::Patience const patience;  // there may be none at the start, too
      timer.emplace(1, kTick, queue, nullptr);
    }
    Tick lastFlush = Tick::CurrentTick();
    while (int const task = std::unique_ptr<Msg>(queue->GetMsg())->GetCode()) {
      MemoryReserve::Patience const patience;  // as above
      std::uint32_t const delay = mCache.mFlushDelay.load(std::memory_order_relaxed);
      if (task != kTick || delay == 0 || lastFlush.DiffCurrentSecs() >= delay) {
        ShareOut(task);
        lastFlush = Tick::CurrentTick();
      }
      if (task == kTick) timer->SetTilTriggerTime(1);
    }
    timer->Cancel(true);
  }

private:
  void ShareOut(int task) {
    std::uint64_t slow = kNoDisk;
    std::set<std::uint64_t> disks;
    {
      SharingLockHolder const lock(sFlushLock, SharingLockHolder::kShared);
      for (HBFile* const file : HBEngine::sEngine->HoldChangedFiles()) {
        disks.insert(FindDisk(*file, task));
        file->LetGo();
      }
    }
    for (std::uint64_t const disk : disks) {
      DiskThread& thread = FindThread(disk);
      if (task == kTick && thread.IsAtWork()) {
        slow = disk;
        continue;
      }
      if (task != kTick) ++mCache.mLeftAtExit;
      thread.Give(disk, task);
    }
    mCache.mSlowDisk = slow;
    if (task != kTick) --mCache.mLeftAtExit;
  }

  DiskThread& FindThread(std::uint64_t disk) {
    DiskThread* free = nullptr;
    for (auto const& thread : mThreads) {
      if (!thread->IsAtWork()) {
        free = thread.get();
      } else if (thread->GetDisk() == disk) {
        return *thread;
      }
    }
    return free ? *free : *mThreads.emplace_back(std::make_unique<DiskThread>(mCache));
  }

  HCacheMgr& mCache;
  std::vector<std::unique_ptr<DiskThread>> mThreads;
};

void HCacheMgr::DeleteCleaner::operator()(PageCleanerThread* cleaner) const noexcept { delete cleaner; }

bool HCacheMgr::IsSlow(HBFile const& file) const {
  std::uint64_t const slow = mSlowDisk;
  return file.GetDisk() == slow || (slow == kSeveralDisks && HJointFiles::Has(file));
}

void HCacheMgr::StartCleaner() {
  mCleaner.reset(new PageCleanerThread(*this));
  // Without it commits would stay in memory until their file is closed.
  if (!mCleaner->Start(false)) throw std::bad_alloc();
}

void HCacheMgr::FlushAtExit(bool closes) {
  constexpr int kLongest = 5000;  // milliseconds
  Thread* const self = Thread::CurrentThread();
  if (self == mCleaner.get() || dynamic_cast<PageCleanerThread::DiskThread*>(self))
    return;  // the application has heard there of a damaged disk
  mLeftAtExit = 1;
  mCleaner->GetMyMsgQ()->PostNewMsg(closes ? PageCleanerThread::kClose : PageCleanerThread::kExit);
  for (int i = 0; i < kLongest && mLeftAtExit != 0; ++i) ::usleep(1000);
}

void HCacheMgr::StopCleaner() {
  mCleaner->GetMyMsgQ()->PostNewMsg(PageCleanerThread::kEnd);
  mCleaner->Wait();
  mCleaner.reset();
}

}  // namespace Velmar
