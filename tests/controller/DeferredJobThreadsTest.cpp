/*
 * Checks how a session runs deferred jobs: in which order, how equal ones are merged, how errors
 * reach those who wait, and what becomes of jobs when their file or session goes. The fixture
 * starts a controller, a session and a file, and its jobs write their numbers into a shared list
 * as they are performed. Job 1 stops at a semaphore, which keeps the session occupied while a test
 * queues, looks up or discards other jobs. After that the list shows what was performed, and in
 * which order.
 */
#include "DeferredJob.h"

#include <gtest/gtest.h>

#include <new>
#include <thread>

#include "../support/TestFolder.h"
#include "DBNotifications.h"
#include "DBSession.h"
#include "VaultineController.h"
#include "support/ApplicationInfo.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {

namespace {

constexpr int kWorkDeferred = 7100;
constexpr int kFileMissing = 100;

// A session with a file, and jobs that are known by their numbers. The first one waits until it may go on.
class DeferredJobThreadsTest : public testing::Test {
protected:
  // Job 1 signals `begun` and then waits for `go`, so a test knows that it is running and decides
  // when it ends. Other numbers run straight through. Each one records its number before it sets
  // its error.
  class Work : public DeferredJob {
  public:
    Work(DeferredJobThreadsTest& test, DBFileUser const& fileUser, int number, int error = 0)
        : DeferredJob(fileUser, KUnknown), mTest(test), mNumber(number), mOutcome(error) {}
    void Perform(DBFileUser& fileUser) override {
      EXPECT_EQ(fileUser.GetSerialNumber(), GetSerialNumber());
      if (mNumber == 1) {
        mTest.begun.V();
        mTest.go.P();
      }
      // Taken after the wait for `go`, so that a stopped job 1 doesn't hold the lock.
      std::lock_guard const lock(mTest.mutex);
      mTest.done.push_back(mNumber);
      SetError(mOutcome);
    }
    // The error isn't compared, so MakeWork(1) equals MakeWork(1, 5), and a second request can
    // find the first and receive its error. The cast presumes that the other job is a Work too.
    bool operator==(DeferredJob const& other) const override {
      return DeferredJob::operator==(other) && mNumber == static_cast<Work const&>(other).mNumber;
    }

  private:
    DeferredJobThreadsTest& mTest;
    int const mNumber;
    int const mOutcome;
  };

  void Start(int applicationType = ApplicationInfo::kServer) {
    ApplicationInfo::SetApplicationType(applicationType);
    ASSERT_TRUE(controller.Start(true, 16384, nullptr, false, false));
    session = std::make_unique<DBSession>();
    ASSERT_EQ(
        session->CreateFileUser(file, UniversalPath(unistring::FromUTF8(folder.GetPath() + "/Shop.jkd12"))),
        0);
  }
  std::unique_ptr<Work> MakeWork(int number, int error = 0) {
    return std::make_unique<Work>(*this, *file, number, error);
  }
  // Returns when job 1 is inside Perform. From then on the session has a running job until
  // somebody calls go.V().
  void StartFirst() {
    ASSERT_TRUE(session->AddDeferredJob(MakeWork(1)));
    begun.P();
  }
  void WaitUntilDone() {
    while (session->HasDeferredJob()) std::this_thread::yield();
  }

  // Members are destroyed from the last to the first: the file user goes before the session, the
  // session before the controller, and the folder last. The semaphores, the mutex and the list go
  // even sooner, so a test must have its jobs finished by its end.
  TestFolder folder;
  VaultineController controller;
  std::unique_ptr<DBSession> session;
  std::shared_ptr<DBFileUser> file;
  Semaphore begun;
  Semaphore go;
  std::mutex mutex;
  std::vector<int> done;
};

class DeferredJobOrderThreadsTest : public DeferredJobThreadsTest, public testing::WithParamInterface<int> {};

TEST_P(DeferredJobOrderThreadsTest, TheNewestIsNext) {
  Start(GetParam());
  StartFirst();
  // Job 1 is still stopped, so these three have to wait. Taken newest first they would run as 4,
  // 3, 2.
  for (int number = 2; number <= 4; ++number) EXPECT_TRUE(session->AddDeferredJob(MakeWork(number)));
  // The lookup puts job 2 in front of the others, which turns 4, 3, 2 into 2, 4, 3. Number 5 was
  // not added, and a lookup for it answers 0.
  EXPECT_EQ(session->LookupDeferredJob(*MakeWork(2), true), kWorkDeferred);  // somebody wants it anew
  EXPECT_EQ(session->LookupDeferredJob(*MakeWork(5), true), 0);
  go.V();
  WaitUntilDone();
  EXPECT_EQ(done, (std::vector{1, 2, 4, 3}));

  StartFirst();
  // Pausing waits for the running job, so another thread has to release job 1 meanwhile. The list
  // then has the four numbers from before and another 1, which makes five.
  std::thread release([&] { go.V(); });
  session->PauseDeferredJobs();
  EXPECT_EQ(done.size(), 5);
  EXPECT_TRUE(session->AddDeferredJob(MakeWork(6)));
  // A paused session takes job 6 but doesn't report it as one to wait for. It runs after the
  // session resumes.
  EXPECT_FALSE(session->HasDeferredJob());
  session->ResumeDeferredJobs();
  WaitUntilDone();
  EXPECT_EQ(done.back(), 6);
  release.join();
}

INSTANTIATE_TEST_SUITE_P(, DeferredJobOrderThreadsTest,
                         testing::Values(ApplicationInfo::kServer, ApplicationInfo::kTool));

TEST_F(DeferredJobThreadsTest, TheSameWorkIsDoneOnceAndItsFailureKept) {
  Start();
  DBError error;
  EXPECT_FALSE(session->ScheduleJob(MakeWork(1, 5), false, error));  // the caller does it himself
  EXPECT_TRUE(session->ScheduleJob(MakeWork(1, 5), true, error));
  EXPECT_EQ(error, kWorkDeferred);
  begun.P();
  // This thread asks for equal work without deferral while job 1 is stopped. It receives the 5 of
  // the job that is already there, although its own copy was made with error 0.
  std::thread other([&] {
    DBError outcome;
    EXPECT_TRUE(session->ScheduleJob(MakeWork(1), false, outcome));
    EXPECT_EQ(outcome, 5);
  });
  go.V();
  other.join();
  // The job has ended by now, yet its error is still known. The request is answered with 5 and
  // nothing is performed again, so the list keeps a single 1.
  EXPECT_TRUE(session->ScheduleJob(MakeWork(1), true, error));
  EXPECT_EQ(error, 5);
  EXPECT_EQ(done, std::vector{1});
}

// No thread would find out whose they are, and all others would wait behind them.
TEST_F(DeferredJobThreadsTest, ASessionTakesNoJobsOfOthers) {
  Start();
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(
      other.CreateFileUser(theirs, UniversalPath(unistring::FromUTF8(folder.GetPath() + "/Stock.jkd12"))), 0);
  EXPECT_FALSE(session->AddDeferredJob(std::make_unique<DeferredJob>()));
  EXPECT_FALSE(session->AddDeferredJob(std::make_unique<Work>(*this, *theirs, 2)));
  ASSERT_FALSE(session->HasDeferredJob());
  EXPECT_TRUE(session->AddDeferredJob(MakeWork(3)));
  WaitUntilDone();
  EXPECT_EQ(done, std::vector{3});
}

// Their session has one at a time all the same.
TEST_F(DeferredJobThreadsTest, TheEngineTakesJobsOfApplications) {
  Start();
  StartFirst();
  std::unique_ptr<Work> job = MakeWork(2);
  // The blocker has to be made before the job is moved away. It stays usable for waiting after the
  // job has been handed over.
  std::shared_ptr<JobBlocker> const blocker = job->CreateBlocker();
  EXPECT_TRUE(controller.QueueDeferredJob(std::move(job)));
  go.V();
  EXPECT_EQ(blocker->Wait(), 0);
  EXPECT_EQ(done, (std::vector{1, 2}));
}

TEST_F(DeferredJobThreadsTest, NobodyWaitsForWhatIsPaused) {
  Start();
  session->PauseDeferredJobs();
  DBError error;
  // While the session is paused, a request that allows deferral is queued, and one that would have
  // to wait is refused. The third request equals the first, so job 2 is performed once after
  // resuming.
  EXPECT_TRUE(session->ScheduleJob(MakeWork(2), true, error));
  EXPECT_FALSE(session->ScheduleJob(MakeWork(2), false, error));  // the caller does it himself
  EXPECT_TRUE(session->ScheduleJob(MakeWork(2), true, error));
  session->ResumeDeferredJobs();
  WaitUntilDone();
  EXPECT_EQ(done, std::vector{2});
}

// The process and its other jobs go on.
TEST_F(DeferredJobThreadsTest, WhatThrowsFails) {
  struct TooLarge final : DeferredJob {
    using DeferredJob::DeferredJob;
    void Perform(DBFileUser&) override { throw std::bad_alloc(); }
  };
  struct OfItsOwn final : DeferredJob {
    using DeferredJob::DeferredJob;
    void Perform(DBFileUser&) override { throw 1; }
  };
  Start();
  // Hands a job over and answers the error it ends with. What Perform throws comes out here as an
  // error: bad_alloc as kErrorOutOfMemory, the thrown int as kErrorPlugInFailed. The ordinary job
  // afterwards shows that jobs are still performed.
  auto const perform = [&](std::unique_ptr<DeferredJob> job) {
    std::shared_ptr<JobBlocker> const blocker = job->CreateBlocker();
    EXPECT_TRUE(session->AddDeferredJob(std::move(job)));
    return blocker->Wait();
  };
  EXPECT_EQ(perform(std::make_unique<TooLarge>(*file, KUnknown)), kErrorOutOfMemory);
  EXPECT_EQ(perform(std::make_unique<OfItsOwn>(*file, KUnknown)), kErrorPlugInFailed);
  EXPECT_EQ(perform(MakeWork(2)), 0);
  EXPECT_EQ(done, std::vector{2});
}

// As without memory.
TEST_F(DeferredJobThreadsTest, AJobThatIsNotTakenIsNotWaitedFor) {
  Start();
  // The exception of the queue reaches whoever adds the job. The session must have forgotten the
  // job by then, or it would go on waiting for something that nobody performs.
  DBSession::SetJobQueue([](std::unique_ptr<DeferredJob>) -> bool { throw std::bad_alloc(); });
  EXPECT_THROW(session->AddDeferredJob(MakeWork(2)), std::bad_alloc);
  EXPECT_FALSE(session->HasDeferredJob());
}

TEST_F(DeferredJobThreadsTest, JobsGoWithTheirFileAndSession) {
  Start();
  for (bool const closesFile : {true, false}) {
    SCOPED_TRACE(closesFile);
    StartFirst();
    auto waiting = MakeWork(2);
    std::shared_ptr<JobBlocker> const blocker = waiting->CreateBlocker();
    EXPECT_TRUE(session->AddDeferredJob(std::move(waiting)));
    // Job 1 is released only after the waiting job 2 has failed with kFileMissing. Closing
    // therefore has to discard the waiting job before it waits for the running one, otherwise both
    // threads would stand still.
    std::thread other([&] {
      EXPECT_EQ(blocker->Wait(), kFileMissing);
      go.V();
    });
    if (closesFile) {
      UniversalPath const path = file->GetUniversalPath();
      EXPECT_EQ(session->CloseFileUser(file), 0);
      EXPECT_EQ(session->OpenFileUser(file, path), 0);
    } else {
      file.reset();  // the job has the file open until it is done
      session.reset();
    }
    // Takes the list and leaves it empty for the next round. Job 2 must not appear in it.
    EXPECT_EQ(std::exchange(done, {}), std::vector{1});
    other.join();
  }
  controller.Shutdown();
}

// As with the last found set of a file.
TEST_F(DeferredJobThreadsTest, AFileGoesWithTheLastJobThatHasIt) {
  struct Holder final : DeferredJob {
    Holder(DBFileUser const& of, std::shared_ptr<DBFileUser> held)
        : DeferredJob(of, KUnknown), user(std::move(held)) {}
    std::shared_ptr<DBFileUser> const user;
  };
  Start();
  session->PauseDeferredJobs();
  std::shared_ptr<DBFileUser> other;
  UniversalPath const path(unistring::FromUTF8(folder.GetPath() + "/Other.jkd12"));
  ASSERT_EQ(session->CreateFileUser(other, path), 0);
  // After the move below, the job is the only owner of the other file user. The weak pointer shows
  // whether discarding the job has let go of it.
  std::weak_ptr<DBFileUser> const held = other;
  EXPECT_TRUE(session->AddDeferredJob(std::make_unique<Holder>(*file, std::move(other))));
  EXPECT_EQ(session->CloseFileUser(file), 0);
  EXPECT_TRUE(held.expired());

  ASSERT_EQ(session->OpenFileUser(file, path), 0);
  DBFileUser const& last = *file;
  // Here the job owns the very file user it belongs to, and `file` is empty afterwards. Resetting
  // the session has to cope with a file that disappears together with its last job.
  EXPECT_TRUE(session->AddDeferredJob(std::make_unique<Holder>(last, std::move(file))));
  session.reset();
}

// Whoever takes up a job in vain deletes it, and its session must not look at it any more.
TEST_F(DeferredJobThreadsTest, ASessionIsFoundUntilItHasLetGoOfItsJobs) {
  // Looks for its own session in the session list while it is being destroyed. The callback
  // answers false at a match, and isFound then holds true.
  struct Last final : DeferredJob {
    Last(DBFileUser const& fileUser, bool& found) : DeferredJob(fileUser, KUnknown), isFound(found) {}
    ~Last() override {
      DBSession::GetSessionList().ForEach(
          [&](DBSession* one) { return !(isFound = one->GetSessionID() == GetSessionID()); });
    }
    bool& isFound;
  };
  Start();
  static std::unique_ptr<DeferredJob> sQueued;
  // This queue accepts jobs without performing them, so they are still waiting when the session is
  // destroyed. What it holds is static and has to be emptied before the test ends.
  DBSession::SetJobQueue([](std::unique_ptr<DeferredJob> job) {
    sQueued = std::move(job);
    return true;
  });
  bool isFound = false;
  EXPECT_TRUE(session->AddDeferredJob(MakeWork(2)));
  EXPECT_TRUE(session->AddDeferredJob(std::make_unique<Last>(*file, isFound)));
  session.reset();
  EXPECT_TRUE(isFound);
  sQueued.reset();
}

// Some of what a job needs can only be done by the thread with the windows, which may be the one that waits.
TEST_F(DeferredJobThreadsTest, WhoWaitsForAJobDoesWhatItAsksFor) {
  class Question : public DeferredJob {
  public:
    Question(DBFileUser const& fileUser, Semaphore& begun, int& asked)
        : DeferredJob(fileUser, KUnknown), mBegun(begun), mAsked(asked) {}
    void Perform(DBFileUser& fileUser) override {
      // Signals before it asks, so that the test's thread goes on to a call that waits. That call
      // must then run the function, since this job doesn't end before the function has.
      mBegun.V();
      DBSession& session = fileUser.GetSession();
      session.PerformFunction(
          [&] {
            session.ProcessNotifications();
            ++mAsked;
          },
          false);
    }

  private:
    Semaphore& mBegun;
    int& mAsked;
  };
  struct Windows : TaskHandler {
    Windows() { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Windows() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool CanPresentUI() override { return true; }
  } const windows;
  struct FullDisk {
    FullDisk() { DBSession::SetMinTempFileVolumeSpace(std::uint64_t{1} << 60); }
    ~FullDisk() { DBSession::SetMinTempFileVolumeSpace(usual); }
    // Initialised before the constructor's body runs, so it holds the former minimum, which the
    // destructor puts back.
    std::uint64_t const usual = DBSession::GetMinTempFileVolumeSpace();
  } const fullDisk;  // temporary files give room back whenever they can
  Start();
  int asked = 0;
  auto const ask = [&] {
    EXPECT_TRUE(session->AddDeferredJob(std::make_unique<Question>(*file, begun, asked)));
    begun.P();
  };
  ask();
  session->PauseDeferredJobs();
  EXPECT_EQ(asked, 1);
  session->ResumeDeferredJobs();
  ask();
  EXPECT_EQ(session->LookupDeferredJob(Question(*file, begun, asked), false), 0);
  EXPECT_EQ(asked, 2);
  session->PauseDeferredJobs();
  session->ResumeDeferredJobs();
  ask();
  // Who waits in the midst of another function does it, too.
  session->PerformFunction(
      [&] {
        session->PauseDeferredJobs();
        session->ResumeDeferredJobs();
        EXPECT_EQ(asked, 3);
        ask();
        EXPECT_EQ(session->LookupDeferredJob(Question(*file, begun, asked), false), 0);
        EXPECT_EQ(asked, 4);
      },
      true);
  session->ProcessFunctions(TaskHandler::kAsynchronous);
  ask();
  file.reset();
  // Destroying the session waits for the fifth question as well, and has to answer it meanwhile.
  session.reset();
  EXPECT_EQ(asked, 5);
  controller.Shutdown();
}

// A tool has one thread for the jobs of all sessions.
TEST_F(DeferredJobThreadsTest, AFileClosesWhileItsJobWaitsForAThread) {
  Start(ApplicationInfo::kTool);
  ASSERT_EQ(file->SetShareable(true), 0);
  StartFirst();
  DBSession other;
  std::shared_ptr<DBFileUser> opened;
  ASSERT_EQ(other.OpenFileUser(opened, file->GetUniversalPath()), 0);
  // The single thread is held by job 1 of the first session, so this job can't begin. Closing its
  // file must end it with kFileMissing at once, without waiting for that thread.
  auto job = std::make_unique<Work>(*this, *opened, 2);
  std::shared_ptr<JobBlocker> const blocker = job->CreateBlocker();
  EXPECT_TRUE(other.AddDeferredJob(std::move(job)));
  EXPECT_EQ(other.CloseFileUser(opened), 0);
  EXPECT_EQ(blocker->Wait(), kFileMissing);
  EXPECT_TRUE(session->AddDeferredJob(MakeWork(3)));
  go.V();
  WaitUntilDone();
  EXPECT_EQ(done, (std::vector{1, 3}));
}

// Outside the test, because the callback that fills it captures nothing.
std::vector<std::string> sHeard;

TEST_F(DeferredJobThreadsTest, TellsItsSessionWhatHasChanged) {
  Start();
  sHeard.clear();
  session->GetNotificationQueue().SetInsertCallback([](DBNotifications&, DBMesg& message) {
    HBKey<255> key;
    EXPECT_TRUE(message.GetMesgKey(key));
    sHeard.push_back(std::to_string(message.AttnCode()) + " " + key.KeyToText().ToUTF8());
    return true;
  });
  JobNotifier value;
  value.rowPath.Concat(KItems, HBSerialKey<5>(9));
  value.field = DBFieldSpec(HBSerialKey<5>(129), HBSerialKey<5>(5), 300);
  JobNotifier owned;
  owned.ownerKey = HBSerialKey<5>(7);
  owned.ownerIndex = 258;
  auto job = MakeWork(2);
  for (JobNotifier const& notifier : {value, owned, JobNotifier()}) job->AddNotifier(notifier);
  EXPECT_TRUE(session->AddDeferredJob(std::move(job)));
  WaitUntilDone();
  session->GetNotificationQueue().SetInsertCallback(nullptr);
  // Keys of 128 and more appear with the top bit set and 128 taken off: 129 becomes 8001, and 300
  // becomes 80AC, as 300 - 128 = 172 = AC. The owner's index 258 is written plainly as 0102. An
  // empty notifier arrives with code 0 and an empty key.
  EXPECT_EQ(sHeard, (std::vector<std::string>{"4102 8001.05.09.0580AC", "4103 07.0102", "0 "}));
}

}  // namespace

}  // namespace Velmar
