#include "vaultine/records/DBMoment.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBTableProxy.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/schema/DBTableFacts.h"

namespace Velmar {

DBMoment::DBMoment() noexcept = default;
DBMoment::~DBMoment() { Leave(); }

// Records of external databases and those of temporary tables are the user's own.
void DBMoment::Add(DBRecordCursor& cursor, std::vector<HBKey<10>> fields, bool leavesOutChange) {
  if (cursor.GetTableProxy().HasOwnRecords() || cursor.GetTableProxy().IsForeignTable()) return;
  auto rows = std::make_shared<DBFormerRows>();
  rows->Begin(fields);
  mTables.push_back({&cursor, std::move(fields), leavesOutChange, std::move(rows)});
}

void DBMoment::Begin(int attempt) {
  for (Table& table : mTables) {
    DBFileUser const& fileUser = table.cursor->GetRecordFileUser();
    table.file = fileUser.HasFile() ? fileUser.GetMainFile() : nullptr;
  }
  std::sort(mTables.begin(), mTables.end(), [](Table const& a, Table const& b) { return a.file < b.file; });
  for (auto first = mTables.begin(); first != mTables.end();) {
    auto const last =
        std::find_if(first, mTables.end(), [&](Table const& table) { return table.file != first->file; });
    if (first->file && first->file->GetHost() && DBHostMoment::sBegin) {
      BeginAtHost(first, last, attempt);
    } else if (first->file && !first->file->GetHost()) {
      BeginHere(first, last);
    }
    first = last;
  }
}

// No commit is under way then: it has its file alone.
void DBMoment::BeginHere(Tables first, Tables last) {
  FileShare const share(first->file);
  for (; first != last; ++first) {
    first->rows->BeginAgain();
    first->readers = first->cursor->GetTableProxy().GetFacts().GetReaders();
    first->readers->Add(*first->rows, first->leavesOutChange ? &first->cursor->GetRecordFileUser() : nullptr);
    if (!first->rows->IsWhole()) first->rows->BeginWith(nullptr);  // they were more than memory has room for
    DBCursorValues::SetFormerRows(*first->cursor, first->rows);
  }
}

void DBMoment::BeginAtHost(Tables first, Tables last, int attempt) {
  std::vector<DBHostMoment::Table> tables;
  for (auto table = first; table != last; ++table) {
    table->rows->BeginAgain();
    tables.push_back({table->cursor->GetTableProxy().GetTableKey(), &table->fields, table->rows.get()});
  }
  DBFileUser const& fileUser = first->cursor->GetRecordFileUser();
  std::unique_ptr<DBHostMoment> host = DBHostMoment::sBegin(fileUser, std::move(tables), attempt != 0);
  for (; first != last; ++first) {
    // What its user has deleted is still in the file.
    DBTableProxy& table = first->cursor->GetTableProxy();
    DBAbstractRidList& all = first->cursor->HasAccessFlag(DBCursor::kInFile)
                                 ? first->file->GetMasterRecList(table.GetTableKey())
                                 : table.GetMasterRecList();
    first->rows->BeginAtHost(*host, fileUser, all);
    DBCursorValues::SetFormerRows(*first->cursor, first->rows);
  }
  if (host->IsKept()) host->Follow(true);  // others may have changed the lists already
  mHosts.push_back(std::move(host));
}

bool DBMoment::End() {
  bool isWhole = true;
  for (std::unique_ptr<DBHostMoment> const& host : mHosts) isWhole = host->End() && isWhole;
  for (Table const& table : mTables) isWhole = table.rows->IsWhole() && isWhole;
  Leave();
  return isWhole;
}

void DBMoment::Leave() noexcept {
  for (Table& table : mTables) {
    if (!std::exchange(table.file, nullptr)) continue;
    if (std::shared_ptr<DBTableReaders> const readers = std::exchange(table.readers, nullptr))
      readers->Remove(*table.rows);
    table.rows->EndAtHost();
    DBCursorValues::SetFormerRows(*table.cursor, nullptr);
    table.rows->BeginAgain();
  }
  mHosts.clear();
}

}  // namespace Velmar
