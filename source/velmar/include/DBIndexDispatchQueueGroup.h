#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "DBError.h"
#include "HBKey.h"
#include "support/Workers.h"

namespace Velmar {

class DBFileUser;

// For who builds many indexes: DBIndexSet::IndexAll hands them to the group and goes on at once. Several are made at a time, and
// written one after the other. The group's end waits for all of them; until then nobody can commit changes of their tables, and
// the session and its files must stay.
class VELMAR_EXPORT DBIndexDispatchQueueGroup : public DispatchQueueGroup {
public:
  DBIndexDispatchQueueGroup();
  ~DBIndexDispatchQueueGroup() override;

  void BuildIndexAsync(DispatchQueueObject* build);     // on any thread, beside others
  void SumbitSerialTask(DispatchQueueObject* task);     // on one thread, after those before
  void RunSerially(std::function<void()> const& work);  // the same, and waits for it
  // For who wants to know whether all are there. What a build needs goes with it in any case.
  void SetFinishDispatchBuildIndex() noexcept { mHasAll = true; }
  bool GetFinishDispatchFlag() const noexcept { return mHasAll; }

  // The first error of those that are done.
  DBError GetError() const;
  void NoteError(DBError const& error);
  // What a table's indexes need until the end, once for each: made by the function, which may fail.
  DBError Hold(DBFileUser const& fileUser, HBAbstractKey const& path,
               std::function<DBError(std::shared_ptr<void>&)> const& make);
  void LetGo();  // of all that, once the builds are done for which it was held
  // When it has let go.
  void DoAfterwards(std::function<void()> work) { mAfterwards.push_back(std::move(work)); }
  int CountBuilds() const noexcept { return mBuilds; }  // that were handed in

private:
  DispatchSerialQueueGroup mSerial;
  std::atomic<bool> mHasAll{false};
  std::atomic<int> mBuilds{0};
  mutable std::mutex mMutex;
  DBError mError;
  std::map<std::pair<DBFileUser const*, HBKey<15>>, std::shared_ptr<void>> mHeld;
  std::vector<std::function<void()>> mAfterwards;
};

}  // namespace Velmar
