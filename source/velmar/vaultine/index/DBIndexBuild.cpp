/*
 * Builds the index of one field from a list of records. Run first drops what was there; then
 * Builder reads rounds of records into parcels, merges and writes them, and after each round takes
 * in what commits have noted. The first round is written as ready-made nodes, later ones are added
 * entry by entry. The counts gathered on the way are written last, once commits are kept off,
 * because only they make an index of the entries. Writers lock the file for one stretch at a time,
 * not for the whole build.
 */
#include "vaultine/index/DBIndexBuild.h"

#include <mutex>
#include <set>

#include "DBFileUser.h"
#include "DBRidList.h"
#include "support/Machine.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "support/Workers.h"
#include "vaultine/btree/HBRowReader.h"
#include "vaultine/btree/HPosInfo.h"
#include "vaultine/index/DBIndexNotes.h"
#include "vaultine/index/DBIndexWriter.h"
#include "vaultine/index/KeyBytes.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/rowlists/StoredRows.h"

namespace Velmar {

// All processors read records, make their keys and sort what they have. These parcels are then cut into ranges of keys, and all
// processors merge these and make of each the nodes that the file will have, so that the one thread which writes has little
// to do but fill pages. When the parcels fill the memory that they may take, they are written before the rest is read; what
// is written later finds its place among the former entries.

namespace {

constexpr std::size_t kMostMemory = 128 << 20;
// A worker takes up to this many rows in one hold of mRowsMutex. A build of no more rows than this
// starts no workers.
constexpr std::uint32_t kRowsAtOnce = 1024;
constexpr std::size_t kChangesAtOnce = 20'000;  // in one hold of the file, for which all who read there wait
constexpr std::size_t kBytesAtOnce = 256 << 10;

// Goes through the changes of several parcels in their common order.
class Merge {
public:
  // The changes from next up to but without end are still to come. The parcel must be sorted, and
  // must stay as it is while the merge is used, since mKey is only a view.
  struct Source {
    DBIndexChanges const* parcel;
    std::size_t next;
    std::size_t end;
  };
  explicit Merge(std::vector<Source> sources) : mSources(std::move(sources)) { FindFirst(); }

  // All changes of the next key.
  bool Next() {
    mChanges.clear();
    if (mFirst == mSources.size()) return false;
    // This refers to the change in its parcel, so it still means the first of the group after
    // FindFirst has moved mFirst on.
    DBIndexChanges::Change const& change = GetFirst();
    mKind = change.kind;
    mKey = mSources[mFirst].parcel->GetKey(change);
    do {
      mChanges.push_back(GetFirst());
      ++mSources[mFirst].next;
      FindFirst();
    } while (mFirst < mSources.size() && GetFirst().prefix == change.prefix &&
             mSources[mFirst].parcel->GetKey(GetFirst()) == mKey);
    return true;
  }
  int GetKind() const noexcept { return mKind; }
  std::string_view GetKey() const noexcept { return mKey; }
  std::vector<DBIndexChanges::Change> const& GetChanges() const noexcept { return mChanges; }

private:
  DBIndexChanges::Change const& GetFirst() const noexcept {
    return mSources[mFirst].parcel->GetAll()[mSources[mFirst].next];
  }
  void FindFirst() noexcept {
    mFirst = mSources.size();
    for (std::size_t i = 0; i < mSources.size(); ++i) {
      Source const& source = mSources[i];
      if (source.next == source.end) continue;
      if (mFirst == mSources.size() ||
          DBIndexChanges::IsBefore(*source.parcel, source.parcel->GetAll()[source.next],
                                   *mSources[mFirst].parcel, GetFirst()))
        mFirst = i;
    }
  }

  std::vector<Source> mSources;
  std::size_t mFirst = 0;
  int mKind = 0;
  std::string_view mKey;
  std::vector<DBIndexChanges::Change> mChanges;
};

// Entries with neighbouring keys as the file will have them.
class EntryRange {
public:
  // Nodes of one kind, or the rows of an entry that fills pages of its own.
  struct Piece {
    int kind;
    HBKey<225> entry;  // KNull: the nodes are entries
    std::string nodes;
  };

  void Make(Merge merge) {
    constexpr std::size_t kMostOfEntry = 1000;
    std::string list;
    std::vector<std::uint64_t> rows;
    while (merge.Next()) {
      rows.clear();
      for (DBIndexChanges::Change const& change : merge.GetChanges()) rows.push_back(change.row);
      list.clear();
      AppendStoredRows(list, rows);
      std::string_view const key = merge.GetKey();
      // A key with 3 rows adds 3 to total and 1 to unique. CutSources leaves each key in one
      // range, so none is counted twice in a round.
      if (IsCountedIndexKey(key)) {
        mCounts[merge.GetKind()].total += static_cast<std::int64_t>(rows.size());
        ++mCounts[merge.GetKind()].unique;
      }
      if (mPieces.empty() || mPieces.back().kind != merge.GetKind() || !mPieces.back().entry.IsEmpty() ||
          mPieces.back().nodes.size() > kBytesAtOnce)
        mPieces.push_back({merge.GetKind(), KNull, {}});
      // Of a long list only the first node comes with the entry.
      std::size_t size = list.size();
      // Of a list of 5000 bytes whose first node has 900, the entry gets 900 and a piece of its
      // own the other 4100. That piece comes behind the entry, which must be in the file before
      // Write can go below it.
      if (size > kMostOfEntry) size = HNode(reinterpret_cast<unsigned char const*>(list.data())).Size();
      auto const* const bytes = reinterpret_cast<unsigned char const*>(key.data());
      // Good only until the push_back below, which may move the pieces.
      std::string& nodes = mPieces.back().nodes;
      HNode::OpenList(nodes, HSubKey(bytes, static_cast<std::uint32_t>(key.size())));
      nodes.append(list, 0, size);
      HNode::CloseList(nodes);
      if (size < list.size())
        mPieces.push_back(
            {merge.GetKind(), HBKey<225>(bytes, static_cast<std::int32_t>(key.size())), list.substr(size)});
    }
  }
  std::vector<Piece> const& GetPieces() const noexcept { return mPieces; }
  DBIndexCounts const& GetCounts(int kind) const noexcept { return mCounts[kind]; }

private:
  std::vector<Piece> mPieces;
  DBIndexCounts mCounts[DBIndexTree::kKinds];
};

// Finds go on in a file that somebody has deleted, so that people can copy what they need, and an index may go with it.
DBError TakeRoomToFlush(HBFile& file, std::uint64_t changed, std::uint64_t made,
                        std::shared_ptr<void>& kept) {
  return file.GetHardLinkCount() == 0 ? DBError() : DBLockMgr::TakeRoomToFlush(file, changed, made, &kept);
}

}  // namespace

// Does the work behind DBIndexBuild. In Fill each worker has a parcel to itself and shares the row
// list, which mRowsMutex guards; in merging each task has a range to itself. Whatever needs
// several parcels or ranges waits for Drain.
class DBIndexBuild::Builder {
public:
  Builder(HBFile* file, DBFileUser const& fileUser, DBField const& field, HBSerialKey<5> const& table,
          DBAbstractRidList& rows, std::uint8_t kinds, Others const& others, DBIndexNotes* notes)
      : mFile(file),
        mFileUser(fileUser),
        mField(field.GetKey()),
        mType(field.GetDataType()),
        mRepeats(field.GetMaxRepetitions() > 1),
        mTable(table),
        mRowCount(rows.GetCount()),
        mRows(rows),
        mKeys(field, kinds, fileUser.GetLocale()),
        mOthers(others),
        mNotes(notes),
        mParcels(static_cast<std::size_t>(std::max(1, Machine::GetProcessorCount() / others.count))) {}

  DBError Build(Task& task) {
    WorkerPool workers(u"IndexBuilder", static_cast<unsigned>(mParcels.size()));
    bool const hasWorkers = mRowCount > std::int64_t{kRowsAtOnce} && workers.Start();
    while (!mHasAll && task.GetError() == 0) {
      if (hasWorkers) {
        for (DBIndexChanges& parcel : mParcels) workers.Post([this, &parcel] { Fill(parcel); });
        // Nobody may still fill when the parcels are merged, and mHasAll and mDone are read here
        // without the mutex.
        workers.Drain();
      } else {
        Fill(mParcels.front());
      }
      if (!task.Continue(mDone)) break;
      bool const isFirst = !std::exchange(mHasWritten, true);
      // Comes before TakeRoom, which measures the ranges and takes their absence for a later
      // round.
      if (isFirst) MakeRanges(hasWorkers ? &workers : nullptr);
      std::shared_ptr<void> room;  // others flush the file meanwhile
      if (DBError const error = TakeRoom(room); error != 0) return error;
      mOthers.write([&] { isFirst ? WriteRanges() : AddToEntries(GetSources()); });
      // Without this the next Fill could find its parcel full and take no rows.
      for (DBIndexChanges& parcel : mParcels) parcel.Clear();
      FollowCommits();
      if (!mFile->IsOpen()) return kErrorFileClosed;
    }
    if (task.GetError() != 0) return task.GetError();
    // Soon commits have to wait until the index has all of theirs, so little is to be left then. Perhaps they are faster.
    constexpr std::size_t kFew = 1000;
    std::size_t last = SIZE_MAX;
    // Goes on while a round has more than kFew changes and less than half of the round before:
    // after 8000 and 3000 it stops at 900, and after 8000 it also stops at 5000, since commits
    // then come too fast to catch up with.
    for (std::size_t count; (count = FollowCommits()) > kFew && count < last / 2;) last = count;
    return 0;
  }

  // What they have changed of records that are filed already comes behind these. Answers how many there were.
  std::size_t FollowCommits() {
    if (!mNotes) return 0;
    DBIndexChanges all;
    for (DBIndexChanges const& changes : mNotes->Take()) all.Add(changes);
    // Merge expects sorted changes. With none at all AddToEntries returns without locking the
    // file.
    all.Sort();
    AddToEntries({{&all, 0, all.GetAll().size()}});
    return all.GetAll().size();
  }

  bool FilesAllWithin(HBAbstractKey const& first, HBAbstractKey const& last) {
    DBIndexChanges& made = mParcels.front();
    Fill(made);
    // A record may have several keys in the range and counts once. If the parcel is full before
    // all rows are read, the count falls short and the answer is false.
    std::set<std::uint64_t> within;
    for (DBIndexChanges::Change const& change : made.GetAll()) {
      HBKey<225> const key = KeyOf<225>(made.GetKey(change));
      if (first <= key && key <= last) within.insert(change.row);
    }
    return mRowCount == static_cast<std::int64_t>(within.size());
  }

private:
  void TakeRows(std::vector<std::uint64_t>& rows) {
    std::lock_guard const lock(mRowsMutex);
    rows.clear();
    for (HBSerialKey<9> row; rows.size() < kRowsAtOnce && !mHasAll;) {
      if (mRows.NextRid(row)) {
        rows.push_back(row.GetValue());
      } else {
        mHasAll = true;
      }
    }
    mDone += static_cast<std::int64_t>(rows.size());
  }

  void Fill(DBIndexChanges& parcel) {
    HBKey<15> path;
    path.Concat(mTable, KItems);
    HBPosition const records(mFile, path);
    HBRowReader reader;
    constexpr unsigned char kLongestColumn = 4;
    if (!mRepeats && mField[1] <= kLongestColumn) reader = HBRowReader(records, {HBKey<10>(mField)});
    HBPosition record(records);
    DBIndexKeys keys(mKeys);
    DBTempDataPtr value;
    std::vector<std::uint64_t> rows;
    // The limit is looked at between batches, so a parcel can pass it by the keys of up to 1024
    // rows.
    while (parcel.GetMemory() < mMostInParcel) {
      TakeRows(rows);
      if (rows.empty()) break;
      reader.Read(rows);
      std::size_t next = 0;
      for (std::uint64_t const row : rows) {
        keys.Clear();
        // The reader may lack some rows but must have the rest in the same order. If it has 5 and
        // 7 of the rows 5, 6 and 7, next stays at 7 while ReadValues fetches 6.
        bool const isRead = next < reader.GetRows().size() && reader.GetRows()[next] == row;
        HBRowReader::Value const found =
            isRead ? reader.Get(next++, 0) : HBRowReader::Value{HBRowReader::kBranch, {}};
        if (found.state == HBRowReader::kBranch) {
          ReadValues(records, record, HBSerialKey<9>(row), *value, keys);
        } else if (found.state == HBRowReader::kValue &&
                   value->LoadBytes(mFileUser, found.bytes, mType) == 0) {
          keys.Add(*value);
        }
        keys.Finish();
        // The notes are asked after the record has been read, so a row that has got into them
        // meanwhile is left out too.
        if (!mNotes || !mNotes->HasRow(row)) keys.AddTo(parcel, row, true);
      }
    }
    // Merge and the binary search in CutSources rely on this order.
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

  // What is written is no index until it has its counts, so a kill leaves nothing that counts.
  void MakeRanges(WorkerPool* workers) {
    // With workers, 8 parcels give 32 ranges, so a worker done with a short one can take up
    // another. The tasks refer to the elements, so the vector must not grow before Drain.
    mRanges = std::vector<EntryRange>(workers ? 4 * mParcels.size() : 1);
    std::vector<Merge::Source> sources = GetSources();
    for (std::size_t i = 0; i < mRanges.size(); ++i) {
      std::vector<Merge::Source> part = sources;
      if (i + 1 < mRanges.size()) CutSources(part, i + 1, mRanges.size());
      // Each range begins where the one before it ended, and the last is not cut, so no change is
      // left out or taken twice.
      for (std::size_t k = 0; k < sources.size(); ++k) sources[k].next = part[k].end;
      // The task gets a copy of part, since the loop may be at the next range before it runs. If
      // it cannot be posted, the range is made on this thread.
      auto const make = [&range = mRanges[i], part] { range.Make(Merge(part)); };
      if (!workers || !workers->Post(make)) make();
    }
    if (workers) workers->Drain();
  }
  void WriteRanges() {
    for (EntryRange& range : mRanges) {
      for (EntryRange::Piece const& piece : range.GetPieces()) Write(piece);
      for (int kind = 0; kind < DBIndexTree::kKinds; ++kind) {
        mCounts[kind].total += range.GetCounts(kind).total;
        mCounts[kind].unique += range.GetCounts(kind).unique;
      }
      range = {};
    }
    mRanges.clear();
  }
  // For what is about to be written.
  DBError TakeRoom(std::shared_ptr<void>& kept) const {
    std::uint64_t changed = 0;
    std::uint64_t made = 0;
    for (EntryRange const& range : mRanges) {
      // Nodes count with a quarter more, so 4000 bytes ask for room of 5000.
      for (EntryRange::Piece const& piece : range.GetPieces()) made += piece.nodes.size() / 4 * 5;
    }
    if (mRanges.empty()) {  // it finds its place among all that is there
      changed =
          HPosInfo::CountDataPages(*mFile, GetIndexPath(mTable, mField)) * std::uint64_t{HPage::kBlockSize};
      for (DBIndexChanges const& parcel : mParcels) made += parcel.GetMemory();
    }
    return TakeRoomToFlush(*mFile, changed, made, kept);
  }
  std::vector<Merge::Source> GetSources() const {
    std::vector<Merge::Source> sources;
    for (DBIndexChanges const& parcel : mParcels) sources.push_back({&parcel, 0, parcel.GetAll().size()});
    return sources;
  }
  // Ends them before the key that stands at some part of the largest parcel.
  void CutSources(std::vector<Merge::Source>& sources, std::size_t part, std::size_t parts) const {
    DBIndexChanges const& largest =
        *std::max_element(mParcels.begin(), mParcels.end(),
                          [](auto const& a, auto const& b) { return a.GetAll().size() < b.GetAll().size(); });
    if (largest.IsEmpty()) return;
    // Of 1000 changes and 4 parts, part 3 stands at 750. MakeRanges passes a part below parts, so
    // the index is in range.
    DBIndexChanges::Change first = largest.GetAll()[largest.GetAll().size() * part / parts];
    // No row is less than 0, so the cut comes before all rows of the key, and a key that several
    // parcels have stays in one range.
    first.row = 0;
    for (Merge::Source& source : sources) {
      auto const all = source.parcel->GetAll();
      // The search begins at next, so an end never lies before its start. If two cuts fall on the
      // same key, the range between them is merely empty.
      source.end = static_cast<std::size_t>(
          std::partition_point(all.begin() + static_cast<std::ptrdiff_t>(source.next), all.end(),
                               [&](DBIndexChanges::Change const& change) {
                                 return DBIndexChanges::IsBefore(*source.parcel, change, largest, first);
                               }) -
          all.begin());
    }
  }

  void Write(EntryRange::Piece const& piece) {
    for (std::string_view rest = piece.nodes; !rest.empty();) {
      // Taken anew for each turn, so that others can get at the file between two of them.
      FileLock const lock(mFile);
      HBPosition list;
      list.SetAnchor(mFile, GetIndexPath(mTable, mField));
      list.SetAnchor(HBPosition(list), HBKey<2>(piece.kind));
      if (!piece.entry.IsEmpty()) list.SetAnchor(HBPosition(list), piece.entry);
      rest.remove_prefix(HBRowWriter(list).PutTrees(rest));
      if (rest.empty()) break;
      // One that finds no place like this: the usual way makes it.
      std::size_t const size =
          HNode::SizeOfTree(reinterpret_cast<unsigned char const*>(rest.data()), rest.size());
      list.PutTrees(rest.substr(0, size));
      rest.remove_prefix(size);
    }
  }

  void AddToEntries(std::vector<Merge::Source> sources) {
    Merge merge(std::move(sources));
    bool isFirst = true;
    for (bool hasMore = merge.Next(); hasMore;) {
      // Who takes the file again at once is faster than those who have to wake up for it.
      if (!std::exchange(isFirst, false)) Thread::Sleep(1);
      FileLock const lock(mFile);
      HBPosition index;
      index.SetAnchor(mFile, GetIndexPath(mTable, mField));
      int const kind = merge.GetKind();
      // A writer serves one kind, goes on from the counts so far and hands them back before the
      // lock ends.
      DBIndexWriter writer(index, kind, mCounts[kind]);
      // A key's changes are not split between two holds, so a hold may pass the limit: after
      // 19,999 changes a key of 500 brings it to 20,499.
      for (std::size_t done = 0; done < kChangesAtOnce && hasMore && merge.GetKind() == kind;) {
        writer.Write(merge.GetKey(), merge.GetChanges());
        done += merge.GetChanges().size();
        hasMore = merge.Next();
      }
      mCounts[kind] = writer.GetCounts();
    }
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
  bool mHasWritten = false;
  std::int64_t mDone = 0;
  DBIndexKeys const mKeys;
  Others const mOthers;
  DBIndexNotes* const mNotes;
  std::vector<EntryRange> mRanges;
  // One per worker. 8 processors shared by 3 builds give 2, and there is at least one.
  std::vector<DBIndexChanges> mParcels;
  // Uses mParcels and mOthers and so has to be declared after them. If 128 MB are granted, 2
  // builds of 8 parcels each have 8 MB for a parcel.
  std::size_t const mMostInParcel =
      Machine::GetMemoryForWork(kMostMemory) / mParcels.size() / static_cast<std::size_t>(mOthers.count);
  DBIndexCounts mCounts[DBIndexTree::kKinds];
};

DBIndexBuild::DBIndexBuild(HBFile* file, DBFileUser const& fileUser, DBField const& field,
                           HBSerialKey<5> const& table, DBAbstractRidList& rows, std::uint8_t kinds,
                           Others const& others, DBIndexNotes* notes)
    : mFile(file),
      mTable(table),
      mField(field.GetKey()),
      mPath(GetIndexPath(mTable, mField)),
      mKinds(kinds),
      mOthers(others),
      mBuilder(std::make_unique<Builder>(file, fileUser, field, table, rows, kinds, others, notes)) {}
// Stands here because unique_ptr needs the whole of Builder to delete it.
DBIndexBuild::~DBIndexBuild() = default;

DBError DBIndexBuild::Run(Task& task, std::function<DBError()> const& keepCommitsOff) {
  DBError error = DropIndex(mFile, mTable, mField, mKinds);
  if (error == 0) error = mBuilder->Build(task);
  // Comes after the long part, so commits are kept off only for the end, and before the last
  // FollowCommits, as a later commit would be missing from the index.
  if (error == 0) error = keepCommitsOff();
  if (error != 0) {
    static_cast<void>(DropIndex(mFile, mTable, mField, mKinds));  // without its counts it is none
    return error;
  }
  mBuilder->FollowCommits();
  mOthers.write([&] {
    FileLock const lock(mFile);
    HBPosition index;
    index.SetAnchor(mFile, mPath);
    for (int kind = 0; kind < DBIndexTree::kKinds; ++kind) {
      // The kinds are bits: a value of 2 asks for kind 1 alone.
      if (!(mKinds >> kind & 1)) continue;
      HBPosition().SetAnchor(index, HBKey<2>(kind));  // there even if no record has a value
      mBuilder->GetCounts(kind).Write(index, kind);
    }
  });
  return 0;
}

bool DBIndexBuild::FilesAllWithin(HBAbstractKey const& first, HBAbstractKey const& last) {
  return mBuilder->FilesAllWithin(first, last);
}

DBError DropIndex(HBFile* file, HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                  std::uint8_t kinds) {
  std::uint64_t pages = 0;
  for (int kind = 0; kind < DBIndexTree::kKinds; ++kind) {
    HBKey<20> list(GetIndexPath(table, field));
    list.Append(HBKey<2>(kind));
    // Only kinds that are asked for and are there count, and without any pages no room is asked
    // for.
    if ((kinds >> kind & 1) && HBPosition().GetAnchor(file, list))
      pages += HPosInfo::CountDataPages(*file, list);
  }
  DBIndexTree tree(file, table, field);
  std::shared_ptr<void> room;
  DBError const error = pages != 0 ? TakeRoomToFlush(*file, pages * HPage::kBlockSize, 0, room) : DBError();
  error == 0 ? tree.Delete(kinds) : tree.DeleteCounts(kinds);
  return error;
}

DBError DBIndexTree::Build(DBFileUser const& fileUser, DBField const& field, DBRidList& rows,
                           std::uint8_t kinds, Task& task) {
  // Without notes nothing follows commits, so none may change these records meanwhile.
  return DBIndexBuild(mFile, fileUser, field, mTable, rows, kinds, {}).Run(task);
}

}  // namespace Velmar
