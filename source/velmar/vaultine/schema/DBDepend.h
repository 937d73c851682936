#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "DBFieldCatalog.h"
#include "DBTableAlias.h"

namespace Velmar {

// How a field depends on another.
enum DBDependType : std::uint8_t {
  kDependWhole = 0,    // all its repetitions on the other as a whole
  kDependSameRep = 1,  // each repetition on the same one of the other
  kDependBoth = 2,
  kDependRelational = 3,  // the field decides which records are related
  kDependNone = 4,
};

// Names of the nodes that tell what depends on what; see DBDepend.cpp.
inline constexpr HBKey<3> KDirect(3, 2, 0xFF, 0xF0);
inline constexpr HBKey<3> KValidation(3, 2, 0xFF, 0xF1);
inline constexpr HBKey<3> KCreation(3, 2, 0xFF, 0x00);
inline constexpr HBKey<3> KCreationPure(3, 2, 0xFF, 0x01);
inline constexpr HBKey<3> KModification(3, 2, 0xFF, 0x02);
inline constexpr HBKey<3> KDependencyVersion(3, 2, 0xFF, 0x03);
inline constexpr HBKey<3> KContainer(3, 2, 0xFF, 0xFA);
inline constexpr HBKey<3> KSummaryFields(3, 2, 0xFF, 0xFB);
inline constexpr HBKey<3> KRequired(3, 2, 0xFF, 0xFC);
inline constexpr HBKey<2> KOne(0x01);
inline constexpr HBKey<2> KRelationDepend(0x00);

// What must be evaluated again when a field, or any field of a record, changes. Each table has its lists of
// triggers in the order in which the fields are to be evaluated. They are made when a schema is committed.
class DBDepend {
public:
  // Whoever opens a file that has older ones makes them anew, and so does the next edit where that was not possible.
  static constexpr std::uint16_t kVersion = 14;
  static std::uint32_t ReadVersion(HBPosition lists);  // of a table; 0: none

  struct DBTriggerRec {
    enum Flags : std::uint8_t {
      kFieldTypeMask = 0x03,
      kGlobalScope = 0x10,
      kRelational = 0x20,
      kUnstored = 0x40,
      kGlobal = 0x80
    };
    std::uint8_t type = kDependNone;
    std::uint8_t flags = 0;
    HBSerialKey<5> field = KUnknown;

    void SetField(DBField const& dependent);
    DBField::FieldType GetFieldType() const noexcept {
      return static_cast<DBField::FieldType>(flags & kFieldTypeMask);
    }
    void Write(HBPosition& position, HBAbstractKey const& key) const;
    bool ReadNext(HBPosition& position, HBAbstractKey& key);
  };

  // Of one field on another by two ways, and by a way of two steps.
  static DBDependType CombineFieldDependencies(DBDependType a, DBDependType b) noexcept;
  static DBDependType CombineExpansionDependencies(DBDependType first, DBDependType second) noexcept;

  // After a field was committed or, with `deleteOnly`, deleted.
  static void UpdateDependencies(DBField& field, bool deleteOnly);
  static void WriteRelationalDependency(HBPosition const& dependencies, DBField const& field,
                                        HBSerialKey<5> const& context, HBSerialKey<5> const& target);
  // Whether another field of the table uses this one, and which.
  static bool HasDependency(DBField const& field, DBFieldSpec& dependent);
  // Whether what somebody types into a field stays although others that follow it lead back to it.
  static bool StaysAsTyped(DBField const& field);
  // The triggers of a table, or of an occurrence, are to be made anew.
  static DBError DeleteDependencyTable(DBTableAliasCatalog& aliases, HBSerialKey<5> const& table);
  static DBError RebuildDependencies(DBSchema& schema);
  // All that depends on the changed fields, in the order of evaluation; false for nothing. `includeEntered`: also these fields, where
  // anything is entered.
  static bool ExpandDependencyList(DBFieldCatalog const& fields, std::vector<HBSerialKey<5>> const& changed,
                                   bool includeUnstored, std::map<HBSerialKey<7>, DBTriggerRec>& triggers,
                                   bool includeEntered = false);

private:
  // What a field reaches, and how.
  using Closure = std::map<HBKey<15>, DBDependType>;

  DBDepend(DBFieldCatalog& fields, DBTableAliasCatalog& aliases) : mFields(fields), mAliases(aliases) {}
  DBError RebuildTriggerTable(bool rebuildDirect);
  void BuildDirectDependencyList();
  void ExpandDependencies(HBPosition& node);
  void ComputeClosure(HBPosition& node, DBField const& field);
  void MarkPureCalcs();
  void SetAggregateDependencies();
  void ConstructTriggerTable(HBPosition& node);
  void FollowUnstored(DBField& field, HBPosition& direct);
  void WriteTrigger(HBPosition& node, DBField& field, std::uint64_t number, HBKey<15> const& used,
                    DBDependType type);
  void MakeUnstored(DBField& field);

  static bool FindDependency(HBPosition const& dependencies, HBAbstractKey const& list,
                             HBAbstractKey const& field, HBSerialKey<5>& dependent);
  static void DeleteRelationalDependents(HBPosition const& tables, HBSerialKey<5> const& table);
  static void WriteRelationalDependents(DBSchema& schema, HBPosition const& tables,
                                        HBSerialKey<5> const& table,
                                        std::vector<HBSerialKey<5>> const& occurrences, bool keepsWays);
  static std::vector<HBSerialKey<5>> GetFieldsOfStep(DBSchema& schema, HBSerialKey<7> const& relationKey,
                                                     HBSerialKey<5> const& from);

  DBFieldCatalog& mFields;
  DBTableAliasCatalog& mAliases;
  std::map<HBSerialKey<7>, Closure> mDirect;
  std::map<HBSerialKey<7>, Closure> mClosures;
  std::set<std::pair<std::size_t, HBSerialKey<7>>>
      mOrder;  // small closures first: fields after those that they use
};

}  // namespace Velmar
