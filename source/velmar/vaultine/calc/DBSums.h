#pragma once

#include "DBError.h"
#include "support/FixPt.h"

namespace Velmar {

// Numbers that are added up, and what follows from their sum. All digits stay until the end, so that the
// order of the numbers makes no difference.
class DBSums {
public:
  DBSums() {
    mSum.SetExtraPrecision(kAllDigits);
    mSquares.SetExtraPrecision(kAllDigits);
  }
  // As guard digits, and not as precision: a sum knows how many of them are true. 5/3 + 5/3 + 5/3 - 5 is 0.
  static constexpr int kAllDigits = 255;

  // Texts without a number are none.
  static bool IsUsable(FixPt const& number) noexcept {
    return number.LastParsingResults() == FixPt::kNumber ||
           number.LastParsingResults() == FixPt::kNumberAndText;
  }
  void Add(FixPt const& number) {
    if (!IsUsable(number)) return;
    mSum += number;
    ++mCount;
  }
  void AddWithSquare(FixPt const& number) {
    if (!IsUsable(number)) return;
    Add(number);
    AddProduct(number, number);
  }
  void AddProduct(FixPt const& a, FixPt const& b) {
    FixPt product;
    product.SetExtraPrecision(kAllDigits);
    a.Multiply(b, product);
    mSquares += product;
  }
  std::int64_t GetCount() const noexcept { return mCount; }
  FixPt const& GetSum() const noexcept { return mSum; }
  FixPt const& GetProducts() const noexcept { return mSquares; }

  // The results are rounded to their own precision. 15: there are too few numbers.
  DBError GetAverage(FixPt& average) const { return mSum.Divide(FixPt(mCount), average); }
  // (n * squares - sum * sum) / (n * (n - 1)), or / (n * n) of a population.
  DBError GetVariance(bool isPopulation, FixPt& variance) const {
    FixPt const count(mCount, FixPt::kMaxPrecision);
    FixPt sum = mSum;
    sum.SetPrecision(count);
    FixPt difference = count * mSquares - sum * sum;
    difference.SetPrecision(mSum);
    return difference.Divide(count * (isPopulation ? count : count - FixPt(1)), variance);
  }
  DBError GetDeviation(bool isPopulation, FixPt& deviation) const {
    DBError const error = GetVariance(isPopulation, deviation);
    return error != 0 ? error : DBError(deviation.Power(FixPt(0.5), deviation));
  }

private:
  FixPt mSum{0};
  FixPt mSquares{0};
  std::int64_t mCount = 0;
};

}  // namespace Velmar
