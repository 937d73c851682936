#include "DBSortTree.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "DBFileUser.h"
#include "DBRidList.h"
#include "DBRowSet.h"
#include "vaultine/records/DBSortKeys.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// A node of the order has 9 bytes for each row: its id and its level. So it is when it travels: then the ids are big-endian, and the
// nodes are counted from 1 in their order.

// They read one record at a time. Whoever adds a row while a formula is at work for another one has keys of his own.
class DBSortTree::KeysInUse {
public:
  explicit KeysInUse(DBSortTree const& tree) : mTree(tree) {
    if (tree.mUsesKeys) mFormer = std::exchange(tree.mKeys, std::make_unique<DBSortKeys>(*tree.mKeys));
    tree.mUsesKeys = true;
  }
  ~KeysInUse() {
    if (mFormer) {
      mTree.mKeys = std::move(mFormer);
    } else {
      mTree.mUsesKeys = false;
      mTree.mKeys->LeaveRow();
    }
  }
  KeysInUse(KeysInUse const&) = delete;
  KeysInUse& operator=(KeysInUse const&) = delete;

private:
  DBSortTree const& mTree;
  std::unique_ptr<DBSortKeys> mFormer;
};

DBSortTree::DBSortTree(DBRowSet& rows, DBSortSpec const& spec)
    : mRows(rows),
      mLevels(spec.GetMaxLevel()),
      mKeys(std::make_unique<DBSortKeys>(rows, spec)),
      mNode(rows.GetFileUser().GetTempFile()) {}

DBSortTree::~DBSortTree() = default;

void DBSortTree::Clear() {
  std::lock_guard const lock(mMutex);
  mNode.DeleteBelow();
  mBlocks.clear();
  mFirst.clear();
  mEntries.clear();
  mLoaded = ~std::size_t{0};
  mIsChanged = false;
  ++mChangeCount;
  mHasKeyOrder = true;
}

// --- Blocks ------------------------------------------------------------------------------------------------

// Of rows that went with their disk the places are left.
std::vector<DBSortTree::Entry>& DBSortTree::Load(std::size_t block) const {
  if (block == mLoaded) return mEntries;
  Store();
  unsigned char bytes[9 * 2 * kMostEntries];
  std::uint32_t size = 0;
  mNode.Get(HBSerialKey<5>(mBlocks[block].id), bytes, size, sizeof bytes);
  mEntries.assign(mBlocks[block].count, {0, 0});
  for (std::size_t i = 0; i < std::min<std::size_t>(size / 9, mEntries.size()); ++i) {
    std::memcpy(&mEntries[i].row, bytes + 9 * i, 8);
    mEntries[i].level = bytes[9 * i + 8];
  }
  mLoaded = block;
  return mEntries;
}

void DBSortTree::Store() const {
  if (!std::exchange(mIsChanged, false)) return;
  unsigned char bytes[9 * kMostEntries];
  for (std::size_t i = 0; i < mEntries.size(); ++i) {
    std::memcpy(bytes + 9 * i, &mEntries[i].row, 8);
    bytes[9 * i + 8] = mEntries[i].level;
  }
  mNode.Put(HBSerialKey<5>(mBlocks[mLoaded].id), bytes, static_cast<std::uint32_t>(9 * mEntries.size()));
}

// After a change of the entries that are loaded.
void DBSortTree::Touch(std::size_t block) {
  mIsChanged = true;
  ++mChangeCount;
  mFirst.resize(std::min(mFirst.size(), block + 1));
  mBlocks[block].count = static_cast<std::uint16_t>(mEntries.size());
  std::uint8_t highest = 0;
  for (Entry const& entry : mEntries) highest = std::max(highest, entry.level);
  mBlocks[block].highest = highest;
}

// One that is loaded, and has no entries any more.
void DBSortTree::Drop(std::size_t block) {
  mNode.Delete(HBSerialKey<5>(mBlocks[block].id));
  mBlocks.erase(mBlocks.begin() + static_cast<std::ptrdiff_t>(block));
  mIsChanged = false;
  ++mChangeCount;
  mLoaded = ~std::size_t{0};
  mFirst.clear();
}

std::int64_t DBSortTree::FirstOf(std::size_t block) const {
  if (mFirst.empty()) mFirst.push_back(0);
  while (mFirst.size() <= mBlocks.size()) mFirst.push_back(mFirst.back() + mBlocks[mFirst.size() - 1].count);
  return mFirst[block];
}

std::size_t DBSortTree::FindBlock(std::int64_t place) const {
  static_cast<void>(FirstOf(0));
  // Mostly the block that was looked at last, or its neighbour.
  std::size_t const first = mLoaded < mBlocks.size() ? mLoaded - (mLoaded > 0) : mBlocks.size();
  for (std::size_t block = first; block < std::min(first + 3, mBlocks.size()); ++block) {
    if (place > mFirst[block] && place <= mFirst[block + 1]) return block;
  }
  return static_cast<std::size_t>(std::lower_bound(mFirst.begin(), mFirst.end(), place) - mFirst.begin()) - 1;
}

void DBSortTree::Append(std::vector<Entry> const& entries) {
  Store();
  mLoaded = mBlocks.size();
  mBlocks.push_back({++mLastId, 0, 0});
  mEntries = entries;
  Touch(mLoaded);
}

// --- Between machines --------------------------------------------------------------------------------------

void DBSortTree::Save(HBPosition const& position) const {
  std::lock_guard const lock(mMutex);
  HBPosition to(position);
  unsigned char bytes[9 * 2 * kMostEntries];
  for (std::size_t block = 0; block < mBlocks.size(); ++block) {
    std::size_t size = 0;
    for (Entry const& entry : Load(block)) {
      PutBig64(bytes + size, entry.row);
      bytes[size + 8] = entry.level;
      size += 9;
    }
    to.Put(HBSerialKey<5>(block + 1), bytes, static_cast<std::uint32_t>(size));
  }
}

bool DBSortTree::Load(HBPosition const& position, DBAbstractRidList& rows) {
  std::lock_guard const lock(mMutex);
  Clear();
  HBPosition from(position);
  DBTempRidList seen(mRows.GetFileUser());
  std::vector<Entry> entries;
  unsigned char bytes[9 * 2 * kMostEntries];
  bool isSound = true;
  std::uint32_t size = 0;
  for (std::uint64_t block = 1;
       isSound && from.Get(HBSerialKey<5>(block), bytes, size, sizeof bytes) != HBPosition::kNoNode;
       ++block) {
    entries.clear();
    for (std::uint32_t at = 0; isSound && at + 9 <= size; at += 9) {
      HBSerialKey<9> const row(GetBig64(bytes + at));
      bool const isFirst = block == 1 && at == 0;
      isSound = rows.IsSet(row) && !seen.IsSet(row) && (isFirst || bytes[at + 8] <= mLevels);
      entries.push_back({row.GetValue(), isFirst ? std::uint8_t{0xFF} : bytes[at + 8]});
      seen.Add(row);
    }
    isSound = isSound && !entries.empty() && entries.size() <= kMostEntries;
    if (isSound) Append(entries);
  }
  isSound = isSound && seen.GetCount() == rows.GetCount();
  isSound ? Store() : Clear();
  return isSound;
}

// --- Places ------------------------------------------------------------------------------------------------

std::int64_t DBSortTree::GetCount() const {
  std::lock_guard const lock(mMutex);
  return FirstOf(mBlocks.size());
}

bool DBSortTree::GetEntry(std::int64_t place, Entry& entry) const {
  if (place < 1 || place > FirstOf(mBlocks.size())) return false;
  std::size_t const block = FindBlock(place);
  entry = Load(block)[static_cast<std::size_t>(place - 1 - FirstOf(block))];
  return entry.row != 0;
}

bool DBSortTree::GetRow(std::int64_t place, HBSerialKey<9>& row) const {
  std::lock_guard const lock(mMutex);
  Entry entry;
  if (!GetEntry(place, entry)) return false;
  row = entry.row;
  return true;
}

std::string DBSortTree::KeyOf(std::uint64_t row) const {
  std::string key;
  mKeys->LookForChanges();
  mKeys->Append(key, HBSerialKey<9>(row));
  return key;
}

// The first place whose row does not come before the given one.
std::int64_t DBSortTree::FindPlace(std::string const& key, std::uint64_t row) const {
  std::int64_t low = 1;
  std::int64_t high = FirstOf(mBlocks.size()) + 1;
  while (low < high) {
    std::int64_t const middle = low + (high - low) / 2;
    Entry entry;
    if (!GetEntry(middle, entry)) break;
    if (mKeys->IsBefore(KeyOf(entry.row).c_str(), entry.row, key.c_str(), row)) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

std::int64_t DBSortTree::Find(HBSerialKey<9> const& row) const {
  std::lock_guard const lock(mMutex);
  std::uint64_t const number = row.GetValue();
  if (!mHasKeyOrder || mUsesKeys) return Scan(number);
  KeysInUse const inUse(*this);
  std::int64_t const place = FindPlace(KeyOf(number), number);
  Entry entry;
  return GetEntry(place, entry) && entry.row == number ? place : Scan(number);
}

// A row whose values have changed stands where they had put it.
std::int64_t DBSortTree::Scan(std::uint64_t row) const {
  // So does a new one, for which whoever makes many asks each time.
  if (Entry last; GetEntry(mLastInserted, last) && last.row == row) return mLastInserted;
  for (std::size_t block = 0; block < mBlocks.size(); ++block) {
    std::vector<Entry> const& entries = Load(block);
    auto const found =
        std::find_if(entries.begin(), entries.end(), [row](Entry const& entry) { return entry.row == row; });
    if (found != entries.end()) return FirstOf(block) + (found - entries.begin()) + 1;
  }
  return 0;
}

// --- Changes -----------------------------------------------------------------------------------------------

template <class Search>
std::int64_t DBSortTree::Insert(Search const& search, std::uint64_t row, std::string const& key) {
  constexpr int kMostTimes = 10;
  auto const levelBetween = [&](std::int64_t other) {
    Entry entry;
    return GetEntry(other, entry) ? static_cast<std::uint8_t>(std::abs(mKeys->Compare(
                                        KeyOf(entry.row).c_str(), entry.row, key.c_str(), row)))
                                  : static_cast<std::uint8_t>(0xFF);
  };
  std::int64_t place = 0;
  std::uint8_t before = 0;
  std::uint8_t behind = 0;
  // Formulas that are asked may take rows away, or bring others: then it has other neighbours.
  for (int i = 0; i < kMostTimes; ++i) {
    std::uint32_t const changes = mChangeCount;
    place = search();
    before = levelBetween(place - 1);
    behind = levelBetween(place);
    if (mChangeCount == changes) break;
  }
  place = std::min(place, FirstOf(mBlocks.size()) + 1);
  mLastInserted = place;
  if (mBlocks.empty()) {
    Append({{row, before}});
    return place;
  }
  std::size_t const block = place > FirstOf(mBlocks.size()) ? mBlocks.size() - 1 : FindBlock(place);
  auto const at = static_cast<std::size_t>(place - 1 - FirstOf(block));
  std::vector<Entry>& entries = Load(block);
  entries.insert(entries.begin() + static_cast<std::ptrdiff_t>(at), {row, before});
  if (at + 1 < entries.size()) entries[at + 1].level = behind;
  std::vector<Entry> rest;
  if (entries.size() > kMostEntries) {
    std::size_t const half = at + 1 == entries.size() ? at : entries.size() / 2;
    rest.assign(entries.begin() + static_cast<std::ptrdiff_t>(half), entries.end());
    entries.resize(half);
  }
  Touch(block);
  if (!rest.empty()) {
    Store();
    mBlocks.insert(mBlocks.begin() + static_cast<std::ptrdiff_t>(block) + 1, {++mLastId, 0, 0});
    mLoaded = block + 1;
    mEntries = std::move(rest);
    Touch(mLoaded);
  }
  // The next row may lie in another block.
  Entry next;
  if (GetEntry(place + 1, next) && next.level != behind) {
    std::size_t const other = FindBlock(place + 1);
    Load(other)[static_cast<std::size_t>(place - FirstOf(other))].level = behind;
    Touch(other);
  }
  return place;
}

std::int64_t DBSortTree::Add(HBSerialKey<9> const& row) {
  std::lock_guard const lock(mMutex);
  KeysInUse const inUse(*this);
  std::string const key = KeyOf(row.GetValue());
  auto const search = [&] {
    return mHasKeyOrder ? FindPlace(key, row.GetValue()) : FirstOf(mBlocks.size()) + 1;
  };
  return Insert(search, row.GetValue(), key);
}

void DBSortTree::AddAt(HBSerialKey<9> const& row, std::int64_t place) {
  std::lock_guard const lock(mMutex);
  KeysInUse const inUse(*this);
  std::string const key = KeyOf(row.GetValue());
  Insert([&] { return std::clamp<std::int64_t>(place, 1, FirstOf(mBlocks.size()) + 1); }, row.GetValue(),
         key);
}

std::int64_t DBSortTree::Remove(HBSerialKey<9> const& row) {
  std::lock_guard const lock(mMutex);
  std::int64_t const place = Find(row);
  if (place == 0) return 0;
  std::size_t const block = FindBlock(place);
  auto const at = static_cast<std::ptrdiff_t>(place - 1 - FirstOf(block));
  std::vector<Entry>& entries = Load(block);
  std::uint8_t const level = entries[static_cast<std::size_t>(at)].level;
  entries.erase(entries.begin() + at);
  Touch(block);
  if (entries.empty()) Drop(block);
  CloseGap(place, level);
  return place;
}

// Before the row of a place some have gone, which differed at up to that level. Perhaps they alone did: a new record stands where it was
// made.
void DBSortTree::CloseGap(std::int64_t place, std::uint8_t level) {
  Entry former;
  Entry next;
  if (!GetEntry(place, next)) return;
  std::uint8_t between = std::max(level, next.level);
  if (!mUsesKeys && GetEntry(place - 1, former)) {
    KeysInUse const inUse(*this);
    between = static_cast<std::uint8_t>(
        std::abs(mKeys->Compare(KeyOf(former.row).c_str(), former.row, KeyOf(next.row).c_str(), next.row)));
  }
  if (Entry now; GetEntry(place, now) && now.row == next.row && now.level != between) {
    std::size_t const other = FindBlock(place);
    Load(other)[static_cast<std::size_t>(place - 1 - FirstOf(other))].level = between;
    Touch(other);
  }
}

bool DBSortTree::GetExchanged(std::int64_t place, HBSerialKey<9>& before, HBSerialKey<9>& row) const {
  std::lock_guard const lock(mMutex);
  if (!mHasKeyOrder || mUsesKeys || !GetRow(place - 1, before) || !GetRow(place, row)) return false;
  KeysInUse const inUse(*this);
  std::uint64_t const first = before.GetValue();
  std::uint64_t const second = row.GetValue();
  return mKeys->IsBefore(KeyOf(second).c_str(), second, KeyOf(first).c_str(), first);
}

// All in one go. What is left is in order, but where new rows are given up: these stood in few places, whose neighbours are compared.
void DBSortTree::Remove(DBAbstractRidList& rows) {
  constexpr std::size_t kFewGaps = 50;
  std::lock_guard const lock(mMutex);
  std::vector<std::int64_t> gaps;  // the places behind them
  std::int64_t place = 1;
  std::optional<std::uint8_t> highest;  // of the levels in a gap
  for (std::size_t block = 0; block < mBlocks.size();) {
    std::vector<Entry>& entries = Load(block);
    std::size_t count = 0;
    bool isChanged = false;
    for (Entry entry : entries) {
      if (rows.IsSet(HBSerialKey<9>(entry.row))) {
        highest = std::max(highest.value_or(0), entry.level);
        isChanged = true;
        continue;
      }
      if (highest) {
        entry.level = std::max(*highest, entry.level);
        highest.reset();
        isChanged = true;
        if (gaps.size() <= kFewGaps) gaps.push_back(place);
      }
      entries[count++] = entry;
      ++place;
    }
    entries.resize(count);
    if (isChanged) Touch(block);
    entries.empty() ? Drop(block) : static_cast<void>(++block);
  }
  if (gaps.size() > kFewGaps) return;
  for (std::int64_t const gap : gaps) CloseGap(gap, 0);
}

// --- Groups ------------------------------------------------------------------------------------------------

std::int64_t DBSortTree::GetNextGroup(std::int64_t place, int level) const {
  std::lock_guard const lock(mMutex);
  if (place < 0 || place >= FirstOf(mBlocks.size())) return 0;
  if (place == 0) return 1;
  std::size_t block = FindBlock(place + 1);
  for (std::int64_t from = place - FirstOf(block); block < mBlocks.size(); ++block, from = 0) {
    if (mBlocks[block].highest < level) continue;
    std::vector<Entry> const& entries = Load(block);
    auto const found = std::find_if(entries.begin() + from, entries.end(),
                                    [level](Entry const& entry) { return entry.level >= level; });
    if (found != entries.end()) return FirstOf(block) + (found - entries.begin()) + 1;
  }
  return 0;
}

// The last place up to the given one where a group of the level begins.
std::int64_t DBSortTree::SearchBack(std::int64_t place, int level) const {
  if (place < 1 || place > FirstOf(mBlocks.size())) return 0;
  std::size_t block = FindBlock(place);
  for (std::int64_t end = place - FirstOf(block);; end = mBlocks[block].count) {
    if (mBlocks[block].highest >= level) {
      std::vector<Entry> const& entries = Load(block);
      for (std::int64_t at = end; at-- > 0;) {
        if (entries[static_cast<std::size_t>(at)].level >= level) return FirstOf(block) + at + 1;
      }
    }
    if (block-- == 0) return 1;
  }
}

std::int64_t DBSortTree::StayInGroup(std::int64_t from, std::int64_t to, int level) const {
  std::lock_guard const lock(mMutex);
  bool const forward = to > from;
  std::int64_t const last = std::clamp<std::int64_t>(to, 1, FirstOf(mBlocks.size()));
  // A group begins where a row differs from the one before it.
  std::int64_t place = forward ? from + 1 : from;
  while (forward ? place <= last : place > last) {
    std::size_t const block = FindBlock(place);
    std::int64_t const first = FirstOf(block) + 1;
    std::int64_t const behind = FirstOf(block + 1) + 1;
    if (mBlocks[block].highest >= level) {
      std::vector<Entry> const& entries = Load(block);
      for (; forward ? place <= last && place < behind : place > last && place >= first;
           place += forward ? 1 : -1) {
        if (entries[static_cast<std::size_t>(place - first)].level >= level)
          return forward ? place - 1 : place;
      }
    } else {
      place = forward ? behind : first - 1;
    }
  }
  return last;
}

std::int64_t DBSortTree::GetGroupBegin(std::int64_t place, int level) const {
  std::lock_guard const lock(mMutex);
  return SearchBack(place, level);
}

std::int64_t DBSortTree::GetPrevGroup(std::int64_t place, int level) const {
  std::lock_guard const lock(mMutex);
  std::int64_t const last = FirstOf(mBlocks.size());
  return place > last ? SearchBack(last, level) : SearchBack(SearchBack(place, level) - 1, level);
}

}  // namespace Velmar
