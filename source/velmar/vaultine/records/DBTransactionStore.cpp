#include <algorithm>
#include <exception>
#include <functional>
#include <string>
#include <utility>

#include "vaultine/accounts/DBSharing.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/DBUniqueValues.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kWritten[] = {0, 0x0101, 0x0201, 0x0401};  // what others are told, by state

// Puts the values of a record in place. A record without values has a node all the same.
bool StoreRow(HBRowWriter& writer, HBPosition const& rows, DBHeldRow const& held, HBPosition const& copies,
              DBTableProxy const& table) {
  HBSerialKey<9> const row(held.row);
  bool const isNew = held.state == DBTransaction::kNew;
  if (!held.hasFiles &&
      (isNew ? writer.Put(row, held.GetNodes()) : writer.Patch(row, held.GetNodes(), KModCount)))
    return true;
  writer.Pause();
  HBPosition record;
  if (isNew) {
    record.PutAnchor(rows, row);
  } else {
    record.SetAnchor(rows, row);
    HBSerialKey<9> changes(0);
    record.Get(KModCount, changes);
    changes.IncrementSerialKey(1);
    record.Put(KModCount, changes);
  }
  bool stored = true;
  for (DBRowValues::Value const value : held) {
    HBKey<10> const key = value.GetKey();
    switch (value.GetKind()) {
      case DBRowValues::kBytes:
      case DBRowValues::kBranch:
        record.PutTrees(value.GetTree());
        break;
      case DBRowValues::kInFile: {
        HBKey<255> source;
        source.Concat(table.GetCopyPath(held.row), key);
        stored = record.CopyFrom(copies, source, key, 0, nullptr) && stored;
        break;
      }
      default:
        record.Delete(key);
    }
  }
  return stored;
}

// What a commit brings into one file.
struct FilePart : DBCommitLine::Entry {
  DBFile* file = nullptr;
  std::vector<DBRidList*> lists;                                // of its tables
  std::vector<std::pair<HBSerialKey<5>, DBTableFacts*>> grown;  // tables with new records
  std::function<DBError()> write;
  DBError error;
};

// Parts of several commits have the same tables. Each of them is whole in the file or not there, since all are one
// change.
void WriteParts(std::vector<DBCommitLine::Entry*> const& parts) {
  FilePart const& first = static_cast<FilePart&>(*parts.front());
  for (DBRidList* const list : first.lists) list->Grab();
  HBWholeChange change(first.file);
  try {
    std::vector<std::pair<HBSerialKey<5>, DBTableFacts*>> grown;
    for (DBCommitLine::Entry* const entry : parts) {
      FilePart& part = static_cast<FilePart&>(*entry);
      part.error = part.write();
      if (!part.grown.empty()) grown = part.grown;
    }
    for (DBRidList* const list : first.lists) list->Flush(false);
    for (auto const& [table, facts] : grown) facts->StoreRowIds(first.file, table);
  } catch (std::exception const&) {
    first.file->ForceClose(kErrorReadWrite);  // half of it must not stay, and others wait for their parts
  }
  // A disk that fails in the midst of it takes the whole change with it.
  if (DBError const closed = change.End(); closed != 0) {
    for (DBCommitLine::Entry* const entry : parts) static_cast<FilePart&>(*entry).error = closed;
  }
  for (DBRidList* const list : first.lists) list->Release();
}

// Of the pages that change with those records of a table which are there already. Neighbours share them.
std::uint64_t GetChangedSize(HBFile& file, HBSerialKey<5> const& table, DBHeldRows const& held) {
  constexpr std::size_t kSamples = 16;
  constexpr std::uint64_t kPage = 4096;
  std::size_t const count = held.GetCount() - static_cast<std::size_t>(held.made);
  std::uint64_t average = kPage;
  if (std::size_t const step = count / kSamples; step >= kSamples) {
    HBKey<15> records;
    records.Concat(table, KItems);
    HBPosition rows(&file, records);
    std::string nodes;
    std::size_t at = 0;
    for (DBHeldRow const& one : held) {
      if (one.state != DBTransaction::kNew && at++ % step == 0)
        static_cast<void>(rows.ReadTree(HBSerialKey<9>(one.row), nodes, 1 << 20));
    }
    average = nodes.size() / kSamples;
  }
  std::uint64_t size = 0;
  std::uint64_t last = 0;
  for (DBHeldRow const& one : held) {
    bool const isDeleted = one.state == DBTransaction::kDeleted;
    if (one.state == DBTransaction::kNew || (!isDeleted && one.IsEmpty())) continue;
    std::uint64_t const own = std::min(kPage, (one.row - std::exchange(last, one.row)) * average);
    size += isDeleted ? std::max(own, average) : own;
  }
  return size;
}

}  // namespace

// A flush needs room for all pages that have changed, beside the file, and then for the new ones in it. Where it finds none it is tried
// again and again, and whoever closes the file meanwhile leaves what it has beside the file to the next opening, or else loses it.
DBError DBTransaction::File::TakeRoom() {
  if (fileUser->IsRemote()) return 0;
  DBFile& main = *fileUser->GetMainFile();
  std::uint64_t entered = longSize;
  std::uint64_t changed = 0;
  for (auto const& [key, table] : tables) {
    if (table.proxy->HasOwnRecords()) continue;
    for (DBHeldRow const& held : table) entered += held.GetNodes().size();
    if (table.GetCount() != table.made) changed += GetChangedSize(main, key, table);
    if (table.follower) changed += table.follower->GetRoom();
  }
  std::uint64_t const made = entered * 5 / 4;  // pages are not quite full
  return changed + made == 0 ? DBError() : DBLockMgr::TakeRoomToFlush(main, changed, made, &room);
}

// Those that lie in the temporary file. One that can't be read there any more has to show before the first byte of the
// database changes.
DBError DBTransaction::File::CheckLongValues() {
  HBFile* const copies = fileUser->GetTempFile();
  longSize = 0;
  for (auto const& [key, table] : tables) {
    for (DBHeldRow const& held : table) {
      if (!held.hasFiles) continue;
      for (DBRowValues::Value const value : held) {
        if (value.GetKind() != DBRowValues::kInFile) continue;
        HBKey<255> path;
        path.Concat(table.proxy->GetCopyPath(held.row), value.GetKey());
        HBPosition copy(copies, KNull);
        HBPosition::NodeState const state = copy.Get(path);
        if (state == HBPosition::kBranchNode && copy.GetAnchor(copies, path))
          longSize += static_cast<std::uint64_t>(copy.SizeOfBelow());  // which reads all of it
        if (state == HBPosition::kNoNode || !copies->IsOpen()) return kErrorReadWrite;
      }
    }
  }
  return 0;
}

// Indexes are changed by cursors of its own session, and large commits would keep the others waiting.
bool DBTransaction::File::CanBeWrittenByOthers() const {
  constexpr std::size_t kMostRows = 1000;
  if (tables.size() != 1) return false;
  auto const& [key, table] = *tables.begin();
  return !table.proxy->HasOwnRecords() && !table.follower && table.GetCount() <= kMostRows;
}

void DBTransaction::SetAddition(std::function<void(DBFile&)> write) { mMemory->addition = std::move(write); }

DBTransaction::File::Joint::Joint(DBTransaction& transaction) {
  std::vector<HBFile*> changed;
  for (auto const& file : transaction.mFiles) {
    if (file->fileUser->IsRemote() || !file->fileUser->HasFile() || !file->ChangesFile() ||
        !file->HasChanges(nullptr))
      continue;
    DBFile& main = *file->fileUser->GetMainFile();
    mFiles.push_back(file.get());
    if (std::find(changed.begin(), changed.end(), &main) == changed.end()) changed.push_back(&main);
    for (auto const& [key, table] : file->tables) {
      if (!table.proxy->HasOwnRecords()) mLists.push_back(&main.GetMasterRecList(key));
    }
  }
  if (changed.size() < 2) {
    mFiles.clear();
    mLists.clear();
    return;
  }
  // Whoever keeps one of them busy for long keeps nobody from the others: this waits for him before it has anything.
  HJointFiles::Grab(changed);
  for (HBFile* const file : changed) file->WriterRelease();
  std::sort(mLists.begin(), mLists.end(), std::less<>());
  for (DBRidList* const list : mLists) list->Grab();
  mChange.emplace(changed);
  for (File* const file : mFiles) file->isJoint = true;
}

DBTransaction::File::Joint::~Joint() {
  for (File* const file : mFiles) file->isJoint = false;
  mChange.reset();
  for (DBRidList* const list : mLists) list->Release();
}

DBError DBTransaction::Store(File& file) {
  FilePart part;
  part.file = file.fileUser->GetMainFile();
  part.write = [&] {
    file.KeepFormerRows();
    DBError const error = file.Write();
    if (mMemory->addition && file.ChangesFile()) mMemory->addition(*part.file);
    part.file->TouchRecordStamp();
    TellOthers(file);
    return error;
  };
  for (auto const& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    part.lists.push_back(&part.file->GetMasterRecList(key));
    if (table.made != 0) part.grown.emplace_back(key, &table.proxy->GetFacts());
  }
  std::sort(part.lists.begin(), part.lists.end(), std::less<>());
  file.Prepare(*this);
  if (!file.ChangesFile()) {  // which may be one that can't be changed
    part.error = part.write();
  } else if (!file.isJoint && file.CanBeWrittenByOthers()) {
    file.tables.begin()->second.proxy->GetFacts().GetCommitLine().Write(part, WriteParts);
  } else {
    WriteParts({&part});
  }
  return part.error;
}

// For those who read the tables as they were before this commit.
void DBTransaction::File::KeepFormerRows() const {
  for (auto const& [key, table] : tables) {
    if (table.proxy->HasOwnRecords() || !table.proxy->GetFacts().GetReaders()->HasAny()) continue;
    std::vector<std::uint64_t> rows;
    WrittenRows made;
    for (DBHeldRow const& held : table) {
      if (held.state == kNew) {
        made.Add(held);
      } else if (held.state == kDeleted || !held.IsEmpty()) {
        rows.push_back(held.row);
      }
    }
    HBKey<15> path;
    path.Concat(key, KItems);
    HBPosition const records(fileUser->GetMainFile(), path);
    table.proxy->GetFacts().GetReaders()->ForEach([&](DBFormerRows& reader) {
      for (WrittenRows::Range const& range : made.ranges) reader.KeepNew(range.first, range.last);
      if (!rows.empty()) reader.Keep(records, rows);
    });
  }
}

// Others wait while a commit has the file. So new records are brought into their form before, unless they are too many.
void DBTransaction::File::Prepare(DBTransaction& transaction) {
  constexpr std::size_t kMostBytes = 1 << 20;
  for (auto& [key, table] : tables) {
    for (DBHeldRow& held : table) {
      if (held.state != kNew || held.hasFiles) continue;
      if (table.readyRows.IsFull(kMostBytes)) break;
      table.readyRows.Add(held);
      table.written.Add(held);
      ++table.readyCount;
    }
    if (table.proxy->HasOwnRecords() || table.made == 0) continue;
    transaction.ReturnRowIds(transaction.FindUse(*table.proxy));
    table.proxy->GetFacts().NoteCount(fileUser->GetSessionID(), table.made);
  }
}

DBError DBTransaction::File::Write() {
  for (auto& [key, table] : tables) {
    if (!table.follower) continue;
    static_cast<void>(table.ForEachChange([](DBRecordFollower& follower, DBRecordChange const& change) {
      follower.Follow(change);
      return DBError();
    }));
  }
  DBError error;
  for (auto& [key, table] : tables) error.Set(WriteTable(key, table));
  return error;
}

DBError DBTransaction::File::WriteTable(HBSerialKey<5> const& key, Table& table) {
  constexpr std::size_t kMostBytes = 32 << 10;  // at once, of those that are not ready
  if (table.proxy->IsForeignTable()) return 0;  // their source has them
  DBFile& main = *fileUser->GetMainFile();
  HBPosition const copies(fileUser->GetTempFile(), KNull);
  bool const isTemporary = table.proxy->HasOwnRecords();
  HBFile* const where = isTemporary ? fileUser->GetTempFile() : &main;
  DBRidList* const list = isTemporary ? nullptr : &main.GetMasterRecList(key);
  if (list && !list->IsValid()) {  // that of a deleted table, whose key this one has
    HBKey<15> path;
    path.Concat(key, KMasterList);
    list->Initialize(HBPosition(&main, KNull), path, true);
  }
  HBKey<15> records;
  records.Concat(key, KItems);
  HBPosition rows(where, records);
  HBRowWriter writer(rows);
  std::vector<HBSerialKey<9>> deleted;
  DBError error;
  auto const storeRow = [&](DBHeldRow const& held) {
    if (StoreRow(writer, rows, held, copies, *table.proxy)) return;
    // Half a commit must not reach the disk, and a closed file keeps what it had before.
    where->ForceClose(kErrorReadWrite);
    error = kErrorReadWrite;
  };
  table.readyRows.Store(writer, storeRow);
  NewRows made;
  auto const storeMade = [&] {
    made.Store(writer, storeRow);
    made.Clear();
  };
  std::size_t ready = table.readyCount;  // the first ones of their kind
  bool const areAllReady = ready == table.GetCount();
  for (auto at = areAllReady ? table.end() : table.begin(); !(at == table.end()); ++at) {
    DBHeldRow& held = *at;
    if (ready > 0 && held.state == kNew && !held.hasFiles) {
      --ready;
      continue;
    }
    if (held.state == kModified && held.IsEmpty()) continue;
    if (held.isUnlocked && held.state != kDeleted && list && !list->IsSet(HBSerialKey<9>(held.row))) continue;
    table.written.Add(held);
    if (held.state == kDeleted) {
      deleted.emplace_back(held.row);
    } else if (held.state == kNew && !held.hasFiles) {
      if (made.IsFull(kMostBytes)) storeMade();
      made.Add(held);
    } else {
      storeMade();
      storeRow(held);
    }
  }
  storeMade();
  for (std::span<HBSerialKey<9> const> left(deleted); !left.empty();) {
    std::size_t const gone = writer.Delete(left);
    if (gone == 0) {
      writer.Pause();
      rows.Delete(left.front());
    }
    left = left.subspan(std::max<std::size_t>(gone, 1));
  }
  for (WrittenRows::Range const& range : table.written.ranges) {
    if (!list || range.state == kModified) continue;
    if (range.state == kNew) {
      list->AddRange(HBSerialKey<9>(range.first), static_cast<std::int64_t>(range.last - range.first + 1));
    } else {
      for (std::uint64_t row = range.first; row <= range.last; ++row) list->Remove(HBSerialKey<9>(row));
      table.proxy->GetFacts().NoteDeleted(&main, key, range.first, range.last);
    }
  }
  return error;
}

// Others hear of it, unless there are none: as long as the file is held, so that whoever reads something new can know that
// there is news.
void DBTransaction::TellOthers(File& file) {
  bool hasListeners = false;
  LockMutex const telling(file.fileUser->GetMainFile()->GetTellingMutex());
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    DBTableChanges& others = file.fileUser->GetMainFile()->GetTableChanges(key);
    if (others.HasOthers() && !table.written.ranges.empty()) {
      DBNotifyLists changes;
      for (WrittenRows::Range const& range : table.written.ranges)
        changes.Add(range.first, range.last, kWritten[range.state]);
      others.Add(file.fileUser->GetSessionID(), changes);
      hasListeners = true;
    }
    others.CountCommit();
  }
  if (hasListeners) DBSharing::Get().Announce();
}

void DBTransaction::Release(Table& table) {
  for (DBHeldRow const& held : table) DeleteCopies(*table.proxy, held);
  table.proxy->TouchChangeCount();
  table.proxy->TouchDirtyCount();
  table.PruneDeleted();
  if (IsTempTableKey(table.proxy->GetTableKey())) DBUniqueValues::NoteStored(*table.proxy, table);
}

}  // namespace Velmar
