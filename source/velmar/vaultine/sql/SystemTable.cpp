#include "vaultine/sql/SystemTable.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "support/Digits.h"

namespace VQL {

namespace {

constexpr char16_t kTables[] = u"Quenlar_Tables";
constexpr char16_t kFields[] = u"Quenlar_Fields";

Value FromNumber(std::uint64_t number) { return Value(FixPt(number)); }
Value FromText(std::u16string_view text) { return Value(text); }
// As it would be defined: "global varchar(100)[3]".
unistring GetTypeText(DBField const& field) {
  static constexpr char16_t const* kTypes[] = {u"",     u"varchar",   u"decimal", u"date",
                                               u"time", u"timestamp", u"binary",  u"boolean"};
  DBDataType const type = field.GetDataType();
  if (type == kDataNone || type > kDataBoolean) return {};
  unistring text = field.HasOptions(DBField::kGlobal) ? u"global " : u"";
  text += kTypes[type];
  if (type == kDataText && field.HasValidationOptions(DBField::kMaxLength | DBField::kStrictType))
    text += u"(" + ToDigits(field.GetValidMaxDataLength()) + u")";
  if (int const scale = field.GetSqlScale(); type == kDataNumber && scale >= 0) {
    auto const decimals = static_cast<unsigned>(scale);
    text += u"(" + ToDigits(decimals + 10) + u"," + ToDigits(decimals) + u")";
  }
  if (field.GetMaxRepetitions() > 1) text += u"[" + ToDigits(field.GetMaxRepetitions()) + u"]";
  return text;
}

Value GetModCount(DBCatalogCommon const& member) { return FromNumber(member.GetModCount().GetValue()); }

std::vector<Value> DescribeTable(DBTableAlias const& alias) {
  DBFileUser& owner = alias.GetBaseTableFile();
  DBTable const table(owner.GetTableCatalog(), alias.GetBaseTableKey());
  bool const exists = table.Exists();
  return {FromText(alias.GetName()), FromNumber(alias.GetKey().GetValue()),
          exists ? FromText(table.GetName()) : Value(), exists ? FromText(owner.GetDisplayName()) : Value(),
          GetModCount(alias.GetTableProxy().GetFieldCatalog())};
}

std::vector<Value> DescribeField(unistring const& table, DBField const& field) {
  static constexpr char16_t const* kClasses[] = {u"", u"Normal", u"Calculated", u"Summary"};
  DBField::FieldType const fieldType = field.GetFieldType();
  return {FromText(table),
          FromText(field.GetName()),
          FromText(GetTypeText(field)),
          FromNumber(HBSerialKey<5>(field.GetKey()).GetValue()),
          FromText(fieldType <= DBField::kSummary ? kClasses[fieldType] : u""),
          FromNumber(field.GetMaxRepetitions()),
          GetModCount(field)};
}

}  // namespace

bool SystemTable::IsName(unistring const& name) {
  return name.CaseInsensitiveEqual(kTables) || name.CaseInsensitiveEqual(kFields);
}

std::shared_ptr<SystemTable const> SystemTable::Make(DBFileUser& fileUser, unistring const& name) {
  if (!IsName(name)) return nullptr;
  bool const hasFields = name.CaseInsensitiveEqual(kFields);
  auto const table = std::make_shared<SystemTable>();
  if (hasFields) {
    table->columns = {{u"TableName", kDataText}, {u"FieldName", kDataText},  {u"FieldType", kDataText},
                      {u"FieldId", kDataNumber}, {u"FieldClass", kDataText}, {u"FieldReps", kDataNumber},
                      {u"ModCount", kDataNumber}};
  } else {
    table->columns = {{u"TableName", kDataText},
                      {u"TableId", kDataNumber},
                      {u"BaseTableName", kDataText},
                      {u"BaseFileName", kDataText},
                      {u"ModCount", kDataNumber}};
  }
  DBMemberTypedIterator<DBTableAlias> aliases(fileUser.GetTableAliasCatalog(), DBCatalog::kByName);
  while (DBTableAlias const* const alias = aliases.GetNext()) {
    if (!hasFields) {
      table->rows.push_back(DescribeTable(*alias));
      continue;
    }
    DBMemberTypedIterator<DBField> fields(alias->GetTableProxy().GetFieldCatalog(), DBCatalog::kByKey);
    while (DBField const* const field = fields.GetNext())
      table->rows.push_back(DescribeField(alias->GetName(), *field));
  }
  return table;
}

}  // namespace VQL
