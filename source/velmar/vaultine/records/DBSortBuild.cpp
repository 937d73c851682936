#include <algorithm>
#include <cstring>
#include <span>

#include "DBFileUser.h"
#include "DBRidList.h"
#include "DBRowSet.h"
#include "DBSortTree.h"
#include "support/Machine.h"
#include "support/StopWatch.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "support/Workers.h"
#include "vaultine/records/DBSortKeys.h"
#include "vaultine/values/DBTempBytes.h"

namespace Velmar {

// Each processor makes the keys of some rows and sorts them. What is more than the memory allows goes to the
// temporary file in runs that are sorted; in the end one pass merges runs and memory into the order. Rows that all
// have room in memory are merged by all processors, a part of the order each.

namespace {

constexpr std::size_t kMostMemory = 192 << 20;
constexpr std::uint32_t kRowsInBatch = 1024;

// The first bytes of a row's keys as numbers: mostly they decide. A key ends with two zeros there, and a zero within it comes
// with FF, so that they compare as the keys do.
struct KeyStart {
  KeyStart() = default;
  KeyStart(char const* keys, std::size_t size) noexcept {
    unsigned char bytes[sizeof words + 1] = {};
    std::size_t count = 0;
    char const* const end = keys + size;
    for (char const* key = keys + 1; key < end && count < sizeof words;) {
      std::size_t length = static_cast<unsigned char>(*key++);
      for (; length > 0 && count < sizeof words; --length) {
        bytes[count++] = static_cast<unsigned char>(*key++);
        if (bytes[count - 1] == 0) bytes[count++] = 0xFF;
      }
      if (length > 0) break;
      count += 2;
    }
    std::memcpy(words, bytes, sizeof words);
    for (std::uint64_t& word : words) word = __builtin_bswap64(word);
  }
  int Compare(KeyStart const& other) const noexcept {
    std::uint64_t const* const a = words[0] == other.words[0] ? words + 1 : words;
    std::uint64_t const* const b = other.words + (a - words);
    return *a < *b ? -1 : *a > *b;
  }
  std::uint64_t words[2] = {};
};

// Rows with their keys, in order.
class SortedRows {
public:
  virtual ~SortedRows() = default;
  virtual bool Next() = 0;
  bool IsBefore(SortedRows const& other, DBSortKeys& keys) const {
    int const order = start.Compare(other.start);
    return order != 0 ? order < 0 : keys.IsBefore(key, row, other.key, other.row);
  }
  KeyStart start;
  std::uint64_t row = 0;
  char const* key = nullptr;
  std::size_t length = 0;
};

class Parcel {
public:
  explicit Parcel(DBSortKeys const& keys) : mMaker(keys) {}
  std::size_t GetMemory() const noexcept { return mItems.size() * sizeof(Item) + mKeys.size(); }
  std::size_t GetCount() const noexcept { return mItems.size(); }
  void Add(std::span<std::uint64_t const> rows) {
    mMaker.Expect(rows);
    StopWatch const stop;
    for (std::uint64_t const row : rows) {
      std::size_t const offset = mKeys.size();
      mMaker.Append(mKeys, HBSerialKey<9>(row));
      if (stop.HasStopped()) break;
      std::size_t const length = mKeys.size() - offset;
      mItems.push_back({KeyStart(mKeys.data() + offset, length), row, static_cast<std::uint32_t>(offset),
                        static_cast<std::uint32_t>(length)});
      mHasMarks = mHasMarks || DBSortKeys::HasMarks(mKeys.data() + offset);
    }
  }
  void Sort() {
    std::sort(mItems.begin(), mItems.end(),
              [this](Item const& a, Item const& b) { return IsBefore(a, *this, b); });
    if (mHasMarks) SortRest();
  }
  void Clear() {
    mItems.clear();
    mKeys.clear();
    mHasMarks = false;
  }
  // How many rows come before one of another parcel. Texts that go on behind the same key stay together.
  std::size_t CountBefore(Parcel const& other, std::size_t at) const {
    Item const& first = other.mItems[at];
    return static_cast<std::size_t>(
        std::partition_point(mItems.begin(), mItems.end(),
                             [&](Item const& item) { return IsBefore(item, other, first); }) -
        mItems.begin());
  }

  // Some of its rows.
  class Slice final : public SortedRows {
  public:
    Slice(Parcel const& parcel, std::size_t begin, std::size_t end) noexcept
        : mParcel(parcel), mNext(begin), mEnd(end) {}
    bool Next() override {
      if (mNext == mEnd) return false;
      Item const& item = mParcel.mItems[mNext++];
      start = item.start;
      row = item.row;
      key = mParcel.mKeys.data() + item.offset;
      length = item.length;
      return true;
    }

  private:
    Parcel const& mParcel;
    std::size_t mNext;
    std::size_t const mEnd;
  };

private:
  struct Item {
    KeyStart start;
    std::uint64_t row;
    std::uint32_t offset;
    std::uint32_t length;
  };
  bool IsBefore(Item const& a, Parcel const& other, Item const& b) const {
    if (int const order = a.start.Compare(b.start); order != 0) return order < 0;
    char const* const keys = mKeys.data() + a.offset;
    int const order = mMaker.CompareKeys(keys, other.mKeys.data() + b.offset);
    return order != 0 ? order < 0 : !DBSortKeys::HasMarks(keys) && a.row < b.row;
  }
  // Texts behind the same key have to be read. Others may change them meanwhile, and an order that contradicts itself leads
  // most ways of sorting out of the list: a heap bears it.
  void SortRest() {
    auto const keysOf = [this](Item const& item) { return mKeys.data() + item.offset; };
    auto const isBefore = [&](Item const& a, Item const& b) {
      return mMaker.IsBefore(keysOf(a), a.row, keysOf(b), b.row);
    };
    for (auto begin = mItems.begin(), end = begin; begin != mItems.end(); begin = end) {
      ++end;
      if (!DBSortKeys::HasMarks(keysOf(*begin))) continue;
      while (end != mItems.end() && mMaker.CompareKeys(keysOf(*begin), keysOf(*end)) == 0) ++end;
      if (end - begin == 1) continue;
      std::make_heap(begin, end, isBefore);
      std::sort_heap(begin, end, isBefore);
    }
  }
  DBSortKeys mMaker;
  std::vector<Item> mItems;
  std::string mKeys;
  bool mHasMarks = false;  // some key was cut
};

// In the temporary file: for each row its id, the length of its key in two bytes, and the key.
class Run final : public SortedRows {
public:
  explicit Run(HBFile* file) : mStored(file) {}
  void Add(SortedRows const& from) {
    std::uint16_t const size = static_cast<std::uint16_t>(from.length);
    mStored.Append({reinterpret_cast<char const*>(&from.row), sizeof from.row});
    mStored.Append({reinterpret_cast<char const*>(&size), sizeof size});
    mStored.Append({from.key, from.length});
  }
  bool Next() override {
    constexpr std::size_t kHead = sizeof row + 2;
    std::uint16_t size = 0;
    if (!Fill(kHead)) return false;
    std::memcpy(&row, mBytes.data() + mAt, sizeof row);
    std::memcpy(&size, mBytes.data() + mAt + sizeof row, sizeof size);
    if (!Fill(kHead + size)) return false;
    key = mBytes.data() + mAt + kHead;
    length = size;
    start = KeyStart(key, size);
    mAt += kHead + size;
    return true;
  }

private:
  bool Fill(std::size_t size) {
    constexpr std::size_t kAtOnce = 32 << 10;
    if (mBytes.size() - mAt >= size) return true;
    mBytes.erase(0, std::exchange(mAt, 0));
    std::size_t const before = mBytes.size();
    bool const isRead = mStored.Read(mNext, std::max(kAtOnce, size), mBytes);
    mNext += mBytes.size() - before;
    return isRead && mBytes.size() >= size;
  }

  DBTempBytes mStored;
  std::uint64_t mNext = 0;
  std::string mBytes;
  std::size_t mAt = 0;
};

// Calls back with each row of several sources in their common order.
template <class Take>
void Merge(std::vector<std::unique_ptr<SortedRows>> sources, DBSortKeys& keys, Take&& take) {
  auto const isBehind = [&](auto const& a, auto const& b) { return b->IsBefore(*a, keys); };
  std::erase_if(sources, [](auto const& source) { return !source->Next(); });
  std::make_heap(sources.begin(), sources.end(), isBehind);
  while (!sources.empty()) {
    std::pop_heap(sources.begin(), sources.end(), isBehind);
    take(*sources.back());
    if (sources.back()->Next()) {
      std::push_heap(sources.begin(), sources.end(), isBehind);
    } else {
      sources.pop_back();
    }
  }
}

}  // namespace

class DBSortTree::Builder {
public:
  Builder(DBSortTree& tree, DBAbstractRidList& rows, Task& task)
      : mTree(tree), mIterator(rows), mCount(rows.GetCount()), mTask(task) {}

  DBError Build() {
    bool const inParallel = mTree.mKeys->MayRunInParallel() && mCount > std::int64_t{4 * kRowsInBatch};
    auto const threads = static_cast<std::size_t>(inParallel ? std::max(1, Machine::GetProcessorCount()) : 1);
    for (std::size_t i = 0; i < threads; ++i) mParcels.push_back(std::make_unique<Parcel>(*mTree.mKeys));
    WorkerPool workers(u"Sorter", static_cast<unsigned>(threads));
    bool const hasWorkers = inParallel && workers.Start();
    StopWatch const stop;
    for (;;) {
      if (hasWorkers) {
        for (auto const& parcel : mParcels) workers.Post([this, &parcel] { Fill(*parcel); });
        workers.Drain();
      } else {
        Fill(*mParcels.front());
      }
      if (!mTask.Continue(mDone) || stop.HasStopped()) return kErrorCancelled;
      if (mHasAll) break;
      auto run = std::make_unique<Run>(mTree.mRows.GetFileUser().GetTempFile());
      Merge(GetSlices(0, 1), *mTree.mKeys, [&run](SortedRows const& next) { run->Add(next); });
      mRuns.push_back(std::move(run));
      for (auto const& parcel : mParcels) parcel->Clear();
    }
    if (hasWorkers && mRuns.empty()) {
      WriteParts(workers);
    } else {
      WriteAll();
    }
    if (!mEntries.empty()) mTree.Append(mEntries);
    mTree.Store();
    return stop.HasStopped() ? DBError(kErrorCancelled) : mTask.GetError();
  }

private:
  // Rows that follow each other, each with the level in which it differs from the one before; but the first one has none yet.
  class Part {
  public:
    void Add(SortedRows const& next, DBSortKeys& keys) {
      int const level =
          entries.empty() ? 0 : keys.Compare(lastKeys.data(), entries.back().row, next.key, next.row);
      if (entries.empty()) firstKeys.assign(next.key, next.length);
      entries.push_back({next.row, static_cast<std::uint8_t>(std::abs(level))});
      lastKeys.assign(next.key, next.length);
    }
    std::vector<Entry> entries;
    std::string firstKeys;
    std::string lastKeys;
  };

  void Fill(Parcel& parcel) {
    std::vector<std::uint64_t> rows;
    while (parcel.GetMemory() < mMostMemory / mParcels.size()) {
      rows.clear();
      {
        std::lock_guard const lock(mMutex);
        for (HBSerialKey<9> row; rows.size() < kRowsInBatch && !mHasAll;) {
          if (mIterator.NextRid(row)) {
            rows.push_back(row.GetValue());
          } else {
            mHasAll = true;
          }
        }
        mDone += static_cast<std::int64_t>(rows.size());
      }
      if (rows.empty()) break;
      parcel.Add(rows);
      // Only the thread of the task may ask it.
      if (mParcels.size() == 1 ? !mTask.Continue(mDone) : mOwner.IsTerminated()) break;
    }
    parcel.Sort();
  }

  // One of so many parts of what lies in memory.
  std::vector<std::unique_ptr<SortedRows>> GetSlices(std::size_t part, std::size_t parts) {
    Parcel const& largest =
        **std::max_element(mParcels.begin(), mParcels.end(),
                           [](auto const& a, auto const& b) { return a->GetCount() < b->GetCount(); });
    auto const cut = [&](Parcel const& parcel, std::size_t at) {
      if (at == 0 || at == parts) return at == 0 ? 0 : parcel.GetCount();
      return largest.GetCount() == 0 ? 0 : parcel.CountBefore(largest, largest.GetCount() * at / parts);
    };
    std::vector<std::unique_ptr<SortedRows>> slices;
    for (auto const& parcel : mParcels)
      slices.push_back(std::make_unique<Parcel::Slice>(*parcel, cut(*parcel, part), cut(*parcel, part + 1)));
    return slices;
  }

  void WriteParts(WorkerPool& workers) {
    mParts = std::vector<Part>(4 * mParcels.size());
    for (std::size_t i = 0; i < mParts.size(); ++i) {
      workers.Post([this, i] {
        DBSortKeys keys(*mTree.mKeys);
        Merge(GetSlices(i, mParts.size()), keys, [&](SortedRows const& next) { mParts[i].Add(next, keys); });
      });
    }
    workers.Drain();
    for (Part& part : mParts) Write(part);
  }

  void WriteAll() {
    constexpr std::size_t kMostInPart = 100'000;
    std::vector<std::unique_ptr<SortedRows>> sources = GetSlices(0, 1);
    for (auto& run : mRuns) sources.push_back(std::move(run));
    Part part;
    Merge(std::move(sources), *mTree.mKeys, [&](SortedRows const& next) {
      part.Add(next, *mTree.mKeys);
      if (part.entries.size() == kMostInPart) Write(part);
    });
    Write(part);
  }

  void Write(Part& part) {
    constexpr std::size_t kEntriesAtFirst = kMostEntries - 10;  // some room is left for rows that come later
    if (part.entries.empty()) return;
    part.entries[0].level =
        mLastKeys.empty() ? 0xFF
                          : static_cast<std::uint8_t>(std::abs(mTree.mKeys->Compare(
                                mLastKeys.data(), mLastRow, part.firstKeys.data(), part.entries[0].row)));
    mLastKeys = std::move(part.lastKeys);
    mLastRow = part.entries.back().row;
    for (Entry const& entry : part.entries) {
      mEntries.push_back(entry);
      if (mEntries.size() < kEntriesAtFirst) continue;
      mTree.Append(mEntries);
      mEntries.clear();
    }
    part = {};
  }

  DBSortTree& mTree;
  DBRidListIter mIterator;
  std::int64_t const mCount;
  std::size_t const mMostMemory = Machine::GetMemoryForWork(kMostMemory);
  Task& mTask;
  Thread const& mOwner = *Thread::CurrentThread();
  std::mutex mMutex;
  bool mHasAll = false;
  std::int64_t mDone = 0;
  std::vector<std::unique_ptr<Parcel>> mParcels;
  std::vector<std::unique_ptr<SortedRows>> mRuns;
  std::vector<Part> mParts;     // stay until the workers have ended, whatever ends their work
  std::vector<Entry> mEntries;  // of the node that is being filled
  std::string mLastKeys;        // of the last row that was written
  std::uint64_t mLastRow = 0;
};

DBError DBSortTree::Build(DBAbstractRidList& rows, Task& task) {
  std::lock_guard const lock(mMutex);
  Clear();
  DBError const error = mKeys->GetStatus() != 0 ? mKeys->GetStatus() : Builder(*this, rows, task).Build();
  mKeys->LeaveRow();
  if (error != 0) Clear();
  return error;
}

}  // namespace Velmar
