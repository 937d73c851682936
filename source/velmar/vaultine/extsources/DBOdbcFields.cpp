#include "DBFieldCatalog.h"
#include "DBResource.h"
#include "support/Unicode.h"
#include "vaultine/extsources/DBOdbcSource.h"
#include "vaultine/frame/ResourceKeys.h"

// The fields that show the columns of an external table.

namespace Velmar {

namespace {

constexpr std::uint32_t kTypeIsFixed = 0x00C00000;  // by its column
constexpr std::uint32_t kLongTextField = 0x02000000;
constexpr std::uint32_t kCheckedBySource = 0x4;  // as validation option
constexpr std::uint32_t kHasNoRowKey = 0x1;      // of the table

// A name that a field may have.
unistring CleanName(unistring name) {
  constexpr std::size_t kLongest = 100;
  for (char16_t& c : name) {
    if (c < u' ') c = u' ';
  }
  Unicode::StripLeadingSpaces(name);
  Unicode::StripTrailingSpaces(name);
  Unicode::TruncateGraphemes(name, kLongest);
  return name.empty() ? GetMessageText(161) : name;
}

}  // namespace

DBError DBOdbcSource::CreateField(DBFieldCatalog& fields, unistring const& column, HBSerialKey<5>& key) {
  DBField field(fields, KUnknown);
  if (DBError const error = field.Create(); error != 0) return error;
  DBError error = field.SetName(column);
  if (error != 0 && error != kErrorNotFormulaName) error = field.SetName(CleanName(column));
  if (error != 0 && error != kErrorNotFormulaName) {
    field.Abort();
    return error;
  }
  field.SetESSName(column);
  field.SetFieldType(DBField::kDataField);
  field.SetDataType(kDataText);
  field.SetValidationOptions(DBField::kStrictType | kCheckedBySource);
  error = field.Commit();
  key = field.GetKey();
  return error;
}

// What a field is that shows the column. One of a type that is not supported shows none.
DBOdbcSource::Properties DBOdbcSource::GetProperties(DBExternalTable const& source, int index,
                                                     DBField const& field) {
  DBSQLColumn const column = source.GetColumn(index);
  bool const isSupported = column.naturalType != kDataContainer;
  bool const isTimeStamp = column.naturalType == kDataTimeStamp;
  DBField::FieldDefinition definition = field.GetFieldDefinition();
  definition.fieldType = isSupported ? DBField::kDataField : DBField::kUntyped;
  // One column of a time stamp may be shown as any of the three.
  DBDataType const type = !isSupported                                         ? kDataText
                          : isTimeStamp && IsDateTimeType(field.GetDataType()) ? field.GetDataType()
                                                                               : column.naturalType;
  definition.dataType = static_cast<std::uint8_t>(type);
  std::uint32_t flags = column.flags & DBSQLColumn::kStoredFlags;
  if (isTimeStamp && type == kDataDate) flags |= DBSQLColumn::kTimeStampAsDate;
  if (isTimeStamp && type == kDataTime) flags |= DBSQLColumn::kTimeStampAsTime;

  bool const isIdentity = column.Has(DBSQLColumn::kIdentity);
  std::uint32_t& options = definition.options;
  options &= ~std::uint32_t{DBField::kUnmodifiable};
  if (isIdentity) options |= DBField::kUnmodifiable | DBField::kFixedEntry;
  if (source.GetKeyKind() != DBExternalTable::kNoKey &&
      source.GetKeyKind() != DBExternalTable::kDesignatedKey)
    options &= ~std::uint32_t{DBField::kDesignatedKey};
  options |= DBField::kNotIndexable | kTypeIsFixed;
  if (column.Has(DBSQLColumn::kLongText)) options |= kLongTextField;

  std::uint32_t& validation = definition.validation;
  auto const choose = [&validation](std::uint32_t option, bool isOn) {
    validation = isOn ? validation | option : validation & ~option;
  };
  if (isIdentity) validation = kCheckedBySource;
  // A text column that takes no NULL has an empty text instead.
  if (!column.Has(DBSQLColumn::kNullable) && !isIdentity && !column.defaultValue &&
      !mDialect.KeepsEmptyTexts(column))
    choose(DBField::kNotEmpty, true);
  choose(DBField::kMustBeNumber, type == kDataNumber);
  choose(DBField::kMustBeTime,
         type == kDataTime && !mDialect.IsMySQL());  // there a time is a span of up to 838 hours
  std::uint32_t const width = source.GetDescription().GetColumnWidth(index);
  bool const hasLength = isSupported && type == kDataText && width != 0;
  choose(DBField::kMaxLength, hasLength);
  if (hasLength) definition.maxDataLength = width;
  return {column.name, definition, flags};
}

bool DBOdbcSource::Properties::AreThoseOf(DBField const& field) const {
  DBField::FieldDefinition const& now = field.GetFieldDefinition();
  return now.fieldType == definition.fieldType && now.dataType == definition.dataType &&
         now.options == definition.options && now.validation == definition.validation &&
         now.maxDataLength == definition.maxDataLength && field.GetESSOptions() == flags &&
         field.GetESSName() == column;
}

DBError DBOdbcSource::SetProperties(DBField& field, Properties const& wanted) {
  if (DBError const error = field.Open(); error != 0) return error;
  DBField::FieldDefinition const& then = wanted.definition;
  field.SetFieldType(static_cast<DBField::FieldType>(then.fieldType));
  field.SetDataType(static_cast<DBDataType>(then.dataType));
  field.SetOptions(then.options);
  field.SetValidationOptions(then.validation);
  field.SetValidMaxDataLength(then.maxDataLength);
  field.SetESSOptions(wanted.flags);
  field.SetESSName(wanted.column);
  return field.Commit();
}

// Mostly nothing has changed, and nothing is written. While the application edits one of the fields that would change, none does.
DBError DBOdbcSource::SyncFields(DBExternalTable& source, DBFieldCatalog& fields, bool createsFields) {
  std::map<unistring, HBSerialKey<5>> shown;  // fields by their columns
  DBMemberTypedIterator<DBField> iterator(fields, DBCatalog::kByKey);
  iterator.SetIgnorePrivileges(true);
  while (DBField const* const field = iterator.GetNext()) {
    if (field->IsShadow()) shown.emplace(field->GetESSName(), field->GetKey());
  }
  QNODBC::ODBCQuery const& columns = source.GetDescription();
  // A column that has got another case is still the one that its field shows.
  auto const findRenamed = [&](unistring const& name) {
    return std::find_if(shown.begin(), shown.end(), [&](auto const& known) {
      bool isThere = false;
      for (int i = 0; i < columns.GetNumberOfColumns(); ++i)
        isThere |= columns.GetColumnName(i) == known.first;
      return !isThere && known.first.CaseInsensitiveEqual(name);
    });
  };
  std::vector<std::pair<HBSerialKey<5>, Properties>> changes;
  auto const follow = [&](DBField const& field, Properties const& wanted) {
    if (!wanted.AreThoseOf(field)) changes.emplace_back(field.GetKey(), wanted);
  };
  std::vector<int> added;
  for (int i = 0; i < columns.GetNumberOfColumns(); ++i) {
    unistring const name = columns.GetColumnName(i);
    auto known = shown.find(name);
    if (known == shown.end()) known = findRenamed(name);
    if (known != shown.end()) {
      DBField const field(fields, known->second);
      follow(field, GetProperties(source, i, field));
      shown.erase(known);
    } else if (createsFields && source.GetColumn(i).naturalType != kDataContainer) {
      added.push_back(i);
    }
  }
  for (auto const& [column, key] : shown) {  // which has gone
    DBField const field(fields, key);
    Properties without{column, field.GetFieldDefinition(), field.GetESSOptions()};
    without.definition.fieldType = DBField::kUntyped;
    follow(field, without);
  }

  std::uint32_t tableFlags = 0;
  fields.GetMemberDataSwapped(KODBCFlags, tableFlags);
  bool const hasWeakKey = source.GetKeyKind() == DBExternalTable::kNoKey ||
                          source.GetKeyKind() == DBExternalTable::kDesignatedKey;
  std::uint32_t const flags = hasWeakKey ? tableFlags | kHasNoRowKey : tableFlags & ~kHasNoRowKey;
  if (flags == tableFlags && changes.empty() && !createsFields) return 0;
  if (DBError const error = fields.IsOpen() ? DBError() : fields.Open(); error != 0) return error;
  for (auto const& [key, wanted] : changes) {
    DBField field(fields, key);
    if (DBError const error = field.Open(); error != 0) return error;
    field.Abort();
  }
  if (flags != tableFlags) fields.SetMemberDataSwapped(KODBCFlags, flags);
  // One may be refused for itself, such as a text that is summed up.
  DBError result;
  DBError collision;
  for (auto const& [key, wanted] : changes) {
    DBField field(fields, key);
    result.Set(SetProperties(field, wanted));
  }
  for (int const i : added) {
    unistring const name = columns.GetColumnName(i);
    HBSerialKey<5> key = KUnknown;
    DBError const error = CreateField(fields, name, key);
    if (error == kErrorNameInUse) {
      collision.Set(ErrorString(kErrorColumnNameInUse, name));
    } else if (error != 0) {
      result.Set(error);
    } else {
      DBField field(fields, key);
      result.Set(SetProperties(field, GetProperties(source, i, field)));
    }
  }
  return result != 0 ? result : collision;
}

bool DBOdbcSource::OnCanChangeDatatype(HBSerialKey<5> const& table, unistring const& name, TypeFlags& types,
                                       DBSchema* schema) {
  types.reset();
  LockMutex const lock(mMutex);
  if (!mDialect.IsSQLServer()) return false;
  auto const edited = schema ? mEdited.find(table) : mEdited.end();
  DBExternalTable* found = edited != mEdited.end() ? edited->second.get() : nullptr;
  if (!found && FindTable(table, found) != 0) return false;
  QNODBC::ODBCQuery const& columns = found->GetDescription();
  for (int i = 0; i < columns.GetNumberOfColumns(); ++i) {
    if (columns.GetColumnName(i) != name || found->GetColumn(i).naturalType != kDataTimeStamp) continue;
    for (DBDataType const type : {kDataDate, kDataTime, kDataTimeStamp}) types.set(type);
    return true;
  }
  return false;
}

// There a time is a span of up to 838 hours.
bool DBOdbcSource::OnGetValidationOptions(DBField const& field, std::uint32_t& options) {
  bool const isSpan = mDialect.IsMySQL() && field.GetDataType() == kDataTime;
  options = isSpan ? std::uint32_t{DBField::kMustBeTime} : 0;
  return isSpan;
}

}  // namespace Velmar
