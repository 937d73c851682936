#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "HBPosition.h"
#include "support/Export.h"
#include "vaultine/btree/HBRowReader.h"

namespace Velmar {

// Records of a table as they were at one moment, for somebody who reads it for a while. Whoever commits first leaves here what he is
// about to change, of the fields that are read: so nobody waits for the other. A record that isn't here is as it was then.
class VELMAR_EXPORT DBFormerRows {
public:
  struct Value {
    HBRowReader::State state;
    std::string bytes;
  };
  struct Row {
    bool exists = false;  // false: it was made since then
    std::vector<Value> values{};
  };
  static constexpr std::uint64_t kNoRow = ~std::uint64_t{0};
  static inline std::size_t sMostMemory = 64 << 20;  // tests give them less

  void Begin(std::vector<HBKey<10>> columns);  // while nobody leaves anything here
  // By whoever has the file: these are about to change or to go, or were just made. Their numbers ascend.
  void Keep(HBPosition const& records, std::span<std::uint64_t const> rows) noexcept;
  void KeepNew(std::uint64_t first, std::uint64_t last) noexcept;
  void Lose() noexcept { mIsWhole = false; }

  // For the one who reads. He looks here after he has looked into the table.
  bool HasAny() const noexcept { return mHasAny.load(std::memory_order_acquire); }
  bool IsWhole() const noexcept { return mIsWhole.load(std::memory_order_acquire); }
  std::size_t GetCount() const {
    std::lock_guard const lock(mMutex);
    return mRows.size();
  }
  Row const* Find(std::uint64_t row) const;           // null: it is as it was
  std::uint64_t FindNext(std::uint64_t after) const;  // the next one that was there
  // Adds those that were there, from one number to another.
  void AddTo(std::vector<std::uint64_t>& rows, std::uint64_t first = 0, std::uint64_t last = kNoRow) const;

private:
  template <class Action>
  void Change(Action&& action) noexcept;
  bool IsNew(std::uint64_t row) const;

  std::vector<HBKey<10>> mColumns;
  mutable std::mutex mMutex;
  std::map<std::uint64_t, Row> mRows;
  std::map<std::uint64_t, std::uint64_t> mNew;  // made since then: the last one of each run by its first
  std::size_t mMemory = 0;
  std::atomic<bool> mHasAny{false};
  std::atomic<bool> mIsWhole{true};
};

// Who reads a table like this.
class DBTableReaders {
public:
  void Add(DBFormerRows& rows) {  // while nobody commits
    std::lock_guard const lock(mMutex);
    mReaders.push_back(&rows);
    mHasAny.store(true, std::memory_order_release);
  }
  void Remove(DBFormerRows& rows) {
    std::lock_guard const lock(mMutex);
    std::erase(mReaders, &rows);
    mHasAny.store(!mReaders.empty(), std::memory_order_release);
  }
  bool HasAny() const noexcept { return mHasAny.load(std::memory_order_acquire); }
  template <class Action>
  void ForEach(Action const& action) {  // by whoever has the file
    std::lock_guard const lock(mMutex);
    for (DBFormerRows* const reader : mReaders) action(*reader);
  }

private:
  std::mutex mMutex;
  std::vector<DBFormerRows*> mReaders;
  std::atomic<bool> mHasAny{false};
};

}  // namespace Velmar
