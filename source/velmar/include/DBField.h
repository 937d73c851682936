#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <vector>

#include "DBCalcFormula.h"
#include "DBData.h"
#include "DBSchema.h"

namespace Velmar {

class DBFieldCatalog;

// A field of a table: of what kind its values are, what is entered into it, and what they must be.
class VELMAR_EXPORT DBField : public DBSchemaMember {
public:
  enum FieldType : std::uint8_t { kUntyped = 0, kDataField = 1, kCalculation = 2, kSummary = 3 };
  // What is entered by itself; the modification variables follow the creation variables.
  enum EntryVariable : std::uint8_t {
    kCreationDate = 0,
    kCreationTime = 1,
    kCreationTimeStamp = 2,
    kCreatorName = 3,
    kCreatorAccount = 4,
    kModificationDate = 5,
    kModificationTime = 6,
    kModificationTimeStamp = 7,
    kModifierName = 8,
    kModifierAccount = 9,
  };
  enum Options : std::uint32_t {
    kEnterVariable = 0x01,
    // A record that is refused leaves a gap. Where no number may come twice the field is kUnique, too: after a kill of their host, guests who
    // make many records a second may get one again, and its second commit answers 504.
    kEnterSerial = 0x02,
    kEnterConstant = 0x04,
    kEnterCalculation = 0x08,
    kEnterLastVisited = 0x10,
    kAlwaysEvaluate = 0x20,  // also when all that it reads is empty: else Count ( Loans::Day ) is never 0
    kEntryOption6 = 0x40,
    kReplaceExisting = 0x80,
    kFixedEntry = 0x100,  // for applications to heed: the engine lets the value be changed
    // Instead of kEnterSerial: a record that is refused takes none, unless the host of a guest refuses it, or is lost just then.
    kEnterSerialOnCommit = 0x200,
    kLookup = 0x400,
    kUnmodifiable = 0x800,  // in external tables alone
    kRemoteContainer = 0x1000,
    kOpenContainer = 0x2000,  // stored outside without encryption
    // One value: each session changes its own. Who has the file for himself leaves his there when he closes it; of
    // others, such as guests, DBTableProxy::UploadGlobalRecord stores it.
    kGlobal = 0x10000,
    kUnstored = 0x20000,
    kForeignData = 0x40000,     // depends on what lies outside of the file
    kPure = 0x80000,            // a calculation that gives every repetition the same
    kDesignatedKey = 0x100000,  // in external tables: people say that it tells rows apart
    kNoDependents = 0x200000,   // known while it is in memory only
    kEngineField = 0x1000000,   // in an external table: not a column of it
    kNotIndexable = 0x40000000,
    kIndexed = 0x80000000,
    kIndexMask = 0xB8000000,
  };
  // Of what is entered: calculations are not checked. A pair of fields is unique by a third one that kEnterCalculation and
  // kReplaceExisting make of both.
  enum ValidationOptions : std::uint32_t {
    kValidCalculation = 0x01,  // the formula must be true: "not IsEmpty ( Books::Number )"
    // Beside it: also when only other fields have changed, or "End >= Begin", the rule of End, would miss a later Begin. It closes no records:
    // it sees what they have by then, and nobody asks it when they are deleted.
    kValidAfterAnyChange = 0x02,
    kNotEmpty = 0x08,
    // In external tables only their database can see to the next two.
    kUnique = 0x10,    // any number of records may have no value
    kExisting = 0x20,  // another record has the value already; the first record of a table may have any
    kInRange = 0x40,
    kMemberOfValueList = 0x100,
    kMaxLength = 0x200,
    kStrictType = 0x400,     // what holds for people's entries holds for those of programs and SQL, too
    kMustBeNumber = 0x1000,  // else a number field takes any text; dates and times are always checked
    kMustBeDate = 0x2000,    // with a year of four digits
    kMustBeTime = 0x4000,
    kAnyCheck = 0x7379,
  };
  enum CalculationSelector : std::uint32_t {
    kFieldFormula = 0,
    kEntryFormula = 1,
    kValidationFormula = 2,
    kStoragePathFormula = 3
  };
  enum IndexChoice : std::uint32_t { kNoIndex = 0, kMinimalIndex = 1, kFullIndex = 2 };
  enum AccessLevel : std::uint8_t { kNoFile = 0, kNoAccess = 1, kReadOnly = 2, kReadWrite = 3 };
  static constexpr std::uint16_t kMaxRepetitions = 32000;
  static constexpr std::uint64_t kFirstTemporaryField = 0x204080;

  struct FieldDefinition {
    std::uint8_t fieldType = kUntyped;
    std::uint8_t dataType = kDataNone;
    std::uint8_t access = kNoAccess;  // of the file user; nothing of it is read back
    std::uint8_t entryVariable = 0;
    std::uint32_t indexLanguage = 0;  // 0: that of the file
    std::uint32_t options = 0;
    std::uint32_t validation = 0;
    std::int32_t serialIncrement = 1;
    std::uint32_t maxDataLength = 0;
    std::uint16_t maxRepetitions = 1;
    std::uint32_t accessVersion = 0;  // DBFileUser::GetAccessVersion when the access was found out

    bool Read(HBPosition& position);  // false, and what was there, for a short record
    void Write(HBPosition& position) const;
  };
  // What a field with kLookup copies when a match field is entered. Where no record is related it keeps its former value.
  struct LookupDef {
    std::uint8_t type = 0;   // DBCursor::LookupType, or 3: without a related record the lookup constant
    std::uint8_t flags = 0;  // 1: empty values, too
    DBFieldSpec source;      // of the occurrence whose first related record has the value
    HBSerialKey<5> context = KUnknown;  // the occurrence of the field's own table, where the way begins
  };
  struct VELMAR_EXPORT SummaryDef {
    enum Type : std::uint8_t {
      kTotal = 1,
      kAverage = 2,
      kCount = 3,
      kMinimum = 4,
      kMaximum = 5,
      kDeviation = 6,
      kFraction = 7,
      kValueCount = 8,
      kList = 9
    };
    enum Flags : std::uint8_t { kAuxiliary = 0x01, kEachRepetition = 0x02, kRunning = 0x04, kGrouped = 0x10 };
    std::uint8_t type = kTotal;
    std::uint8_t flags = 0;
    DBFieldSpec field;      // of the same table, which is named KUnknown here
    DBFieldSpec auxiliary;  // the weights of an average, or the field by whose groups fractions are made

    bool HasFlags(std::uint8_t mask) const noexcept { return flags & mask; }
    bool NeedsAuxField() const noexcept {
      return HasFlags(kGrouped) || (HasFlags(kAuxiliary) && (type == kAverage || type == kFraction));
    }
    DBError ValidateSummarizedField(DBField const& summarized) const;
    DBError ValidateAuxField(DBField const& other) const;
    DBDataType GetResultType(DBDataType type) const noexcept;  // for a summarized field of that type
    // The ten functions that sub-totals offer; -1 and false for others.
    static int GetSubTotalFunction(std::uint8_t type, std::uint8_t flags) noexcept;
    static bool SetSubTotalFunction(unsigned function, std::uint8_t& type, std::uint8_t& flags) noexcept;
    static unistring GetSubTotalFunctionName(unsigned function);
    friend bool operator==(SummaryDef const&, SummaryDef const&) noexcept = default;
  };

  DBField(DBFieldCatalog& catalog, HBAbstractKey const& key);
  DBField(DBFileUser const& fileUser, HBAbstractKey const& table, HBAbstractKey const& key);
  DBField(DBFileUser const& fileUser, DBFieldSpec const& field)
      : DBField(fileUser, field.GetTableKey(), field.GetFieldKey()) {}
  ~DBField() override;
  void ClearCachedData() override;
  friend bool operator==(DBField const& a, DBField const& b) noexcept;

  DBFieldCatalog& GetFieldCatalog() const noexcept;
  HBSerialKey<5> GetBaseTableKey() const;
  bool IsTemporary() const noexcept { return GetKey().GetValue() >= kFirstTemporaryField; }

  // --- What it is; changes last only while it is open ---
  FieldDefinition const& GetFieldDefinition() const;
  FieldType GetFieldType() const { return static_cast<FieldType>(GetFieldDefinition().fieldType); }
  DBDataType GetDataType() const { return static_cast<DBDataType>(GetFieldDefinition().dataType); }
  EntryVariable GetEntryVariable() const {
    return static_cast<EntryVariable>(GetFieldDefinition().entryVariable);
  }
  std::uint32_t GetOptions() const { return GetFieldDefinition().options; }
  bool HasOptions(std::uint32_t bits) const { return (GetOptions() & bits) == bits; }
  bool HasAnyOfOptions(std::uint32_t bits) const { return GetOptions() & bits; }
  std::uint32_t GetValidationOptions() const { return GetFieldDefinition().validation; }
  bool HasValidationOptions(std::uint32_t bits) const { return (GetValidationOptions() & bits) == bits; }
  bool HasAnyOfValidationOptions(std::uint32_t bits) const { return GetValidationOptions() & bits; }
  std::int32_t GetSerialIncrement() const { return GetFieldDefinition().serialIncrement; }
  std::uint32_t GetValidMaxDataLength() const { return GetFieldDefinition().maxDataLength; }
  std::uint16_t GetMaxRepetitions() const;
  Locale::Type GetIndexLanguage() const;
  IndexChoice GetIndexingChoice() const;

  void SetFieldType(FieldType type) {
    Change([&](auto& d) { d.fieldType = type; });
  }
  // Stored texts stay, and are read as values of the new type: a time of 0:02:19 is 0 as a number. Whoever wants its 139 seconds fills a new
  // field with them.
  void SetDataType(DBDataType type) {
    Change([&](auto& d) { d.dataType = static_cast<std::uint8_t>(type); });
  }
  void SetEntryVariable(EntryVariable variable) {
    Change([&](auto& d) { d.entryVariable = variable; });
  }
  void SetOptions(std::uint32_t options) {
    Change([&](auto& d) { d.options = options; });
  }
  void SetValidationOptions(std::uint32_t options) {
    Change([&](auto& d) { d.validation = options; });
  }
  void SetSerialIncrement(std::int32_t step) {
    Change([&](auto& d) { d.serialIncrement = step; });
  }
  void SetValidMaxDataLength(std::uint32_t length) {
    Change([&](auto& d) { d.maxDataLength = length; });
  }
  void SetMaxRepetitions(std::uint16_t count) {
    Change([&](auto& d) { d.maxRepetitions = count; });
  }
  void SetIndexLanguage(Locale::Type language) {
    Change([&](auto& d) { d.indexLanguage = static_cast<std::uint32_t>(language); });
  }
  void SetIndexingChoice(IndexChoice choice);
  // Also for a field that is not open: then in memory only, unless forced.
  void OverrideOptions(std::uint32_t options, bool force);

  bool IsValid(EntryVariable variable) const;  // whether it suits the field
  bool IsIndexable() const;
  bool IsJoinable() const { return IsIndexable() || HasOptions(kIndexed); }
  bool IsRemoteContainer() const { return HasOptions(kRemoteContainer); }
  bool IsShadow() const;  // a column of an external table
  std::vector<HBSerialKey<5>> GetTableAliasList() const;

  // --- Texts that belong to it ---
  unistring GetEntryConstant() const { return GetMemberData(KAutoValue); }
  void SetEntryConstant(unistring const& text) { SetMemberData(KAutoValue, text); }
  unistring GetLookupConstant() const { return GetMemberData(KLookupValue); }
  void SetLookupConstant(unistring const& text) { SetMemberData(KLookupValue, text); }
  unistring GetValidationMessage() const { return GetMemberData(KMessage); }
  void SetValidationMessage(unistring const& text) { SetMemberData(KMessage, text); }
  unistring GetValidRangeMinValue() const { return GetMemberData(KMinValue); }
  unistring GetValidRangeMaxValue() const { return GetMemberData(KMaxValue); }
  void SetValidRangeValues(unistring const& min, unistring const& max);  // in either order
  // What people have typed into the definition of a field goes on meaning the same in a file of another language.
  static void TranslateTexts(HBPosition& field, DBDataType type, Locale const& from, Locale const& to);
  unistring GetESSName() const { return GetMemberData(KSchemaName); }
  void SetESSName(unistring const& name) { SetMemberData(KSchemaName, name); }
  std::uint32_t GetESSOptions() const;
  void SetESSOptions(std::uint32_t options) { SetMemberDataSwapped(KODBCFlags, options); }

  // --- Serial numbers ---
  unistring GetNextSerialValue() const;
  DBError SetNextSerialValue(unistring const& value);
  DBError GenerateSerialValue(unistring& value) const;

  // --- Lookups, summaries and what validation and input refer to ---
  bool GetLookupDef(LookupDef& lookup) const;
  void SetLookupDef(LookupDef const& lookup);
  bool GetSummaryDef(SummaryDef& summary) const;
  void SetSummaryDef(SummaryDef const& summary);
  bool GetValidValueListKey(HBSerialKey<5>& key) const;
  void SetValidValueListKey(HBSerialKey<5> const& key);
  bool GetYomiganaInput(std::uint8_t& kind, HBSerialKey<5>& source) const;
  void SetYomiganaInput(std::uint8_t kind, HBSerialKey<5> const& source);

  // --- Formulas: in the file's language, "Price * 1,19" in a German one, unless another locale is given ---
  static HBKey<2> GetCalculationKey(CalculationSelector selector) noexcept;
  DBError SetCalculation(CalculationSelector selector, HBSerialKey<5> const& context, Text const& formula,
                         unsigned flags = 0, Locale const* locale = nullptr);  // DBCalcFormula::kAllowSelf
  DBError GetCalculationText(CalculationSelector selector, HBSerialKey<5>& context, Text& formula,
                             Locale const* locale = nullptr) const;
  // As it is evaluated; null when there is none. Belongs to the field.
  DBCalcFormula* GetCalculationCode(CalculationSelector selector) const;
  void StripAllCalculationText();
  static bool HasSameFormula(DBField const& a, DBField const& b);

  // --- Access ---
  AccessLevel GetAccessLevel() const;
  DBError GetAccessError(DBError const& error) const;  // why it can't be used, or else the given error

  // --- Containers ---
  std::int8_t GetEncryptionType() const;
  bool IsSecureContainer() const { return GetEncryptionType() != 0; }
  std::uint32_t GetBaseDirectoryID() const;  // 0xFFFFFFFF: none
  bool SetBaseDirectoryID(std::uint32_t id);
  unistring GetOpenStoragePath() const;     // the formula for it
  unistring GetDefaultStoragePath() const;  // where there is none

  // --- Rules ---
  DBError Duplicate(DBCatalogMember const& source) override;  // its texts and numbers go on as in the source
  DBError ValidateName(unistring const& name) const override;
  DBError Validate(InteractiveErrorHandler* handler) override;
  HBSerialKey<9> GetDataModCount() const;  // grows when stored values change with the definition
  // What its formula calls is another thing now: the records follow with the commit of the schema, as for a new formula.
  DBError EvaluateAgain();
  std::uint16_t GetPrimaryKeyConfidence() const;
  bool IsPrimaryKeyCandidate(std::uint16_t level) const { return GetPrimaryKeyConfidence() >= level; }
  // 107: the index can be built. 2055: the field can't have it.
  DBError CanBuildIndexIfMissing(std::uint32_t indexOptions) const;
  DBError BuildIndexIfMissing(std::uint32_t indexOptions);

  // --- Definitions by SQL ---
  void SetSqlDataType(DBDataType type, int precision, int scale);
  int GetSqlScale() const;  // -1: none
  void SetSqlEntryVariable(EntryVariable variable);
  void SetSqlEntryConstant(unistring const& text);
  void SetSqlPrimaryKeyOptions() { SetValidationOptions(GetValidationOptions() | 0x0C1C); }

  bool DoRecover(Task& task, RecoverInfo& info) override;

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;
  DBError DoDeleteProcessing(InteractiveErrorHandler* handler) override;

private:
  void FindAccess(FieldDefinition& definition) const;
  template <class Action>
  void Change(Action&& action) {
    GetFieldDefinition();
    action(mDefinition);
    PutFieldDefinition(false);
  }
  void PutFieldDefinition(bool force);
  bool NormalizeOptions();
  bool RecoverReferences(RecoverInfo& info);
  std::uint32_t CollectDeferredOps(DBField const& old, bool existed) const;
  void IncrementDataModCount();
  bool HasUniqueIdFormula(CalculationSelector selector) const;
  struct EntryRecord;
  EntryRecord GetEntryRecord(bool& found) const;
  void PutEntryRecord(EntryRecord const& record);

  mutable FieldDefinition mDefinition;
  // A session may close its file while a query of another thread ends.
  mutable std::atomic<bool> mIsLoaded{false};
  struct Formula {
    std::atomic<bool> isLoaded{false};
    RefCountedObjPtr<DBCalcFormula> code;
  };
  mutable Formula mFormulas[3];  // of the field or its entry, of its validation, of its storage path
};

}  // namespace Velmar
