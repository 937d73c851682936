#pragma once

#include <memory>
#include <string>
#include <vector>

#include "DBRelation.h"

namespace Velmar {

// The relationships that lead from one occurrence to another. Whoever follows them record by record finds
// everything at hand: the catalog of relationships makes each way once, and keeps it until the schema changes.
class DBRelationWay {
public:
  // How a field of the rows that are looked for compares with one of those that are given.
  struct Predicate {
    DBJoinPred::Type type;
    HBSerialKey<5> wanted;
    HBSerialKey<5> given;
  };
  // What a higher floor wants to have at hand with the next record.
  struct Prepared {
    virtual ~Prepared() = default;
  };
  struct Step {
    HBSerialKey<5> from = KUnknown;
    HBSerialKey<5> to = KUnknown;
    bool takesAll = false;              // whatever a row holds, everything is related to it
    std::vector<Predicate> predicates;  // those that tell rows apart
    std::vector<DBFieldSpec> fields;    // all that are compared
    // Each pair of match fields, unless one of those on the other side is global: then no record there says to whom it belongs.
    bool TellsByAll() const noexcept { return predicates.size() * 2 == fields.size(); }
    mutable std::unique_ptr<Prepared> prepared;
  };

  // Null when no way leads there.
  static std::shared_ptr<DBRelationWay const> Find(DBFileUser& fileUser, HBSerialKey<5> const& from,
                                                   HBSerialKey<5> const& to);

  std::vector<Step> const& GetSteps() const noexcept { return mSteps; }
  bool IsWithinFile() const noexcept { return mIsWithinFile; }
  // What the last relationship says of its records: their order, and whether users may make new ones.
  DBSortSpec const* GetOrder() const noexcept { return mIsSorted ? &mOrder : nullptr; }
  bool CreatesRelated() const noexcept { return mCreatesRelated; }
  // Somebody has deleted a match field: nobody knows any more what is related.
  bool LacksField() const noexcept { return mLacksField; }

  // How often everything on the way has been changed; compared for equality only. Empty when that tells too
  // little: fields may be calculated of what lies elsewhere.
  std::string GetVersion(DBFileUser& fileUser) const {
    return mIsSteady ? CountChanges(fileUser) : std::string();
  }
  std::string CountChanges(DBFileUser& fileUser) const;  // also then

  // Whether something of the way is stored in the temporary file.
  mutable bool hasStoredRows = false;

private:
  friend class DBRelationCatalog;
  DBRelationWay(DBFileUser& fileUser, std::vector<HBSerialKey<5>> const& tables);
  void AddStep(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to);
  std::uint64_t GetSchemaVersion(DBFileUser& fileUser) const;

  std::vector<HBSerialKey<5>> mTables;  // with both ends
  std::vector<Step> mSteps;
  DBSortSpec mOrder;
  bool mIsSorted = false;
  bool mCreatesRelated = false;
  bool mLacksField = false;
  bool mIsSteady = true;
  bool mIsWithinFile = true;
  std::uint64_t mSchemaVersion = 0;
};

}  // namespace Velmar
