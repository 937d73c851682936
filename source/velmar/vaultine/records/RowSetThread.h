#pragma once

#include <memory>
#include <optional>
#include <string>

#include "DBRelatedSet.h"
#include "vaultine/sessions/DBSideThread.h"

namespace Velmar {

class DBSortTree;
class DBTempRidList;

// Finds the records of a related set and sorts them, while the application goes on.
class RowSetThread final : public DBSideThread {
public:
  struct Job {
    // The record whose related ones are looked for; without one, the rows are known.
    HBSerialKey<5> parentTable = KUnknown;
    HBSerialKey<9> parentRow = KUnknown;
    HBSerialKey<5> table = KUnknown;
    std::int16_t repetition = 0;
    std::string version;  // of all that decides about the rows
    std::unique_ptr<DBTempRidList> rows;
    std::optional<DBSortSpec> order;
    std::shared_ptr<DBSortTree> sorted;  // null: only the session's own thread can do that
    std::string orderVersion;
    DBError error;  // 1: stopped
  };

  RowSetThread(DBFileUser& fileUser, Job job, TaskHandler::UpdateFunction const& progress);
  ~RowSetThread() override { End(); }
  Job& GetJob() noexcept { return mJob; }  // once it is done

private:
  void Work(Task& task) override;
  DBError Find();

  DBFile& mFile;
  Job mJob;
};

}  // namespace Velmar
