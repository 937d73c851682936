/*
 * Times FixPt against Boost's decimal floats on the same decimal texts. MakeTexts writes
 * repeatable columns of numbers, Pairs parses two such columns into both types, and CompareAll
 * times adding, dividing, ordering, parsing and printing on them. Multiplication gets pairs of its
 * own, since there the length of the operands decides how long the products become. What need not
 * be timed, such as widening texts and sizing results, happens before the measured loops.
 */
#include <boost/multiprecision/cpp_dec_float.hpp>
#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "support/FixPt.h"

using Velmar::FixPt;
using Velmar::unistring;
namespace mp = boost::multiprecision;

namespace {

constexpr int kCount = 1000;

// Numbers of up to `digits` digits. Those at the same index have as many decimals, as in a column of prices.
std::vector<std::string> MakeTexts(int shortest, int digits, unsigned seed) {
  // A fixed seed gives the same column on each run, and the two seeds that Pairs passes give two
  // different columns.
  std::mt19937 random(seed);
  int index = 0;
  std::vector<std::string> texts(kCount);
  for (std::string& text : texts) {
    int const decimals = index++ % 5;
    // At least one digit stands before the point: at index 4 there are 4 decimals, so count is 5
    // or more even if shortest is 1. For this range to be valid, digits must be at least 5.
    int const count = std::uniform_int_distribution<int>(std::max(shortest, decimals + 1), digits)(random);
    if (random() % 4 == 0) text = "-";
    for (int i = 0; i < count; ++i) {
      // With 7 digits and 2 decimals the point goes in before digit 5, which leaves five digits in
      // front and two behind.
      if (i == count - decimals && decimals > 0) text += '.';
      // The first digit is never 0, so the number has exactly count significant digits and is
      // never zero, which the division relies on.
      text += static_cast<char>('0' + (i == 0 ? 1 + random() % 9 : random() % 10));
    }
  }
  return texts;
}

// The same pairs of numbers in both types.
template <class Boost>
struct Pairs {
  std::vector<std::string> textsA, textsB;
  std::vector<unistring> wide;
  // Sized up front, so that the timed loops only overwrite elements.
  std::vector<FixPt> a, b, results = std::vector<FixPt>(kCount);
  std::vector<Boost> boostA, boostB, boostResults = std::vector<Boost>(kCount);

  Pairs(int shortest, int digits)
      : textsA(MakeTexts(shortest, digits, 1)), textsB(MakeTexts(shortest, digits, 2)) {
    for (std::string const& text : textsA) wide.push_back(unistring::FromASCII(text));
    Read(textsA, a, boostA);
    Read(textsB, b, boostB);
  }

  // Replaces whatever both lists held, so CompareAll can call it again for other texts. There must
  // be kCount texts.
  static void Read(std::vector<std::string> const& texts, std::vector<FixPt>& ours,
                   std::vector<Boost>& theirs) {
    ours.assign(kCount, FixPt());
    theirs.assign(kCount, Boost());
    for (int i = 0; i < kCount; ++i) {
      ours[i].Set(std::u16string_view(unistring::FromASCII(texts[i])), FixPt::Separators());
      theirs[i].assign(texts[i]);
    }
  }

  template <class Ours, class Theirs>
  void Compute(std::string const& row, Ours ours, Theirs theirs) {
    CompareWithPeer(
        row.c_str(), "boost", kCount,
        [&] {
          for (int i = 0; i < kCount; ++i) ours(a[i], b[i], results[i]);
          Consume(results);
        },
        [&] {
          for (int i = 0; i < kCount; ++i) theirs(boostA[i], boostB[i], boostResults[i]);
          Consume(boostResults);
        });
  }

  void Multiply(std::string const& row) {
    Compute(
        row, [](auto& x, auto& y, auto& r) { x.Multiply(y, r); },
        [](auto& x, auto& y, auto& r) { r = x * y; });
  }

  void Order(std::string const& row) {
    // The sum depends on each comparison, so none of them can be left out of the loop.
    auto const count = [](auto const* x, auto const* y) {
      int less = 0;
      for (int i = 0; i < kCount; ++i) less += x[i] < y[i];
      Consume(less);
    };
    CompareWithPeer(
        row.c_str(), "boost", kCount, [&] { count(a.data(), b.data()); },
        [&] { count(boostA.data(), boostB.data()); });
  }
};

template <class Boost>
void CompareAll(std::string const& name, int shortest, int digits) {
  Pairs<Boost> pairs(shortest, digits);
  pairs.Compute(
      name + "_add", [](auto& x, auto& y, auto& r) { x.Add(y, r); },
      [](auto& x, auto& y, auto& r) { r = x + y; });
  pairs.Compute(
      name + "_divide", [](auto& x, auto& y, auto& r) { x.Divide(y, r); },
      [](auto& x, auto& y, auto& r) { r = x / y; });

  pairs.Order(name + "_compare_random");
  // Neighbours, which a sort or a search compares most often: the digits decide, not sign or size.
  std::vector<std::string> neighbours = pairs.textsA;
  // 12.34 becomes 12.39 and 12.39 becomes 12.38: same sign and length, never equal. The last
  // character is a digit, for a point is written only with decimals behind it.
  for (std::string& text : neighbours) text.back() = text.back() == '9' ? '8' : '9';
  // Only b is replaced; parsing and printing below still use the a side.
  pairs.Read(neighbours, pairs.b, pairs.boostB);
  pairs.Order(name + "_compare");

  CompareWithPeer((name + "_parse").c_str(), "boost", kCount,
                  [&] {
                    for (int i = 0; i < kCount; ++i)
                      pairs.results[i].Set(std::u16string_view(pairs.wide[i]), FixPt::Separators());
                    Consume(pairs.results);
                  },
                  [&] {
                    for (int i = 0; i < kCount; ++i) pairs.boostResults[i].assign(pairs.textsA[i]);
                    Consume(pairs.boostResults);
                  });
  CompareWithPeer((name + "_print").c_str(), "boost", kCount,
                  [&] {
                    for (FixPt const& number : pairs.a) Consume(number.AsUnistring(FixPt::Separators()));
                  },
                  [&] {
                    for (Boost const& number : pairs.boostA)
                      Consume(number.str(0, std::ios_base::fmtflags(0)));
                  });
}

}  // namespace

void BenchmarkNumbers() {
  using Boost50 = mp::cpp_dec_float_50;
  using Boost400 = mp::number<mp::cpp_dec_float<400>>;
  CompareAll<Boost50>("numbers_18_digits", 1, 18);
  Pairs<Boost50>(1, 9).Multiply("numbers_18_digits_multiply");  // the products have up to 18
  Pairs<Boost50>(1, 18).Multiply("numbers_36_digits_multiply");
  CompareAll<Boost400>("numbers_400_digits", 380, 400);
  // Products of two such numbers have at least 759 digits, more than Boost400 keeps, so it rounds
  // them.
  Pairs<Boost400>(380, 400).Multiply("numbers_400_digits_multiply");
}
