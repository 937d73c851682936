#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "vaultine/sql/SchemaStatement.h"
#include "vaultine/sql/VQLSQLSemanticAnalyzer.h"

namespace VQL {

namespace {

// What a constraint asks of values, which are then of the field's own type, too.
enum : std::uint32_t {
  kNotNull = std::uint32_t{DBField::kStrictType} | DBField::kNotEmpty,
  kUniqueValue = std::uint32_t{DBField::kStrictType} | DBField::kUnique,
};

Query::QueryType GetQueryType(StatementNode::Kind kind) noexcept {
  switch (kind) {
    case StatementNode::kCreateTable:
    case StatementNode::kCreateIndex:
      return Query::kCreateQuery;
    case StatementNode::kDropTable:
    case StatementNode::kDropIndex:
      return Query::kDropQuery;
    case StatementNode::kTruncate:
      return Query::kTruncateQuery;
    default:
      return Query::kAlterQuery;
  }
}

}  // namespace

void VQLSQLSemanticAnalyzer::SetDefault(FieldDescription& field, ExprNode const& value) {
  DBDataType type = kDataNone;
  switch (value.kind) {
    case ExprNode::kNull:
    case ExprNode::kFalse:
      return;
    case ExprNode::kTrue:
      field.constant = u"1";
      return;
    case ExprNode::kOperation: {
      struct Row {
        ExprType type;
        DBField::EntryVariable variable;
        DBDataType dataType;
      };
      static constexpr Row kRows[] = {{kCurrentDate, DBField::kCreationDate, kDataDate},
                                      {kCurrentTime, DBField::kCreationTime, kDataTime},
                                      {kCurrentTimestamp, DBField::kCreationTimeStamp, kDataTimeStamp},
                                      {kCurrentUser, DBField::kCreatorAccount, kDataText}};
      for (Row const& row : kRows) {
        if (row.type != value.type) continue;
        field.variable = row.variable;
        type = row.dataType;
      }
      if (type != kDataNone) break;
      [[fallthrough]];
    }
    default: {
      Value const& constant = MakeConstant(value).GetValue();
      type = constant.IsNull() ? kDataText : constant.GetType();
      // New records read it as what people type.
      Locale const locale = mFileUser.GetLocale();
      field.constant = constant.IsTime()    ? constant.GetTime().AsUnistring(locale)
                       : IsNumberType(type) ? constant.GetNumber().AsUnistring(locale)
                                            : constant.AsText();
    }
  }
  if (type != field.type) Fail(*value.token, kWrongDefault, {field.name});
}

FieldDescription VQLSQLSemanticAnalyzer::DescribeColumn(ColumnNode const& node) {
  FieldDescription field;
  field.name = Unquote(node.name->text);
  field.type = node.type.type;
  field.size = node.type.size;
  field.scale = node.type.scale;
  if (node.type.path) field.folder = Unquote(node.type.path->text);
  if (node.type.openPath) field.openPath = Unquote(node.type.openPath->text);
  if (node.defaultValue) SetDefault(field, *node.defaultValue);
  if (node.isGlobal) field.options = DBField::kGlobal;
  if (node.isNotNull) field.validation |= kNotNull;
  if (node.isUnique) field.validation |= kUniqueValue;
  if (node.repetitions) {
    constexpr std::uint32_t kMost = 32767;
    field.repetitions = FixPt(node.repetitions->text, GetSqlLocale()).ToUInt32();
    if (field.repetitions < 1 || field.repetitions > kMost) throw DBError(kErrorNoRepetition);
  }
  return field;
}

std::unique_ptr<Statement> VQLSQLSemanticAnalyzer::MakeSchemaStatement(StatementNode const& node) {
  // An edit is one of what there is now.
  if (DBHost* const host = mFileUser.GetHost()) host->TakeNews();
  mFileUser.FollowSchema();
  unistring const name = Unquote(node.name->text);
  HBSerialKey<7> found = KUnknown;
  bool const exists = mFileUser.GetTableAliasCatalog().GetKeyByName(name, found, true);
  HBSerialKey<5> const table = exists ? HBSerialKey<5>(found) : HBSerialKey<5>(KUnknown);
  auto statement =
      std::make_unique<SchemaStatement>(mFileUser, GetQueryType(node.kind), node.kind, name, table);
  mStatement = statement.get();
  if (SystemTable::IsName(name)) Fail(*node.name, kSystemTable, {name});
  bool const setsDefault = node.kind == StatementNode::kSetDefault;
  if (setsDefault && !exists) Fail(*node.name, kUnknownTable, {name});
  if (!node.column) {
    for (ColumnNode const& column : node.columns) statement->AddField(DescribeColumn(column));
    return statement;
  }
  FieldDescription field;
  field.name = Unquote(node.column->text);
  HBSerialKey<7> key = KUnknown;
  DBFieldCatalog* const fields = exists ? &mFileUser.GetTableProxy(table).GetFieldCatalog() : nullptr;
  if (fields && fields->GetKeyByName(field.name, key, true)) {
    field.key = HBSerialKey<5>(key);
    field.type = DBField(*fields, key).GetDataType();
  }
  if (setsDefault) {
    if (field.key == KUnknown) Fail(*node.column, kNoSuchColumn, {name, field.name});
    SetDefault(field, *node.columns[0].defaultValue);
  }
  statement->AddField(std::move(field));
  return statement;
}

}  // namespace VQL
