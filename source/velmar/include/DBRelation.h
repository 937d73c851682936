#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "DBSchema.h"
#include "DBSortSpec.h"

namespace Velmar {

class DBRelationCatalog;
class DBRelationWay;

// How a field of the left occurrence must compare with one of the right.
class VELMAR_EXPORT DBJoinPred {
public:
  enum Type : std::uint32_t {
    kJoinEqual = 0,
    kJoinNotEqual = 1,
    kJoinLessThan = 2,
    kJoinLessOrEqual = 3,
    kJoinGreaterThan = 4,
    kJoinGreaterOrEqual = 5,
    kJoinCartesian = 6,  // every record matches
    kJoinNone = 7,       // taken into a range
    kJoinRange = 8,      // between two fields; only for joins that are under way
  };

  explicit DBJoinPred(Type type = kJoinEqual) noexcept : mType(type) {}
  DBJoinPred(Type type, HBSerialKey<5> const& left, HBSerialKey<5> const& right) noexcept
      : mType(type), mLeft(left), mRight(right) {}

  Type GetType() const noexcept { return mType; }
  Type GetType(bool fromLeft) const noexcept { return fromLeft ? mType : TransposeType(mType); }
  void SetType(Type type) noexcept { mType = type; }
  HBSerialKey<5> const& GetLeftField() const noexcept { return mLeft; }
  HBSerialKey<5> const& GetRightField() const noexcept { return mRight; }
  HBSerialKey<5> const& GetRelatedField(bool fromLeft) const noexcept { return fromLeft ? mRight : mLeft; }
  void SetLeftField(HBSerialKey<5> const& key) noexcept { mLeft = key; }
  void SetRightField(HBSerialKey<5> const& key) noexcept { mRight = key; }
  Type GetBetweenLowType() const noexcept { return mBetweenLow; }
  Type GetBetweenHighType() const noexcept { return mBetweenHigh; }
  HBSerialKey<5> const& GetBetweenHighField() const noexcept { return mBetweenHighField; }

  bool IsEquijoin() const noexcept { return mType == kJoinEqual; }
  bool HasEquality() const noexcept {
    return mType == kJoinEqual || mType == kJoinLessOrEqual || mType == kJoinGreaterOrEqual;
  }
  static Type TransposeType(Type type) noexcept;  // as seen from the other side
  void Reverse() noexcept;
  // Joins two bounds of one field to a range, and puts a predicate that an index serves first.
  static void OptimizeJoinPredicates(std::vector<DBJoinPred>& predicates);

  bool Read(SwapIStream& stream);
  void Write(SwapOStream& stream, bool reversed = false) const;

  friend bool operator==(DBJoinPred const& a, DBJoinPred const& b) noexcept {
    return a.mType == b.mType && a.mLeft == b.mLeft && a.mRight == b.mRight;
  }

private:
  Type mType;
  HBSerialKey<5> mLeft = KUnknown;
  HBSerialKey<5> mRight = KUnknown;
  Type mBetweenLow = kJoinNone;
  Type mBetweenHigh = kJoinNone;
  HBSerialKey<5> mBetweenHighField = KUnknown;
};

// Joins two occurrences by what their fields must have in common. Directions: true is the way from the left
// one.
class VELMAR_EXPORT DBRelation : public DBSchemaMember {
public:
  enum Options : std::uint32_t {
    kCascadeDeletes = 0x01,
    kCascadeUpdates = 0x04,  // for the application: the engine only keeps it
    kCreateRelated = 0x10,   // by a value that is put behind the last one; DBCursor::Create relates nothing
    kSortRelated = 0x40      // else SetSortSpec has no effect
  };
  struct Definition {
    HBSerialKey<5> left = KUnknown;
    HBSerialKey<5> right = KUnknown;
    DBSortSpec leftToRight;
    DBSortSpec rightToLeft;
    std::uint32_t options = 0;  // from the right each option is the next bit
  };

  DBRelation(DBRelationCatalog& catalog, HBAbstractKey const& key);
  ~DBRelation() override;
  void ClearCachedData() override;

  HBSerialKey<5> const& GetLeftTable() const { return GetDefinition().left; }
  HBSerialKey<5> const& GetRightTable() const { return GetDefinition().right; }
  HBSerialKey<5> const& GetRelatedTable(bool fromLeft) const {
    return fromLeft ? GetRightTable() : GetLeftTable();
  }
  bool GetDirection(HBAbstractKey const& table) const { return GetLeftTable() == table; }
  DBError SetRelatedTable(bool fromLeft, HBSerialKey<5> const& table) {
    return fromLeft ? SetTables(GetLeftTable(), table) : SetTables(table, GetRightTable());
  }
  // Of the occurrences, not the tables (10). 8201: a way already leads from one to the other; 8202: both are the same.
  DBError SetTables(HBSerialKey<5> const& left, HBSerialKey<5> const& right);
  DBSortSpec const& GetSortSpec(bool fromLeft) const {
    return fromLeft ? GetDefinition().leftToRight : GetDefinition().rightToLeft;
  }
  void SetSortSpec(bool fromLeft, DBSortSpec const& order);
  bool GetOption(Options option, bool fromLeft) const {
    return GetDefinition().options & Bit(option, fromLeft);
  }
  void SetOption(Options option, bool fromLeft, bool on);

  std::vector<std::pair<HBSerialKey<9>, DBJoinPred>> GetJoinPredicates() const;
  HBSerialKey<9> AddJoinPredicate(DBJoinPred const& predicate);
  void SetJoinPredicate(HBAbstractKey const& key, DBJoinPred const& predicate);
  void DeleteJoinPredicate(HBAbstractKey const& key);
  bool HasEquality() const;
  bool IsCartesianProduct(bool fromLeft) const;  // whatever the record, all related ones match
  // Goes to the first or last relationship on the way between two occurrences, and tells its direction.
  bool SetAtFirst(HBSerialKey<5> const& from, HBSerialKey<5> const& to, bool& fromLeft);
  bool SetAtLast(HBSerialKey<5> const& from, HBSerialKey<5> const& to, bool& fromLeft);

  DBError Validate(InteractiveErrorHandler* handler) override;  // 8203: a field that can't be compared
  void Abort() override;
  DBError Duplicate(DBCatalogMember const& source) override;

  bool DoRecover(Task& task, RecoverInfo& info) override;

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;
  DBError DoDeleteProcessing(InteractiveErrorHandler* handler) override;

private:
  static std::uint32_t Bit(Options option, bool fromLeft) noexcept { return fromLeft ? option : option << 1; }
  friend class DBSchema;
  using Ends = std::pair<HBSerialKey<5>, HBSerialKey<5>>;
  Ends GetEnds() const { return {GetLeftTable(), GetRightTable()}; }
  DBError MoveWay(Ends const& from, Ends const& to) const;
  bool HasUncommittedWay() const;
  Definition const& GetDefinition() const;
  void PutDefinition();
  DBError IsJoinableField(HBSerialKey<5> const& table, HBSerialKey<5> const& field) const;

  mutable Definition mDefinition;
  mutable bool mIsLoaded = false;
};

// The relationships between the occurrences of tables, and the ways that lead over them.
class VELMAR_EXPORT DBRelationCatalog : public DBSchemaCatalog {
public:
  explicit DBRelationCatalog(DBFileUser& fileUser);
  void ClearCachedData() override;
  void ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) override;
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBRelation>(*this, key);
  }
  // From one occurrence to another; null when none leads there.
  std::shared_ptr<DBRelationWay const> FindWay(HBSerialKey<5> const& from, HBSerialKey<5> const& to);

private:
  friend class DBRelation;
  using Ways = std::map<std::pair<HBSerialKey<5>, HBSerialKey<5>>, std::shared_ptr<DBRelationWay const>>;
  Ways ForgetWays();  // which go outside of the lock
  std::mutex mDefinitionsMutex;
  std::map<HBSerialKey<7>, DBRelation::Definition> mDefinitions;  // while the catalog is not open
  Ways mWays;
  std::uint32_t mChanges = 0;  // ways that were found before the last one are not kept
};

}  // namespace Velmar
