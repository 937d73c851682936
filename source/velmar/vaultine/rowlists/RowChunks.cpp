/*
 * Keeps a list of rows as chunks in memory, ascending by number, in front of what is stored under
 * a node. Chunks are read when asked for, and a mark at the front and behind each chunk tells
 * which gaps are known to hold no stored rows, so that they need no reading. Changes stay in
 * memory until Write stores the marked blocks; when memory gets short, everything is written and
 * dropped, and later read again. Reading can thus insert or drop chunks, so indexes, pointers and
 * references to chunks of a list do not outlast the next call that may read into it.
 */
#include "vaultine/rowlists/RowChunks.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <utility>

#include "HBFile.h"
#include "vaultine/rowlists/StoredRows.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kBatch = 256;  // chunks that are read in one go when somebody walks
// The 16 low bits, one for each block of a chunk.
constexpr std::uint32_t kAllBlocks = (1u << RowChunk::kBlocks) - 1;

}  // namespace

RowListMemory RowListMemory::sOfEngine(256 << 20);

// Gives the index of the first chunk whose number is not below the wanted one, or the size if
// there is none.
std::size_t RowChunks::LowerBound(std::uint64_t number) const noexcept {
  if (mChunks.empty() || number <= mChunks.front().GetNumber()) return 0;
  // Where it is in a list without gaps; it never stands behind that.
  std::uint64_t const guess = number - mChunks.front().GetNumber();
  // Numbers ascend without repeats, so the chunk at index i has at least the front's number plus
  // i. With 10, 11, 14, 20 in memory, 11 is found at index 1 at once; for 14 the guess is 4, and
  // the search finds index 2.
  if (guess < mChunks.size() && mChunks[guess].GetNumber() == number) return guess;
  auto const end =
      mChunks.begin() + static_cast<std::ptrdiff_t>(std::min<std::uint64_t>(guess, mChunks.size()));
  return static_cast<std::size_t>(std::lower_bound(mChunks.begin(), end, number,
                                                   [](RowChunk const& chunk, std::uint64_t wanted) {
                                                     return chunk.GetNumber() < wanted;
                                                   }) -
                                  mChunks.begin());
}

// Forgets the memory but not the list: what is stored counts again and will be read. Changes not
// yet written are lost, so Write goes first where they matter.
void RowChunks::Drop() noexcept {
  mChunks.clear();
  mMemory.Count(std::exchange(mBytes, 0), 0);
  mIsKnownAtFront = mIsNew = false;
}

// Empties the list itself. The front counts as known, so nothing is read any more, and mIsNew
// makes the next Write delete what is stored.
void RowChunks::Clear() noexcept {
  mChunks.clear();
  mMemory.Count(std::exchange(mBytes, 0), 0);
  mIsKnownAtFront = mIsNew = true;
}

// --- Reading -----------------------------------------------------------------------------------------------

RowChunk& RowChunks::Find(std::uint64_t number) {
  // The chunk is made if there is none, so the caller gets one without rows for a number that has
  // nothing stored.
  std::size_t at = LowerBound(number);
  if (at == mChunks.size() || mChunks[at].GetNumber() != number) {
    MakeRoom(at);
    if (IsKnownBefore(at)) {
      mChunks.emplace(mChunks.begin() + static_cast<std::ptrdiff_t>(at), number);
      // The new chunk splits a known gap, and both parts stay known: with 3 and 9 in memory, 5
      // gets the mark and 3 keeps its own.
      mChunks[at].isKnownBehind = true;
      ++mReads;
    } else {
      Read(at, number, 1);
    }
  }
  mLast = at;
  return mChunks[at];
}

// Counts the memory now and then, since counting takes time too.
void RowChunks::MakeRoom(std::size_t& at) {
  // Memory is counted after 64 chunks read or made.
  if (mReads < kBatch / 4) return;
  mReads = 0;
  std::size_t const before = mChunks.size();
  StoreIfLarge();
  // A changed size means that all was dropped, so the new chunk goes to the front of an empty
  // list.
  if (mChunks.size() != before) at = 0;
}

void RowChunks::StoreIfLarge() {
  // Without a node there is nowhere to write, and the chunks stay however large they are.
  if (HasRoom() || !GetNode()) return;
  Write();
  Drop();
}

// More than a question: it also reports the present bytes to mMemory, in exchange for the number
// reported last, and gets back the share this list may use.
bool RowChunks::HasRoom() noexcept {
  std::size_t bytes = mChunks.size() * sizeof(RowChunk);
  for (RowChunk const& chunk : mChunks) bytes += chunk.GetMemory();
  std::size_t const share = mMemory.Count(std::exchange(mBytes, bytes), bytes);
  return bytes <= std::min(mMostBytes, share);
}

// Reads a chunk, which is not in memory, and those that follow, up to the next one that is. Puts them at
// `at`.
void RowChunks::Read(std::size_t& at, std::uint64_t number, std::uint32_t most) {
  // Reading stops before the next chunk in memory, which may be newer than what is stored.
  std::uint64_t const end = at < mChunks.size() ? mChunks[at].GetNumber() : RowChunk::kNone;
  std::vector<RowChunk> read;
  read.emplace_back(number);
  RowChunk::Bits bits;
  std::memset(bits.words, 0, sizeof bits.words);
  // Of few rows the places are taken, since it takes long to look through all bits for the smallest form.
  constexpr std::uint32_t kFew = 16;
  std::uint16_t places[kFew];
  std::uint32_t count = 0;
  auto const add = [&](std::uint32_t place, std::uint32_t word) {
    bits.words[place / 64] |= std::uint64_t{word} << place % 64;
    // Takes the lowest bit off in each round. It ends at a count of 17, since beyond 16 the bits
    // are used and the exact number does not matter.
    for (; word && count <= kFew; word &= word - 1, ++count) {
      if (count < kFew)
        places[count] =
            static_cast<std::uint16_t>(place + static_cast<std::uint32_t>(std::countr_zero(word)));
    }
  };
  auto const finish = [&] {
    if (count > kFew) {
      read.back().Take(bits);
    } else if (count > 0) {
      read.back().Append({places, count});
      // These rows came from what is stored, so no block differs from it.
      read.back().changedBlocks = 0;
    }
  };
  bool isFull = false, isDamaged = false;
  if (mPosition) {
    StoredRows stored(*mPosition, read.back().GetFirstRow());
    for (; stored; stored.Next()) {
      std::uint64_t const row = stored.GetRow();
      // The first row of a later chunk closes the present one. Nothing is stored between the two,
      // so the gap is known.
      if (std::uint64_t const next = RowChunk::NumberOf(row); next != read.back().GetNumber()) {
        if (next >= end) break;
        // The row belongs to one chunk too many. What follows the last chunk is then unknown, and
        // its mark stays off.
        isFull = read.size() == most;
        if (isFull) break;
        finish();
        read.back().isKnownBehind = true;
        read.emplace_back(next);
        std::memset(bits.words, 0, sizeof bits.words);
        count = 0;
      }
      std::uint32_t const place = static_cast<std::uint32_t>(row - read.back().GetFirstRow());
      // A length of 0 is a single row; otherwise the bytes hold bits, 32 rows for each 4 of them,
      // so the second group begins 32 places on.
      if (stored.GetLength() == 0) add(place, 1);
      for (std::uint32_t i = 0; i < stored.GetLength(); i += 4)
        add(place + i * 8, GetBig32(stored.GetBytes() + i));
    }
    isDamaged = stored.IsDamaged();
  }
  read.back().isKnownBehind = !isFull;
  mReads += static_cast<std::uint32_t>(read.size());
  if (isDamaged) {
    // Nobody shall work with the wrong rows.
    mIsDamaged = true;
    mPosition->GetFilePtr()->ForceClose(kErrorDamaged);
    // Clear makes the old index void. One chunk is still put in, since the caller is about to
    // refer to it.
    Clear();
    at = 0;
    read.resize(1);
    read[0].isKnownBehind = true;
  } else {
    finish();
  }
  mChunks.insert(mChunks.begin() + static_cast<std::ptrdiff_t>(at), std::make_move_iterator(read.begin()),
                 std::make_move_iterator(read.end()));
}

RowChunk* RowChunks::GetNext(std::uint64_t number) {
  // Looks for the first chunk with rows from this number on, itself included; null when none is
  // left. A round reads if it must, then walks as far as the gaps are known.
  for (std::size_t at = LowerBound(number);; ++number, at = LowerBound(number)) {
    if (!IsKnownBefore(at) && (at == mChunks.size() || mChunks[at].GetNumber() != number)) {
      MakeRoom(at);
      Read(at, number, kBatch);
      at = LowerBound(number);
    }
    for (; at < mChunks.size(); ++at) {
      if (mChunks[at].GetCount() != 0) {
        mLast = at;
        return &mChunks[at];
      }
      // Something may be stored behind this chunk, so the next round starts with the number after
      // it.
      if (!mChunks[at].isKnownBehind) break;
    }
    if (at == mChunks.size()) return nullptr;
    number = mChunks[at].GetNumber();
  }
}

// Looks for the last chunk with rows before this number, itself excluded. kNone starts behind all.
RowChunk* RowChunks::GetPrevious(std::uint64_t number) {
  while (number != 0) {
    std::size_t const at = LowerBound(number);
    // Whether the gap before `at` ends right at this number, so that a search from here covers all
    // of it.
    bool const isNext = at < mChunks.size() ? mChunks[at].GetNumber() == number : number == RowChunk::kNone;
    // A look at what is stored is needed unless the gap is known or the chunk before is the direct
    // neighbour.
    if (!IsKnownBefore(at) && !(at > 0 && mChunks[at - 1].GetNumber() + 1 == number)) {
      HBKey<255> key;
      if (number == RowChunk::kNone) {
        mPosition->GetEnd();
      } else {
        mPosition->Get(HBSerialKey<9>(number * RowChunk::kRows));
      }
      bool const found = mPosition->GetPrev(key) != HBPosition::kNoNode && DBBitmap::IsRowKey(key);
      std::uint64_t const stored = found ? RowChunk::NumberOf(key.GetSerialKeyValue()) : 0;
      // What is stored lies nearer than the chunk in memory, so it has to be read first.
      if (found && (at == 0 || stored > mChunks[at - 1].GetNumber())) {
        // The one from which we came may have had to make room.
        RowChunk& chunk = Get(stored);
        // Get may have moved or dropped chunks, so the starting chunk is looked up again. If it is
        // still there, nothing is stored between the two.
        std::size_t const behind = LowerBound(number);
        if (behind < mChunks.size() ? mChunks[behind].GetNumber() == number : number == RowChunk::kNone)
          chunk.isKnownBehind = true;
        if (chunk.GetCount() != 0) return &chunk;
        number = stored;
        continue;
      }
      // Nothing is stored in the gap, which later walks need not find out again. With 3 and 9 in
      // memory and a start at 7, chunks 7 and 8 were not looked at, so no mark is set.
      if (isNext) (at == 0 ? mIsKnownAtFront : mChunks[at - 1].isKnownBehind) = true;
    }
    if (at == 0) return nullptr;
    mLast = at - 1;
    if (mChunks[at - 1].GetCount() != 0) return &mChunks[at - 1];
    number = mChunks[at - 1].GetNumber();
  }
  return nullptr;
}

// Tells whether memory holds all rows. Each gap, at the front and at the end too, must be known or
// have no room for a chunk, as between 4 and 5.
bool RowChunks::IsWhole() const noexcept {
  for (std::size_t i = 0; i <= mChunks.size(); ++i) {
    std::uint64_t const next = i ? mChunks[i - 1].GetNumber() + 1 : 0;
    if (!IsKnownBefore(i) && !(i < mChunks.size() && mChunks[i].GetNumber() == next)) return false;
  }
  return true;
}

bool RowChunks::LoadAll() {
  if (IsWhole()) return true;
  std::uint64_t number = 0;
  while (RowChunk const* const chunk = GetNext(number)) {
    // What is not there any more had to make room.
    if (number != 0 && mChunks.front().GetNumber() >= number) return false;
    number = chunk->GetNumber() + 1;
  }
  return IsWhole();
}

// --- Adding ------------------------------------------------------------------------------------------------

void RowChunks::AddInOrder(std::span<std::uint64_t const> rows) {
  // The rows must ascend without repeats, so those of a chunk lie together. Row 63,490 is place 2
  // of chunk 1.
  std::vector<std::uint16_t> places;
  for (std::size_t i = 0; i < rows.size();) {
    std::uint64_t const number = RowChunk::NumberOf(rows[i]);
    std::uint64_t const first = number * RowChunk::kRows;
    places.clear();
    for (; i < rows.size() && rows[i] - first < RowChunk::kRows; ++i)
      places.push_back(static_cast<std::uint16_t>(rows[i] - first));
    RowChunk& chunk = Get(number);
    // A refused Append has done nothing, so all the places can still be added.
    if (!chunk.Append(places)) chunk.Add(places);
  }
}

// Each chunk gets all of its rows at once.
void RowChunks::Add(std::span<std::uint64_t const> rows) {
  if (rows.empty()) return;
  // Finds a pair that does not strictly ascend, so repeated rows count as out of order too.
  if (std::adjacent_find(rows.begin(), rows.end(), std::greater_equal<>()) == rows.end())
    return AddInOrder(rows);
  auto const [least, greatest] = std::minmax_element(rows.begin(), rows.end());
  std::uint64_t const first = RowChunk::NumberOf(*least);
  std::uint64_t const count = RowChunk::NumberOf(*greatest) - first + 1;
  // Rows 0 and 1,000,000,000 would span 15,752 chunks for two rows, so they are sorted instead.
  if (count > 1000 + rows.size()) {
    // Far from each other: too many chunks would be counted for nothing.
    std::vector<std::uint64_t> sorted(rows.begin(), rows.end());
    std::sort(sorted.begin(), sorted.end());
    sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
    return AddInOrder(sorted);
  }
  std::vector<std::uint32_t> ends(count + 1);  // of the places of each chunk; at first where they begin
  // Counted one entry further on, so that the sums give where each chunk begins. For 3, 0 and 2
  // rows they are 0, 3, 3, 5; filling moves the first three to 3, 3, 5, which are the ends.
  for (std::uint64_t const row : rows) ++ends[RowChunk::NumberOf(row) - first + 1];
  for (std::size_t i = 1; i < ends.size(); ++i) ends[i] += ends[i - 1];
  std::vector<std::uint16_t> places(rows.size());
  for (std::uint64_t const row : rows)
    places[ends[RowChunk::NumberOf(row) - first]++] = static_cast<std::uint16_t>(row % RowChunk::kRows);
  for (std::uint32_t i = 0, begin = 0; i < count; begin = ends[i++]) {
    // A chunk without new rows is left out, or Get might read it for nothing.
    if (ends[i] != begin) Get(first + i).Add({places.data() + begin, ends[i] - begin});
  }
}

// --- Writing -----------------------------------------------------------------------------------------------

static bool HasRows(RowChunk const& chunk, std::uint32_t block) noexcept {
  std::uint32_t const first = block * DBBitmap::kRows;
  std::uint16_t next = 0;
  // The next place may lie in a later block, so finding one is not enough.
  return chunk.GetPlacesFrom(first, &next, 1) != 0 && next < first + DBBitmap::kRows;
}

void RowChunks::Write() {
  if (!GetNode()) return;
  // Remembered for the whole call, since the member is reset before the first block is stored.
  bool const isNew = mIsNew;
  if (isNew) mPosition->DeleteBelow();
  mIsNew = false;  // what is stored from here on stays, also when memory runs out
  for (RowChunk& chunk : mChunks) {
    if (chunk.changedBlocks == 0) continue;
    for (std::uint32_t block = 0; block < RowChunk::kBlocks; ++block) {
      if (!(chunk.changedBlocks >> block & 1)) continue;
      // With nothing stored before, an empty block has nothing to replace. In an older list it
      // still goes to Store, since its former rows may be stored.
      if (isNew && !HasRows(chunk, block)) continue;
      std::uint64_t rows[DBBitmap::kRows / 64];
      chunk.GetBlock(block, rows);
      DBBitmap stored;
      stored.Take(chunk.GetFirstRow() + block * DBBitmap::kRows, rows);
      stored.Store(*mPosition, isNew);
    }
    // After all blocks of the chunk: if storing one throws, the marks remain for the next Write.
    chunk.changedBlocks = 0;
    chunk.Shrink();
  }
}

// --- Two lists ---------------------------------------------------------------------------------------------

void RowChunks::Combine(RowChunk::Operation operation, RowChunks& a, RowChunks& b) {
  // A few rows more or less leave most of what is stored as it is.
  bool const isSmall = &a == this && operation != RowChunk::kAnd && b.mChunks.size() < mChunks.size() / 4;
  // Merge makes all chunks anew and marks them all. With 100 chunks here and 20 in `b`, Apply
  // changes at most those of `b`, so it is preferred. It also serves when a list does not fit in
  // memory.
  if (!isSmall && a.LoadAll() && b.LoadAll()) {
    Merge(operation, a, b);
  } else if (&b != this) {
    if (&a != this) CopyNode(a);
    Apply(operation, b, false);
  } else if (operation == RowChunk::kDiff) {
    // What only this list has goes first, so that a walk over the other one finds all the rest.
    Apply(RowChunk::kAnd, a, false);
    // With rows 1, 2 here and 2, 3 in `a`, the first step leaves 2, and taking that from `a` gives
    // 3.
    Apply(RowChunk::kDiff, a, true);
  } else {
    // For kAnd and kOr the order of the two lists makes no difference.
    Apply(operation, a, false);
  }
}

// Chunk by chunk, for lists of any size. In reverse this is taken away from the other list.
void RowChunks::Apply(RowChunk::Operation operation, RowChunks& other, bool reverse) {
  // kAnd can change just the chunks this list has, the others just those the other list has, so
  // that one is walked.
  RowChunks& walked = operation == RowChunk::kAnd ? *this : other;
  RowChunk result;
  std::uint64_t number = 0;
  while (RowChunk const* const next = walked.GetNext(number)) {
    // Copied out first, since Get may move the chunks of the walked list.
    number = next->GetNumber();
    RowChunk& mine = Get(number);
    RowChunk const& theirs = other.Get(number);
    reverse ? result.Combine(operation, theirs, mine) : result.Combine(operation, mine, theirs);
    // Forward operations either only add or only take away rows, so an equal count means equal
    // rows and nothing to store. In reverse the rows can differ at the same count.
    if (reverse || result.GetCount() != mine.GetCount()) {
      mine.SwapRows(result);
      mine.changedBlocks = kAllBlocks;
    }
    ++number;
  }
}

void RowChunks::CopyNode(RowChunks& other) {
  // The node lacks the changes in memory until they are written.
  other.Write();
  GetNode()->CopyFromAnchor(*other.mPosition, 0);
  // The node now has the other list's rows, so the chunks here are out of date.
  Drop();
}

// Into new chunks, when both are in memory.
void RowChunks::Merge(RowChunk::Operation operation, RowChunks const& a, RowChunks const& b) {
  // The memory of the former ones serves them.
  std::vector<RowChunk> former;
  // Not when this is an operand, as its chunks are still read below.
  if (&a != this && &b != this) former = std::move(mChunks);
  std::vector<RowChunk> made;
  made.reserve(std::max(a.mChunks.size(), b.mChunks.size()));
  auto x = a.mChunks.begin();
  auto y = b.mChunks.begin();
  while (x != a.mChunks.end() || y != b.mChunks.end()) {
    // A list at its end gets the number behind all chunks, so the other one goes first.
    std::uint64_t const numberX = x != a.mChunks.end() ? x->GetNumber() : RowChunk::kNone;
    std::uint64_t const numberY = y != b.mChunks.end() ? y->GetNumber() : RowChunk::kNone;
    RowChunk& chunk = made.emplace_back(std::min(numberX, numberY));
    RowChunk* const old = made.size() <= former.size() ? &former[made.size() - 1] : nullptr;
    if (old) chunk.SwapRows(*old);
    if (numberX == numberY) {
      chunk.Combine(operation, *x, *y);
    } else if (numberX < numberY && operation != RowChunk::kAnd) {
      chunk.CopyRows(*x);
    } else if (numberY < numberX && operation == RowChunk::kOr) {
      chunk.CopyRows(*y);
    } else {
      // Needed also for a new chunk, as the swap may have brought in former rows.
      chunk.ClearRows();
    }
    x += numberX <= numberY;
    y += numberY <= numberX;
    chunk.isKnownBehind = true;
    chunk.changedBlocks = kAllBlocks;
    if (chunk.GetCount() == 0) {
      // The next chunk gets the same index, so it finds this memory again.
      if (old) chunk.SwapRows(*old);
      made.pop_back();
    }
  }
  // Not before the loop is done, since `a` or `b` may be this list.
  mChunks = std::move(made);
  mIsKnownAtFront = mIsNew = true;
  StoreIfLarge();
}

void RowChunks::Take(RowChunks& other) {
  if (other.IsWhole()) {
    mChunks = std::move(other.mChunks);
    for (RowChunk& chunk : mChunks) {
      chunk.changedBlocks = kAllBlocks;
      // IsWhole also accepts direct neighbours without the mark, so it is set for all.
      chunk.isKnownBehind = true;
    }
    mIsKnownAtFront = mIsNew = true;
    StoreIfLarge();
  } else {
    Copy(other);
  }
  other.Clear();
}

void RowChunks::Copy(RowChunks& other) {
  RowChunks none;
  // Makes it known to be empty, so Merge with kOr gives a plain copy.
  none.Clear();
  if (other.LoadAll()) {
    Merge(RowChunk::kOr, other, none);
  } else {
    // Too large for memory, so it is copied from node to node.
    CopyNode(other);
  }
}

}  // namespace Velmar
