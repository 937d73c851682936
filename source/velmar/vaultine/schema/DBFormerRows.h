#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "DBRidList.h"
#include "HBPosition.h"
#include "support/Export.h"

namespace Velmar {

class DBFileUser;
class DBFormerRows;

// A guest's copy has some records as they were a moment ago and others as they are. Who reads many of them hears in the end whether they
// belonged together, and mostly that costs nothing. With `keeps` the host keeps for him what others change from now on.
class VELMAR_EXPORT DBHostMoment {
public:
  struct Table {
    HBSerialKey<5> key;
    std::vector<HBKey<10>> const* fields;  // that he reads; none: all of them
    DBFormerRows* rows;
  };
  static inline std::unique_ptr<DBHostMoment> (*sBegin)(DBFileUser const& fileUser, std::vector<Table> tables,
                                                        bool keeps) = nullptr;  // by whoever knows hosts

  virtual ~DBHostMoment() = default;
  // Brings what others have changed since, so that it is known of all that has come to the copy before. With `isNewer` he has something
  // that may be newer than the copy: an answer of the host, or a record that has gone.
  virtual void Follow(bool isNewer) = 0;
  // When his copy lacks a record: it comes as it was, and with it those that are likely to be read next. Others may change them as fast
  // as they would come to the copy.
  virtual void Bring(DBFormerRows const& /*rows*/, std::uint64_t /*row*/) {}
  virtual bool End() = 0;  // whether all that was read in between was of one moment
  virtual bool IsKept() const noexcept { return false; }  // by the host: else there is nothing to follow
};

// Records of a table as they were at one moment, for somebody who reads it for a while. Whoever commits first leaves here what he is
// about to change: so nobody waits for the other. A record that isn't here is as it was then.
class VELMAR_EXPORT DBFormerRows {
public:
  struct Row {
    bool exists = false;  // false: it was made since then
    std::string nodes{};  // of its values, as HBPosition::ReadTree has them
  };
  static constexpr std::uint64_t kNoRow = ~std::uint64_t{0};
  static inline std::size_t sMostMemory = 64 << 20;  // tests give them less
  // What a host keeps for all of his guests has a bound, too. Who finds no room there loses what he has.
  class Account {
  public:
    virtual void Add(std::size_t bytes) noexcept = 0;  // or gives them back, as a negative number
    virtual bool HasRoom() const noexcept = 0;

  protected:
    ~Account() = default;
  };

  explicit DBFormerRows(Account* account = nullptr) noexcept : mAccount(account) {}
  ~DBFormerRows() { Clear(); }
  // While nobody leaves anything here. Of many records few values take a fraction of the time; none: whole records.
  void Begin(std::vector<HBKey<10>> columns, std::size_t mostMemory = sMostMemory);
  // Another moment, with the same columns. It gives the memory of the last one back.
  void BeginAgain() noexcept;
  // The moment when the other one began, which has all that was changed since then.
  void BeginWith(std::shared_ptr<DBFormerRows const> earlier) noexcept { mEarlier = std::move(earlier); }
  // By whoever has the file: these are about to change or to go, or were just made. Their numbers ascend.
  void Keep(HBPosition const& records, std::span<std::uint64_t const> rows) noexcept;
  void Keep(std::uint64_t row, std::string nodes) noexcept;
  void KeepNew(std::uint64_t first, std::uint64_t last) noexcept;
  void Lose() noexcept { mIsWhole = false; }
  // From a host, of a record that nobody has changed yet. It stays for a while.
  void KeepBrought(std::uint64_t row, std::string nodes);

  // For the one who reads. He looks here after he has looked into the table. What he has read there is good as long as the moment lasts.
  std::uint32_t GetMoment() const noexcept { return mMoment; }
  bool HasAny() const noexcept {
    return mHasAny.load(std::memory_order_acquire) || (mEarlier && mEarlier->HasAny());
  }
  bool IsWhole() const noexcept {
    return mIsWhole.load(std::memory_order_acquire) && (!mEarlier || mEarlier->IsWhole());
  }
  std::size_t GetCount() const {
    std::lock_guard const lock(mMutex);
    return mRows.size() + (mEarlier ? mEarlier->GetCount() : 0);
  }
  Row const* Find(std::uint64_t row) const;           // null: it is as it was
  std::uint64_t FindNext(std::uint64_t after) const;  // the next one that was there
  // Adds those that were there, from one number to another.
  void AddTo(std::vector<std::uint64_t>& rows, std::uint64_t first = 0, std::uint64_t last = kNoRow) const;

  // In a guest's copy nobody leaves anything here. So whoever has read something there follows his host before he looks here. The list of
  // all records tells of changes as they come, and this is the one that he had.
  void BeginAtHost(DBHostMoment& host, DBFileUser const& fileUser, DBAbstractRidList& all) {
    mHost = &host;
    if (!host.IsKept()) return;
    if (!mAll) mAll = std::make_unique<DBTempRidList>(fileUser);
    mAll->Copy(all);
  }
  void EndAtHost() noexcept { mHost = nullptr; }
  bool IsAtHost() const noexcept { return mHost && mHost->IsKept(); }
  void Follow(bool isNewer = false) const {
    if (mHost) mHost->Follow(isNewer);
  }
  DBAbstractRidList* GetList() const noexcept { return IsAtHost() ? mAll.get() : nullptr; }
  Row const* Bring(std::uint64_t row) const {  // null: it is in the copy, or can only come there
    if (!IsAtHost()) return nullptr;
    mHost->Bring(*this, row);
    return Find(row);
  }

  // For a host, who hands them on: what has come since the last time. He keeps the numbers alone.
  struct News {
    std::vector<std::pair<std::uint64_t, std::string>> rows{};
    std::vector<std::pair<std::uint64_t, std::uint64_t>> made{};  // from one to another
  };
  News Take();

private:
  template <class Action>
  void Change(Action&& action) noexcept;
  void Clear() noexcept;
  void Count(std::size_t bytes) noexcept {
    mMemory += bytes;
    if (mAccount) mAccount->Add(bytes);
  }
  bool IsKnown(std::uint64_t row) const;
  bool IsNew(std::uint64_t row) const;
  void KeepWhole(HBPosition& records, std::uint64_t row);
  void Add(std::uint64_t row, std::string nodes);

  Account* const mAccount;
  std::vector<HBKey<10>> mColumns;
  std::uint32_t mMoment = 0;
  std::size_t mMostMemory = 0;
  mutable std::mutex mMutex;
  std::shared_ptr<DBFormerRows const> mEarlier;  // what is there isn't here
  std::map<std::uint64_t, Row> mRows;
  std::map<std::uint64_t, Row> mBrought;
  std::size_t mBroughtMemory = 0;
  std::map<std::uint64_t, std::uint64_t> mNew;  // made since then: the last one of each run by its first
  std::vector<std::uint64_t> mLately;           // since somebody has taken them
  std::vector<std::pair<std::uint64_t, std::uint64_t>> mMadeLately;
  std::atomic<std::size_t> mMemory{0};
  std::atomic<bool> mHasAny{false};
  std::atomic<bool> mIsWhole{true};
  DBHostMoment* mHost = nullptr;
  std::unique_ptr<DBTempRidList> mAll;  // stays: whoever has walked it still looks at it
};

// Who reads a table like this.
class DBTableReaders {
public:
  void Add(DBFormerRows& rows, DBFileUser const* user = nullptr) {  // while nobody commits
    std::lock_guard const lock(mMutex);
    if (user && user != mChanger) rows.BeginWith(mBeforeChange);
    mReaders.push_back(&rows);
    mHasAny.store(true, std::memory_order_release);
  }
  void Remove(DBFormerRows& rows) {
    std::lock_guard const lock(mMutex);
    std::erase(mReaders, &rows);
    mHasAny.store(!mReaders.empty(), std::memory_order_release);
  }
  // All records change, in several commits, and nobody else changes any. Whoever begins to read meanwhile has them as they were before,
  // but not the one whose formulas read for the new results.
  class LongChange {
  public:
    LongChange(DBTableReaders& readers, DBFileUser const& changer) : mReaders(readers) {
      mBefore->Begin({});
      mReaders.Add(*mBefore);
      mReaders.SetChange(mBefore, &changer);
    }
    ~LongChange() {
      mReaders.SetChange(nullptr, nullptr);
      mReaders.Remove(*mBefore);
    }
    LongChange(LongChange const&) = delete;
    LongChange& operator=(LongChange const&) = delete;

  private:
    DBTableReaders& mReaders;
    std::shared_ptr<DBFormerRows> const mBefore = std::make_shared<DBFormerRows>();
  };
  bool HasAny() const noexcept { return mHasAny.load(std::memory_order_acquire); }
  template <class Action>
  void ForEach(Action const& action) {  // by whoever has the file
    std::lock_guard const lock(mMutex);
    for (DBFormerRows* const reader : mReaders) action(*reader);
  }

private:
  void SetChange(std::shared_ptr<DBFormerRows const> before, DBFileUser const* changer) {
    std::lock_guard const lock(mMutex);
    mBeforeChange.swap(before);
    mChanger = changer;
  }

  std::mutex mMutex;
  std::vector<DBFormerRows*> mReaders;
  std::shared_ptr<DBFormerRows const> mBeforeChange;
  DBFileUser const* mChanger = nullptr;
  std::atomic<bool> mHasAny{false};
};

}  // namespace Velmar
