#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

#include "DBFile.h"
#include "HBPosition.h"
#include "vaultine/schema/DBCommitLine.h"
#include "vaultine/schema/DBFormerRows.h"
#include "vaultine/schema/FileOpenings.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

class DBIndexNotes;

// What each commit needs to know of a table, once for all sessions of the file. To read it there takes little,
// but waits for whoever has the file alone; and among many who add records somebody always has it.
class DBTableFacts {
public:
  // Before anybody reads them. An earlier release has hidden some, which come back here; see HPosChange::JoinList. Indexes that were
  // built meanwhile lack them, and are built anew when somebody needs one. False: the file is not to be changed, and they stay hidden.
  bool ShowRecords(HBFile& file, HBAbstractKey const& table);

  // The numbers of new records go upwards from the last one, which the file has under the table's KSerNum. It
  // learns of them with the next commit, or when it is closed: a record that nobody has committed leaves no
  // trace. The caller keeps the table from being deleted.
  std::uint64_t TakeRowIds(HBFile* file, HBAbstractKey const& table, std::uint32_t count) {
    if (!mHasRowIds.load(std::memory_order_acquire)) ReadRowIds(file, table);
    std::lock_guard const lock(mMutex);
    std::uint64_t const first = mLastRow + 1;
    mLastRow += count;
    return first;
  }
  // Those that were not used, unless somebody has taken others since.
  void ReturnRowIds(std::uint64_t next, std::uint64_t end) {
    std::lock_guard const lock(mMutex);
    if (mLastRow == end - 1) mLastRow = next - 1;
  }
  // Whether it was taken by somebody, now or in a former opening: any other one may still be given to anybody.
  bool WasTaken(HBFile* file, HBAbstractKey const& table, std::uint64_t row) {
    if (!mHasRowIds.load(std::memory_order_acquire)) ReadRowIds(file, table);
    std::lock_guard const lock(mMutex);
    return row <= mLastRow;
  }
  // Up to here nobody gets them any more, also those that no record has.
  std::uint64_t GetLastRowBefore() const {
    std::lock_guard const lock(mMutex);
    return mRowBefore;
  }
  // Guests outlive a host that is killed, and come back with new records. He may have stored them before he could answer, and where an
  // older copy of the file has taken its place, others have got their numbers. So it is remembered who was deleted of the last records
  // that there were before this opening, and of the first ones since: nobody makes one of these anew. By whoever has the file.
  void NoteDeleted(HBFile* file, HBAbstractKey const& table, std::uint64_t first, std::uint64_t last) {
    constexpr std::uint64_t kMost = 2 * kAhead;
    if (!mHasRowIds.load(std::memory_order_acquire)) ReadRowIds(file, table);
    std::lock_guard const lock(mMutex);
    std::uint64_t const end = std::min(last, mRowBefore + kMost);
    for (std::uint64_t row = std::max(first, mRowBefore - std::min(mRowBefore, kMost)); row <= end; ++row)
      mDeleted.insert(row);
  }
  bool WasDeleted(std::uint64_t row) const {
    std::lock_guard const lock(mMutex);
    return mDeleted.contains(row);
  }
  // Of a guest's copy: the last records that he knew of and that the next host doesn't have, after that opening of the file by the former one.
  struct Loss {
    std::int64_t count = 0;
    std::uint64_t lastRow = 0;  // records with higher numbers are newer
  };
  void NoteLoss(std::uint64_t opening, Loss const& loss) {
    std::lock_guard const lock(mMutex);
    Loss& known =
        mLosses.try_emplace(opening, loss).first->second;  // by a host who was lost amid the comparison, too
    known = {std::max(known.count, loss.count), std::min(known.lastRow, loss.lastRow)};
  }
  Loss GetLoss(std::uint64_t opening) const {
    std::lock_guard const lock(mMutex);
    auto const known = mLosses.find(opening);
    return known != mLosses.end() ? known->second : Loss();
  }
  // How many records a session makes at a time, as far as is known. With as many numbers from the begin on they lie side by
  // side, also while others make some.
  std::uint32_t GetUsualCount(std::uint32_t session) const noexcept {
    return mUsualCounts[session % kSessions].load(std::memory_order_relaxed);
  }
  void NoteCount(std::uint32_t session, std::uint64_t count) noexcept {
    constexpr std::uint64_t kMost = 1000;
    mUsualCounts[session % kSessions].store(static_cast<std::uint32_t>(std::min(count, kMost)),
                                            std::memory_order_relaxed);
  }
  void StoreRowIds(DBFile* file, HBAbstractKey const& table) {
    Store(file, table, [&] { return std::max(mLastRow, mStoredRow); });
  }
  // When the file closes: nobody needs any more what was stored ahead.
  void StoreLastRowId(DBFile* file, HBAbstractKey const& table) {
    Store(file, table, [&] {
      mKeptRow = 0;
      return mLastRow;
    });
  }
  // For those who outlive this process, and come back to the next one with records that have the numbers taken so far: these are on the
  // disk then. Few wait for it, since many others go there along with them.
  void KeepRowIds(DBFile* file, HBAbstractKey const& table) {
    auto const areKept = [&] {
      std::lock_guard const lock(mMutex);
      return mLastRow <= mKeptRow;
    };
    if (areKept()) return;
    std::lock_guard const turn(mKeeping);
    if (areKept()) return;
    std::uint64_t last = 0;
    Store(file, table, [&] { return last = std::max(mLastRow + kAhead, mStoredRow); });
    if (file->Flush() != 0) return;  // why not the commit tells
    std::lock_guard const lock(mMutex);
    mKeptRow = last;
  }
  // The table has been deleted. Another one may get its key, but not the numbers of its records: guests know these as gone.
  void Forget() {
    std::lock_guard const lock(mMutex);
    mIsInOpening = false;
    mStoredRow = mLastRow;  // nothing is stored before somebody takes the next one
    mKeptRow = mRowBefore = 0;
    mDeleted.clear();
    mLosses.clear();
    mHasNoIndex = false;
    mCurrentIndexes.clear();
  }

  // True only when no field of the table has an index in the file. Said during a commit, and taken back before
  // one is built: that is never at the same time.
  bool HasNoIndex() const noexcept { return mHasNoIndex.load(std::memory_order_acquire); }
  void SetHasNoIndex(bool hasNone) noexcept { mHasNoIndex.store(hasNone, std::memory_order_release); }

  // Where commits note what they change, for an index that is built beside them; null without one.
  std::shared_ptr<DBIndexNotes> GetIndexNotes() const {
    std::lock_guard const lock(mMutex);
    return mIndexNotes;
  }
  void SetIndexNotes(std::shared_ptr<DBIndexNotes> notes) {
    std::lock_guard const lock(mMutex);
    mIndexNotes = std::move(notes);
  }

  // Fields whose index is known to have the keys of today; see DBIndexContext::IsOutdated.
  bool HasCurrentIndex(HBSerialKey<5> const& field) const {
    std::lock_guard const lock(mMutex);
    return mCurrentIndexes.contains(field);
  }
  void SetHasCurrentIndex(HBSerialKey<5> const& field) {
    std::lock_guard const lock(mMutex);
    mCurrentIndexes.insert(field);
  }

  // Since that record stamp of the file the records have the results of all calculations that are stored. What somebody has read before
  // lacks those that have become so. By whoever has stored them, before he says so in the definitions.
  void NoteResults(std::uint32_t stamp) noexcept { mResultsStamp.store(stamp, std::memory_order_release); }
  std::uint32_t GetResultsStamp() const noexcept { return mResultsStamp.load(std::memory_order_acquire); }
  bool MayLackResults(std::uint32_t stamp) const noexcept {
    constexpr std::uint32_t kMost = 1 << 20;  // commits; after some billions the stamps begin anew
    return GetResultsStamp() - stamp - 1 < kMost;
  }

  // The fields that may hold containers, as the schema of that version has them; null when nobody has looked yet.
  using Fields = std::vector<HBSerialKey<5>>;
  std::shared_ptr<Fields const> GetContainerFields(std::uint32_t version) const {
    std::lock_guard const lock(mMutex);
    return version == mSchemaVersion ? mContainerFields : nullptr;
  }
  std::shared_ptr<Fields const> SetContainerFields(std::uint32_t version, std::shared_ptr<Fields> fields) {
    std::lock_guard const lock(mMutex);
    fields->insert(fields->end(), mReleasedFields.begin(), mReleasedFields.end());
    std::erase_if(*fields, [&](HBSerialKey<5> const& field) {
      return std::find(mTextFields.begin(), mTextFields.end(), field) != mTextFields.end();
    });
    mSchemaVersion = version;
    return mContainerFields = std::move(fields);
  }
  // Those that hold containers no more, while an edit of the schema takes these out of the records. None: it is over.
  void SetReleasedFields(Fields fields, Fields texts = {}) {
    std::lock_guard const lock(mMutex);
    mTextFields = std::move(texts);
    mReleasedFields = std::move(fields);
    mContainerFields = nullptr;
  }

  DBCommitLine& GetCommitLine() noexcept { return mCommitLine; }

  // They may outlive the file.
  std::shared_ptr<DBTableReaders> const& GetReaders() const noexcept { return mReaders; }

private:
  template <class ChooseLast>
  void Store(DBFile* file, HBAbstractKey const& table, ChooseLast const& chooseLast) {
    // Else one who was overtaken on his way to the file would leave an older number there, and the next opening would give
    // those of records out again.
    HBWholeChange const change(file);
    HBSerialKey<9> last;
    bool isFirst = false;
    std::uint64_t before = 0;
    {
      std::lock_guard const lock(mMutex);
      std::uint64_t const chosen = chooseLast();
      if (chosen == mStoredRow) return;
      isFirst = !std::exchange(mIsInOpening, true);
      before = mRowBefore;
      last = mStoredRow = chosen;
    }
    if (isFirst) FileOpenings::Note(*file, table, before);
    HBKey<10> counter;
    counter.Concat(table, KSerNum);
    HBPosition(file, KNull).Put(counter, last);
  }
  // Not under the mutex, which those take who have the file.
  void ReadRowIds(HBFile* file, HBAbstractKey const& table);

  static constexpr std::uint64_t kAhead = 1 << 14;  // numbers that are stored before somebody takes them
  static constexpr std::uint32_t kSessions = 64;    // of more than these, some share what is known
  std::atomic<std::uint32_t> mUsualCounts[kSessions] = {};
  std::mutex mKeeping;  // comes before the other one
  mutable std::mutex mMutex;
  std::atomic<bool> mShowsRecords{false};
  std::atomic<bool> mHasRowIds{false};
  std::uint64_t mLastRow = 0;
  std::uint64_t mStoredRow = 0;  // in the file, which may be ahead
  std::uint64_t mKeptRow = 0;    // on the disk
  std::uint64_t mRowBefore = 0;  // the last one when the file was opened
  bool mIsInOpening = false;     // see FileOpenings
  std::set<std::uint64_t> mDeleted;
  std::map<std::uint64_t, Loss> mLosses;
  std::atomic<bool> mHasNoIndex{false};
  std::shared_ptr<DBIndexNotes> mIndexNotes;
  std::set<HBSerialKey<5>> mCurrentIndexes;
  std::atomic<std::uint32_t> mResultsStamp{0};
  std::uint32_t mSchemaVersion = 0;
  std::shared_ptr<Fields const> mContainerFields;
  Fields mReleasedFields;
  Fields mTextFields;  // containers from now on, whose records still have the texts
  DBCommitLine mCommitLine;
  std::shared_ptr<DBTableReaders> const mReaders = std::make_shared<DBTableReaders>();
};

}  // namespace Velmar
