#pragma once

#include <functional>
#include <utility>

#include "DBTaskKind.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {

// What another session does when an edit begins to change the records.
class WhileRecordsChange : public TaskHandler {
public:
  explicit WhileRecordsChange(std::function<void()> action) : mAction(std::move(action)) {
    Thread::CurrentThread()->SetTaskHandler(this);
  }
  ~WhileRecordsChange() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
  void Begin(Task& task) override {
    if (task.GetKind() == kChangingRecords) mAction();
  }

private:
  std::function<void()> const mAction;
};

}  // namespace Velmar
