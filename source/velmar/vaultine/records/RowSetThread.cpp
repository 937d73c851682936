/*
 * Finds related rows through a view of the file opened for this thread, then sorts them; a step
 * that fails leaves its error in the job, and sorting is skipped after an error.
 */
#include "vaultine/records/RowSetThread.h"

#include <new>

#include "DBSortTree.h"
#include "vaultine/sessions/DBFileView.h"

namespace Velmar {

RowSetThread::RowSetThread(DBFileUser& fileUser, Job job, TaskHandler::UpdateFunction const& progress)
    : DBSideThread(fileUser, progress), mFile(*fileUser.GetMainFile()), mJob(std::move(job)) {
  SetName(u"DSet");
}

void RowSetThread::Work(Task& task) {
  try {
    if (!(mJob.parentTable == KUnknown) && task.Continue()) mJob.error = Find();
    if (mJob.error == 0 && mJob.sorted) mJob.error = mJob.sorted->Build(*mJob.rows, task);
  } catch (std::bad_alloc const&) {
    mJob.error = kErrorOutOfMemory;
  }
  // Comes last, to overrule even a success: a stop may have left the rows or their order half
  // done.
  if (GetHandler()->IsTerminated()) mJob.error = kErrorCancelled;
}

DBError RowSetThread::Find() {
  DBFileView const view(mFile);
  if (!view.GetFileUser()) return kErrorNoTempFile;
  DBError error;
  DBRecordCursor const parent(*view.GetFileUser(), mJob.parentTable, mJob.parentRow);
  std::shared_ptr<DBRelatedSet> const found =
      DBRelatedSet::Create(parent, mJob.table, mJob.repetition, &error);
  // The view ends with this method, so the row ids go into the job's own list.
  if (error == 0) mJob.rows->Copy(found->GetRowIdList());
  return error;
}

}  // namespace Velmar
