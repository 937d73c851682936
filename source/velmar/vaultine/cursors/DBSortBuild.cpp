#include <algorithm>
#include <array>
#include <cstring>

#include "DBFileUser.h"
#include "DBRidList.h"
#include "DBRowSet.h"
#include "DBSortTree.h"
#include "support/Machine.h"
#include "support/Task.h"
#include "support/Workers.h"
#include "vaultine/cursors/DBSortKeys.h"

namespace Velmar {

// Each processor makes the keys of some rows and sorts them. What is more than the memory allows goes to the
// temporary file in runs that are sorted; in the end one pass merges runs and memory into the order.

namespace {

constexpr std::size_t kMostMemory = 192 << 20;
constexpr std::uint32_t kRowsAtOnce = 1024;

// Rows with their keys, in order.
class SortedRows {
public:
  virtual ~SortedRows() = default;
  virtual bool Next() = 0;
  std::uint64_t row = 0;
  char const* key = nullptr;
  std::size_t length = 0;
};

class Parcel final : public SortedRows {
public:
  explicit Parcel(DBSortKeys const& keys) : mMaker(keys) {}
  std::size_t GetMemory() const noexcept { return mItems.size() * sizeof(Item) + mKeys.size(); }
  void Add(HBSerialKey<9> const& id) {
    std::size_t const offset = mKeys.size();
    mMaker.Append(mKeys, id);
    // The first bytes of the first key mostly decide.
    std::uint64_t prefix = 0;
    std::size_t const size =
        std::min<std::size_t>({static_cast<unsigned char>(mKeys[offset + 1]), 8, mKeys.size() - offset - 2});
    std::memcpy(&prefix, mKeys.data() + offset + 2, size);
    mItems.push_back({__builtin_bswap64(prefix), id.GetValue(), offset, mKeys.size() - offset});
  }
  void Sort() {
    std::sort(mItems.begin(), mItems.end(), [this](Item const& a, Item const& b) {
      return a.prefix != b.prefix
                 ? a.prefix < b.prefix
                 : mMaker.IsBefore(mKeys.data() + a.offset, a.row, mKeys.data() + b.offset, b.row);
    });
    mNext = 0;
  }
  bool Next() override {
    if (mNext == mItems.size()) return false;
    Item const& item = mItems[mNext++];
    row = item.row;
    key = mKeys.data() + item.offset;
    length = item.length;
    return true;
  }
  void Clear() {
    mItems.clear();
    mKeys.clear();
  }

private:
  struct Item {
    std::uint64_t prefix;
    std::uint64_t row;
    std::size_t offset;
    std::size_t length;
  };
  DBSortKeys mMaker;
  std::vector<Item> mItems;
  std::string mKeys;
  std::size_t mNext = 0;
};

// In the temporary file: for each row its id, the length of its key in two bytes, and the key; cut into
// nodes.
class Run final : public SortedRows {
public:
  explicit Run(HBFile* file) : mNode(file) {}
  void Add(SortedRows const& from) {
    std::uint16_t const size = static_cast<std::uint16_t>(from.length);
    mBytes.append(reinterpret_cast<char const*>(&from.row), sizeof from.row);
    mBytes.append(reinterpret_cast<char const*>(&size), sizeof size);
    mBytes.append(from.key, from.length);
    while (mBytes.size() - mAt >= kNodeSize) Write(kNodeSize);
  }
  void Finish() {
    if (mBytes.size() > mAt) Write(mBytes.size() - mAt);
    mBytes.clear();
    mAt = 0;
    mNode.GetBegin();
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
    mAt += kHead + size;
    return true;
  }

private:
  static constexpr std::size_t kNodeSize = 1000;
  void Write(std::size_t size) {
    mNode.Put(HBSerialKey<5>(++mCount), mBytes.data() + mAt, static_cast<std::uint32_t>(size));
    mAt += size;
    if (mAt > (1 << 16)) mBytes.erase(0, std::exchange(mAt, 0));
  }
  bool Fill(std::size_t size) {
    while (mBytes.size() - mAt < size) {
      char bytes[kNodeSize];
      std::uint32_t read = 0;
      HBKey<255> name;
      if (mNode.GetNext(name, bytes, read, sizeof bytes) == HBPosition::kNoNode) return false;
      if (mAt > (1 << 16)) mBytes.erase(0, std::exchange(mAt, 0));
      mBytes.append(bytes, read);
    }
    return true;
  }

  HBTempPosition mNode;
  std::string mBytes;
  std::size_t mAt = 0;
  std::uint64_t mCount = 0;
};

// Calls back with each row of several sources in their common order.
template <class Take>
void Merge(std::vector<SortedRows*> sources, DBSortKeys& keys, Take&& take) {
  auto const isBehind = [&](SortedRows const* a, SortedRows const* b) {
    return keys.IsBefore(b->key, b->row, a->key, a->row);
  };
  std::erase_if(sources, [](SortedRows* source) { return !source->Next(); });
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
    bool const inParallel = mTree.mKeys->MayRunInParallel() && mCount > std::int64_t{4 * kRowsAtOnce};
    auto const threads = static_cast<std::size_t>(inParallel ? std::max(1, Machine::GetProcessorCount()) : 1);
    for (std::size_t i = 0; i < threads; ++i) mParcels.push_back(std::make_unique<Parcel>(*mTree.mKeys));
    WorkerPool workers(u"Sorter", static_cast<unsigned>(threads));
    bool const hasWorkers = inParallel && workers.Start();
    for (;;) {
      if (hasWorkers) {
        for (auto const& parcel : mParcels) workers.Post([this, &parcel] { Fill(*parcel); });
        workers.Drain();
      } else {
        Fill(*mParcels.front());
      }
      if (!mTask.Continue(mDone)) return mTask.GetError();
      if (mHasAll) break;
      mRuns.push_back(std::make_unique<Run>(mTree.mRows.GetFileUser().GetTempFile()));
      Merge(GetParcels(), *mTree.mKeys, [this](SortedRows const& next) { mRuns.back()->Add(next); });
      mRuns.back()->Finish();
      for (auto const& parcel : mParcels) parcel->Clear();
    }
    Write();
    return 0;
  }

private:
  std::vector<SortedRows*> GetParcels() const {
    std::vector<SortedRows*> sources;
    for (auto const& parcel : mParcels) sources.push_back(parcel.get());
    return sources;
  }

  void Fill(Parcel& parcel) {
    auto rows = std::make_unique<std::array<HBSerialKey<9>, kRowsAtOnce>>();
    while (parcel.GetMemory() < kMostMemory / mParcels.size()) {
      std::uint32_t count = 0;
      {
        std::lock_guard const lock(mMutex);
        while (count < kRowsAtOnce && !mHasAll) {
          mIterator.NextRid((*rows)[count]) ? static_cast<void>(++count) : static_cast<void>(mHasAll = true);
        }
        mDone += count;
      }
      if (count == 0) break;
      for (std::uint32_t i = 0; i < count; ++i) parcel.Add((*rows)[i]);
      // Others are asked when they have done their part.
      if (mParcels.size() == 1 && !mTask.Continue(mDone)) break;
    }
    parcel.Sort();
  }

  void Write() {
    std::vector<SortedRows*> sources = GetParcels();
    for (auto const& run : mRuns) sources.push_back(run.get());
    std::vector<Entry> entries;
    std::string last;
    std::uint64_t lastRow = 0;
    Merge(std::move(sources), *mTree.mKeys, [&](SortedRows const& next) {
      int const level =
          last.empty() ? 0xFF : std::abs(mTree.mKeys->Compare(last.data(), lastRow, next.key, next.row));
      entries.push_back({next.row, static_cast<std::uint8_t>(level)});
      last.assign(next.key, next.length);
      lastRow = next.row;
      // Some room is left for rows that come later.
      if (entries.size() < kMostEntries - 10) return;
      mTree.Append(entries);
      entries.clear();
    });
    if (!entries.empty()) mTree.Append(entries);
    mTree.Store();
  }

  DBSortTree& mTree;
  DBRidListIter mIterator;
  std::int64_t const mCount;
  Task& mTask;
  std::mutex mMutex;
  bool mHasAll = false;
  std::int64_t mDone = 0;
  std::vector<std::unique_ptr<Parcel>> mParcels;
  std::vector<std::unique_ptr<Run>> mRuns;
};

DBError DBSortTree::Build(DBAbstractRidList& rows, Task& task) {
  std::lock_guard const lock(mMutex);
  Clear();
  DBError const error = Builder(*this, rows, task).Build();
  if (error != 0) Clear();
  return error;
}

}  // namespace Velmar
