/*
 * Estimates from the buckets of a histogram which share of rows passes a comparison with a
 * constant, and which share of row pairs passes a comparison of two fields. The Select methods
 * trace a comparison back to an equal or a less-than estimate, correct the latter by half of the
 * equal share, and clamp the result to 0 through 1. The Compute methods read the buckets and
 * divide estimated rows or pairs by the totals. All of it needs buckets in ascending order.
 */
#include <algorithm>

#include "DBHistogram.h"

namespace Velmar {

namespace {

constexpr double kNothingKnown = 1.0;

enum Comparison : unsigned short {
  kLess = 65,
  kLessOrEqual = 66,
  kLessOrEqual2 = 67,
  kEqual = 68,
  kNotEqual = 69,
  kNotEqual2 = 70,
  kGreaterOrEqual = 71,
  kGreaterOrEqual2 = 72,
  kGreater = 73,
};

double Clamp(double part) { return std::clamp(part, 0.0, 1.0); }

}  // namespace

// Answers the first bucket that does not end before the key. A key beyond all of them gets the
// last one, so callers must compare it with greatest again. The list must not be empty, since
// end() - 1 is taken.
std::size_t DBHistogram::FindBucket(Buckets const& buckets, HBAbstractKey const& key) {
  auto const found = std::find_if(buckets.begin(), buckets.end(),
                                  [&key](Bucket const& bucket) { return key <= bucket.greatest; });
  return static_cast<std::size_t>(std::min(found, buckets.end() - 1) - buckets.begin());
}

// With 30 added and 20 deleted over a total of 1000 the error is 0.05. A total of 0 allows no
// ratio, so any change there counts as 1.
double DBHistogram::RelativeError() const noexcept {
  std::int64_t const changes = mAdded + mDeleted;
  if (mTotal == 0) return changes == 0 ? 0 : 1;
  return static_cast<double>(changes) / static_cast<double>(mTotal);
}

// --- Compared with a constant ------------------------------------------------------------------------------

double DBHistogram::SelectVsConst(unsigned short comparison, HBAbstractKey const& key) const {
  if (!Exists() || mCount == 0) return kNothingKnown;
  switch (comparison) {
    case kLess:
      // SelectLess is taken to include half of the rows that equal the key, so half of their share
      // comes off for less and goes on for less-or-equal: 0.55 with an equal share of 0.1 gives
      // 0.5 and 0.6.
      return Clamp(ComputeSelectVsConst(kLess, key) - SelectVsConst(kEqual, key) / 2);
    case kLessOrEqual:
    case kLessOrEqual2:
      return Clamp(ComputeSelectVsConst(kLess, key) + SelectVsConst(kEqual, key) / 2);
    case kEqual:
      return Clamp(ComputeSelectVsConst(kEqual, key));
    case kNotEqual:
    case kNotEqual2:
      return Clamp(1 - ComputeSelectVsConst(kEqual, key));
    case kGreaterOrEqual:
    case kGreaterOrEqual2:
      return Clamp(1 - SelectVsConst(kLess, key));
    case kGreater:
      return Clamp(1 - SelectVsConst(kLessOrEqual, key));
    default:
      return kNothingKnown;
  }
}

double DBHistogram::ComputeSelectVsConst(unsigned short comparison, HBAbstractKey const& key) const {
  Buckets const buckets = ReadBuckets();
  if (buckets.empty() || mTotal == 0) return kNothingKnown;
  return (comparison == kEqual ? SelectEqual(buckets, key) : SelectLess(buckets, key)) /
         static_cast<double>(mTotal);
}

// Rows up to the middle of the bucket in which the key lies.
double DBHistogram::SelectLess(Buckets const& buckets, HBAbstractKey const& key) const {
  // With 100 rows per bucket, a key inside the fourth bucket gives 3 * 100 + 50 = 350. One in the
  // gap before that bucket gives 300, and one beyond the last bucket gets the rows of all buckets.
  auto const perBucket = static_cast<double>(mPerBucket);
  std::size_t const at = FindBucket(buckets, key);
  double const before = static_cast<double>(at) * perBucket;
  if (key > buckets[at].greatest) return before + perBucket;
  return buckets[at].least < key ? before + perBucket / 2 : before;
}

// Rows of one key. One that ends a bucket may fill others behind it.
double DBHistogram::SelectEqual(Buckets const& buckets, HBAbstractKey const& key) const {
  auto const perBucket = static_cast<double>(mPerBucket);
  std::size_t const first = FindBucket(buckets, key);
  Bucket const& begin = buckets[first];
  if ((first == 0 && key < begin.least) || key > begin.greatest) return 0;
  double rows = perBucket / begin.distinct;
  if (begin.least <= key && key < begin.greatest) return rows;
  std::size_t at = first + 1;
  while (at < buckets.size() && buckets[at].least <= key && buckets[at].greatest <= key) ++at;
  // Buckets in between hold nothing but this key and count in full. With 100 rows per bucket, a
  // first bucket of 4 distinct keys, two full ones and a last of 5 distinct give 25 + 200 + 20 =
  // 245.
  rows += perBucket * static_cast<double>(at - first - 1);
  if (at < buckets.size() && buckets[at].least <= key) rows += perBucket / buckets[at].distinct;
  return rows;
}

// --- Compared with another field ---------------------------------------------------------------------------

double DBHistogram::SelectJoin(DBJoinPred::Type type, DBHistogram const& other) const {
  if (!Exists() || !other.Exists() || mCount == 0 || other.mCount == 0) return kNothingKnown;
  // The histogram with fewer rows per bucket is walked, and the other is only asked for ranges.
  // Equality is the same both ways round; less-than with the sides swapped has to be taken from 1.
  bool const isFiner = mPerBucket < other.mPerBucket;
  auto const equal = [&] {
    return isFiner ? ComputeSelectJoin(DBJoinPred::kJoinEqual, other)
                   : other.ComputeSelectJoin(DBJoinPred::kJoinEqual, *this);
  };
  auto const less = [&] {
    return isFiner ? ComputeSelectJoin(DBJoinPred::kJoinLessThan, other)
                   : 1 - other.ComputeSelectJoin(DBJoinPred::kJoinLessThan, *this);
  };
  switch (type) {
    case DBJoinPred::kJoinEqual:
      return Clamp(equal());
    case DBJoinPred::kJoinNotEqual:
      return Clamp(1 - equal());
    case DBJoinPred::kJoinLessThan:
      return Clamp(less() - Clamp(equal()) / 2);
    case DBJoinPred::kJoinLessOrEqual:
      return Clamp(less() + Clamp(equal()) / 2);
    case DBJoinPred::kJoinGreaterThan:
      return Clamp(1 - SelectJoin(DBJoinPred::kJoinLessOrEqual, other));
    case DBJoinPred::kJoinGreaterOrEqual:
      return Clamp(1 - SelectJoin(DBJoinPred::kJoinLessThan, other));
    default:
      return kNothingKnown;
  }
}

double DBHistogram::ComputeSelectJoin(DBJoinPred::Type type, DBHistogram const& other) const {
  Buckets const own = ReadBuckets();
  Buckets const others = other.ReadBuckets();
  if (own.empty() || others.empty() || mTotal == 0 || other.mTotal == 0) return kNothingKnown;
  auto const perBucket = static_cast<double>(mPerBucket);
  HBKey<255> const& last = others.back().greatest;
  double pairs = 0;
  double distinct = 0;
  double rowsPerValue = 0;
  if (type == DBJoinPred::kJoinEqual) {
    for (Bucket const& bucket : own) {
      other.RangeStats(others, bucket.least, bucket.greatest, distinct, rowsPerValue);
      // The side with fewer distinct keys limits the matches. For 100 rows of 20 keys against 10
      // keys of 8 rows each this is 10 * 5 * 8 = 400 pairs.
      pairs += std::min(bucket.distinct, distinct) * (perBucket / bucket.distinct) * rowsPerValue;
    }
  } else {
    if (own.back().greatest < others.front().least) return 1;
    if (own.front().least > last) return 0;
    for (Bucket const& bucket : own) {
      if (bucket.least > last) break;
      other.RangeStats(others, bucket.least, last, distinct, rowsPerValue);
      pairs += perBucket * distinct * rowsPerValue;
    }
  }
  return pairs / (static_cast<double>(mTotal) * static_cast<double>(other.mTotal));
}

void DBHistogram::RangeStats(HBAbstractKey const& low, HBAbstractKey const& high, double& distinct,
                             double& rowsPerValue) const {
  RangeStats(ReadBuckets(), low, high, distinct, rowsPerValue);
}

void DBHistogram::RangeStats(Buckets const& buckets, HBAbstractKey const& low, HBAbstractKey const& high,
                             double& distinct, double& rowsPerValue) const {
  distinct = rowsPerValue = 0;
  if (buckets.empty()) return;
  auto const perBucket = static_cast<double>(mPerBucket);
  std::size_t at = FindBucket(buckets, low);
  if ((at == 0 && low < buckets[at].least) || low > buckets[at].greatest) return;
  // Of a bucket that the range has in part, half.
  bool const hasWhole = low == buckets[at].least && high > buckets[at].greatest;
  double rows = hasWhole ? perBucket : perBucket / 2;
  distinct = hasWhole ? buckets[at].distinct : buckets[at].distinct / 2;
  for (++at; at < buckets.size() && high >= buckets[at].least; ++at) {
    double const part = high < buckets[at].greatest ? 0.5 : 1;
    distinct += buckets[at].distinct * part;
    rows += perBucket * part;
  }
  // If the range starts inside a bucket of 10 keys and takes all of a next one of 20, at 100 rows
  // per bucket, this is (50 + 100) / (5 + 20) = 6.
  rowsPerValue = rows / distinct;
}

}  // namespace Velmar
