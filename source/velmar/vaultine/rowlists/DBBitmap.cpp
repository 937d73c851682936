/*
 * Holds one block of a row list in memory as words of 32 rows and moves it to and from its entries
 * in the file. Load, LoadNext and LoadPrev fill it and set mFirst, from which the row methods
 * count; Store cuts the words into runs and lonely rows again. The words have the same byte order
 * in memory as in the file, so runs are copied as they are, and whatever needs the order of rows
 * within a word swaps the bytes first. Changes to rows set mDirty, while Load and Store reset it.
 * Test looks up a single row without loading its block.
 */
#include "DBBitmap.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <ostream>
#include <vector>

#include "DBRow.h"
#include "HBFile.h"
#include "vaultine/rowlists/StoredRows.h"

namespace Velmar {

// The rows of a list lie below its node in entries under row ids, and a block is the 3968 ids from a multiple
// of that. A run is one or more words of 32 rows: its key is the first of them, its value the words. A lonely
// row is an empty value under its own id. Rows are bits of big-endian words, the lowest first, so row 0 is
// the last bit of byte 3.
//   rows 1, 2 and 40        under 0: 00 00 00 06 00 00 01 00
//   row 70                  under 70: nothing
//   rows 5, 6, 200 and 201  under 0: 00 00 00 60, under 192: 00 00 03 00
// Words of zeros are stored only when they are fewer than four and stand between others.

namespace {

// 3968 rows make 124 words or 496 bytes, the longest value that an entry can have.
constexpr std::uint32_t kBytes = DBBitmap::kWords * 4;

}  // namespace

// Gives the first id of the block before the one with rid: 5000 lies in the block from 3968, so
// out becomes 0. The first block has none before it, and the subtraction would wrap.
bool DBBitmap::GetPrevLoadKey(HBSerialKey<9> const& rid, HBSerialKey<9>& out) noexcept {
  std::uint64_t const first = FirstOfBlock(RowNumber(rid));
  if (first == 0) return false;
  out = first - kRows;
  return true;
}

DBBitmap& DBBitmap::operator=(DBBitmap const& other) noexcept {
  mFirst = other.mFirst;
  std::memcpy(mWords, other.mWords, sizeof mWords);
  SetValid(other.IsValid());
  mDirty = other.mDirty;
  mAtEnd = other.mAtEnd;
  return *this;
}

// Takes first as it is, so it must be the start of a block. The block isn't valid until Load or
// Take has filled it.
void DBBitmap::Initialize(std::uint64_t first) noexcept {
  mFirst = first;
  std::memset(mWords, 0, sizeof mWords);
  SetValid(false);
  mDirty = mAtEnd = false;
}

// --- Stored blocks -----------------------------------------------------------------------------------------

bool DBBitmap::Load(HBPosition& position, std::uint64_t row) {
  Initialize(FirstOfBlock(row));
  bool found = false;
  bool isDamaged = false;
  {
    StoredRows stored(position, mFirst);
    for (; stored && Contains(stored.GetRow()); stored.Next()) {
      found = true;
      if (stored.GetLength() == 0) {
        SetRow(stored.GetRow());
        continue;
      }
      // A run goes to the word of its key: the one under 192 in block 0 begins at word 6. This
      // stays inside mWords only for entries that pass IsSoundEntry.
      std::memcpy(mWords + (stored.GetRow() - mFirst) / 32, stored.GetBytes(), stored.GetLength());
      if (stored.GetLength() == kBytes) break;  // that is all of it
    }
    mAtEnd = stored.IsAtEnd();
    isDamaged = stored.IsDamaged();
  }
  if (isDamaged) {
    // Nobody shall work with the wrong rows.
    Initialize(mFirst);
    position.GetFilePtr()->ForceClose(kErrorDamaged);
    return false;
  }
  // SetRow has marked the block as changed for each lonely row, though it is just what the file
  // has.
  mDirty = false;
  SetValid(found);
  return found;
}

// Whole words, which lie in one block.
bool DBBitmap::IsSoundEntry(std::uint64_t row, std::uint32_t length) noexcept {
  std::uint64_t const at = row % kRows;
  return length == 0 || (at % 32 == 0 && length % 4 == 0 && at / 8 + length <= kBytes);
}

// Loads the block from first, or else the next one that has entries: with nothing between 3968 and
// a row 8000, it loads the block from 7936. First must begin a block, since a run that starts
// before it could be missed.
bool DBBitmap::LoadNext(HBPosition& position, std::uint64_t first) {
  HBKey<255> key;
  // What follows the very last row takes a byte more than the key of any row.
  if (position.Get(HBSerialKey<10>(first)) != HBPosition::kNoNode) return Load(position, first);
  return position.GetNext(key) != HBPosition::kNoNode && IsRowKey(key) &&
         Load(position, key.GetSerialKeyValue());
}

// The last entry before behind tells which block to load; kEndRow starts from the end. Behind
// should begin a block, or the entry found may belong to that same block.
bool DBBitmap::LoadPrev(HBPosition& position, std::uint64_t behind) {
  HBKey<255> key;
  if (behind == kEndRow) {
    position.GetEnd();
  } else {
    position.Get(HBSerialKey<10>(behind));
  }
  return position.GetPrev(key) != HBPosition::kNoNode && IsRowKey(key) &&
         Load(position, key.GetSerialKeyValue());
}

// With isNew no old entries are looked for, so the caller must know that the block has none. A
// block without rows yields no entries, and all its old ones are deleted.
void DBBitmap::Store(HBPosition& position, bool isNew) {
  struct Entry {
    std::uint64_t key;
    std::uint32_t word;
    std::uint32_t words;  // 0 for a lonely row
  };
  // Enough, as each entry takes at least one word of its own.
  Entry entries[kWords];
  std::uint32_t count = 0;
  for (std::uint32_t begin = 0; begin < kWords;) {
    std::uint32_t end = begin;
    std::uint32_t zeros = 0;
    // For rows 5, 6, 200 and 201 the first hole is words 1 to 5, which ends the run under 0. The
    // next run begins at word 6, so its key is 192.
    bool const hole = FindHole(end, zeros);
    if (end > begin) {
      bool const lonely = end - begin == 1 && std::popcount(mWords[begin]) == 1;
      std::uint64_t const key = mFirst + 32 * begin + (lonely ? std::countr_zero(Bits(begin)) : 0);
      entries[count++] = {key, begin, lonely ? 0 : end - begin};
    }
    if (!hole) break;
    begin = end + zeros;
  }

  // Entries of a former state that have no place in the new one.
  std::vector<std::uint64_t> stale;
  Entry const* next = entries;
  // Old and new keys both come in ascending order, so next only ever moves forward. When row 5
  // goes from rows 5 and 6, the new entry is the lonely 6, and the old key 0 is stale.
  auto const check = [&](std::uint64_t key) {
    while (next != entries + count && next->key < key) ++next;
    if (next == entries + count || next->key != key) stale.push_back(key);
  };
  // GetNext gives only what follows, so an entry right at the start of the block is checked by
  // itself.
  if (!isNew && position.Get(HBSerialKey<9>(mFirst)) != HBPosition::kNoNode) check(mFirst);
  HBKey<255> key;
  while (!isNew && position.GetNext(key) != HBPosition::kNoNode && IsRowKey(key) &&
         Contains(key.GetSerialKeyValue()))
    check(key.GetSerialKeyValue());
  // Deleted after the walk, so that GetNext steps through entries that are all still there.
  for (std::uint64_t const row : stale) position.Delete(HBSerialKey<9>(row));
  for (std::uint32_t i = 0; i < count; ++i) {
    position.Put(HBSerialKey<9>(entries[i].key), mWords + entries[i].word, entries[i].words * 4);
  }
  mDirty = false;
}

bool DBBitmap::Test(HBPosition& position, HBSerialKey<9> const& rid) {
  std::uint64_t const row = RowNumber(rid);
  if (row == kEndRow) return false;
  unsigned char value[kBytes] = {};
  std::uint32_t length = 0;
  std::uint64_t first = row;
  if (position.Get(rid, value, length, kBytes) == HBPosition::kNoNode) {
    HBKey<255> key;
    // Without an entry of its own, the row can only be in the run that begins before it.
    if (position.GetPrev(key, value, length, kBytes) != HBPosition::kLeafNode || !IsRowKey(key)) return false;
    first = key.GetSerialKeyValue();
  } else if (length == 0) {
    return true;
  }
  std::uint64_t const word = (row - first) / 32;
  // The run ends before the row. This also refuses a lonely row in front, whose length is 0, and a
  // run of an earlier block, which never reaches beyond that block.
  if (4 * word + 4 > length) return false;
  std::uint32_t bits;
  std::memcpy(&bits, value + 4 * word, 4);
  // Row 201 in the run under 192 is bit 9 of word 0: 00 00 03 00 is 0x300 when swapped, so the bit
  // is set.
  return __builtin_bswap32(bits) >> (row - first) % 32 & 1;
}

// Looks from word on for the next hole and sets word to its start and count to its length. Zeros
// at the very beginning or end are a hole however few they are; between other words it takes four.
// Without a hole word becomes kWords.
bool DBBitmap::FindHole(std::uint32_t& word, std::uint32_t& count) const noexcept {
  count = 0;
  if (word == 0 && mWords[0] == 0) {
    while (count < kWords && mWords[count] == 0) ++count;
    return true;
  }
  for (std::uint32_t at = word; at < kWords; ++at) {
    if (mWords[at] == 0) {
      if (count++ == 0) word = at;
    } else if (count >= 4) {
      return true;
    } else {
      // Too short for a hole, so these zeros stay in the run.
      count = 0;
    }
  }
  if (count == 0) word = kWords;
  return count != 0;
}

// --- Rows --------------------------------------------------------------------------------------------------

bool DBBitmap::SetRow(std::uint64_t row) noexcept {
  std::uint64_t const at = row - mFirst;
  // A row before the block wraps to a huge number, so this one comparison refuses both sides.
  if (at >= kRows) return false;
  // Row 40 is bit 8 of word 1, and swapped it lies in memory as 00 00 01 00.
  std::uint32_t const bit = __builtin_bswap32(1u << at % 32);
  std::uint32_t& word = mWords[at / 32];
  if (word & bit) return false;
  word |= bit;
  mDirty = true;
  return true;
}

bool DBBitmap::ClearRow(std::uint64_t row) noexcept {
  std::uint64_t const at = row - mFirst;
  if (at >= kRows) return false;
  std::uint32_t const bit = __builtin_bswap32(1u << at % 32);
  std::uint32_t& word = mWords[at / 32];
  // A row that wasn't there changes nothing, and the block needn't be stored for it.
  if (!(word & bit)) return false;
  word &= ~bit;
  mDirty = true;
  return true;
}

// Sets as much of the range as lies in this block and leaves the rest for the next: from row 3960
// with a count of 20 it sets 8 rows, count becomes 12 and row 3968. Row must lie in this block.
// Row moves on even when the range ends here, so count tells whether anything is left.
std::uint32_t DBBitmap::SetBits(std::uint64_t& row, std::int64_t& count) noexcept {
  std::uint32_t changed = 0;
  std::uint32_t at = static_cast<std::uint32_t>(row - mFirst);
  std::uint32_t const end = static_cast<std::uint32_t>(
      std::min<std::uint64_t>(at + static_cast<std::uint64_t>(std::max<std::int64_t>(count, 0)), kRows));
  count -= end - at;
  while (at < end) {
    std::uint32_t const low = at % 32;
    std::uint32_t const some = std::min(32 - low, end - at);
    // A shift by 32 is undefined, so a full word has its own case.
    std::uint32_t const bits = __builtin_bswap32((some == 32 ? ~0u : (1u << some) - 1) << low);
    std::uint32_t& word = mWords[at / 32];
    changed += static_cast<std::uint32_t>(std::popcount(bits & ~word));
    word |= bits;
    at += some;
  }
  if (changed) mDirty = true;
  row = mFirst + kRows;
  return changed;
}

// Reads 62 numbers of 64 bits, the lowest bit being the lowest row. Row 40 is bit 40 of the first
// one and comes to bit 8 of word 1.
void DBBitmap::Take(std::uint64_t first, std::uint64_t const* bits) noexcept {
  mFirst = first;
  for (std::uint32_t i = 0; i < kWords; ++i)
    mWords[i] = __builtin_bswap32(static_cast<std::uint32_t>(bits[i / 2] >> i % 2 * 32));
  SetValid(true);
  mDirty = true;
}

// Unlike Initialize it keeps mFirst and marks the block as changed, so a Store that follows
// removes its entries.
void DBBitmap::Clear() noexcept {
  std::memset(mWords, 0, sizeof mWords);
  mDirty = true;
}

bool DBBitmap::IsClear() const noexcept {
  return std::all_of(std::begin(mWords), std::end(mWords), [](std::uint32_t word) { return word == 0; });
}

std::uint32_t DBBitmap::GetCount() const noexcept {
  std::uint32_t count = 0;
  // Two words at a time, which needs an even kWords. The byte order doesn't matter for counting.
  for (std::uint32_t i = 0; i < kWords; i += 2) {
    count += static_cast<std::uint32_t>(
        std::popcount(static_cast<std::uint64_t>(mWords[i]) << 32 | mWords[i + 1]));
  }
  return count;
}

// Counts the rows up to and including this one, which must lie in the block. With rows 1, 2 and 40
// the rank of 40 is 3, and that of 39 is 2.
std::uint32_t DBBitmap::GetRank(std::uint64_t row) const noexcept {
  std::uint32_t const at = static_cast<std::uint32_t>(row - mFirst);
  std::uint32_t count = 0;
  for (std::uint32_t i = 0; i < at / 32; ++i) count += static_cast<std::uint32_t>(std::popcount(mWords[i]));
  return count + static_cast<std::uint32_t>(std::popcount(Bits(at / 32) & (~0u >> (31 - at % 32))));
}

bool DBBitmap::GetRowOffset(DBRow& row) const noexcept {
  std::uint64_t const number = RowNumber(row.GetKey());
  if (!Contains(number)) return false;
  // Set even when the row isn't in the list; it is then the number of rows before it.
  row.SetOffset(GetRank(number));
  return TestRow(number);
}

// The reverse of GetRank, with ranks from 1. For rank 3 of rows 1, 2 and 40, word 0 takes off two,
// and the first bit of word 1 gives 32 + 8.
std::uint64_t DBBitmap::GetRow(std::uint32_t rank) const noexcept {
  if (rank == 0) return kEndRow;
  for (std::uint32_t i = 0; i < kWords; ++i) {
    std::uint32_t bits = Bits(i);
    std::uint32_t const count = static_cast<std::uint32_t>(std::popcount(bits));
    if (rank > count) {
      rank -= count;
      continue;
    }
    while (--rank) bits &= bits - 1;
    return mFirst + 32 * i + static_cast<std::uint32_t>(std::countr_zero(bits));
  }
  return kEndRow;
}

bool DBBitmap::GetRid(DBRow& row) const noexcept {
  std::uint64_t const found = GetRow(static_cast<std::uint32_t>(row.GetOffset()));
  if (found == kEndRow) return false;
  row.Set(HBSerialKey<9>(found), row.GetOffset());
  return true;
}

// --- Whole blocks ------------------------------------------------------------------------------------------

template <class Combine>
std::uint32_t DBBitmap::CombineWith(DBBitmap const& other, Combine combine) noexcept {
  std::uint32_t changed = 0;
  for (std::uint32_t i = 0; i < kWords; ++i) {
    std::uint32_t const word = combine(mWords[i], other.mWords[i]);
    changed += static_cast<std::uint32_t>(std::popcount(word ^ mWords[i]));
    mWords[i] = word;
  }
  if (changed) mDirty = true;
  return changed;
}

std::uint32_t DBBitmap::And(DBBitmap const& other) noexcept {
  return CombineWith(other, [](std::uint32_t a, std::uint32_t b) { return a & b; });
}
std::uint32_t DBBitmap::Or(DBBitmap const& other) noexcept {
  return CombineWith(other, [](std::uint32_t a, std::uint32_t b) { return a | b; });
}
std::uint32_t DBBitmap::Diff(DBBitmap const& other) noexcept {
  return CombineWith(other, [](std::uint32_t a, std::uint32_t b) { return a & ~b; });
}

// --- Walking -----------------------------------------------------------------------------------------------

std::uint32_t DBBitmap::FirstAtOrBehind(std::uint32_t at) const noexcept {
  if (at >= kRows) return kRows;
  std::uint32_t word = at / 32;
  std::uint32_t bits = Bits(word) & ~0u << at % 32;
  while (bits == 0 && ++word < kWords) bits = Bits(word);
  return word < kWords ? word * 32 + static_cast<std::uint32_t>(std::countr_zero(bits)) : kRows;
}

// Starts a walk with kEndRow or any row before the block, and ends it with kEndRow.
std::uint64_t DBBitmap::NextRow(std::uint64_t row) const noexcept {
  std::uint32_t const found =
      FirstAtOrBehind(row == kEndRow || row < mFirst
                          ? 0
                          : static_cast<std::uint32_t>(std::min<std::uint64_t>(row - mFirst + 1, kRows)));
  return found == kRows ? kEndRow : mFirst + found;
}

std::uint64_t DBBitmap::PrevRow(std::uint64_t row) const noexcept {
  // Nothing lies before the first row, and end - 1 would wrap below.
  if (row <= mFirst) return kEndRow;
  // Not looked at itself.
  std::uint32_t const end = static_cast<std::uint32_t>(std::min<std::uint64_t>(row - mFirst, kRows));
  std::uint32_t word = (end - 1) / 32;
  // Keeps the bits below the row. Before 40 that leaves nothing of word 1, so with rows 1, 2 and
  // 40 word 0 is next, where 6 has 29 leading zeros: 31 - 29 is row 2.
  std::uint32_t bits = Bits(word) & ~0u >> (31 - (end - 1) % 32);
  while (bits == 0) {
    if (word-- == 0) return kEndRow;
    bits = Bits(word);
  }
  return mFirst + word * 32 + 31 - static_cast<std::uint32_t>(std::countl_zero(bits));
}

VELMAR_EXPORT std::ostream& operator<<(std::ostream& stream, DBBitmap const& bitmap) {
  for (std::uint32_t word = 0; word < DBBitmap::kWords; ++word) {
    for (std::uint32_t bit = 0; bit < 32; ++bit) {
      stream << (bitmap.Bits(word) >> bit & 1 ? 'X' : '-');
      if (bit % 4 == 3) stream << ' ';
    }
    stream << std::endl;
  }
  return stream;
}

}  // namespace Velmar
