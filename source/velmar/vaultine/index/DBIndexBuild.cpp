#include <array>
#include <mutex>

#include "DBFileUser.h"
#include "DBRidList.h"
#include "support/Machine.h"
#include "support/Task.h"
#include "support/Workers.h"
#include "vaultine/index/DBIndexWriter.h"

namespace Velmar {

// Reading records and making their keys takes most of the time, so all processors do it. Each sorts what it
// has; then one thread merges these parcels and writes them, which goes from page to page. When the parcels
// fill the memory that they may take, they are written before the rest is read.

namespace {

constexpr std::size_t kMostMemory = 128 << 20;
constexpr std::uint32_t kRowsAtOnce = 1024;
constexpr std::uint32_t kKeysAtOnce = 20'000;  // in one hold of the file

class IndexBuilder {
public:
  IndexBuilder(HBFile* file, DBFileUser const& fileUser, DBField const& field, HBSerialKey<5> const& table,
               DBRidList& rows, std::uint8_t kinds, Task& task)
      : mFile(file),
        mFileUser(fileUser),
        mField(field.GetKey()),
        mType(field.GetDataType()),
        mRepeats(field.GetMaxRepetitions() > 1),
        mTable(table),
        mRowCount(rows.GetCount()),
        mRows(rows),
        mKeys(field, kinds, fileUser.GetLocale()),
        mTask(task),
        mParcels(static_cast<std::size_t>(std::max(1, Machine::GetProcessorCount()))) {}

  DBError Build() {
    WorkerPool workers(u"IndexBuilder", static_cast<unsigned>(mParcels.size()));
    bool const hasWorkers = mRowCount > std::int64_t{kRowsAtOnce} && workers.Start();
    while (!mHasAll && mTask.GetError() == 0) {
      if (hasWorkers) {
        for (DBIndexChanges& parcel : mParcels) workers.Post([this, &parcel] { Fill(parcel); });
        workers.Drain();
      } else {
        Fill(mParcels.front());
      }
      if (!mTask.Continue(mDone)) break;
      Write();
    }
    return mTask.GetError();
  }

private:
  std::uint32_t TakeRows(std::array<HBSerialKey<9>, kRowsAtOnce>& rows) {
    std::lock_guard const lock(mRowsMutex);
    std::uint32_t count = 0;
    while (count < kRowsAtOnce && !mHasAll) {
      if (mRows.NextRid(rows[count])) {
        ++count;
      } else {
        mHasAll = true;
      }
    }
    mDone += count;
    return count;
  }

  void Fill(DBIndexChanges& parcel) {
    HBKey<15> path;
    path.Concat(mTable, KItems);
    HBPosition const records(mFile, path);
    HBPosition record(records);
    DBIndexKeys keys(mKeys);
    DBTempDataPtr value;
    auto rows = std::make_unique<std::array<HBSerialKey<9>, kRowsAtOnce>>();
    while (parcel.GetMemory() < kMostMemory / mParcels.size()) {
      std::uint32_t const count = TakeRows(*rows);
      if (count == 0) break;
      for (std::uint32_t i = 0; i < count; ++i) {
        keys.Clear();
        ReadValues(records, record, (*rows)[i], *value, keys);
        keys.Finish();
        keys.AddTo(parcel, (*rows)[i].GetValue(), true);
      }
    }
    parcel.Sort();
  }

  void ReadValues(HBPosition const& records, HBPosition& record, HBSerialKey<9> const& row, DBData& value,
                  DBIndexKeys& keys) {
    HBKey<20> path;
    path.Concat(row, mField);
    auto const add = [&](HBPosition const& position, HBAbstractKey const& key) {
      if (value.Load(mFileUser, position, key, mType, 0, mTable) == 0) keys.Add(value);
    };
    if (!mRepeats) return add(records, path);
    if (!record.GetAnchor(records, row)) return;
    for (HBKey<10> const& key : FindRepetitions(record)) add(record, key);
  }

  std::vector<HBKey<10>> FindRepetitions(HBPosition& record) const {
    std::vector<HBKey<10>> found;
    if (record.NodeExists(mField)) found.emplace_back(mField);
    HBKey<255> key;
    while (record.GetNext(key) != HBPosition::kNoNode) {
      HBKey<10> owner;
      std::int16_t repetition = 1;
      DBFieldSpec::ExtractRepetition(key, owner, repetition);
      if (!(owner == mField)) break;
      found.emplace_back(key);
    }
    return found;
  }

  // Merges the parcels. What is written is no index until it has its counts, so a kill leaves nothing that
  // counts.
  void Write() {
    std::vector<std::size_t> next(mParcels.size(), 0);
    auto const first = [&] {
      std::size_t best = mParcels.size();
      for (std::size_t i = 0; i < mParcels.size(); ++i) {
        if (next[i] == mParcels[i].GetAll().size()) continue;
        if (best == mParcels.size() ||
            DBIndexChanges::IsBefore(mParcels[i], mParcels[i].GetAll()[next[i]], mParcels[best],
                                     mParcels[best].GetAll()[next[best]]))
          best = i;
      }
      return best;
    };
    HBPosition index;
    std::vector<DBIndexChanges::Change> sameKey;
    for (std::size_t from = first(); from < mParcels.size();) {
      FileLock const lock(mFile);
      index.SetAnchor(mFile, GetIndexPath(mTable, mField));
      int const kind = mParcels[from].GetAll()[next[from]].kind;
      DBIndexWriter writer(index, kind, mCounts[kind]);
      for (std::uint32_t keys = 0; keys < kKeysAtOnce && from < mParcels.size(); ++keys) {
        DBIndexChanges const& parcel = mParcels[from];
        DBIndexChanges::Change const& change = parcel.GetAll()[next[from]];
        if (change.kind != kind) break;
        std::string_view const key = parcel.GetKey(change);
        sameKey.clear();
        do {
          sameKey.push_back(mParcels[from].GetAll()[next[from]++]);
          from = first();
        } while (from < mParcels.size() && mParcels[from].GetAll()[next[from]].prefix == change.prefix &&
                 mParcels[from].GetKey(mParcels[from].GetAll()[next[from]]) == key);
        writer.Write(key, sameKey);
      }
      mCounts[kind] = writer.GetCounts();
    }
    for (DBIndexChanges& parcel : mParcels) parcel.Clear();
  }

public:
  DBIndexCounts const& GetCounts(int kind) const noexcept { return mCounts[kind]; }

private:
  HBFile* const mFile;
  DBFileUser const& mFileUser;
  HBSerialKey<5> const mField;
  DBDataType const mType;
  bool const mRepeats;
  HBSerialKey<5> const mTable;
  std::int64_t const mRowCount;
  std::mutex mRowsMutex;
  DBRidListIter mRows;
  bool mHasAll = false;
  std::int64_t mDone = 0;
  DBIndexKeys const mKeys;
  Task& mTask;
  std::vector<DBIndexChanges> mParcels;
  DBIndexCounts mCounts[DBIndexTree::kKinds];
};

}  // namespace

DBError DBIndexTree::Build(DBFileUser const& fileUser, DBField const& field, DBRidList& rows,
                           std::uint8_t kinds, Task& task) {
  Delete(kinds);
  IndexBuilder builder(mFile, fileUser, field, mTable, rows, kinds, task);
  DBError const error = builder.Build();
  if (error != 0) {
    Delete(kinds);
    return error;
  }
  FileLock const lock(mFile);
  HBPosition index;
  index.SetAnchor(mFile, mPath);
  for (int kind = 0; kind < kKinds; ++kind) {
    if (kinds >> kind & 1) builder.GetCounts(kind).Write(index, kind);
  }
  return 0;
}

}  // namespace Velmar
