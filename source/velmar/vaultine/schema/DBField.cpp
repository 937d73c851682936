#include "DBField.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBLogger.h"
#include "DBResource.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/RCSerialize.h"

namespace Velmar {

// Below the node of a field, besides the names of DBKeys.h that the setters use:
//   02  its definition, 26 bytes, numbers big-endian:
//       field type · data type · 00 · entry variable · index language 4 · options 4 · validation 4 · serial
//       increment 4 · longest text 4 · repetitions 2
//   07  what its validation and its input refer to: key of the value list · key of the phonetic source · kind 1
//   08  lookup: type 1 · flags 1 · source · key of the context
//   09  summary: type 1 · flags 1 · field · auxiliary field
// Keys take 6 bytes there, the byte of their length first, and a field is its table's key, its own key and
// the repetition in 2 bytes.

namespace {

constexpr std::uint32_t kDefinitionSize = 26;
constexpr std::uint32_t kKeySize = 6;

class RecordWriter : public BufferSwapOStream {
public:
  void PutKeyField(HBAbstractKey const& key) {
    PutKey(key.GetKeyString());
    for (std::uint32_t i = key.Length() + 1; i < kKeySize; ++i) Put(std::uint8_t{0});
  }
  void PutSpec(DBFieldSpec const& field) {
    PutKeyField(field.GetTableKey());
    PutKeyField(field.GetFieldKey());
    Put(field.GetRepetition());
  }
};

// Missing bytes read as 0, keys that are none as unknown.
class RecordReader {
public:
  RecordReader(HBPosition& position, HBAbstractKey const& key) {
    std::uint32_t size = 0;
    mFound = position.Get(key, mBytes, size, sizeof mBytes) != HBPosition::kNoNode;
  }
  bool IsFound() const noexcept { return mFound; }
  std::uint8_t GetByte() noexcept { return mBytes[mAt++]; }
  HBSerialKey<5> GetKeyField() noexcept {
    unsigned char const* const raw = mBytes + mAt;
    mAt += kKeySize;
    return raw[0] < kKeySize && HBAbstractKey::IsValid(raw) ? HBSerialKey<5>(HBKey<5>(raw))
                                                            : HBSerialKey<5>(KUnknown);
  }
  DBFieldSpec GetSpec() noexcept {
    HBSerialKey<5> const table = GetKeyField();
    HBSerialKey<5> const field = GetKeyField();
    auto const repetition = static_cast<std::int16_t>(mBytes[mAt] << 8 | mBytes[mAt + 1]);
    mAt += 2;
    return {table, field, repetition};
  }

private:
  unsigned char mBytes[32] = {};
  std::size_t mAt = 0;
  bool mFound = false;
};

}  // namespace

bool DBField::FieldDefinition::Read(HBPosition& position) {
  unsigned char bytes[kDefinitionSize + 1] = {};
  std::uint32_t size = 0;
  position.Get(KType, bytes, size, sizeof bytes);
  BufferSwapIStream stream(bytes, kDefinitionSize);
  stream.Get(fieldType)
      .Get(dataType)
      .Get(access)
      .Get(entryVariable)
      .Get(indexLanguage)
      .Get(options)
      .Get(validation);
  stream.Get(serialIncrement).Get(maxDataLength).Get(maxRepetitions);
  return size == kDefinitionSize;
}

void DBField::FieldDefinition::Write(HBPosition& position) const {
  BufferSwapOStream stream;
  stream.Put(fieldType)
      .Put(dataType)
      .Put(access)
      .Put(entryVariable)
      .Put(indexLanguage)
      .Put(options)
      .Put(validation);
  stream.Put(serialIncrement).Put(maxDataLength).Put(maxRepetitions);
  position.Put(KType, stream.GetBytes().data(), kDefinitionSize);
}

// --- The object --------------------------------------------------------------------------------------------

DBField::DBField(DBFieldCatalog& catalog, HBAbstractKey const& key) : DBSchemaMember(catalog, key) {}
DBField::DBField(DBFileUser const& fileUser, HBAbstractKey const& table, HBAbstractKey const& key)
    : DBField(fileUser.GetTableProxy(table).GetFieldCatalog(), key) {}
DBField::~DBField() = default;

void DBField::ClearCachedData() {
  mIsLoaded = false;
  // They stay until others are read: somebody may be evaluating one, and fields that they hold can't go while
  // their catalog has all of them forget.
  for (Formula& formula : mFormulas) formula.isLoaded = false;
  DBSchemaMember::ClearCachedData();
}

VELMAR_EXPORT bool operator==(DBField const& a, DBField const& b) noexcept {
  return a.GetKey() == b.GetKey() && a.GetFieldCatalog().GetKey() == b.GetFieldCatalog().GetKey() &&
         &a.GetFileUser() == &b.GetFileUser();
}

DBFieldCatalog& DBField::GetFieldCatalog() const noexcept {
  return static_cast<DBFieldCatalog&>(GetParentCatalog());
}
// Applications keep fields, and ask records for their values after the file was closed and opened again: that is a field of no table.
HBSerialKey<5> DBField::GetBaseTableKey() const {
  return HasCatalog() ? GetFieldCatalog().GetTableKey() : HBSerialKey<5>(KUnknown);
}

// --- Its definition ----------------------------------------------------------------------------------------

DBField::FieldDefinition const& DBField::GetFieldDefinition() const {
  if (mIsLoaded || !HasCatalog()) return mDefinition;
  mIsLoaded = true;
  DBFieldCatalog& catalog = GetFieldCatalog();
  // Nobody reads under the mutex: whoever has the file may be about to take that.
  std::uint32_t const asked = catalog.mProperties.load(std::memory_order_acquire) >> 16;
  if (!IsOpen()) {
    std::lock_guard const lock(catalog.mDefinitionsMutex);
    auto const known = catalog.mDefinitions.find(GetKey());
    if (known != catalog.mDefinitions.end()) return mDefinition = known->second;
  }
  HBPosition position;
  if (GetDataPos(position) && mDefinition.Read(position)) {
    mDefinition.access = kNoFile;
    mDefinition.options &= ~std::uint32_t{kNoDependents};
  } else {
    mDefinition = FieldDefinition();
    // Without its host nobody knows what it is, and whoever asks again once he is back has to hear it.
    if (!IsOpen() && !GetFileUser().HasFile()) {
      mIsLoaded = false;
      return mDefinition;
    }
  }
  if (!catalog.IsOpen()) {
    if (!GetFileUser().HasGlobalAccess()) FindAccess(mDefinition);
    std::lock_guard const lock(catalog.mDefinitionsMutex);
    if (catalog.mProperties.load(std::memory_order_relaxed) >> 16 == asked)
      catalog.mDefinitions.emplace(GetKey(), mDefinition);
  }
  return mDefinition;
}

void DBField::PutFieldDefinition(bool force) {
  if (!IsOpen() && !force) return;
  DBFieldCatalog& catalog = GetFieldCatalog();
  if (!IsOpen()) catalog.TakeIntoEdit(GetKey());
  HBPosition position;
  if (!GetDataPos(position)) return;
  mDefinition.Write(position);
  if (IsOpen() || catalog.IsOpen()) {
    (IsOpen() ? static_cast<DBCatalogCommon&>(*this) : catalog).SetDirty(true);
    catalog.ClearCachedData(GetKey(), this);
  } else {
    HBKey<255> path;
    GetKeyPath(path);
    GetFileUser().NotifyCatalogChange(path, false);
  }
}

void DBField::OverrideOptions(std::uint32_t options, bool force) {
  constexpr std::uint32_t kNotStored = kGlobal | kUnstored;
  std::uint32_t const old = GetOptions();
  if (!force && !GetFieldCatalog().IsOpen()) {
    mDefinition.options = options;
    return;
  }
  // Whoever looks for records gets the indexes that he needs, and changes nothing else.
  if (!IsOpen() && ((old ^ options) & ~std::uint32_t{kIndexMask | kNoDependents}) != 0 &&
      !GetFileUser().HasGlobalAccess())
    return;
  if (!(old & kNotStored) && (options & kNotStored)) {
    DBFieldCatalog& catalog = GetFieldCatalog();
    catalog.PutDeferredOps(*this,
                           (catalog.GetDeferredOps(*this) & ~std::uint32_t{DBFieldCatalog::kBuildIndex}) |
                               DBFieldCatalog::kDeleteValues | DBFieldCatalog::kDeleteIndex);
    options &= ~std::uint32_t{kIndexMask};
  }
  mDefinition.options = options;
  PutFieldDefinition(true);
}

// Whoever has a file's structure may have set any number. Where repetitions are counted there is no room for more.
std::uint16_t DBField::GetMaxRepetitions() const {
  FieldDefinition const& definition = GetFieldDefinition();
  if (definition.fieldType != kSummary || IsTemporary())
    return std::min(definition.maxRepetitions, kMaxRepetitions);
  SummaryDef summary;
  bool const followsField = GetSummaryDef(summary) && summary.HasFlags(SummaryDef::kEachRepetition) &&
                            summary.field.GetTableKey() == KUnknown;
  if (!followsField) return 1;
  DBField const field(GetFieldCatalog(), summary.field.GetFieldKey());
  return std::min(field.GetFieldDefinition().maxRepetitions, kMaxRepetitions);
}

Locale::Type DBField::GetIndexLanguage() const {
  std::uint32_t const language = GetFieldDefinition().indexLanguage;
  return language ? static_cast<Locale::Type>(language) : GetFileUser().GetLocale().GetType();
}

DBField::IndexChoice DBField::GetIndexingChoice() const {
  constexpr std::uint32_t kWords = 0x20000000;
  std::uint32_t const options = GetOptions();
  if (!(options & kIndexMask)) return kNoIndex;
  if (GetDataType() != kDataText && (options & kIndexed)) return kFullIndex;
  if (HasOptions(kIndexed | kWords) && GetIndexLanguage() != Locale::kJapanese) return kFullIndex;
  return HasOptions(kIndexMask) ? kFullIndex : kMinimalIndex;
}

void DBField::SetIndexingChoice(IndexChoice choice) {
  std::uint32_t const bits = choice == kFullIndex      ? std::uint32_t{kIndexMask}
                             : choice == kMinimalIndex ? std::uint32_t{kIndexed}
                                                       : 0;
  SetOptions((GetOptions() & ~std::uint32_t{kIndexMask}) | bits);
}

bool DBField::IsValid(EntryVariable variable) const {
  if (GetFieldType() != kDataField) return false;
  switch (GetDataType()) {
    case kDataText:
    case kDataNumber:
      return variable <= kModifierAccount;
    case kDataDate:
      return variable == kCreationDate || variable == kModificationDate;
    case kDataTime:
      return variable == kCreationTime || variable == kModificationTime;
    case kDataTimeStamp:
      return variable == kCreationTimeStamp || variable == kModificationTimeStamp;
    default:
      return false;
  }
}

bool DBField::IsIndexable() const {
  return GetDataType() != kDataContainer && GetFieldType() != kSummary &&
         !HasAnyOfOptions(kNotIndexable | kGlobal | kUnstored);
}

bool DBField::IsShadow() const { return GetFieldCatalog().IsForeignTable() && !HasOptions(kEngineField); }
std::vector<HBSerialKey<5>> DBField::GetTableAliasList() const {
  return GetTableAliasCatalog().GetAllLocalTableAliases(GetBaseTableKey());
}

// --- Texts, serial numbers ---------------------------------------------------------------------------------

void DBField::SetValidRangeValues(unistring const& min, unistring const& max) {
  if (min.empty() || max.empty()) {
    SetValidationOptions(GetValidationOptions() & ~std::uint32_t{kInRange});
    SetMemberData(KMinValue, unistring());
    SetMemberData(KMaxValue, unistring());
    return;
  }
  DBData a;
  DBData b;
  Locale const locale = GetFileUser().GetLocale();
  a.SetAsText(min, locale, GetDataType());
  b.SetAsText(max, locale, GetDataType());
  bool const swapped = DBData::Compare(a, b, GetDataType()) > 0;
  SetMemberData(KMinValue, swapped ? max : min);
  SetMemberData(KMaxValue, swapped ? min : max);
}

void DBField::TranslateTexts(HBPosition& field, DBDataType type, Locale const& from, Locale const& to) {
  for (HBKey<2> const& name : {KAutoValue, KSerialValue, KLookupValue, KMinValue, KMaxValue}) {
    unistring typed;
    if (field.Get(name, typed) == HBPosition::kNoNode) continue;
    Text text(typed);
    DBData::TranslateToLocale(text, from, to, type);
    if (text.View() != typed) field.Put(name, text.AsUnistring());
  }
}

std::uint32_t DBField::GetESSOptions() const {
  std::uint32_t options = 0;
  GetMemberDataSwapped(KODBCFlags, options);
  return options;
}

unistring DBField::GetNextSerialValue() const {
  unistring value;
  if (GetFieldCatalog().IsOpen()) {
    value = GetMemberData(KSerialValue);
    if (value.empty()) value = u"1";
  } else {
    RCSerialize::NextSerialValue(GetFileUser(), GetBaseTableKey(), GetKey(), value, 0, RCSerialize::kRead);
  }
  return value;
}

DBError DBField::GenerateSerialValue(unistring& value) const {
  return RCSerialize::NextSerialValue(GetFileUser(), GetBaseTableKey(), GetKey(), value, GetSerialIncrement(),
                                      RCSerialize::kAdvance);
}

DBError DBField::SetNextSerialValue(unistring const& value) {
  if (IsOpen()) {
    SetMemberData(KSerialValue, value);
    return 0;
  }
  DBFileUser& fileUser = GetFileUser();
  if (!fileUser.GetMainFile()) return kErrorNotChangeable;
  if (Error error; fileUser.GetMainFile()->IsReadOnly(error)) return error;
  if (!Exists()) return GetAccessError(kErrorNoField);
  if (!HasAnyOfOptions(kEnterSerial | kEnterSerialOnCommit)) return kErrorNotPossible;
  if (GetAccessLevel() != kReadWrite) return kErrorNoWriteAccess;
  if (!fileUser.MayEnterRecords(GetBaseTableKey())) return kErrorAccessDenied;
  unistring next = value;
  return RCSerialize::NextSerialValue(fileUser, GetBaseTableKey(), GetKey(), next, 0, RCSerialize::kStore);
}

// --- Records with keys -------------------------------------------------------------------------------------

struct DBField::EntryRecord {
  HBSerialKey<5> valueList = KUnknown;
  HBSerialKey<5> phoneticSource = KUnknown;
  std::uint8_t phoneticKind = 0;
};

DBField::EntryRecord DBField::GetEntryRecord(bool& found) const {
  EntryRecord record;
  HBPosition position;
  found = false;
  if (!GetDataPos(position)) return record;
  RecordReader reader(position, KEntry);
  found = reader.IsFound();
  if (found) record = {reader.GetKeyField(), reader.GetKeyField(), reader.GetByte()};
  return record;
}

void DBField::PutEntryRecord(EntryRecord const& record) {
  RecordWriter writer;
  writer.PutKeyField(record.valueList);
  writer.PutKeyField(record.phoneticSource);
  writer.Put(record.phoneticKind);
  SetMemberData(KEntry, writer.GetBytes().data(), static_cast<std::uint32_t>(writer.GetBytes().size()));
}

bool DBField::GetValidValueListKey(HBSerialKey<5>& key) const {
  bool found;
  key = GetEntryRecord(found).valueList;
  return found && !(key == KUnknown);
}

void DBField::SetValidValueListKey(HBSerialKey<5> const& key) {
  bool found;
  EntryRecord record = GetEntryRecord(found);
  record.valueList = key;
  PutEntryRecord(record);
}

bool DBField::GetYomiganaInput(std::uint8_t& kind, HBSerialKey<5>& source) const {
  bool found;
  EntryRecord const record = GetEntryRecord(found);
  kind = record.phoneticKind;
  source = record.phoneticSource;
  return found;
}

void DBField::SetYomiganaInput(std::uint8_t kind, HBSerialKey<5> const& source) {
  bool found;
  EntryRecord record = GetEntryRecord(found);
  record.phoneticKind = kind;
  record.phoneticSource = source;
  PutEntryRecord(record);
}

bool DBField::GetLookupDef(LookupDef& lookup) const {
  lookup = LookupDef();
  HBPosition position;
  if (!GetDataPos(position)) return false;
  RecordReader reader(position, KLookup);
  if (reader.IsFound()) lookup = {reader.GetByte(), reader.GetByte(), reader.GetSpec(), reader.GetKeyField()};
  return reader.IsFound();
}

void DBField::SetLookupDef(LookupDef const& lookup) {
  RecordWriter writer;
  writer.Put(lookup.type).Put(lookup.flags);
  writer.PutSpec(lookup.source);
  writer.PutKeyField(lookup.context);
  SetMemberData(KLookup, writer.GetBytes().data(), static_cast<std::uint32_t>(writer.GetBytes().size()));
}

// Records with keys are read with all that is none as unknown. Written again, that is what they say.
bool DBField::RecoverReferences(RecoverInfo& info) {
  auto const read = [&](HBAbstractKey const& key) {
    char bytes[64];
    std::uint32_t length = 0;
    GetMemberData(key, bytes, length, sizeof bytes);
    return std::string(bytes, length);
  };
  bool repaired = false;
  auto const rewrite = [&](HBAbstractKey const& key, auto&& write) {
    std::string const before = read(key);
    write();
    if (read(key) == before) return;
    info.Log(122, 8490);
    repaired = true;
  };
  if (LookupDef lookup; GetLookupDef(lookup)) {
    if (!(lookup.context == KUnknown) && !IsAliasTableKey(lookup.context)) {
      lookup.context = KUnknown;
      SetLookupDef(lookup);
      info.Log(125, 8493);
      repaired = true;
    }
    if (lookup.source.GetFieldKey() == KUnknown) lookup.source = DBFieldSpec();
    rewrite(KLookup, [&] { SetLookupDef(lookup); });
  }
  bool hasEntry = false;
  EntryRecord const entry = GetEntryRecord(hasEntry);
  if (hasEntry) rewrite(KEntry, [&] { PutEntryRecord(entry); });
  return repaired;
}

bool DBField::GetSummaryDef(SummaryDef& summary) const {
  summary = SummaryDef();
  HBPosition position;
  if (GetFieldType() != kSummary || !GetDataPos(position)) return false;
  RecordReader reader(position, KSummary);
  if (reader.IsFound()) summary = {reader.GetByte(), reader.GetByte(), reader.GetSpec(), reader.GetSpec()};
  return reader.IsFound();
}

void DBField::SetSummaryDef(SummaryDef const& summary) {
  if (!IsOpen()) return;
  RecordWriter writer;
  writer.Put(summary.type).Put(summary.flags);
  writer.PutSpec(summary.field);
  writer.PutSpec(summary.auxiliary);
  SetMemberData(KSummary, writer.GetBytes().data(), static_cast<std::uint32_t>(writer.GetBytes().size()));
  DBDataType base = IsTemporary() ? GetDataType() : kDataNone;
  if (base == kDataNone && summary.field.GetTableKey() == KUnknown)
    base = DBField(GetFieldCatalog(), summary.field.GetFieldKey()).GetDataType();
  SetDataType(summary.GetResultType(base));
}

// --- Summaries ---------------------------------------------------------------------------------------------

DBDataType DBField::SummaryDef::GetResultType(DBDataType base) const noexcept {
  if (type == kCount || type == kDeviation || type == kFraction) return kDataNumber;
  if (type == kList) return kDataText;
  return type == kTotal && (base == kDataDate || base == kDataTimeStamp) ? kDataNumber : base;
}

namespace {

constexpr struct {
  std::uint8_t type;
  std::uint8_t flags;
} kSubTotals[] = {{1, 0}, {1, 4}, {2, 0}, {3, 0}, {3, 4}, {4, 0}, {5, 0}, {6, 0}, {6, 1}, {7, 0}};

}  // namespace

int DBField::SummaryDef::GetSubTotalFunction(std::uint8_t type, std::uint8_t flags) noexcept {
  for (int i = 0; i < static_cast<int>(std::size(kSubTotals)); ++i) {
    if (kSubTotals[i].type == type && kSubTotals[i].flags == (flags & ~kEachRepetition)) return i;
  }
  return -1;
}

bool DBField::SummaryDef::SetSubTotalFunction(unsigned function, std::uint8_t& type,
                                              std::uint8_t& flags) noexcept {
  bool const exists = function < std::size(kSubTotals);
  type = exists ? kSubTotals[function].type : 0;
  flags = exists ? kSubTotals[function].flags : 0;
  return exists;
}

unistring DBField::SummaryDef::GetSubTotalFunctionName(unsigned function) {
  return function < std::size(kSubTotals) ? GetMessageText(825 + function) : unistring();
}

// --- Formulas ----------------------------------------------------------------------------------------------

HBKey<2> DBField::GetCalculationKey(CalculationSelector selector) noexcept {
  switch (selector) {
    case kFieldFormula:
    case kEntryFormula:
      return KFormula;
    case kValidationFormula:
      return KValidateFormula;
    case kStoragePathFormula:
      return KStorageFormula;
    default:
      return KUnknown;
  }
}

DBError DBField::SetCalculation(CalculationSelector selector, HBSerialKey<5> const& context,
                                Text const& formula, unsigned flags, Locale const* locale) {
  HBPosition position;
  if (!BeginWrite(position)) return kErrorNotOpenForChange;
  for (Formula& cached : mFormulas) {
    cached.isLoaded = false;
    cached.code = {};
  }
  if (selector == kStoragePathFormula && formula.IsEmpty()) {
    position.Put(KStorageFormula, nullptr, 0);
    return 0;
  }
  DBTableAliasCatalog& aliases = GetTableAliasCatalog();
  HBSerialKey<5> const place =
      context == KUnknown ? aliases.GetFirstTableAliasKey(GetBaseTableKey()) : context;
  return DBFormulaContext::Get().Store(position, GetCalculationKey(selector), formula, place, aliases,
                                       locale ? *locale : GetFileUser().GetLocale(), flags);
}

DBError DBField::GetCalculationText(CalculationSelector selector, HBSerialKey<5>& context, Text& formula,
                                    Locale const* locale) const {
  context = KUnknown;
  formula.Reset();
  HBPosition position;
  if (!GetDataPos(position)) return 0;
  DBTableAliasCatalog& aliases = GetTableAliasCatalog();
  HBKey<2> const key = GetCalculationKey(selector);
  DBError error = DBFormulaContext::Get().GetText(position, key, formula, context, aliases,
                                                  locale ? *locale : GetFileUser().GetLocale());
  if (error == kErrorMissing && (selector != kStoragePathFormula || position.NodeExists(key))) error = 0;
  HBSerialKey<5> const table = GetBaseTableKey();
  if (context == KUnknown) {
    context = aliases.GetFirstTableAliasKey(table);
  } else if (!(aliases.GetBaseTableKey(context) == table)) {
    context = KUnknown;
  }
  return error;
}

DBCalcFormula* DBField::GetCalculationCode(CalculationSelector selector) const {
  Formula& cached = mFormulas[selector == kValidationFormula ? 1 : selector == kStoragePathFormula ? 2 : 0];
  if (!cached.isLoaded) {
    ReadInOnePiece([&] {
      HBPosition position;
      cached.code = GetDataPos(position)
                        ? DBFormulaContext::Get().Load(GetFileUser(), position, GetCalculationKey(selector))
                        : nullptr;
    });
    cached.isLoaded = true;  // not before: memory may run short
  }
  return cached.code.get();
}

void DBField::StripAllCalculationText() {
  HBPosition position;
  if (!BeginWrite(position)) return;
  for (HBKey<2> const& formula : {KFormula, KValidateFormula}) {
    HBKey<4> text(formula);
    text.Append(KFormula);
    position.Delete(text);
  }
}

bool DBField::HasSameFormula(DBField const& a, DBField const& b) {
  if (a.GetFieldType() != b.GetFieldType()) return false;
  if (a.GetFieldType() == kSummary) {
    SummaryDef left;
    SummaryDef right;
    return a.GetSummaryDef(left) && b.GetSummaryDef(right) && left == right;
  }
  if (a.GetFieldType() != kCalculation) return true;
  DBCalcFormula const* const left = a.GetCalculationCode(kFieldFormula);
  DBCalcFormula const* const right = b.GetCalculationCode(kFieldFormula);
  return left && right ? DBFormulaContext::Get().IsSame(*left, *right) : left == right;
}

// --- Access and containers ---------------------------------------------------------------------------------

DBField::AccessLevel DBField::GetAccessLevel() const {
  DBFileUser& fileUser = GetFileUser();
  if (!fileUser.HasFile()) return kNoFile;
  if (IsTempTableKey(GetBaseTableKey())) return kReadWrite;
  if (!fileUser.HasGlobalAccess()) {
    if (GetFieldDefinition().access == kNoFile || mDefinition.accessVersion != fileUser.GetAccessVersion()) {
      FindAccess(mDefinition);
      DBFieldCatalog& catalog = GetFieldCatalog();
      std::lock_guard const lock(catalog.mDefinitionsMutex);
      if (auto const known = catalog.mDefinitions.find(GetKey()); known != catalog.mDefinitions.end()) {
        known->second.access = mDefinition.access;
        known->second.accessVersion = mDefinition.accessVersion;
      }
    }
    if (mDefinition.access != kReadWrite) return static_cast<AccessLevel>(mDefinition.access);
  }
  return HasOptions(kUnmodifiable) ? kReadOnly : kReadWrite;
}

void DBField::FindAccess(FieldDefinition& definition) const {
  DBFileUser const& fileUser = GetFileUser();
  definition.accessVersion = fileUser.GetAccessVersion();
  definition.access = fileUser.GetFieldAccess(GetBaseTableKey(), GetKey());
}

DBError DBField::GetAccessError(DBError const& error) const {
  DBFileUser& fileUser = GetFileUser();
  if (!fileUser.HasFile()) return fileUser.WhyClosed();
  if (fileUser.GetTableProxy(GetBaseTableKey()).GetTableKey() == KUnknown) return kErrorNoTable;
  if (!Exists()) return kErrorNoField;
  return GetAccessLevel() == kNoAccess ? DBError(kErrorNoReadAccess) : error;
}

std::int8_t DBField::GetEncryptionType() const { return HasOptions(kOpenContainer) ? 0 : 1; }

unistring DBField::GetOpenStoragePath() const {
  if (GetDataType() != kDataContainer) return {};
  HBSerialKey<5> context;
  Text formula;
  if (GetCalculationText(kStoragePathFormula, context, formula) != kErrorMissing)
    return formula.AsUnistring();
  // Names may hold what would end the text and go on as formula.
  Text path(GetDefaultStoragePath());
  path.MakeLiteral(false);
  return unistring(u"\"" + path.AsUnistring() + u"\"");
}

unistring DBField::GetDefaultStoragePath() const {
  DBTableAliasCatalog& aliases = GetTableAliasCatalog();
  unistring const folder = aliases.GetMemberName(aliases.GetFirstTableAliasKey(GetBaseTableKey()));
  return CleanupFileName(folder) + u"/" + CleanupFileName(GetName()) + u"/";
}

}  // namespace Velmar
