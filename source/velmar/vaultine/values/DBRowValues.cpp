#include "vaultine/values/DBRowValues.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <new>

namespace Velmar {

// --- Memory ------------------------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t kFirstBlock = 8 << 10;
constexpr std::uint32_t kBlock = 256 << 10;
// Straight from the system, and back to it: one of its large pages.
constexpr std::uint32_t kLargeBlock = 2 << 20;
constexpr std::size_t kMostOfOneSize = 8;

// Each first touch of a small page costs more than the record in it.
void* MapLargePages(std::size_t size) {
  constexpr std::size_t kPage = kLargeBlock;
  size = (size + 4095) / 4096 * 4096;
  void* const mapped =
      mmap(nullptr, size + kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (mapped == MAP_FAILED) throw std::bad_alloc();
  char* const begin = static_cast<char*>(mapped);
  std::size_t const before = -reinterpret_cast<std::uintptr_t>(begin) % kPage;
  if (before != 0) munmap(begin, before);
  munmap(begin + before + size, kPage - before);
  madvise(begin + before, size, MADV_HUGEPAGE);
  return begin + before;
}

}  // namespace

void DBRowMemory::AddBlock(std::uint32_t wanted) {
  std::uint32_t const usual = mBlocks.empty()                   ? kFirstBlock
                              : mBlocks.size() < kMostOfOneSize ? kBlock
                                                                : kLargeBlock;
  std::uint32_t const size = std::max(usual, wanted);
  void* bytes;
  if (size < kLargeBlock) {
    bytes = ::operator new(size);
  } else {
    bytes = MapLargePages(size);
  }
  mBlocks.push_back({static_cast<char*>(bytes), size, 0});
  mEnd = mBlocks.back().bytes;
  mLimit = mEnd + size;
}

void DBRowMemory::Free(Block& block) noexcept {
  if (block.size < kLargeBlock) {
    ::operator delete(block.bytes);
  } else if (block.bytes) {
    munmap(block.bytes, block.size);
  }
  block.bytes = nullptr;
}

void* DBRowMemory::Take(std::uint32_t size) {
  constexpr std::uintptr_t kAlignment = alignof(std::uint64_t);
  std::uintptr_t const gap = -reinterpret_cast<std::uintptr_t>(mEnd) % kAlignment;
  if (static_cast<std::uintptr_t>(mLimit - mEnd) < gap + size) {
    AddBlock(size);
  } else {
    mEnd += gap;
  }
  return std::exchange(mEnd, mEnd + size);
}

char* DBRowMemory::Move(char* piece, std::uint32_t& capacity, std::uint32_t used, std::uint32_t wanted) {
  // A piece that has others behind it may have to grow again.
  if (piece) wanted += wanted / 2;
  if (static_cast<std::uint64_t>(mLimit - mEnd) < wanted) AddBlock(wanted);
  char* const moved = std::exchange(mEnd, mEnd + wanted);
  ++mBlocks.back().pieces;
  if (used) std::memcpy(moved, piece, used);
  if (piece) Give(piece);
  capacity = wanted;
  return moved;
}

void DBRowMemory::Give(char const* piece) noexcept {
  auto const has = [&](Block const& block) {
    return block.bytes && piece >= block.bytes && piece < block.bytes + block.size;
  };
  if (mLastGiven >= mBlocks.size() || !has(mBlocks[mLastGiven])) {
    mLastGiven =
        static_cast<std::size_t>(std::find_if(mBlocks.begin(), mBlocks.end(), has) - mBlocks.begin());
  }
  Block& block = mBlocks[mLastGiven];
  if (--block.pieces == 0 && mLastGiven != 0 && &block != &mBlocks.back()) Free(block);
}

void DBRowMemory::Release(std::size_t kept) noexcept {
  while (mBlocks.size() > kept) {
    Free(mBlocks.back());
    mBlocks.pop_back();
  }
  if (mBlocks.empty()) return;
  mBlocks[0].pieces = 0;
  mEnd = mBlocks[0].bytes;
  mLimit = mEnd + mBlocks[0].size;
}

// --- Values ------------------------------------------------------------------------------------------------

namespace {

// The order of a value's key and a field's, whose bytes follow its length. Mostly both have one byte, or differ in the first.
int CompareKeys(HNode node, unsigned char const* key) noexcept {
  std::uint32_t const length = key[0];
  std::uint32_t const implicit = node.Bytes()[0] >> 3 & 3;  // 3: a length byte stands before the key
  if (implicit != 3 && length != 0) [[likely]] {
    if (int const order = node.Bytes()[1] - key[1]; order != 0) return order;
    if (implicit == 0 && length == 1) return 0;
  }
  std::uint32_t const other = node.KeyLength();
  int const order = std::memcmp(node.KeyBytes(), key + 1, std::min(other, length));
  return order != 0 ? order : static_cast<int>(other) - static_cast<int>(length);
}

}  // namespace

std::uint32_t DBRowValues::Seek(HBAbstractKey const& key, bool& found) const noexcept {
  unsigned char const* const wanted = key.GetKeyString() + 1;
  unsigned char const* const nodes = reinterpret_cast<unsigned char const*>(mBytes);
  if (mLast >= mLength) mLast = 0;
  std::uint32_t at = mLast;
  while (at < mLength) {
    HNode const node(nodes + at);
    int const order = CompareKeys(node, wanted);
    if (order >= 0) {
      found = order == 0;
      if (found) mLast = at;
      if (found || at != mLast || at == 0) return at;
      at = mLast = 0;  // it lies before the one that was asked for last
      continue;
    }
    mLast = at;
    at += node.HasChildren() ? static_cast<std::uint32_t>(ValueAt(at).GetTree().size()) : node.Size();
  }
  return at;
}

// Makes a node of so many bytes in the place of the one with this key, if there is one.
char* DBRowValues::MakeRoom(HBAbstractKey const& key, std::uint32_t size) {
  bool found = false;
  std::uint32_t const at = Seek(key, found);
  std::uint32_t const former = found ? static_cast<std::uint32_t>(ValueAt(at).GetTree().size()) : 0;
  std::uint32_t const length = mLength - former + size;
  if (length > mCapacity) mBytes = mMemory->Grow(mBytes, mCapacity, mLength, length);
  char* const place = mBytes + at;
  if (size != former && at + former != mLength)
    std::memmove(place + size, place + former, mLength - at - former);
  mLength = length;
  if (size != 0) mLast = at;
  if (mLast >= mLength) mLast = 0;
  mTail = size != 0 && at + size == length ? at : length == 0 ? 0 : kUnknown;
  return place;
}

// Records are mostly filled in the order of their fields. False, and nothing done, where that is not so.
bool DBRowValues::Append(HBAbstractKey const& key, std::string_view bytes) {
  unsigned char const* const subKey = key.GetKeyString() + 1;
  auto const nodeAt = [this](std::uint32_t at) { return reinterpret_cast<unsigned char*>(mBytes) + at; };
  if (mTail == kUnknown || (mLength != 0 && CompareKeys(HNode(nodeAt(mTail)), subKey) >= 0)) return false;
  std::uint32_t const length = static_cast<std::uint32_t>(bytes.size());
  std::uint32_t const most = mLength + HNode::kMostHead + subKey[0] + length;
  if (most > mCapacity) mBytes = mMemory->Grow(mBytes, mCapacity, mLength, most);
  mTail = mLength;
  mLength = static_cast<std::uint32_t>(
      HNode::Write(nodeAt(mTail), subKey + 1, subKey[0], bytes.data(), length) - nodeAt(0));
  return true;
}

void DBRowValues::Set(HBAbstractKey const& key, Kind kind, std::string_view bytes) {
  if (kind == kBytes && Append(key, bytes)) return;
  static constexpr char kNote[1] = {};
  if (kind == kDeleted) bytes = {kNote, 1};
  if (kind == kInFile) bytes = {};
  unsigned char const* const subKey = key.GetKeyString() + 1;
  std::uint32_t const length = static_cast<std::uint32_t>(bytes.size());
  auto* const place = reinterpret_cast<unsigned char*>(MakeRoom(key, HNode::SizeFor(subKey[0], length)));
  HNode::Write(place, subKey + 1, subKey[0], bytes.data(), length);
  if (kind != kBytes) *place |= HNode::kChildren;
  hasFiles = hasFiles || kind == kInFile;
}

void DBRowValues::SetTree(HBAbstractKey const& key, std::string_view tree) {
  std::memcpy(MakeRoom(key, static_cast<std::uint32_t>(tree.size())), tree.data(), tree.size());
}

void DBRowValues::Delete(HBAbstractKey const& key) {
  if (isWhole) {
    MakeRoom(key, 0);
  } else {
    Set(key, kDeleted);
  }
}

// --- Calculations that wait --------------------------------------------------------------------------------

namespace {

// Those of a record stand side by side.
std::vector<DBStaleValue>::iterator FindFirst(std::vector<DBStaleValue>& all,
                                              DBHeldRow const& held) noexcept {
  return std::partition_point(all.begin(), all.end(),
                              [&](DBStaleValue const& stale) { return stale.held->row < held.row; });
}

}  // namespace

DBStaleValue const* DBHeldRow::FindStale(HBAbstractKey const& key) const noexcept {
  if (!hasStale) return nullptr;
  HBKey<10> field;  // all repetitions are noted with the first
  HBAbstractKey::TruncateSerialKey(key, field);
  for (auto stale = FindFirst(rows.mStale, *this); stale != rows.mStale.end() && stale->held == this;
       ++stale) {
    if (stale->key == key || (stale->allRepetitions && stale->key == field)) return &*stale;
  }
  return nullptr;
}

// Several values lead to one calculation, and are mostly set one after the other.
void DBHeldRow::NoteStale(HBAbstractKey const& key, bool allRepetitions) {
  NoteValue();
  std::vector<DBStaleValue>& all = rows.mStale;
  if (hasStale && all.back().held == this && all.back().key == key &&
      (all.back().allRepetitions || !allRepetitions))
    return;
  if (!allRepetitions && FindStale(key)) return;
  auto const place = std::lower_bound(all.begin(), all.end(), key,
                                      [this](DBStaleValue const& stale, HBAbstractKey const& other) {
                                        return stale.held == this ? stale.key < other : stale.held->row < row;
                                      });
  if (place != all.end() && place->held == this && place->key == key) {
    place->allRepetitions = true;
  } else {
    all.insert(place, {this, HBKey<10>(key), allRepetitions});
  }
  hasStale = true;
}

DBStaleValue const& DBHeldRow::GetFirstStale() const noexcept { return *FindFirst(rows.mStale, *this); }

DBStaleValue DBHeldRow::Take(DBStaleValue const& stale) noexcept {
  std::vector<DBStaleValue>& all = rows.mStale;
  DBStaleValue const taken = stale;
  auto const next = all.erase(all.begin() + (&stale - all.data()));
  hasStale = (next != all.end() && next->held == this) || (next != all.begin() && next[-1].held == this);
  return taken;
}

void DBHeldRow::NoteMissingFunction(HBAbstractKey const& field) {
  lacksFunctions = true;
  std::vector<HBSerialKey<5>>& all = rows.uncalculated;
  if (std::find(all.begin(), all.end(), field) == all.end()) all.emplace_back(field);
}

void DBHeldRow::LeaveToHost(HBAbstractKey const& value) {
  lacksFunctions = true;
  rows.leftToHost[row].emplace(value);
}

void DBHeldRow::TakeFromHost(HBAbstractKey const& value) noexcept {
  auto const left = rows.leftToHost.find(row);
  if (left == rows.leftToHost.end()) return;
  left->second.erase(HBKey<10>(value));
  if (left->second.empty()) rows.leftToHost.erase(left);
}

std::set<HBKey<10>> const& DBHeldRow::GetLeftToHost() const {
  static std::set<HBKey<10>> const none;
  auto const left = lacksFunctions ? rows.leftToHost.find(row) : rows.leftToHost.end();
  return left != rows.leftToHost.end() ? left->second : none;
}

void DBHeldRow::Clear() noexcept {
  DBRowValues::Clear();
  ForgetMissing();
  ForgetStale();
}

void DBHeldRow::ForgetMissing() noexcept {
  if (lacksFunctions) rows.leftToHost.erase(row);
  lacksFunctions = false;
}

void DBHeldRow::ForgetStale() noexcept {
  if (!hasStale) return;
  hasStale = false;
  auto const first = FindFirst(rows.mStale, *this);
  rows.mStale.erase(first, std::find_if(first, rows.mStale.end(),
                                        [this](DBStaleValue const& stale) { return stale.held != this; }));
}

// --- Records -----------------------------------------------------------------------------------------------

std::size_t DBHeldRows::FindBlock(std::uint64_t row) const noexcept {
  // Mostly records come in their order.
  if (mBlocks.empty() || mBlocks.back().front()->row <= row) return mBlocks.empty() ? 0 : mBlocks.size() - 1;
  auto const after =
      std::upper_bound(mBlocks.begin(), mBlocks.end(), row,
                       [](std::uint64_t wanted, Block const& block) { return wanted < block.front()->row; });
  return after == mBlocks.begin() ? 0 : static_cast<std::size_t>(after - mBlocks.begin()) - 1;
}

std::size_t DBHeldRows::FindPlace(Block const& block, std::uint64_t row) noexcept {
  if (block.back()->row < row) return block.size();
  auto const place =
      std::lower_bound(block.begin(), block.end(), row,
                       [](DBHeldRow const* held, std::uint64_t wanted) { return held->row < wanted; });
  return static_cast<std::size_t>(place - block.begin());
}

// Of the first one from that row on; it may be the end of its block.
void DBHeldRows::FindPlace(std::uint64_t row, std::size_t& block, std::size_t& place) const noexcept {
  block = FindBlock(row);
  place = mBlocks.empty() ? 0 : FindPlace(mBlocks[block], row);
}

DBHeldRow* DBHeldRows::Find(std::uint64_t row) const noexcept {
  if (mBlocks.empty()) return nullptr;
  Block const& block = mBlocks[FindBlock(row)];
  std::size_t const place = FindPlace(block, row);
  return place < block.size() && block[place]->row == row ? block[place] : nullptr;
}

DBHeldRow& DBHeldRows::Add(std::uint64_t row) {
  if (DBHeldRow* const found = Find(row)) return *found;
  auto* const held = new (mMemory.Take(sizeof(DBHeldRow))) DBHeldRow(*this, mValueMemory, row);
  ++mCount;
  ++mChanges;
  if (mBlocks.empty()) {
    mBlocks.push_back({held});
    return *held;
  }
  std::size_t const index = FindBlock(row);
  Block& block = mBlocks[index];
  std::size_t const place = FindPlace(block, row);
  if (block.size() < kMostInBlock) {
    block.insert(block.begin() + static_cast<std::ptrdiff_t>(place), held);
  } else if (place == block.size()) {
    mBlocks.insert(mBlocks.begin() + static_cast<std::ptrdiff_t>(index) + 1, Block{held});
  } else {
    auto const middle = block.begin() + kMostInBlock / 2;
    Block behind(middle, block.end());
    block.erase(middle, block.end());
    Block& target = place <= block.size() ? block : behind;
    std::size_t const there = place <= block.size() ? place : place - block.size();
    target.insert(target.begin() + static_cast<std::ptrdiff_t>(there), held);
    mBlocks.insert(mBlocks.begin() + static_cast<std::ptrdiff_t>(index) + 1, std::move(behind));
  }
  return *held;
}

void DBHeldRows::Remove(std::uint64_t row) {
  DBHeldRow* const held = Find(row);
  if (!held) return;
  held->ForgetStale();
  held->ForgetMissing();
  std::size_t const index = FindBlock(row);
  Block& block = mBlocks[index];
  block.erase(block.begin() + static_cast<std::ptrdiff_t>(FindPlace(block, row)));
  --mCount;
  ++mChanges;
  if (block.empty()) mBlocks.erase(mBlocks.begin() + static_cast<std::ptrdiff_t>(index));
}

}  // namespace Velmar
