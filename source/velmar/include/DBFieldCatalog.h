#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "DBField.h"
#include "DBMemberOrdering.h"

namespace Velmar {

class DBTableProxy;

// The kinds of fields together: first data fields, then calculations, then summaries.
class VELMAR_EXPORT M_DBFieldTypeList : public DBMemberOrdering {
public:
  HBKey<2> GetOrderedListKey() const override { return KTypeList; }
  bool Update(DBCatalogMember& member, bool deleting) override;

protected:
  explicit M_DBFieldTypeList(DBCatalog& catalog) : DBMemberOrdering(catalog) {}
};

// The fields of one table, and what the records of the table ask about all of them.
class VELMAR_EXPORT DBFieldCatalog : public DBSchemaCatalog,
                                     public M_DBNameList,
                                     public M_DBCustomList,
                                     public M_DBFieldTypeList {
public:
  enum Properties : std::uint32_t {
    kHasContainerList = 0x002,
    kHasCreationList = 0x004,
    kHasModificationList = 0x008,
    kHasRequiredList = 0x010,
    kHasRequiredBeginList = 0x020,
    kHasCreationPureList = 0x100,
    kHasSummaryDependents = 0x200,
  };
  // What a changed definition leaves to be done in the records; a word for each field.
  enum DeferredOps : std::uint32_t {
    kDeleteValues = 0x0001,
    kDeleteGlobalValues = 0x0002,
    kDeleteRepetitions = 0x0004,
    kReleaseContainers = 0x0008,
    kBuildIndex = 0x0010,
    kDeleteIndex = 0x0020,
    kEvaluateDependents = 0x0040,
    kUpdateDependencies = 0x0080,
    kFieldDeleted = 0x0100,
    kNameChanged = 0x0200,
    kConvertToDate = 0x0400,
    kConvertToTimeStamp = 0x0800,
    kFewerRepetitions = 0x1000,
    kTakeMarksOff = 0x2000,  // texts that would pass for references to containers
    kIsLate = 0x4000,        // people have worked in the table since
    kKeepsResults = 0x8000,  // a calculation only stored otherwise, or a field with a new entry formula
    kNeedsTableLock = 0x0C7D,
    kNeedsRecords = 0x0C1D,
    kForForeignTables = 0xF3E2,
  };

  DBFieldCatalog(DBFileUser& fileUser, HBAbstractKey const& table, bool isForeign);
  ~DBFieldCatalog() override;

  bool IsForeignTable() const noexcept { return mIsForeign; }  // the records are in an external source
  HBSerialKey<5> GetTableKey() const { return HBSerialKey<5>(GetKey()); }
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBField>(*this, key);
  }
  bool HasAccessControl() const override { return true; }
  bool HasAccessToMember(HBAbstractKey const& key) const override;
  void ClearCachedData() override;
  void ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) override;

  DBError Create() override;
  DBError Open(bool force = false) override;
  DBError Validate(InteractiveErrorHandler* handler) override;
  DBError Commit(bool abortOnError = true, InteractiveErrorHandler* handler = nullptr) override;
  void Abort() override;
  // Keeps other edits from the fields of the table: 303 when somebody has it.
  DBError GrabTableLock(InteractiveErrorHandler* handler);
  void ReleaseTableLock();

  bool Test(std::uint32_t properties) const;
  bool HasUnmodifiableField() const { return AnyField(0x040, 0x080, DBField::kUnmodifiable); }
  bool HasAutoEnterSerialField() const { return AnyField(0x400, 0x800, DBField::kEnterSerial); }
  bool HasEnteredGlobal() const {
    return AnyField(0x1000, 0x2000, DBField::kGlobal | DBField::kEnterCalculation) ||
           AnyField(0x4000, 0x8000, DBField::kGlobal | DBField::kLookup);
  }
  std::vector<HBSerialKey<5>> GetIndexedFields() const {
    return FindFields(DBField::kIndexMask, mIndexedFields);
  }
  std::vector<HBSerialKey<5>> GetFieldsNumberedOnCommit() const {
    return FindFields(DBField::kEnterSerialOnCommit, mNumberedFields);
  }
  DBError StripAllCalculationText();
  DBError UpdateDependents(DBField const& changed);

  // On a list of the table's triggers; see DBDepend.h.
  bool GetDependencyListPos(HBPosition& position, HBAbstractKey const& list) const;
  static std::uint32_t GetDependencyListVersion(DBFileUser const& fileUser, HBSerialKey<5> const& table);
  static DBError RebuildDependencyLists(DBFileUser& fileUser);
  static void SetupClone(HBPosition const& position, HBAbstractKey const& catalogPath, Locale::Type language);

  std::uint32_t GetDeferredOps(DBField const& field) const;
  void PutDeferredOps(DBField const& field, std::uint32_t operations);
  bool HasDeferredItems(std::uint32_t operations) const;
  void ClearDeferred();
  // In the records. What can't be done now waits for the next edit, or opening of the file.
  DBError ApplyDeferred();
  // Finishes what an interrupted change of the schema left to be done.
  static DBError ApplySchemaChanges(DBTableProxy& table);

  // After a recovery, which may have changed records. Once it is cancelled, the fields that are left lose their indexes.
  DBError RebuildAllIndexes(RecoverInfo& info);

protected:
  // Checks the records of the table, too.
  bool DoRecover(Task& task, RecoverInfo& info) override;
  bool UpdateCatalog(DBCatalogMember& member, bool deleting) override;

private:
  friend class DBField;
  using KnownFields = std::optional<std::vector<HBSerialKey<5>>>;
  std::vector<HBSerialKey<5>> FindFields(std::uint32_t options,
                                         KnownFields& known) const;  // with any of them
  bool AnyField(std::uint32_t answer, std::uint32_t known, std::uint32_t option) const;
  std::uint32_t ReadProperties() const;
  void Remember(std::uint32_t asked, std::uint32_t bits) const noexcept;
  void ForgetProperties() const noexcept;

  bool const mIsForeign;
  bool mHasTableLock = false;
  mutable std::atomic<std::uint32_t> mProperties{0};
  mutable std::mutex mDefinitionsMutex;
  mutable std::map<HBSerialKey<7>, DBField::FieldDefinition> mDefinitions;  // while the catalog is not open
  mutable KnownFields mIndexedFields;
  mutable KnownFields mNumberedFields;
};

}  // namespace Velmar
