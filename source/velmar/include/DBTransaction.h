#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <vector>

#include "DBError.h"
#include "DBFieldSpec.h"
#include "HBKey.h"

namespace Velmar {

class DBFileUser;
class DBRecordCursor;
class DBTableProxy;
class DBFile;
struct DBHeldRow;

// Changes of records that come into their files together. It belongs to one session and one thread, and can
// be used again after a commit. What it still holds when it goes is given up.
class VELMAR_EXPORT DBTransaction {
public:
  enum RowState : std::uint8_t { kNotHeld = 0, kNew = 1, kModified = 2, kDeleted = 3 };

  DBTransaction();
  ~DBTransaction();
  DBTransaction(DBTransaction const&) = delete;
  DBTransaction& operator=(DBTransaction const&) = delete;

  std::uint32_t GetId() const noexcept { return mId; }  // of its locks
  std::int64_t GetRowCount() const noexcept { return mRowCount; }
  bool IsEmpty() const noexcept { return mRowCount == 0; }

  // Checks every record first. After an error all of them stay held, unchanged in the file: it can be tried
  // again or given up. With `dropFailed` the records that fail are given up, and the others committed.
  DBError Commit(InteractiveErrorHandler* handler = nullptr, bool validateAll = true,
                 bool dropFailed = false);
  void Abort();
  std::int64_t GetAbortedRowCount() const noexcept { return mAbortedRows; }  // of the last commit or abort

  RowState GetRowState(DBRecordCursor const& cursor) const;
  bool IsNew(DBRecordCursor const& cursor) const { return GetRowState(cursor) == kNew; }
  bool IsHeld(DBRecordCursor const& cursor) const { return GetRowState(cursor) != kNotHeld; }
  bool IsHeld(DBFileUser const& fileUser, HBSerialKey<5> const& table) const;
  std::vector<DBFieldSpec> GetModifiedFields(DBRecordCursor const& cursor) const;
  DBError RemoveRow(DBRecordCursor const& cursor);  // gives up the changes of one record

private:
  friend class DBRecordCursor;
  using HeldRow = DBHeldRow;
  struct Table;
  struct File;

  // Ids for new records that it has taken from a table and not used yet. What is left goes back.
  struct RowIds {
    std::weak_ptr<DBFileUser> fileUser;
    DBTableProxy* proxy;
    std::uint64_t next;
    std::uint64_t end;
    std::uint32_t blockSize;
  };
  RowIds& FindRowIds(DBTableProxy& proxy);
  bool TakeRowId(DBTableProxy& proxy, HBSerialKey<9>& row);
  std::uint32_t GetBlockSize(DBTableProxy& proxy);
  DBError LockForNewRows(DBTableProxy& proxy);
  DBError CheckFreeSpace(DBFile& file);  // measured for many records at once
  std::uint64_t mFreeSpace = 0;
  std::uint32_t mSpaceChecks = 0;
  void KeepRowIds(DBTableProxy& proxy, std::uint64_t first, std::uint32_t count);
  void ReturnRowIds();

  HeldRow* Find(DBRecordCursor const& cursor) const;
  void AddRow(DBRecordCursor const& cursor, RowState state);
  static void CountChange(Table& table, std::uint8_t state, int step);
  void Revert(File& file, Table& table, std::uint64_t row, HeldRow& held);
  DBError Validate(File& file, InteractiveErrorHandler* handler, bool validateAll, bool dropFailed);
  void Finish(File& file);
  void Calculate();
  DBError LockForCommit(File& file, std::vector<std::pair<Table*, HBSerialKey<9>>>& upgraded);
  DBError LockIndexes(File& file);
  static void UnlockIndexes(File& file);
  DBError Store(File& file);
  void Release(File& file);
  void Reset();

  std::uint32_t mId;
  std::uint32_t mSessionId = 0;
  std::pmr::monotonic_buffer_resource mMemory{1 << 16};  // of the held records
  std::vector<std::unique_ptr<File>> mFiles;
  std::vector<RowIds> mRowIds;
  std::vector<DBTableProxy*> mTablesWithNewRows;  // locked against changes of the whole
  // The record that was asked for last.
  mutable DBTableProxy const* mLastProxy = nullptr;
  mutable std::uint64_t mLastRow = 0;
  mutable HeldRow* mLastHeld = nullptr;
  std::int64_t mRowCount = 0;
  std::int64_t mAbortedRows = 0;
};

}  // namespace Velmar
