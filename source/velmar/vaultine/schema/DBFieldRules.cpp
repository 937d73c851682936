#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBResource.h"
#include "support/Digits.h"
#include "vaultine/catalog/DBObjectTags.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/RCSerialize.h"

namespace Velmar {

// What a field may be, and what its changes leave to be done in the records.

// --- Options that fit together -----------------------------------------------------------------------------

bool DBField::NormalizeOptions() {
  FieldDefinition const& definition = GetFieldDefinition();
  bool const isForeign = GetFieldCatalog().IsForeignTable();
  std::uint32_t options = definition.options;
  std::uint32_t validation = definition.validation;
  auto const clear = [](std::uint32_t& word, std::uint32_t bits) { word &= ~bits; };

  switch (GetDataType()) {
    case kDataText:
      if (GetIndexLanguage() != Locale::kJapanese) clear(options, 0x18000000);
      break;
    case kDataNumber:
      clear(options, 0x38000000);
      break;
    case kDataDate:
    case kDataTimeStamp:
      clear(validation, kMustBeNumber | kMustBeTime);
      clear(options, 0x38000000 | kEnterSerial);
      break;
    case kDataTime:
      clear(validation, kMustBeNumber | kMustBeDate);
      clear(options, 0x38000000 | kEnterSerial);
      break;
    case kDataContainer:
      clear(validation, 0x7170);
      clear(options, 0xF8000047);
      break;
    default:
      break;
  }
  if (GetDataType() != kDataContainer || GetFieldType() != kDataField) clear(options, kRemoteContainer);
  if (!(validation & kAnyCheck)) clear(validation, 0x80);
  switch (GetFieldType()) {
    case kDataField:
      clear(options, kEngineField | kUnstored);
      if (!(options & kEnterCalculation)) clear(options, kAlwaysEvaluate);
      if (isForeign) {
        options |= kForeignData;
      } else {
        clear(options, kUnmodifiable);
      }
      break;
    case kCalculation:
      options &= 0xFEFFF2A0;
      validation = 0;
      if (isForeign) options |= kEngineField | kForeignData | kUnstored;
      if (GetAccessMode() == kAccessPrivate) options |= kUnstored;  // nobody notes what it follows
      break;
    case kSummary:
      options &= 0x06FCF2A0;
      validation = 0;
      if (isForeign) options |= kEngineField | kForeignData;
      break;
    default:
      break;
  }
  if ((options & kEnterVariable) && !IsValid(GetEntryVariable()))
    clear(options, kEnterVariable | kFixedEntry);
  if (isForeign || (options & (kGlobal | kUnstored))) {
    clear(options, kIndexMask);
    if (options & kGlobal) clear(options, kUnstored);
  }
  if (options == definition.options && validation == definition.validation) return false;
  Change([&](FieldDefinition& d) {
    d.options = options;
    d.validation = validation;
  });
  return true;
}

DBError DBField::Validate(InteractiveErrorHandler*) {
  NormalizeOptions();
  DBFieldCatalog& catalog = GetFieldCatalog();
  DBError error;
  if (HasAnyOfValidationOptions(kUnique | kExisting) && !catalog.IsForeignTable()) {
    if (IsIndexable()) {
      SetOptions(GetOptions() | kIndexed);
    } else {
      error = kErrorNeedsIndex;
    }
  }
  if (GetDataType() == kDataNone) return kErrorNoDataType;
  if (GetFieldType() == kUntyped && !IsShadow()) return kErrorWrongFieldType;
  if (GetFieldType() != kSummary) return error;
  SummaryDef summary;
  if (!GetSummaryDef(summary) || !(summary.field.GetTableKey() == KUnknown)) return kErrorMissing;
  if (!IsTemporary()) {
    if (summary.field.GetFieldKey() == GetKey()) return kErrorFieldOfItself;
    if (DBError const unfit = summary.ValidateSummarizedField(DBField(catalog, summary.field.GetFieldKey()));
        unfit != 0)
      return unfit;
  }
  if (error != 0 || !summary.NeedsAuxField()) return error;
  HBSerialKey<5> const table = summary.auxiliary.GetTableKey();
  DBFieldCatalog& other = table == KUnknown ? catalog : GetSchemaCatalog().GetFieldCatalog(table);
  if (&other.GetFileUser() == &GetFileUser() && other.GetKey() == catalog.GetKey() &&
      summary.auxiliary.GetFieldKey() == GetKey())
    return kErrorFieldOfItself;
  return other.Exists() ? summary.ValidateAuxField(DBField(other, summary.auxiliary.GetFieldKey()))
                        : DBError();
}

DBError DBField::SummaryDef::ValidateSummarizedField(DBField const& summarized) const {
  if (summarized.GetFieldType() == kUntyped || summarized.GetFieldType() == kSummary ||
      summarized.GetDataType() == kDataNone)
    return kErrorPlainFieldExpected;
  if (summarized.GetDataType() == kDataText && type != kCount && type != kList) return kErrorWrongDataType;
  return summarized.GetDataType() == kDataContainer && type != kCount ? kErrorWrongDataType : 0;
}

DBError DBField::SummaryDef::ValidateAuxField(DBField const& other) const {
  DBDataType const dataType = other.GetDataType();
  if (other.GetFieldType() == kUntyped || other.GetFieldType() == kSummary || dataType == kDataNone)
    return kErrorPlainFieldExpected;
  if (dataType >= kDataNumber && dataType <= kDataTimeStamp) return 0;
  if (type == kAverage) return kErrorWrongDataType;
  return type == kFraction && dataType != kDataText ? kErrorPlainFieldExpected : 0;
}

DBError DBField::Duplicate(DBCatalogMember const& source) {
  if (DBError const error = CreateCopy(source); error != 0) return error;
  auto const& original = static_cast<DBField const&>(source);
  // A host tells which numbers he gives out when he is asked, or his fields are edited. The copy would begin with former ones.
  bool const isInSameFile = &original.GetFileUser() == &GetFileUser();
  bool const isAtHost = original.GetFileUser().IsRemote() && original.GetAccessMode() == kAccessNormal &&
                        !(isInSameFile ? GetSchemaCatalog().GetFieldCatalog(original.GetBaseTableKey())
                                       : original.GetFieldCatalog())
                             .IsOpen();
  if (isAtHost && HasAnyOfOptions(kEnterSerial | kEnterSerialOnCommit)) {
    unistring next;
    DBError const error = RCSerialize::NextSerialValue(original.GetFileUser(), original.GetBaseTableKey(),
                                                       original.GetKey(), next, 0, RCSerialize::kRead);
    if (error != 0) {
      Abort();
      return error;
    }
    SetMemberData(KSerialValue, next);
  }
  Locale const from = original.GetFileUser().GetLocale();
  Locale const to = GetFileUser().GetLocale();
  HBPosition position;
  if (!from.Equivalent(to) && BeginWrite(position)) TranslateTexts(position, GetDataType(), from, to);
  return 0;
}

DBError DBField::ValidateName(unistring const& name) const {
  DBError const error = CheckName(name, GetFieldCatalog());
  return error != 0 || DBFormulaContext::Get().IsFieldName(GetTableAliasCatalog(), name)
             ? error
             : DBError(kErrorNotFormulaName);
}

// --- Committing --------------------------------------------------------------------------------------------

// The end of the edit makes the triggers of its table anew. Without them nobody would calculate what follows from the field.
static DBError ForgetTriggers(DBField const& field) {
  HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
  return field.GetSchemaPtr() ? DBDepend::DeleteDependencyTable(field.GetTableAliasCatalog(), table)
                              : DBError();
}

DBError DBField::DoCommitProcessing(InteractiveErrorHandler* handler) {
  if (DBError const error = Validate(handler); error != 0) return error;
  DBFieldCatalog& catalog = GetFieldCatalog();
  bool const isPrivate = GetAccessMode() == kAccessPrivate;
  // Summaries follow a field alone that nothing else refuses.
  if (DBError const error = isPrivate ? DBError() : CheckNameAgain(catalog); error != 0) return error;
  if (DBError const error = catalog.UpdateDependents(*this); error != 0) return error;
  if (isPrivate) return 0;
  // Records follow the definition that the file has, however often this edit commits the field; what an
  // earlier edit could not do in them stays to be done. Dependencies follow each commit.
  using Ops = DBFieldCatalog;
  DBField const former(catalog, GetKey());
  DBField const stored(GetFileUser(), catalog.GetTableKey(), GetKey());
  // One that takes the key of a field that this edit has deleted, and no earlier one, gets none of its values.
  std::uint32_t const edited = catalog.GetDeferredOps(*this);
  bool const isAnother =
      stored.Exists() && (edited & (Ops::kFieldDeleted | Ops::kIsLate)) == Ops::kFieldDeleted;
  std::uint32_t operations =
      (isAnother ? edited : 0) | CollectDeferredOps(stored, stored.Exists() && !isAnother) |
      (CollectDeferredOps(former, !IsNew() && former.Exists()) & Ops::kUpdateDependencies);
  std::uint32_t waiting = stored.GetFieldCatalog().GetDeferredOps(stored);
  if (operations & Ops::kDeleteIndex) waiting &= ~std::uint32_t{Ops::kBuildIndex};
  if (operations & Ops::kBuildIndex) waiting &= ~std::uint32_t{Ops::kDeleteIndex};
  if (waiting & (Ops::kConvertToDate | Ops::kConvertToTimeStamp)) {
    waiting &= ~std::uint32_t{Ops::kConvertToDate | Ops::kConvertToTimeStamp};
    if (GetDataType() == kDataDate) waiting |= Ops::kConvertToDate;
    if (GetDataType() == kDataTimeStamp) waiting |= Ops::kConvertToTimeStamp;
  }
  // Since an earlier edit people have perhaps entered real values, which what it has left must not touch. What this one asks for concerns
  // them, too.
  if (waiting & Ops::kIsLate) {
    waiting &= ~std::uint32_t{Ops::kTakeMarksOff};
    if ((operations & Ops::kDeleteValues) || !(waiting & (Ops::kDeleteValues | Ops::kReleaseContainers)))
      waiting &= ~std::uint32_t{Ops::kIsLate};
  }
  auto const hasOtherResults = [](std::uint32_t edit) {
    return (edit & (Ops::kEvaluateDependents | Ops::kKeepsResults)) == Ops::kEvaluateDependents;
  };
  bool const areOthers = hasOtherResults(operations) || hasOtherResults(waiting);
  operations |= waiting;
  if (areOthers && GetFieldType() != kDataField) operations &= ~std::uint32_t{Ops::kKeepsResults};
  DBError const error = operations & Ops::kUpdateDependencies ? ForgetTriggers(*this) : DBError();
  if (error != 0) return error;
  if (operations &
      (Ops::kDeleteValues | Ops::kDeleteRepetitions | Ops::kReleaseContainers | Ops::kEvaluateDependents))
    IncrementDataModCount();
  catalog.PutDeferredOps(*this, catalog.IsForeignTable() ? operations & Ops::kForForeignTables : operations);
  return 0;
}

// Whether a field enters by a formula from now on, or by another one.
static bool HasOtherEntry(DBField const& former, DBField const& now) {
  constexpr std::uint32_t kEntry = DBField::kEnterCalculation | DBField::kReplaceExisting;
  if (now.GetFieldType() != DBField::kDataField || !now.HasOptions(DBField::kEnterCalculation)) return false;
  if ((former.GetOptions() ^ now.GetOptions()) & kEntry) return true;
  DBCalcFormula const* const left = former.GetCalculationCode(DBField::kEntryFormula);
  DBCalcFormula const* const right = now.GetCalculationCode(DBField::kEntryFormula);
  return left && right ? !DBFormulaContext::Get().IsSame(*left, *right) : left != right;
}

std::uint32_t DBField::CollectDeferredOps(DBField const& old, bool existed) const {
  using Ops = DBFieldCatalog;
  FieldDefinition const before = existed ? old.GetFieldDefinition() : FieldDefinition();
  FieldDefinition const& now = GetFieldDefinition();
  std::uint32_t const changed = before.options ^ now.options;
  bool const wasStored = !(before.options & kUnstored);
  bool const isIndexed = now.options & kIndexMask;
  std::uint32_t ops = 0;
  bool keepsResults = false;

  if (existed) {
    if (changed & (kGlobal | kUnstored)) {
      ops = Ops::kEvaluateDependents;
      // Records have nothing of a calculation that was not stored, which the work in them has to know.
      if (wasStored || now.fieldType == kDataField) ops |= Ops::kDeleteValues;
    }
    if (before.dataType != now.dataType) {
      ops |= Ops::kEvaluateDependents;
      if (isIndexed) ops |= Ops::kBuildIndex;
      if (before.dataType == kDataContainer) ops |= Ops::kReleaseContainers;
      if (now.dataType == kDataContainer && wasStored) ops |= Ops::kTakeMarksOff;
      if (before.dataType != kDataDate && before.dataType != kDataTimeStamp && now.fieldType == kDataField) {
        if (now.dataType == kDataDate) ops |= Ops::kConvertToDate;
        if (now.dataType == kDataTimeStamp) ops |= Ops::kConvertToTimeStamp;
      }
    }
    if (GetName() != old.GetName()) ops |= Ops::kNameChanged;
  }
  if (before.fieldType != now.fieldType || before.dataType != now.dataType) ops |= Ops::kUpdateDependencies;
  if ((changed & kIndexMask) && !isIndexed) {
    ops |= Ops::kDeleteIndex;
  } else if ((changed & kIndexMask) ||
             (isIndexed && existed && GetIndexLanguage() != old.GetIndexLanguage())) {
    ops |= Ops::kBuildIndex;
  }
  if ((changed & 0x7061F) || ((before.validation ^ now.validation) & 0x43B) ||
      before.entryVariable != now.entryVariable ||
      ((before.options | now.options) & (kLookup | kEnterCalculation)) ||
      ((before.validation | now.validation) & kValidCalculation)) {
    ops |= Ops::kUpdateDependencies;
  }
  if (now.fieldType == kCalculation || now.fieldType == kSummary) {
    if (!existed || !HasSameFormula(old, *this) || (changed & kAlwaysEvaluate)) {
      ops |= Ops::kEvaluateDependents | Ops::kUpdateDependencies;
    } else {
      keepsResults = before.fieldType == now.fieldType && !(changed & kGlobal);
    }
  }
  std::uint16_t const formerRepetitions = existed ? old.GetMaxRepetitions() : 1;
  if (std::uint16_t const repetitions = GetMaxRepetitions(); repetitions != formerRepetitions) {
    ops |= Ops::kUpdateDependencies;  // what follows one value follows each of several
    if (wasStored) ops |= Ops::kEvaluateDependents;
    if (repetitions < formerRepetitions) {
      ops |= Ops::kFewerRepetitions;
      if (!(ops & (Ops::kDeleteValues | Ops::kReleaseContainers)) && wasStored)
        ops |= Ops::kDeleteRepetitions;
    }
  }
  if (ops & (Ops::kDeleteValues | Ops::kDeleteRepetitions | Ops::kReleaseContainers)) {
    if (before.options & kGlobal) ops |= Ops::kDeleteGlobalValues;
    if (before.dataType == kDataContainer) ops |= Ops::kReleaseContainers;
  }
  if ((keepsResults && (ops & Ops::kEvaluateDependents)) || (existed && HasOtherEntry(old, *this)))
    ops |= Ops::kKeepsResults;
  constexpr std::uint32_t kValuesChange =
      Ops::kDeleteValues | Ops::kDeleteRepetitions | Ops::kReleaseContainers | Ops::kEvaluateDependents;
  return (ops & kValuesChange) && isIndexed ? ops | Ops::kBuildIndex : ops;
}

DBError DBField::EvaluateAgain() {
  if (DBError const error = Open(true); error != 0) return error;
  IncrementDataModCount();
  if (DBError const error = Commit(); error != 0) return error;
  DBFieldCatalog& catalog = GetFieldCatalog();
  std::uint32_t operations = catalog.GetDeferredOps(*this) | DBFieldCatalog::kEvaluateDependents;
  if (HasAnyOfOptions(kIndexMask)) operations |= DBFieldCatalog::kBuildIndex;
  catalog.PutDeferredOps(*this, operations);
  return 0;
}

HBSerialKey<9> DBField::GetDataModCount() const {
  HBSerialKey<9> count;
  GetMemberData(KDataModCount, count, 10);
  return count;
}

void DBField::IncrementDataModCount() {
  HBSerialKey<9> count = GetDataModCount();
  count = count.IsEmpty() ? 1 : count.GetValue() + 1;
  SetMemberData(KDataModCount, count);
}

// --- Deleting ----------------------------------------------------------------------------------------------

DBError DBField::DoDeleteProcessing(InteractiveErrorHandler*) {
  DBFieldCatalog& catalog = GetFieldCatalog();
  DBFileUser& fileUser = GetFileUser();
  if (unistring set; fileUser.FindPrivilegesWithField(GetTableAliasList(), GetKey(), set))
    return ErrorString(kErrorUsedByPrivileges, set);
  if (DBFieldSpec dependent; DBDepend::HasDependency(*this, dependent))
    return DBFieldError(kErrorInUse, fileUser, dependent);
  if (DBError const error = ForgetTriggers(*this); error != 0) return error;
  // The records have what the file says, which this edit may have changed before.
  DBField const stored(fileUser, catalog.GetTableKey(), GetKey());
  if (!stored.Exists()) {
    catalog.PutDeferredOps(*this, DBFieldCatalog::kFieldDeleted | DBFieldCatalog::kUpdateDependencies);
    return 0;
  }
  std::uint32_t operations = DBFieldCatalog::kFieldDeleted | DBFieldCatalog::kEvaluateDependents |
                             DBFieldCatalog::kDeleteIndex | DBFieldCatalog::kUpdateDependencies;
  if (stored.GetDataType() == kDataContainer) operations |= DBFieldCatalog::kReleaseContainers;
  if (!stored.HasOptions(kUnstored)) {
    operations |= DBFieldCatalog::kDeleteValues;
    if (stored.HasOptions(kGlobal)) operations |= DBFieldCatalog::kDeleteGlobalValues;
  }
  catalog.PutDeferredOps(*this, operations);
  return 0;
}

// --- Indexes -----------------------------------------------------------------------------------------------

DBError DBField::CanBuildIndexIfMissing(std::uint32_t indexOptions) const {
  if (GetFieldCatalog().IsForeignTable()) return kErrorCannotIndex;
  if (HasOptions(indexOptions)) return 0;
  DBFileUser& fileUser = GetFileUser();
  if (!fileUser.HasFile()) return fileUser.WhyClosed();
  if (!Exists()) return kErrorNoField;
  if (!IsIndexable() || (GetDataType() != kDataText && (indexOptions & 0x38000000)) ||
      ((indexOptions & 0x18000000) && GetIndexLanguage() != Locale::kJapanese)) {
    return kErrorCannotIndex;
  }
  if (Error error; fileUser.GetMainFile()->IsReadOnly(error)) return error;
  return IsOpen() ? kErrorSchemaInUse : kErrorNoIndex;
}

DBError DBField::BuildIndexIfMissing(std::uint32_t indexOptions) {
  DBError const error = CanBuildIndexIfMissing(indexOptions);
  bool const isMissing = error == kErrorNoIndex || (error == 0 && DBIndexContext::Get().IsOutdated(*this));
  return isMissing ? DBIndexContext::Get().Build(*this, indexOptions) : error;
}

// --- Which field tells the records apart -------------------------------------------------------------------

bool DBField::HasUniqueIdFormula(CalculationSelector selector) const {
  HBSerialKey<5> context;
  Text formula;
  return GetCalculationText(selector, context, formula) == 0 &&
         formula.FindLiteral(u"UUID") != Text::kPastEnd;
}

std::uint16_t DBField::GetPrimaryKeyConfidence() const {
  bool const isUnique = HasValidationOptions(kUnique);
  bool const isStored = !HasAnyOfOptions(kGlobal | kUnstored);
  bool const isLocked = isUnique && isStored && HasOptions(kFixedEntry);
  if (HasTag(unistring(DBObjectTags::kPrimaryTag))) return 100;
  if (HasTag(unistring(DBObjectTags::kPossibleSecondaryTag))) return 90;
  if (GetFieldType() == kCalculation) return isStored && HasUniqueIdFormula(kFieldFormula) ? 25 : 0;
  if (GetFieldType() != kDataField) return 0;
  if (HasOptions(kEnterCalculation)) return !HasUniqueIdFormula(kEntryFormula) ? 0 : isLocked ? 75 : 50;
  if (HasAnyOfOptions(kEnterSerial | kEnterSerialOnCommit)) return isLocked ? 65 : 40;
  return isUnique ? 10 : 0;
}

// --- Definitions by SQL ------------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t kFunctionNames = 130;
constexpr std::uint32_t kMoreConstants = 141;
constexpr std::uint32_t kExactEntry = DBField::kEnterCalculation | DBField::kReplaceExisting;

unistring FunctionName(int opcode) { return DBResource::GetResourceString(kFunctionNames, opcode, 1); }
unistring SelfName() { return DBResource::GetResourceString(kMoreConstants, 0, 1); }

// What is entered is cut off after so many decimals,
unistring MakeRounding(unistring const& entered, int scale) {
  return FunctionName(53) + u"(" + entered + u";" + ToDigits(scale) + u")";
}
// and nothing becomes a constant, which follows, if there is one.
unistring BeginChoice(unistring const& entered) {
  return FunctionName(75) + u"(" + FunctionName(78) + u"(" + entered + u");";
}

// By Self: a copy of the field would go on with the values of its original.
void SetRounding(DBField& field, int scale, unistring const& constant) {
  unistring const self = SelfName();
  unistring formula = MakeRounding(self, scale);
  if (!constant.empty()) formula = BeginChoice(self) + constant + u";" + formula + u")";
  static_cast<void>(
      field.SetCalculation(DBField::kEntryFormula, KUnknown, Text(formula), DBCalcFormula::kAllowSelf));
}

}  // namespace

void DBField::SetSqlDataType(DBDataType type, int precision, int scale) {
  SetFieldType(kDataField);
  SetDataType(type == kDataBoolean ? kDataNumber : type);
  std::uint32_t validation = GetValidationOptions();
  switch (GetDataType()) {
    case kDataText:
      if (precision < 1) break;
      SetIndexLanguage(Locale::kExact);
      validation |= kMaxLength | kStrictType;
      SetValidMaxDataLength(static_cast<std::uint32_t>(precision));
      break;
    case kDataNumber:
      validation |= kMustBeNumber | kStrictType;
      if (scale >= 0 && !FunctionName(53).empty()) {
        SetOptions(GetOptions() | kExactEntry);
        SetRounding(*this, scale, {});
      }
      break;
    case kDataDate:
    case kDataTimeStamp:
      validation |= kMustBeDate | kStrictType;
      break;
    case kDataTime:
      validation |= kMustBeTime | kStrictType;
      break;
    default:
      break;
  }
  SetValidationOptions(validation);
}

int DBField::GetSqlScale() const {
  if (GetDataType() != kDataNumber || !HasOptions(kExactEntry) ||
      !HasValidationOptions(kMustBeNumber | kStrictType))
    return -1;
  HBSerialKey<5> context;
  Text formula;
  if (GetCalculationText(kEntryFormula, context, formula) != 0) return -1;
  unistring const text = formula.AsUnistring();
  int const scale = FixPt(text.substr(text.rfind(u';') + 1), GetFileUser().GetLocale()).AsLong();
  // Other formulas of such fields may have a number there, too. Those of older files name the field.
  unistring const name =
      DBFieldSpec(context, GetKey())
          .GetName(GetTableAliasCatalog(), *this, DBFieldSpec::kWithoutTable | DBFieldSpec::kAsInFormulas);
  for (unistring const& entered : {SelfName(), name}) {
    unistring const rounding = MakeRounding(entered, scale);
    if (text == rounding ||
        (text.starts_with(BeginChoice(entered)) && text.ends_with(u";" + rounding + u")")))
      return scale;
  }
  return -1;
}

void DBField::SetSqlEntryVariable(EntryVariable variable) {
  SetEntryVariable(variable);
  SetOptions((GetOptions() & ~std::uint32_t{kEnterConstant | kEnterCalculation | kAlwaysEvaluate}) |
             kEnterVariable);
}

void DBField::SetSqlEntryConstant(unistring const& text) {
  if (int const scale = GetSqlScale(); scale >= 0) {
    SetRounding(*this, scale, text);
    std::uint32_t const others = GetOptions() & ~std::uint32_t{kAlwaysEvaluate};
    SetOptions(text.empty() ? others : others | kAlwaysEvaluate);
    return;
  }
  if (text.empty()) {
    SetOptions(GetOptions() & ~std::uint32_t{0x2D});
  } else {
    SetEntryConstant(text);
    SetOptions((GetOptions() & ~std::uint32_t{0x29}) | kEnterConstant);
  }
}

}  // namespace Velmar
