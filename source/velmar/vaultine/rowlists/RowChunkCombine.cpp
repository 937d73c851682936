/*
 * Computes the intersection, union or difference of two chunks and leaves it in a third. Combine
 * settles empty operands first, then chooses by form: two lists of runs go to CombineRuns, short
 * lists of places to Filter or Unite, and the rest is worked out word by word on bits. These ways
 * call Reserve before they write, which loses the chunk's former data, so the result must not be
 * one of the operands.
 */
#include <algorithm>

#include "vaultine/rowlists/RowChunk.h"

namespace Velmar {

namespace {

template <class Function>
void CombineWords(std::uint64_t* to, std::uint64_t const* a, std::uint64_t const* b,
                  Function function) noexcept {
  for (std::uint32_t i = 0; i < RowChunk::kWords; ++i) to[i] = function(a[i], b[i]);
}

}  // namespace

void RowChunk::Combine(Operation operation, RowChunk const& a, RowChunk const& b) {
  // With kOr or kDiff an empty operand leaves a plain copy of the other. Past this test both have
  // rows, which Unite relies on when it reads the middle place of `a`.
  if (a.mCount == 0 || b.mCount == 0) {
    if (operation == kAnd || (operation == kDiff && a.mCount == 0)) return ClearRows();
    return CopyRows(a.mCount == 0 ? b : a);
  }
  if (a.mForm == kRuns && b.mForm == kRuns) return CombineRuns(operation, a, b);
  // Filter walks its first operand, which must have places; of two such lists the shorter is
  // walked. With 10 places against 500 that makes 10 tests.
  if (operation == kAnd && (a.mForm == kPlaces || b.mForm == kPlaces)) {
    return a.mForm == kPlaces && (b.mForm != kPlaces || a.mSize < b.mSize) ? Filter(a, b, true)
                                                                           : Filter(b, a, true);
  }
  if (operation == kDiff && a.mForm == kPlaces) return Filter(a, b, false);
  // The sum is the size without shared places, so the union surely fits: 1500 and 600 go to the
  // bits even if they share many.
  if (operation == kOr && a.mForm == kPlaces && b.mForm == kPlaces &&
      a.mSize + b.mSize <= static_cast<int>(kMostPlaces)) {
    return Unite(a, b);
  }

  // Filled just for an operand that has no bits of its own; otherwise its words are read where
  // they lie.
  Bits bitsA, bitsB;
  std::uint64_t const* const wordsA = a.mForm == kBits ? a.Words() : (a.GetBits(bitsA), bitsA.words);
  std::uint64_t const* const wordsB = b.mForm == kBits ? b.Words() : (b.GetBits(bitsB), bitsB.words);
  Reserve(kBitBytes);
  switch (operation) {
    case kAnd:
      CombineWords(Words(), wordsA, wordsB, [](auto x, auto y) { return x & y; });
      break;
    case kOr:
      CombineWords(Words(), wordsA, wordsB, [](auto x, auto y) { return x | y; });
      break;
    case kDiff:
      CombineWords(Words(), wordsA, wordsB, [](auto x, auto y) { return x & ~y; });
      break;
  }
  TakeWords(CountBits(Words()));
}

// The places of `a` that are in `b`, or that are not.
void RowChunk::Filter(RowChunk const& a, RowChunk const& b, bool keep) {
  constexpr std::uint32_t kFewRuns = 32;  // a walk over them is done sooner than their bits are set
  std::uint32_t const size = a.mSize;
  // Room for the case that all places stay. `count` never passes `i`, so the writes below stay
  // inside, also those of places that are then given up.
  Reserve(size * 2);
  std::uint16_t const* const from = a.Places();
  std::uint16_t* const to = Places();
  std::uint32_t count = 0;
  if (b.mForm == kRuns && b.mSize <= kFewRuns) {
    Run const* run = b.Runs();
    Run const* const end = run + b.mSize;
    for (std::uint32_t i = 0; i < size; ++i) {
      std::uint16_t const place = from[i];
      while (run != end && run->last < place) ++run;
      // Written first and kept by moving `count`. With the run 8-10 and `keep`, the places 5, 9,
      // 12 go so: 5 is overwritten by 9, and 12 lands behind the count of 1.
      to[count] = place;
      count += (run != end && run->first <= place) == keep;
    }
  } else {
    Bits bits;
    std::uint64_t const* const words = b.mForm == kBits ? b.Words() : (b.GetBits(bits), bits.words);
    for (std::uint32_t i = 0; i < size; ++i) {
      std::uint32_t const place = from[i];
      to[count] = static_cast<std::uint16_t>(place);
      count += (words[place / 64] >> place % 64 & 1) == keep;
    }
  }
  mForm = kPlaces;
  mSize = static_cast<std::uint16_t>(count);
  mCount = count;
}

namespace {

// Two lists of places become one that has each place once. Without branches on the places, which nobody can
// foretell.
struct Union {
  bool HasBoth() const noexcept { return x != endX && y != endY; }
  // Needs a place in both lists. Equal places move both on, so the place is written once.
  void Step() noexcept {
    std::uint16_t const placeX = *x, placeY = *y;
    *to++ = std::min(placeX, placeY);
    x += placeX <= placeY;
    y += placeY <= placeX;
  }
  std::uint16_t* Finish() noexcept {
    while (HasBoth()) Step();
    return std::copy(y, endY, std::copy(x, endX, to));
  }
  std::uint16_t const *x, *endX, *y, *endY;
  std::uint16_t* to;
};

}  // namespace

// `a` is cut in the middle and `b` at the first place not below that cut, so no place is in both
// halves. For 1 5 9 12 and 5 9 20 the cut is at 9: the low half gives 1 5, the high half 9 12 20.
void RowChunk::Unite(RowChunk const& a, RowChunk const& b) {
  Reserve((a.mSize + b.mSize) * 2u);
  // Each step waits for the one before it, so two halves are done at once.
  std::uint16_t const* const x = a.Places();
  std::uint16_t const* const y = b.Places();
  std::uint16_t const* const middleX = x + a.mSize / 2;
  std::uint16_t const* const middleY = std::lower_bound(y, y + b.mSize, *middleX);
  // Where the high half would begin if the low one shared nothing, so the low one cannot run into
  // it. Above that is slot 3; the low half fills two slots, and the high one moves down to slot 2.
  std::uint16_t* const middle = Places() + (middleX - x) + (middleY - y);
  Union low{x, middleX, y, middleY, Places()}, high{middleX, x + a.mSize, middleY, y + b.mSize, middle};
  while (low.HasBoth() && high.HasBoth()) {
    low.Step();
    high.Step();
  }
  std::uint16_t* const end = std::copy(middle, high.Finish(), low.Finish());
  mForm = kPlaces;
  mCount = static_cast<std::uint32_t>(end - Places());
  mSize = static_cast<std::uint16_t>(mCount);
}

void RowChunk::CombineRuns(Operation operation, RowChunk const& a, RowChunk const& b) {
  // Enough for all three operations: a run of `b` can split a run of `a` in two, which adds one
  // run at most.
  Reserve((a.mSize + b.mSize) * static_cast<std::uint32_t>(sizeof(Run)));
  Run const* x = a.Runs();
  Run const* y = b.Runs();
  Run const* const endX = x + a.mSize;
  Run const* const endY = y + b.mSize;
  Run* to = Runs();
  std::uint32_t count = 0;
  auto const add = [&](std::uint32_t first, std::uint32_t last) {
    *to++ = {static_cast<std::uint16_t>(first), static_cast<std::uint16_t>(last)};
    count += last - first + 1;
  };
  switch (operation) {
    case kAnd:
      while (x != endX && y != endY) {
        std::uint32_t const first = std::max(x->first, y->first), last = std::min(x->last, y->last);
        if (first <= last) add(first, last);
        // The run that ends first cannot meet a later one of the other list. From 10-20 and 15-30
        // comes 15-20, and the first is left behind.
        x->last < y->last ? ++x : ++y;
      }
      break;
    case kOr:
      while (x != endX || y != endY) {
        Run const& next = y == endY || (x != endX && x->first <= y->first) ? *x++ : *y++;
        // Runs that merely touch are joined too: 3-5 and 6-9 become 3-9, and the count grows by 4.
        if (to != Runs() && to[-1].last + 1 >= next.first) {
          if (next.last > to[-1].last) {
            count += next.last - to[-1].last;
            to[-1].last = next.last;
          }
        } else {
          add(next.first, next.last);
        }
      }
      break;
    case kDiff:
      for (; x != endX; ++x) {
        // The first row of this run not yet decided. For 10-30 without 12-14 and 20-40 it goes
        // from 10 to 15 to 41, and 10-11 and 15-19 are added.
        std::uint32_t first = x->first;
        while (y != endY && y->last < first) ++y;
        for (; y != endY && y->first <= x->last; ++y) {
          if (y->first > first) add(first, y->first - 1u);
          first = y->last + 1u;
          if (first > x->last) break;  // the run may reach into the next one too
        }
        if (first <= x->last) add(first, x->last);
      }
      break;
  }
  mForm = kRuns;
  mCount = count;
  mSize = static_cast<std::uint16_t>(to - Runs());
  // The form and sizes must be set before this. 10 runs with 15 rows are unfolded, as 20 is more
  // than 15; an empty result stays as no runs.
  if (mSize > kMostRuns || 2u * mSize > mCount) Unfold();
}

}  // namespace Velmar
