#include "DBHistogram.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBTableProxy.h"

namespace Velmar {

// The node of a histogram, all numbers big-endian:
//   04  buckets, as planned     55  rows     56  added since     57  deleted since     58  empty     59  invalid
//       8 bytes each
//   50  the buckets under their numbers from 1, 2 bytes each. Every one has
//         01  its least key     02  its greatest key     03  how many different ones it has: 04 and 4 bytes
// There may be more buckets than planned, since each is closed as soon as it has its rows.

namespace {

constexpr HBKey<2> KHistogram(0x50);
constexpr HBKey<2> KnTuples(0x55);
constexpr HBKey<2> KnAdded(0x56);
constexpr HBKey<2> KnDeleted(0x57);
constexpr HBKey<2> KnEmpty(0x58);
constexpr HBKey<2> KnInvalid(0x59);
constexpr HBKey<2> KMin(0x01);
constexpr HBKey<2> KMax(0x02);
constexpr HBKey<2> KUnique(0x03);
constexpr HBKey<2> KValue(0x01);  // the index by values

HBKey<15> GetStatisticsPath(DBTableProxy const& table) {
  HBKey<15> path;
  path.Concat(table.GetTableKey(), KStatistics);
  return path;
}

DBTableProxy& GetTable(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  return const_cast<DBFileUser&>(fileUser).GetTableProxy(table);
}

// Stored histograms rest on this very sequence: the more rows there are, the more buckets, but not evenly.
std::int64_t ChooseBucketCount(std::int64_t total) noexcept {
  std::int64_t count = 1;
  if (total != 0) {
    auto rest = static_cast<std::uint64_t>(total - 1);
    auto const isAtMost = [&rest](std::int64_t most) { return static_cast<std::int64_t>(rest) <= most; };
    int bits = 64;
    if (isAtMost(0xFFFFFFFF)) {
      bits = 32;
      rest <<= 32;
    }
    for (int step = 16; step >= 4; step /= 2) {
      // All but the upper `step` bits of a signed number.
      constexpr std::int64_t kMost[] = {0xFFFFFFFFFFFFFFF, 0xFFFFFFFFFFFFFF, 0xFFFFFFFFFFFF};
      if (!isAtMost(kMost[step == 16 ? 2 : step == 8 ? 1 : 0])) continue;
      bits -= step;
      rest <<= step;
    }
    if (isAtMost(0x3FFFFFFFFFFFFFFF)) bits -= 2;
    count = 2 * bits - 1;
  }
  constexpr std::int64_t kFewest = 32;
  return std::min(std::max(count, kFewest), total);
}

}  // namespace

DBHistogramCatalog::DBHistogramCatalog(DBFileUser const& fileUser, HBSerialKey<5> const& table)
    : DBCatalog(GetTable(fileUser, table).GetFileUser(), GetTable(fileUser, table).GetTableKey(),
                GetStatisticsPath(GetTable(fileUser, table)), 0) {
  if (IsTempTableKey(GetKey())) SetAccessMode(kAccessPrivate);
}

std::unique_ptr<DBCatalogMember> DBHistogramCatalog::MakeMember(HBAbstractKey const& key) {
  return std::make_unique<DBHistogram>(*this, key);
}

DBHistogram::DBHistogram(DBHistogramCatalog& catalog, HBSerialKey<5> const& field)
    : DBHistogram(catalog, static_cast<HBAbstractKey const&>(MakeKey(field))) {}

DBHistogram::DBHistogram(DBHistogramCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogMember(catalog, key) {
  Load();
}

DBHistogram::DBHistogram(DBHistogram const& other)
    : DBCatalogMember(other.GetParentCatalog(), other.GetKey()) {
  Load();
}

HBSerialKey<7> DBHistogram::MakeKey(HBSerialKey<5> const& field) {
  HBSerialKey<7> key(field);
  key.Append(KValue);
  return key;
}

DBError DBHistogram::Create(HBSerialKey<5> const& field) {
  HBSerialKey<7> const key = MakeKey(field);
  return DBCatalogMember::Create(&key);
}

void DBHistogram::SetCounts(std::int64_t total, std::int64_t count) noexcept {
  mTotal = total;
  mCount = count;
  mPerBucket = count != 0 ? std::max<std::int64_t>(total / count, 1) : 1;
}

void DBHistogram::Load() {
  ReadInOnePiece([this] {
    std::int64_t count = 0;
    std::int64_t total = 0;
    SetCounts(0, 0);
    if (!GetMemberDataSwapped(KCount, count)) return;
    static_cast<void>(GetMemberDataSwapped(KnTuples, total));
    static_cast<void>(GetMemberDataSwapped(KnAdded, mAdded));
    static_cast<void>(GetMemberDataSwapped(KnDeleted, mDeleted));
    static_cast<void>(GetMemberDataSwapped(KnEmpty, mEmpty));
    static_cast<void>(GetMemberDataSwapped(KnInvalid, mInvalid));
    SetCounts(total, count);
  });
}

// They tell values of records, whichever these are: of no use to somebody who may not see all of them.
DBHistogram::Buckets DBHistogram::ReadBuckets() const {
  Buckets buckets;
  if (!GetFileUser().HasGlobalAccess()) return buckets;
  ReadInOnePiece([&] {
    buckets.clear();
    HBPosition list;
    if (!GetDataPos(list, KHistogram, false)) return;
    for (HBKey<255> number; list.GetNext(number) != HBPosition::kNoNode;) {
      HBPosition node;
      if (!node.GetAnchor(list, number)) continue;
      Bucket bucket{KNull, KNull, 1};
      HBInt32Key distinct;
      node.Get(KMin, bucket.least, 255);
      node.Get(KMax, bucket.greatest, 255);
      if (node.Get(KUnique, distinct) != HBPosition::kNoNode)
        bucket.distinct = std::max<double>(distinct.GetValue(), 1);
      buckets.push_back(bucket);
    }
  });
  return buckets;
}

void DBHistogram::MinVal(HBAbstractKey& key) const {
  if (Buckets const buckets = ReadBuckets(); !buckets.empty()) key = buckets.front().least;
}

void DBHistogram::MaxVal(HBAbstractKey& key) const {
  if (Buckets const buckets = ReadBuckets(); !buckets.empty()) key = buckets.back().greatest;
}

// --- Making one --------------------------------------------------------------------------------------------

bool DBHistogram::BeginBuild(std::int64_t total, std::int64_t empty, std::int64_t invalid) {
  HBPosition node;
  if (!IsOpen() || !GetDataPos(node, KNull, true)) return false;
  SetCounts(total, ChooseBucketCount(total));
  mAdded = mDeleted = 0;
  mEmpty = empty;
  mInvalid = invalid;
  node.PutSwapped(KCount, mCount);
  node.PutSwapped(KnTuples, mTotal);
  node.PutSwapped(KnAdded, mAdded);
  node.PutSwapped(KnDeleted, mDeleted);
  node.PutSwapped(KnEmpty, mEmpty);
  node.PutSwapped(KnInvalid, mInvalid);
  mBuckets.PutAnchor(node, KHistogram);  // an earlier one may have had more of them
  mBucket = 1;
  mRemaining = mPerBucket;
  SetDirty(true);
  return true;
}

void DBHistogram::StoreBucket(HBAbstractKey const& greatest) {
  HBPosition bucket;
  bucket.PutAnchor(mBuckets, HBInt16Key(mBucket++));
  bucket.Put(KMin, mLeast);
  bucket.Put(KMax, greatest);
  bucket.Put(KUnique, HBInt32Key(mDistinct));
}

void DBHistogram::NextBuild(HBAbstractKey const& key, std::int64_t rows) {
  if (mRemaining == mPerBucket) {
    mLeast = key;
    mDistinct = 0;
  }
  ++mDistinct;
  for (mRemaining -= rows; mRemaining < 1; mRemaining += mPerBucket) {
    StoreBucket(key);
    // Its other rows go to the next one.
    mDistinct = 1;
    mLeast = key;
  }
}

void DBHistogram::EndBuild(HBAbstractKey const& lastKey) {
  if (mRemaining < mPerBucket) StoreBucket(lastKey);
  mBuckets.Disassociate();
}

}  // namespace Velmar
