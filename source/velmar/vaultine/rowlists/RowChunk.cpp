/*
 * Holds the places of one chunk in one of three forms: ascending places, runs with inclusive ends,
 * or a bit for each place. Changes are made in the present form; when that would grow too large,
 * the rows go through a bitmap on the stack into another one. mForm, mSize and mCount have to fit
 * what lies in mData, and mSize is 0 for bits. changedBlocks gathers the blocks that were touched;
 * CopyRows, SwapRows and Take do not mark them, which is left to their callers.
 */
#include "vaultine/rowlists/RowChunk.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "support/TakeMemory.h"

namespace Velmar {

// Changing and asking one chunk. Two of them: RowChunkCombine.cpp.

namespace {

// How many places lie before one. Without branches, since nobody can foretell where a search ends.
std::uint32_t LowerBound(std::uint16_t const* places, std::uint32_t size, std::uint32_t place) noexcept {
  // The places must ascend. With {2, 5, 9} and 6 the first two rounds skip 2 and 5, and 9 is not
  // before 6, so the result is 2. An empty array gives 0 and is not read.
  std::uint16_t const* from = places;
  while (size > 1) {
    std::uint32_t const half = size / 2;
    from += from[half - 1] < place ? half : 0;
    size -= half;
  }
  return static_cast<std::uint32_t>(from - places) + (size == 1 && *from < place);
}

}  // namespace

// --- Bits --------------------------------------------------------------------------------------------------

namespace {

void SetRunIn(std::uint64_t* words, std::uint32_t first, std::uint32_t last) noexcept {
  // Both ends belong to the run, and first must not lie behind last. For 3 to 5 the two masks
  // share 0b111000.
  std::uint64_t const begin = ~0ull << first % 64;
  std::uint64_t const end = ~0ull >> (63 - last % 64);
  if (first / 64 == last / 64) {
    words[first / 64] |= begin & end;
    return;
  }
  words[first / 64] |= begin;
  std::fill(words + first / 64 + 1, words + last / 64, ~0ull);
  words[last / 64] |= end;
}

}  // namespace

void RowChunk::Bits::SetRun(std::uint32_t first, std::uint32_t last) noexcept {
  SetRunIn(words, first, last);
}

// Sums the bits of each byte over 31 words, which is just what a byte can hold: compilers make that parallel,
// also for processors that have no instruction for it.
std::uint32_t RowChunk::CountBits(std::uint64_t const* words) noexcept {
  constexpr std::uint32_t kLanes = 32;
  static_assert(kWords == 31 * kLanes);
  std::uint64_t sums[kLanes] = {};
  for (std::uint32_t at = 0; at < kWords; at += kLanes) {
    for (std::uint32_t lane = 0; lane < kLanes; ++lane) {
      std::uint64_t word = words[at + lane];
      // Bits become sums of two, of four and of eight, each in a field of its own. A byte gets at
      // most 31 * 8 = 248.
      word -= word >> 1 & 0x5555555555555555;
      word = (word & 0x3333333333333333) + (word >> 2 & 0x3333333333333333);
      sums[lane] += (word + (word >> 4)) & 0x0F0F0F0F0F0F0F0F;
    }
  }
  std::uint64_t total = 0;
  // Neighbouring bytes join in fields of 16 bits: 32 lanes of at most 496 make 15872, which fits.
  for (std::uint64_t const sum : sums) total += (sum & 0x00FF00FF00FF00FF) + (sum >> 8 & 0x00FF00FF00FF00FF);
  return static_cast<std::uint32_t>((total & 0xFFFF) + (total >> 16 & 0xFFFF) + (total >> 32 & 0xFFFF) +
                                    (total >> 48));
}

// --- Memory and forms --------------------------------------------------------------------------------------

void RowChunk::Reserve(std::uint32_t bytes) {
  // Larger memory comes without the old rows, so callers must hold them elsewhere. Grow keeps
  // them.
  if (bytes <= mCapacity) return;
  mData.reset(TakeMemory([&] { return std::malloc(bytes); }));  // without any it stays as it is
  mCapacity = bytes;
}

void RowChunk::Grow(std::uint32_t bytes) {
  if (bytes <= mCapacity) return;
  // Doubling spares a move for each single row: from 16 bytes, a need of 18 leads to 32. No caller
  // may ask for more than kBitBytes, since the cap would give less.
  std::uint32_t const capacity = std::min(std::max({bytes, 2 * mCapacity, 16u}), kBitBytes);
  void* const memory = TakeMemory([&] { return std::realloc(mData.get(), capacity); });
  // realloc has dealt with the old block already, so mData must let go of it without freeing it.
  static_cast<void>(mData.release());
  mData.reset(memory);
  mCapacity = capacity;
}

void RowChunk::CopyRows(RowChunk const& other) {
  // A run takes 4 bytes and a place 2. An empty chunk may have no memory at all, hence the test
  // before memcpy.
  std::uint32_t const bytes =
      other.mForm == kBits ? kBitBytes : other.mSize * (other.mForm == kRuns ? 4u : 2u);
  Reserve(bytes);
  if (bytes) std::memcpy(mData.get(), other.mData.get(), bytes);
  mForm = other.mForm;
  mSize = other.mSize;
  mCount = other.mCount;
}

void RowChunk::SwapRows(RowChunk& other) noexcept {
  std::swap(mData, other.mData);
  std::swap(mCapacity, other.mCapacity);
  std::swap(mCount, other.mCount);
  std::swap(mSize, other.mSize);
  std::swap(mForm, other.mForm);
}

void RowChunk::GetBits(Bits& bits) const noexcept {
  if (mForm == kBits) {
    std::memcpy(bits.words, mData.get(), kBitBytes);
    return;
  }
  std::memset(bits.words, 0, kBitBytes);
  for (std::uint32_t i = 0; i < mSize; ++i) {
    if (mForm == kRuns) {
      bits.SetRun(Runs()[i].first, Runs()[i].last);
    } else {
      bits.words[Places()[i] / 64] |= 1ull << Places()[i] % 64;
    }
  }
}

void RowChunk::GetBlock(std::uint32_t block, std::uint64_t* words) const noexcept {
  constexpr std::uint32_t kWordsOfBlock = DBBitmap::kRows / 64;
  if (mForm == kBits) {
    std::memcpy(words, Words() + block * kWordsOfBlock, kWordsOfBlock * 8);
    return;
  }
  std::memset(words, 0, kWordsOfBlock * 8);
  std::uint32_t const first = block * DBBitmap::kRows;
  std::uint32_t const last = first + DBBitmap::kRows - 1;
  if (mForm == kPlaces) {
    for (std::uint32_t i = LowerBound(Places(), mSize, first); i < mSize && Places()[i] <= last; ++i)
      words[(Places()[i] - first) / 64] |= 1ull << (Places()[i] - first) % 64;
    return;
  }
  Run const* run = FindRun(first);
  // The run found may end before the block; then the next one is the first that can reach into it.
  if (!run || run->last < first) run = run ? run + 1 : Runs();
  // A run can stick out on both sides, so it is cut to the block and counted from the block's
  // first place.
  for (; run != Runs() + mSize && run->first <= last; ++run)
    SetRunIn(words, std::max<std::uint32_t>(run->first, first) - first,
             std::min<std::uint32_t>(run->last, last) - first);
}

void RowChunk::Shrink() {
  // Runs are weighed against the other forms when a place is set or cleared. The rest is looked
  // over after many changes, since it takes a whole bitmap.
  if (mForm == kRuns || mChanges < kManyChanges) return;
  Bits bits;
  GetBits(bits);
  Take(bits);
}

void RowChunk::Take(Bits const& bits) {
  mChanges = 0;
  std::uint32_t const count = CountBits(bits.words);
  Bits begins;  // of runs
  // A run begins at a set bit whose lower neighbour is not set: 0b01110110 gives 0b00010010, so
  // two runs. For bit 0 the neighbour is the top bit of the word before.
  begins.words[0] = bits.words[0] & ~(bits.words[0] << 1);
  for (std::uint32_t i = 1; i < kWords; ++i)
    begins.words[i] = bits.words[i] & ~(bits.words[i] << 1 | bits.words[i - 1] >> 63);
  std::uint32_t const runs = CountBits(begins.words);
  if (!AreRunsSmall(runs, count)) {
    Reserve(kBitBytes);
    std::memcpy(mData.get(), bits.words, kBitBytes);
    TakeWords(count);
    return;
  }
  Reserve(runs * sizeof(Run));
  std::uint32_t size = 0;
  for (std::uint32_t word = 0; word < kWords; ++word) {
    // Each bit where a run begins or ends; a run that goes on from the word before has begun there.
    std::uint64_t const bitsOfWord = bits.words[word];
    // For 0b01110110 the edges are 0b10011010: 1 begins a run, 3 ends it at 2, 4 begins the next,
    // and 7 ends that at 6.
    std::uint64_t edges = bitsOfWord ^ (bitsOfWord << 1 | (word > 0 ? bits.words[word - 1] >> 63 : 0));
    for (; edges; edges &= edges - 1) {
      std::uint32_t const place = word * 64 + static_cast<std::uint32_t>(std::countr_zero(edges));
      if (bitsOfWord >> place % 64 & 1) {
        Runs()[size].first = static_cast<std::uint16_t>(place);
      } else {
        Runs()[size++].last = static_cast<std::uint16_t>(place - 1);
      }
    }
  }
  // A run up to the very last place has no edge behind it and is closed here.
  if (size < runs) Runs()[size++].last = kRows - 1;
  mForm = kRuns;
  mSize = static_cast<std::uint16_t>(size);
  mCount = count;
}

// The words are in place already.
void RowChunk::TakeWords(std::uint32_t count) {
  // Complete as bits before memory is asked for, so the chunk is still right if there is none.
  // GetPlacesFrom below also goes by mForm.
  mForm = kBits;
  mSize = 0;
  mCount = count;
  if (count > kMostPlaces) return;
  std::uint16_t places[kMostPlaces];
  GetPlacesFrom(0, places, count);
  // A block of just the needed size takes the place of the large one; an empty chunk has none.
  void* const memory = count == 0 ? nullptr : TakeMemory([&] { return std::malloc(count * 2); });
  if (count) std::memcpy(memory, places, count * 2);
  mData.reset(memory);
  mCapacity = count * 2;
  mForm = kPlaces;
  mSize = static_cast<std::uint16_t>(count);
}

void RowChunk::Unfold() {
  // By way of the stack, since Reserve may throw away the rows that are being read.
  Bits bits;
  GetBits(bits);
  Reserve(kBitBytes);
  std::memcpy(mData.get(), bits.words, kBitBytes);
  TakeWords(mCount);
}

// --- Changing ----------------------------------------------------------------------------------------------

// The place is not there yet.
bool RowChunk::SetInRuns(std::uint32_t place) {
  std::uint16_t const here = static_cast<std::uint16_t>(place);
  Run const* const before = FindRun(place);
  // An index and no pointer, because Grow may move the runs.
  std::uint32_t const at = before ? static_cast<std::uint32_t>(before - Runs()) + 1 : 0;  // of the next one
  bool const endsBefore = at > 0 && Runs()[at - 1].last + 1u == place;
  bool const beginsBehind = at < mSize && Runs()[at].first == place + 1;
  // The place fills a gap: 2 to 4 and 6 to 8 become 2 to 8 with 5.
  if (endsBefore && beginsBehind) {
    Runs()[at - 1].last = Runs()[at].last;
    std::copy(Runs() + at + 1, Runs() + mSize, Runs() + at);
    --mSize;
  } else if (endsBefore) {
    Runs()[at - 1].last = here;
  } else if (beginsBehind) {
    Runs()[at].first = here;
  } else {
    // Just this case needs more room. On false nothing has changed, and Set goes on in another
    // form.
    if (!AreRunsSmall(mSize + 1u, mCount + 1)) return false;
    Grow((mSize + 1u) * sizeof(Run));
    std::copy_backward(Runs() + at, Runs() + mSize, Runs() + mSize + 1);
    Runs()[at] = {here, here};
    ++mSize;
  }
  return true;
}

// The place is there.
bool RowChunk::ClearInRuns(std::uint32_t place) {
  Run* const run = const_cast<Run*>(FindRun(place));
  bool const isFirst = run->first == place;
  bool const isLast = run->last == place;
  // A run of one place leaves one run fewer, an edge as many, the midst one more. This is asked
  // before anything is changed, so that Clear can still unfold the chunk.
  if (!AreRunsSmall(mSize + 1u - isFirst - isLast, mCount - 1)) return false;
  if (isFirst && isLast) {
    std::copy(run + 1, Runs() + mSize, run);
    --mSize;
  } else if (isFirst) {
    ++run->first;
  } else if (isLast) {
    --run->last;
  } else {
    std::ptrdiff_t const at = run - Runs();
    Grow((mSize + 1u) * sizeof(Run));
    // Doubles the run and cuts both copies: 2 to 8 without 5 becomes 2 to 4 and 6 to 8.
    std::copy_backward(Runs() + at, Runs() + mSize, Runs() + mSize + 1);
    Runs()[at].last = static_cast<std::uint16_t>(place - 1);
    Runs()[at + 1].first = static_cast<std::uint16_t>(place + 1);
    ++mSize;
  }
  return true;
}

bool RowChunk::Set(std::uint32_t place) {
  if (mForm == kRuns) {
    if (TestPlace(place)) return false;
    if (SetInRuns(place)) {
      ++mCount;
      NoteChange(place);
      return true;
    }
    Unfold();
  }
  if (mForm == kPlaces) {
    // Rows that come in ascending order go to the end without a search.
    std::uint32_t const at =
        mSize && Places()[mSize - 1] < place ? mSize : LowerBound(Places(), mSize, place);
    if (at < mSize && Places()[at] == place) return false;
    if (mSize < kMostPlaces) {
      Grow((mSize + 1u) * 2);
      std::memmove(Places() + at + 1, Places() + at, (mSize - at) * 2u);
      Places()[at] = static_cast<std::uint16_t>(place);
      ++mSize;
    } else {
      Bits bits;
      GetBits(bits);
      bits.words[place / 64] |= 1ull << place % 64;
      Reserve(kBitBytes);
      std::memcpy(mData.get(), bits.words, kBitBytes);
      mForm = kBits;
      mSize = 0;
    }
  } else {
    std::uint64_t& word = Words()[place / 64];
    if (word >> place % 64 & 1) return false;
    word |= 1ull << place % 64;
  }
  ++mCount;
  NoteChange(place);
  return true;
}

bool RowChunk::Clear(std::uint32_t place) {
  if (!Test(place)) return false;
  // Unfold keeps the place, which is then taken out in the new form below.
  if (mForm == kRuns && !ClearInRuns(place)) Unfold();
  if (mForm == kRuns) {
    // mCount is lowered further down, so 1 means that no row is left. An empty chunk goes back to
    // places, the form that Append asks for.
    if (mCount == 1) mForm = kPlaces;
  } else if (mForm == kPlaces) {
    std::uint32_t const at = LowerBound(Places(), mSize, place);
    std::memmove(Places() + at, Places() + at + 1, (mSize - at - 1u) * 2u);
    --mSize;
  } else {
    Words()[place / 64] &= ~(1ull << place % 64);
  }
  --mCount;
  NoteChange(place);
  return true;
}

std::uint32_t RowChunk::SetRun(std::uint32_t first, std::uint32_t last) {
  if (first == last) return Set(first);
  RowChunk run, both;
  run.Reserve(sizeof(Run));
  run.Runs()[0] = {static_cast<std::uint16_t>(first), static_cast<std::uint16_t>(last)};
  run.mForm = kRuns;
  run.mSize = 1;
  run.mCount = last - first + 1;
  // Joined aside, so that this chunk stays untouched when all of the run was there already.
  both.Combine(kOr, *this, run);
  std::uint32_t const added = both.mCount - mCount;
  if (added == 0) return 0;
  SwapRows(both);
  // One bit for each block from the first to the last: blocks 1 to 3 give 16 - 2 = 0b1110.
  changedBlocks |= (2u << last / DBBitmap::kRows) - (1u << first / DBBitmap::kRows);
  return added;
}

bool RowChunk::Append(std::span<std::uint16_t const> places) {
  std::size_t const size = mSize + places.size();
  // The places must ascend without doubles, and there must be one, since front() is read. An equal
  // last place is refused too, or it would be there twice.
  if (mForm != kPlaces || size > kMostPlaces || (mSize && Places()[mSize - 1] >= places.front()))
    return false;
  Grow(static_cast<std::uint32_t>(size * 2));
  std::copy(places.begin(), places.end(), Places() + mSize);
  mSize = static_cast<std::uint16_t>(size);
  mCount = mSize;
  changedBlocks |= (2u << places.back() / DBBitmap::kRows) - (1u << places.front() / DBBitmap::kRows);
  return true;
}

void RowChunk::Add(std::span<std::uint16_t> places) {
  // Many places go into bits, where order and doubles do not matter. Fewer are sorted in the
  // caller's own array, which loses its order.
  if (places.size() > kMostPlaces) {
    Bits bits;
    GetBits(bits);
    for (std::uint16_t const place : places) bits.words[place / 64] |= 1ull << place % 64;
    Take(bits);
  } else {
    Sort(places);
    places =
        places.first(static_cast<std::size_t>(std::unique(places.begin(), places.end()) - places.begin()));
    if (Append(places)) return;
    RowChunk added, both;
    added.Append(places);
    both.Combine(kOr, *this, added);
    SwapRows(both);
  }
  changedBlocks = (1u << kBlocks) - 1;
}

// By their low bytes and then by their high ones, which takes less time than to compare them.
void RowChunk::Sort(std::span<std::uint16_t> places) noexcept {
  constexpr std::size_t kFew = 64;
  if (places.size() < kFew) return std::sort(places.begin(), places.end());
  // Room for kMostPlaces, so no more than that may be given.
  std::uint16_t between[kMostPlaces];
  std::uint16_t const* from = places.data();
  for (int const shift : {0, 8}) {
    std::uint16_t* const to = shift == 0 ? between : places.data();
    std::uint16_t begins[257] = {};
    // Counted one further on, so that after summing up begins[d] is where the byte d starts.
    for (std::size_t i = 0; i < places.size(); ++i) ++begins[(from[i] >> shift & 0xFF) + 1];
    for (int i = 1; i < 256; ++i) begins[i] = static_cast<std::uint16_t>(begins[i] + begins[i - 1]);
    // Equal bytes keep their order, and the second pass relies on it: 0x0201 and 0x0102 are in
    // order by their low bytes after the first, and the high bytes then exchange them.
    for (std::size_t i = 0; i < places.size(); ++i) to[begins[from[i] >> shift & 0xFF]++] = from[i];
    from = between;
  }
}

// --- Asking ------------------------------------------------------------------------------------------------

RowChunk::Run const* RowChunk::FindRun(std::uint32_t place) const noexcept {
  // The last run that begins at or before the place. It may end before it as well, so callers have
  // to look at its end.
  Run const* const behind = std::upper_bound(Runs(), Runs() + mSize, place,
                                             [](std::uint32_t at, Run const& run) { return at < run.first; });
  return behind == Runs() ? nullptr : behind - 1;
}

bool RowChunk::TestPlace(std::uint32_t place) const noexcept {
  if (mForm == kRuns) {
    Run const* const run = FindRun(place);
    return run && run->last >= place;
  }
  std::uint32_t const at = LowerBound(Places(), mSize, place);
  return at < mSize && Places()[at] == place;
}

std::uint32_t RowChunk::GetRank(std::uint32_t place) const noexcept {
  // The place itself counts too, hence place + 1: {3, 7} and 7 give 2.
  if (mForm == kPlaces) return LowerBound(Places(), mSize, place + 1);
  std::uint32_t rank = 0;
  if (mForm == kRuns) {
    for (Run const* run = Runs(); run != Runs() + mSize && run->first <= place; ++run)
      rank += std::min<std::uint32_t>(run->last, place) - run->first + 1;
    return rank;
  }
  for (std::uint32_t word = 0; word < place / 64; ++word)
    rank += static_cast<std::uint32_t>(std::popcount(Words()[word]));
  return rank + static_cast<std::uint32_t>(std::popcount(Words()[place / 64] & ~0ull >> (63 - place % 64)));
}

std::uint32_t RowChunk::GetPlace(std::uint32_t rank) const noexcept {
  // Undoes GetRank for a place that is there. The rank must lie from 1 to mCount, since the loops
  // below have no other end.
  if (mForm == kPlaces) return Places()[rank - 1];
  if (mForm == kRuns) {
    for (Run const* run = Runs();; ++run) {
      std::uint32_t const length = run->last - run->first + 1u;
      if (rank <= length) return run->first + rank - 1;
      rank -= length;
    }
  }
  for (std::uint32_t word = 0;; ++word) {
    std::uint64_t bits = Words()[word];
    std::uint32_t const count = static_cast<std::uint32_t>(std::popcount(bits));
    // Whole words are skipped first, then the lower bits cleared: for rank 2 in 0b10110, bit 1
    // goes and bit 2 is the answer.
    if (rank > count) {
      rank -= count;
      continue;
    }
    while (--rank) bits &= bits - 1;
    return word * 64 + static_cast<std::uint32_t>(std::countr_zero(bits));
  }
}

std::uint32_t RowChunk::GetPlacesFrom(std::uint32_t place, std::uint16_t* out,
                                      std::uint32_t most) const noexcept {
  std::uint32_t count = 0;
  if (place >= kRows) return 0;
  if (mForm == kPlaces) {
    std::uint32_t const at = LowerBound(Places(), mSize, place);
    count = std::min(most, mSize - at);
    if (count) std::memcpy(out, Places() + at, count * 2);
    return count;
  }
  if (mForm == kRuns) {
    // This run may end before the place; the inner loop then gives nothing and the next run
    // follows.
    Run const* run = FindRun(place);
    if (!run) run = Runs();
    for (; run != Runs() + mSize && count < most; ++run) {
      for (std::uint32_t at = std::max<std::uint32_t>(run->first, place); at <= run->last && count < most;
           ++at) {
        out[count++] = static_cast<std::uint16_t>(at);
      }
    }
    return count;
  }
  std::uint64_t bits = Words()[place / 64] & ~0ull << place % 64;
  for (std::uint32_t word = place / 64;;) {
    for (; bits && count < most; bits &= bits - 1) {
      out[count++] =
          static_cast<std::uint16_t>(word * 64 + static_cast<std::uint32_t>(std::countr_zero(bits)));
    }
    if (count == most || ++word == kWords) return count;
    bits = Words()[word];
  }
}

std::uint32_t RowChunk::GetPlacesBefore(std::uint32_t place, std::uint16_t* out,
                                        std::uint32_t most) const noexcept {
  // Asked first, since place - 1 would wrap around at 0.
  if (place == 0 || mCount == 0) return 0;
  std::uint32_t const rank = GetRank(place - 1);
  if (rank == 0) return 0;
  // The nearest ones, still ascending. For {3, 7, 9, 12}, place 12 and most 2 the rank is 3 and
  // GetPlace(2) is 7, so 7 and 9 come out.
  std::uint32_t const count = std::min(rank, most);
  return GetPlacesFrom(GetPlace(rank - count + 1), out, count);
}

}  // namespace Velmar
