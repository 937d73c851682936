#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "DBCatalog.h"
#include "DBRelation.h"

namespace Velmar {

// What is known of how the values of a table's fields are spread; a member for each field of which that was
// asked for.
class VELMAR_EXPORT DBHistogramCatalog : public DBCatalog {
public:
  DBHistogramCatalog(DBFileUser const& fileUser, HBSerialKey<5> const& table);
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override;
};

// How the values of an indexed field are spread: some dozen buckets, in the order of their keys, that have
// about the same number of rows each. DBIndexTree::RecomputeStatistics makes it from the index, and it stays
// as it was then. DBHistogram.cpp shows how it is stored.
//
// Estimates are parts of all rows, or of all pairs of rows, from 0 to 1; 1 where nothing is known.
class VELMAR_EXPORT DBHistogram : public DBCatalogMember {
public:
  DBHistogram(DBHistogramCatalog& catalog, HBSerialKey<5> const& field);
  DBHistogram(DBHistogramCatalog& catalog, HBAbstractKey const& key);
  DBHistogram(DBHistogram const& other);

  using DBCatalogMember::Create;
  DBError Create(HBSerialKey<5> const& field);

  bool IsValid() const { return Exists() && mTotal != 0; }
  double Cardinality() const noexcept { return static_cast<double>(mTotal); }
  long long NumInvalid() const noexcept { return mInvalid; }

  // Made while it is open: the keys of the index in their order, each once with its rows. False when there is
  // no place for it.
  bool BeginBuild(std::int64_t total, std::int64_t empty, std::int64_t invalid);
  void NextBuild(HBAbstractKey const& key, std::int64_t rows);
  void EndBuild(HBAbstractKey const& lastKey);

  // The least and the greatest key; they stay as they are when there is no bucket.
  void MinVal(HBAbstractKey& key) const;
  void MaxVal(HBAbstractKey& key) const;

  // Comparisons are the operators of formulas: 65 less, 66 and 67 less or equal, 68 equal, 69 and 70 not
  // equal, 71 and 72 greater or equal, 73 greater.
  double SelectVsConst(unsigned short comparison, HBAbstractKey const& key) const;
  // This field compared with that of another histogram.
  double SelectJoin(DBJoinPred::Type type, DBHistogram const& other) const;
  // How much has changed since it was made, measured by the rows that there were.
  double RelativeError() const noexcept;
  // Between two keys: how many different ones there are, and the rows that each has.
  void RangeStats(HBAbstractKey const& low, HBAbstractKey const& high, double& distinct,
                  double& rowsPerValue) const;

private:
  struct Bucket {
    HBKey<255> least;
    HBKey<255> greatest;
    double distinct;
  };
  using Buckets = std::vector<Bucket>;

  static HBSerialKey<7> MakeKey(HBSerialKey<5> const& field);
  void Load();
  void SetCounts(std::int64_t total, std::int64_t count) noexcept;
  void StoreBucket(HBAbstractKey const& greatest);
  Buckets ReadBuckets() const;
  // The first bucket that reaches up to a key, or the last one.
  static std::size_t FindBucket(Buckets const& buckets, HBAbstractKey const& key);
  double ComputeSelectVsConst(unsigned short comparison, HBAbstractKey const& key) const;
  double SelectLess(Buckets const& buckets, HBAbstractKey const& key) const;
  double SelectEqual(Buckets const& buckets, HBAbstractKey const& key) const;
  double ComputeSelectJoin(DBJoinPred::Type type, DBHistogram const& other) const;
  void RangeStats(Buckets const& buckets, HBAbstractKey const& low, HBAbstractKey const& high,
                  double& distinct, double& rowsPerValue) const;

  std::int64_t mTotal = 0;
  std::int64_t mCount = 0;  // of buckets, as they were planned; 0: there is no histogram
  std::int64_t mAdded = 0;
  std::int64_t mDeleted = 0;
  std::int64_t mEmpty = 0;
  std::int64_t mInvalid = 0;
  std::int64_t mPerBucket = 1;

  // While it is made.
  HBPosition mBuckets;
  HBKey<255> mLeast;
  std::uint16_t mBucket = 1;
  std::uint32_t mDistinct = 0;
  std::int64_t mRemaining = 0;  // rows that the current bucket still takes
};

}  // namespace Velmar
