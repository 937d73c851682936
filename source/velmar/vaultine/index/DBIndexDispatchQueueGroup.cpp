/*
 * Runs index builds as tasks of one queue and hands work that RunSerially or SumbitSerialTask gets
 * to a second one. Of the errors noted the first is kept. What Hold has made for a user and path
 * stays until LetGo, which the destructor calls too, has waited for the queue to drain.
 */
#include "DBIndexDispatchQueueGroup.h"

#include <future>

namespace Velmar {

DBIndexDispatchQueueGroup::DBIndexDispatchQueueGroup()
    : DispatchQueueGroup("IndexBuildAll"), mSerial("IndexSerial") {}
DBIndexDispatchQueueGroup::~DBIndexDispatchQueueGroup() { LetGo(); }

void DBIndexDispatchQueueGroup::BuildIndexAsync(DispatchQueueObject* build) {
  ++mBuilds;
  DispatchTaskAsync(build);
}

void DBIndexDispatchQueueGroup::SumbitSerialTask(DispatchQueueObject* task) {
  mSerial.DispatchTaskAsync(task);
}

void DBIndexDispatchQueueGroup::RunSerially(std::function<void()> const& work) {
  struct Call final : DispatchQueueObject {
    explicit Call(std::function<void()> const& toDo) : task(toDo) {}
    void dispatchCallBack() override {
      std::unique_ptr<Call> const own(this);
      task();
    }
    std::packaged_task<void()> task;
  };
  auto call = std::make_unique<Call>(work);
  // Taken before the call is handed over, since it deletes itself once it has run.
  std::future<void> done = call->task.get_future();
  SumbitSerialTask(call.release());
  done.get();  // or throws what it has thrown
}

DBError DBIndexDispatchQueueGroup::GetError() const {
  std::lock_guard const lock(mMutex);
  return mError;
}

void DBIndexDispatchQueueGroup::NoteError(DBError const& error) {
  std::lock_guard const lock(mMutex);
  if (mError == 0) mError = error;
}

DBError DBIndexDispatchQueueGroup::Hold(DBFileUser const& fileUser, HBAbstractKey const& path,
                                        std::function<DBError(std::shared_ptr<void>&)> const& make) {
  auto const [place, isNew] = mHeld.try_emplace({&fileUser, HBKey<15>(path)});
  DBError const error = isNew ? make(place->second) : DBError();
  // A failed one is taken out, so that the next Hold for it tries again.
  if (error != 0) mHeld.erase(place);
  return error;
}

void DBIndexDispatchQueueGroup::LetGo() {
  WaitUntilDrained();
  mHeld.clear();
  // The list is emptied first, so a second LetGo, as from the destructor, runs none of it again.
  for (auto const& work : std::exchange(mAfterwards, {})) work();
}

}  // namespace Velmar
