#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <set>
#include <vector>

#include "HBKey.h"
#include "support/Export.h"
#include "support/Locks.h"

namespace Velmar {

class DBAbstractRidList;

// What has happened to records, as sessions and DBFileUser::OnDataChange are told.
enum DBRecordNews : std::uint32_t {
  kRecordsTouched = 0x001,  // without saying how
  kRecordsCreated = 0x101,
  kRecordsChanged = 0x201,
  kRecordsDeleted = 0x401,
  kAnyRecordChanged = 0x701
};

// Rows of a table, those that lie side by side as one range. It never holds more than kMostRanges: beyond
// that the rows between two ranges count as theirs, so that whoever needs to be exact asks the table.
class VELMAR_EXPORT DBRowRanges {
public:
  static constexpr std::size_t kMostRanges = 8192;

  bool IsEmpty() const noexcept { return mRanges.empty(); }
  // Whether it may have such rows. It stays so when ranges grow together later.
  bool IsFull() const noexcept { return mHasOthers || HasNoRoom(); }
  void Clear() noexcept {
    mRanges.clear();
    mHasOthers = false;
  }
  void Add(std::uint64_t first, std::uint64_t last);
  void Add(DBRowRanges const& other);

  template <class Visitor>
  void ForEachRange(Visitor&& visit) const {
    for (auto const& [first, last] : mRanges) visit(first, last);
  }
  template <class Visitor>
  void ForEachRow(Visitor&& visit) const {
    for (auto const& [first, last] : mRanges) {
      for (std::uint64_t row = first; row <= last; ++row) visit(HBSerialKey<9>(row));
    }
  }

private:
  bool HasNoRoom() const noexcept { return mRanges.size() >= kMostRanges; }
  std::map<std::uint64_t, std::uint64_t> mRanges;  // the last row of each by its first
  bool mHasOthers = false;
};

// What has happened to the records of a table, however often. The codes are those of DBNotifications.
struct VELMAR_EXPORT DBNotifyLists {
  DBRowRanges created;
  DBRowRanges changed;
  DBRowRanges deleted;
  DBRowRanges others;       // told without saying what
  DBRowRanges replaced;     // before the rest these went, and others may have their numbers; see FileOpenings
  bool allChanged = false;  // then `changed` is empty
  bool truncated = false;   // before the rest

  bool IsEmpty() const noexcept;
  void Clear() noexcept;
  void Add(std::uint64_t first, std::uint64_t last, std::uint32_t code);
  void Add(std::uint32_t code);  // about the whole table
  void Add(DBNotifyLists const& later);
  void AddBeside(DBNotifyLists const& same);  // of the same time
};

// The changes of one table's records, kept once for all sessions that have it in use. A commit adds to the
// end, and each follower remembers from where on he has not read: so a commit costs the same among one
// session and among hundreds, and one that never asks costs nothing. What lies between two followers is kept
// as one, and what all have read is gone. The file owns it; any thread may call it.
class VELMAR_EXPORT DBTableChanges {
  struct Part;

public:
  // One follower, who is not told of his own session's changes. For one thread at a time. A second one of the same session
  // hears only what others are told anyway.
  class VELMAR_EXPORT Reader {
  public:
    Reader(DBTableChanges& changes, std::uint32_t sessionId, bool isSecond = false);
    ~Reader();
    Reader(Reader const&) = delete;
    Reader& operator=(Reader const&) = delete;

    std::uint64_t CountChanges() const noexcept { return mChanges.mCount.load(std::memory_order_acquire); }
    bool HasNews() const noexcept { return mSeen != mChanges.mCount.load(std::memory_order_acquire); }
    bool HasReplaced() const noexcept {
      return mSeenReplaced != mChanges.mReplaced.load(std::memory_order_acquire);
    }
    void Read(DBNotifyLists& news);

  private:
    DBTableChanges& mChanges;
    std::uint32_t const mSessionId;
    std::uint32_t const mWeight;  // among those who want to hear of changes
    std::list<Part>::iterator mNext;
    std::atomic<std::uint64_t> mSeen;
    std::atomic<std::uint64_t> mSeenReplaced;
  };

  DBTableChanges() : mParts(1) {}
  // Whether anybody but one follower would hear of a change.
  bool HasOthers() const noexcept { return mReaders.load(std::memory_order_acquire) > 1; }
  void Add(std::uint32_t sessionId, DBNotifyLists const& changes);

  // Grows with every commit that changes records of the table: what was made of them before is outdated.
  std::uint64_t GetCommitCount() const noexcept { return mCommits.load(std::memory_order_acquire); }
  void CountCommit() noexcept { mCommits.fetch_add(1, std::memory_order_release); }

private:
  struct Part {
    DBNotifyLists& Of(std::uint32_t sessionId);
    std::uint32_t readers = 0;                                     // who go on here
    std::vector<std::pair<std::uint32_t, DBNotifyLists>> changes;  // by who made them
  };
  // Whoever doesn't follow the table himself, and all who have gone: however many come and go, nobody keeps a list for each.
  static constexpr std::uint32_t kOthers = 0;
  void Enter(std::list<Part>::iterator& place);
  void Leave(std::list<Part>::iterator place);
  void ForgetSession(std::uint32_t sessionId);

  Mutex mMutex;
  std::list<Part> mParts;                               // the last one gets what comes
  std::map<std::uint32_t, std::uint32_t> mFollowersOf;  // by session
  std::atomic<std::uint64_t> mCount{0};
  std::atomic<std::uint64_t> mReplaced{0};  // how often records were
  std::atomic<std::uint32_t> mReaders{0};
  std::atomic<std::uint64_t> mCommits{0};
};

// What a file user's own transactions do to the records of a table, by the fields that get values: whoever keeps what he has made of some
// needn't make it anew for the others. Each is counted just behind the same in DBTableProxy::GetDataVersion. Any thread may use it.
class VELMAR_EXPORT DBEntryCounts {
public:
  void NoteHeldRow() noexcept { mCount.fetch_add(1, std::memory_order_relaxed); }  // it has no new value yet
  void NoteValue(HBAbstractKey const& value);  // the key of its field, perhaps with a repetition
  // How many have left these fields as they were. A field is counted from when somebody first asks for it: he has made nothing of it before.
  std::uint64_t CountOthers(std::set<HBSerialKey<5>> const& fields);

private:
  Mutex mMutex;
  std::atomic<std::uint64_t> mCount{0};
  std::atomic<bool> mHasFields{false};
  std::map<HBSerialKey<5>, std::uint64_t> mOfFields;  // for which somebody has asked
};

// What one file user is to learn about the records of a table: what others have committed in the file, and
// what he is told in messages. Any thread adds; one at a time takes it.
class VELMAR_EXPORT DBRecordNotifications {
public:
  explicit DBRecordNotifications(DBTableChanges* changes, std::uint32_t sessionId);

  void AddNotification(HBSerialKey<9> const& row, std::uint32_t code);
  void AddNotification(DBAbstractRidList& rows, std::uint32_t code);
  void AddNotification(std::uint32_t code);
  bool HasNotifications() const;
  bool HasReplaced() const noexcept { return mReader && mReader->HasReplaced(); }
  // Of the file's records, by everybody.
  std::uint64_t CountChanges() const noexcept { return mReader ? mReader->CountChanges() : 0; }
  void Clear();
  // For whoever has a list of all records of his own, and adds to it what others do to the file's from now on.
  void FollowRecords();
  bool HasNewsOfRecords() const noexcept { return mRecordsReader && mRecordsReader->HasNews(); }
  void ReadNewsOfRecords(DBNotifyLists& news) { mRecordsReader->Read(news); }
  // Hands out what has come so far: it is in GetNotifyLists then, and what comes from now on in the others.
  void SwapLists();
  DBNotifyLists const& GetNotifyLists() const noexcept { return mLists[1 - mCurrent]; }
  DBNotifyLists const& GetCurrentNotifyLists() const noexcept { return mLists[mCurrent]; }
  DBEntryCounts& GetOwnEntries() noexcept { return mOwnEntries; }

private:
  mutable Mutex mMutex;
  std::uint32_t mCurrent = 0;
  DBNotifyLists mLists[2];
  DBTableChanges* const mChanges;
  std::uint32_t const mSessionId;
  std::unique_ptr<DBTableChanges::Reader> mReader;
  std::unique_ptr<DBTableChanges::Reader> mRecordsReader;
  DBEntryCounts mOwnEntries;
};

}  // namespace Velmar
