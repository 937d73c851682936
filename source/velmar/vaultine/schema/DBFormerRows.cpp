#include "vaultine/schema/DBFormerRows.h"

#include <algorithm>
#include <iterator>
#include <new>

#include "vaultine/btree/HBRowReader.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

void DBFormerRows::Begin(std::vector<HBKey<10>> columns, std::size_t mostMemory) {
  std::sort(columns.begin(), columns.end());  // as the nodes of a record are
  mColumns = std::move(columns);
  mMostMemory = mostMemory;
  BeginAgain();
}

// Mostly nobody has committed meanwhile, and short questions shouldn't pay for those who do.
void DBFormerRows::BeginAgain() noexcept {
  ++mMoment;
  mIsWhole.store(true, std::memory_order_release);
  mEarlier.reset();
  if (!mBrought.empty()) mBrought.clear();
  mBroughtMemory = 0;
  if (!HasAny()) return;
  Clear();
  mHasAny.store(false, std::memory_order_release);
}

void DBFormerRows::Clear() noexcept {
  mRows.clear();
  mNew.clear();
  mLately.clear();
  mMadeLately.clear();
  Count(0 - mMemory);
}

// A commit doesn't fail because somebody reads.
template <class Action>
void DBFormerRows::Change(Action&& action) noexcept {
  if (!IsWhole()) return;
  try {
    action();
    if (mMemory > mMostMemory || (mAccount && !mAccount->HasRoom())) Lose();
  } catch (std::bad_alloc const&) {
    Lose();
  }
  if (mAccount && !IsWhole()) {  // a host hands them on, and looks at none of them meanwhile
    std::lock_guard const lock(mMutex);
    Clear();
  }
  mHasAny.store(true, std::memory_order_release);
}

void DBFormerRows::Keep(HBPosition const& records, std::span<std::uint64_t const> rows) noexcept {
  constexpr std::size_t kPiece = 1000;
  Change([&] {
    HBPosition whole(records);
    HBRowReader reader(records, mColumns);
    for (; !rows.empty() && mMemory <= mMostMemory; rows = rows.subspan(std::min(rows.size(), kPiece))) {
      std::span<std::uint64_t const> const piece = rows.first(std::min(rows.size(), kPiece));
      if (mColumns.empty()) {
        for (std::uint64_t const row : piece) KeepWhole(whole, row);
        continue;
      }
      reader.Read(piece);
      for (std::size_t i = 0; i < reader.GetRows().size(); ++i) {
        std::string nodes;
        bool isShort = true;
        for (std::size_t column = 0; column < mColumns.size(); ++column) {
          HBRowReader::Value const value = reader.Get(i, column);
          isShort = isShort && value.state != HBRowReader::kBranch;
          if (value.state == HBRowReader::kValue)
            HNode::AppendTo(nodes, HSubKey(mColumns[column].GetKeyString() + 1), value.bytes);
        }
        if (isShort) {
          Add(reader.GetRows()[i], std::move(nodes));
        } else {
          KeepWhole(whole, reader.GetRows()[i]);
        }
      }
    }
  });
}

void DBFormerRows::Keep(std::uint64_t row, std::string nodes) noexcept {
  Change([&] { Add(row, std::move(nodes)); });
}

void DBFormerRows::KeepBrought(std::uint64_t row, std::string nodes) {
  constexpr std::size_t kMostMemory = 16 << 20;
  std::lock_guard const lock(mMutex);
  if (mBroughtMemory > kMostMemory) {
    mBrought.clear();
    mBroughtMemory = 0;
  }
  mBroughtMemory += sizeof(Row) + 8 * sizeof(void*) + nodes.size();
  mBrought.try_emplace(row, Row{true, std::move(nodes)});
}

void DBFormerRows::KeepWhole(HBPosition& records, std::uint64_t row) {
  constexpr std::size_t kMostOfValue = 1 << 20;  // what is longer is read where it lies
  if (IsKnown(row)) return;
  std::string nodes;
  if (!records.ReadTree(HBSerialKey<9>(row), nodes, kMostOfValue)) return;
  auto const* const bytes = reinterpret_cast<unsigned char const*>(nodes.data());
  for (std::size_t at = 0; at < nodes.size(); at += HNode::SizeOfTree(bytes + at, nodes.size() - at)) {
    if (HNode::IsNote(bytes + at, nodes.size() - at)) Lose();
  }
  Add(row, std::move(nodes));
}

void DBFormerRows::Add(std::uint64_t row, std::string nodes) {
  std::lock_guard const lock(mMutex);
  if (IsNew(row) || (mEarlier && mEarlier->Find(row))) return;
  std::size_t const size = nodes.size();
  if (!mRows.try_emplace(row, Row{true, std::move(nodes)}).second) return;
  mLately.push_back(row);
  Count(sizeof(Row) + 8 * sizeof(void*) + size);
}

bool DBFormerRows::IsKnown(std::uint64_t row) const {
  std::lock_guard const lock(mMutex);
  return mRows.contains(row) || IsNew(row) || (mEarlier && mEarlier->Find(row));
}

void DBFormerRows::KeepNew(std::uint64_t first, std::uint64_t last) noexcept {
  Change([&] {
    std::lock_guard const lock(mMutex);
    if (!mMadeLately.empty() && mMadeLately.back().second + 1 == first) {
      mMadeLately.back().second = last;
    } else {
      mMadeLately.emplace_back(first, last);
    }
    auto const next = mNew.upper_bound(first);
    if (next != mNew.begin() && std::prev(next)->second + 1 == first) {
      std::prev(next)->second = last;
    } else {
      mNew.emplace_hint(next, first, last);
      Count(8 * sizeof(void*));
    }
  });
}

bool DBFormerRows::IsNew(std::uint64_t row) const {
  auto const next = mNew.upper_bound(row);
  return next != mNew.begin() && std::prev(next)->second >= row;
}

DBFormerRows::News DBFormerRows::Take() {
  News news;
  std::lock_guard const lock(mMutex);
  for (std::uint64_t const row : mLately) {
    std::string& nodes = mRows.find(row)->second.nodes;
    Count(0 - nodes.size());
    news.rows.emplace_back(row, std::exchange(nodes, {}));
  }
  mLately.clear();
  news.made.swap(mMadeLately);
  return news;
}

DBFormerRows::Row const* DBFormerRows::Find(std::uint64_t row) const {
  static Row const sNew;
  if (!HasAny() && !IsAtHost()) return nullptr;
  if (Row const* const earlier = mEarlier ? mEarlier->Find(row) : nullptr) return earlier;
  std::lock_guard const lock(mMutex);
  if (auto const found = mRows.find(row); found != mRows.end()) return &found->second;
  if (IsNew(row)) return &sNew;
  auto const brought = mBrought.find(row);
  return brought != mBrought.end() ? &brought->second : nullptr;
}

std::uint64_t DBFormerRows::FindNext(std::uint64_t after) const {
  if (!HasAny()) return kNoRow;
  std::lock_guard const lock(mMutex);
  auto const next = mRows.upper_bound(after);
  return std::min(next == mRows.end() ? kNoRow : next->first, mEarlier ? mEarlier->FindNext(after) : kNoRow);
}

void DBFormerRows::AddTo(std::vector<std::uint64_t>& rows, std::uint64_t first, std::uint64_t last) const {
  if (!HasAny()) return;
  std::size_t const begin = rows.size();
  if (mEarlier) mEarlier->AddTo(rows, first, last);
  std::size_t const own = rows.size();
  std::lock_guard const lock(mMutex);
  for (auto at = mRows.lower_bound(first); at != mRows.end() && at->first <= last; ++at)
    rows.push_back(at->first);
  std::inplace_merge(rows.begin() + begin, rows.begin() + own, rows.end());
}

}  // namespace Velmar
