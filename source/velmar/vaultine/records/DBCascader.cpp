#include "vaultine/records/DBCascader.h"

#include <algorithm>
#include <set>
#include <utility>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBHost.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBTransaction.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBRelationWay.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

namespace {

DBTableChanges const& GetChanges(DBTableProxy const& proxy) {
  return proxy.GetFileUser().GetMainFile()->GetTableChanges(proxy.GetTableKey());
}

}  // namespace

DBCascader::Join DBCascader::sJoin = nullptr;

// What was held for a deletion that failed goes back.
void DBCascader::GiveBack() {
  if (std::exchange(mIsDone, true)) return;
  MemoryReserve const reserve;  // it may have failed for want of it
  for (auto& [proxy, table] : mTables) {
    for (std::uint64_t const row : table->held) {
      table->cursor.Set(HBSerialKey<9>(row));
      static_cast<void>(mTransaction.RemoveRow(table->cursor));
    }
  }
}

// In the file that has it: occurrences may stand for tables of others.
DBCascader::Table& DBCascader::FindTable(DBTableProxy& proxy) {
  if (auto const known = mTables.find(&proxy); known != mTables.end()) return *known->second;
  auto made = std::make_unique<Table>(proxy.GetFileUser(), proxy.GetTableKey());
  return *mTables.emplace(&proxy, std::move(made)).first->second;
}

DBError DBCascader::Delete(DBRecordCursor const& cursor, std::vector<std::uint64_t> const& rows,
                           bool cascades) {
  Table& first = FindTable(cursor.GetTableProxy());
  first.cursor.SetAccessFlags(cursor.GetAccessFlags() &
                              static_cast<std::uint16_t>(~DBCursor::kCheckedAccess));
  for (std::uint64_t const row : rows) first.next.Add(HBSerialKey<9>(row));
  first.all.Copy(first.next);
  if (DBError const error = Hold(first, first.next); error != 0) return error;
  constexpr int kAttempts = 4;  // others may change records all the time
  for (int attempt = 1; cascades; ++attempt) {
    if (DBError const error = FollowAll(); error != 0) return error;
    if (attempt == kAttempts || !HaveOthersCommitted()) break;
    for (auto& [proxy, table] : mTables) {
      for (std::uint64_t const row : table->rows) table->next.Add(HBSerialKey<9>(row));
    }
  }
  if (!HoldsAll()) {
    GiveBack();
    if (mHasAsked) return kErrorCancelled;  // who has ended it then would be asked again, for ever
    return DBCascader(mTransaction, mHandler).Delete(first.cursor, rows, cascades);
  }
  // Whoever hears of one may commit: by then all of them are to go.
  bool const defers = std::exchange(mTransaction.mDefersNotices, true);
  for (auto& [proxy, table] : mTables) mTransaction.DeleteHeld(table->cursor, table->rows);
  mTransaction.mDefersNotices = defers;
  mIsDone = true;
  if (defers) return 0;
  for (auto& [proxy, table] : mTables) {
    mTransaction.FindUse(*proxy).notices = 0;
    for (std::uint64_t const row : table->rows) {
      HBSerialKey<9> const key(row);
      mTransaction.NotifyDataChange(*proxy, DBTransaction::kRowsWent, &key, nullptr);
    }
  }
  return 0;
}

// With the locks of a host comes what others have changed, and whoever hears of that may end the transaction.
bool DBCascader::HoldsAll() {
  return std::all_of(mTables.begin(), mTables.end(), [&](auto const& known) {
    Table& table = *known.second;
    return std::all_of(table.rows.begin(), table.rows.end(), [&](std::uint64_t row) {
      table.cursor.Set(HBSerialKey<9>(row));
      return mTransaction.IsHeld(table.cursor);
    });
  });
}

// Each record goes through this once, so that relationships in a circle end.
DBError DBCascader::FollowAll() {
  for (bool goesOn = true; goesOn;) {
    goesOn = false;
    std::vector<Table*> waiting;
    for (auto& [proxy, table] : mTables) {
      if (!table->next.IsClear()) waiting.push_back(table.get());
    }
    mIsFollowing = true;
    for (Table* const table : waiting) {
      DBTempRidList reached(table->cursor.GetRecordFileUser());
      reached.Copy(table->next);
      table->next.Clear();
      if (DBError const error = Follow(*table, reached); error != 0) return error;
      goesOn = true;
    }
  }
  return 0;
}

// Then a record may have moved to one whose own had been looked for before, from one whose own were looked for later.
bool DBCascader::HaveOthersCommitted() {
  bool haveCommitted = false;
  std::set<DBHost*> asked;
  for (auto& [proxy, table] : mTables) {
    if (!table->commits) continue;
    if (DBHost* const host = proxy->GetFileUser().GetHost(); host && asked.insert(host).second)
      host->TakeNews();
    std::uint64_t const now = GetChanges(*proxy).GetCommitCount();
    haveCommitted = std::exchange(*table->commits, now) != now || haveCommitted;
  }
  return haveCommitted;
}

// Those that the handler lets stay are left out, with all that would have gone with them.
DBError DBCascader::Hold(Table& table, DBAbstractRidList& rows) {
  DBTempRidList left(table.cursor.GetRecordFileUser());
  DBRidListIter iterator(rows);
  Task task(kDeletingRecords, Task::kCancellable, 0, 0);
  bool const asks = rows.GetCount() > 1;
  if (asks) task.Begin();
  for (HBSerialKey<9> row; iterator.NextRid(row);) {
    bool isLeftOut = false;
    if (DBError const error = HoldRow(table, row, isLeftOut); error != 0) return error;
    if (isLeftOut) {
      left.Add(row);
    } else {
      table.rows.push_back(row.GetValue());
      if (!asks) continue;
      // An application that is told of it may end the transaction.
      bool const isHeld = mTransaction.IsHeld(table.cursor);
      if (!task.Continue() || isHeld != mTransaction.IsHeld(table.cursor)) return kErrorCancelled;
    }
  }
  if (!left.IsClear()) rows.PruneRids(left);
  return 0;
}

void DBCascader::Release(Table& table, DBAbstractRidList& rows) {
  if (rows.IsClear()) return;
  table.all.PruneRids(rows);
  std::erase_if(table.rows, [&](std::uint64_t row) { return rows.IsSet(HBSerialKey<9>(row)); });
  std::erase_if(table.held, [&](std::uint64_t row) {
    if (!rows.IsSet(HBSerialKey<9>(row))) return false;
    table.cursor.Set(HBSerialKey<9>(row));
    static_cast<void>(mTransaction.RemoveRow(table.cursor));
    return true;
  });
}

// When the handler lets pass that somebody else has the record, it is asked for again: it may be free a moment later. But two who delete may
// also wait for each other, and other errors stay as they are.
DBError DBCascader::HoldRow(Table& table, HBSerialKey<9> const& row, bool& isLeftOut) {
  constexpr int kMostAttempts = 200;
  constexpr std::uint32_t kPause = 50;  // milliseconds
  DBRecordCursor& cursor = table.cursor;
  cursor.Set(row);
  bool const wasHeld = mTransaction.IsHeld(cursor);
  std::optional<Task> waiting;
  for (int attempt = 1;; ++attempt) {
    DBError error = cursor.HoldRow(mTransaction, DBRecordCursor::kToDelete);
    if (error == 0) break;
    // Who may delete only some records hears that it is gone while another transaction of his has deleted it.
    if (mIsFollowing && error == kErrorNoRecord && !wasHeld && cursor.GetTableProxy().IsHeld(row.GetValue()))
      error = kErrorRecordInUse;
    // Somebody else has deleted it since it was found.
    isLeftOut = mIsFollowing && error == kErrorNoRecord;
    if (isLeftOut) return 0;
    if (!mHandler) return error;
    DBError const refusal = error;
    mHasAsked = true;
    mHandler->Process(error);
    if (error != 0) return error;
    isLeftOut = refusal == kErrorNoRecordAccess || refusal == kErrorNoRecord;
    if (isLeftOut) return 0;
    bool const isTaken =
        refusal == kErrorRecordInUse || refusal == kErrorTableInUse || refusal == kErrorSchemaInUse;
    if (!isTaken || attempt == kMostAttempts) return refusal;
    if (waiting) {
      Thread::Sleep(kPause);
    } else {
      waiting.emplace(0, Task::kCancellable, 0, 0).Begin();
    }
    if (!waiting->Continue()) return waiting->GetError();
    ++mWaits;
  }
  MemoryReserve const reserve;  // else it would stay held
  if (!wasHeld) table.held.push_back(row.GetValue());
  return 0;
}

std::vector<HBSerialKey<5>> DBCascader::GetOccurrences(DBFileUser& fileUser, DBTableProxy const& table) {
  DBTableAliasCatalog& aliases = fileUser.GetTableAliasCatalog();
  std::vector<HBSerialKey<5>> found;
  if (!fileUser.HasFile()) return found;
  if (&fileUser == &table.GetFileUser()) return aliases.GetAllLocalTableAliases(table.GetTableKey());
  DBMemberTypedIterator<DBTableAlias> members(aliases, DBCatalog::kByKey);
  members.SetIgnorePrivileges(true);
  while (DBTableAlias const* const alias = members.GetNext()) {
    std::shared_ptr<DBFileUser> owner;  // which nobody opens for this
    if (alias->IsExternalTable() && alias->GetBaseTableKey() == table.GetTableKey() &&
        fileUser.GetReferencedFileUser(alias->GetBaseTableFileKey(), owner, false) == 0 &&
        owner.get() == &table.GetFileUser())
      found.emplace_back(alias->GetKey());
  }
  return found;
}

// The records that go with these, by the relationships of every file that the session has open: others may
// refer to this one.
DBError DBCascader::Follow(Table& table, DBAbstractRidList& rows) {
  DBTableProxy const& proxy = table.cursor.GetTableProxy();
  if (rows.IsClear()) return 0;
  for (auto const& fileUser : proxy.GetFileUser().GetSession().GetFileUserListCopy()) {
    fileUser->FollowSchema();
    for (HBSerialKey<5> const& from : GetOccurrences(*fileUser, proxy)) {
      if (DBError const error = Follow(*fileUser, from, rows); error != 0) return error;
    }
  }
  return 0;
}

DBError DBCascader::Follow(DBFileUser& fileUser, HBSerialKey<5> const& from, DBAbstractRidList& rows) {
  for (auto const& [to, key] : DBTableAlias(fileUser.GetTableAliasCatalog(), from).GetLinks()) {
    DBRelation const relation(fileUser.GetRelationCatalog(), key);
    if (!relation.GetOption(DBRelation::kCascadeDeletes, relation.GetDirection(from))) continue;
    DBTableProxy& proxy = fileUser.GetTableProxy(to);
    // Records that can't be reached would stay behind.
    if (proxy.GetStatus() != 0) return kErrorNoRelatedTable;
    if (DBError const error = HoldRelated(fileUser, from, to, rows, FindTable(proxy)); error != 0)
      return error;
  }
  return 0;
}

// Another transaction of the session may have deleted a record or given it to somebody else, and still give that up. Its lock keeps
// those to whom the record belongs until then.
DBError DBCascader::AddTakenAway(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                                 DBAbstractRidList& rows, DBAbstractRidList& related) const {
  DBTableProxy& proxy = fileUser.GetTableProxy(to);
  auto& transactions = proxy.GetFileUser().GetSession().GetTransactionList();
  if (transactions.GetCount() < 2) return 0;
  auto const way = DBRelationWay::Find(fileUser, from, to);
  auto const back = DBRelationWay::Find(fileUser, to, from);
  if (!way || !back || !way->GetSteps()[0].TellsByAll() || !back->GetSteps()[0].TellsByAll()) return 0;
  auto const& predicates = way->GetSteps()[0].predicates;
  // Mostly something else has changed. Not all fields tell.
  bool const tellChanges = std::all_of(predicates.begin(), predicates.end(), [&](auto const& predicate) {
    DBField const field(proxy.GetFieldCatalog(), predicate.wanted);
    return field.GetMaxRepetitions() == 1 && !field.HasOptions(DBField::kUnstored);
  });
  auto const isTaken = [&](DBHeldRow const& held) {
    if (held.state != DBTransaction::kModified) return held.state == DBTransaction::kDeleted;
    return !tellChanges || std::any_of(predicates.begin(), predicates.end(), [&](auto const& predicate) {
      return held.Find(predicate.wanted) || held.FindStale(predicate.wanted);
    });
  };
  std::vector<std::uint64_t> taken;
  transactions.ForEach([&](DBTransaction const* other) {
    if (other == &mTransaction || !other->IsHeld(proxy.GetFileUser(), proxy.GetTableKey())) return true;
    other->ForEachHeld([&](DBTableProxy const& table, DBHeldRow const& held) {
      if (&table == &proxy && isTaken(held)) taken.push_back(held.row);
    });
    return true;
  });
  if (taken.empty()) return 0;
  DBRecordCursor stored(fileUser, to);
  stored.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors | DBCursor::kInFile);
  for (std::uint64_t const row : taken) {
    stored.Set(HBSerialKey<9>(row));
    DBError error;
    std::shared_ptr<DBRelatedSet> const owners = DBRelatedSet::Create(stored, from, 0, &error);
    if (error != 0) return error;
    DBTempRidList deleted(fileUser);
    deleted.AndRids(owners->GetRowIdList(), rows);
    if (!deleted.IsClear()) related.Add(HBSerialKey<9>(row));
  }
  return 0;
}

// Until a record is held, others may give it to somebody else, or add one: then they are looked for again. Another transaction of the
// session may also give up that it belongs here.
DBError DBCascader::HoldRelated(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                                DBAbstractRidList& rows, Table& table) {
  if (!sJoin) return kErrorNotPossible;
  DBTableProxy& proxy = table.cursor.GetTableProxy();
  DBTableChanges const& changes = GetChanges(proxy);
  if (!table.commits) table.commits = changes.GetCommitCount();
  DBTempRidList held(proxy.GetFileUser());
  for (bool goesOn = true; goesOn;) {
    std::uint64_t const commits = changes.GetCommitCount();
    int const waits = mWaits;
    DBTempRidList related(proxy.GetFileUser());
    if (DBError const error = sJoin(fileUser, from, to, rows, related); error != 0) return error;
    if (DBError const error = AddTakenAway(fileUser, from, to, rows, related); error != 0) return error;
    if (!held.IsClear()) {
      DBTempRidList strangers(proxy.GetFileUser());
      strangers.DiffRids(held, related);
      Release(table, strangers);
      held.PruneRids(strangers);
    }
    related.PruneRids(table.all);
    table.all.OrRids(related);
    goesOn = !related.IsClear();
    if (DBError const error = Hold(table, related); error != 0) return error;
    held.OrRids(related);
    goesOn = goesOn && (commits != changes.GetCommitCount() || waits != mWaits);
  }
  table.next.OrRids(held);
  return 0;
}

}  // namespace Velmar
