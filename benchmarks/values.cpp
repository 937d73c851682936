// Lists of a million rows beside CRoaring's sets, and values beside what the standard library offers.
#include <roaring/roaring.h>

#include <charconv>
#include <cstdlib>
#include <new>
#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "DBData.h"
#include "DBRidList.h"
#include "vaultine/storage/HBEngine.h"

using namespace Velmar;

namespace {
// Counts calls of the operator new below; MustNotAllocate compares it before and after a piece of
// work.
std::size_t gAllocations = 0;
}

// Replaces the global operator for the whole program. The standard new[] calls it too, so arrays
// are counted, but direct calls of malloc are not.
void* operator new(std::size_t size) {
  ++gAllocations;
  if (void* const memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
// Memory from malloc must go back through free, so both forms of delete are replaced along with
// new.
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

namespace {

// --- Lists -------------------------------------------------------------------------------------------------

constexpr int kRows = 1'000'000;
constexpr int kLookups = 10'000;

// The shapes differ in gaps and runs: single rows 1 to 3 free rows apart, single rows up to 200
// apart, or runs of up to 2,000 rows with up to 20,000 free rows between them.
enum Shape { kDense, kSparse, kClustered };

// The same rows on both sides.
struct Set {
  // Draws gaps and runs until exactly kRows rows are in. The bitmap exists by then, because its
  // initializer runs before this body.
  Set(Shape shape, unsigned seed) {
    std::mt19937 random(seed);
    auto const below = [&](std::uint32_t limit) { return static_cast<std::uint32_t>(random() % limit); };
    std::uint32_t row = 0;
    for (int count = 0; count < kRows;) {
      std::uint32_t run = 1;
      switch (shape) {
        case kDense:
          row += 1 + below(3);
          break;
        case kSparse:
          row += 1 + below(200);
          break;
        case kClustered:
          row += 1 + below(20000);
          run = 1 + below(2000);
      }
      // Cuts the last run to fit: with 999,500 rows in and a run of 1,200, only 500 are added.
      run = std::min<std::uint32_t>(run, static_cast<std::uint32_t>(kRows - count));
      ours.AddRange(HBSerialKey<9>(row), run);
      // CRoaring takes the end of the range, which is not included, while AddRange takes a count.
      // Row 10 with a run of 3 means rows 10, 11 and 12 on both sides.
      roaring_bitmap_add_range(theirs, row, row + run);
      // Now one past the run. The next gap is at least 1, so two runs never touch or overlap.
      row += run;
      count += static_cast<int>(run);
    }
    // Lets CRoaring store runs compactly where that saves room, once and before any timing.
    roaring_bitmap_run_optimize(theirs);
    // One past the highest row in the set.
    last = row;
  }
  ~Set() { roaring_bitmap_free(theirs); }

  DBTempRidList ours;
  roaring_bitmap_t* theirs = roaring_bitmap_create();
  std::uint32_t last = 0;
};

void CompareLists(std::string const& shapeName, Shape shape) {
  // Different seeds give two sets of the same shape that overlap only in part.
  Set a(shape, 1), b(shape, 2);
  DBTempRidList result;
  // Our side writes into the one result that all three operations reuse. CRoaring returns a new
  // bitmap each time, so freeing it belongs to its measured work.
  auto const combine = [&](char const* name, auto ours, auto theirs) {
    CompareWithPeer((shapeName + "_" + name).c_str(), "croaring", kRows,
                    [&] {
                      ours();
                      Consume(result.GetCount());
                    },
                    [&] {
                      roaring_bitmap_t* const made = theirs(a.theirs, b.theirs);
                      Consume(roaring_bitmap_get_cardinality(made));
                      roaring_bitmap_free(made);
                    });
    // The result still holds what the last timed pass made. A different number of rows on the two
    // sides ends the program, so no times are reported for work that disagrees; the rows
    // themselves are not compared.
    roaring_bitmap_t* const made = theirs(a.theirs, b.theirs);
    if (static_cast<std::uint64_t>(result.GetCount()) != roaring_bitmap_get_cardinality(made)) std::abort();
    roaring_bitmap_free(made);
  };
  combine(
      "union", [&] { result.OrRids(a.ours, b.ours); }, roaring_bitmap_or);
  combine(
      "intersection", [&] { result.AndRids(a.ours, b.ours); }, roaring_bitmap_and);
  combine(
      "difference", [&] { result.DiffRids(a.ours, b.ours); }, roaring_bitmap_andnot);

  std::vector<std::uint32_t> rows(kLookups);
  std::mt19937 random(3);
  // From 1 to a.last, so lookups span the whole set and, by its shape, hit or miss. Row 0 is in no
  // set, as the first gap is at least 1.
  for (std::uint32_t& row : rows) row = 1 + random() % a.last;
  // Converted beforehand, so that the timed loop contains only lookups.
  std::vector<HBSerialKey<9>> const keys(rows.begin(), rows.end());
  CompareWithPeer((shapeName + "_membership").c_str(), "croaring", kLookups,
                  [&] {
                    int found = 0;
                    for (HBSerialKey<9> const& key : keys) found += a.ours.IsSet(key);
                    Consume(found);
                  },
                  [&] {
                    int found = 0;
                    for (std::uint32_t const row : rows) found += roaring_bitmap_contains(a.theirs, row);
                    Consume(found);
                  });
  CompareWithPeer((shapeName + "_iteration").c_str(), "croaring", kRows,
                  [&] {
                    DBRidListIter iterator(a.ours);
                    HBSerialKey<9> row;
                    while (iterator.NextRid(row)) Consume(row);
                  },
                  [&] {
                    // Lives on the stack, so walking the bitmap needs no iterator from the heap.
                    roaring_uint32_iterator_t iterator;
                    for (roaring_init_iterator(a.theirs, &iterator); iterator.has_value;
                         roaring_advance_uint32_iterator(&iterator)) {
                      Consume(iterator.current_value);
                    }
                  });
}

// --- Values ------------------------------------------------------------------------------------------------

constexpr int kValues = 1000;

// Fails when the work allocates.
template <class Work>
void MustNotAllocate(char const* name, Work work) {
  // The first run may allocate, for instance to let a reused buffer grow. Only the second is
  // counted, and a single allocation in it ends the program with status 1.
  work();
  std::size_t const before = gAllocations;
  work();
  if (gAllocations == before) return;
  std::fprintf(stderr, "%s allocates: %zu times for %d values\n", name, gAllocations - before, kValues);
  std::exit(1);
}

template <class Ours, class Theirs>
void CompareValues(char const* name, Ours ours, Theirs theirs) {
  // Only our side has to pass; the standard library may allocate.
  MustNotAllocate(name, ours);
  CompareWithPeer(name, "std", kValues, ours, theirs);
}

void CompareAllValues() {
  std::mt19937 random(4);
  std::vector<std::string> numbers(kValues), words(kValues);
  std::vector<double> doubles(kValues);
  std::vector<std::u16string> wide(kValues), wideWords(kValues);
  std::vector<DBData> values(kValues), texts(kValues);
  Locale const locale(Locale::kExact);
  for (int i = 0; i < kValues; ++i) {
    // The part behind the point is 1 to 99 without a leading zero, so 5 gives .5 and not .05. Both
    // sides read the same text.
    numbers[i] = std::to_string(random() % 1000000) + "." + std::to_string(1 + random() % 99);
    wide[i].assign(numbers[i].begin(), numbers[i].end());
    doubles[i] = std::strtod(numbers[i].c_str(), nullptr);
    values[i].SetAsNumber(FixPt(std::u16string_view(wide[i]), locale));
    // 5 to 14 letters out of just three, so neighbours often begin alike and a comparison has to
    // look past the first letter.
    for (int length = 5 + static_cast<int>(random() % 10); length > 0; --length)
      words[i] += static_cast<char>('a' + random() % 3);
    wideWords[i].assign(words[i].begin(), words[i].end());
    static_cast<void>(texts[i].SetAsText(wideWords[i], locale));
  }
  // Shared by the work below and kept between runs, so what the first run of MustNotAllocate sets
  // up is there for the second.
  DBData value;
  CompareValues(
      "number_from_text",
      [&] {
        for (std::u16string const& text : wide) {
          static_cast<void>(value.SetAsText(text, locale, kDataNumber));
          Consume(value.GetAsNumber());
        }
      },
      [&] {
        for (std::string const& text : numbers) Consume(std::strtod(text.c_str(), nullptr));
      });
  CompareValues(
      "number_to_text",
      [&] {
        for (DBData const& number : values) {
          // The elements are const here, so the number goes into value, and the text is asked of
          // that.
          value.SetAsNumber(number.GetAsNumber());
          Consume(value.GetAsText());
        }
      },
      [&] {
        // Ample for the shortest form of a double, which takes at most 24 characters.
        char text[32];
        for (double const number : doubles) Consume(*std::to_chars(text, text + sizeof text, number).ptr);
      });
  CompareValues(
      "compare_numbers",
      [&] {
        // Starts at 1 because each value is compared with the one before it, which makes 999
        // pairs.
        for (int i = 1; i < kValues; ++i) Consume(DBData::Compare(values[i - 1], values[i], kDataNumber));
      },
      [&] {
        for (int i = 1; i < kValues; ++i) Consume(doubles[i - 1] <=> doubles[i]);
      });
  CompareValues(
      "compare_texts",
      [&] {
        for (int i = 1; i < kValues; ++i) Consume(DBData::ExactCompare(texts[i - 1], texts[i], kDataText));
      },
      [&] {
        for (int i = 1; i < kValues; ++i) Consume(wideWords[i - 1].compare(wideWords[i]));
      });
  CompareValues(
      "copy_short_text",
      [&] {
        for (DBData const& text : texts) {
          value = text;
          Consume(value);
        }
      },
      [&] {
        // Outside the loop, so that the string can reuse its buffer, just as value is reused on
        // our side.
        std::u16string copy;
        for (std::u16string const& text : wideWords) {
          copy = text;
          Consume(copy);
        }
      });
}

}  // namespace

int main() {
  // Must come before the first list or value is made. All of them are local to the functions
  // called below, so they are gone again before Shutdown.
  HBEngine::Startup(true, 200 << 10, nullptr, false, false);
  CompareLists("dense", kDense);
  CompareLists("sparse", kSparse);
  CompareLists("clustered", kClustered);
  CompareAllValues();
  HBEngine::Shutdown();
}
